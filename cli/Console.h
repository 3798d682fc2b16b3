// The tool as a program: option words that steer logging and questions, and a few closing texts of its own.
#pragma once

#include "cli/Out.h"

// Gives the exit status. With a terminal, questions are asked in place; without one the command acts unasked.
int consoleMain(int count, char** words, Out& out, bool terminal = false);
