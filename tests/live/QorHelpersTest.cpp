// Conversions between the controller's codes and those of the model.
#include <gtest/gtest.h>

#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorSmart.h"

namespace {

// Every level is turned into the controller's type for every way of initialising, and the record
// made from it must lead back to the same level.
TEST(RaidLevels, CreatedTypesReadBackAsTheirLevel) {
    constexpr std::uint32_t reedSolomon = 0x100;
    const EnumRaidLevel levels[] = {raidLevel0,           raidLevel1, raidLevel1E, raidLevel5,   raidLevel5EE,  raidLevel10,
                                    raidLevel50,          raidLevel6, raidLevel60, raidLevel6RS, raidLevel60RS, raidLevelSpannedVolume,
                                    raidLevelSimpleVolume};
    for (const EnumRaidLevel level : levels) {
        for (int method = initBuild; method <= initSkip; ++method) {
            RIR_CONTAINER_INFO_EXTND record{};
            record.extendedType = getRirRaidLevel(level, EnumInitMethod(method));
            // The type alone is not relied on: a simple volume has one member, and the others get
            // 4, enough for each level in the list.
            record.memberCount = level == raidLevelSimpleVolume ? 1 : 4;
            // This bit goes only with the two Reed-Solomon levels; the plain RAID 6 and 60 must be
            // recognised without it.
            record.stateBits = level == raidLevel6RS || level == raidLevel60RS ? reedSolomon : 0;
            EXPECT_EQ(getRaidLevelFromRir(&record), level) << "method " << method << ", type " << record.extendedType;
        }
    }
    // A fixed number catches an error that both directions share, which the round trip above would
    // miss.
    EXPECT_EQ(getRirRaidLevel(raidLevel5, initClear), 8u);
    // Values outside the known ones have a defined result both ways: type 0 and raidLevelUnset.
    EXPECT_EQ(getRirRaidLevel(EnumRaidLevel(3), initBuild), 0u);
    RIR_CONTAINER_INFO_EXTND unknown{};
    unknown.extendedType = 200;
    EXPECT_EQ(getRaidLevelFromRir(&unknown), raidLevelUnset);
}

// The drives of the second document move into the root element of the first, and the second root
// is dropped.
TEST(SmartDocuments, JoinWhateverIsThere) {
    const char* const sata = "<SmartStats a=\"1\">\n<PhysicalDriveSmartStats id=\"1\" >\n</PhysicalDriveSmartStats>\n</SmartStats>\n";
    const char* const sas = "<SASSmartStats a=\"1\">\n<PhysicalDriveSmartStats id=\"2\" >\n</PhysicalDriveSmartStats>\n</SASSmartStats>\n";
    EXPECT_EQ(mergeSmartStats(sata, sas),
              "<SmartStats a=\"1\">\n<PhysicalDriveSmartStats id=\"1\" >\n</PhysicalDriveSmartStats>\n"
              "\n<PhysicalDriveSmartStats id=\"2\" >\n</PhysicalDriveSmartStats>\n</SmartStats>");
    EXPECT_EQ(mergeSmartStats(sata, nullptr),
              "<SmartStats a=\"1\">\n<PhysicalDriveSmartStats id=\"1\" >\n</PhysicalDriveSmartStats>\n</SmartStats>");
    // Without a usable document a bare root remains, so the result is still well formed.
    EXPECT_EQ(mergeSmartStats("", "<SASSmartStats>cut off"), "<SmartStats></SmartStats>");
}

} // namespace
