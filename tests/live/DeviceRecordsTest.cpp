// What a device takes from the controller's record of it, without a controller.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "RaidModel/Implementation/Qor/QorEnclosure.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Implementation/Qor/QorSASConnector.h"
#include "RaidModel/Implementation/Qor/QorSASPhy.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "storlib/util/SCSICommand.h"

namespace {

// Hand-made device records go into drives, an enclosure, a connector and a PHY, and the tests
// check the values these make of them. fill() and record() describe a plain disk, which the drive
// tests alter before Drive puts it behind a QorHardDrive by way of a QorPhysicalDeviceAttach. The
// enclosure test does the same with a RirEnclosureInfo, and its subclass also answers the SCSI
// commands that ask for pages. No adapter is passed in, so the results rest on the records and
// these answers alone.
template <std::size_t N>
void fill(char (&field)[N], const char* text) {
    // Blanks cover the whole field first, because the text is copied without a terminator. A text
    // longer than the field is cut at N.
    std::fill_n(field, N, ' ');
    std::copy_n(text, std::min(N, std::strlen(text)), field);
}

RIR_STORAGE_DEVICE_INFO record() {
    RIR_STORAGE_DEVICE_INFO info{};
    fill(info.vendor, "");
    fill(info.product, "Disk");
    std::memcpy(info.revision, "1.23", 4);
    // 100000 blocks less 90000 usable ones leave 10000 for the reserved area that the state test
    // measures.
    info.rirNumBlocks = 100000;
    info.rirNumUsableBlocks = 90000;
    info.rirStorageDeviceUsage = 1;
    return info;
}

struct Drive {
    Drive(const RIR_STORAGE_DEVICE_INFO& info, EnumSpeed channelSpeed) : channel(nullptr, 0, channelSAS, channelSpeed) {
        new QorPhysicalDeviceAttach(&channel, &drive, &info, nullptr);
    }
    // The body runs before the members are destroyed, so the children go while the channel still
    // exists. The channel in turn is declared before the drive, which is built with its address.
    ~Drive() { drive.deleteAllChildren(); }
    Channel channel;
    QorHardDrive drive{nullptr, &channel, 3, 0};
};

TEST(DeviceRecords, GiveADriveItsIdentity) {
    RIR_STORAGE_DEVICE_INFO info = record();
    info.rirFingerprint = 0x5000C0FFEE000208;
    // The position counts, not the value: entry 2 is set, so the list of connector IDs is {2}.
    info.connector[2] = 1;
    // The hex escape ends at '[', which is no hex digit. So one control byte is stored, and it
    // alone turns into '?'.
    fill(info.product, "Disk\x1b[2J");
    const Drive d(info, speedSas12);
    EXPECT_STREQ(d.drive.getVendor(), "");
    EXPECT_STREQ(d.drive.getModel(), "Disk?[2J"); // a terminal would clear itself
    EXPECT_STREQ(d.drive.getFirmwareLevel(), "1.23");
    EXPECT_STREQ(d.drive.getWWN(), "5000C0FFEE000208");
    EXPECT_EQ(d.drive.getConnectorIDVec(), std::vector<std::int32_t>{2});
}

// The speed code comes from the kind of channel, the kind of device and the negotiated number
// together. On a SAS channel 600 gives speedSas6 and 599 falls back to speedSas3, while a SATA
// device on the same channel is counted as SATA. The last column is the interface type.
TEST(DeviceRecords, SpeedFollowsTheChannel) {
    constexpr std::uint32_t sata = 2;
    const struct {
        std::int32_t channel;
        std::uint32_t deviceType, speed;
        std::int32_t expected, interfaceType;
    } cases[] = {
        {speedSas12, sata, 3000, speedSata12, 1},
        {speedSas12, 0, 600, speedSas6, 4},
        {speedSas12, 0, 599, speedSas3, 4},
        {speedSata6, 0, 299, speedSata1_5, 1},
        {speedScsiUltra160, 0, 9, 1, 0},
        {speedScsiUltra160, 0, 320, speedScsiUltra320, 0},
        {100, 0, 133, 103, 2},
        {200, 0, 400, 202, 3},
    };
    for (const auto& one : cases) {
        RIR_STORAGE_DEVICE_INFO info = record();
        info.rirStorageDeviceType = one.deviceType;
        info.rirNegotiatedSpeedInMbps = one.speed;
        // Braces accept a number for an enum only if its underlying type is fixed and nothing is
        // narrowed, which is why the column is a signed 32-bit integer.
        const Drive d(info, EnumSpeed{one.channel});
        EXPECT_EQ(d.drive.getEnumeratedNegotiatedSpeed(), one.expected) << one.channel << ' ' << one.speed;
        EXPECT_EQ(d.drive.getInterfaceType(), one.interfaceType) << one.channel << ' ' << one.speed;
    }
}

// The rows also settle which fact wins: usage 3 is failed even with a copy back in progress, and
// an unsupported reason outweighs usage 1. A raw drive has no reserved area although 10000 of its
// blocks are not usable.
TEST(DeviceRecords, StateAndReservedAreasFollowTheUse) {
    constexpr std::uint32_t direct = 1;
    const struct {
        std::uint32_t flags, usage, reason, copyBack;
        std::uint64_t usable;
        EnumPhysicalDeviceState state;
        bool raw, jbod;
        std::size_t areas;
    } cases[] = {
        {0, 1, 0, 0, 90000, driveReady, false, false, 1},       {0, 2, 0, 0, 90000, drivePartitioned, false, false, 1},
        {direct, 0, 0, 0, 90000, driveRaw, true, false, 0},     {direct, 1, 0, 0, 90000, driveOnline, false, true, 1},
        {direct, 3, 0, 1, 90000, driveFailed, false, false, 1}, {0, 1, 2, 0, 90000, driveUnsupported, false, false, 1},
        {0, 1, 0, 1, 90000, driveCopyingBack, false, false, 1}, {0, 1, 0, 0, 99900, driveReady, false, false, 0}, // hardly reserved
    };
    for (const auto& one : cases) {
        RIR_STORAGE_DEVICE_INFO info = record();
        info.deviceFlags = one.flags;
        info.rirStorageDeviceUsage = one.usage;
        info.rirUnsupportedDeviceReason = one.reason;
        info.copyBackInProgress = one.copyBack;
        info.rirNumUsableBlocks = one.usable;
        const Drive d(info, speedSas12);
        // The row's index, found from its address. The loop has to go by reference, since a copy
        // would not lie in the array.
        const auto line = &one - cases;
        EXPECT_EQ(d.drive.getState(), one.state) << line;
        EXPECT_EQ(d.drive.rawDevice, one.raw) << line;
        EXPECT_EQ(d.drive.jbod, one.jbod) << line;
        // This must stop the test when it fails. The size expected below is unsigned: 100000 -
        // 90000 - 128 is 9872, but with 99900 usable blocks it would wrap around, and only the
        // absence of an area keeps that row out of the loop.
        ASSERT_EQ(d.drive.chunks.size(), one.areas) << line;
        for (const Chunk* area : d.drive.chunks) EXPECT_EQ(area->getNumSector(), 100000 - one.usable - 128) << line;
    }
}

TEST(DeviceRecords, AttachmentWithoutDeviceIsEmpty) {
    QorPhysicalDeviceAttach empty(nullptr, nullptr, nullptr, nullptr);
    SCSICommand command;
    Ret result;
    // The refusal comes back through the second argument, as the call is not used for a return
    // value.
    empty.doScsiPassThru(command, result);
    EXPECT_EQ(result.getReturn(), retBadParam);
}

TEST(DeviceRecords, GiveLanesAndPhysTheirBits) {
    // The first number holds two values: its top byte is channel 1, and the rest is device 0x20.
    const rir_dev_info_struct device{0x01000020, 7, 35, 9, 0, {0x50, 0, 0xC0, 0xFF, 0xEE, 0, 2, 0x20}};
    rir_connector_info_struct connector{7, 4, {}, {}};
    fill(connector.name, "C\x01N");
    // 8 has only bit 3 set and 0xFFFFFFF7 has every bit but that one, so reading a neighbouring
    // lane's bit would turn each answer round.
    const _CONNECTOR_VANTIX_INFO_STRUCT modes{8, 0xFFFFFFF7, 0xFFFFFFF7, 8};
    const QorSASConnector lane(&device, &connector, &modes); // lane 35 is bit 3
    EXPECT_EQ(lane.channelID, 1u);
    EXPECT_EQ(lane.devID, 0x20u);
    EXPECT_STREQ(lane.SASaddress.c_str(), "5000C0FFEE000220");
    EXPECT_STREQ(lane.connectorName.c_str(), "C?N");
    EXPECT_TRUE(lane.bRAIDCapable && lane.bTransitMode && !lane.bHBACapable);
    EXPECT_EQ(lane.functionalMode, 1u);

    _RIR_SAS_DISK_PHY_INFO info{};
    // Only the upper half of the byte, 1, is the device type; the 5 must not leak into it.
    info.attachedDeviceType = 0x15;
    // Two rates share this byte: 9 in the upper half is the programmed one, 10 in the lower half
    // that of the hardware.
    info.minLinkRates = 0x9A;
    QorSASPhy phy(&info);
    EXPECT_EQ(phy.attachedDeviceType, 1);
    EXPECT_EQ(phy.progMinPhyLinkRate, 9);
    EXPECT_EQ(phy.hwMinPhyLinkRate, 10);
    _DFE_RESP_STRUCT response;
    EXPECT_EQ(phy.getPhySASDfeInfo(response).getAPIReturn(), 7); // only a controller's PHYs have it
}

// Answers for the device itself: SES pages with one type of two elements, the first of which is printed on.
class PrintedEnclosure : public QorEnclosure {
public:
    using QorEnclosure::QorEnclosure;
    Ret scsiPassThruCommand(SCSICommand& command) override {
        Buffer& data = command.getReadData();
        const auto put = [&](std::uint32_t at, std::string_view text) { std::ranges::copy(text, data.Ptr() + at); };
        // Byte 2 of the command is the page code. Page 1 describes the configuration; any other
        // request gets the printed texts.
        if (command.getScsiCmd().getByte(2) == 1) {
            data[10] = 1;
            data[48] = EnclosureItem::fan;
            data[49] = 2;
        } else {
            // Elements are 68 bytes apart, so the second starts at 80. The part number fills its
            // 16 bytes completely and the serial number follows without a gap, which shows that
            // the fields are cut by width and not at a blank.
            constexpr std::uint32_t first = 12, second = first + 68;
            put(first + 3, "PART-NUMBER-16-CSERIAL  ");
            put(first + 35, "MAKER");
            put(first + 47, "2020-01-01");
            put(first + 59, "FAN UNIT ");
            // This element has a part number but a blank type, and that is enough for it to count
            // as not printed on.
            put(second + 3, "PART");
            put(second + 59, "         ");
        }
        return Ret();
    }
};

TEST(DeviceRecords, MakeAnEnclosureAndItsItems) {
    auto record = std::make_unique<RirEnclosureInfo>();
    *record = {};
    record->enclosureID = 5;
    record->fans = 20;
    record->powerSupplies = 2;
    record->tempSensors = 1;
    record->slots = 16;
    // The controller's codes 1, 2, 4 and 3 become 0, 1, 2 and 128 in the fan objects, while the
    // SAF-TE status keeps them as they are.
    std::ranges::copy(std::array{1, 2, 4, 3}, record->fanStatus);
    std::ranges::copy(std::array{16, 32}, record->powerSupplyStatus);
    record->temperature[0] = -5;
    record->temperatureFlags = 1;
    record->doorLockStatus = 2;
    record->slot[15].scsiID = 42;
    // 0x05 in the top byte sets two bits, which are read as "inserted" and "prepared for
    // operation".
    record->slotStatus[15] = 0x05000000;

    Channel channel(nullptr, 0, channelSCSI, speedScsiUltra320);
    // After release() the test no longer frees the record.
    PrintedEnclosure enclosure(record.release(), nullptr, &channel, 6);
    RIR_STORAGE_DEVICE_INFO info{};
    info.rirStdDevType = deviceProcessor;
    fill(info.vendor, "ZAM");
    fill(info.product, "DRK710 X");
    new QorPhysicalDeviceAttach(&channel, &enclosure, &info, nullptr);

    EXPECT_EQ(attachmentOf(enclosure)->getRirEnclosureId(), 5u);
    // The record claims 20 fans, but objects are made for 16 only. The configuration still reports
    // 20.
    ASSERT_EQ(enclosure.fans.size(), 16u);
    const std::vector<std::int32_t> expected{0, 1, 2, 128};
    for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(enclosure.fans[i]->getFanStatus(), expected[i]) << i;
    EXPECT_EQ(enclosure.getSaftePowerSupply(0)->getPowerSupplyStatus(), 0x21);
    EXPECT_EQ(enclosure.getSaftePowerSupply(1)->getPowerSupplyStatus(), 0x20);
    EXPECT_EQ(enclosure.getSafteTempSensor(0)->getTemperature(), -5);
    EXPECT_TRUE(enclosure.getSafteTempSensor(0)->getOutOfRange());
    EXPECT_EQ(enclosure.getSafteSlot(15)->getScsiID(), 42u);
    EXPECT_TRUE(enclosure.getSafteSlot(15)->getDeviceInserted() && enclosure.getSafteSlot(15)->getPreparedForOperation());

    EXPECT_EQ(enclosure.getSafteConfig()->getFanCount(), 20);
    EXPECT_EQ(enclosure.getSafteStatus()->fanStatus[2], 4); // the controller's own code
    // -5 kept in one unsigned byte is 256 - 5 = 251, or 0xFB.
    EXPECT_EQ(enclosure.getSafteStatus()->temperature[0], 0xFB);
    EXPECT_EQ(enclosure.getSafteStatus()->slotDeviceID[15], 42);
    EXPECT_EQ(enclosure.getSafteStatus()->doorLock, 2);

    const ZamFruInfo* printed = enclosure.fans[0]->getZamFruInfo();
    ASSERT_NE(printed, nullptr);
    EXPECT_STREQ(printed->getPartNum(), "PART-NUMBER-16-C");
    EXPECT_STREQ(printed->getSerialNum(), "SERIAL");
    EXPECT_STREQ(printed->getType(), "FAN UNIT");
    EXPECT_EQ(enclosure.fans[1]->getZamFruInfo(), nullptr);

    // The device above answers each command with success, so this refusal is not its answer.
    EXPECT_EQ(enclosure.setAlarmState(alarmOn).getReturn(), retBadParam);
    enclosure.deleteAllChildren();
}

} // namespace
