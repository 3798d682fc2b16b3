// Enclosure models whose identity stands in a place of its own.
#pragma once

#include <cstdint>

std::uint32_t oemEnclosureModel(const char* vendor, const char* product); // 1 to 3 of vendor "ZUV", else 0
