// Values, paths and instances as the object manager keeps them: plain copies, outside any provider's reach.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "cmpidt.h"

struct CimObject;

struct CimValue {
    CimValue() = default;
    CimValue(const char* string) : CimValue(CMPI_string, string) {}
    CimValue(CMPIType type, std::string_view text); // std::invalid_argument for text that is no such value
    static CimValue arrayOf(CMPIType elementType, std::vector<CimValue> elements);
    CimValue(CMPIType referenceOrInstance, const CimObject& object);
    static CimValue nullOf(CMPIType type);

    std::string text() const; // as in MOF: strings quoted, arrays in braces

    CMPIType type = CMPI_null;
    bool null = true;
    CMPIValue number{};   // integers, reals, booleans, char16
    std::string string{}; // strings and datetimes
    std::vector<CimValue> elements{};
    std::shared_ptr<const CimObject> object{};
};

using CimValues = std::vector<std::pair<std::string, CimValue>>;

bool sameName(std::string_view a, std::string_view b);                // letter case is ignored
const CimValue* find(const CimValues& values, std::string_view name); // null when absent
std::string typeName(CMPIType type);
bool isInteger(CMPIType type);

// A path (keys only) or an instance.
struct CimObject {
    std::string host{}, nameSpace{}, className{};
    CimValues keys{}, properties{};

    std::string path() const; // NAMESPACE:CLASS.KEY="value",...
};
