// The way of an indication from the provider to whoever sends it to clients.
#pragma once

#include <atomic>

#include "CIM_Providers/values/CIMTypes.h"

namespace qor::cim::fwf {

class EventDelivery {
public:
    using Deliver = bool (*)(const CIMInstance& indication);

    static bool registerForEvent(Deliver deliver); // null: false, and the earlier one stays
    static void deRegisterForEvent();
    static bool notify(const CIMInstance& indication); // true: delivered

    static inline std::atomic<bool> m_subscription = false; // set by the adapter while a client has subscribed

private:
    static inline std::atomic<Deliver> m_deliverIndication = nullptr;
};

} // namespace qor::cim::fwf
