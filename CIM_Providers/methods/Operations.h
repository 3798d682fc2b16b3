// How a method acts on a controller: by operations of the storage library, each under its own name in the log. The caller holds the
// storage library's guard.
//
// FSAIF_FW_FAILURE: the controller cannot be read, or the library refused, and the record tells why; FSAIF_INVALID_OBJECT_REF: the target
// is another one by now. An operation that stops before it reaches the library leaves the record as it was.
#pragma once

#include <type_traits>
#include <vector>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/Shown.h"
#include "CIM_Providers/methods/CurrentController.h"
#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/ModelEnums.h"

using PdiskList = std::vector<_pdiskIdf>;

inline Addr addressOf(std::uint32_t controller) { return Addr(controller); }

// FSAIF_IN_USE for a logical drive that the controller keeps for itself: the library would act on the client's own that it belongs to.
void refuseControllersOwn(const _vdiskIdf& drive);

// An operation of the library on a target as its present snapshot shows it: for a change to which nothing matters that may be otherwise
// by now. The library itself makes sure that it still writes to the controller of that snapshot.
template <class Target, class... Parameters>
_FSAIF_Return changeAsKnown(const char* name, Ret& result, const Target& target,
                            Ret (StorLibPlugin::*operation)(const Addr&, Parameters...),
                            const std::type_identity_t<Parameters>&... arguments) {
    return callLibrary(name, result, [&] {
        Shown::getInstance().begin(library().getSystem());
        needAsShown(addressOf(target));
        return (library().*operation)(addressOf(target), arguments...);
    });
}

// An operation on a controller, a drive or a logical drive: the controller is read anew, and the target must be what the client knows. It
// is a function of the library that takes the target's address first, or one that gets the controller as it is now.
template <class Target, class Operation, class... Arguments>
_FSAIF_Return change(const char* name, Ret& result, const Target& target, Operation operation, const Arguments&... arguments) {
    return callLibrary(name, result, [&] {
        const CurrentController current(target);
        if constexpr (std::is_same_v<Target, _vdiskIdf>) refuseControllersOwn(target);
        if constexpr (std::is_member_pointer_v<Operation>)
            return (library().*operation)(addressOf(target), arguments...);
        else
            return operation(current);
    });
}

// The lights of whatever is there by now: they are needed just when something has changed, and harm nothing.
template <class Target>
_FSAIF_Return locate(const char* name, Ret& result, const Target& target, bool blink) {
    return callLibrary(name, result, [&] {
        const CurrentController current(target.controller, answers);
        return library().identifyDevice(addressOf(target), blink ? identifyBlink : identifyStop);
    });
}

AddrCollection addressesOf(const PdiskList& disks, std::uint32_t controller); // FSAIF_INVALID_PARAM for a drive of another controller

// The same on several drives of one controller.
template <class Operation, class... Arguments>
_FSAIF_Return changeAll(const char* name, Ret& result, std::uint32_t controller, const PdiskList& disks, Operation operation,
                        const Arguments&... arguments) {
    return callLibrary(name, result, [&] {
        AddrCollection addresses = addressesOf(disks, controller);
        const CurrentController current(controller);
        for (const _pdiskIdf& disk : disks) current.needSame(disk);
        return (library().*operation)(Addr(controller), addresses, arguments...);
    });
}

// FSAIF_IN_USE while the host uses the drive, FSAIF_HAS_PARTITION when it has a partition.
_FSAIF_Return fsaifDeleteLogicalDrive(const _vdiskIdf& drive, Ret& result);
void refuseInUse(const _vdiskIdf& drive, bool failedIsFree); // throws them

// Nothing in the provider calls these.
_FSAIF_Return fsaifScanForDrives(std::uint16_t controller, bool asynchronous, Ret& result);
_FSAIF_Return fsaifADSetPhysicalDriveCache(std::uint16_t controller, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas, Ret& result);
_FSAIF_Return FsaifTestAllSpares(std::uint16_t controller, Ret& result);
_FSAIF_Return FsaifStartBatteryCalibration(std::uint16_t controller, Ret& result);
_FSAIF_Return FsaifGetControllerLog(std::uint16_t controller, EnumLogTypeRequest type, char* buffer, std::uint32_t& size, Ret& result);
_FSAIF_Return fsaifChangeDiskState(const _pdiskIdf& disk, EnumPhysicalDeviceState state, Ret& result);
_FSAIF_Return fsaifInitializeHardDriveSet(const PdiskList& disks, bool all, Ret& result);
_FSAIF_Return fsaifSetLDStripeSize(const _vdiskIdf& drive, EnumStripeSize size, Ret& result);
_FSAIF_Return fsaifCreateSnapShot(const _vdiskIdf& source, const _vdiskIdf& target, bool unused, Ret& result); // always FSAIF_NOT_SUPPORTED
_FSAIF_Return fsaifRemoveSnapShot(const _vdiskIdf& drive, Ret& result);                                        // always FSAIF_NOT_SUPPORTED
