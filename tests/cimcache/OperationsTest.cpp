// What the functions behind the methods do to a controller, and what they refuse to do.
#include <functional>

#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimcache/LiveCache.h"

namespace {

// Calls the functions behind the methods against the simulated controller and checks them in three
// places: the returned FSAIF code, the `Ret` record passed along, and the cached views. The views
// are a snapshot, so a test calls refresh() after a change before it reads them with seen() or
// views(). Refusals made before the library is asked leave `Ret` as it was, which two tests show
// by presetting it to 77. The controller starts with logical drives 0 to 2.
class OperationsTest : public LiveCache {
protected:
    // A failed ASSERT leaves this helper but not the test that called it.
    void refresh() { ASSERT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS); }
    // `i` is the position in the list of views, not a drive number; at() throws when it is too
    // large.
    std::string seen(_eQORObjectType type, const std::string& name, std::size_t i = 0) const { return get(*views(type).at(i), name); }

    static void partition(std::uint32_t number) {
        constexpr std::uint32_t partitioned = 1 << 11;
        uvosim::controller().ld[number].info.flags1 |= partitioned;
        ++uvosim::controller().age;
    }

    Ret result;
};

TEST_F(OperationsTest, SettingsReachTheController) {
    const _vdiskIdf data = {0, 1};
    // Drive 14 of controller 0, which appears as physical view 6 in the rows below.
    const _pdiskIdf spareless = {0, 0, 14};
    const struct {
        const char* name;
        std::function<_FSAIF_Return()> call;
        _eQORObjectType type;
        std::size_t view;
        const char *property, *value;
    } cases[] = {
        {"alarm", [&] { return manageAlarmStatus(0, alarmOff); }, QOR_CONTROLLER, 0, "ADAlarmState", "2"},
        {"copy back", [&] { return fsaifSetCopyBack(0, true, result); }, QOR_CONTROLLER, 0, "CSCopyBack", "1"},
        {"failover", [&] { return fsaifSetAutomaticFailOver(0, true, result); }, QOR_CONTROLLER, 0, "CSAutomaticFailOver", "1"},
        {"NCQ", [&] { return fsaifSetSataNCQ(0, false, result); }, QOR_CONTROLLER, 0, "CSNCQStatus", "0"},
        {"check", [&] { return fsaifBgConsistencyCheck(0, true, result); }, QOR_CONTROLLER, 0, "CSBackgroundConsistencyCheck", "1"},
        {"rate", [&] { return fsaifBgConsistencyCheckRate(0, 60, result); }, QOR_CONTROLLER, 0, "CSBackgroundConsistencyCheckPeriod", "60"},
        {"days", [&] { return fsaifSetPMStayAwakePeriod(0, 60, 120, 1, 5, result); }, QOR_CONTROLLER, 0, "CSStayAwakeEnabledDays", "5"},
        {"spin-up", [&] { return fsaifSetPMSpinUpLimits(0, 2, 3, result); }, QOR_CONTROLLER, 0, "CSExtSpinUpLimit", "3"},
        {"priority", [&] { return FsaifSetDefaultLDTaskPriority(0, priorityLow, false, result); }, QOR_CONTROLLER, 0, "CSDefLDTaskPriority",
         "0"},
        {"statistics", [&] { return fsaifSetStatisticDataCollectionMode(0, false, result); }, QOR_CONTROLLER, 0,
         "CSStatsDataCollectionEnabled", "0"},
        {"fetch rate", [&] { return fsaifSetTesselFlushAndFetchRate(0, 100, result); }, QOR_CONTROLLER, 0, "CSPirelCacheFetchRate", "100"},
        {"name", [&] { return fsaifChangeLDName(data, "NEW", result); }, QOR_STORAGE_POOL, 1, "SPElementName", "NEW"},
        {"read cache", [&] { return fsaifSetLDCache(data, cacheOff, cacheNoChange, result); }, QOR_STORAGE_POOL, 1, "SPReadCacheMode", "1"},
        {"power", [&] { return fsaifSetPMEnabled(data, true, result); }, QOR_STORAGE_POOL, 1, "SPPowerEnabled", "1"},
        {"timers", [&] { return fsaifSetPMTimers(data, 10, 60, 3, result); }, QOR_STORAGE_POOL, 1, "SPPowerOfftimer", "60"},
        {"drive cache", [&] { return fsaifPDiskSetWriteCacheEnable(spareless, false, result); }, QOR_PHYSICAL_DEVICE, 6, "DDWriteCacheMode",
         "1"},
        {"spare", [&] { return fsaifCreateSpare({spareless}, result, 1); }, QOR_PHYSICAL_DEVICE, 6, "dedicatedVector", "{1}"},
        {"unassigned", [&] { return fsaifUnassignPoolSpare(spareless, result, 1); }, QOR_PHYSICAL_DEVICE, 6, "DDSpareType", "0"},
    };
    for (const auto& one : cases) {
        // The value must differ beforehand, or a call without effect would pass. The rows share
        // one controller and must keep their order: "unassigned" needs the spare that "spare" has
        // made.
        EXPECT_NE(seen(one.type, one.property, one.view), one.value) << one.name;
        EXPECT_EQ(one.call(), FSAIF_SUCCESS) << one.name;
        EXPECT_EQ(result, Ret()) << one.name;
        refresh();
        EXPECT_EQ(seen(one.type, one.property, one.view), one.value) << one.name;
    }
}

TEST_F(OperationsTest, DrivesInUseAreNotDeletedOrCleared) {
    addDisk("sda", 0);
    addDisk("sdb", 1);
    partition(1);
    // Mounts the disk of drive 0; drive 1 has a partition but is not mounted, and drive 2 has no
    // disk, which gives one case for each outcome.
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    const Ret untouched(77);
    result = untouched;
    EXPECT_EQ(fsaifDeleteLogicalDrive({0, 0}, result), FSAIF_IN_USE);
    EXPECT_EQ(fsaifDeleteLogicalDrive({0, 1}, result), FSAIF_HAS_PARTITION);
    EXPECT_EQ(fsaifInitializeLogicalDrive({0, 0}, initClear, priorityHigh, result), FSAIF_IN_USE);
    EXPECT_EQ(result, untouched);
    ASSERT_EQ(fsaifDeleteLogicalDrive({0, 2}, result), FSAIF_SUCCESS); // the host has no such disk
    // The drive is gone, and this time the library itself answers, so the record is filled where
    // the refusals above left it alone.
    EXPECT_EQ(fsaifDeleteLogicalDrive({0, 2}, result), FSAIF_FW_FAILURE);
    EXPECT_EQ(result.getReturn(), retObjectNotFound);

    // The number decides, not the place in the list: drive 1 is the first one now.
    write("/etc/mtab", "");
    ASSERT_EQ(fsaifDeleteLogicalDrive({0, 0}, result), FSAIF_SUCCESS);
    EXPECT_EQ(fsaifDeleteLogicalDrive({0, 1}, result), FSAIF_HAS_PARTITION);
    refresh();
    EXPECT_EQ(views(QOR_STORAGE_POOL).size(), 1U);
}

TEST_F(OperationsTest, SetsOfDrives) {
    const _pdiskIdf raw = {0, 0, 14}, missing = {0, 0, 99}, other = {1, 0, 14};
    // An empty set, a set across two controllers and a drive that is not on the named controller
    // are refused before anything is logged.
    EXPECT_EQ(fsaifInitializeHardDriveSet({}, false, result), FSAIF_INVALID_PARAM);
    EXPECT_EQ(fsaifInitializeHardDriveSet({raw, other}, false, result), FSAIF_INVALID_PARAM);
    EXPECT_EQ(fsaifRemoveDriveFromTesselPool({raw, other}, result), FSAIF_INVALID_PARAM);
    EXPECT_EQ(fsaifUninitializeHardDriveSet(0, {other}, result), FSAIF_INVALID_PARAM);
    EXPECT_TRUE(log().empty());

    // Each one is tried, and the record is that of the last.
    EXPECT_EQ(fsaifCreateSpare({missing, raw}, result), FSAIF_FW_FAILURE);
    // Drive 99 makes the call fail, but drive 14 came last and succeeded, so the record shows no
    // error.
    EXPECT_EQ(result, Ret());
    EXPECT_EQ(fsaifCreateSpare({raw}, result, 9), FSAIF_INVALID_PARAM);
    refresh();
    // A failure does not undo the drives that worked: 14 is a spare from the first call.
    EXPECT_EQ(seen(QOR_PHYSICAL_DEVICE, "DDSpareType", 6), "1");
}

TEST_F(OperationsTest, CreateTellsTheNumber) {
    LogicalDriveSpec spec(raidLevelSimpleVolume, EnumStripeSize(64), "new");
    spec.blockSize = 512;
    spec.addChunk(0, 14, 128, 1048576, 0, chunkSegment);
    tag_RIR_CONTAINER container;
    ASSERT_EQ(fsaifCreateLogicalDrive(0, spec, container, false, false, result), FSAIF_SUCCESS);
    // Numbers 0 to 2 are taken, so the new drive gets 3.
    EXPECT_EQ(container.number, 3U);
    // A failed create must not write to the container; the 77 would be lost if it did.
    container.number = 77;
    EXPECT_EQ(fsaifCreateLogicalDrive(0, spec, container, false, false, result), FSAIF_FW_FAILURE);
    EXPECT_EQ(container.number, 77U);
}

TEST_F(OperationsTest, NoLibrary) {
    interface.attach(nullptr);
    const Ret untouched(77);
    result = untouched;
    std::uint64_t count = 5;
    std::vector<QorBaseCodeLogInfo> logs;
    // Without a library the functions differ in how they fail: some return FSAIF_NO_LIBRARY, some
    // FSAIF_UNKNOWN_ERROR, and the log reader throws an _FSAIF_Return, which its callers have to
    // catch.
    EXPECT_EQ(fsaifSetCopyBack(0, true, result), FSAIF_NO_LIBRARY);
    EXPECT_EQ(fsaifExGetNumTesselAssignedDrives(0, count, result), FSAIF_NO_LIBRARY);
    EXPECT_EQ(fsaifSetFunctionalMode(0, modeHBA, result), FSAIF_UNKNOWN_ERROR);
    EXPECT_EQ(FsaifResetConfig(0, result), FSAIF_UNKNOWN_ERROR);
    EXPECT_THROW(FsaifGetControllerBaseCodeLogs(0, logs), _FSAIF_Return);
    EXPECT_EQ(interface.initialize(true), FSAIF_NO_LIBRARY);
    EXPECT_EQ(result, untouched);
    EXPECT_EQ(count, 5U);
    EXPECT_EQ(views(QOR_CONTROLLER).size(), 1U); // the cache stays as it was
}

TEST_F(OperationsTest, SaveResetAndReplay) {
    std::string saved;
    ASSERT_EQ(fsaifSaveConfig(saved, result), FSAIF_SUCCESS);
    EXPECT_TRUE(saved.starts_with("<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<!-- "));
    EXPECT_NE(saved.find(" qorRAIDProvider15: -->\n<!--    ====="), std::string::npos);
    EXPECT_NE(saved.find("\n        stripeSize                         = [16   - 16K\n"), std::string::npos);
    // The first comment end with a "<" on the next line, searched from the text about the
    // logical's member harddrive on, must be the last comment end of all: no comments come after
    // that block.
    EXPECT_EQ(saved.find("-->\n<", saved.find("logical's member harddrive")) + 4, saved.rfind("-->\n") + 4);

    // Comes after the save, so it is not in the saved text and gives the reset one more thing to
    // undo.
    ASSERT_EQ(fsaifCreateJBOD({0, 0, 14}, result), FSAIF_SUCCESS);
    EXPECT_EQ(FsaifResetConfig(7, result), FSAIF_INVALID_OBJECT_REF);
    ASSERT_EQ(FsaifResetConfig(0, result), FSAIF_SUCCESS) << result.getReturn() << " " << result.getAPIReturn();
    refresh();
    EXPECT_EQ(views(QOR_STORAGE_POOL).size(), 0U);
    for (const auto& drive : views(QOR_PHYSICAL_DEVICE)) {
        // Configuration status, spare type and JBOD flag are each "0" for a drive that is no
        // longer used, which put together makes "000".
        EXPECT_EQ(get(*drive, "DDConfigurationStatus") + get(*drive, "DDSpareType") + get(*drive, "DDIsJBOD"), "000")
            << get(*drive, "DDDeviceID");
    }

    write("/tmp/replay.log", "");
    // Points into `saved`, which must stay alive during the call.
    char* text = saved.data();
    ASSERT_EQ(fsaifPlayConfig(&text, static_cast<std::int32_t>(saved.size()), forceAll, "/tmp/replay.log", false, result), FSAIF_SUCCESS)
        << result.getReturn();
    refresh();
    EXPECT_EQ(views(QOR_STORAGE_POOL).size(), 3U);
}

TEST_F(OperationsTest, ResetTakesFailedDrivesAndTheNewestLogicalDrive) {
    does({"fail", "10"});
    LogicalDriveSpec spec(raidLevelSimpleVolume, EnumStripeSize(64), "new");
    spec.blockSize = 512;
    spec.addChunk(0, 14, 128, 1048576, 0, chunkSegment);
    // Goes past the fsaif functions and no refresh() follows, so the reset has to find this drive
    // on the controller itself.
    ASSERT_EQ(library.createLogicalDrive(Addr(0), spec, false).getReturn(), 0); // no snapshot has it
    EXPECT_EQ(FsaifResetConfig(0, result), FSAIF_SUCCESS);
    refresh();
    EXPECT_TRUE(views(QOR_STORAGE_POOL).empty());
    EXPECT_EQ(driveAt(10).getState(), driveReady);
}

TEST_F(OperationsTest, StatisticsOfAllDrivesAreOneDocument) {
    std::string buffer(0x600000, '\0');
    // Goes in as the room in the buffer, 6 MiB, and comes out as the length of the text without
    // its closing zero.
    std::uint32_t size = 0x600000;
    ASSERT_EQ(FsaifGetSmartStats(0, buffer.data(), size, result), FSAIF_SUCCESS);
    const std::string text = buffer.c_str();
    EXPECT_EQ(text.size(), size);
    EXPECT_TRUE(text.starts_with("<SmartStats "));
    EXPECT_TRUE(text.ends_with("</SmartStats>"));
    EXPECT_EQ(text.find("SASSmartStats"), std::string::npos);
    for (const char* drive : {"id=\"8\"", "id=\"17\""}) EXPECT_NE(text.find(drive), std::string::npos) << drive;

    std::uint32_t tooSmall = size; // no room for the zero at the end
    EXPECT_EQ(FsaifGetSmartStats(0, buffer.data(), tooSmall, result), FSAIF_FW_FAILURE);
}

TEST_F(OperationsTest, LogsOfTheController) {
    std::vector<QorBaseCodeLogInfo> logs;
    // An unknown controller is no error here, just an empty list, while FsaifResetConfig answers
    // FSAIF_INVALID_OBJECT_REF for it.
    EXPECT_EQ(FsaifGetControllerBaseCodeLogs(7, logs), FSAIF_SUCCESS);
    EXPECT_TRUE(logs.empty());
    ASSERT_EQ(FsaifGetControllerBaseCodeLogs(0, logs), FSAIF_SUCCESS);
    ASSERT_FALSE(logs.empty());
    // File names count controllers from 1, so controller 0 is "Controller 1 ".
    EXPECT_TRUE(logs[0].logFileName.starts_with("Controller 1 ")) << logs[0].logFileName;
    EXPECT_FALSE(logs[0].logFileBuffer.empty());
}

TEST_F(OperationsTest, AResetEmptiesTheSsdPool) {
    uvosim::controller().supported &= ~0x20000U; // the SSD cache is a pool of drives, not a logical drive
    // A reference to the simulator's own record: a copy would not show what the reset changes.
    auto& ssd = uvosim::driveByTarget(uvosim::controller(), 16)->info;
    ssd.bits |= QORIO_PHYDEV_INFO_S::inPool;
    ASSERT_EQ(FsaifResetConfig(0, result), FSAIF_SUCCESS) << result.getReturn() << " " << result.getAPIReturn();
    EXPECT_FALSE(ssd.bits & QORIO_PHYDEV_INFO_S::inPool);
}

} // namespace
