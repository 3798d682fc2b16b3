// The tool's entry in the provider library. What a command prints is captured, as nobody watches the host's own output.
#include "cli/Console.h"
#include "storlib/util/StorDebug.h"

// For the storage library's logs. What is missing here would be taken from another provider, which could then not be unloaded.
const char* pStorLibAppName = "qorconf";
EnumStorLibType gStorDebugDefaultStorLibType = storLibQor;

int main(int count, char** words) {
    TextOut text;
    return consoleMain(count, words, text);
}
