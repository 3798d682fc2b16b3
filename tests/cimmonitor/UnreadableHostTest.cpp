// What the monitor and the cache make of a host whose controllers cannot be read for a while.
#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorCacheUtils.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "RaidModel/Interface/HardDrive.h"
#include "tests/cimcache/FailingDriver.h"
#include "tests/cimmonitor/MonitoredHost.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::ContainsRegex;
using testing::Each;
using testing::Not;
using testing::StartsWith;
using testing::UnorderedElementsAre;

namespace {

// Lets requests to simulated controllers fail and checks that silence is not taken for loss: the
// news of the monitor, the published cache and the stored configuration have to keep what was
// known, while real changes are still told. The monitor and the QorRIRInterface singleton share
// one library, which a fixture attaches and has to detach again. Some tests fail single requests
// by their position, others refuse one kind of request or the pages of an enclosure, and most then
// let the controller answer again to see that nothing false or repeated follows.
class UnreadableHost : public MonitoredHost {
protected:
    UnreadableHost() : MonitoredHost("2") {
        // The long task gives the cache its one job, the last of the five expected counts. The
        // cycle uses up the news of its start.
        does({"task", "107", "1", "100000"});
        cycle();
        interface.attach(library);
        interface.refreshSmartProperties();
    }
    // The interface outlives the test, so it must not keep this library for the next one.
    ~UnreadableHost() override { interface.attach(nullptr); }

    // How many objects of each kind the cache and the stored configuration have.
    using Counts = std::vector<std::size_t>;
    // The order of the kinds is the order of the expected numbers: controllers, drives, pools,
    // enclosures, jobs.
    static Counts cached() {
        Counts counts;
        for (const auto type : {QOR_CONTROLLER, QOR_PHYSICAL_DEVICE, QOR_STORAGE_POOL, QOR_ENCLOSURE, QOR_JOB})
            counts.push_back(QorCacheManager::published().instances(type).size());
        return counts;
    }
    Counts stored() const {
        const std::string text = read(home + "NRMFSAConfig.xml");
        Counts counts;
        // The space after each name keeps longer element names that begin alike out of the count.
        for (const char* tag : {"<Controller ", "<HardDrive ", "<LogicalDrive "}) {
            counts.push_back(0);
            for (auto at = text.find(tag); at != text.npos; at = text.find(tag, at + 1)) ++counts.back();
        }
        return counts;
    }

    // Runs the step with every nth of its driver requests failing in turn, alone and with all behind it. In the second case a controller
    // may fall silent, and all is as before when it answers again.
    void losesNothing(int nth, const std::function<Texts()>& step) {
        // Words that would announce a loss. Other texts, such as the progress of the running task,
        // may appear.
        const auto noLoss = Each(Not(ContainsRegex("removed|added|no longer|failed|offline|critical|stopped|disabled")));
        // An undisturbed run tells how many requests the step sends, and so how many positions
        // there are to fail.
        const int count = FailingDriver::during(FailingDriver::none, step);
        // With nth 7 the positions are 4, 11, 18 and so on; with 1 it is every position from 4 on.
        for (int k = 4; k < count; k += nth) {
            for (const bool lasting : {false, true}) {
                SCOPED_TRACE(std::to_string(k) + (lasting ? " and all later ones" : ""));
                FailingDriver::during(
                    k, [&] { EXPECT_THAT(step(), noLoss); }, lasting);
                // After a lasting failure the step runs once more with all requests working. After
                // a single failure it gets no second chance, so the step itself must have coped
                // before the counts are compared.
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
        // Without a forced update the cycle would not be sure to read the whole configuration, and
        // few requests would be there to fail.
        monitor->forceCacheUpdate();
        return cycle();
    });
}

TEST_F(UnreadableHost, TheCacheKeepsWhatItHas) {
    // The comma drops the result code and returns an empty list, so the check for words of loss
    // has nothing to find here and the counts decide.
    losesNothing(7, [&] { return interface.initialize(true, false, true), Texts(); });
    losesNothing(1, [&] { return interface.initialize(true, true), Texts(); }); // the jobs alone
}

TEST_F(UnreadableHost, AStartFindsWhatWasStored) {
    // Each start reads what the one before it has stored, so a gap written to the file would show
    // as news in a later round.
    losesNothing(11, [&] { return restart(); });
}

// One controller of four is dead. The others answer, change and report as if it were not there.
class OneOfFour : public MonitoredHost, public testing::WithParamInterface<bool> {
protected:
    OneOfFour() : MonitoredHost("4") { cycle(); }
    // Requests of the third controller fail from now on, but its device stays. It is therefore
    // reported as changed in its state and not as gone.
    void dies() {
        for (const char* request : {"500", "700", "701", "703", "704", "706", "803", "916"})
            uvosim::control({"override", folder + "/dev/uvo2", request, "errno=5"});
    }
};

TEST_P(OneOfFour, CostsTheOthersNothing) {
    const bool fromTheStart = GetParam();
    dies();
    // A running monitor needs the 20 seconds to notice the death; a new one sees it when it
    // starts.
    if (!fromTheStart) monitor->pass(20s);
    EXPECT_EQ(fromTheStart ? restart() : cycle(), Texts{"The state of a controller has changed"});
    EXPECT_EQ(restart(), Texts());
    cycle();

    forget();
    for (int i = 0; i < 5; ++i) EXPECT_EQ(cycle(), Texts());
    // Five idle cycles stay below ten requests in all, so the dead controller does not cause the
    // others to be read again and again.
    EXPECT_LT(log().size(), 10U); // the questions for events
    // The controller behind the dead one in the enumeration must still be there.
    EXPECT_THAT(*xmlBuffer(), ContainsRegex("controllerID=\"3\""));

    does({"pull", "15"});
    EXPECT_EQ(cycle(), Texts{"A drive was removed"});
    EXPECT_EQ(restart(), Texts());
    cycle();

    QorRIRInterface& interface = QorRIRInterface::getInstance(); // a client sees its own change at once
    interface.attach(library);
    EXPECT_EQ(library->setAlarmState(Addr(0), alarmOff), Ret());
    // No cycle of the monitor runs between the change and this call, so the new alarm state has to
    // get into the cache by the interface's own refresh.
    EXPECT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS);
    std::uint16_t alarm = 0;
    EXPECT_EQ(getCacheProperty("ADAlarmState", std::uint16_t{0}, alarm), FSAIF_SUCCESS);
    EXPECT_EQ(alarm, alarmOff);
    // This fixture has no destructor that detaches the library, so the test does it.
    interface.attach(nullptr);

    uvosim::control({"override", folder + "/dev/uvo2", "clear"});
    uvosim::control({"fail", folder + "/dev/uvo2", "10"});
    monitor->pass(20s);
    // The first text is left from the client's own change, which no cycle has seen until now. The
    // rest is about the controller that answers again and the drive that fails in it.
    EXPECT_EQ(cycle(), (Texts{"The audible alarm was disabled", "The state of a controller has changed", "A controller was replaced",
                              "A drive has failed", "A logical drive is critical"}));
}
// Runs the test twice: false lets the controller die under a running monitor, true before a new
// one starts.
INSTANTIATE_TEST_SUITE_P(, OneOfFour, testing::Bool());

// Neither the enumeration nor the controller itself tells a number.
TEST_F(UnreadableHost, AControllerWithoutANumberThatDiesAloneIsNoticed) {
    const auto second = [&](std::vector<std::string> words) {
        words.insert(words.begin(), {"override", folder + "/dev/uvo1"});
        uvosim::control(words);
    };
    // Clears older overrides first, because this is also used to bring the controller back after
    // its death. Then the words of the number are zeroed in both answers that could tell it.
    const auto livesWithoutANumber = [&] {
        second({"clear"});
        second({"703", "w17=0", "w18=0"});
        second({"500/2/87", "w14=0", "w15=0"});
    };
    livesWithoutANumber();
    restart();
    cycle();
    const auto requests = [&] { return uvosim::controller(1).requests; };
    const auto before = requests();
    monitor->pass(20s);
    EXPECT_EQ(cycle(), Texts());
    // A controller without a number must not look like a new one at every count, which would have
    // it read completely each time.
    EXPECT_LT(requests() - before, 10U);

    second({"clear"});
    // The controller fails in the enumeration too, so the monitor has no number by which to notice
    // that something is different.
    for (const char* request : {"500", "703"}) second({request, "errno=5"});
    monitor->pass(20s);
    // Stops here if the text is missing, since the next lines read the first event.
    ASSERT_EQ(cycle(), Texts{"The state of a controller has changed"});
    EXPECT_EQ(events[0].type, eventError);
    EXPECT_NE(events[0].recommendedAction, "");

    livesWithoutANumber();
    monitor->pass(20s);
    ASSERT_THAT(cycle(), Contains("The state of a controller has changed"));
    // The same text serves for both directions; the type and the recommended action tell the good
    // news from the bad. Other texts may come along, but the state has to be the first.
    EXPECT_EQ(events[0].type, eventInformation);
    EXPECT_EQ(events[0].recommendedAction, "");
}

// Its enclosures cannot be read any more.
TEST_F(UnreadableHost, WhatWasKnownOfAControllerCountsOn) {
    // Only the enclosures are refused. The counts still include them and the drives, taken from
    // what was known earlier.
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
    // While the gap lasts the failure is told one cycle late. It must not come again when the
    // enclosures can be read, as the last cycle shows.
    EXPECT_EQ(cycle(), (Texts{"A drive has failed", "A logical drive is critical"}));
    answersAgain();
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts());
}

TEST_F(UnreadableHost, EnclosuresThatAreKnownByNameRaiseNoAlarm) {
    const auto byName = [&] { does({"override", "500/12/458752", "w4=99", "w5=0"}); };
    byName();
    monitor->forceCacheUpdate();
    EXPECT_EQ(cycle(), Texts());
    // Now the pages are refused on top of the changed answer. Several updates in a row show that
    // the gap does not turn into news later.
    answers("500/12/0x642002", "w0=21"); // their pages
    for (int i = 0; i < 3; ++i) {
        monitor->forceCacheUpdate();
        EXPECT_EQ(cycle(), Texts());
    }
}

TEST_F(UnreadableHost, DrivesThatCannotBeReadRaiseNoAlarm) {
    answers("500/2/248", "errno=5");
    for (int i = 0; i < 3; ++i) {
        monitor->forceCacheUpdate();
        EXPECT_EQ(cycle(), Texts());
    }
    // The configuration stored during the gap must not make a new monitor believe that drives have
    // come or gone.
    EXPECT_EQ(restart(), Texts());
}

TEST_F(UnreadableHost, ARefreshWithGapsIsTriedAgain) {
    RirIfEventManager& manager = RirIfEventManager::getInstance();
    does({"pull", "15"});
    answers("500/12", "errno=5"); // its enclosures: what was known before counts on
    manager.eventUpdateCache(false, true);
    // Drive 15 is already pulled, but with the enclosures silent the refresh keeps all 24 drives.
    EXPECT_EQ(cached()[1], 24U);
    answersAgain();
    ASSERT_TRUE(manager.initEventProcessThread());
    // The event is about jobs, yet the number of drives has to fall, so the incomplete refresh
    // must still be pending.
    manager.pushEvent({uPollEvent::jobs, 0, true}); // spares the pause
    // Waits at most 200 times 50 milliseconds, which is 10 seconds. The thread is ended before the
    // result is checked.
    for (int i = 0; i < 200 && cached()[1] != 23; ++i) std::this_thread::sleep_for(50ms);
    manager.terminateEventProcessThread();
    EXPECT_EQ(cached()[1], 23U);
}

// With a degraded logical drive, healthy ones, and settings that differ from their defaults.
class PartlyReadable : public MonitoredHost {
protected:
    // A value that falls back to its default when a query fails would go unseen if it were the
    // default already, hence the changed settings. The refresh at the end uses up their news and
    // fills the cache.
    PartlyReadable() {
        does({"fail", "10"});
        EXPECT_EQ(library->setDataScrubActive(Addr(0), true), Ret());
        EXPECT_EQ(library->setDataScrubRate(Addr(0), 77), Ret());
        EXPECT_EQ(library->setCopyBack(Addr(0), true), Ret());
        interface.attach(library);
        interface.refreshSmartProperties();
        refresh();
    }
    ~PartlyReadable() override { interface.attach(nullptr); }

    // Updates the monitor first and the cache after it, and collects the news of all rounds. A
    // second round shows what would be told twice or late.
    Texts refresh(int times = 1) {
        Texts all;
        for (int i = 0; i < times; ++i) {
            monitor->forceCacheUpdate();
            const Texts texts = cycle();
            all.insert(all.end(), texts.begin(), texts.end());
            interface.initialize(true);
        }
        return all;
    }

    // Each kind of request that a refresh sends, as an override names it.
    std::set<std::string> kinds() {
        refresh();
        // The first refresh takes care of requests that are sent just once; those of the second
        // are recorded.
        forget();
        refresh();
        std::set<std::string> names;
        for (const uvosim::Sent& one : log()) {
            const bool isFib = one.request == FSACTL_SENDFIB || one.request == FSACTL_SEND_LARGE_FIB;
            const std::string name = std::to_string(isFib ? one.fib.command : one.request);
            const bool isContainer = isFib && one.fib.command == FIB_CONTAINER;
            // Container commands are told apart by their first two words, so words 2 and 248 give
            // a name of the form 500/2/248. Everything else is named by its command or request
            // number alone, and the set drops repetitions.
            names.insert(isContainer ? name + "/" + std::to_string(one.fib.word(0)) + "/" + std::to_string(one.fib.word(1)) : name);
        }
        return names;
    }

    using Views = std::vector<QorCacheManager::Instances>;
    // The order matters to difference(), which goes through the kinds one after another. Jobs are
    // left out.
    static Views shown() {
        Views all;
        for (const auto type : {QOR_CONTROLLER, QOR_PHYSICAL_DEVICE, QOR_STORAGE_POOL, QOR_STORAGE_VOLUME, QOR_ENCLOSURE})
            all.push_back(QorCacheManager::published().instances(type));
        return all;
    }
    // The first property that differs.
    static std::string difference(const Views& before, const Views& now) {
        for (std::size_t type = 0; type < before.size(); ++type) {
            // Objects are compared by their position, so the numbers must agree before the second
            // list is indexed.
            if (before[type].size() != now[type].size()) return "views of kind " + std::to_string(type);
            for (std::size_t i = 0; i < before[type].size(); ++i)
                for (const auto& property : before[type][i]->properties()) {
                    if (property.name() == "CSfeatPropValues") continue; // who refuses a query lacks the capability
                    // A property that has disappeared counts as a difference; one that is new does
                    // not, because the loop follows the older view.
                    const auto* present = now[type][i]->getPropertyByName(property.name());
                    if (!present || !present->equals(property)) return property.name();
                }
        }
        return "";
    }

    QorRIRInterface& interface = QorRIRInterface::getInstance();
};

// A new process knows only what was stored.
TEST_F(PartlyReadable, StartsWithoutFalseNews) {
    for (const std::string& kind : kinds()) {
        SCOPED_TRACE(kind);
        answers(kind, "errno=5");
        // The interface has to let go of the old library, and the monitor gets a new one, so
        // nothing that was read earlier survives in memory.
        interface.attach(nullptr);
        library = std::make_shared<ChangeableLib>();
        const Texts told = restart();
        // Some kinds are so basic that the whole controller counts as failed without them. Its
        // changed state is then proper news, so nothing is expected of that case.
        if (library->getAdapter(0)->getAdapterStatus() == controllerOptimal) {
            EXPECT_EQ(told, Texts());
            interface.attach(library);
            EXPECT_EQ(refresh(2), Texts());
            answersAgain();
            EXPECT_EQ(refresh(2), Texts());
        }
        answersAgain();
        interface.attach(library);
        // Uses up whatever the return of the controller brings, so that the next kind starts from
        // a quiet state.
        refresh(2);
    }
}

TEST_F(PartlyReadable, ShowsWhatChangesWhileAnEnclosureIsSilent) {
    const Views known = shown();
    // From here on the pages of the enclosures are refused. Changes that do not depend on them
    // have to come through all the same.
    answers("500/12/0x642002", "w0=21");
    EXPECT_EQ(refresh(2), Texts());
    does({"task", "2", "15", "100000"});
    refresh();
    EXPECT_TRUE(library->getAdapter(0)->drivesAt(0, 15).at(0)->getTaskInProgress()) << "nobody may use a drive that is being erased";
    // The terminating zero is copied along, so of "DATA" nothing remains visible behind "NEW".
    std::ranges::copy("NEW", uvosim::controller().ld[1].info.name);
    EXPECT_EQ(refresh(), Texts{"The name of a logical drive has changed from \"DATA\" to \"NEW\""});
    // Controllers and drives are compared before the pools, so a drive that had lost its slot
    // would be named here instead.
    EXPECT_EQ(difference(known, shown()), "SPElementName") << "drives keep their slots";
}

struct SilentEnclosure : PartlyReadable {
    void fan(const char* isBroken) const { does({"set", "brokenfan", isBroken}); }

    // Each of the two enclosures has seven pages. First so many of them come, and so many do not; then so many come before the next do not.
    struct Silence {
        int told, refused, next;
        const char* how;
    };
    // Sets sixteen overrides, each beginning where the one before it leaves off. With {0, 1, 7}
    // they skip 0, 7, 14 and so on to 105 pages, and each refuses one.
    void falls(const Silence& silence) const {
        for (int i = 0; i < 16; ++i)
            does({"override", "500/12/0x642002", "skip=" + std::to_string(silence.told + i * silence.next),
                  "times=" + std::to_string(silence.refused), silence.how});
    }
};

// Who heard that a fan has failed hears when it works again, and hears nothing twice.
TEST_F(SilentEnclosure, LeavesItsAlarmsAsTheyWere) {
    const Silence silences[] = {
        {0, 1000, 0, "w0=21"}, // no page comes
        {0, 1000, 0, "w0=23"}, // both are offline
        {1, 6, 1, "w0=20"},    // they only tell which pages they have
        {0, 1, 7, "w0=20"},    // the second one tells all
    };
    for (const Silence& silence : silences)
        for (const bool providerStarts : {false, true}) {
            SCOPED_TRACE(std::to_string(&silence - silences) + (providerStarts ? ", and a provider starts" : ""));
            fan("on");
            EXPECT_EQ(refresh(), Texts{"Fan 1 has failed"});
            // First the fan stays broken during the silence, which must not be told again; then it
            // is repaired during the silence, which must be told afterwards. The second pass
            // leaves a working fan for the next round.
            for (const auto& [isBroken, news] : {std::pair("on", Texts()), {"off", Texts{"Fan 1 works again"}}}) {
                falls(silence);
                // Gives the logical drive a name that differs from the last one in every pass.
                // That makes one text in two refreshes, so a second would come from the silence.
                std::strcpy(uvosim::controller().ld[1].info.name, isBroken); // something else is new
                EXPECT_EQ(refresh(2).size(), 1U);
                for (const auto& element : QorCacheManager::published().instances(QOR_SES_ELEMENT))
                    EXPECT_THAT(element->getPropertyByName("DeviceID")->getStringValue().values[0], StartsWith("0_0_31_"));
                // Blinking an enclosure that does not answer must be reported as an error.
                EXPECT_NE(library->identifyDevice(Addr(0, kUnset, kUnset, 0, 30, kUnset64, kUnset, kUnset), identifyBlink), Ret());
                if (providerStarts) {
                    answersAgain();
                    // The overrides count pages and have been partly used up by the refreshes, so
                    // they are set afresh for the start.
                    falls(silence);
                    interface.attach(nullptr);
                    library = std::make_shared<ChangeableLib>();
                    // The new monitor knows of the alarm from the stored configuration alone, and
                    // has to keep it without telling it.
                    EXPECT_EQ(restart(), Texts());
                    interface.attach(library);
                }
                fan(isBroken);
                answersAgain();
                EXPECT_EQ(refresh(), news);
            }
        }
}

TEST_F(SilentEnclosure, HidesNoAlarmOfAnother) {
    // The seven pages of the first enclosure come, and the first page of the second does not. The
    // fan belongs to an enclosure that can be read, so its alarm must come at once.
    falls({7, 1, 7, "w0=20"});
    refresh();
    fan("on");
    EXPECT_EQ(refresh(), Texts{"Fan 1 has failed"});
    fan("off");
    EXPECT_EQ(refresh(), Texts{"Fan 1 works again"});
}

// Whatever the controller does not tell any more stays as it was known, and what happens to other drives is told, once.
TEST_F(PartlyReadable, TellsNoNewsThatIsNone) {
    const std::set<std::string> all = kinds();
    // A copy of the simulated hardware as it is now, since every round fails one drive and pulls
    // another.
    const auto start = std::make_unique<uvosim::State>(uvosim::controller());
    const Views known = shown();
    for (const std::string& kind : all)
        for (const char* failure : {"errno=5", "w0=5"}) { // by the driver, by the firmware
            // A refusal by the firmware is written into a word of the answer and is tried for the
            // container commands; for other requests the driver's error is the one case.
            if (!kind.starts_with("500/") && failure[0] == 'w') continue;
            SCOPED_TRACE(kind + " " + failure);
            answers(kind, failure);
            const Texts falseNews = refresh(2);
            const bool isSilent = library->getAdapter(0)->getAdapterStatus() != controllerOptimal; // then that is all it shows
            if (!isSilent) {
                EXPECT_EQ(falseNews, Texts());
                // The cache, too, must show every property as before, not just the same number of
                // objects.
                EXPECT_EQ(difference(known, shown()), "");
                does({"fail", "8"});
                does({"pull", "15"});
                Texts news = refresh(2);
                EXPECT_THAT(news, Contains("A logical drive is critical")) << "at once";
                answersAgain();
                const Texts late = refresh(2);
                news.insert(news.end(), late.begin(), late.end());
                // The news from before and after the return is taken together, since some may come
                // late. The matcher accepts any order but no repetition.
                EXPECT_THAT(news, UnorderedElementsAre("A drive has failed", "A logical drive is critical", "A drive was removed"));
            }
            answersAgain();
            // Through the cast only the State part of the controller is assigned; what the derived
            // type adds is not touched.
            static_cast<uvosim::State&>(uvosim::controller()) = *start;
            // Restoring the hardware looks like new changes to the monitor, so their news is used
            // up before the next round.
            refresh(2);
        }
}

} // namespace
