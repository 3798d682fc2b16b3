// A client that knows the library object and the tree of its snapshots, nothing else. What it changes, the next snapshot of another
// process shows.
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "RaidLib/QorLib.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"
#include "tests/api/SimulatedHost.h"

using testing::HasSubstr;

namespace {

const Addr controller(0);
// The fields that are set decide what an address means: a drive sets the fourth and fifth, a
// logical drive only the third of the inner ones. A call that wants the other kind refuses the
// address, as deleteLogicalDrive(drive(8)) shows below.
Addr drive(std::uint32_t target) { return {0, kUnset, kUnset, 0, target, kUnset64, kUnset, kUnset}; }
Addr logical(std::uint32_t number) { return {0, kUnset, number, kUnset, kUnset, kUnset64, kUnset, kUnset}; }

AddrCollection only(const Addr& address) {
    AddrCollection list;
    list.addAddr(address);
    return list;
}

// Describes a logical drive over consecutive targets with equal chunks. Members must be a multiple
// of legs for the legs to come out equal.
LogicalDriveSpec specOf(EnumRaidLevel level, std::uint32_t firstTarget, std::uint32_t members, std::uint32_t legs = 1) {
    LogicalDriveSpec spec(level, EnumStripeSize(64), "first name");
    spec.blockSize = 512;
    // Integer division hands out the legs in runs: with eight members in two legs, i = 0 to 3
    // gives 0 and i = 4 to 7 gives 1. With one leg the result is 0 throughout.
    for (std::uint32_t i = 0; i < members; ++i) spec.addChunk(0, firstTarget + i, 128, 1048576, i * legs / members, chunkSegment);
    return spec;
}

// Puts a space after each value and ends the line. Expected and actual texts are both built here,
// so an enum or a flag is written the same way on both sides and a plain string comparison will
// do.
template <class... Values>
std::string line(const Values&... values) {
    std::ostringstream text;
    ((text << values << ' '), ...);
    return text.str() + '\n';
}

// What `look` says of the first snapshot of another process.
std::string elsewhere(const std::function<std::string(StorLibPlugin&)>& look) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
        QorLib other;
        // A check of the test framework that fails in the child would not reach the parent's
        // results, so failures travel as the exit status. Without it, a failed snapshot would look
        // like a controller with no logical drives, as both give an empty text.
        if (other.getSystemConfig() != Ret()) _exit(1);
        const std::string text = look(other);
        // _exit skips destructors and exit handlers, so the child does not take down the fixture
        // it inherited from the parent. The status is 0 only if the whole text was written.
        _exit(write(ends[1], text.data(), text.size()) != static_cast<ssize_t>(text.size()));
    }
    // The parent has to give up its own write end, or read() would never see the end of the data
    // and the loop below would hang.
    close(ends[1]);
    std::string text;
    char piece[4096];
    // Reading comes before waiting: a text larger than the pipe's buffer would otherwise block the
    // child in write() and the parent in waitpid() for good.
    for (ssize_t count; (count = read(ends[0], piece, sizeof piece)) > 0;) text.append(piece, count);
    close(ends[0]);
    // Starts as a failure, so a wait that fetches no status is noticed as well.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    return text;
}

// Fixture with a library under test on a simulated host. Its tree is a snapshot and does not
// follow the controller, so tests call renew() after a change whose result the next step needs.
// Tests use the interface reference, never the concrete object.
class Client : public SimulatedHost {
protected:
    explicit Client(const std::string& preset = "modern") : SimulatedHost(preset, false), library(qorLibrary) { renew(); }

    void renew() { EXPECT_EQ(library.getSystemConfig(), Ret()); }
    // Time has to pass before the snapshot is taken, or the new tree would still show the tasks as
    // running.
    void finishTasks() {
        does({"time", "1000"});
        renew();
    }

private:
    // Declared before the reference that binds to it, since members are initialised in this order.
    QorLib qorLibrary;

protected:
    StorLibPlugin& library;
};

class ClientOfEmptyController : public Client {
protected:
    ClientOfEmptyController() : Client("empty") {}
};

// ---- Logical drives and spares ----

// A line for each: level, name, hard drives, running task.
std::string logicalDrives(StorLibPlugin& library) {
    std::string text;
    for (const LogicalDrive* one : library.getAdapter(0)->logicalDrives) {
        // Tasks are asked for separately, by the address of the logical drive; the first one is
        // reported, and taskNone if there is none.
        ProgressCollection tasks;
        library.getTasks(logical(one->getLogicalDriveID()), tasks);
        text += line(one->getRaidLevel(), one->getName(), one->getNumHardDrives(),
                     tasks.getProgressCount() ? tasks.getProgress(0).getType() : taskNone);
    }
    return text;
}

TEST_F(ClientOfEmptyController, MakesRenamesVerifiesAndDeletesEachLevel) {
    const struct {
        EnumRaidLevel level;
        std::uint32_t members, legs;
        bool redundant;
    } cases[] = {
        {raidLevelSimpleVolume, 1, 1, false},
        {raidLevelSpannedVolume, 2, 1, false},
        {raidLevel0, 2, 1, false},
        {raidLevel1, 2, 1, true},
        {raidLevel1E, 3, 1, true},
        {raidLevel5, 3, 1, true},
        {raidLevel5EE, 4, 1, true},
        {raidLevel10, 4, 2, true},
        {raidLevel50, 6, 2, true},
        {raidLevel6, 4, 1, true},
        {raidLevel60, 8, 2, true},
        {raidLevel6RS, 4, 1, true},
        {raidLevel60RS, 8, 2, true},
    };
    // Each round starts and ends with an empty controller. That is why the new logical drive has
    // number 0 each time and the same hard drives, from target 8 on, serve all levels.
    for (const auto& [level, members, legs, redundant] : cases) {
        SCOPED_TRACE(level);
        ASSERT_EQ(library.createLogicalDrive(controller, specOf(level, 8, members, legs), true), Ret());
        // The work started by the creation must be over, so that the only task seen later is the
        // verification.
        finishTasks();
        EXPECT_EQ(elsewhere(logicalDrives), line(level, "first name", members, taskNone));

        EXPECT_EQ(library.setLogicalDriveName(logical(0), "second name"), Ret());
        // Verifying needs redundancy: for the other levels the request must fail, and the next
        // line checks that it then leaves no task behind.
        EXPECT_EQ(library.synchronizeLogicalDrive(logical(0), false) == Ret(), redundant);
        EXPECT_EQ(elsewhere(logicalDrives), line(level, "second name", members, redundant ? taskBuildVerify : taskNone));

        finishTasks();
        EXPECT_EQ(library.deleteLogicalDrive(logical(0)), Ret());
        // A leftover would spoil all later rounds, so the test stops here instead of going on. The
        // renewal after it shows the library the freed space before the next creation.
        ASSERT_EQ(elsewhere(logicalDrives), "");
        renew();
    }
}

TEST_F(ClientOfEmptyController, JoinsLogicalDrivesToARaidVolume) {
    LogicalDriveSpec volume(raidLevelRaidVolume, EnumStripeSize(64), "volume");
    for (const std::uint32_t number : {0, 1}) {
        // The two mirrors take targets 8 and 9, then 10 and 11. The volume names its parts by
        // logical number instead of by drive, which relies on the numbers 0 and 1 being given in
        // order of creation.
        ASSERT_EQ(library.createLogicalDrive(controller, specOf(raidLevel1, 8 + 2 * number, 2), true).getReturn(), retSuccess);
        volume.chunks.emplace_back().setLogicalID(number);
    }
    finishTasks();
    const Ret made = library.createLogicalDrive(controller, volume, true);
    ASSERT_EQ(made.getReturn(), retSuccess);
    renew();
    // The number of the new volume comes from the result of its creation, not from a guess.
    EXPECT_EQ(library.setLogicalDriveName(logical(made.getUnsignedReturn()), "second name"), Ret());
    // A single line is expected: the two mirrors are no longer listed by themselves, and the
    // volume counts their four hard drives as its own. Deleting the volume then removes
    // everything.
    EXPECT_EQ(elsewhere(logicalDrives), line(raidLevelRaidVolume, "second name", 4, taskNone));
    EXPECT_EQ(library.deleteLogicalDrive(logical(made.getUnsignedReturn())), Ret());
    EXPECT_EQ(elsewhere(logicalDrives), "");
}

TEST_F(Client, MakesAndRemovesSpares) {
    // Lists the drives that are spares and, below each, the logical drives it is assigned to. A
    // global spare that is bound to none, like drive 13 of this host, has no such extra line.
    const auto spares = [](StorLibPlugin& other) {
        std::string text;
        for (const HardDrive* one : other.getAdapter(0)->hardDrives) {
            if (one->getSpareType() != spareNone) text += line(one->getDeviceID(), one->getSpareType());
            for (const LogicalDrive* served : one->assignedLogicals) text += line("for", served->getName());
        }
        return text;
    };
    const std::string before = line(13, spareGlobal);
    EXPECT_EQ(library.createGlobalHotSpare(drive(14)), Ret());
    EXPECT_EQ(library.createAssignedHotSpare(drive(15), only(logical(1))), Ret());
    EXPECT_EQ(elsewhere(spares), before + line(14, spareGlobal) + line(15, spareDedicated) + line("for", "DATA"));
    // The library has to see the new spares in its own tree before it is asked to remove them.
    renew();
    EXPECT_EQ(library.deleteHotSpare(drive(14)), Ret());
    EXPECT_EQ(library.deleteAssignedHotSpare(drive(15), only(logical(1))), Ret());
    EXPECT_EQ(elsewhere(spares), before);
}

TEST_F(Client, FollowsALostDriveUntilItIsRebuilt) {
    const auto stateAndMissing = [](StorLibPlugin& other) {
        const LogicalDrive& data = *other.getAdapter(0)->getLogicalDrive(1);
        std::vector<HardDrive*> members;
        data.getHardDrives(members);
        // A lost member keeps its place in the list of drives and is known only by this vendor
        // text, so counting the members would not reveal the loss.
        const auto isMissing = [](const HardDrive* member) { return std::string(member->getVendor()) == "*MISSING*"; };
        return line(data.getState(), std::ranges::count_if(members, isMissing));
    };
    ASSERT_EQ(elsewhere(stateAndMissing), line(logicalOptimal, 0));
    does({"pull", "10"});
    EXPECT_EQ(elsewhere(stateAndMissing), line(logicalDegraded, 1));

    renew();
    // Without the spare, the rebuild has to use the drive that is put back.
    EXPECT_EQ(library.deleteHotSpare(drive(13)), Ret());
    does({"insert", "10"});
    // Automatic failover makes the controller take up the returned drive, so the next look finds a
    // rebuild running and no member missing.
    EXPECT_EQ(library.setAutoFailover(controller, true), Ret());
    EXPECT_EQ(elsewhere(stateAndMissing), line(logicalDegradedRebuilding, 0));
    std::uint32_t percent = 0;
    // Looks at most 20 times, with time passing in between, so a rebuild that never ends cannot
    // hang the test; the final check of the state then fails. Progress is read afresh each time
    // without a new snapshot.
    for (int looks = 0; looks < 20; ++looks, does({"time", "10"})) {
        ProgressCollection tasks;
        ASSERT_EQ(library.getTasks(controller, tasks), Ret());
        if (tasks.getProgressCount() == 0) break;
        EXPECT_EQ(tasks.getProgress(0).getType(), taskRebuild);
        // Progress may stand still between two looks but not go back.
        EXPECT_GE(tasks.getProgress(0).getPercent(), percent);
        percent = tasks.getProgress(0).getPercent();
    }
    // Shows that the loop really watched the rebuild until late, and did not leave at once because
    // there was no task.
    EXPECT_GT(percent, 50u);
    EXPECT_EQ(elsewhere(stateAndMissing), line(logicalOptimal, 0));
}

// ---- Reports and refusals ----

TEST_F(Client, ReadsSmartReportsLogsAndEvents) {
    std::vector<char> report(1 << 20);
    // Each call gets a size variable of its own, so whatever the first leaves in its variable
    // cannot limit the second.
    std::uint32_t sataSize = 1 << 20, sasSize = 1 << 20;
    ASSERT_EQ(library.getSmartStats(controller, report.data(), sataSize), Ret());
    EXPECT_THAT(report.data(), HasSubstr("name=\"Temperature_Celsius\""));
    ASSERT_EQ(library.getSASSmartStats(controller, report.data(), sasSize), Ret());
    EXPECT_THAT(report.data(), HasSubstr("<PhysicalDriveSmartStats channel=\"0\" id=\"8\""));

    char* text = nullptr;
    ASSERT_EQ(library.getEvents(controller, 0, &text), Ret()); // from now on they are kept for this client
    // Another process deletes the logical drive, so the event cannot stem from this library's own
    // calls. It has to happen after the first getEvents(), which starts the collection.
    elsewhere([](StorLibPlugin& other) { return line(other.deleteLogicalDrive(logical(2)).getReturn()); });
    ASSERT_EQ(library.getEvents(controller, 0, &text), Ret());
    EXPECT_THAT(text, HasSubstr("eventType=\"RIR_EM_CONTAINER_DELETE\""));

    // Errors on drive 9 and the failure of drive 10 are caused before the logs are fetched; the
    // first three rows look for their traces. The 2 returns as the count of medium errors.
    does({"errors", "9", "5", "2"});
    does({"fail", "10"});
    const std::pair<EnumLogTypeRequest, const char*> logs[] = {
        {logDeviceErrors, "id=\"9\" senseKey4Cnt=\"0\" mediumErrCnt=\"2\""},
        {logDeadDrives, "type=\"5\""},
        {logEvents, "eventType=\"RIR_EM_DISK_FAILURE\""},
        {logUART, "line 100"},
        {logStatistics, "<logicaldrivestats id=\"1\" numReads=\"2001\""},
    };
    for (const auto& [type, part] : logs) {
        std::uint32_t size = 0;
        ASSERT_EQ(library.getControllerLog(controller, type, &text, &size, false), Ret()) << type;
        EXPECT_THAT(text, HasSubstr(part));
    }
    library.freeBuffer(text);
}

TEST_F(Client, IsToldWhyARequestIsRefusedAndNothingChanges) {
    const auto document = [](StorLibPlugin& other) {
        char* text = nullptr;
        return other.getXmlConfig(&text) == Ret() ? std::string(text) : "";
    };
    // Set before the table is built, because the row in which the firmware refuses a name depends
    // on it.
    answers("500/2/131", "w2=0"); // the command that writes a name
    const std::string before = elsewhere(document);
    // Without this, two empty documents would count as equal at the end and the test would prove
    // nothing.
    ASSERT_THAT(before, HasSubstr("\"DATA\""));
    // The requests run while the table is filled, in the order of the rows; the loop below only
    // compares what they returned. A status other than 0 appears just in the rows with
    // retApiError, where the controller itself was asked and said no. The rest are turned down
    // with a return code alone.
    const struct {
        const char* why;
        Ret result;
        ReturnCode code;
        std::int32_t status;
        const char* message;
    } cases[] = {
        {"no such logical drive", library.deleteLogicalDrive(logical(9)), retObjectNotFound, 0, "Unsupported Error (object not found)"},
        {"no logical drive", library.deleteLogicalDrive(drive(8)), retBadParam, 0, "Parameter Check failure occured (0x0)"},
        {"long name", library.setLogicalDriveName(logical(1), "seventeen letters"), retBadParam, 0,
         "Parameter Check failure occured (0x0)"},
        {"no such task", library.startTask(logical(1), taskFormat, nullptr), retNotSupported, 0, "The requested action is not supported"},
        {"firmware refuses", library.setLogicalDriveName(logical(1), "other"), retApiError, 348,
         "The call to set the logical device label on the controller failed."},
        {"space is taken", library.createLogicalDrive(controller, specOf(raidLevel1, 8, 2), true), retApiError, 148,
         "The specified free space is already in use by another logical device."},
        {"logical drives exist", library.setFunctionalMode(controller, modeHBA), retModeDrivesExist, 0,
         "Unsupported Error (unknown failure)"},
    };
    for (const auto& one : cases) {
        char message[277];
        EXPECT_EQ(one.result.getReturn(), one.code) << one.why;
        EXPECT_EQ(one.result.getAPIReturn(), one.status) << one.why;
        EXPECT_STREQ(one.result.getErrorMessage(message), one.message) << one.why;
    }
    // Compared as a truth value, so a failure does not print both documents in full.
    EXPECT_TRUE(elsewhere(document) == before);
}

// ---- Settings ----

struct Setting {
    const char* name;
    std::function<Ret(StorLibPlugin&)> change;
    std::function<long(Adapter&)> read;
    long expected;
};

// The functional mode changes only while there are no logical drives.
TEST_F(ClientOfEmptyController, ChangesEachSetting) {
    // Being static, it can be named in lambdas that capture nothing, however the calls take their
    // argument.
    static constexpr auto customMode = EnumPerformanceMode(29);
    // Where one call sets several values, the reader folds them into one number: spin-up limits 2
    // and 3 become 2 * 10 + 3 = 23, and the times 480 and 1080 with the days 0x3E add up to 1622.
    // The rows share one controller and keep their effects; the mode comes last, so no other
    // setting is made under the new mode.
    const std::vector<Setting> settings = {
        {"alarm", [](auto& l) { return l.setAlarmState(controller, alarmOff); }, [](auto& a) { return long{a.getAlarmState()}; }, alarmOff},
        {"scrub", [](auto& l) { return l.setDataScrubActive(controller, true); }, [](auto& a) { return long{a.IsDataScrubbingActive()}; },
         1},
        {"scrub rate", [](auto& l) { return l.setDataScrubRate(controller, 20U); }, [](auto& a) { return long{a.getDataScrubRate()}; }, 20},
        {"failover", [](auto& l) { return l.setAutoFailover(controller, true); }, [](auto& a) { return long{a.IsAutoFailoverEnabled()}; },
         1},
        {"copy back", [](auto& l) { return l.setCopyBack(controller, true); }, [](auto& a) { return long{a.IsCopyBackEnabled()}; }, 1},
        {"drive caches", [](auto& l) { return l.setControllerPhysicalDriveCache(controller, driveWriteThrough, driveWriteBack); },
         [](auto& a) { return long{a.getSataHDCacheMode()} * 10 + a.getSasHDCacheMode(); }, driveWriteThrough * 10 + driveWriteBack},
        {"cache policy", [](auto& l) { return l.setGlobalPhysicalDevicesWriteCachePolicy(controller, globalWriteCacheEnabled); },
         [](auto& a) { return long{a.getGlobalPhysicalDevicesWriteCachePolicy()}; }, globalWriteCacheEnabled},
        {"priority", [](auto& l) { return l.setDefaultLDTaskPriority(controller, priorityLow, false); },
         [](auto& a) { return long{a.getDefaultLDTaskPriority()}; }, priorityLow},
        {"performance", [](auto& l) { return l.setPerformanceMode(controller, EnumPerformanceMode(3)); },
         [](auto& a) { return long{a.getPerformanceMode()}; }, 3},
        {"stay awake", [](auto& l) { return l.setPMControllerStayAwakePeriod(controller, 480, 1080, 1, 0x3E); },
         [](auto& a) { return long{a.getPMStayAwakeStart()} + a.getPMStayAwakeEnd() + a.getPMStayAwakeDays(); }, 480 + 1080 + 0x3E},
        {"spin-up", [](auto& l) { return l.setPMControllerSpinupLimits(controller, 2, 3); },
         [](auto& a) { return long{a.getPMSpinupInternalLimit()} * 10 + a.getPMSpinupExternalLimit(); }, 23},
        {"coherency check", [](auto& l) { return l.enableTesselCoherencyCheck(controller, true); },
         [](auto& a) { return long{a.isTesselBgCheckEnabled()}; }, 1},
        {"flush rate", [](auto& l) { return l.setTesselFlushAndFetchRate(controller, 200); },
         [](auto& a) { return long{a.getTesselFlushAndFetchRate()}; }, 200},
        {"dirty pages", [](auto& l) { return l.setDirtyPageThresholdValue(controller, 70); },
         [](auto& a) { return long{a.getDirtyPageThresholdValue()}; }, 70},
        {"balance", [](auto& l) { return l.setTesselRWFactor(controller, 3, 7); },
         [](auto& a) { return long{a.getTesselReadFactor()} * 10 + a.getTesselWriteFactor(); }, 37},
        {"NCQ", [](auto& l) { return l.setSataNCQ(controller, false); }, [](auto& a) { return long{a.isSataNCQEnabled()}; }, 0},
        {"statistics", [](auto& l) { return l.setStatisticDataCollectionMode(controller, false); },
         [](auto& a) { return long{a.isStatisticDataCollectionEnabled()}; }, 0},
        {"preservation", [](auto& l) { return l.setDDRCachePreservation(controller, true); },
         [](auto& a) { return long{a.IsDDRCachePreservationEnabled()}; }, 1},
        {"log level", [](auto& l) { return l.setMonitorLogSeverityLevel(controller, EnumHistoryBufferLogSevLevel(2)); },
         [](auto& a) { return long{a.getMonitorLogSeverityLevel()}; }, 2},
        {"link rate", [](auto& l) { return l.setGlobalMaxSASPhyLinkRate(controller, linkRate6Gbit); },
         [](auto& a) { return long{a.getGlobalMaxSASPhyLinkRate()}; }, linkRate6Gbit},
        {"error profile", [](auto& l) { return l.setErrorTunableProfile(controller, errorTunableRelaxed); },
         [](auto& a) { return long{a.getErrorTunableProfileID()}; }, errorTunableRelaxed},
        {"error parameter",
         [](auto& l) {
             ERROR_TUNABLE_PARAM_STRUCT params{1, {17}};
             return l.setErrorTunableParam(controller, &params);
         },
         [](auto& a) {
             ERROR_TUNABLE_PARAM_STRUCT params{};
             // The value is read from the user-defined profile, not from the relaxed one chosen in
             // the row before.
             a.getErrorTunableParam(errorTunableUserDefined, &params);
             return long{params.values[0]};
         },
         17},
        {"custom performance",
         [](auto& l) {
             PERF_MODE_PARAMS params{};
             // The present values are read first and only one is altered, so writing the whole
             // structure back does not reset the others.
             l.GetPerfModeParameters(controller, customMode, params);
             params.values[0] = 33;
             return l.SetPerfModeParameters(controller, customMode, params);
         },
         [](auto& a) {
             PERF_MODE_PARAMS params{};
             a.GetPerfModeParameters(customMode, params);
             return long{params.values[0]};
         },
         33},
        {"PBSI",
         [](auto& l) {
             // The reader puts 3 into the upper byte and 0x22 into the lower one, which gives
             // 0x322.
             _PBSI_REQ_RESP_STRUCT request{0, 3, 0x22, {}};
             return l.setPbsiConfiguration(controller, request);
         },
         [](auto& a) { return long{a.getPbsiConfig()} << 8 | a.getPbsiSlaveAddr(); }, 0x322},
        {"mode", [](auto& l) { return l.setFunctionalMode(controller, modeRaidExposeRaw); },
         [](auto& a) { return long{a.getFunctionalMode()}; }, modeRaidExposeRaw},
    };
    for (const Setting& setting : settings) {
        SCOPED_TRACE(setting.name);
        const auto value = [&](StorLibPlugin& other) { return line(setting.read(*other.getAdapter(0))); };
        // The setting must not have the expected value beforehand; otherwise a call that does
        // nothing would pass.
        EXPECT_NE(elsewhere(value), line(setting.expected));
        EXPECT_EQ(setting.change(library), Ret());
        EXPECT_EQ(elsewhere(value), line(setting.expected));
        // Brings the library's own tree up to date, so the next row starts from the settings as
        // they now are.
        renew();
    }
}

// No snapshot shows this setting: the controller only tells that it is so already.
TEST_F(Client, SwitchesSsdWriteCachingOn) {
    EXPECT_EQ(library.setTesselWrite(controller, true), Ret());
    // Here the look is itself a request: the child repeats the call, and a process that knows
    // nothing of the first one gets status 645 from the controller.
    EXPECT_EQ(elsewhere([](StorLibPlugin& other) { return line(other.setTesselWrite(controller, true).getAPIReturn()); }), line(645));
}

} // namespace
