// Reshaping: a logical drive gets another level, size or other members while a job runs.
#include <memory>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// One level a client may ask for: `firmwareType` is the number in the request, `type` the one used
// for planning. {10, 4, 4} turns a request for 10 into type 4 with at least four members.
struct Target {
    u32 firmwareType, type, leastMembers;
};
constexpr Target targets[] = {{1, 1, 1}, {2, 3, 2}, {3, 2, 2}, {4, 7, 3}, {10, 4, 4}, {15, 9, 4}, {17, 5, 3}, {18, 13, 4}};

// Gives the drive its new form. What names it stays.
bool applyMorph(Controller& c, const Morph& m) {
    const auto old = c.ld[m.number];
    // The old segments must go first, so that firstFit can use their blocks for the new form.
    destroy(c, m.number);
    // Two slices make one leg: six slices give three mirrored legs.
    u32 legs = m.type == level::raid10 ? m.count / 2 : 0;
    Plan plan{.number = m.number, .type = m.type, .legs = legs, .dataBlocks = m.blocks, .stripe = m.stripe};
    u64 size = memberBlocks(m.type, m.blocks, m.count, 1);
    for (u32 i = 0; i < m.count; ++i) plan.members.push_back({m.slice[i], firstFit(c, m.slice[i], size), size});
    auto* ld = build(c, plan);
    if (!ld) return false;
    // Starting from the old record keeps the UID and the settings; only level, size and stripe
    // come from the new build.
    auto info = old.info;
    info.raidType = ld->info.raidType;
    info.numBlocks = ld->info.numBlocks;
    info.stripeSize = ld->info.stripeSize;
    ld->info = info;
    ld->age = old.age;
    ld->dirty = old.dirty;
    ld->userFlags = old.userFlags;
    std::ranges::copy(old.spare, ld->spare);
    return true;
}

// While a drive is reshaped its old form is a hidden drive of its own.
void addMorphSource(Controller& c, LogDev& ld) {
    auto& source = c.ld[freeLeg(c)] = ld;
    std::ranges::fill(source.spare, u8{0});
    source.open = 0;
    // This mark makes startMorph refuse the hidden drive as a subject of its own.
    source.original = ld.info.uid;
    source.info.uid = c.nextUid++;
    ld.info.hMorphSource = source.info.uid;
    tellChange(c, numberOf(c, ld));
}

// Drives that are new to the logical drive belong to the hidden one until the job ends.
void reserveNewDrives(Controller& c, const Morph& m) {
    // The hidden drive is found by its UID, so addMorphSource must have run before.
    const u32 source = numberOf(c, *logDev(c, c.ld[m.number].info.hMorphSource));
    const u64 size = memberBlocks(m.type, m.blocks, m.count, 1);
    for (u32 i = 0; i < m.count; ++i) {
        // A slice counts as present if a segment on it belongs to the drive itself or to one of
        // its legs. Such a slice needs no reservation.
        const auto isMember = [&](const Segment& s) {
            return s.inUse && !s.leg && s.source == m.slice[i] && (s.number == m.number || c.ld[s.number].top == m.number);
        };
        auto* segment = std::ranges::any_of(c.seg, isMember) ? nullptr : freeSegment(c);
        if (!segment) continue;
        const u64 start = firstFit(c, m.slice[i], size);
        *segment = {.inUse = 1, .source = m.slice[i], .number = source, .member = i, .start = start, .blocks = size};
    }
}

// `newMemberBlocks` is the new size of one member; 0: the drive keeps its size.
u32 startMorph(Controller& c, Morph m, u32 firmwareType, u64 newMemberBlocks, u32 mode, std::span<const u8> added) {
    auto* ld = logDevOfNumber(c, m.number);
    auto target = std::ranges::find(targets, firmwareType, &Target::firmwareType);
    // Legs of a larger drive and hidden old forms cannot be reshaped by themselves.
    if (!ld || ld->top != none || ld->original) return CT_RES_MORPH_BAD_CONTAINER;
    if (target == std::end(targets)) return CT_RES_MORPH_BAD_TYPE;
    if (ld->offline() || jobOn(c, logical, m.number)) return CT_RES_MORPH_CONFLICT;
    m.type = target->type;
    m.stripe = m.stripe ? m.stripe : u32{ld->info.stripeSize};
    std::vector<u8> slices;
    // Mode 4 takes only the added slices, mode 1 only the present members, and other modes take
    // both, the present ones first. Two members and one added slice thus make three, unless the
    // mode is 1 or 4.
    if (mode != 4)
        for (const auto* member : membersOnDrives(c, m.number)) slices.push_back(u8(member->source));
    if (mode != 1) slices.insert(slices.end(), added.begin(), added.end());
    m.count = u32(slices.size());
    if (m.count < target->leastMembers || m.count > std::size(m.slice) || (m.type == level::raid10 && m.count % 2) ||
        (m.type == level::raid1 && m.count != 2) || std::ranges::any_of(slices, [&](u8 slice) { return !driveOfSlice(c, slice); }))
        return CT_RES_MORPH_BAD_CONFIGURATION;
    // With a new member size the capacity follows from level and count; otherwise it stays. A
    // result below the present size is refused, so a drive can grow but not shrink.
    m.blocks = newMemberBlocks ? dataBlocks(m.type, newMemberBlocks, m.count) : u64{ld->info.numBlocks};
    if (m.blocks < ld->info.numBlocks) return CT_RES_MORPH_TOO_SMALL;
    std::ranges::copy(slices, m.slice);
    // A record whose job is 0 is free; finishMorph clears it to that. Record, hidden number and
    // job are checked before anything is changed.
    auto place = std::ranges::find(c.morph, 0U, &Morph::job);
    if (place == std::end(c.morph) || freeLeg(c) == none) return CT_RES_MORPH_CONFLICT;
    if (!freeJob(c)) return CT_RES_MORPH_NO_MEMORY;
    // The new form is tried on the real state and taken back whether it fits or not. The drive
    // keeps its old form until the job ends, and `ld` stays valid because the state is restored in
    // place.
    auto before = std::make_unique<State>(c);
    bool fits = applyMorph(c, m);
    static_cast<State&>(c) = *before;
    if (!fits) return CT_RES_MORPH_NO_SPACE;
    addMorphSource(c, *ld);
    reserveNewDrives(c, m);
    // The record is stored with the job's id, by which finishMorph finds it.
    m.job = startJob(c, job::reshaping, m.number);
    *place = m;
    return CT_RES_MORPH_STARTED;
}

// The wide form has a second word for the size, which moves what follows by four bytes: the mode
// is at 20 and the slices at 24 in the narrow form, at 24 and 28 in the wide one.
u32 morph(Call& call, bool wide) {
    Morph m{};
    auto at = [&](u32 offset) { return call.fib.word(8 + offset / 4); };
    m.number = at(0);
    m.stripe = at(12);
    u64 size = wide ? u64{at(20)} << 32 | at(16) : at(16);
    u32 slices = wide ? 28 : 24, count = std::min(at(8), 128U);
    return startMorph(call.c, m, at(4), size, at(slices - 4), std::span(call.fib.payload).subspan(32 + slices, count));
}

// Nothing is started here: the answer only tells whether a reshaping job exists for the drive.
u32 restartMorph(Call& call) { return jobOfType(call.c, job::reshaping, call.p(0)) ? call.good : u32{CT_RES_MORPH_FAILED}; }

const Rows rows{
    ct(109, "GEN_MORPH", changes, nothing, CT_RES_MORPH_STARTED, [](Call& call) { return morph(call, false); }),
    ct(149, "RESTART_MORPH", reads, {logicalDrive, CT_RES_MORPH_BAD_CONTAINER}, CT_RES_MORPH_STARTED, restartMorph),
    ct(252, "GEN_MORPH64", changes, nothing, CT_RES_MORPH_STARTED, [](Call& call) { return morph(call, true); }),
};

} // namespace

// Called with the ended job. The result is false only if the new form no longer fits; a job
// without a record counts as done.
bool finishMorph(Controller& c, const Job& job) {
    auto m = std::ranges::find(c.morph, job.id, &Morph::job);
    if (m == std::end(c.morph)) return true;
    Morph asked = *m;
    asked.number = job.object; // it may have been moved
    *m = {};
    auto& info = c.ld[asked.number].info;
    // The hidden drive holds the blocks reserved on the new slices, so it must go before
    // applyMorph looks for room there. Its UID is cleared as well, since applyMorph carries the
    // record over.
    if (const auto* source = logDev(c, info.hMorphSource)) destroy(c, numberOf(c, *source));
    info.hMorphSource = 0;
    auto before = std::make_unique<State>(c);
    // A job that did not complete leaves the drive in its old form, and that counts as fitting. If
    // the new form fails, the copy taken after the hidden drive was removed comes back.
    const bool fits = job.status != job::completed || applyMorph(c, asked);
    if (!fits) static_cast<State&>(c) = *before;
    tellChange(c, asked.number);
    return fits;
}

} // namespace uvosim
