// Taking away what is configured on a controller. Each replaces the snapshot. A controller that is not read whole keeps all its
// drives as they are. A logical drive that it does not delete ends it; a hard drive that keeps its role does not, but the result is its
// failure.
#pragma once

#include "storlib/util/Addr.h"
#include "storlib/util/Ret.h"

class StorLibPlugin;

Ret removeConfiguration(StorLibPlugin& library, Addr controller); // its logical drives, then all roles of its hard drives
Ret resetConfiguration(StorLibPlugin& library, Addr controller);  // and the times of its power management
