// Filing of the devices below a channel, and the channel's element with its devices.
#include "RaidModel/Interface/Channel.h"

#include <string_view>

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/OtherDevices.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "storlib/util/StorDebug.h"

namespace {

// The address of a constructor cannot be taken, so this wraps each one in a function of the same
// signature, which the table below can hold.
template <class Device>
PhysicalDevice* make(Adapter* adapter, Channel* channel, SimpleXmlParser& parser) {
    return new Device(adapter, channel, parser);
}

// Connects element names with the classes that read them. A kind of device needs a row here to be
// read at all, and several names may share one class, as those of OtherDevice do.
constexpr struct {
    std::string_view element;
    PhysicalDevice* (*make)(Adapter*, Channel*, SimpleXmlParser&);
    // Rows that set this are skipped unless the caller of readDevices asks for SES2 enclosures.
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

// Stays with the source's controller and leaves the rest to the constructor below.
Channel::Channel(const Channel& other) : Channel(other.adapter, other) {}

// Takes over number, type and speed but not the device lists, so that a channel can be copied to
// another controller and filled there.
Channel::Channel(Adapter* owner, const Channel& other) : Channel(owner, other.getChannelID(), other.channelType, other.transferSpeed) {}

// The lists of devices are not assigned: the target keeps those it has.
Channel& Channel::operator=(const Channel& other) {
    adapter = other.adapter;
    channelType = other.channelType;
    transferSpeed = other.transferSpeed;
    getAddr().setChannelID(other.getChannelID());
    return *this;
}

Channel::~Channel() { StorDebugTracer t(getStorLibType(), 0x4020, "Channel::~Channel()"); }

// Controllers are compared as pointers, so equal channels of two controller objects differ. Speed
// and type are not compared.
bool Channel::operator==(const Channel& other) const { return adapter == other.adapter && getChannelID() == other.getChannelID(); }

// The speed is written under two names, but only "transferSpeed" is read back.
void Channel::describe(Attributes& visit) {
    visit("transferSpeed", transferSpeed, Full | Read);
    visit("channelSpeed", transferSpeed, Full);
    visit("channelType", channelType, Full | Read);
}

// Gives the new object the number of this channel and then files it in the typed lists.
void Channel::descendantAdded(RaidObject* object) {
    object->getAddr().setChannelID(getChannelID());
    file(object);
}

// Shared by the three kinds of channel. The controller is set first, the callback then creates the
// devices, and build() runs once the element with all its children has been read.
void Channel::readDevices(Adapter* owner, SimpleXmlParser& parser, bool withSES2Enclosures) {
    adapter = owner;
    readElement(parser, *this, serializedName(), idChannel, [&](std::string_view tag) {
        // The first matching row ends the search. Elements without a row add nothing, and neither
        // does "SESEnclosureDevice" below a SCSI or SATA channel, because its row is marked
        // onlySAS and those pass false.
        for (const auto& device : kDevices)
            if (device.element == tag && (withSES2Enclosures || !device.onlySAS)) return addChild(device.make(owner, this, parser));
    });
    build();
}

SCSIChannel::SCSIChannel(Adapter* adapter, std::uint32_t channelID, std::uint32_t initiator, EnumSpeed speed)
    : Channel(adapter, channelID, channelSCSI, speed) {
    initiatorID = initiator;
}

// The shared attributes come from the base class. "type" is a fixed text that is only written; the
// initiator is also read back.
void SCSIChannel::describe(Attributes& visit) {
    Channel::describe(visit);
    visit("type", "scsi", Full);
    visit("initiatorID", initiatorID, Full | Read);
}

SATAChannel::SATAChannel(Adapter* adapter, std::uint32_t channelID, EnumSpeed speed, std::uint32_t ports)
    : Channel(adapter, channelID, channelSATA, speed) {
    portCount = ports;
}

// The document calls the port count "ports"; renaming it would stop it from being read from saved
// files.
void SATAChannel::describe(Attributes& visit) {
    Channel::describe(visit);
    visit("type", "sata", Full);
    visit("ports", portCount, Full | Read);
}

SASChannel::SASChannel(Adapter* adapter, std::uint32_t channelID, EnumSpeed speed) : Channel(adapter, channelID, channelSAS, speed) {}

// Adds nothing to read, only the fixed text that tells the kind.
void SASChannel::describe(Attributes& visit) {
    Channel::describe(visit);
    visit("type", "sas", Full);
}
