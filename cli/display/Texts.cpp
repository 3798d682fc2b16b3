/*
 * Turns the numeric codes of controllers, drives, batteries and tasks into the words that the
 * displays print, and writes times and sets of days as text. The plain tables go through one of
 * two pick helpers, which find a text by position or by paired value and give a fallback for a
 * code they do not list, so a new code yields a text and not a null pointer. Other functions first
 * look at an object, such as the adapter's channels or a drive's running tasks, and then choose.
 * Nothing is kept between calls.
 */
#include "cli/display/Texts.h"

#include <algorithm>
#include <initializer_list>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "cli/Out.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorTypes.h"

namespace {

// The value is the index into the list, so a text put in the middle shifts the meaning of those
// after it. Negative values and values past the end give the fallback.
const char* pick(int value, std::initializer_list<const char*> texts, const char* other) {
    return value >= 0 && value < static_cast<int>(texts.size()) ? texts.begin()[value] : other;
}

// Pairs a code with its text, for codes that have gaps or are given by a named constant.
struct Named {
    int value;
    const char* text;
};

// The shape of the braces selects the overload: bare strings take the one by position, pairs take
// this one. The first pair with the value wins, and the order of the pairs has no other meaning.
const char* pick(int value, std::initializer_list<Named> texts, const char* other) {
    const auto found = std::ranges::find(texts, value, &Named::value);
    return found != texts.end() ? found->text : other;
}

// Serves the read and the write cache of logical drives. Codes 2 and 3 both read "On", and a code
// outside the table reads "Off" and not "Unknown".
const char* cacheMode(int value) { return pick(value, {"Not Supported", "Off", "On", "On"}, "Off"); }

} // namespace

const char* getAdapterStatus(int value) {
    return pick(value,
                {"Optimal", "Failed", "Passive", "Removed", "Signature Error", "Inaccessible", "Unknown", "Down", "Driver Update Required"},
                "Unknown");
}
const char* getLogicalSubState(int value) {
    return pick(value, {{subStateUninitialized, "Uninitialized"}, {subStateClearing, "Clearing"}, {subStateImpacted, "Impacted"}},
                "Unknown");
}
const char* getPhysicalState(int value) {
    return pick(value,
                {"Ready", "Online", "Failed", "Standby", "Hot Spare", "Rebuilding", "Partitioned", "Does Not Exist", "Unsupported",
                 "Copying Back", "Raw (Pass Through)", "Raw (Vantix)"},
                "Unknown");
}
const char* getTaskPriority(int value) { return pick(value, {"Low", "Medium", "High"}, "Unknown"); }
const char* getBackplaneModeString(int value) { return pick(value, {"IBPI", "SGPIO", "N/A", "Disabled"}, "Unknown"); }
const char* getPerfModeString(int value) {
    // The codes jump from 11 to 29, so they are paired with their texts: 29 gives "User Defined",
    // while 12 gives "Unknown".
    return pick(value,
                {{0, "Default/Dynamic"},
                 {1, "Media/Application Server"},
                 {2, "Media Capture/Virtual Tape Library"},
                 {3, "OLTP/Database"},
                 {4, "E-Mail/Decision Support Systems"},
                 {5, "Web Services"},
                 {6, "Content Creation/Backup/Reference Data"},
                 {7, "File and Print Server"},
                 {8, "Workstation/Business Productivity"},
                 {9, "Gaming"},
                 {10, "Benchmarking"},
                 {11, "Big Block Bypass"},
                 {29, "User Defined"},
                 {30, "Performance Parameters (Minimum Values)"},
                 {31, "Performance Parameters (Maximum Values)"}},
                "Unknown");
}
const char* getPowerMgtStateString(int value) { return pick(value, {"Unknown", "Full rpm", "Reduced rpm", "Powered off"}, "Unknown"); }
const char* getTaskState(int value) {
    return pick(value, {"None", "Complete", "In Progress", "Failed", "Paused", "Aborted", "Preempted", "Pending"}, "Unknown");
}
const char* getRaid5EEState(int value) { return pick(value, {"Expanded", "Compacted", "Compacting", "Expanding"}, "Unknown"); }
const char* getSupportStatus(int value) {
    // The fallback is "Yes", so a code outside the table reads as supported; the known reasons
    // against it are listed by name.
    return pick(value, {"Yes", "No, Known data integrity issues", "No, Unsupported sector size"}, "Yes");
}
const char* getSAFTEFanState(int value) { return pick(value, {"Optimal", "Malfunctioning", "Not Installed"}, "Unknown"); }
const char* getSAFTEPowerSupplyState(int value) {
    // The codes come in groups 16 apart, so a list by position would be mostly gaps: 1 is "Off /
    // Operational" and 17 is "Off / Malfunctioning".
    return pick(value,
                {{0, "On / Operational"},
                 {1, "Off / Operational"},
                 {16, "On / Malfunctioning"},
                 {17, "Off / Malfunctioning"},
                 {32, "Not Installed"},
                 {33, "Installed"}},
                "Unknown");
}
const char* getSES2State(int value) {
    return pick(value,
                {"Not Supported", "Optimal", "Critical", "Not critical", "Malfunctioning", "Not Installed", "Unknown", "Not available"},
                "Unknown");
}
const char* getSES2TempSensorState(int value) {
    // Three different codes, 2 to 4, share the text "Abnormal", so the output does not tell them
    // apart.
    return pick(value, {"Unknown", "Normal", "Abnormal", "Abnormal", "Abnormal", "Not Installed"}, "Unknown");
}
const char* getTransferSpeed(int value) {
    // Pairing by constant keeps the texts right even if the speed constants are renumbered.
    return pick(value,
                {{speedScsiBasic, "Basic SCSI"},
                 {speedScsi2, "SCSI 2"},
                 {speedScsiFast2, "Fast SCSI 2"},
                 {speedScsiUltra, "Ultra SCSI"},
                 {speedScsiUltra2, "Ultra2 SCSI"},
                 {speedScsiUltra160, "Ultra160"},
                 {speedScsiUltra320, "Ultra320"},
                 {speedSata1_5, "SATA 1.5 Gb/s"},
                 {speedSata3, "SATA 3.0 Gb/s"},
                 {speedSata6, "SATA 6.0 Gb/s"},
                 {speedSata12, "SATA 12.0 Gb/s"},
                 {speedSas1_5, "SAS 1.5 Gb/s"},
                 {speedSas3, "SAS 3.0 Gb/s"},
                 {speedSas6, "SAS 6.0 Gb/s"},
                 {speedSas12, "SAS 12.0 Gb/s"},
                 {speedSataOnSas1_5, "SATA on SAS 1.5 Gb/s"},
                 {speedSataOnSas3, "SATA on SAS 3.0 Gb/s"},
                 {speedSataOnSas6, "SATA on SAS 6.0 Gb/s"},
                 {speedSataOnSas12, "SATA on SAS 12.0 Gb/s"}},
                "Unknown");
}
const char* getDeviceType(int value) {
    return pick(value,
                {{deviceDisk, "Hard drive"},
                 {deviceTape, "Tape drive"},
                 {deviceProcessor, "Enclosure"},
                 {deviceCD, "CD ROM"},
                 {deviceOptical, "Optical"},
                 {deviceChanger, "Media changer"},
                 {deviceStorageArray, "Storage array controller"},
                 {deviceEnclosure, "Enclosure services device"}},
                "Unknown");
}
// Just the two known sizes have a text. A drive whose size is 0 reads "Unknown".
const char* getBlockSizeString(std::uint32_t bytes) { return bytes == smallBlock ? "512 Bytes" : bytes == largeBlock ? "4K" : "Unknown"; }
const char* getRAIDLevelString(int value) {
    // The two "Unknown" entries at 3 and 4 hold the places of unused codes and must stay, so that
    // code 5 reads "5" and code 9 reads "10".
    return pick(value,
                {"0",
                 "1",
                 "1E",
                 "Unknown",
                 "Unknown",
                 "5",
                 "5E",
                 "5EE",
                 "00",
                 "10",
                 "1E0",
                 "50",
                 "5E0",
                 "Spanned_volume",
                 "RAID_volume",
                 "Simple_volume",
                 "6 XOR",
                 "60 XOR",
                 "6 Reed-Solomon",
                 "60 Reed-Solomon"},
                "Unknown");
}
const char* getBUStatusString(int value) {
    // The fallback is "Invalid", which sets an unlisted code apart from the listed states.
    return pick(value, {"Not Present", "Not Ready", "Ready", "Failed", "Fatal", "Preparing", "Health Normal", "Health Low", "Health Dead"},
                "Invalid");
}
const char* getStringForAdapterMode(int value) {
    return pick(value, {"RAID (Expose RAW)", "Auto Volume", "HBA", "RAID (Hide RAW)", "Simple Volume", "Vantix"}, "Unknown");
}
const char* getStringForConnectorMode(int value) { return pick(value, {"RAID (Expose RAW)", "HBA"}, "Unknown"); }
const char* getStringForGlobalPhysicalDevicesWriteCachePolicy(int value) {
    return pick(value, {"Disabled", "Enabled", "Drive Specific"}, "Not Supported");
}
const char* getTesselPreferredSettingString(int value) { return pick(value, {"Not supported", "Disabled", "Enabled"}, "Not supported"); }
const char* getTesselWriteCachePreferredSettingString(int value) {
    return pick(value, {"Not supported", "Disabled", "Enabled"}, "Not supported");
}
// Uses the same positions as the preferred setting but says "Off" and "On" where that one says
// "Disabled" and "Enabled", as printCaches shows the two on adjoining lines.
const char* getTesselStatus(int value) { return pick(value, {"Not supported", "Off", "On"}, "Not supported"); }
const char* getTesselWriteCachePolicySettingString(int value) {
    return pick(value, {"Not supported", "Write Back", "Instant Write Back", "Write Through", "Write Back with Write Through"},
                "Not supported");
}
const char* getHistBufferSevLevelString(int value) {
    return pick(value, {"Emergency", "Alert", "Critical", "Error", "Warning", "Notification", "Informational", "Debug"}, "Unknown");
}
const char* getAdapterAlarmStateString(int value) { return pick(value, {"Not available", "Enabled", "Disabled"}, "Unknown"); }
const char* getErrorTunableProfileString(int value) {
    return pick(value, {"Unknown", "Aggressive", "Normal", "Relaxed", "User Defined"}, "Unknown");
}
const char* getErrorTunableParamString(int value) {
    return pick(value,
                {"MAX_ALLOWED_CRC_ERROR_COUNT", "CRC_ERROR_DURATION_SEC", "MAX_ALLOWED_NOT_READY_COUNT", "MAX_ALLOWED_SEL_TIMEOUT_COUNT",
                 "MAX_ALLOWED_ASYNC_FREEZE_COUNT", "ASYNC_FREEZE_DURATION_SEC", "NEXUS_BUSY_DURATION_SEC", "MAX_IO_TIMEOUT_SEC",
                 "PER_ITERATION_IO_TIMEOUT_SEC", "MAX_RETRY_COUNT", "ALLOW_BBR_ON_WRITE_FAILURE", "MAX_ALLOWED_MEDIUM_ERROR_COUNT",
                 "MEDIUM_ERROR_DURATION_SEC"},
                "Unknown");
}
const char* getFairnessModeString(int value) {
    // Code 0 and a code outside the table give the same text.
    return pick(value, {"Invalid", "Disabled", "Enabled (Default)", "User Defined"}, "Invalid");
}

const char* getLogicalState(int state, int subState) {
    // The substate replaces the state in three cases: Failed with Uninitialized or Clearing, and
    // Optimal with Impacted. A failed drive being cleared thus reads "Clearing", while a degraded
    // one with the impacted substate stays "Degraded".
    if ((state == logicalFailed && (subState == subStateUninitialized || subState == subStateClearing)) ||
        (state == logicalOptimal && subState == subStateImpacted))
        return getLogicalSubState(subState);
    return pick(state,
                {"Does Not Exist", "Failed", "Optimal", "Degraded", "Logical device Reconfiguring", "System", "Degraded, Reconfiguring",
                 "Degraded, System", "Suboptimal, Fault Tolerant", "Suboptimal, Reconfiguring", "Suboptimal, System",
                 "Degraded, Rebuilding", "Flushing", "Suboptimal, Rebuilding"},
                "Unknown");
}

const char* getTaskType(int value, const Addr& address) {
    // A build/verify task that belongs to no logical drive is the background check. This must come
    // before the table, where the same code reads "Build/Verify".
    if (value == taskBuildVerify && address.getLogicalDriveID() == kUnset) return "Background consistency check";
    // The two "Unknown" entries at 14 and 15 keep "Flush" at 16 and the texts after it in place.
    return pick(value,
                {"None", "Clear", "Format", "Verify with fix", "Build/Verify", "Verify", "Rebuild", "Reconfiguration", "Snapshot",
                 "Copyback", "Compacting", "Expanding", "Backup Snapshot", "Secure Erase", "Unknown", "Unknown", "Flush", "Coherency check",
                 "ATA Secure Erase"},
                "Unknown");
}

// The first channel of a known type decides for the whole adapter; later channels are not looked
// at.
const char* getAdapterChannelType(Adapter& adapter) {
    for (Channel* channel : each<Channel>(&adapter)) {
        const int speed = channel->getTransferSpeed();
        switch (channel->getChannelType()) {
            case channelSCSI:
                return "SCSI";
            case channelSATA:
                return "SATA";
            case channelSAS:
                // A SAS channel that runs at a SATA speed is reported as SATA. The range test
                // relies on the order of the speed constants.
                return speed >= speedSataOnSas1_5 && speed <= speedSataOnSas6 ? "SATA" : "SAS/SATA";
            default:
                // Leaves the switch and not the loop, so a channel of another type passes the
                // question on to the next one.
                break;
        }
    }
    return "Unknown";
}

const char* getPfa(const HardDrive& drive) { return yesNo(drive.getPfaError()); }

const char* getWriteCacheMode(const HardDrive& drive) {
    // Support is checked first, because the enable value says nothing about a drive that does not
    // report it.
    if (!drive.getWriteCacheEnableSupported()) return "Unknown";
    // Every value other than driveWriteBack counts as write-through.
    return drive.getWriteCacheEnable() == driveWriteBack ? "Enabled (write-back)" : "Disabled (write-through)";
}

const char* getWriteCacheMode(const LogicalDrive& logicalDrive) { return cacheMode(logicalDrive.getWriteCacheMode()); }
const char* getReadCacheMode(const LogicalDrive& logicalDrive) { return cacheMode(logicalDrive.getReadCacheMode()); }
const char* getWriteCacheSetting(const LogicalDrive& logicalDrive) {
    // A code outside the table reads "Disabled". Code 3 is the setting whose effect depends on the
    // battery, which is why setting and status are shown apart.
    return pick(logicalDrive.getWriteCacheSetting(), {"Not Supported", "Disabled", "Enabled", "On when protected by battery/YRN"},
                "Disabled");
}
const char* getReadCacheSetting(const LogicalDrive& logicalDrive) {
    // Codes 2 and 3 are both shown as "Enabled".
    return pick(logicalDrive.getReadCacheSetting(), {"Not Supported", "Disabled", "Enabled", "Enabled"}, "Disabled");
}

const char* getCoherencyCheckStatus(LogicalDrive* logicalDrive) {
    if (!logicalDrive || !logicalDrive->getAdapter()) return "Unknown";
    // The adapter's permanent check wins over whatever tasks the drive has, so they are not
    // queried in that case.
    if (logicalDrive->getAdapter()->isTesselBgCheckEnabled()) return "Active always";
    ProgressCollection tasks;
    // A failed query must not read as "Inactive", since a check could be running.
    if (logicalDrive->getProgress(tasks).getReturn() != retSuccess) return "Unknown";
    if (tasks.getProgressCount() == 0) return "Inactive";
    // Just the first task is examined, as in the status text of a logical drive. A coherency check
    // that is paused, for example, counts as inactive.
    const Progress& task = tasks.getProgress(0);
    return task.getType() == taskCoherencyCheck && task.getStatus() == taskStateInProgress ? "Active once" : "Inactive";
}

const char* getPMStateDisplayString(const LogicalDrive& logicalDrive, int pmState) {
    // The member drives serve as a second opinion in case pmState itself has no text.
    const auto drives = logicalDrive.getHardDriveVector();
    const auto any = [&](std::uint32_t state) { return std::ranges::find(drives, state, &HardDrive::getPMState) != drives.end(); };
    // Subtracting pmActive makes that state index 0, so the texts must follow the order of the
    // constants. Outside the table the fastest member decides: with two drives at reduced speed
    // and one off the result is "Standby". No members at all gives "Powered Off".
    return pick(pmState - pmActive, {"Active", "Standby", "Powered Off", "Verifying", "Stay Awake"},
                any(driveFullSpeed)      ? "Active"
                : any(driveReducedSpeed) ? "Standby"
                                         : "Powered Off");
}

std::string getPowerMgtSupportedStatesString(std::uint32_t states, bool standby) {
    std::string text = standby ? "Full power" : "Full rpm";
    // Either of the two low bits brings in "Powered off", while "Reduced rpm" needs bit 1. A mask
    // of 1 gives "Full rpm,Powered off", a mask of 2 gives "Full rpm,Powered off,Reduced rpm", and
    // 0 leaves "Full rpm" alone.
    if (states & 3) text += ",Powered off";
    if (states & 2) text += standby ? ",Standby" : ",Reduced rpm";
    return text;
}

// Writes minutes since midnight as a four-digit clock time: 510 is 8 hours and 30 minutes, so 8 *
// 100 + 30 gives "0830".
std::string stayawakeTimeString(std::uint32_t minutes) { return formatted("%04u", minutes / 60 * 100 + minutes % 60); }

// Bit 0 is Sunday and bit 6 is Saturday. A mask of 34 has bits 1 and 5 set and gives "mon, fri"; 0
// gives an empty string.
std::string stayawakeDayString(std::uint32_t days) {
    std::string text;
    for (const char* day : {"sun", "mon", "tue", "wed", "thu", "fri", "sat"}) {
        // The separator goes before a day and depends on the text so far, so none is left at the
        // start or the end.
        if (days & 1) text += (text.empty() ? "" : ", ") + std::string(day);
        days >>= 1;
    }
    return text;
}

std::string timeString(std::uint32_t minutes) {
    // This comes before the minutes, where 0 would print as "0m"; for the timers it means switched
    // off.
    if (minutes == 0) return "never";
    if (minutes < 60) return formatted("%um", minutes);
    // Whole hours drop the minutes: 90 gives "1h,30m" and 120 gives "2h". Hours are not turned
    // into days, so 1440 gives "24h".
    return minutes % 60 ? formatted("%uh,%um", minutes / 60, minutes % 60) : formatted("%uh", minutes / 60);
}
