// Lookups and conversions of attribute lists.
#include "storlib/util/XmlAttributeList.h"

#include <charconv>

#include "storlib/util/StorTypes.h"

namespace {

char markOf(std::string_view name) {
    return name.empty() ? '\0' : static_cast<char>(name.size() + 5 * name[name.size() / 2] + 3 * name.back());
}

} // namespace

void XmlAttributeList_C::reserve(std::uint32_t count, std::uint32_t characters) {
    entries.reserve(count);
    texts.reserve(characters);
    marks.reserve(count);
}

void XmlAttributeList_C::Append(std::string_view name, std::string_view value) {
    const auto place = static_cast<std::uint32_t>(texts.size());
    entries.push_back({place, static_cast<std::uint32_t>(place + name.size() + 1)});
    marks.push_back(markOf(name));
    texts.append(name).push_back('\0');
    texts.append(value).push_back('\0');
}

void XmlAttributeList_C::Append(const char* name, const char* value) {
    if (name) Append(std::string_view(name), std::string_view(value ? value : ""));
}

std::uint32_t XmlAttributeList_C::Find(std::string_view name) const {
    const char mark = markOf(name);
    for (std::size_t i = marks.find(mark); i != marks.npos; i = marks.find(mark, i + 1)) {
        const auto& [start, value] = entries[i];
        if (name == std::string_view(texts.data() + start, value - start - 1)) return static_cast<std::uint32_t>(i);
    }
    return NumEntries();
}

// Plain digits are by far the most common.
template <class T>
T XmlAttributeList_C::number(std::uint32_t i) const {
    T value = 0;
    if (i >= NumEntries()) return value;
    const char* text = GetValue(i);
    return std::from_chars(text, texts.data() + texts.size(), value).ec == std::errc() ? value : parseNumber<T>(text, 10);
}
std::int32_t XmlAttributeList_C::GetLong(std::uint32_t i) const { return number<std::int32_t>(i); }
std::uint32_t XmlAttributeList_C::GetULong(std::uint32_t i) const { return number<std::uint32_t>(i); }
std::int64_t XmlAttributeList_C::GetI64(std::uint32_t i) const { return number<std::int64_t>(i); }
std::uint64_t XmlAttributeList_C::GetU64(std::uint32_t i) const { return number<std::uint64_t>(i); }
bool XmlAttributeList_C::GetBool(std::uint32_t i) const {
    const char first = *GetValue(i);
    return first == 't' || first == 'T' || first == '1';
}
