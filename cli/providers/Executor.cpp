#include "cli/providers/Executor.h"

#include "cli/Engine.h"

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
        const int code = executeOrShowHelp(run);
        say(formatted("Completed executeOrShowHelp, rc = %d", code));
        answer.value = processReturnCode(run, code);
    }
    wipe(run.words); // one of them may be a password
    answer.warningType = run.outputWarningFlag;
    answer.text = std::move(text.text);
    say(answer.text);
    return answer;
}
