// Handles, gates and the trace file of the API.
#include "Command/Qor/common/link/entry.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <mutex>
#include <ranges>
#include <string>
#include <utility>

namespace {
constexpr const char* traceFile = "/var/log/fsaapi.txt";

struct HandleTable {
    static constexpr std::uint32_t first = 0x1000;

    std::mutex mutex;
    std::map<std::uint32_t, std::shared_ptr<FSAAPI_CONTEXT>> contexts;
    std::uint32_t next = first;
};

HandleTable& handles() {
    static HandleTable table;
    return table;
}

std::uint32_t numberOf(void* handle) { return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(handle)); }

// How deep the routines of each thread are nested, for the first ten threads that write a line.
struct Indentation {
    struct Slot {
        pid_t thread = 0;
        int depth = 0;
    };

    std::mutex mutex;
    int step = 0; // what the next line adds to its thread's depth
    std::array<Slot, 10> slots;

    int next(pid_t thread) {
        auto slot = std::ranges::find(slots, thread, &Slot::thread);
        if (slot == slots.end()) slot = std::ranges::find(slots, 0, &Slot::thread);
        if (slot == slots.end()) return 0;
        slot->thread = thread;
        slot->depth = std::max(0, slot->depth + std::exchange(step, 0));
        return std::min(slot->depth, 15);
    }
};

Indentation& indentation() {
    static Indentation state;
    return state;
}
} // namespace

std::uint32_t UtilCreateHandle(std::shared_ptr<FSAAPI_CONTEXT> context) {
    HandleTable& table = handles();
    std::lock_guard lock(table.mutex);
    const std::uint32_t handle = table.next++;
    table.contexts.emplace(handle, std::move(context));
    return handle;
}

std::shared_ptr<FSAAPI_CONTEXT> UtilGetContextFromHandle(void* handle) {
    HandleTable& table = handles();
    std::lock_guard lock(table.mutex);
    const auto found = table.contexts.find(numberOf(handle));
    return found == table.contexts.end() ? nullptr : found->second;
}

void UtilDeleteHandle(void* handle) {
    HandleTable& table = handles();
    std::shared_ptr<FSAAPI_CONTEXT> last; // a context that goes with its entry must not do so under the lock
    std::lock_guard lock(table.mutex);
    if (auto entry = table.contexts.extract(numberOf(handle))) last = std::move(entry.mapped());
}

std::vector<std::shared_ptr<FSAAPI_CONTEXT>> UtilOpenContexts() {
    HandleTable& table = handles();
    std::lock_guard lock(table.mutex);
    const auto contexts = std::views::values(table.contexts);
    return {contexts.begin(), contexts.end()};
}

RirApiEntryExit::RirApiEntryExit(const char* name) : name_(name), on_(traceExists(traceFile)) {
    if (!on_) return;
    logToFile("In");
    std::lock_guard lock(indentation().mutex);
    indentation().step = 1;
}

RirApiEntryExit::~RirApiEntryExit() {
    if (!on_) return;
    {
        std::lock_guard lock(indentation().mutex);
        indentation().step = indentation().step == 1 ? 0 : -1;
    }
    logToFile("Out");
}

void RirApiEntryExit::logToFile(const char* text) const noexcept try {
    if (!traceExists(traceFile)) return;
    const pid_t thread = gettid();
    Indentation& state = indentation();
    std::lock_guard lock(state.mutex);
    char head[48];
    std::snprintf(head, sizeof head, "%.4X | %s | ", static_cast<unsigned>(thread), timeOfDay().c_str());
    appendToTrace(traceFile, head + std::string(2 * state.next(thread), ' ') + " " + name_ + " " + text + "\n");
} catch (...) { // a trace never disturbs the call that it describes
}

void RirApiEntryExit::logToFileV(const char* format, ...) const noexcept {
    if (!on_) return;
    va_list arguments;
    va_start(arguments, format);
    char text[512];
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    logToFile(text);
}

std::string timeOfDay() {
    FAOS_TIME_INFO now;
    faos_GetTime(0, &now);
    char text[32];
    std::snprintf(text, sizeof text, "%02d:%02d:%02d.%03d", now.hour, now.minute, now.second, now.milliseconds);
    return text;
}

int RirDebugPrintf(const char* format, ...) {
    if (!traceExists(traceFile)) return 0;
    va_list arguments;
    va_start(arguments, format);
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return appendToTrace(traceFile, timeOfDay() + " " + text + "\n");
}

RIR_STATUS RirDisableDebugLogs() {
    rirDisableDebugLog = true;
    return RIR_STS_SUCCESS;
}

void checkMode(const FSAAPI_CONTEXT& c, Gate gate) {
    if (gate == Gate::Write || gate == Gate::WritePauseOk) {
        if (!c.writable()) throw RIR_STS_NOT_READ_WRITE;
    } else if (c.mode > RIR_ACC_UTILITY) {
        throw RIR_STS_NOT_READ_ONLY;
    }
}

CMutexObject::CMutexObject(FSAAPI_CONTEXT& c) {
    if (c.mode == RIR_ACC_LL_READ_ONLY || c.mode == RIR_ACC_UTILITY || c.mutex.ownedByCaller()) return;
    c.mutex.waitForAndGetMutex();
    mutex_ = &c.mutex;
}

CMutexObject::~CMutexObject() {
    if (mutex_) mutex_->releaseMutex();
}

AdapterRelease::AdapterRelease(FSAAPI_CONTEXT& c) {
    if (!c.mutex.ownedByCaller()) return;
    mutex_ = &c.mutex;
    mutex_->releaseMutex();
}

AdapterRelease::~AdapterRelease() {
    // The body goes on only with the mutex.
    while (mutex_ && attempt([&] { mutex_->waitForAndGetMutex(); }) != RIR_STS_SUCCESS) {
    }
}
