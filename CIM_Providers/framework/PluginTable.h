// The classes of the provider, file by file, and those that exist without a controller.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "CIM_Providers/cache/QorRIRInterface.h"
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
    bool selective() const { return m_selective && QorRIRInterface::notInitialized; }
    bool has(const std::string& key) const; // now

private:
    const bool m_selective; // until there is a controller, only the classes that a host without one has
    std::map<std::string, std::unique_ptr<AbstractProviderPlugin>> m_plugins;
};

void registerAll(Registry& registry); // every class of the provider

} // namespace qor::cim::fwf
