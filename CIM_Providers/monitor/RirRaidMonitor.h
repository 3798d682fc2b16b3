// The monitor of the controller family: in a thread of its own it takes the controllers' events and new snapshots, and turns what
// changed into events. One cycle runs under storlibGuard from end to end; checks and comparisons read snapshots that it keeps alive.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "CIM_Providers/monitor/Event.h"
#include "CIM_Providers/monitor/NLSParser.h"
#include "CIM_Providers/monitor/NRMConfigBuilder.h"
#include "CIM_Providers/monitor/NRMEventCollection.h"
#include "CIM_Providers/monitor/RirEventCollection.h"
#include "CIM_Providers/monitor/RunFlag.h"
#include "RaidLib/StorLibPlugin.h"

class Channel;
class HardDrive;
class RaidObject;
class SESElement;

// The XML text of the last snapshot; the empty text before the first. Never null.
std::shared_ptr<const std::string> xmlBuffer();

// True when a report is due, which is then taken as made; the first time always.
struct ReportTimer {
    std::int64_t interval;
    std::optional<std::int64_t> last = {};
    bool due(std::int64_t elapsed) {
        if (last && elapsed - *last < interval) return false;
        last = elapsed;
        return true;
    }
};

// Keeps its entries in the order in which they were put; putting a key again moves it to the end.
template <class Key, class Value>
class HashTable {
public:
    const Value* find(const Key& key) const {
        for (const auto& entry : m_entries)
            if (entry.first == key) return &entry.second;
        return nullptr;
    }
    void put(const Key& key, const Value& value) {
        remove(key);
        m_entries.emplace_back(key, value);
    }
    void remove(const Key& key) {
        removeIf([&](const Key& known, const Value&) { return known == key; });
    }
    template <class Condition>
    void removeIf(Condition condition) {
        std::erase_if(m_entries, [&](const auto& entry) { return condition(entry.first, entry.second); });
    }
    const std::vector<std::pair<Key, Value>>& entries() const { return m_entries; }

private:
    std::vector<std::pair<Key, Value>> m_entries;
};

class RirRaidMonitor {
public:
    explicit RirRaidMonitor(std::shared_ptr<StorLibPlugin> library); // takes the first snapshot; the library may be null
    ~RirRaidMonitor();
    RirRaidMonitor(const RirRaidMonitor&) = delete;

    void start(); // runs until stop
    void stop() { running.set(false); }
    bool isStopped() const { return stopped; }

    enum Mode { CHECK_CONFIG, COMPARE_CONFIG }; // against the stored configuration; against the last snapshot
    void poll(Mode mode, NRMEventCollection& queue);
    void getCurrentEvents(NRMEventCollection& queue) { poll(CHECK_CONFIG, queue); }
    void forceCacheUpdate() { configDirty = true; }
    void setProgress();

    int getNumberOfEvents() const { return eventQueue.getNumberOfEvents(); }
    int getEvents(NRMEvent* events, int n);                         // takes up to n out of the queue, the oldest first; how many they were
    bool hasNewSnapshot() { return snapshotIsNew.exchange(false); } // since the last question, one of which no event tells
    int getControllerCount() const { return static_cast<int>(adapters.size()); }
    std::string getSmartStats(); // of all controllers, one text behind the other
    // Whether a task that has ended was successful, as its controller has told; named as the jobs are, "0_7". Needs no guard.
    std::optional<bool> hasSucceeded(const std::string& job) const;

    // ---- Settings and log (MonitorSettings.cpp) ----

    void readConfig();
    int getSmartRefreshTime() const { return smartRefreshTime; } // seconds
    void setDebugFlag(int level);                                // 0 errors, 1 events too, 2 everything
    void logDebugMsg(NRMDebugGroup group, const char* format, ...) const __attribute__((format(printf, 3, 4)));

    // ---- How an event is made, and the texts that name its object (EventTexts.cpp) ----

    void raise(NRMEventCollection& queue, Event event, NRMEvent about, const Args& arguments);
    void raiseOnController(NRMEventCollection& queue, Event event, Adapter* controller); // nothing for "no event"

    // Each reads the catalogue several times: they are for events that are raised.
    std::string getDetailedAdapterID(const Adapter* adapter);
    std::string getEventID(const Adapter* adapter);
    std::string getEventID(const Channel* channel);
    std::string getEventID(const LogicalDrive* drive);
    std::string getEventID(const HardDrive* drive);
    std::string getFullDeviceInfo(const Adapter* adapter, const HardDrive* drive);
    std::string getReplacementID(const PhysicalDevice* device);
    std::string getEnclosureID(const PhysicalDevice* enclosure);
    void logSASDriveMap(NRMEventCollection& queue, Adapter* controller);

    // ---- What the controllers report (ControllerEvents.cpp) ----

    using Events = std::vector<RirEventNRM>;
    static bool configNeedsRefresh(const Events& events);
    bool PassThroughEvents(NRMEventCollection& queue, Adapter* controller, const Events& events); // true: the backup module reported
    void PassThroughEventsNeedRefresh(NRMEventCollection& queue, Adapter* controller, const Events& events);
    void checkTranslateEvents(NRMEventCollection& queue, Adapter* controller, const Events& events);

    // ---- Controllers (ControllerChecks.cpp) ----

    // Else what only one of the two has may be a gap of the other, and a setting that changed may be one that was not read.
    static bool areWhole(const Adapter* newAdapter, const Adapter* oldAdapter);
    void checkAdapter(NRMEventCollection& events, Adapter* adapter);
    static bool isBatteryCacheInstalled(const Adapter* adapter);
    static bool batteryStatusChangedToNormal(int newStatus, int oldStatus);
    static bool isAdapterOverTemparature(const Adapter* adapter);
    static bool checkBadStripes(Adapter* adapter);

    enum Comparison { notCompared = 10, wasReplaced = 11, isOptimal = 12, isNotOptimal = 13 };
    Comparison compareAdapter(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    // ---- Logical drives (LogicalDriveChecks.cpp) ----

    void checkLogicalDrives(NRMEventCollection& events, Adapter* adapter);
    void checkLogicalDrive(NRMEventCollection& events, Adapter* adapter, LogicalDrive* drive);
    bool isValidLogicalDrive(const Adapter* adapter, const LogicalDrive* drive) const;
    static LogicalDrive* findLD(LogicalDrive* drive, Adapter* adapter); // the drive's twin under this controller, by unique ID
    void compareLogicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    std::string getSize(const LogicalDrive* drive) const;
    std::string getRaidLevel(const LogicalDrive* drive);
    std::string getQuickInit(const LogicalDrive* drive);
    static std::string getPMStateDisplayString(const LogicalDrive* drive, int state);
    static std::string getTimeString(std::uint32_t minutes);
    static std::uint32_t getRaidFamily(const LogicalDrive* drive); // one digit for each kind of member; the highest is set for two levels

    // ---- Physical drives and enclosures (PhysicalDriveChecks.cpp, EnclosureChecks.cpp) ----

    void checkPhysicalDrives(NRMEventCollection& events, Adapter* adapter);
    void checkPhysicalDrive(NRMEventCollection& events, Adapter* adapter, HardDrive* drive);
    bool isValidPhysicalDrive(const HardDrive* drive) const;
    static HardDrive* findPD(const HardDrive* drive, Adapter* adapter);
    void comparePhysicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    void checkSafte(NRMEventCollection& events, Adapter* adapter);
    void compareSafte(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    // ---- Background tasks (TaskProgress.cpp) ----

    bool isTaskRunning(const RaidObject* device) const; // on a logical drive, or on a physical one that is ready
    // Asks for the running tasks. With `persistence` they are held against those that ran when the monitor last looked.
    void checkProgress(NRMEventCollection& events, Adapter* adapter, bool persistence);
    void compareProgress(NRMEventCollection& events, Adapter* adapter, const Events& controllerEvents);

    // ---- Nothing in the system asks these ----

    bool setEventTypeLevel(EnumEventType level) { return eventQueue.setEventTypeLevel(level); }
    EnumEventType getEventTypeLevel() const { return eventQueue.getEventTypeLevel(); }
    static bool compareRelativeChanges(Adapter* a, Adapter* b); // another number of logical drives
    static bool compareRelativeChanges(const HardDrive* a, const HardDrive* b);
    static bool compareRelativeChanges(const LogicalDrive* a, const LogicalDrive* b);
    static bool isVendorSupported(const RaidObject* object);
    static SESElement* getSESElement(const std::vector<RaidObject*>& elements, const SESElement* wanted); // of the same type and name

protected:
    std::chrono::steady_clock::time_point startTime = std::chrono::steady_clock::now();

private:
    using Adapters = std::vector<Adapter*>;
    struct TaskDevice;

    std::int64_t elapsed() const; // seconds since the monitor started

    void run();
    void compareConfig(NRMEventCollection& queue);
    void checkConfig(NRMEventCollection& queue);
    bool refreshConfig(); // false: there is no new snapshot
    bool hostHasChanged();
    Events readEvents(Adapter* adapter);
    Events& pendingOf(const Adapter* adapter);
    void compareController(NRMEventCollection& queue, Adapter* controller, Adapter* old, bool startUp);
    Adapter* findOldAdapter(Adapter* controller, Adapters& old);
    Adapter* findStoredAdapter(NRMEventCollection& queue, Adapter* controller, Adapters& stored);
    void writeConfig();

    std::string getOwnerID(const Adapter* adapter); // also when a device has no controller
    void translateBadBlock(NRMEventCollection& queue, Adapter* controller, const RirEventNRM& event);
    void translateCacheVerification(NRMEventCollection& queue, Adapter* controller, const RirEventNRM& event);

    std::string getTesselFlushAndFetchRateInString(const Adapter* adapter);
    void compareModes(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareSettings(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareBattery(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareFlashBackup(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareTesselCache(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareReadings(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter); // rescan and temperature
    void compareDevicePolicies(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareProperties(NRMEventCollection& events, Adapter* adapter, LogicalDrive* oldDrive, LogicalDrive* newDrive);
    void raiseAdded(NRMEventCollection& events, Adapter* adapter, LogicalDrive* drive);
    void compareDrive(NRMEventCollection& events, Adapter* adapter, Adapter* oldAdapter, HardDrive* drive, HardDrive* old);
    void reportDriveState(NRMEventCollection& events, Adapter* adapter, Adapter* oldAdapter, HardDrive* drive, HardDrive* old);
    static std::string getPoolSize(const Adapter* adapter);
    void reportItem(NRMEventCollection& events, Event event, const NRMEvent& about, const PhysicalDevice* enclosure, std::uint32_t item);
    template <class Kind>
    void checkEnclosure(NRMEventCollection& events, Adapter* adapter, Kind* enclosure);
    template <class Kind>
    void compareEnclosures(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    template <class Kind>
    void compareEnclosure(NRMEventCollection& events, Adapter* adapter, Kind* newEnclosure, Kind* oldEnclosure);

    static LogicalDrive* getPrimaryContainer(Adapter* adapter, std::uint32_t container); // whose number it is, or a member's
    NRMProgressCollection getStoredProgress(const TaskDevice& device) const;
    void checkTasks(NRMEventCollection& events, const TaskDevice& device, bool persistence);
    void compareTask(NRMEventCollection& events, const TaskDevice& device, const RirEventNRM& record);
    void endTask(NRMEventCollection& events, const TaskDevice& device, const RirEventNRM& record);
    void reportTask(NRMEventCollection& events, Event event, const TaskDevice& device, std::int32_t percent = -1);
    void rememberTask(const TaskDevice& device, const RirEventNRM& record);
    void forgetTask(bool physical, const std::string& key);
    void forgetTasks(const Adapter& controller);

    const std::shared_ptr<StorLibPlugin> storLibHandle;
    const std::string nrmPath = "/usr/lib/cim/velmora/", configPath = nrmPath + "NRMFSAConfig.xml";
    const LogFile debugLogFile = openLog("/var/log/NRMFSADebug.log");
    int eventQueueSize = 0, debugMask = 0, uniqueEventCode = 0;
    std::atomic<int> smartRefreshTime = 20;
    NLSParser catalogue;
    NRMEventCollection eventQueue{"/var/log/NRMFSAEvents.log", eventQueueSize, eventProgress};
    const bool storedConfigMissing;
    NRMConfigBuilder configBuilder{configPath};
    NRMProgressCollection storedProgress;

    RunFlag running{true};
    std::atomic<bool> stopped = true;
    RefSystem newSystem;                   // the last snapshot
    Adapters adapters;                     // its controllers
    std::map<std::string, Events> pending; // by controller: events that no comparison has seen yet
    std::set<std::string> missedEvents;    // controllers that lost events, whose tasks may have ended unheard
    std::set<std::string> deaf;            // controllers that refuse the question for events
    bool configDirty = true;
    bool isTold = false; // an event of this cycle makes the cache follow
    std::atomic<bool> snapshotIsNew = false;
    std::int64_t lastConfigRefresh = 0;
    ReportTimer hostTimer{20}, criticalLDReport{28800}, sasDriveMapReport{86400}, badStripeReport{28800};

    struct RunningTask {
        RirEventNRM last; // the latest event
        std::string controller;
        std::uint32_t uniqueID; // of its logical drive
    };
    // By the device's key, for logical drives and for physical ones.
    HashTable<std::string, RunningTask> runningTasks[2];
    HashTable<std::pair<std::string, std::int32_t>, std::string> runningTaskIDs; // controller and task to the device's key
    std::set<std::string> partlyFailedTasks; // keys of logical drives on which one member's task failed while another's runs on

    mutable std::mutex endedJobsLock;
    std::deque<std::pair<std::string, bool>> endedJobs; // the latest first
};
