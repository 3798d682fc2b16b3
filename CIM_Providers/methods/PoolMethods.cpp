// Creating a pool, which is a logical drive, a RAID volume or a JBOD, changing one and deleting one.
#include <optional>
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/methods/Planning.h"
#include "CIM_Providers/methods/StorLibCreate.h"
#include "CIM_Providers/methods/StorLibModify.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

// An object path as text: "host:class.name="value",name="value"", with or without a part before the class.
CIMObjectPath parsePath(const string& text) {
    constexpr auto none = string::npos;
    std::size_t end = text.find('=');
    const std::size_t colon = text.rfind(':', end), start = colon == none ? 0 : colon + 1, dot = text.find('.', start);
    if (end == none || dot > end) throw FSAIF_INVALID_PARAM;
    std::vector<CIMProperty> keys;
    for (std::size_t name = dot + 1;; name = end + 2, end = text.find('=', name)) {
        const std::size_t quote = end == none ? none : text.find('"', end + 2);
        if (quote == none || text[end + 1] != '"') throw FSAIF_INVALID_PARAM;
        keys.push_back(property<string>(text.substr(name, end - name), text.substr(end + 2, quote - end - 2), true));
        end = quote;
        if (end + 1 == text.size()) break;
        if (text[end + 1] != ',') throw FSAIF_INVALID_PARAM;
    }
    return {"", "", text.substr(start, dot - start), keys};
}

// The name of the wanted RAID level; empty without a goal.
string levelOfGoal(const Call& call, const string& controller) {
    const auto goal = call.reference("Goal");
    if (!goal) {
        WyxLogMsg(logDebug, "Goal is empty, using default configuration of source storagepool : %s", call.path.toString().c_str());
        return "";
    }
    return levelOfSetting(settingOfGoal(*goal, controller, "StorageConfigurationService"));
}

// A RAID volume is built from concrete pools, whose logical drives these are; anything else from the one primordial pool.
std::vector<std::uint32_t> memberDrives(const Call& call, std::uint16_t controller, const string& level) {
    const std::vector<string> pools = call.all<string>("InPools", "InPools is empty, it is a mandatory field", logError);
    std::vector<std::uint32_t> drives;
    if (level == "RAID VOLUME") {
        for (const string& text : pools) drives.push_back(driveOfPool(parsePath(text), controller).drive);
        return drives;
    }
    if (pools.size() != 1) refuse(FSAIF_INVALID_PARAM, "Number of InPools is greater than available primordial pools");
    if (idOfPool(parsePath(pools.front()), "Primordial") != std::to_string(controller))
        refuse(FSAIF_INVALID_PARAM, "Supplied Primordial InPool controllerID mismatches with StorageConfigurationService controllerID");
    return drives;
}

// The logical drive to change; none: a new one is wanted.
std::optional<std::uint32_t> poolToModify(const Call& call, std::uint16_t controller) {
    const auto pool = call.reference("Pool");
    if (!pool) {
        WyxLogMsg(logDebug, "Pool is empty, creating a new storagepool");
        return std::nullopt;
    }
    const _vdiskIdf drive = driveOfPool(*pool, controller);
    WyxLogMsg(logDebug, "Modifying the supplied storagepool : %s", pool->toString().c_str());
    return drive.drive;
}

std::vector<CIMInstance> memberExtents(const Call& call, std::uint16_t controller) {
    std::vector<CIMInstance> extents;
    for (const string& text : call.all<string>("InExtents", "InExtents is empty, it is a mandatory field", logError)) {
        const CIMObjectPath named = parsePath(text);
        const string id = named.getKey("DeviceID").value_or("");
        if (const auto disk = _pdiskIdf::parseStart(id); !disk || disk->controller != controller) {
            WyxLogMsg(logError, "Supplied InExtent class Name is not equal to : %s , OR, ", "QOR_RemainingStorageExtent");
            refuse(FSAIF_INVALID_PARAM, "Supplied InExtent controllerID mismatches with StorageConfigurationService controllerID : %s",
                   text.c_str());
        }
        const string system = named.getKey("SystemName").value_or(controllerName(controller));
        const CIMObjectPath path(call.path.getHostName(), call.path.getNameSpace(), named.getClassName(),
                                 {property<string>("DeviceID", id, true), property<string>("SystemName", system, true),
                                  property<string>("CreationClassName", "QOR_StorageExtent", true),
                                  property<string>("SystemCreationClassName", "QOR_ControllerComputerSystem", true)});
        const auto extent = instanceOf(path);
        if (!extent) refuse(FSAIF_INVALID_PARAM, "Could Not Retrieve Extent : %s", text.c_str());
        extents.push_back(*extent);
    }
    return extents;
}

std::uint16_t serviceController(const Call& call) {
    const auto service = instanceOf(call.path);
    const CIMProperty* name = service ? service->getPropertyByName("SystemName") : nullptr;
    const auto found = name ? parseController(name->text()) : std::nullopt;
    if (!found) refuse(FSAIF_INVALID_PARAM, "No storage configuration service : %s", call.path.toString().c_str());
    return *found;
}

_FSAIF_Return FsaifExCreateOrModifyStoragePool(Call& call) {
    const std::uint16_t controller = serviceController(call);
    const string name = call.find<string>("ElementName").value_or(""), level = levelOfGoal(call, std::to_string(controller));
    const std::vector<std::uint32_t> drives = memberDrives(call, controller, level);
    const auto bytes = call.in<std::uint64_t>("Size", "Size is empty, it is a mandatory field", logError);
    const std::optional<std::uint32_t> pool = poolToModify(call, controller);
    const std::vector<CIMInstance> extents = memberExtents(call, controller);

    if (pool) {
        StorLibModify plan;
        withLine("StorLibModify : LoadArguments Failed", [&] { plan.loadArguments(controller, *pool, bytes, level, extents); });
        withLine("StorLibModify : Execute Pool/VD Failed", [&] { plan.executeModify(); });
    } else {
        StorLibCreate plan;
        withLine("StorLibCreate : LoadArguments Failed", [&] { plan.loadArguments(bytes, name, controller, level, extents, drives); });
        withLine("StorLibCreate : Execute Pool/VD Failed", [&] { plan.executeCreate(); });
    }
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExDeleteStoragePool(Call& call) {
    const std::uint16_t controller = serviceController(call);
    const auto pool = call.reference("Pool");
    if (!pool) {
        WyxLogMsg(logDebug, "Pool is empty, Mandatory Parameter");
        return FSAIF_INVALID_PARAM;
    }
    const _vdiskIdf drive = driveOfPool(*pool, controller);
    WyxLogMsg(logDebug, "Deleting the supplied storagepool : %s", pool->toString().c_str());
    return fsaifDeleteLogicalDrive(drive, call.ret);
}

constexpr routineInfo rows[] = {
    ROUTINE("CreateOrModifyStoragePool", FsaifExCreateOrModifyStoragePool, Refresh | Renew | Scope),
    ROUTINE("DeleteStoragePool", FsaifExDeleteStoragePool, Refresh | Renew | Scope),
};

} // namespace

extern const RoutineRows poolMethods = rows;
