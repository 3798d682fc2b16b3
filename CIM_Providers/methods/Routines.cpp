// The routine behind each extrinsic method, and the one way to run it.
#include "CIM_Providers/framework/Routines.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>
#include <string_view>

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidLib/Snapshots.h"
#include "RaidLib/StorLibPlugin.h"

// clang-format off
Routine
    getSupportedRoutines, FsaifExSchedule, FsaifExNothing,
    // volumes
    FsaifExCreateVD, FsaifExModifyVD, FsaifExDeleteVD, FsaifExDeleteMultipleVD, FsaifExVerifyVD, FsaifExInitVD,
    FsaifExForceOnlineLogicalDrive, FsaifExLocateVirtualDisk,
    // pools, spares and extents
    FsaifExCreateOrModifyStoragePool, FsaifExAssignSpare, FsaifExUnassignSpare, FsaifExCheckParityConsistency, FsaifExRepairParity,
    FsaifExRebuildStorageExtent, FsaifExGetPDChunk, FsaifExGetVDChunk, FsaifExGetAvailableExtents, FsaifExDeleteStoragePool,
    FsaifExCreateSetting,
    // drives
    FsaifExInitPD, FsaifExUninitializePD, FsaifExForceOffline, FsaifExSecureErase, FsaifExCreateJBOD, FsaifExDeleteJBOD,
    FsaifExStartPDTask, FsaifExSetPDWriteCacheMode, FsaifExLocatePhysicalDisk, FsaifExProtectHardDriveSet,
    FsaifExUninitializeHardDriveSet, FsaifExFlashSasHarddrive, FsaifExFlashSATADriveMicrocode, FsaifExRescan,
    // the SSD cache pool
    FsaifExAddDrivetoTesselPool, FsaifExRemoveDrivetoTesselPool, FsaifExClearTesselPool, FsaifExHasTesselDirtyData,
    FsaifExSetTesselFetchRate, FsaifExSetTesselDirtyPageThreshold, FsaifExSetTesselWrite, FsaifExSetTesselBgCheck,
    FsaifExStartTesselCoherencyCheck, FsaifExSetTesselRWFactor, FsaifExSetTesselWriteDisableAll, FsaifExGetMaxNumTesselAssignedDrives,
    FsaifExGetNumTesselAssignedDrives,
    // controllers, enclosures and tasks
    FsaifExSetAdvancedStats, FsaifExResetAdvancedStats, FsaifExSetDefTaskPrio, FsaifExSetAlarmState, FsaifExSetFunctionalMode,
    FsaifExSetConnectorFunctionalMode, FsaifExSetGlobalPhysicalDevicesWriteCachePolicy, FsaifExSetGlobalMaxSASPhyLinkRate,
    FsaifExGetPerfModeParams, FsaifExLocateEnclosure, FsaifExFlashExpanderImage, FsaifExInstallOrUpgradeFirmware, FsaifExGetFeatureList,
    FsaifExJobRequestedStateChange, FsaifExJobTaskPriorityChange,
    // logs, configuration and files
    FsaifExGetControllerLog, FsaifExGetControllerBaseCodeLog, FsaifExClearControllerLog, FsaifExSaveConfig, FsaifExClearConfig,
    FsaifExRestoreConfig, FsaifExGetXmlConfig, FsaifExVerifyUser, FsaifExCreateFile, FsaifExCreateSequencedFiles, FsaifExDeleteFile,
    FsaifExAppendFile, FsaifExReadFile, FsaifExGetFile;
// clang-format on

namespace {

#define ROUTINE(method, routine, ...) \
    { method, routine, #routine __VA_OPT__(, ) __VA_ARGS__ }

// In the byte order of the names.
// clang-format off
constexpr routineInfo routines[] = {
    ROUTINE("AddDriveToTesselPool", FsaifExAddDrivetoTesselPool, Enter | Success),
    ROUTINE("AssignSpares", FsaifExAssignSpare, Renew | Trace),
    ROUTINE("ChangeTaskPriority", FsaifExJobTaskPriorityChange),
    ROUTINE("CheckParityConsistency", FsaifExCheckParityConsistency),
    ROUTINE("ClearConfig", FsaifExClearConfig, Renew | NeedsKey),
    ROUTINE("ClearControllerLog", FsaifExClearControllerLog, Enter),
    ROUTINE("ClearTesselPool", FsaifExClearTesselPool, NeedsKey | Trace | Enter | Success),
    ROUTINE("CreateJBOD", FsaifExCreateJBOD, Renew | Enter | Success),
    ROUTINE("CreateOrModifyElementFromElements", FsaifExNothing),
    ROUTINE("CreateOrModifyElementFromStoragePool", FsaifExNothing),
    ROUTINE("CreateOrModifyStoragePool", FsaifExCreateOrModifyStoragePool, Renew | Scope),
    ROUTINE("CreateSetting", FsaifExCreateSetting, Scope),
    ROUTINE("CreateVD", FsaifExCreateVD, Renew),
    ROUTINE("DeleteJBOD", FsaifExDeleteJBOD, Enter | Success),
    ROUTINE("DeleteMultipleVD", FsaifExDeleteMultipleVD, Renew | NeedsKey),
    ROUTINE("DeleteStoragePool", FsaifExDeleteStoragePool, Renew | Scope),
    ROUTINE("DeleteVD", FsaifExDeleteVD, Renew | NeedsKey),
    ROUTINE("ForceOffline", FsaifExForceOffline, Enter, "Returning success form downharddrive"),
    ROUTINE("GetAdvanceStat", FsaifExGetControllerLog, Enter),
    ROUTINE("GetAvailableExtents", FsaifExGetAvailableExtents, Scope),
    ROUTINE("GetControllerBaseCodeLog", FsaifExGetControllerBaseCodeLog, Enter),
    ROUTINE("GetFeatutreList", FsaifExGetFeatureList),
    ROUTINE("GetFile", FsaifExGetFile, Enter, "FsaifExGetFile Exit"),
    ROUTINE("GetPartition", FsaifExGetPDChunk),
    ROUTINE("GetPerformanceModeParams", FsaifExGetPerfModeParams),
    ROUTINE("GetSupportedSizeRange", FsaifExNothing),
    ROUTINE("GetSupportedSizes", FsaifExNothing),
    ROUTINE("GetVDPartition", FsaifExGetVDChunk),
    ROUTINE("GetXmlConfig", FsaifExGetXmlConfig, Success),
    ROUTINE("HasTesselDirtyData", FsaifExHasTesselDirtyData, Trace | Enter | Success),
    ROUTINE("InitVD", FsaifExInitVD, Enter | Success),
    ROUTINE("InitializePD", FsaifExInitPD, Enter | Success),
    ROUTINE("InstallOrUpgradeFirmware", FsaifExInstallOrUpgradeFirmware, Scope | NeedsKey),
    ROUTINE("LocateEnclosure", FsaifExLocateEnclosure, Trace),
    ROUTINE("LocatePhysicalDisk", FsaifExLocatePhysicalDisk, Trace, nullptr, "LOCATE: Failed!", "LOCATE not invoked!"),
    ROUTINE("LocateVirtualDisk", FsaifExLocateVirtualDisk, Trace, nullptr, "LOCATE: Failed!", "LOCATE not invoked!"),
    ROUTINE("ModifyVD", FsaifExModifyVD, Renew | Enter | Success),
    ROUTINE("RebuildStorageExtent", FsaifExRebuildStorageExtent),
    ROUTINE("RemoveDriveFromTesselPool", FsaifExRemoveDrivetoTesselPool, Enter | Success),
    ROUTINE("RepairParity", FsaifExRepairParity),
    ROUTINE("RequestStateChange", FsaifExJobRequestedStateChange),
    ROUTINE("Rescan", FsaifExRescan, Refresh | NeedsKey | Enter),
    ROUTINE("ResetAdvStat", FsaifExResetAdvancedStats, Refresh | NeedsKey | Enter, nullptr, "FsaifExResetAdvancedStats exits with Failure"),
    ROUTINE("RestoreConfig", FsaifExRestoreConfig, Renew, "Returning success from fsaifPlayConfig", "Failed to execute fsaifPlayConfig"),
    ROUTINE("ReturnToStoragePool", FsaifExNothing),
    ROUTINE("SaveConfig", FsaifExSaveConfig),
    ROUTINE("SecureErase", FsaifExSecureErase, Enter | Success, nullptr, nullptr, "FsaifExSecureErase exits without calling RIR Func"),
    ROUTINE("SetAdvStat", FsaifExSetAdvancedStats, Refresh | NeedsKey | Enter, nullptr, "FsaifExSetAdvancedStats exits with Failure"),
    ROUTINE("SetAlarmState", FsaifExSetAlarmState, Refresh | Trace | Success),
    ROUTINE("SetConnectorFunctionalMode", FsaifExSetConnectorFunctionalMode, Refresh,
            "Returning success from fsaifSetConnectorFunctionalMode", "Failed to execute fsaifSetConnectorFunctionalMode"),
    ROUTINE("SetDefLDTaskPriority", FsaifExSetDefTaskPrio, Refresh | Enter | Success),
    ROUTINE("SetFunctionalMode", FsaifExSetFunctionalMode, Refresh,
            "Returning success from fsaifSetFunctionalMode", "Failed to execute fsaifSetFunctionalMode"),
    ROUTINE("SetPDWriteCacheMode", FsaifExSetPDWriteCacheMode, Refresh | Enter | Success),
    ROUTINE("SetTesselDirtyPageThreshold", FsaifExSetTesselDirtyPageThreshold, Refresh | Trace | Enter | Success),
    ROUTINE("SetTesselFetchRate", FsaifExSetTesselFetchRate, Refresh | Trace | Enter | Success),
    ROUTINE("SetTesselWrite", FsaifExSetTesselWrite, Refresh | Trace | Enter | Success),
    ROUTINE("StartPDTask", FsaifExStartPDTask, Enter | Success),
    ROUTINE("StartTesselCoherency", FsaifExStartTesselCoherencyCheck, Trace | Enter | Success),
    ROUTINE("UnassignSpares", FsaifExUnassignSpare, Trace),
    ROUTINE("UninitializeHardDriveSet", FsaifExUninitializeHardDriveSet, NeedsKey,
            "Returning success from fsaifUninitializeHardDriveSet", "Failed to execute fsaifUninitializeHardDriveSet"),
    ROUTINE("UninitializePD", FsaifExUninitializePD, Enter,
            "Returning success from fsaifUninitializeHardDriveSet", "Failed to execute fsaifUninitializeHardDriveSet"),
    ROUTINE("VerifyUser", FsaifExVerifyUser),
    ROUTINE("VerifyVD", FsaifExVerifyVD, Enter | Success),
    ROUTINE("appendFile", FsaifExAppendFile, Scope),
    ROUTINE("createFile", FsaifExCreateFile, Scope),
    ROUTINE("createSequencedFiles", FsaifExCreateSequencedFiles, Scope),
    ROUTINE("deleteFile", FsaifExDeleteFile, Scope),
    ROUTINE("flashExpanderImage", FsaifExFlashExpanderImage, 0, "flashExpanderImage succeeded", "flashExpanderImage failed"),
    ROUTINE("forceOnline", FsaifExForceOnlineLogicalDrive, Renew | Enter,
            "Returning success from FsaifExForceOnlineLogicalDrive", "Return failure from FsaifExForceOnlineLogicalDrive"),
    ROUTINE("getMaxNumTesselAssignedDrives", FsaifExGetMaxNumTesselAssignedDrives, Trace | Enter | Success),
    ROUTINE("getNumTesselAssignedDrives", FsaifExGetNumTesselAssignedDrives, Trace | Enter | Success),
    ROUTINE("getRoutineList", getSupportedRoutines, Trace),
    ROUTINE("listDirectory", FsaifExNothing),
    ROUTINE("protectHardDriveSet", FsaifExProtectHardDriveSet, 0, "fsaifProtectHardDriveSet succeeded", "fsaifProtectHardDriveSet failed"),
    ROUTINE("readFile", FsaifExReadFile, Scope),
    ROUTINE("schedule", FsaifExSchedule),
    ROUTINE("setGlobalMaxSASPhyLinkRate", FsaifExSetGlobalMaxSASPhyLinkRate, Refresh,
            "Returning success from fsaifSetGlobalMaxSASPhyLinkRate", "Failed to execute fsaifSetGlobalMaxSASPhyLinkRate"),
    ROUTINE("setGlobalPhysicalDevicesWriteCachePolicy", FsaifExSetGlobalPhysicalDevicesWriteCachePolicy, Refresh,
            "Returning success from fsaifSetGlobalPhysicalDevicesWriteCachePolicy",
            "Failed to execute fsaifSetGlobalPhysicalDevicesWriteCachePolicy"),
    ROUTINE("setTesselBgCheck", FsaifExSetTesselBgCheck, Refresh | Trace | Enter | Success),
    ROUTINE("setTesselRWFactor", FsaifExSetTesselRWFactor, Refresh | Trace | Enter, "Returning success from FsaifExSetTesselRWFactor"),
    ROUTINE("setTesselWriteDisableAll", FsaifExSetTesselWriteDisableAll, Refresh | Trace | Enter,
            "Returning success from FsaifExSetTesselWriteDisableAll"),
    ROUTINE("upgradeSASDriveMicrocode", FsaifExFlashSasHarddrive, Refresh,
            "fsaifFlashSasHarddrive succeeded", "fsaifFlashSasHarddrive failed"),
    ROUTINE("upgradeSATADriveMicrocode", FsaifExFlashSATADriveMicrocode, Refresh,
            "flashSATADriveMicrocode succeeded", "flashSATADriveMicrocode failed"),
};
// clang-format on
#undef ROUTINE

constexpr auto byName = [](const routineInfo& routine) { return std::string_view(routine.method); };
static_assert(std::ranges::is_sorted(routines, {}, byName));

_FSAIF_Return run(const routineInfo& routine, Call& call) {
    std::optional<WyxTraceScope> scope;
    if (routine.traits & Scope) scope.emplace("QorRIRIfExecute::" + std::string(routine.name) + "()");
    std::optional<rirMethodTrace> trace;
    if (routine.traits & Trace) trace.emplace(routine.name);
    if (routine.traits & Enter) WyxLogMsg(4, "%s Enter", routine.name);
    const _FSAIF_Return result = routine.run(call);
    if (result == FSAIF_SUCCESS && (routine.traits & Success)) WyxLogMsg(4, "Returning success form %s", routine.name);
    if (const char* line = result == FSAIF_SUCCESS ? routine.success : routine.failure) WyxLogMsg(4, "%s", line);
    return result;
}

} // namespace

_FSAIF_Return Routines::execute(const qor::cim::fwf::CIMObjectPath& path, const std::string& method,
                                const qor::cim::fwf::CIMMethodParam& in, qor::cim::fwf::CIMMethodParam& out) {
    const auto routine = std::ranges::lower_bound(routines, method, {}, byName);
    if (routine == std::end(routines) || routine->method != method) return FSAIF_NOT_IMPL;

    RirIfEventManager& events = RirIfEventManager::getInstance();
    const std::scoped_lock processor(events.eventProcessorMutex);
    const std::scoped_lock library(storlibGuard);
    Call call(*routine, path, in, out);
    try {
        const _FSAIF_Return result = run(*routine, call);
        if (result == FSAIF_SUCCESS && (routine->traits & Renew)) renewSnapshot(QorRIRInterface::getInstance().getStorLibPlugin());
        if (result == FSAIF_SUCCESS && (routine->traits & Refresh)) events.invokeCallBack({.flags = uPollEvent::whole});
        return result;
    } catch (_FSAIF_Return early) {
        return early;
    }
}

_FSAIF_Return getSupportedRoutines(Call& call) {
    std::vector<std::string> names;
    for (const routineInfo& routine : routines) names.emplace_back(routine.method);
    call.out<std::vector<std::string>>("Routine_List", names);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExSchedule(Call& call) {
    call.out<bool>("supported", false);
    return FSAIF_SUCCESS;
}

// Methods of the standard classes that a client may call and that have no effect here.
_FSAIF_Return FsaifExNothing(Call&) { return FSAIF_SUCCESS; }
