// Classes served from the instance cache, ready made and built, their methods, and indications of changes.
#include <gtest/gtest.h>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "tests/cimframework/FixedPlugin.h"
#include "tests/util/HostFolder.h"

using namespace qor::cim::fwf;

namespace {

// Registers small tables of cached and built classes and drives them through FrameworkFacade:
// reading, changing, calling methods and sending indications. A cached row shows objects of the
// instance cache under other names, while a built row makes its instances with a function. The
// fixture fills the cache with two controllers and publishes the tables, and its destructor undoes
// both, as cache and plugin manager are shared by the process. Indications take the opposite way,
// from a notified plugin through the facade to a registered handler.
constexpr const char *forwarded[] = {"NoSuchRoutine"}, *answered[] = {"Who"};
// The rule without names covers the remaining methods and gives 1. Names are compared with their
// case, so Who is answered by answerRole and who ends up with 1.
constexpr MethodRule methods[] = {{.names = forwarded, .result = zeroOr<4>}, {.names = answered, .answer = answerRole}, {.unlisted = 1}};

// The prefix both selects and renames: with CS the cached CSName and CSModel show as Name and
// Model, and IPPhys is left out. A row without modify refuses changes, one without eventClass
// sends no indications, and one without methods answers calls with 7.
const CachedRow cached[] = {
    {.cls = "QOR_System", .type = QOR_CONTROLLER, .prefix = "CS", .modify = Modify::Sent, .key = "Name", .viewKey = "CSName"},
    {.cls = "QOR_View", .type = QOR_CONTROLLER, .modify = Modify::Accepted, .methods = methods},
    {.cls = "QOR_Jobs", .type = QOR_JOB, .eventClass = "QOR_Jobs"},
    {.cls = "QOR_Systems",
     .type = QOR_CONTROLLER,
     .prefix = "CS",
     .eventClass = "QOR_Systems",
     .eventKeys =
         [](const Properties& event, Properties& keys) {
             // Renames the key of the event, CSName, to the key of the class, Name. The first
             // event key is read without a check, so an event needs at least one.
             keys.push_back(key("Name", event[0].text().c_str()));
             return event[0].name() == "CSName";
         }},
};

void build(const Raw& raw, Built& out) {
    // Cuts the first three characters, so qc_1 becomes 1. The rawText function of the row below
    // does the reverse to find the cached object for a requested id, and the two must stay in
    // step.
    out.key("InstanceID", raw.text("CSName").value_or("").substr(3));
    out.copy<std::string>("Model", raw, "CSModel");
    // Both values are copied, but the expected texts show the first one, as in Phys=p.
    out.copy<std::vector<std::string>>("Phys", raw, "IPPhys");
}

// Makes both instances whatever keys the request has. Picking the one with the requested Id is
// left to the framework.
void whole(const CIMObjectPath& request, Instances& out) {
    for (const char* id : {"1", "2"}) {
        Built built(request);
        built.key("Id", id);
        out.push_back(built.instance());
    }
}

// The two last rows share one function and differ in how they take a class name in other case:
// qor_whole gives an empty answer and qor_strict error 5.
const BuiltRow built[] = {
    {.cls = "QOR_Service",
     .type = QOR_CONTROLLER,
     .key = "InstanceID",
     .rawKey = "CSName",
     .rawText = [](const std::string& id) { return "qc_" + id; },
     .keyRequired = true,
     .build = build,
     .methods = methods},
    {.cls = "QOR_Whole", .whole = whole, .spelling = Spelling::ExactElseNothing},
    {.cls = "QOR_Strict", .whole = whole, .spelling = Spelling::ExactElseError5},
};

// Outside the fixture, because the handler that fills it captures nothing.
std::vector<CIMInstance> delivered;

class PluginTest : public testing::Test {
protected:
    PluginTest() {
        // The cache is one for the process, so objects left by other tests have to go before the
        // two controllers come in.
        cache.flushCache();
        for (const char* name : {"qc_0", "qc_1"})
            cache.addObjInstance(QOR_CONTROLLER,
                                 instance({property<std::string>("CSName", name, true, true), property<std::string>("CSModel", "M"),
                                           property<std::vector<std::string>>("IPPhys", {"p", "q"})}));
        const auto registry = std::make_shared<Registry>();
        registry->add(cached);
        registry->add(built);
        PluginsManager::getInstance().publish(registry);
    }
    ~PluginTest() override {
        PluginsManager::getInstance().publish(nullptr);
        cache.flushCache();
    }

    // Gives the error code of a CIMException, or 0 if the call returns. The message changes on a
    // failure alone, and exceptions of other types go on to the test framework.
    std::uint32_t failure(auto call) {
        try {
            call();
            return 0;
        } catch (const CIMException& e) {
            message = e.getErrMessage();
            return e.getErrCode();
        }
    }

    std::string message; // of the last failure
    QorCacheManager& cache = QorCacheManager::getInstance(true);
    FrameworkFacade& facade = FrameworkFacade::getInstance();
};

TEST_F(PluginTest, GetAndEnumerations) {
    // A key with an unknown value, such as qc_2, gives an empty answer without an error, while a
    // key of the wrong name gives 20. The enumeration ignores the keys, so it has the same result
    // in both cases.
    const struct {
        const char* cls;
        Properties keys;
        std::string all, one; // one: for the keys
        std::uint32_t error = 0;
    } cases[] = {
        {"QOR_System", {key("Name", "qc_1")}, "Name=qc_0 Model=M\nName=qc_1 Model=M\n", "Name=qc_1 Model=M\n"},
        {"qor_system", {key("Name", "qc_2")}, "Name=qc_0 Model=M\nName=qc_1 Model=M\n", ""},
        {"QOR_System", {key("Model", "M")}, "Name=qc_0 Model=M\nName=qc_1 Model=M\n", "", 20},
        {"QOR_Jobs", {key("InstanceID", "x")}, "", ""},
        {"QOR_Service",
         {key("InstanceID", "1")},
         "InstanceID=0 Model=M Phys=p\nInstanceID=1 Model=M Phys=p\n",
         "InstanceID=1 Model=M Phys=p\n"},
        {"QOR_Service", {key("Name", "1")}, "InstanceID=0 Model=M Phys=p\nInstanceID=1 Model=M Phys=p\n", "", 20},
        {"QOR_Whole", {key("Id", "2")}, "Id=1\nId=2\n", "Id=2\n"},
        {"qor_whole", {key("Id", "2")}, "", ""},
        {"QOR_Strict", {key("Id", "3")}, "Id=1\nId=2\n", ""},
    };
    for (const auto& c : cases) {
        Instances all, one;
        Paths names;
        facade.enumerateInstances({"h", "n", c.cls}, all);
        facade.enumerateInstanceNames({"h", "n", c.cls}, names);
        // The difference of the addresses is the row number, printed when a check fails.
        EXPECT_EQ(failure([&] { facade.getCIMInstance({"h", "n", c.cls, c.keys}, one); }), c.error) << &c - cases;
        EXPECT_EQ(text(all), c.all) << &c - cases;
        EXPECT_EQ(text(one), c.one) << &c - cases;
        // The names are read by the index of the instances below, so a different count must end
        // the test first.
        ASSERT_EQ(names.size(), all.size()) << &c - cases;
        for (std::size_t i = 0; i < all.size(); ++i) EXPECT_EQ(names[i].toString(), all[i].getPath().toString());
    }
    Instances none;
    // Unlike the lower case qor_whole in the table, which is merely empty, this class refuses the
    // spelling.
    EXPECT_EQ(failure([&] { facade.enumerateInstances({"h", "n", "qor_strict"}, none); }), 5u);
}

TEST_F(PluginTest, RefusalsAndMethods) {
    const CIMObjectPath system("h", "n", "QOR_System", {key("Name", "qc_1")}), view("h", "n", "QOR_View"), whole("h", "n", "QOR_Whole");
    const CIMInstance values = instance({property<std::string>("CopyBack", "on")});
    // The row says Accepted, so the change succeeds even without keys in the path and with a
    // property that does not exist.
    EXPECT_EQ(failure([&] { facade.modifyInstance(view, values, {"Missing"}); }), 0u);
    EXPECT_EQ(failure([&] { facade.modifyInstance(whole, values, {}); }), 7u);
    EXPECT_EQ(failure([&] { facade.modifyInstance(system, values, {"Missing"}); }), 0u); // on neither side
    // The same class as before, but without keys in the path there is no instance to change.
    EXPECT_EQ(failure([&] { facade.modifyInstance({"h", "n", "QOR_System"}, values, {"CopyBack"}); }), 7u);
    // The keys are right this time, but the row of QOR_Systems has no modify.
    EXPECT_EQ(failure([&] { facade.modifyInstance({"h", "n", "QOR_Systems", system.keys()}, values, {"CopyBack"}); }), 7u);
    // Must follow its call directly, since the next failure overwrites the message.
    EXPECT_EQ(message, " :: Not supported"); // a cached class does not name the operation
    EXPECT_EQ(failure([&] { facade.createInstance(system, values); }), 7u);
    EXPECT_EQ(failure([&] { facade.deleteInstance(system); }), 7u);
    // No plugin is registered under this name, and both the change and the method call throw 7.
    const CIMObjectPath unserved("h", "n", "QOR_Nothing");
    CIMMethodParam unused;
    EXPECT_EQ(failure([&] { facade.modifyInstance(unserved, values, {"CopyBack"}); }), 7u);
    EXPECT_EQ(failure([&] { facade.invokeMethod(unserved, "Who", {}, unused); }), 7u);

    // For these classes the code comes back as the result of the call, not as an exception. That
    // includes the 7 of QOR_System, which is served but has no method rules.
    const struct {
        const char *cls, *method;
        std::uint32_t result;
        std::string out;
    } cases[] = {
        {"QOR_View", "NoSuchRoutine", 4, ""},
        {"QOR_Service", "Who", 0, "Role"},
        {"QOR_Service", "who", 1, ""},
        {"QOR_System", "Who", 7, ""},
    };
    for (const auto& c : cases) {
        CIMMethodParam out;
        EXPECT_EQ(facade.invokeMethod({"h", "n", c.cls}, c.method, {}, out), c.result) << &c - cases;
        EXPECT_EQ(out.toString(), c.out) << &c - cases;
    }
}

TEST_F(PluginTest, Indications) {
    // An indication of a changed job carries the job itself, so j1 has to be in the cache.
    cache.addObjInstance(QOR_JOB, instance({key("InstanceID", "j1"), property<std::string>("Percent", "5")}));
    delivered.clear();
    FrameworkFacade::m_subscription = true;
    // A null handler is turned down, so the next call still registers the first one.
    EXPECT_FALSE(facade.registerForEvent(nullptr));
    facade.registerForEvent([](const CIMInstance& indication) {
        delivered.push_back(indication);
        return true;
    });
    // Calls the plugin as the event source would. The cast to a reference throws if the plugin is
    // no observer, so QOR_View has to be one although it sends nothing.
    const auto notify = [&](const char* cls, _eQORObjectType type, _eQOREventType event, const Properties& keys) {
        const auto plugin = PluginsManager::getInstance().getPlugin(cls);
        dynamic_cast<EventObserver&>(*plugin).EventNotify(type, event, "", keys, {});
    };
    notify("QOR_Jobs", QOR_JOB, QOR_MODIFIED, {key("InstanceID", "j1")});
    // A deletion needs no cached object: j2 was never in the cache, and its path is made from the
    // event keys alone.
    notify("QOR_Jobs", QOR_JOB, QOR_DELETED, {key("InstanceID", "j2")});
    notify("QOR_Jobs", QOR_JOB, QOR_CREATED, {key("InstanceID", "j2")});         // not in the cache: nothing is sent
    notify("QOR_View", QOR_CONTROLLER, QOR_DELETED, {key("CSName", "qc_0")});    // no indications of this class
    notify("QOR_Systems", QOR_CONTROLLER, QOR_CREATED, {key("CSName", "qc_0")}); // keys named as in the view
    // With the subscription off, the deletion below is dropped although the handler is still
    // registered.
    FrameworkFacade::m_subscription = false;
    notify("QOR_Jobs", QOR_JOB, QOR_DELETED, {key("InstanceID", "j1")});
    facade.deRegisterForEvent();

    // Six events were notified and three get through. The loop below reads them by index, hence
    // the stop on another count.
    ASSERT_EQ(delivered.size(), 3u);
    // No request is involved here, so the plugin has to supply the namespace itself.
    EXPECT_EQ(delivered[0].getPath().getNameSpace(), "root/wyx/qor/smi_15");
    const struct {
        const char *cls, *source, *path;
    } expected[] = {{"CIM_InstModification", "InstanceID=j1 Percent=5", ":QOR_Jobs.InstanceID=\"j1\""},
                    {"CIM_InstDeletion", "", ":QOR_Jobs.InstanceID=\"j2\""},
                    {"CIM_InstCreation", "Name=qc_0 Model=M", ":QOR_Systems.Name=\"qc_0\""}};
    for (std::size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(delivered[i].getClassName(), expected[i].cls);
        // The deletion has no SourceInstance, which the empty text in the table stands for.
        const CIMProperty* source = delivered[i].getPropertyByName("SourceInstance");
        EXPECT_EQ(source ? text(*source->first<CIMInstance>()) : "", expected[i].source);
        // Compares the end of the path, from the class name on, so what comes before it does not
        // matter.
        EXPECT_TRUE(delivered[i].getPropertyByName("SourceInstanceModelPath")->text().ends_with(expected[i].path));
        EXPECT_EQ(delivered[i].getPropertyByName("PerceivedSeverity")->first<std::uint16_t>(), 6);
    }
}

} // namespace
