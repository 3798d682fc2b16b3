// The logical drives that a physical one carries, looked for before it is taken.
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
// Looks at the drives anew and throws RIR_STS_DISK_IN_USE when logical drives have partitions on them, also those that would outlive the
// loss: one that does not mind a single drive may lose several here. What is left on a disk of one that the controller does not have is no
// hindrance.
void PCK_ThrowIfInUse(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices);
