// Changes of settings: a client modifies properties of a controller or pool, and each becomes a call of the storage library.
#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>
#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/CurrentController.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "storlib/util/StorTypes.h"

using qor::cim::fwf::CIMInstance;
using qor::cim::fwf::CIMProperty;
using std::string;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u8 = std::uint8_t;

namespace {

using Properties = std::vector<CIMProperty>;

const CIMProperty* named(const Properties& properties, const char* name) {
    const auto found = std::ranges::find(properties, name, &CIMProperty::name);
    return found == properties.end() ? nullptr : &*found;
}

void check(_FSAIF_Return result) {
    if (result != FSAIF_SUCCESS) throw result;
}

// A property without a value of its type counts as not given.
template <class T>
std::optional<T> given(const Properties& properties, const char* name) {
    const CIMProperty* property = named(properties, name);
    return property ? property->first<T>() : std::nullopt;
}

// Settings that the library takes together: the ones that are not given stay as they are.
template <class T, class Object>
T givenOrCached(const Properties& properties, const char* name, const Object& object) {
    if (const std::optional<T> value = given<T>(properties, name)) return *value;
    T value{};
    if (getCacheProperty(name, object, value) != FSAIF_SUCCESS) {
        WyxLogMsg(1, "! Failed to get '%s' from cache; Op aborted.", name);
        throw FSAIF_CACHE_ACCESS_FAILED;
    }
    return value;
}

bool anyGiven(const Properties& properties, std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* name) { return named(properties, name) != nullptr; });
}

// ---- Controllers ----

using Setter = std::optional<_FSAIF_Return>(u16 controller, const CIMProperty& property, Ret& ret);

template <class T, auto wrapper>
std::optional<_FSAIF_Return> set(u16 controller, const CIMProperty& property, Ret& ret) {
    const std::optional<T> value = property.first<T>();
    if (!value) return std::nullopt;
    const auto call = [&]<class Argument>(_FSAIF_Return (*function)(u16, Argument, Ret&)) {
        return function(controller, static_cast<Argument>(*value), ret);
    };
    return call(wrapper);
}

constexpr struct {
    const char* property;
    Setter* set;
    const char* operation = nullptr; // in the lines after it
    u32 successLevel = 2;
} controllerSettings[] = {
    {"CSAutomaticFailOver", set<bool, fsaifSetAutomaticFailOver>, "fsaifSetAutomaticFailOver"},
    {"CSCopyBack", set<bool, fsaifSetCopyBack>, "fsaifSetCopyBack"},
    {"CSPerfMode", set<u16, fsaifSetPerformanceMode>, "fsaifSetPerformanceMode"},
    {"CSNCQStatus", set<bool, fsaifSetSataNCQ>, "fsaifSetSataNCQ"},
    {"CSDDRPreservedCacheStatus", set<bool, fsaifSetDDRPreservedCache>, "fsaifSetPreservedCache", 5},
    {"CSBackgroundConsistencyCheck", set<bool, fsaifBgConsistencyCheck>},
    {"CSBackgroundConsistencyCheckPeriod", set<u16, fsaifBgConsistencyCheckRate>},
    {"CSGlobalPhysicalDevicesWriteCachePolicy", set<u8, fsaifSetGlobalPhysicalDevicesWriteCachePolicy>,
     "fsaifSetGlobalPhysicalDevicesWriteCachePolicy"},
    {"CSGlobalMaxSASPhyLinkRate", set<u8, fsaifSetGlobalMaxSASPhyLinkRate>, "fsaifSetGlobalMaxSASPhyLinkRate"},
};

void setAdapterProperties(const Properties& keys, const Properties& properties) {
    const CIMProperty* key = named(keys, "CSName");
    const u16 controller = key ? controllerOfKey(*key).value_or(0) : 0;
    Ret ret;
    for (const CIMProperty& property : properties) {
        const auto row = std::ranges::find(controllerSettings, property.name(), [](const auto& one) { return string(one.property); });
        const auto result = row == std::end(controllerSettings) ? std::nullopt : row->set(controller, property, ret);
        if (!result) continue;
        const bool done = *result == FSAIF_SUCCESS;
        if (row->operation) WyxLogMsg(done ? row->successLevel : 2, "%s %s", row->operation, done ? "succeeded" : "failed");
        check(*result);
    }
    const auto value = [&]<class T>(T, const char* name) { return givenOrCached<T>(properties, name, controller); };
    const auto together = [](_FSAIF_Return result, const char* failure) {
        if (result != FSAIF_SUCCESS) refuse(result, "%s failed", failure);
    };
    if (anyGiven(properties, {"CSStayAwakeMainEnabled", "CSStayAwakeStart", "CSStayAwakeStop", "CSStayAwakeEnabledDays"})) {
        const u16 start = value(u16(), "CSStayAwakeStart"), stop = value(u16(), "CSStayAwakeStop");
        const u32 enabled = value(u32(), "CSStayAwakeMainEnabled");
        const u8 days = value(u8(), "CSStayAwakeEnabledDays");
        together(fsaifSetPMStayAwakePeriod(controller, start, stop, enabled, days, ret), "fsaifSetPMStayAwakePeriod");
    }
    if (anyGiven(properties, {"CSInternalSpinUpLimit", "CSExtSpinUpLimit"})) {
        const u16 internal = value(u16(), "CSInternalSpinUpLimit"), external = value(u16(), "CSExtSpinUpLimit");
        together(fsaifSetPMSpinUpLimits(controller, internal, external, ret), "fsaifSetPMSpinUpLimits");
    }
}

// ---- Logical drives ----

// Numbers of a client and what the library takes for them; any other number has the last one.
EnumLogicalDriveCacheMode writeCacheMode(u16 value) {
    constexpr EnumLogicalDriveCacheMode modes[] = {cacheOn, cacheOnWhenProtected, cacheOff, cacheNoChange};
    return modes[std::min<u16>(value, 3)];
}
EnumLogicalDriveCacheMode readCacheMode(u16 value) {
    constexpr EnumLogicalDriveCacheMode modes[] = {cacheOn, cacheOff, cacheNoChange};
    return modes[std::min<u16>(value, 2)];
}

_FSAIF_Return setTesselWriteCache(_vdiskIdf drive, u16 value, const CIMInstance& pool, const Properties& properties, Ret& ret) {
    u16 setting = value, policy = tesselPolicyDefault;
    if (value == tesselWriteCacheEnabled || value == tesselWriteCacheChangePolicy) {
        const auto wanted = given<u16>(properties, "SPTesselWriteCachePolicySetting");
        if (!wanted) refuse(FSAIF_INVALID_PARAM, "Preferred Write Back Policy not supplied");
        if (*wanted <= tesselPolicyWriteBackWithWriteThrough) policy = *wanted;
    } else if (value != tesselWriteCacheDisabled) {
        setting = 0;
        policy = tesselPolicyUnset;
    }
    const CIMProperty* cachePool = pool.getPropertyByName("SPIsATessel3");
    if (!cachePool) WyxLogMsg(4, "No valid data for istessel3");
    if (cachePool && cachePool->first<bool>().value_or(false)) drive.drive = kUnset; // the whole controller, for this call alone
    return fsaifSetPreferredTesselWriteCache(drive, EnumTesselWriteCachePreferredSetting(setting),
                                             EnumTesselWriteCachePolicySetting(policy), ret);
}

void setLogicalDiskProperties(const Properties& keys, const Properties& properties) {
    const rirMethodTrace trace("setLogicalDiskProperties");
    std::vector<CIMInstance> pools;
    if (QorCacheManager::getInstance(true).getRepositoryObject(QOR_STORAGE_POOL, "", keys, false, pools) != 0 || pools.size() != 1)
        throw FSAIF_INVALID_OBJECT_REF;
    const CIMProperty* id = pools.front().getPropertyByName("SPInstanceID");
    if (!id) refuse(FSAIF_INVALID_OBJECT_REF, "Storage Pool Instance Key not found");
    const auto found = _vdiskIdf::parse(id->text());
    if (!found) refuse(FSAIF_INVALID_OBJECT_REF, "Failed to get Instance ID, Can not continue");
    const _vdiskIdf drive = *found;
    const CurrentController current(drive);

    Ret ret;
    for (const CIMProperty& property : properties) {
        const string& name = property.name();
        if (name == "SPElementName") {
            if (const auto text = property.first<string>()) check(fsaifChangeLDName(drive, *text, ret));
        } else if (name == "SPPowerEnabled") {
            if (const auto on = property.first<bool>()) check(fsaifSetPMEnabled(drive, *on, ret));
        }
        const auto number = property.first<u16>();
        if (!number) continue;
        if (name == "SPWriteCacheMode")
            check(fsaifSetLDCache(drive, cacheNoChange, writeCacheMode(*number), ret));
        else if (name == "SPReadCacheMode")
            check(fsaifSetLDCache(drive, readCacheMode(*number), cacheNoChange, ret));
        else if (name == "SPPreferredTesselSetting")
            check(fsaifSetTesselPreferredCache(drive, EnumTesselPreferredSetting(*number <= tesselEnabled ? *number : 0), ret));
        else if (name == "SPPreferredTesselWriteCacheSetting")
            check(setTesselWriteCache(drive, *number, pools.front(), properties, ret));
    }
    if (!anyGiven(properties, {"SPReduceRPMtimer", "SPPowerOfftimer", "SPVerifytimer"})) return;
    const auto timer = [&](const char* name) { // 0: as it is
        const u32 value = given<u32>(properties, name).value_or(0);
        return value ? value : givenOrCached<u32>({}, name, drive);
    };
    const u32 reduced = timer("SPReduceRPMtimer"), off = timer("SPPowerOfftimer"), verify = timer("SPVerifytimer");
    check(fsaifSetPMTimers(drive, reduced, off, verify, ret));
}

} // namespace

// Properties are applied in their order until one fails; the cache is rebuilt in any case.
_FSAIF_Return QorRIRInterface::modifyInstance(_eQORObjectType type, const Properties& keys, const Properties& properties) {
    const rirMethodTrace trace("modifyInstance");
    if (type == QOR_PHYSICAL_DEVICE || type == QOR_STORAGE_VOLUME) return FSAIF_SUCCESS;
    if (type != QOR_CONTROLLER && type != QOR_STORAGE_POOL) return FSAIF_INVALID_PARAM;

    RirIfEventManager& events = RirIfEventManager::getInstance();
    const std::scoped_lock processor(events.eventProcessorMutex);
    const std::scoped_lock library(storlibGuard);
    _FSAIF_Return result = FSAIF_SUCCESS;
    try {
        type == QOR_CONTROLLER ? setAdapterProperties(keys, properties) : setLogicalDiskProperties(keys, properties);
    } catch (_FSAIF_Return code) {
        result = code;
    }
    events.invokeCallBack({.flags = uPollEvent::whole});
    return result;
}
