// The free extents of a drive, in blocks, and the search for room among them.
#pragma once

#include <cstdint>
#include <vector>

struct FreeSpace {
    FreeSpace() = default;
    FreeSpace(std::uint64_t start, std::uint64_t count) : startSector(start), numSectors(count) {}
    bool operator==(const FreeSpace&) const = default;

    std::uint64_t startSector = 0;
    std::uint64_t numSectors = UINT64_MAX; // 0: an emptied extent, which stays in its list
};

class FreeSpaceVector {
public:
    void SetNumSectors(std::uint64_t count);
    void SubtractUsedSpace(std::uint64_t start, std::uint64_t count);
    // In: the requested blocks in size, or 0 for the largest extent. Out: the extent, or 0 and 0 when none is large enough.
    void FindAdequate(std::uint64_t& start, std::uint64_t& size) const;
    std::uint64_t BigFreeStartSector() const { return largest.startSector; }
    std::uint64_t BigFreeNumSectors() const { return largest.numSectors; }

    std::vector<FreeSpace> extents{FreeSpace()};

private:
    FreeSpace largest{0, 0};
};
