// FAIRNESS: how a controller shares its time between short and long requests.
#include "Command/Qor/common/rir_types.h"
#include "cli/ZentFunction.h"
#include "cli/display/Show.h"

namespace {

struct Fairness : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        enum : std::size_t { show, setMode, setWeights };
        const std::size_t what = words.choice({"GETPARAMS", "SETMODE", "SETPARAMS"});
        const auto mode = static_cast<EnumFairnessMode>(what == setMode ? words.number() : 0);
        FairnessParamDetails weights; // those that are not named keep their values
        if (what == setWeights) loadWeights(words, weights);

        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featFairnessParamSupport) != 1)
            refuse("Fairness operations are not supported on controller %d.\n", controllerNumber);
        if (what != show) return done(what == setMode ? adapter.setFairnessMode(mode) : adapter.setFairnessParameters(weights));
        displayFairnessParameters(run, run.out, adapter);
        return cmdCompleted;
    }

private:
    static void loadWeights(Words& words, FairnessParamDetails& weights) {
        std::uint8_t* const fields[] = {&weights.readIo256KTo512K, &weights.writeIo256KTo512K, &weights.readIoAbove512K,
                                        &weights.writeIoAbove512K};
        do {
            std::uint8_t& field = *fields[words.choice({"IOREAD256KTO512K", "IOWRITE256KTO512K", "IOREADABOVE512K", "IOWRITEABOVE512K"})];
            field = static_cast<std::uint8_t>(words.number());
        } while (words.more());
    }
};

} // namespace

extern const CommandRow fairnessRow{
    "FAIRNESS",
    make<Fairness>,
    " FAIRNESS                       | modifies fairness modes and parameters on the controller\n",
    " Usage: FAIRNESS <Controller#> SETMODE <FairnessMode#>\n"
    " Usage: FAIRNESS <Controller#> GETPARAMS\n"
    " Usage: FAIRNESS <Controller#> SETPARAMS <Param1 ParamValue1> [Param2 ParamValue2]...\n"
    " ===================================================================================\n"
    "\n"
    " Modifies fairness modes and parameters on the controller\n"
    "\n"
    " FairnessMode# : 1. Disabled\n"
    "               : 2. Default\n"
    "\n"
    " Parameters    : IOREAD256KTO512K\n"
    "               : IOWRITE256KTO512K\n"
    "               : IOREADABOVE512K\n"
    "               : IOWRITEABOVE512K\n",
    Hidden,
};
