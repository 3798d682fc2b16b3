// Settings of a whole controller: each is changed by one line and read back by the next.
#include "tests/cli/Settings.h"

namespace {

using SettingsTest = Settings;

// Rows run top to bottom on one controller, and expectChanges sends each line twice: the first
// must return 0, the second must be refused with the given text. A row therefore has to ask for
// something other than what the controller holds at that moment, so moving or adding rows can
// break later ones.
TEST_F(SettingsTest, ChangesSettings) {
    // The CONSISTENCYCHECK rows depend on each other. `period 365` also turns the check on, which
    // is why the `off` after it counts as a change. The second `period 365` succeeds although 365
    // is already stored, because the check is off again by then.
    expectChanges({
        {"FAILOVER 1 on", "Automatic Failover is already turned On.\n"},
        {"SETNCQ 1 disable", "NCQ is already disabled for controller 1.\n"},
        {"SETSTATSDATACOLLECTION 1 disable", "Statistics data collection is already disabled for controller 1.\n"},
        {"SETPHY 1 MaxSasPhyLinkRate 6", "New max SAS Phy link rate is the same as old.\n"},
        {"SETMONITORLOGSEVERITY 1 5", "\nThe monitor log severity level is already in the Notification (5) level.\n"},
        {"CONSISTENCYCHECK 1 on", "The consistency check is already in On state.\n"},
        {"CONSISTENCYCHECK 1 off", "The consistency check is already in Off state.\n"},
        {"CONSISTENCYCHECK 1 period 365", "Consistency check period already set to 365 days."},
        {"CONSISTENCYCHECK 1 off", "The consistency check is already in Off state.\n"},
        {"CONSISTENCYCHECK 1 period 365", "Consistency check period already set to 365 days."}, // turned on again
        {"SETALARM 1 off", "The controller alarm is already in the requested state.\n"},
        {"PRESERVECACHE 1 enable", "\nController cache preservation is already Enabled\n"},
        {"PRESERVECACHE 1 disable", "\nController cache preservation is already Disabled\n"},
        {"SETPERFORM 1 2", "Controller 1 is already configured for OLTP/Database.\n"},
        {"ERRORTUNABLE 1 SETPROFILE 3", "The error tunable profile is already in the requested profile. (Relaxed)\n"},
        {"FAIRNESS 1 SETMODE 1 extra", "The controller is already in the requested fairness mode.\n"},
        {"SETBIOSPARAMS 1 RUNTIMEBIOS disable", "Setting is already disabled for controller 1.\n"},
        {"SETBIOSPARAMS 1 ARRAYBBSSUPPORT disable", "Setting is already disabled for controller 1.\n"},
        {"SETBIOSPARAMS 1 DISPLAYPDONPOST disable", "Setting is already disabled for controller 1.\n"},
        {"SETBIOSPARAMS 1 BACKPLANEMODE 1", "The backplane mode is already in SGPIO mode.\n"},
        {"SETBIOSPARAMS 1 BIOSHALTONMISSINGDRIVECOUNT 255", "The number of drives for halting BIOS is already set to 255.\n"},
        {"SETCONTROLLERMODE 1 0", "Controller 1 is already configured for RAID (Expose RAW) Mode.\n"},
    });
    // These lines are run once and only their return value is checked; expectChanges would also
    // demand that the same line is refused when repeated.
    for (const char* action : {"RESETSTATISTICSCOUNTERS 1 x", "CLEARNVSRAM 1", "BACKUPUNIT 1 RESET", "UARTLOG 1 TEMP ON DUMP"})
        EXPECT_EQ(line(action).value, 0) << action;
}

// Several values sit just outside a limit: severity 8 where 7 is the highest, period 9 where 10 is
// the lowest, drive count 256 where ChangesSettings sets 255. Enclosure devices 30 and 99 are
// refused for different reasons, the first for having no alarm and the second for not existing.
// Each row must leave the simulated state byte for byte as it was, so no row prepares the
// controller for the next.
TEST_F(SettingsTest, RefusesWrongValues) {
    expectRefusals({
        {"SETPHY 1 MAXSASPHYLINKRATE 3", 3, "Usage"},
        {"SETMONITORLOGSEVERITY 1 8", 3, "The monitor log severity cannot be greater than Debug (7) level.\n"},
        {"CONSISTENCYCHECK 1 period 9", 3, "background consistency check period must be between 10 and 365 days inclusive.\n"},
        {"RESETSTATISTICSCOUNTERS 1 x y", 3, "Usage"},
        {"UARTLOG 1 PERM OFF DUMP", 3, ""},
        {"SETALARM 1 0 on", 3, "Usage"},
        {"SETALARM 1 0 30 on", 2, "The enclosure does not have an audible alarm device.\n"},
        {"SETALARM 1 0 99 on", 2, "Enclosure device does not exist.\n"},
        {"SETBIOSPARAMS 1 BACKPLANEMODE 2", 3, "Usage"},
        {"SETBIOSPARAMS 1 BIOSHALTONMISSINGDRIVECOUNT 256", 3, "Usage"},
        {"SETCONTROLLERMODE 1 5", 3, "Usage"},
        {"SETCONTROLLERMODE 1 4", 2, "The requested feature is not supported on this controller.\n"},
        {"SETCONTROLLERMODE 1 2", 2, "Switching to HBA mode requires that there are no logicaldrives configured"},
        {"SETCONNECTORMODE 1 1 1", 2, "The requested feature is not supported on this controller.\n"},
        {"FAIRNESS 1 SETPARAMS IOREAD256KTO512K", 3, ""},
        {"ERRORTUNABLE 1 SETPROFILE 4", 3, "Invalid profile# in the command.\n"},
    });
}

// With `ask` set, a line ends at its question: warningType is 1, the value is 0 and the state is
// untouched. Value 0 thus does not mean that the setting was made. ChangesSettings sends the same
// RUNTIMEBIOS line without asking, and there it does change the setting.
TEST_F(SettingsTest, AsksBeforeAChangeThatNeedsIt) {
    const bool ask = true;
    expectRefusals(
        {
            {"SETCONFIG 1 DEFAULT", 0, "WARNING: All data and partitions"},
            {"CONSISTENCYCHECK 1 period 20", 0, "Setting the period will automatically turn on background consistency check.\n"},
            {"UARTLOG 1 PERM ON", 0, "WARNING: UART logs control"},
            {"SETBIOSPARAMS 1 RUNTIMEBIOS disable", 0, "Are you sure"},
        },
        ask);
}

// The second row repeats the times of the first but names no days, and that alone counts as a
// different setting. Each `disable` row needs the row before it, since disabling what is already
// disabled is refused.
TEST_F(SettingsTest, ManagesPower) {
    expectChanges({
        {"SETPOWER 1 stayawake 1345 1640 mon wed fri", "The requested power setting is same as existing  \n"},
        {"SETPOWER 1 stayawake 1345 1640", "The requested power setting is same as existing  \n"},
        {"SETPOWER 1 stayawake disable", "\nAlready Disabled\n"},
        {"SETPOWER 1 spinup 5 11", "The requested power setting is same as existing  \n"},
        {"SETPOWER 1 ld 0 slowdown 3 verify 4", "The requested power setting is same as existing  \n"},
        {"SETPOWER 1 ld 0 disable", "\nAlready Disabled\n"},
    });
    // The verify value is multiplied by 60 before its range is checked: 5 is reported as 300,
    // while the 4 accepted above makes 240. The spinup row expects both 21 and 25 in one answer,
    // so checking must not stop at the first bad number.
    expectRefusals({
        {"SETPOWER 1 stayawake 0000 0000", 2, "Both stay awake start and end time cannot be 0000\nCommand aborted.\n"},
        {"SETPOWER 1 stayawake 1360 1640", 2, "1360 out of range. Check usage below\n Usage"},
        {"SETPOWER 1 stayawake 1640 1345", 2, "Stayawake endtime should be greater than starttime\n"},
        {"SETPOWER 1 stayawake 1345 1640 someday", 3, "Usage"},
        {"SETPOWER 1 spinup 21 25", 2, "21 out of range. Check usage below\n25 out of range. Check usage below\n Usage"},
        {"SETPOWER 1 ld 0 verify 5", 2, "300 out of range"},
        {"SETPOWER 1 ld 0 slowdown 3 poweroff 3", 2, "Make sure slow down time is less than poweroff time"},
        {"SETPOWER 1 ld 0 slowdown 3 slowdown 5", 3, "Controllers found: 1\nInvalid arguments.\n"},
        {"SETPOWER 1 ld 2 slowdown 3", 2, "Power management settings are not applicable for logical device with only SSDs \n"},
    });
}

// Preserved caches block other settings: SETPERFORM and CONSISTENCYCHECK are refused here, though
// ChangesSettings gets both through on a controller without them. PRESERVECACHE ENABLE is refused
// for the same reason and must work at the end, once every preserved cache is cleared.
TEST_F(SettingsTest, ShowsAndClearsPreservedCaches) {
    EXPECT_NE(line("PRESERVECACHE 1 LD").text.find("      No cache section is in the preserved state\n"), std::string::npos);
    does({"preserve", "0", "10"});
    does({"preserve", "1", "30"});
    // The two rows with value 0 are answered with a message instead of an error. They belong in
    // this table because they too must leave the state unchanged.
    expectRefusals({
        {"PRESERVECACHE 1 ENABLE", 2, "because the controller is already in the preserved state.\n"},
        {"PRESERVECACHE 1 LD 2", 0, "Cache information for logical drive 2 does not exist\n"},
        {"PRESERVECACHE 1 CLEAR LOGICALDRIVE 2", 0, "Cache of logical device number 2 is not in preserved state\n"},
        {"PRESERVECACHE 1 CLEAR 1", 3, "Usage"},
        {"SETPERFORM 1 3", 2, "SetPerform operation is not allowed because the controller is in the preserved state.\n"},
        {"CONSISTENCYCHECK 1 on", 2, "Consistency check is not allowed because the controller is in the preserved state.\n"},
    });
    // Only logical drive 1 is cleared here. Drive 0 has to stay preserved for the failing clear
    // that follows.
    EXPECT_EQ(line("PRESERVECACHE 1 CLEAR LOGICALDRIVE 1").text,
              "Clearing controller cache for logical drive 1 : Success\n\n\nCommand completed successfully.\n");
    // The successful clear shows how many requests such a line sends. Skipping all but one makes
    // the override hit the clearing request itself: with 4 requests, skip=3 lets three pass and
    // changes the answer to the fourth. This holds only while clearing drive 0 takes as many
    // requests as clearing drive 1 did.
    const std::size_t requests = sent(500, 1000).size(); // the last one clears
    does({"override", "500/2/1000", "skip=" + std::to_string(requests - 1), "w2=226"});
    const Answer refused = line("PRESERVECACHE 1 CLEAR LOGICALDRIVE 0");
    EXPECT_EQ(refused.value, 1);
    EXPECT_EQ(refused.text, "Clearing controller cache for logical drive 0 : Failed\n\n\nCommand failed.\n");
    // The override is withdrawn before drive 0 is cleared again, this time through `all`. ENABLE
    // then succeeds, which shows that nothing is left in the preserved state.
    answersAgain();
    EXPECT_EQ(line("PRESERVECACHE 1 CLEAR LOGICALDRIVE all").value, 0);
    EXPECT_EQ(line("PRESERVECACHE 1 ENABLE").value, 0);
}

// A reset has to read the drives before it changes anything. When that read fails with errno 5, an
// input/output error, the command must return 1, and expectRefusals compares the whole state to
// prove that no part of the reset was carried out.
TEST_F(SettingsTest, ResetsNothingOfAControllerThatIsReadInPart) {
    answers("500/2/248", "errno=5"); // the records of drives
    expectRefusals({{"SETCONFIG 1 DEFAULT", 1, "could not execute the requested IOCTL.\n\nCommand failed.\n"}});
}

// The controller is first given things a reset must undo: a preserved cache, a dedicated spare on
// drive 14 and a failed drive 10.
TEST_F(SettingsTest, ResetsTheConfiguration) {
    does({"preserve", "1", "30"});
    line("SETSTATE 1 DEVICE 0 14 HSP LOGICALDRIVE 0");
    does({"fail", "10"});
    EXPECT_EQ(line("SETCONFIG 1 DEFAULT").value, 0);
    // Refusals serve as a way to read the result. A drive that is "already in the Ready state" has
    // lost its role as member, spare or failed drive, and a logical device that cannot be renamed
    // is gone. None of these lines changes anything, so they can follow one another freely.
    expectRefusals({
        {"SETNAME 1 LOGICALDRIVE 0 x", 2, "Logical device does not exist.\n"},
        {"SETNAME 1 LOGICALDRIVE 1 x", 2, "Logical device does not exist.\n"},
        {"SETSTATE 1 DEVICE 0 10 RDY", 2, "already in the Ready state.\n"},
        {"SETSTATE 1 DEVICE 0 13 RDY", 2, "already in the Ready state.\n"},
        {"SETSTATE 1 DEVICE 0 14 RDY", 2, "already in the Ready state.\n"},
        {"SETSTATE 1 DEVICE 0 16 RDY", 2, "already in the Ready state.\n"},
        {"PRESERVECACHE 1 LD", 0, "No cache section is in the preserved state\n"},
    });
}

// Whether a physical drive may be chosen depends on the controller mode. The line for drive 14 is
// refused at the start and accepted after SETCONTROLLERMODE 1 0, with nothing else changed between
// the two.
TEST_F(SettingsTest, ChoosesTheBootDevice) {
    expectRefusals({
        {"BOOTDEVICE 1 DEVICE 0 14", 2, "Unable to specify Physical drive as boot device in RAID (Hide RAW) Mode.\n"},
        {"BOOTDEVICE 1 DISPLAYBOOTDEVICE", 0, "BOOT\n"},
        {"BOOTDEVICE 1 LOGICALDRIVE 9", 2, "Logical device 9 does not exist.\n"},
    });
    EXPECT_EQ(line("SETCONTROLLERMODE 1 0").value, 0);
    EXPECT_EQ(line("BOOTDEVICE 1 DEVICE 0 14").value, 0);
    // The display now gives SN14 where it gave BOOT before, so the choice of the physical drive
    // took effect. The form `0,14` is refused by this command, although SETTESSEL ADDTOPOOL
    // accepts a drive written that way.
    expectRefusals({
        {"BOOTDEVICE 1 DISPLAYBOOTDEVICE", 0, "SN14\n"},
        {"BOOTDEVICE 1 DEVICE 0 8", 2, "The device specified is not available as a bootable hard drive.\n"},
        {"BOOTDEVICE 1 DEVICE 0,14", 3, ""},
    });
    // The physical choice is cleared before a logical drive is chosen, and the last display must
    // name that logical drive, DATA.
    EXPECT_EQ(line("BOOTDEVICE 1 DEVICE CLEAR").value, 0);
    EXPECT_EQ(line("BOOTDEVICE 1 LOGICALDRIVE 1").value, 0);
    EXPECT_NE(line("BOOTDEVICE 1 DISPLAYBOOTDEVICE").text.find("DATA\n"), std::string::npos);
}

// The interface is disabled only after its values were set and read back, because a valid
// SLAVEADDRESS is refused from then on. The address 17 comes back in hexadecimal as 0x11, and
// frequency 3 as 400KHZ.
TEST_F(SettingsTest, ConfiguresTheBackplaneInterface) {
    expectChanges({
        {"SETPBSICONFIG 1 FREQUENCY 3", "PBSI Frequency is same as already set. \n"},
        {"SETPBSICONFIG 1 CLOCKSTRETCH enable", "PBSI Clock Stretch is same as already set. \n"},
        {"SETPBSICONFIG 1 SLAVEADDRESS 17", "PBSI Slave Address is same as already set. \n"},
    });
    EXPECT_NE(line("GETPBSICONFIG 1")
                  .text.find("PBSI Frequency is 400KHZ.\nPBSI Slave Address is 0x11.\n"
                             "PBSI Supported Protocol is PBSI_SUPPORTED.\nPBSI Clock Stretch is Enabled.\n"),
              std::string::npos);
    expectChanges({{"SETPBSICONFIG 1 PBSI disable", "PBSI Feature Support is same as already set. \n"}});
    // Arguments are judged before the state of the feature: 511 and `fast` still give value 3 with
    // the interface disabled, while the well-formed address 18 gets as far as value 2.
    expectRefusals({
        {"SETPBSICONFIG 1 SLAVEADDRESS 511", 3, "Invalid option specified\n"},
        {"SETPBSICONFIG 1 FREQUENCY fast", 3, "Invalid option specified\n"},
        {"SETPBSICONFIG 1 SLAVEADDRESS 18", 2, "The requested feature is not enabled on this controller.\n"},
        {"GETPBSICONFIG 1", 0, "PBSI feature is not enabled.Please enable PBSI feature to use it.\n"},
    });
}

// Connector modes have to be switched on in the simulated controller first; RefusesWrongValues
// shows that SETCONNECTORMODE is otherwise not supported. While they are on, the mode of the whole
// controller cannot be set to 2.
TEST_F(SettingsTest, ChoosesConnectorModes) {
    does({"set", "connectormodes", "on"});
    expectRefusals({
        {"SETCONNECTORMODE 1 0 1", 2, "Operation is not allowed on this connector 0 as one or more logical drives"},
        {"SETCONNECTORMODE 1 3 0", 2, "Connector 3 is already configured for RAID (Expose RAW) Mode.\n"},
        {"SETCONNECTORMODE 1 8 1", 2, "Connector number 8 is not a valid connector number.\n"},
        {"SETCONNECTORMODE 1 3 2", 3, "Invalid connector functional mode in the input.\n"},
        {"SETCONNECTORMODE 1 3 1 3 1", 3, "The connector number is redundant in the given input. \n"},
        {"SETCONNECTORMODE 1 3 1 2", 3, "Controllers found: 1\nInvalid arguments.\n"},
        {"SETCONTROLLERMODE 1 2", 2, "The requested feature is not enabled on this controller.\n"},
        {"SETTESSEL 1 CLEAR", 2, "The requested feature is not enabled on this controller.\n"},
    });
    // `shown` takes the last field that stands before the given text. The text here is the number
    // of connector 3, so the field found is the one of connector 2, provided the display lists
    // connectors in ascending order.
    const auto modeOfConnector2 = [&] { return shown("GETCONFIG 1 CN", "Functional Mode", ": 3\n"); };
    // A connector in use by logical drives cannot change its mode, as the row for connector 0
    // shows, so logical drive 2 has to go first.
    ASSERT_EQ(line("DELETE 1 LOGICALDRIVE 2").value, 0);
    EXPECT_EQ(line("SETCONNECTORMODE 1 2 1").value, 0);
    EXPECT_EQ(line("SETCONNECTORMODE 1 3 1").value, 0); // undoes nothing of the first
    // A new mode waits for a restart. Until then the display keeps the old mode and marks it as in
    // transit, and the drives of the connector accept no initialize task.
    EXPECT_EQ(modeOfConnector2(), "RAID (Expose RAW)(Transit Mode)");
    expectRefusals({{"TASK START 1 DEVICE 0 16 initialize", 2, "Initialize task is not allowed in Transist Mode.\n"}});

    // After the restart the mode applies to connector 2 alone. Drive 15, on connector 1, is still
    // Ready, while drive 16 can be used neither for a logical drive nor as a spare.
    ASSERT_EQ(line("RESET 1").value, 0);
    EXPECT_EQ(modeOfConnector2(), "HBA");
    EXPECT_EQ(stateOfDrive(15), "Ready");
    expectRefusals({{"CREATE 1 LOGICALDRIVE 100 1 0 15 0 16", 2, "A selected device is not available for use.\n"},
                    {"SETSTATE 1 DEVICE 0 16 HSP", 2, "The action is not supported for Vantix device.\n"}});

    // The way back needs a restart as well; afterwards drive 16 is Ready without any further
    // preparation.
    EXPECT_EQ(line("SETCONNECTORMODE 1 2 0").value, 0);
    ASSERT_EQ(line("RESET 1").value, 0);
    EXPECT_EQ(stateOfDrive(16), "Ready");
}

// Connector 2 is emptied before the mode of connector 1 is changed. Drive 16 is put back after the
// restart to reveal the mode its connector has: Ready means that it was not changed along with
// connector 1, whose drive 15 is now raw.
TEST_F(SettingsTest, AnEmptyConnectorKeepsItsMode) {
    does({"set", "connectormodes", "on"});
    for (const char* drive : {"16", "17", "18", "19"}) does({"pull", drive}); // all of connector 2
    ASSERT_EQ(line("DELETE 1 LOGICALDRIVE 1").value, 0);
    // Deleting the logical drive is not enough, since a spare on the connector also blocks the
    // change. Setting drive 13 to Ready removes that obstacle.
    expectRefusals({{"SETCONNECTORMODE 1 1 1", 1, "assigned as spare(s)"}});
    ASSERT_EQ(line("SETSTATE 1 DEVICE 0 13 RDY").value, 0);
    ASSERT_EQ(line("SETCONNECTORMODE 1 1 1").value, 0);
    ASSERT_EQ(line("RESET 1").value, 0);
    does({"insert", "16"});
    EXPECT_EQ(stateOfDrive(15), "Raw (Vantix)");
    EXPECT_EQ(stateOfDrive(16), "Ready");
}

// HBA mode has two conditions: no logical drives, which RefusesWrongValues covers, and no
// initialized drives. SETCONFIG meets the first only, so the mode is still refused until UNINIT
// has run on all drives.
TEST_F(SettingsTest, GoesIntoHbaModeOnceAllDrivesAreRaw) {
    ASSERT_EQ(line("SETCONTROLLERMODE 1 0").value, 0);
    ASSERT_EQ(line("UNINIT 1 0 14").value, 0);
    // In the mode that exposes raw drives, an uninitialized drive is told apart from a ready one,
    // and a single raw drive is enough to have CREATE refused.
    EXPECT_EQ(stateOfDrive(14) + ", " + stateOfDrive(15), "Raw (Pass Through), Ready");
    expectRefusals({{"CREATE 1 LOGICALDRIVE 100 1 0 14 0 15", 2, "A selected device is not available for use.\n"},
                    {"SETCONTROLLERMODE 1 1", 2, "Hot spare(s) detected!"}});
    ASSERT_EQ(line("SETCONFIG 1 DEFAULT").value, 0);
    expectRefusals({{"SETCONTROLLERMODE 1 2", 2, "all drives are to be uninitialized."}});
    ASSERT_EQ(line("UNINIT 1 ALL").value, 0);
    expectChanges({{"SETCONTROLLERMODE 1 2", "Controller 1 is already configured for HBA Mode.\n"}});
}

// The same path without SETCONTROLLERMODE 1 0 at the start, so the controller is still in the mode
// that hides raw drives. The check must therefore go by whether a drive is initialized and not by
// the state on display.
TEST_F(SettingsTest, GoesIntoHbaModeWhereRawDrivesLookReady) {
    ASSERT_EQ(line("SETCONFIG 1 DEFAULT").value, 0);
    expectRefusals({{"SETCONTROLLERMODE 1 2", 2, "all drives are to be uninitialized."}});
    ASSERT_EQ(line("UNINIT 1 ALL").value, 0);
    EXPECT_EQ(line("SETCONTROLLERMODE 1 2").value, 0);
}

// TEST_F constructs its fixture without arguments, so a test that needs another preset needs a
// class of its own to pass the name on.
class SettingsOfAForeignController : public Settings {
protected:
    SettingsOfAForeignController() : Settings("foreign") {}
};

// A failed drive that cannot be brought back must not make the reset fail. Drive 15 stays Failed
// while the command returns 0 and drive 8 becomes Ready; in ResetsTheConfiguration the failed
// drive 10 ends up Ready.
TEST_F(SettingsOfAForeignController, AreResetWithAFailedDriveThatItCannotEnable) {
    does({"fail", "15"});
    EXPECT_EQ(line("SETCONFIG 1 DEFAULT").value, 0);
    EXPECT_EQ(stateOfDrive(15) + ", " + stateOfDrive(8), "Failed, Ready");
}

// ---- Settings that are kept in files ----

TEST_F(SettingsTest, KeepsPerformanceParametersInAFile) {
    // The parameters are printed as well as saved, and the printed text is kept to compare with
    // what loading the file brings back.
    const std::string all = line("GETPERFORM 1 SAVE /tmp/mode.cfg").text;
    EXPECT_NE(all.find("   CACHE_PAGE_SIZE                          : 64 KB\n"), std::string::npos) << all;
    // When a parameter is given twice here, the first value counts: 40 is stored, not 45.
    // ERRORTUNABLE CONFIGPARAMS does the opposite and keeps the last.
    EXPECT_EQ(line("SETCUSTOMMODE 1 ENABLE INSLRU DISABLE IOSORT PARAMS PAGESIZE 32 MAXDIRTY 40 MAXDIRTY 45").value, 0);
    const std::string custom = line("GETPERFORM 1 4").text;
    for (const char* part :
         {"CACHE_IO_SORTING                         : DISABLE\n", "CACHE_INSERT_LRU                         : ENABLE\n",
          "CACHE_PAGE_SIZE                          : 32 KB\n", "CACHE_MAX_DIRTY                          : 40 percent\n"})
        EXPECT_NE(custom.find(part), std::string::npos) << custom;

    EXPECT_EQ(line("SETCUSTOMMODE 1 FILE /tmp/mode.cfg").value, 0);
    // Cuts off whatever precedes the first cache parameter, so that two displays are compared by
    // their parameters alone.
    const auto parameters = [](const std::string& text) { return text.substr(text.find("   CACHE")); };
    EXPECT_EQ(parameters(line("GETPERFORM 1 4").text), parameters(all));

    // Saving over an existing file needs consent. The asking run must leave the file as it was,
    // and only the run without a question may replace its content.
    const std::string before = read("/tmp/mode.cfg");
    const Answer question = line("GETPERFORM 1 MAX SAVE /tmp/mode.cfg", true);
    EXPECT_EQ(question.warningType, 1);
    EXPECT_NE(question.text.find("\n /tmp/mode.cfg file exists."), std::string::npos);
    EXPECT_EQ(read("/tmp/mode.cfg"), before);
    EXPECT_EQ(line("GETPERFORM 1 MAX SAVE /tmp/mode.cfg").value, 0);
    EXPECT_NE(read("/tmp/mode.cfg"), before);

    write("/tmp/bad.cfg", "IO_COALESCING maybe\n");
    // Mode numbers depend on the form of the command: plain GETPERFORM refuses 5, while the ENABLE
    // form accepts 11 and refuses 12. A bad value in a file is reported by the name of its
    // property, just like one on the command line.
    expectRefusals({
        {"SETCUSTOMMODE 1 FILE /tmp/bad.cfg", 2, "The IO_COALESCING property has an invalid value. (Min: 0 and Max: 1)\n"},
        {"SETCUSTOMMODE 1 FILE /tmp/none.cfg", 2, "Specified file could not be found\n"},
        {"SETCUSTOMMODE 1 PARAMS PAGESIZE 12", 2, "The value for PAGESIZE field should be a power of 2.\n"},
        {"SETCUSTOMMODE 1 PARAMS MAXDIRTY 200", 2, "The MAXDIRTY property has an invalid value. (Min: 0 and Max: 90)\n"},
        {"SETCUSTOMMODE 1 ENABLE IOSORT IOSORT", 3, "Usage"},
        {"SETCUSTOMMODE 1 ENABLE", 3, "Usage"},
        {"GETPERFORM 1 5", 3, "Usage"},
        {"GETPERFORM 1 ENABLE 11", 0, "Big Block Bypass\n"},
        {"GETPERFORM 1 ENABLE 12", 3, "Usage"},
    });
}

TEST_F(SettingsTest, KeepsErrorTunablesInAFile) {
    EXPECT_EQ(line("ERRORTUNABLE 1 GETPARAMS 3 SAVE /tmp/tunables.cfg").value, 0);
    EXPECT_NE(read("/tmp/tunables.cfg").find("Relaxed\n"), std::string::npos);
    EXPECT_EQ(line("ERRORTUNABLE 1 CONFIGPARAMS FILE /tmp/tunables.cfg").value, 0);
    // Entry 9 is the one MAX_RETRY_COUNT sets, as its change to 6 below shows. The 9 expected next
    // is the value loaded from the file and only happens to equal the index.
    const auto user = [] { return uvosim::controller().tunables[9]; };
    EXPECT_EQ(user(), 9U);
    // Parameter names may be in either case, and of two values for the same parameter the last one
    // stays, here 6.
    EXPECT_EQ(line("ERRORTUNABLE 1 CONFIGPARAMS max_retry_count 5 MAX_RETRY_COUNT 6").value, 0);
    EXPECT_EQ(user(), 6U);

    // A file with nothing but a comment supplies no parameter and is refused as invalid instead of
    // being accepted without effect.
    write("/tmp/comments.cfg", "# MAX_RETRY_COUNT 5\n");
    expectRefusals({
        {"ERRORTUNABLE 1 CONFIGPARAMS FILE /tmp/comments.cfg", 3, "Either the error tunable parameters specified in the file is invalid"},
        {"ERRORTUNABLE 1 CONFIGPARAMS FILE /tmp/none.cfg", 3, "Specified file could not be found\n"},
        {"ERRORTUNABLE 1 CONFIGPARAMS MAX_RETRY_COUNT five", 3,
         "Invalid value for error tunable parameter MAX_RETRY_COUNT (value: five)\n."},
        {"ERRORTUNABLE 1 CONFIGPARAMS MAX_RETRIES 5", 3, "Invalid error tunable parameter \"MAX_RETRIES\".\n"},
        {"ERRORTUNABLE 1 CONFIGPARAMS MAX_RETRY_COUNT 5 MAX_IO_TIMEOUT_SEC", 3, "Usage"},
    });
}

TEST_F(SettingsTest, SetsFairnessWeights) {
    // The weight 300 is not refused: 300 - 256 leaves 44, which the display must show.
    EXPECT_EQ(line("FAIRNESS 1 SETPARAMS IOREADABOVE512K 10 ioread256kto512k 300").value, 0); // its low eight bits
    const std::string text = line("FAIRNESS 1 GETPARAMS").text;
    EXPECT_NE(text.find("      IOREAD256KTO512K                      : 44\n      IOWRITE256KTO512K                     : 10\n"
                        "      IOREADABOVE512K                       : 10\n      IOWRITEABOVE512K                      : 5\n"),
              std::string::npos)
        << text;
}

// ---- SSD caching ----

TEST_F(SettingsTest, CachesLogicalDevicesOnSSDs) {
    // The order matters. Read caching must be on before it can be disabled for drive 0, and the
    // write policy can be changed to WT only because the row before enabled write caching. For a
    // line with several devices, the repeated request counts each one that was already as asked,
    // hence 2.
    expectChanges({
        {"SETTESSEL 1 LOGICALDRIVE 0 1 READCACHE ENABLE",
         "Tessel read cache is currently enabled for the logical device 1\n"
         "Warning:Requested operation could not be performed on 2 logical device(s).\n"},
        {"SETTESSEL 1 LOGICALDRIVE 0 READCACHE DISABLE", "Tessel read cache is currently disabled for the logical device 0\n"},
        {"SETTESSEL 1 LOGICALDRIVE 0 WRITECACHE ENABLE TESSELWRITEPOLICY WBWITHWT", "Tessel write cache is currently enabled"},
        {"SETTESSEL 1 LOGICALDRIVE 0 TESSELWRITEPOLICY WT", "Tessel write cache policy \"Write Through\" is already enabled"},
        {"SETTESSEL 1 FLUSHANDFETCHRATE 60", "The flush and fetch rate input value is same as the existing one\n"},
        {"SETTESSEL 1 DIRTYPAGETHRESHOLD 60", "The dirty page threshold input value is same as the existing one\n"},
        {"TESSELWRITECACHE 1 on", "Tessel is already turned On.\n"},
    });
    // With write caching off everywhere, the rows below can show that disabling it again fails and
    // that the write policy can no longer be modified.
    EXPECT_EQ(line("SETTESSEL 1 LOGICALDRIVE ALL WRITECACHE DISABLE").value, 0);
    expectRefusals({
        {"SETTESSEL 1 LOGICALDRIVE 0 WRITECACHE DISABLE", 1, "Tessel write cache is currently disabled for the logical device 0\n"},
        {"SETTESSEL 1 LOGICALDRIVE 0 1 WRITECACHE DISABLE", 1, "could not be performed on 2 logical device(s).\n"},
        {"SETTESSEL 1 LOGICALDRIVE 0 TESSELWRITEPOLICY WB", 1, "Tessel write policy cannot be modified."},
        {"SETTESSEL 1 LOGICALDRIVE 0 0 READCACHE ENABLE", 2, "The logical device number is redundant in the given input\n"},
        {"SETTESSEL 1 LOGICALDRIVE ALL WRITECACHE ENABLE", 3, "Usage"},
        {"SETTESSEL 1 LOGICALDRIVE READCACHE ENABLE x", 3, "No logical devices found for Tessel operation.\n"},
        {"SETTESSEL 1 FLUSHANDFETCHRATE 1001", 2, "The flush and fetch rate should be between 1 and 1000 inclusive\n"},
        {"SETTESSEL 1 FLUSHANDFETCHRATE abc", 3, "Usage"},
        {"SETTESSEL 1 RWBALANCE 0 5", 2, "The read, write balance factor should be between 1 to 10 inclusive.\n"},
        {"SETTESSEL 1 NONREDUNDANTWC ENABLE", 2, "Tessel volume not found\n"},
        {"SETTESSEL 1 ADDTOPOOL 0 16", 2, "\nOperation is not supported for the current Tessel version.\n"},
    });
}

// Starts from the preset "empty", so each test creates the cache device and logical drives it
// works on.
class SsdCacheDeviceTest : public Settings {
protected:
    SsdCacheDeviceTest() : Settings("empty") {}
};

// The spare has to be assigned before it can be released, so the two rows cannot be swapped. The
// container is created with level 1, and that redundancy is why NONREDUNDANTWC is refused below.
TEST_F(SsdCacheDeviceTest, HasASpareOfItsOwn) {
    ASSERT_EQ(line("CREATE 1 TESSEL MAX 1 0 16 0 17").value, 0);
    expectChanges({
        {"SETSTATE 1 DEVICE 0 18 HSP TESSEL", "The device is already a Dedicated Spare.\n"},
        {"SETSTATE 1 DEVICE 0 18 RDY TESSEL", "Cannot change device state from Ready to Ready\n"},
    });
    expectRefusals({
        {"SETSTATE 1 DEVICE 0 14 HSP TESSEL", 2, "The selected drive(s) are not SSDs\n"},
        {"SETTESSEL 1 NONREDUNDANTWC ENABLE", 2, "Tessel container is redundant,this operation will have no effect\n"},
    });
}

TEST_F(SsdCacheDeviceTest, CachesWritesOnASingleDriveWhenAsked) {
    // Level 0 gives a container without redundancy; on the level 1 container of the test above the
    // same ENABLE is refused.
    ASSERT_EQ(line("CREATE 1 TESSEL 10000 0 0 16 0 17").value, 0);
    expectChanges({
        {"SETTESSEL 1 NONREDUNDANTWC ENABLE", "The Non-redundant Write caching for Tessel is already enabled\n"},
        {"SETTESSEL 1 NONREDUNDANTWC DISABLE", "The Non-redundant Write caching for Tessel is already disabled\n"},
    });
}

// Advancing the simulated time by 61 is enough for the build or one check to end. After `always`
// the check is still listed when that time has passed, so it must have begun again; after `once`
// nothing is left running.
TEST_F(SsdCacheDeviceTest, IsCheckedAgainAndAgainUntilThatIsStopped) {
    ASSERT_EQ(line("CREATE 1 TESSEL METHOD build MAX 1 0 16 0 17").value, 0);
    does({"time", "61"});
    ASSERT_EQ(line("TASK START 1 TESSEL coherencycheck always").value, 0);
    does({"time", "61"});
    EXPECT_EQ(shown("GETSTATUS 1", "Logical device"), "Tessel");
    EXPECT_EQ(line("TASK STOP 1 TESSEL").value, 0);
    EXPECT_EQ(line("TASK START 1 TESSEL coherencycheck once").value, 0);
    does({"time", "61"});
    EXPECT_EQ(shown("GETSTATUS 1", "Current operation"), "None");
}

TEST_F(SsdCacheDeviceTest, StaysUntilAllItHoldsIsWrittenBack) {
    ASSERT_EQ(line("CREATE 1 TESSEL 500 1 0 16 0 17").value, 0);
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE 100 1 0 8 0 9").value, 0);
    ASSERT_EQ(line("SETTESSEL 1 LOGICALDRIVE 0 WRITECACHE ENABLE").value, 0);
    does({"time", "61"}); // until both are built
    // The write leaves data in the cache that is not yet on the logical drive, which the Flush
    // operation in the status confirms.
    does({"write", "0"});
    EXPECT_EQ(shown("GETSTATUS 1", "Current operation"), "Flush");
    ASSERT_EQ(line("SETTESSEL 1 LOGICALDRIVE ALL WRITECACHE DISABLE").value, 0);
    // Turning write caching off does not discard what is still waiting to be written. The cache
    // device can be deleted only after the flush has had time to finish.
    expectRefusals({{"DELETE 1 TESSEL", 2, "Tessel status is dirty.Please wait for the flushing to complete.\n"}});
    does({"time", "61"});
    EXPECT_EQ(line("DELETE 1 TESSEL").value, 0);
}

class SsdPoolTest : public Settings {
protected:
    // The base class has set up the controller by the time this body runs, so the older pool is on
    // before any test starts. Without it ADDTOPOOL is not supported, as CachesLogicalDevicesOnSSDs
    // shows.
    SsdPoolTest() : Settings("empty") { does({"set", "olderpool", "on"}); }
};

TEST_F(SsdPoolTest, TakesAndReleasesDrives) {
    const Answer question = line("SETTESSEL 1 ADDTOPOOL 0 16", true);
    EXPECT_EQ(question.warningType, 1);
    EXPECT_NE(question.text.find("This will add the disks specified to the Tessel pool.\n"), std::string::npos);
    // CLEAR finds no pool, so the question before it added nothing.
    expectRefusals({{"SETTESSEL 1 CLEAR", 2, "\nThe requested operation needs a Tessel pool configured. \n"}});

    // Usable drives are taken even if others in the same line fail. Drives 16 and 17 join the
    // pool, 8 and 99 are reported, and the value is 1 because of those two.
    const Answer added = line("SETTESSEL 1 ADDTOPOOL 0 16 0,17 0 8 0 99");
    EXPECT_EQ(added.value, 1);
    EXPECT_EQ(added.text,
              "Disk 0,8 is not Tessel capable.\n\nDisk 0,99 does not exist\n\n"
              "Warning:Requested operation could not be performed on 2 disks.\n\nCommand failed.\n");
    // `0,18` and `0 18` are the same drive, so the two ways of writing it must be brought to one
    // form before duplicates are looked for.
    expectRefusals({
        {"SETTESSEL 1 ADDTOPOOL 0 16", 1, "Disk 0,16 is already a member of the Tessel pool.\n\n"},
        {"SETTESSEL 1 ADDTOPOOL 0,18 0 18", 3, "\nCannot use a drive multiple times\n"},
        {"SETTESSEL 1 REMOVEFROMPOOL 0 18", 1, "Disk 0,18 is not a member of the Tessel pool.\n\n"},
        {"SETTESSEL 1 NONREDUNDANTWC ENABLE", 2, "The controller does not support Tessel \n"},
    });
    // On its own, a drive outside the pool gives value 1, as the row for 18 shows; beside drive
    // 16, which really is removed, it does not spoil the result.
    EXPECT_EQ(line("SETTESSEL 1 REMOVEFROMPOOL 0 18 0 16").value, 0); // the first is as asked
    const Answer missing = line("SETTESSEL 1 REMOVEFROMPOOL 0 99 0 17");
    EXPECT_EQ(missing.value, 1);
    EXPECT_NE(missing.text.find("Disk 0,99 does not exist\n"), std::string::npos) << missing.text;
    // Adding a drive that is already a member would return 1, so the 0 here proves that 17 was
    // removed despite the missing drive 99 in the same line.
    EXPECT_EQ(line("SETTESSEL 1 ADDTOPOOL 0 17").value, 0);
    EXPECT_EQ(line("SETTESSEL 1 CLEAR").value, 0);
    does({"insert", "40", "ssd"}); // a new drive is prepared first
    // Drive 17 can be added again only because CLEAR emptied the pool. The count of 2 stands for
    // 17 and 40.
    EXPECT_EQ(line("SETTESSEL 1 ADDTOPOOL 0 17 0 40").value, 0);
    EXPECT_EQ(shown("GETCONFIG 1 AD", "SSDs assigned to Tessel pool"), "2");

    EXPECT_EQ(line("CREATE 1 LOGICALDRIVE TESSELREADCACHE ion 100 1 0 8 0 9").value, 0);
    EXPECT_EQ(shown("GETCONFIG 1 LD", "Tessel read cache status"), "On");
    // The reset must also release the drives of the pool, not just delete the logical drive that
    // uses the cache.
    EXPECT_EQ(line("SETCONFIG 1 DEFAULT").value, 0);
    EXPECT_EQ(shown("GETCONFIG 1 AD", "SSDs assigned to Tessel pool"), "0");
}

} // namespace
