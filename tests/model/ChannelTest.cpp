// Channels with their devices, SAS phys and SAS connectors, built by hand and read back.
#include <gtest/gtest.h>

#include <string>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SASPhy.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

// Builds the text of a document with one controller and one channel whose class depends on the
// given type name. The channel tests read such texts back through treeFrom and ask the controller
// for its channel by kind, then check the devices sorted beneath it. Other tests copy and compare
// channels, or write one from memory. The phy and connector tests do the same for objects directly
// under a controller, with attributes that are missing, too long or too large.
std::string channelWith(const char* typeName) {
    return std::string("<System><Controller controllerID=\"0\"><Channel typeName=\"") + typeName +
           R"(" channelID="2" transferSpeed="402" channelType="4" ports="6" initiatorID="7">
              <HardDrive deviceID="5"><SASPhy phyID="1"/></HardDrive>
              <SESEnclosureDevice deviceID="6"/><TapeDrive deviceID="7"/><Scanner deviceID="8"/></Channel></Controller></System>)";
}

TEST(Channel, ReadsItsDevicesByKind) {
    const auto root = treeFrom(channelWith("QorSASChannel"));
    const Adapter* adapter = root->getAdapter(0);
    const Channel* channel = adapter->getSASChannel(0);
    ASSERT_TRUE(channel);
    EXPECT_EQ(channel->getAdapter(), adapter);
    EXPECT_EQ(channel->getTransferSpeed(), 402);
    // The hard drive, enclosure, tape drive and scanner make four children. All four are in
    // physicalDevices too, and the narrower lists split them as 1 + 1 + 2.
    EXPECT_EQ(channel->getChildCount(), 4);
    ASSERT_EQ(channel->physicalDevices.size(), 4u);
    EXPECT_EQ(channel->hardDrives.size(), 1u);
    EXPECT_EQ(channel->ses2EnclosureDevices.size(), 1u);
    EXPECT_EQ(channel->otherPhysicalDevices.size(), 2u);
    EXPECT_EQ(channel->getHardDrive(1), nullptr);
    // Neither the drive's element nor the phy's has a channelID. Both answer 2 because they stand
    // below channel 2 in the tree.
    EXPECT_EQ(channel->getHardDrive(0)->getChannelID(), 2u);
    EXPECT_EQ(channel->getHardDrive(0)->getSASPhy(0)->getChannelID(), 2u);
}

TEST(Channel, OnlySASChannelsHaveSES2Enclosures) {
    const auto sata = treeFrom(channelWith("QorSATAChannel"));
    ASSERT_TRUE(sata->getAdapter(0)->getSATAChannel(0));
    EXPECT_EQ(sata->getAdapter(0)->getSATAChannel(0)->getPortCount(), 6u);
    // The text has four devices, but only a SAS channel keeps the SESEnclosureDevice, so three are
    // left here and in the SCSI case.
    EXPECT_EQ(sata->getAdapter(0)->getSATAChannel(0)->getChildCount(), 3);
    const auto scsi = treeFrom(channelWith("SCSIChannel"));
    ASSERT_TRUE(scsi->getAdapter(0)->getSCSIChannel(0));
    EXPECT_EQ(scsi->getAdapter(0)->getSCSIChannel(0)->getInitiatorID(), 7u);
    EXPECT_EQ(scsi->getAdapter(0)->getSCSIChannel(0)->getChildCount(), 3);
    // The bare type name Channel has no reader, so the controller ends up without a channel.
    EXPECT_EQ(treeFrom(channelWith("Channel"))->getAdapter(0)->getChannel(0), nullptr);
}

TEST(Channel, WritesItsKind) {
    const std::string base = "typeName=\"SATAChannel\" attachmentType=\"none\" channelID=\"1\" ";
    // The speed 302 is written twice, as transferSpeed and as channelSpeed.
    EXPECT_EQ(fullTree(SATAChannel(nullptr, 1, EnumSpeed{302}, 4)),
              "<Channel " + base + "transferSpeed=\"302\" channelSpeed=\"302\" channelType=\"1\" type=\"sata\" ports=\"4\"/>\n");
    // isInstanceOf knows this class as SasChannel, while documents spell the typeName SASChannel.
    EXPECT_TRUE(SASChannel().isInstanceOf("SasChannel"));
    EXPECT_FALSE(SASChannel().isInstanceOf("SATAChannel"));
    EXPECT_TRUE(SASChannel().isInstanceOf("RaidObject"));
}

TEST(Channel, CopiesStartWithoutDevices) {
    const auto root = treeFrom(channelWith("SASChannel"));
    const SASChannel* channel = root->getAdapter(0)->getSASChannel(0);
    const SASChannel copy(*channel);
    // Equality ignores children and parent: the copy has neither and still equals its source.
    EXPECT_TRUE(copy == *channel);
    EXPECT_EQ(copy.getChildCount(), 0);
    EXPECT_EQ(copy.getPhysicalDevice(0), nullptr);
    EXPECT_EQ(copy.getParent(), nullptr);
    // Adapter and channel ID are those of the source, but the speed is 403 against 402, so the two
    // differ until the assignment.
    SASChannel other(root->getAdapter(0), 2, EnumSpeed{403});
    EXPECT_FALSE(other == *channel);
    other = *channel;
    EXPECT_TRUE(other == *channel);
}

TEST(SASPhy, ReadsEveryFieldOrItsNeutralValue) {
    const auto root = treeFrom(R"(<System><Controller>
        <SASPhy phyID="3" SASaddress="0123456789012345678901234567890123456789" initiatorProtocols="258"
                virtualPhy="true" hwMaxPhyLinkRate="9"/>
        <SASPhy/></Controller></System>)");
    const auto phys = root->getSASPhys();
    ASSERT_EQ(phys.size(), 2u);
    EXPECT_EQ(phys[0]->getPhyID(), 3u);
    // The text has 40 digits; the phy keeps the first 31 characters and drops the rest.
    EXPECT_STREQ(phys[0]->getSASAddress(), "0123456789012345678901234567890");
    // The value is kept in one byte: 258 - 256 = 2.
    EXPECT_EQ(phys[0]->initiatorProtocols, 2);
    EXPECT_TRUE(phys[0]->virtualPhy);
    EXPECT_EQ(phys[0]->hwMaxPhyLinkRate, 9);
    // A missing number reads as kUnset, which a real ID of 0 cannot be confused with; a missing
    // address reads as the empty string.
    EXPECT_EQ(phys[1]->getPhyID(), kUnset);
    EXPECT_STREQ(phys[1]->getSASAddress(), "");

    const SASPhy copy(*phys[0]);
    EXPECT_EQ(copy.getPhyID(), 3u);
    // The adapter ID comes from the place in the tree, which a copy does not take over.
    EXPECT_EQ(copy.getAdapterID(), kUnset);
    EXPECT_STREQ(copy.getSASAddress(), phys[0]->getSASAddress());
}

TEST(SASConnector, KeepsPlaceButNotMode) {
    SASConnector lane;
    lane.connectorType = 3;
    lane.laneID = 1;
    // The name holds characters with a meaning in XML, so it survives only if writing escapes them
    // and reading undoes that.
    lane.connectorName = "CN0 & <1>";
    lane.bRAIDCapable = lane.bHBACapable = true;
    lane.functionalMode = 1;
    const auto root = treeFrom("<System><Controller>" + fullTree(lane) + "</Controller></System>");
    const SASConnector* back = root->getAdapter(0)->getSASConnector(0);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->connectorType, 3u);
    EXPECT_EQ(back->getLaneID(), 1u);
    EXPECT_STREQ(back->connectorName.c_str(), "CN0 & <1>");
    // All three were set before writing, yet they read back as false and 0. Connector type, lane
    // and name do survive the document.
    EXPECT_FALSE(back->isRAIDCapable() || back->isHBACapable() || back->getFunctionalMode());
}

} // namespace
