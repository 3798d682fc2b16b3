// The routes to the plugins.
#include "CIM_Providers/framework/FrameworkFacade.h"

#include "CIM_Providers/framework/AssociationPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

// Calls the plugin of the class, if there is one; it lives as long as the call.
template <class Call>
void route(const char* name, const std::string& cls, Call call) {
    logged(name, "", [&] {
        if (const auto plugin = PluginsManager::getInstance().getPlugin(cls)) call(*plugin);
    });
}

// The same for a request that is to have an effect: without a plugin it must not seem to have had it.
template <class Call>
void routeOrRefuse(const char* name, const std::string& cls, Call call) {
    bool routed = false;
    route(name, cls, [&](auto& plugin) { routed = true, call(plugin); });
    if (!routed) throw CIMException(7, " :: Not supported");
}

} // namespace

FrameworkFacade& FrameworkFacade::getInstance() {
    static FrameworkFacade& facade = *new FrameworkFacade;
    return facade;
}

FrameworkFacade::FrameworkFacade() {
    WyxTrace("Entering FrameworkFacade::FrameworkFacade()");
    WyxLogMsg(logInfo, "Unlocked the mutex object");
    WyxLogMsg(logInfo, "Returning successfully formed FrameworkFacade singleton object");
}

void FrameworkFacade::getCIMInstance(const CIMObjectPath& path, Instances& out) {
    route("getCIMInstance", path.getClassName(), [&](auto& plugin) { plugin.getCIMInstance(path, out); });
}

void FrameworkFacade::enumerateInstances(const CIMObjectPath& path, Instances& out) {
    route("enumerateInstances", path.getClassName(), [&](auto& plugin) { plugin.enumerateInstances(path, out); });
}

void FrameworkFacade::enumerateInstanceNames(const CIMObjectPath& path, Paths& out) {
    route("enumerateInstanceNames", path.getClassName(), [&](auto& plugin) { plugin.enumerateInstanceNames(path, out); });
}

void FrameworkFacade::modifyInstance(const CIMObjectPath& path, const CIMInstance& instance, const std::vector<std::string>& properties) {
    routeOrRefuse("modifyInstance", path.getClassName(), [&](auto& plugin) { plugin.modifyInstance(path, instance, properties); });
}

void FrameworkFacade::createInstance(const CIMObjectPath& path, const CIMInstance& instance) {
    routeOrRefuse("createInstance", path.getClassName(), [&](auto& plugin) { plugin.createInstance(path, instance); });
}

void FrameworkFacade::deleteInstance(const CIMObjectPath& path) {
    routeOrRefuse("deleteInstance", path.getClassName(), [&](auto& plugin) { plugin.deleteInstance(path); });
}

std::uint32_t FrameworkFacade::invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in,
                                            CIMMethodParam& out) {
    const WyxTraceScope trace("FrameworkFacade invokeMethod()");
    std::uint32_t result = 0;
    routeOrRefuse("invokeMethod", path.getClassName(), [&](auto& plugin) { result = plugin.invokeMethod(path, method, in, out); });
    return result;
}

void FrameworkFacade::associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                                  const std::string& resultRole, const std::string& resultClass) {
    route("associators", associationClass,
          [&](auto& plugin) { plugin.associators(source, associationClass, out, role, resultRole, resultClass); });
}

void FrameworkFacade::associatorsNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out,
                                       const std::string& role, const std::string& resultRole, const std::string& resultClass) {
    route("associatorsNames", associationClass,
          [&](auto& plugin) { plugin.associatorNames(source, associationClass, out, role, resultRole, resultClass); });
}

void FrameworkFacade::references(const CIMObjectPath& source, const std::string& associationClass, const std::string& role,
                                 Instances& out) {
    route("references", associationClass, [&](auto& plugin) { plugin.references(source, associationClass, out, role); });
}

void FrameworkFacade::referencesNames(const CIMObjectPath& source, const std::string& associationClass, const std::string& role,
                                      Paths& out) {
    route("referencesNames", associationClass, [&](auto& plugin) { plugin.referencesNames(source, associationClass, role, out); });
}

void FrameworkFacade::getAntecedentAndDependentNames(const std::string& associationClass, std::string& antecedent,
                                                     std::string& dependent) const {
    const auto plugin = PluginsManager::getInstance().getPlugin(associationClass);
    if (const auto* association = dynamic_cast<const AbstractAssociationProviderPlugin*>(plugin.get())) {
        antecedent = association->getAntecedent();
        dependent = association->getDependent();
    }
}

} // namespace qor::cim::fwf
