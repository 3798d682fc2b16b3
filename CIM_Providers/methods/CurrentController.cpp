// A controller's present state, held against what the provider knew of it.
#include "CIM_Providers/methods/CurrentController.h"

#include "CIM_Providers/cache/CallLibrary.h"
#include "RaidLib/Targets.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"

template <class Object>
void CurrentController::needSame(const Addr& address) const {
    const auto* known = m_trial.earlier() ? dynamic_cast<Object*>(m_trial.earlier()->getObject(address)) : nullptr;
    const auto* present = dynamic_cast<Object*>(QorRIRInterface::getInstance().getObject(address));
    if (!known || !present || isSame(*known, *present)) return;
    WyxLogMsg(2, "[OXUIF] The %s was changed by another process", Object::kClass.name);
    throw FSAIF_INVALID_OBJECT_REF;
}

CurrentController::CurrentController(std::uint32_t controller, bool (*suffices)(const Adapter&)) : m_trial(library()) {
    if (!m_trial.take([&] { return library().getSystemConfigForSingleAdapter(controller); }, suffices)) {
        WyxLogMsg(2, "[OXUIF] Failed to read the configuration of controller %u", controller);
        throw FSAIF_FW_FAILURE;
    }
    needSame<Adapter>(Addr(controller));
}

void CurrentController::needSame(const _vdiskIdf& drive) const { needSame<LogicalDrive>(addressOf(drive)); }
void CurrentController::needSame(const _pdiskIdf& disk) const { needSame<HardDrive>(addressOf(disk)); }
