#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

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
        while (parser.parseNext()) {
            calls += std::string(calls.empty() ? "" : " | ") + (parser.foundStartTag() ? "+" : "") + (parser.foundEndTag() ? "-" : "") +
                     (parser.getTag() ? parser.getTag() : "null");
            if (parser.getName())
                calls += std::string(" ") + parser.getName() + (parser.getValue() ? std::string("=") + parser.getValue() : "");
        }
    } catch (const SimpleXmlException& e) {
        calls += std::string(" !") + e.character + std::to_string(e.offset);
    }
    return calls;
}

TEST(SimpleXmlParser, HandsOutTagsAndAttributes) {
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
        if (std::size_t error = expected.find(" !"); error != expected.npos)
            expected = expected.substr(error); // the call that throws reports no tag
        EXPECT_EQ(walk(c.text), expected) << c.text;
    }
}

TEST(SimpleXmlParser, EndsWithATextThatIsCutAnywhere) {
    const std::string text = "<?xml a='1'?><!-- x --><S a=\"1\" b = '2' c><C d/><E/></S >";
    for (std::size_t length = 0; length <= text.size(); ++length) walk(text.substr(0, length));
}

// The attributes of every start tag, each as " name=text:number", up to the end or an error. `collect` goes on to the next tag.
template <class Collect>
std::string attributesOf(const std::string& text, Collect collect) {
    std::vector<XmlAttributeList_C> lists;
    std::string told;
    try {
        std::vector<char> copy(text.begin(), text.end());
        SimpleXmlParser parser(copy.data(), static_cast<std::uint32_t>(copy.size()));
        while (parser.foundStartTag() || parser.parseNext())
            if (parser.foundStartTag() && !collect(parser, lists.emplace_back()) && parser.foundStartTag()) parser.parseNext();
    } catch (const SimpleXmlException& e) {
        told = "error at " + std::to_string(e.offset);
    }
    for (const XmlAttributeList_C& list : lists) { // they outlive parser and text
        told += "\n";
        for (std::uint32_t i = 0; const char* name = list.GetName(i); ++i)
            told += std::string(" ") + name + "=" + list.GetValue(i) + ":" + std::to_string(list.GetLong(name));
    }
    return told;
}

// An element that looks like an earlier one is read by comparing the two. Whatever is changed in it, that must not show.
TEST(SimpleXmlParser, ReadsTheAttributesOfLikeElementsAsItDoesOneByOne) {
    const auto atOnce = [](SimpleXmlParser& parser, XmlAttributeList_C& list) { return parser.readAttributes(list); };
    const auto oneByOne = [](SimpleXmlParser& parser, XmlAttributeList_C& list) {
        if (parser.foundEndTag()) return false;
        do list.Append(parser.getName(), parser.getValue());
        while (parser.parseNext() && !parser.foundStartTag() && !parser.foundEndTag());
        return true;
    };
    const std::string element = R"(<Drive type="disk" id="12" empty="" serialNumberOfTheDrive="Z1 4567/89>0123456789" id="-3"/>)";
    std::vector<std::string> texts = {R"(<A a="1" b='x"y'/><A a="1" b="x"y"/>)",
                                      R"(<A a b/><A a="" b="2"/><A a="1"/><A a="1" b="" c=""/>)"};
    for (std::size_t at = 0; at < element.size(); ++at) {
        texts.push_back(element + element.substr(0, at));
        for (const char* put : {"", "7", "77", " ", "\"", "'", "=", "/", ">", "<"}) {
            const std::string changed = std::string(element).replace(at, 1, put);
            texts.push_back(element + changed + element + changed);
            texts.push_back(changed + element + changed);
        }
    }
    for (const std::string& text : texts) ASSERT_EQ(attributesOf(text, atOnce), attributesOf(text, oneByOne)) << text;
}

TEST(XmlAttributeList, GrowsWithoutChangingTheListsOfLikeElements) {
    char text[] = R"(<A a="1" b="2"/><A a="1" b="3"/>)";
    SimpleXmlParser parser(text, sizeof text - 1);
    XmlAttributeList_C first, second;
    for (XmlAttributeList_C* list : {&first, &second}) {
        parser.parseNext();
        parser.readAttributes(*list);
    }
    for (int i = 0; i < 1000; ++i) second.Append(("more" + std::to_string(i)).c_str(), std::to_string(i).c_str());
    EXPECT_EQ(first.NumEntries(), 2u);
    EXPECT_EQ(first.GetLong("b"), 2);
    EXPECT_EQ(second.GetLong("b"), 3);
    for (int i = 0; i < 1000; ++i) EXPECT_EQ(second.GetLong("more" + std::to_string(i)), i);
}

TEST(SimpleXmlParser, ReadsNumbers) {
    char text[] = "<A a='0x1F' b='0X1F' c='-5' d='18446744073709551615' e='1.5' f>";
    SimpleXmlParser parser(text, sizeof text - 1);
    parser.parseNext();
    EXPECT_EQ(parser.getULONG(), 31u);
    parser.parseNext();
    EXPECT_EQ(parser.getULONG(), 0u);
    parser.parseNext();
    EXPECT_EQ(parser.getLONG(), -5);
    parser.parseNext();
    EXPECT_EQ(parser.getULONGLONG(), UINT64_MAX);
    EXPECT_EQ(parser.getULONG(), UINT32_MAX);
    parser.parseNext();
    EXPECT_EQ(parser.getDOUBLE(), 1.5);
    parser.parseNext();
    EXPECT_EQ(parser.getLONGLONG(), 0);
}

TEST(XmlAttributeList, OwnsItsTextsAndConvertsThem) {
    XmlAttributeList_C list;
    char value[] = "18446744073709551615";
    list.Append("big", value);
    std::strcpy(value, "gone");
    const char* const rest[][2] = {{"low", "-9223372036854775807"}, {"hex", "0x1F"}, {"yes", "True"}, {"no", "yes"}, {"big", "2"}};
    for (const auto& [name, text] : rest) list.Append(name, text);
    list.Append("none", nullptr);
    list.Append(nullptr, "nothing");

    EXPECT_EQ(list.NumEntries(), 7u);
    EXPECT_EQ(list.GetU64("big"), UINT64_MAX);
    EXPECT_EQ(list.GetI64("low"), -INT64_MAX);
    EXPECT_EQ(list.GetLong("low"), INT32_MIN);
    EXPECT_EQ(list.GetULong("hex"), 0u);
    EXPECT_TRUE(list.GetBool("yes"));
    EXPECT_FALSE(list.GetBool("no"));
    EXPECT_TRUE(list.Exists("none"));
    EXPECT_FALSE(list.Exists("absent"));
    EXPECT_STREQ(list.GetValue("absent"), "");
    EXPECT_EQ(list.GetName(7u), nullptr);
}

} // namespace
