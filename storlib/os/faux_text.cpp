// Texts of the controller API: plain bytes and 32-bit characters, whatever the locale says.
#include <algorithm>

#include "storlib/os/faos.h"

namespace {
template <class Text>
Text shifted(Text text, char first, char last, int distance) {
    for (auto& character : text) {
        if (character >= first && character <= last) character += distance;
    }
    return text;
}
} // namespace

std::string FA_strupr(std::string text) { return shifted(std::move(text), 'a', 'z', 'A' - 'a'); }

std::string FA_strlwr(std::string text) { return shifted(std::move(text), 'A', 'Z', 'a' - 'A'); }

std::wstring FA_wcsupr(std::wstring text) { return shifted(std::move(text), 'a', 'z', 'A' - 'a'); }

std::wstring FA_wcslwr(std::wstring text) { return shifted(std::move(text), 'A', 'Z', 'a' - 'A'); }

std::wstring FA_mbstowcs(std::string_view text) { return {text.begin(), text.end()}; }

std::string FA_wcstombs(std::wstring_view text) {
    std::string narrow(text.size(), '\0');
    std::ranges::transform(text, narrow.begin(), [](wchar_t character) { return static_cast<char>(character); });
    return narrow;
}
