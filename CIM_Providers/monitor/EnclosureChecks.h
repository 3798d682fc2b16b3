// The state of enclosures with their fans and power supplies, and what changed between two snapshots of them.
#pragma once

#include <vector>

#include "CIM_Providers/monitor/Reporter.h"

class RaidObject;
class SESElement;

void checkSafte(Reporter& events, Adapter* adapter);
void compareSafte(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter);

// ---- Nothing in the system calls this ----

SESElement* getSESElement(const std::vector<RaidObject*>& elements, const SESElement* wanted); // of the same type and name
