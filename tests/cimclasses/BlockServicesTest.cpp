// Pools, volumes, extents, settings and jobs of a simulated controller, as clients see them.
#include <ctime>
#include <thread>

#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/events/QorRIRPluginRegManager.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"
#include "platform/uvosim/records.h"
#include "tests/cimclasses/ControllerProvider.h"

using namespace std::chrono_literals;

namespace {

// Exercises a whole provider the way a client does: the tests enumerate, get, call, modify and
// walk associations through provider, then compare status codes and the text of the answers with
// tables of expected ones. They share one simulated controller, started once for the suite, so
// what one test changes can be seen by those that run later. Answers with several objects are
// mostly boiled down to short names first. Changes that no client request causes come from the
// other side, through the control program of the simulation or as an event handed straight to a
// plugin.
class BlockServicesTest : public ControllerProvider {
protected:
    // Runs after each test, whatever that test checked itself. The answers may all match their
    // tables and the test still fails here, if the strict object manager refused something on the
    // way.
    void TearDown() override { EXPECT_EQ(program->refusals(), ""); }

    // The keys need not be complete. Most callers pass a single one, to see whether it is enough
    // to identify the object.
    CimAnswer get(const char* cls, const CimValues& keys) { return provider.get(object(smi, cls, keys)); }

    // Tells a class of a change, from a thread of the provider's own.
    static void tell(const char* cls, _eQORObjectType type, _eQOREventType event, const qor::cim::fwf::CIMProperty& key,
                     const qor::cim::fwf::Properties& changed = {}) {
        // The class must have a plugin that is also an EventObserver: the cast to a reference
        // throws otherwise, and nothing on the new thread would catch it. The lambda captures the
        // arguments by reference, which holds only because join() waits for the thread. For the
        // same reason EventNotify has returned by the time tell does.
        const auto plugin = qor::cim::fwf::PluginsManager::getInstance().getPlugin(cls);
        std::thread([&] { dynamic_cast<qor::cim::fwf::EventObserver&>(*plugin).EventNotify(type, event, "", {key}, changed); }).join();
    }

    // The identifying key of each object: "QOR_StorageVolume 0_1".
    static std::string shortNames(const CimAnswer& answer) {
        // An answer without objects gives an empty text, after a failure as well as after a search
        // that found nothing. Tests that must tell the two apart compare rc too.
        std::string all;
        for (const CimObject& object : answer.objects) {
            const CimValue* id = nullptr;
            // The first of these keys that the object has wins, so one with both DeviceID and Name
            // is shown by its DeviceID. The configuration service has neither DeviceID nor
            // InstanceID and is shown by Name. An object with none of the three becomes "?"
            // instead of being dropped.
            for (const char* name : {"DeviceID", "InstanceID", "Name"})
                if (!id) id = find(object.keys, name);
            all += (all.empty() ? "" : ", ") + object.className + " " + (id ? id->string : "?");
        }
        return all;
    }
};

// Checks how many objects an enumeration gives and the full text of the last one. For the classes
// that follow the three pools, the last is the one for pool 0_2, so the order of enumeration is
// part of what is tested.
TEST_F(BlockServicesTest, Instances) {
    const struct {
        const char* cls;
        // One for each pool in most classes. The nine concrete extents are the members of the
        // pools: two in 0_0, three in 0_1 and four in 0_2.
        std::size_t count;
        // Its numbers follow from each other. The drives have 8 * 1953525168 + 4 * 937703088 =
        // 19379013696 blocks, and times 512 that is the 9922055012352 bytes of TotalManagedSpace.
        // An extent of 209715200 blocks takes 107374182400 bytes, so one that starts at 65536 has
        // the EndAddress 107374247936, the first byte behind it. Four such extents in mirrored
        // groups of two leave 2 * 209715200 = 419430400 blocks for the composite extent.
        std::string last;
    } cases[] = {
        // 8 drives of 1953525168 and 4 of 937703088 blocks
        {"QOR_PrimordialStoragePool", 1,
         R"(InstanceID = "0"; ElementName = "PrimordialPool_0"; Name = "PrimordialPool_0"; PoolId = "0"; )"
         "TotalManagedSpace = 9922055012352; RemainingManagedSpace = 7470001487872; Primordial = true"},
        {"QOR_StorageVolume", 3,
         R"(SystemCreationClassName = "QOR_ControllerComputerSystem"; SystemName = "qorController_0"; )"
         R"(CreationClassName = "QOR_StorageVolume"; DeviceID = "0_2"; ElementName = "FAST"; IsBootDisk = false; )"
         R"(OperationalStatus = {2}; HealthState = 5; StatusDescriptions = {"Optimal"})"},
        {"QOR_StorageConfigurationService", 1,
         R"(Name = "StorageConfigurationService_0"; SystemName = "qorController_0"; )"
         R"(CreationClassName = "QOR_StorageConfigurationService"; SystemCreationClassName = "QOR_ControllerComputerSystem")"},
        {"QOR_StorageConfigurationCapabilities", 1,
         R"(InstanceID = "StorageConfigurationCapabilities_0"; SupportedAsynchronousActions = {2, 4, 5, 7, 8, 9}; )"
         "SupportedSynchronousActions = {3, 6}; SupportedStorageElementTypes = {2, 3}; SupportedStoragePoolFeatures = {2, 3}; "
         "SupportedStorageElementFeatures = {2, 3, 4, 5, 6}; SupportedCopyTypes = {2}; InitialReplicationState = 2"},
        {"QOR_ConcreteStoragePoolCapabilities", 3,
         R"(InstanceID = "0_2"; ElementType = 5; ElementName = "RAID 10"; NoSinglePointOfFailure = true; )"
         "NoSinglePointOfFailureDefault = true; DataRedundancyMax = 2; DataRedundancyMin = 1; DataRedundancyDefault = 2; "
         "PackageRedundancyMax = 2; PackageRedundancyMin = 0"},
        {"QOR_ConcreteFixedStorageSettings", 3,
         R"(InstanceID = "0_2"; ElementName = "RAID 10"; NoSinglePointOfFailure = true; DataRedundancyMax = 2; )"
         "DataRedundancyMin = 1; PackageRedundancyMax = 2; PackageRedundancyMin = 0; ChangeableType = 0"},
        {"QOR_VolumeStorageSetting", 3, R"(InstanceID = "0_2"; ElementName = "RAID 10"; ChangeableType = 2)"},
        {"QOR_CompositeExtent", 3,
         R"(SystemCreationClassName = "QOR_ControllerComputerSystem"; CreationClassName = "QOR_CompositeExtent"; )"
         R"(SystemName = "qorController_0"; DeviceID = "0_2"; ElementName = "CompositeExtent_0_2"; Primordial = false; )"
         "NumberOfBlocks = 419430400; ConsumableBlocks = 419430400; BlockSize = 512; DataRedundancy = 2; PackageRedundancy = 2; "
         "NoSinglePointOfFailure = true; IsConcatenated = false; IsBasedOnUnderlyingRedundancy = true; ExtentStatus = {0}; "
         "OperationalStatus = {2}"},
        {"QOR_ConcreteStorageExtent", 9,
         R"(SystemCreationClassName = "QOR_ControllerComputerSystem"; SystemName = "qorController_0"; )"
         R"(CreationClassName = "QOR_StorageExtent"; DeviceID = "0_0_19_65536"; StartAddress = 65536; EndAddress = 107374247936; )"
         R"(PoolId = {"0_2"}; NumberOfBlocks = 209715200; BlockSize = 512; ChunkState = 0; ChunkType = 0; IsReserverd = false; )"
         "Group = 1; GroupNum = 1; GroupSize = 2"},
    };
    for (const auto& [cls, count, last] : cases) {
        const CimAnswer all = provider.enumerate(object(smi, cls));
        // Has to end the test and not just report, since the next line takes the last object and
        // an empty list has none.
        ASSERT_EQ(all.objects.size(), count) << cls;
        // The whole text is compared, so a property that is added, left out or moved to another
        // place fails the row, even if the values are right.
        EXPECT_EQ(CimValue(CMPI_instance, all.objects.back()).text(), std::string("instance of ") + cls + " {" + last + "}");
    }
}

// Separates three outcomes. A key that identifies an object gives that object, an identifying key
// that fits nothing gives OK with an empty answer, and a request without the identifying key
// fails.
TEST_F(BlockServicesTest, WhatAGetFinds) {
    const struct {
        // The only key of the request. Its numbers are compared as numbers, so "00" finds pool 0
        // and "00_02" finds extent 0_2, while the answer carries the usual spelling. For the
        // primordial pool the part behind the underscore does not matter: "0_7" finds pool 0.
        // 65536 must find nothing, though cut to 16 bits it would be 0 and would find that pool.
        const char *cls, *key, *value;
        CMPIrc rc;
        // What shortNames makes of the answer, thus empty in the rows that fail and in those that
        // find nothing.
        const char* found;
    } cases[] = {
        {"QOR_PrimordialStoragePool", "InstanceID", "0_7", CMPI_RC_OK, "QOR_PrimordialStoragePool 0"},
        {"QOR_PrimordialStoragePool", "InstanceID", "00", CMPI_RC_OK, "QOR_PrimordialStoragePool 0"},
        {"QOR_PrimordialStoragePool", "InstanceID", "65536", CMPI_RC_OK, ""},
        {"QOR_PrimordialStoragePool", "Name", "0", CMPI_RC_ERR_FAILED, ""}, // names no pool
        {"QOR_StorageConfigurationService", "Name", "StorageConfigurationService_0", CMPI_RC_OK,
         "QOR_StorageConfigurationService StorageConfigurationService_0"},
        {"QOR_StorageConfigurationService", "Name", "StorageConfigurationService_1", CMPI_RC_OK, ""},
        {"QOR_StorageConfigurationCapabilities", "InstanceID", "StorageConfigurationCapabilities_1", CMPI_RC_OK, ""},
        {"qor_storageconfigurationcapabilities", "InstanceID", "StorageConfigurationCapabilities_0", CMPI_RC_ERR_INVALID_CLASS, ""},
        {"QOR_ConcreteStoragePoolCapabilities", "InstanceID", "0_9", CMPI_RC_OK, ""},
        {"QOR_CompositeExtent", "DeviceID", "00_02", CMPI_RC_OK, "QOR_CompositeExtent 0_2"},
        {"QOR_CompositeExtent", "DeviceID", "x_2", CMPI_RC_OK, ""},
        {"QOR_ConcreteStorageExtent", "DeviceID", "0_0_8_65536", CMPI_RC_OK, "QOR_ConcreteStorageExtent 0_0_8_65536"},
        {"QOR_ConcreteStorageExtent", "DeviceID", "0_0_8_65537", CMPI_RC_OK, ""},
        {"QOR_ConcreteStorageExtent", "DeviceID", "x_y_z", CMPI_RC_OK, ""},
        {"QOR_ConcreteStorageExtent", "SystemName", "qorController_0", CMPI_RC_ERR_FAILED, ""},
        {"QOR_RemainingStorageExtent", "DeviceID", "0_0_8_65536", CMPI_RC_OK, ""}, // in use
    };
    for (const auto& [cls, key, value, rc, found] : cases) {
        const CimAnswer answer = get(cls, {{key, value}});
        EXPECT_EQ(answer.rc, rc) << cls << " " << value << answer.message;
        EXPECT_EQ(shortNames(answer), found);
    }
    const char* const service = "StorageConfigurationService_0";
    // The same Name finds the service in the table above when it stands alone. A second key may be
    // left out, but once it is given it has to fit.
    EXPECT_EQ(shortNames(get("QOR_StorageConfigurationService", {{"Name", service}, {"SystemName", "qorController_1"}})), "");
}

// Looks only at the status of the request. What a method returns or puts into its output is not
// checked here, so CMPI_RC_OK means that the call was answered, not that it changed anything.
TEST_F(BlockServicesTest, MethodsAndChanges) {
    const struct {
        // A null method stands for a modification of the instance instead of a call.
        const char *cls, *method;
        CMPIrc rc;
    } cases[] = {
        {"QOR_ConcreteStoragePool", "GetSupportedSizes", CMPI_RC_OK},
        {"QOR_PrimordialStoragePool", "GetSupportedSizeRange", CMPI_RC_OK},
        {"QOR_StorageVolume", "Anything", CMPI_RC_ERR_FAILED},
        {"QOR_StorageConfigurationService", "CreateReplica", CMPI_RC_ERR_FAILED}, // inherited, and not offered
        {"QOR_HostComputerSystem", "Anything", CMPI_RC_OK},                       // the role of the caller
        {"QOR_StorageConfigurationService", "ReturnToStoragePool", CMPI_RC_OK},
        {"QOR_StorageConfigurationService", "DeleteStoragePool", CMPI_RC_ERR_FAILED}, // names no pool
        {"QOR_ConcreteStoragePoolCapabilities", "GetSupportedParityLayouts", CMPI_RC_ERR_FAILED},
        {"QOR_ConcreteStoragePool", nullptr, CMPI_RC_ERR_NOT_SUPPORTED},
        {"QOR_StorageVolume", nullptr, CMPI_RC_ERR_NOT_SUPPORTED},
        {"QOR_CompositeExtent", nullptr, CMPI_RC_ERR_NOT_SUPPORTED},
        {"QOR_PrimordialFixedStorageSettings", nullptr, CMPI_RC_OK}, // what it is
        {"QOR_PrimordialStorageExtent", nullptr, CMPI_RC_OK},
    };
    for (const auto& [cls, method, rc] : cases) {
        // The instance comes from an enumeration, so its keys are complete and the outcome depends
        // on the method or the change alone. A class without instances makes at(0) throw, which
        // fails the test.
        const CimObject one = provider.enumerate(object(smi, cls)).objects.at(0);
        // The modification names the last property of the instance just read, so it is one that
        // the class really has.
        const CimAnswer answer = method ? provider.call(one, method) : provider.modify(one, {{one.properties.back().first}});
        EXPECT_EQ(answer.rc, rc) << cls << " " << (method ? method : "modify") << " " << answer.message;
    }
}

// The free extents can be reached in one way only: the pool hands out references to them and a get
// on such a reference succeeds, while an enumeration of their class stays empty.
TEST_F(BlockServicesTest, FreeExtentsAreFoundThoughNotListed) {
    const CimAnswer free = provider.call(object(smi, "QOR_PrimordialStoragePool", {{"InstanceID", "0"}}), "GetAvailableExtents");
    ASSERT_EQ(free.out.size(), 1U) << free.message;
    // Without this an empty list would pass, because the loop below would have nothing to check.
    ASSERT_FALSE(free.out[0].second.elements.empty());
    for (const CimValue& extent : free.out[0].second.elements) {
        // Uses the reference exactly as the method returned it, so its keys must be enough for a
        // get.
        const CimAnswer found = provider.get(*extent.object);
        ASSERT_EQ(found.objects.size(), 1U) << extent.object->path();
        // Tells a free extent from one in use: the concrete extent in the Instances test has
        // ChunkType 0.
        EXPECT_EQ(valueOf(found.objects[0], "ChunkType"), "2");
    }
    EXPECT_EQ(provider.enumerate(object(smi, "QOR_RemainingStorageExtent")).objects.size(), 0U);
}

// Walks from one object to the other end of an association, mostly in both directions, and then
// reads the properties that belong to a pair.
TEST_F(BlockServicesTest, Associations) {
    const CimObject system = provider.names(object(smi, "QOR_ControllerComputerSystem")).objects.at(0);
    const auto id = [](const char* cls, const char* key, const char* value) { return object(smi, cls, {{key, value}}); };
    const CimObject raw = id("QOR_PrimordialStoragePool", "InstanceID", "0"), pool = id("QOR_ConcreteStoragePool", "InstanceID", "0_0");
    // The tables below expect the first volume to be 0_0, the first drive 0_0_8 and the first
    // concrete extent the one on that drive. A change in the order of enumeration would therefore
    // show up here as wrong associations.
    const CimObject volume = provider.names(object(smi, "QOR_StorageVolume")).objects.at(0);
    const CimObject drive = provider.names(object(smi, "QOR_PrimordialStorageExtent")).objects.at(0);
    const CimObject extent = provider.names(object(smi, "QOR_ConcreteStorageExtent")).objects.at(0);
    const std::string members = "QOR_ConcreteStorageExtent 0_0_8_65536, QOR_ConcreteStorageExtent 0_0_9_65536";
    const std::string pools = "QOR_ConcreteStoragePool 0_0, QOR_ConcreteStoragePool 0_1, QOR_ConcreteStoragePool 0_2";
    const struct {
        CimObject source;
        // The role is the part that the source itself plays. The pool is the GroupComponent of its
        // extents, so a walk with that role finds both members and one with PartComponent finds
        // none. An empty role leaves either end open.
        CimWalk walk;
        // The objects in the order in which they are answered. A source that does not exist, such
        // as extent 0_0_99_0, gives an empty text.
        std::string found;
    } cases[] = {
        {system, {.associationClass = "QOR_HostedPrimordialStoragePool"}, "QOR_PrimordialStoragePool 0"},
        {system, {.associationClass = "QOR_HostedConcreteStoragePool"}, pools},
        {system, {.associationClass = "QOR_HostedConcreteStoragePool", .role = "PartComponent"}, ""},
        {system,
         {.associationClass = "QOR_StorageConfigurationServiceHostedService"},
         "QOR_StorageConfigurationService StorageConfigurationService_0"},
        {pool, {.associationClass = "QOR_HostedConcreteStoragePool"}, "QOR_ControllerComputerSystem qorController_0"},
        {raw, {.associationClass = "QOR_ConcretePoolAllocatedFromPrimordialPool"}, pools},
        {pool, {.associationClass = "QOR_ConcretePoolAllocatedFromPrimordialPool"}, "QOR_PrimordialStoragePool 0"},
        {pool, {.associationClass = "QOR_StorageVolumeAllocatedFromConcretePool"}, "QOR_StorageVolume 0_0"},
        {volume, {.associationClass = "QOR_VolumeElementSettingData"}, "QOR_VolumeStorageSetting 0_0"},
        {volume, {.associationClass = "QOR_StorageVolumeConcreteDependency"}, members},
        {volume, {.associationClass = "QOR_VolumeToCompositeExtentBasedOn"}, "QOR_CompositeExtent 0_0"},
        // These go straight to the other end.
        {pool, {.associationClass = "QOR_AssociatedComponentExtent"}, members},
        {pool, {.associationClass = "QOR_AssociatedComponentExtent", .role = "GroupComponent"}, members},
        {pool, {.associationClass = "QOR_AssociatedComponentExtent", .role = "PartComponent"}, ""},
        {pool, {"QOR_AssociatedComponentExtent", "QOR_ConcreteStorageExtent", "", "GroupComponent"}, ""},
        {extent, {.associationClass = "QOR_AssociatedComponentExtent"}, "QOR_ConcreteStoragePool 0_0"},
        {drive, {.associationClass = "QOR_PrimordialToConcreteBasedOn"}, "QOR_ConcreteStorageExtent 0_0_8_65536"},
        {extent, {.associationClass = "QOR_PrimordialToConcreteBasedOn"}, "QOR_PrimordialStorageExtent 0_0_8"},
        {id("QOR_ConcreteStorageExtent", "DeviceID", "0_0_99_0"), {.associationClass = "QOR_PrimordialToConcreteBasedOn"}, ""},
    };
    for (const auto& [source, walk, found] : cases) {
        EXPECT_EQ(shortNames(provider.associatorNames(source, walk)), found) << source.path() << walk.associationClass << walk.role;
    }

    // What belongs to the pair itself.
    const struct {
        // The same amount appears in two units: SpaceConsumed counts blocks and AFSPSpaceConsumed
        // bytes, and 419430400 * 512 = 214748364800.
        const char *cls, *name, *value;
    } facts[] = {
        {"QOR_ConcretePoolAllocatedFromPrimordialPool", "SpaceConsumed", "419430400"},
        {"QOR_StorageVolumeAllocatedFromConcretePool", "SpaceConsumed", "419430400"},
        {"QOR_ConcretePoolToVolumeAllocatedFromStoragePoolViewView", "AFSPSpaceConsumed", "214748364800"},
        {"QOR_VolumeElementSettingData", "IsCurrent", "1"},
        {"QOR_VolumeElementSettingData", "IsNext", "3"},
        {"QOR_PrimordialSettingsAssociatedToCapabilities", "DefaultSetting", "true"},
    };
    // Reads the last pair of the class, so the class must have at least one. A property that is
    // missing shows as "absent" in the failure.
    for (const auto& [cls, name, value] : facts)
        EXPECT_EQ(valueOf(provider.enumerate(object(smi, cls)).objects.back(), name), value) << cls;
}

// A client can have a setting made from the capabilities of a pool, concrete or primordial. It
// must then be found by a get, by walks in both directions and by an enumeration of the pairs.
TEST_F(BlockServicesTest, SettingsThatClientsMake) {
    const CimObject pool = object(smi, "QOR_ConcreteStoragePoolCapabilities", {{"InstanceID", "0_1"}});
    const CimObject raw = object(smi, "QOR_PrimordialStoragePoolCapabilities", {{"InstanceID", "0"}});
    const CimValue goal(CMPI_uint16, "3");
    for (const CimObject& capabilities : {pool, raw}) {
        const CimAnswer made = provider.call(capabilities, "CreateSetting", {{"SettingType", goal}});
        ASSERT_EQ(made.out.size(), 1U) << made.message;
        const CimObject setting = *made.out[0].second.object;
        // The method returns a reference only; this get shows that the setting behind it exists.
        const CimAnswer found = provider.get(setting);
        ASSERT_EQ(found.objects.size(), 1U) << setting.path();
        // Marks a setting made by a client. The fixed and volume settings in the Instances test
        // have 0 and 2.
        EXPECT_EQ(valueOf(found.objects[0], "ChangeableType"), "1");

        // The second call must be refused and leave the first setting alone. The checks below
        // count on one setting for each of the two capabilities.
        EXPECT_NE(provider.call(capabilities, "CreateSetting", {{"SettingType", goal}}).rc, CMPI_RC_OK); // there is one already
    }
    for (const auto& [source, cls, found] : {std::tuple(pool, "QOR_ConcreteSettingsGeneratedFromCapabilities",
                                                        "QOR_ConcreteGeneratedStorageSettings ConcretePool_GeneratedSetting_0_1"),
                                             std::tuple(raw, "QOR_PrimordialSettingsGeneratedFromCapabilities",
                                                        "QOR_PrimordialGeneratedStorageSettings StorageSetting_Generated_0")}) {
        const CimAnswer settings = provider.associatorNames(source, {.associationClass = cls});
        ASSERT_EQ(shortNames(settings), found);
        // The walk back has to give the whole path of the source, with the same keys, not just an
        // object with the same identifier.
        EXPECT_EQ(provider.associatorNames(settings.objects[0], {.associationClass = cls}).objects.at(0).path(), source.path());
        const CimAnswer pairs = provider.enumerate(object(smi, cls));
        ASSERT_EQ(pairs.objects.size(), 1U);
        EXPECT_EQ(valueOf(pairs.objects[0], "DefaultSetting"), "false");
    }
}

// Follows two jobs, one that runs to its end and one that is aborted, and checks the lists of
// running and completed jobs as well as what subscribed clients hear. The clock of the simulation
// is moved by hand, so the percentages do not depend on how fast the test runs.
TEST_F(BlockServicesTest, Jobs) {
    for (const char* cls : {"CIM_InstCreation", "CIM_InstModification", "CIM_InstDeletion"})
        ASSERT_EQ(provider.subscribe(object(smi, cls)).rc, CMPI_RC_OK);
    // The monitor begins with what happened while nobody listened, and then stores the configuration.
    const std::string stored = hostFolder.root + "/usr/lib/cim/velmora/NRMFSAConfig.xml";
    // Waits for at most 100 * 50 ms, or five seconds, and goes on even if the file has not
    // appeared.
    for (int i = 0; i < 100 && !std::filesystem::exists(stored); ++i) std::this_thread::sleep_for(50ms);
    // Moves the clock on by the given seconds, which add up over several calls, and then brings
    // the provider up to date. The order matters: the monitor has to see the new state before the
    // cache is updated from it. The update runs on a thread of its own, and join() makes sure that
    // an enumeration after this call sees the result.
    const auto later = [&](const char* seconds) {
        does({"time", seconds});
        const auto monitor = QORRaidEventMonitor::getInstance().getMonitor();
        monitor->poll(RirRaidMonitor::COMPARE_CONFIG);
        monitor->getEvents(1000); // the provider is not to hear of them
        std::thread([] { EXPECT_TRUE(RirIfEventManager::getInstance().eventUpdateCache(true)); }).join();
    };
    const auto jobs = [&](const char* cls) { return provider.enumerate(object(smi, cls)).objects; };
    // The highest bit is set, so a signed 32-bit number would turn negative and spoil the
    // InstanceID that is read back below.
    uvosim::controller().nextJob = 0x80000001; // numbers are unsigned
    const char* const seconds = "10000";       // a percent of them lasts longer than this test
    does({"task", "107", "1", seconds});
    later("0");
    ASSERT_EQ(jobs("QOR_ConcreteJob").size(), 1U);
    const CimObject job = jobs("QOR_ConcreteJob")[0];
    EXPECT_EQ(valueOf(job, "JobStatus"), "\"Running\"");
    EXPECT_EQ(provider.get(job).objects.size(), 1U);
    EXPECT_EQ(provider.call(job, "requeststatechange").rc, CMPI_RC_ERR_FAILED);

    // The job lasts 10000 seconds, so this is 50 percent. The next step brings the sum to 11000,
    // past its end, and the job leaves the running list without having been seen at 100.
    later("5000");
    later("6000"); // clients last heard of it half way
    EXPECT_EQ(jobs("QOR_ConcreteJob").size(), 0U);
    does({"task", "107", "1", seconds});
    // The second job is first noticed here, at 9600 of 10000 seconds or 96 percent, because
    // nothing brought the provider up to date right after it began.
    later("9600");
    // The text of a string value includes its quotes. For "0_77" the first three characters are
    // the quote, the controller and the underscore, and stoul stops at the closing quote, which
    // leaves 77.
    const auto task = static_cast<std::uint32_t>(std::stoul(valueOf(jobs("QOR_ConcreteJob").at(0), "InstanceID").substr(3)));
    // Aborts the job through the library and not through a client request, so the provider has to
    // find out by itself.
    EXPECT_EQ(QORRaidEventMonitor::getInstance().getQorLib()->abortTask(Addr(0), task), Ret());
    later("0");
    // Runs the three values of each completed job together without separators, in the order of the
    // list.
    const auto ends = [&] {
        std::string text;
        for (const CimObject& ended : jobs("QOR_CompletedJob"))
            for (const char* name : {"JobStatus", "PercentComplete", "OperationalStatus"}) text += valueOf(ended, name);
        return text;
    };
    // The first job must end at 100 although it was last seen at 50, and the aborted one must keep
    // its 96.
    const std::string expected = "\"Completed\"100{17}\"Failed\"96{5}";
    for (int i = 0; i < 100 && ends() != expected; ++i) std::this_thread::sleep_for(50ms); // the provider's own threads hear of it too
    ASSERT_EQ(ends(), expected);
    const auto ended = jobs("QOR_CompletedJob");
    EXPECT_EQ(provider.get(ended[1]).objects.size(), 1U);

    std::string heard;
    for (const CimObject& indication : program->host.indications())
        if (valueOf(indication, "SourceInstanceModelPath").find("QOR_ConcreteJob") != std::string::npos)
            heard += indication.className + (find(indication.properties, "SourceInstance") ? "+ " : " ");
    // The plus marks an indication that carries the instance, which a deletion does not. The first
    // job was seen at its start, half way and after its end, hence three indications. The second
    // was first seen at 96 percent, so it has no modification. Completed jobs are filtered out by
    // the class in the path.
    EXPECT_EQ(heard, "CIM_InstCreation+ CIM_InstModification+ CIM_InstDeletion CIM_InstCreation+ CIM_InstDeletion ");

    // A slow job was last heard of long before its end.
    using qor::cim::fwf::property;
    // This job never ran on the controller; the plugin only hears that it was deleted and last
    // modified 3600 seconds ago. That age must not keep it off the list of completed jobs.
    tell("QOR_ConcreteJob", QOR_JOB, QOR_DELETED, property<std::string>("InstanceID", "0_77", true),
         {property<std::string>("InstanceID", "0_77"), property<std::uint64_t>("LastTimeOfModification", std::time(nullptr) - 3600)});
    EXPECT_EQ(valueOf(jobs("QOR_CompletedJob").back(), "InstanceID"), "\"0_77\"");
}

// An event has only some of the keys of a view.
TEST_F(BlockServicesTest, ChangesOfViewsNameTheWholeObject) {
    // The test reads the changes from the indications that reach the host, so it subscribes first.
    ASSERT_EQ(provider.subscribe(object(smi, "CIM_InstModification")).rc, CMPI_RC_OK);
    const struct {
        const char* cls;
        _eQORObjectType type;
        // The event carries key and value only. The last text is one that the event does not
        // contain and the path in the indication must.
        const char *key, *value, *added;
    } cases[] = {
        {"QOR_ControllerView", QOR_CONTROLLER, "CSName", "qorController_0", "CSCreationClassName"},
        {"QOR_DiskDriveView", QOR_PHYSICAL_DEVICE, "DDDeviceID", "0_0_8", "qorController_0"},
    };
    for (const auto& [cls, type, key, value, added] : cases) {
        tell(cls, type, QOR_MODIFIED, qor::cim::fwf::property<std::string>(key, value, true));
        std::string path;
        // Earlier tests may have left indications for the same class, so the loop runs to the end
        // and keeps the last match. Nothing waits here: the indication must have arrived when tell
        // returns.
        for (const CimObject& indication : program->host.indications())
            if (const std::string text = valueOf(indication, "SourceInstanceModelPath"); text.find(cls) != std::string::npos) path = text;
        EXPECT_NE(path.find(value), std::string::npos) << path;
        EXPECT_NE(path.find(added), std::string::npos) << path;
    }
}

} // namespace
