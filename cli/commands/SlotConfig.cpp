// SLOTCONFIG tells which device sits in each slot of an enclosure.
#include <algorithm>
#include <map>

#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "cli/ZentFunction.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"

namespace {

struct SlotConfig : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t id = words.number();
        const bool map = words.take("map");
        const std::uint32_t slot = map ? 0 : words.number();
        words.end();

        Adapter& adapter = controller(itself);
        need(allToSucceed | allLogicalDrives); // the slots of unread drives look empty
        std::vector<SES2EnclosureDevice*> enclosures = each<SES2EnclosureDevice>(&adapter, true);
        if (enclosures.empty()) refuse("\nThere are no enclosures attached to controller# %d\n", controllerNumber);
        std::erase_if(enclosures, [&](const SES2EnclosureDevice* enclosure) { return enclosure->getEnclosureID() != id; });
        if (enclosures.empty()) refuse("\nThere is no enclosure with id %d.\n", id);

        const std::vector<HardDrive*> drives = each<HardDrive>(&adapter, true);
        for (SES2EnclosureDevice* enclosure : enclosures) {
            printEnclosureInformation(*enclosure);
            if (map) printEnclosureMap(*enclosure, drives);
        }
        if (!map) printSlot(adapter, drives, id, slot);
        return cmdCompleted;
    }

private:
    void printSlot(Adapter& adapter, const std::vector<HardDrive*>& drives, std::uint32_t id, std::uint32_t slot) {
        const auto found = std::ranges::find_if(
            drives, [&](const HardDrive* drive) { return drive->getEnclosureID() == id && drive->getSlotID() == slot; });
        if (drives.empty()) {
            print("\nThere are no devices attached to enclosure# %d.\n", id);
        } else if (found == drives.end()) {
            print("\nThere is no device in slot# %d of enclosure# %d.\n", slot, id);
        } else {
            printPhysicalDevice(run, run.out, adapter, **found, static_cast<int>(found - drives.begin()));
        }
    }

    void printEnclosureInformation(SES2EnclosureDevice& enclosure) {
        const Fields line{run.out, 1, 35};
        const std::uint32_t id = enclosure.getEnclosureID();
        const bool isExpander = !same(enclosure.getModel(), "Virtual SGPIO");
        print("\n SLOT CONFIGURATION #%d:\n =======================\n\n", id);
        line("Enclosure ID", "%d", id);
        if (isExpander) line("Expander ID", "%d", enclosure.getExpanderID());
        line("Vendor", "%s", enclosure.getVendor());
        line("Model", "%s", enclosure.getModel());
        line("Firmware", "%s", enclosure.getFirmwareLevel());
        line("Enclosure Logical Identifier", "%s", enclosure.getEnclosureLogicalID());
        const std::string address = isExpander ? expanderAddress(enclosure) : "";
        if (!address.empty()) line("Expander SAS Address", "%s", address.c_str());
        print("\n\n");
    }

    void printEnclosureMap(const SES2EnclosureDevice& enclosure, const std::vector<HardDrive*>& drives) {
        std::map<std::uint32_t, const HardDrive*> slots;
        for (const std::uint32_t slot : enclosure.slotDescriptors) slots[slot] = nullptr;
        if (slots.empty())
            for (std::uint32_t slot = 0; slot < enclosure.getMaximumSlots(); ++slot) slots[slot] = nullptr;
        for (const HardDrive* drive : drives)
            if (drive->getEnclosureID() == enclosure.getEnclosureID() && slots.contains(drive->getSlotID()))
                slots[drive->getSlotID()] = drive;

        for (const auto& [slot, drive] : slots) {
            const Fields line{run.out, 1, 35};
            const std::string label = getFormattedString(1, formatted("Slot %d", slot), 13);
            if (!drive) {
                line(label.c_str(), "EMPTY");
                continue;
            }
            const std::string serial = same(drive->getSerialNumber(), "none") ? "" : trim(drive->getSerialNumber());
            line(label.c_str(), "%d,%d (Channel:Device), S/N:%s, State:%s", drive->getChannelID(), drive->getDeviceID(), serial.c_str(),
                 getPhysicalState(drive->getState()));
        }
        print("\n");
    }
};

} // namespace

extern const CommandRow slotConfigRow{
    "SLOTCONFIG",
    make<SlotConfig>,
    " SLOTCONFIG              | Lists devices attached to each Slot in an Enclosure\n",
    " Usage: SLOTCONFIG <Controller#> <EnclosureID#> <Slot#>\n"
    " Usage: SLOTCONFIG <Controller#> <EnclosureID#> MAP\n"
    " ===================================================================================\n"
    "\n"
    " Lists the channel ID and device ID of the devices in each slot of an enclosure\n"
    " A Slot with no device is marked as EMPTY\n"
    "\n"
    " EnclosureID# : The enclosure whose slot configuration is needed\n"
    " Slot#        : The slot number of the drive whose information is needed\n"
    " MAP          : To Display the Slot Configuration of an Enclosure\n",
    Hidden,
};
