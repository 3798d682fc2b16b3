// What SETCONFIG and RESTORE share: taking away all that is configured on a controller.
#pragma once

#include "RaidLib/Reset.h"
#include "cli/ZentFunction.h"

struct ResetFunction : ZentFunction {
    using ZentFunction::ZentFunction;

protected:
    void confirmLoss() {
        confirm("WARNING: All data and partitions on all configured logical devices will be lost!\nDo you wish to continue?\n");
    }

    // By one of the library's functions, which replace the snapshot.
    void clear(Ret (&remove)(StorLibPlugin&, Addr)) {
        const Ret result = remove(*run.library, controller().getAddr());
        present();
        if (result.getReturn() != retSuccess) throw Stop{done(result)};
    }

    Adapter& present() {
        if (Adapter* adapter = find<Adapter>(Addr(controllerNumber - 1))) return *adapter;
        print("Unable to finish configuration reset!\n");
        throw Stop{cmdFailed};
    }
};
