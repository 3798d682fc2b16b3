// What a SAF-TE enclosure says of itself: its configuration page and its status page.
#pragma once

#include <array>
#include <cstdint>

#include "RaidModel/Interface/RaidObject.h"

class Enclosure;
class SimpleXmlParser;

// The enclosure configuration page as the enclosure sends it.
struct SAFTE_CONFIG {
    unsigned char fanCount, powerSupplyCount, slotCount, doorLockPresent, tempSensorCount, speakerPresent;
    unsigned char reserved[57]; // bit 7 of the first: temperatures are in Celsius
    unsigned char vendorUniqueBytes;
};
static_assert(sizeof(SAFTE_CONFIG) == 64);

struct SafteConfigData {
    std::uint16_t fanCount = 0, powerSupplyCount = 0, slotCount = 0, doorLockPresent = 0, tempSensorCount = 0, speakerPresent = 0,
                  vendorUniqueBytes = 0;
    std::array<unsigned char, 57> reserved{}; // bytes 6 to 62 of the configuration page
    bool celsius = false;
};

class SafteConfig : public RaidObject, public SafteConfigData {
public:
    static constexpr ClassInfo kClass{"SafteConfig", "SafteConfig", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SafteConfig();
    SafteConfig(const SafteConfig& other);
    SafteConfig(Enclosure* enclosure, SimpleXmlParser& parser);
    ~SafteConfig() override;

    void describe(Attributes& visit) override;
    using RaidObject::build;
    virtual void build(SimpleXmlParser& parser);
    void initFieldsFromData(const SAFTE_CONFIG* page);

    std::uint16_t getFanCount() const { return fanCount; }
    std::uint16_t getPowerSupplyCount() const { return powerSupplyCount; }
    std::uint16_t getTempSensorCount() const { return tempSensorCount; }
    const unsigned char* getReserved() const { return reserved.data(); }

    // ---- Nothing in the system calls these ----

    std::uint16_t getDeviceSlotCount() const { return slotCount; }
    std::uint16_t getDoorLockPresent() const { return doorLockPresent; }
    std::uint16_t getAudibleAlarmPresent() const { return speakerPresent; }
    std::uint16_t getVendorUniqueBytes() const { return vendorUniqueBytes; }
    bool isCelsius() const { return celsius; }
    std::uint32_t getStatusLength() const; // of the status page that goes with this configuration
    void setFanCount(std::uint16_t n) { fanCount = n; }
    void setPowerSupplyCount(std::uint16_t n) { powerSupplyCount = n; }
    void setDeviceSlotCount(std::uint16_t n) { slotCount = n; }
    void setDoorLockPresent(std::uint16_t n) { doorLockPresent = n; }
    void setTempSensorCount(std::uint16_t n) { tempSensorCount = n; }
    void setAudibleAlarmPresent(std::uint16_t n) { speakerPresent = n; }
    void setVendorUniqueBytes(std::uint16_t n) { vendorUniqueBytes = n; }
    void setCelsius(bool on) { celsius = on; }
    void setReserved(const unsigned char* bytes); // up to the first zero byte
};

struct SafteStatusData {
    std::array<unsigned char, 32> fanStatus{}, powerSupplyStatus{}, temperature{};
    std::array<unsigned char, 64> slotDeviceID{}; // the device ID of the drive in each slot
    unsigned char doorLock = 0, speaker = 0, tempFlags1 = 0, tempFlags2 = 0, trailing = 0;
    std::int32_t fans = -1, powerSupplies = -1, slots = -1, tempSensors = -1; // -1: not known
};

class SafteStatus : public RaidObject, public SafteStatusData {
public:
    static constexpr ClassInfo kClass{"SafteStatus", "SafteStatus", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SafteStatus();
    SafteStatus(const SafteStatus& other);
    ~SafteStatus() override;

    void describe(Attributes& visit) override;
    void clearFields();
    // The page holds at least getStatusLength() bytes of that configuration.
    void initFieldsFromData(const SafteConfig* config, const char* page);
    std::uint32_t getSlotNumberFromDeviceID(int id) const; // kUnset when no slot has the device

    // ---- Nothing in the system calls this ----

    std::uint32_t getDeviceIDFromSlotNumber(int slot) const; // kUnset when there is no such slot
};
