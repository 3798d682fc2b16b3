// Tasks of a controller, operations on sets of drives, and the SSD cache pool.
#include "Command/Qor/common/link/events.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "storlib/util/Progress.h"
#include "tests/live/LiveController.h"

namespace {

class ControllerDrives : public LiveController {
protected:
    // 0: the controller does not use the drive, 1: it is initialised for it.
    std::uint32_t usageOf(std::uint32_t target) const { return attachmentOf(driveAt(target))->getRirInfo()->rirStorageDeviceUsage; }
};

TEST_F(ControllerDrives, TasksAreListedAndStopped) {
    does({"task", "101", "1"});
    ProgressCollection tasks;
    ASSERT_EQ(controller().getProgress(tasks), Ret());
    ASSERT_EQ(tasks.getProgressCount(), 1u);
    const Progress& task = tasks.getProgress(0);
    EXPECT_EQ(task.getType(), taskClear);
    EXPECT_EQ(task.getLogicalDrive(), 1u);
    EXPECT_EQ(task.getStatus(), taskStateInProgress);
    EXPECT_EQ(task.getDeviceAddr()->getChannelID(), kUnset);

    const auto id = static_cast<std::uint32_t>(task.getTaskID());
    EXPECT_EQ(controller().setTaskPriority(id, priorityLow), Ret());
    EXPECT_EQ(controller().abortTask(id), Ret());
    forget();
    EXPECT_EQ(controller().abortTask(id).getAPIReturn(), 100);
}

TEST_F(ControllerDrives, OnlyATaskThatHasEndedIsLeftOut) {
    constexpr char report[] = "700/0/103";
    does({"task", "101", "1"});
    ProgressCollection tasks;
    answers(report, "w1=" + std::to_string(AifStsJobFinished));
    EXPECT_EQ(controller().getProgress(tasks), Ret());
    EXPECT_EQ(tasks.getProgressCount(), 0u);
    answersAgain();
    answers(report, "errno=5");
    EXPECT_EQ(controller().getProgress(tasks).getReturn(), retApiError);
}

TEST_F(ControllerDrives, PauseKeepsItsHandleForTheResume) {
    bool paused = false;
    ASSERT_EQ(controller().pauseResumeIO(60), Ret());
    ASSERT_EQ(controller().isPaused(paused), Ret());
    EXPECT_TRUE(paused);
    ASSERT_EQ(controller().pauseResumeIO(0), Ret());
    ASSERT_EQ(controller().isPaused(paused), Ret());
    EXPECT_FALSE(paused);
    EXPECT_EQ(controller().setCopyBack(true), Ret()); // the controller can be opened again
}

TEST_F(ControllerDrives, SetsOfDrivesAreCheckedWhole) {
    AddrCollection drives{drive(14), logical(0)}, none;
    for (const Ret& result : {controller().initializeHardDriveSet(drives, false), controller().protectHardDriveSet(drives, false, true)}) {
        EXPECT_EQ(result.getReturn(), retBadParam);
        EXPECT_EQ(result.getSignedReturn(), 1);
    }
    EXPECT_EQ(controller().initializeHardDriveSet(drives, true).getReturn(), retBadParam);
    EXPECT_EQ(controller().uninitializeHardDriveSet(none).getReturn(), retBadParam);
    EXPECT_EQ(drives.size(), 2u);
    EXPECT_TRUE(log().empty());
}

TEST_F(ControllerDrives, InitialisedDrivesLeaveTheSet) {
    AddrCollection drives{drive(14), drive(15)};
    EXPECT_EQ(controller().uninitializeHardDriveSet(drives), Ret());
    EXPECT_TRUE(drives.empty());
    renew();
    EXPECT_EQ(usageOf(14), 0u);
    drives = {drive(14)};
    EXPECT_EQ(controller().initializeHardDriveSet(drives, false), Ret());
    renew();
    EXPECT_EQ(usageOf(14), 1u);
}

TEST_F(ControllerDrives, ADriveThatFailedStaysInTheSet) {
    AddrCollection drives{drive(14), drive(15)};
    does({"override", "500/2/251", "w2=218", "w9=1", "w10=7"}); // one slice comes back, that of the second drive
    EXPECT_EQ(controller().uninitializeHardDriveSet(drives).getReturn(), retApiError);
    ASSERT_EQ(drives.size(), 1u);
    EXPECT_EQ(drives[0].getDeviceID(), 15u);
}

TEST_F(ControllerDrives, PoolTakesOneDriveAtATime) {
    AddrCollection drives{drive(18), drive(19)};
    EXPECT_EQ(controller().addDriveToTesselPool(drives).getReturn(), retNotSupported);
    EXPECT_TRUE(log().empty());
}

TEST_F(ControllerDrives, DirtyDataSetsTheFlag) {
    for (const auto& [word, status] : {std::pair("w2=428", RIR_STS_TESSEL_DIRTY), {"w2=429", RIR_STS_TESSEL_CLEAN}}) {
        answers("500/2/254", word);
        const Ret answer = controller().isTesselHasDirtyData();
        EXPECT_EQ(answer.getReturn(), retApiError);
        EXPECT_EQ(answer.getAPIReturn(), status);
        EXPECT_EQ(controller().IsTesselDirty(), status == RIR_STS_TESSEL_DIRTY);
        answersAgain();
    }
}

} // namespace
