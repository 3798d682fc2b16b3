// The state of logical drives, what changed between two snapshots of them, and the texts that describe them.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string_view>

#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"

namespace {

bool isCritical(int state) {
    return state == logicalDegraded || state == logicalDegradedReconfiguring || state == logicalDegradedSystemTask;
}

bool isDegraded(int state) { return state >= logicalSuboptimal && state <= logicalSuboptimalSystemTask; }

// Drives that come or go while they are being changed are no news.
bool isInTransition(const LogicalDrive* drive) {
    return drive->getState() == logicalDegradedReconfiguring || drive->getState() == logicalDegradedSystemTask;
}

std::string cacheMode(int mode) {
    static constexpr const char* kTexts[] = {"Unknown", "Disabled(Write-through)", "Enabled(Write-back)", "Enabled(With Battery Backup)"};
    return kTexts[mode >= cacheOff && mode <= cacheOnWhenProtected ? mode : 0];
}

} // namespace

std::string RirRaidMonitor::getSize(const LogicalDrive* drive) const {
    if (!drive || !drive->getAdapter()) return "0 GB";
    const double bytes = static_cast<double>(blocksToBytes(drive->getDataSpace64(), drive->getBlockSize()));
    char text[32];
    std::snprintf(text, sizeof text, "%.3f GB", std::floor(bytes / (1 << 30) * 1000 + 0.5) / 1000);
    return text;
}

std::string RirRaidMonitor::getRaidLevel(const LogicalDrive* drive) {
    if (!drive) return {};
    static constexpr const char* kTexts[] = {// digits are the text itself, all else is a key of the catalogue
                                             "0",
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
    const std::size_t level = drive->getRaidLevel();
    const std::string text = level < std::size(kTexts) ? kTexts[level] : "";
    return text.size() > 1 ? catalogue.get(text) : text;
}

std::uint32_t RirRaidMonitor::getRaidFamily(const LogicalDrive* drive) {
    static constexpr std::uint32_t kFamilies[] = {0xf,        0xf0,       0xf0,       0xf,        0xf, 0xf00, 0xf00, 0xf00,  0xf000000f,
                                                  0xf00000f0, 0xf00000f0, 0xf0000f00, 0xf0000f00, 0xf, 0xf,   0xf,   0xf000, 0xf000f000};
    return drive && static_cast<std::size_t>(drive->getRaidLevel()) < std::size(kFamilies) ? kFamilies[drive->getRaidLevel()] : 0;
}

std::string RirRaidMonitor::getQuickInit(const LogicalDrive* drive) {
    if (!drive) return {};
    if (drive->isCreatedWithNoBuild()) return ", Method = Skip initialization";
    if (drive->getSubState() == subStateQuickInitialized) return ", Method = " + catalogue.get("LD_SUB_QUICK_INIT");
    if (drive->getRaidLevel() == raidLevel0 || drive->getRaidLevel() == raidLevelSimpleVolume) return {};
    return ", Method = Build/Clear initialized";
}

std::string RirRaidMonitor::getPMStateDisplayString(const LogicalDrive* drive, int state) {
    static constexpr const char* kTexts[] = {"", "Active ", "StandBy", "Off", "Verify", "Stay awake"};
    if (state >= pmActive && state <= pmStayAwake) return kTexts[state];
    const auto any = [&](std::uint32_t wanted) {
        return std::ranges::any_of(drive->hardDrives, [&](const HardDrive* member) { return member && member->getPMState() == wanted; });
    };
    return std::string(any(1) ? "Active" : "") + (any(2) ? "StandBy" : "");
}

std::string RirRaidMonitor::getTimeString(std::uint32_t minutes) {
    const std::string hours = std::to_string(minutes / 60) + " hours", rest = std::to_string(minutes % 60) + " minutes";
    if (!minutes) return "never";
    return minutes < 60 ? rest : minutes % 60 ? hours + ',' + rest : hours;
}

bool RirRaidMonitor::isValidLogicalDrive(const Adapter* adapter, const LogicalDrive* drive) const {
    if (!adapter->isHidden(*drive)) return true;
    logDebugMsg(debugTrace, "\t\tDiscarding logical drive as spurious (&ecIN, LD: %d) State = %d.\n", drive->getLogicalDriveID(),
                drive->getState());
    return false;
}

void RirRaidMonitor::checkLogicalDrives(NRMEventCollection& events, Adapter* adapter) {
    if (!adapter) return logDebugMsg(debugError, "ERROR: BaseRaidMonitor::checkLogicalDrives adapterIN is NULL!!!\n");
    logDebugMsg(debugTrace, "\tEntering checkLogicalDrives(&ecIN, %d)\n", adapter->getAdapterID());
    for (LogicalDrive* drive : each<LogicalDrive>(adapter, false))
        if (isValidLogicalDrive(adapter, drive)) checkLogicalDrive(events, adapter, drive);
}

void RirRaidMonitor::checkLogicalDrive(NRMEventCollection& events, Adapter* adapter, LogicalDrive* drive) {
    const int state = drive->getState();
    logDebugMsg(debugTrace, "\t\tEntering checkLogicalDrive(&ecIN, LD: %d) State = %d.\n", drive->getLogicalDriveID(), state);
    const auto report = [&](Event event) { raise(events, event, onLogicalDrive(adapter, drive), {getEventID(drive)}); };
    if (state == logicalFailed && drive->getSubState() != subStateClearing) report("agentEventErrLogicalOffline");
    if (isCritical(state)) report("agentEventWrnLogicalCritical");
    if (isDegraded(state)) report("agentEventWrnLogicalDegraded");
    if (drive->getBlockedAccess()) report("agentEventErrLogicalBlocked");
}

LogicalDrive* RirRaidMonitor::findLD(LogicalDrive* drive, Adapter* adapter) {
    for (LogicalDrive* candidate : each<LogicalDrive>(adapter, false)) {
        if (candidate->getUniqueID() != drive->getUniqueID()) continue;
        return drive->getRaidLevel() != raidLevelRaidVolume || candidate->getRaidLevel() == raidLevelRaidVolume ? candidate : nullptr;
    }
    return nullptr;
}

void RirRaidMonitor::raiseAdded(NRMEventCollection& events, Adapter* adapter, LogicalDrive* drive) {
    const std::string size = getSize(drive), level = getRaidLevel(drive), method = getQuickInit(drive);
    if (drive->getIsTessel())
        raise(events, "agentEventInfAddTessel", onLogicalDrive(adapter, drive), {size, level, method, getEventID(adapter)});
    else
        raise(events, "agentEventInfAddLogDrive", onLogicalDrive(adapter, drive), {getEventID(drive), size, level, method});
    checkLogicalDrive(events, adapter, drive);
}

void RirRaidMonitor::compareLogicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter) {
    if (!newAdapter || !oldAdapter) return logDebugMsg(debugError, "ERROR: BaseRaidMonitor::compareLogicalDrives adapter is NULL!!!\n");
    logDebugMsg(debugTrace, "\tEntering compareLogicalDrives(&ecIN, %d)\n", newAdapter->getAdapterID());

    const bool whole = areWhole(newAdapter, oldAdapter);
    for (LogicalDrive* old : each<LogicalDrive>(oldAdapter, false)) {
        if (!isValidLogicalDrive(oldAdapter, old)) continue;
        if (LogicalDrive* drive = findLD(old, newAdapter))
            compareProperties(events, newAdapter, old, drive);
        else if (!whole || isInTransition(old))
            continue;
        else if (old->getIsTessel())
            raise(events, "agentEventInfDeleteTessel", onLogicalDrive(newAdapter, old), {getEventID(oldAdapter)});
        else
            raise(events, "agentEventInfDeleteLogDrive", onLogicalDrive(newAdapter, old), {getEventID(old)});
    }

    const std::vector<LogicalDrive*> drives = each<LogicalDrive>(newAdapter, false);
    bool anyCritical = false;
    for (LogicalDrive* drive : drives) {
        if (!isValidLogicalDrive(newAdapter, drive)) continue;
        const LogicalDrive* old = findLD(drive, oldAdapter);
        if (!old) {
            if (whole && !isInTransition(drive)) raiseAdded(events, newAdapter, drive);
            continue;
        }
        const auto report = [&](Event event) { raise(events, event, onLogicalDrive(newAdapter, drive), {getEventID(drive)}); };
        const int state = drive->getState(), oldState = old->getState();
        if (state != oldState) {
            if (state == logicalFailed && drive->getSubState() != subStateClearing) {
                report("agentEventErrLogicalOffline");
            } else if (isCritical(state) && !isCritical(oldState)) {
                report("agentEventWrnLogicalCritical");
            } else if (isDegraded(state) && !isDegraded(oldState)) {
                report("agentEventWrnLogicalDegraded");
            } else if (!isDegraded(state) && oldState == logicalDoesNotExist) {
                raiseAdded(events, newAdapter, drive);
                continue;
            } else if (state == logicalOptimal && oldState != logicalReconfiguring && old->getSubState() != subStateClearing &&
                       drive->getSubState() != subStateImpacted) {
                report("agentEventInfLogicalOk");
            }
        }
        if (drive->getBlockedAccess() != old->getBlockedAccess())
            report(drive->getBlockedAccess() ? Event("agentEventErrLogicalBlocked") : Event("agentEventInfUnblock"));
        const auto passed = [&](std::uint32_t percent) { // of the snapshot's capacity
            return old->getSnapshotCapacityUsed() <= percent && drive->getSnapshotCapacityUsed() > percent;
        };
        if (passed(79)) report("agentEventWrnSnapshotMostlyFull");
        if (passed(99)) report("agentEventErrSnapshotFull");
        anyCritical = anyCritical || isCritical(state);
    }
    if (criticalLDReport.due(elapsed()) && anyCritical)
        raise(events, "agentEventWrnCriticalLogicalDrivePeriodic", onLogicalDrive(newAdapter, drives.back()), {getEventID(newAdapter)});
}

void RirRaidMonitor::compareProperties(NRMEventCollection& events, Adapter* adapter, LogicalDrive* old, LogicalDrive* now) {
    const auto report = [&](Event event, const Args& arguments) { raise(events, event, onLogicalDrive(adapter, old), arguments); };
    const auto differs = [&](auto get) { return (old->*get)() != (now->*get)(); };
    // "earlier, new" behind the drive; for the timers the drive comes last.
    const auto change = [&](Event event, const std::string& before, const std::string& after) {
        report(event, {getEventID(old), before, after});
    };
    const auto timer = [&](Event event, std::uint32_t before, std::uint32_t after) {
        if (before != after) report(event, {getTimeString(before), getTimeString(after), getEventID(now)});
    };
    const auto chosen = [&](int value, std::initializer_list<Event> events) { // the first belongs to the value 1
        if (value >= 1 && value <= static_cast<int>(events.size())) report(events.begin()[value - 1], {getEventID(old)});
    };

    if (differs(&LogicalDrive::getRaidLevel)) change("agentEventInfLDRaidlevelChange", getRaidLevel(old), getRaidLevel(now));
    if (differs(&LogicalDrive::getDataSpace64)) change("agentEventInfLDSizeChange", getSize(old), getSize(now));

    static constexpr Event kPartition[] = {"agentEventInfLDPartitionRemoved", "agentEventInfLDHasPartition",
                                           "agentEventInfLDHasUnknownPartition"};
    const int partition = now->getHasPartition();
    if (differs(&LogicalDrive::getHasPartition) && now->getState() != logicalFailed && partition >= partitionNo &&
        partition <= partitionUnknown)
        report(kPartition[partition], {getEventID(now)});
    const auto isMounted = [](const std::string_view mountPoint) {
        return mountPoint != "none" && mountPoint != "unknown" && mountPoint != "empty"; // the last: no device name
    };
    const std::string_view mountPoint = now->getUnixMountPoint(), oldMountPoint = old->getUnixMountPoint();
    if (mountPoint != oldMountPoint && isMounted(mountPoint))
        report("agentEventInfLDUnixMountPointCreated", {getEventID(now)});
    else if (isMounted(oldMountPoint) && !isMounted(mountPoint))
        report("agentEventInfLDUnixMountPointRemoved", {getEventID(now)});

    if (differs(&LogicalDrive::getPMEnabled))
        report(now->getPMEnabled() ? Event("agentEventInfLDPowerSettingEnabled") : Event("agentEventInfLDPowerSettingDisabled"),
               {getEventID(now)});
    if (now->getPMEnabled()) {
        timer("agentEventInfPMStandbyTimerChanged", old->getPMStandbyTimer(), now->getPMStandbyTimer());
        timer("agentEventInfPMOffTimerChanged", old->getPMOffTimer(), now->getPMOffTimer());
        timer("agentEventInfPMVerifyTimerChanged", old->getPMVerifyTimer(), now->getPMVerifyTimer());
        if (differs(&LogicalDrive::getPMState))
            report("agentEventInfLDPMStateChanged", {getPMStateDisplayString(now, now->getPMState()), getEventID(now)});
    }

    const bool writeCache = adapter->getFeature(featTesselWriteCacheSupport);
    if (differs(&LogicalDrive::getTesselPreferredSetting)) {
        if (writeCache || adapter->getFeature(featTessel3Supported))
            chosen(now->getTesselPreferredSetting(), {"agentEventInfDisTesselReadCache", "agentEventInfEnTesselReadCache"});
        else
            chosen(now->getTesselPreferredSetting(), {"agentEventInfDisITPReadCache", "agentEventInfEnITPReadCache"});
    }
    if (writeCache && differs(&LogicalDrive::getTesselWriteCachePreferredSetting))
        chosen(now->getTesselWriteCachePreferredSetting(), {"agentEventInfDisTesselWriteCache", "agentEventInfEnTesselWriteCache"});
    if (writeCache && differs(&LogicalDrive::getTesselWriteCachePolicySetting) && old->getTesselWriteCachePolicySetting())
        chosen(now->getTesselWriteCachePolicySetting(),
               {"agentEventInfTesselWriteCachePolicyWB", "agentEventInfTesselWriteCachePolicyInstWB",
                "agentEventInfTesselWriteCachePolicyWT", "agentEventnfTesselWriteCachePolicyWBWithWT"});

    if (differs(&LogicalDrive::getWriteCacheMode))
        change("agentEventInfLDWriteCacheModeChanged", cacheMode(old->getWriteCacheMode()), cacheMode(now->getWriteCacheMode()));
    if (differs(&LogicalDrive::getWriteCacheSetting))
        change("agentEventInfLDWriteCacheSettingChanged", cacheMode(old->getWriteCacheSetting()), cacheMode(now->getWriteCacheSetting()));
    if (differs(&LogicalDrive::getReadCacheMode)) {
        const auto text = [](const LogicalDrive* drive) { return drive->getReadCacheMode() == cacheOn ? "Enabled" : "Disabled"; };
        change("agentEventInfLDReadCacheModeChanged", text(old), text(now));
    }
    if (const std::string before = old->getName(), after = now->getName(); before != after)
        change("agentEventInfLDNameChanged", before, after);
    if (differs(&LogicalDrive::getState) && now->getState() == logicalDoesNotExist)
        report("agentEventInfDeleteLogDrive", {getEventID(old)});
}
