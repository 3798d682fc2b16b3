// The operations on a logical drive. They change the controller, not the object: a new snapshot shows what came of it.
#include <algorithm>
#include <cstring>
#include <optional>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorChunk.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"

// ---- Tasks ----

Ret QorBasicLogicalDrive::getProgress(Progress& progress) {
    return guarded("QorBasicLogicalDrive::getProgress()", [&] {
        Ret result;
        progress.setDeviceAddr(getAddr());
        QorGetLogicalDriveProgress(qorAdapter->getAdapterHandle(), containerRecord, progress, result);
        return result;
    });
}

// One entry for the whole drive: the last of its containers that has a task decides.
Ret QorBasicLogicalDrive::getProgress(ProgressCollection& list) {
    return guarded("QorBasicLogicalDrive::getProgress()", [&] {
        Progress progress;
        Ret result = getProgress(progress);
        std::vector<QorLogicalDriveInfo*> members = memberRecords;
        // A RAID volume without member records has whole logical drives below it, so their
        // container records are asked instead. This is skipped when the query for the volume
        // itself failed.
        if (members.empty() && raidLevel == raidLevelRaidVolume && result.getReturn() == retSuccess)
            for (LogicalDrive* member : secondLevelLogicals) members.push_back(static_cast<QorBasicLogicalDrive*>(member)->containerRecord);
        for (QorLogicalDriveInfo* member : members) {
            // Each query starts with a fresh result, so what is returned belongs to the last
            // container asked. The progress object is shared by all of them.
            result = Ret();
            QorGetLogicalDriveProgress(qorAdapter->getAdapterHandle(), member, progress, result);
        }
        // A logical drive without a task adds no entry, so the list holds only work that is under
        // way.
        if (progress.getType() != taskNone) list.add(progress);
        return result;
    });
}

Ret QorBasicLogicalDrive::setTaskPriority(std::uint32_t taskID, EnumPriorityLevel priority) {
    // The task ID alone says which task is meant; nothing of this logical drive goes into the
    // call.
    return qorAdapter->setTaskPriority(taskID, priority);
}

namespace {

// Runs one container function on the drive under a write handle that lives until the result is
// made. The default for `where` is evaluated at the call, so it names the operation that called
// and not this helper.
Ret containerCall(const QorBasicLogicalDrive& drive, const char* text, RIR_CONTAINER_FUNCTION function, void* parameter = nullptr,
                  std::source_location where = std::source_location::current()) {
    const WriteHandle handle(drive, where);
    return apiResult(text, RirContainer(handle, drive.getContainer(), function, parameter), {}, where);
}

} // namespace

Ret QorBasicLogicalDrive::verify() {
    return guarded("QorBasicLogicalDrive::verify()", [&] { return containerCall(*this, "RirContainer(x,x,x,x)", RIR_CO_CHECK); });
}

Ret QorBasicLogicalDrive::synchronize() {
    return guarded("QorBasicLogicalDrive::synchronize()", [&] { return containerCall(*this, "RirContainer(x,x,x,x)", RIR_CO_SCRUB); });
}

Ret QorBasicLogicalDrive::initializeLogicalDrive(EnumInitMethod method, EnumPriorityLevel) {
    return guarded("QorBasicLogicalDrive::initializeLogicalDrive()", [&] {
        // Clearing is the only method that can be run on an existing logical drive here. The
        // priority has no parameter name because it is not used.
        if (method != initClear) badParam("methodIN != INIT_CLEAR", 0);
        // Zeroing destroys the data, so this check has to come before the controller gets the
        // command.
        qorAdapter->needsErasable(*this);
        return containerCall(*this, "RirContainer(x,x,RIR_CO_ZERO_ALWAYS,x)", RIR_CO_ZERO_ALWAYS);
    });
}

// ---- The drive itself ----

Ret QorBasicLogicalDrive::deleteLogicalDrive() {
    return guarded("QorBasicLogicalDrive::deleteLogicalDrive()", [&] {
        // deleteEvenInUse() does not ask whether the drive may be erased, so the check has to
        // happen here. Whoever calls that method directly goes without it.
        qorAdapter->needsErasable(*this);
        return deleteEvenInUse();
    });
}

Ret QorBasicLogicalDrive::deleteEvenInUse() {
    return guarded("QorBasicLogicalDrive::deleteEvenInUse()", [&] {
        return containerCall(*this, "RirContainer(x, x, RIR_CO_DELETE_UNCONDITIONAL, NULL)", RIR_CO_DELETE_UNCONDITIONAL);
    });
}

Ret QorBasicLogicalDrive::setName(const char* text) {
    return guarded("QorBasicLogicalDrive::setName()", [&] {
        constexpr std::size_t longest = 16;
        if (!text) badParam("pNameIN==NULL", 0);
        const std::size_t length = std::strlen(text);
        if (length > longest) badParam("strlen(pNameIN) too long", static_cast<std::int32_t>(length));
        // One byte more than the longest name, all zero, so that a name of 16 characters still
        // ends in a zero byte. One of 17 has been refused above, with its length as the detail. An
        // empty name passes and sends a blank label.
        char label[longest + 1] = {};
        std::memcpy(label, text, length);
        return containerCall(*this, "RirContainer(x,x,RIR_CO_SET_LABEL,x)", RIR_CO_SET_LABEL, label);
    });
}

Ret QorBasicLogicalDrive::setState(EnumLogicalDeviceState wanted, EnumLogicalDeviceFOCmd command, std::uint32_t argument) {
    return guarded("QorBasicLogicalDrive::setState()", [&] {
        if (wanted != logicalOptimal) badParam("Logical drives can only be forced into the OKAY state", wanted);
        qorAdapter->needsNoPreserved();
        // Any command other than zero goes to the controller as a forced online call, and
        // `argument` matters only there. Without a command, the lost members are restored leg by
        // leg below.
        if (command)
            return writeCall(*this, "RirContainerForceOnline(x, x, x)",
                             [&](void* handle) { return RirContainerForceOnline(handle, getContainer(), command, argument); });
        // This takes lost members back as they are. While the others of a leg serve, those hold old data and need a rebuild.
        constexpr char mayServe[] = "logical drive that may serve";
        // This looks at the snapshot and spares a handle when the drive is plainly not failed. The
        // record that is read next decides again by the controller's present word.
        if (getState() != logicalFailed || !isStateKnown()) refused(mayServe, RIR_STS_ALREADY_ONLINE);
        const WriteHandle handle(*this);
        RirContainerInfoGrabber now; // it may have come back since the snapshot
        mustSucceed("RirGetContainerInfo2()", RirGetContainerInfo2(handle, 0, getContainer(), now, now.size));
        if (now->usage != RIR_CU_NOT_AVAILABLE) refused(mayServe, RIR_STS_ALREADY_ONLINE);
        // Some controllers give up one leg, some all, some just the whole: their word counts only where the members don't tell.
        const bool membersTell = std::ranges::any_of(legs, &Leg::lacksTooMany);
        Ret first;
        bool anyLost = false;
        for (const Leg& leg : legs) {
            // If only the second of two legs lacks too many members, only that one is restored,
            // even when the record of the first says given up. If no leg lacks too many, the legs
            // whose records say given up are taken.
            if (!(membersTell ? leg.lacksTooMany : leg.record->isGivenUp())) continue;
            const RIR_STATUS status = RirContainer(handle, leg.record->getContainer(), RIR_CO_RESTORE_CONTAINER, nullptr);
            // This leg has nothing to take back. That is no failure as long as another leg has,
            // which anyLost keeps track of.
            if (status == RIR_STS_NO_DEAD_PARTITION) continue;
            anyLost = true;
            // The loop goes on after a failure, so that the remaining legs still get their
            // attempt.
            first.keepFirst(apiResult("RirContainer(x, x, RIR_CO_RESTORE_CONTAINER, NULL)", status));
        }
        // If no leg had a lost member, nothing was changed, and a plain success would hide that.
        if (!anyLost) refused("logical drive without lost members", RIR_STS_NO_DEAD_PARTITION);
        return first;
    });
}

Ret QorBasicLogicalDrive::containerSwapDrives() {
    return guarded("QorBasicLogicalDrive::containerSwapDrives()", [&] {
        qorAdapter->needsWhole(*this);
        qorAdapter->needsNoPreserved(); // they are kept by number
        qorAdapter->needsUnmounted(*this);
        // The logical drive with number 0 must be unmounted as well, not only the one the swap is
        // called on. Where no drive has that number, the loop checks nothing more.
        for (const LogicalDrive* first : qorAdapter->logicalDrives)
            if (first->getLogicalDriveID() == 0) qorAdapter->needsUnmounted(*first);
        return writeCall(*this, "containerSwapDrives()", [&](void* handle) { return RirContainerSwapDrives(handle, getContainer()); });
    });
}

Ret QorBasicLogicalDrive::identifyDevice(bool on) {
    return guarded("QorBasicLogicalDrive::identifyDevice()", [&] {
        Ret last;
        for (const QorChunk* chunk : each<QorChunk>(this)) {
            // A chunk whose drive is missing has nothing that could blink.
            if (!chunk->getProviderHardDrive()) continue;
            const Ret result = chunk->getProviderHardDrive()->identifyDevice(on);
            // A failure does not stop the loop, so the other drives are still switched. The last
            // failure is returned, and success when there was none or no drive at all.
            if (result.getReturn() != retSuccess) last = result;
        }
        return last;
    });
}

// ---- Level, members, size, stripe size ----

namespace {

// Whether the logical drive already lies on that drive. Its spares have chunks, too.
bool isMember(const QorBasicLogicalDrive& logicalDrive, const ChunkSpec& chunk) {
    // Drives are compared by channel and device number. As spares don't count, a spare of this
    // logical drive that is to become a member goes through needNewMember() like any other drive.
    return std::ranges::any_of(logicalDrive.hardDriveChunks, [&](const Chunk* own) {
        return own->getChunkType() != chunkSpare && own->getChannelID() == chunk.getChannelID() &&
               own->getDeviceID() == chunk.getDeviceID();
    });
}

void needNewMember(const QorBasicLogicalDrive& logicalDrive, const HardDrive& drive) {
    // All members share one block size, since sizes for the whole logical drive are converted with
    // a single one. A drive with 4096-byte blocks can't join one with 512-byte blocks.
    if (drive.getBlockSize() != logicalDrive.getBlockSize()) badParam("dissimilar member block sizes", 0);
    if (drive.isJBOD()) refused("JBOD as a new member", RIR_STS_DEVICE_CONFIGURED); // it may only become a volume of its own
    logicalDrive.getQorAdapter()->needsTakeable(drive, QorAdapter::Fate::member);
}

// The controller puts the segment of a new member at the start of its largest free area; a plan that says otherwise is out of date.
void needPlace(HardDrive& drive, const ChunkSpec& chunk) {
    const FreeSpaceVector free = drive.getFreeSpace();
    // The start must match exactly, while the size may be smaller. If the largest free area has
    // 1000 blocks from 2048 on, a chunk of 900 at 2048 passes; one at 4096 or one of 1001 blocks
    // is refused.
    if (chunk.getStartBlock() != free.BigFreeStartSector() || chunk.getNumBlocks() > free.BigFreeNumSectors())
        refused("RirMorphContainer(): Mismatch in scheduled configuration spec and the current configuration", RIR_STS_GENERAL_FAILURE);
}

// The task runs on one of the containers that take part in the change, which the handle has not heard of yet.
void setMorphPriority(void* handle, const tag_RIR_CONTAINER& original, EnumPriorityLevel priority) {
    constexpr std::uint32_t highestNumber = 255;
    // This has to precede the query, which would otherwise not know the containers that the change
    // has just created.
    RirStartGetConfig(handle);
    RirContainerInfoGrabber changed;
    // The change is already running at this point, so a failure to read the record is only logged
    // and the priority stays as it is.
    if (const RIR_STATUS status = RirGetContainerInfo2(handle, 0, &original, changed, changed.size); status != RIR_STS_SUCCESS)
        return QorErrorPrintf(__FILE__, __LINE__, "RirGetContainerInfo2(), rirStatus=%d", int(status));
    const std::pair<const char*, tag_RIR_CONTAINER> parts[] = {
        {"Pre-MorphOriginal", original},       {"MorphOriginal", changed->morphPartner},
        {"MorphSource", changed->morphSource}, {"MorphDestination", changed->morphDestination},
        {"MorphTemp", changed->morphTemp},     {"MorphCopy", changed->morphCopy},
    };
    for (const auto& [name, container] : parts) {
        // A number above the highest one is taken to name no container, so that role is passed
        // over.
        if (container.number > highestNumber) continue;
        // Every container left gets the delay, because it is not known which of them carries the
        // task. A refusal is only traced and the next one is tried.
        if (const RIR_STATUS status = setTaskDelay(handle, container, priority); status != RIR_STS_SUCCESS)
            QorTracePrintf("RirContainer(x,x,RIR_CO_SET_DELAY,x,x) - %s, rirStatus=%d", name, int(status));
    }
}

} // namespace

Ret QorBasicLogicalDrive::increaseSize(const std::vector<ChunkSpec>& chunks, EnumPriorityLevel priority) {
    return guarded("QorBasicLogicalDrive::increaseSize()", [&] {
        // The size is taken from the first chunk further down, so the list must not be empty.
        if (chunks.empty()) badParam("no members specified", 0);
        qorAdapter->needsChangeable(*this);
        Ret result;
        RirStorageDeviceArrayGrabber devices(qorAdapter, chunks, &result);
        if (result.getReturn() != retSuccess) return result;
        // The list may name present members along with new ones; only the new ones have to pass
        // the checks for joining.
        for (const ChunkSpec& chunk : chunks)
            if (!isMember(*this, chunk)) needNewMember(*this, *hardDriveAt(*qorAdapter, chunk.getChannelID(), chunk.getDeviceID()));
        const RIR_CONTAINER_INFO_EXTND& info = *containerRecord->getContainerInfo();
        const WriteHandle handle(*this);
        // The type stays the present one and no stripe size is given. The size is that of one
        // member's segment in bytes, from the first chunk alone: 1,000,000 blocks of 512 bytes
        // make 512,000,000.
        mustSucceed("RirMorphContainer()",
                    RirMorphContainer(handle, getContainer(), info.extendedType, devices.getNumItems(), devices, 0,
                                      blocksToBytes(chunks.front().getNumBlocks(), info.blockSize), 0, info.blockSize));
        // The expansion has started by now, so a failure to set its priority is logged and does
        // not turn the result into a failure.
        if (const RIR_STATUS status = setTaskDelay(handle, *getContainer(), priority); status != RIR_STS_SUCCESS)
            QorErrorPrintf(__FILE__, __LINE__, "RirContainer(x, x, RIR_CO_SET_DELAY, x), rirStatus=%d", int(status));
        return result;
    });
}

Ret QorBasicLogicalDrive::setStripeSize(EnumStripeSize size) {
    return guarded("QorBasicLogicalDrive::setStripeSize()", [&] {
        qorAdapter->needsChangeable(*this);
        const RIR_CONTAINER_INFO_EXTND& info = *containerRecord->getContainerInfo();
        return writeCall(*this, "RirMorphContainer()", [&](void* handle) {
            // No devices and a size of 0 leave members and capacity out of the request; type and
            // block size are repeated from the present record, and only the stripe size is new.
            return RirMorphContainer(handle, getContainer(), info.extendedType, 0, nullptr, getRirStripeSize(size), 0, 0, info.blockSize);
        });
    });
}

// Changes level, members, size and stripe size in one request. Everything that can be refused by
// the snapshot is checked first, then the drives are prepared, and only then does the controller
// get the change, because preparing already writes to the drives.
Ret QorBasicLogicalDrive::modify(const LogicalDriveSpec& spec) {
    return guarded("QorBasicLogicalDrive::modify()", [&] {
        qorAdapter->needsChangeable(*this);
        needDistinctMembers(spec);
        std::vector<const RIR_STORAGE_DEVICE_INFO*> members;
        std::vector<RIR_STORAGE_DEVICE_SPACE> added;
        for (const ChunkSpec& chunk : spec.chunks) {
            HardDrive* drive = hardDriveAt(*qorAdapter, chunk.getChannelID(), chunk.getDeviceID());
            if (!drive) refused("RirMorphContainer()", RIR_STS_GENERAL_FAILURE);
            members.push_back(needAttachment(*drive, "HardDrive had no RIR attachment").getRirInfo());
            // A present member keeps its place, so neither the checks for joining nor the one for
            // the free area apply to it. It is still in `members`, which prepareDrives() gets in
            // full.
            if (isMember(*this, chunk)) continue;
            needNewMember(*this, *drive);
            needPlace(*drive, chunk);
            // Only the space that new members need is noted, in bytes. nameOccupied() searches it
            // if the controller finds some of it occupied.
            added.push_back({members.back()->device, blocksToBytes(chunk.getStartBlock(), spec.blockSize),
                             blocksToBytes(chunk.getNumBlocks(), spec.blockSize)});
        }
        const std::uint32_t type = getRirRaidLevel(spec.raidLevel, initBuild);
        if (!type) badParam("invalid RAID level", spec.raidLevel);
        // The size below comes from the first chunk, so an empty list has to end here.
        if (spec.chunks.empty()) badParam("no members specified", 0);
        Ret result;
        RirStorageDeviceArrayGrabber devices(qorAdapter, spec.chunks, &result);
        if (result.getReturn() != retSuccess) return result;

        const WriteHandle handle(*this);
        prepareDrives(handle, members);
        const std::uint64_t size = blocksToBytes(spec.chunks.front().getNumBlocks(), spec.blockSize);
        // Mirrors and simple volumes are not striped, so they pass 0 whatever the request says.
        const std::uint32_t stripe = type == RIR_TYPE_MIRROR || type == RIR_TYPE_VOLUME ? 0 : getRirStripeSize(spec.stripeSize);
        const RIR_STATUS status =
            RirMorphContainer(handle, getContainer(), type, devices.getNumItems(), devices, stripe, size, 0, spec.blockSize);
        result = apiResult("RirMorphContainer()", status);
        nameOccupied(result, handle, added, spec.blockSize);
        // The containers of the change exist only once the controller has accepted it, so a
        // priority is set only then.
        if (status == RIR_STS_SUCCESS) setMorphPriority(handle, *getContainer(), spec.taskPriority);
        return result;
    });
}

// ---- Caches and power ----

namespace {

// The flags that stand for a cache setting; none: the cache is to be discarded. Without a flag for it "when protected" is refused.
std::optional<std::uint32_t> cacheFlags(EnumLogicalDriveCacheMode mode, std::uint32_t on, std::uint32_t whenProtected,
                                        const char* unknown) {
    // The cases that call badParam() need no break or return, since it doesn't come back.
    switch (mode) {
        case cacheNotSupported:
            badParam("LD_CACHE_NOT_SUPPORTED invalid", 0);
        case cacheOff:
            // Zero flags switch the cache off. That differs from the empty optional below, with
            // which setCache() releases the cache instead of setting it.
            return 0;
        case cacheOn:
            return on;
        case cacheOnWhenProtected:
            if (!whenProtected) badParam("LD_CACHE_WHEN_PROTECTED is not supported for read", 0);
            return whenProtected;
        case cacheDiscard:
            return std::nullopt;
        // cacheNoChange would end up here, too; setCache() replaces it by the present setting
        // before it calls.
        default:
            badParam(unknown, 0);
    }
}

} // namespace

Ret QorBasicLogicalDrive::setCache(EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write) {
    return guarded("QorBasicLogicalDrive::setCache()", [&] {
        using Params = tag_RIR_CONTAINER_PARAMS;
        constexpr std::uint32_t readOn = 1;
        const WriteHandle handle(*this);
        if (read == cacheNoChange && write == cacheNoChange) badParam("Both read/write cache settings set to LD_CACHE_NO_CHANGE", 0);
        // The controller takes both settings in one call, so the side that is not to change is
        // filled in from the snapshot. If only the write cache is to be switched on while the read
        // cache is on, the read side is sent as on again. Any other present read setting counts as
        // off.
        if (read == cacheNoChange) read = readCacheSetting == cacheOn ? cacheOn : cacheOff;
        if (write == cacheNoChange)
            write = writeCacheSetting == cacheOn || writeCacheSetting == cacheOnWhenProtected ? writeCacheSetting : cacheOff;
        const auto readFlags = cacheFlags(read, readOn, 0, "Unknown value passed for readCacheSettingIN");
        // When the read side asks to discard, the write setting is not looked at any more. A
        // discard on either side leaves writeFlags empty and so leads to the release.
        const auto writeFlags =
            readFlags ? cacheFlags(write, Params::writeBack, Params::whenProtected, "Unknown value passed for writeCacheSettingIN")
                      : std::nullopt;
        if (!writeFlags) {
            std::uint32_t value = 0;
            return apiResult("RirReleaseContainerCache(x,x,x)", RirReleaseContainerCache(handle, getContainer(), &value));
        }
        Params params{*readFlags, *writeFlags, 0, 0};
        return apiResult("RirContainerSetCacheParams(x,x,x)", RirContainerSetCacheParams(handle, getContainer(), &params));
    });
}

Ret QorBasicLogicalDrive::isTesselHasDirtyData() {
    return guarded("QorBasicLogicalDrive::isTesselHasDirtyData()", [&] {
        if (!qorAdapter->getFeature(featTessel3Supported)) notSupported("Tessel 3.0 feature not supported!", 0);
        // The answer comes as one of two statuses of its own, dirty or clean, so both are named to
        // apiResult(). Nothing is changed, so the adapter's ordinary handle is enough.
        return apiResult("isTesselHasDirtyData()", RirHasDirtyDataContainer(qorAdapter->getAdapterHandle(), getContainer()),
                         {{RIR_STS_TESSEL_DIRTY}, {RIR_STS_TESSEL_CLEAN}});
    });
}

Ret QorBasicLogicalDrive::setTesselPreferredCache(EnumTesselPreferredSetting setting) {
    return guarded("QorBasicLogicalDrive::setTesselPreferredCache()", [&] {
        return writeCall(*this, "setTesselPreferredCache()", [&](void* handle) {
            // Only the two plain settings pass, so the comparison below can turn them into a yes
            // or no without losing a third value.
            if (setting != tesselDisabled && setting != tesselEnabled) badParam("Unknown value passed for read cache setting", 0);
            return RirContainerSetITPCacheSettings(handle, getContainer(), setting == tesselEnabled);
        });
    });
}

Ret QorBasicLogicalDrive::setPreferredTesselWriteCache(EnumTesselWriteCachePreferredSetting setting,
                                                       EnumTesselWriteCachePolicySetting policy) {
    return guarded("QorBasicLogicalDrive::setPreferredTesselWriteCache()", [&] {
        return writeCall(*this, "setPreferredTesselWriteCache()", [&](void* handle) {
            // Both checks go by range and rely on the order of the enums. A value added outside
            // these bounds is refused until the bounds are moved.
            if (setting < tesselWriteCacheDisabled || setting > tesselWriteCacheChangePolicy)
                badParam("Unknown value passed for read cache setting", 0);
            if (policy < tesselPolicyDefault || policy > tesselPolicyWriteBackWithWriteThrough)
                badParam("Unknown value passed for write cache setting", 0);
            return RirContainerSetTesselWriteCacheSettings(handle, getContainer(), setting, policy);
        });
    });
}

Ret QorBasicLogicalDrive::setPMEnabled(bool on) {
    return guarded("QorBasicLogicalDrive::setPMEnabled()", [&] {
        return writeCall(*this, "RirContainerSetPowerManagement()", [&](void* handle) {
            // The call carries the switch and all three timers together, so the timers of the
            // snapshot are sent along. After setPMTimers() this needs a new snapshot, as these
            // fields still hold the earlier values.
            return RirContainerSetPowerManagement(handle, getContainer(), on, pmStandbyTimer, pmOffTimer, pmVerifyTimer);
        });
    });
}

Ret QorBasicLogicalDrive::setPMTimers(std::uint32_t standby, std::uint32_t off, std::uint32_t verify) {
    return guarded("QorBasicLogicalDrive::setPMTimers()", [&] {
        // The fixed 1 is the switch that setPMEnabled() passes as `on`, so setting timers also
        // turns power management on, even where it was off before.
        return writeCall(*this, "RirContainerSetPowerManagement()",
                         [&](void* handle) { return RirContainerSetPowerManagement(handle, getContainer(), 1, standby, off, verify); });
    });
}
