// Methods about a whole controller, its settings, limits and firmware, and about its enclosures.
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

namespace {

// ---- Settings ----

_FSAIF_Return FsaifExSetAdvancedStats(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(logDebug, "FsaifExSetAdvancedStats for CtrlrID - %d", controller);
    const bool enable = call.in<u32>("bEnable", "bEnable not present at all", logInfo) == 1;
    const _FSAIF_Return result =
        changeAsKnown("fsaifSetStatisticDataCollectionMode", call.ret, controller, &StorLibPlugin::setStatisticDataCollectionMode, enable);
    call.out<u32>("RirStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExResetAdvancedStats(Call& call) {
    const u16 controller = call.controller();
    WyxLogMsg(logDebug, "FsaifExResetAdvancedStats for CtrlrID - %d", controller);
    const _FSAIF_Return result =
        changeAsKnown("fsaifResetStatisticsCounters", call.ret, controller, &StorLibPlugin::resetStatisticsCounters);
    call.out<u32>("RirStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExSetDefTaskPrio(Call& call) {
    const EnumPriorityLevel priority = priorityOf(call.in<u16>("priority"));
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
    return change("fsaifSetFunctionalMode", call.ret, call.controller(), &StorLibPlugin::setFunctionalMode, mode);
}

_FSAIF_Return FsaifExSetConnectorFunctionalMode(Call& call) {
    const u32 mode = call.in<u32>("ConnectorFunctionalMode", "No valid data for Connector Functional Mode");
    return change("fsaifSetConnectorFunctionalMode", call.ret, call.controller(), &StorLibPlugin::setConnectorFunctionalMode, mode);
}

_FSAIF_Return FsaifExSetGlobalPhysicalDevicesWriteCachePolicy(Call& call) {
    const auto policy = EnumGlobalPhysicalDevicesWriteCachePolicy(
        call.in<u8>("GlobalPhysicalDevicesWriteCachePolicy", "No valid data for Global Physical Devices Write Cache Policy"));
    return change("fsaifSetGlobalPhysicalDevicesWriteCachePolicy", call.ret, call.controller(),
                  &StorLibPlugin::setGlobalPhysicalDevicesWriteCachePolicy, policy);
}

_FSAIF_Return FsaifExSetGlobalMaxSASPhyLinkRate(Call& call) {
    const auto rate = EnumGlobalMaxSASPhyLinkRate(call.in<u8>("GlobalMaxSASPhyLinkRate", "No valid data for Global Max SAS Phy Link Rate"));
    return changeAsKnown("fsaifSetGlobalMaxSASPhyLinkRate", call.ret, call.controller(), &StorLibPlugin::setGlobalMaxSASPhyLinkRate, rate);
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
    const auto key = call.path.getKey("PerfMode");
    if (!key) return FSAIF_INVALID_PARAM;
    const auto text = [&](u32 part) { return qor::cim::fwf::CommonFunctions::getStringAt(*key, part); };
    const string name = text(2);
    const int mode = strcasecmp(name.c_str(), "MIN") == 0   ? performanceMinimum
                     : strcasecmp(name.c_str(), "MAX") == 0 ? performanceMaximum
                                                            : std::atoi(name.c_str());
    PERF_MODE_PARAMS found{};
    const _FSAIF_Return result = callLibrary("fsaifGetPerfModeParams", call.ret, [&] {
        return library().GetPerfModeParameters(Addr(std::atoi(text(1).c_str())), EnumPerformanceMode(mode), found);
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
    if (QorCacheManager::getInstance(true).getRepositoryObject(QOR_CONTROLLER, "", call.path.keys(), found) != 0 || found.size() != 1)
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
    const auto enclosure = _pdiskIdf::parse(call.path.getKey("Tag").value_or(""));
    if (!enclosure) refuse(FSAIF_CACHE_OBJECT_NOT_FOUND, "LOCATE Not invoked!");
    const _FSAIF_Return result = locate("oxuifBlinkEnclosure", call.ret, *enclosure, blink);
    if (result != FSAIF_SUCCESS) WyxLogMsg(logError, "LOCATE Failed!");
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
    const string image = call.in<string>("fwImagesAbsPath", "AbsolutePath is empty, it is a mandatory field", logError, FSAIF_FAIL);
    WyxLogMsg(logDebug, "[InstallOrUpgradeFirmware] New fwImagesAbsPath = %s", image.c_str());
    const _FSAIF_Return result = change("fsaifUpgradeControllerFirmware", call.ret, controller, &StorLibPlugin::upgradeControllerFirmware,
                                        image.c_str(), false, false);
    return result == FSAIF_FW_FAILURE && call.ret.getAPIReturn() == RIR_STS_FLASH_IMAGE_NOT_SUPPORTED ? FSAIF_IMAGE_REFUSED : result;
}

constexpr routineInfo rows[] = {
    ROUTINE("GetFeatutreList", FsaifExGetFeatureList),
    ROUTINE("GetPerformanceModeParams", FsaifExGetPerfModeParams),
    ROUTINE("InstallOrUpgradeFirmware", FsaifExInstallOrUpgradeFirmware, Scope | NeedsKey),
    ROUTINE("LocateEnclosure", FsaifExLocateEnclosure, Trace),
    ROUTINE("ResetAdvStat", FsaifExResetAdvancedStats, Refresh | NeedsKey | Enter, nullptr, "FsaifExResetAdvancedStats exits with Failure"),
    ROUTINE("SetAdvStat", FsaifExSetAdvancedStats, Refresh | NeedsKey | Enter, nullptr, "FsaifExSetAdvancedStats exits with Failure"),
    ROUTINE("SetAlarmState", FsaifExSetAlarmState, Refresh | Trace | Success),
    ROUTINE("SetConnectorFunctionalMode", FsaifExSetConnectorFunctionalMode, Refresh,
            "Returning success from fsaifSetConnectorFunctionalMode", "Failed to execute fsaifSetConnectorFunctionalMode"),
    ROUTINE("SetDefLDTaskPriority", FsaifExSetDefTaskPrio, Refresh | Enter | Success),
    ROUTINE("SetFunctionalMode", FsaifExSetFunctionalMode, Refresh, "Returning success from fsaifSetFunctionalMode",
            "Failed to execute fsaifSetFunctionalMode"),
    ROUTINE("flashExpanderImage", FsaifExFlashExpanderImage, 0, "flashExpanderImage succeeded", "flashExpanderImage failed"),
    ROUTINE("setGlobalMaxSASPhyLinkRate", FsaifExSetGlobalMaxSASPhyLinkRate, Refresh,
            "Returning success from fsaifSetGlobalMaxSASPhyLinkRate", "Failed to execute fsaifSetGlobalMaxSASPhyLinkRate"),
    ROUTINE("setGlobalPhysicalDevicesWriteCachePolicy", FsaifExSetGlobalPhysicalDevicesWriteCachePolicy, Refresh,
            "Returning success from fsaifSetGlobalPhysicalDevicesWriteCachePolicy",
            "Failed to execute fsaifSetGlobalPhysicalDevicesWriteCachePolicy"),
};

} // namespace

extern const RoutineRows controllerMethods = rows;
