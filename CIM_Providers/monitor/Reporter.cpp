// Making events, naming their objects, and the debug log.
#include "CIM_Providers/monitor/Reporter.h"

#include <strings.h>

#include <cstdarg>
#include <cstdlib>
#include <utility>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"

namespace {

// Turns event rows into finished events and queues them, and builds the texts that name
// controllers, channels and drives. Callers prepare a record for the object and the arguments,
// often with the naming methods here, and pass both to raise, which looks up message and action in
// the catalogue. The naming methods build on one another: a drive's text contains that of its
// controller. The debug log is separate from the queue and filtered by the shared NRMDebugFlag.
bool isInSlot(const HardDrive* drive) { return drive->getSlotID() != kUnset && drive->getEnclosureID() != kUnset; }

std::string orUnknown(const std::string& text) { return text.empty() ? "Unknown" : text; }

} // namespace

std::string serialOf(const HardDrive& drive) {
    const std::string serial = NLSParser::trim(drive.getSerialNumber());
    // The word "none", in any letter case, stands for no serial number, so such a drive is not
    // taken for an exchanged one.
    return strcasecmp(serial.c_str(), "none") ? serial : "";
}

void Reporter::raise(Event event, NRMEvent about, const Args& arguments) {
    const MessageRow& row = event.row;
    int code = row.code;
    // atoi gives 0 for a text that does not start with a number, and the row's own code then stays
    // in force.
    if (hasUniqueCodes && !row.codeKey.empty())
        if (const int unique = std::atoi(catalogue.get(std::string(row.codeKey)).c_str())) code = unique;
    about.set(code, row.type, row.message.empty() ? "" : catalogue.get(std::string(row.message), arguments), std::string(row.name));
    if (const std::string action(row.action); !action.empty())
        about.recommendedAction = row.plainAction ? catalogue.get(action) : catalogue.get(action, arguments);
    // A progress event leaves isTold as it was; once another event has set it, later ones do not
    // clear it.
    isTold = isTold || about.type != eventProgress;
    queue.addEvent(std::move(about));
}

void Reporter::raiseOnController(Event event, Adapter* controller) {
    if (event) raise(event, onController(controller), {getEventID(controller)});
}

std::string Reporter::getDetailedAdapterID(const Adapter* adapter) {
    if (!adapter) return {};
    std::string description;
    for (const std::string text : {adapter->getDeviceVendor(), adapter->getDeviceName()})
        if (!text.empty()) description += ' ' + text;
    if (const std::string serial = adapter->getSerialNumString(); !serial.empty()) description += " #" + serial;
    const auto slot = static_cast<std::uint32_t>(adapter->getPhysicalSlot());
    return catalogue.get("eventArgController2",
                         {std::to_string(adapter->getAdapterID() + 1), description, slot == kUnset ? "Unknown" : std::to_string(slot)});
}

std::string Reporter::getEventID(const Adapter* adapter) {
    return adapter ? catalogue.get("eventArgController", {getDetailedAdapterID(adapter)}) : std::string();
}

std::string Reporter::getOwnerID(const Adapter* adapter) { return adapter ? getDetailedAdapterID(adapter) : std::to_string(kUnset); }

std::string Reporter::getEventID(const Channel* channel) {
    if (!channel) return {};
    return catalogue.get("eventArgControllerChannel", {getOwnerID(channel->getAdapter()), std::to_string(channel->getChannelID())});
}

std::string Reporter::getEventID(const LogicalDrive* drive) {
    if (!drive) return {};
    std::string text = std::to_string(drive->getLogicalDriveID());
    // Drives of this class are shown by name and number, others by number alone; within the class
    // a Tessel drive shows 0 as its number.
    if (drive->isInstanceOf("QorBasicLogicalDrive"))
        text = catalogue.get("eventArgControllerLogicalDrive2", {drive->getName(), drive->getIsTessel() ? "0" : text});
    return catalogue.get(drive->getIsTessel() ? "eventArgControllerTessel" : "eventArgControllerLogicalDrive",
                         {getOwnerID(drive->getAdapter()), text});
}

std::string Reporter::getEventID(const HardDrive* drive) {
    if (!drive) return {};
    // Enclosure and slot are used only when both are set. Otherwise channel and device number take
    // their place, and the message key changes along with them so that the text fits the numbers.
    const bool inSlot = isInSlot(drive);
    return catalogue.get(inSlot ? "eventArgControllerSASDeviceEnclosure" : "eventArgControllerScsiDevice",
                         {getOwnerID(drive->getAdapter()), std::to_string(inSlot ? drive->getEnclosureID() : drive->getChannelID()),
                          std::to_string(inSlot ? drive->getSlotID() : drive->getDeviceID()), serialOf(*drive)});
}

std::string Reporter::getFullDeviceInfo(const Adapter* adapter, const HardDrive* drive) {
    Args arguments = {getDetailedAdapterID(adapter), std::to_string(drive->getChannelID()), std::to_string(drive->getDeviceID())};
    const bool inSlot = isInSlot(drive);
    if (inSlot) arguments.insert(arguments.end(), {std::to_string(drive->getEnclosureID()), std::to_string(drive->getSlotID())});
    // The order and count belong to the message chosen below: 3 + 5 = 8 arguments without a slot,
    // 3 + 2 + 5 = 10 with one.
    arguments.insert(arguments.end(), {drive->getWWN(), orUnknown(drive->getVendor()), orUnknown(drive->getModel()),
                                       orUnknown(serialOf(*drive)), orUnknown(drive->getFirmwareLevel())});
    return catalogue.get(inSlot ? "eventArgControllerPDFullInfowithEnclosure" : "eventArgControllerPDFullInfo", arguments);
}

std::string Reporter::getReplacementID(const PhysicalDevice* device) {
    if (!device) return {};
    const std::string vendor = device->getVendor(), model = device->getModel(), fru = device->getFruNumber();
    // A FRU number wins over vendor and model, which count only when both are known. An empty
    // result makes failedDrive and predictedFailure choose the rows without a replacement.
    if (!fru.empty()) return catalogue.get("deviceArgFRU", {fru});
    return vendor.empty() || model.empty() ? std::string() : catalogue.get("deviceArgVendorModel", {vendor, model});
}

std::string Reporter::getEnclosureID(const PhysicalDevice* enclosure) {
    return getEventID(enclosure->getChannel()) + ", enclosure " + std::to_string(enclosure->getDeviceID());
}

void Reporter::setDebugFlag(int level) {
    // Level 1 gives 0xf00000 | 0xf0000 = 0xff0000. Level 0 lacks the debugEvents bits, which also
    // silences the log of the event queue. Other levels leave the mask unchanged.
    static constexpr std::uint32_t kMasks[] = {debugError, debugError | debugEvents, 0xffffff};
    if (level >= 0 && level <= 2) NRMDebugFlag = kMasks[level];
}

void Reporter::logDebugMsg(NRMDebugGroup group, const char* format, ...) const {
    if (!debugLogFile || (group != debugAlways && !(NRMDebugFlag & group))) return;
    const std::time_t now = std::time(nullptr);
    char time[32];
    // ctime_r ends its text with a newline; the limit of 24 characters cuts it off, so the message
    // follows on the same line.
    std::fprintf(debugLogFile.get(), "[%.24s]\t", ctime_r(&now, time));
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(debugLogFile.get(), format, arguments);
    va_end(arguments);
    std::fflush(debugLogFile.get());
}
