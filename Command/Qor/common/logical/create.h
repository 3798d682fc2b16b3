// What all ways to create a logical drive need.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <vector>

#include "Command/Qor/common/link/wire.h"

struct FSAAPI_CONTEXT;

// A number that no logical drive has, neither in the controller nor on a drive; searched upwards, or from the highest down.
// RIR_STS_NO_MORE_CONTAINERS when all are taken. With `localOnly`, partitions on drives that are not attached here do not count.
std::uint32_t CT_GetNextFreeContainer(FSAAPI_CONTEXT& c, bool fromTop, bool localOnly);
std::vector<std::uint32_t> freeNumbers(FSAAPI_CONTEXT& c, bool fromTop, bool localOnly, std::size_t count);
// Whether a logical drive has the number, or, with a UID, whether a partition has that.
bool CT_PhantomOrRealExists(FSAAPI_CONTEXT& c, std::uint32_t number, bool localOnly, std::uint32_t uid = 0);

// The checks before a logical drive is made: stripe size (KiB become bytes), member count, room in the partition table.
void checkCreation(FSAAPI_CONTEXT& c, std::uint32_t& stripeSize, std::uint32_t memberCount);
// The blocks that RAID 6 has for data on so many members; RIR_STS_GENERAL_FAILURE when the controller has no layout for them.
std::uint64_t CT_GetRaid6Size(const FSAAPI_CONTEXT& c, std::uint32_t members, std::uint64_t memberBytes, std::uint32_t blockSize);
_ContainerCreationInfo CT_GenCreateInfo(FSAAPI_CONTEXT& c);
bool wasCreated(std::uint32_t firmwareResult); // by one of the commands that make logical drives
// What is left to do for a logical drive that exists by now. Each step is taken, whatever became of those before it; then the first
// failure is thrown.
void finish(std::initializer_list<std::function<void()>> steps);
// The id of a logical drive that was just made, once the controller's lists show it: the next one must find that the number is taken.
// Without a UID when the controller does not tell it.
tag_RIR_CONTAINER idOfNew(FSAAPI_CONTEXT& c, std::uint32_t number);
