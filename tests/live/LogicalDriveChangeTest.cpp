// What an existing logical drive can be told to do, its state while members fail, and what it shows of the host.
#include <gmock/gmock.h>

#include <functional>

#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"
#include "tests/live/LiveController.h"

using testing::IsEmpty;

namespace {

// Drive 0 is a RAID 1 of the drives 8 and 9, 1 a RAID 5 of 10 to 12, 2 a RAID 10 of 16 to 19.
class LogicalDriveChange : public LiveController {
protected:
    // Gives orders to existing logical drives through the library, lets a simulated controller
    // carry them out, and compares what a fresh snapshot shows. The controller is changed with
    // does() or by writing into uvosim::controller(), renew() makes the library read it, and
    // finishTasks() lets time pass until background work is done. References from logicalDrive()
    // and driveAt() belong to one snapshot and must be fetched again after renew(). Some tests
    // keep an old snapshot on purpose, to see that the library asks the controller before it acts.
    // The host tests put a changed record into drive 0 and write disks and mount tables for it.
    EnumTaskType taskOf(std::uint32_t number) {
        ProgressCollection tasks;
        EXPECT_EQ(library.getTasks(logical(number), tasks), Ret());
        return tasks.getProgressCount() ? tasks.getProgress(0).getType() : taskNone;
    }
    void finishTasks() {
        does({"time", "1000000"});
        renew();
    }
    // Takes no snapshot of its own, so a second call still starts from the old one and shows
    // whether the library asks the controller again.
    Ret restore(std::uint32_t number) {
        return library.setLogicalDriveState(logical(number), logicalOptimal, EnumLogicalDeviceFOCmd(0), 0);
    }
};

TEST_F(LogicalDriveChange, TasksRunOnTheController) {
    EXPECT_EQ(taskOf(1), taskNone);
    constexpr std::uint32_t scrub = 61, scrubWithoutFixing = 141, zero = 59;
    // The closures fetch drive 1 when they are started, because the renew() calls in the loop
    // discard the object of the round before.
    const struct {
        const char* name;
        std::function<Ret()> start;
        std::uint32_t command;
        EnumTaskType task;
    } cases[] = {
        {"verify", [&] { return logicalDrive(1).verify(); }, scrubWithoutFixing, taskBuildVerify},
        {"synchronise", [&] { return logicalDrive(1).synchronize(); }, scrub, taskBuildVerify},
        {"clear", [&] { return library.initializeLogicalDrive(logical(1), initClear, priorityHigh); }, zero, taskClear},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(one.start(), Ret()) << one.name;
        EXPECT_FALSE(sent(500, one.command).empty()) << one.name;
        renew();
        EXPECT_EQ(taskOf(1), one.task) << one.name;
        EXPECT_TRUE(logicalDrive(1).getTaskInProgress()) << one.name;
        finishTasks();
    }
    EXPECT_EQ(library.initializeLogicalDrive(logical(1), initQuick, priorityHigh).getReturn(), retBadParam);
}

TEST_F(LogicalDriveChange, CacheSettings) {
    // The rows build on each other: the third keeps read at cacheOn from the second and sets write
    // to cacheOn, and the fourth turns read off while write stays cacheOn. Another order would
    // change what is shown.
    const struct {
        EnumLogicalDriveCacheMode read, write, shownRead, shownWrite;
    } cases[] = {{cacheOff, cacheOff, cacheOff, cacheOff},
                 {cacheOn, cacheOnWhenProtected, cacheOn, cacheOnWhenProtected},
                 {cacheNoChange, cacheOn, cacheOn, cacheOn},
                 {cacheOff, cacheNoChange, cacheOff, cacheOn}};
    for (const auto& one : cases) {
        EXPECT_EQ(library.setLogicalDriveCache(logical(0), one.read, one.write), Ret());
        renew();
        EXPECT_EQ(logicalDrive(0).getReadCacheSetting(), one.shownRead);
        EXPECT_EQ(logicalDrive(0).getWriteCacheSetting(), one.shownWrite);
    }
    for (const auto& [read, write] :
         {std::pair{cacheNoChange, cacheNoChange}, {cacheOnWhenProtected, cacheOn}, {cacheOn, cacheNotSupported}})
        EXPECT_EQ(library.setLogicalDriveCache(logical(0), read, write).getReturn(), retBadParam);
    EXPECT_THAT(sent(500, 111), IsEmpty());
}

TEST_F(LogicalDriveChange, WritesBackOnlyWhileTheCacheIsProtected) {
    // The setting is what was asked for, the mode what is in force now. The setting is
    // conditional, and the mode follows the state of the backup unit.
    ASSERT_EQ(logicalDrive(0).getWriteCacheSetting(), cacheOnWhenProtected);
    EXPECT_EQ(logicalDrive(0).getWriteCacheMode(), cacheOn);
    does({"prop", "150", "3"}); // the backup unit has failed
    renew();
    EXPECT_EQ(logicalDrive(0).getWriteCacheMode(), cacheOff);
}

TEST_F(LogicalDriveChange, NamesThatAreTooLongAreRefused) {
    // Its 9 + 1 + 7 = 17 characters are one more than the 16 of the record's name. The Ret brings
    // the length back, and the empty log shows that no request was sent.
    const Ret result = library.setLogicalDriveName(logical(0), "seventeen letters");
    EXPECT_EQ(result.getReturn(), retBadParam);
    EXPECT_EQ(result.getSignedReturn(), 17);
    EXPECT_THAT(log(), IsEmpty());
}

TEST_F(LogicalDriveChange, StripeSizeLevelAndMembers) {
    for (const std::uint32_t number : {1, 2}) {
        EXPECT_EQ(library.setStripeSize(logical(number), EnumStripeSize(64)), Ret());
        renew();
        EXPECT_EQ(controller().getReadResult(), Ret()) << "meanwhile two drives lie on the same";
        finishTasks();
        EXPECT_EQ(logicalDrive(number).getStripeSize(), 64);
    }

    does({"kind", "14", "0"}); // as a new drive is
    renew();
    LogicalDriveSpec spec(raidLevel5, EnumStripeSize(128), "");
    spec.blockSize = 512;
    spec.taskPriority = priorityMedium;
    const std::uint64_t segment = logicalDrive(0).hardDriveChunks[0]->getNumSector();
    // The old members keep their start at block 128 and their length. The new one is given 4096 on
    // purpose, which is refused before a request goes out.
    for (const std::uint32_t target : {8, 9}) spec.addChunk(0, target, 128, segment, 0, chunkSegment);
    spec.addChunk(0, 14, 4096, segment, 0, chunkSegment);
    EXPECT_EQ(library.modifyLogicalDrive(logical(0), spec).getAPIReturn(), 6) << "not where the free space of the new drive begins";
    EXPECT_THAT(log(), IsEmpty());
    driveAt(14).InitFreeSpace(0);
    spec.chunks.back().setStartBlock(driveAt(14).freeSpace.BigFreeStartSector());
    EXPECT_EQ(library.modifyLogicalDrive(logical(0), spec), Ret());
    renew();
    EXPECT_EQ(taskOf(0), taskReconfiguration);
    EXPECT_EQ(logicalDrive(0).getState(), logicalReconfiguring);
    EXPECT_EQ(logicalDrive(0).getTaskPriority(), priorityMedium);
    EXPECT_TRUE(std::ranges::none_of(controller().getAllHardDrives(), [](const HardDrive* d) { return d->isMissing(); }));
    finishTasks();
    EXPECT_EQ(logicalDrive(0).getRaidLevel(), raidLevel5);
    EXPECT_EQ(logicalDrive(0).getNumHardDrives(), 3u);
    EXPECT_EQ(logicalDrive(0).getStripeSize(), 128);

    does({"insert", "20", "sas", "0", "4096"});
    renew();
    // The spec counts in blocks of 512 bytes and this disk has blocks of 4096, so changing and
    // growing the drive are both refused.
    spec.addChunk(0, 20, driveAt(20).freeSpace.BigFreeStartSector(), segment, 0, chunkSegment);
    EXPECT_EQ(library.modifyLogicalDrive(logical(0), spec).getReturn(), retBadParam) << "its blocks are larger";
    EXPECT_EQ(library.increaseLogicalDriveSize(logical(0), spec.chunks, priorityLow).getReturn(), retBadParam);

    spec.chunks.clear();
    EXPECT_EQ(library.modifyLogicalDrive(logical(0), spec).getReturn(), retBadParam);
    EXPECT_EQ(library.increaseLogicalDriveSize(logical(0), {}, priorityLow).getReturn(), retBadParam);
}

TEST_F(LogicalDriveChange, TheOldFormStaysUntilTheNewOneIsDone) {
    ASSERT_EQ(library.setStripeSize(logical(1), EnumStripeSize(64)), Ret());
    renew();
    // The reference stays usable for both calls because no snapshot is taken in between. Clearing
    // or deleting the old form would take away data that the running change still needs.
    const LogicalDrive& old = *controller().logicalDrives.back(); // which the controller keeps under a number of its own
    ASSERT_TRUE(controller().isHidden(old));
    EXPECT_EQ(library.initializeLogicalDrive(old.getAddr(), initClear, priorityHigh).getAPIReturn(), RIR_STS_PART_OF_MORPH);
    EXPECT_EQ(library.deleteLogicalDrive(old.getAddr()).getAPIReturn(), RIR_STS_PART_OF_MORPH);
}

TEST_F(LogicalDriveChange, GrowsInPlace) {
    std::vector<ChunkSpec> chunks;
    // Same disks and same start, with a new length: 419430400 blocks of 512 bytes are 200 GiB. In
    // a mirror the data space is the length of one member, so the same number comes back.
    for (const std::uint32_t target : {8, 9}) chunks.emplace_back(0, target, 128, 419430400, 0, chunkSegment);
    EXPECT_EQ(library.increaseLogicalDriveSize(logical(0), chunks, priorityLow), Ret());
    finishTasks();
    EXPECT_EQ(logicalDrive(0).getDataSpace(), 419430400u);
}

TEST_F(LogicalDriveChange, LostMembersShowInTheState) {
    const auto states = [&] {
        renew();
        return std::vector{logicalDrive(0).getState(), logicalDrive(1).getState(), logicalDrive(2).getState()};
    };
    EXPECT_EQ(states(), (std::vector{logicalOptimal, logicalOptimal, logicalOptimal}));
    // Drives 1 and 2 lose one disk each and are degraded. A RAID 5 survives one loss, so disk 11
    // as the second makes drive 1 fail.
    does({"fail", "10"});
    does({"pull", "16"});
    EXPECT_EQ(states(), (std::vector{logicalOptimal, logicalDegraded, logicalDegraded}));
    EXPECT_EQ(logicalDrive(1).getNumHardDrives(), 3u) << "a placeholder stands for the lost one";
    does({"fail", "11"});
    EXPECT_EQ(states(), (std::vector{logicalOptimal, logicalFailed, logicalDegraded}));

    EXPECT_EQ(library.setLogicalDriveState(logical(1), logicalFailed, forceOnlineNormal, 0).getReturn(), retBadParam);
    EXPECT_EQ(library.setLogicalDriveState(logical(1), logicalOptimal, forceOnlineNormal, 0), Ret());
    renew();
    EXPECT_TRUE(logicalDrive(1).isForcedOnline());
    EXPECT_EQ(logicalDrive(1).getState(), logicalOptimal);
    EXPECT_EQ(restore(2).getAPIReturn(), RIR_STS_ALREADY_ONLINE) << "the lost member holds old data";
    // Disk 16 is back with old data and 17 has just failed, so this leg is down while 18 and 19
    // carry on. Now there is something to restore, unlike in the call above.
    does({"insert", "16"});
    does({"fail", "17"});
    does({"own", "off"}); // then only the list of offline drives has it
    renew();
    EXPECT_EQ(restore(2), Ret()) << "one of its legs is sound";
}

// A member that was lost before holds old data, and its leg serves without it.
TEST_F(LogicalDriveChange, OnlyALegThatFailedTakesItsMembersBack) {
    LogicalDriveSpec mirror(raidLevel1, stripeSizeDefault, "mirror"), volume(raidLevelRaidVolume, stripeSizeDefault, "volume");
    mirror.blockSize = 512;
    for (const std::uint32_t target : {14, 15}) mirror.addChunk(0, target, 128, 1048576, 0, chunkSegment);
    ASSERT_EQ(library.createLogicalDrive(Addr(0), mirror, true).getReturn(), retSuccess);
    finishTasks();
    // Drives 0 to 2 exist, so the new mirror is number 3. The volume made of 0 and 3 is addressed
    // as 0 below, with 8 and 9 as one leg and 14 and 15 as the other.
    for (const std::uint32_t member : {0, 3}) volume.chunks.emplace_back().setLogicalID(member);
    ASSERT_EQ(library.createLogicalDrive(Addr(0), volume, true).getReturn(), retSuccess);

    const struct {
        std::uint32_t number;
        std::vector<std::string> drives; // the first of them is of the other leg
    } cases[] = {{2, {"19", "16", "17"}}, {0, {"9", "14", "15"}}};
    for (const char* own : {"on", "off"}) {
        does({"own", own});
        for (const auto& [number, drives] : cases) {
            SCOPED_TRACE(testing::Message() << number << ", own " << own);
            // The order decides: 19 is lost while its partner 18 still serves and so falls behind,
            // then 16 and 17 take their whole leg down. The restore revives that leg and leaves 19
            // out, hence the degraded state at the end.
            for (const std::string& target : drives) does({"pull", target});
            for (const std::string& target : drives) does({"insert", target});
            renew();
            EXPECT_EQ(restore(number), Ret());
            EXPECT_EQ(restore(number).getAPIReturn(), RIR_STS_ALREADY_ONLINE) << "since the snapshot";
            renew();
            EXPECT_EQ(logicalDrive(number).getState(), logicalDegraded);
        }
    }
}

TEST_F(LogicalDriveChange, ALegThatFailedWhileItWasRebuiltComesBackToo) {
    for (const char* target : {"16", "17", "18", "19"}) does({"fail", target});
    // Marks one member as being rebuilt before the snapshot is taken. The result is read from the
    // simulator itself, so no further snapshot is needed.
    membersOnDrives(uvosim::controller(), 2).at(1)->building = 1;
    renew();
    EXPECT_EQ(restore(2), Ret());
    EXPECT_FALSE(uvosim::controller().ld[2].offline());
}

TEST_F(LogicalDriveChange, OneThatTheControllerAloneHasGivenUpComesBack) {
    constexpr std::uint8_t notConfigured = 0x4;
    // This is the simulator's own record and not part of a snapshot, so it stays valid after
    // renew() and shows the effect of the restore directly. Disk 8 has not failed: the fault state
    // and the flag are what put the drive down.
    uvosim::LogDev& mirror = uvosim::controller().ld[0];
    does({"fail", "9"});
    mirror.info.faultState = 3;
    mirror.info.flags1 |= notConfigured;
    renew();
    EXPECT_EQ(restore(0), Ret());
    EXPECT_FALSE(mirror.offline());
}

// Its members look lost while the controller tells of no drives.
TEST_F(LogicalDriveChange, OneThatOnlyLooksFailedIsLeftAlone) {
    does({"words", "0x000D8A00", "0x0423A79D", "0x2102816C"}); // other controllers know their slices from the drives' records
    // The library starts from an empty system, and the failed request then leaves it a picture in
    // which members are missing. Once answers come again, the restore has to go by the controller
    // and not by that picture.
    library.setSystem({});
    answers("500/2/247", "errno=5");
    library.getSystemConfig();
    answersAgain();
    EXPECT_EQ(restore(2).getAPIReturn(), RIR_STS_ALREADY_ONLINE);
}

TEST_F(LogicalDriveChange, ALegThatStaysDownIsNoSuccess) {
    constexpr char restoreContainer[] = "500/2/120";
    // Each leg gets a request of its own; skip=0 spoils the first and skip=1 the second. One bad
    // answer makes the whole restore an error, yet two requests are counted, so a failure of the
    // first does not stop the second.
    for (const char* leg : {"skip=0", "skip=1"}) {
        for (const char* member : {"16", "17", "18", "19"}) does({"fail", member});
        renew();
        does({"override", restoreContainer, leg, "times=1", "w2=3"});
        EXPECT_EQ(restore(2).getReturn(), retApiError) << leg;
        EXPECT_EQ(sent(500, 120).size(), 2u) << leg;
    }
    renew();
    // Comes after the snapshot, so the library still believes in failed members while the
    // controller has none left.
    for (uvosim::Segment* member : membersOnDrives(uvosim::controller(), 2)) member->dead = 0;
    EXPECT_EQ(restore(2).getAPIReturn(), RIR_STS_NO_DEAD_PARTITION) << "nothing was done";
}

TEST_F(LogicalDriveChange, ARebuildShowsInTheState) {
    does({"fail", "10"});
    does({"insert", "10"});
    does({"task", "106", "1"});
    renew();
    EXPECT_EQ(logicalDrive(1).getState(), logicalDegradedRebuilding);
    EXPECT_EQ(driveAt(10).getState(), driveRebuilding);
    EXPECT_EQ(taskOf(1), taskRebuild);
    finishTasks();
    EXPECT_EQ(logicalDrive(1).getState(), logicalOptimal);
}

TEST_F(LogicalDriveChange, NoTaskHidesThatTheDataIsLost) {
    does({"fail", "16"});
    does({"fail", "17"});
    // Disks 16 and 17 form one leg, so the drive has failed. The task is still reported, but it
    // must not turn the state into a rebuilding one, as it does for a drive that is merely
    // degraded.
    for (const auto& [type, task] : {std::pair{"103", taskRebuild}, std::pair{"118", taskFlush}}) {
        does({"task", type, "2"});
        renew();
        EXPECT_EQ(taskOf(2), task);
        EXPECT_EQ(logicalDrive(2).getState(), logicalFailed) << type;
        finishTasks();
    }
}

TEST_F(LogicalDriveChange, PowerAndSsdCacheSettings) {
    EXPECT_EQ(library.setPMLogicalDriveTimers(logical(0), 3, 10, 60), Ret());
    EXPECT_EQ(library.setTesselPreferredCache(logical(0), tesselEnabled), Ret());
    EXPECT_EQ(library.setPreferredTesselWriteCache(logical(0), tesselWriteCacheEnabled, tesselPolicyWriteThrough), Ret());
    renew();
    // Valid until the next renew(), after which the drive is fetched anew. The timers were given
    // in the order standby, off, verify: 3, 10 and 60.
    const LogicalDrive& drive = logicalDrive(0);
    EXPECT_TRUE(drive.getPMEnabled());
    EXPECT_EQ(drive.getPMStandbyTimer(), 3u);
    EXPECT_EQ(drive.getPMOffTimer(), 10u);
    EXPECT_EQ(drive.getPMVerifyTimer(), 60u);
    EXPECT_EQ(drive.getTesselPreferredSetting(), tesselEnabled);
    EXPECT_EQ(drive.getTesselWriteCachePreferredSetting(), tesselWriteCacheEnabled);
    EXPECT_EQ(drive.getTesselWriteCachePolicySetting(), tesselPolicyWriteThrough);
    EXPECT_EQ(library.setPMLogicalDriveEnabled(logical(0), false), Ret());
    EXPECT_EQ(library.setTesselPreferredCache(logical(0), EnumTesselPreferredSetting(3)).getReturn(), retBadParam);
    renew();
    EXPECT_FALSE(logicalDrive(0).getPMEnabled());
    EXPECT_EQ(logicalDrive(0).getPMOffTimer(), 10u) << "the timers stay";

    EXPECT_EQ(library.isTesselHasDirtyData(logical(0)).getAPIReturn(), RIR_STS_TESSEL_CLEAN);
    EXPECT_EQ(library.identifyDevice(logical(0), identifyBlink), Ret());
}

TEST_F(LogicalDriveChange, PreservedCacheIsDiscarded) {
    does({"preserve", "5", "10"});
    renew();
    const auto preserved = each<PreservedLogicalDrive>(&controller());
    ASSERT_EQ(preserved.size(), 1u);
    EXPECT_EQ(preserved[0]->getPreservedContainerNumber(), 5u);
    EXPECT_EQ(preserved[0]->getPreservedCachedPercentage(), 10u);
    EXPECT_EQ(preserved[0]->clearPreservedLogicalDriveCache(), Ret());
    renew();
    EXPECT_THAT(each<PreservedLogicalDrive>(&controller()), IsEmpty());
}

// ---- The host ----

class LogicalDriveOnHost : public LiveController {
protected:
    // Shows the record, changed by the test, in drive 0.
    const LogicalDrive& show(const std::function<void(RIR_CONTAINER_INFO_EXTND&)>& change) {
        auto& drive = static_cast<QorBasicLogicalDrive&>(logicalDrive(0));
        // Works on a copy of the drive's record. The defaults are set before change() runs, so
        // that a test can override them. A renew() replaces the drive, and show() has to be called
        // again after it.
        auto record = std::make_unique<RIR_CONTAINER_INFO_EXTND>(*drive.getLogicalInfo()->getContainerInfo());
        record->stateBits = 0;
        record->usage = 12;
        std::strcpy(record->deviceFile, "/dev/sdb");
        change(*record);
        drive.getLogicalInfo()->setRirInfo(record.get(), nullptr, nullptr);
        return drive;
    }
    const LogicalDrive& show() {
        return show([](auto&) {});
    }
};

TEST_F(LogicalDriveOnHost, PartitionsAreReadFromTheDisk) {
    const auto disk = [](std::initializer_list<std::pair<std::size_t, std::string>> parts) {
        // Room for 128 entries of 128 bytes behind two blocks of 4096 bytes: 8192 + 16384 = 24576.
        // A replacement is as long as what it replaces, so the size stays the same.
        std::string bytes(24576, '\0');
        for (const auto& [at, text] : parts) bytes.replace(at, text.size(), text);
        return bytes;
    };
    const auto word = [](std::uint32_t value) { return std::string(reinterpret_cast<const char*>(&value), 4); };
    const std::string signature = "\x55\xAA", gpt = "\xEE", reserved = "\x16\xE3\xC9\xE3\x5C\x0B\xB8\x4D\x81\x7D\xF9\x2D\xF0\x02\x15\xAE";
    // The header lies in the second block, at 512 or 4096, and the entries begin with the third,
    // at 1024 or 8192. A caller that passes another block size must therefore also pass a matching
    // place for the type.
    const auto table = [&](std::uint32_t revision, std::uint32_t count, std::uint32_t size, std::size_t at, const std::string& type,
                           std::size_t block = 512) {
        return disk({{510, signature},
                     {450, gpt},
                     {block, "EFI PART"},
                     {block + 8, word(revision)},
                     {block + 80, word(count)},
                     {block + 84, word(size)},
                     {at, type}});
    };
    // Type bytes of the boot record are at 450 for the first entry and, three entries of 16 bytes
    // later, at 498 for the fourth. The longer GPT ends at 1024 + 185 * 128 = 24704, past the
    // 24576 bytes of the disk. 0x02000000 * 128 is 2 to the power of 32, which becomes 0 in 32
    // bits. Entries of 8 bytes cannot hold the 16 bytes of a type.
    const struct {
        const char* what;
        std::string bytes;
        EnumLogicalDriveHasPartition shown;
    } cases[] = {
        {"no boot record", disk({{450, "\x83"}}), partitionNo},
        {"empty boot record", disk({{510, signature}}), partitionNo},
        {"one partition", disk({{510, signature}, {498, "\x83"}}), partitionYes},
        {"protective record alone", disk({{510, signature}, {450, gpt}}), partitionUnknown},
        {"GPT without entries in use", table(0x10000, 128, 128, 1024, reserved), partitionNo},
        {"GPT, last entry in use", table(0x10000, 128, 128, 1024 + 127 * 128, "data"), partitionYes},
        {"GPT without entries in use, large blocks", table(0x10000, 128, 128, 8192, reserved, 4096), partitionNo},
        {"GPT, last entry in use, large blocks", table(0x10000, 128, 128, 8192 + 127 * 128, "data", 4096), partitionYes},
        {"GPT that is longer", table(0x10000, 185, 128, 1024, "data"), partitionUnknown},
        {"GPT of a size that overflows", table(0x10000, 0x02000000, 128, 1024, "data"), partitionUnknown},
        {"GPT of another revision", table(0x20000, 128, 128, 1024, "data"), partitionUnknown},
        {"GPT with short entries", table(0x10000, 128, 8, 1024, "data"), partitionUnknown},
        {"disk that cannot be read", "", partitionUnknown},
    };
    // Has to run before the first write() creates the disk: one that does not exist counts as
    // having no partition, while an empty file gives partitionUnknown.
    EXPECT_EQ(show().getHasPartition(), partitionNo) << "no such disk";
    for (const auto& one : cases) {
        write("/dev/sdb", one.bytes);
        EXPECT_EQ(show().getHasPartition(), one.shown) << one.what;
    }
    write("/dev/sdb", disk({{510, signature}, {498, "\x83"}}));
    EXPECT_EQ(show([](auto& record) { record.stateBits = 0x200; }).getHasPartition(), partitionNo) << "the controller knows better";
    EXPECT_EQ(show([](auto& record) { record.id.number = 64; }).getHasPartition(), partitionUnknown);
    EXPECT_EQ(show([](auto& record) { record.power.flags = 2, record.power.state = pmStandby; }).getHasPartition(), partitionUnknown)
        << "a sleeping drive is left alone";
}

TEST_F(LogicalDriveOnHost, IsMountedWhereTheDiskOrOneOfItsPartitionsIs) {
    // 8190 characters and the line break make 8191 bytes, so the first line of a case has one byte
    // before the 8192 boundary and the rest behind it.
    const std::string filler(8190, '#'); // the lines lie across the place where a reader in blocks would cut
    const auto opened = [](RIR_CONTAINER_INFO_EXTND& record) { record.usage = RIR_CU_UX_OPEN; };
    const auto asleep = [](RIR_CONTAINER_INFO_EXTND& record) { record.power.flags = 2, record.power.state = pmStandby; };
    const auto withoutDisk = [](RIR_CONTAINER_INFO_EXTND& record) { record.deviceFile[0] = 0; };
    const auto usual = [](RIR_CONTAINER_INFO_EXTND&) {};
    // The disk's own mount wins over that of a partition, even if it is listed later. A partition
    // number may have two digits, so sdb12 counts, but sdba is another disk, and the name must
    // begin the line.
    const struct {
        const char *table, *mountPoint;
        std::function<void(RIR_CONTAINER_INFO_EXTND&)> change;
    } cases[] = {
        {"/dev/sdb1 /boot ext4 rw 0 0\n/dev/sdb /data ext4 rw 0 0\n", "/data", usual},
        {"/dev/sdb12 /boot ext4 rw 0 0\n", "/boot", usual},
        {"/dev/sdb12 /boot ext4 rw 0 0\n", "/boot", asleep},
        {"/dev/sdb12 /boot ext4 rw 0 0\n", "/boot", opened},
        {"/dev/sdba /data ext4 rw 0 0\n/dev/sdba1 /more ext4 rw 0 0\nx/dev/sdb /no ext4 rw 0 0\n", "none", usual},
        {"", "the host", opened}, // by a volume manager, for instance
        {"", "empty", withoutDisk},
    };
    for (const auto& one : cases) {
        write("/etc/mtab", filler + "\n" + one.table);
        renew();
        EXPECT_STREQ(show(one.change).getUnixMountPoint(), one.mountPoint) << one.table;
    }
    std::filesystem::remove(folder + "/etc/mtab");
    renew();
    EXPECT_STREQ(show().getUnixMountPoint(), "unknown");
    EXPECT_TRUE(logicalDrive(0).mayBeMounted());
    EXPECT_STREQ(show(opened).getUnixMountPoint(), "the host");
    EXPECT_STREQ(logicalDrive(0).getDriveLetter(), "/dev/sdb");
    std::filesystem::create_directories(folder + "/proc/self");
    // Resets the usage that the opened record left behind; otherwise the deletion could be refused
    // for that and not for the mount. The table is written afterwards and no snapshot follows, so
    // the library must read it again by itself.
    show();
    write("/proc/self/mounts", "/dev/sdb1 /boot ext4 rw 0 0\n");
    EXPECT_EQ(library.deleteLogicalDrive(logical(0)).getAPIReturn(), RIR_STS_CONTAINER_OPEN) << "mounted since the snapshot";
    renew();
    EXPECT_STREQ(show().getUnixMountPoint(), "/boot");
}

TEST_F(LogicalDriveOnHost, NamesKeepTheirInnerBlanks) {
    const auto name = [&](std::string text) {
        // Fills up to 16 characters with the last one: a blank gives a name padded with blanks, a
        // zero byte one that has ended. The padding blanks are cut off, while blanks before a zero
        // byte stay.
        text.resize(16, text.back());
        return std::string(show([&](auto& record) { text.copy(record.name, 16); }).getName());
    };
    EXPECT_EQ(name("MY DATA "), "MY DATA");
    EXPECT_EQ(name(std::string("DATA  \0", 7)), "DATA  ");
    EXPECT_EQ(name("0123456789ABCDEF"), "0123456789ABCDEF");
}

} // namespace
