// Finds drives, members and free space in the state of a controller.
#include "platform/uvosim/state.h"

namespace uvosim {

LogDev* logDev(Controller& c, u32 numberOrUid) {
    if (numberOrUid < 0x1000) return numberOrUid < logDevCount && c.ld[numberOrUid].use == LogDev::used ? &c.ld[numberOrUid] : nullptr;
    for (auto& ld : c.ld)
        if (ld.listed() && ld.info.uid == numberOrUid) return &ld;
    return nullptr;
}

// Other families know drives that are offline by their list only.
LogDev* logDevOfNumber(Controller& c, u32 number) {
    auto* ld = number < logDevCount ? logDev(c, number) : nullptr;
    return ld && ld->offline() && !c.announced ? nullptr : ld;
}

u32 numberOf(const Controller& c, const LogDev& ld) { return u32(&ld - c.ld); }

std::vector<LogDev*> withLegs(Controller& c, u32 number) {
    std::vector<LogDev*> list{&c.ld[number]};
    for (auto& ld : c.ld)
        if (ld.use && ld.top == number) list.push_back(&ld);
    return list;
}

std::vector<Segment*> membersOf(Controller& c, u32 number) {
    std::vector<Segment*> list;
    for (auto& s : c.seg)
        if (s.inUse && s.number == number) list.push_back(&s);
    std::ranges::sort(list, {}, &Segment::member);
    return list;
}

std::vector<Segment*> shownMembers(Controller& c, const LogDev& ld) {
    const LogDev* original = ld.original ? logDev(c, ld.original) : nullptr;
    auto list = original ? membersOf(c, numberOf(c, *original)) : std::vector<Segment*>();
    std::ranges::copy(membersOf(c, numberOf(c, ld)), std::back_inserter(list));
    return list;
}

std::vector<Segment*> membersOnDrives(Controller& c, u32 number) {
    std::vector<Segment*> list;
    for (auto* s : membersOf(c, number)) {
        const auto own = s->leg ? membersOf(c, s->source) : std::vector{s};
        list.insert(list.end(), own.begin(), own.end());
    }
    return list;
}

Segment* freeSegment(Controller& c) {
    for (auto& s : c.seg)
        if (!s.inUse) return &s;
    return nullptr;
}

u32 freeLeg(const Controller& c) {
    for (u32 n = logDevCount; n-- > hostVisible + 1;)
        if (!c.ld[n].use) return n;
    return none;
}

PhyDev* driveAt(Controller& c, u32 handle) {
    for (auto& d : c.drive)
        if (d.here() && d.info.handle == handle) return &d;
    return nullptr;
}

PhyDev* driveOfSlice(Controller& c, u32 slice) {
    return slice < driveCount && c.drive[slice].here() && !c.drive[slice].enclosure() ? &c.drive[slice] : nullptr;
}

PhyDev* driveByTarget(Controller& c, u32 target) {
    for (auto& d : c.drive)
        if ((d.here() || d.presence == PhyDev::gone) && d.info.handle == target) return &d;
    return nullptr;
}

u32 sliceOf(const Controller& c, const PhyDev& drive) { return u32(&drive - c.drive); }

bool hasMembers(const Controller& c, u32 slice) {
    return std::ranges::any_of(c.seg, [&](const Segment& s) { return s.inUse && !s.leg && s.source == slice; });
}

PhyDev* unusedSlice(Controller& c) {
    for (auto& d : c.drive)
        if (d.presence == PhyDev::never || (d.presence == PhyDev::lost && !hasMembers(c, sliceOf(c, d)))) return &d;
    return nullptr;
}

std::vector<PhyDev*> enclosures(Controller& c) {
    std::vector<PhyDev*> list;
    for (auto& d : c.drive)
        if (d.here() && d.enclosure()) list.push_back(&d);
    return list;
}

PhyDev* enclosureOf(Controller& c, u32 number) {
    for (auto* d : enclosures(c))
        if (d->info.enclosure == number) return d;
    return nullptr;
}

PhyDev* driveInSlot(Controller& c, u32 enclosure, u32 slot) {
    for (auto& d : c.drive)
        if (d.here() && !d.enclosure() && d.info.enclosure == enclosure && d.info.slot == slot) return &d;
    return nullptr;
}

u32 slotsOf(const Controller& c, u32 enclosure) {
    u32 last = 0;
    for (const auto& d : c.drive)
        if (d.presence != PhyDev::never && !d.enclosure() && d.info.enclosure == enclosure) last = std::max<u32>(last, d.info.slot);
    return (last / 8 + 1) * 8;
}

bool isFree(const Controller& c, u32 slice, u64 start, u64 blocks) {
    if (start < dataStart || !blocks || blocks > c.drive[slice].info.sliceSize ||
        start > dataStart + c.drive[slice].info.sliceSize - blocks)
        return false;
    return std::ranges::none_of(c.seg, [&](const Segment& s) {
        return s.inUse && !s.leg && s.source == slice && s.start < start + blocks && start < s.start + s.blocks;
    });
}

u64 firstFit(const Controller& c, u32 slice, u64 blocks) {
    u64 best = isFree(c, slice, dataStart, blocks) ? dataStart : 0;
    for (const auto& s : c.seg)
        if (s.inUse && !s.leg && s.source == slice && (!best || s.start + s.blocks < best) && isFree(c, slice, s.start + s.blocks, blocks))
            best = s.start + s.blocks;
    return best;
}

u64 largestPiece(const Controller& c, u32 slice) {
    u64 largest = 0, at = dataStart, end = c.drive[slice].info.sliceSize + dataStart;
    while (at < end) {
        u64 next = end, after = end;
        for (const auto& s : c.seg)
            if (s.inUse && !s.leg && s.source == slice && s.start + s.blocks > at && s.start < next) {
                next = std::max<u64>(s.start, at);
                after = s.start + s.blocks;
            }
        largest = std::max(largest, next - at);
        at = after;
    }
    return largest;
}

bool anyPreserved(const Controller& c) {
    return std::ranges::any_of(c.preserved, [](const Preserved& p) { return p.inUse; });
}

} // namespace uvosim
