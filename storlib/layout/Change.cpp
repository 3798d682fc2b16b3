// Which changes of a logical drive a controller can make, and the layout of the changed drive.
#include "storlib/layout/Change.h"

#include <algorithm>
#include <limits>

namespace layout {
namespace {

const char* nameOf(EnumRaidLevel level) { // as in the names of the capabilities
    switch (level) {
        case raidLevel0:
            return "Raid0";
        case raidLevel1:
            return "Raid1";
        case raidLevel1E:
            return "Raid1E";
        case raidLevel5:
            return "Raid5";
        case raidLevel5EE:
            return "Raid5EE";
        case raidLevel10:
            return "Raid10";
        case raidLevel50:
            return "Raid50";
        case raidLevelSimpleVolume:
            return "SimpleVolume";
        case raidLevel6:
            return "Raid6";
        case raidLevel60:
            return "Raid60";
        case raidLevel6RS:
            return "Raid6RS";
        // Levels without a name have no capability, and the callers test for the empty string.
        default:
            return "";
    }
}

// A change without a name counts as one that the controller cannot make.
std::int32_t capability(const Limits& limits, const std::string& name) { return name.empty() ? 0 : limits.value(featureNamed(name)); }

bool isMirror(EnumRaidLevel source, EnumRaidLevel target) {
    return (source == raidLevel1 && target == raidLevelSimpleVolume) || (source == raidLevelSimpleVolume && target == raidLevel1);
}

// A drive whose device is unset equals no other, not even itself, so unfilled entries never count
// as members.
bool same(const Drive& a, const Drive& b) { return a.channel == b.channel && a.device == b.device && a.device != kUnset; }

bool isMember(const Source& source, const std::optional<Drive>& drive) {
    return drive && std::any_of(source.drives.begin(), source.drives.end(), [&](const Drive& member) { return same(member, *drive); });
}

// How many of the target's drives hold a segment of the source.
std::size_t membersIn(const Source& source, const Request& target) {
    // An entry of the target without a drive is not counted, so the result can be below the number
    // of drives asked for.
    return std::count_if(target.drives.begin(), target.drives.end(), [&](const auto& drive) { return isMember(source, drive); });
}

std::uint64_t megabytes(const Source& source, std::uint64_t blocks) {
    // Both sizes that sameSize compares are converted with the block size of the source's first
    // drive.
    return blocksToMegabytes(blocks, source.drives.empty() ? smallBlock : source.drives[0].blockSize);
}
bool sameSize(const Source& source, const Request& target) {
    return target.blocks && megabytes(source, target.blocks) == megabytes(source, source.blocks);
}

// RAID 5 and RAID 6 into one another: the target keeps at least the source's data stripes in a row.
std::uint32_t leastDrivesOfParityChange(const Limits& limits, const Source& source, EnumRaidLevel target) {
    const Cycle from = get_raid6_params(source.members, source.level);
    // A cycle is the pattern of data and parity after which the layout repeats; its cells divided
    // by the drives give its rows.
    const std::uint32_t rows = source.members ? (from.parity + from.data) / source.members : 0;
    for (std::uint32_t drives = getMinimumDriveCount(target); drives <= limits.hardDrives; ++drives) {
        const Cycle to = get_raid6_params(drives, target);
        // Compares data per row, multiplied crosswise so that no fraction is rounded. If the
        // source has 3 data in 1 row, a target cycle of 15 data and 10 parity on 5 drives passes:
        // 5 * 3 <= 15 * 1. One of 8 and 8 on 4 drives fails: 4 * 3 > 8.
        if (to.data && (to.parity + to.data) / drives * from.data <= to.data * rows) return drives;
    }
    // No permitted number of drives is enough; the value lies above the limit, so no valid request
    // can reach it.
    return limits.hardDrives + 1;
}

} // namespace

std::string getRLMFeature(EnumRaidLevel source, EnumRaidLevel target) {
    // RAID 1E has a name because it can be expanded, but it does not change into other levels.
    const auto morphs = [](EnumRaidLevel level) { return *nameOf(level) && level != raidLevel1E; };
    if (!morphs(source) || !morphs(target) || (source == raidLevelSimpleVolume && target == source)) return "";
    // RAID 6RS is reached from RAID 5, 6 and itself but left only for RAID 5 or itself. So 6 to
    // 6RS has a name and 6RS to 6 has none.
    if (target == raidLevel6RS && source != raidLevel5 && source != raidLevel6 && source != raidLevel6RS) return "";
    if (source == raidLevel6RS && target != raidLevel5 && target != raidLevel6RS) return "";
    // Source and target may be the same level, as in featMorphRaid5ToRaid5; changeOf takes that as
    // a change of stripe size or an expansion.
    return std::string("featMorph") + nameOf(source) + "To" + nameOf(target);
}

std::string getOCEFeature(EnumRaidLevel level) {
    return *nameOf(level) && level != raidLevelSimpleVolume ? std::string("featExpand") + nameOf(level) : "";
}

std::uint32_t getMinChunksAllowed(const Limits& limits, const Source& source, const Request& target) {
    const std::uint32_t least = getMinChunks(target.level, target.legs), members = source.members;
    // Without a common drive nothing is rearranged in place, so the minimum of the new level is
    // enough.
    if (!membersIn(source, target)) return least;
    const auto change = [&](EnumRaidLevel from, EnumRaidLevel to) { return source.level == from && target.level == to; };
    const bool hasLegs = source.level == raidLevel50 || source.level == raidLevel60;
    if (source.level == target.level && !hasLegs && !getOCEFeature(source.level).empty()) return std::max(members, least);
    if (change(raidLevel5, raidLevel0) || change(raidLevel5EE, raidLevel5)) return std::max(members, least);
    // The target needs one more drive for what it adds, and RAID 1 to RAID 5 is held to the same
    // rule: 3 drives of RAID 0 need at least 4 for RAID 5.
    if (change(raidLevel0, raidLevel5) || change(raidLevel5, raidLevel5EE) || change(raidLevel1, raidLevel5))
        return std::max(members + 1, least);
    if (change(raidLevel1, raidLevel10)) return std::max(members + 2, least);
    // Each drive of the stripe set gets a partner: 3 members need 6 drives.
    if (change(raidLevel0, raidLevel10)) return std::max(2 * members, least);
    // One drive's worth of a RAID 5 is parity and needs no copy, so 4 members hold the data of 3
    // and need 6 drives.
    if (change(raidLevel5, raidLevel10)) return std::max(2 * (members - 1), least);
    if (change(raidLevel5, raidLevel6) || change(raidLevel5, raidLevel6RS) || change(raidLevel6, raidLevel5) ||
        change(raidLevel6RS, raidLevel5))
        return leastDrivesOfParityChange(limits, source, target.level);
    return least;
}

std::uint64_t calculateMaxDataSize(std::uint64_t blocks, std::uint32_t drives, EnumRaidLevel level, std::uint32_t legs) {
    // Both are divisors further down.
    if (!drives || !legs) return 0;
    switch (level) {
        case raidLevel0:
        case raidLevel00:
        case raidLevelSpannedVolume:
        case raidLevelSimpleVolume:
            return blocks;
        case raidLevel1:
        case raidLevel1E:
        case raidLevel10:
        case raidLevel1E0:
            return blocks / 2;
        case raidLevel3:
        case raidLevel4:
        case raidLevel5:
            // Multiplies before dividing, so that little is lost to rounding: 400 blocks on 4
            // drives hold 300 of data.
            return blocks * (drives - 1) / drives;
        case raidLevel5EE:
            // Parity and the built-in spare space each take one drive's worth. The test also keeps
            // the unsigned subtraction from wrapping.
            return drives > 2 ? blocks * (drives - 2) / drives : 0;
        case raidLevel6:
        case raidLevel6RS: {
            const Cycle cycle = get_raid6_params(drives, level);
            return cycle.data ? blocks * cycle.data / (cycle.parity + cycle.data) : 0;
        }
        case raidLevel50:
        case raidLevel60:
        case raidLevel60RS: {
            const std::uint32_t perLeg = drives / legs;
            const EnumRaidLevel leg = level == raidLevel50 ? raidLevel5 : level == raidLevel60 ? raidLevel6 : raidLevel6RS;
            // Works out one leg and multiplies. For RAID 50 with 1000 blocks on 10 drives in 2
            // legs, a leg has 5 drives and 500 blocks, holds 400, and the whole holds 800.
            return legs * calculateMaxDataSize(blocks / drives * perLeg, perLeg, leg, 1);
        }
        default:
            return 0;
    }
}

Change changeOf(const Limits& limits, const Source& source, const Request& target) {
    const bool sameLevel = source.level == target.level, expands = capability(limits, getOCEFeature(source.level)) > 0;
    // The capability of a level change must be exactly 1, while any positive value permits
    // expansion. A controller that can expand a level but not morph it into itself still gets an
    // expansion here.
    if (capability(limits, getRLMFeature(source.level, target.level)) != 1)
        return sameLevel && expands ? Change{Kind::Expansion} : Change{Kind::None, Refusal::Unsupported};
    const std::size_t kept = membersIn(source, target);
    // The level can be rewritten in place but not grown, so the stripe size is all that may
    // differ. The checks run from members to size to stripe, and the first that fails is the
    // refusal reported.
    if (sameLevel && !expands) {
        if (kept != target.drives.size()) return {Kind::Stripe, Refusal::Members};
        if (!sameSize(source, target)) return {Kind::Stripe, Refusal::Size, megabytes(source, source.blocks)};
        return {Kind::Stripe, target.stripe == source.stripe ? Refusal::NoChange : Refusal::None};
    }
    if (isMirror(source.level, target.level)) {
        // One half has to stay, whichever direction the change takes, because the data is on it.
        if (!kept) return {Kind::Mirror, Refusal::Members};
        if (!sameSize(source, target)) return {Kind::Mirror, Refusal::Size, megabytes(source, source.blocks)};
        return {Kind::Mirror};
    }
    const Change change{sameLevel ? Kind::Expansion : Kind::Migration};
    // These two changes give up parity or spare space on the drives in use, so every drive of the
    // source must be in the target again.
    const bool keepsAll =
        (source.level == raidLevel5 && target.level == raidLevel0) || (source.level == raidLevel5EE && target.level == raidLevel5);
    return keepsAll && kept < source.drives.size() ? Change{change.kind, Refusal::Members} : change;
}

int planChange(const Limits& limits, const Policy& policy, const Source& source, const Request& target, Plan& result) {
    // Takes only the kind and ignores the refusal; a caller that wants refused changes stopped has
    // to ask changeOf first.
    const Kind kind = changeOf(limits, source, target).kind;
    Request request = target;
    request.change = true;
    // Sizes that agree in whole megabytes can still differ by some blocks. Taking the source's
    // exact count keeps the target from ending up slightly too small for the data.
    if (kind == Kind::Stripe || kind == Kind::Mirror || sameSize(source, target)) request.blocks = source.blocks;
    if (kind == Kind::Mirror) // the present half stays where it is
        for (auto& drive : request.drives)
            if (isMember(source, drive)) drive->free = {{0, std::numeric_limits<std::uint64_t>::max()}};
    if (int code = plan(limits, policy, request, result)) return code;
    const auto drives = static_cast<std::uint32_t>(request.drives.size());
    // result.segment is the share of one drive, so it is multiplied by the drives before the
    // redundancy is taken off. Segments of 100 blocks on 3 drives of RAID 5 hold 200, which is too
    // small for a source of 250.
    if (calculateMaxDataSize(result.segment * drives, drives, request.level, result.legs) < source.blocks)
        return result.code = kTargetTooSmall;
    // The simple volume is the half that remains, so nothing new is to be allocated for it.
    if (kind == Kind::Mirror && request.level == raidLevelSimpleVolume) result.chunks[0].setNumBlocks(0);
    return kNoError;
}

} // namespace layout
