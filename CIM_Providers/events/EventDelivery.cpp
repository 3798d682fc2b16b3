// Handing indications over.
#include "CIM_Providers/events/EventDelivery.h"

#include "CIM_Providers/os/WYXLog.h"

namespace qor::cim::fwf {

bool EventDelivery::registerForEvent(Deliver deliver) {
    const WyxTraceScope trace("FrameworkFacade registerForEvent()");
    if (!deliver) {
        WyxLogMsg(logError, "_deliverIndication is NULL.");
        return false;
    }
    m_deliverIndication = deliver;
    WyxLogMsg(logDebug, "CALLBACK REGISTRATION Successful.");
    return true;
}

void EventDelivery::deRegisterForEvent() {
    const WyxTraceScope trace("FrameworkFacade deRegisterForEvent()");
    m_deliverIndication = nullptr;
}

bool EventDelivery::notify(const CIMInstance& indication) {
    const WyxTraceScope trace("FrameworkFacade notify()");
    if (!m_subscription) {
        WyxLogMsg(logError, "*###* Unable to deliver indication since no client subscription present");
        return false;
    }
    const Deliver deliver = m_deliverIndication;
    if (!deliver) return false;
    const bool delivered = deliver(indication);
    if (delivered)
        WyxLogMsg(logInfo, "FrameworkFacade::notify -> Successfully Delivered Indication");
    else
        WyxLogMsg(logError, "FrameworkFacade::notify -> Failed To Deliver Indication");
    return delivered;
}

} // namespace qor::cim::fwf
