// The container command that only this family's controllers know, and the queries and settings behind it.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"

namespace {

// What the command can be asked for. A number with input sets what the same number without input reads.
enum OwnCommand : std::uint32_t {
    controllerPhys = 1,
    phyEqualiser = 2,
    expanders = 3,
    smpFrame = 4,
    preservedCaches = 5,
    clearPreserved = 6,
    performanceMode = 7,
    statistics = 8,
    logInfo = 9,
    logData = 10,
    hardwareTest = 12,
};

template <class T>
T recordOf(FSAAPI_CONTEXT& c, OwnCommand number, std::uint32_t subject) {
    T record{};
    ownCommand(c, number, subject, {}, bytesOf(record));
    return record;
}

// A list is a count and then its records. `count` tells the caller also how much room is missing.
template <class T>
void listOf(FSAAPI_CONTEXT& c, OwnCommand number, T* list, std::uint32_t* count) {
    constexpr std::size_t roomForLists = 64 << 10, recordsAt = sizeof(std::uint32_t);
    if (!count || (*count != 0 && !list)) throw RIR_STS_BAD_PARAMETER;
    std::vector<std::uint8_t> data(roomForLists);
    ownCommand(c, number, 0, {}, data);
    const auto found = take<std::uint32_t>(data);
    const std::uint32_t room = std::exchange(*count, found);
    if (found > room || found > (roomForLists - recordsAt) / sizeof(T)) throw RIR_STS_BUFFER_TOO_SMALL;
    std::memcpy(static_cast<void*>(list), data.data() + recordsAt, found * sizeof(T));
}

std::span<std::uint8_t> roomOf(void* buffer, const std::uint32_t* length) {
    if (!buffer || !length) throw RIR_STS_BAD_PARAMETER;
    return {static_cast<std::uint8_t*>(buffer), *length};
}

} // namespace

RIR_STATUS RirGetSasPhyInfo(void* handle, _RIR_SAS_PHY_ENTITY* list, std::uint32_t* count) {
    return entry<Gate::Read>("RirGetSasPhyInfo", handle, [&](FSAAPI_CONTEXT& c) { listOf(c, controllerPhys, list, count); });
}

RIR_STATUS RirGetExpanderList(void* handle, RIR_EXPANDER* list, std::uint32_t* count) {
    return entry<Gate::Read>("RirGetExpanderList", handle, [&](FSAAPI_CONTEXT& c) { listOf(c, expanders, list, count); });
}

RIR_STATUS RirGetPreservedLogicalDriveInfo(void* handle, _RIR_PRESERVED_CACHE_INFO_ENTRIES_V1* list, std::uint32_t* count) {
    return entry<Gate::Read>("RirGetPreservedLogicalDriveInfo", handle,
                             [&](FSAAPI_CONTEXT& c) { listOf(c, preservedCaches, list, count); });
}

RIR_STATUS RirGetPhySASDfeInfo(void* handle, std::uint32_t phy, void* reply120) {
    return entry<Gate::Read>("RirGetPhySASDfeInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!reply120) throw RIR_STS_BAD_PARAMETER;
        const auto reply = recordOf<std::array<std::uint8_t, 120>>(c, phyEqualiser, phy);
        std::memcpy(reply120, reply.data(), reply.size());
    });
}

// What the expander makes of the request stands in the response: a refusal is an answer too.
RIR_STATUS RirSendSmpCommand(void* handle, std::uint32_t expander, const void* request, std::uint32_t requestLength, void* response,
                             std::uint32_t responseLength) {
    return entry<Gate::Read>("RirSendSmpCommand", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t longestFrame = 452;
        if (!request || !response || requestLength == 0) throw RIR_STS_BAD_PARAMETER;
        if (requestLength > longestFrame) throw RIR_STS_SMP_REQUEST_TOO_LARGE;
        if (responseLength > longestFrame) throw RIR_STS_SMP_RESPONSE_TOO_LARGE;
        std::vector<std::uint8_t> answer(responseLength);
        ownCommand(c, smpFrame, expander, {static_cast<const std::uint8_t*>(request), requestLength}, answer);
        std::copy(answer.begin(), answer.end(), static_cast<std::uint8_t*>(response));
    });
}

RIR_STATUS RirClearPreservedLogicalDriveCache(void* handle, std::uint32_t container) {
    return entry<Gate::Read>("RirClearPreservedLogicalDriveCache", handle,
                             [&](FSAAPI_CONTEXT& c) { ownCommand(c, clearPreserved, container); });
}

RIR_STATUS RirGetPerfModeParams(void* handle, std::uint32_t mode, PERF_MODE_PARAMS* params) {
    return entry<Gate::Read>("RirGetPerfModeParams", handle, [&](FSAAPI_CONTEXT& c) {
        if (!params) throw RIR_STS_BAD_PARAMETER;
        *params = recordOf<PERF_MODE_PARAMS>(c, performanceMode, mode);
    });
}

RIR_STATUS RirSetPerfModeParams(void* handle, const PERF_MODE_PARAMS* params) {
    return entry<Gate::Write>("RirSetPerfModeParams", handle, [&](FSAAPI_CONTEXT& c) {
        if (!params) throw RIR_STS_BAD_PARAMETER;
        ownCommand(c, performanceMode, params->mode, bytesOf(*params));
    });
}

RIR_STATUS RirGetStatisticData(void* handle, void* buffer, std::uint32_t* length) {
    return entry<Gate::Read>("RirGetStatisticData", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint64_t head = 8 * (1 + 24), drive = 8 * (1 + 117); // counters of 8 bytes
        const std::span<std::uint8_t> data = roomOf(buffer, length);
        if (data.size() < head) throw RIR_STS_BUFFER_TOO_SMALL;
        ownCommand(c, statistics, 0, {}, data);
        const std::uint64_t received = head + take<std::uint32_t>(data) * drive;
        if (received > data.size()) throw RIR_STS_BUFFER_TOO_SMALL;
        *length = std::uint32_t(received);
    });
}

RIR_STATUS RirGetInternalLogInfo(void* handle, std::uint32_t log, RIR_INTERNAL_LOG_INFO* info) {
    return entry<Gate::Read>("RirGetInternalLogInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        *info = recordOf<RIR_INTERNAL_LOG_INFO>(c, logInfo, log);
    });
}

RIR_STATUS RirGetInternalLogData(void* handle, std::uint32_t log, void* buffer, std::uint32_t* length) {
    return entry<Gate::Read>("RirGetInternalLogData", handle, [&](FSAAPI_CONTEXT& c) {
        const std::span<std::uint8_t> data = roomOf(buffer, length);
        const std::uint32_t size = recordOf<RIR_INTERNAL_LOG_INFO>(c, logInfo, log).size;
        if (size > data.size()) throw RIR_STS_BUFFER_TOO_SMALL;
        ownCommand(c, logData, log, {}, data.first(size));
        *length = size;
    });
}

RIR_STATUS RirGetHardwareTest(void* handle, std::uint32_t hardware, HARDWARE_DIAG_STATUS_STRUCT* state) {
    return entry<Gate::Read>("RirGetHardwareTest", handle, [&](FSAAPI_CONTEXT& c) {
        if (!state) throw RIR_STS_BAD_PARAMETER;
        *state = recordOf<HARDWARE_DIAG_STATUS_STRUCT>(c, hardwareTest, hardware);
    });
}

RIR_STATUS RirStartHardwareTest(void* handle, std::uint32_t hardware, std::uint32_t subTask) {
    return entry<Gate::Write>("RirStartHardwareTest", handle,
                              [&](FSAAPI_CONTEXT& c) { ownCommand(c, hardwareTest, hardware, bytesOf(std::as_const(subTask))); });
}
