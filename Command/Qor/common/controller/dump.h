// Texts about the controller and its drives, for people who look for a fault.
#pragma once

#include <cstdint>
#include <string>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

enum DumpSection : std::uint32_t { dumpPartitions = 0x1, dumpContainers = 0x2, dumpLastRun = 0x4, dumpHistory = 0x8, dumpBattery = 0x10 };
void MSC_DumpMassiveTextData(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback print, void* printContext);
void MSC_ShowBattery(FSAAPI_CONTEXT& c, RirPrintCallback print, void* printContext);
// The print context begins with a 32-bit word that receives the length of each piece before it is printed.
void MSC_DumpMonitorArchive(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback print, void* printContext);

// A size in 512-byte blocks in the largest unit that fits, right-aligned.
std::string SizeString(std::uint64_t blocks, int width = 4);
