/*
 * Changes logical drives of the simulated controller through the API: small operations, reshaping,
 * splitting and joining, forcing online, swapping numbers, and creation with the classic command
 * set. A test brings the controller into some state by control words or calls, then compares the
 * returned status, the requests that were sent and the controller's own tables. Those tables are
 * shared by all handles, whereas a handle works from a snapshot, so many steps need a reopen
 * before the next call can see the last change. Jobs such as filling a mirror or reshaping are
 * brought to their end by moving the simulated time on.
 */
#include <gmock/gmock.h>

#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/logical/container.h"
#include "tests/api/NewDrive.h"
#include "tests/inuse/Faults.h"

using testing::ElementsAre;

namespace {

class ReshapeTest : public SimulatedHost {
protected:
    explicit ReshapeTest(const std::string& preset = "modern") : SimulatedHost(preset) {}

    static uvosim::LogDev& drive(std::uint32_t number) { return uvosim::controller().ld[number]; }
    // The uid is read from the controller itself, so the id is current even when the handle's
    // snapshot is older.
    tag_RIR_CONTAINER idOf(std::uint32_t number) const { return {number, drive(number).info.uid, context().serial()}; }
    std::uint32_t does(std::uint32_t number, std::uint32_t function, void* argument = nullptr) const {
        auto id = idOf(number);
        return RirContainer(handle, &id, function, argument);
    }
    using SimulatedHost::does;
    static std::vector<RIR_STORAGE_DEVICE> devices(std::initializer_list<std::uint32_t> targets) {
        std::vector<RIR_STORAGE_DEVICE> list;
        for (const std::uint32_t target : targets) list.push_back(spaceAt(target, 0, 0).device);
        return list;
    }
    // With `add` set, `list` names drives to be added to the present ones. Without it, a volume on
    // 14 becomes a mirror with {14, 15} as well as with {15}. A `size` of 0 asks for no other
    // capacity; otherwise it is the share of one member in bytes.
    struct Morph {
        std::uint32_t type;
        std::vector<RIR_STORAGE_DEVICE> list = {};
        std::uint32_t stripe = 0;
        std::uint64_t size = 0;
        int add = 0;
    };
    std::uint32_t morph(std::uint32_t number, const Morph& m) const {
        const auto id = idOf(number);
        return RirMorphContainer(handle, &id, m.type, std::uint32_t(m.list.size()), m.list.data(), m.stripe, m.size, m.add, 0);
    }
    // The targets of the drives that a logical drive lies on.
    static std::vector<std::uint32_t> targetsOf(std::uint32_t number) {
        std::vector<std::uint32_t> targets;
        const auto& c = uvosim::controller();
        for (const auto& s : c.seg) {
            if (s.inUse && !s.leg && s.number == number) targets.push_back(c.drive[s.source].info.target);
        }
        std::ranges::sort(targets);
        return targets;
    }
};

} // namespace

TEST_F(ReshapeTest, SmallOperationsOnOneDrive) {
    std::uint32_t delay = 100, tooLong = 101;
    tag_RIR_CONTAINER free{5, 0, 0}, taken{2, 0, 0};
    std::uint16_t flags = 0x30, lower = 0x10;
    char name[] = "a longer name than fits";
    struct Case {
        std::uint32_t number, function;
        void* argument;
        std::uint32_t status;
    };
    // The rows build on one another and must keep their order. Function 21 on drive 1 is refused
    // with 42 after function 0 and accepted after function 1, and drive 0 moves to number 5 after
    // its priority, name and flags were set, since number 2 is taken.
    for (const Case& one : {Case{0, 4, &delay, 1}, {0, 4, &tooLong, 226}, {9, 4, &delay, 11},    {0, 22, name, 1},     {63, 22, name, 142},
                            {0, 19, &flags, 1},    {0, 20, &lower, 1},    {1, 0, nullptr, 1},    {1, 21, nullptr, 42}, {1, 1, nullptr, 1},
                            {1, 21, nullptr, 1},   {1, 29, nullptr, 145}, {1, 26, nullptr, 405}, {9, 21, nullptr, 11}, {2, 2, nullptr, 1},
                            {2, 29, nullptr, 143}, {0, 14, &taken, 23},   {0, 14, &free, 1},     {2, 14, nullptr, 7},  {2, 17, nullptr, 66},
                            {2, 24, nullptr, 92},  {2, 31, nullptr, 92}}) {
        EXPECT_EQ(does(one.number, one.function, one.argument), one.status) << one.number << ", " << one.function;
    }
    EXPECT_FALSE(drive(0).use);
    EXPECT_EQ(drive(5).info.taskPriority, 100U);
    EXPECT_EQ(std::string(drive(5).info.name, 16), "a longer name th");
    // Function 19 raises 0x30 and function 20 lowers 0x10, which leaves 0x20. The settings are
    // looked up at number 5 because they moved with the drive.
    EXPECT_EQ(drive(5).userFlags, 0x20);
    EXPECT_EQ(drive(1).info.flags1 & 2, 0U);
    EXPECT_EQ(drive(2).info.flags1 & 1, 1U);
}

TEST_F(ReshapeTest, ADriveWithADeadMemberIsRevivedButNotScrubbed) {
    SimulatedHost::does({"fail", "10"});
    // No handle is opened anew in this test, so each call has to notice what happened to the
    // members. Function 26, which a healthy drive answers with 405, is accepted once the failed
    // member is back.
    EXPECT_EQ(does(1, 21), 526U);
    SimulatedHost::does({"insert", "10"});
    EXPECT_EQ(does(1, 26), 1U);
    EXPECT_EQ(does(1, 21), 1U);
}

TEST_F(ReshapeTest, ANewMemberIsTakenAtOnce) {
    SimulatedHost::does({"set", "late", "on"});
    const auto added = devices({14});
    ASSERT_EQ(morph(1, {.type = 45, .list = added, .add = 1}), 1U);
    // The same handle must already count drive 14 as a member, without a reopen; 137 is the
    // refusal for a drive that a logical drive uses.
    EXPECT_EQ(RirInitStorageDeviceForRir(handle, 1, added.data(), 0), 137U);
}

TEST_F(ReshapeTest, ANewNumberIsShownAtOnce) {
    SimulatedHost::does({"set", "late", "on"});
    const auto id = idOf(2);
    ASSERT_EQ(RirContainerSwapDrives(handle, &id), 1U);
    EXPECT_EQ(uidAt(context(), 0), id.uid);
}

TEST_F(ReshapeTest, ADriveGrowsAndChangesItsLevel) {
    const std::uint64_t before = drive(1).info.numBlocks;
    ASSERT_EQ(morph(1, {.type = 45, .list = devices({14}), .add = 1}), 1U); // RAID 5 to RAID 6
    SimulatedHost::does({"time", "61"});
    reopen();
    EXPECT_THAT(targetsOf(1), ElementsAre(10, 11, 12, 14));
    EXPECT_EQ(infoOf(context(), idOf(1)).type, 45U);
    // Three members of RAID 5 and four of RAID 6 both leave two for data, so the new level alone
    // does not change the capacity.
    EXPECT_EQ(std::uint64_t{drive(1).info.numBlocks}, before);

    ASSERT_EQ(morph(1, {.type = 45, .size = before / 2 * 512 + (std::uint64_t{1} << 30)}), 1U); // of one member
    SimulatedHost::does({"time", "61"});
    // The size above is one member's share, 1 GiB or 2097152 blocks more than before. Two members'
    // worth is data, so the logical drive grows by twice that.
    EXPECT_EQ(std::uint64_t{drive(1).info.numBlocks}, before + 2 * 2097152);
}

TEST_F(ReshapeTest, TheOldFormStaysHiddenAlsoWhenNothingTellsWhatItIs) {
    ASSERT_EQ(morph(1, {.type = 45, .list = devices({14}), .add = 1}), 1U);
    failFor(CT_GET_LOGDEV_INFO, 1); // the new form, which names the old one
    reopen();
    EXPECT_EQ(RirPauseResumeIo(handle, 0), 1U);
    FailingDriver::answers = nullptr;
    EXPECT_TRUE(sent(500, CT_MOVE_CONTAINER).empty());
}

TEST_F(ReshapeTest, RefusedChangesSendNothing) {
    struct Case {
        Morph morph;
        std::uint32_t status;
    };
    // 48 KiB is not a power of two. With a stripe of 65536 bytes, or 128 blocks, the size of
    // 1000001 blocks is no whole number of stripes.
    const Case cases[] = {{{.type = 4, .add = 1}, 323},
                          {{.type = 5}, 22},
                          {{.type = 1, .stripe = 64}, 577},
                          {{.type = 4, .stripe = 48 * 1024}, 26},
                          {{.type = 4, .stripe = 65536, .size = 1000000 * 512 + 512}, 26},
                          {{.type = 4, .list = devices({77}), .add = 1}, 12}};
    for (const Case& one : cases) EXPECT_EQ(morph(1, one.morph), one.status) << one.morph.type;
    EXPECT_TRUE(sent(500, CT_GEN_MORPH64).empty());
}

TEST_F(ReshapeTest, AFullPartitionTableTakesNoFurtherLevel) {
    context().mostPartitions = 1;
    for (const std::uint32_t function : {9U, 18U}) EXPECT_EQ(does(0, function), 528U) << function;
    // The limit was lowered in the context of the old handle, so the new one is not bound by it.
    reopen();
    for (const std::uint32_t function : {9U, 18U}) EXPECT_NE(does(0, function), 528U) << function;
}

TEST_F(ReshapeTest, WhatTheCommandCannotSayIsNotCutToFit) {
    // 262 is 256 + 6, and slice 6 is target 14. Cut to one byte, the request for drive 15 would
    // quietly take drive 14.
    answers("500/2/154", "w2=262");                // a slice whose low byte names drive 14
    context().info.rirSupportedOptions2 &= ~0x10U; // sizes of 32 bits
    EXPECT_EQ(morph(1, {.type = 4, .list = devices({15}), .add = 1}), 7U);
    // This is 2^32 blocks, one more than 32 bits can hold; cut to fit, it would become 0.
    EXPECT_EQ(morph(1, {.type = 4, .size = std::uint64_t{512} << 32}), 7U);
    EXPECT_TRUE(sent(500, CT_GEN_MORPH).empty());
}

TEST_F(ReshapeTest, AVolumeBecomesAMirrorAndTwoVolumes) {
    ASSERT_EQ((NewDrive{.type = 1, .members = {spaceAt(14, 128, 204800)}}).create(handle), 1U);
    reopen();
    EXPECT_EQ(morph(3, {.type = 1, .list = devices({14, 15})}), 1U);
    EXPECT_THAT(targetsOf(3), ElementsAre(14, 15));
    SimulatedHost::does({"time", "61"});
    reopen();
    EXPECT_EQ(morph(3, {.type = 3}), 1U);
    EXPECT_THAT(targetsOf(3), ElementsAre(14));

    reopen();
    ASSERT_EQ(morph(3, {.type = 1, .list = devices({15})}), 1U);
    // A uid and a serial of 0 are accepted, and the successful call fills in the real ones, as the
    // comparison with `idOf(3)` below shows. The first half keeps number 3 and the second gets 4,
    // the next free one.
    tag_RIR_CONTAINER id{3, 0, 0}, second{};
    EXPECT_EQ(RirMirror(handle, 1, &id, nullptr), 7U);
    EXPECT_EQ(RirMirror(handle, 2, &id, &second), 30U);
    EXPECT_EQ(RirMirror(handle, 1, &id, &second), 54U) << "the second half is not filled yet";
    SimulatedHost::does({"time", "61"});
    reopen();
    EXPECT_EQ(RirMirror(handle, 1, &id, &second), 1U);
    EXPECT_EQ(id, idOf(3));
    EXPECT_EQ(second, idOf(4));
    EXPECT_THAT(targetsOf(3), ElementsAre(14));
    EXPECT_THAT(targetsOf(4), ElementsAre(15));

    const auto more = spaceAt(15, 1048576, 65536);
    context().mostPartitions = 1;
    EXPECT_EQ(RirGrowPrimaryVolumeSet(handle, &second, &more, 0, 512), 528U);
    reopen();
    EXPECT_EQ(RirGrowPrimaryVolumeSet(handle, &second, &more, 0, 512), 1U);
    EXPECT_EQ(std::uint64_t{drive(4).info.numBlocks}, 204800U + 65536U);
}

TEST_F(ReshapeTest, LogicalDrivesBecomeMembersOfAnother) {
    NewDrive mirror{.type = 3, .members = {spaceAt(14, 128, 204800), spaceAt(15, 128, 204800)}};
    tag_RIR_CONTAINER sources[2], made{};
    ASSERT_EQ(mirror.create(handle, &sources[0]), 1U);
    // The second mirror starts where the first one ends, at block 128 + 204800 = 204928, so both
    // fit on the same two drives.
    for (auto& member : mirror.members) member.start += member.size;
    ASSERT_EQ(mirror.create(handle, &sources[1]), 1U);
    reopen();
    const auto create = [&](std::uint32_t type, std::span<const tag_RIR_CONTAINER> list) {
        return RirCreateSecondaryContainer(handle, &made, type, "both", std::uint32_t(list.size()), list.data(), 65536, 0, 1);
    };
    const tag_RIR_CONTAINER unequal[] = {sources[0], idOf(0)}, unlike[] = {sources[0], idOf(1)};
    EXPECT_EQ(create(2, unequal), 25U);
    EXPECT_EQ(create(3, unlike), 421U);
    EXPECT_EQ(create(4, sources), 22U);
    EXPECT_EQ(create(2, {}), 7U);
    SimulatedHost::does({"open", "4", "on"});
    EXPECT_EQ(create(2, sources), 547U);
    EXPECT_TRUE(sent(500, CT_MOVE_CONTAINER).empty());
    SimulatedHost::does({"open", "4", "off"});

    ASSERT_EQ(create(2, sources), 1U);
    // The sources move to other numbers, which frees 3 for the joined drive. Since their numbers
    // change, the members are compared by uid below.
    EXPECT_EQ(made.number, 3U);
    reopen();
    const auto info = infoOf(context(), made);
    EXPECT_EQ(info.type, 13U);
    EXPECT_EQ(std::uint64_t{info.capacity}, 2U * 204800 * 512);
    EXPECT_EQ(std::string(info.name), "both");
    EXPECT_EQ(info.members[0].container().uid, sources[0].uid);
    EXPECT_EQ(info.members[1].container().uid, sources[1].uid);
}

// Another client acts before any request of a change, up to the one that carries it out.
TEST_F(ReshapeTest, WhatTookANumberMeanwhileIsLeftAlone) {
    constexpr std::uint32_t theirs = 0x7777, clear = 29;
    NewDrive mirror{.type = 3, .members = {spaceAt(14, 128, 204800), spaceAt(15, 128, 204800)}};
    tag_RIR_CONTAINER sources[2], made{};
    ASSERT_EQ(mirror.create(handle, &sources[0]), 1U);
    for (auto& member : mirror.members) member.start += member.size;
    ASSERT_EQ(mirror.create(handle, &sources[1]), 1U);
    SimulatedHost::does({"time", "100000"});

    const auto takeTheSecond = [] { drive(4).info.uid = theirs; };
    // Acts only while number 3 is free, which happens once a join has moved its first source away,
    // and puts a drive there that is no part of another one.
    const auto takeAFreedNumber = [] {
        if (drive(3).use) return;
        drive(3) = {};
        drive(3).use = uvosim::LogDev::used;
        drive(3).top = uvosim::none;
        drive(3).info.uid = theirs;
    };
    const auto join = [&] { return RirCreateSecondaryContainer(handle, &made, 3, "both", 2, sources, 65536, 0, 1); };
    const auto add = devices({16});
    const struct {
        const char* name;
        Ct command;
        std::function<RIR_STATUS()> change;
        std::function<void()> meanwhile;
    } cases[] = {
        {"clear", CT_ZERO_CONTAINER_SPACE, [&] { return RirContainer(handle, &sources[1], clear, nullptr); }, takeTheSecond},
        {"reshape", CT_GEN_MORPH64, [&] { return RirMorphContainer(handle, &sources[1], 4, 1, add.data(), 0, 0, 1, 512); }, takeTheSecond},
        {"join", CT_MOVE_CONTAINER, join, takeTheSecond},
        {"join, and its way back is closed", CT_CREATE_VOLUME_SET, join, takeAFreedNumber},
    };
    const auto start = std::make_unique<uvosim::State>(uvosim::controller());
    for (const auto& one : cases) {
        const auto restore = [&] {
            // The handle is opened after the state is put back: its snapshot and `seen`, from
            // which the requests are counted, would otherwise belong to the run before.
            static_cast<uvosim::State&>(uvosim::controller()) = *start;
            reopen();
        };
        restore();
        ASSERT_EQ(one.change(), 1U) << one.name;
        // The first run is undisturbed and shows how many requests precede the deciding one. With
        // `seen` at 100 and the command at 115, `last` is 14 and k goes from 0 to 13; with `last`
        // at 30 it goes from 10 to 29. The min keeps the unsigned subtraction from passing below
        // 0.
        const std::uint64_t last = sent(500, one.command).back().number - seen - 1;
        for (std::uint64_t k = last - std::min<std::uint64_t>(last, 20); k < last; ++k) {
            SCOPED_TRACE(testing::Message() << one.name << ", request " << k);
            restore();
            FailingDriver::fails = [&] {
                if (uvosim::controller().requests - seen == k) one.meanwhile();
                return false;
            };
            const RIR_STATUS status = one.change();
            FailingDriver::fails = nullptr;
            const auto taken =
                std::ranges::find_if(uvosim::controller().ld, [](const auto& ld) { return ld.use && ld.info.uid == theirs; });
            if (taken == std::end(uvosim::controller().ld)) continue; // no number was free
            EXPECT_NE(status, 1U);
            EXPECT_EQ(taken->top, uvosim::none);
            EXPECT_TRUE(sent(500, CT_ZERO_CONTAINER_SPACE).empty() && sent(500, CT_GEN_MORPH64).empty());
            // The host does not see numbers from `hostVisible` on. A drive there that belongs to
            // no other one could not be used any more, so a join that stops halfway has to bring
            // its sources back.
            for (std::uint32_t n = uvosim::hostVisible; n < uvosim::logDevCount; ++n)
                EXPECT_FALSE(drive(n).use && drive(n).top == uvosim::none) << n << " is out of reach";
            if (HasFailure()) return;
        }
    }
}

TEST_F(ReshapeTest, AFailedDriveIsForcedOnlineAndNumbersAreSwapped) {
    auto id = idOf(1);
    EXPECT_EQ(RirContainerForceOnline(handle, &id, 0, 0), 7U);
    EXPECT_EQ(RirContainerForceOnline(handle, &id, 1, 0), 616U) << "it is online";
    SimulatedHost::does({"fail", "10"});
    SimulatedHost::does({"fail", "11"});
    EXPECT_EQ(RirContainerForceOnline(handle, &id, 1, 0), 613U) << "the handle is older than the change";
    // 0 is an ordinary value of the age and must not be taken for an unknown one.
    uvosim::controller().age = 0; // the age may begin there
    reopen();
    EXPECT_EQ(RirContainerForceOnline(handle, &id, 1, 0), 1U);
    EXPECT_EQ(drive(1).info.onlineState, 0U);

    const auto first = idOf(0), second = idOf(2);
    for (const char* one : {"0", "2"}) {
        SimulatedHost::does({"open", one, "on"});
        EXPECT_EQ(RirContainerSwapDrives(handle, &second), 547U) << "the host knows them by their numbers";
        SimulatedHost::does({"open", one, "off"});
    }
    const auto leg = idOf(63);
    EXPECT_EQ(RirContainerSwapDrives(handle, &leg), 173U) << "it is part of another one";
    EXPECT_EQ(RirContainerSwapDrives(handle, &second), 1U);
    EXPECT_EQ(drive(0).info.uid, second.uid);
    EXPECT_EQ(drive(2).info.uid, first.uid);
}

// ---- The classic command set ----

class ClassicCreationTest : public ReshapeTest {
protected:
    ClassicCreationTest() : ReshapeTest("empty") {}

    // `status` is the expected answer, while `level` and `blocks` are compared after a success
    // only. A `legSize` other than 0 selects RirCreateRAID60.
    struct Case {
        std::uint32_t type, members, status, level = 0;
        std::uint64_t blocks = 0;
        std::uint32_t legSize = 0;
    };
    std::uint32_t create(const Case& one, tag_RIR_CONTAINER& id) const {
        std::vector<RIR_STORAGE_DEVICE_SPACE> members;
        // Twelve drives from target 8 on take one member each, and further members go behind the
        // first ones: the one with i = 16 lies on target 12 from block 1048704 on.
        for (std::uint32_t i = 0; i < one.members; ++i) members.push_back(spaceAt(8 + i % 12, 128 + i / 12 * 1048576, 1048576));
        if (one.legSize != 0) {
            return RirCreateRAID60(handle, &id, one.type, "old", one.legSize, one.members, members.data(), 64, nullptr, 512, 0, 1);
        }
        return RirCreatePrimaryContainer(handle, &id, one.type, "old", one.members, members.data(), 64, nullptr, 512, 0, 1);
    }
};

TEST_F(ClassicCreationTest, EachLayoutOrItsRefusal) {
    constexpr std::uint64_t F = 1048576;
    // F is the size of one member in blocks. Six members of type 26 form two legs of three, and
    // each leg gives up one member to parity, which leaves 4 * F. Eight in legs of four leave 6 *
    // F.
    for (const Case& one : {Case{3, 3, 1, 1, 3 * F},
                            {28, 2, 1, 3, F},
                            {1, 3, 521},
                            {2, 4, 1, 2, 4 * F},
                            {7, 3, 1, 7, 2 * F},
                            {4, 2, 211},
                            {7, 17, 24}, // its record has room for 16
                            {36, 4, 1, 9, 2 * F},
                            {36, 3, 90},
                            {13, 6, 1, 4, 3 * F},
                            {13, 5, 523},
                            {42, 3, 1, 5, 3 * F / 2},
                            {47, 5, 1, 13, 3 * F},
                            {26, 6, 1, 8, 4 * F},
                            {26, 8, 543},
                            {26, 8, 1, 8, 6 * F, 4},
                            {27, 8, 543, 0, 0, 5},
                            {50, 8, 608, 0, 0, 3},
                            {33, 4, 1, 0, 2 * F},
                            {15, 3, 524},
                            {5, 3, 22}}) {
        SCOPED_TRACE(testing::Message() << "type " << one.type << ", " << one.members << " members");
        const auto before = uvosim::controller().age;
        tag_RIR_CONTAINER id{};
        ASSERT_EQ(create(one, id), one.status);
        if (one.status != 1) {
            EXPECT_EQ(uvosim::controller().age, before);
            continue;
        }
        const auto& info = drive(id.number).info;
        // These three types end up at the far end of the numbers, where the legs of other drives
        // are found, too, instead of at the first free number.
        EXPECT_EQ(id.number, one.type == 28 || one.type == 7 || one.type == 36 ? 63U : 0U);
        EXPECT_EQ(info.raidType, one.level);
        EXPECT_EQ(std::uint64_t{info.numBlocks}, one.blocks);
        EXPECT_EQ(std::string(info.name), "old");
        reopen();
        // Function 13 deletes the drive again, so that the next row finds number 0 and the same
        // blocks free.
        EXPECT_EQ(does(id.number, 13), 1U);
    }
}

TEST_F(ClassicCreationTest, MembersThatTheRecordCannotSayAreNotCutToFit) {
    SimulatedHost::does({"insert", "20", "sas", "9000000000"});
    SimulatedHost::does({"kind", "20", "6"});
    reopen();
    tag_RIR_CONTAINER id{};
    // A size and a start of 2^32 blocks are each one more than a field of 32 bits holds. The drive
    // inserted above has room for either space, so the refusal is not for lack of it.
    for (const auto& member : {spaceAt(20, 128, 1ULL << 32), spaceAt(20, 1ULL << 32, 1048576)})
        EXPECT_EQ(RirCreatePrimaryContainer(handle, &id, 3, "", 1, &member, 0, nullptr, 512, 0, 1), 7U);
}

TEST_F(ClassicCreationTest, CachesAreSetWithoutASnapshot) {
    SimulatedHost::does({"words", "0x000D8A00", "0x0423A79D", "0x21028064"}); // no newer command set
    reopen();
    const tag_RIR_CONTAINER_PARAMS cache{1, 1, 0, 0};
    const auto member = spaceAt(8, 128, 1048576);
    tag_RIR_CONTAINER id{};
    EXPECT_EQ(RirCreatePrimaryContainer(handle, &id, 3, "old", 1, &member, 0, &cache, 512, 0, 1), 1U);
    EXPECT_EQ(drive(id.number).info.writeCacheSetting, 1U);
}

TEST_F(ClassicCreationTest, FirmwareThatRefusesTheRecordGetsTheOlderOne) {
    tag_RIR_CONTAINER id{};
    answers("500/2/221", "w2=389");
    EXPECT_EQ(create({13, 6, 1}, id), 610U) << "the drives carry obsolete metadata";
    does({"override", "clear"});
    // The 389 in word 2 ended the creation, whereas this refusal in word 0 makes it go on with the
    // older record. The log is not reset in between, so the single old request counted below also
    // shows that the first attempt sent none.
    answers("500/2/221", "w0=10004");
    ASSERT_EQ(create({13, 6, 1}, id), 1U);
    EXPECT_EQ(drive(0).info.raidType, 4U);
    EXPECT_EQ(targetsOf(63).size(), 2U);
    EXPECT_EQ(sent(500, CT_CREATE_CONTAINER_OLD).size(), 1U);
}
