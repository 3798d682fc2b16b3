// Observers and comparisons.
#include "CIM_Providers/cache/QorRIRPluginRegManager.h"

#include <algorithm>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/CommonFunctions.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/os/Wyx.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

CIMProperty key(const char* name, const string& value, bool classKey) { return property<string>(name, value, true, classKey); }

string localTime() {
    char text[32] = "";
    WyxGetLocalTime(text, 1);
    return text;
}

// Finds the view in the other list whose keys equal all keys of this one; a view without keys
// would match the first entry. The pointer is valid only as long as `others` holds the view.
const CIMInstance* twin(const CIMInstance& view, const QorCacheManager::Instances& others) {
    const auto same = [&](const CIMProperty& key, const CIMInstance& other) {
        const CIMProperty* theirs = other.getKeyPropertyByName(key.name());
        return theirs && theirs->equals(key);
    };
    for (const auto& other : others)
        if (std::ranges::all_of(view.keys(), [&](const CIMProperty& key) { return same(key, *other); })) return other.get();
    return nullptr;
}

// What the newer view has anew or holds unequal.
Properties differences(const CIMInstance& then, const CIMInstance& now) {
    Properties changed;
    // The comparison goes one way, from the newer view to the older. With A=1, B=2 before and A=1,
    // C=3 now, the result is C alone; that B has gone is not reported.
    for (const CIMProperty& own : now.properties())
        if (const CIMProperty* theirs = then.getPropertyByName(own.name()); !theirs || !theirs->equals(own)) changed.push_back(own);
    return changed;
}

// Calls deliver(event, view, changed) for each view that appeared, changed or went.
template <class Deliver>
void compare(_eQORObjectType type, Deliver deliver) {
    // The result is meaningful after a build is published and before the next one starts, on a
    // thread that does not build: then the first list is the new state and the second the one it
    // replaced. Both are copies that share ownership of the views, so these stay valid during
    // delivery even if the cache moves on.
    const auto now = QorCacheManager::getInstance(true).instances(type), then = QorCacheManager::getInstance(false).instances(type);
    for (const auto& view : now) {
        const CIMInstance* before = twin(*view, then);
        // A view that is new passes on all its properties, a known one just the differences. An
        // empty list means that nothing changed, and the next line then sends no event.
        const Properties changed = before ? differences(*before, *view) : view->properties();
        if (!changed.empty()) deliver(before ? QOR_MODIFIED : QOR_CREATED, *view, changed);
    }
    // Deletions follow after all creations and changes. Their property list is empty, so a
    // receiver that needs the last state must take it from the view, as compareLrcObjects() does.
    for (const auto& view : then)
        if (!twin(*view, now)) deliver(QOR_DELETED, *view, Properties());
}

string textOf(const CIMInstance& view, const char* name) {
    const CIMProperty* found = view.getPropertyByName(name);
    return found ? found->text() : "";
}

const RirIfPluginManagr& observers() { return RirIfPluginManagr::getInstance(); }

} // namespace

RirIfPluginManagr& RirIfPluginManagr::getInstance() {
    static RirIfPluginManagr& manager = *new RirIfPluginManagr;
    return manager;
}

void RirIfPluginManagr::pushPluginVec(_eQORObjectType type, EventObserver* observer) {
    constexpr _eQORObjectType told[] = {QOR_PHYSICAL_DEVICE, QOR_STORAGE_POOL, QOR_CONTROLLER, QOR_ENCLOSURE, QOR_SES_ELEMENT, QOR_JOB};
    WyxLogMsg(5, "Push Plugin registration of type:%d", static_cast<int>(type));
    // Only the listed types have a deliver method below, so a registration for another type is
    // logged and dropped.
    if (std::ranges::find(told, type) == std::end(told))
        return void(WyxLogMsg(2, "Non Supported type of plugin reg received:%d", static_cast<int>(type)));
    const std::scoped_lock lock(m_mutex);
    // Observers are told in the order of registration, and one that is pushed twice is told twice.
    // Only the pointer is kept, so the observer must outlive the deliveries.
    m_observers[type].push_back(observer);
}

// Null past the end, or for a type without observers, is what ends the loop in deliver().
EventObserver* RirIfPluginManagr::peekPluginVec(_eQORObjectType type, std::size_t index) const {
    const std::scoped_lock lock(m_mutex);
    const auto found = m_observers.find(type);
    return found != m_observers.end() && index < found->second.size() ? found->second[index] : nullptr;
}

void RirIfPluginManagr::deliver(const char* name, _eQORObjectType type, _eQOREventType event, const Properties& keys,
                                const Properties& changed) const {
    const WyxTraceScope trace(name);
    // Each step takes the lock only for the lookup, so EventNotify() runs without it and may
    // itself register observers. One that is added for the same type meanwhile still gets this
    // event.
    for (std::size_t i = 0; EventObserver* observer = peekPluginVec(type, i); ++i)
        observer->EventNotify(type, event, localTime(), keys, changed);
}

void RirIfPluginManagr::deliverAdapterEventToPlugins(_eQOREventType event, std::uint32_t controller, const Properties& changed) const {
    // __func__ is evaluated here, so the trace shows the name of the specific method and not
    // "deliver".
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
    // The name of the enclosing system is not passed in; it is put together from two parts of the
    // device id, so it depends on the order of the parts between the underscores.
    const string system = CommonFunctions::getStringAtPosition(device, 1, '_') + "_" + CommonFunctions::getStringAtPosition(device, 3, '_');
    deliver(__func__, QOR_SES_ELEMENT, event,
            {key("DeviceID", device, true), key("CreationClassName", "QOR_SESElement", true),
             key("SystemCreationClassName", "QOR_EnclosureChasis", true), key("SystemName", system, true)},
            changed);
}

void RirIfPluginManagr::deliverJobProgressEventToPlugins(_eQOREventType event, const Properties& keys, const Properties& changed) const {
    deliver(__func__, QOR_JOB, event, keys, changed);
}

void comparePdisks() {
    compare(QOR_PHYSICAL_DEVICE, [](auto event, const CIMInstance& view, const Properties& changed) {
        // An id that does not parse does not suppress the event; it goes out with a
        // default-constructed id. The comparison of logical drives does the same.
        observers().deliverPdEventToPlugins(event, _pdiskIdf::parse(textOf(view, "DDDeviceID")).value_or(_pdiskIdf()), changed);
    });
}

void compareVdisks() {
    compare(QOR_STORAGE_POOL, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverContainerEventToPlugins(event, _vdiskIdf::parse(textOf(view, "SPInstanceID")).value_or(_vdiskIdf()), changed);
    });
}

void compareAdapters() {
    compare(QOR_CONTROLLER, [](auto event, const CIMInstance& view, const Properties& changed) {
        // The controller's number is recovered from its name, since the view is all that compare()
        // passes on; 0 is used if the name does not parse.
        observers().deliverAdapterEventToPlugins(event, parseController(textOf(view, "CSName")).value_or(0), changed);
    });
}

void compareEnclosureObjects() {
    compare(QOR_ENCLOSURE, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverEnclEventToPlugins(event, textOf(view, "Tag"), changed);
    });
}

void compareSESObjects() {
    compare(QOR_SES_ELEMENT, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverSESElementEventToPlugins(event, textOf(view, "DeviceID"), changed);
    });
}

void compareLrcObjects() {
    const rirMethodTrace trace("compareLrcObjects");
    // `plugin` is kept for the whole comparison because jobClass points into it. If the class is
    // not there or is no EventObserver, jobClass is null and only the registered observers are
    // told.
    const auto plugin = PluginsManager::getInstance().getPlugin("QOR_ConcreteJob");
    auto* const jobClass = dynamic_cast<EventObserver*>(plugin.get());
    compare(QOR_JOB, [&](_eQOREventType event, const CIMInstance& job, const Properties& all) {
        // compare() passes no properties for a deleted view, so a job that has gone is reported
        // with all that it last held.
        Properties changed = event == QOR_DELETED ? job.properties() : all;
        // For a running job only progress counts. If PercentComplete and another property changed,
        // the event carries PercentComplete alone; if only the other one changed, the list becomes
        // empty and no event is sent.
        if (event == QOR_MODIFIED) std::erase_if(changed, [](const CIMProperty& p) { return p.name() != "PercentComplete"; });
        if (changed.empty()) return;
        // The job class is called directly, ahead of the registered observers, and gets the same
        // keys and properties.
        if (jobClass) jobClass->EventNotify(QOR_JOB, event, localTime(), job.keys(), changed);
        observers().deliverJobProgressEventToPlugins(event, job.keys(), changed);
    });
}
