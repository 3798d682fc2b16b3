// Deleting logical drives, one or several at once, and what is left of those that the controller does not report any more.
#include "Command/Qor/common/logical/delete.h"

#include <algorithm>
#include <utility>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/logical/deadpartitions.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"

namespace {

// Deletes logical drives, one through deleteDrive or several through RirDeleteMultipleContainer.
// deleteDrive decides whether force applies, swaps a part of a morph for the morph itself, refuses
// what may not go and ends running tasks; removeDrive then takes the target from the host and
// either destroys it or, if the controller no longer reports it, clears its remaining partitions.
// Several drives go in one command, with deleteEach standing in where the firmware rejects that.
// The value below marks a drive number that is not set.
constexpr std::uint32_t none = 0xFFFFFFFF;

// The drive itself, last, and the logical drives right below it.
std::vector<std::uint32_t> GetContainerTree(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::vector<std::uint32_t> tree;
    cttype record, member;
    std::uint32_t type;
    if (CT_GetContainer(c, number, record, type)) {
        // Goes down one level only. For a drive 5 made of 70 and 71 the result is 70, 71, 5; for a
        // number that the controller does not know it is that number alone.
        for (const std::uint32_t entry : record.partitions()) {
            if (entry == 0) continue;
            const Partition partition = CT_GetPartitionInMemory(c, entry);
            // For a partition on a logical drive, `drive` is the number of that drive and not a
            // device handle. Drives that cannot be looked up are left out.
            if (liesOnLogicalDrive(partition) && CT_GetContainer(c, partition.drive, member, type)) tree.push_back(partition.drive);
        }
    }
    tree.push_back(number);
    return tree;
}

void EndAllApiTasksOnContainer(FSAAPI_CONTEXT& c, std::uint32_t number) {
    const RirApiEntryExit trace("EndAllApiTasksOnContainer");
    constexpr std::uint32_t jobFormatNtfs = 300, jobFormatFat = 301, jobUpdateSnapshot = 302;
    constexpr int stop = 2;
    const RIR_CONTAINER_INFO_EXTND info = infoOf(c, {number, 0, c.serial()});
    std::vector<std::uint32_t> drives;
    // Adds a drive together with those right below it, as a job may run on either. Numbers that
    // are not set add nothing.
    const auto add = [&](std::uint32_t drive) {
        if (drive == none) return;
        const auto tree = GetContainerTree(c, drive);
        drives.insert(drives.end(), tree.begin(), tree.end());
    };
    add(info.morphSource.number);
    add(info.morphDestination.number);
    add(info.morphCopy.number);
    add(info.morphTemp.number);
    add(info.morphSpare.number);
    add(info.morphPartner.number);
    const bool snapshot = isSnapshot(info.type);
    // With morph relations the drives named there stand in for the drive itself, which is added
    // only if there are none or if it is a snapshot.
    if (snapshot || drives.empty()) add(number);
    // For a snapshot, the logical drive behind its first member is searched for jobs too.
    if (snapshot) add(info.members[0].container().number);

    for (const std::uint32_t drive : drives) {
        for (const AifJobDesc& job : jobsOf(c, AifReqJobsForCtr, drive)) {
            // Only these three kinds of job are stopped; others are left running.
            if (job.type != jobFormatNtfs && job.type != jobFormatFat && job.type != jobUpdateSnapshot) continue;
            // A job that cannot be stopped is passed over and does not hold up the deletion.
            // Waiting for it could last until it ends by itself.
            if (RirTask(c.asHandle(), job.id, stop) != RIR_STS_SUCCESS) continue;
            RirWaitForTaskComplete(c.asHandle(), job.id, nullptr, nullptr);
            faos_Sleep(1000);
        }
    }
}

// A drive that the controller no longer reports, though partitions of it are left, goes with these.
void removePhantom(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    // The decision rests on what is left in the table at this moment, so an older copy of it must
    // not be used.
    CT_InvalidateCache(c);
    const auto cache = CT_UpdateCache(c);
    bool inTable = false;
    std::vector<RIR_PARTITION_CACHE_ELEMENT> entries;
    for (const RIR_PARTITION_CACHE_ELEMENT& element : cache->elements) {
        // Goes by UID, as the number alone could belong to another drive by now.
        if (!belongsTo(c, element.partition, id.uid)) continue;
        // One configured entry that is not only on a drive is enough to set this for all entries.
        // It is worked out before the kinds are filtered, so entries that are not collected below
        // count as well.
        inTable = inTable || (element.kind != kindDSK && element.partition.isConfigured());
        if (element.kind != kindVIR && element.kind != kindDED) entries.push_back(element);
    }
    if (entries.empty()) throw RIR_STS_CONTAINER_NOT_FOUND;
    // With `inTable` false, controllers that have the newer commands remove all of these by place,
    // since no entry in the table can be relied on for a number.
    clearEntries(c, entries, inTable);
    CT_ReConfig(c, 1);
}

void destroy(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id, std::uint32_t type, bool force) {
    // The top byte of the revision decides: 0x03000000 >> 24 is 3 and passes, 0x02FF0000 gives 2
    // and does not.
    const bool knowsUids = c.info.firmwareRevision.external >> 24 >= 3;
    // Without UIDs the number is all that names the drive, so the conflict check has to pass
    // first.
    if (!knowsUids && !CT_CheckConflicts(c, id.number)) throw RIR_STS_INVALID_CONTAINER_LIST;
    // Pass-through drives are named by number even where the firmware knows UIDs.
    const bool byUid = knowsUids && type != RIR_TYPE_PASS_THROUGH;
    CT_DestroyContainer(c, byUid ? id.uid : id.number, force, byUid);
}

// Whether the controller lists the drive as offline. The classic commands may not know it then.
bool isOffline(FSAAPI_CONTEXT& c, std::uint32_t number) {
    const auto lists = listsNow(c);
    return std::ranges::any_of(lists->offlineRecords, [&](const QORIO_LOGDEV_INFO_S& record) {
        // A record with a parent is a part of another drive and does not count.
        return record.containerNum == number && record.hParentLogDev == none;
    });
}

struct Removal {
    bool force;
    bool redirected; // the target is the morph that the caller's drive is a part of
    bool mounted;
};

// Takes the target from host and controller; `info` is that of the drive which the caller named.
void removeDrive(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& target, const RIR_CONTAINER_INFO_EXTND& info, Removal how) {
    const bool exists = PCK_ContainerIs(c, target.number, refuse::existing) || isOffline(c, target.number);
    // A morph that was reached through one of its parts counts as a phantom without a further look
    // when the controller does not report it.
    const bool phantom = !exists && (how.redirected || CT_PhantomOrRealExists(c, target.number, true, target.uid));
    if (!exists && !phantom) throw RIR_STS_CONTAINER_NOT_FOUND;
    // The same step serves with and without the host. Only the phantom branch announces the
    // deletion itself.
    const auto remove = [&] {
        if (!phantom) return destroy(c, target, info.type, how.force);
        removePhantom(c, target);
        tellClients(c, RIR_EM_CONTAINER_DELETE, target.number);
    };
    const bool force = how.force || phantom;
    const bool onHost = phantom || !PCK_ContainerIs(c, target.number, refuse::clearing);
    // Goes straight to the controller if the host has no disk for the drive, or if a mounted drive
    // is deleted by force. A mounted drive without force still goes through withoutHost, which may
    // refuse it.
    if (!onHost || (how.mounted && force)) return remove(); // a mounted disk stays until it is unmounted
    withoutHost(c, target.number, force, remove);
}

// For firmware that has no command for several. Those that are left come back in the record, as from that.
std::uint32_t deleteEach(FSAAPI_CONTEXT& c, std::span<tag_RIR_CONTAINER> drives, MultipleDelete& record) {
    record.count = 0;
    for (std::size_t i = 0; i < drives.size(); ++i) {
        const bool isLocked = PCK_ContainerIs(c, drives[i].number, refuse::locked);
        // Keeps the UIDs of the remaining drives at the front of the record. `count` never passes
        // i, so no UID is overwritten before it is read. If only the second of three drives stays,
        // uid[0] becomes its UID and `count` is 1. Locked drives are not even tried, as the
        // deletion below is unconditional.
        if (isLocked || RirContainer(c.asHandle(), &drives[i], RIR_CO_DELETE_UNCONDITIONAL, nullptr) != RIR_STS_SUCCESS)
            record.uid[record.count++] = record.uid[i];
    }
    return record.count == 0 ? CT_RES_DESTROYED : CT_RES_ZERO;
}

} // namespace

void deleteDrive(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id, Deletion how) {
    const RIR_CONTAINER_INFO_EXTND info = infoOf(c, id);
    const bool mounted = faos_ContainerIsMounted(info.deviceFile) != 0;
    const bool unconfigured = info.notConfigured != 0;
    bool force = how == Deletion::byForce;
    // An unconfigured drive without a usage needs none of the checks below and is deleted by
    // force.
    if ((info.usage == RIR_CU_NOT_AVAILABLE || info.usage == RIR_CU_NONE) && unconfigured) {
        force = true;
    } else if (const RIR_STATUS status = PCK_ContainerIsRet(c, id.number, refuse::partOfMultilevel); status != RIR_STS_SUCCESS) {
        // Being a part of a multilevel drive refuses the deletion even by force. A drive that is
        // not found is let through only if the controller lists it as offline.
        if (status != RIR_STS_CONTAINER_NOT_FOUND || !isOffline(c, id.number)) throw status;
        force = true; // nothing is left to check
    }
    const bool morphing = info.morphPartner.number != none;
    if (!force) {
        PCK_ThrowIfContainerIs(c, id.number, refuse::locked | refuse::snapshotSource | refuse::taskRunning);
        // Without force a part of a morph may not be deleted alone. If drive 4 has partner 9, this
        // throws; by force, 9 becomes the target. Drive 9, being its own partner, passes.
        if (morphing && info.morphPartner.number != id.number) throw RIR_STS_PART_OF_MORPH;
    }
    const bool redirected = morphing && !unconfigured;
    tag_RIR_CONTAINER target = redirected ? info.morphPartner : id;
    if (target.uid == 0) target.uid = info.id.uid; // never a UID that the controller could take for another drive
    // Asked even if force was set above, and before any task is ended, so a refusal changes
    // nothing. An unknown usage is treated like data.
    if (how == Deletion::ofUnused && (holdsData(info.usage) || info.usage == RIR_CU_UNKNOWN)) throw RIR_STS_HOLDS_DATA;
    // Needed only by force: otherwise a running task has already led to a refusal above.
    if (force && !unconfigured) EndAllApiTasksOnContainer(c, info.id.number);

    removeDrive(c, target, info, {.force = force, .redirected = redirected, .mounted = mounted});
}

RIR_STATUS RirDeleteMultipleContainer(void* handle, tag_RIR_CONTAINER* list, std::uint32_t* count) {
    return entry<Gate::Write>("RirDeleteMultipleContainer", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint8_t asked = 2;
        MultipleDelete record{};
        // The count is limited to the size of the record, since the loop below fills its arrays by
        // the same index.
        if (!list || !count || *count > std::size(record.uid)) throw RIR_STS_BAD_PARAMETER;
        const std::span drives(list, *count);
        record.count = *count;
        for (std::size_t i = 0; i < drives.size(); ++i) {
            // A caller may name a drive by number only; its UID is then looked up. All are
            // resolved before anything is sent, so one unknown drive stops the whole request with
            // nothing deleted.
            record.uid[i] = drives[i].uid != 0 ? drives[i].uid : uidAt(c, drives[i].number);
            if (record.uid[i] == 0) throw RIR_STS_CONTAINER_NOT_FOUND; // the controller would take it for another drive
            record.status[i] = asked;
        }
        std::uint32_t result = CT_RES_ZERO;
        // The same record carries the request and takes the reply, which lists the drives that are
        // left.
        const RIR_STATUS sent = attempt(
            [&] { result = CT_SendReceiveFIB(c, CT_DELETE_CONTAINERS, {}, bytesOf(std::as_const(record)), bytesOf(record)).result; });
        // This status is taken as firmware without the command, and the drives are then deleted
        // one by one. Other failures go to the caller.
        if (sent == RIR_STS_BAD_PACKET) {
            result = deleteEach(c, drives, record);
        } else {
            must(sent);
        }
        CT_InvalidateCache(c);
        // Has to come after deleteEach, which still reads the list. Clearing it keeps deleted
        // drives from staying in the caller's array.
        std::ranges::fill(drives, tag_RIR_CONTAINER{});
        if (result == CT_RES_DESTROYED) {
            *count = 0;
            return RIR_STS_ALL_DELETED;
        }
        // Only the UID comes back; the numbers stay zero. If 2 of 5 drives are left, the first two
        // entries get UIDs and *count becomes 2. A count from the reply larger than the list
        // cannot write past its end.
        for (std::size_t i = 0; i < std::min<std::size_t>(record.count, drives.size()); ++i) drives[i].uid = record.uid[i];
        if (record.count <= *count) *count = record.count;
        return RIR_STS_NOT_ALL_DELETED;
    });
}
