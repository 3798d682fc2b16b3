// Controllers: limits, filing of what is added below them, and their element in a configuration document.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/OtherDevices.h"
#include "RaidModel/Interface/SASConnector.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(Adapter, HasExtendedLimitsOnlyWhenTheyAreValid) {
    Adapter controller;
    // Every slot gets 100 plus its number, so an answer such as 107 shows that it came from this
    // table and from which slot.
    for (int limit = 0; limit < 32; ++limit) controller.setLimit(static_cast<Limit>(limit), 100 + limit);
    controller.maxSimpleVolumes = 12;
    controller.maxRaid0PerAdapter = 13;
    controller.maxArraysPerDrive = 29;
    // Limits 12 and 13 exist only as extended ones and are otherwise 0, while 29 falls back to 4.
    // Others, such as 0 and 8, give 0 either way although their slots were filled.
    constexpr struct {
        int limit, basic, extended;
    } kCases[] = {{0, 0, 0},  {1, 101, 101}, {2, 102, 102}, {7, 107, 107}, {8, 0, 0},   {10, 110, 110},
                  {11, 0, 0}, {12, 0, 12},   {13, 0, 13},   {28, 0, 0},    {29, 4, 29}, {30, 0, 0}};
    for (const auto& c : kCases) {
        // Version 1 makes the extended fields count; with version 2 they are ignored although they
        // are filled.
        controller.extendedLimitVersion = 2;
        EXPECT_EQ(controller.getLimit(static_cast<Limit>(c.limit)), c.basic) << c.limit;
        controller.extendedLimitVersion = 1;
        EXPECT_EQ(controller.getLimit(static_cast<Limit>(c.limit)), c.extended) << c.limit;
    }
}

TEST(Adapter, TypeDecidesTheLibraryType) {
    constexpr int kCases[][2] = {{1280, 9}, {17, 5}, {18, 0}, {32, 5}, {258, 6}, {768, 10}, {0, 0}};
    for (const auto& [type, library] : kCases)
        EXPECT_EQ(Adapter(type, 0, {}, "", "", "", 0, false, 0, 0, 0, 0, 0, 0, 0).getStorLibType(), library) << type;
}

TEST(Adapter, FilesWhatIsAddedBelowIt) {
    Adapter controller(1280, 4, {}, nullptr, "F", "D", 0, false, 0, 0, 0, 0, 0, 0, 0);
    auto* channel = new SASChannel(&controller, 0, EnumSpeed{kUnset});
    auto *drive = new HardDrive, *late = new HardDrive;
    auto* tape = new TapeDrive;
    // This drive hangs below the channel before the controller gets the channel; the tape and the
    // other drive come afterwards. Both ways must lead into the controller's lists.
    channel->addChild(drive);
    controller.addChild(channel);
    channel->addChild(tape);
    channel->addChild(late);
    for (std::uint32_t lane = 0; lane < 4; ++lane) {
        auto* connector = new SASConnector;
        connector->connectorID = 1;
        connector->laneID = lane;
        connector->bRAIDCapable = lane % 2;
        connector->functionalMode = 1;
        controller.addChild(connector);
    }
    EXPECT_EQ(controller.getSASChannel(0), channel);
    EXPECT_EQ(controller.getSATAChannel(0), nullptr);
    EXPECT_THAT(controller.getAllHardDrives(), ElementsAre(drive, late));
    // Here all devices count in the order of their arrival, so the tape is number 1. The next line
    // leaves out the hard drives, which makes it number 0.
    EXPECT_EQ(controller.getPhysicalDevice(1), tape);
    EXPECT_EQ(controller.getOtherPhysicalDevice(0), tape);
    EXPECT_EQ(drive->getAdapterID(), 4u);
    EXPECT_EQ(drive->getStorLibType(), storLibQor);

    // There is one bit for each lane: lanes 1 and 3 can do RAID, which gives 2 + 8 = 0x0a. A
    // connector that does not exist gives 0.
    EXPECT_EQ(controller.getConnectorRAIDCapability(1), 0x0a);
    EXPECT_EQ(controller.getConnectorRAIDCapability(2), 0);
    EXPECT_EQ(controller.getConnectorFuncMode(1), 1);
    // One lane with a different mode is enough to make the mode of the whole connector 0.
    controller.getSASConnector(2)->functionalMode = 0;
    EXPECT_EQ(controller.getConnectorFuncMode(1), 0);

    controller.features = std::make_unique<AdapterFeatures>();
    controller.setFeature(featRaid6, 1);
    controller.maxArrays = 5;
    EXPECT_TRUE(controller.isRedundantRaidLevelSupported());
    // The copy constructor takes over values such as maxArrays, but neither the capabilities nor
    // the hard drives, and the comparison disregards both. Assignment differs: it leaves maxArrays
    // at 0.
    Adapter copy(controller), assigned;
    EXPECT_TRUE(copy == controller);
    EXPECT_FALSE(copy.isRedundantRaidLevelSupported());
    EXPECT_EQ(copy.getNumHardDrives(), 0u);
    EXPECT_EQ(copy.maxArrays, 5);
    assigned = controller;
    EXPECT_EQ(assigned.maxArrays, 0);
    assigned.firmwareVersion = "G";
    EXPECT_TRUE(assigned != controller);
    controller.deleteAllChildren();
}

TEST(Adapter, WritesSettingsOfItsCapabilitiesForASavedConfiguration) {
    struct : Adapter {
        bool isLive() const override { return true; }
    } controller;
    controller.features = std::make_unique<AdapterFeatures>();
    // Each pass starts with an empty table, so that the setting is first seen to be absent, and
    // puts in a new one for the next pass.
    for (const char* name : {"dirtyPageThresholdValue", "ddrCachePreservationEnabled", "copyBackEnabled"}) {
        EXPECT_THAT(userForm(controller), Not(HasSubstr(name)));
        controller.setFeature(featTessel3Supported, 1);
        controller.setFeature(featDDRCachePreservation, 1);
        controller.setFeature(featCopyBack, 1);
        EXPECT_THAT(userForm(controller), HasSubstr(name));
        controller.features = std::make_unique<AdapterFeatures>();
    }
    // The table is empty again at this point: the full form writes the setting even without the
    // capability. The user's form writes failover without any capability, too.
    EXPECT_THAT(fullForm(controller), HasSubstr("copyBackEnabled"));
    EXPECT_THAT(userForm(controller), HasSubstr(R"(automaticFailOver="true")"));
}

// The texts go into the document as they are, so special characters must already be escaped.
// Callers have to keep the returned System for as long as they use a controller from it.
std::unique_ptr<System> controllerWith(const std::string& attributes, const std::string& children = "") {
    return treeFrom("<System><Controller " + attributes + ">" + children + "</Controller></System>");
}

TEST(AdapterReader, KeepsDefaultsOfAbsentAttributes) {
    const auto system = controllerWith("");
    const Adapter& controller = *system->getAdapter(0);
    EXPECT_TRUE(controller.IsAutoFailoverEnabled());
    EXPECT_EQ(controller.getBatStatus(), 1);
    EXPECT_FALSE(controller.attributes.Exists("alarmState"));
    // Without any capability a simple volume on one drive is still listed, but it cannot be turned
    // into anything.
    ASSERT_EQ(controller.raidSupportList.size(), 1u);
    EXPECT_EQ(controller.raidSupportList[0].raidLevel, raidLevelSimpleVolume);
    EXPECT_EQ(controller.raidSupportList[0].maxMembers, 1);
    EXPECT_TRUE(controller.raidSupportList[0].targetLevels.empty());
}

TEST(AdapterReader, TakesEveryFormOfASetting) {
    // Where both names are present, automaticFailOver decides. The word "false" turns failover
    // off, but "no" leaves it on. Preservation accepts "true" and "Enabled" but not "yes", and a
    // priority of 3 is read as 0.
    constexpr struct {
        const char* attributes;
        bool failover, preservation;
        int priority;
    } kCases[] = {
        {R"(autoFailoverEnabled="false" ddrCachePreservationEnabled="true" defaultLDTaskPriority="2")", false, true, 2},
        {R"(autoFailoverEnabled="true" automaticFailOver="false" ddrCachePreservationEnabled="Enabled")", false, true, 0},
        {R"(automaticFailOver="no" ddrCachePreservationEnabled="yes" defaultLDTaskPriority="3")", true, false, 0},
    };
    for (const auto& c : kCases) {
        const auto system = controllerWith(c.attributes);
        const Adapter& controller = *system->getAdapter(0);
        EXPECT_EQ(controller.IsAutoFailoverEnabled(), c.failover) << c.attributes;
        EXPECT_EQ(controller.IsDDRCachePreservationEnabled(), c.preservation) << c.attributes;
        EXPECT_EQ(controller.getDefaultLDTaskPriority(), c.priority) << c.attributes;
    }
    // The written storlibType wins over the 9 that type 1280 alone would give. The BIOS version is
    // cut to 31 characters, the decoded "<" and 30 digits. Of 257 days only the low eight bits
    // remain: 257 - 256 = 1.
    const auto system = controllerWith(R"(controllerType="1280" storlibType="5" tesselBgCheckEnabled="true" dirtyPageThresholdValue="40"
        biosVersion="&lt;1234567890123456789012345678901234567890" pmStayAwakeDays="257")");
    const Adapter& controller = *system->getAdapter(0);
    EXPECT_EQ(controller.getStorLibType(), 5);
    EXPECT_TRUE(controller.isTesselBgCheckEnabled());
    EXPECT_EQ(controller.getDirtyPageThresholdValue(), 40u);
    EXPECT_STREQ(controller.getBiosVersion(), "<123456789012345678901234567890");
    EXPECT_EQ(controller.getPMStayAwakeDays(), 1);
}

TEST(AdapterReader, ReadsTheNamesOfOnBoardExpanders) {
    constexpr const char* kFirst = "0102030405060708";
    constexpr const char* kSecond = "f0f1f2f3f4f5f6f7";
    const std::string both = std::string(kFirst) + "," + kSecond;
    // At most two names are kept: the third is dropped, and a single one is written without a
    // comma.
    for (const auto& [text, written] : {std::pair(both + ",1111111111111111", both), std::pair(std::string(kFirst), std::string(kFirst))}) {
        const auto system = controllerWith("onBoardExpanders=\"" + text + "\"");
        EXPECT_THAT(fullForm(*system->getAdapter(0)), HasSubstr(" onBoardExpanders=\"" + written + "\""));
    }
    const auto system = controllerWith(R"(onBoardExpanders="")");
    EXPECT_THAT(fullForm(*system->getAdapter(0)), Not(HasSubstr("onBoardExpanders")));
}

TEST(AdapterReader, ListsWhatItCanDoWithEachLevel) {
    const auto system = controllerWith(R"(minStripeSize="2" maxStripeSize="5" maxDedicatedSparesPerLogicalDrive="8"
        featRaid0="1" maxRaid0Members="16" featExpandRaid0="1" featMorphRaid0ToRaid5="1" featMorphRaid0ToRaid5EE="1"
        featRaid5EE="1" maxRaid5Members="16" maxRaid5EEMembers="12" featMorphRaid5EEToRaid5="1" featMorphRaid5EEToRaid5EE="1"
        featRaid6="1" featMorphRaid6ToRaid5EE="1" featMorphRaid6ToRaid60="1" featExpandSimpleVolume="1")");
    const auto& list = system->getAdapter(0)->raidSupportList;
    ASSERT_EQ(list.size(), 4u);
    const auto expect = [&](int i, int level, std::vector<int> numbers, std::vector<int> targets) {
        const RaidSupportInfo& r = list[i];
        EXPECT_EQ(r.raidLevel, level);
        EXPECT_EQ((std::vector{r.minStripeSize, r.maxStripeSize, r.minMembers, r.maxMembers, r.maxDedicatedSpares}), numbers) << level;
        EXPECT_EQ(std::vector<int>(r.targetLevels.begin(), r.targetLevels.end()), targets) << level;
    };
    // The order of the targets counts. An expansion makes a level its own target, as 0 for RAID 0.
    // RAID 5 is a target but has no entry, because featRaid5 itself is absent. Levels without
    // redundancy get no dedicated spares, and the most members for RAID 6 are 0 because no
    // attribute tells them.
    expect(0, 0, {2, 5, 2, 16, 0}, {0, 7, 5});
    expect(1, 15, {1, 1, 1, 1, 0}, {15});
    expect(2, 7, {2, 5, 3, 16, 8}, {5, 7});
    expect(3, 16, {2, 5, 4, 0, 8}, {17});
}

TEST(AdapterReader, LinksDedicatedSparesToTheirLogicalDrives) {
    // The logical drive comes after the drives that name it, and inside an unknown element, so the
    // links can be made only when it has been read as well. Number 9 does not exist: it is dropped
    // from the first drive's list and leaves the third drive with none. The drive in the second
    // channel is not counted.
    const auto system = controllerWith(R"(controllerID="1")", R"(
        <Channel typeName="QorSASChannel" channelID="0">
            <HardDrive deviceID="1" size="1000" spareType="2" assignedTo="3,9"/>
            <HardDrive deviceID="2" size="1000" spareType="1" assignedTo="3"/>
            <HardDrive deviceID="3" size="1000" spareType="2" assignedTo="9"/>
        </Channel>
        <Channel typeName="Channel"><HardDrive deviceID="4"/></Channel>
        <Unknown><LogicalDrive logicalDriveID="3"/></Unknown>)");
    Adapter& controller = *system->getAdapter(0);
    ASSERT_EQ(controller.getNumHardDrives(), 3u);
    LogicalDrive* logicalDrive = controller.getLogicalDrive(0);
    ASSERT_TRUE(logicalDrive);
    EXPECT_THAT(controller.getHardDrive(0)->getNumAssignedLogical(), ElementsAre(logicalDrive));
    EXPECT_THAT(logicalDrive->getAssignedSpareVector(), ElementsAre(controller.getHardDrive(0)));
    EXPECT_EQ(controller.getHardDrive(1)->getNumAssignedLogical().size(), 1u); // a bare number still
    // With spareType 1 the number is not replaced by a pointer to the logical drive, so this entry
    // may be compared but not followed.
    EXPECT_NE(controller.getHardDrive(1)->getAssignedLogicalDrive(0), logicalDrive);
    EXPECT_TRUE(controller.getHardDrive(2)->getNumAssignedLogical().empty());
}
