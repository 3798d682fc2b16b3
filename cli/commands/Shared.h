// What a command has that others need too: mostly what the support archive writes as well.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "cli/Run.h"
#include "storlib/util/Addr.h"
#include "storlib/util/ModelEnums.h"

class Adapter;
class HardDrive;
class PreservedLogicalDrive;
struct PERF_MODE_PARAMS;

// GetConfig.cpp: each section with its heading, all but the first with an empty line after it; a number shows this logical device only.
void printControllerSection(Run& run, Out& out, Adapter& adapter);
void printLogicalDriveSection(Run& run, Out& out, Adapter& adapter, std::optional<std::uint32_t> number = {});
void printPhysicalDeviceSection(Run& run, Out& out, Adapter& adapter);
void printTesselSection(Run& run, Out& out, Adapter& adapter);

// PhyErrorLog.cpp: reads which expanders there are, for the list in the controller object; all PHYs of one expander, retFailure when it
// refuses; one of several drives by its interface type, with the line for another one, a failed drive or a failure.
Ret findExpanders(Adapter& adapter);
std::optional<std::uint32_t> expanderOf(const Adapter& adapter, std::uint32_t typed); // by its ID, else by the device number in reports
Ret printExpanderPhyLogs(Out& out, Adapter& adapter, std::uint32_t expander);
Ret printDrivePhyLog(Out& out, HardDrive& drive);

// SmartStats.cpp: the document of the controller's SAS or SATA drives. GetLogs.cpp: a log. Both have room for 3 MiB of text.
Ret fetchSmartStats(Run& run, const Addr& address, bool sasDrives, std::string& text);
Ret fetchLog(Run& run, const Addr& address, EnumLogTypeRequest type, std::string& text, std::uint32_t logicalDrive = 0);
std::optional<std::string> uartText(const std::string& log); // the controller's own text inside its document

// Performance.cpp: false when the file could not be written, which has been said then.
bool writePerformanceFile(Run& run, EnumPerformanceMode mode, const PERF_MODE_PARAMS& params, const std::string& path);

// PreserveCache.cpp: discards a logical device's cache that the controller preserves, with a line that tells the outcome.
bool clearPreservedCache(Out& out, PreservedLogicalDrive& preserved);
