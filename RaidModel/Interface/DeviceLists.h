// The typed views of the physical devices below a controller or a channel. They only point into the tree and only grow.
#pragma once

#include <vector>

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

    // Files a "PhysicalDevice" in the list of all devices and in that of its kind; gives false for any other object.
    bool file(RaidObject* object);
};
