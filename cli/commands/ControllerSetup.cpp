// SETCONFIG, BOOTDEVICE, SETBIOSPARAMS and the two commands for the backplane interface.
#include <algorithm>
#include <string>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/Array.h"
#include "cli/commands/PreserveCache.h"
#include "cli/commands/ResetFunction.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"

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

struct BootDevice : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        Adapter& adapter = controller(words.number());
        switch (words.choice({"DISPLAYBOOTDEVICE", "LOGICALDRIVE", "DEVICE"})) {
            case 0:
                return show(adapter);
            case 1:
                return swap(adapter, words);
            default:
                return setDrive(adapter, words);
        }
    }

private:
    static bool bootsFrom(const Adapter& adapter, PhysicalDevice& device) {
        const int mode = adapter.getFunctionalMode(), type = device.getDeviceType();
        if (mode != modeRaidExposeRaw && mode != modeHBA) return false; // the host sees no drives
        if (isMissing(device) || type == deviceProcessor || type == deviceEnclosure) return false;
        if (device.getWWN0() == 0 && device.getWWN1() == 0) return false;
        device.updateWWN();
        return device.getWWN()[0] == '5' && same(device.getWWN(), adapter.getBootDeviceWWN());
    }

    // Without a boot drive the controller starts from its first logical device.
    int show(Adapter& adapter) {
        const auto devices = each<PhysicalDevice>(&adapter, true);
        bool shown = false;
        for (int i = 0; i < std::ssize(devices); ++i) {
            if (!bootsFrom(adapter, *devices[i])) continue;
            printPhysicalDevice(run, run.out, adapter, *devices[i], i);
            shown = true;
        }
        if (shown) return cmdCompleted;
        const auto logicalDrives = each<LogicalDrive>(&adapter, true);
        if (logicalDrives.empty())
            print("No Boot Device Configured \n");
        else
            printLogicalDrive(run, run.out, *logicalDrives.front());
        return cmdCompleted;
    }

    int swap(Adapter& adapter, Words& words) {
        const std::uint32_t number = words.number();
        words.end();
        const Addr& address = logicalDrive(adapter, number, Bound::TopLevel).getAddr();
        confirm();
        const Ret ret = run.library->containerSwapDrives(address);
        print("%s", ret.getReturn() == retSuccess ? "The logical device has been swapped.\n"
                                                    "You should verify the logical drive ordering using GETCONFIG.\n\n"
                                                  : "The logical device could not be swapped.\n");
        return ret.getReturn() == retSuccess ? cmdCompleted : cmdFailed;
    }

    int setDrive(Adapter& adapter, Words& words) {
        if (adapter.getFunctionalMode() == modeRaidHideRaw)
            refuse("Unable to specify Physical drive as boot device in RAID (Hide RAW) Mode.\n");
        std::string name(8, '\xff'); // no boot device
        if (words.take("CLEAR")) {
            words.end();
        } else {
            const DeviceId id{words.number(), words.number()};
            words.end();
            const HardDrive& drive = device<HardDrive>(at(adapter, id), "The device specified is not a hard drive.\n");
            if (drive.getState() != driveReady && drive.getState() != driveRaw)
                refuse("The device specified is not available as a bootable hard drive.\n");
            if (drive.getWWN0() == 0 && drive.getWWN1() == 0) throw Stop{cmdAborted};
            for (std::size_t i = 0; i < name.size(); ++i)
                name[i] = static_cast<char>((i < 4 ? drive.getWWN0() : drive.getWWN1()) >> i % 4 * 8);
        }
        confirm();
        return done(adapter.invokeSetBootDevice(name.data()));
    }
};

struct SetBiosParams : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(4);
        const std::uint32_t controllerNumber = words.number();
        Adapter& adapter = controller(controllerNumber);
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
            refuse("Setting is already %s for controller %d.\n", on ? "enabled" : "disabled", controllerNumber);
        if (parameter == biosBackplaneMode && adapter.getBackPlaneMode() == number)
            refuse("The backplane mode is already in %s mode.\n", getBackplaneModeString(number));
        if (parameter == biosHaltOnMissingDrives && adapter.getBiosHaltMissingDriveCount() == number)
            refuse("The number of drives for halting BIOS is already set to %d.\n", number);
        confirm();
        const Ret ret = adapter.invokeSetBiosParamsCommand(static_cast<EnumSetBiosParamsCommand>(parameter), on, number);
        if (ret.getReturn() == retSuccess && parameter == biosBackplaneMode)
            print("You must restart the system for new backplane mode to take effect.\n");
        return done(ret);
    }
};

constexpr std::uint8_t frequencyBits = 3, clockStretchBit = 8, protocolBit = 16; // of the configuration byte

struct SetPbsiConfig : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        const std::size_t item = words.choice({"FREQUENCY", "CLOCKSTRETCH", "SLAVEADDRESS", "PBSI"});
        words.count(5, 5);
        const std::uint32_t value = loadValue(words, item);
        words.end();

        Adapter& adapter = controller(number);
        needFeature(adapter, featPBSISupport);
        if (item != pbsi && !adapter.getPbsiEnable()) refuse("The requested feature is not enabled on this controller.\n");
        _PBSI_REQ_RESP_STRUCT request{1, adapter.getPbsiConfig(), adapter.getPbsiSlaveAddr(), {}};
        switch (item) {
            case frequency:
                if (adapter.getPbsiFrequency() == static_cast<int>(value)) refuse("PBSI Frequency is same as already set. \n");
                request.configuration ^= 1; // turns one code into the other
                break;
            case slaveAddress:
                if (request.slaveAddress == value) refuse("PBSI Slave Address is same as already set. \n");
                request.slaveAddress = static_cast<std::uint8_t>(value);
                break;
            case clockStretch:
                if (adapter.getPbsiClockStretch() == value) refuse("PBSI Clock Stretch is same as already set. \n");
                request.configuration ^= clockStretchBit;
                break;
            default:
                if (adapter.getPbsiEnable() == value) refuse("PBSI Feature Support is same as already set. \n");
                request.configuration = value ? request.configuration | frequencyBits : 0;
        }
        print("\nYou must restart the system for the PBSI config changes to take effect.\n");
        return done(run.library->setPbsiConfiguration(adapter.getAddr(), request));
    }

private:
    enum : std::size_t { frequency, clockStretch, slaveAddress, pbsi };

    std::uint32_t loadValue(Words& words, std::size_t item) {
        std::uint32_t value = 0;
        if (item == slaveAddress)
            value = words.number();
        else if (item == frequency)
            value = words.maybeNumber().value_or(0);
        else
            value = words.take("ENABLE") ? 1 : words.take("DISABLE") ? 0 : 2;
        const bool isValid = item == slaveAddress ? value < 255 : item == frequency ? value == 2 || value == 3 : value < 2;
        if (!isValid) invalid("Invalid option specified\n");
        return value;
    }
};

struct GetPbsiConfig : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        words.end();
        Adapter& adapter = controller(number);
        needFeature(adapter, featPBSISupport);
        _PBSI_REQ_RESP_STRUCT answer{};
        const Ret ret = run.library->getPbsiConfiguration(adapter.getAddr(), answer);
        if (ret.getReturn() != retSuccess) return done(ret);
        constexpr const char* frequencies[] = {"NA", "NA", "100KHZ", "400KHZ"};
        const int frequency = answer.configuration & frequencyBits;
        print("PBSI Frequency is %s.\n", frequencies[frequency]);
        print("PBSI Slave Address is 0x%x.\n", answer.slaveAddress);
        print("PBSI Supported Protocol is %s.\n", answer.configuration & protocolBit ? "MCTP" : "PBSI_SUPPORTED");
        print("PBSI Clock Stretch is %s.\n", enabled(answer.configuration & clockStretchBit));
        if (frequency < 2) print("\nPBSI feature is not enabled.Please enable PBSI feature to use it.\n");
        return cmdCompleted;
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
};

extern const CommandRow bootDeviceRow{
    "BOOTDEVICE",
    make<BootDevice>,
    " BOOTDEVICE              | sets the controller boot device \n",
    " Usage: BOOTDEVICE <Controller#> DEVICE <Channel# ID#>[noprompt]\n"
    " Usage: BOOTDEVICE <Controller#> DEVICE CLEAR [noprompt]\n"
    " Usage: BOOTDEVICE <Controller#> LOGICALDRIVE <LogicalDrive#> [noprompt]\n"
    " Usage: BOOTDEVICE <Controller#> DISPLAYBOOTDEVICE \n",
    Hidden,
};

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

extern const CommandRow setPbsiConfigRow{
    "SETPBSICONFIG",
    make<SetPbsiConfig>,
    "SETPBSICONFIG          |\tsets the PBSI configuration\n",
    "Usage:  SETPBSICONFIG <Controller#> FREQUENCY <frequency> [noprompt]\n"
    "Usage:  SETPBSICONFIG <Controller#> CLOCKSTRETCH <clockstretch> [noprompt]\n"
    "Usage:  SETPBSICONFIG <Controller#> SLAVEADDRESS <slave address> [noprompt]\n"
    "Usage:  SETPBSICONFIG <Controller#> PBSI <enable/disable> [noprompt]\n"
    " ===================================================================================\n"
    "\n"
    " FREQUENCY          : PBSI frequency\n"
    " frequency          : 2 or 3 for 100khz,400khz respectively\n"
    " CLOCKSTRETCH       : PBSI Clockstretch\n"
    " clockstretch       : enable or disable\n"
    " SLAVEADDRESS       : SLAVE ADDRESS \n"
    " slave address      : decimal value\n",
    Hidden,
};

extern const CommandRow getPbsiConfigRow{
    "GETPBSICONFIG",
    make<GetPbsiConfig>,
    "GETPBSICONFIG          |\tgets the PBSI configuration\n",
    "Usage:  GETPBSICONFIG <Controller#>\n"
    " ========================================================\n",
    Hidden,
};
