// A SAF-TE enclosure that the controller manages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "RaidModel/Interface/Enclosure.h"

class QorAdapter;

// What the controller says of an enclosure: its configuration record, then its status record.
struct RirEnclosureInfo {
    std::uint8_t valid, reserved1[3];
    std::uint32_t enclosureID, reserved8;
    std::uint32_t fans, powerSupplies, slots, doorLockInstalled, tempSensors, alarmInstalled;
    std::uint8_t reserved36[140];

    std::uint8_t reserved176[8];
    std::uint32_t speakerOn, temperatureAlert, reserved192[2];
    std::uint32_t temperatureFlags; // one bit for each sensor
    std::uint8_t fanStatus[16], powerSupplyStatus[16];
    std::uint8_t doorLockStatus, reserved237[15];
    std::int16_t temperature[16];
    std::uint32_t reserved284;
    struct {
        std::uint32_t scsiID;
        std::uint8_t reserved[40];
    } slot[16];
    std::uint8_t reserved992[28];
    std::uint32_t slotStatus[16]; // in bits 24 to 31
};
// The controller fills two parts of it. A word of our own stands before each.
inline constexpr std::size_t enclosureConfigurationSize = 168, enclosureStatusSize = 908, enclosureStatusAt = 176;
static_assert(sizeof(RirEnclosureInfo) == enclosureStatusAt + enclosureStatusSize && offsetof(RirEnclosureInfo, speakerOn) == 184);
static_assert(offsetof(RirEnclosureInfo, fanStatus) == 204 && offsetof(RirEnclosureInfo, temperature) == 252);
static_assert(offsetof(RirEnclosureInfo, slot) == 288 && offsetof(RirEnclosureInfo, slotStatus) == 1020);

class QorEnclosure : public Enclosure {
public:
    static constexpr ClassInfo kClass{"QorEnclosure", "Enclosure", &Enclosure::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorEnclosure(RirEnclosureInfo* info, QorAdapter* adapter, Channel* channel, std::uint32_t deviceID); // takes the record over
    ~QorEnclosure() override;

    bool isLive() const override { return true; }
    void describe(Attributes& visit) override;
    Ret scsiPassThruCommand(SCSICommand& command) override;
    Ret identifyDevice(bool on) override;
    Ret setAlarmState(EnumAlarmState state) override;

    using Enclosure::build;
    void build() override; // makes the items; the attachment runs it
    EnclosureItem* getItem(EnclosureItem::ITEM_TYPE type, std::uint32_t number) const;
    std::uint32_t getRirEnclosureID() const { return enclosureInfo ? enclosureInfo->enclosureID : kUnset; }

private:
    void buildEnclosureBase();
    void buildEnclosureItems();
    void buildZamDRK710();

    bool tempOutOfRange = false, doorLockPresent = false, speakerPresent = false;
    std::uint32_t doorLockStatus = 128, speakerStatus = 0;
    std::unique_ptr<RirEnclosureInfo> enclosureInfo;
};
