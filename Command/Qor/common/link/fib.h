// FIBs on their way to the controller and back.
#pragma once

#include <cstdint>
#include <span>

#include "Command/Qor/common/link/numbers.h"
#include "storlib/os/faos.h"
#include "storlib/os/rir_status.h"

struct FSAAPI_CONTEXT;

// Sends a FIB and receives the answer in its place; throws RIR_STS_UX_IOCTL_FAILED.
void RirInternalSendReceiveFib(FSAAPI_CONTEXT& c, _FIB& fib, std::uint32_t size = fibSize);
// Sends it once more when the transport fails, and returns the answer.
_FIB sendWithRetry(FSAAPI_CONTEXT& c, const _FIB& request);
// Sends a FIB without arguments and returns the record that it answers.
template <class Record>
Record ask(FSAAPI_CONTEXT& c, FibCommand command) {
    _FIB fib(command);
    RirInternalSendReceiveFib(c, fib);
    if (fib.word(0) == ST_NOTSUPP) throw RIR_STS_NOT_SUPPORTED; // no record begins with this number
    return take<Record>(fib.payload);
}
std::uint32_t RirInternalComputeCrc32(std::span<const std::uint8_t> bytes, std::uint32_t start = 0);

// ---- Nothing in the system calls these ----

// Sends data that no FIB holds in pieces, and returns how many bytes of the answer `reply` got.
std::uint32_t RirInternalSendReceiveFibWithLargeTransfer(FSAAPI_CONTEXT& c, std::uint32_t command, std::span<const std::uint8_t> data,
                                                         std::span<std::uint8_t> reply = {});
// Turns the FIB trace on or off and writes a separator with the label and the number of FIBs traced so far.
void SetFibDebug(bool on, const char* label);
