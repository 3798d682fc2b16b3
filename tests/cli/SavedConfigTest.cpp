// SAVECONFIG, PLAYCONFIG, BACKUP and RESTORE with their files and logs.
#include <gmock/gmock.h>

#include <map>
#include <regex>
#include <utility>

#include "RaidLib/QorLib.h"
#include "tests/cli/Settings.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// Unlike the ending of most other commands it says whether a reboot is needed, and no line break
// follows it, so it can be compared with the very end of the text.
constexpr const char* saved = "\nCommand completed successfully. No reboot required.";

class SavedConfig : public Settings {
protected:
    using Settings::Settings;

    // Checks its own success, because a test that goes on with devices left over could take them
    // for restored ones.
    void deleteEverything() { EXPECT_EQ(line("DELETE 1 LOGICALDRIVE ALL noprompt").value, 0); }
    // Counts in the state of the simulated controller, not in a report, so that the result does
    // not depend on the commands under test.
    std::size_t logicalDrives() const {
        return std::ranges::count_if(uvosim::controller().ld, [](const auto& drive) { return drive.use == uvosim::LogDev::used; });
    }
};

TEST_F(SavedConfig, ComesBackAfterEverythingWasDeleted) {
    const std::size_t before = logicalDrives();
    // The first name has no folder and lands in /var/log with a remark about the default. The
    // second has one and is used as it is.
    const Answer answer = line("SAVECONFIG cfg.xml /var/log/mine/cfg.log");
    EXPECT_EQ(answer.value, 0);
    EXPECT_EQ(answer.text,
              "Controllers found: 1\n\nInput XML file path is not specified, Using the default.\n"
              "\nThe Input XML Configuration file is  : /var/log/cfg.xml\n\nThe log file is  : /var/log/mine/cfg.log\n" +
                  std::string(saved));
    EXPECT_THAT(read("/var/log/mine/cfg.log"), EndsWith("     Configuration XML has been created. Return Code : 0\n"));
    const std::string document = read("/var/log/cfg.xml");
    // Date, time zone and time change from run to run, so only their form is checked. The time has
    // 12 characters, as in 12:34:56.789.
    EXPECT_TRUE(std::regex_search(document, std::regex("^<\\?xml version=\"1.0\" encoding=\"UTF-8\" \\?>\n<!-- \\w{3} \\d\\d\\w{3}\\d{4} "
                                                       "\\(tz=-?\\d+\\) -->\n<!-- [\\d:.]{12}  qorconf: -->\n<!--    =====")));
    EXPECT_THAT(document, EndsWith("</Controller>\n</System>\n"));

    deleteEverything();
    // An ASSERT, since with devices left over the comparison with before would prove nothing.
    ASSERT_EQ(logicalDrives(), 0u);
    does({"set", "late", "on"});
    const Answer played = line("PLAYCONFIG /var/log/cfg.xml play.log slotid");
    does({"set", "late", "off"});
    EXPECT_EQ(played.value, 0);
    EXPECT_THAT(played.text, EndsWith(saved));
    EXPECT_EQ(logicalDrives(), before);
    EXPECT_THAT(read("/var/log/play.log"),
                EndsWith("   New configuration has been successfully applied based on input XML. No Reboot required. Return Code : 0\n"));

    deleteEverything();
    // Changes one setting in the saved document that takes effect only after a restart. The
    // configuration is applied as before, but the value is now 2 and the text asks for a reboot.
    write("/var/log/ncq.xml", std::regex_replace(document, std::regex("sataNCQEnabled=\"true\""), "sataNCQEnabled=\"false\""));
    const Answer reboot = line("PLAYCONFIG /var/log/ncq.xml");
    EXPECT_EQ(reboot.value, 2);
    EXPECT_THAT(reboot.text, EndsWith("\nCommand completed successfully. Reboot required."));
}

class SavedLevels : public SavedConfig {
protected:
    // Starts with all logical devices deleted, so that the drives of the large preset are there
    // for the test's own ones.
    SavedLevels() : SavedConfig("large") { deleteEverything(); }

    // Channel and number of the drives with these blocks, one from each enclosure in turn.
    std::vector<std::string> drivesOf(std::uint32_t blockSize) const {
        // The map sorts by slot first and by enclosure second. That puts the same slot of the
        // different enclosures side by side, so drives taken one after the other come from
        // different enclosures.
        std::map<std::pair<int, int>, std::string> found;
        // Only initialised drives with the wanted block size are taken. Each entry begins with a
        // space, so that it can be appended to a command as it is.
        for (const auto& drive : uvosim::controller().drive)
            if (drive.kind == uvosim::PhyDev::initialised && drive.info.blockSize == blockSize)
                found[{drive.info.slot, drive.info.enclosure}] = " 0 " + std::to_string(drive.info.target);
        std::vector<std::string> drives;
        for (const auto& [place, drive] : found) drives.push_back(drive);
        return drives;
    }
    std::string shownConfiguration() {
        does({"time", "9000000"}); // all is built
        // The identifiers are cut out because a logical device that is created anew gets another
        // one. The dot does not match a line break, so the lines that follow stay.
        return std::regex_replace(line("GETCONFIG 1").text, std::regex("Unique Identifier.*"), "");
    }
};

TEST_F(SavedLevels, ComeBackWithAllThatCreateOffers) {
    // Each row gives the words of a CREATE and how many drives to append. The order matters: the
    // row with rvolume takes no drives but names the devices 0 and 1, which have to exist by then.
    // With legs the number is a multiple, such as 3 legs of 3 drives for the 9 of the first RAID
    // 50.
    constexpr struct {
        const char* request;
        std::size_t drives;
    } rows[] = {
        {"1001 1", 2},
        {"1001 1", 2},
        {"name both rvolume 0 1", 0},
        {"name R&D stripesize 16 1001 0", 3},
        {"rcache roff wcache wt 1001 1", 2},
        {"wcache wbb stripesize 1024 1001 1E", 3},
        {"tesselreadcache ioff 1001 10", 8},
        {"tesselwritecache ion tesselwritepolicy instwb stripesize 64 1001 5", 4},
        {"tesselwritecache ion tesselwritepolicy wbwithwt 1001 5EE", 4},
        {"legs 3 1001 50", 9},
        {"20 6", 5},
        {"legs 3 1001 60", 12},
        {"legs 4 1001 60", 16},
        {"1001 volume", 1},
        {"max 60", 8},
        {"max 5", 4},
        {"max volume", 1},
    };
    // The whole round runs once for each block size, and it starts and ends with no logical
    // devices.
    for (const std::uint32_t blockSize : {smallBlock, largeBlock}) {
        SCOPED_TRACE(blockSize);
        std::vector<std::string> drives = drivesOf(blockSize);
        // The last two drives are set aside as spares. They have to be read before the resize
        // below, which takes them out of the list so that no row uses them as members.
        const std::string global = drives.back(), dedicated = *(drives.end() - 2);
        drives.resize(drives.size() - 4); // as many in each enclosure
        std::size_t next = 0;
        for (const auto& row : rows) {
            std::string request = std::string("CREATE 1 LOGICALDRIVE ") + row.request;
            // next runs on from row to row and wraps at the end of the list, so the load is spread
            // over all drives. No row takes more than 16, so within one command no drive comes
            // twice as long as the list is longer than that.
            for (std::size_t i = 0; i < row.drives; ++i) request += drives[next++ % drives.size()];
            const Answer answer = line(request + " noprompt");
            EXPECT_EQ(answer.value, 0) << request << answer.text;
        }
        // One spare belongs to the logical devices 4 and 9, the other to all. The document has to
        // bring back both kinds.
        EXPECT_EQ(line("SETSTATE 1 DEVICE" + dedicated + " HSP LOGICALDRIVE 4 9 noprompt").value, 0);
        EXPECT_EQ(line("SETSTATE 1 DEVICE" + global + " HSP noprompt").value, 0);
        // Taken after the spares are set, so that they are part of the comparison.
        const std::string before = shownConfiguration();
        ASSERT_EQ(line("SAVECONFIG").value, 0);
        deleteEverything();
        // Deleting the logical devices leaves the global spare a spare. It is made ready by hand,
        // or the comparison could not tell whether PLAYCONFIG restored it.
        EXPECT_EQ(line("SETSTATE 1 DEVICE" + global + " RDY noprompt").value, 0);
        EXPECT_EQ(line("PLAYCONFIG /var/log/saveconfig.xml").value, 0) << read("/var/log/playconfig.log");
        // Compares the complete report, so any setting of CREATE that is lost on the way through
        // the document shows up here.
        EXPECT_EQ(shownConfiguration(), before);
        // Empties the controller for the round with the other block size.
        deleteEverything();
    }
}

TEST_F(SavedConfig, SettingsThatAControllerLacksAreNeitherNeededNorSaved) {
    deleteEverything();
    ASSERT_EQ(line("SAVECONFIG").value, 0);
    // The pattern is not tied to the start of a name, so it also matches the end of
    // defaultLDTaskPriority. All these priorities become 1.
    const std::string whole = std::regex_replace(read("/var/log/saveconfig.xml"), std::regex("(LDTaskPriority)=\"\\d\""), "$1=\"1\"");
    const auto turn = [&](const char* state) { // modes, task priority, two of the SSD cache, spin-up limits
        for (const char* property : {"25", "132", "141", "142", "145"}) does({"prop", property, state});
    };
    turn("off");
    write("/var/log/whole.xml", whole);
    // Settings that the controller does not have are noted in the log as failed, but the command
    // as a whole still succeeds.
    EXPECT_EQ(line("PLAYCONFIG /var/log/whole.xml").value, 0);
    const std::string log = read("/var/log/playconfig.log");
    EXPECT_THAT(log, HasSubstr("Controller Functional Mode apply action failed.\n"));
    EXPECT_THAT(log, HasSubstr("Default task priority apply action failed.\n"));

    // Overwrites the first document, which lives on in whole. Saved while the properties are off,
    // the new one must leave the five settings out rather than write some default for them.
    ASSERT_EQ(line("SAVECONFIG").value, 0);
    const std::string less = read("/var/log/saveconfig.xml");
    for (const char* setting : {"functionalMode=\"", "defaultLDTaskPriority=\"", "tesselFlushAndFetchRate=\"", "dirtyPageThresholdValue=\"",
                                "pmSpinupLimitInternal=\""})
        EXPECT_THAT(less, Not(HasSubstr(setting)));
    turn("on"); // what the document lacks stays as it is
    write("/var/log/silent.xml", std::regex_replace(less, std::regex("alarmState=\"\\d\""), "alarmState=\"0\"")); // it had no alarm
    EXPECT_EQ(line("PLAYCONFIG /var/log/silent.xml").value, 0);
    EXPECT_EQ(shown("GETCONFIG 1 AD", "Controller Alarm"), "Enabled");
    // The log grows with each run. log holds it as it was after the first PLAYCONFIG, so cutting
    // off that length leaves what the second one wrote.
    EXPECT_THAT(read("/var/log/playconfig.log").substr(log.size()), Not(HasSubstr("SpinupLimits")));
}

TEST_F(SavedConfig, ADamagedDocumentChangesNothing) {
    ASSERT_EQ(line("SAVECONFIG").value, 0);
    const std::string document = read("/var/log/saveconfig.xml");
    deleteEverything();
    // Ends before the first logical device and leaves the elements around it open. The next one is
    // complete XML but has the wrong root.
    write("/tmp/cut.xml", document.substr(0, document.find("<LogicalDrive")));
    write("/tmp/other.xml", "<Sistem/>");
    write("/tmp/empty.xml", "");
    // The damaged document is refused even with "force all". The word all needs force before it:
    // alone it is an invalid argument. The name cut.txt was never written, so the message about
    // the name shows that the name is checked before the file is opened.
    expectRefusals({
        {"PLAYCONFIG /tmp/cut.xml force all", 1, "\nProblem in applying new configuration . Return Code : 1\n\nCommand failed."},
        {"PLAYCONFIG /tmp/other.xml", 1, "\nProblem in applying new configuration . Return Code : 1\n"},
        {"PLAYCONFIG /tmp/empty.xml", 1, "\nEmpty Input XML \n"},
        {"PLAYCONFIG /tmp/missing.xml", 1, "\nCannot open input XML file \n"},
        {"PLAYCONFIG /tmp/cut.txt", 1, "\nInvalid input XML file name.\n\n Usage: PLAYCONFIG"},
        {"PLAYCONFIG /tmp/cut.xml slotid force", 1, "\nInvalid arguments.\n\nCommand failed."},
        {"PLAYCONFIG /tmp/cut.xml all", 1, "\nInvalid arguments.\n\nCommand failed."},
    });
}

TEST_F(SavedConfig, ThroughALinkItIsReadButNotWritten) {
    ASSERT_EQ(line("SAVECONFIG /tmp/1.xml").value, 0);
    const std::string document = read("/tmp/1.xml");
    // The target is relative to the link's own folder, so it is found inside the simulated host as
    // well.
    std::filesystem::create_symlink("1.xml", folder + "/tmp/latest.xml");
    const Answer refused = line("SAVECONFIG /tmp/latest.xml");
    EXPECT_EQ(refused.value, 1);
    EXPECT_THAT(refused.text, HasSubstr("\n Unable to create XML file \n It is a link."));
    // The file behind the link has to be untouched by the refused command.
    EXPECT_EQ(read("/tmp/1.xml"), document);
    EXPECT_EQ(read("/var/log/saveconfig.xml"), "") << "the backup is not where it was asked for";
    deleteEverything();
    // Reading through the same link works, so the refusal concerns writing only.
    EXPECT_EQ(line("PLAYCONFIG /tmp/latest.xml").value, 0);
}

TEST_F(SavedConfig, ALostMemberComesBackOnTheDriveInItsPlace) {
    does({"fail", "10"});
    // Saved while drive 10 has failed but is still in place, so the document describes a logical
    // device with a failed member.
    ASSERT_EQ(line("SAVECONFIG").value, 0);
    deleteEverything();
    // The failed drive goes and another takes its place before the document is played, which then
    // has to find the member by its place.
    does({"pull", "10"});
    does({"insert", "10", "sas", "0"}); // another drive
    EXPECT_EQ(line("PLAYCONFIG /var/log/saveconfig.xml").value, 0) << read("/var/log/playconfig.log");
    EXPECT_EQ(uvosim::controller().ld[1].use, uvosim::LogDev::used);
}

TEST_F(SavedConfig, ADriveWithRemainsIsNamed) {
    ASSERT_EQ(line("SAVECONFIG").value, 0);
    // The order makes the remains: the drive is out while the logical devices are deleted, so the
    // deletion does not reach it, and it comes back still holding its part.
    does({"pull", "10"});
    deleteEverything();
    does({"insert", "10"});
    const std::string reason = "Physical device 0,10 still holds parts of another logical device.";
    EXPECT_EQ(line("PLAYCONFIG /var/log/saveconfig.xml").value, 1);
    EXPECT_THAT(read("/var/log/playconfig.log"), HasSubstr(reason));
    // CREATE has to name the same drive and the same reason, so a user learns from either command
    // why the drive cannot be used.
    EXPECT_THAT(line("CREATE 1 LOGICALDRIVE 100 1 0 10 0 14").text, HasSubstr(reason));
}

TEST_F(SavedConfig, TheOldFileStaysWhenSavingFails) {
    // What the words after SAVECONFIG lead to: the file that is written and a remark that is
    // expected. A folder is kept and gets the default name. Names without a usable form or folder
    // fall back to the default file altogether.
    const struct {
        const char *words, *file, *text;
    } names[] = {
        {"", "/var/log/saveconfig.xml", "\n Usage: SAVECONFIG"},
        {" /tmp/out", "/tmp/out/saveconfig.xml", "\nInput XML file name is not specified, Using the default.\n"},
        {" ./cfg.xml", "/var/log/saveconfig.xml", "\nInvalid input XML file name, Using the default.\n"},
        {" cfg", "/var/log/saveconfig.xml", "\nInvalid input XML file name and path, Using the default\n"},
        {" /no/such/cfg.xml", "/var/log/saveconfig.xml", "file is  : /var/log/saveconfig.xml\n"},
    };
    for (const auto& name : names) {
        // Emptied in each round, or the document of the round before would satisfy the check
        // below.
        write("/var/log/saveconfig.xml", "");
        const Answer answer = line(std::string("SAVECONFIG") + name.words);
        EXPECT_THAT(answer.text, HasSubstr(name.text)) << name.words;
        EXPECT_THAT(read(name.file), StartsWith("<?xml")) << name.words;
    }
    write("/var/log/old.xml", "old");
    // One word too many is refused before the named file is opened, so its old content is still
    // there.
    EXPECT_THAT(line("SAVECONFIG old.xml a.log more").text, EndsWith("\nCommand failed.\n"));
    EXPECT_EQ(read("/var/log/old.xml"), "old");
    // Without its device file the controller cannot be reached, and saving fails after the names
    // were accepted. The old file must keep its content, and no half-made new one may be left
    // behind.
    std::filesystem::remove(folder + "/dev/uvo0");
    for (const char* file : {"old.xml", "new.xml"})
        EXPECT_THAT(executeCommand({"SAVECONFIG", file}, false).text,
                    HasSubstr("\nProblem in creating Configuration XML. Return Code : 1\n"));
    EXPECT_EQ(read("/var/log/old.xml"), "old");
    EXPECT_FALSE(std::filesystem::exists(folder + "/var/log/new.xml"));
}

TEST_F(SavedConfig, ControllersThatKeepTheirConfigurationToThemselvesLoseNothing) {
    // 0x20000 bytes is the length that RESTORE takes. The file that is one byte shorter is refused
    // as unreadable. The whole one passes this check and fails only with the command itself.
    write("/tmp/short", std::string(0x20000 - 1, 'x'));
    write("/tmp/whole", std::string(0x20000, 'x'));
    expectRefusals({
        {"BACKUP 1 /tmp/b", 1, "\nCommand failed.\n"},
        {"BACKUP 2 /tmp/b", 2, "\nInvalid controller number.\nThe current configuration is not optimal.\n"},
        {"RESTORE 1 /tmp/missing", 1, "Cannot open \"/tmp/missing\"\n"},
        {"RESTORE 1 /tmp/short", 1, "Unable to read the configuration from \"/tmp/short\"\n"},
        {"RESTORE 2 /tmp/whole", 6, "Invalid controller number.\n"},
        {"RESTORE 1 /tmp/whole", 1, "\nCommand failed.\n"},
    });
    // With questions allowed, RESTORE stops at its warning, so the value is 0 and nothing has been
    // sent to fail yet.
    expectRefusals({{"RESTORE 1 /tmp/whole", 0, "will be lost!\nDo you wish to continue?\nPress y"}}, true);
    // A failed member makes BACKUP list the logical device and the drive that are the reason
    // before its remark about the configuration.
    does({"fail", "8"});
    const Answer degraded = line("BACKUP 1 /tmp/b");
    EXPECT_THAT(degraded.text, HasSubstr("Logical device 0 status: Degraded"));
    EXPECT_THAT(degraded.text, HasSubstr("Physical device 0,8 status: Failed.\n"));
    EXPECT_THAT(degraded.text, HasSubstr("The current configuration is not optimal.\n"));
}

// No controller of this family hands out its configuration, so a library stands in for one that does.
class BinaryConfig : public SavedConfig {
protected:
    // Keeps the configuration in the test and not in itself, because each command gets a new
    // library, and what BACKUP read must still be there for RESTORE.
    struct Library : QorLib {
        explicit Library(BinaryConfig& test) : test(test) {}
        Ret getControllerConfiguration(const Addr&, Buffer& configuration) override {
            configuration = Buffer(static_cast<std::uint32_t>(test.kept.size()), reinterpret_cast<const unsigned char*>(test.kept.data()));
            return Ret();
        }
        Ret setControllerConfiguration(const Addr&, EnumConfigurationSource, const Buffer& configuration) override {
            // Takes the size from the buffer, as the bytes are not a text that ends with a zero.
            test.kept.assign(reinterpret_cast<const char*>(configuration.CPtr()), configuration.Size());
            return Ret();
        }
        BinaryConfig& test;
    };

    // The library is exchanged after the run is set up and before the command is carried out. What
    // the former library had read goes with it, so the new one has to read the system first.
    Answer command(const char* keyword) {
        return arranged({keyword, "1", "/tmp/backup"}, [&](::Run& run) {
            run.library = std::make_unique<Library>(*this);
            run.library->getSystemConfig();
        });
    }

    // Has the full length of 0x20000, since RESTORE refuses a shorter file.
    std::string kept = std::string(0x20000, 'a');
};

TEST_F(BinaryConfig, GoesBackToAControllerThatWasEmptiedFirst) {
    ASSERT_EQ(command("BACKUP").value, 0);
    // After the backup the controller gets other content, so finding the old bytes again proves
    // that RESTORE wrote them.
    const std::string before = std::exchange(kept, std::string(0x20000, 'b'));
    const Answer answer = command("RESTORE");
    EXPECT_EQ(answer.value, 0) << answer.text;
    EXPECT_THAT(answer.text, StartsWith("Configuration restored.\n"));
    // Compared inside EXPECT_TRUE, so that a mismatch does not print two strings of 128 KiB.
    EXPECT_TRUE(kept == before);
    EXPECT_EQ(logicalDrives(), 0u);
    expectRefusals({{"SETSTATE 1 DEVICE 0 13 RDY", 2, "already in the Ready state.\n"}}); // it was a spare
}

} // namespace
