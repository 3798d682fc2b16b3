// Fails members of logical drives, and clears away what failed members and deleted drives left in the partition table.
#include "Command/Qor/common/logical/deadpartitions.h"

#include <algorithm>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/ondisks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {

using Element = RIR_PARTITION_CACHE_ELEMENT;

// Fails partitions of logical drives, and removes the entries of those that are dead or left over.
// Both start from the cached partition table: partitionsAt finds entries by their exact place in
// blocks, setDead fails them by logical drive and member, and clearEntries removes them. A set top
// bit in the flags means locked. The functions for one place refuse a locked partition before they
// change anything, while those for a whole drive pass over it, handle the rest and report it at
// the end. clearEntries does not reconfigure the controller; its callers do that once afterwards.
bool isLocked(const Element& element) { return (element.partition.flags & 0x80000000) != 0; }

// The partitions on a device with this place and size; RIR_STS_PARTITION_LOCKED when one of them is locked, RIR_STS_PARTITION_NOT_FOUND
// when there is none.
std::vector<Element> partitionsAt(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count) {
    // The matches are copied out of the cache, so callers can go on using them after the table has
    // changed.
    const auto cache = CT_UpdateCache(c);
    std::vector<Element> found;
    for (const Element& element : cache->elements) {
        // Start and count must both match exactly; a partition that merely overlaps the place is
        // not found. Several entries can describe the same place, hence a list.
        if (element.partition.drive != deviceHandle || element.partition.start != start || element.partition.count != count) continue;
        if (isLocked(element)) throw RIR_STS_PARTITION_LOCKED;
        found.push_back(element);
    }
    if (found.empty()) throw RIR_STS_PARTITION_NOT_FOUND;
    return found;
}

void setDead(FSAAPI_CONTEXT& c, const Element& element) { CT_SetDead(c, element.partition.primaryNumber, element.partition.member); }

void waitForFailure() { faos_Sleep(5000); } // the controller takes its time to fail a member

} // namespace

void clearEntries(FSAAPI_CONTEXT& c, std::span<const Element> entries, bool inTable) {
    constexpr std::size_t mostSegments = 20; // of one command
    std::vector<QORIO_SEGMENT64_S> segments;
    for (const Element& element : entries) {
        const Partition& p = element.partition;
        // With the newer commands and `inTable` set, only kindDSK entries go by place; with
        // `inTable` false all of them do. Without these commands all go by number.
        if (c.supported(SUPP_NEWER_COMMANDS) && (!inTable || element.kind == kindDSK)) {
            segments.push_back({p.drive, 0, p.start, p.count});
        } else {
            // Removal by number happens at once, while the places are collected and sent after the
            // loop. A failure part way leaves the earlier entries removed.
            CT_PartitionEntryZero(c, p.number);
        }
    }
    // Sends the segments in portions: 45 of them go as 20, 20 and 5. Without segments no command
    // is sent.
    for (std::size_t i = 0; i < segments.size(); i += mostSegments) {
        CT_DeletePartitions(c, {segments.begin() + i, segments.begin() + std::min(i + mostSegments, segments.size())});
    }
}

void CT_ClearDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count) {
    const RirApiEntryExit trace("CT_ClearDeadPartition");
    // partitionsAt throws when nothing matches or a match is locked, so the controller is then
    // neither changed nor reconfigured.
    clearEntries(c, partitionsAt(c, deviceHandle, start, count));
    CT_ReConfig(c, 0);
}

void CT_RemoveDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, const RIR_PARTITION* only) {
    const RirApiEntryExit trace("CT_RemoveDeadPartitions");
    const auto cache = CT_UpdateCache(c);
    // `only` gives its place in bytes and the table in blocks, so the comparison below needs the
    // block size of this drive.
    const std::uint32_t blockSize = blockSizeOf(c, deviceHandle);
    std::vector<Element> entries;
    bool locked = false;
    for (const Element& element : cache->onDrive(deviceHandle)) {
        const Partition& p = element.partition;
        // Two sorts of entries go on: dead ones of whatever kind, and kindBTH entries that are not
        // configured.
        if (!isDead(p) && (element.kind != kindBTH || p.isConfigured())) continue;
        if (isLocked(element)) {
            locked = true;
            continue;
        }
        // Entries are only collected in this loop, so this exception leaves the table as it was.
        if (element.kind == kindDED) throw RIR_STS_INVALID_DEVICE;
        if (!only || (only->start == blocksToBytes(p.start, blockSize) && only->size == blocksToBytes(p.count, blockSize)))
            entries.push_back(element);
    }
    clearEntries(c, entries);
    CT_ReConfig(c, 0);
    // Thrown after the unlocked entries are gone: this status means that part of the work was
    // done.
    if (locked) throw RIR_STS_DEAD_PARTITION_LOCKED;
}

void CT_SetDeadPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    const RirApiEntryExit trace("CT_SetDeadPartitions");
    const auto cache = CT_UpdateCache(c);
    bool locked = false;
    for (const Element& element : cache->onDrive(deviceHandle)) {
        // Entries of the other kinds are passed over without an error.
        if (element.kind != kindBTH && element.kind != kindDED) continue;
        if (isLocked(element)) {
            locked = true;
        } else {
            setDead(c, element);
        }
    }
    // One wait serves all partitions failed above, and it comes before the locked ones are
    // reported.
    waitForFailure();
    if (locked) throw RIR_STS_PARTITION_LOCKED;
}

void CT_SetDeadPartition(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint64_t start, std::uint64_t count) {
    const RirApiEntryExit trace("CT_SetDeadPartition");
    // Every entry at this place is failed, followed by a single wait. If there is none,
    // partitionsAt throws and no time is spent waiting.
    for (const Element& element : partitionsAt(c, deviceHandle, start, count)) {
        if (element.kind == kindDSK) throw RIR_STS_PARTITION_NOT_FOUND; // another controller numbered its logical drive
        setDead(c, element);
    }
    waitForFailure();
}

RIR_STATUS deletePhantomContainerPartitions(void* handle, std::uint32_t number) {
    return entry<Gate::Write>("deletePhantomContainerPartitions", handle, [&](FSAAPI_CONTEXT& c) {
        refreshInformation(c);
        const auto cache = CT_UpdateCache(c);
        bool any = false;
        // Numbers up to and including the limit are not touched; they end in the same status as a
        // number without partitions.
        if (number > hostLimit(c)) {
            // Each partition is cleared by its place, and each call reconfigures the controller.
            // The loop goes on with the table fetched before the first of them.
            for (const Element& element : cache->of(number)) {
                CT_ClearDeadPartition(c, element.partition.drive, element.partition.start, element.partition.count);
                any = true;
            }
        }
        if (!any) throw RIR_STS_CONTAINER_NOT_FOUND;
    });
}

RIR_STATUS RirFailPartition(void* handle, std::uint32_t, const RIR_STORAGE_DEVICE_SPACE* space) {
    return entry<Gate::Write>("RirFailPartition", handle, [&](FSAAPI_CONTEXT& c) {
        if (!space) throw RIR_STS_BAD_PARAMETER;
        const std::uint32_t deviceHandle = SCSI_GetInternalID(c, space->device);
        PCK_ValidateChannelMode(c, ordinaryChannel, {&space->device, 1});
        // This value is what the lookup gives for an unknown device. The channel is checked before
        // it, so a wrong channel mode is reported first.
        if (deviceHandle == 0xFFFFFFFF) throw RIR_STS_DEVICE_NOT_FOUND;
        PCK_ThrowIfServing(c, space->device);
        // A space of zero start and zero size stands for the whole device.
        if (space->start == 0 && space->size == 0) return CT_SetDeadPartitions(c, deviceHandle);
        const std::uint32_t blockSize = blockSizeOf(c, deviceHandle);
        // The caller counts in bytes, the table in blocks of this device: a start of 1048576 is
        // block 2048 with blocks of 512 bytes and block 256 with blocks of 4096.
        CT_SetDeadPartition(c, deviceHandle, bytesToBlocks(space->start, blockSize), bytesToBlocks(space->size, blockSize));
    });
}
