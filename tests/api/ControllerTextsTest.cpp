/*
 * Checks the text that RirDiagnostic produces for a simulated controller, and the size strings of
 * SizeString. A test calls print, which gives the library Printed::append as its callback and a
 * Printed as its context; the callback joins the pieces into one text and keeps their sizes. The
 * tests then look for exact excerpts with has, so a column that moves or changes its width fails
 * them. Commands given to does and answers change the replies of the simulated controller, and
 * answersAgain ends such a change before the next one is set.
 */
#include "Command/Qor/common/controller/dump.h"
#include "tests/api/SimulatedHost.h"

namespace {

class ControllerTextsTest : public SimulatedHost {
protected:
    using SimulatedHost::SimulatedHost;
    struct Printed {
        // All ones means that no length was given and that a piece ends at its null character. The
        // library only gets the address of the whole object, so this has to stay the first member.
        std::uint32_t length = 0xFFFFFFFF; // written by the monitor archive only
        std::string text;
        std::vector<std::size_t> pieces;

        static void append(const char* piece, void* context) {
            auto& self = *static_cast<Printed*>(context);
            const std::string_view text = self.length == 0xFFFFFFFF ? piece : std::string_view(piece, self.length);
            self.text += text;
            self.pieces.push_back(text.size());
        }
    };
    // A status other than the expected one is reported as a failure, but the text collected so far
    // is still returned.
    Printed print(std::uint32_t type, std::uint32_t sections, RIR_STATUS expected = RIR_STS_SUCCESS) {
        Printed printed;
        EXPECT_EQ(RirDiagnostic(handle, type, &sections, Printed::append, &printed), expected);
        return printed;
    }
    static bool has(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }
};

class TextsOfLargeBlocksTest : public ControllerTextsTest {
protected:
    TextsOfLargeBlocksTest() : ControllerTextsTest("large") {}
};

} // namespace

// A block has 512 bytes. The next unit is taken only above 1024, so 2048 blocks stay 1024KB while
// 4096 become 2MB. One decimal appears when the size is not whole: 3000 blocks are 1500 KB, or
// 1.46 MB, shown as 1.5MB.
TEST_F(ControllerTextsTest, SizesUseTheLargestUnit) {
    struct Case {
        std::uint64_t blocks;
        const char* text;
    };
    for (const Case& one : {Case{2, "   1KB"},
                            {2048, "1024KB"},
                            {3000, " 1.5MB"},
                            {4096, "   2MB"},
                            {2097152, "1024MB"},
                            {2097154, " 1.0GB"},
                            {4194304, "   2GB"}}) {
        EXPECT_EQ(SizeString(one.blocks), one.text) << one.blocks;
        // The width counts the number without its unit: 8 gives four more spaces than the default
        // result, whose number takes four places.
        EXPECT_EQ(SizeString(one.blocks, 8), "    " + std::string(one.text)) << one.blocks;
    }
}

TEST_F(ControllerTextsTest, LogicalDrivesWithTheirMembers) {
    const std::string text = print(0, dumpContainers).text;
    EXPECT_TRUE(has(text,
                    "\n1     RAID5    500GB   RW    NO  256KB         250GB 0:a:0   2     3    1/ 1/20  0: 0: 0 "
                    "0000-0001-00C0-FFEE 0001 2 0x0000000000000080    0000\n"
                    "                                              250GB 0:b:0   3     4 "))
        << text;
    // Drive 2 has no member rows of its own; its legs, such as 62, follow as separate entries.
    EXPECT_TRUE(has(text, "\n2     STRIPE   200GB         NO  256KB\n\n62    MIRROR ")) << text;
}

TEST_F(TextsOfLargeBlocksTest, SizesAreThoseOfSmallOnes) {
    const std::string text = print(0, dumpContainers).text;
    for (const char* number : {"0", "1"}) // 512 and 4,096 bytes
        EXPECT_TRUE(has(text, std::string("\n") + number + "     RAID5    300GB   RW    NO  256KB         100GB ")) << text.substr(0, 3000);
}

TEST_F(ControllerTextsTest, PartitionTable) {
    const std::string text = print(0, dumpPartitions).text;
    EXPECT_TRUE(text.starts_with("Partitions:22\n")) << text;
    // The free space begins where the partition before it ends: 128 + 524288000 = 524288128.
    EXPECT_TRUE(has(text,
                    "\n 3                      128                524288000  10  CNF:??   1 65535   3   2   0    1  R  0 RW  00  0x00 BTH "
                    " 1/ 1/20  0: 0: 0 0000-0001-00C0-FFEE 0001 2\n"
                    "NA                524288128               1428712448  10 (Free Space)\n"))
        << text;
    EXPECT_TRUE(has(text, "  63  CNF:??   2 65535   2  63   0    1  S  0 RW      0x00 VIR ")) << text;
}

TEST_F(ControllerTextsTest, Battery) {
    EXPECT_TRUE(has(print(5, 0).text, "\nVoltage:                    Unknown\nCurrent:                   Unknown"));
    does({"set", "battery", "on"});
    const std::string text = print(5, 0).text;
    EXPECT_TRUE(has(text, "\nFull Charge Capacity:      1900 mAh\n")) << text;
    EXPECT_TRUE(has(text, "\nVoltage:                    4100 mV\n")) << text;
    EXPECT_TRUE(has(text, "\nTemperature:               298.1 K\n")) << text;
}

TEST_F(ControllerTextsTest, LogLinesAreNumbered) {
    const std::string text = print(0, dumpHistory).text;
    EXPECT_TRUE(has(text, "CONTROLLER     ***\n[01]: line 1\n[02]: line 2\n")) << text;
    EXPECT_TRUE(text.ends_with("[100]: line 100\n\n")) << text; // lines that two pieces share are whole
    does({"override", "500/2/189", "w2=218", "w3=892"});        // the result first, then the size
    EXPECT_TRUE(has(print(0, dumpHistory).text, "[100]: line 100\n"));
    answersAgain();
    answers("500/2/57", "w2=5");
    EXPECT_EQ(print(0, dumpHistory).pieces.size(), 2U); // the title only, and no failure
}

TEST_F(ControllerTextsTest, MonitorArchiveTellsTheLengthOfEachPiece) {
    EXPECT_TRUE(has(print(6, dumpHistory).text, "[01]: line 1\n"));
    EXPECT_TRUE(print(6, dumpPartitions).text.empty());
    // Raw, as it is kept.
    answers("500/2/232", "w3=1");
    const Printed raw = print(6, dumpHistory);
    // Nothing is added to the raw log: nine lines of 7 characters, ninety of 8 and one of 9 make
    // 792, which is 432 + 360.
    EXPECT_EQ(raw.pieces, (std::vector<std::size_t>{432, 360}));
    EXPECT_TRUE(raw.text.starts_with("line 1\nline 2\n"));
}

TEST_F(ControllerTextsTest, OlderFirmwareHasARingOfEntries) {
    context().info.adapterOptions &= ~0x10000U;
    does({"override", "500/2/189", "w2=10", "w3=7"});
    const std::string text = print(0, dumpHistory).text;
    EXPECT_TRUE(has(text, "sent     ***\n\n[00]: line 8line 9line 10line 1line 2")) << text;
    answersAgain();
    context().info.adapterType = 8;
    answers("500/2/189", "w0=10004");
    const std::string both = print(0, dumpLastRun | dumpHistory).text;
    EXPECT_TRUE(has(both, "LAST RUN")) << both;
    EXPECT_TRUE(has(both, "CURRENT CONTROLLER RUN")) << both;
}

TEST_F(ControllerTextsTest, OtherDiagnostics) {
    EXPECT_TRUE(print(4, 0, RIR_STS_INVALID_OPERATION).text.empty());
    print(2, 0);
    EXPECT_EQ(sent(500, 34).back().fib.word(2), 2U);
    // A handle for reading only is refused type 2 but may still use type 3.
    reopen(RIR_ACC_READ_ONLY);
    print(2, 0, RIR_STS_NOT_READ_WRITE);
    print(3, 0);
    EXPECT_EQ(sent(500, 34).back().fib.word(2), 1U);
}
