// The controller's notifications as events of the API.
#pragma once

#include <cstdint>
#include <span>

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Turns a firmware notification into an event of the API; false when it is not one. A text goes on behind the notification.
bool ParseAifEventNotifyFib(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> notification, tag_RIR_EVENT& event);
