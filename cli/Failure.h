// The sentences that tell a person why a call of the storage library failed. Each also goes into the error log.
#pragma once

#include <string>

#include "cli/Run.h"

std::string getErrorMessage(Run& run, const Ret& ret);
std::string getErrorTunableErrorMessage(Run& run, const Ret& ret); // of a refused error-tunable request
