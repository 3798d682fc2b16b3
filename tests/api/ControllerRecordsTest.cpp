#include "tests/api/SimulatedHost.h"

namespace {

class ControllerRecordsTest : public SimulatedHost {
protected:
    // The lengths that were asked for in requests for pieces of the SMART history.
    std::vector<std::uint32_t> asked() const {
        std::vector<std::uint32_t> lengths;
        for (const auto& one : sent(500, 263)) {
            if (one.fib.word(2) != 0) lengths.push_back(one.fib.word(4));
        }
        return lengths;
    }
};

} // namespace

TEST_F(ControllerRecordsTest, SmartHistoryComesInPieces) {
    std::uint32_t modules = 0, words[5] = {};
    ASSERT_EQ(RirGetSmartHistoryModuleCount(handle, 1, &modules), 1U);
    EXPECT_EQ(modules, 2U);
    EXPECT_EQ(sent(500, 263).back().fib.word(3), 3U);
    ASSERT_EQ(RirGetSmartHistoryBufferStatus(handle, &words[0], &words[1], &words[2], &words[3], &words[4]), 1U);
    EXPECT_EQ(words[3], 1000U);
    EXPECT_EQ(words[4], 1000U);

    std::vector<std::uint8_t> data(2000), expected(1000);
    for (std::size_t i = 0; i < expected.size(); ++i) expected[i] = std::uint8_t(i);
    forget();
    ASSERT_EQ(RirGetSmartHistoryDictionary(handle, 0, 1, 1000, data.data()), 1U);
    EXPECT_EQ(asked(), (std::vector<std::uint32_t>{432, 432, 136}));
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), data.begin()));
    forget();
    std::uint32_t length = 0;
    ASSERT_EQ(RirGetSmartHistoryBufferData(handle, 2000, &length, data.data()), 1U);
    EXPECT_EQ(length, 1000U);
    ASSERT_EQ(RirGetSmartHistoryBufferData(handle, 100, &length, data.data()), 1U);
    EXPECT_EQ(length, 100U);
    EXPECT_EQ(asked(), (std::vector<std::uint32_t>{432, 432, 136, 100}));

    forget();
    EXPECT_EQ(RirGetSmartHistoryModuleCount(handle, 2, &modules), 31U);
    EXPECT_TRUE(log().empty());
}

TEST_F(ControllerRecordsTest, SmartHistoryRefusals) {
    std::array<std::uint8_t, 500> data{};
    does({"override", "500/2/263", "w2=5"});
    EXPECT_EQ(RirGetSmartHistoryDescriptor(handle, 0, 500, data.data()), 6U);
    answersAgain();
    does({"override", "500/2/263", "w4=0"}); // nothing comes: no end without it
    EXPECT_EQ(RirGetSmartHistoryDescriptor(handle, 0, 500, data.data()), 6U);
    answersAgain();
    std::uint32_t length = 7;
    does({"override", "500/2/263", "skip=1", "w2=151"});
    EXPECT_EQ(RirGetSmartHistoryBufferData(handle, 500, &length, data.data()), 168U);
    EXPECT_EQ(length, 7U);
}

TEST_F(ControllerRecordsTest, OnlineDiagnostic) {
    EXPECT_EQ(RirOnlineControllerDiagnostic(handle), 1U);
    answers("800", "w0=1");
    EXPECT_EQ(RirOnlineControllerDiagnostic(handle), 6U);
    context().paused = true;
    EXPECT_EQ(RirOnlineControllerDiagnostic(handle), 129U);
    context().paused = false;
}

TEST_F(ControllerRecordsTest, ErrorTunables) {
    RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST list{};
    list.mask[0] = 1 << 2;
    put(std::span<std::uint8_t>(list.parameters), 8, 77U);
    ASSERT_EQ(RirSetErrorTunableParams(handle, &list), 1U);
    list = {};
    list.profile = 4;
    ASSERT_EQ(RirGetErrorTunableParamList(handle, &list), 1U);
    EXPECT_EQ(take<std::uint32_t>(list.parameters, 8), 77U);
    EXPECT_EQ(list.mask[0], 0x1FFFU);
    ASSERT_EQ(RirSetErrorTunableProfile(handle, &list), 1U);

    list = {};
    list.profile = 3;
    ASSERT_EQ(RirSetErrorTunableProfile(handle, &list), 1U);
    list = {};
    ASSERT_EQ(RirGetErrorTunableProfileID(handle, &list), 1U);
    EXPECT_EQ(list.profile, 3);

    list.profile = 9;
    EXPECT_EQ(RirGetErrorTunableParamList(handle, &list), 691U);
    does({"override", "500/31", "times=1", "errno=5"});
    list.profile = 1;
    EXPECT_EQ(RirGetErrorTunableParamList(handle, &list), 1U); // the second try
    does({"override", "500/31", "times=2", "errno=5"});
    EXPECT_EQ(RirGetErrorTunableParamList(handle, &list), 690U);
}

TEST_F(ControllerRecordsTest, DriveErrors) {
    does({"errors", "10", "5", "3"});
    does({"errors", "12", "1", "2"});
    std::uint32_t count = 0, size = 0;
    ASSERT_EQ(RirGetDriveErrorTable(handle, &count, nullptr), 1U);
    EXPECT_EQ(count, 2U);
    EXPECT_EQ(log().size(), 1U);
    RIR_DRIVE_ERROR_ENTRY entries[2] = {};
    count = 1;
    ASSERT_EQ(RirGetDriveErrorTable(handle, &count, entries), 1U);
    EXPECT_EQ(count, 1U);
    EXPECT_EQ(take<std::uint32_t>(entries[0].bytes), 10U);
    EXPECT_EQ(entries[0].bytes[4 + 4], 3);
    EXPECT_EQ(take<std::uint32_t>(entries[1].bytes), 0U);
    ASSERT_EQ(RirGetDriveErrorTableSize(handle, &size), 1U);
    std::vector<std::uint8_t> table(size);
    ASSERT_EQ(RirGetDriveErrorTable2(handle, size, table.data()), 1U);
    EXPECT_EQ(take<std::uint16_t>(table, 4), 2U);

    ASSERT_EQ(RirClearDriveErrorTable(handle, 0, 10, 0), 1U);
    ASSERT_EQ(RirGetDriveErrorTable(handle, &count, nullptr), 1U);
    EXPECT_EQ(count, 1U);
    ASSERT_EQ(RirClearDriveErrorTable(handle, 0x7FFFFFFF, 10, 0), 1U); // all drives
    ASSERT_EQ(RirGetDriveErrorTable(handle, &count, nullptr), 1U);
    EXPECT_EQ(count, 0U);
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(RirClearDriveErrorTable(handle, 0, 10, 0), 122U);
}

TEST_F(ControllerRecordsTest, DeadDriveLogSaysHowMuchRoomItNeeds) {
    std::uint8_t header[32], entries[200];
    std::uint32_t size = 100;
    answers("500/21/7", "w8=3"); // three entries of the newer form
    EXPECT_EQ(RirGetDeadDriveLog2(handle, header, entries, &size), 5U);
    EXPECT_EQ(size, 168U);
    EXPECT_EQ(RirGetDeadDriveLog2(handle, header, entries, &size), 1U);
    EXPECT_EQ(take<std::uint32_t>(header), 3U);
    EXPECT_EQ(RirClearDeadDriveLog(handle), 1U);
}

TEST_F(ControllerRecordsTest, EventLogFitsTheBuffer) {
    std::vector<std::uint8_t> log(4 + 3 * sizeof(RIR_EVENT_LOG_ENTRY), 0xEE);
    const auto size = std::uint32_t(log.size());
    ASSERT_EQ(RirGetNvramEventLog(handle, log.data(), size), 1U);
    EXPECT_EQ(log[0], 0);
    for (int i = 0; i < 3; ++i) does({"event", "13", "0", "1", "1"});
    for (int i = 0; i < 3; ++i) does({"event", "14", "1"});
    ASSERT_EQ(RirGetNvramEventLog(handle, log.data(), size), 1U);
    ASSERT_EQ(log[0], 3);
    const auto last = take<RIR_EVENT_LOG_ENTRY>(log, 4 + 2 * sizeof(RIR_EVENT_LOG_ENTRY));
    EXPECT_NE(last.time, 0U);
    EXPECT_EQ(last.event.eventType, std::uint32_t{RIR_EM_BATTERY_CHANGE});

    EXPECT_EQ(RirGetNvramEventLog(handle, log.data(), size - 1), 5U);
    answers("900", "w3=36721"); // 255 events
    EXPECT_EQ(RirGetNvramEventLog(handle, log.data(), size), 1U);
    answersAgain();
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(RirResetNvramEventLog(handle), 1U);
    ASSERT_EQ(RirGetNvramEventLog(handle, log.data(), 4), 1U);
    EXPECT_EQ(log[0], 0);
}

TEST_F(ControllerRecordsTest, ControllersWithoutLogsAreNotAsked) {
    context().info.rirSupportedOptions &= ~0x11U;
    std::uint32_t count = 0;
    EXPECT_EQ(RirGetDriveErrorTable(handle, &count, nullptr), 31U);
    EXPECT_EQ(RirResetNvramEventLog(handle), 31U);
    EXPECT_EQ(RirOnlineControllerDiagnostic(handle), 31U);
    EXPECT_TRUE(log().empty());
}
