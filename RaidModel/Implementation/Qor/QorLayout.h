// What the layout engine needs to know of a controller, its drives and its logical drives.
#pragma once

#include "storlib/layout/Change.h"
#include "storlib/layout/Layout.h"

class Adapter;
class HardDrive;
class LogicalDrive;

layout::Limits limitsOf(const Adapter& adapter);
// Rebuilds the drive's free space. The segments of the logical drive `source`, which is about to change, count as free.
layout::Drive driveOf(const HardDrive& drive, const LogicalDrive* source = nullptr);
layout::Source sourceOf(LogicalDrive& logicalDrive);
// Whether a logical drive is being reconfigured on a drive that this change would touch.
bool anyMorphingComponents(Adapter& adapter, const layout::Source& source, const layout::Request& target);
