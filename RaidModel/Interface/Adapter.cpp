// A controller's fields, limits and typed lists, and the attributes of its element in a configuration document.
#include "RaidModel/Interface/Adapter.h"

#include <algorithm>
#include <cstdio>

#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SASConnector.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorDebug.h"

namespace {

constexpr struct {
    const char* name;
    std::uint16_t AdapterData::*field;
} kExtendedLimits[] = {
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

// The field of a basic limit, null for any other.
std::int32_t AdapterData::*basicLimit(Limit limit) {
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
    return limit >= 0 && limit <= limitGlobalSpares ? kFields[limit] : nullptr;
}

std::string onBoardExpandersText(const AdapterData& adapter) {
    std::string text;
    for (const auto& wwn : adapter.onBoardExpanders) {
        if (wwn == decltype(wwn){}) continue;
        if (!text.empty()) text += ',';
        for (const unsigned char byte : wwn) {
            char digits[3];
            std::snprintf(digits, sizeof digits, "%02x", byte);
            text += digits;
        }
    }
    return text;
}

template <class Self, class Visit>
void describe(Self& self, Visit&& visit) {
    constexpr unsigned both = Full | User | Read;
    // What a controller that is present writes: always, or only when it has the capability.
    const auto live = [&](unsigned forms, auto... features) {
        return (sizeof...(features) == 0 || (self.getFeature(features) || ...)) ? forms | Read | ExactFlag : Read | ExactFlag;
    };

    visit("controllerType", self.controllerType, both);
    visit("controllerStatus", self.controllerStatus, Full | Read);
    visit("biosVersion", self.biosVersion, both);
    visit("firmwareVersion", self.firmwareVersion, both);
    visit("driverVersion", self.driverVersion, both);
    visit("firmwareBootVersion", self.firmwareBootVersion, both);
    visit("hardwareRevision", self.hardwareRevision, both);
    visit("physicalSlot", self.physicalSlot, Full | Read);
    visit("unattended", self.unattended, Full | Read);
    visit("maxLogicalDrives", self.maxLogicalDrives, Full | Read);
    visit("maxArrays", self.maxArrays, Full | Read);
    visit("maxSpannedArrays", self.maxSpannedArrays, Full | Read);
    visit("maxChannels", self.maxChannels, Full | Read);
    visit("maxID", self.maxID, Full | Read);
    visit("maxDevicesPerArray", self.maxDevicesPerArray, Full | Read);
    visit("maxControllers", self.maxControllers, Full | Read);
    visit("maxJBODs", self.maxJBODs, Full);
    visit("buildNum", self.buildNum, both);
    visit("firmwareBuildNum", self.firmwareBuildNum, both);
    visit("biosBuildNum", self.biosBuildNum, both);
    visit("driverBuildNum", self.driverBuildNum, both);
    visit("alarmState", self.alarmState, both);
    visit("autoFailoverEnabled", self.autoFailoverEnabled, Full | Read | ExactFlag);
    visit("sasHDCacheMode", self.sasHDCacheMode, Full);
    visit("sataHDCacheMode", self.sataHDCacheMode, Full);
    visit("defaultLDTaskPriority", self.defaultLDTaskPriority, Full | User);
    visit("performanceMode", self.performanceMode, both);
    visit("supportedPerformanceModes", self.supportedPerformanceModes, Full);
    visit("functionalMode", self.functionalMode, both);
    visit("ddrCachePreservationEnabled", self.ddrCachePreservationEnabled, Full);
    visit("ddrCacheState", self.ddrCacheState, Full);
    visit("ddrCachePreservedTotalPercentage", self.ddrCachePreservedTotalPercentage, Full);
    visit("pmStayAwakeStart", self.pmStayAwakeStart, both);
    visit("pmStayAwakeStop", self.pmStayAwakeStop, both);
    visit("pmSpinupLimitInternal", self.pmSpinupLimitInternal, both);
    visit("pmSpinupLimitExternal", self.pmSpinupLimitExternal, both);
    visit("pmUTCtoLocalTimeDiff", self.pmUTCtoLocalTimeDiff, Full | User);
    visit("pcietype", self.hostBusType, Full);
    visit("pciespeed", self.hostBusSpeed, Full);
    visit("pcielinkwidth", self.hostBusLinkWidth, Full);
    if (const std::string wwns = onBoardExpandersText(self); !wwns.empty()) visit("onBoardExpanders", wwns, Full);
    if (self.extendedLimitVersion == 1) {
        visit("extendedLimitVersion", self.extendedLimitVersion, Full);
        for (const auto& limit : kExtendedLimits) visit(limit.name, self.*limit.field, Full);
    }
    visit("maxPassthroughBufferSize", self.maxPassthroughBufferSize, Full);

    visit("maxTopLevelLogicalDrives", self.maxTopLevelLogicalDrives, Live | Read);
    visit("maxSnapshots", self.maxSnapshots, Live | Read);
    visit("minStripeSize", self.minStripeSize, Live | Read);
    visit("maxStripeSize", self.maxStripeSize, Live | Read);
    visit("maxGlobalSpares", self.maxGlobalSpares, Live | Read);
    visit("reservedInBeginning", self.reservedInBeginning, Live | Read);
    visit("reservedInEnd", self.reservedInEnd, Live | Read);
    visit("pciVendorID", self.pciVendorID, Live | Read);
    visit("pciDevice", self.pciDevice, Live | Read);
    visit("pciDeviceID", self.pciDeviceID, Live | Read);
    visit("pciSubVendorID", self.pciSubVendorID, Live | Read);
    visit("pciSubDeviceID", self.pciSubDeviceID, Live | Read);
    visit("pciBus", self.pciBus, Live | Read);
    visit("pciFunction", self.pciFunction, Live | Read);
    visit("deviceVendor", self.deviceVendor, Live | Read);
    visit("deviceName", self.deviceName, Live | Read);
    visit("serialNumber", self.serialNumber, Live | Read);
    visit("isClustered", self.isClustered, live(Live));
    visit("automaticFailOver", self.autoFailoverEnabled, live(Live | LiveUser));
    visit("batStatus", self.batStatus, Live | Read);
    visit("batTempWarning", self.batTempWarning, live(Live));
    visit("batReconditionRequired", self.batReconditionRequired, live(Live));
    visit("batFullCapacity", self.batFullCapacity, Live | Read);
    visit("batRemainingCapacity", self.batRemainingCapacity, Live | Read);
    visit("batCurrentDraw", self.batCurrentDraw, Live | Read);
    visit("blbuPresent", self.blbuPresent, live(Live));
    visit("blbuStatus", self.blbuStatus, Live | Read);
    visit("asyncRescanActive", self.asyncRescanActive, live(Live));
    visit("dataScrubbingActive", self.dataScrubbingActive, live(Live | LiveUser));
    visit("dataScrubRate", self.dataScrubRate, Live | LiveUser | Read);
    visit("copyBackEnabled", self.copyBackEnabled, live(LiveUser, featCopyBack) | Live);
    visit("tesselDirty", self.tesselDirty, live(Live));
    visit("isTesselDirtyStatus", self.tesselDirty, Live);
    visit("tesselFlushAndFetchRate", self.tesselFlushAndFetchRate,
          live(LiveUser, featTesselFlushAndFetchRate, featTessel3Supported) | Live);
    visit("dirtyPageThresholdValue", self.dirtyPageThresholdValue, live(LiveUser, featTessel3Supported) | Live);
    visit("numTesselAssignedDrives", self.numTesselAssignedDrives, Live);
    visit("maxNumTesselAssignedDrives", self.maxNumTesselAssignedDrives, Live);
    visit("tesselReadCachePoolSize", self.tesselReadCachePoolSize, Live);
    visit("tesselReadCachePoolSizeSupported", self.tesselReadCachePoolSizeSupported, Live);
    visit("controllerModeSupportsTessel", self.controllerModeSupportsTessel, Live);
    visit("tesselBgCheckEnabled", self.tesselBgCheckEnabled, live(LiveUser, featTessel3Supported) | Live);
    visit("sataNCQSupported", self.sataNCQSupported, live(Live | LiveUser));
    visit("sataNCQEnabled", self.sataNCQEnabled, live(self.sataNCQSupported ? Live | LiveUser : Live));
    visit("StatisticDataCollectionEnabled", self.StatisticDataCollectionEnabled, live(LiveUser, featAdapterStatsDataCollectionMode) | Live);
    visit("pmStayAwakeDaysSupported", self.pmStayAwakeDaysSupported, (live(LiveUser, featPowerManagement) & ~Read) | Live);
    visit("pmStayAwakeMainEnabled", self.pmStayAwakeMainEnabled, live(LiveUser, featPowerManagement) | Live);
    visit("pmStayAwakeDays", self.pmStayAwakeDays, live(LiveUser, featPowerManagement) | Live);
    visit("versionMatchStatus", self.versionMatchStatus, Live | Read);
    visit("maxNumPhy", self.maxNumPhy, Live | Read);
    visit("maxSasPorts", self.maxSasPorts, Live | Read);
    visit("serialNum0", self.serialNum0, Live | Read);
    visit("serialNum1", self.serialNum1, Live | Read);
    visit("longSerialNum", self.longSerialNum, Live | Read);
    visit("rirLongSerialNum", self.longSerialNum, Read);
    visit("maxSimpleVolumes", self.maxSimpleVolumes, Live | Read);
    visit("cpldVersionLoaded", self.cpldVersionLoaded, Live);
    visit("cpldVersionInFlash", self.cpldVersionInFlash, Live);
    visit("seepromVersionLoaded", self.seepromVersionLoaded, Live);
    visit("seepromVersionInFlash", self.seepromVersionInFlash, Live);
    visit("heatSensorTemperature", self.heatSensorTemperature, live(Live, featHeatSensor));
    visit("heatSensorThresholdLo", self.heatSensorThresholdLo, live(Live, featHeatSensor));
    visit("heatSensorThresholdHi", self.heatSensorThresholdHi, live(Live, featHeatSensor));
    visit("globalPhysicalDevicesWriteCachePolicy", self.globalPhysicalDevicesWriteCachePolicy,
          live(Live | LiveUser, featGlobalPhysicalDevicesWriteCachePolicy));
    visit("globalMaxSASPhyLinkRate", self.globalMaxSASPhyLinkRate, live(Live | LiveUser, featGlobalMaxSASPhyLinkRate));
    visit("ddrCachePreservationEnabled", self.ddrCachePreservationEnabled ? "Enabled" : "Disabled",
          live(LiveUser, featDDRCachePreservation));
    if (self.getFeature(featFairnessParamSupport)) visit("fairnessMode", self.fairnessMode, Live);
    if (self.getFeature(featSuperCapManager)) {
        visit("superCapBUStatus", self.buStatus, Live);
        visit("superCapBUStorageStatus", self.buStorageStatus, Live);
        visit("superCapBUFuelStatus", self.buFuelStatus, Live);
        visit("superCapBUFuelCurrentTemp", self.buFuelPresentTemperature, Live);
        visit("superCapBUFuelTempThreshold", self.buFuelTemperatureThreshold, Live);
    }
}

} // namespace

Adapter::Adapter() { StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::Adapter()"); }

Adapter::Adapter(std::int32_t adapterType, std::uint32_t adapterID, EnumControllerStatus status, const char* bios, const char* firmware,
                 const char* driver, std::int32_t slot, bool isUnattended, std::int32_t logicalDriveLimit, std::int32_t arrayLimit,
                 std::int32_t spannedArrayLimit, std::int32_t channelLimit, std::int32_t idLimit, std::int32_t devicesPerArrayLimit,
                 std::int32_t controllerLimit) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::Adapter(int adapterTypeIN, ...)");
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

Adapter::Adapter(const Adapter& other) : RaidObject(), AdapterData(other), DeviceLists() {
    StorDebugTracer t(getStorLibType(), 0x4020, "Adapter::Adapter(const Adapter &)");
    getAddr().setAdapterID(other.getAdapterID());
    getAddr2().setStorLibType(other.getStorLibType());
    using D = AdapterData;
    copyFields<D>(*this, D(), &D::bootDeviceWWN, &D::connectorModes, &D::controllerModeSupportsTessel);
}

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

bool Adapter::operator==(const Adapter& other) const {
    using D = AdapterData;
    return getAdapterID() == other.getAdapterID() && sameFields<D>(*this, other, &D::controllerType, &D::controllerStatus, &D::biosVersion,
                                                                   &D::firmwareVersion, &D::driverVersion, &D::physicalSlot);
}

void Adapter::writeTo(Writer* writer) const {
    RaidObject::writeTo(writer);
    writeAttributes(*writer, Full);
}

void Adapter::writeToXML(Writer* writer) const {
    RaidObject::writeToXML(writer);
    writeAttributes(*writer, User);
}

void Adapter::writeAttributes(Writer& writer, Form form) const { describe(*this, AttributeWriter(writer, form, isLive())); }

void Adapter::readAttributes() { describe(*this, AttributeReader(attributes)); }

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

void Adapter::descendantAdded(RaidObject* object) {
    RaidObject::descendantAdded(object);
    object->getAddr().setAdapterID(getAdapterID());
    object->getAddr2().setStorLibType(getStorLibType());
    if (object->isInstanceOf("Channel")) {
        channels.push_back(static_cast<Channel*>(object));
        if (object->isInstanceOf("SCSIChannel"))
            scsiChannels.push_back(static_cast<SCSIChannel*>(object));
        else if (object->isInstanceOf("SASChannel"))
            sasChannels.push_back(static_cast<SASChannel*>(object));
        else if (object->isInstanceOf("SATAChannel"))
            sataChannels.push_back(static_cast<SATAChannel*>(object));
    } else if (object->isInstanceOf("LogicalDrive")) {
        if (!object->getParent()->isInstanceOf("LogicalDrive")) logicalDrives.push_back(static_cast<LogicalDrive*>(object));
    } else if (!file(object) && object->isInstanceOf("SASConnector")) {
        sasConnectors.push_back(static_cast<SASConnector*>(object));
    }
}

Ret Adapter::getProgress(ProgressCollection& list) { return list.addTaskOf(*this); }

std::int32_t Adapter::getLimit(Limit limit) const {
    if (extendedLimitVersion == 1) {
        if (limit == limitSimpleVolumes) return static_cast<std::int32_t>(maxSimpleVolumes);
        if (limit >= limitRaid0 && limit <= limitArraysPerDrive) return this->*kExtendedLimits[limit - limitRaid0].field;
    }
    if (const auto field = basicLimit(limit)) return this->*field;
    return limit == limitArraysPerDrive ? 4 : 0;
}

void Adapter::setLimit(Limit limit, std::int32_t value) {
    if (const auto field = basicLimit(limit)) this->*field = value;
}

void Adapter::setFeature(FeatureEnum feature, int value) {
    if (features) features->setFeature(feature, value);
}

int Adapter::getFeature(FeatureEnum feature) const { return features ? features->getFeature(feature) : 0; }

bool Adapter::isRedundantRaidLevelSupported() {
    constexpr FeatureEnum kLevels[] = {featRaid1,  featRaid4, featRaid5,  featRaid10,  featRaid50,  featRaid5EE,
                                       featRaid1E, featRaid6, featRaid60, featRaid6RS, featRaid60RS};
    return std::ranges::any_of(kLevels, [&](FeatureEnum level) { return getFeature(level) != 0; });
}

std::vector<HardDrive*> Adapter::drivesAt(std::uint32_t channelID, std::uint32_t deviceID) {
    const auto key = [](std::uint32_t channel, std::uint32_t device) { return std::uint64_t{channel} << 32 | device; };
    if (drivesByAddress.size() != hardDrives.size()) {
        drivesByAddress.clear();
        for (HardDrive* drive : hardDrives) drivesByAddress.emplace(key(drive->getChannelID(), drive->getDeviceID()), drive);
    }
    std::vector<HardDrive*> drives;
    const auto [first, last] = drivesByAddress.equal_range(key(channelID, deviceID));
    for (auto found = first; found != last; ++found) drives.push_back(found->second);
    return drives;
}

std::vector<_Expander_Info*> Adapter::getExpanderListInfo() const {
    std::vector<_Expander_Info*> records;
    for (const auto& record : expanderList) records.push_back(record.get());
    return records;
}

namespace {

template <class Predicate>
std::uint8_t lanes(const std::vector<SASConnector*>& connectors, std::uint32_t connectorID, Predicate&& has) {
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
    return !lanes(sasConnectors, connectorID, [](const SASConnector& lane) { return lane.getFunctionalMode() == 0; });
}

bool Adapter::isConnectorInTransitMode(std::int32_t i) const {
    constexpr std::uint8_t kInTransit = 15;
    return i >= 0 && static_cast<std::size_t>(i) < connectorModes.size() && connectorModes[i] == kInTransit;
}

void Adapter::setOnBoardExpandersWWN(std::uint32_t index, const unsigned char* bytes) {
    if (index < onBoardExpanders.size()) std::copy_n(bytes, onBoardExpanders[index].size(), onBoardExpanders[index].begin());
}

std::uint32_t Adapter::getLogicalDriveLimit() const {
    const bool simple = getFunctionalMode() == modeAutoVolume || getFunctionalMode() == modeSimpleVolume;
    return simple && getFeature(featSimpleVolumeMode) != 0 ? maxSimpleVolumes : maxTopLevelLogicalDrives;
}

bool Adapter::isControllersOwn(std::uint32_t logicalDrive) const {
    const std::uint32_t limit = getLogicalDriveLimit(); // 0: the controller has not told it
    return limit && logicalDrive >= limit;
}

bool Adapter::isHidden(const LogicalDrive& drive) const { return isControllersOwn(drive.getLogicalDriveID()) && !drive.getIsTessel(); }
