// The tool as a program: the option words at the end of the line, its logs and its exit status.
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <iterator>

#include "cli/Console.h"
#include "tests/api/FirmwareImage.h"
#include "tests/cimcache/FailingDriver.h"
#include "tests/cli/CommandLine.h"

namespace {

// A person at a terminal: the answer to each question comes after something else has happened on the host.
struct Asked : TextOut {
    // Puts the real standard input back, since later tests in the same process would otherwise
    // read from the pipe.
    ~Asked() override {
        if (usual >= 0) dup2(usual, STDIN_FILENO), close(usual), close(keys);
    }
    // Swaps standard input for the read end of a pipe whose write end stays in keys. Call it once
    // per object: a second call would save the pipe as the usual input and lose the real one.
    // Later changes go through meanwhile.
    void sitDown(std::function<void()> before) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        usual = dup(STDIN_FILENO);
        dup2(ends[0], STDIN_FILENO);
        close(ends[0]);
        keys = ends[1];
        meanwhile = std::move(before);
    }
    // A question is recognised by this one piece of text, so its closing "to abort: " has to
    // arrive in the same write as any "Type 'yes'". Before sitDown keys is -1 and text is merely
    // collected.
    void write(std::string_view more) override {
        TextOut::write(more);
        if (keys < 0 || !more.ends_with("to abort: ")) return;
        ++questions;
        // Runs inside the program's own output call, so the change is complete before the program
        // can read an answer.
        meanwhile();
        const std::string_view answer = more.find("Type 'yes'") == more.npos ? "y\n" : "yes\n";
        EXPECT_EQ(::write(keys, answer.data(), answer.size()), std::ssize(answer));
    }
    std::function<void()> meanwhile;
    int keys = -1, usual = -1, questions = 0;
};

class ConsoleTest : public CommandLine {
protected:
    int program(std::vector<std::string> words, const char* name = "qorconf", bool terminal = false) {
        words.insert(words.begin(), name);
        // The pointers handed over lead into these strings, so they live in the fixture: a test
        // can look afterwards at what the program wrote over its own arguments.
        arguments = std::move(words);
        std::vector<char*> pointers;
        for (std::string& word : arguments) pointers.push_back(word.data());
        out.text.clear();
        return consoleMain(static_cast<int>(pointers.size()), pointers.data(), *shown, terminal);
    }
    // In a process of its own, which somebody ends when a request to the controller is due.
    void endedProgram(const std::vector<std::string>& words, const std::function<bool()>& isDue) {
        const pid_t child = fork();
        if (child == 0) {
            // kill returns 0 when the signal is sent, which makes the condition false: the request
            // is not made to fail, and the program alone decides when the signal takes effect.
            FailingDriver::fails = [&] { return isDue() && kill(getpid(), SIGTERM) != 0; };
            FileOut text(std::fopen((folder + "/tmp/text").c_str(), "w"));
            shown = &text;
            // Leaves without the destructors and exit handlers that belong to the parent's test
            // run. A program that gets here has ended normally, and the parent's check for SIGTERM
            // fails.
            _exit(program(words));
        }
        int state = 0;
        ASSERT_EQ(waitpid(child, &state, 0), child);
        EXPECT_TRUE(WIFSIGNALED(state) && WTERMSIG(state) == SIGTERM) << words[0];
    }
    bool logged(const std::string& text, const std::string& file = "/var/log/ZentEvt.log") {
        return read(file).find(text) != std::string::npos;
    }
    Asked out;
    Out* shown = &out;
    std::vector<std::string> arguments; // as other users see them afterwards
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

// The password has to be found in misspelt, incomplete and disordered commands too, because a
// refused line can be logged as well. Each character becomes one star: "open sesame" is a single
// word of 11 characters and gives 11 stars, "sesame" gives 6.
TEST_F(ConsoleTest, KeepsPasswordsOutOfTheLogs) {
    program({"ataPassword", "9", "SET", "open sesame", "0", "10"});
    program({"ATAPASSWORD", "set", "sesame", "0", "10"}); // without the controller
    program({"ATAPASSWORD", "9", "sett", "sesame", "0", "10"});
    program({"TASK", "START", "9", "DEVICE", "0", "10", "SecureErase", "sesame"});
    program({"atapasword", "9", "SET", "sesame", "0", "10"});
    program({"9", "atapassword", "SET", "0", "10", "sesame"});
    program({"ATAPASSWORD", "9", "SET", "0", "10", "sesame"});
    program({"TASK", "START", "9", "DEVICE", "0", "10", "secureerasee", "sesame"});
    program({"SETVMCREDENTIAL", "ip", "root", "sesame"}); // without the port
    program({"SETVMCREDENTIAL", "ip", "5989", "root", "sesame"});
    EXPECT_TRUE(logged("qorconf ataPassword 9 SET *********** 0 10"));
    EXPECT_TRUE(logged("SecureErase ******"));
    EXPECT_FALSE(logged("sesame"));
    // Index 5 is the last word of the command just run, with the program name at 0. The stars
    // stand in the argument memory itself, not just in the log.
    EXPECT_EQ(arguments[5], "******");
}

TEST_F(ConsoleTest, ActsOnWhatWasAskedAbout) {
    does({"prop", "25", "off"}); // a controller that has JBODs
    const auto mount = [&](const char* table) { return [this, table] { write("/etc/mtab", table); }; };
    const auto run = [&](const char* text) { return [this, text] { EXPECT_EQ(line(text).value, 0) << text; }; };
    const std::uint32_t data[] = {1, 0x10001, 0}; // logical device 1
    write("/dev/sdb", "UVOD" + std::string(reinterpret_cast<const char*>(data), sizeof data));
    // Each row makes the answer stale: the drive gets used, becomes a JBOD or a spare, or the disk
    // is mounted. undo must restore the start, because a row runs twice and the next one builds on
    // it. The first undo names 3, the number its create receives.
    const struct {
        const char* asked;
        std::function<void()> meanwhile, undo;
    } cases[] = {
        {"TASK START 1 DEVICE 0 14 clear", run("CREATE 1 LOGICALDRIVE 100 0 0 14 0 15"), run("DELETE 1 LOGICALDRIVE 3")},
        {"TASK START 1 DEVICE 0 14 clear", run("CREATE 1 JBOD 0 14"), run("DELETE 1 JBOD 0 14")},
        {"TASK START 1 DEVICE 0 14 clear", run("SETSTATE 1 DEVICE 0 14 HSP"), run("SETSTATE 1 DEVICE 0 14 RDY")},
        {"DELETE 1 LOGICALDRIVE 1", mount("/dev/sdb /data ext4 rw 0 0\n"), mount("")},
    };
    out.sitDown([] {});
    for (const auto& row : cases) {
        SCOPED_TRACE(row.asked);
        std::istringstream words(row.asked);
        const std::vector<std::string> list(std::istream_iterator<std::string>(words), {});
        out.meanwhile = row.meanwhile;
        EXPECT_EQ(program(list, "qorconf", true), 2) << out.text;
        EXPECT_NE(out.text.find("have changed since the question was asked"), std::string::npos) << out.text;
        row.undo();

        EXPECT_EQ(line(row.asked, true).warningType, warningQuestion); // a management station is asked, and answers by the line again
        row.meanwhile();
        const Answer answer = line(row.asked);
        EXPECT_EQ(answer.value, 2) << answer.text;
        EXPECT_NE(answer.text.find("have changed since the question was asked"), std::string::npos) << answer.text;
        row.undo();
    }
    // With nothing happening meanwhile the same command succeeds, which shows that the refusals
    // above came from the changes.
    out.meanwhile = [] {};
    EXPECT_EQ(program({"TASK", "START", "1", "DEVICE", "0", "14", "clear"}, "qorconf", true), 0) << out.text;
}

TEST_F(ConsoleTest, ActsOnWhatTheLastQuestionWasAbout) {
    out.sitDown([] {});
    ASSERT_EQ(program({"DELETE", "1", "LOGICALDRIVE", "1"}, "qorconf", true), 0) << out.text;
    // The first deletion shows how many questions one deletion asks. The counter runs on, so with
    // 2 questions each, last is 4 and the create waits for the fourth. A check against the state
    // at an earlier question would miss it.
    out.meanwhile = [&, last = 2 * out.questions] {
        EXPECT_TRUE(out.questions < last || line("CREATE 1 LOGICALDRIVE 100 0 0 14 0 15").value == 0);
    };
    EXPECT_EQ(program({"DELETE", "1", "LOGICALDRIVE", "0"}, "qorconf", true), 2) << out.text;
    EXPECT_TRUE(uvosim::controller().ld[0].use);
}

// Somebody ends the program, again and again, each time some requests to the controller later.
TEST_F(ConsoleTest, IsEndedOnlyBeforeOrAfterAnUpdate) {
    // The images hold 225 and 300 bytes, together the 525 that a complete ROMUPDATE must deliver.
    write("/tmp/fw01.ufi", Firmware{.images = {{1, bytes(225, 3)}, {2, bytes(300, 50)}}}.assembled());
    write("/tmp/image", bytes(4096, 1));
    const std::vector<std::string> lines[] = {{"ROMUPDATE", "1", "/tmp/fw"},
                                              {"IMAGEUPDATE", "1", "DEVICE", "0", "8", "1024", "/tmp/image"},
                                              {"EXPANDERUPGRADE", "1", "ENCLOSURE", "0", "30", "1024", "mfg", "/tmp/image"}};
    const auto fresh = std::make_unique<uvosim::State>(uvosim::controller());
    for (const auto& words : lines) {
        const auto requests = [&](const std::vector<std::string>& one) {
            return FailingDriver::during(FailingDriver::none, [&] { program(one); });
        };
        const int snapshot = requests({"GETVERSION", "1"}), all = requests(words);
        int finished = 0;
        // Skips as many requests as a plain GETVERSION needs and tries every seventh from there:
        // with counts of 40 and 61, k would be 40, 47 and 54. The first failure ends the loop.
        for (int k = snapshot; k < all && !HasFailure(); k += 7) {
            uvosim::Controller& c = uvosim::controller();
            static_cast<uvosim::State&>(c) = *fresh;
            c.flash[0].update = c.flash[1].update = {};
            endedProgram(words, [k, count = 0]() mutable { return count++ == k; });
            const std::uint32_t arrived = c.flash[0].update.arrived + c.flash[1].update.arrived + c.drive[0].update.arrived +
                                          uvosim::driveByTarget(c, 30)->update.arrived;
            EXPECT_TRUE(arrived == 0 || arrived == (words[0] == "ROMUPDATE" ? 525 : 4096)) << words[0] << ", request " << k;
            EXPECT_EQ(read("/tmp/text").ends_with("Command completed successfully.\n"), arrived != 0) << words[0] << ", request " << k;
            EXPECT_FALSE(c.drive[0].quiesced || c.flashArea);
            finished += arrived != 0;
        }
        // Without a round that got through to the update, the checks above would also hold for a
        // program that stops early every time.
        EXPECT_GT(finished, 0);
    }
}

TEST_F(ConsoleTest, IsNotEndedWhileTheHostsDisksStandStill) {
    // The signal comes at a request made while the pause is on, and the program must lift the
    // pause before it dies of the signal.
    endedProgram({"RESCAN", "1"}, [] { return uvosim::controller().pausedUntil != 0; });
    EXPECT_FALSE(uvosim::controller().pausedUntil);
}

TEST_F(ConsoleTest, GoesOnAfterItsOwnChanges) {
    uvosim::control({"new", folder + "/other", "small"});
    uvosim::useRoot(folder + "/other");
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE 100 0 0 8 0 9").value, 0);
    out.sitDown([] {});
    // Deleting the first logical device changes the configuration behind the next question. A
    // change the program made itself must not count as somebody else's, so the command finishes
    // with 0.
    EXPECT_EQ(program({"DELETE", "1", "LOGICALDRIVE", "ALL"}, "qorconf", true), 0) << out.text;
    EXPECT_EQ(out.questions, 4) << out.text;
    EXPECT_FALSE(uvosim::controller().ld[0].use || uvosim::controller().ld[1].use);
}

} // namespace
