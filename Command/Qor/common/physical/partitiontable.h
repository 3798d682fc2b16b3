// The controller's partition table, the slices that its partitions lie on, and the sector that the library keeps on each drive.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;
struct RIR_PARTITION_CACHE;
struct RirQorIoAdapterConfig;
struct RirQorIoPhyDevInfo;

// Whether the partition lies on another logical drive, whose number then stands in `drive`.
inline bool liesOnLogicalDrive(const Partition& partition) { return partition.start == 0 && partition.primaryType != FW_TYPE_PASS_THROUGH; }

// Whether the member of the logical drive that the partition holds has failed.
inline bool isDead(const Partition& partition) {
    return partition.primaryOffset < 32 && (partition.dead >> partition.primaryOffset & 1) != 0;
}
// Whether the logical drive of the partition goes on when it loses `members`, this one among them.
bool outlivesLoss(const Partition& partition, std::uint32_t members);

// The controller's partition table: one entry, and all of them, used or not. RIR_STS_GET_PARTITION_FAILED when it cannot be read.
Partition CT_GetPartitionInMemory(FSAAPI_CONTEXT& c, std::uint32_t entry);
std::vector<Partition> CT_GetPartitionsInMemory(FSAAPI_CONTEXT& c);
// Those that lie on the slices, as the controller has them now.
std::vector<Partition> partitionsOn(FSAAPI_CONTEXT& c, std::span<const std::uint32_t> slices);
// Throws RIR_STS_PARTITION_TABLE_FULL where the controller has no room for so many partitions more.
void CT_CheckMaxNumberOfPartitions(FSAAPI_CONTEXT& c, std::uint32_t count);

inline constexpr std::uint32_t mostOnDisk = 30; // partitions in a slice's own table
// Those that it lists, `count` at most. RIR_STS_GET_PARTITION_FAILED when they cannot be read.
std::vector<Partition> CT_GetDiskPartitions(FSAAPI_CONTEXT& c, std::uint32_t slice, std::uint32_t count);

// The drive that names the slice in its record, or null.
const RirQorIoPhyDevInfo* driveOfSlice(const RirQorIoAdapterConfig& config, std::uint32_t slice);

// By default that of a drive which is gone.
struct SliceDetails {
    std::uint64_t size = 0, largest = 0; // blocks
    std::uint32_t handle = 0xFFFFFFFF, method = 0, kind = 0;
};
inline constexpr std::uint32_t sliceInitialised = 6; // a kind
SliceDetails CT_GetSliceInfo(FSAAPI_CONTEXT& c, std::uint32_t slice);
// RIR_STS_DEVICE_NOT_FOUND when no slice belongs to the drive.
std::uint32_t CT_GetSliceFromDriveHandle(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
std::uint32_t sliceOfDevice(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device);
std::vector<std::uint32_t> slicesOfDevices(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices);
// The size of the drive's blocks, which its partitions count in.
std::uint32_t blockSizeOf(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
std::uint32_t blockSizeOfContainer(FSAAPI_CONTEXT& c, std::uint32_t number); // of the drives below it
enum MbrState : std::uint32_t { mbrAbsent = 0, mbrPresent = 1, mbrUnreadable = 2 };
MbrState CT_MbrExists(FSAAPI_CONTEXT& c, std::uint32_t slice);

inline constexpr std::uint32_t mostPartitionsOnDrive = 10;
std::uint32_t CT_GetNumberOfPartitionsAlreadyOnDevice(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device);

// Marks in the drive's own sector that it may become a spare.
void CT_SetCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
void CT_ClrCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);

// Whether the entry claims the number of a logical drive that another, configured entry has.
bool CT_IsConflictingPartition(const RIR_PARTITION_CACHE& cache, const RIR_PARTITION_CACHE_ELEMENT& element);
// Whether the partition holds data of the logical drive. By UID, because the number of an offline drive may be one that only this library
// gave it.
bool belongsTo(FSAAPI_CONTEXT& c, const Partition& partition, std::uint32_t uid);
// The UID of logical drive `number`, asked for with a partition that belongs with the given one: 0 when there is none. With
// `matchByAge` they belong together by their age, else, and when that finds none, by their snapshot links.
std::uint32_t CT_FindUidForCtrWithPartition(FSAAPI_CONTEXT& c, std::uint32_t number, const Partition& like, bool matchByAge);

// ---- Nothing in the system calls this ----

bool CT_IsCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle); // false also when the sector cannot be read
