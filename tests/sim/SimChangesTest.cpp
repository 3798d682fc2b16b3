// Creating, deleting, failing members, jobs and the events that tell of them.
#include <sys/wait.h>

#include <csignal>

#include "platform/uvosim/state.h"
#include "tests/sim/Driver.h"

namespace {

// Takes an empty controller through creation, deletion, lost members, rebuilds and background
// tasks, and checks the drive records, the partition table and the notifications. The fixture
// opens a notification channel before the test body runs; events empties it, so a bare call of
// events marks the point from which a test listens. Jobs are moved on with the time command. In
// these tests 297 is an accepted creation, 219 a refusal and 59 a deletion. A member slice has the
// size below, from which the expected sizes are computed too.
constexpr std::uint64_t blocks = 1'048'576;

// members is the number of slices and legs the number of groups they form. {4, 6, 3, 3} takes six
// slices in three legs and holds 3 * 1048576 = 3145728 blocks.
struct Level {
    int type, members, legs;
    std::uint64_t data; // in member sizes
};

class Changes : public Driver {
protected:
    Changes() : Driver("empty") { EXPECT_EQ(ioctl(file, FSACTL_OPEN_GET_ADAPTER_FIB, &channel), 0); }

    // Creates a drive on the first slices and returns the command's result.
    u32 create(u32 number, const Level& level, int method = 0, u32 firstTarget = 8, std::uint64_t start = 128) {
        // The segments start at byte 64, 20 bytes apart with a length of their own for type 1 and
        // 12 bytes apart without one for the others. Three members of type 7 make 128 + 36 = 164
        // bytes, with segments at 64, 76 and 88 for targets 8, 9 and 10.
        Bytes input(128 + level.members * (level.type == 1 ? sizeof(CreateSizedSegment) : sizeof(CreateSegment)));
        QORIO_CREATE_HEADER_S h{};
        h.version = 1;
        h.method = std::uint8_t(method);
        h.type = std::uint8_t(level.type);
        h.number = number;
        // A drive with a single leg is announced with 0, not 1.
        h.legs = std::uint16_t(level.legs == 1 ? 0 : level.legs);
        h.segments = std::uint16_t(level.members);
        h.dataBlocks = level.data * blocks;
        std::memcpy(h.name, "NEW", 3);
        put(std::span(input), 0, h);
        for (int i = 0; i < level.members; ++i)
            if (level.type == 1)
                put(std::span(input), 64 + 20 * i, CreateSizedSegment{firstTarget + i, {u32(start), 0}, {u32(blocks), 0}});
            else
                put(std::span(input), 64 + 12 * i, CreateSegment{firstTarget + i, {u32(start), 0}});
        return ct(237, {}, 0, input).result();
    }

    // With offline set, number counts among the offline drives instead.
    QORIO_LOGDEV_INFO_S info(u32 number, bool offline = false) { return take<QORIO_LOGDEV_INFO_S>(ct(234, {number, offline}, 432).data); }

    // The notifications since the last call, {type, words...}, and job reports as {0, status, tenths}.
    std::vector<Words> events(unsigned words = 1) {
        // Reads until the channel is empty. A fib with 1 in word 0 is a notification, whose type
        // is in word 2 and whose further words follow; others are taken as job reports, which have
        // three entries whatever words says.
        std::vector<Words> list;
        _FIB fib;
        UvoNextFib next{channel, 0, &fib};
        while (ioctl(file, FSACTL_GET_NEXT_ADAPTER_FIB, &next) == 0)
            if (fib.word(0) == 1) {
                Words entry;
                for (unsigned i = 0; i <= words; ++i) entry.push_back(fib.word(2 + i));
                list.push_back(entry);
            } else {
                auto report = take<AifJobProgressReport>(fib.payload, 8);
                // Rounded down, so 25 ticks of 60 give 4.
                list.push_back({0, report.status, u32(report.currentTick * 10 / report.finalTick)});
            }
        // Reading must have stopped because nothing was left, not because the channel had become
        // invalid.
        EXPECT_EQ(errno, EAGAIN);
        return list;
    }

    u32 channel = 0;
};

// Runs once for each level, and each run has a fresh host folder with an empty controller.
class EveryLevel : public Changes, public testing::WithParamInterface<Level> {};

TEST_P(EveryLevel, TakesItsSpaceAndGivesItBack) {
    const auto& level = GetParam();
    ASSERT_EQ(create(4, level), 297U);
    EXPECT_EQ(std::uint64_t{info(4).numBlocks}, level.data * blocks);
    u32 entries = ct(2).result(), found = 0;
    auto table = ct(212, {}, entries * 420).data;
    // Entry 0 is left out; it is there even without drives, as the count of 1 after the deletion
    // shows. Entries with no start belong to no slice and must have no size, so found counts the
    // member slices.
    for (u32 i = 1; i < entries; ++i) {
        auto p = take<Partition>(table, i * 420);
        found += p.start != 0;
        EXPECT_EQ(std::uint64_t{p.count}, p.start ? blocks : 0);
    }
    EXPECT_EQ(found, u32(level.members));
    EXPECT_EQ(create(5, {2, 2, 1, 2}), 219U) << "the space is taken";
    EXPECT_EQ(ct(17, {4}).result(), 59U);
    EXPECT_EQ(ct(2).result(), 1U);
    EXPECT_EQ(ct(229, {0}, 264).at(4), 0U);
    // The request that was refused above now fits, so the deletion has freed the slices.
    EXPECT_EQ(create(5, {2, 2, 1, 2}), 297U);
}

// The name is made from the type alone and gtest needs unique names, so a type can stand in this
// list once.
INSTANTIATE_TEST_SUITE_P(Types, EveryLevel,
                         testing::Values(Level{1, 2, 1, 2}, Level{2, 3, 1, 3}, Level{3, 2, 1, 1}, Level{4, 6, 3, 3}, Level{5, 4, 1, 2},
                                         Level{7, 3, 1, 2}, Level{8, 6, 2, 4}, Level{9, 4, 1, 2}, Level{11, 6, 1, 4}, Level{12, 8, 2, 4},
                                         Level{13, 5, 1, 3}),
                         [](const auto& p) { return "Type" + std::to_string(p.param.type); });

TEST_F(Changes, CreationIsToldAndItsJobRunsOnTheClock) {
    ASSERT_EQ(create(0, {7, 3, 1, 2}, 2), 297U);
    // Method 2 also starts a job, whose first report, at 0 tenths, comes after the two
    // notifications.
    EXPECT_EQ(events(), (std::vector<Words>{{15, 0}, {3, 0}, {0, 102, 0}}));
    EXPECT_EQ(info(0).taskState, 1U);
    auto job = fib(700, {100}).w(2);
    does({"time", "25"});
    EXPECT_EQ(fib(700, {103, 0, job}).w(1), 1U);
    EXPECT_EQ(events().size(), 4U) << "10 to 40 per cent";
    EXPECT_EQ(fib(700, {105, 0, job}).w(1), 1U);
    // Suspending a job that is already suspended is answered with 6 instead of 1.
    EXPECT_EQ(fib(700, {105, 0, job}).w(1), 6U);
    does({"time", "100"});
    EXPECT_EQ(events().size(), 0U) << "suspended";
    EXPECT_EQ(fib(700, {106, 0, job}).w(1), 1U);
    // Four tenths after 25 units mean that the whole job takes no more than 62.5, so 25 + 40 must
    // finish it.
    does({"time", "40"});
    auto last = events().back();
    EXPECT_EQ(last, (Words{0, 1, 10}));
    // A finished job can still be asked for: 5 right after its end, 4 once another 60 units have
    // passed. The list then shrinks to 40 bytes, its size without tasks.
    EXPECT_EQ(fib(700, {103, 0, job}).w(1), 5U);
    does({"time", "60"});
    EXPECT_EQ(fib(700, {103, 0, job}).w(1), 4U);
    EXPECT_EQ(fib(700, {100}).fib.size, 40);
    EXPECT_EQ(info(0).taskState, 0U);
}

TEST_F(Changes, DrivesOfOneLogicalDriveHaveBlocksOfOneSize) {
    does({"insert", "20", "sas", "10000000", "4096"});
    does({"insert", "21", "ssd", "0", "4096"});
    does({"insert", "22", "sas", "0", "4096"});
    for (const char* target : {"20", "21", "22"}) does({"kind", target, "6"});
    // The count is in the drive's own blocks: 937703088 of 512 bytes are 117212886 of 4096.
    EXPECT_EQ(std::uint64_t{take<QORIO_PHYDEV_INFO_S>(ct(248, {21}, 440).data).blocks}, 937703088U / 8);
    // Targets 19 and 20 would be the members, which mixes the two block sizes.
    EXPECT_EQ(create(0, {3, 2, 1, 1}, 0, 19), 219U) << "target 19 has small blocks";
    ASSERT_EQ(create(0, {3, 2, 1, 1}, 0, 20), 297U);
    EXPECT_EQ(info(0).blockSize, 4096U);
    EXPECT_EQ(info(0).stripeSize, 64U) << "256 KiB";
    does({"fail", "21"});
    // The spare itself is accepted; its block size matters when a rebuild looks for a place. Slice
    // 14, added below, is the drive at target 22 and fits.
    EXPECT_EQ(ct(41, {0x80000000, 7, 0}).result(), 82U); // a global spare with small blocks
    EXPECT_THROW(does({"task", "110", "0"}), std::runtime_error) << "it cannot take the member's place";
    EXPECT_EQ(ct(41, {0x80000000, 14, 0}).result(), 82U);
    does({"task", "110", "0"});
}

TEST_F(Changes, LockedDrivesStay) {
    ASSERT_EQ(create(0, {2, 2, 1, 2}), 297U);
    ASSERT_EQ(create(1, {2, 2, 1, 2}, 0, 10), 297U);
    EXPECT_EQ(ct(50, {1}).result(), 11U);
    EXPECT_EQ(ct(17, {1, 0}).result(), 3U);
    // The UIDs are read while both drives exist. The request names both, drive 0 goes, and the
    // reply lists the locked one that is left.
    MultipleDelete both{2, {info(0).uid, info(1).uid}, {2, 2}};
    auto bytes = bytesOf(both);
    auto reply = ct(264, {}, sizeof both, {bytes.begin(), bytes.end()});
    EXPECT_NE(reply.result(), 59U);
    auto left = take<MultipleDelete>(reply.data);
    EXPECT_EQ(left.count, 1U);
    EXPECT_EQ(left.uid[0], info(1).uid);
    // A second word of 1 deletes the drive in spite of its lock, where 0 was answered with 3.
    EXPECT_EQ(ct(17, {1, 1}).result(), 59U);
}

TEST_F(Changes, ADegradedDriveIsRebuiltOnASpare) {
    ASSERT_EQ(create(0, {7, 3, 1, 2}), 297U);
    // Spares are named by slice, the control program's drives by address: slice 6 is the drive at
    // 14.
    ASSERT_EQ(ct(41, {0x80000000, 6}).result(), 82U);
    ct(168, {1});
    events();
    does({"pull", "9"});
    EXPECT_EQ(info(0).onlineState, 0U);
    EXPECT_EQ(take<Partition>(ct(213, {1}, 420).data).dead, 2U);
    // 9 is the address of the pulled drive and 14 that of the spare. The job report at the end
    // shows that the rebuild has begun without a further command.
    EXPECT_EQ(events(2), (std::vector<Words>{{59, 9, 0}, {4, 0, 0}, {7, 0, 18}, {55, 14, 0}, {7, 0, 16}, {0, 102, 0}}));
    does({"time", "60"});
    auto member = take<Partition>(ct(213, {2}, 420).data);
    EXPECT_EQ(member.dead, 0U);
    EXPECT_EQ(member.drive, 6U) << "the spare is the member now";
    auto told = events();
    EXPECT_EQ(std::vector<Words>(told.end() - 2, told.end()), (std::vector<Words>{{12, 0}, {4, 0}}));
}

TEST_F(Changes, ASpareThatIsRebuiltInItsOwnPlaceIsSpent) {
    ASSERT_EQ(create(0, {7, 3, 1, 2}), 297U);
    does({"fail", "9"});
    does({"insert", "9"});
    // Slice 1 is the drive at address 9, the failed member's own place, filled again by the insert
    // before.
    ASSERT_EQ(ct(41, {0x80000000, 1}).result(), 82U);
    ct(168, {1});
    // Looks into the controller's state directly. No time has passed, so the spare mark goes as
    // soon as the rebuild starts, not at its end.
    EXPECT_FALSE(uvosim::controller().drive[1].spare());
}

// Whatever kept a degraded drive from its rebuild: the rebuild begins once that is over.
TEST_F(Changes, ARebuildWaitsForOtherTasksAndFollowsAFailedOne) {
    // Method 2 starts a build, which keeps the drive busy when its member fails below.
    ASSERT_EQ(create(0, {7, 3, 1, 2}, 2), 297U);
    for (u32 spare : {6U, 7U}) ASSERT_EQ(ct(41, {0x80000000, spare}).result(), 82U);
    ct(168, {1});
    does({"fail", "9"});
    events();
    does({"time", "60"}); // the build ends
    EXPECT_EQ(events().back(), (Words{0, 102, 0}));
    does({"pull", "14"}); // the first spare, in the middle of its rebuild
    const auto told = events();
    EXPECT_EQ(std::ranges::count(told, Words{0, 4, 0}), 1) << "the rebuild failed";
    // Another job has started at 0 after the failure, this time on slice 7.
    EXPECT_EQ(told.back(), (Words{0, 102, 0}));
    does({"time", "60"});
    EXPECT_EQ(take<Partition>(ct(213, {2}, 420).data).drive, 7U) << "the second spare";
}

TEST_F(Changes, ADriveIsExchangedInItsBay) {
    // Asks again at each call, so old keeps the record of the first drive after the exchange.
    const auto device = [&] { return take<QORIO_PHYDEV_INFO_S>(ct(248, {9}, 440).data); };
    ASSERT_EQ(create(0, {3, 2, 1, 1}), 297U);
    const auto old = device();
    EXPECT_THROW(does({"insert", "9", "sas"}), std::runtime_error) << "the old one is still there";
    does({"pull", "9"});
    does({"insert", "9", "sas", "1000000000"});
    const auto fresh = device();
    EXPECT_EQ(fresh.slot, old.slot);
    EXPECT_NE(std::string(fresh.serial), std::string(old.serial));
    EXPECT_EQ(std::uint64_t{fresh.largestPiece}, std::uint64_t{fresh.sliceSize}) << "no member lies on it";
    const auto lost = take<Partition>(ct(213, {2}, 420).data);
    EXPECT_EQ(lost.dead, 2U);
    EXPECT_EQ(lost.deviceHandle, 9U) << "handles are addresses";
    // Both drives have handle 9, so it is the slice number that keeps the new drive from being
    // taken for the lost member.
    EXPECT_NE(lost.drive, fresh.slice);
}

TEST_F(Changes, AMemberIsLostWhenItsDriveBeginsToBeCleared) {
    ASSERT_EQ(create(0, {3, 2, 1, 1}), 297U);
    does({"task", "2", "9"});
    // No time has passed: the member is lost at the start of the task, while the drive becomes
    // usable again at its end.
    EXPECT_EQ(take<Partition>(ct(213, {2}, 420).data).dead, 2U);
    EXPECT_EQ(create(1, {2, 1, 1, 1}, 0, 9), 219U) << "not ready for use yet";
    does({"time", "60"});
    EXPECT_EQ(create(1, {2, 1, 1, 1}, 0, 9), 297U);
}

TEST_F(Changes, TasksFailWithTheirDriveAndByHand) {
    does({"task", "3", "9"});
    // Cuts four characters off the front here and one off the end below, which leaves the job's ID
    // for failtask.
    const std::string job = does({"task", "3", "10"}).substr(4);
    events();
    // Fails the task on 9; the one on 10 goes on and is ended by hand, with the same report.
    does({"pull", "9"});
    EXPECT_EQ(events().back(), (Words{0, 4, 0}));
    does({"failtask", job.substr(0, job.size() - 1)});
    EXPECT_EQ(events().back(), (Words{0, 4, 0}));
    EXPECT_EQ(fib(700, {100}).fib.size, 40) << "none is left";
}

TEST_F(Changes, The33rdTaskIsRefused) {
    ASSERT_EQ(create(0, {3, 2, 1, 1}), 297U);
    // Fills the task table from a drive that belongs to no logical drive, so that the refusals
    // below come from the lack of a free task.
    for (int i = 0; i < 32; ++i) does({"task", "3", "15"});
    EXPECT_THROW(does({"task", "3", "15"}), std::runtime_error);
    EXPECT_EQ(ct(61, {0}).result(), 166U);
    EXPECT_EQ(ct(59, {0, 0xFFFFFFFF}).result(), 161U);
    // Method 2 needs a task. The creation must be refused as a whole and not leave a drive without
    // its build.
    EXPECT_EQ(create(1, {7, 3, 1, 2}, 2, 10), 219U);
    EXPECT_EQ(ct(229, {0}, 264).at(4), 1U) << "nothing was made";
}

TEST_F(Changes, TheHostSeesAClearedDriveAgain) {
    ASSERT_EQ(create(0, {3, 2, 1, 1}), 297U);
    // Asks about the first disk through the host's own call, not through a controller command.
    const auto deleted = [&] {
        UvoQueryDisk disk{};
        EXPECT_EQ(ioctl(file, FSACTL_QUERY_DISK, &disk), 0);
        return disk.deleted;
    };
    UvoDeleteDisk disk{0, 0};
    EXPECT_EQ(ct(59, {0, 0xFFFFFFFF}).result(), 159U);
    EXPECT_EQ(ioctl(file, FSACTL_DELETE_DISK, &disk), 0);
    EXPECT_TRUE(deleted());
    // The end of the clearing job brings the disk back; the host does nothing more for it.
    does({"time", "60"});
    EXPECT_FALSE(deleted());
}

TEST_F(Changes, ADriveCanBreakInSilence) {
    ASSERT_EQ(create(0, {3, 2, 1, 1}), 297U);
    events();
    does({"fail", "9", "silent"});
    EXPECT_TRUE(events().empty());
    // Nothing was told, but asking for the member shows the loss.
    EXPECT_EQ(take<Partition>(ct(213, {2}, 420).data).dead, 2U);
}

TEST_F(Changes, TooManyDeadMembersTakeADriveOffline) {
    // Two legs of two: targets 8 and 9 form the first, 10 and 11 the second. Losing both of one
    // leg takes that leg down and the top drive with it.
    ASSERT_EQ(create(0, {4, 4, 2, 2}), 297U);
    does({"fail", "8"});
    EXPECT_EQ(ct(229, {1}, 264).at(4), 0U) << "each pair bears one";
    does({"pull", "9"});
    EXPECT_EQ(ct(229, {1}, 264).at(4), 2U) << "the leg and its top drive";
    EXPECT_EQ(info(0, true).raidType, 10U) << "offline records have the classic numbers";
    EXPECT_EQ(ct(178, {0}, 1152).result(), 3U) << "the classic view keeps it";
}

TEST_F(Changes, ChannelsLoseWhatTheyDoNotFetch) {
    // 1023 waiting notifications still fit; the 1024 below are one too many and spoil the channel.
    for (int i = 0; i < 1023; ++i) does({"event", "48"});
    EXPECT_EQ(events().size(), 1023U);
    for (int i = 0; i < 1024; ++i) does({"event", "48"});
    _FIB fib;
    // Read by hand, because events expects EAGAIN at the end and a spoiled channel gives EINVAL.
    // It must still be closed, which works once.
    UvoNextFib next{channel, 0, &fib};
    EXPECT_EQ(ioctl(file, FSACTL_GET_NEXT_ADAPTER_FIB, &next), -1);
    EXPECT_EQ(errno, EINVAL);
    EXPECT_EQ(ioctl(file, FSACTL_CLOSE_GET_ADAPTER_FIB, channel), 0);
    EXPECT_EQ(ioctl(file, FSACTL_CLOSE_GET_ADAPTER_FIB, channel), -1);
}

// A process that is killed in the middle of a command leaves the state from before it, and no lock.
TEST_F(Changes, SurvivesAKilledProcess) {
    ASSERT_EQ(create(0, {8, 12, 2, 10}), 297U);
    pid_t child = fork();
    if (child == 0) {
        auto& c = uvosim::controller();
        uvosim::Held held(c);
        uvosim::willChange(c);
        uvosim::destroy(c, 0);
        // SIGKILL cannot be caught, so no destructor runs: the child does not release held, and
        // destroy has already altered the state.
        kill(getpid(), SIGKILL);
    }
    // Without this wait the checks could run before the child has changed anything.
    waitpid(child, nullptr, 0);
    EXPECT_EQ(ct(229, {0}, 264).at(4), 3U);
    // One entry remains after the deletion, so the drive had 14: its 12 members and two more.
    EXPECT_EQ(ct(2).result(), 15U);
    EXPECT_EQ(ct(17, {0}).result(), 59U);
    EXPECT_EQ(ct(2).result(), 1U);
}

} // namespace
