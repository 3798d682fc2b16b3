// Mirrors made and broken, and volumes that grow.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Whether the drive may change: sets the result otherwise.
LogDev* changeable(Call& call, u32 number) {
    auto* ld = logDevOfNumber(call.c, number);
    call.result = !ld ? CT_RES_BAD_ARGUMENT : ld->info.flags1 & 2 ? CT_RES_LOCKED : CT_RES_ZERO;
    return call.result ? nullptr : ld;
}

// A drive of one member gets a mirror of it on `slice`.
bool mirror(Controller& c, u32 number, u32 slice) {
    auto* ld = logDevOfNumber(c, number);
    auto members = membersOf(c, number);
    auto* place = freeSegment(c);
    const auto* d = driveOfSlice(c, slice);
    if (!ld || ld->legs || members.size() != 1 || !place || !d || d->failed() || d->kind != PhyDev::initialised || !freeJob(c))
        return false;
    if (d->info.blockSize != ld->info.blockSize) return false;
    u64 start = firstFit(c, slice, members[0]->blocks);
    if (!start) return false;
    *place = *members[0];
    place->source = slice;
    place->start = start;
    place->member = 1;
    ld->info.raidType = 3;
    if (ld->top != none && c.ld[ld->top].info.raidType == 2) c.ld[ld->top].info.raidType = 4;
    return true;
}

void finishMirroring(Call& call, u32 number, bool done) {
    call.result = done ? CT_RES_MIRROR_MADE : CT_RES_BAD_ARGUMENT;
    if (!done) return;
    tellChange(call.c, number);
    startJob(call.c, job::mirroring, number);
}

void generateMirror(Call& call) {
    if (changeable(call, call.p(0))) finishMirroring(call, call.p(0), mirror(call.c, call.p(0), call.p(1)));
}

void generateMirrors(Call& call) {
    struct {
        u16 number, count;
        u32 zero, slice[32];
    } asked = call.input<decltype(asked)>();
    if (!changeable(call, asked.number)) return;
    auto members = membersOf(call.c, asked.number);
    bool good = members.size() == asked.count && asked.count <= std::size(asked.slice);
    for (u32 i = 0; good && i < asked.count; ++i) good = members[i]->leg && mirror(call.c, members[i]->source, asked.slice[i]);
    finishMirroring(call, asked.number, good);
}

// The mirror's second half, for which `act` finds another use.
template <class Act>
void breakMirror(Call& call, u32 good, Act act) {
    auto* ld = changeable(call, call.p(0));
    if (!ld) return;
    auto members = membersOf(call.c, call.p(0));
    call.result = CT_RES_BAD_ARGUMENT;
    if (ld->info.raidType != 3 || members.size() != 2 || !act(*members[1])) return;
    call.result = good;
    ld->info.raidType = 1;
    if (ld->top != none && call.c.ld[ld->top].info.raidType == 4) call.c.ld[ld->top].info.raidType = 2;
    tellChange(call.c, call.p(0));
}

void split(Call& call) {
    auto& c = call.c;
    u32 to = call.p(1);
    breakMirror(call, 134, [&](Segment& half) {
        if (to >= logDevCount || c.ld[to].use) return false;
        c.ld[to] = c.ld[call.p(0)];
        c.ld[to].info.uid = c.nextUid++;
        c.ld[to].info.raidType = 1;
        c.ld[to].top = none;
        c.ld[to].open = c.ld[to].deleted = 0;
        half.number = to;
        half.member = 0;
        notify(c, event::logicalAdded, {to});
        return true;
    });
}

void addToVolume(Call& call) {
    auto& c = call.c;
    auto* ld = changeable(call, call.p(0));
    if (!ld) return;
    u32 slice = call.p(1), blocks = call.p(2);
    const auto* d = driveOfSlice(c, slice);
    u64 start = d && d->info.blockSize == ld->info.blockSize ? firstFit(c, slice, blocks) : 0;
    auto* place = freeSegment(c);
    call.result = CT_RES_BAD_ARGUMENT;
    if (ld->info.raidType > 1 || ld->legs || !start || !place) return;
    u32 member = u32(membersOf(c, call.p(0)).size());
    *place = {.inUse = 1, .source = slice, .number = call.p(0), .member = member, .start = start, .blocks = blocks};
    ld->info.numBlocks = ld->info.numBlocks + blocks;
    call.result = CT_RES_VOLUME_MADE;
    tellChange(c, call.p(0));
}

// clang-format off
const Rows rows{
    ct(24,  "UNMIRROR", changes, [](Call& call) { breakMirror(call, 89, [](Segment& half) { half = {}; return true; }); }),
    ct(26,  "GEN_MIRROR", changes, generateMirror),
    ct(27,  "GEN_MIRROR2", changes, generateMirrors),
    ct(30,  "SPLIT", changes, split),
    ct(31,  "SPLIT2", changes, split),
    ct(44,  "VOLUME_ADD", changes, addToVolume),
};
// clang-format on

} // namespace
} // namespace uvosim
