// The monitor's events as indications, and those that are kept for clients that come late.
#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

struct NRMEvent;

// An event and the two texts of its batch.
struct Indication {
    std::shared_ptr<const NRMEvent> event;
    std::shared_ptr<const std::string> configuration, smart;

    bool deliver() const; // false: there is nobody to take it
};

class IndicationBuffer {
public:
    void accumulateEvent(Indication indication); // at most 49 are kept
    bool isAccumulatedEventsReadyForDelivery() const;
    void deliverAccumulatedEvents();
    void clear();

    // While set, indications are kept and sent once more when it is cleared: by the first client that lists jobs, for good.
    static inline std::atomic<bool> enableQorEventBuffer = true;

private:
    mutable std::mutex m_mutex;
    std::deque<Indication> m_buffer;
};
