// What the entries for the caches of logical drives share.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// The number of the logical drive if its cache can be set: RIR_STS_CONTAINER_NOT_FOUND when there is none, RIR_STS_HIDDEN_CONTAINER_CACHE
// when its number is not below `limit`, and the host does not see it, RIR_STS_CONTAINER_LOCKED when it is locked.
std::uint32_t checkForCaching(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER* container, std::uint32_t limit);

// Whether the cache holds data of logical drives that are gone; with `release` it is thrown away.
bool RirAreThereOphanRawBuffers(FSAAPI_CONTEXT& c, bool release);
