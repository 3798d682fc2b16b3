// A SAF-TE enclosure: filing of its items, its state, and its element with everything below it.
#include "RaidModel/Interface/Enclosure.h"

#include <string_view>

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "storlib/util/StorDebug.h"

// Builds an enclosure from given values or from a document element, sorts the items below it into
// typed lists and answers questions about its SAF-TE state. While an element is read, build()
// creates the children, addChild() numbers them and descendantAdded() files them by kind. The
// state queries use neither the children nor those lists, but the separate records safteConfig and
// safteStatus, and only while safteDataValid is set.
Enclosure::Enclosure() { StorDebugTracer t(getStorLibType(), 0x4020, "Enclosure::Enclosure()"); }

Enclosure::Enclosure(Adapter* adapter, Channel* channel, std::uint32_t deviceID, const char* vendor, const char* model,
                     const char* firmwareLevel, const char* fruNumber, EnumPhysicalDeviceState state, const char* serialNumber)
    : PhysicalDevice(adapter, channel, deviceID, deviceProcessor, vendor, model, serialNumber, firmwareLevel, state, fruNumber) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Enclosure::Enclosure(Adapter *, ...)");
}

Enclosure::Enclosure(Adapter* owner, Channel* bus, SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Enclosure::Enclosure(SimpleXmlParser &xmlParser)");
    // The owners are set before build(), so that they are in place when the children are created
    // with `this`.
    adapter = owner;
    channel = bus;
    build(parser);
}

// EnclosureData starts out empty because its lists hold plain pointers to the other enclosure's
// items, and its records have a single owner each. Numbering starts again at 0 as well.
Enclosure::Enclosure(const Enclosure& other) : PhysicalDevice(other), EnclosureData() {
    StorDebugTracer t(getStorLibType(), 0x4020, "Enclosure::Enclosure(const Enclosure &)");
}

Enclosure::~Enclosure() { StorDebugTracer t(getStorLibType(), 0x4020, "Enclosure::~Enclosure()"); }

void Enclosure::addChild(RaidObject* child, std::uint32_t index) {
    // The number is set before the base class links the child. It ignores `index` and is not
    // reused: three children get 0, 1 and 2 wherever they are inserted. A null child uses up no
    // number.
    if (child) child->getAddr().setItemID(nextItem++);
    PhysicalDevice::addChild(child, index);
}

void Enclosure::descendantAdded(RaidObject* object) {
    PhysicalDevice::descendantAdded(object);
    if (!object->fileIn(items)) return;
    // The first list that accepts the item ends the chain, so otherItems gets only what the four
    // kinds refuse.
    if (!object->fileIn(fans) && !object->fileIn(powerSupplies) && !object->fileIn(slots) && !object->fileIn(tempSensors))
        object->fileIn(otherItems);
}

void Enclosure::describe(Attributes& visit) {
    PhysicalDevice::describe(visit);
    visit("safteDataValid", safteDataValid, Full | Read);
}

void Enclosure::build(SimpleXmlParser& parser) {
    // Each kind counts for itself: fan, slot, fan become fan 0, slot 0, fan 1.
    std::uint32_t fanNum = 0, supplyNum = 0, slotNum = 0, sensorNum = 0;
    readElement(parser, *this, serializedName(), idDevice | idItem, [&](std::string_view tag) {
        if (tag == SafteConfig::kClass.element)
            addChild(new SafteConfig(this, parser));
        else if (tag == SafteFan::kClass.element)
            new SafteFan(this, fanNum++, parser);
        else if (tag == SaftePowerSupply::kClass.element)
            new SaftePowerSupply(this, supplyNum++, parser);
        else if (tag == SafteSlot::kClass.element)
            new SafteSlot(this, slotNum++, parser);
        else if (tag == SafteTempSensor::kClass.element)
            new SafteTempSensor(this, sensorNum++, parser);
    });
    // Calls the inherited build() without arguments, once the children are there; it is not
    // reached when reading throws.
    build();
}

// The flag alone does not prove that the record exists: build() puts a SafteConfig among the
// children and leaves the safteConfig pointer as it was.
std::uint16_t Enclosure::getFanCount() const { return safteDataValid && safteConfig ? safteConfig->fanCount : 0; }

std::uint16_t Enclosure::getPowerSupplyCount() const { return safteDataValid && safteConfig ? safteConfig->powerSupplyCount : 0; }

std::uint32_t Enclosure::getFanStatus(std::uint16_t i) const {
    // With two fan entries, i = 2 is already outside and gives notReportable.
    const bool isTold = safteDataValid && safteStatus && i < safteStatus->fanStatus.size();
    return isTold ? safteStatus->fanStatus[i] : std::uint32_t{SafteFan::notReportable};
}

std::uint32_t Enclosure::getPowerSupplyStatus(std::uint16_t i) const {
    const bool isTold = safteDataValid && safteStatus && i < safteStatus->powerSupplyStatus.size();
    return isTold ? safteStatus->powerSupplyStatus[i] : std::uint32_t{SaftePowerSupply::notReportable};
}

bool Enclosure::isTempOutOfRange() const { return safteDataValid && safteStatus && (safteStatus->tempFlags1 || safteStatus->tempFlags2); }

std::uint32_t Enclosure::getSlotNumberFromDeviceID(int id) const {
    return safteDataValid && safteStatus ? safteStatus->getSlotNumberFromDeviceID(id) : kUnset;
}
