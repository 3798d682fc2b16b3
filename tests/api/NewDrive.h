// A request for a new logical drive, with the usual answers to all that a test does not ask for.
#pragma once

#include <vector>

#include "Command/Qor/common/link/send.h"
#include "tests/api/SimulatedHost.h"

// Space on the drive at a target of bus 0, in blocks of 512 bytes.
inline RIR_STORAGE_DEVICE_SPACE spaceAt(std::uint32_t target, std::uint64_t start, std::uint64_t blocks) {
    RIR_STORAGE_DEVICE_SPACE space{};
    space.device.target = target;
    space.start = start * 512;
    space.size = blocks * 512;
    return space;
}

struct NewDrive {
    std::uint32_t type;
    const char* name = "";
    std::uint32_t legs = 1;
    std::uint32_t stripe = 65536;
    tag_RIR_CONTAINER_PARAMS cache{};
    std::uint32_t method = 0, priority = 0, policy = 0, cacheDrive = 0, blockSize = 512;
    std::vector<RIR_STORAGE_DEVICE_SPACE> members{};

    RIR_STATUS create(void* handle, tag_RIR_CONTAINER* id = nullptr) const {
        tag_RIR_CONTAINER unused;
        return RirCreateLogicalDrive(handle, id ? id : &unused, type, name, legs, std::uint32_t(members.size()), members.data(), stripe,
                                     &cache, method, priority, policy, cacheDrive, blockSize, 1);
    }
};
