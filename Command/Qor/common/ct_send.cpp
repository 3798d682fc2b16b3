// Container requests and answers as they travel, and the fetching of answers that are larger than one FIB.
#include "Command/Qor/common/ct_send.h"

#include <algorithm>

#include "Command/Qor/common/fa_context.h"
#include "Command/Qor/common/fa_entry.h"
#include "Command/Qor/common/fa_wire.h"

namespace {

// Sends container commands to the controller in a FIB, checks that the answer belongs to the
// command, and returns its result words while the data goes into the caller's output span. An
// answer too large for one FIB becomes a transfer: fetch asks for piece after piece, using copies
// of the first request, until the announced total has arrived. CT_SendReceiveFIB and ctFetch both
// end in fetch, whereas CT_SendReceiveHistBufferFIB makes a single exchange. A bad exchange is
// thrown; the command's own result is left for the caller to judge.
constexpr std::uint16_t containerCommand = 500;
constexpr std::size_t dataAt = sizeof(_CONTAINERREPONSE); // in the payload
constexpr std::size_t mostInput = largeFibSize - fibHeaderSize - dataAt;
constexpr std::uint32_t noTransfer = 0xFFFFFFFF;
constexpr std::uint32_t largeAnswers = 0x80000000; // in the capacity word: answers in pieces are understood

constexpr std::uint32_t refused = 226, good = 218, transferEnded = 198, firstPieceHere = 200, piecesFollow = 201;

constexpr RIR_STATUS badPacket = rirStatus(37), otherCommand = rirStatus(38), firmwareBusy = rirStatus(689);

// Throws when the answer in `fib` does not belong to the command.
void checkAnswer(const _FIB& fib, std::uint32_t command, RIR_STATUS at10013 = badPacket) {
    // Only status 10013 can get a status of its own: CT_SendReceiveFIB turns it into 689, the
    // other callers into 37.
    if (const std::uint32_t status = fib.word(0); status != 0) throw status == 10013 ? at10013 : badPacket;
    if (fib.word(1) != command) throw otherCommand;
}

// `size` includes the header, so it must be at least fibHeaderSize.
std::span<const std::uint8_t> sentPayload(const _FIB& fib, std::uint32_t size) {
    return std::span(fib.payload).first(size - fibHeaderSize);
}

// Needs at least dataAt bytes of payload. Data beyond the output is dropped without an error, and
// output beyond the data keeps its old contents.
CtReply completeReply(std::span<const std::uint8_t> payload, std::uint32_t result, std::span<std::uint8_t> output) {
    const auto answer = take<_CONTAINERREPONSE>(payload);
    const auto data = payload.subspan(dataAt);
    std::copy_n(data.begin(), std::min(data.size(), output.size()), output.begin());
    return {result, answer.word3, answer.word4, answer.word5};
}

// `request` is the FIB as it was sent first: the requests for further pieces differ from it in a few words only.
CtReply fetch(FSAAPI_CONTEXT& c, const _FIB& request, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output) {
    const auto first = take<_CONTAINERREPONSE>(payload);
    const bool isTransfer = first.word5 != noTransfer;
    // An ended transfer needs no more requests: the result becomes 218, or 226 with the output
    // untouched.
    if (isTransfer && first.result == transferEnded) {
        return first.word4 == refused ? CtReply{refused, 0, refused, 0} : completeReply(payload, good, output);
    }
    if (!isTransfer || (first.result != firstPieceHere && first.result != piecesFollow))
        return completeReply(payload, first.result, output);

    const std::uint32_t fibBytes = c.info.fibSize;
    const auto further = [&](std::uint32_t command, std::uint32_t index) {
        // A fresh copy each time, because the exchange overwrites the FIB with the answer.
        _FIB fib = request;
        fib.size = std::uint16_t(c.info.payloadSize);
        fib.word(0, VM_ContainerConfig);
        fib.word(1, command);
        fib.word(5, first.word5);
        fib.word(6, index);
        if (first.result == firstPieceHere) fib.word(7, std::uint32_t(output.size()) | largeAnswers);
        RirInternalSendReceiveFib(c, fib, fibBytes);
        checkAnswer(fib, command);
        return fib;
    };

    const std::uint32_t final = first.word4, total = first.word3;
    const bool fits = total <= output.size();
    const bool inlineStart = first.result == firstPieceHere && final != refused;
    std::uint32_t index = 0;
    if (final != refused && fits) {
        std::size_t piece = c.info.largestInput;
        if (inlineStart) {
            const auto data = payload.subspan(dataAt);
            if (data.empty()) throw badPacket;
            // At least 1, or the loop below would never advance; at most what came, or the copy
            // would read past it.
            piece = std::min<std::size_t>(std::max(first.word6, 1u), data.size());
            std::copy_n(data.begin(), std::min<std::size_t>(total, piece), output.begin());
            index = 1;
        }
        // A total of 1000 in pieces of 400 takes indices 0, 1 and 2 for 400, 400 and 200 bytes.
        // After an inline start piece 0 is already copied.
        for (; index * piece < total; ++index) {
            const _FIB fib = further(CT_CONTINUE_DATA, index);
            const auto data = sentPayload(fib, fibBytes).subspan(dataAt);
            const std::size_t wanted = std::min(total - index * piece, piece);
            if (wanted > data.size()) throw badPacket;
            std::copy_n(data.begin(), wanted, output.begin() + index * piece);
        }
    }
    if (!inlineStart) {
        // `index` is now the number of pieces fetched, 0 for a refused or too large answer. If the
        // output was large enough, any result but 198 replaces the announced one.
        const _FIB fib = further(CT_STOP_DATA, index);
        if (fits && fib.word(2) != transferEnded) return completeReply(sentPayload(fib, fibBytes), fib.word(2), output);
    }
    // A list that lost its end would pass for a shorter one.
    if (!fits && final != refused) throw badPacket;
    return {final, total, final, first.word5};
}

} // namespace

CtReply CT_SendReceiveFIB(FSAAPI_CONTEXT& c, std::uint32_t command, Params params, std::span<const std::uint8_t> input,
                          std::span<std::uint8_t> output, VmCommand vmCommand) {
    const RirApiEntryExit trace("CT_SendReceiveFIB");
    if (input.size() > mostInput) throw badPacket;

    const bool fitsOrdinary = input.size() <= c.info.largestInput;
    const std::uint32_t fibBytes = fitsOrdinary ? c.info.fibSize : largeFibSize;
    // Large input is rounded up to 8 bytes: 1001 bytes give 1008 + 48 = 1056.
    _FIB request(containerCommand, std::uint16_t(fitsOrdinary ? c.info.payloadSize : (input.size() + 7) / 8 * 8 + 48));
    const std::uint32_t capacity = std::uint32_t(output.size()) | (c.feature(0x2000) ? largeAnswers : 0);
    put(request.payload, 0, std::array{std::uint32_t{vmCommand}, command, params.p0, params.p1, params.p2, noTransfer, 0u, capacity});
    std::copy(input.begin(), input.end(), request.payload.begin() + dataAt);

    // The first request stays unchanged, since fetch builds its further requests from it.
    _FIB answer = request;
    RirInternalSendReceiveFib(c, answer, fibBytes);
    checkAnswer(answer, command, firmwareBusy);
    return fetch(c, request, sentPayload(answer, fibBytes), output);
}

// For an answer that is already at hand. Word 7 is set here because fetch replaces it only when
// the first piece came inline.
CtReply ctFetch(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output) {
    _FIB request(containerCommand);
    request.word(7, std::uint32_t(output.size()) | (c.feature(0x2000) ? largeAnswers : 0));
    return fetch(c, request, payload, output);
}

void CT_SendReceiveHistBufferFIB(FSAAPI_CONTEXT& c, std::uint32_t command, std::array<std::uint32_t, 6>& words,
                                 std::span<std::uint8_t> output, VmCommand vmCommand) {
    const RirApiEntryExit trace("CT_SendReceiveHistBufferFIB");
    _FIB fib(containerCommand, fibSize - fibHeaderSize);
    fib.word(0, vmCommand);
    fib.word(1, command);
    put(fib.payload, 8, words);
    RirInternalSendReceiveFib(c, fib, fibSize);
    checkAnswer(fib, command);
    // The six words return in the place where they were sent; a failed check leaves the caller's
    // words as they were.
    words = take<std::array<std::uint32_t, 6>>(fib.payload, 8);
    const auto data = sentPayload(fib, fibSize).subspan(dataAt);
    std::copy_n(data.begin(), std::min(data.size(), output.size()), output.begin());
}

// Pairs of firmware type and API type: firmware type 1, a volume, becomes 3, and 2, a mirror,
// becomes 1.
std::uint32_t CT_GetRirCtrType(std::uint32_t firmwareType) {
    static constexpr Outcome types[] = {{0, 0}, {1, 3}, {2, 1}, {3, 2}, {4, 4}, {8, 21}, {15, 34}, {17, 40}, {18, 45}};
    return judge(firmwareType, types, 22);
}
