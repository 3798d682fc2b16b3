// Tasks on drives, and the small commands that prepare, find, or protect them.
#include "tests/cli/Settings.h"

namespace {

using DriveCommands = Settings;

// Goes through the drive table of the simulated controller and takes the first entry that is
// here() and has this target number. A target without such an entry gives 0xFF rather than the
// kind of some other drive.
std::uint8_t kindOf(std::uint32_t target) {
    for (const uvosim::PhyDev& drive : uvosim::controller().drive)
        if (drive.here() && drive.info.target == target) return drive.kind;
    return 0xFF;
}

TEST_F(DriveCommands, TasksRunOnADrive) {
    // Value 3 marks a line whose form is wrong, value 2 one that is understood as far as the drive
    // or the name of the task and refused there. One more word may follow secureerase, which is
    // why "secret" gets as far as the 2 of the last row, while the same word after clear, or a
    // second one after secureerase, ends in 3.
    expectRefusals({
        {"TASK START 1 DEVICE 0,14 verify", 3, "Usage"},
        {"TASK START 1 DEVICE 0 14 secureerase secret more", 3, "Usage"},
        {"TASK START 1 DEVICE 0 14 clear secret", 3, "Usage"},
        {"TASK STOP 1 DEVICE ALL", 3, "Usage"},
        {"TASK START 1 DEVICE ALL verify", 3, "The ALL parameter is only valid for an INITIALIZE and UNINITIALIZE task.\n"},
        {"TASK START 2 DEVICE 0 14 verify", 2, "The device specified does not exist.\n"},
        {"TASK START 1 DEVICE 0 77 verify", 2, "The device specified does not exist.\n"},
        {"TASK START 1 DEVICE 0 30 verify", 2, "Device is not a hard drive.  Aborting.\n"},
        {"TASK START 1 DEVICE 0 14 polish", 2, "'polish' is an invalid task option.\n"},
        {"TASK STOP 1 DEVICE 0 14", 2, "There exists no task to stop on this device."},
        {"TASK START 1 DEVICE 0 8 initialize", 2, "Initialize task can only be performed on a READY or RAW device.\n"},
        {"TASK START 1 DEVICE 0 14 secureerase secret", 2, "The requested feature is not supported on this device.\n"}, // a SAS disk
    });
    // Both lines are legal, so the value is 0 and the expected text belongs to a question. Drive 8
    // is part of logical device 0, whose loss has to be named; drive 14 is free, and the warning
    // looked for is the one about a reboot.
    expectRefusals(
        {{"TASK START 1 DEVICE 0 8 secureerase", 0, "Data of logical device 0 (\"BOOT\") on the device will be lost.\nWARNING: The drive"},
         {"TASK START 1 DEVICE 0 14 secureerase", 0, "Rebooting the machine would stop the Secure erase task.\n"}},
        true);
    for (const char* task : {"verify", "verify_fix", "clear", "secureerase"}) {
        const std::string start = std::string("TASK START 1 DEVICE 0 14 ") + task;
        // The same line runs twice, here and in the next check: the first run starts the task, the
        // second has to meet it still running. The stop afterwards frees drive 14 for the next
        // task in the list, whose start would otherwise be refused too.
        EXPECT_EQ(line(start).value, 0) << task;
        EXPECT_NE(line(start).text.find("is already running on this device.  Aborting \n"), std::string::npos) << task;
        EXPECT_EQ(line("TASK STOP 1 DEVICE 0 14").value, 0) << task;
    }
    EXPECT_EQ(line("SETSTATE 1 DEVICE 0 14 HSP LOGICALDRIVE 0").value, 0);
    // The order matters: the old drive 8 fails and leaves before another takes its place, so
    // target 8 is then a drive that holds no data of logical device 0.
    does({"fail", "8"});
    does({"pull", "8"});
    does({"insert", "8", "sas"});
    for (const char* unused : {"14", "8"}) { // a spare, and a new drive in the place of a member
        const Answer question = line("TASK START 1 DEVICE 0 " + std::string(unused) + " clear", true);
        EXPECT_EQ(question.text.find("will be lost"), std::string::npos) << question.text;
    }
}

TEST_F(DriveCommands, AWipedDriveLeavesItsLogicalDeviceAndIsFreeAgain) {
    const struct {
        int target, logical;
        const char* task;
    } cases[] = {{8, 0, "clear"}, {10, 1, "secureerase"}, {16, 2, "initialize force"}};
    // Each case takes a member from a different logical device, so one wipe cannot spoil the next:
    // 8 from 0, 10 from 1 and 16 from 2.
    for (const auto& one : cases) {
        SCOPED_TRACE(one.task);
        const std::string drive = "0 " + std::to_string(one.target);
        ASSERT_EQ(line("TASK START 1 DEVICE " + drive + " " + one.task).value, 0);
        // The wipe needs simulated time to end. The states below, and the new volume, count on it
        // being over.
        does({"time", "61"});
        EXPECT_EQ(stateOfDrive(one.target) + ", " + stateOfLogical(one.logical), "Ready, Degraded");
        // A state of Ready could be mere show. A volume that takes the whole drive succeeds only
        // if no segment of the old logical device still holds it.
        EXPECT_EQ(line("CREATE 1 LOGICALDRIVE MAX volume " + drive).value, 0);
    }
    for (const char* step : {"SETSTATE 1 DEVICE 0 9 DDD", "SETSTATE 1 DEVICE 0 9 RDY", "TASK START 1 DEVICE 0 9 initialize force",
                             "SETSTATE 1 DEVICE 0 9 HSP"}) // it looks ready while the controller still counts it as a member
        EXPECT_EQ(line(step).value, 0) << step;
}

TEST_F(DriveCommands, APasswordErasesAndStaysSecret) {
    // The same command is refused with 2 on drive 15 and accepted on drive 16, so the rest of the
    // test stays with 16. The password set there is the one that the secure erase further down has
    // to give.
    ASSERT_EQ(line("ATAPASSWORD 1 SET Se-cret 0 15").value, 2);
    const Answer set = line("ATAPASSWORD 1 set Se-cret 0 16");
    EXPECT_EQ(set.value, 0) << set.text;
    expectRefusals({{"ATAPASSWORD 1 SET Se-cret 0", 3, "Usage"},
                    {"ATAPASSWORD 1 CHANGE Se-cret 0 16", 3, "Usage"},
                    {"ATAPASSWORD 1 SET Se-cret 0 16 17", 3, "Usage"},
                    {"ATAPASSWORD 1 SET Se-cret 0 30", 2, "The requested feature is not supported on this device.\n"},
                    {"ATAPASSWORD 1 SET Se-cret 0 77", 2, "The device specified does not exist.\n"}});
    // A wrong password gives 1, a failure of the command, and not the 2 of a refusal. It also
    // leaves the log entry that is examined below.
    EXPECT_EQ(line("ATAPASSWORD 1 CLEAR No-way 0 16").value, 1);
    EXPECT_EQ(line("TASK START 1 DEVICE 0 16 secureerase Se-cret").value, 0);
    // The first search proves that the command was logged at all; without it, the absence of the
    // wrong password would prove nothing.
    EXPECT_NE(read("/var/log/ZentErr.log").find("ATAPASSWORD"), std::string::npos);
    EXPECT_EQ(read("/var/log/ZentErr.log").find("No-way"), std::string::npos);
}

TEST_F(DriveCommands, AreGivenBackAndPrepared) {
    expectRefusals({{"UNINIT 1", 3, "Usage"},
                    {"UNINIT 1 ALL x", 3, "Usage"},
                    {"UNINIT 1 0 14 0", 3, "Usage"},
                    {"UNINIT 1 0 14 0 77", 2, "The device specified does not exist.\n"},
                    {"UNINIT 1 ALL", 2, "Uninitialize task can only be performed on a READY or RAW device.\n"}});
    // Both ways to write a drive, "0,14" and "0 15", may stand in one list.
    EXPECT_EQ(line("UNINIT 1 0,14 0 15").value, 0);
    EXPECT_EQ(kindOf(14), uvosim::PhyDev::raw);
    EXPECT_EQ(kindOf(15), uvosim::PhyDev::raw);
    EXPECT_EQ(line("TASK START 1 DEVICE 0 14 initialize").text, "Initializing Channel 0, Device 14.\n\nCommand completed successfully.\n");
    EXPECT_EQ(kindOf(14), uvosim::PhyDev::initialised);

    // Nothing happens to any drive before the question about those that are in use.
    expectRefusals({{"TASK START 1 DEVICE ALL initialize", 0, "One or more device(s) are not in READY or RAW state.\n"},
                    {"TASK START 1 DEVICE ALL initialize force", 0, "WARNING: One or more device(s) are in use."}},
                   true);
    // Drive 14 was initialised above and drive 15 is still raw, yet both are counted: ALL takes
    // whatever is free, whether or not it has metadata. The members in use are passed over without
    // an error.
    EXPECT_EQ(line("TASK START 1 DEVICE ALL initialize").text,
              "Initializing Channel 0, Device 14.\nInitializing Channel 0, Device 15.\n2 device(s) initialized.\n"
              "\nCommand completed successfully.\n");
    EXPECT_EQ(kindOf(15), uvosim::PhyDev::initialised);
    // Drive 13 is not in the output above, so its kind must have stayed as it was.
    EXPECT_EQ(kindOf(13), uvosim::PhyDev::initialised);

    // A raw drive, which the host may use, gets no metadata on the way.
    ASSERT_EQ(line("SETCONTROLLERMODE 1 0").value, 0);
    ASSERT_EQ(line("UNINIT 1 0 14").value, 0);
    // The task is made to fail on the way, and the kind read afterwards tells how far it came: had
    // the drive been initialised first, it would now be left so instead of raw.
    does({"override", "500/2/251", "times=9", "errno=5"});
    EXPECT_EQ(line("TASK START 1 DEVICE 0 14 uninitialize force").value, 1);
    EXPECT_EQ(kindOf(14), uvosim::PhyDev::raw);

    ASSERT_EQ(line("SETCONFIG 1 DEFAULT").value, 0); // all others are ready now
    // What remains to ask about is raw drive 14. So even without force the question is the one
    // about devices in use, not the one about devices that are neither READY nor RAW.
    expectRefusals({{"TASK START 1 DEVICE ALL initialize", 0, "WARNING: One or more device(s) are in use."}}, true);
}

TEST_F(DriveCommands, ADriveWithATaskIsNotAmongAll) {
    // Drive 15 would otherwise be free and thus among ALL. The search below includes the full stop
    // because each initialised drive is reported as "Device 15." or the like.
    does({"task", "2", "15", "100000"});
    for (const char* all : {"TASK START 1 DEVICE ALL initialize", "TASK START 1 DEVICE ALL initialize force"}) {
        const Answer answer = line(all);
        EXPECT_EQ(answer.value, 0) << answer.text;
        EXPECT_EQ(answer.text.find("Device 15."), std::string::npos) << answer.text;
    }
}

TEST_F(DriveCommands, Blink) {
    // Lists the targets in the order of the controller's drive table, which the expected lists
    // must follow.
    const auto blinking = [] {
        std::vector<std::uint32_t> targets;
        for (const uvosim::PhyDev& drive : uvosim::controller().drive)
            if (drive.blinks) targets.push_back(drive.info.target);
        return targets;
    };
    using Targets = std::vector<std::uint32_t>;
    EXPECT_EQ(line("IDENTIFY 1 DEVICE 0,14 START").value, 0);
    EXPECT_EQ(blinking(), Targets{14});
    // Drive 15 was not blinking; stopping it as well is no error.
    EXPECT_EQ(line("IDENTIFY 1 DEVICE 0 14 0 15 STOP").value, 0);
    EXPECT_EQ(blinking(), Targets{});

    // Without START or STOP the command blinks until a key is pressed, and noprompt does not
    // suppress that pause. The first call leaves 10, 11 and 12 blinking and reports warning type
    // 2; the second, which does not ask, ends with none blinking.
    const Answer pause = line("IDENTIFY 1 LOGICALDRIVE 1 noprompt", true);
    EXPECT_EQ(pause.warningType, 2);
    EXPECT_NE(pause.text.find("Press any key to stop the blinking.\n"), std::string::npos);
    EXPECT_EQ(blinking(), (Targets{10, 11, 12}));
    EXPECT_EQ(line("IDENTIFY 1 LOGICALDRIVE 1").value, 0);
    EXPECT_EQ(blinking(), Targets{});

    EXPECT_EQ(line("IDENTIFY 1 ALL START").value, 0);
    EXPECT_EQ(blinking().size(), 12u);
    EXPECT_EQ(line("IDENTIFY 1 ALL STOP").value, 0);
    does({"pull", "12"}); // finding the others is what the command is for
    EXPECT_EQ(line("IDENTIFY 1 LOGICALDRIVE 1 START").value, 0);
    EXPECT_EQ(blinking(), (Targets{10, 11}));
    // START or STOP has to come after the drives. STOP with no drive at all is accepted and
    // succeeds.
    expectRefusals({{"IDENTIFY 1 DEVICE 0,14 0,15", 3, "Usage"},
                    {"IDENTIFY 1 DEVICE 0 14 PAUSE", 3, "Usage"},
                    {"IDENTIFY 1 DEVICE STOP 0 14", 3, "Usage"},
                    {"IDENTIFY 1 DEVICE STOP", 0, "Command completed successfully.\n"},
                    {"IDENTIFY 1 DEVICE 0 14 0 77 STOP", 2, "The device specified does not exist.\n"},
                    {"IDENTIFY 1 LOGICALDRIVE 9", 2, "Logical device 9 does not exist.\n"},
                    {"IDENTIFY 1 TESSEL", 2, "Tessel volume not found\n"}});
}

TEST_F(DriveCommands, AreSearchedFor) {
    // The word counts in lower case only: STATUS is a usage error, status is answered.
    expectRefusals(
        {{"RESCAN 1 STATUS", 3, "Usage"}, {"RESCAN 1 force now", 3, "Usage"}, {"RESCAN 1 status", 0, "Rescan is not in progress.\n"}});
    EXPECT_EQ(line("RESCAN 1 force").value, 0);
    // The value alone would not show that anything was done, so the requests sent to the
    // controller are looked at too.
    EXPECT_FALSE(sent(500, 65).empty());
}

} // namespace
