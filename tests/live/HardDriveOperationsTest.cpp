// What the operations on a hard drive do to the controller, seen in the next snapshot and in what was sent.
#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"
#include "storlib/util/SCSICommand.h"
#include "tests/live/LiveController.h"

namespace {

// Each operation on a hard drive is started through the library or the model, and its effect is
// looked up in a new snapshot of the simulated controller. renew() takes that snapshot, so until
// it is called the model still shows the old state, and some tests use this to act on outdated
// knowledge. log() tells whether anything was sent at all, which separates a refusal by the
// library from one by the controller. Two derived fixtures run the same checks on controllers that
// tell less about their drives.
class HardDriveOperations : public LiveController {
protected:
    static AddrCollection logicals(std::initializer_list<std::uint32_t> numbers) {
        AddrCollection list;
        for (const std::uint32_t number : numbers) list.addAddr(logical(number));
        return list;
    }
    void expectSpare(std::uint32_t target, EnumSpareType type, const std::vector<std::uint32_t>& protects = {}) {
        // Without a new snapshot the model would still show the drive as it was before the
        // operation.
        renew();
        const HardDrive& spare = driveAt(target);
        EXPECT_EQ(spare.getSpareType(), type);
        // Both spare roles share one state; the type alone tells them apart.
        EXPECT_EQ(spare.getState(), type == spareNone ? driveReady : driveHotSpare);
        std::vector<std::uint32_t> numbers;
        for (const LogicalDrive* drive : spare.assignedLogicals) numbers.push_back(drive->getLogicalDriveID());
        // The order counts too, so the protected numbers are given as the model lists them.
        EXPECT_EQ(numbers, protects);
    }
    static void expectApiError(const Ret& result, std::int32_t status) {
        EXPECT_EQ(result.getReturn(), retApiError);
        // The controller's status is in a field of its own, beside the general code retApiError.
        EXPECT_EQ(result.getAPIReturn(), status);
    }
    static void expectBadParam(const Ret& result, std::int32_t value) {
        EXPECT_EQ(result.getReturn(), retBadParam);
        // With a bad parameter the signed value says what was wrong: a size, a state or a role, or
        // 0 where there is nothing to tell.
        EXPECT_EQ(result.getSignedReturn(), value);
    }
};

TEST_F(HardDriveOperations, GlobalSpareComesAndGoes) {
    ASSERT_EQ(library.createGlobalHotSpare(drive(14)), Ret());
    expectSpare(14, spareGlobal);
    ASSERT_EQ(library.deleteHotSpare(drive(14)), Ret());
    expectSpare(14, spareNone);
}

// Its logical drives are not told, so nobody else can see that one lies there.
struct OlderController : LiveController {
    OlderController() : LiveController("classic") {}
};

TEST_F(OlderController, LosesNoMemberToASpare) {
    // Drive 8 is a member. Which error comes back is left open; what matters is that the drive is
    // still partitioned in the next snapshot.
    EXPECT_NE(library.createGlobalHotSpare(drive(8)), Ret());
    renew();
    EXPECT_EQ(driveAt(8).getState(), drivePartitioned);
}

TEST_F(OlderController, GivesNoMemberToTheHost) {
    for (const char* const free : {"13", "14", "15"}) does({"kind", free, "0"}); // an initialised one would stand in the way
    renew();
    // Once the free drives are out of the way, the members are what is left to refuse the mode
    // for.
    EXPECT_EQ(library.setFunctionalMode(Addr(0), modeHBA).getAPIReturn(), RIR_STS_NOT_SUPPORTED);
}

// It tells no more of its drives than their places: they are asked themselves.
struct ForeignController : LiveController {
    ForeignController() : LiveController("foreign") {}
};

TEST_F(ForeignController, KnowsItsDrivesByWhatTheyAnswer) {
    does({"insert", "20", "sas"}); // it first has to report that it was switched on
    renew();
    const HardDrive& added = driveAt(20);
    EXPECT_STREQ(added.getVendor(), "SIMULATE");
    EXPECT_STREQ(added.getSerialNumber(), "SN20");
    EXPECT_NE(added.getSize(), 0U);
    EXPECT_EQ(added.getEnclosureID(), 1U);
    // Eight slots go to an enclosure and the targets start at 8, so 20 is slot 4 of enclosure 1,
    // just as 14 is slot 6 of enclosure 0.
    EXPECT_EQ(added.getSlotID(), 4U);
    EXPECT_EQ(controller().ses2EnclosureDevices.size(), 2U);
}

TEST_F(ForeignController, HasItsLogicalDrivesWhereDrivesTellNoBlockSize) {
    // The request for this code fails with ENOTTY, as if the driver did not know it.
    answers("0x4204C", "errno=" + std::to_string(ENOTTY));
    renew();
    EXPECT_EQ(driveAt(10).getBlockSize(), 0U);
    // An unknown block size of 0 must not make the logical drives look damaged.
    for (const LogicalDrive* drive : controller().logicalDrives) EXPECT_EQ(drive->getState(), logicalOptimal);
}

TEST_F(HardDriveOperations, DedicatedSpareLeavesLogicalDrivesOneByOne) {
    ASSERT_EQ(library.createAssignedHotSpare(drive(14), logicals({0, 1})), Ret());
    expectSpare(14, spareDedicated, {0, 1});
    // One of them is not protected, so nothing changes.
    expectBadParam(library.deleteAssignedHotSpare(drive(14), logicals({0, 2})), 0);
    expectSpare(14, spareDedicated, {0, 1});
    // Only the named logical drive loses its spare; the other keeps it until the role as a whole
    // is deleted.
    ASSERT_EQ(library.deleteAssignedHotSpare(drive(14), logicals({0})), Ret());
    expectSpare(14, spareDedicated, {1});
    ASSERT_EQ(library.deleteHotSpare(drive(14)), Ret());
    expectSpare(14, spareNone);
}

TEST_F(HardDriveOperations, RefusedSpareKeepsTheDrivesData) {
    HardDrive& free = driveAt(14);
    // Logical drive 0 exists and 7 does not. One bad entry refuses the whole list, so no half of
    // it is carried out.
    expectBadParam(free.createAssignedHotSpare(logicals({0, 7})), 0);
    // An empty list is no error: there is nothing to do, and nothing is sent.
    EXPECT_EQ(free.createAssignedHotSpare(AddrCollection()), Ret());
    // The cast picks the overload for a single logical drive, as a bare nullptr would not say
    // which one is meant.
    expectBadParam(free.createAssignedHotSpare(static_cast<LogicalDrive*>(nullptr)), 0);
    // Drive 13 is a global spare, and the refusal returns the role it has.
    expectBadParam(driveAt(13).deleteAssignedHotSpare(logicals({0})), spareGlobal);
    EXPECT_EQ(free.createCandidateHotSpare(), Ret(retNotSupported));
    EXPECT_TRUE(log().empty());
}

TEST_F(HardDriveOperations, ASpareHasBlocksOfTheSameSize) {
    does({"insert", "40", "sas", "1000000000", "4096"});
    renew();
    // The value is the block size that the logical drive needs, not the 4096 of the refused drive.
    // The library's entry and the drive's own method must agree on this.
    expectBadParam(library.createAssignedHotSpare(drive(40), logicals({0})), 512);
    expectBadParam(driveAt(40).createAssignedHotSpare(&logicalDrive(0)), 512);
    expectSpare(40, spareNone);
}

TEST_F(HardDriveOperations, ASpareCanHelp) {
    does({"insert", "20", "ssd", "209800000"}); // larger than a member, but not all of it is usable
    renew();
    expectBadParam(library.createAssignedHotSpare(drive(20), logicals({0})), static_cast<std::int32_t>(SpareFit::tooSmall));
    expectBadParam(driveAt(20).createAssignedHotSpare(&logicalDrive(0)), static_cast<std::int32_t>(SpareFit::tooSmall));
    // A global spare is not bound to one logical drive, so the size that ruled it out above is no
    // obstacle here.
    ASSERT_EQ(library.createGlobalHotSpare(drive(20)), Ret()); // for logical drives to come
    expectSpare(20, spareGlobal);
}

TEST_F(HardDriveOperations, ASpareIsGlobalOrDedicated) {
    expectBadParam(library.createAssignedHotSpare(drive(13), logicals({1})), spareGlobal);
    ASSERT_EQ(library.createAssignedHotSpare(drive(14), logicals({1})), Ret());
    renew();
    // The spare has become dedicated, and this role is returned as the reason why it cannot be
    // global as well.
    expectBadParam(library.createGlobalHotSpare(drive(14)), spareDedicated);

    // An older program may have given it both roles. It loses both.
    const RIR_STORAGE_DEVICE* const device = attachmentOf(driveAt(14))->getStorageDevice();
    std::uint32_t count = 1;
    // The record belongs to the present snapshot. It is copied before renew() replaces that, and
    // the call below needs one that is not const.
    RIR_STORAGE_DEVICE both = *device;
    constexpr std::uint32_t addGlobal = 3;
    reopen();
    // Sent directly to the controller, because the library would refuse the second role, as the
    // check above shows.
    ASSERT_EQ(RirFailoverSpace(handle, nullptr, addGlobal, &count, &both), RIR_STS_SUCCESS);
    renew();
    ASSERT_EQ(library.deleteHotSpare(drive(14)), Ret());
    expectSpare(14, spareNone);
}

TEST_F(HardDriveOperations, FailedDriveTakesItsMembersDown) {
    // These states cannot be set by hand. The refused state is returned, and the empty log shows
    // that the library decided it alone.
    for (const std::int32_t state : {driveReady, driveHotSpare}) expectBadParam(driveAt(8).setState(EnumPhysicalDeviceState(state)), state);
    EXPECT_TRUE(log().empty());

    ASSERT_EQ(library.setDeviceState(drive(14), driveFailed), Ret()); // carries nothing
    // Drive 10 is a member of logical drive 1 and not of 0, so only the former may suffer.
    ASSERT_EQ(library.setDeviceState(drive(10), driveFailed), Ret());
    renew();
    EXPECT_NE(logicalDrive(1).getState(), logicalOptimal);
    EXPECT_EQ(logicalDrive(0).getState(), logicalOptimal);
    // The call for the free drive succeeded, and yet it is still ready: without members there was
    // nothing to fail.
    EXPECT_EQ(driveAt(14).getState(), driveReady);
}

TEST_F(HardDriveOperations, PulledDriveComesBack) {
    does({"pull", "14"});
    renew();
    EXPECT_TRUE(controller().drivesAt(0, 14).empty());
    // The snapshot no longer has this address, so the drive is not found and no spare is
    // attempted.
    EXPECT_EQ(library.createGlobalHotSpare(drive(14)).getReturn(), retObjectNotFound);
    does({"insert", "14"});
    renew();
    EXPECT_EQ(driveAt(14).getSlotID(), 6u);
}

TEST_F(HardDriveOperations, TasksAreStartedAndShown) {
    Progress progress;
    EXPECT_EQ(driveAt(14).getProgress(progress), Ret());
    EXPECT_EQ(progress.getType(), taskNone);
    // Even an idle drive fills in its address, so the caller knows whose progress this is.
    EXPECT_EQ(progress.getDeviceAddr()->getDeviceID(), 14u);

    // 6 is not a task that can be started, and it comes back as the value.
    expectBadParam(driveAt(14).startTask(EnumHardDriveTask(6), nullptr), 6);
    ASSERT_EQ(driveAt(14).startTask(driveTaskVerifyFix, nullptr), Ret());
    ProgressCollection list;
    // The overload with a collection lists the running tasks, one entry for each.
    ASSERT_EQ(driveAt(14).getProgress(list), Ret());
    ASSERT_EQ(list.getSize(), 1u);
    EXPECT_EQ(list.getProgress(0).getType(), taskVerifyFix);
    EXPECT_EQ(list.getProgress(0).getStatus(), taskStateInProgress);
}

TEST_F(HardDriveOperations, ClearingSparesWhatAnotherClientHasMadeSince) {
    does({"prop", "25", "1"}); // the host works on raw drives
    does({"kind", "15", "0"});
    // This is the last look that "library" takes before "other" changes the drives. From here on
    // its knowledge of 14 and 15 is outdated.
    renew();
    ASSERT_EQ(driveAt(15).getState(), driveRaw);
    QorLib other;
    ASSERT_EQ(other.getSystemConfig(), Ret());
    ASSERT_EQ(other.initializeHardDrive(drive(15)), Ret());
    // "other" has to read again before it sees drive 15 as initialised and can put a segment on
    // it.
    ASSERT_EQ(other.getSystemConfig(), Ret());
    LogicalDriveSpec spec(raidLevel0, EnumStripeSize(64), "made since");
    spec.blockSize = 512;
    for (const std::uint32_t target : {14, 15}) spec.addChunk(0, target, 128, 1048576, 0, chunkSegment);
    ASSERT_EQ(other.createLogicalDrive(Addr(0), spec, true).getReturn(), retSuccess);
    // There is no renew() before this on purpose. To this model both drives still look free, so
    // the clearing must be stopped by a check against the controller's present state.
    for (const std::uint32_t target : {14, 15}) expectApiError(driveAt(target).startTask(driveTaskClear, nullptr), 137);
    renew();
    // The three logical drives from the start and the new one.
    EXPECT_EQ(controller().getNumLogicalDrives(), 4u);
}

TEST_F(HardDriveOperations, InitialisingOneByOneSparesWhatAnotherClientHasMadeSince) {
    does({"words", "0x000D8A00", "0x0423A39D", "0x2102817C"}); // the controller takes no sets of drives
    library.setSystem({});
    renew();
    QorLib other;
    ASSERT_EQ(other.getSystemConfig(), Ret());
    LogicalDriveSpec spec(raidLevelSimpleVolume, EnumStripeSize(64), "made since");
    spec.blockSize = 512;
    spec.addChunk(0, 14, 128, 1048576, 0, chunkSegment);
    ASSERT_EQ(other.createLogicalDrive(Addr(0), spec, true).getReturn(), retSuccess);
    AddrCollection drives{drive(12), drive(14), drive(15)};
    // The list goes in with three drives and comes back with those that were not initialised.
    // Drive 15 is done although the two before it were refused, so one refusal does not end the
    // run.
    expectApiError(library.initializeHardDriveSet(Addr(0), drives, false), 137);
    EXPECT_EQ(drives, (AddrCollection{drive(12), drive(14)})); // one is a member, on the other a logical drive was made
    renew();
    EXPECT_EQ(controller().getNumLogicalDrives(), 4u);
}

TEST_F(HardDriveOperations, SelfTestRunsToItsEndOrIsBrokenOff) {
    constexpr std::uint32_t passed = 0, brokenOff = 1, running = 15;
    constexpr EnumDiskDiagType shortTest{1};
    DISK_DIAGNOSTIC_STATE test{};
    // A failed call gives kUnset. Otherwise a stale state of 0 could be taken for a passed test.
    const auto result = [&] { return library.getDiskDiagnosticResults(drive(14), test) == Ret() ? test.state : kUnset; };
    ASSERT_EQ(library.startDiskDiagnostic(drive(14), shortTest), Ret());
    does({"time", "30"});
    ASSERT_EQ(library.getDiskDiagnosticProgress(drive(14), test), Ret());
    EXPECT_EQ(test.state, running);
    // The tolerance accepts values from 490 to 710.
    EXPECT_NEAR(test.completion, 600, 110);
    EXPECT_EQ(library.abortDiskDiagnostic(drive(14)), Ret());
    EXPECT_EQ(result(), brokenOff);

    ASSERT_EQ(library.startDiskDiagnostic(drive(14), shortTest), Ret());
    // The new test has replaced the result "broken off" of the one before.
    EXPECT_EQ(result(), running);
    does({"time", "60"});
    EXPECT_EQ(result(), passed);
}

TEST_F(HardDriveOperations, CachePolicyIsSwitched) {
    ASSERT_EQ(library.setPhysicalDriveCache(drive(14), driveWriteThrough), Ret());
    renew();
    EXPECT_EQ(driveAt(14).writeCacheEnable, driveWriteThrough);
    EXPECT_EQ(driveAt(13).writeCacheEnable, driveWriteBack);

    // The drive itself is asked, and only when its cache can be switched.
    auto& own = static_cast<QorHardDrive&>(driveAt(14));
    // The known value is wiped first, so that write-through can only have come from the drive's
    // answer.
    own.writeCacheEnable = driveCacheUnknown;
    EXPECT_EQ(own.GetWriteCacheSetting(), Ret());
    EXPECT_EQ(own.writeCacheEnable, driveWriteThrough);
    // Empties the log, which still holds the request just made; the check below is about the
    // second call alone.
    forget();
    own.writeCacheEnableSupported = false;
    EXPECT_EQ(own.GetWriteCacheSetting(), Ret());
    EXPECT_TRUE(log().empty());
}

TEST_F(HardDriveOperations, ARefusedModePageTellsNothingOfTheCache) {
    struct Refusing : QorHardDrive {
        Refusing() : QorHardDrive(nullptr, nullptr, 0, 0) {}
        Ret scsiPassThruCommand(SCSICommand& command) override {
            command.setScsiStatus(2); // a check condition is no failure of the pass-through
            return Ret();
        }
    } disk;
    // Without this the setting would not be asked for at all, and the test would show nothing.
    disk.writeCacheEnableSupported = true;
    disk.writeCacheEnable = driveWriteBack;
    // The result is not looked at. What counts is that the earlier setting survives an answer
    // without data.
    disk.GetWriteCacheSetting();
    EXPECT_EQ(disk.writeCacheEnable, driveWriteBack);
}

TEST_F(HardDriveOperations, PasswordFailuresHaveTheirOwnStatus) {
    HardDrive& ssd = driveAt(16);
    const std::string tooLong(33, 'x');
    // An ATA password has at most 32 bytes. The length, 33, is returned.
    expectBadParam(ssd.setATASecurePassword(tooLong.c_str()), 33);
    // Three cases have three codes: 705 when no password is set, 704 when there already is one,
    // and 706 when the given one is wrong.
    expectApiError(ssd.clearATASecurePassword("one"), 705);
    ASSERT_EQ(ssd.setATASecurePassword("one"), Ret());
    expectApiError(ssd.setATASecurePassword("two"), 704);
    expectApiError(ssd.clearATASecurePassword("two"), 706);
    EXPECT_EQ(ssd.clearATASecurePassword("one"), Ret());
}

TEST_F(HardDriveOperations, CommandsReachTheDrive) {
    SCSICommand inquiry;
    inquiry.initInquiry(0);
    ASSERT_EQ(library.scsiPassThruCommand(drive(14), inquiry), Ret());
    // Bytes 8 to 15 of the INQUIRY data are the vendor's name, padded to eight characters and
    // without a terminator.
    EXPECT_EQ(std::string(inquiry.getReadData().CPtr() + 8, inquiry.getReadData().CPtr() + 16), "SIMULATE");

    // A refused command leaves its sense data for the caller.
    SCSICommand unknown(Buffer(6), directionNoneSense);
    unknown.getScsiCmd()[0] = 0xFF;
    // 18 bytes are the usual length of fixed-format sense data. Its key 5 below means "illegal
    // request".
    unknown.setSenseData(Buffer(18));
    EXPECT_EQ(library.scsiPassThruCommand(drive(14), unknown).getReturn(), retMoreInfo);
    EXPECT_EQ(unknown.getScsiStatus(), 2u);
    EXPECT_EQ(unknown.getSenseData().getByte(2), 5);

    const std::uint32_t most = controller().getMaxPassthroughBufferSize();
    SCSICommand large = inquiry;
    // A copy of a command that works, so the size of its buffer is the only reason to refuse it.
    large.setReadData(Buffer(most + 1));
    forget();
    const Ret refusal = library.scsiPassThruCommand(drive(14), large);
    expectApiError(refusal, 730);
    // The caller gets the largest size allowed and can divide its transfer by it.
    EXPECT_EQ(refusal.getUnsignedReturn(), most);
    EXPECT_TRUE(log().empty());
}

TEST_F(HardDriveOperations, OneSmartAttributeIsCopiedFromTheReport) {
    char id[] = "c2", text[1024];
    std::uint32_t size = sizeof text;
    auto& ssd = driveAt(17);
    // The attribute is cut from the last report, so none is found before getSmartStats() has been
    // called.
    EXPECT_EQ(ssd.getSmartInfoById(id, text, size).getReturn(), retObjectNotFound); // no report yet

    std::vector<char> report(1 << 16);
    std::uint32_t reportSize = std::uint32_t(report.size());
    ASSERT_EQ(library.getSmartStats(Addr(0), report.data(), reportSize), Ret());
    // The size goes in as the room in the buffer and comes back as the length of the text, so it
    // is set anew before each call.
    size = sizeof text;
    ASSERT_EQ(ssd.getSmartInfoById(id, text, size), Ret());
    const std::string document(text);
    EXPECT_EQ(document.size(), size);
    EXPECT_NE(
        document.find(
            "<PhysicalDriveSmartStats channel=\"0\" id=\"17\" nonSpinning=\"true\" >\n<Attribute id=\"0xC2\" name=\"Temperature_Celsius\""
            " normalizedCurrent=\"70\" normalizedWorst=\"70\" threshold=\"0\" rawValue=\"30.000000\" />\n"
            "</PhysicalDriveSmartStats>\n</SmartStats>\n"),
        std::string::npos)
        << document;

    // A buffer that is too small and one of size 0 are told apart: the first gives retException,
    // the second a bad parameter.
    size = 20; // too little room
    EXPECT_EQ(ssd.getSmartInfoById(id, text, size).getReturn(), retException);
    size = 0;
    expectBadParam(ssd.getSmartInfoById(id, text, size), 0);
}

TEST_F(HardDriveOperations, DriveWithoutAttachmentSendsNothing) {
    // It has an adapter but no attachment, and therefore no record of a device to address. Each
    // operation must notice this before it builds a command.
    QorHardDrive bare(&controller(), nullptr, 99, 0);
    SCSICommand command;
    expectBadParam(bare.scsiPassThruCommand(command), 0);
    expectBadParam(bare.createGlobalHotSpare(), 0);
    expectBadParam(bare.initializeHardDrive(), 0);
    EXPECT_EQ(bare.getPfaWarn(), 0);
    EXPECT_TRUE(log().empty());
}

} // namespace
