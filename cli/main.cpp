// The program qorconf.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <string>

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

// Whoever types at a terminal is asked there also when the text goes elsewhere: to a file, or through `| tee log`.
class StandardOutput : public FileOut {
public:
    StandardOutput() : FileOut(stdout) {}
    bool hasPerson() const { return isatty(STDIN_FILENO) && (isatty(STDOUT_FILENO) || terminal.isOpen()); }
    void write(std::string_view text) override {
        FileOut::write(text);
        if (terminal.isOpen()) unseen += text;
    }
    void showForAnswer() override {
        terminal.write(unseen);
        unseen.clear();
    }

private:
    FileOut terminal{isatty(STDOUT_FILENO) ? nullptr : std::fopen("/dev/tty", "w")};
    std::string unseen;
};

} // namespace

int main(int count, char** words) {
    openMissingStreams();
    StandardOutput out;
    const int status = consoleMain(count, words, out, out.hasPerson());
    if (out.close()) return status;
    std::fputs("qorconf: the output could not be written completely.\n", stderr);
    return status == exitCompleted ? int{exitFailed} : status;
}
