// The controller's jobs as tasks of the API, and the clients that follow their progress.
#pragma once

#include <cstdint>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

RIR_TASK_DESCRIPTOR CB_JobDescToTaskDesc(FSAAPI_CONTEXT& c, const AifJobDesc& job);
RIR_TASK_INFO CB_JobPRToTaskInfo(FSAAPI_CONTEXT& c, const AifJobProgressReport& report);
