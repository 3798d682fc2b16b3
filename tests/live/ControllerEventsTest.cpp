// Events of a controller, as text and as records.
#include "storlib/util/StorEvent.h"
#include "tests/live/LiveController.h"

namespace {

class ControllerEvents : public LiveController {
protected:
    std::string text() {
        std::string events;
        EXPECT_EQ(controller().getEvents(events), Ret());
        return events;
    }
    void expectAttributes(const std::string& events, const std::vector<std::string>& attributes) {
        for (const std::string& attribute : attributes)
            EXPECT_NE(events.find(' ' + attribute), events.npos) << attribute << " in " << events;
    }
};

TEST_F(ControllerEvents, NothingPendingIsAnEmptyLog) {
    text();
    EXPECT_EQ(text(), "<eventlog>\n</eventlog>\n");
}

TEST_F(ControllerEvents, NameTheirObjectAndSubCode) {
    text();
    does({"event", "13", "0", "1", "1"}); // a fan of enclosure 0 fails
    expectAttributes(text(), {"eventCode=\"8192\"", "eventType=\"RIR_EM_ENCLOSURE_MANAGEMENT\"", "controllerID=\"0\"",
                              "enclosureEventCode=\"1\"", "enclosureEventType=\"RIR_ECM_FAN_FAILURE\""});
}

TEST_F(ControllerEvents, GoOnAfterEventsWereLost) {
    text();
    does({"drop"});
    std::string events;
    const Ret result = controller().getEvents(events);
    EXPECT_EQ(result.getReturn(), retSuccess);
    EXPECT_EQ(result.getAPIReturn(), RIR_STS_EVENTS_LOST); // only a new snapshot tells what happened
    EXPECT_TRUE(events.starts_with("<eventlog>\n") && events.ends_with("</eventlog>\n")) << events;
    text();
}

TEST_F(ControllerEvents, AreNotLostWithAFailureBehindThem) {
    text();
    does({"event", "13", "0", "1", "1"});
    does({"fail", "10"}); // names a logical drive, about which the controller is asked
    answers("500/2", "errno=5");
    expectAttributes(text(), {"enclosureEventCode=\"1\""});
}

TEST_F(ControllerEvents, RecordsHoldWhatTheTextSays) {
    text();
    does({"task", "101", "1"});
    StorEventCollection events(0, 4, 0);
    ASSERT_EQ(library.getEvents(Addr(0), events), Ret());
    const auto job = std::ranges::find(events.events, std::int32_t{RIR_EM_JOB_PROGRESS}, &StorEvent::eventCode);
    ASSERT_NE(job, events.events.end());
    EXPECT_EQ(job->eventType, "RIR_EM_JOB_PROGRESS");
    EXPECT_EQ(job->address.getAdapterID(), 0u);
    EXPECT_EQ(job->address.getLogicalDriveID(), 1u);
    EXPECT_EQ(job->subEventCode, RIR_TF_CTR_ZERO);
    EXPECT_EQ(job->subEventType, "RIR_TF_CTR_ZERO");
    EXPECT_TRUE(job->attributes.Exists("taskID"));

    does({"event", "50"});
    StorEventCollection further(0, 4, 0);
    ASSERT_EQ(library.getEvents(Addr(0), further), Ret());
    constexpr auto cacheChange = static_cast<std::int32_t>(RIR_CONTAINER_CACHE_CHANGE); // one of those above 0x7FFFFFFF
    EXPECT_NE(std::ranges::find(further.events, cacheChange, &StorEvent::eventCode), further.events.end());
}

} // namespace
