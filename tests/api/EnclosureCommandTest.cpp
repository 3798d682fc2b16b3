/*
 * Puts enclosure requests through RirEnclosureMgt on a simulated controller and checks the status
 * returned, the answer left in the request or in the caller's buffer, and the messages that were
 * sent. The calls of a test share one request object, so an answer must be read before the next
 * call clears it. Some tests alter the controller's replies beforehand to see how refusals,
 * overlong answers and disturbed transfers are handled.
 */
#include "tests/api/SimulatedHost.h"

namespace {

class EnclosureCommandTest : public SimulatedHost {
protected:
    RIR_STATUS ask(std::int32_t command, std::int32_t subCommand, std::uint32_t first = 0, std::uint32_t second = 0) {
        // The buffer is carried over from call to call, so one that was set once serves until
        // another is set. Its pointer and length must be read before the request is cleared, which
        // would wipe them.
        const std::uint32_t length = request.bufferLength;
        void* buffer = request.buffer();
        request = {};
        request.command = command;
        request.subCommand = subCommand;
        request.parameters[0] = first;
        request.parameters[1] = second;
        request.setBuffer(buffer, length);
        return RirEnclosureMgt(handle, &request);
    }
    std::uint32_t word(std::size_t offset) const { return take<std::uint32_t>(request.data, offset); }

    RIR_ENCLOSURE_MGT request{};
};

constexpr std::int32_t enclosureOperation = 2, slotOperation = 3, pages = 100;
constexpr std::int32_t configuration = 0x240, state = 0x280, readPage = 0x2002, writePage = 0x2000;

} // namespace

TEST_F(EnclosureCommandTest, AnswersGoWhereTheSubCommandSays) {
    ASSERT_EQ(ask(1, 0), 1U);
    EXPECT_EQ(word(0), 2U);
    ASSERT_EQ(ask(7, 0, 1), 1U);
    EXPECT_EQ(std::uint32_t{request.parameters[2]}, 31U); // the target of enclosure 1
    ASSERT_EQ(ask(9, 0, 11), 1U);
    EXPECT_EQ(word(4), 3U); // its slot

    ASSERT_EQ(ask(enclosureOperation, configuration, 1), 1U);
    EXPECT_EQ(word(0), 1U);
    EXPECT_EQ(word(72), context().serial());
    EXPECT_EQ(request.direction, 0x40U);
    ASSERT_EQ(ask(enclosureOperation, state, 1), 1U); // longer than one FIB
    // Offsets are written as a position less 176, so this reads the word at byte 112 of data.
    EXPECT_EQ(word(288 - 176), 16U);                  // the target in the first slot
    EXPECT_EQ(request.data[1020 - 176 + 4 * 3 + 3], 1U);
    EXPECT_EQ(request.direction, 0x80U);
    // 448 + 448 + 12 bytes make up the 908, hence three messages.
    EXPECT_EQ(sent(500, 83).size(), 3U); // 908 bytes in pieces of 448
}

TEST_F(EnclosureCommandTest, PagesTravelThroughTheCallersBuffer) {
    std::vector<std::uint8_t> page(8192);
    request.setBuffer(page.data(), std::uint32_t(page.size()));
    ASSERT_EQ(ask(pages, readPage, 0, 0), 1U); // a short page in a long buffer
    EXPECT_EQ(page[3], 7);
    ASSERT_EQ(ask(pages, readPage, 0, 10), 1U);
    // Bytes 2 and 3 hold, high byte first, the length of what follows the 4-byte header: 1 and 32
    // would give 4 + 256 + 32 = 292.
    const std::size_t length = 4U + page[2] * 256U + page[3];
    ASSERT_GT(length, 256U);
    EXPECT_EQ(page[0], 10);
    EXPECT_EQ(page[length - 1 - 8], 15); // end of the SAS address of the last drive

    std::vector<std::uint8_t> control(600);
    control[0] = 2;
    control[8 + 4] = 0x80; // select the first slot and identify it
    control[8 + 4 + 2] = 2;
    request.setBuffer(control.data(), std::uint32_t(control.size()));
    // Sending this page is accepted on a read-only handle as well, unlike the slot operation that
    // RefusalsAreTold tries.
    reopen(RIR_ACC_READ_ONLY);
    ASSERT_EQ(ask(pages, writePage, 0, 2), 1U);
    EXPECT_EQ(log().back().size, 2048U); // too long for an ordinary FIB
    EXPECT_EQ(log().back().fib.size, 480 + 600 - 448);
    request.setBuffer(page.data(), std::uint32_t(page.size()));
    ASSERT_EQ(ask(pages, readPage, 0, 2), 1U);
    EXPECT_EQ(page[8 + 4 + 2] & 2, 2);

    request.setBuffer(control.data(), 1985);
    EXPECT_EQ(ask(pages, writePage, 0, 2), 7U);
}

TEST_F(EnclosureCommandTest, AnswerLongerThanItsPlaceIsRefused) {
    // One byte more than the 908 that the state answer takes elsewhere in these tests.
    answers("500/12", "w3=909");
    EXPECT_EQ(ask(enclosureOperation, state), 37U);
    EXPECT_EQ(sent(500, 84).size(), 3U); // each time the controller may forget the transfer
}

TEST_F(EnclosureCommandTest, AnswerThatWasLostToOthersIsAskedForAgain) {
    // Lets the first piece through and spoils the second, once. The transfer then starts from the
    // beginning, so two pieces are wasted before the three good ones: five in all.
    does({"override", "500/2/83", "skip=1", "times=1", "w0=5"});
    EXPECT_EQ(ask(enclosureOperation, state, 1), 1U);
    EXPECT_EQ(word(288 - 176), 16U);
    EXPECT_EQ(sent(500, 83).size(), 2U + 3);
}

TEST_F(EnclosureCommandTest, RefusalsAreTold) {
    struct Case {
        const char* status;
        std::uint32_t result;
    };
    for (const Case& one :
         {Case{"16", 262}, {"17", 263}, {"18", 264}, {"19", 265}, {"20", 266}, {"21", 257}, {"22", 369}, {"23", 515}, {"99", 257}}) {
        answers("500/12", "w0=" + std::string(one.status));
        EXPECT_EQ(ask(enclosureOperation, configuration), one.result) << one.status;
        // The serial number is filled in even when the controller refuses.
        EXPECT_EQ(word(72), context().serial());
        answersAgain();
    }
    answers("500/12", "w0=10004"); // a firmware that manages no enclosures
    EXPECT_EQ(ask(enclosureOperation, configuration), 369U);
    answersAgain();
    forget();
    EXPECT_EQ(ask(102, 0), 264U);
    EXPECT_EQ(ask(enclosureOperation, 0x8003), 265U);
    // With read-only access both operations below end with 122, and the log stays empty because
    // nothing is sent for them.
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(ask(slotOperation, 0x1), 122U);
    EXPECT_EQ(ask(enclosureOperation, 0x285), 122U);
    EXPECT_TRUE(log().empty());
}
