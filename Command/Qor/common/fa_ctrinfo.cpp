// Information about one logical drive and about the pieces of drives that it consists of.
#include <algorithm>
#include <cstring>

#include "Command/Qor/common/ct_command.h"
#include "Command/Qor/common/ct_partition.h"
#include "Command/Qor/common/fa_config.h"
#include "Command/Qor/common/fa_context.h"
#include "Command/Qor/common/fa_entry.h"

namespace {

constexpr std::uint32_t typeUnknown = 22;
constexpr RIR_STATUS noMore = rirStatus(17);

const RirQorIoLogDevInfo* findNumber(const RirQorIoAdapterConfig& config, std::uint32_t number) {
    for (const bool topLevel : {true, false}) {
        for (const auto& device : config.logDevs) {
            if (device.topLevel() == topLevel && device.record.containerNum == number) return &device;
        }
    }
    return nullptr;
}

// The disks of the host when the configuration snapshot beside them was made: looking at each takes longer than a request.
struct DiskTable {
    std::shared_ptr<const RirQorIoAdapterConfig> config;
    std::vector<HostDisk> disks;
};

// The logical drive with the container's number; with `next` the one after it, from number 0 without a container. False when
// there is none.
bool containerInfo(FSAAPI_CONTEXT& c, bool next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO_EXTND& info) {
    if (!c.supported(0x8)) throw RIR_STS_NOT_SUPPORTED;
    if (!container && !next) throw RIR_STS_BAD_PARAMETER;
    const auto config = qorIoConfig(c);
    if (!config) return false;

    std::uint32_t number = container ? container->number + next : 0;
    const RirQorIoLogDevInfo* device = findNumber(*config, number);
    while (!device && next && ++number <= c.info.highestContainerNumber) device = findNumber(*config, number);
    if (!device && !next) must(config->unreadLogDevs); // it may be one of those
    if (!device) return false;

    if (device->offline()) {
        CT_ConvertCtrInfo(c, device->record, info);
    } else {
        CT_ConvertOnlineCtrInfo(c, *config, *device, info);
    }
    auto& table = c.part<DiskTable>(); // used under the adapter mutex only
    if (table.config != config) table = {config, faux_HostDisks()};
    copyText(info.deviceFile, faos_ContainerSpecialFile(c, info.id.number, table.disks));
    return true;
}

// The partition table as it was when the configuration snapshot beside it was made.
struct PartitionTable {
    std::shared_ptr<const RirQorIoAdapterConfig> config;
    std::vector<Partition> entries;
};

const PartitionTable& partitionTable(FSAAPI_CONTEXT& c) {
    auto& table = c.part<PartitionTable>(); // used under the adapter mutex only
    if (const auto config = qorIoConfig(c); !config || table.config != config) {
        table.entries = CT_GetPartitionsInMemory(c, CT_GetPartitionTableSize(c));
        table.config = config;
    }
    return table;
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
        if (!containerInfo(c, flags != 0, container, found)) return noMore;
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
        if (!containerInfo(c, flags != 0, container, found)) throw noMore;
        const std::size_t members = found.memberCount * sizeof(RIR_PARTITION);
        if (membersAt + members > size) throw RIR_STS_BUFFER_TOO_SMALL;
        static_cast<RIR_CONTAINER_INFO_HEAD&>(*info) = found;
        std::memcpy(static_cast<void*>(info->members), found.members, members);
    });
}

RIR_STATUS RirGetRirPartitionInfo(void* handle, int, const RIR_PARTITION* member, RIR_PARTITION_INFO* info) {
    return entry<Gate::Read>("RirGetRirPartitionInfo", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t serving = 1, rebuilding = 3, dead = 4, beingBuilt = 0x40;
        constexpr RIR_STATUS noSuchPartition = rirStatus(14);
        if (!member || !info) throw RIR_STS_BAD_PARAMETER;
        const PartitionTable& table = partitionTable(c);
        const std::uint32_t slice = sliceOfDevice(c, member->device);
        const std::uint64_t start = member->start / 512;
        const auto found = std::ranges::find_if(table.entries, [&](const Partition& entry) {
            return entry.serial[0] != 0 && entry.drive == slice && start != 0 && entry.start == start;
        });
        if (found == table.entries.end()) throw noSuchPartition;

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
    if (classicType == 5 || classicType == 6) { // snapshots are of the type of the drive that they are tied to
        const std::uint32_t tied = record.word(classicType == 5 ? 135 : 136);
        cttype other;
        std::uint32_t type;
        if (tied == number || !CT_GetContainer(c, tied, other, type)) return 6;
        return type == 5 || type == 6 ? 6 : GetExtendedType(c, tied, type, other);
    }
    if (classicType != 1 && classicType != 3) {
        return judge(classicType,
                     {{2, 1}, {4, 4}, {7, 16}, {8, 21}, {9, 9}, {10, 13}, {11, 14}, {12, 15}, {13, 11}, {15, 34}, {17, 40}, {18, 45}},
                     typeUnknown);
    }

    // Volumes and stripes are named after the logical drives that they lie on, which must all be of one type.
    const std::uint32_t below = typeBelow(c, CT_GetPartitionInMemory(c, record.partition[0]));
    if (below == 0) return classicType == 1 ? 3 : 2;
    const std::size_t count = std::min<std::size_t>(record.entries, std::size(record.partition));
    for (std::size_t i = 1; i < count; ++i) {
        if (typeBelow(c, CT_GetPartitionInMemory(c, record.partition[i])) != below) return typeUnknown;
    }
    if (classicType == 1) return judge(below, {{1, 20}, {2, 15}, {3, 17}, {4, 19}, {13, 18}, {15, 39}, {17, 44}, {18, 49}}, typeUnknown);
    return judge(below, {{2, 13}, {3, 14}, {4, 26}, {15, 37}, {18, 50}}, typeUnknown);
}
