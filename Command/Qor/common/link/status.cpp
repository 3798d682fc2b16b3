// The sentences that describe API statuses to a user.
#include <algorithm>
#include <cstring>

#include "Command/Qor/common/link/entry.h"

namespace {

// Finds the sentence for a status by binary search in a sorted table and copies it out, as narrow
// or wide characters; an unknown status gives a stock sentence and the result 0.
constexpr const char* untranslated = "ERROR TEXT: Could not translate message to its text description. ";

struct StatusText {
    std::uint32_t status;
    const char* text;
};
constexpr StatusText statusTexts[] = {
#include "Command/Qor/common/link/status.inc"
};
// The binary search in `find` needs this order, so a row out of place stops the build.
static_assert(std::ranges::is_sorted(statusTexts, {}, &StatusText::status));

const StatusText* find(std::uint32_t status) {
    const auto* found = std::ranges::lower_bound(statusTexts, status, {}, &StatusText::status);
    // `lower_bound` gives the first status not below the wanted one, which may be a different one.
    return found != std::end(statusTexts) && found->status == status ? found : nullptr;
}

} // namespace

int RirGetErrorTextA(RIR_STATUS status, char* text) {
    const RirApiEntryExit trace("RirGetErrorTextA");
    const StatusText* found = find(status);
    std::strcpy(text, found ? found->text : untranslated);
    return found != nullptr;
}

int RirGetErrorTextW(RIR_STATUS status, wchar_t* text) {
    const RirApiEntryExit trace("RirGetErrorTextW");
    char narrow[267];
    const int result = RirGetErrorTextA(status, narrow);
    // The extra character is the terminator.
    std::copy_n(narrow, std::strlen(narrow) + 1, text);
    return result;
}
