// What the monitor says: events for its queue, with the texts that name their objects, and the lines of its debug log.
#pragma once

#include <string>

#include "CIM_Providers/monitor/Event.h"
#include "CIM_Providers/monitor/NLSParser.h"
#include "CIM_Providers/monitor/NRMEventCollection.h"

class Channel;
class HardDrive;

std::string serialOf(const HardDrive& drive); // without the blanks that fill it up; empty when nobody knows it

class Reporter {
public:
    void raise(Event event, NRMEvent about, const Args& arguments);
    void raiseOnController(Event event, Adapter* controller); // nothing for "no event"

    // Each reads the catalogue several times: they are for events that are raised.
    std::string getDetailedAdapterID(const Adapter* adapter);
    std::string getEventID(const Adapter* adapter);
    std::string getEventID(const Channel* channel);
    std::string getEventID(const LogicalDrive* drive);
    std::string getEventID(const HardDrive* drive);
    std::string getFullDeviceInfo(const Adapter* adapter, const HardDrive* drive);
    std::string getReplacementID(const PhysicalDevice* device);
    std::string getEnclosureID(const PhysicalDevice* enclosure);

    void logDebugMsg(NRMDebugGroup group, const char* format, ...) const __attribute__((format(printf, 3, 4)));
    static void setDebugFlag(int level); // 0 errors, 1 events too, 2 everything

    NLSParser catalogue;
    NRMEventCollection queue{"/var/log/NRMFSAEvents.log", 0, eventProgress};
    bool hasUniqueCodes = false; // each kind of event has a number of its own
    bool isTold = false;         // an event of this cycle makes the cache follow

private:
    std::string getOwnerID(const Adapter* adapter); // also when a device has no controller

    const LogFile debugLogFile = openLog("/var/log/NRMFSADebug.log");
};
