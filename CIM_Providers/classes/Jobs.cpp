// The tasks that controllers run, as jobs, and for five minutes those that have ended.
#include <chrono>
#include <mutex>

#include "CIM_Providers/cache/JobView.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/OwnAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"

namespace qor::cim::fwf {

namespace {

// What the cache last knew of the jobs that have ended, in the order of their end. The time counts from that end: a slow job's last
// news may be much older.
class EndedJobs {
public:
    // The job is taken by value and moved into the list. Its time is that of this call, not one
    // from the job's own properties.
    void add(CIMInstance job) {
        const std::scoped_lock lock(m_mutex);
        // Old jobs are dropped here as well as in all(), so the list does not keep growing when no
        // client asks for completed jobs.
        dropOld();
        m_jobs.push_back({std::move(job), Clock::now()});
    }
    // The caller gets copies and can work on them without the lock while events go on adding jobs.
    Instances all() {
        const std::scoped_lock lock(m_mutex);
        dropOld();
        Instances jobs;
        for (const Ended& ended : m_jobs) jobs.push_back(ended.job);
        return jobs;
    }

private:
    using Clock = std::chrono::steady_clock;
    // A steady clock times the stay, so setting the system clock neither shortens nor lengthens
    // it.
    struct Ended {
        CIMInstance job;
        Clock::time_point at;
    };

    // The caller must hold m_mutex; locking it here again would be undefined, as it is not
    // recursive.
    void dropOld() {
        const auto oldest = Clock::now() - std::chrono::minutes(5);
        // A job is dropped only when it is older than five minutes: one that ended 299 seconds ago
        // stays, and one of 301 seconds goes.
        std::erase_if(m_jobs, [&](const Ended& ended) { return ended.at < oldest; });
    }

    std::mutex m_mutex;
    std::vector<Ended> m_jobs;
};

EndedJobs& endedJobs() {
    // The object is created on first use and never destroyed, so an event that arrives while the
    // process is ending still finds a valid mutex and list.
    static EndedJobs& jobs = *new EndedJobs;
    return jobs;
}

void received(_eQOREventType event, const Properties& changed) {
    WyxLogMsg(logDebug, "QOR_ConcreteJob :: JOB Indication received !!");
    // A job counts as ended when the cache deletes it. Other events are only logged.
    if (event != QOR_DELETED) return;
    CIMInstance job;
    for (const CIMProperty& property : changed) job.addProperty(property);
    // InstanceID becomes a key in completed(), so a job where it is missing or empty is logged and
    // not kept.
    if (Raw(job).text("InstanceID").value_or("").empty()) return void(WyxLogMsg(logError, "Failed to get plugin for Completed Job Object"));
    endedJobs().add(std::move(job));
}

// Where the monitor did not hear how a task ended, its last news must do.
void completed(const CIMObjectPath& request, Instances& out) {
    // The comparison below is strict: a last report of 95 counts as success and one of 94 as
    // failure.
    constexpr std::uint16_t nearlyDone = 94;
    const auto monitor = QORRaidEventMonitor::getInstance().getMonitor();
    for (const CIMInstance& ended : endedJobs().all()) {
        const Raw job(ended);
        const std::uint16_t percent = job.u16("PercentComplete").value_or(0);
        // The monitor's answer wins when it has one, even against the percentage: a task that it
        // knows as failed stays failed at 100. The percentage decides only when there is no
        // monitor or it does not know the job.
        const bool succeeded =
            (monitor ? monitor->hasSucceeded(job.text("InstanceID").value_or("")) : std::nullopt).value_or(percent > nearlyDone);
        // The path takes the host and namespace from the request but a fixed class name, so the
        // spelling in the request does not reach the instance.
        Built built({request.getHostName(), request.getNameSpace(), "QOR_CompletedJob"});
        for (const char* name : {"InstanceID", "Name"}) built.key(name, job.text(name).value_or(""));
        for (const char* name : {"TypeAndSubTypeOfOperation", "DeviceTypeAndID"}) built.copy<std::string>(name, job, name);
        built.add<std::vector<std::uint16_t>>("OperationalStatus",
                                              {jobStateOf(succeeded ? taskStateComplete : taskStateFailed).operational});
        built.add<std::string>("JobStatus", succeeded ? "Completed" : "Failed");
        if (const auto start = job.text("StartTime")) built.add<DateAndTime>("StartTime", DateAndTime(*start));
        built.copy<std::uint64_t>("LastTimeOfModification", job, "LastTimeOfModification");
        built.copy<bool>("DeleteOnCompletion", job, "DeleteOnCompletion");
        // A job taken as succeeded shows 100 even when its last report was 97. A failed one keeps
        // the percentage that it had reached.
        built.add<std::uint16_t>("PercentComplete", succeeded ? 100 : percent);
        built.copy<std::uint16_t>("LocalOrUtcTime", job, "LocalOrUtcTime");
        out.push_back(built.instance());
    }
}

constexpr const char* control[] = {"RequestStateChange", "ChangeTaskPriority"};
constexpr MethodRule methods[] = {{.names = control, .result = zeroOr<3>, .unlisted = 3}};

// The received entry is what links the two classes here: it feeds the ended jobs of this class to
// the list behind QOR_CompletedJob.
constexpr CachedRow cached[] = {
    {.cls = "QOR_ConcreteJob",
     .type = QOR_JOB,
     .modify = Modify::Sent,
     .methods = methods,
     .eventClass = "QOR_ConcreteJob",
     .received = received},
};

// This class is read from the list of ended jobs and not from the cache, so it starts empty with
// each process.
constexpr BuiltRow built[] = {{.cls = "QOR_CompletedJob", .whole = completed}};

// Which elements a job affects is not known: always empty.
constexpr OwnRow own[] = {
    {"QOR_AffectedJobElement", {"", "AffectedElement"}, {"", "AffectingElement"}},
    {"QOR_OwningJobElement", {"", "OwningElement"}, {"", "OwnedElement"}},
};

} // namespace

void addJobs(Registry& registry) {
    registry.add(cached);
    registry.add(built);
    registry.add(own);
}

} // namespace qor::cim::fwf
