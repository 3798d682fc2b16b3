// A segment's state by the controller's record of its partition.
#include "RaidModel/Implementation/Qor/QorChunk.h"

#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Interface/Attributes.h"

// Builds a drive segment from a controller's partition record, or copies a segment for another
// pair of hard drive and logical drive. In the first case the base takes the caller's values, and
// the record may then replace the state. In the second the base and the record are copied, and the
// new provider and consumer are set last.
QorChunk::QorChunk(const RIR_PARTITION_INFO* partition, RaidObject* from, LogicalDrive* to, std::uint64_t start, std::uint64_t count,
                   EnumChunkType type, std::uint32_t groupNumber, EnumChunkState state, std::uint32_t position, std::uint32_t size)
    : Chunk(from, to, start, count, type, groupNumber, state, position, size) {
    // Without a partition the record keeps its zeroes, and describe reports those.
    if (!partition) return;
    partitionInfo = *partition;
    if (partition->isLost()) chunkState = chunkInconsistent;
    // Tested last, so a partition that is both lost and rebuilding ends as chunkRebuilding.
    if (partition->rirPartitionType == partition->rebuilding) chunkState = chunkRebuilding;
}

// The tests for lost and rebuilding are not run again here: the state is what the base's copy
// gives. The adapter is not used.
QorChunk::QorChunk(QorAdapter*, QorChunk* other, QorBasicLogicalDrive* to, QorHardDrive* from)
    : Chunk(*other), partitionInfo(other->partitionInfo) {
    getAddr().setChannelID(other->getChannelID());
    getAddr().setDeviceID(other->getDeviceID());
    enclosureID = other->enclosureID;
    slotID = other->slotID;
    setProvider(from);
    setConsumer(to);
}

QorChunk::~QorChunk() = default;

void QorChunk::describe(Attributes& visit) {
    Chunk::describe(visit);
    visit("rirPartitionType", int(partitionInfo.rirPartitionType), Full);
    visit("rirPrimaryContainerType", int(partitionInfo.rirPrimaryContainerType), Full);
    visit("rirPrimaryContainerNum", partitionInfo.rirPrimaryContainerNum, Full);
    visit("rirSecondaryContainerType", int(partitionInfo.rirSecondaryContainerType), Full);
    visit("rirSecondaryContainerNum", partitionInfo.rirSecondaryContainerNum, Full);
    visit("rirReadOnly", bool(partitionInfo.rirReadOnly), Full);
    visit("rirMirrorSlaveSpace", bool(partitionInfo.rirMirrorSlaveSpace), Full);
    visit("rirBadBlockCount", partitionInfo.rirBadBlockCount, Full);
}
