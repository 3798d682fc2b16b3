// Snapshots that can be believed. The library makes each new one its current one, however little the controllers answered, and what it
// could not read then looks as if it were gone. All of this runs under the storage library's guard.
#pragma once

#include <cstdint>
#include <functional>

#include "RaidLib/StorLib.h"
#include "storlib/util/StorTypes.h"

bool wasAnswered(const Ret& result); // success, or that the host has no controller

// A block in which the library may take new snapshots. At its end the one from before is current again, unless the new one is accepted.
class SnapshotTrial {
public:
    explicit SnapshotTrial(StorLib& library) : m_library(library), m_earlier(library.getSystem()) {}
    ~SnapshotTrial() {
        if (!m_accepted) m_library.setSystem(m_earlier);
    }
    SnapshotTrial(const SnapshotTrial&) = delete;
    SnapshotTrial& operator=(const SnapshotTrial&) = delete;

    // Takes a snapshot by this call of the library, of all controllers or of one. One that shows other controllers, devices or logical
    // drives than before, or other states of them, is taken again until two agree. False: they never did, or a controller could not be
    // read.
    bool take(const std::function<Ret()>& call, std::uint32_t controller = kUnset);
    void accept() { m_accepted = true; }

    System* earlier() const { return m_earlier; } // null: there was none

private:
    StorLib& m_library;
    const RefSystem m_earlier;
    bool m_accepted = false;
};

// False: the new snapshot could not be believed. It then serves only where it loses nothing that the present one has.
bool renewSnapshot(StorLib& library);
