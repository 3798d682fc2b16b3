#include "cli/commands/ResetFunction.h"

#include "RaidLib/Reset.h"

void ResetFunction::confirmLoss() {
    confirm("WARNING: All data and partitions on all configured logical devices will be lost!\nDo you wish to continue?\n");
}

Ret ResetFunction::removeConfiguration(Adapter& adapter) { return call(::removeConfiguration, adapter.getAddr()); }
Ret ResetFunction::resetConfiguration(Adapter& adapter) { return call(::resetConfiguration, adapter.getAddr()); }

Ret ResetFunction::call(Ret (&reset)(StorLibPlugin&, const Addr&), const Addr controller) {
    const Ret result = reset(*run.library, controller);
    present(controller);
    return result;
}

Adapter& ResetFunction::refreshed(const Addr& address) {
    run.library->getSystemConfig();
    return present(address);
}

Adapter& ResetFunction::present(const Addr& address) {
    if (Adapter* adapter = find<Adapter>(address)) return *adapter;
    print("Unable to finish configuration reset!\n");
    throw Stop{cmdFailed};
}
