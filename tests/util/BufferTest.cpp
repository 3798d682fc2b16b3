// Owned byte arrays, growing stores and numbers in device pages.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "storlib/util/Buffer.h"

namespace {
const unsigned char kBytes[] = {0x41, 0x42, 0x43, 0x44, 0x05};

// The text and its size are certain only once the stream is flushed or closed, so fclose comes
// before the copy. The memory from open_memstream belongs to the caller and is freed here.
std::string printed(const std::function<void(std::FILE*)>& print) {
    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* out = open_memstream(&text, &size);
    print(out);
    std::fclose(out);
    std::string result(text, size);
    std::free(text);
    return result;
}
// Gives 0 when nothing is thrown; an exception of another type passes through and fails the test.
int thrownCode(const std::function<void()>& call) {
    try {
        call();
    } catch (const DynamicBufferException& e) {
        return e.code;
    }
    return 0;
}
} // namespace

TEST(Buffer, AllocKeepsTheFrontOnlyWhenAsked) {
    Buffer buffer(4, kBytes);
    buffer.Alloc(8, true);
    EXPECT_EQ(buffer.Size(), 8u);
    EXPECT_EQ(std::memcmp(buffer.Ptr(), kBytes, 4), 0);
    buffer.Alloc(2, true);
    EXPECT_EQ(buffer, Buffer(2, kBytes));
    // Without the request to keep them, the old bytes must be gone even though the size stays 2.
    buffer.Alloc(2, false);
    EXPECT_EQ(buffer, Buffer(2));
    EXPECT_EQ(buffer.Alloc(0, true), nullptr);
    EXPECT_EQ(buffer, Buffer());
    // A size without a source gives an empty buffer, not five bytes of unknown content.
    EXPECT_EQ(Buffer(5, nullptr), Buffer());
}

TEST(Buffer, NumbersPastTheEndOfAPageReadAsZero) {
    const Buffer page(5, kBytes);
    EXPECT_EQ(be16(page, 0), 0x4142u);
    EXPECT_EQ(be32(page, 1), 0x42434405u);
    EXPECT_EQ(le16(page, 0), 0x4241u);
    EXPECT_EQ(le32(page, 0), 0x44434241u);
    // Bytes 3 and 4 are 44 and 05; the two missing ones count as zero at the low end, giving
    // 0x44050000.
    EXPECT_EQ(be32(page, 3), 0x44050000u);
    EXPECT_EQ(be32(page, 100), 0u);
    EXPECT_EQ(hex(page, 3, 3), "440500");
}

TEST(Buffer, Dumps) {
    // Each word is printed with its last byte first, so 41 42 43 reads 434241 and CBA. Missing
    // bytes show as dashes, and the unprintable 05 as a blank in the text column.
    EXPECT_EQ(printed([](auto* out) { Buffer(3, kBytes).Print(out); }), "0000: --434241 :  CBA\n");
    EXPECT_EQ(printed([](auto* out) { Buffer(5, kBytes).Print(out); }), "0000: 44434241 : DCBA\n0004: ------05 :     \n");
    EXPECT_EQ(printed([](auto* out) { Buffer().Print(out); }), "0000: -------- :     \n");
    EXPECT_EQ(printed([](auto* out) { Buffer(5, kBytes).RawHexPrint(out); }), "41 42 43 44 05 ");
}

TEST(DynamicBuffer, KeepsBytesOrRefuses) {
    DynamicBuffer buffer(16);
    std::memcpy(buffer.Buffer(), "0123456789abcdef", 16);
    // Eight bytes cannot be kept in four. The refusal must come before the old block is touched,
    // as the size and content checked below show.
    EXPECT_EQ(thrownCode([&] { buffer.AllocAndPreserve(4, 8); }), 2);
    EXPECT_EQ(thrownCode([&] { buffer.AllocAndPreserve(0, 8); }), 2);
    EXPECT_EQ(buffer.Size(), 16u);
    // Compares nine bytes: the eight kept ones and a zero, where the old content had an 8.
    EXPECT_EQ(std::memcmp(buffer.AllocAndPreserve(32, 8), "01234567\0", 9), 0);

    char mine[8] = "before";
    EXPECT_EQ(thrownCode([&] { buffer.AttachAndPreserve(mine, 8, 9); }), 2);
    // Copies the first two bytes of the buffer over the start of mine, so "before" becomes
    // "01fore". The array stays the caller's, and Free only lets go of it.
    EXPECT_EQ(buffer.AttachAndPreserve(mine, 8, 2), mine);
    EXPECT_FALSE(buffer.OwnBuffer());
    EXPECT_STREQ(mine, "01fore");
    buffer.Free();
    EXPECT_STREQ(mine, "01fore");
    EXPECT_EQ(buffer.Size(), 0u);
}
