// The elements of an enclosure that speaks SES-2. Slots of a SAS enclosure also know their phys, by which drives are found.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

class SimpleXmlParser;

enum SESElementType : std::int32_t {
    sesDeviceSlot = 1,
    sesPowerSupply = 2,
    sesCooling = 3,
    sesTemperatureSensor = 4,
    sesAudibleAlarm = 6,
    sesEnclosure = 14,
    sesArrayDeviceSlot = 23
};

enum SESProtocol : std::int32_t { sesProtocolSAS = 6, sesProtocolUnknown = 15 };

class SESElement : public RaidObject {
public:
    static constexpr ClassInfo kClass{"SESElement", "SESElement", nullptr}; // does not answer to "RaidObject"
    const ClassInfo& classInfo() const override { return kClass; }

    SESElement(std::uint32_t status, std::string descriptor, int elementType)
        : status(status), descriptor(std::move(descriptor)), elementType(elementType) {}
    explicit SESElement(SimpleXmlParser& parser);

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    virtual int getType() const { return elementType; }
    virtual const std::string& getDescriptor() const { return descriptor; }
    virtual std::uint32_t getStatus() const; // an audible alarm gives its EnumAlarmState
    static std::uint32_t getAlarmStatus(std::uint32_t status);
    Ret setControlBytes(unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3);

    std::uint32_t status = 0; // the four status bytes, the common status in the lowest
    std::string descriptor;
    std::int32_t elementType = 0;
};

class SESDevice : public SESElement {
public:
    static constexpr ClassInfo kClass{"SESDevice", "SESElement", &SESElement::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SESDevice(std::uint32_t status, std::string descriptor, int protocolIdentifier)
        : SESElement(status, std::move(descriptor), sesDeviceSlot), protocolIdentifier(protocolIdentifier) {}
    void describe(Attributes& visit) override;
    virtual std::uint32_t getSlotAddress() const;
    virtual int getProtocolIdentifier() const { return protocolIdentifier; }

    std::int32_t protocolIdentifier;
};

class SESArrayDevice : public SESElement {
public:
    static constexpr ClassInfo kClass{"SESArrayDevice", "SESElement", &SESElement::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SESArrayDevice(std::uint32_t status, std::string descriptor, int protocolIdentifier)
        : SESElement(status, std::move(descriptor), sesArrayDeviceSlot), protocolIdentifier(protocolIdentifier) {}
    void describe(Attributes& visit) override;

    std::int32_t protocolIdentifier;
};

// What the additional status of a SAS enclosure says of a slot. Without `eip`, index and bay are unset and the descriptor type is 0.
struct SASSlotData {
    bool notAllPhys = false, eip = false, invalid = false;
    std::uint32_t elementIndex = 0;
    EnumSESAdditionalElementDescriptorTypes descriptorType{};
    std::uint32_t bayNumber = 0;
    std::uint32_t numPhys = 0;                   // as the enclosure announced it
    std::array<unsigned char, 8> phy0{}, phy1{}; // raw SAS addresses
    std::vector<SASPhy*> phys;                   // children of the slot
};

template <class Slot>
class SASSlot : public Slot, public SASSlotData {
public:
    SASSlot(std::uint32_t status, std::string descriptor, bool notAllPhys, bool eip, bool invalid, std::uint32_t elementIndex,
            EnumSESAdditionalElementDescriptorTypes descriptorType, std::uint32_t bayNumber, std::uint32_t numPhys)
        : Slot(status, std::move(descriptor), sesProtocolSAS), SASSlotData{notAllPhys, eip,     invalid, elementIndex, descriptorType,
                                                                           bayNumber,  numPhys, {},      {},           {}} {}
    explicit SASSlot(SimpleXmlParser& parser);

    void describe(Attributes& visit) override;
    void descendantAdded(RaidObject* object) override;
    using Slot::build;
    virtual void build(SimpleXmlParser& parser);

    SASPhy* getSASPhy(std::uint32_t i) const { return nth(phys, i); }
    std::uint32_t getNumSASPhys() const { return static_cast<std::uint32_t>(phys.size()); }
    bool isNotAllPhys() const { return notAllPhys; }
    bool isEIP() const { return eip; }
    bool isInvalid() const { return invalid; }
    std::uint32_t getelementIndex() const { return elementIndex; }
    EnumSESAdditionalElementDescriptorTypes getDescriptorType() const { return descriptorType; }
    std::uint32_t getBayNumber() const { return bayNumber; }
    std::uint32_t getNumPhy() const { return numPhys; }
    void setPhy0(const unsigned char* bytes) { std::copy_n(bytes, phy0.size(), phy0.begin()); }
    void setPhy1(const unsigned char* bytes) { std::copy_n(bytes, phy1.size(), phy1.begin()); }

    // ---- Nothing in the system calls these ----

    const unsigned char* getPhy0() const { return phy0.data(); }
    const unsigned char* getPhy1() const { return phy1.data(); }
};

class SESDeviceSAS : public SASSlot<SESDevice> {
public:
    static constexpr ClassInfo kClass{"SESDeviceSAS", "SESElement", &SESDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    using SASSlot::SASSlot;
};

class SESArrayDeviceSAS : public SASSlot<SESArrayDevice> {
public:
    static constexpr ClassInfo kClass{"SESArrayDeviceSAS", "SESElement", &SESArrayDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    using SASSlot::SASSlot;
};

extern template class SASSlot<SESDevice>;
extern template class SASSlot<SESArrayDevice>;
