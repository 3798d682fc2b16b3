// Jobs and events: requests about the controller's jobs, and the FIBs that the controller sends on its own.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <thread>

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

// Sends a request of up to 480 payload bytes; throws the transport's status.
void AIF_SendFIB(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload, _FIB& reply);
// Sends a request that has no more than a subject and a further word; RIR_STS_GENERAL_FAILURE when the controller does not accept it.
_FIB AIF_Request(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t subject = 0, std::uint32_t argument = 0);
// How many records of `recordSize` bytes an answer or event holds behind its two first words; never more than a FIB has room for.
unsigned AIF_RecordCount(const _FIB& fib, std::size_t recordSize);

// Tells the registered clients what a FIB of the controller says.
void AIF_ParseAndProcessFib(FSAAPI_CONTEXT& c, const _FIB& fib);
// Drops the caches that the event makes stale, then tells the registered client.
void AIF_FilterAndProcessEvent(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details);
void RirGeneralCallbackShell(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS* details);

RIR_STATUS AIF_StartThreadProcessing(FSAAPI_CONTEXT& c);
// Ends the event thread and closes both event channels.
void AIF_StopThreadProcessing(FSAAPI_CONTEXT& c);

// Tells every client of the controller.
void AIF_SendEventToAllClients(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details);
void AIF_FileSystemChange(FSAAPI_CONTEXT& c, std::uint32_t number);

// Turns a firmware notification into an event of the API; false when it is not one. A text goes on behind the notification.
bool ParseAifEventNotifyFib(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> notification, tag_RIR_EVENT& event);
// The id of a logical drive that an event or a task names. The UID is 0 when the controller does not tell it: the drive may be gone, and
// no event is lost for that.
tag_RIR_CONTAINER AIF_ContainerId(FSAAPI_CONTEXT& c, std::uint32_t number);
