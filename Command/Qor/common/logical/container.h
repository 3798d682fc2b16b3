// What creating, deleting and reshaping logical drives have in common.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"

// Argument of RirContainer with code 30: of which snapshot source, and the answer, a bit for each snapshot slot in use.
#pragma pack(push, 4)
struct SnapshotSlots {
    tag_RIR_CONTAINER container;
    std::uint64_t used;
};
#pragma pack(pop)

// What the controller says of the logical drive; throws the status of a failed query.
RIR_CONTAINER_INFO_EXTND infoOf(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id);

// Numbers are given anew when drives are deleted and made: throws RIR_STS_CONTAINER_NOT_FOUND when another logical drive has the id's
// number now. An id without a UID means whatever has the number.
void checkIdentity(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id);

// Runs a command before which the host must let go of the drive, and leaves the drive to the host when it fails. A command that the
// controller has accepted stays a success, whatever the host makes of it.
template <class Command>
void withoutHost(FSAAPI_CONTEXT& c, std::uint32_t number, bool force, Command&& command) {
    auto removal = RirPrepareCtrForRemoval(c, number, force);
    const RIR_STATUS status = attempt(command);
    attempt([&] { RirCtrRemovalComplete(c, status != RIR_STS_SUCCESS, std::move(removal)); });
    must(status);
}

// A logical drive of the snapshot, by its number, where one that the host knows goes before a leg, or by its handle, which is its UID; null
// when there is none (lists.cpp).
const RirQorIoLogDevInfo* logDevOfNumber(const RirQorIoAdapterConfig& config, std::uint32_t number);
const RirQorIoLogDevInfo* logDevOfHandle(const RirQorIoAdapterConfig& config, std::uint32_t handle);

inline constexpr std::uint32_t isSsdCache = 1 << 22; // in flags1 of a logical drive's record

// Numbers that the host does not see belong to the controller: to legs, to drives that are being reconfigured, to its SSD cache. A change
// that was cut off can leave a drive of the user there, which no report shows. Gives each of them the lowest free number; `wanted` are
// drives that the caller names, and stay.
void bringBackHidden(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> wanted = {});

// ---- Creating (create.cpp) ----

// A number that no logical drive has, neither in the controller nor on a drive; searched upwards, or from the highest down.
// RIR_STS_NO_MORE_CONTAINERS when all are taken. With `localOnly`, partitions on drives that are not attached here do not count.
std::uint32_t CT_GetNextFreeContainer(FSAAPI_CONTEXT& c, bool fromTop, bool localOnly);
std::vector<std::uint32_t> freeNumbers(FSAAPI_CONTEXT& c, bool fromTop, bool localOnly, std::size_t count);
// Whether a logical drive has the number, or, with a UID, whether a partition has that.
bool CT_PhantomOrRealExists(FSAAPI_CONTEXT& c, std::uint32_t number, bool localOnly, std::uint32_t uid = 0);

// The checks before a logical drive is made: stripe size (KiB become bytes), member count, room in the partition table.
void checkCreation(FSAAPI_CONTEXT& c, std::uint32_t& stripeSize, std::uint32_t memberCount);
// The blocks that RAID 6 has for data on so many members; RIR_STS_GENERAL_FAILURE when the controller has no layout for them.
std::uint64_t CT_GetRaid6Size(const FSAAPI_CONTEXT& c, std::uint32_t members, std::uint64_t memberBytes, std::uint32_t blockSize);
_ContainerCreationInfo CT_GenCreateInfo(FSAAPI_CONTEXT& c);
bool wasCreated(std::uint32_t firmwareResult); // by one of the commands that make logical drives

// Whether a logical drive can be made of others: all must be of one type (RIR_STS_INVALID_CONTAINER_LIST), and mirrors have at most 48
// members together (RIR_STS_TOO_MANY_ELEMENTS).
void CheckMContainerValidity(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> drives);

// ---- Deleting (delete.cpp) ----

// Ends the tasks of the API itself on a logical drive and on those that it has to do with.
void EndAllApiTasksOnContainer(FSAAPI_CONTEXT& c, std::uint32_t number);

// Dead partitions; start and count in blocks of the drive. RIR_STS_PARTITION_LOCKED when a partition is locked, RIR_STS_PARTITION_NOT_FOUND
// when none is there.
void CT_ClearDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count);
void CT_RemoveDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle,
                             const RIR_PARTITION* only = nullptr); // RIR_STS_DEAD_PARTITION_LOCKED when locked
void CT_SetDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle);
void CT_SetDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count);

// The logical drives that have partitions on the disks: those that do not outlive them, and the others.
struct DrivesOnDisks {
    std::vector<tag_RIR_CONTAINER> toDelete, others;
};
DrivesOnDisks CT_FindContainersToDeleteByDisk(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> disks);
