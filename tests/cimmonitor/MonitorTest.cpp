// What the monitor reports of a host with a simulated controller.
#include <gmock/gmock.h>
#include <unistd.h>

#include <set>
#include <stdexcept>

#include "CIM_Providers/monitor/ControllerEvents.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Readable.h"
#include "storlib/util/SimpleXmlParser.h"
#include "tests/cimmonitor/MonitoredHost.h"

namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;

// Puts a monitor through simulated hardware trouble and compares the texts that it reports. A test
// changes the simulated host with does(), answers() or uvosim::control(), or alters new snapshots
// through library->change, and then calls cycle() for one poll or restart() for a new monitor that
// starts from the stored configuration. News that one cycle has returned is gone in the next, so
// the order of calls matters, and an extra cycle() uses up old news or shows that nothing comes
// twice. Time is moved with monitor->pass() instead of waiting. Further fixtures add a second
// controller or feed single events as text.
class Monitor : public MonitoredHost {
protected:
    // Moves the device and system folders below /away inside the simulated root, so that
    // returnController() can put the same files back.
    void takeController() const { move("", "/away"); }
    void returnController() const { move("/away", ""); }

private:
    // With from empty and to "/away", /dev becomes /away/dev. A rename needs the parent of its
    // target, so that folder is made first; on the way back the parent is the root of the
    // simulated host, which exists already.
    void move(const std::string& from, const std::string& to) const {
        std::filesystem::create_directories(folder + to);
        for (const char* part : {"/dev", "/sys"}) std::filesystem::rename(folder + from + part, folder + to + part);
    }
};

// The rows build on one another and cannot be reordered: the rebuild needs drive 10 to be back,
// and the last row expects silence because the rows before it have already been told.
TEST_F(Monitor, ReportsWhatHappensOnce) {
    // For the rebuild, 120 of 1000 units are 12% and are told as 10%; 100 more make 22%, told as
    // 20%. The next 800 pass the end, so one cycle tells every ten from 30 to 90 and the
    // completion. Pulling drive 10 counts as a failure because a logical drive depends on it,
    // while drive 15 is merely removed.
    const struct {
        std::vector<std::string> happens;
        Texts news;
    } steps[] = {
        {{"time", "1"}, {}},
        {{"fail", "10"}, {"A drive has failed", "A logical drive is critical"}},
        {{"insert", "10"}, {"A failed drive was replaced or works again"}},
        {{"task", "106", "1", "1000"}, {"The rebuild has started"}},
        {{"time", "120"}, {"The rebuild is 10% complete"}},
        {{"time", "100"}, {"The rebuild is 20% complete"}},
        {{"time", "800"},
         {"A logical drive is in a normal state again", "The rebuild is 30% complete", "The rebuild is 40% complete",
          "The rebuild is 50% complete", "The rebuild is 60% complete", "The rebuild is 70% complete", "The rebuild is 80% complete",
          "The rebuild is 90% complete", "The rebuild is complete"}},
        {{"pull", "10"}, {"A drive has failed", "A logical drive is critical"}},
        {{"insert", "10"}, {"A failed drive was replaced or works again"}},
        {{"pull", "15"}, {"A drive was removed"}},
        {{"insert", "15"}, {"A drive was added"}},
        {{"warm", "15", "60"}, {"The temperature of a drive has changed"}},
        {{"event", "13", "0", "1", "1"}, {}}, // an enclosure reports a change, but nothing is different
    };
    for (const auto& step : steps) {
        does(step.happens);
        EXPECT_EQ(cycle(), step.news) << step.happens[0] << ' ' << step.happens[1];
        // Nothing has happened since the last poll, so any text here would be a repetition.
        EXPECT_EQ(cycle(), Texts()) << step.happens[0] << ' ' << step.happens[1];
    }
    // The new monitor compares the host with what was stored, and must find everything in the
    // table already recorded there.
    EXPECT_EQ(restart(), Texts());
}

// The event comes before the change that it announces. The first comparison finds no difference,
// and the second must still take place although no further event calls for it.
TEST_F(Monitor, LooksAgainForWhatAnEventTold) {
    does({"event", "5", "10"}); // the controller's lists follow seconds later
    EXPECT_EQ(cycle(), Texts());
    does({"fail", "10", "silent"});
    EXPECT_EQ(cycle(), (Texts{"A drive has failed", "A logical drive is critical"}));
    forget();
    cycle();
    // Looking again has to end: once the news is out, a cycle without events sends no more
    // requests of kind 500.
    EXPECT_TRUE(sent(500).empty());
}

TEST_F(Monitor, TellsWhenTheCacheBatteryIsLow) {
    does({"set", "battery", "on"});
    // Drops the override of the previous state before it sets the next, so that one state is in
    // force at a time. The forced update makes the cycle read the battery.
    const auto newsWhen = [&](const char* state) {
        answersAgain();
        answers("300", state);
        monitor->forceCacheUpdate();
        return cycle();
    };
    EXPECT_EQ(newsWhen("w3=3"), Texts{"The cache battery is in a normal state again"});
    EXPECT_EQ(newsWhen("w3=1"), Texts{"The charge of the cache battery is low"});
    EXPECT_EQ(newsWhen("w3=1"), Texts());
    EXPECT_EQ(newsWhen("w3=0"), Texts{"The cache battery has failed and must be replaced"});
    EXPECT_EQ(newsWhen("w3=3"), Texts{"The cache battery is in a normal state again"});
    EXPECT_EQ(newsWhen("w0=5"), Texts()); // the question is refused
    // The refusal must not replace the last known state, which was 3. Otherwise the same state
    // would now be told as a recovery.
    EXPECT_EQ(newsWhen("w3=3"), Texts());
}

// Both times the new drive has the address of the old one.
TEST_F(Monitor, TellsOneDriveFromAnother) {
    // There is no poll between the pull and the insertion, so the monitor sees an address that is
    // occupied before and after. It has to recognise the exchange by the drive itself.
    const auto exchange = [&](const char* target) {
        does({"pull", target});
        does({"insert", target, "sas"});
        return cycle();
    };
    EXPECT_EQ(exchange("14"), (Texts{"A drive was removed", "A drive was added"}));
    // Drive 10 belongs to a logical drive, which does not become whole by a foreign drive at the
    // same address.
    EXPECT_EQ(exchange("10"), (Texts{"A drive was removed", "A drive was added", "A logical drive is critical"}));
    EXPECT_EQ(cycle(), Texts());
    EXPECT_EQ(restart(), Texts());
}

TEST_F(Monitor, KeepsEventsUntilASnapshotSucceeds) {
    ASSERT_EQ(library->createGlobalHotSpare(Addr(0, kUnset, kUnset, 0, 14, kUnset64, kUnset, kUnset)), Ret());
    // The hook runs while the snapshot builds its children, so throwing here makes the whole
    // snapshot fail. The event of the new hot spare has to wait through both cycles.
    library->change = [](Adapter&) { throw std::runtime_error("no snapshot"); };
    EXPECT_EQ(cycle(), Texts());
    EXPECT_EQ(cycle(), Texts());
    library->change = [](Adapter&) {};
    EXPECT_EQ(cycle(), Texts{"A global hot spare was created"});
    EXPECT_EQ(cycle(), Texts());
}

// What it keeps for the next start is a proper document, whatever bytes a name has, and is read as it was.
TEST_F(Monitor, RemembersAnyName) {
    // The literal is copied with its terminating zero, which ends the name there. It holds a
    // Latin-1 letter, markup characters and a control character; the letter is reported as the
    // same letter, the control character as a question mark.
    std::ranges::copy("D\xE9 <\x02>", uvosim::controller().ld[1].info.name);
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts{"The name of a logical drive has changed from \"DATA\" to \"D\u00E9 <?>\""});
    EXPECT_EQ(restart(), Texts());
    std::string text = read(home + "NRMFSAConfig.xml");
    // Text that readable() leaves unchanged has no byte in it that would need replacing.
    EXPECT_EQ(readable(text), text);
    std::set<std::string> names; // of one element's attributes
    for (SimpleXmlParser parser(text.data(), static_cast<std::uint32_t>(text.size())); parser.parseNext();) {
        if (parser.foundStartTag()) names.clear();
        // XML allows an attribute name once in an element, so a second insertion of the same name
        // fails the test. Steps of the parser without a name are passed over, since a null pointer
        // cannot become a string.
        EXPECT_TRUE(!parser.getName() || names.insert(parser.getName()).second) << parser.getName();
    }
}

// Covers how controllers of the stored configuration are matched with those found. Each restart
// stores what it saw, so every expectation is relative to the one before it.
TEST_F(Monitor, PairsControllers) {
    takeController();
    // Without this the cycle would not notice yet, because the controllers are counted at
    // intervals.
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts{"A controller is no longer present"});
    EXPECT_EQ(restart(), Texts{"No controllers were found in this system"});
    returnController();
    EXPECT_EQ(restart(), Texts{"A controller was added"});

    // Another serial number in the same slot is a replacement. In the next case the slot differs
    // too, so nothing links the two, and one controller comes while the other goes.
    library->change = [](Adapter& a) { a.serialNumber = "another"; };
    EXPECT_EQ(restart(), Texts{"A controller was replaced"});
    library->change = [](Adapter& a) { a.serialNumber = "a third", a.physicalSlot = 7; };
    EXPECT_EQ(restart(), (Texts{"A controller was added", "A controller is no longer present"}));
}

TEST_F(Monitor, MakesUpForLostEvents) {
    does({"task", "107", "1", "100"});
    cycle();
    // The first task is 100 units long and ends within these 200. Its end is among the lost
    // events, so the comparison just finds it gone and reports it as stopped, not as complete.
    does({"time", "200"});
    does({"task", "107", "2", "1000"});
    does({"fail", "10"});
    does({"drop"});
    EXPECT_EQ(cycle(), (Texts{"A drive has failed", "A logical drive is critical", "The verification with repair was stopped",
                              "The verification with repair has started"}));
    cycle();
    EXPECT_EQ(cycle(), Texts());

    answers("500", "errno=5"); // events go on while the controller refuses commands
    does({"event", "42", "10"});
    EXPECT_THAT(cycle(), Contains("The backup module has lost cached data"));
    does({"fail", "12"}); // the decoder asks the controller about this event
    // The failure cannot be decoded now, but it must not be lost: it is told after the controller
    // answers again and 20 seconds have gone by.
    EXPECT_EQ(cycle(), Texts());
    answersAgain();
    monitor->pass(20s);
    EXPECT_THAT(cycle(), Contains("A drive has failed"));
}

TEST_F(Monitor, RefusedEventsCallForOneSnapshot) {
    // Replaces the fetching of events by a fixed result, at first success without any events. The
    // using declaration keeps the other overloads of getEvents visible, which the override would
    // hide.
    struct Refusing : ChangeableLib {
        using ChangeableLib::getEvents;
        Ret getEvents(const Addr&, std::uint32_t, char**) override { return result; }
        Ret result;
    };
    const auto refusing = std::make_shared<Refusing>();
    library = refusing;
    // A monitor gets its library when it is made, so a new one is needed to use the replacement.
    restart();
    cycle();
    does({"fail", "10"});
    // As long as the library claims success without events, the failed drive stays unnoticed.
    EXPECT_EQ(cycle(), Texts());
    refusing->result = Ret(retIOCTL);
    EXPECT_EQ(cycle(), (Texts{"A drive has failed", "A logical drive is critical"}));
    forget();
    cycle();
    // The library still refuses, but the snapshot has been taken, and the refusal alone must not
    // cause another request.
    EXPECT_TRUE(log().empty());
}

// A controller that disappears or returns is noticed by the count and not by an event. pass() sets
// the start of the monitor's clock back, so 20 seconds go by at once.
TEST_F(Monitor, CountsTheControllersEveryTwentySeconds) {
    cycle();
    takeController();
    EXPECT_EQ(cycle(), Texts());
    monitor->pass(20s);
    EXPECT_EQ(cycle(), Texts{"A controller is no longer present"});
    returnController();
    monitor->pass(20s);
    cycle();
    EXPECT_EQ(monitor->getControllerCount(), 1);
}

TEST_F(Monitor, FindsSilentChangesAfterTenMinutes) {
    cycle();
    // Snapshots differ from now on, but no event says so. After 500 seconds that is still unseen;
    // 100 more make the 600 at which a snapshot is taken anyway.
    library->change = [](Adapter& a) { a.copyBackEnabled = true; };
    monitor->pass(500s);
    EXPECT_EQ(cycle(), Texts());
    monitor->pass(100s);
    EXPECT_EQ(cycle(), Texts{"Copy back was enabled"});
}

// The clock stands at 7, 8, 9 and 24 hours in turn. Reminders come at 8 but not again at 9, and at
// 24 the map of the drives joins them.
TEST_F(Monitor, RemindsOfWhatLasts) {
    library->change = [](Adapter& a) { a.getLogicalDrive(0)->badBlockCount = 1; };
    does({"fail", "10"});
    cycle();
    monitor->pass(7h);
    EXPECT_EQ(cycle(), Texts());
    monitor->pass(1h);
    EXPECT_EQ(cycle(), (Texts{"One or more logical drives have bad stripes", "One or more logical drives are critical"}));
    // The second reminder is about logical drive 1, which became critical with drive 10, while the
    // bad stripes were put on drive 0 of the snapshot.
    EXPECT_EQ(events[1].address.getLogicalDriveID(), 1U);
    monitor->pass(1h);
    EXPECT_EQ(cycle(), Texts());
    monitor->pass(15h);
    const Texts daily = cycle(); // the two reminders, then the map of the drives
    // Stops the test if the number is wrong, because the next line reads the third text.
    ASSERT_EQ(daily.size(), 2U + 12);
    EXPECT_EQ(daily[2], "Controller 1, channel 0, device 8");
}

TEST_F(Monitor, LogsWhatEndedACycle) {
    struct Failing : ChangeableLib {
        using ChangeableLib::getEvents;
        Ret getEvents(const Addr&, std::uint32_t, char**) override { throw std::runtime_error(std::string("no events today")); }
    };
    library = std::make_shared<Failing>();
    restart();
    cycle();
    // The exception must end inside poll() and leave its text in the log. The search begins at a
    // closing bracket, so what stands before it in the line does not matter.
    EXPECT_NE(read("/var/log/NRMFSADebug.log").find("]\tERROR: RirRaidMonitor::poll() Exception: no events today\n"), std::string::npos);
}

TEST_F(Monitor, GoesOnWithoutAReadableConfiguration) {
    // The texts are an attribute without quotes, an empty file and a document that breaks off.
    // Even the last, which names controller 0, counts as knowing nothing, so the controller is
    // new; the second start shows that a usable file was written.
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
    // Waits for the thread at most 500 times 10 milliseconds, which is 5 seconds, and goes on as
    // soon as two events are there.
    for (int i = 0; i < 500 && running->getNumberOfEvents() < 2; ++i) usleep(10000);
    // Asks for three events where two are expected, so that one too many would show.
    events = running->getEvents(3);
    ASSERT_EQ(events.size(), 2U);
    EXPECT_EQ(events[0].code, 401);
    EXPECT_EQ(events[1].code, 301);
    EXPECT_EQ(events[1].component, "DATA");
    EXPECT_NE(running->getSmartStats().find("<"), std::string::npos);
    EXPECT_NE(xmlBuffer()->find("<Controller"), std::string::npos);
    owner.stop();
    // The monitor is still asked after its owner has stopped and let go of it, so running has to
    // keep it alive.
    EXPECT_TRUE(running->isStopped());
    EXPECT_FALSE(owner.getQorLib());
}

struct TwoControllers : MonitoredHost {
    TwoControllers() : MonitoredHost("2") {}
};

// The second controller takes over the device name of the first. Its task must go with it and be
// reported neither as stopped nor as started again.
TEST_F(TwoControllers, TasksAndEventsFollowTheirController) {
    const std::string first = folder + "/dev/uvo0", second = folder + "/dev/uvo1";
    uvosim::control({"task", second, "107", "1", "100000"});
    EXPECT_EQ(cycle(), Texts{"The verification with repair has started"});
    // The rename replaces the device of the first controller, so from here on the path in first
    // leads to the second one.
    std::filesystem::rename(second, first); // the driver was loaded without the first
    std::filesystem::remove_all(folder + "/sys/class/scsi_host/host1");
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts{"A controller is no longer present"});
    EXPECT_THAT(read(home + "NRMFSAConfig.xml"), HasSubstr("controllerID=\"0\" logicalDriveID=\"1\" adapterSerial=\"100C0FFEF\""));
    uvosim::control({"time", first, "99000"});
    // 99000 of 100000 units are 99%. A start tells the present percentage, not each ten that was
    // passed; the last 1000 units complete the task.
    EXPECT_EQ(restart(), Texts{"The verification with repair is 99% complete"});
    uvosim::control({"time", first, "1000"});
    EXPECT_EQ(cycle(), Texts{"The verification with repair is complete"});
}

TEST_F(TwoControllers, HaveTheirOwnReminders) {
    library->change = [](Adapter& a) { a.getLogicalDrive(0)->badBlockCount = 1; };
    uvosim::control({"fail", folder + "/dev/uvo1", "10"});
    cycle();
    monitor->pass(8h);
    // The hook gives both controllers a bad stripe, hence two equal texts, but a drive has failed
    // in the second one alone.
    EXPECT_EQ(cycle(), (Texts{"One or more logical drives have bad stripes", "One or more logical drives have bad stripes",
                              "One or more logical drives are critical"}));
}

TEST_F(TwoControllers, WithoutSerialNumbersHaveTheirOwnEvents) {
    // Both controllers now have the same serial number, so it cannot tell them apart. One event
    // must still give one text.
    library->change = [](Adapter& a) { a.serialNumber = "0"; };
    restart();
    cycle();
    does({"event", "42", "10"});
    EXPECT_EQ(cycle(), Texts{"The backup module has lost cached data"});
}

using ControllerEvents = MonitoredHost;

// The rows go through newsOf(), which hands the text to the next controller that is asked, once.
// Numbers may be decimal or hexadecimal: 536870912 is 0x20000000. An absent attribute counts too:
// without overheat the temperature is normal again, and without status the write cache event gives
// no text.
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

TEST_F(ControllerEvents, NameTheirSource) {
    const auto origin = [&](const char* attributes) {
        newsOf(attributes);
        // at() throws if no event came, so a missing event fails the test instead of reading past
        // the end.
        return events.at(0).source + '/' + events.at(0).component;
    };
    EXPECT_EQ(origin("eventCode=\"0x8001000\" buManagerEventCode=\"10\""), "Controller 1/Controller 1");
    // This event is passed on, but it names neither a source nor a component.
    EXPECT_EQ(origin("eventCode=\"0x8001000\" buManagerEventCode=\"9\""), "/");
    EXPECT_EQ(origin("eventCode=\"0x2000000a\" logicalDriveID=\"62\""), "Controller 1/FAST");
    EXPECT_EQ(origin("eventCode=\"0x40000a\""), "Controller 1/");
}

// Tells which events make a new snapshot necessary. Code 0x8000 with sub-code 7 depends on the
// task state: 2 needs one, 0 and 5 do not. For 0x10000000 with sub-code 2 the subtype decides,
// 0x10 against 5.
TEST_F(ControllerEvents, CallForASnapshot) {
    const struct {
        std::uint32_t code;
        int subCode, subType, taskState;
        bool needed;
    } cases[] = {{0x4, 0, 0, 5, true},        {0x10, 0, 0, 5, false},         {0x2000, 6, 0, 5, false},     {0x2000, 1, 0, 5, true},
                 {0x8000, 7, 0, 0, false},    {0x8000, 7, 0, 5, false},       {0x8000, 7, 0, 2, true},      {0x100000, 5, 0, 5, false},
                 {0x100000, 3, 0, 5, true},   {0x10000000, 2, 0x10, 5, true}, {0x10000000, 2, 5, 5, false}, {0x10000000, 4, 0, 5, true},
                 {0x8000000A, 0, 0, 5, true}, {0x8000000B, 0, 0, 5, true},    {0x40000C, 0, 0, 5, true},    {0x40000D, 0, 0, 5, true}};
    for (const auto& c : cases) {
        RirEventNRM event;
        event.eventCode = c.code;
        event.taskFunctionCode = c.subCode;
        event.subTypeCode = c.subType;
        event.taskState = c.taskState;
        // The difference of the addresses is the index of the row, which names the failing case.
        EXPECT_EQ(configNeedsRefresh({event}), c.needed) << &c - cases;
    }
}

TEST_F(ControllerEvents, HaveUniqueCodesWhenConfigured) {
    const auto code = [&] {
        // Closes the first event and opens a second inside the attributes. newsOf() adds the last
        // closing sign, so one poll gets two events.
        newsOf("eventCode=\"0x800100b\"/><event eventCode=\"0x8001009\" status=\"0\""); // the end of a rescan, and the cache
        return std::pair(events.at(0).code, events.at(1).code);
    };
    EXPECT_EQ(code(), std::pair(804, 802));
    write(home + "NRMConfig.conf", "nrm.uniqueEventCode = 1\n");
    monitor->readConfig();
    EXPECT_EQ(code().first, 804); // no other event has it
    // The code 802 is not unique to this event, so with the setting on it is replaced by one from
    // 20000 upwards.
    EXPECT_GE(code().second, 20000);
}

} // namespace
