// Events from the simulated controller: polled, told to callbacks, and broadcast to all clients.
#include <atomic>
#include <chrono>
#include <thread>

#include "Command/Qor/common/controller/eventtypes.h"
#include "Command/Qor/common/controller/listen.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/physical/partitions.h"
#include "tests/api/SimulatedHost.h"

namespace {
constexpr std::uint32_t serial = 0x00C0FFEE, raid5 = 1, raid5Uid = 0x00010001;

class Events : public SimulatedHost {
protected:
    // 336 means that no event is waiting. This first poll has to come before a test causes events,
    // or they would find no open channel.
    Events() { EXPECT_EQ(poll().first, 336U); } // opens the channel

    // Returns the event together with the status, so a test can look at either. A smaller size
    // than the default stands for a caller whose buffer is too short.
    std::pair<RIR_STATUS, tag_RIR_EVENT> poll(std::uint32_t size = sizeof(tag_RIR_EVENT)) {
        tag_RIR_EVENT event;
        const RIR_STATUS status = RirPollForEvent(handle, size, &event);
        return {status, event};
    }
};

struct Case {
    std::vector<std::uint32_t> notification; // type and words
    std::uint32_t eventType;
    std::vector<std::pair<unsigned, std::uint32_t>> details; // words that are not 0, by their offset
    std::uint32_t group = 1;
};

// Lists the words that are not 0 with their byte offsets, from 0 to 316. A stray value in a word
// that a case does not name therefore makes the comparison fail.
std::vector<std::pair<unsigned, std::uint32_t>> wordsOf(const RIR_EVENT_DETAILS& details) {
    std::vector<std::pair<unsigned, std::uint32_t>> words;
    for (unsigned n = 0; n < 80; ++n) {
        if (details.word(n) != 0) words.emplace_back(4 * n, details.word(n));
    }
    return words;
}

TEST_F(Events, NotificationsBecomeEvents) {
    // Codes are translated, not copied: container code 18 arrives as 12 and 64 as 37, while 9 and
    // 65 have no translation and come out as unrecognized, with the type 7 and the code kept.
    // Other words are repacked: 80 << 16 | 5 after 45 becomes 5 << 16 | 45 and a separate 80. In
    // the expanded events a drive's target sits in the second byte, so 0x00000A00 names target 10.
    // An expanded code that is not known is handed on unchanged at offset 12.
    const std::vector<Case> cases{
        {{3}, RIR_EM_CONFIG_CHANGE, {}},
        {{4, raid5}, RIR_EM_CONTAINER_CHANGE, {{0, raid5}, {4, raid5Uid}, {8, serial}}, 3},
        {{5, 10}, RIR_EM_DISK_FAILURE, {{12, 10}, {48, serial}}, 2},
        {{7, raid5, 18}, RIR_EM_CONTAINER_EVENT, {{0, raid5}, {4, raid5Uid}, {8, serial}, {12, 12}}, 3},
        {{7, raid5, 64}, RIR_EM_CONTAINER_EVENT, {{0, raid5}, {4, raid5Uid}, {8, serial}, {12, 37}}, 3},
        {{7, raid5, 9}, RIR_EM_UNRECOGNIZED_FW_EVENT, {{0, 2}, {4, 7}, {8, 9}}, 3},
        {{7, raid5, 65}, RIR_EM_UNRECOGNIZED_FW_EVENT, {{0, 2}, {4, 7}, {8, 65}}, 3},
        {{24, raid5}, RIR_EM_CONTAINER_EVENT, {{0, raid5}, {4, raid5Uid}, {8, serial}, {12, 29}}, 3},
        {{13, 1, 2, 1}, RIR_EM_ENCLOSURE_MANAGEMENT, {{0, 1}, {4, 2}, {8, 1}, {12, serial}}},
        {{13, 1, 2, 26}, RIR_EM_ENCLOSURE_MANAGEMENT, {{0, 1}, {4, 2}, {8, 20}, {12, serial}}},
        {{14, 0, 3, 4}, RIR_EM_BATTERY_CHANGE, {{0, 1}, {4, 3}, {8, 8}, {12, serial}}},
        {{14, 0, 1, 0}, RIR_EM_BATTERY_CHANGE, {{4, 2}, {8, 2}, {12, serial}}},
        {{21, raid5, 40, 10}, RIR_EM_UNRECOGNIZED_FW_EVENT, {{0, 2}, {4, 21}, {8, 40}}, 3},
        {{22, 0, 0x21, 0, 290}, RIR_EM_ENHANCED_BATTERY_CHANGE, {{0, 1}, {8, 0x801}, {16, 290}}},
        {{25, 45, 80 << 16 | 5}, RIR_EM_GENERAL_UPDATE_EVENT, {{0, 3}, {4, 1}, {8, 5 << 16 | 45}, {12, 80}}},
        {{32, raid5Uid, 7}, RIR_EM_GENERAL_UPDATE_EVENT, {{0, 5}, {4, 7 << 16 | 1}, {8, raid5}}},
        {{33, raid5Uid, 10}, RIR_EM_GENERAL_UPDATE_EVENT, {{0, 5}, {4, 2}, {8, raid5}, {16, 10}}},
        {{43, 5, 6, 7}, RIR_EM_TESSEL_VERIFY, {{0, 2}, {4, 5}, {8, 6}}},
        {{55, 13, 0, 0x80000000}, RIR_CONFIG_HOT_SPARE_CHANGE, {{12, 2}, {32, 13}, {68, serial}}, 2},
        {{55, 13, 2, raid5}, RIR_CONFIG_HOT_SPARE_CHANGE, {{0, raid5}, {4, raid5Uid}, {8, serial}, {12, 3}, {32, 13}, {68, serial}}, 2},
        {{60, 0x04030201}, RIR_EM_HBA_CONN_MODE_CHANGE, {{0, 0x030201}}},
        {{99, 5}, RIR_EM_UNRECOGNIZED_FW_EVENT, {{0, 1}, {4, 99}}},
        // Expanded events: code, priority, data.
        {{23, 0x00010002, 9, 0x00000A00, 0, 0, 77}, RIR_EM_EXPANDED_EVENT, {{4, 2}, {8, 3}, {16, 10}, {52, serial}, {56, 77}}},
        {{23, 0x0001000F, 2, raid5, 11, 12, 1},
         RIR_EM_EXPANDED_EVENT,
         {{0, 2}, {4, 2}, {8, 14}, {12, raid5}, {16, raid5Uid}, {20, serial}, {24, 2}, {28, 11}, {32, 12}}},
        {{23, 0x00020003, 1, 1, 0x00000D00, raid5Uid},
         RIR_EM_EXPANDED_EVENT,
         {{0, 1}, {4, 3}, {8, 4}, {12, 1}, {20, 13}, {56, serial}, {60, raid5}, {64, raid5Uid}, {68, serial}, {72, 1}}},
        {{23, 0x00010007, 1}, RIR_EM_EXPANDED_EVENT, {{0, 1}, {4, 2}, {12, 0x00010007}}},
    };
    for (const Case& one : cases) {
        std::vector<std::string> words{"event"};
        for (const std::uint32_t word : one.notification) words.push_back(std::to_string(word));
        // One notification is sent and one event is fetched before the next case, and the poll
        // after the loop must find nothing, so no notification may yield two events.
        does(words);
        const auto [status, event] = poll();
        SCOPED_TRACE(testing::PrintToString(one.notification));
        EXPECT_EQ(status, 1U);
        EXPECT_EQ(event.eventType, one.eventType);
        EXPECT_EQ(wordsOf(event.details), one.details);
        EXPECT_EQ(event.group.group, one.group);
    }
    EXPECT_EQ(poll().first, 336U);
}

TEST_F(Events, DrivesThatReportTheirOwnFailureAreNamed) {
    // The same notification type 13 gives an enclosure event in the table above; the last word,
    // 22, makes it a drive's failure, and the group changes from 1 to 2.
    does({"event", "13", "0", "12", "22"});
    const auto event = poll().second;
    EXPECT_EQ(event.eventType, RIR_EM_SMART);
    EXPECT_EQ(event.group.group, 2U);
    EXPECT_EQ(event.details.word(3), 12U); // target
    EXPECT_EQ(event.details.word(13), 1U);
}

TEST_F(Events, SparesOfDrivesThatTheControllerCannotHaveAreDropped) {
    // Three in a row, so that skipping a dropped notification must work repeatedly within one poll
    // and still end with 336.
    for (int i = 0; i < 3; ++i) does({"event", "11", "64"});
    EXPECT_EQ(poll().first, 336U);
    does({"event", "11", "64"});
    does({"event", "3"}); // the dropped one holds nothing up
    // A single poll passes over the dropped notification and returns the one behind it.
    EXPECT_EQ(poll().second.eventType, RIR_EM_CONFIG_CHANGE);
}

TEST_F(Events, GroupsNeedTheControllersOption) {
    // Clears the options in the context. The same event, 5 for drive 10, carries group 2 in the
    // table above, and 0 here.
    context().info.rirSupportedOptions2 = 0;
    does({"event", "5", "10"});
    EXPECT_EQ(poll().second.group.group, 0U);
}

TEST_F(Events, NoneIsLostWithoutNotice) {
    does({"event", "3"});
    // A buffer that is too small is refused with 5, and the event stays in the queue for the next
    // poll.
    EXPECT_EQ(poll(387).first, 5U);
    EXPECT_EQ(poll().second.eventType, RIR_EM_CONFIG_CHANGE);

    does({"drop"});
    // The loss is told once, with 611; after that polling goes on as usual, first with nothing
    // waiting and then with new events.
    EXPECT_EQ(poll().first, 611U);
    EXPECT_EQ(poll().first, 336U);
    does({"event", "9"});
    EXPECT_EQ(poll().second.eventType, RIR_EM_ADAPTER_PAUSED);
}

// Drives fail while the controller resets, and it answers nothing then.
TEST_F(Events, TheyComeAlsoWhenTheControllerDoesNotAnswer) {
    // Without the cache the UID of the logical drive would have to be asked for, and the next line
    // makes such requests fail. The event must arrive all the same, with 0 in place of the UID.
    CT_InvalidateCache(context());
    answers("500", "errno=5");
    does({"event", "7", std::to_string(raid5), "4"});
    const auto [status, event] = poll();
    EXPECT_EQ(status, 1U);
    EXPECT_EQ(event.eventType, RIR_EM_CONTAINER_EVENT);
    EXPECT_EQ(event.details.get<tag_RIR_CONTAINER>(0), (tag_RIR_CONTAINER{raid5, 0, serial}));
}

TEST_F(Events, AnUnknownUidIsAskedForOnce) {
    forget();
    // Logical drive 9 is not known, so its UID needs a request. One is enough: a failed search
    // must not be repeated for the same event.
    does({"event", "16", "9"});
    EXPECT_EQ(poll().second.eventType, RIR_EM_CONTAINER_DELETE);
    EXPECT_EQ(sent(500).size(), 1U);
}

TEST_F(Events, TextsAreWhole) {
    std::vector<std::uint8_t> notification(472, 'x');
    // Overwrites the first word with type 1 and leaves x in the remaining 468 bytes, more than the
    // details can hold.
    put(std::span(notification), 0, 1U);
    tag_RIR_EVENT event;
    EXPECT_TRUE(ParseAifEventNotifyFib(context(), notification, event));
    // All 80 words, 320 bytes, are filled with text, so no byte is kept for a terminating zero and
    // readers must go by the length.
    EXPECT_EQ(std::ranges::count(event.details.bytes, 'x'), 320);
}

TEST_F(Events, EveryProgressReportIsHandedOut) {
    does({"set", "packed", "on"});
    does({"task", "105", "1", "100"});
    does({"time", "100"});
    std::vector<std::uint32_t> progress;
    // Drains the queue until a status other than 1. Events that are not progress reports are
    // passed over.
    for (auto [status, event] = poll(); status == 1; std::tie(status, event) = poll()) {
        if (event.eventType == RIR_EM_JOB_PROGRESS) progress.push_back(event.details.get<RIR_TASK_INFO>(0).progress);
    }
    // The last two come together, when the job is done.
    EXPECT_EQ(progress, (std::vector<std::uint32_t>{0, 100, 200, 300, 400, 500, 600, 700, 800, 1000, 1000}));
}

TEST_F(Events, ClientsHearWhatOthersBroadcast) {
    void* other = nullptr;
    ASSERT_EQ(open(&other, RIR_ACC_READ_ONLY), 1U);
    // Sent through the second handle and polled on the first, which shows that a broadcast reaches
    // other clients of the controller.
    AIF_FileSystemChange(*UtilGetContextFromHandle(other), raid5);
    const auto event = poll().second;
    EXPECT_EQ(event.eventType, RIR_EM_FILE_SYSTEM_CHANGE);
    EXPECT_EQ(event.details.get<tag_RIR_CONTAINER>(0), (tag_RIR_CONTAINER{raid5, raid5Uid, serial}));
    RirCloseAdapter(other);
}

// What the callback below was told; it takes no event of this type after the first.
std::atomic<unsigned> paused, resumed, acknowledged, closed;
// Returning 0 for a pause ends the delivery of that type. A user value of 2 makes the callback
// close its own controller from within; the handle comes as 32 bits and is widened to a pointer
// again.
int callback(std::uint32_t handle, std::uint32_t eventType, const RIR_EVENT_DETAILS*, std::uint32_t userValue) {
    if (eventType == RIR_EM_ACKNOWLEDGE) ++acknowledged;
    if (eventType == RIR_EM_CLOSE_HANDLE) ++closed;
    if (eventType == RIR_EM_ADAPTER_PAUSED) ++paused;
    // The counter is raised before the user value is looked at, so a resume counts for both tests;
    // swapping the two conditions would lose it for user value 1.
    if (eventType == RIR_EM_ADAPTER_RESUMED && ++resumed && userValue == 2) {
        RirCloseAdapter(reinterpret_cast<void*>(std::uintptr_t{handle}));
    }
    return eventType != RIR_EM_ADAPTER_PAUSED;
}

// Tries up to 2000 times with a pause of 1 ms, so a failure takes at least two seconds. The
// condition is asked once more at the end, in case it came true during the last pause.
template <class Condition>
bool soon(Condition&& condition) {
    for (int i = 0; i < 2000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return condition();
}

TEST_F(Events, CallbacksRunOnTheEventThread) {
    // The counters outlive a test, so they are reset before the callback is registered.
    paused = resumed = acknowledged = closed = 0;
    ASSERT_EQ(RirRegisterGeneralCallback(handle, 0xFFFFFFFF, callback, 1), 1U);
    // Registering calls back before it returns; the event thread has not been started yet.
    EXPECT_EQ(acknowledged, 1U);
    AIF_StartThreadProcessing(context());
    const auto before = CT_UpdateCache(context());
    // The resume comes last and serves as the mark to wait for: once it is counted, the two pauses
    // and the configuration change before it have been handled. The second pause must not be
    // counted.
    for (const char* type : {"9", "9", "3", "10"}) does({"event", type});
    EXPECT_TRUE(soon([] { return resumed == 1; }));
    EXPECT_EQ(paused, 1U);
    EXPECT_NE(CT_UpdateCache(context()), before); // the configuration changed

    AIF_StopThreadProcessing(context());
    // Sent while no thread listens, and never delivered: the count ends at 2 and not at 3.
    does({"event", "10"});
    AIF_StartThreadProcessing(context()); // hears only what comes from now on
    does({"event", "10"});
    EXPECT_TRUE(soon([] { return resumed == 2; }));
    RirCloseAdapter(handle);
    EXPECT_EQ(closed, 1U);
    EXPECT_EQ(resumed, 2U);
    handle = nullptr;
}

TEST_F(Events, CallbackMayCloseTheController) {
    resumed = closed = 0;
    RirRegisterGeneralCallback(handle, 0xFFFFFFFF, callback, 2);
    AIF_StartThreadProcessing(context());
    does({"event", "10"});
    EXPECT_TRUE(soon([] { return closed == 1; }));
    // The callback is told of the closing while the handle may still be valid, so the test also
    // waits until the handle is refused.
    EXPECT_TRUE(soon([&] { return RirPollForEvent(handle, 0, nullptr) == RIR_STS_INVALID_HANDLE; }));
    handle = nullptr;
}
} // namespace
