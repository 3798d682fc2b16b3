// The tool's two logs: the counter in their first line, their rotation, and what is written into them.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include "cli/ZentLog.h"
#include "cli/providers/FnLogger.h"
#include "tests/util/HostFolder.h"

namespace {

// Without the time in front of each message.
std::string messages(const std::string& file) {
    // A log missing from the host folder and an empty one both end up as no messages, so the tests
    // below look at the number or at the file itself where that matters.
    std::istringstream lines(hostFolder.read(file));
    std::string all, line;
    // The first line holds the counter and is dropped. Each later line loses its first 26
    // characters; a shorter one makes substr throw, which fails the test too.
    std::getline(lines, line);
    while (std::getline(lines, line)) all += line.substr(26) + "\n";
    return all;
}

TEST(ZentLogTest, CountsMessagesAndStartsAnew) {
    const std::string log = "/var/log/ZentEvt.log", backup = "/var/log/ZentEvt.bak";
    const ZentLog logs;
    // The "%s" must come out as it went in: a message is text, not a format.
    for (int i = 0; i < 12; ++i) logs.event("message " + std::to_string(i) + " 100%s");
    // The first message leaves 0, so twelve leave 11. stoi stops at the end of the first line.
    EXPECT_EQ(std::stoi(hostFolder.read(log)), 11);
    EXPECT_TRUE(messages(log).starts_with("message 0 100%s\nmessage 1 100%s\n"))
        << hostFolder.read(log); // a longer number harms no message

    // From 9 to 10 the number grows by a digit, for which this first line has no room. The message
    // after it must stay whole; the 26 blanks stand where its time would be.
    hostFolder.write(log, "9\n" + std::string(26, ' ') + "of an older version\n");
    logs.event(std::string(500, 'x'));
    EXPECT_EQ(std::stoi(hostFolder.read(log)), 10);
    // Of 500 characters 373 remain: with 26 for the time and the newline, the line has 400.
    EXPECT_EQ(messages(log), "of an older version\n" + std::string(373, 'x') + "\n");

    // Either first line sends the whole file to the backup, and the new log counts from 0 again.
    // The second round replaces the backup of the first.
    for (const char* full : {"2500\n", "no number\n"}) {
        hostFolder.write(log, full);
        logs.event("new");
        EXPECT_EQ(hostFolder.read(backup), full);
        EXPECT_EQ(std::stoi(hostFolder.read(log)), 0);
        EXPECT_EQ(messages(log), "new\n");
    }
    hostFolder.write(log, ""); // what a full disk left of it is no reason to lose the backup
    logs.event("new");
    EXPECT_EQ(messages(log), "new\n");
    // Still the backup from the last round of the loop above, so this check rests on that order.
    EXPECT_EQ(hostFolder.read(backup), "no number\n");
}

TEST(ZentLogTest, ALockOfAnybodyHoldsNoMessageUp) {
    const std::string log = "/var/log/locked";
    hostFolder.write(log, "7   \n");
    const int reader = open(hostFolder.path(log).c_str(), O_RDONLY);
    // flock belongs to the open file, not to the process, so this lock also stands against the
    // log's own descriptor. A writer that waited for it would hang here.
    ASSERT_EQ(flock(reader, LOCK_EX), 0);
    ZentLog logs;
    logs.userEventLog = log;
    logs.event("new");
    EXPECT_EQ(messages(log), "new\n");
    close(reader);
}

TEST(ZentLogTest, WritesNothingWithoutLogs) {
    std::filesystem::create_directories(hostFolder.path("/a.d"));
    ZentLog logs;
    logs.userErrorLog = "/a.d/errors"; // its backup lies beside it
    // The result is 1 for a written message and also for one held back by disableZentLog, but 2
    // where the log cannot be opened.
    EXPECT_EQ(logs.zentprintf(streamErrorLog, "seen"), 1);
    logs.disableZentLog = true;
    logs.event("hidden");
    EXPECT_EQ(logs.zentprintf(streamErrorLog, "hidden"), 1);
    EXPECT_EQ(messages("/a.d/errors"), "seen\n");
    EXPECT_EQ(std::stoi(hostFolder.read("/a.d/errors")), 1);
    // A first line without a number makes even an empty message rotate the file. The backup's name
    // is the whole path with ".bak" added, while ZentEvt.log becomes ZentEvt.bak.
    hostFolder.write("/a.d/errors", "full\n");
    logs.zentprintf(streamErrorLog, "");
    EXPECT_EQ(hostFolder.read("/a.d/errors.bak"), "full\n");

    logs.userErrorLog = "/missing/errors";
    EXPECT_EQ(logs.zentprintf(streamErrorLog, "lost"), 2);
    std::filesystem::create_symlink(hostFolder.path("/a.d/errors"), hostFolder.path("/var/log/link"));
    logs.userErrorLog = "/var/log/link";
    EXPECT_EQ(logs.zentprintf(streamErrorLog, "lost"), 2); // a link could redirect the write
}

TEST(FnLoggerTest, WritesOnlyIntoAFileThatIsThere) {
    const std::string log = "/var/log/qorconf.log";
    { const FnLogger absent("X::a"); }
    EXPECT_FALSE(std::filesystem::exists(hostFolder.path(log)));

    // Exactly 5 MiB is still within the limit. The entering message goes into this file and takes
    // it past the limit, so the next message, "7", starts a new one.
    const std::string largest(5 * 1024 * 1024, 'x');
    hostFolder.write(log, largest);
    {
        // The constructor writes the entering line and the destructor the leaving line, so the
        // block must end before the files are read.
        FnLogger trace("X::a"); // the log is not too large yet
        EXPECT_FALSE(std::filesystem::exists(hostFolder.path(log + ".1")));
        trace.log("%d", 7);
    }
    EXPECT_TRUE(hostFolder.read(log + ".1").ends_with("] X::a - Entering X::a\n"));
    EXPECT_TRUE(hostFolder.read(log).ends_with("] X::a - Leaving X::a\n"));
    EXPECT_NE(hostFolder.read(log).find("] X::a - 7\n"), std::string::npos);
}

} // namespace
