// ROMUPDATE, IMAGEUPDATE and their like: which image goes where, and what is refused before anything is written.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "tests/api/FirmwareImage.h"
#include "tests/cli/Settings.h"

using testing::HasSubstr;

namespace {

using FirmwareCommands = Settings;

// The path in a ROMUPDATE line is only the front of a file name: the two digits of the controller
// and ".ufi" are added, so "/tmp/fw" for controller 1 means fw01.ufi. The file written here is
// FW01.ufi and must still be found, so the case of the letters may differ.
TEST_F(FirmwareCommands, RomUpdateFindsAndWritesTheImage) {
    const Firmware firmware{.images = {{1, bytes(225, 3)}, {2, bytes(300, 50)}}};
    write("/tmp/FW01.ufi", firmware.assembled());
    // A named pipe has the right name but is no regular file. It has to be reported as missing,
    // because opening a pipe for reading would wait until somebody writes to it.
    ASSERT_EQ(mkfifo((folder + "/tmp/pipe01.ufi").c_str(), 0600), 0);
    // Each row holds a line, the value it returns and a part of its text. The number 24999 is one
    // below the 25000 that the log further down gives as the old version, so it counts as
    // downlevel.
    expectRefusals({
        {"ROMUPDATE 1 /tmp/pipe", 2, "/tmp/pipe01.ufi does not exist.\n"},
        {"ROMUPDATE 1 /tmp/none", 2, "/tmp/none01.ufi does not exist.\n"},
        {"ROMUPDATE 2 /tmp/fw", 6, "Invalid controller number.\n"},
        {"ROMUPDATE 1 /tmp/fw newversion", 3, "Invalid arguments.\n"},
        {"ROMUPDATE 1 /tmp/fw /skip", 3, "Invalid arguments.\n"},
        {"ROMUPDATE 1 /tmp/fw newversion 24999", 2, "Cannot flash controller 1 with downlevel firmware.  Use 'force' to override.\n"},
    });
    expectRefusals({{"ROMUPDATE 1 /tmp/fw", 0, "\nAre you sure you want to continue?\n"}}, true);
    // The first link has a target relative to its own directory, the second an absolute one. The
    // absolute target exists only below the test's folder, so it must be looked up there and not
    // in the host's own /tmp.
    std::filesystem::create_symlink("FW01.ufi", folder + "/tmp/latest01.ufi");
    std::filesystem::create_symlink("/tmp/latest01.ufi", folder + "/tmp/lk01.ufi");
    // Three ways to the same image: the front of the name for all controllers, a chain of two
    // links, and the complete file name. In the last one "force" lets the downlevel number 24999
    // pass that was refused above.
    for (const char* words : {"ROMUPDATE all /tmp/fw", "ROMUPDATE 1 /tmp/lk", "ROMUPDATE 1 /tmp/FW01.ufi newversion 24999 force /SKip"}) {
        const Answer answer = line(words);
        EXPECT_EQ(answer.value, 0) << words;
        EXPECT_THAT(answer.text,
                    HasSubstr("Updating controller 1 firmware...Succeeded\nA new software image has been applied to controller 1.\n"));
    }
    EXPECT_THAT(read("/var/log/ZentEvt.log"),
                HasSubstr("Update: BIOS, Old version: 7.2-0 (25000), New version: 7.2-0 (25001), Status: success"));

    // This name differs from FW01.ufi above only in case, and both files now lie in the folder.
    // The images are the same and only the subdevice is another, so the failure also shows that
    // the exact spelling is preferred.
    write("/tmp/fw01.ufi", Firmware{.images = firmware.images, .subDevice = 77}.assembled());
    const Answer unfit = line("ROMUPDATE all /tmp/fw");
    EXPECT_EQ(unfit.value, 16) << unfit.text;
    EXPECT_THAT(unfit.text, HasSubstr("firmware...Failed\n"));
}

TEST_F(FirmwareCommands, ControllerPartsAreUpdatedAfterAQuestion) {
    EXPECT_EQ(line("RESET 1").value, 0);
    // With true as the second argument the rows expect the question and the value 0, not an error.
    expectRefusals({{"SEEPROM 1 UPDATE", 0, "WARNING: SEEPROM on the controller will be updated !\nDo you wish to continue?\n"},
                    {"CPLD 1 FORCERELOAD", 0, "WARNING: CPLD firmware will be reloaded."}},
                   true);
    // The word UPDATE belongs to SEEPROM alone; CPLD knows FLASHUPDATE and FORCERELOAD.
    expectRefusals({{"SEEPROM 1 UPDATE now", 3, "Invalid arguments."}, {"CPLD 1 UPDATE", 3, "Invalid arguments."}});
    for (const char* words : {"SEEPROM 1 UPDATE", "CPLD 1 FLASHUPDATE"}) {
        EXPECT_EQ(line(words).value, 0) << words;
        EXPECT_FALSE(log().empty());
    }
    EXPECT_NE(line("CPLD 1 FLASHUPDATE", true).text.find("from version 13 to version 13"), std::string::npos);
}

TEST_F(FirmwareCommands, ADriveIsKeptQuietWhileItIsUpdated) {
    write("/tmp/drive.bin", bytes(4096, 1));
    // The size 262145 is one above the limit of 262144. RESCAN and noquiesce may not stand in one
    // line. Device 77 does not exist, whereas device 30 does but takes no such image, hence the
    // different values 2 and 1.
    expectRefusals({
        {"IMAGEUPDATE 1 DEVICE 0 8 0 /tmp/drive.bin", 3, "Invalid arguments."},
        {"IMAGEUPDATE 1 DEVICE 0 8 1024 /tmp/drive.bin RESCAN noquiesce", 3, "Invalid arguments."},
        {"IMAGEUPDATE 1 DEVICE 0 77 1024 /tmp/drive.bin", 2, "The device specified does not exist.\n"},
        {"IMAGEUPDATE 1 DEVICE 0 30 1024 /tmp/drive.bin", 1, "\nCommand failed.\n"},
        {"IMAGEUPDATE 1 DEVICE 0 8 262145 /tmp/drive.bin", 2, "is greater than the max supported value of 262144 bytes.\n"},
        {"IMAGEUPDATE 1 DEVICE 0 8 1024 /tmp/none.bin", 1, "\nCommand failed.\n"},
    });
    constexpr std::uint32_t driveOperation = 251;
    // A quiet update sends the drive operation twice, once before and once after the image;
    // noquiesce sends none. The second pass expects 0 after a first with 2, so the count covers
    // the last line only.
    for (const bool quiet : {true, false}) {
        const Answer answer = line(std::string("IMAGEUPDATE 1 DEVICE 0 8 1024 /tmp/drive.bin 7") + (quiet ? " RESCAN" : " noquiesce"));
        EXPECT_EQ(answer.value, 0) << answer.text;
        EXPECT_THAT(answer.text, HasSubstr("Succeeded\n"));
        EXPECT_EQ(sent(500, driveOperation).size(), quiet ? 2u : 0u);
    }
    // The first of the two operations passes because of skip=1, and times=1 spoils just the next
    // one, which ends the quiet. The line must succeed nevertheless and leave the drive answering.
    does({"override", "500/2/251", "skip=1", "times=1", "errno=EBUSY"}); // when it is to answer others again
    EXPECT_EQ(line("IMAGEUPDATE 1 DEVICE 0 8 1024 /tmp/drive.bin").value, 0);
    EXPECT_FALSE(uvosim::controller().drive[0].quiesced);
    does({"fail", "8"}); // it takes no firmware any more
    EXPECT_EQ(line("IMAGEUPDATE 1 DEVICE 0 8 1024 /tmp/drive.bin").value, 2);
    // The update fails with 2, yet both operations are sent. Without the second one a failed
    // update would leave the drive quiet for good.
    EXPECT_EQ(sent(500, driveOperation).size(), 2u);
    EXPECT_FALSE(uvosim::controller().drive[0].quiesced);
}

TEST_F(FirmwareCommands, ExpandersTakeThreeKindsOfImages) {
    write("/tmp/expander.bin", bytes(4096, 1));
    expectRefusals({
        {"EXPANDERUPGRADE 1 ENCLOSURE 0 30 0 expander /tmp/expander.bin", 3, "Invalid arguments."},
        {"EXPANDERUPGRADE 1 ENCLOSURE 0 30 cpld /tmp/expander.bin 3", 3, "Invalid expander upgrade mode (3) specified in the command.\n"},
        {"EXPANDERUPGRADE 1 ENCLOSURE 0 8 expander /tmp/expander.bin", 2, "The device specified is not an enclosure device.\n\n"},
        {"EXPANDERUPGRADE 1 ENCLOSURE 0 30 mfg /tmp/none.bin", 2, "image file failed\n"},
    });
    // The words go between the device and the file name. The file has 4096 bytes in each row, and
    // 1000 is accepted in front of cpld where 4096 is not: the limit is on the number, not on the
    // size of the file.
    const struct {
        const char* words;
        int value;
        const char* text;
    } rows[] = {{"mfg", 0, "\nCommand completed successfully.\n"},
                {"expander", 0, "\nCommand completed successfully.\n"},
                {"cpld", 0, "\nCommand completed successfully.\n"},
                {"1000 cpld", 0, "\nCommand completed successfully.\n"},
                {"4096 cpld", 1, "\nExpander CPLD image upgrade failed\n"}}; // more than a page holds
    for (const auto& row : rows) {
        const Answer answer = line(std::string("EXPANDERUPGRADE 1 ENCLOSURE 0 30 ") + row.words + " /tmp/expander.bin");
        EXPECT_EQ(answer.value, row.value) << row.words;
        EXPECT_THAT(answer.text, HasSubstr(row.text));
    }
    // Six matching requests pass and the seventh gets a changed answer, so the upgrade is far
    // advanced when its status page cannot be found.
    does({"override", "500/12/0x642002", "skip=6", "times=1", "w0=20"}); // the last of its pages
    expectRefusals({{"EXPANDERUPGRADE 1 ENCLOSURE 0 30 expander /tmp/expander.bin", 2,
                     "\nCould not find download microcode status page for the SES enclosure\n"}});
}

} // namespace
