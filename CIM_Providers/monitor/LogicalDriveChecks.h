// The state of logical drives, and what changed between two snapshots of them.
#pragma once

#include "CIM_Providers/monitor/Reporter.h"

void checkLogicalDrives(Reporter& events, Adapter* adapter);
void compareLogicalDrives(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter, bool remind); // `remind`: of critical drives

std::uint32_t getRaidFamily(const LogicalDrive* drive); // one digit for each kind of member; the highest is set for two levels

// ---- Nothing in the system calls this ----

bool compareRelativeChanges(const LogicalDrive* a, const LogicalDrive* b);
