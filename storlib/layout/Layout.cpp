// The rules of the RAID levels in one table, and the steps from a request to segments on drives.
#include "storlib/layout/Layout.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "storlib/layout/Change.h"

namespace layout {
namespace {

constexpr std::uint32_t kMaxCycle = 8192;            // KiB
constexpr std::uint64_t kTooManyBlocks = 1ULL << 32; // for a logical drive whose blocks have 32-bit numbers
constexpr std::uint32_t kRaid60LegDrives = 16;

// The defaults decide what a short row such as {3} means: no capability, no limit number and
// hasLayout false, so checkCount refuses the level although its fewest drives can still be asked
// for.
struct Level {
    // A perLeg other than 0 is also the test for whether a level has legs at all.
    std::uint32_t fewest = 2, perLeg = 0; // perLeg: only of levels with legs
    FeatureEnum capability = featMaxIndex;
    int limit = -1;
    // Null where the number is worked out in getMaxDrivesPerRaidLevel instead of being read from
    // the controller's limits.
    std::uint32_t Limits::*most = &Limits::maxLogicalDriveMembers;
    bool hasLayout = false;
};

// clang-format off
// In the order of EnumRaidLevel. Rows with nothing but the fewest drives are levels that cannot be made.
constexpr Level kLevels[] = {
    {2, 0, featRaid0, limitRaid0, &Limits::maxRaid0Members, true},
    {2, 0, featRaid1, limitRaid1, nullptr, true},                     // exactly 2 drives
    {3, 0, featRaid1E, limitRaid1E, &Limits::maxRaid1EMembers, true},
    {3}, {3},
    {3, 0, featRaid5, limitRaid5, &Limits::maxRaid5Members, true},
    {4},
    {4, 0, featRaid5EE, -1, &Limits::maxRaid5EEMembers, true},
    {2},
    {4, 2, featRaid10, limitRaid10, &Limits::maxLogicalDriveMembers, true},
    {6},
    {6, 3, featRaid50, limitRaid50, &Limits::maxLogicalDriveMembers, true},
    {2},
    {2, 0, featSpannedVolume, -1, &Limits::maxSpannedVolumeMembers, true},
    {2, 0, featRaidVolume, -1, &Limits::maxRaidVolumeMembers, false},  // made of logical drives
    {1, 0, featMaxIndex, limitSimpleVolumes, &Limits::maxSpannedVolumeMembers, true},
    {4, 0, featRaid6, limitRaid6, &Limits::maxRaid6Members, true},
    {8, 4, featRaid60, limitRaid60, nullptr, true},                   // 16 drives in a leg
    {4, 0, featRaid6RS, limitRaid6, &Limits::maxLogicalDriveMembers, true},
    {8, 4, featRaid60RS, limitRaid60, nullptr, true},
};

// RAID 6 with XOR parity from 4 drives up: parity and data stripes of a cycle.
constexpr std::uint32_t kRaid6Xor[][2] = {{4, 4}, {5, 5}, {6, 12}, {7, 14}, {8, 24}, {9, 27}, {10, 40}, {11, 44}, {12, 60},
                                          {13, 65}, {14, 70}, {15, 90}, {16, 112}};
// clang-format on

const Level& levelOf(EnumRaidLevel level) {
    // Stands in for a level outside the table. The cast to unsigned turns a negative level into a
    // large number, so one comparison covers both ends.
    static constexpr Level unknown;
    return static_cast<std::uint32_t>(level) < std::size(kLevels) ? kLevels[level] : unknown;
}

// A leg of RAID 60 has the stripe cycle of a RAID 6 of its own, so cycles are looked up under the
// level returned here. Other levels come back unchanged.
EnumRaidLevel levelOfLeg(EnumRaidLevel level) {
    switch (level) {
        case raidLevel60:
            return raidLevel6;
        case raidLevel60RS:
            return raidLevel6RS;
        default:
            return level;
    }
}

// Rounds up: 10 by 4 gives 13 / 4 = 3. `by` must not be 0, and the sum must not wrap, which the
// upper bound on blocks in checkCount sees to.
std::uint64_t divideUp(std::uint64_t size, std::uint64_t by) { return (size + by - 1) / by; }

int refuse(Plan& plan, Reason reason) {
    plan.reason = reason;
    return kUnusableDrive;
}

} // namespace

std::uint32_t getMinimumDriveCount(EnumRaidLevel level) { return levelOf(level).fewest; }

// A level without legs counts as a single leg and gives its whole minimum. RAID 1E0 takes the 3 of
// RAID 1E, as its legs are of that level.
std::uint32_t getMinimumSubArrayDriveCount(EnumRaidLevel level) {
    if (level == raidLevel1E0) return getMinimumDriveCount(raidLevel1E);
    const Level& row = levelOf(level);
    return row.perLeg ? row.perLeg : row.fewest;
}

// RAID 60 with 3 legs needs 4 * 3 = 12 drives. With 0 legs the result is 0, so checkCount tests
// the number of legs separately.
std::uint32_t getMinChunks(EnumRaidLevel level, std::uint32_t legs) {
    const Level& row = levelOf(level);
    return row.perLeg ? row.perLeg * legs : row.fewest;
}

// Without a member pointer RAID 1 gets its fixed 2 drives and RAID 60 gets 16 for each leg, so 32
// with 2 legs.
std::uint32_t getMaxDrivesPerRaidLevel(const Limits& limits, EnumRaidLevel level, std::uint32_t legs) {
    const Level& row = levelOf(level);
    return row.most ? limits.*row.most : level == raidLevel1 ? 2 : kRaid60LegDrives * legs;
}

// A simple volume has no capability number in its row and would read as 0, hence the 1 here. Other
// levels may also give -1, which is not a yes.
std::int32_t isValidRAIDLevel(const Limits& limits, EnumRaidLevel level) {
    return level == raidLevelSimpleVolume ? 1 : limits.value(levelOf(level).capability);
}

int getLimitEnumForRaidLevel(EnumRaidLevel level) { return levelOf(level).limit; }

// Callers recognise an impossible combination by data being 0. In the XOR table parity and data
// together are a multiple of the drives, so each drive carries whole stripes: 6 drives share 6 +
// 12 = 18 stripes, 3 each. The test for at least 4 drives must come before the subtraction, which
// would wrap.
Cycle get_raid6_params(std::uint32_t drives, EnumRaidLevel level) {
    if (level == raidLevel5 && drives >= 3 && drives <= 32) return {drives, 1, drives - 1};
    if (level == raidLevel6RS && drives >= 4 && drives <= 32) return {drives, 2, drives - 2};
    if (level == raidLevel6 && drives >= 4 && drives - 4 < std::size(kRaid6Xor))
        return {drives, kRaid6Xor[drives - 4][0], kRaid6Xor[drives - 4][1]};
    return {};
}

// Takes the drives of one leg, not of the whole logical drive. 16 drives of RAID 6 have 16 + 112 =
// 128 stripes in a cycle: at 64 KiB that is exactly 8192 KiB and passes, at 128 KiB it is too
// large.
int check_raid_limits(std::uint32_t drives, std::uint32_t stripe, EnumRaidLevel level) {
    Cycle cycle = get_raid6_params(drives, level);
    if (!cycle.data) return kWrongDriveCount;
    return std::uint64_t(cycle.parity + cycle.data) * stripe > kMaxCycle ? kCycleTooLarge : kNoError;
}

// Scales the data up by the share of parity and spreads it over the drives: 1200 blocks on 6
// drives of RAID 6 give 1200 / 12 * 18 / 6 = 300. The first division rounds down, so 1205 blocks
// give 300 too; the alignment step deals with that. On an error `segment` stays untouched.
int set_raid_chunksize(std::uint64_t size, std::uint64_t& segment, std::uint32_t drives, EnumRaidLevel level) {
    Cycle cycle = get_raid6_params(drives, level);
    if (!cycle.data) return kWrongDriveCount;
    segment = size / cycle.data * (cycle.parity + cycle.data) / drives;
    return kNoError;
}

// Picks the power of two just below what the cycle leaves for a stripe: 9 + 27 stripes leave 8192
// / 36 = 227 KiB, so 128. A cycle of zeros must not reach the division and ends as 1.
std::uint32_t getMaxRaidStripeSize(std::uint32_t parity, std::uint32_t data) {
    std::uint32_t fits = parity + data ? kMaxCycle / (parity + data) : 0;
    for (std::uint32_t stripe : {64, 128, 256, 512})
        if (fits >= stripe && fits < 2 * stripe) return stripe;
    return 1;
}

// For RAID 6 this mirrors set_raid_chunksize: 6 drives with segments of 300 blocks and a cycle of
// 6 + 12 give 6 * 300 * 6 / 18 = 600, which leaves 1200 for data. A cycle of zeros gives 0 instead
// of a division by zero.
std::uint64_t paritySpace(EnumRaidLevel level, std::uint64_t segment, std::uint32_t drives, Cycle cycle) {
    switch (level) {
        case raidLevel1:
        case raidLevel3:
        case raidLevel4:
        case raidLevel5:
        case raidLevel5EE:
        case raidLevel10:
        case raidLevel50:
            return segment;
        case raidLevel1E:
            return drives * segment / 2;
        case raidLevel6:
        case raidLevel60:
        case raidLevel6RS:
        case raidLevel60RS:
            return cycle.parity + cycle.data ? std::max(drives, 4u) * segment * cycle.parity / (cycle.parity + cycle.data) : 0;
        default:
            return 0;
    }
}

// Taking the tightest fit keeps larger areas whole for later requests. An area of 0 blocks means
// that nothing was found, so empty areas are passed over even when 0 blocks are asked for.
Area findChunk(const Drive& drive, std::uint64_t blocks) {
    Area best;
    for (const Area& area : drive.free)
        if (area.blocks >= blocks && area.blocks && (!best.blocks || area.blocks < best.blocks)) best = area;
    return best;
}

Area findMaxChunk(const Drive& drive) {
    Area largest;
    for (const Area& area : drive.free)
        if (area.blocks > largest.blocks) largest = area;
    return largest;
}

// Adds the chunks in the order of the drives, so that later steps can use one index for both.
// After an error the list holds just the drives before the refused one.
int checkDrives(const Limits& limits, const Policy& policy, const Request& request, Plan& plan) {
    plan.chunks.clear();
    for (const auto& drive : request.drives) {
        if (!drive) return refuse(plan, Reason::Missing);
        if (drive->pooled && !policy.takePooled) return refuse(plan, Reason::Pooled);
        // A drive that carries exactly mostChunks still passes; with the default of 5, the sixth
        // existing chunk is the one that refuses it.
        if ((policy.countChildren ? drive->children : drive->segments) > policy.mostChunks) return kDriveFull;
        // The first drive exists here, because a missing one has already ended the loop in its
        // first round.
        const Drive& first = *request.drives.front();
        if (!limits.has(feat4KSupport) && drive->blockSize == largeBlock) return kNo4KSupport;
        // Block sizes must agree because Request::blockSize reads the first drive alone and all
        // later sizes are counted in its blocks.
        if (limits.has(feat4KSupport) && drive->blockSize != first.blockSize) return kMixedBlockSizes;
        if (drive->interfaceType != first.interfaceType && !limits.has(featMixedArrays)) return kMixedInterfaces;
        plan.chunks.emplace_back(drive->channel, drive->device, 0, 0, 0, chunkSegment);
    }
    return kNoError;
}

// A size of 0 asks for the largest possible drive and passes both tests of the size.
int checkCount(const Limits&, const Policy& policy, const Request& request, Plan&) {
    if (request.blocks && request.blocks < megabytesToBlocks(policy.leastMegabytes, request.blockSize())) return kTooSmall;
    if (request.blocks > bytesToBlocks(std::numeric_limits<std::uint64_t>::max(), request.blockSize())) return kNoSpace; // would wrap below
    const auto drives = static_cast<std::uint32_t>(request.drives.size());
    const Level& level = levelOf(request.level);
    if (!level.hasLayout || drives < getMinChunks(request.level, request.legs)) return kWrongDriveCount;
    if ((request.level == raidLevel1 || request.level == raidLevelSimpleVolume) && drives != level.fewest) return kWrongDriveCount;
    // Returns before the test of request.legs, as setSpannedArrays works out the legs of RAID 10
    // from the number of drives.
    if (request.level == raidLevel10) return drives % 2 ? kWrongDriveCount : kNoError;
    // The test for fewer than 2 legs comes first and keeps 0 out of the divisions. 7 drives in 2
    // legs fail because the legs would differ in size.
    if (level.perLeg && (request.legs < 2 || drives % request.legs || drives / request.legs < level.perLeg)) return kWrongDriveCount;
    return kNoError;
}

int setSpannedArrays(const Limits&, const Policy&, const Request& request, Plan& plan) {
    if (!levelOf(request.level).perLeg) return kNoError;
    const auto drives = static_cast<std::uint32_t>(plan.chunks.size());
    plan.legs = request.level != raidLevel10 ? request.legs : drives < 6 ? 2 : drives / 2;
    // With fewer drives than legs, drives / plan.legs would be 0 and the loop would divide by it.
    if (!plan.legs || drives < plan.legs) return kNoLegs;
    for (std::uint32_t i = 0; i < drives; ++i) plan.chunks[i].setGroupNum(i / (drives / plan.legs));
    return kNoError;
}

// Needs the chunks of checkDrives and replaces the legs of setSpannedArrays. When each enclosure
// in use holds the same number of drives, that number becomes the number of legs, and a leg has as
// many drives as there are enclosures: 3 enclosures with 2 drives each make 2 legs of 3. Legs and
// group numbers are written only after all tests, so a refusal keeps the former ones.
int configEnclRedundancy(const Limits&, const Policy&, const Request& request, Plan& plan) {
    if (!levelOf(request.level).perLeg || request.legsInOrder || request.change) return kUnfitEnclosures;
    plan.perEnclosure = {};
    for (const auto& drive : request.drives) {
        // The enclosure number is used as an index, so one outside the array has to stop here.
        if (!drive || drive->enclosure >= plan.perEnclosure.size()) return kUnknownEnclosure;
        ++plan.perEnclosure[drive->enclosure];
    }
    const std::uint32_t legs = *std::max_element(plan.perEnclosure.begin(), plan.perEnclosure.end());
    std::uint32_t enclosures = 0;
    for (std::uint32_t drives : plan.perEnclosure) {
        if (drives && drives != legs) return kUnevenEnclosures;
        enclosures += drives != 0;
    }
    // A leg of RAID 10 is a pair and so needs exactly 2 enclosures; a leg of the other levels may
    // be wider than its minimum.
    bool fits = request.level == raidLevel10 ? enclosures == 2 : enclosures >= levelOf(request.level).perLeg;
    if (!fits || legs < 2 || (request.legsGiven && request.level != raidLevel10 && legs != request.legs)) return kUnfitEnclosures;
    plan.legs = legs;
    auto left = plan.perEnclosure;
    // Counts down on a copy, so that plan.perEnclosure keeps its numbers. In an enclosure with 2
    // drives the first gets leg 1 and the second leg 0, so no leg gets two drives of one
    // enclosure.
    for (std::size_t i = 0; i < plan.chunks.size(); ++i) plan.chunks[i].setGroupNum(--left[request.drives[i]->enclosure]);
    return kSpread;
}

// Stores the cycle and the largest stripe before the test, so that they are there to report when
// it fails. Must run after the legs are final, since the cycle depends on the drives in one leg.
int checkStripeCycle(const Limits&, const Policy& policy, const Request& request, Plan& plan) {
    const EnumRaidLevel leg = levelOfLeg(request.level);
    if (leg != raidLevel6 && leg != raidLevel6RS && !(leg == raidLevel5 && policy.raid5Cycle)) return kNoError;
    const auto drives = static_cast<std::uint32_t>(request.drives.size()) / plan.legs;
    plan.cycle = get_raid6_params(drives, leg);
    plan.largestStripe = getMaxRaidStripeSize(plan.cycle.parity, plan.cycle.data);
    return check_raid_limits(drives, request.stripe, leg);
}

int checkJbods(const Limits&, const Policy&, const Request& request, Plan& plan) {
    if (std::none_of(request.drives.begin(), request.drives.end(), [](const auto& drive) { return drive && drive->jbod; })) return kNoError;
    if (request.level != raidLevelSimpleVolume) return refuse(plan, Reason::JbodLevel);
    return request.drives.size() == 1 ? kNoError : refuse(plan, Reason::SeveralJbods);
}

// Leaves in plan.unaligned what one drive must hold so that all together hold request.blocks. A
// size of 0 stays 0 and tells findChunkSpace to take the largest segment.
int calculateChunkSize(const Limits&, const Policy&, const Request& request, Plan& plan) {
    const std::uint64_t size = request.blocks;
    const auto drives = static_cast<std::uint32_t>(request.drives.size());
    std::uint64_t& segment = plan.unaligned;
    // The minimum also keeps the divisors below above 0: RAID 5 has at least 3 drives and RAID 5EE
    // at least 4.
    if (!levelOf(request.level).hasLayout || drives < getMinimumDriveCount(request.level)) return kWrongDriveCount;
    switch (request.level) {
        case raidLevel0:
            segment = divideUp(size, drives);
            break;
        case raidLevel1E:
        case raidLevel10:
            // Everything is stored twice: 300 blocks on 3 drives need 2 * 100 = 200 on each.
            segment = 2 * divideUp(size, drives);
            break;
        case raidLevel5:
            segment = divideUp(size, drives - 1);
            break;
        case raidLevel5EE:
            // One drive's worth goes to parity and another to the spare space that RAID 5EE
            // spreads over its drives.
            segment = divideUp(size, drives - 2);
            break;
        case raidLevel50:
            // Each leg gives up one drive's worth to parity: 400 blocks on 6 drives in 2 legs need
            // 400 / 4 = 100 on each.
            segment = divideUp(size, drives - plan.legs);
            break;
        case raidLevel6:
        case raidLevel60:
        case raidLevel6RS:
        case raidLevel60RS:
            // Computed as if one leg held all the data, then shared among the legs: 2400 blocks of
            // RAID 60 in 2 legs of 6 drives give 600, then 300.
            if (int code = set_raid_chunksize(size, segment, drives / plan.legs, levelOfLeg(request.level))) return code;
            segment /= plan.legs;
            break;
        // A JBOD becomes a volume as it is.
        case raidLevelSimpleVolume:
            segment = request.drives.front() && request.drives.front()->jbod ? 0 : size;
            break;
        default:
            segment = size;
    }
    return kNoError;
}

// The unit is one stripe, but at least 64 KiB. With blocks of 512 bytes and a stripe of 256 KiB it
// is 512 blocks, and 1000 blocks become 1024. A segment of 0 stays 0.
int alignChunkSizeWithStripeSize(const Limits&, const Policy&, const Request& request, Plan& plan) {
    const std::uint64_t unit = bytesToBlocks(std::max<std::uint64_t>(request.stripe * 1024ULL, kAreaUnit), request.blockSize());
    plan.segment = divideUp(plan.unaligned, unit) * unit;
    // The stripe cycles of RAID 6 round down; a changed drive must not lose a block of its data.
    const auto drives = static_cast<std::uint32_t>(request.drives.size());
    if (request.change && calculateMaxDataSize(plan.segment * drives, drives, request.level, plan.legs) < request.blocks)
        plan.segment += unit;
    return kNoError;
}

int findChunkSpace(const Limits& limits, const Policy& policy, const Request& request, Plan& plan) {
    for (const auto& drive : request.drives) {
        if (!drive) return refuse(plan, Reason::Missing);
        // The state is a shift count for a mask of 32 bits, so it is compared with 32 first; a
        // higher state does not count as unusable.
        if (drive->busy || (drive->state < 32 && policy.unusableStates >> drive->state & 1)) return refuse(plan, Reason::Unusable);
    }
    // Read before plan.segment is filled in below, where the two cases still have to be told
    // apart.
    const bool sizeGiven = plan.segment;
    const std::uint64_t unit = bytesToBlocks(kAreaUnit, request.blockSize());
    plan.smallestArea = std::numeric_limits<std::uint64_t>::max();
    for (std::size_t i = 0; i < request.drives.size(); ++i) {
        const Drive& drive = *request.drives[i];
        // Without a fixed size the largest area of each drive counts, and the smallest of these
        // then limits all segments, as they are equally large.
        const Area area = sizeGiven && !request.change ? findChunk(drive, plan.segment) : findMaxChunk(drive);
        const std::uint64_t blocks = area.blocks / unit * unit;
        // An area that was not found has 0 blocks and ends here as well.
        if (!blocks || blocks < plan.segment) return kNoSpace;
        plan.chunks[i].setStartBlock(area.start);
        plan.smallestArea = std::min(plan.smallestArea, blocks);
    }
    const std::uint64_t whole = megabytesToBlocks(1, request.blockSize());
    // Rounds down to whole MiB; if the smallest area is below 1 MiB, this gives 0 and the next
    // line refuses it.
    if (!sizeGiven) plan.segment = plan.smallestArea / whole * whole;
    if (!plan.segment) return kNoSpace;
    const std::uint64_t drives = request.drives.size();
    // Counts the segments of all drives, parity and copies included. A requested size is refused,
    // whereas a size chosen here is cut down.
    if (!limits.has(feat64BitLBA) && plan.segment * drives >= kTooManyBlocks) {
        if (sizeGiven) return kTooLarge;
        // With 4 drives and blocks of 512 bytes: (2^32 - 1) / 2048 = 2097151 MiB, / 4 = 524287 MiB
        // for each drive, which together stay below 2^32 blocks.
        plan.segment = (kTooManyBlocks - 1) / whole / drives * whole;
    }
    for (ChunkSpec& chunk : plan.chunks) chunk.setNumBlocks(plan.segment);
    return kNoError;
}

// Starts from an empty plan and stops at the first error, leaving what the steps have filled in so
// far. The order matters: drives and counts are checked before anything divides by them, legs are
// settled before cycle and size, and free space is searched once the aligned size is known.
int plan(const Limits& limits, const Policy& policy, const Request& request, Plan& plan) {
    plan = Plan();
    for (Step* step : {checkDrives, checkCount, setSpannedArrays}) {
        plan.code = step(limits, policy, request, plan);
        if (plan.code) return plan.code;
    }
    // The result is ignored on purpose: it is a Spread, not an Error, and when the drives cannot
    // be spread the legs in list order remain valid.
    configEnclRedundancy(limits, policy, request, plan);
    for (Step* step : {checkStripeCycle, checkJbods, calculateChunkSize, alignChunkSizeWithStripeSize, findChunkSpace}) {
        plan.code = step(limits, policy, request, plan);
        if (plan.code) break;
    }
    return plan.code;
}

} // namespace layout
