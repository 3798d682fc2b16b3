// Spares, checks of parity, settings of controllers and pools, tasks, and what a controller tells of itself.
#include <gmock/gmock.h>

#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "tests/cimmethods/LiveMethods.h"

using std::string;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// Runs the provider's routines by name against a simulated controller and checks both the code
// that comes back and the state it leaves. Most tests call run with an object path and typed
// inputs, call refresh, and then read the renewed views through seen, since a view does not show a
// change before that. Modified properties take a second way, Routines::modifyInstance, which
// change wraps together with a refresh. Where a request must be refused, several tests also want
// an empty log, so that a refusal after a command has gone out would be noticed.
class SettingMethods : public LiveMethods {
protected:
    const CIMObjectPath view = path("QOR_ControllerView", {{"CSName", "qorController_0"}});
    const CIMObjectPath service = path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_0"}});
    // The id is passed on unchecked, so the parity tests can hand in ids of a wrong form or of
    // another controller.
    static CIMProperty target(const string& id) {
        return in<CIMObjectPath>("Target", path("QOR_ConcreteStorageExtent", {{"DeviceID", id}}));
    }
    // Gives an array of references, not of strings. One of the wrong cases passes the same id as a
    // plain string and has to be refused for its type.
    static CIMProperty extents(std::initializer_list<const char*> ids) {
        std::vector<CIMObjectPath> paths;
        for (const char* id : ids) paths.push_back(path("QOR_StorageExtent", {{"DeviceID", id}}));
        return in<std::vector<CIMObjectPath>>("InExtents", paths);
    }
    static CIMProperty set(const string& id) {
        return in<CIMObjectPath>("RedundancySet", path("QOR_DedicatedStorageRedundancySet", {{"InstanceID", id}}));
    }
    // The index is the place in the list of views, not a device number. at() throws if there is no
    // such view, so a missing object fails the test instead of reading past the end.
    string seen(_eQORObjectType type, const string& name, std::size_t i = 0) const { return get(*views(type).at(i), name); }

    // Refreshes after a refusal too, because the properties before the refused one may already
    // have been set. A test that needs two changes without a refresh between them must call
    // Routines::modifyInstance itself.
    _FSAIF_Return change(_eQORObjectType type, const CIMProperty& key, const Inputs& properties) {
        const _FSAIF_Return result = Routines::modifyInstance(type, {key}, properties);
        refresh();
        return result;
    }
    const CIMProperty controllerKey = qor::cim::fwf::property<string>("CSName", "qorController_0", true);
    // Logical drive 1 of controller 0. Its view has index 1 among the pools, which is why the
    // checks of pool properties pass 1 to seen.
    const CIMProperty poolKey = qor::cim::fwf::property<string>("SPInstanceID", "0_1", true);
};

TEST_F(SettingMethods, SparesComeAndGo) {
    constexpr std::size_t free = 6; // place of drive 14 in the cache
    // An extent id of four parts is taken here for drive 14, and the calls below name the same
    // drive with three. The set "RedundancySet_0_1" ties the spare to logical drive 1, hence the
    // "{1}" in dedicatedVector.
    ASSERT_EQ(run("AssignSpares", service, {extents({"0_0_14_65536"}), set("RedundancySet_0_1")}), FSAIF_SUCCESS);
    refresh();
    EXPECT_EQ(seen(QOR_PHYSICAL_DEVICE, "dedicatedVector", free), "{1}");
    const CIMProperty pool = in<CIMObjectPath>("InPool", path("QOR_ConcreteStoragePoolView", {{"SPInstanceID", "0_1"}}));
    // 65537 is 65536 + 1 and would turn into logical drive 1 if it were cut to 16 bits. The call
    // must fail and leave the spare in place, or the right call after it would have nothing to
    // take back.
    const CIMProperty noPool = in<CIMObjectPath>("InPool", path("QOR_ConcreteStoragePool", {{"InstanceID", "0_65537"}}));
    EXPECT_EQ(run("UnassignSpares", service, {extents({"0_0_14"}), noPool}), FSAIF_FW_FAILURE);
    ASSERT_EQ(run("UnassignSpares", service, {extents({"0_0_14"}), pool}), FSAIF_SUCCESS);
    // Controller 0 has no logical drive 9, so the request is refused and the drive still shows as
    // no spare after the refresh.
    EXPECT_EQ(run("AssignSpares", service, {extents({"0_0_14"}), set("RedundancySet_0_9")}), FSAIF_INVALID_PARAM);
    refresh();
    EXPECT_EQ(seen(QOR_PHYSICAL_DEVICE, "DDSpareType", free), "0");
    // The missing drive 99 stands first on purpose: drive 14 becomes a global spare although the
    // call as a whole reports a failure.
    EXPECT_EQ(run("AssignSpares", service, {extents({"0_0_99", "0_0_14"}), set("GlobalRedundancySet_0")}),
              FSAIF_FW_FAILURE); // each is tried
    refresh();
    EXPECT_EQ(seen(QOR_PHYSICAL_DEVICE, "DDSpareType", free), "1");
    // Without InPool the global spare is released. Here too the failure of drive 99 does not keep
    // drive 14 from its turn.
    EXPECT_EQ(run("UnassignSpares", service, {extents({"0_0_99", "0_0_14"})}), FSAIF_FW_FAILURE); // the first failure counts
    refresh();
    EXPECT_EQ(seen(QOR_PHYSICAL_DEVICE, "DDSpareType", free), "0");
}

TEST_F(SettingMethods, WrongSparesChangeNothing) {
    // Belongs to controller 1, while the drive it is used with belongs to controller 0.
    const CIMProperty foreignPool = in<CIMObjectPath>("InPool", path("QOR_ConcreteStoragePool", {{"InstanceID", "1_1"}}));
    // Each row has one thing wrong: an input left out, a reference to another controller, an empty
    // or wrong key, a wrong class or a wrong type. A list that mixes controllers is refused as a
    // whole, unlike a list with a drive number that does not exist, where the other drives are
    // still tried.
    const struct {
        const char* method;
        Inputs inputs;
    } cases[] = {
        {"AssignSpares", {extents({"0_0_14"})}},
        {"AssignSpares", {set("GlobalRedundancySet_0")}},
        {"AssignSpares", {extents({"0_0_14", "1_0_15"}), set("GlobalRedundancySet_0")}},
        {"AssignSpares", {extents({"0_0_14"}), set("RedundancySet_1_1")}},
        {"AssignSpares", {extents({"0_0_14"}), set("GlobalRedundancySet_1")}},
        {"AssignSpares", {extents({"0_0_14"}), set("")}},
        {"AssignSpares", {in<std::vector<string>>("InExtents", {"0_0_14"}), set("GlobalRedundancySet_0")}},
        {"UnassignSpares", {extents({"0_0_13", "1_0_14"})}},
        {"UnassignSpares", {extents({"0_0_13"}), foreignPool}},
        {"UnassignSpares", {extents({"0_0_13"}), in<CIMObjectPath>("InPool", path("QOR_ConcreteStoragePool", {{"Name", "0_1"}}))}},
        {"UnassignSpares", {extents({"0_0_13"}), in<CIMObjectPath>("InPool", path("QOR_StorageVolume", {{"InstanceID", "0_1"}}))}},
        {"UnassignSpares", {extents({"0_0_13"}), in<string>("InPool", "0_1")}},
    };
    // The pointer difference adds the index of the row to the message, since the method name alone
    // does not tell the rows apart.
    for (const auto& one : cases) EXPECT_EQ(run(one.method, service, one.inputs), FSAIF_INVALID_PARAM) << one.method << &one - cases;
    // The name ends in controller 0 but SystemName says controller 1. Keys that contradict each
    // other find no object, so neither of the two controllers is touched.
    const CIMObjectPath ofAnother =
        path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_0"}, {"SystemName", "qorController_1"}});
    EXPECT_EQ(run("AssignSpares", ofAnother, {extents({"0_0_14"}), set("GlobalRedundancySet_0")}), FSAIF_CACHE_OBJECT_NOT_FOUND);
    // The return codes alone would not show a command that was sent before the refusal.
    EXPECT_THAT(log(), IsEmpty());
}

TEST_F(SettingMethods, ParityOfTheDriveThatTheExtentBelongsTo) {
    constexpr uint32_t scrub = 61, scrubWithoutFixing = 141;
    // Refused are a drive without a logical drive (14 is free in this setup), an id with another
    // last part, ids of controller 1 and an empty id. None of them may fall back to some other
    // logical drive.
    for (const char* id : {"0_0_14_65536", "0_0_10_1", "1_0_10_65536", "1_1", ""})
        EXPECT_EQ(run("RepairParity", service, {target(id)}), FSAIF_INVALID_PARAM) << id;
    EXPECT_EQ(run("CheckParityConsistency", service), FSAIF_INVALID_PARAM);
    EXPECT_THAT(log(), IsEmpty());
    // The extent lies on physical drive 10, but the command has to carry the logical drive it
    // belongs to: word 2 is 1, not 10.
    ASSERT_EQ(run("CheckParityConsistency", service, {target("0_0_10_65536")}), FSAIF_SUCCESS); // of drive 1
    ASSERT_THAT(sent(500, scrubWithoutFixing), SizeIs(1));
    EXPECT_EQ(sent(500, scrubWithoutFixing)[0].fib.word(2), 1U);
    // Moves the simulated time on so that the first check can end before a repair of the same
    // logical drive is asked for.
    does({"time", "1000000"});
    refresh();
    // A target may also name the logical drive directly, here with the two parts controller 0 and
    // drive 1.
    ASSERT_EQ(run("RepairParity", service, {target("0_1")}), FSAIF_SUCCESS);
    EXPECT_THAT(sent(500, scrub), SizeIs(1));
}

TEST_F(SettingMethods, TasksAreAbortedByTheirNumber) {
    // Starts the task that the rest of the test works on. The refresh after it is needed because
    // the job has no view before.
    EXPECT_EQ(run("VerifyVD", path("QOR_ConcreteStoragePoolView", {{"SPInstanceID", "0_1"}}), {in<bool>("bFix", false)}), FSAIF_SUCCESS);
    refresh();
    ASSERT_THAT(views(QOR_JOB), SizeIs(1));
    // The key is taken from the view, as the task gets its number only when it is started.
    const CIMObjectPath job = path("QOR_ConcreteJob", {{"InstanceID", seen(QOR_JOB, "InstanceID")}});
    const auto state = [](uint16_t value) { return in<uint16_t>("RequestedState", value); };
    EXPECT_EQ(run("RequestStateChange", job, {state(2)}), FSAIF_INVALID_PARAM);
    // State 4 is accepted below without a timeout. With TimeoutPeriod it is refused even though
    // the text is empty: its presence is what counts.
    EXPECT_EQ(run("RequestStateChange", job, {state(4), in<string>("TimeoutPeriod", "")}), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("RequestStateChange", path("QOR_ConcreteJob", {}), {state(4)}), FSAIF_INVALID_PARAM);
    // An unknown level must be refused and not be mapped to a known one.
    for (const uint16_t unknown : {3, 32768}) // would be "High"
        EXPECT_EQ(run("ChangeTaskPriority", job, {in<uint16_t>("PriorityLevel", unknown)}), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("ChangeTaskPriority", job, {in<uint16_t>("PriorityLevel", priorityLow)}), FSAIF_SUCCESS);
    // Comes last because it ends the job that the calls before it need. The refused requests must
    // have left it running, and after the refresh its view has to be gone.
    EXPECT_EQ(run("RequestStateChange", job, {state(4)}), FSAIF_SUCCESS);
    refresh();
    EXPECT_THAT(views(QOR_JOB), IsEmpty());
}

TEST_F(SettingMethods, OfAController) {
    EXPECT_EQ(run("SetAdvStat", view, {in<uint32_t>("bEnable", 2)}), FSAIF_SUCCESS); // anything but 1 is off
    refresh();
    EXPECT_EQ(seen(QOR_CONTROLLER, "CSStatsDataCollectionEnabled"), "0");
    EXPECT_EQ(answer("RirStat"), "0");
    // The missing key is an error here, whereas SetAlarmState takes the first controller in the
    // same case.
    EXPECT_EQ(run("SetAdvStat", path("QOR_ControllerView", {}), {in<uint32_t>("bEnable", 1)}), FSAIF_CACHE_OBJECT_NOT_FOUND);
    // The controller can also be named through its computer system, whose key is Name and not
    // CSName.
    EXPECT_EQ(run("Rescan", path("QOR_ControllerComputerSystem", {{"Name", "qorController_0"}})), FSAIF_SUCCESS);

    // The method name is spelt this way in the interface. Routines are found by their exact name,
    // so correcting it here would break the call.
    ASSERT_EQ(run("GetFeatutreList", view), FSAIF_SUCCESS);
    // Compares one answer with the view, so that the two ways of reading the same limit agree, and
    // pins the number of values at 317. A feature added to or taken from the list changes that
    // number.
    EXPECT_EQ(answer("MaxRAID6MajCycle") + " " + std::to_string(out.getArgumentByName("FeatValues")->getUint32Value().values.size()),
              seen(QOR_CONTROLLER, "CSMaxRAID6MajCycle") + " 317");
    EXPECT_EQ(run("GetFeatutreList", path("QOR_ControllerView", {{"CSName", "qorController_7"}})), FSAIF_INVALID_OBJECT_REF);

    // The key holds the controller and the mode, "0_min", and the answer gives the mode in
    // capitals. Without the key the mode is unknown and the input counts as invalid.
    ASSERT_EQ(run("GetPerformanceModeParams", path("QOR_PerfModeProps", {{"PerfMode", "0_min"}})), FSAIF_SUCCESS);
    EXPECT_EQ(answer("PerfMode"), "MIN");
    EXPECT_EQ(run("GetPerformanceModeParams", path("QOR_PerfModeProps", {})), FSAIF_INVALID_PARAM);

    EXPECT_EQ(run("getNumTesselAssignedDrives", view), FSAIF_SUCCESS);
    // Set directly on the model, with no refresh afterwards. The call that has just succeeded must
    // now fail, although nothing about its inputs has changed.
    controller().controllerStatus = controllerInaccessible;
    EXPECT_EQ(run("getNumTesselAssignedDrives", view), FSAIF_FW_FAILURE);
}

// Without a controller a path means the first one.
TEST_F(SettingMethods, AMisspeltControllerIsNotTheFirst) {
    const Inputs alarm = {in<uint16_t>("AlarmState", alarmOff)};
    // 65536 would become controller 0 if it were cut to 16 bits. The others have a blank at the
    // end, lack part of the prefix or are empty, and an empty CSName counts as misspelt, not as
    // left out.
    for (const char* name : {"qorController_65536", "qorController_1 ", "Controller_1", "SIM12", ""}) {
        EXPECT_EQ(run("SetAlarmState", path("QOR_ControllerView", {{"CSName", name}}), alarm), FSAIF_CACHE_OBJECT_NOT_FOUND) << name;
        // Modified properties find their controller by a key of their own, so the same names are
        // tried on that way as well.
        EXPECT_EQ(Routines::modifyInstance(QOR_CONTROLLER, {in<string>("CSName", name)}, {in<bool>("CSCopyBack", true)}),
                  FSAIF_CACHE_OBJECT_NOT_FOUND)
            << name;
    }
    EXPECT_THAT(log(), IsEmpty());
    EXPECT_EQ(run("SetAlarmState", path("QOR_ControllerView", {}), alarm), FSAIF_SUCCESS);
}

TEST_F(SettingMethods, SettingsOfAllDrives) {
    // Refreshes by itself, so each comparison shows the state after the call just made.
    const auto both = [&] {
        refresh();
        return seen(QOR_CONTROLLER, "CSGlobalPhysicalDevicesWriteCachePolicy") + " " + seen(QOR_CONTROLLER, "CSGlobalMaxSASPhyLinkRate");
    };
    EXPECT_EQ(run("setGlobalPhysicalDevicesWriteCachePolicy", view, {in<uint8_t>("GlobalPhysicalDevicesWriteCachePolicy", 0)}),
              FSAIF_SUCCESS);
    EXPECT_EQ(run("setGlobalMaxSASPhyLinkRate", view, {in<uint8_t>("GlobalMaxSASPhyLinkRate", 6)}), FSAIF_SUCCESS);
    EXPECT_EQ(both(), "0 6");
    // The same two settings, this time as properties of the view. The values differ from the first
    // round ("0 6" becomes "1 12"), so the check cannot pass on what the methods left behind.
    EXPECT_EQ(change(QOR_CONTROLLER, controllerKey,
                     {in<uint8_t>("CSGlobalPhysicalDevicesWriteCachePolicy", 1), in<uint8_t>("CSGlobalMaxSASPhyLinkRate", 12)}),
              FSAIF_SUCCESS);
    EXPECT_EQ(both(), "1 12");
}

TEST_F(SettingMethods, ModifiedProperties) {
    std::vector<uint32_t> asked;
    // Collects one entry for each request to update the cache. The total is compared near the end
    // of the test, so a call of change added in between shifts that number.
    RirIfEventManager::getInstance().setCallBack([&](const uPollEvent& event) { asked.push_back(event.flags); });
    // Both come before the one that is refused, and nothing after it.
    EXPECT_EQ(
        change(QOR_CONTROLLER, controllerKey,
               {in<bool>("CSCopyBack", true), in<string>("CSUnknown", ""), in<uint16_t>("CSPerfMode", 77), in<bool>("CSNCQStatus", false)}),
        FSAIF_FW_FAILURE);
    // CSCopyBack was set before CSPerfMode was refused, and CSNCQStatus behind it kept its 1.
    // Properties are thus applied in the given order, and a failure does not roll back the earlier
    // ones.
    EXPECT_EQ(seen(QOR_CONTROLLER, "CSCopyBack") + seen(QOR_CONTROLLER, "CSNCQStatus"), "11");

    const struct {
        _eQORObjectType type;
        CIMProperty key, change;
        const char* value;
    } single[] = {
        {QOR_CONTROLLER, controllerKey, in<bool>("CSAutomaticFailOver", true), "1"},
        {QOR_CONTROLLER, controllerKey, in<bool>("CSNCQStatus", false), "0"},
        {QOR_CONTROLLER, controllerKey, in<bool>("CSBackgroundConsistencyCheck", true), "1"},
        {QOR_CONTROLLER, controllerKey, in<uint16_t>("CSBackgroundConsistencyCheckPeriod", 60), "60"},
        {QOR_STORAGE_POOL, poolKey, in<bool>("SPPowerEnabled", true), "1"},
    };
    for (const auto& one : single) {
        // The comparison gives 0 for the controller, which has its view at index 0, and 1 for the
        // pool, whose view is the second.
        const std::size_t view = one.type == QOR_STORAGE_POOL;
        // Makes sure that the property really changes. Without this a setting that already had the
        // wanted value would pass even if nothing were sent.
        EXPECT_NE(seen(one.type, one.change.name(), view), one.value) << one.change.name();
        EXPECT_EQ(change(one.type, one.key, {one.change}), FSAIF_SUCCESS) << one.change.name();
        EXPECT_EQ(seen(one.type, one.change.name(), view), one.value) << one.change.name();
    }

    // What is not given stays as it is.
    ASSERT_EQ(
        change(QOR_CONTROLLER, controllerKey,
               {in<uint16_t>("CSStayAwakeStart", 60), in<uint16_t>("CSStayAwakeStop", 120), in<uint8_t>("CSStayAwakeEnabledDays", 5)}),
        FSAIF_SUCCESS);
    // Start alone is given for the second time. Stop 120 and days 5 must survive from the call
    // before, which fails if the missing values are filled with zeros.
    ASSERT_EQ(change(QOR_CONTROLLER, controllerKey, {in<uint16_t>("CSStayAwakeStart", 90), in<uint16_t>("CSExtSpinUpLimit", 3)}),
              FSAIF_SUCCESS);
    EXPECT_EQ(seen(QOR_CONTROLLER, "CSStayAwakeStart") + " " + seen(QOR_CONTROLLER, "CSStayAwakeStop") + " " +
                  seen(QOR_CONTROLLER, "CSStayAwakeEnabledDays") + " " + seen(QOR_CONTROLLER, "CSExtSpinUpLimit"),
              "90 120 5 3");

    ASSERT_EQ(change(QOR_STORAGE_POOL, poolKey,
                     {in<string>("SPElementName", "renamed"), in<uint16_t>("SPReadCacheMode", 1), in<uint32_t>("SPVerifytimer", 3),
                      in<uint32_t>("SPPowerOfftimer", 60), in<uint32_t>("SPReduceRPMtimer", 10)}),
              FSAIF_SUCCESS);
    EXPECT_EQ(seen(QOR_STORAGE_POOL, "SPElementName", 1) + seen(QOR_STORAGE_POOL, "SPReadCacheMode", 1), "renamed1");
    // The same rule for the timers of a pool: the power-off timer goes from 60 to 90 while the
    // other one keeps its 10.
    ASSERT_EQ(change(QOR_STORAGE_POOL, poolKey, {in<uint32_t>("SPPowerOfftimer", 90)}), FSAIF_SUCCESS);
    EXPECT_EQ(seen(QOR_STORAGE_POOL, "SPReduceRPMtimer", 1) + " " + seen(QOR_STORAGE_POOL, "SPPowerOfftimer", 1), "10 90");

    EXPECT_EQ(change(QOR_STORAGE_POOL, poolKey, {in<uint16_t>("SPPreferredTesselWriteCacheSetting", 2)}), FSAIF_INVALID_PARAM);
    // A controller's key does not name a pool, so the object is refused before its properties
    // matter.
    EXPECT_EQ(change(QOR_STORAGE_POOL, controllerKey, {in<string>("SPElementName", "x")}), FSAIF_INVALID_OBJECT_REF);
    // One refused change at the start, five single ones, two for the stay-awake times, two for the
    // pool and two refused at the end make 12. The unsupported type after them adds none.
    EXPECT_THAT(asked, SizeIs(12)); // a refused change may have been made in part
    EXPECT_EQ(change(QOR_STORAGE_VOLUME, poolKey, {in<string>("SVElementName", "x")}), FSAIF_NOT_SUPPORTED);
    EXPECT_THAT(asked, SizeIs(12));
    // The callback writes to a local vector of this test, so it is taken off before that vector
    // goes away.
    RirIfEventManager::getInstance().resetCallBack();
}

// Before any refresh another program's change stays, and one's own can be taken back.
TEST_F(SettingMethods, OfAWholeViewOnlyWhatDiffersIsMeant) {
    // A second library handle plays the other program. It switches copy back on behind the
    // provider, whose cache still says off.
    QorLib other;
    other.getSystemConfig();
    ASSERT_EQ(other.setCopyBack(Addr(0), true), Ret());
    // Both rounds send copy back as false, which equals the cached value and so must not be sent:
    // the other program's true stays. Queueing goes to false and then back to true. The second
    // value equals the old cache again, yet it has to be sent, because the provider itself changed
    // the setting in between. Both end as 1, hence "11".
    for (const bool queued : {false, true}) {
        const Inputs view = {in<bool>("CSCopyBack", false), in<bool>("CSNCQStatus", queued), in<uint32_t>("CSMaxArrays", 1)};
        EXPECT_EQ(Routines::modifyInstance(QOR_CONTROLLER, {controllerKey}, view), FSAIF_SUCCESS);
    }
    refresh();
    EXPECT_EQ(seen(QOR_CONTROLLER, "CSCopyBack") + seen(QOR_CONTROLLER, "CSNCQStatus"), "11");
}

// One change follows the other before any cache or snapshot is renewed.
TEST_F(SettingMethods, NoChangeUndoesTheOneBefore) {
    // Leaves out the refresh that change would do, so each call starts from the same old cache.
    const auto modify = [&](_eQORObjectType type, const Inputs& properties) {
        EXPECT_EQ(Routines::modifyInstance(type, {type == QOR_CONTROLLER ? controllerKey : poolKey}, properties), FSAIF_SUCCESS);
    };
    // Each setting is sent alone. If the call for the stop time took the start time from the old
    // cache, it would undo the 100 set just before, and likewise for the two spin-up limits.
    for (const auto& [name, value] : {std::pair("CSStayAwakeStart", 100), std::pair("CSStayAwakeStop", 200),
                                      std::pair("CSInternalSpinUpLimit", 7), std::pair("CSExtSpinUpLimit", 9)})
        modify(QOR_CONTROLLER, {in<uint16_t>(name, static_cast<uint16_t>(value))});
    modify(QOR_STORAGE_POOL, {in<uint32_t>("SPPowerOfftimer", 60)});
    modify(QOR_STORAGE_POOL, {in<uint32_t>("SPVerifytimer", 3)});
    // The two modes do not share their numbering: 2 for writing and 1 for reading both end as
    // cacheOff in the checks below.
    modify(QOR_STORAGE_POOL, {in<uint16_t>("SPWriteCacheMode", 2), in<uint16_t>("SPReadCacheMode", 1)});
    refresh();
    EXPECT_EQ(seen(QOR_CONTROLLER, "CSStayAwakeStart") + " " + seen(QOR_CONTROLLER, "CSStayAwakeStop") + " " +
                  seen(QOR_CONTROLLER, "CSInternalSpinUpLimit") + " " + seen(QOR_CONTROLLER, "CSExtSpinUpLimit"),
              "100 200 7 9");
    EXPECT_EQ(seen(QOR_STORAGE_POOL, "SPPowerOfftimer", 1) + " " + seen(QOR_STORAGE_POOL, "SPVerifytimer", 1), "60 3");
    EXPECT_EQ(logicalDrive(1).getReadCacheSetting(), cacheOff);
    EXPECT_EQ(logicalDrive(1).getWriteCacheSetting(), cacheOff);
}

} // namespace
