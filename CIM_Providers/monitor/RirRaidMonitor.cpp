// The monitor's thread and cycle: which events and snapshots it takes, and how it pairs the controllers of two snapshots.
#include "CIM_Providers/monitor/RirRaidMonitor.h"

#include <algorithm>
#include <cstring>
#include <exception>

#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidLib/Snapshots.h"
#include "RaidLib/Targets.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/SimpleXmlParser.h"

namespace {

constexpr std::chrono::seconds pollInterval{5};
constexpr std::int64_t configRefreshInterval = 600;
constexpr std::int64_t patience = 60; // seconds for which the start waits for a controller whose answers keep changing

std::shared_ptr<const std::string>& snapshotText() { // guarded by storlibGuard
    static auto& text = *new std::shared_ptr<const std::string>(std::make_shared<std::string>());
    return text;
}

} // namespace

std::shared_ptr<const std::string> xmlBuffer() {
    const std::scoped_lock guard(storlibGuard);
    return snapshotText();
}

std::int64_t RirRaidMonitor::elapsed() const {
    return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - startTime).count();
}

int RirRaidMonitor::getEvents(NRMEvent* events, int n) {
    if (!events || n < 1) return 0;
    std::vector<NRMEvent> taken = eventQueue.getEvents(n);
    std::move(taken.begin(), taken.end(), events);
    return static_cast<int>(taken.size());
}

void RirRaidMonitor::start() {
    logDebugMsg(debugTrace, "RirRaidMonitor::start().\n");
    if (!stopped.exchange(false)) return logDebugMsg(debugError, "ERROR: RirRaidMonitor::start() Already running!!!!\n");
    run();
    logDebugMsg(debugTrace, "Exiting RirRaidMonitor::run().\n\n");
    running.set(true);
    stopped = true;
}

void RirRaidMonitor::run() {
    logDebugMsg(debugTrace, "Entering RirRaidMonitor::run().\n\n");
    for (bool startUp = true; running;) {
        if (startUp) {
            getCurrentEvents(eventQueue);
            startUp = configBuilder.getSystem() != nullptr; // there was no snapshot yet to compare with the stored configuration
        } else {
            poll(COMPARE_CONFIG, eventQueue);
        }
        logDebugMsg(debugTrace, "Sleeping...\n\n");
        if (running.pause(pollInterval)) readConfig();
    }
}

void RirRaidMonitor::poll(Mode mode, NRMEventCollection& queue) {
    if (!storLibHandle) return;
    const std::scoped_lock guard(storlibGuard);
    std::string reason = "unknown";
    try {
        return mode == COMPARE_CONFIG ? compareConfig(queue) : checkConfig(queue);
    } catch (const std::exception& e) {
        reason = e.what();
    } catch (...) {
    }
    logDebugMsg(debugError, "ERROR: RirRaidMonitor::poll() Exception: %s\n", reason.c_str());
    pending.clear(); // neither a record nor the stored configuration can stop the monitor twice
    configBuilder.forget();
}

void RirRaidMonitor::compareConfig(NRMEventCollection& queue) {
    logDebugMsg(debugTrace, "In poll with COMPARE_CONFIG...\n");
    bool refresh = isTold = false;
    const auto reason = [&](bool holds, const char* text) {
        if (holds) logDebugMsg(debugTrace, "%s", text);
        refresh = refresh || holds;
    };
    for (Adapter* adapter : adapters) {
        const Events events = readEvents(adapter);
        if (PassThroughEvents(queue, adapter, events)) refresh = true;
        reason(configNeedsRefresh(events), "Config refresh needed after analyzing events.\n");
        Events& waiting = pendingOf(adapter);
        waiting.insert(waiting.end(), events.begin(), events.end());
    }
    const bool mapIsDue = sasDriveMapReport.due(elapsed());
    reason(hostHasChanged(), "Change in adapterCount detected!!!\n\n");
    reason(configDirty, "Config is dirty.!!!\n");
    reason(elapsed() - lastConfigRefresh >= configRefreshInterval, "It is time to force a refresh config!!!\n");

    const RefSystem oldSystem = newSystem; // keeps the controllers of `old` alive
    Adapters old = adapters;
    if (!refresh) {
        for (Adapter* adapter : adapters) {
            compareProgress(queue, adapter, pendingOf(adapter));
            checkTranslateEvents(queue, adapter, pendingOf(adapter));
        }
        pending.clear();
    } else if (refreshConfig()) {
        for (Adapter* adapter : adapters) {
            Adapter* const before = findOldAdapter(adapter, old);
            PassThroughEventsNeedRefresh(queue, adapter, pendingOf(adapter));
            compareController(queue, adapter, before, false);
        }
        for (Adapter* removed : old) {
            raiseOnController(queue, "agentEventInfControllerRemoved", removed);
            forgetTasks(*removed);
        }
        pending.clear();
    } else {
        configDirty = true; // the events wait for the next cycle
    }

    if (mapIsDue)
        for (Adapter* adapter : adapters) logSASDriveMap(queue, adapter);
    setProgress();
    if (!refresh) return;
    if (!isTold) snapshotIsNew = true;
    writeConfig();
    logDebugMsg(debugTrace, "Cleaning up after COMPARE_CONFIG.\n");
}

void RirRaidMonitor::checkConfig(NRMEventCollection& queue) {
    logDebugMsg(debugTrace, "In poll with CHECK_CONFIG...\n");
    if (configDirty) refreshConfig();
    if (!newSystem || (configDirty && elapsed() < patience)) return;

    storedProgress = configBuilder.getProgress();
    Adapters stored = configBuilder.getSystem() ? configBuilder.getSystem()->getAdapters() : Adapters();
    for (Adapter* adapter : adapters) compareController(queue, adapter, findStoredAdapter(queue, adapter, stored), true);
    for (Adapter* missing : stored) raiseOnController(queue, Event("agentEventInfControllerRemoved").withType(eventInformation), missing);
    if (adapters.empty()) {
        NRMEvent about;
        about.objectType = objectSystem;
        raise(queue, "agentEventInfNoControllers", about, {});
    }
    setProgress();
    writeConfig();
    logDebugMsg(debugTrace, "Cleaning up after CHECK_CONFIG.\n");
    configBuilder.forget();
}

void RirRaidMonitor::writeConfig() {
    logDebugMsg(debugTrace, "Dumping the new system config...\n");
    if (!configBuilder.writeXML(newSystem.GetSystem(), storedProgress))
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::writeConfig() cannot write %s\n", configPath.c_str());
}

bool RirRaidMonitor::refreshConfig() {
    if (!storLibHandle) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::refreshConfig() StorLib Handle is NULL.\n");
        return false;
    }
    logDebugMsg(debugControllerEvents, "Refreshing the cached system config.\n");
    const Renewal renewal = renewSnapshot(*storLibHandle);
    if (renewal == Renewal::failed) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::refreshConfig() the controllers could not be read.\n");
        return false;
    }
    char* xml = nullptr;
    storLibHandle->getXmlConfig(&xml);
    const std::shared_ptr<char> text(xml, [this](char* buffer) { storLibHandle->freeBuffer(buffer); });
    snapshotText() = std::make_shared<std::string>(xml ? xml : "");
    newSystem = storLibHandle->getSystem();
    configDirty = renewal == Renewal::unsettled;
    lastConfigRefresh = elapsed();
    adapters.clear();
    if (newSystem.GetSystem())
        for (Adapter* adapter : newSystem->getAdapters())
            if (adapter->isInstanceOf("QorAdapter")) adapters.push_back(adapter);
    return true;
}

bool RirRaidMonitor::hostHasChanged() { return hostTimer.due(elapsed()) && !isHostAsBefore(*storLibHandle, newSystem); }

// Where events are missing, a new snapshot shows what they would have told.
RirRaidMonitor::Events RirRaidMonitor::readEvents(Adapter* adapter) {
    if (!answers(*adapter)) return {};
    logDebugMsg(debugControllerEvents, "Calling RirLib::getEvents(xml) for adapter %d.\n", adapter->getAdapterID());
    const std::string controller = identityOf(*adapter);
    const auto missed = [&](const char* what) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::readEvents() adapter %d: %s\n", adapter->getAdapterID(), what);
        missedEvents.insert(controller);
        forceCacheUpdate();
    };
    char* xml = nullptr;
    const Ret result = storLibHandle->getEvents(Addr(adapter->getAdapterID()), 0, &xml);
    const std::shared_ptr<char> text(xml, [this](char* buffer) { storLibHandle->freeBuffer(buffer); });
    if (result.getAPIReturn() == RIR_STS_EVENTS_LOST) missed("events were lost");
    if (result.getReturn() != retSuccess && deaf.insert(controller).second) missed("events cannot be read");
    if (result.getReturn() == retSuccess && deaf.erase(controller)) missed("events can be read again");
    try {
        RirEventCollection events(xml, adapter);
        logDebugMsg(debugControllerEvents, "\tNumber of events: %u\n", events.getNumberOfEvents());
        return std::move(events.getAllEvents());
    } catch (const SimpleXmlException&) {
        missed("malformed event text");
        return {};
    }
}

RirRaidMonitor::Events& RirRaidMonitor::pendingOf(const Adapter* adapter) { return pending[identityOf(*adapter)]; }

// Contains what goes wrong with one controller.
void RirRaidMonitor::compareController(NRMEventCollection& queue, Adapter* controller, Adapter* old, bool startUp) {
    try {
        // A controller keeps its events only from the first question on; what happened before shows in the next snapshot.
        if (answers(*controller) && (startUp || !old || !answers(*old))) {
            readEvents(controller);
            forceCacheUpdate();
        }
        const Comparison result = compareAdapter(queue, controller, old);
        if (result == notCompared || result == wasReplaced) {
            checkAdapter(queue, controller);
            checkPhysicalDrives(queue, controller);
            checkLogicalDrives(queue, controller);
            checkProgress(queue, controller, result == wasReplaced);
            checkSafte(queue, controller);
            return;
        }
        if (!answers(*controller)) return; // its state is all that is known of it
        comparePhysicalDrives(queue, controller, old);
        compareLogicalDrives(queue, controller, old);
        if (!startUp) {
            compareProgress(queue, controller, pendingOf(controller));
            setProgress();
        }
        const bool wasJustRead = controller != old && isReadWhole(*controller); // else it may not tell of its tasks either
        if (startUp || (wasJustRead && missedEvents.erase(identityOf(*controller)))) checkProgress(queue, controller, true);
        compareSafte(queue, controller, old);
        if (!startUp) checkTranslateEvents(queue, controller, pendingOf(controller));
    } catch (...) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::poll() %s ADAPTER Exception handle\n", old ? "OLD" : "NEW");
    }
}

// The twin leaves the list: what remains in it at the end is gone from the host. A controller that does not answer cannot say who it is;
// it is taken for the one that had its number.
Adapter* RirRaidMonitor::findOldAdapter(Adapter* controller, Adapters& old) {
    const auto isNameless = [](const Adapter* one) { return !*one->getSerialNumString(); };
    auto twin = std::ranges::find_if(old, [&](const Adapter* other) { return isSame(*other, *controller); });
    if (twin == old.end())
        twin = std::ranges::find_if(old, [&](const Adapter* other) {
            return (isNameless(controller) || isNameless(other)) && other->getAdapterID() == controller->getAdapterID() &&
                   std::ranges::none_of(adapters, [&](const Adapter* present) { return isSame(*other, *present); });
        });
    if (twin == old.end()) return nullptr;
    Adapter* const found = *twin;
    old.erase(twin);
    if (isNameless(controller)) {
        controller->serialNumber = found->serialNumber;
        controller->deviceVendor = found->deviceVendor;
        controller->deviceName = found->deviceName;
        controller->physicalSlot = found->physicalSlot;
    }
    return found;
}

Adapter* RirRaidMonitor::findStoredAdapter(NRMEventCollection& queue, Adapter* controller, Adapters& stored) {
    if (Adapter* twin = findOldAdapter(controller, stored)) return twin;
    const std::int32_t slot = controller->getPhysicalSlot();
    // Those that are still present are no predecessors.
    const auto replaced = [&](const Adapter* other) {
        return slot != static_cast<std::int32_t>(kUnset) && other->getPhysicalSlot() == slot &&
               std::ranges::none_of(adapters, [&](const Adapter* present) { return isSame(*other, *present); });
    };
    const bool isReplacement = std::erase_if(stored, replaced);
    raiseOnController(queue, isReplacement ? Event("agentEventInfControllerReplace") : Event("agentEventInfControllerAdded"), controller);
    return nullptr;
}

bool RirRaidMonitor::compareRelativeChanges(Adapter* a, Adapter* b) {
    return a && b && each<LogicalDrive>(a, false).size() != each<LogicalDrive>(b, false).size();
}

bool RirRaidMonitor::compareRelativeChanges(const HardDrive* a, const HardDrive* b) {
    return a && b && a->getOSPartitionInfo() != b->getOSPartitionInfo();
}

bool RirRaidMonitor::compareRelativeChanges(const LogicalDrive* a, const LogicalDrive* b) {
    return a && b && (a->getWriteCacheMode() != b->getWriteCacheMode() || a->hasOSPartition() != b->hasOSPartition());
}

std::string RirRaidMonitor::getSmartStats() {
    constexpr std::uint32_t capacity = 0x300000;
    const auto buffer = std::make_unique_for_overwrite<char[]>(capacity);
    std::string all;
    for (std::size_t i = 0;; ++i) {
        const std::scoped_lock guard(storlibGuard);
        if (i >= adapters.size()) return all;
        std::uint32_t size = capacity;
        buffer[0] = '\0';
        storLibHandle->getSmartStats(Addr(adapters[i]->getAdapterID()), buffer.get(), size);
        all.append(buffer.get(), strnlen(buffer.get(), capacity));
    }
}
