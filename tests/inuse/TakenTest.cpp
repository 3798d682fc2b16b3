// What becomes of a drive or a logical drive that is in use, through every door that leads to it. The tables have a row for each
// operation and door, and a column for each use: T it is taken, Q after a question, - refused and left as it was.
#include <set>

#include "tests/inuse/Doors.h"
#include "tests/inuse/Faults.h"

namespace {

using Steps = std::vector<std::string>; // "SETSTATE ..." a command line, "prop 25 1" what is done to the controller

// A use in which the target may stand. The steps are run once, in prepare(), which stores the
// controller that results; the tests then go back to that copy instead of running the steps again.
// Until prepare() has run, controller is null, and outcome() and the sweep dereference it without
// a check.
struct Kind {
    const char* name;
    Steps steps;
    // The whole content of /etc/mtab for this kind; with the empty default nothing is mounted.
    const char* mounts = "";
    Doors::Kept controller = nullptr;
};

enum Door { console, station, program, file }; // the command line, a method in CIM, a call of the library, a replayed configuration

// One operation through one door. The letters are found by index, so there must be as many as
// there are kinds: a longer or shorter string fails in expectOutcomes(), and the loop over faults
// would read past the end of a short one.
struct Row {
    const char* outcomes; // a letter for each kind of target, in their order
    Door door;
    const char* operation;
    // Called many times, on a controller that was put back before, so it must find its target anew
    // and keep nothing from one call to the next.
    std::function<Doors::Outcome()> run;
};

class Taken : public Doors {
protected:
    using Doors::Doors;

    // Brings the controller into a state. The first letter decides: prop 25 1 is split into three
    // words and goes to does(), whereas SETSTATE 1 DEVICE 0 16 HSP goes to line() as a whole. A
    // command that gives a value other than 0 is reported as a failure of the test, but the steps
    // after it still run, so look at the first such report.
    void take(const Steps& steps) {
        for (const std::string& step : steps) {
            std::istringstream words(step);
            // islower() is undefined for negative values, which a plain char may have, hence the
            // cast.
            if (std::islower(static_cast<unsigned char>(step[0]))) {
                does({std::istream_iterator<std::string>(words), {}});
            } else if (const Answer answer = line(step); answer.value != 0) {
                ADD_FAILURE() << step << "\n" << answer.text;
            }
        }
    }
    // Runs the common steps once and then the steps of each kind from that same start, so that no
    // kind inherits anything from the one before. Afterwards the controller is back at the start,
    // which is the state that whatever is called next will see.
    void prepare(std::vector<Kind>& kinds, const Steps& first = {}) {
        take(first);
        const Kept start = keep();
        for (Kind& kind : kinds) {
            backTo(*start);
            take(kind.steps);
            kind.controller = keep();
        }
        backTo(*start);
    }
    Outcome outcome(const Row& row, const Kind& kind) {
        // Written for each kind, also when empty, or the mounts of the kind before would still
        // count.
        write("/etc/mtab", kind.mounts);
        backTo(*kind.controller);
        const Outcome found = row.run();
        // A refusal is only believed when the controller is as before; otherwise it becomes half,
        // the ! of the tables. Deleting 1 and 3 with 1 mounted is such a case: the answer is a
        // refusal, yet something has changed. Other outcomes are passed on without this
        // comparison.
        return found == refused && !isAsBefore(*kind.controller) ? half : found;
    }
    // Collects a whole row before comparing, so a failure shows all letters side by side, and a
    // kind that differs can be found by its position in the legend above the table.
    void expectOutcomes(const std::vector<Kind>& kinds, const std::vector<Row>& rows) {
        for (const Row& row : rows) {
            std::string letters;
            for (const Kind& kind : kinds) letters += outcome(row, kind);
            EXPECT_EQ(letters, row.outcomes) << row.operation;
        }
    }

    // What is refused stays refused, whichever request on the way goes wrong. The other doors lead to the library after a snapshot, which
    // is the same for all operations: one of each is tried.
    void expectRefusalsInSpiteOfFaults(const std::vector<Kind>& kinds, const std::vector<Row>& rows) {
        for (std::size_t i = 1; i < kinds.size(); ++i) { // the first is free
            write("/etc/mtab", kinds[i].mounts);
            backTo(*kinds[i].controller);
            // Read once per kind, after backTo() and with no fault in play. The reference keeps
            // this system alive while the sweep hands it to the library again and again.
            const RefSystem snapshot(library.getSystem());
            // Starts empty for each kind. When sdb is mounted, the first console row that is
            // refused, DELETE, is swept and the later ones are left out, while all refused rows of
            // the library are swept. The row with ! is not among them, as it is no refusal that
            // leaves everything as it was.
            std::set<Door> tried;
            for (const Row& row : rows)
                if (row.outcomes[i] == refused && (row.door == program || tried.insert(row.door).second)) sweep(row, kinds[i], snapshot);
        }
    }
    // Repeats the refused operation with request 0 going wrong, then request 1, and so on until it
    // makes no further request that could. With five requests each time, k runs from 0 to 5, and
    // the last round, which meets no fault, ends the loop. For a row of the library that makes 18
    // runs, three for each k; for another door it makes 6.
    void sweep(const Row& row, const Kind& kind, const RefSystem& snapshot) {
        constexpr Fault faults[] = {Fault::driver, Fault::unknown, Fault::refused};
        const int step = row.door == program ? 1 : 3; // else each request goes wrong in one way only
        bool reached = true;
        for (int k = 0; reached; ++k) {
            // With a step of 1 this goes through all three faults for each k. With a step of 3 it
            // runs once, with fault k % 3: request 0 gets driver, 1 unknown, 2 refused, 3 driver
            // again.
            for (int i = k % step; i < 3; i += step) {
                // The controller and the library's view are put back separately here, so that the
                // operation starts from the reading kept above and the faults hit its own
                // requests, not those of a new reading.
                restore(*kind.controller);
                library.setSystem(snapshot);
                Outcome found = refused;
                const WrongAnswer answer = during(k, faults[i], [&] { found = row.run(); });
                reached = answer.requests > k;
                // Both halves are needed: an operation could answer with a refusal after it had
                // already changed something. The expectation does not stop the sweep, so one run
                // shows all the requests that matter.
                EXPECT_TRUE(found == refused && isAsBefore(*kind.controller))
                    << row.operation << ", " << kind.name << ": request " << k << ", " << answer.wrong << ", fault " << i;
            }
        }
    }
};

// ---- Drives ----

// The drive is an SSD, 16. On 17 and 18, which are like it, lies a mirror; 19 is free.
class TakenDrives : public Taken {
protected:
    TakenDrives() : Taken("empty") { does({"set", "olderpool", "on"}); }

    // The free one comes first, since the sweep passes over index 0. A member is not wholly taken:
    // its logical drive of 100 leaves room, so creating another one on 16 and 19 is still allowed
    // in that column.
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
    };

    // The doors need not agree, and the table records how they differ. To clear a member, the
    // command asks first, the method in CIM refuses and the library does it. The rows run later,
    // on the state of each kind, and reach the fixture by reference.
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
            {"Q-----Q--", console, "member: CREATE", [&] { return command("CREATE 1 LOGICALDRIVE 1000 1 0 16 0 19"); }},
            {"T-----T--", station, "member: CreateVD", [&] { return method("CreateVD", view, volumeOn({16, 19}, raidLevel1)); }},
            {"T-----T--", station, "member: CreateOrModifyStoragePool", [&] { return makePool(); }},
            {"T-----T--", program, "member: createLogicalDrive", [&] { return call(library.createLogicalDrive(here, specOn({16, 19}, raidLevel1), true)); }},
            {"Q-----Q--", console, "growing: MODIFY", [&] { return command("MODIFY 1 FROM 0 TO 2000 5 0 17 0 18 0 16"); }},
            {"T-----T--", station, "growing: ModifyVD", [&] { return method("ModifyVD", poolView(0), volumeOn({17, 18, 16}, raidLevel5, 1 << 21)); }},
            {"T-----T--", program, "growing: modifyLogicalDrive", [&] { return call(library.modifyLogicalDrive(logical(0), specOn({17, 18, 16}, raidLevel5, 1 << 21))); }},
            {"T--------", console, "spare: SETSTATE", [&] { return command("SETSTATE 1 DEVICE 0 16 HSP"); }},
            {"T------T-", station, "spare: AssignSpares", [&] { return assignTo("GlobalRedundancySet_0"); }},
            {"T------T-", program, "spare: createGlobalHotSpare", [&] { return call(library.createGlobalHotSpare(disk)); }},
            {"T--------", console, "dedicated spare: SETSTATE", [&] { return command("SETSTATE 1 DEVICE 0 16 HSP LOGICALDRIVE 0"); }},
            {"T--------", station, "dedicated spare: AssignSpares", [&] { return assignTo("RedundancySet_0_0"); }},
            {"T--------", program, "dedicated spare: createAssignedHotSpare", [&] { return call(library.createAssignedHotSpare(disk, logicals())); }},
            // The command makes JBODs only on controllers without modes.
            {"---------", console, "JBOD: CREATE", [&] { return command("CREATE 1 JBOD 0 16"); }},
            {"TT-------", station, "JBOD: CreateJBOD", [&] { return method("CreateJBOD", diskPath); }},
            {"TT-------", program, "JBOD: createJBOD", [&] { return call(library.createJBOD(disk)); }},
            {"Q--------", console, "SSD cache: SETTESSEL", [&] { return command("SETTESSEL 1 ADDTOPOOL 0 16"); }},
            {"T--------", station, "SSD cache: AddDriveToTesselPool", [&] { return method("AddDriveToTesselPool", diskPath); }},
            {"T--------", program, "SSD cache: addDriveToTesselPool", [&] { return call(library.addDriveToTesselPool(here, disks())); }},
            {"QQ-------", console, "initialise: TASK", [&] { return command("TASK START 1 DEVICE 0 16 initialize"); }},
            {"TT-----T-", station, "initialise: InitializePD", [&] { return method("InitializePD", diskPath); }},
            {"TT-----T-", program, "initialise: initializeHardDriveSet", [&] { return call(library.initializeHardDriveSet(here, disks(), false)); }},
            {"TT-------", console, "give back: UNINIT", [&] { return command("UNINIT 1 0 16"); }},
            {"QQ-------", console, "give back: TASK", [&] { return command("TASK START 1 DEVICE 0 16 uninitialize"); }},
            {"TT-----T-", station, "give back: UninitializePD", [&] { return method("UninitializePD", diskPath); }},
            {"TT-----T-", program, "give back: uninitializeHardDriveSet", [&] { return call(library.uninitializeHardDriveSet(here, disks())); }},
            {"QQQ-Q-QQ-", console, "clear: TASK", [&] { return command("TASK START 1 DEVICE 0 16 clear"); }},
            {"TTT-T--T-", station, "clear: StartPDTask", [&] { return method("StartPDTask", diskPath, {in<std::uint16_t>("TaskID", driveTaskClear)}); }},
            {"TTT-T-TT-", program, "clear: startHardDriveTask", [&] { return call(library.startHardDriveTask(disk, driveTaskClear)); }},
            {"QQQ-Q-QQ-", console, "erase: TASK", [&] { return command("TASK START 1 DEVICE 0 16 secureerase"); }},
            {"TTT-T--T-", station, "erase: SecureErase", [&] { return method("SecureErase", diskPath); }},
            {"TTT-T-TT-", program, "erase: startHardDriveTask", [&] { return call(library.startHardDriveTask(disk, driveTaskSecureErase)); }},
        };
        // clang-format on
    }

    // The name of the set tells a global spare from one for logical drive 0.
    Outcome assignTo(const char* set) {
        const CIMObjectPath spares = path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_0"}});
        return method("AssignSpares", spares,
                      {in<std::vector<CIMObjectPath>>("InExtents", {path("QOR_StorageExtent", {{"DeviceID", "0_0_16_0"}})}),
                       in<CIMObjectPath>("RedundancySet", path("QOR_StorageRedundancySet", {{"InstanceID", set}}))});
    }
    Outcome makePool() {
        const CIMObjectPath pools = path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_0"}});
        std::vector<std::string> extents;
        // The start of the free area is given in bytes, so the block number is multiplied by 512.
        // It is looked up when the row runs, because it depends on what the kind has put on the
        // drive.
        for (const int target : {16, 19})
            extents.push_back("QOR_RemainingStorageExtent.SystemName=\"qorController_0\",DeviceID=\"0_0_" + std::to_string(target) + "_" +
                              std::to_string(freeBlock(target) * 512) + "\"");
        return method(
            "CreateOrModifyStoragePool", pools,
            {in<std::vector<std::string>>("InExtents", extents),
             in<CIMObjectPath>("Goal", path("QOR_PrimordialFixedStorageSettings", {{"InstanceID", "0_RAID_1"}})),
             in<std::uint64_t>("Size", 1 << 30), in<std::vector<std::string>>("InPools", {"QOR_PrimordialStoragePool.InstanceID=\"0\""})});
    }
    AddrCollection& disks() { return list = AddrCollection{disk}; }
    AddrCollection& logicals() { return list = AddrCollection{logical(0)}; }

    const Addr disk = drive(16), here{0};
    const CIMObjectPath diskPath = diskView(16);
    AddrCollection list;
};

TEST_F(TakenDrives, ThroughEveryDoor) {
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 1 0 17 0 18"});
    expectOutcomes(kinds, rows());
}

TEST_F(TakenDrives, WhateverFails) {
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 1 0 17 0 18"});
    expectRefusalsInSpiteOfFaults(kinds, rows());
}

// A configuration is only replayed where there is no logical drive.
TEST_F(TakenDrives, ByAReplay) {
    // No common steps here, so there is no mirror in the way of a replay.
    prepare(kinds);
    const auto savedWith = [&](const Steps& steps) {
        backTo(*kinds[0].controller);
        take(steps);
        refresh();
        return saved();
    };
    // Made before the rows, which refer to them and replay each onto all nine kinds.
    const std::string member = savedWith({"CREATE 1 LOGICALDRIVE 1000 1 0 16 0 19"}), spare = savedWith({"SETSTATE 1 DEVICE 0 16 HSP"}),
                      jbod = savedWith({"prop 25 off", "CREATE 1 JBOD 0 16"}), pool = savedWith({"SETTESSEL 1 ADDTOPOOL 0 16"});
    expectOutcomes(kinds, {
                              {"T--------", file, "member", [&] { return replay(member); }},
                              {"T------T-", file, "spare", [&] { return replay(spare); }},
                              {"TT--T----", file, "JBOD", [&] { return replay(jbod); }},
                              {"T----T---", file, "SSD cache", [&] { return replay(pool); }},
                          });
}

// ---- Logical drives ----

class TakenLogicalDrives : public Taken {
protected:
    // Ties the host's disk sdb to logical drive 1; without it the mount lines below would say
    // nothing about the target.
    TakenLogicalDrives() : Taken("modern") { addDisk("sdb", 1); }

    // Those with an SSD cache delete logical drive 2 only after the common steps have created
    // another one, which therefore has the number 3 in the rows.
    std::vector<Kind> kinds = {
        {"free", {}},
        {"mounted", {}, "/dev/sdb /data ext4 rw 0 0\n"},
        {"with a mounted partition", {}, "/dev/sdb1 /data ext4 rw 0 0\n"},
        {"open", {"open 1 on"}},
        {"with a task", {"task 107 1 100000"}},
        {"reconfiguring", {"MODIFY 1 FROM 1 TO MAX 5 0 10 0 11 0 12"}},
        {"beside an SSD cache", {"DELETE 1 LOGICALDRIVE 2", "CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17"}},
        {"with unwritten data in the SSD cache",
         {"DELETE 1 LOGICALDRIVE 2", "CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17", "SETTESSEL 1 LOGICALDRIVE 1 WRITECACHE ENABLE",
          "write 1 100000"}},
        {"beside a preserved cache", {"preserve 5 70"}},
    };

    // The lambdas copy the locals, which are gone by the time that the rows run.
    std::vector<Row> rows() {
        const Inputs one = {in<std::uint32_t>("PoolID", 1)};
        const auto several = [](EnumDeleteAllLDForceOption force) {
            return Inputs{in<std::vector<std::uint32_t>>("PoolIDList", {1}), in<std::uint32_t>("forceFlag", force),
                          in<bool>("bAllFlag", false)};
        };
        const Inputs clear = {in<std::uint16_t>("InitFlag", initClear), in<std::uint16_t>("TaskPriority", priorityHigh)};
        const CIMObjectPath pools = path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_0"}});
        const Inputs pool = {in<CIMObjectPath>("Pool", path("QOR_ConcreteStoragePool", {{"InstanceID", "0_1"}}))};
        // clang-format off
        return {
            // free
            // |mounted
            // ||with a mounted partition
            // |||open
            // ||||with a task
            // |||||reconfiguring
            // ||||||beside an SSD cache
            // |||||||with unwritten data in the SSD cache
            // ||||||||beside a preserved cache
            {"Q---Q-QQQ", console, "delete: DELETE", [=, this] { return command("DELETE 1 LOGICALDRIVE 1"); }},
            {"Q!!!Q!QQQ", console, "delete, with another one: DELETE", [=, this] { return command("DELETE 1 LOGICALDRIVE 1 3"); }},
            {"T---T-TTT", station, "delete: DeleteVD", [=, this] { return method("DeleteVD", view, one); }},
            {"T---T-TTT", station, "delete: DeleteMultipleVD", [=, this] { return method("DeleteMultipleVD", view, several(deletePreservePartitions)); }},
            {"T---T-TTT", station, "delete: DeleteMultipleVD, with partitions", [=, this] { return method("DeleteMultipleVD", view, several(deleteForceAll)); }},
            {"T---T-TTT", station, "delete: DeleteStoragePool", [=, this] { return method("DeleteStoragePool", pools, pool); }},
            {"T---T-TTT", program, "delete: deleteLogicalDrive", [=, this] { return call(library.deleteLogicalDrive(logical(1))); }},
            {"Q-----Q-Q", console, "clear: TASK", [=, this] { return command("TASK START 1 LOGICALDRIVE 1 clear"); }},
            {"T-----T-T", station, "clear: InitVD", [=, this] { return method("InitVD", poolView(1), clear); }},
            {"------T--", station, "clear the SSD cache: InitVD", [=, this] { return method("InitVD", poolView(32), clear); }},
            {"------T--", program, "clear the SSD cache: initializeLogicalDrive", [=, this] { return call(library.initializeLogicalDrive(logical(32), initClear, priorityHigh)); }},
            {"T-----T-T", program, "clear: initializeLogicalDrive", [=, this] { return call(library.initializeLogicalDrive(logical(1), initClear, priorityHigh)); }},
            {"QQQQ--Q--", console, "modify: MODIFY", [=, this] { return command("MODIFY 1 FROM 1 TO MAX 5 0 10 0 11 0 12 0 14"); }},
            {"TTTT--T--", program, "modify: setStripeSize", [=, this] { return call(library.setStripeSize(logical(1), EnumStripeSize(64))); }},
            {"Q-----Q--", console, "renumber: BOOTDEVICE", [=, this] { return command("BOOTDEVICE 1 LOGICALDRIVE 1"); }},
            {"T-----T--", program, "renumber: containerSwapDrives", [=, this] { return call(library.containerSwapDrives(logical(1))); }},
            {"Q-----Q--", console, "combine: CREATE RVOLUME", [=, this] { return command("CREATE 1 LOGICALDRIVE RVOLUME 1 3"); }},
            {"------Q--", console, "delete the SSD cache: DELETE TESSEL", [=, this] { return command("DELETE 1 TESSEL"); }},
            {"------T--", station, "delete the SSD cache: DeleteVD", [=, this] { return method("DeleteVD", view, {in<std::uint32_t>("PoolID", 32)}); }},
            {"------T--", program, "delete the SSD cache: deleteLogicalDrive", [=, this] { return call(library.deleteLogicalDrive(logical(32))); }},
            {"QQQQQQQQ-", console, "create beside it: CREATE", [=, this] { return command("CREATE 1 LOGICALDRIVE 100 1 0 14 0 15"); }},
            {"TTTTTTTT-", station, "create beside it: CreateVD", [=, this] { return method("CreateVD", view, volumeOn({14, 15}, raidLevel1)); }},
        };
        // clang-format on
    }
};

TEST_F(TakenLogicalDrives, ThroughEveryDoor) {
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 5 0 10 0 11 0 12", "time 1000000"});
    expectOutcomes(kinds, rows());
}

TEST_F(TakenLogicalDrives, WhateverFails) {
    // Must precede prepare(), as that runs the steps.
    for (Kind& kind : kinds)
        if (*kind.mounts) kind.steps.push_back("open 1 on"); // the driver tells it too, in case that the mount table cannot be read
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 5 0 10 0 11 0 12", "time 1000000"});
    expectRefusalsInSpiteOfFaults(kinds, rows());
}

} // namespace
