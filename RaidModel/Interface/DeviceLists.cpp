// Files physical devices by their kind.
#include "RaidModel/Interface/DeviceLists.h"

#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"

// Every accepted device lands in two lists. The general list must come last, because || stops at
// the first list that takes the object.
bool DeviceLists::file(RaidObject* object) {
    if (!object->fileIn(physicalDevices)) return false;
    return object->fileIn(hardDrives) || object->fileIn(enclosures) || object->fileIn(ses2EnclosureDevices) ||
           object->fileIn(otherPhysicalDevices);
}
