// The views of an enclosure and of its elements.
#include "CIM_Providers/cache/EnclosureView.h"

#include <string>
#include <vector>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "RaidModel/Interface/SESElement.h"

using std::string;

namespace {

// The two kinds of slot differ in where the element index stands.
void addSlot(const SASSlotData& slot, bool array, View& v) {
    v.add<u8>("ProtocolIdentifier", 6);
    // Just one of the two elementIndex branches runs in a call, so the property comes once.
    if (array) v.add<u32>("elementIndex", slot.elementIndex);
    v.add<bool>("NotAllPhys", slot.notAllPhys);
    v.add<bool>("Invalid", slot.invalid);
    if (!array) v.add<u32>("elementIndex", slot.elementIndex);
    v.add<bool>("Eip", slot.eip);
    v.add<u32>("descriptorType", slot.descriptorType);
    v.add<u32>("BayNumber", slot.bayNumber);
}

void addphyInfo(const std::vector<SASPhy*>& phys, View& v) {
    // An element without phys gets none of these properties, rather than empty ones.
    if (phys.empty()) return;
    v.column<u32>("PhyId", phys, &SASPhy::getPhyID);
    v.column<string>("SASaddress", phys, &SASPhy::getSASAddress);
    v.column<u32>("AttachedPhyId", phys, &SASPhy::attachedPhyID);
    v.column<string>("AttachedSASaddress", phys, [](auto* phy) { return phy->attachedSASaddress.c_str(); });
    v.column<u8>("InitiatorProtocols", phys, &SASPhy::initiatorProtocols);
    v.column<u8>("TargetProtocols", phys, &SASPhy::targetProtocols);
    v.column<u8>("AttachedInitiatorProtocols", phys, &SASPhy::attachedInitiatorProtocols);
    v.column<u8>("AttachedTargetProtocols", phys, &SASPhy::attachedTargetProtocols);
    v.column<u32>("AttachedDeviceType", phys, &SASPhy::attachedDeviceType);
}

// Stores a view for each element, in the order updateEnclosureInformation gathered them. When the
// SES data is not valid no element view is stored, while the enclosure's own view still is.
void initSESData(const SES2EnclosureDevice& enclosure, const std::vector<SESElement*>& elements) {
    if (!enclosure.isSESDataValid()) return; // it only has some that were known, and names count them all
    const auto drives = each<HardDrive>(enclosure.getAdapter());
    // Counts the array device slots alone, while i counts all elements: with a slot, some other
    // element and a slot, the numbers are 0 and 1 but the IDs end in _0, _1 and _2.
    u16 slot = 0;
    for (std::size_t i = 0; i < elements.size(); ++i) {
        const SESElement& element = *elements[i];
        View v;
        if (element.getType() == sesArrayDeviceSlot) {
            v.add<u16>("Number", slot++);
            // The drive in this slot is the one whose attachment points to this very element. A
            // slot without such a drive keeps its number but gets neither property.
            for (const HardDrive* drive : drives)
                if (const auto* attachment = attachmentOf(*drive); attachment && attachment->getSesElement() == &element) {
                    v.add<u16>("EnclosureID", drive->getEnclosureID());
                    v.add<string>("AttachedDiskDeviceID", idOf(*drive).text());
                    break;
                }
        }
        // The position in the list tells the elements of one enclosure apart. The key properties
        // rest on it: two equal IDs would make addObjInstance refuse the second view.
        const string id = idOf(enclosure).text() + "_" + std::to_string(i);
        v.add<string>("InstanceID", id);
        v.add<string>("SystemName", id, Key::object);
        v.add<string>("DeviceID", id, Key::object);
        v.add<string>("CreationClassName", "QOR_SESElement", Key::object);
        v.add<string>("SystemCreationClassName", "QOR_EnclosureChasis", Key::object);
        v.add<u32>("ElementStatus", element.getStatus());
        string descriptor = element.getDescriptor();
        // Keeps the bytes 0x20 to 0x7F, so a tab or a byte such as 0xB0 is cut out and the text
        // closes up: A, tab, B becomes AB.
        std::erase_if(descriptor, [](unsigned char c) { return c < 0x20 || c >= 0x80; });
        v.add<string>("ElementDesc", descriptor);
        v.add<u16>("ElementType", element.getType());
        // The check has to come before the cast, and an element that is neither kind gets no slot
        // properties.
        if (element.isInstanceOf("SESArrayDeviceSAS"))
            addSlot(static_cast<const SESArrayDeviceSAS&>(element), true, v);
        else if (element.isInstanceOf("SESDeviceSAS"))
            addSlot(static_cast<const SESDeviceSAS&>(element), false, v);
        addphyInfo(element.getSASPhys(), v);
        QorCacheManager::getInstance(true).addObjInstance(QOR_SES_ELEMENT, v);
    }
}

} // namespace

// Only fills the view; the caller stores it afterwards, so the elements enter the cache before
// their enclosure.
void updateEnclosureInformation(SES2EnclosureDevice& enclosure, View& v) {
    v.add<string>("CreationClassName", "QOR_Enclosure", Key::object);
    v.add<string>("Tag", idOf(enclosure).text(), Key::object);
    v.add<u32>("DeviceType", enclosure.getDeviceType());
    v.add<u32>("ChannelID", enclosure.getChannelID());
    v.add<u32>("Device", enclosure.getDeviceID());
    v.add<u32>("EnclosureID", enclosure.getEnclosureID());
    v.add<string>("Manufacturer", enclosure.getVendor());
    v.add<string>("Model", enclosure.getModel());
    v.add<string>("WWN", enclosure.getWWN());
    v.add<string>("SerialNumber", enclosure.getSerialNumber());
    v.add<string>("Firmware", enclosure.getFirmwareLevel());
    v.add<u16>("MaxSpeed", enclosure.getEnumeratedSetSpeed());
    v.add<u16>("NegotiatedSpeed", enclosure.getNegotiatedSpeed());
    v.add<string>("EnclosureLogicalID", enclosure.getEnclosureKey());
    v.add<u16>("SESVersionDescriptor", 992);
    // The next index asked for is the number gathered so far, so the loop asks for 0, 1, 2 and on
    // until the first null; three elements take four questions.
    std::vector<SESElement*> elements;
    while (SESElement* element = enclosure.getSESElement(static_cast<u32>(elements.size()))) elements.push_back(element);
    initSESData(enclosure, elements);
}
