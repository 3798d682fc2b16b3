// Keeps the disks of the host in step with the logical drives.
#include "Command/Qor/common/logical/expose.h"

#include <unistd.h>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/rir_api.h"

namespace {
// Adds, refreshes and removes the host's disks for logical drives, and brings the host to rest
// while a snapshot is taken. Numbers from hostLimit upwards have no disk there, so exposing and
// rereading do nothing for them. Removal takes two calls around the deletion:
// RirPrepareCtrForRemoval notes which disk belongs to the drive, and RirCtrRemovalComplete uses
// that record to drop the disk if the deletion worked. The C functions at the end wrap the same
// steps and turn exceptions into statuses.
bool onHost(const FSAAPI_CONTEXT& c, std::uint32_t container) { return container < hostLimit(c); }

void faos_ExposeCtrToOs(FSAAPI_CONTEXT& c, std::uint32_t container) {
    if (!onHost(c, container)) return;
    // The disk has to be there before its partition table can be read.
    faux_ExposeCtrToOs(c.channel, static_cast<int>(container));
    faos_ReReadPartitionTable(c, container);
}

void expose(FSAAPI_CONTEXT& c, std::uint32_t container) {
    // With this option the host is not told from here.
    if (!c.option(OPT_EXPOSES_ITSELF)) faos_ExposeCtrToOs(c, container);
}

void CT_MakeSnapshot(FSAAPI_CONTEXT& c, std::uint32_t source, std::uint32_t destination, std::uint32_t parameter1, std::uint32_t parameter2,
                     std::uint32_t parameter3, std::uint32_t signature, std::uint32_t mode) {
    CT_CheckMaxNumberOfPartitions(c, 2);
    // The third parameter goes before the second. snapshotAtRest passes cow[2], cow[1], cow[0], so
    // the request holds source, destination, cow[2], cow[0], cow[1], signature and mode. A
    // signature of 0 is replaced by a generated one.
    const std::array request{source, destination, parameter1, parameter3, parameter2, signature != 0 ? signature : CT_GetFakeSimSignature(),
                             mode};
    run(c, ctMakeSnapshot, {}, bytesOf(request));
}

// The host writes out what it holds for the source, or stops using it for the moment.
void snapshotAtRest(FSAAPI_CONTEXT& c, FAOS_SNAPSHOT_TYPE type, const std::array<std::uint32_t, 4>& cow, std::uint32_t source,
                    std::uint32_t destination) {
    // The last value is not sent to the controller; it only chooses between pausing the source and
    // flushing it.
    const bool pause = cow[3] != 0;
    faos_FillHandleArray(c.channel, source);
    if (pause) {
        faos_PauseContainerIO(c.channel, source);
    } else {
        faos_FlushDataOnContainer(c.channel, source);
        faos_FlushDataOnContainer(c.channel, source);
    }
    // The exception is held back until input and output are resumed and the handles freed;
    // otherwise a failed snapshot would leave the source paused. The mode is 1 for
    // copyOnWriteSecond and 0 for copyOnWrite.
    const RIR_STATUS status =
        attempt([&] { CT_MakeSnapshot(c, source, destination, cow[2], cow[1], cow[0], 0, type == copyOnWriteSecond); });
    if (pause) faos_ResumeContainerIO(c.channel, source);
    faos_FreeHandleArray(c.channel, source);
    must(status);
}
} // namespace

std::string faos_ContainerSpecialFile(FSAAPI_CONTEXT& c, std::uint32_t container, const std::vector<HostDisk>& disks) {
    // For a drive that the host cannot see the name is empty, and that is not an error.
    return onHost(c, container) ? faos_ContainerSpecialFile(c.channel, static_cast<int>(container), disks) : std::string();
}

void faos_ReReadPartitionTable(FSAAPI_CONTEXT& c, std::uint32_t container) {
    if (onHost(c, container)) faux_ReReadPartitionTable(c.channel, static_cast<int>(container));
}

std::unique_ptr<FAOS_CTR_REMOVE_BASE> RirPrepareCtrForRemoval(FSAAPI_CONTEXT& c, std::uint32_t container, bool force) {
    // An open disk stops the removal before anything is noted; with force the usage is not asked
    // at all.
    if (!force && CT_GetContainerUsage(c, container) == RIR_CU_UX_OPEN) throw RIR_STS_UX_DISK_OPEN;
    auto record = std::make_unique<FAOS_CTR_REMOVE_BASE>(FAOS_CTR_REMOVE_BASE{container, force, {}});
    // Looked up while the drive still exists. A failure is swallowed and leaves the disk in the
    // record unset, so the removal itself can go on.
    if (onHost(c, container))
        attempt([&] { record->disk = faux_CtrGetInstanceBusTargetLunAndDiskDeviceName(c.channel, static_cast<int>(container)); });
    return record;
}

// Takes over the record and frees it on every way out. A null record means that there is nothing
// to do.
void RirCtrRemovalComplete(FSAAPI_CONTEXT& c, bool failed, std::unique_ptr<FAOS_CTR_REMOVE_BASE> record) {
    if (!record) return;
    const int container = static_cast<int>(record->container);
    RirUxDbgFilePrintf(DebugModule::DRIVER, 3, "-> faos_CtrRemovalComplete: (CTR=%d), (FAIL=%s)\n", container, failed ? "YES" : "NO");
    // The drive was not deleted, so its disk stays as it is.
    if (failed) return;
    faux_DeleteDisk(c.channel, container);
    // Needs the place noted during preparation; without a valid one only the deletion above is
    // done.
    if (record->disk.valid) faux_UnExposeCtrToOs(record->disk);
}

// Goes past the OPT_EXPOSES_ITSELF check in expose, so the host is told after a change even with
// that option.
void RirCtrChangeComplete(FSAAPI_CONTEXT& c, std::uint32_t container) { faos_ExposeCtrToOs(c, container); }

void RirExposeCtrToOs(FSAAPI_CONTEXT& c, std::uint32_t container) {
    // Failures are dropped: a drive that was made or moved stays valid even if the host does not
    // show it. Callers get no sign of it.
    attempt([&] { expose(c, container); });
}

bool RirCtrIsSystemBootDevice(FSAAPI_CONTEXT& c, std::uint32_t container) { return faos_CtrIsSystemBootDevice(c.channel, container); }

void faos_TakeContainerSnapshot(FSAAPI_CONTEXT& c, FAOS_SNAPSHOT_TYPE type, const std::array<std::uint32_t, 4>& cow, std::uint32_t source,
                                std::uint32_t destination) {
    RirUxDbgFilePrintf(DebugModule::MISC, 3, "-> faux_snapshot\n");
    // Relies on the order of the enum, with splitPrimary first and copyOnWriteSecond last. The
    // branch on copyOnWrite below needs the splits to stand before it.
    if (type < splitPrimary || type > copyOnWriteSecond) {
        RirUxDbgFilePrintf(DebugModule::THROW, 2, "-- faux_snapshot: throw RIR_STS_NOT_SUPPORTED\n");
        throw RIR_STS_NOT_SUPPORTED;
    }
    // Held as a status so that it can be logged before it is thrown again.
    const RIR_STATUS status = attempt([&] {
        if (type >= copyOnWrite) return snapshotAtRest(c, type, cow, source, destination);
        sync(); // the second call waits for what the first one started
        sync();
        // The splits use only source and destination; `cow` matters for the copy-on-write types
        // alone.
        type == splitPrimary ? CT_Split(c, source, destination) : CT_SplitTwo(c, source, destination);
    });
    if (status != RIR_STS_SUCCESS) RirUxDbgFilePrintf(DebugModule::THROW, 2, "-- faux_snapshot: throw=%d\n", status);
    must(status);
}

extern "C" {

// On success the caller owns the record until it hands it to RirCtrRemovalComplete. The pointer is
// cleared first, so after a failed preparation it is null and can still be passed on.
RIR_STATUS RirPrepareCtrForRemoval(void* handle, int container, int, int force, FAOS_CTR_REMOVE_BASE** record) {
    return entry<Gate::None>("RirPrepareCtrForRemoval", handle, [&](FSAAPI_CONTEXT& c) {
        if (!record) throw RIR_STS_BAD_PARAMETER;
        *record = nullptr;
        *record = RirPrepareCtrForRemoval(c, static_cast<std::uint32_t>(container), force != 0).release();
    });
}

RIR_STATUS RirCtrRemovalComplete(void* handle, int, int failed, FAOS_CTR_REMOVE_BASE* record) {
    return entry<Gate::None>("RirCtrRemovalComplete", handle, [&](FSAAPI_CONTEXT& c) {
        // Ownership comes back here, and the record is freed also when `failed` is set; the caller
        // must not use it again.
        RirCtrRemovalComplete(c, failed != 0, std::unique_ptr<FAOS_CTR_REMOVE_BASE>(record));
    });
}

// A change needs nothing noted beforehand, so the record is null; RirCtrChangeComplete ignores it.
RIR_STATUS RirPrepareCtrForChange(void* handle, std::uint32_t, FAOS_CTR_CHANGE_BASE** record) {
    return entry<Gate::None>("RirPrepareCtrForChange", handle, [&](FSAAPI_CONTEXT&) {
        if (record) *record = nullptr;
    });
}

RIR_STATUS RirCtrChangeComplete(void* handle, int container, int, FAOS_CTR_CHANGE_BASE*) {
    return entry<Gate::None>("RirCtrChangeComplete", handle,
                             [&](FSAAPI_CONTEXT& c) { RirCtrChangeComplete(c, static_cast<std::uint32_t>(container)); });
}

RIR_STATUS RirExposeCtrToOs(void* handle, int container, int) {
    // Calls expose directly, so unlike the function of the same name above it reports a failure to
    // its caller.
    return entry<Gate::None>("RirExposeCtrToOs", handle, [&](FSAAPI_CONTEXT& c) { expose(c, static_cast<std::uint32_t>(container)); });
}
}
