// Changing a logical drive: which changes a controller can make, and how the drive lies afterwards.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "storlib/layout/Layout.h"

namespace layout {

struct Source { // the logical drive as it is, without hot spares
    EnumRaidLevel level = raidLevelUnset;
    std::uint32_t members = 0, legs = 1, stripe = 0;
    std::uint64_t blocks = 0; // the data that it holds
    std::vector<Drive> drives;
};

enum class Kind { None, Migration, Expansion, Stripe, Mirror }; // Mirror: RAID 1 to simple volume and back
enum class Refusal {
    None,
    Unsupported,
    Members, // the change allows no other members
    Size,    // the change allows no other size; `first` is the size in MB
    NoChange
};
struct Change {
    Kind kind = Kind::None;
    Refusal refusal = Refusal::None;
    std::uint64_t first = 0, second = 0;
};

// A size equal to the source's in whole megabytes is no other size. 0, as large as possible, is another one: who means "no size
// given" puts the source's in its place, and the source's stripe size where none is given. The kind is there with a refusal too.
Change changeOf(const Limits& limits, const Source& source, const Request& target);

// `plan` for a change. Where the size cannot change it is the source's; a mirror places only its new drive, or nothing.
int planChange(const Limits& limits, const Policy& policy, const Source& source, const Request& target, Plan& plan);

std::string getRLMFeature(EnumRaidLevel source, EnumRaidLevel target); // name of the capability; empty: none
std::string getOCEFeature(EnumRaidLevel level);
std::uint32_t getMinChunksAllowed(const Limits& limits, const Source& source, const Request& target);
// The data that fits into so many blocks, counted over all drives.
std::uint64_t calculateMaxDataSize(std::uint64_t blocks, std::uint32_t drives, EnumRaidLevel level, std::uint32_t legs);

} // namespace layout
