// The monitor's settings, thread and cycle: which events and snapshots it takes, and how it pairs the controllers of two snapshots.
#include "CIM_Providers/monitor/RirRaidMonitor.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <utility>

#include "CIM_Providers/monitor/ControllerChecks.h"
#include "CIM_Providers/monitor/ControllerEvents.h"
#include "CIM_Providers/monitor/EnclosureChecks.h"
#include "CIM_Providers/monitor/LogicalDriveChecks.h"
#include "CIM_Providers/monitor/PhysicalDriveChecks.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidLib/Snapshots.h"
#include "RaidLib/Targets.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/LogFile.h"
#include "storlib/util/SimpleXmlParser.h"

namespace {

constexpr std::chrono::seconds pollInterval{5};
// Seconds after which a cycle takes a new snapshot although nothing else asked for one, so a
// change that no event told of shows after about ten minutes.
constexpr std::int64_t configRefreshInterval = 600;
constexpr std::int64_t patience = 60; // seconds for which the start waits for a controller whose answers keep changing

// The pointer lives on the heap and is never deleted, so a late reader still finds it while the
// process shuts down.
std::shared_ptr<const std::string>& snapshotText() { // guarded by storlibGuard
    static auto& text = *new std::shared_ptr<const std::string>(std::make_shared<std::string>());
    return text;
}

std::string stars() { return std::string(103, '*'); }

// A file that an administrator may fill. True: there was none, and now there is an empty one.
bool createIfMissing(const Reporter& events, const std::string& path, const char* what) {
    if (osFileWriter::Exists(path.c_str())) return false;
    events.logDebugMsg(debugError, "ERROR: BaseRaidMonitor::%s File (%s) not found. Creating an empty file.\n", what, path.c_str());
    HostFile::append(path, "");
    return true;
}

} // namespace

// Hands out a share of the present text. refreshConfig puts a new string in place and leaves the
// old one unchanged, so a caller may go on reading its text after the lock is gone.
std::shared_ptr<const std::string> xmlBuffer() {
    const std::scoped_lock guard(storlibGuard);
    return snapshotText();
}

// The member order in the class matters here: configPath is set before storedConfigMissing asks
// for the file. The flag is constant, so it keeps telling how the start found things, even after
// writeConfig has created the file.
RirRaidMonitor::RirRaidMonitor(std::shared_ptr<StorLibPlugin> library)
    : storLibHandle(std::move(library)), storedConfigMissing(!osFileWriter::Exists(configPath.c_str())) {
    Reporter::setDebugFlag(0);
    if (!storLibHandle)
        events.logDebugMsg(debugError, "ERROR: BaseRaidMonitor::BaseRaidMonitor Error constructing. StorLibPlugin handle is NULL!!!\n");
    const std::string path = nrmPath + "RaidNLS.properties";
    events.logDebugMsg(debugError, "NLS File Path detected : (%s) \n", nrmPath.c_str());
    createIfMissing(events, path, "BaseRaidMonitor() NLS");
    events.catalogue.resetParser(path);
    readConfig();

    events.logDebugMsg(debugBanner, "%s\n\n", stars().c_str());
    events.logDebugMsg(debugBanner, "Constructing RirRaidMonitor(StorLib).\n\n");
    const std::scoped_lock guard(storlibGuard);
    events.logDebugMsg(debugTrace, "Reading the stored system config...\n");
    // The stored configuration is read before the first refreshConfig, which passes it on to
    // renewSnapshot. A file that does not exist is no error, so only an existing one is logged as
    // malformed.
    if (!configBuilder.readXML() && !storedConfigMissing)
        events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::RirRaidMonitor() stored config (%s) is malformed\n", configPath.c_str());
    refreshConfig();
    for (const Adapter* adapter : adapters)
        events.logDebugMsg(debugTrace, "Adapter ID: %d, Status: %d, Serial: %s\n", adapter->getAdapterID(), adapter->getAdapterStatus(),
                           adapter->getSerialNumString());
    // Counts each of these reports as made at second 0. The first host check is then due after 20
    // seconds, the first reminder after 8 hours and the first drive map after 24 hours, not in the
    // first cycle.
    for (ReportTimer* timer : {&reminder, &sasDriveMapReport, &hostTimer}) timer->due(0);
}

RirRaidMonitor::~RirRaidMonitor() {
    const std::scoped_lock guard(storlibGuard);
    newSystem.Release();
    snapshotText() = std::make_shared<std::string>(); // the object manager keeps the memory of a provider that it unloads
    events.logDebugMsg(debugBanner, "Destructing RirRaidMonitor.\n\n");
    events.logDebugMsg(debugBanner, "%s\n\n", stars().c_str());
}

// Runs once in the constructor and again after each full pause, so an edited file takes effect
// without a restart. When the file had to be created, the settings stay as they are until the next
// call.
void RirRaidMonitor::readConfig() {
    const std::string path = nrmPath + "NRMConfig.conf";
    if (createIfMissing(events, path, "readConfig() Config")) return;
    NLSParser settings(path);
    const auto number = [&](const char* key) { return std::atoi(settings.get(key).c_str()); };
    events.queue.setMaxSize(number("nrm.eventQueueSize"));
    Reporter::setDebugFlag(number("nrm.debugMask"));
    const int refreshTime = number("nrm.smartRefreshTime"), uniqueEventCode = number("nrm.uniqueEventCode");
    // atoi yields 0 for a text that does not begin with a number, so such a text, 0 and negative
    // values all lead to 20 seconds, while 45 stays 45.
    smartRefreshTime = refreshTime > 0 ? refreshTime : 20;
    events.hasUniqueCodes = uniqueEventCode == 1;
    if (uniqueEventCode != 0 && uniqueEventCode != 1)
        events.logDebugMsg(debugAlways, "ERROR: BaseRaidMonitor::readConfig() uniqueEventCode value is incorrect.\n");
}

// Counts on the steady clock, so setting the system time neither delays nor triggers the timers
// that are fed from here.
std::int64_t RirRaidMonitor::elapsed() const {
    return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - startTime).count();
}

// Runs the cycles on the caller's thread and returns only after stop. The exchange lets one caller
// through and turns away a second one while the first is inside. At the end running is set again
// before stopped, so that whoever gets in next does not find the flag still cleared and leave at
// once.
void RirRaidMonitor::start() {
    events.logDebugMsg(debugTrace, "RirRaidMonitor::start().\n");
    if (!stopped.exchange(false)) return events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::start() Already running!!!!\n");
    run();
    events.logDebugMsg(debugTrace, "Exiting RirRaidMonitor::run().\n\n");
    running.set(true);
    stopped = true;
}

void RirRaidMonitor::run() {
    events.logDebugMsg(debugTrace, "Entering RirRaidMonitor::run().\n\n");
    // The first round checks against the stored configuration and repeats that while the builder
    // still holds it, as checkConfig leaves early when the snapshot is not ready. Once the builder
    // has forgotten it, or never had one, the rounds compare snapshot with snapshot.
    for (bool startUp = true; running;) {
        if (startUp) {
            getCurrentEvents();
            startUp = configBuilder.getSystem() != nullptr; // there was no snapshot yet to compare with the stored configuration
        } else {
            poll(COMPARE_CONFIG);
        }
        events.logDebugMsg(debugTrace, "Sleeping...\n\n");
        // pause is true only when the full time went by. After a stop the settings are not read
        // again and the loop ends.
        if (running.pause(pollInterval)) readConfig();
    }
}

// What a cycle throws is logged and ends here, so the thread goes on with the next one. Without a
// library the cycles pass without work, and the methods below may use the handle without asking.
void RirRaidMonitor::poll(Mode mode) {
    if (!storLibHandle) return;
    const std::scoped_lock guard(storlibGuard);
    std::string reason = "unknown";
    try {
        return mode == COMPARE_CONFIG ? compareConfig() : checkConfig();
    } catch (const std::exception& e) {
        reason = e.what();
    } catch (...) {
    }
    events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::poll() Exception: %s\n", reason.c_str());
    pending.clear(); // neither a record nor the stored configuration can stop the monitor twice
    configBuilder.forget();
}

// First collects the events of all controllers and decides whether a new snapshot is needed.
// Without one, the events are worked off against the snapshot at hand; with one, each controller
// is also compared with its predecessor. isTold is cleared at the start so that the end can ask
// whether this cycle told anything.
void RirRaidMonitor::compareConfig() {
    events.logDebugMsg(debugTrace, "In poll with COMPARE_CONFIG...\n");
    bool refresh = events.isTold = false;
    // Called for each cause even when the refresh is already decided, so each one that holds gets
    // its line in the log and the host timer is asked in every cycle.
    const auto reason = [&](bool holds, const char* text) {
        if (holds) events.logDebugMsg(debugTrace, "%s", text);
        refresh = refresh || holds;
    };
    for (Adapter* adapter : adapters) {
        const RirEvents records = readEvents(adapter);
        if (PassThroughEvents(events, adapter, records)) refresh = true;
        reason(configNeedsRefresh(records), "Config refresh needed after analyzing events.\n");
        // Appends instead of replacing, because events of an earlier cycle whose refresh failed
        // may still wait here.
        RirEvents& waiting = pendingOf(adapter);
        waiting.insert(waiting.end(), records.begin(), records.end());
    }
    // due counts the report as made, so it is asked just once. The map itself is written after a
    // possible refresh and then shows the present controllers.
    const bool mapIsDue = sasDriveMapReport.due(elapsed());
    reason(hostHasChanged(), "Change in adapterCount detected!!!\n\n");
    // readEvents may have set the flag in the loop above, so lost events lead to a new snapshot in
    // this same cycle.
    reason(configDirty, "Config is dirty.!!!\n");
    reason(elapsed() - lastConfigRefresh >= configRefreshInterval, "It is time to force a refresh config!!!\n");

    const RefSystem oldSystem = newSystem; // keeps the controllers of `old` alive
    // A copy, since refreshConfig refills adapters. findOldAdapter takes each twin out of it, and
    // what is left has been removed.
    Adapters old = adapters;
    if (!refresh) {
        for (Adapter* adapter : adapters) {
            // The question about a refresh has been answered for this cycle, so a changed task
            // brings the new snapshot in the next one.
            if (tasks.compareProgress(adapter, pendingOf(adapter))) forceCacheUpdate();
            checkTranslateEvents(events, adapter, pendingOf(adapter));
        }
        pending.clear();
    } else if (refreshConfig()) {
        const bool remind = reminder.due(elapsed());
        for (Adapter* adapter : adapters) {
            // Comes before the other calls, as it may give a controller that does not answer the
            // serial number of its predecessor.
            Adapter* const before = findOldAdapter(adapter, old);
            PassThroughEventsNeedRefresh(events, adapter, pendingOf(adapter));
            compareController(adapter, before, false, remind);
            if (configNeedsRefresh(pendingOf(adapter))) forceCacheUpdate(); // the controller's lists may follow its events
        }
        for (Adapter* removed : old) {
            events.raiseOnController("agentEventInfControllerRemoved", removed);
            // Otherwise getProgress would go on listing these tasks, and writeConfig would store
            // them for a controller that is gone.
            tasks.forgetTasks(*removed);
        }
        pending.clear();
    } else {
        configDirty = true; // the events wait for the next cycle
    }

    if (mapIsDue)
        for (Adapter* adapter : adapters) logSASDriveMap(events, adapter);
    if (!refresh) return;
    if (!events.isTold) snapshotIsNew = true;
    writeConfig();
    events.logDebugMsg(debugTrace, "Cleaning up after COMPARE_CONFIG.\n");
}

void RirRaidMonitor::checkConfig() {
    events.logDebugMsg(debugTrace, "In poll with CHECK_CONFIG...\n");
    if (configDirty) refreshConfig();
    // Leaves the stored configuration untouched, so run comes back here after the pause. An
    // unsettled snapshot is refused at second 55, for instance, but accepted from second 60 on;
    // without any snapshot the waiting has no limit.
    if (!newSystem || (configDirty && elapsed() < patience)) return;

    Adapters stored = configBuilder.getSystem() ? configBuilder.getSystem()->getAdapters() : Adapters();
    for (Adapter* adapter : adapters) compareController(adapter, findStoredAdapter(adapter, stored), true, false);
    // findStoredAdapter has taken out both the controllers that were found again and those
    // replaced in their slot, so each one left here is gone without a successor.
    for (Adapter* missing : stored) events.raiseOnController(Event("agentEventInfControllerRemoved").withType(eventInformation), missing);
    if (adapters.empty()) {
        NRMEvent about;
        about.objectType = objectSystem;
        events.raise("agentEventInfNoControllers", about, {});
    }
    writeConfig();
    events.logDebugMsg(debugTrace, "Cleaning up after CHECK_CONFIG.\n");
    // Ends the start-up phase: run goes over to comparing snapshots when the builder no longer has
    // a system.
    configBuilder.forget();
}

// The running tasks go into the file with the system. At the next start checkProgress reads them
// as the earlier state and can tell which of them stopped meanwhile.
void RirRaidMonitor::writeConfig() {
    events.logDebugMsg(debugTrace, "Dumping the new system config...\n");
    if (!configBuilder.writeXML(newSystem.GetSystem(), tasks.getProgress(adapters)))
        events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::writeConfig() cannot write %s\n", configPath.c_str());
}

// On failure the former snapshot, its controllers and configDirty all stay as they were. An
// unsettled renewal does deliver a snapshot but leaves configDirty set, so the next cycle takes
// another.
bool RirRaidMonitor::refreshConfig() {
    if (!storLibHandle) {
        events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::refreshConfig() StorLib Handle is NULL.\n");
        return false;
    }
    events.logDebugMsg(debugControllerEvents, "Refreshing the cached system config.\n");
    const Renewal renewal = renewSnapshot(*storLibHandle, configBuilder.getSystem());
    if (renewal == Renewal::failed) {
        events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::refreshConfig() the controllers could not be read.\n");
        return false;
    }
    char* xml = nullptr;
    storLibHandle->getXmlConfig(&xml);
    // Gives the buffer back to the library on every way out. A shared_ptr with its own deleter
    // calls it for a null pointer too.
    const std::shared_ptr<char> text(xml, [this](char* buffer) { storLibHandle->freeBuffer(buffer); });
    snapshotText() = std::make_shared<std::string>(xml ? xml : "");
    newSystem = storLibHandle->getSystem();
    configDirty = renewal == Renewal::unsettled;
    lastConfigRefresh = elapsed();
    // These are plain pointers into the tree of newSystem and last only as long as a reference to
    // that tree is held; compareConfig holds one to the former tree while it compares.
    adapters.clear();
    if (newSystem.GetSystem())
        for (Adapter* adapter : newSystem->getAdapters())
            if (adapter->isInstanceOf("QorAdapter")) adapters.push_back(adapter);
    return true;
}

// The timer stands first, so the host is looked at no more than once in 20 seconds.
bool RirRaidMonitor::hostHasChanged() { return hostTimer.due(elapsed()) && !isHostAsBefore(*storLibHandle, newSystem); }

// Where events are missing, a new snapshot shows what they would have told.
RirEvents RirRaidMonitor::readEvents(Adapter* adapter) {
    if (!answers(*adapter)) return {};
    events.logDebugMsg(debugControllerEvents, "Calling RirLib::getEvents(xml) for adapter %d.\n", adapter->getAdapterID());
    const std::string controller = identityOf(*adapter);
    // The mark makes compareController read the controller's tasks again later, since the end of
    // one may be among the missing events.
    const auto missed = [&](const char* what) {
        events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::readEvents() adapter %d: %s\n", adapter->getAdapterID(), what);
        missedEvents.insert(controller);
        forceCacheUpdate();
    };
    char* xml = nullptr;
    const Ret result = storLibHandle->getEvents(Addr(adapter->getAdapterID()), 0, &xml);
    const std::shared_ptr<char> text(xml, [this](char* buffer) { storLibHandle->freeBuffer(buffer); });
    if (result.getAPIReturn() == RIR_STS_EVENTS_LOST) missed("events were lost");
    // Only a change of state counts. A controller that refuses for 100 cycles is reported in the
    // first of them, because insert adds it just once, and again when it first answers, because
    // erase then finds it.
    if (result.getReturn() != retSuccess && deaf.insert(controller).second) missed("events cannot be read");
    if (result.getReturn() == retSuccess && deaf.erase(controller)) missed("events can be read again");
    try {
        RirEventCollection records(xml, adapter);
        events.logDebugMsg(debugControllerEvents, "\tNumber of events: %u\n", records.getNumberOfEvents());
        return std::move(records.getAllEvents());
    } catch (const SimpleXmlException&) {
        missed("malformed event text");
        return {};
    }
}

// The key is the identity, not the pointer, as each new snapshot brings new Adapter objects. A
// controller seen for the first time gets an empty list.
RirEvents& RirRaidMonitor::pendingOf(const Adapter* adapter) { return pending[identityOf(*adapter)]; }

// Contains what goes wrong with one controller.
void RirRaidMonitor::compareController(Adapter* controller, Adapter* old, bool startUp, bool remind) {
    try {
        // A controller keeps its events only from the first question on; what happened before shows in the next snapshot.
        if (answers(*controller) && (startUp || !old || !answers(*old))) {
            readEvents(controller);
            // The snapshot at hand was taken before this first question, so another has to follow.
            forceCacheUpdate();
        }
        // Evaluated only where it is called, so it gives the tasks as they are known at that
        // moment: at the start from the stored file, later from the memory of tasks.
        const auto runningBefore = [&] { return startUp ? configBuilder.getProgress() : tasks.getProgress(adapters); };
        if (!compareAdapter(events, controller, old, remind)) {
            checkAdapter(events, controller, storedConfigMissing);
            checkPhysicalDrives(events, controller);
            checkLogicalDrives(events, controller);
            // Without a predecessor the earlier list is empty: no task is reported as stopped, and
            // those that run are reported as started.
            tasks.checkProgress(controller, old ? runningBefore() : NRMProgressCollection());
            checkSafte(events, controller);
            return;
        }
        if (!answers(*controller)) return; // its state is all that is known of it
        comparePhysicalDrives(events, controller, old);
        compareLogicalDrives(events, controller, old, remind);
        if (!startUp && tasks.compareProgress(controller, pendingOf(controller))) forceCacheUpdate();
        const bool wasJustRead = controller != old && hasAllButEnclosures(*controller); // else it may not tell of its tasks either
        // Follows compareProgress, so a task whose end was among the events is no longer in
        // runningBefore and is not reported as stopped as well. The mark is erased only with a
        // complete new snapshot; until then it waits for a later cycle.
        if (startUp || (wasJustRead && missedEvents.erase(identityOf(*controller)))) tasks.checkProgress(controller, runningBefore());
        compareSafte(events, controller, old);
        if (!startUp) checkTranslateEvents(events, controller, pendingOf(controller));
    } catch (...) {
        events.logDebugMsg(debugError, "ERROR: RirRaidMonitor::poll() %s ADAPTER Exception handle\n", old ? "OLD" : "NEW");
    }
}

// The twin leaves the list: what remains in it at the end is gone from the host. A controller that does not answer cannot say who it is;
// it is taken for the one that had its number.
Adapter* RirRaidMonitor::findOldAdapter(Adapter* controller, Adapters& old) {
    const auto isNameless = [](const Adapter* one) { return !*one->getSerialNumString(); };
    auto twin = std::ranges::find_if(old, [&](const Adapter* other) { return isSame(*other, *controller); });
    if (twin == old.end())
        twin = std::ranges::find_if(old, [&](const Adapter* other) {
            // Goes by the number only if one of the two has no serial number, and passes over an
            // old controller that is present under another number. If A had number 1 and now a
            // nameless one has it, that one is taken for A unless A itself is in the new list.
            return (isNameless(controller) || isNameless(other)) && other->getAdapterID() == controller->getAdapterID() &&
                   std::ranges::none_of(adapters, [&](const Adapter* present) { return isSame(*other, *present); });
        });
    if (twin == old.end()) return nullptr;
    Adapter* const found = *twin;
    old.erase(twin);
    if (isNameless(controller)) {
        // The identity is handed on from snapshot to snapshot for as long as the controller stays
        // silent.
        controller->serialNumber = found->serialNumber;
        controller->deviceVendor = found->deviceVendor;
        controller->deviceName = found->deviceName;
        controller->physicalSlot = found->physicalSlot;
    }
    return found;
}

Adapter* RirRaidMonitor::findStoredAdapter(Adapter* controller, Adapters& stored) {
    if (Adapter* twin = findOldAdapter(controller, stored)) return twin;
    const std::int32_t slot = controller->getPhysicalSlot();
    // Those that are still present are no predecessors.
    const auto replaced = [&](const Adapter* other) {
        // An unknown slot never matches, so two controllers without a slot are not taken for a
        // replacement. If the stored X sat in slot 3, is absent now and the new Y sits there, Y
        // has replaced X.
        return slot != static_cast<std::int32_t>(kUnset) && other->getPhysicalSlot() == slot &&
               std::ranges::none_of(adapters, [&](const Adapter* present) { return isSame(*other, *present); });
    };
    // Taking the predecessor out of the list also keeps checkConfig from reporting it as removed
    // on top of the replacement.
    const bool isReplacement = std::erase_if(stored, replaced);
    events.raiseOnController(isReplacement ? Event("agentEventInfControllerReplace") : Event("agentEventInfControllerAdded"), controller);
    return nullptr;
}

std::string RirRaidMonitor::getSmartStats() {
    constexpr std::uint32_t capacity = 0x300000;
    const auto buffer = std::make_unique_for_overwrite<char[]>(capacity);
    std::string all;
    // The lock is taken anew for each controller, so a cycle may run in between and change the
    // list. That is why the loop goes by index and compares it with the present size each time.
    // Without a library the list is empty and the handle is not touched.
    for (std::size_t i = 0;; ++i) {
        const std::scoped_lock guard(storlibGuard);
        if (i >= adapters.size()) return all;
        std::uint32_t size = capacity;
        // The buffer starts uninitialized and is used again for each controller. The leading zero
        // makes a call that writes nothing add nothing, instead of the text of the controller
        // before. strnlen keeps the reading within the buffer when no terminator was written.
        buffer[0] = '\0';
        storLibHandle->getSmartStats(Addr(adapters[i]->getAdapterID()), buffer.get(), size);
        all.append(buffer.get(), strnlen(buffer.get(), capacity));
    }
}
