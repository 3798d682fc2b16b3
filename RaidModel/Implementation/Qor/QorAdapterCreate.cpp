// Creates a logical drive from a request, and deletes several at once.
#include <algorithm>
#include <string>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Implementation/Qor/QorRaidLevels.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "storlib/util/Blocks.h"

namespace {

void printChunkSpec(const std::vector<ChunkSpec>& chunks) {
    QorTracePrintf("[");
    std::uint32_t group = 0;
    for (const ChunkSpec& chunk : chunks) {
        if (chunk.getGroupNum() != group) QorTracePrintf("]\n[");
        group = chunk.getGroupNum();
        QorTracePrintf("(%d-%d)", int(chunk.getChannelID()), int(chunk.getDeviceID()));
    }
    QorTracePrintf("]");
}

bool hasLegs(EnumRaidLevel level) { return level == raidLevel50 || level == raidLevel60 || level == raidLevel60RS; }

// What a request names, in its order.
struct Members {
    std::vector<HardDrive*> drives;
    std::vector<QorBasicLogicalDrive*> logicalDrives;
    std::uint32_t highestGroup = 0;
    bool hasJbod = false;
};

Members membersOf(const QorAdapter& adapter, const LogicalDriveSpec& spec) {
    needDistinctMembers(spec);
    Members members;
    for (std::size_t i = 0; i < spec.chunks.size(); ++i) {
        const ChunkSpec& chunk = spec.chunks[i];
        Addr address(adapter.getAdapterID());
        address.setLogicalDriveID(chunk.getLogicalDriveID());
        address.setChannelID(chunk.getChannelID());
        address.setDeviceID(chunk.getDeviceID());
        members.highestGroup = std::max(members.highestGroup, chunk.getGroupNum());
        RaidObject* member = adapter.getChild(address, true);
        if (!member) badParam("member not found", static_cast<std::int32_t>(i));
        if (member->isInstanceOf(HardDrive::kClass.name)) {
            members.drives.push_back(static_cast<HardDrive*>(member));
            adapter.needsTakeable(*members.drives.back(), QorAdapter::Fate::member);
            members.hasJbod |= members.drives.back()->isJBOD();
        } else if (member->isInstanceOf(QorBasicLogicalDrive::kClass.name)) {
            auto* drive = static_cast<QorBasicLogicalDrive*>(member);
            if (drive->getIsTessel()) badParam("the SSD cache as a member", 0);
            adapter.needsErasable(*drive);
            if (drive->getState() == logicalFailed || !drive->isStateKnown())
                refused("failed logical drive as a member", RIR_STS_WRONG_STATE);
            if (!members.logicalDrives.empty() && drive->getRaidLevel() != members.logicalDrives.front()->getRaidLevel())
                badParam("dissimilar member RAID levels", 0);
            if (!members.logicalDrives.empty() && drive->getBlockSize() != members.logicalDrives.front()->getBlockSize())
                badParam("dissimilar member block sizes", 0);
            members.logicalDrives.push_back(drive);
        } else {
            badParam("illegal member object type (not a HardDrive or LogicalDrive)", 0);
        }
    }

    // Nobody could end the caching of a member any more, nor delete the SSD cache then.
    if (std::ranges::count(members.logicalDrives, tesselOn, &LogicalDrive::getTesselWriteCacheSetting) != 0)
        refused("logical drive with SSD write caching as a member", RIR_STS_TESSEL_DIRTY);

    const auto driveCount = static_cast<std::int32_t>(members.drives.size());
    const auto logicalCount = static_cast<std::int32_t>(members.logicalDrives.size());
    if (spec.raidLevel == raidLevelRaidVolume) {
        if (logicalCount < 2) badParam("too few RAID Volume members", logicalCount);
    } else if (!driveCount) {
        badParam("no valid members specified", 0);
    }
    if (spec.raidLevel == raidLevelSimpleVolume && driveCount > 1)
        badParam("Simple Volume member Count should be 1, specified %d", driveCount);
    if (hasLegs(spec.raidLevel) && !members.highestGroup) badParam("a single RAID group", driveCount);
    return members;
}

struct Caches {
    tag_RIR_CONTAINER_PARAMS params{};
    std::uint32_t ssdPolicy = 0;
};

Caches cachesOf(const QorAdapter& adapter, const LogicalDriveSpec& spec) {
    Caches caches;
    if (spec.isTessel) return caches;
    caches.params.read = spec.readCacheSetting == cacheOn;
    if (spec.writeCacheSetting == cacheOn) caches.params.write = caches.params.writeBack;
    if (spec.writeCacheSetting == cacheOnWhenProtected) caches.params.write = caches.params.whenProtected;
    caches.params.tesselRead = spec.tesselPreferredSetting == tesselEnabled;
    if (!(adapter.rirSupportedOptions2 & SUPP_POOL_WRITE_CACHE)) return caches;
    caches.params.tesselWrite = spec.tesselWriteCachePreferredSetting == tesselWriteCacheEnabled;
    const std::int32_t policy = spec.tesselWriteCachePolicySetting;
    if (policy < tesselPolicyDefault || policy > tesselPolicyWriteBackWithWriteThrough)
        notSupported("not supported write back cache setting", policy);
    caches.ssdPolicy = static_cast<std::uint32_t>(policy);
    return caches;
}

// The segments group by group, and the drives that they lie on.
struct Segments {
    std::vector<RIR_STORAGE_DEVICE_SPACE> records;
    std::vector<const RIR_STORAGE_DEVICE_INFO*> drives;
};

Segments segmentsOf(const LogicalDriveSpec& spec, const Members& members) {
    const std::uint64_t unit = spec.blockSize == smallBlock || spec.blockSize == largeBlock ? spec.blockSize : 1;
    Segments segments;
    for (std::uint32_t group = 0; segments.records.size() < members.drives.size(); ++group) {
        const std::size_t before = segments.records.size();
        for (std::size_t i = 0; i < spec.chunks.size(); ++i) {
            const ChunkSpec& chunk = spec.chunks[i];
            if (chunk.getGroupNum() != group) continue;
            const auto position = static_cast<std::int32_t>(i);
            QorPhysicalDeviceAttach* attachment = attachmentOf(*members.drives[i]);
            if (!attachment)
                badParam("HardDrive had no QOR attachment (the drive was probably not physically found in the system)", position);
            const RIR_STORAGE_DEVICE_SPACE record{*attachment->getStorageDevice(), chunk.getStartBlock() * unit,
                                                  chunk.getNumBlocks() * unit};
            segments.records.push_back(record);
            QorTracePrintf("offsetInBytes: %llu sizeInBytes: %llu", static_cast<unsigned long long>(record.start),
                           static_cast<unsigned long long>(record.size));
            const RIR_STORAGE_DEVICE_INFO* info = segments.drives.emplace_back(attachment->getRirInfo());
            if (!isUnprepared(*info) && info->rirStorageDeviceUsage != RIR_DU_INITIALISED) badParam("invalid member state", position);
        }
        if (segments.records.size() == before) badParam("discontiguous RAID group numbers", 0);
    }
    return segments;
}

const QorRaidLevel& levelOf(const QorAdapter& adapter, EnumRaidLevel wanted) {
    const auto level = std::ranges::find(qorRaidLevels, wanted, &QorRaidLevel::level);
    if (level == std::end(qorRaidLevels)) badParam("invalid RAID level", wanted);
    if (level->needed && !adapter.getFeature(level->capability))
        notSupported(("RAID level not supported by adapter: " + std::string(level->needed)).c_str(), 0);
    return *level;
}

// A request whose members, level and settings have passed. Each way to carry it out returns the number of the new logical drive.
class Creation {
public:
    Creation(const QorAdapter& adapter, const LogicalDriveSpec& spec, bool exposeToOs)
        : spec(spec),
          exposeToOs(exposeToOs),
          members(membersOf(adapter, spec)),
          level(levelOf(adapter, spec.raidLevel)),
          caches(cachesOf(adapter, spec)),
          handle(adapter) {}

    std::uint32_t overLogicalDrives() {
        RirContainerArrayGrabber sources(members.logicalDrives);
        return created("RirCreateSecondaryContainer()",
                       RirCreateSecondaryContainer(handle, &made, type, spec.getName(), sources.getNumItems(), sources, stripe,
                                                   method == initSkip, exposeToOs));
    }

    // Preparing a drive destroys what is on it, so nothing may be left to refuse by then.
    std::uint32_t overHardDrives(bool newerCommandSet) {
        if (spec.chunks.size() != members.drives.size()) badParam("not all members were physical drives", 0);
        const Segments segments = segmentsOf(spec, members);
        if (members.hasJbod) {
            if (spec.raidLevel != raidLevelSimpleVolume) badParam("JBOD configured drive specified as logical drive member", 0);
            method = initSkip;
        }
        if (method != initSkip) prepareDrives(handle, segments.drives);
        try {
            return newerCommandSet ? byNewerCommand(segments.records.data()) : byClassicCommands(segments.records.data());
        } catch (Ret& failure) {
            nameOccupied(failure, handle, segments.records, spec.blockSize);
            throw;
        }
    }

private:
    std::uint32_t byNewerCommand(const RIR_STORAGE_DEVICE_SPACE* segments) {
        static constexpr std::uint32_t methods[] = {2, 1, 3, 0, 4}; // by EnumInitMethod
        const std::uint32_t build = method >= initBuild && method <= initSkip ? methods[method] : 0;
        const std::uint32_t priority = spec.taskPriority == priorityLow || spec.taskPriority == priorityMedium ? spec.taskPriority : 2;
        return created("RirCreateLogicalDrive()",
                       RirCreateLogicalDrive(handle, &made, level.code, spec.getName(), groups, count, segments, stripe, &caches.params,
                                             build, priority, caches.ssdPolicy, spec.isTessel, spec.blockSize, exposeToOs));
    }

    std::uint32_t byClassicCommands(const RIR_STORAGE_DEVICE_SPACE* segments) {
        const bool noBuild = method == initSkip, raid50 = spec.raidLevel == raidLevel50;
        if (hasLegs(spec.raidLevel)) {
            const auto create = raid50 ? RirCreateRAID50 : RirCreateRAID60;
            created(raid50 ? "RirCreateRAID50()" : "RirCreateRAID60()",
                    create(handle, &made, type, spec.getName(), count / groups, count, segments, stripe, &caches.params, spec.blockSize,
                           noBuild, exposeToOs));
        } else {
            created("RirCreatePrimaryContainer()", RirCreatePrimaryContainer(handle, &made, type, spec.getName(), count, segments, stripe,
                                                                             &caches.params, spec.blockSize, noBuild, exposeToOs));
        }
        if (const RIR_STATUS status = setTaskDelay(handle, made, spec.taskPriority); status != RIR_STS_SUCCESS)
            QorErrorPrintf(__FILE__, __LINE__, "RirContainer(RIR_CO_SET_DELAY) - FAILED (rirStatus=%d)", int(status));
        return made.number;
    }

    std::uint32_t created(const char* call, RIR_STATUS status) const {
        mustSucceed(call, status);
        QorTracePrintf("%s - SUCCESS", call);
        return made.number;
    }

    const LogicalDriveSpec& spec;
    const bool exposeToOs;
    const Members members; // this and the next three refuse a request, in this order
    const QorRaidLevel& level;
    const Caches caches;
    const WriteHandle handle;
    const std::uint32_t type = getRirRaidLevel(spec.raidLevel, spec.initMethod), stripe = getRirStripeSize(spec.stripeSize);
    const std::uint32_t count = static_cast<std::uint32_t>(members.drives.size()), groups = members.highestGroup + 1;
    EnumInitMethod method = spec.initMethod;
    tag_RIR_CONTAINER made;
};

} // namespace

Ret QorAdapter::createLogicalDrive(const LogicalDriveSpec& spec, bool exposeToOs) {
    return guarded("QorAdapter::createLogicalDrive()", [&] {
        QorTracePrintf("initMethod:%d   bNoBuild:%d\n", int(spec.initMethod), spec.initMethod == initSkip);
        printChunkSpec(spec.chunks);
        if (spec.raidLevel == raidLevel10) {
            sortChunkSpecForHybridRAID(const_cast<std::vector<ChunkSpec>&>(spec.chunks)); // callers go on with the new order
            QorTracePrintf("Eligible for hybrid RAID, Attempting chunk List reordering:");
            printChunkSpec(spec.chunks);
        }
        needsAllLogicalDrives();
        needsNoPreserved();
        Creation creation(*this, spec, exposeToOs);
        const bool volume = spec.raidLevel == raidLevelRaidVolume, newerCommands = rirSupportedOptions2 & SUPP_NEWER_COMMANDS;
        Ret result;
        result.setMiscErrors(volume ? creation.overLogicalDrives() : creation.overHardDrives(newerCommands), 0);
        return result;
    });
}

// Pairs solid-state drives with rotating ones; what is left over of either kind pairs among itself.
Ret QorAdapter::sortChunkSpecForHybridRAID(std::vector<ChunkSpec>& chunks) {
    return guarded("QorAdapter::sortChunkSpecForHybridRAID()", [&] {
        Ret result;
        if (chunks.size() % 2) {
            result.setBadParam(1);
            return result;
        }
        std::ranges::stable_sort(chunks, {}, &ChunkSpec::getDeviceID);
        QorTracePrintf("The sorted list according to device ids ");
        QorTracePrintf("[");
        std::vector<ChunkSpec> kinds[2]; // solid-state, rotating
        for (const ChunkSpec& chunk : chunks) {
            QorTracePrintf("(%d-%d)", int(chunk.getChannelID()), int(chunk.getDeviceID()));
            kinds[!isSSD(chunk)].push_back(chunk);
        }
        QorTracePrintf("]");
        const std::size_t count = chunks.size();
        chunks.clear();
        for (std::size_t i = 0; i < count; ++i) {
            for (const auto& kind : kinds) {
                if (i >= kind.size()) continue;
                chunks.push_back(kind[i]);
                chunks.back().setGroupNum(static_cast<std::uint32_t>((chunks.size() - 1) / 2));
            }
        }
        return result;
    });
}

bool QorAdapter::isSSD(const ChunkSpec& chunk) {
    const HardDrive* drive = hardDriveAt(*this, chunk.getChannelID(), chunk.getDeviceID());
    return drive && drive->isInstanceOf(QorHardDrive::kClass.name) && drive->IsNonSpinning();
}

Ret QorAdapter::deleteMultipleLogicalDrives(std::vector<std::uint32_t>& ids, EnumDeleteAllLDForceOption forceOption, bool deleteAll) {
    return guarded("QorAdapter::deleteMultipleLogicalDrives", [&] {
        constexpr std::uint32_t mostInRequest = 256;
        if (getFeature(featDeleteContainerAll) != 1) notSupported("FeatDeleteContainerAll is not supported on this controller.", 0);
        if (forceOption < deleteForceAll || forceOption > deletePreservePartitions)
            refused("Invalid forceOption passed in deleteMultipleLogicalDrives()", RIR_STS_INVALID_FORCE_OPTION);
        if (deleteAll || forceOption == deletePreservePartitions) needsAllLogicalDrives();
        needsAllWholes(); // would keep them all: the caller is to hear why
        const auto isKept = [&](const LogicalDrive& drive) {
            if (forceOption == deletePreservePartitions && drive.mayHoldData()) return true;
            return guarded("QorAdapter::needsErasable", [&] { needsErasable(drive); }).getReturn() != retSuccess;
        };

        const bool simpleVolumes = (getFunctionalMode() == modeSimpleVolume || getFunctionalMode() == modeAutoVolume) &&
                                   (!deleteAll || getFeature(featSimpleVolumeMode));
        const std::uint32_t limit = simpleVolumes ? maxSimpleVolumes : getMaxTopLevelLogicalDrives();
        const std::vector<LogicalDrive*> present = each<LogicalDrive>(this);
        if (deleteAll) {
            ids.clear();
            for (const LogicalDrive* drive : present)
                if (drive->getLogicalDriveID() < limit) ids.push_back(drive->getLogicalDriveID());
        }
        std::vector<std::uint32_t> kept;
        std::vector<tag_RIR_CONTAINER> containers;
        for (const std::uint32_t id : ids) {
            const auto drive = std::ranges::find(present, id, [](const LogicalDrive* d) { return d->getLogicalDriveID(); });
            if (drive == present.end() || id >= limit || isKept(**drive)) {
                kept.push_back(id);
                continue;
            }
            containers.push_back(*static_cast<QorBasicLogicalDrive*>(*drive)->getContainer());
        }
        if (containers.empty()) {
            ids.clear();
            refused("No logicaldrives in the list scheduled to be deleted.", RIR_STS_NOTHING_TO_DELETE);
        }

        const WriteHandle handle(*this);
        RIR_STATUS result = RIR_STS_ALL_DELETED;
        for (std::size_t first = 0; first < containers.size(); first += mostInRequest) {
            const std::size_t last = std::min(first + mostInRequest, containers.size());
            std::vector<tag_RIR_CONTAINER> list(containers.begin() + first, containers.begin() + last);
            auto count = static_cast<std::uint32_t>(list.size());
            const RIR_STATUS status = RirDeleteMultipleContainer(handle, list.data(), &count);
            if (status == RIR_STS_ALL_DELETED) continue;
            if (result == RIR_STS_ALL_DELETED) result = status;
            for (std::size_t left = 0; left < count; ++left) {
                const auto found = std::ranges::find(containers, list[left].uid, &tag_RIR_CONTAINER::uid);
                if (found != containers.end()) kept.push_back(found->number);
            }
        }
        ids = kept;
        return result == RIR_STS_ALL_DELETED ? Ret() : apiResult("Could not delete all the logicaldrives in the delete list", result);
    });
}
