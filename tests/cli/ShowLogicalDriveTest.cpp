// What the displays of logical devices say of their state, space, spares and members.
#include <functional>

#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Chunk.h"
#include "tests/cli/Display.h"

namespace {

using ShowLogicalDriveTest = Display;

// Logical device 0 has two members, so its parity space equals its size. The hot-spare 0,13 is
// given as channel and device. Two further devices follow for contrast: number 1 has a stripe-unit
// size and is not bootable, and number 2 numbers its segments within groups.
TEST_F(ShowLogicalDriveTest, ShowsAMirrorWithItsMembersAndSpare) {
    const std::string text = shown(printLogicalDrive, logicalDrive(0));
    EXPECT_TRUE(text.starts_with("Logical device number 0\n   Logical device name                      : BOOT\n")) << text;
    const struct {
        const char *label, *value;
    } lines[] = {
        {"RAID level", "1"},
        {"Unique Identifier", "00010000"},
        {"Status of logical device", "Optimal"},
        {"Additional details", "Initialized with Build/Clear"},
        {"Size", "102400 MB"},
        {"Parity space", "102400 MB"},
        {"Stripe-unit size", "-"},
        {"Protected by Hot-Spare", "Yes"},
        {"Dedicated Hot-Spare", "-"},
        {"Global Hot-Spare", "0,13"},
        {"Bootable", "Yes"},
        {"Segment 1", "Present (Controller:1,Enclosure:0,Slot:1) SN09"},
    };
    for (const auto& line : lines) EXPECT_EQ(value(text, line.label), line.value) << line.label;
    EXPECT_EQ(value(shown(printLogicalDrive, logicalDrive(1)), "Stripe-unit size"), "256 KB");
    // Still the text of logical device 1, printed by the line above.
    EXPECT_EQ(value(out.text, "Bootable"), "No");
    EXPECT_EQ(value(shown(printLogicalDrive, logicalDrive(2)), "Group 1, Segment 0"), "Present (Controller:1,Enclosure:1,Slot:2) SN18");
}

// The task has to exist before the clock of the simulation moves. At time 45 the status line must
// show 45 % behind the state, which itself stays Optimal.
TEST_F(ShowLogicalDriveTest, ShowsTheProgressOfATaskThatRuns) {
    does({"task", "105", "1", "100"});
    does({"time", "45"});
    EXPECT_EQ(value(shown(printLogicalDrive, logicalDrive(1)), "Status of logical device"), "Optimal ( Build/Verify : 45 % )");
}

TEST_F(ShowLogicalDriveTest, FollowsLevelAndSettings) {
    // The rows on space work in blocks. 11 * 2048 sectors of 512 bytes are 11 MB, and parity that
    // exceeds the data by this much is expected as Unknown. With blocks of 4096 bytes, 256 make
    // one MB, so 12800 * 256 blocks give 12800 MB. The same block size also takes the global spare
    // off the list. An off timer of 90 minutes reads 1h,30m.
    const struct {
        const char *label, *value;
        std::function<void(LogicalDrive&)> change;
    } cases[] = {
        {"Parity space", "Unknown", [](LogicalDrive& l) { l.paritySpace = l.dataSpace + 11 * 2048; }},
        {"Additional details", "-", [](LogicalDrive& l) { l.raidLevel = raidLevel0; }},
        {"Additional details", "Quick initialized",
         [](LogicalDrive& l) {
             // Level 0 alone gives a dash, as the row before shows; with both marks set it becomes
             // Quick initialized.
             l.raidLevel = raidLevel0;
             l.createdWithNoInit = l.createdWithNoBuild = true;
         }},
        {"Status of logical device", "Unknown", [](LogicalDrive& l) { l.stateUnread = true; }},
        {"Protected by Hot-Spare", "-", [](LogicalDrive& l) { l.raidLevel = raidLevel0; }},
        {"Size", "12800 MB", [](LogicalDrive& l) { l.blockSize = 4096, l.dataSpace = 12800 * 256; }},
        {"Global Hot-Spare", "-", [](LogicalDrive& l) { l.blockSize = 4096; }},
        {"Power off after(Minutes)", "1h,30m", [](LogicalDrive& l) { l.pmEnabled = true, l.pmOffTimer = 90; }},
        {"Tessel read cache setting", "NA", [](LogicalDrive& l) { l.adapter->functionalMode = modeAutoVolume; }},
    };
    for (const auto& row : cases) {
        run.library->getSystemConfig();
        // Has to come after the configuration is read, as the row works on the controller found
        // then. It is set for all rows, though the one on the read cache is the one about this
        // feature.
        controller().setFeature(featTesselSupport, 1);
        row.change(logicalDrive(0));
        EXPECT_EQ(value(shown(printLogicalDrive, logicalDrive(0)), row.label), row.value) << row.label;
    }
}

// Level 0 turns the line on protection into a dash in the table above, but a spare that is
// assigned to the device must still be listed. The global spare, in contrast, is left out.
TEST_F(ShowLogicalDriveTest, ListsADedicatedSpareOfALevelWithoutRedundancy) {
    drive(14).addAssignedLogical(&logicalDrive(1));
    logicalDrive(1).raidLevel = raidLevel0;
    const std::string text = shown(printLogicalDrive, logicalDrive(1));
    EXPECT_EQ(value(text, "Dedicated Hot-Spare"), "0,14");
    EXPECT_EQ(value(text, "Global Hot-Spare"), "-");
    EXPECT_EQ(value(text, "Segment 3"), "-"); // the spare is no member
}

TEST_F(ShowLogicalDriveTest, ShowsAMemberThatIsGoneAsMissing) {
    // Device 9 is the second member of the mirror, the one with the serial number SN09.
    does({"pull", "9"});
    // The pull changes the simulated hardware; the model learns of it only by reading the
    // configuration again.
    run.library->getSystemConfig();
    const std::string text = shown(printQorSegmentStatus, logicalDrive(0));
    EXPECT_EQ(value(text, "Segment 0"), "Present (Controller:1,Enclosure:0,Slot:0) SN08");
    EXPECT_EQ(value(text, "Segment 1"), "Missing"); // its connector is empty
}

TEST_F(ShowLogicalDriveTest, ShowsTheCacheDevice) {
    // This reference may be kept because the configuration is not read again within the test.
    LogicalDrive& tessel = logicalDrive(2);
    tessel.isTessel = true;
    // The value 2 has to name the missing battery as the reason, not merely say that the write
    // cache is off.
    tessel.tesselWCNoBattery = 2;
    const std::string text = shown(printTessel, tessel);
    EXPECT_TRUE(text.starts_with("Tessel device number 2\n")) << text;
    EXPECT_EQ(value(text, "Size"), "204800 MB");
    EXPECT_EQ(value(text, "Tessel write cache status"), "Disabled (No Battery Protection)");
    EXPECT_EQ(value(text, "Protected by Hot-Spare"), "No"); // the spare spins
    EXPECT_NE(text.find("Group 1, Segment 1"), std::string::npos);
}

TEST_F(ShowLogicalDriveTest, NumbersPreservedSections) {
    // The first number is the section's own and the second the percentage of preserved pages. The
    // index passed to the display takes precedence over the section's own number: 0 prints section
    // 0, and -1 falls back to 5.
    PreservedLogicalDrive preserved(5, 40, 12, 1);
    EXPECT_NE(shown(printPreservedCacheSection, preserved, 0).find("Cache Section# 0\n"), std::string::npos);
    EXPECT_NE(shown(printPreservedCacheSection, preserved, -1).find("Cache Section# 5\n"), std::string::npos);
    EXPECT_EQ(value(out.text, "Percentage of Cache Pages Preserved"), "40 percent");
}

} // namespace
