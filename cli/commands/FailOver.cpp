// FAILOVER lets the controller replace a failed drive by itself, or not.
#include "cli/ZentFunction.h"

namespace {

struct FailOver : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const bool on = words.choice({"off", "on"});
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.knows(untoldFailover) && adapter.IsAutoFailoverEnabled() == on)
            already("Automatic Failover is already turned %s.\n", on ? "On" : "Off");
        return done(run.library->setAutoFailover(adapter.getAddr(), on));
    }
};

} // namespace

extern const CommandRow failOverRow{
    "FAILOVER",
    make<FailOver>,
    " FAILOVER                | toggles the controller automatic failover mode\n",
    " Usage: FAILOVER <Controller#> <on/off> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the Automatic Failover mode of the controller.\n"
    "\n"
    "    on  : Turns automatic failover on.\n"
    "    off : Turns automatic failover off.\n",
    NeedsRaidMode,
};
