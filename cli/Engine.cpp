/*
 * Takes one command line from its words to its exit status. prepare() picks the command and opens
 * the library, and has to return true before the command is started. executeOrShowHelp() then runs
 * it and folds returned codes, thrown ones and library results into a single dispatch code.
 * processReturnCode() and writeEventLogEntry() turn that code into a closing by the same lookup,
 * so the screen and the event log agree. What the steps share travels in Run.
 */
#include "cli/Engine.h"

#include <algorithm>
#include <array>
#include <exception>

#include "RaidLib/QorLib.h"
#include "cli/Failure.h"
#include "storlib/os/rir_status.h"

namespace {

struct Closing {
    int code;
    const char* text;
    int value;          // the exit status
    const char* status; // in the event log; null: the command wrote its own line
    unsigned number;    // beside the status
};

constexpr const char* completed = "\nCommand completed successfully.\n";
constexpr const char* failed = "\nCommand failed.\n";

// Searched by code, so the order is free but for the first row, which closingOfCall() takes by its
// index as the plain success. cmdFailed and cmdLibraryResult have no row: closingOf() makes up the
// one and works out the other from the library's result.
constexpr auto closings = std::to_array<Closing>({
    {cmdCompleted, completed, exitCompleted, "success", 0},
    {cmdAborted, "\nCommand aborted.\n", exitAborted, "aborted", 2},
    {cmdInvalidArguments, "", 3, "invalid arguments", 3},
    {cmdNotLegal, "Operation currently not legal.\n", 4, "unsupported", 4},
    {cmdInvalidController, "Invalid controller number.\n", 6, "invalid adapter", 6},
    {cmdFlashed, completed, exitCompleted, nullptr, 0},
    {cmdFlashFailed, failed, exitFailed, nullptr, 0},
    {cmdFlashUnfinished, failed, 16, nullptr, 0},
    {cmdNoPerformanceMode, failed, 17, "failure", 1},
    {cmdNoPowerManagement, failed, 18, "failure", 1},
    {cmdNoTessel, failed, 19, "failure", 1},
    {cmdConfigFailed, "\nCommand failed.", exitFailed, "Command failed.", 1},
    {cmdConfigDone, "\nCommand completed successfully. No reboot required.", exitCompleted,
     "Command completed successfully. No reboot required.", 0},
    {cmdConfigNeedsReboot, "\nCommand completed successfully. Reboot required.", exitRebootRequired,
     "Command completed successfully. Reboot required.", 2},
    {cmdAwaitsCaller, "", exitCompleted, "failure", 1},
});

// A command may announce a library result without having recorded one; that counts as
// retNotSupported.
Ret resultOf(const Run& run) { return run.returnCodes.value_or(Ret(retNotSupported)); }

// Of cmdLibraryResult.
Closing closingOfCall(const Ret& ret) {
    const int status = ret.getAPIReturn();
    // The two verify statuses close as a success although the call itself did not return
    // retSuccess.
    if (ret.getReturn() == retSuccess || status == RIR_STS_VERIFY_ALREADY_RUNNING || status == RIR_STS_VERIFY_NOT_RUNNING)
        return closings[0];
    // Exit status 0 with a warning instead of the usual text. Since the value is exitCompleted,
    // processReturnCode() puts no error sentence in front.
    if (status == RIR_STS_SCRUB_NO_MEMORY || status == RIR_STS_CLEAR_NO_MEMORY) {
        return {cmdLibraryResult,
                "The initialization task on the logical device failed to start due to insufficient controller resources.\n"
                "You must start the task manually at a later time.\n"
                "If you choose to Clear the logical device,\n"
                "you must allow the task to finish before storing any data on the logical device\n",
                exitCompleted, "success", 0};
    }
    // Only the event log tells the two failures apart: 0x10 for an unfit image, 1 for the rest.
    // The exit status is 1 for both.
    return {cmdLibraryResult, failed, exitFailed, "failure", isUnfitImage(ret) ? 0x10u : 1u};
}

Closing closingOf(const Run& run, int code) {
    if (code == cmdLibraryResult) return closingOfCall(resultOf(run));
    const auto row = std::ranges::find(closings, code, &Closing::code);
    return row != closings.end() ? *row : Closing{code, failed, exitFailed, "failure", 1};
}

void showHelp(Run& run) {
    if (run.command) {
        run.out.write(run.command->usage);
    } else {
        showCommandList(run);
    }
}

} // namespace

// Takes one word for each call: a line that ends in "nologs noprompt" needs two calls, and the
// third returns false. The words must not be empty, because back() needs an element.
bool takeOption(Run& run) {
    if (same(run.words.back(), "noprompt")) {
        run.prompt = false;
    } else if (same(run.words.back(), "nologs")) {
        run.log.disableZentLog = true;
    } else {
        return false;
    }
    run.words.pop_back();
    return true;
}

bool prepare(Run& run) {
    if (run.words.size() < 2) {
        showCommandList(run);
        return false;
    }
    const auto rows = commandRows();
    const auto row = std::ranges::find_if(rows, [&](const CommandRow& command) { return same(run.words[1], command.keyword); });
    run.command = row != rows.end() ? &row->get() : nullptr;
    const unsigned traits = run.command ? run.command->traits : 0;
    // An unknown keyword has no traits, so alone it ends here with the command list. With more
    // words behind it, it passes, and executeOrShowHelp() refuses it after the library was opened.
    if (run.words.size() == 2 && !(traits & RunsAlone)) {
        showHelp(run);
        return false;
    }
    try {
        run.library = std::make_unique<QorLib>();
    } catch (const std::exception&) {
        run.out.write("Error, cannot load library.\n");
        return false;
    }
    if (traits & ReadsAnew)
        run.library->setSystem(RefSystem(run.library->newSystem())); // an empty one, which can count the controllers
    else
        ZentFunction::takeSnapshot(run);
    std::uint32_t count = 0;
    // A count that fails is shown as 0 and does not stop the command.
    if (run.library->getControllerCount(count).getReturn() != retSuccess) count = 0;
    run.out.print("Controllers found: %u\n", count);
    return true;
}

int executeOrShowHelp(Run& run) {
    if (!run.command) {
        showCommandList(run);
        return cmdFailed;
    }
    try {
        Words words(run);
        const int code = run.command->make(run)->start(words);
        // Only cmdCompleted gives way to the recorded result; any other code stands, whatever the
        // library calls returned.
        return code == cmdCompleted && run.returnCodes ? cmdLibraryResult : code; // a failure on the way counts
    } catch (const Stop& stop) {
        if (stop.code == cmdInvalidArguments) {
            run.out.write("Invalid arguments.\n");
            // Outside developer mode the usage would give away a hidden command, so the list that
            // leaves it out is shown instead.
            if (run.command->traits & Hidden && !run.developer) {
                showCommandList(run);
            } else {
                run.out.print("\n%s", run.command->usage);
            }
        }
        return stop.code;
    } catch (...) {
        // Replaces what the calls had recorded, so the closing explains the exception and not an
        // earlier result.
        run.returnCodes = Ret(retException);
        return cmdLibraryResult;
    }
}

int processReturnCode(Run& run, int code) {
    const Closing closing = closingOf(run, code);
    if (code == cmdLibraryResult && closing.value != exitCompleted) {
        const Ret ret = resultOf(run);
        // Either function also writes to the error log, so it is called once for each closing.
        const auto explain = ret.getReturn() == retErrorTunable ? getErrorTunableErrorMessage : getErrorMessage;
        run.out.print("%s\n", explain(run, ret).c_str());
    }
    run.out.write(closing.text);
    return closing.value;
}

void printBanner(Out& out) {
    out.write(
        "  | ZENT |  Velmora by WYX uniform command line interface\n"
        "  | ZENT |  Version 1.08 (B21375)\n"
        "  | ZENT |  (c) WYX\n"
        "  | ZENT |  All rights reserved.\n\n");
}

void showCommandList(Run& run) {
    run.out.write("\n");
    printBanner(run.out);
    for (const CommandRow& row : commandRows())
        if (run.developer || !(row.traits & Hidden)) run.out.write(row.menuEntry);
    run.out.write("\n");
}

void writeEventLogEntry(const Run& run, int code, const std::string& action) {
    const Closing closing = closingOf(run, code);
    if (!closing.status) return;
    // The action is cut to 103 characters before the comma is added. Action "X" with cmdNotLegal
    // gives "X, Status: unsupported, ReturnCode: 0x4". The number is the table's own, not the exit
    // status: cmdNoTessel exits with 19 but logs 0x1.
    const std::string start = action.empty() ? "" : action.substr(0, 103) + ", ";
    run.log.event(start + formatted("Status: %s, ReturnCode: 0x%X", closing.status, closing.number));
}
