/*
 * Checks the debug logs by writing through the library's functions and reading the files back from
 * a private host folder. A log type must be initialised before its files are used, and the fixture
 * does that for one type and removes the files after each test. Trace scopes nest: an open one
 * indents what is written inside it, names itself in error entries and holds a lock that keeps
 * other threads out. The tests also cover size limits, replacement of the configuration, file
 * locks held elsewhere, links, disabled logs and cleanup while a scope is open.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include <future>
#include <regex>
#include <string>
#include <vector>

#include "storlib/util/StorDebug.h"
#include "tests/util/HostFolder.h"

// The library takes both globals from the program. In the logs the name is cut to eight
// characters, hence "longprog" in the expected texts.
const char* pStorLibAppName = "longprogram";
EnumStorLibType gStorDebugDefaultStorLibType = EnumStorLibType(9);

namespace {

const EnumStorLibType kQor = EnumStorLibType(9);

// Times and thread numbers become "T", dates "D".
std::string plain(std::string text) {
    // The thread number and the clock change from run to run, so they are replaced before a
    // comparison. A day line such as "1A2B | Mon 01Jan2024 (tz=0)" becomes "D"; the pattern below
    // then handles the times with milliseconds.
    text = std::regex_replace(text, std::regex("[0-9A-F]{4,8} \\| [A-Z][a-z]{2} [0-9]{2}[A-Z][a-z]{2}[0-9]{4} \\(tz=-?[0-9]+\\)"), "D");
    return std::regex_replace(text, std::regex("[0-9A-F]{4,8} \\| [0-9:]{8}\\.[0-9]{3}"), "T");
}

class StorDebug : public testing::Test {
protected:
    StorDebug() { doStorDebugInitialization(kQor); }
    ~StorDebug() override {
        // The logs are closed before their folder goes away. The switch is a global that would
        // otherwise carry over into the next test, and the folder is made anew and empty because
        // an existing trace file turns tracing on.
        StorDebugDeleteAll();
        disableDebugLog = false;
        std::filesystem::remove_all(hostFolder.path("/var/log"));
        std::filesystem::create_directories(hostFolder.path("/var/log"));
    }
};

TEST_F(StorDebug, TracesNestedScopesWhileTheFileExists) {
    { StorDebugTracer silent(kQor, 0x20, "silent"); }
    // A trace file is not created by the library: without one the scope above leaves nothing
    // behind. Creating the empty file is how tracing gets switched on.
    EXPECT_FALSE(std::filesystem::exists(hostFolder.path("/var/log/qortrace.txt")));

    hostFolder.write("/var/log/qortrace.txt", "");
    {
        StorDebugTracer outer(kQor, 0x20, "outer");
        STORDBG(kQor, "value %d", 7);
        // A scope of type 0 lands in the same file as its surroundings, and a null name is shown
        // as a placeholder.
        StorDebugTracer inner(EnumStorLibType(0), 0x20, nullptr);
        QorTracePrintf("deep");
    }
    // Each open scope adds its depth as a prefix, so "deep" inside two scopes carries 0 and 1,
    // while the IN and OUT lines of a scope stand at the level outside it. The literals are split
    // before the parenthesis because two question marks followed by one form a trigraph.
    EXPECT_EQ(plain(hostFolder.read("/var/log/qortrace.txt")),
              "D\nT longprog: outer IN\nT longprog: 0   value 7\nT longprog: 0   ???"
              "() IN\nT longprog: 0   1   deep\n"
              "T longprog: 0   ???"
              "() OUT\nT longprog: outer OUT\n");
}

TEST_F(StorDebug, ErrorsNameTheOpenScopes) {
    // There is no trace file in this test, yet the scopes must still be known to the error log.
    StorDebugTracer outer(kQor, 0x20, "outer"), inner(kQor, 0x20, "inner");
    // The folders are stripped from the source path, leaving File.cpp. Type 15 ends up in the qor
    // error file.
    StorErrorPrintf(EnumStorLibType(15), "a/b/File.cpp", 12, "code %d", 5);
    QorExtraErrorPrintf("more");
    // Nineteen blanks match a four-digit thread number, its separator and the time: 4 + 3 + 12.
    // Each nested scope moves four blanks further right, and the extra text joins the entry at the
    // depth of its message.
    const std::string indent(19, ' ');
    EXPECT_EQ(plain(hostFolder.read("/var/log/qorerror.txt")), "D\nT longprog: File.cpp: Line #: 12\n" + indent + "outer\n" + indent +
                                                                   "    inner\n" + indent + "        code 5\n" + indent + "        more\n");
}

TEST_F(StorDebug, FullFilesAreLeftAlone) {
    const std::string full(0xA00000, 'x');
    hostFolder.write("/var/log/qortrace.txt", full);
    // The error log has a smaller limit than the trace, 0x100000 bytes against 0xA00000. Both
    // files start exactly at their limit, and a single added byte would show in the sizes below.
    hostFolder.write("/var/log/qorerror.txt", full.substr(0, 0x100000));
    {
        StorDebugTracer scope(kQor, 0x20, "scope");
        QorErrorPrintf("f", 1, "lost");
    }
    EXPECT_EQ(hostFolder.read("/var/log/qortrace.txt").size(), full.size());
    EXPECT_EQ(hostFolder.read("/var/log/qorerror.txt").size(), 0x100000u);

    // One byte below the limit there is still room for an entry, which may then run past it. The
    // four calls leave one event and one closing notice; the rest add nothing.
    hostFolder.write("/var/log/qorevents.txt", full.substr(1));
    for (int i = 0; i < 4; ++i) StorEventPrintf(kQor, "event");
    const std::string events = hostFolder.read("/var/log/qorevents.txt").substr(full.size() - 1);
    EXPECT_EQ(events, "event<!-- File size limit exceeded.  Event logging stopped. -->\n");
}

TEST_F(StorDebug, ConfigurationIsTheLastDocument) {
    // The first document is longer than the second, so a file that was overwritten without being
    // cut would keep a tail. The pattern below must match the whole file and would reveal it.
    StorConfigPrintf(kQor, "<System name=\"a much longer first document\"/>");
    // The document is data and not a format, so its percent sign has to arrive unchanged.
    StorConfigPrintf(kQor, "<System rate=\"100%s\"/>");
    EXPECT_TRUE(std::regex_match(hostFolder.read("/var/log/qorconfig.xml"),
                                 std::regex("<\\?xml version=\"1.0\" encoding=\"UTF-8\" \\?>\n<!-- .* \\(tz=-?[0-9]+\\) -->\n"
                                            "<!-- [0-9:.]{12} longprog: -->\n<System rate=\"100%s\"/>\n")));
}

TEST_F(StorDebug, ALogThatSomebodyElseLocksHoldsNobodyUp) {
    const std::string config = hostFolder.path("/var/log/qorconfig.xml"), errors = hostFolder.path("/var/log/qorerror.txt");
    StorConfigPrintf(kQor, "<System/>");
    QorErrorPrintf("f", 1, "first");
    const std::string before = hostFolder.read("/var/log/qorconfig.xml");
    // The locks of flock belong to the open file description. These separate descriptors therefore
    // conflict with the library's own, even within one process, and play the part of another
    // program.
    const int locked[] = {open(config.c_str(), O_RDONLY), open(errors.c_str(), O_RDONLY)};
    for (const int file : locked) ASSERT_EQ(flock(file, LOCK_EX), 0);
    const auto start = std::chrono::steady_clock::now();
    StorConfigPrintf(kQor, "<System new=\"1\"/>");
    for (int i = 0; i < 10; ++i) QorErrorPrintf("f", 1, "second");
    // Eleven calls share this limit, so a wait for the lock has to be given up after a short time.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    // The two logs differ once the wait is over: the configuration is skipped, since it would be
    // replaced as a whole, while an error is appended even without the lock.
    EXPECT_EQ(hostFolder.read("/var/log/qorconfig.xml"), before) << "another process may be writing";
    EXPECT_NE(hostFolder.read("/var/log/qorerror.txt").find("second"), std::string::npos);
    // Closing the descriptors releases the locks, and the next configuration goes through.
    for (const int file : locked) close(file);
    StorConfigPrintf(kQor, "<System new=\"1\"/>");
    EXPECT_NE(hostFolder.read("/var/log/qorconfig.xml"), before);
}

TEST_F(StorDebug, NoLogFollowsAPlantedLink) {
    hostFolder.write("/precious", "content");
    // The trace link leads to an existing file, so the scope below would have something to write
    // to if the link were followed.
    for (const char* log : {"config.xml", "error.txt", "trace.txt", "events.txt"})
        std::filesystem::create_symlink(hostFolder.path("/precious"), hostFolder.path(std::string("/var/log/qor") + log));
    {
        StorDebugTracer scope(kQor, 0x20, "scope");
        StorConfigPrintf(kQor, "<System/>");
        QorErrorPrintf("f", 1, "error");
        StorEventPrintf(kQor, "event");
    }
    EXPECT_EQ(hostFolder.read("/precious"), "content");
}

TEST_F(StorDebug, DisabledLogsTakeNoLockAndKeepOnlyGivenErrors) {
    // The switch silences traces and QorErrorPrintf, but StorErrorPrintf still writes. The trace
    // file exists, so its staying empty is due to the switch alone.
    disableDebugLog = true;
    hostFolder.write("/var/log/qortrace.txt", "");
    StorDebugTracer scope(kQor, 0x20, "scope");
    QorErrorPrintf("f", 1, "silent");
    // Another thread's entry would wait for the scope if it held the lock.
    std::async(std::launch::async, [] { StorErrorPrintf(kQor, "f", 2, "written"); }).get();
    EXPECT_EQ(hostFolder.read("/var/log/qortrace.txt"), "");
    const std::string errors = hostFolder.read("/var/log/qorerror.txt");
    EXPECT_EQ(errors.find("silent"), errors.npos);
    EXPECT_NE(errors.find("written"), errors.npos);
}

TEST_F(StorDebug, AnOpenScopeOutlivesItsLog) {
    hostFolder.write("/var/log/qortrace.txt", "");
    {
        StorDebugTracer scope(kQor, 0x20, "scope");
        // The log goes away while the scope is open. The entry that follows is dropped, but the
        // scope still writes its OUT line when it ends, so the trace stays balanced.
        StorDebugDeleteAll();
        QorTracePrintf("lost");
    }
    EXPECT_EQ(plain(hostFolder.read("/var/log/qortrace.txt")), "D\nT longprog: scope IN\nT longprog: scope OUT\n");
}

TEST_F(StorDebug, ScopesOfTwoTypesKeepToTheirOwnLogs) {
    // Type 5 is initialised below and type 6 is not, so the scope "lost" must pass without output
    // or effect on the others.
    const EnumStorLibType other = EnumStorLibType(5), withoutLog = EnumStorLibType(6);
    doStorDebugInitialization(other);
    hostFolder.write("/var/log/qortrace.txt", "");
    hostFolder.write("/var/log/fivetrace.txt", "");
    {
        StorDebugTracer outer(kQor, 0x20, "outer");
        { StorDebugTracer between(other, 0x20, "between"), lost(withoutLog, 0x20, "lost"), inner(kQor, 0x20, "inner"); }
        StorDebugTracer last(kQor, 0x20, "last");
    }
    doStorDebugCleanup(other);
    EXPECT_EQ(plain(hostFolder.read("/var/log/fivetrace.txt")), "D\nT longprog: between IN\nT longprog: between OUT\n");
    // Depth is counted per type: "between" starts at the margin of its own file, and "inner" is
    // indented by "outer" alone. After the block "last" returns to the same depth, which shows
    // that the mixed scopes were unwound correctly.
    EXPECT_EQ(plain(hostFolder.read("/var/log/qortrace.txt")),
              "D\nT longprog: outer IN\nT longprog: 0   inner IN\nT longprog: 0   inner OUT\n"
              "T longprog: 0   last IN\nT longprog: 0   last OUT\nT longprog: outer OUT\n");
}

TEST_F(StorDebug, ThreadsTakeTurns) {
    hostFolder.write("/var/log/qortrace.txt", "");
    std::vector<std::future<void>> threads;
    for (int i = 0; i < 4; ++i)
        threads.push_back(std::async(std::launch::async, [] {
            for (int round = 0; round < 25; ++round) {
                // The fixture keeps its own use of the log, so these pairs do not bring the count
                // to zero. The cleanup comes while the scope is still open, as the scope ends with
                // the loop body.
                doStorDebugInitialization(kQor);
                StorDebugTracer scope(kQor, 0x20, "scope");
                STORDBG(kQor, "inside");
                doStorDebugCleanup(kQor);
            }
        }));
    // The destructor of a future from std::async waits for its thread, so all writing is over
    // before the file is read.
    threads.clear();
    std::string expected;
    // Four threads with 25 rounds make 100 identical blocks. Any mixing of two scopes would break
    // the sequence, and the day line appears again with each outermost scope.
    for (int i = 0; i < 100; ++i) expected += "D\nT longprog: scope IN\nT longprog: 0   inside\nT longprog: scope OUT\n";
    EXPECT_EQ(plain(hostFolder.read("/var/log/qortrace.txt")), expected);
}

TEST_F(StorDebug, ALogLivesAsLongAsItsUsers) {
    const EnumStorLibType other = EnumStorLibType(5);
    doStorDebugInitialization(other);
    doStorDebugInitialization(other);
    // Two initialisations need two cleanups. After the first the log still accepts an entry; after
    // the second the entry is dropped.
    doStorDebugCleanup(other);
    StorErrorPrintf(other, "f", 1, "first");
    doStorDebugCleanup(other);
    StorErrorPrintf(other, "f", 1, "second");
    const std::string errors = hostFolder.read("/var/log/fiveerror.txt");
    EXPECT_NE(errors.find("first"), errors.npos);
    EXPECT_EQ(errors.find("second"), errors.npos);
}

} // namespace
