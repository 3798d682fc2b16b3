// Operations on a controller with logical drives: each with its own result, refusals that follow from the state, and what
// they change.
#include "Command/Qor/common/rir_types.h"
#include "platform/uvosim/state.h"
#include "storlib/os/faux_memory.h"
#include "tests/sim/Driver.h"

namespace {

// Sends commands to the preset with ready-made logical drives and checks the result of each and
// what it leaves behind. Results depend on the state, so the order of steps within a test matters:
// an accepted command often changes the answer to the next. The fixture adds short forms for drive
// records, for the controller's own interface and for flash commands to what Driver offers;
// bytesFrom turns a record into the input they send. Where ct does not suit a command's layout,
// the words are laid out by hand for fib.
template <class T>
Bytes bytesFrom(const T& record) {
    auto bytes = bytesOf(record);
    return {bytes.begin(), bytes.end()};
}

class Commands : public Driver {
protected:
    QORIO_LOGDEV_INFO_S info(u32 number) { return take<QORIO_LOGDEV_INFO_S>(ct(234, {number}, 432).data); }
    QORIO_PHYDEV_INFO_S device(u32 handle) { return take<QORIO_PHYDEV_INFO_S>(ct(248, {handle}, 440).data); }
    // The third parameter is the size of the input; length is the room for the answer.
    Reply own(u32 number, u32 subject, u32 length = 0, const Bytes& input = {}) {
        return ct(ownInterfaceCommand, {number, subject, u32(input.size())}, length, input);
    }
    // A device-layer command with the block of 236 bytes that flash commands use.
    Reply flash(u32 first, u32 second, u32 operation, std::uint8_t fill = 0) {
        // Eight words of head, then 56 words or 224 bytes of data, the longest piece that one
        // command can carry. first, second and operation with the data make the 236 bytes. The
        // multiplication repeats fill in all four bytes of a word: 7 becomes 0x07070707.
        Words payload{3, 9, 4, 0x10610299, 82, first, second, operation};
        payload.resize(8 + 56, fill * 0x01010101U);
        return fib(500, payload);
    }
};

TEST_F(Commands, ResultsFollowTheState) {
    // The rows run in order on one controller and lean on each other. Command 21 with {1, 5} gets
    // 3 while 50 holds drive 1 locked and 64 after 49 has released it; 243 on slice 7 is refused
    // until 242 has been there; 26 with slice 6 works once 42 has ended its being a spare. A new
    // row can therefore change the results of those after it.
    const struct {
        u32 command;
        Words parameters;
        u32 result;
    } steps[] = {
        {25, {1, 30}, 0},
        {25, {9, 30}, 1},
        {59, {0, 64}, 153},
        {59, {7, 64}, 154},
        {51, {0}, 141},
        {50, {1}, 11},
        {21, {1, 5}, 3},
        {49, {1}, 13},
        {21, {1, 2}, 61},
        {21, {1, 5}, 64},
        {21, {1, 6}, 60},
        {61, {5}, 163},
        {61, {5}, 176},
        {41, {0x80000000, 6}, 82},
        {41, {0x80000000, 40}, 219},
        {42, {0x80000000, 7}, 219},
        {65, {30}, 173},
        {65, {30}, 219},
        {66, {}, 174},
        {65, {30}, 432},
        {205, {5}, 219},
        {205, {30}, 0},
        {254, {14}, 431},
        {254, {3, 0}, 218},
        {242, {3}, 219}, // a member
        {242, {6}, 219}, // a spare
        {243, {7}, 219},
        {242, {7}, 403},
        {243, {7}, 405},
        {104, {}, 250},
        {17, {5, 1, 2}, 219},       // a number where the last word promises a UID
        {17, {0x00010000, 1}, 219}, // and the other way round
        {24, {0}, 89},
        {26, {0, 6}, 219}, // a spare
        {42, {0x80000000, 6}, 82},
        {26, {0, 6}, 37},
        {30, {0, 9}, 219}, // the second half is not filled yet
        {172, {10}, 219},
        {14, {200}, 219},
    };
    // A wrong result does not stop the loop, so look at the first failing row first; later ones
    // may follow from it.
    for (const auto& step : steps)
        EXPECT_EQ(ct(step.command, step.parameters).result(), step.result)
            << step.command << " with " << testing::PrintToString(step.parameters);
    EXPECT_EQ(info(5).taskPriority, 30U);
    // The mask is 0x2001: both bits must be set, and the others may be anything.
    EXPECT_EQ(info(0).flags1 & (1U << 13 | 1), 1U << 13 | 1);
}

TEST_F(Commands, MorphTakesEffectWhenItsJobEnds) {
    // RAID 5 with a fourth member, slice 6.
    ASSERT_EQ(ct(252, {}, 0, bytesFrom(std::array<u32, 39>{1, 4, 1, 512, 600000000, 0, 2, 6})).result(), 253U);
    // The request is accepted, but the drive keeps its three members while the job runs.
    EXPECT_EQ(info(1).taskType, 3U);
    EXPECT_EQ(info(1).numChildren, 3U);
    auto uid = info(1).uid;
    does({"time", "60"});
    EXPECT_EQ(info(1).numChildren, 4U);
    // Four members less one for parity leave 3 * 600000000 = 1800000000 blocks.
    EXPECT_EQ(std::uint64_t{info(1).numBlocks}, 3 * 600000000U) << "the request names the size of one member";
    EXPECT_EQ(info(1).uid, uid);
    EXPECT_STREQ(info(1).name, "DATA");
}

TEST_F(Commands, AFailedDriveIsForcedOnline) {
    does({"pull", "10"});
    does({"pull", "11"});
    ASSERT_EQ(ct(229, {1}, 264).at(4), 1U);
    // Putting the drives back is not enough; the logical drive stays offline until it is forced.
    does({"insert", "10"});
    does({"insert", "11"});
    auto uid = ct(165, {1}).w(3), age = ct(11).result();
    // Laid out by hand because ct would overwrite word 5.
    auto force = [&](u32 listAge) { return fib(500, {2, 224, 1, uid, 1, 0, listAge}).w(2); };
    EXPECT_EQ(force(age - 1), 390U);
    EXPECT_EQ(force(age), 287U);
    // The forced change itself raises the age by one, so age + 1 passes the age check and meets
    // the next one.
    EXPECT_EQ(force(age + 1), 395U) << "now it is online";
    EXPECT_EQ(ct(229, {1}, 264).at(4), 0U);
}

TEST_F(Commands, PropertiesAreCheckedRowByRow) {
    // Marks a single property as selected and valid and sends the whole record. Word 0 says that
    // the request was understood, word 10 is the property's own result, with 0 for success.
    auto set = [&](u32 property, unsigned offset, std::uint8_t value) {
        QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE record{};
        record.bytes[0] = 26;
        record.select(property);
        record.setValid(property);
        record.bytes[offset] = value;
        _FIB request(500, 480);
        std::memcpy(request.payload.data(), record.bytes, sizeof record.bytes);
        EXPECT_EQ(send(request), 0);
        EXPECT_EQ(request.word(0), 0U);
        return request.word(10);
    };
    auto byte = [&](unsigned offset) { return fib(500, {25}).data[offset]; };
    EXPECT_EQ(set(132, 204, 1), 0U);
    EXPECT_EQ(byte(204), 1);
    // 3 is refused for a property that has just taken 1, and with another number than the property
    // below.
    EXPECT_EQ(set(132, 204, 3), 441U);
    EXPECT_EQ(set(149, 248, 1), 440U);
    EXPECT_EQ(set(42, 49, 0), 0U);
    EXPECT_EQ(byte(49), 0xC0) << "one bit of the byte";
    EXPECT_EQ(set(147, 232, 0x0F), 0U);
    EXPECT_EQ(byte(245), 0xFF) << "lanes 8 to 15 in transit";
    // This is the command that also brings new flash contents into use; it ends the transit.
    EXPECT_EQ(fib(500, {3, 9, 4, 0, 21}).w(0), 0U);
    EXPECT_EQ(byte(245), 0);
    // Property 129 cannot be changed while drive 7 has preserved data. own(6, 7) removes that, and
    // the same request then succeeds.
    does({"preserve", "7", "20"});
    EXPECT_EQ(set(129, 201, 1), 433U);
    EXPECT_EQ(own(6, 7).result(), 218U);
    EXPECT_EQ(set(129, 201, 1), 0U);
}

TEST_F(Commands, OwnInterface) {
    EXPECT_EQ(own(1, 0, 65536).at(0), 8U);
    EXPECT_EQ(own(3, 0, 65536).at(4 + 48), 1U) << "the second expander's ID";
    // Byte 9 of the request picks the port. Port 2 answers with 0 in byte 2 and names target 18;
    // port 6 gives 0x16 there. Subject 9 names no expander and fails as a whole.
    auto discover = own(4, 1, 452, {0x40, 0x10, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0});
    EXPECT_EQ(discover.data[2], 0);
    EXPECT_EQ(discover.data[24 + 7], 18) << "the drive in slot 2";
    EXPECT_EQ(own(4, 1, 452, {0x40, 0x10, 0, 0, 0, 0, 0, 0, 0, 6, 0, 0, 0, 0, 0, 0}).data[2], 0x16);
    EXPECT_EQ(own(4, 9, 452).result(), 661U);
    auto counters = own(8, 0, 65536);
    EXPECT_EQ(counters.at(0), 3U);
    EXPECT_EQ(counters.at<std::uint64_t>(8 + 23 * 8), 24U);
    EXPECT_EQ(counters.at<std::uint64_t>(8 + 24 * 8 + 118 * 8 + 8), 2001U);
    // Reads the current record first, so that the value changed below is the one thing that can be
    // at fault.
    auto params = take<PERF_MODE_PARAMS>(own(7, 29, sizeof(PERF_MODE_PARAMS)).data);
    params.values[0] = 91;
    EXPECT_EQ(own(7, 29, 0, bytesFrom(params)).result(), 657U);
    params.values[0] = 12;
    // The value is now acceptable, but mode 0 takes no changes; mode 29 does.
    EXPECT_EQ(own(7, 0, 0, bytesFrom(params)).result(), 655U);
    EXPECT_EQ(own(7, 29, 0, bytesFrom(params)).result(), 218U);
    EXPECT_EQ(take<PERF_MODE_PARAMS>(own(7, 29, sizeof params).data).values[0], 12);
    does({"own", "off"});
    // With the interface off the command itself is refused, which shows in word 0 rather than in
    // the result.
    EXPECT_EQ(own(3, 0, 65536).w(0), 10004U);
}

TEST_F(Commands, EnclosuresTellTheirSlots) {
    // words may have up to five entries, since the length belongs in word 7. The answer's data
    // starts behind eight words, at byte 32.
    auto enclosure = [&](u32 command, u32 length, const Words& words) {
        Words payload{12, command};
        payload.insert(payload.end(), words.begin(), words.end());
        payload.resize(8);
        payload[7] = length;
        auto reply = fib(500, payload, largeFibSize);
        EXPECT_EQ(reply.w(1), command);
        return reply;
    };
    EXPECT_EQ(enclosure(1 << 16, 4, {}).at(32), 2U);
    EXPECT_EQ(enclosure(9 << 16, 0, {17}).w(3), 1U);
    EXPECT_EQ(enclosure(2 << 16 | 0x240, 168, {0}).at(32 + 16), 8U);
    // There are two enclosures, so number 5 is answered with 16.
    EXPECT_EQ(enclosure(2 << 16 | 0x240, 168, {5}).w(0), 16U);
    auto status = enclosure(100 << 16 | 0x2002, 1024, {1, 2}).data;
    EXPECT_EQ(status[32], 2);
    EXPECT_EQ(status[32 + 8 + 4], 1);
    // Slots take four bytes each from byte 44 on, so slot 5 is at 44 + 20 = 64.
    EXPECT_EQ(status[32 + 8 + 4 + 4 * 5], 5) << "slot 5 is empty";
    does({"set", "inline", "on"});
    EXPECT_EQ(enclosure(100 << 16 | 0x2002, 4096, {1, 2}).w(2), 201U) << "no piece comes with an enclosure's first answer";
    does({"pull", "30"});
    EXPECT_EQ(enclosure(1 << 16, 4, {}).at(32), 1U);
    // Numbers close up when an enclosure goes: 0 now means the one at address 31, and 1 means
    // none.
    EXPECT_EQ(enclosure(7 << 16, 0, {0}).w(4), 31U) << "the first that is left";
    EXPECT_EQ(enclosure(7 << 16, 0, {1}).w(0), 16U);
}

TEST_F(Commands, FlashKeepsWhatWasWritten) {
    // Command 703 tells the build that is stored, 701 the one that is running; they differ between
    // the activation and the reset.
    auto build = fib(703).at(40);
    EXPECT_EQ(flash(0, 0, 17).at(20), 0x0012F0F0U);
    // 0x1205A announces a length of 300 bytes, 0x12033 writes a piece at an offset, and 0x12066
    // activates what has been written.
    EXPECT_EQ(flash(0, 300, 0x1205A).w(0), 0U);
    EXPECT_EQ(flash(0, 224, 0x12033, 7).w(0), 0U);
    // 224 + 224 = 448 exceeds 300. The next piece would start at 225 although the first ended at
    // 223.
    EXPECT_EQ(flash(224, 224, 0x12033, 7).w(0), 5U) << "beyond the announced length";
    EXPECT_EQ(flash(225, 75, 0x12033, 7).w(0), 5U) << "leaves a byte out";
    EXPECT_EQ(flash(0, 0, 0x12066).w(0), 5U) << "not complete";
    EXPECT_EQ(fib(703).at(40), build);
    // A new announcement starts over, so the piece at 0 must be sent again; 224 + 76 = 300 then
    // completes the image.
    EXPECT_EQ(flash(0, 300, 0x1205A).w(0), 0U);
    EXPECT_EQ(flash(0, 224, 0x12033, 7).w(0), 0U);
    EXPECT_EQ(flash(224, 76, 0x12033, 7).w(0), 0U);
    EXPECT_EQ(flash(0, 0, 0x12066).w(0), 0U);
    EXPECT_EQ(flash(0, 224, 0x12078).data[32 + 223], 7);
    EXPECT_EQ(fib(703).at(40), build + 1);
    EXPECT_EQ(fib(701).w(2), build) << "runs after a reset";
    fib(500, {3, 9, 4, 0, 21});
    EXPECT_EQ(fib(701).w(2), build + 1);
}

TEST_F(Commands, RawScsi) {
    constexpr u32 room = 1024;
    // The request holds the buffer's address in 32 bits.
    std::pmr::vector<char> data(room, &faux_LowMemory()); // below 4 GiB
    // The sense key, 0 when the command went well.
    const auto scsi = [&](u32 target, const Bytes& cdb, u32 direction = UvoRawSrb::fromDrive) {
        // The reply has to lie directly behind the request, as one call takes both through a
        // single address.
        struct {
            UvoRawSrb request;
            UvoRawSrbReply reply;
        } srb{};
        srb.request.target = target;
        srb.request.flags = direction;
        srb.request.size = sizeof srb.request;
        srb.request.cdbLength = u32(cdb.size());
        std::ranges::copy(cdb, srb.request.cdb);
        srb.request.data = u32(reinterpret_cast<std::uintptr_t>(data.data()));
        srb.request.dataLength = room;
        EXPECT_EQ(ioctl(file, FSACTL_SEND_RAW_SRB, &srb), 0);
        // 4 means that the drive reported an error, 0x12 that fewer than 1024 bytes moved and 1
        // that the room was filled. An inquiry of 96 bytes thus ends with 0x12.
        EXPECT_EQ(srb.reply.srbStatus, srb.reply.scsiStatus ? 4U : srb.reply.transferred < room ? 0x12U : 1U);
        return srb.reply.sense[2];
    };
    const auto writeBuffer = [&](u32 target, std::uint8_t buffer, u32 offset, u32 length) {
        const auto byte = [](u32 value) { return std::uint8_t(value); };
        // Offset and length are sent with two bytes each and a zero above them, so both must stay
        // below 65536.
        return scsi(target, {0x3B, 7, buffer, 0, byte(offset >> 8), byte(offset), 0, byte(length >> 8), byte(length), 0},
                    UvoRawSrb::toDrive);
    };
    const Bytes inquiry{0x12, 0, 0, 0, 96, 0}, ready(6), read{0x08, 0, 0, 0, 1, 0};
    EXPECT_EQ(scsi(16, inquiry), 0);
    EXPECT_EQ(std::string(&data[8], &data[24]), "SIMULATESATA SSD");
    EXPECT_EQ(scsi(16, read), 5);

    // The command names slice 6, the calls below target 14; both mean the same drive.
    const auto quiesce = [&](bool on) { EXPECT_EQ(ct(251, {}, 1032, bytesFrom(std::array{on ? 0x101U : 0x201U, 1U, 6U})).result(), 218U); };
    quiesce(true);
    EXPECT_EQ(scsi(14, ready), 2);
    EXPECT_EQ(writeBuffer(14, 0, 0, 1024), 0);
    EXPECT_EQ(writeBuffer(14, 0, 1025, 1024), 5) << "leaves a byte out";
    EXPECT_EQ(writeBuffer(14, 0, 1024, 1025), 5) << "longer than what came with it";
    // The refused pieces have not disturbed the sequence: the image still goes on at 1024.
    EXPECT_EQ(writeBuffer(14, 0, 1024, 100), 0);
    quiesce(false);
    EXPECT_EQ(scsi(14, ready), 0);

    EXPECT_EQ(writeBuffer(30, 2, 0, 100), 0);
    EXPECT_EQ(writeBuffer(30, 0, 0, 100), 5) << "an expander has no such buffer";

    // A failed drive can still say what it is, but other commands end with key 4.
    does({"fail", "14"});
    EXPECT_EQ(scsi(14, inquiry), 0);
    EXPECT_EQ(scsi(14, ready), 4);
    EXPECT_EQ(writeBuffer(14, 0, 0, 100), 4);
}

// Each command that changes something, with words that name nothing.
TEST_F(Commands, WhatIsNotThereIsRefused) {
    constexpr u32 missing = 0xEEEE;
    std::vector<std::string> good;
    for (const auto& row : uvosim::allRows()) {
        if (row.effect == uvosim::reads || row.sub == uvosim::anyCommand) continue;
        const bool events = row.fib == 700;
        // Fills the places for drives, slices and handles with a number that none of them has; the
        // words that select the command are then put over it.
        Words words(400, missing);
        words[0] = events ? row.sub : row.vm;
        // Events have the command in word 0 alone. For others word 0 is the VM command, and the
        // one below it goes in word 4 for VM command 3 and in word 1 otherwise.
        if (!events) words[row.vm == 3 ? 4 : 1] = row.sub;
        if (row.operation != uvosim::anyCommand) words[2] = row.operation;
        const auto reply = fib(std::uint16_t(row.fib), words, largeFibSize);
        // The word with the result depends on the kind too: 1 for events, 2 for container
        // commands, 0 for the rest.
        if (reply.w(events ? 1 : row.vm == 2 ? 2 : 0) == row.good) good.emplace_back(row.name);
    }
    std::ranges::sort(good);
    // These take effect because they need no object. Another name turning up in good means that a
    // command accepted a number that does not exist. The list is in byte order, capitals before
    // small letters, to match the sort.
    const std::vector<std::string> nameNothing{
        "ALARM_ON_OFF", "ALARM_SET_STATE", "CLEAR_PPI_TABLE", "ClearDeadDriveLog",   "HARDWARE_TEST", "PAUSE_IO",
        "RECONFIG",     "RELEASE_IO",      "ResetAdapter",    "SET_FAILOVER_OPTION", "SendAPIReport", "VERIFY_CONTAINER"};
    EXPECT_EQ(good, nameNothing);
}

TEST_F(Commands, TheEventLogComesByTransfer) {
    EXPECT_EQ(fib(900).w(2), 366U);
    does({"event", "13", "0", "1", "1"});
    does({"event", "14", "0", "3", "1"});
    auto start = fib(900);
    ASSERT_EQ(start.w(2), 201U);
    EXPECT_EQ(start.w(3), 145U);
    // Fetched by hand, as ct collects pieces for its own commands alone: word 5 names the transfer
    // and word 6 is the first piece.
    auto piece = fib(500, {2, 83, 0, 0, 0, start.w(5), 0});
    EXPECT_EQ(piece.data[32], 1);
    // The first record is that of event 14, the later of the two.
    EXPECT_EQ(piece.at(32 + 1 + 8), 14U);
    // Empties the log, which gives the result from the start again.
    fib(901);
    EXPECT_EQ(fib(900).w(2), 366U);
}

} // namespace
