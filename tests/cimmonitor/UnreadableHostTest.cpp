// What the monitor and the cache make of a host whose controllers cannot be read for a while.
#include <gmock/gmock.h>

#include <thread>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorCacheUtils.h"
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

    // Runs the step with every nth of its driver requests failing in turn, alone and with all behind it. In the second case a controller
    // may fall silent, and all is as before when it answers again.
    void losesNothing(int nth, const std::function<Texts()>& step) {
        const auto noLoss = Each(Not(ContainsRegex("removed|added|no longer|failed|offline|critical|stopped|disabled")));
        const int count = FailingDriver::during(FailingDriver::none, step);
        for (int k = 4; k < count; k += nth) {
            for (const bool lasting : {false, true}) {
                SCOPED_TRACE(std::to_string(k) + (lasting ? " and all later ones" : ""));
                FailingDriver::during(
                    k, [&] { EXPECT_THAT(step(), noLoss); }, lasting);
                if (lasting) {
                    EXPECT_THAT(step(), noLoss);
                }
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

// One controller of four is dead. The others answer, change and report as if it were not there.
class OneOfFour : public MonitoredHost, public testing::WithParamInterface<bool> {
protected:
    OneOfFour() : MonitoredHost("4") { cycle(); }
    void dies() {
        for (const char* request : {"500", "700", "701", "703", "704", "706", "803", "916"})
            uvosim::control({"override", folder + "/dev/uvo2", request, "errno=5"});
    }
};

TEST_P(OneOfFour, CostsTheOthersNothing) {
    const bool fromTheStart = GetParam();
    dies();
    if (!fromTheStart) monitor->pass(20s);
    EXPECT_EQ(fromTheStart ? restart() : cycle(), Texts{"The state of a controller has changed"});
    EXPECT_EQ(restart(), Texts());
    cycle();

    forget();
    for (int i = 0; i < 5; ++i) EXPECT_EQ(cycle(), Texts());
    EXPECT_LT(log().size(), 10U); // the questions for events
    EXPECT_THAT(*xmlBuffer(), ContainsRegex("controllerID=\"3\""));

    does({"pull", "15"});
    EXPECT_EQ(cycle(), Texts{"A drive was removed"});
    EXPECT_EQ(restart(), Texts());
    cycle();

    QorRIRInterface& interface = QorRIRInterface::getInstance(); // a client sees its own change at once
    interface.attach(library);
    EXPECT_EQ(library->setAlarmState(Addr(0), alarmOff), Ret());
    EXPECT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS);
    std::uint16_t alarm = 0;
    EXPECT_EQ(getCacheProperty("ADAlarmState", std::uint16_t{0}, alarm), FSAIF_SUCCESS);
    EXPECT_EQ(alarm, alarmOff);
    interface.attach(nullptr);

    uvosim::control({"override", folder + "/dev/uvo2", "clear"});
    uvosim::control({"fail", folder + "/dev/uvo2", "10"});
    monitor->pass(20s);
    EXPECT_EQ(cycle(), (Texts{"The audible alarm was disabled", "The state of a controller has changed", "A controller was replaced",
                              "A drive has failed", "A logical drive is critical"}));
}
INSTANTIATE_TEST_SUITE_P(, OneOfFour, testing::Bool());

// Its enclosures cannot be read any more.
TEST_F(UnreadableHost, WhatWasKnownOfAControllerCountsOn) {
    answers("500/12", "errno=5");
    for (int i = 0; i < 4; ++i) {
        monitor->forceCacheUpdate();
        EXPECT_EQ(cycle(), Texts());
        interface.initialize(true);
        EXPECT_EQ(cached(), (Counts{2, 24, 6, 4, 1}));
    }
    forget();
    cycle();
    EXPECT_LT(log().size(), 10U); // it is not read again for ever

    does({"fail", "10"});
    EXPECT_EQ(cycle(), Texts());
    EXPECT_EQ(cycle(), (Texts{"A drive has failed", "A logical drive is critical"}));
    answersAgain();
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts());
}

TEST_F(UnreadableHost, DrivesThatCannotBeReadRaiseNoAlarm) {
    answers("500/2/248", "errno=5");
    for (int i = 0; i < 3; ++i) {
        monitor->forceCacheUpdate();
        EXPECT_EQ(cycle(), Texts());
    }
    EXPECT_EQ(restart(), Texts());
}

TEST_F(UnreadableHost, ARefreshWithGapsIsTriedAgain) {
    RirIfEventManager& manager = RirIfEventManager::getInstance();
    does({"pull", "15"});
    answers("500/12", "errno=5"); // its enclosures: what was known before counts on
    manager.eventUpdateCache(false, true);
    EXPECT_EQ(cached()[1], 24U);
    answersAgain();
    ASSERT_TRUE(manager.initEventProcessThread());
    manager.pushEvent({uPollEvent::jobs, 0, true}); // spares the pause
    for (int i = 0; i < 200 && cached()[1] != 23; ++i) std::this_thread::sleep_for(50ms);
    manager.terminateEventProcessThread();
    EXPECT_EQ(cached()[1], 23U);
}

} // namespace
