// Checks of arguments and of the state of drives, which every operation makes before it changes the configuration.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "storlib/os/faos.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;
enum AifCommand : std::uint32_t;

// Conditions of a logical drive that a caller refuses, joined with |. The first that holds, in the order of the test and not of the
// bits, gives the status written beside it.
namespace refuse {
// clang-format off
inline constexpr std::uint64_t singleLevel          = 0x2;          // 141
inline constexpr std::uint64_t multilevel           = 0x4;          // 107
inline constexpr std::uint64_t partOfMultilevel     = 0x8;          // 142
inline constexpr std::uint64_t readOnly             = 0x10;         // 143
inline constexpr std::uint64_t readWrite            = 0x20;         // 144
inline constexpr std::uint64_t taskRunning          = 0x40;         // 145
inline constexpr std::uint64_t notVolume            = 0x80;         // 151
inline constexpr std::uint64_t existing             = 0x100;        // 153
inline constexpr std::uint64_t brokenMirrorHalf     = 0x200;        // 172
inline constexpr std::uint64_t hiddenFromHost       = 0x400;        // 173
inline constexpr std::uint64_t mostMembers          = 0x800;        // 175
inline constexpr std::uint64_t notMirror            = 0x1000;       // 103
inline constexpr std::uint64_t notRedundant         = 0x2000;       // 180
inline constexpr std::uint64_t snapshot             = 0x4000;       // 186
inline constexpr std::uint64_t notSnapshot          = 0x8000;       // 185
inline constexpr std::uint64_t inUse                = 0x20000;      // 93
inline constexpr std::uint64_t clearing             = 0x40000;      // 205
inline constexpr std::uint64_t snapshotSource       = 0x80000;      // 212
inline constexpr std::uint64_t parity               = 0x100000;     // 223
inline constexpr std::uint64_t passThrough          = 0x1000000;    // 356
inline constexpr std::uint64_t noDeadPartition      = 0x8000000;    // 405
inline constexpr std::uint64_t reconfigurationHalf  = 0x10000000;   // 406
inline constexpr std::uint64_t netWare              = 0x20000000;   // 420
inline constexpr std::uint64_t locked               = 0x40000000;   // 42
inline constexpr std::uint64_t open                 = 0x1000000000; // 547
// clang-format on

// Any of these ends the test with success before most of the conditions above are looked at.
inline constexpr std::uint64_t nothingMore = 0xF02800000;
} // namespace refuse

// How many logical drives the host can see: numbers from here on are hidden.
std::uint32_t hostLimit(const FSAAPI_CONTEXT& c);

// The status of the first condition that holds, or success. `examined` becomes false when the drive could not be looked at; a
// request that fails on the way is thrown.
RIR_STATUS PCK_ContainerIsRet(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask, bool* examined = nullptr);
// Whether one of the conditions holds; false also for a drive that could not be looked at.
bool PCK_ContainerIs(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask);
void PCK_ThrowIfContainerIs(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask);

// Whether the host uses a logical drive in a way that forbids to change it.
constexpr bool holdsData(std::uint32_t usage) { return usage == 7 || usage == 8 || usage == 9 || usage == 11 || usage == RIR_CU_UX_OPEN; }

// The jobs of one object: AifReqJobsForCtr with a logical drive's number, AifReqJobsForScsi with a device handle.
std::vector<AifJobDesc> jobsOf(FSAAPI_CONTEXT& c, AifCommand request, std::uint32_t object);

// Whether a task runs on the physical device; the second form throws 270 then.
bool PCK_ScsiDeviceIs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
void PCK_ThrowIfScsiDeviceIs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
// Deletes the logical drives that stand on the device; 137 when that is not allowed.
void PCK_CheckAndRemoveActiveCtrs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, bool allowRemove, bool force);

// Stripe sizes in bytes. The first form takes 8 to 64 as KiB and writes the bytes back.
void PCK_ValidateUserChunkSize(const FSAAPI_CONTEXT& c, std::uint32_t& stripeSize);
void PCK_ValidateChunkSize(const FSAAPI_CONTEXT& c, std::uint32_t stripeSize, std::uint64_t size);

void PCK_ValidateChannelMode(const FSAAPI_CONTEXT& c, std::uint32_t mode, std::span<const RIR_STORAGE_DEVICE> devices);
void PCK_ValidateFreeSpace(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE_SPACE> spaces, bool noMinimumSize,
                           std::uint32_t blockSize);
void PCK_ValidateContainerDedicatedHotSpares(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& container,
                                             std::span<const RIR_STORAGE_DEVICE> spares);

bool PCK_HasNoHostDriver(const FSAAPI_CONTEXT& c);
bool PCK_IsBrantServerRomb(const FSAAPI_CONTEXT& c);
bool PCK_IsBrantServerLegacy(const FSAAPI_CONTEXT& c);
