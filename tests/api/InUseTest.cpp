// Every entry that takes or erases a drive, beside every use that the drive may have got since the caller looked at it.
#include <memory>

#include "tests/api/NewDrive.h"

namespace {

constexpr std::uint32_t target = 16; // an SSD, which fits all uses
// These ids follow from the order in which InUse creates its drives: the mirror first, then the
// volume.
constexpr tag_RIR_CONTAINER mirror{0, 0, 0}, volume{1, 0, 0};

const RIR_STORAGE_DEVICE& drive() {
    static const RIR_STORAGE_DEVICE device = spaceAt(target, 0, 0).device;
    return device;
}
RIR_STATUS makeSpare(void* handle, const tag_RIR_CONTAINER* protectedDrive) {
    std::uint32_t count = 1;
    RIR_STORAGE_DEVICE device = drive();
    // Without a protected drive the spare is a global one, and the kind changes from 0 to 3 with
    // it.
    return RirFailoverSpace(handle, protectedDrive, protectedDrive ? 0 : 3, &count, &device);
}
RIR_STATUS pool(void* handle) {
    const std::uint32_t count = 1;
    return RirStorageDeviceSetCachePool(handle, &drive(), &count, 1);
}
// Template arguments make each variant a plain function, which the tables below can hold as a
// pointer.
template <std::uint32_t Operation, bool OnlyUnused>
RIR_STATUS erase(void* handle) {
    const RIR_STORAGE_DEVICE_PARAMS params{.operation = Operation, .word = 0, .cachePolicy = 0, .password = {}};
    return RirStorageDevice2(handle, &drive(), Operation, &params, OnlyUnused);
}
// With the other half of its mirror gone.
RIR_STATUS failLast(void* handle) {
    constexpr std::uint32_t forceDown = 10;
    // Acts on the simulated controller directly, past the API, so that the drive is the last one
    // with the data before anyone asks to take it down.
    uvosim::failDrive(uvosim::controller(), *uvosim::driveByTarget(uvosim::controller(), target + 1));
    return RirStorageDevice2(handle, &drive(), forceDown, nullptr, 0);
}
RIR_STATUS giveBack(void* handle) {
    std::uint32_t count = 1;
    RIR_STORAGE_DEVICE device = drive();
    return RirInitStorageDeviceSetForRir(handle, 1, 0, &device, &count, 0, 1);
}
template <bool Force>
RIR_STATUS initialise(void* handle) {
    return RirInitStorageDeviceForRir(handle, 1, &drive(), Force);
}
// Starts at 1 << 20 = 1048576, behind the space of the "member" use, which ends at 128 + 204800 =
// 204928. Both fit on the drive, so a refusal is not for want of room.
RIR_STATUS create(void* handle) { return NewDrive{.type = 1, .members = {spaceAt(target, 1 << 20, 204800)}}.create(handle); }

class InUse : public SimulatedHost {
protected:
    InUse() : SimulatedHost("empty") {
        does({"set", "olderpool", "on"});
        does({"prop", "25", "1"}); // the host works on drives that are not prepared
        reopen();
        EXPECT_EQ((NewDrive{.type = 3, .members = {spaceAt(8, 128, 204800), spaceAt(9, 128, 204800)}}.create(handle)), 1U);
        EXPECT_EQ((NewDrive{.type = 1, .members = {spaceAt(10, 128, 204800)}}.create(handle)), 1U);
        does({"time", "100000"});
    }
};

} // namespace

// Runs each entry beside each use. The handle looks at the drive while it is free, a second handle
// then takes it, and the first one, whose knowledge is now old, must still decide by the present
// state.
TEST_F(InUse, DecidesRightBeforeTheCommand) {
    static constexpr struct {
        const char* name;
        RIR_STATUS (*take)(void*);
    } uses[] = {
        {"task", [](void* handle) { return RirStorageDevice2(handle, &drive(), 0, nullptr, 0); }},
        {"member", [](void* handle) { return NewDrive{.type = 1, .members = {spaceAt(target, 128, 204800)}}.create(handle); }},
        {"global spare", [](void* handle) { return makeSpare(handle, nullptr); }},
        {"dedicated spare", [](void* handle) { return makeSpare(handle, &mirror); }},
        {"JBOD", [](void* handle) { return RirCreateJBOD(handle, &drive()); }},
        {"pool", pool},
        {"the host's", giveBack},
    };
    // The expected statuses stand in the order of the uses above, and 1 means that the entry goes
    // ahead. Read down a column for one use: a pool refuses everything with 659 except giving away
    // the connector, while a member leaves room for further drives but cannot become a spare, a
    // JBOD or part of a pool.
    static constexpr struct {
        const char* name;
        std::uint32_t expected[std::size(uses)];
        RIR_STATUS (*call)(void*);
    } entries[] = {
        {"create", {270, 1, 149, 1, 1, 659, 149}, create},
        {"mirror",
         {270, 1, 47, 1, 659, 659, 659},
         [](void* handle) {
             tag_RIR_CONTAINER id = volume;
             return RirCreateMirrorFromVolume(handle, &id, 1, &drive());
         }},
        {"modify",
         {270, 1, 496, 1, 659, 659, 659},
         [](void* handle) { return RirMorphContainer(handle, &mirror, 4, 1, &drive(), 65536, 0, 1, 512); }},
        {"grow",
         {270, 1, 149, 1, 659, 659, 149},
         [](void* handle) {
             // The same place as in create(), free even beside the member.
             const RIR_STORAGE_DEVICE_SPACE more = spaceAt(target, 1 << 20, 204800);
             return RirGrowPrimaryVolumeSet(handle, &volume, &more, 0, 512);
         }},
        {"global spare", {270, 137, 1, 1, 659, 659, 659}, [](void* handle) { return makeSpare(handle, nullptr); }},
        {"dedicated spare", {270, 137, 1, 1, 659, 659, 659}, [](void* handle) { return makeSpare(handle, &mirror); }},
        {"JBOD", {270, 137, 659, 659, 6, 659, 1}, [](void* handle) { return RirCreateJBOD(handle, &drive()); }},
        {"pool", {270, 137, 659, 659, 659, 659, 659}, pool},
        {"clear an unused one", {145, 137, 659, 659, 659, 659, 1}, erase<5, true>},
        {"clear", {145, 17, 1, 1, 1, 659, 1}, erase<5, false>}, // 17: it has not heard of the logical drive
        {"erase an unused one", {270, 137, 659, 659, 659, 659, 1}, erase<104, true>},
        {"erase", {270, 17, 1, 1, 1, 659, 1}, erase<104, false>},
        {"initialise", {145, 137, 1, 1, 659, 659, 1}, initialise<false>},
        {"initialise by force", {1, 1, 1, 1, 1, 659, 1}, initialise<true>},
        {"give its connector to the host",
         {1, 137, 1, 1, 1, 1, 1},
         [](void* handle) {
             // Against 0xFFFF this clears bits 8 to 11, which hand over the connector that the
             // drive hangs on.
             const std::uint32_t lanes = 0xF0FF;
             return RirSetAdapterProperty(handle, 147, &lanes);
         }},
    };
    // The state before any use. Each pair starts from it, so neither the use nor what the entry
    // did reaches the next pair.
    const auto free = std::make_unique<uvosim::Controller>(uvosim::controller());
    for (std::size_t use = 0; use < std::size(uses); ++use) {
        for (const auto& entry : entries) {
            uvosim::controller() = *free;
            reopen(); // and has looked at the drive
            RIR_STORAGE_DEVICE_INFO info;
            // Without this look there would be no old knowledge that could mislead the entry.
            ASSERT_EQ(RirGetStorageDeviceInfo(handle, 0, &drive(), &info), 1U);
            void* other = nullptr;
            ASSERT_EQ(open(&other), 1U);
            ASSERT_EQ(uses[use].take(other), 1U) << uses[use].name;
            // Closed before the entry runs, so a refusal comes from what was done to the drive and
            // not from the other handle being open.
            RirCloseAdapter(other);
            EXPECT_EQ(entry.call(handle), entry.expected[use]) << entry.name << " beside " << uses[use].name;
        }
    }
}

TEST_F(InUse, ADriveThatTheHostGetsBecomesNoMember) {
    const std::uint32_t lanes = 0xF0FF, asBefore = 0xFFFF;
    EXPECT_EQ(RirSetAdapterProperty(handle, 147, &lanes), 1U);
    EXPECT_EQ(create(handle), 659U);
    EXPECT_EQ(RirSetAdapterProperty(handle, 147, &asBefore), 1U);
    EXPECT_EQ(create(handle), 1U);
    const std::uint8_t hbaMode = 3;
    // The API refuses this mode while there are logical drives, so the step below has to set it
    // past the API.
    EXPECT_EQ(RirSetAdapterProperty(handle, 25, &hbaMode), 137U);
    does({"prop", "25", "3"}); // another program has set it
    // The handle was not opened again: creating has to ask for the mode anew.
    EXPECT_EQ(create(handle), 659U);
}

// Spoils one question at a time and asks for an erase that is meant for unused drives. Any status
// but 1 will do, because an unanswered question must not be read as "nobody uses it".
TEST_F(InUse, WhatTheControllerDoesNotTellCountsAsTaken) {
    for (const auto& [request, refusal] : {std::pair("700/0/102", "w0=5"), // tasks
                                           {"500/2/248", "w4=226"},
                                           {"500/2/229", "w4=226"},
                                           {"500/2/234", "w4=226"},
                                           {"500/2/43", "w2=1"},
                                           {"500/2/15", "w2=219"},
                                           {"500/2/212", "w2=0"}}) {
        reopen();
        RIR_STORAGE_DEVICE_INFO info;
        ASSERT_EQ(RirGetStorageDeviceInfo(handle, 0, &drive(), &info), 1U);
        // Planted after the look at the drive, so that the refusal meets the check inside the
        // erase and not the opening.
        answers(request, refusal);
        EXPECT_NE((erase<104, true>(handle)), 1U) << request;
        answersAgain();
    }
    context().mostPartitions = 0; // an empty partition table tells nothing either
    EXPECT_EQ((erase<104, true>(handle)), 39U);
    reopen();
    // The counter-check: with all answers back the drive can be erased, so the refusals above came
    // from the missing answers.
    EXPECT_EQ((erase<104, true>(handle)), 1U);
}

TEST_F(InUse, TheOnlyCopyOfCachedDataIsNotErased) {
    does({"set", "olderpool", "off"});
    reopen();
    NewDrive cache{.type = 3, .members = {spaceAt(target, 128, 204800), spaceAt(17, 128, 204800)}};
    cache.cacheDrive = 1;
    ASSERT_EQ(cache.create(handle), 1U);
    does({"time", "100000"});
    // Tries four ways to lose the contents of the drive, each from the same state, and counts
    // those that went through: 4 means all are allowed, 0 that none is. A refusal has to be 137
    // and no other status.
    const auto erased = [&](const char* when) {
        const auto before = std::make_unique<uvosim::Controller>(uvosim::controller());
        int count = 0;
        for (RIR_STATUS (*const call)(void*) : {erase<5, false>, erase<104, false>, initialise<true>, failLast}) {
            reopen();
            const RIR_STATUS status = call(handle);
            EXPECT_TRUE(status == 1 || status == 137) << when << ": " << status;
            count += status == 1;
            // Undoes a successful erase before the next way is tried; the handle is then opened
            // anew to match.
            uvosim::controller() = *before;
        }
        return count;
    };
    EXPECT_EQ(erased("nothing is cached"), 4);
    ASSERT_EQ(RirContainerSetTesselWriteCacheSettings(handle, &volume, 2, 7), 1U);
    EXPECT_EQ(erased("writes are cached"), 0);
    does({"write", "1"});
    // Caching of writes ends here, but what was written before is still just in the cache. The
    // setting alone therefore does not tell whether the drive may go.
    ASSERT_EQ(RirContainerSetTesselWriteCacheSettings(handle, &volume, 1, 7), 1U);
    EXPECT_EQ(erased("some are not written back"), 0);
    does({"time", "100"});
    EXPECT_EQ(erased("all are written back"), 4);
    // If the state of the cache cannot be learnt, it counts as holding data.
    answers("500/2/254", "w2=226");
    EXPECT_EQ(erased("nobody knows"), 0);
}
