/*
 * Runs calls of the library for SAS phys, expanders, preserved caches, SMP frames, performance
 * modes, statistics, internal logs and hardware tests against a simulated host. Each test checks
 * the returned status, where 1 is success, and mostly the data that came with it. The state of the
 * simulated controller lasts through a test, so the order of the calls matters. does() changes
 * that state, and reopen() gives the test a new handle, with less access where a test asks for it.
 */
#include "tests/api/SimulatedHost.h"

namespace {

class OwnInterfaceTest : public SimulatedHost {};

// Offers room for 64 entries and cuts the list to the count that the call writes back. EXPECT_EQ
// is used since ASSERT_EQ cannot stand in a function that returns a value, so a failed call still
// yields a list.
template <class T, class Query>
std::vector<T> all(void* handle, Query&& query) {
    std::vector<T> list(64);
    auto count = std::uint32_t(list.size());
    EXPECT_EQ(query(handle, list.data(), &count), 1U);
    list.resize(count);
    return list;
}

} // namespace

// The count goes in as the room in entries and comes out as the number there are. With room for 3
// of the 8 phys the status is 5, and the count says 8 for a second try.
TEST_F(OwnInterfaceTest, ListsSayHowMuchRoomTheyNeed) {
    const auto phys = all<_RIR_SAS_PHY_ENTITY>(handle, RirGetSasPhyInfo);
    ASSERT_EQ(phys.size(), 8U);
    EXPECT_EQ(phys[7].phyIdentifier, 7);
    EXPECT_EQ(std::uint32_t{phys[7].errorCounters[3]}, 704U);
    const auto expanders = all<RIR_EXPANDER>(handle, RirGetExpanderList);
    ASSERT_EQ(expanders.size(), 2U);
    EXPECT_EQ(std::uint32_t{expanders[1].deviceID}, 31U);
    // The length is given because the four characters need not end in a zero.
    EXPECT_EQ(std::string(expanders[1].revision, 4), "0102");

    std::uint32_t count = 3;
    _RIR_SAS_PHY_ENTITY few[3];
    EXPECT_EQ(RirGetSasPhyInfo(handle, few, &count), 5U);
    EXPECT_EQ(count, 8U);
}

TEST_F(OwnInterfaceTest, PreservedCachesAreListedAndCleared) {
    does({"preserve", "1", "40"});
    const auto preserved = all<_RIR_PRESERVED_CACHE_INFO_ENTRIES_V1>(handle, RirGetPreservedLogicalDriveInfo);
    ASSERT_EQ(preserved.size(), 1U);
    EXPECT_EQ(preserved[0].container, 1U);
    EXPECT_EQ(preserved[0].share, 40U);
    // Clearing a preserved cache is expected to work with read-only access too. The second attempt
    // gives 12, since nothing is left for number 1.
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(RirClearPreservedLogicalDriveCache(handle, 1), 1U);
    EXPECT_EQ(RirClearPreservedLogicalDriveCache(handle, 1), 12U);
    EXPECT_TRUE(all<_RIR_PRESERVED_CACHE_INFO_ENTRIES_V1>(handle, RirGetPreservedLogicalDriveInfo).empty());
}

TEST_F(OwnInterfaceTest, SmpFramesReachAnExpander) {
    const std::uint8_t discover[16] = {0x40, 0x10, 0, 0, 0, 0, 0, 0, 0, 2};
    std::array<std::uint8_t, 60> response;
    // The filling makes it visible that the call itself writes zeros behind a reply that is
    // shorter than the buffer.
    response.fill(0xEE);
    ASSERT_EQ(RirSendSmpCommand(handle, 0, discover, sizeof discover, response.data(), response.size()), 1U);
    EXPECT_EQ(response[0], 0x41);
    EXPECT_EQ(response[9], 2);
    EXPECT_EQ(response[59], 0); // behind the frame
    const std::uint8_t unknown[16] = {0x40, 0x77};
    ASSERT_EQ(RirSendSmpCommand(handle, 0, unknown, sizeof unknown, response.data(), response.size()), 1U);
    EXPECT_EQ(response[2], 1); // the expander refused it, the command itself went well

    EXPECT_EQ(RirSendSmpCommand(handle, 9, discover, sizeof discover, response.data(), response.size()), 661U);
    // 453 bytes are refused in both directions, with 670 as a request and with 671 as room for the
    // reply.
    std::uint8_t frame[453] = {};
    EXPECT_EQ(RirSendSmpCommand(handle, 0, frame, sizeof frame, response.data(), response.size()), 670U);
    EXPECT_EQ(RirSendSmpCommand(handle, 0, discover, sizeof discover, frame, sizeof frame), 671U);
}

TEST_F(OwnInterfaceTest, PerformanceModeIsWrittenWithinItsBounds) {
    constexpr std::uint32_t userMode = 29, mostMode = 31;
    PERF_MODE_PARAMS params, readBack;
    ASSERT_EQ(RirGetPerfModeParams(handle, userMode, &params), 1U);
    params.values[2] = 7;
    EXPECT_EQ(RirSetPerfModeParams(handle, &params), 1U);
    ASSERT_EQ(RirGetPerfModeParams(handle, userMode, &readBack), 1U);
    EXPECT_EQ(readBack.values[2], 7);

    params.values[2] = 200;
    EXPECT_EQ(RirSetPerfModeParams(handle, &params), 657U);
    // The value 200 still stands in params, yet the status is 655 and not 657, so a mode that
    // cannot be written is reported before a bad value.
    params.mode = mostMode;
    EXPECT_EQ(RirSetPerfModeParams(handle, &params), 655U);
    EXPECT_EQ(RirGetPerfModeParams(handle, 5, &readBack), 656U);
    reopen(RIR_ACC_READ_ONLY);
    // Neither the mode nor the value is acceptable here, but missing write access is what gets
    // reported.
    EXPECT_EQ(RirSetPerfModeParams(handle, &params), 122U);
}

TEST_F(OwnInterfaceTest, StatisticsAndLogsKnowTheirLength) {
    std::vector<std::uint8_t> data(1 << 20);
    auto length = std::uint32_t(data.size());
    ASSERT_EQ(RirGetStatisticData(handle, data.data(), &length), 1U);
    // The length is in bytes: 25 + 3 * 118 = 379 counters of 8 bytes make 3032.
    ASSERT_EQ(length, 8U * (25 + 3 * 118));
    EXPECT_EQ(take<std::uint64_t>(data, length - 8), 3117U); // the last counter of logical drive 2

    RIR_INTERNAL_LOG_INFO info;
    ASSERT_EQ(RirGetInternalLogInfo(handle, 1, &info), 1U);
    EXPECT_EQ(std::string(info.name), "Core");
    EXPECT_EQ(std::uint32_t{info.size}, 5000U);
    // The length has to be set again, because the statistics left 3032 in it, which is less than
    // the 5000 bytes of the log.
    length = std::uint32_t(data.size());
    ASSERT_EQ(RirGetInternalLogData(handle, 1, data.data(), &length), 1U);
    EXPECT_EQ(length, 5000U);
    EXPECT_EQ(data[4999], 4999 % 256);
    // One byte too few gives status 5, as with lists that are too short.
    length = 4999;
    EXPECT_EQ(RirGetInternalLogData(handle, 1, data.data(), &length), 5U);
}

// Before the first start there is no result, which is 723. A second start during the test gives
// 720. The simulated clock has to move on before the state goes from 0 to 1 and the percentage
// reaches 100.
TEST_F(OwnInterfaceTest, HardwareTestRunsToItsEnd) {
    constexpr std::uint32_t backupUnit = 1, selfTest = 1;
    HARDWARE_DIAG_STATUS_STRUCT state{};
    EXPECT_EQ(RirGetHardwareTest(handle, backupUnit, &state), 723U);
    ASSERT_EQ(RirStartHardwareTest(handle, backupUnit, selfTest), 1U);
    EXPECT_EQ(RirStartHardwareTest(handle, backupUnit, selfTest), 720U);
    ASSERT_EQ(RirGetHardwareTest(handle, backupUnit, &state), 1U);
    EXPECT_EQ(state.state, 0U);
    does({"time", "60"});
    ASSERT_EQ(RirGetHardwareTest(handle, backupUnit, &state), 1U);
    EXPECT_EQ(state.state, 1U);
    EXPECT_EQ(state.percentage, 100U);
}

TEST_F(OwnInterfaceTest, NothingIsSentToAControllerThatDoesNotAnnounceIt) {
    does({"own", "off"});
    reopen();
    std::uint32_t count = 1;
    _RIR_SAS_PHY_ENTITY phy;
    EXPECT_EQ(RirGetSasPhyInfo(handle, &phy, &count), 31U);
    EXPECT_EQ(RirStartHardwareTest(handle, 1, 1), 31U);
    // The empty log shows that 31 comes from the library itself, without a request to the
    // controller.
    EXPECT_TRUE(log().empty());
}
