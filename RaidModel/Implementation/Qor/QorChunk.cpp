// A segment's state by the controller's record of its partition.
#include "RaidModel/Implementation/Qor/QorChunk.h"

#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "storlib/util/Writer.h"

QorChunk::QorChunk(const RIR_PARTITION_INFO* partition, RaidObject* from, LogicalDrive* to, std::uint64_t start, std::uint64_t count,
                   EnumChunkType type, std::uint32_t groupNumber, EnumChunkState state, std::uint32_t position, std::uint32_t size)
    : Chunk(from, to, start, count, type, groupNumber, state, position, size) {
    if (!partition) return;
    partitionInfo = *partition;
    switch (partitionInfo.rirPartitionType) {
        case 2:
        case 4:
        case 5:
        case 7:
            chunkState = chunkInconsistent;
            break;
        case 3:
            chunkState = chunkRebuilding;
            break;
    }
}

QorChunk::QorChunk(QorAdapter*, QorChunk* other, QorBasicLogicalDrive* to, QorHardDrive* from) : partitionInfo(other->partitionInfo) {
    getAddr().setChannelID(other->getChannelID());
    getAddr().setDeviceID(other->getDeviceID());
    startSector = other->startSector;
    numSector = other->numSector;
    group = other->group;
    groupPosition = other->groupPosition;
    groupSize = other->groupSize;
    chunkType = other->chunkType;
    chunkState = other->chunkState;
    enclosureID = other->enclosureID;
    slotID = other->slotID;
    setProvider(from);
    setConsumer(to);
}

QorChunk::~QorChunk() = default;

void QorChunk::writeTo(Writer* writer) const {
    Chunk::writeTo(writer);
    writer->writeInt("rirPartitionType", partitionInfo.rirPartitionType);
    writer->writeInt("rirPrimaryContainerType", partitionInfo.rirPrimaryContainerType);
    writer->writeUInt("rirPrimaryContainerNum", partitionInfo.rirPrimaryContainerNum);
    writer->writeInt("rirSecondaryContainerType", partitionInfo.rirSecondaryContainerType);
    writer->writeUInt("rirSecondaryContainerNum", partitionInfo.rirSecondaryContainerNum);
    writer->writeBool("rirReadOnly", partitionInfo.rirReadOnly);
    writer->writeBool("rirMirrorSlaveSpace", partitionInfo.rirMirrorSlaveSpace);
    writer->writeUInt("rirBadBlockCount", partitionInfo.rirBadBlockCount);
}
