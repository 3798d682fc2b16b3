// A client that knows the library object and the tree of its snapshots, nothing else: it lives through the loss of a drive, and
// what it sets another process finds.
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "RaidLib/QorLib.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Progress.h"
#include "tests/api/SimulatedHost.h"

namespace {

const Addr controller(0);

class Client : public SimulatedHost {
protected:
    explicit Client(const std::string& preset = "modern") : SimulatedHost(preset, false), library(qorLibrary) {
        EXPECT_EQ(library.getSystemConfig(), Ret());
    }

    const LogicalDrive& data() {
        EXPECT_EQ(library.getSystemConfig(), Ret());
        return *library.getAdapter(0)->getLogicalDrive(1);
    }
    static long missingMembers(const LogicalDrive& drive) {
        std::vector<HardDrive*> members;
        drive.getHardDrives(members);
        return std::ranges::count_if(members, [](const HardDrive* member) { return std::string(member->getVendor()) == "*MISSING*"; });
    }

private:
    QorLib qorLibrary;

protected:
    StorLibPlugin& library;
};

TEST_F(Client, FollowsALostDriveUntilItIsRebuilt) {
    ASSERT_EQ(data().getState(), logicalOptimal);
    does({"pull", "10"});
    EXPECT_EQ(data().getState(), logicalDegraded);
    EXPECT_EQ(missingMembers(data()), 1);

    EXPECT_EQ(library.deleteHotSpare({0, kUnset, kUnset, 0, 13, kUnset64, kUnset, kUnset}), Ret());
    does({"insert", "10"});
    EXPECT_EQ(library.setAutoFailover(controller, true), Ret());
    EXPECT_EQ(data().getState(), logicalDegradedRebuilding);
    std::uint32_t percent = 0;
    for (int looks = 0; looks < 20; ++looks, does({"time", "10"})) {
        ProgressCollection tasks;
        ASSERT_EQ(library.getTasks(controller, tasks), Ret());
        if (tasks.getProgressCount() == 0) break;
        EXPECT_EQ(tasks.getProgress(0).getType(), taskRebuild);
        EXPECT_GE(tasks.getProgress(0).getPercent(), percent);
        percent = tasks.getProgress(0).getPercent();
    }
    EXPECT_GT(percent, 50u);
    EXPECT_EQ(data().getState(), logicalOptimal);
    EXPECT_EQ(missingMembers(data()), 0);
}

// ---- Settings ----

struct Setting {
    const char* name;
    std::function<Ret(StorLibPlugin&)> change;
    std::function<long(const Adapter&)> read;
    long expected;
};

class Settings : public Client {
protected:
    Settings() : Client("empty") {} // the functional mode changes only while there are no logical drives

    // What the next snapshot of another process has.
    static std::vector<long> readElsewhere(const std::vector<Setting>& settings) {
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        const pid_t child = fork();
        if (child == 0) {
            QorLib other;
            other.getSystemConfig();
            for (const Setting& setting : settings) {
                const long value = other.getAdapter(0) ? setting.read(*other.getAdapter(0)) : -1;
                (void)!::write(ends[1], &value, sizeof value);
            }
            _exit(0);
        }
        ::close(ends[1]);
        std::vector<long> values(settings.size(), -1);
        for (long& value : values) (void)!::read(ends[0], &value, sizeof value);
        ::close(ends[0]);
        waitpid(child, nullptr, 0);
        return values;
    }
};

TEST_F(Settings, AreFoundByOtherProcesses) {
    const std::vector<Setting> settings = {
        {"alarm", [](auto& l) { return l.setAlarmState(controller, alarmOff); }, [](auto& a) { return long{a.getAlarmState()}; }, alarmOff},
        {"scrub", [](auto& l) { return l.setDataScrubActive(controller, true); }, [](auto& a) { return long{a.IsDataScrubbingActive()}; },
         1},
        {"scrub rate", [](auto& l) { return l.setDataScrubRate(controller, 20U); }, [](auto& a) { return long{a.getDataScrubRate()}; }, 20},
        {"failover", [](auto& l) { return l.setAutoFailover(controller, true); }, [](auto& a) { return long{a.IsAutoFailoverEnabled()}; },
         1},
        {"copy back", [](auto& l) { return l.setCopyBack(controller, true); }, [](auto& a) { return long{a.IsCopyBackEnabled()}; }, 1},
        {"drive caches", [](auto& l) { return l.setControllerPhysicalDriveCache(controller, driveWriteThrough, driveWriteBack); },
         [](auto& a) { return long{a.getSataHDCacheMode()} * 10 + a.getSasHDCacheMode(); }, driveWriteThrough * 10 + driveWriteBack},
        {"cache policy", [](auto& l) { return l.setGlobalPhysicalDevicesWriteCachePolicy(controller, globalWriteCacheDriveSpecific); },
         [](auto& a) { return long{a.getGlobalPhysicalDevicesWriteCachePolicy()}; }, globalWriteCacheDriveSpecific},
        {"priority", [](auto& l) { return l.setDefaultLDTaskPriority(controller, priorityLow, false); },
         [](auto& a) { return long{a.getDefaultLDTaskPriority()}; }, priorityLow},
        {"performance", [](auto& l) { return l.setPerformanceMode(controller, EnumPerformanceMode(3)); },
         [](auto& a) { return long{a.getPerformanceMode()}; }, 3},
        {"stay awake", [](auto& l) { return l.setPMControllerStayAwakePeriod(controller, 480, 1080, 1, 0x3E); },
         [](auto& a) { return long{a.getPMStayAwakeStart()} + a.getPMStayAwakeEnd() + a.getPMStayAwakeDays(); }, 480 + 1080 + 0x3E},
        {"spin-up", [](auto& l) { return l.setPMControllerSpinupLimits(controller, 2, 3); },
         [](auto& a) { return long{a.getPMSpinupInternalLimit()} * 10 + a.getPMSpinupExternalLimit(); }, 23},
        {"coherency check", [](auto& l) { return l.enableTesselCoherencyCheck(controller, true); },
         [](auto& a) { return long{a.isTesselBgCheckEnabled()}; }, 1},
        {"flush rate", [](auto& l) { return l.setTesselFlushAndFetchRate(controller, 200); },
         [](auto& a) { return long{a.getTesselFlushAndFetchRate()}; }, 200},
        {"dirty pages", [](auto& l) { return l.setDirtyPageThresholdValue(controller, 70); },
         [](auto& a) { return long{a.getDirtyPageThresholdValue()}; }, 70},
        {"balance", [](auto& l) { return l.setTesselRWFactor(controller, 3, 7); },
         [](auto& a) { return long{a.getTesselReadFactor()} * 10 + a.getTesselWriteFactor(); }, 37},
        {"NCQ", [](auto& l) { return l.setSataNCQ(controller, false); }, [](auto& a) { return long{a.isSataNCQEnabled()}; }, 0},
        {"statistics", [](auto& l) { return l.setStatisticDataCollectionMode(controller, false); },
         [](auto& a) { return long{a.isStatisticDataCollectionEnabled()}; }, 0},
        {"preservation", [](auto& l) { return l.setDDRCachePreservation(controller, true); },
         [](auto& a) { return long{a.IsDDRCachePreservationEnabled()}; }, 1},
        {"log level", [](auto& l) { return l.setMonitorLogSeverityLevel(controller, EnumHistoryBufferLogSevLevel(2)); },
         [](auto& a) { return long{a.getMonitorLogSeverityLevel()}; }, 2},
        {"link rate", [](auto& l) { return l.setGlobalMaxSASPhyLinkRate(controller, linkRate6Gbit); },
         [](auto& a) { return long{a.getGlobalMaxSASPhyLinkRate()}; }, linkRate6Gbit},
        {"error profile", [](auto& l) { return l.setErrorTunableProfile(controller, errorTunableRelaxed); },
         [](auto& a) { return long{a.getErrorTunableProfileID()}; }, errorTunableRelaxed},
        {"mode", [](auto& l) { return l.setFunctionalMode(controller, modeRaidExposeRaw); },
         [](auto& a) { return long{a.getFunctionalMode()}; }, modeRaidExposeRaw},
    };
    const std::vector<long> before = readElsewhere(settings);
    for (const Setting& setting : settings) EXPECT_EQ(setting.change(library), Ret()) << setting.name;
    const std::vector<long> after = readElsewhere(settings);
    for (std::size_t i = 0; i < settings.size(); ++i) {
        EXPECT_NE(before[i], settings[i].expected) << settings[i].name;
        EXPECT_EQ(after[i], settings[i].expected) << settings[i].name;
    }
}

} // namespace
