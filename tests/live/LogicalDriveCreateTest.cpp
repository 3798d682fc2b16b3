// Logical drives of every level made from a request, renamed and deleted; and requests that are refused.
#include <gmock/gmock.h>

#include <array>
#include <functional>

#include "Command/Qor/common/link/send.h"
#include "RaidModel/Interface/Chunk.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/live/LiveController.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// With the 512-byte blocks of specOf() this is 512 MiB. It is even, so sizes of one and a half or
// two and a half members, as RAID 1E and RAID 6 of five expect, stay whole.
constexpr std::uint64_t blocks = 1048576; // of each member
const Addr controllerAddress(0);

// Each target becomes one member that starts at sector 128. An empty list gives a spec without
// members, which the refusal test relies on; the division by its size is then never reached.
LogicalDriveSpec specOf(EnumRaidLevel level, std::initializer_list<std::uint32_t> targets, std::uint32_t legs = 1) {
    LogicalDriveSpec spec(level, EnumStripeSize(64), "new drive");
    spec.blockSize = 512;
    std::uint32_t i = 0;
    // Multiplying before the integer division deals the members out in equal runs: six targets in
    // 2 legs give 0, 0, 0, 1, 1, 1. With as many legs as targets each member gets a group of its
    // own.
    for (const std::uint32_t target : targets)
        spec.addChunk(0, target, 128, blocks, i++ * legs / static_cast<std::uint32_t>(targets.size()), chunkSegment);
    return spec;
}

class LogicalDriveCreate : public LiveController {
protected:
    LogicalDriveCreate() : LiveController("empty") {}
    // The numbers come from the model in the library, not from the controller, so a test has to
    // call renew() after a change before it looks here.
    std::vector<std::uint32_t> numbers() const {
        std::vector<std::uint32_t> list;
        for (const LogicalDrive* drive : controller().logicalDrives) list.push_back(drive->getLogicalDriveID());
        return list;
    }
};

// The second request is checked against a snapshot in which drives 8 and 9 are still unused. It
// has to fail, and the mirror made by the first has to survive it in optimal state.
TEST_F(LogicalDriveCreate, AnOldSnapshotDoesNotWipeWhatWasMadeSince) {
    // Kind 0 makes the drives raw, so creating has to prepare them before they can become members.
    for (const char* target : {"8", "9"}) does({"kind", target, "0"});
    renew();
    ASSERT_EQ(library.createLogicalDrive(controllerAddress, specOf(raidLevel1, {8, 9}), true), Ret());
    // There must be no renew() before this call: the test needs the library to be ignorant of the
    // mirror.
    EXPECT_EQ(library.createLogicalDrive(controllerAddress, specOf(raidLevel0, {8, 9}), true).getReturn(), retApiError);
    renew();
    ASSERT_THAT(numbers(), ElementsAre(0));
    EXPECT_EQ(logicalDrive(0).getState(), logicalOptimal);
}

// Raw drives are prepared and used within one call. That call has to succeed without waiting for a
// later snapshot to show them as prepared.
TEST_F(LogicalDriveCreate, NewDrivesAreTakenAtOnceWhereTheListsLag) {
    for (const char* target : {"8", "9"}) does({"kind", target, "0"});
    does({"set", "late", "on"});
    renew();
    EXPECT_EQ(library.createLogicalDrive(controllerAddress, specOf(raidLevel1, {8, 9}), true), Ret());
}

// The cases share the same drives and one logical drive number, so each must delete what it made
// before the next can start.
TEST_F(LogicalDriveCreate, EachLevelIsMadeRenamedAndDeleted) {
    struct Case {
        const char* name;
        LogicalDriveSpec spec;
        // Both are in blocks over the whole logical drive, not for each member.
        std::uint64_t data, parity;
    };
    // Data and parity add up to all the members, as in RAID 50 with 4 + 2 = 6. RAID 5EE is the
    // exception: 2 + 1 of 4, as one member's worth is spare. Five members tell the two kinds of
    // RAID 6 apart, 2.5 + 2.5 against 3 + 2; with four both would give 2 + 2.
    const Case cases[] = {
        {"simple volume", specOf(raidLevelSimpleVolume, {8}), blocks, 0},
        {"spanned volume", specOf(raidLevelSpannedVolume, {8, 9, 10}), 3 * blocks, 0},
        {"RAID 0", specOf(raidLevel0, {8, 9}), 2 * blocks, 0},
        {"RAID 1", specOf(raidLevel1, {8, 9}), blocks, blocks},
        {"RAID 1E", specOf(raidLevel1E, {8, 9, 10}), 3 * blocks / 2, 3 * blocks / 2},
        {"RAID 5", specOf(raidLevel5, {8, 9, 10}), 2 * blocks, blocks},
        {"RAID 5EE", specOf(raidLevel5EE, {8, 9, 10, 11}), 2 * blocks, blocks},
        {"RAID 10", specOf(raidLevel10, {8, 9, 10, 11}), 2 * blocks, 2 * blocks},
        {"RAID 50", specOf(raidLevel50, {8, 9, 10, 11, 12, 13}, 2), 4 * blocks, 2 * blocks},
        {"RAID 6", specOf(raidLevel6, {8, 9, 10, 11}), 2 * blocks, 2 * blocks},
        {"RAID 6 of five", specOf(raidLevel6, {8, 9, 10, 11, 12}), 5 * blocks / 2, 5 * blocks / 2},
        {"RAID 60", specOf(raidLevel60, {8, 9, 10, 11, 12, 13, 14, 15}, 2), 4 * blocks, 4 * blocks},
        {"RAID 6 with Reed-Solomon parity", specOf(raidLevel6RS, {8, 9, 10, 11, 12}), 3 * blocks, 2 * blocks},
        {"RAID 60 with Reed-Solomon parity", specOf(raidLevel60RS, {8, 9, 10, 11, 12, 13, 14, 15}, 2), 4 * blocks, 4 * blocks},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        const Ret made = library.createLogicalDrive(controllerAddress, one.spec, true);
        // A failure ends the whole test, not just this case, since the checks below need logical
        // drive 0 to exist.
        ASSERT_EQ(made, Ret());
        renew();
        // The number is 0 in every round because the drive of the round before is gone.
        ASSERT_THAT(numbers(), ElementsAre(0));
        const LogicalDrive& drive = logicalDrive(0);
        EXPECT_EQ(drive.getRaidLevel(), one.spec.raidLevel);
        EXPECT_EQ(drive.getState(), logicalOptimal);
        EXPECT_EQ(drive.getDataSpace(), one.data);
        EXPECT_EQ(drive.getParitySpace(), one.parity);
        EXPECT_EQ(drive.getStripeSize(), 64);
        EXPECT_STREQ(drive.getName(), "new drive");
        EXPECT_EQ(drive.getNumHardDrives(), one.spec.chunks.size());
        for (const Chunk* segment : drive.hardDriveChunks) {
            EXPECT_EQ(segment->getStartSector(), 128u);
            EXPECT_EQ(segment->getNumSector(), blocks);
            EXPECT_EQ(segment->getProviderHardDrive()->getState(), driveOnline);
        }
        // The new name has exactly 16 characters, and all of them must come back after the
        // renewal.
        EXPECT_EQ(library.setLogicalDriveName(logical(0), "sixteen letters."), Ret());
        renew();
        EXPECT_STREQ(logicalDrive(0).getName(), "sixteen letters.");
        EXPECT_EQ(library.deleteLogicalDrive(logical(0)), Ret());
        renew();
        EXPECT_THAT(numbers(), IsEmpty());
        // Drive 8 is a member in every case, so it has to be ready again for the next one.
        EXPECT_EQ(driveAt(8).getState(), driveReady);
    }
    // Fourteen drives have been made and deleted on the same adapter handle. If a record stayed
    // behind for each, the count would be 14 or more.
    const auto& kept = UtilGetContextFromHandle(controller().getAdapterHandle())->containers.records;
    EXPECT_LT(kept.size(), std::size(cases)) << "of the last one and its legs only";
}

// The settings are given values of their own in the spec and read back from a new snapshot, so
// they must have passed through the controller.
TEST_F(LogicalDriveCreate, SettingsReachTheController) {
    LogicalDriveSpec spec = specOf(raidLevel5, {8, 9, 10});
    spec.readCacheSetting = cacheOff;
    spec.writeCacheSetting = cacheOnWhenProtected;
    spec.taskPriority = priorityMedium;
    // Clearing is still running when the snapshot is taken, which gives the task and the sub-state
    // below something to show.
    spec.initMethod = initClear;
    ASSERT_EQ(library.createLogicalDrive(controllerAddress, spec, true), Ret());
    renew();
    const LogicalDrive& drive = logicalDrive(0);
    EXPECT_EQ(drive.getReadCacheSetting(), cacheOff);
    EXPECT_EQ(drive.getWriteCacheSetting(), cacheOnWhenProtected);
    EXPECT_EQ(drive.getTaskPriority(), priorityMedium);
    EXPECT_TRUE(drive.getTaskInProgress());
    EXPECT_EQ(drive.getState(), logicalFailed) << "while it is cleared";
    EXPECT_EQ(drive.getSubState(), subStateClearing);
}

// Sorting puts one solid state drive (16, 17) and one rotating drive (8 to 11) into each mirror
// while there are enough of both, and pairs what remains in order of device number.
TEST_F(LogicalDriveCreate, Raid10PairsSolidStateWithRotatingDrives) {
    // Shows the members in their present order as pairs of group and device, so that order and
    // grouping are compared at once.
    const auto layout = [](const LogicalDriveSpec& spec) {
        std::vector<std::array<std::uint32_t, 2>> list;
        for (const ChunkSpec& chunk : spec.chunks) list.push_back({chunk.getGroupNum(), chunk.getDeviceID()});
        return list;
    };
    using Pair = std::array<std::uint32_t, 2>;
    // The groups given here are not those of a finished RAID 10: all members are in group 0, or,
    // with 4 legs, each is alone in its own. Sorting has to assign them anew.
    LogicalDriveSpec mixed = specOf(raidLevel10, {17, 9, 16, 8}), rotating = specOf(raidLevel10, {11, 8, 10, 9}, 4),
                     unequal = specOf(raidLevel10, {16, 8, 10, 9}), odd = specOf(raidLevel10, {11, 8, 10});
    EXPECT_EQ(controller().sortChunkSpecForHybridRAID(odd.chunks).getReturn(), retBadParam);
    // Three drives cannot be paired, and the refused list keeps both its order and its groups.
    EXPECT_THAT(layout(odd), ElementsAre(Pair{0, 11}, Pair{0, 8}, Pair{0, 10}));
    for (LogicalDriveSpec* spec : {&rotating, &unequal}) EXPECT_EQ(controller().sortChunkSpecForHybridRAID(spec->chunks), Ret());
    EXPECT_THAT(layout(rotating), ElementsAre(Pair{0, 8}, Pair{0, 9}, Pair{1, 10}, Pair{1, 11}));
    // The only solid state drive, 16, takes rotating drive 8 as its partner; 9 and 10 are left to
    // form the second mirror.
    EXPECT_THAT(layout(unequal), ElementsAre(Pair{0, 16}, Pair{0, 8}, Pair{1, 9}, Pair{1, 10}));

    ASSERT_EQ(library.createLogicalDrive(controllerAddress, mixed, true), Ret());
    // Creating sorts by itself, and the caller's spec shows the result: 17, 9, 16, 8 has become 16
    // with 8 and 17 with 9.
    EXPECT_THAT(layout(mixed), ElementsAre(Pair{0, 16}, Pair{0, 8}, Pair{1, 17}, Pair{1, 9}));
    renew();
    std::vector<Pair> made;
    for (const Chunk* segment : logicalDrive(0).hardDriveChunks) made.push_back({segment->getGroup(), segment->getDeviceID()});
    // The segments of the finished drive must follow the sorted spec in order too, not only in
    // their groups.
    EXPECT_EQ(made, layout(mixed));
}

// Each request has one thing wrong with it. The checks after the loop prove that none got as far
// as preparing a drive or sending the create command.
TEST_F(LogicalDriveCreate, ARefusedRequestChangesNothing) {
    does({"kind", "8", "0"}); // preparing this drive destroys what is on it
    renew();
    // Takes the spec by value, so a case can alter a copy while the table is being built.
    const auto changed = [](LogicalDriveSpec spec, const std::function<void(LogicalDriveSpec&)>& change) {
        change(spec);
        return spec;
    };
    struct Case {
        const char* why;
        LogicalDriveSpec spec;
        ReturnCode code;
        // What is expected beside the code often points at the trouble: 8 is the drive named
        // twice, 2 and 6 are the numbers of members given, and 5 is the unsupported policy.
        std::int32_t value;
    };
    const Case cases[] = {
        {"no member", specOf(raidLevel0, {}), retBadParam, 0},
        {"unknown drive", specOf(raidLevel0, {8, 77}), retBadParam, 1},
        {"an enclosure", specOf(raidLevel0, {8, 30}), retBadParam, 0},
        {"a mirror on one drive", specOf(raidLevel1, {8, 8}), retBadParam, 8},
        {"simple volume of two", specOf(raidLevelSimpleVolume, {8, 9}), retBadParam, 2},
        {"RAID 50 of one group", specOf(raidLevel50, {8, 9, 10, 11, 12, 13}), retBadParam, 6},
        {"RAID volume of drives", specOf(raidLevelRaidVolume, {8, 9}), retBadParam, 0},
        {"a JBOD", specOf(raidLevel0, {8, 15}), retBadParam, 0},
        {"RAID 5E", specOf(raidLevel5E, {8, 9, 10, 11}), retBadParam, 6},
        {"group 1 is missing",
         changed(specOf(raidLevel50, {8, 9, 10, 11, 12, 13}, 2),
                 [](LogicalDriveSpec& s) {
                     // Moves the second leg from group 1 to group 2. Both legs still have three
                     // members, so the gap in the numbering is the only thing wrong.
                     for (int i : {3, 4, 5}) s.chunks[i].setGroupNum(2);
                 }),
         retBadParam, 0},
        {"SSD cache policy",
         changed(specOf(raidLevel0, {8, 9}),
                 [](LogicalDriveSpec& s) { s.tesselWriteCachePolicySetting = EnumTesselWriteCachePolicySetting(5); }),
         retNotSupported, 5},
    };
    // Drive 15 has to be a JBOD in the snapshot for the case that uses it. This changes the
    // controller, so it comes before the age is noted.
    ASSERT_EQ(library.createJBOD(drive(15)), Ret());
    renew();
    const std::uint32_t age = uvosim::controller().age;
    for (const Case& one : cases) {
        const Ret result = library.createLogicalDrive(controllerAddress, one.spec, true);
        EXPECT_EQ(result.getReturn(), one.code) << one.why;
        EXPECT_EQ(result.getSignedReturn(), one.value) << one.why;
    }
    EXPECT_EQ(uvosim::controller().age, age);
    // This is device 8, the first member in every case that has members. It is still raw, so no
    // refusal came after the preparing had begun.
    EXPECT_EQ(uvosim::controller().drive[0].kind, uvosim::PhyDev::raw);
    EXPECT_THAT(sent(500, CT_CREATE_LOGICAL_DRIVE), IsEmpty());

    // The same raw drive is accepted in a sound request, so its being raw was not what caused the
    // refusals.
    EXPECT_EQ(library.createLogicalDrive(controllerAddress, specOf(raidLevel0, {8, 9}), true), Ret()) << "now it is prepared";
}

TEST_F(LogicalDriveCreate, MembersArePreparedTogetherOrNotAtAll) {
    for (const char* target : {"8", "9"}) does({"kind", target, "0"});
    renew();
    // Expects the given status from the controller and drive 8 still raw, so that a refusal cannot
    // leave one member prepared and the other not.
    const auto refused = [&](std::uint32_t status) {
        EXPECT_EQ(library.createLogicalDrive(controllerAddress, specOf(raidLevel0, {8, 9}), true).getAPIReturn(), int(status));
        EXPECT_EQ(uvosim::controller().drive[0].kind, uvosim::PhyDev::raw);
    };
    does({"task", "3", "9"});
    refused(270);
    // Time moves on before the next obstacle is set up, as the status expected from here is 659
    // and no longer 270.
    does({"time", "100"});
    does({"prop", "25", "1"}); // the host works on raw drives
    refused(659);
    renew();
    // The answer must be the same from the old snapshot and from a new one.
    refused(659);
}

// Two mirrors become the members of one volume, which then stands alone in the list of logical
// drives.
TEST_F(LogicalDriveCreate, ARaidVolumeLiesOnLogicalDrives) {
    for (auto spec : {specOf(raidLevel1, {8, 9}), specOf(raidLevel1, {10, 11})}) {
        spec.initMethod = initQuick;
        // Only the code is compared, because a successful call also hands back the number of the
        // new drive.
        ASSERT_EQ(library.createLogicalDrive(controllerAddress, spec, true).getReturn(), retSuccess);
    }
    renew();
    LogicalDriveSpec spec(raidLevelRaidVolume, EnumStripeSize(64), "volume");
    for (const std::uint32_t number : {0, 1}) {
        ChunkSpec member;
        // A member is named by its logical drive number alone, without a device, start or size.
        member.setLogicalID(number);
        spec.addChunk(member);
    }
    // The error is served once and is used up by the snapshot of `unread`. That library then lacks
    // an answer and must refuse, while `library`, whose snapshot is older, can still create the
    // volume.
    does({"override", "500/2/247", "times=1", "errno=5"});
    QorLib unread;
    unread.getSystemConfig();
    EXPECT_EQ(unread.createLogicalDrive(controllerAddress, spec, true).getAPIReturn(), RIR_STS_WRONG_STATE) << "they may have failed";
    const Ret made = library.createLogicalDrive(controllerAddress, spec, true);
    ASSERT_EQ(made.getReturn(), retSuccess) << made.getAPIReturn();
    renew();
    // The mirrors are no longer listed by themselves, only the volume under the number that was
    // handed back.
    EXPECT_THAT(numbers(), ElementsAre(made.getUnsignedReturn()));
    const LogicalDrive& volume = *controller().getLogicalDrive(0);
    EXPECT_EQ(volume.getRaidLevel(), raidLevelRaidVolume);
    EXPECT_EQ(volume.getSecondLevelLogicalVector().size(), 2u);
    EXPECT_EQ(volume.getNumHardDrives(), 4u);
    // One member's worth from each mirror; the volume adds no parity of its own.
    EXPECT_EQ(volume.getParitySpace(), 2 * blocks);
}

// Without the option bits the library must use other commands than CT_CREATE_LOGICAL_DRIVE, yet
// the settings have to arrive just the same. The first drive is kept, so the second uses other
// members.
TEST_F(LogicalDriveCreate, OlderControllersHaveACommandForEachKind) {
    for (LogicalDriveSpec spec : {specOf(raidLevel1, {8, 9}), specOf(raidLevel50, {10, 11, 12, 13, 14, 15}, 2)}) {
        // Cleared in the model only, so it has to be done again in each round after the renew() of
        // the round before.
        controller().rirSupportedOptions2 = 0;
        spec.taskPriority = priorityLow;
        spec.readCacheSetting = cacheOff;
        spec.writeCacheSetting = cacheOnWhenProtected;
        const Ret made = library.createLogicalDrive(controllerAddress, spec, true);
        ASSERT_EQ(made.getReturn(), retSuccess) << made.getAPIReturn();
        EXPECT_THAT(sent(500, CT_CREATE_LOGICAL_DRIVE), IsEmpty());
        renew();
        const LogicalDrive& drive = logicalDrive(made.getUnsignedReturn());
        EXPECT_EQ(drive.getRaidLevel(), spec.raidLevel);
        EXPECT_EQ(drive.getNumHardDrives(), spec.chunks.size());
        EXPECT_EQ(drive.getTaskPriority(), priorityLow);
        EXPECT_EQ(drive.getReadCacheSetting(), cacheOff);
        EXPECT_EQ(drive.getWriteCacheSetting(), cacheOnWhenProtected);
    }
}

class LogicalDriveDelete : public LiveController {
protected:
    // `ids` goes in as the request and comes back as the drives that were not deleted. The renewal
    // also drops whatever a test has set in the model.
    Ret remove(std::vector<std::uint32_t>& ids, EnumDeleteAllLDForceOption force, bool all = false) {
        const Ret result = library.deleteMultipleLogicalDrives(controllerAddress, ids, force, all);
        renew();
        return result;
    }
};

// Number 7 does not exist. Beside real drives it is merely handed back and the call succeeds;
// alone it gives 711 and an empty list.
TEST_F(LogicalDriveDelete, SeveralAtOnceAndThoseThatWereKeptComeBack) {
    std::vector<std::uint32_t> ids{0, 7, 1};
    // A force option that is not known is refused before anything is deleted, and the list stays
    // as it was.
    EXPECT_EQ(remove(ids, EnumDeleteAllLDForceOption(2)).getAPIReturn(), 712);
    EXPECT_THAT(ids, ElementsAre(0, 7, 1));
    EXPECT_EQ(remove(ids, deleteForceAll), Ret());
    EXPECT_THAT(ids, ElementsAre(7));
    EXPECT_EQ(controller().getNumLogicalDrives(), 1u);
    EXPECT_EQ(remove(ids, deleteForceAll).getAPIReturn(), 711);
    EXPECT_THAT(ids, IsEmpty());
    // With `all` set the empty list does not matter: the one drive that is left goes too.
    EXPECT_EQ(remove(ids, deleteForceAll, true), Ret());
    EXPECT_EQ(controller().getNumLogicalDrives(), 0u);
}

TEST_F(LogicalDriveDelete, DrivesInUseAreKeptOnRequest) {
    // Changes the model alone. The settings last until the renew() inside remove(), so they are
    // made again before each call.
    const auto use = [&](std::uint32_t number, EnumLogicalDriveHasPartition partitions, const char* mountPoint,
                         EnumLogicalDeviceState state = logicalOptimal) {
        logicalDrive(number).setHasPartitionProperty(partitions);
        logicalDrive(number).unixMountPoint = mountPoint;
        logicalDrive(number).state = state;
    };
    std::vector<std::uint32_t> ids;
    // A mount point, a partition and a running reconfiguration each protect a drive. That the
    // model calls a drive failed does not lift the protection.
    for (const EnumLogicalDeviceState look : {logicalOptimal, logicalFailed}) { // the controller serves them
        use(0, partitionNo, "/data", look);
        use(1, partitionYes, "none", look);
        use(2, partitionNo, "none", logicalReconfiguring);
        ids = {0, 1, 2};
        EXPECT_EQ(remove(ids, deletePreservePartitions).getAPIReturn(), 711) << look;
    }
    use(0, partitionYes, "none", logicalFailed);
    // Now the controller's own record says that drive 0 is unavailable, and its partition no
    // longer keeps it.
    controller().getLogicalInfoByContainerNum(0)->getContainerInfo()->usage = RIR_CU_NOT_AVAILABLE;
    // An unknown partition state counts as use, so drive 1 stays. Drive 2 has no partition, and a
    // mount point of "unknown" does not protect it.
    use(1, partitionUnknown, "empty");
    use(2, partitionNo, "unknown");
    ids = {0, 1, 2};
    EXPECT_EQ(remove(ids, deletePreservePartitions), Ret());
    EXPECT_THAT(ids, ElementsAre(1));
    EXPECT_EQ(controller().getNumLogicalDrives(), 1u);
}

TEST_F(LogicalDriveDelete, WhatTheControllerDoesNotDeleteComesBack) {
    std::vector<std::uint32_t> ids{7, 0, 1};
    answers("703", "errno=5"); // it cannot be opened
    // Called directly and not through remove(), so that no snapshot is taken while the controller
    // cannot be opened. The list must come back whole and in order.
    EXPECT_EQ(library.deleteMultipleLogicalDrives(controllerAddress, ids, deleteForceAll, false).getReturn(), retBusy);
    EXPECT_THAT(ids, ElementsAre(7, 0, 1));
    answersAgain();
    // The reply names the drive that is left by its uid, which the library has to turn back into
    // number 1. The uid is read here, before the deletion.
    does({"override", "500/2/264", "w2=60", "w8=1", "w9=" + std::to_string(uvosim::controller().ld[1].info.uid)}); // one drive is left
    const Ret result = remove(ids, deleteForceAll);
    EXPECT_EQ(result.getReturn(), retApiError);
    EXPECT_EQ(result.getAPIReturn(), 710);
    // Number 7 was never there and 1 was kept, so only 0 is missing from the list.
    EXPECT_THAT(ids, ElementsAre(7, 1));
}

} // namespace
