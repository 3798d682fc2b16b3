// What a controller logs comes in pieces; reading them, and the texts that are made of them and of the configuration.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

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

// The log of older firmware: a ring of `lines` entries, the oldest of which is `start`.
struct LogRing {
    std::uint32_t lines = 100;
    std::uint32_t start = 0;
};
LogRing CT_GetLogSize(FSAAPI_CONTEXT& c);
std::string CT_GetNvLogEntry(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t entry);
std::string CT_GetLegacyNvLogEntry(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t entry);

// ---- Text dumps (controller/dump.cpp) ----

enum DumpSection : std::uint32_t { dumpPartitions = 0x1, dumpContainers = 0x2, dumpLastRun = 0x4, dumpHistory = 0x8, dumpBattery = 0x10 };
void MSC_DumpMassiveTextData(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback print, void* printContext);
void MSC_ShowBattery(FSAAPI_CONTEXT& c, RirPrintCallback print, void* printContext);
// The print context begins with a 32-bit word that receives the length of each piece before it is printed.
void MSC_DumpMonitorArchive(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback print, void* printContext);

// A size in 512-byte blocks in the largest unit that fits, right-aligned.
std::string SizeString(std::uint64_t blocks, int width = 4);
