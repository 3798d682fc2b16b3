#include "Command/Qor/common/link/commands.h"
#include "tests/api/SimulatedHost.h"

namespace {

class ControllerFeaturesTest : public SimulatedHost {
protected:
    // The bytes that the last device command carried from byte 20 of its payload on, or its word.
    std::uint8_t lastByte(std::size_t offset) const { return log().back().fib.payload[offset]; }
    std::uint32_t lastWord(std::size_t n) const { return log().back().fib.word(n); }
};

} // namespace

TEST_F(ControllerFeaturesTest, StatusTexts) {
    const std::string none = "ERROR TEXT: Could not translate message to its text description. ";
    struct Case {
        std::uint32_t status;
        int known;
        std::string text;
    };
    for (const Case& one : {Case{1, 1, "OK: The operation was successful."},
                            {669, 1, "A rescan is already in progress."},
                            {745, 1, "The controller board does not support this firmware image."},
                            {52, 1, none}, // a status without words
                            {0, 0, none},
                            {700, 0, none},
                            {746, 0, none},
                            {0xFFFFFFFF, 0, none}}) {
        char text[267];
        wchar_t wide[267];
        EXPECT_EQ(RirGetErrorTextA(rirStatus(one.status), text), one.known) << one.status;
        EXPECT_EQ(text, one.text);
        EXPECT_EQ(RirGetErrorTextW(rirStatus(one.status), wide), one.known);
        EXPECT_EQ(std::wstring(wide), std::wstring(one.text.begin(), one.text.end()));
    }
}

TEST_F(ControllerFeaturesTest, MemoryAndBatteryStatesAreTranslated) {
    RIR_NVRAM_INFO info{};
    struct Case {
        const char *memory, *battery;
        std::uint32_t memoryState, batteryState;
    };
    for (const Case& one :
         {Case{"w2=0", "w3=0", 0, 0}, {"w2=3", "w3=1", 3, 2}, {"w2=7", "w3=2", 4, 0}, {"w2=1", "w3=3", 1, 3}, {"w2=4", "w3=4", 4, 1}}) {
        does({"override", "300", one.memory, one.battery});
        ASSERT_EQ(RirNvram(handle, 0, &info), 1U);
        EXPECT_EQ(info.nvramState, one.memoryState) << one.memory;
        EXPECT_EQ(info.batteryState, one.batteryState) << one.battery;
        answersAgain();
    }
    answers("500/2/112", "w2=0"); // no statistics of buffers that lost their drives
    EXPECT_EQ(RirNvram(handle, 0, &info), 1U);
    answersAgain();
    answers("300", "w0=1");
    EXPECT_EQ(RirNvram(handle, 0, &info), 166U);
    answersAgain();
    answers("300", "w1=1");
    EXPECT_EQ(RirNvram(handle, 0, &info), 167U);
}

TEST_F(ControllerFeaturesTest, BatteryIsReconditionedAndReplaced) {
    RIR_NVRAM_INFO info{};
    info.newBattery = 0x12345;
    EXPECT_EQ(RirNvram(handle, 2, nullptr), 602U); // the battery looks after itself
    does({"set", "battery", "on"});
    ASSERT_EQ(RirNvram(handle, 3, &info), 1U);
    EXPECT_EQ(lastWord(2), 3U); // the part of the device layer that has the battery
    EXPECT_EQ(lastByte(20), 0x45);
    EXPECT_EQ(lastByte(21), 0x23);
    EXPECT_EQ(lastByte(22), 0);
    answers("500/3", "w0=5");
    EXPECT_EQ(RirNvram(handle, 3, &info), 535U);
    answersAgain();
    EXPECT_EQ(RirNvram(handle, 5, &info), 92U);

    context().info.adapterOptions &= ~0x200U;
    EXPECT_EQ(RirNvram(handle, 2, nullptr), 1U);
    EXPECT_EQ(lastWord(1), 10U);
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(RirNvram(handle, 2, nullptr), 122U);
}

TEST_F(ControllerFeaturesTest, BatteryRecordTellsWhatIsKnown) {
    RIR_BATTERY_INFO info;
    std::memset(&info, 0xEE, sizeof info);
    EXPECT_EQ(RirBattery(handle, 3, &info), 7U);
    EXPECT_EQ(info.valid, 0xEEEEEEEEU);
    EXPECT_EQ(RirBattery(handle, 1, &info), 620U);
    EXPECT_EQ(info.valid, 0U);

    does({"set", "battery", "on"});
    ASSERT_EQ(RirBattery(handle, 1, &info), 1U);
    EXPECT_EQ(info.valid, 0x8000083FU); // present, capacities, current, dates, temperature
    EXPECT_EQ(info.status, 1U);
    EXPECT_EQ(info.temperature, 2981);
    EXPECT_EQ(info.remainingCapacity, 1800);
    EXPECT_EQ(info.voltage, 0xEEEE); // not part of the short form
    ASSERT_EQ(RirBattery(handle, 2, &info), 1U);
    EXPECT_EQ(info.valid & 0x8000, 0x8000U);
    EXPECT_EQ(info.voltage, 4100);
}

TEST_F(ControllerFeaturesTest, ExtendedBatteryRecord) {
    does({"set", "battery", "on"});
    does({"override", "500/3/" + std::to_string(0x30000), "w10=0x20000000"}); // bytes 22 and 23 of the data
    RIR_BATTERY_INFO info;
    // Everything is known, and the battery is ready.
    does({"override", "500/3/" + std::to_string(0x700000), "w5=0x3FFFF", "w12=0x100000EF"});
    ASSERT_EQ(RirBattery(handle, 2, &info), 1U);
    EXPECT_EQ(info.valid, 0x8003FFBFU);
    EXPECT_EQ(info.status, 0x100000EFU);
    EXPECT_EQ(info.nextRecondition, 0x13121110U);
    EXPECT_EQ(info.voltage, 0x2726);
    EXPECT_EQ(info.halves52[3], 0x3736);
    // Not ready: what was measured says nothing.
    answersAgain();
    does({"override", "500/3/" + std::to_string(0x30000), "w10=0x20000000"});
    does({"override", "500/3/" + std::to_string(0x700000), "w5=0x3FFFF", "w12=0x6F"});
    ASSERT_EQ(RirBattery(handle, 2, &info), 1U);
    EXPECT_EQ(info.valid, 0x80023BB1U);
    EXPECT_EQ(info.status, 0x0FU);
}

TEST_F(ControllerFeaturesTest, Alarm) {
    std::uint32_t values[3] = {1};
    ASSERT_EQ(RirAlarm(handle, 1, values), 1U);
    values[0] = 9;
    ASSERT_EQ(RirAlarm(handle, 0, values), 1U);
    EXPECT_EQ(values[0], 1U);

    const std::uint32_t sound[] = {1, 3, 30}, wrong[] = {1, 5, 30};
    std::ranges::copy(sound, values);
    ASSERT_EQ(RirAlarm(handle, 2, values), 1U);
    EXPECT_EQ(lastWord(8), 1U);
    EXPECT_EQ(lastWord(9), 30U);
    forget();
    std::ranges::copy(wrong, values);
    EXPECT_EQ(RirAlarm(handle, 2, values), 7U);
    EXPECT_TRUE(log().empty());
    values[0] = 0;
    ASSERT_EQ(RirAlarm(handle, 1, values), 1U);
    ASSERT_EQ(RirAlarm(handle, 3, values), 1U);
    EXPECT_EQ(values[0], 2U); // disabled

    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(RirAlarm(handle, 1, values), 122U);
    context().info.adapterOptions &= ~0x800U;
    EXPECT_EQ(RirAlarm(handle, 0, values), 604U);
    for (const char* refusal : {"w2=4", "w0=18"}) { // it was only announced
        answersAgain();
        answers("500/2/190", refusal);
        reopen();
        EXPECT_EQ(context().info.alarmState, 2U) << refusal;
        EXPECT_EQ(RirAlarm(handle, 1, values), 604U) << refusal;
    }
}

TEST_F(ControllerFeaturesTest, Copyback) {
    std::uint32_t state = 9;
    ASSERT_EQ(RirSetCopyback(handle, 5), 1U);
    ASSERT_EQ(RirGetCopyback(handle, &state), 1U);
    EXPECT_EQ(state, 1U);
    ASSERT_EQ(RirSetCopyback(handle, 0), 1U);
    ASSERT_EQ(RirGetCopyback(handle, &state), 1U);
    EXPECT_EQ(state, 0U);
    does({"override", "500/2/216", "skip=1", "w3=3"}); // another way to say that it is on
    EXPECT_EQ(RirSetCopyback(handle, 1), 1U);
    answersAgain();
    answers("500/2/216", "w2=3"); // a refusal
    EXPECT_EQ(RirSetCopyback(handle, 1), 6U);
    context().info.rirSupportedOptions &= ~0x10U;
    EXPECT_EQ(RirGetCopyback(handle, &state), 31U);
}

TEST_F(ControllerFeaturesTest, BiosSettingsAreProperties) {
    struct Case {
        std::uint32_t command, flag;
        int value;
        std::uint32_t property;
        std::size_t offset;
        std::uint8_t byte;
    };
    for (const Case& one : {Case{0, 3, 0, 42, 49, 0x20}, {2, 1, 0, 44, 49, 0x80}, {3, 1, 6, 45, 50, 2}, {4, 0, 300, 38, 82, 44}}) {
        EXPECT_EQ(RirInvokeSetBiosParamsCommand(handle, one.command, one.flag, one.value), 1U) << one.command;
        EXPECT_EQ(lastWord(9), one.property);
        EXPECT_EQ(lastByte(4 + one.property / 8), 1 << one.property % 8);
        EXPECT_EQ(lastByte(one.offset), one.byte);
    }
    EXPECT_EQ(RirInvokeSetBiosParamsCommand(handle, 7, 1, 1), 702U);
    const std::uint8_t device[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_EQ(RirInvokeSetBootDevice(handle, device), 1U);
    EXPECT_EQ(lastWord(32), 0x08070605U);
}

TEST_F(ControllerFeaturesTest, ProgrammableLogic) {
    struct Case {
        std::uint32_t command, subCommand, sentCommand, sentSubCommand;
    };
    for (const Case& one : {Case{1, 3, 0, 0}, {4, 3, 3, 2}, {6, 7, 5, 0}, {7, 1, 6, 0}, {8, 0, 0, 0}}) {
        EXPECT_EQ(RirInvokeCpldCommand(handle, one.command, one.subCommand), 1U);
        EXPECT_EQ(lastWord(2), one.sentCommand) << one.command;
        EXPECT_EQ(lastWord(3), one.sentSubCommand) << one.command;
    }
    answers("913", "w2=144");
    EXPECT_EQ(RirInvokeCpldCommand(handle, 1, 0), 703U);
    EXPECT_EQ(RirInvokeCpldCommand(handle, 2, 0), 1U); // nobody is left to answer
    answersAgain();
    write("/var/log/fsaapi.txt", "");
    answers("913", "errno=5");
    EXPECT_EQ(RirInvokeCpldCommand(handle, 2, 0), 479U);
    EXPECT_NE(read("/var/log/fsaapi.txt").find("RirInvokeCpldCommand: <> catch"), std::string::npos);
}
