// Growth of a writer's text.
#include "storlib/util/TextBuffer.h"

#include <algorithm>
#include <cstring>

char* TextBuffer::extend(std::size_t count) {
    const std::uint32_t needed = used + static_cast<std::uint32_t>(count) + 2;
    if (needed > announced) grow(needed);
    char* place = text + used;
    used += static_cast<std::uint32_t>(count);
    text[used] = '\0';
    return place;
}

// The size that users see grows in steps of 64 KiB in the end. The block behind it doubles, so that a long text is not copied for
// every step.
void TextBuffer::grow(std::uint32_t needed) {
    if (!announced) announced = std::max(512u, needed);
    while (announced < needed) announced += std::min(announced, 65536u);
    if (announced <= capacity) return;
    capacity = std::max(announced, 2 * capacity);
    char* block = new char[capacity];
    if (used) std::memcpy(block, text, used);
    delete[] text;
    text = *user = block;
}
