// The folder tree that a support engineer gets: which sources it holds, where it lies, and what it must not touch.
#include <filesystem>

#include "tests/cimcache/FailingDriver.h"
#include "tests/cli/CommandLine.h"

namespace {

namespace fs = std::filesystem;

// Prepares a host tree below a test folder with something to collect. The file named other lies
// beside the adapter's log so that a test can show it is left out. Tests name files by their
// absolute host path, and the helpers put the folder in front.
struct SupportArchive : CommandLine {
    SupportArchive() {
        // The paths are joined as text. The path operator / would drop the folder, because the
        // right side is absolute.
        for (const char* path : {"/data/logs.d", "/usr/Halbrun/logs"}) fs::create_directories(folder + path);
        write("/var/log/messages", "from the host");
        write("/usr/Halbrun/logs/the-cimadapter.1", "adapter");
        write("/usr/Halbrun/logs/other", "");
    }
    bool exists(const std::string& file) const { return fs::exists(folder + file); }
    // The subfolders of an archive, in order.
    std::string collected(const std::string& archive) const {
        std::vector<std::string> names;
        // With an error code the iterator does not throw for a folder that is missing; the loop
        // then has no pass and the result is empty.
        std::error_code failure;
        for (const auto& entry : fs::directory_iterator(folder + archive, failure)) names.push_back(entry.path().filename());
        // The order of a directory walk is not specified, so the names are sorted before they are
        // compared.
        std::ranges::sort(names);
        std::string list;
        // A blank follows each name, the last one too, which is why the expected lists end in a
        // blank.
        for (const std::string& name : names) list += name + " ";
        return list;
    }
};

constexpr const char* everything = "Agent Basecode CIM Firmware GUI Qorconf Storlib ";

TEST_F(SupportArchive, HoldsTheLogsOfAllSources) {
    // Gives the phy log a failed drive to report; the table below looks for channel 0, device 9.
    does({"fail", "9"});
    does({"pull", "30"}); // the expander with the ID 0
    const Answer answer = line("SAVESUPPORTARCHIVE");
    EXPECT_EQ(answer.value, 0);
    EXPECT_NE(answer.text.find("The path is not specified, Using the default."), std::string::npos);
    EXPECT_NE(answer.text.find("The logs are saved in relevant folders in /var/log/Support\n"), std::string::npos) << answer.text;
    EXPECT_EQ(collected("/var/log/Support"), everything);

    // Pairs of a file and a text it must contain. The boot log has an empty text, which is found
    // in any content, so that row checks only that the file exists.
    const std::pair<const char*, const char*> contents[] = {
        {"CIM/messages", "from the host"},
        {"CIM/the-cimadapter.1", "adapter"},
        {"Firmware/Controller 1 Device_log.txt", "<ControllerLog controllerID=\"0\" type=\"0\""},
        {"Firmware/Controller 1 Deaddrives.txt", "      type ......"},
        {"Firmware/Controller 1 Event_log.txt", "type=\"6\""},
        {"Firmware/Controller 1 Logs.txt", "[100]: line 100\n"},
        {"Firmware/Controller 1 Monitor_log.txt", "[100]: line 100\n"},
        {"Firmware/Controller 1 Stats.txt", "      statslog "},
        {"Firmware/Controller 1 SmartStats.xml", "</PhysicalDriveSmartStats>\n</SmartStats>"},
        {"Firmware/Controller 1 Config.txt", "Tessel information\n"},
        {"Firmware/Controller 1 Phy_log.txt", "Expander ID : 1\n"},
        {"Firmware/Controller 1 Phy_log.txt", "to a failed drive, channel: 0 device: 9\n"},
        {"Firmware/Controller 1 PerformanceMode.cfg", "Performance Mode"},
        {"Basecode/Controller 1 Boot.txt", ""},
        {"Storlib/qorconfig.xml", "</System>"},
    };
    for (const auto& [file, text] : contents) {
        const std::string path = std::string("/var/log/Support/") + file;
        EXPECT_TRUE(exists(path)) << path;
        EXPECT_NE(read(path).find(text), std::string::npos) << path;
    }
    EXPECT_TRUE(exists("/var/log/Support/Firmware/Controller 1 Monitor_log.csv"));
    const std::string report = read("/var/log/Support/Firmware/Controller 1 Config.txt");
    // The next heading starts with 70 dashes. The listing on the screen is searched with one more
    // line break before it, which stands for the empty line there.
    const std::string listing = line("GETCONFIG 1").text, next = std::string(70, '-') + "\nLogical device information";
    const std::size_t start = listing.find("Controller information");
    // Takes the controller's part of the listing up to the empty line and puts the next heading
    // directly behind it. The saved report must contain this joined text, so it holds the same
    // settings as the screen but without the gap.
    EXPECT_NE(report.find(listing.substr(start, listing.find("\n" + next) - start) + next), std::string::npos) << "no empty line between";
    EXPECT_FALSE(exists("/var/log/Support/CIM/other"));
    EXPECT_EQ(fs::file_size(folder + "/var/log/Support/Basecode/Controller 1 Core.bin"), 5000u);
}

// A path may come first, followed by sources in any case of letters; without sources all are
// collected. A path that does not exist falls back to the default folder. An unknown word, or a
// path after a source, gives 3 and must leave the former archive as it was.
TEST_F(SupportArchive, TakesSourcesAndAPath) {
    const struct {
        const char* words;
        int value;
        const char* archive;
        const char* collected;
    } cases[] = {
        {"storlib Firmware", 0, "/var/log/Support", "Firmware Storlib "},
        {"/data CIM", 0, "/data/Support", "CIM "},
        {"/data/logs.d", 0, "/data/logs.d/Support", everything},
        {"/missing Agent", 0, "/var/log/Support", "Agent "},
        {"/var/log/Support/old GUI", 0, "/var/log/Support", "GUI "}, // is removed before anything is written
        {"abc", 3, "/var/log/Support", "old "},
        {"CIM /data", 3, "/var/log/Support", "old "},
    };
    for (const auto& row : cases) {
        fs::remove_all(folder + "/var/log/Support");
        // Puts a marker into the default archive. If it is still listed after a command, nothing
        // was removed; if it is gone, the old archive was replaced.
        fs::create_directories(folder + "/var/log/Support/old");
        EXPECT_EQ(line(std::string("SAVESUPPORTARCHIVE ") + row.words).value, row.value) << row.words;
        EXPECT_EQ(collected(row.archive), row.collected) << row.words;
    }
}

TEST_F(SupportArchive, StaysInItsFolder) {
    const std::string place = folder + "/data/Support";
    // The hook runs during driver calls, that is, in the middle of collecting. It returns false
    // throughout, so no call fails and only the exchange takes effect.
    FailingDriver::fails = [&] { // the owner of the folder above exchanges it for a link, once something is written
        // The first condition waits for a written file and the second lets the exchange happen
        // once, since the folder is moved only then.
        if (fs::exists(place + "/Firmware/Controller 1 Device_log.txt") && !fs::exists(folder + "/data/moved")) {
            fs::rename(place, folder + "/data/moved");
            fs::create_directory_symlink(folder + "/usr", place);
        }
        return false;
    };
    EXPECT_EQ(line("SAVESUPPORTARCHIVE /data Firmware Agent").value, 0);
    // The hook is static and refers to local variables of this test, so it must be cleared before
    // they go out of scope.
    FailingDriver::fails = nullptr;
    // What is written after the exchange must still land in the folder that was opened first, now
    // under its new name, and not behind the link.
    EXPECT_EQ(collected("/data/moved"), "Agent Firmware ");
    EXPECT_TRUE(exists("/data/moved/Firmware/Controller 1 PerformanceMode.cfg"));
    EXPECT_FALSE(exists("/usr/Agent") || exists("/usr/Firmware"));
}

TEST_F(SupportArchive, GoesOnWithoutWhatCannotBeRead) {
    answers("500/21/2", "errno=5"); // the error counters of drives
    fs::create_directories(folder + "/data/Support");
    fs::create_directory_symlink(folder + "/usr", folder + "/data/Support/CIM"); // planted
    // Here the folder exists already and is open to all users, so the log named RaidEvtA must not
    // be copied into it.
    fs::create_directories(folder + "/data/Support/Agent");
    fs::permissions(folder + "/data/Support/Agent", fs::perms::all); // another user could exchange what is in it
    write("/usr/Halbrun/RaidEvtA.log", "");
    const Answer answer = line("SAVESUPPORTARCHIVE /data CIM Firmware Agent");
    // Failing parts make the whole command return 1, yet the other files are still written, as the
    // checks on the configuration report show.
    EXPECT_EQ(answer.value, 1);
    for (const char* missing : {"There was an error in capturing Controller 1 Device_log.txt Firmware log file.\n",
                                "Cannot create/access the directory /data/Support/CIM/\n"})
        EXPECT_NE(answer.text.find(missing), std::string::npos) << answer.text;
    // Neither the target of the link nor the open folder may have received a file.
    EXPECT_FALSE(exists("/usr/messages") || exists("/data/Support/Agent/RaidEvtA.log"));
    // The report may be read and written by its owner alone.
    EXPECT_EQ(fs::status(folder + "/data/Support/Firmware/Controller 1 Config.txt").permissions(),
              fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_TRUE(exists("/data/Support/Firmware/Controller 1 Config.txt"));

    // From here on a different request fails, and the command runs for one source in the default
    // folder.
    answers("500/2/1000", "errno=5"); // the logs of the controller itself
    const Answer sick = line("SAVESUPPORTARCHIVE Basecode");
    EXPECT_EQ(sick.value, 0); // its archive is the one that is needed
    EXPECT_NE(sick.text.find("There was an error in capturing Controller 1 internal Basecode log file.\n"), std::string::npos);
}

} // namespace
