// The bounded queue between the monitor, which adds events, and the listener, which takes them; it also writes the event log.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "CIM_Providers/monitor/NRMEvent.h"

// Groups of debug lines; the mask tells which of them are written.
enum NRMDebugGroup : std::uint32_t {
    debugBanner = 0xf0,
    debugControllerEvents = 0xf00,
    debugTrace = 0xf000,
    debugEvents = 0xf0000,
    debugError = 0xf00000,
    debugAlways = 0xffffffff
};
inline std::atomic<std::uint32_t> NRMDebugFlag = 0;

using LogFile = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
LogFile openLog(const std::string& path); // for appending; null when that fails

class NRMEventCollection {
public:
    // At least 200 events; a level outside 5 to 7 counts as 5. Without a path there is no log.
    NRMEventCollection(const std::string& logPath, int size, EnumEventType level);

    void addEvent(NRMEvent event); // one above the level goes into the log only; a full queue loses its oldest tenth
    int getNumberOfEvents() const;
    std::vector<NRMEvent> getEvents(int n); // the oldest first
    void setMaxSize(int n);                 // ignores 200 and less

    // ---- Nothing in the system calls these ----

    void addEvent(const char* text);
    std::vector<NRMEvent> getAllEvents();
    void flushEvents(int n); // 0, or more than there are: all
    bool setEventTypeLevel(EnumEventType level);
    EnumEventType getEventTypeLevel() const { return m_level; }

private:
    void printEvent(const NRMEvent& event) const;
    void discard(int n);

    mutable std::mutex m_lock;
    std::deque<NRMEvent> m_events;
    int m_maxSize;
    EnumEventType m_level;
    LogFile m_log;
};
