// Settings of a controller: which request each sends, and what is refused before anything is sent.
#include <functional>

#include "storlib/util/SMPCommand.h"
#include "tests/live/LiveController.h"

namespace {

struct Operation {
    const char* name;
    std::function<Ret(QorAdapter&)> run;
    std::int32_t result, status;
};

class ControllerSettings : public LiveController {
protected:
    using LiveController::LiveController;

    void expectRefused(const std::vector<Operation>& operations) {
        for (const Operation& operation : operations) {
            forget();
            const Ret result = operation.run(controller());
            EXPECT_EQ(result.getReturn(), operation.result) << operation.name;
            EXPECT_EQ(result.getAPIReturn(), operation.status) << operation.name;
            EXPECT_TRUE(log().empty()) << operation.name;
        }
    }
    // The property records that were sent.
    std::vector<uvosim::Sent> properties() const {
        auto list = sent(500);
        std::erase_if(list, [](const uvosim::Sent& one) { return one.fib.word(0) != 26; });
        return list;
    }
};

TEST_F(ControllerSettings, RefusesWhatCannotBe) {
    FairnessParamDetails weights;
    _PBSI_REQ_RESP_STRUCT pbsi{255, 0, 0, {}};
    expectRefused({
        {"alarm state", [](QorAdapter& c) { return c.setAlarmState(EnumAlarmState(6)); }, -2, 0},
        {"drive cache mode", [](QorAdapter& c) { return c.setPhysicalDriveCache(EnumHardDriveCacheMode(2), driveWriteBack); }, -2, 0},
        {"link rate", [](QorAdapter& c) { return c.setGlobalMaxSASPhyLinkRate(EnumGlobalMaxSASPhyLinkRate(3)); }, -2, 0},
        {"priority", [](QorAdapter& c) { return c.setDefaultLDTaskPriority(EnumPriorityLevel(3), false); }, -2, 0},
        {"performance mode", [](QorAdapter& c) { return c.setPerformanceMode(EnumPerformanceMode(5)); }, -5, 656},
        {"no Vantix", [](QorAdapter& c) { return c.setConnectorFunctionalMode(0x0F); }, -5, 31},
        {"same preservation", [](QorAdapter& c) { return c.setDDRCachePreservation(c.IsDDRCachePreservationEnabled()); }, -5, 675},
        {"same severity", [](QorAdapter& c) { return c.setMonitorLogSeverityLevel(c.getMonitorLogSeverityLevel()); }, -5, 684},
        {"severity", [](QorAdapter& c) { return c.setMonitorLogSeverityLevel(EnumHistoryBufferLogSevLevel(8)); }, -5, 685},
        {"no fairness mode", [](QorAdapter& c) { return c.setFairnessMode(EnumFairnessMode(0)); }, -5, 734},
        {"same fairness mode", [](QorAdapter& c) { return c.setFairnessMode(c.getFairnessMode()); }, -5, 735},
        {"PBSI", [&](QorAdapter& c) { return c.setPbsiConfiguration(pbsi); }, -5, 733},
        {"boot device", [](QorAdapter& c) { return c.invokeSetBootDevice(nullptr); }, -2, 0},
        {"CPLD", [](QorAdapter& c) { return c.invokeCPLDCommand(EnumCpldCommand(8), EnumUARTControlSubCommand(0)); }, -5, 7},
        {"balance", [](QorAdapter& c) { return c.setTesselRWFactor(0, 5); }, -2, 0},
        {"threshold of two bytes", [](QorAdapter& c) { return c.setDirtyPageThresholdValue(256 + 50); }, -2, 0},
        {"rate of three bytes", [](QorAdapter& c) { return c.setTesselFlushAndFetchRate(65536 + 100); }, -2, 0},
        {"profile of two bytes", [](QorAdapter& c) { return c.setErrorTunableProfile(EnumErrorTunableProfile(256 + 1)); }, -5, 691},
        {"same mode", [](QorAdapter& c) { return c.setFunctionalMode(c.getFunctionalMode()); }, -19, 0},
        {"HBA with logical drives", [](QorAdapter& c) { return c.setFunctionalMode(modeHBA); }, -18, 0},
        {"no simple volumes", [](QorAdapter& c) { return c.setFunctionalMode(modeSimpleVolume); }, -1, 0},
        {"auto volume with spares", [](QorAdapter& c) { return c.setFunctionalMode(modeAutoVolume); }, -22, 0},
        {"test without callback", [](QorAdapter& c) { return c.runDiagnosticTest(hardwareBackupUnit, hardwareSelfTest, nullptr); }, -5,
         718},
        {"tunable profile", [](QorAdapter& c) { return c.getErrorTunableParam(EnumErrorTunableProfile(0), nullptr); }, -5, 691},
    });
}

TEST_F(ControllerSettings, SendsOnePropertyEach) {
    const std::vector<std::pair<unsigned, std::function<Ret(QorAdapter&)>>> settings = {
        {128, [](QorAdapter& c) { return c.setSataNCQ(false); }},
        {129, [](QorAdapter& c) { return c.setDDRCachePreservation(true); }},
        {130, [](QorAdapter& c) { return c.setStatisticDataCollectionMode(false); }},
        {131, [](QorAdapter& c) { return c.resetStatisticsCounters(); }},
        {132, [](QorAdapter& c) { return c.setDefaultLDTaskPriority(priorityLow, true); }},
        {133, [](QorAdapter& c) { return c.setPerformanceMode(EnumPerformanceMode(3)); }},
        {134, [](QorAdapter& c) { return c.setMonitorLogSeverityLevel(EnumHistoryBufferLogSevLevel(2)); }},
        {135, [](QorAdapter& c) { return c.setFairnessMode(fairnessDisabled); }},
        {137, [](QorAdapter& c) { return c.setGlobalMaxSASPhyLinkRate(linkRate6Gbit); }},
        {138, [](QorAdapter& c) { return c.setGlobalPhysicalDevicesWriteCachePolicy(globalWriteCacheDriveSpecific); }},
        {139, [](QorAdapter& c) { return c.setTesselWrite(true); }},
        {140, [](QorAdapter& c) { return c.setTesselBgCheck(true); }},
        {141, [](QorAdapter& c) { return c.setTesselFlushAndFetchRate(200); }},
        {142, [](QorAdapter& c) { return c.setDirtyPageThresholdValue(70); }},
        {143, [](QorAdapter& c) { return c.setTesselRWFactor(3, 7); }},
        {144, [](QorAdapter& c) { return c.setPMStayAwakePeriod(480, 1080, 1, 0x3E); }},
        {145, [](QorAdapter& c) { return c.setPMSpinupLimits(2, 3); }},
    };
    for (const auto& [number, change] : settings) {
        forget();
        EXPECT_EQ(change(controller()), Ret()) << number;
        EXPECT_EQ(properties().size(), 1u) << number;
    }
    renew();
    const QorAdapter& c = controller();
    EXPECT_FALSE(c.isSataNCQEnabled());
    EXPECT_EQ(c.getDefaultLDTaskPriority(), priorityLow);
    EXPECT_EQ(c.getPerformanceMode(), 3);
    EXPECT_EQ(c.getGlobalPhysicalDevicesWriteCachePolicy(), globalWriteCacheDriveSpecific);
    EXPECT_EQ(c.getTesselFlushAndFetchRate(), 200u);
    EXPECT_EQ(c.getDirtyPageThresholdValue(), 70u);
    EXPECT_EQ(c.getTesselReadFactor(), 3u);
    EXPECT_EQ(c.getTesselWriteFactor(), 7u);
    EXPECT_EQ(c.getPMStayAwakeEnd(), 1080u);
    EXPECT_EQ(c.getPMStayAwakeDays(), 0x3E);
    EXPECT_EQ(c.getPMSpinupExternalLimit(), 3u);
}

TEST_F(ControllerSettings, WeightsAboveTheHeaviestStay) {
    FairnessParamDetails weights{255, 255, 10, 255};
    ASSERT_EQ(controller().setFairnessParameters(weights), Ret());
    renew();
    const FairnessParamDetails now = controller().getFairnessParameterDetails();
    EXPECT_EQ((std::array{now.readIo256KTo512K, now.writeIo256KTo512K, now.readIoAbove512K, now.writeIoAbove512K}),
              (std::array<std::uint8_t, 4>{10, 10, 10, 5}));
}

TEST_F(ControllerSettings, WithCallsOfTheirOwnAreReadBack) {
    QorAdapter& c = controller();
    EXPECT_EQ(c.setCopyBack(!c.IsCopyBackEnabled()), Ret());
    EXPECT_EQ(c.setAutoFailoverEnabled(!c.IsAutoFailoverEnabled()), Ret());
    EXPECT_EQ(c.setDataScrubRate(std::uint32_t{20}), Ret());
    EXPECT_EQ(c.setDataScrubRate(std::uint32_t{9}).getAPIReturn(), 6);
    EXPECT_EQ(c.setPhysicalDriveCache(driveWriteThrough, driveWriteBack), Ret());
    const bool copyBack = c.IsCopyBackEnabled(), failover = c.IsAutoFailoverEnabled();
    renew();
    EXPECT_EQ(controller().IsCopyBackEnabled(), !copyBack);
    EXPECT_EQ(controller().IsAutoFailoverEnabled(), !failover);
    EXPECT_EQ(controller().getDataScrubRate(), 20u);
    EXPECT_EQ(controller().getSataHDCacheMode(), driveWriteThrough);
    EXPECT_EQ(controller().getSasHDCacheMode(), driveWriteBack);
}

TEST_F(ControllerSettings, ABatteryThatNobodyManagesIsCalibrated) {
    does({"set", "battery", "on"});
    renew();
    EXPECT_EQ(library.startBatteryCalibration(Addr(0)).getAPIReturn(), 602);
    uvosim::controller().options &= ~0x200U;
    EXPECT_EQ(library.startBatteryCalibration(Addr(0)), Ret());
    renew();
    EXPECT_EQ(controller().getBatStatus(), batteryMaintenance);
    does({"time", "60"});
    renew();
    EXPECT_EQ(controller().getBatStatus(), batteryOptimal);
    answers("300", "w0=5");
    renew();
    EXPECT_EQ(controller().getBatStatus(), batteryStateUntold) << "a refused question is no broken battery";
}

TEST_F(ControllerSettings, WithoutItsPropertySsdWriteCachingCanOnlyBeSwitchedOff) {
    does({"own", "off"});
    renew();
    EXPECT_EQ(controller().setTesselWrite(true).getAPIReturn(), 31);
    EXPECT_EQ(controller().setTesselWrite(false), Ret());
    controller().setFeature(featTessel3Supported, 0); // the controller API has the say, also for a pool of the first generation
    controller().setFeature(featTesselSupport, 1);
    EXPECT_EQ(controller().setTesselWrite(false), Ret());
}

TEST_F(ControllerSettings, ErrorTunablesTellWhatTheFirmwareRefuses) {
    ERROR_TUNABLE_PARAM_STRUCT params{};
    ASSERT_EQ(controller().getErrorTunableParam(errorTunableNormal, &params), Ret());
    EXPECT_EQ(controller().setErrorTunableProfile(errorTunableRelaxed), Ret());
    renew();
    EXPECT_EQ(controller().getErrorTunableProfileID(), errorTunableRelaxed);
}

TEST_F(ControllerSettings, SmpRequestsReachTheExpander) {
    ASSERT_EQ(controller().getExpanderCount(), Ret());
    ASSERT_EQ(controller().getNumberOfExpanders(), 2u);
    EXPECT_STREQ(controller().getExpanderListInfo()[0]->vendorID, "SIMULATE");
    SMPCommand general;
    general.initSMPCommand(0, 4);
    const std::uint32_t expander = controller().getExpanderListInfo()[0]->expanderID;
    ASSERT_EQ(controller().smpPassThrough(0, expander, general), Ret());
    EXPECT_EQ(general.getResponseData().getByte(0), 0x41);
    EXPECT_EQ(*controller().getSMPResponseBuffer(), general.getResponseData());
    EXPECT_EQ(controller().smpPassThrough(0, 99, general).getAPIReturn(), 661);
}

TEST_F(ControllerSettings, SelfTestReportsUntilItsEnd) {
    static std::vector<std::uint32_t> states;
    states.clear();
    const auto note = [](HARDWARE_DIAG_STATUS_STRUCT* status) { states.push_back(status->state); };
    EXPECT_EQ(controller().runDiagnosticTest(hardwareBackupUnit, hardwareSelfTest, note), Ret());
    ASSERT_GT(states.size(), 2u);
    EXPECT_EQ(states.front(), 0u);
    EXPECT_EQ(states.back(), 1u);
}

class ForeignController : public ControllerSettings {
protected:
    ForeignController() : ControllerSettings("small") {}
};

TEST_F(ForeignController, IsNeverAskedForTheOwnInterface) {
    char text[4096];
    std::uint32_t size = sizeof text;
    EXPECT_EQ(controller().setSataNCQ(true).getAPIReturn(), 31);
    EXPECT_EQ(controller().getControllerLog(logStatistics, text, size, false, 0).getAPIReturn(), 31);
    EXPECT_EQ(controller().setPerformanceMode(EnumPerformanceMode(0)).getAPIReturn(), 31);
    EXPECT_TRUE(sent(500, 1000).empty());
    for (const FeatureEnum feature :
         {featDDRCachePreservation, featAdapterStats, featPerformanceMode, featSMPPassthrough, featSuperCapManager})
        EXPECT_EQ(controller().getFeature(feature), 0) << feature;
}

} // namespace
