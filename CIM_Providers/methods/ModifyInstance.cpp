// Changes of settings: a client modifies properties of a controller or pool, and each becomes a call of the storage library.
#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "CIM_Providers/cache/ControllerView.h"
#include "CIM_Providers/cache/LogicalDriveView.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/framework/Routines.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Interface/LogicalDrive.h"

using qor::cim::fwf::CIMProperty;
using std::string;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u8 = std::uint8_t;

namespace {

using Properties = std::vector<CIMProperty>;

const CIMProperty* named(const Properties& properties, const char* name) {
    const auto found = std::ranges::find_if(properties, [&](const CIMProperty& one) { return qor::cim::fwf::sameName(one.name(), name); });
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

using Names = std::span<const char* const>;

bool contains(Names names, const string& name) { return std::ranges::find(names, name) != names.end(); }

bool anyGiven(const Properties& properties, Names names) {
    return std::ranges::any_of(names, [&](const char* name) { return named(properties, name) != nullptr; });
}

bool isAsIn(const qor::cim::fwf::CIMInstance& view, const CIMProperty& property) {
    const CIMProperty* other = view.getPropertyByName(property.name());
    return other && property.subclassEqualsViewclass(*other);
}

// The settings that are to be otherwise than the controller has them. Whoever names what nobody can set sends back a whole view: he has
// changed what is otherwise than clients see it. What another program has changed meanwhile stays, but only until the cache shows it.
Properties changesOf(_eQORObjectType type, const Properties& keys, const Properties& request, const View& present) {
    const auto isSetting = [&](const CIMProperty& property) { return Routines::isSetting(type, property.name()); };
    std::vector<qor::cim::fwf::CIMInstance> seen;
    if (!std::ranges::all_of(request, isSetting)) QorCacheManager::getInstance(true).getRepositoryObject(type, "", keys, seen);
    Properties changes;
    std::ranges::copy_if(request, std::back_inserter(changes), [&](const CIMProperty& property) {
        return isSetting(property) && !isAsIn(present, property) && !(seen.size() == 1 && isAsIn(seen[0], property));
    });
    if (changes.empty()) throw FSAIF_NOT_SUPPORTED;
    return changes;
}

// Clients see it before the refresh has come, or the next view that they send back would not tell what they mean.
void show(_eQORObjectType type, const Properties& keys, const Properties& changes) {
    for (CIMProperty change : changes) {
        if (change.name() == "SPWriteCacheMode") change.setName("SPWriteCacheSettings"); // which has its numbers
        QorCacheManager::getInstance(true).modifyObjectInstance(type, keys, {change});
    }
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
    u32 successLevel = logError;
} controllerSettings[] = {
    {"CSAutomaticFailOver", setTo<bool, &StorLibPlugin::setAutoFailover>, "fsaifSetAutomaticFailOver"},
    {"CSCopyBack", setTo<bool, &StorLibPlugin::setCopyBack>, "fsaifSetCopyBack"},
    {"CSPerfMode", setTo<u16, &StorLibPlugin::setPerformanceMode>, "fsaifSetPerformanceMode"},
    {"CSNCQStatus", setTo<bool, &StorLibPlugin::setSataNCQ>, "fsaifSetSataNCQ"},
    {"CSDDRPreservedCacheStatus", setTo<bool, &StorLibPlugin::setDDRCachePreservation>, "fsaifSetDDRPreservedCache", logInfo},
    {"CSBackgroundConsistencyCheck", setTo<bool, &StorLibPlugin::setDataScrubActive>, "fsaifBgConsistencyCheck", logInfo},
    {"CSBackgroundConsistencyCheckPeriod", setTo<u16, setScrubDays>, "fsaifBgConsistencyCheckRate", logInfo},
    {"CSGlobalPhysicalDevicesWriteCachePolicy", setTo<u8, &StorLibPlugin::setGlobalPhysicalDevicesWriteCachePolicy>,
     "fsaifSetGlobalPhysicalDevicesWriteCachePolicy"},
    {"CSGlobalMaxSASPhyLinkRate", setTo<u8, &StorLibPlugin::setGlobalMaxSASPhyLinkRate>, "fsaifSetGlobalMaxSASPhyLinkRate"},
};

// Settings that the library takes together: the ones that are not given stay as they are.
constexpr const char *stayAwake[] = {"CSStayAwakeMainEnabled", "CSStayAwakeStart", "CSStayAwakeStop", "CSStayAwakeEnabledDays"},
                     *spinUp[] = {"CSInternalSpinUpLimit", "CSExtSpinUpLimit"};

void setAdapterProperties(const Properties& keys, const Properties& request) {
    const CIMProperty* key = named(keys, "CSName");
    const u32 controller = key ? controllerOfKey(*key) : 0;
    const CurrentController current(controller);
    auto* const adapter = dynamic_cast<QorAdapter*>(QorRIRInterface::getInstance().getAdapter(controller));
    if (!adapter) throw FSAIF_INVALID_OBJECT_REF;
    View present;
    readAdapter(*adapter, present);
    const Properties properties = changesOf(QOR_CONTROLLER, keys, request, present);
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
    if (anyGiven(properties, stayAwake))
        set("fsaifSetPMStayAwakePeriod", controller, &StorLibPlugin::setPMControllerStayAwakePeriod, start, stop, enabled, days);
    if (anyGiven(properties, spinUp))
        set("fsaifSetPMSpinUpLimits", controller, &StorLibPlugin::setPMControllerSpinupLimits, internal, external);
    show(QOR_CONTROLLER, keys, properties);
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

constexpr const char *caches[] = {"SPReadCacheMode", "SPWriteCacheMode"},
                     *ssdWriteCache[] = {"SPPreferredTesselWriteCacheSetting", "SPTesselWriteCachePolicySetting"},
                     *timers[] = {"SPReduceRPMtimer", "SPPowerOfftimer", "SPVerifytimer"},
                     *single[] = {"SPElementName", "SPPowerEnabled", "SPPreferredTesselSetting"};

void setTesselWriteCache(_vdiskIdf drive, const Properties& properties) {
    const auto value = given<u16>(properties, "SPPreferredTesselWriteCacheSetting");
    if (!value) refuse(FSAIF_INVALID_PARAM, "Preferred Write Back Setting not supplied");
    u16 setting = *value, policy = tesselPolicyDefault;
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

void setLogicalDiskProperties(const Properties& keys, const Properties& request) {
    const rirMethodTrace trace("setLogicalDiskProperties");
    const CIMProperty* key = named(keys, "SPInstanceID");
    const auto found = key ? _vdiskIdf::parse(key->text()) : std::nullopt;
    if (!found) refuse(FSAIF_INVALID_OBJECT_REF, "Storage Pool Instance Key not found");
    const _vdiskIdf drive = *found;
    const CurrentController current(drive);
    refuseControllersOwn(drive);
    LogicalDrive* pool = objectAt<LogicalDrive>(drive);
    if (!pool) throw FSAIF_INVALID_OBJECT_REF;
    View present;
    readPool(*pool, present);
    // SPWriteCacheMode is shown in other numbers than it is set in.
    present.getPropertyByName("SPWriteCacheMode")
        ->setPropValue(qor::cim::fwf::PDT_UINT16, *present.getPropertyByName("SPWriteCacheSettings"));
    const Properties properties = changesOf(QOR_STORAGE_POOL, keys, request, present);
    const auto timer = [&](const char* name, u32 known) { // 0: as it is
        const u32 value = given<u32>(properties, name).value_or(0);
        return value ? value : known;
    };
    const u32 reduced = timer("SPReduceRPMtimer", pool->getPMStandbyTimer()), off = timer("SPPowerOfftimer", pool->getPMOffTimer()),
              verify = timer("SPVerifytimer", pool->getPMVerifyTimer());

    const auto isFirst = [&](const CIMProperty& property, Names together) { // of those that are set at once
        const auto first = std::ranges::find_if(properties, [&](const CIMProperty& one) { return contains(together, one.name()); });
        return first != properties.end() && &*first == &property;
    };
    const auto readMode = given<u16>(properties, "SPReadCacheMode"), writeMode = given<u16>(properties, "SPWriteCacheMode");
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
        if (isFirst(property, caches))
            set("fsaifSetLDCache", drive, &StorLibPlugin::setLogicalDriveCache, readMode ? readCacheMode(*readMode) : cacheNoChange,
                writeMode ? writeCacheMode(*writeMode) : cacheNoChange);
        else if (name == "SPPreferredTesselSetting")
            set("fsaifSetTesselPreferredCache", drive, &StorLibPlugin::setTesselPreferredCache,
                EnumTesselPreferredSetting(*number <= tesselEnabled ? *number : 0));
        else if (isFirst(property, ssdWriteCache))
            setTesselWriteCache(drive, request);
    }
    if (anyGiven(properties, timers)) set("fsaifSetPMTimers", drive, &StorLibPlugin::setPMLogicalDriveTimers, reduced, off, verify);
    show(QOR_STORAGE_POOL, keys, properties);
}

} // namespace

bool Routines::isSetting(_eQORObjectType type, const string& property) {
    const auto inOneOf = [&](std::initializer_list<Names> all) {
        return std::ranges::any_of(all, [&](Names names) { return contains(names, property); });
    };
    if (type == QOR_STORAGE_POOL) return inOneOf({caches, ssdWriteCache, timers, single});
    const auto hasName = [&](const auto& row) { return row.property == property; };
    return type == QOR_CONTROLLER && (inOneOf({stayAwake, spinUp}) || std::ranges::any_of(controllerSettings, hasName));
}

// Properties are applied in their order until one fails; the cache is rebuilt in any case.
_FSAIF_Return Routines::modifyInstance(_eQORObjectType type, const Properties& keys, const Properties& properties) {
    const rirMethodTrace trace("modifyInstance");
    if (type != QOR_CONTROLLER && type != QOR_STORAGE_POOL) return FSAIF_NOT_SUPPORTED;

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
