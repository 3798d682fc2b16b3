// Sends FIBs and writes a line for each into the FIB trace, if that file exists.
#include "Command/Qor/common/link/fib.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <string>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/send.h"

namespace {
// Carries FIBs to the controller through faos_SendReceiveFIB, which puts the answer where the
// request was. RirInternalSendReceiveFib is the common way: sendWithRetry and the exported
// RirSendReceiveFib go through it, so a RirApiFibDebugger that lives as long as the call counts
// and traces their FIBs. RirInternalSendReceiveFibWithLargeTransfer sends its pieces directly,
// outside the trace. The switch and the counter of the trace are shared by the whole process;
// SetFibDebug turns the one and reports the other.
constexpr const char* traceFile = "/var/log/fsafibs.txt";
std::atomic<bool> traceOn = true;
std::atomic<unsigned> traced = 0; // since the trace was last turned on

// Prints the value as signed, so 0xFFFFFFFF with the name NA reads "NA(-1)".
std::string named(const std::string& name, std::uint32_t value) {
    return name + "(" + std::to_string(static_cast<std::int32_t>(value)) + ")";
}

std::string subcommand(const _FIB& fib) {
    const auto text = [&](const char* (*name)(int), std::size_t word) {
        return named(name(static_cast<int>(fib.word(word))), fib.word(word));
    };
    if (fib.command == FIB_CLUSTER) return text(RIR_API_XLATE_CL_SUBCMD, 0);
    if (fib.command == FIB_AIF_REQUEST) return text(RIR_API_XLATE_AIF_SUBCMD, 0);
    if (fib.command != FIB_CONTAINER) return named("NA", 0xFFFFFFFF);
    // Word 0 decides where a container FIB keeps its subcommand: in word 1, in word 4, or in word
    // 0 itself.
    switch (fib.word(0)) {
        case VM_ContainerConfig:
            return text(RIR_API_XLATE_CT_SUBCMD, 1);
        case VM_Ioctl:
            return text(RIR_API_XLATE_IOCTL_SUBCMD, 4);
        case VM_EnclosureMgt: {
            // The upper half is the command and the lower half its subcommand: 0x00020005 is
            // looked up as 2 and 5, and the whole word is printed as 131077.
            const std::uint32_t word = fib.word(1);
            return named(std::string(RIR_API_XLATE_EM_CMD(word >> 16)) + "/" + RIR_API_XLATE_EM_SUBCMD(word & 0xFFFF), word);
        }
        default:
            return text(RIR_API_XLATE_CTVM_SUBCMD, 0);
    }
}

std::string outcome(std::uint16_t command, const _FIB& reply) {
    const auto word = static_cast<int>(reply.word(0));
    switch (command) {
        case FIB_CLUSTER:
            return named(RIR_API_XLATE_CL_RESULTS(word), reply.word(0));
        case FIB_AIF_REQUEST: {
            const auto result = static_cast<int>(reply.word(1));
            return named(RIR_API_XLATE_AIF_RESULTS(result), reply.word(1)) + " " + named(RIR_API_XLATE_CT_RESULTS(word), reply.word(0));
        }
        case FIB_CONTAINER:
            return named(RIR_API_XLATE_CT_RESULTS(word), reply.word(0));
        default:
            return named("NA", 0xFFFFFFFF);
    }
}

// The first half of the line is written before the FIB goes out, the second when the answer is there.
class RirApiFibDebugger {
public:
    // The command is copied because the answer overwrites the FIB. Whether to write is settled
    // once, so that both halves of a line appear or neither, even if SetFibDebug runs in between.
    explicit RirApiFibDebugger(const _FIB& fib) : fib_(fib), command_(fib.command), on_(traceOn && traceExists(traceFile)) {
        // Counts while the trace is on, even if the trace file does not exist.
        traced += traceOn;
        if (on_) append(timeOfDay() + " " + named(RIR_API_XLATE_FIB_CMD(command_), command_) + " - " + subcommand(fib) + ",");
    }
    // Runs when the send throws too, so a line that was begun still gets its end.
    ~RirApiFibDebugger() {
        if (on_) append(" " + outcome(answered ? command_ : 0, fib_) + " " + timeOfDay() + "\n");
    }

    bool answered = false; // else the FIB still holds the request

private:
    static void append(const std::string& text) { appendToTrace(traceFile, text); }

    const _FIB& fib_;
    const std::uint16_t command_;
    const bool on_;
};

// Table for a CRC-32 that takes the lowest bit first, worked out at compile time. Entry 0x80, for
// example, is shifted down to 1 in seven steps, and the eighth turns it into 0xEDB88320.
constexpr auto crcTable = [] {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t byte = 0; byte < table.size(); ++byte) {
        table[byte] = byte;
        for (int bit = 0; bit < 8; ++bit) table[byte] = table[byte] >> 1 ^ (table[byte] & 1 ? 0xEDB88320 : 0);
    }
    return table;
}();

#pragma pack(push, 4)
struct Chunk {
    std::uint32_t operation; // reply: 5 refused, 6 the transfer is complete
    std::uint16_t kind;      // 1 first, 2 further; the first reply has the transfer's id in this and the next field
    std::uint16_t index;
    std::uint32_t total;
    std::uint32_t transfer;
    std::uint32_t crc;

    static constexpr std::uint32_t refused = 5, complete = 6;
};
#pragma pack(pop)
constexpr std::uint32_t chunkData = 1996;
static_assert(sizeof(Chunk) + chunkData == largeFibSize - fibHeaderSize);
} // namespace

// Only a change from off to on resets the counter, so the separator then shows 0. Turning the
// trace off, or on again while it is on, reports the FIBs counted so far. A null label is written
// as an empty one.
void SetFibDebug(bool on, const char* label) {
    if (!traceOn.exchange(on) && on) traced = 0;
    if (!traceExists(traceFile)) return;
    const std::string line = std::string(56, '-') + "\n";
    appendToTrace(traceFile, line + (label ? label : "") + ", # Fibs = " + std::to_string(traced) + "\n" + line);
}

void RirInternalSendReceiveFib(FSAAPI_CONTEXT& c, _FIB& fib, std::uint32_t size) {
    RirApiFibDebugger trace(fib);
    must(faos_SendReceiveFIB(c.channel, fib, size));
    trace.answered = true;
}

// The second attempt starts from the untouched request, because the first may have left something
// else in the FIB. If it fails too, its exception reaches the caller.
_FIB sendWithRetry(FSAAPI_CONTEXT& c, const _FIB& request) {
    _FIB fib = request;
    if (attempt([&] { RirInternalSendReceiveFib(c, fib); }) == RIR_STS_SUCCESS) return fib;
    fib = request;
    RirInternalSendReceiveFib(c, fib);
    return fib;
}

// Nothing is inverted before or after the loop, unlike in the usual CRC-32. A result can therefore
// be passed as `start` to go on with the next bytes, and no bytes at all give `start` back.
std::uint32_t RirInternalComputeCrc32(std::span<const std::uint8_t> bytes, std::uint32_t start) {
    for (const std::uint8_t byte : bytes) start = crcTable[(start ^ byte) & 0xFF] ^ start >> 8;
    return start;
}

// Sends one piece per round and waits for its answer before the next: 5000 bytes go out as 1996,
// 1996 and 1008. Empty data is refused beforehand, since the loop sends before it looks whether
// anything is left.
std::uint32_t RirInternalSendReceiveFibWithLargeTransfer(FSAAPI_CONTEXT& c, std::uint32_t command, std::span<const std::uint8_t> data,
                                                         std::span<std::uint8_t> reply) {
    if (!c.feature(FEAT_LARGE_TRANSFERS)) throw RIR_STS_NOT_SUPPORTED;
    if (data.empty()) throw RIR_STS_BAD_PARAMETER;

    const auto total = static_cast<std::uint32_t>(data.size());
    std::uint32_t transfer = 0;
    for (std::uint16_t index = 0;; ++index) {
        const auto piece = data.first(std::min<std::size_t>(chunkData, data.size()));
        data = data.subspan(piece.size());
        _FIB fib(FIB_LARGE_TRANSFER, largeFibSize - fibHeaderSize);
        const std::span<std::uint8_t> payload(fib.payload);
        // The CRC covers this piece alone, while the total is that of the whole transfer. The
        // transfer's id is still 0 in the first piece, because the controller gives it in the
        // answer to that one.
        put(payload, 0, Chunk{command, std::uint16_t(index == 0 ? 1 : 2), index, total, transfer, RirInternalComputeCrc32(piece)});
        std::ranges::copy(piece, payload.begin() + sizeof(Chunk));
        must(faos_SendReceiveFIB(c.channel, fib, largeFibSize));

        const std::uint32_t answer = fib.word(0);
        // An answer that the transfer is complete while data remains counts as a failure, like a
        // refusal.
        if (answer == Chunk::refused || (answer == Chunk::complete && !data.empty())) throw RIR_STS_BAD_PARAMETER;
        if (index == 0) transfer = fib.word(1);
        if (data.empty()) {
            const std::size_t length = std::min(reply.size(), piece.size());
            std::copy_n(payload.begin() + sizeof(Chunk), length, reply.begin());
            return static_cast<std::uint32_t>(length);
        }
    }
}

// Works on a copy of the caller's 512 bytes and copies back only after a successful send, so a
// failure leaves the caller's buffer as it was. The handle must be writable or opened in the
// low-level read-only mode.
extern "C" RIR_STATUS RirSendReceiveFib(void* handle, void* fib512) {
    return entry<Gate::None>("RirSendReceiveFib", handle, [&](FSAAPI_CONTEXT& c) {
        if (!c.writable() && c.mode != RIR_ACC_LL_READ_ONLY) throw RIR_STS_NOT_LOW_LEVEL;
        checkPause(c);
        if (!fib512) throw RIR_STS_BAD_PARAMETER;
        const CMutexObject lock(c);
        _FIB fib;
        std::memcpy(static_cast<void*>(&fib), fib512, fibSize);
        RirInternalSendReceiveFib(c, fib);
        std::memcpy(fib512, &fib, fibSize);
    });
}
