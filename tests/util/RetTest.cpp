// The result record and its messages.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>

#include "storlib/util/Ret.h"
#include "storlib/util/StatusTexts.h"

namespace {
std::string message(std::int32_t code, std::int32_t status) {
    Ret ret(code);
    ret.setAPIReturn(status);
    // The room is for the longest message, 276 characters, and its terminator. A longer sentence
    // in the tables needs a larger array here and at callers that size theirs the same way.
    char text[277];
    // The function returns the caller's own array, so it can be used directly as an argument.
    EXPECT_EQ(ret.getErrorMessage(text), text);
    return text;
}
} // namespace

TEST(Ret, EqualityCoversEveryWord) {
    EXPECT_EQ(Ret(), Ret(0));
    EXPECT_NE(Ret(0), Ret(-1));
    Ret ret;
    ret.setApiError(7);
    // Setting the code back to 0 does not erase the API status: 7 is still there, and the record
    // differs from a plain success although its code is the same. It takes clear to reset both.
    ret.setReturn(0);
    EXPECT_EQ(ret.getAPIReturn(), 7);
    EXPECT_NE(ret, Ret(0));
    ret.clear();
    EXPECT_EQ(ret, Ret(0));
}

TEST(Ret, SettersMarkTheirOwnWordsAlone) {
    Ret ret;
    ret.setAPIReturn(31);
    // The miscellaneous words carry details and leave the code alone, so it still reads 0.
    ret.setMiscErrors(4, -1);
    EXPECT_EQ(ret.getReturn(), 0);
    // This sets code -2 and overwrites the signed word, which held -1, with 3. The API status 31
    // and the unsigned word 4 survive.
    ret.setBadParam(3);
    EXPECT_EQ(ret.getReturn(), -2);
    EXPECT_EQ(ret.getAPIReturn(), 31);
    EXPECT_EQ(ret.getUnsignedReturn(), 4u);
    EXPECT_EQ(ret.getSignedReturn(), 3);
    // The first three values go to the tunable codes and the fourth to the API status, replacing
    // 31. The signed word keeps the 3 from the bad parameter.
    ret.setErrorTunableError(1, 2, 5, 9);
    EXPECT_EQ(ret.getReturn(), -23);
    EXPECT_EQ(ret.getAPIReturn(), 9);
    EXPECT_EQ(ret.getErrorTunableCode1(), 1);
    EXPECT_EQ(ret.getErrorTunableCode2(), 2);
    EXPECT_EQ(ret.getErrorTunableCode3(), 5);
    EXPECT_EQ(ret.getSignedReturn(), 3);
}

TEST(Ret, MessageFollowsCodeAndStatus) {
    // The code selects the kind of message, and the status matters for some codes alone. For -2
    // and -5 a status with its own sentence yields that sentence, and one without is shown in hex:
    // 32 becomes 0x20, and -1 appears as 0xffffffff because it is printed unsigned. Codes without
    // a case, such as -17 or 6, end as an unknown failure.
    const struct {
        std::int32_t code, status;
        const char* text;
    } cases[] = {
        {0, 0, "Unsupported Error (unknown failure)"},
        {-17, 0, "Unsupported Error (unknown failure)"},
        {-200, 0, "Unsupported Error (unknown failure)"},
        {6, 0, "Unsupported Error (unknown failure)"},
        {-100, 0, "Unsupported Error (parse error)"},
        {-16, 0, "Unsupported Error (invalid command/buffer)"},
        {-6, 0, "Unsupported Error (busy failure)"},
        {-4, 0, "IOCTL failure occurred (0x0)"},
        {-1, 0, "The requested action is not supported"},
        {-2, 30, "Specified driver(s) do not match any currently installed device."},
        {-2, 32, "Parameter Check failure occured (0x20)"},
        {-5, 0, "No further details."},
        {-5, 6, "Feature not supported on RAW devices: The requested function failed."},
        {-5, 253, "The protocol string was invalid.  Try \"TCPIP\", \"SPX\", or \"NETBEUI\"."},
        {-5, 618, "The logical device with the specified UID was not found."},
        {-5, 619, "API failure occurred (0x26b)"},
        {-5, 731, "API failure occurred (0x2db)"}, // has a sentence that is the command line's alone
        {-5, 999, "Cannot delete a partitioned logical device."},
        {-5, -1, "API failure occurred (0xffffffff)"},
    };
    for (const auto& row : cases) EXPECT_EQ(message(row.code, row.status), row.text) << row.code << ", " << row.status;
    EXPECT_EQ(message(-5, 532).size(), 276u); // the longest one comes whole
}

TEST(Ret, StatusTextsHaveGaps) {
    EXPECT_STREQ(statusText(6), "General failure: The requested function failed.");
    EXPECT_STREQ(statusText(745), "The firmware image is not supported on this controller.\n");
    // Null marks a number without a text, whether it falls in a gap (619), directly follows 745 or
    // lies far outside. Callers must check for it before they print.
    for (const std::uint32_t status : {619u, 691u, 746u, 1000u, 0xffffffffu}) EXPECT_EQ(statusText(status), nullptr) << status;
}
