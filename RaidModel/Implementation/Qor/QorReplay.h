// The replay of a saved configuration on the controllers that are present: it applies the settings that differ, makes the saved
// logical drives and gives the drives their roles. It only adds: nothing is deleted or undone.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <source_location>
#include <string>
#include <vector>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/System.h"
#include "storlib/layout/Layout.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"

class Chunk;
class HardDrive;
class LogicalDrive;

class Replay {
public:
    Replay(System& live, const char* logFile, EnumForceOption force) : live(live), replayLog(logFile ? logFile : ""), force(force) {}

    // 0: done; -200: done, a restart is needed; -9: done but for steps that failed and were forced; else the failure that ended it.
    Ret run(System& saved, bool slotIDFlag);

private:
    // ---- QorReplay.cpp: the order of the steps, settings and roles ----
    void applySettings(const Adapter& saved, Adapter& controller);
    // Drives on which the host works itself, though the document has a role for them.
    AddrCollection hostsDrives(const Adapter& saved, Adapter& controller) const;
    Adapter& takeHostsDrives(const Adapter& saved, Adapter& controller, bool modeChanges);
    Adapter& createLogicalDrives(const Adapter& saved, Adapter& controller);
    Adapter& createLogicalDrive(const LogicalDrive& saved, Adapter& controller);
    Adapter& createSecondLevel(const LogicalDrive& volume, Adapter& controller);
    void setPowerManagement(const LogicalDrive& saved, const Adapter& controller);
    void applyRoles(const Adapter& saved, Adapter& controller);
    void applyRoles(const HardDrive& saved, HardDrive& drive, Adapter& controller);
    void assignSpare(const HardDrive& saved, HardDrive& drive, const Adapter& controller);

    Adapter* liveOf(const Adapter& saved) const;
    Adapter& renewed(Adapter& controller); // takes the place of the object that is given, which is gone afterwards
    // On a controller on which the replay has made none, the one with its number and name. Null: there is none.
    LogicalDrive* madeFor(const LogicalDrive& saved, const Adapter& controller) const;
    // These two tell the logs when the answer is no.
    bool lacksLogicalDrives(const Adapter& controller) const;
    bool hasAsManyDrives(const Adapter& saved, const Adapter& controller) const;

    // ---- QorReplaySlots.cpp: before anything is changed ----
    // Gives the saved drives and segments the addresses of the drives that now sit in their slots.
    void assignDeviceIDfromSlotID(System& saved);
    void slotMissing(std::uint32_t enclosure, std::uint32_t slot, const char* separator, const std::string& unspecified,
                     const std::string& unspecifiedLine);
    bool leavesHostItsDrives(System& saved);
    bool isSafeConfig(System& saved); // whether all of it can be made as it was saved, or is forced; decides on the padding
    bool isSafe(const System& saved);
    bool isSafe(const Adapter& saved, Adapter& controller);
    bool isSafe(const LogicalDrive& saved, Adapter& controller, const std::string& place);

    // ---- QorReplaySpec.cpp: requests for logical drives ----
    Ret createLogical(Adapter& controller, const LogicalDrive& saved);
    int buildLogicalDriveSpec(Adapter& controller, const LogicalDrive& saved, LogicalDriveSpec& spec) const; // these two: a layout error
    int buildRaidVolumeSpec(const Adapter& controller, const LogicalDrive& saved, LogicalDriveSpec& spec) const;

    // ---- Logs ----
    // One step: a text for the library's error log and a line of the replay log.
    void tell(const std::string& error, const std::string& line, std::source_location where = std::source_location::current()) const;
    // Reports how a step ended; one that failed ends the replay unless it is forced. True when it succeeded.
    bool outcome(const Ret& result, bool forced, const std::string& place, const char* success, const char* failure,
                 const char* end = ". \n", std::source_location where = std::source_location::current());
    void failed(const Ret& result, bool forced); // tells the controller's reason, and throws the result unless the failure is forced
    bool forcesLogicalDrives() const { return force == forceAll || force == forceSize; }

    System& live;
    std::string replayLog; // path
    EnumForceOption force;
    bool retFlag = false;           // a step failed and was forced
    bool retFlagSafeConfig = false; // the check before the replay has told its reason
    bool ncqFlag = false;           // a change takes effect with the next restart
    bool quiet = false;             // the logs are told nothing
    std::uint32_t padding = 10;     // of all sizes, or 0 when there is no room for it
    std::map<const HardDrive*, std::uint64_t> replayPlannedBlocks;
    std::map<const LogicalDrive*, std::uint32_t> made; // the number that each saved logical drive of the controller in hand got
};

// The drives that hold its data, as segments: dedicated spares are listed among them in a document, but do not belong to them.
std::vector<const Chunk*> dataMembers(const LogicalDrive& saved);
// Unset unless the document has a number and nothing else: half read, a mirror could come back as RAID 0.
EnumRaidLevel levelOf(const LogicalDrive& saved);
// The saved size in blocks, nothing for an unknown unit. An older document rounds it down, which a padding in megabytes makes up for.
std::optional<std::uint64_t> sizeInSectors(const LogicalDrive& saved, std::uint32_t padding = 0);
layout::Request requestFor(Adapter& controller, const LogicalDrive& saved, std::uint32_t padding = 0);
layout::Policy policyFor(const Adapter& controller);
// The logical drives of which it is made: itself, or the second level of a RAID volume.
std::vector<LogicalDrive*> partsOf(const LogicalDrive& saved);

// "Controller 0   " and "Controller 0   Logical Drive 3   ", with which lines of the replay log begin.
std::string placeOf(const Adapter& controller);
std::string placeOf(const Adapter& controller, const char* object, std::uint32_t number);
constexpr char noMembers[] = "Error in creating logical drive. No Physical drive found with specified DeviceID";
constexpr char wrongLevel[] = "Error in creating logical drive. The RAID level is unknown, or takes another number of drives";
constexpr char unusableDrive[] = "Error in creating logical drive. A selected device is not available for use";
constexpr char invalidUnit[] = "Error in creating logical drive due to invalid input size unit";
