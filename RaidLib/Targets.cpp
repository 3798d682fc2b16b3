#include "RaidLib/Targets.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <set>
#include <string>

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

std::set<std::string> arrangementOf(Adapter& controller) {
    std::set<std::string> lines;
    const auto add = [&](const char* kind, std::initializer_list<std::uint32_t> numbers, const std::string& name) {
        std::string line = identityOf(controller) + kind;
        for (const std::uint32_t number : numbers) line += std::to_string(number) + ",";
        lines.insert(line + name);
    };
    add("", {}, "");
    for (const LogicalDrive* drive : each<LogicalDrive>(&controller, false))
        add(" logical ", {drive->getLogicalDriveID(), drive->getUniqueID()}, "");
    for (const HardDrive* drive : each<HardDrive>(&controller, false)) {
        add(" hard ", {drive->getChannelID(), drive->getDeviceID()}, drive->getSerialNumber());
        for (const std::uint32_t user : usersOf(*drive)) add(" used ", {drive->getChannelID(), drive->getDeviceID(), user}, "");
    }
    return lines;
}
