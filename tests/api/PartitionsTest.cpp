/*
 * Checks how the library turns the controller's partition table into a sorted list of used and
 * free space, and how it decides from such data whether a disk may be cleared, forced down or used
 * as a spare. Tests change the simulated controller directly or through does(), and answers()
 * replaces single replies until answersAgain(). Part of what the library knows is cached, so
 * several tests call reopen(), CT_InvalidateCache() or RirForcePartitionCacheUpdate() between a
 * change and the next check. The central rule is that a missing or odd reply must not make a disk
 * in use look free.
 */
#include <gmock/gmock.h>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/ondisks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "tests/api/NewDrive.h"

using testing::ElementsAre;

namespace {

// The first block behind the usable space, which begins at block 128: 128 + 1953000448 =
// 1953000576.
constexpr std::uint64_t driveEnd = 128 + 1953000448;

// An entry of the sorted list, short enough for a table.
struct Piece {
    // The range is half open: end is the first block that no longer belongs to the piece, so
    // neighbours share a number.
    std::uint32_t kind, target;
    std::uint64_t start, end;
    bool operator==(const Piece&) const = default;
    // GoogleTest finds this by the type of its argument and prints a failed comparison with it.
    friend void PrintTo(const Piece& p, std::ostream* out) {
        *out << "{" << p.kind << ", " << p.target << ", " << p.start << ", " << p.end << "}";
    }
};

class PartitionsTest : public SimulatedHost {
protected:
    explicit PartitionsTest(const std::string& preset = "modern") : SimulatedHost(preset) {}

    // Gives the pieces of one drive in the order of the library's list. Only the low 16 bits of
    // the drive are compared with the target, and entries that start at block 0 are left out.
    // After a failed call the count is still 0, so the result is empty and the expectation above
    // has reported it.
    std::vector<Piece> on(std::uint32_t target) const {
        std::uint32_t count = 0;
        RIR_PARTITION_CACHE_ELEMENT* list = nullptr;
        EXPECT_EQ(RirGetSortedPartitionList(handle, &count, &list), 1U);
        std::vector<Piece> pieces;
        for (std::uint32_t i = 0; i < count; ++i) {
            const Partition& p = list[i].partition;
            if (p.start != 0 && (p.drive & 0xFFFF) == target) pieces.push_back({list[i].kind, target, p.start, p.start + p.count});
        }
        // The list is allocated by the library and belongs to the caller.
        std::free(list);
        return pieces;
    }
    // Finds the simulator's own record of a partition by slice and logical drive, passing over
    // legs, so that a test can move or resize it in place. The pair must exist, since the result
    // of the search is dereferenced directly. In these tests slice 0 lies on target 8 and slice 4
    // on target 12.
    static uvosim::Segment& segment(std::uint32_t slice, std::uint32_t drive) {
        return *std::ranges::find_if(uvosim::controller().seg,
                                     [&](const auto& s) { return s.inUse && !s.leg && s.source == slice && s.number == drive; });
    }
};

} // namespace

TEST_F(PartitionsTest, TheListShowsEachDriveInTheOrderOfItsBlocks) {
    uvosim::controller().ld[0].age = 99; // another controller made it, which had been changed more often
    const auto elements = CT_GetSortedPartitionList(context()).elements;
    const auto count = [&](std::uint32_t kind) { return std::ranges::count(elements, kind, &RIR_PARTITION_CACHE_ELEMENT::kind); };
    // The three kinds below add up to this: 9 + 11 + 2 = 22.
    EXPECT_EQ(elements.size(), 22U);
    EXPECT_EQ(count(kindBTH), 9);
    EXPECT_EQ(count(kindSPC), 11);
    EXPECT_EQ(count(kindVIR), 2);
    EXPECT_THAT(on(8), ElementsAre(Piece{kindBTH, 8, 128, 209715328}, Piece{kindSPC, 8, 209715328, driveEnd}));
    EXPECT_THAT(on(13), ElementsAre()) << "a spare's space is not for logical drives";
    EXPECT_THAT(on(14), ElementsAre(Piece{kindSPC, 14, 128, driveEnd}));
}

TEST_F(PartitionsTest, FreeSpaceLiesBetweenPartitionsAlsoWhereTheyOverlap) {
    // The partition keeps its 209715200 blocks, so it now ends at 1000064 + 209715200 = 210715264,
    // and a gap opens in front of it.
    segment(0, 0).start = 1000064;
    EXPECT_THAT(
        on(8), ElementsAre(Piece{kindSPC, 8, 128, 1000064}, Piece{kindBTH, 8, 1000064, 210715264}, Piece{kindSPC, 8, 210715264, driveEnd}));
    auto& inside = segment(2, 1); // now on the first drive, in the middle of the other partition
    inside.source = 0;
    inside.start = 100000000;
    // The overlapping partition gets no piece of its own here, but free space has to begin behind
    // whichever ends last: 100000000 + 524288000 = 624288000, not 210715264. Otherwise a new
    // logical drive could be laid over its blocks.
    EXPECT_THAT(
        on(8), ElementsAre(Piece{kindSPC, 8, 128, 1000064}, Piece{kindBTH, 8, 1000064, 210715264}, Piece{kindSPC, 8, 624288000, driveEnd}));
}

TEST_F(PartitionsTest, PartitionsAtOnePlaceAreReadAgainAndThenTakenForOne) {
    // With the same slice and the same length the two entries can no longer be told apart by their
    // place.
    auto& twin = segment(2, 1);
    twin.source = 0;
    twin.blocks = segment(0, 0).blocks;
    // Empties the log, so that the count below covers just the requests made by on().
    forget();
    EXPECT_THAT(on(8), ElementsAre(Piece{kindBTH, 8, 128, 209715328}, Piece{kindSPC, 8, 209715328, driveEnd}));
    EXPECT_EQ(sent(500, CT_GET_PARTITION_TABLE_500).size(), 6U);
}

TEST_F(PartitionsTest, AnUninitialisedDriveShowsWhatTheControllerStillHasOnIt) {
    answers("500/2/15", "w8=0"); // the first slice has no table of its own
    // Neither the kind of the partition nor the rest is as usual: it is kindDED, and the space
    // behind it is not offered as free.
    EXPECT_THAT(on(8), ElementsAre(Piece{kindDED, 8, 128, 209715328}));
    does({"override", "clear"});
    // With nothing on it, an uninitialised drive has no pieces at all, not even free ones.
    does({"kind", "14", "0"});
    EXPECT_THAT(on(14), ElementsAre());
}

TEST_F(PartitionsTest, ADriveWhoseSliceIsNotToldHasNoFreeSpaceButWhatLiesOnIt) {
    // times=1 spoils a single reply, so drive 14 still shows its free space while drive 8 shows
    // just its partition.
    does({"override", "500/2/63", "times=1", "w2=0"}); // the first slice
    EXPECT_THAT(on(8), ElementsAre(Piece{kindBTH, 8, 128, 209715328}));
    EXPECT_THAT(on(14), ElementsAre(Piece{kindSPC, 14, 128, driveEnd}));
}

TEST_F(PartitionsTest, WhatADriveThatIsGoneLeftIsNotOnAnother) {
    // Target 0 must be occupied, because the spoilt reply below gives address 0 for the slice of
    // the pulled drive. A library that took this at its word would show the old partition on the
    // new drive.
    does({"insert", "0", "sas"});
    does({"pull", "8"});
    does({"override", "500/2/63", "times=1", "w13=6"}); // the first slice is told as an initialised one, with address 0
    EXPECT_THAT(on(0), ElementsAre());
}

TEST_F(PartitionsTest, ADriveKeepsItsSliceWhenAnEnclosureNamesItToo) {
    auto& drives = uvosim::controller().drive;
    // The order matters: the enclosure has to come before the drive in the controller's list to be
    // able to claim the slice first.
    std::swap(drives[12], drives[uvosim::driveCount - 1]); // an enclosure, so that the controller lists it first
    drives[12].info.slice = 13;
    drives[12].info.sliceSize = 0;
    does({"insert", "44"});
    does({"kind", "44", "6"});
    EXPECT_THAT(on(44), ElementsAre(Piece{kindSPC, 44, 128, driveEnd}));
}

TEST_F(PartitionsTest, AnAnswerInPiecesMayEndAsMostOthersDo) {
    for (const auto& [request, ending] : {std::pair("500/2/212", "w4=218"), {"500/2/84", "w2=218"}, {"500/2/84", "w2=202"}}) {
        answers(request, ending);
        EXPECT_THAT(on(8), ElementsAre(Piece{kindBTH, 8, 128, 209715328}, Piece{kindSPC, 8, 209715328, driveEnd})) << request;
        // Otherwise this replaced reply would still be in force for the next pair.
        answersAgain();
    }
}

// The first update fills the cache and the second sends nothing. Creating a logical drive through
// the library makes the next questions see it without a refresh by the test, and a forced update
// reads the table even though nothing has changed.
TEST_F(PartitionsTest, TheCacheIsReadAgainAfterAChangeOnly) {
    CT_UpdateCache(context());
    forget();
    CT_UpdateCache(context());
    EXPECT_TRUE(log().empty());
    ASSERT_EQ((NewDrive{.type = 1, .members = {spaceAt(14, 128, 204800)}}).create(handle), 1U);
    EXPECT_EQ(CT_GetNumberOfPartitionsAlreadyOnDevice(context(), spaceAt(14, 0, 0).device), 1U);
    // Numbers 0 to 2 are taken from the start, so the new logical drive is number 3.
    EXPECT_EQ(CT_CachedUid(context(), 3), uvosim::controller().ld[3].info.uid);
    forget();
    EXPECT_EQ(RirForcePartitionCacheUpdate(handle), 1U);
    EXPECT_FALSE(sent(500, CT_GET_PARTITION_TABLE_500).empty());
}

TEST_F(PartitionsTest, OlderFirmwareHasShorterEntries) {
    const Partition present = CT_GetPartitionInMemory(context(), 1);
    EXPECT_EQ(present.serial[0], context().serial());
    answers("500/2/213", "w0=10004");
    Partition older = CT_GetPartitionInMemory(context(), 1);
    // The first 196 bytes are common to both forms of the entry.
    EXPECT_EQ(std::memcmp(&older, &present, 196), 0);
    EXPECT_EQ(older.start, present.start) << "from the 32-bit fields";
    EXPECT_EQ(older.count, present.count);
    // These two were filled in from older fields, so they are cleared before the check that
    // nothing else stands behind byte 196.
    older.start = older.count = 0;
    EXPECT_TRUE(std::ranges::all_of(bytesOf(older).subspan(196), [](std::uint8_t byte) { return byte == 0; }));
    answers("500/2/199", "w2=1");
    EXPECT_EQ(attempt([&] { CT_GetPartitionInMemory(context(), 1); }), 39U);
}

TEST_F(PartitionsTest, ADriveRemembersThatItMayBecomeASpare) {
    const std::uint32_t device = 14;
    EXPECT_FALSE(CT_IsCandidateSpare(context(), device));
    CT_SetCandidateSpare(context(), device);
    EXPECT_TRUE(CT_IsCandidateSpare(context(), device));
    CT_ClrCandidateSpare(context(), device);
    EXPECT_FALSE(CT_IsCandidateSpare(context(), device));
}

// ---- Checks ----

TEST_F(PartitionsTest, ConditionsOfALogicalDrive) {
    using namespace refuse;
    // The mask names conditions on which to refuse. PCK_ContainerIsRet gives the status of the one
    // that is met, or 1, and PCK_ContainerIs tells whether one is met. The two can differ: number
    // 40 does not exist, which gives 11 although no condition holds, whereas 64 gives 41 and
    // counts as holding.
    struct Case {
        std::uint32_t number;
        std::uint64_t mask;
        std::uint32_t status;
        bool holds = true;
    };
    // The rows below rest on this state: 0 is open, 1 is locked and 2 has a task running.
    auto& c = uvosim::controller();
    c.ld[1].info.flags1 |= 2; // locked
    does({"open", "0", "on"});
    does({"task", "101", "2"});
    for (const Case& one : {Case{0, 0, 1, false},
                            {64, 0, 41},
                            {40, 0, 11, false},
                            {40, hiddenFromHost, 173, false},
                            {0, existing, 153},
                            {0, singleLevel, 141},
                            {2, singleLevel, 1, false},
                            {2, multilevel, 107},
                            {63, partOfMultilevel, 142},
                            {0, inUse, 93},
                            {0, refuse::open, 547},
                            {2, taskRunning, 145},
                            {2, clearing, 205},
                            {1, locked, 42},
                            {1, locked | nothingMore, 1, false},
                            {1, notMirror, 103},
                            {1, notRedundant | snapshotSource | brokenMirrorHalf, 1, false},
                            {2, notMirror, 1, false}, // its legs are mirrors
                            {0, readWrite, 144},
                            {0, notVolume | notSnapshot, 151},
                            {1, parity, 223},
                            {1, noDeadPartition, 405}}) {
        EXPECT_EQ(PCK_ContainerIsRet(context(), one.number, one.mask), one.status) << one.number << ", " << std::hex << one.mask;
        EXPECT_EQ(PCK_ContainerIs(context(), one.number, one.mask), one.holds) << one.number << ", " << std::hex << one.mask;
    }
    does({"fail", "10"});
    // The same question gave 405 in the table above. With drive 10 failed, logical drive 1 does
    // have a dead partition, so the condition no longer holds.
    EXPECT_FALSE(PCK_ContainerIs(context(), 1, noDeadPartition));
    does({"override", "500/2/178", "w2=5", "w143=1", "w144=2"}); // snapshots that are tied to each other
    EXPECT_EQ(PCK_ContainerIsRet(context(), 1, notMirror), 1U);
}

TEST_F(PartitionsTest, StripeSizes) {
    struct Case {
        std::uint32_t given, status, becomes;
    };
    // Small numbers are taken as KiB and rewritten in place: 64 becomes 64 * 1024 = 65536. This
    // happens before the size is judged, so 8 comes back as 8192 although it is refused with 26.
    // 49152 is three times 16384 and no power of two, and 0 passes unchanged.
    for (const Case& one : {Case{0, 1, 0}, {64, 1, 65536}, {16384, 1, 16384}, {1048576, 1, 1048576}, {49152, 26, 49152}, {8, 26, 8192}}) {
        std::uint32_t stripe = one.given;
        EXPECT_EQ(attempt([&] { PCK_ValidateUserChunkSize(context(), stripe); }), one.status) << one.given;
        EXPECT_EQ(stripe, one.becomes);
    }
    // 10 << 20 is 10485760 bytes, or 160 stripes of 65536. One block of 512 bytes more gives 26.
    EXPECT_EQ(attempt([&] { PCK_ValidateChunkSize(context(), 65536, 10 << 20); }), 1U);
    EXPECT_EQ(attempt([&] { PCK_ValidateChunkSize(context(), 65536, (10 << 20) + 512); }), 26U);
}

TEST_F(PartitionsTest, ASpareHasRoomForTheLargestMember) {
    const tag_RIR_CONTAINER raid5{1, 0, 0};
    const auto check = [&](std::uint32_t target) {
        return attempt([&] { PCK_ValidateContainerDedicatedHotSpares(context(), raid5, {{spaceAt(target, 0, 0).device}}); });
    };
    EXPECT_EQ(check(14), 1U);
    EXPECT_EQ(check(77), 12U);
    // The member then takes 1428712448 blocks and leaves 524288000 on target 12, which is just
    // enough. One block more, below, turns the answer into 607.
    segment(4, 1).blocks = 1953000448 - 524288000; // the third member leaves just what the others need
    // The segment was changed behind the library's back, so the cached list has to be read anew
    // before the check.
    EXPECT_EQ(RirForcePartitionCacheUpdate(handle), 1U);
    EXPECT_EQ(check(12), 1U);
    segment(4, 1).blocks += 1;
    EXPECT_EQ(RirForcePartitionCacheUpdate(handle), 1U);
    EXPECT_EQ(check(12), 607U);
}

TEST_F(PartitionsTest, DrivesOnADiskThatIsToBeClearedStopItUnlessTheyMayGo) {
    ASSERT_EQ((NewDrive{.type = 2, .members = {spaceAt(14, 128, 204800), spaceAt(15, 128, 204800)}}).create(handle), 1U);
    answers("500/2/87", "w0=10004"); // the controller does not tell the serial number that stands in its partitions
    reopen();
    // Sorts the logical drives on one disk into those that would be lost with it, in toDelete, and
    // those that are merely affected, in others.
    const auto found = [&](std::uint32_t target) {
        RIR_STORAGE_DEVICE disk = spaceAt(target, 0, 0).device;
        disk.controllerSerial = context().serial();
        return CT_FindContainersToDeleteByDisk(context(), {&disk, 1});
    };
    EXPECT_TRUE(found(8).toDelete.empty());
    EXPECT_EQ(found(8).others.size(), 1U) << "a mirror outlives one disk";
    EXPECT_EQ(found(16).others.at(0).number, 2U) << "named by the drive that the host sees";
    answers("500/2/63", "w2=0");
    // Makes the library ask again, so that the changed reply takes effect.
    CT_InvalidateCache(context());
    EXPECT_EQ(found(14).toDelete.size(), 1U) << "also while the controller does not tell of the disk's space";
    // Without leave to delete, the status is 137 and logical drive 3 must survive. The next call
    // gives leave and removes it.
    EXPECT_EQ(attempt([&] { PCK_CheckAndRemoveActiveCtrs(context(), 14, false, false); }), 137U);
    EXPECT_TRUE(uvosim::controller().ld[3].use);
    EXPECT_EQ(attempt([&] { PCK_CheckAndRemoveActiveCtrs(context(), 14, true, false); }), 1U);
    EXPECT_FALSE(uvosim::controller().ld[3].use);
    does({"fail", "9"});
    does({"pull", "8"});
    EXPECT_TRUE(found(9).toDelete.empty()) << "its mirror did without it, and may come back with the other half";
}

TEST_F(PartitionsTest, ASecondLossIsJudgedByTheFirstWhereTheTableLags) {
    constexpr std::uint32_t forceDown = 10;
    does({"set", "late", "on"});
    does({"open", "1", "on"});
    does({"time", "5"});
    // The order of the rows is part of the test. Drive 10 goes down first, and drive 11 of the
    // same logical drive must then be refused with either word, though the table does not show the
    // first loss yet.
    for (const auto& [target, word, status] : {std::tuple(10U, 0U, 1U), {11U, 0U, 137U}, {11U, 1U, 137U}}) {
        const RIR_STORAGE_DEVICE member = spaceAt(target, 0, 0).device;
        EXPECT_EQ(RirStorageDevice2(handle, &member, forceDown, nullptr, word), status) << target << ", " << word;
    }
}

TEST_F(PartitionsTest, AnEntryThatIsLeftOverIsNoSecondLoss) {
    constexpr std::uint32_t forceDown = 10;
    const RIR_STORAGE_DEVICE member = spaceAt(8, 0, 0).device;
    does({"open", "0", "on"});
    does({"set", "inline", "on"});
    does({"override", "500/2/212", "w228=0", "w246=0"}); // the other half of the mirror: on this drive, and not configured
    // If the leftover entry counted as a lost half, the answer would be 137, as for a second loss
    // in the test above.
    EXPECT_EQ(RirStorageDevice2(handle, &member, forceDown, nullptr, 0), 1U);
    EXPECT_EQ(sent(500, CT_GET_PARTITION_TABLE_500).size(), 2U) << "it is not waited for either";
}

TEST_F(PartitionsTest, TheFirstHiddenNumberIsThatOfAnSsdCacheOnlyWhereThereIsOne) {
    constexpr std::uint32_t forceDown = 10;
    does({"set", "olderpool", "on"});
    reopen();
    // Number 32 is also the one that a new SSD cache gets further down, so the number alone does
    // not tell what is behind it.
    tag_RIR_CONTAINER id{1, 0, 0}, hidden{32, 0, 0}; // as the old form of one that is reconfigured
    ASSERT_EQ(RirContainer(handle, &id, RIR_CO_MOVE, &hidden), 1U);
    const RIR_STORAGE_DEVICE member = spaceAt(10, 0, 0).device;
    EXPECT_EQ(RirStorageDevice2(handle, &member, forceDown, nullptr, 0), 137U);
}

// Follows one disk through several states. It is refused as long as logical drive 1 exists, even
// offline, and also when the library cannot find out. It is released once nothing but leftover
// partitions remain.
TEST_F(PartitionsTest, OnlyLogicalDrivesThatExistKeepADiskFromBeingErased) {
    constexpr std::uint32_t clear = 5, secureErase = 104, onlyUnused = 1;
    RIR_STORAGE_DEVICE disk = spaceAt(10, 0, 0).device;
    for (const std::uint32_t operation : {clear, secureErase})
        EXPECT_EQ(RirStorageDevice2(handle, &disk, operation, nullptr, onlyUnused), 137U);
    EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 137U);
    does({"phantom", "1"}); // has left its partitions
    auto& drive = uvosim::controller().ld[1];
    drive.use = uvosim::LogDev::used; // but is only offline
    drive.info.faultState = 3;
    EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 137U);
    answers("500/2/15", "w9=0"); // the number of its partitions
    EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 137U);
    answersAgain();
    for (const char* list : {"500/2/229", "500/2/234"}) {
        answers(list, "w4=226");
        reopen(); // nothing is known from before
        // Which status it is does not matter here, as long as an unreadable list does not lead to
        // success.
        EXPECT_NE(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 1U) << list;
        answersAgain();
    }
    // Now the logical drive is gone and just its entries remain, so both operations have to
    // succeed.
    drive.use = uvosim::LogDev::phantom;
    does({"set", "inline", "on"});
    does({"override", "500/2/212", "w16=1", "w18=2", "w72=128"}); // the first entry is never used
    EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 1U);
    EXPECT_EQ(RirStorageDevice2(handle, &disk, clear, nullptr, onlyUnused), 1U);
}

TEST_F(PartitionsTest, AnSsdCacheThatIsOfflineKeepsItsDisks) {
    // Frees drives 16 and 17, which the new cache is built on.
    uvosim::destroy(uvosim::controller(), 2);
    const NewDrive cache{.type = 2, .cacheDrive = 1, .members = {spaceAt(16, 128, 204800), spaceAt(17, 128, 204800)}};
    ASSERT_EQ(cache.create(handle), 1U);
    does({"phantom", "32"});
    auto& drive = uvosim::controller().ld[32];
    drive.use = uvosim::LogDev::used;
    drive.info.faultState = 3;
    const RIR_STORAGE_DEVICE disk = spaceAt(16, 0, 0).device;
    // Lets one record after another fail once. The loss of a single record must not hide that the
    // disk belongs to the cache.
    for (int record = 0; record < 20; ++record) { // whichever cannot be read
        does({"override", "500/2/234", "skip=" + std::to_string(record), "times=1", "errno=5"});
        reopen();
        ASSERT_NE(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 1U) << record;
        answersAgain();
    }
}

TEST_F(PartitionsTest, ARefusedRequestNeverMakesAMemberFree) {
    const RIR_STORAGE_DEVICE disk = spaceAt(8, 0, 0).device;
    // Counts as initialised also when the call reports a failure but has already sent a write of
    // the MBR. The new handle keeps knowledge from an earlier round out of the answer.
    const auto initialises = [&] {
        reopen();
        const RIR_STATUS status = RirInitStorageDeviceForRir(handle, 1, &disk, 0);
        return status == 1 || !sent(500, CT_WRITE_MBR).empty();
    };
    // Each pair spoils one of the replies from which the library could learn that drive 8 is a
    // member.
    for (const auto& [request, refusal] : {std::pair("500/2/87", "w0=10004"), // the serial number, which its partitions have
                                           {"500/2/1", "w2=0"},
                                           {"500/2/2", "w2=0"},
                                           {"500/2/4", "w4=0"},
                                           {"500/2/15", "w2=219"},
                                           {"500/2/63", "w2=219"},
                                           {"500/2/84", "w2=218"}, // the end of the table's transfer
                                           {"500/2/212", "w2=0"},
                                           {"500/2/212", "w2=218"}}) {
        answers(request, refusal);
        EXPECT_FALSE(initialises()) << request;
        answersAgain();
    }
    // Being a spare must not outweigh being a member of a logical drive.
    uvosim::controller().drive[0].info.flags[0] |= QORIO_PHYDEV_INFO_S::globalSpare;
    EXPECT_FALSE(initialises()) << "it is a spare as well";
}

TEST_F(PartitionsTest, MembersAreKnownToAControllerThatCutsLongReplies) {
    does({"words", "0x000D8A00", "0x0423879D", "0x2102817C"});
    for (const std::uint32_t target : {8, 12, 19}) {
        const RIR_STORAGE_DEVICE disk = spaceAt(target, 0, 0).device;
        reopen();
        EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, &disk, 0), 137U) << target;
        EXPECT_EQ(on(target).front().kind, kindBTH) << target;
    }
    does({"override", "500/2/213", "skip=11", "times=1", "w0=10013"}); // behind the last one
    EXPECT_EQ(on(19).front().kind, kindBTH);
    uvosim::destroy(uvosim::controller(), 0);
    // Removing logical drive 0 leaves a gap, so nine used entries do not mean that the last one is
    // in ninth place. The entry of drive 19 must still be found.
    answers("500/2/2", "w2=9"); // the used ones, behind a gap
    EXPECT_EQ(on(19).front().kind, kindBTH);
    answersAgain();
    answers("500/2/2", "w2=0"); // it does not tell how many entries there are
    const RIR_STORAGE_DEVICE free = spaceAt(14, 0, 0).device;
    reopen();
    // Even a disk that is really free is refused here, with 39, because without the number of
    // entries the library cannot know that it is.
    EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, &free, 0), 39U);
}
