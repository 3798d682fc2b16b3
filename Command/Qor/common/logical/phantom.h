// Logical drives that the firmware no longer reports while partitions of them are still on the drives.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Puts such a drive together from its partitions; false, with number 0xFFFFFFFF or an empty record, when there is none.
bool CT_GetPhantomContainer2(FSAAPI_CONTEXT& c, std::uint32_t number, RIR_CONTAINER_INFO_EXTND& info);
