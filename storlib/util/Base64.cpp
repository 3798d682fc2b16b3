// Bytes as standard Base64 text without line breaks, and back.
#include "storlib/util/Base64.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {
constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The value of each character; padding counts as 0.
constexpr auto kValues = [] {
    std::array<unsigned char, 256> values{};
    for (std::size_t i = 0; i < kAlphabet.size(); ++i) values[static_cast<unsigned char>(kAlphabet[i])] = static_cast<unsigned char>(i);
    return values;
}();
} // namespace

int b64Encode(const unsigned char* bytes, std::uint32_t count, std::string& text) {
    if (!bytes) return 2;
    for (std::uint32_t at = 0; at < count; at += std::min(3u, count - at)) {
        const std::uint32_t left = count - at;
        const std::uint32_t group = bytes[at] << 16 | (left > 1 ? bytes[at + 1] << 8 : 0) | (left > 2 ? bytes[at + 2] : 0);
        text += kAlphabet[group >> 18];
        text += kAlphabet[group >> 12 & 63];
        text += left > 1 ? kAlphabet[group >> 6 & 63] : '=';
        text += left > 2 ? kAlphabet[group & 63] : '=';
    }
    return 0;
}

int getDataLength(const std::string& text, std::uint32_t& length) {
    if (text.size() % 4) return 1;
    length = static_cast<std::uint32_t>(text.size() / 4 * 3);
    return 0;
}

int b64Decode(const std::string& text, unsigned char* buffer, std::uint32_t capacity) {
    if (!buffer) return 2;
    if (text.size() % 4 || text.size() / 4 * 3 > capacity) return 1;
    std::string_view digits = text;
    for (int padding = 0; padding < 2 && digits.ends_with('='); ++padding) digits.remove_suffix(1);
    if (digits.find_first_not_of(kAlphabet) != std::string_view::npos) return 1;
    const auto value = [&](std::size_t i) { return std::uint32_t(kValues[static_cast<unsigned char>(text[i])]); };
    for (std::size_t i = 0; i < text.size(); i += 4) {
        const std::uint32_t group = value(i) << 18 | value(i + 1) << 12 | value(i + 2) << 6 | value(i + 3);
        *buffer++ = static_cast<unsigned char>(group >> 16);
        *buffer++ = static_cast<unsigned char>(group >> 8);
        *buffer++ = static_cast<unsigned char>(group);
    }
    return 0;
}
