// One event of the monitor: what happened, to which object, and the texts that an indication and an operator need.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "storlib/util/Addr.h"
#include "storlib/util/StorTypes.h"

class Adapter;
class LogicalDrive;
class PhysicalDevice;

enum EnumEventType : std::int32_t {
    eventError = 1,
    eventWarning,
    eventInformation,
    eventTask,     // a background task started or ended
    eventProgress, // a background task is still running
    eventLast = 7
};

enum EnumObjectType : std::int32_t {
    objectNone,
    objectSystem,
    objectController,
    objectArray,
    objectLogicalDrive,
    objectPhysicalDrive,
    objectEnclosure,
    objectFan,
    objectPowerSupply
};

struct NRMEvent {
    NRMEvent() = default;
    NRMEvent(std::int32_t code, std::int32_t type, std::string description, std::string eventName) {
        set(code, type, std::move(description), std::move(eventName));
    }

    void set(std::int32_t code, std::int32_t type, std::string description, std::string eventName); // leaves everything else
    void reset() { *this = NRMEvent(); }

    // Each does nothing for null.
    void setAdapterSerial(const Adapter* controller); // its PCI address when it has no serial number
    void setSource(const Adapter* controller);
    void setComponent(EnumObjectType kind, Adapter* controller, const LogicalDrive* drive = nullptr, PhysicalDevice* device = nullptr);

    std::string toString() const; // the line of the event log

    std::time_t timeStamp = std::time(nullptr);
    std::int32_t code = kUnset, type = kUnset;
    std::string description;
    EnumObjectType objectType = objectNone;
    Addr address; // of the controller, logical drive, channel and device alone
    std::string fru;
    std::uint32_t itemNumber = kUnset, fanNumber = kUnset, powerSupplyNumber = kUnset; // from 0
    std::string adapterSerial, eventName;
    std::uint32_t percentComplete = 0;
    std::string hardDriveSerialNumber, enclosureModel, recommendedAction, source, component;
};

// What an event is about: each gives a record with the object's type, address, serial numbers, source and component.
NRMEvent onController(Adapter* controller);
NRMEvent sourceOnly(Adapter* controller);
NRMEvent onNothing();
NRMEvent onKindOf(EnumObjectType kind, Adapter* controller); // some object of the controller, which the record does not name
NRMEvent onLogicalDrive(Adapter* controller, LogicalDrive* drive);
NRMEvent onDrive(Adapter* controller, PhysicalDevice* drive);
NRMEvent onEnclosure(Adapter* controller, PhysicalDevice* enclosure);
NRMEvent onFan(Adapter* controller, PhysicalDevice* enclosure, std::uint32_t fan);
NRMEvent onPowerSupply(Adapter* controller, PhysicalDevice* enclosure, std::uint32_t powerSupply);
