// SAF-TE enclosures: their pages, their items, and both read back from a document.
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Enclosure.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

// Makes a configuration page from four counts and lets the SafteConfig read it as it would a
// device's page. The counts decide how a status page is divided, so the status tests need a
// matching configuration first. The enclosure tests then check when the pages are consulted, how
// items register and number themselves, and what a document brings back. The last one breaks off
// reading in the middle of an enclosure and counts the objects left.
SafteConfig configOf(unsigned char fans, unsigned char supplies, unsigned char slots, unsigned char sensors) {
    SAFTE_CONFIG page{};
    page.fanCount = fans;
    page.powerSupplyCount = supplies;
    page.slotCount = slots;
    page.tempSensorCount = sensors;
    // With this byte set and the other reserved bytes zero, isCelsius gives true.
    page.reserved[0] = 0x80;
    SafteConfig config;
    config.initFieldsFromData(&page);
    return config;
}

TEST(SafteStatus, PassesOverPartsThatItDoesNotKeep) {
    const SafteConfig config = configOf(40, 1, 2, 1);
    EXPECT_TRUE(config.isCelsius());
    // The length follows from the counts: 40 fans, 1 supply, 2 slots, door lock, speaker, 1
    // sensor, two flag bytes and a trailing byte make 49.
    ASSERT_EQ(config.getStatusLength(), 49u);
    std::string page(40, '\1');
    // The length 9 is given because the text contains a zero byte, at which a plain C string would
    // end.
    page += std::string("\x10\x07\x08\x02\x01\x23\x00\x04\x05", 9);
    SafteStatus status;
    status.initFieldsFromData(&config, page.data());
    // Entry 31 is the last fan kept, though the page lists 40. The reader must still step over the
    // other eight, or the supply would get a fan's 1 and not 0x10.
    EXPECT_EQ(status.fanStatus[31], 1);
    EXPECT_EQ(status.powerSupplyStatus[0], 0x10);
    EXPECT_EQ(status.getSlotNumberFromDeviceID(8), 1u);
    EXPECT_EQ(status.doorLock, 2);
    EXPECT_EQ(status.temperature[0], 0x23);
    EXPECT_EQ(status.tempFlags2, 4);
    EXPECT_EQ(status.trailing, 5);
    // In the text, fan31 is followed directly by the supply, so the fans that were passed over do
    // not appear. The sensor's 0x23 is written as 35.
    const std::string text = fullTree(status);
    EXPECT_NE(text.find("fan31=\"1\" powerSupply0=\"16\" slot0=\"7\" slot1=\"8\" doorLock=\"2\" speaker=\"1\" tempSensor0=\"35\""),
              std::string::npos);
}

TEST(SafteStatus, ClearedTellsNothing) {
    const SafteStatus status;
    // Cleared slots hold 255. Asking for that ID gives 0, so 0 alone does not prove that a device
    // was found.
    EXPECT_EQ(status.getSlotNumberFromDeviceID(255), 0u);
    // Slots run from 0 to 63; 64 and -1 are the nearest numbers outside.
    EXPECT_EQ(status.getDeviceIDFromSlotNumber(64), kUnset);
    EXPECT_EQ(status.getDeviceIDFromSlotNumber(-1), kUnset);
    const std::string text = fullTree(status);
    EXPECT_NE(text.find("slot63=\"255\""), std::string::npos);
    EXPECT_NE(text.find("tempSensor31=\"0\""), std::string::npos);
}

TEST(Enclosure, AnswersOnlyWithValidData) {
    Enclosure enclosure;
    // Both pages are filled in while safteDataValid is still false. The getters must then answer
    // 0, 128 and false, whatever the pages say.
    enclosure.safteConfig = std::make_unique<SafteConfig>(configOf(32, 2, 0, 0));
    enclosure.safteStatus = std::make_unique<SafteStatus>();
    enclosure.safteStatus->fanStatus[31] = 1;
    enclosure.safteStatus->tempFlags2 = 1;
    EXPECT_EQ(enclosure.getFanCount(), 0);
    EXPECT_EQ(enclosure.getFanStatus(31), 128u);
    EXPECT_FALSE(enclosure.isTempOutOfRange());
    enclosure.safteDataValid = true;
    EXPECT_EQ(enclosure.getFanCount(), 32);
    EXPECT_EQ(enclosure.getPowerSupplyCount(), 2);
    EXPECT_EQ(enclosure.getFanStatus(31), 1u);
    // Even with valid data, an index beyond the last fan gives 128, the same answer as for no
    // data.
    EXPECT_EQ(enclosure.getFanStatus(32), 128u);
    EXPECT_TRUE(enclosure.isTempOutOfRange());
    // A copied enclosure starts without the configuration page.
    EXPECT_EQ(Enclosure(enclosure).getSafteConfig(), nullptr);
}

TEST(Enclosure, NumbersAndFilesItsItems) {
    Enclosure enclosure;
    enclosure.addChild(new SafteConfig);
    new SafteFan(&enclosure, SafteFan::operational, 0);
    auto* fan = new SafteFan(&enclosure, SafteFan::malfunctioning, 1);
    // The cast makes a type with no class of its own here; such an item is filed under otherItems.
    new EnclosureItem(&enclosure, EnclosureItem::ITEM_TYPE{9}, 0);
    auto* slot = new SafteSlot(&enclosure, 4, 5, 0);
    auto* sensor = new SafteTempSensor(&enclosure, 0, false, 0);
    // The same fan has item ID 2 but index 1 in getEnclosureItem, so the two numbers must not be
    // exchanged.
    EXPECT_EQ(fan->getItemID(), 2u);
    EXPECT_EQ(enclosure.getSafteFan(1), fan);
    EXPECT_EQ(enclosure.getEnclosureItem(1), fan);
    EXPECT_EQ(enclosure.getSafteSlot(0), slot);
    EXPECT_EQ(enclosure.otherItems.size(), 1u);
    EXPECT_EQ(enclosure.getSaftePowerSupply(0), nullptr);
    // The flags are 5, binary 101. The middle bit is clear, hence not ready for insertion or
    // removal; the test below uses 3, binary 011, and is.
    EXPECT_TRUE(slot->getDeviceInserted() && slot->getPreparedForOperation() && !slot->getReadyForInsertionRemoval());
    // setTemperature does not take the number that getTemperature returns: 5 reads back as -5.
    sensor->setTemperature(5);
    EXPECT_EQ(sensor->getTemperature(), -5);
    // Deletes the items made with new above; the enclosure itself lives on the stack.
    enclosure.deleteAllChildren();
}

TEST(Enclosure, ComesBackFromADocument) {
    Enclosure enclosure;
    enclosure.addChild(new SafteConfig(configOf(1, 1, 1, 3)));
    auto* supply = new SaftePowerSupply(&enclosure, SaftePowerSupply::notPresent, 0);
    auto* info = new ZamFruInfo;
    info->setPartNum("P1");
    info->setVendor("A&B");
    info->setType("PSU");
    supply->setZamFruInfo(info);
    new SafteFan(&enclosure, SafteFan::malfunctioning, 0);
    new SafteSlot(&enclosure, 6, 3, 0);
    new SafteTempSensor(&enclosure, -4, true, 0);
    const std::string text = fullTree(enclosure);
    // The text has been taken already, so the originals can go, and everything checked below comes
    // from the document alone.
    enclosure.deleteAllChildren();

    // An enclosure is read only as part of a channel, so its text is wrapped in the elements above
    // it.
    const auto root =
        treeFrom("<System><Controller><Channel typeName=\"SCSIChannel\" channelID=\"1\">" + text + "</Channel></Controller></System>");
    const Enclosure* back = root->getAdapter(0)->getEnclosure(0);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->getChannel(), root->getAdapter(0)->getChannel(0));
    EXPECT_EQ(back->getAdapter(), root->getAdapter(0));
    // Configuration, supply, fan, slot and sensor make five. The supply's label belongs to the
    // supply and is not counted.
    ASSERT_EQ(back->getChildCount(), 5);
    // The cast relies on the configuration being the first child, as it was when written.
    EXPECT_EQ(static_cast<SafteConfig*>(back->getChild(0))->getTempSensorCount(), 3);
    EXPECT_EQ(back->getSaftePowerSupply(0)->getPowerSupplyStatus(), SaftePowerSupply::notPresent);
    const ZamFruInfo* read = back->getSaftePowerSupply(0)->getZamFruInfo();
    ASSERT_TRUE(read);
    EXPECT_STREQ(read->getPartNum(), "P1");
    EXPECT_STREQ(read->getVendor(), "A&B");
    EXPECT_STREQ(read->getType(), "PSU");
    EXPECT_EQ(back->getSafteFan(0)->getFanStatus(), SafteFan::malfunctioning);
    EXPECT_EQ(back->getSafteFan(0)->getZamFruInfo(), nullptr);
    EXPECT_EQ(back->getSafteSlot(0)->getScsiID(), 6u);
    EXPECT_TRUE(back->getSafteSlot(0)->getReadyForInsertionRemoval());
    EXPECT_EQ(back->getSafteTempSensor(0)->getTemperature(), -4);
    EXPECT_TRUE(back->getSafteTempSensor(0)->getOutOfRange());
}

// An item whose element is malformed must not stay in the enclosure that is about to be thrown away.
TEST(Enclosure, MalformedItemLeavesNothing) {
    // Taken before reading. The first fan is complete when the second, with its unquoted value,
    // makes the parser throw, so the fan, enclosure, channel and controller must all be gone
    // again.
    const std::uint32_t living = globalRaidObjectCounter;
    EXPECT_THROW(
        treeFrom("<System><Controller><Channel typeName=\"SASChannel\"><Enclosure deviceID=\"1\"><Fan fanStatus=\"1\"/><Fan fanStatus=1/>"),
        SimpleXmlException);
    EXPECT_EQ(globalRaidObjectCounter, living);
}

} // namespace
