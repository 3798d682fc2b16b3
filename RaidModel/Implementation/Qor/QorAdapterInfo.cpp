// What a controller says of itself: identity, state, battery, limits, and the capabilities that follow from its option words.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <initializer_list>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorRaidLevels.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Fields.h"
#include "storlib/layout/Change.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StringUtils.h"

using namespace rirProperty;

namespace {

// The top two bytes are major and minor, the lowest is the number after the dash; bits 8 to 15 are
// not shown. 0x07050021 gives "7.5-33". Zero means no version and gives an empty text.
std::string versionText(const RirRevision& revision) {
    if (!revision.external) return "";
    char text[32];
    std::snprintf(text, sizeof text, "%u.%u-%u", revision.external >> 24, revision.external >> 16 & 0xFF, revision.external & 0xFF);
    return text;
}

// The second word is the high one. If it is set, the low word is padded to eight digits, or its
// leading zeros would be lost: {0x1A, 0x2} gives "20000001A", while {0x1A, 0} gives "1A".
std::string serialText(const std::uint32_t (&words)[2]) {
    char text[32];
    if (words[1])
        std::snprintf(text, sizeof text, "%X%08X", words[1], words[0]);
    else
        std::snprintf(text, sizeof text, "%X", words[0]);
    return text;
}

// The values of the property record. A property that is not valid leaves the field as it was.
class Properties {
public:
    // Asks once for the whole record. If that fails, the record is cleared, so that nothing of a
    // partial answer is taken for a value.
    explicit Properties(QorAdapter& a) {
        if (!a.ask("RirGetAdapterProperties()", RirGetAdapterProperties(a.getAdapterHandle(), &record))) record = {};
    }

    bool valid(unsigned property) const { return record.valid(property); }
    // value(), at() and text() don't look at validity; the caller has to test valid() first, or
    // use setting() or read(), which do.
    std::uint32_t value(unsigned offset, unsigned width = 1) const { return record.value(offset, width); }
    const std::uint8_t* at(unsigned offset) const { return record.bytes + offset; }
    std::string text(unsigned offset, unsigned length) const { return deviceText(reinterpret_cast<const char*>(at(offset)), length); }

    // A property that can be set too, with all its values.
    template <class... Field>
    void setting(unsigned property, Field&... fields) const {
        // The fields are filled in the order of the property's rows, so the arguments must stand
        // in that order and must not outnumber the rows.
        if (!valid(property)) return;
        const PropertyRow* row = rowsOf(property).data();
        const auto next = [&] {
            // A mask of 0xFF means the whole value, even one wider than a byte, and is not
            // applied. Another mask is applied and shifted down: bits 0x0B with mask 0x0C give 8,
            // then 2.
            const std::uint32_t bits = value(row->offset, row->width), mask = row->mask;
            ++row;
            return mask == 0xFF ? bits : (bits & mask) >> std::countr_zero(mask);
        };
        ((fields = static_cast<Field>(next())), ...);
    }
    template <class Field>
    void read(unsigned property, Field& field, unsigned offset, unsigned width = 1) const {
        if (valid(property)) field = static_cast<Field>(value(offset, width));
    }

private:
    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE record{};
};

// Copies what can be set on the controller. For some properties validity is itself the
// information, as it tells whether the controller supports the setting.
void readSettings(AdapterData& a, const Properties& p) {
    a.sataNCQSupported = p.valid(nativeQueuing);
    a.pmStayAwakeDaysSupported = p.valid(stayAwake);
    FairnessParamDetails& weights = a.fairnessParameterDetails;
    p.setting(nativeQueuing, a.sataNCQEnabled);
    p.setting(cachePreservation, a.ddrCachePreservationEnabled);
    p.setting(statistics, a.StatisticDataCollectionEnabled);
    p.setting(taskPriority, a.defaultLDTaskPriority);
    p.setting(performance, a.performanceMode);
    p.setting(logSeverity, a.monitorLogSeverityLevel);
    p.setting(fairness, a.fairnessMode);
    // Four values of one property: their order must match the rows, as setting() can't notice a
    // swap.
    p.setting(fairnessWeights, weights.readIo256KTo512K, weights.writeIo256KTo512K, weights.readIoAbove512K, weights.writeIoAbove512K);
    p.setting(linkRate, a.globalMaxSASPhyLinkRate);
    p.setting(backgroundCheck, a.tesselBgCheckEnabled);
    p.setting(flushRate, a.tesselFlushAndFetchRate);
    p.setting(dirtyPages, a.dirtyPageThresholdValue);
    p.setting(balance, a.rBalanceFactor, a.wBalanceFactor);
    p.setting(stayAwake, a.pmStayAwakeStart, a.pmStayAwakeStop, a.pmStayAwakeMainEnabled, a.pmStayAwakeDays);
    p.setting(spinUp, a.pmSpinupLimitInternal, a.pmSpinupLimitExternal);
    const auto lacks = [&](unsigned property, UntoldSetting setting) { // then it saves none, and a replay elsewhere changes none
        // The bit is cleared as well as set, because untold may have been carried over from an
        // earlier snapshot by takeOverSettings().
        a.untold = p.valid(property) ? a.untold & ~setting : a.untold | setting;
    };
    lacks(spinUp, untoldSpinUp);
    lacks(flushRate, untoldFlushRate);
    lacks(dirtyPages, untoldDirtyPages);
    p.read(lanesPossible, a.transitModeWord, lanesInTransit, 4);

    p.setting(pbsi, a.pbsiConfig, a.pbsiSlaveAddr);
    // The two low bits are the frequency, and 2 or 3 means enabled; bit 3 is the clock stretch.
    // 0x0A gives frequency 2, enabled, with clock stretch.
    a.pbsiFrequency = a.pbsiConfig & 3;
    a.pbsiEnable = a.pbsiFrequency >= 2;
    a.pbsiClockStretch = a.pbsiConfig >> 3 & 1;

    p.setting(runtimeBios, a.runtimeBIOSEnabled);
    p.setting(arrayBbs, a.arrayBBSSupportEnabled);
    p.setting(drivesDuringPost, a.physicalDrivesDisplayedDuringPOSTEnabled);
    p.setting(backplane, a.backPlaneMode);
    p.setting(biosHalt, a.biosHaltMissingDriveCount);
    // Sixteen hex digits for the eight address bytes, and the terminator.
    char wwn[17] = "";
    // Eight bytes of 0xFF stand for no boot device. One byte that differs is enough for an
    // address.
    const bool hasBootDevice = p.valid(bootDevice) && std::any_of(p.at(124), p.at(132), [](std::uint8_t byte) { return byte != 0xFF; });
    if (hasBootDevice) StringUtils::sasAddrToStr(p.at(124), wwn, 8);
    // Assigned in either case, so that without a boot device the field becomes empty and keeps no
    // earlier address.
    a.bootDeviceWWN = wwn;
}

void readState(AdapterData& a, const Properties& p) {
    // Set before the read further down, which leaves it alone if the block is not valid.
    a.seepromVersionInFlash = 255; // not supported
    p.read(stateBlock, a.supportedPerformanceModes, 248, 4);
    p.read(stateBlock, a.maxCompiledMonitorLogSeverityLevel, 252);
    p.read(stateBlock, a.rescanMarker, 253);
    p.read(stateBlock, a.maxNumTesselAssignedDrives, 254);
    p.read(stateBlock, a.batTempWarning, 255);
    p.read(stateBlock, a.cpldVersionLoaded, 257);
    p.read(stateBlock, a.cpldVersionInFlash, 258);
    p.read(stateBlock, a.seepromVersionLoaded, 259);
    p.read(stateBlock, a.seepromVersionInFlash, 260);
    p.read(stateBlock, a.hostBusSpeed, 262, 2);
    // A speed of 0 is no answer and becomes kUnset, the same value that readIdentity() sets for a
    // controller without this block.
    if (!a.hostBusSpeed) a.hostBusSpeed = kUnset; // not told
    if (p.valid(stateBlock)) a.hardwareRevision = p.text(264, 16).c_str();

    // An invalid block counts as status 0, so both fields below then say that no unit is there.
    const std::uint32_t unitStatus = p.valid(stateBlock) ? p.value(256) : 0;
    a.blbuPresent = unitStatus != 0;
    a.blbuStatus = unitStatus ? static_cast<std::int32_t>(unitStatus) : blbuNotInstalled;

    // Temperatures are signed 16-bit values. Without the cast 0xFFF6 would arrive as 65526 instead
    // of -10.
    const auto temperature = [&](std::int32_t& field, unsigned offset) {
        if (p.valid(backupUnit)) field = static_cast<std::int16_t>(p.value(offset, 2));
    };
    p.read(backupUnit, a.buStatus, 292);
    p.read(backupUnit, a.buStorageStatus, 293);
    p.read(backupUnit, a.buFuelStatus, 294);
    p.read(backupUnit, a.buHealth, 295);
    temperature(a.buFuelPresentTemperature, 296);
    temperature(a.buFuelTemperatureThreshold, 298);
    temperature(a.buFuelLifeTimeMaxTemperature, 300);
    temperature(a.buFuelLifeTimeMinTemperature, 302);
    p.read(backupUnit, a.buFuelPresentVoltage, 304, 2);
    p.read(backupUnit, a.buFuelMaxVoltage, 306, 2);
    p.read(backupUnit, a.buFuelLifeTimeMaxVoltage, 308, 2);
    p.read(backupUnit, a.buFuelCurrentDraw, 310, 2);
    p.read(backupUnit, a.buFuelMaxCurrentDraw, 312, 2);
    p.read(backupUnit, a.buErrorCode, 314, 2);
    p.read(backupUnit, a.buFuelChargeLevel, 316, 2);
    p.read(backupUnit, a.buFuelLifeTimeEstimate, 318, 2);
    // text() does no check of its own, hence the test here.
    if (p.valid(backupUnit)) a.buFuelSerialNumber = p.text(320, 16).c_str();
}

// Tells four situations apart: no answer gives batteryNoInformation, an answer without a battery
// batteryNotInstalled, a battery whose state can't be read batteryStateUntold, and otherwise the
// state comes from NVRAM.
void readBattery(QorAdapter& a) {
    using namespace rirBattery;
    constexpr std::uint32_t reconditionRequired = 0x10;
    // Indexed by the state in NVRAM, from 0 for failed to 3 for optimal, so the order is fixed.
    static constexpr EnumBatteryStatus byState[] = {batteryFailed, batteryMaintenance, batteryDischarging, batteryOptimal};
    RIR_BATTERY_INFO battery{};
    RIR_NVRAM_INFO nvram{};
    void* const handle = a.getAdapterHandle();
    const bool reported = a.ask("RirBattery()", RirBattery(handle, 1, &battery), {QorAdapter::anyRefusal});
    // With the valid bits cleared, the capacities and the current below become 0.
    if (!reported) battery = {};
    a.batStatus = reported ? batteryNotInstalled : batteryNoInformation;
    // NVRAM is asked just when a battery is present, and its state is compared with the table's
    // size before it is used as an index.
    if (battery.valid & present)
        a.batStatus = a.ask("RirNvram()", RirNvram(handle, 0, &nvram), {QorAdapter::anyRefusal}) && nvram.batteryState < std::size(byState)
                          ? byState[nvram.batteryState]
                          : batteryStateUntold;
    a.batReconditionRequired = battery.status & reconditionRequired;
    a.batFullCapacity = battery.valid & fullCapacity ? battery.fullCapacity : 0;
    a.batRemainingCapacity = battery.valid & remainingCapacity ? battery.remainingCapacity : 0;
    // The record's value is scaled by ten: 25 becomes 250.
    a.batCurrentDraw = battery.valid & current ? battery.current * 10 : 0;
}

// The record is a 16-bit version followed by 16-bit limits without gaps, in the order of
// kExtendedLimits. The 46 bytes have room for 22 limits after the version.
void readExtendedLimits(AdapterData& a, const std::uint8_t (&data)[46]) {
    // The layout is known for version 1 alone. With another version the limits keep what they had.
    a.extendedLimitVersion = take<std::uint16_t>(data) == 1;
    if (!a.extendedLimitVersion) return;
    std::size_t at = 0;
    // The offset is raised before each read, so the first limit comes from byte 2, behind the
    // version.
    for (const ExtendedLimit& limit : kExtendedLimits) a.*limit.field = take<std::uint16_t>(data, at += 2);
}

// The levels that a controller has, and which of them it can expand or change into one another.
void deriveLevels(AdapterFeatures& features, std::uint32_t raidSupport, bool secondRaid6Table) {
    // For the two Reed-Solomon levels the support bit is not enough; the controller must have the
    // second RAID 6 table too.
    const auto supported = [&](const QorRaidLevel& row) {
        const bool reedSolomon = row.level == raidLevel6RS || row.level == raidLevel60RS;
        return (raidSupport & row.supportBit) && (!reedSolomon || secondRaid6Table);
    };
    // Applied to the target of a change and to expansion. A level refused here can still be the
    // source of a change to another level.
    const auto canBecome = [](const QorRaidLevel& row) { // the firmware takes no legs here
        return row.level != raidLevel50 && row.level != raidLevel60 && row.level != raidLevel60RS;
    };
    struct Change {
        const QorRaidLevel *source, *target;
        FeatureEnum feature;
    };
    // Built on the first call and shared by later ones. It may hold pairs of levels and their
    // capabilities, but nothing of a particular controller; that is tested in the loop below.
    static const auto changes = [&] { // their capabilities are found by name, which is too slow for each snapshot
        std::vector<Change> all;
        for (const QorRaidLevel& source : qorRaidLevels) {
            // A level paired with itself stands for expansion, and getOCEFeature() names its
            // capability.
            if (canBecome(source)) all.push_back({&source, &source, featureNamed(layout::getOCEFeature(source.level))});
            for (const QorRaidLevel& target : qorRaidLevels)
                if (canBecome(target)) all.push_back({&source, &target, featureNamed(layout::getRLMFeature(source.level, target.level))});
        }
        return all;
    }();
    // These loops switch capabilities on but not off, so the set must have been cleared before, as
    // readInformation() does.
    for (const QorRaidLevel& level : qorRaidLevels)
        if (supported(level)) features.setFeature(level.capability, 1);
    // A change counts just when the controller has both its source and its target level.
    for (const Change& change : changes)
        if (supported(*change.source) && supported(*change.target)) features.setFeature(change.feature, 1);
    features.setFeature(featRaidVolume, 1);
    features.setFeature(featExpand, 1);
}

// Maps option bits and valid properties to capabilities. It must run after deriveLevels(), whose
// results it reads for the cached levels.
void deriveFeatures(AdapterFeatures& features, const RIR_GENERAL_INFO2& info, const Properties& p) {
    // The bool turns a masked option bit into 0 or 1 before it reaches setFeature(). A false
    // condition writes 0, so where a capability is listed twice, the later line decides.
    const auto set = [&](bool on, std::initializer_list<FeatureEnum> list) {
        for (const FeatureEnum feature : list) features.setFeature(feature, on);
    };
    const std::uint32_t adapter = info.adapterOptions, supplement = info.rirSupportedOptions, supported = info.rirSupportedOptions2;
    // The newer pool excludes the older one: a controller that reports both gets
    // featTessel3Supported but not featTesselSupport.
    const bool tessel3 = supported & SUPP_NEWER_POOL;
    set(true, {featQuickInit, featBuildClear, featBuildNormal, featReadCacheChangeable, featCacheSupport, featDataScrubbing,
               featAutoRebuild, featFlashBios, featDownDrive, featATAPassThru, featMixedArrays, featSasProtectSataArrays,
               featSataProtectSasArrays, featForceOnline});
    set(supported & SUPP_NEWER_COMMANDS, {featFastInit, featNoBuild});
    set(adapter & OPT_64BIT_BLOCKS, {feat64BitLBA});
    set(adapter & OPT_ALARM, {featAlarmSupport});
    set(adapter & OPT_ENVIRONMENT, {featHeatSensor});
    set(supplement & FEAT_DRIVE_CACHE_POLICY, {featEnableHDDCache});
    set(supplement & FEAT_EXTENDED_COMMANDS,
        {featCopyBack, featCpldUpdate, featSeepromUpdateFeature, featUARTControlSupport, featDeleteContainerAll});
    set(supplement & FEAT_DRIVE_SETS, {featMultiInit});
    set(supplement & FEAT_CONTROLLER_CACHE_POLICY, {featGlobalPhysicalDevicesWriteCachePolicy});
    set(supplement & FEAT_VERIFY_PERIODS, {featBkgrndScrubInDays});
    set(supported & SUPP_POWER_MANAGEMENT, {featPowerManagement});
    set(supported & SUPP_DRIVE_PROTECTION, {featProtectUnprotect});
    set((supported & SUPP_OLDER_POOL) && !tessel3, {featTesselSupport});
    set(supported & SUPP_POOL_WRITE_CACHE, {featTesselWriteCacheSupport});
    set(supported & SUPP_EVENT_GROUPS, {featAifNotificationGrouping});
    set((info.raidOptions & jbodOption) && info.ownInterface, {featJBOD, featJBODDriver}); // others do not tell which drive is one
    set(p.valid(controllerMode), {featHBAMode});
    set(p.valid(controllerMode) && (supported & SUPP_LARGE_NUMBERS), {featSimpleVolumeMode});
    set(info.controllerMode == modeVantix, {featVantixSupport});
    set(p.valid(runtimeBios) || p.valid(arrayBbs) || p.valid(drivesDuringPost) || p.valid(backplane), {featCtrlASettings});

    set(tessel3, {featTessel3Supported, featTessel3NRWBCSupported, featTessel3PowerManagement, featTessel3ForceOnline});
    // Each cached level is paired with the plain level it needs.
    static constexpr std::pair<FeatureEnum, FeatureEnum> cached[] = {{featTessel3RaidSV, featSimpleVolume},
                                                                     {featTessel3Raid0, featRaid0},
                                                                     {featTessel3Raid1, featRaid1},
                                                                     {featTessel3Raid1E, featRaid1E},
                                                                     {featTessel3Raid5, featRaid5}};
    for (const auto& [cachedLevel, level] : cached) set(tessel3 && features.getFeature(level), {cachedLevel});

    set(p.valid(cachePreservation), {featDDRCachePreservation});
    set(p.valid(statistics), {featAdapterStats, featAdapterStatsDataCollectionMode});
    set(p.valid(clearStatistics), {featAdapterStatsResetCounters});
    set(p.valid(taskPriority), {featDefaultLDTaskPriority});
    set(p.valid(performance), {featPerformanceMode, featUserdefinedSPM});
    set(p.valid(fairness), {featFairnessParamSupport});
    set(p.valid(linkRate), {featGlobalMaxSASPhyLinkRate});
    set(p.valid(flushRate), {featTesselFlushAndFetchRate});
    set(p.valid(balance), {featTesselRWFactor});
    set(p.valid(pbsi), {featPBSISupport});
    set(p.valid(stateBlock), {featSeepromVersion});
    set(p.valid(backupUnit),
        {featSuperCapManager, featSuperCapTempThreshold, featSuperCapLifeEstimation, featSupportDiagnosticTest, featGreenBackupCommand});
    set(p.valid(deviceRecord), {featFWRawBlink, feat4KSupport, featPhysicalDeviceTemperatureSupport, featPhysicalDriveMaxSpeed});
    set(p.valid(smpCommand), {featSMPPassthrough});
    set(p.valid(internalLogs), {featControllerLogExtract});
    set(p.valid(phyReadout), {featSerdesDfeInfoCommand});
    set(p.valid(secureErase), {featSecureErase});
}

} // namespace

// Carries over values that readInformation() and askState() set just when the controller tells
// them, so that a query that fails now doesn't lose an earlier answer. It belongs before
// readInformation(); afterwards it would overwrite fresh values with old ones.
void QorAdapter::takeOverSettings(const QorAdapter& earlier) {
    using D = AdapterData;
    // untold has to go along with the values, since its bits say which of them were never told.
    copyFields<D>(*this, earlier, &D::untold, &D::autoFailoverEnabled, &D::copyBackEnabled, &D::dataScrubbingActive, &D::dataScrubRate,
                  &D::tesselDirty, &D::sasHDCacheMode, &D::sataHDCacheMode, &D::globalPhysicalDevicesWriteCachePolicy);
}

// Fills the snapshot of one controller. The general information and the property record come
// first, the capabilities are derived from them, and then the readers of the single areas run. The
// order matters: several steps read what an earlier one has set.
void QorAdapter::readInformation() {
    StorDebugTracer trace(storLibQor, 0x20, "QorAdapter::readInformation()");
    void* const open = getAdapterHandle();
    constexpr std::uint32_t propertiesOnly = 1; // RirStartGetConfig has just read the rest
    // The failure is noted under Unread::mode, and needsTakeable() asks for that before it lets a
    // drive be taken.
    if (!ask("RirGetGeneralInformation2Ex()", RirGetGeneralInformation2Ex(open, 0, &info, propertiesOnly), {}, Unread::mode))
        RirGetGeneralInformation2(open, &info, propertiesOnly); // what it said last
    const Properties properties(*this);
    // Needed before deriveLevels(), which gets bit 0 of the flags as the sign of the second RAID 6
    // table. Without a context the options stay as they were.
    if (const auto context = UtilGetContextFromHandle(open)) raid6Options = context->raid6;

    // Clears the capabilities of an earlier reading; deriveLevels() and askState() merely add to
    // the set.
    features->setAll(0);
    deriveLevels(*features, info.raidSupport, raid6Options.flags & 1);
    deriveFeatures(*features, info, properties);

    // Must come before readState(): this sets hostBusSpeed to kUnset, and the other order would
    // wipe out the speed just read.
    readIdentity();
    readSettings(*this, properties);
    readState(*this, properties);
    readBattery(*this);
    readLimits();

    if (properties.valid(stateBlock)) fruPartNumber = properties.text(280, 12);
    constexpr std::uint32_t managed = 3, awake = 4;
    // Uses pmStayAwakeMainEnabled, which readSettings() has filled above. The result is 0 without
    // the property, 3 with it, and 7 if stay-awake is on.
    pmFlags = properties.valid(stayAwake) ? managed | (pmStayAwakeMainEnabled ? awake : 0) : 0;

    const std::uint32_t policy = info.deviceCachePolicy; // bit 1 SATA, bit 0 SAS: on
    const bool isTold = policy != untoldCachePolicy;
    // Three cases: no support is stated as such, a policy that was told is decoded, and one that
    // was not told leaves the earlier modes. Policy 2 gives SATA write-back and SAS write-through.
    if (!getFeature(featEnableHDDCache)) {
        sataHDCacheMode = sasHDCacheMode = driveCacheNotSupported;
    } else if (isTold) {
        sataHDCacheMode = policy & 2 ? driveWriteBack : driveWriteThrough;
        sasHDCacheMode = policy & 1 ? driveWriteBack : driveWriteThrough;
    }
    // Byte 213 equal to 1 means that drives have cache policies of their own, which outweighs the
    // common policy.
    const bool ownPolicies = properties.valid(cachePerDrive) && properties.value(213) == 1;
    if (getFeature(featGlobalPhysicalDevicesWriteCachePolicy) && (isTold || ownPolicies)) {
        // Policies 1 and 2 treat SAS and SATA differently, so no single global value fits and they
        // count as drive specific. 3 is on for both, 0 off for both.
        globalPhysicalDevicesWriteCachePolicy = ownPolicies || policy == 1 || policy == 2 ? globalWriteCacheDriveSpecific
                                                : policy == 3                             ? globalWriteCacheEnabled
                                                                                          : globalWriteCacheDisabled;
    }
    // Comes last because it relies on the capabilities and on info, and adds capabilities that
    // show just by a query being answered.
    askState();
}

void QorAdapter::readIdentity() {
    const auto version = [](const RirRevision& revision, auto& text, std::uint32_t& build) {
        text = versionText(revision).c_str();
        build = revision.build;
    };
    setTypeText(info.adapterTypeText);
    serialNumber = serialText(info.serialNumber).c_str();
    // Tested as a pair: if either word is set, the number from the enumeration stays.
    if (!serialNum0 && !serialNum1) { // it did not answer the enumeration
        serialNum0 = info.serialNumber[0];
        serialNum1 = info.serialNumber[1];
    }
    longSerialNum = info.rirSupportedOptions & FEAT_MANUFACTURING_SERIAL ? info.longSerialNumber : 0;
    version(info.firmwareRevision, firmwareVersion, firmwareBuildNum);
    version(info.miniportDriverRevision, driverVersion, driverBuildNum);
    version(info.biosRevision, biosVersion, biosBuildNum);
    version(info.bootRevision, firmwareBootVersion, fwBootBuildNum);
    const RirRevision &flash = info.flashFirmwareRevision, &running = info.firmwareRevision;
    // Firmware counts as staged if the flash holds a version and differs from the running one in
    // version or build. The same version with another build is therefore staged too.
    const bool staged = flash.external && (flash.external != running.external || flash.build != running.build);
    // If nothing is staged, an empty revision clears both the text and the build.
    version(staged ? flash : RirRevision{}, stagedFwVersion, stagedBuildNum);
    buildNum = rirBuild;

    // Remains the answer if the controller refuses the query.
    RIR_CODE_VERSION_STATUS match = RIR_VERSION_UNKNOWN;
    ask("RirGetVersionStatus()", RirGetVersionStatus(getAdapterHandle(), &match), {anyRefusal});
    versionMatchStatus = match;
    // A negative slot is unknown. physicalSlot then shows kUnset, while pciDevice below falls back
    // to 0.
    physicalSlot = info.pciSlot < 0 ? static_cast<std::int32_t>(kUnset) : info.pciSlot;
    pciBus = info.pciBus < 0 ? 0 : info.pciBus;
    pciDevice = info.pciSlot < 0 ? 0 : info.pciSlot;
    RIR_PCI_IDS ids{};
    // Cleared on failure, so that the four ids below are 0 and not parts of an answer.
    if (!ask("RirGetPCIIds()", RirGetPCIIds(getAdapterHandle(), &ids), {anyRefusal})) ids = {};
    pciVendorID = ids.vendor;
    pciDeviceID = ids.device;
    pciSubVendorID = ids.subVendor;
    pciSubDeviceID = ids.subDevice;
    hostBusType = info.hostBusKnown ? hostBusPCIe : hostBusUnknown;
    hostBusLinkWidth = info.hostBusKnown ? info.hostLinkWidth : static_cast<std::int32_t>(kUnset);
    hostBusSpeed = kUnset;
    // The count comes from onBoardExpanders, so info.expanderAddresses must have at least as many
    // entries.
    for (std::uint32_t i = 0; i < onBoardExpanders.size(); ++i) setOnBoardExpandersWWN(i, info.expanderAddresses[i]);
    processorClockSpeedInMhz = static_cast<std::int32_t>(info.processorClock);
    rirOemId = info.rirOemId;
    rirSupportedOptions2 = info.rirSupportedOptions2;
}

// One number of the controller often serves several fields, since it has one limit for a group of
// levels. All members of such a group change together.
void QorAdapter::readLimits() {
    maxTopLevelLogicalDrives = info.hostVisibleDrives;
    maxLogicalDrives = maxArrays = maxSpannedArrays = static_cast<std::int32_t>(info.hostVisibleDrives);
    maxSimpleVolumes = info.extendedHostVisibleDrives;
    maxLogicalDriveMembers = maxRaid10Members = info.maxMembers;
    maxRaidVolumeMembers = maxSpannedVolumeMembers = info.maxVolumeMembers;
    maxRaid0Members = maxRaid1EMembers = info.maxStripeMembers;
    maxRaid5Members = maxRaid5EEMembers = maxRaid6Members = info.maxRaid5Members;
    // Divided by 1024 for the field: 65536 becomes 64. A remainder is dropped.
    minStripeSize = static_cast<std::int32_t>(info.smallestStripe / 1024);
    maxStripeSize = static_cast<std::int32_t>(info.largestStripe / 1024);
    maxChannels = static_cast<std::int32_t>(info.busCount);
    maxID = static_cast<std::int32_t>(info.highestTarget);
    maxDevicesPerArray = static_cast<std::int32_t>(info.maxMembers);
    // This and the next four are fixed here and not asked of the controller.
    maxControllers = 16;
    maxConfiguredDrives = 256;
    maxGlobalSpares = 64;
    maxDedicatedSparesPerLogicalDrive = 64;
    maxJBODs = 256;
    maxPassthroughBufferSize = info.largestPassthrough[1];
    // Comes last, so that a limit named in kExtendedLimits wins over a value set above.
    if (info.ownInterface) readExtendedLimits(*this, info.extendedLimits); // others may keep anything there
}

// What has a query of its own. One that fails leaves the field as it was.
void QorAdapter::askState() {
    void* const open = getAdapterHandle();
    const auto answered = [&](const char* call, RIR_STATUS status) { return ask(call, status, {anyRefusal}); };
    std::uint32_t enabled = 0;
    constexpr std::uint32_t askAlarm = 0;
    // The query's own success decides first: without an answer the alarm is not available,
    // whatever enabled holds.
    alarmState = !answered("RirAlarm()", RirAlarm(open, askAlarm, &enabled)) ? alarmNotAvailable : enabled ? alarmOn : alarmOff;
    functionalMode = static_cast<EnumFunctionalMode>(info.controllerMode);
    controllerModeSupportsTessel = functionalMode == modeRaidExposeRaw || functionalMode == modeRaidHideRaw;
    // Through a signed 16-bit type, as for the backup unit, so that temperatures below zero keep
    // their sign.
    heatSensorTemperature = static_cast<std::int16_t>(info.temperature);
    heatSensorThresholdLo = static_cast<std::int16_t>(info.lowTemperatureLimit);
    heatSensorThresholdHi = static_cast<std::int16_t>(info.highTemperatureLimit);

    // Clears the untold bit when the query was answered. A failure doesn't set it, so a value told
    // earlier still counts as told.
    const auto tells = [&](UntoldSetting setting, const char* call, RIR_STATUS status) {
        const bool told = answered(call, status);
        if (told) untold &= ~setting;
        return told;
    };
    std::uint32_t on = 0;
    // The call is an argument and has finished before the condition is decided, so on is read
    // after it was filled. The copy-back query below reuses the variable in the same way.
    if (tells(untoldFailover, "RirGetAutomaticFailover()", RirGetAutomaticFailover(open, &on))) autoFailoverEnabled = on != 0;
    // A controller without copy-back has nothing to tell, so the setting doesn't count as untold.
    if (!getFeature(featCopyBack)) untold &= ~untoldCopyBack;
    if (getFeature(featCopyBack) && tells(untoldCopyBack, "RirGetCopyback()", RirGetCopyback(open, &on))) copyBackEnabled = on != 0;
    RIR_BG_VERIFY_INFO verify{};
    RIR_BG_VERIFY_PARAMS period{};
    if (tells(untoldScrub, "RirVerifyContainerGetInfo2()", RirVerifyContainerGetInfo2(open, &verify, &period)))
        dataScrubbingActive = verify.running != 0;
    // Judged by the value and not by the status, with a bit of its own: the controller may tell
    // that scrubbing runs but not its period.
    if (period.days) { // else the controller does not tell it
        dataScrubRate = period.days;
        untold &= ~untoldScrubRate;
    }

    const bool tessel3 = getFeature(featTessel3Supported);
    if (tessel3 || getFeature(featTesselWriteCacheSupport)) {
        // Here the status itself is the answer. Dirty and clean set the field; another status
        // leaves the earlier value.
        const RIR_STATUS status = RirHasDirtyData(open);
        answered("RirHasDirtyData()", status);
        if (status == RIR_STS_TESSEL_DIRTY || status == RIR_STS_TESSEL_CLEAN) tesselDirty = status == RIR_STS_TESSEL_DIRTY;
    }
    TesselFeatures tessel{};
    // The query is sent just to controllers with the newer pool. Without an answer the capacity is
    // 0.
    tesselCapacitySupported = tessel3 && answered("RirGetTesselFeatures()", RirGetTesselFeatures(open, &tessel));
    tesselCapacity = tesselCapacitySupported ? tessel.maxCacheSize : 0;

    RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST tunables{};
    if (answered("RirGetErrorTunableProfileID()", RirGetErrorTunableProfileID(open, &tunables))) {
        // No option bit is consulted for this capability; the answered query is the proof of it.
        setFeature(featErrorTunable, 1);
        errorTunableProfileID = static_cast<EnumErrorTunableProfile>(tunables.profile);
    }
    // The numbers are not used. The call needs places for them, and its success alone sets the
    // capability.
    std::uint32_t history[5] = {};
    if (answered("RirGetSmartHistoryBufferStatus()",
                 RirGetSmartHistoryBufferStatus(open, &history[0], &history[1], &history[2], &history[3], &history[4])))
        setFeature(featSmartHistoryLog, 1);
}
