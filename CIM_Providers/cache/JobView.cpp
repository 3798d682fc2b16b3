// A view for each task that a controller runs.
#include "CIM_Providers/cache/JobView.h"

#include <ctime>
#include <string>
#include <vector>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/cache/View.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "RaidLib/Snapshots.h"
#include "RaidLib/StorLibPlugin.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Progress.h"

using std::string;

namespace {

// The task's device: each number that is set, after the code of its kind.
string deviceText(const Addr& device) {
    string text = "JOB";
    const auto append = [&](int kind, std::uint32_t id) { text += "_" + std::to_string(kind) + "_" + std::to_string(id); };
    // The order here is the order in the text: channel 0 with device 7 gives JOB_4_0_3_7, logical
    // drive 5 alone JOB_2_5.
    const std::pair<int, std::uint32_t> parts[] = {
        {2, device.getArrayID()}, {2, device.getLogicalDriveID()}, {4, device.getChannelID()}, {3, device.getDeviceID()}};
    for (const auto& [kind, id] : parts)
        if (id != kUnset) append(kind, id);
    // Nothing was set but the controller: controller 1 gives JOB_0_1.
    if (text == "JOB") append(0, device.getAdapterID());
    return text;
}

// Those of a device, or of a whole controller. A question that fails ends no job: subscribers would hear that it was deleted.
void keepJobsAt(const Addr& address) {
    // The underscore belongs to the prefix: without it controller 1 would also take the jobs of
    // controller 10, such as 10_4.
    const string controller = std::to_string(address.getAdapterID()) + "_", device = deviceText(address);
    // Reads the published jobs and adds them to the repository that getInstance(true) gives. The
    // list is a copy, so no lock is held while adding.
    for (const auto& job : QorCacheManager::published().instances(QOR_JOB))
        if (job->getPropertyByName("InstanceID")->text().starts_with(controller) &&
            (address == Addr(address.getAdapterID()) || job->getPropertyByName("DeviceTypeAndID")->text() == device))
            QorCacheManager::getInstance(true).addObjInstance(QOR_JOB, *job);
}

// A good answer without tasks adds nothing, so jobs that ended are not carried over; only a failed
// question keeps the known ones.
void addJobsAt(const Addr& address) {
    ProgressCollection tasks;
    if (library().getTasks(address, tasks).getReturn() != retSuccess) return keepJobsAt(address);
    for (const Progress& task : tasks.getCollection()) addJobDetails(task);
}

// It is not known when a task began, only when it was first seen.
void keepStart(View& job) {
    for (const auto& known : QorCacheManager::published().instances(QOR_JOB)) {
        const auto isSame = [&](const char* name) { return known->getPropertyByName(name)->equals(*job.getPropertyByName(name)); };
        // All three must agree: if a task ID comes back for another device or another kind of
        // task, the new job must not inherit the old start.
        if (!isSame("InstanceID") || !isSame("DeviceTypeAndID") || !isSame("TypeAndSubTypeOfOperation")) continue;
        for (const char* name : {"StartTime", "JobStartTime"}) *job.getPropertyByName(name) = *known->getPropertyByName(name);
    }
}

} // namespace

const JobState& jobStateOf(EnumTaskState state) {
    // Indexed by the number of the state, so the rows must keep the order of EnumTaskState. State
    // 2 gives Running and 11; a number of 8 or more, or a negative one, which becomes huge as
    // size_t, falls back to row 0. The table is static, as the caller gets a reference into it.
    static constexpr JobState states[] = {{"Unknown", 0},   {"Finished", 17},   {"Running", 11},   {"Failure", 5},
                                          {"Suspended", 1}, {"Terminated", 14}, {"Preempted", 14}, {"Pending", 1}};
    const auto i = static_cast<std::size_t>(state);
    return states[i < std::size(states) ? i : 0];
}

void addJobDetails(const Progress& task) {
    if (task.getType() == taskNone) return;
    // The key of the job, such as 1_7 for task 7 on controller 1; keepJobsAt relies on the
    // controller coming first.
    const string id =
        std::to_string(task.getDeviceAddr()->getAdapterID()) + "_" + std::to_string(static_cast<std::uint32_t>(task.getTaskID()));
    const JobState& state = jobStateOf(task.getStatus());
    // Read once, so that the start times and the last modification agree for a job seen for the
    // first time.
    const std::time_t now = std::time(nullptr);
    string start;
    qor::cim::fwf::CommonFunctions::getUTCStringTimeFromUint64Time(start, static_cast<std::uint64_t>(now));

    View v;
    v.add<string>("InstanceID", id, Key::object);
    v.add<string>("Name", id, Key::object);
    v.add<string>("TypeAndSubTypeOfOperation", std::to_string(task.getType()));
    v.add<std::uint32_t>("Priority", task.getPriority());
    v.add<string>("DeviceTypeAndID", deviceText(*task.getDeviceAddr()));
    v.add<string>("JobStatus", state.text);
    v.add<std::vector<std::uint16_t>>("OperationalStatus", {state.operational});
    v.add<bool>("DeleteOnCompletion", true);
    v.add<qor::cim::fwf::DateAndTime>("StartTime", start);
    v.add<std::uint16_t>("LocalOrUtcTime", 2);
    v.add<std::uint16_t>("PercentComplete", task.getPercent());
    v.add<std::uint64_t>("LastTimeOfModification", now);
    v.add<string>("JobStartTime", qor::cim::fwf::CommonFunctions::formatTimeStamp(now));
    // Comes after the adds, because keepStart looks up properties of this view and overwrites two
    // of them, and before storing, because a stored instance is const.
    keepStart(v);
    QorCacheManager::getInstance(true).addObjInstance(QOR_JOB, v);
}

// One question for the whole controller spares an idle one those for each drive.
void updateLrcInformation(Adapter& adapter) {
    ProgressCollection all;
    const std::uint32_t controller = adapter.getAdapterID();
    if (!answers(adapter)) return keepJobsAt(Addr(controller));
    const Ret idle = library().getTasks(Addr(controller), all);
    // Leaves only when the answer is good and empty. After a failure the drives are still asked
    // one by one, and each that fails keeps its own jobs. The tasks in this list are not stored
    // from here; the questions for each drive fetch them.
    if (idle.getReturn() == retSuccess && all.getSize() == 0) return;

    for (const LogicalDrive* drive : each<LogicalDrive>(&adapter))
        if (!adapter.isHidden(*drive)) addJobsAt(addressOf(_vdiskIdf{controller, drive->getLogicalDriveID()}));
    for (const HardDrive* drive : each<HardDrive>(&adapter)) addJobsAt(addressOf(idOf(*drive)));
}
