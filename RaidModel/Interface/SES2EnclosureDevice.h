// An enclosure that is managed through SCSI Enclosure Services (SES-2): its diagnostic pages, its elements, and the slots that it gives
// to the controller's drives. It does no input or output of its own.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "RaidModel/Interface/PhysicalDevice.h"
#include "RaidModel/Interface/SESElement.h"
#include "storlib/util/Buffer.h"

// As the configuration page holds it.
struct SES_TYPE_DESCRIPTOR_HEADER {
    unsigned char elementType, possibleElements, subenclosure, textLength;
};

struct SES2EnclosureData {
    enum SlotMethod { noMethod, arrayDeviceBays, deviceBays, arrayDeviceDescriptors, deviceDescriptors, slotAddresses };
    SlotMethod slotMethod = noMethod;
    bool slotMethodKnown = false; // decided once
    std::uint32_t enclosureID = kUnset, maximumSlots = 0, expanderID = kUnset;
    bool sesDataValid = false;
    FixedText<16> enclosureLogicalID, enclosureKey;
    std::map<int, Buffer> pages;                // those that arrived, by page code; of page 0 only that it did
    std::vector<std::uint32_t> slotDescriptors; // slot numbers of the SAS slots, in element order
};

class SES2EnclosureDevice : public PhysicalDevice, public SES2EnclosureData {
public:
    static constexpr ClassInfo kClass{"SES2EnclosureDevice", "SESEnclosureDevice", &PhysicalDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SES2EnclosureDevice();
    SES2EnclosureDevice(Adapter* adapter, Channel* channel, std::uint32_t id, const char* vendor, const char* model,
                        const char* firmwareLevel, const char* fruNumber, EnumPhysicalDeviceState state, const char* serialNumber);
    SES2EnclosureDevice(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
    SES2EnclosureDevice(const SES2EnclosureDevice& other); // without elements, supported pages and type headers
    ~SES2EnclosureDevice() override;

    void describe(Attributes& visit) override;
    using PhysicalDevice::addChild;
    void addChild(RaidObject* child, std::uint32_t index) override; // numbers the children in the order in which they come
    void descendantAdded(RaidObject* object) override;

    virtual Ret setAlarmState(EnumAlarmState state);
    virtual Ret blinkElement(bool on, SESElement& element);
    virtual Ret readSESFirmwareFile(const char*, Buffer&) { return Ret(-1); }
    virtual Ret upgradeSASExpanderFirmware(const char*, std::uint32_t, unsigned char, unsigned char) { return Ret(-1); }
    virtual Ret upgradeSASExpanderCPLDImage(const char*, std::uint32_t) { return Ret(-1); }
    virtual Ret upgradeSES2EnclosureFirmware(const char*, EnumSES2EnclosureUpgradeType, std::uint32_t, unsigned char) { return Ret(-1); }
    virtual Ret quiesceForDownload(bool) { return Ret(0); }
    virtual Ret sendDownloadMicrocodeControlPage(unsigned char, unsigned char, unsigned char, std::uint32_t, std::uint32_t, Buffer&) {
        return Ret(-1);
    }
    virtual Ret getDownloadMicrocodeStatusPage(Buffer&) { return Ret(-1); }
    virtual Ret getDownloadMicrocodeStatus(int, unsigned char&, unsigned char&) { return Ret(-1); }
    virtual Ret sendDiagnosticPage(EnumSESPageCodes, unsigned char*, std::uint32_t) { return Ret(-1); } // the only way to the enclosure
    using PhysicalDevice::build;
    virtual void build(SimpleXmlParser& parser);

    // Each ignores a buffer whose first byte is not the code of its page.
    void setSupportedDiagnosticPages(const Buffer& page);
    void setConfigurationPage(const Buffer& page);
    void setStatusPage(const Buffer& page);
    void setStatusPage2(const Buffer& page);
    void setElementDescriptorPage(const Buffer& page);
    void setDeviceElementStatusPage(const Buffer& page);
    void setDeviceDownloadMicrocodeStatus(const Buffer& page);
    bool supportsDiagnosticPage(int code) const;
    Buffer getPage0E() const { return page(14); }
    bool getHavePage2() const { return pages.contains(2); }
    void initSESData(); // makes the elements; once, after the pages
    bool isSESDataValid() const { return sesDataValid; }
    Buffer* getSESImageBuffer() { return &imageBuffer; }

    void setEnclosureID(std::uint32_t id) { enclosureID = id; }
    std::uint32_t getEnclosureID() const { return enclosureID; }
    std::uint32_t getExpanderID() const { return expanderID; }
    std::uint32_t getMaximumSlots() const { return maximumSlots; }
    const char* getEnclosureLogicalID() const { return enclosureLogicalID.c_str(); }
    const char* getEnclosureKey() const { return enclosureKey.c_str(); }
    void makeEnclosureKey();
    static bool isValidWWN(const char* text);

    void determineSlotIDMethod();
    void setHardDriveLocationMap(std::uint32_t enclosureID); // tells the controller's drives their enclosure and slot
    // Position of the slot that holds a drive, among those of its kind; kUnset when none does.
    std::uint32_t getDeviceIndexForDrive(PhysicalDevice* drive);
    std::uint32_t getArrayDeviceIndexForDrive(PhysicalDevice* drive);

    SESElement* getSESElement(std::uint32_t i) const { return nth(sesElements, i); }
    SESDevice* getSESDevice(std::uint32_t i) const { return nth(sesDevices, i); }
    SESArrayDevice* getSESArrayDevice(std::uint32_t i) const { return nth(sesArrayDevices, i); }
    SESDeviceSAS* getSESDeviceSAS(std::uint32_t i) const { return nth(sesDevicesSAS, i); }
    SESArrayDeviceSAS* getSESArrayDeviceSAS(std::uint32_t i) const { return nth(sesArrayDevicesSAS, i); }
    SESElement* getOtherSESElement(std::uint32_t i) const { return nth(otherSESElements, i); }

    // The element is number n of its type. Without it a status is 6, a temperature kUnset and the speaker 0.
    std::uint16_t getFanCount() const;
    std::uint16_t getPowerSupplyCount() const;
    std::uint16_t getTempSensorCount() const;
    std::uint32_t getFanSpeed(std::uint16_t n) const; // revolutions per minute
    std::uint32_t getFanStatus(std::uint16_t n) const;
    std::uint32_t getPowerSupplyStatus(std::uint16_t n) const;
    std::uint32_t getTempSensorStatus(std::uint16_t n) const;
    std::uint32_t getSpeakerStatus() const;
    bool isTempOutOfRange() const;
    std::int32_t getCelciusTemperature(std::uint32_t n) const;

    // The control bytes of one element go out unchanged, so the caller sets the SELECT bit.
    Ret setControlBytes(unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3); // of the enclosure element
    Ret setElementControlBytes(SESElement* element, unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3);

    // ---- Nothing in the system calls these ----

    Buffer getConfigurationPage() const { return page(1); }
    Buffer getStatusPage() const { return page(2); }
    Buffer getStatusPage2() const { return page(4); }
    Buffer getElementDescriptorPage() const { return page(7); }
    bool getHavePage0() const { return pages.contains(0); }
    bool getHavePage1() const { return pages.contains(1); }
    bool getHavePage4() const { return pages.contains(4); }
    bool getHavePage7() const { return pages.contains(7); }
    bool getHavePage10() const { return pages.contains(10); }
    bool getHavePage0E() const { return pages.contains(14); }
    int getNumberOfElementTypesSupported() const { return static_cast<int>(typeHeaders.size()); }
    std::vector<SES_TYPE_DESCRIPTOR_HEADER> getTypeDescriptorHeaders() const { return typeHeaders; }
    std::vector<std::uint32_t> getSlotDescriptors() const { return slotDescriptors; }
    bool getUseSASArrayDeviceElementBayNumbers() const { return slotMethod == arrayDeviceBays; }
    bool getUseSASDeviceElementBayNumbers() const { return slotMethod == deviceBays; }
    bool getUseArrayDeviceElementDescriptors() const { return slotMethod == arrayDeviceDescriptors; }
    bool getUseDeviceElementDescriptors() const { return slotMethod == deviceDescriptors; }
    bool getUseDeviceElementSlotAddresses() const { return slotMethod == slotAddresses; }
    bool getKnowSlotIDMethod() const { return slotMethodKnown; }

private:
    const Buffer& page(int code) const; // empty when it has not arrived
    bool store(int code, const Buffer& page);
    std::uint32_t slotNumber(const SESElement& element, const SASSlotData& slot, std::uint32_t position) const;
    std::vector<SESElement*> elementsOfType(int type) const;
    SESElement* element(int type, std::uint32_t n) const;
    std::uint32_t statusCode(int type, std::uint32_t n) const;
    Ret sendControl(int type, std::uint32_t ordinal, const std::array<unsigned char, 4>& bytes);

    std::vector<SESElement*> sesElements, otherSESElements;
    std::vector<SESDevice*> sesDevices;
    std::vector<SESArrayDevice*> sesArrayDevices;
    std::vector<SESDeviceSAS*> sesDevicesSAS;
    std::vector<SESArrayDeviceSAS*> sesArrayDevicesSAS;
    std::vector<unsigned char> supportedPages;
    std::vector<SES_TYPE_DESCRIPTOR_HEADER> typeHeaders;
    Buffer imageBuffer;
    std::uint32_t nextItem = 0;
};
