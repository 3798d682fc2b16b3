/*
 * Checks how the configuration of a simulated controller is read, kept and turned into the records
 * that callers get. A test changes the controller or bends one of its answers, has the library
 * read again, and then looks at the snapshot, the lists or a converted record. The reading in
 * between matters, because a change on the controller does not show in what was read before. Some
 * tests skip the controller and convert an altered copy of the snapshot. Bent answers stay in
 * force until they are used up or dropped, so tests with several cases drop them in between.
 */
#include <gmock/gmock.h>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/record.h"
#include "tests/api/SimulatedHost.h"

using testing::ElementsAre;
using testing::Pair;

namespace {
class ConfigurationTest : public SimulatedHost {
protected:
    // Asks for one logical drive by its number, with the other two fields of the id at 0. A drive
    // that is not found fails the test but still gives a zeroed record.
    RIR_CONTAINER_INFO_EXTND info(std::uint32_t number) {
        RIR_CONTAINER_INFO_EXTND found{};
        const tag_RIR_CONTAINER id{number, 0, 0};
        EXPECT_EQ(RirGetContainerInfo2(handle, 0, &id, &found, sizeof found), 1U) << number;
        return found;
    }
    // Expects success, so a test in which the partition may be missing calls the library itself.
    std::uint32_t partitionType(const RIR_PARTITION& member) {
        RIR_PARTITION_INFO partition{};
        EXPECT_EQ(RirGetRirPartitionInfo(handle, 0, &member, &partition), 1U) << member.device.target;
        return partition.rirPartitionType;
    }
};
} // namespace

TEST_F(ConfigurationTest, SnapshotTiesLegsAndSegmentsTogether) {
    // Holding this keeps the first snapshot alive, which the end of the test compares with the
    // newer one.
    const auto config = qorIoConfig(context());
    ASSERT_TRUE(config);
    EXPECT_EQ(config->phyDevs.size(), 14U);
    std::vector<std::pair<std::uint32_t, int>> parents;
    for (const auto& device : config->logDevs) {
        parents.emplace_back(device.record.containerNum, device.parent);
        EXPECT_EQ(device.segments.size(), device.record.numChildren);
    }
    // The parts 62 and 63 name 2 as their parent, and -1 stands for none.
    EXPECT_THAT(parents, ElementsAre(Pair(0U, -1), Pair(1U, -1), Pair(2U, -1), Pair(62U, 2), Pair(63U, 2)));
    // A segment leads to its drive by a place in phyDevs: the third one of logical drive 1 ends at
    // target 12.
    EXPECT_EQ(config->phyDevs[config->logDevs[1].segments[2].phyDev].record.target, 12U);

    // One device read again makes a new snapshot; whoever has the old one keeps it as it was.
    uvosim::controller().drive[4].info.temperature = 77;
    // Target 12 is slice 4, the drive changed above, so its record is the one at place 4.
    EXPECT_EQ(GetSinglePhyDevConfig(context(), 12, 5), 1U);
    EXPECT_EQ(qorIoConfig(context())->phyDevs[4].record.temperature, 77);
    EXPECT_NE(config->phyDevs[4].record.temperature, 77);
}

TEST_F(ConfigurationTest, MembersAreFoundOnDrivesWithLargeBlocks) {
    auto& c = uvosim::controller();
    c.ld[1].info.blockSize = 4096;
    // Slices 2, 3 and 4 are the targets 10, 11 and 12, the members of logical drive 1. They change
    // together with it, so both sides have the same block size.
    for (const int slice : {2, 3, 4}) c.drive[slice].info.blockSize = 4096;
    for (const char* own : {"on", "off"}) { // other families count in small blocks there
        does({"own", own});
        reopen();
        const auto raid5 = info(1);
        for (std::uint32_t i = 0; i < raid5.memberCount; ++i) EXPECT_EQ(partitionType(raid5.members[i]), 1U);
    }
}

// The members are the first ones of two logical drives: they have the entries 1 and 3 of the controller's table, and lie on slices 0 and 2.
TEST_F(ConfigurationTest, TheStateOfAMemberIsThatOfItsOwnEntry) {
    enum : std::uint32_t { notFound = 0, serving = 1, dead = 4 };
    // Gives the change of one field in the answer that carries the table. The entries follow a
    // head of 8 words: if an entry had 32 bytes, a field at byte 8 of entry 3 would be word 8 + (3
    // * 32 + 8) / 4 = 34.
    const auto word = [](std::size_t entry, std::size_t field, std::uint32_t value) {
        return "w" + std::to_string(8 + (entry * sizeof(Partition) + field) / 4) + "=" + std::to_string(value);
    };
    // Together these make entry 1 look like a leftover on slice 2 of some logical drive 9. It
    // comes before entry 3, the real one, so a search by the drive alone would stop at the wrong
    // entry.
    const std::string leftOver = word(1, offsetof(Partition, flags), 0), elsewhere = word(1, offsetof(Partition, drive), 2),
                      ofAnother = word(1, offsetof(Partition, primaryNumber), 9);
    struct Case {
        const char* name;
        std::vector<std::string> answer;
        std::uint32_t type, number = 1;
        bool largeBlocks = false;
    };
    auto& c = uvosim::controller();
    // The start of the table then comes in the first answer, where the changed words can reach it.
    does({"set", "inline", "on"});
    for (const Case& one :
         {Case{"as it is", {"500/2/212", word(3, offsetof(Partition, dead), 1)}, dead},
          {"beside what the drive had before", {"500/2/212", leftOver, elsewhere, ofAnother}, serving},
          {"the same, where the table counts in small blocks", {"500/2/212", leftOver, elsewhere, ofAnother}, serving, 1, true},
          {"left over itself", {"500/2/212", word(3, offsetof(Partition, flags), 0)}, notFound},
          {"of a logical drive that has no configured one", {"500/2/212", leftOver, word(2, offsetof(Partition, flags), 0)}, serving, 0},
          {"in a table of untold size", {"500/2/4", "w4=0"}, serving}}) {
        c.ld[1].info.blockSize = c.drive[2].info.blockSize = one.largeBlocks ? 4096 : 512;
        does({"own", one.largeBlocks ? "off" : "on"});
        std::vector<std::string> words = one.answer;
        // The case lists the request and its changes, and the command's own name goes in front.
        words.insert(words.begin(), "override");
        does(words);
        reopen();
        const RIR_PARTITION member = info(one.number).members[0];
        // Zeroed, and the status is not looked at: in the case without an entry the type and the
        // number are expected to be 0.
        RIR_PARTITION_INFO partition{};
        RirGetRirPartitionInfo(handle, 0, &member, &partition);
        EXPECT_EQ(partition.rirPartitionType, one.type) << one.name;
        EXPECT_EQ(partition.rirPrimaryContainerNum, one.type != notFound ? one.number : 0) << one.name;
        // Otherwise the changed words would still be there in the next case.
        answersAgain();
    }
}

// Each refusal holds for one request, so one of 14 drives and one of 5 logical drives is lost.
// Status 6 tells that the reading was incomplete, and the rest is kept.
TEST_F(ConfigurationTest, DriveThatCannotBeReadLeavesTheOthers) {
    does({"override", "500/2/248", "times=1", "w4=219"});
    does({"override", "500/2/234", "times=1", "w4=226"});
    EXPECT_EQ(GetQorIoConfig(context()), 6U);
    EXPECT_EQ(qorIoConfig(context())->phyDevs.size(), 13U);
    EXPECT_EQ(qorIoConfig(context())->logDevs.size(), 4U);
}

TEST_F(ConfigurationTest, ReadThatTheDriverRefusesIsNoSuccess) {
    // The firmware refuses every logical drive here and the reading still counts as a success. A
    // request that fails in the driver does not.
    does({"override", "500/2/234", "w4=226"});
    EXPECT_EQ(RirStartGetConfig(handle), 1U);
    answers("500/2/247", "errno=5");
    EXPECT_EQ(RirStartGetConfig(handle), 479U);
}

TEST_F(ConfigurationTest, WalksLogicalDrivesInTheOrderOfTheirNumbers) {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> types;
    RIR_CONTAINER_INFO_EXTND one;
    tag_RIR_CONTAINER last;
    // In mode 1 a null id starts the walk, and the id of the last drive leads to the next higher
    // number. 17 marks the end.
    RIR_STATUS status = RirGetContainerInfo2(handle, 1, nullptr, &one, sizeof one);
    for (; status == 1; status = RirGetContainerInfo2(handle, 1, &last, &one, sizeof one)) {
        last = one.id;
        types.emplace_back(last.number, one.type);
    }
    EXPECT_EQ(status, 17U);
    EXPECT_THAT(types, ElementsAre(Pair(0U, 1U), Pair(1U, 4U), Pair(2U, 13U), Pair(62U, 1U), Pair(63U, 1U)));
    // Mode 0 asks for one certain drive and so cannot do without an id.
    EXPECT_EQ(RirGetContainerInfo2(handle, 0, nullptr, &one, sizeof one), 7U);
    EXPECT_EQ(RirGetContainerInfo2(handle, 1, nullptr, &one, 639), 5U);
}

TEST_F(ConfigurationTest, RecordTellsSizesInBytesAndWhereTheMembersAre) {
    const RIR_CONTAINER_INFO_EXTND data = info(1);
    EXPECT_EQ(std::string(data.name), "DATA");
    // The firmware counts in blocks: 1048576000 * 512 is 536870912000 bytes, and the start at
    // block 128 below is byte 65536.
    EXPECT_EQ(std::uint64_t{data.capacity}, 1048576000ULL * 512);
    EXPECT_EQ(data.stripeSize, 256U * 1024);
    EXPECT_EQ(data.creationYear, 2020);
    EXPECT_EQ(data.membersAreDrives, 1U);
    ASSERT_EQ(data.memberCount, 3U);
    EXPECT_EQ(data.members[1].device.target, 11U);
    EXPECT_EQ(std::uint64_t{data.members[1].start}, 128ULL * 512);

    const RIR_CONTAINER_INFO_EXTND fast = info(2);
    EXPECT_EQ(fast.membersAreDrives, 0U);
    // The member is a logical drive here, so its place holds an id with number, handle and serial
    // instead of a device.
    EXPECT_EQ(fast.members[0].container(), (tag_RIR_CONTAINER{63, 0x10003, context().serial()}));

    // The shorter record: room for one member is not enough for two.
    RIR_CONTAINER_INFO brief{};
    const tag_RIR_CONTAINER boot{0, 0, 0};
    EXPECT_EQ(RirGetContainerInfo(handle, 0, &boot, &brief, 547), 5U);
    EXPECT_EQ(RirGetContainerInfo(handle, 0, &boot, &brief, 548), 5U);
    // The head takes 480 bytes and each member 68, so two members need 616. With 548, room for
    // one, the call is refused and the list is not cut.
    EXPECT_EQ(RirGetContainerInfo(handle, 0, &boot, &brief, 480 + 2 * 68), 1U);
    EXPECT_EQ(brief.members[1].device.target, 9U);
    EXPECT_EQ(brief.members[2].device.target, 0U);
}

TEST_F(ConfigurationTest, FailedMembersAndDrivesShowAfterTheNextRead) {
    // Taken before the failure. The members in this record still serve to ask for the state at
    // that time.
    const RIR_CONTAINER_INFO_EXTND before = info(1);
    EXPECT_EQ(partitionType(before.members[0]), 1U);
    does({"fail", "10"});
    ASSERT_EQ(RirStartGetConfig(handle), 1U);
    const RIR_CONTAINER_INFO_EXTND degraded = info(1);
    EXPECT_EQ(degraded.type, 4U);
    EXPECT_EQ(partitionType(degraded.members[0]), 4U);
    EXPECT_EQ(partitionType(degraded.members[1]), 1U);

    // The second failure takes the drive offline, where the firmware numbers RAID types in another way.
    does({"fail", "11"});
    ASSERT_EQ(RirStartGetConfig(handle), 1U);
    const RIR_CONTAINER_INFO_EXTND gone = info(1);
    // The type is the same as when the drive was degraded, despite the other numbering. The
    // members stay listed and the handle still leads to number 1.
    EXPECT_EQ(gone.type, 4U);
    EXPECT_EQ(gone.usage, 3U);
    EXPECT_EQ(gone.notRedundant, 1U);
    EXPECT_EQ(gone.members[2].device.target, 12U);
    EXPECT_EQ(CT_FindCtrNumFromHandle(context(), 0x10001), 1U);
}

TEST_F(ConfigurationTest, AnEmptyListMayBeNone) {
    // The first list passes and the next one is answered with a refusal, which has to count as an
    // empty list and not as a failure.
    does({"override", "500/2/229", "skip=1", "times=1", "w4=219", "w9=7"}); // of the offline ones
    EXPECT_EQ(CT_UpdateContainerLists(context()), 1U);
    EXPECT_EQ(ctLists(context())->online.size(), 5U);
    EXPECT_TRUE(ctLists(context())->offline.empty());
}

TEST_F(ConfigurationTest, OfflineDriveGivesWayToAnOnlineDriveWithItsNumber) {
    does({"fail", "10"});
    does({"fail", "11"});
    does({"override", "500/2/234", "times=1", "w13=0xFFFFFFFF"}); // the offline record of drive 1 has no number
    ASSERT_EQ(CT_UpdateContainerLists(context()), 1U);
    // Without a number of its own the record gets 1, the lowest that the online drives 0, 2, 62
    // and 63 leave free.
    EXPECT_EQ(ctLists(context())->offlineRecords.at(0).containerNum, 1U);
    answers("500/2/234", "w13=0"); // it says that it is drive 0
    ASSERT_EQ(CT_UpdateContainerLists(context()), 1U);
    const auto lists = ctLists(context());
    ASSERT_EQ(lists->offlineRecords.size(), 1U);
    EXPECT_EQ(lists->offlineRecords[0].containerNum, 1U); // the lowest that is free
    EXPECT_EQ(CT_FindCtrNumFromHandle(context(), 0x10001), 1U);
    // The claimed number does not make the record drive 0, so a handle of 0 finds nothing.
    EXPECT_EQ(CT_FindCtrNumFromHandle(context(), 0), 0xFFFFFFFF);

    does({"fail", "8"});
    does({"fail", "9"}); // drive 0 is offline as well
    ASSERT_EQ(CT_UpdateContainerLists(context()), 1U);
    std::vector<std::uint32_t> numbers;
    for (const auto& record : ctLists(context())->offlineRecords) numbers.push_back(record.containerNum);
    // Both offline records now say 0. No online drive has that number any more, so one keeps it
    // and the other gets 1.
    EXPECT_THAT(numbers, ElementsAre(0U, 1U));
}

TEST_F(ConfigurationTest, HalvesOfAReconfigurationNameEachOther) {
    // A copy, because the snapshot is shared and must not change.
    RirQorIoAdapterConfig config = *qorIoConfig(context());
    config.logDevs[0].record.taskType = 3;
    config.logDevs[0].record.hMorphSource = 0x10000;
    config.logDevs[0].record.hMorphDestination = 0x10001;
    RIR_CONTAINER_INFO_EXTND source{}, destination{};
    CT_ConvertOnlineCtrInfo(context(), config, config.logDevs[0], source);
    // The record of drive 1 was not touched: that it is a destination follows from the handle in
    // drive 0's record.
    CT_ConvertOnlineCtrInfo(context(), config, config.logDevs[1], destination);
    EXPECT_EQ(source.morphStatus, 2U);
    EXPECT_EQ(destination.morphStatus, 3U);
    EXPECT_EQ(destination.type, 16U);
    // While the type tells of the reconfiguration, the drive's own RAID type is kept here.
    EXPECT_EQ(destination.extendedType, 4U);
    EXPECT_EQ(destination.morphPartner, (tag_RIR_CONTAINER{0, 0x10000, context().serial()}));
}

TEST_F(ConfigurationTest, MemberPlacesFromTheFirmwareAreNotTrusted) {
    RirQorIoAdapterConfig config = *qorIoConfig(context());
    config.logDevs[0].segments[0].record.memberIndex = 60000;
    config.logDevs[0].record.numChildren = 50000;
    RIR_CONTAINER_INFO_EXTND converted{};
    CT_ConvertOnlineCtrInfo(context(), config, config.logDevs[0], converted);
    // The count of 50000 is cut to what the controller allows. The segment with place 60000 is
    // left out, so place 0 stays marked as empty, and the other segment still lands in place 1.
    EXPECT_EQ(converted.memberCount, context().info.maxMembers);
    EXPECT_EQ(converted.members[0].device.kind, 0xFFFFFFFF);
    EXPECT_EQ(converted.members[1].device.target, 9U);
}
