// The classes of the provider, file by file, and those that exist without a controller.
#include "CIM_Providers/framework/PluginTable.h"

#include <algorithm>
#include <string_view>

#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

void addClientService(Registry&);
void addProfiles(Registry&);
void addHost(Registry&);
void addSoftware(Registry&);
void addController(Registry&);
void addViews(Registry&);
void addSparing(Registry&);
void addPorts(Registry&);
void addDiskDrives(Registry&);
void addEnclosure(Registry&);
void addPools(Registry&);
void addSettings(Registry&);
void addStorageServices(Registry&);
void addExtents(Registry&);
void addBlockAssociations(Registry&);
void addJobs(Registry&);

namespace {

constexpr void (*files[])(Registry&) = {
    addClientService, addProfiles,  addHost,  addSoftware, addController,      addViews,   addSparing,           addPorts,
    addDiskDrives,    addEnclosure, addPools, addSettings, addStorageServices, addExtents, addBlockAssociations, addJobs};

constexpr std::string_view onEveryHost[] = {
    "qor_clientservice",
    "qor_hostcomputersystemconformstoprofile",
    "qor_registeredprofile",
    "qor_registeredsubprofile",
    "qor_subprofilerequiresprofile",
    "qor_hostcomputersystem",
    "qor_hostphysicalpackage",
    "qor_hostcomputersystempackage",
    "qor_applicationsoftwareidentity",
    "qor_softwareidentityconformstoprofile",
};

} // namespace

void registerAll(Registry& registry) {
    for (const auto add : files) add(registry);
}

void Registry::add(const std::string& cls, std::unique_ptr<AbstractProviderPlugin> plugin) {
    m_plugins[CommonFunctions::toLower(cls)] = std::move(plugin);
}

bool Registry::has(const std::string& key) const {
    return m_plugins.contains(key) && (!selective() || std::ranges::find(onEveryHost, key) != std::end(onEveryHost));
}

} // namespace qor::cim::fwf
