// Disk drives with their physical packages, and the ports and protocol endpoints through which hosts talk to them.
#include <algorithm>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

// Selects cached physical devices and turns them into CIM instances for drives, their ports,
// endpoints and packages. A cached entry carries the properties of several classes side by side,
// told apart by prefixes such as DD, PP and LP. For the built classes, an entries function first
// picks the drives that suit the request, and a build function then writes one instance from each
// drive picked. Requests without keys are enumerations and those with keys are gets, and the two
// are selected differently. The template argument fixes the interface in both steps, so a row must
// use the same one for entries and build.
enum Interface : std::uint16_t { sata = 1, sas = 4 };

// The drives whose properties of this prefix have the values of these keys.
void namedDrives(const CIMObjectPath& request, const std::string& prefix, std::initializer_list<const char*> keys, Instances& raw) {
    // This scans the whole cache on each call. An empty key list makes all_of true for each entry,
    // and packages() relies on that to enumerate.
    for (const auto& entry : QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE)) {
        // A key that the request lacks rules the drive out, and so does a property that the drive
        // lacks. Keys of the request that are not in the list are not looked at.
        const bool named = std::ranges::all_of(keys, [&](const char* key) {
            const auto value = request.getKey(key);
            // The cached name is the prefix joined to the key: "DD" and "DeviceID" are compared as
            // "DDDeviceID".
            return value && value == Raw(*entry).text(prefix + key);
        });
        if (named) raw.push_back(*entry);
    }
}

// All drives of one interface; a request with keys gets its drive whatever the interface.
template <Interface type>
void drivesOf(const CIMObjectPath& request, std::initializer_list<const char*> keys, Instances& raw) {
    // This branch must come first, because the interface test below would hide a drive that a
    // client names by its keys.
    if (!request.keys().empty()) return namedDrives(request, "DD", keys, raw);
    // A drive without SEInterfaceType is left out of both enumerations, since a missing value
    // equals neither 1 nor 4.
    for (const auto& entry : QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE))
        if (Raw(*entry).u16("SEInterfaceType") == type) raw.push_back(*entry);
}

template <Interface type>
void portDrives(const CIMObjectPath& request, Instances& raw) {
    // All four keys must match the DD properties, the same ones that port() writes as keys, so a
    // path from an enumeration finds its drive again.
    drivesOf<type>(request, {"SystemName", "SystemCreationClassName", "CreationClassName", "DeviceID"}, raw);
    const auto withoutPhy = [](const CIMInstance& drive) { return !Raw(drive).text("LPDeviceID"); };
    // Only the enumeration of SAS ports drops drives without LPDeviceID. A get still answers for
    // such a drive.
    if (type == sas && request.keys().empty()) std::erase_if(raw, withoutPhy);
}

template <Interface type>
void endpointDrives(const CIMObjectPath& request, Instances& raw) {
    // CreationClassName is not compared here, because endpoint() writes a fixed class name and
    // does not take it from the drive.
    drivesOf<type>(request, {"SystemName", "SystemCreationClassName", "Name"}, raw);
}

void keys(const Raw& drive, Built& out, std::initializer_list<const char*> names) {
    // The loop variable is a std::string so that "DD" can be joined to it. A property that the
    // drive lacks gives no key, not an empty one.
    for (const std::string name : names)
        if (const auto value = drive.text("DD" + name)) out.key(name, *value);
}

template <Interface type>
void port(const Raw& drive, Built& out) {
    keys(drive, out, {"SystemCreationClassName", "SystemName", "CreationClassName", "DeviceID"});
    out.add<std::uint16_t>("PortType", type == sas ? 94 : 92);
    out.add<std::uint16_t>("UsageRestriction", 2); // back-end only
    // The cached speed has 16 bits and is widened to the 64 bits of the Speed property.
    out.add<std::uint64_t>("Speed", drive.u16("DDNegotiatedTransferSpeed"));
    // The address comes from the LP properties, not the DD ones, and ATA ports get no such
    // property.
    if (type == sas) out.add<std::string>("PermanentAddress", drive.text("LPPermanentAddress"));
}

template <Interface type>
void endpoint(const Raw& drive, Built& out) {
    // The keys are written in two calls so that the fixed CreationClassName comes between the
    // system keys and Name.
    keys(drive, out, {"SystemCreationClassName", "SystemName"});
    out.key("CreationClassName", type == sas ? "QOR_DiskDriveSCSIProtocolEndPoint" : "QOR_DiskDriveATAProtocolEndPoint");
    keys(drive, out, {"Name"});
    out.add<std::uint16_t>("Role", 3); // target
    out.add<std::uint16_t>("ProtocolIFType", 1);
    out.add<std::string>("OtherTypeDescription", "eSCSIDevice Type");
    out.add<std::uint16_t>("ConnectionType", type == sas ? 8 : 3);
}

void packages(const CIMObjectPath& request, Instances& raw) {
    // An enumeration must pass no key names: with them, namedDrives() would look for keys that the
    // request does not have and find nothing.
    if (request.keys().empty())
        namedDrives(request, "PP", {}, raw);
    else
        namedDrives(request, "PP", {"CreationClassName", "Tag"}, raw);
}

// Name, caption and version have never been filled in.
void package(const Raw& drive, Built& out) {
    for (const char* name : {"CreationClassName", "Tag"})
        if (const auto value = drive.text(std::string("PP") + name)) out.key(name, *value);
    out.add<std::string>("ElementName", "TODO");
    // These four are ordinary properties. The InstanceID among them is what the associations of
    // packages with drives and with drive slots compare.
    for (const char* name : {"InstanceID", "Manufacturer", "Model", "SerialNumber"})
        out.copy<std::string>(name, drive, std::string("PP") + name);
    out.add<std::uint16_t>("PackageType", 15);
    out.add<std::string>("Caption", "TODO");
    out.add<std::string>("Version", "TODO");
}

// Drives need no build function: their row names only the cache type and the prefix. The ports and
// endpoints take their keys from the same DD properties.
constexpr CachedRow cached[] = {{.cls = "QOR_DiskDrive", .type = QOR_PHYSICAL_DEVICE, .prefix = "DD"}};

constexpr BuiltRow built[] = {
    {.cls = "QOR_DiskDriveATAPort", .entries = portDrives<sata>, .build = port<sata>},
    {.cls = "QOR_DiskDriveSASPort", .entries = portDrives<sas>, .build = port<sas>},
    {.cls = "QOR_DiskDriveATAProtocolEndpoint", .entries = endpointDrives<sata>, .build = endpoint<sata>},
    {.cls = "QOR_DiskDriveSCSIProtocolEndpoint", .entries = endpointDrives<sas>, .build = endpoint<sas>},
    {.cls = "QOR_DiskDrivePhysicalPackage", .entries = packages, .build = package},
};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_DiskDriveSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_DiskDrive", "PartComponent", "SystemName"}},
    {"QOR_DiskDriveATAPortSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_DiskDriveATAPort", "PartComponent", "SystemName"}},
    {"QOR_DiskDriveSASPortSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_DiskDriveSASPort", "PartComponent", "SystemName"}},
    {"QOR_DiskDrivePhysicalPackageRealizes",
     {"QOR_DiskDrivePhysicalPackage", "Antecedent", "InstanceID"}, {"QOR_DiskDrive", "Dependent", "DeviceID"}, Match::Text, true},
};
// clang-format on

} // namespace

void addDiskDrives(Registry& registry) {
    registry.add(cached);
    registry.add(built);
    registry.add(matched);
}

} // namespace qor::cim::fwf
