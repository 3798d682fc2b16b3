// The remaining operations on one logical drive.
#include <utility>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/physical/checks.h"

// Handles single requests for a logical drive: its usage, forcing it online, exchanging its number
// with 0 and its power settings, besides committing the configuration as a whole. The work runs
// inside `entry`, with bad arguments and failures thrown as statuses. The calls that change a
// given drive check its identity before they send anything for it, as the commands go by number.
// Forcing online builds its own packet and ties it to the age of the drive list; the exchange of
// numbers is a chain of moves that is undone when one of them fails.
RIR_STATUS RirGetContainerUsage(void* handle, const tag_RIR_CONTAINER* container, RIR_CONTAINER_USAGE* usage) {
    return entry<Gate::Read>("RirGetContainerUsage", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || !usage) throw RIR_STS_BAD_PARAMETER;
        *usage = CT_GetContainerUsage(c, container->number);
    });
}

RIR_STATUS RirCommitDriveConfiguration(void* handle) { return entry<Gate::Write>("RirCommitDriveConfiguration", handle, CT_CommitConfig); }

RIR_STATUS RirContainerForceOnline(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t command, std::uint32_t argument) {
    return entry<Gate::Write>("RirContainerForceOnline", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || command == 0) throw RIR_STS_BAD_PARAMETER;
        checkIdentity(c, *container);
        if (!c.feature(FEAT_LOGDEV_LISTS)) throw RIR_STS_GENERAL_FAILURE; // no list tells the age
        // An age of 0 means that the list was not fetched yet. Fetching it sets the age, which is
        // then read again.
        if (ctLists(c)->onlineAge == 0) CT_GetContainerList(c, QORIO_CMD_GET_LOGDEV_LIST);
        const std::uint32_t age = ctLists(c)->onlineAge;

        _FIB fib(FIB_CONTAINER, fibPayloadSize);
        // The age goes along so that the controller can refuse when its drives have changed since
        // the list was read; that answer becomes RIR_STS_FORCE_AGE_CHANGED.
        const std::array<std::uint32_t, 7> request{
            VM_ContainerConfig, CT_ENABLE_RAID_ENHANCED, container->number, container->uid, command, argument, age};
        put(fib.payload, 0, request);
        RirInternalSendReceiveFib(c, fib);
        // The answer is judged in layers: the first word for the transfer, the second for the
        // command that it belongs to, the third for the result itself. A result missing from the
        // table counts as a general failure.
        if (fib.word(0) != ST_OK) throw RIR_STS_BAD_PACKET;
        if (fib.word(1) != CT_ENABLE_RAID_ENHANCED) throw RIR_STS_WRONG_RESPONSE;
        must(judge(fib.word(2),
                   {{CT_RES_ENABLED, RIR_STS_SUCCESS},
                    {CT_RES_AGE_CHANGED, RIR_STS_FORCE_AGE_CHANGED},
                    {391, RIR_STS_FORCE_ORDER_UNKNOWN},
                    {392, RIR_STS_FORCE_TOO_FEW_PARTITIONS},
                    {CT_RES_FORCE_NOT_FOUND, RIR_STS_CONTAINER_NOT_FOUND},
                    {394, RIR_STS_INVALID_UID},
                    {CT_RES_ALREADY_ONLINE, RIR_STS_ALREADY_ONLINE},
                    {396, RIR_STS_FORCE_NO_PARTITIONS},
                    {397, RIR_STS_FORCE_MIRROR_HALF_UNKNOWN}},
                   RIR_STS_GENERAL_FAILURE));
        CT_InvalidateCache(c);
    });
}

RIR_STATUS RirContainerSwapDrives(void* handle, const tag_RIR_CONTAINER* container) {
    return entry<Gate::Write>("RirContainerSwapDrives", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container) throw RIR_STS_BAD_PARAMETER;
        bringBackHidden(c);
        // The lowest number, which the host sees: wherever this is cut off, the next command finds each drive.
        const std::uint32_t free = CT_GetNextFreeContainer(c, false, true);
        checkIdentity(c, *container);
        // The host finds its disks by their numbers.
        if (free != 0) PCK_ThrowIfContainerIs(c, 0, refuse::open | refuse::taskRunning);
        PCK_ThrowIfContainerIs(c, container->number, refuse::hiddenFromHost | refuse::open | refuse::taskRunning);
        std::vector<std::pair<std::uint32_t, std::uint32_t>> moved;
        const auto move = [&](std::uint32_t from, std::uint32_t to) {
            CT_MoveContainer(c, from, to);
            // Noted only after the move succeeded, so the undoing below does not touch the one
            // that failed.
            moved.emplace_back(from, to);
        };
        const RIR_STATUS status = attempt([&] {
            // With drives 0 to 3 and container 3 the free number is 4, and the moves are 0 to 4, 3
            // to 0, 4 to 3. If 0 is free, the single move 3 to 0 is enough.
            if (free != 0) move(0, free);
            move(container->number, 0);
            if (free != 0) move(free, container->number);
        });
        if (status == RIR_STS_SUCCESS) return awaitShown(c, [&] { return uidAt(c, 0) == container->uid; });
        attempt([&] {
            // Goes backwards, since each number is free again only after the later move is undone.
            // If 4 to 3 failed, 0 goes back to 3 and then 4 to 0. A failure here ends the undoing.
            for (; !moved.empty(); moved.pop_back()) CT_MoveContainer(c, moved.back().second, moved.back().first);
        });
        throw RIR_STS_BAD_PACKET;
    });
}

RIR_STATUS RirContainerSetPowerManagement(void* handle, const tag_RIR_CONTAINER* container, int enabled, std::uint32_t standby,
                                          std::uint32_t off, std::uint32_t verify) {
    return entry<Gate::Write>("RirContainerSetPowerManagement", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container) throw RIR_STS_BAD_PARAMETER;
        // The settings are sent for a number, so it must still belong to the drive that the caller
        // means.
        checkIdentity(c, *container);
        CT_SetPowerManagement(c, container->number, enabled != 0, standby, off, verify);
    });
}
