// The view of a controller: one instance that carries the properties of several classes side by side, each under its prefix.
#include "CIM_Providers/cache/ControllerView.h"

#include <algorithm>
#include <string>
#include <vector>

#include "CIM_Providers/cache/DiskView.h"
#include "CIM_Providers/cache/JobView.h"
#include "CIM_Providers/cache/LogicalDriveView.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/cache/SettingView.h"
#include "CIM_Providers/os/WYXLog.h"
#include "RaidLib/Snapshots.h"
#include "RaidLib/StorLibPlugin.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorSASConnector.h"
#include "RaidModel/Implementation/Qor/QorSASPhy.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Features.h"
#include "storlib/util/Progress.h"

using qor::cim::fwf::CIMInstance;
using std::string;
using std::vector;

namespace {

// Gathers what is known of one controller into a single view. updateAdapterinfo is the way in: it
// takes the adapter from the present snapshot, writes identity and state even if there is none,
// and lets readAdapter add the other sections when the controller answers. Each section reads the
// adapter and appends to the same view; what a controller does not support is mostly left out
// rather than written as zero. Settings, drives, logical drives and jobs are refreshed by other
// views, which are handed the adapter alone.
constexpr const char* maker = "Velmora";

// Without an adapter the state is unknown. The card, the system and the port controller all take
// their state from here, so they cannot contradict each other.
CimState stateOf(const Adapter* a) {
    if (!a) return cimUnknown;
    switch (a->getAdapterStatus()) {
        case controllerOptimal:
            return cimOk;
        case controllerInaccessible:
            return cimFailed;
        default:
            // Other codes are passed on above 0x8000, which keeps them apart from the standard
            // values: a code of 5 that has no case here would become 0x8005, with health 0.
            return {static_cast<u16>(a->getAdapterStatus() + 0x8000), 0};
    }
}

// What is known of a controller that does not answer. An object with a key that only the controller can tell is not among it.
void setInfoFromRirEnum(u32 n, const Adapter* a, View& v) {
    // The adapter may be null here. It is used only through stateOf, which allows that; everything
    // else comes from the number n. Keep it so, or a controller that is missing from the snapshot
    // can no longer be shown.
    const string name = controllerName(n), card = "qor_" + std::to_string(n);
    const CimState state = stateOf(a);
    v.add<string>("CSCreationClassName", systemClass, Key::object);
    v.add<string>("CSName", name, Key::object);
    v.add<string>("CSNameFormat", "Other");
    v.add<string>("CSElementName", "Controller_" + std::to_string(n));
    v.add<vector<u16>>("CSDedicated", {3});
    v.add<u16>("CSControllerNumber", n);
    v.add<string>("CDTag", card, Key::view);
    v.add<string>("CDElementName", card);
    v.add<string>("CDCreationClassName", "QOR_Card", Key::view);
    v.add<bool>("CDHostingBoard", false);
    v.add<u16>("CDPackageType", 9);
    v.add<string>("CDManufacturer", maker);
    v.add<vector<u16>>("CSOperationalStatus", {state.operational});
    v.add<u16>("CSHealthState", state.health);
}

void updatePortControllerDetails(const Adapter& a, View& v) {
    const CimState state = stateOf(&a);
    addDeviceKeys(v, "PC", a.getAdapterID(), "QOR_PortController", controllerName(a.getAdapterID()), Key::view);
    v.add<u16>("PCControllerType", 1);
    v.add<string>("PCOtherControllerType", "SAS");
    v.add<vector<u16>>("PCOperationalStatus", {state.operational});
    v.add<u16>("PCHealthState", state.health);
    v.add<u16>("PCProtocolSupported", 1);
}

void updateAlarmDetails(const Adapter& a, View& v) {
    addDeviceKeys(v, "AD", a.getAdapterID(), "QOR_AlarmDevice", controllerName(a.getAdapterID()), Key::view);
    v.add<bool>("ADVisibleAlarm", false);
    // The one alarm state is given twice: as a truth value, where anything but 0 is true, and
    // below as the number itself.
    v.add<bool>("ADAudibleAlarm", a.getAlarmState());
    v.add<u16>("ADAlarmState", a.getAlarmState());
}

// Some capabilities have no name for clients.
string getFeatString(int feature) {
    constexpr int unnamed[] = {featMorphRaid50ToRaid6, featAifNotificationGrouping, featGreenBackupCommand, featPBSISupport,
                               featFairnessParamSupport};
    // This is a copy, so the change of the first letter below does not reach the shared table. The
    // index must be below featMaxIndex, as it is in insertFeatInfo.
    string name = FeatureStrings[feature];
    // The test for an empty name also protects the write to name[0] below, which needs at least
    // one character.
    if (name.empty() || std::ranges::find(unnamed, feature) != std::end(unnamed)) return "unknown";
    // Only the first letter is replaced: a name such as "featX" would become "FeatX".
    name[0] = 'F';
    return name;
}

void insertFeatInfo(const Adapter& a, View& v) {
    vector<string> names;
    vector<u32> values;
    // Both arrays get one element per feature, so name and value belong together by index.
    // Features without a name stay in as "unknown"; leaving them out would shift all that follow
    // away from their feature number.
    for (int feature = 0; feature < featMaxIndex; ++feature) {
        names.push_back(getFeatString(feature));
        values.push_back(static_cast<u32>(a.getFeature(FeatureEnum(feature))));
    }
    v.add<vector<string>>("CSfeatPropNames", names);
    v.add<vector<u32>>("CSfeatPropValues", values);
}

// One element for each lane of a connector.
void updateSasConnectorInformation(QorAdapter& a, View& v) {
    // Without the connector map only this section is missing; readAdapter goes on with the next
    // one.
    if (!(a.rirSupportedOptions2 & SUPP_CONNECTOR_MAP)) return void(WyxLogMsg(logError, "[OXUIF] SAS connector map not supported!"));
    // The lanes are collected once and used for every column, so element i of each array describes
    // the same lane. A new column must use this list too, or the arrays no longer match.
    const auto lanes = each<QorSASConnector>(&a);
    const string n = std::to_string(a.getAdapterID());
    v.column<string>("SPSystemCreationClassName", lanes, systemClass);
    v.column<string>("SPCreationClassName", lanes, "QOR_SASInitiatorPort");
    v.column<string>("SPSystemName", lanes, controllerName(a.getAdapterID()));
    // Controller 1, address A and device 4 give "1_A_4". The device number keeps lanes apart that
    // share an address.
    v.column<string>("SPDeviceID", lanes,
                     [&](auto* lane) { return n + "_" + lane->SASaddress.c_str() + "_" + std::to_string(lane->devID); });
    v.column<u16>("SPEnabledDefault", lanes, 2);
    v.column<u16>("SPEnabledState", lanes, 5);
    v.column<string>("SPPermanentAddress", lanes, [](auto* lane) { return lane->SASaddress.c_str(); });
    v.column<u16>("SPPortType", lanes, 95);
    v.column<u16>("SPOperationalStatus", lanes, 2);
    v.column<u16>("SPUsageRestriction", lanes, 3);
    v.column<u16>("SPRequestedState", lanes, 12);
    v.column<string>("SPName", lanes, [](auto* lane) { return lane->connectorName.c_str(); });
    v.column<u16>("SPConnectorType", lanes, &SASConnector::connectorType);
    v.column<u16>("SPPhyID", lanes, &SASConnector::phyID);
    // The cast gives the name the same 16-bit number that SPPhyID shows.
    v.column<string>("SPElementName", lanes, [](auto* lane) { return "Port " + std::to_string(static_cast<u16>(lane->phyID)); });
    v.column<u16>("SPLaneId", lanes, &SASConnector::laneID);
    v.column<u16>("SPConnectorID", lanes, &SASConnector::connectorID);
    v.column<bool>("SPRAIDCapable", lanes, &SASConnector::bRAIDCapable);
    v.column<bool>("SPHBACapable", lanes, &SASConnector::bHBACapable);
    v.column<u16>("SPFunctionalMode", lanes, &SASConnector::functionalMode);
    v.column<bool>("SPTransitMode", lanes, &SASConnector::bTransitMode);
    v.column<u16>("SPDevID", lanes, &SASConnector::devID);
}

// The controller's own phys, then those of its SAS drives.
void updateSASPhyInfo(Adapter& a, View& v) {
    // If either number is 0, the whole section is left out instead of being written with empty
    // arrays.
    if (a.maxSasPorts == 0 || a.maxNumPhy == 0) return;
    const auto phys = each<QorSASPhy>(&a);
    const string n = std::to_string(a.getAdapterID());
    v.column<u16>("IPAttachedDeviceType", phys, &SASPhy::attachedDeviceType);
    v.column<string>("IPCreationClassName", phys, "QOR_InitiatorSASPhy");
    // The phys of a wide port share one SAS address, so the address alone would not be unique; the
    // phy number is added for that.
    v.column<string>("IPDeviceID", phys, [&](auto* phy) { return n + "_" + phy->getSASAddress() + "_" + std::to_string(phy->getPhyID()); });
    v.column<string>("IPSystemCreationClassName", phys, systemClass);
    v.column<string>("IPSystemName", phys, controllerName(a.getAdapterID()));
    v.column<u64>("IPHardwareMinimumPhysicalLinkRate", phys, &SASPhy::hwMinPhyLinkRate);
    v.column<u64>("IPHardwareMaximumPhysicalLinkRate", phys, &SASPhy::hwMaxPhyLinkRate);
    v.column<u64>("IPProgrammedMinimumPhysicalLinkRate", phys, &SASPhy::progMinPhyLinkRate);
    v.column<u64>("IPProgrammedMaximumPhysicalLinkRate", phys, &SASPhy::progMaxPhyLinkRate);
    v.column<u64>("IPNegotiatedPhysicalLinkRate", phys, &SASPhy::negPhyLinkRate);
    v.column<string>("IPAttachedSASAddress", phys, [](auto* phy) { return phy->attachedSASaddress.c_str(); });
}

void updateTargetPort(const QorAdapter& a, View& v) {
    // The key is the physical slot, not the controller's name as for the port controller and the
    // alarm.
    addDeviceKeys(v, "DA", a.getAdapterID(), "QOR_DATargetPort", std::to_string(a.getPhysicalSlot()), Key::view);
    v.add<u16>("DAUsageRestriction", 2);
    v.add<u16>("DAPortType", 94);
    v.add<u32>("DASlotNumber", a.getPhysicalSlot());
    v.add<u32>("DAPCIDeviceID", a.pciDeviceID);
    v.add<u32>("DAPCISubSysDeviceID", a.pciSubDeviceID);
    v.add<u32>("DAPCISubSysVendorId", a.pciSubVendorID);
    v.add<u32>("DAPCIVendorID", a.pciVendorID);
}

void updateProduct(const QorAdapter& a, View& v) {
    // The vendor in this text is the one the device reports, while PRDVendor and CDManufacturer
    // carry the fixed maker, so the two can differ. The card's model and the product's name are
    // the same text.
    const string product = string(a.getDeviceVendor()) + " " + a.getDeviceName();
    v.add<string>("PRDElementName", "qor_" + std::to_string(a.getAdapterID()));
    v.add<string>("PRDName", product, Key::view);
    v.add<string>("CDModel", product);
    v.add<string>("PRDIdentifyingNumber", a.getSerialNumString(), Key::view);
    v.add<string>("CDSerialNumber", a.getSerialNumString());
    v.add<string>("CDSKU", a.getSerialNumString());
    v.add<string>("PRDVendor", maker, Key::view);
    v.add<string>("PRDVersion", a.getFirmwareVersion(), Key::view);
    // True when the text has at least one character. The pointer is read without a test, so the
    // getter must not return null.
    v.add<bool>("CDCanBeFRUed", *a.getVpdFruPn() != 0);
}

void readRirGeneralInfo(QorAdapter& a, View& v) {
    // Any value but 0 counts as support. The properties behind this test are missing without the
    // feature, so a client can tell "not supported" from a real 0 or false.
    const auto has = [&](FeatureEnum feature) { return a.getFeature(feature) != 0; };
    insertFeatInfo(a, v);
    v.add<u16>("CSPhysicalSlot", a.getPhysicalSlot());
    v.add<u64>("CSInstalledMemSize", a.getInstalledMemory());
    v.add<u64>("CSCacheMemSize", a.getCacheMemory());
    v.add<u32>("CSOemId", a.rirOemId);
    v.add<bool>("CSNCQStatus", a.isSataNCQEnabled());
    v.add<bool>("CSDDRPreservedCacheStatus", a.IsDDRCachePreservationEnabled());
    v.add<u16>("CSDDRCacheState", a.getDDRCacheState());
    v.add<u16>("CSDDRCachePreservedTotalPercentage", a.ddrCachePreservedTotalPercentage);
    if (has(featHeatSensor)) {
        v.add<u16>("CSControllerTemparature", a.heatSensorTemperature);
        v.add<u16>("CSControllerTemparatureLo", a.heatSensorThresholdLo);
        v.add<u16>("CSControllerTemparatureHi", a.heatSensorThresholdHi);
    }
    v.add<u32>("CSDefLDTaskPriority", a.getDefaultLDTaskPriority());
    v.add<u16>("CSPerfMode", a.getPerformanceMode());
    v.add<u16>("CSFuncMode", a.getFunctionalMode());
    v.add<u32>("CSSuppPerfMode", a.supportedPerformanceModes);
    v.add<u16>("CSSASWriteCacheMode", a.sasHDCacheMode);
    v.add<u16>("CSSATAWriteCacheMode", a.sataHDCacheMode);
    // A setting that the adapter does not know gets no property, since a plain false would look
    // like an answer. Copy back below needs both: the feature and a known value.
    if (a.knows(untoldFailover)) v.add<bool>("CSAutomaticFailOver", a.IsAutoFailoverEnabled());
    if (has(featCopyBack) && a.knows(untoldCopyBack)) v.add<bool>("CSCopyBack", a.IsCopyBackEnabled());
    v.add<bool>("CSStatsDataCollectionEnabled", a.isStatisticDataCollectionEnabled());
    v.add<string>("CSControllerWWN", a.getControllerWWN());
    if (has(featGlobalPhysicalDevicesWriteCachePolicy))
        v.add<u8>("CSGlobalPhysicalDevicesWriteCachePolicy", a.getGlobalPhysicalDevicesWriteCachePolicy());
    if (has(featGlobalMaxSASPhyLinkRate)) v.add<u8>("CSGlobalMaxSASPhyLinkRate", a.getGlobalMaxSASPhyLinkRate());
    v.add<u16>("CSMaxSimpleVolume", a.getMaxSimpleVolumes());
    v.add<u32>("CSTransitMode", a.transitModeWord);
    v.add<u16>("CSExtendedLimitVersion", a.extendedLimitVersion);
    v.add<u32>("CSMaxPassthroughBufferSize", a.getMaxPassthroughBufferSize());
}

void updatePowerManagement(const QorAdapter& a, View& v) {
    // This looks at one bit only: flags of 6 (binary 110) give true, flags of 3 (binary 011) give
    // false.
    v.add<bool>("CSStayAwakeStatus", a.pmFlags & 4);
    v.add<u16>("CSStayAwakeStart", a.getPMStayAwakeStart());
    v.add<u16>("CSStayAwakeStop", a.getPMStayAwakeEnd());
    v.add<bool>("CSStayAwakeDaysSupported", a.pmStayAwakeDaysSupported);
    v.add<u8>("CSStayAwakeEnabledDays", a.getPMStayAwakeDays());
    v.add<u32>("CSStayAwakeMainEnabled", a.isPMStayAwakeMainEnabled());
    v.add<u16>("CSInternalSpinUpLimit", a.getPMSpinupInternalLimit());
    v.add<u16>("CSExtSpinUpLimit", a.getPMSpinupExternalLimit());
}

// 1: checks run in the background; 2: one runs that somebody started.
u8 coherencyCheckStatus(const Adapter& a, LogicalDrive& drive) {
    // The background check wins: if it is on, the drive's tasks are not even asked for.
    if (a.isTesselBgCheckEnabled()) return 1;
    ProgressCollection tasks;
    // The drive's progress is fetched first, as the size means something only after that. A failed
    // call and an empty list both give 0, and the way out here ensures that task 0 exists below.
    if (drive.getProgress(tasks) != Ret() || tasks.getSize() == 0) return 0;
    // Only the first task counts. A coherency check in second place, or one that is first but not
    // in progress, gives 0.
    const Progress& first = tasks.getProgress(0);
    return first.getType() == taskCoherencyCheck && first.getStatus() == taskStateInProgress ? 2 : 0;
}

void updateSsdCache(Adapter& a, View& v) {
    // These two counts are written for every controller; with featTesselSupport they appear again
    // below under other names, in 16 bits.
    v.add<u64>("CSMaxNumDrives", a.maxNumTesselAssignedDrives);
    v.add<u64>("CSNumDrives", a.numTesselAssignedDrives);
    if (a.getFeature(featTessel3Supported) > 0) {
        v.add<bool>("CSTesselDirtyStatus", a.tesselDirty);
        const auto drives = each<LogicalDrive>(&a, true);
        // The search runs from the end, so of several such drives the last one decides: with A,
        // T1, B, T2, where the T drives match, it is T2. If none matches, the status is left out.
        const auto last = std::find_if(drives.rbegin(), drives.rend(), [](auto* drive) { return drive->getIsTessel(); });
        if (last != drives.rend()) v.add<u8>("CSTesselBgCoherencyCheckStatus", coherencyCheckStatus(a, **last));
    }
    v.add<bool>("CSPirelReadCachePoolSizeSupported", a.tesselReadCachePoolSizeSupported);
    if (a.getFeature(featTesselSupport) != 0) {
        v.add<u16>("CSNoOfPlirDrives", a.numTesselAssignedDrives);
        v.add<u16>("CSNoOfMaxPlirDrives", a.maxNumTesselAssignedDrives);
        // The size is given as text. If the adapter does not support it, the text is "0", whatever
        // the field holds.
        v.add<string>("CSPirelReadCachePoolSize", std::to_string(a.tesselReadCachePoolSizeSupported ? a.tesselReadCachePoolSize : 0));
    }
    // Either feature is enough for the rate.
    if (a.getFeature(featTesselFlushAndFetchRate) != 0 || a.getFeature(featTessel3Supported) != 0)
        v.add<u16>("CSPirelCacheFetchRate", a.getTesselFlushAndFetchRate());
    v.add<bool>("CSControllerModeSupportsTessel", a.controllerModeSupportsTessel);
}

vector<string> driveCounts(const Raid6Options& options, const Raid6Geometry (&entries)[32]) {
    vector<string> texts;
    // The count comes from the controller and may be larger than the table, so the loop stops at
    // its 32 entries: a count of 40 gives 32 texts, a count of 0 an empty array.
    for (u32 i = 0; i < std::min<u32>(options.count, std::size(entries)); ++i) {
        const Raid6Geometry& e = entries[i];
        // An entry with byte0 8, parity 2 and data 6 becomes "8,2,6". Clients have to split the
        // text in this order.
        texts.push_back(std::to_string(e.byte0) + "," + std::to_string(e.parity) + "," + std::to_string(e.data));
    }
    return texts;
}

void readAdapterOptions(const QorAdapter& a, View& v) {
    // For the limits that the adapter keeps by number. Others have a getter or a field of their
    // own and are added directly, so both forms are mixed below.
    const auto limit = [&](const char* name, Limit number) { v.add<u16>(name, a.getLimit(number)); };
    v.add<u16>("CSMaxTopLevelLDs", a.getMaxTopLevelLogicalDrives());
    v.add<u16>("CSMaxLDMembers", a.getMaxLogicalDriveMembers());
    limit("CSMaxLogicalDrives", limitLogicalDrives);
    limit("CSMaxArrays", limitArrays);
    limit("CSMaxSpannedArrays", limitSpannedArrays);
    limit("CSMaxChannels", limitChannels);
    limit("CSMaxIDs", limitID);
    limit("CSMaxDevsPerArray", limitDevicesPerArray);
    limit("CSMaxControllers", limitControllers);
    v.add<u16>("CSMaxJBODs", a.maxJBODs);
    v.add<u16>("CSMaxConfiguredDrives", a.getMaxConfiguredDrives());
    limit("CSMaxGlobalSpares", limitGlobalSpares);
    limit("CSMaxSimpleVolumesPerAdapter", limitSimpleVolumes);
    limit("CSMaxRaid0PerAdapter", limitRaid0);
    limit("CSMaxRaid1PerAdapter", limitRaid1);
    limit("CSMaxRaid10PerAdapter", limitRaid10);
    limit("CSMaxRaid1EPerAdapter", limitRaid1E);
    limit("CSMaxRaid5PerAdapter", limitRaid5);
    limit("CSMaxRaid50PerAdapter", limitRaid50);
    limit("CSMaxRaid6PerAdapter", limitRaid6);
    limit("CSMaxRaid60PerAdapter", limitRaid60);
    limit("CSMaxRaidCapableDrivesPerAdapter", limitRaidCapableDrives);
    limit("CSMaxDrivesPerAdapter", limitDrives);
    limit("CSMaxRaidConnectorDrives", limitRaidConnectorDrives);
    limit("CSMaxHbaConnectorDrives", limitHbaConnectorDrives);
    limit("CSMaxExpanders", limitExpanders);
    limit("CSMaxSpares", limitSpares);
    limit("CSMaxDedicatedSpares", limitDedicatedSpares);
    limit("CSMaxPooledSpares", limitPooledSpares);
    limit("CSMaxArraysPerDrive", limitArraysPerDrive);
    v.add<u16>("CSMaxDedSparePerLD", a.getMaxDedicatedSparesPerLogicalDrive());
    v.add<u16>("CSMaxRAID0Members", a.getMaxRaid0Members());
    v.add<u16>("CSMaxRAID5Members", a.getMaxRaid5Members());
    v.add<u16>("CSMaxRAIDVolumeMembers", a.getMaxRaidVolumeMembers());
    v.add<u16>("CSMaxSpannedVolumeMembers", a.getMaxSpannedVolumeMembers());
    v.add<u16>("CSMaxSnapshots", a.maxSnapshots);
    v.add<u16>("CSMaxStripeSize", a.maxStripeSize);
    v.add<u16>("CSMinStripeSize", a.minStripeSize);
    v.add<u16>("CSMaxNumberOfPHYs", a.maxNumPhy);
    v.add<u16>("CSMaxSASPorts", a.maxSasPorts);
    const Raid6Options raid6 = a.getRaid6Options();
    // The Reed-Solomon feature implies the general RAID 6 properties: with it alone, the cycle and
    // both tables of drive counts are written; with featRaid6 alone, the cycle and the first
    // table.
    const bool reedSolomon = a.getFeature(featRaid6RS) != 0, either = reedSolomon || a.getFeature(featRaid6) != 0;
    if (either) v.add<u32>("CSMaxRAID6MajCycle", raid6.majorCycle);
    v.add<u16>("CSMaxRAID6Members", a.getMaxRaid6Members());
    v.add<u16>("CSMaxRAID1EMembers", a.getMaxRaid1EMembers());
    v.add<u16>("CSMaxRAID5EEMembers", a.getMaxRaid5EEMembers());
    // The three nested levels share one limit, so they show the same number.
    for (const char* name : {"CSMaxRAID10Members", "CSMaxRAID50Members", "CSMaxRAID60Members"}) v.add<u16>(name, a.maxRaid10Members);
    // Both tables are cut at the same options.count, but each has its own entries: the second is
    // for Reed-Solomon, the first for either kind.
    if (reedSolomon) v.add<vector<string>>("CSraid6RSDriveCounts", driveCounts(raid6, raid6.second));
    if (either) v.add<vector<string>>("CSraid6DriveCounts", driveCounts(raid6, raid6.first));
    // As with the settings in readRirGeneralInfo, rate and activity are each left out as long as
    // the adapter does not know them.
    if (a.knows(untoldScrubRate)) v.add<u16>("CSBackgroundConsistencyCheckPeriod", a.getDataScrubRate());
    if (a.knows(untoldScrub)) v.add<bool>("CSBackgroundConsistencyCheck", a.IsDataScrubbingActive());
}

// Driver, firmware and BIOS side by side, in this order in each array.
void updateVersionInfo(const Adapter& a, View& v) {
    const string n = std::to_string(a.getAdapterID()), stem = string("Velmora RAID Controller ") + a.getControllerWWN() + " ";
    // For controller 1 these are "1_Driver", "1_Firmware" and "1_BIOS". The position ties the
    // arrays together, so a fourth component would need an element in every array of this section.
    v.add<vector<string>>("SIInstanceID", {n + "_Driver", n + "_Firmware", n + "_BIOS"}, Key::view);
    v.add<vector<u16>>("SIClassifications", {2, 10, 11});
    v.add<vector<string>>("SIVersionString", {a.getDeviceDriverVersion(), a.getFirmwareVersion(), a.getBiosVersion()});
    // The values are already the numbers wanted, so the projection hands them on unchanged. The
    // three fields must have the same type, or the element type of the vector cannot be deduced.
    v.column<u16>("SIBuildNumber", vector{a.driverBuildNum, a.firmwareBuildNum, a.biosBuildNum}, std::identity());
    v.add<string>("SIDriverName", stem + "Driver");
    v.add<string>("SIBIOSName", stem + "BIOS");
    v.add<string>("SIFirmwareName", stem + "Firmware");
    v.add<u32>("SICpldLoadedVersion", a.cpldVersionLoaded);
    v.add<u32>("SICpldFlashVersion", a.cpldVersionInFlash);
    v.add<u32>("SISeepromLoadedVersion", a.seepromVersionLoaded);
    v.add<u32>("SISeepromFlashVersion", a.seepromVersionInFlash);
    v.add<string>("SIControllerWWN", a.getControllerWWN());
    // The maker is repeated so that this array is as long as the others.
    v.add<vector<string>>("SIManufacturer", {maker, maker, maker});
}

// The battery's own status beside its general state. The number is 6 while charging or preparing,
// 3 when optimal or ready, and 2 for the rest.
struct BatteryState {
    u16 battery;
    CimState state;
};

// Of the backup unit, else the super capacitor, else the battery; none when there is nothing of it.
std::optional<BatteryState> batteryState(const Adapter& a) {
    // Moves a code above 0x8000 as stateOf does, with health 0: code 4 becomes 0x8004.
    const auto raw = [](int code) { return CimState{static_cast<u16>(code + 0x8000), 0}; };
    // The backup unit decides only if it is present and its status does not say that it is not
    // installed. Otherwise the search goes on with the next kind.
    if (a.blbuPresent && a.blbuStatus != blbuNotInstalled) {
        if (a.blbuStatus == blbuCharging) return BatteryState{6, cimOk};
        if (a.blbuStatus == blbuOptimal) return BatteryState{3, cimOk};
        return BatteryState{2, raw(a.blbuStatus)};
    }
    // Every case returns, so with this feature the battery below is never looked at: if the super
    // capacitor is not present, there is no state at all, even if a battery status is set.
    if (a.getFeature(featSuperCapManager) != 0) switch (static_cast<u16>(a.getBuStatus())) {
            case superCapNotPresent:
                return std::nullopt;
            case superCapPreparing:
                return BatteryState{6, cimOk};
            case superCapReady:
                return BatteryState{3, cimOk};
            // Normal is healthy, yet has the battery number 2, as it tells neither charging nor
            // ready.
            case superCapNormal:
                return BatteryState{2, cimOk};
            default:
                // A code without a case counts as failed here, while the backup unit and the
                // battery pass theirs on in raw form.
                return BatteryState{2, cimFailed};
        }
    switch (a.getBatStatus()) {
        case batteryNoInformation:
        case batteryNotInstalled:
            return std::nullopt;
        case batteryCharging:
            return BatteryState{6, cimOk};
        case batteryOptimal:
            return BatteryState{3, cimOk};
        default:
            return BatteryState{2, raw(a.getBatStatus())};
    }
}

void updateBatteryProperties(const Adapter& a, View& v) {
    const auto state = batteryState(a);
    // Without a state not even the keys are written, so the view holds nothing of a battery.
    if (!state) return;
    addDeviceKeys(v, "B", a.getAdapterID(), "QOR_Battery", std::to_string(a.getAdapterID()) + "_0", Key::view);
    v.add<u16>("BBatteryStatus", state->battery);
    v.add<vector<u16>>("BOperationalStatus", {state->state.operational});
    v.add<u16>("BHealthState", state->state.health);
    v.add<bool>("BBatteryTwarn", a.batTempWarning);
    v.add<u16>("BBlbuStatus", a.blbuStatus);
    v.add<bool>("BBatReconditionRequired", a.batReconditionRequired);
    v.add<u16>("BBatFullCapacity", a.batFullCapacity);
    v.add<u16>("BBatRemainingCapacity", a.batRemainingCapacity);
    v.add<u16>("BBatCurrentDraw", a.batCurrentDraw);
    v.add<bool>("BBlbuPresent", a.blbuPresent);

    const bool superCap = a.getFeature(featSuperCapManager) == 1, threshold = a.getFeature(featSuperCapTempThreshold) == 1;
    v.add<bool>("BisSuperCap", superCap);
    // Other kinds end here. BisSuperCap is written before this, so a client can tell why the
    // properties below are missing.
    if (!superCap) return;
    v.add<u16>("BsuperCapBUStatus", a.buStatus);
    v.add<u16>("BsuperCapBUStorageStatus", a.buStorageStatus);
    v.add<u16>("BsuperCapBUFuelStatus", a.buFuelStatus);
    v.add<u16>("BsuperCapBUFuelCurrentTemp", a.buFuelPresentTemperature);
    v.add<bool>("BisSuperCapTempThreshold", threshold);
    // The limit appears only together with BisSuperCapTempThreshold being true.
    if (threshold) v.add<u16>("BsuperCapBUFuelTempThreshold", a.buFuelTemperatureThreshold);
    v.add<u16>("BsuperCapBUFuelVoltage", a.buFuelPresentVoltage);
    v.add<u16>("BsuperCapBUFuelLifeTimeMaxTemperature", a.buFuelLifeTimeMaxTemperature);
    v.add<u16>("BsuperCapBUFuelLifeTimeMinTemperature", a.buFuelLifeTimeMinTemperature);
    v.add<u16>("BsuperCapBUFuelMaxVoltage", a.buFuelMaxVoltage);
    v.add<u16>("BsuperCapBUFuelLifeTimeMaxVoltage", a.buFuelLifeTimeMaxVoltage);
    v.add<u16>("BsuperCapBUFuelMaxCurrentDraw", a.buFuelMaxCurrentDraw);
    // This current is signed, unlike its maximum above: a draw of -5 read as u16 would show as
    // 65531.
    v.add<std::int16_t>("BsuperCapBUFuelCurrentDraw", a.buFuelCurrentDraw);
    v.add<u8>("BsuperCapBUHealth", a.buHealth);
    v.add<u16>("BsuperCapBUErrorCode", a.buErrorCode);
    // The properties of the life estimation must stay last, as this return ends the section for
    // adapters without it.
    if (a.getFeature(featSuperCapLifeEstimation) == 0) return;
    v.add<u16>("BsuperCapBUFuelChargeLevel", a.buFuelChargeLevel);
    // An estimate of 0 is not written, although the charge level is.
    if (a.buFuelLifeTimeEstimate != 0) v.add<u16>("BsuperCapBUFuelLifeTimeEstimate", a.buFuelLifeTimeEstimate);
}

void readHostBusInfo(const Adapter& a, View& v) {
    v.add<u8>("HostBusType", a.getHostBusType());
    v.add<u16>("HostBusSpeed", a.getHostBusSpeed());
    v.add<u8>("HostBusLinkWidth", a.getHostBusLinkWidth());
}

} // namespace

void readAdapter(QorAdapter& adapter, View& view) {
    // The caller has to make sure that the controller answers. The sections do not read each
    // other's properties, but they complete what setInfoFromRirEnum began: updateProduct, for one,
    // adds model and serial number to the card.
    updatePortControllerDetails(adapter, view);
    readRirGeneralInfo(adapter, view);
    updatePowerManagement(adapter, view);
    updateSsdCache(adapter, view);
    updateTargetPort(adapter, view);
    updateSasConnectorInformation(adapter, view);
    updateSASPhyInfo(adapter, view);
    updateProduct(adapter, view);
    updateAlarmDetails(adapter, view);
    readAdapterOptions(adapter, view);
    updateVersionInfo(adapter, view);
    updateBatteryProperties(adapter, view);
    readHostBusInfo(adapter, view);
}

void updateAdapterinfo(u32 controller, View& view, bool jobsOnly) {
    // The result is null both when the snapshot has no such controller and when the adapter is of
    // another class; the two are treated alike.
    auto* const adapter = dynamic_cast<QorAdapter*>(QorRIRInterface::getInstance().getAdapter(controller));
    // This has to come before the test for null, so that a controller without an adapter still
    // appears with its names and an unknown state.
    if (!jobsOnly) setInfoFromRirEnum(controller, adapter, view);
    if (!adapter) return;
    // A controller that is there but does not answer keeps the basic properties from above and
    // skips all that would have to be read from it.
    if (!jobsOnly && answers(*adapter)) {
        readAdapter(*adapter, view);
        // This is the number of hard drives found under the adapter; their state is not looked at
        // here.
        view.add<u16>("CSNoOfReadyDrives", each<HardDrive>(adapter).size());
        updateAssociatedStorageSettings(*adapter);
        updatePhysicalDevice(*adapter);
        updateVirtualDisk(*adapter);
    }
    // Jobs are refreshed in both modes, and also for a controller that does not answer. With
    // jobsOnly this is all that happens, and the view stays untouched.
    updateLrcInformation(*adapter);
}
