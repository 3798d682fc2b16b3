// Jobs and events: requests about them, and what an open controller keeps for those who wait for them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/os/faos.h"

struct FSAAPI_CONTEXT;

// First payload word of FIB_AIF_REQUEST. The first four come from the controller.
enum AifCommand : std::uint32_t {
    AifCmdEventNotify = 1,
    AifCmdJobProgress = 2,
    AifCmdAPIReport = 3,
    AifCmdDriverNotify = 4,
    AifReqJobList = 100,
    AifReqJobsForCtr = 101,
    AifReqJobsForScsi = 102,
    AifReqJobReport = 103,
    AifReqTerminateJob = 104,
    AifReqSuspendJob = 105,
    AifReqResumeJob = 106,
    AifReqSendAPIReport = 107,
    AifReqAPIJobFinish = 110,
};

// Second payload word of an answer.
enum AifResult : std::uint32_t {
    AifStsSuccess = 1,
    AifStsBadJobID = 4,
    AifStsJobFinished = 5,
    AifStsAlreadySuspended = 6,
    AifStsAlreadyRunning = 7,
    AifStsAPIReportTooBig = 8,
};

// A FIB with several progress reports becomes one for each.
std::vector<_FIB> splitProgress(const _FIB& fib);

// Events that were taken from the driver but not yet handed out, oldest first.
class RIR_ASYNC_FIB_CACHE {
public:
    void PushOnList(const _FIB& fib); // one FIB for each progress report that it holds
    bool GetFirstAsyncFib(_FIB& fib);
    void PutBack(const _FIB& fib); // comes first again

private:
    std::mutex mutex_;
    std::deque<_FIB> fibs_;
};

inline bool isAlive(const RIR_TASK_INFO& task) { return task.state == task.running || task.state == task.suspended; }

struct ProgressCallbackInfo {
    std::uint32_t taskId = 0; // 0: every task
    RirTaskCallback callback = nullptr;
    std::uint32_t step = 0; // tenths of a per cent between two calls; for one task only
    std::uint32_t userValue = 0;
    std::uint32_t lastProgress = 0;
};

// The callbacks of a context. None of them runs under the lock.
class CTaskCallbackManager {
public:
    void AddCallback(const ProgressCallbackInfo& entry);
    void RemoveCallback(std::uint32_t taskId); // 0 removes all
    // Tells everybody concerned. Who follows one task hears of its end and is then forgotten.
    void DoCallback(RIR_TASK_INFO info);

private:
    std::mutex mutex_;
    std::vector<ProgressCallbackInfo> entries_;
};

// The event part of a context.
struct AifState {
    std::atomic<FAUX_AIF_CONTEXT*> pollChannel = nullptr;
    RIR_ASYNC_FIB_CACHE polled;

    std::mutex mutex; // guards the rest; never held while the callback runs
    std::jthread thread;
    RirGeneralCallback callback = nullptr;
    std::uint32_t mask = 0;
    std::uint32_t userValue = 0;
};

// Sends a request of up to fibPayloadSize bytes and returns the answer; throws the transport's status.
_FIB AIF_SendFIB(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload);
// Sends a request that has no more than a subject and a further word; RIR_STS_GENERAL_FAILURE when the controller does not accept it.
_FIB AIF_Request(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t subject = 0, std::uint32_t argument = 0);

inline constexpr std::size_t aifDataAt = 8; // of the payload, behind the two first words
// The records there of an answer or event, one every `stride` bytes; never more than a FIB has room for.
template <class Record>
std::vector<Record> AIF_Records(const _FIB& fib, std::size_t stride = sizeof(Record)) {
    constexpr std::size_t head = fibHeaderSize + aifDataAt;
    std::vector<Record> records((std::clamp<std::size_t>(fib.size, head, fibSize) - head) / stride);
    for (std::size_t i = 0; i < records.size(); ++i) records[i] = take<Record>(fib.payload, aifDataAt + i * stride);
    return records;
}

// All jobs of the controller, and those of one object: AifReqJobsForCtr with a logical drive's number, AifReqJobsForScsi with a device
// handle.
std::vector<AifJobDesc> allJobs(FSAAPI_CONTEXT& c);
std::vector<AifJobDesc> jobsOf(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t object);

// Tells every client of the controller.
void AIF_SendEventToAllClients(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details);
