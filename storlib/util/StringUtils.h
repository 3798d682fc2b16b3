// Copies of raw device data into texts.
#pragma once
#include <cstdint>

#include "storlib/util/StorTypes.h"

namespace StringUtils {
void sasAddrToStr(const unsigned char* bytes, char* text, std::uint32_t n); // two upper-case digits per byte, terminated
FixedText<16> sasAddressText(const unsigned char* bytes);                   // the same of the eight bytes of an address

// At most n characters, terminated behind them, so `to` holds n + 1. Control and non-ASCII characters become '?'; trailing blanks go.
void safeASCIICopy(char* to, const char* from, std::uint32_t n);
} // namespace StringUtils
