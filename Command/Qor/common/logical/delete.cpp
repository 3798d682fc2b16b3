// Deleting several logical drives at once, and dead partitions.
#include "Command/Qor/common/logical/delete.h"

#include <algorithm>
#include <utility>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "storlib/util/Blocks.h"

namespace {

using Element = RIR_PARTITION_CACHE_ELEMENT;

bool isLocked(const Element& element) { return (element.partition.flags & 0x80000000) != 0; }
bool isConfigured(const Element& element) { return (element.partition.flags & 1) != 0; }

// The partitions on a device with this place and size; RIR_STS_PARTITION_LOCKED when one of them is locked, RIR_STS_PARTITION_NOT_FOUND
// when there is none.
std::vector<Element> partitionsAt(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count) {
    const auto cache = CT_UpdateCache(c);
    std::vector<Element> found;
    for (const Element& element : cache->elements) {
        if (element.partition.drive != deviceHandle || element.partition.start != start || element.partition.count != count) continue;
        if (isLocked(element)) throw RIR_STS_PARTITION_LOCKED;
        found.push_back(element);
    }
    if (found.empty()) throw RIR_STS_PARTITION_NOT_FOUND;
    return found;
}

void setDead(FSAAPI_CONTEXT& c, const Element& element) { CT_SetDead(c, element.partition.primaryNumber, element.partition.member); }

void waitForFailure() { faos_Sleep(5000); } // the controller takes its time to fail a member

// The drive itself, last, and the logical drives right below it.
std::vector<std::uint32_t> GetContainerTree(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::vector<std::uint32_t> tree;
    cttype record, member;
    std::uint32_t type;
    if (CT_GetContainer(c, number, record, type)) {
        for (std::size_t i = 0; i < std::min<std::size_t>(record.entries, std::size(record.partition)); ++i) {
            if (record.partition[i] == 0) continue;
            const Partition partition = CT_GetPartitionInMemory(c, record.partition[i]);
            if (liesOnLogicalDrive(partition) && CT_GetContainer(c, partition.drive, member, type)) tree.push_back(partition.drive);
        }
    }
    tree.push_back(number);
    return tree;
}

} // namespace

void EndAllApiTasksOnContainer(FSAAPI_CONTEXT& c, std::uint32_t number) {
    const RirApiEntryExit trace("EndAllApiTasksOnContainer");
    constexpr std::uint32_t jobFormatNtfs = 300, jobFormatFat = 301, jobUpdateSnapshot = 302;
    constexpr int stop = 2;
    const RIR_CONTAINER_INFO_EXTND info = infoOf(c, {number, 0, c.serial()});
    std::vector<std::uint32_t> drives;
    const auto add = [&](std::uint32_t drive) {
        if (drive == 0xFFFFFFFF) return;
        const auto tree = GetContainerTree(c, drive);
        drives.insert(drives.end(), tree.begin(), tree.end());
    };
    add(info.morphSource.number);
    add(info.morphDestination.number);
    add(info.morphCopy.number);
    add(info.morphTemp.number);
    add(info.morphSpare.number);
    add(info.morphPartner.number);
    const bool snapshot = info.type == RIR_TYPE_SNAPSHOT_RW || info.type == RIR_TYPE_SNAPSHOT_RO;
    if (snapshot || drives.empty()) add(number);
    if (snapshot) add(info.members[0].container().number);

    for (const std::uint32_t drive : drives) {
        for (const AifJobDesc& job : jobsOf(c, AifReqJobsForCtr, drive)) {
            if (job.type != jobFormatNtfs && job.type != jobFormatFat && job.type != jobUpdateSnapshot) continue;
            if (RirTask(c.asHandle(), job.id, stop) != RIR_STS_SUCCESS) continue;
            RirWaitForTaskComplete(c.asHandle(), job.id, nullptr, nullptr);
            faos_Sleep(1000);
        }
    }
}

void CT_ClearDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count) {
    const RirApiEntryExit trace("CT_ClearDeadPartition");
    for (const Element& element : partitionsAt(c, deviceHandle, start, count)) CT_PartitionEntryZero(c, element.partition.number);
    CT_ReConfig(c, 0);
}

void CT_RemoveDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, const RIR_PARTITION* only) {
    const RirApiEntryExit trace("CT_RemoveDeadPartitions");
    const auto cache = CT_UpdateCache(c);
    const std::uint32_t blockSize = blockSizeOf(c, deviceHandle);
    std::vector<std::uint32_t> entries;
    bool locked = false;
    for (const Element& element : cache->onDrive(deviceHandle)) {
        const Partition& p = element.partition;
        const bool dead = p.primaryOffset < 32 && (p.dead >> p.primaryOffset & 1) != 0;
        if (!dead && (element.kind != kindBTH || isConfigured(element))) continue;
        if (isLocked(element)) {
            locked = true;
            continue;
        }
        if (element.kind == kindDED) throw RIR_STS_INVALID_DEVICE;
        if (!only || (only->start == blocksToBytes(p.start, blockSize) && only->size == blocksToBytes(p.count, blockSize)))
            entries.push_back(p.number);
    }
    for (const std::uint32_t entry : entries) CT_PartitionEntryZero(c, entry);
    CT_ReConfig(c, 0);
    if (locked) throw RIR_STS_DEAD_PARTITION_LOCKED;
}

void CT_SetDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    const RirApiEntryExit trace("CT_SetDeadPartitions");
    const auto cache = CT_UpdateCache(c);
    bool locked = false;
    for (const Element& element : cache->onDrive(deviceHandle)) {
        if (element.kind != kindBTH) continue;
        if (isLocked(element)) {
            locked = true;
        } else {
            setDead(c, element);
        }
    }
    waitForFailure();
    if (locked) throw RIR_STS_PARTITION_LOCKED;
}

void CT_SetDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count) {
    const RirApiEntryExit trace("CT_SetDeadPartition");
    for (const Element& element : partitionsAt(c, deviceHandle, start, count)) setDead(c, element);
    waitForFailure();
}

RIR_STATUS deletePhantomContainerPartitions(void* handle, std::uint32_t number) {
    return entry<Gate::Write>("deletePhantomContainerPartitions", handle, [&](FSAAPI_CONTEXT& c) {
        RIR_GENERAL_INFO2 refreshed;
        RirGetGeneralInformation2Ex(handle, 0, &refreshed, 0);
        const auto cache = CT_UpdateCache(c);
        bool any = false;
        if (number > hostLimit(c)) {
            for (const Element& element : cache->of(number)) {
                CT_ClearDeadPartition(c, element.partition.drive, element.partition.start, element.partition.count);
                any = true;
            }
        }
        if (!any) throw RIR_STS_CONTAINER_NOT_FOUND;
    });
}

RIR_STATUS RirDeleteMultipleContainer(void* handle, tag_RIR_CONTAINER* list, std::uint32_t* count) {
    return entry<Gate::Write>("RirDeleteMultipleContainer", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint8_t asked = 2;
        MultipleDelete record{};
        if (!list || !count || *count > std::size(record.uid)) throw RIR_STS_BAD_PARAMETER;
        const std::span drives(list, *count);
        record.count = *count;
        for (std::size_t i = 0; i < drives.size(); ++i) {
            record.uid[i] = drives[i].uid;
            record.status[i] = asked;
        }
        const CtReply reply = CT_SendReceiveFIB(c, CT_DELETE_CONTAINERS, {}, bytesOf(std::as_const(record)), bytesOf(record));
        CT_InvalidateCache(c);
        std::ranges::fill(drives, tag_RIR_CONTAINER{});
        if (reply.result == CT_RES_DESTROYED) {
            *count = 0;
            return RIR_STS_ALL_DELETED;
        }
        for (std::size_t i = 0; i < std::min<std::size_t>(record.count, drives.size()); ++i) drives[i].uid = record.uid[i];
        if (record.count <= *count) *count = record.count;
        return RIR_STS_NOT_ALL_DELETED;
    });
}
