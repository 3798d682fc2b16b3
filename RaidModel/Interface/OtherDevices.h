// The devices of a channel that are neither disk nor enclosure: CD drives, tape drives and all others.
#pragma once

#include "RaidModel/Interface/PhysicalDevice.h"

class SimpleXmlParser;

// A device without properties of its own; it is in standby from the start, a copy too.
class PlainDevice : public PhysicalDevice {
public:
    using PhysicalDevice::build;
    virtual void build(SimpleXmlParser& parser);

protected:
    PlainDevice(Adapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type, const char* vendor = nullptr,
                const char* model = nullptr, const char* serialNumber = nullptr, const char* firmwareLevel = nullptr,
                const char* fruNumber = nullptr);
    PlainDevice(const PlainDevice& other);
    PlainDevice& operator=(const PlainDevice&) = default;
    void read(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
};

class CDROMDrive : public PlainDevice {
public:
    static constexpr ClassInfo kClass{"CDROMDrive", "CDROMDrive", &PhysicalDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    CDROMDrive();
    CDROMDrive(Adapter* adapter, Channel* channel, std::uint32_t deviceID, const char* vendor, const char* model, const char* serialNumber,
               const char* firmwareLevel, const char* fruNumber);
    CDROMDrive(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
};

class TapeDrive : public PlainDevice {
public:
    static constexpr ClassInfo kClass{"TapeDrive", "TapeDrive", &PhysicalDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    TapeDrive();
    TapeDrive(Adapter* adapter, Channel* channel, std::uint32_t deviceID, const char* vendor, const char* model, const char* serialNumber,
              const char* firmwareLevel, const char* fruNumber);
    TapeDrive(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
};

class OtherDevice : public PlainDevice {
public:
    static constexpr ClassInfo kClass{"OtherDevice", "UnknownDevice", &PhysicalDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    const char* serializedName() const override; // follows the device type

    OtherDevice();
    OtherDevice(Adapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type, const char* vendor,
                const char* model, const char* serialNumber, const char* firmwareLevel, const char* fruNumber);
    OtherDevice(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
};
