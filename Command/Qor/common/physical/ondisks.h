// The logical drives that physical ones carry, looked for before these are cleared.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// The logical drives that have partitions on the disks: those that do not outlive them, and the others.
struct DrivesOnDisks {
    std::vector<tag_RIR_CONTAINER> toDelete, others;
};
DrivesOnDisks CT_FindContainersToDeleteByDisk(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> disks);

// Deletes the logical drives that stand on the device; RIR_STS_DISK_IN_USE when that is not allowed.
void PCK_CheckAndRemoveActiveCtrs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, bool allowRemove, bool force);
