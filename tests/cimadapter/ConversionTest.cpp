// Values on their way from the object manager to the provider and back, and what a broker's refusal becomes.
#include <gtest/gtest.h>

#include "CIM_Providers/adapter/CMPIHelper.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "platform/cimhost/CimHost.h"
#include "tests/util/HostFolder.h"

using namespace qor::cim::fwf;
using qor::cim::adap::cmpi::CMPIHelper;

namespace {

// Converts paths, instances and arguments with CMPIHelper in both directions, against a simulated
// object manager that knows the single class Lamp. Inward, a CimRequest turns a CimObject into the
// broker's objects and the test looks at the framework's result. Outward, framework objects go
// through the broker and CimRequest::read() turns them back into something that can be compared as
// text. host.fail() lets the nth call of a broker function fail, messageOf() makes the resulting
// exception comparable, and host.refusals() has to stay empty where the broker was used correctly.
constexpr char space[] = "root/test";

ClassRepository declarations() {
    ClassRepository classes;
    // EveryTypeGoesOut sets each of these properties, so a type added here belongs into
    // everything() and into the expected text as well. The parameters of blink are the ones that
    // ArgumentsGoOut fills.
    classes.readText(R"(
        #pragma namespace ("root/test")
        class Lamp {
            [Key] string Id; [Key] Lamp REF Next; [Key] sint8 Tiny;
            boolean B; boolean Bs[]; datetime T; sint16 I16; sint32 I32; sint64 I64; sint8 I8s[]; string S; string Ss[];
            uint8 U8; uint16 U16s[]; uint32 U32; uint64 U64; [EmbeddedInstance("Lamp")] string Spare;
            uint32 blink([IN(false), OUT] Lamp REF lamps[], [IN(false), OUT] uint32 codes[], [IN(false), OUT] string text,
                         [IN(false), OUT, EmbeddedInstance("Lamp")] string spares[]); };
    )");
    return classes;
}

// The host "elsewhere" is not the local one, so a result with localHost() shows that the
// conversion does not carry the given host over.
CimObject lamp(const char* id) { return {"elsewhere", space, "Lamp", {{"Id", id}}, {}}; }
CIMObjectPath path(const char* id) { return {"elsewhere", space, "Lamp", {property<std::string>("Id", id, true)}}; }

std::string localHost() {
    char name[256] = "";
    WyxGetHostName(name, sizeof name);
    return name;
}

// Code and message are joined without a separator: code 3 and " :: Invalid namespace" give "3 ::
// Invalid namespace". Empty text means that nothing was thrown. An exception of another type is
// not caught here and fails the test.
std::string messageOf(const std::function<void()>& body) {
    try {
        body();
    } catch (const CIMException& e) {
        return std::to_string(e.getErrCode()) + e.getErrMessage();
    }
    return "";
}

class ConversionTest : public testing::Test {
protected:
    // The order of the members counts: request and broker are both made from host, which therefore
    // has to come first and is destroyed last.
    CimHost host{declarations()};
    CimRequest request{host};
    const CMPIBroker* broker = host.broker();
};

TEST_F(ConversionTest, KeysComeIn) {
    CimObject from = lamp("a");
    from.keys.emplace_back("On", CimValue(CMPI_boolean, "true"));
    from.keys.emplace_back("Short", CimValue(CMPI_uint16, "1")); // no key type
    // The number is 2^32 + 5 and arrives as 5: a numeric key keeps its lower 32 bits.
    from.keys.emplace_back("Long", CimValue(CMPI_sint64, "4294967301"));
    from.keys.emplace_back("Next", CimValue(CMPI_ref, lamp("b")));
    // A null key is not dropped but arrives as empty text, unlike Short, which is missing from the
    // result.
    from.keys.emplace_back("None", CimValue::nullOf(CMPI_string));
    const CIMObjectPath converted = CMPIHelper::CMPIObjectPathToFrameworkObjectPath(request.path(from), true);
    const std::string start = "//" + localHost() + "/root/test:Lamp.";
    EXPECT_EQ(converted.toString(), start + "Id=\"a\",On=TRUE,Long=5,Next=" + start + "Id=\"b\",None=\"\"");
    // With false as second argument the keys are not read at all, although the path has them.
    EXPECT_TRUE(CMPIHelper::CMPIObjectPathToFrameworkObjectPath(request.path(from), false).keys().empty());

    // nth counts the calls of that function within one conversion. The second getNameSpace belongs
    // to the path inside the key Next, and there the failure is reported as a general one and not
    // as "Invalid namespace".
    const struct {
        const char* function;
        int nth;
        std::string expected;
    } failures[] = {
        {"getNameSpace", 1, "3 :: Invalid namespace"}, {"getClassName", 1, "5 :: Invalid class"},
        {"getKeyCount", 1, "1 :: Operation Failed"},   {"getKeyAt", 2, "1 :: Operation Failed"},
        {"getNameSpace", 2, "1 :: Operation Failed"}, // of the inner path
    };
    for (const auto& [function, nth, expected] : failures) {
        host.fail(function, nth, CMPI_RC_ERR_FAILED);
        const auto convert = [&] { CMPIHelper::CMPIObjectPathToFrameworkObjectPath(request.path(from), true); };
        EXPECT_EQ(messageOf(convert), expected) << function;
    }
}

TEST_F(ConversionTest, ChangedPropertiesComeIn) {
    CimObject from = lamp("a");
    from.properties = {{"Id", "a"}, // a key is no change
                       {"S", "text"},
                       {"U8", CimValue(CMPI_uint8, "255")},
                       {"U64", CimValue(CMPI_uint64, "18446744073709551615")},
                       {"T", CimValue(CMPI_dateTime, "20240102030405.000000+000")},
                       {"Next", CimValue::nullOf(CMPI_ref)},
                       {"I32", CimValue(CMPI_sint32, "1")}, // no view has such a property
                       {"Ss", CimValue::arrayOf(CMPI_string, {"x"})}};
    const CIMInstance converted = CMPIHelper::CMPIInstanceToFrameworkInstance(request.instance(from), path("a"));
    // Eight properties go in. The keys Id and Next and the unsupported I32 are dropped, and the
    // other five keep their order, so the indexes 0 to 4 are S, U8, U64, T and Ss. The assertion
    // stops the test before a missing one is accessed.
    ASSERT_EQ(converted.getPropertyCount(), 5u);
    EXPECT_EQ(converted.properties()[0].text(), "text");
    EXPECT_EQ(converted.properties()[1].first<std::uint8_t>(), 255);
    // The largest 64-bit number shows that the value does not pass through a signed or a floating
    // type on its way.
    EXPECT_EQ(converted.properties()[2].first<std::uint64_t>(), UINT64_MAX);
    EXPECT_EQ(converted.properties()[3].text(), "20240102030405.000000+000");
    // A date travels as text, so its type is the one thing that tells it from a string.
    EXPECT_EQ(converted.properties()[3].getType(), PDT_DATETIME);
    EXPECT_EQ(converted.properties()[4].getStringValue().values, std::vector<std::string>{"x"});
    EXPECT_EQ(converted.getPath().getClassName(), "Lamp");
}

TEST_F(ConversionTest, ArgumentsComeIn) {
    const CimValue null = CimValue::nullOf(CMPI_string);
    const auto converted = CMPIHelper::CMPIArgsToFrameWorkMethodParam(request.args({
        {"bytes", CimValue::arrayOf(CMPI_sint8, {CimValue(CMPI_sint8, "-1"), CimValue(CMPI_sint8, "65")})},
        {"texts", CimValue::arrayOf(CMPI_string, {"x", null})},
        {"lamps", CimValue::arrayOf(CMPI_ref, {CimValue(CMPI_ref, lamp("a")), CimValue::nullOf(CMPI_ref)})},
        {"noText", null},
        {"noTexts", CimValue::nullOf(CMPI_stringA)},
        {"noLamps", CimValue::nullOf(CMPI_refA)},
        {"lamp", CimValue(CMPI_ref, lamp("b"))},
    }));
    const auto& arguments = converted.arguments();
    ASSERT_EQ(arguments.size(), 7u);
    EXPECT_EQ(arguments[0].getSint8Value().values, (std::vector<std::int8_t>{-1, 65}));
    // A null inside an array becomes empty text, so that the elements after it keep their
    // positions.
    EXPECT_EQ(arguments[1].getStringValue().values, (std::vector<std::string>{"x", ""}));
    const auto lamps = arguments[2].getObjectPathValue().values;
    ASSERT_EQ(lamps.size(), 2u);
    EXPECT_EQ(lamps[0].getKey("Id"), "a");
    // This is the text of a path without host, name space, class and keys: a null reference keeps
    // its place in the array as an empty path.
    EXPECT_EQ(lamps[1].toString(), "///:.");
    EXPECT_TRUE(arguments[3].getStringValue().isNull);
    EXPECT_TRUE(arguments[4].getStringValue().isNull && arguments[4].getStringValue().isArray);
    // A null array of texts still holds one empty text, while a null array of references holds
    // nothing. isNull has to be asked before the values are counted.
    EXPECT_EQ(arguments[4].getStringValue().values, std::vector<std::string>{""});
    EXPECT_TRUE(arguments[5].getObjectPathValue().values.empty());
    EXPECT_EQ(arguments[6].first<CIMObjectPath>()->getKey("Id"), "b");

    // A sint32 argument has no counterpart, and it ends the whole conversion with an exception
    // instead of being left out.
    const auto convert = [&] { CMPIHelper::CMPIArgsToFrameWorkMethodParam(request.args({{"small", CimValue(CMPI_sint32, "1")}})); };
    EXPECT_EQ(messageOf(convert), "7 :: Not supported");
}

// Makes a Lamp with a value for each property but Spare. EveryTypeGoesOut adds a second such Lamp
// as Spare, so the nesting ends after one level.
CIMInstance everything() {
    CIMInstance made;
    made.setPath(path("a"));
    // The unsigned values do not fit the signed type of their size (200 > 127, 60000 > 32767,
    // 4000000000 > 2147483647), so a mixed-up sign would change the text. The order here is the
    // order in the expected text.
    const CIMProperty properties[] = {
        property<std::string>("Id", "a", true),
        property<CIMObjectPath>("Next", path("b"), true),
        property<std::int8_t>("Tiny", -3, true),
        property<bool>("B", true),
        property<std::vector<bool>>("Bs", {true, false}),
        {"T", CIMValue<std::string>("20240102030405.000000+000", false, false), false, PDT_DATETIME, false},
        property<std::int16_t>("I16", -16),
        property<std::int32_t>("I32", -32),
        property<std::int64_t>("I64", -64),
        property<std::vector<std::int8_t>>("I8s", {-8, 8}),
        property<std::string>("S", "text"),
        property<std::vector<std::string>>("Ss", {}),
        property<std::uint8_t>("U8", 200),
        property<std::vector<std::uint16_t>>("U16s", {60000}),
        property<std::uint32_t>("U32", 4000000000),
        property<std::uint64_t>("U64", UINT64_MAX),
    };
    for (const CIMProperty& property : properties) made.addProperty(property);
    return made;
}

TEST_F(ConversionTest, EveryTypeGoesOut) {
    CIMInstance outer = everything();
    outer.addProperty(property<CIMInstance>("Spare", everything()));
    const CimObject sent = CimRequest::read(CMPIHelper::FrameworkInstanceToCMPIInstance(outer, broker, nullptr));
    EXPECT_EQ(sent.host, localHost());
    // The path given to everything() has the key Id alone. Next and Tiny appear because the
    // outgoing path takes its keys from the properties marked as keys.
    EXPECT_EQ(sent.path(), R"(root/test:Lamp.Id="a",Next="root/test:Lamp.Id=\"b\"",Tiny=-3)");
    const std::string shown =
        R"(Id = "a"; Next = "root/test:Lamp.Id=\"b\""; Tiny = -3; B = true; Bs = {true, false}; T = "20240102030405.000000+000"; )"
        R"(I16 = -16; I32 = -32; I64 = -64; I8s = {-8, 8}; S = "text"; Ss = {}; U8 = 200; U16s = {60000}; U32 = 4000000000; )"
        R"(U64 = 18446744073709551615)";
    // The inner instance shows the same text as the outer one, without a Spare of its own.
    EXPECT_EQ(CimValue(CMPI_instance, sent).text(), "instance of Lamp {" + shown + "; Spare = instance of Lamp {" + shown + "}}");

    // The client's choice holds for the inner instance too; the path stays whole.
    const char* wanted[] = {"u8", "Spare", nullptr};
    const CimObject some = CimRequest::read(CMPIHelper::FrameworkInstanceToCMPIInstance(outer, broker, wanted));
    EXPECT_EQ(CimValue(CMPI_instance, some).text(), "instance of Lamp {U8 = 200; Spare = instance of Lamp {U8 = 200}}");
    // Although no key is in the wanted list, the path still names all three.
    EXPECT_EQ(some.path(), sent.path());
    EXPECT_TRUE(host.refusals().empty());
}

TEST_F(ConversionTest, WithoutAValueNothingIsSet) {
    CIMInstance from;
    from.setPath(path("a"));
    // An empty text is no date, so T is left out even though it has a value. S and Ss below have
    // no value at all, and U8 proves that the properties after them are still set.
    from.addProperty({"T", CIMValue<std::string>("", false, false), false, PDT_DATETIME, false});
    from.addProperty({"S", CIMValue<std::string>(), false, PDT_STRING, false});
    from.addProperty({"Ss", {}, false, PDT_STRING_ARRAY, false});
    from.addProperty(property<std::uint8_t>("U8", 1));
    const CimObject sent = CimRequest::read(CMPIHelper::FrameworkInstanceToCMPIInstance(from, broker, nullptr));
    EXPECT_EQ(CimValue(CMPI_instance, sent).text(), "instance of Lamp {U8 = 1}");
}

TEST_F(ConversionTest, ArgumentsGoOut) {
    CIMMethodParam from;
    from.addArgument(property<std::vector<CIMObjectPath>>("lamps", {path("a"), path("b")}));
    from.addArgument(property<std::vector<std::uint32_t>>("codes", {1, 2}));
    from.addArgument(property<std::string>("text", "done"));
    from.addArgument(property<std::vector<CIMInstance>>("spares", {everything()}));
    // The declaration of blink has the same four names and types as the arguments added above.
    CMPIArgs* const out = request.outArgs(host.classes().method(space, "Lamp", "blink"));
    CMPIHelper::FrameworkArgumentsToCMPIArguments(from, out, broker);
    const CimValues sent = CimRequest::read(out);
    ASSERT_EQ(sent.size(), 4u);
    EXPECT_EQ(sent[0].second.text(), R"({"root/test:Lamp.Id=\"a\"", "root/test:Lamp.Id=\"b\""})");
    EXPECT_EQ(sent[1].second.text(), "{1, 2}");
    EXPECT_EQ(sent[2].second.text(), "\"done\"");
    // The first 28 characters end right after the key Id, enough to show that an embedded instance
    // arrived; EveryTypeGoesOut compares the rest.
    EXPECT_EQ(sent[3].second.text().substr(0, 28), "{instance of Lamp {Id = \"a\";");
    EXPECT_TRUE(host.refusals().empty());
}

TEST_F(ConversionTest, RefusalsGoingOut) {
    CIMInstance from = everything();
    // nth is the call that fails within one conversion. newObjectPath is needed more than once, as
    // the key Next has a path of its own, so a failure there also has to end the outer conversion.
    const struct {
        const char* function;
        int nth;
    } failures[] = {{"newObjectPath", 1}, {"newObjectPath", 2}, {"addKey", 1}, {"addKey", 3}, {"newInstance", 1}, {"setProperty", 9}};
    const auto convert = [&] { CMPIHelper::FrameworkInstanceToCMPIInstance(from, broker, nullptr); };
    for (const auto& [function, nth] : failures) {
        host.fail(function, nth, CMPI_RC_ERR_FAILED);
        EXPECT_EQ(messageOf(convert), "1 :: Operation Failed") << function << nth;
    }
    // The host name is the exception: when it cannot be set, the conversion goes on and nothing is
    // thrown.
    host.fail("setHostname", 1, CMPI_RC_ERR_FAILED);
    EXPECT_EQ(messageOf(convert), "");

    const CIMProperty references = property<std::vector<CIMObjectPath>>("Refs", {path("b")}, true);
    // An array of references cannot be a key, which gives code 1; the same array as an ordinary
    // property below gives code 7.
    const CIMObjectPath key("h", space, "Lamp", {references});
    EXPECT_EQ(messageOf([&] { CMPIHelper::FrameworkObjectPathToCMPIObjectPath(key, broker); }), "1 :: Operation Failed");
    // convert holds from by reference and sees this property from now on, so the refusals above
    // have to be tested first.
    from.addProperty(property<std::vector<CIMObjectPath>>("Refs", {path("b")}));
    EXPECT_EQ(messageOf(convert), "7 :: Not supported");
    CIMMethodParam flags;
    // An array of booleans is refused as an argument, although the property Bs of the same type
    // goes out.
    flags.addArgument(property<std::vector<bool>>("flags", {true}));
    const auto send = [&] { CMPIHelper::FrameworkArgumentsToCMPIArguments(flags, request.outArgs(nullptr), broker); };
    EXPECT_EQ(messageOf(send), "7 :: Not supported");
    EXPECT_TRUE(host.refusals().empty()); // nothing was released twice
}

TEST(ErrorCodeTest, OnlyStatusNumbersPass) {
    // Codes from 2 to 18 pass unchanged, as both ends of that range show, and those outside it
    // become 1. That includes 0, so an error that carries the code 0 is not reported as success.
    const std::pair<std::uint32_t, int> codes[] = {{0, 1}, {1, 1}, {2, 2}, {18, 18}, {19, 1}, {24, 1}};
    for (const auto& [code, status] : codes) EXPECT_EQ(CMPIHelper::ConvertFrameWorkErrorCodeToCmpiErrorCode(code), status);
}

} // namespace
