// The threads that turn events of the monitor into indications and refreshes of the instance cache.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <ctime>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "CIM_Providers/events/Indications.h"
#include "CIM_Providers/os/WYXSync.h"

// A request for a refresh of the instance cache.
struct uPollEvent {
    static constexpr std::uint32_t whole = 0x10, jobs = 0x01;

    std::uint32_t flags = 0;
    std::int32_t adapterId = 0;
    bool hasSnapshot = false; // the library's snapshot is newer than the change; otherwise a whole refresh takes a new one
};

class RirIfEventManager {
public:
    static RirIfEventManager& getInstance(); // never destroyed

    // Each starts its thread, once. False: no thread.
    bool initEventListener();
    bool initEventProcessThread();
    // Each tells its thread to end and waits for it.
    bool terminateEventListener();
    bool terminateEventProcessThread();
    bool terminateSmartPropertiesProcessThread();
    void requestStop(); // of all threads; waits for none

    // Held while a method runs and while a refresh is asked for; taken before the storage library's guard.
    std::recursive_mutex eventProcessorMutex;

    // Hands a request to the event-processing thread, after the callback has seen it. False: there is no callback.
    bool invokeCallBack(const uPollEvent& event);
    void setCallBack(std::function<void(const uPollEvent&)> callback);
    void pushEvent(const uPollEvent& event);

    // Refreshes the cache: all of it, or the jobs alone. False: there is no controller or no library.
    // One that throws leaves the cache as it was and is tried again.
    bool eventUpdateCache(bool jobsOnly, bool newSnapshot = false);
    void tryAgain(std::uint32_t flags); // a refresh that failed: it goes along with the next request, or alone after a pause

    IndicationBuffer indications;

    // ---- Nothing in the system calls these ----

    bool initSmartPropertiesProcessThread();
    void resetCallBack();
    bool isCallBackValid() const;
    int popEvent(uPollEvent& event); // -1: there is none

    // Asks the controllers themselves for their events, which the monitor then does not see: for a provider without a monitor.
    int pollForEvent();                                     // runs until the threads shall end; 0
    bool forceCacheUpdate(uPollEvent& event, int interval); // sets the flags that their events call for; false: none

private:
    RirIfEventManager();
    using Body = void (RirIfEventManager::*)();
    template <Body body>
    bool start(WyxThreadHandle& thread, const char* failure);
    static bool join(WyxThreadHandle& thread);
    bool pause(int seconds); // false: the threads shall end

    void listen();
    void takeBatch();
    void processEvents();
    std::optional<uPollEvent> waitForWork(); // all requests as one; nothing when the threads shall end
    void rirProcessEvent(const uPollEvent& event);
    void refreshSmart();

    WyxThreadHandle m_listenerThread = nullptr, m_processThread = nullptr, m_smartThread = nullptr;

    mutable std::mutex m_callbackMutex;
    std::function<void(const uPollEvent&)> m_callback;

    std::mutex m_refreshMutex; // from a build of the cache to the end of its comparison with the one before

    std::mutex m_queueMutex; // of the next four
    std::condition_variable m_queueChanged;
    std::deque<uPollEvent> m_queue;
    std::uint32_t m_undone = 0; // flags of the refreshes that failed
    bool m_stop = false;        // every thread but the listener ends
    std::atomic<std::time_t> m_lastRefreshTime = 0;
};
