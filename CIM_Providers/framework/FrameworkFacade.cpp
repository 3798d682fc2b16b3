// Start, end and routes of the provider.
#include "CIM_Providers/framework/FrameworkFacade.h"

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/framework/AssociationPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"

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
    WyxLogMsg(5, "Unlocked the mutex object");
    WyxLogMsg(5, "Returning successfully formed FrameworkFacade singleton object");
}

bool FrameworkFacade::initialize() {
    const WyxTraceScope trace("FrameworkFacade initialize()", "Entering", "Exiting");
    QorRIRInterface& interface = QorRIRInterface::getInstance();
    WyxLogMsg(4, "FrameworkFacade::initialize() - Just above where Raid Monitor needs to be created");
    QORRaidEventMonitor::getInstance().start();
    WyxLogMsg(4, "FrameworkFacade::initialize() - qorEventMonitor created and RirRaidMonitor has been started");

    WyxLogMsg(4, "FrameworkFacade::initialize() - Starting Event Listener");
    if (!RirIfEventManager::getInstance().initEventListener()) {
        WyxLogMsg(4, "FrameworkFacade::initialize() - Failed to start Event Listener");
        return false;
    }
    WyxLogMsg(4, "FrameworkFacade::initialize() - Successfully started Event Listener");
    WyxLogMsg(4, "FrameworkFacade::initialize() - Starting Event Processor");
    if (!RirIfEventManager::getInstance().initEventProcessThread()) {
        WyxLogMsg(1, "Somthing went wrong!!! Event Process didn't start");
        return false;
    }
    WyxLogMsg(4, "FrameworkFacade::initialize() - Successfully started Event Processor");

    const _FSAIF_Return status = interface.initialize();
    if (status == FSAIF_SUCCESS) {
        WyxLogMsg(4, "FrameworkFacade :: FSAIF initialisation suceeded and Controllers found !!. ");
    } else if (status == FSAIF_NO_CONTROLLER) {
        WyxLogMsg(2, "FrameworkFacade :: FSAIF initialisation suceeded but No Controllers found !!. ");
        WyxLogMsg(4, "FrameworkFacade :: Switching to no controller scenario. ");
    } else {
        WyxLogMsg(2, "FrameworkFacade :: FSAIF initialisation failed with status = %d", static_cast<int>(status));
    }
    WyxLogMsg(4, "%s :: FSAIF initialized successfully ", "initialize");

    const bool selective = status != FSAIF_SUCCESS;
    WyxLogMsg(4, "SELECTIVE INITIALIZATION ? %d.", selective);
    PluginsManager::getInstance().initialize(selective);
    WyxLogMsg(5, "FrameworkFacade : Provider Initialized successfully");
    return true;
}

void FrameworkFacade::close() {
    deRegisterForEvent();
    WyxTrace("Entering FrameworkFacade::~FrameworkFacade()");
    if (QorRIRInterface::getInstance().terminate() != FSAIF_SUCCESS) WyxLogMsg(2, "FrameworkFacade :: Failed to terminate FSAIF");
    PluginsManager::getInstance().close();
    WyxTrace("Exiting ~FrameworkFacade()");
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
    const WyxTraceScope trace("FrameworkFacade invokeMethod()", "Entering", "Exiting");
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

bool FrameworkFacade::registerForEvent(Deliver deliver) {
    const WyxTraceScope trace("FrameworkFacade registerForEvent()", "Entering", "Exiting");
    if (!deliver) {
        WyxLogMsg(2, "_deliverIndication is NULL.");
        return false;
    }
    m_deliverIndication = deliver;
    WyxLogMsg(4, "CALLBACK REGISTRATION Successful.");
    return true;
}

void FrameworkFacade::deRegisterForEvent() {
    const WyxTraceScope trace("FrameworkFacade deRegisterForEvent()", "Entering", "Exiting");
    m_deliverIndication = nullptr;
}

bool FrameworkFacade::notify(const CIMInstance& indication) {
    const WyxTraceScope trace("FrameworkFacade notify()", "Entering", "Exiting");
    if (!m_subscription) {
        WyxLogMsg(2, "*###* Unable to deliver indication since no client subscription present");
        return false;
    }
    const Deliver deliver = m_deliverIndication;
    if (!deliver) return false;
    const bool delivered = deliver(indication);
    if (delivered)
        WyxLogMsg(5, "FrameworkFacade::notify -> Successfully Delivered Indication");
    else
        WyxLogMsg(2, "FrameworkFacade::notify -> Failed To Deliver Indication");
    return delivered;
}

} // namespace qor::cim::fwf
