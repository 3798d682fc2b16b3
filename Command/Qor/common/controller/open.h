// The ways to name a controller.
#pragma once

#include <string>

#include "storlib/os/rir_base.h"

RIR_STATUS RirParseAdapterName(const std::wstring& name, std::wstring& adapter, std::wstring& server, std::wstring& domain);
