// Error counters of PHYs, expanders and their answers: what drives and expanders send, and what a person sees of it.
#include "RaidModel/Interface/HardDrive.h"
#include "cli/display/Show.h"
#include "storlib/util/SCSICommand.h"
#include "tests/cli/CommandLine.h"

namespace {

using SasCommands = CommandLine;

// A drive that answers every command with the same page.
struct PageDrive : HardDrive {
    // The bytes to answer with. A test may change them, and status, between two calls, as both are
    // read anew for each command.
    std::vector<unsigned char> page;
    std::uint32_t status = 0;
    Ret scsiPassThruCommand(SCSICommand& command) override {
        Buffer& data = command.getReadData();
        // Copies no more than the shorter of page and buffer. The rest of a larger buffer stays as
        // the caller made it.
        std::copy_n(page.begin(), std::min<std::size_t>(page.size(), data.Size()), data.Ptr());
        command.setScsiStatus(status);
        return Ret();
    }
};

// The text behind the first occurrence of the heading. If there is none, the result says so, and
// the comparison that follows fails with the name of the missing heading instead of an exception
// from substr().
std::string after(const std::string& text, const std::string& heading) {
    const std::size_t at = text.find(heading);
    return at == std::string::npos ? "no " + heading : text.substr(at + heading.size());
}

TEST(PhyLog, DecodesTheCountersOfASataDrive) {
    PageDrive drive;
    // Four bytes of heading, then counters, each with a word of two bytes, low byte first. Its
    // lower 12 bits are the ID, and the three bits above them are half the size of the value. 01
    // 10 is 0x1001: ID 1, two bytes, 34 12, which is 4660. 0A 40 is 0x400A: ID 0x00a, eight bytes.
    // 00 2C is 0x2C00: ID 0xc00, four bytes.
    drive.page = {0, 0, 0, 7, 0x01, 0x10, 0x34, 0x12, 0x0A, 0x40, 0xFF, 0xFF, 0xFF, 0xFF, 9, 9, 9, 9, 0x00, 0x2C, 1, 0, 0, 0};
    TextOut out;
    EXPECT_EQ(getSATAPhyErrorLog(out, drive, false).getReturn(), 0);
    // The eight-byte counter is expected as -1 although its upper four bytes are 9: only the lower
    // four, all FF, go into the printed value.
    EXPECT_EQ(after(out.text, "Counters:\n------------------------\n\n"),
              "[Reserved: 0x00 0x00 0x00 0x07]\n\n"
              "ID      Size     Value  Description\n"
              "0x0001  2         4660  Command failed due to ICRC error\n"
              "0x000a  8           -1  Register device to host FISes sent due to a COMRESET\n"
              "0x0c00  4            1  (Port Multiplier) host-to-device non-data FIS R_ERR ending status due to collision\n");
}

TEST(PhyLog, DecodesThePortsOfASasDrive) {
    PageDrive drive;
    // Byte 3 is the length of what follows the heading: 56 bytes for the first port and 4 for the
    // second. The first port has ID 1, a length of 52 after its own four bytes, protocol 6, and
    // one PHY with the identifier 3.
    drive.page = {0x18, 0, 0, 56 + 4, 0, 1, 3, 52, 6, 0, 5, 1, 0, 3};
    drive.page.resize(4 + 56);
    // Fields share bytes here. 0x12 is device type 1, an end device, and reason 2, a hard reset.
    // 0xA7 is reason 0xa and rate 7, both shown as reserved. The 8 sets the SSP bit alone. 0x5A is
    // the first byte of the SAS address, and the 9 is the last byte, so the lowest, of the invalid
    // DWORD count.
    drive.page[4 + 12] = 0x12, drive.page[4 + 13] = 0xA7, drive.page[4 + 15] = 8, drive.page[4 + 16] = 0x5A, drive.page[4 + 43] = 9;
    // Port 2 with a length of 0, so it has no protocol and no PHYs. It must not be taken for a
    // damaged page.
    drive.page.insert(drive.page.end(), {0, 2, 3, 0});
    TextOut out;
    EXPECT_EQ(getSASPhyErrorLog(out, drive, true).getReturn(), 0);
    for (const char* line :
         {"Relative Target Port ID                     : 1\n", "   PHY Identifier                           : 3\n",
          "      Attached Device Type                  : End device\n", "      Attached Reason                       : Hard reset\n",
          "      Reason                                : Reserved [0xa]\n", "      Negotiated Logical Link Rate          : Reserved [7]\n",
          "      Attached Target Port                  : SSP - 1  STP - 0  SMP - 0\n",
          "      SAS Address                           : 0x5a00000000000000\n", "      Invalid DWORD Count                   : 9\n"})
        EXPECT_NE(out.text.find(line), std::string::npos) << line << out.text;
    EXPECT_TRUE(out.text.ends_with("\n\n\n" + std::string(80, '-') + "\n")); // the second port is empty

    drive.page[4 + 4] = 0; // another protocol
    // The text is not cleared before this call, so only its end is compared.
    EXPECT_EQ(getSASPhyErrorLog(out, drive, false).getReturn(), retFailure);
    EXPECT_TRUE(out.text.ends_with("\n\nProtocol identifier is invalid\n\n"));
    drive.status = 2;
    // The page still has the wrong protocol, so the empty text also shows that the status is
    // looked at first: after a failed command nothing of the page is decoded.
    out.text.clear();
    EXPECT_EQ(getSASPhyErrorLog(out, drive, false).getReturn(), retFailure);
    EXPECT_EQ(out.text, "");
}

TEST(ShowSmp, NamesWhatIsAttached) {
    // Each row sets the bytes that decide about the attached device. Rates 9, 10 and 11 give 3, 6
    // and 12 Gbps, while 8 gives no rate line. The virtual bit changes the name only when there is
    // a rate: with rate 0, as with device type 0, nothing is printed after the address.
    const struct {
        unsigned char device, rate, initiator, target, virtualPhy;
        std::string lines;
    } cases[] = {
        {0x10, 8, 0, 8, 0, "Attached Device Type              : SAS\n"},
        {0x10, 10, 0, 1, 0, "Negotiated Logical Link Rate      : 6 Gbps\nAttached Device Type              : SATA\n"},
        {0x10, 9, 10, 8, 0x80, "Negotiated Logical Link Rate      : 3 Gbps\nAttached Device Type              : VIRTUAL SAS PHY\n"},
        {0x20, 11, 0, 2, 0, "Negotiated Logical Link Rate      : 12 Gbps\nAttached Device Type              : EXPANDER\n"},
        {0x10, 0, 0, 1, 0x80, ""},
        {0, 0, 0, 8, 0, ""},
    };
    TextOut out;
    for (const auto& row : cases) {
        // The bytes not set below are expected to be 0, so each case depends on its own row alone.
        Buffer response(56);
        response[12] = row.device, response[13] = row.rate, response[14] = row.initiator, response[15] = row.target;
        response[43] = row.virtualPhy, response[24] = 0xAB;
        out.text.clear();
        printSMPResponse(out, 0x10, response, false, false);
        const std::string lines = after(out.text, "Attached SAS Address              : AB00000000000000\n");
        // The decoded lines end at the empty line before the raw data. Comparing all of them, not
        // just searching, also catches a line too many.
        EXPECT_EQ(lines.substr(0, lines.find("\nRAW")), row.lines);
    }
}

TEST(ShowSmp, DumpsBytesInRows) {
    TextOut out;
    Buffer response(20);
    // One byte that can be printed and one that is a space. 20 bytes fill one row of 16 and leave
    // four for the second.
    response[0] = 'A', response[19] = ' ';
    // The same response goes through each combination of function, ASCII column and raw form, and
    // the text is cleared first so that each result stands alone.
    const auto dump = [&](unsigned char function, bool ascii, bool raw) {
        out.text.clear();
        printSMPResponse(out, function, response, ascii, raw);
        return out.text;
    };
    const std::string head = "RAW DATA:\n---------\nByte  00 01 02 03 04 05 06 07 - 08 09 10 11 12 13 14 15 \n\n";
    const std::string first = "00:   41 00 00 00 00 00 00 00 - 00 00 00 00 00 00 00 00 ";
    // The ASCII column has to stay aligned in the short row: the 12 missing bytes take 36
    // characters, the dash in the middle 2, and the gap before the column 3. The space itself is
    // shown as a dot.
    EXPECT_EQ(dump(0x11, true, false), head + first + "   A . . . . . . . . . . . . . . . \n10:   00 00 00 20 " + // too short to decode
                                           std::string(38 + 3, ' ') + ". . . . \n");
    // For this function the ASCII column is left out even though it is asked for. The raw form
    // after it has neither heading, offsets nor rows.
    EXPECT_EQ(dump(0x42, true, false), head + first + "\n10:   00 00 00 20 \n");
    EXPECT_EQ(dump(0x10, false, true), "41 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 20 ");
}

TEST_F(SasCommands, ReportErrorCountersOfPhys) {
    // Has to come before the table, where drive 9 stands for the failed drive. Named alone it
    // gives an error with 2. Among all drives it only gets a message, the next drive follows and
    // the value stays 0.
    does({"fail", "9"});
    const struct {
        const char* line;
        int value;
        const char* text;
    } cases[] = {
        {"PHYERRORLOG 1", 0, "   PHY Identifier                             : 1\n      Invalid DWORD Count                     : 101\n"},
        {"PHYERRORLOG 1 DEVICE 0 10", 0, "Serial number      : SN10\n"},
        {"PHYERRORLOG 1 DEVICE 0 9", 2, "Cannot issue drive PHY error log command to a failed drive, channel: 0 device: 9\n"},
        {"PHYERRORLOG 1 DEVICE 0 30", 2, "Device is not a hard drive. Aborting.\n"},
        {"PHYERRORLOG 1 DEVICE ALL", 0, "to a failed drive, channel: 0 device: 9\n\nPhysical Device Information"},
        {"PHYERRORLOG 1 EXPANDER 1 257", 0, "Invalid DWORD Count                         : 101\n"},
        {"PHYERRORLOG 1 EXPANDER 0 99", 1, "The PHY Identifier does not exist\n"},
        {"PHYERRORLOG 1 EXPANDER 0 all", 0, "PHY Identifier                              : 11\n"},
        {"PHYERRORLOG 1 EXPANDER 30 all", 0, "PHY Identifier                              : 11\n"}, // as GETCONFIG names it
        {"PHYERRORLOG 1 EXPANDER 2 ALL", 2, "\nInvalid Expander ID in the Command\n"},
        {"PHYERRORLOG 1 DEVICE ALL x", 3, "Invalid arguments."},
        {"PHYERRORLOG 1 DEVICE 0,10", 3, "Invalid arguments."},
        {"PHYERRORLOG 1 foo", 3, "Invalid arguments."},
        {"EXPANDERLIST 1", 0, "Expander# 2\n   Expander ID                    : 1\n   Enclosure ID                   : 1\n"},
    };
    for (const auto& row : cases) {
        const Answer answer = line(row.line);
        EXPECT_EQ(answer.value, row.value) << row.line;
        EXPECT_NE(answer.text.find(row.text), std::string::npos) << row.line << "\n" << answer.text;
    }
}

TEST_F(SasCommands, KeepTheCountersBeforeAFailedOrSleepingDrive) {
    // The first request passes and one fails, after which the others pass again. The report has to
    // carry on, so the counters of drive 10 are expected behind the message for drive 9, and only
    // the value tells that something went wrong.
    does({"override", "0x4204C", "skip=1", "times=1", "errno=5"}); // the second drive does not answer
    const Answer broken = line("PHYERRORLOG 1 DEVICE ALL");
    EXPECT_EQ(broken.value, 1);
    EXPECT_NE(broken.text.find("Drive PHY error command failed for drive, channel: 0 device: 9\n"), std::string::npos) << broken.text;
    EXPECT_NE(broken.text.find(": SN10\n"), std::string::npos);

    answersAgain();
    // Run once undisturbed to learn how many requests the command sends.
    line("PHYERRORLOG 1 EXPANDER 1 ALL");
    // Skipping all of them but one makes exactly the last request fail, without a fixed number
    // that would have to follow the size of the expander. The PHYs read before it must still be
    // printed.
    does({"override", "500/2/1000", "skip=" + std::to_string(sent(500, 1000).size() - 1), "errno=5"}); // the last PHY
    const Answer expander = line("PHYERRORLOG 1 EXPANDER 1 ALL");
    EXPECT_EQ(expander.value, 1);
    EXPECT_NE(expander.text.find(": 10\n"), std::string::npos) << expander.text;

    answersAgain();
    uvosim::driveByTarget(uvosim::controller(), 10)->info.powerState = 3;
    // With true as the second argument the command stops at its question, and the answer holds
    // what was printed until then and the kind of warning.
    const Answer question = line("PHYERRORLOG 1 DEVICE ALL", true);
    EXPECT_EQ(question.warningType, 1);
    EXPECT_TRUE(
        question.text.ends_with("Power management is active on the drive, channel: 0 device: 10.\n"
                                "This will cause the drive to spin up.\n"
                                "Press y, then ENTER to continue or press ENTER to abort: "))
        << question.text;
    // Without questions the same command goes through, and it must not mention the spin-up either.
    const Answer unasked = line("PHYERRORLOG 1 DEVICE ALL");
    EXPECT_NE(unasked.text.find(": SN08\n"), std::string::npos);
    EXPECT_EQ(unasked.text.find("spin up"), std::string::npos);
}

TEST_F(SasCommands, SendRequestsToExpanders) {
    // requests is how many SMP requests the words may cause. PHYs 0 to 11 exist, so 11-13 sends
    // three and fails for the last two, and 12 sends one and fails. The reversed range 5-2 is
    // empty: nothing is sent and the command succeeds. Words that are refused with 3, such as a
    // range up to 4294967295, must not send anything. The "e" in the ASCII row is the byte 0x65, a
    // count of 101.
    const struct {
        const char* line;
        int value;
        std::size_t requests;
        const char* text;
    } cases[] = {
        {"SMP 1 0 RGR", 0, 1, "Number of PHYs     : 12\n"},
        {"SMP 1 0 rmr rawhex", 0, 1, "Vendor ID                    : SIMULATE\n"},
        {"SMP 1 0 DR 0-3", 0, 4, "PHY Identifier                    : 3\n"},
        {"SMP 1 0 RPELR 3,1 ascii", 0, 2, ". . . . . e \n"},
        {"SMP 1 0 DR 5-2", 0, 0, "successfully"},
        {"SMP 1 0 RPELR 12", 1, 1, "\nThe PHY Identifier does not exist\n"},
        {"SMP 1 0 DR 11-13 rawhex", 1, 3, "00 00 \n\n\nCommand failed.\n"},
        {"SMP 1 7 RGR", 2, 0, "\nInvalid Expander ID in the Command\n"},
        {"SMP 1 0 DR 1,4,x", 3, 0, ""},
        {"SMP 1 0 DR 1,,4", 3, 0, ""},
        {"SMP 1 0 DR", 3, 0, ""},
        {"SMP 1 0 RGR foo", 3, 0, ""},
        {"SMP 1 0 DR 0-4294967295", 3, 0, ""},
    };
    for (const auto& row : cases) {
        const Answer answer = line(row.line);
        EXPECT_EQ(answer.value, row.value) << row.line;
        EXPECT_NE(answer.text.find(row.text), std::string::npos) << row.line << "\n" << answer.text;
        const auto requests = log();
        // The log also holds the other requests of the command, so both words have to match for
        // one to count as a request to an expander.
        EXPECT_EQ(std::ranges::count_if(requests, [](const auto& one) { return one.fib.word(1) == 1000 && one.fib.word(2) == 4; }),
                  static_cast<std::ptrdiff_t>(row.requests))
            << row.line;
    }
}

// The preset without expanders to ask. All three commands have to fail with 1 there, rather than
// report an empty list.
struct SmallController : CommandLine {
    SmallController() : CommandLine("small") {}
};

TEST_F(SmallController, RefusesRequestsToExpanders) {
    for (const char* words : {"SMP 1 0 RGR", "EXPANDERLIST 1", "PHYERRORLOG 1 EXPANDER 0 ALL"}) EXPECT_EQ(line(words).value, 1) << words;
}

} // namespace
