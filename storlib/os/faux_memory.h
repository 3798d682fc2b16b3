// Memory for requests whose driver takes no more than 32 bits of an address.
#pragma once

#include <memory_resource>

// Gives memory below 4 GiB, or elsewhere where there is none.
std::pmr::memory_resource& faux_LowMemory();
