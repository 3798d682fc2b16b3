// SETSTATSDATACOLLECTION lets the controller count its requests, RESETSTATISTICSCOUNTERS starts the counts anew.
#include "cli/ZentFunction.h"

namespace {

struct SetStatisticDataCollection : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const bool on = words.choice({"DISABLE", "ENABLE"});
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.isStatisticDataCollectionEnabled() == on)
            already("Statistics data collection is already %s for controller %d.\n", on ? "enabled" : "disabled", controllerNumber);
        print("\n");
        return done(run.library->setStatisticDataCollectionMode(adapter.getAddr(), on));
    }
};

struct ResetStatisticsCounters : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(3, 4); // a word after the controller has no meaning
        Adapter& adapter = controller(itself);
        print("\n");
        return done(run.library->resetStatisticsCounters(adapter.getAddr()));
    }
};

} // namespace

extern const CommandRow setStatisticDataCollectionRow{
    "SETSTATSDATACOLLECTION",
    make<SetStatisticDataCollection>,
    " SETSTATSDATACOLLECTION  | toggles the controller statistics data collection modes\n",
    " Usage: SETSTATSDATACOLLECTION <Controller#> <STATSDATACOLLECTION mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Sets the Controller's statistics data collection setting\n"
    "\n"
    " Controller Statistics data collection modes: \n"
    "  Enable  - Enables Controller Statistics data collection\n"
    "  Disable - Disables Controller Statistics data collection\n",
    NeedsRaidMode,
    featAdapterStatsDataCollectionMode,
};

extern const CommandRow resetStatisticsCountersRow{
    "RESETSTATISTICSCOUNTERS",
    make<ResetStatisticsCounters>,
    " RESETSTATISTICSCOUNTERS | resets the controller statistics counters\n",
    " Usage: RESETSTATISTICSCOUNTERS<Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Resets the Controller's statistics counters\n"
    "\n",
    Plain,
    featAdapterStatsResetCounters,
};
