// Jobs, whose progress follows from the clock alone, and the events that every open channel gets.
#include <signal.h>
#include <unistd.h>

#include <cerrno>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

enum JobStatus : u32 { suspended = 101, running = 102 };
enum AifResult : u32 { success = 1, badJob = 4, jobFinished = 5, alreadySuspended = 6, alreadyRunning = 7, reportTooBig = 8 };
enum EventKind : u32 { notification = 1, jobProgress = 2, apiReport = 3 };

constexpr i64 keptAfterEnd = 60'000;
constexpr u32 lastTenth = 10;

void queue(Controller& c, EventKind kind, std::span<const u8> data) {
    auto& event = c.ring[c.newest % std::size(c.ring)];
    event = {};
    event.size = u32(std::min(data.size(), sizeof event.payload - 8));
    std::memcpy(event.payload, &kind, sizeof kind);
    std::memcpy(event.payload + 8, data.data(), event.size);
    ++c.newest;
}

AifJobProgressReport reportAt(const Job& job, i64 elapsed) {
    AifJobProgressReport report{};
    report.job = {job.id, job.type, job.object, 0};
    report.status = job.status;
    report.finalTick = u64(job.duration);
    report.currentTick = u64(std::clamp<i64>(elapsed, 0, job.duration));
    return report;
}

AifJobProgressReport reportOf(const Controller& c, const Job& job) {
    return reportAt(job, (job.status == running ? now(c) : job.stopped) - job.started);
}

// Tells the tenth that was reached last. Packed, one event carries the last three tenths, or what is left at the end.
void tellProgress(Controller& c, const Job& job) {
    auto reportOfTenth = [&](u32 tenth) { return reportAt(job, job.duration * tenth / lastTenth); };
    std::vector<AifJobProgressReport> reports{reportOfTenth(job.told)};
    if (c.packedReports) {
        if (job.alive() && job.told % 3 != 2) return;
        for (u32 tenth = job.told; tenth % 3 != 0;) reports.insert(reports.begin(), reportOfTenth(--tenth));
    }
    queue(c, jobProgress, {reinterpret_cast<const u8*>(reports.data()), reports.size() * sizeof reports[0]});
}

void endJob(Controller& c, Job& job, job::End how, i64 when) {
    job.status = how;
    job.stopped = when;
    if (job.type == job::reshaping && !finishMorph(c, job)) job.status = how = job::failed;
    if (how == job::completed) job.told = lastTenth;
    tellProgress(c, job);
    const Job ended = job;
    jobEnded(c, ended);
    const bool repeats = ended.type == job::backgroundCheck ? c.verify : ended.type == job::ssdCacheCheck && c.property.bytes[215];
    if (repeats && how == job::completed) startJob(c, ended.type, ended.object);
}

i64 nextTenth(const Job& job) { return job.started + job.duration * (job.told + 1) / lastTenth; }

Job* jobOfId(Controller& c, u32 id) {
    for (auto& job : c.job)
        if (id && job.id == id && (job.alive() || now(c) - job.stopped < keptAfterEnd)) return &job;
    return nullptr;
}

// ---- AIF requests ----

void jobList(Call& call) {
    for (const auto& job : call.c.job)
        if (job.alive() && call.data.size() < 29 * sizeof(AifJobDesc)) call.output(AifJobDesc{job.id, job.type, job.object, 0});
}

bool isOn(const Job& job, On kind, u32 object) {
    return job.alive() && job.object == object && job.type != job::backgroundCheck && job.onDevice() == (kind == physical);
}

template <On Kind>
void jobsOf(Call& call) {
    for (const auto& job : call.c.job)
        if (isOn(job, Kind, call.word(2)) && call.data.size() < 9 * sizeof(AifJobProgressReport)) call.output(reportOf(call.c, job));
}

// The request names a job that has not ended.
template <u32 (*Act)(Call&, Job&)>
u32 onJob(Call& call) {
    auto* job = jobOfId(call.c, call.word(2));
    return !job ? badJob : job->alive() ? Act(call, *job) : jobFinished;
}

u32 reportJob(Call& call, Job& job) {
    call.output(reportOf(call.c, job));
    return call.good;
}

u32 terminateJob(Call& call, Job& job) {
    breakOff(call.c, job);
    return call.good;
}

u32 suspendJob(Call& call, Job& job) {
    if (job.status == suspended) return alreadySuspended;
    job.status = suspended;
    job.stopped = now(call.c);
    return call.good;
}

u32 resumeJob(Call& call, Job& job) {
    if (job.status == running) return alreadyRunning;
    job.status = running;
    job.started += now(call.c) - job.stopped;
    return call.good;
}

u32 broadcast(Call& call) {
    if (call.fib.size > 332) return reportTooBig;
    queue(call.c, apiReport, std::span(call.fib.payload).subspan(8, 324));
    return call.good;
}

constexpr Row aif(u32 request, const char* name, Effect effect, Answer answer) {
    return {700, 0, request, name, effect, nothing, success, answer};
}

const Rows rows{
    aif(100, "JobList", reads, jobList),
    aif(101, "JobsForCtr", reads, jobsOf<logical>),
    aif(102, "JobsForScsi", reads, jobsOf<physical>),
    aif(103, "JobReport", reads, onJob<reportJob>),
    aif(104, "TerminateJob", changes, onJob<terminateJob>),
    aif(105, "SuspendJob", changes, onJob<suspendJob>),
    aif(106, "ResumeJob", changes, onJob<resumeJob>),
    aif(107, "SendAPIReport", changes, broadcast),
    aif(110, "APIJobFinish", reads, done),
};

Channel* channelOf(Controller& c, u32 number) {
    for (auto& channel : c.channel)
        if (number && channel.number == number) return &channel;
    return nullptr;
}

} // namespace

// One due moment after the other; what changed, then or by a command, can let a rebuild begin.
void settle(Controller& c) {
    for (i64 t = now(c);;) {
        Job* due = nullptr;
        i64 moment = t + 1;
        for (auto& job : c.job)
            if (job.id && job.status == running && nextTenth(job) < moment) due = &job, moment = nextTenth(job);
        if (c.pausedUntil && c.pausedUntil < moment) {
            willChange(c);
            c.pausedUntil = 0;
            notify(c, event::resumed);
        } else if (c.rescanUntil && c.rescanUntil < moment) {
            willChange(c);
            c.rescanUntil = 0;
            notify(c, event::rescanned);
        } else if (due) {
            willChange(c);
            ++due->told;
            if (due->told < lastTenth)
                tellProgress(c, *due);
            else
                endJob(c, *due, job::completed, moment);
        } else {
            if (c.undo) failover(c);
            return;
        }
    }
}

Job* freeJob(Controller& c) {
    Job* place = nullptr;
    for (auto& job : c.job)
        if (!job.alive() && (!place || job.stopped < place->stopped)) place = &job;
    return place;
}

u32 startJob(Controller& c, u32 type, u32 object, i64 seconds) {
    Job* place = freeJob(c);
    if (!place) return 0;
    *place = {.id = c.nextJob++, .type = type, .object = object, .status = running, .started = now(c), .duration = seconds * 1000};
    tellProgress(c, *place);
    jobStarted(c, *place);
    return place->id;
}

void breakOff(Controller& c, Job& job, job::End how) { endJob(c, job, how, now(c)); }

void endJobs(Controller& c, On kind, u32 object, job::End how) {
    for (auto& job : c.job)
        if (isOn(job, kind, object)) breakOff(c, job, how);
}

Job* jobOn(Controller& c, On kind, u32 object) {
    for (auto& job : c.job)
        if (isOn(job, kind, object)) return &job;
    return nullptr;
}

Job* jobOfType(Controller& c, u32 type, u32 object) {
    for (auto& job : c.job)
        if (job.alive() && job.type == type && job.object == object) return &job;
    return nullptr;
}

void notify(Controller& c, u32 type, const std::vector<u32>& words) {
    AifEventNotify n{};
    n.type = type;
    std::copy_n(words.begin(), std::min(words.size(), std::size(n.word)), n.word);
    auto oneOf = [&](std::initializer_list<u32> types) { return std::ranges::find(types, type) != types.end(); };
    bool smart = type == 13 && n.word[2] >= 21 && n.word[2] <= 25;
    n.group = oneOf({4, 7, 8, 11, 12, 15, 16, 21, 24, 29, 37, 57})                 ? 3
              : smart || oneOf({5, 30, 31, 38, 39, 47, 55, 59, 61, 203, 204, 205}) ? 2
                                                                                   : 1;
    if (n.group != 1) n.object = n.word[smart ? 1 : 0];
    queue(c, notification, {reinterpret_cast<const u8*>(&n), sizeof n});
    if (oneOf({5, 7, 14, 15, 16}) && c.loggedEvents < std::size(c.eventLog)) c.eventLog[c.loggedEvents++] = {0, u32(now(c) / 1000), n};
}

void configurationChanged(Controller& c) {
    ++c.age;
    c.changedSincePause = 1;
}

void tellChange(Controller& c, u32 number) {
    configurationChanged(c);
    notify(c, event::logicalChanged, {number});
}

int openChannel(Controller& c, u32& number) {
    for (auto& channel : c.channel)
        if (channel.number && kill(channel.process, 0) != 0 && errno == ESRCH) channel.number = 0;
    for (auto& channel : c.channel)
        if (!channel.number) {
            c.nextChannel = c.nextChannel % 0x7FFFFFFF + 1;
            channel = {c.nextChannel, getpid(), c.newest, 0};
            number = channel.number;
            return 0;
        }
    return EBUSY;
}

int nextEvent(Controller& c, u32 number, _FIB& fib) {
    auto* channel = channelOf(c, number);
    if (!channel) return EINVAL;
    if (c.newest - channel->next >= eventCount) channel->lost = 1;
    if (channel->lost) return EINVAL;
    if (channel->next == c.newest) return EAGAIN;
    const auto& event = c.ring[channel->next++ % std::size(c.ring)];
    fib = _FIB(700, u16(40 + event.size));
    fib.sentSize = fibSize;
    std::memcpy(fib.payload.data(), event.payload, event.size + 8);
    return 0;
}

int closeChannel(Controller& c, u32 number) {
    auto* channel = channelOf(c, number);
    if (!channel) return EINVAL;
    channel->number = 0;
    return 0;
}

} // namespace uvosim
