// For operations that must not go by an old snapshot: while this object lives, the library works on one controller as it is now.
// Clients name their targets by number, after what they were shown. Where another process has since given a number to something else, the
// operation is refused until a client has looked again.
#pragma once

#include <cstdint>

#include "CIM_Providers/values/Names.h"
#include "RaidLib/Snapshots.h"
#include "storlib/util/Addr.h"

void needAsShown(const Addr& target); // throws FSAIF_INVALID_OBJECT_REF

// Throws FSAIF_FW_FAILURE when the controller cannot be read, FSAIF_INVALID_OBJECT_REF when the number is another controller's now. For an
// operation on one target an enclosure, say, may stay unread.
class CurrentController {
public:
    explicit CurrentController(std::uint32_t controller, bool (*suffices)(const Adapter&) = hasAllButEnclosures);
    explicit CurrentController(const _vdiskIdf& target) : CurrentController(target.controller, hasAllLogicalDrives) { needSame(target); }
    explicit CurrentController(const _pdiskIdf& target) : CurrentController(target.controller, hasAllLogicalDrives) { needSame(target); }

    // Each throws FSAIF_INVALID_OBJECT_REF. What clients know nothing of passes, and so does what is gone.
    void needSame(const _vdiskIdf& drive) const; // when it is another logical drive
    void needSame(const _pdiskIdf& disk) const;  // when it is another hard drive, or a further logical drive uses it

private:
    SnapshotTrial m_trial;
};
