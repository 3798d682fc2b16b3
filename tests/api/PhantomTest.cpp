// Logical drives put together from the partitions that they left on the drives of the simulated controller.
#include <memory>

#include "Command/Qor/common/logical/phantom.h"
#include "Command/Qor/common/physical/ppi.h"
#include "tests/api/NewDrive.h"

namespace {
class Phantoms : public SimulatedHost {
protected:
    std::unique_ptr<RIR_CONTAINER_INFO_EXTND> find(std::uint32_t number) {
        auto info = std::make_unique<RIR_CONTAINER_INFO_EXTND>();
        // The structure is handed back even when the lookup fails, with the outcome kept in
        // `found`. A test has to check `found` before it relies on the fields, and can still look
        // at what a failed lookup leaves in them.
        found = CT_GetPhantomContainer2(context(), number, *info);
        return info;
    }
    bool found = false;
};

TEST_F(Phantoms, HaveTypeCapacityAndMembers) {
    does({"phantom", "1"});
    reopen();
    const auto info = find(1);
    ASSERT_TRUE(found);
    EXPECT_EQ(info->id.number, 1U);
    EXPECT_EQ(info->type, 4U); // RAID 5
    // The set has three members of 524288000 blocks and RAID 5 gives up one of them, so 2 *
    // 524288000 = 1048576000 blocks remain. The API counts in bytes, hence the factor 512.
    EXPECT_EQ(std::uint64_t{info->capacity}, 1048576000ULL * 512);
    EXPECT_EQ(info->stripeSize, 262144U);
    ASSERT_EQ(info->memberCount, 3U);
    EXPECT_EQ(info->members[2].device.target, 12U);
    EXPECT_EQ(std::uint64_t{info->members[2].start}, 128U * 512);
    EXPECT_EQ(info->creationYear, 2020U);

    const auto none = find(5);
    EXPECT_FALSE(found);
    EXPECT_EQ(none->id.number, 0xFFFFFFFF);
}

TEST_F(Phantoms, LackDrivesThatAreGone) {
    does({"phantom", "1"});
    does({"pull", "12"});
    reopen();
    const auto info = find(1);
    ASSERT_TRUE(found);
    EXPECT_EQ(std::uint64_t{info->capacity}, 1048576000ULL * 512);
    EXPECT_EQ(info->members[2].device.target, 12U) << "where the PPI table expects it";
    EXPECT_EQ(std::uint64_t{info->members[2].size}, 524288000ULL * 512);

    does({"phantom", "0"});
    does({"pull", "8"});
    does({"own", "off"}); // and with it the table
    reopen();
    const auto mirror = find(0);
    ASSERT_TRUE(found);
    EXPECT_EQ(std::uint64_t{mirror->capacity}, 209715200ULL * 512);
    // Without the table nothing tells where the pulled member was, so its bus is 255, whereas the
    // capacity can still be had from the other half.
    EXPECT_EQ(mirror->members[0].device.bus, 255U);
}

TEST_F(Phantoms, OfSeveralLevelsConsistOfLogicalDrives) {
    does({"phantom", "2"});
    reopen();
    const auto info = find(2);
    ASSERT_TRUE(found);
    EXPECT_EQ(info->extendedType, 13U); // RAID 10
    EXPECT_EQ(std::uint64_t{info->capacity}, 419430400ULL * 512);
    ASSERT_EQ(info->memberCount, 2U);
    EXPECT_EQ(info->members[0].container().number, 63U);
    EXPECT_EQ(info->members[1].container().number, 62U);
}

TEST_F(Phantoms, OfALegLackTheDrivesOfThatLeg) {
    does({"phantom", "2"});
    does({"pull", "19"});
    reopen();
    const auto leg = find(62);
    ASSERT_TRUE(found);
    EXPECT_EQ(leg->members[1].device.target, 19U);
}

TEST_F(Phantoms, KeepTheirNumberWhateverTheirDriveServesNow) {
    does({"phantom", "1"}); // on 10, 11 and 12
    // Slot 2 of the simulated table is target 10, as the targets start at 8. One former member
    // becomes a spare and the other two are initialised, yet number 1 is not given away: 0 and 2
    // are in use, so the new mirror gets 3.
    uvosim::controller().drive[2].info.flags[0] |= QORIO_PHYDEV_INFO_S::globalSpare;
    for (const std::uint32_t target : {11, 12}) {
        const RIR_STORAGE_DEVICE member = spaceAt(target, 0, 0).device;
        ASSERT_EQ(RirInitStorageDeviceForRir(handle, 1, &member, 0), 1U);
    }
    tag_RIR_CONTAINER made{};
    EXPECT_EQ((NewDrive{.type = 3, .members = {spaceAt(14, 128, 204800), spaceAt(15, 128, 204800)}}.create(handle, &made)), 1U);
    EXPECT_EQ(made.number, 3U);
}

TEST_F(Phantoms, MissingDrivesAreListedOnceByTheirHandles) {
    const auto missing = [&] {
        std::vector<std::uint32_t> handles;
        for (const RIR_PPI_ENTRY& entry : CT_GetMissingDiskList(context())) handles.push_back(entry.cookie);
        return handles;
    };
    EXPECT_TRUE(missing().empty());
    // Failover is switched off so that no spare takes the place of a pulled member.
    ASSERT_EQ(RirSetAutomaticFailover(handle, 0), 1U);
    // Both mirrors lie on 14 and 15, the first on blocks 128 to 1048703, the second from 2097152
    // on. Drive 14 is then missing from two logical drives and still has to be listed once.
    for (const std::uint64_t start : {128, 2097152}) {
        ASSERT_EQ((NewDrive{.type = 3, .members = {spaceAt(14, start, 1048576), spaceAt(15, start, 1048576)}}.create(handle)), 1U);
    }
    for (const char* target : {"13", "14", "16"}) does({"pull", target});
    EXPECT_TRUE(missing().empty()) << "this handle still finds them";
    reopen();
    EXPECT_EQ(missing(), (std::vector<std::uint32_t>{13, 14, 16}));
}
} // namespace
