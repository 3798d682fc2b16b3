// The registry: one plugin for each CIM class, found by the class name in any letter case.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "CIM_Providers/framework/PluginTable.h"

namespace qor::cim::fwf {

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
