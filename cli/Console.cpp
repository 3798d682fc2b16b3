/*
 * Runs one command line from the check of the user's rights to the exit code. The words are copied
 * into a Run, masked in the process's own arguments, and stripped of options from the end; what
 * remains is prepared and executed. The engine's result code is then turned into an exit code and
 * entered in the event log. All steps share the Run, and the library's logging is settled before
 * prepare().
 */
#include "cli/Console.h"

#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>

#include "RaidLib/QorLib.h"
#include "cli/Engine.h"
#include "cli/Failure.h"
#include "cli/HeldSignals.h"
#include "storlib/os/rir_status.h"

namespace {

// The effective user counts, not the one who started the process.
bool hasAdminAuthority() { return geteuid() == 0; }

// Consumes "echo", or "eventlog" or "errorlog" with the file that may follow, at the end of the line.
bool takeConsoleOption(Run& run, const std::string& echo) {
    std::vector<std::string>& words = run.words;
    const auto log = [&](const std::string& word) {
        return same(word, "eventlog") ? &run.log.userEventLog : same(word, "errorlog") ? &run.log.userErrorLog : nullptr;
    };
    if (same(words.back(), "echo")) {
        run.log.zentprintf(streamOutput, echo);
    } else if (!log(words.back())) {
        // More than two words are needed, so that the program's own name is not taken for an
        // option. For "eventlog a.txt" at the end, a.txt becomes the file and both words go; a
        // bare "eventlog" goes alone and leaves the file name as it was.
        std::string* own = words.size() > 2 ? log(words[words.size() - 2]) : nullptr;
        if (!own) return false;
        *own = words.back();
        words.pop_back();
    }
    words.pop_back();
    return true;
}

// The firmware update of a drive sends too many requests for the library's logs, unless they are wanted.
bool silencesLibrary(const std::vector<std::string>& words) {
    if (words.size() < 2 || !same(words[1], "IMAGEUPDATE")) return false;
    // The word forcelog counts only in a line of 9 to 11 words, from index 8 on. The length test
    // comes first because begin() + 8 is not valid in a shorter list.
    return words.size() < 9 || words.size() > 11 ||
           std::none_of(words.begin() + 8, words.end(), [](const std::string& word) { return same(word, "forcelog"); });
}

// An update goes on when nobody reads of it any more.
bool writesFirmware(const std::vector<std::string>& words) {
    return words.size() > 1 && (same(words[1], "ROMUPDATE") || same(words[1], "IMAGEUPDATE") || same(words[1], "EXPANDERUPGRADE"));
}

// Some library statuses get an exit code of their own and skip processReturnCode(); the rest go
// through it.
int closeConsole(Run& run, int code) {
    if (code == cmdLibraryResult && run.returnCodes && run.returnCodes->getReturn() != retSuccess) {
        const Ret& ret = *run.returnCodes;
        const int status = ret.getAPIReturn();
        if (status == RIR_STS_POOL_ADD_DIRTY || status == RIR_STS_POOL_REMOVE_DIRTY) return exitFailed;
        if (status == RIR_STS_TESSEL_LIST_EMPTY) {
            run.out.write(
                "\nFailed to enable Tessel write cache on the controller. Please make sure controller has the backup unit before enabling "
                "Tessel write caching\n");
            return exitFailed;
        }
        if (status == RIR_STS_RESCAN_RUNNING) {
            run.out.write("\nCommand aborted.\n");
            return exitAborted;
        }
    }
    const int value = processReturnCode(run, code);
    if (code == cmdConfigFailed || code == cmdConfigDone) run.out.write("\n");
    return value;
}

} // namespace

int consoleMain(int count, char** words, Out& out, bool terminal) {
    if (!hasAdminAuthority()) {
        std::fputs("qorconf: only the superuser may use it.\n", stderr);
        return exitAborted;
    }
    // Declared before the Run, which keeps a pointer to it, and so destroyed after it.
    HeldSignals signals; // until all is said
    Run run{.out = out, .words = std::vector<std::string>(words, words + count)};
    run.signals = &signals;
    run.terminal = terminal;
    if (count > 0) {
        const auto marked = [&](const char* mark) { return run.words[0].find(mark) != std::string::npos; };
        // A name with "-kovan" turns debug off but still sets developer; one with "-tirpo7" alone
        // sets both.
        run.debug = !marked("-kovan") && (marked("-tirpo7") || marked("-tirpo4"));
        run.developer = run.debug || marked("-kovan");
    }
    std::string echo;
    // Taken before options are removed, so the echo shows the whole line.
    const std::vector<std::string> masked = maskedWords(run.words);
    for (const std::string& word : masked) echo += word + " ";
    // Overwrites in place without a new terminator, so a masked word must not be longer than the
    // original. The Run has its own copies and keeps the real words.
    for (int i = 0; i < count; ++i) std::ranges::copy(masked[i], words[i]); // every user can read the arguments of a process
    while (run.words.size() >= 2 && (takeOption(run) || takeConsoleOption(run, echo))) {
    }
    // Comes after the options, since they may have named the log file.
    run.log.event(echo);

    // By default, writing to a closed pipe would end the process in the middle of an update.
    if (writesFirmware(run.words)) std::signal(SIGPIPE, SIG_IGN);
    if (run.log.disableZentLog || silencesLibrary(run.words)) QorLib().disableDebugLogs();
    int value = exitFailed;
    if (prepare(run)) {
        const int code = executeOrShowHelp(run);
        value = closeConsole(run, code);
        // Logs the engine's code, not the exit code. When prepare() fails no entry is written here
        // and exitFailed stands.
        writeEventLogEntry(run, code);
    }
    // The Run still holds the unmasked words, so they are wiped after their last use.
    wipe(run.words);
    return value;
}
