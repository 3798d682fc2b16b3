// Requests about jobs, and what waits for the clients of a context.
#include "Command/Qor/common/link/events.h"

#include <algorithm>
#include <array>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"

std::vector<_FIB> splitProgress(const _FIB& fib) {
    if (fib.word(0) != AifCmdJobProgress) return {fib};
    std::vector<_FIB> single;
    for (const auto& report : AIF_Records<AifJobProgressReport>(fib)) {
        single.push_back(fib);
        single.back().size = std::uint16_t(fibHeaderSize + aifDataAt + sizeof report);
        put(single.back().payload, aifDataAt, report);
    }
    return single;
}

void RIR_ASYNC_FIB_CACHE::PushOnList(const _FIB& fib) {
    const auto single = splitProgress(fib);
    std::lock_guard lock(mutex_);
    fibs_.insert(fibs_.end(), single.begin(), single.end());
}

bool RIR_ASYNC_FIB_CACHE::GetFirstAsyncFib(_FIB& fib) {
    std::lock_guard lock(mutex_);
    if (fibs_.empty()) return false;
    fib = fibs_.front();
    fibs_.pop_front();
    return true;
}

void RIR_ASYNC_FIB_CACHE::PutBack(const _FIB& fib) {
    std::lock_guard lock(mutex_);
    fibs_.push_front(fib);
}

void CTaskCallbackManager::AddCallback(const ProgressCallbackInfo& entry) {
    std::lock_guard lock(mutex_);
    entries_.push_back(entry);
}

void CTaskCallbackManager::RemoveCallback(std::uint32_t taskId) {
    std::lock_guard lock(mutex_);
    std::erase_if(entries_, [&](const ProgressCallbackInfo& entry) { return taskId == 0 || entry.taskId == taskId; });
}

void CTaskCallbackManager::DoCallback(RIR_TASK_INFO info) {
    constexpr int progress = 1, end = 99;
    const std::uint32_t taskId = info.taskDesc.taskId;
    const bool ended = !isAlive(info);
    std::vector<ProgressCallbackInfo> concerned;
    {
        std::lock_guard lock(mutex_);
        for (ProgressCallbackInfo& entry : entries_) {
            const bool everyTask = entry.taskId == 0;
            if (!everyTask && (entry.taskId != taskId || (!ended && entry.lastProgress + entry.step > info.progress))) continue;
            entry.lastProgress = info.progress;
            concerned.push_back(entry);
        }
        if (ended) std::erase_if(entries_, [&](const ProgressCallbackInfo& entry) { return entry.taskId != 0 && entry.taskId == taskId; });
    }
    for (const ProgressCallbackInfo& entry : concerned) entry.callback(ended && entry.taskId != 0 ? end : progress, &info, entry.userValue);
}

_FIB AIF_SendFIB(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload) {
    if (payload.size() > fibPayloadSize) throw RIR_STS_BAD_PARAMETER;
    _FIB fib(FIB_AIF_REQUEST, std::uint16_t(payload.size()));
    std::ranges::copy(payload, fib.payload.begin());
    RirInternalSendReceiveFib(c, fib);
    return fib;
}

_FIB AIF_Request(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t subject, std::uint32_t argument) {
    const std::array<std::uint32_t, 18> payload{request, 0, subject, argument};
    const _FIB reply = AIF_SendFIB(c, bytesOf(payload));
    if (reply.word(0) != ST_OK) throw RIR_STS_GENERAL_FAILURE;
    return reply;
}

std::vector<AifJobDesc> allJobs(FSAAPI_CONTEXT& c) { return AIF_Records<AifJobDesc>(AIF_Request(c, AifReqJobList)); }

std::vector<AifJobDesc> jobsOf(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t object) {
    return AIF_Records<AifJobDesc>(AIF_Request(c, request, object), sizeof(AifJobProgressReport)); // which each of them begins
}

void AIF_SendEventToAllClients(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details) {
    constexpr std::size_t detailsAt = 12;
    std::array<std::uint8_t, 72> payload{}; // no event that is sent so has more than 60 bytes of details
    put(payload, 0, std::uint32_t{AifReqSendAPIReport});
    put(payload, aifDataAt, eventType);
    std::copy_n(details.bytes, payload.size() - detailsAt, payload.begin() + detailsAt);
    AIF_SendFIB(c, payload);
}
