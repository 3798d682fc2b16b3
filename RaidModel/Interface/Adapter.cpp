// A controller's fields, limits and typed lists, and the attributes of its element in a configuration document.
#include "RaidModel/Interface/Adapter.h"

#include <algorithm>
#include <cstdio>

#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SASConnector.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorDebug.h"

// Holds what is known of one controller and answers questions about it from plain fields, a
// feature table that may be absent, and typed lists of its descendants. The lists fill as objects
// are attached below the controller, which also stamps its address on them; the lookups by drive,
// connector and logical drive then read those lists. Limits come from named fields through two
// tables of member pointers, and this one serves both the lookup by number and the document. A
// single walk over the fields decides, by capability and by what is known, which forms of the
// document carry each attribute.
const ExtendedLimit kExtendedLimits[17] = {
    {"maxRaid0PerAdapter", &AdapterData::maxRaid0PerAdapter},
    {"maxRaid1PerAdapter", &AdapterData::maxRaid1PerAdapter},
    {"maxRaid10PerAdapter", &AdapterData::maxRaid10PerAdapter},
    {"maxRaid1EPerAdapter", &AdapterData::maxRaid1EPerAdapter},
    {"maxRaid5PerAdapter", &AdapterData::maxRaid5PerAdapter},
    {"maxRaid50PerAdapter", &AdapterData::maxRaid50PerAdapter},
    {"maxRaid6PerAdapter", &AdapterData::maxRaid6PerAdapter},
    {"maxRaid60PerAdapter", &AdapterData::maxRaid60PerAdapter},
    {"maxRaidCapableDrivesPerAdapter", &AdapterData::maxRaidCapableDrivesPerAdapter},
    {"maxDrivesPerAdapter", &AdapterData::maxDrivesPerAdapter},
    {"maxRaidConnectorDrives", &AdapterData::maxRaidConnectorDrives},
    {"maxHbaConnectorDrives", &AdapterData::maxHbaConnectorDrives},
    {"maxExpanders", &AdapterData::maxExpanders},
    {"maxSpares", &AdapterData::maxSpares},
    {"maxDedicatedSpares", &AdapterData::maxDedicatedSpares},
    {"maxPooledSpares", &AdapterData::maxPooledSpares},
    {"maxArraysPerDrive", &AdapterData::maxArraysPerDrive},
};

namespace {

// The field of a basic limit, null for any other.
std::int32_t AdapterData::*basicLimit(Limit limit) {
    // The position in this table is the numeric value of the limit, so the order must follow the
    // enumeration. The null entries keep the places of values that have no basic field: limit 2
    // gives maxArrays, while 8 gives null.
    static constexpr std::int32_t AdapterData::*kFields[] = {
        nullptr,
        &AdapterData::maxLogicalDrives,
        &AdapterData::maxArrays,
        &AdapterData::maxSpannedArrays,
        &AdapterData::maxChannels,
        &AdapterData::maxID,
        &AdapterData::maxDevicesPerArray,
        &AdapterData::maxControllers,
        nullptr,
        nullptr,
        &AdapterData::maxGlobalSpares,
    };
    // The range is tested before the table is indexed, so a negative or higher value also ends in
    // null.
    return limit >= 0 && limit <= limitGlobalSpares ? kFields[limit] : nullptr;
}

// Joins the expander names as lower-case hex with commas between them. Two entries starting with
// the bytes 50 0a and 50 0b give a text of the form "500a...,500b...".
std::string onBoardExpandersText(const AdapterData& adapter) {
    std::string text;
    for (const auto& wwn : adapter.onBoardExpanders) {
        // An entry of zeros only is skipped before the comma is added, so gaps in the array leave
        // no empty items in the text.
        if (wwn == decltype(wwn){}) continue;
        if (!text.empty()) text += ',';
        for (const unsigned char byte : wwn) {
            // Room for two hex digits and the terminating null; the unsigned byte keeps values
            // from 80 upwards at two digits.
            char digits[3];
            std::snprintf(digits, sizeof digits, "%02x", byte);
            text += digits;
        }
    }
    return text;
}

} // namespace

Adapter::Adapter() { StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::Adapter()"); }

Adapter::Adapter(std::int32_t adapterType, std::uint32_t adapterID, EnumControllerStatus status, const char* bios, const char* firmware,
                 const char* driver, std::int32_t slot, bool isUnattended, std::int32_t logicalDriveLimit, std::int32_t arrayLimit,
                 std::int32_t spannedArrayLimit, std::int32_t channelLimit, std::int32_t idLimit, std::int32_t devicesPerArrayLimit,
                 std::int32_t controllerLimit) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::Adapter(int adapterTypeIN, ...)");
    // This sets the storage library type as well as the controller type, so descendants attached
    // later inherit a matching one.
    setAdapterType(static_cast<EnumAdapterType>(adapterType));
    getAddr().setAdapterID(adapterID);
    controllerStatus = status;
    biosVersion = bios;
    firmwareVersion = firmware;
    driverVersion = driver;
    physicalSlot = slot;
    unattended = isUnattended;
    maxLogicalDrives = logicalDriveLimit;
    maxArrays = arrayLimit;
    maxSpannedArrays = spannedArrayLimit;
    maxChannels = channelLimit;
    maxID = idLimit;
    maxDevicesPerArray = devicesPerArrayLimit;
    maxControllers = controllerLimit;
}

// Copies the controller's data but not its place in a tree: the base object and the device lists
// start out empty, so the copy has neither the children of the source nor entries pointing at
// them.
Adapter::Adapter(const Adapter& other) : RaidObject(), AdapterData(other), DeviceLists() {
    StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::Adapter(const Adapter &)");
    // The base object was made anew, so its address parts have to be carried over by hand.
    getAddr().setAdapterID(other.getAdapterID());
    getAddr2().setStorLibType(other.getStorLibType());
    using D = AdapterData;
    // These three fields came along with AdapterData and are put back to their defaults, so a copy
    // does not equal its source in them.
    copyFields<D>(*this, D(), &D::bootDeviceWWN, &D::connectorModes, &D::controllerModeSupportsTessel);
}

// Assigns the listed fields, the type and the adapter number only. Everything else, such as
// maxLogicalDrives, the serial numbers and the children, stays as it was in the target; a new
// field is not assigned until it is added to the list.
Adapter& Adapter::operator=(const Adapter& other) {
    setAdapterType(other.controllerType);
    getAddr().setAdapterID(other.getAdapterID());
    using D = AdapterData;
    copyFields<D>(*this, other, &D::controllerStatus, &D::biosVersion, &D::firmwareVersion, &D::driverVersion, &D::physicalSlot,
                  &D::alarmState, &D::sasHDCacheMode, &D::sataHDCacheMode, &D::defaultLDTaskPriority, &D::performanceMode,
                  &D::supportedPerformanceModes, &D::dataScrubRate, &D::functionalMode, &D::maxJBODs, &D::pmStayAwakeStart,
                  &D::pmStayAwakeStop, &D::pmSpinupLimitInternal, &D::pmSpinupLimitExternal, &D::pmUTCtoLocalTimeDiff,
                  &D::pmStayAwakeDaysSupported, &D::pmStayAwakeMainEnabled, &D::pmStayAwakeDays, &D::numTesselAssignedDrives,
                  &D::maxNumTesselAssignedDrives, &D::tesselFlushAndFetchRate, &D::sataNCQSupported, &D::sataNCQEnabled, &D::tesselDirty,
                  &D::smartStatsSupported, &D::StatisticDataCollectionEnabled, &D::rBalanceFactor, &D::wBalanceFactor,
                  &D::tesselReadCachePoolSize, &D::tesselReadCachePoolSizeSupported, &D::tesselBgCheckEnabled, &D::tesselCapacity,
                  &D::tesselCapacitySupported, &D::maxDiskXtasks, &D::maxDiskXtasksSupported, &D::cpldVersionLoaded, &D::cpldVersionInFlash,
                  &D::seepromVersionLoaded, &D::seepromVersionInFlash, &D::isBackgroundCoherencyCheckStatus, &D::hostBusType,
                  &D::hostBusSpeed, &D::hostBusLinkWidth, &D::numberOfSpares);
    return *this;
}

Adapter::~Adapter() { StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::~Adapter()"); }

// Compares identity, type, status, versions and slot. Limits, settings and children play no part,
// so two snapshots of a controller can be equal while those differ.
bool Adapter::operator==(const Adapter& other) const {
    using D = AdapterData;
    return getAdapterID() == other.getAdapterID() && sameFields<D>(*this, other, &D::controllerType, &D::controllerStatus, &D::biosVersion,
                                                                   &D::firmwareVersion, &D::driverVersion, &D::physicalSlot);
}

// Passes each attribute to the visitor with a mask of the forms it belongs to. Conditions mostly
// narrow the mask instead of skipping the call, so that Read can remain when an attribute is not
// to be written. Some fields appear twice, under different names or in different forms.
void Adapter::describe(Attributes& visit) {
    constexpr unsigned both = Full | User | Read;
    // What a controller that is present writes: always, or only when it has the capability.
    const auto live = [&](unsigned forms, auto... features) {
        // With several features one is enough. Without a match only Read and ExactFlag remain, so
        // live(LiveUser, f) | Live still yields Live when f is absent, but no LiveUser.
        return (sizeof...(features) == 0 || (getFeature(features) || ...)) ? forms | Read | ExactFlag : Read | ExactFlag;
    };
    // For a setting that is not known, every writing form is masked out and only the Read and
    // ExactFlag bits that were passed in survive. What is added outside the call is not affected.
    const auto told = [&](UntoldSetting setting, unsigned forms) { return knows(setting) ? forms : forms & (Read | ExactFlag); };

    visit("controllerType", controllerType, both);
    visit("controllerStatus", controllerStatus, Full | Read);
    visit("biosVersion", biosVersion, both);
    visit("firmwareVersion", firmwareVersion, both);
    visit("driverVersion", driverVersion, both);
    visit("firmwareBootVersion", firmwareBootVersion, both);
    visit("hardwareRevision", hardwareRevision, both);
    visit("physicalSlot", physicalSlot, Full | Read);
    visit("unattended", unattended, Full | Read);
    visit("maxLogicalDrives", maxLogicalDrives, Full | Read);
    visit("maxArrays", maxArrays, Full | Read);
    visit("maxSpannedArrays", maxSpannedArrays, Full | Read);
    visit("maxChannels", maxChannels, Full | Read);
    visit("maxID", maxID, Full | Read);
    visit("maxDevicesPerArray", maxDevicesPerArray, Full | Read);
    visit("maxControllers", maxControllers, Full | Read);
    visit("maxJBODs", maxJBODs, Full);
    visit("buildNum", buildNum, both);
    visit("firmwareBuildNum", firmwareBuildNum, both);
    visit("biosBuildNum", biosBuildNum, both);
    visit("driverBuildNum", driverBuildNum, both);
    visit("alarmState", alarmState, both);
    visit("autoFailoverEnabled", autoFailoverEnabled, told(untoldFailover, Full | Read | ExactFlag));
    visit("sasHDCacheMode", sasHDCacheMode, Full);
    visit("sataHDCacheMode", sataHDCacheMode, Full);
    // live() adds Read by itself, so it is taken out again here; Full is then set whatever the
    // features are.
    visit("defaultLDTaskPriority", defaultLDTaskPriority, (live(User, featDefaultLDTaskPriority) & ~Read) | Full);
    visit("performanceMode", performanceMode, live(User, featPerformanceMode) | Full);
    visit("supportedPerformanceModes", supportedPerformanceModes, Full);
    visit("functionalMode", functionalMode, live(User, featHBAMode) | Full);
    visit("ddrCachePreservationEnabled", ddrCachePreservationEnabled, Full);
    visit("ddrCacheState", ddrCacheState, Full);
    visit("ddrCachePreservedTotalPercentage", ddrCachePreservedTotalPercentage, Full);
    visit("pmStayAwakeStart", pmStayAwakeStart, both);
    visit("pmStayAwakeStop", pmStayAwakeStop, both);
    // Only User depends on the spin-up setting being known, since Full and Read are added outside
    // told().
    visit("pmSpinupLimitInternal", pmSpinupLimitInternal, told(untoldSpinUp, User) | Full | Read);
    visit("pmSpinupLimitExternal", pmSpinupLimitExternal, told(untoldSpinUp, User) | Full | Read);
    visit("pmUTCtoLocalTimeDiff", pmUTCtoLocalTimeDiff, Full | User);
    visit("pcietype", hostBusType, Full);
    visit("pciespeed", hostBusSpeed, Full);
    visit("pcielinkwidth", hostBusLinkWidth, Full);
    // The text is built from the array for this call, so it is offered for writing only, and the
    // attribute is missing when there is no expander to name.
    if (const std::string wwns = onBoardExpandersText(*this); !wwns.empty()) visit("onBoardExpanders", wwns, Full);
    // The extended limits have a meaning for version 1 alone, the same test that getLimit() makes
    // before it uses them.
    if (extendedLimitVersion == 1) {
        visit("extendedLimitVersion", extendedLimitVersion, Full);
        for (const auto& limit : kExtendedLimits) visit(limit.name, this->*limit.field, Full);
    }
    visit("maxPassthroughBufferSize", maxPassthroughBufferSize, Full);

    visit("maxTopLevelLogicalDrives", maxTopLevelLogicalDrives, Live | Read);
    visit("maxSnapshots", maxSnapshots, Live | Read);
    visit("minStripeSize", minStripeSize, Live | Read);
    visit("maxStripeSize", maxStripeSize, Live | Read);
    visit("maxGlobalSpares", maxGlobalSpares, Live | Read);
    visit("reservedInBeginning", reservedInBeginning, Live | Read);
    visit("reservedInEnd", reservedInEnd, Live | Read);
    visit("pciVendorID", pciVendorID, Live | Read);
    visit("pciDevice", pciDevice, Live | Read);
    visit("pciDeviceID", pciDeviceID, Live | Read);
    visit("pciSubVendorID", pciSubVendorID, Live | Read);
    visit("pciSubDeviceID", pciSubDeviceID, Live | Read);
    visit("pciBus", pciBus, Live | Read);
    visit("pciFunction", pciFunction, Live | Read);
    visit("deviceVendor", deviceVendor, Live | Read);
    visit("deviceName", deviceName, Live | Read);
    visit("serialNumber", serialNumber, Live | Read);
    visit("isClustered", isClustered, live(Live));
    // The same field as autoFailoverEnabled above, under the name used in the live forms.
    visit("automaticFailOver", autoFailoverEnabled, told(untoldFailover, live(Live | LiveUser)));
    visit("batStatus", batStatus, Live | Read);
    visit("batTempWarning", batTempWarning, live(Live));
    visit("batReconditionRequired", batReconditionRequired, live(Live));
    visit("batFullCapacity", batFullCapacity, Live | Read);
    visit("batRemainingCapacity", batRemainingCapacity, Live | Read);
    visit("batCurrentDraw", batCurrentDraw, Live | Read);
    visit("blbuPresent", blbuPresent, live(Live));
    visit("blbuStatus", blbuStatus, Live | Read);
    visit("asyncRescanActive", asyncRescanActive, live(Live));
    visit("dataScrubbingActive", dataScrubbingActive, told(untoldScrub, live(Live | LiveUser)));
    visit("dataScrubRate", dataScrubRate, told(untoldScrubRate, Live | LiveUser | Read));
    // Live stands inside told() here, so an unknown copy-back setting is not written at all, while
    // a missing feature takes away LiveUser alone.
    visit("copyBackEnabled", copyBackEnabled, told(untoldCopyBack, live(LiveUser, featCopyBack) | Live));
    visit("tesselDirty", tesselDirty, live(Live));
    visit("isTesselDirtyStatus", tesselDirty, Live);
    // Either of the two features admits LiveUser. Live stands outside told(), so the rate is
    // written there even when it is not known.
    visit("tesselFlushAndFetchRate", tesselFlushAndFetchRate,
          told(untoldFlushRate, live(LiveUser, featTesselFlushAndFetchRate, featTessel3Supported)) | Live);
    visit("dirtyPageThresholdValue", dirtyPageThresholdValue, told(untoldDirtyPages, live(LiveUser, featTessel3Supported)) | Live);
    visit("numTesselAssignedDrives", numTesselAssignedDrives, Live);
    visit("maxNumTesselAssignedDrives", maxNumTesselAssignedDrives, Live);
    visit("tesselReadCachePoolSize", tesselReadCachePoolSize, Live);
    visit("tesselReadCachePoolSizeSupported", tesselReadCachePoolSizeSupported, Live);
    visit("controllerModeSupportsTessel", controllerModeSupportsTessel, Live);
    visit("tesselBgCheckEnabled", tesselBgCheckEnabled, live(LiveUser, featTessel3Supported) | Live);
    visit("sataNCQSupported", sataNCQSupported, live(Live | LiveUser));
    // Whether queuing is enabled goes into LiveUser only if the controller supports it; Live shows
    // it in both cases.
    visit("sataNCQEnabled", sataNCQEnabled, live(sataNCQSupported ? Live | LiveUser : Live));
    visit("StatisticDataCollectionEnabled", StatisticDataCollectionEnabled, live(LiveUser, featAdapterStatsDataCollectionMode) | Live);
    visit("pmStayAwakeDaysSupported", pmStayAwakeDaysSupported, (live(LiveUser, featPowerManagement) & ~Read) | Live);
    visit("pmStayAwakeMainEnabled", pmStayAwakeMainEnabled, live(LiveUser, featPowerManagement) | Live);
    visit("pmStayAwakeDays", pmStayAwakeDays, live(LiveUser, featPowerManagement) | Live);
    visit("versionMatchStatus", versionMatchStatus, Live | Read);
    visit("maxNumPhy", maxNumPhy, Live | Read);
    visit("maxSasPorts", maxSasPorts, Live | Read);
    visit("serialNum0", serialNum0, Live | Read);
    visit("serialNum1", serialNum1, Live | Read);
    visit("longSerialNum", longSerialNum, Live | Read);
    // A second name for the same field, carrying Read alone, so it is accepted but not written.
    visit("rirLongSerialNum", longSerialNum, Read);
    visit("maxSimpleVolumes", maxSimpleVolumes, Live | Read);
    visit("cpldVersionLoaded", cpldVersionLoaded, Live);
    visit("cpldVersionInFlash", cpldVersionInFlash, Live);
    visit("seepromVersionLoaded", seepromVersionLoaded, Live);
    visit("seepromVersionInFlash", seepromVersionInFlash, Live);
    visit("heatSensorTemperature", heatSensorTemperature, live(Live, featHeatSensor));
    visit("heatSensorThresholdLo", heatSensorThresholdLo, live(Live, featHeatSensor));
    visit("heatSensorThresholdHi", heatSensorThresholdHi, live(Live, featHeatSensor));
    // An unknown policy turns the forms into 0, which leaves Read and ExactFlag even if the
    // feature is there.
    const bool hasPolicy = globalPhysicalDevicesWriteCachePolicy != globalWriteCacheUnknown;
    visit("globalPhysicalDevicesWriteCachePolicy", globalPhysicalDevicesWriteCachePolicy,
          live(hasPolicy ? Live | LiveUser : 0, featGlobalPhysicalDevicesWriteCachePolicy));
    visit("globalMaxSASPhyLinkRate", globalMaxSASPhyLinkRate, live(Live | LiveUser, featGlobalMaxSASPhyLinkRate));
    visit("ddrCachePreservationEnabled", ddrCachePreservationEnabled ? "Enabled" : "Disabled", live(LiveUser, featDDRCachePreservation));
    // Unlike most attributes above, these are skipped altogether when the feature is absent.
    if (getFeature(featFairnessParamSupport)) visit("fairnessMode", fairnessMode, Live);
    if (getFeature(featSuperCapManager)) {
        visit("superCapBUStatus", buStatus, Live);
        visit("superCapBUStorageStatus", buStorageStatus, Live);
        visit("superCapBUFuelStatus", buFuelStatus, Live);
        visit("superCapBUFuelCurrentTemp", buFuelPresentTemperature, Live);
        visit("superCapBUFuelTempThreshold", buFuelTemperatureThreshold, Live);
    }
}

// Stores the type and derives the storage library from it. The ranges do not overlap, so at most
// one row fits and their order is free: type 258 lies in 257 to 259 and gives library 6, while
// type 18 fits no row and gives 0.
void Adapter::setAdapterType(EnumAdapterType type) {
    static constexpr struct {
        int first, last, library;
    } kLibraries[] = {
        {1, 17, 5},      {32, 32, 5},    {257, 259, 6},    {512, 512, 7},    {1024, 1024, 8},
        {1280, 1280, 9}, {768, 768, 10}, {1536, 1536, 11}, {1792, 1792, 12}, {2048, 2048, 13},
    };
    controllerType = type;
    const auto found = std::ranges::find_if(kLibraries, [&](const auto& row) { return type >= row.first && type <= row.last; });
    getAddr2().setStorLibType(static_cast<EnumStorLibType>(found == std::end(kLibraries) ? 0 : found->library));
}

// Gives each object attached below the controller its address and enters it into the typed lists
// that the lookups further down rely on.
void Adapter::descendantAdded(RaidObject* object) {
    RaidObject::descendantAdded(object);
    // An object takes over whatever number and library the controller has at this moment; a later
    // change of the controller's own does not reach it through this method.
    object->getAddr().setAdapterID(getAdapterID());
    object->getAddr2().setStorLibType(getStorLibType());
    if (object->fileIn(channels)) {
        // A channel stands in the general list and in at most one of the three by kind, as the
        // chain stops at the first that takes it.
        object->fileIn(scsiChannels) || object->fileIn(sasChannels) || object->fileIn(sataChannels);
    } else if (!file(object) && !object->fileIn(sasConnectors) && !object->getParent()->isInstanceOf("LogicalDrive")) {
        object->fileIn(logicalDrives); // those below belong to the one above
    }
}

Ret Adapter::getProgress(ProgressCollection& list) { return list.addTaskOf(*this); }

// Extended limits win when the controller has version 1 of them; otherwise the basic fields
// answer. A limit found in neither place is 0, except for the arrays per drive.
std::int32_t Adapter::getLimit(Limit limit) const {
    if (extendedLimitVersion == 1) {
        if (limit == limitSimpleVolumes) return static_cast<std::int32_t>(maxSimpleVolumes);
        // The table must keep the order of the enumeration from limitRaid0 to limitArraysPerDrive,
        // because the difference is the index: limitRaid0 + 2 reads maxRaid10PerAdapter.
        if (limit >= limitRaid0 && limit <= limitArraysPerDrive) return this->*kExtendedLimits[limit - limitRaid0].field;
    }
    if (const auto field = basicLimit(limit)) return this->*field;
    return limit == limitArraysPerDrive ? 4 : 0;
}

void Adapter::setLimit(Limit limit, std::int32_t value) {
    // Only basic limits can be set this way; a value for any other limit is dropped without
    // notice.
    if (const auto field = basicLimit(limit)) this->*field = value;
}

void Adapter::setFeature(FeatureEnum feature, int value) {
    // Without a feature table the value is dropped, and getFeature() answers 0, so every feature
    // then counts as absent.
    if (features) features->setFeature(feature, value);
}

int Adapter::getFeature(FeatureEnum feature) const { return features ? features->getFeature(feature) : 0; }

bool Adapter::isRedundantRaidLevelSupported() {
    // RAID 0 is left out because it has no redundancy; one non-zero level among these is enough.
    constexpr FeatureEnum kLevels[] = {featRaid1,  featRaid4, featRaid5,  featRaid10,  featRaid50,  featRaid5EE,
                                       featRaid1E, featRaid6, featRaid60, featRaid6RS, featRaid60RS};
    return std::ranges::any_of(kLevels, [&](FeatureEnum level) { return getFeature(level) != 0; });
}

// Finds the drives at an address through an index that is filled on first use. The result is a
// list because several drives can share a channel and device number; it is empty when there are
// none.
std::vector<HardDrive*> Adapter::drivesAt(std::uint32_t channelID, std::uint32_t deviceID) {
    // The channel is widened before the shift, since shifting a 32-bit value by 32 is undefined.
    // Channel 1 with device 5 becomes 0x100000005, so the two numbers cannot run into each other.
    const auto key = [](std::uint32_t channel, std::uint32_t device) { return std::uint64_t{channel} << 32 | device; };
    // The index is filled again whenever its size differs from the number of drives, which saves a
    // walk over all drives on each call.
    if (drivesByAddress.size() != hardDrives.size()) {
        drivesByAddress.clear();
        for (HardDrive* drive : hardDrives) drivesByAddress.emplace(key(drive->getChannelID(), drive->getDeviceID()), drive);
    }
    std::vector<HardDrive*> drives;
    const auto [first, last] = drivesByAddress.equal_range(key(channelID, deviceID));
    for (auto found = first; found != last; ++found) drives.push_back(found->second);
    return drives;
}

// The pointers are borrowed: expanderList goes on owning the records, so they must not be deleted
// or kept beyond its entries.
std::vector<_Expander_Info*> Adapter::getExpanderListInfo() const {
    std::vector<_Expander_Info*> records;
    for (const auto& record : expanderList) records.push_back(record.get());
    return records;
}

namespace {

template <class Predicate>
std::uint8_t lanes(const std::vector<SASConnector*>& connectors, std::uint32_t connectorID, Predicate&& has) {
    // Bit n stands for lane n of the connector, so lanes 0 and 2 give 5. Lanes from 8 upwards do
    // not fit into the byte and are passed over, and a connector without a matching lane gives 0.
    std::uint8_t mask = 0;
    for (const SASConnector* lane : connectors)
        if (lane->getConnectorID() == connectorID && lane->getLaneID() < 8 && has(*lane)) mask |= 1u << lane->getLaneID();
    return mask;
}

} // namespace

std::uint8_t Adapter::getConnectorRAIDCapability(std::uint32_t connectorID) const {
    return lanes(sasConnectors, connectorID, [](const SASConnector& lane) { return lane.isRAIDCapable(); });
}

std::uint8_t Adapter::getConnectorHBACapability(std::uint32_t connectorID) const {
    return lanes(sasConnectors, connectorID, [](const SASConnector& lane) { return lane.isHBACapable(); });
}

std::int32_t Adapter::getConnectorFuncMode(std::uint32_t connectorID) const {
    // The mask collects the lanes in mode 0, and the negation turns it into a flag: one such lane
    // gives 0, none gives 1. A connector that has no lanes in the list therefore also gives 1.
    return !lanes(sasConnectors, connectorID, [](const SASConnector& lane) { return lane.getFunctionalMode() == 0; });
}

bool Adapter::isConnectorInTransitMode(std::int32_t i) const {
    constexpr std::uint8_t kInTransit = 15;
    // The sign is tested before the cast, as a negative number would turn into a huge index. A
    // position outside the list counts as not in transit.
    return i >= 0 && static_cast<std::size_t>(i) < connectorModes.size() && connectorModes[i] == kInTransit;
}

void Adapter::setOnBoardExpandersWWN(std::uint32_t index, const unsigned char* bytes) {
    // No length is passed, so the caller must supply as many bytes as one entry holds. An index
    // past the last entry changes nothing.
    if (index < onBoardExpanders.size()) std::copy_n(bytes, onBoardExpanders[index].size(), onBoardExpanders[index].begin());
}

std::uint32_t Adapter::getLogicalDriveLimit() const {
    // Both the mode and the feature are needed for the simple volume limit; in one of these modes
    // without the feature the top-level limit still applies.
    const bool simple = getFunctionalMode() == modeAutoVolume || getFunctionalMode() == modeSimpleVolume;
    return simple && getFeature(featSimpleVolumeMode) != 0 ? maxSimpleVolumes : maxTopLevelLogicalDrives;
}

bool Adapter::isControllersOwn(std::uint32_t logicalDrive) const {
    const std::uint32_t limit = getLogicalDriveLimit(); // 0: the controller has not told it
    // Numbers start at 0, so with a limit of 64 drive 63 is the user's and 64 is the controller's
    // own. While the limit is 0 no drive counts as the controller's.
    return limit && logicalDrive >= limit;
}

std::vector<std::uint32_t> Adapter::getUsersLogicalDrives() const {
    std::vector<std::uint32_t> numbers;
    // The list leaves out drives attached directly below another logical drive, because
    // descendantAdded() does not file them, so their numbers are not returned.
    for (const LogicalDrive* drive : logicalDrives)
        if (!isControllersOwn(drive->getLogicalDriveID())) numbers.push_back(drive->getLogicalDriveID());
    return numbers;
}

// A drive in the controller's own number range is hidden unless it is a Tessel one, so
// getUsersLogicalDrives() can leave out a drive that is not hidden.
bool Adapter::isHidden(const LogicalDrive& drive) const { return isControllersOwn(drive.getLogicalDriveID()) && !drive.getIsTessel(); }
