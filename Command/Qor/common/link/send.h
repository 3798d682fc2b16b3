// The one sender of container commands, which carry every operation on logical drives and many on the whole controller.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <type_traits>
#include <vector>

#include "Command/Qor/common/link/numbers.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// clang-format off
enum Ct : std::uint32_t {
#define ROW(number, name) name = number,
#include "storlib/os/ct_commands.inc"
#undef ROW
};

// The first payload word of a container command.
enum VmCommand : std::uint32_t {
    VM_ContainerConfig = 2, VM_Ioctl = 3, VM_EnclosureMgt = 12, VM_DrvErrTblLog = 21, VM_SasNvsramAccess = 23,
    VM_GetDynAdapProps = 25, VM_SetDynAdapProps = 26,
};
// clang-format on

// Parameter words 0 to 2 of a container command.
struct Params {
    std::uint32_t p0 = 0, p1 = 0, p2 = 0;
};

// The answer to a container command. The result is not judged: what it means is the command's business.
struct CtReply {
    std::uint32_t result = 0, w3 = 0, w4 = 0, w5 = 0;
    bool inPieces = false; // which have all come
};

// How much one FIB carries. A controller takes large FIBs, or ordinary ones only.
struct FibLimits {
    std::uint32_t fib, payload, input, enclosureData;
};
FibLimits fibLimits(const FSAAPI_CONTEXT& c);

// The bytes of a list of records, as `bytesOf` gives those of one record.
template <class T>
std::span<std::uint8_t> listBytes(std::vector<T>& list) {
    static_assert(std::is_trivially_copyable_v<T>);
    return {reinterpret_cast<std::uint8_t*>(list.data()), list.size() * sizeof(T)};
}

// Sends a container command and fetches its whole answer, in several pieces where the firmware hands it out so. Throws the transport's
// status, RIR_STS_BAD_PACKET or RIR_STS_NO_DEVICE_LOG_ENTRY when the firmware refuses the packet, RIR_STS_WRONG_RESPONSE for an answer to
// another command.
CtReply CT_SendReceiveFIB(FSAAPI_CONTEXT& c, std::uint32_t command, Params params = {}, std::span<const std::uint8_t> input = {},
                          std::span<std::uint8_t> output = {}, VmCommand vmCommand = VM_ContainerConfig);

// Takes the output out of a first answer that the caller already has, and fetches what is missing. `payload` is that answer from its
// status word on; other limits give pieces of another size.
CtReply ctFetch(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output,
                std::optional<FibLimits> limits = {});

// Sends a command of the SMART history log; `words` are words 2 to 7 of request and answer.
void CT_SendReceiveHistBufferFIB(FSAAPI_CONTEXT& c, std::uint32_t command, std::array<std::uint32_t, 6>& words,
                                 std::span<std::uint8_t> output = {}, VmCommand vmCommand = VM_ContainerConfig);

// One firmware result and the status that it means. An empty place holds -1, which no 32-bit result equals.
struct Outcome {
    std::int64_t result = -1;
    RIR_STATUS status = RIR_STS_SUCCESS;
};

// The status of a firmware result by such a list.
constexpr RIR_STATUS judge(std::uint32_t result, std::span<const Outcome> outcomes, RIR_STATUS otherwise) {
    for (const Outcome& known : outcomes) {
        if (known.result == result) return known.status;
    }
    return otherwise;
}
constexpr RIR_STATUS judge(std::uint32_t result, std::initializer_list<Outcome> outcomes, RIR_STATUS otherwise) {
    return judge(result, std::span(outcomes.begin(), outcomes.size()), otherwise);
}

// The same for numbers that are no statuses: from one numbering into another.
struct NumberPair {
    std::uint32_t from;
    std::uint32_t to;
};
constexpr std::uint32_t lookUp(std::uint32_t number, std::span<const NumberPair> pairs, std::uint32_t otherwise) {
    for (const NumberPair& pair : pairs) {
        if (pair.from == number) return pair.to;
    }
    return otherwise;
}
constexpr std::uint32_t lookUp(std::uint32_t number, std::initializer_list<NumberPair> pairs, std::uint32_t otherwise) {
    return lookUp(number, std::span(pairs.begin(), pairs.size()), otherwise);
}

constexpr bool isOneOf(std::uint32_t number, std::initializer_list<std::uint32_t> numbers) {
    return std::ranges::find(numbers, number) != numbers.end();
}
