#include "cli/Words.h"

#include <strings.h>

#include <algorithm>
#include <limits>

#include "cli/ZentFunction.h"

void Words::count(std::size_t least, std::size_t most) const {
    if (run.words.size() < least || run.words.size() > most) throw Stop{3};
}

const std::string& Words::word() {
    if (!more()) throw Stop{3};
    return run.words[next++];
}

std::optional<std::uint32_t> Words::maybeNumber() {
    if (!more() || run.words[next].empty()) return {};
    const std::uint32_t value = ascii2int(run.words[next]);
    if (value == notANumber) return {};
    ++next;
    return value;
}

std::uint32_t Words::number() {
    if (const auto value = maybeNumber()) return *value;
    throw Stop{3};
}

bool Words::take(const char* option) {
    const bool found = more() && same(run.words[next], option);
    next += found;
    return found;
}

std::size_t Words::choice(std::initializer_list<const char*> words) {
    const auto found = std::ranges::find_if(words, [&](const char* word) { return take(word); });
    if (found == words.end()) throw Stop{3};
    return static_cast<std::size_t>(found - words.begin());
}

DeviceId Words::device() {
    if (!more()) throw Stop{3};
    const std::string& first = run.words[next];
    const std::size_t comma = first.find(',');
    if (comma == std::string::npos) {
        const std::uint32_t channel = number();
        return {channel, number()};
    }
    const DeviceId id{ascii2int(first.substr(0, comma)), ascii2int(first.substr(comma + 1))};
    if (comma == 0 || comma + 1 == first.size() || id.channel == notANumber || id.device == notANumber) throw Stop{3};
    ++next;
    return id;
}

std::vector<std::uint32_t> Words::numbers() {
    constexpr std::size_t most = 256;
    const std::string& text = word();
    const bool range = text.find('-') != std::string::npos;
    std::vector<std::uint32_t> list;
    for (std::size_t at = 0, end = 0; end != std::string::npos; at = end + 1) {
        end = text.find(range ? '-' : ',', at);
        const std::string part = text.substr(at, end == std::string::npos ? end : end - at);
        if (part.empty() || ascii2int(part) == notANumber) throw Stop{3};
        list.push_back(ascii2int(part));
    }
    if (range) {
        if (list.size() != 2) throw Stop{3};
        const std::uint64_t first = list[0], last = list[1];
        list.clear();
        for (std::uint64_t number = first; number <= last && list.size() <= most; ++number)
            list.push_back(static_cast<std::uint32_t>(number));
    }
    if (list.size() > most) throw Stop{3};
    return list;
}

void Words::end() {
    if (more()) throw Stop{3};
    if (run.debug) run.out.print("%s: arguments valid\n%s: EXECUTING\n", run.command->keyword, run.command->keyword);
}

bool same(std::string_view a, std::string_view b) { return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0; }

std::uint32_t parseHexChar(char digit) {
    if (digit >= '0' && digit <= '9') return static_cast<std::uint32_t>(digit - '0');
    if (digit >= 'A' && digit <= 'F') return static_cast<std::uint32_t>(digit - 'A' + 10);
    if (digit >= 'a' && digit <= 'f') return static_cast<std::uint32_t>(digit - 'a' + 10);
    return notANumber;
}

namespace {
std::uint32_t parse(std::string_view text, std::uint32_t base) {
    std::uint64_t value = 0;
    for (const char c : text) {
        const std::uint32_t digit = parseHexChar(c);
        if (digit >= base) return notANumber;
        value = value * base + digit;
        if (value > std::numeric_limits<std::uint32_t>::max()) return notANumber;
    }
    return static_cast<std::uint32_t>(value);
}
} // namespace

std::uint32_t ascii2int(std::string_view text) { return parse(text, 10); }
std::uint32_t asciiHex2int(std::string_view text) { return parse(text, 16); }

bool isLegal(char c) { return c >= 0x20 && c <= 0x7e; }
std::uint32_t checkNameRange(std::string_view name) { return std::ranges::all_of(name, isLegal) ? 1 : notANumber; }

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

std::string u64ToString(std::uint64_t value) { return value ? std::to_string(value) : ""; }

std::string strtoken(std::string_view text, std::string_view delimiters) {
    return std::string(delimiters.empty() ? text : text.substr(0, text.find(delimiters.front())));
}

std::uint32_t devID2TL(std::uint32_t deviceId, std::int32_t& lun) {
    lun = static_cast<std::int32_t>(deviceId >> 16);
    return deviceId & 0xffff;
}

std::string replace_str(std::string text, std::string_view find, std::string_view replacement) {
    const std::size_t at = text.find(find);
    return at == std::string::npos ? text : text.replace(at, find.size(), replacement);
}

std::string append_str(std::string text) {
    if (text.size() < 49) text.resize(49, '.');
    return text;
}

std::vector<std::string> maskedWords(std::vector<std::string> words) {
    const auto mask = [&](std::size_t i) {
        if (i < words.size()) words[i].assign(words[i].size(), '*');
    };
    if (words.size() < 2) return words;
    if (same(words[1], "ATAPASSWORD")) mask(4);
    if (same(words[1], "SETVMCREDENTIAL")) mask(5);
    if (same(words[1], "TASK")) {
        const auto erase = std::ranges::find_if(words, [](const std::string& word) { return same(word, "secureerase"); });
        mask(static_cast<std::size_t>(erase - words.begin()) + 1);
    }
    return words;
}

void wipe(std::vector<std::string>& words) {
    for (std::string& word : words) {
        word.resize(word.capacity());
        explicit_bzero(word.data(), word.size());
    }
    words.clear();
}
