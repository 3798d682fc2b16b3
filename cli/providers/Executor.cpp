#include "cli/providers/Executor.h"

#include <utility>

#include "RaidLib/Targets.h"
#include "cli/Engine.h"

namespace {

// The last question that a caller got back, and how everything was arranged then. The answer is the same line without a question.
struct {
    std::vector<std::string> words; // without passwords
    Arrangement arrangement;
} question;

Arrangement arrangementNow(const Run& run) {
    Arrangement all;
    if (System* system = run.library->getSystem())
        for (Adapter* controller : each<Adapter>(system, false)) all.merge(arrangementOf(*controller));
    return all;
}

// False when the line answers a question that was about something else.
bool mayRun(Run& run, const std::vector<std::string>& words) {
    if ((run.prompt && run.inputWarningFlag) || words != question.words) return true;
    question.words.clear();
    if (std::exchange(question.arrangement, {}) == arrangementNow(run)) return true;
    run.out.write("\nDrives or logical devices have changed since the question was asked, or cannot be read. Please check and repeat.\n");
    return false;
}

} // namespace

Answer executeCommand(std::vector<std::string> words, bool warningFlag, const std::function<void(const std::string&)>& trace) {
    const auto say = [&](const std::string& line) {
        if (trace) trace(line);
    };
    TextOut text;
    Run run{.out = text, .words = std::move(words)};
    run.words.insert(run.words.begin(), "qorconf");
    run.inputWarningFlag = warningFlag;
    while (run.words.size() > 2 && takeOption(run)) {
    }

    Answer answer;
    answer.value = exitFailed;
    if (prepare(run)) {
        say("Invoking executeOrShowHelp");
        const std::vector<std::string> masked = maskedWords(run.words);
        const int code = mayRun(run, masked) ? executeOrShowHelp(run) : int{cmdAborted};
        if (run.outputWarningFlag == warningQuestion) question = {masked, arrangementNow(run)};
        say(formatted("Completed executeOrShowHelp, rc = %d", code));
        answer.value = processReturnCode(run, code);
    }
    wipe(run.words); // one of them may be a password
    answer.warningType = run.outputWarningFlag;
    answer.text = std::move(text.text);
    say(answer.text);
    return answer;
}
