// Finds a capability by its name.
#include "storlib/util/Features.h"

#include <unordered_map>

FeatureEnum featureNamed(std::string_view name) {
    static const auto numbers = [] {
        std::unordered_map<std::string_view, FeatureEnum> all;
        for (int i = 0; i < featMaxIndex; ++i) all.emplace(FeatureStrings[i], static_cast<FeatureEnum>(i));
        return all;
    }();
    const auto found = numbers.find(name);
    return found == numbers.end() || name.empty() ? featMaxIndex : found->second; // an empty name is a number without a capability
}
