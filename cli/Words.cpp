/*
 * Walks a cursor over the words of a line, starting behind the program's name and the keyword.
 * Readers check the word under the cursor, step past it and return its value, or throw Stop with
 * cmdInvalidArguments, so the order in which a command calls them is its syntax. The readers that
 * merely try, maybeNumber and take, leave the cursor where it is when the word does not fit. A
 * command closes its reading with end() before it starts to work. Apart from that cursor,
 * maskedWords and wipe deal with lines that may hold a password.
 */
#include "cli/Words.h"

#include <strings.h>

#include <algorithm>
#include <span>

#include "cli/Engine.h"
#include "cli/TextTools.h"
#include "cli/ZentFunction.h"

void Words::count(std::size_t least, std::size_t most) const {
    if (run.words.size() < least || run.words.size() > most) throw Stop{cmdInvalidArguments};
}

const std::string& Words::word() {
    if (!more()) throw Stop{cmdInvalidArguments};
    return run.words[next++];
}

// An empty word is sorted out first, because ascii2int would turn it into a valid 0.
std::optional<std::uint32_t> Words::maybeNumber() {
    if (!more() || run.words[next].empty()) return {};
    const std::uint32_t value = ascii2int(run.words[next]);
    if (value == notANumber) return {};
    ++next;
    return value;
}

std::uint32_t Words::number() {
    if (const auto value = maybeNumber()) return *value;
    throw Stop{cmdInvalidArguments};
}

bool Words::take(const char* option) {
    const bool found = more() && same(run.words[next], option);
    next += found;
    return found;
}

// The search ends at the first word that take accepts, so the cursor moves by one at most. The
// result is a place in the list: with {"CLEAR", "SET"} the word "set" gives 1.
std::size_t Words::choice(std::initializer_list<const char*> words, const char* refusal) {
    const auto found = std::ranges::find_if(words, [&](const char* word) { return take(word); });
    if (found == words.end()) {
        run.out.write(refusal);
        throw Stop{cmdInvalidArguments};
    }
    return static_cast<std::size_t>(found - words.begin());
}

// A comma in the next word decides the form: "0,3" is split into 0 and 3 and uses up one word,
// while "0" "3" uses up two.
DeviceId Words::device() {
    if (!more()) throw Stop{cmdInvalidArguments};
    const std::string& first = run.words[next];
    const std::size_t comma = first.find(',');
    if (comma == std::string::npos) {
        const std::uint32_t channel = number();
        return {channel, number()};
    }
    const DeviceId id{ascii2int(first.substr(0, comma)), ascii2int(first.substr(comma + 1))};
    // "0," and ",3" need the tests of the comma's place, as ascii2int takes the empty half for 0.
    if (comma == 0 || comma + 1 == first.size() || id.channel == notANumber || id.device == notANumber) throw Stop{cmdInvalidArguments};
    ++next;
    return id;
}

std::vector<std::uint32_t> Words::numbers() {
    constexpr std::size_t most = 256;
    const std::string& text = word();
    const bool range = text.find('-') != std::string::npos;
    std::vector<std::uint32_t> list;
    // Runs once per part and ends after the one that has no separator behind it. In "1," the
    // second part is empty, which stops the line.
    for (std::size_t at = 0, end = 0; end != std::string::npos; at = end + 1) {
        end = text.find(range ? '-' : ',', at);
        const std::string part = text.substr(at, end == std::string::npos ? end : end - at);
        if (part.empty() || ascii2int(part) == notANumber) throw Stop{cmdInvalidArguments};
        list.push_back(ascii2int(part));
    }
    if (range) {
        if (list.size() != 2) throw Stop{cmdInvalidArguments};
        // 64 bits let the loop end at the highest number: 4294967294-4294967295 gives two entries,
        // where a 32-bit counter would wrap to 0. A huge range is cut off at 257 entries, one too
        // many, and is refused by the test below. A falling range such as 5-2 gives an empty list.
        const std::uint64_t first = list[0], last = list[1];
        list.clear();
        for (std::uint64_t number = first; number <= last && list.size() <= most; ++number)
            list.push_back(static_cast<std::uint32_t>(number));
    }
    if (list.size() > most) throw Stop{cmdInvalidArguments};
    return list;
}

void Words::end() {
    if (more()) throw Stop{cmdInvalidArguments};
    if (run.debug) run.out.print("%s: arguments valid\n%s: EXECUTING\n", run.command->keyword, run.command->keyword);
}

namespace {

bool isOneOf(const std::string& word, std::span<const char* const> list) {
    return std::ranges::any_of(list, [&](const char* one) { return same(word, one); });
}

// Words of lines that may hold a password, which are none themselves.
bool isHarmless(const std::string& word) {
    static constexpr const char* own[] = {"SET",        "CLEAR",        "START",          "STOP",    "LOGICALDRIVE", "DEVICE",
                                          "TESSEL",     "ALL",          "FORCE",          "VERIFY",  "VERIFY_FIX",   "SECUREERASE",
                                          "INITIALIZE", "UNINITIALIZE", "COHERENCYCHECK", "ALWAYS",  "ONCE",         "NOPROMPT",
                                          "NOLOGS",     "ECHO",         "EVENTLOG",       "ERRORLOG"};
    // Numbers and device names such as "0,3" stay legible.
    return word.find_first_not_of("0123456789,") == std::string::npos || isOneOf(word, own);
}

} // namespace

// Works on its own copy. ATAPASSWORD 1 SET secret 0 3 has the password at index 4, behind SET at
// index 3, and comes out as ATAPASSWORD 1 SET ****** 0 3.
std::vector<std::string> maskedWords(std::vector<std::string> words) {
    const auto mask = [&](std::size_t i) {
        // An index past the end is ignored. That is the normal case when maskBehind does not find
        // its option.
        if (i < words.size()) words[i].assign(words[i].size(), '*');
    };
    const auto maskBehind = [&](std::initializer_list<const char*> options) {
        const auto option = std::ranges::find_if(words, [&](const std::string& word) { return isOneOf(word, options); });
        mask(static_cast<std::size_t>(option - words.begin()) + 1);
    };
    if (words.size() < 2) return words;
    const std::string keyword = words[1];
    const bool known = std::ranges::any_of(commandRows(), [&](const CommandRow& row) { return same(keyword, row.keyword); });
    const bool holdsLogin = same(keyword, "SETVMCREDENTIAL"), maySetPassword = same(keyword, "ATAPASSWORD") || same(keyword, "TASK");
    if (same(keyword, "ATAPASSWORD")) {
        mask(4); // its place, for the option may be the word that is mistyped
        maskBehind({"SET", "CLEAR"});
    }
    if (same(keyword, "TASK")) maskBehind({"SECUREERASE"});
    // In a mistyped line a password may stand anywhere.
    for (std::size_t i = 2; i < words.size(); ++i)
        if (!known || holdsLogin || (maySetPassword && !isHarmless(words[i]))) mask(i);
    return words;
}

void wipe(std::vector<std::string>& words) {
    for (std::string& word : words) {
        // Growing to the capacity keeps the same memory and also covers characters that a longer
        // earlier text left behind the present end.
        word.resize(word.capacity());
        // A plain memset could be dropped by the optimizer, as nobody reads the words afterwards.
        explicit_bzero(word.data(), word.size());
    }
    words.clear();
}
