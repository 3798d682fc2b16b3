// BACKUP saves what is configured on a controller as that itself keeps it, RESTORE puts it back.
#include <string>

#include "RaidLib/Reset.h"
#include "cli/commands/ResetFunction.h"
#include "cli/display/Texts.h"
#include "storlib/util/Buffer.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/Progress.h"

namespace {

// 131072 bytes, used for saving and restoring alike. Raising it would make RESTORE refuse files
// that were saved with the smaller size.
constexpr std::uint32_t configurationSize = 0x20000;

struct Backup : ZentFunction {
    using ZentFunction::ZentFunction;

    // The file comes last: it is not touched until the controller is found in order and has handed
    // over its configuration, so a failure before that leaves an existing file as it was.
    int execute(Words& words) override {
        const std::string file = words.word();
        words.end();

        if (!isGoodConfiguration()) refuse("The current configuration is not optimal.\n");
        Buffer configuration(configurationSize);
        const Ret result = run.library->getControllerConfiguration(controller().getAddr(), configuration);
        if (result.getReturn() != retSuccess) return done(result);
        // Asked apart from the writing, so that a path that cannot be used and a write that fails
        // get different messages. HostFile::replace returns 0 on success.
        if (!HostFile::canReplace(file)) {
            print("Cannot open \"%s\".\n", file.c_str());
            return cmdFailed;
        }
        if (HostFile::replace(file, {reinterpret_cast<const char*>(configuration.CPtr()), configuration.Size()})) {
            print("Unable to write the configuration to \"%s\".\n", file.c_str());
            return cmdFailed;
        }
        return cmdCompleted;
    }

private:
    // Prints its findings itself, and execute adds the refusal. A missing or silent controller
    // ends the check at once, while bad drives are collected to the end, so that one run names
    // them all.
    bool isGoodConfiguration() {
        print("\n");
        // 0 is caught before the subtraction, which would wrap around to the highest number.
        Adapter* adapter = controllerNumber ? find<Adapter>(Addr(controllerNumber - 1)) : nullptr;
        if (!adapter) {
            print("Invalid controller number.\n");
            return false;
        }
        if (!answers(*adapter)) {
            print("Controller %d status: %s.\n", controllerNumber, getAdapterStatus(adapter->getAdapterStatus()));
            return false;
        }
        bool good = true;
        for (const LogicalDrive* drive : each<LogicalDrive>(adapter)) {
            // Any state other than optimal counts against a logical device, whereas physical
            // devices are judged below by two states alone, failed and unsupported, and just if
            // they have a place.
            if (drive->getState() == logicalOptimal) continue;
            print("Logical device %d status: %s.\n", drive->getLogicalDriveID(), getLogicalState(drive->getState(), drive->getSubState()));
            good = false;
        }
        for (const PhysicalDevice* device : each<PhysicalDevice>(adapter)) {
            if (!device->hasPlace() || (device->getState() != driveFailed && device->getState() != driveUnsupported)) continue;
            print("Physical device %u,%u status: %s.\n", device->getChannelID(), device->getDeviceID(),
                  getPhysicalState(device->getState()));
            good = false;
        }
        return good;
    }
};

struct Restore : ResetFunction {
    using ResetFunction::ResetFunction;

    // The order matters: question, file, size, controller and a trial reading all come before the
    // first change, so a wrong file name or an unreadable controller leaves the present
    // configuration alone.
    int execute(Words& words) override {
        const std::string file = words.word();
        words.end();

        confirmLoss();
        std::string bytes;
        if (HostFile::read(file, bytes)) {
            print("Cannot open \"%s\"\n", file.c_str());
            return cmdFailed;
        }
        // Keeps the Buffer below from reading past the end of the text. A longer file is accepted,
        // and what follows the first 131072 bytes is ignored.
        if (bytes.size() < configurationSize) {
            print("Unable to read the configuration from \"%s\"\n", file.c_str());
            return cmdFailed;
        }
        // A copy of the address, which stays usable whatever becomes of the adapter object.
        // controller() also stops here if the controller could not be read completely.
        const Addr address = controller().getAddr();
        Buffer present(configurationSize); // a controller that cannot tell its configuration cannot take one either
        if (const Ret asked = run.library->getControllerConfiguration(address, present); asked.getReturn() != retSuccess)
            return done(asked);

        // The first step that changes anything: running tasks are aborted, then the old
        // configuration is cleared, then the saved one is set.
        abortTasks(address);
        clear(removeConfiguration);
        const Buffer saved(configurationSize, reinterpret_cast<const unsigned char*>(bytes.data()));
        const Ret result = run.library->setControllerConfiguration(address, configurationFromFile, saved);
        if (result.getReturn() == retSuccess)
            print("Configuration restored.\nThe system must be rebooted for the restored configuration to take effect.\n");
        // Reached on success and failure alike. The note about the reboot is printed on success
        // alone.
        return done(result);
    }

private:
    // Aborts the tasks one by one by their ids. With none the loop does nothing, and the restore
    // goes on whatever the calls return.
    void abortTasks(const Addr& address) {
        ProgressCollection tasks;
        run.library->getTasks(address, tasks);
        for (const Progress& task : tasks.getCollection()) run.library->abortTask(address, static_cast<std::uint32_t>(task.getTaskID()));
    }
};

} // namespace

// Neither this row nor the next asks for RAID mode or a feature, so controller() checks just that
// the controller exists and could be read.
extern const CommandRow backupRow{
    "BACKUP",
    make<Backup>,
    " BACKUP                  | saves the current configuration to a file\n",
    " Usage: BACKUP <Controller#> <File Name> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Save the controller's current configuration to a file.\n"
    "\n"
    "    File Name:  Name of the file to save the configuration to.\n",
    Hidden,
};

extern const CommandRow restoreRow{
    "RESTORE",
    make<Restore>,
    " RESTORE                 | restores a configuration from a saved file\n",
    " Usage: RESTORE <Controller#> <Filename> [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Restore the controller's configuration from the\n"
    " configuration in a file.  The current configuration\n"
    " will be deleted.  A reboot will be required for\n"
    " the configuration change to take effect.\n"
    "\n"
    "    Filename:  Name of the file to read the configuration from.\n"
    "    noprompt:  Don't prompt for confirmation.\n",
    Hidden,
};
