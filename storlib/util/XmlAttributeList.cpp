// Lookups and conversions of attribute lists.
#include "storlib/util/XmlAttributeList.h"

#include <algorithm>
#include <string_view>

#include "storlib/util/StorTypes.h"

XmlAttributeList_C::XmlAttributeList_C(std::uint32_t initialEntries, std::uint32_t growByEntries) {
    setInitElements(initialEntries, growByEntries);
}

void XmlAttributeList_C::setInitElements(std::uint32_t initialEntries, std::uint32_t growByEntries) {
    SetGrowBy(growByEntries * sizeof(SimpleXmlAttribute_S));
    AllocTo(initialEntries * sizeof(SimpleXmlAttribute_S));
}

void XmlAttributeList_C::Append(const char* name, const char* value) {
    if (name) InsertBack({name, value ? value : ""});
}

std::uint32_t XmlAttributeList_C::Find(const char* name) const {
    const std::string_view wanted(name);  // measured once: most entries differ in their length already
    return static_cast<std::uint32_t>(std::find_if(begin(), end(), [&](const auto& entry) { return entry.name == wanted; }) - begin());
}

const char* XmlAttributeList_C::GetName(std::uint32_t i) const { return i < NumEntries() ? (*this)[i].name.c_str() : nullptr; }
const char* XmlAttributeList_C::GetValue(std::uint32_t i) const { return i < NumEntries() ? (*this)[i].value.c_str() : ""; }
std::int32_t XmlAttributeList_C::GetLong(std::uint32_t i) const { return parseNumber<std::int32_t>(GetValue(i), 10); }
std::uint32_t XmlAttributeList_C::GetULong(std::uint32_t i) const { return parseNumber<std::uint32_t>(GetValue(i), 10); }
std::int64_t XmlAttributeList_C::GetI64(std::uint32_t i) const { return parseNumber<std::int64_t>(GetValue(i), 10); }
std::uint64_t XmlAttributeList_C::GetU64(std::uint32_t i) const { return parseNumber<std::uint64_t>(GetValue(i), 10); }
bool XmlAttributeList_C::GetBool(std::uint32_t i) const {
    char first = *GetValue(i);
    return first == 't' || first == 'T' || first == '1';
}

bool XmlAttributeList_C::Exists(const char* name) const { return Find(name) < NumEntries(); }
const char* XmlAttributeList_C::GetValue(const char* name) const { return GetValue(Find(name)); }
std::int32_t XmlAttributeList_C::GetLong(const char* name) const { return GetLong(Find(name)); }
std::uint32_t XmlAttributeList_C::GetULong(const char* name) const { return GetULong(Find(name)); }
std::int64_t XmlAttributeList_C::GetI64(const char* name) const { return GetI64(Find(name)); }
std::uint64_t XmlAttributeList_C::GetU64(const char* name) const { return GetU64(Find(name)); }
bool XmlAttributeList_C::GetBool(const char* name) const { return GetBool(Find(name)); }
