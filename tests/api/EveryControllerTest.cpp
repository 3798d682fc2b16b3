// One program for every kind of controller, written against the exported functions alone: it finds a controller, reads it, makes
// and changes logical drives and looks after the rest of it.
#include <functional>
#include <memory>
#include <set>

#include "tests/api/NewDrive.h"

namespace {

// That is 512 MiB on drives with blocks of 512 bytes and 4 GiB on those with 4096.
constexpr std::uint32_t zone = 1048576; // blocks that each member takes
constexpr std::uint32_t deleteDrive = 10, scrub = 21, rename = 22;
constexpr int suspend = 0, resume = 1, stop = 2;

// The parameter names the preset that the simulated controller starts from. The tests change its
// configuration through handle and call reopen() to read it afresh, while watcher stays open
// throughout and collects the events.
class EveryController : public SimulatedHost, public testing::WithParamInterface<const char*> {
protected:
    EveryController() : SimulatedHost(GetParam()) {
        EXPECT_EQ(open(&watcher), 1U);
        // Opens the event channel and throws away what is already there, so later calls return
        // only what the test caused.
        events(); // from now on
        if (!isForeign()) return;
        for (const char* target : {"20", "21", "22", "23", "24", "25"}) does({"insert", target, "sas"}); // it has two drives only
        // The new drives are listed only after reopening, and they must be initialized before
        // space on them can be used. The targets below 20 are the drives it had from the start and
        // are left as they are.
        reopen();
        for (const RIR_STORAGE_DEVICE& device : devices()) {
            if (device.target < 20) continue;
            EXPECT_EQ(RirInitStorageDeviceForRir(handle, 0, &device, 0), 1U);
        }
        reopen();
    }

    ~EveryController() override { RirCloseAdapter(watcher); }

    // Goes by the preset "small". The preset "foreign" is treated like the ordinary ones, apart
    // from its answer to the statistics call.
    static bool isForeign() { return GetParam() == std::string("small"); }

    // The call returns the drive after the one it is given, and the first for null. The address is
    // taken anew in each round, because push_back may move the list. The end, like an error, is a
    // status other than 1.
    std::vector<RIR_STORAGE_DEVICE_INFO> deviceInfos() const {
        std::vector<RIR_STORAGE_DEVICE_INFO> list;
        RIR_STORAGE_DEVICE_INFO info{};
        while (RirGetStorageDeviceInfo(handle, 1, list.empty() ? nullptr : &list.back().device, &info) == 1) list.push_back(info);
        return list;
    }
    std::vector<RIR_STORAGE_DEVICE> devices() const {
        std::vector<RIR_STORAGE_DEVICE> list;
        for (const auto& info : deviceInfos()) list.push_back(info.device);
        return list;
    }
    std::vector<RIR_CONTAINER_INFO_EXTND> logicalDrives() const {
        std::vector<RIR_CONTAINER_INFO_EXTND> list;
        RIR_CONTAINER_INFO_EXTND info{};
        while (RirGetContainerInfo2(handle, 1, list.empty() ? nullptr : &list.back().id, &info, sizeof info) == 1) list.push_back(info);
        return list;
    }
    RIR_CONTAINER_INFO_EXTND logicalDrive(const tag_RIR_CONTAINER& id) const {
        for (const auto& info : logicalDrives()) {
            if (info.id == id) return info;
        }
        // An empty record for a drive that is not listed, so the comparisons of type, name or
        // member count in the tests fail instead of reading something stale.
        return {};
    }
    // A free place on each of so many drives.
    std::vector<RIR_STORAGE_DEVICE_SPACE> places(std::size_t count) const {
        RIR_PARTITION_CACHE_ELEMENT* list = nullptr;
        std::uint32_t size = 0;
        EXPECT_EQ(RirGetSortedPartitionList(handle, &size, &list), 1U);
        // The library allocates the list and the caller must release it with free, also when the
        // function is left early.
        const std::unique_ptr<RIR_PARTITION_CACHE_ELEMENT, decltype(&std::free)> owner(list, std::free);
        std::vector<RIR_STORAGE_DEVICE_SPACE> found;
        constexpr std::uint32_t freeSpace = 5;
        for (const auto& info : deviceInfos()) {
            // The first free stretch on this drive that is large enough. At most one is taken per
            // drive, so the places lie on different drives, as the members of a redundant logical
            // drive must.
            const auto space = std::find_if(list, list + size, [&](const auto& element) {
                return element.kind == freeSpace && element.partition.drive == info.deviceHandle && element.partition.count >= zone;
            });
            if (space == list + size || found.size() == count || info.blockSize != blockSize) continue;
            // Blocks become bytes here. The zone is widened first because 1048576 * 4096 is
            // 4294967296, one more than 32 bits can hold.
            found.push_back({info.device, space->partition.start * blockSize, std::uint64_t{zone} * blockSize});
        }
        // Too few places are reported, but the shorter list is still returned.
        EXPECT_EQ(found.size(), count);
        return found;
    }
    // The task of a logical drive; 0 for none.
    std::uint32_t taskOf(const tag_RIR_CONTAINER& id) const {
        RIR_TASK_DESCRIPTOR tasks[9];
        std::uint32_t count = 0;
        // The size is given in bytes and leaves room for nine tasks; the first one is used.
        EXPECT_EQ(RirGetTaskList(handle, nullptr, &id, tasks, &count, sizeof tasks), 1U);
        return count ? tasks[0].taskId : 0;
    }
    // Empties the queue of watcher, so a second call returns only what has happened since.
    // Repeated types appear once.
    std::set<std::uint32_t> events() const {
        std::set<std::uint32_t> types;
        tag_RIR_EVENT event;
        while (RirPollForEvent(watcher, sizeof event, &event) == 1) types.insert(event.eventType);
        return types;
    }
    tag_RIR_CONTAINER create(const NewDrive& drive) {
        tag_RIR_CONTAINER id{};
        EXPECT_EQ(drive.create(handle, &id), 1U);
        // Reads the configuration again, so that the new logical drive is found by the searches
        // that follow.
        reopen();
        return id;
    }

    void* watcher = nullptr;
    const std::uint32_t blockSize = GetParam() == std::string("large") ? 4096 : 512; // of the drives that the test uses
};

TEST_P(EveryController, IsFoundAndOpenedWithFewRequests) {
    int found = 0;
    const auto count = [](RIR_STATUS status, _tagRIR_ADAPTER_ENUM_INFO*, void* context) {
        *static_cast<int*>(context) += status == 1;
        return RIR_STS_SUCCESS;
    };
    EXPECT_EQ(RirEnumAdaptersA("", "", &found, count), 1U);
    EXPECT_EQ(found, 1);

    for (const auto& info : deviceInfos()) EXPECT_EQ(info.rirFingerprint >> 60, 5U) << "a world-wide name begins with 5";
    const std::size_t drives = deviceInfos().size();
    std::size_t legs = 0;
    const auto all = logicalDrives();
    // Members that are logical drives themselves cost requests of their own, as the two mirrors of
    // a RAID 10 do; plain drives are counted above.
    for (const auto& info : all) legs += info.membersAreDrives ? 0 : info.memberCount;
    forget();
    void* other = nullptr;
    ASSERT_EQ(open(&other), 1U);
    // Keeps opening cheap. With eight drives and one RAID 5, for example, 25 + 8 + 3 * (1 + 0) =
    // 36 requests are allowed.
    EXPECT_LE(uvosim::controller().requests - seen, 25 + drives + 3 * (all.size() + legs));
    RirCloseAdapter(other);
}

TEST_P(EveryController, MakesLogicalDrivesOfEveryLevel) {
    // Type is the number used for creating and listedAs the one that the list reports; they are
    // different numberings, so a RAID 5 is made as 7 and listed as 4.
    struct Level {
        const char* name;
        std::uint32_t type, members, legs, listedAs;
        bool redundant;
    };
    // Each round deletes what it made, so this count must hold again at its end and the space is
    // free for the next level.
    const std::size_t before = logicalDrives().size();
    for (const Level& level : {Level{"volume", 1, 1, 1, 3, false},
                               {"RAID 0", 2, 2, 1, 2, false},
                               {"RAID 1", 3, 2, 1, 1, true},
                               {"RAID 10", 4, 4, 2, 13, true},
                               {"RAID 1E", 5, 3, 1, 40, true},
                               {"RAID 5", 7, 3, 1, 4, true},
                               {"RAID 50", 8, 6, 2, 26, true},
                               {"RAID 5EE", 9, 4, 1, 34, true},
                               {"RAID 6", 11, 4, 1, 45, true},
                               {"RAID 60", 12, 8, 2, 50, true}}) {
        SCOPED_TRACE(level.name);
        constexpr std::uint32_t build = 2, raid6 = 11;
        NewDrive wanted{.type = level.type,
                        .name = "new",
                        .legs = level.legs,
                        .method = build,
                        .blockSize = blockSize,
                        .members = places(level.members)};
        // Types 11 and 12, RAID 6 and RAID 60, are refused with 6 here, and nothing has to be
        // deleted.
        if ((isForeign() || GetParam() == std::string("noraid6")) &&
            level.type >= raid6) { // it does not tell how it lays out two parity blocks
            EXPECT_EQ(wanted.create(handle), 6U);
            continue;
        }
        const auto id = create(wanted);
        EXPECT_EQ(logicalDrive(id).type, level.listedAs);
        EXPECT_EQ(RirExposeCtrToOs(handle, int(id.number), 0), 1U);

        // A copy that can be changed, since id is constant and is needed unaltered for the
        // searches below.
        auto drive = id;
        std::string name = level.name;
        const tag_RIR_CONTAINER_PARAMS cache{1, 1, 0, 0};
        EXPECT_EQ(RirContainer(handle, &drive, rename, name.data()), 1U);
        EXPECT_EQ(RirContainerSetCacheParams(handle, &id, &cache), 1U);
        reopen();
        EXPECT_EQ(logicalDrive(id).name, name);

        // A redundant level must have a task running and the others none; without one the actions
        // are refused with 100. Stop comes last, so that the task is gone before the next
        // operation is started.
        const auto control = [&] {
            const std::uint32_t task = taskOf(id);
            EXPECT_EQ(task != 0, level.redundant);
            for (const int action : {suspend, resume, stop}) EXPECT_EQ(RirTask(handle, task, action), task ? 1U : 100U);
        };
        // Controls the task that building the logical drive began.
        control();
        // Scrubbing needs redundancy, so a volume and a RAID 0 must refuse it. Where it is
        // accepted, it starts the task that the second control() stops.
        EXPECT_EQ(RirContainer(handle, &drive, scrub, nullptr) == 1, level.redundant);
        control();
        EXPECT_EQ(RirContainer(handle, &drive, deleteDrive, nullptr), 1U);
        EXPECT_TRUE(events().contains(RIR_EM_CONTAINER_DELETE));
        reopen();
        EXPECT_EQ(logicalDrives().size(), before);
    }
}

TEST_P(EveryController, MirrorsSplitsAndReshapes) {
    const auto spaces = places(4);
    auto volume = create({.type = 1, .blockSize = blockSize, .members = {spaces[0]}});
    ASSERT_EQ(RirCreateMirrorFromVolume(handle, &volume, 1, &spaces[1].device), 1U);
    // Moves the controller's clock on, so that the copying is finished before the result is read.
    does({"time", "61"});
    reopen();
    EXPECT_EQ(logicalDrive(volume).type, 1U);
    tag_RIR_CONTAINER half{};
    // Splitting leaves two logical drives of one member each: the old one and the one returned in
    // half.
    ASSERT_EQ(RirMirror(handle, 1, &volume, &half), 1U);
    reopen();
    EXPECT_EQ(logicalDrive(volume).memberCount, 1U);
    EXPECT_EQ(logicalDrive(half).memberCount, 1U);

    // The places are looked up again because the mirror has used some of the space. They come in
    // the order of the drives, so the third and fourth are taken here and the first with room is
    // left for the reshaping below.
    const auto stripe = create({.type = 2, .blockSize = blockSize, .members = {places(4)[2], places(4)[3]}});
    const RIR_STORAGE_DEVICE more = places(1)[0].device;
    ASSERT_EQ(RirMorphContainer(handle, &stripe, 4, 1, &more, 0, 0, 1, 0), 1U); // to RAID 5
    does({"time", "61"});
    reopen();
    // The listed type 4, a RAID 5, where a stripe is listed as 2.
    EXPECT_EQ(logicalDrive(stripe).type, 4U);
}

TEST_P(EveryController, LooksAfterSparesEnclosuresBatteryAndLogs) {
    std::uint32_t words[64] = {}, count = 1;
    // The result is not checked; a preset without logical drives skips the loop.
    for (auto& drive : logicalDrives()) RirContainer(handle, &drive.id, deleteDrive, nullptr); // a spare must be free of them
    reopen();
    const auto spare = places(1)[0].device;
    RIR_STORAGE_DEVICE spares[64] = {spare};
    RIR_NVRAM_INFO nvram{};
    RIR_BATTERY_INFO battery{};
    RIR_ENCLOSURE_MGT enclosures{};
    enclosures.command = 1; // count them
    TesselFeatures pool{};
    DISK_DIAGNOSTIC_STATE test{};
    RIR_SMART_DATA smart{};
    std::vector<std::uint8_t> log(65536);
    std::string text;
    // Receives the dump piece by piece and appends it to the string that is passed along as
    // context.
    const auto print = [](const char* more, void* to) { *static_cast<std::string*>(to) += more; };
    struct Case {
        const char* what;
        std::function<RIR_STATUS()> call;
        std::uint32_t status, foreignStatus;
    };
    // The order matters: the spare must be made before it can be listed and removed. Calls that
    // use count or words for input as well as output set them first, with a comma expression;
    // listing overwrites the array, so the removal puts the spare and a count of 1 back.
    for (const Case& one : std::initializer_list<Case>{
             {"make a spare", [&] { return RirFailoverSpace(handle, nullptr, 3, &count, spares); }, 1, 1},
             {"list spares", [&] { return count = 64, RirFailoverSpace(handle, nullptr, 5, &count, spares); }, 1, 1},
             {"remove it", [&] { return count = 1, spares[0] = spare, RirFailoverSpace(handle, nullptr, 4, &count, spares); }, 1, 1},
             {"SSD cache", [&] { return RirGetTesselFeatures(handle, &pool); }, 1, 31},
             {"enclosures", [&] { return RirEnclosureMgt(handle, &enclosures); }, 1, 1},
             {"NVRAM", [&] { return RirNvram(handle, 0, &nvram); }, 1, 1},
             {"battery", [&] { return RirBattery(handle, 1, &battery); }, 620, 620},
             {"alarm", [&] { return RirAlarm(handle, 0, words); }, 1, 1},
             {"drive errors", [&] { return RirGetDriveErrorTableSize(handle, words); }, 1, 31},
             {"events", [&] { return RirGetNvramEventLog(handle, log.data(), std::uint32_t(log.size())); }, 1, 31},
             {"SMART", [&] { return RirGetSmartData(handle, &spare, &smart); }, 1, 1},
             {"drive test", [&] { return RirOnlineDiskDiagnostic(handle, &spare, 1, &test); }, 1, 1},
             {"statistics", [&] { return words[0] = std::uint32_t(log.size()), RirGetStatisticData(handle, log.data(), words); },
              GetParam() == std::string("foreign") ? 31U : 1U, 31},
             {"dump", [&] { return words[0] = 0xFFFFFFFF, RirDiagnostic(handle, 0, words, print, &text); }, 1, 1},
         }) {
        EXPECT_EQ(one.call(), isForeign() ? one.foreignStatus : one.status) << one.what;
        // The next call starts from a newly read configuration, whatever the last one changed.
        reopen();
    }
}

// The preset's name becomes the end of the test's name, so it must be unique and may hold only
// letters, digits and underscores, as GoogleTest requires.
INSTANTIATE_TEST_SUITE_P(Presets, EveryController, testing::Values("modern", "empty", "small", "large", "foreign", "noraid6"),
                         [](const auto& info) { return std::string(info.param); });

} // namespace
