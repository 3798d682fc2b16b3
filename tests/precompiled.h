// What every test includes, compiled once.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "storlib/util/Ret.h"

// How a failed assertion shows a result: "-5, API 325, values 0 and 0".
inline void PrintTo(const Ret& result, std::ostream* out) {
    *out << result.getReturn() << ", API " << result.getAPIReturn() << ", values " << result.getUnsignedReturn() << " and "
         << result.getSignedReturn();
}
