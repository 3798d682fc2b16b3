// The steps of a replay in their order, the settings of a controller and the roles of its drives.
#include "RaidModel/Implementation/Qor/QorReplay.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorSystem.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/StorDebug.h"

Ret QorSystem::compareConfig(System& saved, System& live, const char* logFile, EnumForceOption force, bool slotIDFlag) {
    const StorDebugTracer trace(storLibQor, 0x20,
                                "QorSystem::compareConfig(System &pNewSystemIN,System &curSystemIN, EnumForceOption force, char *logFile, "
                                "bool slotIDFlag)");
    // The Replay lives for this one call, so its flags and its record of created drives do not
    // pass on to the next comparison.
    return Replay(live, logFile, force).run(saved, slotIDFlag);
}

// ---- Logs ----

std::string placeOf(const Adapter& controller) { return "Controller " + std::to_string(controller.getAdapterID()) + "   "; }

// Each part ends in three blanks, so the message can follow directly: "Controller 1   Logical
// Drive 2   ".
std::string placeOf(const Adapter& controller, const char* object, std::uint32_t number) {
    return placeOf(controller) + object + " " + std::to_string(number) + "   ";
}

// Writes one event to two logs: the short text to the error log, with the line number from where,
// and the full line with a time stamp to the replay log. The line must bring its own line end.
void Replay::tell(const std::string& error, const std::string& line, std::source_location where) const {
    // Silences both logs, not only one of them.
    if (quiet) return;
    char stamp[27] = "                          ";
    // The text goes through "%s", so a percent sign in it is not taken for a format.
    StorErrorPrintf(live.getLibraryType(), "QorSystem", static_cast<int>(where.line()), "%s", error.c_str());
    HostFile::append(replayLog, QorSystem::getTime(stamp) + ("   " + line));
}

// The one place that decides whether a failure ends the replay. Unforced, the result is thrown and
// caught at the end of run, which returns it. Forced, the replay goes on, but retFlag makes run
// end with retFailure. Steps without that choice throw or set the flag themselves.
void Replay::failed(const Ret& result, bool forced) {
    // Only an error of the API has a reason to add here; for other codes the caller has already
    // told what went wrong. The text about occupied drives is preferred to the general message.
    if (result.getReturn() == retApiError) {
        char message[277];
        const std::string occupied = occupiedText(result), reason = occupied.empty() ? result.getErrorMessage(message) : occupied;
        tell(reason, reason + "\n");
    }
    if (!forced) throw result;
    retFlag = true;
}

// Tells how a step ended and passes a failure on to failed. The caller sees false only when the
// failure was forced, since otherwise failed throws.
bool Replay::outcome(const Ret& result, bool forced, const std::string& place, const char* success, const char* failure, const char* end,
                     std::source_location where) {
    const bool succeeded = result.getReturn() == retSuccess;
    const char* text = succeeded ? success : failure;
    // Passes where on, so that the error log names the place of the step and not this line.
    tell(text, place + text + end, where);
    if (!succeeded) failed(result, forced);
    return succeeded;
}

// ---- Order of the steps ----

Ret Replay::run(System& saved, bool slotIDFlag) try {
    // Appending nothing tests whether the log can be written; a nonzero answer means it cannot.
    // This comes first because later steps report their result there.
    if (HostFile::append(replayLog, "")) {
        std::printf("\n %s \n", "Unable to find log file");
        return Ret(retResource);
    }
    // Changes the device numbers in the saved system, so it must run before anything looks up a
    // drive by them.
    if (slotIDFlag) assignDeviceIDfromSlotID(saved);
    // Only forceAll skips this check. With any other option the replay ends here, before a
    // controller has been touched.
    if (force != forceAll && !leavesHostItsDrives(saved)) return Ret(retNotSupported);
    // Also stands before the first change, so a configuration that does not fit leaves the
    // controllers as they are.
    if (!isSafeConfig(saved)) {
        const std::string reason =
            "Insufficient drive space to create logical drive(s) in the current system. Use FORCE option to expand/shrink logical drive "
            "size";
        if (!retFlagSafeConfig) tell(reason, reason + ".\n");
        return Ret(retNotSupported);
    }
    for (Adapter* from : saved.getAdapters()) {
        Adapter* controller = liveOf(*from);
        if (!controller) {
            const std::string text = "Could not find the controller";
            tell(text, text + " " + std::to_string(from->getAdapterID()) + ".\n");
            // Unforced, one missing controller ends the whole replay, and those after it are not
            // reached. Forced, only this one is left out.
            failed(Ret(retNotSupported), forcesLogicalDrives());
            continue;
        }
        // The record belongs to one controller. Entries of the one before would make madeFor
        // refuse drives that it should look up by number and name.
        made.clear();
        // Must be read before applySettings, which may set the mode and so make both sides equal.
        const bool modeChanges = from->getFunctionalMode() != controller->getFunctionalMode();
        applySettings(*from, *controller);
        // Works from the inside out: first the drives are taken from the host, then the logical
        // drives are created, then the roles are given. Each step returns the adapter that is
        // valid after it, because reading anew can replace the object. The variable controller
        // must not be used after this line.
        applyRoles(*from, createLogicalDrives(*from, takeHostsDrives(*from, *controller, modeChanges)));
    }
    // A failure that was passed over outranks the need for a restart, so a caller who gets
    // retFailure does not learn of the latter.
    return Ret(retFlag ? retFailure : ncqFlag ? retRebootRequired : retSuccess);
} catch (const Ret& end) {
    return end;
}

// The last one of that number: where `renewed` has read a controller anew, the earlier object stands before it.
Adapter* Replay::liveOf(const Adapter& saved) const {
    // Stays null if no live controller has the number; run tests for that.
    Adapter* found = nullptr;
    for (Adapter* controller : live.getAdapters())
        if (controller->getAdapterID() == saved.getAdapterID()) found = controller;
    return found;
}

// No option forces the replay on without it: what was just made would count as free space.
Adapter& Replay::renewed(Adapter& controller) {
    Ret result;
    // Builds a second object for the same controller beside the old one, so for a moment two of
    // them have this number.
    live.buildChildrenForSingleAdapter(&live, controller.getAdapterID(), result);
    Adapter* next = liveOf(controller);
    // The old object goes only if a new one has come. From here on the argument may refer to a
    // deleted object, and callers must go on with the returned one.
    if (next != &controller) live.deleteChild(&controller);
    if (result.getReturn() == retSuccess) return *next;
    // Reached only when the reading failed. It names next and not controller, which may be gone.
    const std::string text = "Could not read the current configuration";
    tell(text, placeOf(*next) + text + ".\n");
    throw result;
}

// New logical drives are made only on a controller without any. The caller decides by the force
// option whether a refusal ends the replay.
bool Replay::lacksLogicalDrives(const Adapter& controller) const {
    if (controller.logicalDrives.empty()) return true;
    const std::string text = "There are one or more logical existing in the Controller";
    tell(text, "Could not apply the new configuration. " + text + " " + std::to_string(controller.getAdapterID()) + ".\n");
    return false;
}

// Compares only the numbers of drives. Roles are given by channel and device number, so with a
// drive more or less they could land on the wrong one.
bool Replay::hasAsManyDrives(const Adapter& saved, const Adapter& controller) const {
    if (saved.getNumHardDrives() == controller.getNumHardDrives()) return true;
    const std::string text = " : The physical drives from input XML varies from actual physical drives present in the system";
    tell("Unequal physical drives " + text,
         "Unequal physical drives in Controller " + std::to_string(controller.getAdapterID()) + "   " + text + ". \n");
    return false;
}

// Collects only drives that a later step will use, as they are going to be initialized. The two
// conditions mirror those of lacksLogicalDrives and hasAsManyDrives: where a step will refuse, its
// drives are left alone.
AddrCollection Replay::hostsDrives(const Adapter& saved, Adapter& controller) const {
    AddrCollection found;
    const auto add = [&](const RaidObject& place) {
        // Finds the live drive at the saved place. A place without a drive is passed over, and so
        // is a drive that is not the host's own. A drive with chunks in two logical drives is
        // added once.
        const HardDrive* drive = hardDriveAt(controller, place.getChannelID(), place.getDeviceID());
        if (drive && drive->isHostsOwn() && std::ranges::count(found, drive->getAddr()) == 0) found.addAddr(drive->getAddr());
    };
    const bool makesLogicalDrives = controller.logicalDrives.empty(),
               givesRoles = saved.getNumHardDrives() == controller.getNumHardDrives();
    // Goes down through the parts of each logical drive to the members that hold data.
    for (const LogicalDrive* logicalDrive : saved.logicalDrives)
        for (const LogicalDrive* part : partsOf(*logicalDrive))
            for (const Chunk* member : dataMembers(*part))
                if (makesLogicalDrives) add(*member);
    // Spares and drives of the Tessel pool count as well, since applyRoles gives them these roles
    // again.
    for (const HardDrive* drive : saved.hardDrives)
        if (givesRoles && (drive->getSpareType() != spareNone || drive->IsTesselAssigned())) add(*drive);
    return found;
}

// The mode that was just set may have given them to the host.
Adapter& Replay::takeHostsDrives(const Adapter& saved, Adapter& controller, bool modeChanges) {
    Adapter& present = modeChanges ? renewed(controller) : controller;
    AddrCollection drives = hostsDrives(saved, present);
    // With nothing to take there is no second reading, and the adapter from above goes on.
    if (drives.empty()) return present;
    const bool taken = outcome(present.initializeHardDriveSet(drives, false), force == forceAll, placeOf(present),
                               "Physical drives have been initialized successfully", "Error in initializing physical drives");
    // After a success the states of the drives are out of date, so the controller is read anew. A
    // failure gets here only with forceAll and keeps the present object.
    return taken ? renewed(present) : present;
}

// ---- Settings ----

namespace {

struct Text {
    const char *error, *line; // for the error log and for the replay log
};
constexpr Text same(const char* text) { return {text, text}; }
// Cuts the first 11 characters, as the line in the replay log already begins with the controller
// and its number: "Controller NCQ state" becomes "NCQ state". It must therefore only get texts
// that begin with this word and a blank.
constexpr Text brief(const char* text) { return {text, text + std::string_view("Controller ").size()}; }

// Mind the order of the arguments: differs takes the saved adapter first, apply the live one.
struct Access {
    bool (*differs)(const Adapter& saved, const Adapter& live);
    Ret (*apply)(Adapter& live, const Adapter& saved);
};
// Makes the pair for a setting with one getter and one setter. Both are template arguments, so the
// lambdas capture nothing and fit into plain function pointers in a constant table.
template <auto get, auto set>
constexpr Access plain{[](const Adapter& saved, const Adapter& live) { return (saved.*get)() != (live.*get)(); },
                       [](Adapter& live, const Adapter& saved) { return (live.*set)((saved.*get)()); }};

bool always(const Adapter&) { return true; }
// One feature is enough: with two names, the setting counts if either of them is nonzero.
template <FeatureEnum... features>
bool with(const Adapter& live) {
    return ((live.getFeature(features) != 0) || ...);
}

// One row of the table that applySettings works through. If counts gives false, the setting is
// passed over without a word. If equal is left empty, its pointers are null and an unchanged
// setting is not mentioned.
struct Setting {
    bool (*counts)(const Adapter& live);
    Access access;
    Text success, failure, equal = {};
    const char *successEnd = ".\n", *failureEnd = ".\n";
};

using A = Adapter;

// A controller without an alarm saves none, and takes none.
constexpr Access alarm{[](const A& saved, const A& live) {
                           return saved.getAlarmState() != live.getAlarmState() && saved.getAlarmState() != alarmNotAvailable &&
                                  live.getAlarmState() != alarmNotAvailable;
                       },
                       plain<&A::getAlarmState, &A::setAlarmState>.apply};
// Also when the live controller does not tell the setting.
template <UntoldSetting setting, auto get, auto set>
constexpr Access mayBeUntold{
    [](const A& saved, const A& live) { return saved.knows(setting) && (!live.knows(setting) || (saved.*get)() != (live.*get)()); },
    plain<get, set>.apply};
// Copy-back and the scrub rate are sent without comparing, when the document has them.
constexpr Access copyBack{[](const A& saved, const A&) { return saved.attributes.Exists("copyBackEnabled"); },
                          [](A& live, const A& saved) { return live.setCopyBack(saved.IsCopyBackEnabled()); }};
// The rate is left out while scrubbing is off in the wanted state. Exists looks into the saved
// attributes, so a rate that only the live controller has is not sent back.
constexpr Access scrubRate{
    [](const A& saved, const A&) { return saved.IsDataScrubbingActive() && saved.attributes.Exists("dataScrubRate"); },
    [](A& live, const A& saved) { return live.setDataScrubRate(saved.getDataScrubRate()); }};
constexpr Access priority{[](const A& saved, const A& live) { return saved.getDefaultLDTaskPriority() != live.getDefaultLDTaskPriority(); },
                          [](A& live, const A& saved) { return live.setDefaultLDTaskPriority(saved.getDefaultLDTaskPriority(), true); }};
// One call carries all four values, so a difference in any of them sends them all.
constexpr Access stayAwake{[](const A& saved, const A& live) {
                               return saved.getPMStayAwakeStart() != live.getPMStayAwakeStart() ||
                                      saved.getPMStayAwakeEnd() != live.getPMStayAwakeEnd() ||
                                      saved.getPMStayAwakeDays() != live.getPMStayAwakeDays() ||
                                      saved.isPMStayAwakeMainEnabled() != live.isPMStayAwakeMainEnabled();
                           },
                           [](A& live, const A& saved) {
                               return live.setPMStayAwakePeriod(saved.getPMStayAwakeStart(), saved.getPMStayAwakeEnd(),
                                                                saved.isPMStayAwakeMainEnabled(), saved.getPMStayAwakeDays());
                           }};
constexpr Access spinUp{
    [](const A& saved, const A& live) {
        // The setter takes the internal limit before the external one, the other way round than
        // they are compared here.
        return saved.getPMSpinupExternalLimit() != live.getPMSpinupExternalLimit() ||
               saved.getPMSpinupInternalLimit() != live.getPMSpinupInternalLimit();
    },
    [](A& live, const A& saved) { return live.setPMSpinupLimits(saved.getPMSpinupInternalLimit(), saved.getPMSpinupExternalLimit()); }};
// Has a name of its own because applySettings recognizes this setting by its apply function.
constexpr Access nativeQueuing = plain<&A::isSataNCQEnabled, &A::setSataNCQ>;

// clang-format off
constexpr Setting settings[] = {
    {always, alarm,
     brief("Controller alarm state has been applied successfully"),
     brief("Controller alarm state apply action failed"), {}, ". \n", ". \n"},
    {with<featCopyBack>, copyBack,
     brief("Controller copy back has been applied successfully"), brief("Controller copy back apply action failed"), {}, ". \n", ". \n"},
    {always, mayBeUntold<untoldScrub, &A::IsDataScrubbingActive, &A::setDataScrubActive>,
     brief("Controller Data Scrubbing state has been applied successfully"), brief("Controller Data Scrubbing state apply action failed")},
    {always, scrubRate,
     brief("Controller Data Scrubbing rate has been applied successfully"),
     brief("Controller Data Scrubbing rate apply action failed"), {}, ". \n"},
    {always, priority,
     brief("Controller Default task priority rate has been applied successfully"),
     brief("Controller Default task priority apply action failed")},
    {always, plain<&A::getPerformanceMode, &A::setPerformanceMode>,
     brief("Controller Performance Mode has been applied successfully"), brief("Controller Performance Mode apply action failed")},
    {always, plain<&A::getFunctionalMode, &A::setFunctionalMode>,
     same("Controller Functional Mode has been applied successfully"), same("Controller Functional Mode apply action failed"),
     same("Controller Functional Mode is same as in the input XML")},
    {always, stayAwake,
     brief("Controller SetPMStayAwakePeriod has been applied successfully"), brief("Controller SetPMStayAwakePeriod action failed")},
    {always, spinUp,
     brief("Controller setPMSpinupLimits has been applied successfully"), brief("Controller setPMSpinupLimits action failed")},
    {[](const A& live) { return live.isSataNCQSupported(); }, nativeQueuing,
     brief("Controller NCQ state has been applied successfully"), brief("Controller NCQ state apply action failed"),
     brief("Controller NCQ state is same as in the input XML")},
    {with<featTessel3Supported>, plain<&A::getDirtyPageThresholdValue, &A::setDirtyPageThresholdValue>,
     same("Dirty Page Threshold Value has been applied successfully"), same("Dirty Page Threshold Value apply action failed"),
     same("Dirty Page Threshhold Value is same as in the input XML")},
    {with<featTesselFlushAndFetchRate, featTessel3Supported>, plain<&A::getTesselFlushAndFetchRate, &A::setTesselFlushAndFetchRate>,
     same("Tessel Flush and Fetch Rate has been applied successfully"), same("Tessel Flush and Fetch Rate apply action failed"),
     same("Tessel Flush and Fetch Rate is same as in the input XML")},
    {with<featAdapterStatsDataCollectionMode>, plain<&A::isStatisticDataCollectionEnabled, &A::setStatisticDataCollectionMode>,
     {"StatisticDataCollectionEnabled Value has been applied successfully",
      "StatisticDataCollectionEnabled Value  has been applied successfully"},
     same("StatisticDataCollectionEnabled Value apply action failed"),
     same("StatisticDataCollectionEnabled Value is same as in the input XML")},
    {with<featTessel3Supported>, plain<&A::isTesselBgCheckEnabled, &A::setTesselBgCheck>,
     same("TesselBgCheckEnabled Value  has been applied successfully"), same("TesselBgCheckEnabled Value apply action failed"),
     same("TesselBgCheckEnabled Value is same as in the input XML")},
    {always, mayBeUntold<untoldFailover, &A::IsAutoFailoverEnabled, &A::setAutoFailoverEnabled>,
     same("Automatic failover Value  has been applied successfully"), same("Automatic failover Value apply action failed"),
     same("Automatic failover Value is same as in the input XML")},
    {with<featGlobalPhysicalDevicesWriteCachePolicy>, plain<&A::getGlobalPhysicalDevicesWriteCachePolicy, &A::setGlobalPhysicalDevicesWriteCachePolicy>,
     same("Global Physical Devices Write Cache Policy  has been applied successfully"),
     same("Global Physical Devices Write Cache Policy apply action failed"),
     same("Global Physical Devices Write Cache Policy is same as in the input XML")},
    {with<featGlobalMaxSASPhyLinkRate>, plain<&A::getGlobalMaxSASPhyLinkRate, &A::setGlobalMaxSASPhyLinkRate>,
     {"Global Max SAS Phy Link Rate  has been applied successfully", "Global Max SAS Phy Link Rate has been applied successfully"},
     same("Global Max SAS Phy Link Rate apply action failed"), same("Global Max SAS Phy Link Rate is same as in the input XML")},
    {with<featDDRCachePreservation>, plain<&A::IsDDRCachePreservationEnabled, &A::setDDRCachePreservation>,
     {"ddrCachePreservationEnabled Value has been applied successfully",
      "ddrCachePreservationEnabled Value  has been applied successfully"},
     same("ddrCachePreservationEnabled Value apply action failed"),
     same("ddrCachePreservationEnabled Value is same as in the input XML")},
};
// clang-format on

constexpr struct {
    // Serves both as the label in the messages and, with get, as the pair to compare.
    const char* name;
    const char* (Adapter::*get)() const;
} versions[] = {{"bios", &A::getBiosVersion},
                {"firmware", &A::getFirmwareVersion},
                {"driver", &A::getDeviceDriverVersion},
                {"firmware boot", &A::getFirmwareBootVersion}};

} // namespace

// Brings the settings over in the order of the table. Differing versions are only told; they
// neither change anything nor count as a failure.
void Replay::applySettings(const Adapter& saved, Adapter& controller) {
    const std::string place = placeOf(controller);
    for (const auto& version : versions) {
        const std::string name = version.name, now = (controller.*version.get)(), before = (saved.*version.get)();
        if (now == before) continue;
        const std::string text = name + " version mismatch. Current " + name + " version : ", other = "XML " + name + " version : ";
        tell("Controller " + text + now + ". " + other + before, place + text + " " + now + "  " + other + " " + before + " \n");
    }
    // Starts from a copy of the live controller and lays the saved attributes over it. A value
    // that the document lacks is then equal on both sides, so the plain comparison finds nothing
    // to send.
    Adapter wanted(controller); // what the document lacks stays as it is
    wanted.attributes = saved.attributes;
    wanted.build();
    for (const Setting& setting : settings) {
        // Asks the live controller, not the saved one, since that is where the setting would be
        // applied.
        if (!setting.counts(controller)) continue;
        const auto say = [&](const Text& text, const char* end) { tell(text.error, place + text.line + end); };
        if (!setting.access.differs(wanted, controller)) {
            if (setting.equal.line) say(setting.equal, ".\n");
            continue;
        }
        const Ret result = setting.access.apply(controller, wanted);
        if (result.getReturn() == retSuccess) {
            say(setting.success, setting.successEnd);
            // Set only after native queuing has really been changed; it makes run ask for a
            // restart if nothing failed.
            ncqFlag |= setting.access.apply == nativeQueuing.apply;
        } else {
            say(setting.failure, setting.failureEnd);
            const std::uint32_t status = result.getAPIReturn();
            // A controller that lacks the setting can say so by the return code or by one of two
            // statuses. The failure is still logged, but does not end the replay or mark it as
            // failed.
            const bool lacking =
                result.getReturn() == retNotSupported || status == RIR_STS_NOT_SUPPORTED || status == RIR_STS_FEATURE_NOT_SUPPORTED;
            if (!lacking) failed(result, force == forceAll); // without the setting there is nothing to bring back
        }
    }
}

// ---- Logical drives ----

Adapter& Replay::createLogicalDrives(const Adapter& saved, Adapter& controller) {
    // Forced, the existing logical drives stay and no new ones are made, but the replay goes on to
    // the roles.
    if (!lacksLogicalDrives(controller)) {
        failed(Ret(retNotSupported), forcesLogicalDrives());
        return controller;
    }
    Adapter* present = &controller;
    // Each creation may replace the adapter, so the next drive is made on the one that came back.
    for (const LogicalDrive* drive : saved.logicalDrives) present = &createLogicalDrive(*drive, *present);
    return *present;
}

// Makes one saved logical drive and returns the adapter to go on with. A RAID volume needs its
// second level first, then the volume itself.
Adapter& Replay::createLogicalDrive(const LogicalDrive& saved, Adapter& controller) {
    const bool volume = levelOf(saved) == raidLevelRaidVolume;
    const std::string place = placeOf(controller, volume ? "RaidVolume" : "Logical Drive", saved.getLogicalDriveID());
    // Ends the attempt before anything was created, so the adapter it got is still valid. It
    // returns only when forced.
    const auto refused = [&](const char* error, const char* text, ReturnCode code) -> Adapter& {
        tell(error, placeOf(controller, "Logical Drive", saved.getLogicalDriveID()) + text + ". \n");
        failed(Ret(code), forcesLogicalDrives());
        return controller;
    };
    if (saved.hardDriveChunks.empty()) return refused(noMembers, noMembers, retNotSupported);
    // A volume is exempt here; createSecondLevel checks the size of each of its parts.
    if (!volume && !sizeInSectors(saved)) return refused("Invalid input size unit", invalidUnit, retBadParam);

    // The parts must exist before the volume that is built on them.
    Adapter& present = volume ? createSecondLevel(saved, controller) : controller;
    const char* success = volume ? "Raid Volume has been created successfully" : "Logical drive has been applied successfully";
    const char* failure = volume ? "Error in Raid Volume creation" : "Error in creating logical drive";
    // Returns present and not controller: the second level may have been made and the adapter
    // replaced before the volume failed.
    if (!outcome(createLogical(present, saved), forcesLogicalDrives(), place, success, failure)) return present;
    // The new drive appears as an object only after this reading, and setPowerManagement has to
    // find it there.
    Adapter& after = renewed(present);
    setPowerManagement(saved, after);
    return after;
}

// Makes the logical drives below a volume one by one and returns the latest adapter. With force, a
// part that fails is passed over and the others are still made.
Adapter& Replay::createSecondLevel(const LogicalDrive& volume, Adapter& controller) {
    Adapter* present = &controller;
    for (const LogicalDrive* saved : volume.secondLevelLogicals) {
        const std::string place = placeOf(*present) + "RAID Volume " + std::to_string(volume.getLogicalDriveID()) +
                                  "  Second level logical drive " + std::to_string(saved->getLogicalDriveID()) + "   ";
        if (!sizeInSectors(*saved)) {
            tell("Invalid input size unit", place + invalidUnit + ". \n");
            failed(Ret(retBadParam), forcesLogicalDrives());
            continue;
        }
        const Ret result = createLogical(*present, *saved);
        if (result.getReturn() == retSuccess) {
            tell("Second level logical drive has been applied successfully", place + "Logical drive has been applied successfully. \n");
            // Read anew after each part, so that the next one is planned with the space that is
            // really left.
            present = &renewed(*present);
        } else {
            tell("Error in creating  second levellogical drive", place + "Error in creating logical drive. \n");
            failed(result, forcesLogicalDrives());
        }
    }
    return *present;
}

// Finds the live counterpart of a saved logical drive. If made holds number 5 for saved drive 2,
// number 5 is taken and its name is not compared. If made is empty, number 2 is tried and must
// also have the same name. Null means no counterpart that can be relied on.
LogicalDrive* Replay::madeFor(const LogicalDrive& saved, const Adapter& controller) const {
    const auto found = made.find(&saved);
    const bool wasMade = found != made.end();
    if (!wasMade && !made.empty()) return nullptr; // its number may have gone to another
    Addr address(controller.getAdapterID());
    address.setLogicalDriveID(wasMade ? found->second : saved.getLogicalDriveID());
    RaidObject* object = controller.getChild(address, true);
    // Guards the cast below, as the object at this address may be missing or of another class.
    if (!object || !object->isInstanceOf(QorBasicLogicalDrive::kClass.name)) return nullptr;
    auto* drive = static_cast<LogicalDrive*>(object);
    return wasMade || !std::strcmp(drive->getName(), saved.getName()) ? drive : nullptr;
}

// Only switches power management on. If the saved drive had it off, the live one is left as it is,
// and a drive without a counterpart is passed over silently.
void Replay::setPowerManagement(const LogicalDrive& saved, const Adapter& controller) {
    LogicalDrive* drive = saved.getPMEnabled() ? madeFor(saved, controller) : nullptr;
    if (!drive) return;
    const std::string place = placeOf(controller, "Logical Drive", saved.getLogicalDriveID());
    outcome(drive->setPMEnabled(true), forcesLogicalDrives(), place, "Logical drive setPMEnabled() has been applied successfully",
            "Error in applying logical drive setPMEnabled()");
    // Follows the switching on, and with force is tried even if that failed.
    outcome(drive->setPMTimers(saved.getPMStandbyTimer(), saved.getPMOffTimer(), saved.getPMVerifyTimer()), forcesLogicalDrives(), place,
            "Logical drive power management timers has been applied successfully",
            "Error in applying logical drive power management timers");
}

// ---- Drives ----

void Replay::applyRoles(const Adapter& saved, Adapter& controller) {
    // With unequal numbers of drives no role is given at all, even with forceAll; the option only
    // decides whether the replay is ended or marked as failed.
    if (!hasAsManyDrives(saved, controller)) return failed(Ret(retNotSupported), force == forceAll);
    for (const HardDrive* from : saved.hardDrives) {
        // A drive is matched by channel and device number alone, not by its serial number or
        // model.
        if (HardDrive* drive = hardDriveAt(controller, from->getChannelID(), from->getDeviceID())) {
            applyRoles(*from, *drive, controller);
            continue;
        }
        tell("Could not find The Hard drive",
             placeOf(controller) + "Could not find The Hard drive with device ID " + std::to_string(from->getDeviceID()) + ".\n");
        // With forceAll the remaining drives still get their roles.
        failed(Ret(retNotSupported), force == forceAll);
    }
}

// A drive that has a role more than it had keeps it.
void Replay::applyRoles(const HardDrive& saved, HardDrive& drive, Adapter& controller) {
    const bool forced = force == forceAll;
    const std::string place = placeOf(controller, "Physical Drive", drive.getDeviceID());
    // Sent only if both drives support it, the document has it and the values differ. Write-back
    // turns the cache on, any other saved mode turns it off.
    if (saved.getWriteCacheEnableSupported() && drive.getWriteCacheEnableSupported() && saved.attributes.Exists("writeCacheEnable") &&
        saved.getWriteCacheEnable() != drive.getWriteCacheEnable())
        outcome(drive.setWriteCacheEnable(saved.getWriteCacheEnable() == driveWriteBack), forced, place,
                "Physical drive write cache has been enabled successfully", "Error in enabling physical drive write cache");
    if (saved.isJBOD() && !drive.isJBOD())
        outcome(drive.createJBOD(), forced, place, "JBOD has been created successfully", "Error in JBOD creation");
    // A live drive that is already a spare keeps its kind, even if the saved one was another.
    if (drive.getSpareType() == spareNone) assignSpare(saved, drive, controller);
    // Asked of both drives: the live one may be of another build than the saved one and not fit
    // the pool.
    const auto fitsPool = [](const HardDrive& one) { return one.IsNonSpinning() && one.IsTesselCapable(); };
    if (fitsPool(saved) && fitsPool(drive) && saved.IsTesselAssigned() && !drive.IsTesselAssigned()) {
        AddrCollection drives{drive.getAddr()};
        outcome(controller.addDriveToTesselPool(drives), forced, place, "Adding drive(s) to Tessel poolhas been created successfully",
                "Error in adding drives to Tessel pool", ".\n");
    }
}

// Called only for a drive that is no spare yet. Obstacles are told here instead of leaving it to
// the controller to refuse the call.
void Replay::assignSpare(const HardDrive& saved, HardDrive& drive, const Adapter& controller) {
    const bool forced = force == forceAll;
    const std::string place = placeOf(controller, "Physical Drive", drive.getDeviceID());
    // A failed drive is named as such even if it also has chunks. Null means that nothing stands
    // in the way.
    const char* const obstacle = drive.getState() == driveFailed ? "has failed" : drive.getChunks().empty() ? nullptr : "is a member";
    if (saved.getSpareType() != spareNone && obstacle) { // it keeps no other spare from its role
        const std::string text = std::string("No hot spare has been created, as the drive ") + obstacle;
        tell(text, place + text + ".\n");
        // Sets the flag without going through failed, so this does not end the replay even when
        // unforced, but run still returns retFailure.
        retFlag = true;
        return;
    }
    if (saved.getSpareType() == spareGlobal)
        outcome(drive.createGlobalHotSpare(), forced, place, "Global hotspare has been created successfully",
                "Error in creating global hot spare");
    if (saved.getSpareType() != spareDedicated) return;
    // A dedicated spare may protect several logical drives, and each gets a call of its own.
    for (const LogicalDrive* from : saved.assignedLogicals) {
        LogicalDrive* protectedDrive = madeFor(*from, controller);
        // Without a counterpart there is nothing to protect, so this one is skipped without a
        // message.
        if (!protectedDrive) continue;
        if (drive.fitAsSpare(*protectedDrive) == SpareFit::noRedundancy) { // it had some when it got the spare
            const std::string text = "No dedicated hot spare has been created, as its logical drive has no redundancy";
            tell(text, place + text + ".\n");
            // This is told but does not set retFlag: a missing spare of this kind alone does not
            // turn the result into a failure.
            continue;
        }
        outcome(drive.createAssignedHotSpare(protectedDrive), forced, place, "Dedicated hot spare has been created successfully",
                "Error in creating dedicated hot spare", ".\n");
    }
}
