// Partitions that no longer serve their logical drive.
#pragma once

#include <cstdint>
#include <span>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Takes entries out of the controller's table by their numbers, or off their drives by their places. Those that stand only on a drive
// always go by place: another controller may have numbered them. Controllers without the newer commands know only numbers.
void clearEntries(FSAAPI_CONTEXT& c, std::span<const RIR_PARTITION_CACHE_ELEMENT> entries, bool inTable = true);
// Start and count in blocks of the drive. RIR_STS_PARTITION_LOCKED when a partition is locked, RIR_STS_PARTITION_NOT_FOUND when none is
// there.
void CT_ClearDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count);
void CT_SetDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
void CT_SetDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count);

// ---- Nothing in the system calls this ----

void CT_RemoveDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle,
                             const RIR_PARTITION* only = nullptr); // RIR_STS_DEAD_PARTITION_LOCKED when locked
