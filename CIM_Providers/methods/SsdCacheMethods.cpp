// Methods of a controller's SSD cache: its pool of drives, how it works, and its checks.
#include <limits>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "Command/Qor/common/rir_types.h"

using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

namespace {

_FSAIF_Return FsaifExAddDrivetoTesselPool(Call& call) {
    const _pdiskIdf disk = call.disk();
    return changeAll("fsaifAddDriveToTesselPool", call.ret, disk.controller, {disk}, &StorLibPlugin::addDriveToTesselPool);
}

_FSAIF_Return FsaifExRemoveDrivetoTesselPool(Call& call) {
    PdiskList disks;
    for (const auto& key : call.path.keys()) {
        const auto disk = qor::cim::fwf::sameName(key.name(), "DDDeviceID") ? _pdiskIdf::parse(key.text()) : std::nullopt;
        if (!disk) continue;
        WyxLogMsg(logDebug, " %s for PD - %u_%u_%u", call.routine.name, disk->controller, disk->channel, disk->device);
        disks.push_back(*disk);
    }
    if (disks.empty()) refuse(FSAIF_INVALID_PARAM, "[OXUIF] Pdisk list empty!");
    return changeAll("fsaifRemoveDriveFromTesselPool", call.ret, disks[0].controller, disks, &StorLibPlugin::removeDriveFromTesselPool);
}

_FSAIF_Return FsaifExClearTesselPool(Call& call) {
    return changeAsKnown("fsaifClearTesselPool", call.ret, call.controller(), &StorLibPlugin::clearTesselPool);
}
_FSAIF_Return FsaifExStartTesselCoherencyCheck(Call& call) {
    return changeAsKnown("fsaifStartTesselCoherencyCheck", call.ret, call.controller(), &StorLibPlugin::startTesselCoherencyCheck);
}
_FSAIF_Return FsaifExSetTesselWriteDisableAll(Call& call) {
    return changeAsKnown("fsaifSetTesselWriteDisableAll", call.ret, call.controller(), &StorLibPlugin::setPreferredTesselWriteCache,
                         tesselWriteCacheDisabled, tesselPolicyDefault);
}

// The controller gives either answer as an error.
_FSAIF_Return FsaifExHasTesselDirtyData(Call& call) {
    const Addr controller(call.controller());
    _FSAIF_Return result = callLibrary("fsaifIsTesselHasDirtyData", call.ret, [&] { return library().isTesselHasDirtyData(controller); });
    const int status = call.ret.getAPIReturn();
    if (result == FSAIF_FW_FAILURE && (status == RIR_STS_TESSEL_DIRTY || status == RIR_STS_TESSEL_CLEAN)) result = FSAIF_SUCCESS;
    if (result == FSAIF_SUCCESS) call.out<u32>("DirtyDataStatus", status);
    return result;
}

_FSAIF_Return FsaifExSetTesselFetchRate(Call& call) {
    const auto rate = call.in<u64>("FetchRate", "No valid data for Fetch Rate");
    if (rate > std::numeric_limits<u32>::max()) return FSAIF_INVALID_PARAM;
    return changeAsKnown("fsaifSetTesselFlushAndFetchRate", call.ret, call.controller(), &StorLibPlugin::setTesselFlushAndFetchRate,
                         static_cast<u32>(rate));
}

_FSAIF_Return FsaifExSetTesselDirtyPageThreshold(Call& call) {
    const u32 threshold = call.in<u32>("Threshold");
    return changeAsKnown("fsaifSetDirtyPageThresholdValue", call.ret, call.controller(), &StorLibPlugin::setDirtyPageThresholdValue,
                         threshold);
}

_FSAIF_Return FsaifExSetTesselWrite(Call& call) {
    const bool enable = call.in<bool>("enableWriteTesselCaching", "No valid data for EnableWriteTesselCaching");
    return changeAsKnown("fsaifSetTesselWrite", call.ret, call.controller(), &StorLibPlugin::setTesselWrite, enable);
}

_FSAIF_Return FsaifExSetTesselBgCheck(Call& call) {
    const bool enable = call.in<bool>("enableTesselBgCheck", "No valid data for EnableTesselBgCheck");
    return changeAsKnown("fsaifSetTesselBgCheck", call.ret, call.controller(), &StorLibPlugin::enableTesselCoherencyCheck, enable);
}

_FSAIF_Return FsaifExSetTesselRWFactor(Call& call) {
    const u32 read = call.in<u32>("readFactor", "No valid data for Read Factor");
    const u32 write = call.in<u32>("writeFactor", "No valid data for Write Factor");
    return changeAsKnown("fsaifSetTesselRWFactor", call.ret, call.controller(), &StorLibPlugin::setTesselRWFactor, read, write);
}

// Of the last snapshot.
_FSAIF_Return count(Call& call, const char* name, const char* output, u32 (Adapter::*drives)() const) {
    const u16 controller = call.controller();
    return callLibrary(name, call.ret, [&] {
        const Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
        if (!adapter) throw FSAIF_INVALID_OBJECT_REF;
        if (!answers(*adapter)) throw FSAIF_FW_FAILURE; // 0 would pass for a count
        call.out<u64>(output, (adapter->*drives)());
        return Ret();
    });
}

_FSAIF_Return FsaifExGetMaxNumTesselAssignedDrives(Call& call) {
    return count(call, "fsaifExGetMaxNumTesselAssignedDrives", "maxNumDrives", &Adapter::getMaxNumTesselAssignedDrives);
}
_FSAIF_Return FsaifExGetNumTesselAssignedDrives(Call& call) {
    return count(call, "fsaifExGetNumTesselAssignedDrives", "numDrives", &Adapter::getNumTesselAssignedDrives);
}

constexpr routineInfo rows[] = {
    ROUTINE("AddDriveToTesselPool", FsaifExAddDrivetoTesselPool, Enter | Success),
    ROUTINE("ClearTesselPool", FsaifExClearTesselPool, NeedsKey | Trace | Enter | Success),
    ROUTINE("HasTesselDirtyData", FsaifExHasTesselDirtyData, Trace | Enter | Success),
    ROUTINE("RemoveDriveFromTesselPool", FsaifExRemoveDrivetoTesselPool, Enter | Success),
    ROUTINE("SetTesselDirtyPageThreshold", FsaifExSetTesselDirtyPageThreshold, Refresh | Trace | Enter | Success),
    ROUTINE("SetTesselFetchRate", FsaifExSetTesselFetchRate, Refresh | Trace | Enter | Success),
    ROUTINE("SetTesselWrite", FsaifExSetTesselWrite, Refresh | Trace | Enter | Success),
    ROUTINE("StartTesselCoherency", FsaifExStartTesselCoherencyCheck, Trace | Enter | Success),
    ROUTINE("getMaxNumTesselAssignedDrives", FsaifExGetMaxNumTesselAssignedDrives, Trace | Enter | Success),
    ROUTINE("getNumTesselAssignedDrives", FsaifExGetNumTesselAssignedDrives, Trace | Enter | Success),
    ROUTINE("setTesselBgCheck", FsaifExSetTesselBgCheck, Refresh | Trace | Enter | Success),
    ROUTINE("setTesselRWFactor", FsaifExSetTesselRWFactor, Refresh | Trace | Enter, "Returning success from FsaifExSetTesselRWFactor"),
    ROUTINE("setTesselWriteDisableAll", FsaifExSetTesselWriteDisableAll, Refresh | Trace | Enter,
            "Returning success from FsaifExSetTesselWriteDisableAll"),
};

} // namespace

extern const RoutineRows ssdCacheMethods = rows;
