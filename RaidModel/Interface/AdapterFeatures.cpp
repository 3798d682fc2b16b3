// The capability table and its attributes in the controller's element.
#include "RaidModel/Interface/AdapterFeatures.h"

#include <algorithm>

#include "RaidModel/Interface/Attributes.h"
#include "storlib/util/StorDebug.h"

namespace {

// All are written, but a saved configuration does not bring these back.
constexpr struct {
    // Both ends count and refer to indexes in the feature table: {9, 10} keeps out two features,
    // {2, 2} just one.
    int first, last;
} kNotRestored[] = {{2, 2},     {9, 10},    {17, 22},   {24, 24},   {28, 28},   {91, 91},   {102, 102}, {114, 114},
                    {197, 199}, {201, 259}, {262, 262}, {281, 281}, {290, 291}, {293, 295}, {297, 297}, {314, 314}};

} // namespace

AdapterFeatures::AdapterFeatures() { StorDebugTracer t(getStorLibType(), 0x4020, "AdapterFeatures::AdapterFeatures()"); }

AdapterFeatures::AdapterFeatures(const AdapterFeatures& other) : RaidObject(other), values(other.values) {
    StorDebugTracer t(getStorLibType(), 0x4020, "AdapterFeatures::AdapterFeatures(const AdapterFeatures &)");
}

AdapterFeatures::~AdapterFeatures() { StorDebugTracer t(getStorLibType(), 0x4020, "AdapterFeatures::~AdapterFeatures()"); }

// An index below 0 or from featMaxIndex upwards is ignored here, and getFeature answers 0 for it,
// so neither leaves the array.
void AdapterFeatures::setFeature(FeatureEnum feature, int value) {
    if (feature >= 0 && feature < featMaxIndex) values[feature] = value;
}

int AdapterFeatures::getFeature(FeatureEnum feature) const { return feature >= 0 && feature < featMaxIndex ? values[feature] : 0; }

void AdapterFeatures::setAll(int value) {
    for (int i = 0; i < featMaxIndex; ++i) setFeature(static_cast<FeatureEnum>(i), value);
}

// Zeros are left out of the document, as are features whose name is empty. The values are visited
// for the full form alone; reading them back is the work of initFromXML.
void AdapterFeatures::describe(Attributes& visit) {
    for (int i = 0; i < featMaxIndex; ++i)
        if (values[i] && *FeatureStrings[i]) visit(FeatureStrings[i], values[i], Full);
}

// An attribute that is absent leaves its value as it was. Index 18 lies within {17, 22}, so its
// attribute is passed over even when present.
void AdapterFeatures::initFromXML(XmlAttributeList_C& list) {
    for (int i = 0; i < featMaxIndex; ++i)
        if (const char* value = list.Find(FeatureStrings[i]);
            value && std::ranges::none_of(kNotRestored, [&](const auto& range) { return i >= range.first && i <= range.last; }))
            values[i] = parseNumber<std::int32_t>(value, 10);
}
