// A disk drive: capacity, settings, spare role, slot and the segments that logical drives use on it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "RaidModel/Interface/FreeSpace.h"
#include "RaidModel/Interface/PhysicalDevice.h"
#include "storlib/util/Addr.h"
#include "storlib/util/Buffer.h"

class Chunk;
class LogicalDrive;
class Progress;
class ProgressCollection;
class SimpleXmlParser;
struct DISK_DIAGNOSTIC_STATE;

// Whether a drive can stand in for a member of a logical drive.
enum class SpareFit { good, noRedundancy, tooSmall, sataForSas, sasForSata };

// Kept apart from HardDrive so that the copy constructors can take it whole, while assignment and
// comparison pick fields through member pointers. A field added here is copied by construction at
// once, but operator= and operator== ignore it until it joins their lists.
struct HardDriveData {
    // Counted in blocks. A maxUsableBlocks of 0 means no limit is known, and fitAsSpare() then
    // uses size.
    std::uint64_t size = 0, maxUsableBlocks = 0, numUsableBlocks = 0;
    EnumHardDriveCacheMode writeCacheEnable = driveCacheUnknown;
    EnumSpareType spareType{};
    bool pfaError = false, pfaSupported = false, pfaEnabled = false, writeCacheEnableSupported = false, selfTestSupported = false,
         OSPartition = false, osPartitionPresent = false, taskInProgress = false, isCandidateSpare = false, jbod = false, rawDevice = false,
         temperatureIsSupported = false, nonSpinning = false, TesselCapable = false, TesselAssigned = false, sataNCQEnabled = false,
         ataSecuritySupport = false, multiLUNDevice = false;
    // Enclosure, slot and disk set start as kUnset rather than 0, so that number 0 remains usable
    // as a real position.
    std::uint32_t blockSize = 0, enclosureID = kUnset, slotID = kUnset, pmState = 0, pmSupportedStates = 0, numberOfLuns = 0,
                  clusterState = 0, disksetID = kUnset;
    std::int32_t recentTemperature = 0;
    // addAssignedLogical() extends spareList together with assignedLogicals. A copied drive keeps
    // the IDs in spareList but starts without connectors.
    std::vector<std::int32_t> spareList, connectorIDVec; // logical drives that the drive protects; connectors that reach it
};

class HardDrive : public PhysicalDevice, public HardDriveData {
public:
    // The last value points at the entry of the base class, which chains the classes together.
    static constexpr ClassInfo kClass{"HardDrive", "HardDrive", &PhysicalDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    HardDrive();
    HardDrive(Adapter* adapter, Channel* channel, std::uint32_t deviceID, std::uint64_t size, EnumPhysicalDeviceState state,
              const char* vendor, const char* model, const char* serialNumber, const char* firmwareLevel, bool pfaError,
              EnumHardDriveCacheMode writeCacheEnable, bool writeCacheEnableSupported, bool selfTestSupported, bool OSPartition,
              const char* fruNumber, bool pfaSupported);
    HardDrive(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
    HardDrive(const HardDrive& other);
    // Places a copy under another adapter and channel. Children and links to logical drives do not
    // come along.
    HardDrive(Adapter* adapter, Channel* channel, const HardDrive& other);
    HardDrive& operator=(const HardDrive& other);
    // Must stay defined in the source file: destroying placeholders needs the full LogicalDrive
    // type, which is just declared here.
    ~HardDrive() override;
    // Not virtual, so the static type of the left operand decides which comparison runs.
    bool operator==(const HardDrive& other) const;

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    // Works on attributes that have been read already; the overload with a parser, below, does the
    // reading.
    void build() override;

    // Ret(-1) is the answer of a drive whose class does not offer the operation. The same default
    // serves the other operations below that return a Ret, except getProgress() for a collection.
    virtual Ret setWriteCacheEnable(bool) { return Ret(-1); }
    virtual Ret setPhysicalDriveCache(EnumHardDriveCacheMode) { return Ret(-1); }
    virtual Ret initializeHardDrive() { return Ret(-1); }
    virtual Ret downHardDrive(bool) { return Ret(-1); }
    virtual Ret startDiskDiagnostic(EnumDiskDiagType) { return Ret(-1); }
    virtual Ret abortDiskDiagnostic() { return Ret(-1); }
    virtual Ret getDiskDiagnosticProgress(DISK_DIAGNOSTIC_STATE&) { return Ret(-1); }
    virtual Ret getDiskDiagnosticResults(DISK_DIAGNOSTIC_STATE&) { return Ret(-1); }
    virtual Ret startTask(EnumHardDriveTask, const char* /*password*/) { return Ret(-1); }
    virtual Ret getProgress(Progress&) { return Ret(-1); }
    // Works in this class, unlike the overload above. A derived class that overrides one of the
    // two hides the other by name unless it adds a using declaration.
    virtual Ret getProgress(ProgressCollection& list);
    // A plain number and not a Ret: the default 0 is a value, not a refusal.
    virtual std::int32_t getPfaWarn() { return 0; }
    virtual Ret createGlobalHotSpare() { return Ret(-1); }
    virtual Ret createAssignedHotSpare(const AddrCollection&) { return Ret(-1); }
    virtual Ret createAssignedHotSpare(LogicalDrive*) { return Ret(-1); }
    virtual Ret createCandidateHotSpare() { return Ret(-1); }
    virtual Ret deleteHotSpare() { return Ret(-1); }
    virtual Ret deleteAssignedHotSpare(const AddrCollection&) { return Ret(-1); }
    virtual Ret createJBOD() { return Ret(-1); }
    virtual Ret deleteJBOD() { return Ret(-1); }
    virtual void build(SimpleXmlParser& parser);
    virtual Ret upgradeSATADriveFirmware(const char* /*file*/, std::uint32_t /*chunkSize*/, unsigned char /*mode*/) { return Ret(-1); }
    virtual Ret GetSataIdentifyWord(std::uint32_t /*index*/, std::uint32_t* /*word*/) { return Ret(-1); }
    virtual Ret upgradeSASDriveFirmware(const char* /*file*/, std::uint32_t /*chunkSize*/, unsigned char /*mode*/) { return Ret(-1); }
    virtual Ret setATASecurePassword(const char*) { return Ret(-1); }
    virtual Ret clearATASecurePassword(const char*) { return Ret(-1); }
    virtual Ret getSmartInfoById(char*, char*, std::uint32_t&) { return Ret(-1); }
    virtual Ret SetWearOutParams(std::uint32_t, std::uint32_t, std::uint32_t) { return Ret(-1); }
    virtual Ret readDriveFirmwareFile(const char* /*file*/, Buffer& /*image*/) { return Ret(-1); }

    std::uint64_t getSize() const { return size; }
    // Hands out the raw field, so a caller has to deal with 0 itself, as fitAsSpare() does.
    std::uint64_t getMaxUsableBlocks() const { return maxUsableBlocks; }
    bool getPfaError() const { return pfaError; }
    bool getPfaSupported() const { return pfaSupported; }
    bool getPfaEnabled() const { return pfaEnabled; }
    EnumHardDriveCacheMode getWriteCacheEnable() const { return writeCacheEnable; }
    bool getWriteCacheEnableSupported() const { return writeCacheEnableSupported; }
    // Reports OSPartition; the separate osPartitionPresent goes out through describe().
    bool getOSPartitionInfo() const { return OSPartition; }
    bool getTaskInProgress() const { return taskInProgress; }
    EnumSpareType getSpareType() const { return spareType; }
    bool isJBOD() const { return jbod; }
    bool isRAWDevice() const { return rawDevice; }
    bool isHostsOwn() const { return state == driveRaw || state == driveRawVantix; } // the host works on the drive itself
    bool isDriveInTransistMode() const; // with the next start a connector of it changes its mode
    std::uint32_t getBlockSize() const { return blockSize; }
    std::uint32_t getEnclosureID() const { return enclosureID; }
    std::uint32_t getSlotID() const { return slotID; }
    bool getTemperatureIsSupported() const { return temperatureIsSupported; }
    std::int32_t getRecentTemperature() const { return recentTemperature; }
    std::int32_t getSpareListSize() const { return static_cast<std::int32_t>(spareList.size()); }
    // Points into the vector: getSpareListSize() gives the length, and the next
    // addAssignedLogical() may invalidate the pointer. Do not read through it when the size is 0.
    const std::int32_t* getSpareList() const { return spareList.data(); }
    std::uint32_t getPMState() const { return pmState; }
    std::uint32_t getPMSupportedStates() const { return pmSupportedStates; }
    bool IsNonSpinning() const { return nonSpinning; }
    bool IsTesselCapable() const { return TesselCapable; }
    bool IsTesselAssigned() const { return TesselAssigned; }
    bool IsSataNCQEnabled() const { return sataNCQEnabled; }
    bool IsATAsecuritySupport() const { return ataSecuritySupport; }
    // Returns a copy, so changes to it do not reach the drive.
    std::vector<std::int32_t> getConnectorIDVec() const { return connectorIDVec; }
    // Gives access to the drive's own buffer, so what a caller writes there stays with the drive.
    Buffer& getImageBuffer() { return imageBuffer; }

    // Changes the type alone. addAssignedLogical() also adjusts the state, the lists and the
    // segments.
    void setSpareTypeProperty(EnumSpareType value) { spareType = value; }
    void setEnclosureID(std::uint32_t value) { enclosureID = value; }
    void setSlotID(std::uint32_t value) { slotID = value; }
    // Appends one connector despite the name: call it once per connector. Setting 1 and then 2
    // leaves both in the list.
    void setConnectorIDVec(std::int32_t connectorID) { connectorIDVec.push_back(connectorID); }

    // Just a query. addAssignedLogical() does not consult it, so a caller that depends on the fit
    // has to ask beforehand.
    SpareFit fitAsSpare(const LogicalDrive& logicalDrive) const;
    // Another name for the virtual operation, so an override in a derived class is reached and the
    // default refusal applies otherwise.
    Ret createDedicatedHotSpare(const AddrCollection& logicalDrives) { return createAssignedHotSpare(logicalDrives); }
    void addAssignedLogical(LogicalDrive* logicalDrive);                // the drive becomes a dedicated spare of the logical drive
    void linkAssigned(const std::vector<LogicalDrive*>& logicalDrives); // puts these in the place of the placeholders read from XML
    std::vector<Chunk*> getChunks() const; // the segments that the controller's logical drives use on this drive

    // What neither a segment nor a reserved area of the drive or the controller takes. 0 blocks: the drive's size.
    FreeSpaceVector getFreeSpace(std::uint64_t numSectors = 0) const;
    // Stores a snapshot. Segments added or removed afterwards do not show in freeSpace until the
    // next call.
    void InitFreeSpace(std::uint64_t numSectors) { freeSpace = getFreeSpace(numSectors); }
    // Holes are new objects outside the tree, owned by the caller.
    std::vector<Chunk*> enumerateHoles();
    std::vector<Chunk*> enumerateHolesFromHarddisk();
    Chunk* getLargestHoleToCreateLogical();

    // Filled by descendantAdded() as segments join the tree. getChunks() returns different
    // objects, those of the logical drives.
    std::vector<Chunk*> chunks; // children of the drive
    // Not owned. Between build() and linkAssigned() the entries point at placeholders, which carry
    // an ID but no adapter.
    std::vector<LogicalDrive*> assignedLogicals;
    FreeSpaceVector freeSpace; // valid after InitFreeSpace

    // ---- Nothing in the system calls these ----

    bool getSelfTestSupported() const { return selfTestSupported; }
    bool getCandidateSpare() const { return isCandidateSpare; }
    Chunk* getChunk(std::uint32_t i) const { return nth(chunks, i); }
    std::vector<Chunk*> getChunkVector() const { return chunks; }
    LogicalDrive* getAssignedLogicalDrive(std::uint32_t i) const { return nth(assignedLogicals, i); }
    std::vector<LogicalDrive*> getNumAssignedLogical() const { return assignedLogicals; } // the list, despite the name
    Chunk* getLargestHole();

private:
    std::vector<Chunk*> holesBetween(const std::vector<Chunk*>& used) const;

    // The unique_ptr elements cannot be copied, so the hand-written copy operations leave this
    // list out and a copy has no links pending.
    std::vector<std::unique_ptr<LogicalDrive>> placeholders; // bare IDs read from XML, until the controller's reader links them
    Buffer imageBuffer;
};
