// Every declared class against two controllers that have all there is: what an enumeration shows can be got, and every association can be
// walked from both ends. The tests need their order: the later ones change the controllers.
#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "RaidLib/QorLib.h"
#include "platform/uvosim/state.h"
#include "storlib/util/Readable.h"
#include "tests/cimclasses/ControllerProvider.h"

namespace {

// The host folder, the two simulated controllers and the program are set up once for the suite and
// shared by the tests, so what one test changes is still changed in the next. The two lists of
// class names, in contrast, are filled anew for each test.
class EveryClassTest : public ControllerProvider {
protected:
    static void SetUpTestSuite() {
        for (const auto& entry : std::filesystem::directory_iterator(hostFolder.root)) std::filesystem::remove_all(entry);
        uvosim::control({"new", hostFolder.root, "2"});
        uvosim::useRoot(hostFolder.root);
        unsigned char byte = 0; // between them the names of the drives hold every one
        // The byte runs from 1 to 255 and then back to 1, since 255 % 255 + 1 is 1. No zero is
        // ever written, so a field is filled to its last char and has no end mark. An entry that
        // is not here uses up no byte, because the condition guards the increment too.
        for (uvosim::PhyDev& drive : uvosim::controller().drive)
            for (const std::span<char> field : {std::span<char>(drive.info.vendor), std::span<char>(drive.info.product)})
                for (char& c : field)
                    if (drive.here()) c = static_cast<char>(byte = byte % 255 + 1);
        // The literal is copied with its closing zero, eight bytes in all. One byte lies beyond
        // ASCII and one is a control character; DocumentsHoldNothingButText checks what becomes of
        // them.
        std::ranges::copy("FAST \xAE\x02", uvosim::controller().ld[2].info.name);
        // Must stand before the loop: furnish sends its calls through this program.
        program = new ProviderProgram;
        for (const char* controller : {"0", "1"}) furnish(controller);
    }

    // Expects the update to succeed, so it serves only while there are controllers to be found.
    // The last test calls the manager itself, because there the update has to fail.
    static void refresh() { EXPECT_TRUE(RirIfEventManager::getInstance().eventUpdateCache(false, true)); }

    // Adds to volumes, enclosures and battery: both kinds of spare and of generated setting, an SSD cache, a job that ended, one that runs,
    // a reconfiguration.
    static void furnish(const std::string& n) {
        // Builds the path of an object that a single key identifies. With n being "1", the ids
        // below come out as "1_0_14" for a drive and "RedundancySet_1_1" for a set.
        const auto one = [](const char* cls, const char* key, const std::string& id) { return object(smi, cls, {{key, id.c_str()}}); };
        // A method that fails is reported with its name and message, but the set-up goes on, so
        // one run shows each step that went wrong.
        const auto call = [](const CimObject& path, const char* method, const CimValues& in) {
            const CimAnswer answer = program->provider.call(path, method, in);
            EXPECT_EQ(answer.rc, CMPI_RC_OK) << method << ": " << answer.message;
        };
        // The same service and method make both kinds of spare; the class of the set passed as
        // RedundancySet decides which kind it is.
        const auto spare = [&](const char* drive, const char* set, const std::string& id) {
            call(one("QOR_SpareConfigurationService", "Name", "SpareConfigService_" + n), "AssignSpares",
                 {{"InExtents", CimValue::arrayOf(CMPI_ref, {{CMPI_ref, one("QOR_PrimordialStorageExtent", "DeviceID", n + drive)}})},
                  {"RedundancySet", {CMPI_ref, one(set, "InstanceID", id)}}});
        };
        spare("_0_14", "QOR_DedicatedStorageRedundancySet", "RedundancySet_" + n + "_1");
        spare("_0_15", "QOR_GlobalStorageRedundancySet", "GlobalRedundancySet_" + n);

        const CimValue goal(CMPI_uint16, "3");
        call(one("QOR_PrimordialStoragePoolCapabilities", "InstanceID", n), "CreateSetting", {{"SettingType", goal}});
        call(one("QOR_ConcreteStoragePoolCapabilities", "InstanceID", n + "_1"), "CreateSetting", {{"SettingType", goal}});

        call(one("QOR_ControllerView", "CSName", "qorController_" + n), "CreateVD",
             {{"VDName", "cache"},
              {"IsTessel3", {CMPI_boolean, "true"}},
              {"VerifyWithOs", {CMPI_boolean, "false"}},
              {"RaidLevel", {CMPI_uint16, "15"}},
              {"InitMethod", {CMPI_uint16, "1"}},
              {"TaskPriority", {CMPI_uint16, "1"}},
              {"InChunkSpec", CimValue::arrayOf(CMPI_string, {"0,0,16,0,0,2097152,209715328"})}});
        // The volume was made a moment ago. The cache is renewed so that the modification below
        // works on a state that includes it.
        refresh();
        CimObject cached = one("QOR_ConcreteStoragePoolView", "SPInstanceID", n + "_0");
        // The new value travels in the instance, while the list given to modify names the property
        // that is to be changed.
        cached.properties = {{"SPPreferredTesselSetting", {CMPI_uint16, "2"}}};
        EXPECT_EQ(program->provider.modify(cached, {{"SPPreferredTesselSetting"}}).rc, CMPI_RC_OK);

        const std::string node = hostFolder.path("/dev/uvo" + n);
        // The refresh after this line shows the first task to the provider before the clock moves.
        // Time 200 is past the 100 given to that task but far short of the 100000 given to the
        // second, so one job has ended and the other still runs.
        uvosim::control({"task", node, "107", "1", "100"});
        refresh();
        uvosim::control({"time", node, "200"});
        uvosim::control({"task", node, "107", "0", "100000"});
        const Addr data(std::stoul(n), kUnset, 1, kUnset, kUnset, kUnset64, kUnset, kUnset);
        // A library object of its own, apart from the provider. It reads the configuration first
        // and then asks for the change at the address above.
        QorLib library;
        library.getSystemConfig();
        EXPECT_EQ(library.setStripeSize(data, EnumStripeSize(64)), Ret());
        // The second task and the new stripe size did not come about through the provider, so its
        // cache learns of them only by this refresh.
        refresh();
    }

    void SetUp() override {
        // Splits the declared classes by their association flag. The lists need no clearing, since
        // each test runs on a new fixture object.
        for (const CimClass* cls : program->host.classes().classes(smi)) (cls->association ? associations : objects).push_back(cls->name);
    }
    // Runs after each test, so a refusal noted during any of its calls fails it, even if the
    // answers looked right.
    void TearDown() override { EXPECT_EQ(program->refusals(), ""); }

    // Keys have no order, class names no letter case.
    static std::string identity(CimObject path) {
        // The path was taken by value, so sorting leaves the caller's keys in their order.
        std::ranges::sort(path.keys, {}, [](const auto& key) { return key.first; });
        std::string text = qor::cim::fwf::CommonFunctions::toLower(path.className);
        // A key that is itself a reference is put into the same form by recursion. Two association
        // paths therefore match even if the keys inside their ends are ordered differently.
        for (const auto& [name, value] : path.keys) text += " " + name + "=" + (value.object ? identity(*value.object) : value.text());
        return text;
    }
    static testing::AssertionResult has(const CimAnswer& answer, const CimObject& wanted) {
        // Counts instead of searching, so an object listed twice fails just like one that is
        // missing.
        if (std::ranges::count(answer.objects, identity(wanted), identity) == 1) return testing::AssertionSuccess();
        return testing::AssertionFailure() << wanted.path() << " is not once in: " << answer.message << names(answer);
    }

    // The first number in the keys is that of the controller; a product is named by its model.
    static std::string controllerOf(const CimObject& path) {
        constexpr const char* digits = "0123456789";
        if (path.className == "QOR_Product") return "";
        // A key without a digit is passed over and the next one is tried. "SpareConfigService_1"
        // gives "1" and "0_0_14" gives "0". If the digits reach the end of the text, the length
        // becomes huge and substr cuts it to what is there.
        for (const auto& [name, value] : path.keys)
            if (const std::size_t at = value.string.find_first_of(digits); at != std::string::npos)
                return value.string.substr(at, value.string.find_first_not_of(digits, at) - at);
        return "";
    }

    std::vector<std::string> objects, associations;
};

TEST_F(EveryClassTest, NamesInstancesAndGetsAgree) {
    std::set<std::string> empty;
    for (const auto* list : {&objects, &associations}) {
        for (const std::string& cls : *list) {
            const CimAnswer all = provider.enumerate(object(smi, cls.c_str())), paths = provider.names(object(smi, cls.c_str()));
            EXPECT_EQ(all.rc, CMPI_RC_OK) << cls << ": " << all.message;
            // Both answers must list the same objects in the same order; the check below relies on
            // this when it takes the last of each.
            EXPECT_EQ(names(paths), names(all));
            if (all.objects.empty()) {
                empty.insert(cls);
                continue;
            }
            const CimObject& last = all.objects.back();
            EXPECT_FALSE(last.keys.empty()) << cls;
            // The get starts from the path that the names gave, not from the enumerated instance,
            // so the keys alone must be enough to find the object.
            const CimAnswer one = provider.get(paths.objects.back());
            ASSERT_EQ(one.objects.size(), 1U) << last.path() << ": " << one.message;
            if (cls == "QOR_ConcreteJob") continue; // bears the time of the last refresh
            // Compares the whole instance as text, so a property that only one of the two ways
            // fills in shows up here.
            EXPECT_EQ(CimValue(CMPI_instance, one.objects[0]).text(), CimValue(CMPI_instance, last).text());
        }
    }
    const std::set<std::string> expected = {
        // Never listed.
        "QOR_EventIndication", "QOR_LogicalDriveView", "QOR_PerfModeProps", "QOR_RemainingStorageExtent", "QOR_StorageExtent",
        // Nothing stands at one of their ends.
        "QOR_AffectedJobElement", "QOR_AssociatedRemainingExtent", "QOR_FailoverMemberOfCollection", "QOR_GlobalIsSpare",
        "QOR_HostComputerSystemConformsToProfile", "QOR_OwningJobElement", "QOR_ParentToChildPoolViewView",
        // Here no drive has the number of its phy.
        "QOR_SASInitiatorPhyConcreteComponent"};
    // The sets must be equal. A class that loses its last instance fails the test, and so does one
    // of those above that starts to show something.
    EXPECT_EQ(empty, expected);
}

TEST_F(EveryClassTest, DocumentsHoldNothingButText) {
    QorLib library;
    // The library allocates the documents, and the caller frees them with delete[].
    char* texts[2] = {};
    ASSERT_EQ(library.getSystemConfig(&texts[0]), Ret());
    ASSERT_EQ(library.getUserConfig(&texts[1]), Ret());
    for (char* const text : texts) {
        // The two odd bytes set in SetUpTestSuite arrive here: the one beyond ASCII as its Unicode
        // character, the control character as a question mark.
        EXPECT_NE(std::string(text).find("FAST \u00AE?"), std::string::npos);
        // A text that readable leaves unchanged has nothing in it to replace. This covers the
        // drive names too, which were filled with each byte value but zero.
        EXPECT_EQ(readable(text), text);
        delete[] text;
    }
}

TEST_F(EveryClassTest, AssociationsLeadFromEachEndToTheOther) {
    for (const std::string& cls : associations) {
        const CimAnswer pairs = provider.names(object(smi, cls.c_str()));
        if (pairs.objects.empty()) continue;
        const CimObject& pair = pairs.objects.back();
        // Has to stop the test, because the loop below uses both keys by index.
        ASSERT_EQ(pair.keys.size(), 2U) << cls;
        // Takes each end in turn as the source; 1 - from is the other end.
        for (int from : {0, 1}) {
            const auto& [role, near] = pair.keys[from];
            const auto& [resultRole, far] = pair.keys[1 - from];
            const CimObject &source = *near.object, &target = *far.object;
            SCOPED_TRACE(cls + " from " + source.path());
            // The target has to be found with the association class alone and also with each
            // filter filled in.
            for (const CimWalk& walk : {CimWalk{cls}, CimWalk{cls, target.className, role, resultRole}}) {
                EXPECT_TRUE(has(provider.associators(source, walk), target));
                EXPECT_TRUE(has(provider.associatorNames(source, walk), target));
            }
            for (const CimWalk& walk : {CimWalk{cls}, CimWalk{.associationClass = cls, .role = role}}) {
                EXPECT_TRUE(has(provider.references(source, walk), pair));
                EXPECT_TRUE(has(provider.referenceNames(source, walk), pair));
            }
            // The source is asked for under the role of the other end, where it does not stand.
            // Anything found would mean that the role was ignored.
            const CimWalk backwards = {.associationClass = cls, .role = resultRole};
            EXPECT_EQ(names(provider.associatorNames(source, backwards)) + names(provider.referenceNames(source, backwards)), "");
        }
    }
}

TEST_F(EveryClassTest, ControllersKeepApart) {
    for (const std::string& cls : associations) {
        if (cls == "QOR_HostComputerSystemPackage" || cls.find("Profile") != std::string::npos) continue; // of the host
        std::set<std::string> seen;
        for (const CimObject& pair : provider.names(object(smi, cls.c_str())).objects) {
            const std::string from = controllerOf(*pair.keys[0].second.object), to = controllerOf(*pair.keys[1].second.object);
            EXPECT_TRUE(from == to || from.empty() || to.empty()) << pair.path();
            // Pairs within the controllers give "00" and "11", or "0" and "1" if one end has no
            // number. A set of size one means that one controller's pairs are absent.
            seen.insert(from + to);
        }
        EXPECT_NE(seen.size(), 1U) << cls; // none, or those of both
    }
}

// One object that cannot be had must not end a walk over all associations. The damage stays for the tests below.
TEST_F(EveryClassTest, AHostInTroubleCanStillBeWalked) {
    does({"pull", "8"});
    does({"fail", "10"});
    const std::string broken = hostFolder.path("/dev/uvo1"), aside = hostFolder.path("/uvo1");
    const std::string scsiHost = hostFolder.path("/sys/class/scsi_host/host1"), without = hostFolder.path("/host1");
    std::filesystem::rename(broken, aside); // so that it has to be opened anew
    std::filesystem::rename(scsiHost, without);
    refresh();
    // The node lies at the aside path at this moment, so the overrides are set there, before it is
    // moved back and the next refresh opens it. From then on these two requests fail with errno 5.
    for (const char* request : {"701", "500"}) uvosim::control({"override", aside, request, "errno=5"});
    std::filesystem::rename(aside, broken);
    std::filesystem::rename(without, scsiHost);
    refresh();
    // Makes sure that the damage has taken hold; without it the walks below would prove nothing.
    ASSERT_EQ(valueOf(provider.enumerate(object(smi, "QOR_ControllerComputerSystem")).objects.at(1), "OperationalStatus"), "{6}");

    for (const std::string& cls : objects) {
        const CimAnswer all = provider.names(object(smi, cls.c_str()));
        EXPECT_EQ(all.rc, CMPI_RC_OK) << cls << ": " << all.message;
        if (all.objects.empty()) continue;
        EXPECT_EQ(all.objects.front().keys.size(), all.objects.back().keys.size()) << cls; // the last is of the silent controller
        // The first and the last object stand for the two controllers. The walks name no
        // association class, so they run through whichever associations apply to the source.
        for (const CimObject& source : {all.objects.front(), all.objects.back()})
            for (const CimAnswer& around : {provider.associators(source), provider.references(source)})
                EXPECT_EQ(around.rc, CMPI_RC_OK) << source.path() << ": " << around.message;
    }

    std::map<std::string, CimObject> ends; // whatever a client is led to can be got
    // An object may stand in many pairs; keyed by its identity, it is kept and got only once.
    for (const std::string& cls : associations)
        for (const CimObject& pair : provider.names(object(smi, cls.c_str())).objects)
            for (const auto& [role, end] : pair.keys) ends.emplace(identity(*end.object), *end.object);
    for (const auto& [id, end] : ends) EXPECT_EQ(provider.get(end).objects.size(), 1U) << id;
}

// What remains of the host can still be read and walked. Stands last: the controllers do not come back.
TEST_F(EveryClassTest, AHostWhoseControllersAreGoneHasNothingToShow) {
    // Taken while the host is still whole, for the walk near the end of the test.
    const CimObject host = provider.names(object(smi, "QOR_HostComputerSystem")).objects.at(0);
    for (const char* gone : {"/dev", "/sys"}) std::filesystem::remove_all(hostFolder.path(gone));
    EXPECT_FALSE(RirIfEventManager::getInstance().eventUpdateCache(false, true));
    // The update reported failure, yet it must have emptied the cache: no controller from before
    // may still be listed.
    EXPECT_EQ(names(provider.names(object(smi, "QOR_ControllerView"))), "");
    for (const auto* list : {&objects, &associations})
        for (const std::string& cls : *list) {
            const CimAnswer all = provider.enumerate(object(smi, cls.c_str()));
            EXPECT_EQ(all.rc, CMPI_RC_OK) << cls << ": " << all.message;
            for (const CimObject& left : all.objects) {
                const CimAnswer around = provider.associatorNames(left);
                EXPECT_EQ(around.rc, CMPI_RC_OK) << left.path() << ": " << around.message;
            }
        }
    EXPECT_NE(names(provider.associatorNames(host)).find("QOR_HostPhysicalPackage"), std::string::npos);

    const char* const log = "/scratch/log/SMIS.txt";
    std::filesystem::create_directories(hostFolder.path("/scratch/log"));
    // The log starts out empty, so the lines looked for below can only come from the two calls
    // that follow.
    hostFolder.write(log, "");
    provider.enumerate(object(smi, "QOR_PrimordialStoragePool"));
    provider.get(object(smi, "QOR_ConcreteStoragePoolCapabilities", {{"InstanceID", "0_1"}}));
    for (const char* line : {"No primordial pool is present in the cache", "Required concrete pool not present in the cache"})
        EXPECT_NE(hostFolder.read(log).find(line), std::string::npos) << line;
    std::filesystem::remove(hostFolder.path(log));
}

} // namespace
