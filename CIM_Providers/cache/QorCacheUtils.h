// Single objects in the instance cache. Nothing in the provider calls these.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/values/Names.h"
#include "storlib/util/Features.h"

// The view of one object. A controller: 10, unless there is exactly one. A disk or logical drive: 13 without any, 14 with several.
_FSAIF_Return getCacheObject(std::uint16_t controller, std::shared_ptr<const qor::cim::fwf::CIMInstance>& found);
_FSAIF_Return getCacheObject(const _pdiskIdf& disk, std::shared_ptr<const qor::cim::fwf::CIMInstance>& found);
_FSAIF_Return getCacheObject(const _vdiskIdf& drive, std::shared_ptr<const qor::cim::fwf::CIMInstance>& found);

// One property of it, by its whole name ("SPVerifytimer"): all its values, or the first. 10: there is none, and a single value stays.
template <class T, class Object>
_FSAIF_Return getCacheProperty(const std::string& name, const Object& object, std::vector<T>& values) {
    std::shared_ptr<const qor::cim::fwf::CIMInstance> found;
    if (const _FSAIF_Return result = getCacheObject(object, found); result != FSAIF_SUCCESS) return result;
    const qor::cim::fwf::CIMProperty* property = found->getPropertyByName(name);
    values.clear();
    if (const auto* held = property ? property->holder<T>() : nullptr) values.assign(held->values.begin(), held->values.end());
    if (!values.empty()) return FSAIF_SUCCESS;
    WyxLogMsg(logError, std::is_same_v<T, std::uint16_t> ? "Property not found in Cache" : "Property Not Found in Cache");
    return FSAIF_INVALID_OBJECT_REF;
}

template <class T, class Object>
_FSAIF_Return getCacheProperty(const std::string& name, const Object& object, T& value) {
    if constexpr (std::is_same_v<Object, _vdiskIdf>)
        WyxLogMsg(logDebug, "[OXUIF] enter: getObjectFromCache(vdisk) : %s", name.c_str());
    else if constexpr (std::is_same_v<Object, std::uint16_t> && std::is_same_v<T, std::uint16_t>)
        WyxLogMsg(logDebug, "[OXUIF] enter: getObjectFromCache(Adapter) : %s", name.c_str());
    std::vector<T> values;
    const _FSAIF_Return result = getCacheProperty(name, object, values);
    if (result == FSAIF_SUCCESS) value = values.front();
    return result;
}

// Change it in the cache alone. 2: a disk whose value is 2, or that has none, keeps it; 3: the cache refused.
_FSAIF_Return setCacheProperty(const std::string& name, std::uint16_t controller, std::uint16_t value);
_FSAIF_Return setCacheProperty(const std::string& name, const _pdiskIdf& disk, std::uint16_t value);

bool fsautIsSesElement(const _pdiskIdf& disk);
int getADFeature(std::uint16_t controller, FeatureEnum feature); // as the last build found it; 0 when that is not known
