// Caches of logical drives, and the solid-state drives that cache for them.
#include "Command/Qor/common/logical/cache.h"
#include "tests/api/SimulatedHost.h"

namespace {
// The simulated controller has logical drive 1, and 63 as a part of logical drive 2, which the
// setters refuse with 401. It has no drive 9, which they refuse with 11.
constexpr tag_RIR_CONTAINER raid5{1, 0, 0}, leg{63, 0, 0}, missing{9, 0, 0};

class CacheSettings : public SimulatedHost {
protected:
    // The fields start at 9, so a call that succeeds without filling them does not pass for one
    // that reads 0. Success is expected even for a missing drive.
    std::pair<std::uint32_t, std::uint32_t> settings(const tag_RIR_CONTAINER& container) {
        tag_RIR_CONTAINER_PARAMS params{9, 9, 0, 0};
        EXPECT_EQ(RirContainerGetCacheParams(handle, &container, &params), 1U);
        return {params.read, params.write};
    }
    // Hands the status back unchecked, because the tests also count on refusals.
    RIR_STATUS set(const tag_RIR_CONTAINER& container, std::uint32_t read, std::uint32_t write) {
        const tag_RIR_CONTAINER_PARAMS params{read, write, 0, 0};
        return RirContainerSetCacheParams(handle, &container, &params);
    }
    void supported(std::uint32_t options) {
        does({"words", "0x000D8A00", "0x0423A79D", std::to_string(options)});
        reopen();
    }
    // Looks into the simulated controller's own record and not through the library, so it shows
    // what really arrived there. The shift binds before the &, which leaves the one bit.
    static bool flag(std::uint32_t number, unsigned bit) { return uvosim::controller().ld[number].info.flags1 >> bit & 1; }
};

TEST_F(CacheSettings, AreSetAndReadBack) {
    EXPECT_EQ(set(raid5, 2, 4), 1U); // neither says "on"
    reopen();
    EXPECT_EQ(settings(raid5), std::pair(0U, 0U));
    EXPECT_EQ(set(raid5, 1, 2), 1U);
    reopen();
    EXPECT_EQ(settings(raid5), std::pair(1U, 2U));
    tag_RIR_CONTAINER_PARAMS mode{};
    EXPECT_EQ(RirContainerGetCacheMode(handle, &raid5, &mode), 1U);
    EXPECT_EQ(std::pair(mode.read, mode.write), std::pair(1U, 2U));
    // Here a missing drive reads as 0 and 0 with success, while setting it below fails with 11.
    EXPECT_EQ(settings(missing), std::pair(0U, 0U));

    EXPECT_EQ(set(missing, 1, 1), 11U);
    EXPECT_EQ(set(leg, 1, 1), 401U);
    uvosim::controller().ld[1].info.flags1 |= 2; // locked
    reopen();
    EXPECT_EQ(set(raid5, 1, 1), 42U);
}

// The settings are written before the change of options and must read the same after it.
TEST_F(CacheSettings, ComeFromPartitionsAndStatisticsOnTheClassicCommandSet) {
    set(raid5, 1, 2);
    supported(0x21028074);
    EXPECT_EQ(settings(raid5), std::pair(1U, 2U));
    tag_RIR_CONTAINER_PARAMS mode{};
    EXPECT_EQ(RirContainerGetCacheMode(handle, &raid5, &mode), 1U);
    EXPECT_EQ(std::pair(mode.read, mode.write), std::pair(1U, 2U));
    // With these options the missing drive is an error for the same call that gave zeros in the
    // test above.
    EXPECT_EQ(RirContainerGetCacheParams(handle, &missing, &mode), 11U);
    does({"phantom", "1"});
    reopen();
    // The status is still 1, as the helper expects it, but both settings have gone back to 0.
    EXPECT_EQ(settings(raid5), std::pair(0U, 0U));
}

// Command 132 is the release. The second argument of the call decides whether it is sent, and
// `forget` empties the log so that the counts start afresh.
TEST_F(CacheSettings, DataOfGoneDrivesIsFoundAndReleased) {
    EXPECT_FALSE(RirAreThereOphanRawBuffers(context(), false));
    answers("500/2/83", "w237=7"); // in the first piece of the statistics: drive 9 has buffers
    forget();
    EXPECT_TRUE(RirAreThereOphanRawBuffers(context(), false));
    EXPECT_TRUE(sent(500, 132).empty());
    answers("500/2/132", "w2=226");
    // After the release was refused with 226 the call throws instead of returning, and `attempt`
    // turns that into the status.
    EXPECT_EQ(attempt([&] { RirAreThereOphanRawBuffers(context(), true); }), 328U) << "the data is still there";
    // Drops the changed answers, so the one with the buffers has to be set up again before a
    // release that succeeds with 218.
    answersAgain();
    answers("500/2/83", "w237=7");
    answers("500/2/132", "w2=218");
    forget();
    EXPECT_TRUE(RirAreThereOphanRawBuffers(context(), true));
    EXPECT_EQ(sent(500, 132).size(), 1U);
    answers("500/2/153", "errno=5"); // nobody knows whether the drive is gone
    EXPECT_THROW(RirAreThereOphanRawBuffers(context(), true), RIR_STATUS);
    // Nothing was forgotten since the last count, so this 1 is still the earlier release: the
    // failed question led to no second one.
    EXPECT_EQ(sent(500, 132).size(), 1U);
}

// The two kinds of caching have separate bits in flags1, 13 and 15, and both calls refuse a part
// of another logical drive or an unknown policy without a change that shows here.
TEST_F(CacheSettings, SsdCachingIsSwitchedForEachDrive) {
    EXPECT_EQ(RirContainerSetITPCacheSettings(handle, &raid5, 1), 1U);
    EXPECT_TRUE(flag(1, 13));
    EXPECT_EQ(RirContainerSetITPCacheSettings(handle, &leg, 1), 401U);
    EXPECT_EQ(RirContainerSetTesselWriteCacheSettings(handle, &raid5, 2, 7), 1U);
    EXPECT_TRUE(flag(1, 15));
    EXPECT_EQ(RirContainerSetTesselWriteCacheSettings(handle, &raid5, 3, 7), 31U); // no such policy
    EXPECT_EQ(RirTesselWriteCacheDisableAll(handle), 1U);
    EXPECT_FALSE(flag(1, 15));
}

// Goes through the life of a cache pool: refused without the older pool, filled, holding unwritten
// data, emptied. The steps build on each other, so their order matters. Targets 18 and 19 are the
// slices 10 and 11.
TEST_F(CacheSettings, EachPoolHasItsOwnCommands) {
    RIR_STORAGE_DEVICE ssds[3];
    ssds[0].target = 18;
    ssds[1].target = 19;
    ssds[2].target = 16;
    std::uint32_t count = 2;
    // The 9 shows whether the call fills the fields: the first call puts a size here, and the
    // failing one near the end puts 0.
    TesselFeatures features{{9, 9}, 9};
    const auto pooled = [](std::uint32_t slice) {
        return (uvosim::controller().drive[slice].info.bits & QORIO_PHYDEV_INFO_S::inPool) != 0;
    };

    EXPECT_EQ(RirGetTesselFeatures(handle, &features), 1U);
    EXPECT_EQ(std::uint64_t{features.maxCacheSize}, 0x80000000U);
    EXPECT_EQ(RirHasDirtyData(handle), 640U);
    EXPECT_EQ(RirHasDirtyDataContainer(handle, &raid5), 640U);
    EXPECT_EQ(RirHasDirtyDataContainer(handle, &missing), 11U);
    EXPECT_EQ(RirStartTesselBgCheck(handle), 666U); // there is no cache drive
    // `room` goes in and comes back: the 4 turns into 0 when there is nothing to list, with status
    // 642.
    std::int32_t list[4], room = 4;
    EXPECT_EQ(RirGetTesselIndexList(handle, list, &room), 642U);
    EXPECT_EQ(room, 0);
    room = 1;
    answers("500/2/254", "w8=1");
    EXPECT_EQ(RirGetTesselIndexList(handle, list, &room), 643U);
    EXPECT_EQ(room, 1);
    answersAgain();
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 1), 31U);
    EXPECT_EQ(RirClearTesselPool(handle), 31U);

    does({"set", "olderpool", "on"});
    reopen();
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 1), 137U) << "members";
    // The two drives belong to logical drive 2, so the pool cannot have them until it is gone.
    uvosim::destroy(uvosim::controller(), 2);
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 1), 1U);
    EXPECT_TRUE(pooled(10) && pooled(11));
    EXPECT_EQ(sent(500, 254).back().fib.word(10), 10U) << "the list names slices";
    EXPECT_EQ(RirContainerSetTesselWriteCacheSettings(handle, &raid5, 2, 7), 1U);
    does({"write", "1"});
    // From here to the passing of time the pool holds unwritten data, 639 where it was 640.
    // Adding, removing, clearing and forcing a drive down are all refused meanwhile.
    EXPECT_EQ(RirHasDirtyData(handle), 639U);
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 1), 659U) << "in the pool already";
    const std::uint32_t one = 1;
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, &ssds[2], &one, 1), 637U);
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 0), 638U);
    EXPECT_EQ(RirClearTesselPool(handle), 639U);
    constexpr std::uint32_t forceDown = 10;
    EXPECT_EQ(RirStorageDevice2(handle, &ssds[0], forceDown, nullptr, 0), 659U);
    does({"time", "60"});
    // Now that the data is written, a count of 1 takes out the first drive alone. The second stays
    // until the pool is cleared.
    count = 1;
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 0), 1U);
    EXPECT_TRUE(!pooled(10) && pooled(11));
    EXPECT_EQ(RirClearTesselPool(handle), 1U);
    EXPECT_FALSE(pooled(11));
    EXPECT_EQ(RirHasDirtyData(handle), 640U);
    EXPECT_EQ(RirGetTesselFeatures(handle, &features), 31U);
    EXPECT_EQ(std::uint64_t{features.maxCacheSize}, 0U);
    // The array has three entries, so the count must be refused before the devices are looked at.
    count = 257;
    EXPECT_EQ(RirStorageDeviceSetCachePool(handle, ssds, &count, 1), 7U);
}
} // namespace
