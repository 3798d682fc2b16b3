// Storage settings, the goals and limits with which a pool or volume is built: those that each controller offers, those that clients have
// made, and those of the pools and volumes there are.
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

// The two kinds of setting differ here: ofPool reports its settings as fixed, ofVolume reports its
// own as changeable.
enum Changeable : std::uint16_t { fixed = 0, changeableAndPersistent = 2 };

// The setting has no id of its own but takes that of its pool, so one pool gives one setting. A
// pool without an id sets no key, and one without a RAID level gets no ElementName.
void ofPool(const Raw& pool, Built& out) {
    if (const auto id = pool.text("SPInstanceID")) out.key("InstanceID", *id);
    if (const auto level = pool.u32("SPRAIDLevel")) out.add<std::string>("ElementName", raidLevelText(*level));
    out.copy<bool>("NoSinglePointOfFailure", pool, "SCNoSinglePointOfFailure");
    // The published names are the raw ones without their prefix: DataRedundancyMax is read from
    // SCDataRedundancyMax.
    for (const char* name : {"DataRedundancyMax", "DataRedundancyMin", "PackageRedundancyMax", "PackageRedundancyMin"})
        out.copy<std::uint16_t>(name, pool, std::string("SC") + name);
    out.add<std::uint16_t>("ChangeableType", fixed);
}

// Walks the cached pools until one has the id. The result is empty if no pool has it, or if the
// pool found has no RAID level. ofVolume calls this for each volume, so the work grows with
// volumes times pools.
std::optional<std::string> levelOfPool(const std::string& id) {
    for (const auto& entry : QorCacheManager::getInstance(true).instances(QOR_STORAGE_POOL)) {
        const Raw pool(*entry);
        // Compares an optional with a string: a pool without an id is unequal to any text and is
        // passed over.
        if (pool.text("SPInstanceID") != id) continue;
        const auto level = pool.u32("SPRAIDLevel");
        if (!level) break;
        // A simple volume gets its own wording here, whereas ofPool takes the text of
        // raidLevelText for every level.
        return *level == raidLevelSimpleVolume ? "RAID SIMPLE VOLUME" : raidLevelText(*level);
    }
    return std::nullopt;
}

// Raw volume properties come with two prefixes: the id and the single point of failure flag start
// with SV, the goals and limits with SS.
void ofVolume(const Raw& volume, Built& out) {
    const std::string prefix = "SS";
    if (const auto id = volume.text("SVDeviceID")) {
        out.key("InstanceID", *id);
        // The volume's device id is looked up as a pool id, so the level is found only where a
        // pool's SPInstanceID has the same text as the volume's SVDeviceID.
        out.add<std::string>("ElementName", levelOfPool(*id));
    }
    out.copy<bool>("NoSinglePointOfFailure", volume, "SVNoSinglePointOfFailure");
    for (const char* name : {"DataRedundancyMax", "DataRedundancyMin", "DataRedundancyGoal", "PackageRedundancyMax", "PackageRedundancyMin",
                             "PackageRedundancyGoal"})
        out.copy<std::uint16_t>(name, volume, prefix + name);
    out.add<std::uint16_t>("ChangeableType", changeableAndPersistent);
    for (const char* name : {"ExtentStripeLength", "ExtentStripeLengthMin", "ExtentStripeLengthMax", "ParityLayout"})
        out.copy<std::uint16_t>(name, volume, prefix + name);
    // Apart from the loop above because the stripe depths are 64 bits wide and copy takes the type
    // as its template argument.
    for (const char* name : {"UserDataStripeDepth", "UserDataStripeDepthMin", "UserDataStripeDepthMax"})
        out.copy<std::uint64_t>(name, volume, prefix + name);
}

constexpr CachedRow cached[] = {
    {.cls = "QOR_PrimordialFixedStorageSettings", .type = QOR_FIXED_SETTING, .modify = Modify::Sent},
    {.cls = "QOR_PrimordialGeneratedStorageSettings", .type = QOR_PRIMORDIAL_GENERATED_SETTING, .modify = Modify::Sent},
    {.cls = "QOR_ConcreteGeneratedStorageSettings", .type = QOR_CONCRETE_GENERATED_SETTING, .modify = Modify::Sent},
};

// In each row, key and rawKey must name the same pair that the build function uses: ofPool writes
// SPInstanceID as InstanceID, ofVolume writes SVDeviceID as InstanceID.
constexpr BuiltRow built[] = {
    {.cls = "QOR_ConcreteFixedStorageSettings",
     .type = QOR_STORAGE_POOL,
     .key = "InstanceID",
     .rawKey = "SPInstanceID",
     .keyRequired = true,
     .noEntries = noConcretePool,
     .build = ofPool},
    {.cls = "QOR_VolumeStorageSetting",
     .type = QOR_STORAGE_VOLUME,
     .key = "InstanceID",
     .rawKey = "SVDeviceID",
     .keyRequired = true,
     .build = ofVolume},
};

} // namespace

void addSettings(Registry& registry) {
    registry.add(cached);
    registry.add(built);
}

} // namespace qor::cim::fwf
