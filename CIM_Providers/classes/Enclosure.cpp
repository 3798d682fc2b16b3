// Enclosures, their elements, and the fans, power supplies, sensors and drive slots among them.
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

// Element types of the SES standard.
enum ElementType : std::uint16_t {
    // This and uninterruptiblePower are both reported as QOR_EnclosurePowerSupply.
    powerSupply = 2,
    cooling = 3,
    // Its presence in the type list of devices() also decides whether that class gets a
    // SensorType.
    temperatureSensor = 4,
    uninterruptiblePower = 11,
    voltageSensor = 18,
    currentSensor = 19,
    // Slots are built by slots() and not by devices(), since they are keyed by Tag and not by
    // DeviceID.
    arrayDeviceSlot = 23,
};

// Builds an instance of each element of these types.
template <ElementType... types, class Build>
void elements(const CIMObjectPath& request, Instances& out, Build build) {
    // The keys of the request are not looked at here: an instance is built for each element of the
    // wanted types.
    for (const auto& entry : QorCacheManager::getInstance(true).instances(QOR_SES_ELEMENT)) {
        const Raw element(*entry);
        const auto id = element.text("InstanceID");
        const auto type = element.u16("ElementType");
        // The fold is true when the type differs from all the wanted ones. For the types 4, 18 and
        // 19, an element of type 18 fails the second comparison and is kept, while one of type 2
        // is skipped. An element without an id or a type is skipped too, so the dereferences below
        // hold.
        if (!id || !type || ((*type != types) && ...)) continue;
        Built built(request);
        // The builder gets the controller's name, worked out from the number that the element's id
        // begins with. It is empty when the id begins with none.
        build(element, *id, controllerOf(*id), built);
        out.push_back(built.instance());
    }
}

template <ElementType... types>
void devices(const CIMObjectPath& request, Instances& out) {
    // The lambda holds the request by reference, which is sound because elements() calls it before
    // returning and does not keep it.
    elements<types...>(request, out, [&](const Raw& element, const std::string& id, const std::string& controller, Built& device) {
        device.key("SystemCreationClassName", "QOR_ControllerComputerSystem");
        device.key("SystemName", controller);
        // The class name is taken from the request, which lets this one function serve fans, power
        // supplies and sensors.
        device.key("CreationClassName", request.getClassName());
        device.key("DeviceID", id);
        // The test is on the template's type list, not on the element. All three kinds of sensor
        // therefore get the property, with the element type as its value: a voltage sensor shows
        // 18. Fans and power supplies get none.
        if (((types == temperatureSensor) || ...)) device.add<std::uint16_t>("SensorType", element.u16("ElementType"));
    });
}

void slots(const CIMObjectPath& request, Instances& out) {
    elements<arrayDeviceSlot>(request, out, [&](const Raw& element, const std::string& id, const std::string& controller, Built& slot) {
        slot.key("CreationClassName", request.getClassName());
        // The element's id goes into Tag here, where devices() puts it into DeviceID.
        // inEnclosure() reads whichever of the two it finds.
        slot.key("Tag", id);
        slot.add<std::string>("ElementName", controller);
        slot.copy<std::uint16_t>("EnclosureID", element, "EnclosureID");
        slot.copy<std::uint16_t>("Number", element, "Number");
        // QOR_EnclosurePackageInConnector compares this value with the InstanceID of a drive's
        // physical package, so renaming or dropping it would break that association.
        slot.copy<std::string>("AttachedDiskDeviceID", element, "AttachedDiskDeviceID");
        slot.copy<std::uint32_t>("BayNumber", element, "BayNumber");
    });
}

// An element is identified by the location of its enclosure and its index there.
bool inEnclosure(const CIMInstance& chassis, const CIMInstance& element, Properties&) {
    // The chassis tag must parse as a whole, while only the start of the element's id is parsed,
    // since the index of the element follows the location there.
    const auto enclosure = _pdiskIdf::parse(Raw(chassis).text("Tag").value_or(""));
    // Fans, power supplies and sensors have a DeviceID and slots have a Tag. One function can thus
    // serve all the associations between a chassis and its elements.
    const std::string id = Raw(element).text(element.getPropertyByName("DeviceID") ? "DeviceID" : "Tag").value_or("");
    // A chassis whose tag is missing or does not parse is matched with no element.
    return enclosure && enclosure == _pdiskIdf::parseStart(id);
}

constexpr const char* actions[] = {"LocateEnclosure", "flashExpanderImage"};
// The rule below stores the address of this object in a constant, which needs static storage: it
// cannot become a local variable.
constexpr MethodLines lines = {"QORChasis::InvokeMethod Enter", "QORChasis::InvokeMethod Exit", logDebug};
constexpr MethodRule methods[] = {{.names = actions, .result = zeroOr<4>, .lines = &lines}};

// Both classes name an eventClass, but they differ in how a modification is treated: Accepted for
// the chassis, Sent for SES elements. Only the chassis has methods.
constexpr CachedRow cached[] = {
    {.cls = "QOR_EnclosureChassis",
     .type = QOR_ENCLOSURE,
     .modify = Modify::Accepted,
     .methods = methods,
     .eventClass = "QOR_EnclosureChassis"},
    {.cls = "QOR_SESElement", .type = QOR_SES_ELEMENT, .modify = Modify::Sent, .eventClass = "QOR_SESElement"},
};

// These rows use whole functions, which produce finished instances themselves, in place of a pair
// of entries and build. The template arguments decide which elements a class shows, so a new
// element type must be added to its row as well as to the enum.
constexpr BuiltRow built[] = {
    {.cls = "QOR_EnclosureFan", .whole = devices<cooling>, .spelling = Spelling::ExactElseNothing, .lines = "QORFan"},
    {.cls = "QOR_EnclosurePowerSupply",
     .whole = devices<powerSupply, uninterruptiblePower>,
     .spelling = Spelling::ExactElseNothing,
     .lines = "QORPowerSupply"},
    {.cls = "QOR_EnclosureSensor",
     .whole = devices<temperatureSensor, voltageSensor, currentSensor>,
     .spelling = Spelling::ExactElseNothing,
     .lines = "QORSensor"},
    {.cls = "QOR_EnclosureDiskDriveSlot", .whole = slots, .spelling = Spelling::ExactElseNothing, .lines = "QORSlot"},
};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_EnclosureSystemPackage",
     {"QOR_EnclosureChassis", "Antecedent", "Tag", Cut::Field1}, {"QOR_ControllerComputerSystem", "Dependent", "Name", Cut::Field2}},
    {"QOR_SESElementRealizes", {"QOR_EnclosureChassis", "Antecedent"}, {"QOR_SESElement", "Dependent"}, Match::Always, false, inEnclosure},
    {"QOR_EnclosureConnectorOnPackage",
     {"QOR_EnclosureChassis", "GroupComponent"}, {"QOR_EnclosureDiskDriveSlot", "PartComponent"}, Match::Always, false, inEnclosure},
    {"QOR_EnclosureFanRealizes",
     {"QOR_EnclosureChassis", "Antecedent"}, {"QOR_EnclosureFan", "Dependent"}, Match::Always, false, inEnclosure},
    {"QOR_EnclosureFanSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_EnclosureFan", "PartComponent", "SystemName"}},
    {"QOR_EnclosureContainer",
     {"QOR_EnclosureChassis", "GroupComponent"}, {"QOR_EnclosureDiskDriveSlot", "PartComponent"}, Match::Always, false, inEnclosure},
    {"QOR_EnclosurePowerSupplyRealizes",
     {"QOR_EnclosureChassis", "Antecedent"}, {"QOR_EnclosurePowerSupply", "Dependent"}, Match::Always, false, inEnclosure},
    {"QOR_EnclosurePowerSupplySystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_EnclosurePowerSupply", "PartComponent", "SystemName"}},
    {"QOR_EnclosureSensorRealizes",
     {"QOR_EnclosureChassis", "Antecedent"}, {"QOR_EnclosureSensor", "Dependent"}, Match::Always, false, inEnclosure},
    {"QOR_EnclosureSensorSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_EnclosureSensor", "PartComponent", "SystemName"}},
    {"QOR_EnclosurePackageInConnector",
     {"QOR_EnclosureDiskDriveSlot", "Antecedent", "AttachedDiskDeviceID"},
     {"QOR_DiskDrivePhysicalPackage", "Dependent", "InstanceID"}, Match::Text, true},
};
// clang-format on

} // namespace

// The associations also name classes that this function does not register, such as
// QOR_DiskDrivePhysicalPackage, which addDiskDrives() adds.
void addEnclosure(Registry& registry) {
    registry.add(cached);
    registry.add(built);
    registry.add(matched);
}

} // namespace qor::cim::fwf
