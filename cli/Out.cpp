/*
 * Formats text and passes it on through the virtual write(), so a new target only has to supply
 * that one. FileOut remembers a failed write until close() reports it.
 */
#include "cli/Out.h"

#include <sys/stat.h>

#include <algorithm>

#include "storlib/util/HostFile.h"

void Out::print(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write(formatted(format, arguments));
    va_end(arguments);
}

FileOut::FileOut(const std::string& path) : stream(HostFile::stream(path, "w")) {
    if (stream) fchmod(fileno(stream), 0600);
}

void FileOut::write(std::string_view text) {
    if (!stream) return;
    if (std::fwrite(text.data(), 1, text.size(), stream) != text.size()) whole = false;
    if (!owned && std::fflush(stream) != 0) whole = false; // a person waits for it
}

bool FileOut::close() {
    // A borrowed stream is flushed but stays open for its owner. Clearing the pointer makes the
    // destructor's later call harmless.
    if (stream && (owned ? std::fclose(stream) : std::fflush(stream)) != 0) whole = false;
    stream = nullptr;
    return whole;
}

std::string getFormattedString(unsigned level, std::string_view label, unsigned width) {
    std::string field(width ? width - 1 : 0, ' ');
    // Capped at the field, so the subtraction below cannot wrap. Level 1, "Slot" and width 10 give
    // three blanks, the label and two blanks; a longer label is cut.
    const std::size_t indent = std::min<std::size_t>(3 * level, field.size());
    label = label.substr(0, field.size() - indent);
    return field.replace(indent, label.size(), label);
}

void Fields::operator()(const char* label, const char* format, ...) const {
    va_list arguments;
    va_start(arguments, format);
    out.write(getFormattedString(level, label, width) + ": " + formatted(format, arguments) + "\n");
    va_end(arguments);
}
