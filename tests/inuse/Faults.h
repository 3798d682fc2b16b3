// Lets one chosen request go wrong, in each way that the product may meet. For one source file of a test program.
#pragma once

#include <algorithm>
#include <functional>
#include <ostream>
#include <string>

#include "Command/Qor/common/link/send.h"
#include "storlib/os/uvo_driver.h"
#include "tests/cimcache/FailingDriver.h"

// One request of a sequence that goes wrong. A sweep counts it up, and the ways in which it can.
struct WrongAnswer {
    enum Fault { driver, refused, unknown }; // the driver fails, the firmware refuses the command, or it does not know it
    int request = 0, fault = driver;

    // Known after a run:
    bool reached = true; // there was such a request
    int faults = 1;      // that differ for it
    std::string name;    // "500/2/247"
};

inline std::ostream& operator<<(std::ostream& out, const WrongAnswer& answer) {
    static constexpr const char* faults[] = {"driver", "refused", "unknown"};
    return out << "request " << answer.request << ", " << answer.name << ", " << faults[answer.fault];
}

// An answer that tells of a failure holds nothing else.
inline void answerWrongly(WrongAnswer& answer, _FIB& fib) {
    constexpr std::uint32_t unknownCommand = 10004, refusal = 226;
    const std::uint32_t subcommand = fib.word(1);
    // The pieces of a long answer have no result, and the number of logical drives stands in its place.
    const bool hasResult = fib.command == FIB_CONTAINER && fib.word(0) == VM_ContainerConfig && subcommand != CT_CONTINUE_DATA &&
                           subcommand != CT_GET_CONTAINER_COUNT;
    answer.faults = hasResult ? 3 : 2;
    if (answer.fault == WrongAnswer::driver) return;
    std::fill_n(fib.payload.begin(), fib.sentSize - fibHeaderSize, std::uint8_t{0});
    fib.word(0, answer.fault == WrongAnswer::refused && hasResult ? 0 : unknownCommand);
    if (!hasResult) return;
    fib.word(1, subcommand);
    fib.word(2, refusal), fib.word(4, refusal), fib.word(5, 0xFFFFFFFF);
}

// Runs the body, and lets the request go wrong.
inline void during(WrongAnswer& answer, const std::function<void()>& body) {
    int requests = 0;
    answer.faults = 1;
    FailingDriver::answers = [&](unsigned long request, void* argument) -> std::optional<int> {
        if (requests++ != answer.request) return {};
        const bool isFib = request == FSACTL_SENDFIB || request == FSACTL_SEND_LARGE_FIB;
        _FIB* const fib = isFib ? static_cast<_FIB*>(argument) : nullptr;
        answer.name = !fib ? std::to_string(request)
                           : std::to_string(fib->command) + "/" + std::to_string(fib->word(0)) + "/" + std::to_string(fib->word(1));
        if (fib) answerWrongly(answer, *fib);
        return answer.fault == WrongAnswer::driver ? EIO : 0;
    };
    body();
    FailingDriver::answers = nullptr;
    answer.reached = requests > answer.request;
}

// Lets the driver fail whenever this command asks for this object, until something else is in FailingDriver::answers.
inline void failFor(std::uint32_t subcommand, std::uint32_t object) {
    FailingDriver::answers = [=](unsigned long request, void* argument) -> std::optional<int> {
        if (request != FSACTL_SENDFIB && request != FSACTL_SEND_LARGE_FIB) return {};
        const auto* const fib = static_cast<const _FIB*>(argument);
        if (fib->word(1) != subcommand || fib->word(2) != object) return {};
        return EIO;
    };
}
