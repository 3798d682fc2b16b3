// Cache settings of logical drives.
#include "Command/Qor/common/logical/cache.h"

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/logical/phantom.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitiontable.h"

namespace {
// The controller's statistics are a head, a block for each logical drive, and an end.
constexpr std::size_t statisticsHead = 88, statisticsBlock = 92, statisticsEnd = 84;
struct DriveStatistics {
    std::uint32_t buffers, word, read, write;
};
DriveStatistics statisticsOf(std::span<const std::uint8_t> statistics, std::uint32_t number) {
    return take<DriveStatistics>(statistics, statisticsHead + statisticsBlock * number);
}
std::vector<std::uint8_t> readStatistics(FSAAPI_CONTEXT& c, std::size_t drives) {
    std::vector<std::uint8_t> statistics(statisticsHead + statisticsBlock * drives + statisticsEnd);
    CT_GetGlobalCacheStats(c, 0, statistics);
    return statistics;
}

// A drive that the firmware does not know has no settings, but it must be known from elsewhere.
void mustBeOfflineOrPhantom(FSAAPI_CONTEXT& c, std::uint32_t number) {
    const auto lists = ctLists(c);
    bool known = false;
    if (c.feature(FEAT_LOGDEV_LISTS) && !lists->offlineRecords.empty()) {
        known = std::ranges::find(lists->offlineRecords, number, &QORIO_LOGDEV_INFO_S::containerNum) != lists->offlineRecords.end();
    } else {
        const auto phantom = std::make_unique<RIR_CONTAINER_INFO_EXTND>();
        known = CT_GetPhantomContainer2(c, number, *phantom);
    }
    if (!known) throw RIR_STS_CONTAINER_NOT_FOUND;
}

// On the classic command set the settings stand in a partition; snapshots and their sources refer to other drives.
void readPartitionSettings(FSAAPI_CONTEXT& c, std::uint32_t number, tag_RIR_CONTAINER_PARAMS& params) {
    constexpr unsigned mostSteps = 4;
    for (unsigned step = 0; step < mostSteps; ++step) {
        cttype record;
        std::uint32_t type = 0;
        if (!CT_GetContainer(c, number, record, type)) return mustBeOfflineOrPhantom(c, number);
        if (type == FW_TYPE_MORPH) {
            number = record.word(cttype::partner);
            continue;
        }
        if (isSnapshot(type)) {
            std::uint32_t otherType = 0;
            if (!CT_GetContainer(c, record.word(type == FW_TYPE_SNAPSHOT_RW ? cttype::original : cttype::partner), record, otherType))
                return;
        } else if ((type < FW_TYPE_VOLUME || type > FW_TYPE_RAID5) && type != FW_TYPE_RAID5EE && type != FW_TYPE_RAID1E &&
                   type != FW_TYPE_RAID6) {
            return;
        }
        const Partition partition = CT_GetPartitionInMemory(c, record.partition[0]);
        params.read = partition.readCache;
        params.write = partition.writeCache;
        return;
    }
}

// Reads both settings, from the snapshot or, without one, as `classic` does.
template <class FromSnapshot, class Classic>
RIR_STATUS readSettings(const char* name, void* handle, const tag_RIR_CONTAINER* container, tag_RIR_CONTAINER_PARAMS* params,
                        FromSnapshot&& fromSnapshot, Classic&& classic) {
    return entry<Gate::Read>(name, handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || !params) throw RIR_STS_BAD_PARAMETER;
        params->read = params->write = 0;
        if (const auto config = qorIoConfig(c)) {
            if (const auto* drive = logDevOfNumber(*config, container->number)) fromSnapshot(drive->record);
        } else {
            classic(c, container->number);
        }
    });
}
} // namespace

std::uint32_t checkForCaching(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER* container, std::uint32_t limit) {
    if (!container) throw RIR_STS_BAD_PARAMETER;
    checkIdentity(c, *container);
    cttype record;
    std::uint32_t type;
    if (!CT_GetContainer(c, container->number, record, type)) throw RIR_STS_CONTAINER_NOT_FOUND;
    if (container->number >= limit) throw RIR_STS_HIDDEN_CONTAINER_CACHE;
    if ((record.flags & cttype::locked) != 0) throw RIR_STS_CONTAINER_LOCKED;
    return container->number;
}

bool RirAreThereOphanRawBuffers(FSAAPI_CONTEXT& c, bool release) {
    const RirApiEntryExit trace("RirAreThereOphanRawBuffers");
    const std::uint32_t drives = c.info.highestContainerNumber + 1;
    const auto statistics = readStatistics(c, drives + 1);
    bool found = false;
    RIR_STATUS failure = RIR_STS_SUCCESS; // keeps none of the others from being released
    for (std::uint32_t number = 0; number < drives; ++number) {
        // Only the firmware's own word makes a drive gone: a question without an answer is thrown.
        if (statisticsOf(statistics, number).buffers == 0 || run(c, ctExists, {number}).result != 0) continue;
        found = true;
        const tag_RIR_CONTAINER gone{number, 0, c.serial()};
        const RIR_STATUS status = release ? RirReleaseContainerCache(c.asHandle(), &gone, nullptr) : RIR_STS_SUCCESS;
        if (status != RIR_STS_SUCCESS) failure = status;
    }
    must(failure);
    return found;
}

RIR_STATUS RirContainerSetCacheParams(void* handle, const tag_RIR_CONTAINER* container, const tag_RIR_CONTAINER_PARAMS* params) {
    return entry<Gate::Write>("RirContainerSetCacheParams", handle, [&](FSAAPI_CONTEXT& c) {
        if (!params) throw RIR_STS_BAD_PARAMETER;
        refreshInformation(c); // the controller's mode decides which drives the host sees
        const std::uint32_t number = checkForCaching(c, container, hostLimit(c));
        const bool writesBack = params->write & (params->whenProtected | params->writeBack);
        const std::array<std::uint32_t, 7> command{number, params->read & 1 ? params->read : 0, writesBack ? params->write : 0};
        CT_UpdateCacheParms(c, bytesOf(command));
    });
}

RIR_STATUS RirContainerGetCacheParams(void* handle, const tag_RIR_CONTAINER* container, tag_RIR_CONTAINER_PARAMS* params) {
    return readSettings(
        "RirContainerGetCacheParams", handle, container, params,
        [&](const QORIO_LOGDEV_INFO_S& drive) {
            params->read = drive.readCacheSetting;
            params->write = drive.writeCacheSetting;
        },
        [&](FSAAPI_CONTEXT& c, std::uint32_t number) { readPartitionSettings(c, number, *params); });
}

RIR_STATUS RirContainerGetCacheMode(void* handle, const tag_RIR_CONTAINER* container, tag_RIR_CONTAINER_PARAMS* params) {
    return readSettings(
        "RirContainerGetCacheMode", handle, container, params,
        [&](const QORIO_LOGDEV_INFO_S& drive) {
            params->read = drive.readCacheSetting;
            params->write = (drive.writeCacheFlags & 1 ? params->unprotected : 0) | (drive.writeCacheFlags & 2 ? 4 : 0) |
                            (drive.writeCacheMode == 1 ? params->writeBack : 0);
        },
        [&](FSAAPI_CONTEXT& c, std::uint32_t number) {
            cttype record;
            std::uint32_t type;
            if (!CT_GetContainer(c, number, record, type)) return mustBeOfflineOrPhantom(c, number);
            const auto settings = statisticsOf(readStatistics(c, mostContainers), number);
            params->read = settings.read;
            params->write = settings.write;
        });
}

RIR_STATUS RirReleaseContainerCache(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t* value) {
    return entry<Gate::Write>("RirReleaseContainerCache", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container) throw RIR_STS_BAD_PARAMETER;
        checkIdentity(c, *container);
        const std::uint32_t answer = CT_CacheToss(c, container->number, 0);
        if (value) *value = answer;
    });
}
