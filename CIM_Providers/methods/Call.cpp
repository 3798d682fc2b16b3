// Keys of the object path, inputs, and the early end of a routine.
#include "CIM_Providers/methods/Call.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/values/CommonFunctions.h"

using qor::cim::fwf::CIMInstance;
using qor::cim::fwf::CIMObjectPath;
using qor::cim::fwf::CommonFunctions;
using qor::cim::fwf::sameName;

void refuse(_FSAIF_Return code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    if (vasprintf(&text, format, arguments) >= 0) {
        WyxLogMsg(logError, "%s", text);
        std::free(text);
    }
    va_end(arguments);
    throw code;
}

void Call::missingKey() const {
    if (routine.missingKey)
        WyxLogMsg(logDebug, "%s", routine.missingKey);
    else
        WyxLogMsg(logDebug, "%s exits with without calling RIR Func", routine.name);
    throw FSAIF_CACHE_OBJECT_NOT_FOUND;
}

void Call::missingInput(const char* name, const char* line, std::uint32_t level, _FSAIF_Return code) {
    if (line)
        WyxLogMsg(level, "%s", line);
    else
        WyxLogMsg(level, "No valid data for %s", name);
    throw code;
}

std::optional<CIMObjectPath> Call::reference(const char* name) const {
    const auto paths = findAll<CIMObjectPath>(name);
    if (!paths) return std::nullopt;
    if (paths->size() != 1) refuse(FSAIF_INVALID_PARAM, "%s is not one reference", name);
    return paths->front();
}

std::uint16_t controllerOfKey(const qor::cim::fwf::CIMProperty& key) {
    const std::string text = key.text();
    if (sameName(key.name(), "SPInstanceID")) {
        if (const auto pool = _vdiskIdf::parse(text)) return static_cast<std::uint16_t>(pool->controller);
    } else if (const auto controller = parseController(text)) {
        return *controller;
    }
    refuse(FSAIF_CACHE_OBJECT_NOT_FOUND, "No such controller : %s", text.c_str());
}

// Which key it is depends on the class that hands the method on.
std::uint16_t Call::controller() const {
    for (const auto& key : path.keys())
        for (const char* name : {"CSName", "Name", "SPInstanceID"})
            if (sameName(key.name(), name)) return controllerOfKey(key);
    if (routine.traits & NeedsKey) missingKey();
    return 0;
}

void Call::needSystem(const char* key, std::uint32_t controller) const {
    const std::string own = controllerName(controller);
    if (path.getKey(key).value_or(own) != own) refuse(FSAIF_CACHE_OBJECT_NOT_FOUND, "No such object : %s", path.toString().c_str());
}

_pdiskIdf Call::disk() const {
    const auto found = _pdiskIdf::parse(path.getKey("DDDeviceID").value_or(""));
    if (!found) missingKey();
    needSystem("DDSystemName", found->controller);
    if (routine.traits & (Trace | Enter))
        WyxLogMsg(logDebug, " %s for PD - %u_%u_%u", routine.name, found->controller, found->channel, found->device);
    return *found;
}

_vdiskIdf Call::volume() const {
    const auto found = _vdiskIdf::parse(path.getKey("SPInstanceID").value_or(""));
    if (!found) missingKey();
    if (routine.traits & Trace) WyxLogMsg(logDebug, " %s for PD - %u_%u", routine.name, found->controller, found->drive);
    return *found;
}

std::optional<CIMInstance> instanceOf(const CIMObjectPath& path) {
    std::vector<CIMInstance> found;
    try {
        qor::cim::fwf::FrameworkFacade::getInstance().getCIMInstance(path, found);
    } catch (const qor::cim::fwf::CIMException&) { // keys that name nothing
    }
    if (found.size() != 1) return std::nullopt;
    return found.front();
}

EnumPriorityLevel priorityOf(std::uint32_t number) {
    if (number > priorityHigh) refuse(FSAIF_INVALID_PARAM, "No such priority : %u", number);
    return EnumPriorityLevel(number);
}

std::string idOfPool(const CIMObjectPath& pool, const std::string& kind) {
    const std::string cls = CommonFunctions::toLower(pool.getClassName()), own = CommonFunctions::toLower("QOR_" + kind + "StoragePool");
    if (cls == own + "view") return pool.getKey("SPInstanceID").value_or("");
    return cls == own || cls == "cim_storagepool" ? pool.getKey("InstanceID").value_or("") : "";
}

_vdiskIdf driveOfPool(const CIMObjectPath& pool, std::uint32_t controller) {
    const auto drive = _vdiskIdf::parse(idOfPool(pool, "Concrete"));
    if (!drive || drive->controller != controller)
        refuse(FSAIF_INVALID_PARAM, "No pool of controller %u : %s", controller, pool.toString().c_str());
    return *drive;
}

CIMInstance settingOfGoal(const CIMObjectPath& goal, const std::string& controller, const char* owner) {
    const std::string id = goal.getKey("InstanceID").value_or(""), text = goal.toString();
    // "0_RAID_5" and "0_3" begin with the controller; "StorageSetting_Generated_0" and "ConcretePool_GeneratedSetting_0_3" have it third.
    const bool generated = !id.empty() && (id[0] < '0' || id[0] > '9');
    if (CommonFunctions::getStringAtPosition(id, generated ? 3 : 1, '_') != controller)
        refuse(FSAIF_INVALID_PARAM, "Supplied Goal controllerID mismatches with %s controllerID", owner);
    WyxLogMsg(logDebug, "Using the configuration, supplied by goal : %s", text.c_str());
    const auto setting = instanceOf(goal);
    if (!setting) refuse(FSAIF_INVALID_PARAM, "Could Not Retrieve the supplied goal instance : %s", text.c_str());
    return *setting;
}

std::string levelOfSetting(const CIMInstance& setting) {
    const auto* name = setting.getPropertyByName("ElementName");
    std::string level = name ? name->text() : "";
    std::ranges::replace(level, '_', ' ');
    return level;
}
