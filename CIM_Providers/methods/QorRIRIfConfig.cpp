// Saving, clearing and replaying the configuration of controllers.
#include <cstdio>
#include <string>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/methods/CurrentController.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/os/rir_base.h"
#include "storlib/util/StorOs.h"

namespace {

// Tells a person who edits the file which settings it holds.
constexpr const char* banner = R"banner(<!--    =============================================================
                    User configurable Controller settings
        =============================================================
        alarmState                      = [1 - Enabled
                                           2 - Disabled]
        defaultLDTaskPriority           = [0 - Low
                                           1 - Medium
                                           2 - High]
        performanceMode                 = [0 - Dynamic 
                                           3 - OLTP|database] 
        dataScrubbingActive             = [true|false]
        dataScrubRate                   = 10 to 365 (days)
        copyBackEnabled                 = [true|false]
        pmEnabled                       = [true|false]
        pmStayAwakeEnabled              = [true|false]
        pmStayAwakeStart                = 0 to 1440 (time in minutes)
        pmStayAwakeStop                 = 0 to 1440 (time in minutes)
        pmSpinupLimitInternal           = 0 to 20 drives
        pmSpinupLimitExternal           = 0 to 20 drives
        pmStayAwakeDaysSupported        = [true|false]
        pmStayAwakeMainEnabled          = [true|false]
        tesselFlushAndFetchRate         = [50	- Low
                                           100	- Medium
                                           200	- High]
        sataNCQEnabled                  = [true|false]
        StatisticDataCollectionEnabled  = [true|false]
-->
<!--    ===============================================
               User configurable HardDrive settings
        ===============================================
        writeCacheEnable        = [0 - Write back 
                                   1 - Write through] 
        spareType               = [0 - None
                                   1 - Global
                                   2 - Dedicated]
        jbod                    = [true|false]
        enclosureID             = [Enclosure Number where the HardDrive is present 
                                   This tag will not be available in input XML if the harddrive is not part of an enclosure] 
        slotID                  = [Slot Number in the enclosure where the HardDrive is present 
                                   This tag will not be available in input XML if the harddrive is not part of an enclosure] 
        TesselAssigned          = [true|false]
        sataNCQEnabled          = [true|false]
-->
<!--    =================================================================
                        User configurable Logical settings
        =================================================================
        raidLevel                          = [0 - RAID0
                                              1 - RAID1
                                              2 - RAID1E
                                              5 - RAID5
                                              7 - RAID5EE
                                              9 - RAID10
                                              11 - RAID50
                                              13 - Spanned volume
                                              14 - RAID volume
                                              15 - Simple volume
                                              18 - RAID6
                                              19 - RAID60]
        size                               = [Size of the logical drive]
        sizeUnit                           = [MB - Logical drive size in MegaByte 
                                              GB - Logical drive size in GigaByte 
                                              TB - Logical drive size in TeraByte]
        initMethod                         = [0 - build
                                              1 - clear
                                              2 - quick]
        writeCacheSetting                  = [1 - Disabled 
                                              2 - Enabled
                                              3 - Enabled with Battery backup]
        readCacheSetting                   = [1 - Disabled 
                                              2 - Enabled]	
        stripeSize                         = [16   - 16K
                                              32   - 32K 	
                                              64   - 64K
                                              128  - 128K
                                              256  - 256K 
                                              512  - 512K 
                                              1024 - 1M]
        logicalName                        = [Name of the logical drive]
        pmEnabled                          = [true|false]
        pmStandbyTimer                     = [0(never),3,5,10,20,30,60,120,180 (Minutes)]
        pmOffTimer                         = [0(never),3,5,10,20,30,60,120,180 (Minutes)]
        pmVerifyTimer                      = [0(never),1,2,3,8,12,24 (hours)]
        tesselPreferredSetting             = [1 - Disabled 
                                              2 - Enabled]
        tesselWriteCachePreferredSetting   = [1 - Disabled 
                                              2 - Enabled]
        tesselWriteCachePolicySetting      = [0 - Default cache policy (Currently write back)
                                              1 - Write back cache policy 
                                              2 - Instant write back policy 
                                              3 - Write through policy 
                                              4 - Write back with write through policy] 
        enclosureID                        = [Enclosure Number where the Logical's HardDrive is present 
                                              This tag will not be available in Input XML if the logical's member harddrive is not part of an enclosure] 
        slotID                             = [Slot Number in the enclosure where the Logical's HardDrive is present 
                                              This tag will not be available in input XML if the logical's member harddrive is not part of an enclosure] 
-->
)banner";

std::string heading() {
    const StorTimeInfo now(false);
    char date[64], time[64];
    std::snprintf(date, sizeof date, "<!-- %s %02d%s%04d (tz=%d) -->\n", now.DayOfWeekAbbrev(), now.DayOfMonth(), now.MonthAbbrev(),
                  now.Year(), now.TimeZone());
    std::snprintf(time, sizeof time, "<!-- %02d:%02d:%02d.%03d %8s: -->\n", now.Hour(), now.Minute(), now.Second(), now.MSec(),
                  "qorRAIDProvider15");
    return std::string("<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n") + date + time + banner;
}

// Throws the code for a failure, with the record in the caller's place.
void need(Ret& result, const Ret& answer) {
    result = answer;
    if (answer.getReturn() != retSuccess) throw FSAIF_FW_FAILURE;
}

Adapter& needAdapter(std::uint16_t controller) {
    Adapter* const adapter = QorRIRInterface::getInstance().getAdapter(controller);
    if (!adapter) throw FSAIF_INVALID_OBJECT_REF;
    return *adapter;
}

void deleteLogicalDrives(StorLibPlugin& lib, Adapter& adapter, Ret& result) {
    constexpr int gone = RIR_STS_CONTAINER_NOT_FOUND, alsoGone = 17; // with a drive that was deleted before
    for (const LogicalDrive* drive : each<LogicalDrive>(&adapter, false)) {
        result = lib.deleteLogicalDrive(addressOf(_vdiskIdf{adapter.getAdapterID(), drive->getLogicalDriveID()}));
        if (result.getReturn() != retSuccess && result.getAPIReturn() != gone && result.getAPIReturn() != alsoGone) throw FSAIF_FW_FAILURE;
    }
}

Ret release(StorLibPlugin& lib, Adapter& adapter, HardDrive& drive) {
    const Addr address = addressOf(_pdiskIdf{adapter.getAdapterID(), drive.getChannelID(), drive.getDeviceID()});
    if (drive.getState() == driveHotSpare) return lib.deleteHotSpare(address);
    if (drive.getState() == driveFailed) return lib.downHardDrive(address, false); // the library sets no drive "ready"
    if (drive.IsNonSpinning() && drive.IsTesselCapable() && drive.IsTesselAssigned()) {
        AddrCollection drives;
        drives.addAddr(drive.getAddr());
        return adapter.removeDriveFromTesselPool(drives);
    }
    return drive.isJBOD() ? drive.deleteJBOD() : lib.setDeviceState(address, driveReady);
}

} // namespace

_FSAIF_Return fsaifSaveConfig(std::string& text, Ret& result) {
    std::string configuration;
    const _FSAIF_Return code = hide21(callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        char* buffer = nullptr;
        Ret answer;
        const bool believed = SnapshotTrial(lib).take([&] { return answer = lib.getUserConfig(&buffer); });
        if (buffer) configuration = buffer;
        lib.freeBuffer(buffer);
        return believed || answer.getReturn() != retSuccess ? answer : Ret(retFailure);
    }));
    text = heading() + configuration;
    return code;
}

_FSAIF_Return FsaifResetConfig(std::uint16_t controller, Ret& result) {
    Ret unused;
    return hide21(callLibrary(__func__, unused, [&](StorLibPlugin& lib) {
        const Addr address(controller);
        needAdapter(controller);
        const CurrentController before(controller); // a drive that was made a moment ago must go too
        const Ret power[] = {lib.setPMControllerStayAwakePeriod(address, 0, 0, 0, 0), lib.setPMControllerSpinupLimits(address, 0, 0)};
        deleteLogicalDrives(lib, needAdapter(controller), result);

        const CurrentController after(controller);
        Adapter& adapter = needAdapter(controller);
        for (HardDrive* drive : each<HardDrive>(&adapter, false))
            if (const auto state = drive->getState();
                (state != driveReady || drive->IsTesselAssigned()) && state != driveRaw && state != driveRawVantix)
                need(result, release(lib, adapter, *drive));
        for (const Ret& answer : power) // not every controller has these settings, but the request must have reached it
            if (answer.getReturn() == retBusy || answer.getAPIReturn() == RIR_STS_UX_IOCTL_FAILED) need(result, answer);
        return Ret();
    }));
}

_FSAIF_Return fsaifPlayConfig(char** xml, std::int32_t size, EnumForceOption force, const char* logFile, bool slotIDs, Ret& result) {
    return hide21(callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        const SnapshotTrial trial(lib); // the replay leaves one of its own, however it ends
        return lib.playConfig(xml, size, force, logFile, slotIDs);
    }));
}
