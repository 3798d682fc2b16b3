// A request to create or change a logical drive, and the segments that it is made of.
#pragma once
#include <cstdint>
#include <vector>

#include "storlib/util/ModelEnums.h"
#include "storlib/util/StorTypes.h"

struct chunkspec {
    std::uint32_t logicalDriveID, channelID, deviceID, startBlock, numBlocks, groupNum, chunkType;
};

// A segment lies on a logical drive or on a hard drive: setting the one unsets the other.
class ChunkSpec {
public:
    ChunkSpec() = default;
    ChunkSpec(std::uint32_t channelID, std::uint32_t deviceID, std::uint64_t startBlock, std::uint64_t numBlocks, std::uint32_t groupNum,
              EnumChunkType chunkType)
        : channelID(channelID),
          deviceID(deviceID),
          startBlock(startBlock),
          numBlocks(numBlocks),
          groupNum(groupNum),
          chunkType(chunkType) {}
    explicit ChunkSpec(const chunkspec& c)
        : logicalDriveID(c.logicalDriveID),
          channelID(c.channelID),
          deviceID(c.deviceID),
          startBlock(c.startBlock),
          numBlocks(c.numBlocks),
          groupNum(c.groupNum),
          chunkType(EnumChunkType(c.chunkType)) {}
    void reset() { *this = ChunkSpec(); }

    std::uint32_t getLogicalDriveID() const { return logicalDriveID; }
    std::uint32_t getChannelID() const { return channelID; }
    std::uint32_t getDeviceID() const { return deviceID; }
    std::uint64_t getStartBlock() const { return startBlock; }
    std::uint64_t getNumBlocks() const { return numBlocks; }
    std::uint32_t getGroupNum() const { return groupNum; }
    EnumChunkType getChunkType() const { return chunkType; }

    void setLogicalID(std::uint32_t id) {
        logicalDriveID = id;
        if (id != kUnset) channelID = deviceID = kUnset;
    }
    void setHardDriveID(std::uint32_t channel, std::uint32_t device) {
        channelID = channel, deviceID = device;
        if (channel != kUnset && device != kUnset) logicalDriveID = kUnset;
    }
    void setChannelID(std::uint32_t id) { channelID = id; }
    void setDeviceID(std::uint32_t id) { deviceID = id; }
    void setStartBlock(std::uint64_t block) { startBlock = block; }
    void setNumBlocks(std::uint64_t count) { numBlocks = count; }
    void setGroupNum(std::uint32_t group) { groupNum = group; }

private:
    std::uint32_t logicalDriveID = kUnset, channelID = kUnset, deviceID = kUnset;
    std::uint64_t startBlock = 0, numBlocks = 0;
    std::uint32_t groupNum = 0;
    EnumChunkType chunkType = chunkSegment;
};

class LogicalDriveSpec {
public:
    LogicalDriveSpec() = default;
    LogicalDriveSpec(EnumRaidLevel level, EnumStripeSize stripe, const char* driveName)
        : name(driveName), raidLevel(level), stripeSize(stripe) {}

    void reset() { reset(raidLevelUnset, stripeSizeDefault, ""); }
    void reset(EnumRaidLevel level, EnumStripeSize stripe, const char* driveName) { // all but the block size
        const std::uint32_t keptBlockSize = blockSize;
        *this = LogicalDriveSpec(level, stripe, driveName);
        blockSize = keptBlockSize;
    }
    void setName(const char* text) { name = text; }
    const char* getName() const { return name.c_str(); }
    void addChunk(const ChunkSpec& chunk) { chunks.push_back(chunk); }
    void addChunk(std::uint32_t channelID, std::uint32_t deviceID, std::uint64_t startBlock, std::uint64_t numBlocks,
                  std::uint32_t groupNum, EnumChunkType chunkType) {
        chunks.emplace_back(channelID, deviceID, startBlock, numBlocks, groupNum, chunkType);
    }

    FixedText<31> name;
    std::vector<ChunkSpec> chunks;
    EnumRaidLevel raidLevel = raidLevelUnset;
    EnumStripeSize stripeSize = stripeSizeDefault;
    EnumLogicalDriveCacheMode readCacheSetting = cacheOn, writeCacheSetting = cacheOn;
    EnumTesselPreferredSetting tesselPreferredSetting = tesselEnabled;
    EnumTesselWriteCachePreferredSetting tesselWriteCachePreferredSetting = tesselWriteCacheEnabled;
    EnumTesselWriteCachePolicySetting tesselWriteCachePolicySetting = tesselPolicyDefault;
    EnumInitMethod initMethod = initBuild;
    EnumPriorityLevel taskPriority = priorityHigh;
    bool isTessel = false;       // the request creates the SSD cache device itself
    std::uint32_t blockSize = 0; // must be set: places and sizes count in blocks of so many bytes, those of the drives
};
