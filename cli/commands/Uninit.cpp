// UNINIT takes away what this family's controllers have written on drives, so that the host can use them.
#include <algorithm>
#include <vector>

#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

struct Uninit : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        Adapter& adapter = controller(allLogicalDrives);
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
        if (all) need(allToSucceed);
        return done(run.library->uninitializeHardDriveSet(adapter.getAddr(), drives));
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
};
