// Subscriptions, and the delivery of indications from the provider's own threads.
#include <mutex>

#include "CIM_Providers/adapter/CMPIAdapter.h"
#include "CIM_Providers/adapter/CMPIHelper.h"
#include "CIM_Providers/framework/FrameworkFacade.h"

namespace qor::cim::adap::cmpi {

using namespace fwf;

namespace {

std::mutex counting; // the number of subscriptions and the flag change together
std::mutex delivery; // from attach to detach: a context serves one thread

bool deliver(const CIMInstance& indication, const CMPIBroker* broker, const CMPIContext* context) {
    CMPIrc rc;
    try {
        const std::string nameSpace = indication.getPath().getNameSpace();
        CMPIInstance* const instance = CMPIHelper::FrameworkInstanceToCMPIInstance(indication, broker, nullptr);
        if (CMIsNullObject(instance)) throw CIMException();
        rc = CBDeliverIndication(broker, context, nameSpace.c_str(), instance).rc;
        CMRelease(instance); // here, as the detach ends it
    } catch (...) {
        WyxLogMsg(logError, "Failed to convert CMPI Instance to Framework Instance");
        return false;
    }
    if (rc != CMPI_RC_OK) WyxLogMsg(logError, "Failed to deliver indication");
    return rc == CMPI_RC_OK;
}

} // namespace

void CMPIAdapter::EnableIndications() {
    const WyxTraceScope trace("CMPIAdapter::EnableIndications");
    const std::scoped_lock lock(counting);
    ++m_numOfSubscriptions;
    FrameworkFacade::m_subscription = true;
    WyxLogMsg(logInfo, "CMPIAdapter::EnableIndications --> m_subscription = %d", 1);
}

void CMPIAdapter::DisableIndications() {
    const WyxTraceScope trace("CMPIAdapter::DisableIndications");
    const std::scoped_lock lock(counting);
    if (m_numOfSubscriptions > 0) --m_numOfSubscriptions;
    if (m_numOfSubscriptions == 0) FrameworkFacade::m_subscription = false;
}

void CMPIAdapter::ActivateFilter(const Request& request) {
    const WyxTraceScope trace("CMPIAdapter::ActivateFilter");
    setContext(request.context);
    setBroker(request.broker);
    const bool complete = request.broker && !CMIsNullObject(request.context);
    m_threadContext = complete ? CBPrepareAttachThread(request.broker, request.context) : nullptr;
}

void CMPIAdapter::DeActivateFilter() { const WyxTraceScope trace("CMPIAdapter::DeActivateFilter"); }

bool CMPIAdapter::DeliverIndication(const CIMInstance& indication) {
    const WyxTraceScope trace("CMPIAdapter::DeliverIndication()");
    CMPIAdapter* const adapter = getInstance();
    if (!adapter) {
        WyxLogMsg(logError, "Failed to get CMPIAdapter singleton instance");
        return false;
    }
    if (adapter->m_numOfSubscriptions == 0) {
        WyxLogMsg(logInfo, "No subscription to service indications");
        return true;
    }
    const std::scoped_lock lock(delivery);
    const CMPIBroker* const broker = adapter->m_broker;
    const CMPIContext* const context = adapter->m_threadContext;
    if (!broker || !adapter->m_context) {
        WyxLogMsg(logError, "NULL broker or context");
        return false;
    }
    if (!context) {
        WyxLogMsg(logInfo, "Could not deliver indication");
        WyxLogMsg(logInfo, "#***#Thread Context not equal to Original Context");
        return false;
    }
    if (CBAttachThread(broker, context).rc != CMPI_RC_OK) {
        WyxLogMsg(logError, "Failed to attach context to new thread");
        return false;
    }
    const bool delivered = deliver(indication, broker, context);
    // The detach ends the context; the next delivery gets a new one, unless a client has activated a filter meanwhile.
    const CMPIContext* present = context;
    adapter->m_threadContext.compare_exchange_strong(present, CBPrepareAttachThread(broker, context));
    CBDetachThread(broker, context);
    return delivered;
}

} // namespace qor::cim::adap::cmpi
