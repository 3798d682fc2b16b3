// Requests of the object manager become the provider's values. Nothing is kept of the object manager's data, and a null inside it
// is an empty value.
#include <algorithm>
#include <cstring>
#include <optional>

#include "CIM_Providers/adapter/CMPIHelper.h"
#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/os/WYXSystem.h"

namespace qor::cim::adap::cmpi {

using namespace fwf;

namespace {

// Reads paths, instances and method arguments through the CMPI macros and builds the framework's
// values from them. Each macro call that reports a status is followed by check(), which throws a
// CIMException, so a failed read ends the conversion. Keys, properties and arguments all pass
// through converted(), which looks up the type in one table and lets element() or elements() read
// the value. References inside them lead back to the path conversion, so it can recurse.
void check(const CMPIStatus& status, std::uint32_t code = 1, const char* message = " :: Operation Failed") {
    if (status.rc != CMPI_RC_OK) throw CIMException(code, "%s", message);
}

// Null when there are none.
const char* characters(const CMPIString* string) {
    if (CMIsNullObject(string)) return nullptr;
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    const char* const found = CMGetCharsPtr(string, &status);
    check(status);
    return found;
}

// Makes a copy of the characters, which belong to the object manager's string, so the result stays
// valid after that string is released.
std::string text(const CMPIString* string) {
    const char* const found = characters(string);
    return found ? found : "";
}

// Whatever is wrong with an inner path, the outer object is what failed.
CIMObjectPath innerPath(const CMPIObjectPath* path, bool keys) {
    if (CMIsNullObject(path)) return {};
    try {
        return CMPIHelper::CMPIObjectPathToFrameworkObjectPath(path, keys);
    } catch (const CIMException&) {
        // Codes 3 and 5 would reach the client as an invalid namespace or class of the request
        // itself. Code 1 becomes a general failure instead.
        throw CIMException(1, " :: Operation Failed");
    }
}

// Each value is a bit of its own, so that a table row can allow several uses at once.
enum Use { key = 1, property = 2, argument = 4 };

// One accepted CMPI type, the framework type it turns into, and the Use bits for which it is
// accepted.
struct Inbound {
    CMPIType type;
    Primitive_DataType code;
    int uses;
};

// A type without a row, or without the bit for a use, is not converted for that use. Keys and
// properties are then left out, while an argument fails the request. Each type may have only one
// row, because the search stops at the first.
constexpr Inbound inbound[] = {
    {CMPI_boolean, PDT_BOOLEAN, key | property | argument},
    {CMPI_sint64, PDT_UINT32, key}, // every integer key arrives so
    {CMPI_uint8, PDT_UINT8, property | argument},
    {CMPI_uint16, PDT_UINT16, property | argument},
    {CMPI_uint32, PDT_UINT32, property | argument},
    {CMPI_uint64, PDT_UINT64, property | argument},
    {CMPI_string, PDT_STRING, key | property | argument},
    {CMPI_dateTime, PDT_DATETIME, property | argument},
    {CMPI_ref, PDT_REFERENCE, key | property | argument},
    {CMPI_sint16, PDT_SINT16, property},
    {CMPI_booleanA, PDT_BOOLEAN_ARRAY, property},
    {CMPI_uint8A, PDT_UINT8_ARRAY, property | argument},
    {CMPI_sint8A, PDT_SINT8_ARRAY, argument},
    {CMPI_uint16A, PDT_UINT16_ARRAY, property},
    {CMPI_uint32A, PDT_UINT32_ARRAY, property | argument},
    {CMPI_uint64A, PDT_UINT64_ARRAY, property},
    {CMPI_stringA, PDT_STRING_ARRAY, property | argument},
    {CMPI_refA, PDT_REFERENCE_ARRAY, argument},
};

template <class T>
T element(const CMPIData& data, CMPIType type, Use use) {
    if constexpr (std::is_same_v<T, CIMObjectPath>) {
        // References in keys and arguments bring their own keys along; those in properties give
        // only host, namespace and class.
        return innerPath(data.value.ref, use != property);
    } else if constexpr (std::is_same_v<T, std::string>) {
        // The null flag is checked before the union is read, since a null value need not hold a
        // usable pointer.
        if (CMIsNullValue(data)) return "";
        if (type != CMPI_dateTime) return text(data.value.string);
        if (CMIsNullObject(data.value.dateTime)) return "";
        CMPIStatus status = {CMPI_RC_OK, nullptr};
        const CMPIString* const time = CMGetStringFormat(data.value.dateTime, &status);
        check(status);
        return text(time);
    } else {
        if (CMIsNullValue(data)) return T();
        // Read through its own member and then cast, because the wanted type is smaller. Copying
        // only its first bytes would depend on the byte order.
        if (type == CMPI_sint64) return static_cast<T>(data.value.sint64);
        // Compared with 0 so that any other value counts as true; copying such a byte into a bool
        // would not be valid.
        if constexpr (std::is_same_v<T, bool>) return data.value.boolean != 0;
        T number; // every member of the union begins at its start
        std::memcpy(&number, &data.value, sizeof number);
        return number;
    }
}

// A null among numbers makes the whole list null: its 0 would pass for a value.
template <class T>
CIMValue<T> elements(const CMPIData& data, Use use) {
    const CMPIArray* const array = data.value.array;
    CIMValue<T> all(std::vector<T>(), true, CMIsNullValue(data));
    // Other null lists end here, but a list of references goes on and keeps its null flag.
    if (all.isNull && !std::is_same_v<T, CIMObjectPath>) return {T(), true, true};
    // A missing array without the null flag gives an empty list that is not null.
    if (CMIsNullObject(array)) return all;
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    const CMPICount count = CMGetArrayCount(array, &status);
    check(status);
    for (CMPICount i = 0; i < count; ++i) {
        const CMPIData item = CMGetArrayElementAt(array, i, &status);
        check(status);
        // Without the array bit, the type is that of one element: CMPI_uint8A becomes CMPI_uint8,
        // which element() expects.
        all.values.push_back(element<T>(item, data.type & ~CMPI_ARRAY, use));
        // The numbers 3, null, 5 are stored as 3, 0, 5 and the list is marked null. A null string
        // becomes "" and leaves the list as it is.
        if (std::is_arithmetic_v<T> && CMIsNullValue(item)) all.isNull = true;
    }
    return all;
}

// Nothing for a type that is not used so.
std::optional<CIMProperty> converted(const CMPIString* name, const CMPIData& data, Use use) {
    const auto row = std::find_if(std::begin(inbound), std::end(inbound), [&](const Inbound& r) { return r.type == data.type; });
    if (row == std::end(inbound) || !(row->uses & use)) return std::nullopt;
    // Only a single argument keeps its null flag. A null key or property becomes an empty value or
    // 0, and lists set their flag in elements().
    const bool null = use == argument && CMIsNullValue(data);
    CIMProperty::Holder value;
    withElementType(row->code, [&]<class T>(std::type_identity<T>) {
        // element() has no way to read an instance, so this type must be left out for the code to
        // compile. No row of the table asks for it.
        if constexpr (!std::is_same_v<T, CIMInstance>) {
            if (data.type & CMPI_ARRAY)
                value = elements<T>(data, use);
            else
                value = CIMValue<T>(element<T>(data, data.type, use), false, null);
        }
    });
    return CIMProperty(text(name), std::move(value), use == key, row->code, false);
}

std::vector<CIMProperty> keysOf(const CMPIObjectPath* path) {
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    const CMPICount count = CMGetKeyCount(path, &status);
    check(status);
    std::vector<CIMProperty> keys;
    for (CMPICount i = 0; i < count; ++i) {
        CMPIString* name = nullptr;
        const CMPIData data = CMGetKeyAt(path, i, &name, &status);
        check(status);
        // A key of an unsupported type is skipped without an error, so the path may have fewer
        // keys than the client sent.
        if (auto found = converted(name, data, key)) keys.push_back(std::move(*found));
    }
    return keys;
}

} // namespace

// A failed namespace read gives code 3 and a failed class read code 5, and both reach the client
// unchanged. A namespace or class that is merely null throws nothing: the result has no class
// name, and callers have to check for that.
CIMObjectPath CMPIHelper::CMPIObjectPathToFrameworkObjectPath(const CMPIObjectPath* path, bool keys) {
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    CMPIString* const nameSpace = CMGetNameSpace(path, &status);
    check(status, 3, " :: Invalid namespace");
    const char* const nameSpaceText = characters(nameSpace);
    CMPIString* const className = CMGetClassName(path, &status);
    check(status, 5, " :: Invalid class");
    const char* const classText = characters(className);
    const std::optional<std::string> host = hostName();
    if (!host) throw CIMException(1, " :: Operation Failed");

    CIMObjectPath result;
    result.setHost(*host);
    if (!nameSpaceText) {
        WyxLogMsg(logError, "CMPIHelper::CMPIObjectPathToFrameworkObjectPath() - NameSpace is NULL");
        return result;
    }
    result.setNameSpace(nameSpaceText);
    if (!classText) {
        WyxLogMsg(logError, "CMPIHelper::CMPIObjectPathToFrameworkObjectPath() - ClassName is NULL");
        return result;
    }
    result.setClassName(classText);
    // The two texts point into these strings, so the release must come after their last use.
    CMRelease(nameSpace);
    CMRelease(className);
    if (keys) result.setKeyBindings(keysOf(path));
    return result;
}

// The path is given by the caller and not read from the instance, so the two are not compared.
CIMInstance CMPIHelper::CMPIInstanceToFrameworkInstance(const CMPIInstance* instance, const CIMObjectPath& path) {
    CIMInstance result;
    result.setPath(path);
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    const CMPICount count = CMGetPropertyCount(instance, &status);
    check(status);
    for (CMPICount i = 0; i < count; ++i) {
        CMPIString* name = nullptr;
        const CMPIData data = CMGetPropertyAt(instance, i, &name, &status);
        check(status);
        // Null properties are skipped as well, since their state is not good either.
        if (data.state != CMPI_goodValue) continue; // keys are no changes
        if (auto found = converted(name, data, property)) result.addProperty(std::move(*found));
    }
    return result;
}

CIMMethodParam CMPIHelper::CMPIArgsToFrameWorkMethodParam(const CMPIArgs* arguments) {
    CIMMethodParam result;
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    const CMPICount count = CMGetArgCount(arguments, &status);
    check(status);
    for (CMPICount i = 0; i < count; ++i) {
        CMPIString* name = nullptr;
        const CMPIData data = CMGetArgAt(arguments, i, &name, &status);
        check(status);
        const auto found = converted(name, data, argument);
        // Unlike a key or property, an argument is not dropped silently, because the method would
        // then run with less than the client gave.
        if (!found) throw CIMException(7, " :: Not supported");
        result.addArgument(*found);
    }
    return result;
}

// The list must end with a null entry, as no length is passed. A null list gives an empty vector.
std::vector<std::string> CMPIHelper::ConvertChartoStringVector(const char* const* texts) {
    std::vector<std::string> result;
    for (; texts && *texts; ++texts) result.push_back(*texts);
    return result;
}

// Codes 2 to 18 have the same numbers on both sides. All others become a general failure: 5 stays
// 5, 24 becomes CMPI_RC_ERR_FAILED, and so does 0, so an exception never looks like success.
CMPIrc CMPIHelper::ConvertFrameWorkErrorCodeToCmpiErrorCode(std::uint32_t code) {
    return code >= 2 && code <= 18 ? static_cast<CMPIrc>(code) : CMPI_RC_ERR_FAILED;
}

} // namespace qor::cim::adap::cmpi
