// The three kinds of channels, and the identification of all drives of a channel.
#include "RaidModel/Implementation/Qor/QorChannel.h"

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/FilterCollection.h"

namespace {

// Gives the three kinds of channels their controller-specific part and makes the drives on a
// channel identify themselves. Each channel holds a QorChannelAttach with a copy of the
// controller's channel data, and an identify request passes from the channel through this
// attachment to each hard drive. A channel is built either from the controller's data or as a copy
// of another channel, in which case copyDevices() also rebuilds its enclosures and drives under
// the new adapter. The base part of the channel must exist before the attachment, which registers
// itself with it.
template <class Base>
constexpr const char* identifyScope = "";
template <>
constexpr const char* identifyScope<SASChannel> = "QorSASChannel::identifyDevice()";
template <>
constexpr const char* identifyScope<SATAChannel> = "QorSATAChannel::identifyDevice()";
template <>
constexpr const char* identifyScope<SCSIChannel> = "QorSCSIChannel::identifyDevice()";

// Gives the copy of a channel the enclosures and drives of the original; other devices stay behind.
QorChannelAttach* copyDevices(QorAdapter* adapter, Channel* copy, Channel* original) {
    // The original must already have an attachment, and it must be a QorChannelAttach, because the
    // cast does not test this.
    auto* attachment = new QorChannelAttach(copy, static_cast<const QorChannelAttach&>(*original->getAttachment()));
    // The devices are built anew with the new adapter and the copy as their parents, so the two
    // channels share none of them.
    for (const auto* enclosure : each<QorSES2EnclosureDevice>(original))
        copy->addChild(new QorSES2EnclosureDevice(adapter, copy, *enclosure));
    for (const auto* drive : each<QorHardDrive>(original)) copy->addChild(new QorHardDrive(adapter, copy, *drive));
    return attachment;
}

} // namespace

QorChannelAttach::QorChannelAttach(Channel* ownChannel, const _tagRIR_CHANNEL_ENUM_INFO* info) : channel(ownChannel) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorChannelAttach::QorChannelAttach(Channel * pChannelIN, ...)");
    // A null channel is accepted here; identifyDevice() then reports it as a bad parameter.
    if (channel) channel->attach(this);
    setRirInfo(info);
}

QorChannelAttach::QorChannelAttach(Channel* ownChannel, const QorChannelAttach& other) : QorChannelAttach(ownChannel, &other.rirInfo) {
    // The delegated constructor takes over the channel data and, through setRirInfo(),
    // isClustered. The pause flag is not part of that data and has to be copied by itself.
    isPaused = other.isPaused;
}

QorChannelAttach::~QorChannelAttach() { const StorDebugTracer trace(storLibQor, 0x8020, "QorChannelAttach::~QorChannelAttach()"); }

void QorChannelAttach::setRirInfo(const _tagRIR_CHANNEL_ENUM_INFO* info) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorChannelAttach::setRirInfo(const RIR_CHANNEL_ENUM_INFO *pChanInfoIN)");
    // Null keeps the values from before.
    if (!info) return;
    rirInfo = *info;
    // Repeats a field of the data just copied, so both must change together, here.
    isClustered = info->clustered;
}

Ret QorChannelAttach::identifyDevice(bool on) {
    return guarded("QorChannelAttach::identifyDevice()", [&] {
        if (!channel) badParam("pChannel==NULL", 0);
        Ret result;
        // A failure does not stop the loop, so the remaining drives are still asked. The last
        // failure wins: with answers of failure A, success and failure B, the result is B. A
        // channel without drives returns the initial result.
        for (auto* drive : each<QorHardDrive>(channel))
            if (const Ret answer = drive->identifyDevice(on); answer.getReturn() != retSuccess) result = answer;
        return result;
    });
}

void QorChannelAttach::describe(Attributes& visit) {
    visit("isPaused", isPaused, Full);
    visit("isClustered", isClustered, Full);
    visit("numPortsMapped", rirInfo.numPortsMapped, Full);
    visit("rirChannelNumber", rirInfo.rirChannelNumber, Full);
    visit("rirAdapterScsiID", rirInfo.rirAdapterScsiID, Full);
    visit("rirTargetsAvailable", rirInfo.rirTargetsAvailable, Full);
    visit("rirPhysicalType", int(rirInfo.rirPhysicalType), Full);
    visit("rirMaxUsageType", int(rirInfo.rirMaxUsageType), Full);
    visit("rirPartnerChanNum", rirInfo.rirPartnerChanNum, Full);
    visit("rirPartnerScsiID", rirInfo.rirPartnerScsiID, Full);
    visit("rirChannelStatus", int(rirInfo.rirChannelStatus), Full);
    visit("rirMaxSpeedInMbps", rirInfo.rirMaxSpeedInMbps, Full);
}

template <class Base>
Ret QorChannel<Base>::identifyDevice(bool on) {
    return guarded(identifyScope<Base>, [&] {
        // The base depends on the template parameter, so without `this->` the compiler would not
        // look for the name there.
        Serializable* attachment = this->getAttachment();
        if (!attachment) badParam("pAttach==NULL", 0);
        // The attachment is held as a general Serializable. This check by class name is what
        // permits the static_cast below, and it must follow the null check.
        if (!attachment->isInstanceOf(QorChannelAttach::kClass.name)) badParam("pAttach != QorChannelAttach", 0);
        return static_cast<QorChannelAttach*>(attachment)->identifyDevice(on);
    });
}

// The body of identifyDevice() stands in this source file, so other files can link only to the
// kinds instantiated here. A new kind of channel needs a line here and its own identifyScope.
template class QorChannel<SASChannel>;
template class QorChannel<SATAChannel>;
template class QorChannel<SCSIChannel>;

// The data must not be null: the initializer reads the channel number from it before setRirInfo()
// could check.
QorSASChannel::QorSASChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO* info, EnumSpeed speed)
    : QorChannel(adapter, info->rirChannelNumber, speed) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSASChannel::QorSASChannel(QorAdapter *, ...)");
    qorAdapter = adapter;
    channelAttachment = new QorChannelAttach(this, info);
}

// The base copies the original's properties, while the adapter and the attachment are set afresh,
// so that the copy does not point into the original's tree.
QorSASChannel::QorSASChannel(QorAdapter* adapter, QorSASChannel* other) : QorChannel(adapter, *other) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSASChannel::QorSASChannel(QorSASChannel *)");
    qorAdapter = adapter;
    channelAttachment = copyDevices(adapter, this, other);
}

QorSASChannel::~QorSASChannel() { const StorDebugTracer trace(storLibQor, 0x8020, "QorSASChannel::~QorSASChannel()"); }

// Unlike the other kinds, this one also hands the number of mapped ports to its base.
QorSATAChannel::QorSATAChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO* info, EnumSpeed speed)
    : QorChannel(adapter, info->rirChannelNumber, speed, info->numPortsMapped) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSATAChannel::QorSATAChannel(QorAdapter *, ...)");
    qorAdapter = adapter;
    // The attachment's constructor attaches itself to the channel; the pointer is stored here as
    // well.
    channelAttachment = new QorChannelAttach(this, info);
}

QorSATAChannel::QorSATAChannel(QorAdapter* adapter, QorSATAChannel* other) : QorChannel(adapter, *other) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSATAChannel::QorSATAChannel(QorSATAChannel *)");
    qorAdapter = adapter;
    // Runs in the body because copyDevices() adds children to this channel, whose base must be
    // complete by then.
    channelAttachment = copyDevices(adapter, this, other);
}

QorSATAChannel::~QorSATAChannel() { const StorDebugTracer trace(storLibQor, 0x8020, "QorSATAChannel::~QorSATAChannel()"); }

// A SCSI channel also needs the adapter's own SCSI ID, which goes before the speed.
QorSCSIChannel::QorSCSIChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO* info, EnumSpeed speed)
    : QorChannel(adapter, info->rirChannelNumber, info->rirAdapterScsiID, speed) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSCSIChannel::QorSCSIChannel(QorAdapter *, ...)");
    qorAdapter = adapter;
    channelAttachment = new QorChannelAttach(this, info);
}

QorSCSIChannel::QorSCSIChannel(QorAdapter* adapter, QorSCSIChannel* other) : QorChannel(adapter, *other) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSCSIChannel::QorSCSIChannel(QorSCSIChannel *)");
    qorAdapter = adapter;
    // The new attachment keeps the pause flag and channel data of the original's.
    channelAttachment = copyDevices(adapter, this, other);
}

QorSCSIChannel::~QorSCSIChannel() { const StorDebugTracer trace(storLibQor, 0x8020, "QorSCSIChannel::~QorSCSIChannel()"); }
