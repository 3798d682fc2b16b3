// Changes of settings: a client modifies properties of a controller or pool, and each becomes a call of the storage library.
#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/framework/Routines.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidModel/Interface/LogicalDrive.h"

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

// One of the changes. They all go to the controller that was read when the request came.
template <class Target, class... Parameters>
void set(const char* name, const Target& target, Ret (StorLibPlugin::*operation)(const Addr&, Parameters...),
         const std::type_identity_t<Parameters>&... arguments) {
    Ret ret;
    const _FSAIF_Return result = changeAsKnown(name, ret, target, operation, arguments...);
    if (result != FSAIF_SUCCESS) refuse(result, "%s failed", name);
}

// A property without a value of its type counts as not given.
template <class T>
std::optional<T> given(const Properties& properties, const char* name) {
    const CIMProperty* property = named(properties, name);
    return property ? property->first<T>() : std::nullopt;
}

bool anyGiven(const Properties& properties, std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* name) { return named(properties, name) != nullptr; });
}

// ---- Controllers ----

// False: the property has no value of its type.
using Setter = bool(const char* name, std::uint32_t controller, const CIMProperty& property);

template <class T, auto operation>
bool setTo(const char* name, std::uint32_t controller, const CIMProperty& property) {
    const std::optional<T> value = property.first<T>();
    const auto call = [&]<class Argument>(Ret (StorLibPlugin::*function)(const Addr&, Argument)) {
        set(name, controller, function, static_cast<Argument>(*value));
    };
    if (value) call(operation);
    return value.has_value();
}

constexpr Ret (StorLibPlugin::*setScrubDays)(const Addr&, std::uint32_t) = &StorLibPlugin::setDataScrubRate;

constexpr struct {
    const char* property;
    Setter* set;
    const char* operation;
    u32 successLevel = 2;
} controllerSettings[] = {
    {"CSAutomaticFailOver", setTo<bool, &StorLibPlugin::setAutoFailover>, "fsaifSetAutomaticFailOver"},
    {"CSCopyBack", setTo<bool, &StorLibPlugin::setCopyBack>, "fsaifSetCopyBack"},
    {"CSPerfMode", setTo<u16, &StorLibPlugin::setPerformanceMode>, "fsaifSetPerformanceMode"},
    {"CSNCQStatus", setTo<bool, &StorLibPlugin::setSataNCQ>, "fsaifSetSataNCQ"},
    {"CSDDRPreservedCacheStatus", setTo<bool, &StorLibPlugin::setDDRCachePreservation>, "fsaifSetDDRPreservedCache", 5},
    {"CSBackgroundConsistencyCheck", setTo<bool, &StorLibPlugin::setDataScrubActive>, "fsaifBgConsistencyCheck", 5},
    {"CSBackgroundConsistencyCheckPeriod", setTo<u16, setScrubDays>, "fsaifBgConsistencyCheckRate", 5},
    {"CSGlobalPhysicalDevicesWriteCachePolicy", setTo<u8, &StorLibPlugin::setGlobalPhysicalDevicesWriteCachePolicy>,
     "fsaifSetGlobalPhysicalDevicesWriteCachePolicy"},
    {"CSGlobalMaxSASPhyLinkRate", setTo<u8, &StorLibPlugin::setGlobalMaxSASPhyLinkRate>, "fsaifSetGlobalMaxSASPhyLinkRate"},
};

// Settings that the library takes together: the ones that are not given stay as they are.
void setAdapterProperties(const Properties& keys, const Properties& properties) {
    const CIMProperty* key = named(keys, "CSName");
    const u32 controller = key ? controllerOfKey(*key).value_or(0) : 0;
    const CurrentController current(controller);
    const Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
    if (!adapter) throw FSAIF_INVALID_OBJECT_REF;
    const u32 start = given<u16>(properties, "CSStayAwakeStart").value_or(adapter->getPMStayAwakeStart());
    const u32 stop = given<u16>(properties, "CSStayAwakeStop").value_or(adapter->getPMStayAwakeEnd());
    const u32 enabled = given<u32>(properties, "CSStayAwakeMainEnabled").value_or(adapter->isPMStayAwakeMainEnabled());
    const u8 days = given<u8>(properties, "CSStayAwakeEnabledDays").value_or(adapter->getPMStayAwakeDays());
    const u32 internal = given<u16>(properties, "CSInternalSpinUpLimit").value_or(adapter->getPMSpinupInternalLimit());
    const u32 external = given<u16>(properties, "CSExtSpinUpLimit").value_or(adapter->getPMSpinupExternalLimit());

    for (const CIMProperty& property : properties) {
        const auto row = std::ranges::find(controllerSettings, property.name(), [](const auto& one) { return string(one.property); });
        if (row != std::end(controllerSettings) && row->set(row->operation, controller, property))
            WyxLogMsg(row->successLevel, "%s succeeded", row->operation);
    }
    if (anyGiven(properties, {"CSStayAwakeMainEnabled", "CSStayAwakeStart", "CSStayAwakeStop", "CSStayAwakeEnabledDays"}))
        set("fsaifSetPMStayAwakePeriod", controller, &StorLibPlugin::setPMControllerStayAwakePeriod, start, stop, enabled, days);
    if (anyGiven(properties, {"CSInternalSpinUpLimit", "CSExtSpinUpLimit"}))
        set("fsaifSetPMSpinUpLimits", controller, &StorLibPlugin::setPMControllerSpinupLimits, internal, external);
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

void setTesselWriteCache(_vdiskIdf drive, u16 value, const Properties& properties) {
    u16 setting = value, policy = tesselPolicyDefault;
    if (value == tesselWriteCacheEnabled || value == tesselWriteCacheChangePolicy) {
        const auto wanted = given<u16>(properties, "SPTesselWriteCachePolicySetting");
        if (!wanted) refuse(FSAIF_INVALID_PARAM, "Preferred Write Back Policy not supplied");
        if (*wanted <= tesselPolicyWriteBackWithWriteThrough) policy = *wanted;
    } else if (value != tesselWriteCacheDisabled) {
        setting = 0;
        policy = tesselPolicyUnset;
    }
    if (objectAt<LogicalDrive>(drive)->getIsTessel()) drive.drive = kUnset; // the whole controller, for this call alone
    set("fsaifSetPreferredTesselWriteCache", drive, &StorLibPlugin::setPreferredTesselWriteCache,
        EnumTesselWriteCachePreferredSetting(setting), EnumTesselWriteCachePolicySetting(policy));
}

void setLogicalDiskProperties(const Properties& keys, const Properties& properties) {
    const rirMethodTrace trace("setLogicalDiskProperties");
    const CIMProperty* key = named(keys, "SPInstanceID");
    const auto found = key ? _vdiskIdf::parse(key->text()) : std::nullopt;
    if (!found) refuse(FSAIF_INVALID_OBJECT_REF, "Storage Pool Instance Key not found");
    const _vdiskIdf drive = *found;
    const CurrentController current(drive);
    refuseControllersOwn(drive);
    const LogicalDrive* pool = objectAt<LogicalDrive>(drive);
    if (!pool) throw FSAIF_INVALID_OBJECT_REF;
    const auto timer = [&](const char* name, u32 present) { // 0: as it is
        const u32 value = given<u32>(properties, name).value_or(0);
        return value ? value : present;
    };
    const u32 reduced = timer("SPReduceRPMtimer", pool->getPMStandbyTimer()), off = timer("SPPowerOfftimer", pool->getPMOffTimer()),
              verify = timer("SPVerifytimer", pool->getPMVerifyTimer());

    const auto readMode = given<u16>(properties, "SPReadCacheMode"), writeMode = given<u16>(properties, "SPWriteCacheMode");
    bool cachesSet = false;
    for (const CIMProperty& property : properties) {
        const string& name = property.name();
        if (name == "SPElementName") {
            if (const auto text = property.first<string>())
                set("fsaifChangeLDName", drive, &StorLibPlugin::setLogicalDriveName, text->c_str());
        } else if (name == "SPPowerEnabled") {
            if (const auto on = property.first<bool>()) set("fsaifSetPMEnabled", drive, &StorLibPlugin::setPMLogicalDriveEnabled, *on);
        }
        const auto number = property.first<u16>();
        if (!number) continue;
        if ((name == "SPWriteCacheMode" || name == "SPReadCacheMode") && !std::exchange(cachesSet, true))
            set("fsaifSetLDCache", drive, &StorLibPlugin::setLogicalDriveCache, readMode ? readCacheMode(*readMode) : cacheNoChange,
                writeMode ? writeCacheMode(*writeMode) : cacheNoChange);
        else if (name == "SPPreferredTesselSetting")
            set("fsaifSetTesselPreferredCache", drive, &StorLibPlugin::setTesselPreferredCache,
                EnumTesselPreferredSetting(*number <= tesselEnabled ? *number : 0));
        else if (name == "SPPreferredTesselWriteCacheSetting")
            setTesselWriteCache(drive, *number, properties);
    }
    if (anyGiven(properties, {"SPReduceRPMtimer", "SPPowerOfftimer", "SPVerifytimer"}))
        set("fsaifSetPMTimers", drive, &StorLibPlugin::setPMLogicalDriveTimers, reduced, off, verify);
}

} // namespace

// Properties are applied in their order until one fails; the cache is rebuilt in any case.
_FSAIF_Return Routines::modifyInstance(_eQORObjectType type, const Properties& keys, const Properties& properties) {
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
