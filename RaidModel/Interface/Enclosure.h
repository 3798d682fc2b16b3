// An enclosure that speaks SAF-TE, with typed lists of its items.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "RaidModel/Interface/PhysicalDevice.h"
#include "RaidModel/Interface/SafteItems.h"
#include "RaidModel/Interface/SafteRecords.h"

struct EnclosureData {
    std::vector<EnclosureItem*> items, otherItems; // all items; those of none of the four kinds
    std::vector<SafteFan*> fans;
    std::vector<SaftePowerSupply*> powerSupplies;
    std::vector<SafteSlot*> slots;
    std::vector<SafteTempSensor*> tempSensors;
    bool safteDataValid = false;
    std::unique_ptr<SafteConfig> safteConfig; // apart from the records among the children
    std::unique_ptr<SafteStatus> safteStatus;
};

class Enclosure : public PhysicalDevice, public EnclosureData {
public:
    static constexpr ClassInfo kClass{"Enclosure", "Enclosure", &PhysicalDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    Enclosure();
    Enclosure(Adapter* adapter, Channel* channel, std::uint32_t deviceID, const char* vendor, const char* model, const char* firmwareLevel,
              const char* fruNumber, EnumPhysicalDeviceState state, const char* serialNumber);
    Enclosure(Adapter* adapter, Channel* channel, SimpleXmlParser& parser);
    Enclosure(const Enclosure& other); // without items and SAF-TE data
    ~Enclosure() override;

    void describe(Attributes& visit) override;
    using PhysicalDevice::addChild;
    void addChild(RaidObject* child, std::uint32_t index) override; // numbers the children in the order in which they come
    void descendantAdded(RaidObject* object) override;
    virtual Ret setAlarmState(EnumAlarmState) { return Ret(-1); }
    using PhysicalDevice::build;
    virtual void build(SimpleXmlParser& parser);

    bool isSafteDataValid() const { return safteDataValid; }
    SafteConfig* getSafteConfig() const { return safteConfig.get(); }
    SafteStatus* getSafteStatus() const { return safteStatus.get(); }
    // Without valid SAF-TE data: no fans and supplies, status `notReportable`, no alarm, kUnset.
    std::uint16_t getFanCount() const;
    std::uint16_t getPowerSupplyCount() const;
    std::uint32_t getFanStatus(std::uint16_t i) const;
    std::uint32_t getPowerSupplyStatus(std::uint16_t i) const;
    bool isTempOutOfRange() const;
    std::uint32_t getSlotNumberFromDeviceID(int id) const;

    // ---- Nothing in the system calls these ----

    EnclosureItem* getEnclosureItem(std::uint32_t i) const { return nth(items, i); }
    EnclosureItem* getOtherEnclosureItem(std::uint32_t i) const { return nth(otherItems, i); }
    SafteFan* getSafteFan(std::uint32_t i) const { return nth(fans, i); }
    SaftePowerSupply* getSaftePowerSupply(std::uint32_t i) const { return nth(powerSupplies, i); }
    SafteSlot* getSafteSlot(std::uint32_t i) const { return nth(slots, i); }
    SafteTempSensor* getSafteTempSensor(std::uint32_t i) const { return nth(tempSensors, i); }

private:
    std::uint32_t nextItem = 0;
};
