/*
 * Checks how turning an existing array into another level, size, stripe or set of drives is judged
 * and planned. source() builds the present array and target() the wish; both number their kept
 * drives from 0, so equal numbers stand for the same drive, while new drives start at 100.
 * changeOf() sorts such a pair into a kind and a refusal under the features given to controller(),
 * and planChange() returns a code and, on 0, leaves the segment and the chunks in a Plan. Sizes
 * are in blocks, 2048 to the megabyte.
 */
#include <gtest/gtest.h>

#include <array>

#include "storlib/layout/Change.h"
#include "tests/layout/Drives.h"

using namespace layout;

namespace layout {
// GoogleTest finds this by argument-dependent lookup, hence the namespace of the enum. The names
// must follow the order of the enum's values; at() throws for a value past the last name instead
// of reading beyond the array.
void PrintTo(Kind kind, std::ostream* out) {
    *out << std::array{"None", "Migration", "Expansion", "Stripe", "Mirror"}.at(static_cast<std::size_t>(kind));
}
void PrintTo(Refusal refusal, std::ostream* out) {
    *out << std::array{"None", "Unsupported", "Members", "Size", "NoChange"}.at(static_cast<std::size_t>(refusal));
}
} // namespace layout

namespace {

constexpr std::uint64_t kSize = 400000; // 195 MB and a rest

Source source(EnumRaidLevel level, std::uint32_t members, std::uint64_t blocks = kSize) {
    Source s;
    s.level = level, s.members = members, s.stripe = 256, s.blocks = blocks;
    // A source holds plain drives, not the optional slots of a request, so each is unwrapped;
    // drives() leaves no slot empty.
    for (const auto& drive : drives(members)) s.drives.push_back(*drive);
    return s;
}

// The first `kept` members of the source and `added` new drives.
Request target(EnumRaidLevel level, std::uint32_t kept, std::uint32_t added, std::uint64_t blocks = 0, std::uint32_t stripe = 256) {
    Request r;
    r.level = level, r.blocks = blocks, r.stripe = stripe, r.drives = drives(kept);
    for (const auto& drive : drives(added, 1ull << 31, 100)) r.drives.push_back(drive);
    return r;
}

TEST(Change, NamesTheCapabilities) {
    EXPECT_EQ(getRLMFeature(raidLevel5, raidLevel6), "featMorphRaid5ToRaid6");
    EXPECT_EQ(getRLMFeature(raidLevelSimpleVolume, raidLevel1), "featMorphSimpleVolumeToRaid1");
    EXPECT_EQ(getRLMFeature(raidLevel6RS, raidLevel5), "featMorphRaid6RSToRaid5");
    // This pair and the three after it have no capability, which shows as an empty name, even
    // between the two forms of RAID 6.
    EXPECT_EQ(getRLMFeature(raidLevel6RS, raidLevel6), "");
    EXPECT_EQ(getRLMFeature(raidLevel0, raidLevel6RS), "");
    EXPECT_EQ(getRLMFeature(raidLevel1E, raidLevel5), "");
    EXPECT_EQ(getRLMFeature(raidLevelSimpleVolume, raidLevelSimpleVolume), "");
    EXPECT_EQ(getOCEFeature(raidLevel1E), "featExpandRaid1E");
    EXPECT_EQ(getOCEFeature(raidLevelSimpleVolume), "");
}

TEST(Change, TellsKindAndRefusal) {
    // RAID 1 to RAID 0 is not among these features, so the second row ends as Kind::None with
    // Unsupported.
    const Limits all = controller(featMorphRaid5ToRaid5, featMorphRaid5ToRaid0, featMorphRaid1ToRaid5, featMorphRaid1ToSimpleVolume,
                                  featMorphSimpleVolumeToRaid1, featExpandRaid0);
    const struct {
        Source source;
        Request target;
        Kind kind;
        Refusal refusal;
    } cases[] = {
        {source(raidLevel1, 2), target(raidLevel5, 2, 1), Kind::Migration, Refusal::None},
        {source(raidLevel1, 2), target(raidLevel0, 2, 1), Kind::None, Refusal::Unsupported},
        {source(raidLevel0, 2), target(raidLevel0, 2, 1), Kind::Expansion, Refusal::None},
        {source(raidLevel5, 3), target(raidLevel5, 3, 1, kSize, 64), Kind::Stripe, Refusal::Members},
        {source(raidLevel5, 3), target(raidLevel5, 2, 1, kSize, 64), Kind::Stripe, Refusal::Members},
        {source(raidLevel5, 3), target(raidLevel5, 3, 0, 0, 64), Kind::Stripe, Refusal::Size},
        {source(raidLevel5, 3), target(raidLevel5, 3, 0, 196 * 2048, 64), Kind::Stripe, Refusal::Size},
        {source(raidLevel5, 3), target(raidLevel5, 3, 0, 195 * 2048, 64), Kind::Stripe, Refusal::None},
        {source(raidLevel5, 3), target(raidLevel5, 3, 0, kSize), Kind::Stripe, Refusal::NoChange},
        {source(raidLevel5, 4), target(raidLevel0, 3, 1), Kind::Migration, Refusal::Members},
        {source(raidLevel5, 4), target(raidLevel0, 4, 0), Kind::Migration, Refusal::None},
        {source(raidLevel5, 4), target(raidLevel0, 3, 0), Kind::Migration, Refusal::Members},
        {source(raidLevel5, 3), target(raidLevel0, 3, 0), Kind::Migration, Refusal::None},
        {source(raidLevel1, 2), target(raidLevelSimpleVolume, 0, 1, kSize), Kind::Mirror, Refusal::Members},
        {source(raidLevel1, 2), target(raidLevelSimpleVolume, 1, 0, 2 * kSize), Kind::Mirror, Refusal::Size},
        {source(raidLevelSimpleVolume, 1), target(raidLevel1, 1, 1, kSize), Kind::Mirror, Refusal::None},
    };
    for (const auto& c : cases) {
        const Change change = changeOf(all, c.source, c.target);
        // The loop variable refers into the array, so the difference of the addresses is the row's
        // index, from 0.
        const auto row = &c - cases;
        EXPECT_EQ(change.kind, c.kind) << row;
        EXPECT_EQ(change.refusal, c.refusal) << row;
        // A refused size comes with the megabytes that would do: 400000 / 2048 = 195.3, so 195. A
        // row asking for just that is accepted, while 196 megabytes, 401408 blocks, exceed the
        // source.
        EXPECT_EQ(change.first, c.refusal == Refusal::Size ? 195u : 0u) << row;
    }
}

TEST(Change, CountsTheFewestTargetDrives) {
    const struct {
        EnumRaidLevel from;
        std::uint32_t members;
        EnumRaidLevel to;
        // The drives that hold data often set this count: a RAID 5 of five has four of them, so
        // RAID 10 needs 8 and RAID 50 in two legs needs 6.
        std::uint32_t fewest;
    } cases[] = {
        {raidLevel5, 5, raidLevel5, 5},   {raidLevel5, 5, raidLevel0, 5},     {raidLevel0, 4, raidLevel5, 5},
        {raidLevel1, 2, raidLevel10, 4},  {raidLevel0, 3, raidLevel10, 6},    {raidLevel5, 5, raidLevel10, 8},
        {raidLevel5, 5, raidLevel50, 6},  {raidLevel5, 4, raidLevel6RS, 5},   {raidLevel6RS, 6, raidLevel5, 5},
        {raidLevel50, 8, raidLevel50, 6}, {raidLevel5, 32, raidLevel6RS, 41}, // no row of so many drives: one more than the controller has
    };
    for (const auto& c : cases)
        EXPECT_EQ(getMinChunksAllowed(controller(), source(c.from, c.members), target(c.to, 1, 3)), c.fewest) << c.from << " to " << c.to;
    // No source drive is kept here, and the eight old members no longer count: three, enough for a
    // RAID 5, will do.
    EXPECT_EQ(getMinChunksAllowed(controller(), source(raidLevel5, 8), target(raidLevel5, 0, 3)), 3u);
}

TEST(Change, MeasuresData) {
    const struct {
        EnumRaidLevel level;
        std::uint32_t drives, legs;
        std::uint64_t data;
    } cases[] = {
        {raidLevel0, 3, 1, 2400},   {raidLevel10, 4, 2, 1200},   {raidLevel5, 4, 1, 1800},
        {raidLevel5EE, 4, 1, 1200}, {raidLevel50, 6, 2, 1600},   {raidLevel6, 6, 1, 1600},
        {raidLevel6RS, 8, 1, 1800}, {raidLevel60RS, 8, 2, 1200}, {raidLevelRaidVolume, 2, 1, 0},
    };
    // 2400 is the space of all drives together, not of one: RAID 5 over four leaves 2400 * 3 / 4 =
    // 1800, and RAID 50 over six in two legs 2400 * 4 / 6 = 1600.
    for (const auto& c : cases) EXPECT_EQ(calculateMaxDataSize(2400, c.drives, c.level, c.legs), c.data) << c.level;
}

TEST(Change, NeverShrinksADriveUnderItsData) {
    const Limits limits = controller(featMorphRaid0ToRaid1, featMorphRaid5ToRaid6RS);
    Plan result;
    Request small = target(raidLevel1, 2, 0);
    // A mirror needs all 400000 blocks on both drives, so areas of 200000 are refused. The second
    // call has ample space and fails for the size asked for alone.
    for (auto& drive : small.drives) drive->free = {{1000, kSize / 2}};
    EXPECT_EQ(planChange(limits, {}, source(raidLevel0, 2), small, result), kTargetTooSmall);
    EXPECT_EQ(planChange(limits, {}, source(raidLevel0, 2), target(raidLevel1, 2, 0, kSize / 2), result), kTargetTooSmall);

    // 3 * 100352 + 2 blocks on 5 drives: the cycles round down to a whole stripe below the size.
    const Source odd = source(raidLevel5, 4, 3 * 100352 + 2);
    ASSERT_EQ(planChange(limits, {}, odd, target(raidLevel6RS, 4, 1, odd.blocks), result), 0);
    // 301058 / 3 is 100352.67; a segment of 100352 would lose the last two blocks, so another 512
    // are added.
    EXPECT_EQ(result.segment, 100352u + 512);

    // Whole megabytes leave out the rest of the data, which moves all the same.
    ASSERT_EQ(planChange(controller(featMorphRaid5ToRaid0), {}, source(raidLevel5, 3), target(raidLevel0, 3, 0, 195 * 2048), result), 0);
    // The request names 399360 blocks, 640 fewer than the source holds; three segments must still
    // take all 400000.
    EXPECT_GE(3 * result.segment, kSize);
}

TEST(Change, MirrorsPlaceOnlyTheNewDrive) {
    const Limits limits = controller(featMorphRaid1ToSimpleVolume, featMorphSimpleVolumeToRaid1);
    Request mirrored = target(raidLevel1, 1, 1, 195 * 2048);
    // The kept drive has no free area at all, so the plan succeeds only if no space is looked for
    // on it.
    mirrored.drives[0]->free.clear();
    Plan result;
    ASSERT_EQ(planChange(limits, {}, source(raidLevelSimpleVolume, 1), mirrored, result), 0);
    // 400000 / 512 = 781.25, so 782 units of 512 blocks.
    EXPECT_EQ(result.segment, 400384u); // the source's exact size in whole stripes
    EXPECT_EQ(result.chunks[1].getStartBlock(), 1000u);

    Request single = target(raidLevelSimpleVolume, 1, 0, kSize);
    single.drives[0]->free.clear();
    ASSERT_EQ(planChange(limits, {}, source(raidLevel1, 2), single, result), 0);
    // The drive that stays already holds the data, so its chunk has no blocks to place.
    EXPECT_EQ(result.chunks[0].getNumBlocks(), 0u);
    EXPECT_EQ(planChange(limits, {}, source(raidLevel1, 2), target(raidLevelSimpleVolume, 2, 0, kSize), result), 1);
}

} // namespace
