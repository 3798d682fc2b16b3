// What the views say of a controller whose drives, tasks and settings are not all as they should be.
#include <map>
#include <vector>

#include "CIM_Providers/cache/ChunkView.h"
#include "CIM_Providers/cache/QorCacheUtils.h"
#include "CIM_Providers/cache/SettingView.h"
#include "RaidLib/StorLibPlugin.h"
#include "storlib/util/Features.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimcache/LiveCache.h"

using qor::cim::fwf::CIMObjectPath;
using qor::cim::fwf::property;

namespace {

// Each test brings the simulated controller into some state, rebuilds the cache and compares the
// views as text. The path is the same throughout: does() or a library call changes the controller,
// refresh() reads it, view() finds one object, and read() turns chosen properties into a line.
class ViewTest : public LiveCache {
protected:
    // The second argument is false, so the whole cache is built and not only the jobs. A failed
    // ASSERT leaves this function alone; the test that called it goes on.
    void refresh() { ASSERT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS); }

    // The view whose property `key` has this value.
    static CIMInstance view(_eQORObjectType type, const std::string& key, const std::string& id) {
        for (const auto& view : views(type))
            if (get(*view, key) == id) return *view;
        // An object that is not found gives an instance without properties rather than an error.
        // Reading it shows up in the compared text, and a property count of 0 proves that the
        // object is missing.
        return {};
    }
    static CIMInstance disk(const std::string& id) { return view(QOR_PHYSICAL_DEVICE, "DDDeviceID", id); }

    // The named properties, one behind the other.
    static std::string read(const CIMInstance& view, std::initializer_list<const char*> names) {
        // Values are joined by single spaces in the order asked for, and a missing property reads
        // "absent": Number and AttachedDiskDeviceID of an empty slot give "6 absent".
        std::string text;
        for (const char* name : names) text += (text.empty() ? "" : " ") + get(view, name);
        return text;
    }
};

TEST_F(ViewTest, EachObjectHasItsView) {
    // Keys are the numeric object types, so a changed enumeration shows up here too. Types with 0
    // have to be empty until something creates their objects.
    const std::map<int, std::size_t> counts = {{0, 12}, {1, 1}, {2, 3}, {4, 3}, {5, 0}, {7, 2}, {8, 28}, {12, 0}, {15, 15}};
    for (const auto& [type, count] : counts) EXPECT_EQ(views(_eQORObjectType(type)).size(), count) << type;

    const CIMInstance controller = *views(QOR_CONTROLLER)[0];
    EXPECT_EQ(controller.keys().size(), 2U);
    // Two parallel arrays: position n in both belongs to feature number n. Numbers without a name
    // are filled with "unknown" so that later positions do not shift, which is what lets
    // featCopyBack serve directly as an index.
    const auto* names = controller.getPropertyByName("CSfeatPropNames")->holder<std::string>();
    const auto* values = controller.getPropertyByName("CSfeatPropValues")->holder<std::uint32_t>();
    ASSERT_EQ(names->values.size(), 317U);
    ASSERT_EQ(values->values.size(), 317U);
    EXPECT_EQ(names->values[139] + " " + names->values[140] + " " + names->values[196], "unknown FeatMorphRaid50ToRaid10 unknown");
    EXPECT_EQ(values->values[featCopyBack], 1U);

    // A SAS disk and a SATA one, in different enclosures.
    EXPECT_EQ(read(disk("0_0_8"), {"LPCreationClassName", "LPDeviceID", "DDEnclosureTagID", "DDSlotNo", "PPTag"}),
              "{QOR_DiskDriveSASPort} {0_0_8_0} 30 0 DiskDrivePhysicalPackage_0_0_8");
    EXPECT_EQ(read(disk("0_0_17"), {"LPPortType", "LPSpeed", "DDEnclosureTagID", "DDSlotNo"}), "{92} {5033164800} 31 1");
    EXPECT_EQ(read(view(QOR_STORAGE_POOL, "SPInstanceID", "0_1"), {"SPElementName", "SCElementName", "SCDataRedundancyDefault"}),
              "DATA RAID 5 1");
}

TEST_F(ViewTest, FailedAndMissingDrives) {
    does({"fail", "10"}); // a member of drive 1
    does({"pull", "14"}); // a drive that nobody uses
    refresh();
    // A failed drive stays in the cache and shows its state, whereas the pulled one vanishes,
    // leaving 11 of 12.
    EXPECT_EQ(read(disk("0_0_10"), {"DDOperationalStatus", "SEHealthState"}), "{6} 25");
    EXPECT_EQ(disk("0_0_14").getPropertyCount(), 0U);
    EXPECT_EQ(views(QOR_PHYSICAL_DEVICE).size(), 11U);
    for (const auto& stored : views(QOR_PHYSICAL_DEVICE)) EXPECT_FALSE(stored->keys().empty()); // no view without identity
    EXPECT_EQ(read(view(QOR_STORAGE_VOLUME, "SVDeviceID", "0_1"), {"SVOperationalStatus", "SVHealthState", "SVStatusDescriptions"}),
              "{3} 10 {Degraded}");
    // Drive 8 sits in slot 0 of enclosure 30, so drive 14 was in slot 14 - 8 = 6. The slot keeps
    // its view after the drive has left and just names no drive any more.
    const CIMInstance slot = view(QOR_SES_ELEMENT, "DeviceID", "0_0_30_6");
    EXPECT_EQ(read(slot, {"Number", "AttachedDiskDeviceID"}), "6 absent");
}

TEST_F(ViewTest, SparesNameWhatTheyProtect) {
    AddrCollection protectedDrives;
    protectedDrives.addAddr(logical(1));
    ASSERT_EQ(library.createAssignedHotSpare(drive(14), protectedDrives), Ret());
    refresh();
    // Drive 13 is a spare bound to no logical drive, so it names none. Drive 14 was assigned to
    // logical drive 1 and lists it.
    EXPECT_EQ(read(disk("0_0_13"), {"DDSpareType", "dedicatedVector"}), "1 absent");
    EXPECT_EQ(read(disk("0_0_14"), {"DDSpareType", "dedicatedVector"}), "2 {1}");
    EXPECT_EQ(get(view(QOR_STORAGE_POOL, "SPInstanceID", "0_1"), "SPHotSpareProtected"), "1");
    // The general spare does not count here: pool 0_0 stays at 0, and only the pool with a spare
    // of its own has 1.
    EXPECT_EQ(get(view(QOR_STORAGE_POOL, "SPInstanceID", "0_0"), "SPHotSpareProtected"), "0");
}

TEST_F(ViewTest, TasksOfDrivesAndLogicalDrives) {
    does({"task", "107", "1", "100"});
    does({"task", "3", "14"});
    ASSERT_EQ(interface.initialize(true, true), FSAIF_SUCCESS);
    std::vector<std::string> jobs;
    for (const auto& job : views(QOR_JOB)) {
        jobs.push_back(read(*job, {"DeviceTypeAndID", "JobStatus", "OperationalStatus"}));
        EXPECT_EQ(get(*job, "InstanceID"), get(*job, "Name"));
        // A CIM date and time has 25 characters: 14 digits, a point, 6 digits, a sign and 3
        // digits.
        EXPECT_EQ(get(*job, "StartTime").size(), 25U);
        const std::string start = "20240102030405.000000+000"; // what clients were told first
        const auto told = qor::cim::fwf::property<qor::cim::fwf::DateAndTime>("StartTime", qor::cim::fwf::DateAndTime(start));
        // Puts a recognizable start time into the cache. A refresh that worked it out afresh would
        // give another one, and clients would see a running job change its beginning. The job is
        // looked up again afterwards, since the refresh may have replaced its view.
        QorCacheManager::getInstance(true).modifyObjectInstance(QOR_JOB, job->keys(), {told});
        ASSERT_EQ(interface.initialize(true, true), FSAIF_SUCCESS);
        EXPECT_EQ(get(view(QOR_JOB, "InstanceID", get(*job, "InstanceID")), "StartTime"), start);
    }
    EXPECT_EQ(jobs, (std::vector<std::string>{"JOB_2_1 Running {11}", "JOB_4_0_3_14 Running {11}"}));
}

// An idle controller is asked once, not for each of its drives.
TEST_F(ViewTest, RefreshIsCheap) {
    // The log is emptied before each measurement, so its size is the cost of that one refresh.
    // With 12 drives, a question for each would go beyond both limits, 6 and 7.
    forget();
    ASSERT_EQ(interface.initialize(true, true), FSAIF_SUCCESS);
    const std::size_t jobsOnly = log().size();
    forget();
    ASSERT_EQ(interface.initialize(true), FSAIF_SUCCESS);
    EXPECT_LE(jobsOnly, 6U);
    EXPECT_LE(log().size(), jobsOnly + 1);
}

TEST_F(ViewTest, NoControllerIsLeft) {
    for (const char* gone : {"/dev", "/sys"}) std::filesystem::remove_all(folder + gone);
    EXPECT_EQ(interface.initialize(true, false, true), FSAIF_NO_CONTROLLER);
    EXPECT_TRUE(views(QOR_CONTROLLER).empty());
    std::vector<CIMInstance> drives;
    // An empty cache is a valid answer: the query succeeds and finds no drives, unlike the error a
    // client gets after the shutdown.
    EXPECT_EQ(QorCacheManager::getInstance(true).getRepositoryObject(QOR_PHYSICAL_DEVICE, "DD", {}, drives), 0);
}

TEST_F(ViewTest, SettingsOfClients) {
    CIMInstance capabilities;
    capabilities.setPath({"host", "space", "QOR_PrimordialStoragePoolCapabilities"});
    capabilities.addProperty(property<std::string>("InstanceID", "0_1", true));
    capabilities.addProperty(property<bool>("NoSinglePointOfFailure", false));
    capabilities.addProperty(property<bool>("NoSinglePointOfFailureDefault", true));
    // Minimum, maximum and default all differ, so the expected texts reveal which of them each
    // property was taken from.
    capabilities.addProperty(property<std::uint16_t>("DataRedundancyMax", 4));
    capabilities.addProperty(property<std::uint16_t>("DataRedundancyMin", 1));
    capabilities.addProperty(property<std::uint16_t>("DataRedundancyDefault", 2));
    capabilities.addProperty(property<std::uint16_t>("DeltaReservationDefault", 300));
    const auto names = {"InstanceID",         "ElementName",         "NoSinglePointOfFailure", "DataRedundancyMax", "DataRedundancyMin",
                        "DataRedundancyGoal", "DeltaReservationMax", "DeltaReservationGoal",   "ChangeableType",    "ParityLayout"};

    CIMObjectPath path;
    // A refused request leaves the path as it was, here still empty.
    EXPECT_EQ(addAStorageSettingInstance(4, capabilities, QOR_PRIMORDIAL_GENERATED_SETTING, path), 7);
    EXPECT_EQ(path, CIMObjectPath());
    EXPECT_EQ(addAStorageSettingInstance(2, capabilities, QOR_PRIMORDIAL_GENERATED_SETTING, path), 1);
    EXPECT_EQ(path.toString(), "//host/space:QOR_PrimordialGeneratedStorageSettings.InstanceID=\"StorageSetting_Generated_0_1\"");
    EXPECT_EQ(addAStorageSettingInstance(2, capabilities, QOR_PRIMORDIAL_GENERATED_SETTING, path), 6); // there already
    // The same identifier 0_1 is accepted again because the other class keeps its own settings.
    EXPECT_EQ(addAStorageSettingInstance(3, capabilities, QOR_CONCRETE_GENERATED_SETTING, path), 1);
    refresh(); // they survive it
    ASSERT_EQ(views(QOR_PRIMORDIAL_GENERATED_SETTING).size(), 1U);
    ASSERT_EQ(views(QOR_CONCRETE_GENERATED_SETTING).size(), 1U);
    EXPECT_EQ(views(QOR_FIXED_SETTING).size(), 15U);
    // Made with 2, this setting keeps the range of the capabilities, 4 and 1, with the default 2
    // as its goal. The reservation of 300 appears as 44, which is 300 - 256.
    EXPECT_EQ(read(*views(QOR_PRIMORDIAL_GENERATED_SETTING)[0], names), "StorageSetting_Generated_0_1 0 0 4 1 2 absent 44 1 absent");
    // Made with 3, the setting has the default in all three redundancy values, 2 2 2, and takes
    // NoSinglePointOfFailure from its default, 1, instead of 0.
    EXPECT_EQ(read(*views(QOR_CONCRETE_GENERATED_SETTING)[0], names), "ConcretePool_GeneratedSetting_0_1 0 1 2 2 2 44 44 1 absent");

    // Another pool gets its number before anybody looks.
    ASSERT_EQ(library.deleteLogicalDrive(logical(1)), Ret());
    // Built on drives 14 and 15, which nothing else uses.
    LogicalDriveSpec spec(raidLevel0, EnumStripeSize(64), "next");
    spec.blockSize = 512;
    for (const int member : {14, 15}) spec.chunks.emplace_back(0, member, 128, 1 << 20, 0, chunkSegment);
    // The new logical drive gets number 1, just freed by the deletion. By identifier alone the
    // next refresh could not tell the two apart, yet the settings made for the old pool must not
    // pass to the new one. The primordial setting is not affected.
    ASSERT_EQ(library.createLogicalDrive(Addr(0), spec, true).getUnsignedReturn(), 1U);
    refresh();
    EXPECT_TRUE(views(QOR_CONCRETE_GENERATED_SETTING).empty());
    EXPECT_EQ(views(QOR_PRIMORDIAL_GENERATED_SETTING).size(), 1U);
}

TEST_F(ViewTest, Extents) {
    std::vector<CIMInstance> extents;
    const auto names = {"DeviceID", "EndAddress", "PoolId", "ChunkType", "GroupNum"};
    ASSERT_EQ(RirIfExGetChunkDetails(_pdiskIdf{0, 0, 8}, extents), FSAIF_SUCCESS);
    std::string used, free;
    for (const CIMInstance& extent : extents) (get(extent, "ChunkType") == "2" ? free : used) += read(extent, names) + "\n";
    // Addresses are bytes, and the end is the first byte behind the extent: 65536 is block 128 of
    // 512 bytes, and 209715200 blocks of 512 bytes further on is 107374247936. The start is also
    // the last part of the identifier.
    EXPECT_NE(used.find("0_0_8_65536 107374247936 {0_0} 0 0\n"), std::string::npos) << used;
    EXPECT_EQ(std::count(free.begin(), free.end(), '\n'), 1) << free;
    EXPECT_NE(free.find(" absent 2 65535\n"), std::string::npos) << free;

    extents.clear();
    ASSERT_EQ(RirIfExGetChunkDetails(_vdiskIdf{0, 2}, extents), FSAIF_SUCCESS);
    std::string members;
    for (const CIMInstance& extent : extents) members += get(extent, "DeviceID") + " " + get(extent, "PoolId") + "\n";
    EXPECT_EQ(members, "0_0_16_65536 {0_2}\n0_0_17_65536 {0_2}\n0_0_18_65536 {0_2}\n0_0_19_65536 {0_2}\n");

    std::vector<ChunkSpec> specs;
    // The way back from views to the library's own description: 0_0_19_65536 becomes drive 19, and
    // 65536 / 512 becomes start block 128.
    fsautGetChunkSpecFromCimInst(extents, specs);
    ASSERT_EQ(specs.size(), 4U);
    EXPECT_EQ(specs[3].getDeviceID(), 19U);
    EXPECT_EQ(specs[3].getLogicalDriveID(), 2U);
    EXPECT_EQ(specs[3].getStartBlock(), 128U);
    EXPECT_EQ(specs[3].getNumBlocks(), 209715200U);

    // The simulator's drives begin at number 8, so drive 15 has index 7. A reference is needed for
    // the change to reach the simulator.
    auto& large = uvosim::controller().drive[15 - 8].info; // nothing uses it
    large.blockSize = 4096;
    // Blocks of 4096 bytes are 8 times as large as those of 512, so an eighth of the count keeps
    // the capacity.
    for (auto* const blocks : {&large.blocks, &large.sliceSize, &large.largestPiece}) *blocks /= 8;
    refresh();
    extents.clear();
    ASSERT_EQ(RirIfExGetChunkDetails(_pdiskIdf{0, 0, 15}, extents), FSAIF_SUCCESS);
    // Reads the last extent at the time of the call, and throws if the property is missing.
    const auto number = [&](const char* name) { return extents.back().getPropertyByName(name)->first<std::uint64_t>().value(); };
    EXPECT_EQ(number("BlockSize"), 4096U);
    EXPECT_GT(number("NumberOfBlocks"), 240000000U);
    // Counts are in the drive's own blocks while addresses stay in bytes, so the factor has to be
    // 4096 and not 512.
    EXPECT_EQ(number("EndAddress") - number("StartAddress"), number("NumberOfBlocks") * 4096);
    specs.clear();
    fsautGetChunkSpecFromCimInst({extents.back()}, specs);
    EXPECT_EQ(specs.at(0).getStartBlock() * 4096, number("StartAddress"));

    extents.clear();
    EXPECT_EQ(RirIfExGetChunkDetails(_pdiskIdf{0, 0, 30}, extents), FSAIF_INVALID_OBJECT_REF); // an enclosure
    EXPECT_EQ(RirIfExGetChunkDetails(_vdiskIdf{0, 7}, extents), FSAIF_INVALID_OBJECT_REF);
    EXPECT_EQ(RirIfExGetChunkDetails(_vdiskIdf{0, kUnset}, extents), FSAIF_INVALID_OBJECT_REF);
    does({"fail", "10"});
    refresh();
    // The failed drive still exists, so the answer differs from that for an unknown object.
    EXPECT_EQ(RirIfExGetChunkDetails(_pdiskIdf{0, 0, 10}, extents), FSAIF_INVALID_PARAM);
    interface.attach(nullptr);
    EXPECT_EQ(RirIfExGetChunkDetails(_pdiskIdf{0, 0, 8}, extents), FSAIF_ADAP_OPEN_FAILED);
    // None of the refused calls may have appended anything since the list was cleared.
    EXPECT_TRUE(extents.empty());
}

// Drive 10 holds data of a logical drive whose segments could not be read. Calling the rest of the
// drive free would offer that space to clients.
TEST_F(ViewTest, NothingIsFreeWhileLogicalDrivesAreUnread) {
    answers("500/2/249", "w4=226"); // none tells its segments
    library.getSystemConfig();
    std::vector<CIMInstance> extents;
    ASSERT_EQ(RirIfExGetChunkDetails(_pdiskIdf{0, 0, 10}, extents), FSAIF_SUCCESS); // a member
    for (const CIMInstance& extent : extents) EXPECT_NE(get(extent, "ChunkType"), "2");
}

TEST_F(ViewTest, OnePropertyOfOneObject) {
    // A start value that no call is expected to return, so the 512 below must have been written by
    // the call.
    std::uint32_t number = 77;
    std::string text;
    EXPECT_EQ(getCacheProperty("SPBlockSize", _vdiskIdf{0, 1}, number), FSAIF_SUCCESS);
    EXPECT_EQ(number, 512U);
    EXPECT_EQ(getCacheProperty("SPElementName", _vdiskIdf{0, 1}, number), FSAIF_INVALID_OBJECT_REF); // a text
    EXPECT_EQ(getCacheProperty("SPBlockSize", _vdiskIdf{0, 9}, number), FSAIF_CACHE_OBJECT_NOT_FOUND);
    EXPECT_EQ(getCacheProperty("CSCopyBack", std::uint16_t{3}, number), FSAIF_INVALID_OBJECT_REF);
    // Still the value of the first call: the three failures in between left the output alone.
    EXPECT_EQ(number, 512U);
    EXPECT_EQ(getCacheProperty("PPModel", _pdiskIdf{0, 0, 17}, text), FSAIF_SUCCESS);
    EXPECT_EQ(text, "SATA SSD");
    EXPECT_EQ(getADFeature(0, featCopyBack), 1);
    EXPECT_EQ(setCacheProperty("DDConfigurationStatus", _pdiskIdf{0, 0, 17}, 5), FSAIF_SUCCESS);
    // Read back from the view, which shows that the change went into the cache itself.
    EXPECT_EQ(get(disk("0_0_17"), "DDConfigurationStatus"), "5");
    EXPECT_EQ(setCacheProperty("DDSpareType", _pdiskIdf{0, 0, 99}, 5), FSAIF_CACHE_OBJECT_NOT_FOUND);
}

// Parsing must be strict because these texts come from object keys. Leading zeros are accepted, so
// 01_02 equals 1_2, but too few or too many parts, signs, spaces and trailing letters are refused.
// So are numbers that do not fit: 65536 for a 16-bit controller, 4294967296 for a 32-bit device.
TEST(IdentifierTest, TextsNameOneObject) {
    EXPECT_EQ(_pdiskIdf::parse("1_0_12"), (_pdiskIdf{1, 0, 12}));
    EXPECT_EQ(_vdiskIdf::parse("01_02"), (_vdiskIdf{1, 2}));
    EXPECT_EQ(parseController("qorController_3"), 3);
    for (const char* text : {"", "1_0", "1_0_", "1_0_12_3", "1_0_12x", "65536_0_1", "1_-0_2", " 1_0_2", "1_0_4294967296"})
        EXPECT_FALSE(_pdiskIdf::parse(text)) << text;
    for (const char* text : {"3", "qorController_", "qorController_65536", "qorController_1_2"})
        EXPECT_FALSE(parseController(text)) << text;
}

} // namespace
