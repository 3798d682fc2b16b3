// Information about one logical drive and about the pieces of drives that it consists of.
#include <algorithm>
#include <cstring>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/logical/raidtypes.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {

// What a table is read with, and belongs to: it is read once for each configuration snapshot.
using Config = std::shared_ptr<const RirQorIoAdapterConfig>;

// The disks of the host: looking at each takes longer than a request.
struct DiskTable {
    Config config;
    std::vector<HostDisk> disks;
};

// The controller's partition table.
struct PartitionTable {
    Config config;
    std::vector<Partition> entries;
};

// The table that belongs to the snapshot; without a snapshot it is read each time.
template <class Table, class Read>
std::shared_ptr<const Table> madeWith(const FSAAPI_CONTEXT& c, const Config& config, Read&& read) {
    auto& kept = c.part<Snapshot<Table>>();
    auto table = kept.get();
    if (!table || !config || table->config != config) {
        table = std::make_shared<const Table>(Table{config, read()});
        kept.set(table);
    }
    return table;
}

// The logical drive with the container's number; with `next` the one after it, from number 0 without a container. False when
// there is none.
bool containerInfo(FSAAPI_CONTEXT& c, bool next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO_EXTND& info) {
    if (!c.supported(SUPP_NEWER_COMMANDS)) throw RIR_STS_NOT_SUPPORTED;
    if (!container && !next) throw RIR_STS_BAD_PARAMETER;
    const auto config = qorIoConfig(c);
    if (!config) return false;

    std::uint32_t number = container ? container->number + next : 0;
    const RirQorIoLogDevInfo* device = logDevOfNumber(*config, number);
    while (!device && next && ++number <= c.info.highestContainerNumber) device = logDevOfNumber(*config, number);
    if (!device && !next) must(config->unreadLogDevs); // it may be one of those
    if (!device) return false;

    if (device->offline()) {
        CT_ConvertCtrInfo(c, device->record, info);
    } else {
        CT_ConvertOnlineCtrInfo(c, *config, *device, info);
    }
    copyText(info.deviceFile, faos_ContainerSpecialFile(c, info.id.number, madeWith<DiskTable>(c, config, faux_HostDisks)->disks));
    return true;
}

// The firmware type of the logical drive that a partition lies on; 0 for a partition on a physical drive and for a missing drive.
std::uint32_t typeBelow(FSAAPI_CONTEXT& c, const Partition& partition) {
    cttype below;
    std::uint32_t type = 0;
    return liesOnLogicalDrive(partition) && CT_GetContainer(c, partition.drive, below, type) ? type : 0;
}

} // namespace

RIR_STATUS RirGetContainerInfo2(void* handle, int flags, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO_EXTND* info,
                                std::uint32_t size) {
    return entry<Gate::Read>("RirGetContainerInfo2", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        if (size < 640) throw RIR_STS_BUFFER_TOO_SMALL;
        RIR_CONTAINER_INFO_EXTND found{};
        if (!containerInfo(c, flags != 0, container, found)) return RIR_STS_NO_MORE_CONTAINERS;
        constexpr std::size_t membersAt = sizeof found - sizeof found.members;
        if (membersAt + found.memberCount * sizeof(RIR_PARTITION) > size) throw RIR_STS_BUFFER_TOO_SMALL;
        std::memcpy(static_cast<void*>(info), &found, std::min<std::size_t>(size, sizeof found));
        return RIR_STS_SUCCESS;
    });
}

RIR_STATUS RirGetContainerInfo(void* handle, int flags, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO* info, std::uint32_t size) {
    return entry<Gate::Read>("RirGetContainerInfo", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::size_t membersAt = sizeof *info - sizeof info->members;
        if (!info) throw RIR_STS_BAD_PARAMETER;
        if (size < membersAt + sizeof(RIR_PARTITION)) throw RIR_STS_BUFFER_TOO_SMALL;
        RIR_CONTAINER_INFO_EXTND found{};
        if (!containerInfo(c, flags != 0, container, found)) throw RIR_STS_NO_MORE_CONTAINERS;
        const std::size_t members = found.memberCount * sizeof(RIR_PARTITION);
        if (membersAt + members > size) throw RIR_STS_BUFFER_TOO_SMALL;
        static_cast<RIR_CONTAINER_INFO_HEAD&>(*info) = found;
        std::memcpy(static_cast<void*>(info->members), found.members, members);
    });
}

RIR_STATUS RirGetRirPartitionInfo(void* handle, int, const RIR_PARTITION* member, RIR_PARTITION_INFO* info) {
    return entry<Gate::Read>("RirGetRirPartitionInfo", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t serving = 1, rebuilding = 3, dead = 4, beingBuilt = 0x40;
        if (!member || !info) throw RIR_STS_BAD_PARAMETER;
        const auto table =
            madeWith<PartitionTable>(c, qorIoConfig(c), [&] { return CT_GetPartitionsInMemory(c, CT_GetPartitionTableSize(c)); });
        const std::uint32_t deviceHandle = SCSI_GetInternalID(c, member->device);
        const std::uint32_t slice = CT_GetSliceFromDriveHandle(c, deviceHandle);
        const std::uint64_t start = bytesToBlocks(member->start, blockSizeOf(c, deviceHandle));
        const auto found = std::ranges::find_if(table->entries, [&](const Partition& entry) {
            return entry.serial[0] != 0 && entry.drive == slice && start != 0 && entry.start == start;
        });
        if (found == table->entries.end()) throw RIR_STS_PARTITION_NOT_FOUND;

        *info = {};
        const bool isDead = found->primaryOffset < 32 && found->dead >> found->primaryOffset & 1;
        info->rirPartitionType = !isDead ? serving : found->state & beingBuilt ? rebuilding : dead;
        info->rirPrimaryContainerType = CT_GetRirCtrType(found->primaryType);
        info->rirPrimaryContainerNum = found->primaryNumber;
        info->rirSecondaryContainerType = CT_GetRirCtrType(found->secondaryType);
        info->rirSecondaryContainerNum = found->secondaryNumber;
        info->rirReadOnly = found->readOnly;
    });
}

std::uint32_t GetExtendedType(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t classicType, const cttype& record) {
    const RirApiEntryExit trace("GetExtendedType");
    if (classicType == FW_TYPE_SNAPSHOT_RW ||
        classicType == FW_TYPE_SNAPSHOT_RO) { // snapshots are of the type of the drive that they are tied to
        const std::uint32_t tied = record.word(classicType == FW_TYPE_SNAPSHOT_RW ? cttype::original : cttype::partner);
        cttype other;
        std::uint32_t type;
        if (tied == number || !CT_GetContainer(c, tied, other, type)) return RIR_TYPE_SNAPSHOT_RO;
        return type == FW_TYPE_SNAPSHOT_RW || type == FW_TYPE_SNAPSHOT_RO ? std::uint32_t{RIR_TYPE_SNAPSHOT_RO}
                                                                          : GetExtendedType(c, tied, type, other);
    }
    if (classicType != FW_TYPE_VOLUME && classicType != FW_TYPE_STRIPE) return classicRaidType(classicType, NamedIn::records).api;

    // Volumes and stripes are named after the logical drives that they lie on, which must all be of one type.
    const std::uint32_t below = typeBelow(c, CT_GetPartitionInMemory(c, record.partition[0]));
    if (below == 0) return classicType == FW_TYPE_VOLUME ? RIR_TYPE_VOLUME : RIR_TYPE_STRIPE;
    const std::size_t count = std::min<std::size_t>(record.entries, std::size(record.partition));
    for (std::size_t i = 1; i < count; ++i) {
        if (typeBelow(c, CT_GetPartitionInMemory(c, record.partition[i])) != below) return RIR_TYPE_UNKNOWN;
    }
    const RaidType& legs = classicRaidType(below, NamedIn::records);
    return classicType == FW_TYPE_VOLUME ? legs.volumeOver : legs.stripeOver;
}
