// A provider loaded through all four interfaces, what the host refuses, and class declarations.
#include <gtest/gtest.h>

#include "platform/cimhost/CimProvider.h"
#include "tests/util/HostFolder.h"

namespace {

// Loads a small provider library into CimHost, which takes the part of the object manager, and
// checks both what the provider answers and what the host refuses to do for it. CimProvider makes
// the calls a client would cause, while CimRequest lets a test use the broker functions directly.
// The classes below are declared to the host first, since it checks names and types against them.
// Refusals pile up in the host, so a test reads them after its calls.
constexpr char declarations[] = R"(
    #pragma namespace ("root/test")
    Qualifier Key : boolean = false, Scope(property, reference), Flavor(DisableOverride);
    [Abstract, Description("a \"lamp\"; with { signs" " in two parts")] // and a comment
    class CIM_Lamp { [Key, MaxLen(8)] string Id; [Units("W")] uint32 Watts = 5; uint16 Modes[] = {1, 2}; };
    class Test_Lamp : CIM_Lamp {
        sint32 blink([IN] string steps[], [In] boolean fast, [IN(false), OUT] string done[]);
        [EmbeddedInstance("CIM_Lamp")] string Spare; CIM_Lamp REF Next; };
    [Association] class Test_InRack { [Key] CIM_Lamp REF Dependent; };
    [Indication] class Test_LampBroken {};
    instance of CIM_Lamp { Id = "x"; };
)";

// Gives a fresh set on each call, so a test can add declarations without changing what another one
// sees.
ClassRepository repository() {
    ClassRepository classes;
    classes.readText(declarations);
    return classes;
}

// Without an id the path has no keys and stands for the class, as enumerations need it.
CimObject lamp(const char* id = nullptr) {
    CimObject path{{}, "root/test", "Test_Lamp", {}, {}};
    if (id) path.keys = {{"Id", id}};
    return path;
}

// Joins the refusals into one text, so one comparison covers their number, order and wording.
std::string lines(const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) all += text + "\n";
    return all;
}

class CimHostTest : public testing::Test {
protected:
    // Declared before the provider, which works with it: members are destroyed in reverse order,
    // so the host goes last.
    CimHost host{repository()};
    CimProvider provider{host, TEST_PROVIDER_DIR "/libRackProvider.so", "rack"};
};

TEST_F(CimHostTest, InstancesComeBackInOrder) {
    const CimAnswer names = provider.names(lamp());
    ASSERT_EQ(names.rc, CMPI_RC_OK);
    ASSERT_EQ(names.objects.size(), 2u);
    EXPECT_EQ(names.objects[0].path(), "root/test:Test_Lamp.Id=\"red\"");
    EXPECT_EQ(names.objects[1].path(), "root/test:Test_Lamp.Id=\"green\"");
    // Counts how often the provider said that its answer was complete.
    EXPECT_EQ(names.done, 1);

    const CimAnswer one = provider.get(names.objects[0]);
    ASSERT_EQ(one.objects.size(), 1u);
    // Declared properties that the provider did not set, such as Modes, do not appear.
    EXPECT_EQ(CimValue(CMPI_instance, one.objects[0]).text(), "instance of Test_Lamp {Id = \"red\"; Watts = 5}");

    EXPECT_EQ(provider.names({{}, "root/test", "Test_InRack", {}, {}}).rc, CMPI_RC_ERR_INVALID_CLASS);
    EXPECT_EQ(provider.remove(lamp("red")).rc, CMPI_RC_ERR_NOT_SUPPORTED);
    const CimAnswer missing = provider.get(lamp("blue"));
    EXPECT_EQ(missing.rc, CMPI_RC_ERR_NOT_FOUND);
    // The number comes from a counter that the provider keeps from call to call.
    EXPECT_EQ(missing.message, "no lamp blue, missed 1");
    // Errors that the provider itself returns are no refusals of the host.
    EXPECT_EQ(lines(host.refusals()), "");
}

TEST_F(CimHostTest, MethodsTakeAndGiveTypedArguments) {
    const CimValue steps = CimValue::arrayOf(CMPI_string, {"one", "two"});
    const CimAnswer answer = provider.call(lamp("red"), "blink", {{"steps", steps}, {"fast", CimValue(CMPI_boolean, "true")}});
    EXPECT_EQ(answer.rc, CMPI_RC_OK);
    EXPECT_EQ(answer.value.value().text(), "-1");
    ASSERT_EQ(answer.out.size(), 1u);
    // The out argument shows that both inputs arrived: the two steps, and "fast" for the flag.
    EXPECT_EQ(answer.out[0].second.text(), R"({"one", "two", "fast"})");

    // A declared in argument may neither be left out nor be null, and an array may not hold a
    // null.
    const CimValues bad[] = {{{"steps", steps}},
                             {{"steps", steps}, {"fast", CimValue::nullOf(CMPI_boolean)}},
                             {{"steps", CimValue::arrayOf(CMPI_string, {"one", CimValue::nullOf(CMPI_string)})}, {"fast", "true"}}};
    for (const CimValues& in : bad) {
        const CimAnswer refused = provider.call(lamp("red"), "blink", in);
        // The case with a single argument is the one that leaves out fast, and it has a code of
        // its own.
        EXPECT_EQ(refused.rc, in.size() == 1 ? CMPI_RC_ERR_NO_SUCH_PROPERTY : CMPI_RC_ERR_TYPE_MISMATCH);
        // A refused call has no return value, not even a null one.
        EXPECT_FALSE(refused.value);
    }
}

TEST_F(CimHostTest, AssociationsNarrowByRole) {
    const CimAnswer answer = provider.referenceNames(lamp("red"));
    ASSERT_EQ(answer.objects.size(), 1u);
    // The key is itself a path, so the quotes inside it are escaped.
    EXPECT_EQ(answer.objects[0].path(), R"(root/test:Test_InRack.Dependent="root/test:Test_Lamp.Id=\"red\"")");
    // Test_InRack knows the role Dependent, so asking for another role leaves nothing.
    EXPECT_TRUE(provider.referenceNames(lamp("red"), {.role = "Antecedent"}).objects.empty());
}

TEST_F(CimHostTest, IndicationsComeFromAttachedThreadsOnly) {
    EXPECT_EQ(provider.subscribe({{}, "root/test", "Test_LampBroken", {}, {}}).rc, CMPI_RC_OK);
    // The indication comes from a thread of the provider, hence the wait with a limit.
    ASSERT_TRUE(host.waitForIndications(1, std::chrono::seconds(5)));
    EXPECT_EQ(host.indications()[0].path(), "root/test:Test_LampBroken");
    // An object made by an attached thread ends when that thread is detached, and a thread that
    // was not attached gets no object at all.
    EXPECT_EQ(lines(host.refusals()),
              "release: the instance may not be used any more: its thread was detached\n"
              "newString: called by a thread that the host does not know\n");
    EXPECT_EQ(provider.subscribe({{}, "root/test", "Test_LampBroken", {}, {}}).rc, CMPI_RC_OK); // the next context serves
    // There is no wait this time, so the second indication has to be there when subscribe returns.
    EXPECT_EQ(host.indications().size(), 2u);
}

TEST_F(CimHostTest, UndeclaredAndMistypedPropertiesAreRefusedByName) {
    // The ids choose what the provider does wrong. The crash is reported as a plain failure and
    // leaves no refusal, so two lines are expected below.
    EXPECT_EQ(provider.get(lamp("undeclared")).rc, CMPI_RC_ERR_NO_SUCH_PROPERTY);
    EXPECT_EQ(provider.get(lamp("wrong type")).rc, CMPI_RC_ERR_TYPE_MISMATCH);
    EXPECT_EQ(provider.get(lamp("crash")).rc, CMPI_RC_ERR_FAILED);
    EXPECT_EQ(lines(host.refusals()),
              "setProperty: Test_Lamp.Colour is not declared\nsetProperty: Test_Lamp.Watts is declared uint32, not string\n");
}

TEST_F(CimHostTest, PlannedFailuresHitTheirCallAlone) {
    // Counts calls of this one function: getting a lamp sets Id and Watts, so the second call
    // falls into the first get. The plan is then used up, and the next get succeeds.
    host.fail("setProperty", 2, CMPI_RC_ERR_ACCESS_DENIED);
    EXPECT_EQ(provider.get(lamp("red")).rc, CMPI_RC_ERR_ACCESS_DENIED);
    EXPECT_EQ(provider.get(lamp("red")).rc, CMPI_RC_OK);

    CimRequest request(host);
    CMPIObjectPath* const path = request.path(lamp());
    const std::pair<const char*, CMPIStatus (*)(CMPIObjectPath*, const char*)> setters[] = {
        {"setNameSpace", path->ft->setNameSpace}, {"setHostname", path->ft->setHostname}, {"setClassName", path->ft->setClassName}};
    // Plans one failure for each setter in turn and then calls all three. The two others must
    // succeed, which shows that a plan is tied to its function's name.
    for (const auto& [name, set] : setters) {
        host.fail(name, 1, CMPI_RC_ERR_ACCESS_DENIED);
        for (const auto& [other, setOther] : setters)
            EXPECT_EQ(setOther(path, "text").rc, other == name ? CMPI_RC_ERR_ACCESS_DENIED : CMPI_RC_OK) << name << other;
    }
    // Planned failures are not recorded as refusals.
    EXPECT_EQ(lines(host.refusals()), "");
}

TEST_F(CimHostTest, TheProviderLivesUntilItsLastInterfaceIsCleanedUp) {
    EXPECT_EQ(provider.names(lamp()).objects.size(), 2u);
    EXPECT_EQ(provider.cleanup(), CMPI_RC_OK);
    // After the cleanup the same object can be used again.
    EXPECT_EQ(provider.names(lamp()).objects.size(), 2u);
    EXPECT_THROW(CimProvider(host, TEST_PROVIDER_DIR "/libRackProvider.so", "other").names(lamp()), std::runtime_error);
    // A library that cannot be loaded already fails in the constructor.
    EXPECT_THROW(CimProvider(host, "libnone.so", "rack"), std::runtime_error);
}

TEST(CimHostProgramTest, OneProviderServesLineAfterLine) {
    // Lines are split as in a shell: single quotes keep both blanks of "a  b", a backslash outside
    // quotes keeps the next character, and a tab separates too. The miss counter shows how long
    // the provider lives: it runs 1, 2, 3, is untouched by the two bad lines, and starts again at
    // 1 after unload.
    constexpr struct {
        const char *line, *answer;
    } cases[] = {
        {R"(get 'root/test:Test_Lamp.Id="a  b"')", "status 6: no lamp a  b, missed 1"},
        {R"(get root/test:Test_Lamp.Id=\"a\ b\" "")", "status 6: no lamp a b, missed 2"},
        {R"( get	"ROOT/test:test_lamp.Id=\"a\\\"b\"")", "status 6: no lamp a\"b, missed 3"},
        {"get 'root/test:Test_Lamp", "status 1: a quote has no end"},
        {"go root/test:Test_Lamp", "status 1: there is no operation go"},
        {"unload", "status 0"},
        {R"(get 'root/test:Test_Lamp.Id="c"')", "status 6: no lamp c, missed 1"},
        {"refnames 'root/test:CIM_Lamp.Id=\"red\"' Test_InRack",
         "status 7: no association provider is registered for root/test:Test_InRack"},
        {"call root/test:Test_Lamp blink", "status 7: no method provider is registered for root/test:Test_Lamp"},
        {"subscribe root/test:Test_LampBroken",
         "root/test:Test_LampBroken\nrefused release: the instance may not be used any more: its thread was detached\n"
         "refused newString: called by a thread that the host does not know\nstatus 0"},
    };
    // The empty first line gets no answer, so it has no counterpart in the expected text.
    std::string lines = "\n", answers;
    for (const auto& c : cases) {
        lines += c.line + std::string("\n");
        // No case returns objects or completes an answer, so the same ending fits them all.
        answers += c.answer + std::string(", 0 objects, returnDone 0 times\n");
    }
    hostFolder.write("/lines", lines);
    hostFolder.write("/classes.mof", declarations);
    // The registrations decide who may be asked: Test_InRack belongs to another provider than
    // rack, and Test_Lamp is registered for instances but not for methods, so refnames and call
    // both end with status 7.
    hostFolder.write("/registrations.txt",
                     "[Test_Lamp]\n provider: rack\n location: RackProvider\n type: instance\n namespace: root/other root/test\n"
                     "[Test_LampBroken]\n provider: rack\n type: indication\n namespace: root/test\n"
                     "[Test_InRack]\n provider: other\n type: association\n namespace: root/test\n");
    // Changes into the folder first, so the schema folder "." and the two redirected files are
    // found there. Error output goes into the answers as well.
    const std::string command = "cd '" + hostFolder.root +
                                "'; '" LIBRARY_DIR "/platform/cimhost' --lib '" TEST_PROVIDER_DIR
                                "' --schema . rack - <lines >answers 2>&1";
    // Failed requests do not change the exit code of the program.
    EXPECT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(hostFolder.read("/answers"), answers);
}

TEST(CimRequestTest, ObjectsEndWithTheirRequest) {
    CimHost host(repository());
    const CMPIBroker* const broker = host.broker();
    CMPIStatus status;
    // Declared outside the block, so that the handle can be tried after its request has ended.
    CMPIString* text;
    {
        CimRequest request(host);
        text = CMNewString(broker, "text", &status);
        CMPIObjectPath* const path = request.path(lamp("red"));
        // The class test follows the parent class and ignores case.
        EXPECT_TRUE(CMClassPathIsA(broker, path, "cim_lamp", &status));
        EXPECT_FALSE(CMClassPathIsA(broker, path, "Test_InRack", &status));
        CMPIString* const name = CMGetClassName(path, &status);
        EXPECT_STREQ(CMGetCharsPtr(name, &status), "Test_Lamp");
        EXPECT_EQ(CMRelease(name).rc, CMPI_RC_OK);
        // A second release is recognised and answered with an error code.
        EXPECT_EQ(CMRelease(name).rc, CMPI_RC_ERR_INVALID_HANDLE);
        // A class that is not declared gives no path, and the reason is in the status.
        EXPECT_EQ(CMNewObjectPath(broker, "root/test", "CIM_None", &status), nullptr);
        EXPECT_EQ(status.rc, CMPI_RC_ERR_INVALID_CLASS);
        EXPECT_EQ(CMNewDateTimeFromChars(broker, "yesterday", &status), nullptr);
    }
    // The second request has no principal, so the lookup in its context at the end has to fail.
    CimRequest next(host, std::nullopt);
    // The string belonged to the first request, and a new request does not revive it.
    EXPECT_EQ(CMGetCharsPtr(text, &status), nullptr);
    EXPECT_EQ(status.rc, CMPI_RC_ERR_INVALID_HANDLE);
    EXPECT_EQ(host.refusals().back(), "getCharPtr: the string may not be used any more: its request is over");
    CMGetContextEntry(next.context(), CMPIPrincipal, &status);
    EXPECT_NE(status.rc, CMPI_RC_OK);
}

TEST(CimRequestTest, PropertyFilterAndArraysKeepToTheirTypes) {
    CimHost host(repository());
    CimRequest request(host);
    const CMPIBroker* const broker = host.broker();
    CMPIInstance* const instance = CMNewInstance(broker, request.path(lamp("red")), nullptr);
    // The list ends with a null pointer, and its names match without regard to case: the property
    // is declared as Modes.
    const char* wanted[] = {"modes", nullptr};
    CMSetPropertyFilter(instance, wanted, nullptr);

    CMPIValue value;
    value.uint32 = 7;
    // Watts is not on the list, so setting it succeeds but has no effect.
    EXPECT_EQ(CMSetProperty(instance, "Watts", &value, CMPI_uint32).rc, CMPI_RC_OK);
    CMPIArray* const modes = CMNewArray(broker, 2, CMPI_uint16, nullptr);
    // The element type must be that of the array, uint16. The refused write leaves element 0 null.
    EXPECT_EQ(CMSetArrayElementAt(modes, 0, &value, CMPI_uint32).rc, CMPI_RC_ERR_TYPE_MISMATCH);
    // CMPIValue is a union, so the member has to be set anew before each use with another type.
    value.uint16 = 9;
    EXPECT_EQ(CMSetArrayElementAt(modes, 1, &value, CMPI_uint16).rc, CMPI_RC_OK);
    value.array = modes;
    EXPECT_EQ(CMSetProperty(instance, "Modes", &value, CMPI_uint16A).rc, CMPI_RC_OK);

    const CimObject kept = CimRequest::read(instance);
    // Only Modes was kept, while the key is still in the path although the list does not name it.
    ASSERT_EQ(kept.properties.size(), 1u);
    EXPECT_EQ(kept.properties[0].second.text(), "{NULL, 9}");
    EXPECT_EQ(kept.path(), "root/test:Test_Lamp.Id=\"red\"");
}

TEST(ClassRepositoryTest, ReadsPathsAndRefusesBadDeclarations) {
    ClassRepository classes = repository();
    // Names are found in any case, and the type of an array property carries the array mark.
    EXPECT_EQ(classes.property("ROOT/test", "test_lamp", "MODES")->type, CMPI_uint16A);
    // A comma and an escaped quote inside the quotes belong to the value, so the path must come
    // out as it went in.
    EXPECT_EQ(classes.path(R"(root/test:Test_Lamp.Id="a,\"b",Watts=7)").path(), R"(root/test:Test_Lamp.Id="a,\"b",Watts=7)");
    // In order: no namespace, a key without a value, a quote without an end, and a text where the
    // declared type is a number.
    for (const char* bad : {"Test_Lamp", "root/test:Test_Lamp.Id", "root/test:Test_Lamp.Id=\"a", "root/test:Test_Lamp.Watts=x"})
        EXPECT_THROW(classes.path(bad), std::invalid_argument) << bad;

    // A class must be declared before others refer to it, whether as parent, reference or embedded
    // instance. Redeclaring an inherited property is refused even in other case, as ID and Id are
    // one name.
    for (const char* bad : {
             "class A : None {};",
             "class A { B REF x; }; class B {};",
             "class A { [EmbeddedInstance(\"B\")] string x; }; class B {};",
             "class A { uint32 f([IN, EmbeddedInstance(\"B\")] string x[]); }; class B {};",
             "class A : CIM_Lamp { string ID; };", // inherited
             "class D {\n strange X; };",
             "class E { string X",
         })
        EXPECT_THROW(repository().readText("#pragma namespace (\"root/test\")\n" + std::string(bad)), std::runtime_error) << bad;
    // Override permits what was refused above, and a class may refer to itself while it is still
    // being read.
    classes.readText("#pragma namespace (\"root/test\")\nclass F : CIM_Lamp { [Override(\"Id\")] string ID; F REF next; };");
}

} // namespace
