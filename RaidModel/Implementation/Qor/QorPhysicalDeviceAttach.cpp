// Carries a device's SCSI commands and its identification to the controller.
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorEnclosure.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/SCSICommand.h"

namespace {

void dumpBytes(const char* label, const Buffer& data, std::uint32_t count) {
    std::string line = label;
    for (std::uint32_t i = 0; i < std::min(count, data.Size()); ++i) {
        char digits[4];
        std::snprintf(digits, sizeof digits, "%02x ", data.getByte(i));
        line += digits;
    }
    line.pop_back();
    QorExtraErrorPrintf("%s", line.c_str());
}

void dumpCommand(SCSICommand& command, const PhysicalDevice& device) {
    const Buffer &cdb = command.getScsiCmd(), &sense = command.getSenseData();
    QorExtraErrorPrintf("Scsi Status : %d, srb status : %d, senseKey : %d", int(command.getScsiStatus()), int(command.getSrbStatus()),
                        sense.getByte(2) & 0x0F);
    QorExtraErrorPrintf("Adapter: %d,  Bus: %d,  ID: %d", int(device.getAdapterID()), int(device.getChannelID()),
                        int(device.getDeviceID()));
    for (const std::uint32_t size : {16, 12, 10, 6})
        if (cdb.Size() >= size) {
            dumpBytes("CDB: ", cdb, size);
            break;
        }
    if (command.getReadData().Size() > 15) dumpBytes("Read Data: ", command.getReadData(), 16);
    if (command.getWriteData().Size() > 15) dumpBytes("Write Data: ", command.getWriteData(), 16);
    if (sense.Size() <= 17) return;
    QorExtraErrorPrintf("Sense Data Size = %02d", int(sense.Size()));
    dumpBytes("Sense Data: ", sense, 23);
    QorExtraErrorPrintf(
        "Request Sense: ErrorCode=0x%02x, SenseKey=0x%02x, ASC=0x%02x, ASCQ=0x%02x, fruCode=0x%02x, SenseKeySpecific=0x%06x",
        sense.getByte(0) & 0x7F, sense.getByte(2) & 0x0F, sense.getByte(12), sense.getByte(13), sense.getByte(14),
        sense.getByte(15) << 16 | be16(sense, 16));
}

} // namespace

QorPhysicalDeviceAttach& needAttachment(const RaidObject& device, const char* text, std::source_location where) {
    QorPhysicalDeviceAttach* attachment = attachmentOf(device);
    if (!attachment || attachment->isUnread()) badParam(text, 0, where);
    return *attachment;
}

QorPhysicalDeviceAttach::QorPhysicalDeviceAttach(Channel* ownChannel, PhysicalDevice* ownDevice, const RIR_STORAGE_DEVICE_INFO* info,
                                                 const RIR_SMART_DATA* smart)
    : channel(ownChannel), device(ownDevice) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorPhysicalDeviceAttach::QorPhysicalDeviceAttach(Channel *pChannelIN, ...)");
    if (!channel || !device) return;
    device->attach(this);
    try {
        if (device->isInstanceOf(HardDrive::kClass.name)) hardDrive = static_cast<HardDrive*>(device);
        Adapter* controller = channel->getAdapter();
        if (controller && controller->isInstanceOf(QorAdapter::kClass.name)) adapter = static_cast<QorAdapter*>(controller);
        setRirInfo(info, smart);
        if (device->isInstanceOf(QorSES2EnclosureDevice::kClass.name)) {
            rirEnclosureId = static_cast<QorSES2EnclosureDevice*>(device)->getRirEnclosureID();
        } else if (device->isInstanceOf(QorEnclosure::kClass.name)) {
            auto* enclosure = static_cast<QorEnclosure*>(device);
            rirEnclosureId = enclosure->getRirEnclosureID();
            enclosure->build();
        }
    } catch (...) { // the device owns this object by now
        QorTracePrintf("Problem in QorPhysicalDeviceAttach()");
    }
}

QorPhysicalDeviceAttach::~QorPhysicalDeviceAttach() {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorPhysicalDeviceAttach::~QorPhysicalDeviceAttach()");
}

bool QorPhysicalDeviceAttach::isUnread() const { return device && device->unread; }

void QorPhysicalDeviceAttach::doScsiPassThru(SCSICommand& command, Ret& result) {
    result = guarded("QorPhysicalDeviceAttach::doScsiPassThru()", [&] {
        if (!device) badParam("pDevice==NULL", 0);
        if (!channel) badParam("pChannel==NULL", 0);
        if (!adapter) badParam("pQorAdapter==NULL", 0);

        Buffer none;
        Buffer& data = command.IsRead() ? command.getReadData() : command.IsWrite() ? command.getWriteData() : none;
        const auto direction = command.IsRead() ? RIR_SCSI_DATA_IN : command.IsWrite() ? RIR_SCSI_DATA_OUT : RIR_SCSI_NO_DATA;
        Buffer& sense = command.getSenseData();
        sense.Clear();
        if (const std::uint32_t most = adapter->getMaxPassthroughBufferSize(); data.Size() > most) {
            Ret refusal = apiResult("dataLength is greater than getMaxPassthroughBufferSize()", RIR_STS_PASSTHROUGH_TOO_LARGE);
            QorErrorPrintf(__FILE__, __LINE__, "dataLength: %d\tgetMaxPassthroughBufferSize(): %d", int(data.Size()), int(most));
            refusal.setUnsignedReturn(most);
            return refusal;
        }

        std::uint32_t dataLength = data.Size(), senseLength = sense.Size(), scsiStatus = 0, srbStatus = 0;
        RIR_STATUS status;
        {
            const StorDebugTracer trace(storLibQor, 0x20, "QorPhysicalDeviceAttach::doScsiPassThru() calling RirSendScsiCommand()");
            status = RirSendScsiCommand(adapter->getAdapterHandle(), getStorageDevice(), command.getScsiCmdSize(),
                                        command.getScsiCmd().CPtr(), &dataLength, data.Ptr(), data.Size(), direction, sense.Size() != 0,
                                        &senseLength, sense.Ptr(), sense.Size(), &scsiStatus, &srbStatus);
        }
        command.setScsiStatus(scsiStatus);
        command.setSrbStatus(srbStatus);

        Ret outcome;
        if (status != RIR_STS_SUCCESS) {
            outcome = apiResult("RirSendScsiCommand()", status);
            outcome.setReturn(retPassThruFailed);
        } else {
            // Callers look into the sense data of a command that ended with a check condition.
            const bool done = srbStatus == RIR_SRB_DONE || srbStatus == RIR_SRB_OTHER_LENGTH || srbStatus == RIR_SRB_NO_SENSE;
            const bool isTold = scsiStatus == 0 || scsiStatus == FAOS_SCSI_COMMAND::checkCondition;
            if (done || (srbStatus != RIR_SRB_FAILED && isTold)) return outcome;
            QorErrorPrintf(__FILE__, __LINE__, "RirSendScsiCommand(),srbStatus = %x scsiStatus = %x", srbStatus, scsiStatus);
            outcome.setReturn(retMoreInfo);
        }
        dumpCommand(command, *device);
        return outcome;
    });
}

void QorPhysicalDeviceAttach::identifyDevice(bool on, Ret& result) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorPhysicalDeviceAttach::identifyDevice()");
    if (rirEnclosureId == kUnset)
        doBruteForceBlink(on, result);
    else if (sesElement)
        doSesBlink(on, result);
    else
        doSafteBlink(on, result);
}

void QorPhysicalDeviceAttach::doSesBlink(bool on, Ret& result) {
    result = guarded("QorPhysicalDeviceAttach::doSesBlink()",
                     [&] { return static_cast<SES2EnclosureDevice*>(sesElement->getParent())->blinkElement(on, *sesElement); });
}

void QorPhysicalDeviceAttach::doSafteBlink(bool on, Ret& result) {
    result = guarded("QorPhysicalDeviceAttach::doSafteBlink()", [&] {
        constexpr std::int32_t slotOperation = 3, start = 1026, stop = 1027;
        RIR_ENCLOSURE_MGT request{};
        request.command = slotOperation;
        request.subCommand = on ? start : stop;
        request.parameters[0] = rirEnclosureId;
        request.parameters[1] = rirSafteSlotNum;
        return writeCall(*device, "RirEnclosureMgt()", [&](void* handle) { return RirEnclosureMgt(handle, &request); });
    });
}

void QorPhysicalDeviceAttach::doBruteForceBlink(bool on, Ret& result) {
    result = guarded("QorPhysicalDeviceAttach::doBruteForceBlink()", [&] {
        constexpr std::uint32_t anHour = 3600;
        if (!adapter) badParam("pQorAdapter==NULL", 0);
        const RIR_STORAGE_DEVICE_PARAMS params{RIR_SDO_BLINK_DRIVE, on ? anHour : 0, 0, {}};
        return apiResult("RirStorageDevice2(x,x,RIR_SDO_BLINK_DRIVE,x,x)",
                         RirStorageDevice2(adapter->getAdapterHandle(), getStorageDevice(), RIR_SDO_BLINK_DRIVE, &params, 0));
    });
}
