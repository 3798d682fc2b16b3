// Discards a logical device's cache that the controller preserves.
#pragma once

#include "cli/Out.h"

class PreservedLogicalDrive;

bool clearPreservedCache(Out& out, PreservedLogicalDrive& preserved); // with a line that tells the outcome
