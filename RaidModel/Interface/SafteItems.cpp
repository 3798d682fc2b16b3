// The items of a SAF-TE enclosure and their elements.
#include "RaidModel/Interface/SafteItems.h"

#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Enclosure.h"
#include "storlib/util/StorDebug.h"

EnclosureItem::EnclosureItem(Unattached, Enclosure* enclosure, ITEM_TYPE type, std::uint32_t itemNum)
    : enclosure(enclosure), itemType(type), itemNum(itemNum) {
    StorDebugTracer t(getStorLibType(), 0x4020, "EnclosureItem::EnclosureItem(Enclosure *, ...)");
}

EnclosureItem::EnclosureItem(Enclosure* enclosure, ITEM_TYPE type, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, type, itemNum) {
    attachToEnclosure();
}

EnclosureItem::~EnclosureItem() { StorDebugTracer t(getStorLibType(), 0x4020, "EnclosureItem::~EnclosureItem()"); }

void EnclosureItem::attachToEnclosure() { enclosure->addChild(this); }

void EnclosureItem::writeTo(Writer* writer) const {
    RaidObject::writeTo(writer);
    writer->writeInt("itemType", itemType);
    writer->writeULong("itemNum", itemNum);
    if (fruInfo) ZamFruInfo::describe(*fruInfo, AttributeWriter(*writer, Full));
}

// The address comes from the enclosure, which numbers its children.
void EnclosureItem::build() {
    AttributeReader read(attributes);
    read("itemType", itemType, Read);
    read("itemNum", itemNum, Read);
    ZamFruInfo none;
    bool printed = false;
    ZamFruInfo::describe(none, [&](const char* name, const std::string&, unsigned) { printed |= attributes.Exists(name); });
    if (!printed) return;
    if (!fruInfo) fruInfo = std::make_unique<ZamFruInfo>();
    ZamFruInfo::describe(*fruInfo, read);
}

void EnclosureItem::readAttributes(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    build();
}

SafteFan::SafteFan(Enclosure* enclosure, STATUS status, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, fan, itemNum), status(status) {
    attachToEnclosure();
}

SafteFan::SafteFan(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, fan, itemNum) {
    build(parser);
    attachToEnclosure();
}

void SafteFan::writeTo(Writer* writer) const {
    EnclosureItem::writeTo(writer);
    writer->writeInt("fanStatus", status);
}

void SafteFan::build(SimpleXmlParser& parser) {
    readAttributes(parser);
    AttributeReader read(attributes);
    read("fanStatus", status, Read);
}

SaftePowerSupply::SaftePowerSupply(Enclosure* enclosure, STATUS status, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, powerSupply, itemNum), status(status) {
    attachToEnclosure();
}

SaftePowerSupply::SaftePowerSupply(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, powerSupply, itemNum) {
    build(parser);
    attachToEnclosure();
}

void SaftePowerSupply::writeTo(Writer* writer) const {
    EnclosureItem::writeTo(writer);
    writer->writeInt("powerSupplyStatus", status);
}

void SaftePowerSupply::build(SimpleXmlParser& parser) {
    readAttributes(parser);
    AttributeReader read(attributes);
    read("powerSupplyStatus", status, Read);
}

SafteSlot::SafteSlot(Enclosure* enclosure, std::uint32_t scsiID, unsigned char slotStatus, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, slot, itemNum), scsiID(scsiID) {
    setSlotStatus(slotStatus);
    attachToEnclosure();
}

SafteSlot::SafteSlot(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, slot, itemNum) {
    build(parser);
    attachToEnclosure();
}

void SafteSlot::setSlotStatus(unsigned char status) {
    deviceInserted = status & 1;
    readyForInsertionRemoval = status & 2;
    preparedForOperation = status & 4;
}

void SafteSlot::writeTo(Writer* writer) const {
    EnclosureItem::writeTo(writer);
    writer->writeULong("scsiID", scsiID);
    writer->writeULong("deviceInserted", deviceInserted);
    writer->writeULong("readyForInsertionRemoval", readyForInsertionRemoval);
    writer->writeULong("preparedForOperation", preparedForOperation);
}

void SafteSlot::build(SimpleXmlParser& parser) {
    readAttributes(parser);
    AttributeReader read(attributes);
    read("scsiID", scsiID, Read);
    read("deviceInserted", deviceInserted, Read);
    read("readyForInsertionRemoval", readyForInsertionRemoval, Read);
    read("preparedForOperation", preparedForOperation, Read);
}

SafteTempSensor::SafteTempSensor(Enclosure* enclosure, int temperature, bool outOfRange, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, tempSensor, itemNum), temperature(temperature), outOfRange(outOfRange) {
    attachToEnclosure();
}

SafteTempSensor::SafteTempSensor(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, tempSensor, itemNum) {
    build(parser);
    attachToEnclosure();
}

void SafteTempSensor::writeTo(Writer* writer) const {
    EnclosureItem::writeTo(writer);
    writer->writeInt("temperature", temperature);
    writer->writeBool("outOfRange", outOfRange);
}

void SafteTempSensor::build(SimpleXmlParser& parser) {
    readAttributes(parser);
    AttributeReader read(attributes);
    read("temperature", temperature, Read);
    read("outOfRange", outOfRange, Read);
}
