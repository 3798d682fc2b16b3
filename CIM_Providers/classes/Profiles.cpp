// The management profiles that the provider implements, and what conforms to them.
#include <string_view>

#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/OwnAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

// These two ids are named because code below depends on them as well as the tables: requirements
// compares ids with both, and conformance points every association at controllerProfile. An id is
// organization, short name and version joined by plus signs. All three parts matter, as the whole
// text serves as InstanceID while add derives the organization and the version from it.
constexpr char controllerProfile[] = "SNIA+HHRC+1.3.0";
constexpr char indications[] = "SNIA+Indication+1.5.0";

// Unscoped and 16 bits wide, so that a value goes straight into the list of std::uint16_t for
// AdvertiseTypes without a cast or a narrowing error.
enum Advertised : std::uint16_t { no = 2, slp = 3 };

struct Profile {
    std::string_view id; // organization, short name and version
    const char* name;
    // An entry that leaves this out is published as not advertised, with the value 2. Among the
    // subprofiles only the indication entry says otherwise.
    Advertised advertised = no;
};

constexpr Profile profiles[] = {
    {controllerProfile, "Host Hardware RAID Controller", slp},
    {"SNIA+SMI-S+1.5.0", "SMI-S", slp},
    {"SNIA+Server+1.5.0", "Server", slp},
};

// Software.cpp writes the ids of Disk Drive Lite and Software Inventory out again as text for its
// own conformance associations. When either version changes here, it must change there too, or
// those associations refer to an InstanceID that no subprofile has.
constexpr Profile subProfiles[] = {
    {"SNIA+DiskDriveLite+1.5.0", "Disk Drive Lite"},
    {"DMTF+SoftwareInventory+1.0.0", "Software Inventory"},
    {"SNIA+StorageEnclosure+1.3.0", "Storage Enclosure"},
    {"SNIA+BlockServices+1.5.0", "Block Services"},
    {"SNIA+Software+1.4.0", "Software"},
    {"SNIA+JobControl+1.3.0", "Job Control"},
    {"SNIA+ExtentComposition+1.5.0", "Extent Composition"},
    {"SNIA+DiskSparing+1.5.0", "Disk Sparing"},
    {"SNIA+SASInitiatorPorts+1.4.0", "SAS Initiator Ports"},
    {"SNIA+DATargetPorts+1.4.0", "DA Target Ports"},
    {"DMTF+PhysicalAsset+1.0.0", "Physical Asset"},
    {indications, "Indication", slp},
    {"DMTF+Battery+1.0.0", "Battery"},
    {"SNIA+ProfileRegistration+1.0.0", "Profile Registration"},
};

// Always in the interop namespace, whatever the request named.
void add(const char* cls, const Profile& profile, const CIMObjectPath& request, Instances& out) {
    Built built({request.getHostName(), interopNameSpace, cls});
    built.key("InstanceID", std::string(profile.id));
    built.add<std::string>("RegisteredName", profile.name);
    // The version is what follows the last plus sign: "SNIA+Server+1.5.0" gives "1.5.0". An id
    // without a plus sign would be published whole, since npos + 1 wraps to 0.
    built.add<std::string>("RegisteredVersion", std::string(profile.id.substr(profile.id.rfind('+') + 1)));
    // Only the prefix SNIA is tested and everything else counts as DMTF, so an id of a third
    // organization needs a case of its own here.
    built.add<std::uint16_t>("RegisteredOrganization", profile.id.starts_with("SNIA") ? 11 : 2);
    built.add<std::vector<std::uint16_t>>("AdvertiseTypes", {profile.advertised});
    out.push_back(built.instance());
}

// Nothing is read from the cache: the answer is the table, in its order, and only the host name
// varies with the request.
void allProfiles(const CIMObjectPath& request, Instances& out) {
    for (const Profile& profile : profiles) add("QOR_RegisteredProfile", profile, request, out);
}

void allSubProfiles(const CIMObjectPath& request, Instances& out) {
    for (const Profile& profile : subProfiles) add("QOR_RegisteredSubProfile", profile, request, out);
}

// Must yield the same host, namespace and InstanceID as add, because the association ends built
// here are references to the instances made there.
CIMObjectPath pathOf(const char* cls, std::string_view id, const CIMObjectPath& request) {
    return {request.getHostName(), interopNameSpace, cls, {property<std::string>("InstanceID", std::string(id), true)}};
}

// The controller profile requires every subprofile; all profiles require indications.
void requirements(const OwnRow& row, const CIMObjectPath& request, Instances& out) {
    // With 14 subprofiles and three profiles this gives 16 associations: 14 for the controller
    // profile, and one each for SMI-S and Server, which pair with indications only.
    for (const Profile& subProfile : subProfiles)
        for (const Profile& profile : profiles)
            if (profile.id == controllerProfile || subProfile.id == indications)
                out.push_back(associationInstance({request.getHostName(), interopNameSpace, row.cls}, row.antecedent,
                                                  pathOf(row.antecedent.cls, profile.id, request), row.dependent,
                                                  pathOf(row.dependent.cls, subProfile.id, request)));
}

// Every controller, and every port controller, conforms to the controller profile.
void conformance(const OwnRow& row, const CIMObjectPath& request, Instances& out) {
    // Serves two rows of the table below. The row's dependent class decides which elements are
    // enumerated, and if there are none, nothing is added. Three namespaces meet here: the
    // elements are sought in smiNameSpace, the profile end lies in the interop namespace, and the
    // association itself takes the namespace of the request.
    logged("enumerateInstances", ".", [&] {
        Paths elements;
        FrameworkFacade::getInstance().enumerateInstanceNames({request.getHostName(), smiNameSpace, row.dependent.cls}, elements);
        for (const CIMObjectPath& element : elements)
            out.push_back(associationInstance({request.getHostName(), request.getNameSpace(), row.cls}, row.antecedent,
                                              pathOf(row.antecedent.cls, controllerProfile, request), row.dependent, element));
    });
}

constexpr BuiltRow built[] = {
    {.cls = "QOR_RegisteredProfile", .whole = allProfiles},
    {.cls = "QOR_RegisteredSubProfile", .whole = allSubProfiles},
};

// clang-format off
constexpr OwnRow own[] = {
    {"QOR_SubProfileRequiresProfile", {"QOR_RegisteredProfile", "Antecedent"}, {"QOR_RegisteredSubProfile", "Dependent"}, requirements},
    // The host's own system class is served elsewhere: always empty.
    {"QOR_HostComputerSystemConformsToProfile",
     {"QOR_RegisteredProfile", "ConformantStandard"}, {"OMC_UnitaryComputerSystem", "ManagedElement"}},
    {"QOR_ControllerComputerSystemConformsToProfile",
     {"QOR_RegisteredProfile", "ConformantStandard"}, {"QOR_ControllerComputerSystem", "ManagedElement"}, conformance},
    {"QOR_PortControllerConformsToProfile",
     {"QOR_RegisteredProfile", "ConformantStandard"}, {"QOR_PortController", "ManagedElement"}, conformance},
};
// clang-format on

} // namespace

// Both tables have static storage duration, so they stay valid for as long as the program runs.
void addProfiles(Registry& registry) {
    registry.add(built);
    registry.add(own);
}

} // namespace qor::cim::fwf
