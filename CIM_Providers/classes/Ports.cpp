// The SAS ports, phys and protocol endpoints of the controllers, as initiators and as targets.
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

// Builds the controllers' SAS ports, phys and initiator endpoints, and the endpoints of target
// ports, from the cached controller entries. Ports and phys lie in parallel arrays: the loops walk
// the positions, addKeys() tells where the arrays end, addElements() copies the other values of
// that position, and addInstance() keeps what the request wants. Initiator endpoints need no
// arrays, as each named controller has one for each protocol. Most associations here pair objects
// by the controller number, cut from a name or a device id.
constexpr char controllerClass[] = "QOR_ControllerComputerSystem";

// A controller's ports and phys lie in arrays, one for each property. False: there are not so many.
bool addKeys(const Raw& arrays, std::size_t position, Built& out) {
    // The same position is read in each array, so the four values belong to one port or phy. On
    // false, out may already hold some of the keys, and the caller must discard it.
    for (const char* name : {"SystemCreationClassName", "CreationClassName", "SystemName", "DeviceID"}) {
        const auto value = arrays.text(name, position);
        if (!value) return false;
        out.key(name, *value);
    }
    return true;
}

void addElements(const Raw& arrays, std::size_t position, std::initializer_list<const char*> names, Built& out) {
    // A name that the entry does not have is passed over. Otherwise the element type of the array
    // sets the type of the new property, so an array of 16-bit numbers yields a single 16-bit
    // number.
    for (const char* name : names)
        if (const CIMProperty* array = arrays.entry().getPropertyByName(name))
            withElementType(array->getType(), [&]<class T>(std::type_identity<T>) { out.add<T>(name, arrays.get<T>(name, position)); });
}

// The lanes of a wide link have the same keys, and so may phys without an address: a get finds the first.
void addInstance(const Built& built, const CIMObjectPath& request, Instances& out) {
    // An enumeration keeps each instance, even those with equal keys. A get keeps an instance only
    // while out is empty and its whole path equals that of the request, so the later lanes of a
    // wide link are not added.
    if (request.keys().empty() || (out.empty() && built.instance().getPath() == request)) out.push_back(built.instance());
}

// An enumeration wants the exact name of the class, a get does not.
void initiatorPorts(const CIMObjectPath& request, Instances& out) {
    // At most eight ports of a controller are shown, positions 0 to 7, even when its arrays are
    // longer.
    constexpr std::size_t shown = 8;
    // With another spelling, such as one in lower case, an enumeration stops here with no ports,
    // before the cache is read.
    if (request.keys().empty() && request.getClassName() != "QOR_SASInitiatorPort") return;
    for (const CIMInstance& entry : controllerEntries("SP")) {
        const Raw arrays(entry);
        for (std::size_t i = 0; i < shown; ++i) {
            // A new object for each position keeps the values of one port from leaking into the
            // next.
            Built port(request);
            // The first position without a full set of keys ends this controller only; the outer
            // loop goes on with the next one.
            if (!addKeys(arrays, i, port)) break;
            addElements(arrays, i, {"EnabledDefault", "EnabledState", "PermanentAddress", "PortType"}, port);
            // The cache holds one status for each port, while the property of a port is itself an
            // array. It is therefore wrapped in a vector of one element and cannot go through
            // addElements().
            if (const auto status = arrays.u16("OperationalStatus", i))
                port.add<std::vector<std::uint16_t>>("OperationalStatus", {*status});
            addElements(
                arrays, i,
                {"UsageRestriction", "RequestedState", "Name", "ConnectorType", "PhyID", "LaneId", "ConnectorID", "DevID", "ElementName"},
                port);
            addInstance(port, request, out);
        }
    }
}

void initiatorPhys(const CIMObjectPath& request, Instances& out) {
    for (const CIMInstance& entry : controllerEntries("IP")) {
        const Raw arrays(entry);
        // Unlike the ports, the phys have no upper limit: only the end of the key arrays stops
        // this loop.
        for (std::size_t i = 0;; ++i) {
            Built phy(request);
            if (!addKeys(arrays, i, phy)) break;
            addElements(arrays, i,
                        {"AttachedSASAddress", "AttachedDeviceType", "HardwareMinimumPhysicalLinkRate", "HardwareMaximumPhysicalLinkRate",
                         "ProgrammedMinimumPhysicalLinkRate", "ProgrammedMaximumPhysicalLinkRate", "NegotiatedPhysicalLinkRate"},
                        phy);
            addInstance(phy, request, out);
        }
    }
}

// The values are also what ConnectionType shows for the endpoint, so they cannot be renumbered
// freely.
enum Protocol : std::uint16_t { ata = 3, scsi = 8 };

template <Protocol protocol>
void initiatorEndpoints(const CIMObjectPath& request, Instances& out) {
    for (const CIMInstance& controller : controllerEntries("CS")) {
        // The entries are asked for by the prefix CS and the property is then read without it, as
        // Name and not CSName.
        const auto name = Raw(controller).text("Name");
        // Both SystemName and Name are formed from the controller's name, so a controller without
        // one gets no endpoint.
        if (!name) continue;
        Built endpoint(request);
        endpoint.key("SystemCreationClassName", controllerClass);
        endpoint.key("SystemName", *name);
        endpoint.key("CreationClassName", protocol == ata ? "QOR_InitiatorATAProtocolEndPoint" : "QOR_InitiatorSCSIProtocolEndPoint");
        // The ATA and the SCSI endpoint of a controller get the same Name.
        // QOR_InitiatorATASCSIBindsTo pairs them by it, and CreationClassName keeps their paths
        // apart.
        endpoint.key("Name", CommonFunctions::getStringAt(*name, 2));
        endpoint.add<std::uint16_t>("ConnectionType", protocol);
        endpoint.add<std::uint16_t>("ProtocolIFType", 1);
        endpoint.add<std::string>("OtherTypeDescription", protocol == ata ? "ATA" : "SCSI");
        endpoint.add<std::uint16_t>("Role", 2); // initiator
        // The keys of the request are not compared here, unlike in addInstance().
        out.push_back(endpoint.instance());
    }
}

void targets(const CIMObjectPath& request, Instances& raw) {
    Properties keys;
    // Only SystemName narrows the search in the cache, so a get may receive several target ports
    // of one controller here. A request that has keys but no SystemName searches for an empty one.
    if (!request.keys().empty()) keys = {property<std::string>("SystemName", request.getKey("SystemName").value_or(""), true)};
    QorCacheManager::getInstance(true).getRepositoryObject(QOR_CONTROLLER, "DA", keys, raw);
    // Finding nothing is logged but is no error: the caller simply gets no entries.
    if (raw.empty()) WyxLogMsg(logDebug, "%s :: Empty list returned for class %s", "getRepositoryObjects", request.getClassName().c_str());
}

void targetEndpoint(const Raw& port, Built& out) {
    const auto system = port.text("SystemName");
    const auto slot = port.u32("SlotNumber");
    // Name is made of both values, so SystemName and Name are written together or not at all. The
    // test asks whether the slot is present, not whether it is nonzero, so slot 0 counts.
    if (system && slot) {
        out.key("SystemName", *system);
        // For controller number 0 and slot 7 the name is "0_7". The slot keeps apart the endpoints
        // of one controller.
        out.key("Name", CommonFunctions::getStringAt(*system, 2) + "_" + std::to_string(*slot));
    }
    out.key("CreationClassName", "QOR_TargetSCSIProtocolEndPoint");
    if (const auto cls = port.text("SystemCreationClassName")) out.key("SystemCreationClassName", *cls);
    out.add<std::uint16_t>("ProtocolIFType", 1);
    out.add<std::string>("OtherTypeDescription", "SCSI");
    out.add<std::uint16_t>("Role", 3); // target
    out.add<std::uint16_t>("ConnectionType", 1);
}

constexpr CachedRow cached[] = {{.cls = "QOR_DATargetPort", .type = QOR_CONTROLLER, .prefix = "DA"}};

// The first four rows produce finished instances through whole functions. The target endpoint
// instead has its entries picked by targets() and built one by one by targetEndpoint().
constexpr BuiltRow built[] = {
    {.cls = "QOR_SASInitiatorPort", .whole = initiatorPorts, .lines = "QORSASInitiatorPort"},
    {.cls = "QOR_InitiatorSASPhy", .whole = initiatorPhys, .spelling = Spelling::ExactElseNothing, .lines = "QORInitiatorSASPhy"},
    {.cls = "QOR_InitiatorATAProtocolEndPoint", .whole = initiatorEndpoints<ata>, .lines = "QORInitiatorATAProtocolEndPoint"},
    {.cls = "QOR_InitiatorSCSIProtocolEndPoint", .whole = initiatorEndpoints<scsi>, .lines = "QORInitiatorSCSIProtocolEndPoint"},
    {.cls = "QOR_TargetSCSIProtocolEndPoint", .entries = targets, .build = targetEndpoint},
};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_InitiatorATAProtocolHostedAccessPoint",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_InitiatorATAProtocolEndPoint", "Dependent", "Name", Cut::Field2}, Match::Number},
    {"QOR_InitiatorATASCSIBindsTo",
     {"QOR_InitiatorSCSIProtocolEndPoint", "Antecedent", "Name"}, {"QOR_InitiatorATAProtocolEndPoint", "Dependent", "Name"}},
    {"QOR_InitiatorSCSIDeviceSAPImplementation",
     {"QOR_SASInitiatorPort", "Antecedent", "DeviceID", Cut::Field1}, {"QOR_InitiatorSCSIProtocolEndPoint", "Dependent", "Name"}},
    {"QOR_InitiatorSCSIProtocolHostedAccessPoint",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_InitiatorSCSIProtocolEndPoint", "Dependent", "Name", Cut::Field2}, Match::Number},
    {"QOR_SASInitiatorPhyConcreteComponent",
     {"QOR_SASInitiatorPort", "GroupComponent", "DeviceID"}, {"QOR_InitiatorSASPhy", "PartComponent", "DeviceID"}},
    {"QOR_SASInitiatorPortSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_SASInitiatorPort", "PartComponent", "DeviceID", Cut::Field1}, Match::Number},
    {"QOR_SASPhySystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_InitiatorSASPhy", "PartComponent", "DeviceID", Cut::Field1}, Match::Number},
    {"QOR_TargetSCSIDeviceSAPImplementation",
     {"QOR_DATargetPort", "Antecedent", "SystemName"}, {"QOR_TargetSCSIProtocolEndPoint", "Dependent", "SystemName"}},
    {"QOR_DATargetPortSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_DATargetPort", "PartComponent", "SystemName", Cut::Field2}},
    {"QOR_TargetSCSIProtocolHostedAccessPoint",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_TargetSCSIProtocolEndPoint", "Dependent", "SystemName", Cut::Field2}},
};
// clang-format on

} // namespace

// The target ports come from the cached table and their endpoints from the built one, and the
// associations refer to both, so the three tables belong together.
void addPorts(Registry& registry) {
    registry.add(cached);
    registry.add(built);
    registry.add(matched);
}

} // namespace qor::cim::fwf
