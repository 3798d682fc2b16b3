// A provider library as an object manager uses it: loaded by name, asked one operation at a time, cleaned up at the end.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/cimhost/CimHost.h"

// What narrows an association request; empty: not given.
struct CimWalk {
    std::string associationClass{}, resultClass{}, role{}, resultRole{};
};

class CimProvider {
public:
    using Walk = CimWalk;
    using Properties = std::optional<std::vector<std::string>>; // which ones a client wants; none: all

    // Without a library, the factories are looked for in the program itself. std::runtime_error when it cannot be loaded.
    CimProvider(CimHost& host, const std::string& library, std::string name);
    ~CimProvider(); // terminating clean-up, then unload
    CimProvider(const CimProvider&) = delete;
    CimProvider& operator=(const CimProvider&) = delete;

    void start(); // before the first operation, as subscriptions from before do; else that one starts it

    std::optional<std::string> user = "root"; // who asks

    CimAnswer names(const CimObject& classPath);
    CimAnswer enumerate(const CimObject& classPath, const Properties& properties = {});
    CimAnswer get(const CimObject& path, const Properties& properties = {});
    CimAnswer create(const CimObject& instance);
    CimAnswer modify(const CimObject& instance, const Properties& properties = {}); // its keys name the object
    CimAnswer remove(const CimObject& path);
    CimAnswer query(const CimObject& classPath, const std::string& query, const std::string& language = "WQL");

    CimAnswer associators(const CimObject& path, const Walk& walk = {}, const Properties& properties = {});
    CimAnswer associatorNames(const CimObject& path, const Walk& walk = {});
    CimAnswer references(const CimObject& path, const Walk& walk = {}, const Properties& properties = {});
    CimAnswer referenceNames(const CimObject& path, const Walk& walk = {});

    // An input of a method that is not declared is passed on as it is.
    CimAnswer call(const CimObject& path, const std::string& method, const CimValues& in = {});

    CimAnswer subscribe(const CimObject& classPath); // authorise, poll, activate, enable: up to the first that fails
    CimAnswer unsubscribe(const CimObject& classPath);

    // Every interface in use; the next operation starts those afresh that do not want to stay.
    CMPIrc cleanup(bool terminating = true);
    CMPIrc unload(); // as of an idle provider, which may want to stay; the next operation loads it again

private:
    template <class MI>
    MI* interface(MI*& slot, const char* kind, const CimRequest& request);
    template <class MI, class Operation>
    CimAnswer ask(MI*& slot, const char* kind, Operation operation, const CimMethod* method = nullptr);
    CimAnswer indication(const CimObject& classPath, bool begin);

    CimHost& m_host;
    const std::string m_file, m_name;
    void* m_library;
    CMPIInstanceMI* m_instance = nullptr;
    CMPIAssociationMI* m_association = nullptr;
    CMPIMethodMI* m_method = nullptr;
    CMPIIndicationMI* m_indication = nullptr;
};
