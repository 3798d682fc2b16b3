// Reads the words of a command line.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "cli/Run.h"

struct DeviceId {
    std::uint32_t channel, device;
    bool operator==(const DeviceId&) const = default;
};

// Those after the keyword, from left to right. A missing or wrong one stops the line as invalid.
class Words {
public:
    explicit Words(Run& run) : run(run) {}
    void count(std::size_t least, std::size_t most = 1000) const; // of the whole line, program's name included
    bool more() const { return next < run.words.size(); }
    const std::string& word();
    std::uint32_t number();                     // at least one digit, at most 32 bits
    std::optional<std::uint32_t> maybeNumber(); // consumes only a number
    bool take(const char* option);              // consumes only this word, in any letter case
    // Which of them comes next. Another word stops the line after the refusal.
    std::size_t choice(std::initializer_list<const char*> words, const char* refusal = "");
    DeviceId device();                    // "0,3" or "0" "3"
    std::vector<std::uint32_t> numbers(); // "2-5" or "1,4,6", at most 256 of them
    void end();                           // no word may follow

private:
    Run& run;
    std::size_t next = 2;
};

// The words as logs and echoes may show them: passwords as asterisks.
std::vector<std::string> maskedWords(std::vector<std::string> words);
void wipe(std::vector<std::string>& words); // overwrites them, as one may be a password
