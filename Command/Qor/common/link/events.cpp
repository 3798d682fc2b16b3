// The controller's events: polled one at a time, or told to registered clients by a thread of the context.
#include "Command/Qor/common/link/events.h"

#include <algorithm>
#include <array>
#include <system_error>
#include <vector>

#include "Command/Qor/common/controller/task.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/partitions.h"

namespace {
constexpr std::size_t dataAt = 8; // of the payload, behind the two first words

// A FIB with several progress reports becomes one for each.
std::vector<_FIB> split(const _FIB& fib) {
    if (fib.word(0) != AifCmdJobProgress) return {fib};
    constexpr std::size_t report = sizeof(AifJobProgressReport);
    std::vector<_FIB> single(AIF_RecordCount(fib, report), fib);
    for (std::size_t i = 0; i < single.size(); ++i) {
        single[i].size = std::uint16_t(fibHeaderSize + dataAt + report);
        std::copy_n(fib.payload.begin() + dataAt + i * report, report, single[i].payload.begin() + dataAt);
    }
    return single;
}

// False for a FIB that is no event of the API. Progress FIBs come split.
bool decode(FSAAPI_CONTEXT& c, const _FIB& fib, tag_RIR_EVENT& event) {
    event = {};
    switch (fib.word(0)) {
        case AifCmdEventNotify:
            return ParseAifEventNotifyFib(c, std::span(fib.payload).subspan(dataAt), event);
        case AifCmdJobProgress:
            event.eventType = RIR_EM_JOB_PROGRESS;
            event.details.set(0, CB_JobPRToTaskInfo(c, take<AifJobProgressReport>(fib.payload, dataAt)));
            return true;
        case AifCmdAPIReport:
            event.eventType = fib.word(2);
            event.details = take<RIR_EVENT_DETAILS>(fib.payload, dataAt + 4);
            return true;
        default:
            return false;
    }
}

// Whether the event says that the lists of logical drives and partitions are out of date.
bool changesConfiguration(std::uint32_t eventType, const RIR_EVENT_DETAILS& details) {
    constexpr std::array<std::uint32_t, 8> containerEvents{0, 4, 9, 10, 11, 12, 19, 29}; // failures, rebuilds started and done
    switch (eventType) {
        case RIR_EM_CONFIG_CHANGE:
        case RIR_EM_CONTAINER_CHANGE:
        case RIR_EM_CONTAINER_ADD:
        case RIR_EM_CONTAINER_DELETE:
            return true;
        case RIR_EM_CONTAINER_EVENT:
            return std::ranges::find(containerEvents, details.word(3)) != containerEvents.end();
        default:
            return false;
    }
}

void AIF_FibThreadProcessing(const std::stop_token& stop, FSAAPI_CONTEXT& c, FAUX_AIF_CONTEXT* channel) {
    _FIB fib;
    AifRead read = AifRead::nothing;
    while (!stop.stop_requested() && (read == AifRead::fib || read == AifRead::nothing)) {
        read = faos_GetAIF(c.channel, channel, false, fib);
        if (read == AifRead::fib) guarded([&] { AIF_ParseAndProcessFib(c, fib); });
    }
    attempt([&] { faos_CloseAIFReceiveChannel(c.channel, channel); });
}
} // namespace

void RIR_ASYNC_FIB_CACHE::PushOnList(const _FIB& fib) {
    const auto single = split(fib);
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

void AIF_SendFIB(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload, _FIB& reply) {
    if (payload.size() > fibSize - fibHeaderSize) throw RIR_STS_BAD_PARAMETER;
    _FIB fib(FIB_AIF_REQUEST, std::uint16_t(payload.size()));
    std::ranges::copy(payload, fib.payload.begin());
    RirInternalSendReceiveFib(c, fib);
    reply = fib;
}

_FIB AIF_Request(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t subject, std::uint32_t argument) {
    const std::array<std::uint32_t, 18> payload{request, 0, subject, argument};
    _FIB reply;
    AIF_SendFIB(c, bytesOf(payload), reply);
    if (reply.word(0) != ST_OK) throw RIR_STS_GENERAL_FAILURE;
    return reply;
}

unsigned AIF_RecordCount(const _FIB& fib, std::size_t recordSize) {
    constexpr std::size_t head = fibHeaderSize + dataAt;
    const std::size_t size = std::clamp<std::size_t>(fib.size, head, fibSize);
    return unsigned((size - head) / recordSize);
}

void AIF_ParseAndProcessFib(FSAAPI_CONTEXT& c, const _FIB& fib) {
    for (const _FIB& single : split(fib)) {
        tag_RIR_EVENT event;
        if (!decode(c, single, event)) continue;
        AIF_FilterAndProcessEvent(c, event.eventType, event.details);
        if (single.word(0) == AifCmdJobProgress) c.part<CTaskCallbackManager>().DoCallback(event.details.get<RIR_TASK_INFO>(0));
    }
}

void AIF_FilterAndProcessEvent(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details) {
    if (changesConfiguration(eventType, details)) CT_InvalidateCache(c);
    RirGeneralCallbackShell(c, eventType, &details);
}

void RirGeneralCallbackShell(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS* details) {
    auto& aif = c.part<AifState>();
    std::unique_lock lock(aif.mutex);
    const auto callback = aif.callback;
    const std::uint32_t userValue = aif.userValue;
    if (!callback || (aif.mask & eventType) == 0) return;
    lock.unlock();
    if (callback(c.handle, eventType, details, userValue) != 0) return;
    lock.lock();
    aif.mask &= ~eventType;
}

RIR_STATUS AIF_StartThreadProcessing(FSAAPI_CONTEXT& c) {
    auto& aif = c.part<AifState>();
    std::lock_guard lock(aif.mutex);
    if (aif.thread.joinable()) return RIR_STS_SUCCESS;
    FAUX_AIF_CONTEXT* channel = faos_OpenAIFReceiveChannel(c.channel);
    try {
        aif.thread = std::jthread(
            [context = c.shared_from_this(), channel](const std::stop_token& stop) { AIF_FibThreadProcessing(stop, *context, channel); });
    } catch (const std::system_error&) {
        faos_CloseAIFReceiveChannel(c.channel, channel);
        throw RIR_STS_UX_THREAD_CREATE;
    }
    return RIR_STS_SUCCESS;
}

void AIF_StopThreadProcessing(FSAAPI_CONTEXT& c) {
    auto& aif = c.part<AifState>();
    std::jthread thread;
    {
        std::lock_guard lock(aif.mutex);
        thread = std::move(aif.thread);
    }
    thread.request_stop();
    if (thread.get_id() == std::this_thread::get_id()) thread.detach(); // a callback closes its own controller
    if (thread.joinable()) thread.join();
    faos_CloseAIFReceiveChannel(c.channel, aif.pollChannel.exchange(nullptr));
}

void AIF_SendEventToAllClients(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details) {
    constexpr std::size_t detailsAt = 12;
    std::array<std::uint8_t, 72> payload{}; // no event that is sent so has more than 60 bytes of details
    put(payload, 0, std::uint32_t{AifReqSendAPIReport});
    put(payload, dataAt, eventType);
    std::copy_n(details.bytes, payload.size() - detailsAt, payload.begin() + detailsAt);
    _FIB reply;
    AIF_SendFIB(c, payload, reply);
}

tag_RIR_CONTAINER AIF_ContainerId(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::uint32_t uid = CT_CachedUid(c, number);
    if (uid == 0) attempt([&] { uid = CT_GetContainerSerialNumber(c, number); });
    return {number, uid, c.serial()};
}

void AIF_FileSystemChange(FSAAPI_CONTEXT& c, std::uint32_t number) {
    RIR_EVENT_DETAILS details;
    details.set(0, CT_GetStandardID(c, number));
    AIF_SendEventToAllClients(c, RIR_EM_FILE_SYSTEM_CHANGE, details);
}

RIR_STATUS RirPollForEvent(void* handle, std::uint32_t bufferSize, tag_RIR_EVENT* event) {
    return entry<Gate::ReadPauseOk>("RirPollForEvent", handle, [&](FSAAPI_CONTEXT& c) {
        if (!event) throw RIR_STS_BAD_PARAMETER;
        auto& aif = c.part<AifState>();
        _FIB fib;
        if (!aif.polled.GetFirstAsyncFib(fib)) {
            if (!aif.pollChannel) aif.pollChannel = faos_OpenAIFReceiveChannel(c.channel);
            const AifRead read = faos_GetAIF(c.channel, aif.pollChannel, false, fib);
            if (read == AifRead::closed) {
                attempt([&] { faos_CloseAIFReceiveChannel(c.channel, aif.pollChannel.exchange(nullptr)); });
                aif.pollChannel = faos_OpenAIFReceiveChannel(c.channel);
                throw RIR_STS_EVENTS_LOST;
            }
            if (read != AifRead::fib) throw RIR_STS_NO_EVENT;
            aif.polled.PushOnList(fib);
            if (!aif.polled.GetFirstAsyncFib(fib)) throw RIR_STS_NO_EVENT;
        }
        tag_RIR_EVENT decoded;
        if (!decode(c, fib, decoded)) throw RIR_STS_NO_EVENT;
        if (bufferSize < sizeof decoded) {
            aif.polled.PutBack(fib);
            throw RIR_STS_BUFFER_TOO_SMALL;
        }
        *event = decoded;
    });
}

RIR_STATUS RirRegisterGeneralCallback(void* handle, std::uint32_t mask, RirGeneralCallback callback, std::uint32_t userValue) {
    return entry<Gate::Read>("RirRegisterGeneralCallback", handle, [&](FSAAPI_CONTEXT& c) {
        auto& aif = c.part<AifState>();
        {
            std::lock_guard lock(aif.mutex);
            aif.callback = callback;
            aif.mask = mask;
            aif.userValue = userValue;
        }
        RirGeneralCallbackShell(c, RIR_EM_ACKNOWLEDGE, nullptr);
        CT_UpdateEvents(c);
    });
}
