// What every monitor has: its settings, debug log, message catalogue and event queue, the texts that name an object, and the checks and
// comparisons of controllers, drives and enclosures. They read snapshots that the caller keeps alive, and run on its thread.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "CIM_Providers/monitor/Event.h"
#include "CIM_Providers/monitor/NLSParser.h"
#include "CIM_Providers/monitor/NRMConfigBuilder.h"
#include "CIM_Providers/monitor/NRMEventCollection.h"
#include "RaidLib/StorLibPlugin.h"

class Channel;
class Enclosure;
class HardDrive;
class RaidObject;
class SES2EnclosureDevice;
class SESElement;

// True when a report is due, which is then taken as made; the first time always.
struct ReportTimer {
    std::int64_t interval;
    std::optional<std::int64_t> last = {};
    bool due(std::int64_t elapsed) {
        if (last && elapsed - *last < interval) return false;
        last = elapsed;
        return true;
    }
};

class BaseRaidMonitor {
public:
    // The names of the three files; an empty one stands for the usual name. The library may be null.
    BaseRaidMonitor(std::shared_ptr<StorLibPlugin> library, const std::string& debugLogName, const std::string& eventLogName,
                    const std::string& configFileName);
    virtual ~BaseRaidMonitor() = default;
    BaseRaidMonitor(const BaseRaidMonitor&) = delete;

    enum Mode { CHECK_CONFIG, COMPARE_CONFIG }; // against the stored configuration; against the last snapshot
    virtual void poll(Mode mode, NRMEventCollection& queue) = 0;
    virtual LogicalDrive* findLD(LogicalDrive* drive, Adapter* adapter); // the drive's twin under this controller
    virtual void setProgress() {}

    void getCurrentEvents(NRMEventCollection& queue) { poll(CHECK_CONFIG, queue); }
    int getNumberOfEvents() const { return eventQueue.getNumberOfEvents(); }
    int getEvents(NRMEvent* events, int n); // takes up to n out of the queue, the oldest first; how many they were
    bool setEventTypeLevel(EnumEventType level) { return eventQueue.setEventTypeLevel(level); }
    EnumEventType getEventTypeLevel() const { return eventQueue.getEventTypeLevel(); }
    int getSmartRefreshTime() const { return smartRefreshTime; } // seconds

    void readConfig();
    void setDebugFlag(int level); // 0 errors, 1 events too, 2 everything
    void logDebugMsg(NRMDebugGroup group, const char* format, ...) const __attribute__((format(printf, 3, 4)));

    void raise(NRMEventCollection& queue, Event event, NRMEvent about, const Args& arguments);
    void raiseOnController(NRMEventCollection& queue, Event event, Adapter* controller); // nothing for "no event"

    // Texts that name an object. Each reads the catalogue several times: they are for events that are raised.
    std::string getDetailedAdapterID(const Adapter* adapter);
    std::string getEventID(const Adapter* adapter);
    std::string getEventID(const Channel* channel);
    std::string getEventID(const LogicalDrive* drive);
    std::string getEventID(const HardDrive* drive);
    std::string getFullDeviceInfo(const Adapter* adapter, const HardDrive* drive);
    std::string getReplacementID(const PhysicalDevice* device);
    std::string getEnclosureID(const PhysicalDevice* enclosure);

    void checkAdapter(NRMEventCollection& events, Adapter* adapter);
    static bool isBatteryCacheInstalled(const Adapter* adapter);
    static bool batteryStatusChangedToNormal(int newStatus, int oldStatus);
    static bool isAdapterOverTemparature(const Adapter* adapter);
    static bool checkBadStripes(const Adapter* adapter);

    enum Comparison { notCompared = 10, wasReplaced = 11, isOptimal = 12, isNotOptimal = 13 };
    Comparison compareAdapter(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    void checkLogicalDrives(NRMEventCollection& events, Adapter* adapter);
    void checkLogicalDrive(NRMEventCollection& events, Adapter* adapter, LogicalDrive* drive);
    bool isValidLogicalDrive(const Adapter* adapter, const LogicalDrive* drive) const;
    void compareLogicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    std::string getSize(const LogicalDrive* drive) const;
    std::string getRaidLevel(const LogicalDrive* drive);
    std::string getQuickInit(const LogicalDrive* drive);
    static std::string getPMStateDisplayString(const LogicalDrive* drive, int state);
    static std::string getTimeString(std::uint32_t minutes);
    static std::uint32_t getRaidFamily(const LogicalDrive* drive); // one digit for each kind of member; the highest is set for two levels

    void checkPhysicalDrives(NRMEventCollection& events, Adapter* adapter);
    void checkPhysicalDrive(NRMEventCollection& events, Adapter* adapter, HardDrive* drive);
    bool isValidPhysicalDrive(const HardDrive* drive) const;
    static HardDrive* findPD(const HardDrive* drive, Adapter* adapter);
    void comparePhysicalDrives(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    void checkSafte(NRMEventCollection& events, Adapter* adapter);
    void compareSafte(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);

    bool isTaskRunning(const RaidObject* device) const; // on a logical drive, or on a physical one that is ready
    static bool isVendorSupported(const RaidObject* object);
    static SESElement* getSESElement(const std::vector<RaidObject*>& elements, const SESElement* wanted); // of the same type and name
    void logSASDriveMap(NRMEventCollection& queue, Adapter* controller);

protected:
    std::int64_t elapsed() const; // seconds since the monitor started

    const std::shared_ptr<StorLibPlugin> storLibHandle;
    std::string nrmPath = "/usr/lib/cim/velmora/";
    LogFile debugLogFile;
    int eventQueueSize = 0, debugMask = 0, uniqueEventCode = 0;
    std::atomic<int> smartRefreshTime = 20;
    NLSParser catalogue;
    NRMEventCollection eventQueue;
    const std::string configPath;
    const bool storedConfigMissing;
    NRMConfigBuilder configBuilder;
    NRMProgressCollection storedProgress;
    std::chrono::steady_clock::time_point startTime = std::chrono::steady_clock::now();
    ReportTimer criticalLDReport{28800}, sasDriveMapReport{86400}, badStripeReport{28800};

private:
    std::string getOwnerID(const Adapter* adapter); // also when a device has no controller
    std::string getTesselFlushAndFetchRateInString(const Adapter* adapter);
    void compareModes(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareSettings(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareBattery(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareFlashBackup(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareTesselCache(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareReadings(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter); // rescan and temperature
    void compareDevicePolicies(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    void compareProperties(NRMEventCollection& events, Adapter* adapter, LogicalDrive* oldDrive, LogicalDrive* newDrive);
    void raiseAdded(NRMEventCollection& events, Adapter* adapter, LogicalDrive* drive);
    void compareDrive(NRMEventCollection& events, Adapter* adapter, Adapter* oldAdapter, HardDrive* drive, HardDrive* old);
    void reportDriveState(NRMEventCollection& events, Adapter* adapter, Adapter* oldAdapter, HardDrive* drive, HardDrive* old);
    static std::string getPoolSize(const Adapter* adapter);
    void reportItem(NRMEventCollection& events, Event event, const NRMEvent& about, const PhysicalDevice* enclosure, std::uint32_t item);
    template <class Kind>
    void checkEnclosure(NRMEventCollection& events, Adapter* adapter, Kind* enclosure);
    template <class Kind>
    void compareEnclosures(NRMEventCollection& events, Adapter* newAdapter, Adapter* oldAdapter);
    template <class Kind>
    void compareEnclosure(NRMEventCollection& events, Adapter* adapter, Kind* newEnclosure, Kind* oldEnclosure);
};
