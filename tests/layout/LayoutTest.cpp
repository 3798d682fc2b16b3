/*
 * Checks plan(), which lays a new array of a given level over a list of drives, and the helpers
 * that answer questions about levels. request() builds the wish over roomy drives; the tests then
 * alter single drives, call plan() with a controller's Limits and a Policy, and compare the
 * returned code and the Plan it fills. Code 0 means planned, the other codes tell why not, and
 * code 4 comes with a Reason. Some tests pass the same Plan to several calls, so plan() must
 * overwrite what they read from it.
 */
#include <gtest/gtest.h>

#include "storlib/layout/Layout.h"
#include "tests/layout/Drives.h"

using namespace layout;

namespace {

Request request(EnumRaidLevel level, std::uint32_t count, std::uint64_t blocks, std::uint32_t stripe = 256, std::uint32_t legs = 2) {
    Request r;
    r.level = level, r.blocks = blocks, r.stripe = stripe, r.legs = legs, r.drives = drives(count);
    return r;
}

TEST(Layout, SizesTheSegmentsOfEachLevel) {
    const struct {
        EnumRaidLevel level;
        std::uint32_t drives;
        std::uint64_t blocks;
        std::uint32_t stripe, legs;
        int code;
        // The unaligned size is the data divided among the drives that hold it, rounded up: 100000
        // over three drives gives 33334. RAID 1E doubles that share to 66668. The segment rounds
        // it up again, at stripe 256 to a multiple of 512 blocks: 100000 becomes 196 * 512 =
        // 100352. Where a row expects an error code, both sizes stay 0.
        std::uint64_t unaligned, segment;
    } cases[] = {
        {raidLevel0, 3, 100000, 16, 2, 0, 33334, 33408},
        {raidLevel1, 2, 100000, 256, 2, 0, 100000, 100352},
        {raidLevel1E, 3, 100000, 256, 2, 0, 66668, 67072},
        {raidLevel5, 4, 300000, 256, 2, 0, 100000, 100352},
        {raidLevel5, 4, 40960, 256, 2, 0, 13654, 13824},
        {raidLevel5EE, 4, 300000, 256, 2, 0, 150000, 150016},
        {raidLevel10, 4, 300000, 256, 2, 0, 150000, 150016},
        {raidLevel10, 5, 300000, 256, 2, 1, 0, 0},
        {raidLevel50, 9, 300000, 256, 2, 1, 0, 0},
        {raidLevel50, 9, 300000, 256, 3, 0, 50000, 50176},
        {raidLevel6RS, 6, 300000, 256, 2, 0, 75000, 75264},
        {raidLevel6, 6, 300000, 256, 2, 0, 75000, 75264},
        {raidLevel6, 8, 300000, 256, 2, 0, 50000, 50176},
        {raidLevel6, 8, 300000, 512, 2, 5, 0, 0},
        {raidLevel6, 17, 300000, 16, 2, 1, 0, 0},
        {raidLevel6RS, 3, 300000, 256, 2, 1, 0, 0},
        {raidLevel60RS, 8, 400000, 256, 2, 0, 100000, 100352},
        {raidLevelSimpleVolume, 1, 40960, 256, 2, 0, 40960, 40960},
        {raidLevelRaidVolume, 2, 300000, 256, 2, 1, 0, 0},
        {EnumRaidLevel(3), 3, 300000, 256, 2, 1, 0, 0},
        {raidLevelUnset, 4, 300000, 256, 2, 1, 0, 0},
        {raidLevel0, 2, 40959, 256, 2, 3, 0, 0},
        {raidLevel0, 2, ~0ull, 256, 2, 2, 0, 0}, // does not wrap to a size that fits
    };
    for (const auto& c : cases) {
        Plan result;
        EXPECT_EQ(plan(controller(), {}, request(c.level, c.drives, c.blocks, c.stripe, c.legs), result), c.code);
        EXPECT_EQ(result.unaligned, c.unaligned) << c.level << " over " << c.drives;
        EXPECT_EQ(result.segment, c.segment) << c.level << " over " << c.drives;
    }
}

TEST(Layout, NamesTheLargestStripeThatFitsTheCycle) {
    Plan result;
    EXPECT_EQ(plan(controller(), {}, request(raidLevel6, 16, 0, 128), result), 5);
    // The plan fails but still tells which stripe would do. More members leave room for less:
    // eight drives took 256 in the table above, sixteen do not even take 128.
    EXPECT_EQ(result.largestStripe, 64u);
    EXPECT_EQ(check_raid_limits(32, 256, raidLevel6RS), 0);
    EXPECT_EQ(check_raid_limits(32, 512, raidLevel6RS), 5);
    EXPECT_EQ(getMaxRaidStripeSize(2, 30), 256u);
    EXPECT_EQ(getMaxRaidStripeSize(4, 4), 1u);

    Policy strict;
    // By default RAID 5 is exempt from the limit on the cycle; this policy puts it under the same
    // check, and a stripe of 1024 over sixteen drives is then refused.
    strict.raid5Cycle = true;
    EXPECT_EQ(plan(controller(), {}, request(raidLevel5, 16, 0, 1024), result), 0);
    EXPECT_EQ(plan(controller(), strict, request(raidLevel5, 16, 0, 1024), result), 5);
}

TEST(Layout, RefusesDrivesThatMayNotBeUsed) {
    using Change = void (*)(Drive&);
    const struct {
        Change change;
        // featMaxIndex marks the rows for which no feature is tried.
        FeatureEnum feature; // on a controller with it the drive is taken
        int code;
        Reason reason;
    } cases[] = {
        {[](Drive& d) { d.pooled = true; }, featMaxIndex, 4, Reason::Pooled},
        {[](Drive& d) { d.busy = true; }, featMaxIndex, 4, Reason::Unusable},
        {[](Drive& d) { d.state = driveHotSpare; }, featMaxIndex, 4, Reason::Unusable},
        {[](Drive& d) { d.jbod = true; }, featMaxIndex, 4, Reason::JbodLevel},
        {[](Drive& d) { d.children = 6; }, featMaxIndex, 8, Reason::None},
        {[](Drive& d) { d.blockSize = 4096; }, featMaxIndex, 11, Reason::None},
        {[](Drive& d) { d.interfaceType = 1; }, featMixedArrays, 6, Reason::None},
        {[](Drive& d) { d.free.clear(); }, featMaxIndex, 2, Reason::None},
        {[](Drive& d) { d.children = 5; }, featMaxIndex, 0, Reason::None},
    };
    for (const auto& c : cases) {
        Request r = request(raidLevel0, 2, 100000);
        // Only the second drive is altered, so one unsuitable member must be enough to refuse the
        // array. Six children are too many, five are still accepted.
        c.change(*r.drives[1]);
        Plan result;
        EXPECT_EQ(plan(controller(), {}, r, result), c.code);
        EXPECT_EQ(result.reason, c.reason);
        // The same request is planned again with the feature, to show that the feature alone lifts
        // the refusal.
        if (c.feature != featMaxIndex) {
            EXPECT_EQ(plan(controller(c.feature), {}, r, result), 0);
        }
    }
    Request r = request(raidLevel0, 2, 100000);
    Plan result;
    r.drives[1]->blockSize = 4096;
    // Support for 4K drives turns code 11 of the table into 10: the first drive keeps its default
    // block size, and the two are still not taken together.
    EXPECT_EQ(plan(controller(feat4KSupport), {}, r, result), 10);
    // An empty slot stands for a drive that is gone. It shares code 4 with pooled and unusable
    // drives, so only the reason tells them apart.
    r.drives[1].reset();
    EXPECT_EQ(plan(controller(), {}, r, result), 4);
    EXPECT_EQ(result.reason, Reason::Missing);
}

TEST(Layout, SpreadsLegsOverEnclosures) {
    const struct {
        EnumRaidLevel level;
        std::vector<std::uint32_t> enclosures;
        bool legsGiven;
        // One digit for each drive, in request order. In the first row the three drives of either
        // enclosure get groups 2, 1 and 0, so each mirror pair has a drive in both. Where the
        // enclosures hold unequal numbers of drives, or the legs would be too small, the legs
        // follow the order of the drives instead.
        const char* groups;
    } cases[] = {
        {raidLevel10, {0, 0, 0, 1, 1, 1}, false, "210210"},
        {raidLevel10, {0, 0, 0, 0, 0, 0}, false, "001122"},
        {raidLevel10, {0, 0, 0, 0, 1, 1}, false, "001122"},
        {raidLevel10, {0, 1, 0, 1}, false, "1100"},
        {raidLevel50, {0, 0, 1, 1, 2, 2}, false, "101010"},
        {raidLevel50, {0, 0, 0, 1, 1, 1}, false, "000111"},
        {raidLevel50, {0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}, false, "210210210210"}, // three legs, though two were asked for
        {raidLevel50, {0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}, true, "000000111111"},
        {raidLevel50, {0, 1, 2, 3, 4, 5}, false, "000111"}, // would make a single leg
        {raidLevel50, {0, 0, 1, 1, 2, 77}, false, "000111"},
        {raidLevel60RS, {0, 0, 1, 1, 2, 2, 3, 3}, false, "10101010"},
    };
    for (const auto& c : cases) {
        Request r = request(c.level, static_cast<std::uint32_t>(c.enclosures.size()), 900000);
        r.legsGiven = c.legsGiven;
        for (std::size_t i = 0; i < c.enclosures.size(); ++i) r.drives[i]->enclosure = c.enclosures[i];
        Plan result;
        EXPECT_EQ(plan(controller(), {}, r, result), 0);
        EXPECT_EQ(groupsOf(result), c.groups);
    }
    // The segment is that of the legs that are built: 900000 / (12 - 3).
    Request r = request(raidLevel50, 12, 900000);
    // Four enclosures of three drives give three legs of four, so nine drives hold data. Counting
    // the two legs asked for would give 900000 / 10 = 90000.
    for (std::uint32_t i = 0; i < 12; ++i) r.drives[i]->enclosure = i / 3;
    Plan result;
    plan(controller(), {}, r, result);
    EXPECT_EQ(result.unaligned, 100000u);
}

TEST(Layout, PlacesSegmentsInFreeSpace) {
    Request r = request(raidLevel0, 2, 200000);
    // Each drive needs 100352 blocks. The last area is one block short; of those that fit, the
    // smallest is taken, which spares the large one at 0, and of two equal ones the first in the
    // list.
    r.drives[0]->free = {{0, 500000}, {600000, 100352}, {800000, 100352}, {900000, 100351}};
    Plan result;
    ASSERT_EQ(plan(controller(), {}, r, result), 0);
    EXPECT_EQ(result.chunks[0].getStartBlock(), 600000u);
    EXPECT_EQ(result.chunks[0].getNumBlocks(), 100352u);
    EXPECT_EQ(result.chunks[1].getNumBlocks(), 100352u);

    r.change = true; // a controller takes only the largest area of a new drive
    ASSERT_EQ(plan(controller(), {}, r, result), 0);
    EXPECT_EQ(result.chunks[0].getStartBlock(), 0u);

    // Zero blocks asks for as much as fits. The drive with the smaller largest area decides:
    // 300000 blocks hold 146 whole megabytes, so the segment is 299008.
    r = request(raidLevel0, 2, 0);
    r.drives[0]->free = {{5000, 300000}, {400000, 4095}};
    ASSERT_EQ(plan(controller(), {}, r, result), 0);
    EXPECT_EQ(result.segment, 300000u / 2048 * 2048);
    // One block short of a megabyte, so nothing is left after rounding down.
    r.drives[1]->free = {{5000, 2047}};
    EXPECT_EQ(plan(controller(), {}, r, result), 2);

    r = request(raidLevelSimpleVolume, 1, 40960);
    r.drives[0]->free = {{0, 50000}, {100000, 500000}};
    r.drives[0]->jbod = true; // becomes a volume whole, whatever size was asked for
    ASSERT_EQ(plan(controller(), {}, r, result), 0);
    EXPECT_EQ(result.chunks[0].getStartBlock(), 100000u);
    EXPECT_EQ(result.segment, 500000u / 2048 * 2048);
}

TEST(Layout, KeepsBelowTwoTebibytesWithoutLongBlockNumbers) {
    Request r = request(raidLevel0, 4, 0);
    r.drives = drives(4, 768ull << 21);
    Plan result;
    ASSERT_EQ(plan(controller(), {}, r, result), 0);
    // The four drives hold 3 TiB together. Without long block numbers the array must stay one
    // megabyte below 2 TiB, 2097151, and a quarter of that rounds down to 524287 megabytes.
    EXPECT_EQ(result.segment, 2097151ull / 4 * 2048);
    ASSERT_EQ(plan(controller(feat64BitLBA), {}, r, result), 0);
    EXPECT_EQ(result.segment, 768ull << 21);
    // This is exactly 2 TiB in blocks of 512 bytes, the first size that is refused.
    r.blocks = 1ull << 32;
    EXPECT_EQ(plan(controller(), {}, r, result), 7);
    EXPECT_EQ(plan(controller(feat64BitLBA), {}, r, result), 0);
}

TEST(Layout, TellsTheMembersOfALevel) {
    EXPECT_EQ(getMinimumDriveCount(raidLevel60), 8u);
    EXPECT_EQ(getMinimumDriveCount(EnumRaidLevel(20)), 2u);
    // Three legs of at least three drives each; RAID 00 in the next line needs two drives whatever
    // the legs.
    EXPECT_EQ(getMinChunks(raidLevel50, 3), 9u);
    EXPECT_EQ(getMinChunks(raidLevel00, 3), 2u);
    EXPECT_EQ(getMinimumSubArrayDriveCount(raidLevel1E0), 3u);
    Limits limits = controller(featRaid5);
    limits.maxRaid5Members = 16;
    EXPECT_EQ(getMaxDrivesPerRaidLevel(limits, raidLevel5, 2), 16u);
    EXPECT_EQ(getMaxDrivesPerRaidLevel(limits, raidLevel1, 2), 2u);
    // Sixteen drives for each of the three legs.
    EXPECT_EQ(getMaxDrivesPerRaidLevel(limits, raidLevel60RS, 3), 48u);
    // The simple volume needs no feature. The RAID 5 feature does not extend to RAID 5E.
    EXPECT_TRUE(isValidRAIDLevel(limits, raidLevel5) && isValidRAIDLevel(limits, raidLevelSimpleVolume));
    EXPECT_FALSE(isValidRAIDLevel(limits, raidLevel5E) || isValidRAIDLevel(limits, raidLevel6));
}

TEST(Layout, CountsParitySpace) {
    EXPECT_EQ(paritySpace(raidLevel5, 1000, 5, {}), 1000u);
    // Half of the 4 * 1000 blocks hold the second copies; for RAID 5 above, one segment of the
    // five is parity.
    EXPECT_EQ(paritySpace(raidLevel1E, 1000, 4, {}), 2000u);
    EXPECT_EQ(paritySpace(raidLevel6, 1000, 3, {4, 4, 4}), 2000u);
    EXPECT_EQ(paritySpace(raidLevel6RS, 1000, 5, {}), 0u);
    EXPECT_EQ(paritySpace(raidLevel0, 1000, 5, {}), 0u);
}

} // namespace
