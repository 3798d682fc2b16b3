/*
 * Carries the steps that commands share, from the controller's number on the line to the code the
 * command ends with. start reads that number and calls execute, which gets its objects from the
 * library's present snapshot through controller, device and find. A guard that is not met ends the
 * command by throwing Stop. Two results build up in the run meanwhile: unread tells what the
 * snapshot lacks, so that a refusal can admit it may be wrong, and returnCodes holds the outcome
 * of library calls. A confirmed question replaces the snapshot, so the new one is compared with
 * the one before.
 */
#include "cli/ZentFunction.h"

#include <algorithm>

#include "RaidLib/Targets.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "cli/HeldSignals.h"
#include "cli/Questions.h"
#include "storlib/util/StorTypes.h"

// Notes the address even when nothing is found there. needSameArrangement later compares the
// snapshots with regard to these addresses.
RaidObject* ZentFunction::object(const Addr& address) const {
    run.named.insert(address);
    System* system = run.library->getSystem();
    return system ? system->getObject(address) : nullptr;
}

// The present system goes into run.earlier before the library reads anew, and needSameArrangement
// relies on finding it at the back. What was noted as unread or busy belonged to the old snapshot
// and is dropped. Controllers count from 1 on the line and from 0 in the library, so a typed 1
// asks for adapter 0.
Ret ZentFunction::takeSnapshot(Run& run) {
    run.earlier.emplace_back(run.library->getSystem());
    run.unread = Ret();
    run.busy.clear();
    const std::size_t word = run.command && run.command->traits & ControllerSecond ? 3 : 2;
    const std::uint32_t number = run.words.size() > word ? ascii2int(run.words[word]) : notANumber;
    return number == notANumber ? run.library->getSystemConfig() : run.library->getSystemConfigForSingleAdapter(number - 1);
}

Adapter& ZentFunction::controller(unsigned needs) {
    if (!run.library->getSystem()) {
        print("\nSystem Failure.\n");
        throw Stop{cmdFailed};
    }
    Adapter* adapter = controllerNumber ? find<Adapter>(Addr(controllerNumber - 1)) : nullptr;
    if (!adapter) throw Stop{cmdInvalidController};
    // Holds just the failures that this command cannot do without. The controller's own reading
    // result goes into run.unread in any case, so that a later refusal can mention it.
    Ret missing;
    if (needs & allItTells || !answers(*adapter)) missing.keepFirst(readResult(*adapter));
    if (needs & allLogicalDrives) missing.keepFirst(logicalDrivesReadResult(*adapter));
    run.unread.keepFirst(readResult(*adapter));
    run.unread.keepFirst(missing);
    if (missing.getReturn() != retSuccess) {
        // Noted even if the command goes on: done does not let a later success replace a failure,
        // so the command still fails in the end.
        done(missing);
        if (!(needs & toSucceed)) throw Stop{cmdLibraryResult};
    }

    if (run.command->traits & NeedsRaidMode) needRaidMode(*adapter);
    if (run.command->feature) needFeature(*adapter, *run.command->feature);
    return *adapter;
}

// A number beyond the bound is not even looked up. notThere does not return, so the reference is
// valid.
LogicalDrive& ZentFunction::logicalDrive(Adapter& adapter, std::uint32_t number, Bound bound) {
    const bool beyond = bound == Bound::TopLevel ? number >= adapter.getMaxTopLevelLogicalDrives() : adapter.isControllersOwn(number);
    LogicalDrive* found = beyond ? nullptr : find<LogicalDrive>(at(adapter, number));
    if (!found) notThere(formatted("Logical device %u does not exist.\n", number));
    return *found;
}

// Looks at the first task alone. A failed query gives the same answer as a device without tasks.
std::optional<Progress> ZentFunction::runningTask(const Addr& address) {
    ProgressCollection tasks;
    if (run.library->getTasks(address, tasks).getReturn() != retSuccess || !tasks.getProgressCount()) return {};
    const Progress& task = tasks.getProgress(0);
    return task.getType() != taskNone && task.getStatus() == taskStateInProgress ? std::optional(task) : std::nullopt;
}

std::vector<DeviceId> ZentFunction::drives(Words& words, const char* repeated) {
    std::vector<DeviceId> list;
    while (words.more()) {
        const DeviceId id = words.device();
        // Compares what was read, not how it was typed, so "0,3" followed by "0" "3" counts as a
        // repetition.
        if (std::ranges::find(list, id) != list.end()) invalid("%s", repeated);
        list.push_back(id);
        if (run.debug) print("Loaded segment: %u,%u\n", id.channel, id.device);
    }
    return list;
}

// For rows with one of these traits the number stays 0 until the command sets it, and controller()
// stops on 0.
int ZentFunction::start(Words& words) {
    if (!(run.command->traits & (RunsAlone | ControllerSecond | ControllerLater))) controllerNumber = words.number();
    return execute(words);
}

void ZentFunction::needRaidMode(Adapter& adapter) {
    if (adapter.getFeature(featHBAMode) == 1 && adapter.getFunctionalMode() == modeHBA)
        refuse("The operation is not allowed as the controller mode is set to HBA.\n");
}

void ZentFunction::needRaidConnector(Adapter& adapter) {
    if (adapter.getFeature(featVantixSupport) == 1 && !controllerHasRAIDConnector(adapter))
        refuse("Operation is not allowed as no connector on the controller is in RAID mode or the connector(s) is in transit.\n");
}

void ZentFunction::needFeature(Adapter& adapter, FeatureEnum feature) {
    if (adapter.getFeature(feature) < 1) refuse("The requested feature is not supported on this controller.\n");
    if (run.debug) print("The requested feature is supported and enabled.\n");
}

void ZentFunction::needTessel(Adapter& adapter) {
    if (adapter.getFeature(featTessel3Supported) < 1) refuse("The controller does not support Tessel \n");
}

LogicalDrive& ZentFunction::tesselDevice(Adapter& adapter) {
    LogicalDrive* tessel = GetTessel(adapter);
    if (!tessel) notThere("Tessel volume not found\n");
    return *tessel;
}

void ZentFunction::notPreserved(Adapter& adapter, const char* refusal) {
    if (isPreserved(adapter)) refuse("%s", refusal);
}

void ZentFunction::notMounted(const LogicalDrive& drive) {
    if (drive.isMounted())
        refuse("Logical device #%u is mounted on %s and cannot be altered.\n", drive.getLogicalDriveID(), drive.getUnixMountPoint());
}

void ZentFunction::print(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    run.out.write(formatted(format, arguments));
    va_end(arguments);
}

void ZentFunction::refuse(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    run.out.write(formatted(format, arguments));
    va_end(arguments);
    if (run.unread.getReturn() == retSuccess) throw Stop{cmdAborted};
    print("This may be wrong, as not all of the controller could be read.\n");
    throw Stop{done(run.unread)};
}

void ZentFunction::already(const char* format, ...) {
    if (run.unread.getReturn() != retSuccess) throw Stop{done(run.unread)}; // a value that was not read looks like the default
    va_list arguments;
    va_start(arguments, format);
    // Arguments of a variadic function cannot be handed on to another one, so the text is finished
    // here. It goes through "%s" lest a percent sign in it be taken for a format.
    const std::string text = formatted(format, arguments);
    va_end(arguments);
    refuse("%s", text.c_str());
}

// Adds the reading result of the logical drives before refusing, since a device may seem absent
// because they were not read. controller(itself) can stop first with a reason of its own, and the
// lookup before it keeps an unknown controller from ending as cmdInvalidController here.
void ZentFunction::notThere(const std::string& refusal) {
    if (find<Adapter>(Addr(controllerNumber - 1))) run.unread.keepFirst(logicalDrivesReadResult(controller(itself)));
    refuse("%s", refusal.c_str());
}

void ZentFunction::invalid(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    run.out.write(formatted(format, arguments));
    va_end(arguments);
    throw Stop{cmdInvalidArguments};
}

// Without a prompt, or with neither a terminal nor the input flag, the command goes on unasked.
// Without a terminal but with the flag, the question is put out and the command stops with
// cmdAwaitsCaller. At a terminal a yes leads to a new snapshot and its comparison. Text is cut on
// the ways that go on, so after a stop it remains.
void ZentFunction::confirm(const char* question) {
    if (run.prompt && (run.terminal || run.inputWarningFlag)) {
        print("%sPress y, then ENTER to continue or press ENTER to abort: ", question);
        if (!run.terminal) {
            run.outputWarningFlag = warningQuestion;
            throw Stop{cmdAwaitsCaller};
        }
        if (!askYesNo(run)) throw Stop{cmdAborted};
        needSameArrangement();
    }
    run.out.cut(kept);
}

void ZentFunction::finishInAnyCase() {
    if (run.signals) run.signals->hold();
}

void ZentFunction::keepText() { kept = run.out.size(); }

void ZentFunction::needSameArrangement() {
    if (!run.terminal || !run.prompt) return; // nobody was asked
    const Ret taken = takeSnapshot(run);
    for (Adapter* known : each<Adapter>(run.earlier.back().GetSystem())) {
        Adapter* present = find<Adapter>(known->getAddr());
        // A controller that is gone is reported with the snapshot's own failure if there is one,
        // else as a general failure.
        if (!present) throw Stop{done(taken.getReturn() != retSuccess ? taken : Ret(retFailure))};
        const Ret read = readResult(*present);
        // Stops when a controller could be read before the question and cannot be now. One that
        // was unreadable before is compared by what is known of it.
        if (readResult(*known).getReturn() == retSuccess && read.getReturn() != retSuccess) throw Stop{done(read)};
        if (arrangementOf(*known, run.named) != arrangementOf(*present, run.named))
            refuse("\nDrives or logical devices of controller %u have changed since the question was asked. Please check and repeat.\n",
                   present->getAdapterID() + 1);
        // takeSnapshot has emptied run.unread, so it is filled again for later refusals.
        run.unread.keepFirst(read);
    }
}

// The first failure stays: success, failure A, failure B leaves A. The fixed return value lets
// callers write "return done(...)" or "throw Stop{done(...)}".
int ZentFunction::done(const Ret& ret) {
    if (!run.returnCodes || run.returnCodes->getReturn() == retSuccess) run.returnCodes = ret;
    return cmdLibraryResult;
}

void ZentFunction::passOver(const std::string& line, bool isAsAsked) {
    run.out.write(line);
    // Moves the mark behind the line, so the cut in a later confirm spares it.
    keepText();
    passedOver |= !isAsAsked;
}

int ZentFunction::outcome() const { return passedOver || !run.returnCodes ? doneInPart() : cmdLibraryResult; }

// No call at all gives cmdAborted and a failed one cmdLibraryResult. If the calls succeeded, the
// result is cmdFailed, since part of the list was left out.
int ZentFunction::doneInPart() const {
    if (!run.returnCodes) return cmdAborted;
    return run.returnCodes->getReturn() != retSuccess ? cmdLibraryResult : cmdFailed;
}
