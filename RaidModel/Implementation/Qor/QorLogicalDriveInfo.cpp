// Keeps a copy of the controller's container record and writes it.
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"

#include <algorithm>
#include <cstring>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "storlib/util/Writer.h"

QorLogicalDriveInfo::QorLogicalDriveInfo(const RIR_CONTAINER_INFO_EXTND* info, const tag_RIR_CONTAINER_PARAMS* cacheParams,
                                         const tag_RIR_CONTAINER_PARAMS* cacheMode) {
    setRirInfo(info, cacheParams, cacheMode);
}

QorLogicalDriveInfo::QorLogicalDriveInfo(const QorLogicalDriveInfo& other)
    : logicalDrive(other.logicalDrive),
      cacheParameters(other.cacheParameters),
      cacheModes(other.cacheModes),
      record(other.record ? std::make_unique<RIR_CONTAINER_INFO_EXTND>(*other.record) : nullptr) {}

QorLogicalDriveInfo::~QorLogicalDriveInfo() = default;

void QorLogicalDriveInfo::setRirInfo(const RIR_CONTAINER_INFO_EXTND* info, const tag_RIR_CONTAINER_PARAMS* cacheParams,
                                     const tag_RIR_CONTAINER_PARAMS* cacheMode) {
    if (cacheParams) cacheParameters = *cacheParams;
    if (cacheMode) cacheModes = *cacheMode;
    if (info) {
        constexpr std::size_t head = sizeof *info - sizeof info->members;
        const std::uint32_t count = std::min(info->memberCount, std::uint32_t{mostMembers});
        if (!record) record = std::make_unique<RIR_CONTAINER_INFO_EXTND>();
        std::memcpy(static_cast<void*>(record.get()), info, head + count * sizeof(RIR_PARTITION)); // no more than a caller's buffer holds
        record->memberCount = count;
    }
    UpdateLogicalDrive();
}

void QorLogicalDriveInfo::setLogicalDrive(QorBasicLogicalDrive* drive) {
    logicalDrive = drive;
    UpdateLogicalDrive();
}

void QorLogicalDriveInfo::setOriginalMorphInfo(const RIR_CONTAINER_INFO_EXTND* from) {
    record->morphPartner = from->morphPartner;
    record->morphSource = from->morphSource;
    record->morphDestination = from->morphDestination;
    record->taskRunning = from->taskRunning;
}

bool QorLogicalDriveInfo::hasComponent(std::uint32_t containerNumber) const {
    if (!record) return false;
    return std::any_of(record->members, record->members + record->memberCount,
                       [&](const RIR_PARTITION& member) { return member.container().number == containerNumber; });
}

EnumPriorityLevel QorLogicalDriveInfo::GetTaskPriority() const {
    return record->taskPriority > 79 ? priorityLow : record->taskPriority > 29 ? priorityMedium : priorityHigh;
}

void QorLogicalDriveInfo::writeTo(Writer* writer) const {
    if (!record) return;
    const RIR_CONTAINER_INFO_EXTND& info = *record;
    const char letter[2] = {static_cast<char>(info.driveLetter)};
    writer->writeUInt("rirUID", info.id.uid);
    writer->writeUInt("rirContainerNum", info.id.number);
    writer->writeInt("rirContainerType", info.type);
    writer->writeInt("rirExtendedContainerType", info.extendedType);
    writer->writeInt("rirMirrorStatus", info.mirrorState);
    writer->writeInt("rirContainerUsage", info.usage);
    writer->writeBool("rirNotConfigured", info.notConfigured);
    writer->writeBool("rirReadOnly", info.readOnly);
    writer->writeBool("rirLocked", info.locked);
    writer->writeString("rirDriveLetter", *letter ? letter : *info.deviceFile ? info.deviceFile : "none");
    writer->writeInt("rirDiskNumber", info.diskNumber);
    writer->writeUInt("rirContainerDelay", info.taskPriority);
    writer->writeUInt("rirCreationSerialNumber0", info.creationSerial[0]);
    writer->writeUInt("rirCreationSerialNumber1", info.creationSerial[1]);
    writer->writeUInt("rirCreationMonth", info.creationMonth);
    writer->writeUInt("rirCreationDay", info.creationDay);
    writer->writeUInt("rirCreationYear", info.creationYear);
    writer->writeUInt("rirCreationHour", info.creationHour);
    writer->writeUInt("rirCreationMinute", info.creationMinute);
    writer->writeUInt("rirCreationSecond", info.creationSecond);
    writer->writeUInt("rirCreationMethod", info.creationMethod);
    writer->writeUInt("rirChunkSize", info.stripeSize);
    writer->writeInt("rirMorphStatus", info.morphStatus);
    writer->writeUInt("rirSpecialFlagMask", info.flags1);
    writer->writeBool("rirSlaveHalfOfMirror", info.slaveHalfOfMirror);
    writer->writeBool("rirTaskInProgress", info.taskRunning);
    writer->writeUInt("rirCreationBuildNumber", info.creationBuild);
    writer->writeBool("rirRaid5IsNotRedundant", info.notRedundant);
    writer->writeBool("rirUsedAsBootContainer", info.usedAsBoot);
    writer->writeBool("rirFileSysCanBeExpanded", info.expandableFileSystem);
    writer->writeBool("rirPartitionNotTakeUpFullDisk", info.partOfDisk);
    writer->writeBool("rirRaid5InitiallyRedundant", info.initiallyRedundant);
    writer->writeBool("rirOrphanMorph", info.orphanMorph);
    writer->writeBool("rirUsedAsSystemContainer", info.usedAsSystem);
    writer->writeBool("rirContainerIsQuickInit", info.quickInit);
    writer->writeBool("rirContainerIsSkipInit", info.skipInit);
    writer->writeBool("rirContainerIsUnconfig", info.unconfigured);
    writer->writeUInt("rirContainerFlags", info.stateBits);
    writer->writeUInt("rirBadStripeCount", info.badUnitCount);
    writer->writeUInt("rirNumberOfElements", info.memberCount);
    const auto has = [&](FeatureEnum capability) { return logicalDrive && logicalDrive->getQorAdapter()->getFeature(capability); };
    if (has(featCopyBack)) writer->writeBool("copybackInProgress", info.stateBits & copyingBack);
    const bool compacts = has(featRaid5EE) && logicalDrive->getRaidLevel() == raidLevel5EE;
    writer->writeInt("Raid5EEState", compacts ? logicalDrive->getRaid5EEState() : static_cast<std::int32_t>(kUnset));
    writer->writeUInt("rirReadCacheFlags", cacheParameters.read);
    writer->writeUInt("rirWriteCacheFlags", cacheParameters.write);
}
