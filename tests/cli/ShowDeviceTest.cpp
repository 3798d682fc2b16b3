// What the displays of hard drives and enclosures say of their state, space and place.
#include <functional>

#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "tests/cli/Display.h"

namespace {

// Adds short ways to reach the devices of the simulated controller. Both helpers look the device
// up at each call, so a test may read the configuration again in between without keeping a stale
// reference.
class ShowDeviceTest : public Display {
protected:
    std::string shownDrive(std::uint32_t target) { return shown(printPhysicalDevice, controller(), drive(target), -1); }
    // The result of the lookup is dereferenced at once, so the number must belong to an enclosure
    // that the configuration holds.
    SES2EnclosureDevice& enclosure(std::uint32_t number) const { return *controller().getSES2EnclosureDevice(number); }
};

TEST_F(ShowDeviceTest, ShowsADriveInItsSlot) {
    const std::string text = shownDrive(11);
    EXPECT_TRUE(
        text.starts_with("      Device #11\n         Device is a Hard drive\n         State                              : Online\n"))
        << text;
    // Values are compared in full, even the blank that ends the temperature. 30 degrees Celsius
    // give 30 * 9 / 5 + 32, which is 86 Fahrenheit.
    const struct {
        const char *label, *value;
    } lines[] = {
        {"Block Size", "512 Bytes"},
        {"Transfer Speed", "SAS 12.0 Gb/s"},
        {"Reported Channel,Device(T:L)", "0,11(11:0)"},
        {"Reported Location", "Enclosure 0, Slot 3(Connector 0)"},
        {"Reported ESD(T:L)", "0,30(30:0)"},
        {"Serial number", "SN11"},
        {"World-wide name", "5000C0FFEE00020B"},
        {"Total Size", "953869 MB"},
        {"Used Size", "256000 MB"},
        {"Temperature", "30 C/ 86 F "},
        {"SSD", "No"},
    };
    for (const auto& line : lines) EXPECT_EQ(value(text, line.label), line.value) << line.label;
}

// Each row changes one aspect of drive 10 and checks one line. Failed drives appear three times
// because the speed turns to Failed and the reserved size to a dash, while the total size must
// stay readable.
TEST_F(ShowDeviceTest, FollowsStateSpareAndSpace) {
    // Builds a change that makes the drive a spare; type and list are copied into it. The length
    // of the list decides the words for a dedicated spare: {0, 1} is expected as Pooled and {1} as
    // Dedicated. A global spare stays Global even with two entries.
    const auto spare = [](EnumSpareType type, std::vector<std::int32_t> list) {
        return [=](HardDrive& d) {
            d.state = driveHotSpare;
            d.spareType = type;
            d.spareList = list;
        };
    };
    // Sets the size so that exactly the wanted number of sectors is left over: the sum starts with
    // the free sectors and adds those of each chunk. With sectors of 512 bytes, 3 * 1024 of them
    // are 1.5 MB and are shown as 1 MB, and 1024 are shown as 512 KB.
    const auto room = [](std::uint64_t unused) {
        return [=](HardDrive& d) {
            std::uint64_t used = unused;
            for (const Chunk* chunk : d.chunks) used += chunk->getNumSector();
            d.size = used;
        };
    };
    const struct {
        const char *label, *value;
        std::function<void(HardDrive&)> change;
    } cases[] = {
        {"State", "Pooled Hot-Spare", spare(spareDedicated, {0, 1})},
        {"State", "Dedicated Hot-Spare", spare(spareDedicated, {1})},
        {"State", "Global Hot-Spare", spare(spareGlobal, {0, 1})},
        {"Dedicated Spare for", "logical device 1", spare(spareDedicated, {1})},
        {"State", "Raw (Pass Through)", [](HardDrive& d) { d.rawDevice = true; }},
        {"State", "Raw (Vantix)", [](HardDrive& d) { d.rawDevice = true, d.state = driveRawVantix; }},
        {"Used Size", "-", [](HardDrive& d) { d.state = driveRaw; }},
        {"Transfer Speed", "Failed", [](HardDrive& d) { d.state = driveFailed; }},
        {"Reserved Size", "-", [](HardDrive& d) { d.state = driveFailed; }},
        {"Total Size", "953869 MB", [](HardDrive& d) { d.state = driveFailed; }},
        {"Unused Size", "1 MB", room(3 * 1024)},
        {"Unused Size", "512 KB", room(1024)},
        {"Reported Location", "Enclosure 0, Slot 2(Connector 0, Connector 1)",
         [](HardDrive& d) {
             // Two connectors lead to the drive, and both must be named behind the same slot.
             d.connectorIDVec = {0, 1};
         }},
        {"Reported Location", "Port Multiplier 2, Port 4",
         [](HardDrive& d) {
             // Without a slot the place is described by the port multiplier and its port. The next
             // row clears the slot alone and expects the connector and device number instead.
             d.slotID = kUnset;
             d.sataMultiplierPort = 2;
             d.sataPort = 4;
         }},
        {"Reported Location", "Connector 0, Device 2", [](HardDrive& d) { d.slotID = kUnset; }},
        {"Failed logical device segments", "True", [](HardDrive& d) { d.chunks.back()->chunkState = chunkInconsistent; }},
    };
    for (const auto& row : cases) {
        // Starts each row from the configuration as read, so that for example a failed state does
        // not reach the rows on space. The drive is fetched only after this call.
        run.library->getSystemConfig();
        row.change(drive(10));
        EXPECT_EQ(value(shownDrive(10), row.label), row.value) << row.label;
    }
}

TEST_F(ShowDeviceTest, ShowsAnEnclosure) {
    const std::string text = shown(printEnclosure, enclosure(0), -1);
    EXPECT_TRUE(text.starts_with("      Device #30\n         Device is an Enclosure services device\n")) << text;
    EXPECT_EQ(value(text, "Type"), "SES2");
    EXPECT_EQ(value(text, "Enclosure ID"), "0");
    // Only the length is checked: 16 characters, as many as a 64-bit address has in hexadecimal.
    EXPECT_EQ(value(text, "Expander SAS Address").size(), 16U) << text;
    EXPECT_NE(value(text, "Fan 1 status"), "-");
    EXPECT_EQ(value(text, "Fan 0 status"), "-");

    // Vendor and model decide which labels the display uses: with these two set, fans and power
    // supplies are looked up under other names than above. The serial number then joins the
    // enclosure ID in parentheses.
    enclosure(0).setVendor("ZUV");
    enclosure(0).setModel("ZUV JBOD 1");
    enclosure(0).setSerialNumber("S1");
    EXPECT_EQ(value(shown(printEnclosure, enclosure(0), -1), "Enclosure ID"), "0 (SysSN - S1)");
    // Both lookups read the text that the display one line above left in out.
    EXPECT_NE(value(out.text, "Power Supply Fan 0 left"), "-");
    EXPECT_NE(value(out.text, "Power supply 0 status"), "-");
}

TEST_F(ShowDeviceTest, WalksChannelsAndControllers) {
    const std::string all = shown(printSASPhysicalDevices, controller());
    // The heading and the line after it are searched as one text, so the number and the kind of
    // device must belong together.
    EXPECT_NE(all.find("      Device #0\n         Device is a Hard drive\n"), std::string::npos);
    EXPECT_NE(all.find("      Device #13\n         Device is an Enclosure services device\n"), std::string::npos);
    // A local channel that names the controller as its parent but is never handed to addChild, so
    // the controller's own channels stay as they were. Having no drives, it must print the closing
    // sentence instead of a list.
    SATAChannel empty(&controller(), 3, speedSata6, 4);
    EXPECT_EQ(shown(printChannel, controller(), empty),
              "   Channel #3:\n"
              "      Transfer Speed                        : SATA 6.0 Gb/s\n"
              "      No physical drives attached\n");
}

} // namespace
