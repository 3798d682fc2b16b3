// The record of a logical drive that callers of the API get.
#pragma once

#include "Command/Qor/common/link/snapshot.h"

// Conversions of the firmware's record into the API's, for drives offline and online.
void CT_ConvertCtrInfo(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record, RIR_CONTAINER_INFO_EXTND& info);
void CT_ConvertOnlineCtrInfo(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& config, const RirQorIoLogDevInfo& device,
                             RIR_CONTAINER_INFO_EXTND& info);
void CT_MoveCreationInfo(const Partition& partition, RIR_CONTAINER_INFO_HEAD& info);
