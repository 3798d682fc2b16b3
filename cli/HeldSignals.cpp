#include "cli/HeldSignals.h"

#include <algorithm>

namespace {
constexpr int ending[] = {SIGINT, SIGTERM, SIGHUP, SIGQUIT}, stopping[] = {SIGTSTP, SIGTTOU};
}

// They are blocked, not caught: the driver would give up a request for a signal that arrives.
void HeldSignals::hold() {
    const auto add = [&](int signal) {
        struct sigaction now {};
        if (sigaction(signal, nullptr, &now) == 0 && now.sa_handler != SIG_IGN) sigaddset(&held, signal);
    };
    std::ranges::for_each(ending, add);
    std::ranges::for_each(stopping, add);
    sigprocmask(SIG_BLOCK, &held, nullptr);
}

HeldSignals::~HeldSignals() { sigprocmask(SIG_UNBLOCK, &held, nullptr); }

bool HeldSignals::endIsDue() const {
    sigset_t waiting;
    sigpending(&waiting);
    return std::ranges::any_of(ending, [&](int signal) { return sigismember(&held, signal) && sigismember(&waiting, signal); });
}
