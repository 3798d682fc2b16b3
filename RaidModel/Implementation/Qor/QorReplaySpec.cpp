// Turns saved logical drives into requests for the drives that are present.
#include <algorithm>
#include <cctype>
#include <limits>
#include <set>
#include <string_view>

#include "RaidModel/Implementation/Qor/QorChunk.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "RaidModel/Implementation/Qor/QorReplay.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"

// Recreates a saved logical drive on a controller. createLogical copies the saved settings into a
// spec and lets one of two builders fill in the chunks. For a plain drive, requestFor gathers the
// level, size, stripe and the present drives at the saved positions, the layout planner places the
// segments, and a forced replay may try again with a scaled segment. For a RAID volume the members
// are looked up among the drives this replay has already made, so they have to be created before
// the volume. dataMembers decides which saved chunks count for the request, the scaling and the
// check for duplicates alike.
std::vector<const Chunk*> dataMembers(const LogicalDrive& saved) {
    std::vector<const Chunk*> members;
    for (const Chunk* chunk : saved.hardDriveChunks) {
        const HardDrive* drive = chunk->getProviderHardDrive();
        const bool isOnSpare = drive && drive->getSpareType() == spareDedicated; // it may have taken the place of a member
        // A chunk on a dedicated spare is kept only if its saved typeName is the class name of
        // QorChunk. Chunks on other drives, or without a drive, need no such proof.
        const bool isMember = !isOnSpare || chunk->attributes.GetValue("typeName") == std::string_view(QorChunk::kClass.name);
        if (chunk->getChunkType() != chunkSpare && isMember) members.push_back(chunk);
    }
    return members;
}

// The raw attribute must be non-empty and all digits before the parsed level is used, so a missing
// level or a text such as "5x" gives raidLevelUnset.
EnumRaidLevel levelOf(const LogicalDrive& saved) {
    const std::string_view text = saved.attributes.GetValue("raidLevel");
    const bool legible = !text.empty() && std::ranges::all_of(text, [](unsigned char c) { return std::isdigit(c); });
    return legible ? saved.getRaidLevel() : raidLevelUnset;
}

std::optional<std::uint64_t> sizeInSectors(const LogicalDrive& saved, std::uint32_t padding) {
    const std::int32_t unit = saved.getUserSizeUnit();
    if (unit < sizeUnitMB || unit > sizeUnitTB) return std::nullopt;
    // The cap is shifted down by as many bits as the size is then shifted up, so the result stays
    // at or below 1 << 40. With a unit of 2, a size of 3 becomes 3 << 20 = 3,145,728 megabytes,
    // and the cap before the shift is 1 << 20.
    constexpr std::uint64_t mostMegabytes = 1ull << 40; // fits on no controller, and does not wrap to a size that would
    // A document counts 2,048 blocks of any size as a megabyte.
    const std::uint64_t megabytes = std::min(saved.getUserSize(), mostMegabytes >> 10 * unit) << 10 * unit, exact = saved.getDataSpace();
    if (!megabytes) return std::nullopt; // which would ask for the largest possible
    // The exact block count wins if it comes to the same number of megabytes, because the
    // megabytes alone have lost the remainder.
    if (blocksToMegabytes(exact, smallBlock) == megabytes) return exact;
    return megabytesToBlocks(megabytes, smallBlock) + megabytesToBlocks(padding, saved.getBlockSize());
}

// A RAID volume gives its members and another level gives itself as the one part, so a caller can
// loop without telling the cases apart. The pointers are not owned, and the cast takes the const
// off the saved drive.
std::vector<LogicalDrive*> partsOf(const LogicalDrive& saved) {
    return levelOf(saved) == raidLevelRaidVolume ? saved.secondLevelLogicals
                                                 : std::vector<LogicalDrive*>{const_cast<LogicalDrive*>(&saved)};
}

// Each data member gets an entry, an empty one where no drive stands at the saved channel and
// device, so the count and the order stay those of the saved drive.
layout::Request requestFor(Adapter& controller, const LogicalDrive& saved, std::uint32_t padding) {
    layout::Request request;
    request.level = levelOf(saved);
    request.blocks = sizeInSectors(saved, padding).value_or(0);
    request.stripe = static_cast<std::uint32_t>(saved.getStripeSize());
    for (const Chunk* member : dataMembers(saved)) {
        HardDrive* drive = hardDriveAt(controller, member->getChannelID(), member->getDeviceID());
        request.drives.push_back(drive ? std::optional(driveOf(*drive)) : std::nullopt);
        // Groups count from zero, so the highest one plus one is the number of legs: groups 0, 0,
        // 1, 1 give 2.
        request.legs = std::max(request.legs, member->getGroup() + 1);
        request.legsInOrder |= member->getGroup() != 0;
    }
    // The division below rounds up, so that the members together are no smaller than the whole:
    // 1,000 blocks on 3 drives ask for 334 each, 1,002 in all.
    const std::size_t drives = request.drives.size();
    // A request names the size of one member of a spanned volume, a document the size of the whole.
    if (request.level == raidLevelSpannedVolume && drives) request.blocks = (request.blocks + drives - 1) / drives;
    // An older document does not tell the legs, and those of another level may be too small for one that was written in its place: as few
    // as the drives can be divided into.
    if (drives < layout::getMinChunks(request.level, request.legs)) request.legs = layout::Request().legs;
    const layout::Limits limits = limitsOf(controller);
    // The leg count rises until it divides the drives evenly within the limit of the level, or
    // reaches the number of drives. With 6 drives and a start at 4, both 4 and 5 leave a
    // remainder, so it ends at 6.
    const auto fit = [&](std::uint32_t legs) {
        return drives % legs == 0 && drives <= layout::getMaxDrivesPerRaidLevel(limits, request.level, legs);
    };
    while (request.legs < drives && !fit(request.legs)) ++request.legs;
    return request;
}

layout::Policy policyFor(const Adapter& controller) {
    layout::Policy policy;
    policy.mostChunks = static_cast<std::uint32_t>(controller.getLimit(limitArraysPerDrive)) + 1; // two of them are reserved areas
    policy.leastMegabytes = 0; // parity may have taken a little of the smallest size
    return policy;
}

namespace {

// As large a part of the present drives as it was of the saved ones.
std::uint64_t scaled(std::uint64_t segment, const LogicalDrive& saved, const layout::Request& request) {
    constexpr std::uint64_t none = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t unit = bytesToBlocks(layout::kAreaUnit, request.blockSize());
    std::uint64_t before = none, now = none;
    for (const Chunk* member : dataMembers(saved))
        if (const HardDrive* drive = member->getProviderHardDrive()) before = std::min(before, drive->getMaxUsableBlocks());
    for (const auto& drive : request.drives) now = std::min(now, drive->usable);
    // Without a known capacity of the saved drives there is no ratio, and the segment stays as it
    // was. This also keeps the division below from a zero.
    if (before == none || before == 0) return segment;
    // The product of two 64-bit block counts may need 128 bits. A segment of 1,000,000 from drives
    // of 4,000,000 becomes 500,000 on drives of 2,000,000, and with a unit of 2,048 it is rounded
    // down to 499,712.
    return static_cast<std::uint64_t>(static_cast<unsigned __int128>(segment) * now / before) / unit * unit;
}

// These two failures are the ones that a forced replay answers with another segment; other codes
// go back to the caller as they are.
bool isTooLarge(int code) { return code == layout::kNoSpace || code == layout::kTooLarge; }

} // namespace

// Returns a layout code. The chunks are copied into the spec whatever that code is, so a caller
// has to look at it before using the spec.
int Replay::buildLogicalDriveSpec(Adapter& controller, const LogicalDrive& saved, LogicalDriveSpec& spec) const {
    const layout::Limits limits = limitsOf(controller);
    const layout::Policy policy = policyFor(controller);
    const layout::Request request = requestFor(controller, saved, padding);
    layout::Plan plan;
    int code = layout::plan(limits, policy, request, plan);
    // Even a plan that succeeded is scaled here if it is marked unaligned, so that the new drive
    // takes the same share of the present drives as the saved one did of its own.
    if (forcesLogicalDrives() && plan.unaligned && (code == layout::kNoError || isTooLarge(code))) {
        plan.segment = scaled(plan.segment, saved, request);
        code = layout::findChunkSpace(limits, policy, request, plan);
        if (isTooLarge(code)) {
            plan.segment = 0; // the largest possible
            code = layout::findChunkSpace(limits, policy, request, plan);
        }
    }
    spec.chunks = plan.chunks;
    // The first entry is read only after success, because it is empty if no drive stands at the
    // first saved position.
    if (code == layout::kNoError) spec.blockSize = request.drives.front()->blockSize; // in which the segments are counted
    return code;
}

// Every member must have been made by this replay and be found on the controller. The chunks carry
// the IDs of the new logical drives, not the saved ones.
int Replay::buildRaidVolumeSpec(const Adapter& controller, const LogicalDrive& saved, LogicalDriveSpec& spec) const {
    if (saved.secondLevelLogicals.size() < 2) return layout::kWrongDriveCount;
    std::uint64_t blocks = 0;
    for (const LogicalDrive* member : saved.secondLevelLogicals) {
        const LogicalDrive* present = made.contains(member) ? madeFor(*member, controller) : nullptr;
        if (!present) return layout::kUnusableDrive;
        blocks += present->getDataSpace();
        spec.chunks.emplace_back().setLogicalID(present->getLogicalDriveID());
    }
    // Without 64-bit LBA the sum has to fit into 32 bits: 4,294,967,295 blocks pass, and one more
    // is too large.
    return !controller.getFeature(feat64BitLBA) && blocks >> 32 ? layout::kTooLarge : layout::kNoError;
}

Ret Replay::createLogical(Adapter& controller, const LogicalDrive& saved) {
    LogicalDriveSpec spec(levelOf(saved), stripeSizeDefault, saved.getName());
    spec.readCacheSetting = saved.getReadCacheSetting();
    spec.writeCacheSetting = saved.getWriteCacheSetting();
    spec.tesselPreferredSetting = saved.getTesselPreferredSetting();
    spec.tesselWriteCachePreferredSetting = saved.getTesselWriteCachePreferredSetting();
    spec.tesselWriteCachePolicySetting = saved.getTesselWriteCachePolicySetting();
    // This value stays for a RAID volume; for other levels buildLogicalDriveSpec replaces it with
    // the block size of the first present drive.
    spec.blockSize = saved.getBlockSize();
    int code = 0;
    if (spec.raidLevel == raidLevelRaidVolume) {
        code = buildRaidVolumeSpec(controller, saved, spec);
    } else {
        // Two members at the same channel and device would put two segments of one logical drive
        // on the same disk, so a repeated pair is refused before planning.
        std::set<std::pair<std::uint32_t, std::uint32_t>> drives;
        for (const Chunk* member : dataMembers(saved))
            if (!drives.emplace(member->getChannelID(), member->getDeviceID()).second) return Ret(retFailure);
        spec.stripeSize = saved.getStripeSize();
        spec.initMethod = saved.getInitMethod();
        spec.taskPriority = static_cast<EnumPriorityLevel>(saved.getTaskPriority());
        spec.isTessel = saved.getIsTessel();
        code = buildLogicalDriveSpec(controller, saved, spec);
    }
    if (code) return Ret(retFailure);
    const Ret result = controller.createLogicalDrive(spec, true);
    // The key is the address of the saved drive, which therefore has to stay in place until the
    // volumes that contain it have been built.
    if (result.getReturn() == retSuccess) made[&saved] = result.getUnsignedReturn();
    return result;
}
