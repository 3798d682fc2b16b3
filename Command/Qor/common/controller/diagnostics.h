// What a controller logs comes in pieces; reading them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Fetches `total` bytes in pieces of at most `most`: `fetch(offset, length)` gives the number of bytes that came, and 0 ends it.
// Returns how many came in all.
template <class Fetch>
std::uint32_t readPieces(std::uint32_t total, std::uint32_t most, Fetch&& fetch) {
    std::uint32_t offset = 0;
    while (offset < total) {
        const std::uint32_t wanted = std::min(total - offset, most), got = fetch(offset, wanted);
        if (got == 0) break;
        offset += std::min(got, wanted);
    }
    return offset;
}

inline constexpr std::uint32_t logPiece = 432; // the most that the controller hands out at once

// The two logs that are read by position.
struct PositionLog {
    Ct sizeCommand, entryCommand;
};
inline constexpr PositionLog nvramLog{CT_GET_LOG_SIZE, CT_GET_NVLOG_ENTRY}, historyLog{CT_GET_HIST_LOG_SIZE, CT_GET_HIST_LOG_ENTRY};

// Log entries throw RIR_STS_LOG_ENTRY_NOT_FOUND where there is none.
std::uint32_t CT_NewGetLogSize(FSAAPI_CONTEXT& c, const PositionLog& log);
std::string CT_NewGetNvLogEntry(FSAAPI_CONTEXT& c, const PositionLog& log, std::uint32_t position, std::uint32_t length);
// Asks for a form of the history log and returns the one in force.
std::uint32_t CT_SetGetNvLogObfuscationMethod(FSAAPI_CONTEXT& c, std::uint32_t method);

LogRing CT_GetLogSize(FSAAPI_CONTEXT& c);
std::string CT_GetNvLogEntry(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t entry);
std::string CT_GetLegacyNvLogEntry(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t entry);
