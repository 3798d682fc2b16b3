// The views: drives, pools and volumes with all that is known of them in one instance each, and what ties them together.
#include <algorithm>

#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/OwnAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "storlib/util/Blocks.h"

namespace qor::cim::fwf {

namespace {

// A controller's raw capacity.
void primordialPool(const Raw& controller, Built& out) {
    const auto name = controller.text("CSName");
    if (!name) return;
    const std::string number = CommonFunctions::getStringAt(*name, 2);
    const Capacity space = capacityOfDrives(*name);
    out.key("SPInstanceID", number);
    out.add<std::string>("SPElementName", "PrimordialPool_" + number);
    out.add<std::string>("SPPoolID", number);
    out.add<std::uint64_t>("SPTotalManagedSpace", space.total);
    out.add<std::uint64_t>("SPRemainingManagedSpace", space.remaining);
}

void viewCapabilities(const Raw&, Built& out) { out.key("InstanceID", "QORViewCapability"); }

// An event names a drive by its identifier alone.
bool driveKeys(const Properties& event, Properties& keys) {
    const auto id = std::ranges::find(event, "DDDeviceID", &CIMProperty::name);
    if (id == event.end() || id->text().empty()) return false;
    keys = {property<std::string>("DDSystemCreationClassName", "QOR_ControllerComputerSystem", true),
            property<std::string>("DDCreationClassName", "QOR_DiskDrive", true), *id,
            property<std::string>("DDSystemName", controllerOf(id->text()), true)};
    return true;
}

// The whole pool, in bytes.
bool consumed(const CIMInstance& pool, const CIMInstance&, Properties& further) {
    const std::uint64_t blocks = Raw(pool).u64("SPTotalManagedSpace").value_or(0);
    further.push_back(property<std::uint64_t>("AFSPSpaceConsumed", blocksToBytes(blocks, Raw(pool).u32("SPBlockSize").value_or(0))));
    return true;
}

// The cache pool of a controller caches those of its other pools that have one of the SSD cache settings on.
void cachedPools(const OwnRow& row, const CIMObjectPath& request, Instances& out) {
    constexpr std::uint16_t on = 2;
    const CIMObjectPath association(request.getHostName(), request.getNameSpace(), row.cls);
    const Instances pools = instancesOf(row.antecedent.cls, request.getHostName(), request.getNameSpace());
    const auto isCache = [](const CIMInstance& pool) { return Raw(pool).get<bool>("SPIsATessel3").value_or(false); };
    const auto controller = [](const CIMInstance& pool) { return controllerOf(Raw(pool).text("SPInstanceID").value_or("")); };
    for (const CIMInstance& pool : pools) {
        const Raw settings(pool);
        if (isCache(pool) || (settings.u16("SPTesselSetting") != on && settings.u16("SPTesselWriteCacheSetting") != on)) continue;
        for (const CIMInstance& cache : pools) {
            if (!isCache(cache) || controller(cache) != controller(pool)) continue;
            out.push_back(associationInstance(association, row.antecedent, cache.getPath(), row.dependent, pool.getPath()));
            break;
        }
    }
}

// clang-format off
constexpr const char
    *ofDrives[] = {"LocatePhysicalDisk", "ForceOffline", "InitializePD", "UninitializePD", "StartPDTask", "SetPDWriteCacheMode",
                   "CreateJBOD", "DeleteJBOD", "SecureErase", "AddDriveToTesselPool", "RemoveDriveFromTesselPool",
                   "upgradeSATADriveMicrocode", "upgradeSASDriveMicrocode", "GetPartition"},
    *ofPools[] = {"GetVDPartition", "VerifyVD", "ModifyVD", "InitVD", "LocateVirtualDisk", "setTesselBgCheck", "StartTesselCoherency",
                  "forceOnline"},
    *ofSources[] = {"GetVDPartition"};
// clang-format on
constexpr MethodLines driveLines = {"QORDiskDriveView::InvokeMethod Enter", "QORDiskDriveView::InvokeMethod Exit", logDebug},
                      poolLines = {"QORConcreteStoragePoolView::InvokeMethod Enter", "QORConcreteStoragePoolView::InvokeMethod Exit",
                                   logDebug},
                      sourceLines = {"QORSourceStoragePoolView::InvokeMethod Enter", "QORSourceStoragePoolView::InvokeMethod Exit",
                                     logDebug};
constexpr MethodRule driveMethods[] = {{.names = ofDrives, .result = zeroOr<4>, .lines = &driveLines}};
constexpr MethodRule poolMethods[] = {{.names = ofPools, .result = driveResult, .lines = &poolLines}};
constexpr MethodRule sourceMethods[] = {{.names = ofSources, .result = zeroOr<4>, .lines = &sourceLines}};

constexpr CachedRow cached[] = {
    {.cls = "QOR_DiskDriveView",
     .type = QOR_PHYSICAL_DEVICE,
     .modify = Modify::Sent,
     .methods = driveMethods,
     .eventClass = "QOR_DiskDriveView",
     .eventKeys = driveKeys},
    {.cls = "QOR_ConcreteStoragePoolView",
     .type = QOR_STORAGE_POOL,
     .modify = Modify::Sent,
     .methods = poolMethods,
     .eventClass = "QOR_ConcreteStoragePoolView"},
    {.cls = "QOR_StorageVolumeView", .type = QOR_STORAGE_VOLUME, .modify = Modify::Sent},
    {.cls = "QOR_SourceStoragePoolView", .type = QOR_SOURCE_POOL, .modify = Modify::Sent, .methods = sourceMethods},
};

constexpr BuiltRow built[] = {
    {.cls = "QOR_PrimordialStoragePoolView",
     .type = QOR_CONTROLLER,
     .key = "SPInstanceID",
     .rawKey = "CSName",
     .rawText = controllerOf,
     .keyRequired = true,
     .noEntries = noPrimordialPool,
     .build = primordialPool},
    {.cls = "QOR_ViewCapabilities", .entries = oneEntry, .build = viewCapabilities},
};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_DiskDriveViewSystemDeviceView",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_DiskDriveView", "PartComponent", "DDDeviceID", Cut::Field1}},
    {"QOR_CSBaseInstance", {"QOR_ControllerComputerSystem", "Antecedent", "Name"}, {"QOR_ControllerView", "Dependent", "CSName"}},
    {"QOR_DiskDriveViewSystemDeviceViewView",
     {"QOR_ControllerView", "GroupComponent", "CSName", Cut::Field2}, {"QOR_DiskDriveView", "PartComponent", "DDDeviceID", Cut::Field1}},
    {"QOR_VolumeViewSystemDeviceViewView",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_StorageVolumeView", "PartComponent", "SVSystemName"}},
    {"QOR_HostedStoragePoolView",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_ConcreteStoragePoolView", "PartComponent", "SPInstanceID", Cut::Field1}},
    {"QOR_VolumeViewSystemDeviceView",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_StorageVolumeView", "PartComponent", "SVDeviceID", Cut::Field1}},
    {"QOR_ContainerView",
     {"QOR_Card", "GroupComponent", "Tag", Cut::Field2}, {"QOR_DiskDriveView", "PartComponent", "DDDeviceID", Cut::Field1}, Match::Number},
    {"QOR_SVBaseInstance", {"QOR_StorageVolume", "Antecedent", "DeviceID"}, {"QOR_StorageVolumeView", "Dependent", "SVDeviceID"}},
    {"QOR_PSPBaseInstance",
     {"QOR_PrimordialStoragePool", "Antecedent", "InstanceID"}, {"QOR_PrimordialStoragePoolView", "Dependent", "SPInstanceID"}},
    {"QOR_CSPBaseInstance",
     {"QOR_ConcreteStoragePool", "Antecedent", "InstanceID"}, {"QOR_ConcreteStoragePoolView", "Dependent", "SPInstanceID"}},
    {"QOR_DDBaseInstance", {"QOR_DiskDrive", "Antecedent", "DeviceID"}, {"QOR_DiskDriveView", "Dependent", "DDDeviceID"}},
    {"QOR_ViewElementCapabilities",
     {"QOR_ViewCapabilities", "Capabilities"}, {"QOR_ControllerComputerSystem", "ManagedElement"}, Match::Always},
    {"QOR_ConcretePoolToVolumeAllocatedFromStoragePoolViewView",
     {"QOR_ConcreteStoragePoolView", "Antecedent", "SPInstanceID"},
     {"QOR_StorageVolumeView", "Dependent", "SVDeviceID"}, Match::Text, false, consumed},
    {"QOR_ParentToChildPoolViewView",
     {"QOR_SourceStoragePoolView", "Antecedent", "SPFSAVolMorphPartner"},
     {"QOR_ConcreteStoragePoolView", "Dependent", "SPInstanceID", Cut::Field2}, Match::Number},
};

constexpr OwnRow own[] = {
    {"QOR_ConcreteStoragePoolTesseledBy",
     {"QOR_ConcreteStoragePoolView", "TesseledBy"}, {"QOR_ConcreteStoragePoolView", "Tesseled"}, cachedPools, nullptr,
     "QOR_ConcreteStoragePoolTesseledBy"},
};
// clang-format on

} // namespace

void addViews(Registry& registry) {
    registry.add(cached);
    registry.add(built);
    registry.add(matched);
    registry.add(own);
}

} // namespace qor::cim::fwf
