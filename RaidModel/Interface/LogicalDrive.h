// A logical drive: its state, settings and segments; and the form of it that is read back from XML.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

class Adapter;
class Array;
class Chunk;
class HardDrive;
class Progress;
class ProgressCollection;
class QorLogicalDriveInfo;
class SimpleXmlParser;
struct ChunkSpec;
struct LogicalDriveSpec;

// A new property also needs its line in `describe`, and its value in QorLogicalDriveUpdate.cpp.
struct LogicalDriveData {
    Adapter* adapter = nullptr;
    Array* array = nullptr;
    EnumLogicalDeviceState state{};
    EnumLogicalDeviceSubState subState = subStateUnset;
    EnumRaidLevel raidLevel{};
    bool userSizeInput = false;
    std::uint64_t userSize = 0, dataSpace = 0, paritySpace = 0;
    std::int32_t userSizeUnit = 0, osDiskNumber = 0, taskPriority = 0, snapshotType = 0;
    EnumLogicalDriveCacheMode writeCacheMode{}, readCacheMode{}, readCacheSetting{}, writeCacheSetting{};
    EnumInitMethod initMethod = initQuick;
    EnumLogicalDriveHasPartition hasPartition{};
    EnumStripeSize stripeSize = stripeSizeDefault;
    EnumLDMorphType morphType{};
    EnumLogicalDevicePMState pmState{};
    bool blockedAccess = false, lastDriveInArray = false, OSPartition = false, taskInProgress = false, snapshotBUMode = false,
         snapshotBUComplete = false, bootDrive = false, bootable = false, quickInit = false, unconfig = false, readOnly = false,
         locked = false, forcedOnline = false, createdWithNoBuild = false, createdWithNoInit = false, pmEnabled = false, isTessel = false;
    bool stateUnread = false; // the controller did not tell all that the state rests on
    FixedText<31> driveLetter;
    FixedText<127> unixMountPoint = "none";
    std::uint32_t uniqueID = 0, snapshotPartnerID = kUnset, snapshotCapacityUsed = 0, badBlockCount = 0, forceOnlineFlags = 0,
                  blockSize = 0, pmStandbyTimer = 0, pmOffTimer = 0, pmVerifyTimer = 0, disksetID = kUnset,
                  hiddenRaidVolumeContainer = 0xFFFFFFFF;
    std::int32_t numMissingMembers = kUnset, morphPartnerID = kUnset, raid5EEState = kUnset;
    struct {
        std::uint32_t valid = 0;
        std::int32_t month = -1, day = -1, year = -1;
    } createDate;
    struct {
        std::uint32_t valid = 0;
        std::int32_t hour = -1, minute = -1, second = -1, milliSecond = -1;
    } createTime;
    EnumTesselPreferredSetting tesselPreferredSetting{};
    EnumTesselWriteCachePreferredSetting tesselWriteCachePreferredSetting{};
    EnumTesselWriteCachePolicySetting tesselWriteCachePolicySetting = tesselPolicyUnset;
    std::uint32_t tesselSetting = 0, tesselWriteCacheSetting = 0, tesselWCProtected = 0, tesselWCNoBattery = 0, tesselWCNonRedundant = 0;
    std::string name, secondaryLogicals; // the numbers of the containers that it is made of
};

class LogicalDrive : public RaidObject, public LogicalDriveData {
public:
    static constexpr ClassInfo kClass{"LogicalDrive", "LogicalDrive", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    LogicalDrive();
    LogicalDrive(Adapter* adapter, Array* array, std::uint32_t id, EnumLogicalDeviceState state, EnumRaidLevel raidLevel,
                 std::uint64_t dataSpace, std::uint64_t paritySpace, bool blockedAccess, EnumLogicalDriveCacheMode writeCacheMode,
                 bool lastDriveInArray, bool OSPartition);
    LogicalDrive(Adapter* adapter, std::uint32_t id);
    LogicalDrive(const LogicalDrive& other);
    LogicalDrive& operator=(const LogicalDrive& other); // its properties; neither its place in the tree nor its lists
    ~LogicalDrive() override;
    bool operator==(const LogicalDrive& other) const;

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    void build() override;

    virtual EnumLogicalDriveCacheMode getReadCacheMode() const { return readCacheMode; }
    virtual EnumInitMethod getInitMethod() const { return initMethod; }
    virtual Ret synchronize() { return Ret(-1); }
    virtual Ret verify() { return Ret(-1); }
    virtual Ret rebuild() { return Ret(-1); }
    virtual Ret getProgress(Progress&) { return Ret(-1); }
    virtual Ret getProgress(ProgressCollection& list);
    virtual Ret initialize() { return Ret(-1); }
    virtual Ret setName(const char* text);
    virtual Ret setState(EnumLogicalDeviceState, EnumLogicalDeviceFOCmd, std::uint32_t) { return Ret(-1); }
    virtual Ret containerSwapDrives() { return Ret(-1); }
    virtual Ret setBootable(bool) { return Ret(-1); }
    virtual Ret setCache(EnumLogicalDriveCacheMode, EnumLogicalDriveCacheMode) { return Ret(-1); }
    virtual Ret initializeLogicalDrive(EnumInitMethod, EnumPriorityLevel) { return Ret(-1); }
    virtual Ret deleteLogicalDrive() { return Ret(-1); }
    virtual Ret identifyDevice(bool) { return Ret(-1); }
    virtual Ret setBlockedAccess(bool) { return Ret(-1); }
    virtual Ret setTaskPriority(std::uint32_t /*taskID*/, EnumPriorityLevel) { return Ret(-1); }
    virtual const char* getName() const { return name.c_str(); }
    virtual Ret increaseSize(const std::vector<ChunkSpec>&, EnumPriorityLevel) { return Ret(-1); }
    virtual Ret setStripeSize(EnumStripeSize) { return Ret(-1); }
    virtual Ret modify(const LogicalDriveSpec&) { return Ret(-1); }
    virtual Ret isTesselHasDirtyData() { return Ret(-1); }
    virtual Ret setPMEnabled(bool) { return Ret(-1); }
    virtual Ret setPMTimers(std::uint32_t /*standby*/, std::uint32_t /*off*/, std::uint32_t /*verify*/) { return Ret(-1); }
    virtual Ret setTesselPreferredCache(EnumTesselPreferredSetting) { return Ret(-1); }
    virtual Ret setPreferredTesselWriteCache(EnumTesselWriteCachePreferredSetting, EnumTesselWriteCachePolicySetting) { return Ret(-1); }
    virtual void getSecondLevelVectorInfo(std::vector<QorLogicalDriveInfo*>&) {}
    virtual bool hasFailed() const { return false; } // does not only look so: it serves nobody

    EnumLogicalDeviceState getState() const { return state; }
    bool isReconfiguring() const { // alone or beside a degraded or suboptimal state
        return state == logicalReconfiguring || state == logicalDegradedReconfiguring || state == logicalSuboptimalReconfiguring;
    }
    EnumLogicalDeviceSubState getSubState() const { return subState; }
    EnumRaidLevel getRaidLevel() const { return raidLevel; }
    std::uint64_t getDataSpace() const { return dataSpace; }
    std::uint64_t getDataSpace64() const { return dataSpace; }
    std::uint64_t getParitySpace() const { return paritySpace; }
    std::uint64_t getParitySpace64() const { return paritySpace; }
    bool getBlockedAccess() const { return blockedAccess; }
    std::uint32_t getUniqueID() const { return uniqueID; }
    std::int32_t getTaskPriority() const { return taskPriority; }
    bool getTaskInProgress() const { return taskInProgress; }
    EnumLogicalDriveCacheMode getWriteCacheSetting() const { return writeCacheSetting; }
    EnumLogicalDriveCacheMode getWriteCacheMode() const { return writeCacheMode; }
    EnumLogicalDriveCacheMode getReadCacheSetting() const { return readCacheSetting; }
    bool hasOSPartition() const { return OSPartition; }
    EnumLogicalDriveHasPartition getHasPartition() const { return hasPartition; }
    Adapter* getAdapter() const { return adapter; }
    Array* getArray() const { return array; }
    EnumStripeSize getStripeSize() const { return stripeSize; }
    const char* getDriveLetter() const { return driveLetter.c_str(); }
    std::int32_t getSnapshotType() const { return snapshotType; }
    std::uint32_t getSnapshotPartnerID() const { return snapshotPartnerID; }
    std::uint32_t getSnapshotCapacityUsed() const { return snapshotCapacityUsed; }
    bool isBootDrive() const { return bootDrive; }
    // Or "none", "unknown" without a mount table, "empty" when the host has no device for it. What the host has open without a mount, as
    // volume managers, swap and databases do, is mounted on `openOnHost`.
    const char* getUnixMountPoint() const { return unixMountPoint.c_str(); }
    static constexpr char openOnHost[] = "the host";
    bool mayBeMounted() const { return unixMountPoint == "empty" || unixMountPoint == "unknown"; } // nobody can tell
    bool isMounted() const { return unixMountPoint != "none" && !mayBeMounted(); }
    // Whether the host may still want what is on it. Nobody can read the partitions of one that has failed.
    bool mayHoldData() const { return isMounted() || (hasPartition != partitionNo && (mayBeMounted() || !hasFailed())); }
    std::uint32_t getBadBlockCount() const { return badBlockCount; }
    std::int32_t getRaid5EEState() const { return raid5EEState; }
    bool isLocked() const { return locked; }
    bool isCreatedWithNoBuild() const { return createdWithNoBuild; }
    bool isCreatedWithNoInit() const { return createdWithNoInit; }
    std::uint32_t getForceOnlineFlags() const { return forceOnlineFlags; }
    bool canBeForcedOnline() const { return (forceOnlineFlags & 3) == 3; } // the controller says so
    std::uint32_t getBlockSize() const { return blockSize; }
    std::uint64_t getUserSize() const { return userSize; }
    std::int32_t getUserSizeUnit() const { return userSizeUnit; }
    bool getPMEnabled() const { return pmEnabled; }
    std::uint32_t getPMStandbyTimer() const { return pmStandbyTimer; }
    std::uint32_t getPMOffTimer() const { return pmOffTimer; }
    std::uint32_t getPMVerifyTimer() const { return pmVerifyTimer; }
    EnumLogicalDevicePMState getPMState() const { return pmState; }
    EnumTesselPreferredSetting getTesselPreferredSetting() const { return tesselPreferredSetting; }
    std::uint32_t getTesselSetting() const { return tesselSetting; }
    EnumTesselWriteCachePreferredSetting getTesselWriteCachePreferredSetting() const { return tesselWriteCachePreferredSetting; }
    std::uint32_t getTesselWriteCacheSetting() const { return tesselWriteCacheSetting; }
    EnumTesselWriteCachePolicySetting getTesselWriteCachePolicySetting() const { return tesselWriteCachePolicySetting; }
    std::uint32_t getTesselWCProtected() const { return tesselWCProtected; }
    std::uint32_t getTesselWCNoBattery() const { return tesselWCNoBattery; }
    std::uint32_t getTesselWCNonRedundant() const { return tesselWCNonRedundant; }
    bool getIsTessel() const { return isTessel; }

    void setHasPartitionProperty(EnumLogicalDriveHasPartition value);
    void setPMState(EnumLogicalDevicePMState value) { pmState = value; }
    void setSubState(EnumLogicalDeviceSubState value) { subState = value; }
    void addToParitySpace(std::uint64_t blocks) { paritySpace += blocks; }
    void mergeStateProperty(EnumLogicalDeviceState reported); // keeps the worst combination of the states reported so far

    std::uint32_t getNumHardDrives() const { return static_cast<std::uint32_t>(hardDrives.size()); }
    std::uint32_t getNumHardDriveChunks() const { return static_cast<std::uint32_t>(hardDriveChunks.size()); }
    HardDrive* getHardDrive(std::uint32_t i) const { return nth(hardDrives, i); }
    LogicalDrive* getLogicalDrive(std::uint32_t i) const { return nth(logicalDrives, i); }
    std::vector<HardDrive*> getHardDriveVector() const { return hardDrives; }
    std::vector<Chunk*> getHardDriveChunkVector() const { return hardDriveChunks; }
    std::vector<Chunk*> enumerateChunks() const { return hardDriveChunks; }
    void getHardDrives(std::vector<HardDrive*>& out) const { out = hardDrives; }
    Chunk* getSmallestChunk() const;

    void recordSpare(HardDrive* drive) { assignedSpares.push_back(drive); }

    // Views of the tree, in the order in which the objects came. A dedicated spare counts among the hard drives, as its chunk
    // names a device; who wants members alone leaves out the chunks of type 3.
    std::vector<Chunk*> hardDriveChunks, logicalDriveChunks;
    std::vector<HardDrive*> hardDrives, assignedSpares;
    std::vector<LogicalDrive*> logicalDrives, secondLevelLogicals;

    // ---- Nothing in the system calls these ----

    std::int32_t getOsDiskNumber() const { return osDiskNumber; }
    bool getLastDriveInArray() const { return lastDriveInArray; }
    bool getSnapshotBUMode() const { return snapshotBUMode; }
    bool getSnapshotBUComplete() const { return snapshotBUComplete; }
    bool isBootable() const { return bootable; }
    const char* getSecondaryLogicals() const { return secondaryLogicals.c_str(); }
    std::int32_t getNumMissingMembers() const { return numMissingMembers; }
    EnumLDMorphType getMorphType() const { return morphType; }
    std::int32_t getMorphPartnerID() const { return morphPartnerID; }
    bool isQuickInit() const { return quickInit; }
    bool isUnconfig() const { return unconfig; }
    bool isReadOnly() const { return readOnly; }
    bool isForcedOnline() const { return forcedOnline; }
    void setMorphTypeProperty(EnumLDMorphType value) { morphType = value; }
    void setMorphPartnerID(std::int32_t value) { morphPartnerID = value; }
    HardDrive* getAssignedSpare(std::uint32_t i) const { return nth(assignedSpares, i); }
    Chunk* getHardDriveChunk(std::uint32_t i) const { return nth(hardDriveChunks, i); }
    Chunk* getLogicalDriveChunk(std::uint32_t i) const { return nth(logicalDriveChunks, i); }
    std::vector<HardDrive*> getAssignedSpareVector() const { return assignedSpares; }
    std::vector<Chunk*> getLogicalDriveChunkVector() const { return logicalDriveChunks; }
    std::vector<LogicalDrive*> getSecondLevelLogicalVector() const { return secondLevelLogicals; }
    void addHardDriveVector(HardDrive* drive) { hardDrives.push_back(drive); }
    void addAssignedSpare(HardDrive* drive);
};

class BasicLogicalDrive : public LogicalDrive {
public:
    static constexpr ClassInfo kClass{"BasicLogicalDrive", "LogicalDrive", &LogicalDrive::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    BasicLogicalDrive();
    BasicLogicalDrive(Adapter* adapter, Array* array, std::uint32_t id, EnumLogicalDeviceState state, EnumRaidLevel raidLevel,
                      std::uint64_t dataSpace, std::uint64_t paritySpace, bool blockedAccess, EnumLogicalDriveCacheMode writeCacheMode,
                      bool lastDriveInArray, bool OSPartition);
    BasicLogicalDrive(Adapter* adapter, SimpleXmlParser& parser);
    BasicLogicalDrive(const BasicLogicalDrive& other);
    ~BasicLogicalDrive() override;

    using LogicalDrive::build;
    virtual void build(SimpleXmlParser& parser);

private:
    void addNested(BasicLogicalDrive* nested);
    void addSegment(Chunk* segment);
};
