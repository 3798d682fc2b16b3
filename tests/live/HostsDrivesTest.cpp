// What no caller can do: with drives that the host works on, and with data that only a cache holds.
#include <gtest/gtest.h>

#include <functional>

#include "RaidLib/Reset.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/live/LiveController.h"

namespace {

// Brings a simulated controller into states in which a change could take drives from the host or
// lose cached data, and checks the status with which the library declines. A test alters the
// controller with does(), lets the library read it with renew(), and gives a list of named
// operations to expectRefused(). The lists run again while answers() makes a request fail, and the
// failed request is then the expected status. answersAgain() ends this before the next renew(),
// which demands a success. The derived fixtures begin with the preset named empty and add what
// they need.
class Guarded : public LiveController {
protected:
    using LiveController::LiveController;

    struct Operation {
        const char* name;
        std::function<Ret()> run;
    };
    static void expectRefused(const std::vector<Operation>& operations, const char* why, std::int32_t status) {
        for (const Operation& one : operations) EXPECT_EQ(one.run().getAPIReturn(), status) << one.name << ", " << why;
    }
    // Each in the place that the number says, 512 MB long.
    static LogicalDriveSpec specOf(EnumRaidLevel level, std::initializer_list<std::uint32_t> targets, std::uint32_t place = 1) {
        LogicalDriveSpec spec(level, EnumStripeSize(64), "new");
        constexpr std::uint64_t blocks = 1048576;
        spec.blockSize = 512;
        spec.initMethod = initQuick;
        spec.tesselPreferredSetting = tesselDisabled;
        // Places count from 1: place 1 starts at block 128 and place 2 at 128 + 1048576 = 1048704,
        // right behind it. Place 0 would wrap around, because the subtraction is unsigned.
        for (const std::uint32_t target : targets) spec.addChunk(0, target, 128 + (place - 1) * blocks, blocks, 0, chunkSegment);
        return spec;
    }
    Ret create(const LogicalDriveSpec& spec) { return library.createLogicalDrive(Addr(0), spec, true); }
};

TEST_F(Guarded, LogicalDrivesWhileCachesOfOthersArePreserved) {
    // The closures build their addresses and specs when run() is called, so one list serves before
    // and after a new snapshot.
    const std::vector<Operation> operations = {
        {"create", [&] { return create(specOf(raidLevelSimpleVolume, {14})); }},
        {"reshape",
         [&] {
             return library.modifyLogicalDrive(logical(1), specOf(raidLevel5, {10, 11, 12}));
         }},
        {"change the stripe", [&] { return library.setStripeSize(logical(1), EnumStripeSize(64)); }},
        {"renumber", [&] { return library.containerSwapDrives(logical(1)); }},
        {"force online", [&] { return library.setLogicalDriveState(logical(1), logicalOptimal, forceOnlineNormal, 0); }},
        {"flash", [&] { return library.upgradeControllerFirmware(Addr(0), "/firmware01.ufi", false, false); }},
    };
    // The snapshot is taken directly, since renew() insists on a success. Not knowing whether a
    // cache is preserved has to block the operations just as a preserved one does.
    answers("500/2/1000", "errno=5");
    library.getSystemConfig();
    expectRefused(operations, "nobody knows", RIR_STS_UX_IOCTL_FAILED);
    answersAgain();
    // The preserved cache belongs to number 5, while the operations aim at drive 1, disk 14 and
    // the firmware. The refusal therefore does not depend on touching the drive that owned the
    // cache.
    does({"preserve", "5", "10"});
    renew();
    expectRefused(operations, "they are", RIR_STS_CACHE_PRESERVED);
}

TEST_F(Guarded, AJbodThatHasFailedIsReleasedWithTheConfiguration) {
    does({"prop", "25", "off"}); // there are JBODs on a controller without modes
    // The good case comes first: it leaves disk 14 ready, so the second pass can make a JBOD of it
    // again. After the second pass the disk is still a JBOD.
    for (const bool isRead : {true, false}) {
        renew();
        ASSERT_EQ(library.createJBOD(drive(14)), Ret());
        renew();
        ASSERT_EQ(library.downHardDrive(drive(14), true), Ret());
        if (!isRead) does({"override", "500/2/247", "skip=2", "times=1", "errno=5"}); // after it was enabled
        EXPECT_EQ(removeConfiguration(library, Addr(0)) == Ret(), isRead);
        renew();
        EXPECT_EQ(driveAt(14).getState(), isRead ? driveReady : driveOnline);
        EXPECT_EQ(driveAt(14).isJBOD(), !isRead);
    }
}

class GuardedSsdCache : public Guarded {
protected:
    // The order gives the numbers: the mirror on 8 and 9 becomes drive 0, the one that is cached,
    // and the cache gets 32. Failures are reported with EXPECT because an ASSERT returns from its
    // function, which a constructor does not allow.
    GuardedSsdCache() : Guarded("empty") {
        EXPECT_EQ(create(specOf(raidLevel1, {8, 9})), Ret());
        LogicalDriveSpec ofCache = specOf(raidLevel1, {16, 17});
        ofCache.isTessel = true;
        EXPECT_EQ(create(ofCache).getReturn(), retSuccess);
        does({"time", "1000"}); // until both are built
        renew();
    }
    static constexpr std::uint32_t cache = 32;
    // Initialised before the constructor's body has created a drive, which works because the
    // closures do nothing until run() is called.
    const std::vector<Operation> operations = {
        {"delete the cache", [&] { return library.deleteLogicalDrive(logical(cache)); }},
        {"reshape the cache",
         [&] {
             return library.modifyLogicalDrive(logical(cache), specOf(raidLevel1, {16, 17}));
         }},
        {"reshape what it caches",
         [&] {
             return library.modifyLogicalDrive(logical(0), specOf(raidLevel1, {8, 9}));
         }},
    };
};

TEST_F(GuardedSsdCache, StaysAsLongAsItMayHoldUnwrittenData) {
    const auto cacheWrites = [&](EnumTesselWriteCachePreferredSetting on) {
        EXPECT_EQ(library.setPreferredTesselWriteCache(logical(0), on, tesselPolicyDefault), Ret());
        renew();
    };
    cacheWrites(tesselWriteCacheEnabled);
    // Nothing has been written yet: the setting alone is enough for a refusal, as new data could
    // still come in.
    expectRefused(operations, "it takes more", RIR_STS_TESSEL_DIRTY);
    does({"write", "0"});
    cacheWrites(tesselWriteCacheDisabled);
    expectRefused(operations, "it is being written back", RIR_STS_TESSEL_DIRTY);
    // By now the data is written back, as the deletion at the end shows, so the refusals that
    // follow come from the unanswered question alone.
    does({"time", "61"});
    answers("500/2/254", "errno=5");
    expectRefused(operations, "nobody knows", RIR_STS_UX_IOCTL_FAILED);
    answersAgain();
    EXPECT_EQ(library.deleteLogicalDrive(logical(cache)), Ret());
}

TEST_F(GuardedSsdCache, IsNoMemberOfAVolume) {
    LogicalDriveSpec volume(raidLevelRaidVolume, EnumStripeSize(64), "volume");
    // Drive 0 is an ordinary mirror, so it is number 32 that makes the volume a bad parameter. The
    // suffix in 0U gives both elements one type, without which the loop could not deduce its list.
    for (const std::uint32_t number : {0U, cache}) volume.chunks.emplace_back().setLogicalID(number);
    EXPECT_EQ(create(volume).getReturn(), retBadParam);
}

TEST_F(GuardedSsdCache, GoesWithTheWholeConfiguration) {
    // With this setting the deletion of the cache alone is refused as dirty; removing everything
    // takes the cached drive along and is allowed.
    EXPECT_EQ(library.setPreferredTesselWriteCache(logical(0), tesselWriteCacheEnabled, tesselPolicyDefault), Ret());
    EXPECT_EQ(removeConfiguration(library, Addr(0)), Ret());
    renew();
    EXPECT_EQ(controller().getNumLogicalDrives(), 0u);
}

class SimpleVolumes : public Guarded {
protected:
    SimpleVolumes() : Guarded("empty") {
        does({"set", "simplevolumes", "on"});
        renew();
    }
};

TEST_F(SimpleVolumes, KeepTheNumbersByWhichTheHostKnowsThem) {
    // The volumes get 0 to 31, then 32 is left out. So 33 rounds, with i from 0 to 32, end with
    // the number 33.
    constexpr std::uint32_t ofSsdCache = 32, last = 33;
    std::uint32_t number = 0;
    for (std::uint32_t i = 0; i < last; ++i) {
        // Spreads the volumes over the twelve disks 8 to 19 and then moves on to the next place: i
        // = 32 gives disk 8 + 8 = 16 and place 3.
        const Ret made = create(specOf(raidLevelSimpleVolume, {8 + i % 12}, 1 + i / 12));
        ASSERT_EQ(made.getReturn(), retSuccess) << i;
        number = made.getUnsignedReturn();
        renew();
    }
    EXPECT_EQ(number, last);
    EXPECT_FALSE(controller().getObject(logical(ofSsdCache)));
    ASSERT_EQ(library.deleteLogicalDrive(logical(0)), Ret());
    ASSERT_EQ(library.syncRescan(Addr(0)), Ret());
    renew();
    EXPECT_TRUE(controller().getObject(logical(last)));
    EXPECT_FALSE(controller().getObject(logical(0)));
}

class HostsDrives : public Guarded {
protected:
    HostsDrives() : Guarded("empty") {}
    AddrCollection one{drive(14)};
    const std::vector<Operation> operations = {
        {"create", [&] { return create(specOf(raidLevelSimpleVolume, {14})); }},
        {"make a spare", [&] { return library.createGlobalHotSpare(drive(14)); }},
        {"initialise", [&] { return library.initializeHardDrive(drive(14)); }},
        {"initialise a list", [&] { return library.initializeHardDriveSet(Addr(0), one, false); }},
        {"uninitialise", [&] { return library.uninitializeHardDriveSet(Addr(0), one); }},
        {"make a JBOD", [&] { return library.createJBOD(drive(14)); }},
    };
};

TEST_F(HostsDrives, AreLeftToItInHbaMode) {
    AddrCollection all;
    for (const HardDrive* each : controller().hardDrives) all.addAddr(each->getAddr());
    ASSERT_EQ(library.uninitializeHardDriveSet(Addr(0), all), Ret());
    renew();
    ASSERT_EQ(library.setFunctionalMode(Addr(0), modeHBA), Ret());
    renew();
    expectRefused(operations, "HBA mode", RIR_STS_DEVICE_CONFIGURED);
    answers("500/25", "errno=5");
    library.getSystemConfig();
    EXPECT_EQ(library.initializeHardDriveSet(Addr(0), one, false).getAPIReturn(), RIR_STS_UX_IOCTL_FAILED) << "nobody knows the mode";
    answersAgain();
    renew();
    ASSERT_EQ(library.setFunctionalMode(Addr(0), modeRaidExposeRaw), Ret());
    renew();
    // Creating a drive does not initialise the raw disk on the way: it is refused, the disk is
    // initialised by a call of its own, and the same creation then succeeds.
    EXPECT_EQ(create(specOf(raidLevelSimpleVolume, {14})).getAPIReturn(), RIR_STS_DEVICE_CONFIGURED)
        << "a raw drive is taken by initialising it";
    EXPECT_EQ(library.initializeHardDriveSet(Addr(0), one, false), Ret());
    renew();
    EXPECT_EQ(create(specOf(raidLevelSimpleVolume, {14})), Ret());
}

TEST_F(HostsDrives, AreLeftToItOnAnHbaConnector) {
    does({"set", "connectormodes", "on"});
    // Takes the snapshot first, so the library knows of the spare made or deleted just before. The
    // mask differs from the 0xFFFF that takes the change back in bits 4 to 7 alone.
    const auto turnConnector1 = [&] {
        renew();
        return library.setConnectorFunctionalMode(Addr(0), 0xFF0F);
    };
    ASSERT_EQ(library.createGlobalHotSpare(drive(14)), Ret());
    EXPECT_EQ(turnConnector1().getAPIReturn(), RIR_STS_DEVICE_CONFIGURED) << "a spare is on it";
    ASSERT_EQ(library.deleteHotSpare(drive(14)), Ret());
    EXPECT_EQ(turnConnector1(), Ret());
    renew();
    const std::vector<Operation> lasting = {
        {"member", [&] { return create(specOf(raidLevelSimpleVolume, {14})); }},
        {"spare", [&] { return library.createGlobalHotSpare(drive(14)); }},
    };
    expectRefused(lasting, "an HBA connector after the restart", RIR_STS_DEVICE_CONFIGURED);
    answers("708", "errno=5");
    library.getSystemConfig();
    expectRefused(lasting, "nobody knows", RIR_STS_UX_IOCTL_FAILED);
    answersAgain();
    renew();
    EXPECT_EQ(library.setConnectorFunctionalMode(Addr(0), 0xFFFF), Ret());
    renew();
    EXPECT_FALSE(controller().isConnectorInTransitMode(1)) << "taken back";
    EXPECT_EQ(library.setFunctionalMode(Addr(0), modeRaidHideRaw).getReturn(), retNotSupported) << "there is a mode for each connector";
    // Written into the object of this snapshot, so a renew() before the checks below would lose
    // it.
    driveAt(14).state = driveRawVantix; // as after the restart
    expectRefused(operations, "HBA connector", RIR_STS_DEVICE_CONFIGURED);
    EXPECT_EQ(library.startTask(drive(14), taskClear, nullptr).getAPIReturn(), RIR_STS_DEVICE_CONFIGURED);
}

} // namespace
