#include "cli/providers/Executor.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <utility>

#include "RaidLib/Targets.h"
#include "cli/Engine.h"
#include "cli/TextTools.h"

namespace {

using Clock = std::chrono::steady_clock;

// A question that a caller got back, and how everything was arranged then. The answer is the same line without a question.
struct Question {
    std::vector<std::string> words; // without passwords
    std::set<Addr> named;
    Arrangement arrangement;
    Clock::time_point asked = Clock::now();
};

// Those that nobody has answered yet, the oldest first.
class Questions {
public:
    void add(Question question) {
        take(question.words);
        if (open.size() == most) open.pop_front();
        open.push_back(std::move(question));
    }

    std::optional<Question> take(const std::vector<std::string>& words) {
        std::erase_if(open, [](const Question& one) { return Clock::now() - one.asked > longest; });
        const auto isAnswered = [&](const Question& one) { return std::ranges::equal(one.words, words, same); };
        const auto found = std::ranges::find_if(open, isAnswered);
        if (found == open.end()) return {};
        std::optional<Question> taken = std::move(*found);
        open.erase(found);
        return taken;
    }

    void clear() { open.clear(); }

private:
    static constexpr std::size_t most = 256;
    static constexpr std::chrono::hours longest{24}; // whoever sends the line later was not asked

    std::deque<Question> open;
} questions;

Arrangement arrangementNow(const Run& run, const std::set<Addr>& named) {
    Arrangement all;
    if (System* system = run.library->getSystem())
        for (Adapter* controller : each<Adapter>(system)) all.merge(arrangementOf(*controller, named));
    return all;
}

// False when the line answers a question that was about something else.
bool mayRun(Run& run, const std::vector<std::string>& words) {
    if (run.prompt && run.inputWarningFlag) return true;
    const std::optional<Question> answered = questions.take(words);
    if (!answered || answered->arrangement == arrangementNow(run, answered->named)) return true;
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
        if (run.outputWarningFlag == warningQuestion) questions.add({masked, run.named, arrangementNow(run, run.named)});
        say(formatted("Completed executeOrShowHelp, rc = %d", code));
        answer.value = processReturnCode(run, code);
    }
    wipe(run.words); // one of them may be a password
    answer.warningType = run.outputWarningFlag;
    answer.text = std::move(text.text);
    say(answer.text);
    return answer;
}

void forgetQuestions() { questions.clear(); }
