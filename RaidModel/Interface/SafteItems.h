// The parts of a SAF-TE enclosure, one object each: fans, power supplies, drive slots and temperature sensors.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "RaidModel/Interface/RaidObject.h"

// Models the parts of an enclosure as tree objects that share a type, a number, a link back to the
// enclosure and optional FRU data. Every concrete part can be made in two ways, from values
// already at hand or from a parser, and both end with the part hanging in the enclosure's subtree.
// The status fields start at values that claim nothing about the hardware or at zero, and
// describe() is the one place where a class lists the fields it exchanges with visitors.
class Enclosure;
class SimpleXmlParser;

// What is printed on a field-replaceable unit.
class ZamFruInfo {
public:
    // The setters copy the text into a std::string, so the caller keeps its buffer; a null pointer
    // is not allowed.
    void setPartNum(const char* text) { partNum = text; }
    void setSerialNum(const char* text) { serialNum = text; }
    void setVendor(const char* text) { vendor = text; }
    void setDateOfManufacture(const char* text) { dateOfManufacture = text; }
    void setType(const char* text) { type = text; }
    // The pointer belongs to the string inside and holds only until that string is set again or
    // the object goes away.
    const char* getSerialNum() const { return serialNum.c_str(); }
    const char* getVendor() const { return vendor.c_str(); }
    const char* getType() const { return type.c_str(); }

    void describe(Attributes& visit);

    // ---- Nothing in the system calls these ----

    const char* getPartNum() const { return partNum.c_str(); }
    const char* getDateOfManufacture() const { return dateOfManufacture.c_str(); }

private:
    std::string partNum, serialNum, vendor, dateOfManufacture, type;
};

// Constructing an item puts it into its enclosure's subtree. Each class does so in the last step of its own constructor, so that the
// enclosure sees the finished item.
class EnclosureItem : public RaidObject {
public:
    static constexpr ClassInfo kClass{"EnclosureItem", "EnclosureItem", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    // Numbering starts at 1, so zero is not an item type.
    enum ITEM_TYPE : std::int32_t { slot = 1, powerSupply = 2, fan = 3, tempSensor = 4 };

    // Attaches at once, before a derived constructor's body could run; derived classes therefore
    // use the protected constructor with the tag.
    EnclosureItem(Enclosure* enclosure, ITEM_TYPE type, std::uint32_t itemNum);
    ~EnclosureItem() override;

    void describe(Attributes& visit) override;
    // In a user configuration the item still gets its element from
    // XMLWriter::writeUserConfigTree(), but no attributes. writeTree() goes through writeTo() and
    // is not affected.
    void writeToXML(Writer*) const override {}
    using RaidObject::build;
    // Declaring this overload would hide the base's build(), which the implementation calls; the
    // using-declaration keeps it visible.
    virtual void build(SimpleXmlParser& parser);

    Enclosure* getEnclosure() const { return enclosure; }
    ITEM_TYPE getItemType() const { return itemType; }
    std::uint32_t getItemNum() const { return itemNum; }          // among the items of its type
    // The object must come from plain new, since the unique_ptr deletes it. A previous one is
    // deleted on the spot, which ends the life of pointers handed out by getZamFruInfo(). Null
    // removes the FRU data.
    void setZamFruInfo(ZamFruInfo* info) { fruInfo.reset(info); } // the item owns it

    // ---- Nothing in the system calls this ----

    ZamFruInfo* getZamFruInfo() const { return fruInfo.get(); }

protected:
    // A tag that only selects the constructor which leaves attaching to the derived class. Whoever
    // uses it must call attachToEnclosure() once, as the last step.
    enum Unattached { unattached };
    EnclosureItem(Unattached, Enclosure* enclosure, ITEM_TYPE type, std::uint32_t itemNum);
    void attachToEnclosure();

private:
    // Not owned: the item never deletes it, and the pointer is not changed after construction.
    Enclosure* enclosure;
    ITEM_TYPE itemType;
    std::uint32_t itemNum;
    std::unique_ptr<ZamFruInfo> fruInfo;
};

class SafteFan : public EnclosureItem {
public:
    static constexpr ClassInfo kClass{"SafteFan", "Fan", &EnclosureItem::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    // The code 128 for notReportable is shared with SaftePowerSupply, and
    // SafteStatus::clearFields() uses it for the door lock as well.
    enum STATUS : std::int32_t { operational = 0, malfunctioning = 1, notInstalled = 2, notReportable = 128 };

    SafteFan(Enclosure* enclosure, STATUS status, std::uint32_t itemNum);
    SafteFan(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser);
    void describe(Attributes& visit) override;
    STATUS getFanStatus() const { return status; }

private:
    STATUS status = notReportable;
};

class SaftePowerSupply : public EnclosureItem {
public:
    static constexpr ClassInfo kClass{"SaftePowerSupply", "PowerSupply", &EnclosureItem::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    // Adding 16 to an operational code gives the malfunctioning one with the same on or off state:
    // operationalOff is 1, malfunctioningOff is 17.
    enum STATUS : std::int32_t {
        operationalOn = 0,
        operationalOff = 1,
        malfunctioningOn = 16,
        malfunctioningOff = 17,
        notPresent = 32,
        present = 33,
        notReportable = 128
    };

    SaftePowerSupply(Enclosure* enclosure, STATUS status, std::uint32_t itemNum);
    SaftePowerSupply(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser);
    void describe(Attributes& visit) override;
    STATUS getPowerSupplyStatus() const { return status; }

private:
    STATUS status = notReportable;
};

class SafteSlot : public EnclosureItem {
public:
    static constexpr ClassInfo kClass{"SafteSlot", "Slot", &EnclosureItem::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SafteSlot(Enclosure* enclosure, std::uint32_t scsiID, unsigned char slotStatus, std::uint32_t itemNum);
    SafteSlot(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser);
    void describe(Attributes& visit) override;
    void setSlotStatus(unsigned char status);
    std::uint32_t getScsiID() const { return scsiID; }

    // ---- Nothing in the system calls these ----

    bool getDeviceInserted() const { return deviceInserted; }
    bool getReadyForInsertionRemoval() const { return readyForInsertionRemoval; }
    bool getPreparedForOperation() const { return preparedForOperation; }

private:
    std::uint32_t scsiID = 0;
    // Decoded from the status byte, which itself is not kept.
    bool deviceInserted = false, readyForInsertionRemoval = false, preparedForOperation = false;
};

class SafteTempSensor : public EnclosureItem {
public:
    static constexpr ClassInfo kClass{"SafteTempSensor", "TempSensor", &EnclosureItem::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    // Stores the temperature as given. The offset that setTemperature() takes off a raw byte,
    // where 35 becomes 25, is not applied here.
    SafteTempSensor(Enclosure* enclosure, int temperature, bool outOfRange, std::uint32_t itemNum);
    SafteTempSensor(Enclosure* enclosure, std::uint32_t itemNum, SimpleXmlParser& parser);
    void describe(Attributes& visit) override;

    // ---- Nothing in the system calls these ----

    void setTemperature(unsigned char raw) { temperature = raw - 10; }
    std::int32_t getTemperature() const { return temperature; }
    bool getOutOfRange() const { return outOfRange; }

private:
    // Signed, because a raw byte below 10 gives a negative value: 0 becomes -10.
    std::int32_t temperature = 0;
    bool outOfRange = false;
};
