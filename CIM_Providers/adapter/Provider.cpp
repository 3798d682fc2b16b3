// The order in which the provider's parts start and end.
#include "CIM_Providers/adapter/Provider.h"

#include <mutex>

#include "CIM_Providers/adapter/CMPIAdapter.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/EventDelivery.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/framework/AssociationPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "CIM_Providers/os/WYXSystem.h"

namespace qor::cim::adap::cmpi {

using namespace fwf;

namespace {

std::mutex counting; // no thread of the provider takes it
int users = 0;       // interfaces that were not given back
bool ending = false;

bool startThreads() {
    QORRaidEventMonitor::getInstance().start();
    RirIfEventManager& events = RirIfEventManager::getInstance();
    if (!events.initEventListener()) {
        WyxLogMsg(logDebug, "FrameworkFacade::initialize() - Failed to start Event Listener");
        return false;
    }
    if (!events.initEventProcessThread()) {
        WyxLogMsg(logFatal, "Somthing went wrong!!! Event Process didn't start");
        return false;
    }
    return true;
}

// Without controllers the host has a few classes still.
void startClasses() {
    QorRIRInterface& interface = QorRIRInterface::getInstance();
    const _FSAIF_Return status = interface.initialize();
    if (interface.isRefreshDue()) RirIfEventManager::getInstance().tryAgain(uPollEvent::whole);
    if (status == FSAIF_SUCCESS)
        WyxLogMsg(logDebug, "FrameworkFacade :: FSAIF initialisation suceeded and Controllers found !!. ");
    else if (status == FSAIF_NO_CONTROLLER)
        WyxLogMsg(logError, "FrameworkFacade :: FSAIF initialisation suceeded but No Controllers found !!. ");
    else
        WyxLogMsg(logError, "FrameworkFacade :: FSAIF initialisation failed with status = %d", static_cast<int>(status));
    WyxLogMsg(logDebug, "SELECTIVE INITIALIZATION ? %d.", status != FSAIF_SUCCESS);
    PluginsManager::getInstance().initialize(status != FSAIF_SUCCESS);
}

// Clients find the provider by its registered profiles.
bool hasProfile(const char* id) {
    const CIMObjectPath profile(hostName().value_or(""), interopNameSpace, "QOR_RegisteredProfile",
                                {property<std::string>("InstanceID", id, true)});
    if (instancesAt(profile).size() == 1) return true;
    WyxLogMsg(logError, "No Instances Found For ObjecthPaths %s", profile.toString().c_str());
    return false;
}

} // namespace

void Provider::enter(const CMPIBroker* broker, const CMPIContext* context) {
    WyxLogInit("SMIS");
    const WyxTraceScope trace("QorInitialize()", "Entering CMPIMI", "Exiting CMPIMI");
    const std::scoped_lock lock(counting);
    if (ending) return;
    ended = false;
    WyxLogMsg(logDebug, "Ref count = %d", ++users);
    if (users > 1) return void(WyxLogMsg(logInfo, "Provider Initialization already done"));
    bool ready = false;
    try {
        CMPIAdapter::getInstance()->setBroker(broker);
        CMPIAdapter::getInstance()->setContext(context);
        ready = open();
    } catch (...) { // nothing may reach the object manager
    }
    if (ready)
        WyxLogMsg(logInfo, "CMPIMI : Provider Initialized successfully");
    else
        WyxLogMsg(logError, "Failed to initialize CMPIAdapter");
}

bool Provider::leave() {
    {
        const std::scoped_lock lock(counting);
        if (ended) return false;
        WyxLogMsg(logDebug, "Ref count at cleanup = %d", --users);
        if (users > 0) {
            WyxLogMsg(logInfo, "Provider CleanUp already done");
            return false;
        }
        ended = ending = true;
    }
    close(); // it waits for threads that may be delivering
    const std::scoped_lock lock(counting);
    ending = false;
    return true;
}

bool Provider::open() {
    const WyxTraceScope trace("FrameworkFacade initialize()");
    EventDelivery::registerForEvent(CMPIAdapter::DeliverIndication);
    if (!startThreads()) return false;
    startClasses();
    return hasProfile("SNIA+SMI-S+1.5.0") && hasProfile("SNIA+Server+1.5.0");
}

void Provider::close() {
    const WyxTraceScope trace("CMPIAdapter::~CMPIAdapter()");
    EventDelivery::deRegisterForEvent();
    RirIfEventManager& events = RirIfEventManager::getInstance();
    QORRaidEventMonitor& monitor = QORRaidEventMonitor::getInstance();
    monitor.requestStop();
    events.requestStop();
    events.terminateEventListener();
    events.terminateEventProcessThread();
    events.terminateSmartPropertiesProcessThread();
    QorRIRInterface::getInstance().attach(nullptr);
    monitor.stop();
    PluginsManager::getInstance().publish(nullptr);
    QorRIRInterface::notInitialized = true;
    // The object manager keeps the memory of a provider that it unloads.
    events.indications.clear();
    for (const bool current : {true, false}) QorCacheManager::getInstance(current).flushCache();
}

} // namespace qor::cim::adap::cmpi
