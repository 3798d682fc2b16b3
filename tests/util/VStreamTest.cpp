// Text and numbers as the text builder formats them, and how it finds room.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "storlib/util/VStream.h"

using namespace VStream_NS;

namespace {
std::string written(const std::function<void(VStream&)>& write) {
    // Starting without any room makes each case exercise the growth of the buffer as well.
    // Terminate has to come before the text is read as a C string.
    VStream stream(0);
    write(stream);
    stream.Terminate();
    return stream.Buffer();
}
} // namespace

TEST(VStream, Formats) {
    // The first value selects the bits to change and the second gives their new state, so this
    // clears the flag that suppresses the separators.
    constexpr VStreamFlag_MC thousands{no1000sep.mask, 0};
    // A field width applies to one item and is then forgotten, so the "7" after a padded 42 stands
    // unpadded. In base 16 an int of -1 shows its 32 bits. Exponents follow the rounding: 1048575
    // is just below 1024 squared but prints as 1.000k2. With power1024stepup the unit changes from
    // 1000 on, so 1010 / 1024 gives 0.986k1.
    const struct {
        std::function<void(VStream&)> write;
        const char* text;
    } cases[] = {
        {[](auto& s) { s << 1234567 << ' ' << -42 << "," << std::uint64_t(-1) << INT64_MIN; },
         "1234567 -42,18446744073709551615-9223372036854775808"},
        {[](auto& s) { s << showpositive << 5; }, "+5"},
        {[&](auto& s) { s << thousands << 1234567 << ' ' << 123; }, "1,234,567 123"},
        {[](auto& s) { s << VStreamFieldWidth_MC{5} << centerleftjustify << "ab" << '|'; }, " ab  |"},
        {[](auto& s) { s << VStreamFieldWidth_MC{5} << centerrightjustify << "ab" << '|'; }, "  ab |"},
        {[](auto& s) { s << VStreamFieldWidth_MC{5} << rightjustify << 42 << 7; }, "   427"},
        {[](auto& s) {
             // The width covers the part before the decimal point, so the 2 is padded to four
             // places and the fraction follows.
             s << decimaljustify << VStreamFieldWidth_MC{4};
             s.Put(2.5);
         },
         "   2.5"},
        {[](auto& s) { s << base16 << 0 << ' ' << 255 << ' ' << -1 << ' ' << -2 << ' ' << std::uint16_t(255); },
         "0x0 0xff 0xffffffff 0xfffffffe 0xff"},
        {[](auto& s) { s << base16 << capitals << VStreamNumericPrecision_MC{4} << 255; }, "0x00FF"},
        {[](auto& s) { s << power10 << 12345; }, "1.235e4"},
        {[](auto& s) { s << power10 << VStream_NS::truncate << 12345; }, "1.234e4"},
        {[](auto& s) { s << engineering << 12345; }, "12.35e3"},
        {[](auto& s) { (s << power10).Put(0.05); }, "5.000e-2"},
        {[](auto& s) { (s << engineering).Put(0.05); }, "50.00e-3"},
        {[](auto& s) { (s << engineering).Put(0.5); }, "500.0e-3"},
        {[](auto& s) { s << power1024 << 1536 << ' ' << 1048575 << ' ' << -2048; }, "1.500k1 1.000k2 -2.000k1"},
        {[](auto& s) { s << power1024 << noexponent << 1536; }, "1.500"},
        {[](auto& s) { s << power1024 << power1024stepup << 1010 << ' ' << 1023999; }, "0.986k1 0.977k2"},
        {[](auto& s) {
             // Doubles are rounded to 15 significant digits, which turns 0.3 - 0.1 into 0.2, and
             // negative zero loses its sign. Values beyond 64 bits are limited to the largest
             // unsigned number, rounded in the same way: 184467440737096 and five zeros.
             for (const double value : {0.1, 2.5, -0.0, -0.75, 1e15 / 7, 0.3 - 0.1, 1e300, HUGE_VAL}) s.Put(value), s << ' ';
         },
         "0.1 2.5 0 -0.75 142857142857143 0.2 18446744073709600000 18446744073709600000 "},
        {[](auto& s) {
             // A fixed number of decimals rounds with a carry, from 9.999 to 10.00, and fills up
             // with zeros.
             s << VStreamDecimalPrecision_MC{2};
             s.Put(9.999), s << ' ', s.Put(3.0);
         },
         "10.00 3.00"},
        {[](auto& s) { (s << noleadzero).Put(0.25); }, ".25"},
        {[](auto& s) { s.PutChar(0x20ac); }, "?"},
    };
    for (const auto& row : cases) EXPECT_EQ(written(row.write), row.text);
}

TEST(VStream, GrowsByDoublingThenByPages) {
    // An empty buffer starts with 32 bytes, and 3000 doubles to 6000. At 5000 doubling has ended:
    // 5096 bytes are rounded up to two pages of 4096.
    const struct { std::uint32_t size, more, grown; } cases[] = {{0, 1, 32}, {3000, 4996, 6000}, {5000, 5096, 8192}};
    for (const auto& row : cases) {
        VStream stream(row.size);
        stream.PutByte('x', row.more);
        EXPECT_EQ(stream.BufferSize(), row.grown);
    }
}

TEST(VStream, ACallersArrayStartsAgainWhenFull) {
    char array[16] = {};
    VStream stream(array, sizeof array);
    stream << "12345678";
    EXPECT_FALSE(stream.IsOverflow());
    // A caller's array cannot grow. Eight more bytes do not fit behind the first eight, so writing
    // starts again at the front, the old text is lost and the overflow flag records it.
    stream.PutBytes("abcdefgh", 8);
    EXPECT_TRUE(stream.IsOverflow());
    EXPECT_EQ(stream.PutOffset(), 8u);
    stream.Terminate();
    EXPECT_STREQ(array, "abcdefgh");
    // Twenty bytes would not fit even into the empty array. The exception comes before any byte
    // changes, so the text is still intact afterwards.
    EXPECT_THROW(stream.PutByte('x', 20), VStreamException);
    EXPECT_STREQ(array, "abcdefgh");
}

TEST(VStream, ReopensAClosedTag) {
    EXPECT_EQ(written([](auto& s) {
                  s << "<a/>";
                  // This takes the "/>" off the end so that another attribute can follow.
                  s.PopEOT();
                  s << " b=\"1\"";
                  s.PushEOT();
                  // The second call finds the tag closed already and adds nothing.
                  s.PushEOT();
              }),
              "<a b=\"1\"/>");
}
