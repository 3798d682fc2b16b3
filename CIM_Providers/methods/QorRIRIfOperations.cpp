// The functions behind the methods: each is one call of the storage library under its own name.
#include "CIM_Providers/methods/QorRIRIfOperations.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/methods/CurrentController.h"
#include "CIM_Providers/os/Wyx.h"
#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/LogicalDrive.h"

namespace {

AddrCollection addressesOf(const PdiskList& disks) {
    AddrCollection addresses;
    for (const _pdiskIdf& disk : disks) addresses.addAddr(addressOf(disk));
    return addresses;
}

// An operation acts on the drives of one controller, whatever their addresses say.
void sameController(const PdiskList& disks, std::uint32_t controller) {
    for (const _pdiskIdf& disk : disks)
        if (disk.controller != controller) throw FSAIF_INVALID_PARAM;
}

// Calls an operation with a controller and a set of its drives.
template <class Operation>
_FSAIF_Return callForSet(const char* name, const PdiskList& disks, Ret& result, Operation operation) {
    return callLibrary(name, result, [&](StorLibPlugin& lib) {
        if (disks.empty()) {
            WyxLogMsg(2, "[OXUIF] Pdisk list empty!");
            throw FSAIF_INVALID_PARAM;
        }
        sameController(disks, disks[0].controller);
        AddrCollection addresses = addressesOf(disks);
        return operation(lib, Addr(disks[0].controller), addresses);
    });
}

// Calls an operation that would do harm to another drive than the one that the client means.
template <class Identifier, class Call>
_FSAIF_Return callForSame(const char* name, const Identifier& target, Ret& result, Call call) {
    return callLibrary(name, result, [&](StorLibPlugin& lib) {
        const CurrentController current(target);
        return call(lib);
    });
}

// Initialising and uninitialising take the logical drives on a drive with them: these must be the ones that the client knows of.
template <class Call>
Ret wipeSame(std::uint32_t controller, const PdiskList& disks, Call call) {
    const CurrentController current(controller);
    for (const _pdiskIdf& disk : disks) current.needSame(disk);
    return call();
}

_FSAIF_Return readCount(const char* name, std::uint16_t controller, std::uint64_t& count, std::uint32_t (Adapter::*get)() const) {
    Ret unused;
    return callLibrary(name, unused, [&](StorLibPlugin&) {
        const Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
        if (!adapter) throw FSAIF_INVALID_OBJECT_REF;
        count = (adapter->*get)();
        return Ret();
    });
}

// Refuses when the host uses the drive.
void refuseInUse(const _vdiskIdf& id, bool failedIsFree) {
    const auto* drive = objectAt<LogicalDrive>(id);
    if (!drive || (failedIsFree && drive->getState() == logicalFailed)) return;
    constexpr std::string_view unused[] = {"none", "unknown", "empty"}; // not mounted; cannot be read; the host has no such device
    if (std::ranges::find(unused, std::string_view(drive->getUnixMountPoint())) == std::end(unused)) throw FSAIF_IN_USE;
    if (drive->getHasPartition() == partitionYes) throw FSAIF_HAS_PARTITION;
}

} // namespace

// ---- Controllers ----

_FSAIF_Return manageAlarmStatus(std::uint16_t controller, EnumAlarmState state) {
    Ret result;
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setAlarmState(Addr(controller), state); });
}
_FSAIF_Return fsaifScanForDrives(std::uint16_t controller, bool asynchronous, Ret& result) {
    const rirMethodTrace trace(__func__);
    return RescanDeviceBus(controller, asynchronous, result);
}
_FSAIF_Return fsaifUpgradeControllerFirmware(std::uint16_t controller, const std::string& image, Ret& result) {
    const _FSAIF_Return code = callLibrary(
        __func__, result, [&](StorLibPlugin& lib) { return lib.upgradeControllerFirmware(Addr(controller), image.c_str(), false, false); });
    return code == FSAIF_FW_FAILURE && result.getAPIReturn() == RIR_STS_FLASH_IMAGE_NOT_SUPPORTED ? FSAIF_IMAGE_REFUSED : code;
}
_FSAIF_Return fsaifExGetMaxNumTesselAssignedDrives(std::uint16_t controller, std::uint64_t& count, Ret&) {
    return readCount(__func__, controller, count, &Adapter::getMaxNumTesselAssignedDrives);
}
_FSAIF_Return fsaifExGetNumTesselAssignedDrives(std::uint16_t controller, std::uint64_t& count, Ret&) {
    return readCount(__func__, controller, count, &Adapter::getNumTesselAssignedDrives);
}
_FSAIF_Return fsaifUninitializeHardDriveSet(std::uint16_t controller, const PdiskList& disks, Ret& result) {
    const _FSAIF_Return code = hide21(callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        sameController(disks, controller);
        for (const _pdiskIdf& disk : disks) WyxLogMsg(4, " fsaifUninitializeHardDriveSet for PD - %s", disk.text().c_str());
        AddrCollection addresses = addressesOf(disks);
        return wipeSame(controller, disks, [&] { return lib.uninitializeHardDriveSet(Addr(controller), addresses); });
    }));
    if (code == FSAIF_UNKNOWN_ERROR) WyxLogMsg(4, "Failed to execute fsaifUninitializeHardDriveSet %d", 0);
    return code;
}
_FSAIF_Return RescanDeviceBus(std::uint16_t controller, bool asynchronous, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        return asynchronous ? lib.asyncRescan(Addr(controller)) : lib.syncRescan(Addr(controller));
    });
}
_FSAIF_Return fsaifClearControllerLog(std::uint16_t controller, EnumLogTypeRequest type, Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.clearControllerLog(Addr(controller), type, kUnset, kUnset, counterAll); });
}
_FSAIF_Return fsaifADSetPhysicalDriveCache(std::uint16_t controller, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas, Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.setControllerPhysicalDriveCache(Addr(controller), sata, sas); });
}
_FSAIF_Return fsaifSetTesselFlushAndFetchRate(std::uint16_t controller, std::uint32_t rate, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setTesselFlushAndFetchRate(Addr(controller), rate); });
}
_FSAIF_Return fsaifSetStatisticDataCollectionMode(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setStatisticDataCollectionMode(Addr(controller), enable); });
}
_FSAIF_Return fsaifResetStatisticsCounters(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.resetStatisticsCounters(Addr(controller)); });
}
_FSAIF_Return FsaifTestAllSpares(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.testAllSpares(Addr(controller)); });
}
_FSAIF_Return FsaifSetDefaultLDTaskPriority(std::uint16_t controller, EnumPriorityLevel priority, bool applyToRunning, Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.setDefaultLDTaskPriority(Addr(controller), priority, applyToRunning); });
}
_FSAIF_Return FsaifSetTaskPriority(std::uint16_t controller, std::uint32_t task, EnumPriorityLevel priority, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setTaskPriority(Addr(controller), task, priority); });
}
_FSAIF_Return FsaifAbortTask(std::uint16_t controller, std::uint32_t task, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.abortTask(Addr(controller), task); });
}
_FSAIF_Return FsaifStartBatteryCalibration(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.startBatteryCalibration(Addr(controller)); });
}
_FSAIF_Return FsaifGetControllerLog(std::uint16_t controller, EnumLogTypeRequest type, char* buffer, std::uint32_t& size, Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.getControllerLog(Addr(controller), type, buffer, size, false, 0); });
}
_FSAIF_Return FsaifGetControllerLog(std::uint16_t controller, EnumLogTypeRequest type, char* xml, std::uint32_t& xmlSize, char* csv,
                                    std::uint32_t& csvSize, Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.getControllerLog(Addr(controller), type, xml, xmlSize, csv, csvSize, false); });
}
_FSAIF_Return fsaifClearTesselPool(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.clearTesselPool(Addr(controller)); });
}
_FSAIF_Return fsaifIsTesselHasDirtyData(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.isTesselHasDirtyData(Addr(controller)); });
}
_FSAIF_Return fsaifSetTesselWrite(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setTesselWrite(Addr(controller), enable); });
}
_FSAIF_Return fsaifSetTesselBgCheck(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.enableTesselCoherencyCheck(Addr(controller), enable); });
}
_FSAIF_Return fsaifSetTesselRWFactor(std::uint16_t controller, std::uint32_t read, std::uint32_t write, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setTesselRWFactor(Addr(controller), read, write); });
}
_FSAIF_Return fsaifSetTesselWriteDisableAll(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        return lib.setPreferredTesselWriteCache(Addr(controller), tesselWriteCacheDisabled, tesselPolicyDefault);
    });
}
_FSAIF_Return fsaifStartTesselCoherencyCheck(std::uint16_t controller, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.startTesselCoherencyCheck(Addr(controller)); });
}
_FSAIF_Return fsaifSetDirtyPageThresholdValue(std::uint16_t controller, std::uint32_t threshold, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setDirtyPageThresholdValue(Addr(controller), threshold); });
}
_FSAIF_Return fsaifSetAutomaticFailOver(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setAutoFailover(Addr(controller), enable); });
}
_FSAIF_Return fsaifSetCopyBack(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setCopyBack(Addr(controller), enable); });
}
_FSAIF_Return fsaifSetPerformanceMode(std::uint16_t controller, EnumPerformanceMode mode, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setPerformanceMode(Addr(controller), mode); });
}
_FSAIF_Return fsaifSetSataNCQ(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setSataNCQ(Addr(controller), enable); });
}
_FSAIF_Return fsaifSetDDRPreservedCache(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setDDRCachePreservation(Addr(controller), enable); });
}
_FSAIF_Return fsaifBgConsistencyCheck(std::uint16_t controller, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setDataScrubActive(Addr(controller), enable); });
}
_FSAIF_Return fsaifBgConsistencyCheckRate(std::uint16_t controller, std::uint32_t days, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setDataScrubRate(Addr(controller), days); });
}
_FSAIF_Return fsaifSetPMStayAwakePeriod(std::uint16_t controller, std::uint32_t start, std::uint32_t stop, std::uint32_t mainEnabled,
                                        unsigned char enabledDays, Ret& result) {
    return hide21(callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        return lib.setPMControllerStayAwakePeriod(Addr(controller), start, stop, mainEnabled, enabledDays);
    }));
}
_FSAIF_Return fsaifSetPMSpinUpLimits(std::uint16_t controller, std::uint32_t internal, std::uint32_t external, Ret& result) {
    return hide21(callLibrary(__func__, result,
                              [&](StorLibPlugin& lib) { return lib.setPMControllerSpinupLimits(Addr(controller), internal, external); }));
}
_FSAIF_Return fsaifSetFunctionalMode(std::uint16_t controller, EnumFunctionalMode mode, Ret& result) {
    return hide21(callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setFunctionalMode(Addr(controller), mode); }));
}
_FSAIF_Return fsaifSetConnectorFunctionalMode(std::uint16_t controller, std::uint32_t mode, Ret& result) {
    return hide21(
        callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setConnectorFunctionalMode(Addr(controller), mode); }));
}
_FSAIF_Return fsaifSetGlobalPhysicalDevicesWriteCachePolicy(std::uint16_t controller, EnumGlobalPhysicalDevicesWriteCachePolicy policy,
                                                            Ret& result) {
    return hide21(callLibrary(__func__, result,
                              [&](StorLibPlugin& lib) { return lib.setGlobalPhysicalDevicesWriteCachePolicy(Addr(controller), policy); }));
}
_FSAIF_Return fsaifSetGlobalMaxSASPhyLinkRate(std::uint16_t controller, EnumGlobalMaxSASPhyLinkRate rate, Ret& result) {
    return hide21(
        callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setGlobalMaxSASPhyLinkRate(Addr(controller), rate); }));
}
_FSAIF_Return fsaifDeleteMultipleVD(std::uint32_t controller, std::vector<std::uint32_t>& drives, EnumDeleteAllLDForceOption force,
                                    bool deleteAll, Ret& result) {
    return hide21(callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        const CurrentController current(controller); // which drives there are, and which of them the host uses, is read from the snapshot
        if (!deleteAll)
            for (const std::uint32_t drive : drives) current.needSame(_vdiskIdf{controller, drive});
        return lib.deleteMultipleLogicalDrives(Addr(controller), drives, force, deleteAll);
    }));
}
_FSAIF_Return fsaifGetPerfModeParams(int controller, EnumPerformanceMode mode, PERF_MODE_PARAMS& parameters, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.GetPerfModeParameters(Addr(controller), mode, parameters); });
}

// ---- Drives and enclosures ----

_FSAIF_Return oxuifBlinkEnclosure(std::uint16_t controller, std::uint64_t tag, EnumIdentifyOption option, Ret& result) {
    const _pdiskIdf enclosure = {controller, static_cast<std::uint32_t>(tag >> 32), static_cast<std::uint32_t>(tag)};
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.identifyDevice(addressOf(enclosure), option); });
}
// Every drive is tried; the record is that of the last one.
_FSAIF_Return fsaifCreateSpare(const PdiskList& disks, Ret& result, std::uint32_t drive) {
    constexpr std::uint32_t global = 0xffffffff;
    bool failed = false;
    const _FSAIF_Return code = callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        if (disks.empty()) throw FSAIF_INVALID_PARAM;
        AddrCollection protectedDrives;
        std::optional<CurrentController> current;
        if (drive != global) {
            const _vdiskIdf id = {disks[0].controller, drive};
            current.emplace(id);
            if (!objectAt<LogicalDrive>(id)) {
                WyxLogMsg(2, "[OXUIF] Volume: %d does not exist", drive);
                throw FSAIF_INVALID_PARAM;
            }
            sameController(disks, disks[0].controller);
            protectedDrives.addAddr(addressOf(id));
        }
        Ret last;
        for (const _pdiskIdf& disk : disks) {
            last =
                drive == global ? lib.createGlobalHotSpare(addressOf(disk)) : lib.createAssignedHotSpare(addressOf(disk), protectedDrives);
            failed = failed || last.getReturn() != retSuccess;
        }
        return last;
    });
    return code == FSAIF_SUCCESS && failed ? FSAIF_FW_FAILURE : code;
}
_FSAIF_Return fsaifUnassignPoolSpare(const _pdiskIdf& disk, Ret& result, std::uint32_t drive) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        AddrCollection drives;
        drives.addAddr(addressOf(_vdiskIdf{disk.controller, drive}));
        return lib.deleteAssignedHotSpare(addressOf(disk), drives);
    });
}
_FSAIF_Return fsaifAddDriveToTesselPool(const _pdiskIdf& disk, Ret& result) {
    return callForSame(__func__, disk, result, [&](StorLibPlugin& lib) {
        AddrCollection disks = addressesOf({disk});
        return lib.addDriveToTesselPool(Addr(disk.controller), disks);
    });
}
_FSAIF_Return fsaifRemoveDriveFromTesselPool(const PdiskList& disks, Ret& result) {
    return callForSet(__func__, disks, result, [](auto& lib, const Addr& at, auto& all) { return lib.removeDriveFromTesselPool(at, all); });
}
_FSAIF_Return fsaifInitializeHardDrive(const _pdiskIdf& disk, Ret& result) {
    return callForSet(__func__, {disk}, result, [&](auto& lib, const Addr& at, auto& set) {
        return wipeSame(disk.controller, {disk}, [&] { return lib.initializeHardDriveSet(at, set, false); });
    });
}
_FSAIF_Return fsaifInitializeHardDriveSet(const PdiskList& disks, bool all, Ret& result) {
    return callForSet(__func__, disks, result, [&](auto& lib, const Addr& at, auto& set) {
        return wipeSame(at.getAdapterID(), disks, [&] { return lib.initializeHardDriveSet(at, set, all); });
    });
}
_FSAIF_Return fsaifProtectHardDriveSet(const PdiskList& disks, bool all, bool protect, Ret& result) {
    return callForSet(__func__, disks, result,
                      [&](auto& lib, const Addr& at, auto& set) { return lib.protectHardDriveSet(at, set, all, protect); });
}
_FSAIF_Return flashExpanderImage(const _pdiskIdf& expander, const std::string& image, EnumSES2EnclosureUpgradeType type,
                                 std::uint32_t packetSize, std::uint32_t mode, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        return lib.upgradeSES2EnclosureFirmware(addressOf(expander), image.c_str(), type, packetSize, static_cast<unsigned char>(mode));
    });
}
_FSAIF_Return fsaifUnassignGlobalSpare(const _pdiskIdf& disk, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.deleteHotSpare(addressOf(disk)); });
}
_FSAIF_Return fsaifChangeDiskState(const _pdiskIdf& disk, EnumPhysicalDeviceState state, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setDeviceState(addressOf(disk), state); });
}
_FSAIF_Return fsaifCreateJBOD(const _pdiskIdf& disk, Ret& result) {
    return callForSame(__func__, disk, result, [&](StorLibPlugin& lib) { return lib.createJBOD(addressOf(disk)); });
}
_FSAIF_Return fsaifDeleteJBOD(const _pdiskIdf& disk, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.deleteJBOD(addressOf(disk)); });
}
_FSAIF_Return fsaifStartHardDriveTask(const _pdiskIdf& disk, EnumHardDriveTask task, const char*, Ret& result) {
    return callForSame(__func__, disk, result, [&](StorLibPlugin& lib) { return lib.startHardDriveTask(addressOf(disk), task); });
}
_FSAIF_Return fsaifDownHardDrive(const _pdiskIdf& disk, bool down, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.downHardDrive(addressOf(disk), down); });
}
_FSAIF_Return fsaifLocateDevice(const _pdiskIdf& disk, EnumIdentifyOption option, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.identifyDevice(addressOf(disk), option); });
}
_FSAIF_Return fsaifPDiskSecureErase(const _pdiskIdf& disk, char* password, Ret& result) {
    return callForSame(__func__, disk, result,
                       [&](StorLibPlugin& lib) { return lib.startTask(addressOf(disk), taskSecureErase, password); });
}
_FSAIF_Return fsaifPDiskSetWriteCacheEnable(const _pdiskIdf& disk, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        return lib.setPhysicalDriveCache(addressOf(disk), enable ? driveWriteBack : driveWriteThrough);
    });
}
_FSAIF_Return flashSATADriveMicrocode(const _pdiskIdf& disk, const std::string& image, std::uint32_t packetSize, unsigned char mode,
                                      Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.upgradeSATADriveMicrocode(addressOf(disk), image.c_str(), packetSize, mode); });
}
_FSAIF_Return fsaifFlashSasHarddrive(const _pdiskIdf& disk, const std::string& image, std::uint32_t packetSize, unsigned char mode,
                                     Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.upgradeSASDriveMicrocode(addressOf(disk), image.c_str(), packetSize, mode); });
}

// ---- Logical drives ----

_FSAIF_Return fsaifCreateLogicalDrive(std::uint16_t controller, const LogicalDriveSpec& spec, tag_RIR_CONTAINER& container, bool,
                                      bool exposeToOs, Ret& result) {
    const _FSAIF_Return code =
        callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.createLogicalDrive(Addr(controller), spec, exposeToOs); });
    if (code == FSAIF_SUCCESS) container.number = result.getUnsignedReturn();
    return code;
}
_FSAIF_Return fsaifDeleteLogicalDrive(const _vdiskIdf& drive, Ret& result) {
    return callForSame(__func__, drive, result, [&](StorLibPlugin& lib) {
        refuseInUse(drive, true);
        return lib.deleteLogicalDrive(addressOf(drive));
    });
}
_FSAIF_Return fsaifInitializeLogicalDrive(const _vdiskIdf& drive, EnumInitMethod method, EnumPriorityLevel priority, Ret& result) {
    return callForSame(__func__, drive, result, [&](StorLibPlugin& lib) {
        if (method == initClear) refuseInUse(drive, false);
        return lib.initializeLogicalDrive(addressOf(drive), method, priority);
    });
}
_FSAIF_Return fsaifCreateSnapShot(const _vdiskIdf&, const _vdiskIdf&, bool, Ret&) { return FSAIF_NOT_SUPPORTED; }
_FSAIF_Return fsaifRemoveSnapShot(const _vdiskIdf&, Ret&) { return FSAIF_NOT_SUPPORTED; }
_FSAIF_Return fsaifSetLDStripeSize(const _vdiskIdf& drive, EnumStripeSize size, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setStripeSize(addressOf(drive), size); });
}
_FSAIF_Return fsaifChangeLDName(const _vdiskIdf& drive, const std::string& name, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setLogicalDriveName(addressOf(drive), name.c_str()); });
}
_FSAIF_Return fsaifSynchronizeLogicalDrive(const _vdiskIdf& drive, bool repair, Ret& result) {
    return callForSame(__func__, drive, result, [&](StorLibPlugin& lib) { return lib.synchronizeLogicalDrive(addressOf(drive), repair); });
}
_FSAIF_Return fsaifSetPMEnabled(const _vdiskIdf& drive, bool enable, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setPMLogicalDriveEnabled(addressOf(drive), enable); });
}
_FSAIF_Return fsaifSetPMTimers(const _vdiskIdf& drive, std::uint32_t reducedSpeed, std::uint32_t powerOff, std::uint32_t verify,
                               Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.setPMLogicalDriveTimers(addressOf(drive), reducedSpeed, powerOff, verify); });
}
_FSAIF_Return fsaifSetLDState(const _vdiskIdf& drive, EnumLogicalDeviceState state, EnumLogicalDeviceFOCmd command, std::uint32_t value,
                              Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.setLogicalDriveState(addressOf(drive), state, command, value); });
}
_FSAIF_Return fsaifSetLDCache(const _vdiskIdf& drive, EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setLogicalDriveCache(addressOf(drive), read, write); });
}
_FSAIF_Return fsaifSetTesselPreferredCache(const _vdiskIdf& drive, EnumTesselPreferredSetting setting, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.setTesselPreferredCache(addressOf(drive), setting); });
}
_FSAIF_Return fsaifSetPreferredTesselWriteCache(const _vdiskIdf& drive, EnumTesselWriteCachePreferredSetting setting,
                                                EnumTesselWriteCachePolicySetting policy, Ret& result) {
    return callLibrary(__func__, result,
                       [&](StorLibPlugin& lib) { return lib.setPreferredTesselWriteCache(addressOf(drive), setting, policy); });
}
_FSAIF_Return fsaifLocateDevice(const _vdiskIdf& drive, EnumIdentifyOption option, Ret& result) {
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) { return lib.identifyDevice(addressOf(drive), option); });
}
_FSAIF_Return fsaifModifyLogicalDrive(const _vdiskIdf& drive, const LogicalDriveSpec& spec, Ret& result) {
    return callForSame(__func__, drive, result, [&](StorLibPlugin& lib) { return lib.modifyLogicalDrive(addressOf(drive), spec); });
}
