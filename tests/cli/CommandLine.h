// Runs command lines of the tool on a host with a simulated controller. The request log tells what reached the controller.
#pragma once

#include <sstream>
#include <string>
#include <vector>

#include "cli/providers/Executor.h"
#include "tests/api/SimulatedHost.h"

class CommandLine : public SimulatedHost {
protected:
    explicit CommandLine(const std::string& preset = "modern") : SimulatedHost(preset, false) {}
    ~CommandLine() override { forgetQuestions(); }

    // line("SETNAME 1 LOGICALDRIVE 0 x"); with `ask` a question comes back instead of being passed over.
    Answer line(const std::string& text, bool ask = false) {
        std::istringstream stream(text);
        std::vector<std::string> words;
        for (std::string word; stream >> word;) words.push_back(word);
        forget();
        return executeCommand(words, ask);
    }
};
