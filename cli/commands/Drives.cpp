// The small commands on drives: UNINIT, IDENTIFY, RESCAN, ATAPASSWORD and SETVMCREDENTIAL.
#include <algorithm>
#include <string>
#include <vector>

#include "RaidModel/Interface/Chunk.h"
#include "cli/Questions.h"
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

struct Uninit : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        Adapter& adapter = controller();
        if (!words.more()) throw Stop{cmdInvalidArguments};
        needFeature(adapter, featHBAMode);
        const bool all = words.take("ALL");
        std::vector<DeviceId> ids;
        while (!all && words.more()) ids.push_back(words.device());
        words.end();

        if (adapter.getFunctionalMode() == modeHBA) refuse("Uninitialize task is not allowed on HBA Connector.\n");
        if (all)
            for (const HardDrive* drive : each<HardDrive>(&adapter, true))
                if (!drive->isMissing()) ids.push_back({drive->getChannelID(), drive->getDeviceID()});
        AddrCollection drives;
        bool someOnHbaConnector = false;
        for (const DeviceId& id : ids) {
            const Addr address = at(adapter, id);
            const HardDrive* drive = find<HardDrive>(address);
            if (drive && drive->getState() == driveRawVantix) {
                someOnHbaConnector = true;
            } else if (std::ranges::find(drives, address) == drives.end()) {
                drives.addAddr(address);
            }
        }
        if (someOnHbaConnector) print("Uninitialize task cannot be performed on drives connected to HBA connector.\n");
        if (drives.empty()) refuse("There are no drives scheduled for uninitialization.\n");
        constexpr const char* notReady = "Uninitialize task can only be performed on a READY or RAW device.\n";
        for (const Addr& address : drives) {
            const EnumPhysicalDeviceState state = device<HardDrive>(address, notReady).getState();
            if (state != driveReady && state != driveRaw)
                refuse("%sChannel %u, Device %u: %s\n", notReady, address.getChannelID(), address.getDeviceID(), getPhysicalState(state));
        }
        if (all) done(readResult(adapter));
        return done(run.library->uninitializeHardDriveSet(adapter.getAddr(), drives));
    }
};

struct Identify : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        loadArguments(words);
        Adapter& adapter = controller();
        findDrives(adapter);

        if (!stop) {
            const bool blinks = identifyAll(identifyBlink);
            if (start) {
                print("WARNING: The device(s) will be blinking until STOP command is issued. \n");
            } else {
                print("The specified device(s) is/are blinking.\nPress any key to stop the blinking.\n");
                waitForAnswer();
            }
            if (!blinks) print("One or more devices could not be identified.\n");
            if (adapter.getFeature(featFWRawBlink) == 0) print("Only devices managed by an enclosure processor may be identified\n");
        }
        if (!start) identifyAll(identifyStop);
        return drives.empty() ? done(run.unread) : cmdLibraryResult;
    }

private:
    void loadArguments(Words& words) {
        const auto takeOption = [&] { return (start = words.take("START")) || (stop = words.take("STOP")); };
        target = static_cast<Target>(words.choice({"ALL", "LOGICALDRIVE", "DEVICE", "TESSEL"}));
        if (target == logical) logicalNumber = words.number();
        if (!takeOption() && target == listed && words.more()) {
            devices.push_back(words.device());
            while (const auto channel = words.maybeNumber()) devices.push_back({*channel, words.number()});
            takeOption();
        }
        words.end();
    }

    void findDrives(Adapter& adapter) {
        if (target == all) {
            for (const HardDrive* drive : each<HardDrive>(&adapter, true)) add(drive);
            done(run.unread); // an unread drive need not be among them
        } else if (target == logical) {
            const LogicalDrive& drive = logicalDrive(adapter, logicalNumber, Bound::ByMode);
            if (drive.getState() == logicalFailed)
                print("Logical device is in failed state. Identify command will not blink the drive(s) which are missing.\n");
            addMembers(drive);
        } else if (target == listed) {
            for (const DeviceId& one : devices) drives.addAddr(device<PhysicalDevice>(at(adapter, one), "").getAddr());
        } else {
            needTessel(adapter);
            addMembers(tesselDevice(adapter));
        }
    }

    void addMembers(const LogicalDrive& drive) {
        for (const Chunk* chunk : drive.hardDriveChunks) add(chunk->getProviderHardDrive());
    }

    void add(const HardDrive* drive) {
        if (drive && !drive->isMissing())
            drives.addAddr(drive->getAddr());
        else if (!drive || drive->unread)
            done(run.unread);
    }

    bool identifyAll(EnumIdentifyOption option) {
        bool good = true;
        for (const Addr& drive : drives) {
            const Ret result = run.library->identifyDevice(drive, option);
            done(result);
            good = good && result.getReturn() == retSuccess;
        }
        return good;
    }

    // A caller without a terminal gets the text now and ends the blinking by its next line.
    void waitForAnswer() {
        if (run.terminal) {
            waitForAnyKey();
        } else if (run.inputWarningFlag) {
            run.outputWarningFlag = warningBlinking;
            throw Stop{cmdAwaitsCaller};
        }
        run.out.cut(0);
    }

    enum Target { all, logical, listed, tessel } target{};
    std::uint32_t logicalNumber = 0;
    std::vector<DeviceId> devices;
    bool start = false, stop = false; // neither: until a key is pressed
    AddrCollection drives;
};

struct Rescan : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::string option = words.more() ? words.word() : "force"; // which is what happens without an option
        const bool status = option.starts_with("status");
        if (!status && !option.starts_with("force")) throw Stop{cmdInvalidArguments};
        words.end();

        Adapter& adapter = controller();
        if (status) {
            if (adapter.rescanMarker <= rescanRunning) print("Rescan is %sin progress.\n", adapter.rescanMarker ? "" : "not ");
            return done(run.unread);
        }
        if (adapter.rescanMarker == rescanRunning) refuse("\n A rescan is already in progress. ");
        print(" Rescan started in the background and can take upto 10 mins to complete.\n");
        return done(run.library->syncRescan(adapter.getAddr()));
    }
};

struct AtaPassword : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        Addr address(controllerNumber - 1);
        const bool set = words.choice({"CLEAR", "SET"}) == 1;
        const std::string& password = words.word();
        address.setChannelID(words.number());
        address.setDeviceID(words.number());
        words.end();

        constexpr const char* notSupported = "The requested feature is not supported on this device.\n";
        if (!device<HardDrive>(address, notSupported).IsATAsecuritySupport()) refuse("%s", notSupported);
        print(set ? "Setting the ATA security password on the SATA harddrive \n"
                  : "Clearing the ATA security password on the SATA harddrive\n");
        confirm();
        return done(run.library->configureATAPassword(address, password.c_str(), set));
    }
};

} // namespace

extern const CommandRow uninitRow{
    "UNINIT",
    make<Uninit>,
    " UNINIT                  | manually uninitializes the physical devices which are raw or ready\n",
    " Usage: UNINIT <Controller#> <CHANNEL# DRIVE#> [Channel# ID#] ... [nologs]  \n"
    " Usage: UNINIT <Controller#> ALL  \n"
    " ===================================================================================\n"
    "\n"
    " Uninitialize the devices so that they can be used for HBA mode.The devices are uninitialized only if they are Raw or Ready.\n"
    "\n"
    " DEVICE parameters\n"
    " Controller#         : It is the controller id.\n"
    " Channel# DRIVE#     : The Channel and device id of the device which will be uninitialized.\n"
    " ALL                 : Uninitializes all the physical devices.\n",
    NeedsLogicalDrives,
};

extern const CommandRow identifyRow{
    "IDENTIFY",
    make<Identify>,
    " IDENTIFY                | blinks LEDS on device(s) connected to a controller\n",
    " Usage: IDENTIFY <Controller#> LOGICALDRIVE <LogicalDrive#> [START | STOP] [nologs]\n"
    " Usage: IDENTIFY <Controller#> DEVICE <Channel# ID#> [Channel# ID#] ... [START | STOP] [nologs]\n"
    " Usage: IDENTIFY <Controller#> TESSEL [START | STOP] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Identifies a logical device or a physical device.\n"
    "\n"
    "    LogicalDrive# : Number of the logical device to be identified\n"
    "    TESSEL      : Tessel 3.0 to be identified\n"
    "    Channel# ID#  : The Channel and ID of the physical device to be identified.\n"
    "    START\t  : Starts blinking the device(s) until stop command is issued.\n"
    "    STOP\t  : Stops blinking the device(s).\n",
};

extern const CommandRow rescanRow{
    "RESCAN",
    make<Rescan>,
    " RESCAN                  | checks for new or removed drives\n",
    " Usage: RESCAN <Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Scan for any change in available drives.\n",
};

extern const CommandRow ataPasswordRow{
    "ATAPASSWORD",
    make<AtaPassword>,
    " ATAPASSWORD             | setting password on a physical drive\n",
    "Usage: ATAPASSWORD <Controller#> SET <NEW PASSWORD> <Channel# ID#> [nologs]\n"
    "Usage: ATAPASSWORD <Controller#> CLEAR <CURRENT PASSWORD> <Channel# ID#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Settings of password on the physical drive for secure erase\n"
    "\n"
    " SET:  Sets password.\n"
    " CLEAR:  Clears password.\n",
};

extern const CommandRow setVMCredentialRow{
    "SETVMCREDENTIAL",
    make<ZentFunction>,
    " SETVMCREDENTIAL         | Storing the ESX server credentials in Guest OS in encrypted format\n",
    " Usage: SETVMCREDENTIAL <ESXIP> <ESXCIMOMPORT> <ESXUSERID> <ESXPASSWORD> [noprompt]\n",
};
