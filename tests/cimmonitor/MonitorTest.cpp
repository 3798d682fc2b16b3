// What the monitor reports of a host with a simulated controller.
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "tests/cimmonitor/MonitoredHost.h"

namespace {

class Monitor : public MonitoredHost {
protected:
    Monitor() { restart(); }
};

TEST_F(Monitor, ReportsWhatHappensOnce) {
    const struct {
        std::vector<std::string> happens;
        Texts news;
    } steps[] = {
        {{"time", "1"}, {}},
        {{"fail", "10"}, {"A drive has failed", "A logical drive is critical"}},
        {{"insert", "10"}, {"A failed drive was replaced or works again"}},
        {{"task", "106", "1", "100"}, {"The rebuild has started"}},
        {{"time", "15"}, {"The rebuild is 10% complete"}},
        {{"time", "10"}, {"The rebuild is 20% complete"}},
        {{"time", "80"},
         {"A logical drive is in a normal state again", "The rebuild is 30% complete", "The rebuild is 40% complete",
          "The rebuild is 50% complete", "The rebuild is 60% complete", "The rebuild is 70% complete", "The rebuild is 80% complete",
          "The rebuild is 90% complete", "The rebuild is complete"}},
        {{"pull", "15"}, {"A drive was removed"}},
        {{"insert", "15"}, {"A drive was added"}},
        {{"event", "13", "0", "1", "1"}, {}}, // an enclosure reports a change, but nothing is different
    };
    for (const auto& step : steps) {
        does(step.happens);
        EXPECT_EQ(cycle(), step.news) << step.happens[0] << ' ' << step.happens[1];
        EXPECT_EQ(cycle(), Texts()) << step.happens[0] << ' ' << step.happens[1];
    }
    EXPECT_EQ(restart(), Texts());
}

TEST_F(Monitor, ReportsTheTasksOfMembersAsOne) {
    does({"task", "105", "63", "20"}); // the two mirrors of logical drive 2
    does({"task", "105", "62", "60"});
    EXPECT_EQ(cycle(), Texts{"The verification with repair has started"});
    const auto ends = [&] { return std::ranges::count(cycle(), "The verification with repair is complete"); };
    does({"time", "30"});
    EXPECT_EQ(ends(), 0);
    does({"time", "40"});
    EXPECT_EQ(ends(), 1);
}

// Each change is reported when it comes and when it goes, and not by a monitor that starts after it.
TEST_F(Monitor, ComparesSnapshotsAndTheStoredConfiguration) {
    const auto drive = [](Adapter& a) -> HardDrive& { return *a.drivesAt(0, 14).at(0); };
    const auto logical = [](Adapter& a) -> LogicalDrive& { return *a.getLogicalDrive(1); };
    const auto element = [](Adapter& a, int type) -> std::uint32_t& {
        for (std::uint32_t i = 0;; ++i)
            if (SESElement* e = a.getSES2EnclosureDevice(0)->getSESElement(i); e->getType() == type) return e->status;
    };
    const struct {
        ChangeableLib::Change change;
        Texts comes, goes;
    } cases[] = {
        {[](Adapter& a) { a.deviceName = "R&D \xff <1>"; }, {}, {}},
        {[](Adapter& a) { a.alarmState = alarmSilence; }, {"The audible alarm was silenced"}, {"The audible alarm was enabled"}},
        {[](Adapter& a) { a.autoFailoverEnabled = true; }, {"Automatic failover was enabled"}, {"Automatic failover was disabled"}},
        {[](Adapter& a) { a.ddrCachePreservationEnabled = true; }, {"Cache preservation was enabled"}, {"Cache preservation was disabled"}},
        {[](Adapter& a) { a.copyBackEnabled = true; }, {"Copy back was enabled"}, {"Copy back was disabled"}},
        {[](Adapter& a) { a.pmStayAwakeMainEnabled = true, a.pmStayAwakeDays = 5; },
         {"The stay-awake period was enabled"},
         {"The stay-awake period was disabled"}},
        {[](Adapter& a) { a.dataScrubbingActive = true, a.dataScrubRate = 77; },
         {"The background consistency check was enabled", "The period of the background consistency check has changed from 10 to 77"},
         {"The background consistency check was disabled"}},
        {[](Adapter& a) { a.rescanMarker = 1; }, {"A rescan has started"}, {}},
        {[&](Adapter& a) { drive(a).jbod = true; }, {"A JBOD was created"}, {"A JBOD was deleted"}},
        {[&](Adapter& a) { drive(a).pmState = 2; },
         {"The power state of a drive is now \"Reduced rpm\""},
         {"The power state of a drive is now \"Full rpm\""}},
        {[&](Adapter& a) { drive(a).pfaError = drive(a).pfaSupported = true; }, {"A drive predicts its failure"}, {}},
        {[&](Adapter& a) {
             drive(a).state = driveHotSpare, drive(a).spareList = {1, 2}, a.setFeature(featAifNotificationGrouping, 0);
         },
         {"A hot spare was created"},
         {}},
        {[&](Adapter& a) { drive(a).serialNumber = "a \"quoted\" & <odd> one"; }, {}, {}},
        {[&](Adapter& a) { drive(a).getAddr().setDeviceID(0xffffffff); }, {"A drive was removed"}, {"A drive was added"}},
        {[&](Adapter& a) { static_cast<QorBasicLogicalDrive&>(logical(a)).setLogicalName("R&D"); },
         {"The name of a logical drive has changed from \"DATA\" to \"R&D\""},
         {"The name of a logical drive has changed from \"R&D\" to \"DATA\""}},
        {[&](Adapter& a) { logical(a).unixMountPoint = "/data"; },
         {"A logical drive was mounted"},
         {"A logical drive is no longer mounted"}},
        {[&](Adapter& a) { logical(a).snapshotCapacityUsed = 100; }, {"A snapshot is almost full", "A snapshot is full"}, {}},
        {[&](Adapter& a) { logical(a).blockedAccess = true; },
         {"Access to a logical drive is blocked"},
         {"Access to a logical drive is no longer blocked"}},
        {[&](Adapter& a) { logical(a).state = logicalFailed; },
         {"A logical drive is offline"},
         {"A logical drive is in a normal state again"}},
        {[&](Adapter& a) { logical(a).uniqueID = 0xabcdef01; },
         {"A logical drive was removed", "A logical drive was added"},
         {"A logical drive was removed", "A logical drive was added"}},
        {[&](Adapter& a) { element(a, sesCooling) = sesCritical; }, {"Fan 1 has failed"}, {"Fan 1 works again"}},
        {[&](Adapter& a) { element(a, sesPowerSupply) = sesNotInstalled; },
         {"Power supply 1 is not installed"},
         {"Power supply 1 was installed"}},
        {[&](Adapter& a) { element(a, sesTemperatureSensor) = sesCritical; },
         {"The temperature of an enclosure is out of range"},
         {"The temperature of an enclosure is normal again"}},
    };
    for (const auto& c : cases) {
        const auto number = &c - cases;
        library->change = c.change;
        monitor->forceCacheUpdate();
        EXPECT_EQ(cycle(), c.comes) << number;
        EXPECT_EQ(restart(), Texts()) << number;
        library->change = [](Adapter&) {};
        EXPECT_EQ(restart(), c.goes) << number;
    }
}

TEST_F(Monitor, ComparesSafteEnclosures) {
    unsigned char thirdFan = SafteFan::operational, hot = 0;
    std::uint16_t supplies = 1;
    library->change = [&](Adapter& a) {
        auto* enclosure = new Enclosure(&a, a.getChannel(0), 40, "vendor", "model", "1.0", "", driveReady, "serial");
        enclosure->safteConfig = std::make_unique<SafteConfig>();
        enclosure->safteConfig->fanCount = 3;
        enclosure->safteConfig->powerSupplyCount = supplies;
        enclosure->safteStatus = std::make_unique<SafteStatus>();
        enclosure->safteStatus->fanStatus[2] = thirdFan;
        enclosure->safteStatus->tempFlags2 = hot;
        enclosure->safteDataValid = true;
        a.getChannel(0)->addChild(enclosure);
    };
    EXPECT_EQ(restart(), Texts{"An enclosure was added"});
    thirdFan = SafteFan::malfunctioning;
    supplies = 2;
    hot = 1;
    const Texts changes = {"Fan 3 has failed", "Power supply 2 was installed", "The temperature of an enclosure is out of range"};
    EXPECT_EQ(restart(), changes);
    EXPECT_EQ(restart(), Texts());
    thirdFan = SafteFan::notInstalled;
    EXPECT_EQ(cycle(), Texts{"Fan 3 is not installed"});
    library->change = [](Adapter&) {};
    EXPECT_EQ(restart(), Texts{"An enclosure is no longer present or has failed"});
}

TEST_F(Monitor, KeepsEventsUntilASnapshotSucceeds) {
    ASSERT_EQ(library->createGlobalHotSpare(Addr(0, kUnset, kUnset, 0, 14, kUnset64, kUnset, kUnset)), Ret());
    library->change = [](Adapter&) { throw std::runtime_error("no snapshot"); };
    EXPECT_EQ(cycle(), Texts());
    EXPECT_EQ(cycle(), Texts());
    library->change = [](Adapter&) {};
    EXPECT_EQ(cycle(), Texts{"A global hot spare was created"});
    EXPECT_EQ(cycle(), Texts());
}

TEST_F(Monitor, PairsControllers) {
    const std::string node = folder + "/dev/uvo0";
    std::filesystem::rename(node, folder + "/uvo0");
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts{"A controller is no longer present"});
    EXPECT_EQ(restart(), Texts{"No controllers were found in this system"});
    std::filesystem::rename(folder + "/uvo0", node);
    EXPECT_EQ(restart(), Texts{"A controller was added"});

    library->change = [](Adapter& a) { a.serialNumber = "another"; };
    EXPECT_EQ(restart(), Texts{"A controller was replaced"});
    library->change = [](Adapter& a) { a.serialNumber = "a third", a.physicalSlot = 7; };
    EXPECT_EQ(restart(), (Texts{"A controller was added", "A controller is no longer present"}));
}

TEST_F(Monitor, GoesOnWithoutAReadableConfiguration) {
    for (const char* text : {"<System a=b>", "", "<System><Controller controllerID=\"0\">"}) {
        write(home + "NRMFSAConfig.xml", text);
        EXPECT_EQ(restart(), Texts{"A controller was added"}) << text;
        EXPECT_EQ(restart(), Texts()) << text;
    }
}

TEST_F(Monitor, StartsAndStopsWithItsThread) {
    QORRaidEventMonitor& owner = QORRaidEventMonitor::getInstance();
    owner.start(library);
    owner.stop(); // perhaps before the thread has done anything
    EXPECT_FALSE(owner.getMonitor());

    does({"fail", "10"});
    owner.start(library);
    const auto running = owner.getMonitor();
    for (int i = 0; i < 500 && running->getNumberOfEvents() < 2; ++i) usleep(10000);
    NRMEvent events[3];
    ASSERT_EQ(running->getEvents(events, 3), 2);
    EXPECT_EQ(events[0].code, 401);
    EXPECT_EQ(events[1].code, 301);
    EXPECT_EQ(events[1].component, "DATA");
    EXPECT_NE(running->getSmartStats().find("<"), std::string::npos);
    EXPECT_NE(xmlBuffer()->find("<Controller"), std::string::npos);
    owner.stop();
    EXPECT_TRUE(running->isStopped());
    EXPECT_FALSE(owner.getQorLib());
}

class ControllerEvents : public Monitor {
protected:
    // What becomes of one event, with its attributes as a controller's text has them.
    Texts newsOf(const std::string& attributes) {
        Adapter* adapter = library->getAdapter(0);
        const auto events = RirEventCollection(("<eventlog><event " + attributes + "/></eventlog>").c_str(), adapter).getAllEvents();
        monitor->PassThroughEvents(queue, adapter, events);
        monitor->PassThroughEventsNeedRefresh(queue, adapter, events);
        monitor->compareProgress(queue, adapter, events);
        monitor->checkTranslateEvents(queue, adapter, events);
        return news();
    }
};

TEST_F(ControllerEvents, AreTranslated) {
    const struct {
        const char* attributes;
        Texts news;
    } cases[] = {
        {"eventCode=\"536870912\" generalUpdateEventCode=\"3\" overheat=\"1\"", {"A controller is too hot"}},
        {"eventCode=\"536870912\" generalUpdateEventCode=\"3\"", {"The temperature of a controller is normal again"}},
        {"eventCode=\"536870912\" generalUpdateEventCode=\"4\" overheat=\"1\"", {}},
        {"eventCode=\"0x10000000\" groupCode=\"2\" subTypeCode=\"5\" channelID=\"0\" deviceID=\"10\"", {"A bad block was found"}},
        {"eventCode=\"0x10000000\" groupCode=\"2\" subTypeCode=\"5\" channelID=\"0\" deviceID=\"99\"", {"A bad block was found"}},
        {"eventCode=\"0x2000a000\" tessel3EventCode=\"1\" container=\"32\" startLBAlo=\"4294967295\" sectorCount=\"8\"",
         {"The Tessel coherency check of container 32 found different data in 8 sectors from block 0xffffffff"}},
        {"eventCode=\"0x2000a000\" tessel3EventCode=\"2\" status=\"2\" container=\"32\"",
         {"The Tessel coherency check of container 32 was stopped"}},
        {"eventCode=\"0x8001000\" buManagerEventCode=\"10\"", {"The backup module has lost cached data"}},
        {"eventCode=\"0x8001000\" buManagerEventCode=\"11\"", {}},
        {"eventCode=\"0x1001\" hotSpareEventCode=\"4\" logicalDriveID=\"1\" channelID=\"0\" deviceID=\"14\"",
         {"A dedicated hot spare was deleted (logical drive, hot spare)"}},
        {"eventCode=\"0x1001\" hotSpareEventCode=\"5\" channelID=\"0\" deviceID=\"14\"", {}},
        {"eventCode=\"0x100003\" hbaConnectorID=\"1\" hbaNewConnectorMode=\"15\"", {"The mode of connector 1 is now RAID"}},
        {"eventCode=\"0x2000000a\" logicalDriveID=\"62\"", {"A logical drive is offline because its Tessel write cache has failed"}},
        {"eventCode=\"0x8001009\" status=\"1\"", {"The write cache was disabled at run time"}},
        {"eventCode=\"0x8001009\"", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(newsOf(c.attributes), c.news) << c.attributes;
}

TEST_F(ControllerEvents, FollowTasks) {
    const auto task = [&](const char* object, int function, int state, int tenths, int specific = 0) {
        return newsOf("eventCode=\"32768\" " + std::string(object) + " taskID=\"5\" taskFunctionCode=\"" + std::to_string(function) +
                      "\" taskState=\"" + std::to_string(state) + "\" tenthsOfAPercent=\"" + std::to_string(tenths) +
                      "\" taskSpecific2=\"" + std::to_string(specific) + "\"");
    };
    constexpr auto logical = "logicalDriveID=\"62\"", drive = "controllerID=\"0\" channelID=\"0\" deviceID=\"14\"";
    const struct {
        const char* object;
        int function, state, tenths, specific;
        Texts news;
    } steps[] = {
        {logical, 7, 2, 0, 0, {}}, // the end of a task that nobody saw
        {logical, 7, 0, 499, 0, {"The verification with repair has started"}},
        {logical, 7, 0, 500, 0, {"The verification with repair is 50% complete"}},
        {logical, 7, 0, 509, 0, {}},
        {logical, 7, 0, 0, 2, {"The verification with repair was stopped", "The verification has started"}},
        {logical, 7, 4, 0, 2, {"The verification was aborted"}},
        {logical, 7, 4, 0, 2, {}},
        {drive, 0, 0, 0, 0, {"The clear has started"}},
        {drive, 0, 1, 990, 0, {}},
        {drive, 28, 3, 0, 0, {"The clear was stopped"}},
        {drive, 2, 0, 0, 0, {}}, // an exercise is followed in silence
        {drive, 2, 2, 0, 0, {}},
        {drive, 31, 0, 0, 0, {"The ATA secure erase has started"}},
        {drive, 31, 6, 0, 0, {"The ATA secure erase has failed"}},
        {"controllerID=\"0\" channelID=\"0\" deviceID=\"99\"", 0, 0, 0, 0, {}},
    };
    for (const auto& s : steps) EXPECT_EQ(task(s.object, s.function, s.state, s.tenths, s.specific), s.news) << &s - steps;
}

TEST_F(ControllerEvents, HaveUniqueCodesWhenConfigured) {
    const auto code = [&] {
        RirEventNRM rescan, cache;
        rescan.eventCode = 0x800100b;
        cache.eventCode = 0x8001009;
        cache.status = 0;
        monitor->checkTranslateEvents(queue, library->getAdapter(0), {rescan, cache});
        const auto events = queue.getAllEvents();
        return std::pair(events.at(0).code, events.at(1).code);
    };
    EXPECT_EQ(code(), std::pair(804, 802));
    write(home + "NRMConfig.conf", "nrm.uniqueEventCode = 1\n");
    monitor->readConfig();
    EXPECT_EQ(code().first, 804); // no other event has it
    EXPECT_GE(code().second, 20000);
}

} // namespace
