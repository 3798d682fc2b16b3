// The visitor of an object's attributes. Each class lists them once, in `describe`: this list writes both forms of a document and reads
// them back. The type of a field decides how its value is written and converted.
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
    Digit = 64,     // a flag that is written as 0 or 1
    // Written only of objects that were built from a controller:
    Live = Full << 7,     // into the full form
    LiveUser = User << 7, // into the user's form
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

class Attributes {
public:
    Attributes(Writer& writer, Form form, bool live) : writer(&writer), wanted(form | (live ? form << 7 : 0)) {}
    explicit Attributes(const XmlAttributeList_C& list) : list(&list), wanted(Read | ReadAlways) {}

    template <class T>
    void operator()(const char* name, T& field, unsigned forms) {
        if (!(forms & wanted)) return;
        list ? read(name, field, forms) : write(name, field, forms);
    }

    // A value that is computed for writing has no field to go back to.
    template <class T>
    void operator()(const char* name, const T& value, unsigned forms) {
        if (!list && (forms & wanted)) write(name, value, forms);
    }

private:
    template <class T>
    void write(const char* name, const T& value, unsigned forms) {
        if constexpr (std::is_convertible_v<const T&, const char*>)
            writeText(name, value, forms);
        else if constexpr (requires { value.c_str(); })
            writeText(name, value.c_str(), forms);
        else if constexpr (std::is_same_v<T, bool>)
            (forms & Digit) ? writer->writeInt(name, value) : writer->writeBool(name, value);
        else if constexpr (std::is_enum_v<T> || sizeof(T) < 4)
            writer->writeInt(name, static_cast<std::int32_t>(value));
        else if constexpr (sizeof(T) == 8 && std::is_signed_v<T>)
            writer->writeI64(name, value);
        else if constexpr (sizeof(T) == 8)
            writer->writeU64(name, value);
        else if constexpr (std::is_signed_v<T>)
            writer->writeInt(name, value);
        else
            writer->writeULong(name, value);
    }

    void writeText(const char* name, const char* value, unsigned forms) {
        if (!(forms & Ascii)) return writer->writeString(name, value);
        std::string scratch = value;
        writer->writeASCIIString(name, scratch.data());
    }

    template <class T>
    void read(std::string_view name, T& field, unsigned forms) {
        const char* value = list->Find(name);
        if (!value && !(forms & ReadAlways)) return;
        if (!value) value = "";
        if constexpr (requires { field.c_str(); })
            readText(value, field);
        else if constexpr (std::is_same_v<T, bool>)
            readFlag(value, field, forms);
        else if constexpr (std::is_enum_v<T> || sizeof(T) < 4)
            field = static_cast<T>(parseNumber<std::int32_t>(value, 10));
        else
            field = parseNumber<T>(value, 10);
    }

    template <class Text>
    static void readText(const char* value, Text& field) {
        if (*value && std::strchr(value, '&'))
            field = decodeEntities(value).c_str();
        else
            field = value;
    }

    static void readFlag(const char* value, bool& field, unsigned forms) {
        if (!(forms & ExactFlag) || !std::strcmp(value, "true") || !std::strcmp(value, "false")) field = isTrue(value);
    }

    Writer* writer = nullptr;
    const XmlAttributeList_C* list = nullptr;
    unsigned wanted; // the forms whose attributes are written or read
};
