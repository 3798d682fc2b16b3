// Pools made, changed and deleted through the storage configuration service, with the references that the provider itself hands out.
#include <gmock/gmock.h>

#include "CIM_Providers/methods/StorLibCreate.h"
#include "tests/cimmethods/LiveMethods.h"

using std::string;
using std::uint16_t;
using std::uint64_t;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Turns a short list of drive targets into a full CreateOrModifyStoragePool call. make and change
// both ask for the free extents first, build the inputs with request, and send them through run,
// so a test uses references the provider has just handed out. Tests that need a stale or wrong
// request call freeExtents and request themselves.
class PoolMethods : public LiveMethods {
protected:
    explicit PoolMethods(const string& preset = "empty") : LiveMethods(preset) {}

    // The controller number goes into both SystemName and Name, so service("7") is a consistent
    // reference to another controller, not a malformed one.
    static CIMObjectPath service(const string& controller = "0") {
        return path("QOR_StorageConfigurationService", {{"SystemCreationClassName", "QOR_ControllerComputerSystem"},
                                                        {"SystemName", "qorController_" + controller},
                                                        {"CreationClassName", "QOR_StorageConfigurationService"},
                                                        {"Name", "StorageConfigurationService_" + controller}});
    }
    // The ID is the controller number, an underscore and the level, as in 0_RAID_1; with 1_RAID_1
    // the goal belongs to another controller and is refused.
    static CIMObjectPath goal(const string& id) { return path("QOR_PrimordialFixedStorageSettings", {{"InstanceID", id}}); }
    static CIMObjectPath concrete(const string& id) { return path("QOR_ConcreteStoragePool", {{"InstanceID", id}}); }

    // The free extents of these drives, as clients send them back.
    std::vector<string> freeExtents(std::initializer_list<int> targets) {
        // EXPECT and not ASSERT, because gtest's ASSERT macros return without a value and can't be
        // used in a function that returns one.
        EXPECT_EQ(run("GetAvailableExtents", path("QOR_PrimordialStoragePool", {{"InstanceID", "0"}})), FSAIF_SUCCESS);
        std::vector<string> texts;
        // out holds the results of the latest run, so it has to be read before another method is
        // called.
        const CIMProperty* available = out.getArgumentByName("AvailableExtents");
        if (!available) return texts;
        // The outer loop runs over the targets, so the result follows the caller's order of
        // drives. A drive with several free extents adds them all, and an empty target list gives
        // an empty result.
        for (const int target : targets)
            for (const CIMObjectPath& extent : available->getObjectPathValue().values) {
                const string id = extent.getKey("DeviceID").value();
                // The closing underscore keeps one target from matching another that starts with
                // the same digits: 0_0_1_ doesn't match 0_0_10_65536.
                if (id.starts_with("0_0_" + std::to_string(target) + "_"))
                    texts.push_back("//my.host/root/wyx/qor/smi_15:" + extent.getClassName() +
                                    ".SystemCreationClassName=\"QOR_ControllerComputerSystem\",SystemName=\"qorController_0\"," +
                                    "CreationClassName=\"QOR_StorageExtent\",DeviceID=\"" + id + "\"");
            }
        return texts;
    }
    // The order of the inputs matters, as tests replace them by position: 0 name, 1 goal, 2 pools,
    // 3 size, 4 extents. Size is sent in bytes, so 1000 megabytes become 1048576000, which is
    // 2048000 blocks of 512 bytes. A size of 0 leaves the choice to the provider.
    Inputs request(const string& level, const std::vector<string>& extents, uint64_t megabytes, const string& name = "new") {
        return {in<string>("ElementName", name), in<CIMObjectPath>("Goal", goal("0_" + level)),
                in<std::vector<string>>("InPools", {"QOR_PrimordialStoragePool.InstanceID=\"0\""}), in<uint64_t>("Size", megabytes << 20),
                in<std::vector<string>>("InExtents", extents)};
    }
    _FSAIF_Return make(const string& level, std::initializer_list<int> targets, uint64_t megabytes, const string& name = "new") {
        return run("CreateOrModifyStoragePool", service(), request(level, freeExtents(targets), megabytes, name));
    }
    // The Pool reference is what makes this a change of an existing pool instead of a new one.
    // Only the drives to be added are listed, not the present members, and the name is sent as
    // "new" again.
    _FSAIF_Return change(const string& pool, const string& level, std::initializer_list<int> targets, uint64_t megabytes) {
        Inputs inputs = request(level, freeExtents(targets), megabytes);
        inputs.push_back(in<CIMObjectPath>("Pool", concrete(pool)));
        const _FSAIF_Return result = run("CreateOrModifyStoragePool", service(), inputs);
        // Moves the simulated time far ahead, after a refused request too, so that the next step
        // doesn't meet a migration still under way.
        does({"time", "1000000"});
        return result;
    }
};

// Starts with pools, a name already taken and a global spare on target 13, so requests can collide
// with something.
class PoolsInUse : public PoolMethods {
protected:
    PoolsInUse() : PoolMethods("modern") {}
};

// The rows share drives from target 8 upwards, which works only because each round deletes its
// pool before the next begins. For the same reason the new pool has the ID 0_0 in each round.
TEST_F(PoolMethods, EachLevelIsMadeAndDeleted) {
    const struct {
        const char* level;
        std::initializer_list<int> targets;
        uint64_t megabytes;
        // Number, name, level and blocks as pools() prints them. The blocks are the same for all
        // levels because Size means usable space, not the space taken on the members.
        string pool;
    } cases[] = {
        {"SIMPLE_VOLUME", {8}, 1000, "0 new SIMPLE VOLUME 2048000"},
        {"RAID_0", {8, 9}, 1000, "0 new RAID 0 2048000"},
        {"RAID_1", {8, 9}, 1000, "0 new RAID 1 2048000"},
        {"RAID_5", {8, 9, 10}, 1000, "0 new RAID 5 2048000"},
        {"RAID_10", {8, 9, 10, 11}, 1000, "0 new RAID 10 2048000"},
        {"RAID_6", {8, 9, 10, 11}, 1000, "0 new RAID 6RS 2048000"},
        {"RAID_50", {8, 9, 10, 11, 12, 13}, 1000, "0 new RAID 50 2048000"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.level);
        // A failure here ends the test, since the rows after it depend on free drives and on the
        // number 0.
        ASSERT_EQ(make(one.level, one.targets, one.megabytes), FSAIF_SUCCESS);
        EXPECT_THAT(pools(), ElementsAre(one.pool));
        ASSERT_EQ(run("DeleteStoragePool", service(), {in<CIMObjectPath>("Pool", concrete("0_0"))}), FSAIF_SUCCESS);
        EXPECT_THAT(pools(), IsEmpty());
    }
}

TEST_F(PoolMethods, AsLargeAsPossibleWithTheFirstFreeName) {
    // Size 0 asks for all the space and the empty name for a generated one. The 1952999424 blocks
    // are exactly 953613 megabytes of 2048 blocks, so the size is rounded down to whole megabytes.
    ASSERT_EQ(make("RAID_1", {8, 9}, 0, ""), FSAIF_SUCCESS);
    EXPECT_THAT(pools(), ElementsAre("0 Logical Device 0 RAID 1 1952999424"));
    EXPECT_THAT(freeExtents({8}), IsEmpty()); // less than a megabyte is left
}

// No cache and no snapshot is renewed in between.
TEST_F(PoolMethods, WhatWasDoneAMomentAgoCounts) {
    const CIMObjectPath disk = path("QOR_DiskDriveView", {{"DDDeviceID", "0_0_9"}});
    // Both lists are fetched once and used to the end, so the later calls send extents that were
    // read before the drives changed. Their answers have to come from the present state.
    const auto first = freeExtents({8, 9}), second = freeExtents({10, 11});
    const auto pool = [&](const std::vector<string>& extents) {
        return run("CreateOrModifyStoragePool", service(), request("RAID_1", extents, 100, "same"));
    };
    const auto remove = [&](const char* id) { return run("DeleteStoragePool", service(), {in<CIMObjectPath>("Pool", concrete(id))}); };
    ASSERT_EQ(pool(first), FSAIF_SUCCESS);
    // The drives of the second list are free, so only the name can be the reason; the same request
    // succeeds once the first pool is deleted.
    EXPECT_EQ(pool(second), FSAIF_FAIL); // the name is taken
    ASSERT_EQ(remove("0_0"), FSAIF_SUCCESS);
    ASSERT_EQ(pool(second), FSAIF_SUCCESS);
    ASSERT_EQ(remove("0_0"), FSAIF_SUCCESS);
    // Drive 9 loses its initialization after its extent was listed, and the old extent must still
    // be accepted.
    ASSERT_EQ(run("UninitializePD", disk), FSAIF_SUCCESS);
    ASSERT_EQ(pool(first), FSAIF_SUCCESS);
    ASSERT_EQ(remove("0_0"), FSAIF_SUCCESS);
    // The clear task keeps drive 9 busy, so the request that succeeded a moment ago must now fail.
    ASSERT_EQ(run("StartPDTask", disk, {in<uint16_t>("TaskID", driveTaskClear)}), FSAIF_SUCCESS);
    EXPECT_EQ(pool(first), FSAIF_FAIL);
}

TEST_F(PoolMethods, AnExtentTooManyOfADriveIsNoSecondMember) {
    std::vector<string> extents = freeExtents({8, 9});
    // Three extents on two drives. Counting extents instead of drives would give three members
    // where two are expected.
    extents.push_back(extents.front());
    ASSERT_EQ(run("CreateOrModifyStoragePool", service(), request("RAID_0", extents, 1000)), FSAIF_SUCCESS);
    refresh();
    EXPECT_EQ(logicalDrive(0).getNumHardDrives(), 2U);
}

// Runs its tests once with small and once with large blocks. The base class has set up the empty
// preset by the time the constructor here puts in the drives.
class PoolsOnEitherBlockSize : public PoolMethods, public testing::WithParamInterface<std::uint32_t> {
protected:
    PoolsOnEitherBlockSize() {
        // Slot i gets target 8 + i, so the eight drives have targets 8 to 15. gtest sets the
        // parameter before it constructs the fixture, so GetParam works here.
        for (std::uint32_t i = 0; i < 8; ++i) uvosim::fillDrive(uvosim::controller().drive[i], 8 + i, "sas", 0, GetParam());
        refresh();
    }
};
INSTANTIATE_TEST_SUITE_P(Drives, PoolsOnEitherBlockSize, testing::Values(smallBlock, largeBlock));

// One pool goes from three drives to four and then to RAID 6 on five, with two refused requests
// first. Those must leave it as it was, or the steps after them would start from something else.
TEST_P(PoolsOnEitherBlockSize, MigrationAndExpansionKeepTheData) {
    ASSERT_EQ(make("RAID_5", {8, 9, 10}, 1000), FSAIF_SUCCESS);
    refresh();
    EXPECT_EQ(change("0_0", "RAID_5", {}, 500), FSAIF_FAIL); // smaller than what it holds
    Inputs tiny = request("RAID_5", freeExtents({11}), 0);
    // Set by hand because request takes whole megabytes. 600000 bytes come to 0 when cut down to
    // megabytes, and 0 would mean no particular size, so the request must be refused and not
    // rounded.
    tiny[3] = in<uint64_t>("Size", 600000);
    tiny.push_back(in<CIMObjectPath>("Pool", concrete("0_0")));
    EXPECT_EQ(run("CreateOrModifyStoragePool", service(), tiny), FSAIF_FAIL);
    ASSERT_EQ(change("0_0", "RAID_5", {11}, 3000), FSAIF_SUCCESS);
    // The same 3000 megabytes are a different number of blocks for each parameter; with 512-byte
    // blocks they are 6144000.
    const std::uint64_t blocks = megabytesToBlocks(3000, GetParam());
    EXPECT_THAT(pools(), ElementsAre("0 new RAID 5 " + std::to_string(blocks)));
    ASSERT_EQ(change("0_0", "RAID_6", {12}, 3000), FSAIF_SUCCESS);
    refresh();
    // Three drives at first, then target 11, then target 12.
    EXPECT_EQ(logicalDrive(0).getNumHardDrives(), 5U);
    EXPECT_GE(logicalDrive(0).getDataSpace(), blocks);
    EXPECT_EQ(logicalDrive(0).getStripeSize(), 256);
}

TEST_F(PoolMethods, AMirrorIsAdded) {
    ASSERT_EQ(make("SIMPLE_VOLUME", {8}, 1000), FSAIF_SUCCESS);
    refresh();
    // With a Pool given, size 0 keeps the present size: the result still has 2048000 blocks,
    // though the same 0 in a new request takes all there is.
    ASSERT_EQ(change("0_0", "RAID_1", {9}, 0), FSAIF_SUCCESS);
    EXPECT_THAT(pools(), ElementsAre("0 new RAID 1 2048000"));
    EXPECT_EQ(change("0_0", "SIMPLE_VOLUME", {}, 0), FSAIF_FAIL); // both members are there
}

TEST_F(PoolMethods, ARaidVolumeOfPools) {
    ASSERT_EQ(make("RAID_1", {8, 9}, 1000, "a"), FSAIF_SUCCESS);
    refresh();
    ASSERT_EQ(make("RAID_1", {10, 11}, 1000, "b"), FSAIF_SUCCESS);
    refresh();
    Inputs inputs = request("RAID_VOLUME", {}, 0);
    // The members come in through InPools, so the list of extents stays empty. One reference is
    // bare and the other carries its namespace; both forms must be understood.
    inputs[2] = in<std::vector<string>>(
        "InPools", {"QOR_ConcreteStoragePool.InstanceID=\"0_0\"", "root/wyx/qor/smi_15:QOR_ConcreteStoragePool.InstanceID=\"0_1\""});
    addDisk("sdb", 1);
    // The second pool's disk is now mounted, which the provider can learn only by reading the
    // mount table during the call. Once the table is emptied, the same inputs succeed.
    write("/etc/mtab", "/dev/sdb /data ext4 rw 0 0\n"); // after the last snapshot
    EXPECT_EQ(run("CreateOrModifyStoragePool", service(), inputs), FSAIF_FAIL);
    write("/etc/mtab", "");
    ASSERT_EQ(run("CreateOrModifyStoragePool", service(), inputs), FSAIF_SUCCESS);
    // Twice the 2048000 blocks of a member. Contains is used because the list may hold other
    // entries beside the new volume.
    EXPECT_THAT(pools(), testing::Contains(testing::HasSubstr("new RAID VOLUME 4096000")));
}

TEST_F(PoolMethods, OneJbodForEachRequest) {
    constexpr std::uint32_t makeJbod = 242;
    const auto extent = [](const string& id) {
        CIMInstance made;
        made.addProperty(in<string>("DeviceID", id));
        return made;
    };
    StorLibCreate plan;
    // Calls the planning class directly, with extents on two drives, to count the commands it
    // sends: one call must make one JBOD, not two.
    plan.loadArguments(0, "", 0, "JBOD", {extent("0_0_8_65536"), extent("0_0_9_65536")}, {});
    plan.executeCreate();
    EXPECT_EQ(sent(500, makeJbod).size(), 1U);
    controller().maxJBODs = 0;
    // With no JBOD allowed the refusal comes as a thrown result. The count below stays at 1, so it
    // was thrown before a command went out.
    EXPECT_THROW(plan.executeCreate(), _FSAIF_Return);
    EXPECT_EQ(sent(500, makeJbod).size(), 1U);
}

// Each row spoils one input of a request that is otherwise good. The good request is sent last and
// must succeed, which shows that the refusals came from the spoiled input and not from the rest.
TEST_F(PoolsInUse, WrongRequestsChangeNothing) {
    const auto before = pools();
    const std::vector<string> extents = freeExtents({14, 15});
    const Inputs good = request("RAID_1", extents, 1000);
    // Works on a copy and replaces by position, so the numbers in the table depend on the order in
    // request.
    const auto with = [&](std::size_t i, const CIMProperty& input) {
        Inputs inputs = good;
        inputs[i] = input;
        return inputs;
    };
    const auto texts = [&](const char* name, const std::vector<string>& values) { return in<std::vector<string>>(name, values); };
    // The rows for a missing input put an unrelated one in its place. "no size" has the right name
    // but a 32-bit type, which must count as missing too.
    const struct {
        const char* name;
        Inputs inputs;
        _FSAIF_Return result;
    } cases[] = {
        {"goal of another controller", with(1, in<CIMObjectPath>("Goal", goal("1_RAID_1"))), FSAIF_INVALID_PARAM},
        {"no goal", with(1, in<string>("Other", "")), FSAIF_FAIL},
        {"no pool", with(2, in<string>("Other", "")), FSAIF_INVALID_PARAM},
        {"two pools", with(2, texts("InPools", {"P.InstanceID=\"0\"", "P.InstanceID=\"0\""})), FSAIF_INVALID_PARAM},
        {"pool of another controller", with(2, texts("InPools", {"P.InstanceID=\"1\""})), FSAIF_INVALID_PARAM},
        {"broken path", with(2, texts("InPools", {"P.InstanceID=\"0"})), FSAIF_INVALID_PARAM},
        {"empty path", with(2, texts("InPools", {""})), FSAIF_INVALID_PARAM},
        {"no size", with(3, in<std::uint32_t>("Size", 1)), FSAIF_INVALID_PARAM},
        {"too small", with(3, in<uint64_t>("Size", 10 << 20)), FSAIF_FAIL},
        {"megabytes for bytes", with(3, in<uint64_t>("Size", 600000)), FSAIF_FAIL},
        {"too large", with(3, in<uint64_t>("Size", uint64_t{1} << 50)), FSAIF_FAIL},
        {"extent that is not free", with(4, texts("InExtents", {"QOR_RemainingStorageExtent.DeviceID=\"0_0_10_65536\""})),
         FSAIF_INVALID_PARAM},
        {"extent of another controller", with(4, texts("InExtents", {"QOR_RemainingStorageExtent.DeviceID=\"1_0_14_0\""})),
         FSAIF_INVALID_PARAM},
        {"one drive", with(4, texts("InExtents", {extents.front()})), FSAIF_FAIL},
        {"name in use", with(0, in<string>("ElementName", "DATA")), FSAIF_FAIL},
        {"long name", with(0, in<string>("ElementName", "seventeen letters")), FSAIF_FAIL},
    };
    for (const auto& one : cases) EXPECT_EQ(run("CreateOrModifyStoragePool", service(), one.inputs), one.result) << one.name;
    EXPECT_EQ(run("CreateOrModifyStoragePool", service("7"), good), FSAIF_INVALID_PARAM);

    // Another controller, no pool number, an empty pool number, and text that isn't a number.
    for (const char* id : {"1_1", "0", "0_", "qorController_0"})
        EXPECT_EQ(run("DeleteStoragePool", service(), {in<CIMObjectPath>("Pool", concrete(id))}), FSAIF_INVALID_PARAM) << id;
    for (const char* cls : {"QOR_ConcreteJob", "QOR_ConcreteStoragePoolCapabilities", "CIM_StorageSetting"}) { // with the number of a pool
        const auto other = in<CIMObjectPath>("Pool", path(cls, {{"InstanceID", "0_1"}}));
        EXPECT_EQ(run("DeleteStoragePool", service(), {other}), FSAIF_INVALID_PARAM) << cls;
        // All other inputs would do for a new pool, so a Pool of the wrong class must be refused
        // and not ignored, or a pool would be created.
        Inputs change = good;
        change.push_back(other);
        EXPECT_EQ(run("CreateOrModifyStoragePool", service(), change), FSAIF_INVALID_PARAM) << cls;
    }
    EXPECT_EQ(run("DeleteStoragePool", service()), FSAIF_INVALID_PARAM);
    // Has to come before the good request, which adds a pool.
    EXPECT_EQ(pools(), before);
    EXPECT_EQ(run("CreateOrModifyStoragePool", service(), good), FSAIF_SUCCESS); // as it should be
}

TEST_F(PoolsInUse, WhatIsOfferedIsTaken) {
    EXPECT_THAT(freeExtents({13}), IsEmpty()); // the global spare
    // A drive without a free extent would send an empty list and fail, so success shows both that
    // space was offered and that it was accepted. The target serves as the name to keep the names
    // distinct.
    for (const int target : {8, 9, 10, 11, 12, 14, 15, 16, 17, 18, 19})
        EXPECT_EQ(make("SIMPLE_VOLUME", {target}, 100, std::to_string(target)), FSAIF_SUCCESS) << target;
}

TEST_F(PoolsInUse, Settings) {
    const CIMObjectPath capabilities = path("QOR_PrimordialStoragePoolCapabilities", {{"InstanceID", "0"}});
    // A missing type is an invalid parameter, while a type that is present but not accepted is a
    // plain failure.
    EXPECT_EQ(run("CreateSetting", capabilities), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("CreateSetting", capabilities, {in<uint16_t>("SettingType", 4)}), FSAIF_FAIL);
    ASSERT_EQ(run("CreateSetting", capabilities, {in<uint16_t>("SettingType", 2)}), FSAIF_SUCCESS);
    const CIMObjectPath made = out.getArgumentByName("NewSetting")->getObjectPathValue().values.at(0);
    EXPECT_EQ(made.getKey("InstanceID"), "StorageSetting_Generated_0");
    EXPECT_EQ(run("CreateSetting", capabilities, {in<uint16_t>("SettingType", 2)}), FSAIF_FAIL); // there already
    EXPECT_EQ(run("CreateSetting", path("QOR_ConcreteStoragePoolCapabilities", {{"InstanceID", "0_9"}}), {in<uint16_t>("SettingType", 2)}),
              FSAIF_FAIL);
}

} // namespace
