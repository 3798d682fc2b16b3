// A controller's present state, held against what the provider knew of it.
#include "CIM_Providers/methods/CurrentController.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "CIM_Providers/cache/CallLibrary.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"

namespace {

StorLibPlugin& library() { return QorRIRInterface::getInstance().getStorLibPlugin(); }

std::set<std::uint32_t> usersOf(const HardDrive& drive) {
    std::set<std::uint32_t> users;
    for (const Chunk* chunk : drive.chunks)
        if (const LogicalDrive* user = chunk->getConsumer()) users.insert(user->getUniqueID());
    return users;
}

} // namespace

template <class Object, class Same>
void CurrentController::compare(const Addr& address, Same same) const {
    const auto* known = m_trial.earlier() ? dynamic_cast<Object*>(m_trial.earlier()->getObject(address)) : nullptr;
    const auto* present = dynamic_cast<Object*>(QorRIRInterface::getInstance().getObject(address));
    if (!known || !present || same(*known, *present)) return;
    WyxLogMsg(2, "[OXUIF] The %s was changed by another process", Object::kClass.name);
    throw FSAIF_INVALID_OBJECT_REF;
}

CurrentController::CurrentController(std::uint32_t controller) : m_trial(library()) {
    if (!m_trial.take([&] { return library().getSystemConfigForSingleAdapter(controller); }, controller)) {
        WyxLogMsg(2, "[OXUIF] Failed to read the configuration of controller %u", controller);
        throw FSAIF_FW_FAILURE;
    }
    compare<Adapter>(Addr(controller), [](const Adapter& known, const Adapter& present) {
        return !std::strcmp(known.getSerialNumString(), present.getSerialNumString());
    });
}

void CurrentController::needSame(const _vdiskIdf& drive) const {
    compare<LogicalDrive>(addressOf(drive), [](const LogicalDrive& known, const LogicalDrive& present) {
        return known.getUniqueID() == present.getUniqueID();
    });
}

void CurrentController::needSame(const _pdiskIdf& disk) const {
    compare<HardDrive>(addressOf(disk), [](const HardDrive& known, const HardDrive& present) {
        return !std::strcmp(known.getSerialNumber(), present.getSerialNumber()) && std::ranges::includes(usersOf(known), usersOf(present));
    });
}
