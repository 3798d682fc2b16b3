// SETCONFIG takes away all that is configured on a controller. BACKUP saves it as the controller itself keeps it, RESTORE puts that back.
#include <string>

#include "RaidLib/Reset.h"
#include "RaidModel/Interface/Array.h"
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Texts.h"
#include "storlib/util/Buffer.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/Progress.h"

namespace {

constexpr std::uint32_t configurationSize = 0x20000;

struct Reset : ZentFunction {
    using ZentFunction::ZentFunction;

protected:
    void confirmLoss() {
        confirm("WARNING: All data and partitions on all configured logical devices will be lost!\nDo you wish to continue?\n");
    }

    // By one of the library's functions, which replace the snapshot.
    void clear(Ret (&remove)(StorLibPlugin&, Addr)) {
        const Ret result = remove(*run.library, controller().getAddr());
        present();
        if (result.getReturn() != retSuccess) throw Stop{done(result)};
    }

    Adapter& present() {
        if (Adapter* adapter = find<Adapter>(Addr(controllerNumber - 1))) return *adapter;
        print("Unable to finish configuration reset!\n");
        throw Stop{cmdFailed};
    }
};

struct SetConfig : Reset {
    using Reset::Reset;

    int execute(Words& words) override {
        words.choice({"DEFAULT"});
        words.end();
        confirmLoss();

        clear(resetConfiguration);
        run.library->getSystemConfig();
        Adapter& cleared = present();
        bool discarded = true;
        if (isPreserved(cleared))
            for (PreservedLogicalDrive* section : each<PreservedLogicalDrive>(&cleared, true)) {
                run.out.cut(0);
                discarded = clearPreservedCache(run.out, *section) && discarded;
            }
        return discarded ? done(readResult(cleared)) : cmdFailed;
    }
};

struct Backup : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::string file = words.word();
        words.end();

        if (!isGoodConfiguration()) refuse("The current configuration is not optimal.\n");
        Buffer configuration(configurationSize);
        const Ret result = run.library->getControllerConfiguration(controller().getAddr(), configuration);
        if (result.getReturn() != retSuccess) return done(result);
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
    bool isGoodConfiguration() {
        print("\n");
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
        for (const LogicalDrive* drive : each<LogicalDrive>(adapter, false)) {
            if (drive->getState() == logicalOptimal) continue;
            print("Logical device %d status: %s.\n", drive->getLogicalDriveID(), getLogicalState(drive->getState(), drive->getSubState()));
            good = false;
        }
        for (const PhysicalDevice* device : each<PhysicalDevice>(adapter, false)) {
            if (device->isMissing() || (device->getState() != driveFailed && device->getState() != driveUnsupported)) continue;
            print("Physical device %u,%u status: %s.\n", device->getChannelID(), device->getDeviceID(),
                  getPhysicalState(device->getState()));
            good = false;
        }
        return good;
    }
};

struct Restore : Reset {
    using Reset::Reset;

    int execute(Words& words) override {
        const std::string file = words.word();
        words.end();

        confirmLoss();
        std::string bytes;
        if (HostFile::read(file, bytes)) {
            print("Cannot open \"%s\"\n", file.c_str());
            return cmdFailed;
        }
        if (bytes.size() < configurationSize) {
            print("Unable to read the configuration from \"%s\"\n", file.c_str());
            return cmdFailed;
        }
        const Addr address = controller().getAddr();
        Buffer present(configurationSize); // a controller that cannot tell its configuration cannot take one either
        if (const Ret asked = run.library->getControllerConfiguration(address, present); asked.getReturn() != retSuccess)
            return done(asked);

        abortTasks(address);
        clear(removeConfiguration);
        const Buffer saved(configurationSize, reinterpret_cast<const unsigned char*>(bytes.data()));
        const Ret result = run.library->setControllerConfiguration(address, configurationFromFile, saved);
        if (result.getReturn() == retSuccess)
            print("Configuration restored.\nThe system must be rebooted for the restored configuration to take effect.\n");
        return done(result);
    }

private:
    void abortTasks(const Addr& address) {
        ProgressCollection tasks;
        run.library->getTasks(address, tasks);
        for (const Progress& task : tasks.getCollection()) run.library->abortTask(address, static_cast<std::uint32_t>(task.getTaskID()));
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
    NeedsAll,
};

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
    Hidden | NeedsAll,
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
    Hidden | NeedsAll,
};
