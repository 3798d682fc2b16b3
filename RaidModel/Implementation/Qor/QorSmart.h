// SMART documents of a controller's drives, and the names of their attributes.
#pragma once

#include <cstdint>
#include <string>

const char* smartAttributeName(std::uint32_t id, bool nonSpinning);
// One SMART document from the two of a controller; either may be null or empty.
std::string mergeSmartStats(const char* sata, const char* sas);
