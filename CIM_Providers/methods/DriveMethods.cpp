// Methods that act on hard drives: preparing, erasing, finding and updating them.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"

using std::string;
using u16 = std::uint16_t;

namespace {

constexpr const char* noDisks = "No valid data for PdiskIdentifiers";

_pdiskIdf parseDisk(const string& text) {
    const auto disk = _pdiskIdf::parse(text);
    if (!disk) throw FSAIF_INVALID_PARAM;
    return *disk;
}

using Flash = _FSAIF_Return(const _pdiskIdf&, const string&, std::uint32_t, unsigned char, Ret&);
_FSAIF_Return flash(Call& call, Flash& wrapper) {
    const _pdiskIdf disk = parseDisk(call.in<string>("pdiskIdentifiers", noDisks));
    const string image = call.in<string>("fwFilePath");
    const auto packetSize = call.in<u16>("packetSize");
    const auto mode = static_cast<unsigned char>(call.in<u16>("mode"));
    return wrapper(disk, image, packetSize, mode, call.ret);
}

} // namespace

_FSAIF_Return FsaifExInitPD(Call& call) { return fsaifInitializeHardDrive(call.disk(), call.ret); }
_FSAIF_Return FsaifExForceOffline(Call& call) { return fsaifDownHardDrive(call.disk(), true, call.ret); }
_FSAIF_Return FsaifExCreateJBOD(Call& call) { return fsaifCreateJBOD(call.disk(), call.ret); }
_FSAIF_Return FsaifExDeleteJBOD(Call& call) { return fsaifDeleteJBOD(call.disk(), call.ret); }

_FSAIF_Return FsaifExUninitializePD(Call& call) {
    const _pdiskIdf disk = call.disk();
    return fsaifUninitializeHardDriveSet(static_cast<u16>(disk.controller), {disk}, call.ret);
}

// Without a password the drive decides whether it needs one.
_FSAIF_Return FsaifExSecureErase(Call& call) {
    const _pdiskIdf disk = call.disk(); // may end the routine, so before there is a password to wipe
    std::optional<string> password = call.find<string>("SecureErasePassword");
    if (!password) WyxLogMsg(4, "No valid data for secure erase password");
    const _FSAIF_Return result = fsaifPDiskSecureErase(disk, password ? password->data() : nullptr, call.ret);
    if (password) explicit_bzero(password->data(), password->size());
    return result;
}

_FSAIF_Return FsaifExStartPDTask(Call& call) {
    const auto task = EnumHardDriveTask(call.in<u16>("TaskID", "No valid data for Task ID"));
    return fsaifStartHardDriveTask(call.disk(), task, "", call.ret);
}

_FSAIF_Return FsaifExSetPDWriteCacheMode(Call& call) {
    const bool enable = call.in<bool>("bWBEnable", "No valid data for writecachemode");
    return fsaifPDiskSetWriteCacheEnable(call.disk(), enable, call.ret);
}

_FSAIF_Return FsaifExLocatePhysicalDisk(Call& call) {
    const bool blink = call.in<bool>("locateIN");
    return fsaifLocateDevice(call.disk(), blink ? identifyBlink : identifyStop, call.ret);
}

_FSAIF_Return FsaifExProtectHardDriveSet(Call& call) {
    const std::vector<string> names = call.all<string>("pdiskIdentifiers", noDisks);
    const bool all = call.in<bool>("bAllDrives");
    const bool protect = call.in<bool>("bProtect");
    PdiskList disks;
    std::ranges::transform(names, std::back_inserter(disks), parseDisk);
    return fsaifProtectHardDriveSet(disks, all, protect, call.ret);
}

// Every drive that the cache shows for the controller.
_FSAIF_Return FsaifExUninitializeHardDriveSet(Call& call) {
    const u16 controller = call.controller();
    PdiskList disks;
    for (const auto& view : QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE)) {
        const auto* id = view->getPropertyByName("DDDeviceID");
        const auto disk = _pdiskIdf::parse(id ? id->text() : "");
        if (disk && disk->controller == controller) disks.push_back(*disk);
    }
    return fsaifUninitializeHardDriveSet(controller, disks, call.ret);
}

_FSAIF_Return FsaifExFlashSasHarddrive(Call& call) { return flash(call, fsaifFlashSasHarddrive); }
_FSAIF_Return FsaifExFlashSATADriveMicrocode(Call& call) { return flash(call, flashSATADriveMicrocode); }

_FSAIF_Return FsaifExRescan(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(4, "FsaifExRescan for CtrlrID - %d", controller);
    return RescanDeviceBus(controller, false, call.ret);
}
