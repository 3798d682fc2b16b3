// Why a call of the storage library failed. The sentences, which tell a person, also go into the error log.
#pragma once

#include <string>

#include "cli/Run.h"

std::string getErrorMessage(Run& run, const Ret& ret);
std::string getErrorTunableErrorMessage(Run& run, const Ret& ret); // of a refused error-tunable request
bool isUnfitImage(const Ret& ret);                                 // the firmware in the file is not meant for the controller
