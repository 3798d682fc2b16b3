// Container requests and answers as they travel, and the fetching of answers that are larger than one FIB.
#include "Command/Qor/common/link/send.h"

#include <algorithm>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/wire.h"

namespace {

// Sends container commands and gathers their answers. CT_SendReceiveFIB builds the request, sends
// a copy of it and checks the reply; fetch then either takes the answer from that one FIB or hands
// over to PiecewiseAnswer, which asks for the rest piece by piece. The request is kept unchanged
// until the end, because the later requests are made from it. ctFetch enters at the second step
// with a reply that was received elsewhere, and CT_SendReceiveHistBufferFIB is a plain exchange
// without pieces.
constexpr std::size_t dataAt = sizeof(_CONTAINERREPONSE); // in the payload
constexpr std::size_t mostInput = largeFibSize - fibHeaderSize - dataAt;
constexpr std::uint32_t noTransfer = 0xFFFFFFFF;
constexpr std::uint32_t largeAnswers = 0x80000000; // in the capacity word: answers in pieces are understood

// Throws when the answer in `fib` does not belong to the command.
void checkAnswer(const _FIB& fib, std::uint32_t command, RIR_STATUS withoutEntry = RIR_STS_BAD_PACKET) {
    // The status comes first: only a request that the firmware took has a command to compare in
    // word 1. The caller chooses what a missing log entry is reported as.
    if (const std::uint32_t status = fib.word(0); status != ST_OK) throw status == ST_NO_LOG_ENTRY ? withoutEntry : RIR_STS_BAD_PACKET;
    if (fib.word(1) != command) throw RIR_STS_WRONG_RESPONSE;
}

// Cuts the payload down to what travelled. `size` includes the header, and the FIB object may have
// room for more.
std::span<const std::uint8_t> sentPayload(const _FIB& fib, std::uint32_t size) {
    return std::span(fib.payload).first(size - fibHeaderSize);
}

// Copies as much as both sides have room for and leaves the rest of `output` alone. The result
// comes from the caller, since it may differ from the one in the payload.
CtReply completeReply(std::span<const std::uint8_t> payload, std::uint32_t result, std::span<std::uint8_t> output) {
    const auto answer = take<_CONTAINERREPONSE>(payload);
    const auto data = payload.subspan(dataAt);
    std::copy_n(data.begin(), std::min(data.size(), output.size()), output.begin());
    return {result, answer.word3, answer.word4, answer.word5};
}

// Collects one answer that is spread over several FIBs. It refers to the request and the output
// without owning them, so both must outlive it.
class PiecewiseAnswer {
public:
    // `request` is the FIB as it was sent first: the requests for further pieces differ from it in a few words only.
    PiecewiseAnswer(FSAAPI_CONTEXT& c, const _FIB& request, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output,
                    const FibLimits& limits)
        : c_(c),
          request_(request),
          first_(take<_CONTAINERREPONSE>(payload)),
          firstData_(payload.subspan(dataAt)),
          output_(output),
          limits_(limits) {}

    CtReply receive() {
        // The first reply describes the whole transfer: word 3 has the total size, word 4 the
        // final result and word 5 the transfer's number.
        const std::uint32_t final = first_.word4, total = first_.word3;
        const bool fits = total <= output_.size();
        const bool inlineStart = first_.result == CT_RES_FIRST_PIECE_HERE && final != CT_RES_REFUSED;
        // takeFirstPiece runs before takePieces starts, as its argument, and moves index_ to 1.
        // Without data in the first reply the pieces begin at 0 and have the size of
        // limits_.input.
        if (final != CT_RES_REFUSED && fits) takePieces(total, inlineStart ? takeFirstPiece(total) : limits_.input);
        // A transfer that did not begin in the first reply is stopped explicitly, also if it was
        // refused or is too large. When the stop brings an unexpected result, that reply becomes
        // the answer.
        if (!inlineStart) {
            const _FIB fib = further(CT_STOP_DATA);
            const bool hasEnded = isOneOf(fib.word(2), {CT_RES_TRANSFER_ENDED, CT_RES_OK, final});
            if (fits && !hasEnded) return completeReply(sentPayload(fib, fibBytes_), fib.word(2), output_);
        }
        // A list that lost its end would pass for a shorter one.
        if (!fits && final != CT_RES_REFUSED) throw RIR_STS_BAD_PACKET;
        return {final, total, final, first_.word5, true};
    }

private:
    // Returns its size, which the other pieces have too.
    std::size_t takeFirstPiece(std::size_t total) {
        if (firstData_.empty()) throw RIR_STS_BAD_PACKET;
        // At least 1, because a piece size of 0 would keep the loop in takePieces from ever
        // reaching the total.
        const std::size_t piece = std::min<std::size_t>(std::max(first_.pieceSize, 1u), firstData_.size());
        std::copy_n(firstData_.begin(), std::min(total, piece), output_.begin());
        index_ = 1;
        return piece;
    }

    void takePieces(std::size_t total, std::size_t piece) {
        // A total of 1000 in pieces of 432 takes 432, 432 and 136 bytes, at offsets 0, 432 and
        // 864. A FIB with less than the wanted part ends the transfer with an exception.
        for (; index_ * piece < total; ++index_) {
            const _FIB fib = further(CT_CONTINUE_DATA);
            const auto data = sentPayload(fib, fibBytes_).subspan(dataAt);
            const std::size_t wanted = std::min(total - index_ * piece, piece);
            if (wanted > data.size()) throw RIR_STS_BAD_PACKET;
            std::copy_n(data.begin(), wanted, output_.begin() + index_ * piece);
        }
    }

    // Repeats the first request with the transfer's number in word 5 and the piece's index in word
    // 6. Word 0 is set anew, because the first request may have had another VM command.
    _FIB further(Ct command) {
        _FIB fib = request_;
        fib.size = std::uint16_t(limits_.payload);
        fib.word(0, VM_ContainerConfig);
        fib.word(1, command);
        fib.word(5, first_.word5);
        fib.word(6, index_);
        if (first_.result == CT_RES_FIRST_PIECE_HERE) fib.word(7, std::uint32_t(output_.size()) | largeAnswers);
        RirInternalSendReceiveFib(c_, fib, fibBytes_);
        checkAnswer(fib, command);
        return fib;
    }

    FSAAPI_CONTEXT& c_;
    const _FIB& request_;
    const _CONTAINERREPONSE first_;
    const std::span<const std::uint8_t> firstData_;
    const std::span<std::uint8_t> output_;
    const FibLimits limits_;
    const std::uint32_t fibBytes_ = limits_.fib;
    std::uint32_t index_ = 0; // of the next piece
};

CtReply fetch(FSAAPI_CONTEXT& c, const _FIB& request, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output,
              const FibLimits& limits) {
    const auto first = take<_CONTAINERREPONSE>(payload);
    // Must be tested before the result: without a transfer number the answer is complete in this
    // FIB, whatever its result says.
    if (first.word5 == noTransfer) return completeReply(payload, first.result, output);
    switch (first.result) {
        // The transfer is over already, and the command's own outcome is in word 4. A refusal
        // brings no data; otherwise the result is turned into the usual success.
        case CT_RES_TRANSFER_ENDED:
            return first.word4 == CT_RES_REFUSED ? CtReply{CT_RES_REFUSED, 0, CT_RES_REFUSED, 0}
                                                 : completeReply(payload, CT_RES_OK, output);
        case CT_RES_FIRST_PIECE_HERE:
        case CT_RES_PIECES_FOLLOW:
            return PiecewiseAnswer(c, request, payload, output, limits).receive();
        default:
            return completeReply(payload, first.result, output);
    }
}

} // namespace

// The larger sizes apply only if the option for large FIBs is set.
FibLimits fibLimits(const FSAAPI_CONTEXT& c) {
    if (c.option(OPT_LARGE_FIBS)) return {largeFibSize, largeFibSize - fibHeaderSize, 1984, 448};
    return {fibSize, fibPayloadSize, 432, 432};
}

CtReply CT_SendReceiveFIB(FSAAPI_CONTEXT& c, std::uint32_t command, Params params, std::span<const std::uint8_t> input,
                          std::span<std::uint8_t> output, VmCommand vmCommand) {
    const RirApiEntryExit trace("CT_SendReceiveFIB");
    if (input.size() > mostInput) throw RIR_STS_BAD_PACKET;

    const FibLimits limits = fibLimits(c);
    // Input beyond the ordinary limit travels in a large FIB even without that option. Its size is
    // then rounded up to a multiple of 8: 433 bytes give 440 + 48 = 488.
    const bool fitsOrdinary = input.size() <= limits.input;
    const std::uint32_t fibBytes = fitsOrdinary ? limits.fib : largeFibSize;
    _FIB request(FIB_CONTAINER, std::uint16_t(fitsOrdinary ? limits.payload : (input.size() + 7) / 8 * 8 + 48));
    // The highest bit is a flag and the others are the size of the output: 4096 bytes with the
    // feature give 0x80001000.
    const std::uint32_t capacity = std::uint32_t(output.size()) | (c.feature(FEAT_LARGE_REPLIES) ? largeAnswers : 0);
    put(request.payload, 0, std::array{std::uint32_t{vmCommand}, command, params.p0, params.p1, params.p2, noTransfer, 0u, capacity});
    std::copy(input.begin(), input.end(), request.payload.begin() + dataAt);

    _FIB answer = request;
    RirInternalSendReceiveFib(c, answer, fibBytes);
    checkAnswer(answer, command, RIR_STS_NO_DEVICE_LOG_ENTRY);
    return fetch(c, request, sentPayload(answer, fibBytes), output, limits);
}

// The request made here has only the capacity word, as `further` fills in the others that it
// needs. Limits should be passed if the first reply came in a FIB of another size than fibLimits
// gives.
CtReply ctFetch(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output, std::optional<FibLimits> limits) {
    _FIB request(FIB_CONTAINER);
    request.word(7, std::uint32_t(output.size()) | (c.feature(FEAT_LARGE_REPLIES) ? largeAnswers : 0));
    return fetch(c, request, payload, output, limits.value_or(fibLimits(c)));
}

// The six words are words 2 to 7 of the FIB, both ways. They are replaced only after the answer
// has passed the check, and the command's result in the first of them is left to the caller.
void CT_SendReceiveHistBufferFIB(FSAAPI_CONTEXT& c, std::uint32_t command, std::array<std::uint32_t, 6>& words,
                                 std::span<std::uint8_t> output, VmCommand vmCommand) {
    const RirApiEntryExit trace("CT_SendReceiveHistBufferFIB");
    _FIB fib(FIB_CONTAINER, fibPayloadSize);
    fib.word(0, vmCommand);
    fib.word(1, command);
    put(fib.payload, 8, words);
    RirInternalSendReceiveFib(c, fib, fibSize);
    checkAnswer(fib, command);
    words = take<std::array<std::uint32_t, 6>>(fib.payload, 8);
    const auto data = sentPayload(fib, fibSize).subspan(dataAt);
    std::copy_n(data.begin(), std::min(data.size(), output.size()), output.begin());
}
