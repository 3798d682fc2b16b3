// Methods about the configuration of the controllers as a whole.
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "RaidLib/Reset.h"
#include "storlib/util/Date.h"

using std::string;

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

// As the monitor has last seen it.
_FSAIF_Return FsaifExGetXmlConfig(Call& call) {
    WyxLogMsg(4, "Entering FsaifExGetXmlConfig");
    const std::shared_ptr<const string> document = xmlBuffer();
    call.out<string>("xmlConfig", document ? *document : "");
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExSaveConfig(Call& call) {
    string document = heading();
    const _FSAIF_Return result = callLibrary("fsaifSaveConfig", call.ret, [&] {
        char* buffer = nullptr;
        Ret answer;
        const bool believed = SnapshotTrial(library()).take([&] { return answer = library().getUserConfig(&buffer); });
        if (buffer) document += buffer;
        library().freeBuffer(buffer);
        return believed || answer.getReturn() != retSuccess ? answer : Ret(retFailure);
    });
    if (result != FSAIF_SUCCESS) refuse(result, "fsaifSaveConfig failed");
    call.out<string>("SavedConfiguration", document);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExClearConfig(Call& call) {
    const std::uint16_t controller = call.controller();
    return callLibrary("FsaifResetConfig", call.ret, [&] {
        if (!QorRIRInterface::getInstance().getAdapter(controller)) throw FSAIF_INVALID_OBJECT_REF;
        const CurrentController current(controller);
        return resetConfiguration(library(), Addr(controller));
    });
}

// The configuration begins with its first element; what a saved document has before it is for people.
_FSAIF_Return FsaifExRestoreConfig(Call& call) {
    string document = call.in<string>("Configuration");
    const auto force = EnumForceOption(call.in<std::uint32_t>("ForceOption"));
    const bool slotIDs = call.in<bool>("SlotIDFlag");
    const std::size_t start = document.find("<System");
    if (start == string::npos) throw FSAIF_INVALID_PARAM;
    document.erase(0, start);
    char* text = document.data();
    return callLibrary("fsaifPlayConfig", call.ret, [&] {
        Shown::getInstance().begin(library().getSystem());
        const SnapshotTrial trial(library()); // the replay leaves one of its own, however it ends
        return library().playConfig(&text, static_cast<std::int32_t>(document.size()), force, "/var/log/RestoreConfig.log", slotIDs);
    });
}

constexpr routineInfo rows[] = {
    ROUTINE("ClearConfig", FsaifExClearConfig, Renew | NeedsKey),
    ROUTINE("GetXmlConfig", FsaifExGetXmlConfig, Success),
    ROUTINE("RestoreConfig", FsaifExRestoreConfig, Renew, "Returning success from fsaifPlayConfig", "Failed to execute fsaifPlayConfig"),
    ROUTINE("SaveConfig", FsaifExSaveConfig),
};

} // namespace

extern const RoutineRows configMethods = rows;
