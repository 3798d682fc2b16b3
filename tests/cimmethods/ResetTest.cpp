// What clearing a configuration takes away, with drives that are hard to get rid of.
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimmethods/LiveMethods.h"

namespace {

// Prepares drives in the simulated controller, runs ClearConfig and looks at a new snapshot of
// what is left.
class ResetTest : public LiveMethods {
protected:
    using Record = QORIO_PHYDEV_INFO_S;
    // Returns a reference into the simulated state, so a bit set through it is there for the next
    // read of the drive.
    static Record& record(std::uint32_t target) { return uvosim::driveByTarget(uvosim::controller(), target)->info; }
    _FSAIF_Return clear(const std::string& number = "0") {
        return run("ClearConfig", path("QOR_ControllerView", {{"CSName", "qorController_" + number}}));
    }
};

TEST_F(ResetTest, NothingIsLeft) {
    constexpr std::uint32_t globalSpare = 13;
    const struct {
        const char* what;
        std::function<void()> prepare;
    } cases[] = {
        {"a JBOD",
         [&] {
             run("CreateJBOD", path("QOR_DiskDriveView", {{"DDDeviceID", "0_0_14"}}));
         }},
        {"a failed member",
         [&] {
             does({"fail", "10"});
         }},
        {"a failed spare",
         [&] {
             does({"fail", std::to_string(globalSpare)});
         }},
        {"a spare that was pulled",
         [&] {
             does({"pull", std::to_string(globalSpare)});
         }},
        {"an unsupported drive before the spare", [] { record(11).bits |= Record::unsupported; }},
        {"an SSD in the pool",
         [] {
             uvosim::controller().supported &= ~0x20000U; // the SSD cache is a pool of drives, not a logical drive
             record(16).bits |= Record::inPool;
         }},
        {"a logical drive that no snapshot has",
         [&] {
             LogicalDriveSpec spec(raidLevelSimpleVolume, EnumStripeSize(64), "new");
             spec.blockSize = 512;
             spec.addChunk(0, 14, 128, 1048576, 0, chunkSegment);
             EXPECT_EQ(library.createLogicalDrive(Addr(0), spec, false).getReturn(), 0);
         }},
    };
    // A full copy, so that each case starts from the same drives whatever the one before it did.
    const uvosim::State start = uvosim::controller();
    for (const auto& one : cases) {
        uvosim::State& state = uvosim::controller();
        const auto age = state.age;
        state = start;
        // The age must keep rising while the rest is put back; with the old age, the restored
        // state could pass for one already seen.
        state.age = age + 1;
        refresh();
        // Runs after the refresh, so clear meets changes that the test's snapshot doesn't have.
        one.prepare();
        EXPECT_EQ(clear(), FSAIF_SUCCESS) << one.what;
        refresh();
        EXPECT_TRUE(controller().logicalDrives.empty()) << one.what;
        for (const HardDrive* drive : controller().hardDrives) {
            // An unsupported drive doesn't become ready by being released, so that state counts as
            // free as well.
            const bool isFree = drive->getState() == driveReady || drive->getState() == driveUnsupported;
            EXPECT_TRUE(isFree && drive->getSpareType() == spareNone && !drive->isJBOD() && !drive->IsTesselAssigned())
                << one.what << ": " << drive->getDeviceID();
        }
    }
    EXPECT_EQ(clear("7"), FSAIF_INVALID_OBJECT_REF);
}

// Target 14 is a JBOD that can't be removed and target 15 a spare that can. The failure must be
// reported without ending the work on the remaining drives.
TEST_F(ResetTest, ADriveThatRefusesIsToldAndTheOthersAreReleased) {
    constexpr const char* removeJbod = "500/2/243";
    ASSERT_EQ(run("CreateJBOD", path("QOR_DiskDriveView", {{"DDDeviceID", "0_0_14"}})), FSAIF_SUCCESS);
    ASSERT_EQ(library.createGlobalHotSpare(drive(15)).getReturn(), retSuccess);
    answers(removeJbod, "errno=EIO");
    EXPECT_EQ(clear(), FSAIF_FW_FAILURE);
    // Ends the forced error before the refresh, so the checks read the drives through normal
    // answers.
    answersAgain();
    refresh();
    EXPECT_TRUE(driveAt(14).isJBOD());
    EXPECT_EQ(driveAt(15).getSpareType(), spareNone);
}

} // namespace
