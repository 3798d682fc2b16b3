// The state of physical drives, what changed between two snapshots of them, and the map of where they are.
#pragma once

#include "CIM_Providers/monitor/Reporter.h"

class RaidObject;

void checkPhysicalDrives(Reporter& events, Adapter* adapter);
void comparePhysicalDrives(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter);
void logSASDriveMap(Reporter& events, Adapter* controller);

// ---- Nothing in the system calls these ----

bool compareRelativeChanges(const HardDrive* a, const HardDrive* b);
bool isVendorSupported(const RaidObject* object);
