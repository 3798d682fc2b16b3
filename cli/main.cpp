// The program qorconf.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "cli/Console.h"
#include "cli/DispatchCode.h"

const char* pStorLibAppName = "qorconf"; // in the storage library's logs

namespace {

// Else the controller would get the number of a stream that the caller has closed, and with it what the tool prints.
void openMissingStreams() {
    int file = 0;
    while (file >= 0 && file <= STDERR_FILENO) file = open("/dev/null", O_RDWR);
    if (file >= 0) close(file);
}

} // namespace

int main(int count, char** words) {
    openMissingStreams();
    FileOut terminal(stdout);
    const int status = consoleMain(count, words, terminal, isatty(STDIN_FILENO) && isatty(STDOUT_FILENO));
    if (terminal.close()) return status;
    std::fputs("qorconf: the output could not be written completely.\n", stderr);
    return status == exitCompleted ? int{exitFailed} : status;
}
