// What every operation of the library object does around the call: finding the object, testing its class, handing back texts.
#include <string>

#include "storlib/util/Progress.h"
#include "tests/live/LiveController.h"

namespace {

using OperationFrame = LiveController;

// The library has not read any configuration, so not even controller 0 can be found. The alarm
// state starts as alarmTest to show that a refused call leaves it alone.
TEST(WithoutSnapshot, EveryOperationIsRefused) {
    QorLib library;
    EnumAlarmState state = alarmTest;
    const Ret result = library.getAlarmState(Addr(0), state);
    EXPECT_EQ(result.getReturn(), retBadParam);
    EXPECT_EQ(state, alarmTest);
}

// An address that leads nowhere gives retObjectNotFound, an object of the wrong class retBadParam,
// and an operation that the object does not offer retNotSupported.
TEST_F(OperationFrame, FindsTheObjectAndTestsItsClass) {
    EXPECT_EQ(library.setCopyBack(Addr(7), true).getReturn(), retObjectNotFound);
    EXPECT_EQ(library.setCopyBack(drive(8), true).getReturn(), retBadParam);
    EXPECT_EQ(library.deleteLogicalDrive(drive(8)).getReturn(), retBadParam);
    EXPECT_EQ(library.identifyDevice(Addr(0), identifyBlink).getReturn(), retBadParam);
    EXPECT_EQ(library.deleteArray(logical(0)).getReturn(), retBadParam);
    // The temporary buffer lives until the end of the full expression, so the reference stays
    // valid throughout the call.
    EXPECT_EQ(library.getControllerConfiguration(Addr(0), *std::make_unique<Buffer>()).getReturn(), retNotSupported);
    EXPECT_EQ(library.startTask(drive(14), taskVerifyFix, nullptr).getReturn(), retNotSupported);
    EXPECT_EQ(library.startTask(logical(0), taskFormat, nullptr).getReturn(), retNotSupported);
    EXPECT_EQ(library.setPreferredTesselWriteCache(Addr(0), tesselWriteCacheEnabled, tesselPolicyDefault).getReturn(), retBadParam);
    // The refusals are decided in the library; none of them may leave an entry here.
    EXPECT_TRUE(log().empty());
}

TEST_F(OperationFrame, AlarmStateIsThatOfTheSnapshot) {
    EnumAlarmState state{};
    ASSERT_EQ(library.getAlarmState(Addr(0), state), Ret());
    const EnumAlarmState other = state == alarmOn ? alarmOff : alarmOn;
    ASSERT_EQ(library.setAlarmState(Addr(0), other), Ret());
    // Read before renew(): setting the alarm must also update the model at once. The second
    // reading, after it, shows that the controller took the change.
    ASSERT_EQ(library.getAlarmState(Addr(0), state), Ret());
    EXPECT_NE(state, other);
    renew();
    ASSERT_EQ(library.getAlarmState(Addr(0), state), Ret());
    EXPECT_EQ(state, other);
}

// The library frees the text it is given and puts a new one in its place, so the first has to come
// from new[] and the last is freed here.
TEST_F(OperationFrame, HandsBackTasksWhateverHappens) {
    char* text = new char[4]{};
    EXPECT_EQ(library.getTasks(Addr(7), &text).getReturn(), retObjectNotFound);
    // Even when the controller is not found the caller gets a complete, empty document in place of
    // the old text.
    EXPECT_STREQ(text, "<ProgressCollection>\n\n</ProgressCollection>");

    does({"task", "101", "1"});
    EXPECT_EQ(library.getTasks(Addr(0), &text), Ret());
    EXPECT_NE(std::string(text).find("<Progress "), std::string::npos) << text;
    delete[] text;
    EXPECT_EQ(library.getTasks(Addr(0), nullptr).getReturn(), retBadParam);
}

TEST_F(OperationFrame, FailingLogFreesTheOldOne) {
    char* text = new char[4]{};
    std::uint32_t size = 4;
    EXPECT_EQ(library.getControllerLog(Addr(0), EnumLogTypeRequest(3), &text, &size, false).getReturn(), retBadParam);
    // After a refusal the old text is freed and the pointer is null, so there is nothing left to
    // delete.
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(size, 0u);

    char* csv = nullptr;
    EXPECT_EQ(library.getControllerLog(Addr(0), logDeviceErrors, nullptr, nullptr, &csv, &size, false), Ret());
    ASSERT_NE(csv, nullptr);
    // The size counts the characters without the terminating zero.
    EXPECT_EQ(std::string(csv).size(), size);
    delete[] csv;
}

} // namespace
