// The record of the controller's dynamic properties.
#pragma once

#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

// Reads the record anew, and the controller's mode from it. A controller without modes, or without any properties, has mode 0.
void RirReadProperties(FSAAPI_CONTEXT& c);
void SendGetDynamicAdapterPropertiesFib(FSAAPI_CONTEXT& c, QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record);
void SendSetDynamicAdapterPropertiesFib(FSAAPI_CONTEXT& c, const QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record);
