// Drives and controllers for layouts.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "storlib/layout/Layout.h"

// Drives of one free area each, numbered from `first`.
inline std::vector<std::optional<layout::Drive>> drives(std::uint32_t count, std::uint64_t blocks = 1ull << 31, std::uint32_t first = 0) {
    std::vector<std::optional<layout::Drive>> list;
    for (std::uint32_t i = 0; i < count; ++i) {
        layout::Drive drive;
        drive.device = first + i;
        // The area starts at block 1000, so a chunk placed in it is told from one left at 0.
        drive.free = {{1000, blocks}};
        list.push_back(drive);
    }
    return list;
}

// Sets the flag of each feature passed; without arguments the fold does nothing and no feature is
// switched on here.
template <class... Feature>
layout::Limits controller(Feature... features) {
    layout::Limits limits;
    ((limits.feature[features] = 1), ...);
    limits.hardDrives = 40;
    return limits;
}

inline std::string groupsOf(const layout::Plan& plan) {
    std::string groups;
    // The numbers join without a separator, so groups can be told apart only below 10.
    for (const ChunkSpec& chunk : plan.chunks) groups += std::to_string(chunk.getGroupNum());
    return groups;
}
