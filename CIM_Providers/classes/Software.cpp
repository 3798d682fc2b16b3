// The software of the managed system: the provider itself, driver, firmware and BIOS of each controller, firmware of each drive.
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/OwnAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

using Numbers = std::vector<std::uint16_t>;

// Unscoped, so that the values fit into a Numbers list as they are. Drives and controllers both
// use firmware; the class name tells their identities apart.
enum Classification : std::uint16_t { driver = 2, application = 4, firmware = 10, bios = 11 };

// Makes exactly one instance from constants, whatever controllers or drives there are. The table
// below ties it to the controllers with Match::Always, since its InstanceID holds nothing that
// could be matched with a controller's name.
void provider(const CIMObjectPath& request, Instances& out) {
    Built built(request);
    built.key("InstanceID", "SMI-S Provider");
    built.add<std::string>("VersionString", "1.0.0.1");
    built.add<std::string>("Manufacturer", "WYX-Dornel");
    built.add<Numbers>("Classifications", {application});
    built.add<bool>("IsEntity", true);
    built.add<std::string>("Name", "SMI-S Provider");
    out.push_back(built.instance());
}

// The lists of a controller hold driver, firmware and BIOS, in this order.
template <std::size_t position>
void ofControllers(const CIMObjectPath& request, Instances& out) {
    // Both arrays are indexed by the same position as the raw lists and must keep their order.
    // Position 1, for example, takes FirmwareName, the classification firmware, and the entries at
    // index 1 of InstanceID, Manufacturer, VersionString and BuildNumber.
    constexpr const char* names[] = {"DriverName", "FirmwareName", "BIOSName"};
    constexpr Classification classifications[] = {driver, firmware, bios};
    Instances controllers;
    QorCacheManager::getInstance(true).getRepositoryObject(QOR_CONTROLLER, "SI", {}, controllers);
    // Each controller in the cache gives one instance per position, so two controllers yield two
    // drivers, two firmwares and two BIOSes over the three classes. No controllers means no
    // instances.
    for (const CIMInstance& controller : controllers) {
        const Raw raw(controller);
        Built built(request);
        if (const auto id = raw.text("InstanceID", position)) built.key("InstanceID", *id);
        built.add<std::string>("Manufacturer", raw.text("Manufacturer", position));
        // The name has a separate raw property for each kind of software, so the property is
        // chosen by position instead of an entry in a list.
        built.add<std::string>("Name", raw.text(names[position]));
        // Belongs to the controller and not to the software, so the driver, firmware and BIOS of
        // one controller carry the same serial number.
        built.add<std::string>("SerialNumber", raw.text("ControllerWWN"));
        built.add<std::string>("VersionString", raw.text("VersionString", position));
        built.add<std::uint16_t>("BuildNumber", raw.u16("BuildNumber", position));
        built.add<Numbers>("Classifications", {classifications[position]});
        built.add<bool>("IsEntity", true);
        out.push_back(built.instance());
    }
}

// Called for one drive at a time. The id becomes the key unchanged, and the association with
// QOR_DiskDrive below matches it against that class's DeviceID, so altering its form here would
// break that match.
void ofDrive(const Raw& drive, Built& out) {
    if (const auto id = drive.text("InstanceID")) out.key("InstanceID", *id);
    out.copy<std::string>("VersionString", drive, "VersionString");
    out.copy<std::string>("Manufacturer", drive, "Manufacturer");
    out.add<Numbers>("Classifications", {firmware});
}

// Looks at neither end and returns true, so it rejects no pair that the row has matched. Its
// purpose is to give the association the further property.
bool installed(const CIMInstance&, const CIMInstance&, Properties& further) {
    further.push_back(property<Numbers>("ElementSoftwareStatus", {2}));
    return true;
}

// The drives' firmware belongs to one subprofile, all other software to another.
void conformance(const OwnRow& row, const CIMObjectPath& request, Instances& out) {
    // A class of software that is missing from this list gets no conformance association, even if
    // it has a row in the table of built classes. The ids must be spelled exactly as in the
    // subprofile table of Profiles.cpp.
    constexpr struct {
        const char *profile, *cls;
    } pairs[] = {
        {"SNIA+DiskDriveLite+1.5.0", "QOR_DiskDriveSoftwareIdentity"},
        {"DMTF+SoftwareInventory+1.0.0", "QOR_FirmwareSoftwareIdentity"},
        {"DMTF+SoftwareInventory+1.0.0", "QOR_DriverSoftwareIdentity"},
        {"DMTF+SoftwareInventory+1.0.0", "QOR_BiosSoftwareIdentity"},
        {"DMTF+SoftwareInventory+1.0.0", "QOR_ApplicationSoftwareIdentity"},
    };
    const std::string host = request.getHostName();
    // The classes are enumerated one at a time because the class decides the profile end. The
    // row's own dependent class, CIM_SoftwareIdentity, covers all of them and is not used for the
    // enumeration.
    for (const auto& [id, cls] : pairs) {
        // Made once for each pair and shared by all its identities. The path lies in the interop
        // namespace, where the subprofiles are published, while the identities are sought in
        // smiNameSpace.
        const CIMObjectPath profile(host, interopNameSpace, row.antecedent.cls, {property<std::string>("InstanceID", id, true)});
        Paths identities;
        FrameworkFacade::getInstance().enumerateInstanceNames({host, smiNameSpace, cls}, identities);
        for (const CIMObjectPath& identity : identities)
            out.push_back(associationInstance({host, request.getNameSpace(), row.cls}, row.antecedent, profile, row.dependent, identity));
    }
}

// The template argument is the position in a controller's lists, so the driver row must have 0,
// the firmware row 1 and the BIOS row 2. Drive firmware is instead built entry by entry from the
// cached physical devices.
constexpr BuiltRow built[] = {
    {.cls = "QOR_ApplicationSoftwareIdentity", .whole = provider, .lines = ""},
    {.cls = "QOR_DriverSoftwareIdentity", .whole = ofControllers<0>},
    {.cls = "QOR_FirmwareSoftwareIdentity", .whole = ofControllers<1>},
    {.cls = "QOR_BiosSoftwareIdentity", .whole = ofControllers<2>},
    {.cls = "QOR_DiskDriveSoftwareIdentity",
     .type = QOR_PHYSICAL_DEVICE,
     .prefix = "SI",
     .key = "InstanceID",
     .rawKey = "InstanceID",
     .build = ofDrive},
};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_BiosElementSoftwareIdentity",
     {"QOR_BiosSoftwareIdentity", "Antecedent", "InstanceID", Cut::Field1},
     {"QOR_ControllerComputerSystem", "Dependent", "Name", Cut::Field2}, Match::Text, false, installed},
    {"QOR_DriverElementSoftwareIdentity",
     {"QOR_DriverSoftwareIdentity", "Antecedent", "InstanceID", Cut::Field1},
     {"QOR_ControllerComputerSystem", "Dependent", "Name", Cut::Field2}, Match::Text, false, installed},
    {"QOR_FirmwareElementSoftwareIdentity",
     {"QOR_FirmwareSoftwareIdentity", "Antecedent", "InstanceID", Cut::Field1},
     {"QOR_ControllerComputerSystem", "Dependent", "Name", Cut::Field2}, Match::Text, false, installed},
    {"QOR_DiskDriveElementSoftwareIdentity",
     {"QOR_DiskDriveSoftwareIdentity", "Antecedent", "InstanceID"}, {"QOR_DiskDrive", "Dependent", "DeviceID"}},
    {"QOR_InstalledSoftwareIdentity",
     {"QOR_ApplicationSoftwareIdentity", "InstalledSoftware"}, {"QOR_ControllerComputerSystem", "System"}, Match::Always},
};

// The dependent class is the general one because the association spans five classes of software;
// conformance names them one by one.
constexpr OwnRow own[] = {
    {.cls = "QOR_SoftwareIdentityConformsToProfile",
     .antecedent = {"QOR_RegisteredSubProfile", "ConformantStandard"}, .dependent = {"CIM_SoftwareIdentity", "ManagedElement"},
     .enumerate = conformance, .lines = ""},
};
// clang-format on

} // namespace

// The classes that the association tables name on the software side are those of the first table,
// so renaming one means changing all the tables and the list in conformance.
void addSoftware(Registry& registry) {
    registry.add(built);
    registry.add(matched);
    registry.add(own);
}

} // namespace qor::cim::fwf
