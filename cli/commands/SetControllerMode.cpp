// SETCONTROLLERMODE chooses how a controller presents its drives to the host.
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

// Switches the whole controller to one functional mode, after checking what can be known
// beforehand. The typed number is checked against the highest mode, then features, the current
// mode and the count of logical devices are looked at before the library is called. Obstacles that
// the library finds itself come back as return codes, which explained turns into messages naming
// the requested mode.
struct SetFunctionalMode : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t typed = words.number();
        // The range is checked on the unsigned number before the cast, so that no value beyond the
        // last mode gets into the enum.
        if (typed > modeSimpleVolume) throw Stop{cmdInvalidArguments};
        words.end();
        const auto mode = static_cast<EnumFunctionalMode>(typed);
        const std::string text = formatted("%s Mode", getStringForAdapterMode(mode));
        // name points into text, which therefore has to stay alive and unchanged until explained
        // has returned.
        const char* name = text.c_str();

        Adapter& adapter = controller(); // drives and spares stand in the way of some modes
        if (adapter.getFeature(featVantixSupport) == 1) refuse("The requested feature is not enabled on this controller.\n");
        needFeature(adapter, featHBAMode);
        const int current = adapter.getFunctionalMode();
        if (mode == current) already("Controller %d is already configured for %s.\n", controllerNumber, name);
        if (mode == modeSimpleVolume) needFeature(adapter, featSimpleVolumeMode);
        // Only a move from a volume mode to one of the two RAID modes can leave too many logical
        // devices. By the usage numbers, 4 to 0 or 1 to 3 is checked, while 4 to 2 is not.
        const bool fewer = adapter.getFeature(featSimpleVolumeMode) && (current == modeSimpleVolume || current == modeAutoVolume) &&
                           (mode == modeRaidExposeRaw || mode == modeRaidHideRaw);
        const std::uint32_t most = adapter.getMaxTopLevelLogicalDrives();
        // Exactly the maximum is still accepted: with a limit of 64, 64 devices pass and 65 are
        // refused.
        if (fewer && each<LogicalDrive>(&adapter).size() > most)
            refuse(
                "More than (%d) logical devices detected. (%s) supports only the maximum of (%d) logical devices. Please make sure you "
                "have only the maximum of (%d) logical devices to continue the mode change\n",
                most, name, most, most);
        return explained(run.library->setFunctionalMode(adapter.getAddr(), mode), name);
    }

private:
    // Tells what stands in the way of the mode of this name.
    int explained(const Ret& ret, const char* name) {
        // The cases need no break because refuse does not return. A new case that merely prints
        // would fall into the next one.
        switch (ret.getReturn()) {
            case retModeDrivesExist:
                refuse(
                    "Controller mode change to HBA mode has failed.Switching to HBA mode requires that there are no "
                    "logicaldrives configured and all drives are to be uninitialized. \n");
            case retModeSparesExist:
                refuse("Hot spare(s) detected!. %s doesn't support hot spares. Please delete the existing hot spare(s) and try again.\n",
                       name);
            case retModeTesselExists:
                refuse(
                    "Tessel container detected!. %s doesn't support Tessel container. Please delete the existing Tessel container and try "
                    "again.\n",
                    name);
            case retModeRaidExists:
                refuse(
                    "Raid logical device (s) detected!. %s doesn't support Raid logical device(s). Please delete the existing Raid logical "
                    "devices(s) and try again.\n",
                    name);
            default:
                // Success arrives here as well, along with each failure that has no text of its
                // own above.
                return done(ret);
        }
    }
};

} // namespace

extern const CommandRow setFunctionalModeRow{
    "SETCONTROLLERMODE",
    make<SetFunctionalMode>,
    " SETCONTROLLERMODE       | changes Controller mode settings\n",
    " Usage: SETCONTROLLERMODE <Controller#> <Controller Mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Change a controller's mode.\n"
    "\n"
    "    Controller Modes  : 0  - RAID: Expose RAW\n"
    "                      : 1  - Auto Volume Mode\n"
    "                      : 2  - HBA Mode\n"
    "                      : 3  - RAID: Hide RAW\n"
    "                      : 4  - Simple Volume Mode\n",
};
