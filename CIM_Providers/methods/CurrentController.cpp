// A controller's present state, held against what clients know of it.
#include "CIM_Providers/methods/CurrentController.h"

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/Shown.h"

void needAsShown(const Addr& target) {
    if (!Shown::getInstance().isAnother(target)) return;
    WyxLogMsg(logError, "[OXUIF] The target is another one than clients were shown");
    throw FSAIF_INVALID_OBJECT_REF;
}

CurrentController::CurrentController(std::uint32_t controller, bool (*suffices)(const Adapter&)) : m_trial(library()) {
    if (!m_trial.take([&] { return library().getSystemConfigForSingleAdapter(controller); }, suffices)) {
        WyxLogMsg(logError, "[OXUIF] Failed to read the configuration of controller %u", controller);
        throw FSAIF_FW_FAILURE;
    }
    Shown::getInstance().begin(library().getSystem());
    needAsShown(Addr(controller));
}

void CurrentController::needSame(const _vdiskIdf& drive) const { needAsShown(addressOf(drive)); }
void CurrentController::needSame(const _pdiskIdf& disk) const { needAsShown(addressOf(disk)); }
