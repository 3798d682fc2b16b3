// What the displays of a controller say of its settings, its cache protection and its connectors.
#include <functional>

#include "tests/cli/Display.h"

namespace {

using ShowControllerTest = Display;
using Change = std::function<void(QorAdapter&)>;

// One row of a table test: change is applied to a freshly read controller, then the line named
// label must show exactly value. The label also serves as the failure message, so rows that share
// a label are told apart only by the values that gtest prints.
struct Case {
    const char* label;
    const char* value;
    Change change;
};

// The whole output is compared, not a part of it, so a second line of any kind after the status
// fails the test.
TEST_F(ShowControllerTest, ShowsTheStateAloneOfAControllerThatIsNotOptimal) {
    controller().setAdapterStatus(controllerFailed);
    EXPECT_EQ(shown(printAdapter, controller()), "   Controller Status                        : Failed\n");
}

// The search text runs from the end of the last setting across one line break into the dashes. An
// empty line between them would put a second break there and the text would not be found.
TEST_F(ShowControllerTest, LeavesNoEmptyLineAfterTheSettings) {
    EXPECT_NE(shown(printAdapter, controller()).find(": 12 Gbps\n   -----"), std::string::npos);
}

TEST_F(ShowControllerTest, ShowsSettingsInTheWordsOfTheTool) {
    // Sets the feature and the functional mode together. Four rows share it: three expect NA,
    // while the count of defunct drives expects a dash.
    const Change hba = [](QorAdapter& a) {
        a.setFeature(featHBAMode, 1);
        a.setFeature(featCopyBack, 0);
        a.functionalMode = modeHBA;
    };
    const Change volumes = [](QorAdapter& a) {
        a.setFeature(featTesselSupport, 1);
        a.functionalMode = modeSimpleVolume;
    };
    // Builds a change for one reading against a threshold of 60. The reading is captured by value
    // because the change runs long after this call has returned. Fahrenheit follows whole-number
    // arithmetic: -1 * 9 / 5 is cut to -1, and adding 32 gives 31, not 30.2. A reading of 60
    // equals the threshold and already counts as abnormal.
    const auto temperature = [](int celsius) {
        return [=](QorAdapter& a) {
            a.setFeature(featHeatSensor, 1);
            a.heatSensorTemperature = celsius;
            a.heatSensorThresholdHi = 60;
        };
    };
    // Only the pointer is captured, which is enough for string literals, as they live as long as
    // the program. The two rows expect 50ab in capitals but a dash for 60ab.
    const auto wwn = [](const char* text) { return [=](QorAdapter& a) { a.controllerWWN = text; }; };
    const Case cases[] = {
        {"Controller Model", "Velmora SIM12", [](QorAdapter&) {}},
        {"Logical devices/Failed/Degraded", "3/0/0", [](QorAdapter&) {}},
        {"Logical devices/Failed/Degraded", "3/1/1",
         [](QorAdapter& a) {
             // One failed, one degraded and one rebuilding drive must give 3/1/1, so the last two
             // are not both counted as degraded.
             a.logicalDrives[0]->state = logicalFailed;
             a.logicalDrives[1]->state = logicalDegraded;
             a.logicalDrives[2]->state = logicalDegradedRebuilding;
         }},
        {"Controller Status", "Cache Preserved (40 percent)",
         [](QorAdapter& a) {
             a.setFeature(featDDRCachePreservation, 1);
             a.ddrCacheState = 1;
             a.ddrCachePreservedTotalPercentage = 40;
         }},
        {"Temperature", "-1 C/ 31 F (Normal)", temperature(-1)},
        {"Temperature", "60 C/ 140 F (Abnormal)", temperature(60)},
        {"Controller World Wide Name", "50AB", wwn("50ab")},
        {"Controller World Wide Name", "-", wwn("60ab")},
        {"Copyback", "NA", hba},
        {"Automatic Failover", "NA", hba},
        {"Stayawake period", "NA", hba},
        {"Defunct disk drive count", "-", hba},
        {"SSDs assigned to Tessel pool", "NA", volumes},
        {"Stayawake period end(HHMM)", "0630",
         [](QorAdapter& a) {
             a.functionalMode = modeRaidExposeRaw;
             a.pmStayAwakeMainEnabled = true;
             // Minutes since midnight: 390 / 60 is 6 with 30 left over, shown as 0630.
             a.pmStayAwakeStop = 390;
         }},
        {"SEEPROM (Load version/ Flash version)", "3/ Not Supported",
         [](QorAdapter& a) {
             a.setFeature(featSeepromVersion, 1);
             a.seepromVersionLoaded = 3;
             // The value 255 is shown as Not Supported, while the loaded version beside it stays a
             // plain number.
             a.seepromVersionInFlash = 255;
         }},
    };
    for (const Case& row : cases) {
        // Reads the configuration again so that a row does not build on the change of the row
        // before. The controller is looked up after this call and not held across it.
        run.library->getSystemConfig();
        row.change(controller());
        EXPECT_EQ(value(shown(printAdapter, controller()), row.label), row.value) << row.label;
    }
}

// The percentage is left * 100 / full: 1900 of 2000 gives 95. The time in hours fits left * 10 /
// draw: 19000 / 1800 is 10.55, which is 10 hours and 33 minutes. A capacity or draw of zero must
// give zeros instead of a division. With 150 of 100 the percentage stops at 100, but the time
// still uses 150 and comes to 150 hours, or 6 days and 6 hours.
TEST_F(ShowControllerTest, EstimatesWhatTheBatteryHolds) {
    const struct {
        int full, left, draw;
        const char *percent, *time;
    } cases[] = {
        {2000, 1900, 1800, "95 percent", "0 days, 10 hours, 33 minutes"},
        {0, 100, 0, "0 percent", "0 days, 0 hours, 0 minutes"},
        {100, 150, 10, "100 percent", "6 days, 6 hours, 0 minutes"},
    };
    controller().batStatus = batteryOptimal;
    for (const auto& row : cases) {
        controller().batFullCapacity = row.full;
        controller().batRemainingCapacity = row.left;
        controller().batCurrentDraw = row.draw;
        const std::string text = shown(printBattery, controller());
        EXPECT_EQ(value(text, "Capacity remaining"), row.percent);
        EXPECT_EQ(value(text, "Time remaining (at current draw)"), row.time);
    }
    // The status must be the last line here, so none of the capacity lines may follow it for a
    // failed battery.
    controller().batStatus = batteryFailed;
    EXPECT_TRUE(shown(printBattery, controller()).ends_with("   Status                                   : Failed\n"));
}

TEST_F(ShowControllerTest, ShowsTheBackupUnitAndLogsItsErrorCode) {
    QorAdapter& adapter = controller();
    adapter.setFeature(featSuperCapLifeEstimation, 1);
    adapter.buStatus = adapter.buFuelStatus = superCapReady;
    // Read as a signed 16-bit number, 0xfffe is -2, which is what the check of the drawn current
    // expects below.
    adapter.buFuelCurrentDraw = 0xfffe;
    // The first element spells out its type so that the bare braces after it can become the same
    // pair. 400 days are one year of 365 and 35 days, shown as one month. 2920 is 8 * 365 and
    // still gets a text, while 2921 and 29 lie just outside the range and give a dash.
    for (const auto& [days, life] : {std::pair(400, "1 Year, 1 Month"), {2920, "8 Years, 0 Month"}, {29, "-"}, {2921, "-"}}) {
        adapter.buFuelLifeTimeEstimate = days;
        EXPECT_EQ(value(shown(printGreenBackup, adapter), "Estimated Life-time"), life) << days;
    }
    // Reads the display left in out by the last pass of the loop; nothing is printed anew.
    EXPECT_EQ(value(out.text, "Current Drawn(Present/Max)").substr(0, 5), "-2 mA");
    adapter.buFuelStatus = superCapFatal;
    // The code has to turn up twice: beside the fatal status in the display, and in the event log
    // as a side effect of printing.
    adapter.buErrorCode = 17;
    EXPECT_EQ(value(shown(printGreenBackup, adapter), "Supercap Status"), "Fatal (Code: 17)");
    EXPECT_NE(read("/var/log/ZentEvt.log").find("Backup Unit, Code: 17\n"), std::string::npos);
}

TEST_F(ShowControllerTest, ShowsConnectorsAndFairness) {
    // Gives the same mode to each connector. The check below compares the block of the first one
    // alone, including the empty line that ends it.
    controller().connectorModes.fill(15);
    const std::string connectors = shown(printConnectors, controller());
    EXPECT_TRUE(
        connectors.starts_with("   Connector number                         : 0\n"
                               "   Capability                               : RAID (Expose RAW), HBA\n"
                               "   Functional Mode                          : RAID (Expose RAW)(Transit Mode)\n\n"))
        << connectors;

    controller().setFeature(featFairnessParamSupport, 1);
    controller().fairnessMode = EnumFairnessMode(3);
    // The four numbers differ so that a mix-up of labels would show: the second one is expected as
    // 2 and the fourth as 255.
    controller().fairnessParameterDetails = {1, 2, 3, 255};
    const std::string fairness = shown(displayFairnessParameters, controller());
    EXPECT_EQ(value(fairness, "Fairness Mode"), "User Defined");
    EXPECT_EQ(value(fairness, "IOWRITE256KTO512K"), "2");
    EXPECT_EQ(value(fairness, "IOWRITEABOVE512K"), "255");
    // The details set above are still in place, yet the complete output may hold nothing but the
    // mode.
    controller().fairnessMode = fairnessDisabled;
    EXPECT_EQ(shown(displayFairnessParameters, controller()), "\n   Fairness Mode                            : Disabled\n");
}

} // namespace
