// Filing of the devices below a channel, and the channel's element with its devices.
#include "RaidModel/Interface/Channel.h"

#include <string_view>

#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/OtherDevices.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "storlib/util/StorDebug.h"

namespace {

template <class Device>
PhysicalDevice* make(Adapter* adapter, Channel* channel, SimpleXmlParser& parser) {
    return new Device(adapter, channel, parser);
}

constexpr struct {
    std::string_view element;
    PhysicalDevice* (*make)(Adapter*, Channel*, SimpleXmlParser&);
    bool onlySAS = false;
} kDevices[] = {
    {"HardDrive", make<HardDrive>},
    {"TapeDrive", make<TapeDrive>},
    {"CDROMDrive", make<CDROMDrive>},
    {"Enclosure", make<Enclosure>},
    {"SESEnclosureDevice", make<SES2EnclosureDevice>, true},
    {"PhysicalDevice", make<OtherDevice>},
    {"RemovableDrive", make<OtherDevice>},
    {"Printer", make<OtherDevice>},
    {"WormDrive", make<OtherDevice>},
    {"Scanner", make<OtherDevice>},
    {"OpticalDrive", make<OtherDevice>},
    {"MediaChanger", make<OtherDevice>},
    {"CommDevice", make<OtherDevice>},
    {"UnknownDevice", make<OtherDevice>},
};

} // namespace

Channel::Channel() { StorDebugTracer t(getStorLibType(), 0x4020, "Channel::Channel()"); }

Channel::Channel(Adapter* owner, std::uint32_t channelID, EnumChannelType type, EnumSpeed speed) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Channel::Channel(Adapter *, ...)");
    adapter = owner;
    channelType = type;
    transferSpeed = speed;
    getAddr().setChannelID(channelID);
}

Channel::Channel(const Channel& other) : Channel(other.adapter, other) {}

Channel::Channel(Adapter* owner, const Channel& other) : Channel(owner, other.getChannelID(), other.channelType, other.transferSpeed) {}

Channel& Channel::operator=(const Channel& other) {
    adapter = other.adapter;
    channelType = other.channelType;
    transferSpeed = other.transferSpeed;
    getAddr().setChannelID(other.getChannelID());
    return *this;
}

Channel::~Channel() { StorDebugTracer t(getStorLibType(), 0x4020, "Channel::~Channel()"); }

bool Channel::operator==(const Channel& other) const { return adapter == other.adapter && getChannelID() == other.getChannelID(); }

void Channel::writeTo(Writer* writer) const {
    RaidObject::writeTo(writer);
    describe(*this, AttributeWriter(*writer, Full));
}

void Channel::build() {
    RaidObject::build();
    describe(*this, AttributeReader(attributes));
}

void Channel::descendantAdded(RaidObject* object) {
    object->getAddr().setChannelID(getChannelID());
    file(object);
}

void Channel::readDevices(Adapter* owner, SimpleXmlParser& parser, bool withSES2Enclosures) {
    adapter = owner;
    readElement(parser, *this, serializedName(), idChannel, [&](std::string_view tag) {
        for (const auto& device : kDevices)
            if (device.element == tag && (withSES2Enclosures || !device.onlySAS)) return addChild(device.make(owner, this, parser));
    });
    build();
}

SCSIChannel::SCSIChannel(Adapter* adapter, std::uint32_t channelID, std::uint32_t initiator, EnumSpeed speed)
    : Channel(adapter, channelID, channelSCSI, speed) {
    initiatorID = initiator;
}

void SCSIChannel::writeTo(Writer* writer) const {
    Channel::writeTo(writer);
    writer->writeString("type", "scsi");
    describe(*this, AttributeWriter(*writer, Full));
}

void SCSIChannel::build() {
    Channel::build();
    describe(*this, AttributeReader(attributes));
}

SATAChannel::SATAChannel(Adapter* adapter, std::uint32_t channelID, EnumSpeed speed, std::uint32_t ports)
    : Channel(adapter, channelID, channelSATA, speed) {
    portCount = ports;
}

void SATAChannel::writeTo(Writer* writer) const {
    Channel::writeTo(writer);
    writer->writeString("type", "sata");
    describe(*this, AttributeWriter(*writer, Full));
}

void SATAChannel::build() {
    Channel::build();
    describe(*this, AttributeReader(attributes));
}

SASChannel::SASChannel(Adapter* adapter, std::uint32_t channelID, EnumSpeed speed) : Channel(adapter, channelID, channelSAS, speed) {}

void SASChannel::writeTo(Writer* writer) const {
    Channel::writeTo(writer);
    writer->writeString("type", "sas");
}
