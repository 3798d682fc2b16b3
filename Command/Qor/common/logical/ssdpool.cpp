// The solid-state drives that cache for logical drives: an older pool of listed drives, and a newer one that the controller manages.
#include <algorithm>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/cache.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/physical/initialise.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
constexpr std::uint32_t allDrives = 0xFFFFFFFF;
enum PoolOperation : std::uint32_t { addDrives = 1, removeDrives = 2 };

void needs(const FSAAPI_CONTEXT& c, std::uint32_t option) {
    if (!c.supported(option)) throw RIR_STS_NOT_SUPPORTED;
}
void needsOlderPool(const FSAAPI_CONTEXT& c) {
    needs(c, SUPP_OLDER_POOL);
    if (c.supported(SUPP_NEWER_POOL)) throw RIR_STS_NOT_SUPPORTED;
}

void CT_AddDriveToCachePool(FSAAPI_CONTEXT& c, const PoolDriveList& drives) {
    const _ContainerCreationInfo now = CT_GenCreateInfo(c);
    run(c, ctPoolAdd, {addDrives, now.date, now.year}, bytesOf(drives));
}
void CT_RemoveDriveFromCachePool(FSAAPI_CONTEXT& c, const PoolDriveList& drives) { run(c, ctPoolRemove, {removeDrives}, bytesOf(drives)); }
void CT_ClearTesselPool(FSAAPI_CONTEXT& c) {
    constexpr PoolDriveList none{};
    run(c, ctPoolClear, {removeDrives}, bytesOf(none));
}
} // namespace

RIR_STATUS RirStorageDeviceSetCachePool(void* handle, const RIR_STORAGE_DEVICE* list, const std::uint32_t* count, int add) {
    return entry<Gate::Write>("RirStorageDeviceSetCachePool", handle, [&](FSAAPI_CONTEXT& c) {
        needsOlderPool(c);
        const auto slices = slicesOfListed(c, list, count);
        if (add) {
            for (const RIR_STORAGE_DEVICE& drive : std::span(list, *count)) {
                const QORIO_PHYDEV_INFO_S record = readPhyDev(c, SCSI_GetInternalID(c, drive));
                if (!c.info.ownInterface || (record.bits & QORIO_PHYDEV_INFO_S::poolCapable) == 0) throw RIR_STS_NOT_SUPPORTED;
            }
            PCK_ThrowIfTaken(c, {list, *count}, useAny | useHost);
        }
        PoolDriveList drives{.zero = 0, .count = std::uint32_t(slices.size()), .slice = {}};
        std::ranges::copy(slices, drives.slice);
        add ? CT_AddDriveToCachePool(c, drives) : CT_RemoveDriveFromCachePool(c, drives);
    });
}

RIR_STATUS RirClearTesselPool(void* handle) { return entry<Gate::Write>("RirClearTesselPool", handle, CT_ClearTesselPool); }

RIR_STATUS RirHasDirtyData(void* handle) {
    return entry<Gate::Read>("RirHasDirtyData", handle, [](FSAAPI_CONTEXT& c) {
        if (c.supported(SUPP_NEWER_POOL)) return CT_HasDirtyData(c, allDrives);
        CT_HasDirtyData(c);
    });
}

RIR_STATUS RirHasDirtyDataContainer(void* handle, const tag_RIR_CONTAINER* container) {
    return entry<Gate::Read>("RirHasDirtyDataContainer", handle, [&](FSAAPI_CONTEXT& c) {
        needs(c, SUPP_NEWER_POOL);
        if (!container) throw RIR_STS_BAD_PARAMETER;
        if (!CT_CheckConflicts(c, container->number)) throw RIR_STS_CONTAINER_NOT_FOUND;
        if (container->number >= c.info.hostVisibleDrives) throw RIR_STS_HIDDEN_CONTAINER_CACHE;
        CT_HasDirtyData(c, container->number);
    });
}

RIR_STATUS RirGetTesselFeatures(void* handle, TesselFeatures* features) {
    if (features) *features = {};
    return entry<Gate::Read>("RirGetTesselFeatures", handle, [&](FSAAPI_CONTEXT& c) {
        needs(c, SUPP_NEWER_POOL);
        if (!features) throw RIR_STS_INVALID_SPACE;
        TesselFeatures answer{};
        CT_GetTesselFeatures(c, bytesOf(answer));
        *features = answer;
    });
}

RIR_STATUS RirGetTesselIndexList(void* handle, std::int32_t* list, std::int32_t* count) {
    return entry<Gate::Read>("RirGetTesselIndexList", handle, [&](FSAAPI_CONTEXT& c) {
        needs(c, SUPP_NEWER_POOL);
        if (!list || !count || *count < 0) throw RIR_STS_BAD_PARAMETER;
        const auto drives = CT_GetTesselContainerList(c, std::uint32_t(*count));
        *count = std::int32_t(drives.size());
        if (drives.empty()) throw RIR_STS_TESSEL_LIST_EMPTY;
        std::ranges::copy(drives, list);
    });
}

RIR_STATUS RirStartTesselBgCheck(void* handle) { return entry<Gate::Write>("RirStartTesselBgCheck", handle, CT_StartTesselBgCheck); }

RIR_STATUS RirContainerSetITPCacheSettings(void* handle, const tag_RIR_CONTAINER* container, int enable) {
    return entry<Gate::Write>("RirContainerSetITPCacheSettings", handle, [&](FSAAPI_CONTEXT& c) {
        CT_UpdateITPCacheSettings(c, checkForCaching(c, container, c.info.hostVisibleDrives), enable != 0);
    });
}

RIR_STATUS RirContainerSetTesselWriteCacheSettings(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t mode,
                                                   std::uint32_t policy) {
    return entry<Gate::Write>("RirContainerSetTesselWriteCacheSettings", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t noPolicy = 0xFFFFFFFF, lastPolicy = 4;
        CT_UpdateTesselWriteCacheSettings(c, checkForCaching(c, container, c.info.hostVisibleDrives), mode,
                                          policy > lastPolicy ? noPolicy : policy);
    });
}

RIR_STATUS RirTesselWriteCacheDisableAll(void* handle) {
    return entry<Gate::Write>("RirTesselWriteCacheDisableAll", handle, [](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t switchOff = 1;
        needs(c, SUPP_NEWER_POOL);
        CT_UpdateTesselWriteCacheSettings(c, allDrives, switchOff, 0);
    });
}
