// A small, strict object manager: the broker behind a provider, and what a client would get. It refuses what a strict one
// refuses and keeps a line about each refusal.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cmpimacs.h"
#include "platform/cimhost/CimData.h"
#include "platform/cimhost/ClassRepository.h"

struct CimHostState;
struct CimScope;

class CimHost {
public:
    explicit CimHost(ClassRepository classes);
    ~CimHost(); // every provider must be gone
    CimHost(const CimHost&) = delete;
    CimHost& operator=(const CimHost&) = delete;

    const CMPIBroker* broker() const;
    const ClassRepository& classes() const;

    // What providers did and may not do, one line each: undeclared classes, properties and arguments, other types than declared,
    // objects used after their end, calls from threads that the host does not know.
    std::vector<std::string> refusals() const;

    // The n-th call of this function from now on answers this status and nothing else. Names are those of the function tables:
    // fail("setProperty", 2, CMPI_RC_ERR_FAILED), fail("prepareAttachThread", 1, ...) gives null.
    void fail(const std::string& function, int nth, CMPIrc status);

    std::vector<CimObject> indications() const;                                       // delivered so far
    bool waitForIndications(std::size_t count, std::chrono::milliseconds time) const; // false: there are fewer

    // Both are called at once, on the thread that the indication or the refused call comes from.
    void listen(std::function<void(const CimObject&)> indication, std::function<void(const std::string&)> refusal);

private:
    friend class CimRequest;
    std::unique_ptr<CimHostState> m_state;
};

// What one request gave.
struct CimAnswer {
    CMPIrc rc = CMPI_RC_OK;
    std::string message{};
    std::vector<CimObject> objects{}; // paths and instances in the order returned
    std::optional<CimValue> value{};  // of a method
    CimValues out{};
    int done = 0; // how often returnDone came
    const CimMethod* method = nullptr;
};

// A request on the calling thread. What the thread makes through the broker meanwhile ends with it. It serves provider code of
// any kind, conversions too, without a provider library.
class CimRequest {
public:
    explicit CimRequest(CimHost& host, std::optional<std::string> user = "root"); // no user: no "CMPIPrincipal"
    ~CimRequest();
    CimRequest(const CimRequest&) = delete;
    CimRequest& operator=(const CimRequest&) = delete;

    const CMPIContext* context() const { return m_context; }
    const CMPIResult* result() const { return m_result; }

    // As from a client: nothing is checked against the declarations.
    CMPIObjectPath* path(const CimObject& path) const;
    CMPIInstance* instance(const CimObject& instance) const;
    CMPIArgs* args(const CimValues& values) const;
    CMPIArgs* outArgs(const CimMethod* method) const; // takes what the method declares; null: takes anything
    CMPISelectExp* filter(const std::string& query) const;

    static CimObject read(const CMPIObjectPath* path);
    static CimObject read(const CMPIInstance* instance);
    static CimValues read(const CMPIArgs* args);

    CimAnswer answer; // filled through result()

private:
    std::unique_ptr<CimScope> m_scope;
    CimScope* m_outer;
    CMPIContext* m_context;
    CMPIResult* m_result;
};
