// How an event is made, and the texts that name its object.
#include <strings.h>

#include <cstdlib>
#include <utility>

#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"

namespace {

// Events are completed here and the texts that name controllers, channels and drives are put
// together from phrases of the catalogue. raise fills an NRMEvent from its table row and queues
// it; raiseOnController and logSASDriveMap both go through it. The texts nest: that of a channel
// or drive contains its controller's, which getOwnerID obtains from getDetailedAdapterID. The
// order of the arguments is fixed by the catalogue phrases, so it must not be changed here alone.
bool isInSlot(const HardDrive* drive) { return drive->getSlotID() != kUnset && drive->getEnclosureID() != kUnset; }

std::string orUnknown(const std::string& text) { return text.empty() ? "Unknown" : text; }

// A serial number of "none", in upper or lower case, counts as no serial number. The comparison
// needs a non-null string.
std::string serialOf(const HardDrive* drive) { return strcasecmp(drive->getSerialNumber(), "none") ? drive->getSerialNumber() : ""; }

} // namespace

void RirRaidMonitor::raise(NRMEventCollection& queue, Event event, NRMEvent about, const Args& arguments) {
    const MessageRow& row = event.row;
    int code = row.code;
    // The unique code is itself a catalogue text. If that is not a number, atoi gives 0 and the
    // fixed code of the row stays.
    if (uniqueEventCode && !row.codeKey.empty())
        if (const int unique = std::atoi(catalogue.get(std::string(row.codeKey)).c_str())) code = unique;
    about.set(code, row.type, row.message.empty() ? "" : catalogue.get(std::string(row.message), arguments), std::string(row.name));
    if (const std::string action(row.action); !action.empty())
        about.recommendedAction = row.plainAction ? catalogue.get(action) : catalogue.get(action, arguments);
    // Progress events alone leave isTold as it was; once set, it stays set here. The type is read
    // before the event is moved into the queue.
    isTold = isTold || about.type != eventProgress;
    queue.addEvent(std::move(about));
}

void RirRaidMonitor::raiseOnController(NRMEventCollection& queue, Event event, Adapter* controller) {
    if (event) raise(queue, event, onController(controller), {getEventID(controller)});
}

std::string RirRaidMonitor::getDetailedAdapterID(const Adapter* adapter) {
    if (!adapter) return {};
    std::string description;
    // Each part brings its own leading blank and empty parts leave no gap: vendor A, name B and
    // serial 7 give " A B #7".
    for (const std::string text : {adapter->getDeviceVendor(), adapter->getDeviceName()})
        if (!text.empty()) description += ' ' + text;
    if (const std::string serial = adapter->getSerialNumString(); !serial.empty()) description += " #" + serial;
    const auto slot = static_cast<std::uint32_t>(adapter->getPhysicalSlot());
    // Controllers count from 0 in the code and from 1 in the text, so controller 0 is shown as 1.
    return catalogue.get("eventArgController2",
                         {std::to_string(adapter->getAdapterID() + 1), description, slot == kUnset ? "Unknown" : std::to_string(slot)});
}

std::string RirRaidMonitor::getEventID(const Adapter* adapter) {
    return adapter ? catalogue.get("eventArgController", {getDetailedAdapterID(adapter)}) : std::string();
}

// A missing controller still fills its place in the phrase, with the number kUnset.
std::string RirRaidMonitor::getOwnerID(const Adapter* adapter) { return adapter ? getDetailedAdapterID(adapter) : std::to_string(kUnset); }

std::string RirRaidMonitor::getEventID(const Channel* channel) {
    if (!channel) return {};
    return catalogue.get("eventArgControllerChannel", {getOwnerID(channel->getAdapter()), std::to_string(channel->getChannelID())});
}

std::string RirRaidMonitor::getEventID(const LogicalDrive* drive) {
    if (!drive) return {};
    std::string text = std::to_string(drive->getLogicalDriveID());
    // These drives are named as well as numbered, and a tessel shows 0 in place of its number. The
    // result then goes into the controller phrase below like a plain number.
    if (drive->isInstanceOf("QorBasicLogicalDrive"))
        text = catalogue.get("eventArgControllerLogicalDrive2", {drive->getName(), drive->getIsTessel() ? "0" : text});
    return catalogue.get(drive->getIsTessel() ? "eventArgControllerTessel" : "eventArgControllerLogicalDrive",
                         {getOwnerID(drive->getAdapter()), text});
}

std::string RirRaidMonitor::getEventID(const HardDrive* drive) {
    if (!drive) return {};
    // Enclosure and slot are used only when both are known; otherwise channel and device number
    // take the same two places.
    const bool inSlot = isInSlot(drive);
    return catalogue.get(inSlot ? "eventArgControllerSASDeviceEnclosure" : "eventArgControllerScsiDevice",
                         {getOwnerID(drive->getAdapter()), std::to_string(inSlot ? drive->getEnclosureID() : drive->getChannelID()),
                          std::to_string(inSlot ? drive->getSlotID() : drive->getDeviceID()), serialOf(drive)});
}

std::string RirRaidMonitor::getFullDeviceInfo(const Adapter* adapter, const HardDrive* drive) {
    Args arguments = {getDetailedAdapterID(adapter), std::to_string(drive->getChannelID()), std::to_string(drive->getDeviceID())};
    const bool inSlot = isInSlot(drive);
    // The two extra arguments shift all that follow: the WWN is the fourth argument without a slot
    // and the sixth with one, hence the two catalogue keys.
    if (inSlot) arguments.insert(arguments.end(), {std::to_string(drive->getEnclosureID()), std::to_string(drive->getSlotID())});
    arguments.insert(arguments.end(), {drive->getWWN(), orUnknown(drive->getVendor()), orUnknown(drive->getModel()),
                                       orUnknown(NLSParser::trim(serialOf(drive))), orUnknown(drive->getFirmwareLevel())});
    return catalogue.get(inSlot ? "eventArgControllerPDFullInfowithEnclosure" : "eventArgControllerPDFullInfo", arguments);
}

// A FRU number takes precedence. Without one, vendor and model are both needed, and if either is
// missing the text is empty.
std::string RirRaidMonitor::getReplacementID(const PhysicalDevice* device) {
    if (!device) return {};
    const std::string vendor = device->getVendor(), model = device->getModel(), fru = device->getFruNumber();
    if (!fru.empty()) return catalogue.get("deviceArgFRU", {fru});
    return vendor.empty() || model.empty() ? std::string() : catalogue.get("deviceArgVendorModel", {vendor, model});
}

std::string RirRaidMonitor::getEnclosureID(const PhysicalDevice* enclosure) {
    return getEventID(enclosure->getChannel()) + ", enclosure " + std::to_string(enclosure->getDeviceID());
}

// Raises one event for each hard drive on a SAS channel; other channels are skipped.
void RirRaidMonitor::logSASDriveMap(NRMEventCollection& queue, Adapter* controller) {
    if (!controller) return;
    logDebugMsg(debugTrace, "\t\tEntering logSASDriveMap(&ecIN, %d)\n", controller->getAdapterID());
    for (const Channel* channel : controller->channels) {
        if (channel->getChannelType() != channelSAS) continue;
        for (HardDrive* drive : channel->hardDrives) {
            // The address of the drive is kept, while object type and component are switched to
            // the controller, so the event belongs to the controller but still tells where the
            // drive is.
            NRMEvent about = onDrive(controller, drive);
            about.objectType = objectController;
            about.setComponent(objectController, controller);
            raise(queue, "agentEventInfDriveMap", about,
                  {std::to_string(controller->getAdapterID() + 1), std::to_string(about.address.getChannelID()),
                   std::to_string(drive->getDeviceID()), getEventID(drive), getReplacementID(drive)});
        }
    }
}
