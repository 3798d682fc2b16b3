// Reads the SES-2 pages of an enclosure into elements, finds the slots of drives, and composes control pages.
#include "RaidModel/Interface/SES2EnclosureDevice.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/EnclosureModels.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StringUtils.h"

namespace {

// Turns the SES-2 pages of an enclosure into child elements, maps drives to slots and sends
// control pages. The setters store raw pages; the configuration page must come before
// `initSESData`, because its type headers say how to cut up the status, descriptor and additional
// status pages. Each element added is filed by class in lists, from which
// `setHardDriveLocationMap` picks a numbering method and matches drives to slots by phy address.
// Counts, states and temperatures are read from the elements' status words. `sendControl` uses the
// same type headers to find an element's place in the page it composes.
constexpr int kNoElementType = 131;

// At most `count` characters: a zero byte or the end of the page ends the text.
std::string textAt(const Buffer& page, std::uint32_t at, std::uint32_t count) {
    if (at >= page.Size()) return {};
    const auto* text = reinterpret_cast<const char*>(page.CPtr() + at);
    return {text, strnlen(text, std::min(count, page.Size() - at))};
}

std::string trimmed(std::string text) {
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

// The element descriptor page, one text after the other.
class Descriptors {
public:
    explicit Descriptors(const Buffer& page) : page(page), readable(page.Size()) {}
    std::string next() {
        if (!readable) return {};
        const std::uint32_t length = be16(page, at + 2);
        std::string text = textAt(page, at + 4, length);
        at += length + 4;
        // The page length at byte 2 leaves out the first 4 bytes, so a descriptor's own 4-byte
        // header fits while `at` is not above it. With a length of 20, a 5-character text at 8
        // leads on to 17, a 3-character text there to 24, and reading ends. Later calls give empty
        // texts.
        readable = at <= be16(page, 2);
        return text;
    }

private:
    const Buffer& page;
    std::uint32_t at = 8;
    bool readable;
};

// The additional element status page describes expanders and ports among the slots, too.
bool isSASPort(const Buffer& page, std::uint32_t at) {
    const bool eip = page.getByte(at) & 0x10;
    // The top two bits of the flags byte are the descriptor type, 0 for a slot: flags of 0x40 give
    // 1, a port or expander. An EIP descriptor is longer at the front, which moves the byte from 3
    // to 5.
    return (page.getByte(at) & 0xf) == sesProtocolSAS && page.getByte(at + (eip ? 5 : 3)) >> 6;
}

// One descriptor of the additional element status page, for a SAS slot.
template <class Slot>
void addSASSlot(SES2EnclosureDevice& enclosure, std::uint32_t status, std::string text, const Buffer& page, std::uint32_t at) {
    constexpr std::uint32_t phySize = 28;
    const bool eip = page.getByte(at) & 0x10;
    const std::uint32_t phyCount = page.getByte(at + (eip ? 4 : 2)), flags = page.getByte(at + (eip ? 5 : 3));
    auto* slot = new Slot(status, std::move(text), flags & 1, eip, eip && page.getByte(at) & 0x80, eip ? page.getByte(at + 3) : kUnset,
                          EnumSESAdditionalElementDescriptorTypes(eip ? flags >> 6 : 0), eip ? page.getByte(at + 7) : kUnset, phyCount);
    enclosure.addChild(slot);
    // The phy list begins after a header of 8 or 4 bytes: with EIP and a descriptor at 8, the phys
    // lie at 16, 44 and so on.
    std::uint32_t phy = at + (eip ? 8 : 4);
    // Both limits count: a page cut short yields only the phys that lie in it whole.
    for (std::uint32_t p = 0; p < phyCount && phy + phySize <= page.Size(); ++p, phy += phySize) {
        const unsigned char *attachedAddress = page.CPtr() + phy + 4, *address = page.CPtr() + phy + 12;
        if (p == 0) slot->setPhy0(address);
        if (p == 1) slot->setPhy1(address);
        auto* child = new SASPhy;
        child->getAddr().setSASPhyID(page.getByte(phy + 20));
        child->SASaddress = StringUtils::sasAddressText(address).c_str();
        child->attachedSASaddress = StringUtils::sasAddressText(attachedAddress).c_str();
        child->hwMinPhyLinkRate = child->hwMaxPhyLinkRate = EnumSASHardwareLinkRate{9};
        slot->addChild(child);
    }
}

// A drive and the slot that it sits in share a phy address.
std::string_view addressOf(const SASPhy& phy) { return std::string_view(phy.getSASAddress()).substr(0, 16); }

// Zeros are what an empty slot reports: they must not lead a drive without an address there.
bool hasAddress(const SASPhy& phy) { return SES2EnclosureDevice::isValidWWN(phy.getSASAddress()); }

// Null for an element that is no SAS slot.
const SASSlotData* asSASSlot(const SESElement* element) {
    if (element->isInstanceOf(SESArrayDeviceSAS::kClass.name)) return static_cast<const SESArrayDeviceSAS*>(element);
    if (element->isInstanceOf(SESDeviceSAS::kClass.name)) return static_cast<const SESDeviceSAS*>(element);
    return nullptr;
}

bool namesSlot(const SESElement* element) {
    // Only the first 24 characters count, in any letter case: `SLOT 07` passes, `Slot07` does not,
    // as the blank is part of the pattern.
    std::string text = element->getDescriptor().substr(0, 24);
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return std::tolower(c); });
    return text.find("slot ") != text.npos || text.find("bay ") != text.npos || text.find("disk #") != text.npos;
}

std::uint32_t numberIn(std::string text) {
    // All digits of the text are joined and read as decimal: `Slot 07` gives 07 and so 7.
    std::erase_if(text, [](unsigned char c) { return !std::isdigit(c); });
    return parseNumber<std::uint32_t>(text.c_str(), 10);
}

template <class Slot>
std::uint32_t lastSlotOf(const std::vector<Slot*>& slots, const PhysicalDevice& drive) {
    // Runs from the last slot down, so when several slots share an address with the drive the
    // highest position wins, as in `setHardDriveLocationMap`.
    for (auto position = static_cast<std::uint32_t>(slots.size()); position-- > 0;)
        for (const SASPhy* inSlot : slots[position]->phys)
            for (const SASPhy* phy : drive.sasPhys)
                if (hasAddress(*phy) && addressOf(*phy) == addressOf(*inSlot)) return position;
    return kUnset;
}

} // namespace

SES2EnclosureDevice::SES2EnclosureDevice() { StorDebugTracer t(getStorLibType(), 0x4020, "SES2EnclosureDevice::SES2EnclosureDevice()"); }

SES2EnclosureDevice::SES2EnclosureDevice(Adapter* adapter, Channel* channel, std::uint32_t id, const char* vendor, const char* model,
                                         const char* firmwareLevel, const char* fruNumber, EnumPhysicalDeviceState state,
                                         const char* serialNumber)
    : PhysicalDevice(adapter, channel, id, deviceEnclosure, vendor, model, serialNumber, firmwareLevel, state, fruNumber) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SES2EnclosureDevice::SES2EnclosureDevice(Adapter *, ...)");
    expanderID = id;
}

SES2EnclosureDevice::SES2EnclosureDevice(Adapter* owner, Channel* bus, SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SES2EnclosureDevice::SES2EnclosureDevice(SimpleXmlParser &xmlParser)");
    adapter = owner;
    channel = bus;
    build(parser);
}

SES2EnclosureDevice::SES2EnclosureDevice(const SES2EnclosureDevice& other) : PhysicalDevice(other), SES2EnclosureData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SES2EnclosureDevice::SES2EnclosureDevice(const SES2EnclosureDevice &)");
}

SES2EnclosureDevice::~SES2EnclosureDevice() { StorDebugTracer t(getStorLibType(), 0x4020, "SES2EnclosureDevice::~SES2EnclosureDevice()"); }

void SES2EnclosureDevice::addChild(RaidObject* child, std::uint32_t index) {
    // Numbers follow the order of adding, not `index`, and are set before the base class announces
    // the child. Since objects compare by address, the number tells the elements of an enclosure
    // apart.
    if (child) child->getAddr().setItemID(nextItem++);
    PhysicalDevice::addChild(child, index);
}

void SES2EnclosureDevice::descendantAdded(RaidObject* object) {
    PhysicalDevice::descendantAdded(object);
    // Phys and other objects stop here. `fileIn` answers whether the class fits, which steers the
    // branches: a SAS device slot ends in sesElements, sesDevices and sesDevicesSAS.
    if (!object->fileIn(sesElements)) return;
    if (object->fileIn(sesDevices))
        object->fileIn(sesDevicesSAS);
    else if (object->fileIn(sesArrayDevices))
        object->fileIn(sesArrayDevicesSAS);
    else
        object->fileIn(otherSESElements);
}

void SES2EnclosureDevice::describe(Attributes& visit) {
    PhysicalDevice::describe(visit);
    visit("sesVersionDescriptor", 0x3e0, Full);
    visit("enclosureLogicalID", enclosureLogicalID, Full);
    visit("enclosureId", enclosureID, Full);
}

void SES2EnclosureDevice::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName(), idDevice, [&](std::string_view tag) {
        if (tag != SESElement::kClass.element || !parser.nameIs("typeName") || !parser.getValue()) return;
        const std::string_view type = parser.getValue();
        if (type.find(SESDeviceSAS::kClass.name) != type.npos)
            addChild(new SESDeviceSAS(parser));
        else if (type.find(SESArrayDeviceSAS::kClass.name) != type.npos)
            addChild(new SESArrayDeviceSAS(parser));
        else
            addChild(new SESElement(parser));
    });
    build();
}

const Buffer& SES2EnclosureDevice::page(int code) const {
    // One empty page that outlives the call, so a missing page can be returned by reference like a
    // stored one.
    static const Buffer kNone;
    const auto found = pages.find(code);
    return found == pages.end() ? kNone : found->second;
}

bool SES2EnclosureDevice::store(int code, const Buffer& page) {
    // A page that is empty or bears another code in its first byte is refused, and an earlier one
    // stays.
    if (!page.Size() || page.getByte(0) != code) return false;
    pages[code] = page;
    return true;
}

void SES2EnclosureDevice::setSupportedDiagnosticPages(const Buffer& page) {
    supportedPages.clear();
    if (page.Size() < 5 || page.getByte(0) != 0) return;
    for (std::uint32_t i = 0; i < be16(page, 2); ++i) supportedPages.push_back(page.getByte(4 + i));
    pages.try_emplace(0);
}

bool SES2EnclosureDevice::supportsDiagnosticPage(int code) const {
    return std::find(supportedPages.begin(), supportedPages.end(), code) != supportedPages.end();
}

void SES2EnclosureDevice::setConfigurationPage(const Buffer& page) {
    if (!store(1, page)) return;
    constexpr std::uint32_t first = 8; // the descriptor of the primary enclosure
    setVendor(trimmed(textAt(page, first + 12, 8)).c_str());
    setModel(trimmed(textAt(page, first + 20, 16)).c_str());
    if (oemEnclosureModel(getVendor(), getModel()) == 3) {
        setWWN0(le32(page, first + 40));
        setWWN1(le32(page, first + 44));
    }
    enclosureLogicalID = hex(page, first + 4, 8).c_str();

    std::uint32_t at = first, types = 0;
    // Byte 1 counts the enclosures besides the primary one, hence + 1. Each descriptor gives its
    // number of types and its length without the first 4 bytes: a single one with length 36 puts
    // the type headers at 8 + 40 = 48.
    for (int enclosures = page.getByte(1) + 1; enclosures; --enclosures) {
        types += page.getByte(at + 2);
        at += page.getByte(at + 3) + 4;
    }
    typeHeaders.clear();
    for (; types && at + 4 <= page.Size(); --types, at += 4) {
        typeHeaders.push_back({page.getByte(at), page.getByte(at + 1), page.getByte(at + 2), page.getByte(at + 3)});
        if (typeHeaders.back().elementType == sesArrayDeviceSlot) maximumSlots = typeHeaders.back().possibleElements;
    }
}

void SES2EnclosureDevice::setStatusPage(const Buffer& page) { store(2, page); }

void SES2EnclosureDevice::setStatusPage2(const Buffer& page) {
    if (!store(4, page)) return;
    const std::uint32_t model = oemEnclosureModel(getVendor(), getModel());
    if (model == 1 || model == 2) setSerialNumber(textAt(page, 105, 10).c_str());
}

void SES2EnclosureDevice::setElementDescriptorPage(const Buffer& page) { store(7, page); }

void SES2EnclosureDevice::setDeviceElementStatusPage(const Buffer& page) { store(10, page); }

void SES2EnclosureDevice::setDeviceDownloadMicrocodeStatus(const Buffer& page) { store(14, page); }

// Walks three pages in step, guided by the type headers. Without page 2 or without headers no
// element is made; elements are appended, so a second call would add them again.
void SES2EnclosureDevice::initSESData() {
    if (!getHavePage2()) return;
    const Buffer &statusPage = page(2), &additional = page(10);
    Descriptors descriptors(page(7));
    std::uint32_t statusAt = 8, additionalAt = 8;
    for (const auto& header : typeHeaders) {
        const int type = header.elementType;
        statusAt += 4; // each type begins with an overall status and an overall descriptor
        descriptors.next();
        // A 4-byte descriptor, with 2 in its length byte, is passed over at the start of a type,
        // so the cursor stands on the first slot's.
        if (additional.getByte(additionalAt + 1) == 2) additionalAt += 4;
        for (int i = 0; i < header.possibleElements && statusAt + 4 <= statusPage.Size(); ++i, statusAt += 4) {
            // Little endian, so byte 0 of the element, with the status code, is in bits 0 to 7 and
            // byte 3 in bits 24 to 31. The getters below rely on it.
            const std::uint32_t status = le32(statusPage, statusAt);
            // Taken for each element, even one of kNoElementType that becomes no child, to keep
            // the texts in step.
            std::string text = descriptors.next();
            const bool slot = type == sesDeviceSlot || type == sesArrayDeviceSlot;
            while (slot && isSASPort(additional, additionalAt)) additionalAt += additional.getByte(additionalAt + 1) + 2;
            const bool sas = slot && (additional.getByte(additionalAt) & 0xf) == sesProtocolSAS;
            if (sas && type == sesDeviceSlot)
                addSASSlot<SESDeviceSAS>(*this, status, std::move(text), additional, additionalAt);
            else if (sas)
                addSASSlot<SESArrayDeviceSAS>(*this, status, std::move(text), additional, additionalAt);
            else if (type == sesDeviceSlot)
                addChild(new SESDevice(status, std::move(text), sesProtocolUnknown));
            else if (type == sesArrayDeviceSlot)
                addChild(new SESArrayDevice(status, std::move(text), sesProtocolUnknown));
            else if (type != kNoElementType)
                addChild(new SESElement(status, std::move(text), type));
            // The length byte leaves out itself and the byte before: a slot with EIP and one phy
            // takes 8 + 28 = 36 bytes and says 34.
            if (slot) additionalAt += additional.getByte(additionalAt + 1) + 2;
        }
    }
    sesDataValid = !sesElements.empty();
}

void SES2EnclosureDevice::determineSlotIDMethod() {
    // The choice is made once, so the elements must be there at the first call.
    if (slotMethodKnown) return;
    // `all_of` is true for an empty list, which would pick a method with no slots behind it.
    const auto all = [](const auto& list, auto test) { return !list.empty() && std::all_of(list.begin(), list.end(), test); };
    const auto eip = [](const auto* slot) { return slot->isEIP(); };
    if (all(sesArrayDevicesSAS, eip))
        slotMethod = arrayDeviceBays;
    else if (all(sesDevicesSAS, eip))
        slotMethod = deviceBays;
    else if (all(sesArrayDevices, namesSlot))
        slotMethod = arrayDeviceDescriptors;
    else if (all(sesDevices, namesSlot))
        slotMethod = deviceDescriptors;
    else
        slotMethod = sesDevices.empty() ? noMethod : slotAddresses;
    slotMethodKnown = true;
}

// `position` is that among the SAS slots.
std::uint32_t SES2EnclosureDevice::slotNumber(const SESElement& element, const SASSlotData& slot, std::uint32_t position) const {
    if (slotMethod == arrayDeviceBays || slotMethod == deviceBays) return slot.bayNumber;
    if (slotMethod == arrayDeviceDescriptors || slotMethod == deviceDescriptors) return numberIn(element.getDescriptor());
    return position;
}

void SES2EnclosureDevice::setHardDriveLocationMap(std::uint32_t enclosure) {
    determineSlotIDMethod();
    slotDescriptors.clear();
    // The keys look into the texts of the phys, which must not change while the map lives. The map
    // spares a comparison of each drive with each slot.
    std::unordered_map<std::string_view, std::uint32_t> positionOfAddress(sasPhys.size());
    for (const SESElement* element : sesElements) {
        const SASSlotData* slot = asSASSlot(element);
        if (!slot) continue;
        const auto position = static_cast<std::uint32_t>(slotDescriptors.size());
        slotDescriptors.push_back(slotNumber(*element, *slot, position));
        for (const SASPhy* phy : slot->phys)
            if (hasAddress(*phy)) positionOfAddress[addressOf(*phy)] = position;
    }
    if (!adapter) return;
    for (HardDrive* drive : adapter->hardDrives) {
        std::optional<std::uint32_t> last; // of the slots that name the drive
        // The highest position found wins: a drive whose phys match positions 3 and 5 gets the
        // number of the slot at 5. Zero addresses are not in the map, so they find nothing.
        for (const SASPhy* phy : drive->sasPhys)
            if (const auto found = positionOfAddress.find(addressOf(*phy)); found != positionOfAddress.end())
                last = std::max(last.value_or(0), found->second);
        // A drive that no slot names keeps its IDs; it may sit in another enclosure.
        if (!last) continue;
        drive->setSlotID(slotDescriptors[*last]);
        drive->setEnclosureID(enclosure);
    }
}

// Index within the list of SAS device slots, not among all the elements; kUnset before
// `initSESData` has found any.
std::uint32_t SES2EnclosureDevice::getDeviceIndexForDrive(PhysicalDevice* drive) {
    return sesDataValid ? lastSlotOf(sesDevicesSAS, *drive) : kUnset;
}

std::uint32_t SES2EnclosureDevice::getArrayDeviceIndexForDrive(PhysicalDevice* drive) {
    return sesDataValid ? lastSlotOf(sesArrayDevicesSAS, *drive) : kUnset;
}

// Skips the leading zeros; an empty text or one of zeros ends there, and the terminator counts as
// false.
bool SES2EnclosureDevice::isValidWWN(const char* text) { return text[std::strspn(text, "0")]; }

void SES2EnclosureDevice::makeEnclosureKey() {
    enclosureKey = enclosureLogicalID;
    if (vendor != FixedText<32>("ZUV")) return;
    bool sameWWN = false;
    for (const SES2EnclosureDevice* other : each<SES2EnclosureDevice>(adapter, true)) {
        if (other == this) continue;
        // Another enclosure with the same logical ID settles it: the key stays that ID, even if a
        // shared WWN was met before.
        if (!enclosureLogicalID.empty() && other->enclosureLogicalID == enclosureLogicalID) return;
        sameWWN |= isValidWWN(getWWN()) && other->wwn == wwn;
    }
    // Two enclosures with different logical IDs but one WWN thus get the same key.
    if (sameWWN) enclosureKey = wwn;
}

// Keeps the order of the children, which `initSESData` adds in page order, so a place in this list
// serves as the ordinal for `sendControl`.
std::vector<SESElement*> SES2EnclosureDevice::elementsOfType(int type) const {
    std::vector<SESElement*> found;
    for (int i = 0; i < getChildCount(); ++i) {
        if (!getChild(i)->isInstanceOf(SESElement::kClass.name)) continue;
        auto* element = static_cast<SESElement*>(getChild(i));
        if (element->getType() == type) found.push_back(element);
    }
    return found;
}

SESElement* SES2EnclosureDevice::element(int type, std::uint32_t n) const { return nth(elementsOfType(type), n); }

std::uint32_t SES2EnclosureDevice::statusCode(int type, std::uint32_t n) const {
    const SESElement* found = element(type, n);
    return found ? found->getStatus() & 0xf : std::uint32_t{sesUnknown};
}

std::uint16_t SES2EnclosureDevice::getFanCount() const { return static_cast<std::uint16_t>(elementsOfType(sesCooling).size()); }

std::uint16_t SES2EnclosureDevice::getPowerSupplyCount() const { return static_cast<std::uint16_t>(elementsOfType(sesPowerSupply).size()); }

std::uint16_t SES2EnclosureDevice::getTempSensorCount() const {
    return static_cast<std::uint16_t>(elementsOfType(sesTemperatureSensor).size());
}

std::uint32_t SES2EnclosureDevice::getFanStatus(std::uint16_t n) const { return statusCode(sesCooling, n); }

std::uint32_t SES2EnclosureDevice::getPowerSupplyStatus(std::uint16_t n) const { return statusCode(sesPowerSupply, n); }

std::uint32_t SES2EnclosureDevice::getTempSensorStatus(std::uint16_t n) const { return statusCode(sesTemperatureSensor, n); }

std::uint32_t SES2EnclosureDevice::getFanSpeed(std::uint16_t n) const {
    const SESElement* fan = element(sesCooling, n);
    if (!fan) return sesUnknown;
    const std::uint32_t status = fan->getStatus();
    // Byte 1 gives the upper 3 bits and byte 2 the lower 8, in units of 10 rpm: 0x03 and 0xe8 make
    // 1000, so 10000.
    return ((status >> 8 & 7) * 256 + (status >> 16 & 0xff)) * 10;
}

std::int32_t SES2EnclosureDevice::getCelciusTemperature(std::uint32_t n) const {
    const SESElement* sensor = element(sesTemperatureSensor, n);
    const std::int32_t raw = sensor ? sensor->getStatus() >> 16 & 0xff : 0;
    // Byte 2 is offset by 20 to allow for degrees below zero: 45 means 25, 1 means -19, and 0
    // means no reading.
    return raw ? raw - 20 : kUnset;
}

bool SES2EnclosureDevice::isTempOutOfRange() const {
    // Besides a critical state, the low 4 bits of byte 3 count, which flag failure or warning for
    // too high or too low a temperature.
    const auto sensors = elementsOfType(sesTemperatureSensor);
    return std::any_of(sensors.begin(), sensors.end(),
                       [](const SESElement* s) { return (s->getStatus() & 0xf) == sesCritical || s->getStatus() & 0xfu << 24; });
}

std::uint32_t SES2EnclosureDevice::getSpeakerStatus() const {
    const SESElement* alarm = element(sesAudibleAlarm, 0);
    return alarm ? alarm->getStatus() : 0;
}

// Sends a control page in which only element number `ordinal` of the type is selected; none, when there is no such element.
Ret SES2EnclosureDevice::sendControl(int type, std::uint32_t ordinal, const std::array<unsigned char, 4>& bytes) {
    std::uint32_t length = 8, target = 0;
    // Offsets run through the headers: after a type of 12 elements the next begins at 8 + 4 * 13 =
    // 60, and its element 1 lies at 60 + 4 + 4 = 68. A type may occur under several headers, so
    // `ordinal` is reduced by the elements passed. A target of 0 serves as not found, since no
    // element lies before 12.
    for (const auto& header : typeHeaders) {
        if (header.elementType == type && !target) {
            if (ordinal < header.possibleElements)
                target = length + 4 + 4 * ordinal;
            else
                ordinal -= header.possibleElements;
        }
        length += 4 * (1 + header.possibleElements);
    }
    Buffer control(length);
    if (!control.Size()) return Ret(retResource);
    const Buffer& configuration = page(1);
    control[0] = 2;
    control[2] = static_cast<unsigned char>((length - 4) >> 8);
    control[3] = static_cast<unsigned char>(length - 4);
    for (std::uint32_t i = 4; i < 8; ++i) control[i] = configuration.getByte(i); // the generation that the sender knows
    if (target) std::copy(bytes.begin(), bytes.end(), control.Ptr() + target);
    return sendDiagnosticPage(EnumSESPageCodes{2}, control.Ptr(), length);
}

Ret SES2EnclosureDevice::setAlarmState(EnumAlarmState state) {
    // 0x80 selects the element and 0x20 disables it. Any other state leaves 0x20 clear, which
    // enables the alarm again.
    std::array<unsigned char, 4> bytes{0x80, 0, 0, 0};
    if (state == alarmOff) bytes[0] |= 0x20;
    if (state == alarmSilence) bytes[3] = 0x40;
    if (state == alarmTest) bytes[3] = 0x02;
    return sendControl(sesAudibleAlarm, 0, bytes);
}

Ret SES2EnclosureDevice::blinkElement(bool on, SESElement& element) {
    const int type = element.getType();
    const auto elements = elementsOfType(type);
    // Compares addresses, so an equal object will do, whereas `setElementControlBytes` wants the
    // very object.
    const auto found = std::find_if(elements.begin(), elements.end(), [&](const RaidObject* other) { return *other == element; });
    std::array<unsigned char, 4> bytes{};
    if (type == sesDeviceSlot || type == sesArrayDeviceSlot)
        bytes = {0x80, 0, static_cast<unsigned char>(on ? 0x02 : 0), 0};
    else if (type == sesEnclosure)
        bytes = {0x80, static_cast<unsigned char>(on ? 0x80 : 0), 0, 0};
    return sendControl(type, found == elements.end() ? kUnset : static_cast<std::uint32_t>(found - elements.begin()), bytes);
}

// The bytes go out as given: the caller has to set the select bit 0x80 in `b0` for the enclosure
// to act on them. `element` must be a child of this enclosure, or nothing is selected.
Ret SES2EnclosureDevice::setElementControlBytes(SESElement* element, unsigned char b0, unsigned char b1, unsigned char b2,
                                                unsigned char b3) {
    const auto elements = elementsOfType(element->getType());
    const auto found = std::find(elements.begin(), elements.end(), element);
    return sendControl(element->getType(), found == elements.end() ? kUnset : static_cast<std::uint32_t>(found - elements.begin()),
                       {b0, b1, b2, b3});
}

Ret SES2EnclosureDevice::setControlBytes(unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3) {
    // Only the first enclosure element is addressed; without one nothing is sent.
    SESElement* enclosure = element(sesEnclosure, 0);
    return enclosure ? setElementControlBytes(enclosure, b0, b1, b2, b3) : Ret(retNotSupported);
}
