// May it be taken? The one place that decides whether a physical drive is free for what a caller wants. Whatever takes or erases a drive
// asks here, right before its command, and names the uses that speak against it:
//
//   a member of a new logical drive        none: its free space decides (PCK_ValidateFreeSpace asks)
//   more space for a volume                useHost, and its free space likewise
//   a member of one that is changed        useHost | useRemains
//   a spare                                useMember | useHost
//   a JBOD                                 useMember | useSpare
//   a drive of the older SSD cache         useAny | useHost
//   initialised, or given back             useMember | useJbod
//   cleared or erased, if it was unused    useAny
//   the last two whatever it is used for   useCached
//
// What takes logical drives down with a drive asks PCK_ThrowIfServing (ondisks.h).
// In which modes of a controller its drives can be taken from the host, QorAdapter::needsTakeable knows.
#pragma once

#include <cstdint>
#include <span>

#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// What a drive may be used for.
enum Use : std::uint32_t {
    useMember = 1, // logical drives that the controller has, online or not, have partitions on it; what others have left is no use
    useSpare = 2,
    useJbod = 4,
    useAny = useMember | useSpare | useJbod,
    useCached = 8,   // it belongs to the SSD cache device while that may hold, or get, data that are nowhere else
    usePooled = 16,  // it is in the older SSD cache pool
    useRaw = 32,     // the host works on it, and it is not prepared for the controller
    useRemains = 64, // a logical drive that the controller does not have may have left something on it
    useHost = useJbod | useRaw,
};

// What the controller does not tell counts as taken. Each use that the caller names refuses, and always the older SSD cache pool: members
// and cached data with RIR_STS_DISK_IN_USE, remains with RIR_STS_SPACE_IN_USE, the others with RIR_STS_DEVICE_CONFIGURED.
void PCK_ThrowIfInUse(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices, std::uint32_t refused);
// The same, and a running task refuses with RIR_STS_DEVICE_TASK_RUNNING.
void PCK_ThrowIfTaken(FSAAPI_CONTEXT& c, std::span<const RIR_STORAGE_DEVICE> devices, std::uint32_t refused);
