// SETNCQ switches the command queues of SATA drives.
#include "cli/ZentFunction.h"

namespace {

// Turns native command queuing for SATA drives on or off for a whole controller. The setting is
// compared with the present one first, and the warning about the power cycle is printed only when
// a change is really sent.
struct SetNCQ : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        // choice gives the position of the matched word, so DISABLE has to stay first to mean
        // false and ENABLE second to mean true.
        const bool on = words.choice({"DISABLE", "ENABLE"});
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.isSataNCQEnabled() == on)
            already("NCQ is already %s for controller %d.\n", on ? "enabled" : "disabled", controllerNumber);
        print("\nWARNING : NCQ setting changes will be reflected only after next power cycle.\n");
        return done(run.library->setSataNCQ(adapter.getAddr(), on));
    }
};

} // namespace

extern const CommandRow setNCQRow{
    "SETNCQ",
    make<SetNCQ>,
    " SETNCQ                  | toggles the controller NCQ status\n",
    " Usage: SETNCQ <Controller#> <NCQ mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Sets the controller's Native Command Queuing setting\n"
    "\n"
    "    NCQ modes: Enable  - Enables NCQ\n"
    "               Disable - Disables NCQ\n",
    NeedsRaidMode,
};
