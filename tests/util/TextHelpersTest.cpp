// Numbers and texts as they come from outside: widths, cuts, raw device text, Base64, names and host paths.
#include <gtest/gtest.h>

#include <string>

#include "storlib/util/Base64.h"
#include "storlib/util/Features.h"
#include "storlib/util/HostPath.h"
#include "storlib/util/Readable.h"
#include "storlib/util/StorTypes.h"
#include "storlib/util/StringUtils.h"
#include "tests/util/HostFolder.h"

TEST(ParseNumber, LimitsAreThoseOfTheType) {
    // Leading blanks are skipped and reading stops at the first character that is no digit.
    EXPECT_EQ(parseNumber<std::int32_t>(" -12x", 10), -12);
    EXPECT_EQ(parseNumber<std::int32_t>("4294967296", 10), INT32_MAX);
    EXPECT_EQ(parseNumber<std::int32_t>("-99999999999999999999", 10), INT32_MIN);
    EXPECT_EQ(parseNumber<std::int32_t>(nullptr, 10), 0);
    EXPECT_EQ(parseNumber<std::uint32_t>("4294967295", 10), UINT32_MAX);
    // A number that is too large becomes the largest one; keeping the low 32 bits would give 0.
    EXPECT_EQ(parseNumber<std::uint32_t>("4294967296", 10), UINT32_MAX);
    EXPECT_EQ(parseNumber<std::uint32_t>(" -1", 10), UINT32_MAX);
    // A minus sign is accepted for unsigned types and wraps around, so -2 becomes 4294967294.
    EXPECT_EQ(parseNumber<std::uint32_t>("-2", 10), UINT32_MAX - 1);
    EXPECT_EQ(parseNumber<std::uint32_t>("-4294967297", 10), UINT32_MAX);
    EXPECT_EQ(parseNumber<std::uint32_t>("0x1F", 16), 31u);
    EXPECT_EQ(parseNumber<std::uint64_t>("18446744073709551615", 10), UINT64_MAX);
    EXPECT_EQ(parseNumber<std::uint64_t>("99999999999999999999", 10), UINT64_MAX);
}

TEST(FixedText, CutsAndForgets) {
    FixedText<4> text = "abcdef";
    EXPECT_EQ(text, "abcd");
    text = "x";
    // Compared with a fresh object, the text shows that no remains of "abcd" lie behind the
    // shorter one. Null, below, counts as empty.
    EXPECT_EQ(text, FixedText<4>("x"));
    text = nullptr;
    EXPECT_TRUE(text.empty());
}

TEST(Readable, TakesWhatIsNoUtf8ForWindows1252) {
    // Valid UTF-8 passes unchanged. Otherwise a byte is read as Windows-1252 by itself, so E2 82
    // turns into two characters. Control characters other than tab and line ends become a question
    // mark, as does 0x81, which has no character there. A sequence that merely looks like UTF-8 is
    // split in the same way.
    const std::pair<const char*, const char*> cases[] = {
        {"plain\t\r\n", "plain\t\r\n"},
        {"\x02\x7F", "??"},
        {"caf\xE9 \x80 \x81", "caf\u00E9 \u20AC ?"},
        {"\u00E9\u20AC\U0001F600", "\u00E9\u20AC\U0001F600"},
        {"\u20AC\xE2\x82", "\u20AC\u00E2\u201A"}, // cut off
        {"\xC0\xAF", "\u00C0\u00AF"},             // longer than it must be
        {"\xED\xA0\x80", "\u00ED\u00A0\u20AC"},   // half a pair of UTF-16
        {"\xEF\xBF\xBF", "\u00EF\u00BF\u00BF"},   // no character of XML
    };
    for (const auto& [bytes, text] : cases) EXPECT_EQ(readable(bytes), text);
}

TEST(StringUtils, RawDeviceText) {
    const unsigned char address[] = {0x50, 0x0a, 0xff};
    char text[16];
    // The length counts bytes of the address; the text needs two digits for each and a terminator,
    // 7 characters here.
    StringUtils::sasAddrToStr(address, text, 3);
    EXPECT_STREQ(text, "500AFF");
    // The tab and the byte above ASCII are replaced one for one, while the blanks and line ends at
    // the end are cut off. The size 16 is an upper bound, as copying stops at the terminator.
    StringUtils::safeASCIICopy(text, "A\tB\xe9 C  \r\n", 16);
    EXPECT_STREQ(text, "A?B? C");
    StringUtils::safeASCIICopy(text, "ABCDEFGH", 4); // the source need not be terminated
    EXPECT_STREQ(text, "ABCD");
    // Text made of blanks alone shrinks to nothing.
    StringUtils::safeASCIICopy(text, "    ", 4);
    EXPECT_STREQ(text, "");
}

TEST(Base64, ThereAndBack) {
    const struct {
        std::string bytes, text;
    } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xfb\xff\xbf", "+/+/"}};
    for (const auto& [bytes, text] : cases) {
        // The encoder appends to what is there, so a caller that reuses a string has to clear it
        // first.
        std::string encoded = "x";
        EXPECT_EQ(b64Encode(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), encoded), 0);
        EXPECT_EQ(encoded, "x" + text);
        std::uint32_t length = 99;
        // The length is computed from the characters including the padding: "Zg==" gives 3
        // although it stands for one byte. Decoding writes f and two zeros.
        EXPECT_EQ(getDataLength(text, length), 0);
        // The extra character behind the data would change if the decoder wrote more than the
        // stated length.
        std::string decoded(length + 1, '#');
        EXPECT_EQ(b64Decode(text, reinterpret_cast<unsigned char*>(decoded.data()), length), 0);
        std::string expected = bytes;
        expected.resize(length); // a zero for each padding character
        EXPECT_EQ(decoded, expected + "#");
    }
}

TEST(Base64, Refusals) {
    std::string text;
    unsigned char room[3] = {1, 1, 1};
    std::uint32_t length;
    // Code 2 stands for a null pointer, even with a length of 0. Code 1 stands for a text whose
    // length is no multiple of four, or for a wrong buffer length.
    EXPECT_EQ(b64Encode(nullptr, 0, text), 2);
    EXPECT_EQ(getDataLength("Zm9vY", length), 1);
    EXPECT_EQ(b64Decode("Zm9v", nullptr, 3), 2);
    EXPECT_EQ(b64Decode("Zm9vY", room, 3), 1);
    // Eight characters need 6 bytes and there is room for 3. The refusal comes before anything is
    // written, as the untouched first byte shows.
    EXPECT_EQ(b64Decode("Zm9vYg==", room, 3), 1);
    EXPECT_EQ(room[0], 1);
}

TEST(Features, NamesLeadToNumbers) {
    EXPECT_EQ(featureNamed("featMorphRaid0ToRaid10"), 32);
    EXPECT_EQ(featureNamed("featSeepromVersion"), 316);
    // Names are matched with their exact case, and featMaxIndex means that there is no such
    // feature.
    EXPECT_EQ(featureNamed("featraid5"), featMaxIndex);
    // The table has empty entries, such as 196, so an empty name has to be refused instead of
    // leading to the first of them.
    EXPECT_EQ(featureNamed(""), featMaxIndex);
    EXPECT_STREQ(FeatureStrings[195], "featLongSerialNumber");
    EXPECT_STREQ(FeatureStrings[196], "");
}

TEST(HostPath, AbsolutePathsMoveBelowTheRoot) {
    EXPECT_EQ(hostPath("/etc/fstab"), hostFolder.root + "/etc/fstab");
    // A relative path is left alone; it follows the working directory and not the root set for the
    // test.
    EXPECT_EQ(hostPath("log.txt"), "log.txt");
}
