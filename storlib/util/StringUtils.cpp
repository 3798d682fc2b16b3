// Copies of raw device data into texts.
#include "storlib/util/StringUtils.h"

#include <cstring>

void StringUtils::sasAddrToStr(const unsigned char* bytes, char* text, std::uint32_t n) {
    static constexpr char kDigits[] = "0123456789ABCDEF";
    for (std::uint32_t i = 0; i < n; ++i) {
        *text++ = kDigits[bytes[i] >> 4];
        *text++ = kDigits[bytes[i] & 15];
    }
    *text = 0;
}

FixedText<16> StringUtils::sasAddressText(const unsigned char* bytes) {
    char text[17];
    sasAddrToStr(bytes, text, 8);
    return text;
}

void StringUtils::safeASCIICopy(char* to, const char* from, std::uint32_t n) {
    const auto isControl = [](unsigned char c) { return c < ' ' || c == 0x7f; };
    std::size_t length = strnlen(from, n);
    while (length && (from[length - 1] == ' ' || isControl(from[length - 1]))) --length;
    for (std::size_t i = 0; i < length; ++i) to[i] = isControl(from[i]) || static_cast<unsigned char>(from[i]) > 0x7f ? '?' : from[i];
    to[length] = 0;
}
