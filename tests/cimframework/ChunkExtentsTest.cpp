// Chunk extents that a client chose, as segments of a logical drive.
#include <gtest/gtest.h>

#include "CIM_Providers/framework/ChunkExtents.h"
#include "tests/cimframework/FixedPlugin.h"
#include "tests/util/HostFolder.h"

using namespace qor::cim::fwf;

// Gives client-chosen extents to buildChunkSpec in two calls that share one spec and one drive
// counter.
TEST(ChunkExtentsTest, SegmentsAndTheirDrives) {
    LogicalDriveSpec spec;
    std::uint32_t drives = 9;
    const Instances chunks = {instance({key("DeviceID", "0_1_5_0")}), instance({key("DeviceID", "0_1_5_4096")}),
                              instance({key("DeviceID", "0_0_5_0")})};
    EXPECT_EQ(buildChunkSpec(spec, chunks, drives), 0u);
    // The first two ids both begin with 0_1_5 and count as one drive, 0_0_5 is the second.
    EXPECT_EQ(drives, 2u);
    ASSERT_EQ(spec.chunks.size(), 3u);
    // In 0_1_5_4096 the second number is the channel and the third the device.
    EXPECT_EQ(spec.chunks[1].getChannelID(), 1u);
    EXPECT_EQ(spec.chunks[1].getDeviceID(), 5u);
    EXPECT_EQ(spec.chunks[1].getNumBlocks(), 0u);

    // An extent without DeviceID gives 3 and leaves the count at 2.
    EXPECT_EQ(buildChunkSpec(spec, {instance({key("Name", "0_0_5_0")})}, drives), 3u);
    EXPECT_EQ(drives, 2u);
}
