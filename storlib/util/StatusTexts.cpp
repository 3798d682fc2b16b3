// Looks a status up in the list of sentences.
#include "storlib/util/StatusTexts.h"

#include <algorithm>
#include <iterator>

const char* statusText(std::uint32_t status) {
    static constexpr struct {
        std::uint32_t status;
        const char* text;
    } kTexts[] = {
#include "storlib/util/StatusTexts.inc"
    };
    const auto* row = std::ranges::lower_bound(kTexts, status, {}, [](const auto& entry) { return entry.status; });
    return row != std::end(kTexts) && row->status == status ? row->text : nullptr;
}
