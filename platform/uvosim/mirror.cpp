// Mirrors made and broken, and volumes that grow.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// A drive of one member gets a mirror of it on `slice`.
bool mirror(Controller& c, u32 number, u32 slice) {
    auto& ld = c.ld[number];
    auto members = membersOf(c, number);
    auto* place = freeSegment(c);
    const auto* d = driveOfSlice(c, slice);
    if (ld.legs || members.size() != 1 || !place || !d || d->jbod() || !takesMembers(c, *d) || !freeJob(c)) return false;
    if (d->info.blockSize != ld.info.blockSize) return false;
    // A start of 0 means no room. Nothing has been written up to here, so a refusal leaves the
    // drive as it was.
    u64 start = firstFit(c, slice, members[0]->blocks);
    if (!start) return false;
    *place = *members[0];
    // The copy keeps the number and the size of the first member. Only the place and the rank
    // differ, so both halves belong to the same logical drive.
    place->source = slice;
    place->start = start;
    place->member = 1;
    place->dead = place->building = 1; // until it has all data
    ld.info.raidType = level::raid1;
    // A striped drive whose leg is now a mirror must change its level too; breakMirror turns it
    // back.
    if (ld.top != none && c.ld[ld.top].info.raidType == level::raid0) c.ld[ld.top].info.raidType = level::raid10;
    return true;
}

u32 finishMirroring(Call& call, u32 number) {
    tellChange(call.c, number);
    // mirror() has refused already if no job was free. One job covers the whole logical drive,
    // however many of its legs got a mirror.
    startJob(call.c, job::mirroring, number);
    return call.good;
}

u32 generateMirror(Call& call) {
    return mirror(call.c, call.p(0), call.p(1)) ? finishMirroring(call, call.p(0)) : u32{CT_RES_BAD_ARGUMENT};
}

u32 generateMirrors(Call& call) {
    struct {
        u16 number, count;
        u32 zero, slice[32];
    } asked = call.input<decltype(asked)>();
    // The drive's number is in the input and not in parameter 0, so the row of this command needs
    // nothing and the check is made here.
    if (const u32 refusal = call.refusal(idleLogicalDrive, asked.number)) return refusal;
    auto members = membersOf(call.c, asked.number);
    // The count must match the members and fit the array before it is used as an index below.
    bool good = members.size() == asked.count && asked.count <= std::size(asked.slice);
    // The source of a leg is the number of a lower logical drive, not a slice. Leg 0 gets its
    // mirror on slice[0], leg 1 on slice[1], and so on.
    for (u32 i = 0; good && i < asked.count; ++i) good = members[i]->leg && mirror(call.c, members[i]->source, asked.slice[i]);
    return good ? finishMirroring(call, asked.number) : u32{CT_RES_BAD_ARGUMENT};
}

// The mirror's second half, for which `act` finds another use.
template <class Act>
u32 breakMirror(Call& call, Act act) {
    auto& ld = *call.ld;
    auto members = membersOf(call.c, call.p(0));
    // `act` stands last because it changes the segment: it runs only for a true mirror of two, and
    // if it returns false the level stays.
    if (ld.info.raidType != level::raid1 || members.size() != 2 || !act(*members[1])) return CT_RES_BAD_ARGUMENT;
    ld.info.raidType = level::volume;
    if (ld.top != none && call.c.ld[ld.top].info.raidType == level::raid10) call.c.ld[ld.top].info.raidType = level::raid0;
    tellChange(call.c, call.p(0));
    return call.good;
}

u32 unmirror(Call& call) {
    return breakMirror(call, [](Segment& half) {
        // An empty segment is no longer in use, so its blocks are free again.
        half = {};
        return true;
    });
}

u32 split(Call& call) {
    auto& c = call.c;
    u32 to = call.p(1);
    return breakMirror(call, [&](Segment& half) {
        // The number must be in range and unused. This is tested before the first write, so a
        // refusal changes nothing.
        if (to >= logDevCount || c.ld[to].use) return false;
        // The copy brings size, block size and settings along. What follows makes it a drive in
        // its own right: a UID of its own, no parent, not open, not deleted.
        c.ld[to] = c.ld[call.p(0)];
        c.ld[to].info.uid = c.nextUid++;
        c.ld[to].info.raidType = level::volume;
        c.ld[to].top = none;
        c.ld[to].open = c.ld[to].deleted = 0;
        // The segment only changes its owner. Its slice and start stay, so the data need not be
        // moved.
        half.number = to;
        half.member = 0;
        notify(c, event::logicalAdded, {to});
        return true;
    });
}

u32 addToVolume(Call& call) {
    auto& c = call.c;
    auto& info = call.ld->info;
    // Members count from 0, so the present number of them is the rank of the new one: after
    // members 0 and 1 comes 2.
    const u32 slice = call.p(1), blocks = call.p(2), member = u32(membersOf(c, call.p(0)).size());
    const auto* d = driveOfSlice(c, slice);
    const bool fits = d && !d->jbod() && takesMembers(c, *d) && d->info.blockSize == info.blockSize;
    const u64 start = fits ? firstFit(c, slice, blocks) : 0;
    auto* place = freeSegment(c);
    if (info.raidType > level::volume || call.ld->legs || !start || !place) return CT_RES_BAD_ARGUMENT;
    *place = {.inUse = 1, .source = slice, .number = call.p(0), .member = member, .start = start, .blocks = blocks};
    // The new piece lies behind the others, so the blocks present keep their addresses and only
    // the size grows.
    info.numBlocks = info.numBlocks + blocks;
    tellChange(c, call.p(0));
    return call.good;
}

const Rows rows{
    ct(24, "UNMIRROR", changes, idleLogicalDrive, CT_RES_UNMIRRORED, unmirror),
    ct(26, "GEN_MIRROR", changes, idleLogicalDrive, CT_RES_MIRROR_MADE, generateMirror),
    ct(27, "GEN_MIRROR2", changes, nothing, CT_RES_MIRROR_MADE, generateMirrors),
    ct(30, "SPLIT", changes, idleLogicalDrive, CT_RES_SPLIT, split),
    ct(31, "SPLIT2", changes, idleLogicalDrive, CT_RES_SPLIT, split),
    ct(44, "VOLUME_ADD", changes, idleLogicalDrive, CT_RES_VOLUME_MADE, addToVolume),
};

} // namespace
} // namespace uvosim
