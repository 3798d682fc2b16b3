// SETBIOSPARAMS changes what the controller does while the host starts.
#include <algorithm>

#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

struct SetBiosParams : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(4);
        Adapter& adapter = controller(itself);
        const std::size_t parameter =
            words.choice({"RUNTIMEBIOS", "ARRAYBBSSUPPORT", "DISPLAYPDONPOST", "BACKPLANEMODE", "BIOSHALTONMISSINGDRIVECOUNT"});
        const bool on = parameter < biosBackplaneMode && words.choice({"Disable", "Enable"});
        const int number = parameter < biosBackplaneMode ? 0 : static_cast<int>(std::min(words.number(), 256U));
        if (parameter == biosBackplaneMode && number != backplaneIBPI && number != backplaneSGPIO && number != backplaneDisabled)
            throw Stop{cmdInvalidArguments};
        if (parameter == biosHaltOnMissingDrives && (number < 1 || number > 255)) throw Stop{cmdInvalidArguments};

        if (!adapter.getFeature(featCtrlASettings)) refuse("Setting the BIOS parameters in not supported on this controller.\n");
        const bool current[] = {adapter.IsRuntimeBIOSEnabled(), adapter.IsArrayBBSSupportEnabled(),
                                adapter.IsPhysicalDrivesDisplayedDuringPOSTEnabled()};
        if (parameter < biosBackplaneMode && current[parameter] == on)
            already("Setting is already %s for controller %d.\n", on ? "enabled" : "disabled", controllerNumber);
        if (parameter == biosBackplaneMode && adapter.getBackPlaneMode() == number)
            already("The backplane mode is already in %s mode.\n", getBackplaneModeString(number));
        if (parameter == biosHaltOnMissingDrives && adapter.getBiosHaltMissingDriveCount() == number)
            already("The number of drives for halting BIOS is already set to %d.\n", number);
        confirm();
        const Ret ret = adapter.invokeSetBiosParamsCommand(static_cast<EnumSetBiosParamsCommand>(parameter), on, number);
        if (ret.getReturn() == retSuccess && parameter == biosBackplaneMode)
            print("You must restart the system for new backplane mode to take effect.\n");
        return done(ret);
    }
};

} // namespace

extern const CommandRow setBiosParamsRow{
    "SETBIOSPARAMS",
    make<SetBiosParams>,
    " SETBIOSPARAMS           | changes adapter BIOS settings\n",
    " Usage: SETBIOSPARAMS <Controller#> BIOSHALTONMISSINGDRIVECOUNT <count> \n"
    " Usage: SETBIOSPARAMS <Controller#> DISPLAYPDONPOST [enable| disable]  \n"
    " Usage: SETBIOSPARAMS <Controller#> RUNTIMEBIOS [enable| disable]  \n"
    " Usage: SETBIOSPARAMS <Controller#> ARRAYBBSSUPPORT [enable| disable]  \n"
    " Usage: SETBIOSPARAMS <Controller#> BACKPLANEMODE <mode>  \n"
    " Changes controller's BIOS settings.\n"
    " BIOSHALTONMISSINGDRIVECOUNT - Changes the controller's BIOS halt due to missing drives setting.\n"
    "                Count : The value should be between 1 and 255.\n"
    "\n"
    " DISPLAYPDONPOST             - Changes the controller's Physical Drive display in BIOS setting.\n"
    "                Modes : Enable  - Enables Physical Drives Displayed\n"
    "                        Disable - Disables Physical Drives Displayed\n"
    "\n"
    " RUNTIMEBIOS                 - Changes the controller's Runtime BIOS setting.\n"
    "                Modes : Enable  - Enables Runtime BIOS\n"
    "                        Disable - Disables Runtime BIOS\n"
    "\n"
    " ARRAYBBSSUPPORT             - Changes the controller's Array BBS setting.\n"
    "                Modes : Enable  - Enables Array based BBS\n"
    "                        Disable - Disables Array based BBS\n"
    "\n"
    " BACKPLANEMODE               - Changes the backplane mode on the controller\n"
    "                Modes : 0 - IBPI\n"
    "                        1 - SGPIO\n"
    "                        3 - Disabled\n",
};
