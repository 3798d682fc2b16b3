// What the readers of the object tree share. Each fills the view that it is given, or makes views of its own and stores them in the
// repository that the running build renews. They run under the storage library's guard.
#pragma once

#include <cstdint>

#include "CIM_Providers/values/Names.h"
#include "RaidModel/Interface/RaidObject.h"

using View = rirCIMInstanceWrapper;

inline _pdiskIdf idOf(const RaidObject& device) { return {device.getAdapterID(), device.getChannelID(), device.getDeviceID()}; }

struct CimState {
    std::uint16_t operational, health;
};
