// The two views of a logical drive, each property under the prefix of its class: the pool (SP) with its capabilities (SC), and the volume
// (SV) that the pool holds.
#pragma once

#include "CIM_Providers/cache/View.h"

class Adapter;
class LogicalDrive;

void readPool(LogicalDrive& drive, View& view);
void updateVirtualDisk(Adapter& adapter);
