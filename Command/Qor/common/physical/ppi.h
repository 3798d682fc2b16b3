// The PPI table: the physical drives that the controller's configuration expects, and which of them are gone.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "Command/Qor/common/link/wire.h"

struct FSAAPI_CONTEXT;

// The entries that are marked as missing, in the table's order; none on a controller that does not hand the table out.
std::vector<RIR_PPI_ENTRY> CT_GetMissingPPITableEntries(FSAAPI_CONTEXT& c);
// The device handle of a member of an array; `position` counts through all its legs.
std::optional<std::uint32_t> CT_GetMemberCookie(FSAAPI_CONTEXT& c, std::uint32_t arrayPuid, std::size_t position);

// ---- Nothing in the system calls this ----

// One entry for each drive that is gone, by device handle.
std::vector<RIR_PPI_ENTRY> CT_GetMissingDiskList(FSAAPI_CONTEXT& c);
