// The RAID levels of the model, and what the controller has for each.
#pragma once

#include <array>
#include <cstdint>

#include "Command/Qor/common/rir_types.h"
#include "storlib/util/Features.h"
#include "storlib/util/ModelEnums.h"

struct QorRaidLevel {
    EnumRaidLevel level;
    FeatureEnum capability;
    std::uint32_t supportBit;          // SupportedLevel; 0: none
    std::uint32_t code;                // in the newer command set
    std::array<std::uint8_t, 5> types; // of the container, by the method of its creation: build, clear, quick, none, skip
    const char* needed = nullptr;      // the capability's name, if a creation needs it; null: the firmware decides
};

// clang-format off
inline constexpr QorRaidLevel qorRaidLevels[] = {
    {raidLevelSimpleVolume,  featSimpleVolume,  LEVEL_SIMPLE_VOLUME,  1,  {3, 3, 3, 3, 3},      "FeatSimpleVolume"},
    {raidLevelSpannedVolume, featSpannedVolume, LEVEL_SPANNED_VOLUME, 1,  {3, 3, 3, 3, 3},      "FeatSpannedVolume"},
    {raidLevelRaidVolume,    featRaidVolume,    0,                    0,  {3, 3, 3, 3, 3},      "FeatRaidVolume"},
    {raidLevel0,             featRaid0,         LEVEL_RAID0,          2,  {2, 54, 2, 2, 2}},
    {raidLevel1,             featRaid1,         LEVEL_RAID1,          3,  {1, 23, 29, 28, 29}},
    {raidLevel10,            featRaid10,        LEVEL_RAID10,         4,  {13, 25, 31, 13, 31}},
    {raidLevel1E,            featRaid1E,        LEVEL_RAID1E,         5,  {40, 41, 43, 42, 43}, "FeatRaid1E"},
    {raidLevel5,             featRaid5,         LEVEL_RAID5,          7,  {4, 8, 30, 7, 30}},
    {raidLevel50,            featRaid50,        LEVEL_RAID50,         8,  {26, 27, 32, 26, 32}, "FeatRaid50"},
    {raidLevel5EE,           featRaid5EE,       LEVEL_RAID5EE,        9,  {34, 35, 38, 36, 38}, "FeatRaid5EE"},
    {raidLevel6,             featRaid6,         LEVEL_RAID6,          11, {45, 46, 48, 47, 48}, "FeatRaid6"},
    {raidLevel60,            featRaid60,        LEVEL_RAID60,         12, {50, 51, 53, 50, 53}, "FeatRaid60"},
    {raidLevel6RS,           featRaid6RS,       LEVEL_RAID6,          13, {45, 46, 48, 47, 48}, "FeatRaid6"},
    {raidLevel60RS,          featRaid60RS,      LEVEL_RAID60,         14, {50, 51, 53, 50, 53}, "FeatRaid60"},
};
// clang-format on
