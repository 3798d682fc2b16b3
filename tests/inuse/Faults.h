// Lets one chosen request go wrong, in each way that the product may meet. For one source file of a test program.
#pragma once

#include <algorithm>
#include <functional>
#include <string>

#include "Command/Qor/common/link/send.h"
#include "storlib/os/uvo_driver.h"
#include "tests/cimcache/FailingDriver.h"

// The driver fails, the firmware does not know the command, or it refuses it. An answer that says so holds nothing else.
enum class Fault { driver, unknown, refused };

struct WrongAnswer {
    int requests = 0;  // that were sent
    std::string wrong; // the one that went wrong
};

inline void answerWith(Fault fault, _FIB& fib) {
    constexpr std::uint32_t unknownCommand = 10004, refusal = 226;
    const std::uint32_t subcommand = fib.word(1);
    std::fill_n(fib.payload.begin(), fib.sentSize - fibHeaderSize, std::uint8_t{0});
    // The pieces of a long answer have no result, and the number of logical drives stands in its place.
    const bool hasResult = fib.command == FIB_CONTAINER && subcommand != CT_CONTINUE_DATA && subcommand != CT_GET_CONTAINER_COUNT;
    fib.word(0, fault == Fault::refused && hasResult ? 0 : unknownCommand);
    if (!hasResult) return;
    fib.word(1, subcommand);
    fib.word(2, refusal), fib.word(4, refusal), fib.word(5, 0xFFFFFFFF);
}

// Runs the body, whose request number `which` goes wrong.
inline WrongAnswer during(int which, Fault fault, const std::function<void()>& body) {
    WrongAnswer result;
    FailingDriver::answers = [&](unsigned long request, void* argument) -> std::optional<int> {
        if (result.requests++ != which) return {};
        const bool isFib = request == FSACTL_SENDFIB || request == FSACTL_SEND_LARGE_FIB;
        _FIB* const fib = isFib ? static_cast<_FIB*>(argument) : nullptr;
        result.wrong = fib ? std::to_string(fib->command) + "/" + std::to_string(fib->word(1)) : std::to_string(request);
        if (!fib || fault == Fault::driver) return EIO;
        answerWith(fault, *fib);
        return 0;
    };
    body();
    FailingDriver::answers = nullptr;
    return result;
}
