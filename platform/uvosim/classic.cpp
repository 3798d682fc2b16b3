// Logical drives made by the classic command set, some of them out of others.
#include <memory>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Puts the drives `numbers` under a new one; false when one is missing or already has a parent, or their blocks differ.
bool join(Controller& c, u32 number, bool stripe, u32 stripeBytes, const std::vector<u32>& numbers) {
    // `smallest` starts at the largest u64, so the first drive's size replaces it.
    u64 sum = 0, smallest = ~0ULL;
    // An empty list is refused here because numbers[0] is read further down as the pattern for the
    // new drive.
    if (number >= logDevCount || c.ld[number].use || numbers.empty()) return false;
    // All drives are checked before anything is written, so a false from these tests leaves the
    // controller as it was.
    for (u32 n : numbers) {
        const auto* ld = logDevOfNumber(c, n);
        // A drive that already stands on legs is refused too, which keeps the nesting at one
        // level, as is a number listed twice.
        if (!ld || ld->top != none || ld->legs || std::ranges::count(numbers, n) > 1) return false;
        if (ld->info.blockSize != c.ld[numbers[0]].info.blockSize) return false;
        sum += ld->info.numBlocks;
        smallest = std::min(smallest, u64{ld->info.numBlocks});
    }
    u32 type = stripe ? level::raid0 : level::joined, below = c.ld[numbers[0]].info.raidType;
    // A nested level is chosen when the leg type that levelOf gives for it is the type of all the
    // drives. With mixed types the stripe stays raid0, and a volume stays joined.
    for (u32 code : {level::raid10, level::raid50, level::raid50ee, level::raid60, level::raid60rs}) // stripes over equal drives
        if (stripe && levelOf(code).legs == below && std::ranges::all_of(numbers, [&](u32 n) { return c.ld[n].info.raidType == below; }))
            type = code;
    auto& top = c.ld[number];
    const auto& first = c.ld[numbers[0]].info;
    top = {.use = LogDev::used, .age = c.age, .legs = u32(numbers.size())};
    top.info.uid = c.nextUid++;
    top.info.raidType = type;
    top.info.blockSize = first.blockSize;
    // The request gives the stripe in bytes, the drive keeps it in its own blocks: 65536 bytes are
    // 128 blocks of 512 or 16 of 4096.
    top.info.stripeSize = stripeBytes / first.blockSize;
    // A stripe can use only as much of each drive as the smallest one has. Drives of 100 and 120
    // blocks give 200 when striped and 220 when joined.
    top.info.numBlocks = stripe ? smallest * numbers.size() : sum;
    top.info.creationDate = first.creationDate;
    top.info.creationYear = first.creationYear;
    // With `leg` set, a segment's source is the number of a logical drive and not a slice. Setting
    // `top` in the child is what makes a later join refuse it.
    for (u32 i = 0; i < numbers.size(); ++i) {
        auto* s = freeSegment(c);
        if (!s) break;
        *s = {.inUse = 1, .leg = 1, .source = numbers[i], .number = number, .member = i};
        c.ld[numbers[i]].top = number;
    }
    return true;
}

u32 createSet(Call& call, bool stripe) {
    auto list = call.input<std::array<u32, 130>>(); // count, stripe in small blocks whatever the drives have, numbers
    // The list has room for 128 numbers behind its two leading words, so a larger count is cut to
    // that.
    std::vector<u32> numbers(list.begin() + 2, list.begin() + 2 + std::min<u32>(list[0], 128));
    if (!join(call.c, call.p(0), stripe, list[1] * smallBlock, numbers)) return CT_RES_BAD_ARGUMENT;
    tellCreation(call.c, call.p(0));
    return call.good;
}

// Where a record of each kind holds what; entries are {slice, first block}.
struct ClassicKind {
    // Except for `kind` and `type`, these are byte offsets into the record. A zero `stripe` means
    // the record has none, a zero `count` that there are two members, and `high` is where the
    // upper half of the size lies.
    u32 kind, type, size, stripe, stamp, count, entries, high;
};
// The first row reads: kind 1 makes type 1, with the size at byte 8, no stripe, the stamp at 12,
// the count at 28, the entries from 36 and the upper size word at 420.
constexpr ClassicKind classicKinds[] = {
    {1, 1, 8, 0, 12, 28, 36, 420},   {2, 3, 8, 0, 16, 0, 32, 48},      {3, 2, 8, 12, 16, 32, 40, 1064},
    {4, 7, 8, 12, 20, 36, 40, 168},  {10, 4, 8, 12, 16, 32, 40, 1064}, {14, 8, 24, 28, 8, 32, 40, 1064},
    {15, 9, 8, 12, 20, 36, 40, 168}, {17, 5, 12, 16, 20, 36, 44, 172}, {18, 13, 8, 12, 20, 36, 40, 296},
};

using ClassicRecord = std::array<u32, 267>;

// `offset` is in bytes: 12 takes the year from the top byte of word 3 and the date from word 4.
void setStamp(LogDev& ld, const ClassicRecord& record, u32 offset) {
    ld.info.creationYear = record[offset / 4] >> 24;
    ld.info.creationDate = record[offset / 4 + 1];
}

// Kind 12: each entry of 16 bytes is a mirror of its own, and a volume joins them.
u32 createVolumeOfMirrors(Call& call, const ClassicRecord& record) {
    auto& c = call.c;
    u32 number = record[1], pairs = record[6];
    std::vector<u32> mirrors;
    // The copy makes the command all or nothing: when a mirror or the final join fails, the
    // mirrors already built vanish with the restored state.
    auto before = std::make_unique<State>(c);
    // The record's 267 words hold 64 such entries. A larger `pairs` ends the loop early, and the
    // comparison of counts below then refuses the request.
    for (u32 i = 0; i < pairs && 8 + 4 * i + 4 <= record.size(); ++i) {
        const u32* entry = &record[8 + 4 * i]; // slices, size, two first blocks
        Plan plan{.number = freeLeg(c), .type = level::raid1, .dataBlocks = entry[1]};
        // One word packs both slices, the first in the lower half: 0x00050002 means slices 2 and
        // 5.
        plan.members = {{entry[0] & 0xFFFF, entry[2], entry[1]}, {entry[0] >> 16, entry[3], entry[1]}};
        if (auto* ld = build(c, plan)) {
            setStamp(*ld, record, 8);
            mirrors.push_back(plan.number);
        }
    }
    // Zero pairs pass the first test but not join, which refuses an empty list.
    if (mirrors.size() != pairs || !join(c, number, false, 0, mirrors)) {
        static_cast<State&>(c) = *before;
        return CT_RES_BAD_ARGUMENT;
    }
    tellCreation(c, number);
    return call.good;
}

u32 createClassic(Call& call, bool older) {
    auto& c = call.c;
    auto record = call.input<ClassicRecord>();
    auto at = [&](u32 offset) { return record[offset / 4]; };
    auto kind = std::ranges::find(classicKinds, record[0], &ClassicKind::kind);
    // Kind 12 has no row in the table, so with the older command it falls through to the refusal
    // below.
    if (record[0] == 12 && !older) return createVolumeOfMirrors(call, record);
    if (kind == std::end(classicKinds)) return CT_RES_BAD_ARGUMENT;
    u32 count = kind->count ? at(kind->count) : 2, legs = 0;
    // The lower half of the word is the number of legs, the upper half the drives in each:
    // 0x00030002 gives 2 legs of 3, hence 6 members. The product of two 16-bit values still fits a
    // u32.
    if (kind->type == level::raid50) {
        legs = count & 0xFFFF;
        count = legs * (count >> 16);
    } else if (kind->type == level::raid10) {
        legs = count;
        count *= 2;
    }
    u32 half = older ? 256 : c.features & State::newerForms ? 512 : 192; // bytes from one half of the pairs to the other
    u32 entry = kind->type == level::volume ? 12 : 8;
    // The limit of 128 is tested before the multiplication, so the sum cannot overflow.
    if (!count || count > 128 || kind->entries + count * entry > sizeof record) return CT_RES_BAD_ARGUMENT;
    Plan plan{.number = at(4),
              .type = kind->type,
              .legs = legs,
              .dataBlocks = u64{at(kind->high)} << 32 | at(kind->size),
              .stripe = kind->stripe ? at(kind->stripe) : 0};
    for (u32 i = 0; i < count; ++i) {
        // The mirrored level keeps its two halves in separate lists, and the members are taken
        // from them in turn. With `half` 512, member 3 lies 512 + 8 bytes behind the first entry
        // and follows its partner, member 2.
        u32 place = kind->entries + (kind->type == level::raid10 ? i % 2 * half + i / 2 * 8 : i * entry);
        // Needed besides the check above, which counts the entries as one unbroken list and
        // doesn't see the gap between the halves.
        if (place + entry > sizeof record) return CT_RES_BAD_ARGUMENT;
        // Entries of 12 bytes bring a size of their own; for the others it is worked out from the
        // size of the whole drive, with zero legs counted as one.
        u64 size = entry == 12 ? at(place + 8) : memberBlocks(kind->type, plan.dataBlocks, count, legs ? legs : 1);
        plan.members.push_back({at(place), at(place + 4), size});
    }
    auto* ld = build(c, plan);
    if (!ld) return CT_RES_BAD_ARGUMENT;
    setStamp(*ld, record, kind->stamp);
    tellCreation(c, plan.number);
    return call.good;
}

const Rows rows{
    ct(124, "CREATE_CONTAINER_OLD", changes, nothing, CT_RES_CREATED, [](Call& call) { return createClassic(call, true); }),
    ct(171, "CREATE_VOLUME_SET", changes, nothing, CT_RES_VOLUME_MADE, [](Call& call) { return createSet(call, false); }),
    ct(172, "CREATE_STRIPE_SET", changes, nothing, CT_RES_STRIPE_MADE, [](Call& call) { return createSet(call, true); }),
    ct(179, "CREATE_CONTAINER", changes, nothing, CT_RES_CREATED, [](Call& call) { return createClassic(call, false); }),
    ct(221, "CREATE_CONTAINER_64", changes, nothing, CT_RES_CREATED, [](Call& call) { return createClassic(call, false); }),
};

} // namespace
} // namespace uvosim
