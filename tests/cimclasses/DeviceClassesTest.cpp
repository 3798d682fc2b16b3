// What the classes of controllers, drives, ports, enclosures and spares say of a controller, and what their methods and settings do.
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimmethods/LiveMethods.h"

using namespace qor::cim::fwf;

namespace {

// Asks the provider's framework directly, through its facade, and compares instances,
// associations, method results and settings as plain text. The helpers turn enumerations and walks
// into strings that a table can hold. A test brings about a state either on the controller,
// followed by refresh() where the classes are to show it, or by changing the cached views alone,
// which allows states that the simulated controller does not have. The tests change pools and
// drives freely and rely on finding the usual ones when they begin.
class DeviceClassesTest : public LiveMethods {
protected:
    // Keys are marked with "*=" and other properties with "=", in the order in which the instance
    // holds them. A property that changes its place or stops being a key therefore changes the
    // text.
    static std::string show(const CIMInstance& instance) {
        std::string text;
        for (const CIMProperty& p : instance.properties())
            text += (text.empty() ? "" : " ") + p.name() + (p.isKey ? "*=" : "=") + valueOf(p);
        return text;
    }
    static Instances all(const std::string& cls) {
        Instances found;
        facade.enumerateInstances(path(cls, {}), found);
        return found;
    }
    // The given property of every instance.
    static std::string column(const std::string& cls, const std::string& name) {
        // One value for each instance in the order of enumeration, so for a class with one
        // instance per pool the second value belongs to pool 0_1.
        std::string text;
        for (const CIMInstance& instance : all(cls)) text += (text.empty() ? "" : " ") + get(instance, name);
        return text;
    }
    // The identifying key at each end of every pair: "RedundancySet_0_1-0_0_8_65536".
    static std::string pairs(const std::string& cls) {
        // The keys of a pair are themselves paths, one for each end. Only the last key of such a
        // path is shown, which works because the identifying key comes last there.
        std::string text;
        for (const CIMInstance& pair : all(cls)) {
            text += text.empty() ? "" : " ";
            // The first end is recognised by its address and gets no dash. For this, keys() has to
            // give the same list each time and not a copy.
            for (const CIMProperty& end : pair.keys())
                text += (&end == &pair.keys()[0] ? "" : "-") + end.first<CIMObjectPath>()->keys().back().text();
        }
        return text;
    }
    // An empty role accepts the starting object at either end of the association.
    static Instances walk(const CIMObjectPath& from, const std::string& association, const std::string& role = "") {
        Instances found;
        facade.associators(from, association, found, role, "", "");
        return found;
    }
    std::uint32_t call(const CIMObjectPath& object, const std::string& method, const Inputs& inputs = {}) {
        CIMMethodParam in;
        for (const CIMProperty& input : inputs) in.addArgument(input);
        // The output parameters outlive the call, so without this a test would still see those of
        // the call before.
        out.clearArgument();
        return facade.invokeMethod(object, method, in, out);
    }
    // The instance holds just the one property, and the list names it as the one to change, so
    // other settings are not touched.
    static void set(const CIMObjectPath& object, const CIMProperty& setting) {
        CIMInstance instance;
        instance.addProperty(setting);
        facade.modifyInstance(object, instance, {setting.name()});
    }
    // Changes the view of a pool in the cache only. The controller is not told, so no refresh()
    // may come between this and the check that depends on it.
    static void changeView(const char* pool, const CIMProperty& value) {
        QorCacheManager::getInstance(true).modifyObjectInstance(QOR_STORAGE_POOL, {property<std::string>("SPInstanceID", pool, true)},
                                                                {value});
    }

    static inline FrameworkFacade& facade = FrameworkFacade::getInstance();
    // The same controller as system below, under the key names of the view class. The Settings
    // test changes it through one path and reads it through the other.
    const CIMObjectPath view =
        path("QOR_ControllerView", {{"CSCreationClassName", "QOR_ControllerComputerSystem"}, {"CSName", "qorController_0"}});
    const CIMObjectPath system =
        path("QOR_ControllerComputerSystem", {{"CreationClassName", "QOR_ControllerComputerSystem"}, {"Name", "qorController_0"}});
};

TEST_F(DeviceClassesTest, BuiltInstances) {
    const struct {
        const char* cls;
        // Index in the enumeration. Two rows for the same class show different cases: slot 3 of
        // enclosure 30 names the drive in it, while slot 7 of enclosure 31 leaves that property
        // out.
        std::size_t position;
        const char* shown;
    } cases[] = {
        {"QOR_DiskDriveSASPort", 0,
         "SystemCreationClassName*=QOR_ControllerComputerSystem SystemName*=qorController_0 "
         "CreationClassName*=QOR_DiskDrive DeviceID*=0_0_8 PortType=94 UsageRestriction=2 Speed=403 "
         "PermanentAddress=5000C0FFEE000308"},
        {"QOR_DiskDriveATAPort", 0,
         "SystemCreationClassName*=QOR_ControllerComputerSystem SystemName*=qorController_0 "
         "CreationClassName*=QOR_DiskDrive DeviceID*=0_0_16 PortType=92 UsageRestriction=2 Speed=302"},
        {"QOR_DiskDriveATAProtocolEndpoint", 1,
         "SystemCreationClassName*=QOR_ControllerComputerSystem SystemName*=qorController_0 "
         "CreationClassName*=QOR_DiskDriveATAProtocolEndPoint Name*=0_0_17 Role=3 ProtocolIFType=1 "
         "OtherTypeDescription=eSCSIDevice Type ConnectionType=3"},
        {"QOR_DiskDriveSCSIProtocolEndpoint", 0,
         "SystemCreationClassName*=QOR_ControllerComputerSystem SystemName*=qorController_0 "
         "CreationClassName*=QOR_DiskDriveSCSIProtocolEndPoint Name*=0_0_8 Role=3 ProtocolIFType=1 "
         "OtherTypeDescription=eSCSIDevice Type ConnectionType=8"},
        {"QOR_DiskDrivePhysicalPackage", 0,
         "CreationClassName*=QOR_DiskDrivePhysicalPackage Tag*=DiskDrivePhysicalPackage_0_0_8 ElementName=TODO "
         "InstanceID=0_0_8 Manufacturer=SIMULATE Model=SAS disk SerialNumber=SN08 PackageType=15 Caption=TODO Version=TODO"},
        {"QOR_SASInitiatorPort", 1,
         "SystemCreationClassName*=QOR_ControllerComputerSystem CreationClassName*=QOR_SASInitiatorPort "
         "SystemName*=qorController_0 DeviceID*=0_5000C0FFEE000309_9 EnabledDefault=2 EnabledState=5 "
         "PermanentAddress=5000C0FFEE000309 PortType=95 OperationalStatus={2} UsageRestriction=3 RequestedState=12 "
         "Name=CN0 ConnectorType=1 PhyID=1 LaneId=1 ConnectorID=0 DevID=9 ElementName=Port 1"},
        {"QOR_InitiatorSASPhy", 0,
         "SystemCreationClassName*=QOR_ControllerComputerSystem CreationClassName*=QOR_InitiatorSASPhy "
         "SystemName*=qorController_0 DeviceID*=0_5000C0FFEE000000_0 AttachedSASAddress=5000C0FFEE000100 "
         "AttachedDeviceType=2 HardwareMinimumPhysicalLinkRate=8 HardwareMaximumPhysicalLinkRate=11 "
         "ProgrammedMinimumPhysicalLinkRate=8 ProgrammedMaximumPhysicalLinkRate=9 NegotiatedPhysicalLinkRate=11"},
        {"QOR_TargetSCSIProtocolEndPoint", 0,
         "SystemName*=qorController_0 Name*=0_0 CreationClassName*=QOR_TargetSCSIProtocolEndPoint "
         "SystemCreationClassName*=QOR_ControllerComputerSystem ProtocolIFType=1 OtherTypeDescription=SCSI Role=3 "
         "ConnectionType=1"},
        {"QOR_EnclosureDiskDriveSlot", 3,
         "CreationClassName*=QOR_EnclosureDiskDriveSlot Tag*=0_0_30_3 ElementName=qorController_0 EnclosureID=0 Number=3 "
         "AttachedDiskDeviceID=0_0_11 BayNumber=3"},
        {"QOR_EnclosureDiskDriveSlot", 15,
         "CreationClassName*=QOR_EnclosureDiskDriveSlot Tag*=0_0_31_7 ElementName=qorController_0 Number=7 BayNumber=7"},
        {"QOR_EnclosureSensor", 0,
         "SystemCreationClassName*=QOR_ControllerComputerSystem SystemName*=qorController_0 "
         "CreationClassName*=QOR_EnclosureSensor DeviceID*=0_0_30_12 SensorType=4"},
    };
    for (const auto& c : cases) {
        const Instances found = all(c.cls);
        // Guards the index used in the next line; a class with too few instances ends the test
        // here.
        ASSERT_LT(c.position, found.size()) << c.cls;
        EXPECT_EQ(show(found[c.position]), c.shown);
    }
}

// A link of several lanes is listed once for each lane, but the instances have the same keys, so a
// get can return only one of them.
TEST_F(DeviceClassesTest, LanesOfAWideLinkAreOnePortToAGet) {
    const std::string link = "0_5000C0FFEE000000_0"; // that of the controller's first phy
    // Gives the controller's view a list with the same link twice, which makes two lanes out of
    // one device identifier.
    QorCacheManager::getInstance(true).modifyObjectInstance(QOR_CONTROLLER, view.keys(),
                                                            {property<std::vector<std::string>>("SPDeviceID", {link, link})});
    const Instances lanes = all("QOR_SASInitiatorPort");
    ASSERT_EQ(lanes.size(), 2U);
    Instances found;
    // Asks with the path of the second lane and gets the first, "Port 0", because the two paths
    // are equal.
    facade.getCIMInstance(lanes[1].getPath(), found);
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(get(found[0], "ElementName"), "Port 0");

    const Instances phys = walk(lanes[0].getPath(), "QOR_SASInitiatorPhyConcreteComponent");
    ASSERT_FALSE(phys.empty());
    EXPECT_EQ(get(phys[0], "DeviceID"), link);
    // The association must lead back from the phy to the port as well.
    EXPECT_FALSE(walk(phys[0].getPath(), "QOR_SASInitiatorPhyConcreteComponent").empty());
}

TEST_F(DeviceClassesTest, ADriveWithoutPhyHasASASPortOnlyForAGet) {
    // The path has to be taken before the drives are swapped, because afterwards the enumeration
    // lists no port to take it from.
    const CIMObjectPath port = all("QOR_DiskDriveSASPort").at(0).getPath();
    CIMInstance bare;
    // Copies the first drive without the properties that begin with LP, the ones this test takes
    // for the phy.
    for (const CIMProperty& p : views(QOR_PHYSICAL_DEVICE).at(0)->properties())
        if (!p.name().starts_with("LP")) bare.addProperty(p);
    Instances drives = {bare};
    // Replaces the whole list of drives and not just one entry. Other drives would still have
    // their ports, and the enumeration below would not be empty.
    QorCacheManager::getInstance(true).swapObjectInstance(QOR_PHYSICAL_DEVICE, drives);

    EXPECT_TRUE(all("QOR_DiskDriveSASPort").empty());
    Instances found;
    facade.getCIMInstance(port, found);
    ASSERT_EQ(found.size(), 1U);
    // The get answers for the drive itself, so the port is there, but its address came from the
    // phy and is missing.
    EXPECT_EQ(get(found[0], "PermanentAddress"), "absent");
}

TEST_F(DeviceClassesTest, RawCapacity) {
    // Needs 64 bits: a single drive of 1953525168 blocks already has about 10^12 bytes, and the
    // sum runs over all drives.
    std::uint64_t blocks = 0;
    for (const auto& drive : views(QOR_PHYSICAL_DEVICE)) blocks += std::stoull(get(*drive, "SENumberOfBlocks"));
    // The views count blocks and the pool counts bytes, 512 to a block.
    EXPECT_EQ(column("QOR_PrimordialStoragePoolView", "SPTotalManagedSpace"), std::to_string(blocks * 512));
    Instances found;
    facade.getCIMInstance(path("QOR_PrimordialStoragePoolView", {{"SPInstanceID", "0_7"}}), found); // a pool on this controller
    EXPECT_EQ(found.size(), 1U);
    // The list still holds the pool from the get before, so a size of 1 means that "x" added
    // nothing. Without the identifying key the call throws instead, as the last line shows.
    facade.getCIMInstance(path("QOR_PrimordialStoragePoolView", {{"SPInstanceID", "x"}}), found);
    EXPECT_EQ(found.size(), 1U);
    EXPECT_THROW(facade.getCIMInstance(path("QOR_PrimordialStoragePoolView", {{"Name", "0"}}), found), CIMException);
}

// The statuses stand for pools 0_0, 0_1 and 0_2. Only the pool with a working spare may change
// from 4 to 2, and it must change back once that spare fails.
TEST_F(DeviceClassesTest, SparedPoolsAreRedundant) {
    EXPECT_EQ(column("QOR_DedicatedStorageRedundancySet", "RedundancyStatus"), "4 4 4");
    AddrCollection protectedDrives;
    protectedDrives.addAddr(logical(1));
    // Drive 14 is assigned to pool 1 alone, past the provider, so the classes show it only after
    // refresh(). Its failure further down needs one too.
    ASSERT_EQ(library.createAssignedHotSpare(drive(14), protectedDrives), Ret());
    refresh();
    EXPECT_EQ(column("QOR_DedicatedStorageRedundancySet", "RedundancyStatus"), "4 2 4");
    does({"fail", "14"});
    refresh();
    EXPECT_EQ(column("QOR_DedicatedStorageRedundancySet", "RedundancyStatus"), "4 4 4");
}

TEST_F(DeviceClassesTest, ExtentsOfRedundancySets) {
    // Takes pool 0_2 out of the global set in the cache. What remains are the two extents of 0_0
    // and the three of 0_1, which makes the five pairs below.
    changeView("0_2", property<std::uint32_t>("SPRAIDLevel", 0)); // no spare can help it
    EXPECT_EQ(pairs("QOR_GlobalMemberOfCollection"),
              "GlobalRedundancySet_0-0_0_8_65536 GlobalRedundancySet_0-0_0_9_65536 GlobalRedundancySet_0-0_0_10_65536 "
              "GlobalRedundancySet_0-0_0_11_65536 GlobalRedundancySet_0-0_0_12_65536");
    const CIMObjectPath set = path("QOR_DedicatedStorageRedundancySet", {{"InstanceID", "RedundancySet_0_2"}});
    // The set of the pool itself keeps its four extents, although the global set has lost them.
    const Instances extents = walk(set, "QOR_DedicatedMemberOfCollection");
    ASSERT_EQ(extents.size(), 4U);
    // Member is the role of the extents, so a walk that starts from the set in that role finds
    // nothing.
    EXPECT_TRUE(walk(set, "QOR_DedicatedMemberOfCollection", "Member").empty());

    const Instances back = walk(extents[0].getPath(), "QOR_DedicatedMemberOfCollection");
    ASSERT_EQ(back.size(), 1U);
    EXPECT_EQ(back[0].getPath(), set);
    // The same extent leads to its own set but not to the global one, in agreement with the pairs
    // above.
    EXPECT_TRUE(walk(extents[0].getPath(), "QOR_GlobalMemberOfCollection").empty());
    EXPECT_EQ(
        walk(path("QOR_GlobalStorageRedundancySet", {{"InstanceID", "GlobalRedundancySet_0"}}), "QOR_GlobalMemberOfCollection").size(), 5U);
}

// Each controller has a cache pool of its own, or none.
TEST_F(DeviceClassesTest, CachePools) {
    EXPECT_EQ(pairs("QOR_ConcreteStoragePoolTesseledBy"), "");
    // Marks 0_2 as the cache pool. It then gets a cache setting itself, and must still not be
    // paired with itself.
    changeView("0_2", property<bool>("SPIsATessel3", true));
    changeView("0_2", property<std::uint16_t>("SPTesselSetting", 2));
    // For 0_1 the write cache setting alone is enough to make a pair.
    changeView("0_1", property<std::uint16_t>("SPTesselWriteCacheSetting", 2));
    CIMInstance other;
    // A pool of controller 1, which has no cache pool. It must not be paired with 0_2, which
    // belongs to controller 0, so the one pair left is 0_2-0_1.
    other.addProperty(property<std::string>("SPInstanceID", "1_0", true));
    other.addProperty(property<std::uint16_t>("SPTesselSetting", 2));
    QorCacheManager::getInstance(true).addObjInstance(QOR_STORAGE_POOL, other);
    EXPECT_EQ(pairs("QOR_ConcreteStoragePoolTesseledBy"), "0_2-0_1");
}

TEST_F(DeviceClassesTest, MethodResults) {
    const std::uint32_t disk[] = {uvosim::controller().host << 24 | 2, 1, 0}; // drive 2 as the host sees it
    // The length is passed along because the numbers contain zero bytes, at which a string made
    // from the pointer alone would end. The twelve bytes follow the four letters directly.
    write("/dev/sda", "UVOD" + std::string(reinterpret_cast<const char*>(disk), sizeof disk));
    // Together with the device above this makes pool 2 a mounted one, which is why its deletion is
    // refused with 6.
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    const auto pool = [](std::uint32_t number) { return Inputs{in<std::uint32_t>("PoolID", number)}; };
    const CIMObjectPath spares = path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_0"}});
    const struct {
        // A reference, so that view, system and spares are not copied. The paths written directly
        // into the rows live as long as the table, because its members are initialised in braces.
        const CIMObjectPath& object;
        const char* method;
        Inputs inputs;
        // The result of the method, not a status of the request. A missing argument gives 4, and
        // so does a drive that does not exist. A name in the wrong case, like "deletevd", gives 1,
        // and so does a method that the class does not offer, like DeleteVD on the system. Classes
        // such as QOR_Card answer 7.
        std::uint32_t result;
    } cases[] = {
        {view, "DeleteVD", pool(2), 6}, // mounted
        {view, "DeleteVD", pool(1), 0},
        {view, "DeleteVD", {}, 4},
        {view, "deletevd", pool(0), 1},
        {view, "schedule", {}, 0},
        {view, "GetFile", {}, 4},
        {system, "Rescan", {}, 0},
        {system, "DeleteVD", pool(0), 1},
        {path("QOR_Card", {}), "DeleteVD", pool(0), 7},
        {path("QOR_EnclosureChassis", {{"Tag", "0_0_30"}}), "LocateEnclosure", {in<bool>("locateIN", true)}, 0},
        {path("QOR_EnclosureChassis", {{"Tag", "0_0_30"}}), "LocateEnclosure", {}, 4},
        {path("QOR_DiskDriveView", {{"DDDeviceID", "0_0_99"}}), "GetPartition", {}, 4},
        {spares, "AssignSpares", {}, 4},
        {spares, "assignspares", {}, 1},
        {path("QOR_SESElement", {}), "LocateEnclosure", {}, 7},
    };
    for (const auto& c : cases) EXPECT_EQ(call(c.object, c.method, c.inputs), c.result) << c.object.getClassName() << " " << c.method;
    // Of three pools only pool 1 is gone. The mounted one and the one named with the misspelt
    // method are still there.
    EXPECT_EQ(pools().size(), 2U);
}

// The cache follows the deletion a little later.
TEST_F(DeviceClassesTest, APoolThatHasJustGoneEndsNoAnswer) {
    // There is no refresh() after this on purpose of the check: the cache still lists three pools
    // while the controller has two, and the enumerations must answer for all three rather than
    // fail.
    ASSERT_EQ(call(view, "DeleteVD", {in<std::uint32_t>("PoolID", 1)}), 0U);
    EXPECT_EQ(column("QOR_DedicatedStorageRedundancySet", "RedundancyStatus"), "4 4 4");
    EXPECT_EQ(all("QOR_DedicatedHostedCollection").size(), 3U);
}

TEST_F(DeviceClassesTest, Settings) {
    set(system, property<bool>("CopyBack", true));
    // The change goes to the controller, so the cache has to be read anew before the other class
    // can show it.
    refresh();
    EXPECT_EQ(column("QOR_ControllerView", "CSCopyBack"), "1");
    set(view, property<bool>("CSCopyBack", false));
    refresh();
    EXPECT_EQ(column("QOR_ControllerComputerSystem", "CopyBack"), "0");

    // These properties can be read but not set, and the attempt must throw instead of being passed
    // over in silence.
    EXPECT_THROW(set(path("QOR_Card", {{"Tag", "qor_0"}}), property<std::string>("Model", "other")), CIMException);
    EXPECT_THROW(set(path("QOR_Battery", {{"DeviceID", "0_0"}}), property<bool>("isSuperCap", false)), CIMException);
}

// The modes are never listed; a client has to ask for one by its key.
TEST_F(DeviceClassesTest, PerformanceModes) {
    EXPECT_TRUE(all("QOR_PerfModeProps").empty());
    Instances found;
    // The key is the number of the controller and the name of the mode, which is found in lower
    // case too. The instance then shows just "MAX" as its key.
    facade.getCIMInstance(path("QOR_PerfModeProps", {{"PerfMode", "0_max"}}), found);
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(show(found[0]),
              "PerfMode*=MAX RepPreFetchFlag=1 IOSortFlag=1 InsertLRU=0 DynamicShare=1 ReadLoadByPass=0 WriteLoadByPass=0 "
              "LargeWriteByPass=0 IOCoal=0 CacheMaxDirty=90 CacheDemandFlushThr=90 CachePageSize=8 CacheReservedForInactive=50 "
              "CacheAdditionalWrites=64 CacheMinFlushStripe=10 CacheBypassWriteIOSize=10 IOLimitSataHdd=32 IOLimitSataSsd=32 "
              "IOLimitSasHdd=128 IOLimitSasSsd=128 R1SeqReadLowQDThreshold=32 R1SeqDetectionThreshold=4096");
    // The list is not emptied in between, so it keeps its one instance when this get finds
    // nothing.
    facade.getCIMInstance(path("QOR_PerfModeProps", {{"PerfMode", "7_MAX"}}), found); // no such controller
    EXPECT_EQ(found.size(), 1U);
}

} // namespace
