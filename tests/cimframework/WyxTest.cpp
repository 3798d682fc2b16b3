// The provider's log file, its locks and threads, and the texts of times.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/os/WYXSync.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "platform/uvosim/uvosim.h"

namespace {

// Runs the log, the settings file, the locks and the time functions against a folder of its own.
// The fixture creates that folder and makes it the root that the provider's absolute paths refer
// to, which is why files are written and read here as root plus path. The process id in the
// folder's name keeps runs at the same time apart. The log is closed before the folder is removed.
// The tests of locks and times need no files and do without the fixture.
class WyxTest : public testing::Test {
protected:
    WyxTest() {
        std::filesystem::create_directories(root + "/scratch/log");
        std::filesystem::create_directories(root + "/usr/lib/cim/wyx");
        uvosim::useRoot(root);
    }
    ~WyxTest() override {
        WyxLogUninit();
        std::filesystem::remove_all(root);
    }
    void write(const std::string& file, const std::string& text) { std::ofstream(root + file) << text; }
    std::string read(const std::string& file) {
        std::ostringstream text;
        text << std::ifstream(root + file).rdbuf();
        return text.str();
    }

    std::string root = testing::TempDir() + "wyx." + std::to_string(WyxGetProcessId());
    const std::string log = "/scratch/log/SMIS.txt";
};

TEST_F(WyxTest, LogOnlyAppendsToAFileThatIsThereAndNotFull) {
    EXPECT_EQ(WyxLogMsg(2, "before"), 1u);
    // Starting the log succeeds even without a file, but writing then gives 1 and creates none.
    EXPECT_EQ(WyxLogInit("SMIS"), 0u);
    EXPECT_EQ(WyxTrace("no file"), 1u);
    EXPECT_FALSE(std::filesystem::exists(root + log));

    write(log, "");
    EXPECT_EQ(WyxLogInit("rirIf"), 0u); // the first name stays
    EXPECT_EQ(WyxLogMsg(2, "code %d", 7), 0u);
    // The text comes in as an argument, so its percent sign must reach the file unchanged.
    EXPECT_EQ(WyxLogMsg(9, "%s", "%n"), 0u);
    { const WyxTraceScope scope("getCIMInstance", "ENTER-SMIS::", "EXIT-SMIS::"); }
    // The name is filled up with dashes to ten characters, and eight places for hexadecimal digits
    // or blanks follow. Level 2 shows as LOG_ERROR and level 9 as LOG_INFO.
    const std::string start = R"(\d\d/\d+/\d{4} \d\d:\d\d:\d\d:\d+\[SMIS------[ 0-9A-F]{8}\])";
    EXPECT_TRUE(std::regex_match(
        read(log), std::regex(start + "\t:LOG_ERROR::code 7\n" + start + "\t:LOG_INFO::%n\n" + start +
                              "  :LOG_INFO :: ENTER-SMIS:: getCIMInstance\n" + start + "  :LOG_INFO :: EXIT-SMIS:: getCIMInstance\n")))
        << read(log);

    // One byte below 10 MiB. The size is checked before a line is written, so one more line fits
    // and takes the file past the limit, and the next is refused with 5.
    std::filesystem::resize_file(root + log, 10 * 1024 * 1024 - 1);
    EXPECT_EQ(WyxTrace("last"), 0u);
    EXPECT_EQ(WyxTrace("too much"), 5u);
}

TEST_F(WyxTest, RefreshIntervalIsTheNumberBehindTheFirstEqualsSign) {
    const std::string file = "/usr/lib/cim/wyx/qorProvider.conf";
    // Starts at 9 to show that the failed call really writes 0.
    std::uint32_t interval = 9;
    EXPECT_EQ(WyxGetRefreshInterval(&interval), 1u);
    EXPECT_EQ(interval, 0u);
    // Blanks behind the equals sign are skipped and the number ends at the first other character,
    // so "a= 5b" gives 5 and the second line is not looked at. Without a usable number the result
    // is 0, and the call still succeeds.
    const std::pair<const char*, std::uint32_t> cases[] = {
        {"interval=30\n", 30}, {"interval 30\n", 0}, {"a= 5b\nb=7", 5}, {"", 0}, {"a=-1", 0}};
    for (const auto& [text, expected] : cases) {
        write(file, text);
        EXPECT_EQ(WyxGetRefreshInterval(&interval), 0u) << text;
        EXPECT_EQ(interval, expected) << text;
    }
}

TEST(WyxSyncTest, MutexIsRecursiveAndNotDeletedWhileHeld) {
    WyxMutexHandle mutex = WyxMutexInit();
    EXPECT_EQ(WyxMutexLock(mutex), 0u);
    EXPECT_EQ(WyxMutexLock(mutex), 0u);
    EXPECT_EQ(WyxMutexUnlock(mutex), 0u);
    // One of the two locks is still held, so the delete is refused and the handle stays usable.
    EXPECT_EQ(WyxMutexDelete(&mutex), 1u);
    ASSERT_NE(mutex, nullptr);
    EXPECT_EQ(WyxMutexUnlock(mutex), 0u);
    EXPECT_EQ(WyxMutexUnlock(mutex), 1u);
    EXPECT_EQ(WyxMutexDelete(&mutex), 0u);
    // The second delete gets 3, the same code as a lock of a null handle.
    EXPECT_EQ(WyxMutexDelete(&mutex), 3u);
    EXPECT_EQ(WyxMutexLock(nullptr), 3u);
}

TEST(WyxSyncTest, EventsCountAcrossThreads) {
    struct Shared {
        WyxEventHandle asked, answered;
    } events;
    ASSERT_EQ(WyxCreateEvent(&events.asked), 0u);
    ASSERT_EQ(WyxCreateEvent(&events.answered), 0u);
    // Both signals are given before the thread exists. The thread waits twice, so it gets through
    // only if the event counts them; if it kept just one, the test would hang.
    WyxSetEvent(events.asked);
    WyxSetEvent(events.asked);
    const WyxThreadHandle thread = WyxThreadCreate(
        [](void* given) -> void* {
            const auto* events = static_cast<Shared*>(given);
            WyxWaitOnEvent(events->asked);
            WyxWaitOnEvent(events->asked);
            WyxSetEvent(events->answered);
            return nullptr;
        },
        &events);
    ASSERT_NE(thread, nullptr);
    EXPECT_EQ(WyxWaitOnEvent(events.answered), 0u);
    // The thread uses the events on this stack, so it must have ended before they are destroyed.
    WyxWaitForThreadTerminate(thread);
    EXPECT_EQ(WyxDestroyEvent(&events.asked), 0u);
    EXPECT_EQ(WyxDestroyEvent(&events.answered), 0u);
    EXPECT_EQ(WyxSetEvent(events.asked), 1u);
}

TEST(WyxTimeTest, TextsFollowTheLocalZone) {
    // In TZ the sign is the reverse of the usual one: -5:30 lies east of UTC, and 5 * 60 + 30
    // gives the +330 below.
    setenv("TZ", "IST-5:30", 1);
    tzset();
    char text[32] = "untouched";
    EXPECT_EQ(WyxGetTimeZone(text), 0u);
    EXPECT_STREQ(text, "+330");
    // The text needs 19 characters, but a size below 25 is refused and the buffer keeps its
    // content. The time is in milliseconds: 02:45:07 UTC plus 5:30 is 08:15:07.
    EXPECT_EQ(WyxGetFormatedTime(1'766'025'907'000, text, 24), 1u);
    EXPECT_STREQ(text, "+330");
    EXPECT_EQ(WyxGetFormatedTime(1'766'025'907'000, text, 25), 0u);
    EXPECT_STREQ(text, "12/18/2025 08:15:07");
    // The zone holds for the whole process, so the tests that follow get UTC.
    setenv("TZ", "UTC", 1);
    tzset();
}

} // namespace
