// Every request that changes something, when things go wrong: a driver request fails, an input is bad, or another process was quicker.
// The host has two controllers; the requests go to the second, and the first is where a call would land that lost its target.
#include <gmock/gmock.h>

#include <map>
#include <set>
#include <utility>

#include "CIM_Providers/methods/CurrentController.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimcache/FailingDriver.h"
#include "tests/cimmethods/LiveMethods.h"

using namespace qor::cim::fwf;
using std::string;
using testing::AnyOfArray;
using testing::Each;
using testing::IsEmpty;
using testing::IsSubsetOf;
using testing::Not;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using Texts = std::vector<string>;

namespace {

// What the controllers hold, part by part and without times: "1 drive 14", "1 volume 0", "0 settings".
using Parts = std::map<string, string>;

// Each part is a string of the raw bytes of its fields, so two results can be compared without
// knowing the fields. Several objects may add to one part: a volume gathers its logical drives,
// segments and tasks.
Parts parts() {
    Parts all;
    for (const unsigned n : {0, 1}) {
        const uvosim::Controller& c = uvosim::controller(n);
        // Appends the bytes of each value in the order given. The values must hold their data
        // directly, since a pointer would be compared by its address.
        const auto add = [&](const string& name, const auto&... values) {
            (all[std::to_string(n) + " " + name].append(reinterpret_cast<const char*>(&values), sizeof values), ...);
        };
        // A logical drive inside another counts as part of its top one: if drive 5 has top 2, its
        // bytes go to "volume 2".
        const auto volume = [&](u32 number) {
            return "volume " + std::to_string(c.ld[number].top == uvosim::none ? number : c.ld[number].top);
        };
        for (const auto& d : c.drive)
            if (d.here()) add("drive " + std::to_string(d.info.target), d.info, d.kind, d.metadata, d.blinks, d.errors);
        for (const auto& ld : c.ld) {
            // Changes a copy, so that clearing the date leaves the controller alone. Without this,
            // the same volume created a second later would seem different.
            auto info = ld.info;
            info.creationDate = 0;
            // The number of a logical drive is its place in the array, which is why the loop must
            // take it by reference.
            if (ld.use) add(volume(u32(&ld - c.ld)), info, ld.spare);
        }
        for (const auto& s : c.seg)
            if (s.inUse) add(volume(s.number), s.source, s.dead, s.start, s.blocks);
        // A task counts with its type only, not with its progress, which differs between two runs
        // of the same request. Tasks on a drive are filed under its target, the others under their
        // volume.
        for (const auto& job : c.job)
            if (job.alive())
                add(job.onDevice() ? "task on " + std::to_string(job.object & 0xffff) : volume(job.object % uvosim::logDevCount), job.type);
        add("settings", c.alarm, c.copyback, c.autoFailover, c.cachePolicy, c.verify, c.verifyDelay, c.property, c.lanesWanted);
    }
    return all;
}

// Compares name and bytes together. A part whose bytes changed comes out twice, once from each
// side, and the set of names makes one of it. A part that only one side has comes out once. The
// maps are already sorted, as the algorithm needs.
std::set<string> differences(const Parts& a, const Parts& b) {
    std::vector<Parts::value_type> different;
    std::ranges::set_symmetric_difference(a, b, std::back_inserter(different));
    std::set<string> names;
    for (const auto& part : different) names.insert(part.first);
    return names;
}

// Plays each request of a long list against the simulated controllers under some mishap.
// forEachRequest prepares the state for a request and lets rehearse run it undisturbed, which
// records the parts it changes. The test then goes back to the moment before, as often as it
// likes, and repeats the request with one thing wrong. What it compares are the parts of both
// controllers, so damage beside the target shows as well.
class Mishaps : public LiveMethods {
protected:
    struct Request {
        CIMObjectPath object;
        string method; // empty: the inputs are properties to modify
        Inputs inputs = {};
        // Brings the controllers to the state that the request needs. It runs before the moment is
        // taken, so its own changes do not count as the request's.
        std::function<void()> prepare = [] {};
    };

    Mishaps() : LiveMethods("2") {}

    static CIMObjectPath view(const string& n = "1") { return path("QOR_ControllerView", {{"CSName", "qorController_" + n}}); }
    static CIMObjectPath pool(int drive) { return path("QOR_ConcreteStoragePoolView", {{"SPInstanceID", "1_" + std::to_string(drive)}}); }
    static CIMObjectPath disk(int target) { return path("QOR_DiskDriveView", {{"DDDeviceID", "1_0_" + std::to_string(target)}}); }
    static CIMProperty reference(const char* name, const char* cls, const char* id, const char* key = "InstanceID") {
        return in<CIMObjectPath>(name, path(cls, {{key, id}}));
    }
    static Inputs volumeOn(std::initializer_list<int> targets, int blocks, EnumRaidLevel level = raidLevel0, bool cache = false,
                           int start = 128) {
        Texts chunks;
        // The third field is the drive, the sixth the length in blocks and the last the first
        // block: drive 14 with 1 << 20 blocks gives "0,0,14,0,0,1048576,128".
        for (const int target : targets)
            chunks.push_back("0,0," + std::to_string(target) + ",0,0," + std::to_string(blocks) + "," + std::to_string(start));
        return {in<Texts>("InChunkSpec", chunks),
                in<bool>("VerifyWithOs", true),
                in<u16>("RaidLevel", level),
                in<bool>("IsTessel3", cache),
                in<string>("VDName", "new"),
                in<u16>("StripeSize", 64),
                in<u16>("ReadCacheSetting", cacheOn),
                in<u16>("WriteCacheSetting", cacheOff),
                in<u16>("TesselSetting", tesselDisabled),
                in<u16>("InitMethod", initQuick),
                in<u16>("TaskPriority", priorityHigh)};
    }
    static Inputs poolOn(std::initializer_list<int> targets, const char* goal, Inputs more = {}) {
        Texts extents;
        for (const int target : targets)
            extents.push_back("QOR_RemainingStorageExtent.SystemName=\"qorController_1\",DeviceID=\"1_0_" + std::to_string(target) +
                              "_65536\"");
        // These follow what the caller gave, and InPools must stay the last, because the request
        // that joins two pools takes it off the end again.
        more.insert(more.end(), {in<Texts>("InExtents", extents), reference("Goal", "QOR_PrimordialFixedStorageSettings", goal),
                                 in<std::uint64_t>("Size", 1 << 30), in<Texts>("InPools", {"QOR_PrimordialStoragePool.InstanceID=\"1\""})});
        return more;
    }
    // Makes a preparation of requests that run first. The list is captured by value, since it is
    // used long after the caller's temporaries are gone. Each step is followed by a refresh, so
    // that the next one finds the volumes and spares of the step before in the snapshot.
    std::function<void()> after(const std::vector<Request>& earlier) {
        return [=, this] {
            for (const Request& request : earlier) {
                EXPECT_TRUE(succeeds(request)) << request.method;
                refresh();
            }
        };
    }

    std::vector<Request> requests() {
        const CIMObjectPath service = path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_1"}});
        const CIMObjectPath spares = path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_1"}});
        // The task does not exist yet. The preparation called running starts it later, and it then
        // gets the number that is the next one now.
        const CIMObjectPath job = path("QOR_ConcreteJob", {{"InstanceID", "1_" + std::to_string(uvosim::controller(1).nextJob)}});
        const auto free = in<std::vector<CIMObjectPath>>("InExtents", {path("QOR_PrimordialStorageExtent", {{"DeviceID", "1_0_14"}})});
        const auto member = reference("Target", "QOR_ConcreteStorageExtent", "1_0_10_65536", "DeviceID");
        const Request create{view(), "CreateVD", volumeOn({14, 15}, 1 << 20)}, jbod{disk(14), "CreateJBOD"},
            raw{disk(14), "UninitializePD"},
            global{spares, "AssignSpares", {free, reference("RedundancySet", "QOR_GlobalStorageRedundancySet", "GlobalRedundancySet_1")}},
            dedicated{spares, "AssignSpares", {free, reference("RedundancySet", "QOR_DedicatedStorageRedundancySet", "RedundancySet_1_1")}},
            clear{view(), "ClearConfig"};
        const auto running = [this] { uvosim::control({"task", folder + "/dev/uvo1", "107", "1", "100000"}); };
        const auto failed = after({{disk(10), "ForceOffline"}, {disk(11), "ForceOffline"}});
        // Volume 2 is deleted first in each preparation that goes on to use drive 16 or 17.
        const Request noSsdVolume{view(), "DeleteVD", {in<u32>("PoolID", 2)}}, join{disk(16), "AddDriveToTesselPool"};
        const auto ssdCache = after({noSsdVolume, {view(), "CreateVD", volumeOn({16, 17}, 20 << 20, raidLevel1, true)}});
        // The option has to be set before the system is dropped and read again, and the further
        // requests come last because they depend on it.
        const auto olderPool = [=, this](std::vector<Request> more) {
            return [=, this] {
                uvosim::control({"set", folder + "/dev/uvo1", "olderpool", "on"});
                library.setSystem({}); // an open controller keeps what it knows of its options
                refresh();
                after(more)();
            };
        };
        // Joins volumes 3 and 4, which the preparation creates on the same two drives. The first
        // has 1048576 blocks from block 128, and the second starts where it ends, at 128 + 1048576
        // = 1048704.
        Inputs joined =
            poolOn({}, "1_RAID_VOLUME",
                   {in<Texts>("InPools", {"QOR_ConcreteStoragePool.InstanceID=\"1_3\"", "QOR_ConcreteStoragePool.InstanceID=\"1_4\""})});
        // Takes off the InPools that poolOn has added, so that only the one with the two volumes
        // is left.
        joined.pop_back();
        const CIMObjectPath client = path("QOR_ClientService", {{"Name", "client"}});
        // Must run before the next statement, which reads its output. The document thus describes
        // both controllers as they are before any preparation.
        succeeds({client, "SaveConfig"});
        const Inputs saved = {in<string>("Configuration", answer("SavedConfiguration")), in<u32>("ForceOption", forceAll),
                              in<bool>("SlotIDFlag", false)};
        // Two packets of 4096 bytes, the packet size that the requests below give.
        write("/tmp/image", string(8192, 'x'));
        const auto image = [](const char* disk) {
            return Inputs{in<string>("pdiskIdentifiers", disk), in<string>("fwFilePath", "/tmp/image"), in<u16>("packetSize", 4096),
                          in<u16>("mode", 7)};
        };
        // Requests name by number what their preparation makes: the volume of create is pool 3 and
        // a second one beside it pool 4. Other volumes at the start would shift these numbers. A
        // request that is added here must succeed undisturbed, or the rehearsal reports it.
        return {
            create,
            {pool(3), "ModifyVD", volumeOn({14, 15}, 1 << 21), after({create})},
            {view(), "DeleteVD", {in<u32>("PoolID", 1)}},
            {view(),
             "DeleteMultipleVD",
             {in<std::vector<u32>>("PoolIDList", {1, 2}), in<u32>("forceFlag", 1), in<bool>("bAllFlag", false)}},
            clear,
            {view(), "ClearConfig", {}, after({global})},
            {pool(1), "VerifyVD", {in<bool>("bFix", false)}},
            {pool(1), "InitVD", {in<u16>("InitFlag", initClear), in<u16>("TaskPriority", priorityHigh)}},
            {pool(1), "forceOnline", {in<u16>("ForceOnlineState", logicalOptimal), in<u16>("ForceOnlineCommand", 1)}, failed},
            {pool(1), "LocateVirtualDisk", {in<bool>("locateIN", true)}},
            {job, "RequestStateChange", {in<u16>("RequestedState", 4)}, running},
            {job, "ChangeTaskPriority", {in<u16>("PriorityLevel", 0)}, running},
            {service, "CreateOrModifyStoragePool", poolOn({14, 15}, "1_RAID_1")},
            {service, "DeleteStoragePool", {reference("Pool", "QOR_ConcreteStoragePool", "1_1")}},
            global,
            dedicated,
            {spares, "UnassignSpares", {free}, after({global})},
            {spares, "UnassignSpares", {free, reference("InPool", "QOR_ConcreteStoragePool", "1_1")}, after({dedicated})},
            {spares, "CheckParityConsistency", {member}},
            {spares, "RepairParity", {member}},
            jbod,
            {disk(14), "DeleteJBOD", {}, after({jbod})},
            raw,
            {disk(14), "InitializePD", {}, after({raw})},
            {disk(14), "InitializePD"},
            {view(), "UninitializeHardDriveSet", {}, after({clear})},
            {disk(10), "ForceOffline"},
            {disk(14), "SecureErase"},
            {disk(14), "StartPDTask", {in<u16>("TaskID", driveTaskClear)}},
            {disk(14), "SetPDWriteCacheMode", {in<bool>("bWBEnable", false)}},
            {disk(14), "LocatePhysicalDisk", {in<bool>("locateIN", true)}},
            {view(),
             "protectHardDriveSet",
             {in<Texts>("pdiskIdentifiers", {"1_0_14"}), in<bool>("bAllDrives", false), in<bool>("bProtect", false)}},
            {view(), "SetAlarmState", {in<u16>("AlarmState", alarmOff)}},
            {view(), "SetDefLDTaskPriority", {in<u16>("priority", 0), in<bool>("bApplyToRunningTasks", false)}},
            {view(), "SetAdvStat", {in<u32>("bEnable", 0)}},
            {view(), "SetFunctionalMode", {in<u32>("FunctionalModeType", modeRaidExposeRaw)}},
            {view(),
             "SetConnectorFunctionalMode",
             {in<u32>("ConnectorFunctionalMode", 0xFFF)},
             [this] {
                 uvosim::control({"set", folder + "/dev/uvo1", "connectormodes", "on"});
             }},
            {view(), "SetTesselFetchRate", {in<std::uint64_t>("FetchRate", 100)}},
            {view(), "", {in<bool>("CSCopyBack", true), in<bool>("CSAutomaticFailOver", false), in<bool>("CSNCQStatus", false)}},
            {view(), "", {in<bool>("CSBackgroundConsistencyCheck", true), in<u16>("CSBackgroundConsistencyCheckPeriod", 20)}},
            {view(), "", {in<u16>("CSStayAwakeStart", 60), in<u16>("CSInternalSpinUpLimit", 3), in<u16>("CSPerfMode", 3)}},
            {pool(1), "", {in<string>("SPElementName", "other"), in<u16>("SPWriteCacheMode", 2), in<u16>("SPReadCacheMode", 1)}},
            {pool(1), "", {in<bool>("SPPowerEnabled", true), in<u32>("SPPowerOfftimer", 30)}},
            {service, "CreateOrModifyStoragePool", poolOn({15}, "1_RAID_1", {reference("Pool", "QOR_ConcreteStoragePool", "1_3")}),
             after({{view(), "CreateVD", volumeOn({14}, 1 << 21, raidLevelSimpleVolume)}})},
            {service, "CreateOrModifyStoragePool", joined,
             after({create, {view(), "CreateVD", volumeOn({14, 15}, 1 << 20, raidLevel0, false, 128 + (1 << 20))}})},
            {view(), "SetTesselWrite", {in<bool>("enableWriteTesselCaching", true)}, ssdCache},
            {view(), "setTesselWriteDisableAll", {}, ssdCache},
            {view(), "SetTesselDirtyPageThreshold", {in<u32>("Threshold", 30)}, ssdCache},
            {view(), "setTesselRWFactor", {in<u32>("readFactor", 3), in<u32>("writeFactor", 7)}, ssdCache},
            {pool(0), "StartTesselCoherency", {}, ssdCache},
            {pool(0), "setTesselBgCheck", {in<bool>("enableTesselBgCheck", true)}, ssdCache},
            {pool(1),
             "",
             {in<u16>("SPPreferredTesselSetting", tesselEnabled), in<u16>("SPPreferredTesselWriteCacheSetting", 2),
              in<u16>("SPTesselWriteCachePolicySetting", 3)},
             ssdCache},
            {view(), "Rescan"},
            {view(), "ResetAdvStat"},
            {view(), "ClearControllerLog", {in<u16>("LogType", 0)}},
            {disk(14), "upgradeSASDriveMicrocode", image("1_0_14")},
            {disk(16), "upgradeSATADriveMicrocode", image("1_0_16")},
            {path("QOR_EnclosureChassis", {{"Tag", "1_0_30"}}), "LocateEnclosure", {in<bool>("locateIN", true)}},
            {client, "SaveConfig"},
            {client, "RestoreConfig", saved, after({clear, {view("0"), "ClearConfig"}})},
            {join.object, join.method, {}, olderPool({noSsdVolume})},
            {disk(16), "RemoveDriveFromTesselPool", {}, olderPool({noSsdVolume, join})},
            {view(), "ClearTesselPool", {}, olderPool({noSsdVolume, join})},
        };
    }

    bool succeeds(const Request& request) {
        CIMMethodParam inputs;
        CIMInstance instance;
        Texts names;
        // Fills both forms at once, arguments for a method and properties with their names for a
        // modification. Only one of them is used below.
        for (const CIMProperty& input : request.inputs)
            inputs.addArgument(input), instance.addProperty(input), names.push_back(input.name());
        out.clearArgument();
        try {
            // A code other than 0 and a CIMException both count as failure. Any other exception is
            // not caught and so fails the test.
            if (!request.method.empty())
                return FrameworkFacade::getInstance().invokeMethod(request.object, request.method, inputs, out) == 0;
            // This call has no code to return, so it has succeeded if it does not throw.
            FrameworkFacade::getInstance().modifyInstance(request.object, instance, names);
            return true;
        } catch (const CIMException&) {
            return false;
        }
    }

    // The controllers and the provider's snapshot at one moment.
    struct Moment {
        // The states are copies taken when the object is made, so the controllers may change
        // afterwards.
        std::vector<uvosim::State> states{uvosim::controller(0), uvosim::controller(1)};
        Parts held = parts();
        RefSystem snapshot{QorRIRInterface::getInstance().getStorLibPlugin().getSystem()};
    };
    // Puts the controllers, the library's snapshot and, through look, what clients have been shown
    // back together. If one of them stayed behind, the next request could be refused as out of
    // date, and the trial would no longer test its own mishap.
    void backTo(const Moment& moment) {
        for (const unsigned n : {0, 1}) {
            uvosim::State& state = uvosim::controller(n);
            const auto age = state.age;
            const auto events = state.newest;
            state = moment.states[n];
            state.age = age + 1, state.newest = events; // these two never go back
        }
        library.setSystem(moment.snapshot);
        look();
    }

    // A request, the moment before it, and how it goes when nothing goes wrong.
    struct Trial {
        // Only a reference: the list of requests has to outlive the trial, as it does in the loop
        // of forEachRequest.
        const Request& request;
        // Taken when the trial is made, so that must come after the preparation and its refresh.
        Moment before{};
        Parts wanted{};
        std::set<string> targets{}; // the parts that it changes
        int driverRequests = 0;
        std::vector<int> changing{}; // those of them that change something
    };
    // Runs the request once without a fault and notes what it does. The hook is asked before each
    // driver request and always answers no. On the way it looks at the request before, which by
    // then is in the controller's log.
    void rehearse(Trial& trial) {
        const uvosim::Controller& c = uvosim::controller(1);
        std::uint64_t seen = c.requests;
        FailingDriver::fails = [&] {
            // The log is a ring, so the place of the newest entry is the count less one, modulo
            // its size. If the count has not moved, the second controller got no request since the
            // last call, and there is nothing to judge.
            const uvosim::Row* last = c.requests == seen ? nullptr : uvosim::findRow(c.log[(c.requests - 1) % std::size(c.log)].fib);
            // The hook runs ahead of the request it is asked about, hence the less one: at its
            // third call the counter is 2, and the request just finished was number 1, counted
            // from 0.
            if (last && last->effect == uvosim::changes) trial.changing.push_back(trial.driverRequests - 1);
            seen = c.requests;
            ++trial.driverRequests;
            return false;
        };
        EXPECT_TRUE(succeeds(trial.request));
        // The last driver request has no other after it, so the hook is called once more by hand
        // to judge it. The exchange takes it out first, and nothing later is counted.
        std::exchange(FailingDriver::fails, nullptr)(); // for the last one
        trial.wanted = parts();
        trial.targets = differences(trial.before.held, trial.wanted);
    }
    void forEachRequest(const std::function<void(const Trial&)>& test) {
        // Taken before requests() is called, because building that list already runs a request and
        // writes a file.
        const Moment start;
        for (const Request& request : requests()) {
            SCOPED_TRACE(request.method.empty() ? request.inputs[0].name() : request.method);
            backTo(start);
            request.prepare();
            // The preparation may have gone past the provider, straight to the simulated
            // controller, so the snapshot is read anew before the trial keeps it.
            refresh();
            Trial trial{request};
            rehearse(trial);
            // The controllers are now as the request has left them. A test that wants the state
            // before it must call backTo itself.
            test(trial);
        }
    }
};

// The driver requests that change something fail in turn, at most eight for each request, and two of the others.
TEST_F(Mishaps, ADriverRequestFails) {
    forEachRequest([&](const Trial& trial) {
        std::set<int> failing = {trial.driverRequests / 4, trial.driverRequests / 2};
        // Spreads the faults over the whole request. With 20 changing driver requests the step is
        // 20 / 8 + 1 = 3, and numbers 0, 3 and so on to 18 fail, seven in all. With seven or fewer
        // the step is 1 and each of them fails.
        for (std::size_t i = 0; i < trial.changing.size(); i += trial.changing.size() / 8 + 1) failing.insert(trial.changing[i]);
        const bool locates = trial.request.method.starts_with("Locate"); // without its enclosure a drive blinks by being read: no mark
        for (const int k : failing) {
            backTo(trial.before);
            bool done = false;
            FailingDriver::during(k, [&] { done = succeeds(trial.request); });
            // Read before setAlarmState below, which changes the settings of the second controller
            // itself.
            const Parts now = parts();
            // A request may stop half way, but only in parts that it changes when all goes well.
            EXPECT_THAT(differences(trial.before.held, now), IsSubsetOf(trial.targets)) << k;
            // Whoever reports success must have done the whole of it, the same as in the
            // rehearsal.
            if (done && !locates) {
                EXPECT_EQ(differences(trial.wanted, now), std::set<string>()) << k;
            }
            EXPECT_EQ(library.getNumAdapters(), 2U) << k;
            EXPECT_EQ(library.setAlarmState(Addr(1), alarmOff), Ret()) << k; // no lock is left
        }
    });
}

// What a client may send by mistake in the place of an input.
struct Mistake {
    const char* what;
    CIMProperty input;
    bool refused; // else it may be understood somehow
};

std::vector<Mistake> mistakes(const CIMProperty& input) {
    // Inputs that a client may leave out. NULL for one of these need not be refused, while NULL
    // for any other must be.
    const std::set<string> optional = {"IsTessel3", "VerifyWithOs", "forceFlag", "bAllFlag", "ForceOnlineCommand", "InPool", "Pool"};
    std::vector<Mistake> all;
    withElementType(input.getType(), [&]<class T>(std::type_identity<T>) {
        const auto add = [&](const char* what, std::vector<T> values, bool refused, bool null = false) {
            // Name and type number stay those of the good input, so only the value is wrong.
            all.push_back({what, {input.name(), CIMValue<T>(values, false, null), false, input.getType(), false}, refused});
        };
        add("NULL", {T()}, !optional.contains(input.name()), true);
        // An odd type number means a list.
        if (input.getType() % 2) add("an empty list", {}, false);
        if constexpr (std::is_same_v<T, CIMObjectPath>) {
            const CIMProperty key = input.first<T>()->keys()[0];
            string first = key.text();
            // In the references used here the first 1 is the number of the controller: "1_0_14"
            // becomes "0_0_14", and "RedundancySet_1_1" becomes "RedundancySet_0_1". An id without
            // a 1 would make this index invalid.
            first[first.find('1')] = '0';
            const auto naming = [&](const string& text) {
                return CIMObjectPath("", "", input.first<T>()->getClassName(), {property<string>(key.name(), text, true)});
            };
            const bool global = first.starts_with("Global"); // the service tells the controller
            add("of the first controller", {naming(first)}, !global);
            // Replaces what follows the last underscore by the largest 32-bit number: "1_0_14"
            // becomes "1_0_4294967295".
            add("number none", {naming(key.text().substr(0, key.text().rfind('_')) + "_4294967295")}, !global);
            add("no keys", {T()}, !optional.contains(input.name()));
        } else if constexpr (std::is_same_v<T, string>) {
            if (input.getType() % 2) add("an empty element", {""}, true);
        } else if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
            // For a 16-bit input this is 65535. It need not be refused, but it may not touch other
            // parts either. A bool has no value out of range and is left out.
            add("out of range", {std::numeric_limits<T>::max()}, false);
        }
    });
    return all;
}

TEST_F(Mishaps, AnInputIsBad) {
    forEachRequest([&](const Trial& trial) {
        const auto attempt = [&](const string& what, const Request& bad, bool refused) {
            backTo(trial.before);
            // The request stands first in the condition, so it is run even when its result does
            // not matter. The other way round it would be skipped, and the check of the parts
            // below would prove nothing.
            EXPECT_FALSE(succeeds(bad) && refused) << what;
            // What must be refused may change nothing at all. What may be understood somehow is
            // held to the parts of the good request.
            EXPECT_THAT(differences(trial.before.held, parts()), IsSubsetOf(refused ? std::set<string>() : trial.targets)) << what;
        };
        for (std::size_t i = 0; i < trial.request.inputs.size(); ++i) {
            for (const Mistake& mistake : mistakes(trial.request.inputs[i])) {
                if (trial.request.method.empty() && mistake.what == string("NULL")) continue; // no NULL property gets past the adapter
                // A fresh copy each time, so there is just one bad input in a request.
                Request bad = trial.request;
                bad.inputs[i] = mistake.input;
                attempt(mistake.input.name() + ": " + mistake.what, bad, mistake.refused);
            }
        }
        const CIMProperty key = trial.request.object.keys()[0];
        Request bad = trial.request;
        // Keeps the text before the last underscore: "qorController_1" becomes
        // "qorController_2147483647". A key without an underscore, such as "client", is kept whole
        // and gets the number added.
        bad.object.setKeyBindings({property<string>(key.name(), key.text().substr(0, key.text().rfind('_')) + "_2147483647", true)});
        attempt("a key with the number none", bad, false);
    });
}

// It has made a logical drive of its own, with the number or on the drives that the request names.
TEST_F(Mishaps, AnotherProcessWasQuicker) {
    // These mean everything that the controller holds, whoever made it, so a foreign volume is not
    // spared.
    const std::set<string> meantAnyway = {"ClearConfig", "setTesselWriteDisableAll"};
    // A second library with its own view of the same controllers plays the other process. The
    // provider is not refreshed after its changes and still goes by the old snapshot.
    QorLib other;
    forEachRequest([&](const Trial& trial) {
        if (meantAnyway.contains(trial.request.method)) return;
        // The first pair replaces volume 1 by one on drives 10 and 11. The second does so with
        // volume 3 on drives 14 and 15. Where there is no volume 3, the result of the deletion is
        // ignored and the drives are just taken.
        for (const auto& [deleted, target] : {std::pair(1U, 10U), std::pair(3U, 14U)}) {
            backTo(trial.before);
            // Needed in each round, since backTo has changed the controllers behind this library.
            other.getSystemConfigForSingleAdapter(1);
            other.deleteLogicalDrive({1, kUnset, deleted, kUnset, kUnset, kUnset64, kUnset, kUnset});
            LogicalDriveSpec spec(raidLevel1, EnumStripeSize(64), "THEIRS");
            spec.initMethod = initQuick;
            spec.blockSize = 512;
            for (const u32 member : {target, target + 1}) spec.chunks.emplace_back(0, member, 128, 1 << 20, 0, chunkSegment);
            const Ret made = other.createLogicalDrive(Addr(1), spec, true);
            if (made.getReturn() != retSuccess) continue; // the request's own preparation has taken the drives

            const Parts theirs = parts();
            // The result is left open: the request may be refused or may do its work elsewhere, as
            // long as the foreign volume and the task on its first drive stay as they are.
            succeeds(trial.request);
            const Texts untouched = {"1 volume " + std::to_string(made.getUnsignedReturn()), "1 task on " + std::to_string(target)};
            EXPECT_THAT(differences(theirs, parts()), Each(Not(AnyOfArray(untouched)))) << target;
        }
    });
}

TEST_F(Mishaps, AnotherProcessHasMadeAJbod) {
    QorLib other;
    other.getSystemConfig();
    ASSERT_EQ(other.createJBOD({1, kUnset, kUnset, 0, 14, kUnset64, kUnset, kUnset}).getReturn(), retSuccess);
    const Parts theirs = parts();
    const CIMObjectPath service = path("QOR_StorageConfigurationService", {{"Name", "StorageConfigurationService_1"}});
    // The provider's snapshot does not show the new JBOD on drive 14 yet. All five must fail
    // without a change, and so they can run in a row with no way back between them.
    for (const Request& request : {Request{disk(14), "UninitializePD"}, Request{disk(14), "InitializePD"}, Request{disk(14), "SecureErase"},
                                   Request{view(), "CreateVD", volumeOn({14}, 1 << 20, raidLevelSimpleVolume)},
                                   Request{service, "CreateOrModifyStoragePool", poolOn({14}, "1_SIMPLE_VOLUME")}}) {
        EXPECT_FALSE(succeeds(request)) << request.method;
        EXPECT_THAT(differences(theirs, parts()), IsEmpty()) << request.method;
    }
}

TEST_F(Mishaps, TheSecondControllerHasBecomeTheFirst) {
    // With its device gone, number 0 must not come to mean the controller that is left. Each
    // request below names the first one and would delete volumes of the second.
    std::filesystem::rename(folder + "/dev/uvo0", folder + "/uvo0");
    const uvosim::Controller& second = uvosim::controller(1);
    EXPECT_FALSE(succeeds({view("0"), "DeleteVD", {in<u32>("PoolID", 1)}}));
    EXPECT_FALSE(succeeds({view("0"), "DeleteMultipleVD", {in<bool>("bAllFlag", true)}}));
    EXPECT_FALSE(succeeds({view("0"), "ClearConfig"}));
    EXPECT_TRUE(second.ld[1].use);
}

TEST_F(Mishaps, AnotherControllerHasGotTheName) {
    const Request silence{view(), "SetAlarmState", {in<u16>("AlarmState", alarmOff)}};
    // The name stays and the serial number differs, so the name alone must not be enough to accept
    // a request. After a refresh the client knows the new controller, and the same request goes
    // through.
    uvosim::controller(1).serial[0] += 1;
    const Parts theirs = parts();
    EXPECT_FALSE(succeeds(silence));
    EXPECT_THAT(differences(theirs, parts()), IsEmpty());
    refresh();
    EXPECT_TRUE(succeeds(silence));
}

TEST_F(Mishaps, AClientsOwnChangesAreNoObstacle) {
    // Does not go back before the check: the controllers are as the request has just left them. A
    // change made through the provider itself must not look like one made by somebody else, for
    // which CurrentController would throw.
    forEachRequest([&](const Trial&) {
        for (const u32 target : {10, 14, 16}) EXPECT_NO_THROW(CurrentController(_pdiskIdf{1, 0, target})) << target;
    });
}

TEST_F(Mishaps, ChangesInARow) {
    const Request create{view(), "CreateVD", volumeOn({14, 15}, 1 << 20)}, remove{view(), "DeleteVD", {in<u32>("PoolID", 3)}};
    const Request spare{path("QOR_SpareConfigurationService", {{"Name", "SpareConfigService_1"}}),
                        "AssignSpares",
                        {in<std::vector<CIMObjectPath>>("InExtents", {path("QOR_PrimordialStorageExtent", {{"DeviceID", "1_0_14"}})}),
                         reference("RedundancySet", "QOR_DedicatedStorageRedundancySet", "RedundancySet_1_1")}};
    const Request release{spare.object, "UnassignSpares", {spare.inputs[0], reference("InPool", "QOR_ConcreteStoragePool", "1_1")}};
    // There is no refresh between the requests, so each has to leave a snapshot that the next can
    // use. create must get number 3 both times, or remove misses it, and release frees drive 14
    // again for the next round. In the second round the first controller answers these driver
    // requests with errors, which must not keep the second from its work.
    for (const bool otherIsDead : {false, true}) {
        for (const char* fib : {"500", "700", "701", "703", "704", "706", "803", "916"})
            if (otherIsDead) answers(fib, "errno=5");
        for (const Request& request : {create, remove, create, remove, spare, release})
            EXPECT_TRUE(succeeds(request)) << request.method << otherIsDead;
    }
    EXPECT_TRUE(succeeds({disk(14), "SecureErase"}));
}

TEST_F(Mishaps, ClearingTellsOfPowerSettingsThatStayed) {
    answers("500/26", "errno=EIO");
    // One failed driver request is enough for the whole call to report failure.
    EXPECT_FALSE(succeeds({view("0"), "ClearConfig"}));
    EXPECT_FALSE(uvosim::controller(0).ld[1].use); // the rest is done all the same
}

TEST_F(Mishaps, ASavedConfigurationIsWholeOrRefused) {
    // Saves with one driver request failing and returns how many there were, or 0 if the save was
    // refused.
    const auto saved = [&](int failing) {
        string text;
        const int count = FailingDriver::during(failing, [&] {
            if (succeeds({path("QOR_ClientService", {}), "SaveConfig"})) text = answer("SavedConfiguration");
        });
        int drives = 0;
        // Each drive in the document has one logicalName, so counting these tells whether one of
        // the six is missing.
        for (auto at = text.find("logicalName=\""); at != string::npos; at = text.find("logicalName=\"", at + 1)) ++drives;
        EXPECT_TRUE(text.empty() || drives == 6) << failing;
        return text.empty() ? 0 : count;
    };
    // The run without a fault gives the number of driver requests and shows that saving works at
    // all.
    const int count = saved(FailingDriver::none);
    ASSERT_GT(count, 0);
    // A sample from the first half: with 40 driver requests, numbers 2, 5, 8, 11, 14 and 17 fail
    // in turn.
    for (int k = 2; k < count / 2; k += 3) saved(k);
}

} // namespace
