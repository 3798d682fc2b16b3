// Whether a physical drive may be taken, erased or changed: what the controller says of its uses right now.
#include "Command/Qor/common/physical/inuse.h"

#include <algorithm>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {

constexpr std::uint32_t none = 0xFFFFFFFF;

// Whether the drive's own table names a logical drive that is offline. Others that the controller's table lacks were left behind.
bool holdsOffline(FSAAPI_CONTEXT& c, std::uint32_t slice) {
    SliceMBR mbr{};
    if (!CT_ReadMBR(c, slice, mbr)) throw RIR_STS_DEVICE_NOT_FOUND;
    const bool isEmpty = mbr.partitions == 0 && ctLists(c)->offlineRecords.empty(); // else the number alone is not enough
    if (mbr.cookie != SliceMBR::rirCookie || isEmpty) return false;
    const auto lists = listsNow(c);
    if (lists->offlineRecords.empty()) return false;
    return std::ranges::any_of(CT_GetDiskPartitions(c, slice, mostOnDisk), [&](const Partition& partition) {
        return std::ranges::any_of(lists->offlineRecords, [&](const auto& drive) { return belongsTo(c, partition, drive.uid); });
    });
}

// The uses that the drive's record tells.
std::uint32_t usesByRecord(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    using Record = QORIO_PHYDEV_INFO_S;
    const Record record = readPhyDev(c, deviceHandle);
    std::uint32_t uses = 0;
    if (record.flags[0] & Record::globalSpare) uses |= useSpare;
    if (record.bits & Record::exposed) uses |= record.isInitialised() ? useJbod : useRaw;
    if (record.bits & Record::inPool) uses |= usePooled;
    return uses;
}

std::vector<QORIO_LOGDEV_INFO_S> recordsNow(FSAAPI_CONTEXT& c) {
    const auto lists = listsNow(c);
    auto drives = lists->offlineRecords;
    std::erase_if(drives, [](const QORIO_LOGDEV_INFO_S& record) { return record.hLogDev == none; }); // went away meanwhile
    for (const std::uint32_t number : lists->online) drives.push_back(readLogDev(c, number));
    return drives;
}

// Dedicated spares stand only in the lists of the logical drives, global ones in the drives' records where there are any.
bool isSpare(FSAAPI_CONTEXT& c, std::span<const std::uint32_t> slices) {
    const auto isSpareOf = [&](std::uint32_t target) {
        const FailoverData spares = CT_GetFailover(c, target);
        return std::ranges::any_of(std::span(spares.slice, spares.count), [&](std::int32_t slice) {
            return std::ranges::count(slices, std::uint32_t(slice & FailoverData::sliceBits)) != 0;
        });
    };
    if (!c.supported(SUPP_NEWER_COMMANDS) && isSpareOf(globalSpares)) return true;
    return std::ranges::any_of(recordsNow(c), [&](const QORIO_LOGDEV_INFO_S& drive) {
        const bool isLeg = drive.hParentLogDev != none;
        return !isLeg && isSpareOf(drive.uid);
    });
}

// Whether one of the partitions is part of the SSD cache device while that may hold, or get, data that are nowhere else.
bool holdsCachedData(FSAAPI_CONTEXT& c, std::span<const Partition> partitions) {
    constexpr std::uint32_t allDrives = none, cachesWrites = 1 << 15;
    const auto isOfCache = [&](const Partition& p) {
        return isOfSsdCache(c, p.primaryNumber) || (p.secondaryType != 0 && isOfSsdCache(c, p.secondaryNumber));
    };
    if (std::ranges::none_of(partitions, isOfCache)) return false;
    const RIR_STATUS answer = attempt([&] { CT_HasDirtyData(c, allDrives); });
    if (answer == RIR_STS_NOT_SUPPORTED) return false; // it caches no writes
    return answer != RIR_STS_TESSEL_CLEAN || std::ranges::any_of(recordsNow(c), [](const QORIO_LOGDEV_INFO_S& drive) {
               return (drive.flags1 & (cachesWrites | isSsdCache)) == cachesWrites;
           });
}

// The list tells nothing of a spare, which nobody keeps anything on. A drive whose own table cannot be read has no free space there.
bool mayHoldRemains(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device) {
    const auto cache = CT_UpdateCache(c);
    auto listed = cache->onDrive(SCSI_GetInternalID(c, device));
    if (listed.empty()) {
        const SliceDetails slice = CT_GetSliceInfo(c, sliceOfDevice(c, device));
        return slice.kind == sliceInitialised || slice.handle == none;
    }
    return !std::ranges::all_of(listed, [](const RIR_PARTITION_CACHE_ELEMENT& element) {
        return element.kind == kindMEM || element.kind == kindBTH || element.kind == kindSPC;
    });
}

} // namespace

void PCK_ThrowIfInUse(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices, std::uint32_t refused) {
    if (!c.supported(SUPP_NEWER_POOL)) refused &= ~useCached;
    std::vector<std::uint32_t> slices;
    if (refused != 0) slices = slicesOfDevices(c, devices); // first, as looking them up may read a whole snapshot
    if (c.supported(SUPP_OLDER_POOL) && !c.supported(SUPP_NEWER_POOL)) refused |= usePooled;
    if (!c.info.ownInterface) refused &= ~(useHost | usePooled); // other families' records don't tell these
    if (c.supported(SUPP_NEWER_COMMANDS) && (refused & (useSpare | useHost | usePooled)) != 0) {
        for (const RIR_STORAGE_DEVICE& device : devices) {
            if ((usesByRecord(c, SCSI_GetInternalID(c, device)) & refused) != 0) throw RIR_STS_DEVICE_CONFIGURED;
        }
    }
    if ((refused & useSpare) != 0 && isSpare(c, slices)) throw RIR_STS_DEVICE_CONFIGURED;
    if ((refused & useRemains) != 0 && std::ranges::any_of(devices, [&](const auto& device) { return mayHoldRemains(c, device); }))
        throw RIR_STS_SPACE_IN_USE;
    if ((refused & (useMember | useCached)) == 0) return;
    const auto partitions = partitionsOn(c, slices);
    const auto isOffline = [&](std::uint32_t slice) { return holdsOffline(c, slice); };
    const bool inUse =
        (refused & useMember) == 0 ? holdsCachedData(c, partitions) : !partitions.empty() || std::ranges::any_of(slices, isOffline);
    if (inUse) throw RIR_STS_DISK_IN_USE;
}

void PCK_ThrowIfTaken(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices, std::uint32_t refused) {
    PCK_ThrowIfInUse(c, devices, refused);
    for (const RIR_STORAGE_DEVICE& device : devices) PCK_ThrowIfScsiDeviceIs(c, SCSI_GetInternalID(c, device));
}
