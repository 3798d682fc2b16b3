// The layout of a logical drive on its hard drives: how many drives a RAID level takes, how large each one's segment is,
// which leg it belongs to and where in the drive's free space it goes. Sees plain values, not the object tree.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "storlib/util/Blocks.h"
#include "storlib/util/Features.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/ModelEnums.h"

namespace layout {

inline constexpr std::uint64_t kAreaUnit = 64 * 1024; // bytes that areas and segments are counted in

struct Area {
    std::uint64_t start = 0, blocks = 0;
};

struct Drive { // one candidate
    std::uint32_t channel = 0, device = 0, enclosure = kUnset, state = 0, interfaceType = 0, blockSize = smallBlock;
    std::uint32_t segments = 0, children = 0; // `Chunk` children: the segments, all
    std::uint64_t usable = 0;
    bool busy = false, jbod = false, pooled = false; // a task runs on it, or its mode changes; it belongs to the SSD cache pool
    std::vector<Area> free;
};

struct Request {
    EnumRaidLevel level = raidLevelUnset;
    std::uint64_t blocks = 0;                 // of the members' block size; 0: as large as possible
    std::uint32_t stripe = 256, legs = 2;     // stripe in KiB
    bool legsGiven = false;                   // enclosures do not change their number
    bool legsInOrder = false;                 // of the list, not spread over enclosures
    bool change = false;                      // legs in order, largest areas
    std::vector<std::optional<Drive>> drives; // in list order, each once; empty: no such drive
    std::uint32_t blockSize() const { return drives.empty() || !drives.front() ? smallBlock : drives.front()->blockSize; }
};

struct Policy {                                                                                    // in what the callers differ
    std::uint32_t unusableStates = 1 << driveFailed | 1 << driveHotSpare | 1 << drivePartitioned | // one bit for each state
                                   1 << driveRaw | 1 << driveRawVantix;                            // the host works on these two itself
    std::uint32_t mostChunks = 5;                                                                  // that a drive may carry already
    std::uint64_t leastMegabytes = 20;
    bool countChildren = true; // of all chunks, not only of segments
    bool takePooled = false;
    bool raid5Cycle = false; // the limit of a stripe cycle holds for RAID 5 too
};

struct Limits {                                       // of a controller
    std::array<std::int32_t, featMaxIndex> feature{}; // getFeature
    std::array<std::int32_t, 30> limit{};             // getLimit
    std::uint32_t hardDrives = 0, maxLogicalDriveMembers = 0, maxRaid0Members = 0, maxRaid1EMembers = 0, maxRaid5Members = 0,
                  maxRaid5EEMembers = 0, maxRaid6Members = 0, maxRaidVolumeMembers = 0, maxSpannedVolumeMembers = 0;
    std::int32_t value(FeatureEnum number) const { return number < featMaxIndex ? feature[number] : 0; }
    bool has(FeatureEnum number) const { return value(number) > 0; } // -1: known, but not enabled
};

struct Cycle { // stripes of one cycle of a RAID 5 or RAID 6 leg; zeros: no layout for this number of drives
    std::uint32_t drives = 0, parity = 0, data = 0;
};

enum Error : int { // the numbers appear in messages
    kNoError = 0,
    kWrongDriveCount = 1, // for the level
    kNoSpace = 2,
    kTooSmall = 3,
    kUnusableDrive = 4,
    kCycleTooLarge = 5, // a stripe cycle above 8 MiB
    kMixedInterfaces = 6,
    kTooLarge = 7, // 2^32 blocks or more
    kDriveFull = 8,
    kMixedBlockSizes = 10,
    kNo4KSupport = 11,
    kTargetTooSmall = -1, // of a change: it would not hold the source's data
    kNoLegs = -30         // they cannot be formed
};

enum class Reason { None, Missing, Pooled, Unusable, JbodLevel, SeveralJbods }; // behind kUnusableDrive

struct Plan {            // grows from step to step
    int code = kNoError; // of `plan`
    Reason reason = Reason::None;
    std::uint32_t legs = 1, largestStripe = 0; // largestStripe: in KiB, what would fit behind kCycleTooLarge
    Cycle cycle;                               // of one leg
    std::array<std::uint32_t, 32> perEnclosure{};
    std::uint64_t unaligned = 0, segment = 0, smallestArea = 0; // segment size before and after alignment, 0: the largest possible
    std::vector<ChunkSpec> chunks;                              // one for each drive in list order
};

// Each step returns an `Error`.
using Step = int(const Limits&, const Policy&, const Request&, Plan&);
Step checkDrives; // the first step: also lists the chunks
Step checkCount;
Step setSpannedArrays; // only RAID 10, 50 and 60 have legs
// Gives every leg one drive of each enclosure where that works. Returns no error, but whether it did or why the legs stay as they are.
enum Spread : int {
    kSpread,
    kUnknownEnclosure, // of a drive
    kUnevenEnclosures, // with different numbers of drives
    kUnfitEnclosures   // too few or too many for the level, or legs that contradict the request
};
Step configEnclRedundancy;
Step checkStripeCycle;
Step checkJbods;
Step calculateChunkSize;
Step alignChunkSizeWithStripeSize;
Step findChunkSpace;
Step plan; // all of them; also leaves the error in Plan::code

std::uint32_t getMinimumDriveCount(EnumRaidLevel level);
std::uint32_t getMinimumSubArrayDriveCount(EnumRaidLevel level);
std::uint32_t getMinChunks(EnumRaidLevel level, std::uint32_t legs);
std::uint32_t getMaxDrivesPerRaidLevel(const Limits& limits, EnumRaidLevel level, std::uint32_t legs);
std::int32_t isValidRAIDLevel(const Limits& limits, EnumRaidLevel level); // the capability's value
int getLimitEnumForRaidLevel(EnumRaidLevel level);                        // number of the limit of logical drives of this level, -1: none

Cycle get_raid6_params(std::uint32_t drives, EnumRaidLevel level);                                             // RAID 5 too
int check_raid_limits(std::uint32_t drives, std::uint32_t stripe, EnumRaidLevel level);                        // an Error
int set_raid_chunksize(std::uint64_t size, std::uint64_t& segment, std::uint32_t drives, EnumRaidLevel level); // an Error
std::uint32_t getMaxRaidStripeSize(std::uint32_t parity, std::uint32_t data);
// The blocks of parity that a logical drive of these segments holds; the cycle counts for RAID 6 and 60 alone.
std::uint64_t paritySpace(EnumRaidLevel level, std::uint64_t segment, std::uint32_t drives, Cycle cycle);

Area findChunk(const Drive& drive, std::uint64_t blocks); // the smallest area that holds them, the first of equal ones; else none
Area findMaxChunk(const Drive& drive);

} // namespace layout
