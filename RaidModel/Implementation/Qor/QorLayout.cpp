// Takes from the object tree what the layout engine works with.
#include "RaidModel/Implementation/Qor/QorLayout.h"

#include <algorithm>
#include <set>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"

// Turns a controller, its hard drives and an existing logical drive into the plain records that
// the layout engine calculates with. sourceOf() describes a logical drive through driveOf(), which
// then shows that drive's own segments as free space. anyMorphingComponents() goes the other way
// and finds the records again among the chunks of the object tree, by channel and device number.
// The results are copies, so they show the tree as it was when they were taken.
layout::Limits limitsOf(const Adapter& adapter) {
    layout::Limits limits;
    // The position in each array is the enum's number, so the sizes of the arrays decide how many
    // features and limits are asked for.
    for (std::size_t i = 0; i < limits.feature.size(); ++i) limits.feature[i] = adapter.getFeature(static_cast<FeatureEnum>(i));
    for (std::size_t i = 0; i < limits.limit.size(); ++i) limits.limit[i] = adapter.getLimit(static_cast<Limit>(i));
    limits.hardDrives = adapter.getNumHardDrives();
    // Only a QorAdapter has these member maxima, so the class is checked before the cast. For
    // another adapter they keep the defaults of layout::Limits.
    if (!adapter.isInstanceOf(QorAdapter::kClass.name)) return limits;
    const auto& controller = static_cast<const QorAdapter&>(adapter);
    limits.maxLogicalDriveMembers = controller.getMaxLogicalDriveMembers();
    limits.maxRaid0Members = controller.getMaxRaid0Members();
    limits.maxRaid1EMembers = controller.getMaxRaid1EMembers();
    limits.maxRaid5Members = controller.getMaxRaid5Members();
    limits.maxRaid5EEMembers = controller.getMaxRaid5EEMembers();
    limits.maxRaid6Members = controller.getMaxRaid6Members();
    limits.maxRaidVolumeMembers = controller.getMaxRaidVolumeMembers();
    limits.maxSpannedVolumeMembers = controller.getMaxSpannedVolumeMembers();
    return limits;
}

layout::Drive driveOf(const HardDrive& drive, const LogicalDrive* source) {
    layout::Drive result;
    result.channel = drive.getChannelID();
    result.device = drive.getDeviceID();
    result.enclosure = drive.getEnclosureID();
    result.state = drive.getState();
    result.interfaceType = static_cast<std::uint32_t>(drive.getInterfaceType());
    result.blockSize = drive.getBlockSize();
    result.usable = drive.getMaxUsableBlocks();
    result.busy = drive.getTaskInProgress() || drive.isDriveInTransistMode();
    result.jbod = drive.isJBOD();
    result.pooled = drive.IsTesselAssigned();

    const auto isOwn = [&](const Chunk* chunk) { return source && chunk->getConsumer() == source; };
    std::vector<layout::Area> areas;
    for (const FreeSpace& area : drive.getFreeSpace().extents)
        if (area.numSectors) areas.push_back({area.startSector, area.numSectors});
    for (const Chunk* chunk : drive.chunks) {
        // The source's own chunks become free areas and stay out of both counters, so children and
        // segments tell only what others keep on the drive.
        if (isOwn(chunk)) {
            areas.push_back({chunk->getStartSector(), chunk->getNumSector()});
            continue;
        }
        ++result.children;
        result.segments += chunk->getChunkType() == chunkSegment;
    }
    // The merging below compares an area only with the last one taken, so it needs them in order
    // of their start.
    std::ranges::sort(areas, {}, &layout::Area::start);
    for (const layout::Area& area : areas) { // a segment that is given back joins the free space around it
        // Areas of 100 blocks at 0, 50 at 100 and 10 at 200 become 150 blocks at 0 and 10 at 200.
        if (!result.free.empty() && result.free.back().start + result.free.back().blocks == area.start)
            result.free.back().blocks += area.blocks;
        else
            result.free.push_back(area);
    }
    if (source) return result; // its segments stay where they begin
    const std::uint64_t unit = bytesToBlocks(layout::kAreaUnit, result.blockSize);
    for (layout::Area& area : result.free) { // others may leave off between two units, but a new segment has to begin at one
        // With a unit of 8 blocks, a start of 13 gives a gap of 3 and a start of 16 gives none.
        // The minimum keeps an area shorter than its gap from wrapping below zero; it stays in the
        // list with 0 blocks.
        const std::uint64_t gap = std::min((unit - area.start % unit) % unit, area.blocks);
        area = {area.start + gap, area.blocks - gap};
    }
    return result;
}

layout::Source sourceOf(LogicalDrive& logicalDrive) {
    layout::Source source;
    source.level = logicalDrive.getRaidLevel();
    source.stripe = logicalDrive.getStripeSize();
    source.blocks = logicalDrive.getDataSpace();
    std::set<std::uint32_t> legs;
    for (const Chunk* chunk : logicalDrive.hardDriveChunks) {
        // Spares and segments without a hard drive are passed over, so members counts the segments
        // that still have one.
        if (chunk->getChunkType() != chunkSegment || !chunk->getProviderHardDrive()) continue;
        legs.insert(chunk->getGroup());
        source.drives.push_back(driveOf(*chunk->getProviderHardDrive(), &logicalDrive));
    }
    source.members = static_cast<std::uint32_t>(source.drives.size());
    // Legs are the different group numbers among those segments. Without any segment it is still
    // one leg, never zero.
    source.legs = static_cast<std::uint32_t>(std::max<std::size_t>(legs.size(), 1));
    return source;
}

bool anyMorphingComponents(Adapter& adapter, const layout::Source& source, const layout::Request& target) {
    const auto takesPart = [&](const Chunk* chunk) {
        // Taking an optional lets one test serve both lists, and an empty entry matches nothing.
        const auto isBelow = [&](const std::optional<layout::Drive>& drive) {
            return drive && drive->channel == chunk->getChannelID() && drive->device == chunk->getDeviceID();
        };
        return std::ranges::any_of(source.drives, isBelow) || std::ranges::any_of(target.drives, isBelow);
    };
    return std::ranges::any_of(each<LogicalDrive>(&adapter), [&](const LogicalDrive* other) {
        return other->isReconfiguring() && std::ranges::any_of(other->hardDriveChunks, takesPart);
    });
}
