// The monitor of the controller family: in a thread of its own it takes the controllers' events and new snapshots, and turns what
// changed into events. One cycle runs under storlibGuard from end to end; checks and comparisons read snapshots that it keeps alive.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "CIM_Providers/monitor/NRMConfigBuilder.h"
#include "CIM_Providers/monitor/Reporter.h"
#include "CIM_Providers/monitor/RirEventCollection.h"
#include "CIM_Providers/monitor/RunFlag.h"
#include "CIM_Providers/monitor/TaskProgress.h"
#include "RaidLib/StorLibPlugin.h"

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

class RirRaidMonitor {
public:
    explicit RirRaidMonitor(std::shared_ptr<StorLibPlugin> library); // takes the first snapshot; the library may be null
    ~RirRaidMonitor();
    RirRaidMonitor(const RirRaidMonitor&) = delete;

    void start(); // runs until stop
    void stop() { running.set(false); }

    enum Mode { CHECK_CONFIG, COMPARE_CONFIG }; // against the stored configuration; against the last snapshot
    void poll(Mode mode);
    void getCurrentEvents() { poll(CHECK_CONFIG); }
    void forceCacheUpdate() { configDirty = true; }
    void readConfig();

    int getNumberOfEvents() const { return events.queue.getNumberOfEvents(); }
    std::vector<NRMEvent> getEvents(int n) { return events.queue.getEvents(n); } // takes them out of the queue, the oldest first
    bool hasNewSnapshot() { return snapshotIsNew.exchange(false); }              // since the last question, one of which no event tells
    std::string getSmartStats();                                                 // of all controllers, one text behind the other
    int getSmartRefreshTime() const { return smartRefreshTime; }                 // seconds
    std::optional<bool> hasSucceeded(const std::string& job) const { return tasks.hasSucceeded(job); }

    // ---- Nothing in the system calls these ----

    bool isStopped() const { return stopped; }
    int getControllerCount() const { return static_cast<int>(adapters.size()); }
    bool setEventTypeLevel(EnumEventType level) { return events.queue.setEventTypeLevel(level); }
    EnumEventType getEventTypeLevel() const { return events.queue.getEventTypeLevel(); }

protected:
    std::chrono::steady_clock::time_point startTime = std::chrono::steady_clock::now();

private:
    using Adapters = std::vector<Adapter*>;

    std::int64_t elapsed() const; // seconds since the monitor started

    void run();
    void compareConfig();
    void checkConfig();
    bool refreshConfig(); // false: there is no new snapshot
    bool hostHasChanged();
    RirEvents readEvents(Adapter* adapter);
    RirEvents& pendingOf(const Adapter* adapter);
    void compareController(Adapter* controller, Adapter* old, bool startUp, bool remind);
    Adapter* findOldAdapter(Adapter* controller, Adapters& old);
    Adapter* findStoredAdapter(Adapter* controller, Adapters& stored);
    void writeConfig();

    const std::shared_ptr<StorLibPlugin> storLibHandle;
    const std::string nrmPath = "/usr/lib/cim/velmora/", configPath = nrmPath + "NRMFSAConfig.xml";
    const bool storedConfigMissing;
    NRMConfigBuilder configBuilder{configPath};
    std::atomic<int> smartRefreshTime = 20;
    Reporter events;
    TaskProgress tasks{events, storLibHandle};

    RunFlag running{true};
    std::atomic<bool> stopped = true;
    RefSystem newSystem;                      // the last snapshot
    Adapters adapters;                        // its controllers
    std::map<std::string, RirEvents> pending; // by controller: events that no comparison has seen yet
    std::set<std::string> missedEvents;       // controllers that lost events, whose tasks may have ended unheard
    std::set<std::string> deaf;               // controllers that refuse the question for events
    bool configDirty = true;
    std::atomic<bool> snapshotIsNew = false;
    std::int64_t lastConfigRefresh = 0;
    ReportTimer hostTimer{20}, reminder{8 * 3600}, sasDriveMapReport{24 * 3600};
};
