// Reads the logs of a controller, which older and newer firmware keep in different ways, and prints them.
#include "Command/Qor/common/controller/logtexts.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Command/Qor/common/controller/pieces.h"
#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/physical/checks.h"

namespace {

// ---- Reading ----

struct LogEntry {
    std::vector<std::uint8_t> data;
    CtReply reply;
};

LogEntry readEntry(FSAAPI_CONTEXT& c, Ct command, Params params, std::size_t size) {
    LogEntry entry{std::vector<std::uint8_t>(size), {}};
    entry.reply = CT_SendReceiveFIB(c, command, params, {}, entry.data);
    must(judge(entry.reply.result, {{CT_RES_LOG_ENTRY_READ, RIR_STS_SUCCESS}, {CT_RES_NO_LOG_ENTRY, RIR_STS_LOG_ENTRY_NOT_FOUND}},
               RIR_STS_GET_LOG_ENTRY_FAILED));
    return entry;
}

std::string readLine(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t number, std::size_t size) {
    const std::vector<std::uint8_t> data = readEntry(c, CT_GET_NVLOG_ENTRY, {run, number}, size).data;
    return {data.begin(), std::ranges::find(data, 0)};
}

// The two logs that are read by position.
struct PositionLog {
    Ct sizeCommand, entryCommand;
};
constexpr PositionLog nvramLog{CT_GET_LOG_SIZE, CT_GET_NVLOG_ENTRY}, historyLog{CT_GET_HIST_LOG_SIZE, CT_GET_HIST_LOG_ENTRY};

// The size stands in one of three words. One that is too large does no harm, as the log itself says where it ends.
std::uint32_t CT_NewGetLogSize(FSAAPI_CONTEXT& c, const PositionLog& log) {
    const CtReply reply = CT_SendReceiveFIB(c, log.sizeCommand);
    return std::max({reply.result, reply.w3, reply.w4});
}

std::string CT_NewGetNvLogEntry(FSAAPI_CONTEXT& c, const PositionLog& log, std::uint32_t position, std::uint32_t length) {
    constexpr std::uint32_t byPosition = 151;
    const LogEntry entry = readEntry(c, log.entryCommand, {byPosition, position, length}, length);
    return {entry.data.begin(), entry.data.begin() + std::min(entry.reply.w4, length)};
}

std::uint32_t CT_SetGetNvLogObfuscationMethod(FSAAPI_CONTEXT& c, std::uint32_t method) {
    constexpr std::uint32_t setForm = 398;
    return CT_SendReceiveFIB(c, CT_GET_HIST_LOG_ENTRY, {setForm, method}).w3;
}

LogRing CT_GetLogSize(FSAAPI_CONTEXT& c) {
    LogRing& ring = c.logRing;
    const CtReply reply = CT_SendReceiveFIB(c, CT_GET_LOG_SIZE, {ring.lines, ring.start});
    constexpr std::uint32_t most = 65536;
    return ring = {std::min(reply.result, most), std::min(reply.w3, most)};
}

std::string CT_GetNvLogEntry(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t entry) { return readLine(c, run, entry, 101); }
std::string CT_GetLegacyNvLogEntry(FSAAPI_CONTEXT& c, std::uint32_t run, std::uint32_t entry) { return readLine(c, run, entry, 61); }

// ---- Printing ----

constexpr const char* historyTitle = " ***      HISTORY BUFFER FROM CONTROLLER     ***\n";

// Numbers the lines of a text that comes in pieces.
class NumberedLines {
public:
    NumberedLines(const Printer& print, std::uint32_t total) : print_(print), total_(total) {}

    void add(std::uint32_t offset, std::string piece) {
        if (offset + piece.size() > total_) endIsWhole_ = false; // the last line may be rubbish
        std::ranges::replace(piece, '\r', ' ');
        for (std::string_view rest = piece; !rest.empty();) {
            const std::size_t end = rest.find('\n');
            const bool isWhole = end != rest.npos;
            const std::string line(rest.substr(0, end));
            rest.remove_prefix(isWhole ? end + 1 : rest.size());
            if (atStart_ && (endIsWhole_ || isWhole)) {
                print_("[%02d]: ", number_++);
                atStart_ = false;
            }
            if (isWhole) {
                print_("%s\n", line.c_str());
                atStart_ = true;
            } else if (endIsWhole_) {
                print_("%s", line.c_str());
            }
        }
    }

private:
    const Printer& print_;
    const std::uint32_t total_;
    int number_ = 1;
    bool atStart_ = true, endIsWhole_ = true;
};

// What a log cannot deliver is missing from the text, and no failure of the dump.
template <class Body>
void untilFailure(Body&& body) {
    if (const RIR_STATUS status = attempt(body); status != RIR_STS_SUCCESS) RirDebugPrintf("New - got bad status: %d\n", status);
}

void dumpLog(FSAAPI_CONTEXT& c, const Printer& print) {
    untilFailure([&] {
        const std::uint32_t total = CT_NewGetLogSize(c, nvramLog);
        if (total == 0) return;
        print("\n\n");
        print("%s", historyTitle);
        NumberedLines lines(print, total);
        readPieces(total, logPiece, [&](std::uint32_t offset, std::uint32_t) {
            std::string piece = CT_NewGetNvLogEntry(c, nvramLog, offset, logPiece);
            const auto length = std::uint32_t(piece.size());
            lines.add(offset, std::move(piece));
            return length;
        });
        print("\n");
    });
}

// Entries of older firmware: a line may go on in the next entry.
class EntryLines {
public:
    explicit EntryLines(const Printer& print) : print_(print) {}

    void add(std::uint32_t number, const std::string& text) {
        if (std::exchange(atStart_, text.ends_with('\n'))) print_("[%02d]: ", last_ = number);
        if (!text.empty()) print_("%s", text.c_str());
    }
    std::uint32_t lastNumber() const { return last_; }

private:
    const Printer& print_;
    std::uint32_t last_ = 0;
    bool atStart_ = true;
};

void dumpLegacyLog(FSAAPI_CONTEXT& c, const Printer& print, std::uint32_t run, const char* title) {
    constexpr std::uint32_t entries = 100;
    print("%s", title);
    EntryLines lines(print);
    for (std::uint32_t i = 0; i < entries; ++i) lines.add(i, CT_GetLegacyNvLogEntry(c, run, i));
    print("\n");
}

void dumpLogRing(FSAAPI_CONTEXT& c, const Printer& print, const LogRing& ring) {
    print("\n\n");
    print("%s", historyTitle);
    print(" ***      Note: Times present elapsed or     ***\n");
    print(" ***            Greenwich Mean Time once     ***\n");
    print(" ***            host time update is sent     ***\n\n");
    EntryLines lines(print);
    std::uint32_t number = 0;
    for (std::uint32_t i = ring.start; i < ring.lines; ++i) lines.add(number++, CT_GetNvLogEntry(c, 0, i));
    number = lines.lastNumber();
    for (std::uint32_t i = 0; i < ring.start; ++i) lines.add(number++, CT_GetNvLogEntry(c, 0, i));
    print("\n");
}

void dumpOlderLog(FSAAPI_CONTEXT& c, const Printer& print, std::uint32_t sections) {
    LogRing ring{};
    const RIR_STATUS status = attempt([&] { ring = CT_GetLogSize(c); });
    if (status == RIR_STS_BAD_PACKET && PCK_IsBrantServerLegacy(c)) {
        if (sections & dumpLastRun) dumpLegacyLog(c, print, 1, "\n\n *** HISTORY BUFFER FROM LAST RUN ***\n\n");
        if (sections & dumpHistory) dumpLegacyLog(c, print, 0, "\n\n *** HISTORY BUFFER FROM CURRENT CONTROLLER RUN ***\n\n");
        return;
    }
    must(status);
    if (sections & dumpHistory) dumpLogRing(c, print, ring);
}

} // namespace

void dumpLogs(FSAAPI_CONTEXT& c, const Printer& print, std::uint32_t sections) {
    if (c.option(OPT_SUPPLEMENT)) {
        if (sections & dumpHistory) dumpLog(c, print);
    } else if (sections & (dumpLastRun | dumpHistory)) {
        dumpOlderLog(c, print, sections);
    }
}

void MSC_DumpMonitorArchive(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback callback, void* printContext) {
    if (!(sections & dumpHistory)) return;
    const Printer print(callback, printContext, true);
    untilFailure([&] {
        constexpr std::uint32_t wantedForm = 1, plainText = 0xFFFFFFFF;
        const std::uint32_t total = CT_NewGetLogSize(c, historyLog);
        if (total == 0) return;
        const bool isText = CT_SetGetNvLogObfuscationMethod(c, wantedForm) == plainText;
        if (isText) {
            print("\n\n");
            print("%s", historyTitle);
        }
        NumberedLines lines(print, total);
        readPieces(total, logPiece, [&](std::uint32_t offset, std::uint32_t length) {
            const std::string piece = CT_NewGetNvLogEntry(c, historyLog, offset, length);
            if (isText) {
                lines.add(offset, piece);
                print("\n");
            } else if (!piece.empty()) {
                print.give(piece.data(), piece.size());
            }
            return std::uint32_t(piece.size());
        });
    });
}
