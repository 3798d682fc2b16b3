// Event records, their queue and the catalogue of their texts.
#include <set>

#include "CIM_Providers/monitor/Event.h"
#include "CIM_Providers/monitor/NLSParser.h"
#include "CIM_Providers/monitor/NRMEventCollection.h"
#include "CIM_Providers/monitor/StringTokenizer.h"
#include "tests/api/SimulatedHost.h"

namespace {

TEST(NRMEvent, PrintsALineForTheLog) {
    NRMEvent event;
    // An event that was never filled in prints dashes for its unset parts. The first 24 characters
    // of the line are left out of the comparison.
    EXPECT_EQ(event.toString().substr(24), " | --- | UNKN | ---:A--C--S--L--- | ");
    event.set(1234, eventWarning, "text", "name");
    event.objectType = objectLogicalDrive;
    // Unset parts become dashes and numbers are padded: controller 0 gives A00, the unset channel
    // C--, device 12 gives S12 and logical drive 7 gives L007.
    event.address = Addr(0, kUnset, 7, kUnset, 12, kUnset64, kUnset, kUnset);
    EXPECT_EQ(event.toString().substr(24), " | WRN | LDRV | 1234:A00C--S12L007 | text");
}

TEST(NRMEventCollection, DropsItsOldestEvents) {
    NRMEventCollection queue("", 0, eventProgress);
    // The 201 events have the codes 1000 to 1200. The overflow drops the 20 oldest, up to 1019,
    // and puts a warning with code 200 in front: 201 - 20 + 1 = 182.
    for (int i = 0; i < 201; ++i) queue.addEvent(NRMEvent(1000 + i, eventError, "", ""));
    queue.addEvent(NRMEvent(1, EnumEventType{6}, "", "")); // above the level
    ASSERT_EQ(queue.getNumberOfEvents(), 182);
    // getEvents() takes the events out, so the order matters: the first call gets the warning and
    // 1020, the second the other 180, though it asks for 1000.
    const auto first = queue.getEvents(2), rest = queue.getEvents(1000);
    EXPECT_EQ(first[0].code, 200);
    EXPECT_EQ(first[0].type, eventWarning);
    EXPECT_EQ(first[1].code, 1020);
    EXPECT_EQ(rest.size(), 180U);
    EXPECT_EQ(rest.back().code, 1200);
}

// A delimiter counts as a whole, so "::" does not split at a single colon. An empty delimiter
// yields no token at all.
TEST(StringTokenizer, LeavesEmptyTokensOut) {
    const struct {
        const char *text, *delimiter, *tokens;
    } cases[] = {{"a,,b,", ",", "a|b|"}, {"x::y:z", "::", "x|y:z|"}, {"whole", ",", "whole|"}, {",", ",", ""}, {"a", "", ""}};
    for (const auto& c : cases) {
        StringTokenizer tokenizer(c.text, c.delimiter);
        std::string tokens;
        while (tokenizer.hasMoreTokens()) tokens += tokenizer.nextToken() + '|';
        EXPECT_EQ(tokens, c.tokens) << c.text;
    }
}

class Catalogue : public SimulatedHost {
protected:
    Catalogue() : SimulatedHost("empty", false) {}
};

TEST_F(Catalogue, LooksUpAndFillsIn) {
    // The first line that has the key decides, even if it gives no value, as "alone" shows.
    // Indented lines and longer keys do not match.
    write("/texts",
          "#key = comment\n key = indented\nkeys = longer\nkey\tword = \t value \nkey = second\nalone\nalone = late\n"
          "order = {1} and {0}\nphrase = %key% of %none%{0}% full %order%\nloop = a %loop%\nopen = text {\n");
    // In "phrase" the unknown %none% vanishes, the lone percent sign stays, and %order% is filled
    // in with the same arguments. Arguments are not expanded again, and an unclosed brace empties
    // the text.
    const struct {
        const char* key;
        Args arguments;
        const char* text;
    } cases[] = {
        {"key", {}, "value"},
        {"ke", {}, ""},
        {"#key", {}, ""},
        {"alone", {}, ""},
        {"order", {"A", "{0}"}, "{0} and A"},
        {"order", {"A"}, " and A"},
        {"phrase", {"5"}, "value of 5% full  and 5"},
        {"open", {"A"}, ""},
    };
    NLSParser texts("/texts");
    for (const auto& c : cases) EXPECT_EQ(texts.get(c.key, c.arguments), c.text) << c.key;
    // A text that contains itself must still come to an end.
    EXPECT_TRUE(texts.get("loop", {}).starts_with("a a a"));
}

TEST_F(Catalogue, HasEveryText) {
    std::filesystem::copy_file(SOURCE_DIR "/CIM_Providers/monitor/RaidNLS.properties", folder + "/texts");
    NLSParser texts("/texts");
    std::set<std::string> codes;
    std::set<std::string_view> codeKeys;
    for (const MessageRow& row : messageRows) {
        EXPECT_NE(texts.get(std::string(row.message)), "") << row.message;
        EXPECT_EQ(texts.get(std::string(row.action)).empty(), row.action.empty()) << row.action;
        // Several rows may share a code key; it is checked once, or its code would look like a
        // duplicate.
        if (row.codeKey.empty() || !codeKeys.insert(row.codeKey).second) continue;
        const std::string code = texts.get(std::string(row.codeKey));
        EXPECT_GT(std::atoi(code.c_str()), 0) << row.codeKey;
        EXPECT_TRUE(codes.insert(code).second) << row.codeKey;
    }
}

} // namespace
