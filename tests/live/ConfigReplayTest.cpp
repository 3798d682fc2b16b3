// A configuration that is saved, deleted and replayed comes back; one that is damaged or does not fit changes nothing.
#include <gmock/gmock.h>

#include <regex>

#include "RaidModel/Implementation/Qor/QorReplay.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/live/LiveController.h"
#include "tests/model/TreeFrom.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Saves the configuration of a simulated controller as XML text, clears the controller, plays the
// text back and compares what results. Most variations come from editing the saved text with
// regular expressions, so that one document stands for damaged, older or differently equipped
// systems. The fixture supplies the cycle of save(), deleteEverything() and replay(), and the
// tests call renew() before they look at the object tree again. Results are judged by the return
// code, the replay log, the tree and often a second save() that must equal the first.
constexpr char replayLog[] = "/var/log/replay.log";

// Replaces every match, not just the first, and $1 in the replacement puts back the first group. A
// pattern that matches nothing returns the text unchanged, which is why some tests assert that the
// edited text differs.
std::string with(std::string text, const std::string& pattern, const std::string& replacement) {
    return std::regex_replace(text, std::regex(pattern), replacement);
}

class ConfigReplay : public LiveController {
protected:
    using LiveController::LiveController;

    // The text belongs to the library, so it is copied before freeBuffer() takes it back.
    std::string save() {
        char* text = nullptr;
        EXPECT_EQ(library.getUserConfig(&text), Ret());
        std::string copy = text;
        library.freeBuffer(text);
        return copy;
    }
    // Clears logical drives first, then whatever logical drives a fresh tree still shows, then hot
    // spares and JBODs. The tree is renewed in between so that the loops walk what is really left,
    // and again at the end for the caller. Settings of the controller, such as the alarm, are not
    // reset here, so tests that need them changed do so themselves.
    void deleteEverything() {
        for (std::uint32_t i = 0; i < library.getNumAdapters(); ++i) {
            std::vector<std::uint32_t> ids;
            library.deleteMultipleLogicalDrives(Addr(i), ids, deleteForceAll, true);
        }
        renew();
        for (LogicalDrive* cache : each<LogicalDrive>(library.getSystem(), true)) EXPECT_EQ(cache->deleteLogicalDrive(), Ret());
        for (HardDrive* drive : each<HardDrive>(library.getSystem(), true)) {
            // A drive without the role yields a plain Ret(), so the one expectation covers drives
            // with and without it.
            EXPECT_EQ(drive->getSpareType() ? drive->deleteHotSpare() : Ret(), Ret());
            EXPECT_EQ(drive->isJBOD() ? drive->deleteJBOD() : Ret(), Ret());
        }
        renew();
    }
    // Takes the text by value because playConfig() wants a pointer to writable characters, and the
    // caller often plays the same document again. The number of controllers is compared before and
    // after, so a replay that fails halfway must still leave the library with its controllers.
    Ret replay(std::string text, EnumForceOption force = forceNone, bool slots = false) {
        char* start = text.data();
        forget();
        const std::uint32_t controllers = library.getNumAdapters();
        const Ret result = library.playConfig(&start, static_cast<std::int32_t>(text.size()), force, replayLog, slots);
        EXPECT_EQ(library.getNumAdapters(), controllers);
        return result;
    }
    // Counts 2048 blocks of 512 bytes as one megabyte, so 1048576 blocks are 512 MB.
    std::uint64_t megabytes(std::uint32_t number) const { return logicalDrive(number).getDataSpace() / 2048; }
    // Gives each target one segment of the same length, starting at block 128 and in leg 0.
    // Callers that need several legs or another start pass no targets and add the chunks
    // themselves.
    LogicalDriveSpec specOf(EnumRaidLevel level, std::initializer_list<std::uint32_t> targets, std::uint64_t blocks) {
        LogicalDriveSpec spec(level, EnumStripeSize(64), "new drive");
        spec.blockSize = 512;
        spec.initMethod = initQuick;
        for (const std::uint32_t target : targets) spec.addChunk(0, target, 128, blocks, 0, chunkSegment);
        return spec;
    }
};

TEST_F(ConfigReplay, AllThatWasDeletedComesBack) {
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(&logicalDrive(1)), Ret());
    ASSERT_EQ(driveAt(15).createJBOD(), Ret());
    ASSERT_EQ(logicalDrive(2).setPMTimers(3, 5, 1), Ret());
    ASSERT_EQ(library.setCopyBack(Addr(0), true), Ret());
    // The ampersand and the quotes have a meaning in XML, so the name survives only if saving
    // escapes them and replaying reads them back.
    ASSERT_EQ(library.setLogicalDriveName(logical(1), "R&D \"east\""), Ret());
    const std::string before = save();
    ASSERT_THAT(before, HasSubstr("assignedTo=\"1\""));
    ASSERT_THAT(before, HasSubstr("jbod=\"true\""));
    ASSERT_THAT(before, HasSubstr("pmEnabled=\"true\" pmStandbyTimer=\"3\" pmOffTimer=\"5\" pmVerifyTimer=\"1\""));

    deleteEverything();
    // Settings are moved away from their saved values after the deletion. Otherwise a replay that
    // restored drives but no settings would pass the comparison, and the check that save() differs
    // proves that there is something to restore.
    ASSERT_EQ(library.setCopyBack(Addr(0), false), Ret());
    ASSERT_EQ(controller().setAlarmState(alarmOff), Ret());
    ASSERT_EQ(controller().setPMSpinupLimits(1, 4), Ret());
    ASSERT_NE(save(), before);
    EXPECT_EQ(replay(before), Ret()) << read(replayLog);
    EXPECT_EQ(save(), before);
    EXPECT_THAT(read(replayLog), HasSubstr("   Controller 0   Logical Drive 1   Logical drive has been applied successfully. \n"));
}

TEST_F(ConfigReplay, ADriveThatWasBeingReconfiguredComesBackOnce) {
    // The document is saved while the change of the stripe size is under way and the controller
    // lists four logical drives, the old form among them. Replaying must make three, not a fourth
    // one from the old form.
    ASSERT_EQ(library.setStripeSize(logical(1), EnumStripeSize(64)), Ret());
    const std::string saved = save();
    ASSERT_EQ(controller().logicalDrives.size(), 4u) << "with the old form, which the controller keeps meanwhile";
    does({"time", "60"});
    renew();
    deleteEverything();
    EXPECT_EQ(replay(saved), Ret()) << read(replayLog);
    renew();
    EXPECT_EQ(controller().logicalDrives.size(), 3u);
}

TEST_F(ConfigReplay, WhatDoesNotFitChangesNothing) {
    const std::string whole = save();
    forget();
    // The logical drives are still there, so without force the document is turned down before
    // anything is deleted or made.
    EXPECT_EQ(replay(whole).getReturn(), -1);
    EXPECT_THAT(read(replayLog),
                HasSubstr("Could not apply the new configuration. There are one or more logical existing in the Controller 0.\n"));
    deleteEverything();

    // Each pass wraps the text once more, which gives 1000 elements within one another. All tags
    // are closed, so what is refused here is the nesting and not a cut-off text.
    std::string deeplyNested;
    for (int level = 0; level < 1000; ++level) deeplyNested = "<LogicalDrive>" + deeplyNested + "</LogicalDrive>";
    // The code is what getReturn() must give, and the line is a part of the log that must appear.
    // The reason just labels a failing case.
    struct Case {
        const char* why;
        std::string text;
        std::int32_t code;
        const char* line;
    };
    // Code -13 goes with text that cannot be read as a configuration, and -1 with one that can be
    // read but not applied. The wrapping size is 2 to the power of 53 plus 512000: times 2048
    // blocks per megabyte, the first part is 2 to the power of 64 and vanishes in 64 bits, leaving
    // the blocks of the true 512000 MB. A check made after the multiplication would accept it.
    const Case cases[] = {
        {"cut off between two elements", whole.substr(0, whole.find("<LogicalDrive")), -13, "Exception Captured. \n"},
        {"cut off in a value", whole.substr(0, whole.size() / 2), -13, "Exception Captured. \n"},
        {"a channel that swallows the logical drives", with(whole, "</Channel>", ""), -13, "Exception Captured. \n"},
        {"an end tag too many", with(whole, "</Channel>", "</Channel></Controller>"), -13, "Exception Captured. \n"},
        {"a comment without an end", with(whole, "</Channel>", "</Channel><!-- "), -13, "Exception Captured. \n"},
        {"logical drives within one another", with(whole, "</Channel>", "</Channel>" + deeplyNested), -13, "Exception Captured. \n"},
        {"no root", with(whole, "System", "Sistem"), -13, "Exception Captured. \n"},
        {"a value without quotes", with(whole, "raidLevel=\"5\"", "raidLevel=5"), -13, "Exception Captured. \n"},
        {"unknown unit", with(whole, "sizeUnit=\"MB\"", "sizeUnit=\"PB\""), -1,
         "Error in creating logical drive due to invalid input size unit. \n"},
        {"a logical drive without members", with(whole, "(name=\"DATA\"[^>]*>)(\\s*<Chunk[^>]*>)*", "$1"), -1,
         "Logical Drive 1   Error in creating logical drive. No Physical drive found with specified DeviceID. \n"},
        {"a drive less", with(whole, "<HardDrive [^>]*deviceID=\"14\"[^]*?</HardDrive>", ""), -1,
         "Unequal physical drives in Controller 0    : The"},
        {"a member that is not there", with(whole, "deviceID=\"12\"", "deviceID=\"77\""), -1,
         "Unable to locate the hard drive. DeviceID = 77. \n"},
        {"blocks of another size", with(whole, "blockSize=\"512\" pmState", "blockSize=\"4096\" pmState"), -1, "Use FORCE option"},
        {"a level that is no number", with(whole, "raidLevel=\"1\"", "raidLevel=\"R1\""), -1, "The RAID level is unknown, or takes"},
        {"a level that only begins as one", with(whole, "raidLevel=\"5\"", "raidLevel=\"5EE\""), -1, "The RAID level is unknown, or takes"},
        {"more drives than the level takes", with(whole, "raidLevel=\"5\"", "raidLevel=\"1\""), -1, "The RAID level is unknown, or takes"},
        {"no size", with(whole, "size=\"512000\"", "size=\"0\""), -1, "due to invalid input size unit. \n"},
        {"too large", with(whole, "size=\"512000\"", "size=\"5120000\""), -1, "Insufficient drive space to create"},
        {"a size beyond 64 bits", with(whole, "size=\"512000\"", "size=\"99999999999999999999999\""), -1,
         "Insufficient drive space to create"},
        {"a size whose blocks wrap to the right number", with(whole, "size=\"512000\"", "size=\"9007199255252992\""), -1,
         "Insufficient drive space to create"},
    };
    // The age of the simulated controller must stand still through all cases, which shows that a
    // refused document has changed nothing there.
    const std::uint32_t age = uvosim::controller().age;
    for (const Case& one : cases) {
        SCOPED_TRACE(one.why);
        write(replayLog, "");
        // Each document also asks for another alarm state. If settings were applied before the
        // logical drives are checked, the alarm would no longer be on below.
        EXPECT_EQ(replay(with(one.text, "alarmState=\"1\"", "alarmState=\"2\"")).getReturn(), one.code);
        EXPECT_THAT(read(replayLog), HasSubstr(one.line));
        EXPECT_EQ(uvosim::controller().age, age);
        renew();
        EXPECT_EQ(controller().getAlarmState(), alarmOn);
    }
    EXPECT_EQ(library.playConfig(nullptr, 0, forceNone, replayLog, false).getReturn(), -2);
    std::string text = whole;
    char* start = text.data();
    // A length of 1 leaves a single character of the document, yet the answer is -3 for the log
    // that cannot be opened and not -13 for the text.
    EXPECT_EQ(library.playConfig(&start, 1, forceNone, "/no/such/folder/log", false).getReturn(), -3);
}

TEST_F(ConfigReplay, NoForceBuildsOnAControllerThatCannotBeRead) {
    constexpr char logicalDriveList[] = "500/2/229";
    constexpr std::uint32_t writeBootRecord = 6;
    const std::string whole = save();
    // The list of logical drives fails with an I/O error, so the replay cannot tell what is there.
    // Even forceAll must stop then, before a boot record is written to a drive.
    answers(logicalDriveList, "errno=5");
    EXPECT_EQ(replay(whole, forceAll).getReturn(), retApiError);
    EXPECT_THAT(read(replayLog), HasSubstr("   Could not read the current configuration. \n"));
    EXPECT_THAT(sent(500, writeBootRecord), IsEmpty());
    answersAgain();

    renew();
    deleteEverything();
    does({"override", "500/2/1000", "skip=2", "errno=5"}); // PHYs and preserved caches: only the first snapshot gets them
    EXPECT_EQ(replay(whole, forceAll).getReturn(), retApiError);
    answersAgain();
    renew();
    // One logical drive was made before reading the configuration failed, and the replay stopped
    // there instead of going on with the others of the document.
    EXPECT_EQ(controller().getNumLogicalDrives(), 1u);
}

TEST_F(ConfigReplay, ASpareOfTwoLogicalDrivesIsPreparedOnce) {
    constexpr std::uint32_t writeBootRecord = 6;
    ASSERT_EQ(library.createAssignedHotSpare(drive(14), {logical(0), logical(1)}), Ret());
    const std::string whole = save();
    deleteEverything();
    does({"kind", "14", "0"});
    EXPECT_EQ(replay(whole), Ret());
    // The spare serves two logical drives, but the drive must be prepared once: a preparation for
    // each assignment would give two writes.
    EXPECT_EQ(sent(500, writeBootRecord).size(), 1u);
    renew();
    EXPECT_THAT(driveAt(14).spareList, ElementsAre(0, 1));

    deleteEverything();
    EXPECT_EQ(replay(with(whole, "raidLevel=\"1\"", "raidLevel=\"0\"")), Ret()) << "a RAID 0 has no use for its spare";
    renew();
    EXPECT_THAT(driveAt(14).spareList, ElementsAre(1));
}

TEST_F(ConfigReplay, AFailedSpareKeepsNoOtherFromItsRole) {
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(&logicalDrive(0)), Ret());
    const std::string whole = save();
    deleteEverything();
    // Drive 13 is the global spare of the saved configuration. Its failure makes the whole replay
    // report retFailure, but drive 14, which comes later, must still get its role.
    does({"fail", "13"});
    EXPECT_EQ(replay(whole).getReturn(), retFailure);
    EXPECT_THAT(read(replayLog), HasSubstr("Physical Drive 13   No hot spare has been created, as the drive has failed.\n"));
    renew();
    EXPECT_THAT(driveAt(14).spareList, ElementsAre(0));
}

// With level 3 the first saved logical drive cannot be made, and forceAll goes on, so the second
// one receives number 0. Both are called DATA in the document, so neither number nor name tells
// them apart. The spare of the first must then stay unassigned instead of protecting the second.
TEST_F(ConfigReplay, ASpareDoesNotGoToWhatTookTheNumberOfItsLogicalDrive) {
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(&logicalDrive(0)), Ret());
    const std::string whole = with(save(), "\"BOOT\"", "\"DATA\""); // nor by its name
    deleteEverything();
    EXPECT_EQ(replay(with(whole, "raidLevel=\"1\"", "raidLevel=\"3\""), forceAll).getReturn(), retFailure);
    renew();
    ASSERT_STREQ(logicalDrive(0).getName(), "DATA");
    EXPECT_EQ(driveAt(14).getSpareType(), spareNone);
}

TEST_F(ConfigReplay, ASpareGoesToALogicalDriveThatWasThereOnlyByItsName) {
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(&logicalDrive(0)), Ret());
    const std::string whole = save();
    ASSERT_EQ(driveAt(14).deleteHotSpare(), Ret());
    // The logical drives were not deleted, so both replays report a failure. With the name OTHER
    // the saved drive 0 does not match the BOOT that is present, and the spare is withheld; with
    // the unchanged document the names agree and the spare is assigned.
    EXPECT_EQ(replay(with(whole, "\"BOOT\"", "\"OTHER\""), forceAll).getReturn(), retFailure);
    renew();
    EXPECT_EQ(driveAt(14).getSpareType(), spareNone);
    EXPECT_EQ(replay(whole, forceAll).getReturn(), retFailure);
    renew();
    EXPECT_THAT(driveAt(14).spareList, ElementsAre(0));
}

TEST_F(ConfigReplay, OnlySettingsThatTheDocumentHoldsAreApplied) {
    deleteEverything();
    const std::string whole = save();
    // The Controller element keeps just its type and number. The threshold and the alarm set below
    // must therefore survive the replay instead of falling back to some default.
    std::string bare = with(whole, "<Controller [^>]*>", "<Controller typeName=\"QorAdapter\" storlibType=\"9\" controllerID=\"0\">");
    ASSERT_EQ(controller().setDirtyPageThresholdValue(70), Ret());
    ASSERT_EQ(controller().setAlarmState(alarmOff), Ret());
    const std::string before = save();
    EXPECT_EQ(replay(bare), Ret());
    EXPECT_EQ(save(), before);

    EXPECT_EQ(replay(with(whole, "sataNCQEnabled=\"true\"", "sataNCQEnabled=\"false\"")).getReturn(), retRebootRequired);
    // The restart that the NCQ setting asks for must not keep the other settings back: threshold
    // and alarm are as in the document again. The NCQ attribute itself is cut from both sides, so
    // it has no part in the comparison.
    EXPECT_EQ(with(save(), "sataNCQEnabled=\"\\w+\"", ""), with(whole, "sataNCQEnabled=\"\\w+\"", ""));
}

TEST_F(ConfigReplay, AForcedFailureIsPassedOver) {
    deleteEverything();
    const std::string whole = with(save(), "performanceMode=\"0\"", "performanceMode=\"17\"");
    ASSERT_EQ(controller().setAlarmState(alarmOff), Ret());
    // The controller refuses performance mode 17 with code 656, and these two kinds of force end
    // the replay with it.
    for (const EnumForceOption force : {forceNone, forceSize}) {
        EXPECT_EQ(replay(whole, force).getAPIReturn(), 656);
        renew();
    }
    // Turns the drive in slot 6, which is drive 14, into a global spare within the document. That
    // the spare exists afterwards shows that forceAll carried on past the refused mode, although
    // the result still tells of the failure.
    EXPECT_EQ(replay(with(whole, "spareType=\"0\"( jbod=\"false\"[^>]*slotID=\"6\")", "spareType=\"1\"$1"), forceAll).getReturn(),
              retFailure);
    renew();
    EXPECT_EQ(driveAt(14).getSpareType(), spareGlobal);
    EXPECT_THAT(read(replayLog), HasSubstr("Controller 0   Performance Mode apply action failed.\n"));
}

TEST_F(ConfigReplay, DrivesAreFoundBySlot) {
    const std::string before = save();
    deleteEverything();
    std::string moved = before; // the drives had other numbers when they were saved
    // Puts a 5 before the number, so 10 becomes 510. The result no longer matches any of the
    // patterns, so the passes do not disturb one another.
    for (const char* target : {"10", "11", "12", "13"})
        moved = with(moved, std::string("deviceID=\"") + target, std::string("deviceID=\"5") + target);
    EXPECT_EQ(replay(moved).getReturn(), -1);
    answers("500/12", "w0=21"); // the enclosures tell no slots
    // Without slots from the enclosures no drive can be matched, and forceAll does not make up for
    // it by falling back to drive numbers.
    EXPECT_EQ(replay(moved, forceAll, true).getReturn(), retApiError);
    answersAgain();
    EXPECT_EQ(replay(moved, forceNone, true), Ret()) << read(replayLog);
    renew();
    std::vector<std::uint32_t> members;
    for (const Chunk* segment : logicalDrive(1).hardDriveChunks) members.push_back(segment->getDeviceID());
    EXPECT_THAT(members, ElementsAre(10, 11, 12));
    EXPECT_EQ(driveAt(13).getSpareType(), spareGlobal);

    deleteEverything();
    const std::string elsewhere = with(moved, "slotID=\"4\"", "slotID=\"44\"");
    EXPECT_EQ(replay(elsewhere, forceNone, true).getReturn(), -1);
    EXPECT_THAT(read(replayLog), HasSubstr("is not present in the current system. EnclosureID = 0  SlotID = 44\n"));
    renew();
    EXPECT_THAT(controller().logicalDrives, IsEmpty());
}

TEST_F(ConfigReplay, ForceTakesNoDriveInPlaceOfOneWhoseSlotIsGone) {
    // Drives 12 and 13 keep their numbers in the document and lose their slots. A replay that fell
    // back to the number would find both, so drive 12 must stay ready, drive 13 must not become a
    // spare, and two of the three logical drives are made.
    const std::string gone = with(save(), "slotID=\"[45]\"", "slotID=\"44\""); // a member of logical drive 1, and the spare
    deleteEverything();
    EXPECT_EQ(replay(gone, forceAll, true).getReturn(), retFailure);
    renew();
    EXPECT_EQ(controller().logicalDrives.size(), 2U);
    EXPECT_EQ(driveAt(12).getState(), driveReady);
    EXPECT_EQ(driveAt(13).getSpareType(), spareNone);
}

TEST_F(ConfigReplay, ForceScalesLogicalDrivesToTheDrives) {
    const std::string whole = save();
    deleteEverything();
    struct Case {
        const char* why;
        std::string text;
        std::uint64_t size; // of the RAID 5 on three drives
    };
    // The document records how many blocks a drive could hold, and forceSize scales by the ratio
    // to the present drives. Recorded as half, 512000 MB become 1024000; recorded as an eighth,
    // 64000 MB become 512000. In the last case the RAID 5 holds the data of two drives, so its
    // size is twice the megabytes of one.
    const std::uint64_t usable = driveAt(10).getMaxUsableBlocks();
    const std::string now = "maxUsableBlocks=\"" + std::to_string(usable) + "\"",
                      half = "maxUsableBlocks=\"" + std::to_string(usable / 2) + "\"",
                      eighth = "maxUsableBlocks=\"" + std::to_string(usable / 8) + "\"";
    const std::string largeBlocks = with(with(whole, now, eighth), "blockSize=\"512\" pmState", "blockSize=\"4096\" pmState");
    const Case cases[] = {
        {"the drives are twice as large", with(whole, now, half), 2 * 512000},
        {"the blocks were larger", with(largeBlocks, "size=\"512000\"", "size=\"64000\""), 512000},
        {"the blocks have no size", with(whole, "blockSize=\"512\" pmState", "pmState"), 512000},
        {"it filled its members", with(whole, "size=\"512000\"", "size=\"" + std::to_string(usable / 2048 * 2) + "\""), usable / 2048 * 2},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.why);
        EXPECT_EQ(replay(one.text, forceSize), Ret()) << read(replayLog);
        renew();
        // Rounding to whole megabytes or stripes may shift the size a little, hence the tolerance
        // of 2 MB.
        EXPECT_NEAR(static_cast<double>(megabytes(1)), static_cast<double>(one.size), 2);
        deleteEverything();
    }
}

struct ReplayOnFourEnclosures : ConfigReplay {
    ReplayOnFourEnclosures() : ConfigReplay("large") {}
};

TEST_F(ReplayOnFourEnclosures, ASlotIsThatOfItsEnclosure) {
    const std::string before = save();
    deleteEverything();
    EXPECT_EQ(replay(before, forceNone, true), Ret()) << read(replayLog);
    EXPECT_EQ(save(), before);
}

struct ReplayOnTwoControllers : ConfigReplay {
    ReplayOnTwoControllers() : ConfigReplay("2") {}
};

TEST_F(ReplayOnTwoControllers, EachGetsItsOwnBack) {
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(&logicalDrive(0)), Ret());
    Adapter& second = *library.getAdapter(1);
    // The second controller gets another spare for another logical drive than the first, so a
    // mix-up of the two would show in the comparison.
    ASSERT_EQ(second.drivesAt(0, 15).at(0)->createAssignedHotSpare(second.getLogicalDrive(1)), Ret());
    const std::string before = save();
    deleteEverything();
    EXPECT_EQ(replay(before), Ret()) << read(replayLog);
    EXPECT_EQ(save(), before);
}

class ReplayOnEmptyController : public ConfigReplay {
protected:
    ReplayOnEmptyController() : ConfigReplay("empty") {}
};

TEST_F(ReplayOnEmptyController, EachLevelComesBackInItsSize) {
    constexpr std::uint64_t blocks = 1048576;
    const struct {
        EnumRaidLevel level;
        std::uint32_t drives, legs = 1;
    } cases[] = {{raidLevelSimpleVolume, 1}, {raidLevelSpannedVolume, 3}, {raidLevel0, 2}, {raidLevel1E, 3},
                 {raidLevel5EE, 4},          {raidLevel50, 9, 3},         {raidLevel6, 5}, {raidLevel6RS, 5},
                 {raidLevel60, 8, 2},        {raidLevel60RS, 8, 2}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.level);
        LogicalDriveSpec spec = specOf(one.level, {}, blocks);
        // Spreads the drives evenly over the legs by integer division: with 9 drives and 3 legs,
        // drives 0 to 2 go to leg 0, 3 to 5 to leg 1 and 6 to 8 to leg 2. With one leg the result
        // is 0 throughout.
        for (std::uint32_t i = 0; i < one.drives; ++i) spec.addChunk(0, 8 + i, 128, blocks, i * one.legs / one.drives, chunkSegment);
        ASSERT_EQ(library.createLogicalDrive(Addr(0), spec, true), Ret());
        const std::string whole = save();
        deleteEverything();
        ASSERT_EQ(replay(whole), Ret()) << read(replayLog);
        EXPECT_EQ(save(), whole);
        deleteEverything();
    }
}

TEST_F(ReplayOnEmptyController, ALevelThatIsWrittenInPlaceOfAnotherGetsLegsOfItsOwn) {
    constexpr std::uint64_t blocks = 1048576;
    LogicalDriveSpec mirrors = specOf(raidLevel10, {}, blocks);
    // Pairs the drives, so the fourth is in leg 1 and the fifth in leg 2. After the level is
    // rewritten they must be in legs 0 and 1, which shows that the saved legs were not taken over.
    for (std::uint32_t i = 0; i < 8; ++i) mirrors.addChunk(0, 8 + i, 128, blocks, i / 2, chunkSegment);
    ASSERT_EQ(library.createLogicalDrive(Addr(0), mirrors, true), Ret());
    const std::string whole = save();
    for (const char* level : {"11", "19"}) {
        deleteEverything();
        EXPECT_EQ(replay(with(whole, "raidLevel=\"9\"", "raidLevel=\"" + std::string(level) + "\"")), Ret()) << read(replayLog);
        renew();
        EXPECT_EQ(logicalDrive(0).hardDriveChunks.at(3)->getGroup(), 0U) << "four drives in each leg";
        EXPECT_EQ(logicalDrive(0).hardDriveChunks.at(4)->getGroup(), 1U);
    }
}

// Its sizes are rounded down, which 10 MB make up for where there is room.
TEST_F(ReplayOnEmptyController, AnOlderDocumentMakesNothingSmaller) {
    // The first logical drive has 1024 MB, and rest is what remains on a drive beside it. If the
    // second takes half of the rest, both grow by 10 MB, the first to 1034. If it takes all of the
    // rest, neither may grow, as 10 MB more for the first would leave the second too little room.
    constexpr std::uint64_t blocks = 2097152, megabytes = blocks / 2048;
    const std::uint64_t rest = driveAt(8).getMaxUsableBlocks() / 2048 - megabytes;
    const struct {
        std::uint64_t second;
        std::vector<std::uint64_t> sizes;
    } cases[] = {{rest / 2, {megabytes + 10, rest / 2 + 10}}, {rest, {megabytes, rest}}};
    for (const auto& one : cases) {
        ASSERT_EQ(library.createLogicalDrive(Addr(0), specOf(raidLevel1, {8, 9}, blocks), true).getReturn(), retSuccess);
        LogicalDriveSpec second = specOf(raidLevel1, {}, 0);
        for (const std::uint32_t target : {8, 9}) second.addChunk(0, target, 128 + blocks, one.second * 2048, 0, chunkSegment);
        ASSERT_EQ(library.createLogicalDrive(Addr(0), second, true).getReturn(), retSuccess);
        // Without the dataSpace attribute the replay has to work from the rounded sizes.
        const std::string older = with(save(), " dataSpace=\"\\d+\"", "");
        for (const EnumForceOption force : {forceNone, forceSize}) {
            deleteEverything();
            EXPECT_EQ(replay(older, force), Ret()) << read(replayLog);
            renew();
            // The local constant hides the member function of the same name, hence the explicit
            // this.
            for (std::uint32_t i : {0, 1}) EXPECT_EQ(this->megabytes(i), one.sizes[i]) << force;
        }
        deleteEverything();
    }
}

TEST_F(ReplayOnEmptyController, ASharedSpareComesBackAsTheMemberThatItHasBecome) {
    constexpr std::uint64_t blocks = 1048576;
    ASSERT_EQ(controller().setAutoFailoverEnabled(true), Ret());
    for (const auto& spec : {specOf(raidLevel1, {8, 9}, blocks), specOf(raidLevel5, {8, 9, 10, 11}, blocks)}) {
        for (const auto& made : {spec, specOf(raidLevel1, {12, 13}, blocks)})
            ASSERT_EQ(library.createLogicalDrive(Addr(0), made, true).getReturn(), retSuccess);
        renew();
        ASSERT_EQ(library.createAssignedHotSpare(drive(14), {logical(0), logical(1)}), Ret());
        does({"fail", "8"});
        // Gives the simulated rebuild time to finish. Drive 14 is then a member of logical drive 0
        // in place of drive 8 and still a spare of logical drive 1.
        does({"time", "100000"});
        renew();
        ASSERT_EQ(driveAt(14).getSpareType(), spareDedicated);
        // The second document names both logical drives as served by the spare, although drive 14
        // is a member of the first. Both documents must bring back two complete logical drives and
        // refuse just the role of spare.
        const std::string whole = save(), givenBack = with(whole, "assignedTo=\"1\"", "assignedTo=\"0,1\"");
        ASSERT_NE(whole, givenBack);
        for (const std::string& document : {whole, givenBack}) {
            deleteEverything();
            EXPECT_EQ(replay(document).getReturn(), retFailure) << "it cannot be a spare as well";
            EXPECT_THAT(read(replayLog), HasSubstr("Physical Drive 14   No hot spare has been created, as the drive is a member.\n"));
            renew();
            ASSERT_EQ(controller().logicalDrives.size(), 2U);
            EXPECT_EQ(logicalDrive(0).getNumHardDrives(), spec.chunks.size());
            EXPECT_EQ(logicalDrive(1).getNumHardDrives(), 2U);
        }
        deleteEverything();
        // Exchanges the failed drive, since the next specification uses drive 8 again.
        does({"pull", "8"});
        does({"insert", "8"});
        renew();
    }
}

TEST_F(ReplayOnEmptyController, TheHostsOwnDrivesAreTakenOnlyByForce) {
    ASSERT_EQ(library.createLogicalDrive(Addr(0), specOf(raidLevel1, {14, 15}, 1048576), true), Ret());
    const std::string hidingRaw = save(), exposingRaw = with(hidingRaw, "functionalMode=\"[0-9]\"", "functionalMode=\"0\"");
    ASSERT_NE(hidingRaw, exposingRaw);
    // Prepares drives 14 and 15 without a configuration, sets the present mode, replays and tells
    // whether that succeeded. On success the controller must have the mode of the document and one
    // logical drive; on refusal it keeps its mode and has none, which is why the count can be
    // compared with the bool.
    const auto mayTake = [&](const char* why, EnumFunctionalMode present, const std::string& document, EnumForceOption force) {
        SCOPED_TRACE(why);
        deleteEverything();
        AddrCollection members{drive(14), drive(15)};
        EXPECT_EQ(library.uninitializeHardDriveSet(Addr(0), members), Ret());
        renew();
        library.setFunctionalMode(Addr(0), present);
        renew();
        const bool done = replay(document, force) == Ret();
        renew();
        EXPECT_EQ(controller().getFunctionalMode(), done && document == hidingRaw ? modeRaidHideRaw : done ? modeRaidExposeRaw : present);
        EXPECT_EQ(controller().getNumLogicalDrives(), done) << read(replayLog);
        return done;
    };
    EXPECT_FALSE(mayTake("it works on them now", modeRaidExposeRaw, hidingRaw, forceNone));
    EXPECT_FALSE(mayTake("it works on them now", modeRaidExposeRaw, exposingRaw, forceSize));
    EXPECT_TRUE(mayTake("somebody decided to", modeRaidExposeRaw, exposingRaw, forceAll));
    // The host has no access to the drives before this replay, so taking them needs no force
    // although the document exposes raw drives afterwards.
    EXPECT_TRUE(mayTake("it gets them by the document alone", modeRaidHideRaw, exposingRaw, forceNone));
}

TEST_F(ReplayOnEmptyController, RequestsKeepToTheLimitsOfTheController) {
    const std::string member = "<Chunk controllerID=\"0\" channelID=\"0\" deviceID=\"8\"/>";
    std::string members;
    for (int i = 0; i < 36; ++i) members += member;
    const auto saved = treeFrom("<System><Controller controllerID=\"0\"><LogicalDrive logicalDriveID=\"0\" raidLevel=\"17\">" + members +
                                "</LogicalDrive></Controller></System>");
    // With at most 16 drives in a leg, 36 members need three legs, as two would hold 32.
    EXPECT_EQ(requestFor(controller(), *saved->getAdapter(0)->getLogicalDrive(0)).legs, 3u) << "a leg takes 16 drives at most";

    controller().extendedLimitVersion = 1;
    controller().maxArraysPerDrive = 8;
    // The limit follows from the number of arrays that the controller allows on a drive: 8 arrays
    // give 9 chunks, one more.
    EXPECT_EQ(policyFor(controller()).mostChunks, 9u);
}

TEST_F(ReplayOnEmptyController, ARaidVolumeAndAnSsdCacheAreMadeAgain) {
    constexpr std::uint64_t blocks = 1048576;
    for (const auto& spec : {specOf(raidLevel1, {8, 9}, blocks), specOf(raidLevel1, {10, 11}, blocks)})
        ASSERT_EQ(library.createLogicalDrive(Addr(0), spec, true).getReturn(), retSuccess);
    renew();
    LogicalDriveSpec volume(raidLevelRaidVolume, EnumStripeSize(64), "volume");
    // The members of the volume are logical drives, so its chunks carry logical numbers and no
    // physical drive.
    for (const std::uint32_t number : {0, 1}) volume.chunks.emplace_back().setLogicalID(number);
    ASSERT_EQ(library.createLogicalDrive(Addr(0), volume, true).getReturn(), retSuccess);
    ASSERT_EQ(library.createLogicalDrive(Addr(0), specOf(raidLevelSimpleVolume, {12}, blocks), true).getReturn(), retSuccess);
    LogicalDriveSpec cache = specOf(raidLevel1, {16, 17}, blocks);
    cache.isTessel = true;
    ASSERT_EQ(library.createLogicalDrive(Addr(0), cache, true).getReturn(), retSuccess);
    const std::string before = save();
    deleteEverything();

    EXPECT_EQ(replay(before), Ret()) << read(replayLog);
    renew();
    // Five logical drives were created, but the two mirrors inside the volume are not counted. The
    // volume is number 0, the simple volume 1 and the cache 2, and the volume rests on two mirrors
    // of two drives, hence four.
    ASSERT_EQ(controller().getNumLogicalDrives(), 3u);
    EXPECT_TRUE(controller().getLogicalDrive(2)->getIsTessel());
    const LogicalDrive& made = *controller().getLogicalDrive(0);
    EXPECT_EQ(made.getRaidLevel(), raidLevelRaidVolume);
    EXPECT_STREQ(made.getName(), "volume");
    EXPECT_EQ(made.getSecondLevelLogicalVector().size(), 2u);
    EXPECT_EQ(made.getNumHardDrives(), 4u);
}

} // namespace
