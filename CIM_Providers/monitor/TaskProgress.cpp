// What the controllers call their tasks, which events tell of them, and the tasks that are known to run.
#include "CIM_Providers/monitor/TaskProgress.h"

#include <algorithm>
#include <iterator>
#include <ranges>

#include "CIM_Providers/monitor/ControllerEvents.h"
#include "CIM_Providers/monitor/LogicalDriveChecks.h"
#include "Command/Qor/common/rir_types.h"
#include "RaidLib/Targets.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Progress.h"

namespace {

using Task = RIR_TASK_INFO;

// States other than these four are no end. Of those, compareTask follows up only running and
// ignores the rest.
bool hasEnded(int state) { return state == Task::complete || state == Task::failed || state == Task::aborted || state == Task::preempted; }

constexpr std::int32_t withoutFix = 2; // the second task-specific word of a verification

// The events for the stages of one kind of task. An empty Event marks a stage that is not
// reported; reportTask drops it, so callers need not ask.
struct TaskFamily {
    Event started, running, completed, failed, aborted, preempted, stopped;

    // Meant for states that hasEnded accepts: whatever is not complete, failed or aborted gives
    // the event for preempted.
    Event endIn(int state) const {
        return state == Task::complete ? completed : state == Task::failed ? failed : state == Task::aborted ? aborted : preempted;
    }
};

// The values are the indexes into families, so a new kind needs its row at the same position
// there. unreported stands last and leads to the empty row.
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

// The kinds of members that a code is for, as getRaidFamily has them.
enum Members : std::uint32_t { mirrors = 0xff, singleParity = 0xf00, doubleParity = 0xf000, any = 0xffff };

// What a controller calls a task, and what the library calls it. Where the second task-specific word decides, its row comes first.
constexpr struct TaskFunction {
    // A specific of 0 means that the code alone decides. The members matter only for the way back
    // from the library's type to a code, where one type has several codes.
    int code; bool physical; EnumTaskType type; Family family; Members members = any; std::int32_t specific = 0;
} taskFunctions[] = {
    {RIR_TF_SD_ZERO, true, taskClear, driveClear},
    {RIR_TF_SD_VERIFY, true, taskVerify, driveVerify},
    {RIR_TF_SD_EXERCISE, true, taskNone, unreported},
    {RIR_TF_SD_VERIFY_REPLACE, true, taskVerifyFix, driveSynchronize},
    {RIR_TF_SD_SECURE_ERASE, true, taskSecureErase, driveSecureErase},
    {RIR_TF_SD_ATA_SECURE_ERASE, true, taskATASecureErase, driveATASecureErase},
    {RIR_TF_CTR_ZERO, false, taskClear, initialize},
    {RIR_TF_CTR_MSCRUB, false, taskVerify, verify, mirrors, withoutFix},
    {RIR_TF_CTR_R5SCRUB, false, taskVerify, verify, singleParity, withoutFix},
    {RIR_TF_CTR_R6SCRUB, false, taskVerify, verify, doubleParity, withoutFix},
    {RIR_TF_CTR_MSCRUB, false, taskBuildVerify, synchronize, mirrors},
    {RIR_TF_CTR_R5SCRUB, false, taskBuildVerify, synchronize, singleParity},
    {RIR_TF_CTR_R6SCRUB, false, taskBuildVerify, synchronize, doubleParity},
    {RIR_TF_CTR_MREBUILD, false, taskRebuild, rebuild, mirrors},
    {RIR_TF_CTR_R5REBUILD, false, taskRebuild, rebuild, singleParity},
    {RIR_TF_CTR_R6REBUILD, false, taskRebuild, rebuild, doubleParity},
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
    // The first matching row wins. RIR_TF_CTR_MSCRUB with 2 in the second word meets the verify
    // row; with another value that row is passed over and the later synchronize row is found.
    const auto found = std::ranges::find_if(taskFunctions, [&](const TaskFunction& function) {
        return function.code == record.taskFunctionCode && (!function.specific || function.specific == record.taskSpecific2);
    });
    return found == std::end(taskFunctions) ? nullptr : found;
}

// The way back, from the library's type to the controller's code. A taskRebuild with the member
// bit 0x100 misses the mirrors mask 0xff and meets 0xf00, which gives RIR_TF_CTR_R5REBUILD.
// Without members the first row of the type is taken, which is enough for a caller that wants the
// family, as the rows of one type and kind of device share it.
const TaskFunction* functionOf(bool physical, int type, std::uint32_t members = any) {
    const auto found = std::ranges::find_if(taskFunctions, [&](const TaskFunction& function) {
        return function.physical == physical && function.type == type && (function.members & members) != 0;
    });
    return found == std::end(taskFunctions) ? nullptr : found;
}

// An unknown function leads to the empty family, so nothing is reported for it.
const TaskFamily& familyOf(const TaskFunction* function) { return families[function ? function->family : unreported]; }

// The top four bits of the family tell of a second level, the lower sixteen of the kind of
// members.
bool hasTwoLevels(const LogicalDrive* drive) { return getRaidFamily(drive) & 0xf0000000; }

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
    record.taskState = Task::running;
    // Kept in tenths as in the controller's own records: 42 percent becomes 420, and the readers
    // divide by 10 again.
    record.tenthsOfAPercent = static_cast<std::int32_t>(progress.getPercent() * 10);
    record.taskFunctionCode = RIR_TF_UNKNOWN;
    const std::uint32_t members = getRaidFamily(logical) & any; // none: further levels with double parity
    // If the low sixteen bits are all zero, doubleParity stands in and picks the R6 rows. For a
    // physical drive the choice makes no difference, since its rows accept all members.
    const TaskFunction* function = functionOf(!logical, progress.getType(), members ? members : std::uint32_t{doubleParity});
    // The record keeps RIR_TF_UNKNOWN, for which the table has no row, so checkTasks leaves it
    // out.
    if (!function) return record;
    // The second word is needed to find the same row again from the record: without the 2, a
    // verification would come back as the synchronize row.
    record.taskSpecific2 = function->specific;
    record.taskFunctionCode = function->code;
    return record;
}

} // namespace

// A logical drive or a physical one.
struct TaskProgress::Device {
    // The casts sort the object by its kind. A null object, or one of another kind, leaves both
    // pointers null.
    Device(Adapter* controller, RaidObject* object)
        : controller(controller), object(object), logical(dynamic_cast<LogicalDrive*>(object)), drive(dynamic_cast<HardDrive*>(object)) {}
    // Ask this before key and had, which use the object or one of the two drives without a test of
    // their own.
    explicit operator bool() const { return logical || drive; }
    std::string key() const { return keyOf(*controller, drive, object->getAddr()); }
    // Logical drive 3 of controller X gives X:LD:3, and the drive at channel 0, device 5 gives
    // X:PD:0:5. It needs only an address, so compareProgress can also build the key of a drive
    // that is no longer in the tree.
    static std::string keyOf(const Adapter& controller, bool physical, const Addr& address) {
        const std::string start = startOf(controller);
        if (!physical) return start + "LD:" + std::to_string(address.getLogicalDriveID());
        return start + "PD:" + std::to_string(address.getChannelID()) + ':' + std::to_string(address.getDeviceID());
    }
    // The colon closes the identity, so that a search for keys beginning with AB: does not meet
    // those of a controller ABC.
    static std::string startOf(const Adapter& controller) { return identityOf(controller) + ':'; } // of its devices' keys

    // A logical drive is known by its unique ID, whatever its number, a physical one by its place.
    bool had(const NRMProgress& task) const {
        if (task.adapterSerial != identityOf(*controller)) return false;
        if (logical) return task.LDUniqueID == logical->getUniqueID();
        return task.address.getChannelID() == drive->getChannelID() && task.address.getDeviceID() == drive->getDeviceID();
    }

    Adapter* controller;
    RaidObject* object;
    LogicalDrive* logical;
    HardDrive* drive;
};

// A physical drive that is not ready counts as having no task, without a question to the library,
// and so does an object that is no drive at all.
bool TaskProgress::isTaskRunning(const RaidObject* device) const {
    const auto* drive = dynamic_cast<const HardDrive*>(device);
    if (drive ? drive->getState() != driveReady : !dynamic_cast<const LogicalDrive*>(device)) return false;
    ProgressCollection tasks;
    storLibHandle->getTasks(device->getAddr(), tasks);
    return tasks.getProgressCount() > 0;
}

void TaskProgress::reportTask(Event event, const Device& device, std::int32_t percent) {
    if (!event) return;
    NRMEvent about = device.logical ? onLogicalDrive(device.controller, device.logical) : onDrive(device.controller, device.drive);
    Args arguments = {device.logical ? events.getEventID(device.logical) : events.getEventID(device.drive)};
    // Only progress events carry the percentage, which then stands before the device in the
    // arguments, as in 45 and the drive's ID. For another type of event a percentage handed in has
    // no effect.
    if (event.row.type == eventProgress) {
        about.percentComplete = percent;
        arguments.insert(arguments.begin(), std::to_string(percent));
    }
    events.raise(event, about, arguments);
}

// Keeps the task under the device's key and the key under the controller and task ID. The second
// way leads from an event to the device when the event's address does not, and shows endTask which
// members' tasks it has seen. Physical drives get the unique ID 0.
void TaskProgress::rememberTask(const Device& device, const RirEventNRM& record) {
    const std::string controller = identityOf(*device.controller), key = device.key();
    RunningTask task{record, controller, device.logical ? device.logical->getUniqueID() : 0};
    task.last.address = device.object->getAddr(); // the event may name a member container
    runningTasks.put(key, task);
    runningTaskIDs.put({controller, record.taskID}, key);
}

// Clears all three memories, so that neither an old task ID nor the mark of a failed member is
// carried over to the device's next task. The IDs are searched by their owner, since one device
// can have several. The key must not refer to a text inside these maps, as the entry is removed
// while the key is still in use.
void TaskProgress::forgetTask(const std::string& key) {
    runningTasks.remove(key);
    runningTaskIDs.removeIf([&](const auto&, const std::string& owner) { return owner == key; });
    partlyFailedTasks.erase(key);
}

// Does for all devices of one controller what forgetTask does for one, by the common start of
// their keys.
void TaskProgress::forgetTasks(const Adapter& controller) {
    const std::string start = Device::startOf(controller);
    runningTasks.removeIf([&](const std::string& key, const auto&) { return key.starts_with(start); });
    runningTaskIDs.removeIf([&](const auto&, const std::string& key) { return key.starts_with(start); });
    std::erase_if(partlyFailedTasks, [&](const std::string& key) { return key.starts_with(start); });
}

// Called for each ended record, whether or not its start was seen or its drive still exists. The
// list has a lock of its own, because hasSucceeded is asked without storlibGuard.
void TaskProgress::rememberEnd(const Adapter& controller, const RirEventNRM& record) {
    constexpr std::size_t most = 1000;
    const std::scoped_lock lock(endedJobsLock);
    // Task 17 of adapter 2 becomes 2_17, and the ID is written as unsigned, so -1 reads
    // 4294967295. Whoever asks hasSucceeded must use the same form. The newest stands in front, so
    // if a number is used again the later result is found.
    endedJobs.emplace_front(std::to_string(controller.getAdapterID()) + "_" + std::to_string(static_cast<std::uint32_t>(record.taskID)),
                            record.taskState == Task::complete);
    if (endedJobs.size() > most) endedJobs.pop_back();
}

// No value means that no end is known: the job still runs, was never heard of, or has dropped out
// of the last 1000.
std::optional<bool> TaskProgress::hasSucceeded(const std::string& job) const {
    const std::scoped_lock lock(endedJobsLock);
    const auto found = std::ranges::find(endedJobs, job, &std::pair<std::string, bool>::first);
    return found == endedJobs.end() ? std::nullopt : std::optional(found->second);
}

// True when a task began, ended or gave way to another, or when its device was not found; the
// caller then asks for a new snapshot. Progress alone does not count.
bool TaskProgress::compareProgress(Adapter* adapter, const RirEvents& records) {
    events.logDebugMsg(debugTrace, "\tEntering compareProgress(&ecIN, %d), with %zu events\n", adapter->getAdapterID(), records.size());
    bool changed = false;
    // Works through the records twice, those of logical drives first and those of physical ones
    // second. Within each round they keep the order in which they came, which matters since each
    // record is compared with the one before it.
    for (const bool physical : {false, true}) {
        for (const RirEventNRM& record : records) {
            const TaskFunction* function = record.eventCode == RIR_EM_JOB_PROGRESS ? functionOf(record) : nullptr;
            if (!function || function->physical != physical) continue;
            // Comes before the search for the device, so the result of a job is known even if its
            // drive has gone.
            if (hasEnded(record.taskState)) rememberEnd(*adapter, record);
            Addr address = record.address;
            // The drive is then looked up by its place alone, whatever logical drive the event
            // names along with it.
            if (physical) address.setLogicalDriveID(kUnset);
            // The event may name a member container, so the search goes to the logical drive on
            // top. Its address is the one that makes the key.
            const Device device(adapter, physical ? adapter->getObject(address)
                                                  : static_cast<RaidObject*>(getPrimaryContainer(adapter, address.getLogicalDriveID())));
            if (device) {
                // The comparison stands left of the or, so it runs for each record even when a
                // change is already known.
                changed = compareTask(device, record) || changed;
                continue;
            }
            // For a logical drive that is not found, the container number may be that of a member
            // and would give a wrong key, so the task ID leads to what was remembered. A physical
            // drive's key follows from its place.
            const std::string* known = runningTaskIDs.find({identityOf(*adapter), record.taskID});
            if (physical)
                forgetTask(Device::keyOf(*adapter, true, address));
            else if (known)
                forgetTask(std::string(*known)); // a copy, as the text goes with its entry
            changed = true;
        }
    }
    return changed;
}

// Moves what is known of one device on by one record: it starts a task, carries it on, ends it, or
// lets another take its place.
bool TaskProgress::compareTask(const Device& device, const RirEventNRM& record) {
    const std::string key = device.key();
    const TaskFamily& family = familyOf(functionOf(record));
    const RunningTask* task = runningTasks.find(key);
    bool changed = false;
    if (task) {
        const RirEventNRM& known = task->last;
        // A record of another function means that the end of the former task was not heard. If a
        // rebuild is remembered and a verification is reported, the rebuild is told as stopped and
        // the verification then as started. For logical drives the second word counts too, as it
        // tells verify from synchronize.
        if (known.taskFunctionCode != record.taskFunctionCode || (device.logical && known.taskSpecific2 != record.taskSpecific2)) {
            // Must come before forgetTask, since known refers to the entry that is removed there.
            reportTask(familyOf(functionOf(known)).stopped, device);
            forgetTask(key);
            // The entry is gone, and the null pointer makes the code below treat the record as the
            // start of a new task.
            task = nullptr;
            changed = true;
        }
    }
    // endTask stands first, so it runs even if a change was already noted above.
    if (hasEnded(record.taskState)) return endTask(device, record) || changed;
    if (record.taskState != Task::running) return changed;

    if (!task) {
        reportTask(family.started, device);
        changed = true;
    } else if (const std::int32_t percent = record.tenthsOfAPercent / 10; percent > task->last.tenthsOfAPercent / 10) {
        // Reported for whole percents only: from 457 to 459 tenths nothing is told, at 460 it is
        // 46. A lower value is not reported but still remembered, so the next rise counts from
        // there.
        reportTask(family.running, device, percent);
    }
    rememberTask(device, record);
    return changed;
}

// The task of a drive of two levels ends once, when none of its members has one any more. But every failure of a member is reported,
// and what the others do after it is no success of the drive.
bool TaskProgress::endTask(const Device& device, const RirEventNRM& record) {
    const std::string key = device.key();
    const bool running = runningTasks.find(key) != nullptr;
    const std::pair id(identityOf(*device.controller), record.taskID);
    // Goes on if the device has a task, or if this task ID was seen on it earlier. The second case
    // is a member whose end arrives after the drive's task was already closed.
    if (const std::string* owner = runningTaskIDs.find(id); !running && (!owner || *owner != key)) return false; // nobody saw it start
    // With the ID gone, a repeated report of the same end is turned away above once the drive's
    // task is closed.
    runningTaskIDs.remove(id);

    const Event end = familyOf(functionOf(record)).endIn(record.taskState);
    const bool failure = end.row.type == eventError;
    if (failure) reportTask(end, device);
    if (!running) return true; // another member has told of the end
    // Say members run tasks 7 and 8. If 7 fails while 8 still runs, the failure is reported, the
    // drive is marked and its task stays. When 8 then completes, the task is removed, but the mark
    // keeps back the message of success. If both complete, the first end passes silently and the
    // second is reported for the whole drive.
    if (hasTwoLevels(device.logical) && isTaskRunning(device.logical)) {
        if (failure) partlyFailedTasks.insert(key);
        return true;
    }
    runningTasks.remove(key);
    // erase stands first, so the mark is cleared in any case and cannot touch the next task. A
    // failure was already reported above and is not told twice.
    if (!partlyFailedTasks.erase(key) && !failure) reportTask(end, device);
    return true;
}

// Builds the memory of one controller's tasks anew from what the library says, and reports the
// differences from before. Tasks of drives that have left the tree are dropped, as only present
// drives are asked.
void TaskProgress::checkProgress(Adapter* adapter, const NRMProgressCollection& before) {
    events.logDebugMsg(debugTrace, "\tEntering checkProgress(&ecIN, %d)\n", adapter->getAdapterID());
    // A copy, because forgetTasks empties the controller's entries before the drives are asked.
    const auto remembered = runningTasks;
    forgetTasks(*adapter);
    const auto check = [&](const Device& device) {
        // False means that the library gave no answer. The former task is then put back with its
        // ID, as though nothing had been asked.
        if (checkTasks(device, before)) return;
        const RunningTask* known = remembered.find(device.key()); // else nobody would hear how it ends
        if (known) rememberTask(device, known->last);
    };
    for (LogicalDrive* drive : each<LogicalDrive>(adapter)) check(Device(adapter, drive));
    for (HardDrive* drive : each<HardDrive>(adapter)) check(Device(adapter, drive));
}

// Compares the tasks stored for one device with those that run now. It remembers the running ones
// and reports first what has stopped, then what has started or moved on.
bool TaskProgress::checkTasks(const Device& device, const NRMProgressCollection& before) {
    NRMProgressCollection stored;
    std::ranges::copy_if(before, std::back_inserter(stored), [&](const NRMProgress& task) { return device.had(task); });
    ProgressCollection tasks;
    // A logical drive is asked only if the snapshot shows a task. A physical one is asked when it
    // is ready, or when a task was known before. Where nothing is asked the list stays empty, and
    // the stored tasks count as stopped.
    const bool ask = device.logical ? device.logical->getTaskInProgress() : device.drive->getState() == driveReady || !stored.empty();
    if (ask && storLibHandle->getTasks(device.object->getAddr(), tasks).getReturn() != retSuccess) return false; // not: they have stopped

    RirEvents running;
    for (const Progress& task : tasks.getCollection()) {
        if (task.getStatus() != taskStateInProgress) continue;
        const RirEventNRM record = progressToEvent(task, device.logical, device.object->getAddr());
        // Leaves out tasks without a start event, such as the coherency check, and unknown ones.
        // Each record that stays therefore has a row in the table, and the code below uses
        // functionOf without a test for null.
        if (!familyOf(functionOf(record)).started) continue;
        running.push_back(record);
        rememberTask(device, record);
    }
    // Tasks are matched by type and not by ID, so a task that runs on under another ID is still
    // recognized as the same.
    const auto sameTask = [](const NRMProgress& known, const RirEventNRM& record) {
        return known.taskState == taskStateInProgress && static_cast<int>(known.taskType) == functionOf(record)->type;
    };
    for (const NRMProgress& known : stored)
        if (std::ranges::none_of(running, [&](const RirEventNRM& record) { return sameTask(known, record); }))
            reportTask(stoppedMeanwhile(functionOf(!device.logical, known.taskType)), device);
    for (const RirEventNRM& record : running | std::views::reverse) {
        const TaskFunction* function = functionOf(record);
        const TaskFamily& family = familyOf(function);
        const std::int32_t percent = record.tenthsOfAPercent / 10;
        const auto known = std::ranges::find_if(stored, [&](const NRMProgress& candidate) { return sameTask(candidate, record); });
        // A task not known before is started. With 40 percent stored, 45 now is reported as
        // progress and 40 is not reported at all.
        if (known == stored.end())
            reportTask(family.started, device);
        else if (percent > static_cast<std::int32_t>(known->percentageComplete)) // a flush that went on is announced again
            reportTask(function->family == flush ? family.started : family.running, device, percent);
    }
    return true;
}

// Gives the remembered tasks in the form that writeConfig stores and checkProgress takes as the
// earlier state. Percentages are whole here: 457 tenths become 45.
NRMProgressCollection TaskProgress::getProgress(const std::vector<Adapter*>& adapters) const {
    NRMProgressCollection tasks;
    for (const auto& [key, running] : runningTasks.entries()) {
        NRMProgress task;
        task.taskID = running.last.taskID;
        task.taskType = functionOf(running.last) ? functionOf(running.last)->type : taskNone;
        task.taskState = taskStateInProgress; // no other task is kept
        task.percentageComplete = running.last.tenthsOfAPercent / 10;
        task.address = running.last.address;
        task.adapterSerial = running.controller;
        task.LDUniqueID = running.uniqueID;
        // A controller may have another number than when the task was remembered, so the address
        // takes the present one, found by identity. If the controller is not in the list, the old
        // number stays.
        for (const Adapter* adapter : adapters)
            if (identityOf(*adapter) == running.controller) task.address.setAdapterID(adapter->getAdapterID());
        tasks.push_back(task);
    }
    return tasks;
}
