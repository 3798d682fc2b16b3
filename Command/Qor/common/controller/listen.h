// The controller's events on their way to the clients.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

void RirGeneralCallbackShell(FSAAPI_CONTEXT& c, std::uint32_t eventType, const RIR_EVENT_DETAILS* details);

// Ends the event thread and closes both event channels.
void AIF_StopThreadProcessing(FSAAPI_CONTEXT& c);

// ---- Nothing in the system calls this ----

RIR_STATUS AIF_StartThreadProcessing(FSAAPI_CONTEXT& c);
