// The controller's events: polled one at a time, or told to registered clients by a thread of the context.
#include "Command/Qor/common/controller/listen.h"

#include <system_error>

#include "Command/Qor/common/controller/eventtypes.h"
#include "Command/Qor/common/controller/task.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"

namespace {
// False for a FIB that is no event of the API. Progress FIBs come split.
bool decode(FSAAPI_CONTEXT& c, const _FIB& fib, tag_RIR_EVENT& event) {
    event = {};
    switch (fib.word(0)) {
        case AifCmdEventNotify:
            return ParseAifEventNotifyFib(c, std::span(fib.payload).subspan(aifDataAt), event);
        case AifCmdJobProgress:
            event.eventType = RIR_EM_JOB_PROGRESS;
            event.details.set(0, CB_JobPRToTaskInfo(c, take<AifJobProgressReport>(fib.payload, aifDataAt)));
            return true;
        case AifCmdAPIReport:
            event.eventType = fib.word(2);
            event.details = take<RIR_EVENT_DETAILS>(fib.payload, aifDataAt + 4);
            return true;
        default:
            return false;
    }
}

// Whether the event says that the lists of logical drives and partitions are out of date.
bool changesConfiguration(std::uint32_t eventType, const RIR_EVENT_DETAILS& details) {
    // Of what happens to a logical drive, failures and rebuilds, started and done.
    if (eventType == RIR_EM_CONTAINER_EVENT) return isOneOf(details.word(3), {0, 4, 9, 10, 11, 12, 19, 29});
    return isOneOf(eventType, {RIR_EM_CONFIG_CHANGE, RIR_EM_CONTAINER_CHANGE, RIR_EM_CONTAINER_ADD, RIR_EM_CONTAINER_DELETE});
}

// Drops the caches that the event makes stale, then tells the registered client.
void AIF_FilterAndProcessEvent(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS& details) {
    if (changesConfiguration(eventType, details)) CT_InvalidateCache(c);
    RirGeneralCallbackShell(c, eventType, &details);
}

// Tells the registered clients what a FIB of the controller says.
void AIF_ParseAndProcessFib(FSAAPI_CONTEXT& c, const _FIB& fib) {
    for (const _FIB& single : splitProgress(fib)) {
        tag_RIR_EVENT event;
        if (!decode(c, single, event)) continue;
        AIF_FilterAndProcessEvent(c, event.eventType, event.details);
        if (single.word(0) == AifCmdJobProgress) c.taskFollowers.DoCallback(event.details.get<RIR_TASK_INFO>(0));
    }
}

// Brings the driver's next FIB to those that wait to be polled.
void receive(FSAAPI_CONTEXT& c) {
    auto& aif = c.events;
    _FIB fib;
    if (!aif.pollChannel) aif.pollChannel = faos_OpenAIFReceiveChannel(c.channel);
    const AifRead read = faos_GetAIF(c.channel, aif.pollChannel, false, fib);
    if (read == AifRead::closed) {
        attempt([&] { faos_CloseAIFReceiveChannel(c.channel, aif.pollChannel.exchange(nullptr)); });
        aif.pollChannel = faos_OpenAIFReceiveChannel(c.channel);
        throw RIR_STS_EVENTS_LOST;
    }
    if (read != AifRead::fib) throw RIR_STS_NO_EVENT;
    aif.polled.PushOnList(fib);
}

// The oldest event that waits. What is none holds up nothing behind it.
bool takeEvent(FSAAPI_CONTEXT& c, _FIB& fib, tag_RIR_EVENT& event) {
    while (c.events.polled.GetFirstAsyncFib(fib))
        if (decode(c, fib, event)) return true;
    return false;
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

void RirGeneralCallbackShell(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS* details) {
    auto& aif = c.events;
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
    auto& aif = c.events;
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
    auto& aif = c.events;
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

RIR_STATUS RirPollForEvent(void* handle, std::uint32_t bufferSize, tag_RIR_EVENT* event) {
    return entry<Gate::ReadPauseOk>("RirPollForEvent", handle, [&](FSAAPI_CONTEXT& c) {
        if (!event) throw RIR_STS_BAD_PARAMETER;
        _FIB fib;
        tag_RIR_EVENT decoded;
        for (int received = 0; !takeEvent(c, fib, decoded); receive(c))
            if (++received > 1000) throw RIR_STS_NO_EVENT;
        if (bufferSize < sizeof decoded) {
            c.events.polled.PutBack(fib);
            throw RIR_STS_BUFFER_TOO_SMALL;
        }
        *event = decoded;
    });
}

RIR_STATUS RirRegisterGeneralCallback(void* handle, std::uint32_t mask, RirGeneralCallback callback, std::uint32_t userValue) {
    return entry<Gate::Read>("RirRegisterGeneralCallback", handle, [&](FSAAPI_CONTEXT& c) {
        auto& aif = c.events;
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
