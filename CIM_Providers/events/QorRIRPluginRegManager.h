// Who hears of changes of cached objects: controllers, devices, logical drives, enclosures, their elements and jobs.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"

namespace qor::cim::fwf {

// Hears about changes of cached objects of one type.
class EventObserver {
public:
    virtual void EventNotify(_eQORObjectType type, _eQOREventType event, const std::string& time, const Properties& keys,
                             const Properties& changed) = 0;

protected:
    ~EventObserver() = default;
};

} // namespace qor::cim::fwf

class RirIfPluginManagr {
public:
    using Properties = std::vector<qor::cim::fwf::CIMProperty>;
    using EventObserver = qor::cim::fwf::EventObserver;

    static RirIfPluginManagr& getInstance(); // never destroyed

    // The observer hears what comparisons of the cache find among the objects of this type, for as long as it lives.
    static void registerForNotification(_eQORObjectType type, std::weak_ptr<EventObserver> observer);
    void pushPluginVec(_eQORObjectType type, std::weak_ptr<EventObserver> observer);
    std::shared_ptr<EventObserver> peekPluginVec(_eQORObjectType type, std::size_t index) const; // among those that still live

    // Each calls the observers of its type, in the order in which they came, with the keys that name the object.
    void deliverAdapterEventToPlugins(_eQOREventType event, std::uint32_t controller, const Properties& changed) const;
    void deliverPdEventToPlugins(_eQOREventType event, const _pdiskIdf& disk, const Properties& changed) const;
    void deliverContainerEventToPlugins(_eQOREventType event, const _vdiskIdf& drive, const Properties& changed) const;
    void deliverEnclEventToPlugins(_eQOREventType event, const std::string& tag, const Properties& changed) const;
    void deliverSESElementEventToPlugins(_eQOREventType event, const std::string& device, const Properties& changed) const;
    void deliverJobProgressEventToPlugins(_eQOREventType event, const Properties& keys, const Properties& changed) const;

private:
    RirIfPluginManagr();
    void deliver(const char* name, _eQORObjectType type, _eQOREventType event, const Properties& keys, const Properties& changed) const;

    mutable std::mutex m_mutex;
    std::map<_eQORObjectType, std::vector<std::weak_ptr<EventObserver>>> m_observers; // of the six types alone
};
