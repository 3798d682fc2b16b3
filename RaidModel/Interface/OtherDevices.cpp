// Devices without properties of their own, and the names of their elements.
#include "RaidModel/Interface/OtherDevices.h"

#include "RaidModel/Interface/ElementReader.h"
#include "storlib/util/StorDebug.h"

namespace {

constexpr EnumPhysicalDeviceType deviceUnknown{10};

} // namespace

PlainDevice::PlainDevice(Adapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type, const char* vendor,
                         const char* model, const char* serialNumber, const char* firmwareLevel, const char* fruNumber)
    : PhysicalDevice(adapter, channel, deviceID, type, vendor, model, serialNumber, firmwareLevel, driveStandby, fruNumber) {}

PlainDevice::PlainDevice(const PlainDevice& other)
    : PlainDevice(other.adapter, other.channel, other.getDeviceID(), other.deviceType, other.getVendor(), other.getModel(),
                  other.getSerialNumber(), other.getFirmwareLevel(), other.getFruNumber()) {}

// The element is the one on which the parser stands: the name of an OtherDevice follows a type that is read with it.
void PlainDevice::build(SimpleXmlParser& parser) { readDevice(parser, parser.getTag()); }

void PlainDevice::read(Adapter* controller, Channel* bus, SimpleXmlParser& parser) {
    adapter = controller;
    channel = bus;
    build(parser);
}

CDROMDrive::CDROMDrive() : PlainDevice(nullptr, nullptr, 0, deviceCD) {}

CDROMDrive::CDROMDrive(Adapter* adapter, Channel* channel, std::uint32_t deviceID, const char* vendor, const char* model,
                       const char* serialNumber, const char* firmwareLevel, const char* fruNumber)
    : PlainDevice(adapter, channel, deviceID, deviceCD, vendor, model, serialNumber, firmwareLevel, fruNumber) {}

CDROMDrive::CDROMDrive(Adapter* adapter, Channel* channel, SimpleXmlParser& parser) : CDROMDrive() {
    StorDebugTracer t(getStorLibType(), 0x4020, "CDROMDrive::CDROMDrive(Adapter *, Channel *, SimpleXmlParser &)");
    read(adapter, channel, parser);
}

TapeDrive::TapeDrive() : PlainDevice(nullptr, nullptr, 0, deviceTape) {}

TapeDrive::TapeDrive(Adapter* adapter, Channel* channel, std::uint32_t deviceID, const char* vendor, const char* model,
                     const char* serialNumber, const char* firmwareLevel, const char* fruNumber)
    : PlainDevice(adapter, channel, deviceID, deviceTape, vendor, model, serialNumber, firmwareLevel, fruNumber) {}

TapeDrive::TapeDrive(Adapter* adapter, Channel* channel, SimpleXmlParser& parser) : TapeDrive() {
    StorDebugTracer t(getStorLibType(), 0x4020, "TapeDrive::TapeDrive(Adapter *, Channel *, SimpleXmlParser &)");
    read(adapter, channel, parser);
}

OtherDevice::OtherDevice() : PlainDevice(nullptr, nullptr, 0, deviceUnknown) {}

OtherDevice::OtherDevice(Adapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type, const char* vendor,
                         const char* model, const char* serialNumber, const char* firmwareLevel, const char* fruNumber)
    : PlainDevice(adapter, channel, deviceID, type, vendor, model, serialNumber, firmwareLevel, fruNumber) {}

OtherDevice::OtherDevice(Adapter* adapter, Channel* channel, SimpleXmlParser& parser) : OtherDevice() {
    StorDebugTracer t(getStorLibType(), 0x4020, "OtherDevice::OtherDevice(Adapter *, Channel *, SimpleXmlParser &)");
    read(adapter, channel, parser);
}

const char* OtherDevice::serializedName() const {
    switch (deviceType) {
        case deviceDisk:
            return "RemovableDrive";
        case devicePrinter:
            return "Printer";
        case deviceWorm:
            return "WormDrive";
        case deviceScanner:
            return "Scanner";
        case deviceOptical:
            return "OpticalDrive";
        case deviceChanger:
            return "MediaChanger";
        case deviceCommunications:
            return "CommDevice";
        default:
            return "UnknownDevice";
    }
}
