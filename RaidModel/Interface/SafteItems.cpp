// The items of a SAF-TE enclosure and their elements.
#include "RaidModel/Interface/SafteItems.h"

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Enclosure.h"
#include "storlib/util/StorDebug.h"

// Builds the items of an enclosure from measured values or from a document, and describes their
// fields to a visitor. Each concrete item goes through the constructor tagged `Unattached`, fills
// in its own fields, by initializers, a setter or build(), and only then attaches itself.
// describe() runs from base to derived: the shared type, number and FRU data come first, then what
// the part adds.
EnclosureItem::EnclosureItem(Unattached, Enclosure* enclosure, ITEM_TYPE type, std::uint32_t itemNum)
    : enclosure(enclosure), itemType(type), itemNum(itemNum) {
    StorDebugTracer t(getStorLibType(), 0x4020, "EnclosureItem::EnclosureItem(Enclosure *, ...)");
}

EnclosureItem::EnclosureItem(Enclosure* enclosure, ITEM_TYPE type, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, type, itemNum) {
    attachToEnclosure();
}

EnclosureItem::~EnclosureItem() { StorDebugTracer t(getStorLibType(), 0x4020, "EnclosureItem::~EnclosureItem()"); }

// The enclosure is dereferenced here, so none of the attaching constructors can take a null one.
void EnclosureItem::attachToEnclosure() { enclosure->addChild(this); }

void EnclosureItem::describe(Attributes& visit) {
    visit("itemType", itemType, Full | Read);
    visit("itemNum", itemNum, Full | Read);
    // Attributes that hold a part number bring the FRU object into being. Without them, and with
    // none set by setZamFruInfo(), the pointer stays null and no FRU field is visited.
    if (!fruInfo && attributes.Exists("fruPartNum")) fruInfo = std::make_unique<ZamFruInfo>(); // a document has all of it or nothing
    if (fruInfo) fruInfo->describe(visit);
}

void EnclosureItem::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    // The overload without arguments comes from RaidObject and runs after the element has been
    // read.
    build();
}

void ZamFruInfo::describe(Attributes& visit) {
    // EnclosureItem::describe() looks for this very name before it creates the FRU object, so the
    // two must change together.
    visit("fruPartNum", partNum, Full | Read);
    visit("fruSerialNum", serialNum, Full | Read);
    visit("fruDateOfMfr", dateOfManufacture, Full | Read);
    visit("fruVendor", vendor, Full | Read);
    visit("fruType", type, Full | Read);
}

SafteFan::SafteFan(Enclosure* enclosure, STATUS status, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, fan, itemNum), status(status) {
    attachToEnclosure();
}

SafteFan::SafteFan(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, fan, itemNum) {
    // Called from this constructor and not from the base's, because virtual calls made during
    // EnclosureItem's construction would stop at EnclosureItem and miss the fan's classInfo() and
    // describe().
    build(parser);
    attachToEnclosure();
}

void SafteFan::describe(Attributes& visit) {
    EnclosureItem::describe(visit);
    visit("fanStatus", status, Full | Read);
}

SaftePowerSupply::SaftePowerSupply(Enclosure* enclosure, STATUS status, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, powerSupply, itemNum), status(status) {
    attachToEnclosure();
}

SaftePowerSupply::SaftePowerSupply(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, powerSupply, itemNum) {
    // Until the document supplies a status, the member initializer's notReportable stands.
    build(parser);
    attachToEnclosure();
}

void SaftePowerSupply::describe(Attributes& visit) {
    EnclosureItem::describe(visit);
    visit("powerSupplyStatus", status, Full | Read);
}

SafteSlot::SafteSlot(Enclosure* enclosure, std::uint32_t scsiID, unsigned char slotStatus, std::uint32_t itemNum)
    : EnclosureItem(unattached, enclosure, slot, itemNum), scsiID(scsiID) {
    // Decoded before attaching, so that the enclosure does not meet a slot with all three flags
    // still false.
    setSlotStatus(slotStatus);
    attachToEnclosure();
}

SafteSlot::SafteSlot(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser)
    : EnclosureItem(unattached, enclosure, slot, itemNum) {
    build(parser);
    attachToEnclosure();
}

// Replaces all three flags at once. A status of 5 is binary 101: a device is inserted, the slot is
// not ready for insertion or removal, and it is prepared for operation. Higher bits are ignored.
void SafteSlot::setSlotStatus(unsigned char status) {
    deviceInserted = status & 1;
    readyForInsertionRemoval = status & 2;
    preparedForOperation = status & 4;
}

void SafteSlot::describe(Attributes& visit) {
    EnclosureItem::describe(visit);
    visit("scsiID", scsiID, Full | Read);
    visit("deviceInserted", deviceInserted, Full | Read | Digit);
    visit("readyForInsertionRemoval", readyForInsertionRemoval, Full | Read | Digit);
    visit("preparedForOperation", preparedForOperation, Full | Read | Digit);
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

void SafteTempSensor::describe(Attributes& visit) {
    EnclosureItem::describe(visit);
    visit("temperature", temperature, Full | Read);
    visit("outOfRange", outOfRange, Full | Read);
}
