// Logs and statistics of controllers and drives, as documents and as outlines.
#include <array>
#include <map>

#include "RaidLib/QorLib.h"
#include "RaidModel/Interface/Channel.h"
#include "cli/Engine.h"
#include "cli/display/Show.h"
#include "storlib/util/SCSICommand.h"
#include "tests/cli/CommandLine.h"

// The row is defined with the command itself. It is declared here so that a test can put it into a
// Run whose drive tree was altered by hand.
extern const CommandRow smartStatsRow;

namespace {

std::string outline(void (*print)(Out&, const std::string&), const std::string& xml) {
    TextOut out;
    print(out, xml);
    return out.text;
}

// Besides filling up with dots, resize also cuts a label that is longer than the width.
std::string dotted(std::string label, std::size_t width = 49) {
    label.resize(width, '.');
    return label;
}

// Known elements and attributes get a readable name, such as "Logical drive count" for ldCount,
// while unknown ones appear under their own name, as "odd" does. The slash in "a/b" stands inside
// a value and must not end the element.
TEST(XmlOutline, NamesWhatItKnowsOfStatistics) {
    const auto heading = [](std::string text) {
        text.resize(49, ' ');
        return "\n" + text + "\n";
    };
    // The digit at the end of rCmdTimeSec2 is kept as the last part of the label.
    const std::string reads = "         " + dotted(" Inter-IO time reads (secs) 2") + " 7\n";
    EXPECT_EQ(outline(printStatisticsData,
                      "<statslog>\n<controllerstats statsVersion=\"2\" ldCount=\"1\" odd=\"a/b\"/>\n"
                      "<interReadCmdTime rCmdTimeSec2=\"7\"/><physicaldrivestats id=\"5\" handle=\"9\"></physicaldrivestats>"
                      "</statslog><x>"),
              heading("   Statistics log") + heading("      Controller statistics") + "         " + dotted("Statistics version") + " 2\n" +
                  "         " + dotted("Logical drive count") + " 1\n" + "         " + dotted(" odd ") + " a/b\n" +
                  heading("      Inter-IO time reads") + reads + heading("      physicaldrivestats") + "         " + dotted("Device ID") +
                  " 5\n" + std::string(9 + 49 + 1, ' ') + "\n" + heading("   x"));
}

TEST(XmlOutline, ShowsAnyDocument) {
    // Both are longer than a line has room for: the outline keeps 33 of the 45 letters of the name
    // and 79 of the 90 of the value. The byte \x01 behind the last element ends the outline, so
    // "hidden" must not show up.
    const std::string name(45, 'n'), value(90, 'v');
    EXPECT_EQ(
        outline(printXML, "<?xml version=\"1.0\"?><" + name + " deviceID=\"65537\"\n long=\"" + value + "\" last=\"1\"/>\x01<hidden>"),
        "\n   ?xml" + std::string(32, ' ') + "\n      " + dotted(" version ") + " 1.0\n" + "\n      " + name.substr(0, 33) + "\n         " +
            dotted("deviceID(T:L) ", 42) + "        65537(1:1)\n         " + dotted(" long ") + " " + value.substr(0, 79) + "\n         " +
            dotted(" last ") + " 1\n");
    // A device ID is split into its lower and upper 16 bits. 65537 is 1 * 65536 + 1 and gives 1:1;
    // -1 has all bits set and gives 65535 twice.
    EXPECT_TRUE(outline(printXML, "<a deviceID=\"-1\"/>").ends_with(" -1(65535:65535)\n"));
    // There is no expectation on the text here: the calls only have to return, although the
    // documents end in the middle of a tag, a name or a value.
    for (const char* broken : {"", "<", "<a b", "<a b=", "<a b=\"", "<a b=\"c", "</", "///<a"}) outline(printXML, broken);
}

using LogCommands = CommandLine;

TEST_F(LogCommands, ShowLogs) {
    // The text of this log must come without the CDATA wrapper of the XML around it.
    const std::string uart = line("GETLOGS 1 UART").text;
    EXPECT_EQ(uart.find("CDATA"), std::string::npos);
    EXPECT_NE(uart.find("[100]: line 100\n"), std::string::npos);
    // The text is looked for anywhere in the answer. An empty one is found in any answer, so those
    // rows check the value only. The documents count controllers from 0, hence controllerID 0 for
    // controller 1.
    const struct {
        const char* line;
        int value;
        const char* text;
    } cases[] = {
        {"GETLOGS 1 EVENT foo", 0, "<ControllerLog controllerID=\"0\" type=\"6\" "},
        {"GETLOGS 1 MONITOR", 0, "csvFilename=\"/var/log/Controller 1 Monitor_log.csv\"/>\n"},
        {"GETLOGS 1 STATS tabular", 0, "currently ENABLED\n\n   Controller log "},
        {"GETLOGS 1 CACHE LOGICALDRIVE 1", 0, "<logicaldrivestats id=\"1\""},
        {"GETLOGS 1 CACHE LOGICALDRIVE ALL", 0, "<logicaldrivestats id=\"0\""},
        {"GETLOGS 1 CACHE LOGICALDRIVE 25", 2, "\nLogical device 25 does not exist.\n"},
        {"GETLOGS 1 CACHE LOGICALDRIVE ALL clear", 3, ""},
        {"GETLOGS 1 CACHE", 3, ""},
        {"GETLOGS 1 PPI", 3, ""},
        {"GETLOGS 1 PPI clear", 0, ""},
        {"GETLOGS 1 STATS clear", 1, ""},
        {"GETLOGS 1 EVENT tabular foo", 3, ""},
        {"GETSMARTSTATS 1", 0, "SAS:\n--------------------\n\n<SASSmartStats "},
        {"GETSMARTSTATS 1 tabular", 0, " nonSpinning .................................... true\n"},
        {"GETSMARTSTATS 1 tabular x", 3, ""},
    };
    for (const auto& row : cases) {
        const Answer answer = line(row.line);
        EXPECT_EQ(answer.value, row.value) << row.line;
        EXPECT_NE(answer.text.find(row.text), std::string::npos) << row.line;
    }
}

// Drives 10 and 11 fail in this order, so the second entry has index 1 and begins with 0B, which
// is 11. After clear the same text must be gone, which shows that the log itself was emptied.
TEST_F(LogCommands, KeepFailedDrivesUntilTheyAreCleared) {
    for (const char* drive : {"10", "11"}) does({"fail", drive});
    for (const auto& [log, entry] :
         {std::pair<std::string, const char*>{"DEAD", "<deaddrive index=\"1\" data=\"0B000000"}, {"EVENT", "<event "}}) {
        EXPECT_NE(line("GETLOGS 1 " + log).text.find(entry), std::string::npos) << log;
        EXPECT_EQ(line("GETLOGS 1 " + log + " clear").value, 0);
        EXPECT_EQ(line("GETLOGS 1 " + log).text.find(entry), std::string::npos) << log;
    }
}

TEST_F(LogCommands, ClearErrorCounters) {
    // Copies the six counters into an array object, because plain arrays cannot be compared by
    // value.
    const auto errors = [](std::uint32_t target) { return std::to_array(uvosim::driveByTarget(uvosim::controller(), target)->errors); };
    // Counters are numbered from 1 in command lines: setting 3 and 5 fills the places 2 and 4,
    // which gives {0, 0, 4, 0, 4, 0}.
    const auto set = [&] {
        for (const char* drive : {"8", "9"})
            for (const char* counter : {"3", "5"}) does({"errors", drive, counter, "4"});
    };
    using Counters = std::array<std::uint32_t, 6>;
    // Each row states what both drives hold afterwards, so a line that reaches the wrong drive is
    // noticed too. Channel 65536 must be refused; cut to 16 bits it would be channel 0 and hit
    // drive 8.
    const struct {
        const char* words;
        int value;
        Counters eight, nine;
    } cases[] = {
        {"clear 3 0 9", 0, {0, 0, 4, 0, 4, 0}, {0, 0, 0, 0, 4, 0}}, {"clear 5 ALL", 0, {0, 0, 4, 0, 0, 0}, {0, 0, 4, 0, 0, 0}},
        {"clear", 0, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}},       {"clear 7 0 9", 3, {0, 0, 4, 0, 4, 0}, {0, 0, 4, 0, 4, 0}},
        {"clear 3 0 0", 2, {0, 0, 4, 0, 4, 0}, {0, 0, 4, 0, 4, 0}}, {"clear 3 65536 8", 2, {0, 0, 4, 0, 4, 0}, {0, 0, 4, 0, 4, 0}},
        {"clear 3", 3, {0, 0, 4, 0, 4, 0}, {0, 0, 4, 0, 4, 0}},     {"clear 3 0", 3, {0, 0, 4, 0, 4, 0}, {0, 0, 4, 0, 4, 0}},
    };
    // The counters are set again before each row, so no row depends on what an earlier one has
    // cleared.
    for (const auto& row : cases) {
        set();
        EXPECT_EQ(line(std::string("GETLOGS 1 DEVICE ") + row.words).value, row.value) << row.words;
        EXPECT_EQ(errors(8), row.eight) << row.words;
        EXPECT_EQ(errors(9), row.nine) << row.words;
    }
}

// A SAS drive that answers log pages and defect lists from a table.
struct LogDrive : HardDrive {
    using HardDrive::HardDrive;
    // Answers to other commands are kept under the operation code shifted by eight bits. So 0x3700
    // answers command 0x37 and does not collide with log page 0x37.
    std::map<int, std::vector<unsigned char>> pages; // parameters by page code
    Ret scsiPassThruCommand(SCSICommand& command) override {
        const unsigned char operation = command.getScsiCmd()[0];
        // The lower six bits of this byte are the page code; the upper two select the kind of
        // values and are masked out.
        const auto page = operation == 0x4D ? pages.find(command.getScsiCmd()[2] & 0x3F) : pages.find(operation << 8);
        // A page that is not in the table ends with status 2, check condition, while the returned
        // Ret stays a default one. The caller can see the failure in the SCSI status only.
        command.setScsiStatus(page == pages.end() ? 2 : 0);
        if (page == pages.end()) return Ret();
        std::vector<unsigned char> bytes = page->second;
        // Puts the four bytes of a page header in front. The length fits into the last of them
        // only, so the parameters of a page in the table must stay below 256 bytes.
        if (operation == 0x4D) bytes.insert(bytes.begin(), {0, 0, 0, static_cast<unsigned char>(bytes.size())});
        std::copy_n(bytes.begin(), std::min<std::size_t>(bytes.size(), command.getReadData().Size()), command.getReadData().Ptr());
        return Ret();
    }
};

TEST_F(LogCommands, ReportTheHealthOfADrive) {
    TextOut out;
    ::Run run{.out = out, .words = {"qorconf", "SMARTSTATS", "1", "0", "200"}};
    run.library = std::make_unique<QorLib>();
    run.library->getSystemConfig();
    Channel* channel = each<Channel>(run.library->getSystem(), true).front();
    // The target number 200 has to match the last word of the run, which is how the command finds
    // this drive among those of the simulated host.
    auto* drive = new LogDrive(channel->getAdapter(), channel, 200, 1ull << 31, driveReady, "V", "M", "none", "F", false, driveWriteBack,
                               false, false, false, "", false);
    // The size follows from both numbers: 2^31 blocks of 4096 bytes are 8796093022208 bytes, the
    // 8.00 TB expected below.
    drive->interfaceType = 4, drive->blockSize = 4096;
    channel->addChild(drive);
    run.command = &smartStatsRow;
    // The same Run is used twice, so the text of the first report must be removed before the
    // second.
    const auto report = [&] {
        out.text.clear();
        EXPECT_EQ(executeOrShowHelp(run), 0);
        return out.text;
    };

    drive->pages = {{0, {0x02, 0x03, 0x0D, 0x2F, 0x37}},
                    {0x2F, {0, 0, 3, 4, 0x5D, 0x10, 30, 0}},
                    {0x0D, {0, 0, 3, 2, 0, 255, 0, 1, 3, 2, 0, 65}},
                    {0x03, {0, 3, 2, 1, 9, 0, 6, 2, 2, 1, 2}},
                    {0x02, {0, 6, 2, 9, 0, 0, 0, 0, 0, 0, 0, 0, 7}},
                    {0x37, {0, 0, 2, 4, 0, 0, 1, 0, 0, 1, 2, 1, 8}},
                    {0x3E, {0, 0, 2, 4, 0, 0, 0x17, 0x70, 0, 8, 2, 1, 55}},
                    {0x3700, {0, 0x1D, 0, 24}}};
    const std::string text = report();
    // Values are big-endian behind a four-byte parameter head. Bytes 1 and 2 make 258 read errors;
    // 0x1770 minutes are 6000, thus 100 hours; a defect list of 24 bytes holds 3 entries of 8.
    // "Not available" stands for a temperature of 255, for a counter of nine bytes, which no
    // 64-bit number holds, and for a parameter that is missing.
    const std::pair<const char*, const char*> lines[] = {
        {"Total Size", "8796093022208 bytes [8.00 TB]"},
        {"SMARTHealthStatus", "ASC: 93 ASCQ: 16"},
        {"Current Drive Temperature in Celcius", "Not available"},
        {"Drive Trip Temperature in Celcius", "65"},
        {"ElementsInGrownDefectList", "3"},
        {"TotalUncorrectedReadErrors", "258"},
        {"TotalUncorrectedWriteErrors", "Not available"},
        {"Blocks sent to initiator", "256"},
        {"Blocks received from initiator", "8"},
        {"Blocks read from cache and sent to initiator", "Not available"},
        {"Number of hours powered up", "100"},
        {"Number of minutes until next internal SMART test", "55"},
    };
    for (const auto& [label, value] : lines)
        EXPECT_NE(text.find(getFormattedString(0, label, 65) + ": " + value + "\n"), std::string::npos) << label << text;

    drive->pages = {{0, {0x2F}}}; // the page cannot be read, so nothing is known
    EXPECT_NE(report().find(getFormattedString(0, "SMARTHealthStatus", 65) + ": Not available\n"), std::string::npos);
}

TEST_F(LogCommands, ShowTheAttributesOfASataDrive) {
    uvosim::PhyDev& drive = *uvosim::driveByTarget(uvosim::controller(), 16);
    // Entries of twelve bytes: the ID, two bytes, the current and the worst value, then the raw
    // value with its lowest byte first. 0x10, 0x27 is 10000, and the 5 further up must not count.
    // For the temperature only 0x28, which is 40, may be used.
    const unsigned char attributes[] = {194, 0, 0, 70, 60, 0x28, 0, 0x14, 0, 0x32, 0, 0, 9, 0, 0, 1, 2, 0x10, 0x27,
                                        0,   0, 5, 0,  0,  7,    0, 0,    3, 4,    1, 2, 3, 4, 5, 6, 0, 0};
    // The table of attributes begins behind the first two bytes of the data.
    std::ranges::copy(attributes, drive.smart[0] + 2);
    const std::string head = "ID# ATTRIBUTE_NAME          CURRENT WORST RAW_VALUE\n";
    const std::string text = line("SMARTSTATS 1 0 16").text;
    EXPECT_NE(text.find(head + "194 Temperature_Celsius          70    60 40\n"
                               "  9 Power_On_Hours                1     2 10000\n"
                               "  7 Unknown_SSD_Attribute         3     4 4294967295\n\n"),
              std::string::npos)
        << text;
    EXPECT_NE(text.find(getFormattedString(0, "SMARTHealthStatus", 65) + ": Passed\n"), std::string::npos) << text;
    // The line that worked a moment ago is now refused, solely because of the drive's power state.
    drive.info.powerState = 3;
    EXPECT_EQ(line("SMARTSTATS 1 0 16").value, 2);
    EXPECT_EQ(line("SMARTSTATS 1 0 30").value, 2);
    EXPECT_EQ(line("SMARTSTATS 1 0,16").value, 3);
}

} // namespace
