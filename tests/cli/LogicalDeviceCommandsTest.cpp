// Logical devices and JBODs by command lines: created, changed, and deleted; and the lines that must change nothing.
#include "storlib/util/Blocks.h"
#include "tests/cli/Settings.h"

namespace {

// These are the numbers the controller uses, not the words of a command line: the word 5 becomes 7
// here, 6 becomes 13 and 1 becomes 3.
constexpr std::uint32_t mirror = 3, raid5 = 7, raid6ReedSolomon = 13, raid50 = 8, volume = 1, stripe = 2, volumeOfDrives = 0;
constexpr std::uint32_t hasPartitions = 1U << 11; // a flag of a logical device

// The helpers send command lines and then look into the state of the simulated controller
// directly. An error in what the tool shows can therefore not hide an error in what it did.
class LogicalDevices : public Settings {
protected:
    explicit LogicalDevices(const std::string& preset = "empty") : Settings(preset) {}

    // The reference leads into the live state, so what it shows changes with the next line or
    // event.
    static const QORIO_LOGDEV_INFO_S& drive(std::uint32_t number) { return uvosim::controller().ld[number].info; }
    static bool exists(std::uint32_t number) { return uvosim::controller().ld[number].use == uvosim::LogDev::used; }
    // The whole answer is compared, not a part of it. The text in said normally ends with its own
    // line break, and the one added here makes the empty line before the closing sentence.
    void expectDone(const std::string& text, const std::string& said) {
        const Answer answer = line(text);
        EXPECT_EQ(answer.value, 0) << text;
        EXPECT_EQ(answer.text, said + "\nCommand completed successfully.\n") << text;
    }
    void expectFailed(const std::string& text, const std::string& said) {
        const Answer answer = line(text);
        EXPECT_EQ(answer.value, 1) << text;
        EXPECT_EQ(answer.text, said + "\nCommand failed.\n") << text;
    }
    // Sizes are kept in blocks, so megabytes and kilobytes are converted with the block size of
    // the drives. With blocks of 512 bytes a stripe of 256 KB is 512 blocks; with 4096 bytes it is
    // 64.
    void expectDrive(std::uint32_t number, std::uint32_t level, std::uint64_t megabytes, std::uint32_t stripeInKb) {
        EXPECT_EQ(std::uint32_t{drive(number).raidType}, level);
        EXPECT_EQ(std::uint64_t{drive(number).numBlocks}, megabytesToBlocks(megabytes, blockSize));
        EXPECT_EQ(std::uint32_t{drive(number).stripeSize}, stripeInKb * 1024 / blockSize);
    }
    // The logical device is the host's disk sda.
    void showToHost(std::uint32_t number, bool partitioned) const {
        // By these words the tool recognises which logical device the disk is: the host number in
        // the top byte together with the device number, and then its unique ID. They are taken
        // from the current state, so the device must exist before this is called.
        const std::uint32_t words[] = {uvosim::controller().host << 24 | number, drive(number).uid, 0};
        std::string disk = "UVOD" + std::string(reinterpret_cast<const char*>(words), sizeof words);
        disk.resize(17408);
        // Marks a partition table: the signature in the last two bytes of the first 512, and a
        // type in the first partition entry. Otherwise resize has left zeros there and the disk
        // looks unpartitioned.
        if (partitioned) disk.replace(510, 2, "\x55\xAA"), disk[450] = '\x83';
        write("/dev/sda", disk);
    }
    // Empty words cannot be written in a line.
    void expectInvalid(const std::vector<std::string>& words) {
        // The state is copied after forget and compared byte by byte after the command. A wrong
        // command thus fails the test even if it returns 3 but has changed something before.
        forget();
        const auto before = std::make_unique<uvosim::State>(uvosim::controller());
        EXPECT_EQ(executeCommand(words, false).value, 3) << testing::PrintToString(words);
        const uvosim::State& after = uvosim::controller();
        EXPECT_EQ(std::memcmp(before.get(), &after, sizeof after), 0) << testing::PrintToString(words);
    }
    std::uint32_t blockSize = smallBlock; // of the drives
};

class OnEitherBlockSize : public LogicalDevices, public testing::WithParamInterface<std::uint32_t> {
protected:
    // Fills the first eight drives, targets 8 to 15, anew with the block size of this run.
    // blockSize has to be set as well, since expectDrive calculates with it.
    OnEitherBlockSize() {
        blockSize = GetParam();
        for (std::uint32_t i = 0; i < 8; ++i) uvosim::fillDrive(uvosim::controller().drive[i], 8 + i, "sas", 0, blockSize);
    }
    std::string sizeOf(int number) { return shown("GETCONFIG 1 LD " + std::to_string(number), "Size"); }
};
INSTANTIATE_TEST_SUITE_P(Drives, OnEitherBlockSize, testing::Values(smallBlock, largeBlock));

// Runs once for each block size with the same expected texts, so a calculation that takes a fixed
// block size fails in one of the two.
TEST_P(OnEitherBlockSize, SizesAreTheSameInMegabytes) {
    const struct {
        const char *words, *size;
    } cases[] = {{"20 1 0,8 0,9", "20 MB"},
                 {"1001 5 0,8 0,9 0,10", "1001 MB"},
                 {"1001 6 0,10 0,11 0,12 0,13", "1000 MB"}, // whole stripe cycles
                 {"50 60 0,8 0,9 0,10 0,11 0,12 0,13 0,14 0,15", "48 MB"},
                 {"MAX 0 0,14 0,15", "1907202 MB"}};
    // 19 MB is refused here and the first row below takes 20 MB, which fixes the smallest size
    // from both sides.
    expectRefusals({{"CREATE 1 LOGICALDRIVE 19 1 0,8 0,9", 2, "Requested logical device size is too small.\n"}});
    // Devices are numbered from 0 in the order of the rows, so a row that is left out or moved
    // shifts the numbers after it, including device 1 that is used further down.
    int number = 0;
    for (const auto& one : cases) {
        ASSERT_EQ(line("CREATE 1 LOGICALDRIVE " + std::string(one.words)).value, 0) << one.words;
        EXPECT_EQ(sizeOf(number++), one.size) << one.words;
    }

    uvosim::controller().ld[1].info.flags1 |= hasPartitions;
    expectDone("DELETE 1 LOGICALDRIVE ALL PRESERVEPARTITION",
               "Could not delete logical device 1.\nWARNING: logical device 1 may contain a partition.\n");
    // Only the device of 1001 MB is left when the configuration is saved. The replay creates it on
    // an empty controller, where it becomes number 0, hence sizeOf(0) below.
    ASSERT_EQ(line("SAVECONFIG 1").value, 0);
    ASSERT_EQ(line("DELETE 1 LOGICALDRIVE ALL").value, 0);
    ASSERT_EQ(line("PLAYCONFIG /var/log/saveconfig.xml").value, 0) << read("/var/log/playconfig.log");
    EXPECT_THAT(std::stoi(sizeOf(0)),
                testing::AllOf(testing::Ge(1001), testing::Le(1011))); // a file leaves out up to 8 MB, a replay adds 10
}

TEST_P(OnEitherBlockSize, OneIsCreatedExpandedMigratedAndDeleted) {
    // The members are written in both accepted forms, as two words and as a pair with a comma.
    const std::string create = "CREATE 1 LOGICALDRIVE NAME Data 1000 5 0 8 0 9 0,10";
    expectRefusals({{create.c_str(), 0, "Do you want to add a logical device to the configuration?\nPress y"}}, true);
    expectDone(create, "Creating logical device: Data\n");
    expectDrive(0, raid5, 1000, 256);
    EXPECT_STREQ(drive(0).name, "Data");

    // Creating a RAID 5 starts a build, and while it runs neither a reconfiguration nor a verify
    // may begin.
    expectRefusals({{"MODIFY 1 FROM 0 TO 2000 5 0 8 0 9 0 10", 2, "There is a task running on the logical device."},
                    {"TASK START 1 LOGICALDRIVE 0 VERIFY", 2, "Task 'Build/Verify' is already running on this device.  Aborting \n"}});
    // Lets enough simulated time pass for the task to end; without it the next line would be
    // refused like the one above.
    does({"time", "61"});
    expectDone("MODIFY 1 FROM 0 TO 2000 5 0 8 0 9 0 10", "Reconfiguring logical device: Data\n");
    expectRefusals({{"TASK STOP 1 LOGICALDRIVE 0", 2, "Cannot stop a reconfiguration task.\n"},
                    {"DELETE 1 LOGICALDRIVE 0", 1, "Logical device 0 is reconfiguring and cannot be deleted.\n"},
                    {"DELETE 1 LOGICALDRIVE 63", 1, "Logical device 63 does not exist.\n"}}); // its old form, which the controller keeps
    // While it is reconfigured the device exists in two forms, but it must be counted once.
    EXPECT_EQ(shown("GETCONFIG 1 AD", "Logical devices/Failed/Degraded"), "1/0/0");
    does({"time", "61"});
    expectDrive(0, raid5, 2000, 256);
    // The second change raises the level and adds drive 11. From this moment the drive belongs to
    // the device, so it can no longer become a hot spare, although the task has not finished.
    expectDone("MODIFY 1 FROM 0 TO 2000 6 0 8 0 9 0 10 0 11", "Reconfiguring logical device: Data\n");
    expectRefusals({{"SETSTATE 1 DEVICE 0 11 HSP", 2, "Cannot change device state from Online to Hot Spare\n"},
                    {"MODIFY 1 FROM 0 TO 3000 6 0 8 0 9 0 10 0 11", 2, "is being reconfigured already.\n"}});
    does({"time", "61"});
    expectDrive(0, raid6ReedSolomon, 2000, 256);
    EXPECT_STREQ(drive(0).name, "Data");

    // With failover on and drive 12 as a spare for this device, the loss of drive 9 must heal by
    // itself: first the state is not optimal, and after the rebuild it is again.
    ASSERT_EQ(line("FAILOVER 1 ON").value, 0);
    ASSERT_EQ(line("SETSTATE 1 DEVICE 0 12 HSP LOGICALDRIVE 0").value, 0);
    does({"fail", "9"});
    EXPECT_NE(stateOfLogical(0), "Optimal");
    does({"time", "61"});
    EXPECT_EQ(stateOfLogical(0), "Optimal");

    expectDone("DELETE 1 LOGICALDRIVE 0", "Deleting: logical device 0 (\"Data\")\n");
    EXPECT_FALSE(exists(0));
}

TEST_F(LogicalDevices, AreCreatedAsAsked) {
    // The size in a row is the usable one. A volume takes the given size from each drive, so 100
    // on two drives makes 200. Where STRIPESIZE is given twice the last one counts, and without it
    // the stripe is 256 KB. LEGS 3 divides nine drives into three groups of three.
    const struct {
        const char* line;
        std::uint32_t level;
        std::uint64_t megabytes;
        std::uint32_t stripe;
    } cases[] = {
        {"100 volume 0 8", volume, 100, 256},
        {"100 volume 0 8 0 9", volume, 200, 256}, // so much from each drive
        {"STRIPESIZE 64 stripesize 1024 100 0 0 8 0 9", stripe, 100, 1024},
        {"NOINIT INIT_METHOD clear PRIORITY low 100 1 0,8 0,9", mirror, 100, 256},
        {"RCACHE ROFF WCACHE WBB 100 6 0 12 0 13 0 14 0 15", raid6ReedSolomon, 100, 256},
        {"LEGS 3 1200 50 0 10 0 11 0 12 0 13 0 14 0 15 0 16 0 17 0 18", raid50, 1200, 256},
    };
    std::uint32_t number = 0;
    // The names are the defaults, built from the number the device gets. The number is raised only
    // in expectDrive, after the name has been made from it.
    for (const auto& one : cases) {
        const std::string name = "LogicalDrv " + std::to_string(number);
        expectDone("CREATE 1 LOGICALDRIVE " + std::string(one.line), "Creating logical device: " + name + "\n");
        expectDrive(number++, one.level, one.megabytes, one.stripe);
    }
    // Device 4 is the row with ROFF, and device 5 the one without a PRIORITY.
    EXPECT_EQ(std::uint32_t{drive(4).readCacheSetting}, 0U);
    EXPECT_EQ(std::uint32_t{drive(5).taskPriority}, 0U);

    // With SYNC the line returns only when the build has ended. Without it a verify right after
    // the creation would be refused because of the running build.
    expectDone("CREATE 1 LOGICALDRIVE SYNC METHOD build MAX 1 0 18 0 19", "Creating logical device: LogicalDrv 6\n");
    expectDone("TASK START 1 LOGICALDRIVE 6 verify", ""); // nothing runs on it any more
}

TEST_F(LogicalDevices, AreShownAndCreatedWhateverElseAnAnswerHolds) {
    // METHOD skip leaves out the build, so the devices can be used at once and no time has to
    // pass.
    for (const char* members : {"0 8 0 9", "0 10 0 11"})
        ASSERT_EQ(line("CREATE 1 LOGICALDRIVE METHOD skip 100 1 " + std::string(members)).value, 0);
    // Leaves a gap in front of the other one's partitions.
    ASSERT_EQ(line("DELETE 1 LOGICALDRIVE 0").value, 0);
    // Each pair names a request and the one word of its answer that is changed. The tool must not
    // rely on that word: showing, creating and deleting have to work as before.
    for (const auto& [request, answer] : {std::pair("500/2/63", "w2=66"), // a result of its own
                                          {"500/2/2", "w2=2"},            // the partitions that are used, not the last one
                                          {"500/2/15", "w9=5000"},        // more partitions than a drive can have
                                          {"500/2/247", "w4=0"},          // the result in its usual place only
                                          {"500/2/248", "w4=0"},
                                          {"500/2/234", "w13=0xFFFFFFFF"}, // no number but that in the list
                                          {"500/2/249", "w16=204801"},     // a member that ends between two multiples of 64 KB
                                          {"500/25", "w0=25"},             // the command
                                          {"500/3/12", "w7=0"},            // no highest target
                                          {"500/2/248", "w20=0"},          // from here on of another family: no size of a drive
                                          {"500/2/63", "w14=0"},           // nor one of its slice
                                          {"708", "w0=10004"}}) {          // it doesn't know this one
        // This switch is thrown at the first row of the other family and not reset, so the rows
        // after it run in that mode too. Their order matters.
        if (std::string(answer) == "w20=0") does({"own", "off"});
        answers(request, answer);
        EXPECT_EQ(stateOfLogical(1), "Optimal") << request << " " << answer;
        EXPECT_EQ(line("GETCONFIG 1").value, 0) << request << " " << answer;
        // The new device goes into the gap in front of device 1 and gets the free number 0. It is
        // deleted again, so that each pass starts from the same state.
        expectDone("CREATE 1 LOGICALDRIVE METHOD skip 100 1 0 10 0 14", "Creating logical device: LogicalDrv 0\n");
        EXPECT_EQ(line("DELETE 1 LOGICALDRIVE 0").value, 0) << request << " " << answer;
        // Takes the changed answer back; otherwise the changes of all earlier rows would add up.
        answersAgain();
    }
}

TEST_F(LogicalDevices, AnSsdCacheDeviceAndAVolumeOfDrives) {
    // Drives 8 and 9 are refused as no SSDs, so the other rows use 18 and 19 and each can fail for
    // its own reason.
    expectRefusals({{"CREATE 1 TESSEL MAX 1 0 8 0 9", 3, "The selected drive(s) are not SSDs\n"},
                    {"CREATE 1 TESSEL STRIPESIZE 64 MAX 1 0 18 0 19", 2, "The STRIPESIZE option is not valid for Tessel container.\n"},
                    {"CREATE 1 TESSEL 2000000 1 0 18 0 19", 2, "The size provided is more than the size supported by the controller\n"},
                    {"CREATE 1 TESSEL 100 6 0 18 0 19", 2, "This particular RAID level is not supported in Tessel 3.0\n"},
                    {"DELETE 1 TESSEL", 2, "Tessel volume not found\n"}});
    expectRefusals({{"CREATE 1 LOGICALDRIVE 100 1 0 18 0 19", 0, "caching is not recommended. Disable all cache settings?(Y/N) \n"}}, true);
    expectDone("CREATE 1 TESSEL 500 1 0 18 0 19", "Creating Tessel \n");
    // The cache device sits under a fixed number of its own and does not take one from the
    // ordinary devices, which is why the next device is still number 0.
    EXPECT_TRUE(exists(uvosim::hostVisible));
    expectRefusals({{"CREATE 1 TESSEL 500 1 0 18 0 19", 2, "Tessel container already exists.A duplicate container cannot be created.\n"}});

    // What the cache device serves cannot be reshaped.
    expectDone("CREATE 1 LOGICALDRIVE NAME a 100 0 0 8 0 9", "Creating logical device: a\n");
    expectRefusals({{"MODIFY 1 FROM 0 TO 200 0 0 8 0 9", 2, "Migration on logical device a is not allowed because tessel is enabled"}});
    expectDone("DELETE 1 TESSEL", "");
    EXPECT_FALSE(exists(uvosim::hostVisible));

    // Now 0 and 1 are stripes and 2 is a mirror. The rows below need this: 0 and 2 differ in
    // level, 0 and 1 can be joined, and 7 does not exist.
    expectDone("CREATE 1 LOGICALDRIVE NAME b 100 0 0 8 0 9", "Creating logical device: b\n");
    expectDone("CREATE 1 LOGICALDRIVE NAME c 100 1 0 8 0 9", "Creating logical device: c\n");
    expectRefusals({{"CREATE 1 LOGICALDRIVE RVOLUME 0 0", 2, "Logical device members of a raid volume must be distinct\n"},
                    {"CREATE 1 LOGICALDRIVE RVOLUME 0 2", 2, "The logical devices specified have different raid levels.\n"},
                    {"CREATE 1 LOGICALDRIVE RVOLUME 0", 2, "Incorrect number of disks for the requested RAID type.\n"},
                    {"CREATE 1 LOGICALDRIVE RVOLUME 0 7", 2, "Logical device 7 does not exist.\n"}});
    expectRefusals({{"CREATE 1 LOGICALDRIVE RVOLUME 0 1", 0, "WARNING: One or more logical device(s) may be mounted.\n"}}, true);
    expectDone("CREATE 1 LOGICALDRIVE NAME both RVOLUME 0 1", "Creating logical device: both\n");
    // The joined volume is found under number 0, the first of its members, and has the size of
    // both together, 2 * 100 MB.
    EXPECT_EQ(std::uint32_t{drive(0).raidType}, volumeOfDrives);
    EXPECT_EQ(std::uint64_t{drive(0).numBlocks}, megabytesToBlocks(200, blockSize));
    // A lost member drive must not change the level that is shown.
    does({"fail", "8"});
    EXPECT_EQ(shown("GETCONFIG 1 LD 0", "RAID level"), "RAID_volume");
}

TEST_F(LogicalDevices, JbodsAreForControllersWithoutModes) {
    expectRefusals({{"CREATE 1 JBOD 0 8", 2, "JBOD creation is not supported on the controller 1.\n"},
                    {"DELETE 1 JBOD ALL", 2, "JBOD deletion is not supported on the controller 1.\n"}});
    // From here on the controller accepts the JBOD lines it has just refused.
    does({"prop", "25", "off"});
    // The deletion with two wrong drives names both in one answer; it does not stop at the first.
    expectRefusals({{"CREATE 1 JBOD 0 8 0 77", 2, "A selected device is not available for use.\n"},
                    {"DELETE 1 JBOD ALL extra", 2, "No JBODs scheduled for deletion.\n"},
                    {"DELETE 1 JBOD 0,8 0 99", 2, "\nDevice 0,8 is not a JBOD.\n\nJBOD 0,99 does not exist.\n"},
                    {"DELETE 1 JBOD 0,8 0 8", 3, "Cannot use a drive multiple times in one logical device!\n"}});
    // Only the first creation gets a bad status, so drive 8 fails and drive 9 succeeds. The
    // command goes on after the failure, but its value must remember it.
    does({"override", "500/2/242", "times=1", "w2=404"});
    const Answer answer = line("CREATE 1 JBOD 0 8 0 9");
    EXPECT_EQ(answer.value, 1) << "the second success does not hide the first failure";
    EXPECT_NE(answer.text.find("Could not create JBOD: 0,8\nCreated JBOD: 0,9\n"), std::string::npos) << answer.text;
    EXPECT_EQ(stateOfDrive(8) + ", " + stateOfDrive(9), "Ready, Online (JBOD)");

    // The limit is lowered in the tool's own model, not in the controller. One JBOD, drive 9,
    // exists already, so with a maximum of 2 drive 10 is still accepted and drive 11 is not.
    const Answer cutShort = arranged({"CREATE", "1", "JBOD", "0,10", "0,11"},
                                     [](::Run& run) { each<Adapter>(run.library->getSystem()).front()->maxJBODs = 2; });
    EXPECT_EQ(cutShort.text, "Controllers found: 1\nCreated JBOD: 0,10\nNo more JBODs may be created.\n\nCommand failed.\n");
    // One of two drives is no JBOD: the other is deleted all the same, and the command as a whole
    // fails.
    expectFailed("DELETE 1 JBOD 0,8 0,9", "Controllers found: 1\n\nDevice 0,8 is not a JBOD.\nDeleting: JBOD 0,9\n");
    EXPECT_EQ(stateOfDrive(9) + ", " + stateOfDrive(10), "Ready, Online (JBOD)");
}

TEST_F(LogicalDevices, AJbodCanOnlyBecomeASimpleVolume) {
    does({"prop", "25", "off"});
    ASSERT_EQ(line("CREATE 1 JBOD 0 8 0 9").value, 0);
    expectRefusals({{"CREATE 1 LOGICALDRIVE 100 1 0 8 0 10", 2, "One or more of the selected disks is a JBOD.\n"},
                    {"CREATE 1 JBOD 0 8", 2, "A selected device is not available for use.\n"},
                    {"SETSTATE 1 DEVICE 0 8 HSP", 2, "Cannot change device state from Online to Hot Spare\n"}});
    // The line asks for 100 MB, but a JBOD is converted as a whole, so the size in the line has no
    // effect. Afterwards the drive counts as a member of a logical device and no longer as a JBOD.
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE 100 Simple_volume 0 8").value, 0);
    expectDrive(0, volume, 953613, 256); // the whole drive
    EXPECT_EQ(stateOfDrive(8), "Online");
    // The default configuration removes both kinds of use, the volume on drive 8 and the JBOD on
    // drive 9.
    ASSERT_EQ(line("SETCONFIG 1 DEFAULT").value, 0);
    EXPECT_EQ(stateOfDrive(8) + ", " + stateOfDrive(9), "Ready, Ready");
}

TEST_F(LogicalDevices, WrongRequestsCreateNothing) {
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE METHOD skip 100 5 0 8 0 9 0 10").value, 0);
    // The name is stored with blanks around it, which a plain line could not express. Further down
    // "data" must still be refused as taken, so neither these blanks nor the case of letters make
    // a name different.
    ASSERT_EQ(executeCommand({"SETNAME", "1", "LOGICALDRIVE", "0", " Data "}, false).value, 0);
    // Some numbers are chosen for what they become in 32 bits: 4294967297 would be controller 1
    // and 4294967396 a size of 100. A stripe of 48 KB is no valid number at all and gives 3, while
    // 4 KB is valid but not offered by this controller and gives 2.
    expectRefusals({
        {"CREATE 1", 3, "Usage"},
        {"CREATE 1 ARRAY 100 0 0 8 0 9", 3, "Usage"},
        {"CREATE 2 LOGICALDRIVE 100 0 0 8 0 9", 6, "Invalid controller number.\n"},
        {"CREATE 4294967297 LOGICALDRIVE 100 0 0 8 0 9", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE 0 0 0 8 0 9", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE 10x 0 0 8 0 9", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE 4294967396 0 0 8 0 9", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE 100 0", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE 100 0 0 8 0", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE 100 0 0 8 0 9 0,8", 3, "Cannot use a drive multiple times in one logical device!\n"},
        {"CREATE 1 LOGICALDRIVE STRIPESIZE 48 100 0 0 8 0 9", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE STRIPESIZE 4 100 0 0 8 0 9", 2, "The selected Stripe Size is not supported by this controller.\n"},
        {"CREATE 1 LOGICALDRIVE LEGS 1 100 50 0 8 0 9", 3, "Usage"},
        {"CREATE 1 LOGICALDRIVE PRIORITY urgent 100 0 0 8 0 9", 3, "Valid inputs are HIGH, MED, or LOW.\n"},
        {"CREATE 1 LOGICALDRIVE RCACHE on 100 0 0 8 0 9", 3, "Invalid read cache mode input.\n"},
        {"CREATE 1 LOGICALDRIVE TESSELWRITEPOLICY WB 100 0 0 8 0 9", 3, "Controller 1 does not support Tessel write cache.\n"},
        {"CREATE 1 LOGICALDRIVE NAME seventeen_letters 100 0 0 8 0 9", 3, "must be no more than 16 characters\n"},
        {"CREATE 1 LOGICALDRIVE NAME data 100 0 0 8 0 9", 2, "There exists another logical device with that name.\n"},
        {"CREATE 1 LOGICALDRIVE 100 5E 0 8 0 9", 2, "The selected RAID level is not supported by this controller"},
        {"CREATE 1 LOGICALDRIVE 19 0 0 8 0 9", 2, "Requested logical device size is too small.\n"},
        {"CREATE 1 LOGICALDRIVE 100 0 0 8 0 30", 2, "A selected device is not available for use.\n"},
        {"CREATE 1 LOGICALDRIVE 100 0 0 8 0 2147483647", 2, "A selected device is not available for use.\n"},
        {"CREATE 1 LOGICALDRIVE 100 1 0 8 0 9 0 10", 2, "cannot contain more than 2 segments; you have selected 3.\n"},
        {"CREATE 1 LOGICALDRIVE 9999999 0 0 8 0 9", 2, "Not enough available space.\n"},
        {"CREATE 1 LOGICALDRIVE STRIPESIZE 1024 100 5 0 8 0 9 0 10 0 11 0 12 0 13 0 14 0 15 0 16", 2,
         "The maximum stripe size allowed for the selected configuration is 512k.\nStripe size is too large"},
    });
    // An empty word must not be read as the number 0, neither as a size nor as a part of a drive's
    // address.
    expectInvalid({"CREATE", "1", "LOGICALDRIVE", "", "0", "0", "8", "0", "9"});
    expectInvalid({"CREATE", "1", "LOGICALDRIVE", "100", "0", "0", "", "0", "9"});

    // A name of blanks only counts as none. Device 0 exists, so the default name ends in 1.
    const Answer blank = executeCommand({"CREATE", "1", "LOGICALDRIVE", "NAME", "  ", "100", "0", "0", "8", "0", "9"}, true);
    EXPECT_NE(blank.text.find("Default name LogicalDrv 1 will be assigned.\n"), std::string::npos) << blank.text;
}

TEST_F(LogicalDevices, WrongRequestsReshapeNothing) {
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE NAME Data 1000 5 0 8 0 9 0 10").value, 0);
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE NAME Twin 1000 1 0 8 0 9").value, 0);
    // Both devices must have finished their builds, or the running task would be the reason for
    // each refusal below.
    does({"time", "61"});
    // Size, level, members and stripe are compared with the present ones: naming the stripe of 256
    // KB, which is the default anyway, or adding nologs and noprompt is no change. The source has
    // 1000 MB, so 999 is the largest size that is too small.
    expectRefusals({
        {"MODIFY 1 FROM 0 TO MAX 5 0,8", 3, "Usage"}, // too few words
        {"MODIFY 1 FROM 7 TO 2000 5 0 8 0 9 0 10", 2, "Logical device does not exist.\n"},
        {"MODIFY 1 FROM 2147483647 TO 2000 5 0 8 0 9 0 10", 2, "Logical device does not exist.\n"},
        {"MODIFY 2 FROM 0 TO 2000 5 0 8 0 9 0 10", 6, ""},
        {"MODIFY 1 OF 0 TO 2000 5 0 8 0 9 0 10", 3, "Usage"},
        {"MODIFY 1 FROM 0 TO 1000 5 0 8 0 9 0 10", 2, "does not define any changes.\n"},
        {"MODIFY 1 FROM 0 TO 1000 5 0,8 0,9 0,10 nologs noprompt", 2, "does not define any changes.\n"},
        {"MODIFY 1 FROM 0 TO STRIPESIZE 256 1000 5 0,8 0,9 0,10", 2, "does not define any changes.\n"},
        {"MODIFY 1 FROM 0 TO STRIPESIZE 8 1000 5 0 8 0 9 0 10", 3, "This controller supports a minimum stripe size of 16\n"},
        {"MODIFY 1 FROM 0 TO 999 5 0 8 0 9 0 10", 2, "must be at least as large as the source (1000 MB)\n"},
        {"MODIFY 1 FROM 0 TO 1000 5EE 0 8 0 9 0 10", 2, "specified (3): required (4)\n"},
        {"MODIFY 1 FROM 0 TO 1000 0 0 8 0 9 0 11", 2, "does not support change of logical device members.\n"},
        {"MODIFY 1 FROM 0 TO 2000 Spanned_volume 0 8 0 9", 2, "The requested reconfiguration is not supported.\n"},
        {"MODIFY 1 FROM 0 TO 2000 5 0 8 0 9 0 77", 2, "A selected device is not available for use.\n"},
        {"MODIFY 1 FROM 0 TO 9999999 5 0 8 0 9 0 10", 2, "Not enough available space.\n"},
        {"MODIFY 1 FROM 1 TO MAX volume 0 8", 2, ""},
    });
    // This correct line shows that the rows above failed for their own errors and not for
    // something in the setup.
    expectRefusals({{"MODIFY 1 FROM 0 TO 2000 5 0 8 0 9 0 10", 0, "Reconfiguration of a logical device is a long process."}}, true);
    // Comes last, because a device that is not optimal is refused whatever else the line says.
    does({"fail", "9"});
    expectRefusals({{"MODIFY 1 FROM 0 TO 2001 5 0 8 0 9 0 10", 2, "The source logical device must be in an optimal state.\n"}});
}

TEST_F(LogicalDevices, AMirrorBecomesAVolumeAndBack) {
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE NAME Twin 1000 1 0 8 0 9").value, 0);
    does({"time", "61"});
    // Dropping one half of the mirror and adding another drive are both checked without letting
    // time pass: the new level is there at once.
    expectDone("MODIFY 1 FROM 0 TO 1000 Simple_volume 0 8", "Reconfiguring logical device: Twin\n");
    expectDrive(0, volume, 1000, 256);
    expectDone("MODIFY 1 FROM 0 TO 1000 1 0 8 0 11", "Reconfiguring logical device: Twin\n");
    expectDrive(0, mirror, 1000, 256);
}

TEST_F(LogicalDevices, TasksRunOnThem) {
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE NAME Data 100 5 0 8 0 9 0 10").value, 0);
    ASSERT_EQ(line("CREATE 1 LOGICALDRIVE NAME Fast METHOD skip 100 0 0 8 0 9").value, 0);
    // The first stop ends the build that the creation has started, so the same line finds nothing
    // to stop in the first row below.
    expectDone("TASK STOP 1 LOGICALDRIVE 0", "Controllers found: 1\n");
    expectRefusals({
        {"TASK STOP 1 LOGICALDRIVE 0", 2, "There is currently no running task on the specified logical device.\n"},
        {"TASK START 1 LOGICALDRIVE 0", 3, "Usage"},
        {"TASK START 1 LOGICALDRIVE 0 verify now", 3, "Usage"},
        {"TASK START 1 LOGICALDRIVE 0 polish", 2, "'polish' is an invalid task option.\n Usage: TASK"},
        {"TASK START 2 LOGICALDRIVE 0 verify", 6, ""},
        {"TASK START 1 LOGICALDRIVE 5 verify", 2, "Logical device 5 does not exist.\n"},
        {"TASK START 1 LOGICALDRIVE 1 verify_fix", 2, "Cannot perform a Verify with fix task on a raid level 0.\n"},
        {"TASK START 1 TESSEL verify", 2, "Tessel volume not found\n"},
        {"TASK START 1 TESSEL coherencycheck", 3, "Usage"},
    });
    expectRefusals({{"TASK START 1 LOGICALDRIVE 0 verify", 0, "Verify of a Logical Device is a long process.\n"}}, true);
    expectDone("task start 1 logicaldrive 0 VERIFY_FIX", "");
    EXPECT_FALSE(sent(500, 61).empty());
    does({"time", "61"});

    // The disk carries no partition table. The flag set in the next line is the only sign of a
    // partition, and the entry in mtab is what makes the device mounted.
    showToHost(0, false);
    uvosim::controller().ld[0].info.flags1 |= hasPartitions;
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    expectRefusals({{"TASK START 1 LOGICALDRIVE 0 clear", 2, "is mounted on /data and cannot be altered.\n"}});
    // Without the mount the partition alone does not forbid the task; it only leads to a question.
    write("/etc/mtab", "");
    expectRefusals({{"TASK START 1 LOGICALDRIVE 0 clear", 0, "The logical device 0 may contain a partition.\n"}}, true);
    expectDone("TASK START 1 LOGICALDRIVE 0 clear", "");
    EXPECT_FALSE(sent(500, 59).empty());
    expectDone("TASK STOP 1 LOGICALDRIVE 0", "Controllers found: 1\n");
    // Clearing can be started again only because the line before has stopped the first run.
    expectDone("TASK START 1 LOGICALDRIVE 0 clear", "");

    ASSERT_EQ(line("CREATE 1 TESSEL 500 1 0 18 0 19").value, 0);
    does({"time", "61"});
    // Device 1 was created with METHOD skip and so was not scrubbed. It alone is named, and once
    // it is deleted the same check may start.
    expectRefusals({{"TASK START 1 TESSEL coherencycheck once", 2, "are not in a scrubbed state :\nlogical device : 1 \n"}});
    ASSERT_EQ(line("DELETE 1 LOGICALDRIVE 1").value, 0);
    expectDone("TASK START 1 TESSEL coherencycheck once", "");
}

struct SecondController : LogicalDevices {
    SecondController() : LogicalDevices("2") {}
};

TEST_F(SecondController, IsTheOnlyOneThatItsLinesChange) {
    // The whole state as bytes, so that a change in any field is noticed. The index counts from 0:
    // state(1) is controller 2 of the command lines.
    const auto state = [](unsigned number) {
        const uvosim::State& all = uvosim::controller(number);
        return std::string(reinterpret_cast<const char*>(&all), sizeof all);
    };
    // The lines build on each other. The first creates the device the following ones call 3, its
    // deletion frees drive 14 for use as a spare, and the spare is released before the drive is
    // cleared. A line that is moved may find nothing to change.
    for (const char* text : {
             "CREATE 2 LOGICALDRIVE NAME new 100 1 0 14 0 15",
             "SETNAME 2 LOGICALDRIVE 3 other",
             "SETCACHE 2 LOGICALDRIVE 3 roff",
             "SETPOWER 2 LD 3 slowdown 3",
             "TASK START 2 LOGICALDRIVE 3 verify_fix",
             "TASK STOP 2 LOGICALDRIVE 3",
             "DELETE 2 LOGICALDRIVE 3",
             "SETSTATE 2 DEVICE 0 14 HSP LOGICALDRIVE 0",
             "SETSTATE 2 DEVICE 0 14 RDY",
             "TASK START 2 DEVICE 0 14 clear",
             "TASK STOP 2 DEVICE 0 14",
             "UNINIT 2 0 14",
             "TASK START 2 DEVICE 0 14 initialize",
             "MODIFY 2 FROM 1 TO 520000 5 0 10 0 11 0 12",
             "BOOTDEVICE 2 LOGICALDRIVE 2",
             "FAILOVER 2 on",
             "SETCONFIG 2 DEFAULT",
         }) {
        const std::string first = state(0), second = state(1);
        const Answer answer = line(text);
        EXPECT_EQ(answer.value, 0) << text << "\n" << answer.text;
        // Compared inside EXPECT_TRUE, so that a failure prints the command line and not two
        // complete states.
        EXPECT_TRUE(state(0) == first) << text;
        // The second controller has to change each time, since a line without effect would prove
        // nothing about the first.
        EXPECT_FALSE(state(1) == second) << text;
    }
}

// ---- Deletion ----

class Deletion : public LogicalDevices {
protected:
    Deletion() : LogicalDevices("modern") {}
};

TEST_F(Deletion, OfSeveralInOneRequest) {
    // 4294967296 would become device 0 if it were cut to 32 bits. PRESERVEPARTITION is refused
    // next to single numbers and accepted below together with ALL.
    expectRefusals({
        {"DELETE 1 LOGICALDRIVE", 3, "Usage"},
        {"DELETE 1 LOGICALDRIVE 0 X", 3, "Usage"},
        {"DELETE 1 LOGICALDRIVE 4294967296", 3, "Usage"},
        {"DELETE 1 LOGICALDRIVE 0 PRESERVEPARTITION", 3, "Usage"},
        {"DELETE 1 LOGICALDRIVE 0 0 PRESERVEPARTITION", 3, "Usage"},
        {"DELETE 1 TESSEL extra", 3, "Usage"},
        {"DELETE 2 LOGICALDRIVE 0", 6, ""},
        {"DELETE 1 LOGICALDRIVE 9", 1, "Logical device 9 does not exist.\n"},
        {"DELETE 1 LOGICALDRIVE 2147483647", 1, "Logical device 2147483647 does not exist.\n"},
    });
    expectInvalid({"DELETE", "1", "LOGICALDRIVE", ""});
    expectRefusals({{"DELETE 1 LOGICALDRIVE ALL", 0, "WARNING: All data and partitions on the logical devices will be deleted.\n"}}, true);
    uvosim::controller().ld[1].info.flags1 |= hasPartitions;
    // Keeping device 1 is what was asked for, so the command succeeds although not all devices are
    // gone.
    expectDone("DELETE 1 LOGICALDRIVE ALL PRESERVEPARTITION",
               "Could not delete logical device 1.\nWARNING: logical device 1 may contain a partition.\n");
    EXPECT_TRUE(exists(1) && !exists(0) && !exists(2));
    forgetQuestions(); // from here on it is another caller
    showToHost(1, false);
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    // The same device is kept again, now because it is mounted. Without PRESERVEPARTITION that is
    // a failure.
    expectFailed("DELETE 1 LOGICALDRIVE ALL",
                 "Could not delete logical device 1.\nLogical device 1 is mounted on /data and cannot be deleted.\n");
    write("/etc/mtab", "");
    // A missing device makes the command fail, but device 1, which stands in the same line, is
    // deleted.
    expectFailed("DELETE 1 LOGICALDRIVE 1 7", "Could not delete logical device 7.\nLogical device 7 does not exist.\n");
    EXPECT_FALSE(exists(1));
}

class DeletionOneByOne : public LogicalDevices { // by a controller that knows no other way
protected:
    DeletionOneByOne() : LogicalDevices("small") {}
};

TEST_F(DeletionOneByOne, KeepsWhatIsInUse) {
    expectRefusals({{"DELETE 1 LOGICALDRIVE 0 0", 0, "\nWARNING: logical device 0 may be mounted.\nAll data in logical device 0"}}, true);
    // Before this no disk of the host could be matched to the device, and the warning said that it
    // may be mounted. With the disk and its partition table in place the warning is about the
    // partition.
    showToHost(0, true);
    // Here the only device is kept, so nothing at all is done and the value is 2, unlike the case
    // where others are deleted beside it.
    expectRefusals({{"DELETE 1 LOGICALDRIVE ALL PRESERVEPARTITION", 2, "Could not delete logical device 0.\n"}});
    expectRefusals({{"DELETE 1 LOGICALDRIVE 0", 0, "\nWARNING: logical device 0 may contain a partition.\nAll data in logical device 0"}},
                   true);
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    forgetQuestions(); // from here on it is another caller
    expectRefusals({{"DELETE 1 LOGICALDRIVE 0 0", 2, "Logical device 0 is mounted on /data and cannot be deleted.\n"}});
    write("/etc/mtab", "");
    expectDone("DELETE 1 LOGICALDRIVE 0", "Deleting: logical device 0 (\"BOOT\")\n");
    EXPECT_FALSE(exists(0));
}

TEST_F(DeletionOneByOne, FailsWhenADeviceIsPassedOver) {
    // The second device, number 1, is deleted by each of the lines below and must be made anew
    // before the next. It has neither a mount nor a partition, so it can go while device 0 stays.
    const auto createSecond = [&] { ASSERT_EQ(line("CREATE 1 LOGICALDRIVE NAME b 100 0 0 8 0 9").value, 0); };
    showToHost(0, true);
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    createSecond();
    expectFailed(
        "DELETE 1 LOGICALDRIVE ALL",
        "Controllers found: 1\n\nLogical device 0 is mounted on /data and cannot be deleted.\nDeleting: logical device 1 (\"b\")\n");
    EXPECT_TRUE(exists(0) && !exists(1));
    createSecond();
    expectFailed("DELETE 1 LOGICALDRIVE 1 5", "Deleting: logical device 1 (\"b\")\n\nLogical device 5 does not exist.\n");
    createSecond();
    // Device 0 is passed over as it was with the first ALL, and yet the command succeeds:
    // PRESERVEPARTITION allows devices to remain.
    expectDone("DELETE 1 LOGICALDRIVE ALL PRESERVEPARTITION",
               "Deleting: logical device 1 (\"b\")\nCould not delete logical device 0.\n"
               "Logical device 0 is mounted on /data and cannot be deleted.\n");
    write("/etc/mtab", "");
    // Device 0 still has its partition table on the host's disk. Only the loss of both drives
    // makes PRESERVEPARTITION let it go, and the mount had to be removed first, as it would forbid
    // the deletion by itself.
    for (const char* member : {"8", "9"}) does({"fail", member});
    expectDone("DELETE 1 LOGICALDRIVE ALL PRESERVEPARTITION", "Deleting: logical device 0 (\"BOOT\")\n"); // nothing is left to preserve
}

} // namespace
