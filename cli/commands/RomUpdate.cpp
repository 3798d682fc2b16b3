// ROMUPDATE, SEEPROM and CPLD update a controller, RESET restarts it.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "cli/Engine.h"
#include "cli/Failure.h"
#include "cli/HeldSignals.h"
#include "cli/ZentFunction.h"
#include "storlib/util/HostFile.h"

namespace {

class RomUpdate : public ZentFunction {
public:
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const bool all = words.take("All");
        if (!all) controllerNumber = words.number();
        const std::string baseName = words.word();
        while (words.more()) {
            if (words.take("newversion")) {
                newBuild = words.number();
            } else if (words.take("force")) {
                force = true;
            } else if (words.take("oneshot")) {
                oneShot = true;
            } else if (words.word() == "/SKip") {
                skip = true;
            } else {
                throw Stop{cmdInvalidArguments};
            }
        }
        if (run.debug) print("ROMUPDATE: file: %s\n", baseName.c_str());
        words.end();

        std::vector<std::uint32_t> candidates; // adapter numbers
        for (std::uint32_t i = 0; all && i < run.library->getNumAdapters(); ++i)
            if (Adapter* adapter = find<Adapter>(Addr(i)); adapter && canFlash(*adapter)) candidates.push_back(i);
        if (!all) {
            if (!canFlash(controller(itself))) throw Stop{cmdAborted};
            candidates.push_back(controllerNumber - 1);
        }
        if (candidates.empty()) refuse("No controllers have been selected for update.\n");
        const std::string image = findUfiFile(baseName);
        print("\n");
        confirm();
        finishInAnyCase();
        for (const std::uint32_t candidate : candidates) {
            if (run.signals && run.signals->endIsDue()) {
                print("Interrupted. Controller %u and those after it keep their firmware.\n", candidate + 1);
                return cmdAborted;
            }
            Adapter* adapter = find<Adapter>(Addr(candidate));
            adapter ? update(*adapter, image) : print("Controller %u does not answer any more.\n", candidate + 1);
            failed |= !adapter;
        }
        // A controller for which the image is not meant does not count as a failure beside one that took it.
        return failed ? cmdFlashFailed : updated ? cmdFlashed : notMeant ? cmdFlashUnfinished : cmdAborted;
    }

private:
    bool canFlash(Adapter& adapter) {
        const bool preserved = isPreserved(adapter);
        if (preserved)
            print("Controller %d cannot be flashed because the controller is in the preserved state.\n", adapter.getAdapterID() + 1);
        return !preserved;
    }

    // The first file of the image set: the name as typed, then all upper and all lower case behind its folder.
    std::string findUfiFile(const std::string& baseName) {
        constexpr std::string_view first = "01.ufi", ending = ".ufi";
        const std::string typed = baseName.find(first) == baseName.npos ? baseName + std::string(first) : baseName;
        const std::size_t folder = typed.find_last_of("/\\") + 1, end = std::max(folder, typed.size() - ending.size());
        const auto spelled = [&](std::string (*letters)(std::string)) {
            return typed.substr(0, folder) + letters(typed.substr(folder, end - folder)) + typed.substr(end);
        };
        for (const std::string& name : {typed, spelled(toUpper), spelled(toLower)}) {
            const int file = HostFile::open(HostFile::target(name), O_RDONLY);
            if (file < 0) continue;
            close(file);
            return name;
        }
        refuse("%s does not exist.\n", typed.c_str());
    }

    void update(Adapter& adapter, const std::string& image) {
        const std::uint32_t number = adapter.getAdapterID() + 1;
        if (newBuild && *newBuild < adapter.getBiosBuildNum() && !force) {
            print("Cannot flash controller %d with downlevel firmware.  Use 'force' to override.\n", number);
            return;
        }
        print("Updating %s %d firmware...", "controller", number);
        const std::string before = version(adapter.getBiosVersion(), adapter.getBiosBuildNum());
        const Ret result = run.library->upgradeControllerFirmware(adapter.getAddr(), image.c_str(), skip, oneShot);
        run.returnCodes = result; // each controller has an event of its own
        if (result.getReturn() == retSuccess) {
            updated = true;
            print("Succeeded\nA new software image has been applied to %s %d.\n", "controller", number);
            print("You must restart the system for firmware updates to take effect.\n");
        } else {
            const bool unfit = isUnfitImage(result);
            notMeant |= unfit;
            failed |= !unfit && result.getReturn() != retNotSupported;
            print("Failed\n%s\n", getErrorMessage(run, result).c_str());
        }
        print("\n");
        writeEventLogEntry(run, cmdLibraryResult,
                           "Update: BIOS, " + ("Old version: " + before).substr(0, 32) + ", " +
                               ("New version: " + versionNow(adapter.getAddr())).substr(0, 32));
    }

    static std::string version(const char* text, std::uint32_t build) {
        return build ? formatted("%s (%u)", text, build) : *text ? text : "Unknown";
    }

    // What the controller starts next time.
    std::string versionNow(const Addr& address) {
        takeSnapshot(run);
        const auto* adapter = find<QorAdapter>(address);
        if (!adapter) return "Unknown";
        if (const std::uint32_t staged = adapter->getStagedBuildNum()) return version(adapter->getStagedVersion(), staged);
        return version(adapter->getFirmwareBootVersion(), adapter->getFwBootBuildNum());
    }

    std::optional<std::uint32_t> newBuild;
    bool force = false, oneShot = false, skip = false;
    bool updated = false, notMeant = false, failed = false;
};

struct Reset : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.end();
        return done(run.library->resetController(controller(itself).getAddr()));
    }
};

struct Seeprom : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.choice({"UPDATE"});
        words.end();

        Adapter& adapter = controller(itself);
        if (!adapter.getFeature(featSeepromUpdateFeature)) return done(Ret(retNotSupported));
        confirm("WARNING: SEEPROM on the controller will be updated !\nDo you wish to continue?\n");
        return adapter.invokeCPLDCommand(cpldSeeprom, uartOn).getReturn() == retSuccess ? cmdCompleted : cmdFailed;
    }
};

struct Cpld : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const EnumCpldCommand command = words.choice({"FLASHUPDATE", "FORCERELOAD"}) ? cpldForceReload : cpldFlashUpdate;
        words.end();

        Adapter& adapter = controller(itself);
        if (!adapter.getFeature(featCpldUpdate)) return done(Ret(retNotSupported));
        if (command == cpldFlashUpdate) {
            print("WARNING: CPLD firmware will be updated on the controller from version %s to version %s !\n",
                  u64ToString(adapter.getCpldLoadVersion()).c_str(), u64ToString(adapter.getCpldFlashVersion()).c_str());
        } else {
            print("WARNING: CPLD firmware will be reloaded. Controller will not be accessible until next reboot !\n");
        }
        confirm("Do you wish to continue?\n");
        return adapter.invokeCPLDCommand(command, uartOn).getReturn() == retSuccess ? cmdCompleted : cmdFailed;
    }
};

} // namespace

extern const CommandRow romUpdateRow{
    "ROMUPDATE",
    make<RomUpdate>,
    " ROMUPDATE               | updates controller firmware\n",
    " Usage: ROMUPDATE <Controller#|all> <BaseName> [newversion <build#> [force]] [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Updates controller firmware.\n"
    "\n"
    "    Controller# : The controller to which the update will be applied\n"
    "    all         : Will apply the update to all controllers for which it is valid\n"
    "    BaseName    : If you have a set of controller ROM images\n"
    "                  this is the name of the ROM image basename\n"
    "                  or the fully qualified name\n"
    "    newverion   : optionally indicates presence of new firmware build number\n"
    "    build#      : specified build number of new firmware image\n"
    "                  mandatory if newversion parameter used\n"
    "    force       : optional parameter forces a downlevel firmware update\n"
    "                  only relevant if newversion parameter used\n"
    "    noprompt    : do not prompt for confirmation\n"
    "\n"
    "    Examples    : ... romupdate 1 qorfw\n"
    "                  ... romupdate 1 qorfw newversion 12345 force noprompt\n",
    ControllerLater,
};

extern const CommandRow resetRow{
    "RESET",
    make<Reset>,
    " RESET                   | resets a .ufi updated controller, avoiding required reboot\n",
    " Usage: RESET <Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Resets controller with updated firmware to avoid required reboot.\n",
    Hidden,
};

extern const CommandRow seepromRow{
    "SEEPROM",
    make<Seeprom>,
    " SEEPROM                 | updates the SEEPROM on the controller\n",
    " Usage: SEEPROM <Controller#> UPDATE [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Updates the SEEPROM on the controller \n"
    " Commands supported: UPDATE \n"
    "          noprompt : Don't prompt for confirmation.\n",
};

extern const CommandRow cpldRow{
    "CPLD",
    make<Cpld>,
    " CPLD                    | performs operations regarding CPLD\n",
    " Usage: CPLD <Controller#> FLASHUPDATE [noprompt] [nologs] \n"
    " Usage: CPLD <Controller#> FORCERELOAD [noprompt] [nologs] \n"
    " ===================================================================================\n"
    "\n"
    " Invokes Controllers's CPLD version related commands\n"
    " Commands supported: FLASHUPDATE \n"
    "                   : FORCERELOAD \n"
    "          noprompt : Don't prompt for confirmation.\n",
};
