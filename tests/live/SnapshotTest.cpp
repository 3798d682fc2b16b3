// Snapshots of the library object: what they hold, how long they live, and what clients get of them.
#include <algorithm>
#include <memory>
#include <regex>
#include <set>

#include "RaidModel/Implementation/Qor/QorSystem.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "tests/cimcache/FailingDriver.h"
#include "tests/live/LiveController.h"
#include "tests/model/TreeFrom.h"

namespace {

using Snapshot = LiveController;

// Owns a text that the library hands out through a char**. It is freed with delete[] even when an
// ASSERT leaves the test early, and the null start makes that harmless if nothing was written. A
// copy would free the same text twice.
struct Text {
    ~Text() { delete[] text; }
    char* text = nullptr;
};

TEST_F(Snapshot, HoldsTheControllersTree) {
    const QorAdapter& c = controller();
    EXPECT_STREQ(c.getDeviceVendor(), "Velmora");
    EXPECT_STREQ(c.getDeviceName(), "SIM12");
    EXPECT_EQ(c.getAdapterStatus(), controllerOptimal);
    EXPECT_EQ(c.getNumHardDrives(), 12u);
    EXPECT_EQ(c.ses2EnclosureDevices.size(), 2u);
    EXPECT_EQ(c.channels.size(), 2u); // the devices hang on the first
    EXPECT_EQ(c.getNumSASConnector(), 14u);
    EXPECT_EQ(c.getControllerSASPhyInfo().size(), 8u);
    ASSERT_EQ(c.getNumLogicalDrives(), 3u);

    const struct {
        std::uint32_t number;
        const char* name;
        EnumRaidLevel level;
        std::uint64_t blocks;
        std::size_t members;
    } expected[] = {{0, "BOOT", raidLevel1, 209715200, 2}, {1, "DATA", raidLevel5, 1048576000, 3}, {2, "FAST", raidLevel10, 419430400, 4}};
    for (const auto& row : expected) {
        const LogicalDrive& d = logicalDrive(row.number);
        EXPECT_STREQ(d.getName(), row.name);
        EXPECT_EQ(d.getRaidLevel(), row.level) << row.name;
        EXPECT_EQ(d.getDataSpace(), row.blocks) << row.name;
        EXPECT_EQ(d.getState(), logicalOptimal) << row.name;
        EXPECT_EQ(d.hardDriveChunks.size(), row.members) << row.name;
    }
    EXPECT_NE(c.getLogicalInfoByContainerNum(63), nullptr); // a leg of the RAID 10
    EXPECT_EQ(driveAt(13).getSpareType(), spareGlobal);
    EXPECT_EQ(driveAt(13).getState(), driveHotSpare);
    EXPECT_EQ(c.getNumberofSpares(), 1);
}

TEST_F(Snapshot, KnowsWhereDrivesSit) {
    // Each row is target, enclosure and slot. They are the ends of the two enclosures: 8 is slot 0
    // and 15 is slot 7 of the first, then 16 starts again at slot 0 of the second and 19 is its
    // slot 3.
    for (const auto& [target, enclosure, slot] : {std::array{8u, 0u, 0u}, {15u, 0u, 7u}, {16u, 1u, 0u}, {19u, 1u, 3u}}) {
        EXPECT_EQ(driveAt(target).getEnclosureID(), enclosure) << target;
        EXPECT_EQ(driveAt(target).getSlotID(), slot) << target;
    }
}

TEST_F(Snapshot, SharesOpenControllersWithTheOneBefore) {
    void* const open = controller().getAdapterHandle();
    // Has to be taken before renew(), as it keeps the old tree alive once the library has moved
    // on. It also gives the comparison of pointers below its meaning: a freed tree's address could
    // be used again for the new one.
    const RefSystem held(library.getSystem());
    renew();
    EXPECT_EQ(controller().getAdapterHandle(), open);
    EXPECT_NE(library.getSystem(), held.GetSystem());
    EXPECT_EQ(held->getNumAdapters(), 1u); // the client's handle keeps the old tree, which still works
    bool paused = true;
    EXPECT_EQ(held->getAdapter(0)->isPaused(paused), Ret());
    EXPECT_FALSE(paused);
}

TEST_F(Snapshot, OpensAControllerAnewWhoseHandleDied) {
    void* const open = controller().getAdapterHandle();
    // The channel is closed beneath the handle while the library still holds it, so the next
    // snapshot cannot share the open controller as in the test before, but has to open it again.
    UtilGetContextFromHandle(open)->channel.close(); // as after the driver was bound anew
    renew();
    EXPECT_NE(controller().getAdapterHandle(), open);
    EXPECT_EQ(controller().getNumLogicalDrives(), 3u);
}

TEST_F(Snapshot, ShowsWhatChangedSinceTheLastOne) {
    // The drive at 14 is part of no logical drive, so it leaves the tree and the count falls from
    // 12 to 11. The one at 10 is still needed by its array and therefore stays listed, marked as
    // missing.
    does({"pull", "14"});
    renew();
    EXPECT_EQ(controller().getNumHardDrives(), 11u);
    does({"pull", "10"}); // a member of the RAID 5
    renew();
    EXPECT_EQ(logicalDrive(1).getState(), logicalDegraded);
    EXPECT_TRUE(std::ranges::any_of(controller().getAllHardDrives(), [](const HardDrive* d) { return d->isMissing(); }));
}

// A lost member is known by its address, at which another drive answers now.
TEST_F(Snapshot, ADriveInTheBayOfALostMemberIsNotTakenForIt) {
    does({"pull", "9"});
    does({"insert", "9", "sas"});
    renew();
    EXPECT_EQ(logicalDrive(0).getState(), logicalDegraded);
    EXPECT_TRUE(driveAt(9).getChunks().empty());

    auto& c = uvosim::controller();
    { // another logical drive where the member was
        const uvosim::Held held(c);
        uvosim::willChange(c);
        // Index 1 is target 9, as targets start at 8. The member takes 1024 blocks from block 128
        // on, so the drive now has a chunk again at the lost member's address, which logical drive
        // 0 must still not claim.
        c.drive[1].kind = uvosim::PhyDev::initialised;
        ASSERT_TRUE(uvosim::build(c, {.number = 3, .type = 1, .dataBlocks = 1024, .members = {{1, 128, 1024}}}));
    }
    renew();
    EXPECT_EQ(logicalDrive(0).getState(), logicalDegraded);
    EXPECT_EQ(logicalDrive(3).getState(), logicalOptimal);
}

TEST_F(Snapshot, DrivesThatCannotBeReadHaveNotFailed) {
    does({"pull", "10"});
    // 5 is EIO, so the request fails instead of being answered. The snapshot has to say so, yet
    // the tree it leaves must not blame the drives: logical drive 1, which really lost a member,
    // is degraded, while 0 stays optimal.
    answers("500/2/248", "errno=5");
    EXPECT_NE(library.getSystemConfig(), Ret());
    EXPECT_EQ(logicalDrive(0).getState(), logicalOptimal);
    EXPECT_EQ(logicalDrive(1).getState(), logicalDegraded);
}

TEST_F(Snapshot, ListsPreservedCachesAndSpares) {
    does({"preserve", "1", "30"});
    // Logical drive 1 is left out, so the list read back has to be exactly 0 and 2. Together with
    // the global spare at 13 this makes two spares.
    AddrCollection protects{logical(0), logical(2)};
    ASSERT_EQ(driveAt(14).createAssignedHotSpare(protects), Ret());
    renew();
    EXPECT_EQ(controller().getDDRCacheState(), 1);
    EXPECT_EQ(controller().getTotalDDRCachePreservedPercentage(), 30u);
    EXPECT_EQ(driveAt(14).getSpareType(), spareDedicated);
    EXPECT_EQ(driveAt(14).spareList, (std::vector<std::int32_t>{0, 2}));
    EXPECT_EQ(controller().getNumberofSpares(), 2);
}

TEST_F(Snapshot, IsWrittenSoThatItCanBeReadBack) {
    Text full, user, again;
    ASSERT_EQ(library.getSystemConfig(&full.text), Ret());
    ASSERT_EQ(library.getUserConfig(&user.text), Ret());
    ASSERT_EQ(library.getCachedSystemConfig(&again.text), Ret());

    const std::string text = full.text;
    const std::string element =
        text.substr(text.find("<Controller "), text.find('>', text.find("<Controller ")) - text.find("<Controller "));
    EXPECT_EQ(element.rfind("<Controller typeName=\"QorAdapter\" attachmentType=\"none\" storlibType=\"9\" controllerID=\"0\"", 0), 0u);
    // A multiset keeps repeats, so an attribute written twice counts 2 and fails below; XML
    // forbids that within one tag. The blank at the head of the pattern makes each match start at
    // the beginning of a name.
    std::multiset<std::string> names;
    const std::regex attribute(" ([A-Za-z0-9]+)=\"");
    for (std::sregex_iterator i(element.begin(), element.end(), attribute), end; i != end; ++i) names.insert((*i)[1]);
    for (const std::string& name : names) EXPECT_EQ(names.count(name), 1u) << name;

    for (const char* document : {full.text, user.text}) {
        const auto system = treeFrom(document);
        ASSERT_EQ(system->getNumAdapters(), 1u);
        Adapter& saved = *system->getAdapter(0);
        EXPECT_EQ(saved.getNumHardDrives(), controller().getNumHardDrives());
        EXPECT_EQ(saved.getNumLogicalDrives(), 3u);
        EXPECT_EQ(saved.isSataNCQEnabled(), controller().isSataNCQEnabled());
        EXPECT_EQ(saved.getTesselFlushAndFetchRate(), controller().getTesselFlushAndFetchRate());
        EXPECT_EQ(saved.IsAutoFailoverEnabled(), controller().IsAutoFailoverEnabled());
    }
    EXPECT_EQ(treeFrom(full.text)->getAdapter(0)->pciVendorID, controller().pciVendorID);
}

TEST_F(Snapshot, HandsBackNothingWithoutAPointer) {
    // A null pointer has to be refused before a new snapshot replaces the tree. The unchanged
    // address at the end shows that the old one is still in place.
    System* const current = library.getSystem();
    EXPECT_EQ(library.getSystemConfig(nullptr).getReturn(), retBadParam);
    EXPECT_EQ(library.getUserConfig(nullptr).getReturn(), retBadParam);
    EXPECT_EQ(library.getXmlConfig(nullptr).getReturn(), retBadParam);
    EXPECT_EQ(library.getCachedSystemConfig(nullptr).getReturn(), retBadParam);
    EXPECT_EQ(library.getSystem(), current);
}

TEST_F(Snapshot, OfOneControllerOnly) {
    // Only controller 0 exists, so 1 is refused. Unlike the null pointers above, this leaves the
    // library without controllers until the call for 0 succeeds.
    EXPECT_EQ(library.getSystemConfigForSingleAdapter(1).getReturn(), retBadParam);
    EXPECT_EQ(library.getNumAdapters(), 0u);
    EXPECT_EQ(library.getSystemConfigForSingleAdapter(0), Ret());
    EXPECT_EQ(library.getNumAdapters(), 1u);
    std::uint32_t count = 0;
    EXPECT_EQ(library.getControllerCount(count), Ret());
    EXPECT_EQ(count, 1u);
}

class TwoControllers : public SimulatedHost {
protected:
    TwoControllers() : SimulatedHost("modern", false) {
        // The folder is emptied first and the host with two controllers is made in it afterwards;
        // the other way round would delete the new host.
        std::filesystem::remove_all(folder);
        uvosim::control({"new", folder, "2", "modern"});
    }
};

TEST_F(TwoControllers, KeepTheirHandlesApart) {
    QorLib library;
    ASSERT_EQ(library.getSystemConfig(), Ret());
    ASSERT_EQ(library.getNumAdapters(), 2u);
    void* const second = library.getQorAdapter(1)->getAdapterHandle();
    EXPECT_NE(second, library.getQorAdapter(0)->getAdapterHandle());
    // A snapshot of controller 1 alone puts it at index 0 of the tree, while its ID stays 1, and
    // its drives carry that ID too. Index and ID must not be taken for each other.
    ASSERT_EQ(library.getSystemConfigForSingleAdapter(1), Ret());
    ASSERT_EQ(library.getNumAdapters(), 1u);
    EXPECT_EQ(library.getQorAdapter(0)->getAdapterHandle(), second);
    EXPECT_EQ(library.getQorAdapter(0)->getAdapterID(), 1u);
    EXPECT_EQ(library.getQorAdapter(0)->getHardDrive(0)->getAdapterID(), 1u);
}

TEST_F(TwoControllers, WithOneSerialNumberStayTwo) {
    // Set before the library opens anything, so a lookup by serial number alone could hit the
    // wrong controller. Deleting logical drive 2 of controller 1 must leave three on controller 0
    // and two on 1.
    uvosim::controller(1).serial[0] = uvosim::controller(0).serial[0];
    QorLib library;
    ASSERT_EQ(library.getSystemConfig(), Ret());
    ASSERT_EQ(library.deleteLogicalDrive({1, kUnset, 2, kUnset, kUnset, kUnset64, kUnset, kUnset}), Ret());
    ASSERT_EQ(library.getSystemConfig(), Ret());
    EXPECT_EQ(library.getAdapter(0)->getNumLogicalDrives(), 3u);
    EXPECT_EQ(library.getAdapter(1)->getNumLogicalDrives(), 2u);
}

TEST_F(Snapshot, AListThatCannotBeReadIsAFailure) {
    for (const char* list : {"500/2/229", "500/2/247"}) { // logical drives, devices
        answers(list, "errno=5");
        Text saved;
        EXPECT_EQ(library.getUserConfig(&saved.text).getReturn(), retApiError) << list;
        answersAgain();
    }
    renew();
}

TEST_F(Snapshot, EndsWhereLogicalDrivesConsistOfThemselves) {
    // skip counts the answers left as they are and times those changed after them: here drives 0
    // and 1 pass, and the third and fourth answers are changed. Following members without a limit
    // would never come back from this, so an error is the result wanted.
    does({"override", "500/2/234", "skip=2", "times=2", "w20=1"}); // drive 2 and its first leg become volumes
    does({"override", "500/2/249", "skip=3", "times=1", "w10=0xFFFFFFFF", "w18=0xFFFFFFFF", "w11=0x10004"}); // the leg lies on itself
    EXPECT_NE(QorLib().getSystemConfig(), Ret());
}

struct SnapshotOfAnOlderController : LiveController {
    SnapshotOfAnOlderController() : LiveController("classic") {}
};

TEST_F(SnapshotOfAnOlderController, HoldsADriveOnceThatIsToldTwice) {
    answers("500/2/63", "w11=8"); // the drive of every slice
    // The result is not looked at. Several slices now name drive 8, and what counts is that the
    // tree holds it once.
    library.getSystemConfig();
    EXPECT_EQ(controller().getNumHardDrives(), 1U);
}

class EverySnapshot : public LiveController, public testing::WithParamInterface<const char*> {
protected:
    EverySnapshot() : LiveController(GetParam()) {}

    // Takes the snapshot again and again, each time with the next of its requests failing: it says so, or shows all the same.
    static void tellsOfEveryFailure(const std::function<std::unique_ptr<QorLib>()>& take) {
        const auto shown = [](QorLib& library) {
            static const std::regex wordsOfTheDriver("(physicalSlot|pciBus|pciDevice|versionMatchStatus)=\"[^\"]*\""); // where it has any
            Text tree;
            EXPECT_EQ(library.getXmlConfig(&tree.text), Ret());
            return std::regex_replace(tree.text, wordsOfTheDriver, "");
        };
        const std::string whole = shown(*take());
        // With none failing, during() gives the number of requests that one snapshot makes. The
        // loop then lets each of them fail in turn, from 0 to count - 1.
        const int count = FailingDriver::during(FailingDriver::none, [&] { take(); });
        for (int k = 0; k < count; ++k) {
            std::unique_ptr<QorLib> library;
            // Just the snapshot runs with the failing request; the text is made after it. A read
            // result other than Ret() means that the failure was told, which is enough. If nothing
            // was told, the text has to equal the whole one.
            FailingDriver::during(k, [&] { library = take(); });
            ASSERT_EQ(library->getNumAdapters(), 1u) << k;
            if (library->getQorAdapter(0)->getReadResult() != Ret()) continue;
            const std::string text = shown(*library);
            // Where the texts first differ. The message shows up to 80 characters around it: for
            // 200 those from 160 to 239, while for 10 it starts at 0, as min() keeps the
            // subtraction from going below zero.
            const std::size_t same = std::ranges::mismatch(text, whole).in1 - text.begin();
            EXPECT_TRUE(text == whole) << "request " << k << " of " << count << ": "
                                       << text.substr(same - std::min<std::size_t>(same, 40), 80);
        }
    }
};

TEST_P(EverySnapshot, TellsOfEveryFailedRequest) {
    tellsOfEveryFailure([] {
        // A new library has no open controller to share, so the requests for opening it are among
        // those that fail. The result is dropped here because the adapter's own read result is
        // asked later.
        auto fresh = std::make_unique<QorLib>();
        fresh->getSystemConfig();
        return fresh;
    });
}

INSTANTIATE_TEST_SUITE_P(, EverySnapshot, testing::Values("modern", "small"));

TEST_F(Snapshot, ShowsAnEmptyConnectorInTransit) {
    for (const char* target : {"12", "13", "14", "15"}) does({"pull", target});
    // 0xF0 has bits 4 to 7 set, the four lanes of connector 1, and bits 0 to 3 clear, so connector
    // 0 must not be shown in transit.
    uvosim::controller().property.bytes[244] = 0xF0; // the lanes in transit: those of connector 1
    QorLib later;                                    // the connector map is read when a controller is opened
    ASSERT_EQ(later.getSystemConfig(), Ret());
    EXPECT_FALSE(later.getAdapter(0)->isConnectorInTransitMode(0));
    EXPECT_TRUE(later.getAdapter(0)->isConnectorInTransitMode(1));
}

TEST_F(Snapshot, ShowsTheTemperatureOfItsTime) {
    EXPECT_EQ(controller().getHSTemperature(), 45);
    answers("803", "w9=61");
    // The controller stays open across renew(), so a value kept with the handle would still be 45.
    // Unlike the connector map, the temperature has to be read for each snapshot.
    renew();
    EXPECT_EQ(controller().getHSTemperature(), 61);
}

class EmptyHost : public SimulatedHost {
protected:
    EmptyHost() : SimulatedHost("modern", false) {
        for (const char* gone : {"/dev", "/sys"}) std::filesystem::remove_all(folder + gone);
    }
};

TEST_F(EmptyHost, HasNoControllers) {
    QorLib library;
    // The 7 is a mark: a call that fails must leave the caller's variable as it was.
    std::uint32_t count = 7;
    EXPECT_EQ(library.getControllerCount(count).getReturn(), retBadParam);
    EXPECT_EQ(count, 7u);
    char* text = nullptr;
    EXPECT_EQ(library.getXmlConfig(&text).getReturn(), retBadParam);
    EXPECT_EQ(text, nullptr);

    const Ret result = library.getSystemConfig();
    EXPECT_EQ(result.getReturn(), retApiError);
    EXPECT_EQ(result.getAPIReturn(), RIR_STS_NO_SUCH_ADAPTER);
    EXPECT_EQ(library.getSystem()->getChildCount(), 0);
    EXPECT_EQ(library.getQorAdapter(0), nullptr);
}

TEST(RefSystemTest, LastHandleEndsTheTree) {
    const std::uint32_t before = globalRaidObjectCounter;
    {
        RefSystem first(new QorSystem);
        // The system and this child are the two objects counted below. Setting a handle to itself
        // must not drop the tree, and releasing the first leaves one reference. Clearing the
        // second then ends the system together with its child.
        first->addChild(new HardDrive);
        RefSystem second(first);
        second.Set(second);
        first.Release();
        EXPECT_TRUE(!first);
        EXPECT_EQ(second->referenceCount, 1u);
        EXPECT_EQ(globalRaidObjectCounter, before + 2);
        second = nullptr;
        EXPECT_EQ(globalRaidObjectCounter, before);
    }
    EXPECT_EQ(globalRaidObjectCounter, before);
}

} // namespace
