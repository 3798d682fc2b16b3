// The frame of the operations that ask or change a controller: trace scope, argument checks, handle, controller call, result.
// Every failure writes its fixed line with the caller's place into the error log.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <source_location>
#include <type_traits>
#include <utility>

#include "RaidModel/Implementation/Qor/QorGrabbers.h"
#include "storlib/os/rir_base.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorDebug.h"

// Each throws its Ret, which `guarded` returns.
[[noreturn]] void badParam(const char* check, std::int32_t value, std::source_location where = std::source_location::current());
[[noreturn]] void noResource(const char* what, std::source_location where = std::source_location::current());
[[noreturn]] void notSupported(const char* check, std::int32_t value, std::source_location where = std::source_location::current());
// A request that the controller would refuse with this status.
[[noreturn]] void refused(const char* check, std::uint32_t status, std::source_location where = std::source_location::current());
inline constexpr char noCapability[] = "Controller does not support this feature."; // their check when a capability is missing

// A status that is expected: it gets no line in the error log, or it is reported as another one.
struct StatusCase {
    std::uint32_t status;
    std::uint32_t reported = 0; // 0: the same, without a line
};

// The result of a controller call: 0 for status 1, else -5 with the status.
Ret apiResult(const char* call, RIR_STATUS status, std::initializer_list<StatusCase> expected = {},
              std::source_location where = std::source_location::current());
// Goes on after status 1 only.
inline void mustSucceed(const char* call, RIR_STATUS status, std::source_location where = std::source_location::current()) {
    if (status != RIR_STS_SUCCESS) throw apiResult(call, status, {}, where);
}

// A write handle for the length of a block. Throws -6, with the status of the open, when there is none.
class WriteHandle {
public:
    explicit WriteHandle(const RaidObject& object, std::source_location where = std::source_location::current());
    operator void*() const { return grabber; }
    void* release() { return grabber.release(); } // the caller closes it

private:
    Ret opened;
    RirWriteHandleGrabber grabber;
};

// One controller call through a write handle. An open costs dozens of requests, so operations of several calls hold one WriteHandle.
template <class Call>
Ret writeCall(const RaidObject& self, const char* text, Call&& call, std::initializer_list<StatusCase> expected = {},
              std::source_location where = std::source_location::current()) {
    const WriteHandle handle(self, where);
    return apiResult(text, call(static_cast<void*>(handle)), expected, where);
}

// The Ret of the exception that is being handled.
Ret caughtResult(const std::source_location& where);

// Runs the body in a trace scope; one without a result has succeeded. No exception gets out.
template <class Body>
Ret guarded(const char* scope, Body&& body, std::source_location where = std::source_location::current()) {
    const StorDebugTracer trace(storLibQor, 0x20, scope);
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
            std::forward<Body>(body)();
            return Ret();
        } else {
            return std::forward<Body>(body)();
        }
    } catch (...) {
        return caughtResult(where);
    }
}
