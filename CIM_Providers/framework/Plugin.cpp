// The refusals of the plugin root.
#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

namespace {

[[noreturn]] void refuse(const char* operation) { throw CIMException(7, "%s :: %s", operation, " :: Not supported"); }

} // namespace

void AbstractProviderPlugin::getCIMInstance(const CIMObjectPath&, Instances&) { refuse("getCIMInstance"); }
void AbstractProviderPlugin::enumerateInstances(const CIMObjectPath&, Instances&) { refuse("enumerateInstances"); }
void AbstractProviderPlugin::enumerateInstanceNames(const CIMObjectPath&, Paths&) { refuse("enumerateInstanceNames"); }
void AbstractProviderPlugin::modifyInstance(const CIMObjectPath&, const CIMInstance&, const std::vector<std::string>&) {
    refuse("modifyInstance");
}
void AbstractProviderPlugin::createInstance(const CIMObjectPath&, const CIMInstance&) { refuse("createInstance"); }
void AbstractProviderPlugin::deleteInstance(const CIMObjectPath&) { refuse("deleteInstance"); }
void AbstractProviderPlugin::associators(const CIMObjectPath&, const std::string&, Instances&, const std::string&, const std::string&,
                                         const std::string&) {
    refuse("associators");
}
void AbstractProviderPlugin::associatorNames(const CIMObjectPath&, const std::string&, Paths&, const std::string&, const std::string&,
                                             const std::string&) {
    refuse("associatorNames");
}
void AbstractProviderPlugin::references(const CIMObjectPath&, const std::string&, Instances&, const std::string&) { refuse("references"); }
void AbstractProviderPlugin::referencesNames(const CIMObjectPath&, const std::string&, const std::string&, Paths&) {
    refuse("referencesNames");
}
std::uint32_t AbstractProviderPlugin::invokeMethod(const CIMObjectPath&, const std::string&, const CIMMethodParam&, CIMMethodParam&) {
    return 7;
}

WyxTraceScope operationLines(const char* name, const char* operation) {
    if (!name) return {0, "", ""};
    if (!*name) return WyxTraceScope(operation, "ENTER-SMIS::", "EXIT-SMIS::");
    const std::string called = std::string(name) + "::" + operation;
    return {logDebug, "Entering " + called, "Exiting " + called};
}

} // namespace qor::cim::fwf
