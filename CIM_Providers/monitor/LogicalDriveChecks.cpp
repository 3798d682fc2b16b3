// Checks and comparisons of logical drives, and the texts that describe them.
#include "CIM_Providers/monitor/LogicalDriveChecks.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string_view>

#include "CIM_Providers/monitor/ControllerChecks.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"

namespace {

// Logical drives are checked within one snapshot or compared between two, and the differences are
// raised as events. compareLogicalDrives walks the old snapshot first, for changed properties and
// deleted drives, and then the new one, for changed states and added drives. findLD pairs the
// drives by unique ID in both walks. An added drive also passes through checkLogicalDrive, so one
// that arrives in trouble raises more than one event. Drives that the adapter calls hidden are
// skipped in the snapshot being walked.
bool isCritical(int state) {
    return state == logicalDegraded || state == logicalDegradedReconfiguring || state == logicalDegradedSystemTask;
}

// Relies on the order of the states: whatever lies between the two bounds counts, including a
// state inserted there later. The event words are shifted against the state names: suboptimal
// states are reported as degraded, and degraded ones as critical.
bool isDegraded(int state) { return state >= logicalSuboptimal && state <= logicalSuboptimalSystemTask; }

// Drives that come or go while they are being changed are no news.
bool isInTransition(const LogicalDrive* drive) {
    return drive->getState() == logicalDegradedReconfiguring || drive->getState() == logicalDegradedSystemTask;
}

std::string cacheMode(int mode) {
    static constexpr const char* kTexts[] = {"Unknown", "Disabled(Write-through)", "Enabled(Write-back)", "Enabled(With Battery Backup)"};
    // The mode is the index, so the texts must keep the order of the modes. A mode out of range
    // falls back to entry 0, "Unknown".
    return kTexts[mode >= cacheOff && mode <= cacheOnWhenProtected ? mode : 0];
}

std::string getSize(const LogicalDrive* drive) {
    const double gigabytes = blocksToGigabytes(drive->getDataSpace64(), drive->getBlockSize());
    char text[32];
    // Rounds to three decimals, half upwards: 1.23456 becomes 1235.06 before floor, then 1235, and
    // is shown as 1.235 GB.
    std::snprintf(text, sizeof text, "%.3f GB", std::floor(gigabytes * 1000 + 0.5) / 1000);
    return text;
}

std::string getRaidLevel(Reporter& events, const LogicalDrive* drive) {
    // Digits are the text itself, all else is a key of the catalogue.
    static constexpr const char* kTexts[] = {"0",
                                             "1",
                                             "infoLogDriveRAID1E",
                                             "3",
                                             "4",
                                             "5",
                                             "infoLogDriveRAID5E",
                                             "infoLogDriveRAID5EE",
                                             "RAID00",
                                             "RAID10",
                                             "RAID1E0",
                                             "RAID50",
                                             "",
                                             "infoLogDriveSpannedVolume",
                                             "infoLogDriveRaidVolume",
                                             "infoLogDriveSimpleVolume",
                                             "6",
                                             "RAID60",
                                             "6",
                                             "RAID60"};
    // The level is the index into the table. As an unsigned number a negative level becomes huge,
    // so the one test covers both ends.
    const std::size_t level = drive->getRaidLevel();
    const std::string text = level < std::size(kTexts) ? kTexts[level] : "";
    // Length tells the two sorts of entry apart: "5" is returned as it is, "RAID50" is looked up.
    // Level 12 and levels past the table give an empty text.
    return text.size() > 1 ? events.catalogue.get(text) : text;
}

// The order of the tests decides. RAID 0 and simple volumes give no method, but only after skipped
// and quick initialization have been ruled out. The text brings its own leading comma, so an empty
// one leaves no trace in the message.
std::string getQuickInit(Reporter& events, const LogicalDrive* drive) {
    if (drive->isCreatedWithNoBuild()) return ", Method = Skip initialization";
    if (drive->getSubState() == subStateQuickInitialized) return ", Method = " + events.catalogue.get("LD_SUB_QUICK_INIT");
    if (drive->getRaidLevel() == raidLevel0 || drive->getRaidLevel() == raidLevelSimpleVolume) return {};
    return ", Method = Build/Clear initialized";
}

std::string getPMStateDisplayString(const LogicalDrive* drive, int state) {
    static constexpr const char* kTexts[] = {"", "Active ", "StandBy", "Off", "Verify", "Stay awake"};
    if (state >= pmActive && state <= pmStayAwake) return kTexts[state];
    // For a state outside the table the members decide. If some run at full and others at reduced
    // speed, both words appear, as "ActiveStandBy"; if none does either, the text is empty. Null
    // members are passed over.
    const auto any = [&](std::uint32_t wanted) {
        return std::ranges::any_of(drive->hardDrives, [&](const HardDrive* member) { return member && member->getPMState() == wanted; });
    };
    return std::string(any(driveFullSpeed) ? "Active" : "") + (any(driveReducedSpeed) ? "StandBy" : "");
}

// 0 gives "never", 45 gives "45 minutes", 90 gives "1 hours,30 minutes" and 120 gives "2 hours".
std::string getTimeString(std::uint32_t minutes) {
    const std::string hours = std::to_string(minutes / 60) + " hours", rest = std::to_string(minutes % 60) + " minutes";
    if (!minutes) return "never";
    return minutes < 60 ? rest : minutes % 60 ? hours + ',' + rest : hours;
}

bool isValidLogicalDrive(const Reporter& events, const Adapter* adapter, const LogicalDrive* drive) {
    if (!adapter->isHidden(*drive)) return true;
    events.logDebugMsg(debugTrace, "\t\tDiscarding logical drive as spurious (&ecIN, LD: %d) State = %d.\n", drive->getLogicalDriveID(),
                       drive->getState());
    return false;
}

void checkLogicalDrive(Reporter& events, Adapter* adapter, LogicalDrive* drive) {
    const int state = drive->getState();
    events.logDebugMsg(debugTrace, "\t\tEntering checkLogicalDrive(&ecIN, LD: %d) State = %d.\n", drive->getLogicalDriveID(), state);
    const auto report = [&](Event event) { events.raise(event, onLogicalDrive(adapter, drive), {events.getEventID(drive)}); };
    // A failed state while the drive is being cleared is not reported as offline. Blocked access
    // is tested apart from the state, so one drive can raise two events.
    if (state == logicalFailed && drive->getSubState() != subStateClearing) report("agentEventErrLogicalOffline");
    if (isCritical(state)) report("agentEventWrnLogicalCritical");
    if (isDegraded(state)) report("agentEventWrnLogicalDegraded");
    if (drive->getBlockedAccess()) report("agentEventErrLogicalBlocked");
}

// The unique ID decides, and the first drive that carries it ends the search, match or not.
LogicalDrive* findLD(LogicalDrive* drive, Adapter* adapter) {
    for (LogicalDrive* candidate : each<LogicalDrive>(adapter)) {
        if (candidate->getUniqueID() != drive->getUniqueID()) continue;
        // A RAID volume accepts only another RAID volume as its counterpart. The test is
        // one-sided: a drive of another level accepts any level, so it matters which of the two is
        // passed as drive.
        return drive->getRaidLevel() != raidLevelRaidVolume || candidate->getRaidLevel() == raidLevelRaidVolume ? candidate : nullptr;
    }
    return nullptr;
}

void raiseAdded(Reporter& events, Adapter* adapter, LogicalDrive* drive) {
    const std::string size = getSize(drive), level = getRaidLevel(events, drive), method = getQuickInit(events, drive);
    // The text for a tessel names the controller, and names it last; that for other drives starts
    // with the drive itself.
    if (drive->getIsTessel())
        events.raise("agentEventInfAddTessel", onLogicalDrive(adapter, drive), {size, level, method, events.getEventID(adapter)});
    else
        events.raise("agentEventInfAddLogDrive", onLogicalDrive(adapter, drive), {events.getEventID(drive), size, level, method});
    checkLogicalDrive(events, adapter, drive);
}

void compareState(Reporter& events, Adapter* adapter, const LogicalDrive* old, LogicalDrive* drive) {
    const auto report = [&](Event event) { events.raise(event, onLogicalDrive(adapter, drive), {events.getEventID(drive)}); };
    const int state = drive->getState(), oldState = old->getState();
    // The branches exclude each other, so a change of state raises one state event at most, apart
    // from an added drive. A move within the critical or within the degraded states raises none,
    // such as from logicalDegraded to logicalDegradedReconfiguring.
    if (state != oldState) {
        if (state == logicalFailed && drive->getSubState() != subStateClearing) {
            report("agentEventErrLogicalOffline");
        } else if (isCritical(state) && !isCritical(oldState)) {
            report("agentEventWrnLogicalCritical");
        } else if (isDegraded(state) && !isDegraded(oldState)) {
            report("agentEventWrnLogicalDegraded");
        } else if (!isDegraded(state) && oldState == logicalDoesNotExist) {
            // A drive that was listed as not existing is treated as added. The return skips the
            // tests below; blocked access is still reported, by checkLogicalDrive within
            // raiseAdded.
            return raiseAdded(events, adapter, drive);
        } else if (state == logicalOptimal && oldState != logicalReconfiguring && old->getSubState() != subStateClearing &&
                   drive->getSubState() != subStateImpacted) {
            // The way back to optimal is not reported after a reconfiguration or a clearing, nor
            // while the drive is marked as impacted.
            report("agentEventInfLogicalOk");
        }
    }
    if (drive->getBlockedAccess() != old->getBlockedAccess())
        report(drive->getBlockedAccess() ? Event("agentEventErrLogicalBlocked") : Event("agentEventInfUnblock"));
    // True only in the comparison in which the limit is crossed, so a full snapshot is not
    // reported again and again. From 79 to 80 raises the first event, from 80 to 85 none, and from
    // 75 to 100 both.
    const auto passed = [&](std::uint32_t percent) { // of the snapshot's capacity
        return old->getSnapshotCapacityUsed() <= percent && drive->getSnapshotCapacityUsed() > percent;
    };
    if (passed(79)) report("agentEventWrnSnapshotMostlyFull");
    if (passed(99)) report("agentEventErrSnapshotFull");
}

// Empty when there is none. That the host has the drive open is no news: every program that looks at a disk opens it for a moment.
std::string_view mountPointOf(const LogicalDrive& drive) {
    const std::string_view point = drive.getUnixMountPoint();
    // Being marked as mounted is not enough: the placeholder for "open on the host" counts as no
    // mount point.
    return drive.isMounted() && point != LogicalDrive::openOnHost ? point : std::string_view();
}

void compareProperties(Reporter& events, Adapter* adapter, LogicalDrive* old, LogicalDrive* now) {
    const auto report = [&](Event event, const Args& arguments) { events.raise(event, onLogicalDrive(adapter, old), arguments); };
    // Takes a getter of LogicalDrive and calls it on both snapshots, so old and now must both be
    // non-null.
    const auto differs = [&](auto get) { return (old->*get)() != (now->*get)(); };
    // "earlier, new" behind the drive; for the timers the drive comes last.
    const auto change = [&](Event event, const std::string& before, const std::string& after) {
        report(event, {events.getEventID(old), before, after});
    };
    const auto timer = [&](Event event, std::uint32_t before, std::uint32_t after) {
        if (before != after) report(event, {getTimeString(before), getTimeString(after), events.getEventID(now)});
    };
    // A value outside the list raises nothing: with two choices, 1 picks the first, 2 the second,
    // and 0 or 3 none.
    const auto chosen = [&](int value, std::initializer_list<Event> choices) { // the first belongs to the value 1
        if (value >= 1 && value <= static_cast<int>(choices.size())) report(choices.begin()[value - 1], {events.getEventID(old)});
    };

    if (differs(&LogicalDrive::getRaidLevel))
        change("agentEventInfLDRaidlevelChange", getRaidLevel(events, old), getRaidLevel(events, now));
    // The sizes are compared exactly but shown rounded, so a small change can give the same text
    // twice.
    if (differs(&LogicalDrive::getDataSpace64)) change("agentEventInfLDSizeChange", getSize(old), getSize(now));

    static constexpr Event kPartition[] = {"agentEventInfLDPartitionRemoved", "agentEventInfLDHasPartition",
                                           "agentEventInfLDHasUnknownPartition"};
    const int partition = now->getHasPartition();
    // The value indexes kPartition, hence the range test. A change seen on a failed drive is not
    // reported.
    if (differs(&LogicalDrive::getHasPartition) && now->getState() != logicalFailed && partition >= partitionNo &&
        partition <= partitionUnknown)
        report(kPartition[partition], {events.getEventID(now)});
    const std::string_view before = mountPointOf(*old), after = mountPointOf(*now);
    // A move from one mount point to another, say /a to /b, raises only the created event. Removal
    // is reported when no mount point is left.
    if (!after.empty() && after != before)
        report("agentEventInfLDUnixMountPointCreated", {events.getEventID(now)});
    else if (!before.empty() && after.empty())
        report("agentEventInfLDUnixMountPointRemoved", {events.getEventID(now)});

    if (differs(&LogicalDrive::getPMEnabled))
        report(now->getPMEnabled() ? Event("agentEventInfLDPowerSettingEnabled") : Event("agentEventInfLDPowerSettingDisabled"),
               {events.getEventID(now)});
    // Timers and power state are compared only while power management is on now. If it has just
    // been switched on, timers that differ from the old snapshot are reported along with that.
    if (now->getPMEnabled()) {
        timer("agentEventInfPMStandbyTimerChanged", old->getPMStandbyTimer(), now->getPMStandbyTimer());
        timer("agentEventInfPMOffTimerChanged", old->getPMOffTimer(), now->getPMOffTimer());
        timer("agentEventInfPMVerifyTimerChanged", old->getPMVerifyTimer(), now->getPMVerifyTimer());
        if (differs(&LogicalDrive::getPMState))
            report("agentEventInfLDPMStateChanged", {getPMStateDisplayString(now, now->getPMState()), events.getEventID(now)});
    }

    const bool writeCache = adapter->getFeature(featTesselWriteCacheSupport);
    if (differs(&LogicalDrive::getTesselPreferredSetting)) {
        // The setting is the same in both cases; the features of the controller only choose which
        // pair of messages describes it.
        if (writeCache || adapter->getFeature(featTessel3Supported))
            chosen(now->getTesselPreferredSetting(), {"agentEventInfDisTesselReadCache", "agentEventInfEnTesselReadCache"});
        else
            chosen(now->getTesselPreferredSetting(), {"agentEventInfDisITPReadCache", "agentEventInfEnITPReadCache"});
    }
    if (writeCache && differs(&LogicalDrive::getTesselWriteCachePreferredSetting))
        chosen(now->getTesselWriteCachePreferredSetting(), {"agentEventInfDisTesselWriteCache", "agentEventInfEnTesselWriteCache"});
    // An old policy of 0 is not taken as a change: 0 to 2 is silent, while 1 to 2 reports the
    // second choice.
    if (writeCache && differs(&LogicalDrive::getTesselWriteCachePolicySetting) && old->getTesselWriteCachePolicySetting())
        chosen(now->getTesselWriteCachePolicySetting(),
               {"agentEventInfTesselWriteCachePolicyWB", "agentEventInfTesselWriteCachePolicyInstWB",
                "agentEventInfTesselWriteCachePolicyWT", "agentEventnfTesselWriteCachePolicyWBWithWT"});

    if (differs(&LogicalDrive::getWriteCacheMode))
        change("agentEventInfLDWriteCacheModeChanged", cacheMode(old->getWriteCacheMode()), cacheMode(now->getWriteCacheMode()));
    if (differs(&LogicalDrive::getWriteCacheSetting))
        change("agentEventInfLDWriteCacheSettingChanged", cacheMode(old->getWriteCacheSetting()), cacheMode(now->getWriteCacheSetting()));
    if (differs(&LogicalDrive::getReadCacheMode)) {
        // Only cacheOn reads as enabled; other modes are shown as disabled.
        const auto text = [](const LogicalDrive* drive) { return drive->getReadCacheMode() == cacheOn ? "Enabled" : "Disabled"; };
        change("agentEventInfLDReadCacheModeChanged", text(old), text(now));
    }
    // These two names hide the mount points of the same name above, for this statement only.
    if (const std::string before = old->getName(), after = now->getName(); before != after)
        change("agentEventInfLDNameChanged", before, after);
    // Covers a drive that is still listed but now has the state of one that does not exist. A
    // drive gone from the list altogether is reported by compareLogicalDrives.
    if (differs(&LogicalDrive::getState) && now->getState() == logicalDoesNotExist)
        report("agentEventInfDeleteLogDrive", {events.getEventID(old)});
}

} // namespace

// Gives a bit mask for the RAID level, with the level as index. Levels 5 and 11 share the bits
// 0xf00, and levels 8 to 12 and 17 also carry 0xf0000000. A null drive gives 0, and so do levels
// from 18 on, although getRaidLevel has texts for 18 and 19.
std::uint32_t getRaidFamily(const LogicalDrive* drive) {
    static constexpr std::uint32_t kFamilies[] = {0xf,        0xf0,       0xf0,       0xf,        0xf, 0xf00, 0xf00, 0xf00,  0xf000000f,
                                                  0xf00000f0, 0xf00000f0, 0xf0000f00, 0xf0000f00, 0xf, 0xf,   0xf,   0xf000, 0xf000f000};
    return drive && static_cast<std::size_t>(drive->getRaidLevel()) < std::size(kFamilies) ? kFamilies[drive->getRaidLevel()] : 0;
}

void checkLogicalDrives(Reporter& events, Adapter* adapter) {
    events.logDebugMsg(debugTrace, "\tEntering checkLogicalDrives(&ecIN, %d)\n", adapter->getAdapterID());
    for (LogicalDrive* drive : each<LogicalDrive>(adapter))
        if (isValidLogicalDrive(events, adapter, drive)) checkLogicalDrive(events, adapter, drive);
}

void compareLogicalDrives(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter, bool remind) {
    events.logDebugMsg(debugTrace, "\tEntering compareLogicalDrives(&ecIN, %d)\n", newAdapter->getAdapterID());

    // Without all drives in both snapshots, a drive missing from one proves nothing, so neither
    // additions nor deletions are reported. Drives found in both are still compared.
    const bool whole = haveAllDrives(newAdapter, oldAdapter);
    for (LogicalDrive* old : each<LogicalDrive>(oldAdapter)) {
        if (!isValidLogicalDrive(events, oldAdapter, old)) continue;
        // findLD does not leave out hidden drives, so a drive that has merely become hidden is
        // compared here and not reported as deleted.
        if (LogicalDrive* drive = findLD(old, newAdapter))
            compareProperties(events, newAdapter, old, drive);
        else if (!whole || isInTransition(old))
            continue;
        else if (old->getIsTessel())
            events.raise("agentEventInfDeleteTessel", onLogicalDrive(newAdapter, old), {events.getEventID(oldAdapter)});
        else
            events.raise("agentEventInfDeleteLogDrive", onLogicalDrive(newAdapter, old), {events.getEventID(old)});
    }

    LogicalDrive* critical = nullptr; // the first
    for (LogicalDrive* drive : each<LogicalDrive>(newAdapter)) {
        if (!isValidLogicalDrive(events, newAdapter, drive)) continue;
        // The search now runs from new to old. A drive without a counterpart is an addition, and
        // no state is compared for it.
        const LogicalDrive* old = findLD(drive, oldAdapter);
        if (!old) {
            if (whole && !isInTransition(drive)) raiseAdded(events, newAdapter, drive);
            continue;
        }
        compareState(events, newAdapter, old, drive);
        if (!critical && isCritical(drive->getState())) critical = drive;
    }
    // However many drives are critical, one reminder is raised for the controller. Its text names
    // the controller, while the event is placed on the first critical drive that has a counterpart
    // in the old snapshot.
    if (remind && critical)
        events.raise("agentEventWrnCriticalLogicalDrivePeriodic", onLogicalDrive(newAdapter, critical), {events.getEventID(newAdapter)});
}

// The order of the two drives does not matter. If either is null the result is false, the same as
// for no difference.
bool compareRelativeChanges(const LogicalDrive* a, const LogicalDrive* b) {
    return a && b && (a->getWriteCacheMode() != b->getWriteCacheMode() || a->hasOSPartition() != b->hasOSPartition());
}
