// What CREATE and MODIFY share: the words that describe a layout, the drives of a request, and the texts of layout errors.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cli/ZentFunction.h"
#include "storlib/layout/Layout.h"

class LayoutFunction : public ZentFunction {
public:
    using ZentFunction::ZentFunction;

protected:
    // Each reads one value. A wrong one stops the line as invalid.
    EnumPriorityLevel getPriority(Words& words);
    std::uint32_t getStripeSize(Words& words);
    std::uint32_t getLegs(Words& words);
    std::uint64_t getSize(Words& words, std::uint32_t blockSize);               // in blocks; 0: as large as possible
    EnumRaidLevel getRAIDLevelEnum(Words& words, const layout::Limits& limits); // 6 and 60 mean the best kind that the controller has
    std::vector<DeviceId> getDrives(Words& words);                              // at least one

    bool isValidRAIDLevel(const layout::Limits& limits, EnumRaidLevel level);
    layout::Policy policyOf(const layout::Limits& limits);
    std::vector<std::optional<layout::Drive>> drivesOf(Adapter& adapter, const std::vector<DeviceId>& list,
                                                       const LogicalDrive* source = nullptr);
    void debugLayout(const layout::Request& request, const layout::Plan& plan);
    [[noreturn]] void displayError(int code, const layout::Plan& plan = {}); // a layout::Error
};
