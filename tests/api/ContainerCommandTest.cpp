/*
 * Checks the commands to the firmware at their lowest level: what is sent, how long input and
 * output travel, and which status comes of an answer. A test bends the simulated controller's
 * reply or builds the first answer itself, makes the call, and then looks into the log of
 * requests. `attempt` gives the status that a call throws, or 1 when it returns. `forget` empties
 * the log, so what a later count finds was sent after it.
 */
#include "Command/Qor/common/link/commands.h"
#include "tests/api/SimulatedHost.h"

namespace {
class ContainerCommandTest : public SimulatedHost {};

class SmallFibTest : public SimulatedHost {
protected:
    SmallFibTest() : SimulatedHost("small") {}
};

// The second term shifts the bytes from time to time. With i * 7 alone they would repeat after
// 256, and a piece put 256 bytes off would go unnoticed: now byte 0 is 0 and byte 256 is 1.
std::vector<std::uint8_t> pattern(std::size_t size) {
    std::vector<std::uint8_t> bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = std::uint8_t(i * 7 + i / 251);
    return bytes;
}
} // namespace

// The words of an answer are checked in layers: errno is the driver's refusal, w0 the status, w1
// the subcommand and w2 the result. What a result means depends on the command, hence a call for
// each case.
TEST_F(ContainerCommandTest, TurnsTheFirmwaresResultIntoAStatus) {
    struct Case {
        const char *request, *change;
        std::uint32_t status;
        void (*call)(FSAAPI_CONTEXT&);
    };
    const auto move = [](FSAAPI_CONTEXT& c) { CT_MoveContainer(c, 0, 5); };
    const auto delay = [](FSAAPI_CONTEXT& c) { CT_SetMirrorDelay(c, 0, 10); };
    const auto resume = [](FSAAPI_CONTEXT& c) { CT_ReleaseIo(c); };
    const auto policy = [](FSAAPI_CONTEXT& c) { CT_SetDeviceCachePolicy(c, 8, true); };
    const auto check = [](FSAAPI_CONTEXT& c) { CT_StartTesselBgCheck(c); };
    const auto days = [](FSAAPI_CONTEXT& c) { run(c, ctSetVerifyDelay, {20}); };
    for (const Case& one : {Case{"500/2/21", "w2=64", 1, move},
                            {"500/2/21", "w2=62", 11, move},
                            {"500/2/21", "w2=99", 43, move},
                            {"500/2/21", "w0=5", 37, move},
                            {"500/2/21", "w0=10013", 689, move},
                            {"500/2/21", "w1=22", 38, move},
                            {"500/2/21", "errno=5", 479, move},
                            {"500/2/25", "w2=0", 1, delay}, // 0 is the success of this one and no empty place
                            {"500/2/25", "w2=1", 41, delay},
                            {"500/2/66", "w2=175", 1, resume},
                            {"500/2/66", "w2=176", 116, resume},
                            {"500/2/203", "w2=351", 701, policy},
                            {"500/2/254", "w2=163", 1, check},
                            {"500/2/254", "w2=218", 647, check}, // elsewhere this is success
                            {"500/2/205", "w0=10004", 1, days}}) {
        answers(one.request, one.change);
        EXPECT_EQ(attempt([&] { one.call(context()); }), one.status) << one.request << ' ' << one.change;
        // Overrides would otherwise add up, and a later case with the same request would meet the
        // earlier change.
        does({"override", "clear"});
    }
}

TEST_F(ContainerCommandTest, SendsNothingThatTheControllerDoesNotAnnounce) {
    // Set in the context alone, since that is where the commands look before they send. The
    // controller itself is not changed.
    context().info.rirSupportedOptions2 = 0x20000; // the newer SSD cache only
    context().info.rirSupportedOptions = 0;
    FSAAPI_SW_METADATA sector;
    EXPECT_EQ(attempt([&] { CT_UpdateTesselWriteCacheSettings(context(), 0, 2, 1); }), 31U);
    EXPECT_EQ(attempt([&] { run(context(), ctPoolRemove, {2}); }), 31U);
    EXPECT_EQ(attempt([&] { CT_SetPowerManagement(context(), 0, true, 10, 20, 24); }), 31U);
    EXPECT_EQ(attempt([&] { CT_ReadSWSector(context(), 8, sector); }), 31U);
    // The refusal must come before the request goes out, and not as an answer to it.
    EXPECT_TRUE(log().empty());
}

TEST_F(ContainerCommandTest, PutsParametersAndInputWhereTheFirmwareReadsThem) {
    // The status does not matter in these three calls, as the test looks at the requests.
    attempt([&] { CT_SetName(context(), 2, "A name of more than 16"); });
    attempt([&] { CT_AssignFailover(context(), globalSpares, 6); });
    attempt([&] { CT_ClearFailover(context(), 100, 6); });
    const auto names = sent(500, CT_WRITE_NAME);
    ASSERT_EQ(names.size(), 1U);
    EXPECT_EQ(names[0].fib.word(2), 2U);
    // Of the name 16 characters travel, and the 17th byte is checked to be zero, so nothing runs
    // on into what follows.
    EXPECT_EQ(std::string(names[0].fib.payload.begin() + 32, names[0].fib.payload.begin() + 49), std::string("A name of more t\0", 17));
    const auto spares = sent(500, CT_ASSIGN_FAILOVER);
    ASSERT_EQ(spares.size(), 1U);
    EXPECT_EQ(spares[0].fib.word(2), globalSpares);
    EXPECT_EQ(spares[0].fib.word(3), 6U);
    EXPECT_EQ(spares[0].fib.word(4), 0U);
    // The drive 100 was turned down before a request was made.
    EXPECT_TRUE(sent(500, CT_CLEAR_FAILOVER).empty());
}

// The simulated controller keeps the data of a transfer that a test starts itself.
TEST_F(ContainerCommandTest, FetchesLongAnswersPieceByPiece) {
    const auto data = pattern(5000);
    // A first answer as the firmware would give it: 201 announces a transfer, word3 is its size,
    // word4 the result that counts in the end and word5 the number by which the pieces are asked
    // for.
    _CONTAINERREPONSE first{.status = 0,
                            .subcommand = 0,
                            .result = 201,
                            .word3 = 5000,
                            .word4 = 218,
                            .word5 = uvosim::startTransfer(uvosim::controller(), data),
                            .pieceSize = 0,
                            .capacity = 0};
    std::vector<std::uint8_t> output(6000);
    EXPECT_EQ(ctFetch(context(), bytesOf(first), output).result, 218U);
    EXPECT_TRUE(std::equal(data.begin(), data.end(), output.begin()));
    // What lies behind the 5000 bytes is not touched.
    EXPECT_EQ(output[5000], 0);
    EXPECT_EQ(sent(500, CT_CONTINUE_DATA).size(), 3U);
    EXPECT_EQ(sent(500, CT_STOP_DATA).size(), 1U);

    // More than there is room for: the transfer is closed and the list is not cut.
    forget();
    first.word5 = uvosim::startTransfer(uvosim::controller(), data);
    // One byte less than the data needs.
    std::vector<std::uint8_t> tooSmall(4999);
    EXPECT_EQ(attempt([&] { ctFetch(context(), bytesOf(first), tooSmall); }), 37U);
    EXPECT_TRUE(sent(500, CT_CONTINUE_DATA).empty());
    EXPECT_EQ(sent(500, CT_STOP_DATA).size(), 1U);

    // Refused at the end, and a transfer without data: only closed.
    forget();
    first.word4 = 226;
    first.word5 = uvosim::startTransfer(uvosim::controller(), data);
    // The refusal comes back as a result and is not thrown. No piece is fetched, but the transfer
    // still has to be closed.
    EXPECT_EQ(ctFetch(context(), bytesOf(first), output).result, 226U);
    first.word3 = 0;
    first.word5 = uvosim::startTransfer(uvosim::controller(), data);
    first.word4 = 218;
    EXPECT_EQ(ctFetch(context(), bytesOf(first), output).result, 218U);
    EXPECT_TRUE(sent(500, CT_CONTINUE_DATA).empty());
    EXPECT_EQ(sent(500, CT_STOP_DATA).size(), 2U);
}

TEST_F(ContainerCommandTest, TakesTheFirstPieceOutOfTheFirstAnswer) {
    std::vector<Partition> table(CT_GetPartitionTableSize(context())), inPieces(table.size());
    // Fetched before the switch to the other form, as the table to compare with.
    CT_SendReceiveFIB(context(), CT_GET_PARTITION_TABLE_500, {}, {}, listBytes(table));
    does({"set", "inline", "on"});
    forget();
    EXPECT_EQ(CT_SendReceiveFIB(context(), CT_GET_PARTITION_TABLE_500, {}, {}, listBytes(inPieces)).result, 202U);
    EXPECT_TRUE(std::ranges::equal(listBytes(table), listBytes(inPieces)));
    EXPECT_GT(sent(500, CT_CONTINUE_DATA).size(), 0U);
    // Unlike the transfer above, one that begins in the first answer is not closed by a request.
    EXPECT_TRUE(sent(500, CT_STOP_DATA).empty());

    // A piece of 0 bytes counts as 1, one beyond the answer ends with it.
    _CONTAINERREPONSE first{
        .status = 0, .subcommand = 0, .result = 200, .word3 = 1, .word4 = 218, .word5 = 5, .pieceSize = 0, .capacity = 0};
    std::vector<std::uint8_t> answer(40), output(40);
    for (const std::uint32_t piece : {0U, 5000U}) {
        first.pieceSize = piece;
        put(answer, 0, first);
        // The head of the answer takes 32 bytes, so this is the first byte of the data, and the
        // whole of it as word3 is 1.
        answer[32] = 9;
        forget();
        EXPECT_EQ(ctFetch(context(), answer, output).result, 218U);
        EXPECT_EQ(output[0], 9);
        EXPECT_TRUE(log().empty());
    }
}

TEST_F(SmallFibTest, LargeInputTravelsInALargeFib) {
    // The head adds 48 bytes and the size is rounded up to a multiple of 8: 432 gives 480, and 433
    // gives 481 and so 488, which no longer goes into the small form of 512.
    for (const auto& [input, size, travelled] : {std::tuple{432U, 480U, 512U}, {433U, 488U, 2048U}, {1984U, 2032U, 2048U}}) {
        forget();
        attempt([&, bytes = input] { CT_SendReceiveFIB(context(), CT_SCRUB, {}, pattern(bytes)); });
        ASSERT_EQ(log().size(), 1U);
        EXPECT_EQ(log()[0].fib.size, size) << input;
        EXPECT_EQ(log()[0].size, travelled) << input;
    }
    forget();
    // One byte more than the largest input that fits. It is refused before anything is sent.
    EXPECT_EQ(attempt([&] { CT_SendReceiveFIB(context(), CT_SCRUB, {}, pattern(1985)); }), 37U);
    EXPECT_TRUE(log().empty());

    MiscAdapterStatus status;
    CT_GetMiscStatus(context(), status); // the older form of 40 bytes
    EXPECT_EQ(std::uint32_t(status.serial), uvosim::controller().serial[0]);
}

TEST_F(ContainerCommandTest, HistoryCommandsUseAllSixWordsBothWays) {
    // Word i of the array is word i + 2 of the request and of the answer: the 77 at place 3 is
    // sent as word 5, and w7 comes back at place 5.
    std::array<std::uint32_t, 6> words{0, 3, 0, 77};
    does({"override", "500/2/263", "w3=8", "w7=1200"});
    CT_SendReceiveHistBufferFIB(context(), CT_SMART_HISTORY, words);
    EXPECT_EQ(sent(500, CT_SMART_HISTORY).at(0).fib.word(5), 77U);
    EXPECT_EQ(words[0], 218U);
    EXPECT_EQ(words[1], 8U);
    EXPECT_EQ(words[5], 1200U);
}

TEST_F(ContainerCommandTest, ReadsTheOlderContainerRecord) {
    cttype record;
    std::uint32_t type = 0;
    answers("500/2/178", "w0=10004");
    // This status means that there is no such record, which is told by false and not by throwing.
    EXPECT_FALSE(CT_GetContainer(context(), 1, record, type));
    // Without this bit the older command 5 is used instead of 178. Its record starts at word 8
    // with the number of entries.
    context().info.rirSupportedOptions &= ~0x10U;
    does({"override", "500/2/5", "w0=0", "w8=2", "w11=77"});
    EXPECT_TRUE(CT_GetContainer(context(), 1, record, type));
    EXPECT_EQ(record.entries, 2U);
    EXPECT_EQ(record.partition[0], 77U);
}
