// Deleting a logical drive.
#pragma once

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Which drives a deletion is for: those that hold no data; also mounted ones; or whatever goes on at the drive.
enum class Deletion { ofUnused, ofMounted, byForce };
void deleteDrive(FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER& id, Deletion how);
