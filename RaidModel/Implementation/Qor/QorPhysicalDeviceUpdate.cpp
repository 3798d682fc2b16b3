// Carries the controller's record of a device over into the device, and shows the record beside it.
#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Implementation/Qor/QorSASPhy.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "storlib/os/rir_base.h"
#include "storlib/util/SCSICommand.h"
#include "storlib/util/StorDebug.h"

namespace {

// Text of an answer, without trailing blanks.
std::string textAt(const Buffer& data, std::uint32_t at, std::uint32_t count) {
    // getByte gives one byte at a time, so the field is gathered in a string first. deviceText
    // then gets its length, as nothing ensures that a field of an answer ends in a zero.
    std::string text;
    for (std::uint32_t i = 0; i < count; ++i) text += static_cast<char>(data.getByte(at + i));
    return deviceText(text.data(), text.size());
}

// start and blocks count in blocks of the drive. The new chunk is handed to addChild as a child of
// the drive, marked as metadata and present.
void addReservedArea(HardDrive& drive, std::uint64_t start, std::uint64_t blocks) {
    drive.addChild(new Chunk(&drive, nullptr, start, blocks, chunkMetadata, 0, chunkPresent, kUnset, kUnset));
}

// Adds at most two areas, one from block 0 on and one behind the usable blocks and the label. With
// 1000 blocks of which 800 are usable, end is 928 and the last area has 72 blocks; with 900
// usable, end is 1028 and there is none.
void addReservedAreas(HardDrive& drive, const RIR_STORAGE_DEVICE_INFO& info) {
    constexpr std::uint64_t label = 128; // blocks behind the usable ones that belong to no area
    if (info.reservedAtBeginning) addReservedArea(drive, 0, info.reservedAtBeginning);
    // An unused drive that the host sees gets no area at its end, whatever its numbers say.
    const bool raw = (info.deviceFlags & info.exposedToHost) && info.rirStorageDeviceUsage == RIR_DU_NONE;
    const std::uint64_t end = info.rirNumUsableBlocks + label;
    // The comparison must come before the subtraction: these are unsigned numbers, and a drive
    // shorter than end would give a huge area.
    if (!raw && info.rirNumBlocks > end) addReservedArea(drive, end, info.rirNumBlocks - end);
}

// The tests run from the weakest to the strongest, and a later one replaces the state of an
// earlier one. Each leaves out a failed drive, so the driveFailed that setRirInfo has set before
// stays. If no test applies, the state stays as it came.
void setDriveState(HardDrive& drive, const RIR_STORAGE_DEVICE_INFO& info, const QorAdapter* adapter) {
    const std::uint32_t usage = info.rirStorageDeviceUsage;
    if (info.deviceFlags & info.exposedToHost) {
        // What the host sees is a raw drive while nothing uses it, and a JBOD with any other usage
        // but a failed one.
        if (usage == RIR_DU_NONE) {
            drive.rawDevice = true;
            drive.state = driveRaw;
        } else if (usage != RIR_DU_FAILED) {
            drive.jbod = true;
            drive.state = driveOnline;
        }
    }
    // In Vantix mode the bit has a second meaning beside the manufacturing serial number.
    constexpr std::uint32_t exposesDrives = FEAT_MANUFACTURING_SERIAL;
    // The adapter is tested first, since a device may be without one; then the state is left to
    // the tests above.
    const bool exposes =
        adapter && adapter->getFunctionalMode() == modeVantix && (adapter->getRirInfo()->rirSupportedOptions & exposesDrives);
    // This replaces the raw or JBOD state from above, but leaves the flags rawDevice and jbod as
    // they are. The two entries are joined bit by bit: 1 and 1 give driveRawVantix, 1 and 0 give
    // driveRaw.
    if (exposes && usage != RIR_DU_FAILED && !info.directExposure)
        drive.state = info.vantixMode[0] & info.vantixMode[1] ? driveRawVantix : driveRaw;
    // Stands last so that a running copy-back shows whatever the drive was found to be before.
    if (usage != RIR_DU_FAILED && info.copyBackInProgress) drive.state = driveCopyingBack;
}

// Runs after setRirInfo has set the state from the usage, because setDriveState builds on that.
// The adapter may be null; then what depends on its options is left out.
void setDriveProperties(HardDrive& drive, const RIR_STORAGE_DEVICE_INFO& info, const QorAdapter* adapter) {
    addReservedAreas(drive, info);
    drive.size = info.rirNumBlocks;
    drive.taskInProgress = info.rirTaskInProgress;
    drive.OSPartition = drive.selfTestSupported = false;
    setDriveState(drive, info, adapter);
    // The position in the record is the connector's number: nonzero entries at 0 and 2 set the
    // connectors 0 and 2.
    for (int i = 0; i < 8; ++i)
        if (info.connector[i]) drive.setConnectorIDVec(i);

    // By the controller's setting; all but the last two are fixed.
    static constexpr EnumHardDriveCacheMode cacheModes[] = {driveCacheUnknown, EnumHardDriveCacheMode{2}, driveCacheNotSupported,
                                                            driveWriteBack, driveWriteThrough};
    // The setting is an index into the table, so its size is checked first: 3 gives write-back, 4
    // write-through, and 5 or more falls back to unknown.
    const std::uint32_t cache = info.rirDiskCacheSetting;
    drive.writeCacheEnable = cache < std::size(cacheModes) ? cacheModes[cache] : driveCacheUnknown;
    // Only the two settings that can be changed count as supported. A new row in the table needs a
    // look at this line too.
    drive.writeCacheEnableSupported = cache == 3 || cache == 4;

    drive.maxUsableBlocks = info.rirMaxUsableBlocks;
    drive.isCandidateSpare = info.rirIsCandidateSpare;
    drive.pmState = info.pmState;
    drive.pmSupportedStates = info.pmSupportedStates;
    drive.nonSpinning = info.nonSpinning;
    // One of the two bits is enough. Without both, or without an adapter, the two values stay as
    // they were and are not cleared.
    if (adapter && (adapter->getRirInfo()->rirSupportedOptions2 & (SUPP_OLDER_POOL | SUPP_NEWER_POOL))) {
        drive.TesselAssigned = info.tesselAssigned;
        drive.TesselCapable = info.tesselCapable;
    }
    drive.ataSecuritySupport = info.ataSecuritySupported;
    drive.sataNCQEnabled = info.sataNCQEnabled;
    drive.osPartitionPresent = info.osPartitionPresent;
    drive.blockSize = info.blockSize;
    drive.temperatureIsSupported = info.temperatureSupported;
    drive.recentTemperature = static_cast<std::int32_t>(info.recentTemperature);

    // The fields below exist only in QorHardDrive. Without this test the cast would reach into an
    // object of another class.
    if (!drive.isInstanceOf(QorHardDrive::kClass.name)) return;
    auto& own = static_cast<QorHardDrive&>(drive);
    own.numUsableBlocks = info.rirNumUsableBlocks;
    own.scsiID = info.device.target;
    own.scsiLUN = info.device.lun;
    own.scsiDeviceType = info.rirStdDevType;
}

// Vendor and model are filled only while they are empty, so values found earlier survive a new
// record. The firmware level is replaced each time, as it can change during the life of the
// device.
void setTexts(PhysicalDevice& device, const RIR_STORAGE_DEVICE_INFO& info, const QorAdapter* adapter) {
    if (device.vendor.empty()) device.vendor = deviceText(info.vendor, sizeof info.vendor).c_str();
    if (device.model.empty()) device.model = deviceText(info.product, sizeof info.product).c_str();
    // The last resort for a disk that tells its model but no vendor: the model is the key into the
    // adapter's map. It has to follow the two lines above, which may fill either text, and needs
    // deviceType to be set already.
    if (adapter && !device.model.empty() && device.vendor.empty() && device.deviceType == deviceDisk) {
        // The map is kept in a local variable, so that the iterator stays valid while it is used.
        const auto vendors = adapter->getVendorNameMap();
        if (const auto found = vendors.find(device.getModel()); found != vendors.end()) device.vendor = found->second.c_str();
    }
    // The two fields are joined without a gap: the inner copy returns the place where the outer
    // one goes on. A revision field filled with "1.02" and an extension "b7" give "1.02b7". The
    // array has no closing zero, hence the explicit size.
    char revision[sizeof info.revision + sizeof info.revisionExtension];
    std::ranges::copy(info.revisionExtension, std::ranges::copy(info.revision, revision).out);
    device.firmwareLevel = deviceText(revision, sizeof revision).c_str();
}

// Drives of one vendor tell it in places of their own.
void setSerialNumber(QorPhysicalDeviceAttach& attachment, PhysicalDevice& device, const RIR_STORAGE_DEVICE_INFO& info,
                     QorAdapter* adapter) {
    // Relies on the vendor that setTexts has filled in, so it must run after it.
    if (std::string_view(device.getVendor()).starts_with("ZAM")) {
        SCSICommand inquiry;
        Ret answer;
        inquiry.initInquiry(0);
        attachment.doScsiPassThru(inquiry, answer);
        if (answer.getReturn() == retSuccess) {
            // Both texts come from one answer: bytes 114 to 125 and bytes 36 to 43, counted from
            // 0.
            device.fruNumber = textAt(inquiry.getReadData(), 114, 12).c_str();
            device.serialNumber = textAt(inquiry.getReadData(), 36, 8).c_str();
        } else if (adapter) {
            // Both texts keep their former values here. The status of the refused command goes to
            // the adapter, with any refusal listed as expected.
            adapter->ask("RirSendScsiCommand()", rirStatus(answer.getAPIReturn()), {QorAdapter::anyRefusal});
        }
    } else if (adapter && (adapter->getRirInfo()->rirSupportedOptions2 & SUPP_NEWER_COMMANDS)) {
        // For other vendors the number from the record is taken only if the adapter has this
        // option. Otherwise the serial number stays as it was.
        device.serialNumber = deviceText(info.serialNumber, sizeof info.serialNumber).c_str();
    }
}

// Asks the controller for both phys of a disk in one call, keeps their addresses in the two arrays
// of the attachment and adds the phys as children of the device.
void addPhys(PhysicalDevice& device, const RIR_STORAGE_DEVICE_INFO& info, QorAdapter& adapter, std::array<std::uint8_t, 8>& address1,
             std::array<std::uint8_t, 8>& address2) {
    _RIR_SAS_DISK_PHY_INFO first{}, second{};
    const RIR_STATUS status = RirGetDiskSasPhyInfo(adapter.getAdapterHandle(), &info, &first, &second);
    // When ask gives false, nothing has been copied or added yet, so the addresses and children
    // stay as they were.
    if (!adapter.ask("RirGetDiskSasPhyInfo()", status, {QorAdapter::anyRefusal})) return;
    std::ranges::copy(first.sasAddress, address1.begin());
    std::ranges::copy(second.sasAddress, address2.begin());
    device.addChild(new QorSASPhy(&first));
    // The first phy is added whenever the call succeeds, the second only if its address has a
    // nonzero byte, which tells a disk with two ports from one with a single port.
    if (address2 != std::array<std::uint8_t, 8>{}) device.addChild(new QorSASPhy(&second));
}

} // namespace

void QorPhysicalDeviceAttach::setSmartInfo(const RIR_SMART_DATA* smart) {
    // Without new data the earlier copy and the pfa values stay. Devices that are no hard drives
    // do not keep SMART data at all.
    if (!smart || !hardDrive) return;
    // The attachment keeps a copy of its own, so the caller may drop its record. A pointer got
    // from getSmartInfo before this line is no longer valid after it.
    smartInfo = std::make_unique<RIR_SMART_DATA>(*smart);
    hardDrive->pfaSupported = true;
    hardDrive->pfaEnabled = smart->rirSmartEnabled;
    hardDrive->pfaError = smart->rirSmartErrorCount;
}

// Can be called again with newer records. The SMART data is taken even when info is null, and the
// record is stored even when there is no device to fill.
void QorPhysicalDeviceAttach::setRirInfo(const RIR_STORAGE_DEVICE_INFO* info, const RIR_SMART_DATA* smart) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorPhysicalDeviceAttach::setRirInfo()");
    setSmartInfo(smart);
    if (!info) return;
    // Has to come before the speeds and the phys: GetEnumSpeedFromRirSpeed reads the device type
    // from this copy, and addPhys is given the copy and not the caller's record.
    rirInfo = *info;
    if (!device) return;

    // Set before setTexts, which looks up a missing vendor only for disks.
    device->deviceType = GetDeviceTypeFromRir(info->rirStdDevType);
    setTexts(*device, *info, adapter);
    // Called even for a speed of 0, because it also sets the interface type of the device.
    const EnumSpeed speed = GetEnumSpeedFromRirSpeed(info->rirNegotiatedSpeedInMbps);
    if (info->rirNegotiatedSpeedInMbps != 0) { // else the controller does not tell it
        device->setSpeed = device->negotiatedSpeed = speed;
        device->enumeratedSetSpeed = device->enumeratedNegotiatedSpeed = speed;
    }
    const bool hasMaxSpeed = adapter && adapter->getFeature(featPhysicalDriveMaxSpeed) == 1 && info->programmedMaxSpeedInMbps != 0;
    // This second call sets the interface type once more, but to the same value: that depends on
    // the channel and the stored record, not on the speed.
    device->enumeratedProgrammedMaxSpeed = hasMaxSpeed ? GetEnumSpeedFromRirSpeed(info->programmedMaxSpeedInMbps) : EnumSpeed{kUnset};
    // Other usages than these three leave the state alone. Drives may get another one in
    // setDriveProperties further down.
    if (info->rirStorageDeviceUsage == RIR_DU_FAILED) device->state = driveFailed;
    if (info->rirStorageDeviceUsage == RIR_DU_PARTITIONED || info->rirStorageDeviceUsage == RIR_DU_MEMBER) device->state = drivePartitioned;
    // A name the device already has is kept. Otherwise each half of the fingerprint is turned byte
    // by byte: 0x0102030405060708 gives 0x04030201 and 0x08070605. updateWWN comes after both
    // halves are in place.
    if (!device->wwn0 && !device->wwn1) {
        const std::uint64_t fingerprint = info->rirFingerprint;
        device->wwn0 = __builtin_bswap32(static_cast<std::uint32_t>(fingerprint >> 32));
        device->wwn1 = __builtin_bswap32(static_cast<std::uint32_t>(fingerprint));
        device->updateWWN();
    }
    if (info->rirUnsupportedDeviceReason) {
        device->unsupportedDeviceReason = info->rirUnsupportedDeviceReason;
        // The reason is a set of bits: 2, 3 or 6 make the device unsupported, 1 or 4 only leave
        // their reason. This comes after the usage, so it outranks failed and partitioned.
        if (info->rirUnsupportedDeviceReason & 2) device->state = driveUnsupported;
    }

    // Both calls need what stands above: the serial number depends on the vendor, the drive's
    // state on the one set from the usage.
    if (hardDrive) {
        setSerialNumber(*this, *device, *info, adapter);
        setDriveProperties(*hardDrive, *info, adapter);
    }
    // Only devices on a SAS channel are asked for their phys, and enclosures are left out.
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
    // The rows must go from the highest channel speed to the lowest, as the first that fits is
    // taken. The SATA row must follow the SAS row directly. The last row fits any number, so the
    // search finds one even for a speed of 0.
    static const Family families[] = {
        {400, speedSas1_5, sas, {299, 599, 1199}},
        {300, speedSata1_5, sata, {299, 599, 1199}},
        {200, 200, third, {199, 399, 999}},
        {100, 100, ata, {65, 99, 132}},
        {INT32_MIN, speedScsiBasic, parallelScsi, {9, 19, 39, 79, 159, 319}},
    };
    // Without a channel the speed counts as 0, which leads to parallel SCSI.
    const std::int32_t channelSpeed = channel ? std::int32_t{channel->getTransferSpeed()} : 0;
    const Family* family = std::ranges::find_if(families, [&](const Family& f) { return channelSpeed >= f.channelSpeeds; });
    constexpr std::uint32_t sataDevice = 2;
    // A SATA device can sit on a SAS channel; the step to the next row gives it the speeds and
    // interface type of SATA.
    if (family->interface == sas && rirInfo.rirStorageDeviceType == sataDevice) ++family;
    if (device) device->interfaceType = family->interface;
    // Counts the limits that the speed exceeds: in the SAS row 150 exceeds none and gives the
    // first speed, 300 exceeds one and 1200 all three. The values of the speeds in the enumeration
    // must therefore follow each other without a gap.
    return EnumSpeed(family->first + std::ranges::count_if(family->fastest, [&](std::uint32_t limit) { return speedMbps > limit; }));
}

// Shows the stored copy of the record, not the values of the device, so both can be compared.
// Flags pass through bool and read as true for any nonzero value.
void QorPhysicalDeviceAttach::describe(Attributes& visit) {
    const RIR_STORAGE_DEVICE_INFO& info = rirInfo;
    visit("rirStdDevType", info.rirStdDevType, Full);
    visit("rirDevSubType", int(info.rirDevSubType), Full);
    visit("rirNumBlocks", info.rirNumBlocks, Full);
    visit("rirBytesPerBlock", info.rirBytesPerBlock, Full);
    visit("rirMaxUsableBlocks", info.rirMaxUsableBlocks, Full);
    visit("rirNumUsableBlocks", info.rirNumUsableBlocks, Full);
    visit("rirNegotiatedSpeedInMbps", info.rirNegotiatedSpeedInMbps, Full);
    visit("rirNegotiatedBusType", int(info.rirNegotiatedBusType), Full);
    visit("rirDiskCacheSetting", int(info.rirDiskCacheSetting), Full);
    visit("rirFingerprint", info.rirFingerprint, Full);
    visit("rirIsBlinking", bool(info.rirIsBlinking), Full);
    visit("rirRemovableMedia", bool(info.rirRemovableMedia), Full);
    visit("rirFailoverSpaceUsage", info.rirFailoverSpaceUsage, Full);
    visit("rirStorageDeviceClass", int(info.rirStorageDeviceClass), Full);
    visit("rirStorageDeviceUsage", int(info.rirStorageDeviceUsage), Full);
    visit("rirUnsupportedDeviceReason", info.rirUnsupportedDeviceReason, Full);
    visit("rirRawSlotNumber", info.rirRawSlotNumber, Full);
    visit("rirEnclNvsramIndex", info.rirEnclNvsramIndex, Full);
    visit("rirStorageDeviceType", int(info.rirStorageDeviceType), Full);
    visit("rirIsCandidateSpare", bool(info.rirIsCandidateSpare), Full);
    visit("rirTaskInProgress", bool(info.rirTaskInProgress), Full);
    visit("rirSharedBus", bool(info.rirSharedBus), Full);
    visit("rirAdapterManaged", bool(info.rirAdapterManaged), Full);
    // These attributes are missing altogether, and not zero, as long as no SMART data has come.
    if (smartInfo) {
        visit("rirSmartMRIE", smartInfo->rirSmartMRIE, Full);
        visit("rirSmartEnabled", bool(smartInfo->rirSmartEnabled), Full);
        visit("rirSmartPerf", bool(smartInfo->rirSmartPerf), Full);
        visit("rirSmartTestError", bool(smartInfo->rirSmartTestError), Full);
        visit("rirSmartDisableException", bool(smartInfo->rirSmartDisableException), Full);
        visit("rirSmartLogError", bool(smartInfo->rirSmartLogError), Full);
        visit("rirSmartErrorCount", smartInfo->rirSmartErrorCount, Full);
        visit("rirSmartIntervalTimer", smartInfo->rirSmartIntervalTimer, Full);
        visit("rirSmartRCount", smartInfo->rirSmartRCount, Full);
    }
    visit("rirEnclosureId", rirEnclosureId, Full);
    visit("rirSafteSlotNum", rirSafteSlotNum, Full);
    visit("rirSlotNum", rirSlotNum, Full);
    // Told as a word, since an address would mean nothing to a reader and change from run to run.
    visit("pSesElement", sesElement ? "valid" : "null", Full);
}
