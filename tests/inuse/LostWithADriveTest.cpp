// What becomes of a logical drive when one of its members is cleared, erased or failed: 1, which lies on drive 10.
#include "tests/inuse/Taken.h"

namespace {

using LostWithADrive = WithVolumeOnSdb;

TEST_F(LostWithADrive, IsOnlyWhatNobodyUses) {
    constexpr char mounted[] = "/dev/sdb /data ext4 rw 0 0\n";
    const Steps raid6 = {"DELETE 1 LOGICALDRIVE 1", "CREATE 1 LOGICALDRIVE 1000 6 0 10 0 11 0 12 0 14", "open 1 on"};
    const auto then = [](Steps steps, const Steps& more) {
        steps.insert(steps.end(), more.begin(), more.end());
        return steps;
    };
    std::vector<Kind> kinds = {
        {"not in use", {"pull 11"}},
        {"open", {"pull 11", "open 1 on"}},
        {"mounted", {"pull 11"}, mounted},
        {"open, has its redundancy", {"open 1 on"}},
        {"open, is being rebuilt there", {"pull 10", "insert 10", "task 106 1 100000", "open 1 on"}},
        {"open, a RAID 6 that lacks a member", then(raid6, {"time 1000000", "pull 11"})},
        {"open, a RAID 6 that is being built", raid6},
        {"open, has failed", {"open 1 on", "pull 11", "pull 12"}},
        {"beside an open one", {"pull 11", "CREATE 1 LOGICALDRIVE 1000 volume 0 10", "open 3 on"}},
        {"beside one with a task", {"pull 11", "CREATE 1 LOGICALDRIVE 1000 volume 0 10", "task 101 3 100000"}},
        {"beside what is left of one", {"pull 11", "CREATE 1 LOGICALDRIVE 1000 volume 0 10", "phantom 3"}},
        {"taken by a reconfiguration", {"DELETE 1 LOGICALDRIVE 1", "MODIFY 1 FROM 0 TO 102400 5 0 8 0 9 0 10"}},
        {"the same, where the host may see all numbers",
         {"DELETE 1 LOGICALDRIVE 1", "MODIFY 1 FROM 0 TO 102400 5 0 8 0 9 0 10", "set simplevolumes on"}},
        {"beside one that is reconfigured",
         {"pull 11", "CREATE 1 LOGICALDRIVE 1000 1 0 10 0 14", "time 1000000", "MODIFY 1 FROM 3 TO 2000 5 0 10 0 14 0 15"}},
    };
    const auto with = [](Outcome found) {
        const uvosim::LogDev& drive = uvosim::controller().ld[1];
        return found != refused && (drive.use != uvosim::LogDev::used || drive.offline()) ? gone : found;
    };
    const Addr disk = drive(10);
    const std::vector<Row> rows = {
        // not in use
        // |open
        // ||mounted
        // |||open, has its redundancy
        // ||||open, is being rebuilt there
        // |||||open, a RAID 6 that lacks a member
        // ||||||open, a RAID 6 that is being built
        // |||||||open, has failed
        // ||||||||beside an open one
        // |||||||||beside one with a task
        // ||||||||||beside what is left of one
        // |||||||||||taken by a reconfiguration
        // ||||||||||||the same, where the host may see all numbers
        // |||||||||||||beside one that is reconfigured
        {"G--QQQ----G---", console, "clear: TASK", [&] { return with(command("TASK START 1 DEVICE 0 10 clear")); }},
        {"G--TTT----G---", program, "clear: startHardDriveTask",
         [&] { return with(call(library.startHardDriveTask(disk, driveTaskClear))); }},
        {"G--QQQ-G-GG---", console, "erase: TASK", [&] { return with(command("TASK START 1 DEVICE 0 10 secureerase")); }},
        {"G--TTT-G-GG---", program, "erase: startHardDriveTask",
         [&] { return with(call(library.startHardDriveTask(disk, driveTaskSecureErase))); }},
        {"G--TTT-G-GG---", console, "fail: SETSTATE", [&] { return with(command("SETSTATE 1 DEVICE 0 10 DDD")); }},
        {"G--TTT-G-GG---", station, "fail: ForceOffline", [&] { return with(method("ForceOffline", diskView(10))); }},
        {"G--TTT-G-GG---", program, "fail: downHardDrive", [&] { return with(call(library.downHardDrive(disk, true))); }},
        {"G--TTT-G-GG---", program, "fail: setDeviceState", [&] { return with(call(library.setDeviceState(disk, driveFailed))); }},
    };
    const Kept start = keep();
    prepare(kinds);
    expectOutcomes(kinds, rows);
    backTo(*start);
    for (Kind& kind : kinds)
        if (*kind.mounts) kind.steps.push_back("open 1 on"); // as any mounted one is: it shows when the host's disk does not answer
    prepare(kinds);
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

} // namespace
