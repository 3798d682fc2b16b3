// What a controller wrote into its logs, as text.
#pragma once

#include <cstdint>

#include "Command/Qor/common/controller/dump.h"

struct FSAAPI_CONTEXT;

// Prints those of the sections dumpLastRun and dumpHistory that the controller has.
void dumpLogs(FSAAPI_CONTEXT& c, const Printer& print, std::uint32_t sections);
// The print context begins with a 32-bit word that receives the length of each piece before it is printed.
void MSC_DumpMonitorArchive(FSAAPI_CONTEXT& c, std::uint32_t sections, RirPrintCallback print, void* printContext);
