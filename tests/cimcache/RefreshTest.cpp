// The threads behind the provider: changes and events reach clients, and shutdown waits for whoever uses the library.
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "CIM_Providers/adapter/Provider.h"
#include "CIM_Providers/cache/SettingView.h"
#include "CIM_Providers/events/CacheComparison.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/events/QorRIRPluginRegManager.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/framework/Routines.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "tests/cimcache/LiveCache.h"

using namespace qor::cim::fwf;
using qor::cim::adap::cmpi::Provider;
using namespace std::chrono_literals;

namespace {

// Tries the condition at once and then every 50 ms, up to 400 times, so a failing wait ends after
// roughly 20 seconds and a fulfilled one returns without further delay. The condition runs on the
// calling thread while the provider's threads work, so whatever it shares with them needs its own
// lock, as in deliveredCount().
bool soon(const std::function<bool()>& condition) {
    for (int i = 0; i < 400; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(50ms);
    }
    return false;
}

// The index is a position in the cached list, not an identifier. An index beyond the list gives an
// empty text, so the function can be polled through soon() while pools are still to come.
std::string poolName(std::size_t i) {
    const auto pools = QorCacheManager::getInstance(true).instances(QOR_STORAGE_POOL);
    return i < pools.size() ? pools[i]->getPropertyByName("SPElementName")->text() : "";
}

// Guards the list below: the provider's threads may append to it while a test counts or reads.
std::mutex deliveredMutex;
std::vector<CIMInstance> delivered;

std::size_t deliveredCount() {
    const std::scoped_lock lock(deliveredMutex);
    return delivered.size();
}

// Tests that call Provider::close() and go on listening call it again before they start the
// provider anew. The indication is copied into the list, so it can be read after the callback has
// returned.
void listen() {
    FrameworkFacade::getInstance().registerForEvent([](const CIMInstance& indication) {
        const std::scoped_lock lock(deliveredMutex);
        delivered.push_back(indication);
        return true;
    });
}

// Runs the real threads against a simulated host. Results arrive later on other threads, so tests
// wait with soon() instead of checking right after the cause. The provider's objects are
// singletons with static switches, which is why construction and destruction have to leave a known
// state for the next test.
class RefreshTest : public SimulatedHost {
protected:
    // The message catalogue is put into the simulated root before start(), and the listener is
    // registered before the threads run, so that both are in place for the first event.
    RefreshTest() : SimulatedHost("modern", false) {
        const std::string catalogue = "/usr/lib/cim/velmora/RaidNLS.properties";
        std::filesystem::copy_file(SOURCE_DIR "/CIM_Providers/monitor/RaidNLS.properties", folder + catalogue);
        delivered.clear();
        listen();
        start();
    }
    // Threads are stopped first, then the static switches go back to the values with which the
    // next test begins. The other way round, a thread still at work would see them change under
    // it.
    ~RefreshTest() override {
        Provider::close();
        FrameworkFacade::m_subscription = false;
        IndicationBuffer::enableQorEventBuffer = true;
    }

    // Also used in the middle of a test, after Provider::close(), to show that one process can
    // start the provider twice. Asking for the processing thread a second time has to succeed as
    // well.
    void start() {
        QORRaidEventMonitor::getInstance().start();
        EXPECT_TRUE(events.initEventListener());
        EXPECT_TRUE(events.initEventProcessThread());
        EXPECT_TRUE(events.initEventProcessThread()); // once
        EXPECT_EQ(interface.initialize(), FSAIF_SUCCESS);
    }

    // Goes the way of a client's request: the key picks pool 0_1, the second list holds the new
    // value. Success says nothing yet about the cache, so callers wait until poolName(1) shows the
    // name.
    _FSAIF_Return rename(const std::string& name) {
        return Routines::modifyInstance(QOR_STORAGE_POOL, {qor::cim::fwf::property<std::string>("SPInstanceID", "0_1", true)},
                                        {qor::cim::fwf::property<std::string>("SPElementName", name)});
    }

    QorRIRInterface& interface = QorRIRInterface::getInstance();
    RirIfEventManager& events = RirIfEventManager::getInstance();
};

TEST_F(RefreshTest, AnEventIsToldAndKeptAndRefreshesTheCache) {
    FrameworkFacade::m_subscription = true;
    QORRaidEventMonitor::getInstance().getMonitor()->poll(RirRaidMonitor::COMPARE_CONFIG); // from here on it hears events
    does({"fail", "10"});
    ASSERT_TRUE(soon([] { return deliveredCount() > 0; }));
    EXPECT_TRUE(soon([] {
        const auto volumes = QorCacheManager::getInstance(true).instances(QOR_STORAGE_VOLUME);
        // Drive 10 is a member of logical drive 1, hence index 1. The size is compared first, so a
        // list that is still short is never indexed.
        return volumes.size() == 3 && volumes[1]->getPropertyByName("SVHealthState")->first<std::uint16_t>() == 10;
    }));
    // Declared outside the block because the later comparison needs it. The block itself ends the
    // lock: deliveredCount() takes the same mutex, which is not recursive, so holding it any
    // longer would block the wait below forever.
    std::size_t first = 0;
    {
        const std::scoped_lock lock(deliveredMutex);
        const CIMInstance& indication = delivered[0];
        first = delivered.size();
        EXPECT_EQ(indication.getPath().getNameSpace() + ":" + indication.getClassName(), "root/wyx/qor/smi_15:QOR_EventIndication");
        EXPECT_TRUE(indication.getPropertyByName("devIdentifier")->text().starts_with("0_2147483647_"));
        EXPECT_NE(indication.getPropertyByName("xmlConfig")->text().find("<Controller"), std::string::npos);
        EXPECT_NE(indication.getPropertyByName("xmlSmartStats")->text().find("SmartStats"), std::string::npos);
    }
    IndicationBuffer::enableQorEventBuffer = false; // a client has asked for jobs: it hears of everything once more
    // Everything told so far has to come again: with 3 indications at first, at least 6 are
    // expected. "At least", because new events may be added meanwhile.
    EXPECT_TRUE(soon([&] { return deliveredCount() >= 2 * first; }));
    EXPECT_FALSE(events.indications.isAccumulatedEventsReadyForDelivery());
}

TEST_F(RefreshTest, WhatNoEventTellsIsSeenWithTheNextSnapshot) {
    FrameworkFacade::m_subscription = true;
    const auto monitor = QORRaidEventMonitor::getInstance().getMonitor();
    // What the start tells is taken, perhaps before anybody listened; its refresh is done with that of this change.
    ASSERT_TRUE(soon([&] { return deliveredCount() > 0 || monitor->getNumberOfEvents() == 0; }));
    ASSERT_EQ(rename("FIRST"), FSAIF_SUCCESS);
    // Waiting for the name makes sure that the refresh caused by the rename has reached the cache.
    // What is seen later must then come from another one.
    ASSERT_TRUE(soon([] { return poolName(1) == "FIRST"; }));
    monitor->poll(RirRaidMonitor::COMPARE_CONFIG);
    monitor->getEvents(1000);
    // Written straight into the simulated controller, so neither the library nor the provider is
    // told. Only reading the controller again can bring the number into the cache.
    uvosim::controller().runningBuild = 25007; // after an update and a reset by another program
    monitor->forceCacheUpdate();
    monitor->poll(RirRaidMonitor::COMPARE_CONFIG);
    // The build number is an array, and its second element is the one compared. Text and number
    // are taken from a fresh instances() call on each try, since a refresh may replace the views
    // between two tries.
    EXPECT_TRUE(soon([] {
        const auto controllers = QorCacheManager::getInstance(true).instances(QOR_CONTROLLER);
        return controllers.size() == 1 && controllers[0]->getPropertyByName("SIBuildNumber")->getUint16Value().values.at(1) == 25007;
    }));
}

// A drive fails while the provider is closed. The stored configuration is what the next start can
// compare with, so it has to be written before Provider::close(), and the failure has to come
// after it.
TEST_F(RefreshTest, WhatHappenedBeforeTheStartIsTold) {
    FrameworkFacade::m_subscription = true;
    QORRaidEventMonitor::getInstance().getMonitor()->getCurrentEvents(); // the configuration is stored
    Provider::close();
    listen();
    does({"fail", "10"});
    // The list is not emptied here, so both later checks are relative to this count.
    const std::size_t before = deliveredCount();
    QORRaidEventMonitor::getInstance().start();
    ASSERT_TRUE(events.initEventListener());
    // That nothing arrives cannot be polled for, so a fixed time has to pass. Monitor and listener
    // run already, yet nothing may be delivered before initialize() has built the cache.
    std::this_thread::sleep_for(1500ms); // the first build takes its time
    EXPECT_EQ(deliveredCount(), before);
    ASSERT_EQ(interface.initialize(), FSAIF_SUCCESS);
    EXPECT_TRUE(soon([&] { return deliveredCount() >= before + 2; }));
}

// The provider may start before the driver.
TEST_F(RefreshTest, ControllersMayComeLater) {
    Provider::close();
    EXPECT_TRUE(xmlBuffer()->empty());
    const std::string nodes = folder + "/dev", aside = folder + "/aside", devices = folder + "/sys", without = folder + "/without";
    // Moving both directories aside hides the controllers from the simulated host, and moving them
    // back makes them appear. Nothing else about the host changes.
    std::filesystem::rename(nodes, aside);
    std::filesystem::rename(devices, without);
    Provider::open();
    listen();
    FrameworkFacade::m_subscription = true;
    PluginsManager& classes = PluginsManager::getInstance();
    // Without a controller the disk class has no plugin, while the class for the host itself is
    // there.
    EXPECT_EQ(classes.getPlugin("QOR_DiskDrive"), nullptr);
    EXPECT_NE(classes.getPlugin("QOR_HostComputerSystem"), nullptr);
    const auto monitor = QORRaidEventMonitor::getInstance().getMonitor();
    monitor->getCurrentEvents(); // finds no controllers
    std::filesystem::rename(aside, nodes);
    std::filesystem::rename(without, devices);
    for (int cycle = 0; cycle < 2; ++cycle) { // the first has news to tell, the second only a snapshot
        monitor->forceCacheUpdate();
        monitor->poll(RirRaidMonitor::COMPARE_CONFIG);
    }
    // Only the plugin is waited for. The drives and associations are checked right after it
    // without waiting, so they have to be complete by the time the class can be found.
    EXPECT_TRUE(soon([&] { return classes.getPlugin("QOR_DiskDrive") != nullptr; }));
    EXPECT_EQ(QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE).size(), 12U);
    EXPECT_FALSE(classes.getAssociationPluginKeys().empty());
    EXPECT_TRUE(soon([&] { return monitor->getNumberOfEvents() == 0; }));
    Provider::close();
    // Read without the mutex, and therefore only after Provider::close() has ended the threads.
    // The message of the first look is outdated once controllers are there and must not reach
    // clients.
    for (const CIMInstance& indication : delivered)
        EXPECT_NE(indication.getPropertyByName("eventDesc")->text(), "No controllers were found in this system");
}

// One thread writes and one reads while the provider closes. Neither may see a half-finished
// state: a rename succeeds or reports that the library is gone, and a reading gives 12 drives or
// an error with none.
TEST_F(RefreshTest, ShutdownWhileEverybodyWorks) {
    std::atomic<bool> done = false;
    std::atomic<int> calls = 0, readings = 0;
    std::vector<std::thread> clients;
    clients.emplace_back([&] {
        while (!done) {
            // The remainder gives N0 to N6 in turn, so consecutive calls ask for different names
            // and each one is a real change.
            const _FSAIF_Return code = rename("N" + std::to_string(calls % 7));
            EXPECT_TRUE(code == FSAIF_SUCCESS || code == FSAIF_NO_LIBRARY) << code;
            ++calls;
        }
    });
    clients.emplace_back([&] {
        while (!done) {
            std::vector<CIMInstance> drives;
            const int code = QorCacheManager::getInstance(true).getRepositoryObject(QOR_PHYSICAL_DEVICE, "DD", {}, drives);
            EXPECT_EQ(drives.size(), code == 0 ? 12U : 0U); // all, or none after the end
            ++readings;
        }
    });
    does({"event", "4", "1", "0"});
    // Both threads have to be well under way before the shutdown, or it would meet no work and
    // prove nothing.
    EXPECT_TRUE(soon([&] { return calls > 5 && readings > 5; }));
    Provider::close();
    EXPECT_EQ(rename("LATE"), FSAIF_NO_LIBRARY);
    Provider::close(); // nothing is left to stop
    // Set only after both calls of close(), so the clients keep calling during the shutdown and
    // beyond it.
    done = true;
    // Joined before the provider starts again, since a late rename to N0 to N6 could otherwise
    // replace AGAIN. The threads also refer to local variables of the test, which must outlive
    // them.
    for (std::thread& client : clients) client.join();

    start(); // the same process may load the provider again
    ASSERT_EQ(rename("AGAIN"), FSAIF_SUCCESS);
    EXPECT_TRUE(soon([] { return poolName(1) == "AGAIN"; }));
}

// ---- Builds ----

using BuildTest = LiveCache;

// The new name is given through the library, so the cache learns of it only from a whole build.
// Both requests are queued before the thread exists and thus wait together; if the later one for
// jobs took the place of the first, LATER would never show up.
TEST_F(BuildTest, ARequestIsNotHiddenByTheNext) {
    ASSERT_EQ(library.setLogicalDriveName(logical(1), "LATER"), Ret());
    RirIfEventManager& events = RirIfEventManager::getInstance();
    events.pushEvent({uPollEvent::whole}); // needs a new snapshot
    events.pushEvent({uPollEvent::jobs, 0, true});
    ASSERT_TRUE(events.initEventProcessThread());
    EXPECT_TRUE(soon([] { return poolName(1) == "LATER"; }));
    events.terminateEventProcessThread();
}

TEST_F(BuildTest, ARefreshThatThrewIsTriedAgain) {
    // The exchange returns the former value: false at the first call, which throws, and true from
    // then on, which passes the call to the real library.
    struct FailsOnce : QorLib {
        using QorLib::getTasks;
        Ret getTasks(const Addr& address, ProgressCollection& tasks) override {
            if (!std::exchange(failed, true)) throw std::bad_alloc();
            return QorLib::getTasks(address, tasks);
        }
        bool failed = false;
    };
    ASSERT_EQ(library.setLogicalDriveName(logical(1), "LATER"), Ret());
    interface.attach(std::make_shared<FailsOnce>());
    RirIfEventManager& events = RirIfEventManager::getInstance();
    ASSERT_TRUE(events.initEventProcessThread());
    // Pushed only once. The name can appear only if the thread survives the exception and repeats
    // the request by itself.
    events.pushEvent({uPollEvent::whole});
    EXPECT_TRUE(soon([] { return poolName(1) == "LATER"; }));
    events.terminateEventProcessThread();
}

TEST_F(BuildTest, TheSmartRefreshKeepsGeneratedSettings) {
    CIMInstance capabilities;
    capabilities.addProperty(property<std::string>("InstanceID", "0_1"));
    CIMObjectPath path;
    ASSERT_EQ(addAStorageSettingInstance(2, capabilities, QOR_CONCRETE_GENERATED_SETTING, path), 1);
    // Taken before the refresh, so the test does not depend on how many fixed settings the
    // simulated host has.
    const std::size_t fixed = views(QOR_FIXED_SETTING).size();
    ASSERT_EQ(interface.refreshSmartProperties(), FSAIF_SUCCESS);
    EXPECT_EQ(views(QOR_CONCRETE_GENERATED_SETTING).size(), 1U);
    EXPECT_EQ(views(QOR_FIXED_SETTING).size(), fixed);
}

TEST_F(BuildTest, AControllerThatAnswersLateHasItsSettings) {
    library.setSystem({});
    // With this answer the build still succeeds but yields no fixed settings. The next build has
    // to fetch them rather than take the empty result as final.
    answers("701", "w0=0");
    ASSERT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS);
    EXPECT_TRUE(views(QOR_FIXED_SETTING).empty());
    answersAgain();
    ASSERT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS);
    EXPECT_FALSE(views(QOR_FIXED_SETTING).empty());
}

// ---- Jobs ----

struct JobPlugin : EventObserver {
    // Static, so tests can read it without the plugin object. It keeps its content from test to
    // test and has to be cleared before each use.
    static inline std::vector<std::string> heard;
    // Notes the event's number and, if exactly one property changed, its name. A job that appears
    // gives "0", one that proceeds "2 PercentComplete", one that is gone "1".
    void EventNotify(_eQORObjectType, _eQOREventType event, const std::string& time, const Properties& keys,
                     const Properties& changed) override {
        EXPECT_FALSE(time.empty());
        EXPECT_EQ(keys.size(), 2U);
        heard.push_back(std::to_string(event) + (changed.size() == 1 ? " " + changed[0].name() : ""));
    }
};

class JobEventTest : public LiveCache {
protected:
    // The plugins manager outlives the test, so what was registered here is replaced before the
    // next test begins.
    ~JobEventTest() override { PluginsManager::getInstance().publish(nullptr); }
};

TEST_F(JobEventTest, JobsAppearProceedAndGo) {
    const auto plugin = std::make_shared<JobPlugin>();
    RirIfPluginManagr::registerForNotification(QOR_JOB, plugin);
    RirIfEventManager& events = RirIfEventManager::getInstance();
    // Clears, updates and hands back only what this one update told. heard() calls
    // eventUpdateCache(true, false) for jobs alone, heard(false) calls eventUpdateCache(false,
    // true).
    const auto heard = [&](bool jobsOnly = true) {
        JobPlugin::heard.clear();
        EXPECT_TRUE(events.eventUpdateCache(jobsOnly, !jobsOnly));
        return JobPlugin::heard;
    };
    using Heard = std::vector<std::string>;
    EXPECT_EQ(heard(), Heard());
    does({"task", "107", "1", "100"});
    EXPECT_EQ(heard(), Heard{"0"});
    EXPECT_EQ(heard(), Heard());
    does({"time", "50"});
    EXPECT_EQ(heard(), Heard{"2 PercentComplete"});
    for (const char* fib : {"500", "703"}) answers(fib, "errno=5"); // the controller falls silent
    // A controller that does not answer says nothing about its jobs. They must be kept, for a
    // deletion here would be followed by a second creation as soon as it answers again.
    EXPECT_EQ(heard(false), Heard());
    answersAgain();
    EXPECT_EQ(heard(false), Heard());
    does({"time", "60"});
    EXPECT_EQ(heard(), Heard{"1"});

    does({"task", "107", "1", "100"});
    EXPECT_EQ(heard(), Heard{"0"});
    for (const char* gone : {"/dev", "/sys"}) std::filesystem::remove_all(folder + gone);
    JobPlugin::heard.clear();
    // Called directly because heard() expects true, while the update fails without a controller.
    // The job has to be reported as gone all the same.
    EXPECT_FALSE(events.eventUpdateCache(false, true)); // the last controller is gone
    EXPECT_EQ(JobPlugin::heard, Heard{"1"});
}

TEST_F(JobEventTest, ComparisonsTellWhatABuildChanged) {
    struct Observer : EventObserver {
        std::string heard;
        void EventNotify(_eQORObjectType type, _eQOREventType event, const std::string&, const Properties& keys,
                         const Properties& changed) override {
            heard += std::to_string(type) + ":" + std::to_string(event) + " " + keys[0].text();
            if (event == QOR_MODIFIED)
                for (const CIMProperty& property : changed) heard += " " + property.name();
            heard += "\n";
        }
    };
    const auto observer = std::make_shared<Observer>();
    for (const auto type : {QOR_PHYSICAL_DEVICE, QOR_STORAGE_POOL, QOR_CONTROLLER, QOR_ENCLOSURE, QOR_FIXED_SETTING})
        RirIfPluginManagr::registerForNotification(type, observer);
    // Although an observer was just registered for fixed settings, there is no plugin to be found
    // for them.
    EXPECT_EQ(RirIfPluginManagr::getInstance().peekPluginVec(QOR_FIXED_SETTING, 0), nullptr);

    ASSERT_EQ(library.setCopyBack(Addr(0), true), Ret());
    ASSERT_EQ(library.deleteLogicalDrive(logical(1)), Ret());
    does({"pull", "14"});
    // One build takes up all three changes. Observers hear of them from the comparisons that
    // follow, which hold the new cache against the old copies.
    ASSERT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS);
    compareAdapters();
    comparePdisks();
    compareVdisks();
    compareEnclosureObjects();
    const std::string& heard = observer->heard;
    // The ends of the texts matter. A line break right after the identifier means that no property
    // is named; the space after 0_0_10 means that at least one follows.
    for (const char* line : {"1:2 qorController_0 CSCopyBack", "0:1 0_0_14\n", "0:2 0_0_10 ", "4:1 0_1\n"})
        EXPECT_NE(heard.find(line), std::string::npos) << line << " in\n" << heard;
    for (const char* line : {"4:2", "7:", "15:"}) EXPECT_EQ(heard.find(line), std::string::npos) << line << " in\n" << heard;

    // Telling a change does not store it: drive 10 still differs from its old copy after
    // comparePdisks(). Adding fails because a copy exists, and only replacing it makes the
    // difference vanish.
    EXPECT_FALSE(findPDChangedProps({0, 0, 10}).empty());
    EXPECT_FALSE(updatePDOldCache({0, 0, 10}, OldCacheUpdate::add)); // it is there
    EXPECT_TRUE(updatePDOldCache({0, 0, 10}, OldCacheUpdate::replace));
    EXPECT_TRUE(findPDChangedProps({0, 0, 10}).empty());
    EXPECT_TRUE(updateContainerOldCache({0, 0}, OldCacheUpdate::remove));
    // With its old copy removed, a pool counts as entirely new, so each of its properties is
    // reported as changed.
    EXPECT_EQ(findContainerChangedProps({0, 0}).size(), views(QOR_STORAGE_POOL)[0]->properties().size());
}

TEST_F(JobEventTest, TheProvidersClassesTellSubscribers) {
    PluginsManager::getInstance().initialize(false);
    PluginsManager::getInstance().initialize(false); // the plugins of the first start are gone, and hear nothing
    delivered.clear();
    FrameworkFacade::m_subscription = true;
    FrameworkFacade::getInstance().registerForEvent([](const CIMInstance& indication) {
        delivered.push_back(indication);
        return true;
    });
    does({"task", "107", "1", "100"});
    does({"pull", "14"});
    EXPECT_TRUE(RirIfEventManager::getInstance().eventUpdateCache(false, true));
    comparePdisks();
    // Switch and callback belong to objects that outlive the test and are therefore reset before
    // the results are checked.
    FrameworkFacade::m_subscription = false;
    FrameworkFacade::getInstance().deRegisterForEvent();

    const auto told = [](const std::string& cls, const std::string& source) {
        return std::ranges::count_if(delivered, [&](const CIMInstance& indication) {
            return indication.getClassName() == cls &&
                   indication.getPropertyByName("SourceInstanceModelPath")->text().find(source) != std::string::npos;
        });
    };
    // Exactly one. Had the plugins of the first initialize() stayed registered, the same job would
    // be told twice.
    EXPECT_EQ(told("CIM_InstCreation", "QOR_ConcreteJob"), 1);
    EXPECT_EQ(told("CIM_InstDeletion", "QOR_DiskDriveView"), 1);
}

} // namespace
