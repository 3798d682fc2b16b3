// Methods that act on hard drives: preparing, erasing, finding and updating them.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "RaidModel/Interface/HardDrive.h"

using std::string;
using u16 = std::uint16_t;

namespace {

constexpr const char* noDisks = "No valid data for PdiskIdentifiers";

_pdiskIdf parseDisk(const string& text) {
    const auto disk = _pdiskIdf::parse(text);
    if (!disk) throw FSAIF_INVALID_PARAM;
    return *disk;
}

using Flash = Ret (StorLibPlugin::*)(const Addr&, const char* image, std::uint32_t packetSize, unsigned char mode);
_FSAIF_Return flash(Call& call, const char* name, Flash operation) {
    const _pdiskIdf disk = parseDisk(call.in<string>("pdiskIdentifiers", noDisks));
    const string image = call.in<string>("fwFilePath");
    const auto packetSize = call.in<u16>("packetSize");
    const auto mode = static_cast<unsigned char>(call.in<u16>("mode"));
    return change(name, call.ret, disk, operation, image.c_str(), packetSize, mode);
}

// Erases the drive. On a member that would take the redundancy, or the data, of logical drives that go on showing as they were. A drive
// that has failed serves none any more.
template <class... Parameters>
_FSAIF_Return erase(const char* name, Ret& result, const _pdiskIdf& disk, Ret (StorLibPlugin::*operation)(const Addr&, Parameters...),
                    const std::type_identity_t<Parameters>&... arguments) {
    return change(name, result, disk, [&](const CurrentController&) {
        const auto* drive = objectAt<HardDrive>(disk);
        if (drive && drive->getState() != driveFailed && !drive->getChunks().empty())
            refuse(FSAIF_IN_USE, "[OXUIF] A logical drive uses drive %s", disk.text().c_str());
        return (library().*operation)(addressOf(disk), arguments...);
    });
}

_FSAIF_Return uninitialize(Call& call, u16 controller, const PdiskList& disks) {
    constexpr const char* name = "fsaifUninitializeHardDriveSet";
    for (const _pdiskIdf& disk : disks) WyxLogMsg(logDebug, " %s for PD - %s", name, disk.text().c_str());
    const _FSAIF_Return result = changeAll(name, call.ret, controller, disks, &StorLibPlugin::uninitializeHardDriveSet);
    if (result == FSAIF_UNKNOWN_ERROR) WyxLogMsg(logDebug, "Failed to execute %s %d", name, 0);
    return result;
}

_FSAIF_Return FsaifExInitPD(Call& call) {
    const _pdiskIdf disk = call.disk();
    return changeAll("fsaifInitializeHardDrive", call.ret, disk.controller, {disk}, &StorLibPlugin::initializeHardDriveSet, false);
}
_FSAIF_Return FsaifExForceOffline(Call& call) {
    return change("fsaifDownHardDrive", call.ret, call.disk(), &StorLibPlugin::downHardDrive, true);
}
_FSAIF_Return FsaifExCreateJBOD(Call& call) { return erase("fsaifCreateJBOD", call.ret, call.disk(), &StorLibPlugin::createJBOD); }
_FSAIF_Return FsaifExDeleteJBOD(Call& call) { return change("fsaifDeleteJBOD", call.ret, call.disk(), &StorLibPlugin::deleteJBOD); }

_FSAIF_Return FsaifExUninitializePD(Call& call) {
    const _pdiskIdf disk = call.disk();
    return uninitialize(call, static_cast<u16>(disk.controller), {disk});
}

// Without a password the drive decides whether it needs one.
_FSAIF_Return FsaifExSecureErase(Call& call) {
    const _pdiskIdf disk = call.disk(); // may end the routine, so before there is a password to wipe
    std::optional<string> password = call.find<string>("SecureErasePassword");
    if (!password) WyxLogMsg(logDebug, "No valid data for secure erase password");
    char* const text = password ? password->data() : nullptr;
    const _FSAIF_Return result = erase("fsaifPDiskSecureErase", call.ret, disk, &StorLibPlugin::startTask, taskSecureErase, text);
    if (password) explicit_bzero(password->data(), password->size());
    return result;
}

_FSAIF_Return FsaifExStartPDTask(Call& call) {
    const auto task = EnumHardDriveTask(call.in<u16>("TaskID", "No valid data for Task ID"));
    const _pdiskIdf disk = call.disk();
    if (task == driveTaskVerify || task == driveTaskVerifyFix)
        return change("fsaifStartHardDriveTask", call.ret, disk, &StorLibPlugin::startHardDriveTask, task);
    return erase("fsaifStartHardDriveTask", call.ret, disk, &StorLibPlugin::startHardDriveTask, task);
}

_FSAIF_Return FsaifExSetPDWriteCacheMode(Call& call) {
    const auto mode = call.in<bool>("bWBEnable", "No valid data for writecachemode") ? driveWriteBack : driveWriteThrough;
    return change("fsaifPDiskSetWriteCacheEnable", call.ret, call.disk(), &StorLibPlugin::setPhysicalDriveCache, mode);
}

_FSAIF_Return FsaifExLocatePhysicalDisk(Call& call) {
    const bool blink = call.in<bool>("locateIN");
    return locate("fsaifLocateDevice", call.ret, call.disk(), blink);
}

_FSAIF_Return FsaifExProtectHardDriveSet(Call& call) {
    const std::vector<string> names = call.all<string>("pdiskIdentifiers", noDisks);
    const bool all = call.in<bool>("bAllDrives");
    const bool protect = call.in<bool>("bProtect");
    PdiskList disks;
    std::ranges::transform(names, std::back_inserter(disks), parseDisk);
    if (disks.empty()) refuse(FSAIF_INVALID_PARAM, "[OXUIF] Pdisk list empty!");
    return changeAll("fsaifProtectHardDriveSet", call.ret, disks[0].controller, disks, &StorLibPlugin::protectHardDriveSet, all, protect);
}

// Every drive that the cache shows for the controller, but for those on connectors in HBA mode.
_FSAIF_Return FsaifExUninitializeHardDriveSet(Call& call) {
    const u16 controller = call.controller();
    PdiskList disks;
    for (const auto& view : QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE)) {
        const auto* id = view->getPropertyByName("DDDeviceID");
        const auto disk = _pdiskIdf::parse(id ? id->text() : "");
        if (!disk || disk->controller != controller) continue;
        const auto* drive = objectAt<HardDrive>(*disk);
        if (!drive || drive->getState() != driveRawVantix) disks.push_back(*disk);
    }
    return uninitialize(call, controller, disks);
}

_FSAIF_Return FsaifExFlashSasHarddrive(Call& call) {
    return flash(call, "fsaifFlashSasHarddrive", &StorLibPlugin::upgradeSASDriveMicrocode);
}
_FSAIF_Return FsaifExFlashSATADriveMicrocode(Call& call) {
    return flash(call, "flashSATADriveMicrocode", &StorLibPlugin::upgradeSATADriveMicrocode);
}

_FSAIF_Return FsaifExRescan(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(logDebug, "FsaifExRescan for CtrlrID - %d", controller);
    return callLibrary("RescanDeviceBus", call.ret, [&] { return library().syncRescan(Addr(controller)); });
}

constexpr routineInfo rows[] = {
    ROUTINE("CreateJBOD", FsaifExCreateJBOD, Renew | Enter | Success),
    ROUTINE("DeleteJBOD", FsaifExDeleteJBOD, Enter | Success),
    ROUTINE("ForceOffline", FsaifExForceOffline, Enter, "Returning success form downharddrive"),
    ROUTINE("InitializePD", FsaifExInitPD, Enter | Success),
    ROUTINE("LocatePhysicalDisk", FsaifExLocatePhysicalDisk, Trace, nullptr, "LOCATE: Failed!", "LOCATE not invoked!"),
    ROUTINE("Rescan", FsaifExRescan, Refresh | NeedsKey | Enter),
    ROUTINE("SecureErase", FsaifExSecureErase, Enter | Success, nullptr, nullptr, "FsaifExSecureErase exits without calling RIR Func"),
    ROUTINE("SetPDWriteCacheMode", FsaifExSetPDWriteCacheMode, Refresh | Enter | Success),
    ROUTINE("StartPDTask", FsaifExStartPDTask, Enter | Success),
    ROUTINE("UninitializeHardDriveSet", FsaifExUninitializeHardDriveSet, NeedsKey, "Returning success from fsaifUninitializeHardDriveSet",
            "Failed to execute fsaifUninitializeHardDriveSet"),
    ROUTINE("UninitializePD", FsaifExUninitializePD, Enter, "Returning success from fsaifUninitializeHardDriveSet",
            "Failed to execute fsaifUninitializeHardDriveSet"),
    ROUTINE("protectHardDriveSet", FsaifExProtectHardDriveSet, 0, "fsaifProtectHardDriveSet succeeded", "fsaifProtectHardDriveSet failed"),
    ROUTINE("upgradeSASDriveMicrocode", FsaifExFlashSasHarddrive, Refresh, "fsaifFlashSasHarddrive succeeded",
            "fsaifFlashSasHarddrive failed"),
    ROUTINE("upgradeSATADriveMicrocode", FsaifExFlashSATADriveMicrocode, Refresh, "flashSATADriveMicrocode succeeded",
            "flashSATADriveMicrocode failed"),
};

} // namespace

extern const RoutineRows driveMethods = rows;
