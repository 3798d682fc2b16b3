// Rows and cases for the events of the controllers.
#include "CIM_Providers/monitor/ControllerEvents.h"

#include <algorithm>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"

namespace {

// Turns the raw event records of a controller into events that name a subject and carry arguments.
// Three functions walk the same kind of list, each picking the event codes it knows and passing
// over the rest, while configNeedsRefresh tells whether a list holds a record that may have
// changed the configuration. Backup module records are split between two of them:
// PassThroughEvents just tells that there was one, and PassThroughEventsNeedRefresh raises the
// event. Drives are looked up in the controller's model by the address in the record, and the
// lookups give null when the model has no match.
HardDrive* driveOf(Adapter* controller, const RirEventNRM& event) {
    return dynamic_cast<HardDrive*>(
        controller->getObject(controller->getAdapterID(), kUnset, kUnset, event.address.getChannelID(), event.address.getDeviceID()));
}

std::string number(std::int32_t value) { return std::to_string(value); }

// Sub codes, by the kind of event.
enum EnclosureEvent { enclosureTemperature = 6 };
enum SmartEvent { smartTemperature = 3, smartSettings = 5 };
// Numbering continues from scsiGroup, so containerGroup is 3 and clusterGroup is 4. A name put in
// between would shift the values that configNeedsRefresh tests.
enum ExpandedGroup { scsiGroup = 2, containerGroup, clusterGroup };
enum GeneralUpdate { heatSensor = 3 };
enum FirmwareUpdate { updateStarted = 1, wasDowngraded = 6, hardwareNotSupported = 11 };
enum BackupModule { selfTestFailed = 9 };

const char* getConnectorMode(int mode) { return mode == 15 ? "RAID" : mode == 0 ? "HBA" : "Unknown"; }

void translateBadBlock(Reporter& events, Adapter* controller, const RirEventNRM& event) {
    constexpr int found = 5, repaired = 6;
    // Other expanded events arrive here too and are dropped; the sub type alone decides, not the
    // group in taskFunctionCode.
    if (event.subTypeCode != found && event.subTypeCode != repaired) return;
    const Event known = event.subTypeCode == found ? Event("agentEventWrnBadBlock") : Event("agentEventInfBadBlockRepaired");
    // A drive that the model does not have must not swallow the event, so it is then raised
    // against physical drives as a kind, with no drive named.
    if (HardDrive* drive = driveOf(controller, event))
        events.raise(known, onDrive(controller, drive), {events.getFullDeviceInfo(controller, drive)});
    else
        events.raise(known, onKindOf(objectPhysicalDrive, controller), {""});
}

void translateCacheVerification(Reporter& events, Adapter* controller, const RirEventNRM& event) {
    // These are the values of taskFunctionCode, 0 to 2, so their order must stay as it is.
    enum { passCompleted, miscompare, stateChange };
    // The arguments are taken by value because the controller's ID is put in front of them; the
    // callers below pass just what follows it.
    const auto report = [&](Event known, Args arguments) {
        arguments.insert(arguments.begin(), events.getEventID(controller));
        events.raise(known, onKindOf(objectLogicalDrive, controller), arguments);
    };
    const std::string container = number(event.container);
    switch (event.taskFunctionCode) {
        case passCompleted:
            return report("tesselCoherencyCheckTaskComplete", {number(event.iteration), container});
        case miscompare:
            // The start goes out in base 16 and the sector count in base 10. The cast makes the
            // start unsigned, so a set top bit does not turn it into a negative number.
            return report("tesselCoherencyCheckMiscompare",
                          {container, NLSParser::itoa(static_cast<std::uint32_t>(event.startLBAlo), 16), number(event.sectorCount)});
        case stateChange:
            // Statuses other than 0, 2 and 6 raise nothing.
            if (event.status == 0) report("tesselCoherencyCheckStateStart", {container});
            if (event.status == 2) report("tesselCoherencyCheckStateStopped", {container});
            if (event.status == 6) report("tesselCoherencyCheckStateCompleted", {container});
    }
}

} // namespace

// Finds the logical drive that a container number belongs to, even when the number is that of a
// part of it. If container 5 is a member of logical drive 2 and no drive has the ID 5, drive 2 is
// returned. Callers must be ready for null.
LogicalDrive* getPrimaryContainer(Adapter* adapter, std::uint32_t container) {
    const std::vector<LogicalDrive*> drives = each<LogicalDrive>(adapter);
    const auto find = [&](auto matches) {
        const auto found = std::ranges::find_if(drives, matches);
        return found == drives.end() ? nullptr : *found;
    };
    // All drives are tried by their own ID before members are looked at, so a drive that merely
    // contains the number cannot win over the one that bears it.
    if (LogicalDrive* drive = find([&](LogicalDrive* candidate) { return candidate->getLogicalDriveID() == container; })) return drive;
    return find([&](LogicalDrive* candidate) {
        std::vector<QorLogicalDriveInfo*> members;
        candidate->getSecondLevelVectorInfo(members);
        // A member may have no container, hence the null test before its number is read.
        const auto isMember = [&](const QorLogicalDriveInfo* member) {
            return member->getContainer() && member->getContainer()->number == container;
        };
        // The partner's ID is considered just for a drive that is one half of a snapshot pair; on
        // other drives a match would mean nothing.
        const bool hasPartner = candidate->getSnapshotType() == snapshotParent || candidate->getSnapshotType() == snapshotChild;
        return std::ranges::any_of(members, isMember) || (hasPartner && candidate->getSnapshotPartnerID() == container);
    });
}

// Stops at the first record that calls for a refresh; an empty list gives false. The code alone
// decides for the long run of cases, while the last few also look at the sub code or the task
// state, to leave out records that change no configuration.
bool configNeedsRefresh(const RirEvents& records) {
    return std::ranges::any_of(records, [](const RirEventNRM& event) {
        const std::int32_t subCode = event.taskFunctionCode;
        switch (event.eventCode) {
            case RIR_EM_CONFIG_CHANGE:
            case RIR_EM_DISK_FAILURE:
            case RIR_EM_JBOD_ADD:
            case RIR_EM_JBOD_DELETE:
            case RIR_EM_CONTAINER_CHANGE:
            case RIR_EM_DRIVE_LETTER_CHANGE:
            case RIR_EM_FILE_SYSTEM_CHANGE:
            case RIR_EM_CONTAINER_EVENT:
            case RIR_EM_FAILOVER_CHANGE:
            case RIR_CONFIG_HOT_SPARE_CHANGE:
            case RIR_EM_BATTERY_CHANGE:
            case RIR_EM_CONTAINER_ADD:
            case RIR_EM_CONTAINER_DELETE:
            case RIR_EM_BATT_RECOND_REQD:
            case RIR_RAW_DRIVE_REMOVE:
            case RIR_EM_PHY_DEV_EVENT: // a drive was pulled or inserted
            case RIR_EM_VANTIX_DISK_ADD:
            case RIR_EM_VANTIX_DISK_REMOVE:
            case RIR_EM_HBA_CONN_MODE_CHANGE:
            case RIR_EM_MIXED_MODE_DEVICE_DROP_EVENT:
            case RIR_EM_PRIORITY_CHANGE:
            case RIR_EM_DISK_SET:
            case RIR_EM_DISK_CACHE_WC_CHANGE:
            case RIR_EM_CLUSTER:
            case RIR_EM_CONTAINER_SCSI_EVENT:
            case RIR_EM_ENHANCED_BATTERY_CHANGE:
            case RIR_CONTAINER_PM_CONFIG_CHANGE:
            case RIR_EM_GENERAL_UPDATE_EVENT:
            case RIR_EM_SSD_CONTAINER_WBC_OFFLINE:
            case RIR_CONTROLLER_DDR_STATE_CHANGE:
            case RIR_CONTAINER_CACHE_CHANGE:
                return true;
            case RIR_EM_ENCLOSURE_MANAGEMENT:
                // A temperature record says nothing about which parts the enclosure has.
                return subCode != enclosureTemperature;
            case RIR_EM_JOB_PROGRESS:
                // A running task can send many progress records, and a refresh for each would be
                // wasted. A record whose state is neither running nor none marks a turn in the
                // task, and that counts.
                return event.taskState != RIR_TASK_INFO::running && event.taskState != RIR_TASK_INFO::none;
            case RIR_EM_SMART:
                return subCode != smartSettings;
            case RIR_EM_EXPANDED_EVENT:
                // The container and cluster groups count whatever their sub type is; the SCSI
                // group needs sub type 0x10 as well.
                return subCode == containerGroup || subCode == clusterGroup || (subCode == scsiGroup && event.subTypeCode == 0x10);
            default:
                // Backup module records end up here too; PassThroughEvents reports those through
                // its return value.
                return false;
        }
    });
}

// Raises the events that need little or nothing from the model, and returns whether a backup
// module record was among them. An empty list raises nothing and gives false.
bool PassThroughEvents(Reporter& events, Adapter* controller, const RirEvents& records) {
    events.logDebugMsg(debugTrace, "\tEntering PassThroughEvents(&ecIN, %d), with %zu events\n", controller->getAdapterID(),
                       records.size());
    bool backupModule = false;
    for (const RirEventNRM& event : records) {
        const auto report = [&](Event known) {
            events.raise(known, onKindOf(objectPhysicalDrive, controller), {events.getEventID(controller)});
        };
        switch (event.eventCode) {
            case RIR_EM_SSD_CONTAINER_WBC_OFFLINE: // a logical drive went offline with its write cache
                // The address may hold the number of a member container, which getPrimaryContainer
                // resolves to its logical drive. Without a match no event is raised, as there
                // would be no drive to name.
                if (LogicalDrive* drive = getPrimaryContainer(controller, event.address.getLogicalDriveID()))
                    events.raise("agentEventErrLogicalOfflineTesselFailed", onLogicalDrive(controller, drive),
                                 {events.getEventID(controller), events.getEventID(drive)});
                break;
            case RIR_EM_SSD_REPLACED_IN_RRC_POOL:
                report("agentEvnetInfSSDReplaced");
                break;
            case RIR_EM_SSD_BIG_FOR_RRC_REPLACEMENT:
                report("agentEventInfBigSSDReplaced");
                break;
            case RIR_EM_SSD_WEAROUT_THRESHOLD_REACHED:
                report("agentEventInfSSDWearoutThresholdReached");
                break;
            case RIR_EM_KVR700_BU_MGR_EVENT:
                // Just noted here; the loop goes on, so the records after it are still handled.
                backupModule = true;
                break;
        }
    }
    return backupModule;
}

// Raises the events for backup modules, hot spares, drive temperatures and connector modes. Hot
// spare and temperature events are dropped when the drive is not in the model, so the model has to
// show the drive by the time this runs.
void PassThroughEventsNeedRefresh(Reporter& events, Adapter* controller, const RirEvents& records) {
    // By sub code, from 1.
    static constexpr Event kBackupModule[] = {"agentEventWarnfsaBuTemperatureAlert", "kvr700TemperatureWarnEvent",
                                              "agentEventInffsaBuHealthLowAlert",    "agentEventCritfsaBuHealthBadAlert",
                                              "agentEventInffsaBuFatalErrorAlert",   "agentEventInffsaBuReady",
                                              "agentEventInffsaBuNotReady",          "agentEventInffsaBuTemperatureNormal",
                                              "agentEventInffsaBuSelfTestFailed",    "agentEventErrfsaBuCacheDataLoss"};
    // The global pair comes first and the dedicated pair second; the test for `dedicated` below
    // relies on this order.
    static constexpr Event kHotSpare[] = {"agentEventInfGlobalHotSpareAdded", "agentEventInfGlobalHotSpareDeleted",
                                          "agentEventInfDedicatedHotSpareAdded", "agentEventInfDedicatedHotSpareDeleted"};
    // Sub codes start at 1 and the list at 0: sub code 1 takes the first entry and 10 the last of
    // kBackupModule. With 0 or 11 the result is an empty Event, which the callers test for, so
    // unknown sub codes raise nothing.
    const auto ofSubCode = [](const auto& list, int subCode) {
        return subCode >= 1 && subCode <= static_cast<int>(std::size(list)) ? list[subCode - 1] : Event();
    };

    events.logDebugMsg(debugTrace, "\tEntering PassThroughEventsNeedRefresh(&ecIN, %d), with %zu events\n", controller->getAdapterID(),
                       records.size());
    for (const RirEventNRM& event : records) {
        const int subCode = event.taskFunctionCode;
        switch (event.eventCode) {
            case RIR_EM_KVR700_BU_MGR_EVENT:
                if (const Event known = ofSubCode(kBackupModule, subCode)) {
                    NRMEvent about = onController(controller);
                    if (subCode == selfTestFailed) about.source = about.component = ""; // a failed self test names neither
                    events.raise(known, about, {events.getEventID(controller)});
                }
                break;
            case RIR_CONFIG_HOT_SPARE_CHANGE: {
                HardDrive* drive = driveOf(controller, event);
                const Event known = ofSubCode(kHotSpare, subCode);
                // Leaves the switch and not the loop, so the next record is still handled.
                if (!drive || !known) break;
                Args arguments = {events.getEventID(drive)};
                const bool dedicated = subCode >= 3;
                // Sub codes 3 and 4 concern a spare for one logical drive. If that drive is found,
                // its ID and name go ahead of the physical drive; if not, the event is still
                // raised with the physical drive alone.
                if (const LogicalDrive* logical = dedicated ? getPrimaryContainer(controller, event.address.getLogicalDriveID()) : nullptr)
                    arguments = {std::to_string(logical->getLogicalDriveID()), logical->getName(), events.getEventID(drive)};
                events.raise(known, onDrive(controller, drive), arguments);
                break;
            }
            case RIR_EM_SMART:
                // The drive is looked up for temperature records alone; other SMART records leave
                // the pointer null and raise nothing.
                if (HardDrive* drive = subCode == smartTemperature ? driveOf(controller, event) : nullptr)
                    events.raise("agentEventInfDriveTemperature", onDrive(controller, drive), {events.getEventID(drive)});
                break;
            case RIR_EM_HBA_CONN_MODE_CHANGE:
                events.raise("agentEventInfHbaConnModeChange", onController(controller),
                             {events.getEventID(controller), number(event.hbaConnectorID), getConnectorMode(event.hbaNewConnectorMode)});
                break;
            case RIR_EM_MIXED_MODE_DEVICE_DROP_EVENT:
                events.raise("agentEventInfHbaMixedModeDeviceDropped", onKindOf(objectPhysicalDrive, controller),
                             {events.getEventID(controller)});
                break;
        }
    }
}

// Handles the records that are mostly told by a sub code or status; values without a line here
// raise nothing. The controller's ID is the one argument, except in the two translate functions,
// which build their own.
void checkTranslateEvents(Reporter& events, Adapter* controller, const RirEvents& records) {
    events.logDebugMsg(debugTrace, "\tEntering checkTranslateEvents(&ecIN, %d), with %zu events\n", controller->getAdapterID(),
                       records.size());
    for (const RirEventNRM& event : records) {
        const int subCode = event.taskFunctionCode;
        const auto report = [&](Event known, const NRMEvent& about) { events.raise(known, about, {events.getEventID(controller)}); };
        switch (event.eventCode) {
            case RIR_EM_GENERAL_UPDATE_EVENT:
                // An overheat value other than 1 is reported as a return to normal.
                if (subCode == heatSensor)
                    report(event.overheat == 1 ? Event("agentEventWrnControllerOvertemp") : Event("agentEventInfControllerTempNormal"),
                           onController(controller));
                break;
            case RIR_EM_EXPANDED_EVENT:
                translateBadBlock(events, controller, event);
                break;
            case RIR_EM_TESSEL_VERIFY:
                translateCacheVerification(events, controller, event);
                break;
            case RIR_EM_FW_UPDATE:
                if (subCode == updateStarted) report("fwPassUpdateStart", onNothing());
                if (subCode == wasDowngraded) report("fwDowngrade", onNothing());
                if (subCode == hardwareNotSupported) report("fwHwNotSupported", onNothing());
                break;
            case RIR_WC_RUNTIME_CHANGE:
                // Here 0 means enabled and 1 disabled. It is the other way round for
                // RIR_TESSEL_PROTECT_CHANGE below, so the two cases cannot share code.
                if (event.status == 0) report("wcRuntimeEnableEvent", onNothing());
                if (event.status == 1) report("wcRuntimeDisableEvent", onNothing());
                break;
            case RIR_TESSEL_PROTECT_CHANGE:
                if (event.status == 0) report("tesselProtectDisableEvent", onNothing());
                if (event.status == 1) report("tesselProtectEnableEvent", onNothing());
                break;
            case RIR_EM_RESCAN_COMPLETE_EVENT:
                report("fwRescanCompletEvent", onNothing());
                break;
            case RIR_RESET_STATISTICS_COUNTERS_EVENT:
                report("agentEventInfResetStatisticsCounters", onKindOf(objectPhysicalDrive, controller));
                break;
            case RIR_TESSEL_POOL_UNSUPPORT_EVENT:
                report("agentEventWrnTesselPoolUnsupport", onKindOf(objectPhysicalDrive, controller));
                break;
        }
    }
}
