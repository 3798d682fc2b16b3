// The provider's one object in front of the storage library: the library itself, and the cache build from its snapshots.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "CIM_Providers/values/Names.h"

class Adapter;
class Addr;
class RaidObject;
class StorLibPlugin;

class QorRIRInterface {
public:
    static QorRIRInterface& getInstance(); // never destroyed

    // Builds the instance cache. A first build takes the library from the monitor and renews everything; a refresh keeps the settings
    // that clients generated, with jobsOnly all but the jobs. 0: there are controllers; 9: there are none; 21: there is no library.
    _FSAIF_Return initialize(bool refresh = false, bool jobsOnly = false, bool newSnapshot = false);
    bool isRefreshDue() const { return m_refreshDue; } // the last new snapshot left something open and should be taken again soon

    // The library that everything here uses; null: none. The first build attaches the monitor's.
    void attach(std::shared_ptr<StorLibPlugin> library);
    bool hasLibrary() const { return m_storLib != nullptr; }
    // Under the storage library's guard, as are the lookups in its snapshot. They throw FSAIF_NO_LIBRARY when there is none.
    StorLibPlugin& getStorLibPlugin() const;
    RaidObject* getObject(const Addr& address) const; // null: there is no such object
    Adapter* getAdapter(std::uint32_t controller) const;

    std::uint32_t controllerCount() const { return m_numControllers; }

    // Until the first build that found a controller. The events of that time wait.
    static inline std::atomic<bool> notInitialized = true;

    // ---- Nothing in the system calls these ----

    static std::recursive_mutex& getStorlibGuard(); // storlibGuard
    _FSAIF_Return refreshSmartProperties();         // like a refresh, with newly read device properties

private:
    // Each renews what those before it do; only the first build drops the settings that clients generated.
    enum class Build { jobs, devices, first };

    QorRIRInterface();
    void build(Build kind);

    std::shared_ptr<StorLibPlugin> m_storLib; // guarded by the storage library's guard
    std::atomic<std::uint32_t> m_numControllers = 0;
    std::atomic<bool> m_refreshDue = false;
};
