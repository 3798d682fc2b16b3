// Locks, threads, waiting and time. Every wait is a poll without descriptors, in steps.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <system_error>
#include <utility>

#include "storlib/os/faos.h"
#include "storlib/util/Date.h"

namespace {
constexpr unsigned step = 50; // ms
constexpr unsigned longestMutexWait = 120000;
constexpr unsigned longestSemaphoreWait = 5000;
constexpr std::uint32_t genericOem = 1;
} // namespace

void faos_Sleep(unsigned milliseconds) { MilliSleep(static_cast<std::int32_t>(std::min(milliseconds, 0x7FFFFFFFU))); }

void faos_SwitchThread() { faos_Sleep(step); }

CMutexHandle::CMutexHandle(std::string name) : name_(std::move(name)) {}

int CMutexHandle::waitForAndGetMutex() {
    const auto self = std::this_thread::get_id();
    if (owner_ != self) {
        const bool taken = pollUntil(longestMutexWait, step, [&] {
            std::thread::id nobody;
            return owner_.compare_exchange_strong(nobody, self);
        });
        if (!taken) {
            RirUxDbgFilePrintf(DebugModule::MUTEX, 2,
                               "-- waitForAndGetMutex: mutex is already locked, waiting to lock: throw RIR_STS_UX_MUTEX_GET_LOCK\n");
            throw RIR_STS_UX_MUTEX_GET_LOCK;
        }
    }
    ++count_;
    return 1;
}

int CMutexHandle::releaseMutex() {
    if (!ownedByCaller()) {
        RirUxDbgFilePrintf(DebugModule::MUTEX, 3, "-- releaseMutex: %s is not held by this thread\n", name_.c_str());
        return 0;
    }
    if (--count_ == 0) owner_ = std::thread::id();
    return 1;
}

int CMutexHandle::locked() const { return owner_ != std::thread::id(); }

int CSemaHandle::set() {
    ++count_;
    return 1;
}

int CSemaHandle::wait(int milliseconds) {
    const unsigned limit = milliseconds < 0 ? forever : std::min<unsigned>(milliseconds, longestSemaphoreWait);
    const bool taken = pollUntil(limit, step, [&] {
        int count = count_;
        return count > 0 && count_.compare_exchange_strong(count, count - 1);
    });
    if (!taken) throw RIR_STS_UX_SEMA_WAIT;
    return 1;
}

void faos_CreateThread(std::function<void()> routine) {
    try {
        std::thread(std::move(routine)).detach();
        RirUxDbgFilePrintf(DebugModule::THREAD, 3, "-- Passed FAUX_THREAD_CREATE\n");
    } catch (const std::system_error& failure) {
        RirUxDbgFilePrintf(DebugModule::THREAD, 2, "-- Failed FAUX_THREAD_CREATE, thread errno=%d\n", failure.code().value());
        throw RIR_STS_UX_THREAD_CREATE;
    }
}

void faos_GetTime(int utc, FAOS_TIME_INFO* time) {
    const StorTimeInfo now(utc);
    const auto half = [](std::int32_t value) { return static_cast<std::uint16_t>(value); };
    *time = {half(now.year), half(now.month + 1), half(now.weekday), half(now.dayOfMonth),
             half(now.hour), half(now.minute),    half(now.second),  half(now.milliseconds)};
}

int faos_GetEpochTimeAndBias(int utc, unsigned* epochSeconds, int* biasMinutes) {
    const std::time_t now = std::time(nullptr);
    if (now == -1) return -1;
    // The offset of this moment: it has daylight saving in it.
    *biasMinutes = utc ? 0 : -StorTimeInfo(false).timeZone;
    *epochSeconds = static_cast<unsigned>(now + *biasMinutes * 60);
    return 0;
}

std::wstring faos_GetHostName() {
    char name[257] = {};
    gethostname(name, sizeof name - 1);
    return FA_mbstowcs(name);
}

int faos_GetLastError() { return errno; }

std::uint32_t faos_GetOSType() { return osTypeUnix; }

std::uint32_t faos_GetOEMWithNoContext() { return genericOem; }

int faos_IsThereOCE() { return 1; }

int faos_GrantThreadOwnership(int) { return 1; }
