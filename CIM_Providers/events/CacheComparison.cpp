// Comparisons of the two repositories.
#include "CIM_Providers/events/CacheComparison.h"

#include <algorithm>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/events/QorRIRPluginRegManager.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

QorCacheManager& newCache() { return QorCacheManager::getInstance(true); }
QorCacheManager& oldCache() { return QorCacheManager::getInstance(false); }
const RirIfPluginManagr& observers() { return RirIfPluginManagr::getInstance(); }

Properties keysOf(const _pdiskIdf& disk) { return {property<string>("DDDeviceID", disk.text(), true)}; }
Properties keysOf(const _vdiskIdf& drive) { return {property<string>("SPInstanceID", drive.text(), true)}; }

string textOf(const CIMInstance& view, const char* name) {
    const CIMProperty* found = view.getPropertyByName(name);
    return found ? found->text() : "";
}

std::shared_ptr<const CIMInstance> find(const QorCacheManager::Instances& views, const Properties& keys) {
    const auto found = std::ranges::find_if(views, [&](const auto& view) {
        return std::ranges::all_of(keys, [&](const CIMProperty& key) {
            const CIMProperty* own = view->getKeyPropertyByName(key.name());
            return own && own->equals(key);
        });
    });
    return found == views.end() ? nullptr : *found;
}

// What the newer view has anew or holds unequal; everything when there was none before.
Properties differences(const CIMInstance* before, const CIMInstance& now) {
    Properties changed;
    for (const CIMProperty& own : now.properties())
        if (const CIMProperty* theirs = before ? before->getPropertyByName(own.name()) : nullptr; !theirs || !theirs->equals(own))
            changed.push_back(own);
    return changed;
}

// Calls deliver(event, view, changed) for each view that appeared, changed or went.
template <class Deliver>
void compare(_eQORObjectType type, Deliver deliver) {
    const auto now = newCache().instances(type), then = oldCache().instances(type);
    for (const auto& view : now) {
        const auto before = find(then, view->keys());
        const Properties changed = differences(before.get(), *view);
        if (!changed.empty()) deliver(before ? QOR_MODIFIED : QOR_CREATED, *view, changed);
    }
    for (const auto& view : then)
        if (!find(now, view->keys())) deliver(QOR_DELETED, *view, Properties());
}

Properties changedProperties(_eQORObjectType type, const Properties& keys) {
    const auto now = find(newCache().instances(type), keys);
    return now ? differences(find(oldCache().instances(type), keys).get(), *now) : Properties();
}

bool updateOldCache(_eQORObjectType type, const Properties& keys, OldCacheUpdate update) {
    const auto failed = [](const char* text) {
        WyxLogMsg(logError, "%s", text);
        return false;
    };
    const bool physical = type == QOR_PHYSICAL_DEVICE;
    if (update != OldCacheUpdate::add && oldCache().deleteObjectInstance(type, keys) != 0)
        return failed(physical ? "Failed to delete pdisk instance" : "Failed to delete disk instance");
    if (update == OldCacheUpdate::remove) return true;
    const auto now = find(newCache().instances(type), keys);
    if (!now) return failed(physical ? "Failed to get new pdisk instance" : "Failed to get disk instance");
    return oldCache().addObjInstance(type, *now) == 0 || failed("Failed to add disk instance");
}

} // namespace

// A job has changed when it has got further; of one that went, all that was known is told.
void compareLrcObjects() {
    const rirMethodTrace trace("compareLrcObjects");
    compare(QOR_JOB, [](_eQOREventType event, const CIMInstance& job, const Properties& all) {
        Properties changed = event == QOR_DELETED ? job.properties() : all;
        if (event == QOR_MODIFIED) std::erase_if(changed, [](const CIMProperty& p) { return p.name() != "PercentComplete"; });
        if (!changed.empty()) observers().deliverJobProgressEventToPlugins(event, job.keys(), changed);
    });
}

void comparePdisks() {
    compare(QOR_PHYSICAL_DEVICE, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverPdEventToPlugins(event, _pdiskIdf::parse(textOf(view, "DDDeviceID")).value_or(_pdiskIdf()), changed);
    });
    WyxTrace(debug_smis_log(__func__, "EXIT-SMIS::"));
}

void compareVdisks() {
    compare(QOR_STORAGE_POOL, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverContainerEventToPlugins(event, _vdiskIdf::parse(textOf(view, "SPInstanceID")).value_or(_vdiskIdf()), changed);
    });
    WyxTrace(debug_smis_log(__func__, "EXIT-SMIS::"));
}

void compareAdapters() {
    const WyxTraceScope trace(__func__, "ENTER-SMIS::", "EXIT-SMIS::");
    compare(QOR_CONTROLLER, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverAdapterEventToPlugins(event, parseController(textOf(view, "CSName")).value_or(0), changed);
    });
}

void compareEnclosureObjects() {
    compare(QOR_ENCLOSURE, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverEnclEventToPlugins(event, textOf(view, "Tag"), changed);
    });
    WyxTrace(debug_smis_log(__func__, "EXIT-SMIS::"));
}

void compareSESObjects() {
    compare(QOR_SES_ELEMENT, [](auto event, const CIMInstance& view, const Properties& changed) {
        observers().deliverSESElementEventToPlugins(event, textOf(view, "DeviceID"), changed);
    });
    WyxTrace(debug_smis_log(__func__, "EXIT-SMIS::"));
}

Properties findPDChangedProps(const _pdiskIdf& disk) { return changedProperties(QOR_PHYSICAL_DEVICE, keysOf(disk)); }

Properties findContainerChangedProps(const _vdiskIdf& drive) { return changedProperties(QOR_STORAGE_POOL, keysOf(drive)); }

bool updatePDOldCache(const _pdiskIdf& disk, OldCacheUpdate update) {
    const WyxTraceScope trace(__func__, "ENTER-SMIS::", "EXIT-SMIS::");
    return updateOldCache(QOR_PHYSICAL_DEVICE, keysOf(disk), update);
}

bool updateContainerOldCache(const _vdiskIdf& drive, OldCacheUpdate update) {
    const WyxTraceScope trace(__func__, "ENTER-SMIS::", "EXIT-SMIS::");
    return updateOldCache(QOR_STORAGE_POOL, keysOf(drive), update);
}
