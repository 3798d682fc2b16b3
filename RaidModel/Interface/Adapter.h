// A controller: what it tells about itself, its settings and limits, and typed lists of everything below it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "RaidModel/Interface/DeviceLists.h"
#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Buffer.h"
#include "storlib/util/Features.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

// Models one RAID controller as a node in a tree of objects. The plain numbers, texts and flags
// live in AdapterData. Adapter adds the tree behaviour of RaidObject, the lists of DeviceLists and
// the controller's own lists. The getters mostly read stored fields and don't reach the hardware,
// so they are as fresh as the last fill. Most operations that would change or question a real
// controller are virtual and just return Ret(-1) here, which leaves the work to a derived class.
// Values that a controller didn't tell keep their defaults, so some of them need a second look at
// a flag such as untold.
class AdapterFeatures;
class Channel;
class GenericRecord;
class LogicalDrive;
class Progress;
class ProgressCollection;
class SASChannel;
class SASConnector;
class SASPhy;
class SATAChannel;
class SCSIChannel;
class SMPCommand;
class SimpleXmlParser;
class StorEventCollection;
struct ERROR_TUNABLE_PARAM_STRUCT;
struct HARDWARE_DIAG_STATUS_STRUCT;
struct LogicalDriveSpec;
struct PERF_MODE_PARAMS;
struct _DFE_RESP_STRUCT;
struct _PBSI_REQ_RESP_STRUCT;
struct _SERDES_REQ_RESP_STRUCT;

using HardwareDiagCallback = void (*)(HARDWARE_DIAG_STATUS_STRUCT* status);

// Fairness weights for reads and writes of 256 to 512 KiB and of more.
struct FairnessParamDetails {
    // Each weight is one byte, so 255 is the largest, and that is also where all four start until
    // a controller or caller sets them.
    std::uint8_t readIo256KTo512K = 0xff, writeIo256KTo512K = 0xff, readIoAbove512K = 0xff, writeIoAbove512K = 0xff;
};

// What a controller can do with logical drives of one level; targetLevels are those that it can change them to.
struct RaidSupportInfo {
    // Starts as raidLevelUnset, so an entry that was never filled can be told from one for a real
    // level.
    EnumRaidLevel raidLevel = raidLevelUnset;
    // The member limits start at 0, so an unfilled entry allows no drives at all, while both
    // stripe limits start at 1 and thus describe a range of a single size.
    std::int32_t minStripeSize = 1, maxStripeSize = 1, minMembers = 0, maxMembers = 0, maxDedicatedSpares = 0;
    std::vector<EnumRaidLevel> targetLevels;
};

struct _Expander_Info {
    // All three start at 0, so 0 alone doesn't show whether an ID was filled in.
    std::uint32_t expanderID = 0, channelID = 0, deviceID = 0;
    // With this order an address that is written 50 01 02 03 04 05 06 07 has 0x50 in sasAddress[0]
    // and 0x07 in sasAddress[7]. On a little-endian host a plain memcpy into a 64-bit integer
    // would reverse it.
    unsigned char sasAddress[8] = {}; // most significant byte first
    // SCSI inquiry data has 8, 16 and 4 characters for these and no terminator. The extra element
    // in each array, zeroed at the start, keeps the text terminated as long as no more than those
    // characters are copied in.
    char vendorID[9] = {}, productID[17] = {}, productRevisionLevel[5] = {};
};

// Settings that a controller may refuse to tell, or lack.
enum UntoldSetting : std::uint32_t {
    // Each value is a bit of its own, so that several can be joined in AdapterData::untold. A new
    // setting needs the next free power of two, 128.
    untoldFailover = 1,
    untoldCopyBack = 2,
    untoldScrub = 4,
    untoldScrubRate = 8,
    untoldSpinUp = 16,
    untoldFlushRate = 32,
    untoldDirtyPages = 64,
};

struct AdapterData {
    // Plain pointers: copying this struct copies the pointers and not the phys, and destroying it
    // frees none of them.
    std::vector<SASPhy*> controllerSASPhyInfo;
    // The enums with {} start at value 0, whether or not that value has a name, unlike those below
    // that start at a named "unset" or "unknown" value.
    EnumAdapterType controllerType{};
    EnumControllerStatus controllerStatus{};
    FixedText<31> biosVersion, firmwareVersion, driverVersion, stagedFwVersion;
    std::int32_t physicalSlot = 0;
    bool unattended = false;
    // These are signed to match what getLimit returns and what the long constructor takes. 0 is
    // the start value, so it can mean "not told" as well as "none".
    std::int32_t maxLogicalDrives = 0, maxArrays = 0, maxSpannedArrays = 0, maxChannels = 0, maxID = 0, maxDevicesPerArray = 0,
                 maxControllers = 0;
    std::uint32_t maxTopLevelLogicalDrives = 0, reservedInBeginning = 0, reservedInEnd = 0;
    // The stripe sizes here hold for the controller as a whole; the bounds for a single RAID level
    // are in raidSupportList.
    std::int32_t maxSnapshots = 0, maxStripeSize = 0, minStripeSize = 0, maxGlobalSpares = 0, maxJBODs = 0;
    FixedText<31> deviceVendor, deviceName;
    std::uint32_t pciVendorID = 0, pciDevice = 0, pciDeviceID = 0, pciSubVendorID = 0, pciSubDeviceID = 0, pciBus = 0, pciFunction = 0;
    // Failover starts as enabled. When the controller didn't tell, the field still reads true, so
    // ask knows(untoldFailover) before showing it as a fact.
    bool isClustered = false, autoFailoverEnabled = true;
    EnumAlarmState alarmState{};
    // batteryNotRead marks a battery that nobody has asked yet. Test for it before using the
    // capacities and the current below, whose zeros would otherwise look like an empty battery.
    std::int32_t batStatus = batteryNotRead;
    bool batTempWarning = false, batReconditionRequired = true;
    std::int32_t batFullCapacity = 0, batRemainingCapacity = 0, batCurrentDraw = 0;
    std::uint32_t dataScrubRate = 0;
    // A set of UntoldSetting bits. The value 5 is 1 + 4, so failover and scrub are untold while
    // copy back, with bit 2, is known. Code that learns a setting later has to clear its bit, or
    // knows() keeps denying it.
    std::uint32_t untold = 0; // settings that nobody knows: their fields have defaults
    bool blbuPresent = false;
    std::int32_t blbuStatus = 0;
    std::uint32_t buildNum = 0, firmwareBuildNum = 0, biosBuildNum = 0, driverBuildNum = 0;
    bool asyncRescanActive = false, dataScrubbingActive = false, copyBackEnabled = false, tesselDirty = false;
    std::int32_t versionMatchStatus = 2;
    std::uint32_t maxNumPhy = 0, maxSasPorts = 0, serialNum0 = 0, serialNum1 = 0;
    std::int32_t heatSensorTemperature = 0, heatSensorThresholdLo = 0, heatSensorThresholdHi = 0;
    std::uint32_t longSerialNum = 0;
    FixedText<31> serialNumber, firmwareBootVersion;
    std::uint32_t fwBootBuildNum = 0;
    // Room for two expanders with an address of 8 bytes each; all zero bytes until
    // setOnBoardExpandersWWN is used.
    std::array<std::array<unsigned char, 8>, 2> onBoardExpanders{};
    // Until they are filled, both say that the cache mode isn't supported, which is different from
    // a cache that is switched off.
    EnumHardDriveCacheMode sasHDCacheMode = driveCacheNotSupported, sataHDCacheMode = driveCacheNotSupported;
    EnumGlobalPhysicalDevicesWriteCachePolicy globalPhysicalDevicesWriteCachePolicy = globalWriteCacheUnknown;
    EnumPriorityLevel defaultLDTaskPriority{};
    EnumPerformanceMode performanceMode{};
    std::uint32_t supportedPerformanceModes = 0;
    EnumFunctionalMode functionalMode{};
    std::int32_t ddrCacheState = 0;
    bool ddrCachePreservationEnabled = false;
    std::uint32_t ddrCachePreservedTotalPercentage = 0;
    std::uint32_t pmStayAwakeStart = 0, pmStayAwakeStop = 0, pmSpinupLimitInternal = 0, pmSpinupLimitExternal = 0;
    // Signed, because local time can be ahead of UTC or behind it.
    std::int32_t pmUTCtoLocalTimeDiff = 0;
    bool pmStayAwakeDaysSupported = false, pmStayAwakeMainEnabled = false;
    std::uint8_t pmStayAwakeDays = 0;
    std::uint32_t numTesselAssignedDrives = 0, maxNumTesselAssignedDrives = 0, tesselFlushAndFetchRate = 0, dirtyPageThresholdValue = 0;
    bool sataNCQSupported = false, sataNCQEnabled = false, runtimeBIOSEnabled = false, arrayBBSSupportEnabled = false,
         physicalDrivesDisplayedDuringPOSTEnabled = false;
    // biosHaltMissingDriveCount starts at kUnset and not as a count, so compare it with kUnset
    // before using it as a number of drives.
    std::int32_t backPlaneMode = 0, biosHaltMissingDriveCount = kUnset;
    FixedText<16> bootDeviceWWN;
    bool smartStatsSupported = true, StatisticDataCollectionEnabled = false;
    std::uint32_t rBalanceFactor = 0, wBalanceFactor = 0;
    // The size and its "supported" flag belong together: a size of 0 with the flag false means
    // that the controller has no such setting, not that the pool is empty. tesselCapacity and
    // maxDiskXtasks below are paired with flags in the same way.
    std::uint64_t tesselReadCachePoolSize = 0;
    bool tesselReadCachePoolSizeSupported = false, tesselBgCheckEnabled = false;
    std::uint64_t tesselCapacity = 0;
    bool tesselCapacitySupported = false;
    std::uint32_t maxDiskXtasks = 0;
    bool maxDiskXtasksSupported = false;
    std::uint32_t cpldVersionLoaded = 0, cpldVersionInFlash = 0, seepromVersionLoaded = 0, seepromVersionInFlash = 0;
    std::uint32_t isBackgroundCoherencyCheckStatus = 0; // 1: the background check is enabled, 2: a coherency check runs
    // The temperatures are signed so that readings below zero fit, while the voltages and currents
    // that follow are unsigned.
    std::int32_t buStatus = 0, buStorageStatus = 0, buFuelStatus = 0, buFuelPresentTemperature = 0, buFuelTemperatureThreshold = 0,
                 buFuelLifeTimeMaxTemperature = 0, buFuelLifeTimeMinTemperature = 0;
    std::uint16_t buFuelPresentVoltage = 0, buFuelMaxVoltage = 0, buFuelLifeTimeMaxVoltage = 0, buFuelCurrentDraw = 0,
                  buFuelMaxCurrentDraw = 0, buHealth = 0, buErrorCode = 0, buFuelChargeLevel = 0;
    std::int32_t buFuelLifeTimeEstimate = 0;
    FixedText<16> buFuelSerialNumber;
    std::int32_t hostBusType = 0, hostBusSpeed = 0, hostBusLinkWidth = 0;
    FixedText<19> controllerWWN;
    std::int32_t processorClockSpeedInMhz = 0;
    std::array<std::uint8_t, 8> connectorModes{};
    std::int32_t numberOfConnectors = 0;
    // The present level has the enum type and the highest level compiled in is a plain integer,
    // but both start at historyLogLevelUnset. Check for that value before comparing the two.
    EnumHistoryBufferLogSevLevel monitorLogSeverityLevel = historyLogLevelUnset;
    std::int32_t maxCompiledMonitorLogSeverityLevel = historyLogLevelUnset;
    EnumGlobalMaxSASPhyLinkRate globalMaxSASPhyLinkRate = linkRateUnknown;
    std::uint32_t maxSimpleVolumes = 0;
    std::int32_t numberOfSpares = 0;
    bool controllerModeSupportsTessel = false;
    EnumErrorTunableProfile errorTunableProfileID{};
    // Check this before trusting a limit in the next declaration: with any other value than 1
    // their zeros say nothing about the controller.
    std::uint16_t extendedLimitVersion = 0; // 1: the extended limits are valid
    // All 17 limits have the same type because kExtendedLimits reaches them through one kind of
    // member pointer. A limit of another width could not be put in that table.
    std::uint16_t maxRaid0PerAdapter = 0, maxRaid1PerAdapter = 0, maxRaid10PerAdapter = 0, maxRaid1EPerAdapter = 0, maxRaid5PerAdapter = 0,
                  maxRaid50PerAdapter = 0, maxRaid6PerAdapter = 0, maxRaid60PerAdapter = 0, maxRaidCapableDrivesPerAdapter = 0,
                  maxDrivesPerAdapter = 0, maxRaidConnectorDrives = 0, maxHbaConnectorDrives = 0, maxExpanders = 0, maxSpares = 0,
                  maxDedicatedSpares = 0, maxPooledSpares = 0, maxArraysPerDrive = 0;
    std::uint16_t supportedFunctionalModes = 0;
    // 0x40000 is 262144. Unlike most numbers here it doesn't start at 0, so a controller that
    // tells no size still has a limit to work with.
    std::uint32_t maxPassthroughBufferSize = 0x40000;
    std::int32_t pbsiFrequency = 0;
    std::uint8_t pbsiClockStretch = 0, pbsiSlaveAddr = 0xff, pbsiConfig = 0, pbsiEnable = 0;
    EnumFairnessMode fairnessMode{};
    FairnessParamDetails fairnessParameterDetails;
    FixedText<32> hardwareRevision;
    // Separate from asyncRescanActive above: setRescanPending changes that flag and leaves this
    // marker as it was.
    std::uint32_t rescanMarker = 0;    // 1 while a rescan runs
    std::uint32_t transitModeWord = 0; // the connector lanes that change their mode
};

// The limits from limitRaid0 to limitArraysPerDrive, in the order in which the firmware tells them too.
struct ExtendedLimit {
    // Pairs a name with a member of AdapterData, so that one loop can read or write all the limits
    // instead of 17 separate statements.
    const char* name;
    // A pointer to member, not an address: it needs an object, as in adapter.*limit.field. It
    // works on an Adapter too, since that derives from AdapterData.
    std::uint16_t AdapterData::*field;
};
// The order of the entries is part of the contract, because values from the firmware are matched
// to them by position. A new limit needs a field in AdapterData, an entry at the right place and a
// larger array size, here and at the definition.
extern const ExtendedLimit kExtendedLimits[17];

class Adapter : public RaidObject, public AdapterData, public DeviceLists {
public:
    // The last member points to the record of the base class, which links the class records into a
    // chain from Adapter to RaidObject.
    static constexpr ClassInfo kClass{"Adapter", "Controller", &RaidObject::kClass};
    // Virtual, so a call through a RaidObject pointer gives the record of the real class. A
    // derived class that doesn't override it is reported as Adapter.
    const ClassInfo& classInfo() const override { return kClass; }

    Adapter();
    // Seven integers of the same type stand in a row after unattended, and three texts before
    // physicalSlot, so two swapped arguments still compile. Compare the order with the declaration
    // when you change a call. adapterType comes as a plain integer, although the field that holds
    // the type is an enum.
    Adapter(std::int32_t adapterType, std::uint32_t adapterID, EnumControllerStatus status, const char* biosVersion,
            const char* firmwareVersion, const char* driverVersion, std::int32_t physicalSlot, bool unattended,
            std::int32_t maxLogicalDrives, std::int32_t maxArrays, std::int32_t maxSpannedArrays, std::int32_t maxChannels,
            std::int32_t maxID, std::int32_t maxDevicesPerArray, std::int32_t maxControllers);
    // Explicit, so that a parser is never turned into a controller by accident where a const
    // Adapter& is expected. While this constructor runs, virtual calls reach the versions in
    // Adapter and not those of a derived class.
    explicit Adapter(SimpleXmlParser& parser);
    // Has to be written by hand: expanderList and features hold unique_ptr members, which would
    // delete the implicit copy.
    Adapter(const Adapter& other);
    // A controller that is assigned to keeps its own children and limits. A field added to
    // AdapterData isn't carried over just by being there if this copies field by field, so decide
    // for each new one whether it counts as a setting.
    Adapter& operator=(const Adapter& other); // identity, versions and settings; neither limits nor lists
    // Must be defined where AdapterFeatures is a complete type. Here it is only declared, and the
    // unique_ptr in features can't delete an incomplete type.
    ~Adapter() override;

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    void build() override;

    // An overload beside build() above. A derived class that overrides only one of the two hides
    // the other for calls through its own type, unless it adds a using declaration.
    virtual void build(SimpleXmlParser& parser);
    virtual bool operator==(const Adapter& other) const;
    // The defaults leave their output arguments untouched. This holds for all the methods below
    // that return Ret(-1), so test the result before reading a buffer, size or flag that was
    // passed in.
    virtual Ret getProgress(Progress&) { return Ret(-1); }
    virtual Ret getProgress(ProgressCollection& list);
    virtual Ret scanForDrives(bool) { return Ret(-1); }
    virtual Ret abortTask(std::uint32_t /*taskID*/) { return Ret(-1); }
    virtual Ret setTaskPriority(std::uint32_t /*taskID*/, EnumPriorityLevel) { return Ret(-1); }
    // There are five overloads of getEvents, and overriding one in a derived class hides the other
    // four there. Override them all or bring them in with a using declaration.
    virtual Ret getEvents(std::string&) { return Ret(-1); }
    virtual Ret getEvents(std::uint32_t, std::string&) { return Ret(-1); }
    virtual Ret getEvents(std::uint32_t, std::vector<GenericRecord>&) { return Ret(-1); }
    virtual Ret getEvents(StorEventCollection&) { return Ret(-1); }
    virtual Ret getEvents(std::uint32_t, StorEventCollection&) { return Ret(-1); }
    // The result 0 is ambiguous: it can be the answer for an unknown number or the stored value of
    // a known limit that is 0.
    virtual std::int32_t getLimit(Limit limit) const;       // 0 for a number without a limit
    // Returns nothing, so a refused number goes unnoticed: setLimit with limit 8 stores no value.
    // Callers that need to know have to read the limit back with getLimit.
    virtual void setLimit(Limit limit, std::int32_t value); // stores 1 to 7 and 10 only
    virtual Ret createLogicalDrive(const LogicalDriveSpec&, bool) { return Ret(-1); }
    virtual Ret identifyDevice(bool) { return Ret(-1); }
    virtual Ret getConfiguration(Buffer&) { return Ret(-1); }
    virtual Ret setConfiguration(const Buffer&) { return Ret(-1); }
    virtual Ret getControllerLog(EnumLogTypeRequest, char*, std::uint32_t& /*size*/, bool, std::uint32_t) { return Ret(-1); }
    virtual Ret getControllerLog(EnumLogTypeRequest, char*, std::uint32_t&, char*, std::uint32_t&, bool) { return Ret(-1); }
    virtual Ret clearControllerLog(EnumLogTypeRequest, std::uint32_t, std::uint32_t, EnumDeviceLogErrorCounter) { return Ret(-1); }
    virtual Ret invokeCPLDCommand(EnumCpldCommand, EnumUARTControlSubCommand) { return Ret(-1); }
    virtual Ret invokeSetBiosParamsCommand(EnumSetBiosParamsCommand, bool, std::int32_t) { return Ret(-1); }
    virtual Ret invokeSetBootDevice(const char*) { return Ret(-1); }
    virtual Ret getControllerInternalLogInfo(std::uint32_t, std::int32_t*, std::int32_t*, char*, unsigned char*, std::uint32_t) {
        return Ret(-1);
    }
    virtual Ret getControllerInternalLogData(std::uint32_t, unsigned char*, std::uint32_t) { return Ret(-1); }
    virtual Ret getAdapterStats(char*) { return Ret(-1); }
    virtual Ret setDataScrubActive(bool) { return Ret(-1); }
    // The argument type chooses between a priority and a number of days. A plain 7 goes to the
    // overload for days, since an integer doesn't convert to an enum. A priority that was kept as
    // an integer must therefore be cast back to EnumPriorityLevel first.
    virtual Ret setDataScrubRate(EnumPriorityLevel) { return Ret(-1); }
    virtual Ret setDataScrubRate(std::uint32_t /*days*/) { return Ret(-1); }
    virtual Ret pauseResumeIO(std::uint32_t) { return Ret(-1); }
    virtual Ret testAllSpares() { return Ret(-1); }
    virtual Ret updateVantixDeviceProperties() { return Ret(-1); }
    virtual Ret upgradeControllerFirmware(const char* /*fileName*/, bool, bool) { return Ret(-1); }
    virtual Ret startControllerDiagnostic(EnumAdapterDiagType) { return Ret(-1); }
    virtual Ret setCopyBack(bool) { return Ret(-1); }
    virtual Ret setTesselWrite(bool) { return Ret(-1); }
    virtual Ret setTesselBgCheck(bool) { return Ret(-1); }
    virtual Ret startBatteryCalibration() { return Ret(-1); }
    virtual Ret setAlarmState(EnumAlarmState) { return Ret(-1); }
    // The answer comes in the argument, while the Ret tells only whether the question could be
    // asked. With this default the flag keeps what the caller put in it.
    virtual Ret isPaused(bool&) { return Ret(-1); }
    virtual Ret clearPPITable() { return Ret(-1); }
    virtual std::uint32_t getCacheMemory() const { return 0; }
    virtual std::uint32_t getInstalledMemory() const { return 0; }
    virtual void setFeature(FeatureEnum feature, int value);
    // The 0 for a missing table looks the same as a feature that is stored as 0. To tell them
    // apart, check whether features is null.
    virtual int getFeature(FeatureEnum feature) const; // 0 without a capability table
    virtual Ret setAutoFailoverEnabled(bool) { return Ret(-1); }
    virtual Ret resetController() { return Ret(-1); }
    // SATA comes first here, although AdapterData declares the SAS mode first. Both arguments have
    // the same type, so a swap compiles.
    virtual Ret setPhysicalDriveCache(EnumHardDriveCacheMode /*sata*/, EnumHardDriveCacheMode /*sas*/) { return Ret(-1); }
    virtual Ret getSmartStats(char*, std::uint32_t& /*size*/) { return Ret(-1); }
    virtual Ret getSASSmartStats(char*, std::uint32_t& /*size*/) { return Ret(-1); }
    virtual Ret setDefaultLDTaskPriority(EnumPriorityLevel, bool) { return Ret(-1); }
    virtual Ret setPerformanceMode(EnumPerformanceMode) { return Ret(-1); }
    virtual Ret setPMStayAwakePeriod(std::uint32_t /*start*/, std::uint32_t /*end*/, std::uint32_t /*mainSwitch*/, unsigned char /*days*/) {
        return Ret(-1);
    }
    virtual Ret setPMSpinupLimits(std::uint32_t /*internal*/, std::uint32_t /*external*/) { return Ret(-1); }
    virtual Ret setPMUTCToLocalTimeDiff(std::int32_t) { return Ret(-1); }
    virtual Ret clearNvsRam() { return Ret(-1); }
    virtual Ret initializeHardDriveSet(AddrCollection&, bool) { return Ret(-1); }
    virtual Ret protectHardDriveSet(AddrCollection&, bool, bool) { return Ret(-1); }
    virtual Ret addDriveToTesselPool(AddrCollection&) { return Ret(-1); }
    virtual Ret removeDriveFromTesselPool(AddrCollection&) { return Ret(-1); }
    virtual Ret clearTesselPool() { return Ret(-1); }
    virtual Ret setTesselFlushAndFetchRate(std::uint32_t) { return Ret(-1); }
    virtual Ret setDirtyPageThresholdValue(std::uint32_t) { return Ret(-1); }
    virtual Ret setTesselRWFactor(std::uint32_t, std::uint32_t) { return Ret(-1); }
    virtual Ret setTesselWriteDisableAll() { return Ret(-1); }
    virtual Ret getTesselContainerList(std::int32_t*, std::int32_t*) { return Ret(-1); }
    virtual Ret getTesselMaxSize(std::uint64_t*) { return Ret(-1); }
    virtual Ret setSataNCQ(bool) { return Ret(-1); }
    virtual Ret StartTesselCoherencyCheck() { return Ret(-1); }
    virtual Ret setStatisticDataCollectionMode(bool) { return Ret(-1); }
    virtual Ret resetStatisticsCounters() { return Ret(-1); }
    virtual Ret isTesselHasDirtyData() { return Ret(-1); }
    virtual Ret setFunctionalMode(EnumFunctionalMode) { return Ret(-1); }
    virtual Ret setConnectorFunctionalMode(std::uint32_t /*mask*/) { return Ret(-1); }
    virtual Ret updateControllerSASPhyErrorLogInfo() { return Ret(-1); }
    virtual Ret clearControllerSASPhyErrorLogInfo(AddrCollection*) { return Ret(-1); }
    virtual Ret uninitializeHardDriveSet(AddrCollection&) { return Ret(-1); }
    virtual Ret GetPerfModeParameters(EnumPerformanceMode, PERF_MODE_PARAMS&) { return Ret(-1); }
    virtual Ret SetPerfModeParameters(EnumPerformanceMode, PERF_MODE_PARAMS&) { return Ret(-1); }
    virtual Ret smpPassThrough(unsigned char, std::uint32_t, SMPCommand&) { return Ret(-1); }
    virtual Ret getExpanderCount() { return Ret(-1); }
    virtual Ret setDDRCachePreservation(bool) { return Ret(-1); }
    virtual Ret setGlobalPhysicalDevicesWriteCachePolicy(EnumGlobalPhysicalDevicesWriteCachePolicy) { return Ret(-1); }
    virtual Ret setFairnessMode(EnumFairnessMode) { return Ret(-1); }
    // Takes a non-const reference, so the result of getFairnessParameterDetails() can't be passed
    // directly. Copy it to a variable, change the weights there and pass that.
    virtual Ret setFairnessParameters(FairnessParamDetails&) { return Ret(-1); }
    virtual Ret setMonitorLogSeverityLevel(EnumHistoryBufferLogSevLevel) { return Ret(-1); }
    virtual Ret setGlobalMaxSASPhyLinkRate(EnumGlobalMaxSASPhyLinkRate) { return Ret(-1); }
    virtual Ret getErrorTunableParam(EnumErrorTunableProfile, ERROR_TUNABLE_PARAM_STRUCT*) { return Ret(-1); }
    virtual Ret setErrorTunableParam(ERROR_TUNABLE_PARAM_STRUCT*) { return Ret(-1); }
    virtual Ret setErrorTunableProfile(EnumErrorTunableProfile) { return Ret(-1); }
    virtual bool isRedundantRaidLevelSupported();
    virtual Ret deleteMultipleLogicalDrives(std::vector<std::uint32_t>&, EnumDeleteAllLDForceOption, bool) { return Ret(-1); }
    // The callback is a plain function pointer without a context argument. A lambda works only if
    // it captures nothing, and any state it needs must be reachable some other way.
    virtual Ret runDiagnosticTest(EnumHardwareType, EnumHardwareDiagSubTask, HardwareDiagCallback) { return Ret(-1); }
    virtual Ret getPhyPCIDfeInfo(_DFE_RESP_STRUCT&, std::uint32_t) { return Ret(-1); }
    virtual Ret getPCISerdesInfo(_SERDES_REQ_RESP_STRUCT&) { return Ret(-1); }
    virtual Ret setPCISerdesInfo(_SERDES_REQ_RESP_STRUCT&) { return Ret(-1); }
    virtual Ret setPbsiConfiguration(_PBSI_REQ_RESP_STRUCT&) { return Ret(-1); }
    virtual Ret getPbsiConfiguration(_PBSI_REQ_RESP_STRUCT&) { return Ret(-1); }

    Channel* getChannel(std::uint32_t i) const { return nth(channels, i); }
    std::uint32_t getNumHardDrives() const { return static_cast<std::uint32_t>(hardDrives.size()); }
    // Returns a copy of the list, so the caller may loop over it while hardDrives changes. The
    // drives themselves aren't copied, and a pointer to a drive that is deleted meanwhile dangles.
    std::vector<HardDrive*> getAllHardDrives() const { return hardDrives; }
    // By position in the list; the drive of a number is found with getObject and its address.
    LogicalDrive* getLogicalDrive(std::uint32_t i) const { return nth(logicalDrives, i); }
    // Not const, because it works with drivesByAddress and may have to bring that index up to date
    // with hardDrives. The result can be empty or hold several drives, so don't take the first
    // without a check.
    std::vector<HardDrive*> drivesAt(std::uint32_t channelID, std::uint32_t deviceID); // one, unless a document repeats an address
    // The pointers are to entries that expanderList owns. They stay good when that list grows,
    // because each entry has its own allocation, but not after the entry is removed or the
    // controller is deleted.
    std::vector<_Expander_Info*> getExpanderListInfo() const;
    std::vector<SASPhy*> getControllerSASPhyInfo() const { return controllerSASPhyInfo; }

    // One bit for each lane of the connector.
    std::uint8_t getConnectorRAIDCapability(std::uint32_t connectorID) const;
    // With one bit for each lane the result can describe at most eight lanes; 0x0f, for example,
    // means that four lanes can do it.
    std::uint8_t getConnectorHBACapability(std::uint32_t connectorID) const;
    // A yes or no and not the mode itself: lanes in modes 2, 2, 2, 2 give 1, and 2, 2, 0, 2 give
    // 0, because a single lane in mode 0 decides.
    std::int32_t getConnectorFuncMode(std::uint32_t connectorID) const; // 1 when no lane of the connector is in mode 0, else 0
    bool isConnectorInTransitMode(std::int32_t i) const;

    // Use this instead of writing controllerType, which is public. A direct write would leave the
    // library type at its old value.
    void setAdapterType(EnumAdapterType type); // sets the library type too
    EnumControllerStatus getAdapterStatus() const { return controllerStatus; }
    // Changes only what the model remembers; no command goes to the controller.
    void setAdapterStatus(EnumControllerStatus status) { controllerStatus = status; }
    void setRescanPending(bool pending) { asyncRescanActive = pending; }
    // bytes must point to 8 bytes, and only 0 and 1 are entries of onBoardExpanders.
    void setOnBoardExpandersWWN(std::uint32_t index, const unsigned char* bytes);

    // This and the text getters below hand out a pointer and not a copy. Copy the text if you need
    // it after the controller has been changed or deleted.
    const char* getBiosVersion() const { return biosVersion.c_str(); }
    const char* getFirmwareVersion() const { return firmwareVersion.c_str(); }
    const char* getDeviceDriverVersion() const { return driverVersion.c_str(); }
    const char* getStagedVersion() const { return stagedFwVersion.c_str(); }
    const char* getFirmwareBootVersion() const { return firmwareBootVersion.c_str(); }
    const char* getDeviceVendor() const { return deviceVendor.c_str(); }
    const char* getDeviceName() const { return deviceName.c_str(); }
    const char* getSerialNumString() const { return serialNumber.c_str(); }
    const char* getBootDeviceWWN() const { return bootDeviceWWN.c_str(); }
    const char* getBuFuelSerialNumber() const { return buFuelSerialNumber.c_str(); }
    const char* getControllerWWN() const { return controllerWWN.c_str(); }
    std::int32_t getPhysicalSlot() const { return physicalSlot; }
    bool isUnattended() const { return unattended; }
    std::uint32_t getMaxTopLevelLogicalDrives() const { return maxTopLevelLogicalDrives; }
    std::uint32_t getReservedInBeginning() const { return reservedInBeginning; }
    std::uint32_t getReservedInEnd() const { return reservedInEnd; }
    std::int32_t getMaxStripeSize() const { return maxStripeSize; }
    std::int32_t getMinStripeSize() const { return minStripeSize; }
    std::int32_t getMaxJBODs() const { return maxJBODs; }
    // True when the bit is not in untold. With untold = 5, knows(untoldCopyBack) tests 5 & 2 = 0
    // and gives true, and knows(untoldScrub) tests 5 & 4 = 4 and gives false.
    bool knows(UntoldSetting setting) const { return !(untold & setting); }
    bool IsAutoFailoverEnabled() const { return autoFailoverEnabled; }
    EnumAlarmState getAlarmState() const { return alarmState; }
    std::int32_t getBatStatus() const { return batStatus; }
    bool IsBatTempWarning() const { return batTempWarning; }
    std::int32_t getBatFullCapacity() const { return batFullCapacity; }
    std::int32_t getBatRemainingCapacity() const { return batRemainingCapacity; }
    std::int32_t getBatCurrentDraw() const { return batCurrentDraw; }
    std::uint32_t getDataScrubRate() const { return dataScrubRate; }
    bool IsBLBUPresent() const { return blbuPresent; }
    std::int32_t getBLBUStatus() const { return blbuStatus; }
    std::uint32_t getFwBuildNum() const { return firmwareBuildNum; }
    std::uint32_t getBiosBuildNum() const { return biosBuildNum; }
    std::uint32_t getDriverBuildNum() const { return driverBuildNum; }
    std::uint32_t getFwBootBuildNum() const { return fwBootBuildNum; }
    bool IsDataScrubbingActive() const { return dataScrubbingActive; }
    bool IsCopyBackEnabled() const { return copyBackEnabled; }
    bool IsTesselDirty() const { return tesselDirty; }
    std::uint32_t getSerialNum0() const { return serialNum0; }
    std::uint32_t getSerialNum1() const { return serialNum1; }
    std::int32_t getHSTemperature() const { return heatSensorTemperature; }
    std::int32_t getHSThresholdHi() const { return heatSensorThresholdHi; }
    EnumHardDriveCacheMode getSasHDCacheMode() const { return sasHDCacheMode; }
    EnumHardDriveCacheMode getSataHDCacheMode() const { return sataHDCacheMode; }
    EnumGlobalPhysicalDevicesWriteCachePolicy getGlobalPhysicalDevicesWriteCachePolicy() const {
        return globalPhysicalDevicesWriteCachePolicy;
    }
    EnumPriorityLevel getDefaultLDTaskPriority() const { return defaultLDTaskPriority; }
    EnumPerformanceMode getPerformanceMode() const { return performanceMode; }
    std::uint32_t getSupportedPerformanceModes() const { return supportedPerformanceModes; }
    EnumFunctionalMode getFunctionalMode() const { return functionalMode; }
    std::int32_t getDDRCacheState() const { return ddrCacheState; }
    bool IsDDRCachePreservationEnabled() const { return ddrCachePreservationEnabled; }
    std::uint32_t getTotalDDRCachePreservedPercentage() const { return ddrCachePreservedTotalPercentage; }
    std::uint32_t getPMStayAwakeStart() const { return pmStayAwakeStart; }
    std::uint32_t getPMStayAwakeEnd() const { return pmStayAwakeStop; }
    std::uint32_t getPMSpinupInternalLimit() const { return pmSpinupLimitInternal; }
    std::uint32_t getPMSpinupExternalLimit() const { return pmSpinupLimitExternal; }
    bool isPMStayAwakeMainEnabled() const { return pmStayAwakeMainEnabled; }
    std::uint8_t getPMStayAwakeDays() const { return pmStayAwakeDays; }
    std::uint32_t getNumTesselAssignedDrives() const { return numTesselAssignedDrives; }
    std::uint32_t getMaxNumTesselAssignedDrives() const { return maxNumTesselAssignedDrives; }
    std::uint32_t getTesselFlushAndFetchRate() const { return tesselFlushAndFetchRate; }
    std::uint32_t getDirtyPageThresholdValue() const { return dirtyPageThresholdValue; }
    bool isSataNCQSupported() const { return sataNCQSupported; }
    bool isSataNCQEnabled() const { return sataNCQEnabled; }
    bool IsRuntimeBIOSEnabled() const { return runtimeBIOSEnabled; }
    bool IsArrayBBSSupportEnabled() const { return arrayBBSSupportEnabled; }
    bool IsPhysicalDrivesDisplayedDuringPOSTEnabled() const { return physicalDrivesDisplayedDuringPOSTEnabled; }
    std::int32_t getBackPlaneMode() const { return backPlaneMode; }
    std::int32_t getBiosHaltMissingDriveCount() const { return biosHaltMissingDriveCount; }
    bool isStatisticDataCollectionEnabled() const { return StatisticDataCollectionEnabled; }
    std::uint32_t getTesselReadFactor() const { return rBalanceFactor; }
    std::uint32_t getTesselWriteFactor() const { return wBalanceFactor; }
    std::uint64_t getTesselReadCachePoolSize() const { return tesselReadCachePoolSize; }
    bool iSTesselReadCachePoolSizeSupported() const { return tesselReadCachePoolSizeSupported; }
    bool isTesselBgCheckEnabled() const { return tesselBgCheckEnabled; }
    std::uint64_t getTesselCapacity() const { return tesselCapacity; }
    std::uint32_t getCpldLoadVersion() const { return cpldVersionLoaded; }
    std::uint32_t getCpldFlashVersion() const { return cpldVersionInFlash; }
    std::uint32_t getSeepromLoadVersion() const { return seepromVersionLoaded; }
    std::uint32_t getSeepromFlashVersion() const { return seepromVersionInFlash; }
    std::int32_t getBuStatus() const { return buStatus; }
    std::int32_t getBuStorageStatus() const { return buStorageStatus; }
    std::int32_t getBuFuelStatus() const { return buFuelStatus; }
    std::int32_t getBuFuelPresentTemperature() const { return buFuelPresentTemperature; }
    std::int32_t getBuFuelTemperatureThreshold() const { return buFuelTemperatureThreshold; }
    std::int32_t getBuFuelLifeTimeMaxTemperature() const { return buFuelLifeTimeMaxTemperature; }
    std::int32_t getBuFuelLifeTimeMinTemperature() const { return buFuelLifeTimeMinTemperature; }
    std::uint16_t getBuFuelPresentVoltage() const { return buFuelPresentVoltage; }
    std::uint16_t getBuFuelMaxVoltage() const { return buFuelMaxVoltage; }
    std::uint16_t getBuFuelLifeTimeMaxVoltage() const { return buFuelLifeTimeMaxVoltage; }
    std::uint16_t getBuFuelCurrentDraw() const { return buFuelCurrentDraw; }
    std::uint16_t getBuFuelMaxCurrentDraw() const { return buFuelMaxCurrentDraw; }
    std::uint16_t getBuHealth() const { return buHealth; }
    std::uint16_t getBuErrorCode() const { return buErrorCode; }
    std::uint16_t getBuFuelChargeLevel() const { return buFuelChargeLevel; }
    std::int32_t getBuFuelLifeTimeEstimate() const { return buFuelLifeTimeEstimate; }
    std::int32_t getHostBusType() const { return hostBusType; }
    std::int32_t getHostBusSpeed() const { return hostBusSpeed; }
    std::int32_t getHostBusLinkWidth() const { return hostBusLinkWidth; }
    std::int32_t getNumberOfConnectors() const { return numberOfConnectors; }
    EnumHistoryBufferLogSevLevel getMonitorLogSeverityLevel() const { return monitorLogSeverityLevel; }
    std::int32_t getMaxCompiledMonitorLogSeverityLevel() const { return maxCompiledMonitorLogSeverityLevel; }
    EnumGlobalMaxSASPhyLinkRate getGlobalMaxSASPhyLinkRate() const { return globalMaxSASPhyLinkRate; }
    std::uint32_t getMaxSimpleVolumes() const { return maxSimpleVolumes; }
    // The limit itself is already outside the user's range: with a limit of 64, the numbers 0 to
    // 63 can be the user's and 64 can't. Since it depends on the mode, ask again after a mode
    // change instead of keeping the number.
    std::uint32_t getLogicalDriveLimit() const; // in the present mode: from this number on a logical drive is not the user's own
    // Takes the number of a logical drive and not a position in logicalDrives, unlike
    // getLogicalDrive.
    bool isControllersOwn(std::uint32_t logicalDrive) const;  // a leg, a hidden source, or the SSD cache
    // The SSD cache is where this differs from isControllersOwn: for it that method says true and
    // this one false. Choose by whether the cache should be shown.
    bool isHidden(const LogicalDrive& drive) const;           // one of these, but not the SSD cache
    // If drives 0, 1 and 2 exist and 2 is a leg of another drive, the result is 0 and 1. These are
    // numbers, so they must not be used as an index for getLogicalDrive.
    std::vector<std::uint32_t> getUsersLogicalDrives() const; // the numbers of all others
    bool isControllerModeSupportsTessel() const { return controllerModeSupportsTessel; }
    EnumErrorTunableProfile getErrorTunableProfileID() const { return errorTunableProfileID; }
    std::uint16_t getExtendedLimitVersion() const { return extendedLimitVersion; }
    std::uint32_t getMaxPassthroughBufferSize() const { return maxPassthroughBufferSize; }
    std::int32_t getPbsiFrequency() const { return pbsiFrequency; }
    std::uint8_t getPbsiClockStretch() const { return pbsiClockStretch; }
    std::uint8_t getPbsiSlaveAddr() const { return pbsiSlaveAddr; }
    std::uint8_t getPbsiConfig() const { return pbsiConfig; }
    std::uint8_t getPbsiEnable() const { return pbsiEnable; }
    EnumFairnessMode getFairnessMode() const { return fairnessMode; }
    // A copy: changing it has no effect on the controller until it is handed to
    // setFairnessParameters.
    FairnessParamDetails getFairnessParameterDetails() const { return fairnessParameterDetails; }

    // Empty for a controller that was built in another way, so an empty list doesn't mean that no
    // RAID level is supported.
    std::vector<RaidSupportInfo> raidSupportList; // filled when the controller is read from XML
    // The lists here that hold plain pointers free nothing when they are cleared or destroyed;
    // only expanderList and features own what they point to.
    std::vector<Channel*> channels;
    std::vector<SCSIChannel*> scsiChannels;
    std::vector<SASChannel*> sasChannels;
    std::vector<SATAChannel*> sataChannels;
    // A logical drive that is made of two others counts once here, and its two parts are found
    // below it in the tree. The size is therefore not the number of all logical drives.
    std::vector<LogicalDrive*> logicalDrives; // those whose parent is no logical drive
    // Two connectors with four lanes each give eight entries, so the size must not be taken for
    // numberOfConnectors.
    std::vector<SASConnector*> sasConnectors; // one for each lane
    std::vector<std::unique_ptr<_Expander_Info>> expanderList;
    // A number of its own that isn't derived from expanderList.size(); code that changes the list
    // has to set it as well if the two should agree.
    std::uint32_t numberOfExpanders = 0;
    Buffer smpResponseBuffer;
    // Null as long as there is no capability table, so check it before use or go through
    // getFeature, which handles that case.
    std::unique_ptr<AdapterFeatures> features;

    // ---- Nothing in the system calls these ----

    SCSIChannel* getSCSIChannel(std::uint32_t i) const { return nth(scsiChannels, i); }
    SASChannel* getSASChannel(std::uint32_t i) const { return nth(sasChannels, i); }
    SATAChannel* getSATAChannel(std::uint32_t i) const { return nth(sataChannels, i); }
    LogicalDrive* getLogical(std::uint32_t i) const { return nth(logicalDrives, i); }
    std::uint32_t getNumLogicalDrives() const { return static_cast<std::uint32_t>(logicalDrives.size()); }
    std::vector<LogicalDrive*> getAllLogicalDrives() const { return logicalDrives; }
    SASConnector* getSASConnector(std::uint32_t i) const { return nth(sasConnectors, i); }
    std::uint32_t getNumSASConnector() const { return static_cast<std::uint32_t>(sasConnectors.size()); }
    std::uint32_t getNumberOfExpanders() const { return numberOfExpanders; }
    // Points into this object, so the buffer is shared by all callers and ends with the
    // controller.
    Buffer* getSMPResponseBuffer() { return &smpResponseBuffer; }
    EnumAdapterType getAdapterType() const { return controllerType; }
    // Can only set the flag; to clear it, write isClustered directly.
    void SetClustered() { isClustered = true; }
    void setTotalDDRCachePreservedPercentage(std::uint32_t percentage) { ddrCachePreservedTotalPercentage = percentage; }
    const char* getHardwareRevision() const { return hardwareRevision.c_str(); }
    std::uint32_t getLongSerialNum() const { return longSerialNum; }
    // Gives the flag as an integer, 0 or 1; isPMStayAwakeMainEnabled reads the same field as a
    // bool.
    std::int32_t getpmStayAwakeMainEnabled() const { return pmStayAwakeMainEnabled; }
    std::int32_t getProcessorClockSpeedInMhz() const { return processorClockSpeedInMhz; }
    std::int32_t getNumberofSpares() const { return numberOfSpares; }

private:
    // The 64-bit key has room for a 32-bit channel and a 32-bit device number together, so two
    // different addresses need not share a key. It is a multimap because a document can repeat an
    // address, and a plain map would drop the second drive. Entries may lag behind hardDrives
    // between calls, so look drives up through drivesAt and not here.
    std::unordered_multimap<std::uint64_t, HardDrive*> drivesByAddress; // of all hardDrives as drivesAt last saw them
};
