// The attributes of one XML element, in the order in which they were read, with typed getters.
#pragma once
#include <cstdint>
#include <memory>

#include "storlib/util/XmlAttributeTable.h"

// Keeps its texts alive itself: a pointer from a getter is good until the next Append, or until the parser that filled the list reads
// on. A name that occurs twice means its first entry.
class XmlAttributeList_C {
public:
    void Append(const char* name, const char* value); // a null name appends nothing, a null value is the empty text

    std::uint32_t NumEntries() const { return table ? table->columnCount() : 0; }
    // Past the end: null, the empty text, 0 or false.
    const char* GetName(std::uint32_t i) const { return i < NumEntries() ? table->name(i) : nullptr; }
    const char* GetValue(std::uint32_t i) const { return at(i).text; }
    std::int32_t GetLong(std::uint32_t i) const { return at(i).number<std::int32_t>(); }
    std::uint32_t GetULong(std::uint32_t i) const { return at(i).number<std::uint32_t>(); }
    std::int64_t GetI64(std::uint32_t i) const { return at(i).number<std::int64_t>(); }
    std::uint64_t GetU64(std::uint32_t i) const { return at(i).number<std::uint64_t>(); }
    bool GetBool(std::uint32_t i) const { return at(i).flag(); }

    // An absent name gives the empty text, 0 or false.
    [[gnu::always_inline]] XmlValue Find(XmlName name) const { return table ? table->find(row, name) : XmlValue(); }
    bool Exists(XmlName name) const { return Find(name).present; }
    const char* GetValue(XmlName name) const { return Find(name).text; }
    std::int32_t GetLong(XmlName name) const { return Find(name).number<std::int32_t>(); }
    std::uint32_t GetULong(XmlName name) const { return Find(name).number<std::uint32_t>(); }
    std::int64_t GetI64(XmlName name) const { return Find(name).number<std::int64_t>(); }
    std::uint64_t GetU64(XmlName name) const { return Find(name).number<std::uint64_t>(); }
    bool GetBool(XmlName name) const { return Find(name).flag(); }

private:
    XmlValue at(std::uint32_t i) const { return i < NumEntries() ? table->value(row, i) : XmlValue(); }

    friend class SimpleXmlParser; // which lets the lists of like elements share their table

    std::shared_ptr<XmlAttributeTable> table;
    std::uint32_t row = 0;
};
