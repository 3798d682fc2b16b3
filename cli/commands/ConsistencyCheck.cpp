// CONSISTENCYCHECK checks logical devices in the background.
#include <optional>

#include "cli/ZentFunction.h"
#include "storlib/os/rir_status.h"

namespace {

struct DataScrub : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        enum : std::size_t { switchOff, switchOn, period };
        const std::size_t what = words.choice({"off", "on", "period"});
        std::optional<std::uint32_t> days;
        if (what == period) {
            days = words.number();
            if (*days < 10 || *days > 365)
                invalid("background consistency check period must be between %d and %d days inclusive.\n", 10, 365);
        }
        words.end();

        Adapter& adapter = controller(itself);
        notPreserved(adapter, "Consistency check is not allowed because the controller is in the preserved state.\n");
        if (days) return setPeriod(adapter, *days);
        const bool on = what == switchOn;
        if (adapter.knows(untoldScrub) && adapter.IsDataScrubbingActive() == on)
            already("The consistency check is already in %s state.\n", on ? "On" : "Off");
        return done(run.library->setDataScrubActive(adapter.getAddr(), on));
    }

private:
    int setPeriod(Adapter& adapter, std::uint32_t days) {
        if (adapter.IsDataScrubbingActive() && adapter.knows(untoldScrubRate) && adapter.getDataScrubRate() == days)
            already("Consistency check period already set to %d days.", days);
        print("Setting the period will automatically turn on background consistency check.\n");
        confirm();
        const Ret ret = run.library->setDataScrubActive(adapter.getAddr(), true);
        if (ret.getReturn() != retSuccess && ret.getAPIReturn() != RIR_STS_VERIFY_ALREADY_RUNNING) return done(ret);
        return done(run.library->setDataScrubRate(adapter.getAddr(), days));
    }
};

} // namespace

extern const CommandRow dataScrubRow{
    "CONSISTENCYCHECK",
    make<DataScrub>,
    " CONSISTENCYCHECK        | toggles the controller background consistency check mode\n",
    " Usage: CONSISTENCYCHECK <Controller#> <on|off|period <DAYS>> [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the background consistency check modes of the controller.\n"
    "\n"
    "    on            : Turns background consistency check on.\n"
    "    off           : Turns background consistency check off.\n"
    "    period <DAYS> : Number of days to complete background consistency check cycle.\n"
    "                    Minimum of 10 days (quick), maximum of 365 days (slow).\n"
    "                    Setting the period automatically turns on background consistency check.\n"
    "    noprompt      : Don't prompt for confirmation.\n",
    NeedsRaidMode,
};
