// What clients are told of an event, and the buffer.
#include "CIM_Providers/events/Indications.h"

#include <utility>

#include "CIM_Providers/events/EventDelivery.h"
#include "CIM_Providers/monitor/NRMEvent.h"
#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "CIM_Providers/values/Names.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

CIMInstance eventIndication(const NRMEvent& event, const string& configuration, const string& smart) {
    string device;
    for (const std::uint32_t id : {event.address.getAdapterID(), event.address.getArrayID(), event.address.getLogicalDriveID(),
                                   event.address.getChannelID(), event.address.getDeviceID()})
        device += (device.empty() ? "" : "_") + std::to_string(id);
    rirCIMInstanceWrapper v;
    v.setPath({hostName().value_or(""), smiNameSpace, "QOR_EventIndication"});
    v.add<string>("eventTime", CommonFunctions::formatTimeStamp(event.timeStamp));
    v.add<std::uint32_t>("eventCode", event.code);
    v.add<std::uint32_t>("eventType", event.type);
    v.add<string>("eventDesc", event.description);
    v.add<string>("Source", event.source);
    v.add<string>("Component", event.component);
    v.add<string>("RecommendedAction", event.recommendedAction);
    v.add<string>("devIdentifier", device);
    v.add<string>("xmlConfig", configuration);
    v.add<string>("xmlSmartStats", smart);
    return v;
}

} // namespace

bool Indication::deliver() const {
    return EventDelivery::notify(eventIndication(*event, configuration ? *configuration : "", smart ? *smart : ""));
}

void IndicationBuffer::accumulateEvent(Indication indication) {
    constexpr std::size_t room = 49;
    const WyxTraceScope trace("QorRIRIfEventManager::accumulateEvent()");
    const std::scoped_lock lock(m_mutex);
    m_buffer.push_back(std::move(indication));
    if (m_buffer.size() > room) m_buffer.pop_front();
}

bool IndicationBuffer::isAccumulatedEventsReadyForDelivery() const {
    const std::scoped_lock lock(m_mutex);
    return !enableQorEventBuffer && !m_buffer.empty();
}

void IndicationBuffer::clear() {
    const std::scoped_lock lock(m_mutex);
    m_buffer.clear();
}

void IndicationBuffer::deliverAccumulatedEvents() {
    const WyxTraceScope trace("QorRIRIfEventManager::deliverAccumulatedEvents()");
    std::deque<Indication> taken;
    {
        const std::scoped_lock lock(m_mutex);
        taken.swap(m_buffer);
    }
    WyxLogMsg(logDebug, "About to deliver %d accumulated events", static_cast<int>(taken.size()));
    int number = 0;
    for (const Indication& indication : taken) {
        bool delivered = false;
        ++number;
        try {
            delivered = indication.deliver();
        } catch (...) { // the next one follows
        }
        if (!delivered)
            WyxLogMsg(logDebug, "Failed to deliver event# %d with EventCode: %ld from accumulated events to Agent", number,
                      long{indication.event->code});
    }
    WyxLogMsg(logDebug, "Completed delivery of all accumulated events to Agent");
}
