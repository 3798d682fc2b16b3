// What every layer of the provider shares: the fields of identifier texts, RAID levels, and times.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "storlib/util/LogicalDriveSpec.h"

class Adapter;
class HardDrive;

namespace qor::cim::fwf {

class CIMDateTime;

struct Raid6Row {
    std::uint64_t drives = 0; // 0: there is no layout
    std::uint64_t parityStripes = 0;
    std::uint64_t dataStripes = 0;
};

class CommonFunctions {
public:
    // Of "0_RAID_5", 2 gives "RAID" as a position and "RAID_5" as a selector.
    static std::string getStringAtPosition(const std::string& text, std::uint32_t position, char delimiter); // a field, counted from 1
    static std::string getStringAt(const std::string& text, std::uint32_t selector); // 1 before, 2 after the first '_', 3 after the second
    static std::string toLower(const std::string& text);
    static std::int32_t str2int(const std::string& text);
    static void parseTokensWithDelimiter(const std::string& text, std::vector<std::string>& list, char delimiter);

    static bool isValidRAIDLevel(Adapter& adapter, EnumRaidLevel level);

    static std::string formatTimeStamp(std::time_t time);                                          // "03/05/2024 14:07:09", local time
    static std::uint32_t getUTCStringTimeFromUint64Time(std::string& text, std::uint64_t seconds); // appends

    // ---- Nothing in the system calls these ----

    static void trim(char* text);
    static std::string getControllerId(const std::string& id); // second field at '_'
    static std::string stripExtraSemicolons(const std::string& text);
    static bool convertToStringVector(const char* const* texts, std::vector<std::string>& list);
    static void getStringVectorFromSemiColonStrList(const std::string& text, std::vector<std::string>& list);
    static bool IsPdNotConfigured(std::int32_t, std::int32_t) { return false; }
    static bool ObjectIsNull(const CIMObjectPath& path);

    // The rules of the layout engine. Functions with a code answer 0, or 3 when the request cannot be met.
    static std::uint32_t getMinimumDriveCount(EnumRaidLevel level);
    static std::uint32_t getMinimumSubArrayDriveCount(EnumRaidLevel level);
    static std::uint32_t getMinChunks(EnumRaidLevel level, std::uint32_t subArrays);
    static bool getRedundancy(std::uint32_t raidNumber, std::uint16_t& dataRedundancy, std::uint16_t& packageRedundancy);
    static void get_raid6_params(Raid6Row& row, std::uint32_t drives, EnumRaidLevel level);
    static std::uint32_t set_raid6_chunksize(std::uint64_t size, std::uint64_t& chunk, std::uint32_t drives, EnumRaidLevel level);
    static std::uint32_t getMaxRaid6StripeSize(std::uint32_t parityStripes, std::uint32_t dataStripes); // KiB
    static std::uint32_t check_raid6_limits(std::uint32_t drives, std::uint32_t stripeKiB, EnumRaidLevel level);

    // Free space, in blocks; the caller holds the storage library's guard.
    static std::uint32_t initHDFreeSpace(Adapter& adapter, LogicalDriveSpec& spec);
    static std::uint64_t findChunk(HardDrive& drive, ChunkSpec& spec, std::uint64_t size);
    static std::uint64_t findMaxChunk(HardDrive& drive, ChunkSpec& spec);

    static std::string convertDT2String(CIMDateTime& time);
    static std::uint32_t calculateTimeDifference(const std::string& time); // minutes
};

} // namespace qor::cim::fwf
