// CLEARNVSRAM clears the controller's own memory of its SAS layout.
#include "cli/ZentFunction.h"

namespace {

struct ClearNvsRam : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        words.end();
        return done(run.library->clearControllerNvsRam(controller(number).getAddr()));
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
