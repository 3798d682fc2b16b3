// Logical drives made of others, mirrors made and broken, reshaping, and creation by the classic command set.
#include <memory>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Carries out the commands that build logical drives from others, make, split or break mirrors,
// reshape a drive, create drives from classic records and clear partition entries. The segments
// hold the truth about members: membersOf collects those of one drive in member order, and the
// handlers edit them, adjust the level code and report the change. A reshaping has two stages:
// startMorph tries the new form, puts the state back and reserves space under a hidden drive while
// a job runs; finishMorph removes that drive and applies the form.
std::vector<Segment*> membersOf(Controller& c, u32 number) {
    std::vector<Segment*> list;
    for (auto& s : c.seg)
        if (s.inUse && s.number == number) list.push_back(&s);
    std::ranges::sort(list, {}, [](const Segment* s) { return s->member; });
    return list;
}

LogDev* driveOfNumber(Controller& c, u32 number) { return number < logDevCount ? logDev(c, number) : nullptr; }

void tellReshaped(Controller& c, u32 number) {
    configurationChanged(c);
    notify(c, 4, {number});
}

// ---- Drives over drives ----

// Puts the drives `numbers` under a new one; false when one is missing or already has a parent, or their blocks differ.
bool join(Controller& c, u32 number, bool stripe, u32 stripeBytes, const std::vector<u32>& numbers) {
    u64 sum = 0, smallest = ~0ULL;
    if (number >= logDevCount || c.ld[number].use || numbers.empty()) return false;
    // A drive may be joined once and must not have legs itself, so there are two levels at most.
    // numbers[0] is checked in the first round, before its blocks serve as the measure.
    for (u32 n : numbers) {
        const auto* ld = driveOfNumber(c, n);
        if (!ld || ld->top != none || ld->legs || std::ranges::count(numbers, n) > 1) return false;
        if (ld->info.blockSize != c.ld[numbers[0]].info.blockSize) return false;
        sum += ld->info.numBlocks;
        smallest = std::min(smallest, u64{ld->info.numBlocks});
    }
    // 0 is a volume and 2 a plain stripe; a stripe keeps 2 when the drives below differ in level.
    u32 type = stripe ? 2 : 0, below = c.ld[numbers[0]].info.raidType;
    for (u32 code : {4U, 8U, 10U, 12U, 14U}) // a stripe over equal redundant drives is a level of its own
        if (stripe && legType(code) == below && std::ranges::all_of(numbers, [&](u32 n) { return c.ld[n].info.raidType == below; }))
            type = code;
    auto& top = c.ld[number];
    const auto& first = c.ld[numbers[0]].info;
    top = {};
    top.use = LogDev::used;
    top.top = none;
    top.age = c.age;
    top.legs = u32(numbers.size());
    top.info = {};
    top.info.uid = c.nextUid++;
    top.info.raidType = type;
    top.info.blockSize = first.blockSize;
    top.info.stripeSize = stripeBytes / first.blockSize;
    // Drives of 100 and 120 blocks give 200 as a stripe, which is bound by the smallest, and 220
    // as a volume.
    top.info.numBlocks = stripe ? smallest * numbers.size() : sum;
    top.info.creationDate = first.creationDate;
    top.info.creationYear = first.creationYear;
    // A leg's segment names a logical drive in `source` and takes no space of its own, hence start
    // and blocks of 0. The link back in `top` keeps the drive from being joined twice.
    for (u32 i = 0; i < numbers.size(); ++i) {
        auto* s = freeSegment(c);
        if (!s) break;
        *s = {.inUse = 1,
              .leg = 1,
              .dead = 0,
              .building = 0,
              .diskOnly = 0,
              .source = numbers[i],
              .number = number,
              .member = i,
              .start = 0,
              .blocks = 0};
        c.ld[numbers[i]].top = number;
    }
    return true;
}

void createSet(Call& call, bool stripe) {
    auto list = call.input<std::array<u32, 130>>(); // count, stripe in small blocks whatever the drives have, numbers
    std::vector<u32> numbers(list.begin() + 2, list.begin() + 2 + std::min<u32>(list[0], 128));
    // 128 small blocks are 65536 bytes, which join turns into 16 blocks on drives of 4096.
    bool good = join(call.c, call.p(0), stripe, list[1] * smallBlock, numbers);
    call.result = !good ? CT_RES_BAD_ARGUMENT : stripe ? CT_RES_STRIPE_MADE : CT_RES_VOLUME_MADE;
    if (good) tellCreation(call.c, call.p(0));
}

// ---- Mirrors ----

// Whether the drive may change: sets the result otherwise.
LogDev* changeable(Call& call, u32 number) {
    // Null means that the result is already set and the caller can just return.
    auto* ld = driveOfNumber(call.c, number);
    call.result = !ld ? CT_RES_BAD_ARGUMENT : ld->info.flags1 & 2 ? CT_RES_LOCKED : CT_RES_ZERO;
    return call.result ? nullptr : ld;
}

// A drive of one member gets a mirror of it on `slice`.
bool mirror(Controller& c, u32 number, u32 slice) {
    // The tests come before the first write, so false leaves the controller as it was. Data starts
    // at block 128 or later, so a firstFit of 0 can mean that there is no room.
    auto* ld = driveOfNumber(c, number);
    auto members = membersOf(c, number);
    auto* place = freeSegment(c);
    const auto* d = driveOfSlice(c, slice);
    if (!ld || ld->legs || members.size() != 1 || !place || !d || d->failed() || d->kind != PhyDev::initialised) return false;
    if (d->info.blockSize != ld->info.blockSize) return false;
    u64 start = firstFit(c, slice, members[0]->blocks);
    if (!start) return false;
    *place = *members[0];
    place->source = slice;
    place->start = start;
    place->member = 1;
    ld->info.raidType = 3;
    // A stripe whose leg turns into a mirror gets the code of a stripe of mirrors; breakMirror
    // undoes this.
    if (ld->top != none && c.ld[ld->top].info.raidType == 2) c.ld[ld->top].info.raidType = 4;
    return true;
}

void generateMirror(Call& call) {
    if (!changeable(call, call.p(0))) return;
    call.result = mirror(call.c, call.p(0), call.p(1)) ? CT_RES_MIRROR_MADE : CT_RES_BAD_ARGUMENT;
    if (call.result == CT_RES_MIRROR_MADE) {
        tellReshaped(call.c, call.p(0));
        startJob(call.c, 103, call.p(0));
    }
}

void generateMirrors(Call& call) {
    struct {
        u16 number, count;
        u32 zero, slice[32];
    } asked = call.input<decltype(asked)>();
    if (!changeable(call, asked.number)) return;
    auto members = membersOf(call.c, asked.number);
    call.result = members.size() == asked.count && asked.count <= std::size(asked.slice) ? CT_RES_MIRROR_MADE : CT_RES_BAD_ARGUMENT;
    for (u32 i = 0; i < asked.count && call.result == CT_RES_MIRROR_MADE; ++i)
        if (!members[i]->leg || !mirror(call.c, members[i]->source, asked.slice[i])) call.result = CT_RES_BAD_ARGUMENT;
    if (call.result == CT_RES_MIRROR_MADE) {
        tellReshaped(call.c, asked.number);
        startJob(call.c, 103, asked.number);
    }
}

// The mirror's second half, for which `act` finds another use.
template <class Act>
void breakMirror(Call& call, u32 good, Act act) {
    // `act` gets the second half and may refuse by returning false; the drive then keeps its level
    // and the result stays a bad argument.
    auto* ld = changeable(call, call.p(0));
    if (!ld) return;
    auto members = membersOf(call.c, call.p(0));
    call.result = CT_RES_BAD_ARGUMENT;
    if (ld->info.raidType != 3 || members.size() != 2 || !act(*members[1])) return;
    call.result = good;
    ld->info.raidType = 1;
    if (ld->top != none && call.c.ld[ld->top].info.raidType == 4) call.c.ld[ld->top].info.raidType = 2;
    tellReshaped(call.c, call.p(0));
}

void split(Call& call) {
    auto& c = call.c;
    u32 to = call.p(1);
    breakMirror(call, 134, [&](Segment& half) {
        if (to >= logDevCount || c.ld[to].use) return false;
        // The copy takes over name and settings, so what must differ is set afterwards: its own
        // UID, no parent, and level 1, since breakMirror corrects the level of the original alone.
        c.ld[to] = c.ld[call.p(0)];
        c.ld[to].info.uid = c.nextUid++;
        c.ld[to].info.raidType = 1;
        c.ld[to].top = none;
        c.ld[to].open = c.ld[to].deleted = 0;
        half.number = to;
        half.member = 0;
        notify(c, 15, {to});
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
    // Counted before the new segment is filled, which would otherwise count itself.
    u32 member = u32(membersOf(c, call.p(0)).size());
    *place = {.inUse = 1,
              .leg = 0,
              .dead = 0,
              .building = 0,
              .diskOnly = 0,
              .source = slice,
              .number = call.p(0),
              .member = member,
              .start = start,
              .blocks = blocks};
    ld->info.numBlocks = ld->info.numBlocks + blocks;
    call.result = CT_RES_VOLUME_MADE;
    tellReshaped(c, call.p(0));
}

// ---- Reshaping ----

struct Target {
    // Maps the level number in a reshape request to the creation code: 10 becomes 4 and needs four
    // members.
    u32 firmwareType, type, leastMembers;
};
constexpr Target targets[] = {{1, 1, 1}, {2, 3, 2}, {3, 2, 2}, {4, 7, 3}, {10, 4, 4}, {15, 9, 4}, {17, 5, 3}, {18, 13, 4}};

// The data that members of this size hold.
u64 dataBlocks(u32 type, u64 member, u32 count) {
    // The mirrored types keep half, type 7 gives up one member, types 9 and 13 two. Four members
    // of 1000 blocks hold 2000, 3000 and 2000.
    switch (type) {
        case 3:
        case 4:
        case 5:
            return member * count / 2;
        case 7:
            return member * (count - 1);
        case 9:
        case 13:
            return member * (count - 2);
        default:
            return member * count;
    }
}

// Gives the drive its new form. What names it stays.
bool applyMorph(Controller& c, const Morph& m) {
    // Destroys the old drive before it looks for space, so the new form may reuse the old one's
    // blocks. When it returns false the old drive is already gone, and the caller must put back a
    // saved State.
    const auto old = c.ld[m.number];
    destroy(c, m.number);
    u32 legs = m.type == 4 ? m.count / 2 : 0;
    Plan plan{.number = m.number, .type = m.type, .legs = legs, .dataBlocks = m.blocks, .stripe = m.stripe};
    u64 size = memberBlocks(m.type, m.blocks, m.count, 1);
    for (u32 i = 0; i < m.count; ++i) plan.members.push_back({m.slice[i], firstFit(c, m.slice[i], size), size});
    auto* ld = build(c, plan);
    if (!ld) return false;
    // The old info goes over the new one except for level, size and stripe, which keeps such
    // things as UID and name.
    auto info = old.info;
    info.raidType = ld->info.raidType;
    info.numBlocks = ld->info.numBlocks;
    info.stripeSize = ld->info.stripeSize;
    ld->info = info;
    ld->age = old.age;
    ld->userFlags = old.userFlags;
    std::ranges::copy(old.spare, ld->spare);
    return true;
}

// While a drive is reshaped its old form is a hidden drive of its own.
void addMorphSource(Controller& c, LogDev& ld) {
    // Copies the visible drive into a free entry, which startMorph has made sure of. The two refer
    // to each other by UID: `original` in the hidden drive, hMorphSource in the visible one.
    auto& source = c.ld[freeLeg(c)] = ld;
    std::ranges::fill(source.spare, u8{0});
    source.open = 0;
    source.original = ld.info.uid;
    source.info.uid = c.nextUid++;
    ld.info.hMorphSource = source.info.uid;
    tellReshaped(c, numberOf(c, ld));
}

// Drives that are new to the logical drive belong to the hidden one until the job ends.
void reserveNewDrives(Controller& c, const Morph& m) {
    // Without these segments another drive could be made in the space while the job runs. Drives
    // that are members already, directly or through a leg, need none.
    const u32 source = numberOf(c, *logDev(c, c.ld[m.number].info.hMorphSource));
    const u64 size = memberBlocks(m.type, m.blocks, m.count, 1);
    for (u32 i = 0; i < m.count; ++i) {
        const auto isMember = [&](const Segment& s) {
            return s.inUse && !s.leg && s.source == m.slice[i] && (s.number == m.number || c.ld[s.number].top == m.number);
        };
        auto* segment = std::ranges::any_of(c.seg, isMember) ? nullptr : freeSegment(c);
        if (!segment) continue;
        *segment = {.inUse = 1,
                    .leg = 0,
                    .dead = 0,
                    .building = 0,
                    .diskOnly = 0,
                    .source = m.slice[i],
                    .number = source,
                    .member = i,
                    .start = firstFit(c, m.slice[i], size),
                    .blocks = size};
    }
}

// `newMemberBlocks` is the new size of one member; 0: the drive keeps its size.
u32 startMorph(Controller& c, Morph m, u32 firmwareType, u64 newMemberBlocks, u32 mode, std::span<const u8> added) {
    enum Refusal : u32 { noContainer = 256, tooSmall = 257, badType = 258, conflict = 259, noSpace = 331, badConfiguration = 332 };
    auto* ld = driveOfNumber(c, m.number);
    auto target = std::ranges::find(targets, firmwareType, &Target::firmwareType);
    if (!ld || ld->top != none || ld->original) return noContainer;
    if (target == std::end(targets)) return badType;
    if (ld->offline() || jobOn(c, logical, m.number)) return conflict;
    m.type = target->type;
    m.stripe = m.stripe ? m.stripe : u32{ld->info.stripeSize};
    std::vector<u8> slices;
    // Collects slices in member order, going through the legs where there are any. Mode 4 drops
    // the old members for the added ones, mode 1 ignores the added ones, other modes append them:
    // {0, 1} and {5} give {0, 1, 5}.
    for (const auto* s : membersOf(c, m.number))
        for (const auto* member : s->leg ? membersOf(c, s->source) : std::vector<Segment*>{const_cast<Segment*>(s)})
            if (mode != 4) slices.push_back(u8(member->source));
    if (mode != 1) slices.insert(slices.end(), added.begin(), added.end());
    m.count = u32(slices.size());
    if (m.count < target->leastMembers || m.count > std::size(m.slice) || (m.type == 4 && m.count % 2) || (m.type == 3 && m.count != 2) ||
        std::ranges::any_of(slices, [&](u8 slice) { return !driveOfSlice(c, slice); }))
        return badConfiguration;
    m.blocks = newMemberBlocks ? dataBlocks(m.type, newMemberBlocks, m.count) : u64{ld->info.numBlocks};
    if (m.blocks < ld->info.numBlocks) return tooSmall;
    std::ranges::copy(slices, m.slice);
    auto place = std::ranges::find(c.morph, 0U, &Morph::job);
    if (place == std::end(c.morph) || freeLeg(c) == none) return conflict;
    // A rehearsal: the new form is built in place and taken back, just to learn whether it fits.
    // `ld` and `place` stay valid because the state is restored in the same memory.
    auto before = std::make_unique<State>(c);
    bool fits = applyMorph(c, m);
    static_cast<State&>(c) = *before;
    if (!fits) return noSpace;
    addMorphSource(c, *ld);
    reserveNewDrives(c, m);
    // The job's number ties the stored request to finishMorph, which searches for it.
    m.job = startJob(c, 108, m.number);
    *place = m;
    return 253;
}

void morph(Call& call, bool wide) {
    Morph m{};
    // Offsets count from word 8 of the FIB. The wide form has a high word of the size at 20, which
    // moves the mode from 20 to 24 and the slices from 24 to 28.
    auto at = [&](u32 offset) { return call.fib.word(8 + offset / 4); };
    m.number = at(0);
    m.stripe = at(12);
    u64 size = wide ? u64{at(20)} << 32 | at(16) : at(16);
    u32 slices = wide ? 28 : 24, count = std::min(at(8), 128U);
    call.result = startMorph(call.c, m, at(4), size, at(slices - 4), std::span(call.fib.payload).subspan(32 + slices, count));
}

// ---- Classic creation ----

// Where a record of each kind holds what; entries are {slice, first block}.
struct ClassicKind {
    // The members from `size` on are byte offsets into a record. A count of 0 means a fixed two
    // members, a stripe of 0 that the kind has none; `high` is the upper half of the size. Offset
    // 1064 is the last of the record's 267 words.
    u32 kind, type, size, stripe, stamp, count, entries, high;
};
constexpr ClassicKind classicKinds[] = {
    {1, 1, 8, 0, 12, 28, 36, 420},   {2, 3, 8, 0, 16, 0, 32, 48},      {3, 2, 8, 12, 16, 32, 40, 1064},
    {4, 7, 8, 12, 20, 36, 40, 168},  {10, 4, 8, 12, 16, 32, 40, 1064}, {14, 8, 24, 28, 8, 32, 40, 1064},
    {15, 9, 8, 12, 20, 36, 40, 168}, {17, 5, 12, 16, 20, 36, 44, 172}, {18, 13, 8, 12, 20, 36, 40, 296},
};

using ClassicRecord = std::array<u32, 267>;

void setStamp(LogDev& ld, const ClassicRecord& record, u32 offset) {
    ld.info.creationYear = record[offset / 4] >> 24;
    ld.info.creationDate = record[offset / 4 + 1];
}

// Kind 12: each entry of 16 bytes is a mirror of its own, and a volume joins them.
void createVolumeOfMirrors(Call& call, const ClassicRecord& record) {
    auto& c = call.c;
    u32 number = record[1], pairs = record[6];
    std::vector<u32> mirrors;
    // A mirror that cannot be built is missing from the list, so the counts differ and this copy
    // brings back the state from before the first mirror. The result then stays the bad argument
    // that createClassic has set.
    auto before = std::make_unique<State>(c);
    // The record holds at most 64 entries: for i = 63 the last word used is 263 of 266.
    for (u32 i = 0; i < pairs && 8 + 4 * i + 4 <= record.size(); ++i) {
        const u32* entry = &record[8 + 4 * i]; // slices, size, two first blocks
        Plan plan{.number = freeLeg(c), .type = 3, .dataBlocks = entry[1]};
        plan.members = {{entry[0] & 0xFFFF, entry[2], entry[1]}, {entry[0] >> 16, entry[3], entry[1]}};
        if (auto* ld = build(c, plan)) {
            setStamp(*ld, record, 8);
            mirrors.push_back(plan.number);
        }
    }
    if (mirrors.size() == pairs && join(c, number, false, 0, mirrors)) {
        call.result = CT_RES_CREATED;
        tellCreation(c, number);
    } else {
        static_cast<State&>(c) = *before;
    }
}

void createClassic(Call& call, bool older) {
    auto& c = call.c;
    auto record = call.input<ClassicRecord>();
    auto at = [&](u32 offset) { return record[offset / 4]; };
    auto kind = std::ranges::find(classicKinds, record[0], &ClassicKind::kind);
    call.result = CT_RES_BAD_ARGUMENT;
    // For the older command 12 goes on to the table, which has no such entry, and is refused.
    if (record[0] == 12 && !older) return createVolumeOfMirrors(call, record);
    if (kind == std::end(classicKinds)) return;
    u32 count = kind->count ? at(kind->count) : 2, legs = 0;
    // Kind 14 packs legs and members per leg: 0x00030002 is 2 legs of 3, so 6 entries. Kind 10
    // counts pairs, and each pair is a leg.
    if (kind->kind == 14) {
        legs = count & 0xFFFF;
        count = legs * (count >> 16);
    } else if (kind->kind == 10) {
        legs = count;
        count *= 2;
    }
    u32 half = older ? 256 : c.features & 0x10 ? 512 : 192; // bytes from one half of the pairs to the other
    u32 entry = kind->kind == 1 ? 12 : 8;
    if (!count || count > 128 || kind->entries + count * entry > sizeof record) return;
    Plan plan{.number = at(4),
              .type = kind->type,
              .legs = legs,
              .dataBlocks = u64{at(kind->high)} << 32 | at(kind->size),
              .stripe = kind->stripe ? at(kind->stripe) : 0};
    for (u32 i = 0; i < count; ++i) {
        // Kind 10 lists the first halves of the pairs and, `half` bytes on, the second ones. Entry
        // 3 with a half of 192 lies at 40 + 192 + 8 = 240. The test that follows is needed because
        // of this gap.
        u32 place = kind->entries + (kind->kind == 10 ? i % 2 * half + i / 2 * 8 : i * entry);
        if (place + entry > sizeof record) return;
        u64 size = entry == 12 ? at(place + 8) : memberBlocks(kind->type, plan.dataBlocks, count, legs ? legs : 1);
        plan.members.push_back({at(place), at(place + 4), size});
    }
    auto* ld = build(c, plan);
    if (!ld) return;
    call.result = CT_RES_CREATED;
    setStamp(*ld, record, kind->stamp);
    tellCreation(c, plan.number);
}

// ---- Failed drives ----

void enableEnhanced(Call& call) {
    auto& c = call.c;
    const auto* ld = logDev(c, call.word(3));
    // The age shows whether the sender knew the present configuration, so it is checked first.
    // forceOnline is the step that acts and is reached when the other tests have passed.
    call.result = call.word(6) != c.age              ? CT_RES_AGE_CHANGED
                  : !ld                              ? CT_RES_FORCE_NOT_FOUND
                  : !ld->offline()                   ? CT_RES_ALREADY_ONLINE
                  : forceOnline(c, numberOf(c, *ld)) ? CT_RES_ENABLED
                                                     : CtResult{392};
}

void enableDeadMembers(Call& call) {
    call.result = driveOfNumber(call.c, call.p(0)) && forceOnline(call.c, call.p(0)) ? CT_RES_ENABLED : CT_RES_BAD_ARGUMENT;
}

void setDead(Call& call) {
    auto members = membersOf(call.c, call.p(0));
    call.result = call.p(1) < members.size() && !members[call.p(1)]->leg ? CT_RES_SET_DEAD : CT_RES_BAD_ARGUMENT;
    if (call.result == CT_RES_SET_DEAD) breakMember(call.c, *members[call.p(1)]);
}

// ---- Entries of the partition table ----

// Drives without entries are gone; legs, which have the higher numbers, take their entry in the top drive along.
void dropEmptyDrives(Controller& c) {
    c.changed = 1;
    // Goes downwards so that one pass is enough: when leg 40 is dropped, its entry in drive 2 goes
    // too, and drive 2 is then found empty if that was its last. Hidden sources of a reshaping may
    // have no segments and are left alone.
    for (u32 n = logDevCount; n-- > 0;)
        if (c.ld[n].use && !c.ld[n].original && membersOf(c, n).empty()) {
            endJobs(c, logical, n);
            destroy(c, n);
            for (auto& s : c.seg)
                if (s.leg && s.source == n) s = {};
        }
}

void zeroEntry(Call& call) {
    u32 entry = call.p(0);
    if (entry < 1 || entry > segmentCount) {
        call.result = CT_RES_BAD_ARGUMENT;
        return;
    }
    call.c.seg[entry - 1] = {};
    dropEmptyDrives(call.c);
}

void deleteSegments(Call& call) {
    u32 count = std::min(call.p(0), 20U);
    for (u32 i = 0; i < count; ++i) {
        // An entry has to match in device, start and size. `leg` is tested first because the
        // source of a leg is no index into `drive`.
        auto asked = call.input<QORIO_SEGMENT64_S>(32 + i * sizeof(QORIO_SEGMENT64_S));
        for (auto& s : call.c.seg)
            if (s.inUse && !s.leg && call.c.drive[s.source].info.handle == asked.device && s.start == asked.startBlock &&
                s.blocks == asked.numBlocks)
                s = {};
    }
    dropEmptyDrives(call.c);
}

// clang-format off
const Rows rows{
    ct(14,  "ZERO_PAR_ENTRY", changes, zeroEntry),
    ct(24,  "UNMIRROR", changes, [](Call& call) { breakMirror(call, 89, [](Segment& half) { half = {}; return true; }); }),
    ct(26,  "GEN_MIRROR", changes, generateMirror),
    ct(27,  "GEN_MIRROR2", changes, generateMirrors),
    ct(30,  "SPLIT", changes, split),
    ct(31,  "SPLIT2", changes, split),
    ct(44,  "VOLUME_ADD", changes, addToVolume),
    ct(72,  "SET_DEAD", changes, setDead),
    ct(109, "GEN_MORPH", changes, [](Call& call) { morph(call, false); }),
    ct(120, "ENABLE_RAID5", changes, enableDeadMembers),
    ct(124, "CREATE_CONTAINER_OLD", changes, [](Call& call) { createClassic(call, true); }),
    ct(149, "RESTART_MORPH", reads, [](Call& call) { call.result = jobOfType(call.c, 108, call.p(0)) ? CT_RES_MORPH_STARTED : CT_RES_MORPH_FAILED; }),
    ct(171, "CREATE_VOLUME_SET", changes, [](Call& call) { createSet(call, false); }),
    ct(172, "CREATE_STRIPE_SET", changes, [](Call& call) { createSet(call, true); }),
    ct(179, "CREATE_CONTAINER", changes, [](Call& call) { createClassic(call, false); }),
    ct(221, "CREATE_CONTAINER_64", changes, [](Call& call) { createClassic(call, false); }),
    ct(224, "ENABLE_RAID_ENHANCED", changes, enableEnhanced),
    ct(250, "DELETE_SEGMENTS", changes, deleteSegments),
    ct(252, "GEN_MORPH64", changes, [](Call& call) { morph(call, true); }),
};
// clang-format on

} // namespace

// A job that ended with a status other than 1 just loses its hidden drive, and the logical drive
// keeps its old form.
void finishMorph(Controller& c, const Job& job) {
    auto m = std::ranges::find(c.morph, job.id, &Morph::job);
    if (m == std::end(c.morph)) return;
    Morph asked = *m;
    asked.number = job.object; // it may have been moved
    *m = {};
    auto& info = c.ld[asked.number].info;
    // Frees the reserved space before applyMorph looks for room.
    if (const auto* source = logDev(c, info.hMorphSource)) destroy(c, numberOf(c, *source));
    // Cleared before applyMorph carries the old info over to the new form.
    info.hMorphSource = 0;
    // Taken after the hidden drive is gone, so that going back to it does not bring that drive
    // back.
    auto before = std::make_unique<State>(c);
    if (job.status == 1 && !applyMorph(c, asked)) static_cast<State&>(c) = *before; // the space went to another drive meanwhile
    tellReshaped(c, asked.number);
}

} // namespace uvosim
