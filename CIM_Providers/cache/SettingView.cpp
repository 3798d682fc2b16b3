// Storage settings: the fixed ones that tell what a controller can build, and those that clients make from a pool's capabilities.
#include "CIM_Providers/cache/SettingView.h"

#include <algorithm>
#include <string>
#include <vector>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/View.h"
#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "RaidModel/Interface/Adapter.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

// The properties of a setting after its two names, and where a generated one takes them from: from the capability for a setting of
// type 2, or of type 3. Without a source the value is 1.
struct SettingRow {
    // `range` is read for type 2 and `fixed` for type 3. For DataRedundancyMax, type 2 copies the
    // capability's DataRedundancyMax, while type 3 copies DataRedundancyDefault, as it does for
    // Min and Goal, so that these three come out equal.
    const char *name, *range, *fixed;
    // Selects both the type in which the setting stores the value and the one in which
    // sourceValue() reads it.
    Primitive_DataType type;
};
// clang-format off
constexpr SettingRow settingRows[] = {
    {"NoSinglePointOfFailure", "NoSinglePointOfFailure", "NoSinglePointOfFailureDefault", PDT_BOOLEAN},
    {"DataRedundancyMax", "DataRedundancyMax", "DataRedundancyDefault", PDT_UINT16},
    {"DataRedundancyMin", "DataRedundancyMin", "DataRedundancyDefault", PDT_UINT16},
    {"DataRedundancyGoal", "DataRedundancyDefault", "DataRedundancyDefault", PDT_UINT16},
    {"PackageRedundancyMax", "PackageRedundancyMax", "PackageRedundancyDefault", PDT_UINT16},
    {"PackageRedundancyMin", "PackageRedundancyMin", "PackageRedundancyDefault", PDT_UINT16},
    {"PackageRedundancyGoal", "PackageRedundancyDefault", "PackageRedundancyDefault", PDT_UINT16},
    {"DeltaReservationMax", "DeltaReservationMax", "DeltaReservationDefault", PDT_UINT8},
    {"DeltaReservationMin", "DeltaReservationMin", "DeltaReservationDefault", PDT_UINT8},
    {"DeltaReservationGoal", "DeltaReservationDefault", "DeltaReservationDefault", PDT_UINT8},
    {"ChangeableType", nullptr, nullptr, PDT_UINT16},
    {"ExtentStripeLength", "ExtentStripeLengthDefault", "ExtentStripeLengthDefault", PDT_UINT16},
    {"ExtentStripeLengthMin", "ExtentStripeLengthDefault", "ExtentStripeLengthDefault", PDT_UINT16},
    {"ExtentStripeLengthMax", "ExtentStripeLengthDefault", "ExtentStripeLengthDefault", PDT_UINT16},
    {"ParityLayout", "ParityLayoutDefault", "ParityLayoutDefault", PDT_UINT16},
    {"UserDataStripeDepth", "UserDataStripeDepthDefault", "UserDataStripeDepthDefault", PDT_UINT64},
    {"UserDataStripeDepthMin", "UserDataStripeDepthDefault", "UserDataStripeDepthDefault", PDT_UINT64},
    {"UserDataStripeDepthMax", "UserDataStripeDepthDefault", "UserDataStripeDepthDefault", PDT_UINT64},
};
// clang-format on

void addValue(View& v, const SettingRow& row, u64 value) {
    // Values of all types arrive as 64 bits and get their stored type here; for a boolean, 0
    // becomes false and anything else true.
    switch (row.type) {
        case PDT_BOOLEAN:
            return v.add<bool>(row.name, value);
        case PDT_UINT8:
            return v.add<u8>(row.name, value);
        case PDT_UINT16:
            return v.add<u16>(row.name, value);
        default:
            return v.add<u64>(row.name, value);
    }
}

// Capabilities hold what becomes 8 bits in a setting as 16.
std::optional<u64> sourceValue(const CIMProperty& source, Primitive_DataType type) {
    // An empty optional stays empty in the conversion, so a property without such a value differs
    // from one that holds false or 0.
    if (type == PDT_BOOLEAN) return source.first<bool>();
    if (type == PDT_UINT64) return source.first<u64>();
    return source.first<u16>();
}

// False also covers a setting whose keys are in the cache already; the stored one then stays.
bool store(_eQORObjectType type, const View& v) {
    const bool stored = QorCacheManager::getInstance(true).addObjInstance(type, v) == 0;
    if (!stored) WyxLogMsg(logError, "[OXUIF]CACHE addObjInstance() != QOR_CM_SUCCESS");
    return stored;
}

} // namespace

void updateAssociatedStorageSettings(Adapter& adapter) {
    std::vector<string> names;
    if (adapter.getFeature(featJBOD) > 0) names.push_back("JBOD");
    // The index serves both as the EnumRaidLevel and as the position of its name, so
    // raidLevelNames must keep the order of the enum.
    for (std::size_t level = 0; level < std::size(raidLevelNames); ++level)
        if (CommonFunctions::isValidRAIDLevel(adapter, EnumRaidLevel(level))) names.push_back(raidLevelNames[level]);
    for (string& name : names) {
        // Blanks are replaced before the id is formed, so the id and the ElementName agree: "A B"
        // on controller 1 gives the id "1_A_B" and the name "A_B".
        std::ranges::replace(name, ' ', '_');
        const string id = std::to_string(adapter.getAdapterID()) + "_" + name;
        WyxLogMsg(logDebug, "updateAssociatedStorageSettings():  InstanceID: %s", id.c_str());
        View v;
        v.add<string>("InstanceID", id, Key::object);
        for (const SettingRow& row : settingRows) {
            // Every value of a fixed setting is 0 or false; just the id and the name tell one from
            // another.
            addValue(v, row, 0);
            // This compares addresses to recognise the first row, which works only while the loop
            // takes its rows by reference.
            if (&row == settingRows) v.add<string>("ElementName", name); // clients see it behind the first
        }
        store(QOR_FIXED_SETTING, v);
    }
}

void dropSettingsOfLostPools() {
    QorCacheManager& cache = QorCacheManager::getInstance(true);
    // An empty result means that the repository has no pool with this id, or that its serial
    // number is empty; the check below treats both as lost.
    const auto serialNumber = [](const QorCacheManager& from, const string& id) {
        for (const auto& pool : from.instances(QOR_STORAGE_POOL))
            if (pool->getPropertyByName("SPInstanceID")->text() == id) return pool->getPropertyByName("SPSerialNumber")->text();
        return string();
    };
    // instances() returns a list of its own, so deleting from the cache inside the loop does not
    // disturb it.
    for (const auto& setting : cache.instances(QOR_CONCRETE_GENERATED_SETTING)) {
        // The pool's id is read back out of the setting's id, which addAStorageSettingInstance()
        // forms as "ConcretePool_GeneratedSetting_" and the pool's id. The two must change
        // together.
        const string pool = CommonFunctions::getStringAt(setting->getPropertyByName("InstanceID")->text(), 3),
                     now = serialNumber(cache, pool);
        // An id can be taken over by another pool, so the serial number decides. If it was "A1"
        // and is now "B2", the setting goes although the id still exists; if it is "A1" in both,
        // the setting stays. For this, published() must still be the state before the build.
        if (now.empty() || now != serialNumber(QorCacheManager::published(), pool))
            cache.deleteObjectInstance(QOR_CONCRETE_GENERATED_SETTING, setting->keys());
    }
}

// Returns 1 on success, unlike the cache with its 0; 7 stands for an unknown setting type and 6
// for capabilities without an id or a setting that could not be stored.
int addAStorageSettingInstance(u16 settingType, const CIMInstance& capabilities, _eQORObjectType type, CIMObjectPath& path) {
    if (settingType != 2 && settingType != 3) return 7;
    const CIMProperty* pool = capabilities.getPropertyByName("InstanceID");
    if (!pool) {
        WyxLogMsg(logError, "[OXUIF]Could not retrive the parent pool instanceid property");
        return 6;
    }
    const string source = pool->text();
    string id;
    if (type == QOR_PRIMORDIAL_GENERATED_SETTING) {
        id = "StorageSetting_Generated_" + source;
        path.setClassName("QOR_PrimordialGeneratedStorageSettings");
    } else if (type == QOR_CONCRETE_GENERATED_SETTING) {
        // The id holds the pool but not the setting type. A second setting of this kind for the
        // same pool is therefore refused by the cache and ends in 6, even if one is of type 2 and
        // the other of type 3.
        id = "ConcretePool_GeneratedSetting_" + source;
        path.setClassName("QOR_ConcreteGeneratedStorageSettings");
    }
    View v;
    v.add<string>("InstanceID", id, Key::object);
    // Takes the part before the first underscore, "Pool" from "Pool_0_1"; without an underscore it
    // is the whole id.
    v.add<string>("ElementName", source.substr(0, source.find('_')));
    for (const SettingRow& row : settingRows) {
        const char* name = settingType == 2 ? row.range : row.fixed;
        // Only ChangeableType has no source.
        if (!name) {
            addValue(v, row, 1);
            continue;
        }
        const CIMProperty* from = capabilities.getPropertyByName(name);
        // A property that the capabilities lack, or hold without a value, is left out of the
        // setting and not stored as 0.
        if (const auto value = from ? sourceValue(*from, row.type) : std::nullopt) addValue(v, row, *value);
    }
    // The key, host and namespace of the path are filled in only once the setting is stored; on
    // failure just the class name may have changed.
    if (!store(type, v)) return 6;
    path.setKeyBindings({property<string>("InstanceID", id, true)});
    // The view itself has no path, so the new one takes its host and namespace from the
    // capabilities that the client started from.
    path.setHost(capabilities.getPath().getHostName());
    path.setNameSpace(capabilities.getPath().getNameSpace());
    return 1;
}
