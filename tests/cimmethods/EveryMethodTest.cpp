// Every method as a client calls it: through the strict object manager, with the arguments that the schema declares. Each test has a
// controller of its own, and none has the first, where a call would land that lost its target on the way.
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <future>
#include <sstream>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidModel/Interface/Adapter.h"
#include "platform/uvosim/state.h"
#include "tests/api/FirmwareImage.h"
#include "tests/cimclasses/ControllerProvider.h"

using std::string;
using testing::HasSubstr;
using testing::StartsWith;

// The host's password check.
static std::function<bool()> passwordIsRight = [] { return false; };
extern "C" {
int pam_start(const char*, const char*, const void*, void**) { return 0; }
int pam_authenticate(void*, int) { return passwordIsRight() ? 0 : 7; }
int pam_acct_mgmt(void*, int) { return 0; }
int pam_end(void*, int) { return 0; }
void* dlopen(const char* file, int mode) noexcept { // in place of its library, this program is opened
    static const auto original = reinterpret_cast<void* (*)(const char*, int)>(dlsym(RTLD_NEXT, "dlopen"));
    return original(file && string(file) == "libpam.so.0" ? nullptr : file, mode);
}
}

namespace {

class EveryMethod : public ControllerProvider {
protected:
    // An input is "name=value"; a list has one for each element, and the name alone is NULL.
    using Inputs = std::vector<string>;
    enum : unsigned { settings = 1, volumes, drives, service, cachePool, olderPool, controllers };

    static void SetUpTestSuite() {
        for (const auto& entry : std::filesystem::directory_iterator(hostFolder.root)) std::filesystem::remove_all(entry);
        uvosim::control({"new", hostFolder.root, std::to_string(controllers)});
        uvosim::control({"set", hostFolder.path("/dev/uvo" + std::to_string(olderPool)), "olderpool", "on"});
        uvosim::useRoot(hostFolder.root);
        program = new ProviderProgram;
    }
    void TearDown() override { EXPECT_EQ(program->refusals(), ""); }

    void on(unsigned controller) {
        number = controller;
        n = std::to_string(controller);
    }
    string does(std::vector<string> words) const {
        words.insert(words.begin() + 1, hostFolder.path("/dev/uvo" + n));
        return uvosim::control(words);
    }
    static void refresh() { QorRIRInterface::getInstance().initialize(true, false, true); }
    void tasksEnd() const {
        does({"time", "1000000"});
        refresh();
    }

    static string path(const string& cls, const string& keys) { return string(smi) + ":" + cls + (keys.empty() ? "" : "." + keys); }
    static string key(const string& name, const string& value) { return name + "=\"" + value + "\""; }
    string view() const {
        return path("QOR_ControllerView",
                    key("CSCreationClassName", "QOR_ControllerComputerSystem") + "," + key("CSName", "qorController_" + n));
    }
    string id(int target) const { return n + "_0_" + std::to_string(target); }
    string disk(int target) const { return path("QOR_DiskDriveView", key("DDDeviceID", id(target))); }
    string pool(int drive) const { return path("QOR_ConcreteStoragePoolView", key("SPInstanceID", n + "_" + std::to_string(drive))); }
    string named(const string& cls, const string& more = "") const { return path(cls, key("InstanceID", n + more)); }
    string ofController(const string& cls) const { return provider.names(object(smi, cls.c_str())).objects.at(number).path(); }
    static Inputs chunks(std::initializer_list<int> targets, int blocks, Inputs more) {
        for (const int target : targets)
            more.push_back("InChunkSpec=0,0," + std::to_string(target) + ",0,0," + std::to_string(blocks) + ",128");
        more.insert(more.end(), {"VDName=new", "StripeSize=64", "ReadCacheSetting=2", "WriteCacheSetting=1", "TesselSetting=1",
                                 "InitMethod=2", "TaskPriority=2"});
        return more;
    }

    static CimValues typed(const CimMethod& method, const Inputs& inputs) {
        CimValues values;
        for (const string& input : inputs) {
            const string name = input.substr(0, input.find('='));
            const CimFeature* declared = method.parameter(name);
            if (!declared || !declared->in) throw std::invalid_argument(method.name + " declares no input " + name);
            if (name == input) {
                values.emplace_back(name, CimValue::nullOf(declared->type));
                continue;
            }
            const string text = input.substr(name.size() + 1);
            const CMPIType element = declared->type & ~CMPI_ARRAY;
            CimValue value = element == CMPI_ref ? CimValue(element, program->host.classes().path(text)) : CimValue(element, text);
            if (element == declared->type)
                values.emplace_back(name, value);
            else if (!values.empty() && values.back().first == name)
                values.back().second.elements.push_back(value);
            else
                values.emplace_back(name, CimValue::arrayOf(element, {value}));
        }
        return values;
    }
    // What the controller was sent after this many requests. The provider's own threads go on sending meanwhile.
    string logFrom(std::uint64_t first) const {
        string lines;
        std::istringstream log(does({"log", "512"}));
        for (string line; std::getline(log, line);)
            if (std::stoull(line) > first) lines += line + "\n";
        return lines;
    }
    // The value that it returns, or "failed". What the controller was sent and the outputs are kept.
    string call(const string& target, const string& method, const Inputs& inputs = {}) {
        const CimObject object = program->host.classes().path(target);
        const CimMethod* declared = program->host.classes().method(object.nameSpace, object.className, method);
        if (!declared) return "not declared";
        const std::uint64_t before = uvosim::controller(number).requests;
        answer = provider.call(object, method, typed(*declared, inputs));
        const std::uint64_t requests = uvosim::controller(number).requests - before;
        sent = requests ? logFrom(before) : "";
        if (requests) refresh();
        return answer.rc == CMPI_RC_OK ? answer.value->text() : "failed";
    }
    void works(const string& target, const string& method, const Inputs& inputs = {}) {
        EXPECT_EQ(call(target, method, inputs), "0") << method;
    }
    string out(const char* name) const {
        const CimValue* value = find(answer.out, name);
        return !value ? "absent" : value->type == CMPI_string ? value->string : value->text();
    }
    string shown(const string& target, const char* property) {
        const CimAnswer got = provider.get(program->host.classes().path(target));
        return got.objects.empty() ? "gone" : valueOf(got.objects[0], property);
    }
    // For settings that no class shows.
    template <class Getter>
    long setting(Getter get) const {
        const std::scoped_lock guard(storlibGuard);
        return std::invoke(get, QorRIRInterface::getInstance().getAdapter(number));
    }
    string job(const string& device) {
        for (const CimObject& one : provider.enumerate(object(smi, "QOR_ConcreteJob")).objects)
            if (valueOf(one, "InstanceID").starts_with('"' + n + "_") && valueOf(one, "DeviceTypeAndID") == '"' + device + '"')
                return one.path();
        return "";
    }

    unsigned number = 0;
    string n, sent;
    CimAnswer answer;
};

// With arguments of the types that the schema declares and a target that does not exist: what is refused, it is not for its types.
TEST_F(EveryMethod, TakesTheDeclaredTypes) {
    const CimValues nothing = {{"CSName", "qorController_99"}, {"DDDeviceID", "99_0_1"}, {"SPInstanceID", "99_1"}, {"Name", "x_99"},
                               {"InstanceID", "99_1"},         {"Tag", "99_0_1"}};
    for (const CimClass* declared : program->host.classes().classes(smi)) {
        const CimObject target = object(smi, declared->name.c_str(), nothing);
        if (declared->name == "QOR_LogicalDriveView") continue; // has no instances of its own
        for (const CimMethod& method : declared->methods) {
            CimValues values;
            for (const CimFeature& input : method.parameters) {
                if (!input.in) continue;
                const CMPIType element = input.type & ~CMPI_ARRAY;
                const CimValue value = element == CMPI_ref       ? CimValue(element, target)
                                       : element == CMPI_boolean ? CimValue(element, "true")
                                                                 : CimValue(element, "1");
                values.emplace_back(input.name, element == input.type ? value : CimValue::arrayOf(element, {value}));
            }
            EXPECT_NE(provider.call(target, method.name, values).message, " :: Not supported") << declared->name << "." << method.name;
        }
    }
}

// As stations change a setting: they get the instance and send all of it back.
TEST_F(EveryMethod, SettingsInWholeViews) {
    on(settings);
    const auto sendsBack = [&](const string& target, const string& name, const char* value) {
        CimObject view = provider.get(program->host.classes().path(target)).objects.at(0);
        std::vector<string> names;
        for (auto& [property, shown] : view.properties) {
            if (property == name) shown = CimValue(shown.type, value);
            names.push_back(property);
        }
        names.push_back("CSPirelReadCachePoolSize"); // has no value
        return provider.modify(view, names).rc;
    };
    const string system = ofController("QOR_ControllerComputerSystem");
    const struct {
        string target;
        const char *property, *value;
        CMPIrc rc;
    } cases[] = {
        {view(), "CSCopyBack", "true", CMPI_RC_OK},
        {view(), "CSCopyBack", "true", CMPI_RC_OK}, // as it is
        {system, "NCQStatus", "false", CMPI_RC_OK},
        {view(), "CSMaxArrays", "1", CMPI_RC_ERR_NOT_SUPPORTED},
        {pool(1), "SPWriteCacheMode", "2", CMPI_RC_OK}, // off, which is shown as 1
        {pool(1), "SPElementName", "renamed", CMPI_RC_OK},
        {pool(1), "SPStripeSize", "16", CMPI_RC_ERR_NOT_SUPPORTED},
        {disk(14), "DDWriteCacheMode", "1", CMPI_RC_ERR_NOT_SUPPORTED},
        {path("QOR_AlarmDevice", key("DeviceID", "qorController_" + n)), "AlarmState", "2", CMPI_RC_ERR_NOT_SUPPORTED},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(sendsBack(one.target, one.property, one.value), one.rc) << one.property;
        refresh();
    }
    EXPECT_EQ(shown(view(), "CSCopyBack") + shown(view(), "CSNCQStatus") + shown(pool(1), "SPElementName"), "truefalse\"renamed\"");
    EXPECT_EQ(shown(pool(1), "SPWriteCacheSettings") + shown(pool(1), "SPReadCacheMode"), "20");
}

// Else a setting would be that of the first controller.
TEST_F(EveryMethod, KeysAndPropertiesInCapitals) {
    on(drives);
    const auto inCapitals = [&](CimObject object) {
        for (CimValues* values : {&object.keys, &object.properties})
            for (auto& [name, value] : *values) std::ranges::transform(name, name.begin(), [](char c) { return char(std::toupper(c)); });
        return object;
    };
    const auto change = [&](const string& target, const char* name, const CimValue& value) {
        CimObject changed = program->host.classes().path(target);
        changed.properties = {{name, value}};
        changed = inCapitals(changed);
        EXPECT_EQ(provider.modify(changed, {{changed.properties[0].first}}).rc, CMPI_RC_OK) << name;
    };
    change(view(), "CSAutomaticFailOver", {CMPI_boolean, "true"});
    change(pool(1), "SPElementName", "LOUD");
    const CimValues off = {{"ALARMSTATE", {CMPI_uint16, "2"}}};
    EXPECT_EQ(provider.call(inCapitals(program->host.classes().path(view())), "SetAlarmState", off).value->text(), "0");
    refresh();
    EXPECT_EQ(shown(view(), "CSAutomaticFailOver") + shown(pool(1), "SPElementName"), "true\"LOUD\"");
    EXPECT_EQ(setting(&Adapter::getAlarmState), alarmOff);
}

TEST_F(EveryMethod, OfAController) {
    on(settings);
    const struct {
        const char* method;
        Inputs inputs;
        const char *property, *value;
    } changes[] = {
        {"SetAlarmState", {"AlarmState=2"}, "ADAlarmState", "2"},
        {"SetDefLDTaskPriority", {"priority=0", "bApplyToRunningTasks=false"}, "CSDefLDTaskPriority", "0"},
        {"SetAdvStat", {"bEnable=0"}, "CSStatsDataCollectionEnabled", "false"},
        {"SetTesselFetchRate", {"FetchRate=100"}, "CSPirelCacheFetchRate", "100"},
        {"setGlobalMaxSASPhyLinkRate", {"GlobalMaxSASPhyLinkRate=6"}, "CSGlobalMaxSASPhyLinkRate", "6"},
        {"setGlobalPhysicalDevicesWriteCachePolicy",
         {"GlobalPhysicalDevicesWriteCachePolicy=0"},
         "CSGlobalPhysicalDevicesWriteCachePolicy",
         "0"},
        {"SetFunctionalMode", {"FunctionalModeType=0"}, "CSFuncMode", "0"},
    };
    for (const auto& one : changes) {
        EXPECT_NE(shown(view(), one.property), one.value) << one.method;
        works(view(), one.method, one.inputs);
        EXPECT_EQ(shown(view(), one.property), one.value) << one.method;
    }
    EXPECT_EQ(call(view(), "SetTesselFetchRate", {"FetchRate=4294967396"}), "failed"); // 100 in 32 bits
    does({"set", "connectormodes", "on"});
    refresh();
    works(view(), "SetConnectorFunctionalMode", {"ConnectorFunctionalMode=4095"}); // no drive is on the fourth
    EXPECT_THAT(sent, HasSubstr("SetDynAdapProps"));
    works(view(), "ResetAdvStat");
    EXPECT_THAT(sent, HasSubstr("SetDynAdapProps"));
    for (const string& target : {view(), ofController("QOR_ControllerComputerSystem")}) {
        works(target, "Rescan");
        EXPECT_THAT(sent, HasSubstr("RELEASE_IO"));
    }
    works(view(), "GetFeatutreList");
    EXPECT_EQ(answer.out.size(), 32U);
    works(view(), "GetAdvanceStat", {"LogType=0"});
    EXPECT_THAT(out("LogXMLBuffer"), HasSubstr("controllerID=\"1\""));
    works(view(), "ClearControllerLog", {"LogType=0"});
    EXPECT_EQ(out("RirStat"), "0");
    works(view(), "GetControllerBaseCodeLog");
    EXPECT_EQ(out("LogFileName") + out("LogFileSize"), R"({"Controller 2 Boot.txt", "Controller 2 Core.bin"}{2500, 5000})");
    EXPECT_EQ(shown(path("QOR_PerfModeProps", key("PerfMode", n + "_max")), "CacheMaxDirty"), "90");

    Firmware firmware{.images = {{1, bytes(225, 3)}}};
    hostFolder.write("/tmp/fw01.ufi", firmware.assembled());
    works(view(), "InstallOrUpgradeFirmware", {"fwImagesAbsPath=/tmp/fw01.ufi"});
    EXPECT_THAT(sent, HasSubstr("Flash"));
    firmware.subDevice = 77;
    hostFolder.write("/tmp/fw01.ufi", firmware.assembled());
    EXPECT_EQ(call(view(), "InstallOrUpgradeFirmware", {"fwImagesAbsPath=/tmp/fw01.ufi"}), "failed");

    const string enclosure = path("QOR_EnclosureChassis", key("Tag", id(30)));
    hostFolder.write("/tmp/image", bytes(8192, 1));
    works(enclosure, "LocateEnclosure", {"locateIN=true"});
    EXPECT_THAT(sent, HasSubstr("WriteSesPage"));
    works(enclosure, "flashExpanderImage",
          {"expanderIdentifiers=" + id(30), "flashExpanderImage=/tmp/image", "packetSize=4096", "TYPE=2", "mode=7"});
    EXPECT_THAT(sent, HasSubstr("SEND_RAW_SRB"));
}

TEST_F(EveryMethod, OfLogicalDrivesAndTheirTasks) {
    on(volumes);
    EXPECT_EQ(call(view(), "DeleteVD", {"PoolID"}), "failed"); // NULL is not drive 0
    EXPECT_EQ(call(view(), "DeleteMultipleVD", {"PoolIDList"}), "failed");
    const CimValue nullElement = CimValue::arrayOf(CMPI_uint32, {CimValue::nullOf(CMPI_uint32)});
    EXPECT_NE(provider.call(program->host.classes().path(view()), "DeleteMultipleVD", {{"PoolIDList", nullElement}}).rc, CMPI_RC_OK);
    CimObject changed = program->host.classes().path(pool(0));
    changed.properties = {{"SPElementName", "other"}, {"SPWriteCacheMode", CimValue::nullOf(CMPI_uint16)}};
    EXPECT_EQ(provider.modify(changed, {{"SPElementName", "SPWriteCacheMode"}}).rc, CMPI_RC_ERR_NOT_SUPPORTED);
    refresh();
    EXPECT_EQ(shown(pool(0), "SPElementName"), "\"BOOT\"");

    works(view(), "CreateVD", chunks({14, 15}, 1048576, {"VerifyWithOs=true", "RaidLevel=0"}));
    EXPECT_EQ(out("PoolID") + " " + shown(pool(3), "SPDataSpace"), "3 2097152");
    works(pool(3), "ModifyVD", chunks({14, 15}, 2097152, {"RaidLevel=0"}));
    tasksEnd();
    EXPECT_EQ(shown(pool(3), "SPDataSpace"), "4194304");
    works(pool(3), "GetVDPartition");
    EXPECT_EQ(find(answer.out, "Partition")->elements.size(), 2U);
    works(pool(3), "LocateVirtualDisk", {"locateIN=true"});
    EXPECT_THAT(sent, HasSubstr("WriteSesPage"));

    works(pool(3), "InitVD", {"InitFlag=1", "TaskPriority=2"});
    EXPECT_NE(job("JOB_2_3"), "");
    tasksEnd();
    works(pool(1), "VerifyVD", {"bFix=false"});
    const string check = job("JOB_2_1");
    ASSERT_NE(check, "");
    works(check, "ChangeTaskPriority", {"PriorityLevel=0"});
    EXPECT_EQ(shown(check, "Priority"), "0");
    works(check, "RequestStateChange", {"RequestedState=32769"});
    EXPECT_EQ(shown(check, "Priority"), "1");
    works(check, "RequestStateChange", {"RequestedState=4"});
    EXPECT_EQ(job("JOB_2_1"), "");

    for (const int target : {10, 11}) works(disk(target), "ForceOffline");
    EXPECT_EQ(shown(pool(1), "SPStatusDescriptions"), "{\"Failed\"}");
    works(pool(1), "forceOnline", {"ForceOnlineState=2", "ForceOnlineCommand=1", "ForceOnlineOptions"});
    EXPECT_THAT(sent, HasSubstr("ENABLE_RAID_ENHANCED 1 "));

    works(view(), "DeleteVD", {"PoolID=3"});
    works(view(), "DeleteMultipleVD", {"PoolIDList=0", "PoolIDList=2", "forceFlag=1", "bAllFlag=false"});
    EXPECT_EQ(shown(pool(0), "SPPoolID") + shown(pool(2), "SPPoolID") + shown(pool(3), "SPPoolID"), "gonegonegone");
    works(view(), "ClearConfig");
    EXPECT_EQ(shown(pool(1), "SPPoolID"), "gone");
    works(view(), "UninitializeHardDriveSet");
    EXPECT_THAT(sent, HasSubstr("PHYDEV_OPERATION"));
}

TEST_F(EveryMethod, OfDrives) {
    on(drives);
    hostFolder.write("/tmp/image", bytes(8192, 1));
    const auto image = [&](int target) {
        return Inputs{"pdiskIdentifiers=" + id(target), "fwFilePath=/tmp/image", "packetSize=4096", "mode=7"};
    };
    const struct {
        string target;
        const char* method;
        Inputs inputs;
        const char* request;
    } commands[] = {
        {disk(14), "LocatePhysicalDisk", {"locateIN=true"}, "WriteSesPage"},
        {disk(14), "CreateJBOD", {}, "MAKE_JBOD 6 "},
        {disk(14), "DeleteJBOD", {}, "REMOVE_JBOD 6 "},
        {disk(14), "UninitializePD", {}, "PHYDEV_OPERATION"},
        {disk(14), "InitializePD", {}, "PHYDEV_OPERATION"},
        {disk(14), "upgradeSASDriveMicrocode", image(14), "SEND_RAW_SRB e "},
        {disk(16), "upgradeSATADriveMicrocode", image(16), "SEND_RAW_SRB 10 "},
        {view(), "protectHardDriveSet", {"pdiskIdentifiers=" + id(14), "bAllDrives=false", "bProtect=false"}, "PHYDEV_OPERATION"},
    };
    for (const auto& one : commands) {
        works(one.target, one.method, one.inputs);
        EXPECT_THAT(sent, HasSubstr(one.request)) << one.method;
    }
    works(disk(14), "SetPDWriteCacheMode", {"bWBEnable=false"});
    EXPECT_EQ(shown(disk(14), "DDWriteCacheMode"), "1");
    works(disk(14), "StartPDTask", {"TaskID=1"});
    works(disk(15), "SecureErase", {"SecureErasePassword"});
    EXPECT_EQ(shown(job("JOB_4_0_3_15"), "TypeAndSubTypeOfOperation"), "\"13\"");
    EXPECT_NE(job("JOB_4_0_3_14"), "");
    works(disk(8), "GetPartition");
    EXPECT_THAT(out("Partition"), HasSubstr(id(8) + "_65536"));
}

TEST_F(EveryMethod, OfTheStandardServices) {
    on(service);
    const string configuration = ofController("QOR_StorageConfigurationService"), spares = ofController("QOR_SpareConfigurationService");
    const string goal = "Goal=" + named("QOR_PrimordialFixedStorageSettings", "_RAID_1");
    works(named("QOR_PrimordialStoragePool"), "GetAvailableExtents", {goal});
    Inputs request = {"ElementName=new", goal, "Size=1073741824", "Pool", "InPools=" + named("QOR_PrimordialStoragePool")};
    for (const CimValue& extent : find(answer.out, "AvailableExtents")->elements)
        if (const string text = extent.object->path(); text.find(id(14)) != string::npos || text.find(id(15)) != string::npos)
            request.push_back("InExtents=" + text);
    works(configuration, "CreateOrModifyStoragePool", request);
    EXPECT_EQ(shown(pool(3), "SPDataSpace"), "2097152");
    works(configuration, "DeleteStoragePool", {"Pool=" + named("QOR_ConcreteStoragePool", "_3")});
    EXPECT_EQ(shown(pool(3), "SPDataSpace"), "gone");
    for (const string& capabilities :
         {named("QOR_PrimordialStoragePoolCapabilities"), named("QOR_ConcreteStoragePoolCapabilities", "_1")}) {
        works(capabilities, "CreateSetting", {"SettingType=2"});
        EXPECT_EQ(shown(find(answer.out, "NewSetting")->object->path(), "ChangeableType"), "1");
    }

    const string spare = "InExtents=" + path("QOR_PrimordialStorageExtent", key("DeviceID", id(14)));
    const string data = "InPool=" + named("QOR_ConcreteStoragePool", "_1");
    works(spares, "AssignSpares",
          {spare, data, "RedundancySet=" + path("QOR_DedicatedStorageRedundancySet", key("InstanceID", "RedundancySet_" + n + "_1"))});
    EXPECT_EQ(shown(disk(14), "dedicatedVector"), "{1}");
    works(spares, "UnassignSpares", {spare, data});
    EXPECT_EQ(shown(disk(14), "DDSpareType"), "0");
    for (const char* method : {"CheckParityConsistency", "RepairParity"}) {
        works(spares, method, {"Target=" + path("QOR_ConcreteStorageExtent", key("DeviceID", id(10) + "_65536"))});
        EXPECT_NE(job("JOB_2_1"), "") << method;
        tasksEnd();
    }

    for (const char* method : {"CreateOrModifyElementFromStoragePool", "CreateOrModifyElementFromElements", "ReturnToStoragePool"})
        works(configuration, method);
    for (const char* method : {"GetSupportedSizes", "GetSupportedSizeRange"}) works(named("QOR_PrimordialStoragePool"), method);
}

TEST_F(EveryMethod, OfTheSsdCache) {
    on(cachePool);
    works(view(), "DeleteVD", {"PoolID=2"});
    works(view(), "CreateVD", chunks({16, 17}, 20971520, {"IsTessel3=true", "VerifyWithOs=false", "RaidLevel=1"}));
    EXPECT_EQ(out("PoolID") + " " + out("RetStat"), "absent 0");
    tasksEnd();
    works(view(), "SetTesselWrite", {"enableWriteTesselCaching=true"});
    EXPECT_THAT(sent, HasSubstr("SetDynAdapProps"));
    works(view(), "setTesselWriteDisableAll");
    EXPECT_THAT(sent, HasSubstr("SSD_WRITE_CACHE_OFF 9 "));
    works(view(), "SetTesselDirtyPageThreshold", {"Threshold=30"});
    EXPECT_EQ(setting(&Adapter::getDirtyPageThresholdValue), 30);
    works(view(), "setTesselRWFactor", {"readFactor=3", "writeFactor=7"});
    EXPECT_EQ(setting(&Adapter::getTesselReadFactor) * 10 + setting(&Adapter::getTesselWriteFactor), 37);
    works(view(), "HasTesselDirtyData");
    EXPECT_EQ(out("DirtyDataStatus"), "640");
    works(pool(0), "StartTesselCoherency");
    EXPECT_EQ(shown(view(), "CSTesselBgCoherencyCheckStatus"), "2");
    works(pool(0), "setTesselBgCheck", {"enableTesselBgCheck=true"});
    EXPECT_EQ(shown(view(), "CSTesselBgCoherencyCheckStatus"), "1");
}

TEST_F(EveryMethod, OfTheOlderSsdPool) {
    on(olderPool);
    const auto members = [&] {
        works(view(), "getNumTesselAssignedDrives");
        return out("numDrives");
    };
    works(view(), "DeleteVD", {"PoolID=2"});
    for (const int target : {16, 17, 18}) works(disk(target), "AddDriveToTesselPool");
    EXPECT_EQ(members(), "3");
    works(disk(17), "RemoveDriveFromTesselPool");
    EXPECT_EQ(members() + shown(disk(17), "DDPirelassigned"), "2false");
    works(view(), "ClearTesselPool");
    EXPECT_EQ(members(), "0");
    works(view(), "getMaxNumTesselAssignedDrives");
    EXPECT_EQ(out("maxNumDrives"), "8");
}

TEST_F(EveryMethod, OfTheHostAndItsFiles) {
    on(settings);
    works(view(), "createFile");
    const string file = "fileName=" + out("fileName");
    works(view(), "appendFile", {file, "dataStream=aGVsbG8=", "dataSize=5"});
    works(view(), "readFile", {file});
    EXPECT_EQ(out("dataString") + out("dataSize"), "aGVsbG8=5");
    works(view(), "GetFile", {"F" + file.substr(1)});
    EXPECT_EQ(out("FileBuffer") + out("FileSize"), "aGVsbG8=5");
    works(view(), "deleteFile", {file, "isDirectory=false"});
    EXPECT_EQ(call(view(), "readFile", {file}), "failed");
    works(view(), "createSequencedFiles", {"fwFileNames=a.ufi"});
    EXPECT_THAT(out("fileNames"), StartsWith("{\"/tmp/WYX"));
    works(view(), "listDirectory");
    works(view(), "schedule");
    EXPECT_EQ(out("supported"), "false");

    const string client = provider.names(object(smi, "QOR_ClientService")).objects.at(0).path();
    works(client, "GetXmlConfig");
    EXPECT_THAT(out("xmlConfig"), HasSubstr("logicalName=\"BOOT\""));
    works(client, "SaveConfig");
    EXPECT_THAT(out("SavedConfiguration"), HasSubstr("<System"));
    EXPECT_EQ(call(client, "RestoreConfig", {"Configuration=" + out("SavedConfiguration"), "ForceOption=0", "SlotIDFlag=true"}), "failed");
    EXPECT_THAT(hostFolder.read("/var/log/RestoreConfig.log"), HasSubstr("Could not apply the new configuration.")); // without force
    works(client, "IsUserRoleAdmin");
    EXPECT_EQ(out("Role"), "Administrator");
}

TEST_F(EveryMethod, NobodyWaitsForThePasswordCheckOfAnother) {
    on(drives);
    const string client = provider.names(object(smi, "QOR_ClientService")).objects.at(0).path();
    std::promise<void> checking, shown;
    passwordIsRight = [&] {
        checking.set_value();
        return shown.get_future().wait_for(std::chrono::minutes(1)) != std::future_status::ready;
    };
    std::thread login([&] { EXPECT_EQ(call(client, "VerifyUser", {"Username=33", "Password=33"}), "failed"); });
    checking.get_future().wait();
    EXPECT_EQ(provider.enumerate(object(smi, "QOR_DiskDriveView")).objects.size(), 12 * controllers);
    shown.set_value();
    login.join();
    passwordIsRight = [] { return true; };
    works(client, "VerifyUser", {"Username=33", "Password=33"});
}

} // namespace
