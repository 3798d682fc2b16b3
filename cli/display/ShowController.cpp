// Displays of a controller: its settings, versions, connectors and what protects its cache.
#include <algorithm>

#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "cli/Queries.h"
#include "cli/TextTools.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"
#include "storlib/util/Blocks.h"

namespace {

void printIdentity(Run& run, const Fields& line, Adapter& adapter) {
    if (adapter.getFeature(featHBAMode)) line("Controller Mode", "%s", getStringForAdapterMode(adapter.getFunctionalMode()));
    if (adapter.getFeature(featDDRCachePreservation))
        line("Controller Cache Preservation", "%s", enabled(adapter.IsDDRCachePreservationEnabled()));
    line("Channel description", "%s", getAdapterChannelType(adapter));
    line("Controller Model", "%s %s", adapter.getDeviceVendor(), adapter.getDeviceName());
    line("Controller Serial Number", "%s", toUpper(adapter.getSerialNumString()).c_str());
    if (adapter.getControllerWWN()[0] == '5') line("Controller World Wide Name", "%s", toUpper(adapter.getControllerWWN()).c_str());
    line("Controller Alarm", "%s", getAdapterAlarmStateString(adapter.getAlarmState()));
    if (adapter.getPhysicalSlot() != static_cast<int>(kUnset)) line("Physical Slot", "%d", adapter.getPhysicalSlot());
    if (adapter.getFeature(featHeatSensor)) {
        const int celsius = adapter.getHSTemperature();
        line("Temperature", "%d C/ %d F (%s)", celsius, fahrenheit(celsius), celsius < adapter.getHSThresholdHi() ? "Normal" : "Abnormal");
    }
    constexpr std::uint32_t megabyte = 1 << 20;
    if (run.debug) line("Cache memory", "%u MB", adapter.getCacheMemory() / megabyte);
    line("Installed memory", "%u MB", adapter.getInstalledMemory() / megabyte);
}

void printStayAwake(const Fields& line, const Adapter& adapter, bool hba) {
    const bool awake = !hba && adapter.isPMStayAwakeMainEnabled();
    line("Stayawake period", "%s", hba ? "NA" : enabled(awake));
    if (!awake) return;
    line("Stayawake period start(HHMM)", "%s", stayawakeTimeString(adapter.getPMStayAwakeStart()).c_str());
    line("Stayawake period end(HHMM)", "%s", stayawakeTimeString(adapter.getPMStayAwakeEnd()).c_str());
    line("Stayawake is enabled on following days", "%s", stayawakeDayString(adapter.getPMStayAwakeDays()).c_str());
}

void printDeviceCounts(const Fields& line, Adapter& adapter, bool hba) {
    if (!hba) {
        const auto defunct = [](const HardDrive* drive) { return drive->hasPlace() && drive->getState() == driveFailed; };
        line("Defunct disk drive count", "%d", static_cast<int>(std::ranges::count_if(adapter.hardDrives, defunct)));
    }
    int all = 0, failed = 0, degraded = 0;
    for (const LogicalDrive* drive : each<LogicalDrive>(&adapter)) {
        if (adapter.isControllersOwn(drive->getLogicalDriveID())) continue;
        const int state = drive->getState();
        ++all;
        failed += state == logicalFailed;
        degraded += state == logicalDegraded || (state >= logicalDegradedReconfiguring && state <= logicalSuboptimalSystemTask);
    }
    line("Logical devices/Failed/Degraded", "%d/%d/%d", all, failed, degraded);
}

void printSettings(const Fields& line, Adapter& adapter, bool hba) {
    if (adapter.getFeature(featDefaultLDTaskPriority) == 1)
        line("Global task priority", "%s", hba ? "NA" : getTaskPriority(adapter.getDefaultLDTaskPriority()));
    if (adapter.getFeature(featPerformanceMode) == 1)
        line("Performance Mode", "%s", hba ? "NA" : getPerfModeString(adapter.getPerformanceMode()));
    constexpr const char* buses[] = {"unknown", "PCI", "PCI-X", "PCIe"};
    const int bus = adapter.getHostBusType();
    line("Host bus type", "%s", bus >= hostBusUnknown && bus <= hostBusPCIe ? buses[bus] : "NA");
    if (adapter.getHostBusSpeed() != static_cast<int>(kUnset)) line("Host bus speed", "%d MHz", adapter.getHostBusSpeed());
    if (adapter.getHostBusLinkWidth() != static_cast<int>(kUnset))
        line("Host bus link width", "%d bit(s)/link(s)", adapter.getHostBusLinkWidth());
    printStayAwake(line, adapter, hba);
    line("Spinup limit internal drives", "%d", adapter.getPMSpinupInternalLimit());
    line("Spinup limit external drives", "%d", adapter.getPMSpinupExternalLimit());
    printDeviceCounts(line, adapter, hba);
    if (adapter.isSataNCQSupported()) line("NCQ status", "%s", hba ? "NA" : enabled(adapter.isSataNCQEnabled()));
    if (adapter.getFeature(featAdapterStatsDataCollectionMode))
        line("Statistics data collection mode", "%s", enabled(adapter.isStatisticDataCollectionEnabled()));
    if (adapter.getFeature(featGlobalPhysicalDevicesWriteCachePolicy) &&
        adapter.getGlobalPhysicalDevicesWriteCachePolicy() != globalWriteCacheUnknown)
        line("Global Physical Device Write Cache Policy", "%s",
             getStringForGlobalPhysicalDevicesWriteCachePolicy(adapter.getGlobalPhysicalDevicesWriteCachePolicy()));
    if (adapter.getFeature(featSmartHistoryLog) && adapter.getMonitorLogSeverityLevel() < historyLogLevelUnset)
        line("Monitor Log Severity Level", "%s", getHistBufferSevLevelString(adapter.getMonitorLogSeverityLevel()));
    if (adapter.getFeature(featGlobalMaxSASPhyLinkRate))
        line("Global Max SAS Phy Link Rate", "%d Gbps", adapter.getGlobalMaxSASPhyLinkRate());
}

void printTesselProperties(const Fields& line, const Adapter& adapter) {
    const bool volumes = isInVolumeMode(adapter), pool = adapter.getFeature(featTesselSupport),
               tessel3 = adapter.getFeature(featTessel3Supported);
    const auto show = [&](bool supported, const char* label, const std::string& value) {
        if (supported) line(label, "%s", volumes ? "NA" : value.c_str());
    };
    show(pool, "SSDs assigned to Tessel pool", formatted("%d", adapter.getNumTesselAssignedDrives()));
    show(pool, "Maximum SSDs allowed in Tessel pool", formatted("%d", adapter.getMaxNumTesselAssignedDrives()));
    show(adapter.iSTesselReadCachePoolSizeSupported(), "Tessel Read Cache Pool Size",
         formatted("%.3f GB", blocksToGigabytes(adapter.getTesselReadCachePoolSize(), smallBlock)));
    show(tessel3 || adapter.getFeature(featTesselFlushAndFetchRate), "Tessel flush and fetch rate",
         formatted("%d", adapter.getTesselFlushAndFetchRate()));
    show(tessel3 || adapter.getFeature(featTesselRWFactor), "Tessel Read, Write Balance Factor",
         formatted("%d,%d", adapter.getTesselReadFactor(), adapter.getTesselWriteFactor()));
    show(tessel3 || (pool && adapter.getFeature(featTesselWriteCacheSupport)), "Tessel Dirty Page Threshold",
         formatted("%d", adapter.getDirtyPageThresholdValue()));
}

void printRaidProperties(const Fields& line, const Adapter& adapter, bool hba) {
    printSubsection(line.out, "RAID Properties");
    const auto show = [&](UntoldSetting setting, const char* label, const std::string& value) {
        if (hba || adapter.knows(setting)) line(label, "%s", hba ? "NA" : value.c_str());
    };
    if (hba || adapter.getFeature(featCopyBack) == 1) show(untoldCopyBack, "Copyback", enabled(adapter.IsCopyBackEnabled()));
    show(untoldScrub, "Background consistency check", enabled(adapter.IsDataScrubbingActive()));
    show(untoldScrubRate, "Background consistency check period", std::to_string(adapter.getDataScrubRate()));
    show(untoldFailover, "Automatic Failover", enabled(adapter.IsAutoFailoverEnabled()));
    if (adapter.getFeature(featErrorTunable) == 1)
        line("Error Tunable Profile", "%s", getErrorTunableProfileString(adapter.getErrorTunableProfileID()));
    printTesselProperties(line, adapter);
}

void printBiosSettings(const Fields& line, const Adapter& adapter) {
    printSubsection(line.out, "Controller BIOS Setting Information");
    line("Runtime BIOS", "%s", enabled(adapter.IsRuntimeBIOSEnabled()));
    line("Array BBS Support", "%s", enabled(adapter.IsArrayBBSSupportEnabled()));
    line("Physical Drives Displayed during POST", "%s", enabled(adapter.IsPhysicalDrivesDisplayedDuringPOSTEnabled()));
    line("Backplane Mode", "%s", getBackplaneModeString(adapter.getBackPlaneMode()));
    line("BIOS Halt on Missing Drive Count", "%d", adapter.getBiosHaltMissingDriveCount());
}

// "1 Year, 2 Months"; empty when the unit gives no estimate.
std::string lifeTime(int days) {
    constexpr int longest = 2920;
    const int years = days / 365, months = days % 365 / 30;
    if (days < 1 || days > longest || (years == 0 && months == 0)) return "";
    return formatted("%d %s, %d %s", years, years > 1 ? "Years" : "Year", months, months > 1 ? "Months" : "Month");
}

void printSupercap(const Fields& line, const Adapter& adapter) {
    constexpr int notRecorded = 65535;
    const auto title = [&](const char* text) { line.out.print("%s\n", getFormattedString(line.level, text, line.width).c_str()); };
    const std::string rule(56, '-');
    line("Supercap Status", "%s", getBUStatusString(adapter.getBuFuelStatus()));
    line.out.write("\n");
    for (const char* text : {rule.c_str(), "Supercap Information", rule.c_str()}) title(text);
    line("Current Temperature", "%d deg C", adapter.getBuFuelPresentTemperature());
    if (adapter.getFeature(featSuperCapTempThreshold)) line("Threshold Temperature", "%d deg C", adapter.getBuFuelTemperatureThreshold());
    const int coldest = adapter.getBuFuelLifeTimeMinTemperature(), hottest = adapter.getBuFuelLifeTimeMaxTemperature();
    if (coldest != notRecorded && hottest != notRecorded) {
        title("Life-time Temperature Recorded");
        line("(Min/Max)", "%d deg C/ %d deg C", coldest, hottest);
    }
    line.out.write("\n");
    line("Voltage(Present/Max)", "%d mV/ %d mV", adapter.getBuFuelPresentVoltage(), adapter.getBuFuelMaxVoltage());
    if (adapter.getBuFuelLifeTimeMaxVoltage() != notRecorded)
        line("Life-time Max Voltage Recorded", "%d mV", adapter.getBuFuelLifeTimeMaxVoltage());
    line.out.write("\n");
    line("Current Drawn(Present/Max)", "%d mA/ %d mA", static_cast<std::int16_t>(adapter.getBuFuelCurrentDraw()),
         adapter.getBuFuelMaxCurrentDraw());
    line("Health", "%d percent", adapter.getBuHealth());
    if (adapter.getFeature(featSuperCapLifeEstimation)) {
        line("Charge Level", "%d percent", adapter.getBuFuelChargeLevel());
        const std::string left = lifeTime(adapter.getBuFuelLifeTimeEstimate());
        if (!left.empty()) line("Estimated Life-time", "%s", left.c_str());
    }
    if (*adapter.getBuFuelSerialNumber()) line("Serial Number", "%.15s", adapter.getBuFuelSerialNumber());
}

void printVersions(const Fields& line, const Adapter& adapter) {
    printSubsection(line.out, "Controller Version Information");
    line("BIOS", "%s (%u)", adapter.getBiosVersion(), adapter.getBiosBuildNum());
    line("Firmware", "%s (%u)", adapter.getFirmwareVersion(), adapter.getFwBuildNum());
    line("Driver", "%s (%u)", adapter.getDeviceDriverVersion(), adapter.getDriverBuildNum());
    line("Boot Flash", "%s (%u)", adapter.getFirmwareBootVersion(), adapter.getFwBootBuildNum());
    printHardwareVersions(line, adapter, "Not Supported");
}

void printBLBU(const Fields& line, const Adapter& adapter) {
    constexpr const char* texts[] = {"YRN Status Unknown", "YRN Optimal", "YRN Charging / Not Ready", "YRN Failed", "YRN not installed"};
    const int status = adapter.getBLBUStatus();
    printSubsection(line.out, "Controller YRN Information");
    if (status >= blbuUnknown && status <= blbuNotInstalled) line("Status", "%s", texts[status]);
}

} // namespace

void printSubsection(Out& out, const char* title) {
    constexpr const char* rule = "   --------------------------------------------------------\n";
    out.print("%s   %s\n%s", rule, title, rule);
}

bool isInVolumeMode(const Adapter& adapter) {
    return adapter.getFunctionalMode() == modeSimpleVolume || adapter.getFunctionalMode() == modeAutoVolume;
}

void printHardwareVersions(const Fields& line, const Adapter& adapter, const char* none) {
    if (adapter.getFeature(featCpldUpdate))
        line("CPLD (Load version/ Flash version)", "%d/ %d", adapter.getCpldLoadVersion(), adapter.getCpldFlashVersion());
    if (!adapter.getFeature(featSeepromVersion)) return;
    const std::uint32_t flash = adapter.getSeepromFlashVersion();
    line("SEEPROM (Load version/ Flash version)", "%d/ %s", adapter.getSeepromLoadVersion(),
         flash == 255 ? none : std::to_string(flash).c_str());
}

void printAdapter(Run& run, Out& out, Adapter& adapter) {
    const Fields line{out};
    if (answers(adapter) && isPreserved(adapter)) {
        line("Controller Status", "Cache Preserved (%d percent)", adapter.getTotalDDRCachePreservedPercentage());
    } else {
        line("Controller Status", "%s", getAdapterStatus(adapter.getAdapterStatus()));
    }
    if (!answers(adapter)) return;

    const bool hba = adapter.getFeature(featHBAMode) == 1 && adapter.getFunctionalMode() == modeHBA;
    printIdentity(run, line, adapter);
    printSettings(line, adapter, hba);
    printRaidProperties(line, adapter, hba);
    if (adapter.getFeature(featCtrlASettings)) printBiosSettings(line, adapter);
    printVersions(line, adapter);
    if (adapter.IsBLBUPresent()) {
        printBLBU(line, adapter);
    } else if (adapter.getFeature(featSuperCapManager)) {
        printGreenBackup(run, out, adapter);
    } else if (adapter.getBatStatus() != batteryNoInformation) {
        printBattery(run, out, adapter);
    }
}

void printGreenBackup(Run& run, Out& out, Adapter& adapter) {
    out.write("\n");
    printSubsection(out, "Controller Cache Backup Unit Information");
    out.write("\n");
    Fields{out}(" Overall Backup Unit Status", "%s", getBUStatusString(adapter.getBuStatus()));
    if (adapter.getBuStatus() != superCapNotPresent) {
        const Fields line{out, 3};
        const int fuel = adapter.getBuFuelStatus(), error = adapter.getBuErrorCode();
        out.write("\n");
        line("Backup Unit Type", "KVR-700/700LP");
        line("Non-Volatile Storage Status", "%s", getBUStatusString(adapter.getBuStorageStatus()));
        if (fuel != superCapNotPresent && fuel != superCapFatal) {
            printSupercap(line, adapter);
        } else if (error != 0) {
            line("Supercap Status", "%s (Code: %d)", getBUStatusString(fuel), error);
        } else {
            line("Supercap Status", "%s", getBUStatusString(fuel));
        }
    }
    run.log.event(formatted("Backup Unit, Code: %d", adapter.getBuErrorCode()));
}

void printBattery(Run& run, Out& out, Adapter& adapter) {
    constexpr const char* texts[] = {"Not Installed", "Optimal",          "Failed",           "Charging",
                                     "Discharging",   "Maintenance mode", "Charging disabled"};
    const Fields line{out};
    const int status = adapter.getBatStatus();
    printSubsection(out, "Controller Battery Information");
    line("Status", "%s",
         status >= batteryNotInstalled && status <= batteryChargingDisabled ? texts[status - batteryNotInstalled] : "Unknown");
    if (status == batteryNotInstalled || status == batteryFailed) return;

    const std::int64_t full = adapter.getBatFullCapacity(), left = adapter.getBatRemainingCapacity(), draw = adapter.getBatCurrentDraw();
    line("Over temperature", "%s", yesNo(adapter.IsBatTempWarning()));
    if (run.debug) {
        line("Total capacity", "%u mAmp/hours", static_cast<unsigned>(full));
        line("Capacity remaining", "%u mAmp/hours", static_cast<unsigned>(left));
        line("Current draw", "%u mAmp/hours", static_cast<unsigned>(draw / 10)); // kept in tenths
    }
    line("Capacity remaining", "%d percent", static_cast<int>(full == 0 ? 0 : std::min<std::int64_t>(left * 100 / full, 100)));
    const float hours = draw == 0 ? 0 : static_cast<float>(left * 10) / static_cast<float>(draw);
    const auto minutes = static_cast<std::int64_t>(hours * 60);
    line("Time remaining (at current draw)", "%d days, %d hours, %d minutes", static_cast<int>(minutes / 1440),
         static_cast<int>(minutes % 1440 / 60), static_cast<int>(minutes % 60));
}

void printConnectors(Run&, Out& out, Adapter& adapter) {
    constexpr std::uint8_t allLanes = 15;
    const Fields line{out};
    for (int i = 0; i < adapter.getNumberOfConnectors(); ++i) {
        const auto connector = static_cast<std::uint32_t>(i);
        const bool raid = adapter.getConnectorRAIDCapability(connector) == allLanes;
        const bool hba = adapter.getConnectorHBACapability(connector) == allLanes;
        line("Connector number", "%d", i);
        if (raid || hba) line("Capability", "%s%s%s", raid ? "RAID (Expose RAW)" : "", raid && hba ? ", " : "", hba ? "HBA" : "");
        line("Functional Mode", "%s%s", getStringForConnectorMode(adapter.getConnectorFuncMode(connector)),
             adapter.isConnectorInTransitMode(i) ? "(Transit Mode)" : "");
        out.write("\n");
    }
}

void displayFairnessParameters(Run& run, Out& out, Adapter& adapter) {
    const int mode = adapter.getFairnessMode();
    run.out.write("\n");
    Fields{out}("Fairness Mode", "%s", getFairnessModeString(mode));
    if (mode == fairnessInvalid || mode == fairnessDisabled) return;
    run.out.write("\n");
    if (adapter.getFeature(featFairnessParamSupport) != 1) return;
    const Fields line{out, 2};
    const FairnessParamDetails weights = adapter.getFairnessParameterDetails();
    line("IOREAD256KTO512K", "%u", weights.readIo256KTo512K);
    line("IOWRITE256KTO512K", "%u", weights.writeIo256KTo512K);
    line("IOREADABOVE512K", "%u", weights.readIoAbove512K);
    line("IOWRITEABOVE512K", "%u", weights.writeIoAbove512K);
}
