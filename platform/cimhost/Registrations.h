// What registrations.txt says about one provider: its library, and the requests that an object manager takes to it.
#pragma once

#include <strings.h>

#include <map>
#include <set>
#include <string>
#include <vector>

#include "platform/cimhost/ClassRepository.h"

class Registrations {
public:
    Registrations(const std::string& file, const std::string& provider);

    const std::string& location() const { return m_location; } // the provider's own name where nothing is said

    // A kind is "instance", "association", "method" or "indication". Who serves a class is also asked about the classes above it; a path
    // without a class asks for any.
    bool serves(const std::string& kind, const CimObject& path, const ClassRepository& classes) const;

private:
    struct AnyCase {
        bool operator()(const std::string& a, const std::string& b) const { return strcasecmp(a.c_str(), b.c_str()) < 0; }
    };
    using Words = std::set<std::string, AnyCase>;
    struct Class {
        std::string name;
        std::map<std::string, Words> lines; // "type:" and what stands behind it
    };
    std::string m_location;
    std::vector<Class> m_classes;
};
