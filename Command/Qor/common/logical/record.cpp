// The firmware's record of a logical drive turned into the API's, which the storage library reads.
#include "Command/Qor/common/logical/record.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/raidtypes.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {

constexpr std::uint32_t none = 0xFFFFFFFF;

std::uint32_t bit(std::uint32_t word, unsigned number) { return word >> number & 1; }

// The firmware type of the logical drive that a partition lies on; 0 for a partition on a physical drive and for a missing drive.
std::uint32_t typeBelow(FSAAPI_CONTEXT& c, const Partition& partition) {
    cttype below;
    std::uint32_t type = 0;
    return liesOnLogicalDrive(partition) && CT_GetContainer(c, partition.drive, below, type) ? type : 0;
}

// The API's container type of a logical drive of the classic command set.
std::uint32_t GetExtendedType(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t classicType, const cttype& record) {
    const RirApiEntryExit trace("GetExtendedType");
    if (isSnapshot(classicType)) { // of the type of the drive that it is tied to
        const std::uint32_t tied = record.word(classicType == FW_TYPE_SNAPSHOT_RW ? cttype::original : cttype::partner);
        cttype other;
        std::uint32_t type;
        if (tied == number || !CT_GetContainer(c, tied, other, type)) return RIR_TYPE_SNAPSHOT_RO;
        return isSnapshot(type) ? std::uint32_t{RIR_TYPE_SNAPSHOT_RO} : GetExtendedType(c, tied, type, other);
    }
    if (classicType != FW_TYPE_VOLUME && classicType != FW_TYPE_STRIPE) return classicRaidType(classicType, NamedIn::records).api;

    // Volumes and stripes are named after the logical drives that they lie on, which must all be of one type.
    const std::uint32_t below = typeBelow(c, CT_GetPartitionInMemory(c, record.partition[0]));
    if (below == 0) return classicType == FW_TYPE_VOLUME ? RIR_TYPE_VOLUME : RIR_TYPE_STRIPE;
    for (const std::uint32_t entry : record.partitions() | std::views::drop(1)) {
        if (typeBelow(c, CT_GetPartitionInMemory(c, entry)) != below) return RIR_TYPE_UNKNOWN;
    }
    const RaidType& legs = classicRaidType(below, NamedIn::records);
    return classicType == FW_TYPE_VOLUME ? legs.volumeOver : legs.stripeOver;
}

void putCreationDate(RIR_CONTAINER_INFO_HEAD& info, std::uint32_t date, std::uint32_t year) {
    info.creationMonth = date & 0xF;
    info.creationDay = date >> 4 & 0x1F;
    info.creationHour = date >> 10 & 0x3F;
    info.creationMinute = date >> 16 & 0x3F;
    info.creationSecond = date >> 22 & 0x3F;
    info.creationYear = std::uint16_t(year + 1900);
}

std::uint32_t stateBits(const FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record, bool isReedSolomon) {
    using enum RIR_CONTAINER_INFO_EXTND::StateBit;
    const auto task = [&](std::uint32_t type, std::uint32_t state) { return record.taskType == type && record.taskState != 0 ? state : 0; };
    const auto flag = [&](unsigned number, std::uint32_t state) { return bit(record.flags1, number) * state; };
    std::uint32_t bits = task(9, compacting) | flag(9, compacted) | task(8, expanding) | task(7, copyingBack) |
                         (record.ssFlags << 4 & snapshotFlags) | flag(8, forcedOnline) | flag(7, createdWithNoBuild) |
                         bit(record.performanceFlags, 0) * impacted | flag(4, createdWithNoInit);
    if (isReedSolomon) bits |= reedSolomon;
    if (c.feature(FEAT_DRIVE_SETS)) bits |= partitionsKnown | flag(11, partitioned) | flag(12, partitionsUnclear);
    return bits;
}

void putTesselState(const QORIO_LOGDEV_INFO_S& record, RIR_CONTAINER_INFO_EXTND& info) {
    info.tessel = {.readPreferred = bit(record.flags1, 13),
                   .readActive = bit(record.flags1, 14),
                   .writePreferred = bit(record.flags1, 15),
                   .writeActive = bit(record.flags1, 16),
                   .writeProtected = bit(record.flags1, 23),
                   .noBattery = bit(record.flags1, 24),
                   .notRedundant = bit(record.flags1, 25),
                   .isCacheItself = bit(record.flags1, 22)};
    static constexpr unsigned policyBits[] = {17, 19, 18, 20};
    for (unsigned i = 0; i < std::size(policyBits); ++i) {
        if (bit(record.flags1, policyBits[i])) {
            info.tesselPolicy = i + 1;
            break;
        }
    }
}

// What both conversions fill in the same way. Type, members and morph ids are their own business.
void convertCommon(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record, RIR_CONTAINER_INFO_EXTND& info) {
    const std::uint32_t serial = c.serial();
    info.id = {record.containerNum, record.hLogDev, serial};
    std::memcpy(info.name, record.name, sizeof info.name);
    info.mirrorState = 0;
    info.usage = record.faultState == 3 ? RIR_CU_NOT_AVAILABLE : CT_GetContainerUsage(c, record.containerNum);
    info.notConfigured = info.unconfigured = bit(record.flags1, 2);
    info.readOnly = bit(record.flags1, 0);
    info.locked = bit(record.flags1, 1);
    info.skipInit = bit(record.flags1, 7);
    info.driveLetter = 0;
    info.diskNumber = none;
    info.capacity = blocksToBytes(record.numBlocks, record.blockSize);
    info.taskPriority = record.taskPriority;
    info.creationSerial[0] = serial;
    putCreationDate(info, record.creationDate, record.creationYear);
    info.creationMethod = std::uint8_t(record.creationMethod);
    info.creationBuild = 0;
    info.stripeSize = std::uint32_t(blocksToBytes(record.stripeSize, record.blockSize));
    info.slaveHalfOfMirror = 0;
    info.mirrorPartner = {none, 0, 0};
    info.taskRunning = record.taskType != 0;
    info.notRedundant = record.faultState != 0;
    info.memberCount = std::min({record.numChildren, c.info.maxMembers, std::uint32_t{mostMembers}});
    info.deviceFile[0] = 0;
    info.quickInit = bit(record.performanceFlags, 2);
    info.badUnitCount = record.badUnitCount;
    info.forceOnlineFlags = record.forceOnlineFlags;
    if (c.supported(SUPP_POWER_MANAGEMENT)) {
        info.power = record.power;
    } else {
        info.power.state = 0;
    }
    putTesselState(record, info);
    info.blockSize = blockSizeOr512(record.blockSize);
}

// Ids that stay empty, but for the controller serial while the drive morphs.
void emptyHelperIds(RIR_CONTAINER_INFO_EXTND& info, std::uint32_t helperSerial, std::uint32_t parentSerial) {
    info.morphCopy = info.morphTemp = info.morphSpare = {none, 0, helperSerial};
    info.parent = {none, 0, parentSerial};
}

void putSize(RIR_PARTITION& member, const QORIO_SEGMENT64_INFO_S& segment, std::uint32_t blockSize) {
    member.start = blocksToBytes(segment.startBlock, blockSize);
    member.size = blocksToBytes(segment.numBlocks, blockSize);
}

void putDrive(const FSAAPI_CONTEXT& c, RIR_PARTITION& member, std::uint32_t handle, std::uint32_t kind) {
    SCSI_GetStandardID(c, member.device, handle);
    member.device.kind = kind;
    member.device.byLocation = 0;
}

void emptyMembers(RIR_CONTAINER_INFO_EXTND& info) {
    std::memset(static_cast<void*>(info.members), 0xFF, info.memberCount * sizeof(RIR_PARTITION));
}

// Whether an offline drive consists of hard drives. For a volume that takes a closer look.
bool liesOnDrives(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record, const RaidType& type) {
    cttype classic;
    std::uint32_t classicType;
    if (record.raidType != FW_TYPE_VOLUME || !CT_GetContainer(c, record.containerNum, classic, classicType)) return type.overDrives;
    const std::uint32_t extended = GetExtendedType(c, record.containerNum, classicType, classic);
    return extended == RIR_TYPE_VOLUME || extended == RIR_TYPE_UNKNOWN;
}

// A volume whose members are logical drives is named after theirs; one of RAID 6 has no name of its own here.
std::uint32_t volumeOf(const RirQorIoLogDevInfo& member) {
    const std::uint32_t type = member.record.raidType;
    const RaidType& legs = member.offline() ? classicRaidType(type, NamedIn::offlineRecords) : newerRaidType(type);
    const bool named = legs.volumeOver != RIR_TYPE_UNKNOWN && legs.api != RIR_TYPE_RAID6;
    return named ? legs.volumeOver : std::uint32_t{RIR_TYPE_VOLUME_OF_MIRRORS};
}

void putOfflineMembers(FSAAPI_CONTEXT& c, const RirApiEntryExit& trace, const QORIO_LOGDEV_INFO_S& record, RIR_CONTAINER_INFO_EXTND& info) {
    emptyMembers(info);
    std::vector<QORIO_SEGMENT64_INFO_S> segments;
    mayRefuse([&] { segments = readSegments(c, record); }); // a refusal leaves the members empty
    trace.logToFileV("number of segments:%zu", segments.size());
    const auto config = qorIoConfig(c);
    for (const auto& segment : segments) {
        trace.logToFileV("index:%d  hPhyDev:%x   hLogDev:%x", segment.memberIndex, segment.hPhyDev, segment.hLogDev);
        trace.logToFileV("startBlock:%llu  numBlocks:%llu", static_cast<unsigned long long>(segment.startBlock),
                         static_cast<unsigned long long>(segment.numBlocks));
        if (segment.memberIndex >= info.memberCount) continue;
        RIR_PARTITION& member = info.members[segment.memberIndex];
        if (segment.hPhyDev != none) {
            putDrive(c, member, segment.hPhyDev, 3);
        } else if (segment.hLogDev != none) {
            const RirQorIoLogDevInfo* leg = config ? logDevOfHandle(*config, segment.hLogDev) : nullptr;
            if (leg) info.membersAreDrives = 0;
            if (leg && info.extendedType == RIR_TYPE_VOLUME) info.extendedType = volumeOf(*leg);
            member.device.kind = leg ? leg->record.containerNum : none;
            member.device.byLocation = segment.hLogDev;
            member.device.bus = c.serial();
        }
        putSize(member, segment, record.blockSize);
    }
}

// The two halves of a reconfiguration are drives of their own, and only one has the task. Gives it to the record of the other too, and
// returns the handle of the drive's partner.
std::uint32_t joinMorphHalves(const RirQorIoAdapterConfig& config, const RirQorIoLogDevInfo& device, QORIO_LOGDEV_INFO_S& record) {
    if (!device.topLevel()) return record.hParentLogDev;
    const auto half = std::ranges::find_if(config.logDevs, [&](const auto& other) { return other.reconfigures(record.hLogDev); });
    if (half == config.logDevs.end()) return record.hParentLogDev;
    record.taskType = half->record.taskType;
    record.hMorphSource = half->record.hMorphSource;
    record.hMorphDestination = half->record.hMorphDestination;
    return half->record.hLogDev;
}

void putOnlineMembers(const FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& config, const RirQorIoLogDevInfo& device,
                      RIR_CONTAINER_INFO_EXTND& info) {
    emptyMembers(info);
    for (const RirQorIoSegmentInfo& segment : device.segments) {
        if (segment.record.memberIndex >= info.memberCount) continue;
        RIR_PARTITION& member = info.members[segment.record.memberIndex];
        if (segment.record.hPhyDev == none && segment.record.hLogDev != none) {
            for (const RirQorIoLogDevInfo& leg : config.logDevs) {
                if (leg.topLevel() || leg.record.hLogDev != segment.record.hLogDev) continue;
                if (info.extendedType == RIR_TYPE_VOLUME) info.extendedType = volumeOf(leg);
                member.device.kind = leg.record.containerNum;
                member.device.byLocation = leg.record.uid;
                member.device.bus = c.serial();
            }
            continue;
        }
        if (segment.record.hPhyDev != none) {
            info.membersAreDrives = 1;
            RIR_STORAGE_DEVICE place{.kind = none}; // of a drive that is gone
            if (segment.phyDev >= 0) RirSetDeviceLocation(config.phyDevs[segment.phyDev], place);
            putDrive(c, member, segment.record.hPhyDev, place.kind);
        }
        putSize(member, segment.record, device.record.blockSize);
    }
}

} // namespace

void CT_ConvertCtrInfo(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record, RIR_CONTAINER_INFO_EXTND& info) {
    const RirApiEntryExit trace("CT_ConvertCtrInfo");
    trace.logToFileV("Converting container hLogDev:%x  containerNum:%d", record.hLogDev, record.containerNum);
    const std::uint32_t serial = c.serial();
    convertCommon(c, record, info);
    const RaidType& kind = classicRaidType(record.raidType, NamedIn::offlineRecords);
    info.type = info.extendedType = kind.api;
    info.membersAreDrives = liesOnDrives(c, record, kind);
    info.flags1 = 0;
    info.stateBits = stateBits(c, record, bit(record.flags1, 10));

    const bool morphing = record.taskType == taskMorph;
    const std::uint32_t morphSerial = morphing ? serial : 0;
    info.morphStatus = morphing ? info.isMorphing : info.notMorphing;
    info.morphPartner = morphing ? tag_RIR_CONTAINER{record.containerNum, record.uid, serial} : tag_RIR_CONTAINER{none, 0, 0};
    info.morphSource = {CT_FindCtrNumFromHandle(c, record.hMorphSource), record.hMorphSource, morphSerial};
    info.morphDestination = {CT_FindCtrNumFromHandle(c, record.hMorphDestination), record.hMorphDestination, morphSerial};
    emptyHelperIds(info, morphSerial, morphSerial);
    info.snapshotBase = {CT_FindCtrNumFromHandle(c, record.ssHOriginal), record.ssHOriginal, isSnapshot(info.type) ? serial : 0};
    if (morphing) info.type = RIR_TYPE_MORPH;

    if (info.memberCount != 0) putOfflineMembers(c, trace, record, info);
}

void CT_ConvertOnlineCtrInfo(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& config, const RirQorIoLogDevInfo& device,
                             RIR_CONTAINER_INFO_EXTND& info) {
    const std::uint32_t serial = c.serial();
    QORIO_LOGDEV_INFO_S record = device.record;
    const std::uint32_t partner = joinMorphHalves(config, device, record);

    convertCommon(c, record, info);
    info.type = info.extendedType = CT_ConvertQorIoLogDevType(record.raidType);
    if (record.raidType == QORIO_RAID60_RS) info.type = RIR_TYPE_STRIPE;
    info.membersAreDrives = 0;
    info.flags1 = record.flags1;
    info.stateBits = stateBits(c, record, record.raidType == QORIO_RAID6_RS || record.raidType == QORIO_RAID60_RS);
    emptyHelperIds(info, 0, record.taskType == taskMorph ? serial : 0);
    info.snapshotBase = {CT_FindCtrNumFromHandle(c, record.ssHOriginal), record.ssHOriginal,
                         record.ssFlags != 0 || record.ssHOriginal != 0 ? serial : 0};

    info.morphStatus = info.notMorphing;
    info.morphPartner = info.morphSource = info.morphDestination = {none, 0, 0};
    if (record.taskType == taskMorph) {
        const std::uint32_t self = record.hLogDev;
        const auto idOf = [&](std::uint32_t handle) { return tag_RIR_CONTAINER{CT_FindCtrNumFromHandle(c, handle), handle, serial}; };
        info.morphStatus = device.topLevel() ? info.isMorphing : info.notMorphing;
        if (record.hMorphDestination == self) info.morphStatus = info.isDestination;
        if (record.hMorphSource == self) info.morphStatus = info.isSource;
        info.morphPartner = info.morphStatus == info.isMorphing ? tag_RIR_CONTAINER{record.containerNum, self, serial} : idOf(partner);
        info.morphSource = idOf(record.hMorphSource);
        info.morphDestination = idOf(record.hMorphDestination);
        info.extendedType = info.type;
        info.type = RIR_TYPE_MORPH;
    }

    putOnlineMembers(c, config, device, info);
}

void CT_MoveCreationInfo(const Partition& partition, RIR_CONTAINER_INFO_HEAD& info) {
    info.creationSerial[0] = partition.creation.serial[0];
    info.creationSerial[1] = partition.creation.serial[1];
    putCreationDate(info, partition.creation.date, partition.creation.year);
    info.creationMethod = partition.creation.method;
    info.creationBuild = partition.creation.build;
}
