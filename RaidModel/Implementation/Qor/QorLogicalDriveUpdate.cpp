// Carries a container record over into its logical drive, and adds what only the host knows: partitions and mount point.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <optional>
#include <string>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/os/faos.h"
#include "storlib/os/rir_base.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/HostPath.h"
#include "storlib/util/Progress.h"
#include "storlib/util/Readable.h"
#include "storlib/util/StorDebug.h"

namespace {

using Info = RIR_CONTAINER_INFO_EXTND;
using Sectors = std::array<std::uint8_t, 2 * largeBlock + 128 * 128>; // boot record, GPT header and 128 entries of 128 bytes

bool hasTwoLevels(const Info& info) { return info.extendedType == RIR_TYPE_RAID50 || info.extendedType == RIR_TYPE_RAID60; }

// The header is the disk's second block, and the entries begin with the third.
EnumLogicalDriveHasPartition partitionsInGpt(const Sectors& data) {
    constexpr std::size_t guidSize = 16;
    const auto hasHeaderAt = [&](std::size_t at) { return std::memcmp(&data[at], "EFI PART", 8) == 0; };
    const std::size_t headerAt = hasHeaderAt(smallBlock) ? smallBlock : largeBlock, entriesAt = 2 * headerAt;
    constexpr std::uint32_t knownRevision = 0x00010000;
    using Guid = std::array<std::uint8_t, guidSize>;
    constexpr Guid unused{}, reserved{0x16, 0xE3, 0xC9, 0xE3, 0x5C, 0x0B, 0xB8, 0x4D, 0x81, 0x7D, 0xF9, 0x2D, 0xF0, 0x02, 0x15, 0xAE};
    const auto word = [&](std::size_t at) { return take<std::uint32_t>(data, headerAt + at); };
    if (!hasHeaderAt(headerAt) || word(8) != knownRevision) return partitionUnknown;
    const std::uint64_t count = word(80), size = word(84);
    if (size < guidSize || count > (data.size() - entriesAt) / size) return partitionUnknown;
    for (std::size_t i = 0; i < count; ++i) {
        const auto type = take<Guid>(data, entriesAt + i * size);
        if (type != unused && type != reserved) return partitionYes;
    }
    return partitionNo;
}

EnumLogicalDriveHasPartition partitionsIn(const Sectors& data) {
    constexpr std::uint8_t protective = 0xEE;
    if (data[510] != 0x55 || data[511] != 0xAA) return partitionNo;
    const std::array types{data[450], data[466], data[482], data[498]};
    if (std::ranges::count(types, protective)) return partitionsInGpt(data);
    return std::ranges::any_of(types, [](std::uint8_t type) { return type != 0; }) ? partitionYes : partitionNo;
}

// A device that is there but cannot be read may well hold partitions.
EnumLogicalDriveHasPartition partitionsOn(const std::string& device) {
    if (device.empty()) return partitionNo;
    const int file = open(hostPath(device).c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return errno == ENOENT ? partitionNo : partitionUnknown;
    Sectors data{};
    const ssize_t count = read(file, data.data(), data.size());
    close(file);
    return count > 0 ? partitionsIn(data) : partitionUnknown;
}

std::string mountPointOf(const Info& info, const std::optional<std::string>& table) {
    const std::string point = table ? faux_MountPoint(info.deviceFile, *table) : "";
    if (!point.empty()) return point;
    if (info.usage == RIR_CU_UX_OPEN) return LogicalDrive::openOnHost;
    return !table ? "unknown" : *info.deviceFile ? "none" : "empty";
}

EnumStripeSize stripeSizeOf(const Info& info, const std::vector<QorLogicalDriveInfo*>& members) {
    const Info* source = &info;
    if (!members.empty()) {
        const Info* first = members.front()->getContainerInfo();
        if (info.type == RIR_TYPE_STRIPE && hasTwoLevels(info)) source = first;
        if (isSnapshot(info.type)) source = hasTwoLevels(*first) && members.size() > 1 ? members[1]->getContainerInfo() : first;
    }
    const std::uint32_t size = source->stripeSize / 1024;
    const bool usual = size >= 2 && size <= 1024 && (size & (size - 1)) == 0;
    return usual ? EnumStripeSize(size) : stripeSizeDefault;
}

// A volume shows its member's name and time of creation.
void adoptMember(Info& volume, const Info& member) {
    std::copy(std::begin(member.name), std::end(member.name), volume.name);
    volume.creationMonth = member.creationMonth;
    volume.creationDay = member.creationDay;
    volume.creationYear = member.creationYear;
    volume.creationHour = member.creationHour;
    volume.creationMinute = member.creationMinute;
    volume.creationSecond = member.creationSecond;
    volume.stateBits |= member.stateBits;
}

enum PowerFlags : std::uint32_t { isManaged = 0x1, stateIsValid = 0x2 };

void setPower(const Info& info, LogicalDrive& drive) {
    drive.pmEnabled = info.power.flags & isManaged;
    drive.pmStandbyTimer = info.power.standbyTimer;
    drive.pmOffTimer = info.power.offTimer;
    drive.pmVerifyTimer = info.power.verifyTimer;
    if (info.power.flags & stateIsValid) drive.setPMState(EnumLogicalDevicePMState(info.power.state));
}

bool savesPower(const Info& info, const LogicalDrive& drive) {
    const std::uint32_t state = info.power.state;
    if (info.power.flags & stateIsValid) return state != 0 && state != pmActive && state != pmStayAwake;
    return std::ranges::any_of(drive.hardDrives, [](const HardDrive* member) { return member->getPMState() > driveFullSpeed; });
}

void setHostView(const Info& info, const QorAdapter& adapter, LogicalDrive& drive) {
    constexpr std::uint32_t highestOnHost = 63;
    const bool asleep = savesPower(info, drive);
    if (info.has(info.partitionsKnown))
        drive.setHasPartitionProperty(info.has(info.partitioned)         ? partitionYes
                                      : info.has(info.partitionsUnclear) ? partitionUnknown
                                                                         : partitionNo);
    else if (info.usage == RIR_CU_NOT_AVAILABLE || asleep || info.id.number > highestOnHost)
        drive.setHasPartitionProperty(partitionUnknown);
    else
        drive.setHasPartitionProperty(partitionsOn(info.deviceFile));

    if (info.usage == RIR_CU_UX_VALID || info.usage == RIR_CU_UX_OPEN)
        drive.unixMountPoint = mountPointOf(info, adapter.getMountTable()).c_str();
    const char letter[2] = {static_cast<char>(info.driveLetter)};
    drive.driveLetter = *letter ? letter : *info.deviceFile ? info.deviceFile : "none";
}

void setCaches(const tag_RIR_CONTAINER_PARAMS& settings, const tag_RIR_CONTAINER_PARAMS& mode, const Adapter& adapter,
               LogicalDrive& drive) {
    if (!adapter.getFeature(featCacheSupport)) {
        drive.readCacheSetting = drive.writeCacheSetting = drive.writeCacheMode = cacheNotSupported;
        return;
    }
    drive.readCacheSetting = settings.read ? cacheOn : cacheOff;
    drive.writeCacheSetting = settings.write & settings.whenProtected ? cacheOnWhenProtected
                              : settings.write & settings.writeBack   ? cacheOn
                                                                      : cacheOff;
    const std::int32_t battery = adapter.getBatStatus();
    const bool noBattery = (battery >= batteryNotRead && battery <= batteryNotInstalled) || battery == batteryFailed;
    const bool writesBack =
        mode.write & mode.whenProtected ? !(mode.write & mode.unprotected) && !noBattery : (mode.write & mode.writeBack) != 0;
    drive.writeCacheMode = writesBack ? cacheOn : cacheOff;
}

void setSsdCache(const Info& info, const Adapter& adapter, LogicalDrive& drive) {
    const auto setting = [](std::uint32_t flag) { return flag ? tesselOn : tesselOff; };
    bool reads = adapter.getFeature(featTesselSupport), writes = adapter.getFeature(featTesselWriteCacheSupport);
    if (info.tessel.isCacheItself) {
        drive.isTessel = true;
        reads = writes = false;
        drive.tesselWriteCacheSetting = setting(info.tessel.writeActive);
        drive.tesselWCProtected = setting(info.tessel.writeProtected);
        drive.tesselWCNoBattery = setting(info.tessel.noBattery);
        drive.tesselWCNonRedundant = setting(info.tessel.notRedundant);
    } else if (adapter.getFeature(featTessel3Supported)) {
        reads = writes = true;
        drive.tesselWCNoBattery = drive.tesselWCNonRedundant = tesselNotReported;
    }
    drive.tesselPreferredSetting = EnumTesselPreferredSetting(reads ? setting(info.tessel.readPreferred) : tesselOff);
    drive.tesselSetting = reads ? setting(info.tessel.readActive) : tesselOff;
    drive.tesselWriteCachePreferredSetting = EnumTesselWriteCachePreferredSetting(writes ? setting(info.tessel.writePreferred) : tesselOff);
    if (!writes) {
        drive.tesselWriteCachePolicySetting = tesselPolicyUnset;
        return;
    }
    drive.tesselWriteCacheSetting = setting(info.tessel.writeActive);
    drive.tesselWCProtected = setting(info.tessel.writeProtected);
    const std::uint32_t policy = info.tesselPolicy & 0xFF;
    if (policy <= tesselPolicyWriteBackWithWriteThrough) drive.tesselWriteCachePolicySetting = EnumTesselWriteCachePolicySetting(policy);
}

void refineState(const Info& info, LogicalDrive& drive) {
    if (info.notRedundant) {
        const bool moves = info.has(info.expanding) || info.has(info.copyingBack);
        const EnumLogicalDeviceState state = drive.getState();
        const bool suboptimal = state >= logicalSuboptimal && state <= logicalSuboptimalSystemTask;
        if (info.initiallyRedundant && !moves && !suboptimal)
            drive.mergeStateProperty(logicalDegraded);
        else
            drive.setSubState(subStateImpacted);
    }
    if (info.unconfigured) drive.mergeStateProperty(logicalFailed);
    if (info.quickInit)
        drive.setSubState(subStateQuickInitialized);
    else if (info.has(info.impacted))
        drive.setSubState(subStateImpacted);
}

void showTask(const Info& container, QorBasicLogicalDrive& drive) {
    Progress progress;
    if (const Ret asked = drive.getProgress(progress); asked.getReturn() != retSuccess) {
        drive.stateUnread = true; // it may be reconfiguring
        drive.getQorAdapter()->ask("RirGetTaskList()", rirStatus(asked.getAPIReturn()), {RIR_STS_CONTAINER_NOT_FOUND},
                                   QorAdapter::Unread::logicalDrives);
        return;
    }
    switch (progress.getType()) {
        case taskClear:
            drive.mergeStateProperty(logicalFailed);
            drive.setSubState(subStateClearing);
            break;
        case taskRebuild:
            if (container.type != RIR_TYPE_RAID6) drive.mergeStateProperty(logicalDegradedRebuilding);
            drive.setSubState(subStateImpacted);
            break;
        case taskReconfiguration:
            drive.mergeStateProperty(logicalReconfiguring);
            break;
        case taskFlush:
            drive.mergeStateProperty(logicalFlushing);
            break;
        default:
            break;
    }
}

} // namespace

void QorLogicalDriveInfo::UpdateLogicalDrive() {
    const StorDebugTracer trace(storLibQor, 0x20, "QorLogicalDriveInfo::UpdateLogicalDrive()");
    if (!logicalDrive || !record) return;
    QorBasicLogicalDrive& drive = *logicalDrive;
    Info& info = *record;
    using enum Info::StateBit;
    const auto has = [own = info.stateBits](Info::StateBit bit) { return (own & bit) != 0; }; // before it adopts those of a member
    std::vector<QorLogicalDriveInfo*> members;
    drive.getSecondLevelVectorInfo(members);
    if (!members.empty() && isSnapshot(info.type)) adoptMember(info, *members.front()->record);

    std::string name(info.name, sizeof info.name);
    name.erase(name.find_last_not_of(' ') + 1);
    drive.setLogicalName(readable(name.c_str()).c_str());
    drive.createDate = {1, info.creationMonth, info.creationDay, info.creationYear};
    drive.createTime = {1, info.creationHour, info.creationMinute, info.creationSecond, 0};
    drive.uniqueID = info.id.uid;
    drive.osDiskNumber = static_cast<std::int32_t>(info.diskNumber);
    drive.taskPriority = GetTaskPriority();
    drive.taskInProgress = info.taskRunning != 0;
    drive.bootDrive = info.usedAsBoot != 0;
    drive.blockSize = info.blockSize;
    drive.stripeSize = stripeSizeOf(info, members);
    drive.forcedOnline = has(forcedOnline);
    drive.createdWithNoBuild = has(createdWithNoBuild);
    drive.createdWithNoInit = has(createdWithNoInit);
    drive.forceOnlineFlags = info.forceOnlineFlags;
    if (drive.raidLevel == raidLevel5EE)
        drive.raid5EEState = has(compacted)    ? raid5EECompacted
                             : has(compacting) ? raid5EECompacting
                             : has(expanding)  ? raid5EEExpanding
                                               : raid5EEExpanded;

    setPower(info, drive);
    setHostView(info, *drive.getQorAdapter(), drive);
    setCaches(cacheParameters, cacheModes, *drive.getQorAdapter(), drive);
    setSsdCache(info, *drive.getQorAdapter(), drive);
    refineState(info, drive);
    if (info.taskRunning) showTask(members.empty() ? info : *members.front()->record, drive);
}
