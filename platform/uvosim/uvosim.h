// Simulated controllers for tests and for trying things by hand: the host folder in use and what can be done to it.
#pragma once

#include <string>
#include <vector>

namespace uvosim {

struct Controller;

// The host of this process: every path of the product then lies in this folder.
void useRoot(const std::string& folder);

// One call of the control program, without its name: control({"pull", "host", "10"}). Returns what it would print.
// Throws std::invalid_argument for words that make no sense, std::runtime_error for all else; the message is one line.
std::string control(const std::vector<std::string>& words);

// The state of controller `index` of the host in use, as all processes see it (records.h).
Controller& controller(unsigned index = 0);

} // namespace uvosim

// Root folder for the product's paths, absolute, without a slash at its end.
extern "C" const char* uvoHostRoot();
