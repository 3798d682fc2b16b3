// Runs a command line for a caller without a terminal: all text is captured, and a question is handed back instead of asked.
#pragma once

#include <functional>
#include <string>
#include <vector>

struct Answer {
    int value = 0;       // 0: completed
    int warningType = 0; // 1: the text ends in a question; 2: the command started something that a later one ends
    std::string text;
};

// The words after the program's name. With the warning flag the caller is asked before something that cannot be undone.
Answer executeCommand(std::vector<std::string> words, bool warningFlag, const std::function<void(const std::string&)>& trace = {});
