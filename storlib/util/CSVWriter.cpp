// Numbers and texts of comma-separated report lines.
#include "storlib/util/CSVWriter.h"

#include <string>

void CSVWriter::writeInt(std::int32_t value) { text.append(std::to_string(value) + ","); }
void CSVWriter::writeU64(std::uint64_t value) { text.append(std::to_string(value) + ","); }
void CSVWriter::writeRawString(const char* more) {
    if (more) text.append(more);
}
