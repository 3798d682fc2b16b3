#include "cli/Questions.h"

#include <stdio_ext.h>
#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "cli/Run.h"
#include "cli/TextTools.h"

namespace {

// What was typed, up to the line's end.
std::string typed(Run& run, std::size_t most) {
    run.out.showForAnswer();
    std::string answer;
    for (int c = 0; answer.size() < most && c != '\n' && (c = std::getchar()) != EOF;) answer += static_cast<char>(c);
    run.out.write("\n");
    __fpurge(stdin);
    return answer;
}

} // namespace

bool askYesNo(Run& run) { return run.terminal && same(typed(run, 2), "y\n"); }

bool userwarningYesNo(Run& run, const char* question) {
    if (!run.terminal || !run.prompt) return true;
    run.out.print("%sType 'yes', then ENTER to continue or press ENTER to abort: ", question);
    return same(typed(run, 4), "yes\n");
}

// A terminal hands over whole lines otherwise. Ctrl-C counts as a key: ending here would leave it without an echo.
void waitForAnyKey(Run& run) {
    run.out.showForAnswer();
    termios usual;
    const bool isTerminal = tcgetattr(STDIN_FILENO, &usual) == 0;
    if (isTerminal) {
        termios single = usual;
        single.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | ISIG);
        tcsetattr(STDIN_FILENO, TCSANOW, &single);
    }
    std::getchar();
    __fpurge(stdin);
    if (isTerminal) tcsetattr(STDIN_FILENO, TCSANOW, &usual);
}
