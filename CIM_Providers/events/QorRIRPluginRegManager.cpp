// The observers, and the keys by which they hear of an object.
#include "CIM_Providers/events/QorRIRPluginRegManager.h"

#include <utility>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/values/CommonFunctions.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

// Keeps weak references to observers, grouped by object type, and tells them about changes of
// cached objects. Registration goes through pushPluginVec, and each public deliver method supplies
// the keys of its object and passes them to the private deliver. That one fetches the observers
// one at a time through peekPluginVec and calls them outside the lock. The mutex therefore covers
// the lists but not the work of an observer.
CIMProperty key(const char* name, const string& value, bool classKey) { return property<string>(name, value, true, classKey); }

string localTime() {
    // Starts as an empty string, so the result is valid even if nothing is written to it.
    char text[32] = "";
    WyxGetLocalTime(text, 1);
    return text;
}

} // namespace

RirIfPluginManagr::RirIfPluginManagr() {
    // The entries made here are also the list of supported types: registration and lookup refuse a
    // type that has none.
    for (const auto type : {QOR_PHYSICAL_DEVICE, QOR_STORAGE_POOL, QOR_CONTROLLER, QOR_ENCLOSURE, QOR_SES_ELEMENT, QOR_JOB})
        m_observers[type] = {};
}

RirIfPluginManagr& RirIfPluginManagr::getInstance() {
    static RirIfPluginManagr& manager = *new RirIfPluginManagr;
    return manager;
}

void RirIfPluginManagr::registerForNotification(_eQORObjectType type, std::weak_ptr<EventObserver> observer) {
    WyxLogMsg(logInfo, "Plugin registration of type:%d", static_cast<int>(type));
    getInstance().pushPluginVec(type, std::move(observer));
}

void RirIfPluginManagr::pushPluginVec(_eQORObjectType type, std::weak_ptr<EventObserver> observer) {
    WyxLogMsg(logInfo, "Push Plugin registration of type:%d", static_cast<int>(type));
    const std::scoped_lock lock(m_mutex);
    // Checked before the map is indexed, because operator[] would add the missing type.
    if (!m_observers.contains(type))
        return void(WyxLogMsg(logError, "Non Supported type of plugin reg received:%d", static_cast<int>(type)));
    // Dead observers are removed only here; until the next registration of this type, lookups step
    // over them.
    std::erase_if(m_observers[type], [](const auto& known) { return known.expired(); });
    m_observers[type].push_back(std::move(observer));
}

std::shared_ptr<EventObserver> RirIfPluginManagr::peekPluginVec(_eQORObjectType type, std::size_t index) const {
    const std::scoped_lock lock(m_mutex);
    const auto found = m_observers.find(type);
    if (found == m_observers.end()) {
        WyxLogMsg(logError, "Non Supported type of plugin:%d", static_cast<int>(type));
        return nullptr;
    }
    // The index counts living observers only. With A, a dead one and C in the list, index 1 passes
    // A, skips the dead one without counting it and returns C. The returned pointer keeps the
    // observer alive after the lock is gone.
    for (const auto& known : found->second)
        if (auto observer = known.lock(); observer && index-- == 0) return observer;
    return nullptr;
}

void RirIfPluginManagr::deliver(const char* name, _eQORObjectType type, _eQOREventType event, const Properties& keys,
                                const Properties& changed) const {
    const WyxTraceScope trace(name, "ENTER-SMIS::", "EXIT-SMIS::");
    // Ends at the first null, which also covers a type without observers. As no lock is held
    // during the call, an observer may itself register another one.
    for (std::size_t i = 0; const auto observer = peekPluginVec(type, i); ++i)
        observer->EventNotify(type, event, localTime(), keys, changed);
}

void RirIfPluginManagr::deliverAdapterEventToPlugins(_eQOREventType event, std::uint32_t controller, const Properties& changed) const {
    deliver(__func__, QOR_CONTROLLER, event, {key("CSName", controllerName(controller), false)}, changed);
}

void RirIfPluginManagr::deliverPdEventToPlugins(_eQOREventType event, const _pdiskIdf& disk, const Properties& changed) const {
    deliver(__func__, QOR_PHYSICAL_DEVICE, event, {key("DDDeviceID", disk.text(), true)}, changed);
}

void RirIfPluginManagr::deliverContainerEventToPlugins(_eQOREventType event, const _vdiskIdf& drive, const Properties& changed) const {
    deliver(__func__, QOR_STORAGE_POOL, event, {key("SPInstanceID", drive.text(), false)}, changed);
}

void RirIfPluginManagr::deliverEnclEventToPlugins(_eQOREventType event, const string& tag, const Properties& changed) const {
    deliver(__func__, QOR_ENCLOSURE, event, {key("Tag", tag, true), key("CreationClassName", "QOR_Enclosure", true)}, changed);
}

void RirIfPluginManagr::deliverSESElementEventToPlugins(_eQOREventType event, const string& device, const Properties& changed) const {
    // The system's name is made of the fields at positions 1 and 3 of the device's name, joined by
    // an underscore, so a change to the layout of device names changes this key too.
    const string system = CommonFunctions::getStringAtPosition(device, 1, '_') + "_" + CommonFunctions::getStringAtPosition(device, 3, '_');
    deliver(__func__, QOR_SES_ELEMENT, event,
            {key("DeviceID", device, true), key("CreationClassName", "QOR_SESElement", true),
             key("SystemCreationClassName", "QOR_EnclosureChasis", true), key("SystemName", system, true)},
            changed);
}

void RirIfPluginManagr::deliverJobProgressEventToPlugins(_eQOREventType event, const Properties& keys, const Properties& changed) const {
    // A job's keys come ready from the caller and are passed on as they are.
    deliver(__func__, QOR_JOB, event, keys, changed);
}
