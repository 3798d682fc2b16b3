// How firmware images are cut into commands, what is retried, and what is refused before anything is sent.
#include <sys/stat.h>

#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "storlib/util/SCSICommand.h"
#include "tests/live/LiveController.h"

namespace {

// Firmware downloads are run against devices that record each command instead of carrying it out.
// Drive and Expander override scsiPassThruCommand() and hand the command to Device::take(), which
// notes the piece of the image and gives the answer planned for it. image() writes files whose
// bytes tell their own position, so a recorded piece shows where it was cut. The tests then
// compare the pieces, the number of tries and the codes of refusals.
struct Piece {
    std::uint32_t offset, length;
    unsigned char first; // byte of the image
    std::uint32_t transferred;
    bool operator==(const Piece&) const = default;
    friend void PrintTo(const Piece& p, std::ostream* out) {
        *out << p.offset << '+' << p.length << '=' << int(p.first) << '/' << p.transferred;
    }
};

Piece pieceOf(SCSICommand& command) {
    const Buffer& cdb = command.getScsiCmd();
    Buffer& data = command.getWriteData();
    // ATA PASS-THROUGH (12): the count starts at byte 4 and the offset at byte 6, both low byte
    // first and in blocks of 512 bytes.
    if (cdb.getByte(0) == 0xA1) return {le16(cdb, 6), le16(cdb, 4), data.getByte(0), data.Size()};
    // WRITE BUFFER has a 24-bit offset in bytes 3 to 5 and a 24-bit length in bytes 6 to 8. Each
    // read starts one byte early, and the mask removes that byte, which for the offset is the
    // buffer ID.
    return {be32(cdb, 2) & 0xFFFFFF, be32(cdb, 5) & 0xFFFFFF, data.getByte(0), data.Size()};
}

// What the device answers to command n of the download; the rest succeeds.
struct Answer {
    Ret result{};
    // The defaults mean success: GOOD from the device and an SRB status of 1.
    std::uint32_t scsiStatus = 0, srbStatus = 1;
    unsigned char senseKey = 0;
};

struct Device {
    std::vector<Piece> pieces;
    std::vector<Answer> answers;
    unsigned char bufferID = 0;

    Ret take(SCSICommand& command) {
        // Byte 9 is the ATA command in this CDB, but the control byte in WRITE BUFFER. The request
        // is answered here and is not counted as a piece.
        if (command.getScsiCmd().getByte(9) == 0xEC) { // IDENTIFY DEVICE
            command.getReadData()[160] = 0xFE;
            command.getReadData()[161] = 1;
            return Ret();
        }
        // The number of pieces so far is the index of the answer, so it has to be read before the
        // new piece is added. When the planned answers run out, commands succeed.
        const Answer answer = pieces.size() < answers.size() ? answers[pieces.size()] : Answer();
        pieces.push_back(pieceOf(command));
        bufferID = command.getScsiCmd().getByte(2);
        command.setScsiStatus(answer.scsiStatus);
        command.setSrbStatus(answer.srbStatus);
        // In fixed-format sense data the key is in byte 2.
        command.getSenseData()[2] = answer.senseKey;
        return answer.result;
    }
};

class Drive : public QorHardDrive, public Device {
public:
    // There is no adapter or channel to learn the interface from, so the type is set by hand.
    Drive(std::int32_t type) : QorHardDrive(nullptr, nullptr, 0, 0) { interfaceType = type; }
    Ret scsiPassThruCommand(SCSICommand& command) override { return take(command); }
};

class Expander : public QorSES2EnclosureDevice, public Device {
public:
    explicit Expander(QorAdapter* adapter) : QorSES2EnclosureDevice(adapter, nullptr, 40, 0) {}
    ~Expander() override { deleteAllChildren(); }
    Ret scsiPassThruCommand(SCSICommand& command) override { return take(command); }
    Ret sendDiagnosticPage(EnumSESPageCodes code, unsigned char* data, std::uint32_t length) override {
        // Logic images travel in diagnostic pages of this code, not in buffer writes, so they are
        // kept apart from the pieces.
        EXPECT_EQ(code, 4);
        pages.emplace_back(data, data + length);
        return Ret();
    }
    std::vector<std::vector<unsigned char>> pages;
};

constexpr std::int32_t sata = 1, sas = 4;

class FirmwareDownload : public LiveController {
protected:
    // Each kilobyte of the image is filled with its number.
    const char* image(std::uint32_t size, const char* file = "/fw.bin") {
        std::string text(size, '\0');
        // Byte 32768 is in the 33rd kilobyte and holds 33, and byte 65536 holds 65.
        for (std::uint32_t i = 0; i < size; ++i) text[i] = static_cast<char>(i / 1024 + 1);
        write(file, text);
        return file;
    }
};

TEST_F(FirmwareDownload, ImagesAreCutIntoPieces) {
    Drive ssd(sata), disk(sas);
    EXPECT_EQ(ssd.upgradeSATADriveFirmware(image(1536), 1024, 3), Ret());
    EXPECT_EQ(ssd.pieces, (std::vector<Piece>{{0, 2, 1, 1024}, {2, 1, 2, 1024}})); // in blocks

    EXPECT_EQ(disk.upgradeSASDriveFirmware(image(70000), 32768, 7), Ret());
    // 70000 is 2 * 32768 + 4464. The last command names 4464 bytes, but its buffer keeps the full
    // size of a piece.
    EXPECT_EQ(disk.pieces, (std::vector<Piece>{{0, 32768, 1, 32768}, {32768, 32768, 33, 32768}, {65536, 4464, 65, 32768}}));
}

TEST_F(FirmwareDownload, WhatCannotWorkIsNeverBegun) {
    // 24 bits of offset reach 16 MiB on SAS. On SATA 16 bits count blocks of 512 bytes, and 65536
    // * 512 is twice this limit.
    const std::uint32_t limit = 1 << 24;
    const struct {
        std::int32_t type;
        std::uint32_t size, chunk;
        // The number that was at fault, either the size of the image or that of a piece, as the
        // refusal returns it.
        std::int32_t value;
    } cases[] = {
        {sata, 1000, 512, 1000},
        {sata, 1024, 0, 0},
        {sata, 1024, 256, 256},
        {sata, 1024, 1000, 1000},
        {sas, 1000, 0, 0},
        {sas, limit + 1, 4096, limit + 1},
        {sata, 2 * limit + 512, 4096, 2 * limit + 512},
    };
    for (const auto& one : cases) {
        Drive drive(one.type);
        const char* file = image(one.size);
        const Ret result =
            one.type == sata ? drive.upgradeSATADriveFirmware(file, one.chunk, 3) : drive.upgradeSASDriveFirmware(file, one.chunk, 7);
        EXPECT_EQ(result.getReturn(), retBadParam) << one.size << '/' << one.chunk;
        EXPECT_EQ(result.getSignedReturn(), one.value) << one.size << '/' << one.chunk;
        EXPECT_TRUE(drive.pieces.empty()) << one.size << '/' << one.chunk;
    }
    Drive disk(sas);
    EXPECT_EQ(disk.upgradeSASDriveFirmware("/none.bin", 512, 7).getAPIReturn(), 591);
    ASSERT_EQ(mkfifo((folder + "/pipe.bin").c_str(), 0600), 0);
    EXPECT_EQ(disk.upgradeSASDriveFirmware("/pipe.bin", 512, 7).getReturn(), retBadParam); // and does not wait for a writer
    // An empty file gives another code than a bad parameter.
    EXPECT_EQ(disk.upgradeSASDriveFirmware(image(0), 512, 7).getReturn(), retResource);
    // An SAS drive refuses the SATA way and returns its own interface type, 4.
    EXPECT_EQ(disk.upgradeSATADriveFirmware(image(512), 512, 3).getSignedReturn(), sas);
    EXPECT_TRUE(disk.pieces.empty());
}

TEST_F(FirmwareDownload, TheNamedFileIsTheOneThatIsSent) {
    Drive disk(sas);
    ASSERT_EQ(disk.readDriveFirmwareFile(image(512, "/first.bin"), disk.getImageBuffer()), Ret());
    // The file is emptied after it was read, so a length of 512 can only come from the buffer.
    write("/first.bin", "");
    EXPECT_EQ(disk.upgradeSASDriveFirmware("/first.bin", 4096, 7), Ret()); // what was read before
    EXPECT_EQ(disk.pieces.back().length, 512u);
    ASSERT_EQ(disk.readDriveFirmwareFile(image(512, "/first.bin"), disk.getImageBuffer()), Ret());
    // The buffer holds first.bin, but another file is named. 1024 bytes show that the named one
    // was read.
    EXPECT_EQ(disk.upgradeSASDriveFirmware(image(1024, "/second.bin"), 4096, 7), Ret());
    EXPECT_EQ(disk.pieces.back().length, 1024u);
}

TEST_F(FirmwareDownload, BusyDriveIsTriedTwiceMore) {
    Ret controllerBusy(retPassThruFailed);
    controllerBusy.setAPIReturn(10);
    // Sense key 2 is "not ready", 5 "illegal request" and 1 "recovered error"; the last one counts
    // as success.
    const Answer notReady{{}, 2, 4, 2}, again{{}, 0, 10, 0}, illegal{{}, 2, 4, 5}, recovered{{}, 2, 1, 1}, busy{controllerBusy, 0, 0, 0},
        tookLess{{}, 0, 0x12, 0};
    const struct {
        std::int32_t type;
        std::vector<Answer> answers;
        std::int32_t result;
        // The image has two pieces, so a smooth run takes 2 commands. On SATA, two busy answers,
        // one "not ready", one success and the second piece make 5, so the three refusals together
        // do not use up the tries. An SAS drive does not repeat a command when the controller
        // itself is busy.
        std::size_t commands;
    } cases[] = {
        {sas, {notReady, again}, 0, 4},
        {sas, {notReady, notReady, notReady}, 6, 3},
        {sas, {again, again, again}, 6, 3},
        {sas, {illegal}, 6, 1},
        {sas, {recovered}, 0, 2},
        {sas, {busy}, 6, 1},
        {sas, {tookLess}, 6, 1}, // of a whole piece
        {sata, {busy, busy, notReady}, 0, 5},
        {sata, {busy, busy, busy}, 6, 3},
    };
    for (const auto& one : cases) {
        Drive drive(one.type);
        drive.answers = one.answers;
        const char* file = image(2048);
        const Ret result = one.type == sata ? drive.upgradeSATADriveFirmware(file, 1024, 3) : drive.upgradeSASDriveFirmware(file, 1024, 7);
        EXPECT_EQ(result.getReturn(), one.result) << &one - cases;
        EXPECT_EQ(drive.pieces.size(), one.commands) << &one - cases;
    }
}

TEST_F(FirmwareDownload, IdentifyDataIsReadByWords) {
    Drive ssd(sata), disk(sas);
    std::uint32_t word = 7;
    EXPECT_EQ(ssd.GetSataIdentifyWord(80, &word), Ret());
    // Word 80 is made of bytes 160 and 161, low byte first: 0xFE and 1 give 0x01FE.
    EXPECT_EQ(word, 0x01FEu);
    // The words are numbered 0 to 255, so 256 is the first one refused, and it is returned as the
    // value.
    EXPECT_EQ(ssd.GetSataIdentifyWord(256, &word).getSignedReturn(), 256);
    EXPECT_EQ(ssd.GetSataIdentifyWord(80, nullptr).getReturn(), retBadParam);
    EXPECT_EQ(disk.GetSataIdentifyWord(80, &word).getReturn(), retNotSupported);

    char revision[9] = "";
    EXPECT_EQ(static_cast<QorHardDrive&>(driveAt(16)).GetSataIdentifyFirmware(revision), Ret());
    EXPECT_STREQ(revision, "1020    "); // the characters of each word are exchanged
}

TEST_F(FirmwareDownload, ExpandersTakeFirmwareAndLogic) {
    Expander expander(&controller());
    const auto upgrade = [&](std::int32_t type, std::uint32_t size, std::uint32_t chunk) {
        return expander.upgradeSES2EnclosureFirmware(image(size), EnumSES2EnclosureUpgradeType{type}, chunk, 2).getAPIReturn();
    };
    expander.SES2EnclosureData::pages.erase(14);
    EXPECT_EQ(upgrade(1, 100, 100), 696); // it has not told its buffer
    Buffer status(8192);
    // A status page of code 14. Its byte 19 names the buffer, and that number must return as the
    // buffer ID of the type 1 download.
    status[0] = 14;
    status[3] = 20;
    status[19] = 2;
    expander.setDeviceDownloadMicrocodeStatus(status);
    EXPECT_EQ(upgrade(1, 10000, 4096), 0);
    EXPECT_EQ(expander.pieces, (std::vector<Piece>{{0, 4096, 1, 4096}, {4096, 4096, 5, 4096}, {8192, 1808, 9, 4096}}));
    EXPECT_EQ(expander.bufferID, 2);
    expander.pieces.clear();
    // The first command succeeds and the second gets an answer that an SAS drive would be given
    // another try for. Here it ends the download after two commands.
    expander.answers = {{}, {{}, 0, 10, 0}};
    EXPECT_EQ(upgrade(2, 10000, 4096), 699); // no retries
    EXPECT_EQ(expander.pieces.size(), 2u);
    EXPECT_EQ(expander.bufferID, 1);

    EXPECT_EQ(upgrade(3, 1500, 1024), 0);
    ASSERT_EQ(expander.pages.size(), 3u);
    // 7 bytes of header and 1024 of data.
    EXPECT_EQ(expander.pages[0].size(), 1031u);
    // The header holds the code 5, the offset 0x0400 = 1024 in four bytes and the length 0x01DC =
    // 476 in two, which is what 1500 leaves after the first piece. The 2 is the first byte of the
    // second kilobyte.
    EXPECT_EQ(std::vector(expander.pages[1].begin(), expander.pages[1].begin() + 8),
              (std::vector<unsigned char>{5, 0, 0, 4, 0, 1, 0xDC, 2}));
    // A closing page follows the data, with offset 0xFFFF and six bytes of 2.
    EXPECT_EQ(expander.pages[2], (std::vector<unsigned char>{5, 0, 0, 0xFF, 0xFF, 0, 6, 2, 2, 2, 2, 2, 2}));

    expander.pages.clear();
    EXPECT_EQ(upgrade(3, 100, 0), 707);
    // 65536 does not fit into the two length bytes, so it is refused with the same code as a piece
    // of 0 bytes.
    EXPECT_EQ(upgrade(3, 70000, 65536), 707);
    EXPECT_EQ(upgrade(3, 0, 100), 697);
    EXPECT_EQ(upgrade(4, 100, 100), 695);
    expander.setModel("virtual sgpio");
    EXPECT_EQ(upgrade(3, 100, 100), 694);
    EXPECT_TRUE(expander.pages.empty());
}

} // namespace
