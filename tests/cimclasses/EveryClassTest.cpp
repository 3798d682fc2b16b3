// Every declared class against two controllers: what an enumeration shows can be got, and every association can be walked from both ends.
#include <algorithm>
#include <set>

#include "CIM_Providers/cache/QorRIRIfEventManager.h"
#include "tests/cimclasses/ControllerProvider.h"

namespace {

class EveryClassTest : public ControllerProvider {
protected:
    static void SetUpTestSuite() {
        for (const auto& entry : std::filesystem::directory_iterator(hostFolder.root)) std::filesystem::remove_all(entry);
        uvosim::control({"new", hostFolder.root, "2"});
        uvosim::useRoot(hostFolder.root);
        program = new ProviderProgram;
    }
    void SetUp() override {
        for (const CimClass* cls : program->host.classes().classes(smi)) (cls->association ? associations : objects).push_back(cls->name);
    }
    void TearDown() override { EXPECT_EQ(program->refusals(), ""); }

    // Keys have no order.
    static bool same(CimObject a, CimObject b) {
        for (CimObject* path : {&a, &b}) std::ranges::sort(path->keys, {}, [](const auto& key) { return key.first; });
        return a.path() == b.path();
    }

    // The first number in the keys is that of the controller; a product is named by its model.
    static std::string controllerOf(const CimObject& path) {
        constexpr const char* digits = "0123456789";
        if (path.className == "QOR_Product") return "";
        for (const auto& [name, value] : path.keys)
            if (const std::size_t at = value.string.find_first_of(digits); at != std::string::npos)
                return value.string.substr(at, value.string.find_first_not_of(digits, at) - at);
        return "";
    }

    std::vector<std::string> objects, associations;
};

TEST_F(EveryClassTest, NamesInstancesAndGetsAgree) {
    for (const auto* list : {&objects, &associations}) {
        for (const std::string& cls : *list) {
            const CimAnswer all = provider.enumerate(object(smi, cls.c_str())), paths = provider.names(object(smi, cls.c_str()));
            EXPECT_EQ(all.rc, CMPI_RC_OK) << cls << ": " << all.message;
            EXPECT_EQ(names(paths), names(all));
            if (all.objects.empty()) continue;
            const CimObject& last = all.objects.back();
            EXPECT_FALSE(last.keys.empty()) << cls;
            const CimAnswer one = provider.get(paths.objects.back());
            ASSERT_EQ(one.objects.size(), 1U) << last.path() << ": " << one.message;
            EXPECT_EQ(CimValue(CMPI_instance, one.objects[0]).text(), CimValue(CMPI_instance, last).text());
        }
    }
}

TEST_F(EveryClassTest, AssociationsLeadFromEachEndToTheOther) {
    for (const std::string& cls : associations) {
        const CimAnswer pairs = provider.names(object(smi, cls.c_str()));
        if (pairs.objects.empty()) continue;
        const CimValues& ends = pairs.objects.back().keys;
        ASSERT_EQ(ends.size(), 2U) << cls;
        for (int from : {0, 1}) {
            const CimObject source = *ends[from].second.object, target = *ends[1 - from].second.object;
            const CimAnswer found = provider.associatorNames(source, {.associationClass = cls});
            EXPECT_TRUE(std::ranges::any_of(found.objects, [&](const CimObject& one) { return same(one, target); }))
                << cls << " from " << source.path() << ": " << found.message << names(found);
        }
    }
}

TEST_F(EveryClassTest, ControllersKeepApart) {
    // The one pairs every enclosure with every slot, the other belongs to the host.
    const std::set<std::string> excepted = {"QOR_EnclosureContainer", "QOR_HostComputerSystemPackage"};
    for (const std::string& cls : associations) {
        if (excepted.contains(cls) || cls.find("Profile") != std::string::npos) continue;
        std::set<std::string> seen;
        for (const CimObject& pair : provider.names(object(smi, cls.c_str())).objects) {
            const std::string from = controllerOf(*pair.keys[0].second.object), to = controllerOf(*pair.keys[1].second.object);
            EXPECT_TRUE(from == to || from.empty() || to.empty()) << pair.path();
            seen.insert(from + to);
        }
        EXPECT_NE(seen.size(), 1U) << cls; // none, or those of both
    }
}

// What remains of the host can still be read and walked. Stands last: the controllers do not come back.
TEST_F(EveryClassTest, AHostWhoseControllersAreGoneHasNothingToShow) {
    const CimObject host = provider.names(object(smi, "QOR_HostComputerSystem")).objects.at(0);
    for (const char* node : {"/dev/uvo0", "/dev/uvo1"}) std::filesystem::remove(hostFolder.path(node));
    EXPECT_FALSE(RirIfEventManager::getInstance().eventUpdateCache(false, true));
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
    hostFolder.write(log, "");
    provider.enumerate(object(smi, "QOR_PrimordialStoragePool"));
    provider.get(object(smi, "QOR_ConcreteStoragePoolCapabilities", {{"InstanceID", "0_1"}}));
    for (const char* line : {"No primordial pool is present in the cache", "Required concrete pool not present in the cache"})
        EXPECT_NE(hostFolder.read(log).find(line), std::string::npos) << line;
    std::filesystem::remove(hostFolder.path(log));
}

} // namespace
