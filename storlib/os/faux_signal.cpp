// Takes over the signals of an interactive program: fatal ones let it restore its terminal first. The handler runs in signal
// context and therefore writes no trace.
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "storlib/os/faos.h"

namespace {
void (*volatile pCliExitFunction)() = nullptr;
void (*volatile pCliResetFunction)() = nullptr;

enum class Handler { none, exit, reset };

struct Row {
    int number;
    Handler handler;
    bool fatal; // then takes its default action
};
constexpr Row faux_clsSignals[] = {
    {SIGHUP, Handler::none, false},   {SIGWINCH, Handler::reset, false}, {SIGINT, Handler::exit, true},   {SIGABRT, Handler::exit, true},
    {SIGBUS, Handler::exit, true},    {SIGFPE, Handler::exit, true},     {SIGSEGV, Handler::exit, true},  {SIGTERM, Handler::exit, true},
    {SIGSTKFLT, Handler::exit, true}, {SIGXCPU, Handler::none, false},   {SIGXFSZ, Handler::none, false}, {SIGPWR, Handler::exit, true},
};

void faux_generalHandler(int number) {
    const int error = errno;
    for (const Row& row : faux_clsSignals) {
        if (row.number != number) continue;
        const auto routine = row.handler == Handler::exit ? pCliExitFunction : row.handler == Handler::reset ? pCliResetFunction : nullptr;
        if (routine) routine();
        if (row.fatal) {
            std::signal(number, SIG_DFL);
            kill(getpid(), number);
        }
    }
    errno = error;
}

// Without SA_RESTART: a hang-up wakes a thread that blocks in a call.
void install(int number) {
    struct sigaction action {};
    action.sa_handler = faux_generalHandler;
    sigaction(number, &action, nullptr);
}
} // namespace

void RirUxInitSignal(void (*exitRoutine)(), void (*resetRoutine)()) {
    pCliExitFunction = exitRoutine;
    pCliResetFunction = resetRoutine;
    for (const Row& row : faux_clsSignals) install(row.number);
}

void RirUxInitWindowResizeSignal() { install(SIGWINCH); }
