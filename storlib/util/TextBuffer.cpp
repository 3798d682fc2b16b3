// Growth of a writer's text.
#include "storlib/util/TextBuffer.h"

#include <algorithm>
#include <cstring>

// The size that users see grows in steps of 64 KiB in the end. The block behind it grows fourfold, so that a long text is copied
// seldom; the part that is never written takes no memory.
void TextBuffer::grow(std::uint32_t needed) {
    if (!announced) announced = std::max(512u, needed);
    while (announced < needed) announced += std::min(announced, 65536u);
    if (announced <= capacity) return;
    capacity = std::max(announced, 4 * capacity);
    char* block = new char[capacity];
    if (used) std::memcpy(block, text, used);
    delete[] text;
    text = *user = block;
}
