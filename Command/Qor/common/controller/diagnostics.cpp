// Diagnostics: text dumps on request, the controller's test of itself, the history of its drives' SMART data, and how it takes the errors
// of drives.

#include <algorithm>
#include <array>

#include "Command/Qor/common/controller/dump.h"
#include "Command/Qor/common/controller/logtexts.h"
#include "Command/Qor/common/controller/pieces.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"

namespace {

// ---- SMART history ----

enum HistoryOperation : std::uint32_t { historyStatus = 0, historyModules = 1, historyData = 2 };

// Words 2 to 7 of a request, and then those of its answer.
struct HistoryWords {
    std::uint32_t operation; // the result in an answer
    std::uint32_t subOperation = 0;
    std::uint32_t length = 0;
    std::uint32_t cursor = 0;
    std::uint32_t module = 0;
    std::uint32_t frequency = 0;
};

HistoryWords sendHistory(FSAAPI_CONTEXT& c, const HistoryWords& request, std::span<std::uint8_t> output = {}) {
    auto words = std::bit_cast<std::array<std::uint32_t, 6>>(request);
    CT_SendReceiveHistBufferFIB(c, CT_SMART_HISTORY, words, output);
    return std::bit_cast<HistoryWords>(words);
}

// Fills the buffer as far as the controller delivers; `check` judges the result of each piece.
template <class Check>
std::uint32_t readHistory(FSAAPI_CONTEXT& c, HistoryWords request, std::span<std::uint8_t> buffer, Check&& check) {
    return readPieces(std::uint32_t(buffer.size()), logPiece, [&](std::uint32_t offset, std::uint32_t length) {
        std::array<std::uint8_t, logPiece> piece{};
        request.length = length;
        const HistoryWords answer = sendHistory(c, request, piece);
        check(answer.operation);
        request.cursor = answer.cursor;
        std::copy_n(piece.begin(), std::min(answer.length, length), buffer.begin() + offset);
        return answer.length;
    });
}

// The sub-operations of a type of records: the number of modules, their descriptor and their dictionaries.
enum HistoryPart : std::uint32_t { moduleCount = 0, descriptor = 1, dictionary = 2 };

std::uint32_t subOperation(std::uint32_t recordType, HistoryPart part) {
    constexpr std::uint32_t recordTypes = 2, partsOfType = 3;
    if (recordType < recordTypes) return partsOfType * recordType + part;
    RirDebugPrintf("Record type is not supported");
    throw RIR_STS_NOT_SUPPORTED;
}

void historyMustBeDone(std::uint32_t result, const char* what) {
    if (result == CT_RES_OK) return;
    RirDebugPrintf("%s: Failed (Status: %d)", what, result);
    throw RIR_STS_GENERAL_FAILURE;
}

std::span<std::uint8_t> bufferOf(void* buffer, std::uint32_t size) {
    if (!buffer && size != 0) throw RIR_STS_BAD_PARAMETER;
    return {static_cast<std::uint8_t*>(buffer), size};
}

// ---- Error tunables ----

enum TunableCommand : std::uint32_t { getTunables = 31, setTunables = 32, getTunableProfile = 33 };

void SendErrorTunableFib(FSAAPI_CONTEXT& c, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list, TunableCommand command) {
    const RirApiEntryExit trace("SendErrorTunableFib");
    if (!list) throw RIR_STS_BAD_PARAMETER;
    RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST record{};
    record.command = command;
    record.profile = list->profile;
    std::ranges::copy(list->mask, record.mask);
    std::ranges::copy(list->parameters, record.parameters);
    _FIB request(FIB_CONTAINER, sizeof record);
    put(request.payload, 0, record);
    _FIB answer;
    if (attempt([&] { answer = sendWithRetry(c, request); }) != RIR_STS_SUCCESS) throw RIR_STS_TUNABLE_FAILED;
    *list = take<RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST>(answer.payload);
    must(judge(list->status,
               {{ST_OK, RIR_STS_SUCCESS},
                {ST_INVAL, RIR_STS_TUNABLE_INVALID_PROFILE},
                {ST_BAD_PROFILE, RIR_STS_TUNABLE_INVALID_PROFILE},
                {ST_BAD_TUNABLE, RIR_STS_TUNABLE_INVALID_PARAMETER},
                {ST_OUT_OF_RANGE, RIR_STS_TUNABLE_OUT_OF_RANGE}},
               RIR_STS_TUNABLE_FAILED));
}

} // namespace

RIR_STATUS RirDiagnostic(void* handle, std::uint32_t type, std::uint32_t* sections, RirPrintCallback print, void* printContext) {
    return entry<Gate::Read>("RirDiagnostic", handle, [&](FSAAPI_CONTEXT& c) {
        enum Type : std::uint32_t { textDump = 0, reconfigure = 2, reconfigureQuietly = 3, battery = 5, monitorArchive = 6 };
        const bool prints = type == textDump || type == battery || type == monitorArchive;
        if (prints && (!print || (!sections && type != battery))) throw RIR_STS_BAD_PARAMETER;
        switch (type) {
            case textDump:
                return MSC_DumpMassiveTextData(c, *sections, print, printContext);
            case reconfigure:
                if (!c.writable()) throw RIR_STS_NOT_READ_WRITE;
                return CT_ReConfig(c, 2);
            case reconfigureQuietly:
                return CT_ReConfig(c, 1);
            case battery:
                return MSC_ShowBattery(c, print, printContext);
            case monitorArchive:
                if (!printContext) throw RIR_STS_BAD_PARAMETER;
                return MSC_DumpMonitorArchive(c, *sections, print, printContext);
            default:
                throw RIR_STS_INVALID_OPERATION;
        }
    });
}

RIR_STATUS RirDiagnosticEx(void* handle, std::uint32_t index, std::uint32_t type, std::uint32_t* sections, RirPrintCallback print,
                           void* printContext) {
    return entry<Gate::Read>("RirDiagnosticEx", handle, [&](FSAAPI_CONTEXT&) {
        return onIndex(handle, index, [&](void* found) { return RirDiagnostic(found, type, sections, print, printContext); });
    });
}

RIR_STATUS RirGetSmartHistoryBufferStatus(void* handle, std::uint32_t* module, std::uint32_t* cursor, std::uint32_t* subOperation,
                                          std::uint32_t* dataSize, std::uint32_t* frequency) {
    return entry<Gate::Read>("RirGetSmartHistoryBufferStatus", handle, [&](FSAAPI_CONTEXT& c) {
        if (!module || !cursor || !subOperation || !dataSize || !frequency) throw RIR_STS_BAD_PARAMETER;
        const HistoryWords answer = sendHistory(c, {historyStatus, *subOperation, *dataSize, *cursor, *module, *frequency});
        historyMustBeDone(answer.operation, "CT_GetSmartLogStatus");
        *module = answer.module;
        *cursor = answer.cursor;
        *subOperation = answer.subOperation;
        *dataSize = answer.length;
        *frequency = answer.frequency;
    });
}

RIR_STATUS RirGetSmartHistoryModuleCount(void* handle, std::uint32_t recordType, std::uint32_t* count) {
    return entry<Gate::Read>("RirGetSmartHistoryModuleCount", handle, [&](FSAAPI_CONTEXT& c) {
        if (!count) throw RIR_STS_BAD_PARAMETER;
        const HistoryWords answer = sendHistory(c, {historyModules, subOperation(recordType, moduleCount)});
        historyMustBeDone(answer.operation, "CT_GetSmartLogModuleCount");
        *count = answer.module;
    });
}

RIR_STATUS RirGetSmartHistoryDescriptor(void* handle, std::uint32_t recordType, std::uint32_t size, void* buffer) {
    return entry<Gate::Read>("RirGetSmartHistoryDescriptor", handle, [&](FSAAPI_CONTEXT& c) {
        const std::span<std::uint8_t> data = bufferOf(buffer, size);
        const std::uint32_t received =
            readHistory(c, {historyModules, subOperation(recordType, descriptor)}, data,
                        [](std::uint32_t result) { historyMustBeDone(result, "CT_GetSmartHistoryLogDescriptor"); });
        if (received < size) throw RIR_STS_GENERAL_FAILURE;
    });
}

RIR_STATUS RirGetSmartHistoryDictionary(void* handle, std::uint32_t recordType, std::uint32_t module, std::uint32_t length, void* buffer) {
    return entry<Gate::Read>("RirGetSmartHistoryDictionary", handle, [&](FSAAPI_CONTEXT& c) {
        const std::span<std::uint8_t> data = bufferOf(buffer, length);
        readHistory(c, {historyModules, subOperation(recordType, dictionary), 0, 0, module}, data, [&](std::uint32_t result) {
            if (result == CT_RES_OK) return;
            RirDebugPrintf("Could not get the dictionary for module ID: %d, recordType: %d, ct_status: %d", module, recordType, result);
            throw RIR_STS_GENERAL_FAILURE;
        });
    });
}

RIR_STATUS RirGetSmartHistoryBufferData(void* handle, std::uint32_t size, std::uint32_t* length, void* buffer) {
    return entry<Gate::Read>("RirGetSmartHistoryBufferData", handle, [&](FSAAPI_CONTEXT& c) {
        if (!length) throw RIR_STS_BAD_PARAMETER;
        const std::span<std::uint8_t> data = bufferOf(buffer, size);
        const HistoryWords status = sendHistory(c, {historyStatus});
        historyMustBeDone(status.operation, "RirGetSmartHistoryBufferData(): CT_GetSmartLogStatus");
        *length = readHistory(c, {historyData}, data.first(std::min(status.length, size)), [](std::uint32_t result) {
            if (result != CT_RES_LOG_ENTRY_READ) RirDebugPrintf("Could not get GET_LOG_DATA: status: %d", result);
            must(judge(result, {{CT_RES_LOG_ENTRY_READ, RIR_STS_SUCCESS}, {CT_RES_NO_LOG_ENTRY, RIR_STS_LOG_ENTRY_NOT_FOUND}},
                       RIR_STS_GET_LOG_ENTRY_FAILED));
        });
    });
}

RIR_STATUS RirOnlineControllerDiagnostic(void* handle) {
    return entry<Gate::Write>("RirOnlineControllerDiagnostic", handle, [](FSAAPI_CONTEXT& c) {
        if (!c.feature(FEAT_ONLINE_DIAGNOSTIC)) throw RIR_STS_NOT_SUPPORTED;
        _FIB fib(FIB_ONLINE_DIAGNOSTIC, 4);
        RirInternalSendReceiveFib(c, fib);
        RirDebugPrintf("RirOnlineControllerDiagnostic: got %d\n", fib.payload[0]);
        if (fib.payload[0] != 0) throw RIR_STS_GENERAL_FAILURE;
    });
}

// ---- Error tunables ----

RIR_STATUS RirGetErrorTunableParamList(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list) {
    return entry<Gate::Read>("RirGetErrorTunableParamList", handle, [&](FSAAPI_CONTEXT& c) { SendErrorTunableFib(c, list, getTunables); });
}

RIR_STATUS RirGetErrorTunableProfileID(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list) {
    return entry<Gate::Read>("RirGetErrorTunableProfileID", handle,
                             [&](FSAAPI_CONTEXT& c) { SendErrorTunableFib(c, list, getTunableProfile); });
}

RIR_STATUS RirSetErrorTunableProfile(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list) {
    return entry<Gate::Write>("RirSetErrorTunableProfile", handle, [&](FSAAPI_CONTEXT& c) { SendErrorTunableFib(c, list, setTunables); });
}

// Single parameters can be set in the user's own profile only.
RIR_STATUS RirSetErrorTunableParams(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list) {
    return entry<Gate::Write>("RirSetErrorTunableParams", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint8_t userProfile = 4;
        if (list && list->profile == 0) list->profile = userProfile;
        SendErrorTunableFib(c, list, setTunables);
    });
}
