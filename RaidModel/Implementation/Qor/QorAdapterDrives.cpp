// A controller's tasks, its input and output, and operations on several drives at once, the SSD cache pool among them.
#include <algorithm>
#include <span>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Progress.h"

namespace {

constexpr std::uint32_t noLogicalDrive = 0xFFFFFFFF;

} // namespace

// ---- Tasks ----

Ret QorAdapter::getProgress(ProgressCollection& list) {
    return guarded("QorAdapter::getProgress(ProgressCollection&)", [&] {
        constexpr std::uint32_t noDevice = 1; // kind of the device record
        std::vector<RIR_TASK_DESCRIPTOR> tasks;
        mustSucceed("RirGetTaskList()", readTasks(getAdapterHandle(), nullptr, nullptr, tasks));
        for (const RIR_TASK_DESCRIPTOR& task : tasks) {
            Progress progress;
            Addr address(getAdapterID());
            if (task.container.number != noLogicalDrive) {
                address.setLogicalDriveID(task.container.number);
                if (const QorLogicalDriveInfo* record = getLogicalInfoByContainerNum(task.container.number))
                    progress.setPriority(record->GetTaskPriority());
            } else if (task.taskFunction != RIR_TF_ADAPTER_VERIFY && task.device.kind != noDevice) {
                address.setChannelID(task.device.bus);
                address.setDeviceID(deviceIdOf(task.device));
            }
            progress.setDeviceAddr(address);
            progress.setTaskID(static_cast<std::int32_t>(task.taskId));
            progress.setType(task.taskFunction == RIR_TF_ADAPTER_VERIFY ? taskBuildVerify : QorGetTaskType(&task));
            Ret details;
            QorGetTaskDetails(getAdapterHandle(), progress, details);
            if (details.getAPIReturn() == RIR_STS_NO_SUCH_TASK || details.getAPIReturn() == RIR_STS_TASK_FINISHED)
                continue; // since the list was made
            if (details.getReturn() != retSuccess) throw details;
            list.add(progress);
        }
    });
}

Ret QorAdapter::getProgress(Progress& progress) {
    ProgressCollection list;
    const Ret result = getProgress(list);
    if (list.getProgressCount()) progress = list.getProgress(0);
    return result;
}

RIR_TASK_DESCRIPTOR QorAdapter::taskOf(std::uint32_t taskID) const {
    std::vector<RIR_TASK_DESCRIPTOR> tasks;
    mustSucceed("RirGetTaskList()", readTasks(getAdapterHandle(), nullptr, nullptr, tasks));
    const auto found = std::ranges::find_if(tasks, [&](const RIR_TASK_DESCRIPTOR& task) { return task.taskId == taskID; });
    if (found == tasks.end()) refused("no such task", RIR_STS_NO_SUCH_TASK);
    return *found;
}

Ret QorAdapter::abortTask(std::uint32_t taskID) {
    return guarded("QorAdapter::abortTask()", [&] {
        constexpr int stop = 2;
        taskOf(taskID);
        return writeCall(*this, "RirTask()", [&](void* open) { return RirTask(open, taskID, stop); });
    });
}

Ret QorAdapter::setTaskPriority(std::uint32_t taskID, EnumPriorityLevel priority) {
    return guarded("QorAdapter::setTaskPriority()", [&] {
        const RIR_TASK_DESCRIPTOR task = taskOf(taskID);
        if (task.taskFunction == RIR_TF_ADAPTER_VERIFY) return setDataScrubRate(priority);
        if (task.container.number == noLogicalDrive) notSupported("priority of a device's task", 0);
        return writeCall(*this, "RirContainer(x,x,RIR_CO_SET_DELAY,x)",
                         [&](void* open) { return setTaskDelay(open, task.container, priority); });
    });
}

// ---- Input and output ----

// A controller looks at its drives again when a pause ends: for `background` one of a second, else one that is ended at once.
Ret QorAdapter::scanForDrives(bool background) {
    return guarded("QorAdapter::scanForDrives()", [&] {
        const Ret result = writeCall(*this, "RirPauseResumeIo()", [&](void* open) { return RirPauseResumeIo(open, background); });
        if (result.getReturn() == retSuccess && !background) setRescanPending(true);
        return result;
    });
}

Ret QorAdapter::pauseResumeIO(std::uint32_t seconds) {
    return guarded("QorAdapter::pauseResumeIO()", [&] {
        if (!handle) refused("controller is not open", RIR_STS_INVALID_HANDLE);
        if (handle->paused) {
            mustSucceed("RirPauseResumeIo()", RirPauseResumeIo(handle->paused, seconds));
            if (!seconds) RirCloseAdapter(std::exchange(handle->paused, nullptr));
            return;
        }
        WriteHandle open(*this);
        mustSucceed("RirPauseResumeIo()", RirPauseResumeIo(open, seconds));
        if (seconds) handle->paused = open.release();
    });
}

Ret QorAdapter::isPaused(bool& paused) {
    return guarded("QorAdapter::isPaused()", [&] {
        RIR_STATUS state{};
        void* const open = handle && handle->paused ? handle->paused : getAdapterHandle();
        mustSucceed("RirPauseResumeIoStatus()", RirPauseResumeIoStatus(open, &state));
        paused = state == RIR_STS_PAUSED;
    });
}

Ret QorAdapter::resetController() {
    return guarded("QorAdapter::resetController()", [&] { return writeCall(*this, "RirResetController()", RirResetController); });
}

// ---- Sets of drives ----

namespace {

// The controller's records of the drives. Throws for an empty list, and for an address that is no drive with its position.
class DriveList : public RirStorageDeviceArrayGrabber {
public:
    DriveList(Adapter* adapter, const AddrCollection& drives) : DriveList(adapter, drives, Ret()) {}
    std::uint32_t count = getNumItems();

private:
    DriveList(Adapter* adapter, const AddrCollection& drives, Ret result) : RirStorageDeviceArrayGrabber(adapter, drives, &result) {
        if (result.getReturn() != retSuccess) throw result;
        if (!count) badParam("no drives", 0);
    }
};

} // namespace

// The collection keeps the drives that failed. A request that fails as a whole leaves it as it was.
Ret QorAdapter::changeDrives(AddrCollection& drives, bool uninitialise) {
    DriveList list(this, drives);
    for (const Addr& address : drives)
        if (const HardDrive* drive = hardDriveAt(*this, address.getChannelID(), address.getDeviceID()))
            needsTakeable(*drive, Fate::prepared);
    const WriteHandle open(*this);
    if (!uninitialise && !getFeature(featMultiInit)) { // one after another
        Ret result;
        AddrCollection failed;
        const RIR_STORAGE_DEVICE* next = list;
        for (const Addr& drive : drives) {
            const Ret one = apiResult("RirInitStorageDeviceForRir()", RirInitStorageDeviceForRir(open, 1, next++, 0));
            if (one.getReturn() != retSuccess) failed.addAddr(drive);
            result.keepFirst(one);
        }
        drives = failed;
        return result;
    }
    mustSucceed("RirInitStorageDeviceSetForRir()", RirInitStorageDeviceSetForRir(open, 1, 0, list, &list.count, 0, uninitialise));
    const std::span failed(static_cast<RIR_STORAGE_DEVICE*>(list), std::min(list.count, list.getNumItems()));
    std::erase_if(drives, [&](const Addr& drive) {
        return std::ranges::none_of(failed, [&](const RIR_STORAGE_DEVICE& device) {
            return device.bus == drive.getChannelID() && deviceIdOf(device) == drive.getDeviceID();
        });
    });
    return apiResult("RirInitStorageDeviceSetForRir()", failed.empty() ? RIR_STS_SUCCESS : RIR_STS_GENERAL_FAILURE);
}

Ret QorAdapter::initializeHardDriveSet(AddrCollection& drives, bool all) {
    return guarded("QorAdapter::initializeHardDriveSet()", [&] {
        if (all) badParam("all drives", all);
        return changeDrives(drives, false);
    });
}

Ret QorAdapter::uninitializeHardDriveSet(AddrCollection& drives) {
    return guarded("QorAdapter::uninitializeHardDriveSet()", [&] { return changeDrives(drives, true); });
}

Ret QorAdapter::protectHardDriveSet(AddrCollection& drives, bool all, bool protect) {
    return guarded("QorAdapter::protectHardDriveSet()", [&] {
        if (all) badParam("all drives", all);
        DriveList list(this, drives);
        return writeCall(*this, "RirProtectStorageDeviceSet()",
                         [&](void* open) { return RirProtectStorageDeviceSet(open, list, &list.count, 0, protect); });
    });
}

// ---- SSD cache pool ----

Ret QorAdapter::changePool(AddrCollection& drives, bool add) {
    DriveList list(this, drives);
    return writeCall(*this, "RirStorageDeviceSetCachePool()",
                     [&](void* open) { return RirStorageDeviceSetCachePool(open, list, &list.count, add); });
}

Ret QorAdapter::addDriveToTesselPool(AddrCollection& drives) {
    return guarded("QorAdapter::addDriveToTesselPool()", [&] {
        if (drives.getAddrCount() > 1) notSupported("more than one drive", static_cast<std::int32_t>(drives.getAddrCount()));
        needsAllLogicalDrives();
        for (const Addr& address : drives) {
            const HardDrive* drive = hardDriveAt(*this, address.getChannelID(), address.getDeviceID());
            if (drive) needsTakeable(*drive, Fate::member);
            if (drive && drive->IsTesselCapable() && !getFeature(featTessel3Supported))
                prepareDrives(WriteHandle(*this), {needAttachment(*drive, "pAttach==NULL").getRirInfo()});
        }
        return changePool(drives, true);
    });
}

Ret QorAdapter::removeDriveFromTesselPool(AddrCollection& drives) {
    return guarded("QorAdapter::removeDriveFromTesselPool()", [&] {
        needsCleanTessel();
        return changePool(drives, false);
    });
}

Ret QorAdapter::clearTesselPool() {
    return guarded("QorAdapter::clearTesselPool()", [&] {
        needsCleanTessel();
        return writeCall(*this, "RirClearTesselPool()", RirClearTesselPool);
    });
}

void QorAdapter::needsTessel3() const {
    if (!getFeature(featTessel3Supported)) notSupported("Tessel 3.0 feature not supported!", 0);
}

Ret QorAdapter::isTesselHasDirtyData() {
    return guarded("QorAdapter::isTesselHasDirtyData()", [&] {
        needsTessel3();
        const RIR_STATUS status = RirHasDirtyData(getAdapterHandle());
        if (status == RIR_STS_TESSEL_DIRTY || status == RIR_STS_TESSEL_CLEAN) tesselDirty = status == RIR_STS_TESSEL_DIRTY;
        return apiResult("RirHasDirtyData()", status, {{RIR_STS_TESSEL_DIRTY}, {RIR_STS_TESSEL_CLEAN}});
    });
}

Ret QorAdapter::setTesselWriteDisableAll() {
    return guarded("QorAdapter::setTesselWriteDisableAll()", [&] {
        needsTessel3();
        return writeCall(*this, "RirTesselWriteCacheDisableAll()", RirTesselWriteCacheDisableAll);
    });
}

Ret QorAdapter::StartTesselCoherencyCheck() {
    return guarded("QorAdapter::StartTesselCoherencyCheck()", [&] {
        needsTessel3();
        return writeCall(*this, "RirStartTesselBgCheck()", RirStartTesselBgCheck);
    });
}

Ret QorAdapter::getTesselContainerList(std::int32_t* list, std::int32_t* count) {
    return guarded("QorAdapter::getTesselContainerList()", [&] {
        needsTessel3();
        if (!list || !count) badParam("list==NULL", 0);
        mustSucceed("RirGetTesselIndexList()", RirGetTesselIndexList(getAdapterHandle(), list, count));
    });
}

Ret QorAdapter::getTesselMaxSize(std::uint64_t* size) {
    return guarded("QorAdapter::getTesselMaxSize()", [&] {
        needsTessel3();
        if (!size) badParam("size==NULL", 0);
        TesselFeatures features{};
        mustSucceed("RirGetTesselFeatures()", RirGetTesselFeatures(getAdapterHandle(), &features));
        *size = features.maxCacheSize;
    });
}
