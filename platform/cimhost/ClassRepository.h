// Class declarations read from MOF files. Names are found in any letter case. Classes of a file that names no namespace
// belong to all namespaces. As with a strict object manager, a class must be declared before another one uses it, and an inherited
// property is not declared again.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/cimhost/CimData.h"

struct CimFeature { // a property or a parameter
    std::string name;
    CMPIType type = CMPI_null;
    std::string refClass; // of a reference or an embedded instance
    bool key = false, in = true, out = false, overrides = false;
};

struct CimMethod {
    std::string name;
    CMPIType type = CMPI_null;
    std::vector<CimFeature> parameters;

    const CimFeature* parameter(std::string_view name) const;
};

struct CimClass {
    std::string name, parent;
    bool association = false, indication = false;
    std::vector<CimFeature> properties;
    std::vector<CimMethod> methods;
};

class ClassRepository {
public:
    void readFolder(const std::string& folder); // every *.mof; std::runtime_error "FILE:LINE: ..."
    void readFile(const std::string& file);
    void readText(const std::string& text, const std::string& name = "text");
    static std::string parentsFile(); // the CIM_ classes that the project's classes derive from

    bool hasNameSpace(std::string_view nameSpace) const;
    const CimClass* find(std::string_view nameSpace, std::string_view className) const;
    bool isA(std::string_view nameSpace, std::string_view className, std::string_view ancestor) const;
    std::vector<const CimClass*> classes(std::string_view nameSpace) const; // without those of all namespaces

    // With what is inherited; null when not declared.
    const CimFeature* property(std::string_view nameSpace, std::string_view className, std::string_view name) const;
    const CimMethod* method(std::string_view nameSpace, std::string_view className, std::string_view name) const;

    // NAMESPACE:CLASS[.KEY="value",...], the keys with their declared types; std::invalid_argument when it makes no sense.
    CimObject path(std::string_view text) const;

private:
    std::map<std::string, std::map<std::string, CimClass>> m_classes; // namespace, class; both in lower case
};
