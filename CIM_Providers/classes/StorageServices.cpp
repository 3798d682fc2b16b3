// What clients configure storage with: each controller's configuration service, and the capabilities of service and pools.
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

using Numbers = std::vector<std::uint16_t>;

constexpr std::uint16_t storagePool = 5; // element type

// A controller without a name gets no keys at all. Otherwise Name ends in the second part of the
// controller's name, while SystemName holds it whole, as a reference to the controller system
// needs it.
void service(const Raw& controller, Built& out) {
    const auto name = controller.text("CSName");
    if (!name) return;
    out.key("Name", "StorageConfigurationService_" + CommonFunctions::getStringAt(*name, 2));
    out.key("SystemName", *name);
    out.key("CreationClassName", "QOR_StorageConfigurationService");
    out.key("SystemCreationClassName", "QOR_ControllerComputerSystem");
}

// Receives the part of the name already cut out by ofControllers. Only the InstanceID depends on
// it; everything else is the same for each controller.
void serviceCapabilities(const std::string& controller, Built& out) {
    out.key("InstanceID", "StorageConfigurationCapabilities_" + controller);
    // Pools and elements are created and modified by jobs; a pool is deleted and an element returned at once.
    out.add<Numbers>("SupportedAsynchronousActions", {2, 4, 5, 7, 8, 9});
    // No number stands in both this list and the one above, so each action is reported as either
    // immediate or done by a job. Moving an action means taking it out of the other list.
    out.add<Numbers>("SupportedSynchronousActions", {3, 6});
    out.add<Numbers>("SupportedStorageElementTypes", {2, 3}); // volumes, extents
    out.add<Numbers>("SupportedStoragePoolFeatures", {2, 3}); // made of extents, or of one pool
    out.add<Numbers>("SupportedStorageElementFeatures", {2, 3, 4, 5, 6});
    out.add<Numbers>("SupportedCopyTypes", {2});          // asynchronous
    out.add<std::uint16_t>("InitialReplicationState", 2); // initialized
}

// Grouped by the type in which they are published: flags as bool, numbers as 16 bits, depth as 64
// bits. Both kinds of pool capabilities go through these lists, so a name added here appears in
// both, as false or 0 for primordial pools and copied from the raw pool for concrete ones.
constexpr const char *flags[] = {"NoSinglePointOfFailure", "NoSinglePointOfFailureDefault"},
                     *numbers[] = {"DataRedundancyMax",       "DataRedundancyMin",         "DataRedundancyDefault", "PackageRedundancyMax",
                                   "PackageRedundancyMin",    "PackageRedundancyDefault",  "DeltaReservationMax",   "DeltaReservationMin",
                                   "DeltaReservationDefault", "ExtentStripeLengthDefault", "ParityLayoutDefault"},
                     *depth = "UserDataStripeDepthDefault";

// The InstanceID is the bare part of the controller's name, without the text that
// serviceCapabilities puts in front. All other values are constants.
void primordialCapabilities(const std::string& controller, Built& out) {
    out.add<std::uint16_t>("ElementType", storagePool);
    out.key("InstanceID", controller);
    for (const char* name : flags) out.add<bool>(name, false);
    for (const char* name : numbers) out.add<std::uint16_t>(name, 0);
    out.add<std::uint64_t>(depth, 0);
}

// Values come from raw properties with the prefix SC, so ParityLayoutDefault is read from
// SCParityLayoutDefault. The settings of concrete pools in Settings.cpp read some of the same
// properties, such as SCDataRedundancyMax, so both classes report the same limits for a pool.
void concreteCapabilities(const Raw& pool, Built& out) {
    const std::string prefix = "SC";
    if (const auto id = pool.text("SPInstanceID")) out.key("InstanceID", *id);
    out.add<std::uint16_t>("ElementType", storagePool);
    if (const auto level = pool.u32("SPRAIDLevel")) out.add<std::string>("ElementName", raidLevelText(*level));
    for (const char* name : flags) out.copy<bool>(name, pool, prefix + name);
    for (const char* name : numbers) out.copy<std::uint16_t>(name, pool, prefix + name);
    out.copy<std::uint64_t>(depth, pool, prefix + depth);
}

// One loop for the two classes that have an instance per controller. The function that fills in
// the instance is a template argument, which makes each use a plain function that a table row can
// hold.
template <void (*describe)(const std::string& controller, Built& out)>
void ofControllers(const CIMObjectPath& request, Instances& out) {
    const auto controllers = QorCacheManager::getInstance(true).instances(QOR_CONTROLLER);
    // Having no controllers is only logged. The loop then does nothing and the caller gets no
    // instances.
    if (controllers.empty()) WyxLogMsg(logDebug, "%s", noPrimordialPool.atAll);
    for (const auto& controller : controllers) {
        const auto name = Raw(*controller).text("CSName");
        // Both descriptions build their InstanceID from the name, so a controller without one is
        // skipped before an instance is begun.
        if (!name) continue;
        Built built(request);
        describe(CommonFunctions::getStringAt(*name, 2), built);
        out.push_back(built.instance());
    }
}

// The first group belongs to the configuration service, the second to the capabilities of
// primordial and concrete pools alike.
constexpr const char *configuration[] = {"CreateOrModifyStoragePool", "DeleteStoragePool", "CreateOrModifyElementFromStoragePool",
                                         "ReturnToStoragePool", "CreateOrModifyElementFromElements"},
                     *settings[] = {"CreateSetting", "GetSupportedParityLayouts"};
// Each class logs its own name on entry and exit, so each needs its own lines although the two
// capabilities classes have the same methods.
constexpr MethodLines serviceLines = {"Entering QOR_StorageConfigurationService::invokeMethod",
                                      "Exiting QOR_StorageConfigurationService::invokeMethod", logDebug},
                      primordialLines = {"Entering QOR_PrimordialStoragePoolCapabilities::invokeMethod",
                                         "Exiting QOR_PrimordialStoragePoolCapabilities::invokeMethod", logDebug},
                      concreteLines = {"Entering QOR_ConcreteStoragePoolCapabilities::invokeMethod",
                                       "Exiting QOR_ConcreteStoragePoolCapabilities::invokeMethod", logDebug};
constexpr MethodRule serviceMethods[] = {{.names = configuration, .result = sameResult, .exception = 8, .lines = &serviceLines}};
constexpr MethodRule primordialMethods[] = {{.names = settings, .result = sameResult, .exception = 8, .lines = &primordialLines}};
// Has the same methods as the primordial rule but another treatment of the result, which is why
// the two classes do not share one rule.
constexpr MethodRule concreteMethods[] = {{.names = settings, .result = zeroOr<4>, .exception = 8, .lines = &concreteLines}};

// The service and the concrete capabilities are built from one cache entry each, a controller or a
// pool, and require their key. The other two classes are made whole by ofControllers, so they name
// neither a cache type nor a raw key.
constexpr BuiltRow built[] = {
    {.cls = "QOR_StorageConfigurationService",
     .type = QOR_CONTROLLER,
     .key = "Name",
     .rawKey = "CSName",
     .rawText = controllerOfService,
     .keyRequired = true,
     .noEntries = noPrimordialPool,
     .build = service,
     .methods = serviceMethods},
    {.cls = "QOR_StorageConfigurationCapabilities", .whole = ofControllers<serviceCapabilities>, .spelling = Spelling::ExactElseError5},
    {.cls = "QOR_PrimordialStoragePoolCapabilities",
     .whole = ofControllers<primordialCapabilities>,
     .spelling = Spelling::ExactElseError5,
     .methods = primordialMethods},
    {.cls = "QOR_ConcreteStoragePoolCapabilities",
     .type = QOR_STORAGE_POOL,
     .key = "InstanceID",
     .rawKey = "SPInstanceID",
     .keyRequired = true,
     .noEntries = noConcretePool,
     .build = concreteCapabilities,
     .methods = concreteMethods},
};

} // namespace

void addStorageServices(Registry& registry) { registry.add(built); }

} // namespace qor::cim::fwf
