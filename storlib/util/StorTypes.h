// The value that marks unset numbers, and the small types and helpers that every record of the library uses.
#pragma once
#include <algorithm>
#include <array>
#include <cerrno>
#include <concepts>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string_view>
#include <vector>

inline constexpr std::uint32_t kUnset = 0x7fffffff;
inline constexpr std::uint64_t kUnset64 = 0x7fffffffffffffff;

// The rules of strtol and strtoul at the width of T, whatever the width of long: a value out of range gives the limit.
template <std::integral T>
T parseNumber(const char* text, int base) {
    if (!text) return 0;
    errno = 0;
    if constexpr (std::is_signed_v<T>) {
        return static_cast<T>(
            std::clamp<long long>(std::strtoll(text, nullptr, base), std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
    } else {
        const std::uint64_t value = std::strtoull(text, nullptr, base);
        const bool negative = text[std::strspn(text, " \t\n\v\f\r")] == '-';
        const std::uint64_t magnitude = negative ? 0 - value : value;
        if (errno == ERANGE || magnitude > std::numeric_limits<T>::max()) return std::numeric_limits<T>::max();
        return static_cast<T>(value);
    }
}

// A text of at most N characters, always terminated. Assignment cuts; null gives the empty text.
template <std::size_t N>
class FixedText {
public:
    FixedText() = default;
    FixedText(const char* text) { *this = text; }
    FixedText& operator=(const char* text) {
        const std::size_t length = text && *text ? strnlen(text, N) : 0;
        if (length) std::memmove(characters.data(), text, length);
        for (char* rest = &characters[length]; *rest; ++rest) *rest = '\0'; // all behind the text is zero
        return *this;
    }
    const char* c_str() const { return characters.data(); }
    bool empty() const { return !characters[0]; }
    bool operator==(const FixedText&) const = default;
    bool operator==(const char* text) const { return std::string_view(c_str()) == text; }

private:
    std::array<char, N + 1> characters{};
};

// Entry i, or null past the end.
template <class T>
T* nth(const std::vector<T*>& list, std::uint32_t i) {
    return i < list.size() ? list[i] : nullptr;
}
