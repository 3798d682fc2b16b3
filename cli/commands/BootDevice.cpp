// BOOTDEVICE shows and chooses what the host starts from.
#include <string>

#include "cli/ZentFunction.h"
#include "cli/display/Show.h"

namespace {

struct BootDevice : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        Adapter& adapter = controller(itself);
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
        if (device.isMissing() || type == deviceProcessor || type == deviceEnclosure) return false;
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
        need(everything);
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
        const LogicalDrive& drive = logicalDrive(adapter, number, Bound::TopLevel);
        const Addr& address = drive.getAddr();
        if (const LogicalDrive* first = find<LogicalDrive>(at(adapter, 0))) notMounted(*first);
        notMounted(drive);
        confirm();
        const Ret ret = run.library->containerSwapDrives(address);
        print("%s", ret.getReturn() == retSuccess ? "The logical device has been swapped.\n"
                                                    "You should verify the logical drive ordering using GETCONFIG.\n\n"
                                                  : "The logical device could not be swapped.\n");
        return done(ret);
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
            const bool hasName = drive.getWWN0() || drive.getWWN1();
            if (!hasName || (drive.getState() != driveReady && drive.getState() != driveRaw))
                refuse("The device specified is not available as a bootable hard drive.\n");
            for (std::size_t i = 0; i < name.size(); ++i)
                name[i] = static_cast<char>((i < 4 ? drive.getWWN0() : drive.getWWN1()) >> i % 4 * 8);
        }
        confirm();
        return done(adapter.invokeSetBootDevice(name.data()));
    }
};

} // namespace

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
