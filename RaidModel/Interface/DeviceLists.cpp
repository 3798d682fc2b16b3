// Files physical devices by their kind.
#include "RaidModel/Interface/DeviceLists.h"

#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"

bool DeviceLists::file(RaidObject* object) {
    if (!object->isInstanceOf("PhysicalDevice")) return false;
    auto* device = static_cast<PhysicalDevice*>(object);
    physicalDevices.push_back(device);
    if (device->isInstanceOf("HardDrive"))
        hardDrives.push_back(static_cast<HardDrive*>(device));
    else if (device->isInstanceOf("Enclosure"))
        enclosures.push_back(static_cast<Enclosure*>(device));
    else if (device->isInstanceOf("SES2EnclosureDevice"))
        ses2EnclosureDevices.push_back(static_cast<SES2EnclosureDevice*>(device));
    else
        otherPhysicalDevices.push_back(device);
    return true;
}
