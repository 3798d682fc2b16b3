// What several classes ask of the cached controllers and their drives.
#pragma once

#include <cstdint>
#include <string>

#include "CIM_Providers/framework/BuiltPlugin.h"

namespace qor::cim::fwf {

// One entry for each controller, with the properties of this prefix; CIMException 1 when the cache was never filled.
Instances controllerEntries(const std::string& prefix);

// The name of the controller whose number an identifier begins with, as "0", "00" and "0_7"; empty when it begins with none.
std::string controllerOf(const std::string& id);

inline constexpr NoEntries noPrimordialPool = {"Required primordial pool not present in the cache",
                                               "No primordial pool is present in the cache"},
                           noConcretePool = {"Required concrete pool not present in the cache", "No concrete pool is present in the cache"};

struct Capacity {
    std::uint64_t total = 0, remaining = 0; // bytes
};
Capacity capacityOfDrives(const std::string& controller); // all of its drives together

// What a method on logical drives answers: a drive that holds a partition or is in use has a result of its own.
std::uint32_t driveResult(std::uint32_t result);

} // namespace qor::cim::fwf
