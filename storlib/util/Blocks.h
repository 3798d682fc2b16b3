// Sizes on drives: bytes, blocks and megabytes. A number of blocks means nothing without the size of the blocks, so every conversion
// asks for it.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t smallBlock = 512, largeBlock = 4096; // the sizes that drives have
inline constexpr std::uint64_t megabyte = std::uint64_t{1} << 20;

// Records that tell no block size, or one that no drive has, count in small blocks.
constexpr std::uint32_t blockSizeOr512(std::uint32_t told) { return told == largeBlock ? largeBlock : smallBlock; }

constexpr std::uint64_t blocksToBytes(std::uint64_t blocks, std::uint32_t blockSize) { return blocks * blockSizeOr512(blockSize); }
constexpr std::uint64_t bytesToBlocks(std::uint64_t bytes, std::uint32_t blockSize) { return bytes / blockSizeOr512(blockSize); }
constexpr std::uint64_t blocksToMegabytes(std::uint64_t blocks, std::uint32_t blockSize) {
    return blocks / (megabyte / blockSizeOr512(blockSize));
}
constexpr double blocksToGigabytes(std::uint64_t blocks, std::uint32_t blockSize) {
    return static_cast<double>(blocksToBytes(blocks, blockSize)) / (1 << 30);
}
constexpr std::uint64_t megabytesToBlocks(std::uint64_t megabytes, std::uint32_t blockSize) {
    return megabytes * (megabyte / blockSizeOr512(blockSize));
}
