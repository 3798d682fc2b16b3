#include <gtest/gtest.h>

#include <set>
#include <string>

#include "storlib/util/Addr.h"
#include "storlib/util/CSVWriter.h"
#include "storlib/util/XMLWriter.h"

namespace {

template <class Write>
std::string written(Write write) {
    char* text = nullptr;
    XMLWriter writer(&text);
    write(writer);
    return text ? text : "";
}

TEST(XMLWriter, WritesEachKindOfAttribute) {
    char ascii[] = "\xE9<";
    EXPECT_EQ(written([&](XMLWriter& w) {
                  w.writeLong("a", -1);
                  w.writeULong("b", 4294967295u);
                  w.writeUIntHex("c", 0xAB);
                  w.writeI64("d", -1);
                  w.writeU64("e", UINT64_MAX);
                  w.writeBool("f", true);
                  w.writeDouble("g", 1.5);
                  w.writeDoubleToThreeDecimal("h", 0.0005);
                  w.writeChar("i", '&');
                  w.writeBinary("j", "\x0A\xFF", 2);
                  w.writeBinary("k", "", 0);
                  w.writeString("l", "\"<\t'\xE9>");
                  w.writeASCIIString("m", ascii);
              }),
              " a=\"-1\" b=\"4294967295\" c=\"0xab\" d=\"-1\" e=\"18446744073709551615\" f=\"true\" g=\"1.500000\" h=\"0.001\""
              " i=\"&amp;\" j=\"0a ff\" k=\"\" l=\"&quot;&lt;DELIM&apos;\u00E9&gt;\" m=\"i&lt;\"");
    EXPECT_STREQ(ascii, "i<");
    EXPECT_EQ(written([](XMLWriter& w) { w.writeDouble("x", 1e300); }).size(), 301u + 7 + 5);
}

TEST(XMLWriter, WritesAddresses) {
    Addr2 address;
    address.setAdapterID(0);
    address.setStorLibType(EnumStorLibType(9));
    EXPECT_EQ(written([&](XMLWriter& w) { w.writeObject(address); }), "<Addr storlibType=\"9\" controllerID=\"0\"/>");
    EXPECT_EQ(written([&](XMLWriter& w) { w.writeObject(static_cast<const Addr&>(address)); }), "<Addr controllerID=\"0\"/>");
    EXPECT_EQ(written([&](XMLWriter& w) { w.writeAddrAll(address); }),
              " controllerID=\"0\" arrayID=\"2147483647\" logicalDriveID=\"2147483647\" channelID=\"2147483647\" deviceID=\"2147483647\""
              " chunkID=\"9223372036854775807\" itemID=\"2147483647\" phyID=\"2147483647\"");
}

TEST(XMLWriter, GrowsItsTextAndKeepsTheCallersPointerUpToDate) {
    char* text = new char[3]{"ab"};
    XMLWriter writer(&text);
    std::set<std::uint32_t> sizes;
    std::string expected;
    while (expected.size() < 150000) {
        writer.append("0123456789");
        expected += "0123456789";
        sizes.insert(writer.getBuffSize());
    }
    EXPECT_EQ(text, expected);
    EXPECT_EQ(writer.getStrSize(), expected.size());
    EXPECT_EQ(sizes, (std::set<std::uint32_t>{512, 1024, 2048, 4096, 8192, 16384, 32768, 65536, 131072, 196608}));

    char* other = nullptr;
    XMLWriter large(&other);
    large.writeRawString(std::string(600, 'x').c_str());
    EXPECT_EQ(large.getBuffSize(), 602u);
}

TEST(CSVWriter, SeparatesNumbersByCommas) {
    char* text = nullptr;
    CSVWriter writer(&text);
    writer.writeInt(-1);
    writer.writeU64(UINT64_MAX);
    writer.writeRawString("end\n");
    writer.writeRawString(nullptr);
    EXPECT_STREQ(text, "-1,18446744073709551615,end\n");
}

} // namespace
