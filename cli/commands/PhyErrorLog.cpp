// PHYERRORLOG shows the error counters of controller, drive and expander PHYs, EXPANDERLIST the expanders.
#include <algorithm>

#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/SMPCommand.h"

namespace {

// PHY error counters come from three sources: the controller's own PHYs, a drive read over SATA or
// SAS, and an expander that is asked by SMP requests through the controller. PHYERRORLOG picks the
// source from the typed words, and EXPANDERLIST prints the expanders whose IDs it accepts. Both
// call `findExpanders` before they use the adapter's expander list. Among the expander and drive
// readers `retFailure` ends the command without a further message, while other errors are handed
// to `done`.
constexpr const char* failedDrive = "Cannot issue drive PHY error log command to a failed drive, channel: %u device: %u\n";
constexpr const char* failedCommand = "Drive PHY error command failed for drive, channel: %u device: %u\n";

// Sends one request and checks the response; retFailure when the expander refused it, which has been said then.
Ret ask(Out& out, Adapter& adapter, std::uint32_t expander, unsigned char function, unsigned char phy, Buffer& response) {
    SMPCommand command;
    command.initSMPCommand(function, function == smpReportGeneral ? 4 : 12);
    command.setphyID(phy);
    const Ret result = adapter.smpPassThrough(function, expander, command);
    // Handed over before the result is judged, so the caller's buffer is replaced even when the
    // request failed.
    response = command.getResponseData();
    // The response is only validated when the request itself went through. A refusal by the
    // expander turns into `retFailure`, whereas an error of the request is returned unchanged, so
    // callers can tell the two apart.
    return result.getReturn() == retSuccess && !validateSMPResponse(out, response) ? Ret(retFailure) : result;
}

Ret printExpanderPhyLog(Out& out, Adapter& adapter, std::uint32_t expander, unsigned char phy) {
    Buffer response;
    const Ret result = ask(out, adapter, expander, smpReportPhyErrorLog, phy, response);
    if (result.getReturn() == retSuccess) printSMPResponse(out, smpReportPhyErrorLog, response, true, false);
    return result;
}

// Treats everything that is not SATA as SAS, so `hasPhyLog` has to be asked first.
Ret readDrivePhyLog(Out& out, HardDrive& drive, bool allDevices) {
    return isSata(drive) ? getSATAPhyErrorLog(out, drive, allDevices) : getSASPhyErrorLog(out, drive, allDevices);
}

bool hasPhyLog(const HardDrive& drive) { return isSata(drive) || isSas(drive); }

// DEVICE and EXPANDER select drives or an expander; without either word the controller's own PHYs
// are shown.
struct PhyErrorLog : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        if (words.take("DEVICE")) {
            if (!words.take("ALL")) return oneDrive(words);
            words.end();
            return allDrives(controller(itself));
        }
        if (words.take("EXPANDER")) return expander(words);
        words.end();
        return ownPhys(controller(itself));
    }

private:
    int ownPhys(Adapter& adapter) {
        // Refreshes the counters kept in the adapter, which are printed afterwards; without this
        // step the output could be out of date.
        const Ret updated = adapter.updateControllerSASPhyErrorLogInfo();
        if (updated.getReturn() != retSuccess) return done(updated);
        return printControllerPhyLog(run.out, adapter) ? cmdCompleted : cmdFailed;
    }

    int expander(Words& words) {
        const std::uint32_t typed = words.number();
        // ALL is tried first, since otherwise a number is required. With ALL the PHY number is a
        // mere filler and is not used.
        const bool all = words.take("ALL");
        const auto phy = static_cast<unsigned char>(all ? 0 : words.number());
        words.end();

        Adapter& adapter = controller(itself);
        const Ret found = findExpanders(adapter);
        if (found.getReturn() != retSuccess) return done(found);
        // The typed number may be an expander ID or a device ID; from here on only the expander ID
        // found for it is used.
        const auto id = expanderOf(adapter, typed);
        if (!id) refuse("\nInvalid Expander ID in the Command\n");
        const Ret result = all ? printExpanderPhyLogs(run.out, adapter, *id) : printExpanderPhyLog(run.out, adapter, *id, phy);
        // `retFailure` means that the expander's refusal has been reported, so only the exit code
        // is left to set.
        return result.getReturn() == retSuccess ? cmdCompleted : result.getReturn() == retFailure ? cmdFailed : done(result);
    }

    int oneDrive(Words& words) {
        // The braces guarantee evaluation from left to right, so the first number is the channel
        // and the second the device. As arguments of an ordinary call the two could be read in
        // either order.
        const DeviceId id{words.number(), words.number()};
        words.end();

        HardDrive& drive = device<HardDrive>(at(controller(itself), id), "Device is not a hard drive. Aborting.\n");
        // A failed drive is turned away before the question about spinning up and before any log
        // is requested.
        if (drive.getState() == driveFailed) refuse(failedDrive, id.channel, id.device);
        askToSpinUp(drive, "\n");
        if (!hasPhyLog(drive)) refuse("Interface type not supported.\n");
        const Ret result = readDrivePhyLog(run.out, drive, false);
        // Returns without the general message below, which is kept for the other errors.
        if (result.getReturn() == retFailure) return cmdFailed;
        if (result.getReturn() != retSuccess) print(failedCommand, id.channel, id.device);
        return done(result);
    }

    // Goes through all drives that have a place and carries on after a drive that fails, unlike
    // `oneDrive`, which refuses at once.
    int allDrives(Adapter& adapter) {
        auto drives = each<HardDrive>(&adapter, true);
        std::erase_if(drives, [](const HardDrive* drive) { return !drive->hasPlace(); });
        // Adapter IDs count from 0 and controllers from 1, so adapter 0 is shown as controller 1.
        if (drives.empty()) refuse("No physical devices connected to controller %u\n", adapter.getAdapterID() + 1);
        print("\n");
        for (HardDrive* drive : drives) {
            // A failed drive gets no question but still reaches `printDrivePhyLog`, which prints a
            // line saying why it has no log.
            if (drive->getState() != driveFailed) askToSpinUp(*drive, "");
            // The value returned by `done` is not used, so one drive's error does not end the
            // loop.
            done(printDrivePhyLog(run.out, *drive));
            keepText();
        }
        need(allToSucceed);
        return cmdCompleted;
    }

    // Asks only when prompting is on and the drive is asleep. With prompting off the log is read
    // without a question, even though that wakes the drive.
    void askToSpinUp(const HardDrive& drive, const char* before) {
        if (!run.prompt || !isAsleep(drive)) return;
        confirm(formatted("%sPower management is active on the drive, channel: %u device: %u.\n"
                          "This will cause the drive to spin up.\n",
                          before, drive.getChannelID(), drive.getDeviceID())
                    .c_str());
    }
};

struct ExpanderList : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words&) override {
        Adapter& adapter = controller(allToSucceed);
        const Ret found = findExpanders(adapter);
        if (found.getReturn() != retSuccess) return done(found);
        auto expanders = adapter.getExpanderListInfo();
        if (expanders.empty()) refuse("\nNo expanders connected to the controller.\n");

        print("\nExpander List for Controller %u:\n\n", adapter.getAdapterID() + 1);
        // Sorts a copy of the list, so the adapter's own order is untouched. Expanders with equal
        // IDs keep the order in which they were reported.
        std::ranges::stable_sort(expanders, {}, &_Expander_Info::expanderID);
        const auto enclosures = each<SES2EnclosureDevice>(&adapter, true);
        const Fields line{run.out, 1, 35};
        // A running number for the headings that follows the sorted order; it is not an ID that
        // PHYERRORLOG would take.
        unsigned count = 0;
        for (const _Expander_Info* expander : expanders) {
            print("Expander# %u\n", ++count);
            line("Expander ID", "%u", expander->expanderID);
            // An enclosure belongs to an expander when channel and device both agree. If none
            // does, the line with the enclosure ID is left out.
            const auto enclosure = std::ranges::find_if(enclosures, [&](const SES2EnclosureDevice* one) {
                return one->getChannelID() == expander->channelID && one->getDeviceID() == expander->deviceID;
            });
            if (enclosure != enclosures.end()) line("Enclosure ID", "%u", (*enclosure)->getEnclosureID());
            line("Reported Channel,Device", "%u,%u", expander->channelID, expander->deviceID);
            line("Vendor ID", "%s", expander->vendorID);
            line("Product ID", "%s", expander->productID);
            line("Product Revision Level", "%s", expander->productRevisionLevel);
            line("SAS Address", "%s", hex(Buffer(8, expander->sasAddress), 0, 8).c_str());
            print("\n");
        }
        return cmdCompleted;
    }
};

} // namespace

// A controller without SMP passthrough yields an ordinary "not supported" result, so callers
// handle it in the same way as an error from counting the expanders.
Ret findExpanders(Adapter& adapter) {
    if (adapter.getFeature(featSMPPassthrough) == 1) return adapter.getExpanderCount();
    Ret refusal;
    refusal.setApiError(RIR_STS_NOT_SUPPORTED);
    return refusal;
}

// Searches all expander IDs before any device ID. If 5 is the expander ID of one expander and the
// device ID of another, the first one is meant. The result is the expander ID in both cases, and
// empty if nothing matches.
std::optional<std::uint32_t> expanderOf(const Adapter& adapter, std::uint32_t typed) {
    const auto expanders = adapter.getExpanderListInfo();
    for (const auto field : {&_Expander_Info::expanderID, &_Expander_Info::deviceID})
        if (const auto found = std::ranges::find(expanders, typed, field); found != expanders.end()) return (*found)->expanderID;
    return {};
}

Ret printExpanderPhyLogs(Out& out, Adapter& adapter, std::uint32_t expander) {
    Buffer general;
    Ret result = ask(out, adapter, expander, smpReportGeneral, 0, general);
    if (result.getReturn() != retSuccess) return result;
    // Byte 9 of the general report holds the number of PHYs, so the PHYs asked are 0 up to that
    // number less one.
    for (unsigned phy = 0; phy < general.getByte(9); ++phy) {
        const Ret shown = printExpanderPhyLog(out, adapter, expander, static_cast<unsigned char>(phy));
        if (shown.getReturn() != retFailure) result.keepFirst(shown); // an expander may have no log for a PHY
        out.write("\n" + std::string(97, '-') + "\n");
    }
    return result;
}

// Prints a line instead of refusing when a drive cannot be read, so that a loop over many drives
// can go on. For a failed drive or an unsupported interface the returned result is the untouched
// default.
Ret printDrivePhyLog(Out& out, HardDrive& drive) {
    const std::uint32_t channel = drive.getChannelID(), device = drive.getDeviceID();
    Ret result;
    if (drive.getState() == driveFailed)
        out.print(failedDrive, channel, device);
    else if (!hasPhyLog(drive))
        out.print("Interface type not supported channel: %u device: %u.\n", channel, device);
    else if ((result = readDrivePhyLog(out, drive, true)).getReturn() != retSuccess)
        out.print(failedCommand, channel, device);
    return result;
}

extern const CommandRow phyErrorLogRow{
    "PHYERRORLOG",
    make<PhyErrorLog>,
    " PHYERRORLOG             | displays PHY error logs for controller or device or an expander PHY\n",
    " Usage: PHYERRORLOG <Controller#> [noprompt]\n"
    " Usage: PHYERRORLOG <Controller#> DEVICE <Channel# ID#> [noprompt]\n"
    " Usage: PHYERRORLOG <Controller#> DEVICE ALL [noprompt]\n"
    " Usage: PHYERRORLOG <Controller#> EXPANDER <ExpanderID#> <PHY#> [noprompt]\n"
    " Usage: PHYERRORLOG <Controller#> EXPANDER <ExpanderID#> ALL [noprompt]\n"
    " ==============================================================\n"
    "\n"
    " Displays PHY error logs for controller or expander PHY or physical devices.\n"
    "    Channel# ID#     : Channel and ID of the device whose PHY error log is needed.\n"
    "    Expander#        : Expander ID to whom the command needs to be sent.\n"
    "    PHY#             : The PHY identifier.\n"
    "    ALL (Optional)   : Displays PHY error log for all physical devices or expander PHYs.\n",
};

extern const CommandRow expanderListRow{
    "EXPANDERLIST",
    make<ExpanderList>,
    " EXPANDERLIST            | Lists the Expanders Connected to the Controller\n",
    " Usage: EXPANDERLIST <Controller#>\n"
    " ========================================================\n",
};
