/*
 * Tests how logical drives are created and deleted through the API, against a simulated controller
 * and host. CreateDeleteTest starts without logical drives, builds them from NewDrive and compares
 * what a second handle, the controller's own tables and the host's files then show. DeleteTest
 * starts with drives 0, 1 and 2, where 62 and 63 are legs of drive 2, and removes them under
 * various conditions. Several tests change the controller's state directly and then reopen the
 * handle, so that it meets the new state. Refusals are checked twice: by their status and by the
 * absence of commands or changes.
 */
#include <gmock/gmock.h>

#include <map>

#include "tests/api/NewDrive.h"

using testing::HasSubstr;

namespace {

// Function codes for RirContainer. The first three all delete, but differ in what they let pass: a
// drive that the host has open is deleted by force only.
constexpr std::uint32_t deleteUnused = 10, deleteInUse = 12, deleteByForce = 13, setName = 22, zero = 29;

class CreateDeleteTest : public SimulatedHost {
protected:
    CreateDeleteTest() : SimulatedHost("empty") {}

    // What a handle that is opened now has for the number; type 0 for none.
    RIR_CONTAINER_INFO_EXTND elsewhere(std::uint32_t number) const {
        void* other = nullptr;
        EXPECT_EQ(open(&other, RIR_ACC_READ_ONLY), 1U);
        const tag_RIR_CONTAINER id{number, 0, 0};
        RIR_CONTAINER_INFO_EXTND info{};
        // A failed call may leave anything in the buffer, so it is cleared to give type 0.
        if (RirGetContainerInfo2(other, 0, &id, &info, sizeof info) != 1) info = {};
        EXPECT_EQ(RirCloseAdapter(other), 1U);
        return info;
    }
    std::string hostScan() const { return read("/sys/class/scsi_host/host0/scan"); }
};

} // namespace

// Members are numbered from target 8 on and start at block 128 in every round, so a round works
// only if the one before it gave back both its number and its space.
TEST_F(CreateDeleteTest, EachLevelIsMadeShownListedAndDeleted) {
    struct Case {
        const char* name;
        std::uint32_t type, members, legs;
        std::uint64_t blocks; // of its capacity, with members of 1,048,576 blocks
        std::uint32_t apiType, listedMembers;
    };
    // 512 MiB in blocks. Capacities follow the level: RAID 60 with eight members in two legs loses
    // two members per leg, which leaves 4 * F. Nested levels list their legs as members, so RAID
    // 10 with six members lists 3.
    constexpr std::uint64_t F = 1048576;
    for (const Case& level : {Case{"volume", 1, 1, 1, F, 3, 1},
                              {"spanned", 1, 3, 1, 3 * F, 3, 3},
                              {"RAID 0", 2, 2, 1, 2 * F, 2, 2},
                              {"RAID 1", 3, 2, 1, F, 1, 2},
                              {"RAID 10", 4, 6, 3, 3 * F, 13, 3},
                              {"RAID 1E", 5, 3, 1, 3 * F / 2, 40, 3},
                              {"RAID 5", 7, 3, 1, 2 * F, 4, 3},
                              {"RAID 50", 8, 6, 2, 4 * F, 26, 2},
                              {"RAID 5EE", 9, 4, 1, 2 * F, 34, 4},
                              {"RAID 6", 11, 4, 1, 2 * F, 45, 4},
                              {"RAID 60", 12, 8, 2, 4 * F, 50, 2}}) {
        SCOPED_TRACE(level.name);
        NewDrive drive{.type = level.type, .name = level.name, .legs = level.legs};
        for (std::uint32_t i = 0; i < level.members; ++i) drive.members.push_back(spaceAt(8 + i, 128, F));
        tag_RIR_CONTAINER id{};
        // Emptied first, or the scan of the round before would satisfy the check below.
        write("/sys/class/scsi_host/host0/scan", "");
        ASSERT_EQ(drive.create(handle, &id), 1U);
        EXPECT_EQ(id.number, 0U);
        // The middle number is the target, which equals the number of the logical drive.
        EXPECT_THAT(hostScan(), HasSubstr("0 0 0"));

        const auto made = elsewhere(0);
        EXPECT_EQ(made.id, id);
        EXPECT_EQ(made.type, level.apiType);
        EXPECT_EQ(std::uint64_t{made.capacity}, level.blocks * 512);
        EXPECT_EQ(made.memberCount, level.listedMembers);
        EXPECT_EQ(made.stripeSize, 65536U);
        EXPECT_EQ(std::string(made.name), level.name);

        reopen();
        ASSERT_EQ(RirContainer(handle, &id, deleteUnused, nullptr), 1U);
        EXPECT_EQ(elsewhere(0).type, 0U);
        // Deleting must free the segments too, not only the entry of the logical drive.
        EXPECT_TRUE(std::ranges::none_of(uvosim::controller().seg, [](const auto& segment) { return segment.inUse != 0; }));
    }
}

TEST_F(CreateDeleteTest, SeveralDrivesTakeTheNextFreeNumbersAndTheSpaceBehindEachOther) {
    NewDrive drive{.type = 3, .members = {spaceAt(8, 128, 204800), spaceAt(9, 128, 204800)}};
    tag_RIR_CONTAINER first, second, third;
    ASSERT_EQ(drive.create(handle, &first), 1U);
    EXPECT_EQ(drive.create(handle, &second), 148U) << "the space is taken";
    // Starts and sizes are in bytes here, while spaceAt takes blocks. Moving each start by one
    // size puts the second drive directly behind the first.
    for (auto& member : drive.members) member.start += member.size;
    ASSERT_EQ(drive.create(handle, &second), 1U);
    EXPECT_EQ(second.number, 1U);

    reopen();
    ASSERT_EQ(RirContainer(handle, &first, deleteUnused, nullptr), 1U);
    for (auto& member : drive.members) member.start -= member.size;
    ASSERT_EQ(drive.create(handle, &third), 1U);
    EXPECT_EQ(third.number, 0U);
    // The number is used again but the UID is not, which is how an old id can be told from its
    // successor.
    EXPECT_NE(third.uid, first.uid);
}

TEST_F(CreateDeleteTest, TheRequestReachesTheControllerAsGiven) {
    // Several values are out of range or too long on purpose: the method and the priority are
    // replaced, and the name of 20 characters is cut to 16.
    NewDrive drive{.type = 7, .name = "a name of twenty ch.", .stripe = 64, .cache = {1, 2, 1, 1}, .method = 9, .priority = 7, .policy = 3};
    for (std::uint32_t target : {8, 9, 10}) drive.members.push_back(spaceAt(target, 256, 1024000));
    ASSERT_EQ(drive.create(handle), 1U);
    const auto request = sent(500, CT_CREATE_LOGICAL_DRIVE);
    ASSERT_EQ(request.size(), 1U);
    const auto record = take<QORIO_CREATE_HEADER_S>(request[0].fib.payload, 32);
    EXPECT_EQ(record.version, 1);
    EXPECT_EQ(record.method, 0) << "an unknown method is the controller's default";
    EXPECT_EQ(record.readCache, 2);
    EXPECT_EQ(record.writeCache, 2);
    EXPECT_EQ(record.priority, 2);
    // A stripe of 64 means KiB, which is 128 blocks of 512 bytes.
    EXPECT_EQ(record.stripe, 128);
    EXPECT_EQ(record.legs, 0);
    EXPECT_EQ(record.segments, 3);
    // Three members of 1,024,000 blocks in RAID 5 leave the data of two.
    EXPECT_EQ(std::uint64_t{record.dataBlocks}, 2048000U);
    EXPECT_EQ(std::string(record.name, 16), "a name of twenty");
    EXPECT_EQ(record.tesselWriteCache, 1);
    EXPECT_EQ(record.tesselPolicy, 3);
    // The segments follow the record of 64 bytes, which begins at offset 32 of the payload. One
    // segment takes 12 bytes, so the second is at offset 108.
    const auto second = take<CreateSegment>(request[0].fib.payload, 32 + 64 + 12);
    EXPECT_EQ(second.device, 9U);
    EXPECT_EQ(second.start[0], 256U);
}

// Hidden numbers begin at 32, although 0 is free here. No scan is requested, so the host does not
// learn of the drive.
TEST_F(CreateDeleteTest, TheCacheDriveTakesTheFirstHiddenNumberAndStaysHidden) {
    NewDrive drive{.type = 2, .cacheDrive = 1, .members = {spaceAt(16, 128, 204800), spaceAt(17, 128, 204800)}};
    tag_RIR_CONTAINER id{};
    ASSERT_EQ(drive.create(handle, &id), 1U);
    EXPECT_EQ(id.number, 32U);
    EXPECT_EQ(hostScan(), "");
    EXPECT_EQ(elsewhere(id.number).tessel.notRedundant, 1U);
}

// Once the controller has made the drive, a later step that fails must not hide that: the caller
// gets the id in both cases. A failed announcement to the host still counts as success, whereas a
// name that could not be set gives 479.
TEST_F(CreateDeleteTest, WhatWasMadeIsFinishedWhateverAStepSays) {
    const NewDrive mirror{.type = 3, .members = {spaceAt(8, 128, 204800), spaceAt(9, 128, 204800)}};
    tag_RIR_CONTAINER id{};
    answers("371", "errno=5"); // the host does not see it yet
    EXPECT_EQ(mirror.create(handle, &id), 1U);
    EXPECT_EQ(id.uid, uvosim::controller().ld[0].info.uid);
    answersAgain();

    constexpr std::uint32_t stripe = 2;
    const RIR_STORAGE_DEVICE_SPACE members[] = {spaceAt(10, 128, 204800), spaceAt(11, 128, 204800)};
    answers("500/2/59", "errno=5"); // its name
    EXPECT_EQ(RirCreatePrimaryContainer(handle, &id, stripe, "x", 2, members, 64, nullptr, 512, 0, 1), 479U);
    EXPECT_EQ(id.uid, uvosim::controller().ld[1].info.uid);
    // The scan still takes place after the name has failed.
    EXPECT_THAT(hostScan(), HasSubstr("0 1 0"));
}

TEST_F(CreateDeleteTest, ARefusedCreationHasItsStatusAndChangesNothing) {
    // Builds a valid mirror and applies one change to it, so that a refusal can only come from
    // that change.
    const auto mirror = [](auto change) {
        NewDrive drive{.type = 3, .members = {spaceAt(8, 128, 204800), spaceAt(9, 128, 204800)}};
        change(drive);
        return drive;
    };
    struct Case {
        const char* why;
        NewDrive drive;
        std::uint32_t status;
    };
    const Case cases[] = {
        {"stripe of 48 KiB", mirror([](NewDrive& d) { d.stripe = 48 * 1024; }), 26},
        {"type that does not exist", mirror([](NewDrive& d) { d.type = 99; }), 22},
        {"one member", mirror([](NewDrive& d) { d.members.pop_back(); }), 90},
        {"more members than any drive has", mirror([](NewDrive& d) { d.members.resize(33, d.members[0]); }), 24},
        {"method that does not exist", mirror([](NewDrive& d) { d.method = 16; }), 7},
        {"block size", mirror([](NewDrive& d) { d.blockSize = 520; }), 7},
        {"start that is not aligned", mirror([](NewDrive& d) { d.members[0].start += 512; }), 147},
        {"behind the end", mirror([](NewDrive& d) { d.members[1].start = std::uint64_t{1953000448} * 512; }), 149},
        {"unknown drive", mirror([](NewDrive& d) { d.members[1].device.target = 77; }), 149},
        {"unknown bus", mirror([](NewDrive& d) { d.members[1].device.bus = 2; }), 36},
        {"overlapping members", mirror([](NewDrive& d) { d.members[1] = d.members[0]; }), 150},
        {"too small", mirror([](NewDrive& d) { d.members[0].size = d.members[1].size = 65536; }), 146},
        {"RAID 60 without legs", mirror([](NewDrive& d) {
             // Replaces the whole drive, since the mirror's two members do not suit RAID 60. Eight
             // members would be enough for two legs, so the missing legs are the cause of the
             // refusal.
             d = {.type = 12, .legs = 0};
             for (std::uint32_t target = 8; target < 16; ++target) d.members.push_back(spaceAt(target, 128, 204800));
         }),
         7},
    };
    const std::uint32_t age = uvosim::controller().age;
    for (const Case& one : cases) {
        // Recognisable values that a refused creation must leave in place.
        tag_RIR_CONTAINER id{77, 78, 79};
        EXPECT_EQ(one.drive.create(handle, &id), one.status) << one.why;
        EXPECT_EQ(id.number, 77U);
    }
    // The cases above are refused before a creation command is sent.
    EXPECT_TRUE(sent(500, CT_CREATE_LOGICAL_DRIVE).empty());

    answers("500/2/237", "w2=218"); // the usual success is none here
    // The stripe is checked before the controller's answer matters, so its status stays 26, while
    // a valid mirror gets as far as that answer and ends with 522.
    EXPECT_EQ(cases[0].drive.create(handle), 26U);
    EXPECT_EQ(mirror([](NewDrive&) {}).create(handle), 522U);
    EXPECT_EQ(uvosim::controller().age, age);
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(mirror([](NewDrive&) {}).create(handle), 122U);
}

class DeleteTest : public SimulatedHost {
protected:
    // Reads the UID from the controller's table at the time of the call. A test that needs the id
    // of a drive after its slot has changed must take it beforehand.
    tag_RIR_CONTAINER idOf(std::uint32_t number) const { return {number, uvosim::controller().ld[number].info.uid, context().serial()}; }
    std::uint32_t remove(std::uint32_t number, std::uint32_t function) const {
        auto id = idOf(number);
        return RirContainer(handle, &id, function, nullptr);
    }
    static bool exists(std::uint32_t number) { return uvosim::controller().ld[number].use != 0; }
    // Counts the segments in use. With the default configuration drives 0 and 1 and the legs 62
    // and 63 have two each.
    static std::map<std::uint32_t, int> members() { // by the number of their logical drive
        std::map<std::uint32_t, int> found;
        for (const auto& segment : uvosim::controller().seg)
            if (segment.inUse) ++found[segment.number];
        return found;
    }
};

// Each refusal has its own cause: open on the host, a leg, an unused number, a running task and a
// lock. Force overrides the open disk, the task and the lock.
TEST_F(DeleteTest, ADriveInUseIsDeletedByForceOnly) {
    does({"open", "0", "on"});
    EXPECT_EQ(remove(0, deleteUnused), 93U);
    EXPECT_EQ(remove(0, deleteInUse), 480U);
    EXPECT_EQ(remove(63, deleteUnused), 142U) << "a leg of drive 2";
    EXPECT_EQ(remove(9, deleteUnused), 17U);
    does({"task", "101", "1"});
    EXPECT_EQ(remove(1, deleteInUse), 145U);
    // Sets the bit that locks the drive.
    uvosim::controller().ld[2].info.flags1 |= 2;
    EXPECT_EQ(remove(2, deleteInUse), 42U);
    EXPECT_TRUE(sent(500, CT_DESTROY_CONTAINER).empty());
    EXPECT_FALSE(uvosim::controller().ld[0].deleted) << "the host keeps a drive that is not deleted";

    for (const std::uint32_t number : {0, 1, 2}) {
        EXPECT_EQ(remove(number, deleteByForce), 1U) << number;
        EXPECT_FALSE(exists(number)) << number;
    }
    // The legs go together with the drive that they belong to.
    EXPECT_FALSE(exists(63));
}

TEST_F(DeleteTest, AFailedDriveGoesAlsoWhenOnlyAListHasIt) {
    does({"own", "off"});
    for (const char* member : {"10", "11", "16", "17"}) does({"fail", member});
    reopen();
    EXPECT_EQ(remove(1, deleteByForce), 1U);
    EXPECT_EQ(remove(2, deleteUnused), 1U);
    EXPECT_FALSE(exists(1) || exists(2));
}

TEST_F(DeleteTest, AQuestionWithoutAnAnswerDoesNotLetAnOpenDriveGo) {
    does({"open", "0", "on"});
    // The first matching request is answered and the next one fails. The missing answer must stop
    // the deletion and not be read as a no.
    does({"override", "700", "skip=1", "errno=5"}); // whether the drive is being cleared
    EXPECT_EQ(remove(0, deleteInUse), 479U);
    EXPECT_TRUE(exists(0));
}

TEST_F(DeleteTest, AnOldIdDoesNotReachTheDriveThatHasItsNumberNow) {
    auto old = idOf(1);
    ASSERT_EQ(remove(1, deleteUnused), 1U);
    tag_RIR_CONTAINER successor{};
    // Takes number 1 again, as it is the lowest free one, but has a UID of its own.
    ASSERT_EQ((NewDrive{.type = 2, .members = {spaceAt(14, 128, 1048576), spaceAt(15, 128, 1048576)}}.create(handle, &successor)), 1U);
    ASSERT_EQ(successor.number, old.number);
    reopen();
    const std::uint32_t age = uvosim::controller().age;
    char name[] = "wrong";
    for (const std::uint32_t function : {deleteInUse, deleteByForce, zero, setName}) {
        // The UID does not match the drive that has the number now, and status 11 says so, even
        // for a deletion by force.
        EXPECT_EQ(RirContainer(handle, &old, function, name), 11U);
        answers("500/2/165", "errno=5"); // nobody knows what has the number now
        EXPECT_EQ(RirContainer(handle, &old, function, name), RIR_STS_UX_IOCTL_FAILED);
        answersAgain();
    }

    const tag_RIR_CONTAINER_PARAMS cache{1, 1, 0, 0};
    const auto space = spaceAt(12, 1048576, 65536);
    auto device = space.device;
    tag_RIR_CONTAINER made{};
    std::uint32_t count = 1;
    // The calls run from top to bottom while the list is built, before the loop compares the first
    // status. The checks after the loop therefore cover them together.
    for (const auto& [what, status] : std::initializer_list<std::pair<const char*, RIR_STATUS>>{
             {"reshape", RirMorphContainer(handle, &old, 4, 1, &device, 0, 0, 1, 0)},
             {"split", RirMirror(handle, 1, &old, &made)},
             {"mirror", RirCreateMirrorFromVolume(handle, &old, 1, &device)},
             {"grow", RirGrowPrimaryVolumeSet(handle, &old, &space, 0, 512)},
             {"join", RirCreateSecondaryContainer(handle, &made, 3, "volume", 1, &old, 65536, 0, 1)},
             {"renumber", RirContainerSwapDrives(handle, &old)},
             {"force online", RirContainerForceOnline(handle, &old, 1, 0)},
             {"power", RirContainerSetPowerManagement(handle, &old, 1, 10, 20, 24)},
             {"cache", RirContainerSetCacheParams(handle, &old, &cache)},
             {"SSD cache", RirContainerSetITPCacheSettings(handle, &old, 1)},
             {"drop cached data", RirReleaseContainerCache(handle, &old, nullptr)},
             {"spare", RirFailoverSpace(handle, &old, 0, &count, &device)},
         }) {
        EXPECT_EQ(status, 11U) << what;
    }
    // Neither the refused functions nor the refused operations have changed the configuration.
    EXPECT_EQ(uvosim::controller().age, age);
    EXPECT_TRUE(sent(500, CT_ZERO_CONTAINER_SPACE).empty());
}

TEST_F(DeleteTest, TheHostKeepsADriveThatTheControllerRefusesToDelete) {
    // The controller itself turns the command down here, so the host must keep its disk and the
    // data must not be cleared.
    answers("500/2/17", "w2=3");
    EXPECT_EQ(remove(1, deleteUnused), 42U);
    EXPECT_TRUE(exists(1));
    EXPECT_TRUE(sent(500, CT_ZERO_CONTAINER_SPACE).empty()) << "and all that is on it";
    EXPECT_FALSE(uvosim::controller().ld[1].deleted);
    EXPECT_EQ(read("/sys/class/scsi_device/0:0:1:0/device/delete"), "");
    does({"override", "clear"});
    EXPECT_EQ(remove(1, deleteUnused), 1U);
    // Only after the controller has deleted the drive is its disk removed from the host.
    EXPECT_EQ(read("/sys/class/scsi_device/0:0:1:0/device/delete"), "1");
}

TEST_F(DeleteTest, AClearingThatHasBegunIsASuccess) {
    does({"open", "1", "on"});     // the host keeps its disk
    answers("700/107", "errno=5"); // and the other clients do not hear of it
    EXPECT_EQ(remove(1, zero), 1U);
}

TEST_F(DeleteTest, SeveralDrivesAreDeletedOneByOneWhereThereIsNoCommandForThem) {
    // With this answer the command for several drives is not available, and the drives are deleted
    // singly.
    answers("500/2/264", "w0=10004");
    std::vector<tag_RIR_CONTAINER> list{idOf(0), idOf(1), idOf(2)};
    // Taken before the call, because the list is rewritten with the drives that remain.
    const std::uint32_t locked = idOf(1).uid;
    uvosim::controller().ld[1].info.flags1 |= 2;
    std::uint32_t count = 3;
    // A partial success: count drops from 3 to 1, and the first entry names the locked drive.
    EXPECT_EQ(RirDeleteMultipleContainer(handle, list.data(), &count), 710U);
    EXPECT_EQ(count, 1U);
    EXPECT_EQ(list[0].uid, locked);
    EXPECT_TRUE(exists(1));
    EXPECT_FALSE(exists(0) || exists(2));
}

TEST_F(DeleteTest, SeveralDrivesAreDeletedInOneCommand) {
    std::vector<tag_RIR_CONTAINER> list{idOf(0), idOf(1)};
    uvosim::controller().ld[1].info.flags1 |= 2; // locked
    std::uint32_t count = 2;
    EXPECT_EQ(RirDeleteMultipleContainer(handle, list.data(), &count), 710U);
    EXPECT_EQ(count, 1U);
    // This way the remaining entry is known by its UID alone. Its number 0 does not mean drive 0,
    // which is gone.
    EXPECT_EQ(list[0], (tag_RIR_CONTAINER{0, idOf(1).uid, 0}));
    EXPECT_FALSE(exists(0));
    EXPECT_TRUE(exists(1));

    list = {{40, 0, 0}};
    EXPECT_EQ(RirDeleteMultipleContainer(handle, list.data(), &count), 11U);
    list = {{2, 0, 0}}; // without a UID
    // An id without a UID is accepted and goes by its number. When nothing remains, count is 0 and
    // the entry is cleared.
    EXPECT_EQ(RirDeleteMultipleContainer(handle, list.data(), &count), 709U);
    EXPECT_EQ(count, 0U);
    EXPECT_EQ(list[0], tag_RIR_CONTAINER());
    EXPECT_FALSE(exists(2));
    // The list has one entry only, so a count above the limit must be refused before the list is
    // read.
    count = 257;
    EXPECT_EQ(RirDeleteMultipleContainer(handle, list.data(), &count), 7U);
}

TEST_F(DeleteTest, ADriveThatTheControllerForgotGoesWithItsPartitions) {
    auto& c = uvosim::controller();
    for (const std::uint32_t number : {1, 2}) {
        c.ld[number].info.flags1 |= 4; // not configured any more
        c.ld[number].info.faultState = 3;
    }
    reopen();
    // The handle has to know the drives before the controller forgets them in the loop below; the
    // deletion relies on what it remembers.
    EXPECT_EQ(RirStartGetConfig(handle), 1U);
    for (const std::uint32_t number : {1, 2}) {
        does({"phantom", std::to_string(number)});
        EXPECT_EQ(remove(number, deleteUnused), 1U);
    }
    // The controller has no drive left to destroy, so the partitions are removed instead. For
    // drive 2 this includes those of its legs, and only the two of drive 0 stay.
    EXPECT_TRUE(sent(500, CT_DESTROY_CONTAINER).empty());
    EXPECT_THAT(members(), testing::ElementsAre(std::pair(0, 2)));
}

TEST_F(DeleteTest, ADriveFromAnotherControllerTakesNoneOfThisOneAlong) {
    for (const char* number : {"1", "2"}) does({"foreign", number});
    reopen();
    const RIR_STORAGE_DEVICE_SPACE member = spaceAt(10, 128, 524288000);
    // The partition does not belong to drive 0, so it cannot be failed in its name.
    EXPECT_EQ(RirFailPartition(handle, 0, &member), 14U);
    EXPECT_EQ(remove(1, deleteByForce), 1U);
    for (const std::uint32_t leg : {62, 63}) EXPECT_EQ(deletePhantomContainerPartitions(handle, leg), 1U);
    EXPECT_THAT(members(), testing::ElementsAre(std::pair(0, 2)));
}

TEST_F(DeleteTest, ThePartitionsOfAForgottenDriveAreFoundUnderAnotherNumber) {
    auto& c = uvosim::controller();
    c.ld[1].info.flags1 |= 4;
    c.ld[1].info.faultState = 3;
    reopen();
    EXPECT_EQ(RirStartGetConfig(handle), 1U);
    // Taken before the swap, which moves the UID from slot 1 to slot 5.
    auto id = idOf(1);
    does({"phantom", "1"});
    std::swap(c.ld[1], c.ld[5]);
    for (auto& segment : c.seg) {
        if (segment.inUse && segment.number == 1) segment.number = 5;
    }
    // The id still says 1, but the partitions are now under 5. They are found nevertheless, and
    // those of the other drives are left alone.
    EXPECT_EQ(RirContainer(handle, &id, deleteUnused, nullptr), 1U);
    EXPECT_THAT(members(), testing::ElementsAre(std::pair(0, 2), std::pair(2, 2), std::pair(62, 2), std::pair(63, 2)));
}
