// What several classes ask of the cached controllers and their drives.
#pragma once

#include <cstdint>
#include <string>

#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

// One entry for each controller, with the properties of this prefix; CIMException 1 when no controller is known.
Instances controllerEntries(const std::string& prefix);

// The controller of a pool identifier, which begins with its number: "qorController_0" for "0" and "0_7". Empty without a number.
std::string controllerOfPool(const std::string& id);

struct Capacity {
    std::uint64_t total = 0, remaining = 0; // bytes
};
Capacity capacityOfDrives(const std::string& controller); // all of its drives together

// What a method on logical drives answers: a drive that holds a partition or is in use has a result of its own.
std::uint32_t driveResult(std::uint32_t result);

} // namespace qor::cim::fwf
