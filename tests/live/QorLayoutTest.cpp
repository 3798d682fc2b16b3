// What the layout engine is told of a controller's drives.
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "tests/live/LiveController.h"

namespace {

using QorLayoutTest = LiveController;

// A drive's free space starts behind the segment in use, at 128 + 524288000 = 524288128. When the
// logical drive that owns the segment is named as the source, it starts at 128.
TEST_F(QorLayoutTest, OwnSegmentsOfASourceAreFree) {
    constexpr std::uint64_t reserved = 128, segment = 524288000, usable = 1953000448;
    const layout::Drive taken = driveOf(driveAt(10));
    ASSERT_EQ(taken.free.size(), 1u);
    EXPECT_EQ(taken.free[0].start, reserved + segment);
    EXPECT_EQ(taken.segments, 1u);

    const layout::Drive own = driveOf(driveAt(10), &logicalDrive(1));
    ASSERT_EQ(own.free.size(), 1u); // joined with the free space behind it
    EXPECT_EQ(own.free[0].start, reserved);
    // One area must remain, longer by exactly the segment; two adjoining areas would hide the
    // largest free size.
    EXPECT_EQ(own.free[0].blocks, taken.free[0].blocks + segment);
    EXPECT_LE(own.free[0].start + own.free[0].blocks, usable + reserved);
    EXPECT_EQ(own.segments, 0u);
}

// Drive 14 protects logical drive 1 as a spare but must not count as its fourth member.
TEST_F(QorLayoutTest, SourcesKnowTheirLegsAndNoSpares) {
    AddrCollection protects{logical(1)};
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(protects), Ret());
    renew();
    const layout::Source raid5 = sourceOf(logicalDrive(1)), raid10 = sourceOf(logicalDrive(2));
    EXPECT_EQ(raid5.members, 3u);
    EXPECT_EQ(raid5.legs, 1u);
    EXPECT_EQ(raid5.stripe, 256u);
    // Two data segments of 524288000 blocks; the third member's worth is parity.
    EXPECT_EQ(raid5.blocks, 1048576000u);
    EXPECT_EQ(raid10.members, 4u);
    EXPECT_EQ(raid10.legs, 2u);
    EXPECT_TRUE(limitsOf(controller()).has(featRaid6));
}

} // namespace
