#include "cli/commands/LayoutFunction.h"

#include <algorithm>
#include <iterator>

#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "storlib/util/Blocks.h"

EnumPriorityLevel LayoutFunction::getPriority(Words& words) {
    if (!words.more()) throw Stop{cmdInvalidArguments};
    return EnumPriorityLevel(
        words.choice({"low", "med", "high"}, "\nInvalid Initialization Priority input.\nValid inputs are HIGH, MED, or LOW.\n"));
}

std::uint32_t LayoutFunction::getStripeSize(Words& words) {
    const std::uint32_t size = words.number();
    if (size < 4 || size > 1024 || (size & (size - 1))) throw Stop{cmdInvalidArguments};
    return size;
}

std::uint32_t LayoutFunction::getLegs(Words& words) {
    const std::uint32_t legs = words.number();
    if (legs < 2) throw Stop{cmdInvalidArguments};
    return legs;
}

std::uint64_t LayoutFunction::getSize(Words& words, std::uint32_t blockSize) {
    if (words.take("MAX")) return 0;
    const std::uint64_t megabytes = words.number();
    if (!megabytes) throw Stop{cmdInvalidArguments};
    return megabytesToBlocks(megabytes, blockSize);
}

EnumRaidLevel LayoutFunction::getRAIDLevelEnum(Words& words, const layout::Limits& limits) {
    static constexpr struct {
        const char* word;
        EnumRaidLevel level;
    } levels[] = {{"0", raidLevel0},
                  {"1", raidLevel1},
                  {"1E", raidLevel1E},
                  {"5", raidLevel5},
                  {"5E", raidLevel5E},
                  {"5EE", raidLevel5EE},
                  {"00", raidLevel00},
                  {"10", raidLevel10},
                  {"1E0", raidLevel1E0},
                  {"50", raidLevel50},
                  {"5E0", raidLevel5E0},
                  {"Spanned_volume", raidLevelSpannedVolume},
                  {"RAID_volume", raidLevelRaidVolume},
                  {"RVOLUME", raidLevelRaidVolume},
                  {"volume", raidLevelSimpleVolume},
                  {"Simple_volume", raidLevelSimpleVolume},
                  {"6", raidLevel6},
                  {"60", raidLevel60}};
    const std::string& word = words.word();
    const auto found = std::ranges::find_if(levels, [&](const auto& row) { return same(word, row.word); });
    const EnumRaidLevel level = found != std::end(levels) ? found->level : raidLevelUnset;
    if (level == raidLevel6 && limits.has(featRaid6RS)) return raidLevel6RS;
    if (level == raidLevel60 && limits.has(featRaid60RS)) return raidLevel60RS;
    return level;
}

std::vector<DeviceId> LayoutFunction::getDrives(Words& words) {
    if (!words.more()) throw Stop{cmdInvalidArguments};
    return drives(words, "\nCannot use a drive multiple times in one logical device!\n");
}

bool LayoutFunction::isValidRAIDLevel(const layout::Limits& limits, EnumRaidLevel level) {
    return level != raidLevelRaidVolume && layout::isValidRAIDLevel(limits, level) > 0; // a RAID volume has no drives of its own
}

layout::Policy LayoutFunction::policyOf(const layout::Limits& limits) {
    layout::Policy policy;
    policy.mostChunks = static_cast<std::uint32_t>(std::max(limits.limit[limitArraysPerDrive], 1) - 1);
    policy.countChildren = false;
    policy.takePooled = limits.has(featTessel3Supported);
    policy.raid5Cycle = true;
    return policy;
}

std::vector<std::optional<layout::Drive>> LayoutFunction::drivesOf(Adapter& adapter, const std::vector<DeviceId>& list,
                                                                   const LogicalDrive* source) {
    std::vector<std::optional<layout::Drive>> result;
    for (const DeviceId& id : list) {
        HardDrive* drive = find<HardDrive>(at(adapter, id));
        result.push_back(drive && !drive->isMissing() ? std::optional(driveOf(*drive, source)) : std::nullopt);
    }
    return result;
}

void LayoutFunction::debugLayout(const layout::Request& request, const layout::Plan& plan) {
    if (!run.debug) return;
    const auto megabytes = [&](std::uint64_t blocks) { return static_cast<std::uint32_t>(blocksToMegabytes(blocks, request.blockSize())); };
    const layout::Cycle& cycle = plan.cycle;
    if (cycle.data)
        print("cycle size=%u,table row=%u,%u,%u\n", (cycle.parity + cycle.data) * request.stripe * 1024, cycle.drives, cycle.parity,
              cycle.data);
    print("size = %u MB, segment size = %u MB, segment size*drives = %u MB\n", megabytes(request.blocks), megabytes(plan.unaligned),
          megabytes(plan.unaligned * request.drives.size()));
    print("aligned segment size = %u MB\n", plan.unaligned ? megabytes(plan.segment) : 0);
    print("free space = %u MB\nsegment size = %u MB\n", megabytes(plan.smallestArea), megabytes(plan.segment));
}

void LayoutFunction::displayError(int code, const layout::Plan& plan) {
    static constexpr const char* texts[] = {
        // by layout::Error, from 1 on
        "Incorrect number of disks for the requested RAID type.\n",
        "Not enough available space.\n",
        "Requested logical device size is too small.\n",
        "A selected device is not available for use.\n",
        "Stripe size is too large for selected disks and RAID type.\n",
        "Cannot mix physical device interface types (SAS, SATA) within a logical device.\n",
        "Size specified is larger than the maximum logical device size of 2097151 MB.\n",
        "A selected physical device segment limit has been reached.\n",
        "Invalid controller number.\n",
        "Cannot create logical device from physical devices of mixed block size. \n",
        "Controller does not support operations with physical disk of 4K block size. \n",
    };
    if (code == layout::kCycleTooLarge)
        print("The maximum stripe size allowed for the selected configuration is %uk.\n", plan.largestStripe);
    if (plan.reason == layout::Reason::JbodLevel) print("One or more of the selected disks is a JBOD.\n");
    if (plan.reason == layout::Reason::SeveralJbods) print("Only one JBOD at a time may be converted to a simple volume.\n");
    if (code < 1 || code > static_cast<int>(std::size(texts))) refuse("Create error (0x%X)\n", static_cast<unsigned>(code));
    refuse("%s", texts[code - 1]);
}
