// Slices, partitions and logical drives as the classic command set shows them, computed from the same segments.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

Partition partitionOf(Controller& c, const Segment& s) {
    const auto& ld = c.ld[s.number];
    const auto members = membersOf(c, s.number);
    Partition p{};
    const bool isForeign = ld.use == LogDev::foreign; // its entries are as the other controller numbered them
    // Numbers start at 1: the segment at index 4 is partition 5. entryOf goes the other way.
    p.number = isForeign ? s.member + 1 : u32(&s - c.seg) + 1;
    p.creation = {1, 0, 2, u8(ld.info.creationYear), ld.info.creationDate, {c.serial[0], c.serial[1]}};
    p.age = ld.age;
    // These two hold only the low 32 bits; the full values follow at the end.
    p.start32 = u32(s.start);
    p.count32 = u32(s.blocks);
    p.serial[0] = c.serial[0];
    p.serial[1] = c.serial[1];
    p.drive = p.slice = s.source;
    p.primaryType = levelOf(ld.info.raidType).firmwareType;
    const auto* oldForm = ld.info.hMorphSource ? logDev(c, ld.info.hMorphSource) : nullptr; // which has the members while it is reshaped
    p.primaryNumber = u16(oldForm ? numberOf(c, *oldForm) : s.number);
    p.primaryMembers = u16(members.size());
    p.primaryOffset = p.member = u16(s.member);
    for (const auto* member : members)
        if (member->dead && member->member < 32) p.dead |= 1U << member->member;
    p.state = s.building ? 0x40 : 0;
    // Stripes are counted in small blocks: with blocks eight times as large, a stripe of 16
    // becomes 128.
    p.primaryStripe = ld.info.stripeSize * (ld.info.blockSize / smallBlock);
    if (ld.top != none) {
        const auto& top = c.ld[ld.top];
        p.secondaryType = levelOf(top.info.raidType).firmwareType;
        p.secondaryNumber = u16(ld.top);
        p.secondaryMembers = u16(top.legs);
        p.secondaryStripe = top.info.stripeSize * (top.info.blockSize / smallBlock);
        // The parent refers to this drive through a leg segment, whose rank is the drive's place
        // in the parent.
        for (const auto& leg : c.seg)
            if (leg.inUse && leg.leg && leg.source == s.number) p.secondaryOffset = u16(leg.member);
    }
    p.arrayPuid = (ld.top == none ? ld : c.ld[ld.top]).info.uid;
    p.flags = !s.diskOnly || isForeign;
    // The source of a leg is a logical drive, so it must not be used as an index into the physical
    // ones.
    p.deviceHandle = s.leg ? none : c.drive[s.source].info.handle;
    p.readOnly = ld.info.flags1 & flag::readOnly;
    p.writeCache = u8(ld.info.writeCacheSetting);
    p.readCache = u8(ld.info.readCacheSetting);
    const u32 unit = c.announced || s.leg ? 1 : ld.info.blockSize / smallBlock; // other families count in small blocks here
    p.start = s.start * unit;
    p.count = s.blocks * unit;
    return p;
}

// Entry 0 and those of free or disk-only segments are blank, not errors, so a partition's number
// is also its index in the table.
Partition entryOf(Controller& c, u32 entry) {
    if (entry == 0 || entry > segmentCount || !c.seg[entry - 1].inUse || c.seg[entry - 1].diskOnly) return {};
    return partitionOf(c, c.seg[entry - 1]);
}

// One more than the highest number in use: segments 0 and 4 give 6, for entries 0 to 5 with gaps
// between. An empty table still has entry 0.
u32 tableSize(const Controller& c) {
    u32 size = 1;
    for (u32 i = 0; i < segmentCount; ++i)
        if (c.seg[i].inUse && !c.seg[i].diskOnly) size = i + 2;
    return size;
}

std::vector<const Segment*> onSlice(const Controller& c, u32 slice) {
    std::vector<const Segment*> list;
    for (const auto& s : c.seg)
        if (s.inUse && !s.leg && s.source == slice) list.push_back(&s);
    std::ranges::sort(list, {}, [](const Segment* s) { return s->start; });
    return list;
}

// Unlike entryOf, this includes disk-only segments, and behind them what leaveEntry has kept.
// readMbr counts the same list, so its number agrees with diskPartitions.
std::vector<Partition> tableOnDisk(Controller& c, u32 slice) {
    std::vector<Partition> table;
    for (const auto* s : onSlice(c, slice)) table.push_back(partitionOf(c, *s));
    for (const auto& r : c.remains)
        if (r.inUse && r.slice == slice) table.push_back(r.entry);
    return table;
}

// Gives the highest slice plus one, not the number of drives; slices without a drive in between
// are counted.
u32 sliceCount(Call& call) {
    u32 count = 0;
    for (u32 i = 0; i < driveCount; ++i)
        if (call.c.drive[i].presence != PhyDev::never && !call.c.drive[i].enclosure()) count = i + 1;
    return count;
}

void readMbr(Call& call) {
    SliceMBR mbr{};
    if (call.drive->kind == PhyDev::initialised) {
        mbr.cookie = SliceMBR::rirCookie;
        mbr.partitions = u32(tableOnDisk(call.c, call.p(0)).size());
    }
    call.output(mbr);
}

SliceInfo sliceRecord(Controller& c, u32 number) {
    SliceInfo slice{};
    slice.method = 4;
    // For an unknown slice the record keeps its zeros, apart from the method.
    if (const auto* d = driveOfSlice(c, number)) {
        slice.handle = d->info.handle;
        slice.kind = d->spare() ? 7 : d->kind;
        // Larger sizes are held at `none`, so the 32-bit field does not wrap around to a small
        // number.
        slice.size = u32(std::min<u64>(u64{d->info.sliceSize}, none));
        slice.largest = u32(std::min<u64>(largestPiece(c, number), none));
    }
    return slice;
}

void uidOfPartition(Call& call) {
    auto p = call.input<Partition>();
    u32 number = call.p(0) == 1 ? p.secondaryNumber : p.primaryNumber;
    // The number comes from the client's record, so it is checked before it is used as an index. A
    // drive that does not exist gives 0.
    call.w3 = number < logDevCount && call.c.ld[number].use ? u32{call.c.ld[number].info.uid} : 0;
}

// The level goes back as the value of the call, the rest as data. For a missing drive both are
// zero.
u32 containerInfo(Call& call) {
    cttype record{};
    u32 type = 0;
    if (const auto* ld = logDevOfNumber(call.c, call.p(0))) {
        auto members = shownMembers(call.c, *ld);
        // Members beyond the record's room are dropped, which keeps the index below in bounds.
        members.resize(std::min(members.size(), std::size(record.partition)));
        // The same numbers as in the partition table: index plus one.
        for (const auto* s : members) record.partition[record.entries++] = u32(s - call.c.seg) + 1;
        record.blocks[0] = u32(ld->info.numBlocks);
        record.blocks[1] = u32(ld->info.numBlocks >> 32);
        record.flags = (ld->locked() ? cttype::locked : 0) | (ld->info.flags1 & flag::readOnly ? cttype::readOnly : 0);
        type = levelOf(ld->info.raidType).firmwareType;
    }
    call.output(record);
    return type;
}

void partitionTable(Call& call) {
    for (u32 i = 0, size = tableSize(call.c); i < size; ++i) call.output(entryOf(call.c, i));
}

u32 partitionInfo(Call& call) {
    if (call.p(0) >= tableSize(call.c)) return CT_RES_BAD_ARGUMENT;
    call.output(entryOf(call.c, call.p(0)));
    return call.good;
}

void diskPartitions(Call& call) {
    for (const auto& entry : tableOnDisk(call.c, call.p(0))) call.output(entry);
}

// ---- Older forms of the same: shorter records, which are the first bytes of the present ones ----

template <auto Whole, u32 Length>
u32 shortened(Call& call) {
    const u32 result = Answer(Whole)(call);
    std::vector<u8> records;
    for (auto at = call.data.begin(); at != call.data.end(); at += sizeof(Partition)) records.insert(records.end(), at, at + Length);
    call.data = std::move(records);
    return result;
}

u32 olderContainerInfo(Call& call) {
    const u32 result = containerInfo(call);
    // Moving the record out leaves the call's data empty, so the older form is built from the
    // start.
    auto record = std::move(call.data);
    // Picks words by position. Word 2 is left out, and word 4 goes behind the 32 words from 5 on.
    // With the tail of 564 bytes the older record has 708.
    auto words = [&](u32 first, u32 count) {
        call.data.insert(call.data.end(), record.begin() + 4 * first, record.begin() + 4 * (first + count));
    };
    words(0, 2); // entries, blocks
    words(3, 1);
    words(5, 32);
    words(4, 1);
    call.data.insert(call.data.end(), record.begin() + 532, record.begin() + 1096);
    return result;
}

u32 sliceOfDevice(Call& call) {
    const u32 slice = sliceOf(call.c, *call.drive);
    call.output(sliceRecord(call.c, slice));
    return slice;
}

// clang-format off
const Rows rows{
    ct(1,   "GET_SLICE_COUNT", reads, nothing, aValue, sliceCount),
    ct(2,   "GET_PARTITION_COUNT", reads, nothing, aValue, [](Call& call) { return tableSize(call.c); }),
    ct(3,   "GET_PARTITION_INFO", reads, nothing, CT_RES_PARTITION_READ, shortened<partitionInfo, 160>),
    ct(5,   "GET_CONTAINER_INFO_OLD", reads, nothing, aValue, olderContainerInfo),
    ct(11,  "READ_CONFIG_AGE", reads, nothing, aValue, [](Call& call) { return call.c.age; }),
    ct(13,  "READ_SERIAL_NUMBER", reads, nothing, CT_RES_OK, [](Call& call) { call.output(call.c.serial); }),
    ct(15,  "READ_MBR", reads, driveSlice, CT_RES_MBR_READ, readMbr),
    ct(63,  "GET_SLICE_INFO", reads, nothing, CT_RES_OK, [](Call& call) { call.output(sliceRecord(call.c, call.p(0))); }),
    ct(64,  "GET_SCSI_METHOD", reads, nothing, 4, done),
    ct(85,  "GET_PARTITION_TABLE", reads, nothing, CT_RES_TABLE_READ, shortened<partitionTable, 160>),
    ct(86,  "GET_DISK_PARTITIONS", reads, driveSlice, CT_RES_DISK_TABLE_READ, shortened<diskPartitions, 160>),
    ct(153, "CONTAINER_EXISTS", reads, nothing, aValue, [](Call& call) { return u32{logDevOfNumber(call.c, call.p(0)) != nullptr}; }),
    ct(154, "GET_SLICE_FROM_DEVT", reads, {physicalDrive, none}, aValue, sliceOfDevice),
    ct(167, "PAR_TO_32BITS_UID", reads, nothing, CT_RES_OK, uidOfPartition),
    ct(178, "GET_CONTAINER_INFO", reads, nothing, aValue, containerInfo),
    ct(198, "GET_PARTITION_TABLE_2", reads, nothing, CT_RES_TABLE_READ, shortened<partitionTable, 196>),
    ct(199, "GET_PARTITION_INFO_2", reads, nothing, CT_RES_PARTITION_READ, shortened<partitionInfo, 196>),
    ct(200, "GET_DISK_PARTITIONS_2", reads, driveSlice, CT_RES_DISK_TABLE_READ, shortened<diskPartitions, 196>),
    ct(212, "GET_PARTITION_TABLE_500", reads, nothing, CT_RES_TABLE_READ, partitionTable),
    ct(213, "GET_PARTITION_INFO_500", reads, nothing, CT_RES_PARTITION_READ, partitionInfo),
    ct(214, "GET_DISK_PARTITIONS_500", reads, driveSlice, CT_RES_DISK_TABLE_READ, diskPartitions),
};
// clang-format on

} // namespace

// Keeps the entry of a segment on a drive that is gone. It has to run while the segment and its
// logical drive still exist, since partitionOf reads both.
void leaveEntry(Controller& c, const Segment& segment) {
    auto* place = std::ranges::find(c.remains, 0, &Remains::inUse);
    // The leg test comes first, because a leg's source is no index of a drive. With no free place
    // the entry is not kept.
    if (segment.leg || c.drive[segment.source].presence != PhyDev::gone || place == std::end(c.remains)) return;
    *place = {1, u8(segment.source), partitionOf(c, segment)};
}

void dropEntries(Controller& c, u32 slice) {
    for (auto& r : c.remains)
        if (r.slice == slice) r = {};
}

} // namespace uvosim
