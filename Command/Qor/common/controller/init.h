// What the library reads of a controller when it opens it, and again with every refresh.
#pragma once

#include <cstdint>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_api.h"

struct FSAAPI_CONTEXT;

inline constexpr RirRevision apiRevision{0x07040400, rirBuild};

bool RirIsAdapterPaused(FSAAPI_CONTEXT& c);
// The part of an enumeration record that comes from the firmware's records.
void PopulateOSIndependentPartAdapterEnum(_tagRIR_ADAPTER_ENUM_INFO& info, const _ADAPTER_INFO_STRUCT& adapter,
                                          const _ADAPTER_SUPPLEMENT_INFO_STRUCT* supplement);

// Registers the context under a handle and reads everything that later commands test.
void RirInternalCommonContextInit(FSAAPI_CONTEXT& c, std::uint32_t callerBuild);
// Reads again all that can change while a controller is open. What the driver fails to read stays as it was; the first failure is thrown
// when the rest has been read.
void RirReadWhatCanChange(FSAAPI_CONTEXT& c);
// Reads the limits of the RAID levels and derives the RAID support mask and the largest member counts.
void RirReadRaidLimits(FSAAPI_CONTEXT& c);

enum RevComponent : std::uint32_t { revApplication = 1, revApi = 4, revFirmware = 7 };
bool RevCheckCompatibility(std::uint32_t self, std::uint32_t other, std::uint32_t otherBuild);
