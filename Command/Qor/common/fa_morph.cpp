// Changing a logical drive in place: RAID level, members, size and stripe size; mirrors made of volumes, broken and split.
#include <algorithm>
#include <array>

#include "Command/Qor/common/ct_command.h"
#include "Command/Qor/common/ct_partition.h"
#include "Command/Qor/common/fa_checks.h"
#include "Command/Qor/common/fa_config.h"
#include "Command/Qor/common/fa_container.h"
#include "Command/Qor/common/fa_context.h"
#include "Command/Qor/common/fa_entry.h"
#include "Command/Qor/common/fa_partitions.h"

namespace {

// Changes existing logical drives: requests are checked first, then turned into controller
// commands. RirMorphContainer chooses the route: a mirror that becomes a volume is split or
// unmirrored, a volume that becomes a mirror goes to RirCreateMirrorFromVolume, and every other
// change is sent as one morph record. Many commands exist in two forms, for single-level drives
// and for those built of other logical drives, and isSingleLevel decides between them. Devices are
// named to the controller by slice numbers, which slicesOf looks up.
constexpr std::uint32_t typeMirror = 1, typeVolume = 3, typeRaidVolume = 15; // API container types

// `type` is the API type that a caller asks for and `firmwareType` the one that goes into the
// record. `striped` decides whether the stripe size is checked against the new size.
struct MorphTarget {
    std::uint32_t type, firmwareType;
    bool striped;
};
// Asking for type 34, for example, sends firmware type 15. A type that is not in this table cannot
// be morphed to and gives status 22.
constexpr MorphTarget targets[] = {{1, 2, false},  {2, 3, true},    {3, 1, false},  {4, 4, true},   {9, 9, true},  {11, 13, true},
                                   {13, 10, true}, {15, 12, false}, {34, 15, true}, {40, 17, true}, {45, 18, true}};

// Both morph commands share these results, so a caller gets the same status whichever record the
// controller takes.
constexpr CtRow morphBy(std::uint32_t command) {
    return {command,
            {253},
            323,
            {{255, 324}, {256, 41}, {257, 325}, {258, 326}, {259, 327}, {260, 91}, {261, 31}, {331, 496}, {332, 497}, {389, 610}},
            changesConfig};
}
constexpr CtRow ctMorph = morphBy(CT_GEN_MORPH), ctMorph64 = morphBy(CT_GEN_MORPH64);

// Sizes are in bytes here and become blocks only in the record. A block size of 0 means 512.
struct MorphRequest {
    std::uint32_t number, newType, stripeSize;
    std::uint64_t newSize;
    bool addDevices;
    std::uint32_t blockSize;
};

// Keeps the order of the devices and gives one slice for each, so the result matches the device
// count in the record.
std::vector<std::uint32_t> slicesOf(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices) {
    std::vector<std::uint32_t> slices;
    for (const RIR_STORAGE_DEVICE& device : devices) slices.push_back(sliceOfDevice(c, device));
    return slices;
}

// Builds the morph record and sends it. The record has room for mostMembers slices of one byte
// each, so the device list must not be longer than that.
void CT_GenerateMorphContainer(FSAAPI_CONTEXT& c, const MorphRequest& request, const MorphTarget& target,
                               std::span<const RIR_STORAGE_DEVICE> devices) {
    enum Members : std::uint32_t { keep = 1, add = 2, replace = 4 };
    // A stripe size or new size of 0 skips this check and goes into the record as 0.
    if (target.striped && request.stripeSize != 0 && request.newSize != 0) PCK_ValidateChunkSize(c, request.stripeSize, request.newSize);
    PCK_ValidateChannelMode(c, 1, devices);
    if (request.addDevices && devices.empty()) throw rirStatus(323);
    // Without devices the drive keeps its members; with devices they either join the present
    // members or take their place.
    const std::uint32_t members = devices.empty() ? keep : request.addDevices ? add : replace;
    const std::uint32_t blockSize = request.blockSize != 0 ? request.blockSize : 512;
    // Rounds down to whole blocks: 1 GiB in blocks of 512 bytes gives 2097152.
    const std::uint64_t blocks = request.newSize / blockSize;

    const bool wide = c.supported(0x10);
    const std::size_t slicesAt = wide ? 28 : 24; // the older record has no upper half of the size
    const auto slices = slicesOf(c, devices);
    const bool fits = (wide || blocks <= 0xFFFFFFFF) && std::ranges::all_of(slices, [](std::uint32_t slice) { return slice <= 0xFF; });
    if (!fits) throw RIR_STS_BAD_PARAMETER; // cut to the record's fields, they would name another size or drive
    std::vector<std::uint8_t> record(slicesAt + mostMembers);
    put<std::uint32_t>(record, 0, request.number);
    put<std::uint32_t>(record, 4, target.firmwareType);
    put<std::uint32_t>(record, 8, std::uint32_t(devices.size()));
    put<std::uint32_t>(record, 12, request.stripeSize / blockSize);
    put<std::uint64_t>(record, 16, blocks);
    // Must follow the size: in the older record this word lies at 20, over the upper half of the
    // 64-bit value just written at 16. That half is zero there, because larger sizes were refused
    // above.
    put<std::uint32_t>(record, slicesAt - 4, members);
    std::ranges::transform(slices, record.begin() + std::ptrdiff_t(slicesAt), [](std::uint32_t s) { return std::uint8_t(s); });
    run(c, wide ? ctMorph64 : ctMorph, {}, record);
}

// Makes the checks that need the state of the controller before the record is built, so that a
// refused request changes nothing.
void CT_MorphContainer(FSAAPI_CONTEXT& c, const MorphRequest& request, std::span<const RIR_STORAGE_DEVICE> devices) {
    const RirApiEntryExit trace("CT_MorphContainer");
    const auto cache = CT_UpdateCache(c);
    // Counts the partitions that the change may need. Adding 2 devices to a drive with 3
    // partitions on this controller gives 2 + 3, and the 3 added at the check below make it 8;
    // type 15 needs one more.
    std::size_t needed = devices.size() + (request.newType == typeRaidVolume);
    if (request.addDevices) {
        for (const auto& element : cache->of(request.number)) needed += element.partition.serial[0] == c.serial();
    }
    for (const RIR_STORAGE_DEVICE& device : devices) {
        if (CT_GetNumberOfPartitionsAlreadyOnDevice(c, device) > mostPartitionsOnDrive) throw rirStatus(581);
    }
    CT_CheckMaxNumberOfPartitions(c, std::uint32_t(needed + 3));
    PCK_ThrowIfContainerIs(c, request.number, refuse::nothingMore); // the controller itself refuses drives that cannot change now
    if (devices.size() > c.info.maxMembers) throw rirStatus(24);
    const auto target = std::ranges::find(targets, request.newType, &MorphTarget::type);
    if (target == std::end(targets)) throw rirStatus(22);
    CT_GenerateMorphContainer(c, request, *target, devices);
}

// False also for a drive that could not be looked at, so callers then take the multilevel path.
bool isSingleLevel(FSAAPI_CONTEXT& c, std::uint32_t number) { return PCK_ContainerIs(c, number, refuse::singleLevel); }

// The number has to be reserved first, since the snapshot call creates the second half under it.
// The partition table is read again before the new drive is shown to the host, and `second` is
// filled in only when all of this went through.
void split(FSAAPI_CONTEXT& c, std::uint32_t number, tag_RIR_CONTAINER& second) {
    const std::uint32_t newNumber = CT_GetNextFreeContainer(c, false, true);
    faos_TakeContainerSnapshot(c, isSingleLevel(c, number) ? splitPrimary : splitSecondary, {}, number, newNumber);
    faos_ReReadPartitionTable(c, newNumber);
    RirExposeCtrToOs(c, newNumber);
    second = CT_GetStandardID(c, newNumber);
}

// A multilevel drive has logical drives as members, and each of them is unmirrored on its own. The
// mirror state is tested before the first one; should a later member throw, the earlier ones stay
// unmirrored.
void unmirror(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    if (isSingleLevel(c, id.number)) return CT_UnMirror(c, id.number);
    const RIR_CONTAINER_INFO_EXTND info = infoOf(c, id);
    if (info.mirrorState == 2 || info.mirrorState == 3) throw rirStatus(95);
    for (std::uint32_t i = 0; i < std::min(info.memberCount, mostMembers); ++i) CT_UnMirror(c, info.members[i].container().number);
}

// `fix` selects scrubbing, otherwise the drive is only checked. Locked drives and drives without
// redundancy are refused for both.
void scrubOrCheck(FSAAPI_CONTEXT& c, std::uint32_t number, bool fix) {
    RirDebugPrintf("OXUAPI : Using obsolete function.  Use RirContainer");
    PCK_ThrowIfContainerIs(c, number, refuse::locked | refuse::notRedundant);
    if (isSingleLevel(c, number)) {
        fix ? CT_ScrubContainer(c, number) : CT_CheckContainer(c, number);
    } else {
        fix ? CT_Scrub2Container(c, number) : CT_Check2Container(c, number);
    }
}

} // namespace

// The first drive sets the type that the others must share, else 421. Mirrors may have 48 members
// together: 24 mirrors of two pass, a 25th makes 50 and throws 24. The limit is tested from the
// second drive on, and an empty list passes.
void CheckMContainerValidity(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> drives) {
    constexpr std::uint32_t mostMirrorMembers = 48;
    std::uint32_t type = 0, members = 0;
    for (const tag_RIR_CONTAINER& drive : drives) {
        const RIR_CONTAINER_INFO_EXTND info = infoOf(c, drive);
        members += info.memberCount;
        if (&drive == &drives.front()) {
            type = info.type;
            continue;
        }
        if (info.type != type) throw rirStatus(421);
        if (type == typeMirror && members > mostMirrorMembers) throw rirStatus(24);
    }
}

RIR_STATUS RirMorphContainer(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t newType, std::uint32_t deviceCount,
                             const RIR_STORAGE_DEVICE* devices, std::uint32_t stripeSize, std::uint64_t newSize, int addDevices,
                             std::uint32_t blockSize) {
    return entry<Gate::Write>("RirMorphContainer", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || (!devices && deviceCount != 0)) throw RIR_STS_BAD_PARAMETER;
        // Mirrors and volumes have no stripes, so a stripe size for them is an error and is not
        // ignored.
        if (stripeSize != 0 && (newType == typeMirror || newType == typeVolume)) throw rirStatus(577);
        PCK_ValidateUserChunkSize(c, stripeSize);
        const RIR_CONTAINER_INFO_EXTND info = infoOf(c, *container);
        std::vector<RIR_STORAGE_DEVICE> list(devices, devices + deviceCount);

        // The called functions write a new identification back. These copies keep the caller's
        // container unchanged, and the identification of a split-off half is dropped.
        tag_RIR_CONTAINER changed = *container, second;
        if (info.type == typeMirror && newType == typeVolume) {
            // Operation 1 is the split, which keeps both halves as logical drives; with one device
            // or none the mirror is only broken.
            if (deviceCount > 1) return RirMirror(handle, 1, &changed, &second);
            CT_UnMirror(c, container->number);
        } else if (info.type == typeVolume && newType == typeMirror) {
            const RIR_STORAGE_DEVICE& present = info.members[0].device;
            // The new half must not land on the disk that holds the volume. For a single-level
            // drive only the first device is used, so with the volume on A the list A, B becomes
            // B, B.
            if (list.size() > 1 && list[0].bus == present.bus && list[0].target == present.target) list[0] = list[1];
            return RirCreateMirrorFromVolume(handle, &changed, deviceCount, list.data());
        } else {
            CT_MorphContainer(c, {container->number, newType, stripeSize, newSize, addDevices != 0, blockSize}, list);
        }
        return RIR_STS_SUCCESS;
    });
}

RIR_STATUS RirGrowPrimaryVolumeSet(void* handle, const tag_RIR_CONTAINER* container, const RIR_STORAGE_DEVICE_SPACE* space, std::uint32_t,
                                   std::uint32_t freeSpaceArgument) {
    return entry<Gate::Write>("RirGrowPrimaryVolumeSet", handle, [&](FSAAPI_CONTEXT& c) {
        using namespace refuse;
        constexpr std::uint64_t smallest = 0x2000000;
        if (!container || !space) throw RIR_STS_BAD_PARAMETER;
        // The qualified name is needed: mostMembers is also the constant that sizes the member
        // lists, and the using directive would make the plain name ambiguous.
        PCK_ThrowIfContainerIs(c, container->number,
                               locked | refuse::mostMembers | notVolume | taskRunning | readOnly | partOfMultilevel | multilevel);
        PCK_ValidateFreeSpace(c, {space, 1}, true, freeSpaceArgument);
        // The smallest extension is 32 MiB, which is 65536 blocks of 512 bytes.
        if (space->size < smallest) throw rirStatus(310);
        const std::uint64_t blocks = space->size / 512;
        if (blocks > 0xFFFFFFFF) throw RIR_STS_BAD_PARAMETER; // more than the command can say
        CT_VolumeAdd(c, container->number, sliceOfDevice(c, space->device), std::uint32_t(blocks));
        // The host is told only after the controller has accepted the larger size.
        faos_ExposeExtendedContainer(c.channel, container->number);
    });
}

RIR_STATUS RirCreateMirrorFromVolume(void* handle, tag_RIR_CONTAINER* container, std::uint32_t deviceCount,
                                     const RIR_STORAGE_DEVICE* devices) {
    return entry<Gate::Write>("RirCreateMirrorFromVolume", handle, [&](FSAAPI_CONTEXT& c) {
        // Sent as raw bytes, so the layout is fixed: 2 + 2 + 4 + 32 * 4 = 136. Slices beyond
        // `count` stay zero.
        struct {
            std::uint16_t number, count;
            std::uint32_t zero;
            std::array<std::uint32_t, 32> slices;
        } command{};
        static_assert(sizeof command == 136);
        constexpr RIR_STATUS tooManyDevices = rirStatus(27);

        if (!container || !devices || deviceCount == 0) throw RIR_STS_BAD_PARAMETER;
        const std::uint32_t number = container->number;
        const std::span list(devices, deviceCount);
        PCK_ThrowIfContainerIs(c, number, refuse::locked);
        if (!CT_CheckConflicts(c, number)) throw RIR_STS_CONTAINER_NOT_FOUND;
        PCK_ValidateChannelMode(c, 1, list);
        if (list.size() > command.slices.size()) throw tooManyDevices;
        for (const RIR_STORAGE_DEVICE& device : list) {
            // Each mention of a device will take one partition on it, so a disk listed twice that
            // already holds 3 partitions counts as 5.
            const auto times = std::ranges::count_if(list, [&](const RIR_STORAGE_DEVICE& other) {
                return other.bus == device.bus && other.target == device.target && other.lun == device.lun &&
                       other.controllerSerial == device.controllerSerial;
            });
            if (std::uint64_t(times) + CT_GetNumberOfPartitionsAlreadyOnDevice(c, device) > mostPartitionsOnDrive) throw rirStatus(581);
        }
        const auto slices = slicesOf(c, list);

        cttype record;
        std::uint32_t type;
        if (!CT_GetContainer(c, number, record, type)) throw RIR_STS_CONTAINER_NOT_FOUND;
        if (isSingleLevel(c, number)) {
            // A volume of several pieces cannot be mirrored this way. Two devices are accepted,
            // but only the first receives the new half.
            if (record.entries > 1) throw rirStatus(24);
            if (list.size() > 2) throw tooManyDevices;
            CT_GenerateMirror(c, number, slices[0]);
        } else {
            // A multilevel drive needs exactly one device for each of its entries: too many give
            // 27, too few 154.
            if (record.entries < list.size()) throw tooManyDevices;
            if (record.entries > list.size()) throw rirStatus(154);
            command.number = std::uint16_t(number);
            command.count = std::uint16_t(list.size());
            std::ranges::copy(slices, command.slices.begin());
            CT_GenerateMirror2(c, bytesOf(command));
        }
        faos_Sleep(1000); // until the controller shows the change
        *container = CT_GetStandardID(c, number);
    });
}

RIR_STATUS RirMirror(void* handle, int operation, tag_RIR_CONTAINER* container, tag_RIR_CONTAINER* newContainer) {
    return entry<Gate::Read>("RirMirror", handle, [&](FSAAPI_CONTEXT& c) {
        enum : int { doUnmirror = 0, doSplit = 1, doScrub = 4, doCheck = 5 };
        // The entry gate admits readers, so the right to write is checked here, before the
        // arguments are looked at.
        checkMode(c, Gate::Write);
        if (!container || (operation == doSplit && !newContainer)) throw RIR_STS_BAD_PARAMETER;
        const std::uint32_t number = container->number;
        PCK_ThrowIfContainerIs(c, number, refuse::nothingMore);
        RIR_STATUS status = RIR_STS_SUCCESS;
        if (operation == doUnmirror) {
            unmirror(c, *container);
        } else if (operation == doSplit) {
            split(c, number, *newContainer);
        } else if (operation == doScrub || operation == doCheck) {
            scrubOrCheck(c, number, operation == doScrub);
        } else {
            // Returned and not thrown, so the caller's identification is still refreshed below
            // after an unknown operation.
            status = rirStatus(30);
        }
        *container = CT_GetStandardID(c, number);
        return status;
    });
}
