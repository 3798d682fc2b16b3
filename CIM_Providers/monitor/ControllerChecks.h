// The state of a controller, and what changed between two snapshots of it.
#pragma once

#include "CIM_Providers/monitor/Reporter.h"

// Else a drive that only one of the two has may be a gap of the other.
bool haveAllDrives(const Adapter* newAdapter, const Adapter* oldAdapter);

void checkAdapter(Reporter& events, Adapter* adapter, bool isFirstStart);

// With `remind` what lasts is reported again. False: the controller has no earlier state or has come back from a failure, and is to be
// checked like a new one.
bool compareAdapter(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter, bool remind);

// ---- Nothing in the system calls this ----

bool compareRelativeChanges(Adapter* a, Adapter* b); // another number of logical drives
