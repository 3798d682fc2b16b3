// Background tasks: which of them run, how far they are and how they end. A device has one known task at most; that of a logical drive
// covers the tasks of its member containers.
#pragma once

#include <algorithm>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "CIM_Providers/monitor/NRMConfigBuilder.h"
#include "CIM_Providers/monitor/Reporter.h"
#include "CIM_Providers/monitor/RirEventCollection.h"
#include "RaidLib/StorLibPlugin.h"

class RaidObject;

// Keeps its entries in the order in which they were put; putting a key again moves it to the end.
template <class Key, class Value>
class InsertionOrderedMap {
public:
    const Value* find(const Key& key) const {
        const auto found = std::ranges::find(m_entries, key, &std::pair<Key, Value>::first);
        return found == m_entries.end() ? nullptr : &found->second;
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

class TaskProgress {
public:
    TaskProgress(Reporter& events, std::shared_ptr<StorLibPlugin> library) : events(events), storLibHandle(std::move(library)) {}

    // Asks for the controller's tasks and holds them against those that ran before.
    void checkProgress(Adapter* adapter, const NRMProgressCollection& before);
    // Follows the tasks through what their controller reports. True: a new snapshot shows what came of one.
    bool compareProgress(Adapter* adapter, const RirEvents& records);
    void forgetTasks(const Adapter& controller);
    NRMProgressCollection getProgress(const std::vector<Adapter*>& adapters) const; // of all that run, as the file keeps it
    // Whether a task that has ended was successful, as its controller has told; named as the jobs are, "0_7". Any thread may ask.
    std::optional<bool> hasSucceeded(const std::string& job) const;

private:
    struct Device;

    bool isTaskRunning(const RaidObject* device) const;                         // on a logical drive, or on a physical one that is ready
    bool checkTasks(const Device& device, const NRMProgressCollection& before); // false: it cannot be asked
    bool compareTask(const Device& device, const RirEventNRM& record);
    bool endTask(const Device& device, const RirEventNRM& record);
    void reportTask(Event event, const Device& device, std::int32_t percent = -1);
    void rememberTask(const Device& device, const RirEventNRM& record);
    void rememberEnd(const Adapter& controller, const RirEventNRM& record);
    void forgetTask(const std::string& key);

    Reporter& events;
    const std::shared_ptr<StorLibPlugin> storLibHandle;

    struct RunningTask {
        RirEventNRM last; // the latest event
        std::string controller;
        std::uint32_t uniqueID; // of its logical drive
    };
    InsertionOrderedMap<std::string, RunningTask> runningTasks;                            // by the device's key
    InsertionOrderedMap<std::pair<std::string, std::int32_t>, std::string> runningTaskIDs; // controller and task to the device's key
    std::set<std::string> partlyFailedTasks; // keys of logical drives on which one member's task failed while another's runs on

    mutable std::mutex endedJobsLock;
    std::deque<std::pair<std::string, bool>> endedJobs; // the latest first
};
