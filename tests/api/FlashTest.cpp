/*
 * Loads firmware files from the simulated host into one buffer and flashes or compares them
 * through the controller API. Each test builds a Firmware, writes it below /tmp, calls load() and
 * then flash(), which works on whatever the last load left in the buffer. The log of sent commands
 * shows which steps were taken, in which order and in what pieces. Further tests change single
 * fields of the files or answers of the controller and expect the status that belongs to that
 * fault.
 */
#include <sys/stat.h>

#include "tests/api/FirmwareImage.h"
#include "tests/api/SimulatedHost.h"

namespace {

class FlashTest : public SimulatedHost {
protected:
    RIR_STATUS load(const char* name = "/tmp/fw") { return RirCreateUFIfromFile(handle, name, buffer.data()); }
    // Mode 1 writes and reads back; mode 0 just compares.
    RIR_STATUS flash(std::uint32_t mode, std::uint32_t start = 0) { return RirUpdateFlashImages(buffer.data(), mode, handle, start); }
    RIR_STATUS flashNew(const Firmware& other) {
        write("/tmp/fw01.ufi", other.assembled());
        EXPECT_EQ(load(), 1U);
        return flash(1);
    }
    // Operation and length of each flash command that was sent.
    std::vector<std::pair<std::uint32_t, std::uint32_t>> commands() const {
        std::vector<std::pair<std::uint32_t, std::uint32_t>> list;
        for (const auto& one : log()) {
            // Word 7 holds the operation and word 6 the length; other commands in the log are
            // passed over.
            if (one.fib.word(0) == 3 && one.fib.word(4) == 82) list.emplace_back(one.fib.word(7), one.fib.word(6));
        }
        return list;
    }

    // Both images are longer than the 224 bytes of one piece: 225 leaves a last piece of a single
    // byte, 300 leaves 76.
    Firmware firmware{.images = {{1, bytes(225, 3)}, {2, bytes(300, 50)}}};
    std::vector<std::uint8_t> buffer = std::vector<std::uint8_t>(flashBufferSize);
};

} // namespace

TEST_F(FlashTest, WritesAndReadsBackInPieces) {
    write("/tmp/fw01.ufi", firmware.assembled());
    ASSERT_EQ(load(), 1U);
    forget();
    ASSERT_EQ(flash(1), 1U);
    // After one command for the ids, each image is announced with its full length, sent in pieces,
    // closed with a command of length 0 and read back in the same pieces. The operations for
    // announcing and reading back differ between the two images, those for sending and closing do
    // not.
    EXPECT_EQ(commands(), (std::vector<std::pair<std::uint32_t, std::uint32_t>>{{17, 0},
                                                                                {0x1205A, 225},
                                                                                {0x12033, 224},
                                                                                {0x12033, 1},
                                                                                {0x12066, 0},
                                                                                {0x12078, 224},
                                                                                {0x12078, 1},
                                                                                {0x1206D, 300},
                                                                                {0x12033, 224},
                                                                                {0x12033, 76},
                                                                                {0x12066, 0},
                                                                                {0x120C8, 224},
                                                                                {0x120C8, 76}}));
    forget();
    EXPECT_EQ(flash(0), 1U);
    // One command for the ids and two pieces to read for each image: 1 + 2 + 2.
    EXPECT_EQ(commands().size(), 5U); // nothing is written
    does({"flash", "0", "224", "9"});
    EXPECT_EQ(flash(0), 587U);
    // Mode 2 succeeds in spite of the difference, and mode 0 still finds it below.
    EXPECT_EQ(flash(2), 1U);

    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(flash(1), 122U);
    EXPECT_EQ(flash(0), 587U);
}

TEST_F(FlashTest, OneUpdateAtATime) {
    {
        // Holds the update lock of this controller until the end of the block.
        const CAdapterLockHandler::FirmwareUpdate another("uvo0");
        EXPECT_EQ(flashNew(firmware), 113U);
        // Being refused must come before the first image is announced, or two updates could mix
        // their pieces.
        EXPECT_TRUE(commands().size() == 0 || commands().back().first == 17) << "only the ids were read";
    }
    // The refused attempt had already loaded the file, so the buffer can be flashed without
    // another load.
    EXPECT_EQ(flash(1), 1U);
}

TEST_F(FlashTest, WriteThatDoesNotLastIsReported) {
    write("/tmp/fw01.ufi", firmware.assembled());
    ASSERT_EQ(load(), 1U);
    // Skips five commands: the ids, the announcement, two pieces and the closing one. The sixth
    // gets a changed word in its data, which the comparison has to notice.
    does({"override", "500/3/82", "skip=5", "w8=1"}); // the first piece that is read back
    EXPECT_EQ(flash(1), 588U);
    answersAgain();
    // Here the second command, the announcement of the first image, is refused by the controller
    // itself, which gives another status than a difference in the data.
    does({"override", "500/3/82", "skip=1", "w0=5", "w5=9"});
    EXPECT_EQ(flash(1), 745U);
}

TEST_F(FlashTest, OnlyFirmwareForThisBoard) {
    Firmware other = firmware;
    other.subDevice = 7;
    EXPECT_EQ(flashNew(other), 590U);
    // The 587 is for contents that differ, not for the foreign board, which would be 590.
    EXPECT_EQ(flash(0), 587U); // comparing is allowed

    // With this answer the oldest build that is taken is 4527; the two loads below stand on either
    // side of that limit.
    answers("500/2/193", "w2=12");
    firmware.build = 4526;
    EXPECT_EQ(flashNew(firmware), 603U);
    firmware.build = 4527;
    EXPECT_EQ(flashNew(firmware), 1U);
    answersAgain();
    answers("500/2/193", "errno=5"); // whose board it is nobody knows then
    EXPECT_EQ(flashNew(firmware), 479U);
    answersAgain();

    // An image that nobody knows is left out where the board is of the older kind.
    firmware.images = {{3, bytes(10, 1)}, {8, bytes(10, 2)}};
    context().info.adapterOptions &= ~0x10000U;
    forget();
    EXPECT_EQ(flashNew(firmware), 1U);
    // The ids, then announcement, one piece, closing and reading back for one image of the two.
    EXPECT_EQ(commands().size(), 5U);
    firmware.images.pop_back();
    // Image 3 is the unknown one. On its own it leaves nothing to write, which is reported as a
    // failure and not as an empty success.
    EXPECT_EQ(flashNew(firmware), 745U);
}

TEST_F(FlashTest, FilesAreFoundByTheirBaseName) {
    const std::string whole = firmware.assembled();
    write("/tmp/fw01.ufi", whole);
    EXPECT_EQ(load("/tmp/fw01.ufi"), 1U);
    EXPECT_TRUE(std::equal(whole.begin(), whole.end(), buffer.begin(), [](char a, std::uint8_t b) { return std::uint8_t(a) == b; }));
    EXPECT_EQ(load("/tmp/fw.UFI"), 1U);
    write("/tmp/ab1201.UFI", whole);
    // The digits of "ab12" belong to the name: the file number 01 is put behind them. Both
    // spellings of the ending are tried, whichever the caller gave.
    EXPECT_EQ(load("/tmp/ab12.ufi"), 1U);
    EXPECT_EQ(load("/tmp/none"), 591U);
    // Opening a pipe for reading normally waits for a writer, so a loader that did not look at the
    // kind of file would hang here.
    ASSERT_EQ(mkfifo((folder + "/tmp/pipe01.ufi").c_str(), 0600), 0); // nobody writes into it
    EXPECT_EQ(load("/tmp/pipe"), 591U);
}

TEST_F(FlashTest, SetsOfSeveralFiles) {
    firmware.disks = 2;
    // The whole has 641 bytes. The first file takes 400 of them with the header; the second brings
    // a header of its own, 116 bytes that are dropped when joining, and the other 241. Its
    // checksum field is still 0, as the checksum in the first file covers the joined data.
    const std::string whole = firmware.assembled(), second = firmware.head(2) + whole.substr(400);
    write("/tmp/fw01.ufi", whole.substr(0, 400));
    EXPECT_EQ(load(), 592U); // no second file
    write("/tmp/fw02.UFI", second);
    EXPECT_EQ(load(), 1U);
    EXPECT_EQ(flash(1), 1U);

    struct Case {
        std::size_t at;
        std::uint32_t word, status;
    };
    // In turn: the title is destroyed, the build is not that of the first file, and the file calls
    // itself number 3 where number 2 is due.
    for (const Case& one : {Case{0, 0, 591}, {72, 7, 593}, {60, 3, 594}}) {
        std::string changed = second;
        Firmware::put(changed, one.at, one.word);
        write("/tmp/fw02.UFI", changed);
        EXPECT_EQ(load(), one.status) << one.at;
    }
}

TEST_F(FlashTest, DamagedFilesAreRefused) {
    const std::string whole = firmware.assembled();
    struct Case {
        const char* what;
        std::size_t at;
        std::uint32_t word;
    };
    // Offsets 76 to 95 are the first descriptor, with the image's offset at 80 and its length at
    // 84. 0xFFFFFFF0 + 225 wraps to 209 in 32 bits, which would look like a place inside the file;
    // the check must not add them that way.
    for (const Case& one : {Case{"data", 200, 0},
                            {"size", 56, 900},
                            {"number of files", 64, 2},
                            {"number of images", 68, 33},
                            {"no image", 68, 0},
                            {"offset of an image", 80, 0xFFFFFFF0},
                            {"length of an image", 84, 100000}}) {
        std::string changed = whole;
        Firmware::put(changed, one.at, one.word);
        write("/tmp/fw01.ufi", Firmware::withChecksum(changed)); // so that only the fault itself is found
        EXPECT_EQ(load(), 595U) << one.what;
    }
    write("/tmp/fw01.ufi", whole.substr(0, whole.size() - 1));
    EXPECT_EQ(load(), 595U);
    // Cuts the file inside the table of descriptors, which ends at 116.
    write("/tmp/fw01.ufi", whole.substr(0, 90));
    EXPECT_EQ(load(), 594U);
    write("/tmp/fw01.ufi", "short");
    EXPECT_EQ(load(), 592U);
    std::filesystem::resize_file(folder + "/tmp/fw01.ufi", flashBufferSize + 1); // longer than any controller's flash
    EXPECT_NE(load(), 1U);
}

TEST_F(FlashTest, TheChecksumMayCountItself) {
    std::string text = firmware.assembled();
    Firmware::put(text, 32, 0);
    // Looks for a checksum that is right when its own bytes are counted. With rest = 1000, high is
    // 4 and the spare byte 4 * 255 - 1000 = 20; the sum is 1000 + 20 + 4 = 1024 = 4 << 8. Rounding
    // up keeps the spare byte between 0 and 254.
    const std::uint32_t rest = Firmware::sum(text), high = (rest + 254) / 255;
    // The checksum is 16 bits wide, so its upper half has to fit into one byte.
    ASSERT_LT(high, 256U);
    text[36] = char(255 * high - rest); // nobody reads this byte
    Firmware::put(text, 32, high << 8);
    write("/tmp/fw01.ufi", text);
    EXPECT_EQ(load(), 1U);
    ++text[36];
    write("/tmp/fw01.ufi", text);
    EXPECT_EQ(load(), 595U);
}

TEST_F(FlashTest, DirectoryNamesTheOem) {
    const auto withOem = [&](std::uint32_t oemId, std::uint32_t blockAt) {
        std::string directory("*** VELMORA FLASH DIRECTORY *** ");
        directory.resize(144 + 32 * 64);
        // Bit 1 goes with entry 1, which lies at 144 + 64: entries are 64 bytes long and start at
        // 144.
        Firmware::put(directory, 116, 1 << 1);
        Firmware::put(directory, 144 + 64, 0x5001);
        Firmware::put(directory, 144 + 64 + 4, blockAt);
        Firmware other = firmware;
        // The id is at 156 and 157 of the block, low byte first; the directory entry says where
        // the block begins, counted from the start of the first image's data when it is 0.
        other.images[0].data = std::string(156, 'x') + char(oemId) + char(oemId >> 8) + bytes(60, 0);
        other.extra = directory;
        write("/tmp/fw01.ufi", other.assembled());
        return load();
    };
    EXPECT_EQ(withOem(0x0101, 0), 1U);
    EXPECT_EQ(withOem(0x0102, 0), 590U);
    // A low byte of 0xFF fits this board as well as its own 0x01 does.
    EXPECT_EQ(withOem(0x01FF, 0), 1U);
    EXPECT_EQ(withOem(0x0102, 0x7FFFFFFF), 1U); // points nowhere
    answers("500/2/193", "w0=219");             // the controller does not know the question
    // Not knowing the question leaves the check out, whereas the failed call below stops the load.
    EXPECT_EQ(withOem(0x0102, 0), 1U);
    EXPECT_EQ(flash(1), 1U);
    answersAgain();
    answers("500/2/193", "errno=5");
    EXPECT_EQ(withOem(0x0102, 0), 479U);
}

TEST_F(FlashTest, PciIds) {
    RIR_PCI_IDS ids;
    ASSERT_EQ(RirGetPCIIds(handle, &ids), 1U);
    // The same numbers that Firmware::head() puts into the header, which is why the unchanged test
    // firmware is accepted.
    EXPECT_EQ(ids.vendor, 0xF0F0);
    EXPECT_EQ(ids.device, 0x12);
    EXPECT_EQ(ids.subDevice, 1);
}
