// Which kind of object an address names, and how addresses compare and copy.
#include <gtest/gtest.h>

#include "storlib/util/Addr.h"

namespace {
// Short names for the unset values of the 32-bit fields and of the 64-bit chunk ID, so that each
// row below reads as a pattern of set and unset fields.
constexpr auto U = kUnset;
constexpr auto V = kUnset64;
} // namespace

TEST(Addr, KindFollowsFromTheSetFields) {
    // The sixth argument is the chunk ID. Zero counts as set there: device 2 with chunk 0 is a
    // chunk, and the same row with V is a device. One field too many makes an address invalid,
    // such as an array together with a logical drive.
    const struct {
        Addr address;
        AddrType type;
    } cases[] = {
        {Addr(), addrInvalid},
        {Addr(5), addrAdapter},
        {Addr(U, 1, 1, 1, 1, 1, 1, 1), addrInvalid},
        {Addr(0, 1, U, U, U, V, U, U), addrArray},
        {Addr(0, 1, 1, U, U, V, U, U), addrInvalid},
        {Addr(0, U, 1, U, U, V, U, U), addrLogical},
        {Addr(0, U, 1, U, U, 9, U, U), addrChunk},
        {Addr(0, U, 1, 0, 0, 9, U, U), addrInvalid},
        {Addr(0, U, U, 0, U, V, 3, 4), addrChannel},
        {Addr(0, U, U, 0, 2, V, U, U), addrDevice},
        {Addr(0, U, U, 0, 2, 0, U, U), addrChunk},
        {Addr(0, U, U, 0, 2, 0, 3, U), addrInvalid},
        {Addr(0, U, U, 0, 2, V, 3, U), addrItem},
        {Addr(0, U, U, 0, 2, V, 3, 4), addrSASPhy},
        {Addr(0, U, U, 0, 2, V, U, 4), addrSASPhy},
        {Addr(0, U, U, U, U, V, U, 4), addrSASPhy},
        {Addr(0, U, U, U, 2, V, U, 4), addrInvalid},
    };
    for (const auto& row : cases) {
        // The subtraction binds tighter than the output operator, so this prints the row's index,
        // counted from 0.
        EXPECT_EQ(row.address.getType(), row.type) << "row " << &row - cases;
        EXPECT_EQ(row.address.isValid(), row.type != addrInvalid);
    }
}

TEST(Addr, LibraryTypeDecidesFirst) {
    const address words{0, U, U, 1, 2};
    // The same words name a device in the next line, but without a library type they name nothing.
    // A library type alone, as in the empty address below, is already valid.
    EXPECT_EQ(Addr2(storLibNone, words).getType(), addrInvalid);
    EXPECT_EQ(Addr2(storLibQor, words).getType(), addrDevice);
    Addr2 empty;
    empty.setStorLibType(storLibQor);
    EXPECT_EQ(empty.getType(), addrStorLib);
    EXPECT_TRUE(empty.isValid());
}

TEST(Addr, CopiesAndComparesEveryField) {
    const Addr2 full(storLibQor, 1, 2, 3, 4, 5, 1ull << 40, 7, 8);
    Addr2 copy = full;
    EXPECT_TRUE(copy == full);
    copy.setSASPhyID(9);
    EXPECT_FALSE(copy == full);

    Addr2 other(storLibNone, 1, 2, 3, 4, 5, 1ull << 40, 7, 8);
    EXPECT_FALSE(other == full);
    EXPECT_FALSE(other.IsEqual2(full));
    EXPECT_TRUE(other == static_cast<const Addr&>(full)); // the search by address ignores the library type

    // Assigning a plain Addr replaces the address fields and keeps the library type. The chunk ID,
    // 1 << 40 before, becomes unset because the source has none.
    copy = Addr(3);
    EXPECT_EQ(copy.getStorLibType(), storLibQor);
    EXPECT_EQ(copy.getChunkID(), V);
}
