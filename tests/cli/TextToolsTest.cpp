// Numbers and device addresses on a command line, the words for values, and files of keys and values.
#include <gtest/gtest.h>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "cli/Failure.h"
#include "cli/Queries.h"
#include "cli/TextTools.h"
#include "cli/Words.h"
#include "cli/commands/KeyValueFile.h"
#include "cli/display/Texts.h"
#include "tests/util/HostFolder.h"

namespace {

// Each text goes through both readers. An empty text counts as 0 and leading zeros are ignored,
// but a sign or the prefix 0x is refused. 4294967295 is the largest 32-bit number and passes as
// decimal; read as hexadecimal, its ten digits exceed 32 bits. One more no longer fits as decimal
// either.
TEST(WordsTest, ReadsNumbers) {
    const struct {
        const char* text;
        std::uint32_t decimal, hexadecimal;
    } cases[] = {{"", 0, 0},
                 {"007", 7, 7},
                 {"12a", notANumber, 0x12a},
                 {"-1", notANumber, notANumber},
                 {"0x10", notANumber, notANumber},
                 {"fF", notANumber, 255},
                 {"4294967295", 4294967295, notANumber},
                 {"4294967296", notANumber, notANumber}};
    for (const auto& row : cases) {
        EXPECT_EQ(ascii2int(row.text), row.decimal) << row.text;
        EXPECT_EQ(asciiHex2int(row.text), row.hexadecimal) << row.text;
    }
}

TEST(WordsTest, ReadsDeviceAddresses) {
    TextOut out;
    // Gives the address, or nothing if the reader stopped. The return type is written out because
    // the two return statements differ in type.
    const auto device = [&](std::vector<std::string> words) -> std::optional<DeviceId> {
        // Two words are put in front for the program and the command, so the words of a case start
        // at the third place. The type below is written ::Run because gtest's test class has a
        // member of that name.
        words.insert(words.begin(), {"qorconf", "X"});
        ::Run run{.out = out, .words = words};
        Words reader(run);
        try {
            const DeviceId id = reader.device();
            // Refuses words that are left over: 0,3 followed by 4 is a valid address but must
            // still fail.
            reader.end();
            return id;
        } catch (const Stop& stop) {
            // Each refusal has to carry the code 3. EXPECT is needed here, since ASSERT cannot be
            // used in a function that returns a value.
            EXPECT_EQ(stop.code, 3);
            return {};
        }
    };
    EXPECT_EQ(device({"0,3"}), (DeviceId{0, 3}));
    EXPECT_EQ(device({"0", "3"}), (DeviceId{0, 3}));
    for (const std::vector<std::string>& words :
         std::vector<std::vector<std::string>>{{}, {"0"}, {"a,3"}, {",3"}, {"0,"}, {"0", ""}, {"0,3", "4"}})
        EXPECT_FALSE(device(words)) << testing::PrintToString(words);
}

TEST(TextsTest, DependOnMoreThanOneValue) {
    // The second number refines the first: 1 is Uninitialized with 5 but Failed with 7, and 2 is
    // Optimal with 5 but Impacted with 7.
    EXPECT_STREQ(getLogicalState(1, 5), "Uninitialized");
    EXPECT_STREQ(getLogicalState(1, 7), "Failed");
    EXPECT_STREQ(getLogicalState(2, 7), "Impacted");
    EXPECT_STREQ(getLogicalState(2, 5), "Optimal");
    EXPECT_STREQ(getLogicalState(-1, 5), "Unknown");
    // The same task type 4 gets two names: one if the address holds the controller alone, the
    // other if its third part is set too.
    EXPECT_STREQ(getTaskType(4, Addr(0)), "Background consistency check");
    EXPECT_STREQ(getTaskType(4, Addr(0, kUnset, 3, kUnset, kUnset, kUnset64, kUnset, kUnset)), "Build/Verify");
    EXPECT_EQ(getPowerMgtSupportedStatesString(3, false), "Full rpm,Powered off,Reduced rpm");
    // Days are bits, with Sunday the lowest: 5 is 1 + 4, which gives the first and the third day.
    EXPECT_EQ(stayawakeDayString(5), "sun, tue");
    // Five results are joined into one text. 75 minutes become the time of day 0115; as a
    // duration, 0 is never, 45 is 45m, 120 is 2h and 90 is 1h,30m.
    EXPECT_EQ(stayawakeTimeString(75) + timeString(0) + timeString(45) + timeString(120) + timeString(90), "0115never45m2h1h,30m");
}

TEST(KeyValueFileTest, ReadsWhatItWrote) {
    TextOut out;
    ::Run run{.out = out, .words = {}};
    // Lines that start with # or / are skipped. Key and KEY are the same key and the later value
    // counts, and a key without a value adds no entry. That leaves two entries, for key and other.
    hostFolder.write("/tmp/x.cfg", "# A 1\n/B 2\nKey\t one more\nother 5\nKEY  two\nalone\n");
    fileconfig_t file;
    EXPECT_FALSE(config_init("", file));
    ASSERT_TRUE(config_init("/tmp/x.cfg", file));
    EXPECT_TRUE(config_exists("/tmp/x.cfg"));
    EXPECT_EQ(file.entries.size(), 2u);
    EXPECT_STREQ(config_read("key", file), "two");
    EXPECT_EQ(config_read("A", file), nullptr);

    // The last argument marks a comment line. The first write replaces the content that was read
    // and the later ones add to it. Values start at the same column: 7 characters and 38 blanks,
    // or 10 and 35, both make 45.
    EXPECT_TRUE(config_overwrite(run, "Title", "T", file, true));
    EXPECT_TRUE(config_overwrite(run, "TEN_LETTER", "7", file, false));
    // Without key and value only the comment sign is written.
    EXPECT_TRUE(config_overwrite(run, nullptr, nullptr, file, true));
    EXPECT_EQ(hostFolder.read("/tmp/x.cfg"), "# Title" + std::string(38, ' ') + "T\nTEN_LETTER" + std::string(35, ' ') + "7\n#\n");

    // Reading fails here, so the write that follows must return false and print one message. The
    // output is compared in full, which also shows that the successful writes above printed
    // nothing.
    fileconfig_t lost;
    config_init("/missing/x.cfg", lost);
    EXPECT_FALSE(config_overwrite(run, "a", "b", lost, false));
    EXPECT_EQ(out.text, "\nUnable to write to file\n");
}

TEST(FailureTest, NamesWhatWentWrong) {
    TextOut out;
    ::Run run{.out = out, .words = {"qorconf", "GETCONFIG"}};
    // Builds the result of a failed call from its status and an optional value. The value is
    // stored unsigned, yet a negative one has to come back with its sign, as the check with -5
    // shows.
    const auto api = [](std::uint32_t status, std::int32_t value = 0) {
        Ret ret;
        ret.setApiError(status);
        ret.setUnsignedReturn(static_cast<std::uint32_t>(value));
        return ret;
    };
    const std::pair<Ret, const char*> cases[] = {
        {Ret(), "Unsupported Error (unknown failure)"},    {Ret(-4), " "},
        {Ret(-23), "Unsupported Error (unknown failure)"}, {api(6), "General failure: The requested function failed."},
        {api(1000), "API failure occurred (0x3e8)"},
    };
    // Asking for the sentence also writes to the error log, which is read further down. The status
    // 1000 has no sentence of its own and is shown in hexadecimal as 0x3e8.
    for (const auto& [ret, sentence] : cases) EXPECT_EQ(getErrorMessage(run, ret), sentence);
    EXPECT_NE(getErrorMessage(run, api(730, -5)).find("-5"), std::string::npos);
    const std::string log = hostFolder.read("/var/log/ZentErr.log");
    EXPECT_NE(log.find("QORCONF GETCONFIG ERROR: General failure: The requested function failed.\n"), std::string::npos) << log;
    EXPECT_NE(log.find("   APIReturnCode()       = 0x6\n"), std::string::npos) << log;

    Ret tunable;
    // The first two numbers are the limits. If they are equal, as with 5 and 5 below, the sentence
    // names one value instead of a range.
    tunable.setErrorTunableError(1, 10, 0, 693);
    EXPECT_EQ(getErrorTunableErrorMessage(run, tunable),
              "The value for parameter (MAX_ALLOWED_CRC_ERROR_COUNT) can be in the range of 1 and 10.");
    tunable.setErrorTunableError(5, 5, 0, 693);
    EXPECT_EQ(getErrorTunableErrorMessage(run, tunable),
              "The value for parameter (MAX_ALLOWED_CRC_ERROR_COUNT) can only take one value (5).");
}

TEST(QueriesTest, TellWhetherTheSsdCacheMayCacheWrites) {
    // An adapter whose only feature can be switched on and off; for any other feature it answers
    // 0.
    struct : Adapter {
        int getFeature(FeatureEnum feature) const override { return feature == featTessel3Supported && supported; }
        bool supported = false;
    } adapter;
    // The checks build on each other: support comes first, then the presence of a cache device,
    // then its level and state.
    EXPECT_EQ(TesselWBCValidation(adapter), tesselUnsupported);
    adapter.supported = true;
    EXPECT_EQ(TesselWBCValidation(adapter), tesselMissing);
    // Created with new because the adapter takes it as a child. It is not found as the cache until
    // its mark is set.
    auto* cache = new LogicalDrive(&adapter, 0);
    adapter.addChild(cache);
    EXPECT_EQ(GetTessel(adapter), nullptr);
    cache->isTessel = true;
    const struct {
        int level, state, subState;
        TesselWriteCaching result;
    } cases[] = {{1, 2, 0, tesselReady}, {0, 2, 0, tesselNotRedundant}, {5, 3, 0, tesselNotOptimal}, {5, 2, 7, tesselNotOptimal}};
    for (const auto& row : cases) {
        cache->raidLevel = static_cast<EnumRaidLevel>(row.level);
        cache->state = static_cast<EnumLogicalDeviceState>(row.state);
        cache->subState = static_cast<EnumLogicalDeviceSubState>(row.subState);
        EXPECT_EQ(TesselWBCValidation(adapter), row.result) << row.level << " " << row.state << " " << row.subState;
    }
    EXPECT_STREQ(getPMStateDisplayString(*cache, 0), "Powered Off"); // has no drives
    EXPECT_STREQ(getAdapterChannelType(adapter), "Unknown");
    adapter.addChild(new SASChannel(&adapter, 0, static_cast<EnumSpeed>(503)));
    EXPECT_STREQ(getAdapterChannelType(adapter), "SAS/SATA");
    // Removes the children made with new above; cache must not be used after this.
    adapter.deleteAllChildren();
}

} // namespace
