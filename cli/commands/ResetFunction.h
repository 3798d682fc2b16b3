// What SETCONFIG and RESTORE share: both begin by taking away all that is configured on a controller.
#pragma once

#include "cli/ZentFunction.h"

class ResetFunction : public ZentFunction {
public:
    using ZentFunction::ZentFunction;

protected:
    void confirmLoss();
    // The functions of the library. Each replaces the snapshot, and the command fails when the controller is gone from it.
    Ret removeConfiguration(Adapter& adapter);
    Ret resetConfiguration(Adapter& adapter);
    Adapter& refreshed(const Addr& address); // the controller in a new snapshot; the command fails when it is gone

private:
    Ret call(Ret (&reset)(StorLibPlugin&, const Addr&), Addr controller);
    Adapter& present(const Addr& address);
};
