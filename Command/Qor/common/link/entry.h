// The frame that every exported function runs: trace, handle, open mode, pause test, adapter mutex, body, result.
#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <string>
#include <type_traits>
#include <vector>

#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/rir_api.h"
#include "storlib/os/rir_base.h"

// Open modes that a function accepts, and whether it also runs on a paused controller. `None` tests nothing and takes no
// mutex.
enum class Gate { None, Read, ReadPauseOk, Write, WritePauseOk };

// The handle table. A handle is never given out twice.
std::uint32_t UtilCreateHandle(std::shared_ptr<FSAAPI_CONTEXT> context);
std::shared_ptr<FSAAPI_CONTEXT> UtilGetContextFromHandle(void* handle);
void UtilDeleteHandle(void* handle);
std::vector<std::shared_ptr<FSAAPI_CONTEXT>> UtilOpenContexts();

// Writes "In" and "Out" lines with the routine's name into the trace file of the API, if that exists.
class RirApiEntryExit {
public:
    explicit RirApiEntryExit(const char* name);
    ~RirApiEntryExit();
    RirApiEntryExit(const RirApiEntryExit&) = delete;
    RirApiEntryExit& operator=(const RirApiEntryExit&) = delete;

    void logToFile(const char* text) const noexcept;
    void logToFileV(const char* format, ...) const noexcept __attribute__((format(printf, 2, 3)));

private:
    const TraceScope scope_;
    const char* const name_;
    const bool on_;
};

std::string timeOfDay(); // 12:34:56.789, as the lines of the traces begin
// Appends a line with the time to the same file and returns its length.
int RirDebugPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Holds the adapter mutex. Entries called by an entry of the same thread pass through; modes 2 and 6 take no mutex.
class CMutexObject {
public:
    explicit CMutexObject(FSAAPI_CONTEXT& c);
    ~CMutexObject();
    CMutexObject(const CMutexObject&) = delete;
    CMutexObject& operator=(const CMutexObject&) = delete;

private:
    CMutexHandle* mutex_ = nullptr;
};

// Lets other threads use the controller while the body of an entry sleeps.
class AdapterRelease {
public:
    explicit AdapterRelease(FSAAPI_CONTEXT& c);
    ~AdapterRelease();
    AdapterRelease(const AdapterRelease&) = delete;
    AdapterRelease& operator=(const AdapterRelease&) = delete;

private:
    CMutexHandle* mutex_ = nullptr;
};

void checkMode(const FSAAPI_CONTEXT& c, Gate gate); // throws RIR_STS_NOT_READ_WRITE or RIR_STS_NOT_READ_ONLY
inline void checkPause(const FSAAPI_CONTEXT& c) {
    if (c.paused) throw RIR_STS_PAUSED;
}

// Turns what the body throws into the result; a body that returns nothing has succeeded.
template <class Body>
RIR_STATUS guarded(Body&& body) {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
            body();
            return RIR_STS_SUCCESS;
        } else {
            return body();
        }
    } catch (RIR_STATUS failure) {
        return failure;
    } catch (const std::bad_alloc&) {
        return RIR_STS_OUT_OF_MEMORY;
    }
}

template <Gate gate, class Body>
RIR_STATUS entry(const char* name, void* handle, Body&& body) {
    const RirApiEntryExit trace(name);
    const std::shared_ptr<FSAAPI_CONTEXT> context = UtilGetContextFromHandle(handle);
    if (!context) return RIR_STS_INVALID_HANDLE;
    return guarded([&] {
        if constexpr (gate == Gate::None) {
            return body(*context);
        } else {
            checkMode(*context, gate);
            if constexpr (gate == Gate::Read) checkPause(*context);
            const CMutexObject lock(*context);
            if constexpr (gate == Gate::Write) checkPause(*context);
            return body(*context);
        }
    });
}

// Asks the controller anew for all that can change: a configuration command may depend on it.
inline void refreshInformation(FSAAPI_CONTEXT& c) {
    RIR_GENERAL_INFO2 ignored; // the context has it too
    RirGetGeneralInformation2Ex(c.asHandle(), 0, &ignored, 0);
}

// For the twins that name a controller by its place in the handle's controller table: runs `call` with the handle found.
template <class Call>
RIR_STATUS onIndex(void* handle, std::uint32_t index, Call&& call) {
    void* found = nullptr;
    const RIR_STATUS result = RirGetHandleFromIndex(handle, index, &found);
    return result == RIR_STS_SUCCESS ? call(found) : result;
}
