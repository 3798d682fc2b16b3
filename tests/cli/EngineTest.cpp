// From the words of a line to its text and value, and what all commands get from their base.
#include <algorithm>
#include <stdexcept>

#include "RaidLib/QorLib.h"
#include "cli/Engine.h"
#include "tests/cli/CommandLine.h"

namespace {

using EngineTest = CommandLine;

// The closing text of a failed command, which several tests below append to what they expect.
constexpr const char* failed = "\nCommand failed.\n";

TEST_F(EngineTest, AnswersLinesWithoutACommandToRun) {
    const std::string list = line("").text;
    const auto listed = std::ranges::count_if(commandRows(), [](const CommandRow& row) { return !(row.traits & Hidden); });
    // The list has eight bars of its own and one more for each command that is not hidden: with 50
    // such commands, 58 bars. A command that is missing or listed by mistake changes the count.
    EXPECT_EQ(std::ranges::count(list, '|'), 4 * 2 + listed);
    EXPECT_EQ(list.find("SLOTCONFIG"), std::string::npos); // hidden
    const struct {
        const char* line;
        int value;
        std::string text;
    } cases[] = {
        {"", 1, list},
        {"noprompt", 1, list},
        {"nonsense", 1, list},
        {"nonsense 1 nologs noprompt", 1, "Controllers found: 1\n" + list + failed},
        {"copyBack 2 on", 6, "Controllers found: 1\nInvalid controller number.\n"},
        {"COPYBACK 0 on", 6, "Controllers found: 1\nInvalid controller number.\n"},
    };
    // A line with nothing but noprompt counts as empty. As soon as a controller number follows,
    // the controllers are counted first, even for an unknown command. Numbers start at 1, so with
    // one controller both 0 and 2 give value 6.
    for (const auto& row : cases) {
        const Answer answer = line(row.line);
        EXPECT_EQ(answer.value, row.value) << row.line;
        EXPECT_EQ(answer.text, row.text) << row.line;
    }
}

TEST_F(EngineTest, ShowsTheUsageAfterWrongWords) {
    const Answer alone = line("COPYBACK");
    EXPECT_EQ(alone.value, 1);
    EXPECT_TRUE(alone.text.starts_with(" Usage: COPYBACK <Controller#> <on|off> [nologs]\n")) << alone.text;
    // With words after the name the value is 3, not the 1 of the name alone. 4294967297 is 2^32 +
    // 1 and would become the valid controller 1 if it were cut to 32 bits.
    for (const char* words :
         {"COPYBACK 1", "COPYBACK 1 maybe", "COPYBACK 1 on on", "COPYBACK 4294967297 off", "COPYBACK -1 off", "SETVMCREDENTIAL a b"})
        EXPECT_EQ(line(words).value, 3) << words;
    EXPECT_EQ(line("COPYBACK 1 on on").text, "Controllers found: 1\nInvalid arguments.\n\n" + alone.text);
    // The words are handed over one by one here, so that an empty one stays a word of its own and
    // is refused.
    EXPECT_EQ(executeCommand({"COPYBACK", "", "on"}, false).value, 3);
}

TEST_F(EngineTest, ChangesASettingOnce) {
    const Answer changed = line("copyback 1 ON");
    EXPECT_EQ(changed.value, 0);
    EXPECT_EQ(changed.text, "Controllers found: 1\n\nCommand completed successfully.\n");
    // The second line sees the setting that the first one left on the controller, and so ends with
    // 2 instead of 0.
    const Answer again = line("copyback 1 on");
    EXPECT_EQ(again.value, 2);
    EXPECT_EQ(again.text, "Controllers found: 1\nCopy back is already turned On.\n\nCommand aborted.\n");
}

// A command that does what a test wants, on an open library.
class CommandBase : public CommandLine {
protected:
    // The using declarations open the helpers of ZentFunction to the lambdas of the tests, which
    // are not members of the class.
    struct Probe : ZentFunction {
        using ZentFunction::Bound, ZentFunction::confirm, ZentFunction::controller, ZentFunction::done, ZentFunction::drives,
            ZentFunction::find, ZentFunction::keepText, ZentFunction::logicalDrive, ZentFunction::print, ZentFunction::refuse;
        using ZentFunction::ZentFunction;
        int execute(Words& words) override { return body(*this, words); }
        // Static because the object is created through the row's make<Probe>, where a test has no
        // chance to hand it a function. It has to be set before each run.
        static inline std::function<int(Probe&, Words&)> body;
    };

    // Returns the code of the dispatch, before processReturnCode turns it into the value of the
    // line. Text and return codes of an earlier run are cleared, but the flags and words of run
    // stay as the test left them.
    int runs(std::function<int(Probe&, Words&)> body) {
        Probe::body = std::move(body);
        out.text.clear();
        run.returnCodes.reset();
        return executeOrShowHelp(run);
    }

    // These tests bypass the normal way of a line, so the library is opened, the configuration
    // read and the command chosen here.
    CommandBase() {
        run.library = std::make_unique<QorLib>();
        run.library->getSystemConfig();
        run.command = &row;
    }

    // Row and out stand before run because run refers to them: members are built in this order and
    // destroyed in reverse. Among the words, drive 10 is named twice, with drive 11 in the other
    // notation between.
    const CommandRow row{"PROBE", make<Probe>, "", "the usage\n", Hidden};
    TextOut out;
    ::Run run{.out = out, .words = {"qorconf", "PROBE", "1", "0,10", "0", "11", "0,10"}};
};

TEST_F(CommandBase, AsksBeforeWhatCannotBeUndone) {
    bool acted = false;
    const auto body = [&](Probe& command, Words&) {
        command.print("first");
        command.keepText();
        command.print("second");
        command.confirm("Really?\n");
        acted = true;
        return 0;
    };
    // With the flag set, confirm ends the run with 256: nothing after it is executed, and the text
    // printed so far is shown together with the question.
    run.inputWarningFlag = true;
    EXPECT_EQ(runs(body), 256);
    EXPECT_FALSE(acted);
    EXPECT_EQ(run.outputWarningFlag, 1);
    EXPECT_EQ(out.text, "firstsecondReally?\nPress y, then ENTER to continue or press ENTER to abort: ");

    // The input flag is still set, but without a prompt confirm lets the command go on. The text
    // since keepText, "second" and the question, is dropped, and "first" remains.
    run.prompt = false;
    EXPECT_EQ(runs(body), 0);
    EXPECT_TRUE(acted);
    EXPECT_EQ(out.text, "first");
}

TEST_F(CommandBase, ReportsTheFirstFailureOfSeveralCalls) {
    Ret full;
    full.setApiError(17);
    const auto closing = [&](std::initializer_list<Ret> calls) {
        // The body returns 5, yet the results below are 1 or 0: what was passed to done decides,
        // not the returned number.
        const int code = runs([&](Probe& command, Words&) {
            for (const Ret& ret : calls) command.done(ret);
            return 5;
        });
        // The text is copied when the pair is built, after both arguments are evaluated, so it
        // includes what processReturnCode adds.
        return std::pair(processReturnCode(run, code), out.text);
    };
    const std::string text = "The maximum number of logical devices has been exceeded for this controller.\n";
    // Of the two failures, 17 comes first and gives the text; neither the -1 nor the successes
    // around it replace it.
    EXPECT_EQ(closing({Ret(), full, Ret(-1), Ret()}), std::pair(1, text + failed));
    EXPECT_EQ(closing({Ret(), Ret()}), std::pair(0, std::string("\nCommand completed successfully.\n")));
    Ret tunable;
    tunable.setErrorTunableError(5, 5, 0, 693);
    EXPECT_EQ(closing({tunable}),
              std::pair(1, "The value for parameter (MAX_ALLOWED_CRC_ERROR_COUNT) can only take one value (5).\n" + std::string(failed)));
    full.setApiError(505); // runs already
    EXPECT_EQ(closing({full}).first, 0);
    EXPECT_TRUE(read("/var/log/ZentErr.log").find("QORCONF PROBE ERROR: The maximum number") != std::string::npos);

    // An exception does not leave the dispatcher: it becomes code 5, with retException as the
    // return code.
    EXPECT_EQ(runs([](Probe&, Words&) -> int { throw std::runtime_error("x"); }), 5);
    EXPECT_EQ(run.returnCodes, Ret(retException));
    EXPECT_EQ(runs([](Probe&, Words&) -> int { throw 6; }), 5); // whatever is thrown
}

TEST_F(CommandBase, ClosesByTheDispatchCode) {
    // Code, value and logged number can differ: 18 stays 18 for the caller but is logged as 0x1,
    // 22 becomes 2 in both, and 16 is not logged.
    const struct {
        int code, value;
        std::string text, logged;
    } cases[] = {
        {4, 4, "Operation currently not legal.\n", "Status: unsupported, ReturnCode: 0x4\n"},
        {7, 0, "\nCommand completed successfully.\n", ""},
        {16, 16, failed, ""},
        {18, 18, failed, "Status: failure, ReturnCode: 0x1\n"},
        {22, 2, "\nCommand completed successfully. Reboot required.",
         "Status: Command completed successfully. Reboot required., ReturnCode: 0x2\n"},
        {23, 1, failed, "Status: failure, ReturnCode: 0x1\n"},
    };
    for (const auto& [code, value, text, logged] : cases) {
        out.text.clear();
        // Starts the log afresh, so that a status found below belongs to this code.
        write("/var/log/ZentEvt.log", "0   \n");
        EXPECT_EQ(processReturnCode(run, code), value) << code;
        EXPECT_EQ(out.text, text) << code;
        writeEventLogEntry(run, code);
        const std::string log = read("/var/log/ZentEvt.log");
        // Without an entry find gives npos, which substr would answer with an exception. The
        // minimum turns it into the size and thus into an empty string.
        EXPECT_EQ(log.substr(std::min(log.find("Status"), log.size())), logged) << code;
    }
}

TEST_F(CommandBase, FindsOnlyObjectsOfTheClassThatWasAskedFor) {
    EXPECT_EQ(runs([](Probe& command, Words&) {
                  Adapter& adapter = command.controller(1);
                  EXPECT_EQ(command.find<LogicalDrive>(at(adapter, kUnset)), nullptr); // would be the controller
                  EXPECT_EQ(command.find<HardDrive>(at(adapter, {0, kUnset})), nullptr);
                  EXPECT_EQ(command.find<HardDrive>(at(adapter, {0, 10}))->getPhysicalDeviceID(), 10u);
                  EXPECT_EQ(command.logicalDrive(adapter, 1, Probe::Bound::ByMode).getLogicalDriveID(), 1u);
                  // No number was given, so this call refuses with 2 and the return of 0 is not
                  // reached. The number in the message is kUnset itself.
                  command.logicalDrive(adapter, kUnset, Probe::Bound::TopLevel);
                  return 0;
              }),
              2);
    EXPECT_EQ(out.text, "Logical device 2147483647 does not exist.\n");
}

TEST_F(CommandBase, RefusesADriveThatIsNamedTwice) {
    // Here 3 is the value of a usage error. In the run after pop_back the 2 is the number of
    // drives found, 10 and 11, and not a refusal.
    EXPECT_EQ(runs([](Probe& command, Words& words) { return static_cast<int>(command.drives(words, "twice\n").size()); }), 3);
    EXPECT_TRUE(out.text.starts_with("twice\nInvalid arguments.\n\n  | ZENT |")) << out.text; // the command is hidden
    run.words.pop_back();
    EXPECT_EQ(runs([](Probe& command, Words& words) { return static_cast<int>(command.drives(words, "").size()); }), 2);
}

} // namespace
