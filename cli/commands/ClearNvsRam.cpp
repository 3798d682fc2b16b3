// CLEARNVSRAM clears the controller's own memory of its SAS layout.
#include "cli/ZentFunction.h"

namespace {

struct ClearNvsRam : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.end();
        return done(run.library->clearControllerNvsRam(controller(itself).getAddr()));
    }
};

} // namespace

extern const CommandRow clearNvsRamRow{
    "CLEARNVSRAM",
    make<ClearNvsRam>,
    " CLEARNVSRAM             | clears the SAS NVSRAM layout for the controller\n",
    " Usage: CLEARNVSRAM <Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Clears the SAS NVSRAM layout.\n"
    "\n"
    "    Controller# : The controller to which the clear will be applied\n",
    Hidden,
};
