// The typed views of the physical devices below a controller or a channel. They only point into the tree and only grow.
#pragma once

#include <cstdint>
#include <vector>

#include "storlib/util/StorTypes.h"

class Enclosure;
class HardDrive;
class PhysicalDevice;
class RaidObject;
class SES2EnclosureDevice;

struct DeviceLists {
    std::vector<PhysicalDevice*> physicalDevices;
    std::vector<HardDrive*> hardDrives;
    std::vector<Enclosure*> enclosures;
    std::vector<SES2EnclosureDevice*> ses2EnclosureDevices;
    std::vector<PhysicalDevice*> otherPhysicalDevices;

    HardDrive* getHardDrive(std::uint32_t i) const { return nth(hardDrives, i); }
    Enclosure* getEnclosure(std::uint32_t i) const { return nth(enclosures, i); }
    PhysicalDevice* getPhysicalDevice(std::uint32_t i) const { return nth(physicalDevices, i); }

    // Files a "PhysicalDevice" in the list of all devices and in that of its kind; gives false for any other object.
    bool file(RaidObject* object);

    // ---- Nothing in the system calls these ----

    SES2EnclosureDevice* getSES2EnclosureDevice(std::uint32_t i) const { return nth(ses2EnclosureDevices, i); }
    PhysicalDevice* getOtherPhysicalDevice(std::uint32_t i) const { return nth(otherPhysicalDevices, i); }
};
