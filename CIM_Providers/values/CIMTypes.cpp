// Copying, comparing and naming the provider's values.
#include "CIM_Providers/values/CIMTypes.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace qor::cim::fwf {

namespace {

// Not compared: datetimes, lists of references, embedded instances.
bool comparable(Primitive_DataType type) {
    return type == PDT_BOOLEAN || type == PDT_BOOLEAN_ARRAY || (type >= PDT_SINT16 && type <= PDT_REFERENCE);
}

template <class List>
auto* named(List& list, const std::string& name) {
    const auto found = std::find_if(list.begin(), list.end(), [&](const CIMProperty& p) { return sameName(p.name(), name); });
    return found == list.end() ? nullptr : &*found;
}

std::string keyText(const CIMProperty& key) {
    std::string text;
    withElementType(key.getType(), [&]<class T>(std::type_identity<T>) {
        const auto value = key.first<T>();
        if (!value) return;
        if constexpr (std::is_same_v<T, std::string>)
            text = key.getType() == PDT_STRING ? '"' + *value + '"' : *value;
        else if constexpr (std::is_same_v<T, CIMObjectPath>)
            text = value->toString();
        else if constexpr (std::is_same_v<T, bool>)
            text = *value ? "TRUE" : "FALSE";
        else if constexpr (std::is_integral_v<T>)
            text = std::to_string(*value);
    });
    return text;
}

} // namespace

bool sameName(std::string_view a, std::string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }; // in any locale
    return a.size() == b.size() && (a == b || std::ranges::equal(a, b, {}, lower, lower));
}

CIMProperty::CIMProperty() = default;
CIMProperty::CIMProperty(CIMProperty&& other) noexcept = default;
CIMProperty& CIMProperty::operator=(const CIMProperty& other) = default;
CIMProperty& CIMProperty::operator=(CIMProperty&& other) noexcept = default;
CIMProperty::~CIMProperty() = default;

CIMProperty::CIMProperty(std::string name, Holder value, bool isKey, Primitive_DataType type, bool isClassKey)
    : isKey(isKey), isClassKey(isClassKey), m_type(type), m_name(std::move(name)), m_value(std::move(value)) {}

CIMProperty::CIMProperty(const CIMProperty& other)
    : isKey(other.isKey), isClassKey(other.isClassKey), m_type(other.m_type), m_name(other.m_name) {
    withElementType(m_type, [&]<class T>(std::type_identity<T>) {
        if (const CIMValue<T>* held = other.holder<T>()) m_value.emplace<CIMValue<T>>(*held);
    });
}

CIMValue<CIMObjectPath> CIMProperty::getObjectPathValue() const { return copy<CIMObjectPath>(); }
CIMValue<CIMInstance> CIMProperty::getInstanceValue() const { return copy<CIMInstance>(); }

bool CIMProperty::setPropValue(Primitive_DataType type, const CIMProperty& source) {
    if (!comparable(type) && type != PDT_DATETIME) throw CIMException(1, "%s :: %s.", "setPropValue", " :: Operation Failed");
    withElementType(type, [&]<class T>(std::type_identity<T>) {
        const CIMValue<T> value = source.copy<T>();
        if (!holder<T>()) m_value.emplace<CIMValue<T>>();
        std::get<CIMValue<T>>(m_value).take(value);
    });
    return true;
}

bool CIMProperty::equals(const CIMProperty& other) const {
    return sameName(m_name, other.m_name) && isKey == other.isKey && subclassEqualsViewclass(other);
}

bool CIMProperty::subclassEqualsViewclass(const CIMProperty& other) const {
    if (m_type != other.m_type || !comparable(m_type)) return false;
    bool equal = false;
    withElementType(m_type, [&]<class T>(std::type_identity<T>) {
        if constexpr (!std::is_same_v<T, CIMInstance>) {
            const CIMValue<T>*mine = holder<T>(), *theirs = other.holder<T>();
            equal =
                mine && theirs ? mine->values == theirs->values : (!mine || mine->values.empty()) && (!theirs || theirs->values.empty());
        }
    });
    return equal;
}

bool CIMObjectPath::operator==(const CIMObjectPath& other) const {
    return sameName(m_className, other.m_className) && m_keys.size() == other.m_keys.size() &&
           std::all_of(m_keys.begin(), m_keys.end(), [&](const CIMProperty& key) {
               const CIMProperty* theirs = named(other.m_keys, key.name());
               return theirs && key.equals(*theirs);
           });
}

std::string CIMObjectPath::toString() const {
    std::string text = "//" + m_host + "/" + m_nameSpace + ":" + m_className + ".";
    for (const CIMProperty& key : m_keys) {
        if (&key != &m_keys.front()) text += ',';
        text += key.name() + "=" + keyText(key);
    }
    return text;
}

void CIMInstance::setPath(const CIMObjectPath& path) {
    m_host = path.getHostName();
    m_nameSpace = path.getNameSpace();
    m_className = path.getClassName();
}

void CIMInstance::addProperty(CIMProperty property) {
    if (property.isKey) m_keys.push_back(property);
    m_properties.push_back(std::move(property));
}

void CIMInstance::addCimKeyBinding(CIMProperty property) {
    property.isKey = true;
    addProperty(std::move(property));
}

CIMProperty* CIMInstance::getPropertyByName(const std::string& name) { return named(m_properties, name); }
const CIMProperty* CIMInstance::getPropertyByName(const std::string& name) const { return named(m_properties, name); }
CIMProperty* CIMInstance::getKeyPropertyByName(const std::string& name) { return named(m_keys, name); }
const CIMProperty* CIMInstance::getKeyPropertyByName(const std::string& name) const { return named(m_keys, name); }

void CIMInstance::removeAllProperties() {
    m_properties.clear();
    m_keys.clear();
}

CIMProperty* CIMMethodParam::getArgumentByName(const std::string& name) { return named(m_arguments, name); }
const CIMProperty* CIMMethodParam::getArgumentByName(const std::string& name) const { return named(m_arguments, name); }

std::string CIMMethodParam::toString() const {
    std::string names;
    for (const CIMProperty& argument : m_arguments) names += argument.name();
    return names;
}

CIMException::CIMException(std::uint32_t code, const char* format, ...) : m_code(code) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    m_message = text;
}

} // namespace qor::cim::fwf
