// The registry: one plugin for each CIM class, found by the class name in any letter case.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

// Plugins by lower-case class name. Filled by one thread, then published and never changed.
class Registry {
public:
    explicit Registry(bool selective = false) : m_selective(selective) {}

    template <class Row, std::size_t count>
    void add(const Row (&rows)[count]) {
        for (const Row& row : rows) add(row.cls, std::make_unique<typename Row::Plugin>(row));
    }
    void add(const std::string& cls, std::unique_ptr<AbstractProviderPlugin> plugin);

    const std::map<std::string, std::unique_ptr<AbstractProviderPlugin>>& plugins() const { return m_plugins; }
    bool selective() const { return m_selective; }

private:
    const bool m_selective; // only the classes that a host without controllers has
    std::map<std::string, std::unique_ptr<AbstractProviderPlugin>> m_plugins;
};

void registerAll(Registry& registry); // every class of the provider

class PluginsManager {
public:
    static PluginsManager& getInstance(); // never destroyed

    bool initialize(bool selective);
    void publish(std::shared_ptr<const Registry> registry); // null: an empty one; the earlier plugins go with their last request

    // The pointer keeps the plugin alive; null when there is none.
    std::shared_ptr<AbstractProviderPlugin> getPlugin(const std::string& className) const;
    std::vector<std::string> getPluginNames() const;           // keys in ascending order
    std::vector<std::string> getAssociationPluginKeys() const; // none after a selective start

private:
    PluginsManager();
    std::shared_ptr<const Registry> registry() const;

    mutable std::mutex m_mutex; // held for one copy or exchange of the pointer
    std::shared_ptr<const Registry> m_registry;
};

} // namespace qor::cim::fwf
