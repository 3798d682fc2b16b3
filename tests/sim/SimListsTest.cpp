// What a program learns from a new controller while it lists and opens it.
#include "tests/sim/Driver.h"

namespace {

template <class T>
T record(const Bytes& bytes, std::size_t offset = 0) {
    return take<T>(bytes, offset);
}

class Modern : public Driver {};
class Small : public Driver {
protected:
    // Set after the base class has built the small host; the test of replies in pieces relies on
    // it.
    Small() : Driver("small") { smallPiece = 432; }
};
class Large : public Driver {
protected:
    Large() : Driver("large") {}
};

TEST_F(Modern, OpeningIsAnswered) {
    auto revision = fib(701, {4, 0x07040400, 20534});
    EXPECT_EQ(revision.w(0), 1U);
    EXPECT_GE(revision.w(2), 2120U);
    auto info = record<_ADAPTER_INFO_STRUCT>(fib(703).data);
    EXPECT_EQ(info.options, 0x000D8A00U);
    EXPECT_EQ(info.serial[0], 0x00C0FFEEU);
    auto supplement = record<_ADAPTER_SUPPLEMENT_INFO_STRUCT>(fib(706).data);
    EXPECT_STREQ(supplement.text, "Velmora SIM12");
    EXPECT_EQ(supplement.announcement, ownInterfaceAnnouncement);
    EXPECT_EQ(fib(704).w(0), 0U);
    EXPECT_EQ(fib(803, {1}).at<std::uint16_t>(36), 45);
    auto map = record<ConnectorMapHead>(fib(708, {}, largeFibSize).data);
    EXPECT_EQ(map.devices, 14);
    EXPECT_EQ(map.connectors, 4);

    EXPECT_EQ(ct(64).result(), 4U);
    auto options = ct(73, {}, 288);
    EXPECT_EQ(options.result(), 192U);
    EXPECT_EQ(record<_ContainerParametersT>(options.data).level[7].members, 32U);
    EXPECT_EQ(ct(217, {}, 216).result(), 218U);
    EXPECT_EQ(record<Raid6Options>(ct(219, {}, 340).data).second[4].data, 6U);
    auto status = ct(87, {}, 48);
    EXPECT_EQ(status.result(), 205U);
    // The lower 32 bits are 0x00C0FFEE, the serial number that FIB 703 gave above.
    EXPECT_EQ(record<MiscAdapterStatus>(status.data).serial, 0x100C0FFEEULL);
    auto count = ct(4, {}, 46);
    EXPECT_EQ((Words{count.w(2), count.w(3), count.w(4), count.w(5)}), (Words{64, 32, 256, 64}));
    EXPECT_EQ(ct(9999).w(0), 10004U);

    // Sends the same three values as FIB 701 above, this time through the ioctl, and expects the
    // same 1 in the first word.
    UvoRevisionCheck check{4, 0x07040400, 20534};
    ASSERT_EQ(ioctl(file, FSACTL_MINIPORT_REV_CHECK, &check), 0);
    EXPECT_EQ(check.component, 1U);
    UvoPciInfo place{};
    ASSERT_EQ(ioctl(file, FSACTL_GET_PCI_INFO, &place), 0);
    EXPECT_EQ(place.bus, 3U);
}

TEST_F(Modern, DeviceLayerCarriesItsDataBehindTheCommand) {
    auto reply = fib(500, {3, 9, 4, 0, 12});
    EXPECT_EQ(reply.w(0), 0U);
    // The command has five words of 4 bytes, so its data begins at byte 20 of the reply.
    EXPECT_EQ(record<EnhancedGetBusInfo_CSS>(reply.data, 20).highestTarget, 255U);
}

TEST_F(Modern, LogicalDrivesAreListedWithTheirLegs) {
    // The reply has two leading words, the second being the count, and then one word per drive: 66
    // words leave room for 64 numbers.
    auto online = ct(229, {0, 0, 218}, 66 * 4);
    Words numbers;
    for (u32 i = 0; i < online.at(4); ++i) numbers.push_back(online.at(8 + 4 * i));
    // Drives 62 and 63 are legs of drive 2. They have numbers of their own in this list, counted
    // down from the top.
    EXPECT_EQ(numbers, (Words{0, 1, 2, 62, 63}));
    EXPECT_EQ(ct(229, {1, 0, 218}, 66 * 4).at(4), 0U);

    auto fast = record<QORIO_LOGDEV_INFO_S>(ct(234, {2}, 432).data);
    EXPECT_EQ(fast.raidType, 4U);
    EXPECT_EQ(fast.numChildren, 2U);
    EXPECT_EQ(std::uint64_t{fast.numBlocks}, 419430400U);
    // Command 165 turns the number 63 into the value that command 234 takes. The leg found that
    // way must name drive 2 as its parent, which ties the two together.
    auto leg = record<QORIO_LOGDEV_INFO_S>(ct(234, {ct(165, {63}).w(3)}, 432).data);
    EXPECT_EQ(leg.containerNum, 63U);
    EXPECT_EQ(leg.hParentLogDev, fast.hLogDev);
    // An 8-byte head with the count at byte 4 comes before segments of 32 bytes each, so the
    // second segment starts at byte 40.
    auto segments = ct(249, {leg.hLogDev}, 8 + 2 * 32);
    EXPECT_EQ(segments.at(4), 2U);
    EXPECT_EQ(record<QORIO_SEGMENT64_INFO_S>(segments.data, 8 + 32).hPhyDev, 17U);
    EXPECT_EQ(ct(234, {2, 1}, 432).w(4), 219U) << "an online drive is not in the offline list";
}

TEST_F(Modern, BothViewsAgreeOnSpace) {
    EXPECT_EQ(ct(1).result(), 12U);
    ASSERT_EQ(ct(2).result(), 12U);
    // Twelve entries of 420 bytes, matching the count that commands 1 and 2 give. The size must be
    // asserted, because the loop below cuts the table by offset.
    auto table = ct(212, {}, 12 * 420);
    ASSERT_EQ(table.result(), 202U);
    ASSERT_EQ(table.data.size(), 12U * 420);
    u32 disks = 0, legs = 0;
    // Entry 0 is passed over; the other 11 are the 9 on disks and the 2 legs expected below.
    for (u32 i = 1; i < 12; ++i) {
        auto p = record<Partition>(table.data, i * 420);
        (p.start ? disks : legs) += 1;
        // Only an entry with a start lies on a disk, so only there can the drive be asked for its
        // partition, which must be this same entry.
        if (p.start) {
            auto slice = ct(214, {p.drive}, 420);
            EXPECT_EQ(slice.result(), 204U);
            EXPECT_EQ(record<Partition>(slice.data).number, i);
        }
        // Hands the entry's 420 bytes back just as they came; word 3 of the answer must not be
        // zero.
        EXPECT_NE(ct(167, {0}, 0, {table.data.begin() + i * 420, table.data.begin() + (i + 1) * 420}).w(3), 0U);
    }
    EXPECT_EQ(disks, 9U);
    EXPECT_EQ(legs, 2U);

    auto device = record<QORIO_PHYDEV_INFO_S>(ct(248, {10}, 440).data);
    EXPECT_EQ(std::uint64_t{device.largestPiece}, device.sliceSize - 524288000);
    // Goes the other way round: device 10 named its slice, and that slice must lead back to handle
    // 10.
    EXPECT_EQ(record<SliceInfo>(ct(63, {device.slice}, 32).data).handle, 10U);
    EXPECT_EQ(record<SliceInfo>(ct(63, {5}, 32).data).kind, 7U) << "the global spare";
    auto mbr = ct(15, {device.slice}, 48);
    EXPECT_EQ(mbr.result(), 132U);
    EXPECT_EQ(record<SliceMBR>(mbr.data).partitions, 1U);
    auto mirror = ct(178, {0}, 1152);
    EXPECT_EQ(mirror.result(), 2U);
    EXPECT_EQ(record<cttype>(mirror.data).entries, 2U);
}

TEST_F(Small, LongRepliesComeInPiecesOfASmallFib) {
    auto supplement = record<_ADAPTER_SUPPLEMENT_INFO_STRUCT>(fib(706).data);
    // The default controller gives ownInterfaceAnnouncement in this field, while the small one
    // leaves it at zero.
    EXPECT_EQ(supplement.announcement, 0U);
    auto whole = ct(178, {0}, 1152);
    // Asks for the same 1152 bytes through a small FIB. At 432 bytes a piece that takes three:
    // 432, 432 and 288. Comparing with the whole reply shows a piece that is lost, repeated or out
    // of place.
    auto pieces = ct(178, {0}, 1152, {}, fibSize);
    EXPECT_EQ(pieces.result(), 2U);
    EXPECT_EQ(pieces.data, whole.data);
}

TEST_F(Large, ListsSixtyFourDrives) {
    auto devices = ct(247, {}, 4100);
    EXPECT_EQ(devices.at(0), 68U);
    EXPECT_EQ(ct(229, {0, 0, 218}, 66 * 4).at(4), 16U + 8);
    EXPECT_EQ(record<QORIO_LOGDEV_INFO_S>(ct(234, {3}, 432).data).raidType, 11U);
    // The connector map must count the same 68 devices as command 247 above.
    EXPECT_EQ(fib(708, {}, largeFibSize).at<std::uint8_t>(4), 68);
}

} // namespace
