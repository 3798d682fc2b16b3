// The monitor's thread and cycle: which events and snapshots it takes, and how it pairs the controllers of two snapshots.
#include "CIM_Providers/monitor/RirRaidMonitor.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <string_view>

#include "CIM_Providers/monitor/ObjectsBelow.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "storlib/util/SimpleXmlParser.h"

namespace {

constexpr std::chrono::seconds pollInterval{5};
constexpr std::int64_t configRefreshInterval = 600;
constexpr std::int64_t patience = 60; // seconds for which incomplete snapshots are dismissed

std::shared_ptr<const std::string>& snapshotText() { // guarded by storlibGuard
    static auto& text = *new std::shared_ptr<const std::string>(std::make_shared<std::string>());
    return text;
}

std::string stars() { return std::string(103, '*'); }

bool sameSerial(const Adapter* a, const Adapter* b) { return !std::strcmp(a->getSerialNumString(), b->getSerialNumString()); }

} // namespace

std::shared_ptr<const std::string> xmlBuffer() {
    const std::scoped_lock guard(storlibGuard);
    return snapshotText();
}

std::optional<std::uint32_t> countControllers(StorLib& library) {
    std::uint32_t count = 0;
    return wasAnswered(library.getControllerCount(count)) ? std::optional(count) : std::nullopt;
}

RirRaidMonitor::RirRaidMonitor(std::shared_ptr<StorLibPlugin> library)
    : BaseRaidMonitor(std::move(library), "NRMFSADebug.log", "NRMFSAEvents.log", "NRMFSAConfig.xml") {
    logDebugMsg(debugBanner, "%s\n\n", stars().c_str());
    logDebugMsg(debugBanner, "Constructing RirRaidMonitor(StorLib).\n\n");
    const std::scoped_lock guard(storlibGuard);
    refreshConfig();
    logDebugMsg(debugTrace, "Reading the stored system config...\n");
    if (!configBuilder.readXML() && !storedConfigMissing)
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::RirRaidMonitor() stored config (%s) is malformed\n", configPath.c_str());
    for (const Adapter* adapter : adapters)
        logDebugMsg(debugTrace, "Adapter ID: %d, Status: %d, Serial: %s\n", adapter->getAdapterID(), adapter->getAdapterStatus(),
                    adapter->getSerialNumString());
    for (ReportTimer* timer : {&badStripeReport, &criticalLDReport, &sasDriveMapReport, &controllerCountTimer}) timer->due(0);
}

RirRaidMonitor::~RirRaidMonitor() {
    const std::scoped_lock guard(storlibGuard);
    newSystem.Release();
    logDebugMsg(debugBanner, "Destructing RirRaidMonitor.\n\n");
    logDebugMsg(debugBanner, "%s\n\n", stars().c_str());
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
    bool refresh = false;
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
    reason(controllerCountChanged(), "Change in adapterCount detected!!!\n\n");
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
            PassThroughEventsNeedRefresh(queue, adapter, pendingOf(adapter));
            compareController(queue, adapter, findOldAdapter(adapter, old), false);
        }
        for (Adapter* removed : old) raiseOnController(queue, "agentEventInfControllerRemoved", removed);
        pending.clear();
    } else {
        configDirty = true; // the events wait for the next cycle
    }

    if (mapIsDue)
        for (Adapter* adapter : adapters) logSASDriveMap(queue, adapter);
    setProgress();
    if (!refresh) return;
    writeConfig();
    logDebugMsg(debugTrace, "Cleaning up after COMPARE_CONFIG.\n");
}

void RirRaidMonitor::checkConfig(NRMEventCollection& queue) {
    logDebugMsg(debugTrace, "In poll with CHECK_CONFIG...\n");
    if (configDirty && !refreshConfig()) return;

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
    if (unreadableSince) return;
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
    char* xml = nullptr;
    SnapshotTrial trial(*storLibHandle);
    const bool believed = trial.take([&] { return storLibHandle->getSystemConfig(&xml); });
    const std::shared_ptr<char> text(xml, [this](char* buffer) { storLibHandle->freeBuffer(buffer); });
    unreadableSince = believed ? std::nullopt : std::optional(unreadableSince.value_or(elapsed()));
    if (!believed) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::refreshConfig() the controllers could not be read.\n");
        // A controller that stays unreadable must not silence the others for good.
        if (storLibHandle->getSystem() == trial.earlier() || elapsed() - *unreadableSince < patience) return false;
    }
    trial.accept();

    snapshotText() = std::make_shared<std::string>(xml ? xml : "");
    newSystem = storLibHandle->getSystem();
    configDirty = false;
    lastConfigRefresh = elapsed();
    adapters.clear();
    if (newSystem.GetSystem())
        for (Adapter* adapter : newSystem->getAdapters())
            if (adapter->isInstanceOf("QorAdapter")) adapters.push_back(adapter);
    return true;
}

bool RirRaidMonitor::controllerCountChanged() {
    return controllerCountTimer.due(elapsed()) && countControllers(*storLibHandle).value_or(adapters.size()) != adapters.size();
}

RirRaidMonitor::Events RirRaidMonitor::readEvents(Adapter* adapter) {
    logDebugMsg(debugControllerEvents, "Calling RirLib::getEvents(xml) for adapter %d.\n", adapter->getAdapterID());
    char* xml = nullptr;
    storLibHandle->getEvents(Addr(adapter->getAdapterID()), 0, &xml);
    const std::shared_ptr<char> text(xml, [this](char* buffer) { storLibHandle->freeBuffer(buffer); });
    try {
        RirEventCollection events(xml, adapter);
        logDebugMsg(debugControllerEvents, "\tNumber of events: %u\n", events.getNumberOfEvents());
        return std::move(events.getAllEvents());
    } catch (const SimpleXmlException& e) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::readEvents() malformed event text at %u\n", e.offset);
        return {};
    }
}

RirRaidMonitor::Events& RirRaidMonitor::pendingOf(const Adapter* adapter) {
    const std::string_view serial = adapter->getSerialNumString(); // its number may change with a new snapshot
    const auto found = std::ranges::find_if(pending, [&](const RirEventCollection& events) {
        return events.getSerialNum() == serial && (!serial.empty() || events.getAdapterID() == adapter->getAdapterID());
    });
    return found != pending.end() ? found->getAllEvents() : pending.emplace_back(nullptr, adapter).getAllEvents();
}

// Contains what goes wrong with one controller.
void RirRaidMonitor::compareController(NRMEventCollection& queue, Adapter* controller, Adapter* old, bool startUp) {
    try {
        // A controller keeps its events only from the first question on; what happened before shows in the next snapshot.
        if (startUp || !old) {
            readEvents(controller);
            forceCacheUpdate();
        }
        const Comparison result = compareAdapter(queue, controller, old);
        if (result == notCompared || result == wasReplaced) checkAdapter(queue, controller);
        if (result == wasReplaced) return;
        if (result == notCompared) {
            checkPhysicalDrives(queue, controller);
            checkLogicalDrives(queue, controller);
            checkProgress(queue, controller, false);
            checkSafte(queue, controller);
            return;
        }
        comparePhysicalDrives(queue, controller, old);
        compareLogicalDrives(queue, controller, old);
        if (startUp)
            checkProgress(queue, controller, true);
        else
            compareProgress(queue, controller, pendingOf(controller));
        compareSafte(queue, controller, old);
        if (!startUp) checkTranslateEvents(queue, controller, pendingOf(controller));
    } catch (...) {
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::poll() %s ADAPTER Exception handle\n", old ? "OLD" : "NEW");
    }
}

// The twin leaves the list: what remains in it at the end is gone from the host.
Adapter* RirRaidMonitor::findOldAdapter(const Adapter* controller, Adapters& old) {
    const auto twin = std::ranges::find_if(old, [&](const Adapter* other) { return sameSerial(controller, other); });
    if (twin == old.end()) return nullptr;
    Adapter* const found = *twin;
    old.erase(twin);
    return found;
}

Adapter* RirRaidMonitor::findStoredAdapter(NRMEventCollection& queue, Adapter* controller, Adapters& stored) {
    if (Adapter* twin = findOldAdapter(controller, stored)) return twin;
    const std::int32_t slot = controller->getPhysicalSlot();
    // Those that are still present are no predecessors.
    const auto replaced = [&](const Adapter* other) {
        return slot != static_cast<std::int32_t>(kUnset) && other->getPhysicalSlot() == slot &&
               std::ranges::none_of(adapters, [&](const Adapter* present) { return sameSerial(present, other); });
    };
    const bool isReplacement = std::erase_if(stored, replaced);
    raiseOnController(queue, isReplacement ? Event("agentEventInfControllerReplace") : Event("agentEventInfControllerAdded"), controller);
    return nullptr;
}

LogicalDrive* RirRaidMonitor::findLD(LogicalDrive* drive, Adapter* adapter) {
    for (LogicalDrive* candidate : objectsBelow<LogicalDrive>(adapter)) {
        if (candidate->getUniqueID() != drive->getUniqueID()) continue;
        return drive->getRaidLevel() != raidLevelRaidVolume || candidate->getRaidLevel() == raidLevelRaidVolume ? candidate : nullptr;
    }
    return nullptr;
}

BaseRaidMonitor::Comparison RirRaidMonitor::compareAdapter(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter) {
    const Comparison result = BaseRaidMonitor::compareAdapter(events, newAdapter, oldAdapter);
    if (newAdapter && oldAdapter && newAdapter->IsCopyBackEnabled() != oldAdapter->IsCopyBackEnabled())
        raiseOnController(events,
                          newAdapter->IsCopyBackEnabled() ? Event("agentEventInfEnCopyBackMode") : Event("agentEventInfDisCopyBackMode"),
                          newAdapter);
    return result;
}

void RirRaidMonitor::compareLogicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter) {
    BaseRaidMonitor::compareLogicalDrives(events, newAdapter, oldAdapter);
    for (LogicalDrive* drive : objectsBelow<LogicalDrive>(newAdapter)) {
        const LogicalDrive* old = isValidLogicalDrive(newAdapter, drive) ? findLD(drive, oldAdapter) : nullptr;
        if (!old) continue;
        const auto passed = [&](std::uint32_t percent) { // of the snapshot's capacity
            return old->getSnapshotCapacityUsed() <= percent && drive->getSnapshotCapacityUsed() > percent;
        };
        if (passed(79)) raise(events, "agentEventWrnSnapshotMostlyFull", onLogicalDrive(newAdapter, drive), {getEventID(drive)});
        if (passed(99)) raise(events, "agentEventErrSnapshotFull", onLogicalDrive(newAdapter, drive), {getEventID(drive)});
    }
}

bool RirRaidMonitor::compareRelativeChanges(const Adapter* a, const Adapter* b) {
    return a && b && objectsBelow<LogicalDrive>(a).size() != objectsBelow<LogicalDrive>(b).size();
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
