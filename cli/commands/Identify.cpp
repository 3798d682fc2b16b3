// IDENTIFY lets the lights of drives blink.
#include <vector>

#include "RaidModel/Interface/Chunk.h"
#include "cli/Questions.h"
#include "cli/ZentFunction.h"

namespace {

struct Identify : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        loadArguments(words);
        Adapter& adapter = controller(itself);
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
        return cmdCompleted;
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
        if (target == all || drives.empty()) need(allToSucceed); // an unread drive need not be among them
    }

    void addMembers(const LogicalDrive& drive) {
        for (const Chunk* chunk : drive.hardDriveChunks) add(chunk->getProviderHardDrive());
    }

    void add(const HardDrive* drive) {
        if (drive && !drive->isMissing())
            drives.addAddr(drive->getAddr());
        else if (!drive || drive->unread)
            need(allToSucceed);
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
            waitForAnyKey(run);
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

} // namespace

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
