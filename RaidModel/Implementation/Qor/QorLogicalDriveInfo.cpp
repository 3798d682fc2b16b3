// Keeps a copy of the controller's container record and writes it.
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"

#include <algorithm>
#include <cstring>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/Attributes.h"

// Holds a copy of a container record and of its two sets of cache parameters, and lists them as
// attributes. The constructor fills it through setRirInfo(), which can be called again later to
// renew just some of the parts. Both setRirInfo() and setLogicalDrive() end in
// UpdateLogicalDrive(), so a change of the record and a change of the link each reach the logical
// drive. There is no record until a container info has been passed in: describe() and
// hasComponent() allow for that, while GetTaskPriority() and setOriginalMorphInfo() need it.
QorLogicalDriveInfo::QorLogicalDriveInfo(const RIR_CONTAINER_INFO_EXTND* info, const tag_RIR_CONTAINER_PARAMS* cacheParams,
                                         const tag_RIR_CONTAINER_PARAMS* cacheMode) {
    setRirInfo(info, cacheParams, cacheMode);
}

// The copy gets a container record of its own but points to the same logical drive. The claims are
// not taken over, so it starts unclaimed.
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
        // The size of everything before the members. This holds only as long as the member array
        // is the last part of the record.
        constexpr std::size_t head = sizeof *info - sizeof info->members;
        const std::uint32_t count = std::min(info->memberCount, std::uint32_t{mostMembers});
        if (!record) record = std::make_unique<RIR_CONTAINER_INFO_EXTND>();
        // For three members this copies the head and three partitions. When a record is reused,
        // entries behind the count keep their old content, so nothing may read past memberCount.
        std::memcpy(static_cast<void*>(record.get()), info, head + count * sizeof(RIR_PARTITION)); // no more than a caller's buffer holds
        // The head just copied brought the sender's count along. The limited one has to replace
        // it, or loops over the members could run past the array.
        record->memberCount = count;
    }
    UpdateLogicalDrive();
}

void QorLogicalDriveInfo::setLogicalDrive(QorBasicLogicalDrive* drive) {
    logicalDrive = drive;
    UpdateLogicalDrive();
}

// Takes over just the links between the containers of a reconfiguration and the task flag;
// members, type and sizes stay. Both records must be there, and the logical drive is not updated.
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
    // The number is a delay, so a larger one means a lower priority: 80 and above is low, 30 to 79
    // medium, 0 to 29 high.
    return record->taskPriority > 79 ? priorityLow : record->taskPriority > 29 ? priorityMedium : priorityHigh;
}

void QorLogicalDriveInfo::describe(Attributes& visit) const {
    if (!record) return;
    const RIR_CONTAINER_INFO_EXTND& info = *record;
    // The second character is zero, which makes this a string; without a drive letter it is empty.
    const char letter[2] = {static_cast<char>(info.driveLetter)};
    visit("rirUID", info.id.uid, Full);
    visit("rirContainerNum", info.id.number, Full);
    visit("rirContainerType", int(info.type), Full);
    visit("rirExtendedContainerType", int(info.extendedType), Full);
    visit("rirMirrorStatus", int(info.mirrorState), Full);
    visit("rirContainerUsage", int(info.usage), Full);
    visit("rirNotConfigured", bool(info.notConfigured), Full);
    visit("rirReadOnly", bool(info.readOnly), Full);
    visit("rirLocked", bool(info.locked), Full);
    // The drive letter goes first, then the device file, and "none" stands where the record has
    // neither.
    visit("rirDriveLetter", *letter ? letter : *info.deviceFile ? info.deviceFile : "none", Full);
    visit("rirDiskNumber", int(info.diskNumber), Full);
    visit("rirContainerDelay", info.taskPriority, Full);
    visit("rirCreationSerialNumber0", info.creationSerial[0], Full);
    visit("rirCreationSerialNumber1", info.creationSerial[1], Full);
    visit("rirCreationMonth", info.creationMonth, Full);
    visit("rirCreationDay", info.creationDay, Full);
    visit("rirCreationYear", info.creationYear, Full);
    visit("rirCreationHour", info.creationHour, Full);
    visit("rirCreationMinute", info.creationMinute, Full);
    visit("rirCreationSecond", info.creationSecond, Full);
    visit("rirCreationMethod", info.creationMethod, Full);
    visit("rirChunkSize", info.stripeSize, Full);
    visit("rirMorphStatus", int(info.morphStatus), Full);
    visit("rirSpecialFlagMask", info.flags1, Full);
    visit("rirSlaveHalfOfMirror", bool(info.slaveHalfOfMirror), Full);
    visit("rirTaskInProgress", bool(info.taskRunning), Full);
    visit("rirCreationBuildNumber", info.creationBuild, Full);
    visit("rirRaid5IsNotRedundant", bool(info.notRedundant), Full);
    visit("rirUsedAsBootContainer", bool(info.usedAsBoot), Full);
    visit("rirFileSysCanBeExpanded", bool(info.expandableFileSystem), Full);
    visit("rirPartitionNotTakeUpFullDisk", bool(info.partOfDisk), Full);
    visit("rirRaid5InitiallyRedundant", bool(info.initiallyRedundant), Full);
    visit("rirOrphanMorph", bool(info.orphanMorph), Full);
    visit("rirUsedAsSystemContainer", bool(info.usedAsSystem), Full);
    visit("rirContainerIsQuickInit", bool(info.quickInit), Full);
    visit("rirContainerIsSkipInit", bool(info.skipInit), Full);
    visit("rirContainerIsUnconfig", bool(info.unconfigured), Full);
    visit("rirContainerFlags", info.stateBits, Full);
    visit("rirBadStripeCount", info.badUnitCount, Full);
    visit("rirNumberOfElements", info.memberCount, Full);
    // A record that no logical drive is linked to has no capability. That also guards the next
    // uses of the pointer, which are reached only after this returned true.
    const auto has = [&](FeatureEnum capability) { return logicalDrive && logicalDrive->getQorAdapter()->getFeature(capability); };
    if (has(featCopyBack)) visit("copybackInProgress", info.has(info.copyingBack), Full);
    const bool compacts = has(featRaid5EE) && logicalDrive->getRaidLevel() == raidLevel5EE;
    // This attribute is listed for every record, with kUnset where it does not apply, whereas
    // copybackInProgress is left out entirely without the feature.
    visit("Raid5EEState", int(compacts ? logicalDrive->getRaid5EEState() : static_cast<std::int32_t>(kUnset)), Full);
    visit("rirReadCacheFlags", cacheParameters.read, Full);
    visit("rirWriteCacheFlags", cacheParameters.write, Full);
}
