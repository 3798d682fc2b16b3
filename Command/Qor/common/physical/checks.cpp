// Checks of arguments and of the state of drives, which every operation makes before it changes the configuration.
#include "Command/Qor/common/physical/checks.h"

#include <algorithm>
#include <bitset>
#include <optional>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "Command/Qor/common/rir_api.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/ModelEnums.h"

namespace {

constexpr std::uint32_t jobClear = 101;

// What is known of the drive under test. Each thing is asked for when the first condition needs it.
class DriveFacts {
public:
    DriveFacts(FSAAPI_CONTEXT& context, std::uint32_t driveNumber) : c(context), number(driveNumber) {}

    const std::vector<AifJobDesc>& jobs() {
        if (!jobs_) jobs_ = jobsOf(c, AifReqJobsForCtr, number);
        return *jobs_;
    }
    std::uint32_t usage() {
        if (!usage_) usage_ = CT_GetContainerUsage(c, number);
        return *usage_;
    }

    bool isBrokenHalf() const { return keptType == FW_TYPE_MIRROR && examined.isBrokenMirror() && examined.primaryMirror == number; }

    FSAAPI_CONTEXT& c;
    const std::uint32_t number;

    cttype record{}; // and what follows, from the record on
    std::uint32_t type = 0;

    bool multilevel = false; // and what follows, from the partitions on
    bool dead = false;
    Partition examined{};
    std::uint32_t keptType = 0;

private:
    std::optional<std::vector<AifJobDesc>> jobs_;
    std::optional<std::uint32_t> usage_;
};

struct Condition {
    std::uint64_t bit;
    RIR_STATUS status;
    bool (*holds)(DriveFacts&);
};

// clang-format off
constexpr Condition ofNumber[] = {
    {refuse::taskRunning, RIR_STS_TASK_RUNNING, [](DriveFacts& f) { return !f.jobs().empty(); }},
    {refuse::clearing, RIR_STS_CLEAR_RUNNING, [](DriveFacts& f) { return std::ranges::count(f.jobs(), jobClear, &AifJobDesc::type) != 0; }},
    {refuse::inUse, RIR_STS_HOLDS_DATA, [](DriveFacts& f) { return holdsData(f.usage()); }},
    {refuse::netWare, RIR_STS_USED_BY_NETWARE, [](DriveFacts& f) { return f.usage() == RIR_CU_NETWARE; }},
};
constexpr Condition ofRecord[] = {
    {refuse::existing, RIR_STS_IS_CONFIGURED, [](DriveFacts&) { return true; }},
    {refuse::full, RIR_STS_CONTAINER_FULL, [](DriveFacts& f) { return f.record.entries == f.c.info.maxMembers; }},
    {refuse::readOnly, RIR_STS_IS_READ_ONLY,
     [](DriveFacts& f) { return (f.record.flags & cttype::readOnly) != 0 || f.type == FW_TYPE_SNAPSHOT_RO; }},
    {refuse::readWrite, RIR_STS_IS_READ_WRITE, [](DriveFacts& f) { return (f.record.flags & cttype::readOnly) == 0; }},
    {refuse::reconfigurationHalf, RIR_STS_IS_HIDDEN, [](DriveFacts& f) { return (f.record.flags & cttype::hidden) != 0; }},
    {refuse::notVolume, RIR_STS_NOT_VOLUME, [](DriveFacts& f) { return f.type != FW_TYPE_VOLUME; }},
    {refuse::notSnapshot, RIR_STS_NOT_SNAPSHOT, [](DriveFacts& f) { return !isSnapshot(f.type); }},
    {refuse::snapshot, RIR_STS_IS_SNAPSHOT, [](DriveFacts& f) { return isSnapshot(f.type); }},
    {refuse::parity, RIR_STS_IS_RAID5, [](DriveFacts& f) { return f.type == FW_TYPE_RAID5 || f.type == FW_TYPE_RAID5EE; }},
    {refuse::passThrough, RIR_STS_IS_PASS_THROUGH, [](DriveFacts& f) { return f.type == FW_TYPE_PASS_THROUGH; }},
    {refuse::locked, RIR_STS_CONTAINER_LOCKED, [](DriveFacts& f) { return (f.record.flags & cttype::locked) != 0; }},
    {refuse::open, RIR_STS_CONTAINER_OPEN, [](DriveFacts& f) { return f.usage() == RIR_CU_UX_OPEN; }},
};
constexpr Condition ofPartitions[] = {
    {refuse::multilevel, RIR_STS_IS_MULTILEVEL, [](DriveFacts& f) { return f.multilevel; }},
    {refuse::singleLevel, RIR_STS_NOT_MULTILEVEL, [](DriveFacts& f) { return !f.multilevel; }},
    {refuse::noDeadPartition, RIR_STS_NO_DEAD_PARTITION, [](DriveFacts& f) { return !f.dead; }},
    {refuse::partOfMultilevel, RIR_STS_PART_OF_MULTILEVEL, [](DriveFacts& f) { return !f.multilevel && f.examined.secondaryMembers != 0; }},
};
constexpr Condition ofMember[] = {
    {refuse::brokenMirrorHalf, RIR_STS_IS_BROKEN_MIRROR_HALF, [](DriveFacts& f) { return f.isBrokenHalf(); }},
    {refuse::notMirror, RIR_STS_NOT_MIRROR, [](DriveFacts& f) { return !isMirror(f.keptType); }},
    {refuse::notRedundant, RIR_STS_NOT_REDUNDANT, [](DriveFacts& f) { return !isRedundant(f.keptType); }},
    {refuse::snapshotSource, RIR_STS_IS_SNAPSHOT_SOURCE,
     [](DriveFacts& f) { return f.examined.snapshotLink1 != 0 || f.examined.snapshotLink2 != 0; }},
};
// clang-format on

// Ends the test of a drive. It has a type of its own, so that a request that failed is never taken for a condition that holds.
struct Refusal {
    RIR_STATUS status;
    bool examined = true;
};

void check(std::span<const Condition> conditions, std::uint64_t mask, DriveFacts& facts) {
    for (const Condition& condition : conditions) {
        if ((mask & condition.bit) != 0 && condition.holds(facts)) throw Refusal{condition.status};
    }
}

// Fills in the facts about the partitions, and returns the record of the member that a drive of drives is judged by.
cttype walkPartitions(DriveFacts& facts, std::uint64_t mask) {
    cttype kept{};
    for (const std::uint32_t entry : facts.record.partitions()) {
        if (entry == 0) continue;
        facts.examined = CT_GetPartitionInMemory(facts.c, entry);
        if (!liesOnLogicalDrive(facts.examined)) {
            if (facts.multilevel) throw Refusal{RIR_STS_CONTAINER_NOT_FOUND};
            if ((mask & refuse::noDeadPartition) == 0) break;
            facts.dead = facts.dead || facts.examined.dead != 0;
            continue;
        }
        facts.multilevel = true;
        const std::uint32_t member = facts.examined.drive;
        cttype record;
        std::uint32_t type;
        if (!CT_GetContainer(facts.c, member, record, type)) continue;
        if ((mask & refuse::taskRunning) != 0 && !jobsOf(facts.c, AifReqJobsForCtr, member).empty()) throw Refusal{RIR_STS_TASK_RUNNING};
        if (facts.keptType == 0 || isRedundant(facts.keptType)) {
            kept = record;
            facts.keptType = type;
        }
    }
    return kept;
}

// The drives that were tested on the way: snapshots may be tied to each other. What comes first is asked for the most conditions.
using Tested = std::bitset<mostContainers>;

RIR_STATUS test(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask, bool& examined, Tested& tested);

// A snapshot is in the condition of the two drives that it is tied to.
void testSnapshot(const DriveFacts& facts, std::uint64_t mask, Tested& tested) {
    if ((mask & refuse::multilevel) != 0) throw Refusal{RIR_STS_IS_MULTILEVEL};
    const bool standsAlone = (facts.record.word(139) >> 8 & 0xFF) != 0; // byte 557
    if (standsAlone) return;
    const bool swapped = facts.number != facts.record.word(cttype::readWriteView);
    const auto testTied = [&](unsigned word, std::uint64_t conditions) {
        const std::uint32_t tied = facts.record.word(word);
        if (tied < tested.size() && tested[tied]) return;
        bool examined;
        const RIR_STATUS status = test(facts.c, tied, mask & conditions, examined, tested);
        if (status != RIR_STS_SUCCESS && status != RIR_STS_CONTAINER_NOT_FOUND) throw Refusal{status, examined};
    };
    testTied(swapped ? cttype::partner : cttype::original,
             refuse::clearing | refuse::notRedundant | refuse::notMirror | refuse::brokenMirrorHalf | refuse::taskRunning);
    testTied(swapped ? cttype::original : cttype::partner, refuse::clearing | refuse::taskRunning);
}

void testContainer(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask, Tested& tested) {
    if (number > c.info.highestContainerNumber) throw Refusal{RIR_STS_INVALID_CONTAINER};
    tested.set(number);
    if ((mask & refuse::hiddenFromHost) != 0 && number >= hostLimit(c)) throw Refusal{RIR_STS_NUMBER_TOO_HIGH, false};
    if ((mask & refuse::nothingMore) != 0) return;

    DriveFacts facts(c, number);
    check(ofNumber, mask, facts);
    if (!CT_GetContainer(c, number, facts.record, facts.type)) throw Refusal{RIR_STS_CONTAINER_NOT_FOUND, false};
    check(ofRecord, mask, facts);
    if (isSnapshot(facts.type)) return testSnapshot(facts, mask, tested);
    if (facts.type == FW_TYPE_MORPH) return;

    const cttype member = walkPartitions(facts, mask);
    check(ofPartitions, mask, facts);
    if (facts.multilevel) {
        const auto partitions = member.partitions();
        const auto first = std::ranges::find_if(partitions, [](std::uint32_t entry) { return entry != 0; });
        if (first == partitions.end()) throw Refusal{RIR_STS_NO_PARTITIONS, false};
        facts.examined = CT_GetPartitionInMemory(c, *first);
    } else {
        facts.keptType = facts.type;
    }
    check(ofMember, mask, facts);
}

RIR_STATUS test(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask, bool& examined, Tested& tested) {
    examined = true;
    try {
        testContainer(c, number, mask, tested);
    } catch (const Refusal& refusal) {
        examined = refusal.examined;
        return refusal.status;
    }
    return RIR_STS_SUCCESS;
}

// Whether two pieces lie on each other.
bool overlap(const RIR_STORAGE_DEVICE_SPACE& one, const RIR_STORAGE_DEVICE_SPACE& other) {
    return (other.start <= one.start && one.start - other.start < other.size) ||
           (one.start <= other.start && other.start - one.start < one.size);
}

// Whether the host has the drive, or gets it with the next start, perhaps since the caller looked.
bool isLeaving(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    if (c.info.controllerMode == modeHBA) return true;
    const auto config = qorIoConfig(c);
    const RirQorIoPhyDevInfo* const drive = config ? config->RirGetPhyDevFromHandle(deviceHandle) : nullptr;
    return c.info.ownInterface && drive && drive->record.isOnLanes(c.properties.value(lanesInTransit, 4));
}

void checkFreePiece(const RIR_PARTITION_CACHE& cache, std::uint32_t deviceHandle, const RIR_STORAGE_DEVICE_SPACE& space,
                    std::uint32_t blockSize) {
    for (const auto& element : cache.onDrive(deviceHandle)) {
        const std::uint64_t start = blocksToBytes(element.partition.start, blockSize);
        const std::uint64_t end = start + blocksToBytes(element.partition.count, blockSize);
        if (start > space.start || end <= space.start) continue;
        if (element.kind != kindSPC) throw RIR_STS_SPACE_IN_USE;
        if (space.size <= end - space.start) return;
    }
    throw RIR_STS_SPACE_NOT_FOUND;
}

} // namespace

std::uint32_t hostLimit(const FSAAPI_CONTEXT& c) {
    const bool extended = c.supported(SUPP_LARGE_NUMBERS) && isOneOf(c.info.controllerMode, {modeSimpleVolume, modeAutoVolume});
    return extended ? c.info.extendedHostVisibleDrives : c.info.hostVisibleDrives;
}

bool isOfSsdCache(const FSAAPI_CONTEXT& c, std::uint32_t number) {
    return c.supported(SUPP_NEWER_POOL) && number == c.info.hostVisibleDrives;
}

RIR_CONTAINER_USAGE CT_GetContainerUsage(FSAAPI_CONTEXT& c, std::uint32_t number) {
    return number < hostLimit(c) ? faos_CtrGetUsage(c.channel, static_cast<int>(number)) : RIR_CU_NONE;
}

RIR_STATUS PCK_ContainerIsRet(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask, bool* examined) {
    const RirApiEntryExit trace("PCK_ContainerIsRet");
    bool unused;
    Tested tested;
    return test(c, number, mask, examined ? *examined : unused, tested);
}

bool PCK_ContainerIs(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask) {
    bool examined = true;
    return PCK_ContainerIsRet(c, number, mask, &examined) != RIR_STS_SUCCESS && examined;
}

void PCK_ThrowIfContainerIs(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint64_t mask) { must(PCK_ContainerIsRet(c, number, mask)); }

bool PCK_ScsiDeviceIs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) { return !jobsOf(c, AifReqJobsForScsi, deviceHandle).empty(); }

void PCK_ThrowIfScsiDeviceIs(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    if (PCK_ScsiDeviceIs(c, deviceHandle)) throw RIR_STS_DEVICE_TASK_RUNNING;
}

void PCK_ValidateUserChunkSize(const FSAAPI_CONTEXT& c, std::uint32_t& stripeSize) {
    if (c.info.controllerMode == modeSimpleVolume || stripeSize == 0) return;
    if (stripeSize == 8 || stripeSize == 16 || stripeSize == 32 || stripeSize == 64) stripeSize *= 1024;
    for (std::uint64_t size = c.info.smallestStripe; size != 0 && size <= c.info.largestStripe; size *= 2) {
        if (size == stripeSize) return;
    }
    if (stripeSize != 8192 || !PCK_IsBrantServerLegacy(c)) throw RIR_STS_INVALID_STRIPE_SIZE;
}

void PCK_ValidateChunkSize(const FSAAPI_CONTEXT& c, std::uint32_t stripeSize, std::uint64_t size) {
    const bool known = stripeSize != 0 && stripeSize >= c.info.smallestStripe && stripeSize <= c.info.largestStripe &&
                       c.info.stripeStep != 0 && stripeSize % c.info.stripeStep == 0;
    if (!known || size % stripeSize != 0) throw RIR_STS_INVALID_STRIPE_SIZE;
}

void PCK_ValidateChannelMode(const FSAAPI_CONTEXT& c, std::uint32_t mode, std::span<const RIR_STORAGE_DEVICE> devices) {
    for (const RIR_STORAGE_DEVICE& device : devices) {
        const std::uint32_t bus = device.bus & 0xFF;
        if (bus >= c.info.busCount) throw RIR_STS_CHANNEL_NOT_FOUND;
        if (bus >= c.channelMode.size() || c.channelMode[bus] != mode) throw RIR_STS_INVALID_DEVICE;
    }
}

void checkPartitionLimit(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> list) {
    for (const RIR_STORAGE_DEVICE& device : list) {
        const auto times = std::ranges::count_if(list, [&](const RIR_STORAGE_DEVICE& other) { return sameAddress(other, device); });
        if (std::uint64_t(times) + CT_GetNumberOfPartitionsAlreadyOnDevice(c, device) > mostPartitionsOnDrive)
            throw RIR_STS_DISK_PARTITION_LIMIT;
    }
}

void PCK_ValidateFreeSpace(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE_SPACE> spaces, bool noMinimumSize,
                           std::uint32_t blockSize) {
    const RirApiEntryExit trace("PCK_ValidateFreeSpace");
    awaitShown(c, [&] { // drives that were only just prepared
        const auto listed = CT_UpdateCache(c);
        return std::ranges::none_of(
            spaces, [&](const RIR_STORAGE_DEVICE_SPACE& space) { return listed->onDrive(SCSI_GetInternalID(c, space.device)).empty(); });
    });
    const auto cache = CT_UpdateCache(c);
    std::vector<RIR_STORAGE_DEVICE> devices;
    for (const RIR_STORAGE_DEVICE_SPACE& space : spaces) devices.push_back(space.device);
    checkPartitionLimit(c, devices);

    std::uint64_t total = 0;
    for (std::size_t i = 0; i < spaces.size(); ++i) {
        const RIR_STORAGE_DEVICE_SPACE& space = spaces[i];
        const std::uint32_t handle = SCSI_GetInternalID(c, space.device);
        if (((space.start | space.size) & 0xFFFF) != 0) throw RIR_STS_SPACE_NOT_ALIGNED;
        PCK_ValidateChannelMode(c, ordinaryChannel, {&space.device, 1});
        if (isLeaving(c, handle)) throw RIR_STS_DEVICE_CONFIGURED;
        total += space.size;
        checkFreePiece(*cache, handle, space, blockSize);
        for (const RIR_STORAGE_DEVICE_SPACE& later : spaces.subspan(i + 1)) {
            if (SCSI_GetInternalID(c, later.device) == handle && overlap(space, later)) throw RIR_STS_SPACE_OVERLAPS;
        }
    }
    if (!noMinimumSize && total < c.info.minLogicalDriveSize) throw RIR_STS_CONTAINER_TOO_SMALL;
    PCK_ThrowIfTaken(c, devices, 0); // a drive may have space left whatever else it is used for
}

bool PCK_HasNoHostDriver(const FSAAPI_CONTEXT&) { return false; } // nothing opens a controller without its driver

bool PCK_IsBrantServerRomb(const FSAAPI_CONTEXT& c) {
    return c.info.adapterType == 9 || c.info.adapterType == 13 || c.info.adapterType == 14;
}

bool PCK_IsBrantServerLegacy(const FSAAPI_CONTEXT& c) { return PCK_IsBrantServerRomb(c) || c.info.adapterType == 8; }
