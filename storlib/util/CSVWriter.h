// Writes comma-separated report lines: each number followed by a comma, texts as they stand. Nothing in the
// system uses it.
#pragma once
#include <cstdint>
#include <string>

#include "storlib/util/TextBuffer.h"

class CSVWriter {
public:
    explicit CSVWriter(char** pBuf) : text(pBuf) {}
    void writeULong(std::uint32_t value) { writeU64(value); }
    void writeRawString(const char* more) {
        if (more) append(more);
    }
    void writeInt(std::int32_t value) { text.append(std::to_string(value) + ","); }
    void writeUInt(std::uint32_t value) { writeU64(value); }
    void writeU64(std::uint64_t value) { text.append(std::to_string(value) + ","); }

    void append(const char* more, unsigned int length) { text.append({more, length}); }
    void append(const char* more) { text.append(more); }
    void append(char c) { text.append({&c, 1}); }

private:
    TextBuffer text;
};
