// Requests become refreshes of the instance cache.
#include <algorithm>
#include <utility>

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/CacheComparison.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/StorEvent.h"

// Turns queued requests into refreshes of the instance cache, on a thread that goes from
// waitForWork to rirProcessEvent and back until a stop is asked for. Requests that pile up are
// merged into one, and the flags of a failed refresh return through tryAgain for a later round.
// Two further loops stand beside it: one refreshes the SMART properties at an interval, the other
// polls the controllers and hands what it finds to the callback. The queue, the failed flags and
// the stop flag share m_queueMutex, which is not held while a refresh runs.
void RirIfEventManager::processEvents() {
    const WyxTraceScope trace("rirEventProcessThread", "ENTER-SMIS::", "EXIT-SMIS::");
    while (const std::optional<uPollEvent> work = waitForWork()) rirProcessEvent(*work);
    WyxLogMsg(4, "[OXUIF] Event processor thread is terminating");
}

void RirIfEventManager::tryAgain(std::uint32_t flags) {
    {
        const std::scoped_lock lock(m_queueMutex);
        // Flags are added, not replaced: a failed jobs refresh and a failed whole one leave 0x11
        // until waitForWork takes them.
        m_undone |= flags;
    }
    m_queueChanged.notify_all();
}

std::optional<uPollEvent> RirIfEventManager::waitForWork() {
    constexpr std::chrono::seconds retryPause{5};
    std::unique_lock lock(m_queueMutex);
    const auto woken = [this] { return m_stop || !m_queue.empty(); };
    m_queueChanged.wait(lock, [&] { return woken() || m_undone; });
    // Returns at once for a request or a stop. Failed flags alone are held back for up to five
    // seconds, so a refresh that keeps failing does not run in a tight loop.
    m_queueChanged.wait_for(lock, retryPause, woken);

    // One failed refresh, or one request without a snapshot, clears hasSnapshot for the batch.
    // Requests {0x10, true} and {0x01, false} become flags 0x11 with hasSnapshot false, so the
    // whole refresh takes a new snapshot.
    uPollEvent all{.flags = m_undone, .hasSnapshot = !m_undone};
    m_undone = 0;
    for (const uPollEvent& request : std::exchange(m_queue, {})) {
        WyxLogMsg(5, "[EventProcesr]Received event AdapterID:%d-EventType:%X", request.adapterId, request.flags);
        all.flags |= request.flags;
        all.hasSnapshot = all.hasSnapshot && request.hasSnapshot;
    }
    return m_stop ? std::nullopt : std::optional(all);
}

void RirIfEventManager::rirProcessEvent(const uPollEvent& event) {
    const rirMethodTrace trace("rirProcessEvent");
    // Set before the refresh starts, so forceCacheUpdate counts its interval from here even when
    // the refresh fails.
    m_lastRefreshTime = std::time(nullptr);
    // Flags 0x11 run two refreshes, the whole one first.
    for (const std::uint32_t kind : {uPollEvent::whole, uPollEvent::jobs})
        if ((event.flags & kind) && !eventUpdateCache(kind == uPollEvent::jobs, kind == uPollEvent::whole && !event.hasSnapshot))
            WyxLogMsg(2, "Failed to update whole cache for RIR_EM_CONFIG_CHANGE");
}

bool RirIfEventManager::eventUpdateCache(bool keep, bool newSnapshot) {
    const WyxTraceScope trace("eventUpdateCache", "ENTER-SMIS::", "EXIT-SMIS::");
    // Without this lock a second caller could rebuild the cache before compareLrcObjects has dealt
    // with the first build. tryAgain takes m_queueMutex inside it, so the two must not be taken
    // the other way round.
    const std::scoped_lock lock(m_refreshMutex);
    try {
        QorRIRInterface& interface = QorRIRInterface::getInstance();
        const _FSAIF_Return result = interface.initialize(true, keep, newSnapshot);
        // Asked whatever the result is, as a successful build can still leave a refresh due.
        if (interface.isRefreshDue()) tryAgain(uPollEvent::whole);
        if (result != FSAIF_NO_LIBRARY) compareLrcObjects(); // jobs also go with the last controller
        if (result != FSAIF_SUCCESS) {
            WyxLogMsg(2, "Failed to update whole cache");
            return false;
        }
    } catch (...) {
        WyxLogMsg(2, "Exception........");
        // The caller still gets true after an exception; the retry is left to the event-processing
        // thread.
        tryAgain(keep ? uPollEvent::jobs : uPollEvent::whole);
    }
    return true;
}

void RirIfEventManager::refreshSmart() {
    const rirMethodTrace trace("rirSmartPropertiesProcessThread");
    const auto interval = [] {
        const auto monitor = QORRaidEventMonitor::getInstance().getMonitor();
        // Read anew for each round, so a changed setting counts from the next pause. No monitor or
        // a value of 0 gives 20 seconds, while 45 stays 45.
        const int seconds = monitor ? monitor->getSmartRefreshTime() : 0;
        return seconds < 1 ? 20 : seconds;
    };
    while (pause(interval())) {
        try {
            QorRIRInterface::getInstance().refreshSmartProperties();
        } catch (...) { // clients keep what they have; the next round tries again
            WyxLogMsg(2, "Exception........");
        }
    }
    WyxTrace(debug_smis_log("rirSmartPropertiesProcessThread", "EXIT-SMIS::"));
}

int RirIfEventManager::pollForEvent() {
    std::uint32_t interval = 5;
    if (WyxGetRefreshInterval(&interval) != 0) {
        WyxLogMsg(2, "Cache Refresh Config File Not found or in Wrong Format");
        interval = 5;
    }
    while (isCallBackValid() && pause(1)) {
        uPollEvent event;
        if (!forceCacheUpdate(event, static_cast<int>(interval))) continue;
        // Taken only after forceCacheUpdate has released the storage library's guard, which keeps
        // the order of the two locks.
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
    const std::scoped_lock guard(QorRIRInterface::getStorlibGuard());
    const QorRIRInterface& interface = QorRIRInterface::getInstance();
    // With an interval of 5 and a refresh at second 100, a poll at 104 asks no controller and one
    // at 105 does. The time starts at 0, so the first poll need not wait.
    const bool due = std::time(nullptr) - m_lastRefreshTime >= interval && interface.hasLibrary();
    for (std::uint32_t i = 0; due && i < interface.controllerCount(); ++i) {
        StorEventCollection list(0, 8, 0);
        Adapter* const adapter = interface.getAdapter(i);
        // Lost events could have been of any kind, so only a whole refresh covers them.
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
