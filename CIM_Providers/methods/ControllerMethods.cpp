// Methods that act on a whole controller, its SSD cache pool, its enclosures and its tasks.
#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "Command/Qor/common/rir_types.h"

using std::string;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// ---- The SSD cache pool. Of several controllers in the path the last one counts. ----

_FSAIF_Return FsaifExAddDrivetoTesselPool(Call& call) { return fsaifAddDriveToTesselPool(call.disk(), call.ret); }

_FSAIF_Return FsaifExRemoveDrivetoTesselPool(Call& call) {
    PdiskList disks;
    for (const auto& key : call.path.keys()) {
        const auto disk = key.name() == "DDDeviceID" ? _pdiskIdf::parse(key.text()) : std::nullopt;
        if (!disk) continue;
        WyxLogMsg(4, " %s for PD - %u_%u_%u", call.routine.name, disk->controller, disk->channel, disk->device);
        disks.push_back(*disk);
    }
    return fsaifRemoveDriveFromTesselPool(disks, call.ret);
}

_FSAIF_Return FsaifExClearTesselPool(Call& call) { return fsaifClearTesselPool(call.controller(true), call.ret); }
_FSAIF_Return FsaifExStartTesselCoherencyCheck(Call& call) { return fsaifStartTesselCoherencyCheck(call.controller(true), call.ret); }
_FSAIF_Return FsaifExSetTesselWriteDisableAll(Call& call) { return fsaifSetTesselWriteDisableAll(call.controller(true), call.ret); }

// The controller gives either answer as an error.
_FSAIF_Return FsaifExHasTesselDirtyData(Call& call) {
    _FSAIF_Return result = fsaifIsTesselHasDirtyData(call.controller(true), call.ret);
    const int status = call.ret.getAPIReturn();
    if (result == FSAIF_FW_FAILURE && (status == RIR_STS_TESSEL_DIRTY || status == RIR_STS_TESSEL_CLEAN)) result = FSAIF_SUCCESS;
    if (result == FSAIF_SUCCESS) call.out<u32>("DirtyDataStatus", status);
    return result;
}

_FSAIF_Return FsaifExSetTesselFetchRate(Call& call) {
    const auto rate = static_cast<u32>(call.in<u64>("FetchRate", "No valid data for Fetch Rate"));
    return fsaifSetTesselFlushAndFetchRate(call.controller(true), rate, call.ret);
}

_FSAIF_Return FsaifExSetTesselDirtyPageThreshold(Call& call) {
    const u32 threshold = call.in<u32>("Threshold");
    return fsaifSetDirtyPageThresholdValue(call.controller(true), threshold, call.ret);
}

_FSAIF_Return FsaifExSetTesselWrite(Call& call) {
    const bool enable = call.in<bool>("enableWriteTesselCaching", "No valid data for EnableWriteTesselCaching");
    return fsaifSetTesselWrite(call.controller(true), enable, call.ret);
}

_FSAIF_Return FsaifExSetTesselBgCheck(Call& call) {
    const bool enable = call.in<bool>("enableTesselBgCheck", "No valid data for EnableTesselBgCheck");
    return fsaifSetTesselBgCheck(call.controller(), enable, call.ret);
}

_FSAIF_Return FsaifExSetTesselRWFactor(Call& call) {
    const u32 read = call.in<u32>("readFactor", "No valid data for Read Factor");
    const u32 write = call.in<u32>("writeFactor", "No valid data for Write Factor");
    return fsaifSetTesselRWFactor(call.controller(true), read, write, call.ret);
}

namespace {

_FSAIF_Return count(Call& call, const char* name, _FSAIF_Return (&read)(u16, u64&, Ret&)) {
    u64 drives = 0;
    const _FSAIF_Return result = read(call.controller(true), drives, call.ret);
    if (result == FSAIF_SUCCESS) call.out<u64>(name, drives);
    return result;
}

} // namespace

_FSAIF_Return FsaifExGetMaxNumTesselAssignedDrives(Call& call) { return count(call, "maxNumDrives", fsaifExGetMaxNumTesselAssignedDrives); }
_FSAIF_Return FsaifExGetNumTesselAssignedDrives(Call& call) { return count(call, "numDrives", fsaifExGetNumTesselAssignedDrives); }

// ---- Settings ----

_FSAIF_Return FsaifExSetAdvancedStats(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(4, "FsaifExSetAdvancedStats for CtrlrID - %d", controller);
    const bool enable = call.in<u32>("bEnable", "bEnable not present at all", 5) == 1;
    const _FSAIF_Return result = fsaifSetStatisticDataCollectionMode(controller, enable, call.ret);
    call.out<u32>("RirStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExResetAdvancedStats(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(4, "FsaifExResetAdvancedStats for CtrlrID - %d", controller);
    const _FSAIF_Return result = fsaifResetStatisticsCounters(controller, call.ret);
    call.out<u32>("RirStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExSetDefTaskPrio(Call& call) {
    const auto priority = EnumPriorityLevel(call.in<u16>("priority"));
    return FsaifSetDefaultLDTaskPriority(call.controller(), priority, call.in<bool>("bApplyToRunningTasks"), call.ret);
}

_FSAIF_Return FsaifExSetAlarmState(Call& call) {
    return manageAlarmStatus(call.controller(), EnumAlarmState(call.in<u16>("AlarmState", "No valid data for Alarm State")));
}

_FSAIF_Return FsaifExSetFunctionalMode(Call& call) {
    const auto mode = EnumFunctionalMode(call.in<u32>("FunctionalModeType", "No valid data for Functional Mode"));
    return fsaifSetFunctionalMode(call.controller(), mode, call.ret);
}

_FSAIF_Return FsaifExSetConnectorFunctionalMode(Call& call) {
    const u32 mode = call.in<u32>("ConnectorFunctionalMode", "No valid data for Connector Functional Mode");
    return fsaifSetConnectorFunctionalMode(call.controller(), mode, call.ret);
}

_FSAIF_Return FsaifExSetGlobalPhysicalDevicesWriteCachePolicy(Call& call) {
    const u8 policy = call.in<u8>("GlobalPhysicalDevicesWriteCachePolicy", "No valid data for Global Physical Devices Write Cache Policy");
    return fsaifSetGlobalPhysicalDevicesWriteCachePolicy(call.controller(), EnumGlobalPhysicalDevicesWriteCachePolicy(policy), call.ret);
}

_FSAIF_Return FsaifExSetGlobalMaxSASPhyLinkRate(Call& call) {
    const u8 rate = call.in<u8>("GlobalMaxSASPhyLinkRate", "No valid data for Global Max SAS Phy Link Rate");
    return fsaifSetGlobalMaxSASPhyLinkRate(call.controller(), EnumGlobalMaxSASPhyLinkRate(rate), call.ret);
}

// The key is the controller's number and the mode: "0_7", "0_MIN". The outputs are the properties of the instance of that mode.
_FSAIF_Return FsaifExGetPerfModeParams(Call& call) {
    static constexpr const char* flags[] = {"RepPreFetchFlag", "IOSortFlag",      "InsertLRU",        "DynamicShare",
                                            "ReadLoadByPass",  "WriteLoadByPass", "LargeWriteByPass", "IOCoal"};
    static constexpr const char* values[] = {
        "CacheMaxDirty",         "CacheDemandFlushThr", "CachePageSize",          "CacheReservedForInactive",
        "CacheAdditionalWrites", "CacheMinFlushStripe", "CacheBypassWriteIOSize", "IOLimitSataHdd",
        "IOLimitSataSsd",        "IOLimitSasHdd",       "IOLimitSasSsd",          "R1SeqReadLowQDThreshold"};
    constexpr int firstValue = 32;
    const auto key = call.key("PerfMode");
    if (!key) return FSAIF_INVALID_PARAM;
    const auto text = [&](u32 part) { return qor::cim::fwf::CommonFunctions::getStringAt(*key, part); };
    const string name = text(2);
    const int mode = strcasecmp(name.c_str(), "MIN") == 0   ? performanceMinimum
                     : strcasecmp(name.c_str(), "MAX") == 0 ? performanceMaximum
                                                            : std::atoi(name.c_str());
    PERF_MODE_PARAMS found{};
    const _FSAIF_Return result = fsaifGetPerfModeParams(std::atoi(text(1).c_str()), EnumPerformanceMode(mode), found, call.ret);
    if (result != FSAIF_SUCCESS) return result;

    const auto valid = [&](std::size_t bit) { return found.mask >> bit & 1; };
    call.out<string>("PerfMode",
                     found.mode == performanceMinimum   ? "MIN"
                     : found.mode == performanceMaximum ? "MAX"
                                                        : std::to_string(found.mode),
                     true);
    for (std::size_t i = 0; i < std::size(flags); ++i)
        if (valid(i)) call.out<bool>(flags[i], found.flags >> i & 1);
    for (std::size_t i = 0; i < std::size(values); ++i)
        if (valid(firstValue + i)) call.out<u8>(values[i], found.values[i]);
    if (valid(firstValue + std::size(values))) call.out<u32>("R1SeqDetectionThreshold", found.r1SeqDetectionThreshold);
    return FSAIF_SUCCESS;
}

// What the cache shows of the controller, without its prefix: limits first, then names and values of all capabilities.
_FSAIF_Return FsaifExGetFeatureList(Call& call) {
    static constexpr const char* limits[] = {
        "MaxLogicalDrives",        "MaxArrays",        "MaxSpannedArrays", "MaxChannels",         "MaxIDs",
        "MaxDevsPerArray",         "MaxControllers",   "MaxJBODs",         "MaxConfiguredDrives", "MaxGlobalSpares",
        "MaxDedSparePerLD",        "MaxLDMembers",     "MaxRAID0Members",  "MaxRAID5Members",     "MaxRAIDVolumeMembers",
        "MaxSpannedVolumeMembers", "MaxTopLevelLDs",   "MaxSnapshots",     "MaxStripeSize",       "MinStripeSize",
        "MaxNumberOfPHYs",         "MaxSASPorts",      "MaxRAID1EMembers", "MaxRAID5EEMembers",   "MaxRAID6Members",
        "MaxRAID6MajCycle",        "MaxRAID10Members", "MaxRAID50Members", "MaxRAID60Members",    "PirelCacheFetchRate"};
    if (call.path.keys().empty()) return FSAIF_INVALID_PARAM;
    std::vector<qor::cim::fwf::CIMInstance> found;
    if (QorCacheManager::getInstance(true).getRepositoryObject(QOR_CONTROLLER, "", call.path.keys(), false, found) != 0 ||
        found.size() != 1)
        return FSAIF_INVALID_OBJECT_REF;
    const auto source = [&](const string& name) { return found.front().getPropertyByName("CS" + name); };

    for (const string name : limits) {
        const auto* value = source(name);
        if (!value && name == "PirelCacheFetchRate") continue; // only controllers with an SSD cache have it
        const auto narrow = value ? value->first<u16>() : std::nullopt;
        const auto wide = value ? value->first<u32>() : std::nullopt;
        if (narrow)
            call.out<u16>(name.c_str(), *narrow);
        else if (wide)
            call.out<u32>(name.c_str(), *wide);
        else
            return FSAIF_INVALID_PARAM;
    }
    const auto *names = source("featPropNames"), *values = source("featPropValues");
    if (!names) return FSAIF_INVALID_PARAM;
    const std::vector<string> all = names->getStringValue().values;
    call.out<std::vector<string>>("FeatNames", all);
    if (!values || values->getUint32Value().values.size() != all.size()) return FSAIF_INVALID_PARAM;
    call.out<std::vector<u32>>("FeatValues", values->getUint32Value().values);
    return FSAIF_SUCCESS;
}

// ---- Enclosures and firmware ----

_FSAIF_Return FsaifExLocateEnclosure(Call& call) {
    const bool blink = call.in<bool>("locateIN");
    const auto enclosure = _pdiskIdf::parse(call.key("Tag").value_or(""));
    if (!enclosure) refuse(FSAIF_CACHE_OBJECT_NOT_FOUND, "LOCATE Not invoked!");
    const u64 place = u64{enclosure->channel} << 32 | enclosure->device;
    const _FSAIF_Return result =
        oxuifBlinkEnclosure(static_cast<u16>(enclosure->controller), place, blink ? identifyBlink : identifyStop, call.ret);
    if (result != FSAIF_SUCCESS) WyxLogMsg(2, "LOCATE Failed!");
    return result;
}

_FSAIF_Return FsaifExFlashExpanderImage(Call& call) {
    const auto expander = _pdiskIdf::parse(call.in<string>("expanderIdentifiers"));
    const string image = call.in<string>("flashExpanderImage");
    const u32 packetSize = call.in<u32>("packetSize");
    const auto type = EnumSES2EnclosureUpgradeType(call.in<u16>("TYPE"));
    const u16 mode = call.in<u16>("mode");
    if (!expander) throw FSAIF_INVALID_PARAM;
    return flashExpanderImage(*expander, image, type, packetSize, mode, call.ret);
}

_FSAIF_Return FsaifExInstallOrUpgradeFirmware(Call& call) {
    const u16 controller = call.controller();
    const string image = call.in<string>("fwImagesAbsPath", "AbsolutePath is empty, it is a mandatory field", 2, FSAIF_FAIL);
    WyxLogMsg(4, "[InstallOrUpgradeFirmware] New fwImagesAbsPath = %s", image.c_str());
    return fsaifUpgradeControllerFirmware(controller, image, call.ret);
}

// ---- Tasks ----

namespace {

// A task has the number of its controller and its own: "0_17", which looks like a logical drive.
_vdiskIdf taskOf(const Call& call) {
    if (call.inputs.getArgumentByName("TimeoutPeriod")) refuse(FSAIF_INVALID_PARAM, "Use Of Timeout Parameter Not Supported");
    const auto task = _vdiskIdf::parse(call.key("InstanceID").value_or(""));
    if (!task) throw FSAIF_INVALID_PARAM;
    return *task;
}

_FSAIF_Return setPriority(Call& call, const _vdiskIdf& task, int priority) {
    const _FSAIF_Return result = FsaifSetTaskPriority(static_cast<u16>(task.controller), task.drive, EnumPriorityLevel(priority), call.ret);
    if (result != FSAIF_SUCCESS) WyxLogMsg(2, "Failed to execute FsaifSetTaskPriority");
    return result;
}

} // namespace

_FSAIF_Return FsaifExJobRequestedStateChange(Call& call) {
    constexpr u16 suspend = 3, kill = 5, lowPriority = 32768, highPriority = 32770;
    const u16 state = call.in<u16>("RequestedState", "RequestedState is empty, it is a mandatory field", 2);
    const _vdiskIdf task = taskOf(call);
    if (state >= lowPriority && state <= highPriority) return setPriority(call, task, state - lowPriority);
    if (state < suspend || state > kill) refuse(FSAIF_INVALID_PARAM, "Invalid RequestedState Parameter Value");
    const _FSAIF_Return result = FsaifAbortTask(static_cast<u16>(task.controller), task.drive, call.ret);
    if (result != FSAIF_SUCCESS) WyxLogMsg(2, "Failed to execute FsaifAbortTask");
    return result;
}

_FSAIF_Return FsaifExJobTaskPriorityChange(Call& call) {
    const u16 priority = call.in<u16>("PriorityLevel", "priorityLevel is empty, it is a mandatory field", 2);
    return setPriority(call, taskOf(call), priority);
}
