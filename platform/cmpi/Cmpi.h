// C++ binding for CMPI providers: thin values over the broker's objects, which the broker frees at the request's end.
// A call that the broker refuses throws its CmpiStatus; the entry functions of a provider hand that status back.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "cmpimacs.h"

class CmpiStatus {
public:
    CmpiStatus(CMPIrc rc) : m_status{rc, nullptr} {}
    CmpiStatus(CMPIrc rc, const std::string& text);
    CmpiStatus(const CMPIStatus& status) : m_status(status) {}

    CMPIrc rc() const { return m_status.rc; }
    std::string msg() const;
    const CMPIStatus& status() const { return m_status; }

private:
    CMPIStatus m_status;
};

class CmpiBroker {
public:
    explicit CmpiBroker(const CMPIBroker* broker) : m_broker(broker) {}
    const CMPIBroker* get() const { return m_broker; }

private:
    const CMPIBroker* m_broker;
};

class CmpiContext {
public:
    explicit CmpiContext(const CMPIContext* context) : m_context(context) {}
    const CMPIContext* get() const { return m_context; }

private:
    const CMPIContext* m_context;
};

class CmpiString {
public:
    explicit CmpiString(CMPIString* string) : m_string(string) {}
    explicit CmpiString(const std::string& text);

    const char* charPtr() const; // never null
    bool equals(const std::string& text) const { return text == charPtr(); }
    CMPIString* get() const { return m_string; }

private:
    CMPIString* m_string;
};

class CmpiArray;

class CmpiData {
public:
    CmpiData(const CMPIData& data) : m_data(data) {}
    CmpiData(const char* text) : CmpiData(CmpiString(text)) {}
    CmpiData(const std::string& text) : CmpiData(CmpiString(text)) {}
    CmpiData(const CmpiString& string);
    CmpiData(const CmpiArray& array);
    CmpiData(std::uint32_t value);
    CmpiData(std::int32_t value);
    CmpiData(bool value);

    bool isNullValue() const { return (m_data.state & (CMPI_nullValue | CMPI_notFound)) != 0; }

    // A value that is null, absent or of another type throws status 13.
    std::string asString() const;
    bool asBoolean() const;
    std::uint32_t asUint32() const;
    std::vector<std::string> asStrings() const;

    const CMPIData& get() const { return m_data; }

private:
    const CMPIValue& checked(CMPIType type) const;

    CMPIData m_data;
};

class CmpiArray {
public:
    explicit CmpiArray(CMPIArray* array) : m_array(array) {}
    CmpiArray(CMPICount count, CMPIType elementType);
    explicit CmpiArray(const std::vector<std::string>& texts);

    CMPICount size() const;
    CmpiData at(CMPICount index) const;
    void set(CMPICount index, const CmpiData& data);
    CMPIArray* get() const { return m_array; }

private:
    CMPIArray* m_array;
};

class CmpiObjectPath {
public:
    explicit CmpiObjectPath(const CMPIObjectPath* path) : m_path(path) {}
    CmpiObjectPath(const std::string& nameSpace, const std::string& className);

    std::string getNameSpace() const;
    std::string getClassName() const;
    bool classPathIsA(const char* className) const;                                    // false on any failure
    CmpiData getKey(const char* name) const;                                           // null data when absent
    [[nodiscard]] CmpiObjectPath setKey(const char* name, const CmpiData& data) const; // a copy with this key
    const CMPIObjectPath* get() const { return m_path; }

private:
    const CMPIObjectPath* m_path;
};

class CmpiInstance {
public:
    explicit CmpiInstance(const CMPIInstance* instance) : m_instance(const_cast<CMPIInstance*>(instance)) {}
    explicit CmpiInstance(const CmpiObjectPath& path);

    void setProperty(const char* name, const CmpiData& data);
    CMPIInstance* get() const { return m_instance; }

private:
    CMPIInstance* m_instance;
};

class CmpiArgs {
public:
    explicit CmpiArgs(const CMPIArgs* args) : m_args(const_cast<CMPIArgs*>(args)) {}

    CmpiData getArg(const char* name) const; // throws when absent
    void setArg(const char* name, const CmpiData& data);

private:
    CMPIArgs* m_args;
};

class CmpiResult {
public:
    explicit CmpiResult(const CMPIResult* result) : m_result(result) {}

    void returnData(const CmpiObjectPath& path);
    void returnData(const CmpiInstance& instance);
    void returnData(const CmpiData& value);
    void returnDone();

private:
    const CMPIResult* m_result;
};

class CmpiBaseMI {
public:
    virtual ~CmpiBaseMI() = default;
    virtual CmpiStatus initialize(const CmpiContext&) { return CMPI_RC_OK; }
    virtual CmpiStatus cleanup(const CmpiContext&, bool /*terminating*/) { return CMPI_RC_OK; }
    virtual bool remembers() const { return false; } // something between calls, so it is not unloaded while it is idle
};

class CmpiInstanceMI : public virtual CmpiBaseMI {
public:
    virtual CmpiStatus enumInstanceNames(const CmpiContext&, CmpiResult&, const CmpiObjectPath&) { return CMPI_RC_ERR_NOT_SUPPORTED; }
    virtual CmpiStatus enumInstances(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const char** /*properties*/) {
        return CMPI_RC_ERR_NOT_SUPPORTED;
    }
    virtual CmpiStatus getInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const char** /*properties*/) {
        return CMPI_RC_ERR_NOT_SUPPORTED;
    }
    virtual CmpiStatus createInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const CmpiInstance&) {
        return CMPI_RC_ERR_NOT_SUPPORTED;
    }
    virtual CmpiStatus setInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const CmpiInstance&,
                                   const char** /*properties*/) {
        return CMPI_RC_ERR_NOT_SUPPORTED;
    }
    virtual CmpiStatus deleteInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&) { return CMPI_RC_ERR_NOT_SUPPORTED; }
    virtual CmpiStatus execQuery(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const char* /*language*/, const char* /*query*/) {
        return CMPI_RC_ERR_NOT_SUPPORTED;
    }
};

class CmpiMethodMI : public virtual CmpiBaseMI {
public:
    virtual CmpiStatus invokeMethod(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const char* /*method*/, const CmpiArgs& /*in*/,
                                    CmpiArgs& /*out*/) {
        return CMPI_RC_ERR_NOT_SUPPORTED;
    }
};

// One provider of a library: the object behind both of its management interfaces, which lives from the first factory call
// until the last interface is cleaned up.
class CmpiProviderBase {
public:
    using Maker = std::unique_ptr<CmpiBaseMI> (*)(const CmpiBroker&, const CmpiContext&);

    CmpiProviderBase(const char* name, Maker maker);

    CMPIInstanceMI* instanceMI(const CMPIBroker* broker, const CMPIContext* context);
    CMPIMethodMI* methodMI(const CMPIBroker* broker, const CMPIContext* context);
    CMPIStatus cleanup(const CMPIContext* context, bool terminating);
    CmpiBaseMI* provider() const { return m_provider.get(); }

    static const CMPIBroker* broker(); // through which strings, arrays and instances are made

private:
    bool use(const CMPIBroker* broker, const CMPIContext* context);

    const Maker m_maker;
    const std::string m_instanceName, m_methodName;
    const CMPIInstanceMIFT m_instanceTable;
    const CMPIMethodMIFT m_methodTable;
    CMPIInstanceMI m_instanceMI;
    CMPIMethodMI m_methodMI;
    std::mutex m_mutex;
    std::unique_ptr<CmpiBaseMI> m_provider;
    int m_uses = 0;
};

template <class Provider>
std::unique_ptr<CmpiBaseMI> cmpiMakeProvider(const CmpiBroker& broker, const CmpiContext& context) {
    return std::make_unique<Provider>(broker, context);
}

// Exports the factories NAME_Create_InstanceMI and NAME_Create_MethodMI of a provider class made from broker and context.
// The third argument is never touched: some object managers pass two.
#define CMPI_PROVIDER(NAME, CLASS)                                                                                \
    static CmpiProviderBase NAME##Base(#NAME, cmpiMakeProvider<CLASS>);                                           \
    extern "C" __attribute__((visibility("default")))                                                             \
    CMPIInstanceMI* NAME##_Create_InstanceMI(const CMPIBroker* broker, const CMPIContext* context, CMPIStatus*) { \
        return NAME##Base.instanceMI(broker, context);                                                            \
    }                                                                                                             \
    extern "C" __attribute__((visibility("default")))                                                             \
    CMPIMethodMI* NAME##_Create_MethodMI(const CMPIBroker* broker, const CMPIContext* context, CMPIStatus*) {     \
        return NAME##Base.methodMI(broker, context);                                                              \
    }
