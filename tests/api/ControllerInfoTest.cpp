#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/physical/scsi.h"
#include "tests/api/SimulatedHost.h"

namespace {
class ControllerInfoTest : public SimulatedHost {
protected:
    RIR_GENERAL_INFO2 refreshed() {
        RIR_GENERAL_INFO2 info;
        EXPECT_EQ(RirGetGeneralInformation2Ex(handle, 0, &info, 0), 1U);
        return info;
    }
    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE properties() {
        refreshed();
        QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE record{};
        EXPECT_EQ(RirGetAdapterProperties(handle, &record), 1U);
        return record;
    }
};

class ForeignControllerTest : public SimulatedHost {
protected:
    ForeignControllerTest() : SimulatedHost("small") {}
};
} // namespace

TEST_F(ControllerInfoTest, RefreshFollowsTheFirmware) {
    EXPECT_EQ(refreshed().controllerMode, 3U);
    EXPECT_EQ(RirSetControllerDeviceCachePolicy(handle, 1, 0), 1U);
    const std::uint8_t simpleVolume = 8;
    EXPECT_EQ(RirSetAdapterProperty(handle, 25, &simpleVolume), 1U);
    const RIR_GENERAL_INFO2 info = refreshed();
    EXPECT_EQ(info.deviceCachePolicy, 2U);
    EXPECT_EQ(info.controllerMode, 4U);
    EXPECT_EQ(info.ownInterface, 1U);

    // A controller that no longer answers keeps what it said last; the form with a status reports the failure.
    answers("703", "errno=5");
    RIR_GENERAL_INFO2 last;
    RirGetGeneralInformation2(handle, &last, 0);
    EXPECT_EQ(last.controllerMode, 4U);
    EXPECT_EQ(RirGetGeneralInformation2Ex(handle, 0, &last, 0), 479U);
    EXPECT_EQ(RirGetGeneralInformation2Ex(handle, 1, &last, 0), 3U);

    RirGetGeneralInformation2(nullptr, &last, 0);
    EXPECT_EQ(last.apiRevision.build, rirBuild);
    EXPECT_EQ(std::wstring(last.adapterTypeText), L"No Information");
}

TEST_F(ControllerInfoTest, LargeNumbersNeedNoProperties) {
    does({"words", "0x000D8A00", "0x0422A79D", "0x3102817C"});
    reopen();
    EXPECT_EQ(refreshed().controllerMode, 0U);
}

// A handle may stay open for months.
TEST_F(ControllerInfoTest, ASnapshotShowsWhatTheControllerIsNow) {
    const auto mapSize = [&] {
        std::uint32_t size = 0;
        EXPECT_EQ(RirGetConnectorMapSize(handle, &size), 1U);
        return size;
    };
    const std::uint32_t before = mapSize(), build = context().info.firmwareRevision.build;
    does({"pull", "10"});
    uvosim::controller().runningBuild = build + 1;
    answers("500/2/4", "w2=48"); // as many logical drives as this firmware knows
    ASSERT_EQ(RirStartGetConfig(handle), 1U);
    EXPECT_LT(mapSize(), before);
    EXPECT_EQ(context().info.firmwareRevision.build, build + 1);
    EXPECT_EQ(context().info.highestContainerNumber, 47U);
    EXPECT_EQ(sent(500, CT_CONTAINER_OPTIONS).size(), 1U) << "another firmware may have other RAID levels";
    ASSERT_EQ(RirStartGetConfig(handle), 1U);
    EXPECT_EQ(sent(500, CT_CONTAINER_OPTIONS).size(), 1U);
}

TEST_F(ControllerInfoTest, AFailureOfTheDriverKeepsTheLastValuesAndIsTold) {
    const std::uint16_t temperature = context().info.temperature;
    ASSERT_NE(temperature, 0U);
    for (const char* request : {"701", "703", "706", "803", "500/2/4", "500/2/190", "500/2/239"}) {
        answers(request, "errno=5");
        EXPECT_EQ(RirStartGetConfig(handle), 479U) << request;
        answersAgain();
        EXPECT_TRUE(context().option(OPT_ENVIRONMENT)) << request;
        EXPECT_EQ(context().info.temperature, temperature) << request;
    }
    EXPECT_EQ(RirStartGetConfig(handle), 1U);
    std::uint32_t size = 0;
    answers("708", "errno=5");
    EXPECT_EQ(RirGetConnectorMapSize(handle, &size), 479U);
    answersAgain();
    EXPECT_EQ(RirGetConnectorMapSize(handle, &size), 1U);
}

TEST_F(ControllerInfoTest, ATemperatureThatCouldNotBeReadIsAskedForAgain) {
    answers("803", "errno=5");
    reopen();
    EXPECT_EQ(RirStartGetConfig(handle), 1U) << "it may not know the query";
    EXPECT_FALSE(context().option(OPT_ENVIRONMENT)) << "0 degrees of at most 0 would be an alarm";
    answersAgain();
    EXPECT_EQ(RirStartGetConfig(handle), 1U);
    EXPECT_TRUE(context().option(OPT_ENVIRONMENT));
    EXPECT_NE(context().info.temperature, 0U);
}

TEST_F(ControllerInfoTest, AFurtherHandleTakesOverWhatStaysOfTheSameController) {
    const auto asksForLimits = [&] {
        forget();
        void* second = nullptr;
        EXPECT_EQ(open(&second), 1U);
        const FSAAPI_CONTEXT& c = *UtilGetContextFromHandle(second);
        EXPECT_EQ(c.info.maxMembers, context().info.maxMembers);
        EXPECT_EQ(c.info.openMode, RIR_ACC_READ_WRITE);
        EXPECT_EQ(RirCloseAdapter(second), 1U);
        return sent(500, CT_CONTAINER_OPTIONS).size();
    };
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(asksForLimits(), 0U);
    uvosim::controller().serial[0] += 1; // another controller got its number
    EXPECT_EQ(asksForLimits(), 1U);
}

TEST_F(ControllerInfoTest, PropertiesAreWrittenOneAtATime) {
    const std::uint8_t weights[] = {10, 20, 30, 40}, on = 1;
    EXPECT_EQ(RirSetAdapterProperty(handle, 136, weights), 1U);
    const auto fairness = sent(500).back();
    EXPECT_EQ(fairness.fib.payload[21], 1); // its validity bit and no other
    EXPECT_EQ(fairness.fib.word(9), 136U);
    EXPECT_EQ(fairness.fib.word(52), 0x281E140AU);
    EXPECT_EQ(RirSetAdapterProperty(handle, 43, &on), 1U);
    EXPECT_EQ(sent(500).back().fib.payload[49], 0x40);

    const std::uint8_t tooMuch = 9;
    EXPECT_EQ(RirSetAdapterProperty(handle, 132, &tooMuch), 737U);
    EXPECT_EQ(RirSetAdapterProperty(handle, 99, &on), 31U);
    EXPECT_EQ(properties().value(208, 4), 0x281E140AU);
}

TEST_F(ControllerInfoTest, OwnPropertiesAreHiddenWithoutTheAnnouncement) {
    EXPECT_TRUE(properties().valid(128));
    does({"own", "off"});
    const auto record = properties();
    EXPECT_FALSE(record.valid(128));
    EXPECT_EQ(record.value(208, 4), 0U);
    EXPECT_TRUE(record.valid(25));
    const std::uint8_t on = 1;
    forget();
    EXPECT_EQ(RirSetAdapterProperty(handle, 128, &on), 31U);
    EXPECT_TRUE(log().empty());
}

TEST_F(ControllerInfoTest, WalksDevicesWithWhatTheirRecordsSay) {
    RIR_STORAGE_DEVICE_INFO info{};
    RIR_STORAGE_DEVICE last;
    std::vector<std::uint32_t> targets;
    RIR_STATUS status = RirGetStorageDeviceInfo(handle, 1, nullptr, &info);
    for (; status == 1; status = RirGetStorageDeviceInfo(handle, 1, &last, &info)) {
        last = info.device;
        targets.push_back(last.target);
    }
    EXPECT_EQ(status, 10U);
    EXPECT_EQ(targets.size(), 14U);

    const RIR_STORAGE_DEVICE ssd{.bus = 0, .target = 16, .lun = 0};
    ASSERT_EQ(RirGetStorageDeviceInfo(handle, 0, &ssd, &info), 1U);
    EXPECT_EQ(std::string(info.product, 8), "SATA SSD");
    EXPECT_EQ(std::string(info.serialNumber), "SN16");
    EXPECT_EQ(info.rirStorageDeviceType, 2U);
    EXPECT_EQ(info.rirStorageDeviceUsage, 1U);
    EXPECT_EQ(std::uint64_t{info.rirNumUsableBlocks}, 937500032U);
    EXPECT_EQ(info.nonSpinning, 1U);
    EXPECT_EQ(info.connector[2], 1);
    _RIR_SAS_DISK_PHY_INFO first, second;
    ASSERT_EQ(RirGetDiskSasPhyInfo(handle, &info, &first, &second), 1U);
    EXPECT_EQ(first.sasAddress[0], 0x50);
    EXPECT_EQ(first.negotiatedLinkRate, 10);

    RIR_SMART_DATA smart;
    does({"errors", "16", "6", "3"});
    ASSERT_EQ(RirStartGetConfig(handle), 1U);
    EXPECT_EQ(RirGetSmartData(handle, &ssd, &smart), 1U);
    EXPECT_EQ(smart.rirSmartErrorCount, 3U);
    const RIR_STORAGE_DEVICE nowhere{.bus = 0, .target = 99, .lun = 0};
    EXPECT_EQ(RirGetStorageDeviceInfo(handle, 0, &nowhere, &info), 12U);
}

TEST_F(ControllerInfoTest, DeviceCommandsMapTheirResults) {
    struct Case {
        const char* change;
        std::uint32_t command, status;
    };
    for (const Case& one : {Case{"w0=0", GetBusInfo, 1},
                            {"w0=10004", GetBusInfo, 31},
                            {"w0=17", GetBusInfo, 703},
                            {"w0=5", GetBusInfo, 72},
                            {"w0=5", FlashCommand, 1},
                            {"w0=77", FlashCommand, 72},
                            {"errno=5", GetBusInfo, 479}}) {
        answers("500/3", one.change);
        forget();
        std::array<std::uint8_t, 32> data{};
        EXPECT_EQ(attempt([&] { SCSI_sendfib(context(), 0, one.command, data); }), one.status) << one.change;
        EXPECT_EQ(log().size(), one.status == 479 ? 2U : 1U); // a failed transport gets a second try
        does({"override", "clear"});
    }
    std::array<std::uint8_t, 457> tooLong{};
    forget();
    EXPECT_EQ(attempt([&] { SCSI_sendfib(context(), 0, GetBusInfo, tooLong); }), 71U);
    EXPECT_TRUE(log().empty());

    _tagRIR_CHANNEL_ENUM_INFO channel;
    EXPECT_EQ(RirGetChannelEnumInfo(handle, 1, &channel), 1U);
    EXPECT_EQ(RirGetChannelEnumInfo(handle, 2, &channel), 36U);
}

TEST_F(ForeignControllerTest, AsksTheDeviceItself) {
    does({"insert", "14"}); // an early one, which knows only the short command for its capacity
    reopen();
    RIR_STORAGE_DEVICE_INFO info{};
    ASSERT_EQ(RirGetStorageDeviceInfo(handle, 1, nullptr, &info), 1U);
    EXPECT_EQ(std::string(info.vendor, 8), "SIMULATE");
    EXPECT_EQ(std::string(info.serialNumber, 4), "SN08");
    EXPECT_EQ(std::uint64_t{info.rirNumBlocks}, 1953525168U);
    EXPECT_EQ(info.blockSize, 512U);
    EXPECT_EQ(info.rirDiskCacheSetting, 3U);
    EXPECT_EQ(info.nonSpinning, 0U);
    _RIR_SAS_DISK_PHY_INFO first, second;
    ASSERT_EQ(RirGetDiskSasPhyInfo(handle, &info, &first, &second), 1U);
    EXPECT_EQ(first.sasAddress[0], 0x50);
    EXPECT_EQ(first.sasAddress[7], 8);
    RIR_SMART_DATA smart;
    EXPECT_EQ(RirGetSmartData(handle, &info.device, &smart), 1U);
    EXPECT_EQ(smart.rirSmartErrorCount, 0U);
    EXPECT_TRUE(sent(500, CT_OWN).empty());

    const RIR_STORAGE_DEVICE early{.target = 14};
    ASSERT_EQ(RirGetStorageDeviceInfo(handle, 0, &early, &info), 1U);
    EXPECT_EQ(std::uint64_t{info.rirNumBlocks}, 1953525168U);
}
