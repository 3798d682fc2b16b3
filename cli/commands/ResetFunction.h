// What SETCONFIG and RESTORE share: both begin by taking away all that is configured on a controller.
#pragma once

#include "cli/ZentFunction.h"

class ResetFunction : public ZentFunction {
public:
    using ZentFunction::ZentFunction;

protected:
    void confirmLoss();
    // Deletes the logical devices and makes the drives ready, up to the first failure. Replaces the snapshot.
    Ret removeConfiguration(Adapter& adapter);
    Adapter& refreshed(const Addr& address); // the controller in a new snapshot; the command fails when it is gone

private:
    Ret makeReady(Adapter& adapter, HardDrive& drive);
};
