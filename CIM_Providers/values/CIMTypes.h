// The values in which requests and answers travel through the provider: properties, object paths, instances, method
// arguments, and the one exception type.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace qor::cim::fwf {

// The array form of a type is its code plus one. A datetime is held as text.
enum Primitive_DataType : std::uint32_t {
    PDT_BOOLEAN = 0,
    PDT_BOOLEAN_ARRAY = 1,
    PDT_DATETIME = 4,
    PDT_SINT16 = 10,
    PDT_SINT16_ARRAY = 11,
    PDT_SINT32 = 12,
    PDT_SINT32_ARRAY = 13,
    PDT_SINT64 = 14,
    PDT_SINT64_ARRAY = 15,
    PDT_SINT8 = 16,
    PDT_SINT8_ARRAY = 17,
    PDT_STRING = 18,
    PDT_STRING_ARRAY = 19,
    PDT_UINT16 = 20,
    PDT_UINT16_ARRAY = 21,
    PDT_UINT32 = 22,
    PDT_UINT32_ARRAY = 23,
    PDT_UINT64 = 24,
    PDT_UINT64_ARRAY = 25,
    PDT_UINT8 = 26,
    PDT_UINT8_ARRAY = 27,
    PDT_REFERENCE = 28,
    PDT_REFERENCE_ARRAY = 29,
    PDT_INSTANCE = 30,
    PDT_INSTANCE_ARRAY = 31,
};

class CIMObjectPath;
class CIMInstance;

// Names of classes, properties, keys and parameters have no letter case; object managers hand them on as a client writes them.
bool sameName(std::string_view a, std::string_view b);

// A datetime text as it is: the value type of datetime properties.
class DateAndTime {
public:
    DateAndTime() = default;
    explicit DateAndTime(std::string text) : m_text(std::move(text)) {}
    std::string getDateAndTimeStringValue() const { return m_text; }

    // ---- Nothing in the system calls this ----

    void setDateAndTimeStringValue(std::string text) { m_text = std::move(text); }

private:
    std::string m_text;
};

// The elements of one property; a scalar is element 0. Booleans are kept as bytes.
template <class T>
class CIMValue {
public:
    using Element = std::conditional_t<std::is_same_v<T, bool>, std::uint8_t, T>;

    CIMValue() = default;
    CIMValue(const T& element, bool array, bool null) : isArray(array), isNull(null) { values.push_back(element); }
    CIMValue(const std::vector<T>& elements, bool array, bool null)
        : values(elements.begin(), elements.end()), isArray(array), isNull(null) {}

    // An empty source leaves the elements in place, but for three element types.
    void take(const CIMValue& other) {
        constexpr bool whole = std::is_same_v<T, bool> || std::is_same_v<T, std::int16_t> || std::is_same_v<T, CIMInstance>;
        if (whole || !other.values.empty()) values = other.values;
        if (whole) isArray = other.isArray;
        isNull = other.isNull;
    }

    std::vector<Element> values;
    bool isArray = false;
    bool isNull = false;
};

// Calls f with a std::type_identity of the element type that the code selects. False: it selects none.
template <class F>
bool withElementType(Primitive_DataType type, F f) {
    switch (type) {
        // clang-format off
        case PDT_BOOLEAN: case PDT_BOOLEAN_ARRAY: f(std::type_identity<bool>()); return true;
        case PDT_DATETIME: case PDT_STRING: case PDT_STRING_ARRAY: f(std::type_identity<std::string>()); return true;
        case PDT_SINT8: case PDT_SINT8_ARRAY: f(std::type_identity<std::int8_t>()); return true;
        case PDT_SINT16: case PDT_SINT16_ARRAY: f(std::type_identity<std::int16_t>()); return true;
        case PDT_SINT32: case PDT_SINT32_ARRAY: f(std::type_identity<std::int32_t>()); return true;
        case PDT_SINT64: case PDT_SINT64_ARRAY: f(std::type_identity<std::int64_t>()); return true;
        case PDT_UINT8: case PDT_UINT8_ARRAY: f(std::type_identity<std::uint8_t>()); return true;
        case PDT_UINT16: case PDT_UINT16_ARRAY: f(std::type_identity<std::uint16_t>()); return true;
        case PDT_UINT32: case PDT_UINT32_ARRAY: f(std::type_identity<std::uint32_t>()); return true;
        case PDT_UINT64: case PDT_UINT64_ARRAY: f(std::type_identity<std::uint64_t>()); return true;
        case PDT_REFERENCE: case PDT_REFERENCE_ARRAY: f(std::type_identity<CIMObjectPath>()); return true;
        case PDT_INSTANCE: case PDT_INSTANCE_ARRAY: f(std::type_identity<CIMInstance>()); return true;
            // clang-format on
    }
    return false;
}

class CIMProperty {
public:
    using Holder =
        std::variant<std::monostate, CIMValue<std::string>, CIMValue<std::uint8_t>, CIMValue<std::int8_t>, CIMValue<std::uint16_t>,
                     CIMValue<std::int16_t>, CIMValue<std::uint32_t>, CIMValue<std::int32_t>, CIMValue<float>, CIMValue<double>,
                     CIMValue<std::uint64_t>, CIMValue<std::int64_t>, CIMValue<bool>, CIMValue<CIMObjectPath>, CIMValue<CIMInstance>>;

    CIMProperty();
    CIMProperty(std::string name, Holder value, bool isKey, Primitive_DataType type, bool isClassKey);
    CIMProperty(const CIMProperty& other); // leaves out a value that the type does not select
    CIMProperty(CIMProperty&& other) noexcept;
    CIMProperty& operator=(const CIMProperty& other);
    CIMProperty& operator=(CIMProperty&& other) noexcept;
    ~CIMProperty();

    std::string getName() const { return m_name; }
    const std::string& name() const { return m_name; }
    void setName(std::string name) { m_name = std::move(name); }
    Primitive_DataType getType() const { return m_type; }
    void setType(Primitive_DataType type) { m_type = type; }

    // The elements of this type, or null when the property holds another type.
    template <class T>
    const CIMValue<T>* holder() const {
        return std::get_if<CIMValue<T>>(&m_value);
    }
    const Holder& value() const { return m_value; }

    // The first element, if there is one of this type.
    template <class T>
    std::optional<T> first() const {
        const CIMValue<T>* held = holder<T>();
        if (!held || held->values.empty()) return std::nullopt;
        return held->values.front();
    }
    std::string text() const { return first<std::string>().value_or(""); }

    // Copies; holder, first and text tell the same without one.
    CIMValue<std::string> getStringValue() const { return copy<std::string>(); }
    CIMValue<std::uint32_t> getUint32Value() const { return copy<std::uint32_t>(); }
    CIMValue<CIMObjectPath> getObjectPathValue() const;

    // Takes the value of this type from the source; name, type and flags stay.
    bool setPropValue(Primitive_DataType type, const CIMProperty& source);
    bool equals(const CIMProperty& other) const;                  // name, type, key flag and value
    bool subclassEqualsViewclass(const CIMProperty& other) const; // type and value

    bool isKey = false;
    bool isClassKey = false; // a key of the class that is built from this view

    // ---- Nothing in the system calls these ----

    CIMValue<std::uint8_t> getUint8Value() const { return copy<std::uint8_t>(); }
    CIMValue<std::int8_t> getSint8Value() const { return copy<std::int8_t>(); }
    CIMValue<std::uint16_t> getUint16Value() const { return copy<std::uint16_t>(); }
    CIMValue<std::int16_t> getSint16Value() const { return copy<std::int16_t>(); }
    CIMValue<std::int32_t> getSint32Value() const { return copy<std::int32_t>(); }
    CIMValue<std::uint64_t> getUint64Value() const { return copy<std::uint64_t>(); }
    CIMValue<std::int64_t> getSint64Value() const { return copy<std::int64_t>(); }
    CIMValue<bool> getBoolValue() const { return copy<bool>(); }
    CIMValue<CIMInstance> getInstanceValue() const;

private:
    template <class T>
    CIMValue<T> copy() const {
        const CIMValue<T>* held = holder<T>();
        return held ? *held : CIMValue<T>();
    }

    Primitive_DataType m_type = PDT_BOOLEAN;
    std::string m_name;
    Holder m_value;
};

class CIMObjectPath {
public:
    CIMObjectPath() = default;
    CIMObjectPath(std::string host, std::string nameSpace, std::string className, std::vector<CIMProperty> keys = {})
        : m_host(std::move(host)), m_nameSpace(std::move(nameSpace)), m_className(std::move(className)), m_keys(std::move(keys)) {}

    std::string getHostName() const { return m_host; }
    std::string getNameSpace() const { return m_nameSpace; }
    std::string getClassName() const { return m_className; }
    void setHost(const std::string& host) { m_host = host; }
    void setNameSpace(std::string nameSpace) { m_nameSpace = std::move(nameSpace); }
    void setClassName(std::string className) { m_className = std::move(className); }

    const std::vector<CIMProperty>& keys() const { return m_keys; }
    void setKeyBindings(std::vector<CIMProperty> keys) { m_keys = std::move(keys); }
    template <class T = std::string>
    std::optional<T> getKey(const std::string& name) const; // none: there is no such key, or it has another type

    bool operator==(const CIMObjectPath& other) const; // class and keys; not host and namespace
    std::string toString() const;

    // ---- Nothing in the system calls these ----

    std::vector<CIMProperty> getKeyBindings() const { return m_keys; }
    void clearObjectPath() { *this = CIMObjectPath(); }

private:
    std::string m_host, m_nameSpace, m_className;
    std::vector<CIMProperty> m_keys;
};

class CIMInstance {
public:
    CIMInstance() = default;
    explicit CIMInstance(std::string className) : m_className(std::move(className)) {}

    std::string getClassName() const { return m_className; }
    void setClassName(std::string className) { m_className = std::move(className); }
    void setPath(const CIMObjectPath& path); // host, namespace and class; not the keys
    CIMObjectPath getPath() const { return {m_host, m_nameSpace, m_className, m_keys}; }

    void addProperty(CIMProperty property);

    // Null when absent; valid until the list changes.
    CIMProperty* getPropertyByName(const std::string& name);
    const CIMProperty* getPropertyByName(const std::string& name) const;
    CIMProperty* getKeyPropertyByName(const std::string& name);
    const CIMProperty* getKeyPropertyByName(const std::string& name) const;

    const std::vector<CIMProperty>& properties() const { return m_properties; }
    const std::vector<CIMProperty>& keys() const { return m_keys; }

    // ---- Nothing in the system calls these ----

    void addCimKeyBinding(CIMProperty property);
    std::uint32_t getPropertyCount() const { return static_cast<std::uint32_t>(m_properties.size()); }
    CIMProperty getProperty(std::uint32_t index) const { return m_properties.at(index); }
    std::vector<CIMProperty> getPropertyList() const { return m_properties; }
    std::vector<CIMProperty> getKeyPropertyList() const { return m_keys; }
    void removeAllProperties();

private:
    std::string m_host, m_nameSpace, m_className;
    std::vector<CIMProperty> m_keys, m_properties; // every key stands in both
};

class CIMMethodParam {
public:
    void addArgument(const CIMProperty& argument) { m_arguments.push_back(argument); }
    CIMProperty* getArgumentByName(const std::string& name); // null when absent
    const CIMProperty* getArgumentByName(const std::string& name) const;
    const std::vector<CIMProperty>& arguments() const { return m_arguments; }
    std::string toString() const; // the names, with nothing between them

    // ---- Nothing in the system calls these ----

    std::uint32_t getArgumentCount() const { return static_cast<std::uint32_t>(m_arguments.size()); }
    CIMProperty getArgument(std::uint32_t index) const { return m_arguments.at(index); }
    void clearArgument() { m_arguments.clear(); }

private:
    std::vector<CIMProperty> m_arguments;
};

template <class T>
std::optional<T> CIMObjectPath::getKey(const std::string& name) const {
    for (const CIMProperty& key : m_keys)
        if (sameName(key.name(), name)) return key.first<T>();
    return std::nullopt;
}

// Codes 1 to 18 are CIM status numbers, which the client gets unchanged; 20: the keys do not name one object; 24: the adapter
// failed. Both reach the client as 1.
class CIMException {
public:
    CIMException() = default;
    CIMException(std::uint32_t code, std::string message) : m_code(code), m_message(std::move(message)) {}
    CIMException(std::uint32_t code, const char* format, ...) __attribute__((format(printf, 3, 4)));

    std::uint32_t getErrCode() const { return m_code; }
    std::string getErrMessage() const { return m_message; }

private:
    std::uint32_t m_code = 0;
    std::string m_message;
};

// The CIM type of a C++ type; a vector is the array form.
template <class T>
struct CIMTypeOf;
// clang-format off
template <> struct CIMTypeOf<bool> { static constexpr auto code = PDT_BOOLEAN; };
template <> struct CIMTypeOf<DateAndTime> { static constexpr auto code = PDT_DATETIME; };
template <> struct CIMTypeOf<std::int8_t> { static constexpr auto code = PDT_SINT8; };
template <> struct CIMTypeOf<std::int16_t> { static constexpr auto code = PDT_SINT16; };
template <> struct CIMTypeOf<std::int32_t> { static constexpr auto code = PDT_SINT32; };
template <> struct CIMTypeOf<std::int64_t> { static constexpr auto code = PDT_SINT64; };
template <> struct CIMTypeOf<std::uint8_t> { static constexpr auto code = PDT_UINT8; };
template <> struct CIMTypeOf<std::uint16_t> { static constexpr auto code = PDT_UINT16; };
template <> struct CIMTypeOf<std::uint32_t> { static constexpr auto code = PDT_UINT32; };
template <> struct CIMTypeOf<std::uint64_t> { static constexpr auto code = PDT_UINT64; };
template <> struct CIMTypeOf<std::string> { static constexpr auto code = PDT_STRING; };
template <> struct CIMTypeOf<CIMObjectPath> { static constexpr auto code = PDT_REFERENCE; };
template <> struct CIMTypeOf<CIMInstance> { static constexpr auto code = PDT_INSTANCE; };
template <class T> struct CIMTypeOf<std::vector<T>> { static constexpr auto code = Primitive_DataType(CIMTypeOf<T>::code + 1); };
// clang-format on

// Makes every property of the provider. The CIM type is the explicit template argument, never deduced from the value:
// property<std::uint16_t>("Slot", 3), property<std::vector<std::string>>("Names", names), property<DateAndTime>("Start", time).
template <class T>
CIMProperty property(std::string name, const std::type_identity_t<T>& value, bool isKey = false, bool isClassKey = false) {
    constexpr Primitive_DataType type = CIMTypeOf<T>::code;
    if constexpr (std::is_same_v<T, DateAndTime>)
        return {std::move(name), CIMValue<std::string>(value.getDateAndTimeStringValue(), false, false), isKey, type, isClassKey};
    else if constexpr (type % 2 == 1)
        return {std::move(name), CIMValue<typename T::value_type>(value, false, false), isKey, type, isClassKey};
    else
        return {std::move(name), CIMValue<T>(value, false, false), isKey, type, isClassKey};
}

using Paths = std::vector<CIMObjectPath>;
using Instances = std::vector<CIMInstance>;
using Properties = std::vector<CIMProperty>;

} // namespace qor::cim::fwf
