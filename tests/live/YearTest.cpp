// A year of a server's storage, from the words that its administrator types to what the drives hold. At each step the command line, CIM
// and the drives themselves must give the same account, although the controller's lists follow its events late.
#include <gmock/gmock.h>

#include <map>
#include <regex>
#include <sstream>

#include "CIM_Providers/cache/ChunkView.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "cli/providers/Executor.h"
#include "platform/uvosim/state.h"
#include "tests/cimmonitor/MonitoredHost.h"

namespace {

using std::string;
using testing::HasSubstr;
using testing::UnorderedElementsAreArray;

// An account of a logical drive: "DATA Degraded SN10 (SN11) -" has one good member, one whose data are not up to date, and a lost one.
string memberIn(const string& drive, bool isLost, bool isCurrent) { return isLost ? " -" : isCurrent ? " " + drive : " (" + drive + ")"; }

// Reduces the longer texts of the command line and CIM to the three words that byTheDrives() uses.
// "Optimal" with anything behind it is cut to its 7 letters, "Failed" has only 6 and stays whole,
// and everything else counts as Degraded.
string stateIn(const string& state) { return state.starts_with("Optimal") || state == "Failed" ? state.substr(0, 7) : "Degraded"; }

// Keeps one simulated server for the whole test. happens() changes it; pass() lets the news arrive
// and then compares three accounts, taken from the text of getconfig, the CIM cache and the
// simulator's own tables. All have the same form, so comparing strings also covers the order of
// the logical drives and their members.
class Year : public MonitoredHost {
protected:
    Year() : MonitoredHost("empty") {
        cim.attach(library);
        does({"set", "late", "on"});
    }
    // The CIM interface and its cache are shared by the whole process and outlive this fixture.
    // The library is detached while the base class still exists, and the cache is emptied so that
    // a later test does not find this server's instances.
    ~Year() override {
        cim.attach(nullptr);
        QorCacheManager::getInstance(true).flushCache();
    }

    static string byCommandLine() {
        // Takes from a line its name, the first word of its value and, if there is one, the word
        // after the last ") ". A line ending in "Present (...) SN09-1" gives "Present" and
        // "SN09-1"; the hyphen is why the serial number is matched with \S. For a missing member
        // the third part may be empty. The dot does not match a line break, so a match stays
        // within its line.
        static const std::regex field(
            "   (Logical device name|Status of logical device|(?:Group \\d, )?Segment \\d+) +: (\\w+)(?:.*\\) (\\S+))?");
        const string text = executeCommand({"getconfig", "1", "ld"}, false).text;
        string account;
        // The matches follow the order of the text, so a name has to come before its status and
        // members. They point into text, which must therefore outlive the loop.
        for (std::sregex_iterator i(text.begin(), text.end(), field), end; i != end; ++i) {
            const string name = (*i)[1], value = (*i)[2], drive = (*i)[3];
            if (name.starts_with("Log"))
                account += "\n" + value;
            else if (name.starts_with("Sta"))
                account += " " + stateIn(value);
            else
                account += memberIn(drive, value == "Missing", value == "Present");
        }
        // The closing line break lets pass() look for a complete line even when the logical drive
        // is the last one. Without logical drives the account is one line break.
        return account + "\n";
    }

    string byCim() const {
        const auto text = [](const auto& view, const char* name) { return view.getPropertyByName(name)->text(); };
        cim.initialize(true);
        const QorCacheManager& cache = QorCacheManager::getInstance(true);
        // Serial numbers by device ID, without the failed drives. A member whose drive is not
        // found here counts as lost.
        std::map<string, string> drives;
        for (const auto& disk : cache.instances(QOR_PHYSICAL_DEVICE))
            if (disk->getPropertyByName("DDConfigurationStatus")->template first<std::uint16_t>() != driveFailed)
                drives[text(*disk, "DDDeviceID")] = text(*disk, "PPSerialNumber");
        string account;
        for (const auto& pool : cache.instances(QOR_STORAGE_POOL)) {
            account += "\n" + text(*pool, "SPElementName") + " " + stateIn(text(*pool, "SPStatusDescriptions"));
            std::vector<qor::cim::fwf::CIMInstance> extents;
            RirIfExGetChunkDetails(*_vdiskIdf::parse(text(*pool, "SPInstanceID")), extents);
            for (const auto& extent : extents) {
                // The extent's ID is its drive's ID with an underscore and a further part behind
                // it: "A_B_0" leads to the drive "A_B". For an ID that is not in the map, the
                // lookup adds an empty serial number, which means lost.
                const string id = text(extent, "DeviceID"), drive = drives[id.substr(0, id.rfind('_'))];
                account +=
                    memberIn(drive, drive.empty(), extent.getPropertyByName("ChunkState")->template first<std::uint16_t>() == chunkPresent);
            }
        }
        return account + "\n";
    }

    static string byTheDrives() {
        uvosim::Controller& c = uvosim::controller();
        string account;
        for (const uvosim::LogDev& drive : c.ld) {
            // Free entries, those below another one and those with an original are passed over, so
            // that FAST, a RAID 10, comes out as one line with four members.
            if (drive.use != uvosim::LogDev::used || drive.top != uvosim::none || drive.original) continue;
            const auto members = membersOnDrives(c, numberOf(c, drive));
            // During a reconfiguration a logical drive is not whole although none of its members
            // is dead. This gives "DATA Degraded SN14 SN15 SN12 SN13", without brackets, when DATA
            // starts to grow.
            const bool isWhole = std::ranges::count(members, 1, &uvosim::Segment::dead) == 0 && !drive.info.hMorphSource;
            account += "\n" + string(drive.info.name) + (drive.offline() ? " Failed" : isWhole ? " Optimal" : " Degraded");
            for (const uvosim::Segment* member : members) {
                const uvosim::PhyDev& disk = c.drive[member->source];
                // The serial number may fill its field without a zero byte at the end, so the
                // length is limited to the field's size. trim() then takes off the padding.
                const string serial(disk.info.serial, strnlen(disk.info.serial, sizeof disk.info.serial));
                account += memberIn(NLSParser::trim(serial), !disk.sound(), !member->dead);
            }
        }
        return account + "\n";
    }

    // A line of the administrator, as "qorconf create 1 ...", or what befalls the hardware, as "pull 10". The last answer is kept.
    void happens(const string& line) {
        std::istringstream stream(line);
        // Splits at white space, so no argument can contain a blank, and a blank after ";" does no
        // harm. There must be at least one word, since the first decides who gets the line.
        std::vector<string> words{std::istream_iterator<string>(stream), {}};
        if (words[0] != "qorconf") return void(does(words));
        // Lines for the hardware do not come here and leave the answer as it was, so a step
        // without a command still shows that of an earlier step.
        answer = executeCommand({words.begin() + 1, words.end()}, false);
    }

    struct Step {
        const char* lines; // one behind the other, with ";"
        Texts news;
        const char* account;     // part of what everybody says
        // Every text contains the empty one, so a step that expects no particular answer passes
        // this check.
        const char* answer = ""; // part of the last line's
    };
    void pass(const Step& step) {
        std::istringstream lines(step.lines);
        for (string line; std::getline(lines, line, ';');) happens(line);
        Texts told = cycle();
        // The second cycle catches what is reported late. The time is short enough that a rebuild
        // or reconfiguration which has just started is still running when the accounts are taken;
        // the steps with "time 70" are there to let it finish.
        does({"time", "5"});
        for (const string& text : cycle()) told.push_back(text);
        // Messages about progress are left out, as their number depends on the timing. "The
        // rebuild is complete" has no percent sign and stays.
        std::erase_if(told, [](const string& text) { return text.ends_with("% complete"); });
        // The order does not matter but the number does: four failed drives need four equal
        // entries, and an empty list means that nothing else may be reported.
        EXPECT_THAT(told, UnorderedElementsAreArray(step.news)) << step.lines << answer.text;
        EXPECT_THAT(answer.text, HasSubstr(step.answer)) << step.lines;
        const string account = byCommandLine();
        EXPECT_THAT(account, HasSubstr(string("\n") + step.account + "\n")) << step.lines << answer.text;
        EXPECT_EQ(byCim(), account) << step.lines;
        EXPECT_EQ(byTheDrives(), account) << step.lines;
    }

    QorRIRInterface& cim = QorRIRInterface::getInstance();
    Answer answer;
};

// The steps tell one story on one server, and each starts from what the one before has left, so
// none can be moved or removed alone. Commands address logical drives by number: BOOT is 0, DATA
// is 1, and 2 is first TEST and, after its deletion, FAST. A spare takes the place of the lost
// member in the account, whereas a modify command sets the order of the members anew.
TEST_F(Year, Passes) {
    // Commands give sizes in MB, messages in GB of 1024 MB: 400000 / 1024 = 390.625. On each drive
    // DATA takes 200000 MB as RAID 6, with four members (400000 / 2) as with five (600000 / 3),
    // and 225000 MB as RAID 5 (900000 / 4).
    const Step steps[] = {
        {"qorconf failover 1 on; time 1; qorconf create 1 logicaldrive name BOOT 100000 1 0 8 0 9 noprompt",
         {"Automatic failover was enabled", "A logical drive was added"},
         "BOOT Optimal SN08 SN09"},
        {"qorconf create 1 logicaldrive name DATA 400000 6 0 10 0 11 0 12 0 13 noprompt",
         {"A logical drive was added", "The verification with repair has started"},
         "DATA Optimal SN10 SN11 SN12 SN13"},
        {"time 70", {"The verification with repair is complete"}, "DATA Optimal SN10 SN11 SN12 SN13"},

        // A failed drive is replaced in its bay.
        {"fail 9", {"A drive has failed", "A logical drive is critical"}, "BOOT Degraded SN08 -"},
        {"pull 9; insert 9 sata", {"A failed drive was replaced or works again"}, "BOOT Degraded SN08 -"},
        {"qorconf setstate 1 device 0 9 hsp noprompt",
         {"A global hot spare was created", "A global hot spare was deleted", "The rebuild has started"},
         "BOOT Degraded SN08 (SN09-1)"},
        {"time 70", {"The rebuild is complete", "A logical drive is in a normal state again"}, "BOOT Optimal SN08 SN09-1"},

        // A second drive is lost during the rebuild of the first.
        {"qorconf setstate 1 device 0 14 hsp noprompt", {"A global hot spare was created"}, "DATA Optimal SN10 SN11 SN12 SN13"},
        {"qorconf setstate 1 device 0 15 hsp noprompt", {"A global hot spare was created"}, "DATA Optimal SN10 SN11 SN12 SN13"},
        {"pull 10",
         {"A global hot spare was deleted", "The rebuild has started", "A drive was removed"},
         "DATA Degraded (SN14) SN11 SN12 SN13"},
        {"fail 11", {"A drive has failed"}, "DATA Degraded (SN14) - SN12 SN13"},
        {"time 70",
         {"A global hot spare was deleted", "The rebuild is complete", "The rebuild has started"},
         "DATA Degraded SN14 (SN15) SN12 SN13"},
        {"time 70", {"The rebuild is complete", "A logical drive is in a normal state again"}, "DATA Optimal SN14 SN15 SN12 SN13"},

        // The first comes back and still tells of the logical drive that has gone on without it.
        {"insert 10", {"A drive was added"}, "DATA Optimal SN14 SN15 SN12 SN13"},
        {"qorconf create 1 logicaldrive name TEST 1000 volume 0 10 noprompt",
         {},
         "DATA Optimal SN14 SN15 SN12 SN13",
         "TASK START <Controller#> DEVICE 0 10 INITIALIZE makes the drive free.\n"},
        {"qorconf modify 1 from 1 to 600000 6 0 12 0 13 0 14 0 15 0 10 noprompt",
         {},
         "DATA Optimal SN14 SN15 SN12 SN13",
         "TASK START <Controller#> DEVICE 0 10 INITIALIZE makes the drive free.\n"},
        {"qorconf task start 1 device 0 10 initialize noprompt", {}, "DATA Optimal SN14 SN15 SN12 SN13"},
        {"qorconf create 1 logicaldrive name TEST 1000 volume 0 10 noprompt", {"A logical drive was added"}, "TEST Optimal SN10"},
        {"qorconf delete 1 logicaldrive 2 noprompt", {"A logical drive was removed"}, "DATA Optimal SN14 SN15 SN12 SN13"},

        // It grows by a drive, gives up some of its redundancy for space, and moves to larger drives.
        {"qorconf modify 1 from 1 to 600000 6 0 12 0 13 0 14 0 15 0 10 noprompt",
         {"The reconfiguration has started"},
         "DATA Degraded SN14 SN15 SN12 SN13"},
        {"time 70",
         {"The reconfiguration is complete", "The size has changed from 390.625 GB to 585.938 GB"},
         "DATA Optimal SN12 SN13 SN14 SN15 SN10"},
        {"qorconf modify 1 from 1 to 900000 5 0 12 0 13 0 14 0 15 0 10 noprompt",
         {"The reconfiguration has started"},
         "DATA Degraded SN12 SN13 SN14 SN15 SN10"},
        {"time 70",
         {"The reconfiguration is complete", "The RAID level has changed from 6 to 5",
          "The size has changed from 585.938 GB to 878.906 GB"},
         "DATA Optimal SN12 SN13 SN14 SN15 SN10"},
        {"insert 40 sas 8000000000; insert 41 sas 8000000000", {"A drive was added", "A drive was added"}, "BOOT Optimal SN08 SN09-1"},
        {"qorconf task start 1 device all initialize noprompt", {}, "BOOT Optimal SN08 SN09-1"},
        {"qorconf modify 1 from 0 to 3000000 1 0 40 0 41 noprompt", {"The reconfiguration has started"}, "BOOT Degraded SN08 SN09-1"},
        {"time 70", {"The reconfiguration is complete", "The size has changed from 97.656 GB to 2929.688 GB"}, "BOOT Optimal SN40 SN41"},

        // An enclosure loses its power for a while.
        {"qorconf create 1 logicaldrive name FAST 100000 10 0 16 0 17 0 18 0 19 noprompt",
         {"A logical drive was added"},
         "FAST Optimal SN16 SN17 SN18 SN19"},
        {"pull 16; pull 17; pull 18; pull 19; pull 31",
         {"A drive has failed", "A drive has failed", "A drive has failed", "A drive has failed", "A logical drive is offline",
          "An enclosure is no longer present or has failed"},
         "FAST Failed - - - -"},
        {"insert 31; insert 16; insert 17; insert 18; insert 19",
         {"A failed drive was replaced or works again", "A failed drive was replaced or works again",
          "A failed drive was replaced or works again", "A failed drive was replaced or works again", "An enclosure was added"},
         "FAST Failed (SN16) (SN17) (SN18) (SN19)"},
        {"qorconf setstate 1 logicaldrive 2 optimal noprompt",
         {"A logical drive is in a normal state again"},
         "FAST Optimal SN16 SN17 SN18 SN19"},

        // A third drive is lost while a RAID 5 is rebuilt, but was only unplugged.
        {"qorconf setstate 1 device 0 12 ddd noprompt",
         {"A drive has failed", "A logical drive is critical"},
         "DATA Degraded - SN13 SN14 SN15 SN10"},
        {"qorconf setstate 1 device 0 12 rdy noprompt",
         {"A failed drive was replaced or works again", "The rebuild has started"},
         "DATA Degraded (SN12) SN13 SN14 SN15 SN10"},
        {"pull 10", {"A drive has failed", "A logical drive is offline", "The rebuild has failed"}, "DATA Failed (SN12) SN13 SN14 SN15 -"},
        {"insert 10", {"A failed drive was replaced or works again"}, "DATA Failed (SN12) SN13 SN14 SN15 (SN10)"},
        {"qorconf setstate 1 logicaldrive 1 optimal noprompt", {"The rebuild has started"}, "DATA Degraded (SN12) SN13 SN14 SN15 SN10"},
        {"time 70", {"The rebuild is complete", "A logical drive is in a normal state again"}, "DATA Optimal SN12 SN13 SN14 SN15 SN10"},
    };
    // A failed check does not end the loop, so the first step that is reported is the one to look
    // at; later ones may only follow from it.
    for (const Step& step : steps) pass(step);
}

} // namespace
