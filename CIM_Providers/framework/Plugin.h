// What answers for a CIM class: one plugin object for each class, found by the class name.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"

namespace qor::cim::fwf {

// Refuses everything: a method with the result 7, all else with CIMException 7. Answers are appended to the caller's lists
// unless the operation says otherwise. Several threads call one plugin at a time.
class AbstractProviderPlugin {
public:
    AbstractProviderPlugin() = default;
    virtual ~AbstractProviderPlugin() = default;
    AbstractProviderPlugin(const AbstractProviderPlugin&) = delete;
    AbstractProviderPlugin& operator=(const AbstractProviderPlugin&) = delete;

    virtual void getCIMInstance(const CIMObjectPath& path, Instances& out);
    virtual void enumerateInstances(const CIMObjectPath& path, Instances& out);
    virtual void enumerateInstanceNames(const CIMObjectPath& path, Paths& out);
    virtual void modifyInstance(const CIMObjectPath& path, const CIMInstance& instance, const std::vector<std::string>& properties);
    virtual void createInstance(const CIMObjectPath& path, const CIMInstance& instance);
    virtual void deleteInstance(const CIMObjectPath& path);
    virtual void associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                             const std::string& resultRole, const std::string& resultClass);
    virtual void associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out, const std::string& role,
                                 const std::string& resultRole, const std::string& resultClass);
    virtual void references(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role);
    virtual void referencesNames(const CIMObjectPath& source, const std::string& associationClass, const std::string& role, Paths& out);
    virtual std::uint32_t invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in, CIMMethodParam& out);
};

// Runs the body; a CIMException is logged as "operation :: message" with this end and passes on.
template <class Body>
void logged(const char* operation, const char* end, Body body) {
    try {
        body();
    } catch (const CIMException& e) {
        WyxLogMsg(logError, "%s :: %s%s", operation, e.getErrMessage().c_str(), end);
        throw;
    }
}

// The same with the message as the whole line, as associations log it at each operation that it crosses.
template <class Body>
void logged(Body body) {
    try {
        body();
    } catch (const CIMException& e) {
        WyxLogMsg(logError, "%s", e.getErrMessage().c_str());
        throw;
    }
}

// The enter and exit lines of a plugin's operation: "Entering NAME::operation" and "Exiting NAME::operation", for debugging. An
// empty name gives the trace lines "ENTER-SMIS:: operation" and "EXIT-SMIS:: operation", null none.
WyxTraceScope operationLines(const char* name, const char* operation);

} // namespace qor::cim::fwf
