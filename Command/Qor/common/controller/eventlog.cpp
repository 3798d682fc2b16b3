// What the controller remembers: errors counted for each drive, drives that it gave up, and events.
#include <algorithm>
#include <limits>
#include <vector>

#include "Command/Qor/common/controller/eventtypes.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"

namespace {

enum LogCommand : std::uint32_t {
    clearErrors = 1,
    countErrors = 2,
    getErrors = 3,
    clearDeadDrives = 5,
    countDeadDrives = 6,
    getDeadDriveHead = 7,
    getDeadDrives = 8,
    getErrorTable = 12,
    getErrorTableSize = 14,
};

template <Gate gate = Gate::Read, class Body>
RIR_STATUS logEntry(const char* name, void* handle, Body&& body) {
    return entry<gate>(name, handle, [&](FSAAPI_CONTEXT& c) {
        if (!c.feature(FEAT_EXTENDED_COMMANDS)) throw RIR_STS_NOT_SUPPORTED;
        body(c);
    });
}

CtReply send(FSAAPI_CONTEXT& c, LogCommand command, std::span<std::uint8_t> output = {}, Params params = {}) {
    return CT_SendReceiveFIB(c, command, params, {}, output, VM_DrvErrTblLog);
}

std::uint32_t count(FSAAPI_CONTEXT& c, LogCommand command) {
    std::uint32_t entries = 0;
    send(c, command, bytesOf(entries));
    return entries;
}

// Without entries to fill only their number is asked for.
template <class Entry>
void readTable(FSAAPI_CONTEXT& c, LogCommand counting, LogCommand reading, std::uint32_t* room, Entry* entries) {
    if (!room) throw RIR_STS_BAD_PARAMETER;
    std::uint32_t found = count(c, counting);
    if (entries && *room != 0 && found != 0) {
        found = std::min(found, *room);
        send(c, reading, {reinterpret_cast<std::uint8_t*>(entries), found * sizeof(Entry)});
    }
    *room = found;
}

#pragma pack(push, 4)
struct DeadDriveHead {
    std::uint32_t count;
    std::uint32_t reserved4[3];
    std::uint16_t version;
    std::uint8_t reserved18[14];
};
struct StoredEvent {
    std::uint32_t reserved0;
    std::uint32_t time;
    AifEventNotify notification;
};
#pragma pack(pop)
static_assert(sizeof(DeadDriveHead) == 32 && sizeof(StoredEvent) == 144);

// The controller's event log: a count byte and then the events.
std::vector<StoredEvent> storedEvents(FSAAPI_CONTEXT& c) {
    constexpr std::size_t mostBytes = 1 + 255 * sizeof(StoredEvent);
    _FIB fib(FIB_EVENT_LOG, fibPayloadSize);
    RirInternalSendReceiveFib(c, fib);
    if (fib.word(0) != ST_OK) throw RIR_STS_BAD_PACKET;
    if (fib.word(2) == CT_RES_EVENT_LOG_EMPTY) return {};
    if (fib.word(2) != CT_RES_PIECES_FOLLOW) {
        RirDebugPrintf("Received wrong response, aborting command\n");
        throw RIR_STS_WRONG_RESPONSE;
    }
    std::vector<std::uint8_t> data(mostBytes);
    const std::size_t received = std::min<std::size_t>(fib.word(3), data.size());
    ctFetch(c, std::span(fib.payload).first(fibPayloadSize), data);
    std::vector<StoredEvent> events(std::min<std::size_t>(data[0], received == 0 ? 0 : (received - 1) / sizeof(StoredEvent)));
    std::copy_n(data.begin() + 1, events.size() * sizeof(StoredEvent), listBytes(events).begin());
    return events;
}

} // namespace

RIR_STATUS RirClearDriveErrorTable(void* handle, std::uint32_t bus, std::uint32_t target, std::uint32_t counter) {
    return logEntry<Gate::Write>("RirClearDriveErrorTable", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t notSet = 0x7FFFFFFF;
        const bool allDrives = bus == notSet || target == notSet;
        send(c, clearErrors, {}, {allDrives ? 0 : (bus & 0xFF) << 16 | (target & 0xFFFF), counter});
    });
}

RIR_STATUS RirGetDriveErrorTable(void* handle, std::uint32_t* count, RIR_DRIVE_ERROR_ENTRY* entries) {
    return logEntry("RirGetDriveErrorTable", handle, [&](FSAAPI_CONTEXT& c) { readTable(c, countErrors, getErrors, count, entries); });
}

RIR_STATUS RirGetDriveErrorTableSize(void* handle, std::uint32_t* size) {
    return logEntry("RirGetDriveErrorTableSize", handle, [&](FSAAPI_CONTEXT& c) {
        if (!size) throw RIR_STS_BAD_PARAMETER;
        *size = send(c, getErrorTableSize).result;
    });
}

RIR_STATUS RirGetDriveErrorTable2(void* handle, std::uint32_t size, void* buffer) {
    return logEntry("RirGetDriveErrorTable2", handle, [&](FSAAPI_CONTEXT& c) {
        if (!buffer) throw RIR_STS_BAD_PARAMETER;
        send(c, getErrorTable, {static_cast<std::uint8_t*>(buffer), size});
    });
}

RIR_STATUS RirClearDeadDriveLog(void* handle) {
    return logEntry<Gate::Write>("RirClearDeadDriveLog", handle, [](FSAAPI_CONTEXT& c) { send(c, clearDeadDrives); });
}

RIR_STATUS RirGetDeadDriveLog(void* handle, std::uint32_t* count, RIR_DEAD_DRIVE_LOG_ENTRY* entries) {
    return logEntry("RirGetDeadDriveLog", handle, [&](FSAAPI_CONTEXT& c) { readTable(c, countDeadDrives, getDeadDrives, count, entries); });
}

RIR_STATUS RirGetDeadDriveLog2(void* handle, void* header32, void* entries, std::uint32_t* size) {
    return logEntry("RirGetDeadDriveLog2", handle, [&](FSAAPI_CONTEXT& c) {
        if (!header32 || !size) throw RIR_STS_BAD_PARAMETER;
        DeadDriveHead head{};
        send(c, getDeadDriveHead, bytesOf(head));
        if (head.version == 0) head.count = count(c, countDeadDrives);
        std::memcpy(header32, &head, sizeof head);
        const std::uint64_t entrySize = head.version == 0   ? sizeof(RIR_DEAD_DRIVE_LOG_ENTRY)
                                        : head.version == 1 ? sizeof(RIR_DEAD_DRIVE_LOG_ENTRY2)
                                                            : 0;
        const std::uint64_t needed = head.count * entrySize;
        if (!entries || *size < needed) {
            *size = std::uint32_t(std::min<std::uint64_t>(needed, std::numeric_limits<std::uint32_t>::max()));
            throw RIR_STS_BUFFER_TOO_SMALL;
        }
        const std::span<std::uint8_t> room(static_cast<std::uint8_t*>(entries), *size);
        if (head.count != 0) std::ranges::fill(room, 0);
        send(c, getDeadDrives, room);
    });
}

// The buffer gets the number of events in its first byte, and the events from byte 4 on.
RIR_STATUS RirGetNvramEventLog(void* handle, void* buffer, std::uint32_t size) {
    return logEntry("RirGetNvramEventLog", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::size_t eventsAt = 4;
        if (!buffer) throw RIR_STS_BAD_PARAMETER;
        const std::span<std::uint8_t> room(static_cast<std::uint8_t*>(buffer), size);
        const std::vector<StoredEvent> events = storedEvents(c);
        if (room.empty() || (!events.empty() && eventsAt + events.size() * sizeof(RIR_EVENT_LOG_ENTRY) > size)) {
            throw RIR_STS_BUFFER_TOO_SMALL;
        }
        room[0] = std::uint8_t(events.size());
        for (std::size_t i = 0; i < events.size(); ++i) {
            RIR_EVENT_LOG_ENTRY entry{events[i].time, {}};
            ParseAifEventNotifyFib(c, bytesOf(events[i].notification), entry.event);
            put(room, eventsAt + i * sizeof entry, entry);
        }
    });
}

RIR_STATUS RirResetNvramEventLog(void* handle) {
    return logEntry("RirResetNvramEventLog", handle, [](FSAAPI_CONTEXT& c) {
        _FIB fib(FIB_RESET_EVENT_LOG, fibPayloadSize);
        const RIR_STATUS status = attempt([&] { RirInternalSendReceiveFib(c, fib); });
        RirDebugPrintf("RirResetNvramEventLog: <> %s", status == RIR_STS_SUCCESS ? "return RIR_STS_SUCCESS" : "catch");
        must(status);
    });
}
