// Methods that act on a whole controller, its SSD cache pool, its enclosures and its tasks.
#include <strings.h>

#include <cstdlib>
#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "Command/Qor/common/rir_types.h"

using std::string;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// ---- The SSD cache pool. Of several controllers in the path the last one counts. ----

_FSAIF_Return FsaifExAddDrivetoTesselPool(Call& call) {
    const _pdiskIdf disk = call.disk();
    return changeAll("fsaifAddDriveToTesselPool", call.ret, disk.controller, {disk}, &StorLibPlugin::addDriveToTesselPool);
}

_FSAIF_Return FsaifExRemoveDrivetoTesselPool(Call& call) {
    PdiskList disks;
    for (const auto& key : call.path.keys()) {
        const auto disk = key.name() == "DDDeviceID" ? _pdiskIdf::parse(key.text()) : std::nullopt;
        if (!disk) continue;
        WyxLogMsg(4, " %s for PD - %u_%u_%u", call.routine.name, disk->controller, disk->channel, disk->device);
        disks.push_back(*disk);
    }
    if (disks.empty()) refuse(FSAIF_INVALID_PARAM, "[OXUIF] Pdisk list empty!");
    return changeAll("fsaifRemoveDriveFromTesselPool", call.ret, disks[0].controller, disks, &StorLibPlugin::removeDriveFromTesselPool);
}

_FSAIF_Return FsaifExClearTesselPool(Call& call) {
    return changeAsKnown("fsaifClearTesselPool", call.ret, call.controller(true), &StorLibPlugin::clearTesselPool);
}
_FSAIF_Return FsaifExStartTesselCoherencyCheck(Call& call) {
    return changeAsKnown("fsaifStartTesselCoherencyCheck", call.ret, call.controller(true), &StorLibPlugin::startTesselCoherencyCheck);
}
_FSAIF_Return FsaifExSetTesselWriteDisableAll(Call& call) {
    return changeAsKnown("fsaifSetTesselWriteDisableAll", call.ret, call.controller(true), &StorLibPlugin::setPreferredTesselWriteCache,
                         tesselWriteCacheDisabled, tesselPolicyDefault);
}

// The controller gives either answer as an error.
_FSAIF_Return FsaifExHasTesselDirtyData(Call& call) {
    const Addr controller(call.controller(true));
    _FSAIF_Return result = callLibrary("fsaifIsTesselHasDirtyData", call.ret,
                                       [&](StorLibPlugin& library) { return library.isTesselHasDirtyData(controller); });
    const int status = call.ret.getAPIReturn();
    if (result == FSAIF_FW_FAILURE && (status == RIR_STS_TESSEL_DIRTY || status == RIR_STS_TESSEL_CLEAN)) result = FSAIF_SUCCESS;
    if (result == FSAIF_SUCCESS) call.out<u32>("DirtyDataStatus", status);
    return result;
}

_FSAIF_Return FsaifExSetTesselFetchRate(Call& call) {
    const auto rate = static_cast<u32>(call.in<u64>("FetchRate", "No valid data for Fetch Rate"));
    return changeAsKnown("fsaifSetTesselFlushAndFetchRate", call.ret, call.controller(true), &StorLibPlugin::setTesselFlushAndFetchRate,
                         rate);
}

_FSAIF_Return FsaifExSetTesselDirtyPageThreshold(Call& call) {
    const u32 threshold = call.in<u32>("Threshold");
    return changeAsKnown("fsaifSetDirtyPageThresholdValue", call.ret, call.controller(true), &StorLibPlugin::setDirtyPageThresholdValue,
                         threshold);
}

_FSAIF_Return FsaifExSetTesselWrite(Call& call) {
    const bool enable = call.in<bool>("enableWriteTesselCaching", "No valid data for EnableWriteTesselCaching");
    return changeAsKnown("fsaifSetTesselWrite", call.ret, call.controller(true), &StorLibPlugin::setTesselWrite, enable);
}

_FSAIF_Return FsaifExSetTesselBgCheck(Call& call) {
    const bool enable = call.in<bool>("enableTesselBgCheck", "No valid data for EnableTesselBgCheck");
    return changeAsKnown("fsaifSetTesselBgCheck", call.ret, call.controller(), &StorLibPlugin::enableTesselCoherencyCheck, enable);
}

_FSAIF_Return FsaifExSetTesselRWFactor(Call& call) {
    const u32 read = call.in<u32>("readFactor", "No valid data for Read Factor");
    const u32 write = call.in<u32>("writeFactor", "No valid data for Write Factor");
    return changeAsKnown("fsaifSetTesselRWFactor", call.ret, call.controller(true), &StorLibPlugin::setTesselRWFactor, read, write);
}

namespace {

// Of the last snapshot.
_FSAIF_Return count(Call& call, const char* name, const char* output, u32 (Adapter::*drives)() const) {
    const u16 controller = call.controller(true);
    return callLibrary(name, call.ret, [&](StorLibPlugin&) {
        const Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
        if (!adapter) throw FSAIF_INVALID_OBJECT_REF;
        call.out<u64>(output, (adapter->*drives)());
        return Ret();
    });
}

} // namespace

_FSAIF_Return FsaifExGetMaxNumTesselAssignedDrives(Call& call) {
    return count(call, "fsaifExGetMaxNumTesselAssignedDrives", "maxNumDrives", &Adapter::getMaxNumTesselAssignedDrives);
}
_FSAIF_Return FsaifExGetNumTesselAssignedDrives(Call& call) {
    return count(call, "fsaifExGetNumTesselAssignedDrives", "numDrives", &Adapter::getNumTesselAssignedDrives);
}

// ---- Settings ----

_FSAIF_Return FsaifExSetAdvancedStats(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(4, "FsaifExSetAdvancedStats for CtrlrID - %d", controller);
    const bool enable = call.in<u32>("bEnable", "bEnable not present at all", 5) == 1;
    const _FSAIF_Return result =
        changeAsKnown("fsaifSetStatisticDataCollectionMode", call.ret, controller, &StorLibPlugin::setStatisticDataCollectionMode, enable);
    call.out<u32>("RirStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExResetAdvancedStats(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(4, "FsaifExResetAdvancedStats for CtrlrID - %d", controller);
    const _FSAIF_Return result =
        changeAsKnown("fsaifResetStatisticsCounters", call.ret, controller, &StorLibPlugin::resetStatisticsCounters);
    call.out<u32>("RirStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExSetDefTaskPrio(Call& call) {
    const auto priority = EnumPriorityLevel(call.in<u16>("priority"));
    const bool toRunning = call.in<bool>("bApplyToRunningTasks");
    return change("FsaifSetDefaultLDTaskPriority", call.ret, call.controller(), &StorLibPlugin::setDefaultLDTaskPriority, priority,
                  toRunning);
}

_FSAIF_Return FsaifExSetAlarmState(Call& call) {
    const auto state = EnumAlarmState(call.in<u16>("AlarmState", "No valid data for Alarm State"));
    return changeAsKnown("manageAlarmStatus", call.ret, call.controller(), &StorLibPlugin::setAlarmState, state);
}

_FSAIF_Return FsaifExSetFunctionalMode(Call& call) {
    const auto mode = EnumFunctionalMode(call.in<u32>("FunctionalModeType", "No valid data for Functional Mode"));
    return hide21(change("fsaifSetFunctionalMode", call.ret, call.controller(), &StorLibPlugin::setFunctionalMode, mode));
}

_FSAIF_Return FsaifExSetConnectorFunctionalMode(Call& call) {
    const u32 mode = call.in<u32>("ConnectorFunctionalMode", "No valid data for Connector Functional Mode");
    return hide21(change("fsaifSetConnectorFunctionalMode", call.ret, call.controller(), &StorLibPlugin::setConnectorFunctionalMode, mode));
}

_FSAIF_Return FsaifExSetGlobalPhysicalDevicesWriteCachePolicy(Call& call) {
    const auto policy = EnumGlobalPhysicalDevicesWriteCachePolicy(
        call.in<u8>("GlobalPhysicalDevicesWriteCachePolicy", "No valid data for Global Physical Devices Write Cache Policy"));
    return hide21(change("fsaifSetGlobalPhysicalDevicesWriteCachePolicy", call.ret, call.controller(),
                         &StorLibPlugin::setGlobalPhysicalDevicesWriteCachePolicy, policy));
}

_FSAIF_Return FsaifExSetGlobalMaxSASPhyLinkRate(Call& call) {
    const auto rate = EnumGlobalMaxSASPhyLinkRate(call.in<u8>("GlobalMaxSASPhyLinkRate", "No valid data for Global Max SAS Phy Link Rate"));
    return hide21(
        changeAsKnown("fsaifSetGlobalMaxSASPhyLinkRate", call.ret, call.controller(), &StorLibPlugin::setGlobalMaxSASPhyLinkRate, rate));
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
    const _FSAIF_Return result = callLibrary("fsaifGetPerfModeParams", call.ret, [&](StorLibPlugin& library) {
        return library.GetPerfModeParameters(Addr(std::atoi(text(1).c_str())), EnumPerformanceMode(mode), found);
    });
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
        if (!value && (name == "PirelCacheFetchRate" || name == "MaxRAID6MajCycle")) continue; // without an SSD cache, without RAID 6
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
    const _FSAIF_Return result =
        change("oxuifBlinkEnclosure", call.ret, *enclosure, &StorLibPlugin::identifyDevice, blink ? identifyBlink : identifyStop);
    if (result != FSAIF_SUCCESS) WyxLogMsg(2, "LOCATE Failed!");
    return result;
}

_FSAIF_Return FsaifExFlashExpanderImage(Call& call) {
    const auto expander = _pdiskIdf::parse(call.in<string>("expanderIdentifiers"));
    const string image = call.in<string>("flashExpanderImage");
    const u32 packetSize = call.in<u32>("packetSize");
    const auto type = EnumSES2EnclosureUpgradeType(call.in<u16>("TYPE"));
    const auto mode = static_cast<unsigned char>(call.in<u16>("mode"));
    if (!expander) throw FSAIF_INVALID_PARAM;
    return change("flashExpanderImage", call.ret, *expander, &StorLibPlugin::upgradeSES2EnclosureFirmware, image.c_str(), type, packetSize,
                  mode);
}

_FSAIF_Return FsaifExInstallOrUpgradeFirmware(Call& call) {
    const u16 controller = call.controller();
    const string image = call.in<string>("fwImagesAbsPath", "AbsolutePath is empty, it is a mandatory field", 2, FSAIF_FAIL);
    WyxLogMsg(4, "[InstallOrUpgradeFirmware] New fwImagesAbsPath = %s", image.c_str());
    const _FSAIF_Return result = change("fsaifUpgradeControllerFirmware", call.ret, controller, &StorLibPlugin::upgradeControllerFirmware,
                                        image.c_str(), false, false);
    return result == FSAIF_FW_FAILURE && call.ret.getAPIReturn() == RIR_STS_FLASH_IMAGE_NOT_SUPPORTED ? FSAIF_IMAGE_REFUSED : result;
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
    const _FSAIF_Return result =
        change("FsaifSetTaskPriority", call.ret, task.controller, &StorLibPlugin::setTaskPriority, task.drive, EnumPriorityLevel(priority));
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
    const _FSAIF_Return result = change("FsaifAbortTask", call.ret, task.controller, &StorLibPlugin::abortTask, task.drive);
    if (result != FSAIF_SUCCESS) WyxLogMsg(2, "Failed to execute FsaifAbortTask");
    return result;
}

_FSAIF_Return FsaifExJobTaskPriorityChange(Call& call) {
    const u16 priority = call.in<u16>("PriorityLevel", "priorityLevel is empty, it is a mandatory field", 2);
    return setPriority(call, taskOf(call), priority);
}
