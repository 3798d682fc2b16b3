// What the verbs of the control program share: their words, and the two ways in which they end early.
#pragma once

#include <stdexcept>

#include "platform/uvosim/state.h"

namespace uvosim {

using Words = std::vector<std::string>;

[[noreturn]] inline void misused(const std::string& message) { throw std::invalid_argument(message); }
[[noreturn]] inline void refused(const std::string& message) { throw std::runtime_error(message); }
u64 number(std::string_view text, u64 most = none); // decimal, or hexadecimal behind "0x"
inline u32 word(const std::string& text) { return u32(number(text)); }

// ---- hostfolder.cpp ----

std::string makeHost(const Words& words);
std::string runProgram(const Words& words);

// ---- requests.cpp ----

void showLog(Controller& c, const Words& words, std::string& answer);
void setOverride(Controller& c, const Words& words, std::string&);

} // namespace uvosim
