// The binding's calls of the broker, and the C functions behind which a provider's classes stand.
#include "platform/cmpi/Cmpi.h"

#include <strings.h>

#include <atomic>

#include "storlib/util/Readable.h"

namespace {

std::atomic<const CMPIBroker*> theBroker = nullptr;

void check(const CMPIStatus& status) {
    if (status.rc != CMPI_RC_OK) throw CmpiStatus(status);
}

// Runs a call of the broker that takes a status, and hands on what it gave.
template <class Call>
auto checked(Call call) {
    CMPIStatus status{CMPI_RC_OK, nullptr};
    auto result = call(&status);
    check(status);
    return result;
}

std::string text(CMPIString* string) { return CmpiString(string).charPtr(); }

// The one place where a provider's exceptions become a status.
template <class Body>
CMPIStatus guarded(Body body) {
    try {
        return CmpiStatus(body()).status();
    } catch (const CmpiStatus& status) {
        return status.status();
    } catch (...) {
        return {CMPI_RC_ERR_FAILED, nullptr};
    }
}

template <class MI>
CmpiProviderBase& baseOf(MI* mi) {
    return *static_cast<CmpiProviderBase*>(mi->hdl);
}

template <class Provider, class MI, class Operation>
CMPIStatus entry(MI* mi, Operation operation) {
    return guarded([&] {
        auto* const provider = dynamic_cast<Provider*>(baseOf(mi).provider());
        return provider ? operation(*provider) : CmpiStatus(CMPI_RC_ERR_FAILED);
    });
}

template <class MI>
CMPIStatus cleanupEntry(MI* mi, const CMPIContext* context, CMPIBoolean terminating) {
    return baseOf(mi).cleanup(context, terminating != 0);
}

CMPIInstanceMIFT instanceTable(const char* name) {
    return {CMPICurrentVersion,
            CMPICurrentVersion,
            name,
            cleanupEntry<CMPIInstanceMI>,
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.enumInstanceNames(CmpiContext(context), answer, CmpiObjectPath(path));
                });
            },
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path, const char** wanted) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.enumInstances(CmpiContext(context), answer, CmpiObjectPath(path), wanted);
                });
            },
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path, const char** wanted) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.getInstance(CmpiContext(context), answer, CmpiObjectPath(path), wanted);
                });
            },
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path,
               const CMPIInstance* instance) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.createInstance(CmpiContext(context), answer, CmpiObjectPath(path), CmpiInstance(instance));
                });
            },
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path,
               const CMPIInstance* instance, const char** wanted) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.setInstance(CmpiContext(context), answer, CmpiObjectPath(path), CmpiInstance(instance), wanted);
                });
            },
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.deleteInstance(CmpiContext(context), answer, CmpiObjectPath(path));
                });
            },
            [](CMPIInstanceMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path, const char* query,
               const char* language) {
                return entry<CmpiInstanceMI>(mi, [&](CmpiInstanceMI& provider) {
                    CmpiResult answer(result);
                    return provider.execQuery(CmpiContext(context), answer, CmpiObjectPath(path), language, query);
                });
            }};
}

CMPIMethodMIFT methodTable(const char* name) {
    return {CMPICurrentVersion, CMPICurrentVersion, name, cleanupEntry<CMPIMethodMI>,
            [](CMPIMethodMI* mi, const CMPIContext* context, const CMPIResult* result, const CMPIObjectPath* path, const char* method,
               const CMPIArgs* in, CMPIArgs* out) {
                return entry<CmpiMethodMI>(mi, [&](CmpiMethodMI& provider) {
                    CmpiResult answer(result);
                    CmpiArgs outputs(out);
                    return provider.invokeMethod(CmpiContext(context), answer, CmpiObjectPath(path), method, CmpiArgs(in), outputs);
                });
            }};
}

} // namespace

CmpiStatus::CmpiStatus(CMPIrc rc, const std::string& text) : m_status{rc, nullptr} {
    if (const CMPIBroker* broker = CmpiProviderBase::broker()) m_status.msg = CMNewString(broker, readable(text).c_str(), nullptr);
}

std::string CmpiStatus::msg() const { return text(m_status.msg); }

CmpiString::CmpiString(const std::string& text)
    : m_string(checked([&](CMPIStatus* status) { return CMNewString(CmpiProviderBase::broker(), readable(text).c_str(), status); })) {}

const char* CmpiString::charPtr() const {
    const char* const characters = CMIsNullObject(m_string) ? nullptr : CMGetCharsPtr(m_string, nullptr);
    return characters ? characters : "";
}

CmpiData::CmpiData(const CmpiString& string) : m_data{CMPI_string, CMPI_goodValue, {}} { m_data.value.string = string.get(); }
CmpiData::CmpiData(std::uint32_t value) : m_data{CMPI_uint32, CMPI_goodValue, {}} { m_data.value.uint32 = value; }
CmpiData::CmpiData(std::int32_t value) : m_data{CMPI_sint32, CMPI_goodValue, {}} { m_data.value.sint32 = value; }
CmpiData::CmpiData(bool value) : m_data{CMPI_boolean, CMPI_goodValue, {}} { m_data.value.boolean = value; }
CmpiData::CmpiData(const CmpiArray& array) : m_data{CMPI_null, CMPI_goodValue, {}} {
    m_data.type = CMPI_ARRAY | ::checked([&](CMPIStatus* status) { return array.get()->ft->getSimpleType(array.get(), status); });
    m_data.value.array = array.get();
}

const CMPIValue& CmpiData::checked(CMPIType type) const {
    const bool empty = (type & (CMPI_ARRAY | CMPI_ENC)) && !m_data.value.string; // all encapsulated members are one pointer
    if (isNullValue() || m_data.type != type || empty) throw CmpiStatus(CMPI_RC_ERR_TYPE_MISMATCH);
    return m_data.value;
}

std::string CmpiData::asString() const { return text(checked(CMPI_string).string); }
bool CmpiData::asBoolean() const { return checked(CMPI_boolean).boolean != 0; }
std::uint32_t CmpiData::asUint32() const { return checked(CMPI_uint32).uint32; }

std::vector<std::string> CmpiData::asStrings() const {
    const CmpiArray array(checked(CMPI_stringA).array);
    std::vector<std::string> result;
    for (CMPICount i = 0, count = array.size(); i < count; ++i) result.push_back(array.at(i).asString());
    return result;
}

CmpiArray::CmpiArray(CMPICount count, CMPIType elementType)
    : m_array(checked([&](CMPIStatus* status) { return CMNewArray(CmpiProviderBase::broker(), count, elementType, status); })) {}

CmpiArray::CmpiArray(const std::vector<std::string>& texts) : CmpiArray(static_cast<CMPICount>(texts.size()), CMPI_string) {
    for (std::size_t i = 0; i < texts.size(); ++i) set(static_cast<CMPICount>(i), texts[i]);
}

CMPICount CmpiArray::size() const {
    return checked([&](CMPIStatus* status) { return CMGetArrayCount(m_array, status); });
}

CmpiData CmpiArray::at(CMPICount index) const {
    return checked([&](CMPIStatus* status) { return CMGetArrayElementAt(m_array, index, status); });
}

void CmpiArray::set(CMPICount index, const CmpiData& data) {
    check(CMSetArrayElementAt(m_array, index, &data.get().value, data.get().type));
}

CmpiObjectPath::CmpiObjectPath(const std::string& nameSpace, const std::string& className)
    : m_path(checked(
          [&](CMPIStatus* status) { return CMNewObjectPath(CmpiProviderBase::broker(), nameSpace.c_str(), className.c_str(), status); })) {}

std::string CmpiObjectPath::getNameSpace() const {
    return text(checked([&](CMPIStatus* status) { return CMGetNameSpace(m_path, status); }));
}

std::string CmpiObjectPath::getClassName() const {
    return text(checked([&](CMPIStatus* status) { return CMGetClassName(m_path, status); }));
}

bool CmpiObjectPath::classPathIsA(const char* className) const {
    CMPIStatus status{CMPI_RC_OK, nullptr};
    return CMClassPathIsA(CmpiProviderBase::broker(), m_path, className, &status) && status.rc == CMPI_RC_OK;
}

CmpiData CmpiObjectPath::getKey(const char* name) const {
    CMPIStatus status{CMPI_RC_OK, nullptr};
    const CMPIData data = CMGetKey(m_path, name, &status);
    return status.rc == CMPI_RC_OK ? data : CMPIData{CMPI_null, CMPI_nullValue, {}};
}

CmpiObjectPath CmpiObjectPath::setKey(const char* name, const CmpiData& data) const {
    const CmpiObjectPath copy(getNameSpace(), getClassName());
    CMPIObjectPath* const target = const_cast<CMPIObjectPath*>(copy.m_path);
    const CMPICount count = checked([&](CMPIStatus* status) { return CMGetKeyCount(m_path, status); });
    for (CMPICount i = 0; i < count; ++i) {
        CMPIString* key = nullptr;
        const CMPIData value = checked([&](CMPIStatus* status) { return CMGetKeyAt(m_path, i, &key, status); });
        const std::string present = text(key);
        if (strcasecmp(present.c_str(), name) != 0) check(CMAddKey(target, present.c_str(), &value.value, value.type));
    }
    check(CMAddKey(target, name, &data.get().value, data.get().type));
    return copy;
}

CmpiInstance::CmpiInstance(const CmpiObjectPath& path)
    : m_instance(checked([&](CMPIStatus* status) { return CMNewInstance(CmpiProviderBase::broker(), path.get(), status); })) {}

void CmpiInstance::setProperty(const char* name, const CmpiData& data) {
    check(CMSetProperty(m_instance, name, &data.get().value, data.get().type));
}

CmpiData CmpiArgs::getArg(const char* name) const {
    return checked([&](CMPIStatus* status) { return CMGetArg(m_args, name, status); });
}

void CmpiArgs::setArg(const char* name, const CmpiData& data) { check(CMAddArg(m_args, name, &data.get().value, data.get().type)); }

void CmpiResult::returnData(const CmpiObjectPath& path) { check(CMReturnObjectPath(m_result, path.get())); }
void CmpiResult::returnData(const CmpiInstance& instance) { check(CMReturnInstance(m_result, instance.get())); }
void CmpiResult::returnData(const CmpiData& value) { check(CMReturnData(m_result, &value.get().value, value.get().type)); }
void CmpiResult::returnDone() { check(CMReturnDone(m_result)); }

const CMPIBroker* CmpiProviderBase::broker() { return theBroker; }

CmpiProviderBase::CmpiProviderBase(const char* name, Maker maker)
    : m_maker(maker),
      m_instanceName(std::string("instance") + name),
      m_methodName(std::string("method") + name),
      m_instanceTable(instanceTable(m_instanceName.c_str())),
      m_methodTable(methodTable(m_methodName.c_str())),
      m_instanceMI{this, &m_instanceTable},
      m_methodMI{this, &m_methodTable} {}

bool CmpiProviderBase::use(const CMPIBroker* broker, const CMPIContext* context) {
    const std::lock_guard lock(m_mutex);
    try {
        if (!m_provider) {
            theBroker = broker;
            std::unique_ptr<CmpiBaseMI> provider = m_maker(CmpiBroker(broker), CmpiContext(context));
            if (provider->initialize(CmpiContext(context)).rc() != CMPI_RC_OK) return false;
            m_provider = std::move(provider);
        }
        ++m_uses;
        return true;
    } catch (...) {
        return false;
    }
}

CMPIInstanceMI* CmpiProviderBase::instanceMI(const CMPIBroker* broker, const CMPIContext* context) {
    return use(broker, context) ? &m_instanceMI : nullptr;
}

CMPIMethodMI* CmpiProviderBase::methodMI(const CMPIBroker* broker, const CMPIContext* context) {
    return use(broker, context) ? &m_methodMI : nullptr;
}

CMPIStatus CmpiProviderBase::cleanup(const CMPIContext* context, bool terminating) {
    const std::lock_guard lock(m_mutex);
    if (!terminating && m_provider && m_provider->remembers()) return {CMPI_RC_NEVER_UNLOAD, nullptr};
    if (m_uses == 0 || --m_uses > 0) return {CMPI_RC_OK, nullptr};
    const std::unique_ptr<CmpiBaseMI> provider = std::move(m_provider);
    return guarded([&] { return provider->cleanup(CmpiContext(context), terminating); });
}
