// Routines by name, and what they do to the logical drives and drives of a controller.
#include <gmock/gmock.h>

#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "tests/cimmethods/LiveMethods.h"

using std::string;
using std::uint16_t;
using std::uint32_t;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Runs the routines that create, change, erase and delete logical drives and physical drives, and
// checks the results on simulated controllers. Each test goes through run with an object path and
// inputs; drive builds the full set of inputs for CreateVD and ModifyVD. Effects are read back
// through pools, the model or the log of commands. Tasks that take time need the simulated time
// moved on before their result shows, and the model needs a refresh after a change that a later
// step relies on.
class VolumeMethods : public LiveMethods {
protected:
    using LiveMethods::LiveMethods;
    const CIMObjectPath view = path("QOR_ControllerView", {{"CSName", "qorController_0"}});
    static CIMObjectPath pool(const string& id) { return path("QOR_ConcreteStoragePoolView", {{"SPInstanceID", id}}); }
    static CIMObjectPath disk(const string& id) { return path("QOR_DiskDriveView", {{"DDDeviceID", id}}); }

    // The inputs of CreateVD and ModifyVD.
    static Inputs drive(EnumRaidLevel level, const std::vector<string>& chunks, const string& name = "new") {
        // The order matters to the tests: one of them replaces the second entry to try other
        // chunks, so InChunkSpec has to stay there.
        return {in<bool>("VerifyWithOs", true),
                in<std::vector<string>>("InChunkSpec", chunks),
                in<uint16_t>("RaidLevel", level),
                in<string>("VDName", name),
                in<uint16_t>("StripeSize", 64),
                in<uint16_t>("ReadCacheSetting", cacheOn),
                in<uint16_t>("WriteCacheSetting", cacheOff),
                in<uint16_t>("TesselSetting", tesselDisabled),
                in<uint16_t>("InitMethod", initQuick),
                in<uint16_t>("TaskPriority", priorityHigh)};
    }
};

class EmptyController : public VolumeMethods {
protected:
    // Starts from a controller without logical drives, so the first volume gets the number 0.
    EmptyController() : VolumeMethods("empty") {}
};

TEST_F(VolumeMethods, RoutinesGoByTheirExactName) {
    EXPECT_EQ(run("createvd", view), FSAIF_NOT_IMPL);
    ASSERT_EQ(run("getRoutineList", view), FSAIF_SUCCESS);
    const auto names = out.getArgumentByName("Routine_List")->getStringValue().values;
    // Pins the published list. A routine that is added or removed has to change this number, and
    // perhaps the names at either end.
    EXPECT_EQ(names.size(), 83U);
    EXPECT_EQ(names.front() + " " + names.back(), "AddDriveToTesselPool upgradeSATADriveMicrocode");
    // The call succeeds although the function is not offered. Clients have to read the answer
    // "supported".
    EXPECT_EQ(run("schedule", view), FSAIF_SUCCESS);
    EXPECT_EQ(answer("supported"), "0");
}

TEST_F(VolumeMethods, OnlySomeRebuildTheCacheAndOnlyAfterSuccess) {
    // Notes the requests in order, so that the test can tell a routine that asks for no update
    // from one that asks for the wrong kind.
    std::vector<std::pair<uint32_t, bool>> asked; // and whether without reading the controllers once more
    const auto note = [&](const uPollEvent& event) { asked.emplace_back(event.flags, event.hasSnapshot); };
    RirIfEventManager::getInstance().setCallBack(note);
    EXPECT_EQ(run("SetAlarmState", view), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("SetAlarmState", view, {in<uint32_t>("AlarmState", alarmOff)}), FSAIF_INVALID_PARAM); // of another type
    // Succeeds without a request. Together with the two refused calls above it leaves the list
    // empty.
    EXPECT_EQ(run("VerifyVD", pool("0_1"), {in<bool>("bFix", false)}), FSAIF_SUCCESS);
    EXPECT_THAT(asked, IsEmpty());
    EXPECT_EQ(run("SetAlarmState", view, {in<uint16_t>("AlarmState", alarmOff)}), FSAIF_SUCCESS);
    EXPECT_EQ(run("SetFunctionalMode", view, {in<uint32_t>("FunctionalModeType", modeRaidExposeRaw)}),
              FSAIF_SUCCESS); // tells of itself by no event
    // The third request carries true: after deleting a pool the update can use a snapshot that is
    // already there, unlike after the two settings before it.
    EXPECT_EQ(run("DeleteStoragePool", path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_0"}}),
                  {in<CIMObjectPath>("Pool", path("QOR_ConcreteStoragePool", {{"InstanceID", "0_2"}}))}),
              FSAIF_SUCCESS);
    constexpr auto whole = uPollEvent::whole;
    EXPECT_THAT(asked, ElementsAre(std::pair(whole, false), std::pair(whole, false), std::pair(whole, true)));
    RirIfEventManager::getInstance().resetCallBack();
}

TEST_F(VolumeMethods, WhatDestroysDataNeedsAReadableKey) {
    // One set of inputs for a whole range of methods. The broken key has to decide before the
    // inputs do.
    const Inputs all = {in<uint32_t>("PoolID", 0), in<bool>("bAllFlag", true), in<string>("fwImagesAbsPath", "/image")};
    // No key, a prefix without a number, a drive id of two parts instead of three, a drive whose
    // system name contradicts its id, and 65536, which would be controller 0 if cut to 16 bits. A
    // missing key must not mean the first controller here.
    const std::vector<CIMObjectPath> unreadable = {
        path("QOR_ControllerView", {}), path("QOR_ControllerView", {{"CSName", "qorController_"}}),
        path("QOR_DiskDriveView", {{"DDDeviceID", "0_8"}}),
        path("QOR_DiskDriveView", {{"DDDeviceID", "0_0_14"}, {"DDSystemName", "qorController_1"}}),
        path("QOR_ConcreteStoragePoolView", {{"SPInstanceID", "65536_0"}})};
    // Pairs each method with each path, also with paths of a class that it does not work on.
    for (const char* method :
         {"ClearConfig", "ClearTesselPool", "DeleteVD", "DeleteMultipleVD", "InstallOrUpgradeFirmware", "UninitializeHardDriveSet",
          "ModifyVD", "InitVD", "forceOnline", "InitializePD", "UninitializePD", "ForceOffline", "SecureErase", "CreateJBOD", "DeleteJBOD"})
        for (const CIMObjectPath& object : unreadable)
            EXPECT_EQ(run(method, object, all), FSAIF_CACHE_OBJECT_NOT_FOUND) << method << " " << object.toString();
    EXPECT_THAT(log(), IsEmpty());
}

TEST_F(EmptyController, CreateModifyDelete) {
    const string end = ",0,0,1048576,128"; // group, logical drive, blocks, start
    ASSERT_EQ(run("CreateVD", view, drive(raidLevel5, {"0,0,8" + end, "0,0,9" + end, "0,0,10" + end})), FSAIF_SUCCESS);
    EXPECT_EQ(answer("PoolID") + " " + answer("RetStat"), "0 0");
    // RAID 5 keeps one drive's share for parity: three chunks of 1048576 blocks leave 2 * 1048576
    // = 2097152.
    EXPECT_THAT(pools(), ElementsAre("0 new RAID 5 2097152"));
    EXPECT_EQ(logicalDrive(0).getStripeSize(), 64);

    const string larger = ",0,0,2097152,128";
    ASSERT_EQ(run("ModifyVD", pool("0_0"), drive(raidLevel5, {"0,0,8" + larger, "0,0,9" + larger, "0,0,10" + larger})), FSAIF_SUCCESS);
    // The larger layout is reached by a task, so its size is read after the time has moved on: 2 *
    // 2097152 = 4194304.
    does({"time", "1000000"});
    EXPECT_THAT(pools(), ElementsAre("0 new RAID 5 4194304"));

    ASSERT_EQ(run("DeleteVD", view, {in<uint32_t>("PoolID", 0)}), FSAIF_SUCCESS);
    EXPECT_THAT(pools(), IsEmpty());
}

TEST_F(EmptyController, ARaidVolumeIsMadeOfLogicalDrives) {
    for (const char* target : {"8", "9"})
        ASSERT_EQ(run("CreateVD", view, drive(raidLevelSimpleVolume, {"0,0," + string(target) + ",0,0,1048576,128"}, target)),
                  FSAIF_SUCCESS);
    // The next call names the two new logical drives, which the model does not know before a
    // refresh.
    refresh();
    // The fifth field now chooses the member, logical drive 0 or 1. Blocks and start stay 0, as
    // whole logical drives are joined.
    const Inputs volume = drive(raidLevelRaidVolume, {"0,0,8,0,0,0,0", "0,0,9,0,1,0,0"});
    EXPECT_EQ(run("CreateVD", view, volume), FSAIF_SUCCESS) << answer("RetStat");
}

TEST_F(VolumeMethods, WrongInputsCreateNothing) {
    const auto before = pools();
    Inputs inputs = drive(raidLevelSimpleVolume, {"0,0,14,0,0,1048576,128"});
    // Leaves out one input at a time, which shows that each of the ten is required. The message
    // names the one that is missing.
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        Inputs fewer = inputs;
        fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(i));
        EXPECT_EQ(run("CreateVD", view, fewer), FSAIF_INVALID_PARAM) << inputs[i].name();
    }
    // Empty, too short, not a number, or ending in a comma. 4294967310 is 4294967296 + 14 and
    // would name the free drive 14 if it were cut to 32 bits.
    for (const char* chunk :
         {"", "0,0,14,0,0", "0,0,14,0,0,", "0,0,14,0,0,x,128", "0,0,14,0,0,1048576,", "0,0,4294967310,0,0,1048576,128"}) {
        inputs[1] = in<std::vector<string>>("InChunkSpec", {chunk});
        EXPECT_EQ(run("CreateVD", view, inputs), FSAIF_INVALID_PARAM) << chunk;
    }
    // Well formed, but there is no drive 99. This passes the check of the inputs and fails later,
    // and PoolID is still answered.
    inputs[1] = in<std::vector<string>>("InChunkSpec", {"0,0,99,0,0,1048576,128"});
    EXPECT_EQ(run("CreateVD", view, inputs), FSAIF_FW_FAILURE);
    EXPECT_EQ(answer("PoolID"), "0");
    EXPECT_EQ(pools(), before);
}

TEST_F(VolumeMethods, DrivesInUseAreNotDeletedOrCleared) {
    // Gives logical drives 0 and 1 a disk on the host. Drive 2 gets none, which is why nothing
    // stands against deleting it below.
    addDisk("sda", 0);
    addDisk("sdb", 1);
    constexpr uint32_t partitioned = 1 << 11;
    uvosim::controller().ld[1].info.flags1 |= partitioned;
    // The simulated controller was changed directly, so its age has to go up for the change to be
    // noticed.
    ++uvosim::controller().age;
    // Mounts the disk of logical drive 0. Drive 1 is merely partitioned and gets a return code of
    // its own.
    write("/etc/mtab", "/dev/sda /data ext4 rw 0 0\n");
    const auto remove = [&](uint32_t drive) { return run("DeleteVD", view, {in<uint32_t>("PoolID", drive)}); };
    const Inputs clear = {in<uint16_t>("InitFlag", initClear), in<uint16_t>("TaskPriority", priorityHigh)};
    EXPECT_EQ(remove(0), FSAIF_IN_USE);
    EXPECT_EQ(remove(1), FSAIF_HAS_PARTITION);
    EXPECT_EQ(run("InitVD", pool("0_0"), clear), FSAIF_IN_USE);
    ASSERT_EQ(remove(2), FSAIF_SUCCESS); // the host has no such disk
    // The second attempt must not report success for a drive that is already gone.
    EXPECT_EQ(remove(2), FSAIF_FW_FAILURE);

    // While a drive migrates, its source is a drive of its own without a disk of the host.
    const auto raid0 = [](const string& blocks) { return drive(raidLevel0, {"0,0,14,0,0," + blocks, "0,0,15,0,0," + blocks}); };
    ASSERT_EQ(run("CreateVD", view, raid0("1048576,128")), FSAIF_SUCCESS);
    ASSERT_EQ(run("ModifyVD", pool("0_" + answer("PoolID")), raid0("2097152,128")), FSAIF_SUCCESS);
    refresh();
    // Drives 0 and 1, the new volume and the source of its migration. The source is the last one,
    // which the next two lines rely on.
    ASSERT_EQ(controller().logicalDrives.size(), 4U);
    const uint32_t source = controller().logicalDrives.back()->getLogicalDriveID();
    ASSERT_TRUE(controller().isControllersOwn(source));
    forget();
    // Having no disk on the host is not enough to be free: drive 2 could go for that reason, but
    // this one still holds the data being moved.
    EXPECT_EQ(remove(source), FSAIF_IN_USE);
    EXPECT_EQ(run("InitVD", pool("0_" + std::to_string(source)), clear), FSAIF_IN_USE);
    EXPECT_EQ(pools().size(), 4U);
}

TEST_F(VolumeMethods, OnlyDrivesThatServeNobodyAreErased) {
    // Drive 10 belongs to a logical drive. Once it is offline it serves nobody and may be erased,
    // while drive 8 is still in use.
    ASSERT_EQ(run("ForceOffline", disk("0_0_10")), FSAIF_SUCCESS);
    const struct {
        const char* id;
        _FSAIF_Return result;
    } cases[] = {{"0_0_8", FSAIF_IN_USE}, {"0_0_10", FSAIF_SUCCESS}, {"0_0_14", FSAIF_SUCCESS}};
    for (const auto& one : cases) {
        EXPECT_EQ(run("StartPDTask", disk(one.id), {in<uint16_t>("TaskID", driveTaskClear)}), one.result) << one.id;
        // Lets the clearing end, so that the erasing after it is judged by the use of the drive
        // and not by a running task.
        does({"time", "1000000"});
        EXPECT_EQ(run("SecureErase", disk(one.id)), one.result) << one.id;
    }
    EXPECT_EQ(run("CreateJBOD", disk("0_0_8")), FSAIF_IN_USE);
    // Verifying does not destroy data, so it is allowed on the very drive that was refused above.
    EXPECT_EQ(run("StartPDTask", disk("0_0_8"), {in<uint16_t>("TaskID", driveTaskVerify)}), FSAIF_SUCCESS);
}

// The answer lists the drives that went.
TEST_F(VolumeMethods, SeveralAtOnce) {
    constexpr uint32_t partitioned = 1 << 11;
    uvosim::controller().ld[1].info.flags1 |= partitioned;
    ++uvosim::controller().age; // after the last snapshot
    // Drive 1 carries the partition flag, so only drive 2 goes. The call still succeeds, and the
    // client learns from the list what was spared.
    const auto numbers = in<std::vector<uint32_t>>("PoolIDList", {1, 2});
    ASSERT_EQ(run("DeleteMultipleVD", view, {numbers, in<uint32_t>("forceFlag", deletePreservePartitions)}), FSAIF_SUCCESS);
    EXPECT_EQ(answer("PoolIDList"), "{2}");
    EXPECT_THAT(pools(), ElementsAre("0 BOOT RAID 1 209715200", "1 DATA RAID 5 1048576000"));
    // Drive 1 now counts as open. The first call deletes drive 0 and then stops at 1, so it lists
    // "{0}"; the second finds nothing more to delete and lists "{}".
    does({"open", "1", "on"});
    for (const char* gone : {"{0}", "{}"}) {
        EXPECT_EQ(run("DeleteMultipleVD", view, {in<bool>("bAllFlag", true)}), FSAIF_IN_USE);
        EXPECT_EQ(answer("PoolIDList"), gone);
    }
    does({"open", "1", "off"});
    // Makes the command itself fail once drive 1 is no longer open, so the result changes from in
    // use to a failure of the firmware. The usual answers must be back before the last call.
    answers("500/2/264", "errno=5");
    EXPECT_EQ(run("DeleteMultipleVD", view, {in<bool>("bAllFlag", true)}), FSAIF_FW_FAILURE);
    answersAgain();
    ASSERT_EQ(run("DeleteMultipleVD", view, {in<std::vector<uint32_t>>("PoolIDList", {1, 7})}), FSAIF_SUCCESS); // 7 is not there
    EXPECT_THAT(pools(), IsEmpty());
}

TEST_F(VolumeMethods, Drives) {
    constexpr uint32_t makeJbod = 242;
    const auto usage = [&] {
        // The usage is read from the model, which shows the calls before only after a refresh.
        refresh();
        return attachmentOf(driveAt(14))->getRirInfo()->rirStorageDeviceUsage;
    };
    EXPECT_EQ(run("StartPDTask", disk("nothing")), FSAIF_INVALID_PARAM); // the input comes first
    ASSERT_EQ(run("CreateJBOD", disk("0_0_14")), FSAIF_SUCCESS);
    EXPECT_EQ(sent(500, makeJbod).size(), 1U);
    // The order is forced by the host: the drive has to be given back with DeleteJBOD before it
    // can be uninitialized.
    EXPECT_EQ(run("UninitializePD", disk("0_0_14")), FSAIF_FW_FAILURE); // the host works on it
    ASSERT_EQ(run("DeleteJBOD", disk("0_0_14")), FSAIF_SUCCESS);
    ASSERT_EQ(run("UninitializePD", disk("0_0_14")), FSAIF_SUCCESS);
    EXPECT_EQ(usage(), 0U);
    ASSERT_EQ(run("InitializePD", disk("0_0_14")), FSAIF_SUCCESS);
    EXPECT_EQ(usage(), 1U);
    ASSERT_EQ(run("ForceOffline", disk("0_0_10")), FSAIF_SUCCESS);
    refresh();
    EXPECT_EQ(driveAt(10).getState(), driveFailed);
    // Drive 10 exists but does not fit the request, drive 99 does not exist. The two cases have
    // different return codes.
    EXPECT_EQ(run("GetPartition", disk("0_0_10")), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("GetPartition", disk("0_0_99")), FSAIF_INVALID_OBJECT_REF);

    const Inputs image = {in<std::vector<string>>("pdiskIdentifiers", {"0_14"}), in<string>("fwFilePath", "/image"),
                          in<uint16_t>("packetSize", 4096), in<uint16_t>("mode", 5)};
    // Empties the log of the commands above, so that the check at the end is about the refused
    // upgrade alone.
    forget();
    EXPECT_EQ(run("upgradeSASDriveMicrocode", view, image), FSAIF_INVALID_PARAM); // "0_14" names no drive
    EXPECT_THAT(log(), IsEmpty());
}

TEST_F(VolumeMethods, NoVolumeOnADriveThatIsBeingErased) {
    ASSERT_EQ(run("StartPDTask", disk("0_0_14"), {in<uint16_t>("TaskID", driveTaskClear)}), FSAIF_SUCCESS);
    EXPECT_EQ(run("CreateVD", view, drive(raidLevelSimpleVolume, {"0,0,14,0,0,1048576,128"})), FSAIF_IN_USE);
    does({"time", "1000000"});
    // Exactly the request that was refused two steps before. Only the end of the clearing makes
    // the difference.
    EXPECT_EQ(run("CreateVD", view, drive(raidLevelSimpleVolume, {"0,0,14,0,0,1048576,128"})), FSAIF_SUCCESS);
}

TEST_F(VolumeMethods, WithoutLibrary) {
    // Takes the library away from the interface. The inputs below are of the usual valid form, so
    // the missing library is what each call has to report.
    interface.attach(nullptr);
    EXPECT_EQ(run("CreateVD", view, drive(raidLevelSimpleVolume, {"0,0,14,0,0,1048576,128"})), FSAIF_NO_LIBRARY);
    EXPECT_EQ(run("InitializePD", disk("0_0_14")), FSAIF_NO_LIBRARY);
    EXPECT_EQ(run("ClearConfig", view), FSAIF_NO_LIBRARY);
}

} // namespace
