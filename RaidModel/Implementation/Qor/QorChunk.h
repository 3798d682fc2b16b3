// A segment of a hard drive, with what the controller says of the partition.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Chunk.h"

class QorAdapter;
class QorBasicLogicalDrive;
class QorHardDrive;

class QorChunk : public Chunk {
public:
    static constexpr ClassInfo kClass{"QorChunk", "Chunk", &Chunk::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    // The partition's type overrules the state; without a partition the state stays.
    QorChunk(const RIR_PARTITION_INFO* partition, RaidObject* provider, LogicalDrive* consumer, std::uint64_t startSector,
             std::uint64_t numSectors, EnumChunkType type, std::uint32_t group, EnumChunkState state, std::uint32_t groupPosition,
             std::uint32_t groupSize);
    QorChunk(QorAdapter* adapter, QorChunk* other, QorBasicLogicalDrive* consumer, QorHardDrive* provider);
    ~QorChunk() override;

    void describe(Attributes& visit) override;

    // ---- Nothing in the system calls this ----

    RIR_PARTITION_INFO* getPartitionInfo() { return &partitionInfo; }

private:
    RIR_PARTITION_INFO partitionInfo{};
};
