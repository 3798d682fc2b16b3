// Lists of physical drives, as several entries take them.
#pragma once

#include <cstdint>
#include <vector>

#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// The slices of the drives that the caller lists, after the checks that all such lists undergo: RIR_STS_BAD_PARAMETER unless there are 1 to
// 256.
std::vector<std::uint32_t> slicesOfListed(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE* list, const std::uint32_t* count);
