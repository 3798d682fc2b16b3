/*
 * Reads numbers, compares words and reshapes text. Both number readers go through parse(), which
 * answers notANumber for a bad digit or an overflow instead of throwing. The text helpers return
 * new strings and leave the caller's alone.
 */
#include "cli/TextTools.h"

#include <strings.h>

#include <algorithm>
#include <limits>

namespace {

std::uint32_t parseHexChar(char digit) {
    if (digit >= '0' && digit <= '9') return static_cast<std::uint32_t>(digit - '0');
    if (digit >= 'A' && digit <= 'F') return static_cast<std::uint32_t>(digit - 'A' + 10);
    if (digit >= 'a' && digit <= 'f') return static_cast<std::uint32_t>(digit - 'a' + 10);
    return notANumber;
}

// An empty text gives 0, not notANumber.
std::uint32_t parse(std::string_view text, std::uint32_t base) {
    std::uint64_t value = 0;
    for (const char c : text) {
        const std::uint32_t digit = parseHexChar(c);
        // Also catches the notANumber of parseHexChar(), which therefore has to be no smaller than
        // the base. 'A' is 10: refused in decimal, taken in hexadecimal.
        if (digit >= base) return notANumber;
        value = value * base + digit;
        // Tested after each digit, so the 64-bit value cannot overflow itself. 4294967296 is
        // refused here.
        if (value > std::numeric_limits<std::uint32_t>::max()) return notANumber;
    }
    return static_cast<std::uint32_t>(value);
}

} // namespace

// The sizes are compared first, so a mere beginning such as "nopro" does not match "noprompt".
bool same(std::string_view a, std::string_view b) { return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0; }

std::uint32_t ascii2int(std::string_view text) { return parse(text, 10); }
std::uint32_t asciiHex2int(std::string_view text) { return parse(text, 16); }

bool isLegal(char c) { return c >= 0x20 && c <= 0x7e; }
// An empty name passes.
bool checkNameRange(std::string_view name) { return std::ranges::all_of(name, isLegal); }

std::string toLower(std::string text) {
    for (char& c : text) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
    return text;
}

std::string toUpper(std::string text) {
    for (char& c : text) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    return text;
}

std::string trim(std::string_view text) {
    const std::size_t first = text.find_first_not_of(" \t\n"), last = text.find_last_not_of(" \t\n");
    return first == std::string_view::npos ? "" : std::string(text.substr(first, last - first + 1));
}

// Zero becomes an empty text, not "0".
std::string u64ToString(std::uint64_t value) { return value ? std::to_string(value) : ""; }

std::uint32_t devID2TL(std::uint32_t deviceId, std::int32_t& lun) {
    // 0x00020005 gives the lun 2 and returns 5.
    lun = static_cast<std::int32_t>(deviceId >> 16);
    return deviceId & 0xffff;
}

std::string replace_str(std::string text, std::string_view find, std::string_view replacement) {
    // Only the first occurrence is replaced.
    const std::size_t at = text.find(find);
    return at == std::string::npos ? text : text.replace(at, find.size(), replacement);
}

std::string append_str(std::string text) {
    // Dots fill up to 49 characters; a longer text is not cut.
    if (text.size() < 49) text.resize(49, '.');
    return text;
}
