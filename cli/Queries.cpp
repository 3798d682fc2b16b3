#include "cli/Queries.h"

#include <algorithm>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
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

bool isSata(const PhysicalDevice& device) { return device.getInterfaceType() == 1; }
bool isSas(const PhysicalDevice& device) { return device.getInterfaceType() == 4; }
bool isAsleep(const HardDrive& drive) { return drive.getPMState() == 2 || drive.getPMState() == 3; }
bool isPreserved(const Adapter& adapter) { return adapter.getFeature(featDDRCachePreservation) == 1 && adapter.getDDRCacheState() == 1; }

bool isReconfiguring(const LogicalDrive& logicalDrive) {
    const int state = logicalDrive.getState();
    return state == 4 || state == 6 || state == 9;
}

bool initializeInVantixEnable(Adapter& adapter) {
    const auto usable = std::ranges::count_if(each<HardDrive>(&adapter, false),
                                              [](const HardDrive* drive) { return drive->getState() != 2 && drive->getState() != 10; });
    return usable < adapter.getLimit(static_cast<Limit>(21));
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
    if (level != 1 && level != 2 && level != 5) return tesselNotRedundant;
    return tessel->getState() == 2 && tessel->getSubState() != 7 ? tesselReady : tesselNotOptimal;
}

bool hasFaultTolerance(int raidLevel, std::uint64_t paritySpace) {
    if (raidLevel == 14) return paritySpace != 0;
    return (raidLevel >= 1 && raidLevel <= 7) || (raidLevel >= 9 && raidLevel <= 11) || (raidLevel >= 16 && raidLevel <= 19);
}

const char* getPMStateDisplayString(const LogicalDrive& logicalDrive, int pmState) {
    constexpr const char* names[] = {"Active", "Standby", "Powered Off", "Verifying", "Stay Awake"};
    if (pmState >= 1 && pmState <= 5) return names[pmState - 1];
    const auto drives = logicalDrive.getHardDriveVector();
    const auto any = [&](std::uint32_t state) { return std::ranges::find(drives, state, &HardDrive::getPMState) != drives.end(); };
    return any(1) ? "Active" : any(2) ? "Standby" : "Powered Off";
}

const char* getCoherencyCheckStatus(LogicalDrive* logicalDrive) {
    if (!logicalDrive || !logicalDrive->getAdapter()) return "Unknown";
    if (logicalDrive->getAdapter()->isTesselBgCheckEnabled()) return "Active always";
    ProgressCollection tasks;
    if (logicalDrive->getProgress(tasks).getReturn() != 0) return "Unknown";
    const bool runs = tasks.getProgressCount() > 0 && tasks.getProgress(0).getType() == 17 && tasks.getProgress(0).getStatus() == 2;
    return runs ? "Active once" : "Inactive";
}

const char* getPfa(const HardDrive& drive) { return drive.getPfaError() ? "Yes" : "No"; }

const char* getWriteCacheMode(const HardDrive& drive) {
    if (!drive.getWriteCacheEnableSupported()) return "Unknown";
    return drive.getWriteCacheEnable() == 0 ? "Enabled (write-back)" : "Disabled (write-through)";
}

namespace {
const char* mode(int value) { return value == 2 || value == 3 ? "On" : value == 0 ? "Not Supported" : "Off"; }
} // namespace

const char* getWriteCacheMode(const LogicalDrive& logicalDrive) { return mode(logicalDrive.getWriteCacheMode()); }
const char* getReadCacheMode(const LogicalDrive& logicalDrive) { return mode(logicalDrive.getReadCacheMode()); }

const char* getWriteCacheSetting(const LogicalDrive& logicalDrive) {
    const int value = logicalDrive.getWriteCacheSetting();
    return value == 0 ? "Not Supported" : value == 2 ? "Enabled" : value == 3 ? "On when protected by battery/YRN" : "Disabled";
}

const char* getReadCacheSetting(const LogicalDrive& logicalDrive) {
    const int value = logicalDrive.getReadCacheSetting();
    return value == 0 ? "Not Supported" : value == 2 || value == 3 ? "Enabled" : "Disabled";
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
                return speed >= 500 && speed <= 502 ? "SATA" : "SAS/SATA";
        }
    }
    return "Unknown";
}
