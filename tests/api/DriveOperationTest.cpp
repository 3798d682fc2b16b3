// Operations on the drives of the simulated controller.
#include <chrono>
#include <thread>

#include "Command/Qor/common/physical/blink.h"
#include "tests/api/NewDrive.h"
#include "tests/cimcache/FailingDriver.h"

namespace {
RIR_STORAGE_DEVICE at(std::uint32_t target) {
    RIR_STORAGE_DEVICE device;
    device.target = target;
    return device;
}

class Drives : public SimulatedHost {
protected:
    RIR_STATUS initialise(std::uint32_t target, bool noPartitionCheck = false, bool force = false) {
        const auto device = at(target);
        return RirInitStorageDeviceForRir(handle, noPartitionCheck, &device, force);
    }
    // A stripe set, which does not outlive the loss of a drive.
    static RIR_STATUS createOn14And15(void* client) {
        constexpr std::uint32_t raid0 = 2;
        return NewDrive{.type = raid0, .members = {spaceAt(14, 128, 1048576), spaceAt(15, 128, 1048576)}}.create(client);
    }
    // Reopens the handle so that the test goes on with one that was opened after the stripe set
    // was made. A failed assertion leaves only this helper, not the test that called it.
    void createOn14And15() {
        ASSERT_EQ(createOn14And15(handle), 1U);
        reopen();
    }
    // The table of the simulated controller begins with target 8, so target 14 is at index 6.
    // Smaller targets must not be passed.
    static unsigned kindOf(std::uint32_t target) { return uvosim::controller().drive[target - 8].kind; }
};

TEST_F(Drives, AreInitialisedUnlessSomethingStandsOnThem) {
    does({"kind", "14", "0"});
    does({"kind", "15", "3"}); // a foreign partition table
    // Kind 6 is an initialised drive. A foreign partition table gives status 20 and stays as it
    // is, unless the check for partitions is turned off.
    EXPECT_EQ(initialise(14), 1U);
    EXPECT_EQ(kindOf(14), 6U);
    EXPECT_EQ(initialise(15), 20U);
    EXPECT_EQ(kindOf(15), 3U);
    EXPECT_EQ(initialise(15, true), 1U);
    EXPECT_EQ(kindOf(15), 6U);
    EXPECT_EQ(initialise(99), 12U);

    does({"task", "3", "14"});
    EXPECT_EQ(initialise(14, true), 145U);
    EXPECT_EQ(initialise(14, false, true), 1U); // stops the task
    // Starts at 9 so that the 0 below must have been written by the call.
    std::uint32_t tasks = 9;
    const auto device = at(14);
    EXPECT_EQ(RirGetTaskList(handle, &device, nullptr, nullptr, &tasks, 0), 1U);
    EXPECT_EQ(tasks, 0U);

    createOn14And15();
    // Turning off the partition check does not help against a logical drive that would be lost.
    EXPECT_EQ(initialise(14, true), 137U);
    EXPECT_EQ(initialise(8, true), 137U) << "its mirror outlives one drive, but not both, one after the other";
    RIR_STORAGE_DEVICE list[] = {at(15), at(8), at(9)};
    std::uint32_t count = 3;
    // The list holds both members of the mirror, 8 and 9, and is refused as a whole, whether the
    // drives are to be initialised or the opposite.
    for (const int uninitialise : {0, 1}) EXPECT_EQ(RirInitStorageDeviceSetForRir(handle, 1, 0, list, &count, 0, uninitialise), 137U);
    EXPECT_TRUE(sent(500, 6).empty() && sent(500, 251).empty());
}

TEST_F(Drives, AreNotInitialisedWhileAQuestionAboutThemIsOpen) {
    createOn14And15();
    const std::uint32_t age = uvosim::controller().age;
    // A first run without failures counts the requests. The loop then repeats the operation and
    // lets a different request fail in each round; none of these runs may report success.
    const int questions = FailingDriver::during(FailingDriver::none, [&] { EXPECT_EQ(initialise(14, true), 137U); });
    for (int k = 0; k < questions; ++k) {
        reopen();
        FailingDriver::during(k, [&] { EXPECT_NE(initialise(14, true), 1U) << k; });
    }
    EXPECT_EQ(uvosim::controller().age, age) << "the stripe set is whole";
}

TEST_F(Drives, AreNotInitialisedWhenTheyWereTakenAMomentAgo) {
    constexpr std::uint32_t readPartitionTable = 212;
    // A copy of the state without the stripe set, put back before each round because the round
    // before may have created it.
    const auto free = std::make_unique<uvosim::State>(uvosim::controller());
    bool decided = false; // what comes after that cannot be seen any more
    // A second client creates the stripe set during request number moment, one request later in
    // each round. If the requests ran out before the decision, the drive would be initialised
    // where 137 is expected, and that failure ends the loop.
    for (int moment = 0; !decided && !HasFailure(); ++moment) {
        static_cast<uvosim::State&>(uvosim::controller()) = *free;
        reopen();
        void* other = nullptr;
        ASSERT_EQ(open(&other), 1U);
        int request = 0;
        FailingDriver::fails = [&] {
            // The counter has already moved on when the other client creates its drive, so
            // requests made meanwhile do not start a second creation. No request fails here; the
            // hook is only used to act between two of them.
            if (request++ != moment) return false;
            decided = !sent(500, readPartitionTable).empty();
            EXPECT_TRUE(decided || createOn14And15(other) == 1U);
            return false;
        };
        const RIR_STATUS status = initialise(14, true);
        EXPECT_EQ(status, decided ? 1U : 137U) << moment;
        // The hook refers to variables of this round and must be gone before they are.
        FailingDriver::fails = nullptr;
        RirCloseAdapter(other);
    }
    constexpr std::uint32_t endOfTable = 84, writeBootRecord = 6;
    const auto read = sent(500, endOfTable), written = sent(500, writeBootRecord);
    ASSERT_TRUE(!read.empty() && !written.empty());
    // A difference of 2 leaves room for a single request between the last check and the write.
    EXPECT_LE(written.front().number - read.back().number, 2U) << "only the drive's own table is read in between";
}

TEST_F(Drives, ListsAreRewrittenWithThoseThatFailed) {
    RIR_STORAGE_DEVICE list[] = {at(15), at(14)};
    std::uint32_t count = 2;
    EXPECT_EQ(RirInitStorageDeviceSetForRir(handle, 1, 0, list, &count, 0, 1), 1U);
    EXPECT_EQ(count, 0U);
    EXPECT_EQ(kindOf(14), 0U);

    does({"fail", "10"}); // the firmware leaves it out
    list[0] = at(10);
    // The call before has set it to 0, so it is filled in again.
    count = 2;
    EXPECT_EQ(RirInitStorageDeviceSetForRir(handle, 1, 1, list, &count, 0, 0), 6U);
    EXPECT_EQ(kindOf(14), 6U);

    // The count is the one that the previous call left, so this applies to the drives that failed
    // there.
    EXPECT_EQ(RirProtectStorageDeviceSet(handle, list, &count, 0, 1), 1U);
    count = 2;
    EXPECT_EQ(RirProtectStorageDeviceSet(handle, list, &count, 1, 1), 7U);
    // A list may have from 1 to 256 drives.
    for (const std::uint32_t wrong : {0U, 257U}) {
        count = wrong;
        EXPECT_EQ(RirInitStorageDeviceSetForRir(handle, 1, 0, list, &count, 0, 0), 7U);
    }
}

TEST_F(Drives, AreNotLeftQuietWhereTheAnswerIsLost) {
    RIR_STORAGE_DEVICE list[] = {at(8), at(9)};
    std::uint32_t count = 2;
    // Only the first answer is lost, so a following command can still end the quiet state.
    does({"override", "500/2/251", "times=1", "lost=ETIMEDOUT"});
    EXPECT_EQ(RirProtectStorageDeviceSet(handle, list, &count, 0, 1), RIR_STS_UX_IOCTL_FAILED);
    EXPECT_FALSE(uvosim::controller().drive[0].quiesced || uvosim::controller().drive[1].quiesced);
}

TEST_F(Drives, OperationsGoToTheDrive) {
    const auto device = at(14), member = at(9);
    EXPECT_EQ(RirStorageDevice2(handle, &device, 0, nullptr, 0), 1U);
    std::uint32_t count = 0;
    RIR_TASK_DESCRIPTOR task;
    EXPECT_EQ(RirGetTaskList(handle, &device, nullptr, &task, &count, sizeof task), 1U);
    EXPECT_EQ(task.taskFunction, RIR_TF_SD_VERIFY);

    RIR_STORAGE_DEVICE_PARAMS params{.operation = 8, .word = 0, .cachePolicy = 0, .password = {}};
    EXPECT_EQ(RirStorageDevice2(handle, &member, 8, &params, 0), 1U);
    EXPECT_EQ(uvosim::controller().drive[1].info.cacheSetting, 4U);
    // This operation needs its parameters, and a null pointer is refused.
    EXPECT_EQ(RirStorageDevice2(handle, &member, 8, nullptr, 0), 7U);
    EXPECT_EQ(RirStorageDevice2(handle, &member, 10, nullptr, 0), 1U);
    EXPECT_TRUE(uvosim::controller().drive[1].failed());
    EXPECT_EQ(RirStorageDevice2(handle, &member, 12, nullptr, 0), 92U);

    // The drive is erased only when its password is right.
    std::ranges::copy("secret", params.password);
    const auto free = at(15);
    EXPECT_EQ(RirStorageDevice2(handle, &free, 105, &params, 1), 1U);
    // Only the case of the first letter changes, which is enough for a refusal.
    params.password[0] = 'S';
    EXPECT_EQ(RirStorageDevice2(handle, &free, 104, &params, 0), 706U);
}

TEST_F(Drives, ZeroingRemovesTheLogicalDrivesFirst) {
    const auto member = at(14);
    createOn14And15();
    EXPECT_EQ(RirStorageDevice2(handle, &member, 5, nullptr, 0), 1U);
    EXPECT_EQ(sent(500, 17).size(), 1U);

    // A drive that is busy keeps them, and so does a controller that cannot zero a drive.
    does({"time", "60"});
    // Needed again, because the zeroing above has deleted the first stripe set.
    createOn14And15();
    does({"task", "3", "14"});
    EXPECT_EQ(RirStorageDevice2(handle, &member, 5, nullptr, 0), 145U);
    // The busy drive is noticed before the logical drive is deleted; the other order would lose
    // the set without zeroing anything.
    EXPECT_TRUE(sent(500, 17).empty());
    does({"own", "off"});
    reopen();
    EXPECT_EQ(RirStorageDevice2(handle, &member, 5, nullptr, 0), 31U);
    EXPECT_TRUE(sent(500, 17).empty());
}

TEST_F(Drives, AreNotTakenForTheLegThatHasTheirHandleForItsNumber) {
    does({"insert", "63", "sas"});
    reopen();
    EXPECT_EQ(initialise(63, true), 1U);
    const auto device = at(63);
    EXPECT_EQ(RirStorageDevice2(handle, &device, 5, nullptr, 0), 1U);
    // 63 is also the number of a leg of logical drive 2. Zeroing the physical drive with that
    // target must not delete it.
    EXPECT_TRUE(uvosim::controller().ld[2].use);
}

TEST_F(Drives, BeyondTheReachOfASmallHandleAreNotTakenForOthers) {
    context().info.rirSupportedOptions &= ~0x200000U; // four bits for the target
    // Cut to four bits, 30 would become 14 and the wrong drive would be failed.
    const auto device = at(16 + 14);
    EXPECT_EQ(RirStorageDevice2(handle, &device, 10, nullptr, 0), 12U);
    EXPECT_FALSE(uvosim::controller().drive[14 - 8].failed());
}

TEST_F(Drives, BlinkUntilTheirTimeIsOver) {
    const auto device = at(14);
    reopen(RIR_ACC_READ_ONLY);
    auto& blinking = *context().blinking;
    RIR_STORAGE_DEVICE_PARAMS params{.operation = 7, .word = 0, .cachePolicy = 0, .password = {}};
    const auto blink = [&](std::uint32_t seconds) {
        params.word = seconds;
        EXPECT_EQ(RirStorageDevice2(handle, &device, 7, &params, 0), 1U);
    };
    const auto endsSoon = [&] {
        // Waits in steps of a millisecond, 2000 at most, because the blinking ends on its own and
        // not within the call.
        for (int i = 0; i < 2000 && blinking.IsDriveBlinking(device); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return !blinking.IsDriveBlinking(device);
    };
    blink(2);
    RIR_STORAGE_DEVICE_INFO info{};
    EXPECT_EQ(RirGetStorageDeviceInfo(handle, 0, &device, &info), 1U);
    EXPECT_EQ(info.rirIsBlinking, 1U);
    EXPECT_TRUE(endsSoon());
    EXPECT_EQ(sent(500, 90).size(), 9U); // reads; the last step finds that the time is over
    blink(RIR_BLINK_MANAGER::untilStopped);
    // A time of 0 stops a drive that would blink without end.
    blink(0);
    EXPECT_TRUE(endsSoon());
    blink(RIR_BLINK_MANAGER::untilStopped); // closing the handle ends it
    const auto missing = at(99);
    EXPECT_NE(RirStorageDevice2(handle, &missing, 7, &params, 0), 1U);
}

TEST_F(Drives, TestThemselves) {
    const auto device = at(14);
    DISK_DIAGNOSTIC_STATE state;
    for (const std::uint32_t operation : {1, 2, 3, 4, 5, 6}) EXPECT_EQ(RirOnlineDiskDiagnostic(handle, &device, operation, &state), 1U);
    EXPECT_EQ(RirOnlineDiskDiagnostic(handle, &device, 7, &state), 7U);
    const auto requests = log();
    // One raw command for each of the six valid operations; the refused seventh sends none.
    EXPECT_EQ(std::ranges::count_if(requests, [](const auto& one) { return one.request == FSACTL_SEND_RAW_SRB; }), 6);
}

TEST_F(Drives, CanBeShownToTheHost) {
    const auto device = at(14);
    EXPECT_EQ(RirCreateJBOD(handle, &device), 1U);
    EXPECT_EQ(RirDeleteJBOD(handle, &device), 1U);
    // The changed answer from the controller is passed on as status 6, here and for the wear
    // parameters below.
    answers("500/2/242", "w2=1");
    EXPECT_EQ(RirCreateJBOD(handle, &device), 6U);
    answers("500/2/257", "w2=0");
    EXPECT_EQ(RIRSetWearOutParams(handle, 1, 2, 3), 6U);
}
} // namespace
