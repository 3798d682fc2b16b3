// The elements of an SES-2 enclosure and their attributes.
#include "RaidModel/Interface/SESElement.h"

#include <string_view>

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/SASPhy.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"

SESElement::SESElement(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    build();
}

void SESElement::describe(Attributes& visit) {
    visit("status", getStatus(), Full);
    visit("status", status, Read);
    visit("descriptor", descriptor, Full | Read);
    visit("elementType", elementType, Full | Read);
}

void SESElement::descendantAdded(RaidObject* object) { object->getAddr().setItemID(getItemID()); }

std::uint32_t SESElement::getStatus() const { return getType() == sesAudibleAlarm ? getAlarmStatus(status) : status; }

std::uint32_t SESElement::getAlarmStatus(std::uint32_t status) {
    constexpr std::uint32_t disabled = 1u << 5, muted = 1u << 30, tones = 0xfu << 24;
    switch (status & 0xf) {
        case sesOK:
        case sesCritical:
        case sesNoncritical:
        case sesUnrecoverable:
            return status & disabled ? alarmOff : status & muted ? alarmSilence : status & tones ? alarmTest : alarmOn;
        case sesUnsupported:
        case sesUnknown:
        case sesNotAvailable:
        case sesNoAccess:
            return alarmOff;
        default:
            return alarmNotAvailable;
    }
}

Ret SESElement::setControlBytes(unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3) {
    RaidObject* parent = getParent();
    if (!parent || !parent->isInstanceOf(SES2EnclosureDevice::kClass.name)) return Ret(retNotSupported);
    return static_cast<SES2EnclosureDevice*>(parent)->setElementControlBytes(this, b0, b1, b2, b3);
}

void SESDevice::describe(Attributes& visit) {
    SESElement::describe(visit);
    visit("protocolIdentifier", protocolIdentifier, Full | Read);
}

std::uint32_t SESDevice::getSlotAddress() const { return status == sesUnknown ? kUnset : status >> 8 & 0xff; }

void SESArrayDevice::describe(Attributes& visit) {
    SESElement::describe(visit);
    visit("protocolIdentifier", protocolIdentifier, Full | Read);
}

template <class Slot>
SASSlot<Slot>::SASSlot(SimpleXmlParser& parser) : Slot(sesUnknown, "", sesProtocolUnknown) {
    SASSlot::build(parser);
}

template <class Slot>
void SASSlot<Slot>::describe(Attributes& visit) {
    Slot::describe(visit);
    visit("notAllPhys", notAllPhys, Full | Read);
    visit("eip", eip, Full | Read);
    visit("invalid", invalid, Full | Read);
    visit("elementIndex", elementIndex, Full | Read);
    visit("descriptorType", descriptorType, Full | Read);
    visit("bayNumber", bayNumber, Full | Read);
}

template <class Slot>
void SASSlot<Slot>::descendantAdded(RaidObject* object) {
    Slot::descendantAdded(object);
    object->fileIn(phys);
}

template <class Slot>
void SASSlot<Slot>::build(SimpleXmlParser& parser) {
    readElement(parser, *this, this->serializedName(), idItem, [&](std::string_view tag) {
        if (tag == SASPhy::kClass.element) this->addChild(new SASPhy(parser));
    });
    this->build();
}

template class SASSlot<SESDevice>;
template class SASSlot<SESArrayDevice>;
