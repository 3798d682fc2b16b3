// What the controllers themselves report: which of their events call for a new snapshot, and which become events of the monitor.
#pragma once

#include "CIM_Providers/monitor/Reporter.h"
#include "CIM_Providers/monitor/RirEventCollection.h"

LogicalDrive* getPrimaryContainer(Adapter* adapter, std::uint32_t container); // whose number it is, or a member's

bool configNeedsRefresh(const RirEvents& records);
bool PassThroughEvents(Reporter& events, Adapter* controller, const RirEvents& records); // true: the backup module reported
void PassThroughEventsNeedRefresh(Reporter& events, Adapter* controller, const RirEvents& records);
void checkTranslateEvents(Reporter& events, Adapter* controller, const RirEvents& records);
