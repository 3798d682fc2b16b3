// The visitors of a class's attribute list: one list, `describe(self, visit)`, serves both written forms and reading. The type of a
// field decides how its value is written and converted.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "storlib/util/Writer.h"
#include "storlib/util/XmlAttributeList.h"

enum Form : unsigned {
    Full = 1,       // written into the full configuration
    User = 2,       // written into a user's saved configuration
    Read = 4,       // read when the attribute is present
    ReadAlways = 8, // read when it is absent too: as 0, false or empty
    ExactFlag = 16, // a flag that takes only "true" and "false"
    Ascii = 32,     // a text that is written in 7 bits
    // Written only of objects that were built from a controller:
    Live = Full << 6,     // into the full form
    LiveUser = User << 6, // into the user's form
};

// The five entities that the writer produces become their characters again.
inline std::string decodeEntities(std::string_view text) {
    static constexpr struct {
        std::string_view entity;
        char character;
    } kEntities[] = {{"&quot;", '"'}, {"&amp;", '&'}, {"&apos;", '\''}, {"&lt;", '<'}, {"&gt;", '>'}};
    std::string plain;
    plain.reserve(text.size());
    while (!text.empty()) {
        std::size_t used = 1;
        char character = text.front();
        if (character == '&') {
            for (const auto& row : kEntities) {
                if (!text.starts_with(row.entity)) continue;
                used = row.entity.size();
                character = row.character;
                break;
            }
        }
        plain += character;
        text.remove_prefix(used);
    }
    return plain;
}

class AttributeWriter {
public:
    AttributeWriter(Writer& writer, Form form, bool live = false) : writer(writer), written(form | (live ? form << 6 : 0)) {}

    template <class T>
    void operator()(const char* name, const T& field, unsigned forms) {
        if (!(forms & written)) return;
        if constexpr (std::is_convertible_v<const T&, const char*>)
            text(name, field, forms);
        else if constexpr (requires { field.c_str(); })
            text(name, field.c_str(), forms);
        else if constexpr (std::is_same_v<T, bool>)
            writer.writeBool(name, field);
        else if constexpr (std::is_floating_point_v<T>)
            writer.writeDouble(name, field);
        else if constexpr (std::is_enum_v<T> || sizeof(T) < 4)
            writer.writeInt(name, static_cast<std::int32_t>(field));
        else if constexpr (sizeof(T) == 8 && std::is_signed_v<T>)
            writer.writeI64(name, field);
        else if constexpr (sizeof(T) == 8)
            writer.writeU64(name, field);
        else if constexpr (std::is_signed_v<T>)
            writer.writeInt(name, field);
        else
            writer.writeULong(name, field);
    }

private:
    void text(const char* name, const char* value, unsigned forms) {
        if (!(forms & Ascii)) return writer.writeString(name, value);
        std::string scratch = value;
        writer.writeASCIIString(name, scratch.data());
    }

    Writer& writer;
    unsigned written; // the forms whose attributes are
};

class AttributeReader {
public:
    explicit AttributeReader(const XmlAttributeList_C& list) : list(list) {}

    template <class T>
    void operator()(std::string_view name, T& field, unsigned forms) {
        if (!(forms & (Read | ReadAlways))) return;
        const char* value = list.Find(name);
        if (!value && !(forms & ReadAlways)) return;
        if (!value) value = "";
        if constexpr (requires { field.c_str(); })
            text(value, field);
        else if constexpr (std::is_same_v<T, bool>)
            flag(value, field, forms);
        else if constexpr (std::is_enum_v<T> || sizeof(T) < 4)
            field = static_cast<T>(parseNumber<std::int32_t>(value, 10));
        else
            field = parseNumber<T>(value, 10);
    }

    // A value that is computed for writing has no field to go back to.
    template <class T>
    void operator()(std::string_view, const T&, unsigned) {}

private:
    template <class Text>
    static void text(const char* value, Text& field) {
        if (*value && std::strchr(value, '&'))
            field = decodeEntities(value).c_str();
        else
            field = value;
    }

    static void flag(const char* value, bool& field, unsigned forms) {
        if (!(forms & ExactFlag) || !std::strcmp(value, "true") || !std::strcmp(value, "false")) field = isTrue(value);
    }

    const XmlAttributeList_C& list;
};
