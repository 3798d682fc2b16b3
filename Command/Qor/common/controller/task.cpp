// Lists, follows, suspends, resumes and stops the controller's jobs.
#include "Command/Qor/common/controller/task.h"

#include <algorithm>
#include <array>
#include <set>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
enum class On { nothing, device, container };
struct JobRow {
    std::uint32_t job;
    RIR_TASK_FUNCTION function;
    On object;
};
// clang-format off
constexpr JobRow jobRows[] = {
    {2, RIR_TF_SD_ZERO, On::device},
    {3, RIR_TF_SD_VERIFY, On::device},
    {4, RIR_TF_SD_EXERCISE, On::device},
    {5, RIR_TF_SD_VERIFY_REPLACE, On::device},
    {7, RIR_TF_SD_SECURE_ERASE, On::device},
    {9, RIR_TF_SD_ATA_SECURE_ERASE, On::device},
    {101, RIR_TF_CTR_ZERO, On::container},
    {102, RIR_TF_CTR_COPY, On::container},
    {103, RIR_TF_CTR_MCREATE, On::container},
    {105, RIR_TF_CTR_MSCRUB, On::container},
    {106, RIR_TF_CTR_R5REBUILD, On::container},
    {107, RIR_TF_CTR_R5SCRUB, On::container},
    {108, RIR_TF_CTR_MORPH, On::container},
    {110, RIR_TF_CTR_MREBUILD, On::container},
    {111, RIR_TF_UNKNOWN, On::container},
    {112, RIR_TF_CTR_COPYBACK, On::container},
    {113, RIR_TF_CTR_R5EECOMPACT, On::container},
    {114, RIR_TF_CTR_R5EEEXPAND, On::container},
    {115, RIR_TF_CTR_R6REBUILD, On::container},
    {116, RIR_TF_CTR_R6SCRUB, On::container},
    {117, RIR_TF_CTR_SS_BACKUP, On::container},
    {118, RIR_TF_CTR_TESSEL_FLUSH, On::container},
    {119, RIR_TF_CTR_TESSEL_VERIFY, On::container},
    {300, RIR_TF_CTR_FORMAT_NTFS, On::container},
    {301, RIR_TF_CTR_FORMAT_FAT, On::container},
    {302, RIR_TF_CTR_UPDATE_SNAPSHOT, On::container},
    {303, RIR_TF_CTR_FORMAT_FAT32, On::container},
    {400, RIR_TF_ADAPTER_VERIFY, On::nothing},
};
// clang-format on

JobRow rowOf(std::uint32_t job) {
    const auto row = std::ranges::find(jobRows, job, &JobRow::job);
    return row == std::end(jobRows) ? JobRow{job, RIR_TF_UNKNOWN, On::nothing} : *row;
}

bool isDeviceTask(std::uint32_t function) {
    return std::ranges::any_of(jobRows, [&](const JobRow& row) { return row.function == function && row.object == On::device; });
}
bool isFormat(std::uint32_t function) {
    return isOneOf(function, {RIR_TF_CTR_FORMAT_NTFS, RIR_TF_CTR_FORMAT_FAT, RIR_TF_CTR_FORMAT_FAT32});
}

std::vector<AifJobDesc> jobsFor(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE* device, const tag_RIR_CONTAINER* container) {
    if (device && container) throw RIR_STS_BAD_PARAMETER;
    if (device) return jobsOf(c, AifReqJobsForScsi, SCSI_GetInternalID(c, *device));
    if (container) return jobsOf(c, AifReqJobsForCtr, CT_GetInternalID(*container));
    return allJobs(c);
}

RIR_TASK_INFO detailsOf(FSAAPI_CONTEXT& c, std::uint32_t taskId) {
    const _FIB reply = AIF_Request(c, AifReqJobReport, taskId);
    must(judge(reply.word(1), {{AifStsBadJobID, RIR_STS_NO_SUCH_TASK}, {AifStsJobFinished, RIR_STS_TASK_FINISHED}}, RIR_STS_SUCCESS));
    return CB_JobPRToTaskInfo(c, take<AifJobProgressReport>(reply.payload, aifDataAt));
}

// Looks at the task every second. Others can use the controller meanwhile.
void waitForEnd(FSAAPI_CONTEXT& c, std::uint32_t taskId) {
    RIR_TASK_INFO info = detailsOf(c, taskId);
    while (isAlive(info)) {
        {
            const AdapterRelease others(c);
            faos_Sleep(1000);
        }
        const RIR_STATUS status = attempt([&] { info = detailsOf(c, taskId); });
        if (status == RIR_STS_NO_SUCH_TASK || status == RIR_STS_TASK_FINISHED) return;
        must(status);
    }
}

// Jobs that the API itself drives are not terminated by the controller but reported to it as ended.
void finishOwnJob(FSAAPI_CONTEXT& c, std::uint32_t taskId) {
    constexpr std::uint32_t aborted = 3;
    std::uint32_t result = 0;
    attempt([&] { result = AIF_Request(c, AifReqAPIJobFinish, taskId, aborted).word(1); });
    if (result != AifStsSuccess) throw RIR_STS_GENERAL_FAILURE;
}
} // namespace

RIR_TASK_DESCRIPTOR CB_JobDescToTaskDesc(FSAAPI_CONTEXT& c, const AifJobDesc& job) {
    const JobRow row = rowOf(job.type);
    RIR_TASK_DESCRIPTOR task;
    task.taskId = job.id;
    task.taskFunction = row.function;
    task.controllerSerial = c.serial();
    task.device.kind = 1;
    task.container.number = 0xFFFFFFFF;
    if (row.object == On::device) SCSI_GetStandardID(c, task.device, job.object);
    if (row.object == On::container) task.container = AIF_ContainerId(c, job.object);
    return task;
}

RIR_TASK_INFO CB_JobPRToTaskInfo(FSAAPI_CONTEXT& c, const AifJobProgressReport& report) {
    constexpr std::uint32_t whole = 1000;
    RIR_TASK_INFO info;
    info.taskDesc = CB_JobDescToTaskDesc(c, report.job);
    info.progress = report.finalTick == 0 ? 0 : std::uint32_t(report.currentTick * whole / report.finalTick);
    info.value1 = report.value1;
    info.explanation = report.explanation;
    info.controllerSerial = c.serial();
    info.state = lookUp(report.status,
                        {{1, info.complete},
                         {2, info.complete},
                         {3, info.aborted},
                         {4, info.failed},
                         {5, info.preempted},
                         {6, info.pending},
                         {101, info.suspended},
                         {102, info.running}},
                        info.none);
    if (info.state == info.complete) info.progress = whole;
    return info;
}

RIR_STATUS RirGetTaskList(void* handle, const RIR_STORAGE_DEVICE* device, const tag_RIR_CONTAINER* container, RIR_TASK_DESCRIPTOR* tasks,
                          std::uint32_t* count, std::uint32_t bufferSize) {
    return entry<Gate::Read>("RirGetTaskList", handle, [&](FSAAPI_CONTEXT& c) {
        if (!count) throw RIR_STS_BAD_PARAMETER;
        const auto jobs = jobsFor(c, device, container);
        *count = std::uint32_t(jobs.size());
        if (!tasks) return;
        const std::size_t room = std::min(jobs.size(), bufferSize / sizeof *tasks);
        for (std::size_t i = 0; i < room; ++i) tasks[i] = CB_JobDescToTaskDesc(c, jobs[i]);
        if (room < jobs.size()) throw RIR_STS_BUFFER_TOO_SMALL;
    });
}

RIR_STATUS RirGetTaskDetails(void* handle, std::uint32_t taskId, RIR_TASK_INFO* info) {
    return entry<Gate::Read>("RirGetTaskDetails", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        *info = detailsOf(c, taskId);
    });
}

RIR_STATUS RirTask(void* handle, std::uint32_t taskId, int action) {
    return entry<Gate::Write>("RirTask", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::array requests{AifReqSuspendJob, AifReqResumeJob, AifReqTerminateJob};
        constexpr int stop = 2;
        if (action < 0 || action > stop) throw RIR_STS_INVALID_OPERATION;
        const std::uint32_t function = detailsOf(c, taskId).taskDesc.taskFunction;
        if (action == stop) {
            if (isFormat(function) || function == RIR_TF_CTR_UPDATE_SNAPSHOT) return finishOwnJob(c, taskId);
        } else {
            if (isDeviceTask(function)) throw RIR_STS_DEVICE_TASK_NOT_SUSPENDABLE;
            if (isFormat(function)) throw RIR_STS_TASK_NOT_SUSPENDABLE;
        }
        const std::uint32_t result = AIF_Request(c, requests[std::size_t(action)], taskId).word(1);
        must(judge(result,
                   {{AifStsSuccess, RIR_STS_SUCCESS},
                    {AifStsBadJobID, RIR_STS_NO_SUCH_TASK},
                    {AifStsJobFinished, RIR_STS_TASK_FINISHED},
                    {AifStsAlreadySuspended, RIR_STS_TASK_ALREADY_SUSPENDED},
                    {AifStsAlreadyRunning, RIR_STS_TASK_ALREADY_RUNNING}},
                   RIR_STS_GENERAL_FAILURE));
        if (action == stop) return;
        const std::uint32_t before = action == 0 ? RIR_TASK_INFO::running : RIR_TASK_INFO::suspended;
        pollUntil(10'000, 1000, [&] {
            RIR_TASK_INFO info;
            return attempt([&] { info = detailsOf(c, taskId); }) != RIR_STS_SUCCESS || info.state != before;
        });
    });
}

RIR_STATUS RirWaitForTaskComplete(void* handle, std::uint32_t taskId, const tag_RIR_CONTAINER* container,
                                  const RIR_STORAGE_DEVICE* device) {
    return entry<Gate::Read>("RirWaitForTaskComplete", handle, [&](FSAAPI_CONTEXT& c) {
        if (taskId != 0) {
            if (container || device) throw RIR_STS_BAD_PARAMETER;
            return waitForEnd(c, taskId);
        }
        if (!container && !device) throw RIR_STS_BAD_PARAMETER;
        for (std::set<std::uint32_t> ended;;) {
            const auto jobs = jobsFor(c, device, container);
            const auto job = std::ranges::find_if(jobs, [&](const AifJobDesc& one) { return !ended.contains(one.id); });
            if (job == jobs.end()) return;
            const RIR_STATUS status = attempt([&] { waitForEnd(c, job->id); });
            if (status != RIR_STS_NO_SUCH_TASK && status != RIR_STS_TASK_FINISHED) must(status); // it may end between list and look
            if (jobs.size() == 1) return;
            ended.insert(job->id);
        }
    });
}

RIR_STATUS RirGetTaskProgress(void* handle, std::uint32_t taskId, std::uint32_t step, RirTaskCallback callback, std::uint32_t userValue) {
    return entry<Gate::Read>("RirGetTaskProgress", handle, [&](FSAAPI_CONTEXT& c) {
        auto& callbacks = c.taskFollowers;
        if (!callback) return callbacks.RemoveCallback(taskId);
        callbacks.AddCallback({taskId, callback, step, userValue});
        for (const AifJobDesc& job : allJobs(c)) {
            const _FIB reply = AIF_Request(c, AifReqJobReport, job.id);
            const auto reports = AIF_Records<AifJobProgressReport>(reply);
            if (reply.word(1) != AifStsJobFinished && !reports.empty()) callbacks.DoCallback(CB_JobPRToTaskInfo(c, reports.front()));
        }
    });
}
