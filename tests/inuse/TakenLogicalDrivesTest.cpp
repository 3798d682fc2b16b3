// What becomes of a logical drive that is in use.
#include "tests/inuse/Taken.h"

namespace {

class TakenLogicalDrives : public WithVolumeOnSdb {
protected:
    // The two mounted kinds have no steps, as only the host's mount table sets them apart from the
    // free one. The SSD cache lies on 16 and 17 and is logical drive 32 in the rows. Those rows
    // are refused in columns without a cache for want of a target, but beside unwritten data
    // although the target exists.
    std::vector<Kind> kinds = {
        {"free", {}},
        {"mounted", {}, "/dev/sdb /data ext4 rw 0 0\n"},
        {"with a mounted partition", {}, "/dev/sdb1 /data ext4 rw 0 0\n"},
        {"open", {"open 1 on"}},
        {"with a task", {"task 107 1 100000"}},
        {"reconfiguring", {"MODIFY 1 FROM 1 TO MAX 5 0 10 0 11 0 12"}},
        {"beside an SSD cache", {"CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17"}},
        {"with unwritten data in the SSD cache",
         {"CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17", "SETTESSEL 1 LOGICALDRIVE 1 WRITECACHE ENABLE", "write 1 100000"}},
        {"beside a preserved cache", {"preserve 5 70"}},
    };

    // The number 2 that the deletion frees goes to the new drive on 10, 11 and 12, which serves as
    // the other one wherever a row names 1 and 2. The step of time comes last, so that the kinds
    // are built on a drive that has had time to settle.
    const Steps first = {"DELETE 1 LOGICALDRIVE 2", "pull 18", "pull 19", "CREATE 1 LOGICALDRIVE 1000 5 0 10 0 11 0 12", "time 1000000"};

    const CIMObjectPath pools = path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_0"}});
    const Inputs pool = {in<CIMObjectPath>("Pool", path("QOR_ConcreteStoragePool", {{"InstanceID", "0_1"}}))};

    // Goes past the library's own deleteLogicalDrive() and asks the object in the present
    // snapshot. A snapshot without the drive gives null, which counts as refused. The cast is
    // unchecked and relies on logical(1) naming a logical drive.
    Outcome deleteByItself() {
        auto* drive = static_cast<LogicalDrive*>(library.getSystem()->getObject(logical(1)));
        return drive ? call(drive->deleteLogicalDrive()) : refused;
    }
    // The lambdas copy the local values, where the table of the drives can do with references:
    // one, clear, both and document end with this function, but the rows run after it. The ! in
    // the second row stands for a refusal after which the controller has changed all the same.
    std::vector<Row> rows() {
        const Inputs one = {in<std::uint32_t>("PoolID", 1)};
        // Both force options lead to the same letters below: force does not get past a mount, an
        // open handle or a reconfiguration.
        const auto several = [](EnumDeleteAllLDForceOption force) {
            return Inputs{in<std::vector<std::uint32_t>>("PoolIDList", {1}), in<std::uint32_t>("forceFlag", force),
                          in<bool>("bAllFlag", false)};
        };
        const Inputs clear = {in<std::uint16_t>("InitFlag", initClear), in<std::uint16_t>("TaskPriority", priorityHigh)};
        // Saved once while the table is made, so it describes the state in which prepare() leaves
        // the controller. The same document is then replayed over each kind.
        const std::string document = saved();
        LogicalDriveSpec both(raidLevelRaidVolume, stripeSizeDefault, "both");
        for (const std::uint32_t member : {1, 2}) both.chunks.emplace_back().setLogicalID(member);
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
            {"Q!!!Q!QQQ", console, "delete, with another one: DELETE", [=, this] { return command("DELETE 1 LOGICALDRIVE 1 2"); }},
            {"T---T-TTT", station, "delete: DeleteVD", [=, this] { return method("DeleteVD", view, one); }},
            {"T---T-TTT", station, "delete: DeleteMultipleVD", [=, this] { return method("DeleteMultipleVD", view, several(deletePreservePartitions)); }},
            {"T---T-TTT", station, "delete: DeleteMultipleVD, with partitions", [=, this] { return method("DeleteMultipleVD", view, several(deleteForceAll)); }},
            {"T---T-TTT", station, "delete: DeleteStoragePool", [=, this] { return method("DeleteStoragePool", pools, pool); }},
            {"T---T-TTT", program, "delete: deleteLogicalDrive", [=, this] { return call(library.deleteLogicalDrive(logical(1))); }},
            {"T---T-TTT", program, "delete: its own deleteLogicalDrive", [=, this] { return deleteByItself(); }},
            {"Q-----Q-Q", console, "clear: TASK", [=, this] { return command("TASK START 1 LOGICALDRIVE 1 clear"); }},
            {"T-----T-T", station, "clear: InitVD", [=, this] { return method("InitVD", poolView(1), clear); }},
            {"T-----T-T", program, "clear: initializeLogicalDrive", [=, this] { return call(library.initializeLogicalDrive(logical(1), initClear, priorityHigh)); }},
            {"------T--", station, "clear the SSD cache: InitVD", [=, this] { return method("InitVD", poolView(32), clear); }},
            {"------T--", program, "clear the SSD cache: initializeLogicalDrive", [=, this] { return call(library.initializeLogicalDrive(logical(32), initClear, priorityHigh)); }},
            {"QQQQ--Q--", console, "modify: MODIFY", [=, this] { return command("MODIFY 1 FROM 1 TO MAX 5 0 10 0 11 0 12 0 14"); }},
            {"TTTT--T--", program, "modify: setStripeSize", [=, this] { return call(library.setStripeSize(logical(1), EnumStripeSize(64))); }},
            {"Q-----Q--", console, "renumber: BOOTDEVICE", [=, this] { return command("BOOTDEVICE 1 LOGICALDRIVE 1"); }},
            {"T-----T--", program, "renumber: containerSwapDrives", [=, this] { return call(library.containerSwapDrives(logical(1))); }},
            {"Q-----Q--", console, "combine: CREATE RVOLUME", [=, this] { return command("CREATE 1 LOGICALDRIVE RVOLUME 1 2"); }},
            {"T-----T--", program, "combine: createLogicalDrive", [=, this] { return call(library.createLogicalDrive(Addr(0), both, true)); }},
            {"------Q--", console, "delete the SSD cache: DELETE TESSEL", [=, this] { return command("DELETE 1 TESSEL"); }},
            {"------T--", station, "delete the SSD cache: DeleteVD", [=, this] { return method("DeleteVD", view, {in<std::uint32_t>("PoolID", 32)}); }},
            {"------T--", program, "delete the SSD cache: deleteLogicalDrive", [=, this] { return call(library.deleteLogicalDrive(logical(32))); }},
            {"---------", file, "replace, with force: PLAYCONFIG", [=, this] { return replay(document, forceAll); }},
            {"QQQQQQQQ-", console, "create beside it: CREATE", [=, this] { return command("CREATE 1 LOGICALDRIVE 100 1 0 14 0 15"); }},
            {"TTTTTTTT-", station, "create beside it: CreateVD", [=, this] { return method("CreateVD", view, volumeOn({14, 15}, raidLevel1)); }},
        };
        // clang-format on
    }
};

TEST_F(TakenLogicalDrives, ThroughEveryDoor) {
    prepare(kinds, first);
    // rows() must be called after prepare(), because it saves the configuration of the controller
    // as it finds it.
    expectOutcomes(kinds, rows());
}

TEST_F(TakenLogicalDrives, WhateverFails) {
    // This has to come before prepare(), which runs the steps and keeps the result; a step added
    // later would have no effect.
    for (Kind& kind : kinds)
        if (*kind.mounts) kind.steps.push_back("open 1 on"); // the driver tells it too, in case that the mount table cannot be read
    prepare(kinds, first);
    expectRefusalsInSpiteOfFaults(kinds, rows());
}

TEST_F(TakenLogicalDrives, TheSsdCacheWithUnwrittenData) {
    const char* const off = "SETTESSEL 1 LOGICALDRIVE 1 WRITECACHE DISABLE";
    // The common steps below write 100000 after turning write caching on, so each kind has
    // unwritten data. Deleting the cache is allowed in the first alone, where both drives are gone
    // and no more writes are to be cached. The second lacks just the step that turns caching off;
    // in the others the data might yet be saved.
    kinds = {{"away", {"pull 16", "pull 17", off}},
             {"away, and writes are still to be cached", {"pull 16", "pull 17"}},
             {"failed, but may come back", {"fail 16", "fail 17", off}},
             {"with one drive left", {"fail 16", off}},
             {"being written back", {off}}};
    const std::vector<Row> rows = {
        {"Q----", console, "DELETE TESSEL", [&] { return command("DELETE 1 TESSEL"); }},
        {"T----", station, "DeleteVD", [&] { return method("DeleteVD", view, {in<std::uint32_t>("PoolID", 32)}); }},
        {"T----", program, "deleteLogicalDrive", [&] { return call(library.deleteLogicalDrive(logical(32))); }},
    };
    prepare(kinds, {"CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17", "SETTESSEL 1 LOGICALDRIVE 1 WRITECACHE ENABLE", "write 1 100000"});
    expectOutcomes(kinds, rows);
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

TEST_F(TakenLogicalDrives, AsMembersOfAVolume) {
    kinds = {
        {"sound", {}},
        {"failed", {"pull 14", "pull 15"}},
        {"its writes are cached",
         {"DELETE 1 LOGICALDRIVE 2", "CREATE 1 TESSEL METHOD quick 20000 1 0 16 0 17", "SETTESSEL 1 LOGICALDRIVE 3 WRITECACHE ENABLE"}},
    };
    LogicalDriveSpec both(raidLevelRaidVolume, stripeSizeDefault, "both");
    for (const std::uint32_t member : {0, 3}) both.chunks.emplace_back().setLogicalID(member);
    const std::vector<Row> rows = {
        {"Q--", console, "CREATE RVOLUME", [&] { return command("CREATE 1 LOGICALDRIVE RVOLUME 0 3"); }},
        {"T--", program, "createLogicalDrive", [&] { return call(library.createLogicalDrive(Addr(0), both, true)); }},
    };
    prepare(kinds, {"CREATE 1 LOGICALDRIVE 1000 1 0 14 0 15", "time 1000000"});
    expectOutcomes(kinds, rows);
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

TEST_F(TakenLogicalDrives, AsPartsOfOthersThatTheHostMaySee) {
    // With simplevolumes on, a part of a greater whole also appears as a logical drive by itself,
    // here as 61 in both kinds. All rows aim at that number and must be refused, since they would
    // harm the whole.
    kinds = {{"the old form of one that is reconfigured", {"MODIFY 1 FROM 1 TO 600000 5 0 10 0 11 0 12 0 14", "set simplevolumes on"}},
             {"a member of a volume",
              {"CREATE 1 LOGICALDRIVE 1000 1 0 14 0 15", "time 1000000", "CREATE 1 LOGICALDRIVE RVOLUME 0 3", "set simplevolumes on"}}};
    const std::vector<Row> rows = {
        {"--", console, "DELETE", [&] { return command("DELETE 1 LOGICALDRIVE 61"); }},
        {"--", program, "deleteLogicalDrive", [&] { return call(library.deleteLogicalDrive(logical(61))); }},
        {"--", console, "TASK", [&] { return command("TASK START 1 LOGICALDRIVE 61 clear"); }},
        {"--", program, "initializeLogicalDrive",
         [&] { return call(library.initializeLogicalDrive(logical(61), initClear, priorityHigh)); }},
        {"--", program, "containerSwapDrives", [&] { return call(library.containerSwapDrives(logical(61))); }},
    };
    const Kept before = keep();
    prepare(kinds);
    expectOutcomes(kinds, rows);
    does({"override", "500/2/234", "w64=0", "w65=0x10005"}); // the whole may name it as its new form, too
    expectOutcomes(kinds, rows);

    // Nor while the whole is not read, also by a program that knows it from before.
    failFor(CT_GET_LOGDEV_INFO, 1);
    // The same rows, now with the query for logical drives going wrong: a reading that fails must
    // not pass for one that shows no whole.
    expectOutcomes(kinds, rows);
    // The fault has to go before backTo(), or it would also spoil the reading that is to give the
    // library its old view.
    FailingDriver::answers = nullptr;
    backTo(*before);
    // restore() exchanges the controller under the library, which still knows the state from
    // before. The next reading fails as well, so the library is left with an old view in which 61
    // is not known as a part.
    restore(*kinds[0].controller);
    failFor(CT_GET_LOGDEV_INFO, 1);
    library.getSystemConfig();
    EXPECT_EQ(call(library.deleteLogicalDrive(logical(61))), refused);
    std::vector<std::uint32_t> one{2};
    // The caller gets the failed request as the reason, not a bare refusal, even for drive 2,
    // which the steps above do not touch.
    EXPECT_EQ(library.deleteMultipleLogicalDrives(Addr(0), one, deleteForceAll, false).getAPIReturn(), RIR_STS_UX_IOCTL_FAILED) << "why";

    failFor(CT_GET_LOGDEV_SEGMENT64_LIST, 0x10001); // where that one lies says nothing about others
    expectOutcomes(kinds, {{"TT", program, "delete another one", [&] { return call(library.deleteLogicalDrive(logical(2))); }}});
    // answers is shared by all tests, so it must not be left set.
    FailingDriver::answers = nullptr;
}

TEST_F(TakenLogicalDrives, OpenOnesThatHaveFailedOrLookSo) {
    // An open handle no longer prevents a deletion once the logical drive has failed, but it does
    // as long as the controller serves it. Beside a preserved cache the failed one may still be
    // deleted, yet not be brought back online.
    kinds = {{"failed", {"open 1 on", "fail 10", "fail 11"}},
             {"failed, beside a preserved cache", {"open 1 on", "fail 10", "fail 11", "preserve 5 70"}},
             {"served by the controller", {"open 1 on"}}};
    const Inputs optimal = {in<std::uint16_t>("ForceOnlineState", logicalOptimal)};
    const std::vector<Row> rows = {
        {"Q--", console, "SETSTATE", [&] { return command("SETSTATE 1 LOGICALDRIVE 1 OPTIMAL"); }},
        {"T--", station, "forceOnline", [&] { return method("forceOnline", poolView(1), optimal); }},
        {"T--", program, "setLogicalDriveState",
         [&] { return call(library.setLogicalDriveState(logical(1), logicalOptimal, EnumLogicalDeviceFOCmd{}, 0)); }},
        {"QQ-", console, "DELETE", [&] { return command("DELETE 1 LOGICALDRIVE 1"); }},
        {"TT-", station, "DeleteStoragePool", [&] { return method("DeleteStoragePool", pools, pool); }},
        {"TT-", program, "deleteLogicalDrive", [&] { return call(library.deleteLogicalDrive(logical(1))); }},
    };
    prepare(kinds);
    constexpr std::uint32_t notConfigured = 4; // all that tells the last from a sound one
    // The steps do not set this bit, so the last kind is changed in the simulator and kept anew.
    // backTo() comes first, because prepare() ends with the start state and not with this kind.
    backTo(*kinds[2].controller);
    uvosim::controller().ld[1].info.flags1 |= notConfigured;
    kinds[2].controller = keep();
    expectOutcomes(kinds, rows);
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

} // namespace
