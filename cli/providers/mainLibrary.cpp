// The tool's entry in the provider library. What a command prints is captured, as nobody watches the host's own output.
#include "cli/Console.h"

const char* pStorLibAppName = "qorconf"; // in the storage library's logs

int main(int count, char** words) {
    TextOut text;
    return consoleMain(count, words, text);
}
