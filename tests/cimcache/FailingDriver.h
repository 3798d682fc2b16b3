// Lets chosen driver requests fail, whatever they are and whichever controller they go to. For one source file of a test program.
#pragma once

#include <dlfcn.h>

#include <cerrno>
#include <cstdarg>
#include <functional>
#include <optional>

class FailingDriver {
public:
    static constexpr int none = -1;

    // Runs the body, whose request number `first` fails, with `lasting` all later ones too. Gives the number of its requests.
    static int during(int first, const std::function<void()>& body, bool lasting = false) {
        int count = 0;
        fails = [&] { return first != none && lasting ? count++ >= first : count++ == first; };
        body();
        fails = nullptr;
        return count;
    }

    static inline thread_local std::function<bool()> fails;
    // An errno, or 0 for a request that it has answered in the place of the controller; nothing when that shall answer.
    static inline thread_local std::function<std::optional<int>(unsigned long request, void* argument)> answers;
};

// Stands in front of the simulator's.
extern "C" int ioctl(int descriptor, unsigned long request, ...) noexcept {
    static const auto next = reinterpret_cast<int (*)(int, unsigned long, ...)>(dlsym(RTLD_NEXT, "ioctl"));
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    if (FailingDriver::fails && FailingDriver::fails()) return errno = EIO, -1;
    const auto answered = FailingDriver::answers ? FailingDriver::answers(request, argument) : std::nullopt;
    if (answered) return *answered == 0 ? 0 : (errno = *answered, -1);
    return next(descriptor, request, argument);
}
