// What speaks against taking, changing or erasing something, by the last snapshot and the host; each throws it. For the uses of a physical
// drive and its tasks the controller API asks the controller once more, right before a command (inuse.h there).
#include <algorithm>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/os/faos.h"

void QorAdapter::needsRead(Unread what) const {
    if (const Ret read = getReadResult(what); read.getReturn() != retSuccess) throw read;
}

void QorAdapter::needsAllLogicalDrives() const { needsRead(Unread::logicalDrives); }

void QorAdapter::needsAll() const {
    needsAllLogicalDrives();
    if (readResult.getReturn() != retSuccess) throw readResult;
}

void QorAdapter::needsNoPreserved() const {
    if (ddrCacheState == ddrCachePreserved) refused("cached data of logical drives that are away", RIR_STS_CACHE_PRESERVED);
    needsRead(Unread::preserved);
}

void QorAdapter::needsCleanTessel() const {
    const RIR_STATUS status = RirHasDirtyData(getAdapterHandle());
    const bool cachesNoWrites = status == RIR_STS_NOT_SUPPORTED;
    if (status != RIR_STS_TESSEL_CLEAN && !cachesNoWrites) throw apiResult("RirHasDirtyData()", status);
}

void QorAdapter::needsIdleTessel(const LogicalDrive& cache) const {
    needsAllLogicalDrives();
    const auto writes = [](const LogicalDrive* drive) {
        return !drive->getIsTessel() && drive->getTesselWriteCachePreferredSetting() == tesselWriteCacheEnabled;
    };
    if (std::ranges::any_of(logicalDrives, writes)) refused("SSD write caching is on", RIR_STS_TESSEL_DIRTY);
    if (!cache.hasFailed() || cache.canBeForcedOnline()) needsCleanTessel();
}

void QorAdapter::needsUnmounted(const LogicalDrive& drive) const {
    const bool isMounted = drive.isMounted() || faos_ContainerIsMounted(drive.getDriveLetter()); // perhaps since the snapshot
    if (isMounted && !drive.hasFailed()) refused("logical drive in use by the host", RIR_STS_CONTAINER_OPEN);
}

void QorAdapter::needsAllWholes() const {
    const bool showsAll = getLogicalDriveLimit() > info.highestContainerNumber;
    if (showsAll && (lacksDrives() || hasOldRecords)) needsAllLogicalDrives();
}

void QorAdapter::needsWhole(const LogicalDrive& drive) const {
    // The host may see the parts of others, too. Their data would go.
    needsAllWholes();
    const QorLogicalDriveInfo* const record = getLogicalInfoByContainerNum(drive.getLogicalDriveID());
    const bool isPart = isHidden(drive) || drive.getParent() != this || (record && (record->isOldForm() || record->isNewForm()));
    if (isPart) refused("part of another logical drive", RIR_STS_PART_OF_MORPH);
}

void QorAdapter::needsErasable(const LogicalDrive& drive) const {
    needsWhole(drive);
    needsUnmounted(drive);
    const bool mayReconfigure = drive.isReconfiguring() || (drive.stateUnread && drive.getTaskInProgress());
    if (mayReconfigure) refused("logical drive that is reconfiguring", RIR_STS_TASK_RUNNING);
    if (drive.getIsTessel()) needsIdleTessel(drive);
}

void QorAdapter::needsChangeable(const LogicalDrive& drive) const {
    needsAllLogicalDrives();
    needsNoPreserved();
    if (drive.getIsTessel()) return needsIdleTessel(drive);
    if (std::ranges::none_of(logicalDrives, &LogicalDrive::getIsTessel)) return;
    if (drive.getTesselSetting() == tesselOn || drive.getTesselWriteCacheSetting() == tesselOn)
        refused("logical drive with SSD caching", RIR_STS_TESSEL_DIRTY);
    needsCleanTessel();
}

// In HBA mode and on an HBA connector all drives are the host's, and nothing is prepared for the controller. A spare may protect further
// logical drives, but is no place for their data.
void QorAdapter::needsTakeable(const HardDrive& drive, Fate fate) const {
    const bool serves = fate == Fate::member || fate == Fate::spare, inHbaMode = functionalMode == modeHBA;
    needsRead(Unread::mode);
    if (serves) needsRead(Unread::spares);
    const struct {
        const char* drive;
        bool isRefused;
    } kinds[] = {
        {"drive on an HBA connector", drive.getState() == driveRawVantix},
        {"drive on a connector that changes its mode", serves && drive.isDriveInTransistMode()},
        {"drive of the host", drive.isHostsOwn() && (serves || (fate == Fate::prepared && inHbaMode))},
        {"spare as a member", fate == Fate::member && drive.getSpareType() != spareNone},
        {"drive of the SSD cache as a member", fate == Fate::member && getFeature(featTesselSupport) && drive.IsTesselAssigned()},
    };
    for (const auto& kind : kinds)
        if (kind.isRefused) refused(kind.drive, RIR_STS_DEVICE_CONFIGURED);
}
