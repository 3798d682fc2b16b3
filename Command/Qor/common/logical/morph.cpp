// Changing a logical drive in place: RAID level, members, size and stripe size; mirrors made of volumes, broken and split.
#include <algorithm>
#include <array>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/logical/raidtypes.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "storlib/util/Blocks.h"

namespace {

// Adds to the morph commands the one result that needs its own status. Both rows share it, and
// they differ in the record that goes with them: CT_GenerateMorphContainer picks the row and the
// layout by the same flag.
constexpr Outcome obsolete{CT_RES_OBSOLETE_METADATA, RIR_STS_OBSOLETE_METADATA};
constexpr CtRow ctMorph = morphRow(CT_GEN_MORPH, changesConfig, obsolete), ctMorph64 = morphRow(CT_GEN_MORPH64, changesConfig, obsolete);

// Both sizes are in bytes and become blocks when the record is written. A block size of 0 stands
// for 512 there, though RirMorphContainer puts in the drive's own before it comes to that.
struct MorphRequest {
    tag_RIR_CONTAINER id;
    std::uint32_t newType, stripeSize;
    std::uint64_t newSize;
    bool addDevices;
    std::uint32_t blockSize;
};

// Checks the devices, writes the record for the controller field by field, sends it and waits
// until the new drives show up in the partitions. The sizes must fit the fields of the chosen
// layout, which is why the checks stand before the first put.
void CT_GenerateMorphContainer(FSAAPI_CONTEXT& c, const MorphRequest& request, const RaidType& target,
                               std::span<const RIR_STORAGE_DEVICE> devices) {
    enum Members : std::uint32_t { keep = 1, add = 2, replace = 4 };
    // The chunk size can be judged only for a striped target and when both sizes are given; a 0 in
    // either leaves the check out.
    if (target.reshaping == Reshaping::striped && request.stripeSize != 0 && request.newSize != 0)
        PCK_ValidateChunkSize(c, request.stripeSize, request.newSize);
    PCK_ValidateChannelMode(c, ordinaryChannel, devices);
    if (request.addDevices && devices.empty()) throw RIR_STS_MORPH_FAILED;
    // No devices means that the present members stay; otherwise the flag tells whether the list
    // joins them or takes their place.
    const std::uint32_t members = devices.empty() ? keep : request.addDevices ? add : replace;
    const std::uint32_t blockSize = blockSizeOr512(request.blockSize);
    const std::uint64_t blocks = bytesToBlocks(request.newSize, blockSize);

    const bool wide = c.supported(SUPP_64BIT_SLICES);
    const std::size_t slicesAt = wide ? 28 : 24; // the older record has no upper half of the size
    const auto slices = slicesOfDevices(c, devices);
    // A slice has one byte in the record, and without the wide layout the size has 32 bits.
    const bool fits = (wide || blocks <= 0xFFFFFFFF) && std::ranges::all_of(slices, [](std::uint32_t slice) { return slice <= 0xFF; });
    if (!fits) throw RIR_STS_BAD_PARAMETER; // cut to the record's fields, they would name another size or drive
    std::vector<std::uint8_t> record(slicesAt + mostMembers);
    put<std::uint32_t>(record, 0, request.id.number);
    put<std::uint32_t>(record, 4, target.classic);
    put<std::uint32_t>(record, 8, std::uint32_t(devices.size()));
    // The record counts in blocks: a stripe of 65536 bytes with blocks of 512 is written as 128.
    put<std::uint32_t>(record, 12, request.stripeSize / blockSize);
    put<std::uint64_t>(record, 16, blocks);
    // This must follow the size. In the older layout slicesAt is 24, so the field lies at 20, on
    // the upper half of the 64 bits just written at 16; that half is 0 there, as `fits` made sure.
    // In the wide layout it lies at 24, behind the size.
    put<std::uint32_t>(record, slicesAt - 4, members);
    std::ranges::transform(slices, record.begin() + std::ptrdiff_t(slicesAt), [](std::uint32_t s) { return std::uint8_t(s); });
    PCK_ThrowIfTaken(c, devices, useHost | useRemains);
    // Comes last before the command, because the record names the drive by number alone and the
    // checks above take time in which that number could pass to another drive.
    checkIdentity(c, request.id);
    run(c, wide ? ctMorph64 : ctMorph, {}, record);

    // Without new drives no partition has to appear, so there is nothing to wait for.
    if (slices.empty()) return;
    // The partitions are read again at each look, and the wait ends when each given drive has at
    // least one.
    awaitShown(c, [&] {
        const auto named = partitionsOn(c, slices);
        return std::ranges::all_of(slices, [&](std::uint32_t slice) { return std::ranges::count(named, slice, &Partition::drive) != 0; });
    });
}

// Estimates how many partitions the change will need, checks the limits and the target type, and
// leaves the command to CT_GenerateMorphContainer.
void CT_MorphContainer(FSAAPI_CONTEXT& c, const MorphRequest& request, std::span<const RIR_STORAGE_DEVICE> devices) {
    const RirApiEntryExit trace("CT_MorphContainer");
    const auto cache = CT_UpdateCache(c);
    std::size_t needed = devices.size() + (request.newType == RIR_TYPE_VOLUME_OF_MIRRORS);
    if (request.addDevices) {
        // When drives are added, the pieces that the logical drive already has on this controller
        // count too, besides one for each new drive.
        for (const auto& element : cache->of(request.id.number)) needed += element.partition.serial[0] == c.serial();
    }
    for (const RIR_STORAGE_DEVICE& device : devices) {
        if (CT_GetNumberOfPartitionsAlreadyOnDevice(c, device) > mostPartitionsOnDrive) throw RIR_STS_DISK_PARTITION_LIMIT;
    }
    // Adding 2 drives to a logical drive with 3 pieces gives 2 + 3, and with the reserve of 3 the
    // limit is tested for 8.
    CT_CheckMaxNumberOfPartitions(c, std::uint32_t(needed + 3));
    PCK_ThrowIfContainerIs(c, request.id.number, refuse::nothingMore); // the controller itself refuses drives that cannot change now
    if (devices.size() > c.info.maxMembers) throw RIR_STS_TOO_MANY_ELEMENTS;
    const RaidType& target = apiRaidType(request.newType);
    if (target.reshaping == Reshaping::never) throw RIR_STS_INVALID_CONTAINER_TYPE;
    CT_GenerateMorphContainer(c, request, target, devices);
}

// Decides between two sets of commands: split, mirror, unmirror and scrubOrCheck each ask it, as
// drives of several levels need other commands.
bool isSingleLevel(FSAAPI_CONTEXT& c, std::uint32_t number) { return PCK_ContainerIs(c, number, refuse::singleLevel); }

// The second half gets a free number before the command, since the command has to name it. The
// steps towards the host and the reading of its id come after, when the new drive exists.
void split(FSAAPI_CONTEXT& c, std::uint32_t number, tag_RIR_CONTAINER& second) {
    const std::uint32_t newNumber = CT_GetNextFreeContainer(c, false, true);
    faos_TakeContainerSnapshot(c, isSingleLevel(c, number) ? splitPrimary : splitSecondary, {}, number, newNumber);
    faos_ReReadPartitionTable(c, newNumber);
    RirExposeCtrToOs(c, newNumber);
    second = CT_GetStandardID(c, newNumber);
}

constexpr std::size_t mostMirrors = 32; // that one command makes
struct MirrorCommand {
    std::uint16_t number, count;
    std::uint32_t zero;
    std::array<std::uint32_t, mostMirrors> slices;
};
// 2 + 2 + 4 bytes and 32 slices of 4 make 136. The structure is sent as it lies in memory, so
// padding or a moved field would change what the controller reads.
static_assert(sizeof(MirrorCommand) == 136);

// A drive of several levels needs a slice for each of its members.
void mirror(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id, std::span<const std::uint32_t> slices) {
    const std::uint32_t number = id.number;
    cttype record;
    std::uint32_t type;
    if (!CT_GetContainer(c, number, record, type)) throw RIR_STS_CONTAINER_NOT_FOUND;
    if (isSingleLevel(c, number)) {
        // A single-level drive can be mirrored only while it consists of one piece.
        if (record.entries > 1) throw RIR_STS_TOO_MANY_ELEMENTS;
        if (slices.size() > 2) throw RIR_STS_TOO_MANY_DEVICES;
        CT_CheckMaxNumberOfPartitions(c, 1);
        checkIdentity(c, id); // again, as the checks took a while
        // Just the first slice is used, even when two were given, so the caller has to put the new
        // drive in front. The list must not be empty; RirCreateMirrorFromVolume refuses that
        // earlier.
        CT_GenerateMirror(c, number, slices[0]);
    } else {
        if (record.entries < slices.size()) throw RIR_STS_TOO_MANY_DEVICES;
        if (record.entries > slices.size()) throw RIR_STS_TOO_FEW_DEVICES;
        MirrorCommand command{};
        command.number = std::uint16_t(number);
        command.count = std::uint16_t(slices.size());
        // Fits because RirCreateMirrorFromVolume lets no more than mostMirrors devices through.
        // The places behind stay 0.
        std::ranges::copy(slices, command.slices.begin());
        CT_CheckMaxNumberOfPartitions(c, command.count);
        checkIdentity(c, id);
        run(c, ctGenerateMirror2, {}, bytesOf(std::as_const(command)));
    }
}

void unmirror(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    if (isSingleLevel(c, id.number)) return CT_UnMirror(c, id.number);
    const RIR_CONTAINER_INFO_EXTND info = infoOf(c, id);
    if (info.isBrokenMirror()) throw RIR_STS_UNMIRROR_WRONG_STATE;
    // In a drive of several levels the mirrors are its members, so each one is broken up by its
    // own number. The smaller bound keeps the loop inside the array.
    for (std::uint32_t i = 0; i < std::min(info.memberCount, mostMembers); ++i) CT_UnMirror(c, info.members[i].container().number);
}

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

// Chooses the way by the present type and the wanted one: a mirror that becomes a volume is split
// or unmirrored, a volume that becomes a mirror goes to RirCreateMirrorFromVolume, and the rest is
// a morph. The ids are copies, so the caller's own is not changed.
RIR_STATUS RirMorphContainer(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t newType, std::uint32_t deviceCount,
                             const RIR_STORAGE_DEVICE* devices, std::uint32_t stripeSize, std::uint64_t newSize, int addDevices,
                             std::uint32_t blockSize) {
    return entry<Gate::Write>("RirMorphContainer", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || (!devices && deviceCount != 0)) throw RIR_STS_BAD_PARAMETER;
        if (stripeSize != 0 && (newType == RIR_TYPE_MIRROR || newType == RIR_TYPE_VOLUME)) throw RIR_STS_TYPE_HAS_NO_STRIPE;
        PCK_ValidateUserChunkSize(c, stripeSize);
        const RIR_CONTAINER_INFO_EXTND info = infoOf(c, *container);
        std::vector<RIR_STORAGE_DEVICE> list(devices, devices + deviceCount);

        tag_RIR_CONTAINER changed = *container, second;
        if (info.type == RIR_TYPE_MIRROR && newType == RIR_TYPE_VOLUME) {
            // With two or more devices both halves live on, so this asks for a split (operation
            // 1). The id of the second half is not passed on to the caller.
            if (deviceCount > 1) return RirMirror(handle, 1, &changed, &second);
            checkIdentity(c, *container);
            CT_UnMirror(c, container->number);
        } else if (info.type == RIR_TYPE_VOLUME && newType == RIR_TYPE_MIRROR) {
            const RIR_STORAGE_DEVICE& present = info.members[0].device;
            // The caller may list the drive that the volume already lies on. {present, new}
            // becomes {new, new}, so that the first entry, which mirror() uses, is the new drive.
            if (list.size() > 1 && list[0].bus == present.bus && list[0].target == present.target) list[0] = list[1];
            return RirCreateMirrorFromVolume(handle, &changed, deviceCount, list.data());
        } else {
            CT_MorphContainer(c, {*container, newType, stripeSize, newSize, addDevices != 0, blockSize != 0 ? blockSize : info.blockSize},
                              list);
        }
        return RIR_STS_SUCCESS;
    });
}

RIR_STATUS RirGrowPrimaryVolumeSet(void* handle, const tag_RIR_CONTAINER* container, const RIR_STORAGE_DEVICE_SPACE* space, std::uint32_t,
                                   std::uint32_t blockSize) {
    return entry<Gate::Write>("RirGrowPrimaryVolumeSet", handle, [&](FSAAPI_CONTEXT& c) {
        using namespace refuse;
        constexpr std::uint64_t smallest = 0x2000000;
        if (!container || !space) throw RIR_STS_BAD_PARAMETER;
        checkIdentity(c, *container);
        PCK_ThrowIfContainerIs(c, container->number, locked | full | notVolume | taskRunning | readOnly | partOfMultilevel | multilevel);
        // Space is judged next, and a cached picture of the partitions could show as free what has
        // been taken since.
        CT_InvalidateCache(c);
        PCK_ValidateFreeSpace(c, {space, 1}, true, blockSize);
        PCK_ThrowIfInUse(c, {&space->device, 1}, useHost);
        if (space->size < smallest) throw RIR_STS_EXTENSION_TOO_SMALL;
        const std::uint64_t blocks = bytesToBlocks(space->size, blockSize);
        // Refused instead of cut: with blocks of 512 the largest extension is one block short of 2
        // TiB.
        if (blocks > 0xFFFFFFFF) throw RIR_STS_BAD_PARAMETER; // more than the command can say
        CT_CheckMaxNumberOfPartitions(c, 1);
        const std::uint32_t slice = sliceOfDevice(c, space->device);
        checkIdentity(c, *container); // again, as the checks above took a while
        CT_VolumeAdd(c, container->number, slice, std::uint32_t(blocks));
        faos_ExposeExtendedContainer(c.channel, container->number);
    });
}

RIR_STATUS RirCreateMirrorFromVolume(void* handle, tag_RIR_CONTAINER* container, std::uint32_t deviceCount,
                                     const RIR_STORAGE_DEVICE* devices) {
    return entry<Gate::Write>("RirCreateMirrorFromVolume", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || !devices || deviceCount == 0) throw RIR_STS_BAD_PARAMETER;
        const std::uint32_t number = container->number;
        const std::span list(devices, deviceCount);
        checkIdentity(c, *container);
        PCK_ThrowIfContainerIs(c, number, refuse::locked);
        // A false result is taken to mean that there is no such drive.
        if (!CT_CheckConflicts(c, number)) throw RIR_STS_CONTAINER_NOT_FOUND;
        PCK_ValidateChannelMode(c, ordinaryChannel, list);
        if (list.size() > mostMirrors) throw RIR_STS_TOO_MANY_DEVICES;
        checkPartitionLimit(c, list);
        PCK_ThrowIfTaken(c, list, useHost | useRemains);
        mirror(c, *container, slicesOfDevices(c, list));
        faos_Sleep(1000); // until the controller shows the change
        *container = CT_GetStandardID(c, number);
    });
}

RIR_STATUS RirMirror(void* handle, int operation, tag_RIR_CONTAINER* container, tag_RIR_CONTAINER* newContainer) {
    return entry<Gate::Read>("RirMirror", handle, [&](FSAAPI_CONTEXT& c) {
        enum : int { doUnmirror = 0, doSplit = 1, doScrub = 4, doCheck = 5 };
        checkMode(c, Gate::Write);
        // The second id is needed for a split alone; the other operations may pass null for it.
        if (!container || (operation == doSplit && !newContainer)) throw RIR_STS_BAD_PARAMETER;
        const std::uint32_t number = container->number;
        PCK_ThrowIfContainerIs(c, number, refuse::nothingMore);
        checkIdentity(c, *container);
        RIR_STATUS status = RIR_STS_SUCCESS;
        if (operation == doUnmirror) {
            unmirror(c, *container);
        } else if (operation == doSplit) {
            split(c, number, *newContainer);
        } else if (operation == doScrub || operation == doCheck) {
            scrubOrCheck(c, number, operation == doScrub);
        } else {
            // Set and not thrown, so the caller's id is still read anew below before this status
            // is returned.
            status = RIR_STS_INVALID_MIRROR_FUNCTION;
        }
        *container = CT_GetStandardID(c, number);
        return status;
    });
}
