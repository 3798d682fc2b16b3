// What the host keeps for a provider: the objects that it holds, the request or thread that each belongs to, and the frame in which
// every call of the provider runs. An object is never freed before the host is: its shell stays behind with the reason why it may no
// longer be used, so that a late use is seen and refused.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <stdexcept>

#include "platform/cimhost/CimHost.h"

struct CimShell {
    virtual ~CimShell() = default;
    virtual void poison() = 0;

    CimHostState* host = nullptr;
    std::atomic<const char*> ended = nullptr;
};

// What belongs to one request or one attached thread.
struct CimScope {
    CimHostState* host;
    const char* end; // why its objects may no longer be used afterwards
    std::vector<CimShell*> objects{};
};

struct CimHostState {
    CMPIBroker broker{};
    ClassRepository classes;

    mutable std::mutex mutex; // guards all below
    mutable std::condition_variable delivered;
    std::vector<std::string> refusals;
    std::map<std::string, std::map<int, CMPIrc>> failures; // function, calls from now, status
    std::vector<CimObject> indications;
    std::function<void(const CimObject&)> onIndication;
    std::function<void(const std::string&)> onRefusal;
    std::vector<std::unique_ptr<CimShell>> shells;

    CMPIrc plannedFailure(const std::string& function); // for the call that begins
    void noteRefusal(const std::string& line);
};

namespace cimhost {

inline constinit thread_local CimScope* current = nullptr; // what the calling thread works for; null: the host does not know it

struct Text {
    std::string text;
};
struct Path {
    CimObject object;
};
struct Instance {
    CimObject object;
    std::optional<std::vector<std::string>> filter;
};
struct Args {
    CimValues values;
    const CimMethod* method; // whose output it takes; null: takes anything
};
struct Array {
    CimValue value;
};
struct Context {
    CimValues entries;
    bool prepared;
    std::unique_ptr<CimScope> thread;
};
struct Result {
    CimAnswer* answer;
};

template <class C>
struct Kind;
// clang-format off
template <> struct Kind<CMPIString> { using Data = Text; static constexpr auto name = "string"; static const CMPIStringFT table; };
template <> struct Kind<CMPIDateTime> { using Data = Text; static constexpr auto name = "datetime"; static const CMPIDateTimeFT table; };
template <> struct Kind<CMPISelectExp> { using Data = Text; static constexpr auto name = "filter"; static const CMPISelectExpFT table; };
template <> struct Kind<CMPIObjectPath> { using Data = Path; static constexpr auto name = "path"; static const CMPIObjectPathFT table; };
template <> struct Kind<CMPIInstance> { using Data = Instance; static constexpr auto name = "instance"; static const CMPIInstanceFT table; };
template <> struct Kind<CMPIArgs> { using Data = Args; static constexpr auto name = "argument list"; static const CMPIArgsFT table; };
template <> struct Kind<CMPIArray> { using Data = Array; static constexpr auto name = "array"; static const CMPIArrayFT table; };
template <> struct Kind<CMPIContext> { using Data = Context; static constexpr auto name = "context"; static const CMPIContextFT table; };
template <> struct Kind<CMPIResult> { using Data = Result; static constexpr auto name = "result"; static const CMPIResultFT table; };
// clang-format on

template <class C>
struct Held final : CimShell {
    void poison() override {
        if constexpr (std::is_same_v<C, CMPIString>)
            std::fill(data.text.begin(), data.text.end(), '\xDD'); // the provider may still hold its characters
        else
            data = {};
    }
    C c;
    typename Kind<C>::Data data;
};

// Leaves a broker function with this status; an empty text for an answer that a provider may well ask for.
struct Refusal : std::runtime_error {
    explicit Refusal(CMPIrc rc, const std::string& text = {}) : std::runtime_error(text), rc(rc) {}
    CMPIrc rc;
};

template <class C>
C* make(CimHostState* host, typename Kind<C>::Data data, CimScope* scope = current) {
    auto held = std::make_unique<Held<C>>();
    held->host = host;
    held->c = {static_cast<CimShell*>(held.get()), &Kind<C>::table};
    held->data = std::move(data);
    C* const result = &held->c;
    if (scope) scope->objects.push_back(held.get());
    const std::lock_guard lock(host->mutex);
    host->shells.push_back(std::move(held));
    return result;
}

template <class C>
C* make(typename Kind<C>::Data data) {
    return make<C>(current->host, std::move(data));
}

void end(CimShell* shell, const char* reason);
void end(CimScope& scope);

template <class C>
Held<C>& held(const C* object) {
    if (CMIsNullObject(object)) throw Refusal{CMPI_RC_ERR_INVALID_HANDLE, std::string("there is no ") + Kind<C>::name};
    auto& result = static_cast<Held<C>&>(*static_cast<CimShell*>(object->hdl));
    if (const char* reason = result.ended)
        throw Refusal{CMPI_RC_ERR_INVALID_HANDLE, std::string("the ") + Kind<C>::name + " may not be used any more: " + reason};
    return result;
}

template <class C>
auto& data(const C* object) {
    return held(object).data;
}

inline CimHostState* hostOf(const CMPIBroker* broker) { return broker ? static_cast<CimHostState*>(broker->hdl) : nullptr; }
template <class C>
CimHostState* hostOf(const C* object) {
    return CMIsNullObject(object) ? nullptr : static_cast<CimShell*>(object->hdl)->host;
}

// Every call of a provider passes here: known thread, planned failure, then the call itself. A refusal becomes its status.
template <class Object, class Body>
auto call(const char* function, const Object* object, CMPIStatus* status, Body body, bool anyThread = false) -> decltype(body()) {
    CimHostState* host = hostOf(object);
    if (!host && current) host = current->host;
    if (status) *status = {CMPI_RC_OK, nullptr};
    try {
        if (!current && !anyThread) throw Refusal{CMPI_RC_ERR_FAILED, "called by a thread that the host does not know"};
        if (const CMPIrc planned = host ? host->plannedFailure(function) : CMPI_RC_OK) throw Refusal{planned};
        return body();
    } catch (const Refusal& refusal) {
        if (status) status->rc = refusal.rc;
        if (host && *refusal.what()) host->noteRefusal(std::string(function) + ": " + refusal.what());
    }
    if constexpr (std::is_same_v<decltype(body()), CMPIData>)
        return {CMPI_null, CMPI_nullValue | CMPI_notFound, {}};
    else
        return decltype(body())();
}

template <class Object, class Body>
CMPIStatus act(const char* function, const Object* object, Body body, bool anyThread = false) {
    CMPIStatus status;
    call(
        function, object, &status,
        [&] {
            body();
            return 0;
        },
        anyThread);
    return status;
}

inline std::string given(const char* text) {
    if (!text) throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER, "a text is missing"};
    return text;
}

CimValue copied(const CMPIValue* value, CMPIType type);                         // a provider's value becomes the host's own copy
void declaredClass(const std::string& nameSpace, const std::string& className); // refuses any other
extern const CMPIBroker brokerFunctions;                                        // the tables of a broker, without its host

// Stands for any function with a signature that the host does not offer: status 7.
struct Unsupported {
    static void say(CMPIStatus* status) {
        if (status) *status = {CMPI_RC_ERR_NOT_SUPPORTED, nullptr};
    }
    template <class T>
    static void say(T) {}
    template <class R, class... A>
    static R answer(A... arguments) {
        (say(arguments), ...);
        if constexpr (std::is_same_v<R, CMPIStatus>)
            return {CMPI_RC_ERR_NOT_SUPPORTED, nullptr};
        else
            return R();
    }
    template <class R, class... A>
    using Function = R (*)(A...);
    template <class R, class... A>
    constexpr operator Function<R, A...>() const {
        return answer<R, A...>;
    }
};
constexpr Unsupported unsupported;

// Stands for a function without a signature: nothing sensible can be answered.
#define MISSING(name)                                                          \
    [] {                                                                       \
        std::fprintf(stderr, "the object manager has no function " name "\n"); \
        std::abort();                                                          \
    }

} // namespace cimhost
