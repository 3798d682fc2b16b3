// RirContainer: the operations on one logical drive, each named by a function code; and what all changes of logical drives have in common.
#include "Command/Qor/common/logical/container.h"

#include <algorithm>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/logical/delete.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {

void CT_Zero(FSAAPI_CONTEXT& c, std::uint32_t number) {
    run(c, ctZero, {number, 0xFFFFFFFF});
    AIF_FileSystemChange(c, number);
}

void zero(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    PCK_ThrowIfContainerIs(c, id.number,
                           refuse::locked | refuse::passThrough | refuse::snapshotSource | refuse::snapshot | refuse::taskRunning |
                               refuse::readOnly | refuse::partOfMultilevel);
    const auto clear = [&] {
        checkIdentity(c, id); // again, as the checks above took a while
        CT_Zero(c, id.number);
    };
    if (c.option(OPT_EXPOSES_ITSELF)) return clear();
    withoutHost(c, id.number, true, clear);
}

void move(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t destination) {
    PCK_ThrowIfContainerIs(c, number,
                           refuse::locked | refuse::passThrough | refuse::snapshot | refuse::taskRunning | refuse::partOfMultilevel);
    if (CT_PhantomOrRealExists(c, destination, true)) throw RIR_STS_NUMBER_IN_USE;
    withoutHost(c, number, false, [&] { CT_MoveContainer(c, number, destination); });
    RirExposeCtrToOs(c, destination);
}

void changeUserFlags(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint16_t set, std::uint16_t clear) {
    PCK_ThrowIfContainerIs(c, number, refuse::snapshot | refuse::partOfMultilevel);
    CT_WriteUserFlags(c, number, std::uint16_t((CT_ReadUserFlags(c, number) | set) & ~clear));
}

void mustBeRedundant(FSAAPI_CONTEXT& c, std::uint32_t number) {
    PCK_ThrowIfContainerIs(c, number, refuse::locked | refuse::passThrough | refuse::notRedundant);
}

// Building redundancy would take a dead member for good data.
void scrub(FSAAPI_CONTEXT& c, std::uint32_t number) {
    bool examined;
    const RIR_STATUS status = PCK_ContainerIsRet(c, number, refuse::noDeadPartition, &examined);
    if (!examined) throw status;
    if (status == RIR_STS_SUCCESS)
        throw PCK_ContainerIs(c, number, refuse::notSnapshot) ? RIR_STS_SCRUB_DEAD_PARTITION : RIR_STS_TASK_RUNNING;
    mustBeRedundant(c, number);
    PCK_ContainerIs(c, number, refuse::singleLevel) ? CT_ScrubContainer(c, number) : CT_Scrub2Container(c, number);
}

void readSnapshotSlots(FSAAPI_CONTEXT& c, SnapshotSlots& answer) {
    struct Slot {
        std::uint32_t words[4];
    };
    answer.used = 0;
    std::array<Slot, 24> slots{};
    CT_GetSSMapInfo(c, answer.container.number, bytesOf(slots));
    for (std::size_t i = 0; i < slots.size(); ++i) answer.used |= std::uint64_t{slots[i].words[0] != 0} << i;
}

void setDelay(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t delay) {
    if (!CT_CheckConflicts(c, number)) throw RIR_STS_CONTAINER_NOT_FOUND;
    if (delay > 100) throw RIR_STS_DELAY_TOO_LONG;
    CT_SetMirrorDelay(c, number, delay);
    tellClients(c, RIR_EM_PRIORITY_CHANGE, number);
}

void promote(FSAAPI_CONTEXT& c, std::uint32_t number) {
    using namespace refuse;
    PCK_ThrowIfContainerIs(c, number, locked | passThrough | snapshot | partOfMultilevel | multilevel);
    if (CT_GetNextFreeContainer(c, true, false) < c.info.hostVisibleDrives) throw RIR_STS_NO_HIDDEN_NUMBER;
    CT_CheckMaxNumberOfPartitions(c, 1);
    CT_Promote(c, number);
}

void reviveMembers(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    if (PCK_ContainerIs(c, id.number, refuse::noDeadPartition)) throw RIR_STS_NO_DEAD_PARTITION;
    CT_EnableRaid5(c, id.number, id.uid);
    CT_InvalidateCache(c);
}

template <class T>
T& operand(void* argument) {
    if (!argument) throw RIR_STS_BAD_PARAMETER;
    return *static_cast<T*>(argument);
}

// Codes that are known but not carried out here still have their arguments checked.
[[noreturn]] void refuseFunction(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t function, void* argument) {
    switch (function) {
        case 15:
            if (holdsData(CT_GetContainerUsage(c, operand<const tag_RIR_CONTAINER>(argument).number))) throw RIR_STS_HOLDS_DATA;
            [[fallthrough]];
        case 16:
            PCK_ThrowIfContainerIs(c, n, refuse::passThrough);
            [[fallthrough]];
        case 17:
        case 27:
        case 28:
            throw RIR_STS_NOT_IMPLEMENTED;
        default:
            throw RIR_STS_INVALID_OPERATION;
    }
}

// The functions that leave data and layout as they are.
void changeSetting(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t function, void* argument) {
    using namespace refuse;
    switch (function) {
        case RIR_CO_LOCK:
            PCK_ThrowIfContainerIs(c, n, partOfMultilevel);
            return CT_LockContainer(c, n);
        case RIR_CO_UNLOCK:
            PCK_ThrowIfContainerIs(c, n, partOfMultilevel | taskRunning);
            return CT_UnlockContainer(c, n);
        case RIR_CO_MAKE_READ_ONLY:
        case RIR_CO_MAKE_READ_WRITE:
            PCK_ThrowIfContainerIs(c, n, refuse::open | locked | snapshotSource | snapshot | brokenMirrorHalf | partOfMultilevel);
            function == RIR_CO_MAKE_READ_ONLY ? CT_MakeReadOnly(c, n) : CT_MakeReadWrite(c, n);
            return RirCtrChangeComplete(c, n);
        case RIR_CO_SET_DELAY:
            return setDelay(c, n, operand<const std::uint32_t>(argument));
        case RIR_CO_SET_USER_FLAGS:
            return changeUserFlags(c, n, operand<const std::uint16_t>(argument), 0);
        case RIR_CO_CLEAR_USER_FLAGS:
            return changeUserFlags(c, n, 0, operand<const std::uint16_t>(argument));
        case RIR_CO_SET_LABEL:
            PCK_ThrowIfContainerIs(c, n, locked | passThrough | partOfMultilevel);
            return CT_SetName(c, n, argument ? static_cast<const char*>(argument) : "");
        default:
            refuseFunction(c, n, function, argument);
    }
}

void runFunction(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id, std::uint32_t function, void* argument) {
    using namespace refuse;
    const std::uint32_t n = id.number;
    switch (function) {
        case RIR_CO_CLEAR_UNUSED:
            if (holdsData(CT_GetContainerUsage(c, n))) throw RIR_STS_HOLDS_DATA;
            return zero(c, id);
        case RIR_CO_CLEAR:
        case RIR_CO_ZERO_ALWAYS:
        case RIR_CO_CLEAR_NEW:
        case RIR_CO_ZERO:
            return zero(c, id);
        case RIR_CO_PROMOTE:
            return promote(c, n);
        case RIR_CO_DELETE:
        case RIR_CO_DELETE_TOO:
            return deleteDrive(c, id, Deletion::ofUnused);
        case RIR_CO_DELETE_IN_USE:
            return deleteDrive(c, id, Deletion::ofMounted);
        case RIR_CO_DELETE_UNCONDITIONAL:
            return deleteDrive(c, id, Deletion::byForce);
        case RIR_CO_MOVE:
            return move(c, n, operand<const tag_RIR_CONTAINER>(argument).number);
        case RIR_CO_ADD_LEVEL:
            PCK_ThrowIfContainerIs(c, n, locked | passThrough | snapshotSource | snapshot | partOfMultilevel | multilevel);
            CT_CheckMaxNumberOfPartitions(c, 1);
            return CT_AddLevel(c, n);
        case RIR_CO_SCRUB:
            return scrub(c, n);
        case RIR_CO_CHECK:
            mustBeRedundant(c, n);
            return PCK_ContainerIs(c, n, singleLevel) ? CT_CheckContainer(c, n) : CT_Check2Container(c, n);
        case RIR_CO_RESTART_MORPH:
            PCK_ThrowIfContainerIs(c, n, locked);
            return CT_RestartMorph(c, n);
        case RIR_CO_RESTORE_CONTAINER:
            return reviveMembers(c, id);
        case RIR_CO_READ_SNAPSHOT_SLOTS:
            return readSnapshotSlots(c, operand<SnapshotSlots>(argument));
        default:
            return changeSetting(c, n, function, argument);
    }
}

bool mayBeOpen(FSAAPI_CONTEXT& c, std::uint32_t number) {
    RIR_CONTAINER_USAGE usage = RIR_CU_UX_OPEN;
    attempt([&] { usage = faos_CtrGetUsage(c.channel, static_cast<int>(number)); });
    return usage == RIR_CU_UX_OPEN;
}

// The drives of the user that have a hidden number, by the present snapshot.
std::vector<std::uint32_t> hiddenDrives(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> wanted) {
    std::vector<std::uint32_t> numbers;
    const auto config = qorIoConfig(c);
    const auto isDrive = [&](std::uint32_t handle) { return logDevOfHandle(*config, handle) != nullptr; };
    const auto isReshaped = [&](const RirQorIoLogDevInfo& device) {
        return isDrive(device.record.hMorphSource) || isDrive(device.record.hMorphDestination);
    };
    // The helpers of a reconfiguration cannot be told from other drives, and the record that names them may be missing.
    if (!config || config->unreadLogDevs != RIR_STS_SUCCESS || std::ranges::any_of(config->logDevs, isReshaped)) return numbers;
    for (const RirQorIoLogDevInfo& device : config->logDevs) {
        const QORIO_LOGDEV_INFO_S& drive = device.record;
        if (drive.containerNum < hostLimit(c) || !device.topLevel() || device.offline()) continue;
        if ((drive.flags1 & isSsdCache) != 0 || isDrive(drive.ssHOriginal)) continue;
        if (std::ranges::count(wanted, drive.containerNum, &tag_RIR_CONTAINER::number) != 0 || mayBeOpen(c, drive.containerNum)) continue;
        numbers.push_back(drive.containerNum);
    }
    return numbers;
}

// The largest piece of a drive that the logical drive, or one below it, has. `levels` ends it for drives that consist of each other.
std::uint64_t PCK_GetContainersMaxPartitionSize(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& container, int levels = 3) {
    if (levels == 0) throw RIR_STS_CONTAINERS_INVALID;
    const RIR_CONTAINER_INFO_EXTND info = infoOf(c, container);
    std::uint64_t largest = 0;
    for (std::uint32_t i = 0; i < std::min(info.memberCount, mostMembers); ++i) {
        const RIR_PARTITION& member = info.members[i];
        if (info.membersAreDrives != 0) {
            largest = std::max(largest, std::uint64_t{member.size});
        } else if (member.container().number != 0xFFFFFFFF) {
            largest = std::max(largest, PCK_GetContainersMaxPartitionSize(c, member.container(), levels - 1));
        }
    }
    return largest;
}

} // namespace

void bringBackHidden(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> wanted) {
    const RirApiEntryExit trace("bringBackHidden");
    if (hiddenDrives(c, wanted).empty()) return;
    GetQorIoConfig(c); // one may have become a leg meanwhile
    const auto hidden = hiddenDrives(c, wanted);
    // The highest was the first that was hidden.
    for (const std::uint32_t number : hidden | std::views::reverse) {
        attempt([&] {
            const std::uint32_t free = CT_GetNextFreeContainer(c, false, true);
            if (free >= hostLimit(c)) return;
            CT_MoveContainer(c, number, free);
            RirExposeCtrToOs(c, free);
        });
    }
    GetQorIoConfig(c);
}

void tellClients(FSAAPI_CONTEXT& c, RIR_EVENT_TYPE event, std::uint32_t number) {
    attempt([&] {
        RIR_EVENT_DETAILS details;
        details.set(0, CT_GetStandardID(c, number));
        AIF_SendEventToAllClients(c, event, details);
    });
}

void AIF_FileSystemChange(FSAAPI_CONTEXT& c, std::uint32_t number) { tellClients(c, RIR_EM_FILE_SYSTEM_CHANGE, number); }

void PCK_ValidateContainerDedicatedHotSpares(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& container,
                                             std::span<const RIR_STORAGE_DEVICE> spares) {
    const RirApiEntryExit trace("PCK_ValidateContainerDedicatedHotSpares");
    const std::uint64_t needed = PCK_GetContainersMaxPartitionSize(c, container);
    const auto cache = CT_UpdateCache(c);
    for (const RIR_STORAGE_DEVICE& spare : spares) {
        const std::uint32_t handle = SCSI_GetInternalID(c, spare);
        CT_GetSliceFromDriveHandle(c, handle); // a drive without a slice is no spare
        std::uint64_t largest = 0;
        for (const auto& element : cache->onDrive(handle)) {
            if (!LOCAL_ATTACHED(element) || element.kind != kindSPC || element.partition.start == 0) continue;
            largest = std::max(largest, blocksToBytes(element.partition.count, blockSizeOf(c, handle)));
        }
        if (largest < needed) throw RIR_STS_FAILOVER_DISK_TOO_SMALL;
    }
}

RIR_CONTAINER_INFO_EXTND infoOf(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    RIR_CONTAINER_INFO_EXTND info{};
    must(RirGetContainerInfo2(c.asHandle(), 0, &id, &info, sizeof info));
    return info;
}

void checkIdentity(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id) {
    if (id.uid == 0) return;
    const std::uint32_t present = uidAt(c, id.number);
    if (present != 0 && present != id.uid) throw RIR_STS_CONTAINER_NOT_FOUND;
}

RIR_STATUS RirContainer(void* handle, tag_RIR_CONTAINER* container, std::uint32_t functionCode, void* argument) {
    return entry<Gate::Write>("RirContainer", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container && functionCode != RIR_CO_READ_SNAPSHOT_SLOTS) throw RIR_STS_BAD_PARAMETER;
        if (container) checkIdentity(c, *container);
        runFunction(c, container ? *container : tag_RIR_CONTAINER{}, functionCode, argument);
    });
}
