// Tables of command lines that change a setting, and of lines that are refused and must leave the controller as it is.
#pragma once

#include <cstring>
#include <functional>
#include <memory>

#include "cli/Engine.h"
#include "tests/cli/CommandLine.h"

class Settings : public CommandLine {
protected:
    explicit Settings(const std::string& preset = "modern") : CommandLine(preset) {}

    // For what the simulated controller cannot show: `arrange` may change the snapshot or the library before the command starts.
    Answer arranged(std::vector<std::string> words, const std::function<void(::Run&)>& arrange) {
        TextOut out;
        words.insert(words.begin(), "qorconf");
        ::Run run{.out = out, .words = words};
        EXPECT_TRUE(prepare(run));
        arrange(run);
        Answer answer;
        answer.value = processReturnCode(run, executeOrShowHelp(run));
        answer.text = out.text;
        return answer;
    }

    // The value of the last field of this name that a display shows before the text `before`.
    std::string shown(const std::string& display, const std::string& field, const std::string& before = "\nCommand") {
        const std::string text = line(display).text;
        const std::size_t value = text.find(": ", text.rfind(field + "  ", text.find(before))) + 2;
        return text.substr(value, text.find('\n', value) - value);
    }
    std::string stateOfDrive(int target) { return shown("GETCONFIG 1 PD", "State", ": 0," + std::to_string(target) + "("); }
    std::string stateOfLogical(int number) { return shown("GETCONFIG 1 LD " + std::to_string(number), "Status of logical device"); }

    struct Change {
        const char* line;
        const char* again; // part of the refusal when the same is asked once more; that reads the setting back
    };
    void expectChanges(std::initializer_list<Change> rows) {
        for (const Change& row : rows) {
            const Answer first = line(row.line), second = line(row.line);
            EXPECT_EQ(first.value, 0) << row.line << "\n" << first.text;
            EXPECT_NE(second.value, 0) << row.line;
            EXPECT_NE(second.text.find(row.again), std::string::npos) << row.line << "\n" << second.text;
        }
    }

    struct Refusal {
        const char* line;
        int value;
        const char* text; // part of it
    };
    void expectRefusals(std::initializer_list<Refusal> rows, bool ask = false) {
        for (const Refusal& row : rows) {
            const auto before = std::make_unique<uvosim::State>(uvosim::controller());
            const Answer answer = line(row.line, ask);
            EXPECT_EQ(answer.warningType, ask) << row.line;
            EXPECT_EQ(answer.value, row.value) << row.line << "\n" << answer.text;
            EXPECT_NE(answer.text.find(row.text), std::string::npos) << row.line << "\n" << answer.text;
            const uvosim::State& after = uvosim::controller();
            EXPECT_EQ(std::memcmp(before.get(), &after, sizeof after), 0) << row.line;
        }
    }
};
