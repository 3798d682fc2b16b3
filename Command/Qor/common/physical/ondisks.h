// The logical drives that physical ones carry, looked for before these are cleared or fail.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// The logical drives that have partitions on the disks: those that do not outlive them, and the others. What is left there of a logical
// drive that the controller does not have any more is neither.
struct DrivesOnDisks {
    std::vector<tag_RIR_CONTAINER> toDelete, others;
};
DrivesOnDisks CT_FindContainersToDeleteByDisk(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> disks);

// Throws RIR_STS_DISK_IN_USE when one that does not outlive the device is mounted or open, or is the SSD cache while that may hold, or get,
// data that are nowhere else.
void PCK_ThrowIfServing(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device);
void PCK_AwaitLoss(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device); // so that the next one is judged by what is left

// Deletes those that do not outlive the device: all, or none when one of them must stay. RIR_STS_DISK_IN_USE when that is not allowed.
void PCK_CheckAndRemoveActiveCtrs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, bool allowRemove, bool force);
