// What the monitor reports of the state of a controller that it meets, and of the differences between two snapshots.
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "tests/cimmonitor/MonitoredHost.h"

namespace {

using Change = ChangeableLib::Change;

// The first drive that the adapter lists at 0, 14. It comes back by reference, so that a case can
// alter it in place; the simulated controller has to have a drive there.
HardDrive& drive(Adapter& a) { return *a.drivesAt(0, 14).at(0); }

// Logical drive 1 of the simulated controller. Where a test does not set them, the expected texts
// rest on its own values: it is called "DATA", has RAID level 5 and holds 500 GB.
LogicalDrive& logical(Adapter& a) { return *a.getLogicalDrive(1); }

// Walks the elements of the first SES enclosure from index 0 and returns the status of the first
// one of the wanted type, so that a case can assign to it. The loop has no end of its own, so an
// element of that type must be there: OfSesEnclosures adds an alarm before it asks for one, and
// WhileAnEnclosureIsSilent looks for element 0 first.
std::uint32_t& element(Adapter& a, int type) {
    for (std::uint32_t i = 0;; ++i)
        if (SESElement* e = a.getSES2EnclosureDevice(0)->getSESElement(i); e->getType() == type) return e->status;
}

// Checks tables of changes against a monitor of a simulated controller. A test names the usual
// state and the cases that depart from it; expect() runs them one after another on the same stored
// state, so a case has to end where the next one begins, in the usual state.
class Comparison : public MonitoredHost {
protected:
    struct Case {
        // Departs from the usual state and needs no undoing, because expect() goes back by leaving
        // it out.
        Change change;
        // The texts expected when the change appears and when it has gone, in the order of their
        // report. An empty list demands silence. The two need not mirror each other: that a drive
        // predicts its failure is news, that it no longer does is not.
        Texts comes, goes;
    };
    // Each change is reported when it comes, by a running monitor, and when it goes, by one that starts; never while it lasts.
    void expect(const Change& usual, const std::vector<Case>& cases) {
        library->change = usual;
        // Lets the monitor store the usual state as the snapshot to compare with. The news of this
        // start is not checked, as it depends on what was stored before.
        restart();
        for (const Case& c : cases) {
            SCOPED_TRACE(&c - cases.data());
            // The usual state comes first, so that the change wins where both set the same field.
            // The lambda refers to c and usual instead of holding them; it is replaced below
            // before the loop moves on to the next case.
            library->change = [&](Adapter& a) { usual(a), c.change(a); };
            // The running monitor has to read the controller again, or the cycle could compare the
            // state that it cached before the change.
            monitor->forceCacheUpdate();
            EXPECT_EQ(cycle(), c.comes);
            // The change is still in place, so a monitor that starts now must find just what its
            // predecessor stored. News here would mean that the change was not stored, or was read
            // back differently.
            EXPECT_EQ(restart(), Texts());
            library->change = usual;
            // The change has gone between two monitors, so the new one has to find the difference
            // from the stored snapshot alone. This also leaves the usual state stored for the next
            // case.
            EXPECT_EQ(restart(), c.goes);
        }
    }
};

TEST_F(Comparison, OfSettings) {
    // Gives the cases known values to start from, since many texts name the old value too: the
    // external spin-up limit of 0 is what makes "from 0 to 4". What is not set here comes from the
    // simulated controller, such as the scrub rate of 10.
    const auto usual = [](Adapter& a) {
        for (const auto feature : {featDefaultLDTaskPriority, featTesselSupport, featTesselWriteCacheSupport, featTessel3Supported,
                                   featGlobalPhysicalDevicesWriteCachePolicy, featGlobalMaxSASPhyLinkRate})
            a.setFeature(feature, 1);
        a.setFeature(featSimpleVolumeMode, 0);
        a.performanceMode = performanceDefault, a.functionalMode = modeRaidExposeRaw, a.defaultLDTaskPriority = priorityHigh;
        a.sataNCQEnabled = a.StatisticDataCollectionEnabled = false;
        // The stay-awake period has to be on at the start. With it on, 5 days alone are reported
        // as a changed period, while the case that also switches it off reports the switch and not
        // the days.
        a.pmStayAwakeMainEnabled = true, a.pmSpinupLimitInternal = a.pmSpinupLimitExternal = 0;
        // A flush-and-fetch rate of 0 has no name among the texts, which is why the way back from
        // 51, "medium", ends with nothing behind "to".
        a.dirtyPageThresholdValue = a.tesselFlushAndFetchRate = 0;
        a.globalPhysicalDevicesWriteCachePolicy = globalWriteCacheEnabled, a.globalMaxSASPhyLinkRate = linkRate12Gbit;
    };
    // The device name brings no news, although it holds markup characters and a byte that is not
    // valid UTF-8; the restarts have to cope with both. The controller mode is reported on the way
    // back to raw devices exposed, but not on the way to simple volumes. The scrub rate counts
    // while scrubbing is on: 10 to 77 is reported together with the switching on, but the fall
    // back to 10 is not, because scrubbing is off by then.
    const std::vector<Case> cases = {
        {[](Adapter& a) { a.deviceName = "R&D \xff <1>"; }, {}, {}},
        {[](Adapter& a) { a.performanceMode = EnumPerformanceMode{3}; },
         {"The performance mode is now OLTP/database"},
         {"The performance mode is now dynamic"}},
        {[](Adapter& a) { a.functionalMode = modeSimpleVolume; }, {}, {"The controller mode is now RAID with raw devices exposed"}},
        {[](Adapter& a) { a.alarmState = alarmSilence; }, {"The audible alarm was silenced"}, {"The audible alarm was enabled"}},
        {[](Adapter& a) { a.sataNCQEnabled = true; }, {"Native command queuing was enabled"}, {"Native command queuing was disabled"}},
        {[](Adapter& a) { a.StatisticDataCollectionEnabled = true; },
         {"The collection of statistics was enabled"},
         {"The collection of statistics was disabled"}},
        {[](Adapter& a) { a.autoFailoverEnabled = true; }, {"Automatic failover was enabled"}, {"Automatic failover was disabled"}},
        {[](Adapter& a) { a.ddrCachePreservationEnabled = true; }, {"Cache preservation was enabled"}, {"Cache preservation was disabled"}},
        {[](Adapter& a) { a.copyBackEnabled = true; }, {"Copy back was enabled"}, {"Copy back was disabled"}},
        {[](Adapter& a) { a.pmStayAwakeMainEnabled = false, a.pmStayAwakeDays = 5; },
         {"The stay-awake period was disabled"},
         {"The stay-awake period was enabled"}},
        {[](Adapter& a) { a.pmStayAwakeDays = 5; }, {"The stay-awake period has changed"}, {"The stay-awake period has changed"}},
        {[](Adapter& a) { a.pmSpinupLimitExternal = 4; },
         {"The spin-up limit of external drives has changed from 0 to 4"},
         {"The spin-up limit of external drives has changed from 4 to 0"}},
        {[](Adapter& a) { a.dataScrubbingActive = true, a.dataScrubRate = 77; },
         {"The background consistency check was enabled", "The period of the background consistency check has changed from 10 to 77"},
         {"The background consistency check was disabled"}},
        {[](Adapter& a) { a.defaultLDTaskPriority = priorityLow; },
         {"The priority of background tasks is now low"},
         {"The priority of background tasks is now high"}},
        {[](Adapter& a) { a.dirtyPageThresholdValue = 30; },
         {"The dirty page threshold of the Tessel cache has changed from 0 to 30"},
         {"The dirty page threshold of the Tessel cache has changed from 30 to 0"}},
        {[](Adapter& a) { a.tesselFlushAndFetchRate = 51; },
         {"The flush-and-fetch rate of the Tessel cache was set to medium"},
         {"The flush-and-fetch rate of the Tessel cache has changed from medium to "}},
        {[](Adapter& a) { a.tesselDirty = true; },
         {"The Tessel cache holds data that is not yet written to the drives"},
         {"All data of the Tessel cache is written to the drives"}},
        {[](Adapter& a) { a.globalPhysicalDevicesWriteCachePolicy = globalWriteCacheDriveSpecific; },
         {"The write-cache policy for physical devices has changed from \"Enable\" to \"Drive Specific\""},
         {"The write-cache policy for physical devices has changed from \"Drive Specific\" to \"Enable\""}},
        {[](Adapter& a) { a.globalMaxSASPhyLinkRate = linkRate6Gbit; },
         {"The maximum SAS phy link rate has changed from 12 to 6"},
         {"The maximum SAS phy link rate has changed from 6 to 12"}},
    };
    expect(usual, cases);
}

TEST_F(Comparison, OfTheControllersHealth) {
    const auto usual = [](Adapter& a) {
        a.setFeature(featSuperCapManager, 1);
        // No battery backup unit is present at first, so the case that brings one with status 3
        // reports its failure, and the way back reports that it is gone. The 40 degrees are the
        // old value in the text of the case that sets 41.
        a.batStatus = batteryOptimal, a.blbuPresent = false, a.heatSensorTemperature = 40;
        // The flash backup unit starts present, ready and normal, so that the texts can name READY
        // and NORMAL as the old states.
        a.buStatus = superCapReady, a.buStorageStatus = a.buFuelStatus = superCapNormal;
    };
    // A state can hide another: when the flash backup unit is not present, its low energy state is
    // not reported as well. A charging battery is no news in either direction, and a rescan is
    // reported when its marker appears but not when it goes. Failed and discharging batteries
    // share one text for their recovery.
    const std::vector<Case> cases = {
        {[](Adapter& a) { a.controllerStatus = controllerFailed; },
         {"The state of a controller has changed", "A controller has failed"},
         {"The state of a controller has changed", "A controller was replaced"}},
        {[](Adapter& a) { a.batStatus = batteryFailed; },
         {"The cache battery has failed and must be replaced"},
         {"The cache battery is in a normal state again"}},
        {[](Adapter& a) { a.batStatus = batteryDischarging; },
         {"The charge of the cache battery is low"},
         {"The cache battery is in a normal state again"}},
        {[](Adapter& a) { a.batStatus = batteryCharging; }, {}, {}},
        {[](Adapter& a) { a.batTempWarning = true; },
         {"The cache battery is too hot"},
         {"The temperature of the cache battery is normal again"}},
        {[](Adapter& a) { a.blbuPresent = true, a.blbuStatus = 3; },
         {"The battery backup unit has failed"},
         {"The battery backup unit is not installed any more"}},
        {[](Adapter& a) { a.buStatus = superCapNotPresent, a.buFuelStatus = superCapLow; },
         {"The flash backup unit is no longer present"},
         {"A flash backup unit was added"}},
        {[](Adapter& a) { a.buStatus = superCapPreparing; },
         {"The state of the flash backup unit has changed from READY to PREPAIRING"},
         {"The state of the flash backup unit has changed from PREPAIRING to READY"}},
        {[](Adapter& a) { a.buFuelStatus = superCapLow; },
         {"The energy state of the flash backup unit has changed from NORMAL to LOW"},
         {"The energy state of the flash backup unit has changed from LOW to NORMAL"}},
        {[](Adapter& a) { a.heatSensorTemperature = 41; },
         {"The temperature has changed from 40 to 41 degrees Celsius"},
         {"The temperature has changed from 41 to 40 degrees Celsius"}},
        {[](Adapter& a) { a.rescanMarker = 1; }, {"A rescan has started"}, {}},
    };
    expect(usual, cases);
}

TEST_F(Comparison, OfPhysicalDrives) {
    const auto usual = [](Adapter& a) {
        // With the grouping of notifications off, a new hot spare is reported. One case switches
        // it on and expects silence for the same change; on the way back the grouping is off
        // again, so the end of the hot spare is reported.
        a.setFeature(featAifNotificationGrouping, 0), a.setFeature(featTessel3Supported, 0);
        a.tesselReadCachePoolSize = 0;
        // Both abilities have to be there for the cases on predicted failure and on the write
        // cache. The case that takes writeCacheEnableSupported away shows this: the cache mode
        // then becomes unknown without any news.
        drive(a).state = driveReady, drive(a).pfaSupported = drive(a).writeCacheEnableSupported = true;
        // A second drive serves as the spare, so that its list of protected logical drives can
        // change while the state of the drive at 0, 14 stays as it is.
        HardDrive& spare = *a.drivesAt(0, 13).at(0);
        spare.spareType = spareDedicated, spare.spareList = {0, 1};
    };
    // A drive counts as gone when its state says so and also when its device ID is 0xffffffff. The
    // serial number tells one drive from another: a new one in the same place is reported as a
    // removal and an addition, in both directions.
    const std::vector<Case> cases = {
        {[](Adapter& a) { drive(a).state = driveFailed; }, {"A drive has failed"}, {"A failed drive was replaced or works again"}},
        {[](Adapter& a) { drive(a).state = driveRaw; }, {"A drive was uninitialized"}, {"A drive was initialized"}},
        {[](Adapter& a) { drive(a).state = driveDoesNotExist; }, {"A drive was removed"}, {"A drive was added"}},
        {[](Adapter& a) { drive(a).getAddr().setDeviceID(0xffffffff); }, {"A drive was removed"}, {"A drive was added"}},
        {[](Adapter& a) {
             // The list of protected logical drives changes together with the state, yet the
             // creation of the hot spare is the one thing reported.
             drive(a).state = driveHotSpare, drive(a).spareList = {1, 2};
         },
         {"A hot spare was created"},
         {"A drive is no longer a hot spare"}},
        {[](Adapter& a) { drive(a).state = driveHotSpare, a.setFeature(featAifNotificationGrouping, 1); },
         {},
         {"A drive is no longer a hot spare"}},
        {[](Adapter& a) {
             // The same two logical drives as in the usual {0, 1}, in the other order. The order
             // carries no meaning, so this must not pass for a change.
             a.drivesAt(0, 13).at(0)->spareList = {1, 0};
         },
         {},
         {}},
        {[](Adapter& a) {
             // Here the members differ from {0, 1}: 2 has taken the place of 0, and the list is as
             // long as before. Comparing the lengths would not be enough.
             a.drivesAt(0, 13).at(0)->spareList = {1, 2};
         },
         {"The logical drives that a hot spare protects have changed"},
         {"The logical drives that a hot spare protects have changed"}},
        {[](Adapter& a) { drive(a).TesselAssigned = true, drive(a).state = driveOnline; },
         {"A drive was added to the Tessel cache pool"},
         {"The last drive was removed from the Tessel cache pool"}},
        {[](Adapter& a) { drive(a).jbod = true; }, {"A JBOD was created"}, {"A JBOD was deleted"}},
        {[](Adapter& a) { drive(a).pmState = 2; },
         {"The power state of a drive is now \"Reduced rpm\""},
         {"The power state of a drive is now \"Full rpm\""}},
        {[](Adapter& a) { drive(a).writeCacheEnable = driveWriteThrough; },
         {"The write cache of a drive has changed from Enabled(Write-back) to Disabled(Write-through)"},
         {"The write cache of a drive has changed from Disabled(Write-through) to Enabled(Write-back)"}},
        {[](Adapter& a) { drive(a).writeCacheEnable = driveCacheUnknown, drive(a).writeCacheEnableSupported = false; }, {}, {}},
        {[](Adapter& a) { drive(a).pfaError = true; }, {"A drive predicts its failure"}, {}},
        {[](Adapter& a) { drive(a).serialNumber = "a \"quoted\" & <odd> one"; }, // another drive in the same place
         {"A drive was removed", "A drive was added"},
         {"A drive was removed", "A drive was added"}},
    };
    expect(usual, cases);
}

TEST_F(Comparison, OfTheStatesOfLogicalDrives) {
    // Texts that several cases share. The exchange reads the same in both directions, as either
    // way one logical drive leaves and another takes its place.
    const Texts normal = {"A logical drive is in a normal state again"},
                exchanged = {"A logical drive was removed", "A logical drive was added"};
    // A logical drive is known by its unique ID and not by its number: moving it to number 7 is no
    // news, while a new uniqueID makes it another drive. A failed state is not reported while the
    // drive is being cleared, and reconfiguring is no news at all. A snapshot at 100 percent
    // passes both marks at once, so both texts come, and its emptying is silent.
    const std::vector<Case> cases = {
        {[](Adapter& a) { logical(a).state = logicalFailed; }, {"A logical drive is offline"}, normal},
        {[](Adapter& a) { logical(a).state = logicalFailed, logical(a).subState = subStateClearing; }, {}, {}},
        {[](Adapter& a) { logical(a).state = logicalDegraded; }, {"A logical drive is critical"}, normal},
        {[](Adapter& a) { logical(a).state = logicalSuboptimal; }, {"A logical drive is degraded"}, normal},
        {[](Adapter& a) { logical(a).state = logicalReconfiguring; }, {}, {}},
        {[](Adapter& a) { logical(a).state = logicalDoesNotExist; }, {"A logical drive was removed"}, {"A logical drive was added"}},
        {[](Adapter& a) { logical(a).blockedAccess = true; },
         {"Access to a logical drive is blocked"},
         {"Access to a logical drive is no longer blocked"}},
        {[](Adapter& a) { logical(a).snapshotCapacityUsed = 100; }, {"A snapshot is almost full", "A snapshot is full"}, {}},
        {[](Adapter& a) { logical(a).uniqueID = 0xabcdef01; }, exchanged, exchanged},
        {[](Adapter& a) { logical(a).getAddr().setLogicalDriveID(7); }, {}, {}},
        {[](Adapter& a) { logical(a).uniqueID = 1, logical(a).isTessel = true; },
         {"A logical drive was removed", "The Tessel cache container was added"},
         {"The Tessel cache container was removed", "A logical drive was added"}},
    };
    // No usual state is needed here; the simulated controller's own is the starting point.
    expect([](Adapter&) {}, cases);
}

TEST_F(Comparison, OfThePropertiesOfLogicalDrives) {
    const auto usual = [](Adapter& a) {
        a.setFeature(featTesselWriteCacheSupport, 1);
        LogicalDrive& l = logical(a);
        // A timer of 0 reads as "never". Power management has to be on for the timer to be
        // reported: the case that switches it off and sets 45 minutes reports the switch alone,
        // but the way back reports both, as it is on again by then.
        l.hasPartition = partitionNo, l.pmEnabled = true, l.pmOffTimer = 0, l.pmState = pmActive;
        l.tesselPreferredSetting = tesselDisabled, l.tesselWriteCachePreferredSetting = tesselWriteCacheDisabled;
        // Mode and setting both start at off, so that the case which alters them yields one text
        // for each, with "Disabled(Write-through)" as the old value.
        l.tesselWriteCachePolicySetting = tesselPolicyWriteBack, l.writeCacheMode = l.writeCacheSetting = cacheOff;
    };
    // The size is counted in blocks of 512 bytes: 1ULL << 32 blocks are 2^41 bytes, which is 2048
    // GB of 2^30 bytes. A timer of 150 minutes is split into 2 hours and 30 minutes. The mount
    // points "unknown" and openOnHost do not count as mounted. The default policy of the Tessel
    // write cache is no change from write back.
    const std::vector<Case> cases = {
        {[](Adapter& a) { logical(a).raidLevel = raidLevel5EE; },
         {"The RAID level has changed from 5 to 5EE"},
         {"The RAID level has changed from 5EE to 5"}},
        {[](Adapter& a) { logical(a).dataSpace = 1ULL << 32; },
         {"The size has changed from 500.000 GB to 2048.000 GB"},
         {"The size has changed from 2048.000 GB to 500.000 GB"}},
        {[](Adapter& a) { logical(a).hasPartition = partitionYes; },
         {"A logical drive has a partition"},
         {"A logical drive has no partition any more"}},
        {[](Adapter& a) { logical(a).unixMountPoint = "/data"; },
         {"A logical drive was mounted"},
         {"A logical drive is no longer mounted"}},
        {[](Adapter& a) { logical(a).unixMountPoint = "unknown"; }, {}, {}},
        {[](Adapter& a) { logical(a).unixMountPoint = LogicalDrive::openOnHost; }, {}, {}},
        {[](Adapter& a) { logical(a).pmEnabled = false, logical(a).pmOffTimer = 45; },
         {"Power management was disabled"},
         {"Power management was enabled", "The time until power-off has changed from 45 minutes to never"}},
        {[](Adapter& a) { logical(a).pmOffTimer = 150; },
         {"The time until power-off has changed from never to 2 hours,30 minutes"},
         {"The time until power-off has changed from 2 hours,30 minutes to never"}},
        {[](Adapter& a) { logical(a).pmState = pmStandby; },
         {"The power state of a logical drive is now StandBy"},
         {"The power state of a logical drive is now Active "}},
        {[](Adapter& a) { logical(a).tesselPreferredSetting = tesselEnabled; },
         {"The Tessel read cache was enabled"},
         {"The Tessel read cache was disabled"}},
        {[](Adapter& a) { logical(a).tesselWriteCachePreferredSetting = tesselWriteCacheEnabled; },
         {"The Tessel write cache was enabled"},
         {"The Tessel write cache was disabled"}},
        {[](Adapter& a) { logical(a).tesselWriteCachePolicySetting = tesselPolicyWriteThrough; },
         {"The policy of the Tessel write cache is now write through"},
         {"The policy of the Tessel write cache is now write back"}},
        {[](Adapter& a) { logical(a).tesselWriteCachePolicySetting = tesselPolicyDefault; }, {}, {}},
        {[](Adapter& a) { logical(a).writeCacheMode = cacheOn, logical(a).writeCacheSetting = cacheOnWhenProtected; },
         {"The write-cache mode has changed from Disabled(Write-through) to Enabled(Write-back)",
          "The write-cache setting has changed from Disabled(Write-through) to Enabled(With Battery Backup)"},
         {"The write-cache mode has changed from Enabled(Write-back) to Disabled(Write-through)",
          "The write-cache setting has changed from Enabled(With Battery Backup) to Disabled(Write-through)"}},
        {[](Adapter& a) { static_cast<QorBasicLogicalDrive&>(logical(a)).setLogicalName("R&D"); },
         {"The name of a logical drive has changed from \"DATA\" to \"R&D\""},
         {"The name of a logical drive has changed from \"R&D\" to \"DATA\""}},
    };
    expect(usual, cases);
}

TEST_F(Comparison, OfSesEnclosures) {
    // A fan is reported when its status is critical, but not when it is noncritical. Elements are
    // numbered from 1 in the texts. The alarm keeps the status sesOK and is told to be on by bit
    // 24 alone.
    const std::vector<Case> cases = {
        {[](Adapter& a) { element(a, sesCooling) = sesCritical; }, {"Fan 1 has failed"}, {"Fan 1 works again"}},
        {[](Adapter& a) { element(a, sesCooling) = sesNoncritical; }, {}, {}},
        {[](Adapter& a) { element(a, sesPowerSupply) = sesNotInstalled; },
         {"Power supply 1 is not installed"},
         {"Power supply 1 was installed"}},
        {[](Adapter& a) { element(a, sesTemperatureSensor) = sesCritical; },
         {"The temperature of an enclosure is out of range"},
         {"The temperature of an enclosure is normal again"}},
        {[](Adapter& a) { element(a, sesAudibleAlarm) = sesOK | 1 << 24; },
         {"The audible alarm of an enclosure is on"},
         {"The audible alarm of an enclosure is off"}},
    };
    // The alarm element belongs to the usual state because element() needs one to find, and
    // because its appearance must not mix with the news of a case. The enclosure takes the new
    // element; the test does not delete it.
    expect([](Adapter& a) { a.getSES2EnclosureDevice(0)->addChild(new SESElement(sesOK, "alarm", sesAudibleAlarm)); }, cases);
}

// One that refuses its pages silences nobody else, and nothing in it is new when it tells them again, but for what has failed.
TEST_F(Comparison, WhileAnEnclosureIsSilent) {
    // Changes outside the enclosure, in the battery, the alarm, a logical drive and a drive, with
    // the one text that must get through while the enclosure is silent.
    const std::pair<Change, const char*> cases[] = {
        {[](Adapter& a) { a.batStatus = batteryDischarging; }, "The charge of the cache battery is low"},
        {[](Adapter& a) { a.alarmState = alarmSilence; }, "The audible alarm was silenced"},
        {[](Adapter& a) { logical(a).blockedAccess = true; }, "Access to a logical drive is blocked"},
        {[](Adapter& a) { drive(a).jbod = true; }, "A JBOD was created"},
        {[](Adapter& a) { drive(a).pmState = 3; }, "The power state of a drive is now \"Powered off\""},
        {[](Adapter& a) { drive(a).writeCacheEnable = driveWriteThrough; },
         "The write cache of a drive has changed from Enabled(Write-back) to Disabled(Write-through)"},
        {[](Adapter& a) { static_cast<QorBasicLogicalDrive&>(logical(a)).setLogicalName("R&D"); },
         "The name of a logical drive has changed from \"DATA\" to \"R&D\""},
    };
    // Reads the controller again and returns what the following cycle reports; the comma keeps the
    // two in this order.
    const auto refresh = [&] { return monitor->forceCacheUpdate(), cycle(); };
    for (const auto& [change, news] : cases) {
        SCOPED_TRACE(news);
        std::uint32_t fan = sesOK;
        bool happens = false;
        // Refers to fan and happens, so that setting them further down alters what the next
        // reading finds, without a new function.
        library->change = [&](Adapter& a) {
            if (happens) change(a);
            // While the enclosure is silent it may have no elements, and element() would then
            // search without an end; hence the look at element 0. The power supply is absent from
            // the start and so is known before the silence.
            if (a.getSES2EnclosureDevice(0)->getSESElement(0)) element(a, sesPowerSupply) = sesNotInstalled, element(a, sesCooling) = fan;
        };
        restart();
        // From here to answersAgain() the enclosure does not give its pages. The two refreshes
        // that follow check that neither the beginning of the silence nor its lasting is news.
        answers("500/12/0x642002", "w0=21");
        EXPECT_EQ(refresh(), Texts());
        EXPECT_EQ(refresh(), Texts());
        happens = true;
        EXPECT_EQ(refresh(), Texts{news});
        forget();
        // No update is forced before this cycle, so the check of sent(500) shows whether the
        // monitor by itself keeps asking the silent enclosure.
        EXPECT_EQ(cycle(), Texts());
        EXPECT_TRUE(sent(500).empty()) << "it is not read again for ever";

        // The fan fails before the enclosure speaks again, so its first pages hold both the failed
        // fan and the absent power supply. The fan alone is news, as the supply was already absent
        // before the silence.
        fan = sesCritical;
        answersAgain();
        EXPECT_EQ(refresh(), Texts{"Fan 1 has failed"});
        EXPECT_EQ(refresh(), Texts());
    }
}

TEST_F(Comparison, OfSafteEnclosures) {
    unsigned char thirdFan = SafteFan::operational, hot = 0;
    std::uint16_t supplies = 1;
    // Builds the enclosure anew from the three variables above, which it refers to; assigning to
    // them changes what the next reading finds.
    library->change = [&](Adapter& a) {
        auto* enclosure = new Enclosure(&a, a.getChannel(0), 40, "vendor", "model", "1.0", "", driveReady, "serial");
        enclosure->safteConfig = std::make_unique<SafteConfig>();
        enclosure->safteConfig->fanCount = 3;
        // A count that grows from 1 to 2 is reported as the installation of supply 2.
        enclosure->safteConfig->powerSupplyCount = supplies;
        enclosure->safteStatus = std::make_unique<SafteStatus>();
        // Index 2 is "Fan 3" in the texts, which count from 1.
        enclosure->safteStatus->fanStatus[2] = thirdFan;
        enclosure->safteStatus->tempFlags2 = hot;
        enclosure->safteDataValid = true;
        a.getChannel(0)->addChild(enclosure);
    };
    // A new enclosure is reported as a whole, without texts on its fans and supplies.
    EXPECT_EQ(restart(), Texts{"An enclosure was added"});
    thirdFan = SafteFan::malfunctioning;
    supplies = 2;
    hot = 1;
    const Texts changes = {"Fan 3 has failed", "Power supply 2 was installed", "The temperature of an enclosure is out of range"};
    EXPECT_EQ(restart(), changes);
    EXPECT_EQ(restart(), Texts());
    thirdFan = SafteFan::notInstalled;
    // Unlike in expect(), no update is forced here: the running monitor has to notice the fan in
    // an ordinary cycle.
    EXPECT_EQ(cycle(), Texts{"Fan 3 is not installed"});
    library->change = [](Adapter&) {};
    // With the enclosure gone there is one text for it and none for its parts.
    EXPECT_EQ(restart(), Texts{"An enclosure is no longer present or has failed"});
}

using FirstSight = MonitoredHost;

TEST_F(FirstSight, ReportsEveryAlarmingState) {
    // At first sight there is no older state, so what alarms is reported outright. One state can
    // displace another: a failing battery backup unit gives 221 in place of the battery's code,
    // and a battery that is not installed cannot be too hot. A temperature that just equals the
    // upper threshold already counts, provided that the heat sensor feature is on. A logical drive
    // whose number equals the limit is out of range and stays silent.
    const struct {
        Change change;
        std::vector<int> codes; // behind that of the added controller
    } cases[] = {
        {[](Adapter& a) { a.controllerStatus = controllerFailed, a.batStatus = batteryFailed; }, {299, 202}},
        {[](Adapter& a) { a.controllerStatus = controllerDriverUpdateRequired, a.versionMatchStatus = 1; }, {220}},
        {[](Adapter& a) { a.batStatus = batteryFailed, a.batTempWarning = true; }, {203, 211}},
        {[](Adapter& a) { a.batStatus = batteryDischarging; }, {214}},
        {[](Adapter& a) { a.batStatus = batteryNotInstalled, a.batTempWarning = true; }, {}},
        {[](Adapter& a) { a.batStatus = batteryFailed, a.blbuPresent = true, a.blbuStatus = 3; }, {221}},
        {[](Adapter& a) { a.versionMatchStatus = 1, logical(a).badBlockCount = 1; }, {210, 215}},
        {[](Adapter& a) { a.setFeature(featHeatSensor, 1), a.heatSensorTemperature = a.heatSensorThresholdHi; }, {213}},
        {[](Adapter& a) { a.setFeature(featHeatSensor, 0), a.heatSensorTemperature = a.heatSensorThresholdHi; }, {}},
        {[](Adapter& a) { drive(a).state = driveFailed, drive(a).pfaSupported = drive(a).pfaError = true; }, {401, 402}},
        {[](Adapter& a) { drive(a).state = driveFailed, drive(a).pfaSupported = drive(a).pfaError = true, drive(a).fruNumber = "42"; },
         {404, 405}},
        {[](Adapter& a) { drive(a).pfaSupported = false, drive(a).pfaError = true; }, {}},
        {[](Adapter& a) { logical(a).state = logicalDegraded, logical(a).blockedAccess = true; }, {301, 302}},
        {[](Adapter& a) { logical(a).state = logicalSuboptimal; }, {363}},
        {[](Adapter& a) { logical(a).state = logicalFailed; }, {303}},
        {[](Adapter& a) { logical(a).state = logicalFailed, logical(a).subState = subStateClearing; }, {}},
        {[](Adapter& a) { logical(a).state = logicalFailed, logical(a).getAddr().setLogicalDriveID(a.getLogicalDriveLimit()); }, {}},
        {[](Adapter& a) { element(a, sesCooling) = sesUnrecoverable, element(a, sesPowerSupply) = sesNotInstalled; }, {504, 512}},
        {[](Adapter& a) { element(a, sesTemperatureSensor) = sesCritical; }, {508}},
    };
    for (const auto& c : cases) {
        // Without its stored state the monitor meets the controller as a new one. Were the file
        // kept, the restart would compare with the case before and would not report an added
        // controller.
        std::filesystem::remove(folder + home + "NRMFSAConfig.xml");
        library->change = c.change;
        ASSERT_EQ(restart().at(0), "A controller was added");
        std::vector<int> codes;
        // Begins at 1 because event 0 is that of the added controller, which was checked above.
        for (std::size_t i = 1; i < events.size(); ++i) codes.push_back(events[i].code);
        EXPECT_EQ(codes, c.codes) << &c - cases;
    }
}

} // namespace
