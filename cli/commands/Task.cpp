// TASK starts and stops background tasks on logical devices, drives and the SSD cache device.
#include <strings.h>

#include <algorithm>
#include <string>

#include "RaidModel/Interface/Chunk.h"
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"
#include "storlib/util/Progress.h"

namespace {

// Reads one TASK command and starts or stops a background task on a logical device, on drives or
// on the cache device. execute keeps the START or STOP word and the controller number, then hands
// the remaining words to the branch for the kind of target. A branch reads its words to the end,
// looks up the target, refuses what its state forbids, asks for confirmation where it starts
// something, and has the library do the work last. Refusals do not return, so code below a check
// may rely on it. The two drive tasks without a task type go through prepare, whose list is left
// holding the drives that failed.
struct DriveTask {
    const char *word, *title;
    const char *inHbaMode, *onRawDrive; // refusals; null: allowed
    const char *name, *progress;
    EnumTaskType type; // none: the drive is prepared for use, or given back
};

// clang-format off
constexpr DriveTask driveTasks[] = {
    {"verify", "Verify", "Verify task is not allowed on HBA Connector", "Verify task is not allowed on RAW Device .\n",
     "Verify", "Verifying", taskVerify},
    {"verify_fix", "Verify_fix", "Verify_fix task is not allowed on HBA Connector", "Verify_fix task is not allowed on RAW Device.\n",
     "Verify with fix", "Verifying with fix", taskBuildVerify},
    {"clear", "Clear", "Clear is not allowed on HBA Connector.\n", nullptr,
     "Clear", "Clearing", taskClear},
    {"secureerase", "Secure erase", "Secure erase task is not allowed on HBA Connector.\n", nullptr,
     "Secure erase", "Secure Erasing", taskSecureErase},
    {"initialize", "Initialize", "Initialize task is not allowed on HBA Connector.\n", nullptr,
     "initialize", "Initializing", taskNone},
    {"uninitialize", "Uninitialize", "Uninitialize task is not allowed on HBA Connector.\n", nullptr,
     "uninitialize", "Uninitializing", taskNone},
};
// clang-format on

class Task : public ZentFunction {
public:
    using ZentFunction::ZentFunction;

    // STOP or START comes before the controller number, so the number is read here and not ahead
    // of this call. choice gives the position of the word in its list: START is 1, and DEVICE
    // leads to case 1. A target added to the list needs a case of its own, because default stands
    // for TESSEL.
    int execute(Words& words) override {
        starts = words.choice({"STOP", "START"}) == 1;
        controllerNumber = words.number();
        switch (words.choice({"LOGICALDRIVE", "DEVICE", "TESSEL"})) {
            case 0:
                return onLogicalDrive(words);
            case 1:
                return onDevice(words);
            default:
                return onTessel(words);
        }
    }

private:
    // STOP takes no task name, so name stays empty there. The comparisons with task names then
    // fail by themselves, and onDevice looks for neither force nor a password.
    void loadName(Words& words) {
        if (starts) name = words.word();
    }
    // The branches call this themselves because they accept different names: coherencycheck is
    // valid for the cache device but ends here when given for a drive.
    [[noreturn]] void refuseName() { refuse("'%s' is an invalid task option.\n%s", name.c_str(), run.command->usage); }

    void askForLongProcess(const char* task, const char* object) {
        print("%s of a %s is a long process.\n", task, object);
        confirm();
    }

    // Looks at the first entry of the task list and ignores further ones. An empty list gives a
    // default Progress, which stoppable sorts out by its type. A failed query ends the command
    // with the library's result, so that it is not mistaken for an idle device.
    Progress firstTask(const Addr& address) {
        ProgressCollection tasks;
        if (const Ret read = run.library->getTasks(address, tasks); read.getReturn() != retSuccess) throw Stop{done(read)};
        return tasks.getProgressCount() ? tasks.getProgress(0) : Progress();
    }

    [[noreturn]] void refuseWhileRunning(const Progress& task, const Addr& address) {
        refuse("Task '%s' is already running on this device.  Aborting \n", getTaskType(task.getType(), address));
    }

    // ---- Logical devices ----

    int onLogicalDrive(Words& words) {
        // The words are read to the end before the logical device is looked up, so a mistake in
        // the command line is reported ahead of a missing device.
        const std::uint32_t id = words.number();
        Adapter& adapter = controller(itself);
        loadName(words);
        words.end();
        LogicalDrive& drive = logicalDrive(adapter, id, Bound::ByMode);
        const Addr address = at(adapter, id);
        if (!starts) {
            // A clear that is under way may be stopped even when the logical device counts as
            // failed. In other sub-states a failed device refuses STOP as well.
            if (drive.getSubState() != subStateClearing) refuseFailed(drive, "STOP");
            const Progress task = stoppable(address);
            // This check stands here and not in stoppable, because stoppable also serves the cache
            // device, where a flush is not refused.
            if (task.getType() == taskFlush) refuse("Cannot stop a flush task.\n");
            return stop(adapter, task);
        }
        // Comes before the task name is examined, so a busy logical device is reported as busy
        // even if the name is unknown. The starts below count on no other task being under way.
        checkIdle(drive, address);
        if (same(name, "verify_fix") || same(name, "verify")) {
            refuseFailed(drive, name.c_str());
            // The stricter rule holds for the fixing variant alone: a plain verify goes ahead on a
            // logical device that is neither optimal nor failed.
            if (same(name, "verify_fix") && drive.getState() != logicalOptimal)
                refuse("Cannot run Verify with fix on non optimal logical device\n");
            return verify(drive, address);
        }
        // Both verify names have returned above, so only clear gets past this line. What follows
        // destroys the data.
        if (!same(name, "clear")) refuseName();
        refuseFailed(drive, name.c_str());
        // A known mount is refused, a possible one is only asked about. A partition state other
        // than partitionNo counts as a partition, so doubt also leads to a question. If both
        // apply, one answer covers the two lines, and the warning about data loss asks a second
        // time.
        if (drive.isMounted()) refuse("The selected logical device is mounted on %s and cannot be altered.\n", drive.getUnixMountPoint());
        const bool partitioned = drive.getHasPartition() != partitionNo;
        if (partitioned) print("The logical device %u may contain a partition.\n", id);
        if (drive.mayBeMounted()) print("The logical device %u may be mounted.\n", id);
        if (partitioned || drive.mayBeMounted()) confirm();
        print("WARNING: All data on this logical device will be lost during the clear process.\n");
        confirm();
        return done(run.library->initializeLogicalDrive(address, initClear, priorityMedium));
    }

    // task only fills the text: callers pass the name as typed, or STOP.
    void refuseFailed(const LogicalDrive& drive, const char* task) {
        if (drive.getState() == logicalFailed)
            refuse("Logical device is in failed state. %s task cannot be performed on failed logical device.\n", task);
    }

    // The reconfiguration is asked of the logical device itself, in addition to the task list. The
    // check also guards clear and the coherency check.
    void checkIdle(const LogicalDrive& drive, const Addr& address) {
        if (const auto task = runningTask(address)) refuseWhileRunning(*task, address);
        if (drive.isReconfiguring()) refuse("Reconfiguring logical devices cannot be verified.\n");
    }

    // Serves logical devices and the cache device alike. The caller has made sure that name is
    // verify or verify_fix, so anything but verify_fix is taken as a plain verify.
    int verify(const LogicalDrive& drive, const Addr& address) {
        const bool fixes = same(name, "verify_fix");
        const char* task = fixes ? "Verify with fix" : "Verify";
        const EnumRaidLevel level = drive.getRaidLevel();
        // These levels keep no mirror or parity, so there is nothing to compare the data with.
        if (level == raidLevel0 || level == raidLevelSpannedVolume || level == raidLevelSimpleVolume)
            refuse("Cannot perform a %s task on a raid level %s.\n", task, getRAIDLevelString(level));
        // An impacted device is refused for a plain verify but may be repaired by verify_fix,
        // hence the test of fixes.
        if (!fixes && drive.getSubState() == subStateImpacted) refuse("Cannot verify an impacted logical device.\n");
        // A quick initialization does not bring the redundancy into line with the data, so a plain
        // verify would find differences that are no damage. verify_fix makes the two agree first.
        if (!fixes && drive.getSubState() == subStateQuickInitialized)
            refuse("Cannot verify a quick initialized logical device.\nYou must run a verify_fix task.\n");
        askForLongProcess(task, "Logical Device");
        return done(run.library->synchronizeLogicalDrive(address, fixes));
    }

    // Gives back a task that may be aborted, so its result can go straight to stop. The test for
    // taskNone must stay: without it stop would be called with the ID of an empty Progress.
    Progress stoppable(const Addr& address) {
        const Progress task = firstTask(address);
        if (task.getType() == taskNone) refuse("There is currently no running task on the specified logical device.\n");
        if (task.getType() == taskReconfiguration) refuse("Cannot stop a reconfiguration task.\n");
        return task;
    }

    // The abort is addressed to the controller and picks the task by its ID, so the address of the
    // device is not needed here.
    int stop(const Adapter& adapter, const Progress& task) {
        return done(run.library->abortTask(adapter.getAddr(), static_cast<std::uint32_t>(task.getTaskID())));
    }

    // ---- Drives ----

    int onDevice(Words& words) {
        const bool all = words.take("ALL");
        // The braces matter: they make the two reads run from left to right, so the channel is
        // taken before the device. With ALL no number is read and id stays unused.
        const DeviceId id = all ? DeviceId{} : DeviceId{words.number(), words.number()};
        loadName(words);
        const bool prepares = same(name, "initialize") || same(name, "uninitialize");
        // ALL is accepted for START with initialize or uninitialize and nothing else. The later
        // call of prepareAll depends on this, since it uses the table row without testing it.
        if (all && !starts) throw Stop{cmdInvalidArguments};
        if (all && !prepares) invalid("The ALL parameter is only valid for an INITIALIZE and UNINITIALIZE task.\n");
        // force is looked for only after a preparing task, and a password only after secureerase.
        // What follows any other name is left for words.end().
        const bool force = prepares && words.take("force");
        const std::string* password = same(name, "secureerase") && words.more() ? &words.word() : nullptr;
        words.end();

        // Controllers are numbered from 1 on the command line and from 0 in addresses: controller
        // 1 is looked up as Addr(0).
        if (!find<Adapter>(Addr(controllerNumber - 1))) refuse("The device specified does not exist.\n");
        Adapter& adapter = controller(itself);
        // Gives the end of the table for an unknown name and for STOP. The row may be used before
        // the test further down only where prepares is true, because both preparing names are in
        // the table.
        const auto task = std::ranges::find_if(driveTasks, [&](const DriveTask& row) { return same(name, row.word); });
        if (prepares && adapter.getFeature(featVantixSupport) == 1 && !initializeInVantixEnable(adapter))
            refuse("%s task is not allowed for more than 32 drives on a vantix device.\n", task->title);
        // The checks and warnings go by the drive's state, and a member of an unread logical device looks ready.
        const bool erases = prepares || same(name, "clear") || same(name, "secureerase");
        // With force a drive is taken whatever logical device it belongs to, so the complete
        // reading is not demanded then.
        if (erases && !force) need(allLogicalDrives);
        if (all) return prepareAll(adapter, *task, force);

        const Addr address = at(adapter, id);
        HardDrive& drive = device<HardDrive>(address, "Device is not a hard drive.  Aborting.\n");
        if (isPooled(adapter, drive)) refuse("Disk specified cannot be used as it is assigned to Tessel pool\n");
        // The first task is fetched even if the drive reports none in progress, because stopOn
        // tells a running ATA secure erase from an idle drive by it.
        if (!starts) return stopOn(adapter, drive, firstTask(address));
        if (drive.getTaskInProgress()) refuseWhileRunning(firstTask(address), address);
        // Must stay ahead of the lines below, which read the row. It comes after the test for a
        // running task, so a busy drive is reported first.
        if (task == std::end(driveTasks)) refuseName();
        if (drive.isDriveInTransistMode()) refuse("%s task is not allowed in Transist Mode.\n", task->title);
        // inHbaMode is printed without a test for null, so a new row needs a text there.
        // onRawDrive may be null, which lets the task run on a raw drive, as for clear.
        if (drive.getState() == driveRawVantix) refuse("%s", task->inHbaMode);
        if (drive.getState() == driveRaw && task->onRawDrive) refuse("%s", task->onRawDrive);
        // The preparing tasks have to leave here: their type is taskNone, which startOn would pass
        // to the library as a task to start.
        if (prepares) return prepareOne(adapter, drive, id, *task, force);
        return startOn(adapter, drive, id, *task, password);
    }

    static bool isPooled(const Adapter& adapter, const HardDrive& drive) { // such a drive shows as Ready
        return adapter.getFeature(featTesselSupport) && drive.IsTesselAssigned();
    }

    // Three outcomes: a task in progress is aborted, an ATA secure erase that shows only in the
    // task list is refused with its own text, and otherwise there is nothing to stop.
    int stopOn(const Adapter& adapter, const HardDrive& drive, const Progress& running) {
        if (drive.getTaskInProgress()) return stop(adapter, running);
        if (drive.IsATAsecuritySupport() && running.getType() == taskATASecureErase)
            refuse("This task cannot be stopped as it could cause data inconsistency. \n ");
        refuse("There exists no task to stop on this device.");
    }

    // Prints which logical devices would lose data, as a help for the questions that follow.
    // Chunks are matched by channel and device number of the configured address. Spare chunks hold
    // no data of a logical device and are left out, as are hidden logical devices.
    void nameLogicalDevicesOn(const Adapter& adapter, const HardDrive& drive) {
        const Addr place = drive.getAddr();
        const auto liesThere = [&](const Chunk* chunk) { // also when it counts as lost
            const Addr own = chunk->addressInConfig();
            const bool isHere = own.getChannelID() == place.getChannelID() && own.getDeviceID() == place.getDeviceID();
            return isHere && chunk->getChunkType() != chunkSpare;
        };
        for (const LogicalDrive* user : adapter.logicalDrives)
            if (!adapter.isHidden(*user) && std::ranges::any_of(user->hardDriveChunks, liesThere))
                print("Data of logical device %u (\"%s\") on the device will be lost.\n", user->getLogicalDriveID(), user->getName());
    }

    // The number of questions depends on the drive. Clearing a ready drive without OS partitions
    // asks once. Clearing a member that has such partitions asks three times: for the partitions,
    // for the change of state and for the long run. A secure erase of a drive that is not ready
    // asks twice.
    int startOn(const Adapter& adapter, const HardDrive& drive, DeviceId id, const DriveTask& task, const std::string* password) {
        const bool ready = drive.getState() == driveReady;
        if (!ready && (task.type == taskClear || task.type == taskSecureErase)) nameLogicalDevicesOn(adapter, drive);
        if (task.type == taskClear && drive.getOSPartitionInfo()) {
            print("WARNING: All data on this logical device will be lost during the clear process.\n");
            confirm();
        }
        if (task.type == taskClear && !ready) {
            print("The device is in a %s state.\nAfter this operation, the device state will be %s.\n", getPhysicalState(drive.getState()),
                  getPhysicalState(driveReady));
            confirm();
        }
        if (task.type == taskSecureErase && !ready) {
            print("WARNING: The drive appears to be in use.\nErasing the drive will result in loss of data.\n");
            confirm();
        }
        print("%s of a Hard drive is a long process.\n", task.name);
        if (task.type == taskSecureErase) print("Warning: Rebooting the machine would stop the %s task.\n", task.name);
        confirm();
        print("%s Channel %u, Device %u.\n", task.progress, id.channel, id.device);
        const Addr address = drive.getAddr();
        // Without a password the library gets a null pointer. With one, the drive must support ATA
        // security, and this is tested before the password is copied.
        if (!password) return done(run.library->startTask(address, task.type, nullptr));
        if (!drive.IsATAsecuritySupport()) refuse("The requested feature is not supported on this device.\n");
        std::string copy = *password;
        const Ret result = run.library->startTask(address, task.type, copy.data());
        // The copy is overwritten before its memory is released. A plain memset could be dropped
        // by the compiler here, since the string is not read afterwards.
        explicit_bzero(copy.data(), copy.size());
        return done(result);
    }

    // ---- Preparing drives for use, and giving them back ----

    // INITIALIZE and UNINITIALIZE both erase a drive. Which ones they take:
    //
    //                                one that is named   ALL               with FORCE
    //   Ready                        yes                 yes               yes
    //   Raw                          yes                 after a warning   yes
    //   member, spare, JBOD, failed  refused             passed over       yes, whatever becomes of its logical devices
    //   with a running task          refused             passed over       as without
    //
    // The library asks the controller once more. Without FORCE it refuses what a logical device has by now, or has lost. It never takes a
    // drive from an HBA connector or from the older SSD cache, nor unwritten data of the newer one.

    void checkMode(Adapter& adapter, bool back) {
        // The two directions need different things of the controller: initialize needs RAID mode,
        // uninitialize needs the HBA mode feature.
        if (!back) {
            needRaidMode(adapter);
        } else if (adapter.getFeature(featHBAMode) < 1) {
            refuse("Uninitialize operation is not supported on controller %u.\n", controllerNumber);
        }
    }

    int prepareOne(Adapter& adapter, const HardDrive& drive, DeviceId id, const DriveTask& task, bool force) {
        const bool back = same(task.word, "uninitialize"), raw = drive.getState() == driveRaw;
        checkMode(adapter, back);
        // A drive with an inconsistent chunk is let through without force even though it is
        // neither ready nor raw.
        const bool ofFailedDevice =
            std::ranges::any_of(drive.chunks, [](const Chunk* one) { return one->getChunkState() == chunkInconsistent; });
        if (drive.getState() != driveReady && !force && !ofFailedDevice && !raw)
            refuse("%s task can only be performed on a READY or RAW device.\n", task.title);
        if (back) {
            print("Uninitializing Channel %u, Device %u will erase metadata, any logical drive section and OS partions\n", id.channel,
                  id.device);
        } else if (raw) {
            print("Channel %u, Device %u is RAW, it does not contain any metadata\n", id.channel, id.device);
        } else {
            print(
                "Initializing Channel %u, Device %u will erase its metadata, the section\n"
                "where all the logical device definition data is stored\n",
                id.channel, id.device);
        }
        confirm();
        print("%s Channel %u, Device %u.\n", task.progress, id.channel, id.device);
        // prepare works on a list that it changes, so the single drive is put into one. Afterwards
        // the list is empty or holds this drive, and listFailed prints accordingly.
        AddrCollection drives;
        drives.addAddr(at(adapter, id));
        const int code = prepare(adapter, drives, back, force);
        listFailed(drives, task);
        return code;
    }

    int prepareAll(Adapter& adapter, const DriveTask& task, bool force) {
        const bool back = same(task.word, "uninitialize");
        checkMode(adapter, back);
        need(allToSucceed);
        AddrCollection drives;
        bool someNotReady = false, someInUse = false;
        for (const HardDrive* drive : each<HardDrive>(&adapter, true)) {
            // Missing drives and drives with a running task are passed over without a word, even
            // with force. They do not set someNotReady.
            if (drive->isMissing() || drive->getTaskInProgress()) continue;
            const bool leaves = drive->isDriveInTransistMode(), raw = drive->getState() == driveRaw && !leaves;
            // A pooled drive reports ready but is not free. Without force it only sets
            // someNotReady; with force it is taken and sets someInUse, so the second warning
            // appears.
            const bool free = raw || (drive->getState() == driveReady && !leaves && !isPooled(adapter, *drive));
            if (force || free) {
                drives.addAddr(drive->getAddr());
                run.named.insert(drive->getAddr());
                someInUse |= raw || !free; // the host may work on a raw drive
            } else {
                someNotReady = true;
            }
        }
        if (someNotReady) {
            print(
                "One or more device(s) are not in READY or RAW state.\n"
                "Initialize task can only be performed on a READY or RAW device(s).\n");
            confirm();
        }
        if (someInUse) {
            print("WARNING: One or more device(s) are in use. All data on them and on their logical devices will be lost.\n");
            confirm();
        }
        // Tested after the questions, because they concern the drives that were passed over as
        // well as those taken.
        if (drives.empty()) refuse("%s task can only be performed on a READY or RAW device.\n", task.title);
        for (const Addr& drive : drives) print("%s Channel %u, Device %u.\n", task.progress, drive.getChannelID(), drive.getDeviceID());
        // The count has to be saved before prepare cuts the list down. With 5 drives and 1
        // failure, 5 - 1 gives 4 device(s) initialized, the final d being added to the task name.
        const std::size_t count = drives.size();
        const int code = prepare(adapter, drives, back, force);
        print("%zu device(s) %sd.\n", count - drives.size(), task.name);
        listFailed(drives, task);
        return code;
    }

    // Leaves in the list the drives that failed. By force each is first initialised, which takes it from all that it serves.
    int prepare(const Adapter& adapter, AddrCollection& drives, bool back, bool force) {
        // free collects what still has to go through the set call. Without force that is the whole
        // list. With force, initialize finishes each drive in the loop and leaves free empty,
        // while uninitialize adds the drives whose forced initialization succeeded.
        AddrCollection free, failed;
        for (const Addr& address : drives) {
            const HardDrive* drive = find<HardDrive>(address);
            const bool servesNobody = drive && drive->getState() == driveRaw;
            if (!force || (back && servesNobody)) { // the host may use it: it must not get metadata only to lose it
                free.addAddr(address);
                continue;
            }
            // One call for each drive, so a failure keeps only that drive from the second step. It
            // goes to failed and is joined to the list at the end.
            const Ret result = run.library->initializeHardDrive(address);
            done(result);
            if (result.getReturn() != retSuccess)
                failed.addAddr(address);
            else if (back)
                free.addAddr(address);
        }
        if (!free.empty()) prepareSet(adapter, free, back);
        drives = std::move(free);
        drives.insert(drives.end(), failed.begin(), failed.end());
        return cmdLibraryResult;
    }

    void prepareSet(const Adapter& adapter, AddrCollection& drives, bool back) {
        const std::size_t count = drives.size();
        const Ret result = back ? run.library->uninitializeHardDriveSet(adapter.getAddr(), drives)
                                : run.library->initializeHardDriveSet(adapter.getAddr(), drives, false);
        done(result);
        // A list that came back shorter shows that the library dealt with the drives one by one,
        // so its remainder is final. If the call failed with the list at full length, the drives
        // are tried singly. The test for count == 1 ends the recursion after that one level.
        if (result.getReturn() == retSuccess || drives.size() < count || count == 1) return;
        AddrCollection failed; // the library takes none when one of them is in use, which may only look ready
        for (const Addr& drive : drives) {
            AddrCollection one{drive};
            prepareSet(adapter, one, back);
            failed.insert(failed.end(), one.begin(), one.end());
        }
        drives = std::move(failed);
    }

    // Forms the noun from the task name: initialize loses its last letter and gains ation, giving
    // initialization. This suits the two preparing tasks, whose names end in ize.
    void listFailed(const AddrCollection& drives, const DriveTask& task) {
        std::string action = task.name;
        action.replace(action.size() - 1, 1, "ation");
        for (const Addr& drive : drives)
            print("%s failed Channel %u, Device %u.\n", action.c_str(), drive.getChannelID(), drive.getDeviceID());
    }

    // ---- The SSD cache device ----

    int onTessel(Words& words) {
        Adapter& adapter = controller(itself);
        loadName(words);
        const bool coherency = same(name, "coherencycheck");
        // The word after coherencycheck decides between a single run and the lasting background
        // check. It is looked for after that name alone.
        const bool once = coherency && words.choice({"always", "once"}) == 1;
        words.end();

        needTessel(adapter);
        LogicalDrive& tessel = tesselDevice(adapter);
        const Addr address = tessel.getAddr();
        if (!starts) return stopOnTessel(adapter, stoppable(address));
        checkIdle(tessel, address);
        if (same(name, "verify_fix") || same(name, "verify")) return verify(tessel, address);
        if (!coherency) refuseName();
        checkScrubbed(adapter, tessel);
        // Stands ahead of the question, so nobody has to confirm a check that is already switched
        // on.
        if (adapter.isTesselBgCheckEnabled()) already("The coherency check for Tesel is already running");
        askForLongProcess("Coherency check", "Tessel");
        return done(once ? adapter.StartTesselCoherencyCheck() : adapter.setTesselBgCheck(true));
    }

    int stopOnTessel(Adapter& adapter, const Progress& task) {
        // Aborting the task does not change the background setting, so a check that runs because
        // of it needs both steps. The result of the second step is then the one returned.
        const bool always = task.getType() == taskCoherencyCheck && adapter.isTesselBgCheckEnabled();
        const int code = stop(adapter, task);
        return always ? done(adapter.setTesselBgCheck(false)) : code;
    }

    // The cache device and all that it serves must have been initialised.
    void checkScrubbed(Adapter& adapter, const LogicalDrive& tessel) {
        // Scrubbed means here that the device was created neither without a build nor without an
        // initialization.
        const auto scrubbed = [](const LogicalDrive& drive) { return !drive.isCreatedWithNoBuild() && !drive.isCreatedWithNoInit(); };
        std::string missing;
        for (const LogicalDrive* drive : each<LogicalDrive>(&adapter, true)) {
            const bool served = drive->getTesselWriteCacheSetting() == tesselOn || drive->getTesselSetting() == tesselOn;
            if (drive == &tessel || !served || scrubbed(*drive)) continue;
            // The comma goes before each number but the first: devices 2 and 5 give "2 ,5 ". The
            // cache device is left out of this list and has its own message below.
            missing += (missing.empty() ? "" : ",") + std::to_string(drive->getLogicalDriveID()) + " ";
        }
        if (!missing.empty())
            refuse("The following Tessel associated Logical drives are not in a scrubbed state :\nlogical device : %s\n", missing.c_str());
        if (!scrubbed(tessel)) refuse("The Tessel is not in a scrubbed state\n");
    }

    // Set by execute before a branch runs; loadName and the branches depend on it.
    bool starts = false;
    std::string name; // of the task, as typed
};

} // namespace

// ControllerSecond goes with the word order that execute reads, with START or STOP ahead of the
// controller number. A task added to the table does not appear in this text by itself.
extern const CommandRow taskRow{
    "TASK",
    make<Task>,
    " TASK                    | performs a task such as build/verify on a physical or logical device\n",
    " Usage: TASK START <Controller#> LOGICALDRIVE <LogicalDrive#> <task> [noprompt] [nologs]\n"
    " Usage: TASK STOP  <Controller#> LOGICALDRIVE <LogicalDrive#> [nologs] \n"
    "\n"
    " Usage: TASK START <Controller#> DEVICE <Channel# ID#> <task> [<password>][noprompt] [nologs]\n"
    " Usage: TASK START <Controller#> TESSEL <task> [noprompt] [nologs] \n"
    " Usage: TASK STOP  <Controller#> DEVICE <Channel# ID#> [nologs] \n"
    " Usage: TASK STOP  <Controller#> TESSEL\n"
    " ===================================================================================\n"
    "\n"
    " Performs a task on a logical device or a physical devices.\n"
    "\n"
    "    Task           : Task to be started or performed.\n"
    "\n"
    "    LogicalDrive#  : logical device ID on which task is to be performed\n"
    "    Logical Tasks  : verify_fix (Verify with fix)\n"
    "                     verify\n"
    "                     clear\n"
    "\n"
    "    TESSEL       : To start/stop a task on Tessel container.\n"
    "    Tessel Tasks : verify_fix (Verify with fix)\n"
    "                     verify\n"
    "                     coherencycheck [once|always]\n"
    "\n"
    "    Channel# ID#   : The Channel and ID of the physical device on which task is to be\n"
    "                     performed.  Optionally ALL indicates all ready drives for initialize\n"
    "                     task only (ex. QORCONF TASK START 1 DEVICE ALL INITIALIZE).\n"
    "    Physical Tasks : verify_fix\n"
    "                     verify\n"
    "                     clear\n"
    "                     initialize\n"
    "                     secureerase\n"
    "    Password       : Password is used for ata secure erase task\n",
    ControllerSecond,
};
