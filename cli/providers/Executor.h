// Runs a command line for a caller without a terminal: all text is captured, and a question is handed back instead of asked.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "cli/DispatchCode.h"

struct Answer {
    int value = exitCompleted;
    int warningType = warningNone;
    std::string text;
};

// The words after the program's name. With the warning flag the caller is asked before something that cannot be undone.
Answer executeCommand(std::vector<std::string> words, bool warningFlag, const std::function<void(const std::string&)>& trace = {});
void forgetQuestions(); // those that nobody has answered: the provider ends
