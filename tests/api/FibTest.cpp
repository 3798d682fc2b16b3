/*
 * Sends command blocks to a simulated controller and checks what reached the driver, how failures
 * come back and what the trace file records. The simulated host keeps a log of requests; a test
 * sends something, then reads the log or the trace. Answers planted with answers() stay in force
 * until answersAgain(), so their order among the calls matters. The last test needs no traffic and
 * checks the packing of bus, target and lun into one number.
 */
#include <regex>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"
#include "tests/api/SimulatedHost.h"

namespace {
using FibTest = SimulatedHost;
}

TEST_F(FibTest, TheSizeChoosesTheRequest) {
    // The two command numbers keep the requests apart; what picks the driver request is the size
    // argument, which the first call leaves at its default.
    _FIB small(704), large(708);
    RirInternalSendReceiveFib(context(), small);
    RirInternalSendReceiveFib(context(), large, largeFibSize);
    const auto sent = log();
    ASSERT_EQ(sent.size(), 2U);
    EXPECT_EQ(sent[0].request, FSACTL_SENDFIB);
    EXPECT_EQ(sent[0].fib.sentSize, 512);
    EXPECT_EQ(sent[1].request, FSACTL_SEND_LARGE_FIB);
    EXPECT_EQ(sent[1].fib.sentSize, 2048);
    // A failing driver call does not come back in the block; it is thrown as status 479, which
    // attempt() turns into a value.
    answers("704", "errno=5");
    EXPECT_EQ(attempt([&] { RirInternalSendReceiveFib(context(), small); }), 479U);
}

TEST_F(FibTest, LargeTransfersGoOutInChecksummedPieces) {
    const std::uint8_t abc[] = {'a', 'b', 'c'};
    // This is not the common CRC-32 of "abc", which is 0x352441C2, so a library routine cannot
    // simply take its place.
    EXPECT_EQ(RirInternalComputeCrc32(abc), 0xCA6598D0U);

    // One byte more than a piece can carry: 1996 bytes go into the first and 1 into the second.
    // With the 20 bytes in front of the data, a full piece has a payload of 2016 bytes.
    std::vector<std::uint8_t> data(1997, 0x5A);
    const auto transfer = [&] { return attempt([&] { RirInternalSendReceiveFibWithLargeTransfer(context(), 9, data); }); };
    ASSERT_EQ(transfer(), 1U);
    const auto pieces = sent(907);
    ASSERT_EQ(pieces.size(), 2U);
    for (std::uint16_t index : {0, 1}) {
        const std::span<const std::uint8_t> payload(pieces[index].fib.payload);
        EXPECT_EQ(take<std::uint32_t>(payload, 0), 9U);
        EXPECT_EQ(take<std::uint16_t>(payload, 4), index + 1);
        EXPECT_EQ(take<std::uint16_t>(payload, 6), index);
        // Both pieces carry the length of the whole transfer, while the checksum at 16 covers just
        // the data of its own piece.
        EXPECT_EQ(take<std::uint32_t>(payload, 8), 1997U);
        EXPECT_EQ(take<std::uint32_t>(payload, 16), RirInternalComputeCrc32(payload.subspan(20, index == 0 ? 1996 : 1)));
    }

    answers("907", "w0=6"); // complete before the last piece
    EXPECT_EQ(transfer(), 7U);
    answersAgain();
    // An empty transfer is refused with the same status as one that the controller ends too early.
    data.clear();
    EXPECT_EQ(transfer(), 7U);
    // There must be data again, or the 7 for an empty transfer could hide the 31 for the missing
    // option.
    data.resize(1);
    context().info.rirSupportedOptions &= ~0x20000U;
    EXPECT_EQ(transfer(), 31U);
}

TEST_F(FibTest, TheRawPassThroughNeedsALowLevelOrWritingMode) {
    _FIB fib(704);
    EXPECT_EQ(RirSendReceiveFib(handle, &fib), 1U);
    EXPECT_EQ(sent(704).size(), 1U);
    EXPECT_EQ(RirSendReceiveFib(handle, nullptr), 7U);
    context().paused = true;
    EXPECT_EQ(RirSendReceiveFib(handle, &fib), 129U);
    // The controller is still marked as paused here, so 124 also shows that the mode is looked at
    // before the pause.
    context().mode = RIR_ACC_READ_ONLY;
    EXPECT_EQ(RirSendReceiveFib(handle, &fib), 124U);
}

TEST_F(FibTest, TheTraceNamesCommandAndResult) {
    const std::string trace = "/var/log/fsafibs.txt";
    write(trace, "");
    _FIB fib(500, 480);
    fib.word(0, 2);
    fib.word(1, 4);
    RirInternalSendReceiveFib(context(), fib);
    const std::string time = R"(\d\d:\d\d:\d\d\.\d{3})";
    EXPECT_TRUE(std::regex_match(read(trace),
                                 std::regex(time + R"( ContainerCommand\(500\) - CT_GET_CONTAINER_COUNT\(4\), ST_OK\(0\) )" + time + "\n")))
        << read(trace);

    // Emptied before each stage, so that lines of an earlier command cannot satisfy the next
    // check.
    write(trace, "");
    answers("500", "errno=5");
    EXPECT_THROW(RirInternalSendReceiveFib(context(), fib), RIR_STATUS);
    // Without an answer there is no result to name, yet the command still gets its line, with -1
    // in place of the result.
    EXPECT_NE(read(trace).find(", NA(-1) "), std::string::npos) << read(trace);
    answersAgain();

    write(trace, "");
    SetFibDebug(false, nullptr);
    // Sent while tracing is off: it must leave no line, and the count in the closing block starts
    // again at 0.
    RirInternalSendReceiveFib(context(), fib);
    SetFibDebug(true, "again");
    const std::string line = std::string(56, '-') + "\n";
    EXPECT_TRUE(read(trace).ends_with(line + "again, # Fibs = 0\n" + line));
    EXPECT_EQ(read(trace).find("ContainerCommand"), std::string::npos);
}

TEST_F(FibTest, DeviceHandlesUnpackAsTheyWerePacked) {
    struct Case {
        bool large;
        std::uint32_t handle, bus, target, lun;
    };
    // The small form is bus << 7 | lun << 4 | target: 384 + 16 + 10 = 410 = 0x19A. The large form
    // has the bus in the top byte, the lun in the next and the target in the low 16 bits, so
    // 0x02050003 is bus 2, lun 5, target 3.
    for (const Case& one : {Case{false, 0x19A, 3, 10, 1}, {true, 0x02050003, 2, 3, 5}, {true, 0xFFFFFFFF, 255, 65535, 255}}) {
        context().info.rirSupportedOptions = one.large ? 0x200000 : 0;
        EXPECT_EQ(RirApiGetDevtFromBLT(context(), one.bus, one.target, one.lun), one.handle);
        const DeviceAddress address = RirApiGetBLTFromDeviceHandle(context(), one.handle);
        EXPECT_EQ(address.bus, one.bus);
        EXPECT_EQ(address.target, one.target);
        EXPECT_EQ(address.lun, one.lun);
    }
    // The last case left the large form switched on, so the 4 in the top byte is read as the bus
    // and answered with 255.
    EXPECT_EQ(RirApiGetBLTFromDeviceHandle(context(), 0x04000000).bus, 255U); // there is no bus 4
}
