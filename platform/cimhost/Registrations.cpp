/*
 * Splits the registration file into words at blanks, sorts them into sections and labelled lines,
 * and keeps the sections that name one provider. Reading happens once, in the constructor;
 * serves() then compares requests with the kept sections.
 */
#include "platform/cimhost/Registrations.h"

#include <algorithm>
#include <fstream>

Registrations::Registrations(const std::string& file, const std::string& provider) : m_location(provider) {
    std::ifstream stream(file);
    std::string word, line;
    while (stream >> word) {
        if (word.starts_with('['))
            m_classes.push_back({word.substr(1, word.size() - 2), {}});
        else if (word.ends_with(':'))
            line = word;
        else if (!m_classes.empty())
            m_classes.back().lines[line].insert(word);
    }
    // Done after reading, since the provider line may stand anywhere in its section.
    std::erase_if(m_classes, [&](Class& one) { return !one.lines["provider:"].contains(provider); });
    if (!m_classes.empty())
        for (const std::string& name : m_classes[0].lines["location:"]) m_location = name;
}

// The registered class must be the requested one or derive from it, so a request for a parent
// class also reaches the providers of its children.
bool Registrations::serves(const std::string& kind, const CimObject& path, const ClassRepository& classes) const {
    const auto says = [](const Class& one, const char* line, const std::string& word) {
        const auto found = one.lines.find(line);
        return found != one.lines.end() && found->second.contains(word);
    };
    return std::any_of(m_classes.begin(), m_classes.end(), [&](const Class& one) {
        return says(one, "type:", kind) && says(one, "namespace:", path.nameSpace) &&
               (path.className.empty() || classes.isA(path.nameSpace, one.name, path.className));
    });
}
