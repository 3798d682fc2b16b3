// The attributes of one XML element, in the order in which they were read, with typed getters.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Owns its texts: a pointer from a getter is good until the next Append. A name that occurs twice means its first entry.
class XmlAttributeList_C {
public:
    void reserve(std::uint32_t count, std::uint32_t characters); // of names and values together
    void Append(std::string_view name, std::string_view value);
    void Append(const char* name, const char* value); // a null name appends nothing, a null value is the empty text

    std::uint32_t NumEntries() const { return static_cast<std::uint32_t>(entries.size()); }
    // Past the end: null, the empty text, 0 or false.
    const char* GetName(std::uint32_t i) const { return i < NumEntries() ? texts.data() + entries[i].name : nullptr; }
    const char* GetValue(std::uint32_t i) const { return i < NumEntries() ? texts.data() + entries[i].value : ""; }
    std::int32_t GetLong(std::uint32_t i) const;
    std::uint32_t GetULong(std::uint32_t i) const;
    std::int64_t GetI64(std::uint32_t i) const;
    std::uint64_t GetU64(std::uint32_t i) const;
    bool GetBool(std::uint32_t i) const;

    std::uint32_t Find(std::string_view name) const; // NumEntries() when there is none
    // An absent name gives the empty text, 0 or false.
    bool Exists(std::string_view name) const { return Find(name) < NumEntries(); }
    const char* GetValue(std::string_view name) const { return GetValue(Find(name)); }
    std::int32_t GetLong(std::string_view name) const { return GetLong(Find(name)); }
    std::uint32_t GetULong(std::string_view name) const { return GetULong(Find(name)); }
    std::int64_t GetI64(std::string_view name) const { return GetI64(Find(name)); }
    std::uint64_t GetU64(std::string_view name) const { return GetU64(Find(name)); }
    bool GetBool(std::string_view name) const { return GetBool(Find(name)); }

private:
    struct Entry {
        std::uint32_t name, value; // where they begin in `texts`; each ends with a zero
    };
    template <class T>
    T number(std::uint32_t i) const;

    std::string texts;
    std::vector<Entry> entries;
    std::string marks; // one character for each name, made of its letters: a look-up compares only names with the same mark
};
