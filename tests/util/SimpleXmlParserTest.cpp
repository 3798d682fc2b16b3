/*
 * Checks a pull parser for simple XML and the list that stores attributes as text. The parser
 * advances by one tag or attribute per parseNext call, and its getters describe the step just
 * taken, so they are read between calls. A helper turns a whole run into one string, which lets a
 * table compare sequences of steps. Malformed input surfaces as an exception with the character
 * and its offset, while text that merely ends early must stop quietly. The number getters of
 * parser and list limit values to the width asked for.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "storlib/util/SimpleXmlParser.h"
#include "storlib/util/XmlAttributeList.h"

namespace {

// Each call as "tag name=value" with "+" for a start tag and "-" for an end tag. The text lies in a block of exactly its size,
// so that a sanitizer sees every byte read behind it.
std::string walk(const std::string& text) {
    std::unique_ptr<char[]> copy(new char[text.size()]);
    std::memcpy(copy.get(), text.data(), text.size());
    SimpleXmlParser parser(copy.get(), static_cast<std::uint32_t>(text.size()));
    std::string calls;
    try {
        // False means that no further tag was found, and the getters are not consulted after that.
        while (parser.parseNext()) {
            calls += std::string(calls.empty() ? "" : " | ") + (parser.foundStartTag() ? "+" : "") + (parser.foundEndTag() ? "-" : "") +
                     (parser.getTag() ? parser.getTag() : "null");
            // Name and value are tested separately: a tag may come without an attribute, and an
            // attribute such as "flag" has a name but a null value. An empty value is not null and
            // shows as "v=".
            if (parser.getName())
                calls += std::string(" ") + parser.getName() + (parser.getValue() ? std::string("=") + parser.getValue() : "");
        }
    } catch (const SimpleXmlException& e) {
        calls += std::string(" !") + e.character + std::to_string(e.offset);
    }
    return calls;
}

TEST(SimpleXmlParser, HandsOutTagsAndAttributes) {
    // The first attribute arrives together with the start tag, later ones in calls with neither
    // flag. A "/>" after attributes ends the tag in a call of its own; without attributes one call
    // reports start and end, as "+-". Entities stay undecoded, comments appear as a tag named
    // "!--", and the closing "?" of a declaration counts as an attribute.
    const struct {
        const char *text, *calls;
    } cases[] = {
        {"<System a=\"1\" b='2'><Controller/></System>", "+System a=1 | System b=2 | +-Controller | -System"},
        {"<A x=\"1\"/>text<B>inner > text</B >", "+A x=1 | -A | +B | -B"},
        {"<A v=\"a>b/c'd&quot;\" w = '\"' ></A>", "+A v=a>b/c'd&quot; | A w=\" | -A"},
        {"<A v=\"\" flag other/>", "+A v= | A flag | A other | -A"},
        {"<?xml version=\"1.0\" ?>\n<A/>", "+?xml version=1.0 | ?xml ? | +-A"},
        {"<!-- Mon 01Jan2024 (tz=0) a/b <A> --><B/><!----><!-- open", "+!-- | +-B | +!--"},
        {"<A b=c>", "+A !c5"},
        {"<A / >", "+A !/3"},
        {"", ""},
        {"no tags", ""},
    };
    for (const auto& c : cases) {
        std::string expected = c.calls;
        // The table shows the tag for the reader, but the failing call never gets to report it.
        // For "<A b=c>" the walk yields just " !c5", the offending character and its index.
        if (std::size_t error = expected.find(" !"); error != expected.npos)
            expected = expected.substr(error); // the call that throws reports no tag
        EXPECT_EQ(walk(c.text), expected) << c.text;
    }
}

TEST(SimpleXmlParser, EndsWithATextThatIsCutAnywhere) {
    const std::string text = "<?xml a='1'?><!-- x --><S a=\"1\" b = '2' c><C d/><E/></S >";
    // There is nothing to compare: the test passes if each prefix, from the empty one to the whole
    // text, ends the loop without a read beyond its block. The helper catches the parser's own
    // exception.
    for (std::size_t length = 0; length <= text.size(); ++length) walk(text.substr(0, length));
}

TEST(SimpleXmlParser, ReadsNumbers) {
    char text[] = "<A a='0x1F' b='0X1F' c='-5' d='18446744073709551615' e='1.5' f>";
    // The size leaves out the terminator, as the parser works by length.
    SimpleXmlParser parser(text, sizeof text - 1);
    parser.parseNext();
    EXPECT_EQ(parser.getULONG(), 31u);
    parser.parseNext();
    // The prefix for hex digits is recognised in lower case alone; with "0X" the number ends at
    // the X and is 0.
    EXPECT_EQ(parser.getULONG(), 0u);
    parser.parseNext();
    EXPECT_EQ(parser.getLONG(), -5);
    parser.parseNext();
    EXPECT_EQ(parser.getULONGLONG(), UINT64_MAX);
    // The same attribute can be read again in another width, and a value that does not fit becomes
    // the largest one instead of losing its high bits.
    EXPECT_EQ(parser.getULONG(), UINT32_MAX);
    parser.parseNext();
    EXPECT_EQ(parser.getDOUBLE(), 1.5);
    parser.parseNext();
    // An attribute without a value reads as 0.
    EXPECT_EQ(parser.getLONGLONG(), 0);
}

TEST(XmlAttributeList, OwnsItsTextsAndConvertsThem) {
    XmlAttributeList_C list;
    char value[] = "18446744073709551615";
    list.Append("big", value);
    // The caller's array is overwritten after the append; the first "big" must still give the old
    // number, so the list has to hold a copy.
    std::strcpy(value, "gone");
    const char* const rest[][2] = {{"low", "-9223372036854775807"}, {"hex", "0x1F"}, {"yes", "True"}, {"no", "yes"}, {"big", "2"}};
    for (const auto& [name, text] : rest) list.Append(name, text);
    list.Append("none", nullptr);
    // An entry without a name is dropped, while one without a value is kept. That makes seven
    // entries: two named "big", then "low", "hex", "yes", "no" and "none".
    list.Append(nullptr, "nothing");

    EXPECT_EQ(list.NumEntries(), 7u);
    // Of two entries with the same name the first one wins, so the later "2" is not seen.
    EXPECT_EQ(list.GetU64("big"), UINT64_MAX);
    EXPECT_EQ(list.GetI64("low"), -INT64_MAX);
    EXPECT_EQ(list.GetLong("low"), INT32_MIN);
    // Unlike the parser, the list reads decimal digits alone and stops at the x.
    EXPECT_EQ(list.GetULong("hex"), 0u);
    EXPECT_TRUE(list.GetBool("yes"));
    // The word "yes" does not count as true, whereas "True" does, capital letter included.
    EXPECT_FALSE(list.GetBool("no"));
    EXPECT_TRUE(list.Exists("none"));
    EXPECT_FALSE(list.Exists("absent"));
    // A missing name gives an empty text rather than null, so Exists is the way to tell the two
    // apart. An index past the last entry, here 7, does give null.
    EXPECT_STREQ(list.GetValue("absent"), "");
    EXPECT_EQ(list.GetName(7u), nullptr);
}

} // namespace
