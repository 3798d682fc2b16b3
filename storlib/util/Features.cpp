// Finds a capability by its name.
#include "storlib/util/Features.h"

#include <algorithm>

FeatureEnum featureNamed(std::string_view name) {
    if (name.empty()) // the text of the number without a capability
        return featMaxIndex;
    const auto found = std::find(FeatureStrings.begin(), FeatureStrings.end() - 1, name);
    return static_cast<FeatureEnum>(found - FeatureStrings.begin());
}
