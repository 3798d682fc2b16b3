// Pausing the controller, its consistency check in the background, and what the host is.
#include "tests/api/SimulatedHost.h"

namespace {
// The helpers check that the call itself succeeds and return just the value of interest, so the
// tests can compare states directly.
class Controller : public SimulatedHost {
protected:
    // Gives 299 while the controller runs and 129 while it is paused.
    RIR_STATUS state() {
        RIR_STATUS paused{};
        EXPECT_EQ(RirPauseResumeIoStatus(handle, &paused), 1U);
        return paused;
    }
    std::uint32_t days() {
        RIR_BG_VERIFY_INFO info;
        RIR_BG_VERIFY_PARAMS params;
        EXPECT_EQ(RirVerifyContainerGetInfo2(handle, &info, &params), 1U);
        return params.days;
    }
    bool verifies() {
        RIR_BG_VERIFY_INFO info;
        EXPECT_EQ(RirVerifyContainerGetInfo(handle, &info), 1U);
        return info.running;
    }
    // Changes the settings and returns the status unchecked, as several tests expect a refusal.
    RIR_STATUS adjust(std::uint32_t priority, std::uint32_t period) {
        const RIR_BG_VERIFY_PARAMS params{priority, period, {}};
        return RirVerifyContainer2(handle, 2, &params);
    }
};

TEST_F(Controller, PausesAndResumes) {
    EXPECT_EQ(state(), 299U);
    EXPECT_EQ(RirPauseResumeIo(handle, 0xFFFFFFFF), 1U);
    // The longest time is cut to the largest signed 32-bit number before it is sent.
    EXPECT_EQ(sent(500, 65).back().fib.word(2), 0x7FFFFFFFU);
    EXPECT_EQ(state(), 129U);
    // While paused, a further pause and the unrelated queries below are all answered with 129. A
    // time of 0 resumes.
    EXPECT_EQ(RirPauseResumeIo(handle, 30), 129U);
    std::uint32_t on;
    EXPECT_EQ(RirGetAutomaticFailover(handle, &on), 129U);
    EXPECT_EQ(RirPauseResumeIoStatusEx(handle, 0, nullptr), 129U);
    EXPECT_EQ(RirPauseResumeIo(handle, 0), 1U);
    EXPECT_EQ(state(), 299U);

    // To look at the drives again, a running controller is paused first.
    forget();
    EXPECT_EQ(RirPauseResumeIo(handle, 0), 1U);
    // One pause and one release are sent, and the controller runs again afterwards.
    EXPECT_EQ(sent(500, 65).size(), 1U);
    EXPECT_EQ(sent(500, 66).size(), 1U);
    EXPECT_EQ(state(), 299U);

    answers("500/2/65", "w2=432");
    // The call reports 669, yet the controller did pause, so it has to be resumed all the same.
    EXPECT_EQ(RirPauseResumeIo(handle, 30), 669U);
    EXPECT_EQ(state(), 129U); // until it is resumed

    answersAgain();
    answers("704", "w0=1");
    EXPECT_EQ(RirPauseResumeIo(handle, 0), 116U) << "the controller has not come back";
    EXPECT_EQ(state(), 129U);
}

// The pause takes effect although its answer is lost. The library reports the failure, but must
// release the controller first, or it would stay paused for as long as 100000 seconds.
TEST_F(Controller, IsNotLeftPausedWhereTheAnswerIsLost) {
    answers("500/2/65", "lost=EINTR");
    for (const std::uint32_t seconds : {0U, 100000U}) {
        EXPECT_EQ(RirPauseResumeIo(handle, seconds), RIR_STS_UX_IOCTL_FAILED) << seconds;
        EXPECT_FALSE(uvosim::controller().pausedUntil) << seconds;
        EXPECT_EQ(state(), 299U) << seconds;
    }
}

TEST_F(Controller, IsNotLeftPausedWhereTheReleaseFailsForAWhile) {
    // Three releases fail, so the library has to try at least a fourth time for the call to
    // succeed.
    does({"override", "500/2/66", "times=3", "errno=5"});
    EXPECT_EQ(RirPauseResumeIo(handle, 0), 1U);
    EXPECT_FALSE(uvosim::controller().pausedUntil);
    EXPECT_EQ(state(), 299U);
}

TEST_F(Controller, ResetsItsBuses) {
    EXPECT_EQ(RirResetScsiBus(handle, 1), 1U);
    EXPECT_EQ(RirResetScsiBusEx(handle, 0, 2), 36U);
    EXPECT_EQ(RirResetScsiBusEx(handle, 1, 0), 3U);
}

TEST_F(Controller, VerifiesInTheBackground) {
    // Brings the check into a known state. Its status is left unchecked, and after it a further
    // stop must give 506.
    if (verifies()) RirVerifyContainer(handle, 0);
    EXPECT_EQ(RirVerifyContainer(handle, 0), 506U);
    EXPECT_EQ(RirVerifyContainer2(handle, 0, nullptr), 7U);
    EXPECT_FALSE(verifies());
    EXPECT_EQ(RirVerifyContainer(handle, 1), 1U);
    EXPECT_TRUE(verifies());
    EXPECT_EQ(days(), 30U);
    EXPECT_EQ(RirVerifyContainer(handle, 1), 505U);

    RIR_TASK_DESCRIPTOR task;
    std::uint32_t count = 0;
    ASSERT_EQ(RirGetTaskList(handle, nullptr, nullptr, &task, &count, sizeof task), 1U);
    // Halts the check through its task. Starting it then gives 1 rather than 505, since it is no
    // longer running.
    EXPECT_EQ(RirTask(handle, task.taskId, 0), 1U);
    EXPECT_EQ(RirVerifyContainer(handle, 1), 1U); // goes on
    EXPECT_EQ(RirVerifyContainer(handle, 1), 505U);
    EXPECT_EQ(RirVerifyContainer(handle, 0), 1U);
    EXPECT_FALSE(verifies());
}

// A period from 10 upwards is taken as days, while a small one is a level: 2 becomes 20 days, and
// 9 is refused as neither.
TEST_F(Controller, VerifiesAsUrgentlyAsAsked) {
    EXPECT_EQ(adjust(0, 9), 6U);
    EXPECT_EQ(adjust(0, 10), 1U);
    EXPECT_EQ(days(), 10U);
    EXPECT_EQ(adjust(0, 2), 1U);
    EXPECT_EQ(days(), 20U);
    EXPECT_EQ(adjust(4, 0), 6U);
    does({"words", "0x000D8A00", "0x0023A79D", "0x2102817C"}); // levels only
    reopen();
    // With levels only, no days are known at first, 45 is refused, and level 2 is read back as 2
    // instead of 20.
    EXPECT_EQ(days(), 0U);
    EXPECT_EQ(adjust(0, 45), 6U);
    EXPECT_EQ(adjust(0, 2), 1U);
    EXPECT_EQ(days(), 2U);
    answers("500/2/206", "w0=10004"); // older firmware
    EXPECT_EQ(days(), 0U);
    answers("500/2/205", "errno=5");
    EXPECT_EQ(adjust(0, 2), 479U);
}

TEST_F(Controller, HasNoLinksOrDriveLetters) {
    EXPECT_EQ(RirNTLinkForContainer(handle, 1), 514U);
    EXPECT_EQ(RirGetDriveLetterUsageEx(handle, 0, nullptr), 514U);
    EXPECT_EQ(RirGetDriveLetterUsageEx(handle, 1, nullptr), 3U);
    EXPECT_EQ(RirLinkForContainerExInternal(handle, 5, 1, 0, 0), 3U);
    reopen(RIR_ACC_READ_ONLY);
    // For 1 the missing write access is reported, while 5 gives 514 even on a read-only handle.
    EXPECT_EQ(RirNTLinkForContainer(handle, 1), 122U);
    EXPECT_EQ(RirNTLinkForContainer(handle, 5), 514U);
}

// These calls take no handle, so no simulated host is set up. Type 5 counts as Unix and type 10 as
// NT, and neither as both.
TEST(Host, IsAUnixSystem) {
    EXPECT_EQ(RirGetOSType(), 5U);
    EXPECT_EQ(RirValidHostOs(), 1U);
    EXPECT_TRUE(RirIsUnixOS(5) && !RirIsUnixOS(10) && RirIsNTOS(10) && !RirIsNTOS(5));
}
} // namespace
