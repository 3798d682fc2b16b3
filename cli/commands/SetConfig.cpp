// SETCONFIG takes away all that is configured on a controller.
#include "RaidModel/Interface/Array.h"
#include "cli/commands/PreserveCache.h"
#include "cli/commands/ResetFunction.h"

namespace {

struct SetConfig : ResetFunction {
    using ResetFunction::ResetFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        words.choice({"DEFAULT"});
        words.end();
        confirmLoss();

        Adapter& adapter = controller(number);
        const Addr address = adapter.getAddr();
        if (const Ret ret = resetConfiguration(adapter); ret.getReturn() != retSuccess) return done(ret);
        Adapter& cleared = refreshed(address);
        return clearPreserved(cleared) ? done(readResult(cleared)) : cmdFailed;
    }

private:
    bool clearPreserved(Adapter& adapter) {
        if (!isPreserved(adapter)) return true;
        bool cleared = true;
        for (PreservedLogicalDrive* section : each<PreservedLogicalDrive>(&adapter, true)) {
            run.out.cut(0);
            cleared = clearPreservedCache(run.out, *section) && cleared;
        }
        return cleared;
    }
};

} // namespace

extern const CommandRow setConfigRow{
    "SETCONFIG",
    make<SetConfig>,
    " SETCONFIG               | restores the default configuration\n",
    " Usage: SETCONFIG <Controller#> DEFAULT [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Resets the controller's configuration.  Logical devices\n"
    " are deleted, and hard drives are reset to the ready state.\n"
    "    noprompt : Don't prompt for confirmation.\n",
    NeedsLogicalDrives,
};
