// The state of a controller, and what changed between two snapshots of it.
#include "CIM_Providers/monitor/ControllerChecks.h"

#include <algorithm>

#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/LogicalDrive.h"

namespace {

// Turns the state of a controller into events for a Reporter, either from one snapshot or from the
// difference between two. compareAdapter settles the status first and leaves early when that
// decides the matter; otherwise it runs the compare helpers in turn, which read their own groups
// of fields from both snapshots and raise events about the new one. checkAdapter needs no old
// snapshot and reports what is wrong at the moment. The helpers keep no state between calls, so
// the outcome depends on the snapshots passed in and on the features that gate many of the tests.
std::string number(std::uint32_t value) { return std::to_string(value); }

// A setting that is on or off.
struct Flag {
    // A pointer to member, so that one row can be applied to both snapshots: the same field is
    // read from the old and the new one.
    bool AdapterData::*field;
    Event on, off;
};

// A setting whose event names the new value.
struct Choice {
    int value;
    Event event;
};

// Searches the rows by their value, with N taken from the array itself, so a table can grow
// without a count to keep in step. A value that has no row gives a default Event, which tests as
// false; callers that want a fallback check for that.
template <std::size_t N>
Event chosen(const Choice (&choices)[N], int value) {
    const auto found = std::ranges::find(choices, value, &Choice::value);
    return found == std::end(choices) ? Event() : found->event;
}

// The status is the index into the table: 0 gives "NOT PRESENT", 9 gives "NOT SUPPORTED", while -1
// or 10 falls outside and gives "UNKNOWN". The order of the texts is therefore fixed by the status
// values.
const char* getSuperCapStatusString(int status) {
    static constexpr const char* kTexts[] = {"NOT PRESENT", "NOT READY", "READY", "FAILED", "FATAL",
                                             "PREPAIRING",  "NORMAL",    "LOW",   "FATAL",  "NOT SUPPORTED"};
    return status >= 0 && status < static_cast<int>(std::size(kTexts)) ? kTexts[status] : "UNKNOWN";
}

const char* getWriteCachePolicyString(int policy) {
    static constexpr const char* kTexts[] = {"Disable", "Enable", "Drive Specific"};
    return policy >= 0 && policy < static_cast<int>(std::size(kTexts)) ? kTexts[policy] : "Unknown";
}

// A battery whose state is untold counts as installed, so its temperature warning is still looked
// at. The range test relies on the battery states from batteryOptimal to batteryMaintenance being
// consecutive.
bool isBatteryCacheInstalled(const Adapter* adapter) {
    const int status = adapter->getBatStatus();
    return status == batteryStateUntold || (status >= batteryOptimal && status <= batteryMaintenance);
}

// Charging counts as normal too, so optimal to charging is no change, while failed to charging is
// one. An untold old state gives false, because nothing shows that the battery was ever out of
// order.
bool batteryStatusChangedToNormal(int newStatus, int oldStatus) {
    const auto normal = [](int status) { return status == batteryOptimal || status == batteryCharging; };
    return normal(newStatus) && !normal(oldStatus) && oldStatus != batteryStateUntold;
}

// The feature is tested first, since without a sensor the two temperatures mean nothing. A reading
// equal to the upper threshold already counts as too hot.
bool isAdapterOverTemparature(const Adapter* adapter) {
    return adapter->getFeature(featHeatSensor) && adapter->heatSensorTemperature >= adapter->heatSensorThresholdHi;
}

// The count is compared as a signed number: 0xFFFFFFFF becomes -1 and does not count as bad
// blocks. One drive above 0 is enough, and a controller without logical drives gives false.
bool checkBadStripes(Adapter* adapter) {
    return std::ranges::any_of(each<LogicalDrive>(adapter),
                               [](const LogicalDrive* drive) { return static_cast<std::int32_t>(drive->getBadBlockCount()) > 0; });
}

// A setting that one of the snapshots could not tell would otherwise look like a change, so both
// must know it before it is compared.
bool areKnown(UntoldSetting setting, const Adapter* now, const Adapter* old) { return now->knows(setting) && old->knows(setting); }

void compareModes(Reporter& events, Adapter* now, Adapter* old) {
    const auto report = [&](Event event) { events.raiseOnController(event, now); };

    static constexpr Choice kPerformanceModes[] = {{performanceDefault, "agentEventInfPerformanceModeDynamic"},
                                                   {performanceDatabase, "agentEventInfPerformanceModeOltp"},
                                                   {performanceDataCenter, "agentEventInfPerformanceModeDataCenter"},
                                                   {performanceUserDefined, "agentEventInfPerformanceModeUserDef"}};
    if (now->performanceMode != old->performanceMode) report(chosen(kPerformanceModes, now->performanceMode));

    static constexpr Choice kFunctionalModes[] = {{modeRaidExposeRaw, "agentEventInfFunctionalModeRAID"},
                                                  {modeAutoVolume, "agentEventInfFunctionalModeAutoVolume"},
                                                  {modeHBA, "agentEventInfFunctionalModeHBA"},
                                                  {modeRaidHideRaw, "agentEventInfFunctionalModeLegacyRAID"},
                                                  {modeSimpleVolume, "agentEventInfFunctionalModeSimpleVolume"}};
    // A switch to modeSimpleVolume is reported just when the controller has the feature for it; a
    // switch to another mode needs no such check.
    if (now->functionalMode != old->functionalMode && (now->functionalMode != modeSimpleVolume || now->getFeature(featSimpleVolumeMode)))
        report(chosen(kFunctionalModes, now->functionalMode));

    static constexpr Choice kAlarmStates[] = {{alarmOn, "agentEventInfAlarmStateEnabled"},
                                              {alarmOff, "agentEventInfAlarmStateDisabled"},
                                              {alarmSilence, "agentEventInfAlarmStateQuiet"},
                                              {alarmTest, "agentEventInfAlarmStateSound"},
                                              {alarmSoundStopped, "agentEventInfAlarmStateSoundStop"}};
    if (now->alarmState != old->alarmState) {
        const Event event = chosen(kAlarmStates, now->alarmState);
        // Unlike the two modes above, an alarm state without a row still gets a proper event: the
        // key of the enabled state, stripped of its text so that it does not claim the alarm is
        // on.
        report(event ? event : Event("agentEventInfAlarmStateEnabled").withoutText());
    }
}

void compareSettings(Reporter& events, Adapter* now, Adapter* old) {
    const auto report = [&](Event event) { events.raiseOnController(event, now); };
    const auto changed = [&](auto field) { return (*now).*field != (*old).*field; };
    // The new value picks the event, so false to true gives `on` and true to false gives `off`;
    // equal values raise nothing.
    const auto compareFlag = [&](const Flag& flag) {
        if (changed(flag.field)) report(now->*flag.field ? flag.on : flag.off);
    };
    // The arguments go in the order old value, new value, controller. A limit that goes from 2 to
    // 4 passes "2", "4" and the controller's ID, and the event texts depend on that order.
    const auto compareNumber = [&](std::uint32_t AdapterData::*field, Event event) {
        if (changed(field)) events.raise(event, onController(now), {number(old->*field), number(now->*field), events.getEventID(now)});
    };

    static constexpr Flag kFlags[] = {
        {&AdapterData::sataNCQEnabled, "agentEventInfNCQEnabled", "agentEventInfNCQDisabled"},
        {&AdapterData::ddrCachePreservationEnabled, "agentEventInfDDRPreservedCacheEnabled", "agentEventinfDDRPreservdeCacheDisabled"},
        {&AdapterData::StatisticDataCollectionEnabled, "agentEventInfStatisticsDataCollectionEnabled",
         "agentEventInfStatisticsDataCollectionDisabled"},
        {&AdapterData::pmStayAwakeMainEnabled, "agentEventInfPMStayAwakeMainEnabled", "agentEventInfPMStayAwakeMainDisabled"},
    };
    for (const Flag& flag : kFlags) compareFlag(flag);
    // The times count while the setting is on in both snapshots. When it has just been switched,
    // the flag row above has already reported it. However many of the three values differ, one
    // event covers them.
    if (now->pmStayAwakeMainEnabled && old->pmStayAwakeMainEnabled &&
        (changed(&AdapterData::pmStayAwakeStart) || changed(&AdapterData::pmStayAwakeStop) || changed(&AdapterData::pmStayAwakeDays)))
        report("agentEventInfPMStayAwakeValuesChange");
    compareNumber(&AdapterData::pmSpinupLimitInternal, "agentEventInfPMSpinupLimitInternalValueChanged");
    compareNumber(&AdapterData::pmSpinupLimitExternal, "agentEventInfPMSpinupLimitExternalValueChanged");
    if (areKnown(untoldScrub, now, old))
        compareFlag({&AdapterData::dataScrubbingActive, "agentEventInfDataScrubEnabled", "agentEventInfDataScrubDisabled"});
    // The rate matters while scrubbing is active in the new snapshot. It has its own untold
    // marker, since the switch can be known when the rate is not.
    if (now->dataScrubbingActive && areKnown(untoldScrubRate, now, old))
        compareNumber(&AdapterData::dataScrubRate, "agentEventInfDataScrubRateChanged");
    if (areKnown(untoldFailover, now, old))
        compareFlag({&AdapterData::autoFailoverEnabled, "agentEventInfFailoverSettingEnabled", "agentEventInfFailoverSettingDisabled"});

    static constexpr Choice kPriorities[] = {{priorityLow, "agentEventInfGlobalPriorityLow"},
                                             {priorityMedium, "agentEventInfGlobalPriorityMedium"},
                                             {priorityHigh, "agentEventInfGlobalPriorityHigh"}};
    // Here the old snapshot has to have the feature, so a priority that becomes available between
    // the two snapshots is not taken for a change.
    if (old->getFeature(featDefaultLDTaskPriority) == 1 && changed(&AdapterData::defaultLDTaskPriority)) {
        const Event event = chosen(kPriorities, now->defaultLDTaskPriority);
        report(event ? event : Event("agentEventInfGlobalPriorityLow").withoutText());
    }
    if (now->getFeature(featTesselSupport) && now->getFeature(featTesselWriteCacheSupport))
        compareNumber(&AdapterData::dirtyPageThresholdValue, "agentEventInfTesselDirtyPageThreshold");
}

void compareBattery(Reporter& events, Adapter* now, Adapter* old) {
    const auto report = [&](Event event) { events.raiseOnController(event, now); };

    // Reports the move to one of three statuses; a move to another status raises nothing. The
    // branch below covers the case where the presence flag itself has gone, and uses the same
    // event as blbuNotInstalled.
    if (now->blbuPresent && now->blbuStatus != old->blbuStatus) {
        if (now->blbuStatus == blbuFailed) report("agentEventErrBBCBLBU");
        if (now->blbuStatus == blbuOptimal) report("agentEventInfBBCBLBU");
        if (now->blbuStatus == blbuNotInstalled) report("agentEventUinstBBCBLBU");
    } else if (!now->blbuPresent && old->blbuPresent) {
        report("agentEventUinstBBCBLBU");
    }

    // The battery is looked at when the new snapshot has no BLBU; with one present, the block
    // above does the reporting. A status outside the installed range ends the comparison here
    // without an event.
    if (isBatteryCacheInstalled(now) && !now->blbuPresent) {
        if (now->batStatus != old->batStatus) {
            if (now->batStatus == batteryFailed)
                report("agentEventErrBBCNewBattery");
            else if (now->batStatus == batteryDischarging)
                report("agentEventWrnBatteryLow");
            else if (batteryStatusChangedToNormal(now->batStatus, old->batStatus))
                report("agentEventInfBatteryNormal");
        }
        // Both tests look for an edge, so a warning that holds in both snapshots is not raised
        // again. They stand outside the status test because the temperature can change while the
        // status stays the same.
        if (now->batTempWarning && !old->batTempWarning) report("agentEventWrnBatteryOvertemp");
        if (!now->batTempWarning && old->batTempWarning) report("agentEventInfBatteryTempNormal");
    }
}

void compareFlashBackup(Reporter& events, Adapter* now, Adapter* old) {
    if (!now->getFeature(featSuperCapManager)) return;
    // Passes both statuses as texts, old before new: 2 to 3 gives "READY" and "FAILED".
    const auto compareStatus = [&](std::int32_t AdapterData::*field, Event event) {
        if (now->*field == old->*field) return;
        events.raise(event, onController(now),
                     {getSuperCapStatusString(old->*field), getSuperCapStatusString(now->*field), events.getEventID(now)});
    };
    // A buStatus of 0 means no module. Loss and arrival are settled first, so the status change
    // below compares two modules that are both present. Each of these steps returns, which leaves
    // one event for the module per comparison.
    if (!now->buStatus && old->buStatus) return events.raiseOnController("agentEventErrKVR700lost", now);
    if (now->buStatus && !old->buStatus) return events.raiseOnController("agentEventInfKVR700added", now);
    if (now->buStatus != old->buStatus) return compareStatus(&AdapterData::buStatus, "agentEventInfKVR700StatusChange");
    // By now buStatus is equal in both snapshots, so this is a module that stays fatal; its
    // storage and fuel statuses are not reported any more.
    if (now->buStatus == superCapFatal) return;
    compareStatus(&AdapterData::buStorageStatus, "agentEventInfKVR700StorStsChange");
    compareStatus(&AdapterData::buFuelStatus, "agentEventInfKVR700FuelStsChange");
}

// The upper bounds belong to the lower step: 50 is low, 51 and 100 are medium, 101 is high. A rate
// of 0 gives an empty text. The Reporter is passed in for its catalogue, which holds the words.
std::string getTesselFlushAndFetchRateInString(Reporter& events, const Adapter* adapter) {
    const std::uint32_t rate = adapter->getTesselFlushAndFetchRate();
    if (!rate) return {};
    return events.catalogue.get(rate <= 50 ? "flushAndFetchRateLow" : rate <= 100 ? "flushAndFetchRateMedium" : "flushAndFetchRateHigh");
}

void compareTesselCache(Reporter& events, Adapter* now, Adapter* old) {
    const bool tessel3 = now->getFeature(featTessel3Supported);

    if ((now->getFeature(featTesselFlushAndFetchRate) || tessel3) && now->tesselFlushAndFetchRate != old->tesselFlushAndFetchRate) {
        const std::string before = getTesselFlushAndFetchRateInString(events, old), after = getTesselFlushAndFetchRateInString(events, now);
        // An old rate of 0 means that there was none, so the event for a first setting is used; it
        // takes the new text and the controller but no earlier value.
        if (old->tesselFlushAndFetchRate)
            events.raise("agentEventFlushAndFetchRateUpdated", onController(now), {before, after, events.getEventID(now)});
        else
            events.raise("agentEventFlushAndFetchRateSet", onController(now), {after, events.getEventID(now)});
    }
    if (tessel3 && now->tesselDirty != old->tesselDirty)
        events.raiseOnController(
            now->tesselDirty ? Event("agentEventInfTesselDirtyStatusIsDirty") : Event("agentEventInfTesselDirtyStatusIsClean"), now);
}

void compareReadings(Reporter& events, Adapter* now, Adapter* old) {
    // A marker that goes from 0 to 5, or from 5 to 6, reports a start; 5 to 0 does not.
    if (now->rescanMarker != old->rescanMarker && now->rescanMarker) // it goes back to 0 when the rescan has ended
        events.raise("agentEventInfRescanStarted", sourceOnly(now), {events.getEventID(now)});
    // Both snapshots need the sensor, or one of the two temperatures would be no reading. Each
    // difference is reported, whatever its size; the threshold plays no part here and is tested in
    // checkAdapter.
    const bool haveSensor = now->getFeature(featHeatSensor) && old->getFeature(featHeatSensor);
    if (haveSensor && now->heatSensorTemperature != old->heatSensorTemperature)
        events.raise("agentEventInfTemperature", sourceOnly(now),
                     {number(old->heatSensorTemperature), number(now->heatSensorTemperature), events.getEventID(now)});
}

void compareDevicePolicies(Reporter& events, Adapter* now, Adapter* old) {
    // A policy that was unknown before is being learned rather than changed, so it raises nothing.
    // The controller comes first in these arguments, ahead of the old and new policy, unlike in
    // the other comparisons.
    if (now->getFeature(featGlobalPhysicalDevicesWriteCachePolicy) &&
        now->globalPhysicalDevicesWriteCachePolicy != old->globalPhysicalDevicesWriteCachePolicy &&
        old->globalPhysicalDevicesWriteCachePolicy != globalWriteCacheUnknown)
        events.raise("agentEventInfControllerPhysicalDevicesWriteCachePolicyChanged", onController(now),
                     {events.getEventID(now), getWriteCachePolicyString(old->globalPhysicalDevicesWriteCachePolicy),
                      getWriteCachePolicyString(now->globalPhysicalDevicesWriteCachePolicy)});
    if (now->getFeature(featGlobalMaxSASPhyLinkRate) && now->globalMaxSASPhyLinkRate != old->globalMaxSASPhyLinkRate)
        events.raise("agentEventInfGlobalMaxSASPhyLinkRate", sourceOnly(now),
                     {number(old->globalMaxSASPhyLinkRate), number(now->globalMaxSASPhyLinkRate), events.getEventID(now)});
}

} // namespace

bool haveAllDrives(const Adapter* newAdapter, const Adapter* oldAdapter) {
    return showsAllDrives(*newAdapter) && showsAllDrives(*oldAdapter);
}

// Reports what is wrong with one controller without looking at an earlier snapshot, so calling it
// again on the same state raises the same events again. A failed controller, or one that needs a
// driver update, ends the check early and its remaining values are not read.
void checkAdapter(Reporter& events, Adapter* adapter, bool isFirstStart) {
    events.logDebugMsg(debugTrace, "\tEntering checkAdapter(&ecIN, %d)\n", adapter->getAdapterID());
    Args arguments = {events.getEventID(adapter)};
    // The arguments are captured by reference, so the three versions added further down reach the
    // report of the mismatch.
    const auto report = [&](Event event) { events.raise(event, onController(adapter), arguments); };

    if (adapter->getAdapterStatus() == controllerFailed) {
        if (isFirstStart) report(Event("agentEventInfControllerStateChange").withType(eventError));
        return report("agentEventErrController");
    }
    if (adapter->getAdapterStatus() == controllerDriverUpdateRequired) return report("agentEventErrUpdateDriver");

    // The same gate as in compareBattery: a BLBU takes the place of the battery checks and has its
    // own test below.
    if (isBatteryCacheInstalled(adapter) && !adapter->IsBLBUPresent()) {
        if (adapter->getBatStatus() == batteryFailed) report("agentEventErrBBCNewBattery");
        if (adapter->getBatStatus() == batteryDischarging) report("agentEventWrnBatteryLow");
        if (adapter->batTempWarning) report(Event("agentEventWrnBatteryOvertemp").withAction("raWrnBatteryOvertemp"));
    }
    if (adapter->IsBLBUPresent() && adapter->blbuStatus == blbuFailed) report(Event("agentEventErrBBCBLBU").withCode("DEAD_BLBU", 221));
    if (adapter->versionMatchStatus == 1) {
        arguments.insert(arguments.end(), {adapter->biosVersion.c_str(), adapter->firmwareVersion.c_str(), adapter->driverVersion.c_str()});
        report("agentEventWrnMismatchedVersions");
    }
    if (isAdapterOverTemparature(adapter)) report("agentEventWrnControllerOvertemp");
    if (checkBadStripes(adapter)) report(Event("agentEventWrnBadStripes").withAction("raWrnBadStripes"));
}

// The order matters: the status comes first because two of its outcomes make the remaining
// comparison pointless, and the settings follow once both snapshots are known to be complete
// enough. The old snapshot may be null, the new one may not.
bool compareAdapter(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter, bool remind) {
    events.logDebugMsg(debugTrace, "\tEntering compareAdapter(&ecIN, %s, %s)\n", newAdapter->getSerialNumString(),
                       oldAdapter ? oldAdapter->getSerialNumString() : "NULL");
    if (!oldAdapter) return false;

    const auto report = [&](Event event) { events.raiseOnController(event, newAdapter); };
    const int status = newAdapter->getAdapterStatus(), oldStatus = oldAdapter->getAdapterStatus();
    if (status != oldStatus) {
        // A change is an error when it leaves the optimal state or ends in a failure. Failed to
        // optimal is information and loses its action, as there is nothing left to do.
        const bool isOptimal = status == controllerOptimal, fell = oldStatus == controllerOptimal || status == controllerFailed;
        const Event change = Event("agentEventInfControllerStateChange").withType(fell ? eventError : eventInformation);
        report(isOptimal ? change.withAction("") : change);
        if (oldStatus == controllerOptimal && status == controllerFailed) {
            report(Event("agentEventErrController").withAction("raErrController"));
            // True keeps the controller from being checked like a new one, which would report the
            // same failure a second time. The settings of a controller that has just failed are
            // not compared.
            return true;
        }
        if (status == controllerOptimal) {
            report("agentEventInfControllerReplace");
            // No comparison follows, since the caller is to check the controller afresh.
            return false;
        }
    }

    if (!hasAllButEnclosures(*newAdapter) || !hasAllButEnclosures(*oldAdapter)) return true; // what changed may be what was not read
    compareModes(events, newAdapter, oldAdapter);
    compareSettings(events, newAdapter, oldAdapter);
    compareBattery(events, newAdapter, oldAdapter);
    compareFlashBackup(events, newAdapter, oldAdapter);
    // Bad stripes are tested as a state of the new snapshot and not as a difference, so without
    // `remind` this function does not mention them, even when the old snapshot had none.
    if (remind && checkBadStripes(newAdapter)) report("agentEventWrnBadStripes");
    compareTesselCache(events, newAdapter, oldAdapter);
    compareReadings(events, newAdapter, oldAdapter);
    compareDevicePolicies(events, newAdapter, oldAdapter);
    if (areKnown(untoldCopyBack, newAdapter, oldAdapter) && newAdapter->IsCopyBackEnabled() != oldAdapter->IsCopyBackEnabled())
        report(newAdapter->IsCopyBackEnabled() ? Event("agentEventInfEnCopyBackMode") : Event("agentEventInfDisCopyBackMode"));
    return true;
}

// Compares the counts alone: one drive deleted and another created gives false. A missing snapshot
// gives false as well.
bool compareRelativeChanges(Adapter* a, Adapter* b) { return a && b && each<LogicalDrive>(a).size() != each<LogicalDrive>(b).size(); }
