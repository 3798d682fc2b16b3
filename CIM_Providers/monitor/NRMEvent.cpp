// The record of an event, its line in the log, and what it tells of the object that it is about.
#include "CIM_Providers/monitor/NRMEvent.h"

#include <cstdio>
#include <utility>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/PhysicalDevice.h"

// Builds event records and turns a record into a line of the log. The functions that begin with
// "on" start from an empty event and fill in what the object concerned can tell: onKindOf gives
// kind, controller address, serial and source, and those for drives, enclosures and their parts
// add to that. The code, type and texts come separately through set. toString prints numbers that
// were left unset as dashes.
void NRMEvent::set(std::int32_t newCode, std::int32_t newType, std::string newDescription, std::string newEventName) {
    code = newCode;
    type = newType;
    description = std::move(newDescription);
    eventName = std::move(newEventName);
}

// A controller without a serial number is identified by its PCI place, in the order bus, function,
// device: bus 3, function 0, device 1 gives "3-0-1". A null controller changes nothing.
void NRMEvent::setAdapterSerial(const Adapter* controller) {
    if (!controller) return;
    adapterSerial = controller->getSerialNumString();
    if (adapterSerial.empty())
        adapterSerial = std::to_string(controller->pciBus) + '-' + std::to_string(controller->pciFunction) + '-' +
                        std::to_string(controller->pciDevice);
}

void NRMEvent::setSource(const Adapter* controller) {
    // Names count from 1 while IDs count from 0: the controller with ID 0 is "Controller 1" here,
    // but A00 in the line of the log.
    if (controller) source = "Controller " + std::to_string(controller->getAdapterID() + 1);
}

// Uses only the pointers that the kind calls for, and does not check them: the controller for a
// controller, the drive for a logical drive, the device for a physical drive or enclosure.
void NRMEvent::setComponent(EnumObjectType kind, Adapter* controller, const LogicalDrive* drive, PhysicalDevice* device) {
    switch (kind) {
        case objectSystem:
            component = "System";
            break;
        case objectController:
            component = "Controller " + std::to_string(controller->getAdapterID() + 1);
            break;
        case objectLogicalDrive:
            component = drive->getName();
            break;
        case objectPhysicalDrive:
        case objectEnclosure:
            component = device->getlocation(controller, device);
            break;
        case objectFan:
            component = "Fan";
            break;
        case objectPowerSupply:
            component = "Power supply";
            break;
        default:
            component = "Controller";
    }
}

std::string NRMEvent::toString() const {
    static constexpr const char* kTypes[] = {"---", "ERR", "WRN", "INF", "INF", "INF", "INF", "INF"};
    // Indexed by EnumObjectType, so the order must follow the enumeration; a value out of range
    // falls back to the first entry.
    static constexpr const char* kObjects[] = {"UNKN", "SYS ", "CTRL", "ARR ", "LDRV", "PDRV", "ENCL", "FAN ", "PWSP"};
    // Pads with zeros but never cuts: with three digits 7 becomes "007" and 1234 stays "1234",
    // while kUnset becomes "---".
    const auto number = [](std::uint32_t value, int digits) {
        char text[16];
        std::snprintf(text, sizeof text, "%0*d", digits, static_cast<std::int32_t>(value));
        return value == kUnset ? std::string(digits, '-') : std::string(text);
    };
    char time[32];
    std::string line = ctime_r(&timeStamp, time) ? time : "";
    // Takes off the newline that ctime_r puts at the end; if the conversion failed, the text is
    // empty and there is nothing to remove.
    if (!line.empty()) line.pop_back();
    line += std::string(" | ") + kTypes[type >= eventError && type <= eventLast ? type : 0];
    line += std::string(" | ") + kObjects[objectType >= objectSystem && objectType <= objectPowerSupply ? objectType : 0];
    // Code 42 on adapter 0, channel 1, device 5 with the logical drive unset gives
    // "042:A00C01S05L---".
    line += " | " + number(code, 3) + ":A" + number(address.getAdapterID(), 2) + 'C' + number(address.getChannelID(), 2) + 'S' +
            number(address.getDeviceID(), 2) + 'L' + number(address.getLogicalDriveID(), 3);
    return line + " | " + description;
}

NRMEvent onNothing() { return {}; }

// Leaves the object type, address and serial at their defaults. The controller must not be null,
// since setComponent reads its ID.
NRMEvent sourceOnly(Adapter* controller) {
    NRMEvent event;
    event.setSource(controller);
    event.setComponent(objectController, controller);
    return event;
}

// The common start of the events about an object. It does not set the component, which is left to
// the callers.
NRMEvent onKindOf(EnumObjectType kind, Adapter* controller) {
    NRMEvent event;
    event.objectType = kind;
    event.address.setAdapterID(controller->getAdapterID());
    event.setAdapterSerial(controller);
    event.setSource(controller);
    return event;
}

NRMEvent onController(Adapter* controller) {
    NRMEvent event = onKindOf(objectController, controller);
    event.setComponent(objectController, controller);
    return event;
}

NRMEvent onLogicalDrive(Adapter* controller, LogicalDrive* drive) {
    NRMEvent event = onKindOf(objectLogicalDrive, controller);
    event.address.setLogicalDriveID(drive->getLogicalDriveID());
    event.setComponent(objectLogicalDrive, controller, drive);
    return event;
}

namespace {

NRMEvent onDevice(EnumObjectType kind, Adapter* controller, PhysicalDevice* device) {
    NRMEvent event = onKindOf(kind, controller);
    // A device without a channel keeps the default channel ID in its address.
    if (device->getChannel()) event.address.setChannelID(device->getChannel()->getChannelID());
    event.address.setDeviceID(device->getDeviceID());
    event.fru = device->getFruNumber();
    return event;
}

NRMEvent onEnclosurePart(EnumObjectType kind, Adapter* controller, PhysicalDevice* enclosure) {
    NRMEvent event = onDevice(kind, controller, enclosure);
    event.enclosureModel = enclosure->getModel();
    // Clears what onKindOf has set, so these events carry the enclosure's model and no source; the
    // serial and the address still lead to the controller.
    event.source.clear();
    return event;
}

} // namespace

NRMEvent onDrive(Adapter* controller, PhysicalDevice* drive) {
    NRMEvent event = onDevice(objectPhysicalDrive, controller, drive);
    event.hardDriveSerialNumber = drive->getSerialNumber();
    event.setComponent(objectPhysicalDrive, controller, nullptr, drive);
    return event;
}

NRMEvent onEnclosure(Adapter* controller, PhysicalDevice* enclosure) { return onEnclosurePart(objectEnclosure, controller, enclosure); }

// The address is that of the enclosure, so the number is what tells one fan from another.
NRMEvent onFan(Adapter* controller, PhysicalDevice* enclosure, std::uint32_t fan) {
    NRMEvent event = onEnclosurePart(objectFan, controller, enclosure);
    event.fanNumber = fan;
    return event;
}

NRMEvent onPowerSupply(Adapter* controller, PhysicalDevice* enclosure, std::uint32_t powerSupply) {
    NRMEvent event = onEnclosurePart(objectPowerSupply, controller, enclosure);
    event.powerSupplyNumber = powerSupply;
    return event;
}
