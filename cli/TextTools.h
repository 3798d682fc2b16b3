// Functions for texts and numbers that commands and displays share.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

constexpr std::uint32_t notANumber = 0x80000000;

bool same(std::string_view a, std::string_view b); // in any letter case
std::uint32_t ascii2int(std::string_view text);    // 0 for an empty text; notANumber also beyond 32 bits
std::uint32_t asciiHex2int(std::string_view text); // without a prefix, otherwise likewise
bool isLegal(char c);                              // printable ASCII
bool checkNameRange(std::string_view name);        // all of its characters are legal
std::string toLower(std::string text);
std::string toUpper(std::string text);
std::string trim(std::string_view text);                           // without blanks, tabs and line feeds at both ends
std::string u64ToString(std::uint64_t value);                      // empty for 0
std::uint32_t devID2TL(std::uint32_t deviceId, std::int32_t& lun); // the target
std::string replace_str(std::string text, std::string_view find, std::string_view replacement); // its first occurrence
std::string append_str(std::string text);                                                       // dots up to 49 characters
