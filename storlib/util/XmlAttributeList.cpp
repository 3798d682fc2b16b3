// Filling and searching an attribute list.
#include "storlib/util/XmlAttributeList.h"

#include <algorithm>

void XmlAttributeList_C::Append(const char* name, const char* value) {
    if (name) entries.push_back({name, value ? value : ""});
}

// An absent name gives the number of entries, which the getters that take a place answer as they
// do one past the end.
std::uint32_t XmlAttributeList_C::placeOf(std::string_view name) const {
    return static_cast<std::uint32_t>(std::ranges::find(entries, name, &Entry::name) - entries.begin());
}
