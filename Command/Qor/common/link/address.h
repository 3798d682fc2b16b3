// How the handle of a physical device holds its bus, target and LUN.
#pragma once

#include <cstdint>

#include "Command/Qor/common/link/context.h"

// Converts between a packed 32-bit handle and its bus, target and LUN, in the wide or the compact
// layout that FEAT_LARGE_HANDLES selects. Bus 1, LUN 2, target 5 is 0x01020005 wide and 0xA5
// compact.
struct DeviceAddress {
    std::uint32_t bus = 255, target = 65535, lun = 255; // as they stand: no device
};

inline DeviceAddress RirApiGetBLTFromDeviceHandle(const FSAAPI_CONTEXT& c, std::uint32_t handle) {
    const DeviceAddress address = c.feature(FEAT_LARGE_HANDLES) ? DeviceAddress{handle >> 24, handle & 0xFFFF, handle >> 16 & 0xFF}
                                                                : DeviceAddress{handle >> 7 & 0x3F, handle & 0xF, handle >> 4 & 0x7};
    constexpr std::uint32_t buses = 4;
    // A bus above 3 also gives the empty address, so not every handle survives a round trip.
    return handle == 0xFFFFFFFF || address.bus >= buses ? DeviceAddress{} : address;
}

inline std::uint32_t RirApiGetDevtFromBLT(const FSAAPI_CONTEXT& c, std::uint32_t bus, std::uint32_t target, std::uint32_t lun) {
    constexpr DeviceAddress none;
    // Needed for the compact layout, whose masks would turn the empty address into 0x1FFF.
    if (bus == none.bus && target == none.target && lun == none.lun) return 0xFFFFFFFF;
    if (c.feature(FEAT_LARGE_HANDLES)) return (bus & 0xFF) << 24 | (lun & 0xFF) << 16 | (target & 0xFFFF);
    return (bus & 0x3F) << 7 | (lun & 0x7) << 4 | (target & 0xF);
}
