// SCSI commands typed by a person: which words make a command, what is sent, and what comes back.
#include "tests/cli/CommandLine.h"

namespace {

// Every line typed must give an exact number of requests, so a refusal is proved by the count
// staying at 0 and not just by its message. The tests compare the count after one line after
// another without resetting it, which works only because log() starts afresh with each line.
struct Passthrough : CommandLine {
    std::size_t requests() const {
        const auto all = log();
        return static_cast<std::size_t>(std::ranges::count(all, 0x4204Cu, &uvosim::Sent::request));
    }
};

TEST_F(Passthrough, InfersDirectionAndLength) {
    write("/data", "0123456789");
    // Where no length is typed it comes from the command bytes: 24 hex in the first INQUIRY is 36
    // bytes, while "read 8" overrules it. For data going out, 0A asks for the 10 bytes that /data
    // holds and 0B for one more than there is, so that row ends before anything is sent. Malformed
    // lines give 3, with no request.
    const struct {
        const char* line;
        int value;
        std::size_t requests;
        const char* text;
    } cases[] = {
        {"[ 00 00 00 00 00 00 ]", 0, 1, "completed successfully"},
        {"[12 00 00 00 24 00]", 0, 1, "Bytes read from device: 36\n0000: 02060000"},
        {"read 8 [ 12 00 00 00 24 00 ]", 0, 1, "Bytes read from device: 8\n"},
        {"[ 12 00 00 00 08 00 ] rawhex", 0, 1, "00 00 06 02 5b 00 00 02 \n"},
        {"readwithsense [ 12 00 00 00 08 00 ]", 0, 1, "Sense data bytes from device: 30\n"},
        {"[ 25 00 00 00 00 00 00 00 00 00 ]", 0, 1, "Bytes read from device: 8\n"},
        {"notransfer [ 1D 00 00 00 00 00 ]", 0, 1, ""},
        {"[ 1D 00 00 00 0A 00 ] /data", 0, 1, ""},
        {"[ 1D 00 00 00 0B 00 ] /data", 2, 0, "Insufficient data read from data file.\n"},
        {"[ 1D 00 00 00 0A 00 ] /missing", 2, 0, "Data file not found.\n"},
        {"[ 1D 00 00 00 0A 00 ]", 3, 0, ""},
        {"[ 88 00 00 00 00 00 00 00 00 00 FF FF FF FF 00 00 ]", 2, 0, "is greater than the max supported value of "},
        {"[ F7 00 00 00 00 00 ]", 3, 0, ""}, // unknown, so what it transfers must be said
        {"read [ F7 00 00 00 00 00 ]", 3, 0, ""},
        {"read 4 [ F7 00 00 00 00 00 ]", 1, 1, "00000000"}, // the drive does not know it either
        {"[ 12A 00 00 00 24 00 ]", 3, 0, ""},
        {"[ 12 00 00 00 24 ]", 3, 0, ""},
        {"[ 12 00 00 00 24 00", 3, 0, ""},
        {"12 00 00 00 24 00 ]", 3, 0, ""},
    };
    for (const auto& row : cases) {
        const Answer answer = line(std::string("PASSTHROUGH 1 0 10 ") + row.line);
        EXPECT_EQ(answer.value, row.value) << row.line << "\n" << answer.text;
        EXPECT_EQ(requests(), row.requests) << row.line;
        // An empty text is found in any answer, so those rows check only the value and the number
        // of requests.
        EXPECT_NE(answer.text.find(row.text), std::string::npos) << row.line << "\n" << answer.text;
    }
}

TEST_F(Passthrough, CountsInTheBlocksOfTheDrive) {
    does({"insert", "20", "sas", "100000", "4096"});
    // The command asks for 2 blocks. That is 2 * 4096 = 8192 bytes on device 20 and 2 * 512 = 1024
    // on device 10, so one line for both must work out the length for each device separately.
    for (const auto& [devices, sizes] : {std::pair("20", "8192\n"), std::pair("10,20", "1024\n")}) {
        const std::string text = line(std::string("PASSTHROUGH 1 0 ") + devices + " [ 28 00 00 00 00 00 00 00 02 00 ]").text;
        EXPECT_NE(text.find(std::string("Bytes read from device: ") + sizes), std::string::npos) << text;
        EXPECT_NE(text.find("Bytes read from device: 8192\n"), std::string::npos) << text;
    }
}

TEST_F(Passthrough, GoesThroughTheListOfDevices) {
    const std::string inquiry = " [ 12 00 00 00 04 00 ]";
    const Answer several = line("PASSTHROUGH 1 0 5-9" + inquiry);
    EXPECT_EQ(several.value, 0);
    EXPECT_EQ(requests(), 2u); // there are no devices below 8
    const std::string answer = "Bytes read from device: 4\n0000: 02060000 :     \n\n";
    // The second answer may follow directly or after a line that begins with "CDB: ", so both
    // layouts pass.
    EXPECT_TRUE(several.text.starts_with(answer + "CDB: ") || several.text.starts_with(answer + answer)) << several.text;

    // A range that runs backwards is empty and still succeeds with nothing sent. Devices named one
    // by one must exist, or the value is 2, and a range up to 256 is refused like a malformed
    // line.
    EXPECT_EQ(line("PASSTHROUGH 1 0 5-3" + inquiry).value, 0);
    EXPECT_EQ(requests(), 0u);
    EXPECT_EQ(line("PASSTHROUGH 1 0 1,2" + inquiry).value, 2);
    EXPECT_EQ(line("PASSTHROUGH 1 0 0-256" + inquiry).value, 3);

    // With true as second argument the line only asks: the command is shown and nothing reaches
    // the drive.
    const Answer question = line("PASSTHROUGH 1 0 10" + inquiry, true);
    EXPECT_EQ(question.warningType, 1);
    EXPECT_EQ(requests(), 0u);
    EXPECT_TRUE(
        question.text.ends_with("CDB: 12 00 00 00 04 00 \n\n\nAre you sure you want to continue?\n"
                                "Press y, then ENTER to continue or press ENTER to abort: "))
        << question.text;
}

} // namespace
