// Builds a logical drive with its segments, parity space and state from the controller's records; its operations on the controller.
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorChunk.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "storlib/layout/Layout.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"

namespace {

using Record = QorLogicalDriveInfo;

enum PartitionType : std::uint32_t { partitionRebuilding = 3, partitionDead = 4 };

bool isVolumeOfOneMember(const RIR_CONTAINER_INFO_EXTND& info) { return info.type == 5 || info.type == 6; }

bool isRaid6(EnumRaidLevel level) { return level >= raidLevel6 && level <= raidLevel60RS; }

// What the member takes the place of is gone, whoever answers at its address now.
void markMissing(RIR_PARTITION& member) { member.device.bus = member.device.target = member.device.lun = 0xFFFF; }

HardDrive* placeholderFor(QorAdapter& adapter, const RIR_PARTITION& member) {
    Addr address(adapter.getAdapterID());
    address.setChannelID(member.device.bus);
    address.setDeviceID(deviceIdOf(member.device));
    return addDeadHardDrive(&adapter, address);
}

// The drive that holds a member, or a placeholder for one that the controller no longer has.
HardDrive* driveOf(QorAdapter& adapter, RIR_PARTITION& member, std::uint32_t sectorSize) {
    constexpr std::uint32_t orphaned = 1;
    const auto find = [&] { return hardDriveAt(adapter, member.device.bus, deviceIdOf(member.device)); };
    HardDrive* drive = find();
    const bool isPresent = drive && drive->getAttachment();
    if (isPresent && (member.device.kind == orphaned || drive->getBlockSize() != sectorSize)) {
        markMissing(member);
        drive = find();
    }
    return drive ? drive : placeholderFor(adapter, member);
}

// The controller counts bad stripes of whole logical drives, else bad blocks of partitions.
bool countsBadStripes(const QorAdapter& adapter) { return (adapter.rirSupportedOptions2 & 0x01000000) != 0; }

// The stripes of one cycle, as this controller lays them out.
layout::Cycle cycleOf(const QorAdapter& adapter, EnumRaidLevel level, std::uint32_t members) {
    constexpr std::uint32_t fewest = 4;
    const bool reedSolomon = level == raidLevel6RS || level == raidLevel60RS;
    const Raid6Options options = adapter.getRaid6Options();
    const auto& table = reedSolomon ? options.second : options.first;
    const std::uint32_t row = std::max(members, fewest) - fewest;
    if (row < std::size(table) && table[row].parity + table[row].data) return {members, table[row].parity, table[row].data};
    QorErrorPrintf(__FILE__, __LINE__, "%s parity and data count error.", reedSolomon ? "Raid6RS" : "Raid6");
    return {};
}

// The state of a logical drive that lost `dead` members of one container of this level.
EnumLogicalDeviceState stateWithout(std::uint32_t dead, EnumRaidLevel level, const std::vector<HardDrive*>& drives) {
    const bool survivesOne = (level >= raidLevel1 && level <= raidLevel5EE) || (level >= raidLevel10 && level <= raidLevel5E0);
    if (dead > (isRaid6(level) ? 2U : survivesOne)) return logicalFailed;
    bool rebuilding = false;
    for (const HardDrive* drive : drives) {
        if (drive->getState() == driveRebuilding) rebuilding = true;
        if (drive->getState() == driveFailed && dead == 1) rebuilding = false;
    }
    if (isRaid6(level) && dead == 1) return rebuilding ? logicalSuboptimalRebuilding : logicalSuboptimal;
    return rebuilding ? logicalDegradedRebuilding : logicalDegraded;
}

} // namespace

// ---- Building ----

QorBasicLogicalDrive::QorBasicLogicalDrive(QorLogicalDriveInfo* record, QorAdapter* controller, std::uint32_t id, EnumRaidLevel level,
                                           std::uint64_t data, std::uint64_t parity, EnumLogicalDeviceState reported, bool blocked)
    : BasicLogicalDrive(controller, nullptr, id, reported, level, data, parity, blocked, cacheNotSupported, false, false),
      qorAdapter(controller),
      containerRecord(record) {
    const StorDebugTracer trace(storLibQor, 0x4020, "QorBasicLogicalDrive::QorBasicLogicalDrive()");
    if (record->isPrimaryContainer())
        createChunks(record, 0, 0);
    else
        addMembers();

    const RIR_CONTAINER_INFO_EXTND& info = *record->getContainerInfo();
    const auto has = [&](Record::StateBit bit) { return (info.stateBits & bit) != 0; };
    if (level == raidLevel5EE)
        raid5EEState = has(Record::compacted)    ? raid5EECompacted
                       : has(Record::compacting) ? raid5EECompacting
                       : has(Record::expanding)  ? raid5EEExpanding
                                                 : raid5EEExpanded;
    forcedOnline = has(Record::forcedOnline);
    createdWithNoBuild = has(Record::createdWithNoBuild);
    createdWithNoInit = has(Record::createdWithNoInit);
    forceOnlineFlags = info.forceOnlineFlags;
    record->setLogicalDrive(this);
}

QorBasicLogicalDrive::QorBasicLogicalDrive(QorAdapter* controller, QorBasicLogicalDrive* other, QorLogicalDriveInfo* record)
    : BasicLogicalDrive(*other), qorAdapter(controller), containerRecord(record), diskSetHandle(other->diskSetHandle) {
    adapter = controller;
    name = other->name;
    for (const QorLogicalDriveInfo* member : other->memberRecords)
        if (QorLogicalDriveInfo* own = controller->getLogicalInfoByContainerNum(member->getContainer()->number))
            memberRecords.push_back(own);
    const auto driveAt = [&](const RaidObject& place) { return hardDriveAt(*controller, place.getChannelID(), place.getDeviceID()); };
    for (QorChunk* chunk : each<QorChunk>(other, false)) {
        HardDrive* drive = driveAt(*chunk);
        if (!drive || !drive->isInstanceOf(QorHardDrive::kClass.name)) {
            QorTracePrintf("QorBasicLogicalDrive():QorhardDrive object is null");
            continue;
        }
        for (RaidObject* owner : {static_cast<RaidObject*>(this), static_cast<RaidObject*>(drive)})
            owner->addChild(new QorChunk(controller, chunk, this, static_cast<QorHardDrive*>(drive)));
    }
    for (const HardDrive* spare : other->assignedSpares)
        if (HardDrive* drive = driveAt(*spare)) drive->addAssignedLogical(this);
    record->setLogicalDrive(this);
}

QorBasicLogicalDrive::~QorBasicLogicalDrive() = default;

QorLogicalDriveInfo* QorBasicLogicalDrive::memberOf(const QorLogicalDriveInfo& record, std::uint32_t i) const {
    return qorAdapter->getLogicalInfoByContainerNum(record.getRirPartition(i)->container().number);
}

// The drive is no more redundant than its least redundant member.
void QorBasicLogicalDrive::adoptMember(QorLogicalDriveInfo* member) {
    RIR_CONTAINER_INFO_EXTND& own = *containerRecord->getContainerInfo();
    const RIR_CONTAINER_INFO_EXTND& info = *member->getContainerInfo();
    if (!info.initiallyRedundant) own.initiallyRedundant = 0;
    if (info.notRedundant) own.notRedundant = 1;
    memberRecords.push_back(member);
    secondaryLogicals += (secondaryLogicals.empty() ? "" : ",") + std::to_string(member->getContainer()->number);
}

// Segment i of a container that lies on hard drives, as a child of this drive and of the hard drive. True when the member does not
// serve the logical drive, which `dead` others do not either.
bool QorBasicLogicalDrive::addSegment(QorLogicalDriveInfo& record, std::uint32_t i, std::uint32_t groupNumber, std::uint32_t dead) {
    RIR_PARTITION& member = *record.getRirPartition(i);
    HardDrive* drive = driveOf(*qorAdapter, member, record.getContainerInfo()->blockSize);
    RIR_PARTITION_INFO partition{};
    const RIR_STATUS status = RirGetRirPartitionInfo(qorAdapter->getAdapterHandle(), 0, &member, &partition);
    // The member counts as lost then, which is true only when the controller does not have it.
    qorAdapter->ask("RirGetRirPartitionInfo()", status, {RIR_STS_PARTITION_NOT_FOUND, RIR_STS_DEVICE_NOT_FOUND},
                    QorAdapter::Unread::logicalDrives);
    const std::uint32_t type = partition.rirPartitionType;
    if (type == partitionDead && !qorAdapter->IsAutoFailoverEnabled()) {
        markMissing(member);
        drive = placeholderFor(*qorAdapter, member);
    }
    if (!drive) {
        QorTracePrintf("createChunks():hardDrive object is null");
        return true;
    }

    const std::uint64_t start = record.getStartBlock(i), blocks = record.getNumBlocks(i);
    const std::uint32_t count = record.getNumElements();
    for (RaidObject* owner : {static_cast<RaidObject*>(this), static_cast<RaidObject*>(drive)})
        owner->addChild(status == RIR_STS_SUCCESS
                            ? new QorChunk(&partition, drive, this, start, blocks, chunkSegment, groupNumber, chunkPresent, i, count)
                            : new Chunk(drive, this, start, blocks, chunkSegment, groupNumber, chunkPresent, i, count));

    const auto lost = [&](const std::string& reason) {
        QorTracePrintf("hd ad:%d ch:%d id:%d  (%s)  deadCount:%d", int(drive->getAdapterID()), int(drive->getChannelID()),
                       int(drive->getDeviceID()), reason.c_str(), int(dead + 1));
        return true;
    };
    if (status != RIR_STS_SUCCESS) {
        if (!qorAdapter->isUnread(member.device)) return lost("RirGetRirPartitionInfo status == " + std::to_string(status));
        drive->setStateProperty(driveOnline); // nothing says that it does not serve
        return false;
    }
    if (!countsBadStripes(*qorAdapter)) badBlockCount += partition.rirBadBlockCount;
    if (drive->getState() == driveFailed) return lost("state == DRIVE_DEAD");
    if (type == 2 || type == partitionDead || type == 5 || type == 7) return lost("partitionType == " + std::to_string(type));
    if (type != partitionRebuilding) return false;
    drive->setStateProperty(driveRebuilding);
    const bool moves = containerRecord->getContainerInfo()->stateBits & (Record::expanding | Record::copyingBack);
    return !moves && (isRaid6(raidLevel) || !dead) && lost("partitionType == RIR_FPT_REBUILD");
}

void QorBasicLogicalDrive::createChunks(QorLogicalDriveInfo* record, std::uint32_t groupNumber, std::uint32_t recursionLevel) {
    constexpr std::uint32_t deepestLevel = 3;
    const std::uint32_t count = record->getNumElements();
    if (!record->isPrimaryContainer()) {
        if (recursionLevel > deepestLevel) {
            QorErrorPrintf(__FILE__, __LINE__, "recursionLevel > %d", static_cast<int>(deepestLevel));
            return;
        }
        for (std::uint32_t i = 0; i < count; ++i) {
            QorLogicalDriveInfo* member = memberOf(*record, i);
            if (!member) continue;
            adoptMember(member);
            createChunks(member, i, recursionLevel + 1);
        }
        return;
    }

    if (countsBadStripes(*qorAdapter)) badBlockCount = containerRecord->getContainerInfo()->badUnitCount;
    std::uint32_t dead = 0;
    std::uint64_t segment = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        dead += addSegment(*record, i, groupNumber, dead);
        if (!segment) segment = record->getNumBlocks(i);
    }
    const layout::Cycle cycle = isRaid6(raidLevel) ? cycleOf(*qorAdapter, raidLevel, count) : layout::Cycle();
    addToParitySpace(layout::paritySpace(raidLevel, segment, count, cycle));
    if (dead) mergeStateProperty(stateWithout(dead, getRaidLevelFromRir(record->getContainerInfo()), hardDrives));
}

void QorBasicLogicalDrive::addMembers() {
    RIR_CONTAINER_INFO_EXTND& own = *containerRecord->getContainerInfo();
    std::uint32_t badBlocks = 0;
    badBlockCount = 0;
    for (std::uint32_t i = 0; i < own.memberCount; ++i) {
        QorLogicalDriveInfo* member = memberOf(*containerRecord, i);
        if (!member) continue;
        const RIR_CONTAINER_INFO_EXTND& info = *member->getContainerInfo();
        if (raidLevel != raidLevelRaidVolume) {
            adoptMember(member);
            createChunks(member, static_cast<std::uint32_t>(memberRecords.size() - 1), 0);
            badBlocks += info.badUnitCount;
            continue;
        }
        if (isVolumeOfOneMember(own)) {
            for (std::uint32_t j = 0; j < info.memberCount; ++j)
                if (QorLogicalDriveInfo* inner = memberOf(*member, j)) addVolumeMember(inner, i, j, info.memberCount);
            std::copy(std::begin(info.name), std::end(info.name), own.name);
            own.stripeSize = info.stripeSize;
            hiddenRaidVolumeContainer = info.id.number;
        } else {
            addVolumeMember(member, i, i, own.memberCount);
        }
        if (info.quickInit) own.quickInit = info.quickInit;
    }
    if (raidLevel != raidLevelRaidVolume) badBlockCount = badBlocks;
}

// A member of a RAID volume is a logical drive of its own below this one.
void QorBasicLogicalDrive::addVolumeMember(QorLogicalDriveInfo* record, std::uint32_t groupNumber, std::uint32_t position,
                                           std::uint32_t size) {
    const RIR_CONTAINER_INFO_EXTND* info = record->getContainerInfo();
    auto* member = new QorBasicLogicalDrive(record, qorAdapter, info->id.number, getRaidLevelFromRir(info), record->getCapacityBlocks(), 0,
                                            logicalOptimal, false);
    for (Chunk* chunk : member->enumerateChunks()) chunk->setGroup(groupNumber);
    addChild(member);
    secondLevelLogicals.push_back(member);
    for (RaidObject* owner : {static_cast<RaidObject*>(member), static_cast<RaidObject*>(this)})
        owner->addChild(new Chunk(member, this, 0, member->getDataSpace(), chunkSegment, groupNumber, chunkPresent, position, size));
    badBlockCount += member->getBadBlockCount();
    addToParitySpace(member->getParitySpace());
    mergeStateProperty(member->getState());
}

void QorBasicLogicalDrive::writeTo(Writer* writer) const {
    BasicLogicalDrive::writeTo(writer);
    if (containerRecord) containerRecord->writeTo(writer);
}

// ---- Tasks ----

Ret QorBasicLogicalDrive::getProgress(Progress& progress) {
    return guarded("QorBasicLogicalDrive::getProgress()", [&] {
        Ret result;
        Addr address(qorAdapter->getAdapterID());
        address.setLogicalDriveID(getLogicalDriveID());
        progress.setDeviceAddr(address);
        QorGetLogicalDriveProgress(qorAdapter->getAdapterHandle(), containerRecord, progress, result);
        return result;
    });
}

// One entry for the whole drive: the last of its containers that has a task decides.
Ret QorBasicLogicalDrive::getProgress(ProgressCollection& list) {
    return guarded("QorBasicLogicalDrive::getProgress()", [&] {
        Progress progress;
        Ret result = getProgress(progress);
        std::vector<QorLogicalDriveInfo*> members = memberRecords;
        if (members.empty() && raidLevel == raidLevelRaidVolume && result.getReturn() == retSuccess)
            for (LogicalDrive* member : secondLevelLogicals) members.push_back(static_cast<QorBasicLogicalDrive*>(member)->containerRecord);
        for (QorLogicalDriveInfo* member : members) {
            result = Ret();
            QorGetLogicalDriveProgress(qorAdapter->getAdapterHandle(), member, progress, result);
        }
        if (progress.getType() != taskNone) list.add(progress);
        return result;
    });
}

Ret QorBasicLogicalDrive::setTaskPriority(std::uint32_t taskID, EnumPriorityLevel priority) {
    return qorAdapter->setTaskPriority(taskID, priority);
}

namespace {

enum ContainerOperation : std::uint32_t { zeroAlways = 7, deleteUnconditional = 13, scrub = 21, setLabel = 22, check = 23, restore = 26 };

Ret containerCall(const QorBasicLogicalDrive& drive, const char* text, ContainerOperation operation, void* parameter = nullptr,
                  std::source_location where = std::source_location::current()) {
    const WriteHandle handle(drive, where);
    return apiResult(text, RirContainer(handle, drive.getContainer(), operation, parameter), {}, where);
}

} // namespace

Ret QorBasicLogicalDrive::verify() {
    return guarded("QorBasicLogicalDrive::verify()", [&] { return containerCall(*this, "RirContainer(x,x,x,x)", check); });
}

Ret QorBasicLogicalDrive::synchronize() {
    return guarded("QorBasicLogicalDrive::synchronize()", [&] { return containerCall(*this, "RirContainer(x,x,x,x)", scrub); });
}

Ret QorBasicLogicalDrive::initializeLogicalDrive(EnumInitMethod method, EnumPriorityLevel) {
    return guarded("QorBasicLogicalDrive::initializeLogicalDrive()", [&] {
        if (method != initClear) badParam("methodIN != INIT_CLEAR", 0);
        return containerCall(*this, "RirContainer(x,x,RIR_CO_ZERO_ALWAYS,x)", zeroAlways);
    });
}

// ---- The drive itself ----

Ret QorBasicLogicalDrive::deleteLogicalDrive() {
    return guarded("QorBasicLogicalDrive::deleteLogicalDrive()",
                   [&] { return containerCall(*this, "RirContainer(x, x, RIR_CO_DELETE_UNCONDITIONAL, NULL)", deleteUnconditional); });
}

Ret QorBasicLogicalDrive::setName(const char* text) {
    return guarded("QorBasicLogicalDrive::setName()", [&] {
        constexpr std::size_t longest = 16;
        if (!text) badParam("pNameIN==NULL", 0);
        const std::size_t length = std::strlen(text);
        if (length > longest) badParam("strlen(pNameIN) too long", static_cast<std::int32_t>(length));
        char label[longest + 1] = {};
        std::memcpy(label, text, length);
        return containerCall(*this, "RirContainer(x,x,RIR_CO_SET_LABEL,x)", setLabel, label);
    });
}

Ret QorBasicLogicalDrive::setState(EnumLogicalDeviceState wanted, EnumLogicalDeviceFOCmd command, std::uint32_t argument) {
    return guarded("QorBasicLogicalDrive::setState()", [&] {
        constexpr std::uint32_t noDeadPartitions = 405;
        if (wanted != logicalOptimal) badParam("Logical drives can only be forced into the OKAY state", wanted);
        if (command)
            return writeCall(*this, "RirContainerForceOnline(x, x, x)",
                             [&](void* handle) { return RirContainerForceOnline(handle, getContainer(), command, argument); });
        const WriteHandle handle(*this);
        const std::vector<QorLogicalDriveInfo*> containers = memberRecords.empty() ? std::vector{containerRecord} : memberRecords;
        Ret first;
        for (QorLogicalDriveInfo* record : containers) {
            const RIR_STATUS status = RirContainer(handle, record->getContainer(), restore, nullptr);
            if (status == noDeadPartitions) continue;
            const Ret result = apiResult("RirContainer(x, x, RIR_CO_RESTORE_CONTAINER, NULL)", status);
            if (first.getReturn() == retSuccess) first = result;
        }
        return first;
    });
}

Ret QorBasicLogicalDrive::containerSwapDrives() {
    return guarded("QorBasicLogicalDrive::containerSwapDrives()", [&] {
        return writeCall(*this, "containerSwapDrives()", [&](void* handle) { return RirContainerSwapDrives(handle, getContainer()); });
    });
}

Ret QorBasicLogicalDrive::identifyDevice(bool on) {
    return guarded("QorBasicLogicalDrive::identifyDevice()", [&] {
        Ret last;
        for (const QorChunk* chunk : each<QorChunk>(this, false)) {
            if (!chunk->getProviderHardDrive()) continue;
            const Ret result = chunk->getProviderHardDrive()->identifyDevice(on);
            if (result.getReturn() != retSuccess) last = result;
        }
        return last;
    });
}

// ---- Level, members, size, stripe size ----

Ret QorBasicLogicalDrive::increaseSize(const std::vector<ChunkSpec>& chunks, EnumPriorityLevel priority) {
    return guarded("QorBasicLogicalDrive::increaseSize()", [&] {
        if (chunks.empty()) badParam("no members specified", 0);
        qorAdapter->needsAllLogicalDrives();
        Ret result;
        RirStorageDeviceArrayGrabber devices(qorAdapter, chunks, &result);
        if (result.getReturn() != retSuccess) return result;
        const RIR_CONTAINER_INFO_EXTND& info = *containerRecord->getContainerInfo();
        const WriteHandle handle(*this);
        mustSucceed("RirMorphContainer()",
                    RirMorphContainer(handle, getContainer(), info.extendedType, devices.getNumItems(), devices, 0,
                                      blocksToBytes(chunks.front().getNumBlocks(), info.blockSize), 0, info.blockSize));
        if (const RIR_STATUS status = setTaskDelay(handle, *getContainer(), priority); status != RIR_STS_SUCCESS)
            QorErrorPrintf(__FILE__, __LINE__, "RirContainer(x, x, RIR_CO_SET_DELAY, x), rirStatus=%d", int(status));
        return result;
    });
}

Ret QorBasicLogicalDrive::setStripeSize(EnumStripeSize size) {
    return guarded("QorBasicLogicalDrive::setStripeSize()", [&] {
        const RIR_CONTAINER_INFO_EXTND& info = *containerRecord->getContainerInfo();
        return writeCall(*this, "RirMorphContainer()", [&](void* handle) {
            return RirMorphContainer(handle, getContainer(), info.extendedType, 0, nullptr, getRirStripeSize(size), 0, 0, info.blockSize);
        });
    });
}

namespace {

// The controller puts the segment of a new member at the start of its largest free area; a plan that says otherwise is out of date.
void checkPlace(const QorBasicLogicalDrive& logicalDrive, const ChunkSpec& chunk) {
    HardDrive* drive = hardDriveAt(*logicalDrive.getQorAdapter(), chunk.getChannelID(), chunk.getDeviceID());
    if (!drive) refused("RirMorphContainer()", RIR_STS_GENERAL_FAILURE);
    const bool isMember = std::ranges::any_of(logicalDrive.hardDriveChunks, [&](const Chunk* own) {
        return own->getChannelID() == chunk.getChannelID() && own->getDeviceID() == chunk.getDeviceID();
    });
    const FreeSpaceVector free = drive->getFreeSpace();
    if (!isMember && (chunk.getStartBlock() != free.BigFreeStartSector() || chunk.getNumBlocks() > free.BigFreeNumSectors()))
        refused("RirMorphContainer(): Mismatch in scheduled configuration spec and the current configuration", RIR_STS_GENERAL_FAILURE);
}

// The task runs on one of the containers that take part in the change, which the handle has not heard of yet.
void setMorphPriority(void* handle, const tag_RIR_CONTAINER& original, EnumPriorityLevel priority) {
    constexpr std::uint32_t highestNumber = 255;
    RirStartGetConfig(handle);
    RirContainerInfoGrabber changed;
    if (const RIR_STATUS status = RirGetContainerInfo2(handle, 0, &original, changed, changed.size); status != RIR_STS_SUCCESS)
        return QorErrorPrintf(__FILE__, __LINE__, "RirGetContainerInfo2(), rirStatus=%d", int(status));
    const std::pair<const char*, tag_RIR_CONTAINER> parts[] = {
        {"Pre-MorphOriginal", original},       {"MorphOriginal", changed->morphPartner},
        {"MorphSource", changed->morphSource}, {"MorphDestination", changed->morphDestination},
        {"MorphTemp", changed->morphTemp},     {"MorphCopy", changed->morphCopy},
    };
    for (const auto& [name, container] : parts) {
        if (container.number > highestNumber) continue;
        if (const RIR_STATUS status = setTaskDelay(handle, container, priority); status != RIR_STS_SUCCESS)
            QorTracePrintf("RirContainer(x,x,RIR_CO_SET_DELAY,x,x) - %s, rirStatus=%d", name, int(status));
    }
}

} // namespace

Ret QorBasicLogicalDrive::modify(const LogicalDriveSpec& spec) {
    return guarded("QorBasicLogicalDrive::modify()", [&] {
        constexpr std::uint32_t typeMirror = 1, typeVolume = 3;
        qorAdapter->needsAllLogicalDrives();
        for (const ChunkSpec& chunk : spec.chunks) checkPlace(*this, chunk);
        const std::uint32_t type = getRirRaidLevel(spec.raidLevel, initBuild);
        if (!type) badParam("invalid RAID level", spec.raidLevel);
        if (spec.chunks.empty()) badParam("no members specified", 0);
        Ret result;
        RirStorageDeviceArrayGrabber devices(qorAdapter, spec.chunks, &result);
        if (result.getReturn() != retSuccess) return result;

        const WriteHandle handle(*this);
        const std::uint64_t size = blocksToBytes(spec.chunks.front().getNumBlocks(), spec.blockSize);
        const std::uint32_t stripe = type == typeMirror || type == typeVolume ? 0 : getRirStripeSize(spec.stripeSize);
        mustSucceed("RirMorphContainer()",
                    RirMorphContainer(handle, getContainer(), type, devices.getNumItems(), devices, stripe, size, 0, spec.blockSize));
        setMorphPriority(handle, *getContainer(), spec.taskPriority);
        return result;
    });
}

// ---- Caches and power ----

Ret QorBasicLogicalDrive::setCache(EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write) {
    return guarded("QorBasicLogicalDrive::setCache()", [&] {
        enum Flags : std::uint32_t { on = 1, whenProtected = 1, writeBack = 2 };
        const WriteHandle handle(*this);
        const auto discard = [&] {
            std::uint32_t value = 0;
            return apiResult("RirReleaseContainerCache(x,x,x)", RirReleaseContainerCache(handle, getContainer(), &value));
        };
        tag_RIR_CONTAINER_PARAMS params{};
        if (read == cacheNoChange && write == cacheNoChange) badParam("Both read/write cache settings set to LD_CACHE_NO_CHANGE", 0);
        switch (read == cacheNoChange ? (readCacheSetting == cacheOn ? cacheOn : cacheOff) : read) {
            case cacheNotSupported:
                badParam("LD_CACHE_NOT_SUPPORTED invalid", 0);
            case cacheOff:
                break;
            case cacheOn:
                params.read = on;
                break;
            case cacheOnWhenProtected:
                badParam("LD_CACHE_WHEN_PROTECTED is not supported for read", 0);
            case cacheDiscard:
                return discard();
            default:
                badParam("Unknown value passed for readCacheSettingIN", 0);
        }
        const bool known = writeCacheSetting == cacheOn || writeCacheSetting == cacheOnWhenProtected;
        switch (write == cacheNoChange ? (known ? writeCacheSetting : cacheOff) : write) {
            case cacheNotSupported:
                badParam("LD_CACHE_NOT_SUPPORTED invalid", 0);
            case cacheOff:
                break;
            case cacheOn:
                params.write = writeBack;
                break;
            case cacheOnWhenProtected:
                params.write = whenProtected;
                break;
            case cacheDiscard:
                return discard();
            default:
                badParam("Unknown value passed for writeCacheSettingIN", 0);
        }
        return apiResult("RirContainerSetCacheParams(x,x,x)", RirContainerSetCacheParams(handle, getContainer(), &params));
    });
}

Ret QorBasicLogicalDrive::isTesselHasDirtyData() {
    return guarded("QorBasicLogicalDrive::isTesselHasDirtyData()", [&] {
        if (!qorAdapter->getFeature(featTessel3Supported)) notSupported("Tessel 3.0 feature not supported!", 0);
        return apiResult("isTesselHasDirtyData()", RirHasDirtyDataContainer(qorAdapter->getAdapterHandle(), getContainer()),
                         {{RIR_STS_TESSEL_DIRTY}, {RIR_STS_TESSEL_CLEAN}});
    });
}

Ret QorBasicLogicalDrive::setTesselPreferredCache(EnumTesselPreferredSetting setting) {
    return guarded("QorBasicLogicalDrive::setTesselPreferredCache()", [&] {
        return writeCall(*this, "setTesselPreferredCache()", [&](void* handle) {
            if (setting != tesselDisabled && setting != tesselEnabled) badParam("Unknown value passed for read cache setting", 0);
            return RirContainerSetITPCacheSettings(handle, getContainer(), setting == tesselEnabled);
        });
    });
}

Ret QorBasicLogicalDrive::setPreferredTesselWriteCache(EnumTesselWriteCachePreferredSetting setting,
                                                       EnumTesselWriteCachePolicySetting policy) {
    return guarded("QorBasicLogicalDrive::setPreferredTesselWriteCache()", [&] {
        return writeCall(*this, "setPreferredTesselWriteCache()", [&](void* handle) {
            if (setting < tesselWriteCacheDisabled || setting > tesselWriteCacheChangePolicy)
                badParam("Unknown value passed for read cache setting", 0);
            if (policy < tesselPolicyDefault || policy > tesselPolicyWriteBackWithWriteThrough)
                badParam("Unknown value passed for write cache setting", 0);
            return RirContainerSetTesselWriteCacheSettings(handle, getContainer(), setting, policy);
        });
    });
}

Ret QorBasicLogicalDrive::setPMEnabled(bool on) {
    return guarded("QorBasicLogicalDrive::setPMEnabled()", [&] {
        return writeCall(*this, "RirContainerSetPowerManagement()", [&](void* handle) {
            return RirContainerSetPowerManagement(handle, getContainer(), on, pmStandbyTimer, pmOffTimer, pmVerifyTimer);
        });
    });
}

Ret QorBasicLogicalDrive::setPMTimers(std::uint32_t standby, std::uint32_t off, std::uint32_t verify) {
    return guarded("QorBasicLogicalDrive::setPMTimers()", [&] {
        return writeCall(*this, "RirContainerSetPowerManagement()",
                         [&](void* handle) { return RirContainerSetPowerManagement(handle, getContainer(), 1, standby, off, verify); });
    });
}
