// Builds a logical drive with its segments, parity space and state from the controller's records.
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"

#include <algorithm>
#include <string>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorChunk.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "storlib/layout/Layout.h"

namespace {

using Record = QorLogicalDriveInfo;

// Builds a logical drive from container records and works out its state from what its members look
// like. A primary container goes straight to createChunks(), while others go through addMembers(),
// which claims the member containers and either flattens them into segments or, for a RAID volume,
// builds a nested logical drive for each. addSegment() matches every partition with a hard drive,
// adds the chunks and tells whether the member serves, rebuilds or is lost. createChunks() counts
// these answers per container and merges the resulting state into the drive. Records are claimed
// before they are adopted, and the second constructor rebuilds the links for a copy under another
// controller.
bool isRaid6(EnumRaidLevel level) { return level >= raidLevel6 && level <= raidLevel60RS; }

// What the member takes the place of is gone, whoever answers at its address now.
void markMissing(RIR_PARTITION& member) { member.device.bus = member.device.target = member.device.lun = 0xFFFF; }

// The drive that holds a member, or a placeholder for one that the controller no longer has.
HardDrive* driveOf(QorAdapter& adapter, RIR_PARTITION& member, std::uint32_t sectorSize) {
    constexpr std::uint32_t orphaned = 1;
    HardDrive* drive = hardDriveAt(adapter, member.device);
    const bool isPresent = drive && drive->getAttachment();
    // A size of 0 stands for unknown and passes the test below. Only a known size that differs
    // counts, such as 4096 where the container has 512.
    const std::uint32_t told = isPresent ? drive->getBlockSize() : 0; // not every drive tells it, and none while it is updated
    if (isPresent && (member.device.kind == orphaned || (told && told != sectorSize))) {
        markMissing(member);
        // The address has just changed, so the lookup is repeated with the new one. If it finds
        // nothing, the placeholder is added below.
        drive = hardDriveAt(adapter, member.device);
    }
    return drive ? drive : addDeadHardDrive(adapter, member.device);
}

// All parts of a reconfiguration show the same members, which may name any of them. Without a second level its number is 0, which is also
// a logical drive's.
bool owns(const Record& record, const RIR_PARTITION_INFO& partition) {
    const RIR_CONTAINER_INFO_EXTND& info = *record.getContainerInfo();
    const std::uint32_t parts[] = {info.id.number, info.morphPartner.number, info.morphSource.number, info.morphDestination.number};
    const auto isPart = [&](std::uint32_t number) { return std::ranges::count(parts, number) != 0; };
    return isPart(partition.rirPrimaryContainerNum) || (partition.rirSecondaryContainerType && isPart(partition.rirSecondaryContainerNum));
}

// The controller counts bad stripes of whole logical drives, else bad blocks of partitions.
bool countsBadStripes(const QorAdapter& adapter) { return (adapter.rirSupportedOptions2 & SUPP_BAD_STRIPE_COUNTS) != 0; }

// The stripes of one cycle, as this controller lays them out.
layout::Cycle cycleOf(const QorAdapter& adapter, EnumRaidLevel level, std::uint32_t members) {
    constexpr std::uint32_t fewest = 4;
    const bool reedSolomon = level == raidLevel6RS || level == raidLevel60RS;
    const Raid6Options options = adapter.getRaid6Options();
    const auto& table = reedSolomon ? options.second : options.first;
    // The tables start at four members: 6 members use row 2, and 4 or fewer use row 0.
    const std::uint32_t row = std::max(members, fewest) - fewest;
    // A row whose parity and data are both 0 counts as not filled in, and ends in the error and an
    // empty cycle like a row past the end.
    if (row < std::size(table) && table[row].parity + table[row].data) return {members, table[row].parity, table[row].data};
    QorErrorPrintf(__FILE__, __LINE__, "%s parity and data count error.", reedSolomon ? "Raid6RS" : "Raid6");
    return {};
}

// How many members one container of this level can do without.
std::uint32_t dispensable(EnumRaidLevel level) {
    // Both tests are ranges over the numeric order of the enumeration, so a level inserted there
    // changes the result. Levels outside them, RAID 6 apart, can lose nothing.
    const bool survivesOne = (level >= raidLevel1 && level <= raidLevel5EE) || (level >= raidLevel10 && level <= raidLevel5E0);
    return isRaid6(level) ? 2 : survivesOne;
}

// The state of a logical drive that lost `dead` members of one container of this level.
EnumLogicalDeviceState stateWithout(std::uint32_t dead, EnumRaidLevel level, const std::vector<HardDrive*>& drives) {
    // Must come first, as the states below assume that the data can still be served. With RAID 6,
    // three lost members fail the drive, two leave it degraded and one leaves it suboptimal.
    if (dead > dispensable(level)) return logicalFailed;
    bool rebuilding = false;
    for (const HardDrive* drive : drives) {
        if (drive->getState() == driveRebuilding) rebuilding = true;
        if (drive->getState() == driveFailed && dead == 1) rebuilding = false;
    }
    // One lost member of RAID 6 still leaves redundancy, hence the milder state.
    if (isRaid6(level) && dead == 1) return rebuilding ? logicalSuboptimalRebuilding : logicalSuboptimal;
    return rebuilding ? logicalDegradedRebuilding : logicalDegraded;
}

} // namespace

QorBasicLogicalDrive::QorBasicLogicalDrive(QorLogicalDriveInfo* record, QorAdapter* controller, std::uint32_t id, EnumRaidLevel level,
                                           std::uint64_t data, std::uint64_t parity, EnumLogicalDeviceState reported, bool blocked)
    : BasicLogicalDrive(controller, nullptr, id, reported, level, data, parity, blocked, cacheNotSupported, false, false),
      qorAdapter(controller),
      containerRecord(record) {
    const StorDebugTracer trace(storLibQor, 0x4020, "QorBasicLogicalDrive::QorBasicLogicalDrive()");
    // The partitions of a primary container lie on hard drives, so they become segments of group 0
    // directly. Those of other containers name further containers.
    if (record->isPrimaryContainer())
        createChunks(record, 0, 0);
    else
        addMembers();
    if (hardDriveChunks.empty()) stateUnread = true; // none of its members was told
    record->setLogicalDrive(this);
}

// Copies a logical drive for another controller object. Records and hard drives belong to their
// controller, so they are looked up again in the new one, by container number or by channel and
// device, and not taken over as pointers. Whatever has no counterpart there is left out.
QorBasicLogicalDrive::QorBasicLogicalDrive(QorAdapter* controller, QorBasicLogicalDrive* other, QorLogicalDriveInfo* record)
    : BasicLogicalDrive(*other), qorAdapter(controller), containerRecord(record), diskSetHandle(other->diskSetHandle) {
    adapter = controller;
    name = other->name;
    for (const QorLogicalDriveInfo* member : other->memberRecords)
        if (QorLogicalDriveInfo* own = controller->getLogicalInfoByContainerNum(member->getContainer()->number))
            memberRecords.push_back(own);
    const auto driveAt = [&](const RaidObject& place) { return hardDriveAt(*controller, place.getChannelID(), place.getDeviceID()); };
    for (QorChunk* chunk : each<QorChunk>(other)) {
        HardDrive* drive = driveAt(*chunk);
        if (!drive || !drive->isInstanceOf(QorHardDrive::kClass.name)) {
            QorTracePrintf("QorBasicLogicalDrive():QorhardDrive object is null");
            continue;
        }
        // The drive and the hard drive each get a chunk object of their own, as they do in
        // addSegment().
        for (RaidObject* owner : {static_cast<RaidObject*>(this), static_cast<RaidObject*>(drive)})
            owner->addChild(new QorChunk(controller, chunk, this, static_cast<QorHardDrive*>(drive)));
    }
    for (const HardDrive* spare : other->assignedSpares)
        if (HardDrive* drive = driveAt(*spare)) drive->addAssignedLogical(this);
    record->setLogicalDrive(this);
}

QorBasicLogicalDrive::~QorBasicLogicalDrive() = default;

// Null means either that the controller has no record with this number or that the record refused
// the claim. The form is that of the top container, even when the record asked about lies deeper.
QorLogicalDriveInfo* QorBasicLogicalDrive::claimMember(const QorLogicalDriveInfo& record, std::uint32_t i) const {
    QorLogicalDriveInfo* const member = qorAdapter->getLogicalInfoByContainerNum(record.getRirPartition(i)->container().number);
    return member && member->claim(containerRecord->isOldForm()) ? member : nullptr;
}

// The drive is no more redundant than its least redundant member.
void QorBasicLogicalDrive::adoptMember(QorLogicalDriveInfo* member) {
    RIR_CONTAINER_INFO_EXTND& own = *containerRecord->getContainerInfo();
    const RIR_CONTAINER_INFO_EXTND& info = *member->getContainerInfo();
    if (!info.initiallyRedundant) own.initiallyRedundant = 0;
    if (info.notRedundant) own.notRedundant = 1;
    memberRecords.push_back(member);
    // Members 3 and 4 give "3,4".
    secondaryLogicals += (secondaryLogicals.empty() ? "" : ",") + std::to_string(member->getContainer()->number);
}

// Segment i of a container that lies on hard drives, as a child of this drive and of the hard drive. `dead` others are lost.
QorBasicLogicalDrive::Member QorBasicLogicalDrive::addSegment(QorLogicalDriveInfo& record, std::uint32_t i, std::uint32_t groupNumber,
                                                              std::uint32_t dead) {
    RIR_PARTITION& member = *record.getRirPartition(i);
    // A copy, taken before driveOf() or the code below can overwrite the address with 0xFFFF. It
    // is needed later to tell where the lost member was.
    const RIR_STORAGE_DEVICE place = member.device;
    HardDrive* drive = driveOf(*qorAdapter, member, record.getContainerInfo()->blockSize);
    // Zeroed, so that the type and the bad block count have defined values when the call fills in
    // nothing.
    RIR_PARTITION_INFO partition{};
    const RIR_STATUS status = RirGetRirPartitionInfo(qorAdapter->getAdapterHandle(), 0, &member, &partition);
    const bool isGone = status == RIR_STS_PARTITION_NOT_FOUND || status == RIR_STS_DEVICE_NOT_FOUND;
    // The two "not found" answers are findings about the member and are dealt with below. Every
    // other status goes to ask() as a matter of reading the logical drives.
    if (!isGone) qorAdapter->ask("RirGetRirPartitionInfo()", status, {}, QorAdapter::Unread::logicalDrives);
    const std::uint32_t type = partition.rirPartitionType;
    // Another drive answers at the member's address, and has nothing in its place or a member of another logical drive.
    const bool replaced = status == RIR_STS_SUCCESS ? !owns(record, partition) : status == RIR_STS_PARTITION_NOT_FOUND;
    // RIR_STS_PARTITION_NOT_FOUND leads here and gives the member a placeholder, while
    // RIR_STS_DEVICE_NOT_FOUND keeps the drive that driveOf() chose. A dead partition is detached
    // from its drive only while automatic failover is off.
    if (replaced || (type == partition.dead && !qorAdapter->IsAutoFailoverEnabled())) {
        markMissing(member);
        drive = addDeadHardDrive(*qorAdapter, member.device);
    }
    if (!drive) {
        QorTracePrintf("createChunks():hardDrive object is null");
        return Member::lost;
    }

    const std::uint64_t start = record.getStartBlock(i), blocks = record.getNumBlocks(i);
    const std::uint32_t count = record.getNumElements();
    // Only a successful answer has partition data worth keeping in a QorChunk. Otherwise a plain
    // Chunk still holds the place, so the segment count stays complete.
    for (RaidObject* owner : {static_cast<RaidObject*>(this), static_cast<RaidObject*>(drive)})
        owner->addChild(status == RIR_STS_SUCCESS
                            ? new QorChunk(&partition, drive, this, start, blocks, chunkSegment, groupNumber, chunkPresent, i, count)
                            : new Chunk(drive, this, start, blocks, chunkSegment, groupNumber, chunkPresent, i, count));

    // Relies on the loop above having just added this segment's chunk, which is therefore the last
    // one.
    if (!drive->hasPlace()) hardDriveChunks.back()->setLostPlace(place.bus, deviceIdOf(place));

    const auto lost = [&](const std::string& reason) {
        QorTracePrintf("hd ad:%d ch:%d id:%d  (%s)  deadCount:%d", int(drive->getAdapterID()), int(drive->getChannelID()),
                       int(drive->getDeviceID()), reason.c_str(), int(dead + 1));
        return Member::lost;
    };
    if (status != RIR_STS_SUCCESS) {
        const bool isUnread = qorAdapter->isUnread(member.device);
        // A member is lost only if it is gone and its drive was read. In the other cases nothing
        // is proven, so the state is marked as unread and the checks go on.
        if (isGone && !isUnread) return lost("RirGetRirPartitionInfo status == " + std::to_string(status));
        stateUnread = true;
        if (isUnread && drive->isMissing()) {
            drive->unread = true;
            // Without this the placeholder could pass for a failed drive in the check below and
            // count as a loss.
            drive->setStateProperty(driveOnline); // nothing says that it does not serve
        }
    }
    // With stripe counts, createChunks() has already set the number for the whole drive, and
    // adding to it would count twice.
    if (!countsBadStripes(*qorAdapter)) badBlockCount += partition.rirBadBlockCount;
    if (drive->getState() == driveFailed) return lost("state == DRIVE_DEAD");
    if (partition.isLost()) return lost("partitionType == " + std::to_string(type));
    if (type != partition.rebuilding) return Member::serving;
    drive->setStateProperty(driveRebuilding);
    const RIR_CONTAINER_INFO_EXTND& info = *containerRecord->getContainerInfo();
    // During an expansion or a copy back, a partition being rebuilt does not count as missing.
    if (info.has(info.expanding) || info.has(info.copyingBack)) return Member::serving;
    // Take RAID 5 with one member already lost and the next rebuilding: the second answer is
    // `rebuilding`, so `dead` stays 1 and the drive is degraded, not failed. With no loss before
    // it, the rebuilding member is itself the loss.
    return isRaid6(raidLevel) || !dead ? lost("partitionType == RIR_FPT_REBUILD") : Member::rebuilding;
}

void QorBasicLogicalDrive::createChunks(QorLogicalDriveInfo* record, std::uint32_t groupNumber, std::uint32_t recursionLevel) {
    constexpr std::uint32_t deepestLevel = 3;
    const std::uint32_t count = record->getNumElements();
    if (!record->isPrimaryContainer()) {
        // Bounds the descent if records refer to each other too deeply. Levels 0 to 3 may open
        // further containers; at level 4 only a primary container is still handled.
        if (recursionLevel > deepestLevel) {
            QorErrorPrintf(__FILE__, __LINE__, "recursionLevel > %d", static_cast<int>(deepestLevel));
            return;
        }
        for (std::uint32_t i = 0; i < count; ++i) {
            QorLogicalDriveInfo* member = claimMember(*record, i);
            if (!member) continue;
            adoptMember(member);
            // The group is the position in the parent, so a member that could not be claimed
            // leaves a gap in the numbers.
            createChunks(member, i, recursionLevel + 1);
        }
        return;
    }

    // Assigned, not added: the count belongs to the top container, and this runs once for each
    // container below it.
    if (countsBadStripes(*qorAdapter)) badBlockCount = containerRecord->getContainerInfo()->badUnitCount;
    std::uint32_t dead = 0, rebuilding = 0; // the state takes no account of those
    std::uint64_t segment = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        const Member member = addSegment(*record, i, groupNumber, dead);
        dead += member == Member::lost;
        rebuilding += member == Member::rebuilding;
        // The first segment with a length stands for all in the parity calculation, so an empty
        // first one does no harm.
        if (!segment) segment = record->getNumBlocks(i);
    }
    const layout::Cycle cycle = isRaid6(raidLevel) ? cycleOf(*qorAdapter, raidLevel, count) : layout::Cycle();
    addToParitySpace(layout::paritySpace(raidLevel, segment, count, cycle));
    // The level of this container, not of the whole drive. Losses are judged container by
    // container, so two containers that can each spare one member may each lose one without
    // failing the drive.
    const EnumRaidLevel level = getRaidLevelFromRir(record->getContainerInfo());
    if (dead) mergeStateProperty(stateWithout(dead, level, hardDrives));
    // Here rebuilding members count as missing too, unlike in the state: one lost and one
    // rebuilding make 2, more than the 1 that RAID 5 can spare.
    legs.push_back({record, dead + rebuilding > dispensable(level)});
}

void QorBasicLogicalDrive::addMembers() {
    RIR_CONTAINER_INFO_EXTND& own = *containerRecord->getContainerInfo();
    // Kept apart because createChunks() may write badBlockCount itself on each pass. The sum
    // replaces it at the end, except for RAID volumes, whose members add to badBlockCount
    // directly.
    std::uint32_t badBlocks = 0;
    badBlockCount = 0;
    for (std::uint32_t i = 0; i < own.memberCount; ++i) {
        QorLogicalDriveInfo* member = claimMember(*containerRecord, i);
        if (!member) continue;
        const RIR_CONTAINER_INFO_EXTND& info = *member->getContainerInfo();
        if (raidLevel != raidLevelRaidVolume) {
            adoptMember(member);
            // Groups are numbered by the records adopted so far, which is why adoptMember() must
            // run first. If member 0 cannot be claimed, member 1 becomes group 0.
            createChunks(member, static_cast<std::uint32_t>(memberRecords.size() - 1), 0);
            badBlocks += info.badUnitCount;
            continue;
        }
        // A snapshot has one more container in between. Its inner members become the volume's
        // members, and its name, stripe size and number are taken over, from the last such
        // container if there are several.
        if (isSnapshot(own.type)) {
            for (std::uint32_t j = 0; j < info.memberCount; ++j)
                if (QorLogicalDriveInfo* inner = claimMember(*member, j)) addVolumeMember(inner, i, j, info.memberCount);
            std::copy(std::begin(info.name), std::end(info.name), own.name);
            own.stripeSize = info.stripeSize;
            hiddenRaidVolumeContainer = info.id.number;
        } else {
            addVolumeMember(member, i, i, own.memberCount);
        }
        // One member with a quick initialization is enough to mark the whole drive.
        if (info.quickInit) own.quickInit = info.quickInit;
    }
    if (raidLevel != raidLevelRaidVolume) badBlockCount = badBlocks;
}

// A member of a RAID volume is a logical drive of its own below this one.
void QorBasicLogicalDrive::addVolumeMember(QorLogicalDriveInfo* record, std::uint32_t groupNumber, std::uint32_t position,
                                           std::uint32_t size) {
    const RIR_CONTAINER_INFO_EXTND* info = record->getContainerInfo();
    // The constructor builds the member's own chunks, state and legs, so all that is summed up
    // below is complete when it returns. It starts as optimal and can only be changed by what its
    // segments show.
    auto* member = new QorBasicLogicalDrive(record, qorAdapter, info->id.number, getRaidLevelFromRir(info), record->getCapacityBlocks(), 0,
                                            logicalOptimal, false);
    // The member numbered its groups as a drive of its own; here they take the number within the
    // volume.
    for (Chunk* chunk : member->enumerateChunks()) chunk->setGroup(groupNumber);
    addChild(member);
    secondLevelLogicals.push_back(member);
    // This chunk covers the member's whole data space and has the member, not a hard drive, as its
    // device.
    for (RaidObject* owner : {static_cast<RaidObject*>(member), static_cast<RaidObject*>(this)})
        owner->addChild(new Chunk(member, this, 0, member->getDataSpace(), chunkSegment, groupNumber, chunkPresent, position, size));
    badBlockCount += member->getBadBlockCount();
    addToParitySpace(member->getParitySpace());
    mergeStateProperty(member->getState());
    legs.insert(legs.end(), member->legs.begin(), member->legs.end());
    stateUnread = stateUnread || member->stateUnread;
}

// The state is a sum of what the members look like. Only the controller knows whether it serves the drive.
bool QorBasicLogicalDrive::hasFailed() const {
    // All three must hold: the segments add up to a failure, the controller has given the
    // container up, and the last reading succeeded.
    return getState() == logicalFailed && containerRecord->isGivenUp() && qorAdapter->getReadResult().getReturn() == retSuccess;
}

// Members on drives that were not read look lost.
bool QorBasicLogicalDrive::isStateKnown() const { return !stateUnread && !qorAdapter->lacksDrives(); }

void QorBasicLogicalDrive::describe(Attributes& visit) {
    BasicLogicalDrive::describe(visit);
    if (containerRecord) containerRecord->describe(visit);
}
