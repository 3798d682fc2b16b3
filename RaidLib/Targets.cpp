/*
 * Turns the tree of a controller into lines of text, sorted by address, so that two snapshots can
 * be compared place by place. Each line begins with the controller's identity, which makes another
 * controller at the same address show up as a difference.
 */
#include "RaidLib/Targets.h"

#include <cstdint>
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
    // Several chunks of a drive may serve one logical drive; the set counts it once. Chunks
    // without a consumer are skipped.
    for (const Chunk* chunk : drive.chunks)
        if (const LogicalDrive* user = chunk->getConsumer()) users.insert(user->getUniqueID());
    return users;
}

} // namespace

std::string identityOf(const Adapter& controller) {
    const std::string serial = controller.getSerialNumString();
    // A serial number of "0" counts as none. The "#" keeps adapter 3, as "#3", apart from a
    // controller whose serial number is "3".
    return serial.empty() || serial == "0" ? "#" + std::to_string(controller.getAdapterID()) : serial;
}

bool isSame(const Adapter& known, const Adapter& present) { return identityOf(known) == identityOf(present); }

Arrangement arrangementOf(Adapter& controller, const std::set<Addr>& named) {
    const std::string identity = identityOf(controller);
    Arrangement places;
    places[controller.getAddr()].add(identity);
    for (const LogicalDrive* drive : each<LogicalDrive>(&controller)) {
        places[drive->getAddr()].add(identity, drive->getUniqueID());
        if (drive->isMounted()) places[mountOf(drive->getAddr())].add(identity, "mounted");
    }
    for (const HardDrive* drive : each<HardDrive>(&controller)) {
        Facts& facts = places[drive->getAddr()];
        facts.add(identity, drive->getSerialNumber());
        if (drive->isJBOD()) facts.add(identity, "JBOD");
        // Both sides of a comparison need the same `named`, or this line would differ without any
        // change.
        if (named.contains(drive->getAddr())) facts.add(identity, "spare", drive->getSpareType());
        for (const std::uint32_t user : usersOf(*drive)) facts.add(identity, "used by", user);
    }
    return places;
}

Addr mountOf(Addr logicalDrive) {
    logicalDrive.setItemID(0);
    return logicalDrive;
}
