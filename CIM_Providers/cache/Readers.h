// The readers of the object tree. Each fills the view that it is given, or makes views of its own and stores them in the repository
// that the running build renews. They run under the storage library's guard.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "CIM_Providers/values/Names.h"
#include "RaidModel/Interface/RaidObject.h"

class Adapter;
class Progress;
class SES2EnclosureDevice;

using View = rirCIMInstanceWrapper;

inline _pdiskIdf idOf(const RaidObject& device) { return {device.getAdapterID(), device.getChannelID(), device.getDeviceID()}; }

struct CimState {
    std::uint16_t operational, health;
};

// The view of one controller; the views of everything below it are stored. With jobsOnly those of its tasks alone.
void updateAdapterinfo(std::uint32_t controller, View& view, bool jobsOnly, bool refreshVantix);

void updatePhysicalDevice(Adapter& adapter);
void updateEnclosureInformation(SES2EnclosureDevice& enclosure, View& view); // stores the views of the elements itself
void updateVirtualDisk(Adapter& adapter);
void updateAssociatedStorageSettings(Adapter& adapter);
void updateLrcInformation(Adapter& adapter);
void addJobDetails(const Progress& task);
std::string formatTimeStamp(std::time_t time); // "03/05/2024 14:07:09", local time
