// The cache build.
#include "CIM_Providers/cache/QorRIRInterface.h"

#include <algorithm>
#include <utility>

#include "CIM_Providers/cache/ControllerView.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/SettingView.h"
#include "CIM_Providers/cache/Shown.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "CIM_Providers/os/WYXLog.h"
#include "RaidLib/Snapshots.h"
#include "RaidLib/StorLibPlugin.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/System.h"

using qor::cim::fwf::CIMInstance;

namespace {

void FSAIF_PutSignature() {
    WyxLogMsg(logFatal, "[OXUIF]BUILD_NUMBER         :   %d", 0);
    WyxLogMsg(logFatal, "[OXUIF]BUILD_TIME_STAMP     :   %s %s", __DATE__, __TIME__);
}

// Leaves the jobs, and the settings that clients generated.
void removeDevices(QorCacheManager& cache) {
    for (const int type : {0, 2, 1, 3, 4, 6, 7, 8, 9, 10, 11, 13, 5, 15}) cache.deleteObjectInstance(_eQORObjectType(type), {});
    std::vector<CIMInstance> none;
    for (const auto type : {QOR_PHYSICAL_DEVICE, QOR_CONTROLLER}) cache.swapObjectInstance(type, none); // there, though empty
}

} // namespace

QorRIRInterface::QorRIRInterface() {
    WyxLogInit("rirIf");
    const rirMethodTrace trace("QorRIRInterface");
}

QorRIRInterface& QorRIRInterface::getInstance() {
    // Only the reference is static, so no destructor runs at exit and late callers still find the
    // object. The language lets just one thread create it.
    static QorRIRInterface& interface = *new QorRIRInterface;
    return interface;
}

std::recursive_mutex& QorRIRInterface::getStorlibGuard() { return storlibGuard; }

void QorRIRInterface::attach(std::shared_ptr<StorLibPlugin> library) {
    // The guard is recursive, which initialize() relies on: it calls this method while it already
    // holds it.
    const std::scoped_lock guard(storlibGuard);
    m_storLib = std::move(library);
}

StorLibPlugin& QorRIRInterface::getStorLibPlugin() const {
    // The return code itself is thrown, so a handler for std::exception does not catch it.
    if (!m_storLib) throw FSAIF_NO_LIBRARY;
    return *m_storLib;
}

RaidObject* QorRIRInterface::getObject(const Addr& address) const {
    System* const system = getStorLibPlugin().getSystem();
    return system ? system->getObject(address) : nullptr;
}

// Null stands for two cases: nothing at this address, or an object there that is not an Adapter.
Adapter* QorRIRInterface::getAdapter(std::uint32_t controller) const { return dynamic_cast<Adapter*>(getObject(Addr(controller))); }

_FSAIF_Return QorRIRInterface::initialize(bool refresh, bool jobsOnly, bool newSnapshot) {
    const rirMethodTrace trace("initialize");
    const std::scoped_lock guard(storlibGuard);
    if (!refresh) attach(QORRaidEventMonitor::getInstance().getQorLib());
    if (!m_storLib) return FSAIF_NO_LIBRARY;
    // Without a new snapshot m_refreshDue keeps the answer of the last one.
    if (newSnapshot || !m_storLib->getSystem()) m_refreshDue = renewSnapshot(*m_storLib) != Renewal::settled;
    // A first build outranks jobsOnly: (false, true) builds everything, and only (true, true)
    // restricts the build to jobs.
    build(!refresh ? Build::first : jobsOnly ? Build::jobs : Build::devices);
    // By now the build is published, so clients already see a cache without controllers when this
    // error is returned, and notInitialized is left as it was.
    if (m_numControllers == 0) {
        WyxLogMsg(logError, "[OXUIF] No Controllers Found!");
        return FSAIF_NO_CONTROLLER;
    }
    // exchange() returns the old value, so the message is written only by the call that really
    // clears the flag.
    if (notInitialized.exchange(false)) WyxLogMsg(logDebug, "QorRIRInterface::initialize() - Setting the Not Initialized to FALSE");
    return FSAIF_SUCCESS;
}

_FSAIF_Return QorRIRInterface::refreshSmartProperties() {
    const rirMethodTrace trace("refreshSmartProperties");
    const std::scoped_lock guard(storlibGuard);
    if (!m_storLib) return FSAIF_NO_LIBRARY;
    for (std::uint32_t i = 0; i < m_storLib->getNumAdapters(); ++i) m_storLib->updateVantixDeviceProperties(Addr(i));
    build(Build::devices);
    return FSAIF_SUCCESS;
}

void QorRIRInterface::build(Build kind) {
    const bool jobsOnly = kind == Build::jobs;
    // This has to exist before getInstance(true) is called, since only on a building thread does
    // that return the repository that clients do not read. If something throws before publish(),
    // clients keep the previous build.
    CacheBuild build;
    QorCacheManager& cache = QorCacheManager::getInstance(true);
    FSAIF_PutSignature();
    // The build begins with the content that clients read now, so whatever is to be renewed must
    // be removed first; the cache refuses an instance whose keys are there already. Jobs go in
    // every kind of build, as their views are stored anew each time.
    if (kind == Build::first) {
        cache.flushCache();
    } else {
        if (!jobsOnly) removeDevices(cache);
        cache.deleteObjectInstance(QOR_JOB, {});
    }

    m_numControllers = m_storLib->getNumAdapters();
    for (std::uint32_t i = 0; i < m_numControllers; ++i) {
        View view;
        updateAdapterinfo(i, view, jobsOnly);
        // In a jobs-only build the controller's view from the previous build is still in place,
        // and the local one is dropped.
        if (!jobsOnly) cache.addObjInstance(QOR_CONTROLLER, view);
    }
    // This needs the new pools complete and the old ones still published, because it compares the
    // two. It therefore stands after the loop and before publish().
    if (!jobsOnly) dropSettingsOfLostPools();
    build.publish();
    if (!jobsOnly) Shown::getInstance().publish(m_storLib->getSystem());
}
