// Jobs of the simulated controller as tasks: listed, suspended, stopped, waited for and followed.
#include "tests/api/SimulatedHost.h"

namespace {
// Drives jobs in the simulator with does(), moves its clock with the "time" command and checks the
// answers of the Rir task calls. A job gives no number when it starts, so start() takes it from
// list(), and the tests then pass it to details(), RirTask() or a wait. requests() looks at the
// other side, at what was sent for a call. The follower test shares the global vector calls with
// the callback follow(), so it has to be cleared before each step that is compared.
constexpr std::uint32_t raid1 = 0, raid5 = 1, onlyAif = 700;
constexpr int suspend = 0, resume = 1, stop = 2;

class Tasks : public SimulatedHost {
protected:
    // Starts a job and returns its number.
    std::uint32_t start(std::uint32_t type, std::uint32_t object, const char* seconds = "100") {
        does({"task", std::to_string(type), std::to_string(object), seconds});
        // The highest number in the list is taken for the new job, so numbers have to grow with
        // each start.
        std::uint32_t newest = 0;
        for (const auto& task : list()) newest = std::max(newest, task.taskId);
        return newest;
    }
    std::vector<RIR_TASK_DESCRIPTOR> list() {
        // The buffer's size goes in as bytes, and count comes back as the number of entries, so
        // resize() cuts off the unused ones of the 29.
        std::vector<RIR_TASK_DESCRIPTOR> tasks(29);
        std::uint32_t count = 0;
        EXPECT_EQ(RirGetTaskList(handle, nullptr, nullptr, tasks.data(), &count, 29 * sizeof(RIR_TASK_DESCRIPTOR)), 1U);
        tasks.resize(count);
        return tasks;
    }
    RIR_TASK_INFO details(std::uint32_t task) {
        RIR_TASK_INFO info;
        EXPECT_EQ(RirGetTaskDetails(handle, task, &info), 1U);
        return info;
    }
    std::size_t requests(std::uint32_t request) const {
        auto list = sent(onlyAif);
        return std::size_t(std::ranges::count_if(list, [&](const uvosim::Sent& one) { return one.fib.word(0) == request; }));
    }
};

TEST_F(Tasks, ListNamesTheObjects) {
    start(105, raid1);
    start(3, 10);
    start(400, 0);
    const auto all = list();
    ASSERT_EQ(all.size(), 3U);
    EXPECT_EQ(all[0].taskFunction, RIR_TF_CTR_MSCRUB);
    EXPECT_EQ(all[0].container, (tag_RIR_CONTAINER{raid1, 0x00010000, 0x00C0FFEE}));
    EXPECT_EQ(all[0].device.kind, 1U);
    EXPECT_EQ(all[1].taskFunction, RIR_TF_SD_VERIFY);
    EXPECT_EQ(all[1].device.target, 10U);
    // A task on a disk has no container, which shows as the number 0xFFFFFFFF.
    EXPECT_EQ(all[1].container.number, 0xFFFFFFFF);
    EXPECT_EQ(all[2].taskFunction, RIR_TF_ADAPTER_VERIFY);

    RIR_STORAGE_DEVICE device;
    device.target = 10;
    const tag_RIR_CONTAINER mirror{raid1, 0, 0}, other{raid5, 0, 0};
    std::uint32_t count = 0;
    RIR_TASK_DESCRIPTOR one;
    EXPECT_EQ(RirGetTaskList(handle, &device, nullptr, &one, &count, sizeof one), 1U);
    EXPECT_EQ(one.taskFunction, RIR_TF_SD_VERIFY);
    // Without a buffer the call still counts: one task on raid1, none on raid5.
    EXPECT_EQ(RirGetTaskList(handle, nullptr, &mirror, nullptr, &count, 0), 1U);
    EXPECT_EQ(count, 1U);
    EXPECT_EQ(RirGetTaskList(handle, nullptr, &other, nullptr, &count, 0), 1U);
    EXPECT_EQ(count, 0U);
    // There is room for one of three tasks: the result is 5, yet count says 3, which a caller
    // needs for a larger buffer.
    EXPECT_EQ(RirGetTaskList(handle, nullptr, nullptr, &one, &count, sizeof one), 5U);
    EXPECT_EQ(count, 3U);
    // A device and a container together are refused, as one filter at most is allowed.
    EXPECT_EQ(RirGetTaskList(handle, &device, &mirror, &one, &count, sizeof one), 7U);
}

TEST_F(Tasks, AreSuspendedResumedAndStopped) {
    const std::uint32_t task = start(107, raid5);
    does({"time", "50"});
    EXPECT_EQ(details(task).state, 0U);
    // 50 of 100 seconds are half the job, and progress counts in thousandths: 500.
    EXPECT_NEAR(details(task).progress, 500, 20);
    EXPECT_EQ(RirTask(handle, task, suspend), 1U);
    EXPECT_EQ(details(task).state, 1U);
    EXPECT_EQ(RirTask(handle, task, suspend), 112U);
    EXPECT_EQ(RirTask(handle, task, resume), 1U);
    EXPECT_EQ(RirTask(handle, task, resume), 113U);
    EXPECT_EQ(RirTask(handle, task, stop), 1U);
    EXPECT_TRUE(list().empty());
    RIR_TASK_INFO info;
    // A task that has ended gives 111, a number that was not given out yet gives 100.
    EXPECT_EQ(RirGetTaskDetails(handle, task, &info), 111U);
    EXPECT_EQ(RirTask(handle, task, stop), 111U);
    EXPECT_EQ(RirGetTaskDetails(handle, task + 1, &info), 100U);
    // The task has ended, yet the answer is 92 and not 111: the command is checked before the
    // task.
    EXPECT_EQ(RirTask(handle, task, 3), 92U);
}

TEST_F(Tasks, SomeCannotBeSuspendedOrAreEndedByTheLibrary) {
    const std::uint32_t verify = start(3, 10), format = start(303, raid5);
    forget();
    EXPECT_EQ(RirTask(handle, verify, suspend), 155U);
    EXPECT_EQ(RirTask(handle, format, resume), 367U);
    // Both refusals come from the library, as neither request reached the controller.
    EXPECT_EQ(requests(105) + requests(106), 0U);
    EXPECT_EQ(RirTask(handle, format, stop), 1U);
    // Stopping a format goes out as request 110 instead of 104.
    EXPECT_EQ(requests(104), 0U);
    EXPECT_EQ(requests(110), 1U);
}

TEST_F(Tasks, AWaitEndsWithTheTaskAlthoughNobodyReportsIt) {
    const std::uint32_t task = start(107, raid5, "10");
    EXPECT_EQ(RirWaitForTaskComplete(handle, task, nullptr, nullptr), 1U);
    EXPECT_TRUE(list().empty());

    start(107, raid5, "10");
    const tag_RIR_CONTAINER drive{raid5, 0, 0};
    EXPECT_EQ(RirWaitForTaskComplete(handle, 0, &drive, nullptr), 1U);
    // The drive has no job left by now, and waiting for it succeeds all the same.
    EXPECT_EQ(RirWaitForTaskComplete(handle, 0, &drive, nullptr), 1U);
    EXPECT_TRUE(list().empty());

    // Exactly one of task number and drive has to be given: both, or neither as in the next call,
    // give 7.
    EXPECT_EQ(RirWaitForTaskComplete(handle, task, &drive, nullptr), 7U);
    EXPECT_EQ(RirWaitForTaskComplete(handle, 0, nullptr, nullptr), 7U);
}

std::vector<std::pair<int, std::uint32_t>> calls; // code and progress, without its last two digits
int follow(int code, RIR_TASK_INFO* info, std::uint32_t) {
    // Dividing by 100 hides small differences in time: 450 and 459 are both 4.
    calls.emplace_back(code, info->progress / 100);
    return 1;
}

TEST_F(Tasks, FollowersHearOfEveryStepAndOfTheEnd) {
    using Calls = std::vector<std::pair<int, std::uint32_t>>;
    const std::uint32_t task = start(107, raid5);
    // Every registration tells everybody where the tasks stand.
    const auto report = [&] {
        calls.clear();
        RirGetTaskProgress(handle, 0xFFFF, 1, follow, 0);
        return calls;
    };
    calls.clear();
    does({"time", "10"});
    // Registered at progress 100 with a step of 300. At 45 seconds progress is 450, which is 350
    // further, so a call comes; at 65 seconds it is 650, just 200 after the last call, so none
    // comes.
    EXPECT_EQ(RirGetTaskProgress(handle, task, 300, follow, 0), 1U);
    EXPECT_EQ(calls, Calls{});
    does({"time", "35"});
    EXPECT_EQ(report(), (Calls{{1, 4}}));
    does({"time", "20"});
    EXPECT_EQ(report(), Calls{});
    // Task 0 means all tasks, and step 0 means a call on each report.
    EXPECT_EQ(RirGetTaskProgress(handle, 0, 0, follow, 0), 1U);
    EXPECT_EQ(report(), (Calls{{1, 6}}));

    RIR_TASK_INFO ended = details(task);
    ended.state = 2;
    auto& followers = context().taskFollowers;
    calls.clear();
    followers.DoCallback(ended);
    // Code 99 goes to the follower of this one task, code 1 to the follower of all tasks, who
    // stays registered.
    EXPECT_EQ(calls, (Calls{{99, 6}, {1, 6}}));
    calls.clear();
    followers.DoCallback(ended); // who followed this task is forgotten
    EXPECT_EQ(calls, (Calls{{1, 6}}));
    // A null function takes the follower of all tasks away.
    RirGetTaskProgress(handle, 0, 0, nullptr, 0);
    EXPECT_EQ(report(), Calls{});
}
} // namespace
