// Moving data in pieces, for more than the controller takes or hands out at once.
#pragma once

#include <algorithm>
#include <cstdint>

// Fetches `total` bytes in pieces of at most `most`: `fetch(offset, length)` gives the number of bytes that came, and 0 ends it.
// Returns how many came in all.
template <class Fetch>
std::uint32_t readPieces(std::uint32_t total, std::uint32_t most, Fetch&& fetch) {
    std::uint32_t offset = 0;
    while (offset < total) {
        const std::uint32_t wanted = std::min(total - offset, most), got = fetch(offset, wanted);
        if (got == 0) break;
        offset += std::min(got, wanted);
    }
    return offset;
}

inline constexpr std::uint32_t logPiece = 432; // the most that the controller hands out of a log
