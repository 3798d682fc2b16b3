// Operations that change one setting of a controller, performance modes and error tunables among them.
#include <algorithm>
#include <array>
#include <vector>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/HardDrive.h"

using namespace rirProperty;

namespace {

// The values of a property as they lie one behind the other in its record. One that is too wide would arrive as another value.
std::vector<std::uint8_t> packed(unsigned property, std::initializer_list<std::uint32_t> values) {
    // Bytes go out least significant first: 0x1234 in a row of width 2 becomes 34 12. The caller
    // must give at least as many values as the property has rows, in the order of the rows; the
    // count is not tested.
    std::vector<std::uint8_t> bytes;
    const std::span<const PropertyRow> rows = rowsOf(property);
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const std::uint64_t value = data(values)[i];
        // With width 1 the value 300 leaves 300 >> 8 = 1 and is rejected. The 64-bit type matters
        // for width 4, where a 32-bit value could not be shifted by 32.
        if (value >> 8 * rows[i].width) badParam("value out of range", static_cast<std::int32_t>(value));
        for (unsigned k = 0; k < rows[i].width; ++k) bytes.push_back(static_cast<std::uint8_t>(value >> 8 * k));
    }
    return bytes;
}

// Stands for the check of settings whose values need no test beyond the width that packed()
// applies.
constexpr auto anyValue = [] {};

} // namespace

void QorAdapter::needs(FeatureEnum capability) const {
    if (!getFeature(capability)) refused(noCapability, RIR_STS_NOT_SUPPORTED);
}

// The common path of the property settings: capability, then the setting's own check, then
// packing, then the write. The values are computed by the caller before any of this, so their
// expressions must hold for bad input, too.
template <class Check>
Ret QorAdapter::change(const Setting& setting, std::initializer_list<std::uint32_t> values, Check&& check) {
    return guarded(setting.scope, [&] {
        // The capabilities are alternatives, one is enough. An empty list passes, which leaves the
        // question of support to the check.
        const bool capable =
            !setting.capabilities.size() || std::ranges::any_of(setting.capabilities, [&](FeatureEnum f) { return getFeature(f) != 0; });
        // The flag in the setting chooses how a missing capability is answered: with
        // notSupported() or as a refusal with a status.
        if (!capable && setting.notSupported) notSupported(noCapability, 0);
        if (!capable) refused(noCapability, RIR_STS_NOT_SUPPORTED);
        // Runs ahead of packed(), so a value outside the setting's own range gets the specific
        // error and not the general one about width.
        check();
        const std::vector<std::uint8_t> bytes = packed(setting.property, values);
        return writeCall(*this, "RirSetAdapterProperty()",
                         [&](void* open) { return RirSetAdapterProperty(open, setting.property, bytes.data()); });
    });
}

Ret QorAdapter::change(const Setting& setting, std::initializer_list<std::uint32_t> values) { return change(setting, values, anyValue); }

// ---- Settings that are properties ----

Ret QorAdapter::setGlobalMaxSASPhyLinkRate(EnumGlobalMaxSASPhyLinkRate rate) {
    // Rates other than these two are turned away before anything is written.
    return change({"QorAdapter::setGlobalMaxSASPhyLinkRate()", linkRate, {featGlobalMaxSASPhyLinkRate}}, {std::uint32_t(rate)}, [&] {
        if (rate != linkRate6Gbit && rate != linkRate12Gbit) badParam("link rate", rate);
    });
}

// Works in two steps, first the default and then the running tasks. If a task refuses its new
// priority, the changed default stays in place.
Ret QorAdapter::setDefaultLDTaskPriority(EnumPriorityLevel priority, bool applyToRunning) {
    const Ret result =
        change({"QorAdapter::setDefaultLDTaskPriority()", taskPriority, {featDefaultLDTaskPriority}}, {std::uint32_t(priority)}, [&] {
            if (priority < priorityLow || priority > priorityHigh) badParam("priority", priority);
        });
    if (result.getReturn() != retSuccess || !applyToRunning) return result;
    return guarded("QorAdapter::setDefaultLDTaskPriority()", [&] {
        // One handle serves the whole loop, so it is not opened again for each task.
        const WriteHandle open(*this);
        Ret applied = getReadResult(Unread::logicalDrives); // an unread logical drive may have a task, too
        for (LogicalDrive* drive : logicalDrives) {
            if (!drive->getTaskInProgress()) continue;
            // The cast is unchecked: it relies on the logical drives of this controller being
            // QorBasicLogicalDrive objects that have a container.
            const tag_RIR_CONTAINER& container = *static_cast<QorBasicLogicalDrive*>(drive)->getContainer();
            const Ret answer = apiResult("RirContainer(x,x,RIR_CO_SET_DELAY,x)", setTaskDelay(open, container, priority));
            // A refusal does not stop the loop, so the remaining tasks are still set. Of several
            // failures the last one is returned.
            if (answer.getReturn() != retSuccess) applied = answer;
        }
        return applied;
    });
}

Ret QorAdapter::setPerformanceMode(EnumPerformanceMode mode) {
    return change({"QorAdapter::setPerformanceMode()", performance, {featPerformanceMode}}, {std::uint32_t(mode)}, [&] {
        // Bit n of the mask stands for mode n: with 0x0B bit 2 is clear and mode 2 is refused. The
        // range test comes first so that the shift count is sensible.
        if (mode < performanceDefault || mode > performanceMaximum || !(supportedPerformanceModes >> mode & 1))
            refused("performance mode", RIR_STS_PERF_MODE_NOT_SUPPORTED);
    });
}

Ret QorAdapter::setConnectorFunctionalMode(std::uint32_t mask) {
    // A caller that names the mode that a connector has, or gets with the restart, wants no change, even where some lanes differ. One that
    // nothing is plugged into shows HBA mode, whatever its lanes are in.
    return guarded("QorAdapter::setConnectorFunctionalMode()", [&] {
        constexpr std::uint32_t propertiesOnly = 1, connectors = 8;
        needs(featVantixSupport);
        needsAll();
        RIR_GENERAL_INFO2 renewed;
        QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE now{};
        // What arrives in "renewed" is not looked at; the call just has to succeed before the
        // properties are read.
        mustSucceed("RirGetGeneralInformation2Ex()", RirGetGeneralInformation2Ex(getAdapterHandle(), 0, &renewed, propertiesOnly));
        mustSucceed("RirGetAdapterProperties()", RirGetAdapterProperties(getAdapterHandle(), &now));
        if (!now.valid(lanesInUse)) refused("connectors whose modes are not told", RIR_STS_NOT_SUPPORTED);
        // The second word marks the lanes that will differ after the restart, so XOR gives the
        // coming state. In use 0xF0 with 0xF0 in transit gives 0x00.
        const std::uint32_t inUse = now.value(rowsOf(lanesInUse).front().offset, 4), next = inUse ^ now.value(lanesInTransit, 4);
        std::uint32_t lanes = mask;
        for (std::uint32_t i = 0; i < connectors; ++i) {
            // Four bits for each of the eight connectors: connector 1 owns 0xF0.
            const std::uint32_t own = 0xFU << 4 * i;
            // HBA mode reported while lanes are set in the mask means that nothing is plugged in.
            const bool isEmpty = getConnectorFuncMode(i) == connectorHBA && (inUse & own);
            // The mode as a caller sees it, spread over all four lanes. A coming state of 0x30 at
            // connector 1 shows as 0xF0 if something is plugged in.
            const std::uint32_t shown = (next & own) && !isEmpty ? own : 0;
            // Where the request equals what is shown, the real lanes are kept. In that example a
            // request of 0xF0 leaves 0x30 as it is, while 0x00 clears the connector.
            if ((mask & own) == shown) lanes = (lanes & ~own) | (next & own);
        }
        // To take back a change that waits for the restart is no change.
        const std::uint32_t changed = (lanes ^ next) & (lanes ^ inUse);
        // Only connectors with a real change are looked at: with changed = 0xF0 a spare on
        // connector 1 blocks the call and one on connector 0 does not. A drive may be reached
        // through several connectors, hence the inner loop.
        for (const HardDrive* drive : hardDrives)
            for (const std::int32_t connector : drive->getConnectorIDVec())
                if ((changed >> 4 * connector & 0xF) && (!drive->getChunks().empty() || drive->getSpareType() != spareNone))
                    refused("connector with members or spares", RIR_STS_DEVICE_CONFIGURED);
        // The property holds the lanes of all connectors, so those without a change are written
        // again with their coming state.
        return change({"QorAdapter::setConnectorFunctionalMode()", lanesInUse, {featVantixSupport}}, {lanes});
    });
}

Ret QorAdapter::setSataNCQ(bool on) {
    // No feature stands for this setting; the capability list is empty and the check asks the
    // member instead.
    return change({"QorAdapter::setSataNCQ()", nativeQueuing, {}}, {on}, [&] {
        if (!sataNCQSupported) refused(noCapability, RIR_STS_NOT_SUPPORTED);
    });
}

Ret QorAdapter::setDDRCachePreservation(bool on) {
    // A request for the present state is refused with a status of its own, so the firmware is not
    // written to for nothing.
    return change({"QorAdapter::setDDRCachePreservation()", cachePreservation, {featDDRCachePreservation}}, {on}, [&] {
        if (on == ddrCachePreservationEnabled) refused("cache preservation", RIR_STS_PRESERVATION_UNCHANGED);
    });
}

Ret QorAdapter::setStatisticDataCollectionMode(bool on) {
    return change({"QorAdapter::setStatisticDataCollectionMode()", statistics, {featAdapterStatsDataCollectionMode}}, {on});
}

Ret QorAdapter::resetStatisticsCounters() {
    return change({"QorAdapter::resetStatisticsCounters()", clearStatistics, {featAdapterStatsResetCounters}}, {1});
}

Ret QorAdapter::setMonitorLogSeverityLevel(EnumHistoryBufferLogSevLevel level) {
    // The order of the checks decides the answer: a level equal to the present one is reported as
    // unchanged before the upper limit is looked at.
    return change({"QorAdapter::setMonitorLogSeverityLevel()", logSeverity, {featSmartHistoryLog}}, {std::uint32_t(level)}, [&] {
        if (level == monitorLogSeverityLevel) refused("severity level", RIR_STS_LOG_LEVEL_UNCHANGED);
        if (level > maxCompiledMonitorLogSeverityLevel) refused("severity level", RIR_STS_LOG_LEVEL_TOO_HIGH);
    });
}

Ret QorAdapter::setFairnessMode(EnumFairnessMode mode) {
    // Unknown modes are sorted out before the comparison with the present one, so the two refusals
    // stay distinct.
    return change({"QorAdapter::setFairnessMode()", fairness, {featFairnessParamSupport}}, {std::uint32_t(mode)}, [&] {
        if (mode != fairnessDisabled && mode != fairnessEnabled) refused("fairness mode", RIR_STS_INVALID_FAIRNESS_MODE);
        if (mode == fairnessMode) refused("fairness mode", RIR_STS_FAIRNESS_UNCHANGED);
    });
}

Ret QorAdapter::setFairnessParameters(FairnessParamDetails& weights) {
    // Weights up to 254 are taken as given. The one byte value above, 255, means "leave as it is":
    // with a present weight of 40 it sends 40.
    constexpr std::uint8_t heaviest = 254;
    const FairnessParamDetails& now = fairnessParameterDetails;
    const auto weight = [](std::uint8_t wanted, std::uint8_t present) { return std::uint32_t{wanted > heaviest ? present : wanted}; };
    // The four weights share one record and are written together, which is why an unchanged one
    // must be filled in from the last known details. The caller's structure is not altered.
    return change({"QorAdapter::setFairnessParameters()", fairnessWeights, {featFairnessParamSupport}},
                  {weight(weights.readIo256KTo512K, now.readIo256KTo512K), weight(weights.writeIo256KTo512K, now.writeIo256KTo512K),
                   weight(weights.readIoAbove512K, now.readIoAbove512K), weight(weights.writeIoAbove512K, now.writeIoAbove512K)},
                  [&] {
                      if (fairnessMode == fairnessDisabled) refused("fairness weights", RIR_STS_FAIRNESS_DISABLED);
                  });
}

// No check of its own: the values are limited just by the widths of their rows. Their order must
// match those rows.
Ret QorAdapter::setPMStayAwakePeriod(std::uint32_t start, std::uint32_t end, std::uint32_t mainSwitch, unsigned char days) {
    return change({"QorAdapter::setPMStayAwakePeriod()", stayAwake, {featPowerManagement}}, {start, end, mainSwitch, days});
}

Ret QorAdapter::setPMSpinupLimits(std::uint32_t internal, std::uint32_t external) {
    return change({"QorAdapter::setPMSpinupLimits()", spinUp, {featPowerManagement}}, {internal, external});
}

// A request with this sub-command is refused both when setting and when reading.
constexpr std::uint32_t pbsiNoCommand = 255;

Ret QorAdapter::setPbsiConfiguration(_PBSI_REQ_RESP_STRUCT& request) {
    // Two fields of the request reach the firmware; the sub-command is tested but not sent.
    return change({"QorAdapter::setPbsiConfiguration()", pbsi, {}}, {request.configuration, request.slaveAddress}, [&] {
        if (request.subCommand == pbsiNoCommand) refused("PBSI sub-command", RIR_STS_PBSI_NOT_SUPPORTED);
    });
}

Ret QorAdapter::getPbsiConfiguration(_PBSI_REQ_RESP_STRUCT& request) {
    return guarded("QorAdapter::getPbsiConfiguration()", [&] {
        needs(featPBSISupport);
        if (request.subCommand == pbsiNoCommand) refused("PBSI sub-command", RIR_STS_PBSI_NOT_SUPPORTED);
        constexpr std::uint32_t propertiesOnly = 1;
        RIR_GENERAL_INFO2 renewed;
        RirGetGeneralInformation2(getAdapterHandle(), &renewed, propertiesOnly);
        QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE properties;
        mustSucceed("RirGetAdapterProperties()", RirGetAdapterProperties(getAdapterHandle(), &properties));
        // The same rows that packed() uses when writing: the first is the configuration, the
        // second the slave address.
        const std::span<const PropertyRow> rows = rowsOf(pbsi);
        // Cleared after the reads have succeeded, so a failure leaves the caller's request
        // untouched. On success the other fields, the sub-command included, are reset.
        request = {};
        request.configuration = static_cast<std::uint8_t>(properties.value(rows[0].offset, 1));
        request.slaveAddress = static_cast<std::uint8_t>(properties.value(rows[1].offset, 1));
    });
}

Ret QorAdapter::setFunctionalMode(EnumFunctionalMode mode) {
    // Indexed by EnumFunctionalMode, so the order must follow that enumeration: mode 1 is sent as
    // 6.
    static constexpr std::uint8_t firmwareModes[] = {1, 6, 3, 0, 8, 18};
    const bool known = mode >= 0 && static_cast<std::size_t>(mode) < std::size(firmwareModes);
    // The value is worked out before the check runs, so an unknown mode must not index the table.
    // The 0 is a filler that is not sent, because the check rejects the mode first.
    return change({"QorAdapter::setFunctionalMode()", controllerMode, {featHBAMode}, true},
                  {known ? firmwareModes[mode] : std::uint32_t{0}}, [&] {
                      if (!known) badParam("functional mode", mode);
                      if (mode == functionalMode) throw Ret(retModeAlreadySet);
                      needsAll();
                      // Applies in both directions: the controller-wide call neither enters nor
                      // leaves this mode.
                      if (mode == modeVantix || functionalMode == modeVantix) notSupported("a mode for each connector", mode);
                      const auto isInitialised = [](const HardDrive* drive) { // "Ready" are others too, where the host sees no drives
                          QorPhysicalDeviceAttach* attachment = attachmentOf(*drive);
                          return attachment && attachment->getRirInfo()->rirStorageDeviceUsage == RIR_DU_INITIALISED;
                      };
                      // HBA mode needs a controller without logical drives and without initialised
                      // drives.
                      if (mode == modeHBA && (!logicalDrives.empty() || std::ranges::any_of(hardDrives, isInitialised)))
                          throw Ret(retModeDrivesExist);
                      // The tests below concern the two volume modes; the other modes are through
                      // here.
                      if (mode != modeAutoVolume && mode != modeSimpleVolume) return;
                      if (mode == modeSimpleVolume && !getFeature(featSimpleVolumeMode)) notSupported(noCapability, mode);
                      // In these two modes simple volumes may stay, but spares, logical drives
                      // with the Tessel mark and other RAID levels stand in the way. The tests run
                      // in that order, so with several obstacles the first is reported.
                      const auto isRaid = [](const LogicalDrive* drive) { return drive->getRaidLevel() != raidLevelSimpleVolume; };
                      if (numberOfSpares) throw Ret(retModeSparesExist);
                      if (std::ranges::any_of(logicalDrives, &LogicalDrive::getIsTessel)) throw Ret(retModeTesselExists);
                      if (std::ranges::any_of(logicalDrives, isRaid)) throw Ret(retModeRaidExists);
                  });
}

// ---- The SSD cache pool's settings ----

Ret QorAdapter::setTesselWrite(bool on) {
    const Ret result = change({"QorAdapter::setTesselWrite()", ssdWriteCache, {featTesselSupport, featTessel3Supported}, true}, {on}, [&] {
        QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE now{};
        // The comparison counts only if the present state could be read. Otherwise the write goes
        // ahead and the firmware decides.
        const bool told = RirGetAdapterProperties(getAdapterHandle(), &now) == RIR_STS_SUCCESS && now.valid(ssdWriteCache);
        if (told && (now.value(rowsOf(ssdWriteCache).front().offset, 1) != 0) == on)
            refused("SSD write caching", RIR_STS_WRITE_CACHE_UNCHANGED);
    });
    // Some firmware does not know the property. Switching off then has a second way, a call that
    // disables the write cache everywhere; switching on has none and returns the first answer.
    const bool noSuchProperty = result.getReturn() == retApiError && result.getAPIReturn() == RIR_STS_NOT_SUPPORTED;
    if (on || !noSuchProperty) return result;
    return guarded("QorAdapter::setTesselWrite()",
                   [&] { return writeCall(*this, "RirTesselWriteCacheDisableAll()", RirTesselWriteCacheDisableAll); });
}

Ret QorAdapter::setTesselBgCheck(bool on) {
    return change({"QorAdapter::setTesselBgCheck()", backgroundCheck, {featTessel3Supported}, true}, {on});
}

Ret QorAdapter::setTesselFlushAndFetchRate(std::uint32_t rate) {
    // Either feature will do, so a controller that reports just featTessel3Supported may change
    // the rate.
    return change({"QorAdapter::setTesselFlushAndFetchRate()", flushRate, {featTesselFlushAndFetchRate, featTessel3Supported}, true},
                  {rate});
}

Ret QorAdapter::setDirtyPageThresholdValue(std::uint32_t threshold) {
    return change({"QorAdapter::setDirtyPageThresholdValue()", dirtyPages, {featTesselWriteCacheSupport, featTessel3Supported}, true},
                  {threshold});
}

Ret QorAdapter::setTesselRWFactor(std::uint32_t read, std::uint32_t write) {
    return change({"QorAdapter::setTesselRWFactor()", balance, {featTesselRWFactor, featTessel3Supported}, true}, {read, write}, [&] {
        // Testing the smaller factor against 1 and the larger against 10 covers both: 0 and 5 fail
        // at the first test, 10 and 11 at the second.
        if (std::min(read, write) < 1 || std::max(read, write) > 10)
            badParam("The read, write balance factor should be in the range of 1 to 10", 0);
    });
}

// ---- Settings with a call of their own ----

Ret QorAdapter::setAlarmState(EnumAlarmState state) {
    return guarded("QorAdapter::setAlarmState()", [&] {
        constexpr std::uint32_t enable = 1, sound = 2;
        // Preset for silence: the sound operation with zeros. The cases below change what differs
        // from that.
        std::uint32_t operation = sound;
        std::array<std::uint32_t, 3> values{};
        switch (state) {
            // Sets the value and then shares the operation with alarmOff, which keeps the 0.
            case alarmOn:
                values[0] = 1;
                [[fallthrough]];
            case alarmOff:
                operation = enable;
                break;
            case alarmTest:
                // The third value stays 0, as the assignment fills up the array.
                values = {1, 0xFFFFFFFF};
                break;
            case alarmSilence:
            case alarmSoundStopped:
                break;
            default:
                badParam("alarm state", state);
        }
        return writeCall(*this, "RirAlarm()", [&](void* open) { return RirAlarm(open, operation, values.data()); });
    });
}

Ret QorAdapter::setCopyBack(bool on) {
    return guarded("QorAdapter::setCopyBack()", [&] {
        if (!getFeature(featCopyBack)) notSupported(noCapability, 0);
        return writeCall(*this, "RirSetCopyback()", [&](void* open) { return RirSetCopyback(open, on); });
    });
}

Ret QorAdapter::setAutoFailoverEnabled(bool on) {
    return guarded("QorAdapter::setAutoFailoverEnabled()", [&] {
        // writeCall() gives the lambda the open handle as its argument. No feature is asked here,
        // so support is for the call itself to answer.
        return writeCall(*this, "RirSetAutomaticFailover()", [&](void* open) { return RirSetAutomaticFailover(open, on); });
    });
}

Ret QorAdapter::setDataScrubActive(bool on) {
    return guarded("QorAdapter::setDataScrubActive()",
                   [&] { return writeCall(*this, "RirVerifyContainer()", [&](void* open) { return RirVerifyContainer(open, on); }); });
}

namespace {

// Carries either a priority or a number of days; the caller passes 0 for the one it does not set.
Ret setScrubPeriod(const QorAdapter& adapter, std::uint32_t priority, std::uint32_t days) {
    constexpr int adjust = 2;
    const RIR_BG_VERIFY_PARAMS period{priority, days, {}};
    return writeCall(adapter, "RirVerifyContainer2()", [&](void* open) { return RirVerifyContainer2(open, adjust, &period); });
}

} // namespace

Ret QorAdapter::setDataScrubRate(EnumPriorityLevel priority) {
    return guarded("QorAdapter::setDataScrubRate()", [&] {
        if (priority < priorityLow || priority > priorityHigh) badParam("priority", priority);
        // The level goes out one higher than its enumerator, 2 as 3, since 0 in this place is what
        // the overload for days sends.
        return setScrubPeriod(*this, std::uint32_t(priority) + 1, 0);
    });
}

// Overload resolution decides the meaning: a plain integer lands here as days, an
// EnumPriorityLevel in the function above. Casting a level to an integer would thus set a period.
Ret QorAdapter::setDataScrubRate(std::uint32_t days) {
    return guarded("QorAdapter::setDataScrubRate()", [&] { return setScrubPeriod(*this, 0, days); });
}

Ret QorAdapter::setPhysicalDriveCache(EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas) {
    return guarded("QorAdapter::setPhysicalDriveCache()", [&] {
        if (!getFeature(featEnableHDDCache)) notSupported(noCapability, 0);
        // Both modes are tested before the single call that sets them, so a bad SAS mode does not
        // leave the SATA one changed.
        for (const EnumHardDriveCacheMode mode : {sata, sas})
            if (mode != driveWriteBack && mode != driveWriteThrough) badParam("drive cache mode", mode);
        const Ret result = writeCall(*this, "RirSetControllerDeviceCachePolicy()", [&](void* open) {
            return RirSetControllerDeviceCachePolicy(open, sata == driveWriteBack, sas == driveWriteBack);
        });
        // The members follow after success alone; after a failure they still show the former
        // modes.
        if (result.getReturn() == retSuccess) sataHDCacheMode = sata, sasHDCacheMode = sas;
        return result;
    });
}

Ret QorAdapter::setGlobalPhysicalDevicesWriteCachePolicy(EnumGlobalPhysicalDevicesWriteCachePolicy policy) {
    // Two ways lead to the firmware. The drive-specific policy is a property, while the others go
    // through the controller's cache call, yet both use this scope and this check.
    const Setting setting{
        "QorAdapter::setGlobalPhysicalDevicesWriteCachePolicy()", cachePerDrive, {featGlobalPhysicalDevicesWriteCachePolicy}};
    const auto check = [&] {
        if (policy < globalWriteCacheDisabled || policy > globalWriteCacheDriveSpecific) badParam("write cache policy", policy);
        if (policy == globalPhysicalDevicesWriteCachePolicy) refused("write cache policy", RIR_STS_VALUE_UNCHANGED);
    };
    if (policy == globalWriteCacheDriveSpecific) return change(setting, {1}, check);
    return guarded(setting.scope, [&] {
        // This way bypasses change(), so capability and check have to be repeated here in the same
        // order.
        needs(featGlobalPhysicalDevicesWriteCachePolicy);
        check();
        // The same policy goes to SATA and SAS drives. The enumerator is passed as it is, so its
        // numeric value is part of the call.
        return writeCall(*this, "RirSetControllerDeviceCachePolicy()",
                         [&](void* open) { return RirSetControllerDeviceCachePolicy(open, policy, policy); });
    });
}

Ret QorAdapter::invokeSetBiosParamsCommand(EnumSetBiosParamsCommand command, bool flag, std::int32_t value) {
    return guarded("QorAdapter::invokeSetBiosParamsCommand()", [&] {
        return writeCall(*this, "RirInvokeSetBiosParamsCommand()",
                         [&](void* open) { return RirInvokeSetBiosParamsCommand(open, command, flag, value); });
    });
}

Ret QorAdapter::invokeSetBootDevice(const char* device8) {
    return guarded("QorAdapter::invokeSetBootDevice()", [&] {
        if (!device8) badParam("device==NULL", 0);
        return writeCall(*this, "RirInvokeSetBootDevice()", [&](void* open) { return RirInvokeSetBootDevice(open, device8); });
    });
}

// ---- Performance modes and error tunables ----

Ret QorAdapter::GetPerfModeParameters(EnumPerformanceMode mode, PERF_MODE_PARAMS& params) {
    return guarded("QorAdapter::GetPerfModeParameters()", [&] {
        // Filled locally first, so the caller's parameters stay as they were when the call fails.
        PERF_MODE_PARAMS found{};
        mustSucceed("RirGetPerfModeParams()", RirGetPerfModeParams(getAdapterHandle(), mode, &found));
        params = found;
    });
}

Ret QorAdapter::SetPerfModeParameters(EnumPerformanceMode mode, PERF_MODE_PARAMS& params) {
    return guarded("QorAdapter::SetPerfModeParameters()", [&] {
        // The mode argument wins over the one inside the parameters. It is set in a copy, so the
        // caller's structure does not change.
        PERF_MODE_PARAMS wanted = params;
        wanted.mode = static_cast<std::uint8_t>(mode);
        return writeCall(*this, "RirSetPerfModeParams()", [&](void* open) { return RirSetPerfModeParams(open, &wanted); });
    });
}

// A refusal of the firmware names the parameter and what is wrong with it, in the list that comes back.
static Ret tunablesResult(const char* text, RIR_STATUS status, const RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST& list) {
    // Statuses outside this range, success among them, take the usual way; those inside come with
    // details in the list.
    if (status < RIR_STS_TUNABLE_FAILED || status > RIR_STS_TUNABLE_OUT_OF_RANGE) return apiResult(text, status);
    std::int32_t data[3];
    std::memcpy(data, list.parameters, sizeof data);
    QorErrorPrintf(__FILE__, __LINE__, "*** Error Tunable Command Failed: %s data1: %d data2: %d data3: %d rirStatus: %d ***", text,
                   data[0], data[1], data[2], int(status));
    Ret result;
    result.setErrorTunableError(data[0], data[1], data[2], static_cast<std::int32_t>(status));
    return result;
}

// The request about one profile.
static RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST listOf(EnumErrorTunableProfile profile) {
    // The upper limit keeps the narrowing below exact: 256 would turn into profile 0.
    if (profile < errorTunableAggressive || profile > UINT8_MAX) refused("error tunable profile", RIR_STS_TUNABLE_INVALID_PROFILE);
    RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST list{};
    list.profile = static_cast<std::uint8_t>(profile);
    return list;
}

Ret QorAdapter::getErrorTunableParam(EnumErrorTunableProfile profile, ERROR_TUNABLE_PARAM_STRUCT* params) {
    return guarded("QorAdapter::getErrorTunableParam()", [&] {
        if (!getFeature(featErrorTunable)) notSupported(noCapability, 0);
        RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST list = listOf(profile);
        if (!params) badParam("params==NULL", 0);
        // The list goes in by reference, so tunablesResult() sees what the call wrote into it.
        // With a copy, the order in which arguments are evaluated would matter.
        const Ret result = tunablesResult("RirGetErrorTunableParamList()", RirGetErrorTunableParamList(getAdapterHandle(), &list), list);
        if (result.getReturn() != retSuccess) return result;
        // The second word is the upper half: words 2 and 1 give 0x100000002. It is widened before
        // the shift, and the caller's structure is filled after success alone.
        params->mask = std::uint64_t{list.mask[1]} << 32 | list.mask[0];
        std::memcpy(params->values, list.parameters, sizeof params->values);
        return result;
    });
}

Ret QorAdapter::setErrorTunableParam(ERROR_TUNABLE_PARAM_STRUCT* params) {
    return guarded("QorAdapter::setErrorTunableParam()", [&] {
        if (!getFeature(featErrorTunable)) notSupported(noCapability, 0);
        if (!params) badParam("params==NULL", 0);
        RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST list{};
        const std::uint64_t mask = params->mask;
        list.mask[0] = static_cast<std::uint32_t>(mask);
        list.mask[1] = static_cast<std::uint32_t>(mask >> 32);
        // Takes its length from the list, whereas the getter takes it from the caller's structure.
        // The two arrays must therefore keep the same size.
        std::memcpy(list.parameters, params->values, sizeof list.parameters);
        // The temporary handle lives to the end of the full expression, so it stays open during
        // the call and the reading of its result.
        return tunablesResult("RirSetErrorTunableParams()", RirSetErrorTunableParams(WriteHandle(*this), &list), list);
    });
}

Ret QorAdapter::setErrorTunableProfile(EnumErrorTunableProfile profile) {
    return guarded("QorAdapter::setErrorTunableProfile()", [&] {
        if (!getFeature(featErrorTunable)) notSupported(noCapability, 0);
        // Only the profile is filled in; the mask and the parameters stay zero in this request.
        RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST list = listOf(profile);
        return tunablesResult("RirSetErrorTunableProfile()", RirSetErrorTunableProfile(WriteHandle(*this), &list), list);
    });
}
