// Where the text of a command goes: into its result, a file or the terminal; and the label lines of the displays.
#pragma once

#include <cstddef>
#include <cstdio>
#include <string>
#include <string_view>

#include "storlib/util/Formatted.h"

class Out {
public:
    virtual ~Out() = default;
    virtual void write(std::string_view text) = 0;
    virtual std::size_t size() const { return 0; }
    virtual void cut(std::size_t /*size*/) {} // only captured text can be taken back
    virtual void showForAnswer() {}           // a person is to read what was written, and to answer
    [[gnu::format(printf, 2, 3)]] void print(const char* format, ...);
};

struct TextOut : Out {
    std::string text;
    void write(std::string_view more) override { text += more; }
    std::size_t size() const override { return text.size(); }
    void cut(std::size_t size) override { text.resize(size < text.size() ? size : text.size()); }
};

// A host file that is written anew and that only its owner can read, or a stream that somebody else opened. Writing to a file that could
// not be opened does nothing.
class FileOut : public Out {
public:
    explicit FileOut(const std::string& path);
    explicit FileOut(std::FILE* stream) : stream(stream), owned(false) {}
    ~FileOut() override { close(); }
    FileOut(const FileOut&) = delete;
    FileOut& operator=(const FileOut&) = delete;

    void write(std::string_view text) override;
    bool isOpen() const { return stream != nullptr; }
    bool close(); // false when not all of the text reached the file

private:
    std::FILE* stream;
    bool owned = true, whole = true;
};

// The label field of a display line, `width` - 1 characters long: three blanks for each level, the label, blanks.
std::string getFormattedString(unsigned level, std::string_view label, unsigned width);

struct Fields { // label lines: Fields line{out}; line("Physical Slot", "%d", slot);
    Out& out;
    unsigned level = 1, width = 45;
    [[gnu::format(printf, 3, 4)]] void operator()(const char* label, const char* format, ...) const;
};
