// The commands that report configuration, versions, running tasks and slots, from their words to their text.
#include "tests/cli/CommandLine.h"

namespace {

using ReportsTest = CommandLine;

// One expected outcome: the value that a command returns, texts that its answer has to contain and
// texts that it must not contain. An empty list checks nothing, so a row with {} for both compares
// the value alone.
struct Expected {
    const char* line;
    int value;
    std::vector<const char*> parts, absent;
};

// Each part is searched from the start of the answer, so neither the order of the parts nor how
// often they occur is checked. The EXPECT macros let the remaining parts and rows run after a
// mismatch. row.line is only the label in the message here: some callers pass a short name and run
// another command.
void check(const Expected& row, const Answer& answer) {
    EXPECT_EQ(answer.value, row.value) << row.line;
    for (const char* part : row.parts) EXPECT_NE(answer.text.find(part), std::string::npos) << row.line << " lacks " << part;
    for (const char* part : row.absent) EXPECT_EQ(answer.text.find(part), std::string::npos) << row.line << " has " << part;
}

// The headings serve both ways, as proof that a section is there and as proof that it was left
// out, so they have to match the printed text to the letter. A misspelt one would go unnoticed in
// the absent lists.
constexpr const char *controllerPart = "Controller information\n", *logicalPart = "Logical device information\n",
                     *physicalPart = "Physical Device information\n", *tesselPart = "Tessel information\n",
                     *done = "\nCommand completed successfully.\n";

TEST_F(ReportsTest, ShowsTheWantedSections) {
    const Expected cases[] = {
        {"GETCONFIG 1", 0, {controllerPart, logicalPart, physicalPart, done}, {}},
        {"GETCONFIG 1 ad", 0, {controllerPart}, {logicalPart, physicalPart, tesselPart}},
        {"GETCONFIG 1 LD", 0, {logicalPart, "number 0\n", "number 1\n", "number 2\n"}, {controllerPart, physicalPart}},
        {"GETCONFIG 1 ld 1", 0, {"number 1\n"}, {"number 0\n", "number 2\n"}},
        {"GETCONFIG 1 ld 7", 0, {"Logical device number 7 does not exist\n"}, {"No logical devices"}},
        {"GETCONFIG 1 pd", 0, {physicalPart, "Device #0\n"}, {controllerPart, logicalPart}},
        {"GETCONFIG 0", 6, {}, {controllerPart}},
        {"GETCONFIG 2", 6, {}, {controllerPart}},
        {"GETCONFIG 1 ld x", 3, {}, {logicalPart}},
        {"GETCONFIG 1 ad extra", 3, {}, {controllerPart}},
    };
    // The table separates two kinds of refusal: a controller number that does not exist gives 6,
    // words that do not fit the syntax give 3. Logical device 7 is neither, its absence is
    // reported with 0.
    for (const Expected& row : cases) check(row, line(row.line));
    EXPECT_EQ(line("GETCONFIG 1").text, line("GETCONFIG 1 AL").text);
}

TEST_F(ReportsTest, NameALostMemberUntilAnotherDriveIsInItsPlace) {
    // With the drive gone, BACKUP and CREATE refuse with 2, while the two reports only mention it
    // and still return 0.
    does({"pull", "10"});
    for (const Expected& row : {Expected{"GETCONFIG 1 AD", 0, {"Defunct disk drive count                 : 1\n"}, {}},
                                {"BACKUP 1 /tmp/saved", 2, {"Physical device 0,10 status: Failed.\n"}, {}},
                                {"PHYERRORLOG 1 DEVICE ALL", 0, {"to a failed drive, channel: 0 device: 10\n"}, {}},
                                {"CREATE 1 LOGICALDRIVE 100 1 0 10 0 14", 2, {"A selected device is not available for use.\n"}, {}}})
        check(row, line(row.line));
    does({"insert", "10"});
    // The count has to fall back to 0, which shows that the report follows the present state and
    // not the earlier loss.
    check({"with another drive", 0, {"Defunct disk drive count                 : 0\n"}, {}}, line("GETCONFIG 1 AD"));
}

class ReportsOfAnEmptyControllerTest : public CommandLine {
protected:
    ReportsOfAnEmptyControllerTest() : CommandLine("empty") {}
};

TEST_F(ReportsOfAnEmptyControllerTest, SaysThatThereIsNothing) {
    // The missing device and the empty list are expected as one string, so here the order of the
    // two lines and the lack of anything between them are checked too.
    check({"", 0, {"Logical device number 0 does not exist\n   No logical devices configured\n"}, {}}, line("GETCONFIG 1 LD 0"));
}

class ReportsOfASmallControllerTest : public CommandLine {
protected:
    ReportsOfASmallControllerTest() : CommandLine("small") {}
};

TEST_F(ReportsOfASmallControllerTest, RefusesSectionsThatItCannotHave) {
    check({"MC", 2, {"The controller does not support Tessel \n"}, {}}, line("GETCONFIG 1 MC"));
    check({"CN", 2, {"CN option is not allowed in this controller.\n"}, {}}, line("GETCONFIG 1 CN"));
    // Asked for by name, an unsupported section is an error with value 2. The full report leaves
    // the same sections out and still returns 0.
    check({"AL", 0, {controllerPart, logicalPart, physicalPart}, {tesselPart, "Connector information"}}, line("GETCONFIG 1"));
    check({"SLOTCONFIG", 2, {"There are no enclosures attached to controller# 1\n"}, {}}, line("SLOTCONFIG 1 0 MAP"));
}

class ReportsOfAClassicControllerTest : public CommandLine {
protected:
    ReportsOfAClassicControllerTest() : CommandLine("classic") {}
};

// It has three logical devices, but not the commands that tell them: what they lie on is not free.
TEST_F(ReportsOfAClassicControllerTest, ShowsItsPhysicalDrivesAlone) {
    // Drive 15 is taken out and drive 9 only fails, because the report has to treat them
    // differently: 9 stays listed as Failed, 15 must not appear at all, not even as MISSING.
    does({"pull", "15"});
    does({"fail", "9"});
    const Answer answer = line("GETCONFIG 1");
    check({"", 1, {"Not all logical devices could be read\n", "not supported"}, {"MISSING", "0,15(15:0)"}}, answer);
    const struct {
        const char *place, *state;
        // Tells whether both size lines are expected for the drive. They are for the spare and the
        // ready drive, not for the partitioned and the failed one.
        bool hasKnownSpace;
    } drives[] = {{"0,8(8:0)", "Partitioned", false},
                  {"0,9(9:0)", "Failed", false},
                  {"0,13(13:0)", "Global Hot-Spare", true},
                  {"0,14(14:0)", "Ready", true}};
    for (const auto& [place, state, hasKnownSpace] : drives) {
        // The position of the place is the anchor for the other searches. Without it they would
        // start from npos, hence the ASSERT.
        const std::size_t at = answer.text.find(place);
        ASSERT_NE(at, std::string::npos) << place;
        // The state is printed before the place, so the search goes backwards to the "Device is"
        // that opens the same drive's block. 200 characters from there are enough to hold the
        // state.
        const std::string before = answer.text.substr(answer.text.rfind("Device is", at), 200);
        EXPECT_NE(before.find(state), std::string::npos) << place << before;
        // Only the leading digits of the name are compared, so one text serves for all four
        // drives.
        const std::string name = "World-wide name                    : 5000C0FFEE0002";
        EXPECT_NE(answer.text.substr(at, 400).find(name), std::string::npos) << place;
        // Cuts out the rest of this drive's block, up to the next "Device is". After the last
        // drive find() gives npos, and the huge length that results makes substr() take all that
        // is left.
        const std::string own = answer.text.substr(at, answer.text.find("Device is", at) - at);
        // The search respects case, so "Used Size" is not found inside "Unused Size" and both
        // lines have to be there. For a drive without known space it is enough that one of them is
        // missing.
        EXPECT_EQ(own.find("Used Size") != own.npos && own.find("Unused Size") != own.npos, hasKnownSpace) << own;
    }
}

// Requests decide how long a command takes.
TEST_F(ReportsTest, AskOnceForTasksWhenThereAreNone) {
    constexpr std::uint32_t jobList = 700;
    // GETVERSION gives the number of these requests that a command needs just to take its
    // snapshot. The reports may add one to it, however many devices they show.
    line("GETVERSION 1");
    const std::size_t ofSnapshot = sent(jobList).size();
    for (const char* report : {"GETSTATUS 1", "GETCONFIG 1"}) {
        line(report);
        // The same sum is expected for both reports, which holds only because sent() covers the
        // last command and does not add up over the loop.
        EXPECT_EQ(sent(jobList).size(), ofSnapshot + 1) << report;
    }
}

TEST_F(ReportsTest, PrintsTheDocument) {
    check({"GETXML", 0, {"<System", "</System>\n"}, {}}, line("GETXML"));
    check({"GETXML anything", 0, {"<System"}, {}}, line("GETXML anything"));
    // The tabular form still names the System but has no tags, so "System" is expected and
    // "<System" is not.
    check({"GETXML tabular", 0, {"System"}, {"<System"}}, line("GETXML tabular"));
    check({"GETXML tabular x", 3, {}, {"<System"}}, line("GETXML tabular x"));
    answers("500/2/43", "errno=5"); // a part cannot be read
    // A part that cannot be read does not cut the document short: the closing tag is still
    // printed, and the failure shows in the value and in the line after it.
    check({"GETXML", 1, {"</System>\n", "\nCommand failed.\n"}, {}}, line("GETXML"));
}

TEST_F(ReportsTest, ListsRunningTasks) {
    EXPECT_EQ(line("GETSTATUS 1").text, std::string("Controllers found: 1\n   Current operation              : None\n") + done);
    // The task gets a length of 10000 and the clock then moves on by 4500, which makes the 45
    // percent expected below.
    does({"task", "105", "1", "10000"});
    does({"time", "4500"});
    check({"GETSTATUS 1",
           0,
           {"Logical device Task:\n   Logical device                 : 1\n", "   Status                         : In Progress\n",
            "   Percentage complete            : 45\n\n"},
           {"None"}},
          line("GETSTATUS 1"));
}

TEST_F(ReportsTest, ShowsVersions) {
    check({"GETVERSION", 0, {"Controller #1\n==============\nFirmware                               : 7.2-0 (25000)\n", done}, {}},
          line("GETVERSION"));
    // With a single controller, naming it or not makes no difference to the text. Number 2 does
    // not exist and gives 6, a second number breaks the syntax and gives 3.
    EXPECT_EQ(line("GETVERSION 1").text, line("GETVERSION").text);
    EXPECT_EQ(line("GETVERSION 2").value, 6);
    EXPECT_EQ(line("GETVERSION 1 2").value, 3);
}

TEST_F(ReportsTest, MapsTheSlotsOfAnEnclosure) {
    // Empties slot 7. In this enclosure the slot is the device number less 8: device 11 is in slot
    // 3, and 15 was in slot 7.
    does({"pull", "15"});
    const Expected cases[] = {
        {"SLOTCONFIG 1 0 map",
         0,
         {" SLOT CONFIGURATION #0:\n =======================\n\n",
          "      Slot 3                      : 0,11 (Channel:Device), S/N:SN11, State:Online\n",
          "      Slot 7                      : EMPTY\n"},
         {}},
        {"SLOTCONFIG 1 0 3", 0, {"      Device #3\n", "SN11"}, {"SN10"}},
        {"SLOTCONFIG 1 0 7", 0, {"\nThere is no device in slot# 7 of enclosure# 0.\n"}, {}},
        {"SLOTCONFIG 1 2 MAP", 2, {"\nThere is no enclosure with id 2.\n"}, {}},
        {"SLOTCONFIG 1 0", 3, {}, {}},
    };
    // The empty slot is an answer with value 0, the unknown enclosure an error with 2, and the
    // missing last word a syntax error with 3.
    for (const Expected& row : cases) check(row, line(row.line));
}

} // namespace
