// Reads the words of a command line, and the functions for texts and numbers that commands and displays share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cli/Run.h"

struct DeviceId {
    std::uint32_t channel, device;
    bool operator==(const DeviceId&) const = default;
};

// Those after the keyword, from left to right. A missing or wrong one stops the line with 3.
class Words {
public:
    explicit Words(Run& run) : run(run) {}
    void count(std::size_t least, std::size_t most = 1000) const; // of the whole line, program's name included
    bool more() const { return next < run.words.size(); }
    const std::string& word();
    std::uint32_t number();                                       // at least one digit, at most 32 bits
    std::optional<std::uint32_t> maybeNumber();                   // consumes only a number
    bool take(const char* option);                                // consumes only this word, in any letter case
    std::size_t choice(std::initializer_list<const char*> words); // which of them comes next
    DeviceId device();                                            // "0,3" or "0" "3"
    std::vector<std::uint32_t> numbers();                         // "2-5" or "1,4,6", at most 256 of them
    void end();                                                   // no word may follow

private:
    Run& run;
    std::size_t next = 2;
};

constexpr std::uint32_t notANumber = 0x80000000;

bool same(std::string_view a, std::string_view b); // in any letter case
std::uint32_t ascii2int(std::string_view text);    // 0 for an empty text; notANumber also beyond 32 bits
std::uint32_t asciiHex2int(std::string_view text); // without a prefix, otherwise likewise
std::uint32_t parseHexChar(char digit);
bool isLegal(char c);                                // printable ASCII
std::uint32_t checkNameRange(std::string_view name); // 1, or notANumber when a character is not legal
std::string toLower(std::string text);
std::string toUpper(std::string text);
std::string trim(std::string_view text);                                  // without blanks, tabs and line feeds at both ends
std::string u64ToString(std::uint64_t value);                             // empty for 0
std::string strtoken(std::string_view text, std::string_view delimiters); // up to the first of the delimiters
std::uint32_t devID2TL(std::uint32_t deviceId, std::int32_t& lun);        // the target
std::string replace_str(std::string text, std::string_view find, std::string_view replacement); // its first occurrence
std::string append_str(std::string text);                                                       // dots up to 49 characters

// The words as logs and echoes may show them: passwords as asterisks.
std::vector<std::string> maskedWords(std::vector<std::string> words);
void wipe(std::vector<std::string>& words); // overwrites them, as one may be a password
