// Values to text and back, in the manner of MOF.
#include "platform/cimhost/CimData.h"

#include <strings.h>

#include <charconv>

namespace {

const std::pair<CMPIType, const char*> typeNames[] = {
    {CMPI_boolean, "boolean"}, {CMPI_char16, "char16"},     {CMPI_real32, "real32"}, {CMPI_real64, "real64"},
    {CMPI_uint8, "uint8"},     {CMPI_uint16, "uint16"},     {CMPI_uint32, "uint32"}, {CMPI_uint64, "uint64"},
    {CMPI_sint8, "sint8"},     {CMPI_sint16, "sint16"},     {CMPI_sint32, "sint32"}, {CMPI_sint64, "sint64"},
    {CMPI_string, "string"},   {CMPI_dateTime, "datetime"}, {CMPI_ref, "reference"}, {CMPI_instance, "instance"}};

bool isSigned(CMPIType type) { return (type & 0x40) != 0; }
unsigned bits(CMPIType type) { return 8u << ((type >> 4) & 3); }

template <class T>
T parsed(std::string_view text, CMPIType type) {
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size())
        throw std::invalid_argument("\"" + std::string(text) + "\" is no " + typeName(type));
    return value;
}

std::string quoted(const std::string& text) {
    std::string result = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') result += '\\';
        result += c;
    }
    return result + '"';
}

} // namespace

bool sameName(std::string_view a, std::string_view b) { return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0; }

const CimValue* find(const CimValues& values, std::string_view name) {
    for (const auto& [key, value] : values)
        if (sameName(key, name)) return &value;
    return nullptr;
}

std::string typeName(CMPIType type) {
    for (const auto& [code, name] : typeNames)
        if (code == (type & ~CMPI_ARRAY)) return std::string(name) + (type & CMPI_ARRAY ? "[]" : "");
    return "type " + std::to_string(type);
}

bool isInteger(CMPIType type) { return type >= CMPI_uint8 && type <= CMPI_sint64; }

CimValue CimValue::nullOf(CMPIType type) {
    CimValue value;
    value.type = type;
    return value;
}

CimValue::CimValue(CMPIType type, std::string_view text) : type(type), null(false) {
    if (type == CMPI_string || type == CMPI_dateTime) {
        string = text;
    } else if (type == CMPI_boolean) {
        number.boolean = sameName(text, "true");
        if (!number.boolean && !sameName(text, "false"))
            throw std::invalid_argument("\"" + std::string(text) + "\" is neither true nor false");
    } else if (type == CMPI_real32) {
        number.real32 = parsed<float>(text, type);
    } else if (type == CMPI_real64) {
        number.real64 = parsed<double>(text, type);
    } else if (type == CMPI_char16) {
        number.char16 = parsed<CMPIChar16>(text, type);
    } else if (isInteger(type) && isSigned(type)) { // narrower members share the low bytes
        number.sint64 = parsed<CMPISint64>(text, type);
        const CMPISint64 limit = CMPISint64(1) << (bits(type) - 1);
        if (bits(type) < 64 && (number.sint64 < -limit || number.sint64 >= limit))
            throw std::invalid_argument(std::string(text) + " does not fit " + typeName(type));
    } else if (isInteger(type)) {
        number.uint64 = parsed<CMPIUint64>(text, type);
        if (bits(type) < 64 && number.uint64 >> bits(type))
            throw std::invalid_argument(std::string(text) + " does not fit " + typeName(type));
    } else {
        throw std::invalid_argument("no value of " + typeName(type) + " can be given as text");
    }
}

CimValue CimValue::arrayOf(CMPIType elementType, std::vector<CimValue> elements) {
    CimValue value = nullOf(elementType | CMPI_ARRAY);
    value.null = false;
    value.elements = std::move(elements);
    return value;
}

CimValue::CimValue(CMPIType type, const CimObject& object) : type(type), null(false), object(std::make_shared<CimObject>(object)) {}

std::string CimValue::text() const {
    if (null) return "NULL";
    std::string list;
    if (type & CMPI_ARRAY) {
        for (const CimValue& element : elements) list += (list.empty() ? "" : ", ") + element.text();
        return "{" + list + "}";
    }
    if (type == CMPI_boolean) return number.boolean ? "true" : "false";
    if (type == CMPI_char16) return std::to_string(number.char16);
    if (type == CMPI_real32) return std::to_string(number.real32);
    if (type == CMPI_real64) return std::to_string(number.real64);
    if (type == CMPI_ref) return quoted(object->path());
    if (type == CMPI_instance) {
        for (const auto& [name, value] : object->properties) list += (list.empty() ? "" : "; ") + name + " = " + value.text();
        return "instance of " + object->className + " {" + list + "}";
    }
    if (!isInteger(type)) return quoted(string);
    const unsigned unused = 64 - bits(type);
    return isSigned(type) ? std::to_string(CMPISint64(number.uint64 << unused) >> unused)
                          : std::to_string(number.uint64 << unused >> unused);
}

std::string CimObject::path() const {
    std::string result = nameSpace + ":" + className;
    char separator = '.';
    for (const auto& [name, value] : keys) {
        result += separator + name + "=" + value.text();
        separator = ',';
    }
    return result;
}
