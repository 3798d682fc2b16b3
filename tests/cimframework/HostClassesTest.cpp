// The provider on a host without controllers, and the declarations of all its classes.
#include <gtest/gtest.h>

#include "CIM_Providers/adapter/Provider.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/AssociationPlugin.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "platform/cimhost/ClassRepository.h"
#include "tests/cimframework/FixedPlugin.h"
#include "tests/util/HostFolder.h"

using namespace qor::cim::fwf;

namespace {

// Asks the provider for its classes through FrameworkFacade and compares what comes back with
// fixed lists and texts. The fixture opens the provider once for its tests, which then see a host
// without controllers. The controller test instead fills the instance cache and publishes a
// registry of its own, and the schema test reads a registry that is not published at all. The
// published registry and the cache are shared by the whole process, so whoever sets them has to
// clear them again for the tests that follow.
constexpr char smi[] = "root/wyx/qor/smi_15";

class HostClassesTest : public testing::Test {
protected:
    static void SetUpTestSuite() { EXPECT_TRUE(qor::cim::adap::cmpi::Provider::open()); }
    // Closing has to withdraw the classes: the facade is asked once more and finds no host system.
    static void TearDownTestSuite() {
        qor::cim::adap::cmpi::Provider::close();
        EXPECT_TRUE(all("QOR_HostComputerSystem").empty());
    }

    // Static, because the tear-down of the suite calls it too and has no test object. The
    // namespace can be chosen since profiles are also asked for under root/interop.
    static Instances all(const std::string& cls, const char* nameSpace = smi) {
        Instances found;
        facade.enumerateInstances({"h", nameSpace, cls}, found);
        return found;
    }

    static inline FrameworkFacade& facade = FrameworkFacade::getInstance();
};

TEST_F(HostClassesTest, TenClassesAndTheirInstances) {
    // The names are in lower case and sorted, because they are also compared in order with the
    // plugin names below. A new class therefore needs a row at its sorted place, with its number
    // of instances on a bare host.
    const std::pair<const char*, std::size_t> counts[] = {
        {"qor_applicationsoftwareidentity", 1},
        {"qor_clientservice", 1},
        {"qor_hostcomputersystem", 1},
        {"qor_hostcomputersystemconformstoprofile", 0},
        {"qor_hostcomputersystempackage", 1},
        {"qor_hostphysicalpackage", 1},
        {"qor_registeredprofile", 3},
        {"qor_registeredsubprofile", 14},
        {"qor_softwareidentityconformstoprofile", 1},
        {"qor_subprofilerequiresprofile", 16},
    };
    std::vector<std::string> keys;
    for (const auto& [key, count] : counts) {
        keys.push_back(key);
        EXPECT_EQ(all(key).size(), count) << key;
    }
    // Compares the whole list, so a class that was registered without a row here fails as well.
    EXPECT_EQ(PluginsManager::getInstance().getPluginNames(), keys);
    EXPECT_TRUE(PluginsManager::getInstance().getAssociationPluginKeys().empty());
}

TEST_F(HostClassesTest, TheClientServiceIsFoundByAnOlderNameOfTheHost) {
    Instances found;
    // SystemName does not have to be the present name of the host for the service to be found.
    facade.getCIMInstance({"h", smi, "QOR_ClientService", {key("SystemName", "older"), key("Name", "QOR_ClientService")}}, found);
    EXPECT_EQ(found.size(), 1u);
}

TEST_F(HostClassesTest, Profiles) {
    const Instances subProfiles = all("QOR_RegisteredSubProfile");
    // The text is cut after 78 characters, in the middle of the third property name. The index
    // relies on the fixed order of the subprofiles.
    EXPECT_EQ(text(subProfiles[1]).substr(0, 78), "InstanceID=DMTF+SoftwareInventory+1.0.0 RegisteredName=Software Inventory Regi");
    EXPECT_EQ(subProfiles[1].getPropertyByName("RegisteredOrganization")->first<std::uint16_t>(), 2);
    EXPECT_EQ(subProfiles[1].getPropertyByName("RegisteredVersion")->text(), "1.0.0");
    // The request went to the smi namespace, yet the instance names root/interop as its home.
    EXPECT_EQ(subProfiles[1].getPath().getNameSpace(), "root/interop");

    // From indications to the three profiles that require them.
    const CIMObjectPath indications("other", "root/interop", "QOR_RegisteredSubProfile", {key("InstanceID", "SNIA+Indication+1.5.0")});
    Instances found;
    facade.associators(indications, "QOR_SubProfileRequiresProfile", found, "", "", "");
    // Stops the test on a wrong count, since the next line reads the third element.
    ASSERT_EQ(found.size(), 3u);
    EXPECT_EQ(found[2].getPropertyByName("InstanceID")->text(), "SNIA+Server+1.5.0");

    EXPECT_EQ(text(all("QOR_SoftwareIdentityConformsToProfile", "root/interop")),
              "ConformantStandard->QOR_RegisteredSubProfile.DMTF+SoftwareInventory+1.0.0 "
              "ManagedElement->QOR_ApplicationSoftwareIdentity.SMI-S Provider\n");
}

TEST(ControllerClassesTest, SoftwareOfControllersAndDrives) {
    QorCacheManager& cache = QorCacheManager::getInstance(true);
    using Texts = std::vector<std::string>;
    // The lists belong together by index: 0_Firmware at index 1 gets version f, while 0_BIOS at
    // index 2 has no version, so its expected text below has no VersionString. The BIOS name comes
    // from a property of its own.
    cache.addObjInstance(QOR_CONTROLLER,
                         instance({key("CSName", "qorController_0"), property<Texts>("SIInstanceID", {"0_Driver", "0_Firmware", "0_BIOS"}),
                                   property<Texts>("SIVersionString", {"d", "f"}), // shorter than the others
                                   property<std::string>("SIBIOSName", "B")}));
    cache.addObjInstance(QOR_PHYSICAL_DEVICE,
                         instance({key("DDDeviceID", "0_0_1"), property<std::string>("SIInstanceID", "0_0_1", false, true),
                                   property<std::string>("SIVersionString", "v")}));
    const auto registry = std::make_shared<Registry>();
    registerAll(*registry);
    // Two controllers are served here but the cache knows the software of qorController_0 alone.
    // The BIOS association thus gives one line, while the associations with the provider's
    // software and with the profile give one line for each controller.
    registry->add("QOR_ControllerComputerSystem", std::make_unique<FixedPlugin>(Instances{instance({key("Name", "qorController_0")}),
                                                                                          instance({key("Name", "qorController_1")})}));
    // From here on the facade answers from this registry.
    PluginsManager::getInstance().publish(registry);
    // A name with nothing behind its equals sign, such as Classifications, is a property that is
    // there but has an empty text.
    const struct {
        const char *cls, *shown;
    } cases[] = {
        {"QOR_FirmwareSoftwareIdentity", "InstanceID=0_Firmware VersionString=f Classifications= IsEntity=\n"},
        {"QOR_BiosSoftwareIdentity", "InstanceID=0_BIOS Name=B Classifications= IsEntity=\n"},
        {"QOR_DiskDriveSoftwareIdentity", "InstanceID=0_0_1 VersionString=v Classifications=\n"},
        {"QOR_BiosElementSoftwareIdentity",
         "Antecedent->QOR_BiosSoftwareIdentity.0_BIOS Dependent->QOR_ControllerComputerSystem.qorController_0 ElementSoftwareStatus=\n"},
        {"QOR_InstalledSoftwareIdentity",
         "InstalledSoftware->QOR_ApplicationSoftwareIdentity.SMI-S Provider System->QOR_ControllerComputerSystem.qorController_0\n"
         "InstalledSoftware->QOR_ApplicationSoftwareIdentity.SMI-S Provider System->QOR_ControllerComputerSystem.qorController_1\n"},
        {"QOR_ControllerComputerSystemConformsToProfile",
         "ConformantStandard->QOR_RegisteredProfile.SNIA+HHRC+1.3.0 ManagedElement->QOR_ControllerComputerSystem.qorController_0\n"
         "ConformantStandard->QOR_RegisteredProfile.SNIA+HHRC+1.3.0 ManagedElement->QOR_ControllerComputerSystem.qorController_1\n"},
    };
    for (const auto& c : cases) {
        Instances found;
        FrameworkFacade::getInstance().enumerateInstances({"h", smi, c.cls}, found);
        EXPECT_EQ(text(found), c.shown);
    }
    // Withdraws the registry and empties the cache, both of which would otherwise outlive this
    // test.
    PluginsManager::getInstance().publish(nullptr);
    cache.flushCache();
}

// Object managers drop what is not declared.
TEST(SchemaTest, DeclaresEveryClassAndRole) {
    ClassRepository declared;
    // The parent classes come first, because a class can be read only after the class it derives
    // from.
    declared.readFile(ClassRepository::parentsFile());
    declared.readFolder(SOURCE_DIR "/schema");
    EXPECT_TRUE(declared.method("root/wyx/qor/cli", "QOR_CLIExecutor", "executeCommand"));

    Registry registry;
    registerAll(registry);
    // The registry's keys are in lower case, so the lookups in the declarations must not depend on
    // case.
    for (const auto& [key, plugin] : registry.plugins()) {
        const CimClass* cls = declared.find(smi, key);
        // Stops here for an undeclared class, because the pointer is used right below.
        ASSERT_TRUE(cls) << key;
        // The cast gives null for a plugin that is no association. The comparison then works both
        // ways: an association must be declared as one, and a plain class must not be.
        const auto* association = dynamic_cast<const AbstractAssociationProviderPlugin*>(plugin.get());
        EXPECT_EQ(cls->association, association != nullptr) << key;
        if (!association) continue;
        // The two role names of an association are the names of its reference properties, and both
        // must be declared as keys of reference type.
        for (const std::string& role : {association->getAntecedentPropertyName(), association->getDependentPropertyName()}) {
            const CimFeature* reference = declared.property(smi, key, role);
            EXPECT_TRUE(reference && reference->key && reference->type == CMPI_ref) << key << " " << role;
        }
    }
}

} // namespace
