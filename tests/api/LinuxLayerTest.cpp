// Locks, time, names, debug file and signals of the layer under the controller API.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <ctime>
#include <thread>

#include "Command/Qor/common/logical/expose.h"
#include "tests/api/SimulatedHost.h"

namespace {
using LinuxLayerTest = SimulatedHost; // an open controller also makes waiting short

template <class Body>
void onOtherThread(Body&& body) {
    // Joined at once, so the steps stay in order and the captured references stay valid.
    std::thread(std::forward<Body>(body)).join();
}

struct ZoneGuard {
    explicit ZoneGuard(const char* zone) {
        setenv("TZ", zone, 1);
        // The C library takes over a changed TZ with tzset(); setting the variable alone need not
        // have an effect.
        tzset();
    }
    ~ZoneGuard() {
        unsetenv("TZ");
        tzset();
    }
};
} // namespace

TEST_F(LinuxLayerTest, AMutexIsReleasedAsOftenAsItWasTaken) {
    CMutexHandle mutex("test");
    for (int i = 0; i < 3; ++i) mutex.waitForAndGetMutex();
    // The thread does not hold the mutex: its release returns 0 and must not use up one of the
    // three.
    onOtherThread([&] { EXPECT_EQ(mutex.releaseMutex(), 0); });
    mutex.releaseMutex();
    mutex.releaseMutex();
    // Two of three releases are done, so the mutex is still held here and the other thread gives
    // up with 486.
    onOtherThread([&] { EXPECT_EQ(attempt([&] { mutex.waitForAndGetMutex(); }), 486U); });
    mutex.releaseMutex();
    EXPECT_FALSE(mutex.locked());
    onOtherThread([&] {
        EXPECT_EQ(mutex.waitForAndGetMutex(), 1);
        EXPECT_EQ(mutex.releaseMutex(), 1);
    });
}

TEST_F(LinuxLayerTest, ASemaphoreCountsAndGivesUp) {
    CSemaHandle semaphore;
    semaphore.set();
    EXPECT_EQ(semaphore.wait(180000), 1);
    // One set() lets one wait through; the second finds the count at 0 and ends with a status
    // instead of waiting on.
    EXPECT_EQ(attempt([&] { semaphore.wait(180000); }), 490U);
}

TEST(Time, TheBiasHasDaylightSavingInIt) {
    struct Case {
        const char* zone;
        int bias;
    };
    // The third zone has summer all the year.
    for (const Case& one : {Case{"XYZ-2", 120}, {"XYZ5", -300}, {"GMT0BST,0/0,J365/25", 60}}) {
        const ZoneGuard zone(one.zone);
        unsigned seconds = 0;
        int bias = 0;
        ASSERT_EQ(faos_GetEpochTimeAndBias(0, &seconds, &bias), 0);
        EXPECT_EQ(bias, one.bias) << one.zone;
        // The seconds are local time, which is why the bias is added to the clock. Two clocks are
        // read one after the other, hence the tolerance.
        EXPECT_NEAR(static_cast<double>(seconds), static_cast<double>(std::time(nullptr) + 60 * one.bias), 2);
    }
}

TEST(Names, UnknownNumbersHaveAFallback) {
    EXPECT_STREQ(RIR_API_XLATE_CT_SUBCMD(257), "CT_SET_WEAROUT_PARAMS");
    EXPECT_STREQ(RIR_API_XLATE_CT_SUBCMD(-1), "CT_UNKNOWN");
    EXPECT_STREQ(RIR_API_XLATE_CTVM_SUBCMD(31), "MAX_VMCOMMAND_NUM");
    EXPECT_STREQ(RIR_API_XLATE_FIB_CMD(106), "Unknown");
    EXPECT_STREQ(RIR_API_XLATE_CT_RESULTS(10004), "ST_NOTSUPP");
    _FIB fib(500, 480);
    fib.word(1, 237);
    // The number is kept in the text when there is no name, so that the line still tells which
    // command it was.
    EXPECT_EQ(fauxAscii_RIR_TFibCommand(fib), "[unknown CTCOMMAND:237]");
    fib.word(1, 17);
    EXPECT_EQ(fauxAscii_RIR_TFibCommand(fib), "DESTROY_CONTAINER");
}

TEST_F(LinuxLayerTest, TheDebugFileTakesEnabledLinesAndFollowsNoLink) {
    const std::string file = "/tmp/dbg.api";
    RirUxDbgFilePrintf(DebugModule::AIF, 2, "off\n");
    EXPECT_FALSE(std::filesystem::exists(folder + file));
    // 6 for a file that is not in use, as no line has been enabled so far.
    EXPECT_EQ(RirUxDbgFileInUse(), 6U);

    ASSERT_TRUE(RirUxParseCmdLineArg("-l3"));
    ASSERT_TRUE(RirUxParseCmdLineArg("-madapter"));
    // A line needs both: a level up to the one set and a module that is enabled. The next two
    // lines each miss one of these.
    RirUxDbgFilePrintf(DebugModule::AIF, 3, "number %d\n", 7);
    RirUxDbgFilePrintf(DebugModule::AIF, 4, "too detailed\n");
    RirUxDbgFilePrintf(DebugModule::LOCK, 2, "other module\n");
    EXPECT_THAT(read(file), testing::EndsWith(" AIF   number 7\n"));
    EXPECT_EQ(std::ranges::count(read(file), '\n'), 1);
    struct stat state {};
    ASSERT_EQ(stat((folder + file).c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0777, 0600U);

    write("/etc/victim", "untouched");
    std::filesystem::remove(folder + file);
    // Both writing a line and emptying the file would damage the target if the link were followed.
    std::filesystem::create_symlink(folder + "/etc/victim", folder + file);
    RirUxDbgFilePrintf(DebugModule::AIF, 3, "line\n");
    EXPECT_EQ(RirUxDbgFileOpenEmptyClose(), 502U);
    EXPECT_EQ(read("/etc/victim"), "untouched");
    for (const char* refused : {"-l6", "-l", "-mother1", "-x1"}) EXPECT_FALSE(RirUxParseCmdLineArg(refused)) << refused;
    // The level belongs to the process and not to the handle, so it would go on to the tests that
    // follow.
    RirUxDbgFileSetLevel(0);
}

TEST_F(LinuxLayerTest, HooksAndRecordsLeaveTheirLinesInTheDebugFile) {
    RirUxDbgFileSetLevel(3);
    RirUxDbgFileSetOther();
    const tag_RIR_CONTAINER grown{1, 0, 0};
    EXPECT_EQ(RirExposeNewPhysicalSpace(handle, &grown), 1U);
    // The simulated controller makes no snapshots: the host must go on all the same.
    EXPECT_THROW(faos_TakeContainerSnapshot(context(), copyOnWrite, {0, 0, 0, 1}, 0, 1), RIR_STATUS);
    // Taken apart from the low byte up: dash 4, type 3, minor 2, major 1.
    fauxPrint_REVISION(DebugModule::MISC, 3, "driver", {0x01020304, 55});
    struct stat state {};
    // In octal 042751, which is the 0x45e9 expected below; 0751 reads rwxr-x--x.
    state.st_mode = S_IFDIR | S_ISGID | 0751;
    fauxPrint_OS_StatStruct(DebugModule::MISC, 3, "folder", state);
    RirUxDbgFileSetLevel(0);
    RirUxDbgFileClrModule(0xFFFFFFFF, 0xFFFFFFFF);
    for (const char* line : {"LATER -- faux_ctrexpand.cpp: faos_ExposeExtendedContainer() is put off\n",
                             "MISSE -- faux_ctrprep.cpp: faos_ResumeContainerIO() is missing\n", "-- faux_snapshot: throw=190\n",
                             "-- driver: BN=55, dash=4, type=3, minor=2, major=1\n", "st_mode= 0x000045e9 -g- -d rwxr-x--x, "}) {
        EXPECT_THAT(read("/tmp/dbg.api"), testing::HasSubstr(line));
    }
}

TEST(Signals, AFatalSignalLetsTheProgramCleanUpFirst) {
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    // Static because the callbacks capture nothing and are called from a signal, where write() is
    // allowed but most of the library is not.
    static int end;
    end = pipes[1];
    const pid_t child = fork();
    if (child == 0) {
        RirUxInitSignal([] { [[maybe_unused]] auto n = write(end, "x", 1); }, [] { [[maybe_unused]] auto n = write(end, "w", 1); });
        // Would end the process by default. Here it must pass without a callback, as the calls
        // expected below show.
        raise(SIGXCPU);
        raise(SIGWINCH);
        raise(SIGWINCH);
        // Runs the clean-up and then ends the child by the same signal, so that the parent still
        // sees SIGTERM; the _exit() below is reached if it does not.
        raise(SIGTERM);
        _exit(0);
    }
    // With the parent's own writing end closed, read() returns 0 instead of hanging if the child
    // wrote nothing.
    close(pipes[1]);
    int state = 0;
    ASSERT_EQ(waitpid(child, &state, 0), child);
    EXPECT_TRUE(WIFSIGNALED(state) && WTERMSIG(state) == SIGTERM);
    char calls[8] = {};
    EXPECT_EQ(read(pipes[0], calls, sizeof calls - 1), 3);
    // A "w" for each change of the window, so that callback stays in place after its first call,
    // and the clean-up "x" last.
    EXPECT_STREQ(calls, "wwx");
    close(pipes[0]);
}
