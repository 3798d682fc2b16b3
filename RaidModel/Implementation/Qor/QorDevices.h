// The devices of a controller that are neither hard drive nor enclosure: tape drives, optical drives and all others.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/OtherDevices.h"

// Gives the interface's tape, optical and other devices a common way to reach the controller.
// QorDevice<Base> overrides the virtual methods once for all three bases, and each concrete class
// adds its class information and a constructor. Code that holds a device by its interface type
// gets these overrides through the virtual call.
class QorAdapter;

template <class Base>
class QorDevice : public Base {
public:
    // Answers without asking the controller, so it says nothing about whether the device responds.
    bool isLive() const override { return true; }
    void describe(Attributes& visit) override;
    Ret scsiPassThruCommand(SCSICommand& command) override;
    Ret identifyDevice(bool on) override;

protected:
    using Base::Base;
};

class QorTapeDrive : public QorDevice<TapeDrive> {
public:
    static constexpr ClassInfo kClass{"QorTapeDrive", "TapeDrive", &TapeDrive::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorTapeDrive(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID);
    ~QorTapeDrive() override;
};

class QorCDROMDrive : public QorDevice<CDROMDrive> {
public:
    static constexpr ClassInfo kClass{"QorCDROMDrive", "CDROMDrive", &CDROMDrive::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorCDROMDrive(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID);
    ~QorCDROMDrive() override;
};

class QorOtherDevice : public QorDevice<OtherDevice> {
public:
    static constexpr ClassInfo kClass{"QorOtherDevice", "UnknownDevice", &OtherDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorOtherDevice(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type);
    ~QorOtherDevice() override;
};

// The bodies of the template's members are in one source file, so including files must not
// instantiate them.
extern template class QorDevice<TapeDrive>;
extern template class QorDevice<CDROMDrive>;
extern template class QorDevice<OtherDevice>;
