// Logical drives, devices, slices and partitions as the two command sets show them: both are computed from the segments.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// What the creation codes mean elsewhere: type of the drive in classic commands, in records of offline drives, code of its legs.
struct Level {
    u8 firmwareType, offlineType, legs;
};
// The row number is the creation code itself, so rows may not be moved. The last column is again a
// row of this table, or 0 for a drive without legs: code 8 has legs of code 7, whose row gives
// type 4.
constexpr Level levels[] = {
    {1, 1, 0},  {1, 1, 0},   {3, 3, 0},  {2, 2, 0},   {3, 10, 3},  {17, 17, 0}, {3, 10, 3},  {4, 4, 0},
    {3, 14, 7}, {15, 15, 0}, {3, 16, 9}, {18, 18, 0}, {3, 19, 11}, {18, 18, 0}, {3, 19, 13},
};

// A code past the end of the table is read as row 0 instead of reaching outside the array.
const Level& levelOf(u32 raidType) { return levels[raidType < std::size(levels) ? raidType : 0]; }

// Hands out references into c.seg in table order, not member order. Callers may therefore keep
// pointers and compute the segment's index from them, but must sort by member themselves where the
// order matters.
template <class Each>
void segmentsOf(const Controller& c, u32 number, Each each) {
    for (const auto& s : c.seg)
        if (s.inUse && s.number == number) each(s);
}

// The drive whose members this one shows.
u32 ownerOfMembers(Controller& c, const LogDev& ld) {
    // 0 stands for no original. If the original no longer exists, logDev gives null and the drive
    // falls back to its own segments.
    const LogDev* original = ld.original ? logDev(c, ld.original) : nullptr;
    return numberOf(c, original ? *original : ld);
}

// Unwritten data outlives a power failure.
bool cacheProtected(const Controller& c) {
    // Byte 292 counts only while property 150 is valid; a battery makes the answer true without
    // looking at either.
    constexpr u32 backupUnit = 150, ready = 2;
    return c.battery || (c.property.valid(backupUnit) && c.property.bytes[292] == ready);
}

bool hasSsdCache(const Controller& c) {
    return c.ld[hostVisible].use == LogDev::used ||
           std::ranges::any_of(c.drive, [](const PhyDev& d) { return d.info.bits & QORIO_PHYDEV_INFO_S::inPool; });
}

// How the host sees a drive in the present modes of controller and connector.
u32 exposureOf(const Controller& c, const PhyDev& d) {
    // Four lanes a connector, so connector 2, lane 1 is bit 9 of the property word. A set bit
    // means that the lane is not marked as an HBA lane. Lanes from 32 on have no bit and are
    // tested first, because a shift by 32 or more is undefined.
    const u32 lane = 4U * d.info.connector + d.lane;
    if (c.mode() == State::hideRaw || d.enclosure()) return 0;
    return (d.kind == PhyDev::initialised ? 0U : QORIO_PHYDEV_INFO_S::exposed) |
           (lane >= 32 || c.property.value(232, 4) >> lane & 1 ? 0U : QORIO_PHYDEV_INFO_S::onHbaLane);
}

// Walks over the slice from gap to gap. With 100 blocks and segments at offsets 10 to 30 and 50 to
// 100, it sees gaps of 10 and 20 and returns 20. Segments made of legs are skipped, since their
// source is a logical drive and not a slice.
u64 largestPiece(const Controller& c, u32 slice) {
    u64 largest = 0, at = dataStart, end = c.drive[slice].info.sliceSize + dataStart;
    while (at < end) {
        u64 next = end, after = end;
        // Finds the segment with the lowest start among those that end beyond `at`. One that
        // already covers `at` gives a gap of 0, and with none left the gap runs to the end of the
        // slice.
        for (const auto& s : c.seg)
            if (s.inUse && !s.leg && s.source == slice && s.start + s.blocks > at && s.start < next) {
                next = std::max<u64>(s.start, at);
                after = s.start + s.blocks;
            }
        largest = std::max(largest, next - at);
        // The chosen segment ends beyond `at`, so each round moves forward and the loop ends even
        // if segments overlap.
        at = after;
    }
    return largest;
}

// ---- Newer command set ----

void controllerCounts(Call& call) {
    call.result = logDevCount;
    call.w3 = hostVisible;
    // One more than there are segments, because partition numbers start at 1 and entry 0 of the
    // table stays empty (entryOf).
    call.w4 = segmentCount + 1;
    call.w5 = logDevCount;
    // Version 1 of the extended limits: eight levels, drives (for RAID, in all, by connector mode), expanders, spares, segments a drive.
    constexpr u16 limits[] = {1, 32, 32, 32, 32, 32, 32, 32, 32, 32, 256, 32, 256, 8, 64, 64, 64, 32};
    if (call.c.mode() == State::vantix) call.output(limits);
    // The answer has 46 bytes in every mode. The 18 limits take 36 of them and zeros fill the
    // rest; without the limits the version reads as 0.
    call.data.resize(46);
}

// Online drives are listed by number but offline ones by uid, so a caller has to know which list
// it asked for. The drive hostVisible is in neither; controllerCounts reports its number.
void containerList(Call& call) {
    bool offline = call.p(0) == 1;
    std::vector<u32> list;
    for (u32 n = 0; n < logDevCount; ++n) {
        const auto& ld = call.c.ld[n];
        if (ld.use == LogDev::used && n != hostVisible && ld.offline() == offline) list.push_back(offline ? ld.info.uid : n);
    }
    call.output(call.c.age);
    call.output(u32(list.size()));
    for (u32 entry : list) call.output(entry);
}

// Completes a copy of the stored record with what follows from the rest of the state, so the
// stored one stays as it is. Values derived here would be wrong if they were written back.
QORIO_LOGDEV_INFO_S recordOf(Controller& c, u32 number) {
    const auto& ld = c.ld[number];
    auto record = ld.info;
    record.hLogDev = record.uid;
    record.containerNum = number;
    // From here on record.raidType of an offline drive holds another code, which is why the tests
    // further down read ld.info.raidType.
    if (ld.offline()) record.raidType = levelOf(record.raidType).offlineType;
    record.hParentLogDev = ld.top == none ? none : c.ld[ld.top].info.uid;
    // Counts the original's segments where there is one, as segmentList does, so that the count
    // agrees with that list. It adds to the stored numChildren.
    segmentsOf(c, ownerOfMembers(c, ld), [&](const Segment&) { ++record.numChildren; });
    if (ld.offline()) record.forceOnlineFlags = forceOnlineFlags(c, number);
    if (ld.info.raidType >= 13) record.flags1 |= 1U << 10; // Reed-Solomon parity
    // Setting 2 turns the write cache on in any case, setting 1 only while cacheProtected holds.
    // With setting 1 the mode thus changes with the battery, although nobody changed the setting.
    record.writeCacheMode = record.writeCacheSetting == 2 || (record.writeCacheSetting == 1 && cacheProtected(c));
    if (number == hostVisible && !scrubJob(ld.info.raidType)) record.flags1 |= 1U << 25; // nothing protects what is written to it
    constexpr u32 ssdCachingActive = 1U << 14 | 1U << 16;
    // Either of the two bits is enough to get here, and both are cleared together.
    if (record.flags1 & ssdCachingActive && !hasSsdCache(c)) record.flags1 &= ~ssdCachingActive;
    if (const Job* job = jobOn(c, logical, number)) {
        record.taskState = 1;
        // Translates job types into the task types of the record. 114 gives 8 and 113 gives 9, so
        // the order is not that of the job numbers; a type not named here shows as 1.
        record.taskType = job->type == 108 ? 3 : job->type == 112 ? 7 : job->type == 114 ? 8 : job->type == 113 ? 9 : 1;
    }
    return record;
}

void logDevInfo(Call& call) {
    const auto* ld = logDev(call.c, call.p(0));
    // The second word says whether the caller expects an offline drive. A drive in the other state
    // is refused just like one that does not exist.
    if (!ld || ld->offline() != (call.p(1) == 1))
        call.result = CT_RES_BAD_ARGUMENT;
    else
        call.output(recordOf(call.c, numberOf(call.c, *ld)));
}

void segmentList(Call& call) {
    const auto* ld = logDev(call.c, call.p(0));
    if (!ld) {
        call.result = CT_RES_BAD_ARGUMENT;
        return;
    }
    std::vector<QORIO_SEGMENT64_INFO_S> list;
    segmentsOf(call.c, ownerOfMembers(call.c, *ld), [&](const Segment& s) {
        // Only a leg's source is an index into ld. For a segment on a device, source is a drive
        // index, so entry 0 is bound instead and not used.
        const auto& leg = call.c.ld[s.leg ? s.source : 0].info;
        // Just one of the two handles is filled in, the other is none. A leg is reported with the
        // size of its whole logical drive, a piece of a device with that of the segment.
        list.push_back({.hPhyDev = s.leg ? none : call.c.drive[s.source].info.handle,
                        .hLogDev = s.leg ? u32{leg.uid} : none,
                        .reserved8 = 0,
                        .memberIndex = u16(s.member),
                        .reserved12 = 0,
                        .startBlock = s.start,
                        .numBlocks = s.leg ? u64{leg.numBlocks} : s.blocks});
    });
    // segmentsOf follows the segment table, where a rebuilt or later added member may stand
    // anywhere.
    std::ranges::sort(list, {}, [](const auto& s) { return u16{s.memberIndex}; });
    call.output(u32{0});
    call.output(u32(list.size()));
    for (const auto& s : list) call.output(s);
}

// Enclosures are in this list as well; phyDevInfo accepts their handles and answers without a
// slice.
void phyDevList(Call& call) {
    std::vector<u32> handles;
    for (const auto& d : call.c.drive)
        if (d.here()) handles.push_back(d.info.handle);
    call.output(u32(handles.size()));
    for (u32 handle : handles) call.output(handle);
}

void phyDevInfo(Call& call) {
    const auto* d = driveAt(call.c, call.p(0));
    if (!d) {
        call.result = CT_RES_BAD_ARGUMENT;
        return;
    }
    auto record = d->info;
    // An enclosure has no slice, and its place in the drive array must not be shown as one. The
    // free space is likewise not computed for it.
    record.slice = d->enclosure() ? none : sliceOf(call.c, *d);
    record.largestPiece = d->enclosure() ? 0 : largestPiece(call.c, sliceOf(call.c, *d));
    record.bits |= exposureOf(call.c, *d);
    if (jobOn(call.c, physical, d->info.handle)) record.bits |= QORIO_PHYDEV_INFO_S::taskRunning;
    call.output(record);
}

void uidOfNumber(Call& call) {
    // logDev would accept a uid too. The range test comes first so that this command takes numbers
    // alone.
    const auto* ld = call.p(0) < logDevCount ? logDev(call.c, call.p(0)) : nullptr;
    call.result = ld ? CT_RES_OK : CT_RES_NOT_FOUND;
    call.w3 = ld ? u32{ld->info.uid} : 0;
}

// ---- Classic command set ----

Partition partitionOf(const Controller& c, const Segment& s) {
    const auto& ld = c.ld[s.number];
    Partition p{};
    // The number is the place in c.seg plus 1, so `s` must be the element of the array itself;
    // with a copy the subtraction would make no sense.
    p.number = u32(&s - c.seg) + 1;
    p.creation = {1, 0, 2, u8(ld.info.creationYear), ld.info.creationDate, {c.serial[0], c.serial[1]}};
    p.age = ld.age;
    // The 32-bit fields keep the low half only: a start of 0x100000010 appears here as 0x10. The
    // full values go into start and count below.
    p.start32 = u32(s.start);
    p.count32 = u32(s.blocks);
    p.serial[0] = c.serial[0];
    p.serial[1] = c.serial[1];
    p.drive = p.slice = s.source;
    p.primaryType = firmwareType(ld.info.raidType);
    p.primaryNumber = u16(s.number);
    segmentsOf(c, s.number, [&](const Segment&) { ++p.primaryMembers; });
    p.primaryOffset = p.member = u16(s.member);
    p.dead = maskOfDead(c, s.number);
    p.state = s.building ? 0x40 : 0;
    // Stripes are stored in blocks of the logical drive and shown in small blocks. With blocks
    // eight times as large, a stripe of 16 becomes 128.
    p.primaryStripe = ld.info.stripeSize * (ld.info.blockSize / smallBlock);
    if (ld.top != none) {
        const auto& top = c.ld[ld.top];
        p.secondaryType = firmwareType(top.info.raidType);
        p.secondaryNumber = u16(ld.top);
        p.secondaryMembers = u16(top.legs);
        p.secondaryStripe = top.info.stripeSize * (top.info.blockSize / smallBlock);
        // The position of this leg in the upper drive is stored in the segment that has the leg as
        // its source, so it has to be searched for.
        for (const auto& leg : c.seg)
            if (leg.inUse && leg.leg && leg.source == s.number) p.secondaryOffset = u16(leg.member);
    }
    // A leg carries the uid of the upper drive here, so all partitions of one array share it.
    p.arrayPuid = (ld.top == none ? ld : c.ld[ld.top]).info.uid;
    p.flags = !s.diskOnly;
    p.deviceHandle = s.leg ? none : c.drive[s.source].info.handle;
    p.readOnly = ld.info.flags1 & 1;
    p.writeCache = u8(ld.info.writeCacheSetting);
    p.readCache = u8(ld.info.readCacheSetting);
    p.start = s.start;
    p.count = s.blocks;
    return p;
}

Partition entryOf(const Controller& c, u32 entry) {
    // Unused entries come back zeroed instead of as an error, which lets the table keep its gaps.
    // A diskOnly segment counts as unused here, though diskPartitions shows it.
    if (entry == 0 || entry > segmentCount || !c.seg[entry - 1].inUse || c.seg[entry - 1].diskOnly) return {};
    return partitionOf(c, c.seg[entry - 1]);
}

u32 tableSize(const Controller& c) {
    u32 size = 1;
    // Segment index i is entry i + 1, and entry 0 counts too. If index 4 is the last in use, the
    // size is 6; without segments it is 1.
    for (u32 i = 0; i < segmentCount; ++i)
        if (c.seg[i].inUse && !c.seg[i].diskOnly) size = i + 2;
    return size;
}

// Sorted by start block. Unlike the partition table this includes diskOnly segments. The pointers
// lead into c.seg and hold as long as the controller does.
std::vector<const Segment*> onSlice(const Controller& c, u32 slice) {
    std::vector<const Segment*> list;
    for (const auto& s : c.seg)
        if (s.inUse && !s.leg && s.source == slice) list.push_back(&s);
    std::ranges::sort(list, {}, [](const Segment* s) { return s->start; });
    return list;
}

// The result is the highest slice number plus 1, not the number of drives present. A drive that
// was pulled keeps its slot, so the slices behind it keep their numbers.
void sliceCount(Call& call) {
    call.result = 0;
    for (u32 i = 0; i < driveCount; ++i)
        if (call.c.drive[i].presence != PhyDev::never && !call.c.drive[i].enclosure()) call.result = i + 1;
}

void readMbr(Call& call) {
    if (const auto* d = driveOfSlice(call.c, call.p(0))) {
        call.result = CT_RES_MBR_READ;
        SliceMBR mbr{};
        // A drive that is not initialised is still read with success, but its record stays zero,
        // without the cookie.
        if (d->kind == PhyDev::initialised) {
            mbr.cookie = SliceMBR::rirCookie;
            mbr.partitions = u32(onSlice(call.c, call.p(0)).size());
        }
        call.output(mbr);
    } else {
        call.result = CT_RES_BAD_ARGUMENT;
    }
}

SliceInfo sliceRecord(Controller& c, u32 number) {
    SliceInfo slice{};
    slice.method = 4;
    if (const auto* d = driveOfSlice(c, number)) {
        slice.handle = d->info.handle;
        slice.kind = d->spare() ? 7 : d->kind;
        // Sizes too large for the field stop at none; a plain cast would keep the low 32 bits and
        // could show a large drive as a tiny one.
        slice.size = u32(std::min<u64>(u64{d->info.sliceSize}, none));
        slice.largest = u32(std::min<u64>(largestPiece(c, number), none));
    }
    return slice;
}

void uidOfPartition(Call& call) {
    auto p = call.input<Partition>();
    // The partition comes from the caller, so its number is checked against the array before use.
    // A number out of range or not in use gives uid 0.
    u32 number = call.p(0) == 1 ? p.secondaryNumber : p.primaryNumber;
    call.w3 = number < logDevCount && call.c.ld[number].use ? u32{call.c.ld[number].info.uid} : 0;
}

void containerInfo(Call& call) {
    cttype record{};
    const auto* ld = call.p(0) < logDevCount ? logDev(call.c, call.p(0)) : nullptr;
    // The result is the type of the drive, and 0 says that there is none. The record is sent in
    // both cases, zeroed when nothing was found, and olderContainerInfo relies on its full length.
    call.result = ld ? firmwareType(ld->info.raidType) : 0;
    if (ld) {
        std::vector<const Segment*> members;
        segmentsOf(call.c, ownerOfMembers(call.c, *ld), [&](const Segment& s) { members.push_back(&s); });
        std::ranges::sort(members, {}, [](const Segment* s) { return s->member; });
        // The record has a fixed number of places; cutting after the sort keeps the members with
        // the lowest positions.
        members.resize(std::min(members.size(), std::size(record.partition)));
        for (const auto* s : members) record.partition[record.entries++] = u32(s - call.c.seg) + 1;
        record.blocks[0] = u32(ld->info.numBlocks);
        record.blocks[1] = u32(ld->info.numBlocks >> 32);
        record.flags = (ld->info.flags1 & 2 ? cttype::locked : 0) | (ld->info.flags1 & 1 ? cttype::readOnly : 0);
    }
    call.output(record);
}

void partitionTable(Call& call) {
    call.result = CT_RES_TABLE_READ;
    // Empty entries are sent too, so that an entry's place in the answer equals its partition
    // number.
    for (u32 i = 0, size = tableSize(call.c); i < size; ++i) call.output(entryOf(call.c, i));
}

void partitionInfo(Call& call) {
    call.result = call.p(0) < tableSize(call.c) ? CT_RES_PARTITION_READ : CT_RES_BAD_ARGUMENT;
    if (call.result == CT_RES_PARTITION_READ) call.output(entryOf(call.c, call.p(0)));
}

void diskPartitions(Call& call) {
    if (!driveOfSlice(call.c, call.p(0))) {
        call.result = CT_RES_BAD_ARGUMENT;
        return;
    }
    call.result = CT_RES_DISK_TABLE_READ;
    // Calls partitionOf directly, since entryOf would blank the diskOnly segments. Those are
    // recognised by flags being 0.
    for (const auto* s : onSlice(call.c, call.p(0))) call.output(partitionOf(call.c, *s));
}

// ---- Older forms of the same: shorter records, which are the first bytes of the present ones ----

template <void (*Answer)(Call&), u32 Length>
void shortened(Call& call) {
    Answer(call);
    std::vector<u8> records;
    // Keeps the first Length bytes of each record: two partitions at length 160 give 320 bytes.
    // The data must consist of whole Partition records; an error without data passes through
    // unchanged.
    for (auto at = call.data.begin(); at != call.data.end(); at += sizeof(Partition)) records.insert(records.end(), at, at + Length);
    call.data = std::move(records);
}

void olderContainerInfo(Call& call) {
    containerInfo(call);
    auto record = std::move(call.data);
    auto words = [&](u32 first, u32 count) {
        // Counts in words of 4 bytes, so words(5, 32) copies bytes 20 to 147. In all the older
        // record has 8 + 4 + 128 + 4 + 564 = 708 bytes, in an order of its own, which is why
        // shortened cannot make it.
        call.data.insert(call.data.end(), record.begin() + 4 * first, record.begin() + 4 * (first + count));
    };
    words(0, 2); // entries, blocks
    words(3, 1);
    words(5, 32);
    words(4, 1);
    call.data.insert(call.data.end(), record.begin() + 532, record.begin() + 1096);
}

void sliceOfDevice(Call& call) {
    const auto* d = driveAt(call.c, call.p(0));
    bool found = d && !d->enclosure();
    // The slice number is the result itself, and none means not found. In that case the record is
    // all zero, even the method that sliceRecord otherwise sets.
    call.result = found ? sliceOf(call.c, *d) : none;
    SliceInfo slice{};
    if (found) slice = sliceRecord(call.c, call.result);
    call.output(slice);
}

// Three handlers serve the partition commands in three record lengths: 160 bytes, 196 bytes and
// the whole Partition. A change to one of them reaches all three forms.
const Rows rows{
    ct(1, "GET_SLICE_COUNT", reads, sliceCount),
    ct(2, "GET_PARTITION_COUNT", reads, [](Call& call) { call.result = tableSize(call.c); }),
    ct(3, "GET_PARTITION_INFO", reads, shortened<partitionInfo, 160>),
    ct(4, "GET_CONTAINER_COUNT", reads, controllerCounts),
    ct(5, "GET_CONTAINER_INFO_OLD", reads, olderContainerInfo),
    ct(11, "READ_CONFIG_AGE", reads, [](Call& call) { call.result = call.c.age; }),
    ct(13, "READ_SERIAL_NUMBER", reads, [](Call& call) { call.output(call.c.serial); }),
    ct(15, "READ_MBR", reads, readMbr),
    ct(63, "GET_SLICE_INFO", reads, [](Call& call) { call.output(sliceRecord(call.c, call.p(0))); }),
    ct(64, "GET_SCSI_METHOD", reads, [](Call& call) { call.result = 4; }),
    ct(85, "GET_PARTITION_TABLE", reads, shortened<partitionTable, 160>),
    ct(86, "GET_DISK_PARTITIONS", reads, shortened<diskPartitions, 160>),
    ct(153, "CONTAINER_EXISTS", reads, [](Call& call) { call.result = call.p(0) < logDevCount && logDev(call.c, call.p(0)); }),
    ct(154, "GET_SLICE_FROM_DEVT", reads, sliceOfDevice),
    ct(165, "CID_TO_32BITS_UID", reads, uidOfNumber),
    ct(167, "PAR_TO_32BITS_UID", reads, uidOfPartition),
    ct(178, "GET_CONTAINER_INFO", reads, containerInfo),
    ct(198, "GET_PARTITION_TABLE_2", reads, shortened<partitionTable, 196>),
    ct(199, "GET_PARTITION_INFO_2", reads, shortened<partitionInfo, 196>),
    ct(200, "GET_DISK_PARTITIONS_2", reads, shortened<diskPartitions, 196>),
    ct(212, "GET_PARTITION_TABLE_500", reads, partitionTable),
    ct(213, "GET_PARTITION_INFO_500", reads, partitionInfo),
    ct(214, "GET_DISK_PARTITIONS_500", reads, diskPartitions),
    ct(229, "GET_CONTAINER_LIST", reads, containerList),
    ct(234, "GET_LOGDEV_INFO", reads, logDevInfo),
    ct(247, "GET_PHYDEV_LIST", reads, phyDevList),
    ct(248, "GET_PHYDEV_INFO", reads, phyDevInfo),
    ct(249, "GET_LOGDEV_SEGMENT64_LIST", reads, segmentList),
};

} // namespace

LogDev* logDev(Controller& c, u32 numberOrUid) {
    // Values below 0x1000 are numbers, all others uids. A uid below that limit could therefore
    // never be found.
    if (numberOrUid < 0x1000) return numberOrUid < logDevCount && c.ld[numberOrUid].use == LogDev::used ? &c.ld[numberOrUid] : nullptr;
    for (auto& ld : c.ld)
        if (ld.use == LogDev::used && ld.info.uid == numberOrUid) return &ld;
    return nullptr;
}

// Takes the address, so `ld` must be an element of c.ld, such as logDev returns, and not a copy.
u32 numberOf(const Controller& c, const LogDev& ld) { return u32(&ld - c.ld); }

PhyDev* driveAt(Controller& c, u32 handle) {
    for (auto& d : c.drive)
        if (d.here() && d.info.handle == handle) return &d;
    return nullptr;
}

PhyDev* driveOfSlice(Controller& c, u32 slice) {
    return slice < driveCount && c.drive[slice].here() && !c.drive[slice].enclosure() ? &c.drive[slice] : nullptr;
}

// Also finds a drive that was pulled, as long as its slot was once filled; driveAt and
// driveOfSlice see only drives that are here.
PhyDev* driveByTarget(Controller& c, u32 target) {
    for (auto& d : c.drive)
        if (d.presence != PhyDev::never && d.info.target == target) return &d;
    return nullptr;
}

u32 sliceOf(const Controller& c, const PhyDev& drive) { return u32(&drive - c.drive); }

u32 firmwareType(u32 raidType) { return levelOf(raidType).firmwareType; }

u32 legType(u32 raidType) { return levelOf(raidType).legs; }

bool isFree(const Controller& c, u32 slice, u64 start, u64 blocks) {
    // The size is subtracted from the end instead of added to `start`, so a huge value cannot wrap
    // round and pass. The test before it ensures that blocks fits. With 100 blocks in the slice
    // and 30 wanted, the last start allowed is dataStart + 70.
    if (start < dataStart || !blocks || blocks > c.drive[slice].info.sliceSize ||
        start > dataStart + c.drive[slice].info.sliceSize - blocks)
        return false;
    return std::ranges::none_of(c.seg, [&](const Segment& s) {
        // Both ranges exclude their end, so a piece may begin exactly where another one stops.
        return s.inUse && !s.leg && s.source == slice && s.start < start + blocks && start < s.start + s.blocks;
    });
}

// The lowest place that fits can only be dataStart or the end of a segment, so no others are
// tried. With segments at offsets 10 to 30 and 50 to 100, 15 blocks go to offset 30. 0 means no
// room.
u64 firstFit(const Controller& c, u32 slice, u64 blocks) {
    u64 best = isFree(c, slice, dataStart, blocks) ? dataStart : 0;
    for (const auto& s : c.seg)
        if (s.inUse && !s.leg && s.source == slice && (!best || s.start + s.blocks < best) && isFree(c, slice, s.start + s.blocks, blocks))
            best = s.start + s.blocks;
    return best;
}

u32 maskOfDead(const Controller& c, u32 number) {
    u32 mask = 0;
    // Dead members 0 and 3 give the mask 9. Members from 32 on have no bit and are left out, as
    // the shift would be undefined.
    segmentsOf(c, number, [&](const Segment& s) { mask |= s.dead && s.member < 32 ? 1U << s.member : 0; });
    return mask;
}

} // namespace uvosim
