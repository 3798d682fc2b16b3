// The tool as a program: the option words at the end of the line, its logs and its exit status.
#include "cli/Console.h"
#include "tests/cli/CommandLine.h"

namespace {

class ConsoleTest : public CommandLine {
protected:
    int program(std::vector<std::string> words, const char* name = "qorconf") {
        words.insert(words.begin(), name);
        std::vector<char*> pointers;
        for (std::string& word : words) pointers.push_back(word.data());
        out.text.clear();
        return consoleMain(static_cast<int>(pointers.size()), pointers.data(), out);
    }
    bool logged(const std::string& text, const std::string& file = "/var/log/ZentEvt.log") {
        return read(file).find(text) != std::string::npos;
    }
    TextOut out;
};

TEST_F(ConsoleTest, ReadsOptionsInAnyOrder) {
    EXPECT_EQ(program({"COPYBACK", "1", "on", "nologs", "noprompt"}), 0);
    EXPECT_EQ(read("/var/log/ZentEvt.log"), "");
    EXPECT_EQ(program({"COPYBACK", "1", "on", "noprompt", "eventlog", "/var/log/my.log"}), 2);
    EXPECT_TRUE(logged("qorconf COPYBACK 1 on noprompt eventlog", "/var/log/my.log"));
    EXPECT_TRUE(logged("Status: aborted, ReturnCode: 0x2", "/var/log/my.log"));
    EXPECT_EQ(read("/var/log/ZentEvt.log"), "");
    EXPECT_EQ(program({"noprompt"}), 1);
    EXPECT_EQ(out.text.find("SLOTCONFIG"), std::string::npos);
    EXPECT_EQ(program({"x"}, "qorconf-kovan"), 1);
    EXPECT_NE(out.text.find("SLOTCONFIG"), std::string::npos);
}

TEST_F(ConsoleTest, PrintsDebugLinesOnlyUnderAMarkedName) {
    const std::vector<std::string> words = {"DELETE", "9", "JBOD", "0", "10"};
    program(words);
    EXPECT_EQ(out.text, "Controllers found: 1\nInvalid controller number.\n");
    program(words, "qorconf-tirpo7");
    EXPECT_EQ(out.text,
              "Controllers found: 1\nLoaded segment: 0,10\nDELETE: arguments valid\nDELETE: EXECUTING\nInvalid controller number.\n");
}

TEST_F(ConsoleTest, KeepsPasswordsOutOfTheLogs) {
    program({"ataPassword", "9", "SET", "open sesame", "0", "10"});
    program({"TASK", "START", "9", "DEVICE", "0", "10", "SecureErase", "sesame"});
    program({"SETVMCREDENTIAL", "ip", "5989", "root", "sesame"});
    EXPECT_TRUE(logged("qorconf ataPassword 9 SET *********** 0 10"));
    EXPECT_TRUE(logged("SecureErase ******"));
    EXPECT_FALSE(logged("sesame"));
}

} // namespace
