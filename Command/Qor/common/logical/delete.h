// Ending what runs on a logical drive, and partitions that are dead.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Ends the tasks of the API itself on a logical drive and on those that it has to do with.
void EndAllApiTasksOnContainer(FSAAPI_CONTEXT& c, std::uint32_t number);

// Dead partitions; start and count in blocks of the drive. RIR_STS_PARTITION_LOCKED when a partition is locked, RIR_STS_PARTITION_NOT_FOUND
// when none is there.
void CT_ClearDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count);
void CT_RemoveDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle,
                             const RIR_PARTITION* only = nullptr); // RIR_STS_DEAD_PARTITION_LOCKED when locked
void CT_SetDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
void CT_SetDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count);
