// RESCAN lets the controller look for new and removed drives.
#include <string>

#include "cli/ZentFunction.h"

namespace {

// A rescan is started, or with "status" its state is told from the adapter's `rescanMarker`.
// Without an option the command acts as for "force". Only the beginning of the option is compared,
// so "status" with more letters behind it passes too. A new rescan is refused while the marker
// equals `rescanRunning`.
struct Rescan : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::string option = words.more() ? words.word() : "force"; // which is what happens without an option
        const bool status = option.starts_with("status");
        if (!status && !option.starts_with("force")) throw Stop{cmdInvalidArguments};
        words.end();

        Adapter& adapter = controller(itself);
        if (status) {
            // Zero prints "not in progress", other values up to `rescanRunning` print "in
            // progress", and above that no line appears.
            if (adapter.rescanMarker <= rescanRunning) print("Rescan is %sin progress.\n", adapter.rescanMarker ? "" : "not ");
            need(allToSucceed);
            return cmdCompleted;
        }
        if (adapter.rescanMarker == rescanRunning) refuse("\n A rescan is already in progress. ");
        finishInAnyCase(); // the host's disks stand still meanwhile
        print(" Rescan started in the background and can take upto 10 mins to complete.\n");
        return done(run.library->syncRescan(adapter.getAddr()));
    }
};

} // namespace

extern const CommandRow rescanRow{
    "RESCAN",
    make<Rescan>,
    " RESCAN                  | checks for new or removed drives\n",
    " Usage: RESCAN <Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Scan for any change in available drives.\n",
};
