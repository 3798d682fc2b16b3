// GETSTATUS lists running tasks, GETVERSION the versions of all controllers.
#include <algorithm>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "cli/ZentFunction.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"
#include "storlib/util/Progress.h"

namespace {

struct GetStatus : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.end();

        Adapter& adapter = controller(allToSucceed | allLogicalDrives);
        const bool any = hasTasks(run, adapter) && displayTasks(adapter);
        if (!any && !run.returnCodes) Fields{run.out, 1, 35}("Current operation", "None");
        return cmdCompleted;
    }

private:
    bool displayTasks(Adapter& adapter) {
        bool any = false;
        for (LogicalDrive* drive : each<LogicalDrive>(&adapter, true)) {
            if (adapter.isHidden(*drive)) continue;
            for (const Progress& task : tasksOf(drive->getAddr())) any |= displayProgress(task);
        }
        for (HardDrive* drive : each<HardDrive>(&adapter, true))
            for (const Progress& task : tasksOf(drive->getAddr()))
                if (task.getLogicalDrive() == kUnset) any |= displayProgress(task); // the others came with their logical device
        return any;
    }

    std::vector<Progress> tasksOf(const Addr& address) {
        ProgressCollection tasks;
        const Ret result = run.library->getTasks(address, tasks);
        // A missing drive cannot be asked, and a task or its device may have gone since the list was made.
        constexpr int gone[] = {RIR_STS_CONTAINER_NOT_FOUND, RIR_STS_DEVICE_NOT_FOUND, RIR_STS_NO_SUCH_TASK, RIR_STS_TASK_FINISHED};
        if (result.getReturn() == retApiError && !std::ranges::count(gone, result.getAPIReturn())) done(result);
        return result.getReturn() == retSuccess ? tasks.getCollection() : std::vector<Progress>();
    }

    bool displayProgress(const Progress& task) {
        const Fields line{run.out, 1, 35};
        const Addr& address = *task.getDeviceAddr();
        const std::uint32_t number = address.getLogicalDriveID();
        const int type = task.getType();
        if (type == taskNone || (type == taskBuildVerify && number == kUnset)) return false;
        if (address.getChannelID() != kUnset && address.getDeviceID() != kUnset) {
            print("Physical Device Task:\n");
            line("Channel,Device", "%d,%d", address.getChannelID(), address.getDeviceID());
        } else if (const auto* drive = find<LogicalDrive>(address); drive && drive->getIsTessel()) {
            line("Logical device", "Tessel");
        } else if (number != kUnset) {
            print("Logical device Task:\n");
            line("Logical device", "%d", number);
        }
        line("Task ID", "%u", task.getTaskID());
        line("Current operation", "%s", getTaskType(type, address));
        line("Status", "%s", getTaskState(task.getStatus()));
        line("Priority", "%s", getTaskPriority(task.getPriority()));
        if (task.getStatus() == taskStateInProgress) line("Percentage complete", "%d", task.getPercent());
        print("\n");
        return true;
    }
};

struct GetVersions : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        if (words.more()) {
            const std::uint32_t typed = words.number();
            words.end();
            display(typed);
            return cmdCompleted;
        }
        words.end();
        for (const Adapter* adapter : each<Adapter>(run.library->getSystem())) display(adapter->getAdapterID() + 1);
        return cmdCompleted;
    }

private:
    void display(std::uint32_t number) {
        controllerNumber = number;
        const Adapter& adapter = controller(allToSucceed);
        const Fields line{run.out, 0, 40};
        const auto version = [&](const char* label, const char* text, std::uint32_t build) { line(label, "%s (%u)", text, build); };
        print("Controller #%d\n==============\n", number);
        if (!answers(adapter)) {
            line("Controller Status", "%s", getAdapterStatus(adapter.getAdapterStatus()));
            return print("\n");
        }
        version("Firmware", adapter.getFirmwareVersion(), adapter.getFwBuildNum());
        if (adapter.isInstanceOf(QorAdapter::kClass.name))
            if (const std::uint32_t staged = static_cast<const QorAdapter&>(adapter).getStagedBuildNum())
                version("Staged Firmware", adapter.getStagedVersion(), staged);
        version("BIOS", adapter.getBiosVersion(), adapter.getBiosBuildNum());
        version("Driver", adapter.getDeviceDriverVersion(), adapter.getDriverBuildNum());
        version("Boot Flash", adapter.getFirmwareBootVersion(), adapter.getFwBootBuildNum());
        printHardwareVersions(line, adapter, "NA");
        print("\n");
    }
};

} // namespace

extern const CommandRow getStatusRow{
    "GETSTATUS",
    make<GetStatus>,
    " GETSTATUS               | displays the status of running tasks\n",
    " Usage: GETSTATUS <Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Displays the status of any background task that is currently running.\n",
};

extern const CommandRow getVersionsRow{
    "GETVERSION",
    make<GetVersions>,
    " GETVERSION              | prints version information for all controllers\n",
    " Usage: GETVERSION [Controller#] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Prints version information for all controllers.\n"
    "\n"
    "    [Controller#] optional parameter to print version information about\n"
    "    only the specified controller.\n",
    RunsAlone,
};
