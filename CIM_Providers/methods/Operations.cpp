// What may not be touched, and the operations that are more than one call in a method.
#include "CIM_Providers/methods/Operations.h"

#include "CIM_Providers/methods/Call.h"
#include "RaidModel/Interface/LogicalDrive.h"

void refuseControllersOwn(const _vdiskIdf& id) {
    const auto* drive = objectAt<LogicalDrive>(id);
    if (drive && drive->getAdapter()->isHidden(*drive)) refuse(FSAIF_IN_USE, "[OXUIF] Logical drive %u belongs to another one", id.drive);
}

AddrCollection addressesOf(const PdiskList& disks, std::uint32_t controller) {
    AddrCollection addresses;
    for (const _pdiskIdf& disk : disks) {
        if (disk.controller != controller) throw FSAIF_INVALID_PARAM;
        addresses.addAddr(addressOf(disk));
    }
    return addresses;
}

void refuseInUse(const _vdiskIdf& id, bool failedIsFree) {
    const auto* drive = objectAt<LogicalDrive>(id);
    if (!drive || (failedIsFree && drive->hasFailed())) return;
    if (drive->isMounted()) throw FSAIF_IN_USE;
    if (drive->getHasPartition() == partitionYes) throw FSAIF_HAS_PARTITION;
}

_FSAIF_Return fsaifDeleteLogicalDrive(const _vdiskIdf& drive, Ret& result) {
    return change(__func__, result, drive, [&](const CurrentController&) {
        refuseInUse(drive, true);
        return library().deleteLogicalDrive(addressOf(drive));
    });
}

// ---- Nothing in the provider calls these ----

_FSAIF_Return fsaifScanForDrives(std::uint16_t controller, bool asynchronous, Ret& result) {
    const auto rescan = asynchronous ? &StorLibPlugin::asyncRescan : &StorLibPlugin::syncRescan;
    return callLibrary(__func__, result, [&] { return (library().*rescan)(Addr(controller)); });
}
_FSAIF_Return fsaifADSetPhysicalDriveCache(std::uint16_t controller, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas, Ret& result) {
    return change(__func__, result, controller, &StorLibPlugin::setControllerPhysicalDriveCache, sata, sas);
}
_FSAIF_Return FsaifTestAllSpares(std::uint16_t controller, Ret& result) {
    return change(__func__, result, controller, &StorLibPlugin::testAllSpares);
}
_FSAIF_Return FsaifStartBatteryCalibration(std::uint16_t controller, Ret& result) {
    return change(__func__, result, controller, &StorLibPlugin::startBatteryCalibration);
}
_FSAIF_Return FsaifGetControllerLog(std::uint16_t controller, EnumLogTypeRequest type, char* buffer, std::uint32_t& size, Ret& result) {
    return callLibrary(__func__, result, [&] { return library().getControllerLog(Addr(controller), type, buffer, size, false, 0); });
}
_FSAIF_Return fsaifChangeDiskState(const _pdiskIdf& disk, EnumPhysicalDeviceState state, Ret& result) {
    return change(__func__, result, disk, &StorLibPlugin::setDeviceState, state);
}
_FSAIF_Return fsaifInitializeHardDriveSet(const PdiskList& disks, bool all, Ret& result) {
    if (disks.empty()) return FSAIF_INVALID_PARAM;
    return changeAll(__func__, result, disks[0].controller, disks, &StorLibPlugin::initializeHardDriveSet, all);
}
_FSAIF_Return fsaifSetLDStripeSize(const _vdiskIdf& drive, EnumStripeSize size, Ret& result) {
    return change(__func__, result, drive, &StorLibPlugin::setStripeSize, size);
}
_FSAIF_Return fsaifCreateSnapShot(const _vdiskIdf&, const _vdiskIdf&, bool, Ret&) { return FSAIF_NOT_SUPPORTED; }
_FSAIF_Return fsaifRemoveSnapShot(const _vdiskIdf&, Ret&) { return FSAIF_NOT_SUPPORTED; }
