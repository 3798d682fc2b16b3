// The threads: one listens to the monitor, one turns the requests in the queue into refreshes of the instance cache.
#include "CIM_Providers/events/QorRIRIfEventManager.h"

#include <algorithm>
#include <exception>
#include <utility>
#include <vector>

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/CacheComparison.h"
#include "CIM_Providers/events/EventDelivery.h"
#include "CIM_Providers/monitor/Event.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "CIM_Providers/values/Names.h"
#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/StorEvent.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

void defaultEventListenerCbk(const uPollEvent& event) {
    WyxLogMsg(logInfo, "[EventManager]Event AdapterID:%d-EventType:%X", event.adapterId, event.flags);
}

void logEvent(const NRMEvent& event) {
    constexpr const char* who = "[rirEventListenerThread] -";
    WyxLogMsg(logDebug, "%s NRM Event Description", who);
    WyxLogMsg(logDebug, "%s NRM Event Code: %d", who, event.code);
    WyxLogMsg(logDebug, "%s NRM Event Type: %d", who, event.type);
    WyxLogMsg(logDebug, "%s NRM Event Description: %s", who, event.description.c_str());
    WyxLogMsg(logDebug, "%s NRM Event Description END", who);
    WyxLogMsg(logDebug, "%s NRM Event Source: %s", who, event.source.c_str());
    WyxLogMsg(logDebug, "%s NRM Event Component: %s", who, event.component.c_str());
    WyxLogMsg(logDebug, "%s NRM Event Recommended Action: %s", who, event.recommendedAction.c_str());
}

} // namespace

RirIfEventManager::RirIfEventManager() : m_callback(defaultEventListenerCbk) {}

RirIfEventManager& RirIfEventManager::getInstance() {
    static RirIfEventManager& manager = *new RirIfEventManager;
    return manager;
}

// ---- Threads ----

template <RirIfEventManager::Body body>
bool RirIfEventManager::start(WyxThreadHandle& thread, const char* failure) {
    if (thread) return true;
    {
        const std::scoped_lock lock(m_queueMutex);
        m_stop = false;
    }
    const auto routine = [](void* self) -> void* {
        (static_cast<RirIfEventManager*>(self)->*body)();
        return nullptr;
    };
    thread = WyxThreadCreate(routine, this);
    if (!thread) WyxLogMsg(logError, "%s", failure);
    return thread;
}

bool RirIfEventManager::join(WyxThreadHandle& thread) {
    if (thread) WyxWaitForThreadTerminate(thread);
    thread = nullptr;
    return true;
}

bool RirIfEventManager::initEventListener() {
    return start<&RirIfEventManager::listen>(m_listenerThread, "[OXUIF]Failed to create the Event listener thread!");
}
bool RirIfEventManager::initEventProcessThread() {
    return start<&RirIfEventManager::processEvents>(m_processThread, "[OXUIF]Failed to create the Event Process thread!");
}
bool RirIfEventManager::initSmartPropertiesProcessThread() {
    return start<&RirIfEventManager::refreshSmart>(m_smartThread, "[OXUIF]Failed to create the smart properties process thread!");
}

void RirIfEventManager::requestStop() {
    {
        const std::scoped_lock lock(m_queueMutex);
        m_stop = true;
    }
    m_queueChanged.notify_all();
}

bool RirIfEventManager::terminateEventListener() {
    WyxLogMsg(logDebug, "terminateEventListener - Stopping Rir Raid Monitor");
    QORRaidEventMonitor::getInstance().requestStop();
    setCallBack(nullptr);
    if (WyxCancelThreadSyncIO() == 0) WyxLogMsg(logError, "CancelSynchronousIo Failed for listner thread");
    return join(m_listenerThread);
}
bool RirIfEventManager::terminateEventProcessThread() {
    requestStop();
    return join(m_processThread);
}
bool RirIfEventManager::terminateSmartPropertiesProcessThread() {
    requestStop();
    return join(m_smartThread);
}

bool RirIfEventManager::pause(int seconds) {
    std::unique_lock lock(m_queueMutex);
    return !m_queueChanged.wait_for(lock, std::chrono::seconds(seconds), [this] { return m_stop; });
}

// ---- Requests ----

bool RirIfEventManager::invokeCallBack(const uPollEvent& event) {
    bool seen = false;
    {
        const std::scoped_lock lock(m_callbackMutex);
        if (m_callback) m_callback(event), seen = true;
    }
    pushEvent(event);
    return seen;
}

void RirIfEventManager::setCallBack(std::function<void(const uPollEvent&)> callback) {
    const std::scoped_lock lock(m_callbackMutex);
    m_callback = std::move(callback);
}

void RirIfEventManager::resetCallBack() { setCallBack(defaultEventListenerCbk); }

bool RirIfEventManager::isCallBackValid() const {
    const std::scoped_lock lock(m_callbackMutex);
    return m_callback != nullptr;
}

void RirIfEventManager::pushEvent(const uPollEvent& event) {
    {
        const std::scoped_lock lock(m_queueMutex);
        m_queue.push_back(event);
    }
    m_queueChanged.notify_all();
}

void RirIfEventManager::tryAgain(std::uint32_t flags) {
    {
        const std::scoped_lock lock(m_queueMutex);
        m_undone |= flags;
    }
    m_queueChanged.notify_all();
}

int RirIfEventManager::popEvent(uPollEvent& event) {
    const std::scoped_lock lock(m_queueMutex);
    if (m_queue.empty()) return -1;
    event = m_queue.front();
    m_queue.pop_front();
    return 0;
}

// ---- Events of the monitor ----

void RirIfEventManager::listen() {
    const rirMethodTrace trace("rirEventListenerThread");
    WyxLogMsg(logDebug, "[rirEventListenerThread] - Inside Event Listener Thread");
    while (QORRaidEventMonitor::continueThread) {
        WyxLogMsg(logDebug, "[rirEventListenerThread] - Getting the events from Rir Raid Monitor");
        takeBatch();
        QORRaidEventMonitor::continueThread.pause(std::chrono::seconds(1));
    }
    WyxLogMsg(logDebug, "[rirEventListenerThread] - Exiting Event Listener Thread");
}

void RirIfEventManager::takeBatch() {
    const std::shared_ptr<RirRaidMonitor> monitor = QORRaidEventMonitor::getInstance().getMonitor();
    if (!monitor) return;
    const bool waiting = QorRIRInterface::notInitialized; // what the start finds waits until somebody can be told
    if (!waiting && indications.isAccumulatedEventsReadyForDelivery()) indications.deliverAccumulatedEvents();
    uPollEvent refresh{.flags = monitor->hasNewSnapshot() ? uPollEvent::whole : 0, .hasSnapshot = true};
    const std::vector<NRMEvent> events = monitor->getEvents(waiting ? 0 : monitor->getNumberOfEvents());
    if (!events.empty()) WyxLogMsg(logDebug, "[rirEventListenerThread] - Found %d Events", static_cast<int>(events.size()));

    std::shared_ptr<const string> configuration, smart; // gathered by the first event that somebody wants
    for (const NRMEvent& event : events) {
        refresh.flags |= event.type == eventProgress ? uPollEvent::jobs : uPollEvent::whole;
        // "No controllers" has waited until there were some.
        if (event.type == eventProgress || event.eventName == Event("agentEventInfNoControllers").row.name) continue;
        logEvent(event);
        try {
            const bool keep = IndicationBuffer::enableQorEventBuffer;
            if (!smart && (keep || EventDelivery::m_subscription)) {
                configuration = xmlBuffer();
                smart = std::make_shared<const string>(monitor->getSmartStats());
            }
            const Indication indication{std::make_shared<const NRMEvent>(event), configuration, smart};
            if (keep) indications.accumulateEvent(indication);
            WyxLogMsg(logDebug, "[rirEventListenerThread] - Notify Done: %d", indication.deliver());
        } catch (...) {
            WyxLogMsg(logError, "[rirEventListenerThread] - Failed to deliver the event with code %d", event.code);
        }
    }
    if (refresh.flags == 0) return;
    const std::scoped_lock lock(eventProcessorMutex);
    invokeCallBack(refresh);
}

// ---- Refreshes of the instance cache ----

void RirIfEventManager::processEvents() {
    const WyxTraceScope trace("rirEventProcessThread", "ENTER-SMIS::", "EXIT-SMIS::");
    while (const std::optional<uPollEvent> work = waitForWork()) rirProcessEvent(*work);
    WyxLogMsg(logDebug, "[OXUIF] Event processor thread is terminating");
}

std::optional<uPollEvent> RirIfEventManager::waitForWork() {
    constexpr std::chrono::seconds retryPause{5};
    std::unique_lock lock(m_queueMutex);
    const auto woken = [this] { return m_stop || !m_queue.empty(); };
    m_queueChanged.wait(lock, [&] { return woken() || m_undone; });
    m_queueChanged.wait_for(lock, retryPause, woken);

    uPollEvent all{.flags = m_undone, .hasSnapshot = !m_undone};
    m_undone = 0;
    for (const uPollEvent& request : std::exchange(m_queue, {})) {
        WyxLogMsg(logInfo, "[EventProcesr]Received event AdapterID:%d-EventType:%X", request.adapterId, request.flags);
        all.flags |= request.flags;
        all.hasSnapshot = all.hasSnapshot && request.hasSnapshot;
    }
    return m_stop ? std::nullopt : std::optional(all);
}

void RirIfEventManager::rirProcessEvent(const uPollEvent& event) {
    const rirMethodTrace trace("rirProcessEvent");
    m_lastRefreshTime = std::time(nullptr);
    for (const std::uint32_t kind : {uPollEvent::whole, uPollEvent::jobs})
        if ((event.flags & kind) && !eventUpdateCache(kind == uPollEvent::jobs, kind == uPollEvent::whole && !event.hasSnapshot))
            WyxLogMsg(logError, "Failed to update whole cache for RIR_EM_CONFIG_CHANGE");
}

bool RirIfEventManager::eventUpdateCache(bool jobsOnly, bool newSnapshot) {
    const WyxTraceScope trace("eventUpdateCache", "ENTER-SMIS::", "EXIT-SMIS::");
    const std::scoped_lock lock(m_refreshMutex);
    try {
        QorRIRInterface& interface = QorRIRInterface::getInstance();
        const _FSAIF_Return result = interface.initialize(true, jobsOnly, newSnapshot);
        if (interface.isRefreshDue()) tryAgain(uPollEvent::whole);
        if (result != FSAIF_NO_LIBRARY) compareLrcObjects(); // jobs also go with the last controller
        if (result != FSAIF_SUCCESS) {
            WyxLogMsg(logError, "Failed to update whole cache");
            return false;
        }
    } catch (...) {
        WyxLogMsg(logError, "Exception........");
        tryAgain(jobsOnly ? uPollEvent::jobs : uPollEvent::whole);
    }
    return true;
}

// ---- Refreshes without the monitor, and those with newly read device properties ----

int RirIfEventManager::pollForEvent() {
    std::uint32_t interval = 5;
    if (WyxGetRefreshInterval(&interval) != 0) {
        WyxLogMsg(logError, "Cache Refresh Config File Not found or in Wrong Format");
        interval = 5;
    }
    while (isCallBackValid() && pause(1)) {
        uPollEvent event;
        if (!forceCacheUpdate(event, static_cast<int>(interval))) continue;
        const std::scoped_lock lock(eventProcessorMutex);
        if (!invokeCallBack(event)) break;
    }
    return 0;
}

bool RirIfEventManager::forceCacheUpdate(uPollEvent& event, int interval) {
    constexpr std::uint32_t changeNothing[] = {RIR_EM_ACKNOWLEDGE,
                                               RIR_EM_CLOSE_HANDLE,
                                               RIR_EM_ADAPTER_TEXT,
                                               RIR_EM_DRIVE_LETTER_CHANGE,
                                               RIR_EM_FILE_SYSTEM_CHANGE,
                                               RIR_EM_NETWORK_FAILURE,
                                               RIR_EM_ADAPTER_PAUSED,
                                               RIR_EM_ADAPTER_RESUMED,
                                               RIR_EM_GLOBAL_CACHE_CHANGE,
                                               RIR_EM_BATT_RECOND_REQD,
                                               RIR_EM_SMART,
                                               RIR_EM_DISK_SET,
                                               RIR_EM_SS_NO_BACKUP_PRIVILEGE,
                                               RIR_EM_NETWORK_RECONNECT,
                                               RIR_EM_CLUSTER,
                                               RIR_EM_ENHANCED_BATTERY_CHANGE,
                                               RIR_EM_UNRECOGNIZED_FW_EVENT};
    const std::scoped_lock guard(storlibGuard);
    const QorRIRInterface& interface = QorRIRInterface::getInstance();
    const bool due = std::time(nullptr) - m_lastRefreshTime >= interval && interface.hasLibrary();
    for (std::uint32_t i = 0; due && i < interface.controllerCount(); ++i) {
        StorEventCollection list(0, 8, 0);
        Adapter* const adapter = interface.getAdapter(i);
        if (adapter && adapter->getEvents(list).getAPIReturn() == RIR_STS_EVENTS_LOST) event.flags |= uPollEvent::whole;
        for (std::uint32_t n = 0; n < list.events.NumEntries(); ++n) {
            const auto code = static_cast<std::uint32_t>(list.events[static_cast<std::int32_t>(n)].eventCode);
            if (code == RIR_EM_JOB_PROGRESS)
                event.flags |= uPollEvent::jobs;
            else if (std::ranges::find(changeNothing, code) == std::end(changeNothing))
                event.flags |= uPollEvent::whole;
        }
    }
    return event.flags != 0;
}

void RirIfEventManager::refreshSmart() {
    const rirMethodTrace trace("rirSmartPropertiesProcessThread");
    const auto interval = [] {
        const auto monitor = QORRaidEventMonitor::getInstance().getMonitor();
        const int seconds = monitor ? monitor->getSmartRefreshTime() : 0;
        return seconds < 1 ? 20 : seconds;
    };
    while (pause(interval())) {
        try {
            QorRIRInterface::getInstance().refreshSmartProperties();
        } catch (...) { // clients keep what they have; the next round tries again
            WyxLogMsg(logError, "Exception........");
        }
    }
    WyxTrace(debug_smis_log("rirSmartPropertiesProcessThread", "EXIT-SMIS::"));
}
