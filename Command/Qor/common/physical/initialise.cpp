// Prepares physical drives for logical drives, and protects them from that.
#include "Command/Qor/common/physical/initialise.h"

#include <algorithm>
#include <span>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
enum PhysicalOperation : std::uint8_t { initialise = 0, protect = 1, unprotect = 2, uninitialise = 3 };

// Terminates what runs on the drive and waits for it; the drive gets `pause` milliseconds to calm down.
void stopTasks(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, unsigned pause) {
    const auto jobs = jobsOf(c, AifReqJobsForScsi, deviceHandle);
    for (const AifJobDesc& job : jobs) {
        const std::uint32_t result = AIF_Request(c, AifReqTerminateJob, job.id).word(1);
        if (result != AifStsSuccess && (result < AifStsBadJobID || result > AifStsAlreadyRunning)) throw RIR_STS_GENERAL_FAILURE;
    }
    for (const AifJobDesc& job : jobs) RirWaitForTaskComplete(c.asHandle(), job.id, nullptr, nullptr);
    if (!jobs.empty() && pause != 0) faos_Sleep(pause);
}

// Makes sure that nothing runs on the drive and, when that counts, that no table is on it; returns its slice.
std::uint32_t clearTheWay(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, bool noPartitionCheck, bool force, unsigned pause) {
    const std::uint32_t slice = CT_GetSliceFromDriveHandle(c, deviceHandle); // first, as it may read a whole snapshot
    if (force) stopTasks(c, deviceHandle, pause);
    if (PCK_ScsiDeviceIs(c, deviceHandle)) throw RIR_STS_TASK_RUNNING;
    if (force || noPartitionCheck) return slice;
    const MbrState mbr = CT_MbrExists(c, slice);
    if (mbr == mbrUnreadable) throw RIR_STS_DEVICE_NOT_FOUND;
    if (mbr == mbrPresent || SCSI_hasDosPartition(c, std::int32_t(slice))) throw RIR_STS_ALREADY_INITIALIZED;
    return slice;
}

std::span<const RIR_STORAGE_DEVICE> listedDrives(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE* list, const std::uint32_t* count) {
    constexpr std::uint32_t mostDrives = 256;
    if (!count || *count == 0 || *count > mostDrives || !list) {
        RirDebugPrintf("RIR_STS_BAD_PARAMETER: pStorageCount = %p", static_cast<const void*>(count));
        if (count) RirDebugPrintf("                     : *pStorageCount = %u", *count);
        RirDebugPrintf("                     : ppStorageArray = %p", static_cast<const void*>(list));
        throw RIR_STS_BAD_PARAMETER;
    }
    const std::span drives(list, *count);
    PCK_ValidateChannelMode(c, ordinaryChannel, drives);
    return drives;
}

template <class SliceOf>
std::vector<std::uint32_t> slicesOf(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> drives, SliceOf&& sliceOf) {
    std::vector<std::uint32_t> slices;
    for (const RIR_STORAGE_DEVICE& drive : drives) {
        const std::uint32_t deviceHandle = SCSI_GetInternalID(c, drive);
        RirDebugPrintf("dh = %d", deviceHandle);
        slices.push_back(sliceOf(deviceHandle));
        RirDebugPrintf("slice = %d", slices.back());
        RirDebugPrintf("done devindx = %zu", slices.size() - 1);
    }
    return slices;
}

// Nothing may keep the drives from being initialised. Returns their slices.
std::vector<std::uint32_t> clearTheWay(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> drives, bool noPartitionCheck, bool force,
                                       unsigned pause) {
    if (force) PCK_ThrowIfInUse(c, drives, useCached); // before a task is stopped for nothing
    auto slices =
        slicesOf(c, drives, [&](std::uint32_t deviceHandle) { return clearTheWay(c, deviceHandle, noPartitionCheck, force, pause); });
    if (!force) PCK_ThrowIfInUse(c, drives, useMember | useJbod);
    return slices;
}

// The caller's list becomes that of the drives with these slices.
void rewrite(FSAAPI_CONTEXT& c, const std::vector<std::uint32_t>& slices, RIR_STORAGE_DEVICE* list, std::uint32_t* count) {
    *count = std::uint32_t(slices.size());
    RirDebugPrintf("devCount = %d", *count);
    const auto config = qorIoConfig(c);
    if (!config) return;
    for (std::size_t i = 0; i < slices.size(); ++i) {
        const RirQorIoPhyDevInfo* const device = driveOfSlice(*config, slices[i]);
        if (!device) continue;
        RirDebugPrintf("pSliceArray[j] = %d", slices[i]);
        RirSetDeviceLocation(*device, list[i]);
    }
}
} // namespace

std::vector<std::uint32_t> slicesOfListed(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE* list, const std::uint32_t* count) {
    return slicesOf(c, listedDrives(c, list, count),
                    [&](std::uint32_t deviceHandle) { return CT_GetSliceFromDriveHandle(c, deviceHandle); });
}

RIR_STATUS RirInitStorageDeviceForRir(void* handle, int noPartitionCheck, const RIR_STORAGE_DEVICE* device, int force) {
    return entry<Gate::Write>("RirInitStorageDeviceForRir", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device) throw RIR_STS_BAD_PARAMETER;
        PCK_ValidateChannelMode(c, ordinaryChannel, {device, 1});
        const std::uint32_t slice = clearTheWay(c, {device, 1}, noPartitionCheck != 0, force != 0, 2000).front();
        CT_WriteMBR(c, slice, mostOnDisk);
        CT_ReConfig(c, 0);
    });
}

RIR_STATUS RirInitStorageDeviceSetForRir(void* handle, int noPartitionCheck, int force, RIR_STORAGE_DEVICE* list, std::uint32_t* count,
                                         int allDrives, int uninitialiseThem) {
    return entry<Gate::Write>("RirInitStorageDeviceSetForRir", handle, [&](FSAAPI_CONTEXT& c) {
        RirDebugPrintf("bAllDevices = %d", allDrives);
        if (!c.feature(FEAT_DRIVE_SETS)) throw RIR_STS_NOT_SUPPORTED;
        if (allDrives) throw RIR_STS_BAD_PARAMETER;
        auto slices = clearTheWay(c, listedDrives(c, list, count), noPartitionCheck != 0, force != 0, 0);
        const RIR_STATUS status = attempt([&] { CT_QorIoPhyDevOp(c, uninitialiseThem ? uninitialise : initialise, slices); });
        CT_InvalidateCache(c);
        if (status == RIR_STS_SUCCESS || status == RIR_STS_GENERAL_FAILURE) rewrite(c, slices, list, count);
        must(status);
    });
}

RIR_STATUS RirProtectStorageDeviceSet(void* handle, RIR_STORAGE_DEVICE* list, std::uint32_t* count, int allDrives, int protectThem) {
    return entry<Gate::Write>("RirProtectStorageDeviceSet", handle, [&](FSAAPI_CONTEXT& c) {
        RirDebugPrintf("bAllDevices = %d", allDrives);
        if (!c.supported(SUPP_DRIVE_PROTECTION)) throw RIR_STS_NOT_SUPPORTED;
        if (allDrives) throw RIR_STS_BAD_PARAMETER;
        auto slices = slicesOfListed(c, list, count);
        const auto send = [&](std::uint8_t operation) { return attempt([&] { CT_QorIoPhyDevOp(c, operation, slices); }); };
        const RIR_STATUS status = send(protectThem ? protect : unprotect);
        // Without an answer the drives may wait all the same, and who is told of a failure does not release them.
        if (protectThem && status == RIR_STS_UX_IOCTL_FAILED && send(unprotect) != RIR_STS_SUCCESS) send(unprotect);
        must(status);
        rewrite(c, slices, list, count);
    });
}
