// Background tasks: which of them run, how far they are and how they end. A device has one known task at most; that of a logical drive
// covers the tasks of its member containers.
#include <algorithm>
#include <iterator>
#include <ranges>

#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "Command/Qor/common/rir_types.h"
#include "RaidLib/Targets.h"
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Progress.h"

namespace {

bool hasEnded(int state) { return state == stateComplete || state == stateFailed || state == stateAborted || state == statePreempted; }

constexpr std::int32_t withoutFix = 2; // the second task-specific word of a verification

struct TaskFamily {
    Event started, running, completed, failed, aborted, preempted, stopped;

    Event endIn(int state) const {
        return state == stateComplete ? completed : state == stateFailed ? failed : state == stateAborted ? aborted : preempted;
    }
};

enum Family {
    initialize,
    synchronize,
    verify,
    rebuild,
    migration,
    copyBack,
    compaction,
    expansion,
    snapshot,
    flush,
    coherencyCheck,
    driveClear,
    driveSynchronize,
    driveVerify,
    driveSecureErase,
    driveATASecureErase,
    unreported
};

// clang-format off
constexpr TaskFamily families[] = {
    {"agentEventInfInitDetected", "agentEventInfInitPercentComplete", "agentEventInfInitComplete", "agentEventErrInit",
     "agentEventInfInitAborted", "agentEventInfInitPreempted", "agentEventInfInitStopped"},
    {"agentEventInfSyncDetected", "agentEventInfSyncPercentComplete", "agentEventInfSyncComplete", "agentEventErrSync",
     "agentEventInfSyncAborted", "agentEventInfSyncPreempted", "agentEventInfSyncStopped"},
    {"agentEventInfSyncNoFixDetected", "agentEventInfSyncNoFixPercentComplete", "agentEventInfSyncNoFixComplete", "agentEventErrSyncNoFix",
     "agentEventInfSyncNoFixAborted", "agentEventInfSyncNoFixPreempted", "agentEventInfSyncNoFixStopped"},
    {"agentEventInfRebuildDetected", "agentEventInfRebuildPercentComplete", "agentEventInfRebuildComplete", "agentEventErrRebuild",
     "agentEventErrRebuild", "agentEventInfRebuildPreempted", "agentEventInfRebuildStopped"},
    {"agentEventInfMigrationDetected", "agentEventInfMigrationPercentComplete", "agentEventInfMigrationComplete",
     "agentEventErrMigrationFail", "agentEventErrMigrationFail", "agentEventInfMigrationPreempted", "agentEventInfMigrationStopped"},
    {"agentEventInfCopyBackDetectedShort", "agentEventInfCopyBackPercentCompleteShort", "agentEventInfCopyBackComplete",
     "agentEventErrCopyBack", "agentEventErrCopyBack", "agentEventInfCopyBackPreempted", "agentEventInfCopyBackStopped"},
    {"agentEventInfCompactionDetected", "agentEventInfCompactionPercentComplete", "agentEventInfCompactComplete", "agentEventErrCompact",
     "agentEventErrCompact", "agentEventInfCompactionPreempted", "agentEventInfCompactStopped"},
    {"agentEventInfExpansionDetected", "agentEventInfExpansionPercentComplete", "agentEventInfExpandComplete", "agentEventErrExpand",
     "agentEventErrExpand", "agentEventInfExpansionPreempted", "agentEventInfExpandStopped"},
    {"agentEventInfSnapshotDetected", "agentEventInfSnapshotPercentComplete", "agentEventInfSnapshotComplete", "agentEventErrSnapshot",
     "agentEventErrSnapshot", "agentEventInfSnapshotPreempted", "agentEventInfSnapshotStopped"},
    {"agentEventInfFlushDetected", "agentEventInfTesselFlushPercentComplete", "agentEventInfFlushComplete", "agentEventErrFlush",
     "agentEventInfFlushAborted", "agentEventInfFlushPreempted", {}},
    {{}, "agentEventInfTesselCoherencyCheckPercentComplete", {}, {}, {}, {}, {}},
    {"agentEventInfHDClearDetected", "agentEventInfHDClearPercentComplete", "agentEventInfHDClearComplete", "agentEventErrHDClear",
     "agentEventErrHDClear", "agentEventErrHDClear", "agentEventInfHDClearStopped"},
    {"agentEventInfHDSyncDetected", "agentEventInfHDSyncPercentComplete", "agentEventInfHDSyncComplete", "agentEventErrHDSync",
     "agentEventErrHDSync", "agentEventErrHDSync", "agentEventInfHDSyncStopped"},
    {"agentEventInfHDVerifyDetected", "agentEventInfHDVerifyPercentComplete", "agentEventInfHDVerifyComplete", "agentEventErrHDVerify",
     "agentEventErrHDVerify", "agentEventErrHDVerify", "agentEventInfHDVerifyStopped"},
    {"agentEventInfHDSecureEraseDetected", "agentEventInfHDSecureErasePercentComplete", "agentEventInfHDSecureEraseComplete",
     "agentEventErrHDSecureErase", "agentEventErrHDSecureErase", "agentEventErrHDSecureErase", "agentEventInfHDSecureEraseStopped"},
    {"agentEventInfHDAtaSecureEraseDetected", "agentEventInfHDAtaSecureErasePercentComplete", "agentEventInfHDAtaSecureEraseComplete",
     "agentEventErrHDAtaSecureErase", "agentEventErrHDAtaSecureErase", "agentEventErrHDAtaSecureErase", {}},
    {},
};

// What a controller calls a task, and what the library calls it. Of three codes for one type the first belongs to mirrors, the second
// to single parity and the third to double parity. Where the second task-specific word decides, its row comes first.
constexpr struct TaskFunction { int code; bool physical; EnumTaskType type; Family family; std::int32_t specific = 0; } taskFunctions[] = {
    {RIR_TF_SD_ZERO, true, taskClear, driveClear},
    {RIR_TF_SD_VERIFY, true, taskVerify, driveVerify},
    {RIR_TF_SD_EXERCISE, true, taskNone, unreported},
    {RIR_TF_SD_VERIFY_REPLACE, true, taskVerifyFix, driveSynchronize},
    {RIR_TF_SD_SECURE_ERASE, true, taskSecureErase, driveSecureErase},
    {RIR_TF_SD_ATA_SECURE_ERASE, true, taskATASecureErase, driveATASecureErase},
    {RIR_TF_CTR_ZERO, false, taskClear, initialize},
    {RIR_TF_CTR_MSCRUB, false, taskVerify, verify, withoutFix},
    {RIR_TF_CTR_R5SCRUB, false, taskVerify, verify, withoutFix},
    {RIR_TF_CTR_R6SCRUB, false, taskVerify, verify, withoutFix},
    {RIR_TF_CTR_MSCRUB, false, taskBuildVerify, synchronize},
    {RIR_TF_CTR_R5SCRUB, false, taskBuildVerify, synchronize},
    {RIR_TF_CTR_R6SCRUB, false, taskBuildVerify, synchronize},
    {RIR_TF_CTR_MREBUILD, false, taskRebuild, rebuild},
    {RIR_TF_CTR_R5REBUILD, false, taskRebuild, rebuild},
    {RIR_TF_CTR_R6REBUILD, false, taskRebuild, rebuild},
    {RIR_TF_CTR_MORPH, false, taskReconfiguration, migration},
    {RIR_TF_CTR_COPYBACK, false, taskCopyback, copyBack},
    {RIR_TF_CTR_R5EECOMPACT, false, taskCompacting, compaction},
    {RIR_TF_CTR_R5EEEXPAND, false, taskExpanding, expansion},
    {RIR_TF_CTR_SS_BACKUP, false, taskBackupSnapshot, snapshot},
    {RIR_TF_CTR_TESSEL_FLUSH, false, taskFlush, flush},
    {RIR_TF_CTR_TESSEL_VERIFY, false, taskCoherencyCheck, coherencyCheck},
};
// clang-format on

const TaskFunction* functionOf(const RirEventNRM& record) {
    const auto found = std::ranges::find_if(taskFunctions, [&](const TaskFunction& function) {
        return function.code == record.taskFunctionCode && (!function.specific || function.specific == record.taskSpecific2);
    });
    return found == std::end(taskFunctions) ? nullptr : found;
}

const TaskFunction* functionOf(bool physical, int type) {
    const auto found = std::ranges::find_if(
        taskFunctions, [&](const TaskFunction& function) { return function.physical == physical && function.type == type; });
    return found == std::end(taskFunctions) ? nullptr : found;
}

const TaskFamily& familyOf(const TaskFunction* function) { return families[function ? function->family : unreported]; }

bool hasTwoLevels(const LogicalDrive* drive) { return RirRaidMonitor::getRaidFamily(drive) & 0xf0000000; }

// The end of a task that ran when the monitor last wrote its file. The name of one event is spelt differently here.
Event stoppedMeanwhile(const TaskFunction* function) {
    const Event stopped = familyOf(function).stopped;
    return function && function->family == initialize ? stopped.withName("EVENT_MELVANO_LD_INITIALIZE_STOPPEDD") : stopped;
}

// The controller's record of a task that the library reports.
RirEventNRM progressToEvent(const Progress& progress, const LogicalDrive* logical, const Addr& address) {
    RirEventNRM record;
    record.eventCode = RIR_EM_JOB_PROGRESS;
    record.address = address;
    record.taskID = progress.getTaskID();
    record.taskState = stateRunning;
    record.tenthsOfAPercent = static_cast<std::int32_t>(progress.getPercent() * 10);
    record.taskFunctionCode = RIR_TF_UNKNOWN;
    const TaskFunction* function = functionOf(!logical, progress.getType());
    if (!function) return record;
    record.taskSpecific2 = function->specific;
    if (function->family == synchronize || function->family == verify || function->family == rebuild) {
        const std::uint32_t members = RirRaidMonitor::getRaidFamily(logical) & 0xffff; // none: further levels with double parity
        function += members == 0xf || members == 0xf0 ? 0 : members == 0xf00 ? 1 : 2;
    }
    record.taskFunctionCode = function->code;
    return record;
}

} // namespace

// A logical drive or a physical one.
struct RirRaidMonitor::TaskDevice {
    TaskDevice(Adapter* controller, RaidObject* object) : controller(controller), object(object) {
        if (!object) return;
        if (object->isInstanceOf(LogicalDrive::kClass.name)) logical = static_cast<LogicalDrive*>(object);
        if (object->isInstanceOf(HardDrive::kClass.name)) drive = static_cast<HardDrive*>(object);
    }
    explicit operator bool() const { return logical || drive; }
    std::string key() const { return keyOf(*controller, drive, object->getAddr()); }
    static std::string keyOf(const Adapter& controller, bool physical, const Addr& address) {
        const std::string start = startOf(controller);
        if (!physical) return start + "LD:" + std::to_string(address.getLogicalDriveID());
        return start + "PD:" + std::to_string(address.getChannelID()) + ':' + std::to_string(address.getDeviceID());
    }
    static std::string startOf(const Adapter& controller) { return identityOf(controller) + ':'; } // of its devices' keys

    Adapter* controller;
    RaidObject* object;
    LogicalDrive* logical = nullptr;
    HardDrive* drive = nullptr;
};

LogicalDrive* RirRaidMonitor::getPrimaryContainer(Adapter* adapter, std::uint32_t container) {
    const std::vector<LogicalDrive*> drives = each<LogicalDrive>(adapter, false);
    const auto find = [&](auto matches) {
        const auto found = std::ranges::find_if(drives, matches);
        return found == drives.end() ? nullptr : *found;
    };
    if (LogicalDrive* drive = find([&](LogicalDrive* candidate) { return candidate->getLogicalDriveID() == container; })) return drive;
    return find([&](LogicalDrive* candidate) {
        std::vector<QorLogicalDriveInfo*> members;
        candidate->getSecondLevelVectorInfo(members);
        const auto isMember = [&](const QorLogicalDriveInfo* member) {
            return member->getContainer() && member->getContainer()->number == container;
        };
        const bool hasPartner = candidate->getSnapshotType() == 1 || candidate->getSnapshotType() == 2;
        return std::ranges::any_of(members, isMember) || (hasPartner && candidate->getSnapshotPartnerID() == container);
    });
}

void RirRaidMonitor::reportTask(NRMEventCollection& events, Event event, const TaskDevice& device, std::int32_t percent) {
    if (!event) return;
    NRMEvent about = device.logical ? onLogicalDrive(device.controller, device.logical) : onDrive(device.controller, device.drive);
    Args arguments = {device.logical ? getEventID(device.logical) : getEventID(device.drive)};
    if (event.row.type == eventProgress) {
        about.percentComplete = percent;
        arguments.insert(arguments.begin(), std::to_string(percent));
    }
    raise(events, event, about, arguments);
}

void RirRaidMonitor::rememberTask(const TaskDevice& device, const RirEventNRM& record) {
    const std::string controller = identityOf(*device.controller);
    RunningTask task{record, controller, device.logical ? device.logical->getUniqueID() : 0};
    task.last.address = device.object->getAddr(); // the event may name a member container
    runningTasks[device.drive != nullptr].put(device.key(), task);
    runningTaskIDs.put({controller, record.taskID}, device.key());
}

void RirRaidMonitor::forgetTask(bool physical, const std::string& key) {
    runningTasks[physical].remove(key);
    runningTaskIDs.removeIf([&](const auto&, const std::string& owner) { return owner == key; });
    partlyFailedTasks.erase(key);
}

void RirRaidMonitor::forgetTasks(const Adapter& controller) {
    const std::string start = TaskDevice::startOf(controller);
    for (auto& tasks : runningTasks) tasks.removeIf([&](const std::string& key, const auto&) { return key.starts_with(start); });
    runningTaskIDs.removeIf([&](const auto&, const std::string& key) { return key.starts_with(start); });
    std::erase_if(partlyFailedTasks, [&](const std::string& key) { return key.starts_with(start); });
}

std::optional<bool> RirRaidMonitor::hasSucceeded(const std::string& job) const {
    const std::scoped_lock lock(endedJobsLock);
    const auto found = std::ranges::find(endedJobs, job, &std::pair<std::string, bool>::first);
    return found == endedJobs.end() ? std::nullopt : std::optional(found->second);
}

void RirRaidMonitor::compareProgress(NRMEventCollection& events, Adapter* adapter, const Events& controllerEvents) {
    logDebugMsg(debugTrace, "\tEntering compareProgress(&ecIN, %d), with %zu events\n", adapter->getAdapterID(), controllerEvents.size());
    for (const bool physical : {false, true}) {
        for (const RirEventNRM& record : controllerEvents) {
            const TaskFunction* function = record.eventCode == RIR_EM_JOB_PROGRESS ? functionOf(record) : nullptr;
            if (!function || function->physical != physical) continue;
            if (hasEnded(record.taskState)) {
                constexpr std::size_t most = 1000;
                const std::scoped_lock lock(endedJobsLock);
                endedJobs.emplace_front(std::to_string(adapter->getAdapterID()) + "_" + std::to_string(record.taskID),
                                        record.taskState == stateComplete);
                if (endedJobs.size() > most) endedJobs.pop_back();
            }
            Addr address = record.address;
            if (physical) address.setLogicalDriveID(kUnset);
            const TaskDevice device(adapter, physical
                                                 ? adapter->getObject(address)
                                                 : static_cast<RaidObject*>(getPrimaryContainer(adapter, address.getLogicalDriveID())));
            if (device) {
                compareTask(events, device, record);
                continue;
            }
            const std::string* known = runningTaskIDs.find({identityOf(*adapter), record.taskID});
            forgetTask(physical, physical ? TaskDevice::keyOf(*adapter, true, address) : known ? std::string(*known) : "");
            forceCacheUpdate();
        }
    }
}

void RirRaidMonitor::compareTask(NRMEventCollection& events, const TaskDevice& device, const RirEventNRM& record) {
    const bool physical = device.drive;
    const std::string key = device.key();
    const TaskFamily& family = familyOf(functionOf(record));
    const RunningTask* task = runningTasks[physical].find(key);
    const RirEventNRM* known = task ? &task->last : nullptr;
    const bool replaced =
        known && (known->taskFunctionCode != record.taskFunctionCode || (!physical && known->taskSpecific2 != record.taskSpecific2));

    if (replaced) {
        reportTask(events, familyOf(functionOf(*known)).stopped, device);
        forgetTask(physical, key);
        forceCacheUpdate();
        known = nullptr;
    }
    if (hasEnded(record.taskState)) return endTask(events, device, record);
    if (record.taskState != stateRunning) return;

    if (!known) {
        reportTask(events, family.started, device);
        forceCacheUpdate();
    } else if (const std::int32_t percent = record.tenthsOfAPercent / 10; percent > known->tenthsOfAPercent / 10) {
        reportTask(events, family.running, device, percent);
    }
    rememberTask(device, record);
}

// The task of a drive of two levels ends once, when none of its members has one any more. But every failure of a member is reported,
// and what the others do after it is no success of the drive.
void RirRaidMonitor::endTask(NRMEventCollection& events, const TaskDevice& device, const RirEventNRM& record) {
    auto& tasks = runningTasks[device.drive != nullptr];
    const std::string key = device.key();
    const std::pair id(identityOf(*device.controller), record.taskID);
    const bool running = tasks.find(key);
    if (const std::string* owner = runningTaskIDs.find(id); !running && (!owner || *owner != key)) return; // nobody saw it start
    runningTaskIDs.remove(id);
    forceCacheUpdate();

    const Event end = familyOf(functionOf(record)).endIn(record.taskState);
    const bool failure = end.row.type == eventError;
    if (failure) reportTask(events, end, device);
    if (!running) return; // another member has told of the end
    if (hasTwoLevels(device.logical) && isTaskRunning(device.logical)) {
        if (failure) partlyFailedTasks.insert(key);
        return;
    }
    tasks.remove(key);
    if (!partlyFailedTasks.erase(key) && !failure) reportTask(events, end, device);
}

void RirRaidMonitor::checkProgress(NRMEventCollection& events, Adapter* adapter, bool persistence) {
    logDebugMsg(debugTrace, "\tEntering checkProgress(&ecIN, %d)\n", adapter->getAdapterID());
    if (persistence) forgetTasks(*adapter);
    for (LogicalDrive* drive : each<LogicalDrive>(adapter, false)) checkTasks(events, TaskDevice(adapter, drive), persistence);
    for (HardDrive* drive : each<HardDrive>(adapter, false)) checkTasks(events, TaskDevice(adapter, drive), persistence);
}

void RirRaidMonitor::checkTasks(NRMEventCollection& events, const TaskDevice& device, bool persistence) {
    ProgressCollection tasks;
    const bool ask = device.logical ? device.logical->getTaskInProgress() : device.drive->getState() == driveReady;
    if (ask && storLibHandle->getTasks(device.object->getAddr(), tasks).getReturn() != retSuccess) return; // not: they have stopped
    const NRMProgressCollection stored = persistence ? getStoredProgress(device) : NRMProgressCollection();

    Events running;
    for (const Progress& task : tasks.getCollection()) {
        if (task.getStatus() != taskStateInProgress) continue;
        const RirEventNRM record = progressToEvent(task, device.logical, device.object->getAddr());
        if (!familyOf(functionOf(record)).started) continue;
        running.push_back(record);
        rememberTask(device, record);
    }
    const auto sameTask = [](const NRMProgress& known, const RirEventNRM& record) {
        return known.taskState == taskStateInProgress && static_cast<int>(known.taskType) == functionOf(record)->type;
    };
    for (const NRMProgress& known : stored)
        if (std::ranges::none_of(running, [&](const RirEventNRM& record) { return sameTask(known, record); }))
            reportTask(events, stoppedMeanwhile(functionOf(!device.logical, known.taskType)), device);
    for (const RirEventNRM& record : running | std::views::reverse) {
        const TaskFunction* function = functionOf(record);
        const TaskFamily& family = familyOf(function);
        const std::int32_t percent = record.tenthsOfAPercent / 10;
        const auto known = std::ranges::find_if(stored, [&](const NRMProgress& candidate) { return sameTask(candidate, record); });
        if (known == stored.end())
            reportTask(events, family.started, device);
        else if (percent > static_cast<std::int32_t>(known->percentageComplete)) // a flush that went on is announced again
            reportTask(events, function->family == flush ? family.started : family.running, device, percent);
    }
}

// A logical drive is known by its unique ID, whatever its number, a physical one by its place.
NRMProgressCollection RirRaidMonitor::getStoredProgress(const TaskDevice& device) const {
    NRMProgressCollection found;
    std::ranges::copy_if(storedProgress, std::back_inserter(found), [&](const NRMProgress& known) {
        if (known.adapterSerial != identityOf(*device.controller)) return false;
        if (device.logical) return known.LDUniqueID == device.logical->getUniqueID();
        return known.address.getChannelID() == device.drive->getChannelID() && known.address.getDeviceID() == device.drive->getDeviceID();
    });
    return found;
}

void RirRaidMonitor::setProgress() {
    logDebugMsg(debugTrace, "Entering RirRaidMonitor::setProgress()\n");
    storedProgress.clear();
    for (const bool physical : {true, false}) {
        for (const auto& [key, running] : runningTasks[physical].entries()) {
            NRMProgress task;
            task.taskID = running.last.taskID;
            task.taskType = functionOf(running.last) ? functionOf(running.last)->type : taskNone;
            task.taskState = taskStateInProgress; // no other task is kept
            task.percentageComplete = running.last.tenthsOfAPercent / 10;
            task.address = running.last.address;
            task.adapterSerial = running.controller;
            task.LDUniqueID = running.uniqueID;
            for (const Adapter* adapter : adapters)
                if (identityOf(*adapter) == running.controller) task.address.setAdapterID(adapter->getAdapterID());
            storedProgress.push_back(task);
        }
    }
}
