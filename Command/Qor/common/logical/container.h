// What creating, deleting and reshaping logical drives have in common.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/rir_types.h"

// Argument of RIR_CO_READ_SNAPSHOT_SLOTS: of which snapshot source, and the answer, a bit for each snapshot slot in use.
#pragma pack(push, 4)
struct SnapshotSlots {
    tag_RIR_CONTAINER container;
    std::uint64_t used;
};
#pragma pack(pop)

// What the controller says of the logical drive; throws the status of a failed query.
RIR_CONTAINER_INFO_EXTND infoOf(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id);

// Numbers are given anew when drives are deleted and made: throws RIR_STS_CONTAINER_NOT_FOUND when another logical drive has the id's
// number now. An id without a UID means whatever has the number.
void checkIdentity(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id);

// Runs a command before which the host must let go of the drive, and leaves the drive to the host when it fails. A command that the
// controller has accepted stays a success, whatever the host makes of it.
template <class Command>
void withoutHost(FSAAPI_CONTEXT& c, std::uint32_t number, bool force, Command&& command) {
    auto removal = RirPrepareCtrForRemoval(c, number, force);
    const RIR_STATUS status = attempt(command);
    attempt([&] { RirCtrRemovalComplete(c, status != RIR_STS_SUCCESS, std::move(removal)); });
    must(status);
}

// Numbers that the host does not see belong to the controller: to legs, to drives that are being reconfigured, to its SSD cache. A change
// that was cut off can leave a drive of the user there, which no report shows. Gives each of them the lowest free number; `wanted` are
// drives that the caller names, and stay.
void bringBackHidden(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> wanted = {});

// Tells all clients of the controller what became of the drive; the second, that its content is gone. The change is made by then, and stays
// a success when nobody hears of it.
void tellClients(FSAAPI_CONTEXT& c, RIR_EVENT_TYPE event, std::uint32_t number);
void AIF_FileSystemChange(FSAAPI_CONTEXT& c, std::uint32_t number);

// ---- Nothing in the system calls this ----

// Throws RIR_STS_FAILOVER_DISK_TOO_SMALL when a drive has no free piece as large as the largest of the logical drive.
void PCK_ValidateContainerDedicatedHotSpares(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& container,
                                             std::span<const RIR_STORAGE_DEVICE> spares);
