// The monitor's files and settings, how an event is made, and the texts that name the objects of events.
#include "CIM_Providers/monitor/BaseRaidMonitor.h"

#include <strings.h>

#include <cstdarg>
#include <cstdlib>
#include <utility>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/os/HostFile.h"

namespace {

bool exists(const std::string& path) {
    std::string text;
    return HostFile::read(path, text) == 0;
}

std::string named(const std::string& name, const char* usual) { return name.empty() ? usual : name; }

bool isInSlot(const HardDrive* drive) { return drive->getSlotID() != kUnset && drive->getEnclosureID() != kUnset; }

std::string orUnknown(const std::string& text) { return text.empty() ? "Unknown" : text; }

std::string serialOf(const HardDrive* drive) { return strcasecmp(drive->getSerialNumber(), "none") ? drive->getSerialNumber() : ""; }

} // namespace

BaseRaidMonitor::BaseRaidMonitor(std::shared_ptr<StorLibPlugin> library, const std::string& debugLogName, const std::string& eventLogName,
                                 const std::string& configFileName)
    : storLibHandle(std::move(library)),
      debugLogFile(openLog("/var/log/" + named(debugLogName, "NRMDebug.log"))),
      eventQueue("/var/log/" + named(eventLogName, "NRMEvents.log"), eventQueueSize, eventProgress),
      configPath(nrmPath + named(configFileName, "NRMConfig.xml")),
      storedConfigMissing(!exists(configPath)),
      configBuilder(configPath) {
    setDebugFlag(0);
    if (!storLibHandle)
        logDebugMsg(debugError, "ERROR: BaseRaidMonitor::BaseRaidMonitor Error constructing. StorLibPlugin handle is NULL!!!\n");
    const std::string path = nrmPath + "RaidNLS.properties";
    logDebugMsg(debugError, "NLS File Path detected : (%s) \n", nrmPath.c_str());
    if (!exists(path)) {
        logDebugMsg(debugError, "ERROR: BaseRaidMonitor::BaseRaidMonitor() NLS File (%s) not found. Creating an empty file.\n",
                    path.c_str());
        HostFile::append(path, "");
    }
    catalogue.resetParser(path);
    readConfig();
}

void BaseRaidMonitor::readConfig() {
    const std::string path = nrmPath + "NRMConfig.conf";
    if (exists(path)) {
        NLSParser settings(path);
        const auto number = [&](const char* key) { return std::atoi(settings.get(key).c_str()); };
        eventQueueSize = number("nrm.eventQueueSize");
        debugMask = number("nrm.debugMask");
        const int refreshTime = number("nrm.smartRefreshTime");
        smartRefreshTime = refreshTime > 0 ? refreshTime : 20;
        uniqueEventCode = number("nrm.uniqueEventCode");
        if (uniqueEventCode != 0 && uniqueEventCode != 1) {
            uniqueEventCode = 0;
            logDebugMsg(debugAlways, "ERROR: BaseRaidMonitor::readConfig() uniqueEventCode value is incorrect.\n");
        }
    } else {
        logDebugMsg(debugError, "ERROR: BaseRaidMonitor::readConfig() Config File (%s) not found. Creating an empty file.\n", path.c_str());
        HostFile::append(path, "");
    }
    eventQueue.setMaxSize(eventQueueSize);
    setDebugFlag(debugMask);
}

void BaseRaidMonitor::setDebugFlag(int level) {
    static constexpr std::uint32_t kMasks[] = {0xf00000, 0xff0000, 0xffffff};
    if (level >= 0 && level <= 2) NRMDebugFlag = kMasks[level];
}

void BaseRaidMonitor::logDebugMsg(NRMDebugGroup group, const char* format, ...) const {
    if (!debugLogFile || (group != debugAlways && !(NRMDebugFlag & group))) return;
    const std::time_t now = std::time(nullptr);
    char time[32];
    std::fprintf(debugLogFile.get(), "[%.24s]\t", ctime_r(&now, time));
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(debugLogFile.get(), format, arguments);
    va_end(arguments);
    std::fflush(debugLogFile.get());
}

std::int64_t BaseRaidMonitor::elapsed() const {
    return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - startTime).count();
}

int BaseRaidMonitor::getEvents(NRMEvent* events, int n) {
    if (!events || n < 1) return 0;
    std::vector<NRMEvent> taken = eventQueue.getEvents(n);
    std::move(taken.begin(), taken.end(), events);
    return static_cast<int>(taken.size());
}

void BaseRaidMonitor::raise(NRMEventCollection& queue, Event event, NRMEvent about, const Args& arguments) {
    const EventRow& row = event.row;
    int code = row.code;
    if (uniqueEventCode && !row.codeKey.empty())
        if (const int unique = std::atoi(catalogue.get(std::string(row.codeKey)).c_str())) code = unique;
    about.set(code, row.type, row.message.empty() ? "" : catalogue.get(std::string(row.message), arguments), std::string(row.name));
    if (const std::string action(row.action); !action.empty())
        about.recommendedAction = row.plainAction ? catalogue.get(action) : catalogue.get(action, arguments);
    queue.addEvent(std::move(about));
}

void BaseRaidMonitor::raiseOnController(NRMEventCollection& queue, Event event, Adapter* controller) {
    if (event) raise(queue, event, onController(controller), {getEventID(controller)});
}

std::string BaseRaidMonitor::getDetailedAdapterID(const Adapter* adapter) {
    if (!adapter) return {};
    std::string description;
    for (const std::string text : {adapter->getDeviceVendor(), adapter->getDeviceName()})
        if (!text.empty()) description += ' ' + text;
    if (const std::string serial = adapter->getSerialNumString(); !serial.empty()) description += " #" + serial;
    const auto slot = static_cast<std::uint32_t>(adapter->getPhysicalSlot());
    return catalogue.get("eventArgController2",
                         {std::to_string(adapter->getAdapterID() + 1), description, slot == kUnset ? "Unknown" : std::to_string(slot)});
}

std::string BaseRaidMonitor::getEventID(const Adapter* adapter) {
    return adapter ? catalogue.get("eventArgController", {getDetailedAdapterID(adapter)}) : std::string();
}

std::string BaseRaidMonitor::getOwnerID(const Adapter* adapter) { return adapter ? getDetailedAdapterID(adapter) : std::to_string(kUnset); }

std::string BaseRaidMonitor::getEventID(const Channel* channel) {
    if (!channel) return {};
    return catalogue.get("eventArgControllerChannel", {getOwnerID(channel->getAdapter()), std::to_string(channel->getChannelID())});
}

std::string BaseRaidMonitor::getEventID(const LogicalDrive* drive) {
    if (!drive) return {};
    std::string text = std::to_string(drive->getLogicalDriveID());
    if (drive->isInstanceOf("QorBasicLogicalDrive"))
        text = catalogue.get("eventArgControllerLogicalDrive2", {drive->getName(), drive->getIsTessel() ? "0" : text});
    return catalogue.get(drive->getIsTessel() ? "eventArgControllerTessel" : "eventArgControllerLogicalDrive",
                         {getOwnerID(drive->getAdapter()), text});
}

std::string BaseRaidMonitor::getEventID(const HardDrive* drive) {
    if (!drive) return {};
    const bool inSlot = isInSlot(drive);
    return catalogue.get(inSlot ? "eventArgControllerSASDeviceEnclosure" : "eventArgControllerScsiDevice",
                         {getOwnerID(drive->getAdapter()), std::to_string(inSlot ? drive->getEnclosureID() : drive->getChannelID()),
                          std::to_string(inSlot ? drive->getSlotID() : drive->getDeviceID()), serialOf(drive)});
}

std::string BaseRaidMonitor::getFullDeviceInfo(const Adapter* adapter, const HardDrive* drive) {
    Args arguments = {getDetailedAdapterID(adapter), std::to_string(drive->getChannelID()), std::to_string(drive->getDeviceID())};
    const bool inSlot = isInSlot(drive);
    if (inSlot) arguments.insert(arguments.end(), {std::to_string(drive->getEnclosureID()), std::to_string(drive->getSlotID())});
    arguments.insert(arguments.end(), {drive->getWWN(), orUnknown(drive->getVendor()), orUnknown(drive->getModel()),
                                       orUnknown(NLSParser::trim(serialOf(drive))), orUnknown(drive->getFirmwareLevel())});
    return catalogue.get(inSlot ? "eventArgControllerPDFullInfowithEnclosure" : "eventArgControllerPDFullInfo", arguments);
}

std::string BaseRaidMonitor::getReplacementID(const PhysicalDevice* device) {
    if (!device) return {};
    const std::string vendor = device->getVendor(), model = device->getModel(), fru = device->getFruNumber();
    if (!fru.empty()) return catalogue.get("deviceArgFRU", {fru});
    return vendor.empty() || model.empty() ? std::string() : catalogue.get("deviceArgVendorModel", {vendor, model});
}

std::string BaseRaidMonitor::getEnclosureID(const PhysicalDevice* enclosure) {
    return getEventID(enclosure->getChannel()) + ", enclosure " + std::to_string(enclosure->getDeviceID());
}

void BaseRaidMonitor::logSASDriveMap(NRMEventCollection& queue, Adapter* controller) {
    if (!controller) return;
    logDebugMsg(debugTrace, "\t\tEntering logSASDriveMap(&ecIN, %d)\n", controller->getAdapterID());
    for (const Channel* channel : controller->channels) {
        if (channel->getChannelType() != channelSAS) continue;
        for (HardDrive* drive : channel->hardDrives) {
            NRMEvent about = onDrive(controller, drive);
            about.objectType = objectController;
            about.setComponent(objectController, controller);
            raise(queue, "agentEventInfDriveMap", about,
                  {std::to_string(controller->getAdapterID() + 1), std::to_string(about.address.getChannelID()),
                   std::to_string(drive->getDeviceID()), getEventID(drive), getReplacementID(drive)});
        }
    }
}
