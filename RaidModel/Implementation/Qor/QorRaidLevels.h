// The RAID levels of the model, and what the controller has for each.
#pragma once

#include <array>
#include <cstdint>

#include "storlib/util/Features.h"
#include "storlib/util/ModelEnums.h"

struct QorRaidLevel {
    EnumRaidLevel level;
    FeatureEnum capability;
    std::uint32_t supportBit;          // in RIR_GENERAL_INFO2::raidSupport; 0: none
    std::uint32_t code;                // in the newer command set
    std::array<std::uint8_t, 5> types; // of the container, by the method of its creation: build, clear, quick, none, skip
    const char* refusal = nullptr;     // of a creation without the capability; null: the firmware decides
};

// clang-format off
inline constexpr QorRaidLevel qorRaidLevels[] = {
    {raidLevelSimpleVolume,  featSimpleVolume,  0x1,   1,  {3, 3, 3, 3, 3},      "RAID level not supported by adapter: FeatSimpleVolume"},
    {raidLevelSpannedVolume, featSpannedVolume, 0x2,   1,  {3, 3, 3, 3, 3},      "RAID level not supported by adapter: FeatSpannedVolume"},
    {raidLevelRaidVolume,    featRaidVolume,    0,     0,  {3, 3, 3, 3, 3},      "RAID level not supported by adapter: FeatRaidVolume"},
    {raidLevel0,             featRaid0,         0x8,   2,  {2, 54, 2, 2, 2}},
    {raidLevel1,             featRaid1,         0x10,  3,  {1, 23, 29, 28, 29}},
    {raidLevel10,            featRaid10,        0x20,  4,  {13, 25, 31, 13, 31}},
    {raidLevel1E,            featRaid1E,        0x40,  5,  {40, 41, 43, 42, 43}, "RAID level not supported by adapter: FeatRaid1E"},
    {raidLevel5,             featRaid5,         0x80,  7,  {4, 8, 30, 7, 30}},
    {raidLevel50,            featRaid50,        0x100, 8,  {26, 27, 32, 26, 32}, "RAID level not supported by adapter: FeatRaid50"},
    {raidLevel5EE,           featRaid5EE,       0x200, 9,  {34, 35, 38, 36, 38}, "RAID level not supported by adapter: FeatRaid5EE"},
    {raidLevel6,             featRaid6,         0x400, 11, {45, 46, 48, 47, 48}, "RAID level not supported by adapter: FeatRaid6"},
    {raidLevel60,            featRaid60,        0x800, 12, {50, 51, 53, 50, 53}, "RAID level not supported by adapter: FeatRaid60"},
    {raidLevel6RS,           featRaid6RS,       0x400, 13, {45, 46, 48, 47, 48}, "RAID level not supported by adapter: FeatRaid6"},
    {raidLevel60RS,          featRaid60RS,      0x800, 14, {50, 51, 53, 50, 53}, "RAID level not supported by adapter: FeatRaid60"},
};
// clang-format on
