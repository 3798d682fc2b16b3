// What the planners of new and changed logical drives share. What is refused ends with a thrown result code.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/CurrentController.h"
#include "storlib/layout/Layout.h"

class Adapter;
class LogicalDrive;

// A step that is refused, for whatever reason, is a failure with a further line.
template <class Step>
void withLine(const char* line, Step step) {
    try {
        step();
    } catch (_FSAIF_Return) {
        refuse(FSAIF_FAIL, "%s", line);
    }
}

Adapter& plannedController(std::uint32_t controller);
// Each once. Throws when one is not the drive that the client knows.
std::vector<_pdiskIdf> drivesOf(const std::vector<qor::cim::fwf::CIMInstance>& extents, const CurrentController& current);
// As candidates for the layout; the segments of `source` count as free.
std::vector<std::optional<layout::Drive>> candidates(const std::vector<_pdiskIdf>& drives, const LogicalDrive* source = nullptr);
// 0: as large as possible. Less than a megabyte is too small, as the layout counts in megabytes.
std::uint64_t blocksOf(std::uint64_t bytes, std::uint32_t blockSize);
[[noreturn]] void refuseLayout(int code, const layout::Plan& plan); // with the line for this layout error
