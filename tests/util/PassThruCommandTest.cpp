// The command blocks and buffers of SCSI and SMP commands, byte for byte.
#include <gtest/gtest.h>

#include <functional>

#include "storlib/util/SCSICommand.h"
#include "storlib/util/SMPCommand.h"

TEST(SCSICommand, Builders) {
    constexpr std::uint32_t kKept = 3; // the size of buffers that a builder leaves alone
    // A row gives the whole command block as hex digits, so its length is checked along with its
    // bytes: 12 digits stand for 6 bytes, 20 for 10, 24 for 12 and 32 for 16. SCSI numbers stand
    // with the high byte first. For initRead(0x01020304, 8, true), bytes 2 to 5 hold the address
    // and bytes 7 and 8 the count, and 8 blocks of 512 bytes make a read buffer of 4096. The
    // download through ATA pass-through differs: its count 0x0203 appears as 03 02.
    const struct {
        // The lambdas are generic; this type fixes their parameter to a SCSICommand. That also
        // lets the two initRead overloads stand side by side, one taking an address and a count,
        // the other two bytes that land at positions 3 and 9 and a direction.
        std::function<void(SCSICommand&)> build;
        const char* cdb;
        EnumDirection direction;
        // A row with five values expects the write buffer to stay as it was. The sense size
        // depends on the builder too: the inquiries make it as long as their data, and the second
        // initRead overload replaces it for directionReadSense but not for directionWriteSense.
        std::uint32_t read, sense, write = kKept;
    } cases[] = {
        {[](auto& c) { c.initInquiry(0); }, "12000000FF00", directionReadSense, 255, 255},
        {[](auto& c) { c.initInquiry(0x80); }, "12018000FF00", directionReadSense, 255, 255},
        {[](auto& c) { c.initInquiry(0, 0x1000, false); }, "120000100000", directionReadSense, 4096, 4096},
        {[](auto& c) { c.initInquiry(0x83, 0x102, true); }, "120183010200", directionReadSense, 0x102, 0x102},
        {[](auto& c) { c.initTestUnitReady(); }, "000000000000", directionNone, kKept, 255},
        {[](auto& c) { c.initModeSense(8); }, "1A080800FC00", directionReadSense, 252, 252},
        {[](auto& c) { c.initModeSelect(24, nullptr); }, "151100001800", directionWriteSense, kKept, 255, 24},
        {[](auto& c) { c.initRead(0x01020304, 8, true); }, "28080102030400000800", directionReadSense, 4096, 255},
        {[](auto& c) { c.initWrite(0x01020304, 2, nullptr, false); }, "2A000102030400000200", directionWriteSense, kKept, 255, 1024},
        {[](auto& c) { c.initReadSES(2, 0x1234); }, "1C0102123400", directionReadSense, 0x1234, 255},
        {[](auto& c) { c.initAtaPassthrough12DownloadMicrocode(7, 0x0203); }, "A10A06070302000000920000", directionWriteSense, kKept, 255},
        {[](auto& c) { c.initAtaPassthrough12IdentifyDevice(); }, "A1080E000100000000EC0000", directionReadSense, 512, 255},
        {[](auto& c) { c.initRead(0xd0, 0xb0, directionWriteSense); }, "A1080ED001004FC200B00000", directionWriteSense, 512, kKept},
        {[](auto& c) { c.initRead(0xd0, 0xb0, directionReadSense); }, "A1080ED001004FC200B00000", directionReadSense, 512, 255},
        {[](auto& c) { c.initWriteBuffer(5, 0x010203); }, "3B050000000001020300", directionWriteSense, kKept, 255},
        {[](auto& c) { c.initSESDownloadMicrocode(0x010203, 5); }, "3B050000000001020300", directionWriteSense, kKept, 255},
        {[](auto& c) { c.initLogSenseCommand(0x7f); }, "4D007F00000000020000", directionReadSense, 512, 512},
        {[](auto& c) { c.initLogSenseCommand(0x2f); }, "4D006F00000000020000", directionReadSense, 512, 512},
        {[](auto& c) { c.initATAReadLogExt(); }, "A1080E0001110000002F0000", directionReadSense, 512, 255},
        {[](auto& c) { c.initReadDefectData10(); }, "37000C00000000000400", directionReadSense, 4, 512},
        {[](auto& c) { c.initReadDefectData12(); }, "B70C00000000000000080000", directionReadSense, 8, 512},
        {[](auto& c) { c.initReadCapacity10(); }, "25000000000000000000", directionReadSense, 8, 512},
        {[](auto& c) { c.initReadCapacity16(); }, "9E100000000000000000000000200000", directionReadSense, 32, 512},
        {[](auto& c) { c.reportLuns12(2); }, "A00002000000000000200000", directionReadSense, 32, 512},
    };
    for (const auto& row : cases) {
        SCSICommand command;
        // No builder in the table asks for three bytes, so a size of 3 afterwards shows that the
        // builder did not touch that buffer.
        command.setReadData(Buffer(kKept));
        command.setWriteData(Buffer(kKept));
        command.setSenseData(Buffer(kKept));
        row.build(command);
        // A mismatch here prints both blocks and so names the row. The checks below append the
        // block for that purpose, but two pairs of rows share theirs, so look at the direction or
        // the sizes as well.
        EXPECT_EQ(hex(command.getScsiCmd(), 0, command.getScsiCmdSize()), row.cdb);
        EXPECT_EQ(command.getDirection(), row.direction) << row.cdb;
        EXPECT_EQ(command.getReadData().Size(), row.read) << row.cdb;
        EXPECT_EQ(command.getSenseData().Size(), row.sense) << row.cdb;
        EXPECT_EQ(command.getWriteData().Size(), row.write) << row.cdb;
    }
}

TEST(SCSICommand, TransferLengthFollowsTheDirection) {
    // The index is the numeric value of the direction. Values 0 and 4 count the read buffer, 1 to
    // 3 the write buffer, 5 and 6 neither. Reordering the enumeration breaks this table.
    const std::uint32_t lengths[] = {512, 1024, 1024, 1024, 512, 0, 0};
    for (int direction = 0; direction < 7; ++direction) {
        SCSICommand command(Buffer(6), EnumDirection(direction));
        // The two sizes differ so that the result tells which buffer was measured; a sum of both
        // would show up as 1536.
        command.setReadData(Buffer(512));
        command.setWriteData(Buffer(1024));
        EXPECT_EQ(command.getMaxTransferLength(), lengths[direction]) << direction;
    }
}

TEST(SCSICommand, ACopyHasNotBeenExecuted) {
    SCSICommand command(Buffer(6), directionRead);
    command.setScsiStatus(2);
    // The status belongs to one execution, so the copy reports 0 although its source holds 2.
    EXPECT_EQ(SCSICommand(command).getScsiStatus(), 0u);
}

TEST(SMPCommand, FramesFitTheFunction) {
    SMPCommand command;
    command.initSMPCommand(0x10, 12);
    command.setphyID(5);
    // The function code follows the frame type 40, and the phy number lands in byte 9 of the 12.
    EXPECT_EQ(hex(command.getSMPCommand(), 0, command.getSMPCommand().Size()), "401000000000000000050000");
    EXPECT_EQ(command.getResponseData(), Buffer(56));
    // Although the requested size is 0, the frame gets the two bytes of its header. Byte 9 lies
    // outside it, so the later setphyID has to be dropped rather than written past the end.
    command.initSMPCommand(0x20, 0); // an unknown function leaves the response; the frame holds its own header
    EXPECT_EQ(command.getResponseData(), Buffer(56));
    command.setphyID(5); // has no place in so short a frame
    EXPECT_EQ(hex(command.getSMPCommand(), 0, command.getSMPCommand().Size()), "4020");
}

TEST(SMPCommand, OwnFramesAreCutToTheLongest) {
    // The source has exactly the length of the longest frame. The 5000 bytes asked for below must
    // be cut before the copy, or it would read past this vector.
    const std::vector<unsigned char> data(1024, 7);
    SMPCommand command;
    command.createSMPCommand(5000, 2000, data.data());
    EXPECT_EQ(command.getSMPCommand(), Buffer(1024, data.data()));
    EXPECT_EQ(command.getResponseData(), Buffer(1024));
    // A request length of 0 still leaves a frame of 1024 bytes, while the response buffer shrinks
    // to the 8 bytes asked for.
    command.createSMPCommand(0, 8, data.data());
    EXPECT_EQ(command.getSMPCommand().Size(), 1024u);
    EXPECT_EQ(command.getResponseData().Size(), 8u);
}
