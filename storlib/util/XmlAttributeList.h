// The attributes of one XML element, in the order in which they were read, with typed getters.
#pragma once
#include <cstdint>
#include <string>

#include "storlib/util/ByRefArray.h"

struct SimpleXmlAttribute_S {
    std::string name, value;
};

// Owns its texts: a pointer from a getter is good until the next Append. A name that occurs twice means its first entry.
class XmlAttributeList_C : public ByRefArray_TC<SimpleXmlAttribute_S> {
public:
    explicit XmlAttributeList_C(std::uint32_t initialEntries = 0, std::uint32_t growByEntries = 1);
    void setInitElements(std::uint32_t initialEntries, std::uint32_t growByEntries = 1);

    void Append(const char* name, const char* value); // a null name appends nothing, a null value is the empty text

    const char* GetName(std::uint32_t i) const;  // null past the end
    const char* GetValue(std::uint32_t i) const; // the empty text past the end
    std::int32_t GetLong(std::uint32_t i) const;
    std::uint32_t GetULong(std::uint32_t i) const;
    std::int64_t GetI64(std::uint32_t i) const;
    std::uint64_t GetU64(std::uint32_t i) const;
    bool GetBool(std::uint32_t i) const;

    std::uint32_t Find(const char* name) const; // NumEntries() when there is none
    // An absent name gives the empty text, 0 or false.
    bool Exists(const char* name) const;
    const char* GetValue(const char* name) const;
    std::int32_t GetLong(const char* name) const;
    std::uint32_t GetULong(const char* name) const;
    std::int64_t GetI64(const char* name) const;
    std::uint64_t GetU64(const char* name) const;
    bool GetBool(const char* name) const;
};
