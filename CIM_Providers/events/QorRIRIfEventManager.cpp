// The threads, their queue of requests, and the listener for what the monitor tells.
#include "CIM_Providers/events/QorRIRIfEventManager.h"

#include <exception>
#include <utility>
#include <vector>

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/EventDelivery.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "CIM_Providers/values/Names.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

void defaultEventListenerCbk(const uPollEvent& event) {
    WyxLogMsg(5, "[EventManager]Event AdapterID:%d-EventType:%X", event.adapterId, event.flags);
}

void logEvent(const NRMEvent& event) {
    constexpr const char* who = "[rirEventListenerThread] -";
    WyxLogMsg(4, "%s NRM Event Description", who);
    WyxLogMsg(4, "%s NRM Event Code: %d", who, event.code);
    WyxLogMsg(4, "%s NRM Event Type: %d", who, event.type);
    WyxLogMsg(4, "%s NRM Event Description: %s", who, event.description.c_str());
    WyxLogMsg(4, "%s NRM Event Description END", who);
    WyxLogMsg(4, "%s NRM Event Source: %s", who, event.source.c_str());
    WyxLogMsg(4, "%s NRM Event Component: %s", who, event.component.c_str());
    WyxLogMsg(4, "%s NRM Event Recommended Action: %s", who, event.recommendedAction.c_str());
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
    if (!thread) WyxLogMsg(2, "%s", failure);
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
    WyxLogMsg(4, "terminateEventListener - Stopping Rir Raid Monitor");
    QORRaidEventMonitor::getInstance().requestStop();
    setCallBack(nullptr);
    if (WyxCancelThreadSyncIO() == 0) WyxLogMsg(2, "CancelSynchronousIo Failed for listner thread");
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
    WyxLogMsg(4, "[rirEventListenerThread] - Inside Event Listener Thread");
    while (QORRaidEventMonitor::continueThread) {
        WyxLogMsg(4, "[rirEventListenerThread] - Getting the events from Rir Raid Monitor");
        takeBatch();
        QORRaidEventMonitor::continueThread.pause(std::chrono::seconds(1));
    }
    WyxLogMsg(4, "[rirEventListenerThread] - Exiting Event Listener Thread");
}

void RirIfEventManager::takeBatch() {
    const std::shared_ptr<RirRaidMonitor> monitor = QORRaidEventMonitor::getInstance().getMonitor();
    if (!monitor) return;
    const bool waiting = QorRIRInterface::notInitialized; // what the start finds waits until somebody can be told
    if (!waiting && indications.isAccumulatedEventsReadyForDelivery()) indications.deliverAccumulatedEvents();
    uPollEvent refresh{.flags = monitor->hasNewSnapshot() ? uPollEvent::whole : 0, .hasSnapshot = true};
    const std::vector<NRMEvent> events = monitor->getEvents(waiting ? 0 : monitor->getNumberOfEvents());
    if (!events.empty()) WyxLogMsg(4, "[rirEventListenerThread] - Found %d Events", static_cast<int>(events.size()));

    std::shared_ptr<const string> configuration, smart; // gathered by the first event that somebody wants
    for (const NRMEvent& event : events) {
        refresh.flags |= event.type == eventProgress ? uPollEvent::jobs : uPollEvent::whole;
        if (event.type == eventProgress) continue;
        logEvent(event);
        try {
            const bool keep = IndicationBuffer::enableQorEventBuffer;
            if (!smart && (keep || EventDelivery::m_subscription)) {
                configuration = xmlBuffer();
                smart = std::make_shared<const string>(monitor->getSmartStats());
            }
            const Indication indication{std::make_shared<const NRMEvent>(event), configuration, smart};
            if (keep) indications.accumulateEvent(indication);
            WyxLogMsg(4, "[rirEventListenerThread] - Notify Done: %d", indication.deliver());
        } catch (...) {
            WyxLogMsg(2, "[rirEventListenerThread] - Failed to deliver the event with code %d", event.code);
        }
    }
    if (refresh.flags == 0) return;
    const std::scoped_lock lock(eventProcessorMutex);
    invokeCallBack(refresh);
}
