// The capability table and what a saved configuration brings back of it.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "RaidModel/Interface/AdapterFeatures.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

TEST(AdapterFeatures, WritesWhatIsThereInNumberOrder) {
    AdapterFeatures features;
    EXPECT_EQ(fullTree(features), "<AdapterFeatures/>\n");
    features.setFeature(featSeepromVersion, 3);
    features.setFeature(featRaid5, 1);
    // Numbers outside 0 to featMaxIndex - 1 are ignored when they are set and read as 0.
    features.setFeature(featMaxIndex, 1);
    features.setFeature(FeatureEnum{-1}, 1);
    EXPECT_EQ(features.getFeature(featMaxIndex), 0);
    EXPECT_EQ(features.getFeature(FeatureEnum{-1}), 0);
    // The order is that of the numbers, although the version was set first.
    EXPECT_EQ(fullTree(features), "<AdapterFeatures featRaid5=\"1\" featSeepromVersion=\"3\"/>\n");
    features.setAll(1);
    const std::string text = fullTree(features);
    // Each attribute has one equals sign. One of the 317 numbers has no name and cannot be
    // written, which leaves 316.
    EXPECT_EQ(std::count(text.begin(), text.end(), '='), 316);
}

TEST(AdapterFeatures, RestoresAllButSome) {
    XmlAttributeList_C saved;
    for (const char* name : FeatureStrings)
        if (*name) saved.Append(name, "1");
    AdapterFeatures features;
    features.initFromXML(saved);
    int restored = 0;
    for (int i = 0; i < featMaxIndex; ++i) restored += features.getFeature(FeatureEnum{i});
    // All 316 names were saved with 1, but 85 of them, such as featRaid4, are not taken back, so
    // the sum is 231.
    EXPECT_EQ(restored, 317 - 85 - 1); // one number has no name
    EXPECT_EQ(features.getFeature(featRaid4), 0);
    EXPECT_EQ(features.getFeature(featRaid60RS), 0);
    EXPECT_EQ(features.getFeature(featQuickInit), 1);
    EXPECT_EQ(features.getFeature(featCopyBack), 1);

    XmlAttributeList_C odd;
    odd.Append("featraid6", "1");
    odd.Append("featRaid5", "yes");
    odd.Append("featRaid1", "-1");
    AdapterFeatures table;
    table.setFeature(featRaid5, 1);
    // Names must match in case, a text that is no number gives 0 even where 1 was set before, and
    // a negative number is kept.
    table.initFromXML(odd);
    EXPECT_EQ(table.getFeature(featRaid6), 0);
    EXPECT_EQ(table.getFeature(featRaid5), 0);
    EXPECT_EQ(table.getFeature(featRaid1), -1);
}

} // namespace
