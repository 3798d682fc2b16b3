// Each controller as the classes of its profile see it: computer system, port controller, alarm, card, product and battery, and the
// view that shows them all and carries most of the methods.
#include "CIM_Providers/classes/Controller.h"

#include <algorithm>
#include <charconv>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/ChunkExtents.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/framework/Routines.h"

namespace qor::cim::fwf {

// A failed read throws, so callers can tell it from an empty list, which a read that succeeds may
// give as well.
Instances controllerEntries(const std::string& prefix) {
    Instances entries;
    if (QorCacheManager::getInstance(true).getRepositoryObject(QOR_CONTROLLER, prefix, {}, entries) == 0) return entries;
    WyxLogMsg(logDebug, "enumerateInstances Failed");
    throw CIMException(1, "Failed to retrieve controller objects");
}

std::string controllerOf(const std::string& id) {
    std::uint32_t number = 0;
    // from_chars stops at the first character that is no digit, so an identifier 3_1 gives the
    // name of controller 3. No leading digit, or a number beyond 32 bits, gives an empty text.
    return std::from_chars(id.data(), id.data() + id.size(), number).ec == std::errc() ? controllerName(number) : "";
}

// Goes through all drives in the cache and adds up those of one controller, in bytes: total from
// the drive's own size, remaining from its free chunks. JBOD drives count in total but not in
// remaining.
Capacity capacityOfDrives(const std::string& controller) {
    Capacity sum;
    bool any = false;
    for (const auto& entry : QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE)) {
        const Raw drive(*entry);
        // A drive without DDSystemName differs from any name, so it is passed over too.
        if (drive.text("DDSystemName") != controller) continue;
        any = true;
        // A block size of 512 and 1000 blocks add 512000 bytes. If either value is missing, the
        // drive adds nothing to total, but its free chunks are still counted below.
        const auto size = drive.u64("SEBlockSize"), blocks = drive.u64("SENumberOfBlocks");
        if (size && blocks) sum.total += *size * *blocks;
        // A missing DDIsJBOD is not equal to true, so such a drive counts as an ordinary one.
        if (drive.get<bool>("DDIsJBOD") == true) continue; // it can become a volume, but its space is in use
        Instances free;
        GetPDChunks(entry->getPath(), freeChunks, free);
        for (const CIMInstance& extent : free)
            sum.remaining += Raw(extent).u64("BlockSize").value_or(0) * Raw(extent).u64("NumberOfBlocks").value_or(0);
    }
    // The log tells a controller without drives from one whose drives are full, as both can end
    // with nothing remaining.
    if (!any) WyxLogMsg(logDebug, "No Disk Drives present in the cache");
    return sum;
}

// Keeps two refusals apart for clients, a drive with a partition as 5 and one in use as 6, and
// leaves all other results, success included, to zeroOr<4>. actionResult builds on it.
std::uint32_t driveResult(std::uint32_t result) {
    return result == FSAIF_HAS_PARTITION ? 5 : result == FSAIF_IN_USE ? 6 : zeroOr<4>(result);
}

namespace {

// The tuning parameters of one performance mode come from the controller, for a get alone.
void performanceMode(const CIMObjectPath& request, Instances& raw) {
    constexpr const char* line = "QOR_PerfModeProps :: getCIMInstance";
    // Without a mode there is nothing to ask the controller for, so raw stays as it is and no
    // entry is made.
    if (request.getKey("PerfMode").value_or("").empty()) return;
    WyxLogMsg(logDebug, "%s", line);
    CIMMethodParam parameters;
    // The mode goes along in the request itself, and no further parameters are sent. On success
    // all output arguments become properties of a single entry, which the row hands to copyAll. A
    // failure is only logged: it adds no entry and throws nothing here.
    if (Routines::execute(request, "GetPerformanceModeParams", {}, parameters) == 0) {
        CIMInstance& entry = raw.emplace_back();
        for (const CIMProperty& parameter : parameters.arguments()) entry.addProperty(parameter);
    } else {
        WyxLogMsg(logDebug, "fsaifExecute Failure");
    }
    WyxLogMsg(logDebug, "%s", line);
}

// An event names a controller without its class.
bool viewKeys(const Properties& event, Properties& keys) {
    // An event without CSName cannot be tied to a controller; false is returned and keys stays
    // untouched.
    const auto name = std::ranges::find(event, "CSName", &CIMProperty::name);
    if (name == event.end()) return false;
    // Replaces whatever keys held with the fixed class name and the event's own CSName.
    keys = {property<std::string>("CSCreationClassName", "QOR_ControllerComputerSystem", true), *name};
    return true;
}

// A firmware image that the controller refuses has a result of its own, too.
std::uint32_t actionResult(std::uint32_t result) { return result == FSAIF_IMAGE_REFUSED ? 7 : driveResult(result); }

// clang-format off
constexpr const char* actions[] = {
    "CreateVD", "DeleteVD", "Rescan", "GetFeatutreList", "SetDefLDTaskPriority", "SetAlarmState", "SetAdvStat", "ResetAdvStat",
    "createFile", "createSequencedFiles", "deleteFile", "appendFile", "readFile", "listDirectory", "InstallOrUpgradeFirmware",
    "ClearConfig", "SetFunctionalMode", "UninitializeHardDriveSet", "ClearTesselPool", "HasTesselDirtyData", "SetTesselFetchRate",
    "SetTesselDirtyPageThreshold", "SetTesselWrite", "setTesselRWFactor", "setTesselWriteDisableAll", "getMaxNumTesselAssignedDrives",
    "protectHardDriveSet", "getNumTesselAssignedDrives", "ClearControllerLog", "setGlobalPhysicalDevicesWriteCachePolicy",
    "setGlobalMaxSASPhyLinkRate", "RestoreConfig", "SetConnectorFunctionalMode", "DeleteMultipleVD"};
// clang-format on
constexpr const char *files[] = {"GetControllerBaseCodeLog", "GetFile"}, *queries[] = {"GetAdvanceStat", "schedule"},
                     *rescan[] = {"Rescan"};

constexpr MethodLines viewLines = {"Entering QOR_ControllerView::invokeMethod()", "Exiting QOR_ControllerView::invokeMethod()"};
// Each rule has its own way to turn a result into the client's number. Only actions can give 7,
// for a refused firmware image; actions and queries both keep 5 and 6 for drives, through
// driveResult; files goes through zeroOr<4> alone.
constexpr MethodRule viewMethods[] = {
    {.names = actions, .result = actionResult, .lines = &viewLines},
    {.names = files, .result = zeroOr<4>, .lines = &viewLines},
    {.names = queries, .result = driveResult, .lines = &viewLines},
};
// The view has Rescan too, but there it goes through actionResult. Here the result goes straight
// to zeroOr<4>, without the separate cases for a partition or a drive in use.
constexpr MethodRule systemMethods[] = {{.names = rescan, .result = zeroOr<4>}};

// All rows but the last draw on the same controller objects, and prefix tells one class's
// properties from another's: Name of the computer system is CSName in the view. The port
// controller and the SCSI protocol controller share PC, so a change to those properties concerns
// both. The view itself has no prefix.
constexpr CachedRow cached[] = {
    {.cls = "QOR_ControllerView",
     .type = QOR_CONTROLLER,
     .modify = Modify::Sent,
     .methods = viewMethods,
     .eventClass = "QOR_ControllerView",
     .eventKeys = viewKeys},
    {.cls = "QOR_ControllerComputerSystem",
     .type = QOR_CONTROLLER,
     .prefix = "CS",
     .modify = Modify::Sent,
     .key = "Name",
     .viewKey = "CSName",
     .methods = systemMethods},
    {.cls = "QOR_PortController", .type = QOR_CONTROLLER, .prefix = "PC", .modify = Modify::Accepted},
    {.cls = "QOR_SCSIProtocolController", .type = QOR_CONTROLLER, .prefix = "PC", .modify = Modify::Accepted},
    {.cls = "QOR_AlarmDevice", .type = QOR_CONTROLLER, .prefix = "AD", .modify = Modify::Accepted},
    {.cls = "QOR_Card", .type = QOR_CONTROLLER, .prefix = "CD", .modify = Modify::Accepted},
    {.cls = "QOR_Product", .type = QOR_CONTROLLER, .prefix = "PRD", .modify = Modify::Accepted},
    {.cls = "QOR_Battery", .type = QOR_CONTROLLER, .prefix = "B"},
    {.cls = "QOR_EventIndication", .type = QOR_EVENT, .modify = Modify::Sent}, // events are sent, never kept
};

// Stands apart from the cached rows, as its entry is asked from the controller when a request
// names a mode.
constexpr BuiltRow built[] = {{.cls = "QOR_PerfModeProps", .entries = performanceMode, .build = copyAll}};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_AssociatedAlarm",
     {"QOR_AlarmDevice", "Antecedent", "DeviceID"}, {"QOR_PortController", "Dependent", "DeviceID"}, Match::Text, true},
    {"QOR_LogicalIdentity", {"QOR_ControllerComputerSystem", "SameElement", "Name"}, {"QOR_PortController", "SystemElement", "DeviceID"}},
    {"QOR_AlarmSystemDevice", {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_AlarmDevice", "PartComponent", "DeviceID"}},
    {"QOR_CardPhysicalComponent",
     {"QOR_Product", "GroupComponent", "ElementName", Cut::Field2}, {"QOR_Card", "PartComponent", "Tag", Cut::Field2}},
    {"QOR_ComputerSystemPackage",
     {"QOR_Card", "Antecedent", "Tag", Cut::Field2}, {"QOR_ControllerComputerSystem", "Dependent", "Name", Cut::Field2}},
    {"QOR_ControlledBy",
     {"QOR_PortController", "Antecedent", "DeviceID", Cut::Field2},
     {"QOR_SASInitiatorPort", "Dependent", "SystemName", Cut::Field2}, Match::Number},
    {"QOR_Realizes", {"QOR_Card", "Antecedent", "Tag", Cut::Field2}, {"QOR_PortController", "Dependent", "DeviceID", Cut::Field2}},
    {"QOR_PortControllerSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_PortController", "PartComponent", "DeviceID", Cut::Field2}},
    {"QOR_ProtocolControllerSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_SCSIProtocolController", "PartComponent", "DeviceID", Cut::Field2}},
    {"QOR_SCSISAPAvailableForElement",
     {"QOR_TargetSCSIProtocolEndPoint", "AvailableSAP", "Name", Cut::Field1},
     {"QOR_SCSIProtocolController", "ManagedElement", "DeviceID", Cut::Field2}, Match::Number},
    {"QOR_SCSIProtocolControllerForUnit",
     {"QOR_SCSIProtocolController", "Antecedent", "DeviceID", Cut::Field2},
     {"QOR_StorageVolume", "Dependent", "DeviceID", Cut::Field1}, Match::Number},
    {"QOR_SATASAPAvailableForElement",
     {"QOR_DiskDriveATAProtocolEndpoint", "AvailableSAP", "Name"}, {"QOR_DiskDrive", "ManagedElement", "DeviceID"}},
    {"QOR_SASSAPAvailableForElement",
     {"QOR_DiskDriveSCSIProtocolEndpoint", "AvailableSAP", "Name"}, {"QOR_DiskDrive", "ManagedElement", "DeviceID"}},
    {"QOR_SCSIDeviceSAPImplementation",
     {"QOR_DiskDriveSASPort", "Antecedent", "DeviceID"}, {"QOR_DiskDriveSCSIProtocolEndpoint", "Dependent", "Name"}},
    {"QOR_SATADeviceSAPImplementation",
     {"QOR_DiskDriveATAPort", "Antecedent", "DeviceID"}, {"QOR_DiskDriveATAProtocolEndpoint", "Dependent", "Name"}},
    {"QOR_Container",
     {"QOR_Card", "GroupComponent", "Tag", Cut::Field2}, {"QOR_DiskDrivePhysicalPackage", "PartComponent", "Tag", Cut::Field2Field1}},
    {"QOR_AssociatedBattery", {"QOR_Battery", "Antecedent", "SystemName"}, {"QOR_PortController", "Dependent", "SystemName"}},
    {"QOR_BatterySystemDevice", {"QOR_ControllerComputerSystem", "GroupComponent", "Name"}, {"QOR_Battery", "PartComponent", "SystemName"}},
};
// clang-format on

} // namespace

// The matched rows also name classes that have no row in cached or built, such as
// QOR_StorageVolume and QOR_DiskDrive, so those associations depend on more than the classes added
// here.
void addController(Registry& registry) {
    registry.add(cached);
    registry.add(built);
    registry.add(matched);
}

} // namespace qor::cim::fwf
