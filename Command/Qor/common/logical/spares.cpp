// Hot spares: drives that take the place of a failed one, for one logical drive or for all, and may give it back to a new one.
#include <algorithm>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/ppi.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
enum FailoverOperation : std::uint32_t {
    addDedicated = 0,
    removeDedicated = 1,
    listDedicated = 2,
    addGlobal = 3,
    removeGlobal = 4,
    listGlobal = 5,
    markCandidate = 7,
    clearCandidate = 8,
};
constexpr std::uint32_t mostDrives = 64;

using Devices = std::vector<RIR_STORAGE_DEVICE>;

std::span<const RIR_STORAGE_DEVICE> drivesToChange(FSAAPI_CONTEXT& c, const std::uint32_t* count, const RIR_STORAGE_DEVICE* devices) {
    checkMode(c, Gate::Write);
    if (*count > mostDrives || (!devices && *count != 0)) throw RIR_STS_BAD_PARAMETER;
    const std::span drives(devices, *count);
    PCK_ValidateChannelMode(c, ordinaryChannel, drives);
    return drives;
}

Devices sparesOf(FSAAPI_CONTEXT& c, std::uint32_t target) {
    const FailoverData data = CT_GetFailover(c, target);
    Devices spares;
    for (std::int32_t slice : std::span(data.slice, data.count)) {
        if (target == globalSpares) slice &= data.sliceBits;
        if (slice < 0) continue;
        const SliceDetails details = CT_GetSliceInfo(c, std::uint32_t(slice));
        if (details.size != 0) SCSI_GetStandardID(c, spares.emplace_back(), details.handle); // else its drive is gone
    }
    return spares;
}

// Those of the drives that are spares of the target now. The newer command set lists global ones in their own records only.
Devices sparesAmong(FSAAPI_CONTEXT& c, std::uint32_t target, std::span<const RIR_STORAGE_DEVICE> drives) {
    const bool byRecord = target == globalSpares && c.supported(SUPP_NEWER_COMMANDS);
    const Devices all = byRecord ? Devices() : sparesOf(c, target);
    Devices found;
    std::ranges::copy_if(drives, std::back_inserter(found), [&](const RIR_STORAGE_DEVICE& drive) {
        if (byRecord) return (readPhyDev(c, SCSI_GetInternalID(c, drive)).flags[0] & QORIO_PHYDEV_INFO_S::globalSpare) != 0;
        return std::ranges::any_of(all, [&](const RIR_STORAGE_DEVICE& spare) { return sameAddress(spare, drive); });
    });
    return found;
}

// Makes all listed drives spares of the target, or none of them, when one is refused.
void change(FSAAPI_CONTEXT& c, std::uint32_t target, std::span<const RIR_STORAGE_DEVICE> drives, bool add) {
    const auto slices = slicesOfDevices(c, drives);
    const Devices before = add || target != globalSpares ? sparesAmong(c, target, drives) : Devices(drives.begin(), drives.end());
    if (!add && before.size() < drives.size()) throw RIR_STS_NOT_FAILOVER_DISK;
    if (add) PCK_ThrowIfTaken(c, drives, useMember | useHost);
    const auto set = [&](std::uint32_t slice, bool spare) {
        spare ? CT_AssignFailover(c, target, slice) : CT_ClearFailover(c, target, slice);
    };
    std::size_t done = 0;
    const RIR_STATUS status = attempt([&] {
        while (done < slices.size()) {
            const RIR_STORAGE_DEVICE& drive = drives[done];
            set(slices[done], add);
            ++done;
            if (add && c.feature(FEAT_SPARE_CANDIDATES)) CT_ClrCandidateSpare(c, SCSI_GetInternalID(c, drive));
        }
    });
    if (status == RIR_STS_SUCCESS) return;
    for (std::size_t i = 0; i < done; ++i) {
        const bool wasSpare = std::ranges::any_of(before, [&](const RIR_STORAGE_DEVICE& spare) { return sameAddress(spare, drives[i]); });
        if (wasSpare != add) attempt([&] { set(slices[i], wasSpare); });
    }
    throw status;
}

Devices missingGlobalSpares(FSAAPI_CONTEXT& c) {
    Devices spares;
    for (const RIR_PPI_ENTRY& entry : CT_GetMissingPPITableEntries(c)) {
        RirDebugPrintf("Missing HS: DevCookie: %x\n", entry.cookie);
        if (entry.groupSize == 0 || entry.type() != RIR_PPI_ENTRY::hotSpare || entry.cookie == RIR_PPI_ENTRY::noDevice) continue;
        RIR_STORAGE_DEVICE& spare = spares.emplace_back();
        SCSI_GetStandardID(c, spare, entry.cookie);
        spare.kind = 1;
        RirDebugPrintf("Display Missing HS: %d : %d : %d \n", spare.bus, spare.target, spare.lun);
    }
    return spares;
}

// On the classic command set the list may name spares that are gone. They have no slice any more, only their PPI entry.
void removeClassicGlobal(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> drives) {
    const auto missing = CT_GetMissingPPITableEntries(c);
    Devices present;
    std::vector<std::uint32_t> gone;
    for (const RIR_STORAGE_DEVICE& drive : drives) {
        const auto entry = std::find_if(missing.rbegin(), missing.rend(), [&](const RIR_PPI_ENTRY& e) {
            return e.type() == RIR_PPI_ENTRY::hotSpare && e.cookie == SCSI_GetInternalID(c, drive);
        });
        if (entry != missing.rend() && attempt([&] { sliceOfDevice(c, drive); }) == RIR_STS_DEVICE_NOT_FOUND) {
            gone.push_back(entry->puid);
        } else {
            present.push_back(drive);
        }
    }
    change(c, globalSpares, present, false);
    for (const std::uint32_t puid : gone) CT_ClearFailover(c, missingSpares, puid);
}

// Hands a list out: always its length, and the drives when there is room.
void giveOut(const Devices& found, std::uint32_t* count, RIR_STORAGE_DEVICE* devices) {
    const std::uint32_t room = *count;
    *count = std::uint32_t(found.size());
    if (found.size() <= room && devices) std::ranges::copy(found, devices);
}

// What the entries that take a UID have in common. The newer command set lists global spares by its snapshot only.
void byUid(FSAAPI_CONTEXT& c, bool newer, std::uint32_t uid, std::uint32_t operation, std::uint32_t* count, RIR_STORAGE_DEVICE* devices) {
    if (!count) throw RIR_STS_BAD_PARAMETER;
    switch (operation) {
        case addDedicated:
        case removeDedicated:
            return change(c, uid, drivesToChange(c, count, devices), operation == addDedicated);
        case removeGlobal:
            if (!newer) return removeClassicGlobal(c, drivesToChange(c, count, devices));
            [[fallthrough]];
        case addGlobal:
            return change(c, globalSpares, drivesToChange(c, count, devices), operation == addGlobal);
        case listDedicated:
            return giveOut(sparesOf(c, uid), count, devices);
        case listGlobal:
            if (!newer) return giveOut(sparesOf(c, globalSpares), count, devices);
            [[fallthrough]];
        default:
            throw RIR_STS_INVALID_FAILOVER_OPTION;
    }
}

void markCandidates(FSAAPI_CONTEXT& c, bool mark, const std::uint32_t* count, const RIR_STORAGE_DEVICE* devices) {
    if (!c.feature(FEAT_SPARE_CANDIDATES)) throw RIR_STS_NOT_SUPPORTED;
    for (const RIR_STORAGE_DEVICE& drive : drivesToChange(c, count, devices)) {
        const std::uint32_t deviceHandle = SCSI_GetInternalID(c, drive);
        mark ? CT_SetCandidateSpare(c, deviceHandle) : CT_ClrCandidateSpare(c, deviceHandle);
    }
}

void listFromSnapshot(FSAAPI_CONTEXT& c, std::uint32_t* count, RIR_STORAGE_DEVICE* devices) {
    const std::uint32_t room = devices ? *count : 0;
    const auto config = qorIoConfig(c);
    if (!config) throw RIR_STS_NOT_SUPPORTED;
    std::uint32_t found = 0;
    for (const RirQorIoPhyDevInfo& device : config->phyDevs) {
        if ((device.record.flags[0] & QORIO_PHYDEV_INFO_S::globalSpare) == 0) continue;
        if (found < room) RirSetDeviceLocation(device, devices[found]);
        ++found;
    }
    const bool all = found <= *count;
    *count = found;
    if (!all) throw RIR_STS_BUFFER_TOO_SMALL;
}

// The UID by which the firmware keeps the spares of the logical drive. Who only lists them need not ask for what the configuration tells:
// a UID is given to no other drive. Who changes them asks, as the drive may have become a snapshot since.
std::uint32_t uidOf(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& container, bool lists) {
    const std::uint32_t firmware = c.info.firmwareRevision.external; // major, minor, type, dash
    const bool fiveDashTwo = (firmware & 0xFFFF00FF) == 0x05000002, forSnapshots = c.feature(FEAT_SPARES_FOR_SNAPSHOTS) || fiveDashTwo;
    const auto config = qorIoConfig(c);
    if (const RirQorIoLogDevInfo* known = lists && config ? logDevOfHandle(*config, container.uid) : nullptr) {
        if (!forSnapshots && logDevOfHandle(*config, known->record.ssHOriginal)) throw RIR_STS_NOT_SUPPORTED;
        return container.uid;
    }
    if (!forSnapshots && PCK_ContainerIs(c, container.number, refuse::snapshot)) throw RIR_STS_NOT_SUPPORTED;
    checkIdentity(c, container);
    return container.uid != 0 ? container.uid : CT_GetContainerSerialNumber(c, container.number);
}

RIR_STATUS failoverSpace(FSAAPI_CONTEXT& c, bool newer, const tag_RIR_CONTAINER* container, std::uint32_t operation, std::uint32_t* count,
                         RIR_STORAGE_DEVICE* devices) {
    if (!count) throw RIR_STS_BAD_PARAMETER;
    void* owner = nullptr;
    if (container && !newer) must(RirGetHandleFromSerial(c.asHandle(), container->controllerSerial, &owner));
    const std::uint32_t uid = container ? uidOf(c, *container, operation == listDedicated) : 0;
    const std::uint32_t room = *count;
    if (operation == markCandidate || operation == clearCandidate) {
        markCandidates(c, operation == markCandidate, count, devices);
    } else if (operation == listGlobal && newer) {
        listFromSnapshot(c, count, devices);
    } else if (operation == listGlobal) {
        Devices spares = sparesOf(c, globalSpares);
        std::ranges::copy(missingGlobalSpares(c), std::back_inserter(spares));
        giveOut(spares, count, devices);
    } else {
        const RIR_STATUS status = attempt([&] { byUid(c, newer, uid, operation, count, devices); });
        // Another client may have deleted the logical drive meanwhile.
        if (status == RIR_STS_GET_FAILOVER_FAILED && container && CT_GetContainerSerialNumber(c, container->number) != uid)
            throw RIR_STS_CONTAINER_NOT_FOUND;
        must(status);
    }
    return *count > room && devices ? RIR_STS_BUFFER_TOO_SMALL : RIR_STS_SUCCESS;
}

enum : std::uint32_t { copybackOff, copybackOn, copybackQuery };

// The controller's word of the copyback setting; only a query is answered with it.
std::uint32_t copyback(FSAAPI_CONTEXT& c, std::uint32_t setting) {
    if (!c.feature(FEAT_EXTENDED_COMMANDS)) throw RIR_STS_NOT_SUPPORTED;
    return CT_SendReceiveFIB(c, CT_COPYBACK_ENABLE, {setting}).w3;
}
} // namespace

RIR_STATUS RirFailoverSpace(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t operation, std::uint32_t* count,
                            RIR_STORAGE_DEVICE* devices) {
    return entry<Gate::Read>("RirFailoverSpace", handle, [&](FSAAPI_CONTEXT& c) {
        return failoverSpace(c, c.supported(SUPP_NEWER_COMMANDS), container, operation, count, devices);
    });
}

RIR_STATUS RirNewFailoverSpace(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t operation, std::uint32_t* count,
                               RIR_STORAGE_DEVICE* devices) {
    return entry<Gate::Read>("RirNewFailoverSpace", handle,
                             [&](FSAAPI_CONTEXT& c) { return failoverSpace(c, true, container, operation, count, devices); });
}

RIR_STATUS RirFailoverSpaceByUniqueCtrID(void* handle, std::uint32_t uid, std::uint32_t operation, std::uint32_t* count,
                                         RIR_STORAGE_DEVICE* devices) {
    return entry<Gate::Read>("RirFailoverSpaceByUniqueCtrID", handle,
                             [&](FSAAPI_CONTEXT& c) { byUid(c, false, uid, operation, count, devices); });
}

RIR_STATUS RirNewFailoverSpaceByUniqueCtrID(void* handle, std::uint32_t uid, std::uint32_t operation, std::uint32_t* count,
                                            RIR_STORAGE_DEVICE* devices) {
    return entry<Gate::Read>("RirNewFailoverSpaceByUniqueCtrID", handle,
                             [&](FSAAPI_CONTEXT& c) { byUid(c, true, uid, operation, count, devices); });
}

RIR_STATUS RirSetAutomaticFailover(void* handle, std::uint32_t on) {
    return entry<Gate::Write>("RirSetAutomaticFailover", handle, [&](FSAAPI_CONTEXT& c) { CT_UseAutoFailover(c, on); });
}

RIR_STATUS RirGetAutomaticFailover(void* handle, std::uint32_t* on) {
    return entry<Gate::Read>("RirGetAutomaticFailover", handle, [&](FSAAPI_CONTEXT& c) {
        if (!on) throw RIR_STS_BAD_PARAMETER;
        *on = CT_GetAutoFailover(c);
    });
}

RIR_STATUS RirSetCopyback(void* handle, int on) {
    return entry<Gate::Write>("RirSetCopyback", handle, [&](FSAAPI_CONTEXT& c) {
        copyback(c, on ? copybackOn : copybackOff);
        if ((copyback(c, copybackQuery) != 0) != (on != 0)) throw RIR_STS_GENERAL_FAILURE;
    });
}

RIR_STATUS RirGetCopyback(void* handle, std::uint32_t* state) {
    return entry<Gate::Read>("RirGetCopyback", handle, [&](FSAAPI_CONTEXT& c) {
        if (!state) throw RIR_STS_BAD_PARAMETER;
        *state = copyback(c, copybackQuery);
    });
}
