// The text that a writer makes of an object or a tree.
#pragma once

#include <string>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/XMLWriter.h"

// Hands a callback an XMLWriter bound to a local char pointer and returns the text that pointer
// then holds; the wrappers below differ in which object or tree call they make in that callback.
template <class Write>
std::string writtenBy(Write&& write) {
    char* text = nullptr;
    XMLWriter writer(&text);
    write(writer);
    // The pointer may still be null, from which no std::string can be built. The copy is made
    // while writer still exists.
    return text ? text : "";
}

inline std::string fullForm(const RaidObject& object) {
    return writtenBy([&](XMLWriter& writer) { object.writeTo(&writer); });
}

inline std::string userForm(const RaidObject& object) {
    return writtenBy([&](XMLWriter& writer) { object.writeToXML(&writer); });
}

inline std::string fullTree(const RaidObject& root) {
    return writtenBy([&](XMLWriter& writer) { writer.writeTree(&root); });
}

inline std::string userTree(const RaidObject& root) {
    return writtenBy([&](XMLWriter& writer) { writer.writeUserConfigTree(&root); });
}
