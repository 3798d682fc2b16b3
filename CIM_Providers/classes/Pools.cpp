// Storage pools and volumes: each controller's drives as one primordial pool, and each logical drive as a concrete pool and the volume in
// it.
#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

// Shows storage pools at two levels, with the volumes. A primordial pool is built from a
// controller entry and the summed capacity of that controller's drives, while concrete pools and
// volumes come from cached entries by prefix. The number within the controller's name identifies
// the primordial pool, and controllerOf() leads from that number back to the name on a get. Both
// kinds of pool take the same queries but log under their own names.
void primordialPool(const Raw& controller, Built& out) {
    const auto name = controller.text("CSName");
    // A controller without a name has nothing to form the key from, so its instance is left
    // without any property.
    if (!name) return;
    const std::string number = CommonFunctions::getStringAt(*name, 2);
    // The capacity is asked for by the controller's full name, not by the number that the pool
    // shows.
    const Capacity space = capacityOfDrives(*name);
    out.key("InstanceID", number);
    out.add<std::string>("ElementName", "PrimordialPool_" + number);
    out.add<std::string>("Name", "PrimordialPool_" + number);
    out.add<std::string>("PoolId", number);
    out.add<std::uint64_t>("TotalManagedSpace", space.total);
    out.add<std::uint64_t>("RemainingManagedSpace", space.remaining);
    out.add<bool>("Primordial", true);
}

constexpr const char* queries[] = {"GetAvailableExtents", "GetSupportedSizes", "GetSupportedSizeRange"};
constexpr MethodLines primordialLines = {"Entering QOR_PrimordialStoragePool::invokeMethod",
                                         "Exiting QOR_PrimordialStoragePool::invokeMethod", logDebug},
                      concreteLines = {"Entering QOR_ConcreteStoragePool::invokeMethod", "Exiting QOR_ConcreteStoragePool::invokeMethod",
                                       logDebug};
// The two rules differ only in their log lines. A change to the result or the exception has to be
// made in both to keep the pools alike.
constexpr MethodRule primordialMethods[] = {{.names = queries, .result = sameResult, .exception = 8, .lines = &primordialLines}};
constexpr MethodRule concreteMethods[] = {{.names = queries, .result = sameResult, .exception = 8, .lines = &concreteLines}};

// A client sends the pool's InstanceID, but the cache knows the controller by CSName. The rawText
// function translates the one into the other before the entry is looked up, so it must stay the
// reverse of how primordialPool() forms the number.
constexpr BuiltRow built[] = {
    {.cls = "QOR_PrimordialStoragePool",
     .type = QOR_CONTROLLER,
     .key = "InstanceID",
     .rawKey = "CSName",
     .rawText = controllerOf,
     .keyRequired = true,
     .noEntries = noPrimordialPool,
     .build = primordialPool,
     .methods = primordialMethods},
};

constexpr CachedRow cached[] = {
    {.cls = "QOR_ConcreteStoragePool", .type = QOR_STORAGE_POOL, .prefix = "SP", .methods = concreteMethods},
    {.cls = "QOR_StorageVolume", .type = QOR_STORAGE_VOLUME, .prefix = "SV"},
};

} // namespace

void addPools(Registry& registry) {
    registry.add(built);
    registry.add(cached);
}

} // namespace qor::cim::fwf
