// Extrinsic methods: which names a class hands on to the routines, and what the client gets for their results.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "CIM_Providers/values/CIMTypes.h"

namespace qor::cim::fwf {

struct MethodLines {
    const char *enter, *exit;
    std::uint32_t level = 0; // 0: trace lines
};

// The first rule that lists the method holds, else the last one.
struct MethodRule {
    std::span<const char* const> names = {};          // compared with case
    std::uint32_t (*result)(std::uint32_t) = nullptr; // what becomes of the routine's result; null: no routine runs
    std::uint32_t unlisted = 1;                       // in the last rule: the result for a name that no rule lists
    void (*answer)(CIMMethodParam& out) = nullptr;    // output where no routine runs
    std::optional<std::uint32_t> exception = {};      // what a CIMException becomes; none: it passes on
    const MethodLines* lines = nullptr;
};

// A class without rules answers 7.
std::uint32_t forwardMethod(std::span<const MethodRule> rules, const CIMObjectPath& path, const std::string& method,
                            const CIMMethodParam& in, CIMMethodParam& out);

// Results that several classes share.
constexpr std::uint32_t sameResult(std::uint32_t result) { return result; }
template <std::uint32_t failure>
constexpr std::uint32_t zeroOr(std::uint32_t result) {
    return result == 0 ? 0 : failure;
}
void answerRole(CIMMethodParam& out); // Role "Administrator"

} // namespace qor::cim::fwf
