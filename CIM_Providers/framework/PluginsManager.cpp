// Filling, publishing and searching the registry.
#include "CIM_Providers/framework/PluginsManager.h"

#include "CIM_Providers/events/QorRIRPluginRegManager.h"
#include "CIM_Providers/framework/AssociationPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

PluginsManager& PluginsManager::getInstance() {
    static PluginsManager& manager = *new PluginsManager;
    return manager;
}

PluginsManager::PluginsManager() : m_registry(std::make_shared<Registry>()) {
    WyxTrace("Entering PluginsManager::PluginsManager()");
    WyxTrace("Exiting PluginsManager::PluginsManager()");
    WyxLogMsg(logInfo, "Unlocked the mutex object");
    WyxLogMsg(logInfo, "Returning successfully formed PluginsManager singleton object");
}

bool PluginsManager::initialize(bool selective) {
    const WyxTraceScope trace("PluginsManager::initialize()");
    const auto filled = std::make_shared<Registry>(selective);
    registerAll(*filled);
    for (const auto& [key, plugin] : filled->plugins())
        if (auto* cached = dynamic_cast<CachedPlugin*>(plugin.get()); cached && cached->row().eventClass)
            RirIfPluginManagr::registerForNotification(cached->row().type, std::shared_ptr<EventObserver>(filled, cached));
    if (selective) WyxLogMsg(logDebug, "%s :: SELECTIVE INITIALIZATION.", "initialize");
    publish(filled);
    return true;
}

void PluginsManager::publish(std::shared_ptr<const Registry> registry) {
    if (!registry) registry = std::make_shared<Registry>();
    const std::scoped_lock lock(m_mutex);
    m_registry.swap(registry); // the plugins of the old one go after the lock
}

std::shared_ptr<const Registry> PluginsManager::registry() const {
    const std::scoped_lock lock(m_mutex);
    return m_registry;
}

std::shared_ptr<AbstractProviderPlugin> PluginsManager::getPlugin(const std::string& className) const {
    const auto all = registry();
    const std::string key = CommonFunctions::toLower(className);
    if (all->has(key)) return {all, all->plugins().at(key).get()};
    WyxLogMsg(logError, "Plugin not initialized for %s.", className.c_str());
    return nullptr;
}

std::vector<std::string> PluginsManager::getPluginNames() const {
    const auto all = registry();
    std::vector<std::string> names;
    for (const auto& [key, plugin] : all->plugins())
        if (all->has(key)) names.push_back(key);
    return names;
}

std::vector<std::string> PluginsManager::getAssociationPluginKeys() const {
    const auto all = registry();
    std::vector<std::string> names;
    if (all->selective()) return names;
    for (const auto& [key, plugin] : all->plugins())
        if (dynamic_cast<const AbstractAssociationProviderPlugin*>(plugin.get())) names.push_back(key);
    return names;
}

} // namespace qor::cim::fwf
