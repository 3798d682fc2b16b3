// The channels of a controller, with typed lists of the devices below them.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/DeviceLists.h"
#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

// Pointers and references are all that this header uses of these two.
class Adapter;
class SimpleXmlParser;

// Joins the typed device lists with the channel's own values. Channel copies the values one by one
// and not the whole struct, which is what keeps devices out of a copy.
struct ChannelData : DeviceLists {
    // A link to the controller that is not owned; null until a constructor or readDevices sets it.
    Adapter* adapter = nullptr;
    EnumSpeed transferSpeed{kUnset};
    EnumChannelType channelType{};
};

// What SCSI, SATA and SAS channels share. A derived class adds its own values, extends `describe`
// with them and offers a build() that calls readDevices, where the common reading is done.
class Channel : public RaidObject, public ChannelData {
public:
    static constexpr ClassInfo kClass{"Channel", "Channel", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    Channel();
    Channel(Adapter* adapter, std::uint32_t channelID, EnumChannelType type, EnumSpeed speed);
    Channel(const Channel& other); // a channel of the same kind without devices
    Channel(Adapter* adapter, const Channel& other);
    Channel& operator=(const Channel& other);
    ~Channel() override;
    bool operator==(const Channel& other) const;

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    // This and the next request are refused with -1 here; classes that can carry them out override
    // them.
    virtual Ret identifyDevice(bool) { return Ret(-1); }
    virtual Ret setTransferSpeed(EnumSpeed) { return Ret(-1); }

    Adapter* getAdapter() const { return adapter; }
    EnumSpeed getTransferSpeed() const { return transferSpeed; }
    EnumChannelType getChannelType() const { return channelType; }

protected:
    // Reads the element with its devices, then runs build().
    void readDevices(Adapter* owner, SimpleXmlParser& parser, bool withSES2Enclosures);
};

// A struct of its own, so that the constructor for another controller can copy it in one step
// beside the Channel part.
struct SCSIChannelData {
    std::uint32_t initiatorID = 0;
};

class SCSIChannel : public Channel, public SCSIChannelData {
public:
    // The parents run from SCSIChannel over ScsiChannel to Channel, so both spellings belong to
    // the class's ancestry. The other two kinds are set up in the same way.
    static constexpr ClassInfo kAlias{"ScsiChannel", "Channel", &Channel::kClass}, kClass{"SCSIChannel", "Channel", &kAlias};
    const ClassInfo& classInfo() const override { return kClass; }

    // Number and initiator are 0, the speed is unset and there is no controller, until an element
    // or an assignment supplies them.
    SCSIChannel() : SCSIChannel(nullptr, 0, 0, EnumSpeed{kUnset}) {}
    SCSIChannel(Adapter* adapter, std::uint32_t channelID, std::uint32_t initiatorID, EnumSpeed speed);
    // Uses the copy constructor of Channel, so the devices stay behind here too.
    SCSIChannel(const SCSIChannel& other) = default;
    SCSIChannel(Adapter* adapter, const SCSIChannel& other) : Channel(adapter, other), SCSIChannelData(other) {}
    // The delegated constructor finishes first, so all fields have their defaults before the
    // element is read, and attributes that are absent leave these in place.
    SCSIChannel(Adapter* adapter, SimpleXmlParser& parser) : SCSIChannel() { build(adapter, parser); }
    // Assigns the values of Channel and the initiator; the device lists remain.
    SCSIChannel& operator=(const SCSIChannel& other) = default;
    // Number, controller and initiator count. A difference in speed alone leaves two channels
    // equal.
    bool operator==(const SCSIChannel& other) const { return Channel::operator==(other) && initiatorID == other.initiatorID; }

    void describe(Attributes& visit) override;
    virtual Ret setInitiatorID(std::uint32_t) { return Ret(-1); }
    // With false, SES2 enclosure elements below the channel are ignored.
    virtual void build(Adapter* owner, SimpleXmlParser& parser) { readDevices(owner, parser, false); }
    std::uint32_t getInitiatorID() const { return initiatorID; }
};

struct SATAChannelData {
    std::uint32_t portCount = 0;
};

class SATAChannel : public Channel, public SATAChannelData {
public:
    static constexpr ClassInfo kAlias{"SataChannel", "Channel", &Channel::kClass}, kClass{"SATAChannel", "Channel", &kAlias};
    const ClassInfo& classInfo() const override { return kClass; }

    SATAChannel() : SATAChannel(nullptr, 0, EnumSpeed{kUnset}, 0) {}
    SATAChannel(Adapter* adapter, std::uint32_t channelID, EnumSpeed speed, std::uint32_t portCount);
    SATAChannel(const SATAChannel& other) = default;
    // Copies the port count and the shared values but places the channel under the given
    // controller.
    SATAChannel(Adapter* adapter, const SATAChannel& other) : Channel(adapter, other), SATAChannelData(other) {}
    SATAChannel(Adapter* adapter, SimpleXmlParser& parser) : SATAChannel() { build(adapter, parser); }
    SATAChannel& operator=(const SATAChannel& other) = default;
    // In place of the initiator the port count is compared.
    bool operator==(const SATAChannel& other) const { return Channel::operator==(other) && portCount == other.portCount; }

    void describe(Attributes& visit) override;
    void build(Adapter* owner, SimpleXmlParser& parser) { readDevices(owner, parser, false); }

    // ---- Nothing in the system calls this ----

    std::uint32_t getPortCount() const { return portCount; }
};

class SASChannel : public Channel {
public:
    static constexpr ClassInfo kAlias{"SasChannel", "Channel", &Channel::kClass}, kClass{"SASChannel", "Channel", &kAlias};
    const ClassInfo& classInfo() const override { return kClass; }

    SASChannel() : SASChannel(nullptr, 0, EnumSpeed{kUnset}) {}
    SASChannel(Adapter* adapter, std::uint32_t channelID, EnumSpeed speed);
    SASChannel(const SASChannel& other) = default;
    SASChannel(Adapter* adapter, const SASChannel& other) : Channel(adapter, other) {}
    SASChannel(Adapter* adapter, SimpleXmlParser& parser) : SASChannel() { build(adapter, parser); }
    SASChannel& operator=(const SASChannel& other) = default;
    // Has no data of its own to compare and takes the speed instead, which the other two kinds
    // leave out.
    bool operator==(const SASChannel& other) const { return Channel::operator==(other) && transferSpeed == other.transferSpeed; }

    void describe(Attributes& visit) override;
    using Channel::build;
    // True admits "SESEnclosureDevice" elements, which only this kind of channel reads. The
    // using-declaration is needed because this overload would otherwise hide the inherited build()
    // without arguments.
    void build(Adapter* owner, SimpleXmlParser& parser) { readDevices(owner, parser, true); }
};
