// States, caches, names and priorities of drives and logical devices.
#include "tests/cli/Settings.h"

namespace {

using DeviceSettingsTest = Settings;

TEST_F(DeviceSettingsTest, ChangesTheStateOfDrives) {
    // Rows build on one another: drive 14 becomes a spare, turns ready again, fails and is ready
    // at the end. Each text is the answer to the same line given once more, when nothing is left
    // to change. In the fifth row logical device 1 is named twice, which is accepted.
    expectChanges({
        {"SETSTATE 1 DEVICE 0 14 HSP", "The physical device is already in the Hot Spare state.\n"},
        {"SETSTATE 1 DEVICE 0 14 RDY", "The physical device is already in the Ready state.\n"},
        {"SETSTATE 1 DEVICE 0 15 HSP LOGICALDRIVE 0", "The device is already a Dedicated Spare.\n"},
        {"SETSTATE 1 DEVICE 0,15 HSP LOGICALDRIVE 0 1", "The device is already a Dedicated Spare.\n"},
        {"SETSTATE 1 DEVICE 0 15 RDY LOGICALDRIVE 0 1 1", "Cannot change device state from Ready to Ready\n"},
        {"SETSTATE 1 DEVICE 0,14 DDD", "The physical device is already in the Failed state.\n"},
        {"SETSTATE 1 DEVICE 0 14 RDY", "The physical device is already in the Ready state.\n"},
    });
}

TEST_F(DeviceSettingsTest, RefusesStatesThatADriveCannotTake) {
    // Too small for either logical device, as the row with drive 20 needs. That row expects a line
    // for each logical device, not just for the first.
    does({"insert", "20", "ssd", "100000"});
    does({"kind", "20", "6"});
    // The number is the exit value: 2 where the state of the host forbids the change, 3 where the
    // words are wrong. The row for controller 9 lacks words as well, yet expects 6.
    expectRefusals({
        {"SETSTATE 1 DEVICE 0 8 RDY", 2, "Cannot change device state from Online to Ready\n\n"},
        {"SETSTATE 1 DEVICE 0 8 HSP", 2, "Cannot change device state from Online to Hot Spare\n\n"},
        {"SETSTATE 1 DEVICE 0 30 RDY", 2, "The device specified is not a hard drive.\n"},
        {"SETSTATE 1 DEVICE 0 77 RDY", 2, "The device specified does not exist.\n"},
        {"SETSTATE 1 DEVICE 0 13 RDY LOGICALDRIVE 1", 2, "The specified spare is NOT of type: DHS.\n"},
        {"SETSTATE 1 DEVICE 0 13 HSP LOGICALDRIVE 1", 2, "The device is already a Global Spare.\n"},
        {"SETSTATE 1 DEVICE 0 14 HSP LOGICALDRIVE 9", 2, "Logical device 9 does not exist.\n"},
        {"SETSTATE 1 DEVICE 0 14 HSP TESSEL", 2, " No Tessel 3.0 found\n"},
        {"SETSTATE 1 DEVICE 0 20 HSP LOGICALDRIVE 0 1", 2,
         "The candidate spare cannot protect logical device 0, candidate spare too small.\n"
         "The candidate spare cannot protect logical device 1, candidate spare too small.\n"},
        {"SETSTATE 1 DEVICE 0 14 HSP LOGICALDRIVE", 3, "Usage"}, // a spare for nothing
        {"SETSTATE 1 DEVICE 0 14 DDD LOGICALDRIVE 0", 3, "Usage"},
        {"SETSTATE 1 DEVICE 0 14 OPTIMAL", 3, "Usage"},
        {"SETSTATE 9 DEVICE", 6, ""},
    });
    // Comes after the table, since drive 14 would be refused there for its task instead of for the
    // reasons listed.
    does({"task", "3", "14"});
    EXPECT_EQ(line("SETSTATE 1 DEVICE 0 14 HSP").text,
              "Controllers found: 1\nThe physical device has a running task.\n\nCommand aborted.\n");
    // Drive 12 was there before, so it is reported as missing, while 77 in the table does not
    // exist.
    does({"pull", "12"});
    expectRefusals({{"SETSTATE 1 DEVICE 0 12 HSP", 2, "The device specified is missing.\n"}});
}

TEST_F(DeviceSettingsTest, MakesNoSpareWhereThereAreMoreThanTheLimitAlready) {
    does({"set", "connectormodes", "on"});                  // such controllers tell their limits
    EXPECT_EQ(line("SETSTATE 1 DEVICE 0 14 HSP").value, 0); // beside 13
    // Set only now, as drive 14 had to become a spare first. With 13 and 14 there are two spares
    // against a limit of one, so a check for exactly the limit would let drive 15 through.
    answers("500/2/4", "w15=0x00400001");                   // one spare in all
    expectRefusals(
        {{"SETSTATE 1 DEVICE 0 15 HSP", 2, "The maximum number of spares allowed for this controller\nhave already been configured.\n"}});
}

TEST_F(DeviceSettingsTest, LimitsThatAreNotToldRefuseNothing) {
    does({"own", "off"});
    answers("500/2/4", "w8=1"); // other controllers may keep anything in their place
    EXPECT_EQ(line("SETSTATE 1 DEVICE 0 14 HSP").value, 0);
    does({"set", "connectormodes", "on"});
    EXPECT_EQ(line("TASK START 1 DEVICE 0 15 INITIALIZE").value, 0);
}

TEST_F(DeviceSettingsTest, ForcesALogicalDeviceOnline) {
    // Logical device 0 lies on drives 8 and 9. With both gone, even the advanced option has
    // nothing to force.
    does({"pull", "8"});
    does({"pull", "9"});
    expectRefusals(
        {{"SETSTATE 1 LOGICALDRIVE 0 OPTIMAL", 2, "cannot find any disks that were part of this logical device.\n"},
         {"SETSTATE 1 LOGICALDRIVE 0 OPTIMAL ADVANCED nocheck", 1, "could not be forced online using the advanced force option.\n"}});
    // One of two members is back: enough for the advanced option further down, too little for the
    // plain one.
    does({"insert", "8"});
    // Logical device 1 has not failed, so forcing it is refused. The third row shows that the
    // option words count in the spelling ADVANCED nocheck.
    expectRefusals({
        {"SETSTATE 1 LOGICALDRIVE 0 OPTIMAL", 2, "cannot find all of the disks of this logical device present when it failed.\n"},
        {"SETSTATE 1 LOGICALDRIVE 1 OPTIMAL", 2, "an unsupported combination of force online flags 0x0.\n"},
        {"SETSTATE 1 LOGICALDRIVE 0 OPTIMAL advanced NOCHECK", 3, "Usage"},
        {"SETCACHE 1 LOGICALDRIVE 0 wt", 2, "logical device 0 is in failed state. Cache"},
        {"SETNAME 1 LOGICALDRIVE 0 x", 2, "Logical device is in failed state. Setname"},
        {"SETPOWER 1 ld 0 disable", 2, "Logical device is in failed state. Setpower"},
    });
    // With ask the command stops at its question, and the refused SETCACHE after it proves that
    // nothing has been forced yet.
    const Answer question = line("SETSTATE 1 LOGICALDRIVE 0 OPTIMAL ADVANCED nocheck", true);
    EXPECT_EQ(question.warningType, 1);
    EXPECT_TRUE(question.text.find("\nAttention: Using advanced options") != std::string::npos) << question.text;
    EXPECT_EQ(line("SETCACHE 1 LOGICALDRIVE 0 wt").value, 2); // still failed

    // Takes the first matching request, which belongs to the latest command because line() calls
    // forget() before it runs one. at(0) throws when no such request was sent.
    const auto sentCommand = [&] { return EnumLogicalDeviceFOCmd(sent(500, 224).at(0).fib.word(4)); };
    const Answer forced = line("SETSTATE 1 LOGICALDRIVE 0 OPTIMAL ADVANCED nocheck");
    EXPECT_EQ(forced.value, 0);
    EXPECT_EQ(sentCommand(), forceOnlineNoCheck);
    EXPECT_TRUE(forced.text.starts_with("The logical device has been forced online.\n")) << forced.text;
    // Drive 9 is still out, so the device comes back without its redundancy.
    EXPECT_EQ(stateOfLogical(0), "Degraded");

    for (const char* before : {"DELETE 1 LOGICALDRIVE 2", "CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17"})
        ASSERT_EQ(line(before).value, 0) << before;
    for (const char* member : {"10", "11", "16", "17"}) does({"fail", member}); // all members are still there
    const auto states = [&] { return stateOfLogical(1) + ", " + stateOfDrive(10) + "; " + stateOfDrive(16); };
    EXPECT_EQ(states(), "Failed, Failed; Failed");
    // All members can be found, so the plain option is enough and forceOnlineNormal is sent. The
    // failed cache on 16 and 17 must stay as it is until its own number is named.
    EXPECT_EQ(line("SETSTATE 1 LOGICALDRIVE 1 OPTIMAL").value, 0);
    EXPECT_EQ(sentCommand(), forceOnlineNormal);
    EXPECT_EQ(states(), "Optimal, Online; Failed");
    EXPECT_EQ(line("SETSTATE 1 LOGICALDRIVE 32 OPTIMAL").value, 0) << "the SSD cache";
    EXPECT_EQ(states(), "Optimal, Online; Online");
}

TEST_F(DeviceSettingsTest, ChangesCaches) {
    // The order matters: the rows for a single drive come after drivespecific, because under
    // another policy they are refused, as RefusesCacheModes shows. Each row also has to change
    // something, so wb, wbb and wt follow in turn.
    expectChanges({
        {"SETCACHE 1 LOGICALDRIVE 0 wb", "Write Cache mode is already set to wb.\n"},
        {"SETCACHE 1 LOGICALDRIVE 0 wbb", "Write Cache mode is already set to wbb.\n"},
        {"SETCACHE 1 LOGICALDRIVE 0 wt", "Write Cache mode is already set to wt.\n"},
        {"SETCACHE 1 LOGICALDRIVE 0 roff", "Read Cache mode is already set to roff.\n"},
        {"SETCACHE 1 LOGICALDRIVE 0 ron", "Read Cache mode is already set to ron.\n"},
        {"SETCACHE 1 DEVICEALL disable", "\nController Global Physical Devices Cache policy is already Disabled\n"},
        {"SETCACHE 1 DEVICEALL drivespecific", "\nController Global Physical Devices Cache policy is already Drive Specific\n"},
        {"SETCACHE 1 DEVICE 0 8 wb", "Write Cache mode is already set to wb.\n"},
        {"SETCACHE 1 DEVICE 0 8 wt", "Write Cache mode is already set to wt.\n"},
    });
    EXPECT_EQ(shown("GETCONFIG 1 PD", "Write Cache"), "Disabled (write-through)");
    EXPECT_EQ(line("SETCACHE 1 DEVICE SAS wb SATA wb").value, 0);
    EXPECT_EQ(shown("GETCONFIG 1 PD", "Write Cache"), "Enabled (write-back)");
    EXPECT_EQ(line("SETCACHE 1 DEVICEALL drivespecific").value, 0); // the line before ended this policy
    expectRefusals({
        {"SETCACHE 1 DEVICE SAS wb SATA wb", 2,
         "Write Cache mode is already set to wb for SATA devices.\nThe selected parameter will be ignored.\n"
         "No new supported cache settings have been specified.\n"},
    });
    EXPECT_EQ(line("SETCACHE 1 LOGICALDRIVE 0 clearcache").value, 0);
}

TEST_F(DeviceSettingsTest, RefusesCacheModes) {
    // Drive 8 is refused here although the same line works in ChangesCaches: this host has not
    // been switched to drivespecific.
    expectRefusals({
        {"SETCACHE 1 LOGICALDRIVE 0 on", 3, "Invalid cache option specified\nInvalid arguments.\n"},
        {"SETCACHE 1 LOGICALDRIVE 0 wb x", 3, "Controllers found: 1\nInvalid arguments.\n"},
        {"SETCACHE 1 DEVICE SAS", 3, "Invalid cache option specified\n"},
        {"SETCACHE 1 DEVICE 0,8 wb", 3, "Usage"},
        {"SETCACHE 1 LOGICALDRIVE 9 wb", 2, "Logical device 9 does not exist.\n"},
        {"SETCACHE 1 DEVICE 0 8 wt", 2, "Please modify the controller Global Physical Devices Cache policy to Drivespecific"},
        {"SETCACHE 1 DEVICE 0 30 wt", 2, "The device specified is not a hard drive.\n"},
    });
    const Answer question = line("SETCACHE 1 LOGICALDRIVE 0 wb", true);
    EXPECT_EQ(question.warningType, 1);
    EXPECT_TRUE(question.text.find("WARNING: Power failure without battery/YRN support") != std::string::npos);
    EXPECT_EQ(line("SETCACHE 1 LOGICALDRIVE 0 wb").value, 0); // nothing had changed
}

TEST_F(DeviceSettingsTest, RenamesLogicalDevices) {
    EXPECT_EQ(line("SETNAME 1 LOGICALDRIVE 1 0123456789abcdef").value, 0);
    // Differs from the current name by case alone and is accepted, as a device can clash with
    // others but not with itself.
    EXPECT_EQ(line("SETNAME 1 LOGICALDRIVE 1 0123456789ABCDEF").value, 0); // its own name
    // Logical device 1 was last named in capitals, so the first row shows that the comparison
    // ignores case. 16 characters fit; the second row has 17.
    expectRefusals({
        {"SETNAME 1 LOGICALDRIVE 0 0123456789abcdef", 3, "\nThere exists another logical device with that name.\nInvalid arguments.\n"},
        {"SETNAME 1 LOGICALDRIVE 0 0123456789abcdefg", 3, "\nLogical device name must be no more than 16 characters\n"},
        {"SETNAME 1 LOGICALDRIVE 0 x y", 3, "Usage"},
        {"SETNAME 1 LOGICALDRIVE 9 x", 2, "Logical device does not exist.\n"},
    });
    // Goes past line(), which splits at white space: a name of blanks or with a tab would never
    // arrive as one word.
    const auto rename = [](const char* name) { return executeCommand({"SETNAME", "1", "LOGICALDRIVE", "0", name}, false).text; };
    EXPECT_NE(rename("   ").find("\nLogical device name cannot be blank.\n"), std::string::npos);
    EXPECT_NE(rename("a\tb").find("\nOne or more characters in the logical device name is invalid.\n"), std::string::npos);
    // Comes last, because a running task blocks renaming and would hide the reasons tested above.
    does({"task", "105", "0"});
    EXPECT_NE(rename("x").find("There is a task running on the logical device."), std::string::npos);
}

TEST_F(DeviceSettingsTest, ChangesPriorities) {
    expectChanges({
        {"SETPRIORITY 1 low", "The controller global priority is already set to Low.\n"},
        {"SETPRIORITY 1 MEDIUM current", "The controller global priority is already set to Medium.\n"},
    });
    expectRefusals({
        {"SETPRIORITY 1 7 LOW", 2, "Task 7 is not a valid logical device task ID.\n"},
        {"SETPRIORITY 1 HIGH now", 3, "Usage"},
        {"SETPRIORITY 1 7", 3, "Usage"},
    });
    does({"task", "105", "0"});
    // The simulator hands out the id, so the test reads it from there. The refusal above relies on
    // 7 belonging to no task.
    const std::string task = std::to_string(uvosim::controller().job[0].id);
    const std::string low = "SETPRIORITY 1 " + task + " LOW";
    expectChanges({{low.c_str(), "is already running at Low priority.\n"}});
}

} // namespace
