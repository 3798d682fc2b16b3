/*
 * Checks that UnixLocker excludes other processes and leaves a linked file alone, that
 * UnixSemLocker counts and times out, and that times and byte swaps come out right. HostFolder
 * supplies the root folder in which the lock files are made.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>

#include "storlib/util/Buffer.h"
#include "storlib/util/Date.h"
#include "storlib/util/Locks.h"
#include "tests/util/HostFolder.h"

namespace {

TEST(UnixLocker, ExcludesOtherProcessesUntilTheHolderIsGone) {
    // The child writes to this pipe once it has the lock; without that signal the parent could get
    // there first.
    int taken[2];
    ASSERT_EQ(pipe(taken), 0);
    const pid_t holder = fork();
    if (holder == 0) {
        UnixLocker locker(EnumAdapterType(1), "child");
        locker.getLock();
        [[maybe_unused]] auto written = write(taken[1], "x", 1);
        pause();
        _exit(0);
    }
    char byte;
    ASSERT_EQ(read(taken[0], &byte, 1), 1);

    // Another adapter type and no name, yet it has to wait for the child's lock all the same.
    UnixLocker locker(EnumAdapterType(2), nullptr);
    locker.releaseLock(); // gives back nothing, as it holds nothing
    auto waiting = std::async(std::launch::async, [&] { locker.getLock(); });
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    // SIGKILL leaves the child no chance to release anything, so the lock must end with its
    // process.
    kill(holder, SIGKILL);
    EXPECT_EQ(waiting.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    locker.releaseLock();
    waitpid(holder, nullptr, 0);
}

TEST(UnixLocker, LeavesTheTargetOfAPlantedLinkAlone) {
    hostFolder.write("/precious", "content");
    // The link has the name of the lock file for adapter type 3 and the name x, so making the
    // locker meets it.
    std::filesystem::create_symlink(hostFolder.path("/precious"), hostFolder.path("/tmp/StorLock3x"));
    { UnixLocker locker(EnumAdapterType(3), "x"); }
    EXPECT_EQ(hostFolder.read("/precious"), "content");
}

TEST(UnixSemLocker, CountsAndTimesOut) {
    UnixSemLocker locker(1);
    // A timeout of 0 fails although the count of 1 is still free, as the next line shows.
    EXPECT_FALSE(locker.getLockWithTimeout(0));
    EXPECT_TRUE(locker.getLockWithTimeout(5));
    EXPECT_FALSE(locker.getLockWithTimeout(5));
    locker.releaseLock();
    // Would hang if the release had not given the count back.
    locker.getLock();
}

TEST(StorTimeInfo, OrdersAndNamesTimes) {
    StorTimeInfo early(true), late = early;
    // Months count from 0, so 11 is December and 12 is out of range. The smaller fields are at
    // their highest here and at their lowest in late, so the order holds only if the year weighs
    // most.
    early.year = 2023, early.month = 11, early.dayOfMonth = 31, early.hour = 23, early.minute = 59, early.second = 60,
    early.milliseconds = 999;
    late.year = 2024, late.month = 0, late.dayOfMonth = 1, late.hour = late.minute = late.second = late.milliseconds = 0;
    EXPECT_LT(early.BigTime(), late.BigTime());
    EXPECT_STREQ(early.MonthAbbrev(), "Dec");
    early.month = 12;
    early.weekday = -1;
    EXPECT_STREQ(early.MonthAbbrev(), "???");
    EXPECT_STREQ(early.DayOfWeekAbbrev(), "???");
}

TEST(StorEndianSwapBytes, ReversesInPlace) {
    char bytes[] = "abc";
    StorEndianSwapBytes(bytes, 3);
    EXPECT_STREQ(bytes, "cba");
}

} // namespace
