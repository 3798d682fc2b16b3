// What the readers of the object tree share. Each fills the view that it is given, or makes views of its own and stores them in the
// repository that the running build renews. They run under the storage library's guard.
#pragma once

#include <cstdint>
#include <string>

#include "CIM_Providers/values/Names.h"
#include "RaidModel/Interface/RaidObject.h"

using View = rirCIMInstanceWrapper;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

inline _pdiskIdf idOf(const RaidObject& device) { return {device.getAdapterID(), device.getChannelID(), device.getDeviceID()}; }

inline constexpr const char* systemClass = "QOR_ControllerComputerSystem";

// What names a controller's device to clients, under the prefix of its class: an alarm has "ADDeviceID", a battery "BDeviceID".
inline void addDeviceKeys(View& v, const std::string& prefix, std::uint32_t controller, const char* cls, const std::string& id, Key key) {
    v.add<std::string>(prefix + "SystemCreationClassName", systemClass, key);
    v.add<std::string>(prefix + "SystemName", controllerName(controller), key);
    v.add<std::string>(prefix + "CreationClassName", cls, key);
    v.add<std::string>(prefix + "DeviceID", id, key);
}

struct CimState {
    std::uint16_t operational, health;
};
inline constexpr CimState cimUnknown = {0, 0}, cimOk = {2, 5}, cimDegraded = {3, 10}, cimFailed = {6, 25};
