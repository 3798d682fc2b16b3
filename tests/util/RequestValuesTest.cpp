// Logical drive requests, task records and events, and the XML that the latter write.
#include <gtest/gtest.h>

#include "storlib/util/Date.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorEvent.h"
#include "storlib/util/XMLWriter.h"

TEST(ChunkSpec, LiesOnALogicalDriveOrOnAHardDrive) {
    ChunkSpec chunk(0, 3, 100, 200, 1, chunkSegment);
    // An unset logical drive does not displace the hard drive address, so device 3 is still there
    // afterwards.
    chunk.setLogicalID(kUnset);
    EXPECT_EQ(chunk.getDeviceID(), 3u);
    // A real logical drive number clears channel and device, because a chunk has one kind of place
    // at a time.
    chunk.setLogicalID(5);
    EXPECT_EQ(chunk.getChannelID(), kUnset);
    EXPECT_EQ(chunk.getDeviceID(), kUnset);
    // Half an address does not count: with the device unset the chunk stays on logical drive 5.
    // The complete address 0, 4 below is what clears it.
    chunk.setHardDriveID(0, kUnset);
    EXPECT_EQ(chunk.getLogicalDriveID(), 5u);
    chunk.setHardDriveID(0, 4);
    EXPECT_EQ(chunk.getLogicalDriveID(), kUnset);
}

TEST(LogicalDriveSpec, ResetKeepsTheBlockSizeAlone) {
    LogicalDriveSpec spec;
    spec.addChunk(0, 1, 2, 3, 4, chunkSegment);
    // This is set to the opposite of the default, so that the check for cacheOn after the reset
    // proves that the value was restored.
    spec.writeCacheSetting = cacheOff;
    spec.blockSize = 4096;
    // The name is cut to 31 characters, which here ends with the blank after "the".
    spec.reset(raidLevel5, EnumStripeSize(256), "a name that is longer than the thirty-one characters");
    EXPECT_STREQ(spec.getName(), "a name that is longer than the ");
    EXPECT_TRUE(spec.chunks.empty());
    EXPECT_EQ(spec.raidLevel, raidLevel5);
    EXPECT_EQ(spec.stripeSize, 256);
    EXPECT_EQ(spec.writeCacheSetting, cacheOn);
    EXPECT_EQ(spec.blockSize, 4096u);
    // Null is accepted as a name and empties it, so getName can still be compared as a string.
    spec.setName(nullptr);
    EXPECT_STREQ(spec.getName(), "");
}

TEST(Progress, WritesTheLogicalDriveOrTheDevice) {
    // Without an address the attributes for controller, channel, device and logical drive are left
    // out altogether rather than written with a marker value. The priority and task number shown
    // are the defaults.
    EXPECT_EQ(Progress().toXML(),
              "<Progress  type=\"0\" status=\"0\" percent=\"0\" furtherInformation=\"0\" priority=\"2\" "
              "taskID=\"2147483647\" />");
    // The logical drive is unset here, so the record writes controller, channel and device.
    Progress progress(taskRebuild, Addr(1, kUnset, kUnset, 0, 7, kUnset64, kUnset, kUnset), taskStateInProgress, 40);
    EXPECT_EQ(progress.toXML(),
              "<Progress  type=\"6\" controllerID=\"1\" channelID=\"0\" deviceID=\"7\" status=\"2\" percent=\"40\" "
              "furtherInformation=\"0\" priority=\"2\" taskID=\"2147483647\" />");
    progress.setDeviceAddr(Addr(1, kUnset, 3, kUnset, kUnset, kUnset64, kUnset, kUnset));
    EXPECT_EQ(progress.getLogicalDrive(), 3u);
    // The searched text runs from the type to the status without a gap, which proves that the
    // logical drive replaces the controller, channel and device attributes.
    EXPECT_NE(progress.toXML().find(" type=\"6\" logicalDrive=\"3\" status="), std::string::npos);

    ProgressCollection all;
    // One blank follows the opening tag and one precedes the closing tag, hence the two in a row
    // when there are no records.
    EXPECT_EQ(all.toXML(), "<ProgressCollection>  </ProgressCollection>");
    all.add(progress);
    EXPECT_EQ(all.toXML(), "<ProgressCollection> " + progress.toXML() + " </ProgressCollection>");
    Progress other = progress;
    // The explanation alone is enough to make two otherwise equal records differ.
    other.setExplanation(1);
    EXPECT_NE(other, progress);
}

TEST(StorEvent, WritesItsNumberAndFurtherAttributes) {
    StorEventCollection all(0, 8, 0);
    // Asking an empty list for a position yields null, so callers can test the pointer instead of
    // the count.
    EXPECT_EQ(all.events.Obj_P(0), nullptr);
    all.events.InsertBack(StorEvent());
    // The reference points at the element inside the list, so the assignments below change the
    // stored event.
    StorEvent& event = *all.events.Obj_P(all.events.LastIndex());
    event.eventNumber = 12;
    // The code is set but does not turn up in the XML below; the element carries the number and
    // whatever was appended to the attributes.
    event.eventCode = 5;
    event.attributes.Append("source", "a<b");
    // The writer stores the address of its text in this pointer, which is why it receives the
    // pointer's own address.
    char* text = nullptr;
    XMLWriter writer(&text);
    event.StorEventToXML(writer);
    EXPECT_STREQ(text, "<event eventNumber=\"12\" source=\"a&lt;b\"/>\n");
}

TEST(Date, ClampsOrIgnoresWhatIsOutOfRange) {
    // Months count from 0 and years from 1900. Year 50 lies before 1970, and the outcome is 1
    // January 1970 with month 0, whereas the same month 13 becomes 11 in the date below, whose
    // year is valid.
    Date date(13, 0, 50);
    EXPECT_EQ(date.getYear(), 70);
    EXPECT_EQ(date.getMonth(), 0);
    EXPECT_EQ(date.getDay(), 1);
    Date exact(13, 30, 120, 24, 1, 2);
    EXPECT_EQ(exact.getMonth(), 11);
    EXPECT_EQ(exact.getHour(), 23);
    // Day 0 leaves the 30th in place instead of moving to the nearest valid day, and the hour
    // still reads 23.
    exact.setDay(0);
    exact.setHour(24);
    EXPECT_EQ(exact.toString(), "Wed Dec 30 23:01:02 2020\n");
    // A valid day is taken, and the weekday in the text moves along with it from Wednesday to
    // Thursday.
    exact.setDay(31);
    EXPECT_EQ(exact.toString(), "Thu Dec 31 23:01:02 2020\n");
    EXPECT_TRUE(date.before(exact));
}
