// Runs one command line: finds its command, opens the storage library, and turns the command's dispatch code into the closing.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "cli/ZentFunction.h"

std::span<const std::reference_wrapper<const CommandRow>> commandRows(); // in the order of the command list

// False when the line ended with a usage text, the command list or without a library: it has failed and no closing follows.
bool prepare(Run& run);
int executeOrShowHelp(Run& run);           // a DispatchCode
int processReturnCode(Run& run, int code); // prints the closing message and gives the return value

void printBanner(Out& out);
void showCommandList(Run& run);
bool takeOption(Run& run); // consumes "noprompt" or "nologs" at the end of the line

// The line of the event log that closes a command. ROMUPDATE puts its own action in front, once for each controller.
void writeEventLogEntry(const Run& run, int code, const std::string& action = {});
