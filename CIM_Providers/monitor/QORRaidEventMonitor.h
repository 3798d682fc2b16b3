// The process-wide owner of the event monitor, its thread and the storage library.
#pragma once

#include <memory>
#include <mutex>

#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "CIM_Providers/monitor/RunFlag.h"
#include "CIM_Providers/os/WYXSync.h"
#include "RaidLib/StorLibPlugin.h"

class QORRaidEventMonitor {
public:
    static QORRaidEventMonitor& getInstance(); // never destroyed

    // Makes the library, unless one is given, and the monitor, which takes its first snapshot here; then starts the thread.
    void start(std::shared_ptr<StorLibPlugin> library = nullptr);
    void requestStop(); // ends every pause of the monitor and of the event listener; waits for nothing
    void stop();        // waits for the monitor thread, then lets go of monitor and library; called with no lock held

    // Null while nothing is started. A monitor or library that somebody still holds outlives stop().
    std::shared_ptr<RirRaidMonitor> getMonitor() const;
    std::shared_ptr<StorLibPlugin> getQorLib() const;

    static inline RunFlag& continueThread = *new RunFlag(false); // while set, the event listener runs; never destroyed

private:
    QORRaidEventMonitor() = default;

    mutable std::mutex m_lock;
    std::shared_ptr<StorLibPlugin> m_library;
    std::shared_ptr<RirRaidMonitor> m_monitor;
    WyxThreadHandle m_thread = nullptr;
};
