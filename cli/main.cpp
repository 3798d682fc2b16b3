// The program qorconf.
#include <unistd.h>

#include <cstdio>

#include "cli/Console.h"

const char* pStorLibAppName = "qorconf"; // in the storage library's logs

int main(int count, char** words) {
    FileOut terminal(stdout);
    return consoleMain(count, words, terminal, isatty(STDIN_FILENO) && isatty(STDOUT_FILENO));
}
