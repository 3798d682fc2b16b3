// SES-2 enclosures: pages become elements, drives get their slots, and control pages select the right element.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

using Bytes = std::vector<unsigned char>;

Bytes& operator+=(Bytes& to, const Bytes& more) {
    to.insert(to.end(), more.begin(), more.end());
    return to;
}

// With its length in bytes 2 and 3.
Buffer pageOf(Bytes bytes) {
    bytes[2] = static_cast<unsigned char>((bytes.size() - 4) >> 8);
    bytes[3] = static_cast<unsigned char>(bytes.size() - 4);
    return Buffer(static_cast<std::uint32_t>(bytes.size()), bytes.data());
}

Bytes text(std::string value, std::size_t width) {
    value.resize(width, ' ');
    return Bytes(value.begin(), value.end());
}

struct Type {
    int type, elements;
};

Buffer configuration(const std::vector<Type>& types, const std::string& vendor = "ACME", const std::string& product = "Shelf",
                     unsigned char logicalID = 0xab, unsigned char wwn = 0) {
    Bytes page{1, 0, 0, 0, 9, 8, 7, 6, 0, 0, static_cast<unsigned char>(types.size()), 44};
    page += {0x50, 0, 0, 0, 0, 0, 0, logicalID};
    page += text(vendor, 8);
    page += text(product, 16);
    page += text("0001", 4);
    page += {wwn, 0, 0, 0, 0, 0, 0, 0};
    for (const Type& type : types) page += {static_cast<unsigned char>(type.type), static_cast<unsigned char>(type.elements), 0, 0};
    return pageOf(page);
}

// Each row is the status of one element; an overall status stands before the elements of each type.
Buffer statuses(const std::vector<std::vector<Bytes>>& types) {
    Bytes page(8);
    page[0] = 2;
    for (const auto& elements : types) {
        page += {0, 0, 0, 0};
        for (const Bytes& status : elements) page += status;
    }
    return pageOf(page);
}

Buffer descriptors(const std::vector<std::vector<std::string>>& types) {
    Bytes page(8);
    page[0] = 7;
    for (const auto& elements : types) {
        page += {0, 0, 0, 0};
        for (const std::string& name : elements) {
            page += {0, 0, 0, static_cast<unsigned char>(name.size())};
            page += text(name, name.size());
        }
    }
    return pageOf(page);
}

// The additional status of a SAS slot with one phy, whose address ends in `drive`; bay -1 leaves the element index out.
Bytes sasSlot(int bay, unsigned char drive) {
    Bytes slot = bay < 0 ? Bytes{0x06, 30, 1, 0} : Bytes{0x16, 34, 0, 3, 1, 0, 0, static_cast<unsigned char>(bay)};
    Bytes phy(28);
    phy[11] = 0xee;
    phy[12] = 0x50;
    phy[19] = drive;
    phy[20] = 4;
    return slot += phy;
}

class SentPages : public SES2EnclosureDevice {
public:
    using SES2EnclosureDevice::SES2EnclosureDevice;
    Ret sendDiagnosticPage(EnumSESPageCodes code, unsigned char* page, std::uint32_t length) override {
        EXPECT_EQ(code, 2);
        sent.assign(page, page + length);
        return Ret(0);
    }
    Bytes sent;
};

// A controller with one SAS channel, one drive on it (phy address ...01), and enclosures as a test adds them.
struct Shelf : testing::Test {
    TextSystem root;
    Adapter* adapter = new Adapter;
    Channel* channel = new SASChannel(adapter, 0, EnumSpeed{402});
    HardDrive* drive = new HardDrive;
    Shelf() {
        root.addChild(adapter);
        adapter->addChild(channel);
        channel->addChild(drive);
        auto* phy = new SASPhy;
        phy->SASaddress = "5000000000000001";
        drive->addChild(phy);
    }
    SentPages* addEnclosure(std::uint32_t id) {
        auto* enclosure = new SentPages(adapter, channel, id, "", "", "", "", EnumPhysicalDeviceState{}, "");
        channel->addChild(enclosure);
        return enclosure;
    }
};

TEST_F(Shelf, MakesElementsOfThePages) {
    SentPages* enclosure = addEnclosure(9);
    EXPECT_FALSE(enclosure->isSESDataValid());
    enclosure->setConfigurationPage(configuration({{3, 1}, {4, 2}, {23, 2}, {131, 1}, {6, 1}}));
    enclosure->setStatusPage(
        statuses({{{1, 3, 0xe8, 0}}, {{1, 0, 45, 0}, {1, 0, 0, 2}}, {{1, 0, 0, 0}, {5, 0, 0, 0}}, {{1, 0, 0, 0}}, {{1, 0, 0, 0x40}}}));
    enclosure->setElementDescriptorPage(descriptors({{"Fan"}, {"Front", "Back"}, {"Slot 00"}}));
    Bytes additional(8);
    additional[0] = 10;
    additional += {0x16, 14, 0, 0, 0, 0x40, 0, 0, 0x50, 0, 0, 0, 0, 0, 0, 9}; // of an expander
    additional += sasSlot(11, 2);
    additional += sasSlot(12, 1);
    enclosure->setDeviceElementStatusPage(pageOf(additional));
    enclosure->initSESData();

    EXPECT_TRUE(enclosure->isSESDataValid());
    EXPECT_STREQ(enclosure->getVendor(), "ACME");
    EXPECT_STREQ(enclosure->getModel(), "Shelf");
    EXPECT_STREQ(enclosure->getEnclosureLogicalID(), "50000000000000AB");
    EXPECT_EQ(enclosure->getMaximumSlots(), 2u);
    EXPECT_EQ(enclosure->getChildCount(), 6); // none for type 131
    EXPECT_EQ(enclosure->getFanSpeed(0), 10000u);
    EXPECT_EQ(enclosure->getFanSpeed(1), 6u);
    EXPECT_EQ(enclosure->getCelciusTemperature(0), 25);
    EXPECT_EQ(enclosure->getCelciusTemperature(1), std::int32_t(kUnset));
    EXPECT_TRUE(enclosure->isTempOutOfRange());
    EXPECT_EQ(enclosure->getSpeakerStatus(), std::uint32_t{alarmSilence});
    EXPECT_EQ(enclosure->getSESElement(2)->getDescriptor(), "Back");
    EXPECT_EQ(enclosure->getSESElement(3)->getDescriptor(), "Slot 00");
    EXPECT_EQ(enclosure->getSESElement(4)->getDescriptor(), ""); // the descriptors have run out

    const SESArrayDeviceSAS* slot = enclosure->getSESArrayDeviceSAS(1);
    ASSERT_TRUE(slot);
    EXPECT_EQ(slot->getBayNumber(), 12u);
    EXPECT_EQ(slot->getelementIndex(), 3u);
    ASSERT_EQ(slot->getNumSASPhys(), 1u);
    EXPECT_STREQ(slot->getSASPhy(0)->getSASAddress(), "5000000000000001");
    EXPECT_EQ(slot->getSASPhy(0)->getPhyID(), 4u);
    EXPECT_EQ(slot->getSASPhy(0)->getItemID(), 4u);
    EXPECT_EQ(slot->getPhy0()[7], 1);
    EXPECT_EQ(enclosure->getNumSASPhys(), 2u);

    enclosure->setHardDriveLocationMap(3);
    EXPECT_TRUE(enclosure->getUseSASArrayDeviceElementBayNumbers());
    EXPECT_EQ(drive->getSlotID(), 12u);
    EXPECT_EQ(drive->getEnclosureID(), 3u);
    EXPECT_EQ(enclosure->getSlotDescriptors(), (std::vector<std::uint32_t>{11, 12}));
    EXPECT_EQ(enclosure->getArrayDeviceIndexForDrive(drive), 1u);
    EXPECT_EQ(enclosure->getDeviceIndexForDrive(drive), kUnset);
}

TEST_F(Shelf, NumbersSlotsByDescriptorOrByOrder) {
    const struct {
        std::vector<std::string> names;
        std::uint32_t slot;
        bool byDescriptor;
    } cases[] = {
        {{"Slot 06", "Slot 07"}, 7, true}, {{"Bay 3 Disk #3", "Bay 4 Disk #3"}, 43, true}, {{"Slot 06", "Fan"}, 1, false}, {{}, 1, false}};
    std::uint32_t id = 10;
    for (const auto& c : cases) {
        SentPages* enclosure = addEnclosure(id++);
        enclosure->setConfigurationPage(configuration({{1, 2}}));
        enclosure->setStatusPage(statuses({{{1, 0, 0, 0}, {1, 0, 0, 0}}}));
        enclosure->setElementDescriptorPage(descriptors({c.names}));
        Bytes additional(8);
        additional[0] = 10;
        additional += sasSlot(-1, 2);
        additional += sasSlot(-1, 1);
        enclosure->setDeviceElementStatusPage(pageOf(additional));
        enclosure->initSESData();
        enclosure->setHardDriveLocationMap(id);
        EXPECT_EQ(drive->getSlotID(), c.slot);
        EXPECT_EQ(enclosure->getUseDeviceElementDescriptors(), c.byDescriptor);
        EXPECT_EQ(enclosure->getUseDeviceElementSlotAddresses(), !c.byDescriptor);
        EXPECT_EQ(enclosure->getSESDeviceSAS(0)->getBayNumber(), kUnset);
    }
}

TEST_F(Shelf, ADriveWithoutAnAddressIsNotInAnEmptySlot) {
    drive->getSASPhy(0)->SASaddress = "0000000000000000";
    SentPages* enclosure = addEnclosure(9);
    enclosure->setConfigurationPage(configuration({{23, 1}}));
    enclosure->setStatusPage(statuses({{{5, 0, 0, 0}}}));
    Bytes additional{10, 0, 0, 0, 0, 0, 0, 0, 0x16, 34, 0, 0, 1, 0, 0, 7};
    additional += Bytes(28);
    enclosure->setDeviceElementStatusPage(pageOf(additional));
    enclosure->initSESData();
    enclosure->setHardDriveLocationMap(3);
    EXPECT_EQ(enclosure->getSlotDescriptors(), std::vector<std::uint32_t>{7});
    EXPECT_EQ(drive->getSlotID(), kUnset);
    EXPECT_EQ(enclosure->getArrayDeviceIndexForDrive(drive), kUnset);
}

// A page that is cut off anywhere, or that promises more than it holds, is read up to its end.
TEST_F(Shelf, ShortPagesDoNoHarm) {
    Bytes additional(8);
    additional[0] = 10;
    additional += sasSlot(1, 1);
    const Buffer full[] = {configuration({{1, 200}, {3, 2}}), statuses({{{1, 0, 0, 0}}}), descriptors({{"Slot 1"}}), pageOf(additional)};
    for (std::uint32_t size = 0; size < 60; ++size) {
        SES2EnclosureDevice enclosure;
        const auto cut = [&](const Buffer& page) { return Buffer(std::min(size, page.Size()), page.CPtr()); };
        enclosure.setSupportedDiagnosticPages(cut(full[0]));
        enclosure.setConfigurationPage(size % 2 ? full[0] : cut(full[0]));
        enclosure.setStatusPage(cut(full[1]));
        enclosure.setElementDescriptorPage(cut(full[2]));
        enclosure.setDeviceElementStatusPage(cut(full[3]));
        enclosure.initSESData();
        EXPECT_LE(enclosure.getChildCount(), 1);
        enclosure.deleteAllChildren();
    }
    SES2EnclosureDevice enclosure;
    enclosure.setStatusPage(full[0]); // not that page
    EXPECT_FALSE(enclosure.getHavePage2());
}

TEST_F(Shelf, SelectsOneControlElement) {
    SentPages* enclosure = addEnclosure(9);
    enclosure->setConfigurationPage(configuration({{1, 2}, {14, 1}, {1, 2}, {6, 2}}));
    EXPECT_EQ(enclosure->setControlBytes(1, 2, 3, 4).getReturn(), retNotSupported); // no element yet
    const Bytes ok{1, 0, 0, 0};
    enclosure->setStatusPage(statuses({{ok, ok}, {ok}, {ok, ok}, {ok, ok}}));
    enclosure->initSESData();

    const auto expectOnly = [&](std::size_t at, const Bytes& bytes) {
        Bytes expected{2, 0, 0, 48, 9, 8, 7, 6};
        expected.resize(52);
        std::copy(bytes.begin(), bytes.end(), expected.begin() + at);
        EXPECT_EQ(enclosure->sent, expected);
    };
    // Positions: 8 + 4 for each element or overall element before it.
    enclosure->blinkElement(true, *enclosure->getSESDevice(1));
    expectOnly(16, {0x80, 0, 2, 0});
    enclosure->blinkElement(true, *enclosure->getSESDevice(3)); // in the second group of its type
    expectOnly(36, {0x80, 0, 2, 0});
    enclosure->blinkElement(false, *enclosure->getOtherSESElement(0));
    expectOnly(24, {0x80, 0, 0, 0});
    enclosure->setControlBytes(1, 2, 3, 4);
    expectOnly(24, {1, 2, 3, 4});
    enclosure->getSESDevice(0)->setControlBytes(5, 6, 7, 8);
    expectOnly(12, {5, 6, 7, 8});
    for (const auto& [state, bytes] : std::vector<std::pair<EnumAlarmState, Bytes>>{{alarmOn, {0x80, 0, 0, 0}},
                                                                                    {alarmOff, {0xa0, 0, 0, 0}},
                                                                                    {alarmSilence, {0x80, 0, 0, 0x40}},
                                                                                    {alarmTest, {0x80, 0, 0, 2}},
                                                                                    {alarmSoundStopped, {0x80, 0, 0, 0}}}) {
        EXPECT_EQ(enclosure->setAlarmState(state).getReturn(), 0);
        expectOnly(44, bytes);
    }
    SESElement stranger(0, "", 1);
    enclosure->blinkElement(true, stranger);
    expectOnly(8, {});
}

TEST_F(Shelf, KeysNameThePhysicalEnclosure) {
    const auto add = [&](std::uint32_t id, const char* vendor, unsigned char logicalID, unsigned char wwn) {
        SentPages* enclosure = addEnclosure(id);
        enclosure->setConfigurationPage(configuration({}, vendor, "ZUV JBOD 3", logicalID, wwn));
        return enclosure;
    };
    SentPages *a = add(1, "ZUV", 1, 7), *b = add(2, "ZUV", 2, 7), *c = add(3, "ZUV", 3, 0), *d = add(4, "ZUV", 4, 0),
              *e = add(5, "ACME", 5, 7);
    for (SentPages* enclosure : {a, b, c, d, e}) enclosure->makeEnclosureKey();
    EXPECT_STREQ(a->getEnclosureKey(), "0700000000000000");
    EXPECT_STREQ(b->getEnclosureKey(), a->getEnclosureKey());
    EXPECT_STREQ(c->getEnclosureKey(), "5000000000000003"); // a WWN of zeros joins nothing
    EXPECT_STREQ(e->getEnclosureKey(), "5000000000000005");

    SES2EnclosureDevice serial;
    serial.setConfigurationPage(configuration({}, "ZUV", "ZUV-JBOD-2"));
    Bytes strings(120, '9');
    strings[0] = 4;
    strings[108] = 0;
    serial.setStatusPage2(pageOf(strings));
    EXPECT_STREQ(serial.getSerialNumber(), "999");
}

TEST(SESElement, AlarmStatesAndSlotAddresses) {
    const struct {
        std::uint32_t status;
        EnumAlarmState state;
    } cases[] = {{1, alarmOn},           {0x21, alarmOff}, {0x40000001, alarmSilence}, {0x02000001, alarmTest},
                 {5, alarmNotAvailable}, {6, alarmOff}};
    for (const auto& c : cases) EXPECT_EQ(SESElement(c.status, "", 6).getStatus(), std::uint32_t(c.state)) << c.status;
    EXPECT_EQ(SESElement(0x21, "", 3).getStatus(), 0x21u);
    EXPECT_EQ(SESDevice(0x701, "", 15).getSlotAddress(), 7u);
    EXPECT_EQ(SESDevice(0x706, "", 15).getSlotAddress(), 7u);
    EXPECT_EQ(SESDevice(6, "", 15).getSlotAddress(), kUnset);
    EXPECT_FALSE(SESDevice(6, "", 15).isInstanceOf("RaidObject"));
}

TEST_F(Shelf, ElementsComeBackFromADocument) {
    SentPages* enclosure = addEnclosure(9);
    auto* slot = new SESArrayDeviceSAS(0x701, "Slot <1>", true, true, false, 5, EnumSESAdditionalElementDescriptorTypes{1}, 8, 1);
    enclosure->addChild(slot);
    slot->addChild(new SASPhy);
    enclosure->addChild(new SESDevice(1, "", 15));
    enclosure->addChild(new SESDeviceSAS(1, "", false, false, false, kUnset, {}, kUnset, 0));
    const auto back = treeFrom(fullTree(root));
    const SES2EnclosureDevice* read = back->getAdapter(0)->getSES2EnclosureDevice(0);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->getAdapter(), back->getAdapter(0));
    const SESArrayDeviceSAS* readSlot = read->getSESArrayDeviceSAS(0);
    ASSERT_TRUE(readSlot);
    EXPECT_EQ(readSlot->getStatus(), 0x701u);
    EXPECT_EQ(readSlot->getDescriptor(), "Slot <1>");
    EXPECT_EQ(readSlot->getType(), 23);
    EXPECT_TRUE(readSlot->isNotAllPhys() && readSlot->isEIP());
    EXPECT_EQ(readSlot->getBayNumber(), 8u);
    EXPECT_EQ(readSlot->getNumSASPhys(), 1u);
    EXPECT_EQ(read->getSESDevice(1), nullptr); // a plain slot comes back as a plain element
    EXPECT_STREQ(read->getOtherSESElement(0)->typeName(), "SESElement");
    EXPECT_EQ(read->getSESDeviceSAS(0)->getelementIndex(), kUnset);
}

} // namespace
