// BACKUPUNIT resets the unit that keeps the cache through a power failure.
#include "cli/ZentFunction.h"

namespace {

struct BackupUnit : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.choice({"RESET"});
        words.end();

        Adapter& adapter = controller(itself);
        const Ret ret = adapter.invokeCPLDCommand(cpldGreenBackup, uartOn);
        if (ret.getReturn() == retSuccess) print("\nWARNING: You must restart the system for backup unit changes to take effect.\n");
        return done(ret);
    }
};

} // namespace

extern const CommandRow backupUnitRow{
    "BACKUPUNIT",
    make<BackupUnit>,
    " BACKUPUNIT              | Operations for Backup unit\n",
    " Usage: BACKUPUNIT <Controller#>  RESET [nologs]\n"
    " ===================================================================================\n"
    "\n"
    "  RESET:  Resets the backup unit.\n",
    Plain,
    featGreenBackupCommand,
};
