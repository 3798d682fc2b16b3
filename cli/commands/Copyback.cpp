// COPYBACK keeps drives in their slot order after rebuilds.
#include "cli/ZentFunction.h"

namespace {

struct Copyback : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const bool on = words.choice({"off", "on"});
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featCopyBack) != 1) refuse("Command not supported for this controller\n");
        needRaidConnector(adapter);
        if (adapter.knows(untoldCopyBack) && adapter.IsCopyBackEnabled() == on)
            already("Copy back is already turned %s.\n", on ? "On" : "Off");
        return done(run.library->setCopyBack(adapter.getAddr(), on));
    }
};

} // namespace

extern const CommandRow copybackRow{
    "COPYBACK",
    make<Copyback>,
    " COPYBACK                | toggles controller copy back mode\n",
    " Usage: COPYBACK <Controller#> <on|off> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the controller copy back mode, which attempts\n"
    " to keep drives in the original slot order after rebuilds\n"
    "\n"
    "    on  : Turns copyback mode on.\n"
    "    off : Turns copyback mode off.\n",
    NeedsRaidMode,
};
