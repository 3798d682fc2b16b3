// SETPHY limits the speed of SAS connections.
#include "cli/ZentFunction.h"

namespace {

// Sets one limit for the SAS phy link rate of the whole controller. The rate is typed as 6 or 12,
// turned into the library's enum value and sent only if it differs from the one in force.
struct SetPhy : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.choice({"MAXSASPHYLINKRATE"});
        // choice gives a position, not the number typed: \"6\" is position 0 and \"12\" is
        // position 1. The order of the list therefore decides the rate.
        const EnumGlobalMaxSASPhyLinkRate rate = words.choice({"6", "12"}) == 0 ? linkRate6Gbit : linkRate12Gbit;
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.getGlobalMaxSASPhyLinkRate() == rate) already("New max SAS Phy link rate is the same as old.\n");
        return done(run.library->setGlobalMaxSASPhyLinkRate(adapter.getAddr(), rate));
    }
};

} // namespace

extern const CommandRow setPhyRow{
    "SETPHY",
    make<SetPhy>,
    " SETPHY                  | reconfigures the phy settings\n",
    "Usage: SETPHY <Controller#> MAXSASPHYLINKRATE <MaxSASPhylinkrate#> [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Redefines the maximum connection speed for SAS devices .The value is 6 for 6GB/s and 12 for 12GB/s\n"
    "\n"
    "    MaxSASPhylinkrate# : connection speed to be set \n",
    Plain,
    featGlobalMaxSASPhyLinkRate,
};
