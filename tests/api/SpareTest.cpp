// Hot spares of the simulated controller: dedicated, global and candidate ones.
#include "tests/api/SimulatedHost.h"

namespace {
// These are the operations of RirFailoverSpace, whose values have to stay as they are. 6 is left
// out on purpose of the numbering: sent as an operation, it is refused with 29.
enum : std::uint32_t {
    addDedicated,
    removeDedicated,
    listDedicated,
    addGlobal,
    removeGlobal,
    listGlobal,
    markCandidate = 7,
    clearCandidate
};
constexpr std::uint32_t serial = 0x00C0FFEE;
constexpr tag_RIR_CONTAINER raid5{1, 0, serial};

RIR_STORAGE_DEVICE at(std::uint32_t target) {
    RIR_STORAGE_DEVICE device;
    device.target = target;
    return device;
}

class Spares : public SimulatedHost {
protected:
    RIR_STATUS change(std::uint32_t operation, std::vector<std::uint32_t> targets, const tag_RIR_CONTAINER* container = nullptr) {
        std::vector<RIR_STORAGE_DEVICE> devices;
        for (const std::uint32_t target : targets) devices.push_back(at(target));
        auto count = std::uint32_t(devices.size());
        return RirFailoverSpace(handle, container, operation, &count, devices.data());
    }
    // Targets of the listed spares, with a new handle for the snapshot's sake.
    std::vector<std::uint32_t> list(std::uint32_t operation, const tag_RIR_CONTAINER* container = nullptr) {
        // Reopening also resets what `sent` and `log` look at, and the new handle may write,
        // whatever the old one was allowed to do.
        reopen();
        RIR_STORAGE_DEVICE devices[64];
        std::uint32_t count = 64;
        EXPECT_EQ(RirFailoverSpace(handle, container, operation, &count, devices), 1U);
        std::vector<std::uint32_t> targets;
        for (std::uint32_t i = 0; i < count; ++i) targets.push_back(devices[i].target);
        return targets;
    }
};
using Targets = std::vector<std::uint32_t>;

class ClassicSpares : public Spares {
protected:
    ClassicSpares() {
        // The base class has already opened a handle under the newer command set, so it has to be
        // replaced after the words change.
        does({"words", "0x000D8A00", "0x0423A79D", "0x21028064"}); // without the newer command set
        reopen();
    }
};

TEST_F(Spares, AreAddedListedAndRemoved) {
    EXPECT_EQ(list(listGlobal), Targets{13});
    EXPECT_EQ(change(addGlobal, {14, 15}), 1U);
    EXPECT_EQ(list(listGlobal), (Targets{13, 14, 15}));
    EXPECT_EQ(change(removeGlobal, {13, 14}), 1U);
    EXPECT_EQ(list(listGlobal), Targets{15});

    EXPECT_EQ(change(addDedicated, {13, 14}, &raid5), 1U);
    EXPECT_EQ(list(listDedicated, &raid5), (Targets{13, 14}));
    EXPECT_EQ(list(listGlobal), Targets{15});
    // 15 is a global spare and not one of this logical drive, so the request is refused as a whole
    // and 13 stays.
    EXPECT_EQ(change(removeDedicated, {13, 15}, &raid5), 553U);
    EXPECT_EQ(list(listDedicated, &raid5), (Targets{13, 14}));
    EXPECT_EQ(change(removeDedicated, {13}, &raid5), 1U);
    EXPECT_EQ(list(listDedicated, &raid5), Targets{14});
}

TEST_F(Spares, OneThatIsGoneIsNotTakenForTheFirstDevice) {
    does({"insert", "0", "sas"}); // its handle is 0, too
    ASSERT_EQ(change(addDedicated, {14}, &raid5), 1U);
    does({"pull", "14"});
    EXPECT_EQ(list(listDedicated, &raid5), Targets());
    answers("500/2/63", "w2=219"); // there is no such slice any more
    EXPECT_EQ(list(listDedicated, &raid5), Targets());
}

TEST_F(Spares, AFailureLeavesAllAsItWas) {
    does({"kind", "15", "0"}); // a raw drive cannot be a spare
    // Of the three, 13 was a spare before, so a change that fails must not leave 14 behind and
    // must not take 13 away either.
    EXPECT_EQ(change(addGlobal, {13, 14, 15}), 49U);
    EXPECT_EQ(list(listGlobal), Targets{13});
    change(addGlobal, {14});
    // The first removal goes through and the second is refused, so 13 has to be made a spare
    // again.
    does({"override", "500/2/42", "skip=1", "w2=3"});
    EXPECT_EQ(change(removeGlobal, {13, 14}), 49U);
    answersAgain();
    EXPECT_EQ(list(listGlobal), (Targets{13, 14}));
}

TEST_F(Spares, ListsSayHowMuchRoomTheyNeed) {
    change(addGlobal, {14, 15});
    change(addDedicated, {14, 15}, &raid5);
    reopen();
    for (const auto& [operation, container, needed] :
         {std::tuple(listGlobal, static_cast<const tag_RIR_CONTAINER*>(nullptr), 3U), {listDedicated, &raid5, 2U}}) {
        RIR_STORAGE_DEVICE one[1];
        std::uint32_t count = 1;
        EXPECT_EQ(RirFailoverSpace(handle, container, operation, &count, one), 5U);
        EXPECT_EQ(count, needed);
    }
    std::uint32_t count = 0;
    // No room at all is a question for the count and succeeds, whereas room for one out of two is
    // answered with 5 above.
    EXPECT_EQ(RirFailoverSpace(handle, &raid5, listDedicated, &count, nullptr), 1U);
    EXPECT_EQ(count, 2U);
}

TEST_F(Spares, WrongRequestsChangeNothing) {
    forget();
    EXPECT_EQ(change(6, {14}), 29U);
    EXPECT_EQ(change(addGlobal, Targets(65, 14)), 7U);
    EXPECT_EQ(change(addGlobal, {77}), 12U);
    // 14 alone would do, but one unfit drive makes the call refuse the whole list before anything
    // is sent, as the log shows below.
    EXPECT_EQ(change(addGlobal, {14, 8}), 137U) << "a logical drive uses it";
    const tag_RIR_CONTAINER known{1, uvosim::controller().ld[1].info.uid, serial};
    answers("500/2/178", "w2=5"); // a snapshot by now, which has no spares on this controller
    EXPECT_EQ(change(addDedicated, {14}, &known), 31U);
    // Has to come before the reopen, which would forget the requests.
    EXPECT_TRUE(sent(500, 41).empty());
    reopen(RIR_ACC_READ_ONLY);
    EXPECT_EQ(change(addGlobal, {14}), 122U);
}

TEST_F(Spares, CandidatesAreMarkedOnTheDrives) {
    // Slice n is target 8 + n, so 6 and 7 below are targets 14 and 15. A byte other than 0 at this
    // place of the metadata is the mark.
    const auto marked = [&](std::uint32_t slice) { return uvosim::controller().drive[slice].metadata[20] != 0; };
    EXPECT_EQ(change(markCandidate, {14, 15}), 1U);
    EXPECT_TRUE(marked(6) && marked(7));
    EXPECT_EQ(change(clearCandidate, {14}), 1U);
    EXPECT_EQ(change(addGlobal, {15}), 1U); // is one now
    EXPECT_FALSE(marked(6) || marked(7));
    EXPECT_EQ(change(markCandidate, {}), 1U);
    // An empty list succeeds and must not fall back on the first drive.
    EXPECT_FALSE(marked(0));
}

TEST_F(ClassicSpares, AreListedByTheFirmware) {
    EXPECT_EQ(change(addGlobal, {14}), 1U);
    EXPECT_EQ(list(listGlobal), (Targets{13, 14}));
    constexpr std::uint32_t clear = 5;
    const RIR_STORAGE_DEVICE spare = at(14);
    EXPECT_EQ(RirStorageDevice2(handle, &spare, clear, nullptr, true), 659U) << "it is not unused any more";
    const tag_RIR_CONTAINER foreign{1, 0, 5};
    EXPECT_EQ(change(addDedicated, {14}, &foreign), 3U);
}

TEST_F(ClassicSpares, ThatAreGoneAreListedLastAndCanBeRemoved) {
    ASSERT_EQ(change(addGlobal, {14, 15}), 1U);
    does({"pull", "13"});
    EXPECT_EQ(list(listGlobal), (Targets{14, 15, 13}));
    RIR_STORAGE_DEVICE devices[3];
    std::uint32_t count = 2;
    // With too little room the call answers 5 and puts the number needed into `count`, which then
    // serves as the room for the second call.
    EXPECT_EQ(RirFailoverSpace(handle, nullptr, listGlobal, &count, devices), 5U);
    ASSERT_EQ(count, 3U);
    EXPECT_EQ(RirFailoverSpace(handle, nullptr, listGlobal, &count, devices), 1U);
    EXPECT_EQ(devices[2], (RIR_STORAGE_DEVICE{.kind = 1, .target = 13, .controllerSerial = serial}));

    // 77 was never there, unlike 13, which is gone but still known as a spare and can be removed.
    EXPECT_EQ(change(removeGlobal, {77}), 12U);
    EXPECT_EQ(change(removeGlobal, {13, 14}), 1U);
    EXPECT_EQ(list(listGlobal), Targets{15});
}

TEST_F(Spares, ThatCannotBeListedAreNotTakenForThoseOfADeletedDrive) {
    std::uint32_t count = 0;
    answers("500/2/43", "w2=219");
    EXPECT_EQ(RirFailoverSpace(handle, &raid5, listDedicated, &count, nullptr), 50U);
    // The first override stays in force, so the listing still fails. The first look at the drive
    // succeeds and a later one finds it deleted, which turns 50 into 11.
    does({"override", "500/2/165", "skip=1", "w2=194"}); // it is deleted between the two commands
    EXPECT_EQ(RirFailoverSpace(handle, &raid5, listDedicated, &count, nullptr), 11U);
}

TEST_F(Spares, NeedNotBeListedForALogicalDriveThatTheyCannotHelp) {
    std::uint32_t count = 1;
    uvosim::controller().ld[1].info.raidType = QORIO_RAID0;
    reopen();
    answers("500/2/43", "w2=219");
    EXPECT_EQ(RirFailoverSpace(handle, &raid5, listDedicated, &count, nullptr), 1U);
    EXPECT_EQ(count, 0U);
    answersAgain();
    // A RAID 0 has no redundancy for a spare to rebuild from, so the firmware's refusal above
    // counts as an empty list. An error of the request itself is still reported.
    answers("500/2/43", "errno=5");
    EXPECT_EQ(RirFailoverSpace(handle, &raid5, listDedicated, &count, nullptr), 479U);
}

TEST_F(Spares, AutomaticFailoverIsASwitch) {
    // Starts at a value that is neither on nor off, so an answer that was not written would show.
    std::uint32_t on = 9;
    EXPECT_EQ(RirSetAutomaticFailover(handle, 1), 1U);
    EXPECT_EQ(RirGetAutomaticFailover(handle, &on), 1U);
    EXPECT_EQ(on, 1U);
}

TEST_F(Spares, PartitionsOfADriveCanBeFailed) {
    // The counts add up over the test, since nothing revives a partition in between.
    const auto failed = [&] { return std::ranges::count_if(uvosim::controller().seg, [](const auto& s) { return s.inUse && s.dead; }); };
    RIR_STORAGE_DEVICE_SPACE space{};
    space.device = at(10);
    space.start = 128 * 512;
    space.size = 524288000ULL * 512;
    EXPECT_EQ(RirFailPartition(handle, 0, &space), 1U);
    EXPECT_EQ(failed(), 1);
    // Without start and size the drive alone has to tell which partition is meant, and just one
    // more is failed.
    space = {};
    space.device = at(8);
    EXPECT_EQ(RirFailPartition(handle, 0, &space), 1U);
    EXPECT_EQ(failed(), 2);
    answers("500/2/15", "w2=133"); // the drive's own table cannot be read
    reopen();
    space.device = at(9);
    EXPECT_EQ(RirFailPartition(handle, 0, &space), 1U);
    EXPECT_EQ(failed(), 3);
    answersAgain();

    for (auto& segment : uvosim::controller().seg) { // a member of more than 2 TiB
        // This is 2^32 + 128 blocks; cut to 32 bits, the size would be 128 and no longer match.
        if (segment.inUse && !segment.leg && segment.source == 16 - 8) segment.blocks = 0x100000080;
    }
    reopen();
    space = {.device = at(16), .start = 128 * 512, .size = 0x100000080ULL * 512};
    EXPECT_EQ(RirFailPartition(handle, 0, &space), 1U);

    uvosim::controller().drive[12 - 8].info.blockSize = 4096;
    reopen();
    // The API counts in bytes, the segment in blocks of its drive. Divided by 512 instead of 4096,
    // this start would be block 1024 and not 128.
    space = {.device = at(12), .start = 128 * 4096, .size = 524288000ULL * 4096};
    EXPECT_EQ(RirFailPartition(handle, 0, &space), 1U);
}
} // namespace
