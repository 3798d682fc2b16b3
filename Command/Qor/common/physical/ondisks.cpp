// Finds the logical drives on physical ones, from the highest level down, and removes them.
#include "Command/Qor/common/physical/ondisks.h"

#include <algorithm>
#include <optional>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {

using Element = RIR_PARTITION_CACHE_ELEMENT;

// A logical drive that has partitions on the disks searched.
struct Found {
    tag_RIR_CONTAINER id; // of the first level
    tag_RIR_CONTAINER top;
    std::uint32_t type = 0;
    std::uint32_t lostMembers = 0;
    bool keep = false;
    bool handled = false;

    bool outlivesItsLosses() const {
        if (isRedundant(type)) return lostMembers <= 1;
        return type != FW_TYPE_VOLUME && type != FW_TYPE_STRIPE && type != FW_TYPE_PASS_THROUGH;
    }
};

std::uint32_t membersLostElsewhere(const Partition& p) {
    std::uint32_t lost = 0;
    for (std::uint32_t member = 0; member < 32; ++member) lost += (p.dead >> member & 1) != 0 && member != p.primaryOffset;
    if (lost == 0 && (p.state & 0x40) != 0 && (hasParity(p.primaryType) || (isMirror(p.primaryType) && (p.dead & 1) != 0))) lost = 1;
    return lost;
}

// The highest logical drive that the partition belongs to.
tag_RIR_CONTAINER topOf(FSAAPI_CONTEXT& c, const Partition& p, tag_RIR_CONTAINER id) {
    const auto uidOf = [&](std::uint32_t which) {
        std::uint32_t uid = 0;
        attempt([&] { uid = CT_GetContainerUIDFromPartition(c, p, which); });
        return uid;
    };
    if (p.secondaryType != 0) id = {p.secondaryNumber, uidOf(1), p.serial[0]};
    if (p.morphPartnerLink != p.morphDestinationLink) id = {p.morphPartnerLink, uidOf(2), p.serial[0]};
    if (p.snapshotLink1 != p.snapshotLink2) {
        const std::uint32_t own = p.secondaryType != 0 ? p.secondaryNumber : p.primaryNumber;
        const std::uint32_t number = p.snapshotMemberLink2 == own ? p.snapshotLink2 : p.snapshotLink1;
        id = {number, CTGetUid(c, number), p.serial[0]};
    }
    return id;
}

void CT_AddToFindList(FSAAPI_CONTEXT& c, std::vector<Found>& list, const Element& element) {
    const Partition& p = element.partition;
    auto entry = std::ranges::find_if(
        list, [&](const Found& known) { return known.id.number == p.primaryNumber && known.id.controllerSerial == p.serial[0]; });
    if (entry == list.end()) {
        entry = list.insert(entry, Found{});
        entry->lostMembers = membersLostElsewhere(p);
    }
    entry->id = {p.primaryNumber, 0, p.serial[0]};
    attempt([&] { entry->id.uid = CT_GetContainerUIDFromPartition(c, p, 0); });
    entry->top = topOf(c, p, entry->id);
    entry->type = p.primaryType;
    entry->keep = (element.partition.flags & 1) != 0; // configured
    ++entry->lostMembers;
}

} // namespace

DrivesOnDisks CT_FindContainersToDeleteByDisk(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> disks) {
    const RirApiEntryExit trace("CT_FindContainersToDeleteByDisk");
    const auto cache = CT_UpdateCache(c);
    std::vector<Found> list;
    for (const Element& element : cache->own()) {
        const bool onDisks = std::ranges::any_of(
            disks, [&](const RIR_STORAGE_DEVICE& disk) { return SCSI_GetInternalID(c, disk) == element.partition.drive; });
        if (!onDisks || liesOnLogicalDrive(element.partition)) continue;
        if (element.kind == kindSPC || element.kind == kindDSP || CT_IsConflictingPartition(*cache, element)) continue;
        CT_AddToFindList(c, list, element);
    }
    for (Found& entry : list) entry.keep = entry.keep && entry.outlivesItsLosses();
    for (std::size_t i = 0; i < list.size(); ++i) {
        for (std::size_t j = i + 1; j < list.size(); ++j) {
            if (list[i].top.number != list[j].top.number || list[i].top.controllerSerial != list[j].top.controllerSerial) continue;
            list[j].handled = true;
            list[i].keep = list[i].keep && list[j].keep;
        }
    }
    DrivesOnDisks drives;
    for (const Found& entry : list) {
        if (!entry.handled) (entry.keep ? drives.others : drives.toDelete).push_back(entry.top);
    }
    return drives;
}

void PCK_CheckAndRemoveActiveCtrs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, bool allowRemove, bool force) {
    const RirApiEntryExit trace("PCK_CheckAndRemoveActiveCtrs");
    CT_InvalidateCache(c);
    RIR_STORAGE_DEVICE device;
    SCSI_GetStandardID(c, device, deviceHandle);
    std::optional<tag_RIR_CONTAINER> last;
    for (;;) {
        const auto drives = CT_FindContainersToDeleteByDisk(c, {&device, 1}).toDelete;
        if (drives.empty()) return;
        tag_RIR_CONTAINER first = drives.front();
        if (!allowRemove || last == first) throw RIR_STS_DISK_IN_USE; // a drive that comes again could not be removed
        last = first;
        must(RirContainer(c.asHandle(), &first, force ? RIR_CO_DELETE_UNCONDITIONAL : RIR_CO_DELETE_IN_USE, nullptr));
    }
}
