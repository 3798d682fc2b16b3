// The attributes of one XML element, in the order in which they were read, with typed getters.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storlib/util/StorTypes.h"

// A flag as the writers put it into a text.
inline bool isTrue(const char* value) { return value && (*value == 't' || *value == 'T' || *value == '1'); }

// Keeps its texts alive itself: a pointer from a getter is good until the next Append. A name that occurs twice means its first entry.
class XmlAttributeList_C {
public:
    void Append(const char* name, const char* value); // a null name appends nothing, a null value is the empty text

    std::uint32_t NumEntries() const { return static_cast<std::uint32_t>(entries.size()); }
    // Past the end: null, the empty text, 0 or false.
    const char* GetName(std::uint32_t i) const { return i < entries.size() ? entries[i].name.c_str() : nullptr; }
    const char* GetValue(std::uint32_t i) const { return i < entries.size() ? entries[i].value.c_str() : ""; }
    std::int32_t GetLong(std::uint32_t i) const { return parseNumber<std::int32_t>(GetValue(i), 10); }
    std::uint32_t GetULong(std::uint32_t i) const { return parseNumber<std::uint32_t>(GetValue(i), 10); }
    std::int64_t GetI64(std::uint32_t i) const { return parseNumber<std::int64_t>(GetValue(i), 10); }
    std::uint64_t GetU64(std::uint32_t i) const { return parseNumber<std::uint64_t>(GetValue(i), 10); }
    bool GetBool(std::uint32_t i) const { return isTrue(GetValue(i)); }

    // An absent name gives the empty text, 0 or false.
    bool Exists(std::string_view name) const { return placeOf(name) < entries.size(); }
    const char* GetValue(std::string_view name) const { return GetValue(placeOf(name)); }
    std::int32_t GetLong(std::string_view name) const { return GetLong(placeOf(name)); }
    std::uint32_t GetULong(std::string_view name) const { return GetULong(placeOf(name)); }
    std::int64_t GetI64(std::string_view name) const { return GetI64(placeOf(name)); }
    std::uint64_t GetU64(std::string_view name) const { return GetU64(placeOf(name)); }
    bool GetBool(std::string_view name) const { return GetBool(placeOf(name)); }

    const char* Find(std::string_view name) const { // the value; null when the name is absent
        const std::uint32_t i = placeOf(name);
        return i < entries.size() ? GetValue(i) : nullptr;
    }

private:
    struct Entry {
        std::string name, value;
    };
    std::uint32_t placeOf(std::string_view name) const;

    std::vector<Entry> entries;
};
