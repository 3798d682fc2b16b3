// Logical drives: merging of states, relations to drives and segments, and their element in a configuration document.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(LogicalDrive, KeepsTheWorstOfTheReportedStates) {
    constexpr struct {
        int present, reported, merged;
    } kCases[] = {
        {2, 3, 3},  {4, 3, 6},  {5, 3, 7},  {6, 3, 6},   {1, 3, 1},   {8, 3, 3},   {2, 4, 4},   {3, 4, 6},    {8, 4, 9}, {1, 4, 1},
        {2, 5, 5},  {3, 5, 7},  {8, 5, 10}, {3, 8, 3},   {0, 8, 8},   {2, 8, 8},   {10, 1, 1},  {3, 2, 3},    {3, 0, 3}, {2, 9, 2},
        {1, 11, 1}, {1, 12, 1}, {1, 13, 1}, {3, 11, 11}, {2, 12, 12}, {8, 13, 13}, {3, 13, 11}, {11, 13, 11},
    };
    for (const auto& c : kCases) {
        LogicalDrive drive;
        drive.state = static_cast<EnumLogicalDeviceState>(c.present);
        drive.mergeStateProperty(static_cast<EnumLogicalDeviceState>(c.reported));
        EXPECT_EQ(drive.getState(), c.merged) << c.reported << " reported in state " << c.present;
    }
}

// Its sizes are counted in its blocks: half of it would be another drive.
TEST(LogicalDrive, IsAssignedWithAllItsProperties) {
    LogicalDrive original(nullptr, 3), assigned;
    original.dataSpace = 7;
    original.blockSize = 4096;
    original.setName("Data");
    assigned = original;
    EXPECT_EQ(fullForm(assigned), fullForm(original));
}

struct Segments : testing::Test {
    Segments() {
        controller.getAddr().setAdapterID(1);
        controller.addChild(channel);
        drive->size = 1000;
        channel->addChild(drive);
        controller.addChild(logicalDrive);
    }
    ~Segments() override { controller.deleteAllChildren(); }
    Chunk* segment(RaidObject* provider, LogicalDrive* consumer, std::uint64_t start, std::uint64_t count) {
        return new Chunk(provider, consumer, start, count, chunkSegment, 0, chunkPresent, kUnset, kUnset);
    }

    Adapter controller;
    SASChannel* channel = new SASChannel(&controller, 2, EnumSpeed{kUnset});
    HardDrive* drive = new HardDrive(&controller, channel, 7, 1000, driveReady, "V", "M", "S", "F", false, driveWriteBack, true, false,
                                     false, nullptr, false);
    LogicalDrive* logicalDrive = new LogicalDrive(&controller, 3);
};

TEST_F(Segments, TurnAReadyDriveOnlineOnlyForALogicalDrive) {
    drive->addChild(segment(drive, nullptr, 0, 10));
    EXPECT_EQ(drive->getState(), driveReady);
    drive->setStateProperty(driveFailed);
    drive->addChild(segment(drive, logicalDrive, 10, 10));
    EXPECT_EQ(drive->getState(), driveFailed);
    drive->setStateProperty(driveReady);
    drive->addChild(segment(drive, logicalDrive, 20, 10));
    EXPECT_EQ(drive->getState(), driveOnline);
}

TEST_F(Segments, AreFiledByWhatProvidesThem) {
    Chunk* first = segment(drive, logicalDrive, 500, 100);
    Chunk* second = segment(drive, logicalDrive, 0, 50);
    Chunk* third = segment(drive, logicalDrive, 100, 50);
    auto* nested = new LogicalDrive(&controller, 4);
    Chunk* fromLogical = segment(nested, logicalDrive, 0, 70);
    for (RaidObject* child : {(RaidObject*)first, (RaidObject*)second, (RaidObject*)third, (RaidObject*)fromLogical, (RaidObject*)nested})
        logicalDrive->addChild(child);
    EXPECT_THAT(logicalDrive->enumerateChunks(), ElementsAre(first, second, third));
    EXPECT_THAT(logicalDrive->getHardDriveVector(), ElementsAre(drive, drive, drive));
    EXPECT_THAT(logicalDrive->getLogicalDriveChunkVector(), ElementsAre(fromLogical));
    EXPECT_EQ(logicalDrive->getLogicalDrive(0), nested);
    EXPECT_EQ(logicalDrive->getSmallestChunk(), second);
    EXPECT_EQ(first->getAddr2(), Addr2(EnumStorLibType{}, 1, kUnset, kUnset, 2, 7, 500, kUnset, kUnset));
    EXPECT_EQ(first->getPhysicalDevice(), drive);
    first->setProvider(nullptr); // then the address alone leads to it
    EXPECT_EQ(first->getPhysicalDevice(), drive);
    EXPECT_THAT(controller.getAllLogicalDrives(), ElementsAre(logicalDrive));
}

TEST_F(Segments, LeadAnArrayToItsDrives) {
    Array array(&controller, 5, 0, 0, 0);
    array.addChild(segment(drive, nullptr, 0, 10));
    array.addChild(segment(nullptr, nullptr, 0, 10));
    std::vector<HardDrive*> drives;
    array.getHardDrives(drives);
    EXPECT_THAT(drives, ElementsAre(drive));
    EXPECT_EQ(array.getChild(0)->getArrayID(), 5u);
    array.deleteAllChildren();
}

TEST(LogicalDrive, WritesMegabytesIntoASavedConfiguration) {
    LogicalDrive drive(nullptr, 3);
    drive.dataSpace = 2 * 2048 + 2047;
    drive.initMethod = initClear;
    drive.setName("R&D");
    const std::string saved = userForm(drive);
    for (const char* part : {R"(logicalDriveID="3")", R"( size="2")", R"( sizeUnit="MB")", R"( initMethod="2")", R"( name="R&amp;D")"})
        EXPECT_THAT(saved, HasSubstr(part));
    EXPECT_THAT(saved, Not(HasSubstr("isTessel")));
    drive.uniqueID = 0xab12;
    drive.isTessel = true;
    const std::string full = fullForm(drive);
    for (const char* part : {R"(uniqueID="0000AB12")", R"(isTessel="true")", R"(tesselWCNoBattery="0")", R"(BlockSize="0")"})
        EXPECT_THAT(full, HasSubstr(part));
    for (const char* part : {"snapshotPartnerID", "morphType", "morphPartnerID"}) EXPECT_THAT(full, Not(HasSubstr(part)));
}

TEST(LogicalDrive, IsReadWithItsSegmentsAndNestedDrives) {
    const auto system = treeFrom(R"(<System><Controller storlibType="9" controllerID="1">
        <Channel typeName="SASChannel" channelID="0"><HardDrive deviceID="4"><Chunk chunkID="64" startSector="64" numSectors="10"/></HardDrive>
        </Channel>
        <LogicalDrive logicalDriveID="0" name="old" logicalName="R&amp;D" size="12" sizeUnit="gb" uniqueID="0000AB12" snapshotType="1"
                      stripeSize="256" blockSize="512">
            <LogicalDrive logicalDriveID="1" sizeUnit="furlongs">
                <Chunk storlibType="9" controllerID="1" channelID="0" deviceID="4" chunkID="64" startSector="64" numSectors="10"/>
            </LogicalDrive>
        </LogicalDrive></Controller></System>)");
    Adapter* controller = system->getAdapter(0);
    LogicalDrive* outer = controller->getLogicalDrive(0);
    ASSERT_TRUE(outer);
    EXPECT_STREQ(outer->getName(), "R&D");
    EXPECT_EQ(outer->getUserSize(), 12u);
    EXPECT_EQ(outer->getUserSizeUnit(), 1);
    EXPECT_EQ(outer->getUniqueID(), 0xab12u);
    EXPECT_EQ(outer->getStripeSize(), 256);
    EXPECT_EQ(outer->getSnapshotPartnerID(), 0u); // read as 0 beside a snapshot type
    EXPECT_EQ(controller->getNumLogicalDrives(), 1u);

    ASSERT_EQ(outer->getSecondLevelLogicalVector().size(), 1u);
    LogicalDrive* nested = outer->getSecondLevelLogicalVector()[0];
    EXPECT_EQ(nested->getUserSizeUnit(), 3);
    EXPECT_EQ(nested->getNumMissingMembers(), static_cast<std::int32_t>(kUnset));
    HardDrive* drive = controller->getHardDrive(0);
    EXPECT_EQ(nested->getHardDrive(0), drive);
    EXPECT_EQ(drive->getChunk(0)->getConsumer(), nested);
    EXPECT_EQ(nested->getHardDriveChunk(0)->getConsumer(), outer);
    EXPECT_EQ(nested->getHardDriveChunk(0)->getProvider(), nested);
}
