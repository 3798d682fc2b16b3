// Devices and hard drives: where they sit, their spare role, their free space, and their element in a configuration document.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/OtherDevices.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SASPhy.h"
#include "storlib/util/SimpleXmlParser.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Lets failed comparisons print an extent as a length and a start. The tests below work mostly on
// one drive of 1000 blocks on a channel of a controller. They give it connectors, spare
// assignments and segments, then check the location text, the lists on both sides of an
// assignment, and the space left over. Free space is also tested by itself as a list of extents,
// and the last tests take devices through their XML elements and back.
void PrintTo(const FreeSpace& space, std::ostream* out) { *out << space.numSectors << " blocks from " << space.startSector; }

// The controller is a plain member, while channel, drive and whatever the tests add are made with
// new and handed to the tree. The destructor deletes them through the controller, so a test must
// not delete them itself.
struct Drive : testing::Test {
    Drive() {
        controller.addChild(channel);
        channel->addChild(drive);
    }
    ~Drive() override { controller.deleteAllChildren(); }
    LogicalDrive* logicalDrive(std::uint32_t id) {
        auto* made = new LogicalDrive(&controller, id);
        controller.addChild(made);
        return made;
    }
    // Gives drive and consumer a chunk each for the same blocks, as each parent owns its children.
    // Nothing checks the range, so tests can claim more than the drive has.
    void use(LogicalDrive* consumer, std::uint64_t start, std::uint64_t count) {
        for (RaidObject* parent : {(RaidObject*)drive, (RaidObject*)consumer})
            parent->addChild(new Chunk(drive, consumer, start, count, chunkSegment, 0, chunkPresent, kUnset, kUnset));
    }
    std::vector<std::pair<std::uint64_t, std::uint64_t>> holes() {
        std::vector<std::pair<std::uint64_t, std::uint64_t>> found;
        // enumerateHoles hands out new chunks that belong to the caller, so each is deleted once
        // its numbers are copied.
        for (Chunk* hole : drive->enumerateHoles()) {
            found.emplace_back(hole->getStartSector(), hole->getNumSector());
            delete hole;
        }
        return found;
    }

    // The order of these members matters: the channel takes the controller's address and the drive
    // takes the channel, and members are initialized as declared.
    Adapter controller;
    SASChannel* channel = new SASChannel(&controller, 2, EnumSpeed{kUnset});
    HardDrive* drive = new HardDrive(&controller, channel, 7, 1000, driveReady, "VENDOR", "MODEL", "SERIAL", "FW", false, driveWriteBack,
                                     true, false, false, nullptr, false);
};

TEST_F(Drive, TellsWhereItSits) {
    const auto location = [&] { return drive->getlocation(&controller, drive); };
    EXPECT_EQ(location(), "Unknown");
    for (std::uint32_t lane = 0; lane < 3; ++lane) {
        auto* connector = new SASConnector;
        // Lanes 0 and 1 match the drive's channel 2 and device 7. Lane 2 has the right device but
        // channel 0, and must not be taken for the drive's place.
        connector->channelID = lane == 2 ? 0 : 2;
        connector->devID = 7;
        connector->connectorID = 1;
        connector->laneID = lane;
        controller.addChild(connector);
    }
    EXPECT_EQ(location(), "Connector  1  Device  1");
    // A multiplier port outranks the connector, which still matches.
    drive->sataMultiplierPort = 1;
    drive->sataPort = 4;
    EXPECT_EQ(location(), "Multiplier  1  Port  4");
    // An enclosure without a slot is not enough to name a place. Only when both are set do they
    // outrank the multiplier.
    drive->setEnclosureID(2);
    EXPECT_EQ(location(), "Multiplier  1  Port  4");
    drive->setSlotID(5);
    EXPECT_EQ(location(), "Enclosure  2   Slot  5");
    // This drive has no channel, so the controller's connectors cannot place it.
    HardDrive loose;
    EXPECT_EQ(loose.getlocation(&controller, &loose), "Unknown");
}

TEST_F(Drive, BecomesADedicatedSpareOnce) {
    LogicalDrive* protectedDrive = logicalDrive(3);
    protectedDrive->addAssignedSpare(drive);
    // The assignment is made twice from the logical drive and once from the drive, yet each side
    // must list the other once and have a single spare segment.
    protectedDrive->addAssignedSpare(drive);
    drive->addAssignedLogical(protectedDrive);
    EXPECT_EQ(drive->getState(), driveHotSpare);
    EXPECT_EQ(drive->getSpareType(), spareDedicated);
    EXPECT_THAT(drive->getNumAssignedLogical(), ElementsAre(protectedDrive));
    EXPECT_THAT(protectedDrive->getAssignedSpareVector(), ElementsAre(drive));
    EXPECT_THAT(std::vector(drive->getSpareList(), drive->getSpareList() + drive->getSpareListSize()), ElementsAre(3));
    for (const auto& segments : {drive->getChunkVector(), protectedDrive->getHardDriveChunkVector()}) {
        ASSERT_EQ(segments.size(), 1u);
        EXPECT_EQ(segments[0]->getStartSector(), 128u);
        // The spare's segment starts at block 128 and takes the rest: 1000 - 128 = 872.
        EXPECT_EQ(segments[0]->getNumSector(), 872u);
        EXPECT_EQ(segments[0]->getChunkType(), chunkSpare);
    }

    drive->setStateProperty(driveFailed);
    drive->size = 128; // no room for a spare's segment
    LogicalDrive* second = logicalDrive(0);
    // The second assignment is recorded, as assignedTo shows, but a failed drive stays failed.
    // With 128 - 128 = 0 blocks left, no second segment is made.
    drive->addAssignedLogical(second);
    EXPECT_EQ(drive->getState(), driveFailed);
    EXPECT_EQ(drive->getChunkVector().size(), 1u);
    EXPECT_THAT(fullForm(*drive), HasSubstr(R"( assignedTo="3,0" )"));
}

TEST(FreeSpaceVector, GivesTheSmallestExtentThatIsLargeEnough) {
    FreeSpaceVector space;
    space.SetNumSectors(1000);
    space.SubtractUsedSpace(0, 64);
    space.SubtractUsedSpace(100, 50);
    // A use of no blocks must not split the extent at 500. The two before it leave blocks 64 to
    // 99, which are 36, and 150 to 999, which are 850.
    space.SubtractUsedSpace(500, 0);
    EXPECT_THAT(space.extents, ElementsAre(FreeSpace(64, 36), FreeSpace(150, 850)));
    // 30 fits into both extents and gets the smaller; 37 needs the larger; 900 fits nowhere and
    // gives zeros. A request of 0 asks for the largest extent.
    constexpr struct { std::uint64_t request, start, size; } kCases[] = {{30, 64, 36}, {37, 150, 850}, {900, 0, 0}, {0, 150, 850}};
    for (const auto& c : kCases) {
        // FindAdequate changes both arguments: size goes in as the request and comes out as the
        // length of the extent found. Starting from 1 shows that 0 is really written when nothing
        // fits.
        std::uint64_t start = 1, size = c.request;
        space.FindAdequate(start, size);
        EXPECT_EQ(std::pair(start, size), std::pair(c.start, c.size)) << c.request;
    }
    // Start plus length would overflow here, so the use has to be clipped to the extent. The
    // emptied extent stays in the list as zeros, and the largest is now the one at 64.
    space.SubtractUsedSpace(150, UINT64_MAX);
    EXPECT_THAT(space.extents, ElementsAre(FreeSpace(64, 36), FreeSpace(0, 0)));
    EXPECT_EQ(space.BigFreeStartSector(), 64u);
}

TEST_F(Drive, LeavesOutWhatTheControllerReserves) {
    drive->addChild(new Chunk(drive, nullptr, 100, 50, chunkSegment, 0, chunkPresent, kUnset, kUnset));
    controller.reservedInBeginning = 64;
    controller.reservedInEnd = 16;
    // The second round gives the same result, so each call starts afresh and does not subtract the
    // reserve again. The last extent ends at 1000 - 16 = 984, which leaves 984 - 150 = 834.
    for (int i = 0; i < 2; ++i) {
        drive->InitFreeSpace(0);
        EXPECT_THAT(drive->freeSpace.extents, ElementsAre(FreeSpace(64, 36), FreeSpace(150, 834)));
    }
    controller.reservedInEnd = 501;
    // The argument 500 counts here and not the controller's 501: 1000 - 500 - 150 = 350, where 501
    // would leave 349.
    drive->InitFreeSpace(500);
    EXPECT_THAT(drive->freeSpace.extents, ElementsAre(FreeSpace(64, 36), FreeSpace(150, 350)));
    controller.reservedInEnd = 16; // this drive has more in reserve than others
    // The drive's own limit is lower than 984 and replaces it: 900 - 150 = 750. The controller's
    // 16 are not taken off as well.
    drive->maxUsableBlocks = 900;
    EXPECT_THAT(drive->getFreeSpace().extents, ElementsAre(FreeSpace(64, 36), FreeSpace(150, 750)));
}

TEST_F(Drive, HasHolesBetweenItsSegments) {
    LogicalDrive* consumer = logicalDrive(0);
    EXPECT_THAT(holes(), ElementsAre(std::pair(0, 1000)));
    // The later segment is added first, so the holes come out in order of their place on the
    // drive, not of the chunks. They are 500 - 64 = 436 and 1000 - 600 = 400 blocks long.
    use(consumer, 500, 100);
    use(consumer, 0, 64);
    EXPECT_THAT(holes(), ElementsAre(std::pair(64, 436), std::pair(600, 400)));
    // The hole returned is a new chunk owned by the caller, hence the unique_ptr.
    EXPECT_EQ(std::unique_ptr<Chunk>(drive->getLargestHole())->getStartSector(), 64u);
    // 700 + 299 = 999, so only block 999 stays free behind this segment.
    use(consumer, 700, 299); // the last block alone is no hole
    EXPECT_THAT(holes(), ElementsAre(std::pair(64, 436), std::pair(600, 100)));
    // The end of this segment overflows 64 bits and it overlaps the one at 700. It must count as
    // used up to the end of the drive.
    use(consumer, 600, UINT64_MAX); // a document can claim this
    EXPECT_THAT(holes(), ElementsAre(std::pair(64, 436)));
    drive->size = 0;
    EXPECT_EQ(drive->getLargestHole(), nullptr);
}

TEST_F(Drive, IsWrittenAndReadBack) {
    // The last byte has its top bit set; by the time the model is read back, 0xc1 has become 0x41,
    // the letter A.
    drive->setModel("<M>\xc1");
    // The lowest byte is written first: 0x04030201 becomes 01020304, and the second half continues
    // with 05060708.
    drive->setWWN0(0x04030201);
    drive->setWWN1(0x08070605);
    drive->setConnectorIDVec(0);
    drive->setConnectorIDVec(1);
    drive->sataMultiplierPort = 3;
    drive->sataPort = 1;
    EXPECT_THAT(userForm(*drive), Not(HasSubstr("slotID")));
    drive->setSlotID(5);
    EXPECT_THAT(userForm(*drive), HasSubstr(R"( slotID="5")"));
    // fullForm gives only the attributes, so the element is completed by hand, with two more of
    // them that the reader has to handle.
    std::string text = "<HardDrive" + fullForm(*drive) + R"( assignedTo="1,x,3" blockSize="512"/>)";
    EXPECT_THAT(text, HasSubstr(R"( connectorIDVec="0,1" )"));

    // The parser works on the memory of text, which has to outlive it. parseNext must come first,
    // because the constructor reads the element at which the parser stands.
    SimpleXmlParser parser(text.data(), text.size());
    ASSERT_TRUE(parser.parseNext());
    HardDrive read(&controller, channel, parser);
    EXPECT_STREQ(read.getWWN(), "0102030405060708");
    EXPECT_STREQ(read.getModel(), "<M>A");
    EXPECT_EQ(read.getSize(), 1000u);
    EXPECT_EQ(read.getBlockSize(), 512u);
    EXPECT_EQ(read.getSataPortNumber(), 1);
    // The port number comes back, but the multiplier port 3 does not and reads as unset.
    EXPECT_EQ(read.getSataPortMultiplierNumber(), static_cast<std::int32_t>(kUnset));
    // Reading the list 1,x,3 ends at the x, so only logical drive 1 is taken.
    ASSERT_EQ(read.getNumAssignedLogical().size(), 1u);
    EXPECT_EQ(read.getAssignedLogicalDrive(0)->getLogicalDriveID(), 1u);
    const HardDrive copy(read);
    // A copy takes over neither the assignments nor the WWN, which reads as sixteen zeros.
    EXPECT_TRUE(copy.getNumAssignedLogical().empty());
    EXPECT_STREQ(copy.getWWN(), "0000000000000000");
}

TEST(OtherDevice, ComesBackUnderTheElementOfItsType) {
    constexpr struct {
        int type;
        const char* element;
    } kCases[] = {{0, "RemovableDrive"}, {2, "Printer"},      {4, "WormDrive"},  {6, "Scanner"},
                  {7, "OpticalDrive"},   {8, "MediaChanger"}, {9, "CommDevice"}, {11, "UnknownDevice"}};
    for (const auto& c : kCases) {
        OtherDevice device(nullptr, nullptr, 7, static_cast<EnumPhysicalDeviceType>(c.type), "V", "M", "S", "F", nullptr);
        EXPECT_STREQ(device.serializedName(), c.element);
        // The phy shows that children are read under each of these element names, and that it
        // takes device ID 7 from the device above it.
        device.addChild(new SASPhy);
        const auto system =
            treeFrom(R"(<System><Controller><Channel typeName="SASChannel">)" + fullTree(device) + "</Channel></Controller></System>");
        // The device is on the stack, but its phy was made with new. The text is finished by now,
        // so the phy can be deleted.
        device.deleteAllChildren();
        PhysicalDevice* read = system->getAdapter(0)->getOtherPhysicalDevice(0);
        ASSERT_TRUE(read) << c.element;
        EXPECT_EQ(read->getDeviceType(), c.type);
        // No state was given to the device; one that is read back stands at driveStandby.
        EXPECT_EQ(read->getState(), driveStandby);
        ASSERT_TRUE(read->getSASPhy(0)) << c.element;
        EXPECT_EQ(read->getSASPhy(0)->getDeviceID(), 7u);
    }
    TapeDrive tape;
    tape.setStateProperty(driveOnline);
    // A copy does not take over the state: the source is online, the copy is back at standby.
    EXPECT_EQ(TapeDrive(tape).getState(), driveStandby);
}
