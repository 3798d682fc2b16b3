// What the monitor reports of background tasks.
#include <algorithm>

#include "tests/cimmonitor/MonitoredHost.h"

namespace {

class Tasks : public MonitoredHost {
protected:
    // Composes a controller event from its attributes and returns the news that it causes. The
    // progress is in tenths of a percent, so 500 is 50%. The same id by default makes successive
    // calls speak of one task.
    Texts task(const std::string& object, int function, int state, int tenths, int specific = 0, int id = 5) {
        const auto number = [](const std::string& name, int value) { return ' ' + name + "=\"" + std::to_string(value) + '"'; };
        return newsOf(object + number("eventCode", 0x8000) + number("taskID", id) + number("taskFunctionCode", function) +
                      number("taskState", state) + number("tenthsOfAPercent", tenths) + number("taskSpecific2", specific));
    }
};

TEST_F(Tasks, AreFollowedThroughTheControllersEvents) {
    constexpr auto logical = "logicalDriveID=\"62\"", drive = "controllerID=\"0\" channelID=\"0\" deviceID=\"14\"";
    // The steps build on each other, so their order matters. Progress of 50.9% is no news after
    // 50%. A different kind of task under the same ID ends the old one: with specific 2 the
    // verification with repair is stopped and a plain verification starts. A second abort finds no
    // task and is silent.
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

TEST_F(Tasks, OfMembersCountAsOne) {
    does({"task", "105", "63", "20"}); // the two mirrors of logical drive 2
    does({"task", "105", "62", "60"});
    EXPECT_EQ(cycle(), Texts{"The verification with repair has started"});
    const auto ends = [&] { return std::ranges::count(cycle(), "The verification with repair is complete"); };
    // After 30 the shorter task of 20 has ended but the one of 60 has not, so nothing is complete
    // yet. Another 40 makes 70, and the end is reported once for both.
    does({"time", "30"});
    EXPECT_EQ(ends(), 0);
    does({"time", "40"});
    EXPECT_EQ(ends(), 1);
}

TEST_F(Tasks, FailWhenOneMemberFails) {
    constexpr int rebuild = 17, running = 0, complete = 2, failed = 3;
    const auto member = [&](int container, int state) {
        // The container's number also serves as the task ID, so that the two members have separate
        // tasks.
        return task("logicalDriveID=\"" + std::to_string(container) + '"', rebuild, state, 0, 0, container);
    };
    const auto startBoth = [&] {
        // The first member announces the rebuild; the second joins it in silence.
        EXPECT_EQ(member(62, running), Texts{"The rebuild has started"});
        EXPECT_EQ(member(63, running), Texts());
    };

    startBoth();
    does({"task", "105", "63", "10"}); // the other member is still at work
    // A failure is reported at once, without waiting for the other member, whose later success
    // must then stay silent.
    EXPECT_EQ(member(62, failed), Texts{"The rebuild has failed"});
    does({"time", "20"});
    EXPECT_EQ(member(63, complete), Texts());

    startBoth(); // both have ended by the time the monitor hears of the first
    EXPECT_EQ(member(62, complete), Texts{"The rebuild is complete"});
    // The first member's success was already reported, but the failure of the second still has to
    // come through.
    EXPECT_EQ(member(63, failed), Texts{"The rebuild has failed"});

    startBoth();
    EXPECT_EQ(member(62, complete), Texts{"The rebuild is complete"});
    EXPECT_EQ(member(63, complete), Texts());
}

TEST_F(Tasks, AreRememberedOverARestart) {
    // The times add up: 5500 of 10000 gives 55%, and another 5000 passes the end. As no monitor
    // saw how the task ended, it is reported as stopped.
    const struct {
        std::vector<std::string> happens;
        Texts news;
    } steps[] = {
        {{"task", "101", "1", "10000"}, {"The initialization has started"}}, // so long that the test's own time is no percent
        {{"time", "0"}, {}},
        {{"time", "5500"}, {"The initialization is 55% complete"}},
        {{"time", "5000"}, {"The initialization was stopped"}},
        {{"time", "0"}, {}},
    };
    for (const auto& step : steps) {
        does(step.happens);
        EXPECT_EQ(restart(), step.news) << &step - steps;
    }
    does({"task", "3", "10", "100000"}); // on a drive in use
    EXPECT_EQ(cycle(), Texts{"The verification has started"});
    EXPECT_EQ(restart(), Texts());
}

TEST_F(Tasks, AreNotForgottenWhileNobodyAnswers) {
    // A library whose list of tasks can be made to fail on demand, while the rest behaves as in
    // ChangeableLib.
    struct Refusing : ChangeableLib {
        Ret getTasks(const Addr& device, ProgressCollection& tasks) override {
            return refuses ? Ret(retIOCTL) : ChangeableLib::getTasks(device, tasks);
        }
        bool refuses = false;
    };
    // Keeps the exact type at hand, so that refuses can be set while the monitor uses the same
    // object through library.
    const auto refusing = std::make_shared<Refusing>();
    library = refusing;
    restart();
    does({"task", "107", "1", "1000"});
    EXPECT_EQ(cycle(), Texts{"The verification with repair has started"});
    does({"drop"}); // what it reported meanwhile is lost
    refusing->refuses = true;
    EXPECT_EQ(cycle(), Texts());
    cycle();
    // The end of an unknown task is silent, so this text shows that the task was kept through both
    // cycles without an answer.
    EXPECT_EQ(task("logicalDriveID=\"1\"", 9, 3, 0), Texts{"The verification with repair has failed"});
}

TEST_F(Tasks, ThatWereFoundAtTheStartAreFollowedToTheirEnd) {
    does({"task", "107", "1", "100"});
    ASSERT_EQ(library->startHardDriveTask(Addr(0, kUnset, kUnset, 0, 14, kUnset64, kUnset, kUnset), driveTaskVerify), Ret());
    EXPECT_EQ(restart(), (Texts{"The verification with repair has started", "The verification has started"}));
    // Passes the end of tasks that last 100 and leaves out the texts on progress, so that just the
    // endings are compared.
    const auto ends = [&] {
        does({"time", "110"});
        Texts texts = cycle();
        std::erase_if(texts, [](const std::string& text) { return text.find('%') != std::string::npos; });
        return texts;
    };
    EXPECT_EQ(ends(), (Texts{"The verification with repair is complete", "The verification is complete"}));

    does({"fail", "8"});
    does({"task", "110", "0", "100"}); // the spare takes its place
    EXPECT_EQ(restart(), (Texts{"A drive has failed", "The rebuild has started"}));
    // The rebuild has also restored the logical drive, and that is reported before the end of the
    // task.
    EXPECT_EQ(ends(), (Texts{"A logical drive is in a normal state again", "The rebuild is complete"}));
}

} // namespace
