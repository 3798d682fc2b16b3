// Tape drives, optical drives and other devices: commands and identification go through the attachment.
#include "RaidModel/Implementation/Qor/QorDevices.h"

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"

namespace {

// What the logs say for each class.
struct Names {
    // The first two name the running call for guarded; the third is the text that needAttachment
    // gets.
    const char *passThru, *identify, *noAttachment;
};
// For any other base all three texts are null pointers, so a new base needs its own specialisation
// before its first use.
template <class Base>
constexpr Names names{};
template <>
constexpr Names names<TapeDrive>{"QorTapeDrive::scsiPassThruCommand()", "QorTapeDrive::identifyDevice(bool)",
                                 "TapeDrive object had no attachment"};
template <>
constexpr Names names<CDROMDrive>{"QorCDROMDrive::scsiPassThruCommand()", "QorCDROMDrive::identifyDevice(bool)", "pAttach==NULL"};
template <>
constexpr Names names<OtherDevice>{"QorOtherDevice::scsiPassThruCommand()", "QorOtherDevice::identifyDevice(bool)",
                                   "OtherDevice object had no attachment"};

} // namespace

template <class Base>
void QorDevice<Base>::describe(Attributes& visit) {
    Base::describe(visit);
    // The method belongs to a base that depends on the template argument, so the compiler finds it
    // only through this.
    this->describeScsiAddress(visit);
}

template <class Base>
Ret QorDevice<Base>::scsiPassThruCommand(SCSICommand& command) {
    return guarded(names<Base>.passThru, [&] {
        Ret result;
        // The attachment is looked up inside the lambda, so whatever needAttachment does about a
        // missing one happens under guarded. The outcome comes back through result, which is
        // passed by reference.
        needAttachment(*this, names<Base>.noAttachment).doScsiPassThru(command, result);
        return result;
    });
}

template <class Base>
Ret QorDevice<Base>::identifyDevice(bool on) {
    return guarded(names<Base>.identify, [&] {
        Ret result;
        // Takes the same path as a pass-through command, with the wanted state handed on to the
        // attachment.
        needAttachment(*this, names<Base>.noAttachment).identifyDevice(on, result);
        return result;
    });
}

// The code of the template's members is made here, after their definitions and the texts; the
// extern declarations in the header depend on these three lines.
template class QorDevice<TapeDrive>;
template class QorDevice<CDROMDrive>;
template class QorDevice<OtherDevice>;

QorTapeDrive::QorTapeDrive(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID)
    : QorDevice(adapter, channel, deviceID, "", "", "", "", "") {
    // A named local, so it lasts to the end of the body. The base part has already been built when
    // it starts.
    const StorDebugTracer trace(storLibQor, 0x8020, "QorTapeDrive::QorTapeDrive(QorAdapter *, ...)");
}

QorTapeDrive::~QorTapeDrive() { const StorDebugTracer trace(storLibQor, 0x8020, "QorTapeDrive::~QorTapeDrive"); }

QorCDROMDrive::QorCDROMDrive(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID)
    : QorDevice(adapter, channel, deviceID, "", "", "", "", "") {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorCDROMDrive::QorCDROMDrive(QorAdapter *, ...)");
}

QorCDROMDrive::~QorCDROMDrive() { const StorDebugTracer trace(storLibQor, 0x8020, "QorCDROMDrive::~QorCDROMDrive()"); }

// The type is passed on because this class, unlike the other two, does not settle it by itself.
QorOtherDevice::QorOtherDevice(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID, EnumPhysicalDeviceType type)
    : QorDevice(adapter, channel, deviceID, type, "", "", "", "", "") {}

QorOtherDevice::~QorOtherDevice() { const StorDebugTracer trace(storLibQor, 0x8020, "QorOtherDevice::~QorOtherDevice()"); }
