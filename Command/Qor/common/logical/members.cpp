// Information about one logical drive and about the pieces of drives that it consists of.
#include <algorithm>
#include <cstring>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/logical/raidtypes.h"
#include "Command/Qor/common/logical/record.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {

// The list that belongs to the snapshot: looking at each disk of the host, say, takes longer than a request. Without a snapshot it is read
// each time.
template <class T, class Read>
std::shared_ptr<const ListOfConfig<T>> listFor(const std::shared_ptr<const RirQorIoAdapterConfig>& config, Snapshot<ListOfConfig<T>>& kept,
                                               Read&& read) {
    auto list = kept.get();
    // A kept list serves only while it was made for the very snapshot that the caller holds; after
    // a change of configuration it is read anew. A null config passes over the kept list, even one
    // that was stored under null.
    if (!list || !config || list->config != config) {
        list = std::make_shared<const ListOfConfig<T>>(config, read());
        kept.set(list);
    }
    return list;
}

// The logical drive with the container's number; with `next` the one after it, from number 0 without a container. When the driver does
// not tell what the host makes of it, the whole stays as it was known, and the failure is returned.
RIR_STATUS containerInfo(FSAAPI_CONTEXT& c, bool next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO_EXTND& info) {
    if (!c.supported(SUPP_NEWER_COMMANDS)) throw RIR_STS_NOT_SUPPORTED;
    if (!container && !next) throw RIR_STS_BAD_PARAMETER;
    const auto config = qorIoConfig(c);
    if (!config) return RIR_STS_NO_MORE_CONTAINERS;

    // With `next` the search starts one above the given number and climbs over gaps up to the
    // highest number. If drives 0 and 3 exist, the one after 0 is looked for at 1 and 2 and found
    // at 3.
    std::uint32_t number = container ? container->number + next : 0;
    const RirQorIoLogDevInfo* device = logDevOfNumber(*config, number);
    while (!device && next && ++number <= c.info.highestContainerNumber) device = logDevOfNumber(*config, number);
    if (!device && !next) must(config->unreadLogDevs); // it may be one of those
    if (!device) return RIR_STS_NO_MORE_CONTAINERS;

    // A status thrown in here comes back as a value, so a failure halfway, which may leave `info`
    // partly filled, leads to the fallback below. Storing the record is the last step, so a partly
    // filled one is not kept.
    const RIR_STATUS status = attempt([&] {
        if (device->offline()) {
            CT_ConvertCtrInfo(c, device->record, info);
        } else {
            CT_ConvertOnlineCtrInfo(c, *config, *device, info);
        }
        copyText(info.deviceFile, faos_ContainerSpecialFile(c, info.id.number, listFor(config, c.hostDisks, faux_HostDisks)->entries));
        const std::lock_guard lock(c.containers.mutex);
        // Records of drives that the configuration no longer has are dropped here, or the map
        // would keep growing with handles that are gone.
        std::erase_if(c.containers.records, [&](const auto& known) { return !logDevOfHandle(*config, known.first); });
        // The key is the handle and not the number, so a drive that was moved to another number
        // still finds its record.
        c.containers.records.insert_or_assign(device->record.hLogDev, info);
    });
    if (status == RIR_STS_SUCCESS) return status;
    const std::lock_guard lock(c.containers.mutex);
    const auto last = c.containers.records.find(device->record.hLogDev);
    // There is no earlier record to show instead, so the caller gets the failure and no data.
    if (last == c.containers.records.end()) throw status;
    info = last->second;
    // The kept record may still carry the number that the drive had when it was stored.
    info.id.number = number;
    return status;
}

} // namespace

// Unlike RirGetContainerInfo this can fill `info` and still return a failure, namely when the last
// known record had to stand in. The answer is built in a local first, so a status thrown on the
// way leaves the caller's buffer as it was.
RIR_STATUS RirGetContainerInfo2(void* handle, int next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO_EXTND* info,
                                std::uint32_t size) {
    return entry<Gate::Read>("RirGetContainerInfo2", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        if (size < containerInfoSize(0)) throw RIR_STS_BUFFER_TOO_SMALL;
        RIR_CONTAINER_INFO_EXTND found{};
        const RIR_STATUS status = containerInfo(c, next != 0, container, found);
        if (status == RIR_STS_NO_MORE_CONTAINERS) return status;
        constexpr std::size_t membersAt = sizeof found - sizeof found.members;
        // Room for the fixed part is not enough: a drive of 3 members needs membersAt plus 3
        // partitions. The copy below is then cut to the buffer or to the structure, whichever is
        // smaller.
        if (membersAt + found.memberCount * sizeof(RIR_PARTITION) > size) throw RIR_STS_BUFFER_TOO_SMALL;
        std::memcpy(static_cast<void*>(info), &found, std::min<std::size_t>(size, sizeof found));
        return status;
    });
}

RIR_STATUS RirGetContainerInfo(void* handle, int next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO* info, std::uint32_t size) {
    return entry<Gate::Read>("RirGetContainerInfo", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::size_t membersAt = sizeof *info - sizeof info->members;
        if (!info) throw RIR_STS_BAD_PARAMETER;
        if (size < membersAt + sizeof(RIR_PARTITION)) throw RIR_STS_BUFFER_TOO_SMALL;
        RIR_CONTAINER_INFO_EXTND found{};
        // A last known record that containerInfo returns together with a failure is not handed out
        // here; the failure wins.
        must(containerInfo(c, next != 0, container, found));
        const std::size_t members = found.memberCount * sizeof(RIR_PARTITION);
        if (membersAt + members > size) throw RIR_STS_BUFFER_TOO_SMALL;
        // The part that both structures share is assigned as a whole, and the members follow
        // separately. Places beyond memberCount in the caller's buffer are not written.
        static_cast<RIR_CONTAINER_INFO_HEAD&>(*info) = found;
        std::memcpy(static_cast<void*>(info->members), found.members, members);
    });
}

RIR_STATUS RirGetRirPartitionInfo(void* handle, int, const RIR_PARTITION* member, RIR_PARTITION_INFO* info) {
    return entry<Gate::Read>("RirGetRirPartitionInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!member || !info) throw RIR_STS_BAD_PARAMETER;
        const auto table = listFor(qorIoConfig(c), c.partitionTable, [&] { return CT_GetPartitionsInMemory(c); });
        const std::uint32_t deviceHandle = SCSI_GetInternalID(c, member->device);
        const std::uint32_t slice = CT_GetSliceFromDriveHandle(c, deviceHandle);
        const auto& entries = table->entries;
        // The table may also list what drives had before. Such an entry counts only for a logical drive that has no configured one.
        const auto isConfigured = [&](std::uint32_t number) {
            return std::ranges::any_of(entries, [&](const Partition& entry) {
                return entry.serial[0] != 0 && entry.isConfigured() && entry.primaryNumber == number;
            });
        };
        const auto findAt = [&](std::uint64_t start, bool configured) {
            // An entry must lie on the same drive and begin at the same block. A start of 0
            // matches nothing, as it would otherwise meet unused entries.
            return std::ranges::find_if(entries, [&](const Partition& entry) {
                return entry.serial[0] != 0 && entry.drive == slice && start != 0 && entry.start == start &&
                       (configured ? entry.isConfigured() : !isConfigured(entry.primaryNumber));
            });
        };
        const std::uint32_t blockSize = blockSizeOf(c, deviceHandle);
        auto found = entries.end();
        // Configured entries are tried with both block sizes before leftovers get a chance. Byte
        // 1048576 is block 256 in blocks of 4096 but block 2048 in blocks of 512, so the unit
        // decides which entry matches.
        for (const bool configured : {true, false}) {
            for (const std::uint32_t unit : {blockSize, smallBlock}) { // whatever the drive has
                if (found == entries.end()) found = findAt(bytesToBlocks(member->start, unit), configured);
            }
        }
        if (found == entries.end()) throw RIR_STS_PARTITION_NOT_FOUND;

        *info = {};
        // A dead partition that is being built counts as rebuilding; one that is not dead counts
        // as serving, whether or not it is being built.
        info->rirPartitionType = !isDead(*found) ? info->serving : found->isBeingBuilt() ? info->rebuilding : info->dead;
        info->rirPrimaryContainerType = CT_GetRirCtrType(found->primaryType);
        info->rirPrimaryContainerNum = found->primaryNumber;
        info->rirSecondaryContainerType = CT_GetRirCtrType(found->secondaryType);
        info->rirSecondaryContainerNum = found->secondaryNumber;
        info->rirReadOnly = found->readOnly;
    });
}
