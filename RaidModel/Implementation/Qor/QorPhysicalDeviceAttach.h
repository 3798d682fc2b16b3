// The controller's view of a physical device, attached to the device object. Every SCSI command to a device goes through here, and
// every blinking but that of enclosures.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <source_location>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

class Channel;
class HardDrive;
class PhysicalDevice;
class QorAdapter;
class SCSICommand;
class SESElement;

class QorPhysicalDeviceAttach : public Serializable {
public:
    static constexpr ClassInfo kClass{"QorPhysicalDeviceAttach", "QorPhysicalDeviceAttach", &Serializable::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    // Attaches itself to the device, which owns it from then on, and fills the device from the records. The device already stands in
    // its channel. With a null channel or device the object stays empty and is the caller's.
    QorPhysicalDeviceAttach(Channel* channel, PhysicalDevice* device, const RIR_STORAGE_DEVICE_INFO* info, const RIR_SMART_DATA* smart);
    ~QorPhysicalDeviceAttach() override;

    void describe(Attributes& visit) override;

    void setRirInfo(const RIR_STORAGE_DEVICE_INFO* info, const RIR_SMART_DATA* smart);
    void setSmartInfo(const RIR_SMART_DATA* smart);
    EnumSpeed GetEnumSpeedFromRirSpeed(std::uint32_t speedMbps); // sets the device's interface type too
    void doScsiPassThru(SCSICommand& command, Ret& result);
    void identifyDevice(bool on, Ret& result);

    bool isUnread() const; // the device shows what was known of it: another may stand in its place, so no operation goes there
    RIR_STORAGE_DEVICE_INFO* getRirInfo() { return &rirInfo; }
    RIR_STORAGE_DEVICE* getStorageDevice() { return &rirInfo.device; }
    RIR_SMART_DATA* getSmartInfo() const { return smartInfo.get(); } // null until there is one
    std::uint32_t getRirEnclosureId() const { return rirEnclosureId; }
    void setRirEnclosureId(std::uint32_t id) { rirEnclosureId = id; }
    void setRirSafteSlotNum(std::uint32_t slot) { rirSafteSlotNum = slot; }
    void setRirSlotNum(std::uint32_t slot) { rirSlotNum = slot; }
    SESElement* getSesElement() const { return sesElement; }
    void setSesElement(SESElement* element) { sesElement = element; }

private:
    void doSesBlink(bool on, Ret& result);
    void doSafteBlink(bool on, Ret& result);
    void doBruteForceBlink(bool on, Ret& result);

    QorAdapter* adapter = nullptr;
    Channel* channel;
    PhysicalDevice* device;
    HardDrive* hardDrive = nullptr; // the device, when it is one
    RIR_STORAGE_DEVICE_INFO rirInfo{};
    std::unique_ptr<RIR_SMART_DATA> smartInfo;
    std::uint32_t rirEnclosureId = kUnset, rirSafteSlotNum = kUnset, rirSlotNum = kUnset;
    SESElement* sesElement = nullptr;
    std::array<std::uint8_t, 8> phy1SasAddress{}, phy2SasAddress{};
};

// The attachment of a device, or null.
inline QorPhysicalDeviceAttach* attachmentOf(const RaidObject& device) {
    Serializable* attachment = device.getAttachment();
    const bool ours = attachment && attachment->isInstanceOf(QorPhysicalDeviceAttach::kClass.name);
    return ours ? static_cast<QorPhysicalDeviceAttach*>(attachment) : nullptr;
}
// The same for operations, which cannot do without: throws a bad parameter with this text.
QorPhysicalDeviceAttach& needAttachment(const RaidObject& device, const char* text,
                                        std::source_location where = std::source_location::current());
