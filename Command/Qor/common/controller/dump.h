// Texts about the controller and its drives, for people who look for a fault.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Hands formatted text to the caller's function.
class Printer {
public:
    Printer(RirPrintCallback print, void* context, bool tellsLength = false)
        : print_(print), context_(context), tellsLength_(tellsLength) {}

    void operator()(const char* format, ...) const __attribute__((format(printf, 2, 3))) {
        constexpr std::size_t mostText = 4096, mostWithLength = 256;
        char text[mostText];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text, tellsLength_ ? mostWithLength : mostText, format, arguments);
        va_end(arguments);
        give(text, std::strlen(text));
    }
    void give(const char* data, std::size_t length) const {
        const auto word = std::uint32_t(length);
        if (tellsLength_) std::memcpy(context_, &word, sizeof word);
        print_(data, context_);
    }

private:
    const RirPrintCallback print_;
    void* const context_;
    const bool tellsLength_; // in the first word of the context
};

enum DumpSection : std::uint32_t { dumpPartitions = 0x1, dumpContainers = 0x2, dumpLastRun = 0x4, dumpHistory = 0x8, dumpBattery = 0x10 };
void MSC_DumpMassiveTextData(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback print, void* printContext);
void MSC_ShowBattery(FSAAPI_CONTEXT& c, RirPrintCallback print, void* printContext);

// A size in 512-byte blocks in the largest unit that fits, right-aligned.
std::string SizeString(std::uint64_t blocks, int width = 4);
