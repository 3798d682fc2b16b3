// Command lines that are run again and again, each time with the next of their requests to the controller failing. Whichever it is,
// a line that succeeds has done and shown all, and one that fails leaves nothing that it was not asked for.
#include <memory>

#include "Command/Qor/common/link/send.h"
#include "tests/cli/CommandLine.h"

namespace {

// Every line starts with the same snapshot. It is swept only for lines that go by what it may lack.
enum Part { all, afterSnapshot, lastTen };

struct Row {
    const char* name;
    const char* line;
    Part part = all;
    std::vector<const char*> before = {}; // lines that prepare the controller
    unsigned controllers = 1;             // the line is meant for the first
    int value = 0;                        // when nothing fails
};

void PrintTo(const Row& row, std::ostream* out) { *out << row.line; }

const Row rows[] = {
    {"Report", "GETCONFIG 1"},
    {"Tasks", "GETSTATUS 1", afterSnapshot, {"TASK START 1 LOGICALDRIVE 1 verify_fix", "TASK START 1 DEVICE 0 14 verify"}},
    {"SavedFile", "SAVECONFIG /tmp/saved.xml /tmp/saved.log", afterSnapshot},
    {"DeleteAll", "DELETE 1 LOGICALDRIVE ALL", all, {}, 2},
    {"InitialiseMember", "TASK START 1 DEVICE 0 10 initialize", all, {}, 1, 2},
    {"CreateOnFullDrives", "CREATE 1 LOGICALDRIVE 100 0 0 14 0 15", all, {"CREATE 1 LOGICALDRIVE MAX 0 0 14 0 15"}, 1, 2},
    {"RemoveSpare", "SETSTATE 1 DEVICE 0 14 RDY", all, {"SETSTATE 1 DEVICE 0 14 HSP LOGICALDRIVE 0 1"}},
    {"Reset", "SETCONFIG 1 DEFAULT", afterSnapshot, {"DELETE 1 LOGICALDRIVE 0 2", "SETSTATE 1 DEVICE 0 14 DDD"}},
    {"Renumber", "BOOTDEVICE 1 LOGICALDRIVE 1", lastTen},
    {"Combine",
     "CREATE 1 LOGICALDRIVE RVOLUME 0 1",
     afterSnapshot,
     {"DELETE 1 LOGICALDRIVE ALL", "CREATE 1 LOGICALDRIVE 100 0 0 8 0 9", "CREATE 1 LOGICALDRIVE 100 0 0 14 0 15"}},
    {"Rescan", "RESCAN 1", lastTen},
};

// How often a report or a saved file names drives, logical devices, segments, tasks and their states. All else is optional.
std::vector<std::size_t> essentials(const std::string& text) {
    std::vector<std::size_t> counts;
    for (const char* word : {"Hard drive", "Logical device number", "Segment", "Degraded", "Failed", "Online", "Hot Spare", "Task ID",
                             "<HardDrive", "<LogicalDrive", "<Chunk", "state=\"1\""}) {
        counts.push_back(0);
        for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) ++counts.back();
    }
    return counts;
}

class FailureSweep : public CommandLine, public testing::WithParamInterface<Row> {
protected:
    struct Outcome {
        int value;
        std::string text;
        std::vector<std::string> objects; // one for each place of a drive or logical drive in a controller
        std::size_t changes;              // requests that are meant to change something
    };

    FailureSweep() {
        std::filesystem::remove_all(folder);
        uvosim::control({"new", folder, std::to_string(GetParam().controllers)});
        for (const char* one : GetParam().before) EXPECT_EQ(line(one).value, 0) << one;
        for (unsigned i = 0; i < GetParam().controllers; ++i) start.push_back(std::make_unique<uvosim::State>(uvosim::controller(i)));
        startTime = uvosim::now(uvosim::controller());
    }

    std::vector<std::string> objects() const {
        std::vector<std::string> list;
        for (unsigned i = 0; i < start.size(); ++i) {
            const uvosim::Controller& c = uvosim::controller(i);
            list.push_back(c.pausedUntil > uvosim::now(c) ? "paused" : "running");
            for (const uvosim::PhyDev& drive : c.drive)
                list.push_back("drive " + std::to_string(drive.kind) + (drive.spare() ? " spare" : "") + (drive.failed() ? " failed" : ""));
            for (const uvosim::LogDev& ld : c.ld) {
                list.push_back(ld.use ? "logical drive " + std::to_string(ld.info.uid) + " of " + std::to_string(ld.info.numBlocks) : "");
                list.push_back(std::to_string(ld.use ? std::ranges::count(ld.spare, 1) : 0) + " spares");
            }
        }
        return list;
    }

    // The line, on controllers as they were at the start.
    Outcome runLine() {
        for (unsigned i = 0; i < start.size(); ++i) static_cast<uvosim::State&>(uvosim::controller(i)) = *start[i];
        uvosim::passTime(uvosim::controller(), startTime - uvosim::now(uvosim::controller()));
        write("/tmp/saved.xml", "");
        const Answer answer = line(GetParam().line);
        std::size_t changes = 0;
        for (std::uint64_t number = seen; number < uvosim::controller().requests; ++number) changes += isChange(number);
        return {answer.value, answer.text + read("/tmp/saved.xml"), objects(), changes};
    }

    static bool isChange(std::uint64_t number) {
        const uvosim::Row* command = uvosim::findRow(request(number).fib);
        return command && command->effect == uvosim::changes;
    }

    static const uvosim::Sent& request(std::uint64_t number) {
        const auto& log = uvosim::controller().log;
        return log[number % std::size(log)];
    }

    std::vector<std::unique_ptr<uvosim::State>> start;
    std::int64_t startTime = 0;
};

TEST_P(FailureSweep, EndsAsAFailureOrDoesAll) {
    line("GETVERSION 1");
    const std::uint64_t snapshot = uvosim::controller().requests - seen;
    const std::vector<std::string> before = objects();
    const Outcome good = runLine();
    const std::uint64_t requests = uvosim::controller().requests - seen;
    ASSERT_EQ(good.value, GetParam().value) << good.text;

    constexpr std::uint64_t counting = 4; // the last requests of the snapshot count the controllers
    const std::uint64_t first[] = {0, snapshot - counting, requests - 10};
    for (std::uint64_t k = first[GetParam().part]; k < requests && !HasFailure(); ++k) {
        for (const char* failure : {"errno=EIO", "w0=5"}) { // by the driver, by the firmware
            answersAgain();
            does({"override", std::to_string(uvosim::anyCommand), "skip=" + std::to_string(k), "times=1", failure});
            const Outcome outcome = runLine();
            const uvosim::Sent& failed = request(seen + k);
            SCOPED_TRACE(testing::Message() << "request " << k << ", " << uvosim::nameOfRequest(failed) << ", " << failure);
            if (outcome.value == 0) {
                EXPECT_EQ(good.value, 0) << outcome.text;
                EXPECT_TRUE(outcome.objects == good.objects) << outcome.text;
                EXPECT_EQ(essentials(outcome.text), essentials(good.text)) << outcome.text;
            }
            for (std::size_t i = 0; i < before.size(); ++i)
                EXPECT_TRUE(outcome.objects[i] == before[i] || outcome.objects[i] == good.objects[i]) << i << ": " << outcome.objects[i];
            EXPECT_TRUE(good.changes > 0 || outcome.changes == 0) << outcome.text;
            if (failed.fib.command != 500) break; // only container commands have a status in word 0
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Lines, FailureSweep, testing::ValuesIn(rows), [](const auto& row) { return row.param.name; });

// A line that is killed sends nothing more, not even what would mend the half of its work that is done.
using KilledLine = FailureSweep;

TEST_P(KilledLine, LeavesEveryLogicalDriveWithinReach) {
    const auto hidden = [] {
        std::vector<std::uint32_t> numbers;
        for (std::uint32_t n = uvosim::hostVisible; n < uvosim::logDevCount; ++n) {
            const uvosim::LogDev& ld = uvosim::controller().ld[n];
            if (ld.use && ld.top == uvosim::none && !ld.original) numbers.push_back(n);
        }
        return numbers;
    };
    const auto drives = [] { return std::ranges::count(uvosim::controller().ld, uvosim::LogDev::used, &uvosim::LogDev::use); };
    const auto before = drives();
    ASSERT_EQ(runLine().value, 0);
    const std::uint64_t requests = uvosim::controller().requests - seen;
    std::uint64_t k = 0;
    while (k < requests && request(seen + k).fib.word(1) != CT_MOVE_CONTAINER) ++k;
    ASSERT_LT(k, requests);
    for (; k < requests && !HasFailure(); ++k) {
        SCOPED_TRACE(testing::Message() << "request " << k);
        answersAgain();
        does({"override", std::to_string(uvosim::anyCommand), "skip=" + std::to_string(k), "errno=EIO"});
        runLine();
        answersAgain();
        EXPECT_EQ(line("RESCAN 1").value, 0);
        EXPECT_THAT(hidden(), testing::IsEmpty());
        EXPECT_GE(drives(), before);
    }
}

// Those that give logical devices other numbers on the way.
std::vector<Row> movingRows() {
    std::vector<Row> moving;
    std::ranges::copy_if(rows, std::back_inserter(moving),
                         [](const Row& row) { return row.name == std::string("Renumber") || row.name == std::string("Combine"); });
    return moving;
}

INSTANTIATE_TEST_SUITE_P(Lines, KilledLine, testing::ValuesIn(movingRows()), [](const auto& row) { return row.param.name; });

using SickController = CommandLine;

TEST_F(SickController, IsShownAndRepairedAsFarAsItCanBeRead) {
    answers("500/2/249", "w4=226"); // no logical drive tells its segments
    const Answer report = line("GETCONFIG 1");
    EXPECT_EQ(report.value, 1);
    EXPECT_NE(report.text.find("Device #11"), std::string::npos);
    EXPECT_EQ(line("SETSTATE 1 DEVICE 0 10 HSP").value, 1); // a member, which looks free
    EXPECT_EQ(line("CREATE 1 LOGICALDRIVE 100 1 0 14 0 15", true).value, 1) << "a question about what cannot be done";
    for (const char* repair : {"RESCAN 1", "TASK START 1 DEVICE 0 15 initialize force", "DELETE 1 LOGICALDRIVE 1"})
        EXPECT_EQ(line(repair).value, 0) << repair;
}

TEST_F(SickController, DoesWhatNeedsNothingOfWhatIsUnread) {
    ASSERT_EQ(line("SETSTATE 1 DEVICE 0 14 HSP LOGICALDRIVE 0").value, 0);
    answers("500/12", "errno=5"); // the enclosures
    for (const char* wanted : {"SETPRIORITY 1 low current", "SETSTATE 1 DEVICE 0 14 RDY"}) EXPECT_EQ(line(wanted).value, 0) << wanted;
    answersAgain();
    answers("500/12", "w0=21"); // the controller answers, but they do not
    for (const char* wanted : {"GETSTATUS 1", "GETCONFIG 1", "SAVECONFIG /tmp/saved.xml /tmp/saved.log", "SETCONFIG 1 DEFAULT"})
        EXPECT_EQ(line(wanted).value, 0) << wanted;
}

TEST_F(SickController, IsToldApartFromAFailedCreationByTheWaitForItsTask) {
    does({"override", "500/2/229", "skip=6", "errno=EIO"}); // two opens and a snapshot read both lists before the creation
    const Answer created = line("CREATE 1 LOGICALDRIVE METHOD clear SYNC 1000 1 0 14 0 15");
    EXPECT_EQ(created.value, 0);
    EXPECT_NE(created.text.find("its initialization could not be followed"), std::string::npos) << created.text;
    EXPECT_TRUE(uvosim::controller().ld[3].use);
}

// What was not read has a default, which must not pass for the controller's own value.
TEST_F(SickController, IsNotToldToHaveASettingThatWasNotRead) {
    const struct {
        const char *request, *line;
    } cases[] = {
        {"500/2/239", "SETCACHE 1 DEVICEALL disable"},
        {"704", "FAILOVER 1 off"}, // the controller cannot be opened
        {"704", "SETNCQ 1 disable"},
        {"704", "RESCAN 1 status"},
        {"704", "SETNAME 1 LOGICALDRIVE 0 x"},
        {"500/2/234", "SETNAME 1 LOGICALDRIVE 1 FAST"}, // the name of another one
        {"704", "GETCONFIG 1 LD 1"},
        {"500/2/1000", "PRESERVECACHE 1 LD"},
        {"700", "TASK STOP 1 LOGICALDRIVE 1"},
        {"704", "SMARTSTATS 1 0 8"},
        {"704", "ATAPASSWORD 1 SET x 0 8"},
        {"704", "GETVERSION"},
        {"704", "GETSMARTSTATS 1"},
        {"500/2/248", "GETSMARTSTATS 1"},
        {"500/2/248", "PHYERRORLOG 1 DEVICE ALL"},
        {"500/2/248", "SETCONNECTORMODE 1 0 1"},
        {"500/2/247", "SETCONTROLLERMODE 1 1"}, // spares stand in the way
        {"500/2/234", "SETPRIORITY 1 low current"},
        {"500/2/248", "IDENTIFY 1 LOGICALDRIVE 1 START"},
        {"500/2/247", "IDENTIFY 1 ALL START"},
        {"500/2/248", "EXPANDERLIST 1"},
        {"704", "GETXML"},
    };
    for (const auto& row : cases) {
        does({"override", row.request, "times=1000", row.request[0] == '7' ? "w0=1" : "errno=5"});
        const Answer answer = line(row.line);
        EXPECT_EQ(answer.value, 1) << row.line << answer.text;
        for (const char* guess : {"already", "does not exist", "No logical devices", "No cache section", "no running task"})
            EXPECT_EQ(answer.text.find(guess), std::string::npos) << answer.text;
        answersAgain();
    }
}

// Neither a report nor a saved file has a value for it then, and the command sets it whatever it is.
TEST_F(SickController, ShowsNoSettingThatItRefusesToTell) {
    const struct {
        const char *request, *label, *attribute, *line;
    } cases[] = {
        {"500/2/169", "Automatic Failover", " automaticFailOver=", "FAILOVER 1 ON"},
        {"500/2/206", "Background consistency check period", " dataScrubRate=", "CONSISTENCYCHECK 1 PERIOD 10 NOPROMPT"},
        {"500/2/239", "Write Cache Policy", " globalPhysicalDevicesWriteCachePolicy=", "SETCACHE 1 DEVICEALL DISABLE NOPROMPT"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.label);
        EXPECT_NE(line("GETCONFIG 1").text.find(row.label), std::string::npos);
        answers(row.request, "w0=5");
        const Answer report = line("GETCONFIG 1");
        EXPECT_EQ(report.value, 0);
        EXPECT_EQ(report.text.find(row.label), std::string::npos);
        EXPECT_EQ(line("SAVECONFIG /tmp/saved.xml /tmp/saved.log").value, 0);
        EXPECT_EQ(read("/tmp/saved.xml").find(row.attribute), std::string::npos);
        EXPECT_EQ(line(row.line).value, 0);
        answersAgain();
    }
}

struct ClassicController : CommandLine {
    ClassicController() : CommandLine("classic") {}
};

TEST_F(ClassicController, CannotTellItsDrivesAndIsNotTakenForEmpty) {
    for (const char* one : {"GETCONFIG 1", "GETXML", "SAVECONFIG /tmp/saved.xml", "BOOTDEVICE 1 DISPLAYBOOTDEVICE", "DELETE 1 TESSEL",
                            "SETALARM 1 0 30 ON", "SETPRIORITY 1 5 LOW"})
        EXPECT_EQ(line(one).value, 1) << one;
    for (const char* one : {"GETVERSION", "GETSMARTSTATS 1", "PRESERVECACHE 1 LD", "TASK START 1 DEVICE ALL initialize force"})
        EXPECT_EQ(line(one).value, 0) << one;
}

TEST_F(ClassicController, HasFailedADriveWhateverItDoesNotTellAfterwards) {
    does({"override", "500/2/154", "skip=1", "times=1", "errno=5"}); // the drive's slice
    EXPECT_EQ(line("SETSTATE 1 DEVICE 0 14 DDD").value, 0);
    EXPECT_EQ(sent(500, CT_GET_SLICE_FROM_DEVT).size(), 2U);
}

// The drives of one that was not read look free.
TEST_F(SickController, ShowsNoDriveAsReadyWhenLogicalDrivesAreUnread) {
    does({"override", "371", "skip=2", "times=1", "errno=5"});
    const std::string report = line("GETCONFIG 1 PD").text;
    for (const char* guess : {": Ready\n", "Unused Size"}) EXPECT_EQ(report.find(guess), std::string::npos) << report;
    EXPECT_NE(line("GETCONFIG 1 PD").text.find(": Ready\n"), std::string::npos);
}

TEST_F(SickController, IsNotOneWhoseLogicalDriveWentAwayWhileItWasRead) {
    answers("500/2/234", "w4=219");
    EXPECT_EQ(line("GETCONFIG 1").value, 0);
    answersAgain();
    does({"override", "500/2/234", "skip=2", "times=1", "w4=219"}); // it only changed its list
    EXPECT_NE(line("GETCONFIG 1").text.find("Logical device number 2"), std::string::npos);
}

} // namespace
