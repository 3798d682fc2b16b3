// What the monitor and the cache make of a host whose controllers cannot be read for a while.
#include <gmock/gmock.h>

#include <thread>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "tests/cimcache/FailingDriver.h"
#include "tests/cimmonitor/MonitoredHost.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::ContainsRegex;
using testing::Each;
using testing::Not;

namespace {

class UnreadableHost : public MonitoredHost {
protected:
    UnreadableHost() : MonitoredHost("2") {
        does({"task", "107", "1", "100000"});
        cycle();
        interface.attach(library);
        interface.refreshSmartProperties();
    }
    ~UnreadableHost() override { interface.attach(nullptr); }

    // How many objects of each kind the cache and the stored configuration have.
    using Counts = std::vector<std::size_t>;
    static Counts cached() {
        Counts counts;
        for (const auto type : {QOR_CONTROLLER, QOR_PHYSICAL_DEVICE, QOR_STORAGE_POOL, QOR_ENCLOSURE, QOR_JOB})
            counts.push_back(QorCacheManager::published().instances(type).size());
        return counts;
    }
    Counts stored() const {
        const std::string text = read(home + "NRMFSAConfig.xml");
        Counts counts;
        for (const char* tag : {"<Controller ", "<HardDrive ", "<LogicalDrive "}) {
            counts.push_back(0);
            for (auto at = text.find(tag); at != text.npos; at = text.find(tag, at + 1)) ++counts.back();
        }
        return counts;
    }

    // Runs the step with every nth of its driver requests failing in turn, alone and with all behind it.
    void losesNothing(int nth, const std::function<Texts()>& step) {
        const int count = FailingDriver::during(FailingDriver::none, step);
        for (int k = 4; k < count; k += nth) {
            for (const bool lasting : {false, true}) {
                SCOPED_TRACE(std::to_string(k) + (lasting ? " and all later ones" : ""));
                FailingDriver::during(
                    k, [&] { EXPECT_THAT(step(), Each(Not(ContainsRegex("removed|no longer|failed|offline|critical|stopped")))); },
                    lasting);
                EXPECT_EQ(cached(), (Counts{2, 24, 6, 4, 1}));
                EXPECT_EQ(stored(), (Counts{2, 24, 6}));
            }
        }
    }

    QorRIRInterface& interface = QorRIRInterface::getInstance();
};

TEST_F(UnreadableHost, TheMonitorReportsNoLoss) {
    losesNothing(7, [&] {
        monitor->forceCacheUpdate();
        return cycle();
    });
}

TEST_F(UnreadableHost, TheCacheKeepsWhatItHas) {
    losesNothing(7, [&] { return interface.initialize(true, false, true), Texts(); });
    losesNothing(1, [&] { return interface.initialize(true, true), Texts(); }); // the jobs alone
}

TEST_F(UnreadableHost, AStartFindsWhatWasStored) {
    losesNothing(11, [&] { return restart(); });
}

TEST_F(UnreadableHost, OneControllerDoesNotSilenceTheOtherForGood) {
    library->change = [](Adapter& a) {
        if (a.getAdapterID() == 1) a.controllerStatus = controllerInaccessible;
    };
    const std::string before = read(home + "NRMFSAConfig.xml");
    does({"pull", "15"});
    EXPECT_EQ(cycle(), Texts());
    monitor->pass(60s);
    EXPECT_THAT(cycle(), Contains("A drive was removed"));
    EXPECT_EQ(read(home + "NRMFSAConfig.xml"), before);
}

TEST_F(UnreadableHost, ARefreshWithoutASnapshotIsTriedAgain) {
    RirIfEventManager& manager = RirIfEventManager::getInstance();
    does({"pull", "15"});
    FailingDriver::during(
        30, [&] { manager.eventUpdateCache(false, true); }, true);
    EXPECT_EQ(cached()[1], 24U);
    ASSERT_TRUE(manager.initEventProcessThread());
    manager.pushEvent({uPollEvent::jobs, 0, true}); // spares the pause
    for (int i = 0; i < 200 && cached()[1] != 23; ++i) std::this_thread::sleep_for(50ms);
    manager.terminateEventProcessThread();
    EXPECT_EQ(cached()[1], 23U);
}

} // namespace
