// Finds the logical drives on physical ones, from the highest level down, and removes them.
#include "Command/Qor/common/physical/ondisks.h"

#include <algorithm>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {

// The highest logical drive that the partition belongs to.
tag_RIR_CONTAINER topOf(FSAAPI_CONTEXT& c, const Partition& p) {
    const auto idOf = [&](std::uint32_t number, std::uint32_t which) {
        tag_RIR_CONTAINER id{number, 0, p.serial[0]};
        attempt([&] { id.uid = CT_GetContainerUIDFromPartition(c, p, which); });
        return id;
    };
    if (p.snapshotLink1 != p.snapshotLink2) {
        const std::uint32_t own = p.secondaryType != 0 ? p.secondaryNumber : p.primaryNumber;
        const std::uint32_t number = p.snapshotMemberLink2 == own ? p.snapshotLink2 : p.snapshotLink1;
        return {number, CTGetUid(c, number), p.serial[0]};
    }
    if (p.morphPartnerLink != p.morphDestinationLink) return idOf(p.morphPartnerLink, 2);
    return p.secondaryType != 0 ? idOf(p.secondaryNumber, 1) : idOf(p.primaryNumber, 0);
}

bool isAmong(const std::vector<tag_RIR_CONTAINER>& drives, const tag_RIR_CONTAINER& drive) {
    return std::ranges::count(drives, drive.number, &tag_RIR_CONTAINER::number) != 0;
}

// The SSD cache is hidden from the host, and so is the old form of a logical drive that is reconfigured. New members belong to that, and
// have data which is nowhere else any more.
bool isReconfigured(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& drive) {
    if (drive.number >= hostLimit(c)) return !isOfSsdCache(c, drive.number);
    const bool showsAll = hostLimit(c) > c.info.highestContainerNumber; // then the number says nothing
    const auto config = showsAll ? qorIoConfig(c) : nullptr;
    if (!config) return false;
    if (config->unreadLogDevs != RIR_STS_SUCCESS || !logDevOfHandle(*config, drive.uid)) throw RIR_STS_DISK_IN_USE; // it may be one
    return std::ranges::any_of(config->logDevs, [&](const auto& other) { return other.reconfigures(drive.uid); });
}

// Some that are not written back.
bool olderPoolHoldsData(FSAAPI_CONTEXT& c) {
    if (!c.supported(SUPP_OLDER_POOL) || c.supported(SUPP_NEWER_POOL)) return false;
    const RIR_STATUS data = RirHasDirtyData(c.asHandle());
    return data != RIR_STS_TESSEL_CLEAN && data != RIR_STS_NOT_SUPPORTED;
}

// What belongs to the logical drives that the controller has. Beside it the table may still list members that they had before.
std::vector<Partition> membersOn(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> disks) {
    auto partitions = partitionsOn(c, slicesOfDevices(c, disks));
    std::erase_if(partitions, [](const Partition& partition) { return !partition.isConfigured(); });
    return partitions;
}

// Whether the host works with the logical drive. One that has failed serves nobody.
bool isServing(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& drive) {
    RIR_CONTAINER_INFO_EXTND info{};
    must(RirGetContainerInfo2(c.asHandle(), 0, &drive, &info, sizeof info));
    if (info.usage == RIR_CU_NOT_AVAILABLE) return false;
    return CT_GetContainerUsage(c, drive.number) == RIR_CU_UX_OPEN || faos_ContainerIsMounted(info.deviceFile);
}

} // namespace

DrivesOnDisks CT_FindContainersToDeleteByDisk(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> disks) {
    const RirApiEntryExit trace("CT_FindContainersToDeleteByDisk");
    const auto partitions = membersOn(c, disks);
    DrivesOnDisks found;
    for (const Partition& partition : partitions) {
        const tag_RIR_CONTAINER top = topOf(c, partition);
        const auto members = std::ranges::count(partitions, partition.primaryNumber, &Partition::primaryNumber);
        const bool goesOn = !isReconfigured(c, top) && outlivesLoss(partition, std::uint32_t(members));
        auto& drives = goesOn ? found.others : found.toDelete;
        if (!isAmong(drives, top)) drives.push_back(top);
    }
    std::erase_if(found.others, [&](const tag_RIR_CONTAINER& drive) { return isAmong(found.toDelete, drive); });
    return found;
}

void PCK_ThrowIfServing(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device) {
    if (olderPoolHoldsData(c)) PCK_ThrowIfInUse(c, {&device, 1}, 0); // refuses its drives
    for (const tag_RIR_CONTAINER& drive : CT_FindContainersToDeleteByDisk(c, {&device, 1}).toDelete) {
        if (isOfSsdCache(c, drive.number))
            PCK_ThrowIfInUse(c, {&device, 1}, useCached);
        else if (isReconfigured(c, drive) || isServing(c, drive))
            throw RIR_STS_DISK_IN_USE;
    }
}

void PCK_AwaitLoss(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device) {
    awaitShown(c, [&] {
        return std::ranges::all_of(membersOn(c, {&device, 1}),
                                   [](const Partition& member) { return isDead(member) || !isRedundant(member.primaryType); });
    });
}

void PCK_CheckAndRemoveActiveCtrs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, bool allowRemove, bool force) {
    using namespace refuse;
    const RirApiEntryExit trace("PCK_CheckAndRemoveActiveCtrs");
    RIR_STORAGE_DEVICE device;
    SCSI_GetStandardID(c, device, deviceHandle);
    auto drives = CT_FindContainersToDeleteByDisk(c, {&device, 1}).toDelete;
    if (!drives.empty() && !allowRemove) throw RIR_STS_DISK_IN_USE;
    for (const tag_RIR_CONTAINER& drive : drives) { // what keeps one of them must show before the first one goes
        PCK_ThrowIfContainerIs(c, drive.number, force ? 0 : open | locked | snapshotSource | taskRunning);
        RIR_CONTAINER_INFO_EXTND info;
        must(RirGetContainerInfo2(c.asHandle(), 0, &drive, &info, sizeof info)); // this handle may not have heard of it yet
        if (force) continue;
        if (faos_ContainerIsMounted(info.deviceFile)) throw RIR_STS_CONTAINER_OPEN;
        const bool hasFailed = info.usage == RIR_CU_NOT_AVAILABLE;
        if (!hasFailed && isReconfigured(c, drive)) throw RIR_STS_PART_OF_MORPH;
    }
    for (tag_RIR_CONTAINER& drive : drives)
        must(RirContainer(c.asHandle(), &drive, force ? RIR_CO_DELETE_UNCONDITIONAL : RIR_CO_DELETE_IN_USE, nullptr));
}
