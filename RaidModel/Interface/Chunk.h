// A segment by which a hard drive or another logical drive contributes space to a logical drive.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/StorTypes.h"

// Keeps the plain values and links in ChunkData and adds the behaviour of a tree object in Chunk.
// A chunk is built from a provider and a consumer, from a bare channel and device number, or from
// a document element. The free space code of HardDrive uses chunks in both directions: it
// subtracts the extents of the existing ones and hands out the holes between them as new ones.
class HardDrive;
class LogicalDrive;
class SimpleXmlParser;

struct ChunkData {
    RaidObject* provider = nullptr;
    HardDrive* providerHardDrive = nullptr;
    LogicalDrive *providerLogical = nullptr, *consumer = nullptr;
    // The extent is half open: start 100 with count 50 covers sectors 100 to 149, and the next
    // chunk can start at 150.
    std::uint64_t startSector = 0, numSector = 0;
    std::uint32_t reserved = 0, group = 0, groupPosition = kUnset, groupSize = kUnset, enclosureID = kUnset, slotID = kUnset;
    std::uint32_t lostChannel = kUnset, lostDevice = kUnset; // where the drive was that the controller has no more
    EnumChunkType chunkType = chunkMetadata;
    EnumChunkState chunkState{};
};

class Chunk : public RaidObject, public ChunkData {
public:
    static constexpr ClassInfo kClass{"Chunk", "Chunk", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    Chunk();
    Chunk(RaidObject* provider, LogicalDrive* consumer, std::uint64_t start, std::uint64_t count, EnumChunkType type, std::uint32_t group,
          EnumChunkState state, std::uint32_t groupPosition, std::uint32_t groupSize);
    // Takes no provider, only an address, which is how HardDrive makes its holes. Here `reserved`
    // and `group` stand before the type, while the constructor above has the type before the
    // group; swapping two neighbouring numbers still compiles.
    Chunk(std::uint32_t channelID, std::uint32_t deviceID, std::uint64_t start, std::uint64_t count, std::uint32_t reserved,
          std::uint32_t group, EnumChunkType type, EnumChunkState state, std::uint32_t groupPosition, std::uint32_t groupSize);
    Chunk(RaidObject* provider, LogicalDrive* consumer, SimpleXmlParser& parser);
    Chunk(const Chunk& other);
    Chunk& operator=(const Chunk& other);
    ~Chunk() override;
    bool operator==(const Chunk& other) const;

    void describe(Attributes& visit) override;
    Addr addressInConfig() const override; // a replay finds the drive there that has taken its place
    using RaidObject::build;
    // Without the using-declaration above, this overload would hide the build functions of
    // RaidObject.
    void build(SimpleXmlParser& parser);

    std::uint64_t getStartSector() const { return startSector; }
    std::uint64_t getNumSector() const { return numSector; }
    std::uint32_t getReserved() const { return reserved; }
    EnumChunkType getChunkType() const { return chunkType; }
    EnumChunkState getChunkState() const { return chunkState; }
    std::uint32_t getGroup() const { return group; }
    std::uint32_t getGroupPosition() const { return groupPosition; }
    std::uint32_t getGroupSize() const { return groupSize; }
    std::uint32_t getEnclosureID() const { return enclosureID; }
    std::uint32_t getSlotID() const { return slotID; }
    HardDrive* getProviderHardDrive() const { return providerHardDrive; }
    LogicalDrive* getProviderLogical() const { return providerLogical; }
    LogicalDrive* getConsumer() const { return consumer; }
    RaidObject* getPhysicalDevice() const; // the providing drive, else the device at the chunk's own address

    void setProvider(RaidObject* object);
    // Changes this one pointer; the logical drive is not told.
    void setConsumer(LogicalDrive* logicalDrive) { consumer = logicalDrive; }
    void setGroup(std::uint32_t value) { group = value; }
    void setLostPlace(std::uint32_t channel, std::uint32_t device) { lostChannel = channel, lostDevice = device; }

    // ---- Nothing in the system calls this ----

    RaidObject* getProvider() const { return provider; }
};
