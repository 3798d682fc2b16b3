// The channels of a controller, each with the controller's enumeration record attached.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Channel.h"

// Puts one shared layer between the interface's SAS, SATA and SCSI channel classes and the
// controller's own versions of them. QorChannel<Base> holds the adapter and an attachment, and the
// attachment holds the controller's enumeration record by value. The status queries go from the
// channel through the attachment to that record, and answer false or 0 while there is no
// attachment. The concrete classes add class information and two ways to be built: from a record,
// or from another channel of the same class.
class QorAdapter;

class QorChannelAttach : public Serializable {
public:
    static constexpr ClassInfo kClass{"QorChannelAttach", "QorChannelAttach", &Serializable::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorChannelAttach(Channel* channel, const _tagRIR_CHANNEL_ENUM_INFO* info);
    // A plain copy would also take over the other attachment's channel pointer, so the channel
    // comes as an argument of its own.
    QorChannelAttach(Channel* channel, const QorChannelAttach& other);
    ~QorChannelAttach() override;

    void describe(Attributes& visit) override;
    void setRirInfo(const _tagRIR_CHANNEL_ENUM_INFO* info);
    Ret identifyDevice(bool on);

    // Points into this object: it is never null, but holds only as long as the attachment lives.
    const _tagRIR_CHANNEL_ENUM_INFO* getRirInfo() const { return &rirInfo; }
    bool IsClustered() const { return isClustered; }
    bool IsPaused() const { return isPaused; }

private:
    Channel* channel;
    _tagRIR_CHANNEL_ENUM_INFO rirInfo{};
    bool isPaused = false, isClustered = false;
};

// The body of identifyDevice is not in this header, so a further base needs an explicit
// instantiation where that body is defined.
template <class Base>
class QorChannel : public Base {
public:
    Ret identifyDevice(bool on) override;

    // ---- Nothing in the system calls these ----

    bool getIsClustered() const { return channelAttachment && channelAttachment->IsClustered(); }
    bool getIsPaused() const { return channelAttachment && channelAttachment->IsPaused(); }
    // A result of 0 may mean a missing attachment as well as a status of 0.
    std::uint32_t getRirChanStatus() const { return channelAttachment ? channelAttachment->getRirInfo()->rirChannelStatus : 0; }
    std::uint32_t getClusterPartnerID() const { return channelAttachment ? channelAttachment->getRirInfo()->rirPartnerScsiID : 0; }
    QorChannelAttach* getChannelAttachment() const { return channelAttachment; }

protected:
    using Base::Base;

    // The inherited constructors leave both pointers null, so a concrete constructor has to set
    // them itself.
    QorAdapter* qorAdapter = nullptr;
    QorChannelAttach* channelAttachment = nullptr; // the channel's attachment, which it owns
};

class QorSASChannel : public QorChannel<SASChannel> {
public:
    // The second name is "Channel" in all three concrete classes; only the first tells them apart.
    static constexpr ClassInfo kClass{"QorSASChannel", "Channel", &SASChannel::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorSASChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO* info, EnumSpeed speed);
    QorSASChannel(QorAdapter* adapter, QorSASChannel* other);
    ~QorSASChannel() override;
};

class QorSATAChannel : public QorChannel<SATAChannel> {
public:
    static constexpr ClassInfo kClass{"QorSATAChannel", "Channel", &SATAChannel::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorSATAChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO* info, EnumSpeed speed);
    QorSATAChannel(QorAdapter* adapter, QorSATAChannel* other);
    ~QorSATAChannel() override;
};

class QorSCSIChannel : public QorChannel<SCSIChannel> {
public:
    static constexpr ClassInfo kClass{"QorSCSIChannel", "Channel", &SCSIChannel::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorSCSIChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO* info, EnumSpeed speed);
    QorSCSIChannel(QorAdapter* adapter, QorSCSIChannel* other);
    ~QorSCSIChannel() override;
};

// Files that include this header rely on one shared instantiation of each of these and do not make
// their own.
extern template class QorChannel<SASChannel>;
extern template class QorChannel<SATAChannel>;
extern template class QorChannel<SCSIChannel>;
