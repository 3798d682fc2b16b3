// The controller's partition table, the slices that its partitions lie on, and the sector that the library keeps on each drive.
#include "Command/Qor/common/physical/partitiontable.h"

#include <algorithm>
#include <array>
#include <bit>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {

// A command that returns partition entries, and how much of each entry it knows: the later ones are those of older firmware.
struct PartitionCommand {
    std::uint32_t number, entrySize;
};
using PartitionCommands = std::array<PartitionCommand, 3>;

constexpr PartitionCommands oneEntry{{{CT_GET_PARTITION_INFO_500, 420}, {CT_GET_PARTITION_INFO_2, 196}, {CT_GET_PARTITION_INFO, 160}}};
constexpr PartitionCommands wholeTable{{{CT_GET_PARTITION_TABLE_500, 420}, {CT_GET_PARTITION_TABLE_2, 196}, {CT_GET_PARTITION_TABLE, 160}}};
constexpr PartitionCommands diskTable{{{CT_GET_DISK_PARTITIONS_500, 420}, {CT_GET_DISK_PARTITIONS_2, 196}, {CT_GET_DISK_PARTITIONS, 160}}};

constexpr std::uint32_t mostEntries = 4096;

std::vector<Partition> readPartitions(FSAAPI_CONTEXT& c, const PartitionCommands& commands, std::uint32_t success, std::uint32_t subject,
                                      std::uint32_t count) {
    std::vector<std::uint8_t> data;
    std::uint32_t entrySize = 0;
    CtReply reply;
    RIR_STATUS status = RIR_STS_BAD_PACKET;
    for (const PartitionCommand& command : commands) {
        if (status != RIR_STS_BAD_PACKET) break;
        entrySize = command.entrySize;
        data.assign(std::size_t{entrySize} * count, 0);
        const std::vector<std::uint8_t> input(&commands == &oneEntry ? entrySize : 0);
        status = attempt([&] { reply = CT_SendReceiveFIB(c, command.number, {subject}, input, data); });
    }
    must(status);
    const bool endsAsOthers = reply.inPieces && reply.result == CT_RES_OK; // without pieces there may be no partitions in it
    if (reply.result != success && !endsAsOthers) throw RIR_STS_GET_PARTITION_FAILED;

    std::vector<Partition> partitions(count);
    for (std::size_t i = 0; i < count; ++i) {
        Partition& partition = partitions[i];
        std::copy_n(data.begin() + i * entrySize, entrySize, bytesOf(partition).begin());
        if (c.supported(SUPP_64BIT_SLICES) && entrySize == sizeof partition) continue; // the shorter entries end before the 64-bit fields
        partition.start = partition.start32;
        partition.count = partition.count32;
    }
    return partitions;
}

// The numbers of the logical drives that an entry names, as far as their types are known ones.
std::vector<std::uint32_t> numbersOf(const Partition& partition) {
    const auto known = [](std::uint32_t type) { return type >= 1 && type <= 20; };
    std::vector<std::uint32_t> numbers;
    if (known(partition.primaryType)) numbers.push_back(partition.primaryNumber);
    if (known(partition.secondaryType)) numbers.push_back(partition.secondaryNumber);
    return numbers;
}

bool DoPartitionContainerNumbersMatch(const Partition& one, const Partition& other) {
    const auto numbers = numbersOf(other);
    return std::ranges::any_of(numbersOf(one), [&](std::uint32_t number) { return std::ranges::count(numbers, number) != 0; });
}

void changeCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, void (FSAAPI_SW_METADATA::*change)()) {
    FSAAPI_SW_METADATA sector;
    CT_ReadSWSector(c, deviceHandle, sector);
    if (!sector.IsValidSignature()) sector.Init();
    (sector.*change)();
    CT_WriteSWSector(c, deviceHandle, sector);
}

// A size in blocks, by the 32 bits in the record of a slice and by the 64 in that of its drive. Other families' records of drives may hold
// something else there: it counts where it agrees with the 32 bits, or where the slice tells no size.
std::uint64_t wholeSize(const FSAAPI_CONTEXT& c, const SliceInfo& slice, std::uint32_t ofSlice, std::uint64_t ofDrive) {
    const bool agree = std::uint32_t(ofDrive) == ofSlice || (ofSlice == 0xFFFFFFFF && ofDrive > ofSlice);
    return c.info.ownInterface || slice.size == 0 || agree ? ofDrive : ofSlice;
}

} // namespace

bool outlivesLoss(const Partition& partition, std::uint32_t members) {
    const std::uint32_t type = partition.primaryType;
    if (!isRedundant(type)) return type != FW_TYPE_VOLUME && type != FW_TYPE_STRIPE && type != FW_TYPE_PASS_THROUGH;
    const bool lacksParity = hasParity(type) && partition.dead == 0 && partition.isBeingBuilt(); // built for the first time
    if (lacksParity) return false;
    if (isDead(partition)) return true; // it does without this one already
    return std::uint32_t(std::popcount(partition.dead)) + members <= (type == FW_TYPE_RAID6 ? 2 : 1);
}

Partition CT_GetPartitionInMemory(FSAAPI_CONTEXT& c, std::uint32_t entry) {
    const RirApiEntryExit trace("2TB: CT_GetPartitionInMemory");
    const Partition partition = readPartitions(c, oneEntry, CT_RES_PARTITION_READ, entry, 1).front();
    trace.logToFileV("%s: [TableOffset:%u] %llu %llu (%u %u)", c.supported(SUPP_64BIT_SLICES) ? "SUPP" : "NOT SUPP", entry,
                     static_cast<unsigned long long>(partition.start), static_cast<unsigned long long>(partition.count), partition.start32,
                     partition.count32);
    return partition;
}

std::vector<Partition> CT_GetPartitionsInMemory(FSAAPI_CONTEXT& c) {
    const RirApiEntryExit trace("CT_GetPartitionsInMemory");
    // All that there may be: some controllers count up to the last entry, others only those that are used.
    const std::uint32_t room = std::min(c.mostPartitions, mostEntries);
    if (room == 0) throw RIR_STS_GET_PARTITION_FAILED;
    if (c.feature(FEAT_LARGE_REPLIES)) {
        auto table = readPartitions(c, wholeTable, CT_RES_TABLE_READ, 0, room);
        table.front() = {}; // never used, whatever the controller has there
        return table;
    }
    // The reply would end after the first few entries.
    const std::uint32_t count = CT_GetPartitionTableSize(c);
    if (count == 0 || count > room) throw RIR_STS_GET_PARTITION_FAILED; // the controller refuses to tell it, or some would be missing
    std::vector<Partition> table(1);
    for (std::uint32_t entry = 1, used = 0; entry < room && used < count; ++entry) {
        const RIR_STATUS status = mayRefuse([&] { table.push_back(CT_GetPartitionInMemory(c, entry)); });
        if (status != RIR_STS_SUCCESS && entry >= count) break; // behind the last one
        must(status);
        used += table.back().serial[0] != 0;
    }
    return table;
}

std::vector<Partition> partitionsOn(FSAAPI_CONTEXT& c, std::span<const std::uint32_t> slices) {
    auto table = CT_GetPartitionsInMemory(c);
    std::erase_if(table, [&](const Partition& partition) {
        return partition.serial[0] == 0 || liesOnLogicalDrive(partition) || std::ranges::count(slices, partition.drive) == 0;
    });
    return table;
}

std::vector<Partition> CT_GetDiskPartitions(FSAAPI_CONTEXT& c, std::uint32_t slice, std::uint32_t count) {
    const RirApiEntryExit trace("CT_GetDiskPartitions");
    count = std::min(count, mostOnDisk);
    std::vector<Partition> partitions;
    if (attempt([&] { partitions = readPartitions(c, diskTable, CT_RES_DISK_TABLE_READ, slice, count); }) != RIR_STS_SUCCESS)
        throw RIR_STS_GET_PARTITION_FAILED;
    return partitions;
}

const RirQorIoPhyDevInfo* driveOfSlice(const RirQorIoAdapterConfig& config, std::uint32_t slice) {
    const auto drive = std::ranges::find(config.phyDevs, slice, [](const RirQorIoPhyDevInfo& one) { return one.record.slice; });
    return drive != config.phyDevs.end() ? &*drive : nullptr;
}

SliceDetails CT_GetSliceInfo(FSAAPI_CONTEXT& c, std::uint32_t slice) {
    const RirApiEntryExit trace("CT_GetSliceInfo");
    const auto config = c.supported(SUPP_64BIT_SLICES) ? qorIoConfig(c) : nullptr;
    if (config && config->unreadPhyDevs == RIR_STS_SUCCESS && !driveOfSlice(*config, slice)) return {};
    SliceInfo record{};
    const RIR_STATUS status = attempt([&] { run(c, ctSliceInfo, {slice}, {}, bytesOf(record)); });
    if (status == RIR_STS_DEVICE_NOT_FOUND && !config) return {};
    must(status);
    SliceDetails details{record.size, record.largest, record.handle, record.method, record.kind};
    if (config) { // the record's sizes have 32 bits
        const RirQorIoPhyDevInfo* const drive = config->RirGetPhyDevFromHandle(record.handle);
        if (drive && drive->record.slice != slice) return {}; // the controller goes on telling an address that another has by now
        details.size = drive ? wholeSize(c, record, record.size, drive->record.sliceSize) : 0;
        details.largest = drive ? wholeSize(c, record, record.largest, drive->record.largestPiece) : 0;
        trace.logToFileV("for Slice:%u, handle:%#x SliceSize:%llu MaxSliceSize:%llu", slice, record.handle,
                         static_cast<unsigned long long>(details.size), static_cast<unsigned long long>(details.largest));
    }
    return details;
}

std::uint32_t CT_GetSliceFromDriveHandle(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    const RirApiEntryExit trace("CT_GetSliceFromDriveHandle");
    constexpr std::uint32_t none = 0xFFFFFFFF;
    std::uint32_t slice = none;
    if (c.supported(SUPP_64BIT_SLICES)) {
        const auto config = qorIoConfig(c);
        const RirQorIoPhyDevInfo* drive = config ? config->RirGetPhyDevFromHandle(deviceHandle) : nullptr;
        if (drive) slice = drive->record.slice;
        trace.logToFileV("for dh = %u slice = %u", deviceHandle, slice);
    } else {
        SliceInfo record{};
        slice = CT_SendReceiveFIB(c, CT_GET_SLICE_FROM_DEVT, {deviceHandle}, {}, bytesOf(record)).result;
    }
    if (slice == none) throw RIR_STS_DEVICE_NOT_FOUND;
    return slice;
}

std::uint32_t sliceOfDevice(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device) {
    return CT_GetSliceFromDriveHandle(c, SCSI_GetInternalID(c, device));
}

std::vector<std::uint32_t> slicesOfDevices(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices) {
    std::vector<std::uint32_t> slices;
    for (const RIR_STORAGE_DEVICE& device : devices) slices.push_back(sliceOfDevice(c, device));
    return slices;
}

std::uint32_t blockSizeOfContainer(FSAAPI_CONTEXT& c, std::uint32_t number) {
    const auto config = qorIoConfig(c);
    const RirQorIoLogDevInfo* const drive = config ? logDevOfNumber(*config, number) : nullptr;
    return drive ? blockSizeOr512(drive->record.blockSize) : smallBlock;
}

std::uint32_t blockSizeOf(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    const auto config = qorIoConfig(c);
    if (!config) return smallBlock;
    const RirQorIoPhyDevInfo* drive = config->RirGetPhyDevFromHandle(deviceHandle);
    if (drive && c.info.ownInterface) return blockSizeOr512(drive->record.blockSize);
    // Other records of drives do not tell it, but those of the logical drives on them.
    for (const RirQorIoLogDevInfo& logical : config->logDevs) {
        const auto isHere = [&](const RirQorIoSegmentInfo& segment) { return segment.record.hPhyDev == deviceHandle; };
        if (std::ranges::any_of(logical.segments, isHere)) return blockSizeOr512(logical.record.blockSize);
    }
    return smallBlock;
}

MbrState CT_MbrExists(FSAAPI_CONTEXT& c, std::uint32_t slice) {
    SliceMBR mbr{};
    if (!CT_ReadMBR(c, slice, mbr)) return mbrUnreadable;
    return mbr.cookie == SliceMBR::rirCookie ? mbrPresent : mbrAbsent;
}

std::uint32_t CT_GetNumberOfPartitionsAlreadyOnDevice(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device) {
    const RirApiEntryExit trace("CT_GetNumberOfPartitionsAlreadyOnDevice");
    const std::uint32_t handle = RirApiGetDevtFromBLT(c, device.bus, device.target, device.lun);
    std::uint32_t count = 0;
    bool spare = false; // partitions with this link count as one, however many there are
    const auto cache = CT_UpdateCache(c);
    for (const auto& element : cache->own()) {
        if (element.partition.drive != handle || element.partition.start == 0) continue;
        if (element.partition.morphTempLink == 0) {
            ++count;
        } else {
            spare = true;
        }
    }
    return count + spare;
}

void CT_CheckMaxNumberOfPartitions(FSAAPI_CONTEXT& c, std::uint32_t count) {
    const RirApiEntryExit trace("CT_CheckMaxNumberOfPartitions");
    const auto cache = CT_UpdateCache(c);
    const auto used = std::ranges::count_if(cache->elements, [&](const RIR_PARTITION_CACHE_ELEMENT& element) {
        return element.partition.serial[0] == c.serial() || element.kind == kindBTH;
    });
    if (std::uint64_t{count} + std::uint64_t(used) > c.mostPartitions) throw RIR_STS_PARTITION_TABLE_FULL;
}

void CT_SetCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    changeCandidateSpare(c, deviceHandle, &FSAAPI_SW_METADATA::SetCandidateSpare);
}

void CT_ClrCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    changeCandidateSpare(c, deviceHandle, &FSAAPI_SW_METADATA::ClrCandidateSpare);
}

bool CT_IsCandidateSpare(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    FSAAPI_SW_METADATA sector{};
    return attempt([&] { CT_ReadSWSector(c, deviceHandle, sector); }) == RIR_STS_SUCCESS && sector.IsValidSignature() &&
           sector.IsCandidateSpare();
}

bool CT_IsConflictingPartition(const RIR_PARTITION_CACHE& cache, const RIR_PARTITION_CACHE_ELEMENT& element) {
    const auto takesPart = [](const RIR_PARTITION_CACHE_ELEMENT& e) { return e.kind != kindSPC && e.kind != kindDED && e.kind != kindDSP; };
    if (!takesPart(element) || element.partition.isConfigured()) return false;
    return std::ranges::any_of(cache.elements, [&](const RIR_PARTITION_CACHE_ELEMENT& other) {
        return takesPart(other) && other.partition.isConfigured() && other.partition.primaryNumber == element.partition.primaryNumber &&
               DoPartitionContainerNumbersMatch(other.partition, element.partition);
    });
}

bool belongsTo(FSAAPI_CONTEXT& c, const Partition& p, std::uint32_t uid) {
    const auto is = [&](std::uint32_t which) { return CT_GetContainerUIDFromPartition(c, p, which) == uid; };
    return uid != 0 && p.primaryType != 0 && (is(0) || (p.secondaryType != 0 && is(1)) || is(2));
}

std::uint32_t CT_FindUidForCtrWithPartition(FSAAPI_CONTEXT& c, std::uint32_t number, const Partition& like, bool matchByAge) {
    const RirApiEntryExit trace("CT_FindUidForCtrWithPartition");
    const auto belongs = [&](const Partition& p) {
        if (p.serial[0] != like.serial[0] || p.serial[1] != like.serial[1]) return false;
        if (matchByAge) return p.age == like.age;
        return p.snapshotLink1 == like.snapshotLink1 && p.snapshotLink2 == like.snapshotLink2 &&
               p.snapshotMemberLink1 == like.snapshotMemberLink1 && p.snapshotMemberLink2 == like.snapshotMemberLink2;
    };
    const auto ownNumber = [](const Partition& p, std::uint32_t link) {
        return link == p.primaryNumber || (p.secondaryType != 0 && link == p.secondaryNumber);
    };
    // The ways in which an entry can name the drive, the surest first.
    const auto names = [&](const Partition& p, int way) {
        switch (way) {
            case 0:
                return p.primaryType != 0 && p.primaryNumber == number;
            case 1:
                return p.secondaryType != 0 && p.secondaryNumber == number;
            case 2:
                return p.primaryType != 0 && p.snapshotLink1 != p.snapshotLink2 &&
                       ((ownNumber(p, p.snapshotMemberLink1) && p.snapshotLink1 == number) ||
                        (ownNumber(p, p.snapshotMemberLink2) && p.snapshotLink2 == number));
            default:
                return p.primaryType != 0 && p.morphDestinationLink != p.morphSpareLink && p.morphPartnerLink == number;
        }
    };
    const auto cache = CT_UpdateCache(c);
    for (int way = 0; way < 4; ++way) {
        const auto found = std::ranges::find_if(
            cache->elements, [&](const RIR_PARTITION_CACHE_ELEMENT& e) { return belongs(e.partition) && names(e.partition, way); });
        if (found == cache->elements.end()) continue;
        std::uint32_t uid = 0;
        attempt([&] { uid = CT_GetContainerUIDFromPartition(c, found->partition, std::uint32_t(std::min(way, 2))); });
        if (uid != 0) return uid;
    }
    return matchByAge ? CT_FindUidForCtrWithPartition(c, number, like, false) : 0;
}
