// Values, paths and instances of the provider, and the functions that its layers share.
#include <gtest/gtest.h>

#include <cstdlib>

#include "CIM_Providers/values/CIMDateTime.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/CommonFunctions.h"

using namespace qor::cim::fwf;

namespace {

using Texts = std::vector<std::string>;

TEST(CIMPropertyTest, HolderAssignmentKeepsElementsAndPropertyAssignmentReplacesThem) {
    CIMValue<std::string> texts(Texts{"a"}, true, false);
    // The holder taken here has no elements but is null. The old text stays and only the flag
    // comes across, so a null value may still have elements.
    texts.take(CIMValue<std::string>(Texts{}, false, true));
    EXPECT_EQ(texts.values, Texts{"a"});
    EXPECT_TRUE(texts.isNull);
    CIMValue<bool> flags(true, false, false);
    // A default bool holder, by contrast, empties the target.
    flags.take(CIMValue<bool>());
    EXPECT_TRUE(flags.values.empty());

    std::vector<CIMProperty> reused = {property<Texts>("Names", {"old"})};
    const std::vector<CIMProperty> next = {property<Texts>("Names", {})};
    // Both vectors have one element, so the old property is assigned to, not built anew. Its text
    // "old" must not survive as it would with take.
    reused = next;
    EXPECT_TRUE(reused[0].getStringValue().values.empty());
}

TEST(CIMPropertyTest, CopyLeavesOutAValueOfAnotherType) {
    // Declared as a string, but holding a bool. The copy constructor drops such a value, while
    // assignment carries it over.
    const CIMProperty odd("Odd", CIMValue<bool>(true, false, false), false, PDT_STRING, false);
    EXPECT_FALSE(CIMProperty(odd).first<bool>());
    CIMProperty assigned;
    assigned = odd;
    EXPECT_TRUE(assigned.first<bool>());
}

TEST(CIMPropertyTest, Equality) {
    const CIMObjectPath path("h", "n", "C", {property<std::string>("K", "v", true)});
    // Differs from the path above in host, namespace and the letter case of the class, none of
    // which count when references are compared.
    const CIMObjectPath alike("x", "y", "c", {property<std::string>("K", "v", true)});
    // For equals the name, the key flag, the type and the value all matter; the view comparison
    // leaves out the name and the key flag. The last two rows fix that dates and lists of
    // references do not compare equal even with the same content.
    const struct {
        CIMProperty a, b;
        bool equals, asView;
    } cases[] = {
        {property<std::string>("A", "x"), property<std::string>("A", "x"), true, true},
        {property<std::string>("A", "x"), property<std::string>("A", "X"), false, false},
        {property<std::string>("A", "x"), property<std::string>("B", "x"), false, true},
        {property<std::string>("A", "x", true), property<std::string>("A", "x"), false, true},
        {property<std::uint16_t>("A", 1), property<std::uint32_t>("A", 1), false, false},
        {property<Texts>("A", {}), property<Texts>("A", {}), true, true},
        {property<Texts>("A", {"x"}), property<Texts>("A", {"x", "y"}), false, false},
        {property<CIMObjectPath>("A", path), property<CIMObjectPath>("A", alike), true, true},
        {property<DateAndTime>("A", DateAndTime("x")), property<DateAndTime>("A", DateAndTime("x")), false, false},
        {property<std::vector<CIMObjectPath>>("A", {path}), property<std::vector<CIMObjectPath>>("A", {path}), false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.a.equals(c.b), c.equals) << &c - cases;
        EXPECT_EQ(c.a.subclassEqualsViewclass(c.b), c.asView) << &c - cases;
    }
}

TEST(CIMPropertyTest, SetPropValueTakesTheValueAlone) {
    CIMProperty target = property<std::uint32_t>("Target", 1, true);
    EXPECT_TRUE(target.setPropValue(PDT_UINT32, property<std::uint32_t>("Source", 2)));
    // Name and key flag are still those of the target; only the 1 has become a 2.
    EXPECT_TRUE(target.equals(property<std::uint32_t>("Target", 2, true)));
    try {
        target.setPropValue(PDT_INSTANCE, CIMProperty());
        // Reached only if nothing was thrown. FAIL returns from the test, so the handler below
        // cannot mistake it for the expected exception.
        FAIL();
    } catch (const CIMException& e) {
        EXPECT_EQ(e.getErrCode(), 1u);
        EXPECT_EQ(e.getErrMessage(), "setPropValue ::  :: Operation Failed.");
    }
}

TEST(CIMObjectPathTest, EqualityIsByClassAndKeysInAnyOrder) {
    const CIMProperty a = property<std::string>("A", "1", true), b = property<std::uint32_t>("B", 2, true);
    const CIMObjectPath path("h", "n", "QOR_Card", {a, b});
    // Host and namespace are empty here and the keys are swapped, yet the paths are equal.
    EXPECT_TRUE(path == CIMObjectPath("", "", "qor_card", {b, a}));
    EXPECT_FALSE(path == CIMObjectPath("h", "n", "QOR_Card", {a}));
    // The letter case of a key's name does not count, but its name does: "C" with the same value
    // fails in the next line.
    EXPECT_TRUE(path == CIMObjectPath("h", "n", "QOR_Card", {a, property<std::uint32_t>("b", 2, true)}));
    EXPECT_FALSE(path == CIMObjectPath("h", "n", "QOR_Card", {a, property<std::uint32_t>("C", 2, true)}));
    EXPECT_FALSE(path.getKey("none"));
}

TEST(CIMObjectPathTest, Text) {
    const CIMObjectPath inner("", "", "ClassY", {property<std::string>("KeyC", "xyz", true)});
    const CIMObjectPath path(
        "hx", "nsx", "ClassX",
        {property<std::string>("KeyA", "abc", true), property<CIMObjectPath>("RefB", inner, true), property<std::int8_t>("N", -3, true)});
    // Strings are quoted, numbers are not, and the int8 appears as a number and not as a
    // character. A nested path has no end mark, so N=-3 looks like a key of ClassY although it
    // belongs to the outer path.
    EXPECT_EQ(path.toString(), R"(//hx/nsx:ClassX.KeyA="abc",RefB=///:ClassY.KeyC="xyz",N=-3)");
    // The separators are written even if there is nothing between them.
    EXPECT_EQ(CIMObjectPath().toString(), "///:.");
}

TEST(CIMInstanceTest, KeysStandInBothLists) {
    CIMInstance instance;
    instance.setPath(CIMObjectPath("h", "n", "C", {property<std::string>("Other", "x", true)}));
    instance.addProperty(property<std::string>("Plain", "p"));
    instance.addCimKeyBinding(property<std::string>("Id", "7"));
    // The key that came with setPath is gone: the keys of the path are those bound to the
    // instance.
    EXPECT_EQ(instance.getPath().toString(), R"(//h/n:C.Id="7")");
    // Plain and Id; a bound key counts as a property as well, while Other does not.
    EXPECT_EQ(instance.getPropertyCount(), 2u);
    EXPECT_EQ(instance.getKeyPropertyByName("Plain"), nullptr);
    EXPECT_TRUE(instance.getPropertyByName("Id")->isKey);
    // Two properties have the indexes 0 and 1, so 2 is the first one out of range.
    EXPECT_THROW(instance.getProperty(2), std::out_of_range);
}

TEST(CIMExceptionTest, FormattedMessageIsCut) {
    // With the closing zero that makes 1024 bytes; a longer message loses its end without an
    // error.
    EXPECT_EQ(CIMException(1, "%s", std::string(2000, 'x').c_str()).getErrMessage().size(), 1023u);
}

TEST(CommonFunctionsTest, IdentifierTexts) {
    EXPECT_EQ(CommonFunctions::getControllerId("qorController_3"), "3");
    // Leading and repeated underscores are skipped, so the answer is the second field that is not
    // empty.
    EXPECT_EQ(CommonFunctions::getControllerId("__a__b_c"), "b");
    EXPECT_EQ(CommonFunctions::getControllerId("a_"), "");
    const struct {
        const char* text;
        std::uint32_t position;
        const char* field;
    } positions[] = {{"a;b;c", 2, "b"}, {"a;b;c", 4, "c"}, {"a;b;", 4, ""}, {"", 1, ""}, {"a;b", 0, "b"}, {"a;;c", 2, ""}};
    for (const auto& [text, position, field] : positions)
        EXPECT_EQ(CommonFunctions::getStringAtPosition(text, position, ';'), field) << text << position;
    // Selector 1 gives the part before the first underscore, 2 what follows the first, 3 what
    // follows the last; 0 and 4 give the whole text. A text without an underscore comes back
    // whole, as "12" shows.
    const char* const selected[] = {"1_2_3", "1", "2_3", "3", "1_2_3"};
    for (std::uint32_t i = 0; i < 5; ++i) EXPECT_EQ(CommonFunctions::getStringAt("1_2_3", i), selected[i]);
    EXPECT_EQ(CommonFunctions::getStringAt("1_2", 3), "2");
    EXPECT_EQ(CommonFunctions::getStringAt("12", 2), "12");

    // The two splitters differ after a closing separator: the first drops the empty field, the
    // second keeps it.
    Texts fields, list;
    CommonFunctions::parseTokensWithDelimiter("a;b;", fields, ';');
    CommonFunctions::getStringVectorFromSemiColonStrList("a;b;", list);
    EXPECT_EQ(fields, (Texts{"a", "b"}));
    EXPECT_EQ(list, (Texts{"a", "b", ""}));

    // Arrays and not literals, because trim works in place. It takes off spaces, tabs and newlines
    // but stops at a carriage return, which is why one remains at the end.
    char blanks[] = " \t\n", padded[] = "\n a b\r\n ";
    CommonFunctions::trim(blanks);
    CommonFunctions::trim(padded);
    EXPECT_STREQ(blanks, "");
    EXPECT_STREQ(padded, "a b\r");
    EXPECT_EQ(CommonFunctions::stripExtraSemicolons(";a;b;"), "a;b");
    EXPECT_EQ(CommonFunctions::stripExtraSemicolons(";"), "");
}

TEST(CommonFunctionsTest, Raid6Rules) {
    std::uint64_t chunk = 5;
    // The size is divided by the count less two: 1000 / 4 is 250, and 1200 / 4 is 300 below.
    EXPECT_EQ(CommonFunctions::set_raid6_chunksize(1000, chunk, 6, raidLevel6RS), 0u);
    EXPECT_EQ(chunk, 250u);
    EXPECT_EQ(CommonFunctions::set_raid6_chunksize(1200, chunk, 6, raidLevel6), 0u);
    EXPECT_EQ(chunk, 300u);
    // A refused call returns 3 and leaves the chunk size of the call before.
    EXPECT_EQ(CommonFunctions::set_raid6_chunksize(1200, chunk, 20, raidLevel6), 3u);
    EXPECT_EQ(chunk, 300u);
    EXPECT_EQ(CommonFunctions::check_raid6_limits(32, 256, raidLevel6RS), 0u);
    EXPECT_EQ(CommonFunctions::check_raid6_limits(32, 512, raidLevel6RS), 3u);
    EXPECT_EQ(CommonFunctions::check_raid6_limits(5, 64, raidLevel5), 3u);
}

TEST(CIMDateTimeTest, ParsesPrintsAndMeasures) {
    EXPECT_EQ(CIMDateTime("20261218143005.123456-300").toString(), "20261218143005.123456+530");
    EXPECT_THROW(CIMDateTime("20261218"), std::out_of_range);
    // An interval of 1 day, 2 hours, 3 minutes and 4 seconds is 93,784 seconds; the 5 microseconds
    // are added to that.
    EXPECT_EQ(CIMDateTime("00000001020304.000005:000").getTimeinUSecs(), 93'784'000'005u);
    EXPECT_EQ(CIMDateTime::getDifferenceInYears(2026, 2024), 365u);
    EXPECT_EQ(CIMDateTime::getDaysPerMonth(2024, 2), 29u);
    EXPECT_FALSE(CIMDateTime::isLeapYear(1900));

    // The span crosses February 29 of a leap year: one minute to midnight, a whole day and one
    // minute more, 1442 minutes in all. That is just over one day and well under two.
    const CIMDateTime now("20240301000100.000000+000"), start("20240228235900.000000+000");
    EXPECT_EQ(now.calculateTimeDifference(start), (24 * 60 + 2) * 60'000'000ull);
    EXPECT_TRUE(now.passedTimeOut(start, CIMDateTime("00000001000000.000000:000")));
    EXPECT_FALSE(now.passedTimeOut(start, CIMDateTime("00000002000000.000000:000")));
    // The argument must not be later than the object; the unsigned result could not show a
    // negative span.
    EXPECT_THROW(start.calculateTimeDifference(CIMDateTime("20250101000000.000000+000")), CIMException);
}

TEST(CIMDateTimeTest, SecondsBecomeALocalTimeWithItsOffset) {
    // A zone without summer time, five hours behind UTC, so the expected text does not depend on
    // the machine. tzset makes the C library take up the new value, which stays set for the rest
    // of the process.
    setenv("TZ", "EST5", 1);
    tzset();
    std::string text = "at ";
    EXPECT_EQ(CommonFunctions::getUTCStringTimeFromUint64Time(text, 1'766'025'907), 0u);
    // The time is appended to what the text already holds. The offset is given in minutes, so five
    // hours appear as -300.
    EXPECT_EQ(text, "at 20251217214507.000000-300");
    EXPECT_EQ(CommonFunctions::getUTCStringTimeFromUint64Time(text, 40'000'000'000), 1u);
    // The 3 characters of "at " and the 25 of the first time: the failed call has added nothing.
    EXPECT_EQ(text.size(), 28u);
}

} // namespace
