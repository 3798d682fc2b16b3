// The events that one controller reported in one cycle.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "storlib/util/Addr.h"
#include "storlib/util/StorTypes.h"

class Adapter;

struct RirEventNRM {
    std::uint32_t eventCode = 0, date = 0;
    Addr address;
    std::int32_t taskFunctionCode = kUnset; // the sub code, whatever kind of event
    std::int32_t subTypeCode = kUnset, eventGroupCode = kUnset, taskID = kUnset, taskState = RIR_TASK_INFO::none, tenthsOfAPercent = 0,
                 taskSpecific1 = 0, taskSpecific2 = 0, hbaConnectorID = 0, hbaOldConnectorMode = 0, hbaNewConnectorMode = 0, overheat = 0,
                 container = 0, startLBAlo = 0, startLBAhi = 0, sectorCount = 0, iteration = 0, status = kUnset, lbaStart = 0;
};

using RirEvents = std::vector<RirEventNRM>;

class RirEventCollection {
public:
    RirEventCollection() = default;
    // Throws SimpleXmlException for a malformed text.
    RirEventCollection(const char* xml, const Adapter* adapter);

    RirEvents& getAllEvents() { return m_events; }
    std::uint32_t getNumberOfEvents() const { return static_cast<std::uint32_t>(m_events.size()); }

    // ---- Nothing in the system calls these ----

    std::uint32_t getAdapterID() const { return m_adapterID; }
    const std::string& getSerialNum() const { return m_serialNum; }
    RirEventNRM getEvent(int i) const { return i >= 0 && i < static_cast<int>(m_events.size()) ? m_events[i] : RirEventNRM(); }
    std::vector<RirEventNRM*> getProgressEvents(); // those of background tasks
    // -1 when a is older, 1 when it is newer; else 0 when both say the same of one object, or -1.
    static int compareEvents(const RirEventNRM& a, const RirEventNRM& b);

private:
    RirEvents m_events;
    std::uint32_t m_adapterID = 0;
    std::string m_serialNum;
};
