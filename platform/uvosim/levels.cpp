// What the creation codes of logical drives mean, and how much data their members hold.
#include "platform/uvosim/state.h"

namespace uvosim {

const Level& levelOf(u32 raidType) {
    using enum Redundancy;
    static constexpr Level levels[] = {
        {1, 1, 0, nothing},    {1, 1, 0, nothing},   {3, 3, 0, nothing}, {2, 2, 0, mirrored}, {3, 10, 3, mirrored},
        {17, 17, 0, mirrored}, {3, 10, 3, mirrored}, {4, 4, 0, raid5},   {3, 14, 7, raid5},   {15, 15, 0, raid5},
        {3, 16, 9, raid5},     {18, 18, 0, raid6},   {3, 19, 11, raid6}, {18, 18, 0, raid6},  {3, 19, 13, raid6},
    };
    return levels[raidType < std::size(levels) ? raidType : 0];
}

// RAID 5EE has the room of a spare in its members.
u64 memberBlocks(u32 type, u64 data, u32 n, u32 legs) {
    switch (levelOf(type).redundancy) {
        case Redundancy::nothing:
            return data / n;
        case Redundancy::mirrored:
            return 2 * data / n;
        case Redundancy::raid5: {
            const u32 parity = type > level::raid50 ? 2 : legs;
            return n > parity ? data / (n - parity) : 0;
        }
        case Redundancy::raid6:
            break;
    }
    const auto cycle = raid6Geometry(type >= level::raid6rs, legs ? n / legs : n);
    return cycle.data ? data * (cycle.parity + cycle.data) / (u64{n} * cycle.data) : 0;
}

u64 dataBlocks(u32 type, u64 member, u32 count) {
    if (levelOf(type).redundancy == Redundancy::mirrored) return member * count / 2;
    return member * (count - (type == level::raid5 ? 1 : type == level::raid5ee || type == level::raid6rs ? 2 : 0));
}

// With XOR parity one row of each cycle is parity.
Raid6Geometry raid6Geometry(bool reedSolomon, u32 members) {
    constexpr u32 fewest = 4, xorRows[] = {2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 6, 7, 8};
    if (members < fewest || (!reedSolomon && members - fewest >= std::size(xorRows))) return {};
    if (reedSolomon) return {0, 2, u16(members - 2)};
    return {0, u8(members), u16(members * (xorRows[members - fewest] - 1))};
}

} // namespace uvosim
