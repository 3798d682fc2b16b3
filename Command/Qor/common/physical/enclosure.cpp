// Requests to the enclosures: what they are made of, how they are, lights and alarms, and raw diagnostic pages.
#include <algorithm>
#include <array>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"

namespace {

constexpr std::size_t dataAt = 32, mostData = largeFibSize - fibHeaderSize - dataAt;

using Words = std::array<std::uint32_t, 5>;

void ECM_CheckError(std::uint32_t status) {
    const RirApiEntryExit trace("ECM_CheckError");
    must(judge(status,
               {{0, RIR_STS_SUCCESS},
                {16, RIR_STS_ENCLOSURE_PROCESSOR_NOT_FOUND},
                {17, RIR_STS_ENCLOSURE_NOT_FOUND},
                {18, RIR_STS_ENCLOSURE_INVALID_COMMAND},
                {19, RIR_STS_ENCLOSURE_INVALID_SUBCOMMAND},
                {20, RIR_STS_ENCLOSURE_BAD_PARAMETER},
                {22, RIR_STS_ENCLOSURE_NOT_SUPPORTED},
                {23, RIR_STS_ENCLOSURE_OFFLINE},
                {ST_NOTSUPP, RIR_STS_ENCLOSURE_NOT_SUPPORTED}}, // by a firmware that manages no enclosures
               RIR_STS_ENCLOSURE_FAILED));
}

// Sends one enclosure command. `words` are its parameters and then the words of the answer.
void ECM_SendReceiveFIB(FSAAPI_CONTEXT& c, std::uint32_t command, Words& words, std::span<const std::uint8_t> input,
                        std::span<std::uint8_t> output) {
    const RirApiEntryExit trace("ECM_SendReceiveFIB");
    if (input.size() > mostData) throw RIR_STS_BAD_PACKET;
    const std::uint32_t limit = c.info.enclosureLimit;
    const bool ordinary = input.size() <= limit;
    const std::uint32_t size = ordinary ? fibSize : largeFibSize;
    _FIB fib(FIB_CONTAINER, std::uint16_t(fibPayloadSize + (ordinary ? 0 : (input.size() + 7) / 8 * 8 - limit)));
    fib.word(0, VM_EnclosureMgt);
    fib.word(1, command);
    put(fib.payload, 8, words);
    fib.word(7, std::uint32_t(input.empty() ? output.size() : input.size()));
    std::ranges::copy(input, fib.payload.begin() + dataAt);
    RirInternalSendReceiveFib(c, fib, size);
    ECM_CheckError(fib.word(0));
    if (fib.word(1) != command) {
        RirDebugPrintf("Received wrong response, aborting command\n");
        throw RIR_STS_ENCLOSURE_FAILED;
    }
    if (fib.word(2) == CT_RES_PIECES_FOLLOW) {
        words[0] =
            ctFetch(c, std::span(fib.payload).first(fibPayloadSize), output, FibLimits{fibSize, fibPayloadSize, limit, limit}).result;
        return;
    }
    if (std::max(input.size(), output.size()) > mostData) {
        RirDebugPrintf("Error: count larger then packet size fcount:%zu tcount:%zu\n", input.size(), output.size());
        throw RIR_STS_ENCLOSURE_FAILED;
    }
    words = take<Words>(fib.payload, 8);
    const auto data = std::span(fib.payload).first(size - fibHeaderSize).subspan(dataAt);
    std::copy_n(data.begin(), std::min(data.size(), output.size()), output.begin());
}

// Bits of a sub-command, which the caller reads as the direction of its data.
enum Direction : std::uint32_t { configuration = 0x40, status = 0x80, fromController = 0x4000, toController = 0x8000 };
constexpr std::uint32_t directionBits = configuration | status | fromController | toController;

// Where the data of a request lies.
struct Transfer {
    std::span<const std::uint8_t> input;
    std::span<std::uint8_t> output;
};

Transfer transferOf(RIR_ENCLOSURE_MGT& request) {
    constexpr std::uint32_t readPage = 0x2002, writePage = 0x2000;
    const auto subCommand = std::uint32_t(request.subCommand);
    const std::uint32_t direction = subCommand == readPage    ? std::uint32_t{fromController}
                                    : subCommand == writePage ? std::uint32_t{toController}
                                                              : subCommand & directionBits;
    const std::span<std::uint8_t> area(request.data);
    std::span<std::uint8_t> buffer;
    if (direction == fromController || direction == toController) {
        if (subCommand == writePage && request.bufferLength > mostData) throw RIR_STS_BAD_PARAMETER;
        if (!request.buffer() && request.bufferLength != 0) throw RIR_STS_BAD_PARAMETER;
        buffer = {static_cast<std::uint8_t*>(request.buffer()), request.bufferLength};
    }
    const auto with = [&](std::span<const std::uint8_t> input, std::span<std::uint8_t> output) {
        request.direction = direction;
        return Transfer{input, output};
    };
    switch (direction) {
        case 0:
            return with({}, area.first(4));
        case configuration:
            return with({}, area.first(168));
        case status:
            return with({}, area);
        case fromController:
            return with({}, buffer);
        case toController:
            return with(buffer, {});
        default:
            return {};
    }
}

// Looking never needs a controller that is open for writing; pages may also be sent without.
bool onlyLooks(const RIR_ENCLOSURE_MGT& request) {
    constexpr std::int32_t lookingCommands[] = {1, 7, 9, 100}, lookingBits = 0x40E0, identifyOn = 0x285, identifyOff = 0x286;
    const bool identify = request.subCommand == identifyOn || request.subCommand == identifyOff;
    return (request.subCommand & lookingBits && !identify) ||
           std::ranges::find(lookingCommands, request.command) != std::end(lookingCommands);
}

} // namespace

RIR_STATUS RirEnclosureMgt(void* handle, RIR_ENCLOSURE_MGT* request) {
    return entry<Gate::ReadPauseOk>("RirEnclosureMgt", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::int32_t lastCommand = 101, lastSubCommand = 0x8002, getProcessor = 7, locateDevice = 9;
        constexpr std::size_t serialAt = 72;
        if (!request) throw RIR_STS_BAD_PARAMETER;
        if (request->command > lastCommand) {
            RirDebugPrintf("Error: invalid enclosure management command: %d\n", request->command);
            throw RIR_STS_ENCLOSURE_INVALID_COMMAND;
        }
        if (request->subCommand > lastSubCommand) {
            RirDebugPrintf("Error: invalid enclosure management sub-command: %d\n", request->subCommand);
            throw RIR_STS_ENCLOSURE_INVALID_SUBCOMMAND;
        }
        const Transfer data = transferOf(*request);
        if (!onlyLooks(*request) && !c.writable()) throw RIR_STS_NOT_READ_WRITE;

        const std::uint32_t command = std::uint32_t(request->command) << 16 | std::uint32_t(request->subCommand);
        Words words;
        RIR_STATUS result = RIR_STS_BAD_PACKET;
        // An answer in pieces may be lost to other clients, who ask too.
        for (int tries = 3; tries > 0 && isOneOf(result, {RIR_STS_BAD_PACKET, RIR_STS_WRONG_RESPONSE}); --tries) {
            std::ranges::copy(request->parameters, words.begin());
            result = attempt([&] { ECM_SendReceiveFIB(c, command, words, data.input, data.output); });
        }
        if ((request->subCommand & directionBits) == configuration) put(std::span<std::uint8_t>(request->data), serialAt, c.serial());
        must(result);
        if (request->command == getProcessor) std::ranges::copy(words, request->parameters);
        if (request->command == locateDevice) put(std::span<std::uint8_t>(request->data), 0, words);
    });
}
