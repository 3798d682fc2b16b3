#include "cli/Queries.h"

#include <algorithm>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "cli/TextTools.h"
#include "storlib/util/Features.h"
#include "storlib/util/Progress.h"

Addr at(const Adapter& adapter, std::uint32_t logicalDrive) {
    Addr address(adapter.getAdapterID());
    address.setLogicalDriveID(logicalDrive);
    return address;
}

Addr at(const Adapter& adapter, DeviceId device) {
    Addr address(adapter.getAdapterID());
    address.setChannelID(device.channel);
    address.setDeviceID(device.device);
    return address;
}

bool isSata(const PhysicalDevice& device) { return device.getInterfaceType() == channelSATA; }
bool isSas(const PhysicalDevice& device) { return device.getInterfaceType() == channelSAS; }
bool isAsleep(const HardDrive& drive) { return drive.getPMState() == driveReducedSpeed || drive.getPMState() == drivePoweredOff; }
bool mayBeMounted(const LogicalDrive& logicalDrive) { return same(logicalDrive.getUnixMountPoint(), "empty"); }
bool isMounted(const LogicalDrive& logicalDrive) {
    const std::string_view place = logicalDrive.getUnixMountPoint();
    return place != "none" && place != "unknown" && !mayBeMounted(logicalDrive);
}
bool isOpen(const Adapter& adapter) {
    return !adapter.isInstanceOf(QorAdapter::kClass.name) || static_cast<const QorAdapter&>(adapter).getHandle();
}
bool isPreserved(const Adapter& adapter) {
    return adapter.getFeature(featDDRCachePreservation) == 1 && adapter.getDDRCacheState() == ddrCachePreserved;
}

bool hasTasks(Run& run, Adapter& adapter) {
    const auto [known, isNew] = run.busy.try_emplace(adapter.getAdapterID(), true);
    ProgressCollection tasks;
    if (isNew && adapter.getProgress(tasks).getReturn() == retSuccess) known->second = tasks.getProgressCount() != 0;
    return known->second;
}

bool isReconfiguring(const LogicalDrive& logicalDrive) {
    const int state = logicalDrive.getState();
    return state == logicalReconfiguring || state == logicalDegradedReconfiguring || state == logicalSuboptimalReconfiguring;
}

bool initializeInVantixEnable(Adapter& adapter) {
    const auto usable = std::ranges::count_if(each<HardDrive>(&adapter, false), [](const HardDrive* drive) {
        return drive->getState() != driveFailed && drive->getState() != driveRaw;
    });
    return usable < adapter.getLimit(limitRaidCapableDrives);
}

bool isDriveInTransistMode(const Adapter& adapter, const HardDrive& drive) {
    return adapter.getFeature(featVantixSupport) != 0 && std::ranges::any_of(drive.getConnectorIDVec(), [&](std::int32_t connector) {
               return adapter.isConnectorInTransitMode(connector);
           });
}

bool controllerHasRAIDConnector(const Adapter& adapter) {
    for (std::int32_t i = 0; i < adapter.getNumberOfConnectors(); ++i)
        if (adapter.getConnectorFuncMode(static_cast<std::uint32_t>(i)) == connectorRaidExposeRaw && !adapter.isConnectorInTransitMode(i))
            return true;
    return false;
}

LogicalDrive* GetTessel(Adapter& adapter) {
    const auto list = each<LogicalDrive>(&adapter, true);
    const auto found = std::ranges::find_if(list, &LogicalDrive::getIsTessel);
    return found != list.end() ? *found : nullptr;
}

TesselWriteCaching TesselWBCValidation(Adapter& adapter) {
    if (adapter.getFeature(featTessel3Supported) < 1) return tesselUnsupported;
    const LogicalDrive* tessel = GetTessel(adapter);
    if (!tessel) return tesselMissing;
    const int level = tessel->getRaidLevel();
    if (level != raidLevel1 && level != raidLevel1E && level != raidLevel5) return tesselNotRedundant;
    return tessel->getState() == logicalOptimal && tessel->getSubState() != subStateImpacted ? tesselReady : tesselNotOptimal;
}

bool hasFaultTolerance(int raidLevel, std::uint64_t paritySpace) {
    const auto among = [&](int first, int last) { return raidLevel >= first && raidLevel <= last; };
    if (raidLevel == raidLevelRaidVolume) return paritySpace != 0;
    return among(raidLevel1, raidLevel5EE) || among(raidLevel10, raidLevel50) || among(raidLevel6, raidLevel60RS);
}

const char* getPMStateDisplayString(const LogicalDrive& logicalDrive, int pmState) {
    constexpr const char* names[] = {"Active", "Standby", "Powered Off", "Verifying", "Stay Awake"};
    if (pmState >= pmActive && pmState <= pmStayAwake) return names[pmState - pmActive];
    const auto drives = logicalDrive.getHardDriveVector();
    const auto any = [&](std::uint32_t state) { return std::ranges::find(drives, state, &HardDrive::getPMState) != drives.end(); };
    return any(driveFullSpeed) ? "Active" : any(driveReducedSpeed) ? "Standby" : "Powered Off";
}

const char* getCoherencyCheckStatus(LogicalDrive* logicalDrive) {
    if (!logicalDrive || !logicalDrive->getAdapter()) return "Unknown";
    if (logicalDrive->getAdapter()->isTesselBgCheckEnabled()) return "Active always";
    ProgressCollection tasks;
    if (logicalDrive->getProgress(tasks).getReturn() != retSuccess) return "Unknown";
    if (tasks.getProgressCount() == 0) return "Inactive";
    const Progress& task = tasks.getProgress(0);
    return task.getType() == taskCoherencyCheck && task.getStatus() == taskStateInProgress ? "Active once" : "Inactive";
}

const char* getPfa(const HardDrive& drive) { return drive.getPfaError() ? "Yes" : "No"; }

const char* getWriteCacheMode(const HardDrive& drive) {
    if (!drive.getWriteCacheEnableSupported()) return "Unknown";
    return drive.getWriteCacheEnable() == driveWriteBack ? "Enabled (write-back)" : "Disabled (write-through)";
}

namespace {
const char* mode(int value) {
    return value == cacheOn || value == cacheOnWhenProtected ? "On" : value == cacheNotSupported ? "Not Supported" : "Off";
}
} // namespace

const char* getWriteCacheMode(const LogicalDrive& logicalDrive) { return mode(logicalDrive.getWriteCacheMode()); }
const char* getReadCacheMode(const LogicalDrive& logicalDrive) { return mode(logicalDrive.getReadCacheMode()); }

const char* getWriteCacheSetting(const LogicalDrive& logicalDrive) {
    const int value = logicalDrive.getWriteCacheSetting();
    return value == cacheNotSupported      ? "Not Supported"
           : value == cacheOn              ? "Enabled"
           : value == cacheOnWhenProtected ? "On when protected by battery/YRN"
                                           : "Disabled";
}

const char* getReadCacheSetting(const LogicalDrive& logicalDrive) {
    const int value = logicalDrive.getReadCacheSetting();
    return value == cacheNotSupported ? "Not Supported" : value == cacheOn || value == cacheOnWhenProtected ? "Enabled" : "Disabled";
}

const char* getAdapterChannelType(Adapter& adapter) {
    for (Channel* channel : each<Channel>(&adapter, false)) {
        const int speed = channel->getTransferSpeed();
        switch (channel->getChannelType()) {
            case channelSCSI:
                return "SCSI";
            case channelSATA:
                return "SATA";
            case channelSAS:
                return speed >= speedSataOnSas1_5 && speed <= speedSataOnSas6 ? "SATA" : "SAS/SATA";
            default:
                break;
        }
    }
    return "Unknown";
}
