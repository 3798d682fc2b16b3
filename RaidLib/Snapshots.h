// The snapshot that counts. The library makes each new one its current one, however little the controllers answered. What one did not tell
// is shown as the last read of its handle had it; what that did not have either looks as if it were gone, and states that rest on it are
// guesses. Here each controller is judged by itself, so that none is doubted for the sake of another:
//   one that was read whole counts as it is now;
//   one that does not answer counts at once, and shows its state;
//   of one that was read with gaps counts what was known before, until a second look shows the same news again.
// All of this runs under the storage library's guard.
#pragma once

#include <functional>

#include "RaidLib/StorLib.h"

class Adapter;
class HardDrive;

// Why the snapshot lacks something of the controller (enclosures do not count), or of its logical drives.
Ret readResult(const Adapter& controller);
Ret logicalDrivesReadResult(const Adapter& controller);

bool answers(const Adapter& controller);             // else its state is all that is known of it
bool isReadWhole(const Adapter& controller);         // it answers, and the snapshot has all of it
bool hasAllButEnclosures(const Adapter& controller); // it answers, and at most some enclosure does not
bool showsAllDrives(const Adapter& controller);      // it answers, and what the snapshot does not have is gone
bool hasAllLogicalDrives(const Adapter& controller); // it answers, and no space is in use that looks free
bool showsUse(const HardDrive& drive);               // what looks free on it is free

enum class Renewal {
    failed,    // there is no new snapshot; the present one stays
    unsettled, // there is one, but a controller should be read again soon
    settled,
};
// Of all controllers. What is known from before the first snapshot may come from a stored one.
Renewal renewSnapshot(StorLib& library, System* stored = nullptr);

// Whether controllers have come, gone, fallen silent or begun to answer since the snapshot was taken, or can be read whole again. Those
// that were are sent three requests at most.
bool isHostAsBefore(StorLib& library, System* snapshot);

// A block in which the library may take snapshots that only serve a moment. At its end the one from before is current again.
class SnapshotTrial {
public:
    explicit SnapshotTrial(StorLib& library) : m_library(library), m_earlier(library.getSystem()) {}
    ~SnapshotTrial() { m_library.setSystem(m_earlier); }
    SnapshotTrial(const SnapshotTrial&) = delete;
    SnapshotTrial& operator=(const SnapshotTrial&) = delete;

    // Takes one by this call of the library, of all controllers or of one. False: there is none, or what was read does not suffice.
    bool take(const std::function<Ret()>& call, bool (*suffices)(const Adapter&) = hasAllButEnclosures);

    System* earlier() const { return m_earlier; } // null: there was none

private:
    StorLib& m_library;
    const RefSystem m_earlier;
};
