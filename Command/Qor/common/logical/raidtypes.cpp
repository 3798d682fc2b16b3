// The one table of RAID types, and the ways through it.
#include "Command/Qor/common/logical/raidtypes.h"

#include <algorithm>

namespace {
using enum NamedIn;
using enum Reshaping;
constexpr std::uint32_t none = 0xFFFFFFFF, no = RIR_TYPE_UNKNOWN;

// clang-format off
constexpr RaidType types[] = {
    {RIR_TYPE_VOLUME,            FW_TYPE_VOLUME,            QORIO_VOLUME,      RIR_TYPE_VOLUME_OF_VOLUMES, no,                         partitions,     true,  plain},
    {RIR_TYPE_MIRROR,            FW_TYPE_MIRROR,            QORIO_RAID1,       RIR_TYPE_VOLUME_OF_MIRRORS, RIR_TYPE_RAID10,            partitions,     true,  plain},
    {RIR_TYPE_STRIPE,            FW_TYPE_STRIPE,            QORIO_RAID0,       RIR_TYPE_VOLUME_OF_STRIPES, RIR_TYPE_STRIPE_OF_STRIPES, partitions,     true,  striped},
    {RIR_TYPE_RAID5,             FW_TYPE_RAID5,             QORIO_RAID5,       RIR_TYPE_VOLUME_OF_RAID5,   RIR_TYPE_RAID50,            partitions,     true,  striped},
    {RIR_TYPE_RAID5EE,           FW_TYPE_RAID5EE,           QORIO_RAID5EE,     RIR_TYPE_VOLUME_OF_RAID5EE, RIR_TYPE_STRIPE_OF_RAID5EE, partitions,     true,  striped},
    {RIR_TYPE_RAID1E,            FW_TYPE_RAID1E,            QORIO_RAID1E,      RIR_TYPE_VOLUME_OF_RAID1E,  no,                         partitions,     true,  striped},
    {RIR_TYPE_RAID6,             FW_TYPE_RAID6,             QORIO_RAID6,       RIR_TYPE_VOLUME_OF_RAID6,   RIR_TYPE_RAID60,            partitions,     true,  striped},
    {RIR_TYPE_MORPH,             FW_TYPE_MORPH,             none,              no,                         no,                         records,        true,  never},
    {RIR_TYPE_PASS_THROUGH,      FW_TYPE_PASS_THROUGH,      none,              no,                         no,                         records,        true,  never},
    {9,                          9,                         none,              no,                         no,                         records,        true,  striped},
    {RIR_TYPE_RAID10,            FW_TYPE_RAID10,            QORIO_RAID10,      no,                         no,                         records,        false, striped},
    {RIR_TYPE_STRIPE_OF_STRIPES, FW_TYPE_STRIPE_OF_STRIPES, none,              no,                         no,                         records,        false, never},
    {RIR_TYPE_VOLUME_OF_MIRRORS, FW_TYPE_VOLUME_OF_MIRRORS, none,              no,                         no,                         records,        false, plain},
    {11,                         13,                        none,              18,                         no,                         records,        true,  striped},
    {RIR_TYPE_SNAPSHOT_RW,       FW_TYPE_SNAPSHOT_RW,       none,              no,                         no,                         offlineRecords, false, never},
    {RIR_TYPE_SNAPSHOT_RO,       FW_TYPE_SNAPSHOT_RO,       none,              no,                         no,                         offlineRecords, false, never},
    {RIR_TYPE_RAID50,            FW_TYPE_RAID50,            QORIO_RAID50,      no,                         no,                         offlineRecords, false, never},
    {RIR_TYPE_RAID60,            FW_TYPE_RAID60,            QORIO_RAID60,      no,                         no,                         offlineRecords, false, never},
    {35,                         16,                        10,                no,                         no,                         offlineRecords, false, never},
    {55,                         20,                        15,                no,                         no,                         offlineRecords, true,  never},
    // Further numbers of the newer command set for the same types.
    {RIR_TYPE_VOLUME,            none,                      QORIO_RAID_VOLUME, no,                         no,                         nowhere,        false, plain},
    {RIR_TYPE_RAID6,             none,                      QORIO_RAID6_RS,    no,                         no,                         nowhere,        true,  striped},
    {RIR_TYPE_RAID60,            none,                      QORIO_RAID60_RS,   no,                         no,                         nowhere,        false, never},
};
// clang-format on
constexpr RaidType unknown{RIR_TYPE_UNKNOWN, none, none, no, no, nowhere, true, never};

const RaidType& find(std::uint32_t number, std::uint32_t RaidType::*numbering) {
    const auto type = std::ranges::find(types, number, numbering);
    return type != std::end(types) && number != none ? *type : unknown;
}
} // namespace

const RaidType& classicRaidType(std::uint32_t classic, NamedIn place) {
    const RaidType& type = find(classic, &RaidType::classic);
    return type.named <= place ? type : unknown;
}
const RaidType& newerRaidType(std::uint32_t newer) { return find(newer, &RaidType::newer); }
const RaidType& apiRaidType(std::uint32_t api) { return find(api, &RaidType::api); }

std::uint32_t CT_GetRirCtrType(std::uint32_t firmwareType) {
    if (firmwareType == FW_TYPE_NONE) return RIR_TYPE_NONE;
    return firmwareType == FW_TYPE_PASS_THROUGH ? std::uint32_t{RIR_TYPE_PASS_THROUGH} : classicRaidType(firmwareType, partitions).api;
}

std::uint32_t CT_ConvertQorIoLogDevType(std::uint32_t raidType) { return newerRaidType(raidType).api; }
