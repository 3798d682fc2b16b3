// The monitor of the controller family: in a thread of its own it takes the controllers' events and new snapshots, and turns what
// changed into events. One cycle runs under storlibGuard from end to end.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "CIM_Providers/monitor/BaseRaidMonitor.h"
#include "CIM_Providers/monitor/RirEventCollection.h"
#include "CIM_Providers/monitor/RunFlag.h"

// The XML text of the last snapshot; the empty text before the first. Never null.
std::shared_ptr<const std::string> xmlBuffer();

// How many controllers the host has now, whatever the library's snapshot says; nothing when the question fails.
std::optional<std::uint32_t> countControllers(StorLib& library);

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
        std::erase_if(m_entries, [&](const auto& entry) { return entry.first == key; });
    }
    void removeValue(const Value& value) {
        std::erase_if(m_entries, [&](const auto& entry) { return entry.second == value; });
    }
    const std::vector<std::pair<Key, Value>>& entries() const { return m_entries; }

private:
    std::vector<std::pair<Key, Value>> m_entries;
};

class RirRaidMonitor : public BaseRaidMonitor {
public:
    explicit RirRaidMonitor(std::shared_ptr<StorLibPlugin> library); // takes the first snapshot
    ~RirRaidMonitor() override;

    void start(); // runs until stop
    void stop() { running.set(false); }
    bool isStopped() const { return stopped; }

    void poll(Mode mode, NRMEventCollection& queue) override;
    LogicalDrive* findLD(LogicalDrive* drive, Adapter* adapter) override; // by unique ID
    void setProgress() override;

    int getControllerCount() const { return static_cast<int>(adapters.size()); }
    std::string getSmartStats(); // of all controllers, one text behind the other
    void forceCacheUpdate() { configDirty = true; }

    Comparison compareAdapter(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareLogicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    static bool compareRelativeChanges(const Adapter* a, const Adapter* b); // another number of logical drives
    static bool compareRelativeChanges(const HardDrive* a, const HardDrive* b);
    static bool compareRelativeChanges(const LogicalDrive* a, const LogicalDrive* b);

    using Events = std::vector<RirEventNRM>;
    static bool configNeedsRefresh(const Events& events);
    bool PassThroughEvents(NRMEventCollection& queue, Adapter* controller, const Events& events); // true: the backup module reported
    void PassThroughEventsNeedRefresh(NRMEventCollection& queue, Adapter* controller, const Events& events);
    void checkTranslateEvents(NRMEventCollection& queue, Adapter* controller, const Events& events);

    // Asks for the running tasks. With `persistence` one that the stored configuration knows is no new one.
    void checkProgress(NRMEventCollection& events, Adapter* adapter, bool persistence);
    void compareProgress(NRMEventCollection& events, Adapter* adapter, const Events& controllerEvents);

private:
    using Adapters = std::vector<Adapter*>;
    struct TaskDevice;

    void run();
    void compareConfig(NRMEventCollection& queue);
    void checkConfig(NRMEventCollection& queue);
    bool refreshConfig();
    bool controllerCountChanged();
    Events readEvents(Adapter* adapter);
    Events& pendingOf(const Adapter* adapter);
    void compareController(NRMEventCollection& queue, Adapter* controller, Adapter* old, bool startUp);
    Adapter* findOldAdapter(const Adapter* controller, Adapters& old);
    Adapter* findStoredAdapter(NRMEventCollection& queue, Adapter* controller, Adapters& stored);
    void translateBadBlock(NRMEventCollection& queue, Adapter* controller, const RirEventNRM& event);
    void translateCacheVerification(NRMEventCollection& queue, Adapter* controller, const RirEventNRM& event);
    void writeConfig();

    static LogicalDrive* getPrimaryContainer(Adapter* adapter, std::uint32_t container); // whose number it is, or a member's
    NRMProgressCollection getStoredProgress(const TaskDevice& device) const;
    void checkTasks(NRMEventCollection& events, const TaskDevice& device, bool persistence);
    void compareTask(NRMEventCollection& events, const TaskDevice& device, const RirEventNRM& record);
    void endTask(NRMEventCollection& events, const TaskDevice& device, const RirEventNRM& record);
    void reportTask(NRMEventCollection& events, Event event, const TaskDevice& device, std::int32_t percent = -1);
    void rememberTask(const TaskDevice& device, const RirEventNRM& record);
    void forgetTask(bool physical, const std::string& key);

    RunFlag running{true};
    std::atomic<bool> stopped = true;
    RefSystem newSystem;                     // the last snapshot
    Adapters adapters;                       // its controllers
    std::vector<RirEventCollection> pending; // controller events that no comparison has seen yet
    bool configDirty = true;
    std::int64_t lastConfigRefresh = 0;
    std::optional<std::int64_t> unreadableSince; // the first of the snapshots that failed, while no later one has succeeded
    ReportTimer controllerCountTimer{20};

    // By the device's key: the last event of its task, for logical drives and for physical ones.
    HashTable<std::string, RirEventNRM> runningTasks[2];
    HashTable<std::pair<std::uint32_t, std::int32_t>, std::string> runningTaskIDs; // controller and task to the device's key
    std::set<std::string> partlyFailedTasks; // keys of logical drives on which one member's task failed while another's runs on
};
