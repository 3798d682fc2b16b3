// SETMONITORLOGSEVERITY chooses what the controller writes into its monitor log.
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

// Sets the level up to which the controller writes events to its monitor log. The typed number has
// to pass two limits, first the highest level this program knows and then the highest one the
// controller reports for itself. The first needs no controller and so comes before it is fetched.
// A level that is already set is answered before the second limit is looked at.
struct SetMonitorLogSeverity : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t typed = words.number();
        if (typed > historyLogLevelDebug)
            invalid("The monitor log severity cannot be greater than %s (%d) level.\n", getHistBufferSevLevelString(historyLogLevelDebug),
                    historyLogLevelDebug);
        // The cast relies on the check above, which keeps numbers beyond the last level out of the
        // enum.
        const auto level = static_cast<EnumHistoryBufferLogSevLevel>(typed);

        Adapter& adapter = controller(itself);
        if (adapter.getMonitorLogSeverityLevel() == level)
            already("\nThe monitor log severity level is already in the %s (%d) level.\n", getHistBufferSevLevelString(level), level);
        // This limit can be lower than the first. If the controller reports 5, a typed 6 passes
        // the first check and is refused here, while 8 never gets this far.
        const int most = adapter.getMaxCompiledMonitorLogSeverityLevel();
        if (level > most)
            refuse("\nThe monitor log severity level cannot be greater than %s (%d) level.\n", getHistBufferSevLevelString(most), most);
        return done(run.library->setMonitorLogSeverityLevel(adapter.getAddr(), level));
    }
};

} // namespace

extern const CommandRow setMonitorLogSeverityRow{
    "SETMONITORLOGSEVERITY",
    make<SetMonitorLogSeverity>,
    " SETMONITORLOGSEVERITY          | sets the controller's monitor log severity level\n",
    " Usage: SETMONITORLOGSEVERITY <Controller#> <Severity Level#>\n"
    " ===================================================================================\n"
    "\n"
    " Sets the controller's monitor log severity level.\n"
    " Once set, the controller will log events upto the desired severity level\n"
    "\n"
    " Severity Level: 0. Emergency\n"
    "                 1. Alert\n"
    "                 2. Critical\n"
    "                 3. Error\n"
    "                 4. Warning\n"
    "                 5. Notice\n"
    "                 6. Information\n"
    "                 7. Debug\n"
    "\n"
    " Example: To set the severity level to ALERT use the following command:\n"
    "          QORCONF SETMONITORLOGSEVERITY <Controller#> 1\n",
    Hidden,
    featSmartHistoryLog,
};
