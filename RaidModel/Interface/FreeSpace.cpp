// The free extents of a drive, and the holes between the segments on it.
#include "RaidModel/Interface/FreeSpace.h"

#include <algorithm>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"

namespace {

// The first block behind an extent. A document can hold one that reaches beyond the largest number.
std::uint64_t endOf(std::uint64_t start, std::uint64_t count) { return start + std::min(count, UINT64_MAX - start); }

} // namespace

void FreeSpaceVector::SetNumSectors(std::uint64_t count) {
    largest = FreeSpace(0, count);
    extents = {largest};
}

void FreeSpaceVector::SubtractUsedSpace(std::uint64_t start, std::uint64_t count) {
    if (!count) return;
    const std::uint64_t end = endOf(start, count);
    for (std::size_t i = 0; i < extents.size(); ++i) {
        const FreeSpace old = extents[i];
        const std::uint64_t oldEnd = endOf(old.startSector, old.numSectors);
        if (!old.numSectors || start >= oldEnd || end <= old.startSector) continue;
        const FreeSpace tail = end < oldEnd ? FreeSpace(end, oldEnd - end) : FreeSpace(0, 0);
        if (old.startSector >= start) {
            extents[i] = tail;
            continue;
        }
        extents[i].numSectors = start - old.startSector;
        if (tail.numSectors) extents.push_back(tail);
    }
    largest = FreeSpace(0, 0);
    for (const FreeSpace& extent : extents)
        if (extent.numSectors > largest.numSectors) largest = extent;
}

void FreeSpaceVector::FindAdequate(std::uint64_t& start, std::uint64_t& size) const {
    FreeSpace best(0, 0);
    if (!size) best = largest;
    for (const FreeSpace& extent : extents)
        if (size && extent.numSectors >= size && (!best.numSectors || extent.numSectors < best.numSectors)) best = extent;
    start = best.startSector;
    size = best.numSectors;
}

namespace {

FreeSpaceVector spaceBetween(const std::vector<Chunk*>& used, std::uint64_t numSectors) {
    FreeSpaceVector space;
    space.SetNumSectors(numSectors);
    for (const Chunk* chunk : used) space.SubtractUsedSpace(chunk->getStartSector(), chunk->getNumSector());
    return space;
}

} // namespace

// The drive's own reserved areas are segments. Between the last usable block and the area behind it lies a gap that is no room either.
FreeSpaceVector HardDrive::getFreeSpace(std::uint64_t numSectors) const {
    if (!numSectors) numSectors = size;
    FreeSpaceVector space = spaceBetween(chunks, numSectors);
    const auto withoutEnd = [&](std::uint64_t count) {
        if (count <= numSectors) space.SubtractUsedSpace(numSectors - count, count);
    };
    if (adapter) {
        space.SubtractUsedSpace(0, adapter->getReservedInBeginning());
        withoutEnd(adapter->getReservedInEnd());
    }
    if (maxUsableBlocks) withoutEnd(numSectors - std::min(maxUsableBlocks, numSectors));
    return space;
}

// In ascending order. A run that is the drive's last block alone does not count.
std::vector<Chunk*> HardDrive::holesBetween(const std::vector<Chunk*>& used) const {
    std::vector<FreeSpace> extents = spaceBetween(used, size).extents;
    std::ranges::sort(extents, {}, &FreeSpace::startSector);
    std::vector<Chunk*> holes;
    for (const FreeSpace& extent : extents) {
        if (!extent.numSectors || extent.startSector + 1 >= size) continue;
        holes.push_back(new Chunk(channel ? channel->getChannelID() : kUnset, getDeviceID(), extent.startSector, extent.numSectors, 0, 2,
                                  chunkSegment, chunkPresent, kUnset, kUnset));
    }
    return holes;
}

std::vector<Chunk*> HardDrive::enumerateHoles() { return holesBetween(getChunks()); }

std::vector<Chunk*> HardDrive::enumerateHolesFromHarddisk() { return holesBetween(chunks); }

namespace {

// The first of the largest; the others are freed.
Chunk* largestOf(const std::vector<Chunk*>& holes) {
    Chunk* largest = nullptr;
    for (Chunk* hole : holes) {
        if (largest && hole->getNumSector() <= largest->getNumSector()) {
            delete hole;
            continue;
        }
        delete largest;
        largest = hole;
    }
    return largest;
}

} // namespace

Chunk* HardDrive::getLargestHole() { return largestOf(enumerateHoles()); }

Chunk* HardDrive::getLargestHoleToCreateLogical() { return largestOf(enumerateHolesFromHarddisk()); }
