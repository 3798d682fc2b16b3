#include "RaidLib/Targets.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <set>
#include <string>
#include <tuple>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"

namespace {

std::set<std::uint32_t> usersOf(const HardDrive& drive) {
    std::set<std::uint32_t> users;
    for (const Chunk* chunk : drive.chunks)
        if (const LogicalDrive* user = chunk->getConsumer()) users.insert(user->getUniqueID());
    return users;
}

using HardDrives = std::set<std::tuple<std::uint32_t, std::uint32_t, std::string, std::set<std::uint32_t>>>;
using LogicalDrives = std::set<std::pair<std::uint32_t, std::uint32_t>>;

HardDrives hardDrivesOf(Adapter& adapter) {
    HardDrives found;
    for (const HardDrive* drive : each<HardDrive>(&adapter, false))
        found.emplace(drive->getChannelID(), drive->getDeviceID(), drive->getSerialNumber(), usersOf(*drive));
    return found;
}

LogicalDrives logicalDrivesOf(Adapter& adapter) {
    LogicalDrives found;
    for (const LogicalDrive* drive : each<LogicalDrive>(&adapter, false)) found.emplace(drive->getLogicalDriveID(), drive->getUniqueID());
    return found;
}

} // namespace

std::string identityOf(const Adapter& controller) {
    const std::string serial = controller.getSerialNumString();
    return serial.empty() || serial == "0" ? "#" + std::to_string(controller.getAdapterID()) : serial;
}

bool isSame(const Adapter& known, const Adapter& present) { return identityOf(known) == identityOf(present); }

bool isSame(const LogicalDrive& known, const LogicalDrive& present) { return known.getUniqueID() == present.getUniqueID(); }

bool isSame(const HardDrive& known, const HardDrive& present) {
    return !std::strcmp(known.getSerialNumber(), present.getSerialNumber()) && (known.isJBOD() || !present.isJBOD()) &&
           std::ranges::includes(usersOf(known), usersOf(present));
}

bool isArrangedAsBefore(Adapter& known, Adapter& present) {
    return isSame(known, present) && logicalDrivesOf(known) == logicalDrivesOf(present) && hardDrivesOf(known) == hardDrivesOf(present);
}
