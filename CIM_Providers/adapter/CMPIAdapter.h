// The way of every CMPI request: inputs are translated, the framework is asked, the answer is translated and returned, and every
// exception ends in the request's status.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "CIM_Providers/cache/Shown.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "cmpimacs.h"

namespace qor::cim::adap::cmpi {

// What every request brings along.
struct Request {
    const CMPIContext* context;
    const CMPIResult* result;
    const CMPIBroker* broker;                                                   // null: statuses have no message
    CMPIStatus* status;                                                         // 0 and no message until something fails
    std::shared_ptr<Shown::Controllers> shown = Shown::getInstance().inCache(); // where it looks for its answer
};

// What a failing operation says. Null: no line is logged.
struct FailureTexts {
    const char* cimException = nullptr;             // log format of code and message
    const char* anonymous = nullptr;                // log line for any other exception
    const char* unknown = "Failed : Unknown Error"; // status message for any other exception
};

void setStatus(const Request& request, CMPIrc code, const std::string& message);
// Runs the body; whatever it throws ends in the status and the log.
void answered(const Request& request, const FailureTexts& texts, const std::function<void()>& body);

class CMPIAdapter {
public:
    static CMPIAdapter* getInstance(); // null once the provider has ended

    void setBroker(const CMPIBroker* broker) { m_broker = broker; }
    void setContext(const CMPIContext* context) { m_context = context; }

    void GetInstance(const Request& request, const CMPIObjectPath* path, const char** properties);
    void EnumInstances(const Request& request, const CMPIObjectPath* path, const char** properties);
    void EnumInstanceNames(const Request& request, const CMPIObjectPath* path);
    void CreateInstance(const Request& request, const CMPIObjectPath* path, const CMPIInstance* instance);
    void DeleteInstance(const Request& request, const CMPIObjectPath* path);

    // Only for administrators of the host.
    void ModifyInstance(const Request& request, const CMPIObjectPath* path, const CMPIInstance* instance, const char** properties);
    void InvokeMethod(const Request& request, const CMPIObjectPath* path, const char* method, const CMPIArgs* in, CMPIArgs* out);
    static bool VerifyUserRole(const std::string& user);

    void Associators(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* resultClass,
                     const char* role, const char* resultRole, const char** properties);
    void AssociatorNames(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* resultClass,
                         const char* role, const char* resultRole);
    void References(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* role,
                    const char** properties);
    void ReferenceNames(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* role);

    void EnableIndications();
    void DisableIndications();
    void ActivateFilter(const Request& request); // keeps context and broker, prepares a context for other threads
    void DeActivateFilter();
    static bool DeliverIndication(const fwf::CIMInstance& indication); // from threads that the object manager does not know

private:
    CMPIAdapter() = default;
    void ReturnInstances(const Request& request, const char** properties, const std::vector<fwf::CIMInstance>& instances);
    void ReturnObjectPaths(const Request& request, const std::vector<fwf::CIMObjectPath>& paths);

    std::atomic<const CMPIBroker*> m_broker = nullptr;
    std::atomic<const CMPIContext*> m_context = nullptr;       // of a request that may be over: only compared with null
    std::atomic<const CMPIContext*> m_threadContext = nullptr; // null: none is prepared
    std::atomic<std::uint32_t> m_numOfSubscriptions = 0;
};

} // namespace qor::cim::adap::cmpi
