// Lookups in properties files, and the texts that they compose.
#include "CIM_Providers/monitor/NLSParser.h"

#include <cstdlib>
#include <sstream>
#include <string_view>

#include "storlib/util/HostFile.h"

// Finds the text of a key in a properties file and composes messages from it. The lookup with
// arguments fetches the raw text, expands its phrases through the plain lookup, and fills the
// numbered placeholders last, so those that a phrase brings in are filled too.
void NLSParser::resetParser(const std::string& path) {
    if (path.empty()) return;
    m_path = path;
    m_text.clear();
}

std::string NLSParser::get(const std::string& key) {
    if (!m_path.empty()) HostFile::read(m_path, m_text);
    std::istringstream lines(m_text);
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with('#') || !line.starts_with(key)) continue;
        if (line == key) return {};
        // The name must end where the key does: "fan" passes over "fan.count=2", but takes "fan =
        // 2" and gives "2".
        if (std::string_view(" \t=").find(line[key.size()]) == std::string_view::npos) continue;
        const std::size_t equals = line.find('=', key.size());
        return equals == std::string::npos ? std::string() : trim(line.substr(equals + 1));
    }
    return {};
}

std::string NLSParser::get(const std::string& key, const Args& args) {
    std::string text = get(key);
    replacePhraseStrings(text);
    parse(text, args);
    return text;
}

void NLSParser::parse(std::string& text, const Args& args) {
    for (std::size_t at = text.find('{'); at != std::string::npos; at = text.find('{', at)) {
        if (at + 1 == text.size()) return text.clear();
        const int n = std::atoi(text.c_str() + at + 1);
        // Removes brace, digit and brace: "Drive {1}" with the arguments "A" and "7" becomes
        // "Drive 7".
        text.erase(at, 3);
        if (n < 0 || n >= static_cast<int>(args.size())) continue;
        text.insert(at, args[n]);
        at += args[n].size(); // an argument is never searched for placeholders
    }
}

void NLSParser::replacePhraseStrings(std::string& text) {
    int left = 32; // a phrase may name itself
    for (std::size_t at = text.find('%'); at != std::string::npos; at = text.find('%', at)) {
        // A percent sign after anything but a space is plain text, so "50% full" stays as it is.
        const bool opens = at == 0 || at + 1 == text.size() || text[at - 1] == ' ';
        const std::size_t end = opens ? text.find('%', at + 1) : 0;
        if (end == std::string::npos || !left) return;
        if (!opens) {
            ++at;
            continue;
        }
        --left;
        // The search resumes at the start of the inserted text, so phrases within it are expanded
        // as well, up to 32 in all.
        text.replace(at, end + 1 - at, get(text.substr(at + 1, end - at - 1)));
    }
}

std::string NLSParser::trim(std::string text) {
    const auto strip = [&](char blank) {
        while (text.ends_with(blank)) text.pop_back();
        text.erase(0, text.find_first_not_of(blank));
    };
    do {
        strip(' ');
        strip('\t');
    } while (text.starts_with(' ') || text.starts_with('\t'));
    return text;
}

std::string NLSParser::itoa(long value, int base) {
    if (base < 2 || base > 16) return {};
    // Negating as unsigned also holds for the lowest long, whose magnitude does not fit a long.
    unsigned long rest = value < 0 ? 0UL - value : value;
    std::string text;
    // The digits come out lowest first and go in at the front; the loop runs once even for 0,
    // which gives "0".
    do text.insert(text.begin(), "0123456789abcdef"[rest % base]);
    while (rest /= base);
    return value < 0 && base == 10 ? '-' + text : text;
}
