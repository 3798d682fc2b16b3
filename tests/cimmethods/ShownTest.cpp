// Clients name logical drives by number. What they do goes to the drives that they were shown, or to none. The tests need their order: each
// goes on with the controllers as the one before left them.
#include <mutex>

#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidLib/QorLib.h"
#include "platform/uvosim/state.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimclasses/ControllerProvider.h"

using std::string;

namespace {

// Sends client calls through the provider to simulated controllers and checks that a logical drive
// number works only for the drive that clients have been shown under it. Other programs change
// volumes behind the provider; cacheFollows then brings the provider's own knowledge up to date,
// while look asks for the volumes as a client does. The tests play these two steps against each
// other: a current cache must not be enough to delete a drive that no client has seen. The
// controllers, the host folder and the provider program are shared by the whole suite.
class ShownTest : public ControllerProvider {
protected:
    static void SetUpTestSuite() {
        // Clears the host folder first, since the simulated host is built in it anew.
        for (const auto& entry : std::filesystem::directory_iterator(hostFolder.root)) std::filesystem::remove_all(entry);
        uvosim::control({"new", hostFolder.root, "3"});
        // Has to come before the provider starts: a later test needs a third controller that this
        // provider has not met yet.
        moveThird("", "/away");
        uvosim::useRoot(hostFolder.root);
        program = new ProviderProgram;
    }
    // Each test starts with a current cache and with clients that know the present numbers.
    void SetUp() override {
        cacheFollows();
        look();
    }
    void TearDown() override { EXPECT_EQ(program->refusals(), ""); }

    // The arguments are prefixes within the host folder. "" to "/away" takes the third controller
    // from the host, the reverse brings it back.
    static void moveThird(const string& from, const string& to) {
        for (const string part : {"/dev/uvo2", "/sys/class/scsi_host/host2"}) {
            // rename does not create the target's folders.
            std::filesystem::create_directories(std::filesystem::path(hostFolder.path(to + part)).parent_path());
            std::filesystem::rename(hostFolder.path(from + part), hostFolder.path(to + part));
        }
    }
    // By another program.
    static void replaceVolume2(std::uint32_t n) {
        // Held for the whole exchange, so that work in the provider under the same guard does not
        // see the state between deleting and creating.
        const std::scoped_lock guard(storlibGuard);
        QorLib another;
        another.getSystemConfigForSingleAdapter(n);
        ASSERT_EQ(another.deleteLogicalDrive({n, kUnset, 2, kUnset, kUnset, kUnset64, kUnset, kUnset}), Ret());
        LogicalDriveSpec spec(raidLevel1, EnumStripeSize(64), "PRECIOUS");
        spec.initMethod = initQuick;
        spec.blockSize = 512;
        for (const int member : {14, 15}) spec.chunks.emplace_back(0, member, 128, 1 << 20, 0, chunkSegment);
        // The new volume must get the number 2 again. The tests rest on one number standing for
        // two different volumes.
        ASSERT_EQ(another.createLogicalDrive(Addr(n), spec, false).getUnsignedReturn(), 2U);
    }

    static void cacheFollows() { EXPECT_TRUE(RirIfEventManager::getInstance().eventUpdateCache(false, true)); }
    void look() { EXPECT_FALSE(provider.names(object(smi, "QOR_StorageVolume")).objects.empty()); }

    static CimObject view(int n) {
        const string name = "qorController_" + std::to_string(n);
        return object(smi, "QOR_ControllerView", {{"CSName", name.c_str()}});
    }
    bool deletes(int n, const string& drive) { return works(view(n), "DeleteVD", {{"PoolID", {CMPI_uint32, drive}}}); }
    bool works(const CimObject& object, const char* method, const CimValues& inputs = {}) {
        // Keeps the whole answer, as some tests read its output values afterwards. The value is
        // looked at only if the call itself went well.
        answer = provider.call(object, method, inputs);
        return answer.rc == CMPI_RC_OK && answer.value->text() == "0";
    }
    // Its number, on the drives 14 and 15.
    string create(int n) {
        const CimValue chunk(CMPI_string, "0,0,14,0,0,1048576,128"), other(CMPI_string, "0,0,15,0,0,1048576,128");
        EXPECT_TRUE(works(view(n), "CreateVD",
                          {{"VDName", "OWN"},
                           {"VerifyWithOs", {CMPI_boolean, "false"}},
                           {"InChunkSpec", CimValue::arrayOf(CMPI_string, {chunk, other})},
                           {"RaidLevel", {CMPI_uint16, "1"}},
                           {"StripeSize", {CMPI_uint16, "64"}},
                           {"ReadCacheSetting", {CMPI_uint16, "1"}},
                           {"WriteCacheSetting", {CMPI_uint16, "1"}},
                           {"TesselSetting", {CMPI_uint16, "1"}},
                           {"InitMethod", {CMPI_uint16, "2"}},
                           {"TaskPriority", {CMPI_uint16, "2"}}}));
        return find(answer.out, "PoolID")->text();
    }

    CimAnswer answer;
};

TEST_F(ShownTest, AVolumeWithTheNumberOfAnotherIsSafeUntilClientsSeeIt) {
    replaceVolume2(0);
    EXPECT_TRUE(deletes(0, "0")); // its own work brings the provider up to date, not the client
    // Drive 2 now is a volume that clients have not seen. The number they know belonged to the
    // deleted one, so the call is refused although the number exists.
    EXPECT_FALSE(deletes(0, "2"));
    EXPECT_TRUE(
        works(object(smi, "QOR_DiskDriveView", {{"DDDeviceID", "0_0_14"}}), "LocatePhysicalDisk", {{"locateIN", {CMPI_boolean, "true"}}}));
    cacheFollows();
    EXPECT_TRUE(provider.names(object(smi, "QOR_ConcreteJob")).objects.empty()); // shows nothing of it
    EXPECT_FALSE(deletes(0, "2"));
    look();
    EXPECT_TRUE(deletes(0, "2"));
}

// Clients may know it from before a restart of the provider, which nobody has asked for it since.
TEST_F(ShownTest, AControllerThatIsNewToTheProvider) {
    moveThird("/away", "");
    cacheFollows();
    // Done after the cache has met the controller, so the number 2 in the cache is already out of
    // date. Number 1 still means the same drive and may be deleted.
    replaceVolume2(2);
    EXPECT_FALSE(deletes(2, "2"));
    EXPECT_TRUE(deletes(2, "1"));
    cacheFollows();
    look();
    EXPECT_TRUE(deletes(2, "2"));
    // Restores the two controllers that the next tests expect.
    moveThird("", "/away");
}

TEST_F(ShownTest, AClientUsesTheNumberThatItHasJustMade) {
    // The first round creates number 2 and does not look. The second round lets the cache follow
    // and must still be able to delete it. Then it creates 2 again and looks before the cache
    // follows, and the last line deletes that one.
    for (const bool looksBeforeTheCacheFollows : {false, true}) {
        SCOPED_TRACE(looksBeforeTheCacheFollows);
        cacheFollows();
        ASSERT_TRUE(deletes(1, "2"));
        ASSERT_EQ(create(1), "2");
        if (looksBeforeTheCacheFollows) look();
    }
    EXPECT_TRUE(deletes(1, "2"));
}

TEST_F(ShownTest, ControllersThatSwapTheirNodes) {
    const auto swap = [] {
        const auto node = [](const char* name) { return hostFolder.path(name); };
        // Goes through a third name, since renaming onto an existing node would replace it.
        std::filesystem::rename(node("/dev/uvo0"), node("/uvo"));
        std::filesystem::rename(node("/dev/uvo1"), node("/dev/uvo0"));
        std::filesystem::rename(node("/uvo"), node("/dev/uvo1"));
    };
    swap();
    const CimValues off = {{"AlarmState", {CMPI_uint16, "2"}}};
    // The first round runs before the provider has noticed the swap, the second after it. Even a
    // harmless setting is refused in both, because the client would mean the other controller.
    for (const bool isNoticed : {false, true}) {
        SCOPED_TRACE(isNoticed);
        if (isNoticed) cacheFollows();
        EXPECT_FALSE(deletes(0, "1"));
        EXPECT_FALSE(works(view(0), "ClearConfig"));
        EXPECT_FALSE(works(view(0), "SetAlarmState", off));
    }
    look();
    EXPECT_TRUE(works(view(0), "SetAlarmState", off));
    swap();
}

TEST_F(ShownTest, ARestoredConfigurationIsTheClientsOwn) {
    const CimObject client = object(smi, "QOR_ClientService", {{"Name", "client"}});
    ASSERT_TRUE(works(client, "SaveConfig"));
    // Copied out now, because the next call of works overwrites the answer.
    const CimValue saved = *find(answer.out, "SavedConfiguration");
    for (const int n : {0, 1}) ASSERT_TRUE(works(view(n), "ClearConfig"));
    ASSERT_TRUE(works(client, "RestoreConfig",
                      {{"Configuration", saved}, {"ForceOption", {CMPI_uint32, "1"}}, {"SlotIDFlag", {CMPI_boolean, "false"}}}));
    // No look comes after the restore. The client brought these drives back itself, so their
    // numbers count as known.
    for (const int n : {0, 1}) EXPECT_TRUE(deletes(n, "0"));
}

} // namespace
