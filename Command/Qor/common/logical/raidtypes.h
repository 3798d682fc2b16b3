// The RAID types of logical drives: the numbers that the API and both command sets of the firmware have for them.
#pragma once

#include <cstdint>

#include "Command/Qor/common/link/numbers.h"
#include "Command/Qor/common/rir_types.h"

// Where the firmware uses a classic number. Each place also knows the numbers of those before it.
enum class NamedIn : std::uint8_t { partitions, records, offlineRecords, nowhere };

// Whether a logical drive can be reshaped to the type, and whether it has stripes then.
enum class Reshaping : std::uint8_t { never, plain, striped };

struct RaidType {
    std::uint32_t api;     // RIR_TYPE
    std::uint32_t classic; // FirmwareType
    std::uint32_t newer;   // QorIoRaidType
    // API types of a volume and of a stripe over logical drives of this type; RIR_TYPE_UNKNOWN when there is none.
    std::uint32_t volumeOver, stripeOver;
    NamedIn named;
    bool overDrives; // else over logical drives
    Reshaping reshaping;
};

// The row with this number; one that says RIR_TYPE_UNKNOWN when there is none.
const RaidType& classicRaidType(std::uint32_t classic, NamedIn place);
const RaidType& newerRaidType(std::uint32_t newer);
const RaidType& apiRaidType(std::uint32_t api);

// The API type for the classic number that a partition has for the logical drive on it.
std::uint32_t CT_GetRirCtrType(std::uint32_t firmwareType);
std::uint32_t CT_ConvertQorIoLogDevType(std::uint32_t raidType);
