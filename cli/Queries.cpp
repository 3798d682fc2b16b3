/*
 * Answers questions about controllers and drives from the properties of the objects handed in.
 * hasTasks() is the one that keeps its answer, in Run, so later questions about the same
 * controller in one command line get the first reply. TesselWBCValidation() builds on GetTessel()
 * and names the first condition that is not met.
 */
#include "cli/Queries.h"

#include <algorithm>

#include "RaidModel/Interface/Adapter.h"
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

bool isSata(const PhysicalDevice& device) { return device.getInterfaceType() == channelSATA; }
bool isSas(const PhysicalDevice& device) { return device.getInterfaceType() == channelSAS; }
bool isAsleep(const HardDrive& drive) { return drive.getPMState() == driveReducedSpeed || drive.getPMState() == drivePoweredOff; }
bool isPreserved(const Adapter& adapter) {
    return adapter.getFeature(featDDRCachePreservation) == 1 && adapter.getDDRCacheState() == ddrCachePreserved;
}

bool hasTasks(Run& run, Adapter& adapter) {
    // Entered as busy before anybody asks. When getProgress() fails, that cautious answer stays
    // and is not asked for again.
    const auto [known, isNew] = run.busy.try_emplace(adapter.getAdapterID(), true);
    ProgressCollection tasks;
    if (isNew && adapter.getProgress(tasks).getReturn() == retSuccess) known->second = tasks.getProgressCount() != 0;
    return known->second;
}

bool initializeInVantixEnable(Adapter& adapter) {
    const auto usable = std::ranges::count_if(each<HardDrive>(&adapter), [](const HardDrive* drive) {
        return drive->getState() != driveFailed && drive->getState() != driveRaw;
    });
    // Without extended limits there is always room. With a limit of 8, seven usable drives leave
    // room and eight do not; failed and raw drives are not counted.
    return !adapter.getExtendedLimitVersion() || usable < adapter.getLimit(limitRaidCapableDrives);
}

bool controllerHasRAIDConnector(const Adapter& adapter) {
    // One connector in this mode is enough, provided that it is not in transit mode.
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
    // The order decides which reason is given: a device without redundancy is reported as such
    // even when it is not optimal either, since its state is looked at last.
    if (adapter.getFeature(featTessel3Supported) < 1) return tesselUnsupported;
    const LogicalDrive* tessel = GetTessel(adapter);
    if (!tessel) return tesselMissing;
    const int level = tessel->getRaidLevel();
    if (level != raidLevel1 && level != raidLevel1E && level != raidLevel5) return tesselNotRedundant;
    return tessel->getState() == logicalOptimal && tessel->getSubState() != subStateImpacted ? tesselReady : tesselNotOptimal;
}

bool hasFaultTolerance(int raidLevel, std::uint64_t paritySpace) {
    // Compares the numeric values of the levels, so the result depends on their order in the
    // enumeration: a level added between two bounds counts as fault tolerant. A RAID volume is
    // judged by its parity space instead, and 0 means none.
    const auto among = [&](int first, int last) { return raidLevel >= first && raidLevel <= last; };
    if (raidLevel == raidLevelRaidVolume) return paritySpace != 0;
    return among(raidLevel1, raidLevel5EE) || among(raidLevel10, raidLevel50) || among(raidLevel6, raidLevel60RS);
}
