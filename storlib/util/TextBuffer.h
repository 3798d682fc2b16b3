// The growing text of a writer, which its user sees through a pointer of his own.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

// Adopts the block that the user's pointer holds (null, or from new[]) and frees it at the first append. From then on the
// pointer always shows the current, terminated text; it dangles once the buffer is gone.
class TextBuffer {
public:
    explicit TextBuffer(char** user) : text(*user), user(user) {}
    ~TextBuffer() { delete[] text; }
    TextBuffer(const TextBuffer&) = delete;
    TextBuffer& operator=(const TextBuffer&) = delete;

    void append(std::string_view more) { more.copy(extend(more.size()), more.size()); }
    // Makes the text longer and gives the place of the new characters, which the caller fills.
    char* extend(std::size_t count) {
        const std::uint32_t needed = used + static_cast<std::uint32_t>(count) + 2;
        if (needed > announced) grow(needed);
        char* place = text + used;
        used += static_cast<std::uint32_t>(count);
        text[used] = '\0';
        return place;
    }
    std::uint32_t size() const { return announced; }
    std::uint32_t length() const { return used; }

private:
    void grow(std::uint32_t needed);

    char* text;
    char** user;
    std::uint32_t announced = 0, capacity = 0, used = 0;
};
