// SETCONFIG takes away all that is configured on a controller.
#include "RaidLib/Reset.h"
#include "RaidModel/Interface/Array.h"
#include "cli/commands/ResetFunction.h"
#include "cli/commands/Shared.h"

namespace {

struct SetConfig : ResetFunction {
    using ResetFunction::ResetFunction;

    int execute(Words& words) override {
        words.choice({"DEFAULT"});
        words.end();
        confirmLoss();

        clear(resetConfiguration);
        run.library->getSystemConfig();
        Adapter& cleared = present();
        bool discarded = true;
        if (isPreserved(cleared))
            for (PreservedLogicalDrive* section : each<PreservedLogicalDrive>(&cleared, true)) {
                run.out.cut(0); // callers get back the line of the last one only, as if each had been asked about
                discarded = clearPreservedCache(run.out, *section) && discarded;
            }
        need(allToSucceed);
        return discarded ? cmdCompleted : cmdFailed;
    }
};

} // namespace

extern const CommandRow setConfigRow{
    "SETCONFIG",
    make<SetConfig>,
    " SETCONFIG               | restores the default configuration\n",
    " Usage: SETCONFIG <Controller#> DEFAULT [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Resets the controller's configuration.  Logical devices\n"
    " are deleted, and hard drives are reset to the ready state.\n"
    "    noprompt : Don't prompt for confirmation.\n",
};
