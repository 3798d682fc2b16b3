// Fills a device from the controller's record of it, and carries its SCSI commands and its identification to the controller.
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorEnclosure.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorSASPhy.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "storlib/util/SCSICommand.h"
#include "storlib/util/Writer.h"

namespace {

enum Usage : std::uint32_t { unused = 0, partitioned = 2, failed = 3 };

// Text of an answer, without trailing blanks.
std::string textAt(const Buffer& data, std::uint32_t at, std::uint32_t count) {
    std::string text;
    for (std::uint32_t i = 0; i < count; ++i) text += static_cast<char>(data.getByte(at + i));
    return deviceText(text.data(), text.size());
}

void addReservedArea(HardDrive& drive, std::uint64_t start, std::uint64_t blocks) {
    drive.addChild(new Chunk(&drive, nullptr, start, blocks, chunkMetadata, 0, chunkPresent, kUnset, kUnset));
}

void addReservedAreas(HardDrive& drive, const RIR_STORAGE_DEVICE_INFO& info) {
    constexpr std::uint64_t label = 128; // blocks behind the usable ones that belong to no area
    if (info.reservedAtBeginning) addReservedArea(drive, 0, info.reservedAtBeginning);
    const bool raw = (info.deviceFlags & 1) && info.rirStorageDeviceUsage == unused;
    const std::uint64_t end = info.rirNumUsableBlocks + label;
    if (!raw && info.rirNumBlocks > end) addReservedArea(drive, end, info.rirNumBlocks - end);
}

void setDriveState(HardDrive& drive, const RIR_STORAGE_DEVICE_INFO& info, const QorAdapter* adapter) {
    const std::uint32_t usage = info.rirStorageDeviceUsage;
    if (info.deviceFlags & 1) {
        if (usage == unused) {
            drive.rawDevice = true;
            drive.state = driveRaw;
        } else if (usage != failed) {
            drive.jbod = true;
            drive.state = driveOnline;
        }
    }
    // The option's bit has a second meaning on controllers in other modes.
    constexpr std::uint32_t exposesDrives = 1U << 25;
    const bool exposes =
        adapter && adapter->getFunctionalMode() == modeVantix && (adapter->getRirInfo()->rirSupportedOptions & exposesDrives);
    if (exposes && usage != failed && !info.directExposure)
        drive.state = info.vantixMode[0] & info.vantixMode[1] ? driveRawVantix : driveRaw;
    if (usage != failed && info.copyBackInProgress) drive.state = driveCopyingBack;
}

void setDriveProperties(HardDrive& drive, const RIR_STORAGE_DEVICE_INFO& info, const QorAdapter* adapter) {
    addReservedAreas(drive, info);
    drive.size = info.rirNumBlocks;
    drive.taskInProgress = info.rirTaskInProgress;
    drive.OSPartition = drive.selfTestSupported = false;
    setDriveState(drive, info, adapter);
    for (int i = 0; i < 8; ++i)
        if (info.connector[i]) drive.setConnectorIDVec(i);

    // By the controller's setting; all but the last two are fixed.
    static constexpr EnumHardDriveCacheMode cacheModes[] = {driveCacheUnknown, EnumHardDriveCacheMode{2}, driveCacheNotSupported,
                                                            driveWriteBack, driveWriteThrough};
    const std::uint32_t cache = info.rirDiskCacheSetting;
    drive.writeCacheEnable = cache < std::size(cacheModes) ? cacheModes[cache] : driveCacheUnknown;
    drive.writeCacheEnableSupported = cache == 3 || cache == 4;

    drive.maxUsableBlocks = info.rirMaxUsableBlocks;
    drive.isCandidateSpare = info.rirIsCandidateSpare;
    drive.pmState = info.pmState;
    drive.pmSupportedStates = info.pmSupportedStates;
    drive.nonSpinning = info.nonSpinning;
    constexpr std::uint32_t ssdCaching = 1U << 6 | 1U << 17;
    if (adapter && (adapter->getRirInfo()->rirSupportedOptions2 & ssdCaching)) {
        drive.TesselAssigned = info.tesselAssigned;
        drive.TesselCapable = info.tesselCapable;
    }
    drive.ataSecuritySupport = info.ataSecuritySupported;
    drive.sataNCQEnabled = info.sataNCQEnabled;
    drive.osPartitionPresent = info.osPartitionPresent;
    drive.blockSize = info.blockSize;
    drive.temperatureIsSupported = info.temperatureSupported;
    drive.recentTemperature = static_cast<std::int32_t>(info.recentTemperature);

    if (!drive.isInstanceOf(QorHardDrive::kClass.name)) return;
    auto& own = static_cast<QorHardDrive&>(drive);
    own.numUsableBlocks = info.rirNumUsableBlocks;
    own.scsiID = info.device.target;
    own.scsiLUN = info.device.lun;
    own.scsiDeviceType = info.rirStdDevType;
}

void setTexts(PhysicalDevice& device, const RIR_STORAGE_DEVICE_INFO& info, const QorAdapter* adapter) {
    if (device.vendor.empty()) device.vendor = deviceText(info.vendor, sizeof info.vendor).c_str();
    if (device.model.empty()) device.model = deviceText(info.product, sizeof info.product).c_str();
    if (adapter && !device.model.empty() && device.vendor.empty() && device.deviceType == deviceDisk) {
        const auto vendors = adapter->getVendorNameMap();
        if (const auto found = vendors.find(device.getModel()); found != vendors.end()) device.vendor = found->second.c_str();
    }
    char revision[sizeof info.revision + sizeof info.revisionExtension];
    std::ranges::copy(info.revisionExtension, std::ranges::copy(info.revision, revision).out);
    device.firmwareLevel = deviceText(revision, sizeof revision).c_str();
}

void addPhys(PhysicalDevice& device, const RIR_STORAGE_DEVICE_INFO& info, QorAdapter& adapter, std::array<std::uint8_t, 8>& address1,
             std::array<std::uint8_t, 8>& address2) {
    _RIR_SAS_DISK_PHY_INFO first{}, second{};
    const RIR_STATUS status = RirGetDiskSasPhyInfo(adapter.getAdapterHandle(), &info, &first, &second);
    if (!adapter.ask("RirGetDiskSasPhyInfo()", status, {QorAdapter::anyRefusal})) return;
    std::ranges::copy(first.sasAddress, address1.begin());
    std::ranges::copy(second.sasAddress, address2.begin());
    device.addChild(new QorSASPhy(&first));
    if (address2 != std::array<std::uint8_t, 8>{}) device.addChild(new QorSASPhy(&second));
}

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
    if (!attachment) badParam(text, 0, where);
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

void QorPhysicalDeviceAttach::setSmartInfo(const RIR_SMART_DATA* smart) {
    if (!smart || !hardDrive) return;
    smartInfo = std::make_unique<RIR_SMART_DATA>(*smart);
    hardDrive->pfaSupported = true;
    hardDrive->pfaEnabled = smart->rirSmartEnabled;
    hardDrive->pfaError = smart->rirSmartErrorCount;
}

void QorPhysicalDeviceAttach::setRirInfo(const RIR_STORAGE_DEVICE_INFO* info, const RIR_SMART_DATA* smart) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorPhysicalDeviceAttach::setRirInfo()");
    setSmartInfo(smart);
    if (!info) return;
    rirInfo = *info;
    if (!device) return;

    device->deviceType = GetDeviceTypeFromRir(info->rirStdDevType);
    setTexts(*device, *info, adapter);
    const EnumSpeed speed = GetEnumSpeedFromRirSpeed(info->rirNegotiatedSpeedInMbps);
    if (info->rirNegotiatedSpeedInMbps != 0) { // else the controller does not tell it
        device->setSpeed = device->negotiatedSpeed = speed;
        device->enumeratedSetSpeed = device->enumeratedNegotiatedSpeed = speed;
    }
    const bool hasMaxSpeed = adapter && adapter->getFeature(featPhysicalDriveMaxSpeed) == 1 && info->programmedMaxSpeedInMbps != 0;
    device->enumeratedProgrammedMaxSpeed = hasMaxSpeed ? GetEnumSpeedFromRirSpeed(info->programmedMaxSpeedInMbps) : EnumSpeed{kUnset};
    if (info->rirStorageDeviceUsage == failed) device->state = driveFailed;
    if (info->rirStorageDeviceUsage == partitioned) device->state = drivePartitioned;
    if (!device->wwn0 && !device->wwn1) {
        const std::uint64_t fingerprint = info->rirFingerprint;
        device->wwn0 = __builtin_bswap32(static_cast<std::uint32_t>(fingerprint >> 32));
        device->wwn1 = __builtin_bswap32(static_cast<std::uint32_t>(fingerprint));
        device->updateWWN();
    }
    if (info->rirUnsupportedDeviceReason) {
        device->unsupportedDeviceReason = info->rirUnsupportedDeviceReason;
        if (info->rirUnsupportedDeviceReason & 2) device->state = driveUnsupported;
    }

    if (hardDrive) {
        constexpr std::uint32_t givesSerialNumbers = 1U << 3;
        if (std::string_view(device->getVendor()).starts_with("ZAM")) {
            SCSICommand inquiry;
            Ret answer;
            inquiry.initInquiry(0);
            doScsiPassThru(inquiry, answer);
            if (answer.getReturn() == retSuccess) {
                device->fruNumber = textAt(inquiry.getReadData(), 114, 12).c_str();
                device->serialNumber = textAt(inquiry.getReadData(), 36, 8).c_str();
            } else if (adapter) {
                adapter->ask("RirSendScsiCommand()", rirStatus(answer.getAPIReturn()), {QorAdapter::anyRefusal});
            }
        } else if (adapter && (adapter->getRirInfo()->rirSupportedOptions2 & givesSerialNumbers)) {
            char serial[sizeof info->serialNumber + 1];
            SafeAsciiCopy(serial, info->serialNumber, sizeof info->serialNumber);
            device->setSerialNumber(serial);
        }
        setDriveProperties(*hardDrive, *info, adapter);
    }
    const bool onSas = channel && channel->isInstanceOf(SASChannel::kClass.name);
    if (onSas && adapter && !device->isInstanceOf(SES2EnclosureDevice::kClass.name))
        addPhys(*device, rirInfo, *adapter, phy1SasAddress, phy2SasAddress);
}

EnumSpeed QorPhysicalDeviceAttach::GetEnumSpeedFromRirSpeed(std::uint32_t speedMbps) {
    enum Interface : std::int32_t { parallelScsi, sata, ata, third, sas };
    struct Family {
        std::int32_t channelSpeeds, first; // from here on; the slowest speed
        Interface interface;
        std::initializer_list<std::uint32_t> fastest; // Mb/s of each speed but the last
    };
    static const Family families[] = {
        {400, speedSas1_5, sas, {299, 599, 1199}},
        {300, speedSata1_5, sata, {299, 599, 1199}},
        {200, 200, third, {199, 399, 999}},
        {100, 100, ata, {65, 99, 132}},
        {INT32_MIN, speedScsiBasic, parallelScsi, {9, 19, 39, 79, 159, 319}},
    };
    const std::int32_t channelSpeed = channel ? std::int32_t{channel->getTransferSpeed()} : 0;
    const Family* family = std::ranges::find_if(families, [&](const Family& f) { return channelSpeed >= f.channelSpeeds; });
    constexpr std::uint32_t sataDevice = 2;
    if (family->interface == sas && rirInfo.rirStorageDeviceType == sataDevice) ++family;
    if (device) device->interfaceType = family->interface;
    return EnumSpeed(family->first + std::ranges::count_if(family->fastest, [&](std::uint32_t limit) { return speedMbps > limit; }));
}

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
            constexpr std::uint32_t completed = 1, underrun = 0x12, withoutSense = 0x23, aborted = 4, good = 0, checkCondition = 2;
            const bool done = srbStatus == completed || srbStatus == underrun || srbStatus == withoutSense;
            if (done || (srbStatus != aborted && (scsiStatus == good || scsiStatus == checkCondition))) return outcome;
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
        constexpr std::uint32_t blink = 7, anHour = 3600;
        if (!adapter) badParam("pQorAdapter==NULL", 0);
        const RIR_STORAGE_DEVICE_PARAMS params{blink, on ? anHour : 0, 0, {}};
        return apiResult("RirStorageDevice2(x,x,RIR_SDO_BLINK_DRIVE,x,x)",
                         RirStorageDevice2(adapter->getAdapterHandle(), getStorageDevice(), blink, &params, 0));
    });
}

void QorPhysicalDeviceAttach::writeTo(Writer* writer) const {
    Serializable::writeTo(writer);
    const RIR_STORAGE_DEVICE_INFO& info = rirInfo;
    writer->writeUInt("rirStdDevType", info.rirStdDevType);
    writer->writeInt("rirDevSubType", static_cast<int>(info.rirDevSubType));
    writer->writeU64("rirNumBlocks", info.rirNumBlocks);
    writer->writeUInt("rirBytesPerBlock", info.rirBytesPerBlock);
    writer->writeU64("rirMaxUsableBlocks", info.rirMaxUsableBlocks);
    writer->writeU64("rirNumUsableBlocks", info.rirNumUsableBlocks);
    writer->writeUInt("rirNegotiatedSpeedInMbps", info.rirNegotiatedSpeedInMbps);
    writer->writeInt("rirNegotiatedBusType", static_cast<int>(info.rirNegotiatedBusType));
    writer->writeInt("rirDiskCacheSetting", static_cast<int>(info.rirDiskCacheSetting));
    writer->writeU64("rirFingerprint", info.rirFingerprint);
    writer->writeBool("rirIsBlinking", info.rirIsBlinking);
    writer->writeBool("rirRemovableMedia", info.rirRemovableMedia);
    writer->writeUInt("rirFailoverSpaceUsage", info.rirFailoverSpaceUsage);
    writer->writeInt("rirStorageDeviceClass", static_cast<int>(info.rirStorageDeviceClass));
    writer->writeInt("rirStorageDeviceUsage", static_cast<int>(info.rirStorageDeviceUsage));
    writer->writeUInt("rirUnsupportedDeviceReason", info.rirUnsupportedDeviceReason);
    writer->writeUInt("rirRawSlotNumber", info.rirRawSlotNumber);
    writer->writeUInt("rirEnclNvsramIndex", info.rirEnclNvsramIndex);
    writer->writeInt("rirStorageDeviceType", static_cast<int>(info.rirStorageDeviceType));
    writer->writeBool("rirIsCandidateSpare", info.rirIsCandidateSpare);
    writer->writeBool("rirTaskInProgress", info.rirTaskInProgress);
    writer->writeBool("rirSharedBus", info.rirSharedBus);
    writer->writeBool("rirAdapterManaged", info.rirAdapterManaged);
    if (smartInfo) {
        writer->writeUInt("rirSmartMRIE", smartInfo->rirSmartMRIE);
        writer->writeBool("rirSmartEnabled", smartInfo->rirSmartEnabled);
        writer->writeBool("rirSmartPerf", smartInfo->rirSmartPerf);
        writer->writeBool("rirSmartTestError", smartInfo->rirSmartTestError);
        writer->writeBool("rirSmartDisableException", smartInfo->rirSmartDisableException);
        writer->writeBool("rirSmartLogError", smartInfo->rirSmartLogError);
        writer->writeUInt("rirSmartErrorCount", smartInfo->rirSmartErrorCount);
        writer->writeUInt("rirSmartIntervalTimer", smartInfo->rirSmartIntervalTimer);
        writer->writeUInt("rirSmartRCount", smartInfo->rirSmartRCount);
    }
    writer->writeULong("rirEnclosureId", rirEnclosureId);
    writer->writeULong("rirSafteSlotNum", rirSafteSlotNum);
    writer->writeULong("rirSlotNum", rirSlotNum);
    writer->writeString("pSesElement", sesElement ? "valid" : "null");
}
