// What becomes of a drive that is in use.
#include "tests/inuse/Taken.h"

namespace {

// The drive is an SSD, 16. On 17 and 18, which are like it, lies a mirror. 19 is free, but for foreign data that no refusal may cost.
class TakenDrives : public Taken {
protected:
    TakenDrives() : Taken("empty") {
        // This runs before any prepare(), so each kind is built on a controller that already has
        // the setting.
        does({"set", "olderpool", "on"});
        // The enclosures and the other drives make half of a snapshot's requests, and no row rests on them.
        for (const char* other : {"8", "9", "10", "11", "12", "13", "14", "15", "30", "31"}) does({"pull", other});
    }

    // The order counts: the kind at index n owns letter n in each row below. The free one stays at
    // index 0, because ByAReplay makes its documents from it, and the two kinds that name a
    // logical drive by number stay last, where resize(9) cuts them off. A JBOD needs property 25
    // off first, since the command makes one only on a controller without modes. The old contents
    // come about by deleting logical drive 1 while 16 is pulled, so that 16 returns with the
    // traces of a drive that is gone.
    std::vector<Kind> kinds = {
        {"free", {}}, // to see that the operation works
        {"raw, the host's", {"prop 25 1", "kind 16 0"}},
        {"raw, in HBA mode", {"prop 25 3", "kind 16 0"}},
        {"on an HBA connector", {"set connectormodes on", "prop 147 0xFF 0xF0 0xFF 0xFF", "kind 16 0"}},
        {"JBOD", {"prop 25 off", "CREATE 1 JBOD 0 16"}},
        {"in the older SSD cache", {"SETTESSEL 1 ADDTOPOOL 0 16"}},
        {"member", {"CREATE 1 LOGICALDRIVE 100 1 0 16 0 19"}},
        {"spare", {"SETSTATE 1 DEVICE 0 16 HSP"}},
        {"with a task", {"task 2 16 100000"}},
        {"with old contents", {"CREATE 1 LOGICALDRIVE 100 1 0 16 0 19", "pull 16", "DELETE 1 LOGICALDRIVE 1", "insert 16"}},
        {"dedicated spare", {"SETSTATE 1 DEVICE 0 16 HSP LOGICALDRIVE 0"}},
    };

    // Each lambda works out its arguments when it runs, so free blocks and views are those of the
    // state that it meets, not of the time when the table was made. To read a row, take
    // TT--TTTTTTT for failing the drive: free and raw for the host it is taken, raw in HBA mode
    // and on an HBA connector it is refused, and the seven other uses do not prevent it.
    std::vector<Row> rows() {
        // clang-format off
        return {
            // free
            // |raw, the host's
            // ||raw, in HBA mode
            // |||on an HBA connector
            // ||||JBOD
            // |||||in the older SSD cache
            // ||||||member
            // |||||||spare
            // ||||||||with a task
            // |||||||||with old contents
            // ||||||||||dedicated spare
            {"Q-----Q----", console, "member: CREATE", [&] { return command("CREATE 1 LOGICALDRIVE 1000 1 0 16 0 19"); }},
            {"T-----T----", station, "member: CreateVD", [&] { return method("CreateVD", view, volumeOn({16, 19}, raidLevel1)); }},
            {"T-----T----", station, "member: CreateOrModifyStoragePool", [&] { return makePool(); }},
            {"T-----T----", program, "member: createLogicalDrive", [&] { return call(library.createLogicalDrive(here, specOn({16, 19}, raidLevel1), true)); }},
            {"Q-----Q----", console, "growing: MODIFY", [&] { return command("MODIFY 1 FROM 0 TO 2000 5 0 17 0 18 0 16 0 19"); }},
            {"T-----T----", station, "growing: ModifyVD", [&] { return method("ModifyVD", poolView(0), volumeOn({17, 18, 16, 19}, raidLevel5, 1 << 21)); }},
            {"T-----T----", program, "growing: modifyLogicalDrive", [&] { return call(library.modifyLogicalDrive(logical(0), specOn({17, 18, 16, 19}, raidLevel5, 1 << 21))); }},
            {"T-----T----", program, "growing: increaseLogicalDriveSize", [&] { return call(library.increaseLogicalDriveSize(logical(0), specOn({17, 16}, raidLevel1, 1 << 22).chunks, priorityHigh)); }},
            {"T--------T-", console, "spare: SETSTATE", [&] { return command("SETSTATE 1 DEVICE 0 16 HSP"); }},
            {"T------T-T-", station, "spare: AssignSpares", [&] { return assignTo("GlobalRedundancySet_0"); }},
            {"T------T-T-", program, "spare: createGlobalHotSpare", [&] { return call(library.createGlobalHotSpare(disk)); }},
            {"T--------T-", console, "dedicated spare: SETSTATE", [&] { return command("SETSTATE 1 DEVICE 0 16 HSP LOGICALDRIVE 0"); }},
            {"T--------TT", station, "dedicated spare: AssignSpares", [&] { return assignTo("RedundancySet_0_0"); }},
            {"T--------TT", program, "dedicated spare: createAssignedHotSpare", [&] { return call(library.createAssignedHotSpare(disk, logicals())); }},
            // The command makes JBODs only on controllers without modes.
            {"-----------", console, "JBOD: CREATE", [&] { return command("CREATE 1 JBOD 0 16"); }},
            {"TT-------T-", station, "JBOD: CreateJBOD", [&] { return method("CreateJBOD", diskPath); }},
            {"TT-------T-", program, "JBOD: createJBOD", [&] { return call(library.createJBOD(disk)); }},
            {"Q--------Q-", console, "SSD cache: SETTESSEL", [&] { return command("SETTESSEL 1 ADDTOPOOL 0 16"); }},
            {"T--------T-", station, "SSD cache: AddDriveToTesselPool", [&] { return method("AddDriveToTesselPool", diskPath); }},
            {"T--------T-", program, "SSD cache: addDriveToTesselPool", [&] { return call(library.addDriveToTesselPool(here, disks())); }},
            {"QQ-------Q-", console, "initialise: TASK", [&] { return command("TASK START 1 DEVICE 0 16 initialize"); }},
            {"TT-----T-TT", station, "initialise: InitializePD", [&] { return method("InitializePD", diskPath); }},
            {"TT-----T-TT", program, "initialise: initializeHardDriveSet", [&] { return call(library.initializeHardDriveSet(here, disks(), false)); }},
            {"TT-------T-", console, "give back: UNINIT", [&] { return command("UNINIT 1 0 16"); }},
            {"QQ-------Q-", console, "give back: TASK", [&] { return command("TASK START 1 DEVICE 0 16 uninitialize"); }},
            {"TT-----T-TT", station, "give back: UninitializePD", [&] { return method("UninitializePD", diskPath); }},
            {"TT-----T-TT", program, "give back: uninitializeHardDriveSet", [&] { return call(library.uninitializeHardDriveSet(here, disks())); }},
            {"QQQ-Q-QQ-QQ", console, "clear: TASK", [&] { return command("TASK START 1 DEVICE 0 16 clear"); }},
            {"TTT-T--T-T-", station, "clear: StartPDTask", [&] { return method("StartPDTask", diskPath, {in<std::uint16_t>("TaskID", driveTaskClear)}); }},
            {"TTT-T-TT-TT", program, "clear: startHardDriveTask", [&] { return call(library.startHardDriveTask(disk, driveTaskClear)); }},
            {"QQQ-Q-QQ-QQ", console, "erase: TASK", [&] { return command("TASK START 1 DEVICE 0 16 secureerase"); }},
            {"TTT-T--T-T-", station, "erase: SecureErase", [&] { return method("SecureErase", diskPath); }},
            {"TTT-T-TT-TT", program, "erase: startHardDriveTask", [&] { return call(library.startHardDriveTask(disk, driveTaskSecureErase)); }},
            {"TT--TTTTTTT", console, "fail: SETSTATE", [&] { return command("SETSTATE 1 DEVICE 0 16 DDD"); }},
            {"TT--TTTTTTT", station, "fail: ForceOffline", [&] { return method("ForceOffline", diskPath); }},
            {"TT--TTTTTTT", program, "fail: downHardDrive", [&] { return call(library.downHardDrive(disk, true)); }},
        };
        // clang-format on
    }

    // The set decides what the drive becomes: GlobalRedundancySet_0 makes it a global spare,
    // RedundancySet_0_0 one for logical drive 0 alone. The DeviceID has the form that makePool()
    // builds, with the drive, 16, third and a byte offset, 0, last.
    Outcome assignTo(const char* set) {
        const CIMObjectPath spares = path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_0"}});
        return method("AssignSpares", spares,
                      {in<std::vector<CIMObjectPath>>("InExtents", {path("QOR_StorageExtent", {{"DeviceID", "0_0_16_0"}})}),
                       in<CIMObjectPath>("RedundancySet", path("QOR_StorageRedundancySet", {{"InstanceID", set}}))});
    }
    // Here the drives are named by their free extents rather than by address. The sizes belong
    // together: 1 << 21 blocks of 512 bytes are the 1 << 30 bytes of Size, so a change of one
    // needs the other.
    Outcome makePool() {
        const CIMObjectPath pools = path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_0"}});
        std::vector<std::string> extents;
        // freeBlock() counts in blocks and the DeviceID in bytes, hence the factor of 512: a free
        // area from block 2048 on 16 gives 0_0_16_1048576.
        for (const int target : {16, 19})
            extents.push_back("QOR_RemainingStorageExtent.SystemName=\"qorController_0\",DeviceID=\"0_0_" + std::to_string(target) + "_" +
                              std::to_string(freeBlock(target, 1 << 21) * 512) + "\"");
        return method(
            "CreateOrModifyStoragePool", pools,
            {in<std::vector<std::string>>("InExtents", extents),
             in<CIMObjectPath>("Goal", path("QOR_PrimordialFixedStorageSettings", {{"InstanceID", "0_RAID_1"}})),
             in<std::uint64_t>("Size", 1 << 30), in<std::vector<std::string>>("InPools", {"QOR_PrimordialStoragePool.InstanceID=\"0\""})});
    }
    // Both helpers refill the one list and return a reference to it, so a library call gets a
    // fresh collection whatever the last one did to it. One expression cannot use both, as the
    // second would overwrite the first.
    AddrCollection& disks() { return list = AddrCollection{disk}; }
    AddrCollection& logicals() { return list = AddrCollection{logical(0)}; }

    const Addr disk = drive(16), here{0};
    const CIMObjectPath diskPath = diskView(16);
    AddrCollection list;
};

TEST_F(TakenDrives, ThroughEveryDoor) {
    // The mirror is the first to be created on the empty controller and thus becomes logical drive
    // 0, the one that the rows for growing and for dedicated spares name. The kinds are then built
    // on top of it.
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 1 0 17 0 18", "kind 19 3"});
    expectOutcomes(kinds, rows());
}

TEST_F(TakenDrives, WhateverFails) {
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 1 0 17 0 18", "kind 19 3"});
    expectRefusalsInSpiteOfFaults(kinds, rows());
}

// A configuration is only replayed where there is no logical drive.
TEST_F(TakenDrives, ByAReplay) {
    // Their steps rely on the numbers 0 and 1, which need the mirror that this test leaves out.
    // Nine kinds remain, hence nine letters in the rows below.
    kinds.resize(9); // the others are about a logical drive
    prepare(kinds);
    // Each document starts from the free controller, so it holds the result of its own steps and
    // nothing from the document before. refresh() stands between, so that the steps show in what
    // is saved.
    const auto savedWith = [&](const Steps& steps) {
        backTo(*kinds[0].controller);
        take(steps);
        refresh();
        return saved();
    };
    // All four are saved before the first row runs, since savedWith() moves the controller itself.
    // The rows refer to these strings, which have to live as long as the rows do.
    const std::string member = savedWith({"CREATE 1 LOGICALDRIVE 1000 1 0 16 0 19"}), spare = savedWith({"SETSTATE 1 DEVICE 0 16 HSP"}),
                      jbod = savedWith({"prop 25 off", "CREATE 1 JBOD 0 16"}), pool = savedWith({"SETTESSEL 1 ADDTOPOOL 0 16"});
    // A document may be replayed onto the very use that it describes: the spare, JBOD and SSD
    // cache rows have a T in their own column. The member row has none there, because that drive
    // already carries a logical drive.
    const std::vector<Row> rows = {
        {"T--------", file, "member", [&] { return replay(member); }},
        {"T------T-", file, "spare", [&] { return replay(spare); }},
        {"TT--T----", file, "JBOD", [&] { return replay(jbod); }},
        {"T----T---", file, "SSD cache", [&] { return replay(pool); }},
    };
    expectOutcomes(kinds, rows);
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

} // namespace
