// The provider as its clients see it: host objects, associations, administrators, malformed requests, indications, start and end. The tests
// need their order: they share one provider, and its subscriptions.
#include <gtest/gtest.h>

#include <thread>

#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "tests/cimadapter/ProviderProgram.h"

namespace qor::cim::fwf {
// Sends requests through one ProviderProgram that lives as long as the suite and compares the
// answers: status, message, objects, value and whether the answer was finished. Two tests publish
// a registry of their own and call initialize(true) at the end, so that the next ones meet the
// usual classes again. The functions declared here fill such a registry with associations. User,
// password file and subscriptions also outlive a test, and the last test ends the provider and
// starts it again.
void addProfiles(Registry&);
void addHost(Registry&);
void addSoftware(Registry&);
} // namespace qor::cim::fwf

using namespace qor::cim::fwf;

namespace {

CIMInstance indication(const char* cls = "CIM_InstModification") {
    CIMInstance made;
    // The same name space and class as in the subscriptions below.
    made.setPath({"h", smi, cls});
    made.addProperty(property<std::string>("SourceInstanceHost", "h"));
    return made;
}

// One path on each line in the order of the answer, so comparisons also cover the order and the
// number of objects.
std::string names(const CimAnswer& answer) {
    std::string all;
    for (const CimObject& object : answer.objects) all += object.path() + "\n";
    return all;
}

class ProviderTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // Folders and log have to exist before the program is made, as its constructor already
        // starts the provider. The last test reads this log.
        std::filesystem::create_directories(hostFolder.path("/etc"));
        std::filesystem::create_directories(hostFolder.path("/scratch/log"));
        hostFolder.write("/scratch/log/SMIS.txt", "");
        program = new ProviderProgram;
    }
    static void TearDownTestSuite() { delete program; }

    // A host without controllers finds no associations from their ends; these are the classes that it has, and a few more.
    static void registerAssociations() {
        const auto some = std::make_shared<Registry>();
        for (const auto add : {addProfiles, addHost, addSoftware}) add(*some);
        // Takes the place of the registry in use, so whoever calls this has to call
        // initialize(true) afterwards.
        PluginsManager::getInstance().publish(some);
    }
    static bool deliver(const CIMInstance& sent) {
        bool delivered = false;
        // The thread is unknown to the object manager, so the provider has to attach it before it
        // can deliver. join() comes before the result is read, so delivered needs no lock.
        std::thread([&] { delivered = FrameworkFacade::getInstance().notify(sent); }).join();
        return delivered;
    }

    static inline ProviderProgram* program;
    // A fixture is made for each test, but these references lead to the one shared program, which
    // SetUpTestSuite() has made before.
    CimHost& host = program->host;
    CimProvider& provider = program->provider;
};

TEST_F(ProviderTest, HostObjects) {
    const CimAnswer profiles = provider.enumerate(object(interop, "QOR_RegisteredProfile"), {{"RegisteredName", "InstanceID"}});
    EXPECT_EQ(profiles.rc, CMPI_RC_OK);
    EXPECT_EQ(profiles.done, 1);
    ASSERT_EQ(profiles.objects.size(), 3u);
    // Two names were asked for, and no other property is in the text.
    EXPECT_EQ(CimValue(CMPI_instance, profiles.objects[1]).text(),
              "instance of QOR_RegisteredProfile {InstanceID = \"SNIA+SMI-S+1.5.0\"; RegisteredName = \"SMI-S\"}");

    EXPECT_EQ(provider.get(object(interop, "QOR_RegisteredProfile", {{"InstanceID", "SNIA+Server+1.5.0"}})).objects.size(), 1u);
    EXPECT_EQ(provider.get(object(smi, "QOR_ApplicationSoftwareIdentity", {{"InstanceID", "SMI-S Provider"}})).objects.size(), 1u);
    // The class is found although its name is written in lower case.
    const CimAnswer system = provider.names(object(smi, "qor_hostcomputersystem"));
    ASSERT_EQ(system.objects.size(), 1u);
    // A path from an enumeration can be used as it is to get the object.
    EXPECT_EQ(provider.get(system.objects[0]).objects.size(), 1u);
    EXPECT_EQ(program->refusals(), "");
}

TEST_F(ProviderTest, Associations) {
    registerAssociations();
    const CimObject controllers = object(interop, "QOR_RegisteredProfile", {{"InstanceID", "SNIA+HHRC+1.3.0"}});
    const CimObject server = object(interop, "QOR_RegisteredProfile", {{"InstanceID", "SNIA+Server+1.5.0"}});
    const CimObject software = object(smi, "QOR_ApplicationSoftwareIdentity", {{"InstanceID", "SMI-S Provider"}});
    const CimObject inventory = object(interop, "QOR_RegisteredSubProfile", {{"InstanceID", "DMTF+SoftwareInventory+1.0.0"}});
    // at() throws when the list is empty, so a missing system ends the test here.
    const CimObject system = provider.names(object(smi, "QOR_HostComputerSystem")).objects.at(0);
    const std::string indications = "root/interop:QOR_RegisteredSubProfile.InstanceID=\"SNIA+Indication+1.5.0\"\n";
    // The expected path depends on the host, so it is taken from an enumeration instead of being
    // written down.
    const std::string package = names(provider.names(object(smi, "QOR_HostPhysicalPackage")));
    // Each case names a source, the filters and the paths expected. Filters accept parents of a
    // class: CIM_Dependency finds QOR_SubProfileRequiresProfile. The role is the property by which
    // the association refers to the source: the server profile is its Antecedent, so the role
    // Dependent finds nothing.
    const struct {
        CimObject source;
        CimWalk walk;
        std::string found;
    } cases[] = {
        {server, {}, indications},
        {server, {.associationClass = "QOR_SubProfileRequiresProfile"}, indications},
        {server, {.associationClass = "CIM_Dependency"}, indications}, // a parent of the association
        {server, {.associationClass = "CIM_ElementConformsToProfile"}, ""},
        {server, {.resultClass = "CIM_RegisteredProfile", .role = "Antecedent"}, indications}, // a parent of the other end
        {server, {.resultClass = "CIM_RegisteredProfile", .role = "Dependent"}, ""},
        {server, {.resultClass = "CIM_SoftwareIdentity"}, ""},
        {software, {}, inventory.path() + "\n"}, // this end is a generic class
        {inventory, {.resultClass = "CIM_SoftwareIdentity"}, software.path() + "\n"},
        {inventory, {.resultClass = "QOR_ApplicationSoftwareIdentity"}, software.path() + "\n"},
        {inventory, {.resultClass = "QOR_FirmwareSoftwareIdentity"}, ""},
        {system, {}, package},
        {system, {.resultClass = "CIM_PhysicalElement"}, package},
        {controllers, {.associationClass = "QOR_ControllerComputerSystemConformsToProfile"}, ""},
        {object(smi, "QOR_Nothing"), {}, ""},
    };
    for (const auto& [source, walk, found] : cases) {
        // Both forms of the question run for each case and have to find the same objects.
        const CimAnswer paths = provider.associatorNames(source, walk), instances = provider.associators(source, walk);
        EXPECT_EQ(names(paths), found) << source.path() << walk.associationClass << walk.resultClass;
        EXPECT_EQ(names(instances), found);
        // The sum is CMPI_RC_OK, which is 0, if both succeeded; a search that finds nothing is a
        // success too.
        EXPECT_EQ(paths.rc + instances.rc, CMPI_RC_OK) << paths.message;
        // One end mark from each of the two answers, also when they are empty.
        EXPECT_EQ(paths.done + instances.done, 2);
    }
    // Even the key InstanceID stays out of the properties when it is not asked for.
    EXPECT_EQ(provider.associators(server, {}, {{"RegisteredName"}}).objects.at(0).properties.size(), 1u);

    const std::string reference = "root/interop:QOR_SubProfileRequiresProfile.Antecedent=";
    // The path of an association contains the paths of both its ends, so just its beginning is
    // compared.
    EXPECT_EQ(names(provider.referenceNames(server)).substr(0, reference.size()), reference);
    EXPECT_EQ(provider.references(server).objects.size(), 1u);
    // The parent class CIM_Dependency collects the references to this profile, 14 in all, where
    // the server profile has one.
    EXPECT_EQ(provider.references(controllers, {.associationClass = "CIM_Dependency"}).objects.size(), 14u);
    EXPECT_EQ(provider.references(server, {.role = "Dependent"}).objects.size(), 0u);
    // This association exists but does not touch a profile, so the answer is empty and not an
    // error.
    EXPECT_EQ(provider.referenceNames(server, {.associationClass = "QOR_HostComputerSystemPackage"}).objects.size(), 0u);
    // Without this the following tests would still run on the associations published above.
    PluginsManager::getInstance().initialize(true);
}

TEST_F(ProviderTest, OnlyAdministratorsChangeAnything) {
    // The fourth field, the group, decides, and it has to be exactly "0". So op passes with user
    // number 7, while ann fails with user number 0, zeros fails with "00", and short has no such
    // field at all.
    hostFolder.write("/etc/passwd", "root:x:0:0:root:/root:/bin/sh\nann:x:0:100:::\nshort:x:0\nzeros:x:0:00:::\nop:x:7:0:::\n");
    const CimObject service = provider.names(object(smi, "QOR_ClientService")).objects.at(0);
    const std::string stranger = " : is not a member of Administrator/root";
    // A name is cut at its first space, so "op at a terminal" counts as op. Upper and lower case
    // differ, so Root is a stranger. "%s%n" has to come back unchanged, which shows that a name is
    // not used as a format. No user at all is a failure, 1, and not a denial, 2.
    const struct {
        std::optional<std::string> user;
        int rc;
        std::string message;
    } cases[] = {
        {"root", 0, ""},
        {"op", 0, ""},
        {"op at a terminal", 0, ""},
        {"ann", 2, "ann" + stranger},
        {"short", 2, "short" + stranger},
        {"zeros", 2, "zeros" + stranger},
        {"Root", 2, "Root" + stranger},
        {"%s%n", 2, "%s%n" + stranger},
        {"", 2, stranger},
        {std::nullopt, 1, "Failed to get context entry type CMPIPrinciple"},
    };
    for (const auto& [user, rc, message] : cases) {
        provider.user = user;
        const CimAnswer called = provider.call(service, "IsUserRoleAdmin");
        EXPECT_EQ(called.rc, rc) << message;
        EXPECT_EQ(called.message, message);
        // A refused call brings neither a return value nor an end mark.
        EXPECT_EQ(called.value.has_value(), rc == 0);
        EXPECT_EQ(called.done, rc == 0);
        const CimAnswer modified = provider.modify(service, {{"HostName"}}); // refused to administrators too, but otherwise
        // Strangers get the same code as for the method, administrators get 7, not supported: the
        // user is checked before the operation.
        EXPECT_EQ(modified.rc, rc == 0 ? 7 : rc);
        EXPECT_EQ(modified.done, 0);
    }
    // The user belongs to the shared provider, so the later tests run as root too.
    provider.user = "root";
    EXPECT_EQ(provider.call(service, "IsUserRoleAdmin").out.at(0).second.text(), "\"Administrator\"");

    std::filesystem::remove(hostFolder.path("/etc/passwd"));
    // Without the file nobody can be shown to be an administrator, not even root.
    EXPECT_EQ(provider.call(service, "IsUserRoleAdmin").rc, CMPI_RC_ERR_ACCESS_DENIED);
    // The next test calls methods again, and these would be denied without the file.
    hostFolder.write("/etc/passwd", "root:x:0:0:root:/root:/bin/sh\n");
}

TEST_F(ProviderTest, MethodsAnswerWithTheirCode) {
    // Stands in for a real class: the name of the method is the code that it returns, and two
    // names throw instead. The output is added before the return, so the cases can show when it is
    // passed on and when it is dropped.
    class Method : public AbstractProviderPlugin {
        std::uint32_t invokeMethod(const CIMObjectPath&, const std::string& method, const CIMMethodParam&, CIMMethodParam& out) override {
            if (method == "throws") throw CIMException(6, "no such object");
            if (method == "fails") throw std::string("odd");
            out.addArgument(property<std::string>("text", method));
            return static_cast<std::uint32_t>(std::stoul(method));
        }
    };
    const auto registry = std::make_shared<Registry>();
    registry->add("QOR_ClientService", std::make_unique<Method>());
    PluginsManager::getInstance().publish(registry);
    // The codes 0, 5 and 25 reach the client as the value of a successful call, together with the
    // output. 4 means failure: status 1, the value 1 and no output. A CIMException puts its code 6
    // into the value while the status stays 1, and an exception of an unknown type leaves no
    // value.
    const struct {
        const char* method;
        int rc;
        const char *message, *value;
        std::size_t outputs;
    } cases[] = {
        {"0", 0, "", "0", 1},
        {"5", 0, "", "5", 1},
        {"25", 0, "", "25", 1},
        {"4", 1, " :: Operation Failed", "1", 0},
        {"throws", 1, "no such object", "6", 0},
        {"fails", 1, "Failed : Unknown Error", "", 0},
    };
    for (const auto& [method, rc, message, value, outputs] : cases) {
        const CimAnswer answer = provider.call(object(smi, "QOR_ClientService"), method);
        EXPECT_EQ(answer.rc, rc) << method;
        EXPECT_EQ(answer.message, message);
        // A missing value is compared as empty text, which no number could be.
        EXPECT_EQ(answer.value ? answer.value->text() : "", value);
        EXPECT_EQ(answer.out.size(), outputs);
    }
    const CimAnswer mistyped = provider.call(object(smi, "QOR_ClientService"), "0", {{"small", CimValue(CMPI_sint32, "1")}});
    // The argument's type cannot be converted, so the method does not run, although its name would
    // have given 0. The value is the code of the conversion error.
    EXPECT_EQ(mistyped.message, " :: Not supported");
    EXPECT_EQ(mistyped.value->text(), "7");
    // Puts an end to the replaced QOR_ClientService, which a later test asks for again.
    PluginsManager::getInstance().initialize(true);
}

TEST_F(ProviderTest, MalformedRequests) {
    // The host keeps the refusals of earlier tests, so what counts is that their number does not
    // grow.
    const std::size_t before = host.refusals().size();
    // Not valid UTF-8; used below as a class name, as a key's value and as a key's name.
    const std::string broken = "\xC3\x28\xFF";
    // Each path has one thing wrong: the class, the name space, or a key's name, value or type.
    // For the provider they are all objects that it does not have, so reading gives an empty,
    // finished answer and not an error.
    const CimObject unknown[] = {
        object(smi, "QOR_Nothing"),
        object("root/none", "QOR_RegisteredProfile"),
        object(interop, broken.c_str()),
        object(interop, "QOR_RegisteredProfile", {{"InstanceID", broken.c_str()}}),
        object(interop, "QOR_RegisteredProfile", {{broken, "SNIA+Server+1.5.0"}}),
        object(interop, "QOR_RegisteredProfile", {{"InstanceID", CimValue(CMPI_boolean, "true")}}),
        object(interop, "QOR_RegisteredProfile", {{"InstanceID", CimValue::nullOf(CMPI_ref)}}),
    };
    for (const CimObject& path : unknown) {
        const CimAnswer answers[] = {provider.get(path), provider.associatorNames(path), provider.references(path)};
        for (const CimAnswer& answer : answers) {
            EXPECT_EQ(answer.rc, CMPI_RC_OK) << path.path();
            EXPECT_EQ(answer.objects.size(), 0u);
            EXPECT_EQ(answer.done, 1);
        }
        // Creating and deleting are refused for any of these paths with the same code.
        EXPECT_EQ(provider.create(path).rc, CMPI_RC_ERR_NOT_SUPPORTED);
        EXPECT_EQ(provider.remove(path).rc, CMPI_RC_ERR_NOT_SUPPORTED);
    }
    // An empty class name, unlike an unknown one, is an error, as the path cannot be converted.
    EXPECT_EQ(provider.names(object(smi, "")).message, "Failed to convert CMPI ObjectPath to CIM ObjectPath");
    EXPECT_EQ(provider.query(object(smi, "QOR_ClientService"), "SELECT").rc, CMPI_RC_OK);
    // The query needs some text, but "SELECT" alone is already enough to be accepted.
    EXPECT_EQ(provider.query(object(smi, "QOR_ClientService"), "").rc, CMPI_RC_ERR_INVALID_PARAMETER);
    EXPECT_EQ(provider.modify(object(smi, "QOR_ClientService")).rc, CMPI_RC_ERR_INVALID_PARAMETER); // without properties

    // Whatever argument is missing, no other is touched.
    CimRequest request(host);
    // These interfaces come on top of those that provider holds. Both are cleaned up at the end of
    // this test, so the count of users is as before and the last test can bring it down to 0.
    CMPIInstanceMI* const mi = qorRAIDProvider15_Create_InstanceMI(host.broker(), request.context(), nullptr);
    CMPIMethodMI* const methods = qorRAIDProvider15_Create_MethodMI(host.broker(), request.context(), nullptr);
    const CMPIObjectPath* const path = request.path(unknown[0]);
    // A path with functions but without content: a check of the pointer alone would let it
    // through.
    const CMPIObjectPath empty = {nullptr, path->ft};
    const char* none[] = {nullptr};
    const CMPIContext* const context = request.context();
    const CMPIResult* const result = request.result();
    // Each call has one argument missing or empty and the others in order, so each check is
    // reached by itself: interface, context, result, path, instance, method name, and the
    // arguments in and out.
    const CMPIStatus answers[] = {
        mi->ft->enumerateInstanceNames(nullptr, context, result, path),
        mi->ft->enumerateInstances(mi, nullptr, result, path, nullptr),
        mi->ft->getInstance(mi, context, nullptr, path, nullptr),
        mi->ft->getInstance(mi, context, result, &empty, nullptr),
        mi->ft->createInstance(mi, context, result, path, nullptr),
        mi->ft->modifyInstance(mi, context, result, path, nullptr, none),
        mi->ft->deleteInstance(mi, context, result, nullptr),
        methods->ft->invokeMethod(methods, context, result, path, "", request.args({}), request.outArgs(nullptr)),
        methods->ft->invokeMethod(methods, context, result, path, "x", nullptr, request.outArgs(nullptr)),
        methods->ft->invokeMethod(methods, context, result, path, "x", request.args({}), nullptr),
    };
    for (const CMPIStatus& status : answers) {
        // The distance from the start of the array is the number of the case, which works because
        // status is a reference into it.
        EXPECT_EQ(status.rc, CMPI_RC_ERR_INVALID_PARAMETER) << &status - answers;
        EXPECT_STREQ(CMGetCharsPtr(status.msg, nullptr), "The input parameters are invalid");
    }
    // None of the calls above marked the result as finished.
    EXPECT_EQ(request.answer.done, 0);
    EXPECT_EQ(mi->ft->cleanup(mi, context, 1).rc, CMPI_RC_OK);
    EXPECT_EQ(methods->ft->cleanup(methods, context, 1).rc, CMPI_RC_OK);
    EXPECT_EQ(host.refusals().size(), before);
}

TEST_F(ProviderTest, AFailingInstanceEndsTheAnswer) {
    // The first of three profiles has been handed over when the second fails. The client keeps
    // that one object, gets the error as status, and no end mark follows.
    host.fail("newInstance", 2, CMPI_RC_ERR_FAILED);
    const CimAnswer profiles = provider.enumerate(object(interop, "QOR_RegisteredProfile"));
    EXPECT_EQ(profiles.rc, CMPI_RC_ERR_FAILED);
    EXPECT_EQ(profiles.message, " :: Operation Failed");
    EXPECT_EQ(profiles.objects.size(), 1u);
    EXPECT_EQ(profiles.done, 0);
}

TEST_F(ProviderTest, IndicationsFromOwnThreads) {
    const std::size_t before = host.refusals().size();
    const CimObject modified = object(smi, "CIM_InstModification");
    EXPECT_FALSE(deliver(indication())); // nobody has subscribed

    // Subscribing succeeds even when no context for other threads could be prepared; the failure
    // shows at the delivery.
    host.fail("prepareAttachThread", 1, CMPI_RC_ERR_FAILED);
    ASSERT_EQ(provider.subscribe(modified).rc, CMPI_RC_OK);
    EXPECT_FALSE(deliver(indication())); // no context for other threads

    // Prepares the context once more, this time with success. Together with the one above there
    // are now two subscriptions, and the next line takes one away.
    ASSERT_EQ(provider.subscribe(modified).rc, CMPI_RC_OK);
    ASSERT_EQ(provider.unsubscribe(modified).rc, CMPI_RC_OK);
    EXPECT_TRUE(deliver(indication())); // one subscription is left
    EXPECT_TRUE(deliver(indication()));
    // Two have arrived, so neither of the failed deliveries above left anything behind. The
    // assertion also guards the index 1 below.
    ASSERT_EQ(host.indications().size(), 2u);
    EXPECT_EQ(host.indications()[1].path(), "root/wyx/qor/smi_15:CIM_InstModification");
    EXPECT_EQ(host.indications()[1].properties.size(), 1u);

    // A failure leaves nothing behind that hinders the next delivery.
    for (const char* function : {"attachThread", "newInstance", "deliverIndication"}) {
        // Fails one call, the first, so the delivery right after it runs undisturbed and shows
        // whether the thread was left in order.
        host.fail(function, 1, CMPI_RC_ERR_FAILED);
        EXPECT_FALSE(deliver(indication())) << function;
        EXPECT_TRUE(deliver(indication())) << function;
    }
    EXPECT_EQ(host.refusals().size(), before);

    EXPECT_EQ(provider.unsubscribe(modified).rc, CMPI_RC_OK);
    EXPECT_EQ(provider.unsubscribe(modified).rc, CMPI_RC_OK); // once too often
    EXPECT_FALSE(deliver(indication()));
    // The surplus unsubscribe above did not push the count below 0, as a single subscription is
    // enough to deliver again.
    ASSERT_EQ(provider.subscribe(modified).rc, CMPI_RC_OK);
    EXPECT_TRUE(deliver(indication()));
}

TEST_F(ProviderTest, TheLastInterfaceEndsTheProvider) {
    CimRequest request(host);
    // A second user of the provider beside the shared one, so that giving it back does not end the
    // provider.
    CMPIInstanceMI* const mi = qorRAIDProvider15_Create_InstanceMI(host.broker(), request.context(), nullptr);
    // With 0 the host merely asks whether it may unload. The answer is no, and the interface stays
    // in use; with 1, in the next line, it is really given back.
    EXPECT_EQ(mi->ft->cleanup(mi, request.context(), 0).rc, CMPI_RC_NEVER_UNLOAD);
    EXPECT_EQ(mi->ft->cleanup(mi, request.context(), 1).rc, CMPI_RC_OK); // the other interfaces go on
    EXPECT_EQ(provider.names(object(smi, "QOR_HostComputerSystem")).objects.size(), 1u);
    EXPECT_EQ(provider.unload(), CMPI_RC_NEVER_UNLOAD); // and goes on with the interface that it has
    EXPECT_EQ(provider.names(object(smi, "QOR_HostComputerSystem")).objects.size(), 1u);

    // Now the last interface goes, and the provider ends with it.
    EXPECT_EQ(provider.cleanup(), CMPI_RC_OK);
    // mi was given back above, but its function can still be called; it finds no provider and
    // answers with an error.
    const CMPIStatus late =
        mi->ft->enumerateInstanceNames(mi, request.context(), request.result(), request.path(object(smi, "QOR_HostComputerSystem")));
    EXPECT_EQ(late.rc, CMPI_RC_ERR_FAILED);
    EXPECT_STREQ(CMGetCharsPtr(late.msg, nullptr), "Failed to get CMPIAdapter singleton instance");
    // The previous test left a subscription, but it ended together with the provider.
    EXPECT_FALSE(deliver(indication()));
    EXPECT_EQ(provider.names(object(smi, "QOR_HostComputerSystem")).objects.size(), 1u); // it starts anew

    // The log covers the whole suite, so a line may come from an earlier test. Each text has to
    // occur somewhere, in any order, and the wide gap in one of them is part of the message.
    const std::string log = hostFolder.read("/scratch/log/SMIS.txt");
    for (const char* line : {"Ref count = 2\n", "CMPIMI : Provider Initialized successfully", "Provider Initialization already done",
                             "EnumInstanceNames operation failed,                 refer previous log lines for reason",
                             "Ref count at cleanup = 0\n", "Exiting CMPIAdapter::~CMPIAdapter()"})
        EXPECT_NE(log.find(line), std::string::npos) << line;
}

} // namespace
