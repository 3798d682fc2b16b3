// The capabilities that a controller may have: their numbers, and the names under which configuration files hold them.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>

enum FeatureEnum : std::int32_t {
#define FEATURE(number, name) name = number,
#include "storlib/util/features.inc"
#undef FEATURE
};

// The name of each capability at its number; the one number without a capability has the empty text.
inline constexpr auto FeatureStrings = [] {
    std::array<const char*, featMaxIndex + 1> names{};
    names.fill("");
#define FEATURE(number, name) names[number] = #name;
#include "storlib/util/features.inc"
#undef FEATURE
    return names;
}();

FeatureEnum featureNamed(std::string_view name); // featMaxIndex when there is none
