// The provider's values become data of the object manager. Every value goes through one function; the form in which a type travels,
// and where it may stand, is one row of a table. An item that has no value, or one that the object manager cannot make, is left unset.
#include <cstring>
#include <memory>

#include "CIM_Providers/adapter/CMPIHelper.h"
#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "storlib/util/Readable.h"

namespace qor::cim::adap::cmpi {

using namespace fwf;

namespace {

enum Use { key = 1, property = 2, argument = 4, item = key | property, any = item | argument };

struct Outbound {
    CMPIType type = CMPI_null;
    int uses = 0;
};

constexpr Outbound outbound[] = {
    // clang-format off
    {CMPI_boolean, any}, {CMPI_booleanA, item},
    {}, {},
    {CMPI_dateTime, item},
    {}, {}, {}, {}, {},
    {CMPI_sint16, any}, {CMPI_sint16A, item},
    {CMPI_sint32, any}, {CMPI_sint32A, item},
    {CMPI_sint64, any}, {CMPI_sint64A, item},
    {CMPI_sint8, any}, {CMPI_sint8A, item},
    {CMPI_string, any}, {CMPI_stringA, any},
    {CMPI_uint16, any}, {CMPI_uint16A, item},
    {CMPI_uint32, any}, {CMPI_uint32A, any},
    {CMPI_uint64, any}, {CMPI_uint64A, any},
    {CMPI_uint8, any}, {CMPI_uint8A, item},
    {CMPI_ref, any}, {CMPI_refA, argument},
    {CMPI_instance, property | argument}, {CMPI_instanceA, argument},
    // clang-format on
};
static_assert(std::size(outbound) == PDT_INSTANCE_ARRAY + 1);

// CMPI_null: the type may not stand here.
CMPIType typeFor(Use use, Primitive_DataType code) {
    return code < std::size(outbound) && (outbound[code].uses & use) ? outbound[code].type : CMPI_null;
}

struct Release {
    template <class Object>
    void operator()(Object* object) const {
        CMRelease(object);
    }
};
template <class Object>
using Owned = std::unique_ptr<Object, Release>;

// False: there is no object to set.
template <class Object>
bool hold(Object*& member, Object* made) {
    member = made;
    return !CMIsNullObject(made);
}

template <class T>
bool make(const T& element, CMPIType type, const CMPIBroker* broker, const char** properties, CMPIValue& value) {
    if constexpr (std::is_same_v<T, std::string>) {
        if (type == CMPI_dateTime) return hold(value.dateTime, CMNewDateTimeFromChars(broker, element.c_str(), nullptr));
        return hold(value.string, CMNewString(broker, readable(element).c_str(), nullptr));
    } else if constexpr (std::is_same_v<T, CIMObjectPath>) {
        return hold(value.ref, CMPIHelper::FrameworkObjectPathToCMPIObjectPath(element, broker));
    } else if constexpr (std::is_same_v<T, CIMInstance>) {
        return hold(value.inst, CMPIHelper::FrameworkInstanceToCMPIInstance(element, broker, properties));
    } else {
        std::memcpy(&value, &element, sizeof element); // every member of the union begins at its start
        return true;
    }
}

// The objects made for the elements end with the request.
template <class T>
bool makeArray(const std::vector<T>& elements, CMPIType type, const CMPIBroker* broker, CMPIValue& array) {
    constexpr bool instances = std::is_same_v<T, CIMInstance>;
    if constexpr (instances) WyxLogMsg(logDebug, "array 3 ");
    if (!hold(array.array, CMNewArray(broker, static_cast<CMPICount>(elements.size()), type, nullptr))) return false;
    if constexpr (instances) WyxLogMsg(logDebug, "Converting instance ");
    for (std::size_t i = 0; i < elements.size(); ++i) {
        if constexpr (instances) WyxLogMsg(logDebug, "inserting");
        CMPIValue element = {};
        if (make(elements[i], type, broker, nullptr, element)) CMSetArrayElementAt(array.array, static_cast<CMPICount>(i), &element, type);
    }
    return true;
}

void release(const CMPIValue& value, CMPIType type) {
    if (type & CMPI_ARRAY) CMRelease(value.array);
    if (type == CMPI_string) CMRelease(value.string);
    if (type == CMPI_dateTime) CMRelease(value.dateTime);
    if (type == CMPI_ref) CMRelease(value.ref);
    if (type == CMPI_instance) CMRelease(value.inst);
}

// Makes the value of a key, property or argument and sets it in the target.
template <class Target>
CMPIStatus set(Target* target, CMPIStatus (*setter)(Target*, const char*, const CMPIValue*, CMPIType), const CIMProperty& sent,
               CMPIType type, const CMPIBroker* broker, const char** properties = nullptr) {
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    withElementType(sent.getType(), [&]<class T>(std::type_identity<T>) {
        const CIMValue<T>* const held = sent.holder<T>();
        if (!held || (held->values.empty() && !(type & CMPI_ARRAY))) return;
        CMPIValue value = {};
        if (type & CMPI_ARRAY ? makeArray(held->values, type & ~CMPI_ARRAY, broker, value)
                              : make(held->values.front(), type, broker, properties, value)) {
            status = setter(target, sent.name().c_str(), &value, type);
            release(value, type);
        }
    });
    return status;
}

[[noreturn]] void fail() { throw CIMException(1, " :: Operation Failed"); }

void addKey(CMPIObjectPath* path, const CIMProperty& binding, const CMPIBroker* broker) {
    const CMPIType type = typeFor(key, binding.getType());
    if (type == CMPI_null) fail();
    const CMPIStatus status = set(path, path->ft->addKey, binding, type, broker);
    if (status.rc == CMPI_RC_OK) return;
    WyxLogMsg(logDebug, "CMPIHelper::FrameworkObjectPathToCMPIObjectPath :- Exception caught");
    fail();
}

} // namespace

CMPIObjectPath* CMPIHelper::FrameworkObjectPathToCMPIObjectPath(const CIMObjectPath& path, const CMPIBroker* broker) {
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    Owned<CMPIObjectPath> made(CMNewObjectPath(broker, path.getNameSpace().c_str(), path.getClassName().c_str(), &status));
    if (status.rc != CMPI_RC_OK) fail();
    if (CMIsNullObject(made.get())) return nullptr;
    if (const auto host = hostName(); host && CMSetHostname(made.get(), host->c_str()).rc != CMPI_RC_OK)
        WyxLogMsg(logInfo, "%s:Cannot set object path.", "FrameworkObjectPathToCMPIObjectPath");
    for (const CIMProperty& binding : path.keys()) addKey(made.get(), binding, broker);
    return made.release();
}

CMPIInstance* CMPIHelper::FrameworkInstanceToCMPIInstance(const CIMInstance& instance, const CMPIBroker* broker, const char** properties) {
    Owned<CMPIObjectPath> path(FrameworkObjectPathToCMPIObjectPath(instance.getPath(), broker));
    if (!path) fail();
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    Owned<CMPIInstance> made(CMNewInstance(broker, path.get(), &status));
    if (status.rc != CMPI_RC_OK) fail();
    if (CMIsNullObject(made.get())) return nullptr;
    path.reset();
    if (properties) CMSetPropertyFilter(made.get(), properties, nullptr);
    for (const CIMProperty& sent : instance.properties()) {
        const CMPIType type = typeFor(property, sent.getType());
        if (type == CMPI_null) throw CIMException(7, " :: Not supported");
        status = set(made.get(), made->ft->setProperty, sent, type, broker, properties);
        if (status.rc == CMPI_RC_OK) continue;
        WyxLogMsg(logInfo, "%s:Exception for the attribute %s due to Type MisMatch ->%d.", "FrameworkInstanceToCMPIInstance",
                  sent.name().c_str(), static_cast<int>(status.rc));
        fail();
    }
    return made.release();
}

void CMPIHelper::FrameworkArgumentsToCMPIArguments(const CIMMethodParam& arguments, CMPIArgs* out, const CMPIBroker* broker) {
    for (const CIMProperty& sent : arguments.arguments()) {
        const CMPIType type = typeFor(argument, sent.getType());
        if (type == CMPI_uint32A) WyxLogMsg(logDebug, "Uint32Array received");
        if (type == CMPI_stringA) WyxLogMsg(logDebug, "UintStringArray received");
        if (type == CMPI_instance) WyxLogMsg(logDebug, "Instance ");
        if (type == CMPI_instanceA) WyxLogMsg(logDebug, "Instance array");
        if (type == CMPI_null) {
            WyxLogMsg(logDebug, "Unknown datattyppe %d", static_cast<int>(sent.getType()));
            throw CIMException(7, " :: Not supported");
        }
        if (set(out, out->ft->addArg, sent, type, broker).rc != CMPI_RC_OK) fail();
    }
}

} // namespace qor::cim::adap::cmpi
