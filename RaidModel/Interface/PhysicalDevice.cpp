// The identity and place of a device, and its attributes in a configuration document.
#include "RaidModel/Interface/PhysicalDevice.h"

#include <cstdio>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SASPhy.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StringUtils.h"

PhysicalDevice::PhysicalDevice() { StorDebugTracer t(getStorLibType(), 0x4020, "PhysicalDevice::PhysicalDevice()"); }

PhysicalDevice::PhysicalDevice(Adapter* controller, Channel* bus, std::uint32_t deviceID, EnumPhysicalDeviceType type,
                               const char* vendorText, const char* modelText, const char* serial, const char* firmware,
                               EnumPhysicalDeviceState reported, const char* fru) {
    StorDebugTracer t(getStorLibType(), 0x4020, "PhysicalDevice::PhysicalDevice(Adapter *, ...)");
    adapter = controller;
    channel = bus;
    getAddr().setDeviceID(deviceID);
    deviceType = type;
    vendor = vendorText;
    model = modelText;
    serialNumber = serial;
    firmwareLevel = firmware;
    state = reported;
    fruNumber = fru;
    if (channel) interfaceType = channel->getChannelType();
}

PhysicalDevice::PhysicalDevice(const PhysicalDevice& other) : RaidObject(), PhysicalDeviceData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "PhysicalDevice::PhysicalDevice(const PhysicalDevice &)");
    getAddr().setDeviceID(other.getDeviceID());
    sataPort = sataMultiplierPort = kUnset;
    updateWWN();
}

PhysicalDevice& PhysicalDevice::operator=(const PhysicalDevice& other) {
    using D = PhysicalDeviceData;
    getAddr().setDeviceID(other.getDeviceID());
    copyFields<D>(*this, other, &D::adapter, &D::channel, &D::deviceType, &D::state, &D::vendor, &D::model, &D::serialNumber,
                  &D::firmwareLevel, &D::fruNumber, &D::wwn0, &D::wwn1, &D::nexusLossTime, &D::nexusLossTimeChangeable, &D::interfaceType,
                  &D::missing, &D::scsiID, &D::scsiLUN, &D::scsiDeviceType);
    updateWWN();
    return *this;
}

PhysicalDevice::~PhysicalDevice() { StorDebugTracer t(getStorLibType(), 0x4020, "PhysicalDevice::~PhysicalDevice()"); }

bool PhysicalDevice::operator==(const PhysicalDevice& other) const {
    using D = PhysicalDeviceData;
    return getDeviceID() == other.getDeviceID() && sameFields<D>(*this, other, &D::adapter, &D::channel, &D::deviceType, &D::state,
                                                                 &D::vendor, &D::model, &D::serialNumber, &D::firmwareLevel, &D::fruNumber);
}

void PhysicalDevice::describe(Attributes& visit) {
    constexpr unsigned both = Full | ReadAlways;
    visit("deviceType", deviceType, both | User);
    visit("vendor", vendor, both | Ascii);
    visit("model", model, both | Ascii);
    visit("serialNumber", serialNumber, both | Ascii);
    visit("firmwareLevel", firmwareLevel, both | Ascii);
    visit("fruNumber", fruNumber, both | Ascii);
    visit("state", state, both | User);
    visit("maxSpeed", enumeratedSetSpeed, both);
    visit("negotiatedSpeed", enumeratedNegotiatedSpeed, both);
    visit("programmedMaxSpeed", enumeratedProgrammedMaxSpeed, ReadAlways);
    visit("wwn0", wwn0, both);
    visit("wwn1", wwn1, both);
    visit("wwn", wwn, both | Ascii);
    visit("I_T_nexusLossTime", nexusLossTime, both);
    visit("I_T_nexusLossTimeChangeable", nexusLossTimeChangeable, both);
    visit("interfaceType", interfaceType, both);
    visit("sataPort", sataPort, both);
    visit("sataMultiplierPort", sataMultiplierPort, Full);
    visit("unsupportedDeviceReason", unsupportedDeviceReason, both);
}

void PhysicalDevice::describeScsiAddress(Attributes& visit) {
    visit("scsiID", scsiID, Live);
    visit("scsiLUN", scsiLUN, Live);
    visit("scsiDeviceType", scsiDeviceType, Live);
}

void PhysicalDevice::build() {
    RaidObject::build();
    missing = std::string_view(getVendor()) == missingVendor;
}

void PhysicalDevice::readDevice(SimpleXmlParser& parser, const char* element, const std::function<void(std::string_view tag)>& onChild) {
    readElement(parser, *this, element, idDevice, [&](std::string_view tag) {
        if (tag == "SASPhy")
            addChild(new SASPhy(parser));
        else if (onChild)
            onChild(tag);
    });
    build();
}

void PhysicalDevice::descendantAdded(RaidObject* object) {
    RaidObject::descendantAdded(object);
    object->getAddr().setDeviceID(getDeviceID());
    object->fileIn(sasPhys);
}

void PhysicalDevice::setWWN0(std::uint32_t word) {
    wwn0 = word;
    updateWWN();
}

void PhysicalDevice::setWWN1(std::uint32_t word) {
    wwn1 = word;
    updateWWN();
}

void PhysicalDevice::updateWWN() {
    const std::uint64_t words = std::uint64_t{wwn1} << 32 | wwn0;
    unsigned char bytes[8]; // the least significant first
    for (std::size_t i = 0; i < sizeof bytes; ++i) bytes[i] = static_cast<unsigned char>(words >> 8 * i);
    wwn = StringUtils::sasAddressText(bytes);
}

std::string PhysicalDevice::getlocation(Adapter* controller, PhysicalDevice* device) const {
    const auto text = [](const char* format, std::int32_t first, std::int32_t second) {
        char line[64];
        std::snprintf(line, sizeof line, format, first, second);
        return std::string(line);
    };
    if (device->isInstanceOf("HardDrive")) {
        const auto* drive = static_cast<const HardDrive*>(device);
        if (drive->getEnclosureID() != kUnset && drive->getSlotID() != kUnset)
            return text("Enclosure  %d   Slot  %d", drive->getEnclosureID(), drive->getSlotID());
    }
    if (device->getSataPortMultiplierNumber() != static_cast<std::int32_t>(kUnset))
        return text("Multiplier  %d  Port  %d", device->getSataPortMultiplierNumber(), device->getSataPortNumber());
    const std::uint32_t channelID = device->getChannel() ? device->getChannel()->getChannelID() : kUnset;
    std::string location = "Unknown";
    if (!controller) return location;
    for (const SASConnector* lane : controller->sasConnectors) // the last one that matches wins
        if (lane->getChannelID() == channelID && lane->getDevID() == device->getDeviceID())
            location = text("Connector  %d  Device  %d", lane->getConnectorID(), lane->getLaneID());
    return location;
}
