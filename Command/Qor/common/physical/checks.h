// Checks of arguments and of the state of drives, which every operation makes before it changes the configuration.
#pragma once

#include <cstdint>
#include <span>

#include "Command/Qor/common/rir_types.h"
#include "storlib/os/faos.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// Conditions of a logical drive that a caller refuses, joined with |. The first that holds, in the order of the test and not of the
// bits, gives its status (checks.cpp).
namespace refuse {
// clang-format off
inline constexpr std::uint64_t singleLevel          = 0x2;
inline constexpr std::uint64_t multilevel           = 0x4;
inline constexpr std::uint64_t partOfMultilevel     = 0x8;
inline constexpr std::uint64_t readOnly             = 0x10;
inline constexpr std::uint64_t readWrite            = 0x20;
inline constexpr std::uint64_t taskRunning          = 0x40;
inline constexpr std::uint64_t notVolume            = 0x80;
inline constexpr std::uint64_t existing             = 0x100;
inline constexpr std::uint64_t brokenMirrorHalf     = 0x200;
inline constexpr std::uint64_t hiddenFromHost       = 0x400;
inline constexpr std::uint64_t full                 = 0x800;
inline constexpr std::uint64_t notMirror            = 0x1000;
inline constexpr std::uint64_t notRedundant         = 0x2000;
inline constexpr std::uint64_t snapshot             = 0x4000;
inline constexpr std::uint64_t notSnapshot          = 0x8000;
inline constexpr std::uint64_t inUse                = 0x20000;
inline constexpr std::uint64_t clearing             = 0x40000;
inline constexpr std::uint64_t snapshotSource       = 0x80000;
inline constexpr std::uint64_t parity               = 0x100000;
inline constexpr std::uint64_t passThrough          = 0x1000000;
inline constexpr std::uint64_t noDeadPartition      = 0x8000000;
inline constexpr std::uint64_t reconfigurationHalf  = 0x10000000;
inline constexpr std::uint64_t netWare              = 0x20000000;
inline constexpr std::uint64_t locked               = 0x40000000;
inline constexpr std::uint64_t open                 = 0x1000000000;
// clang-format on

// Six bits that name no condition. With any of them only the number is tested, and hiddenFromHost.
inline constexpr std::uint64_t nothingMore = 0xF02800000;
} // namespace refuse

// How many logical drives the host can see: numbers from here on are hidden.
std::uint32_t hostLimit(const FSAAPI_CONTEXT& c);
// Whether the number is the one that the controller gives the SSD cache.
bool isOfSsdCache(const FSAAPI_CONTEXT& c, std::uint32_t number);

// The status of the first condition that holds, or success. `examined` becomes false when the drive could not be looked at; a
// request that fails on the way is thrown.
RIR_STATUS PCK_ContainerIsRet(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask, bool* examined = nullptr);
// Whether one of the conditions holds; false also for a drive that could not be looked at.
bool PCK_ContainerIs(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask);
void PCK_ThrowIfContainerIs(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask);

// What the host does with a logical drive; nothing with a hidden one.
RIR_CONTAINER_USAGE CT_GetContainerUsage(FSAAPI_CONTEXT& c, std::uint32_t number);
// Whether the host uses a logical drive in a way that forbids to change it.
constexpr bool holdsData(std::uint32_t usage) {
    return usage == RIR_CU_NTFS || usage == RIR_CU_FAT || usage == RIR_CU_HPFS || usage == RIR_CU_NETWARE || usage == RIR_CU_UX_OPEN;
}

// Whether a task runs on the physical device; the second form throws RIR_STS_DEVICE_TASK_RUNNING then.
bool PCK_ScsiDeviceIs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
void PCK_ThrowIfScsiDeviceIs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);

// Stripe sizes in bytes. The first form takes 8 to 64 as KiB and writes the bytes back.
void PCK_ValidateUserChunkSize(const FSAAPI_CONTEXT& c, std::uint32_t& stripeSize);
void PCK_ValidateChunkSize(const FSAAPI_CONTEXT& c, std::uint32_t stripeSize, std::uint64_t size);

void PCK_ValidateChannelMode(const FSAAPI_CONTEXT& c, std::uint32_t mode, std::span<const RIR_STORAGE_DEVICE> devices);
// Throws RIR_STS_DISK_PARTITION_LIMIT when a drive has no room for as many further partitions as it is listed times.
void checkPartitionLimit(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> list);
// By the present list of partitions: who is about to use the space drops that first. Refuses drives that may not be taken (inuse.h), too.
void PCK_ValidateFreeSpace(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE_SPACE> spaces, bool noMinimumSize,
                           std::uint32_t blockSize);

bool PCK_IsBrantServerRomb(const FSAAPI_CONTEXT& c);
bool PCK_IsBrantServerLegacy(const FSAAPI_CONTEXT& c);

// ---- Nothing in the system calls this ----

bool PCK_HasNoHostDriver(const FSAAPI_CONTEXT& c);
