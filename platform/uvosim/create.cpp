// Logical drives made and deleted.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 forSsdCache = 4; // flag of a request: the drive becomes the SSD cache

LogDev& newLogDev(Controller& c, u32 number, u32 type, u32 blockSize, u32 stripe, u64 blocks) {
    auto& ld = c.ld[number];
    ld = {};
    ld.use = LogDev::used;
    ld.age = c.age;
    ld.info.uid = c.nextUid++;
    ld.info.raidType = type;
    ld.info.numBlocks = blocks;
    ld.info.blockSize = blockSize;
    ld.info.stripeSize = stripe ? stripe : 256 * 1024 / blockSize;
    return ld;
}

// The members that a request asks for; none when it makes no sense.
Plan planOf(Call& call, const QORIO_CREATE_HEADER_S& h) {
    bool sized = h.type == level::volume;
    u32 entry = sized ? sizeof(CreateSizedSegment) : sizeof(CreateSegment), room = call.sent - 64 - u32{sizeof h};
    if (!h.segments || h.segments * entry > room) return {};
    u32 legs = h.legs ? h.legs : 1;
    if (levelOf(h.type).legs == level::raid1) legs = h.legs > 1 ? h.legs : h.segments / 2;
    if (!legs || h.segments % legs) return {};

    Plan plan{.number = h.flags & forSsdCache ? hostVisible : h.number,
              .type = h.type,
              .legs = levelOf(h.type).legs ? legs : 0,
              .dataBlocks = h.dataBlocks,
              .stripe = h.stripe};
    for (u32 i = 0; i < h.segments; ++i) {
        auto member = call.input<CreateSizedSegment>(32 + sizeof h + i * entry);
        const auto* d = driveAt(call.c, member.device);
        if (!d || d->enclosure()) return {};
        auto wide = [](const u32(&word)[2]) { return u64{word[1]} << 32 | word[0]; };
        plan.members.push_back(
            {sliceOf(call.c, *d), wide(member.start), sized ? wide(member.blocks) : memberBlocks(h.type, h.dataBlocks, h.segments, legs)});
    }
    return plan;
}

u32 createLogicalDrive(Call& call) {
    auto& c = call.c;
    const auto h = call.input<QORIO_CREATE_HEADER_S>();
    const Plan plan = planOf(call, h);
    const u32 type = h.method == 1 ? u32{job::zeroing} : h.method == 2 ? buildJob(h.type) : 0;
    auto* ld = type && !freeJob(c) ? nullptr : build(c, plan);
    if (!ld) return CT_RES_BAD_ARGUMENT;
    auto& info = ld->info;
    std::memcpy(info.name, h.name, sizeof info.name);
    info.readCacheSetting = h.readCache != 0;
    info.writeCacheSetting = h.writeCache;
    setTessel(*ld, h.readCache == 2 || h.tesselReadCache, h.tesselWriteCache, h.tesselPolicy);
    info.taskPriority = h.priority == 0 ? 100 : h.priority == 1 ? 50 : 0;
    info.performanceFlags = h.method == 3 ? 4 : 0;
    info.flags1 |= (h.method == 4 ? flag::notInitialised : 0) | (h.flags & forSsdCache ? flag::ssdCache : 0);
    for (auto* each : withLegs(c, plan.number)) {
        each->info.creationDate = h.creationDate;
        each->info.creationYear = h.creationYear;
        each->info.readCacheSetting = info.readCacheSetting;
        each->info.writeCacheSetting = info.writeCacheSetting;
    }

    tellCreation(c, plan.number);
    if (type && type != job::zeroing)
        for (auto* member : membersOnDrives(c, plan.number)) member->building = 1;
    if (type) startJob(c, type, plan.number);
    return call.good;
}

// Deletes one drive and tells so; the result of command 17.
u32 deleteLogicalDrive(Controller& c, const LogDev* ld, bool force) {
    if (!ld || ld->top != none || ld->original) return CT_RES_BAD_ARGUMENT;
    if (ld->locked() && !force) return CT_RES_LOCKED;
    u32 number = numberOf(c, *ld);
    endJobs(c, logical, number);
    destroy(c, number);
    configurationChanged(c);
    notify(c, event::logicalDeleted, {number});
    return CT_RES_DESTROYED;
}

u32 destroyContainer(Call& call) {
    const bool byUid = call.p(2) == 2;
    const u32 result = deleteLogicalDrive(call.c, (call.p(0) >= firstUid) == byUid ? call.ld : nullptr, call.p(1));
    if (result == CT_RES_DESTROYED) notify(call.c, event::configurationChanged);
    return result;
}

u32 deleteSeveral(Call& call) {
    auto asked = call.input<MultipleDelete>(), left = MultipleDelete{};
    u32 count = std::min<u32>(asked.count, std::size(asked.uid));
    for (u32 i = 0; i < count; ++i)
        if (deleteLogicalDrive(call.c, logDev(call.c, asked.uid[i]), false) != CT_RES_DESTROYED) {
            left.uid[left.count] = asked.uid[i];
            left.status[left.count++] = 2;
        }
    if (left.count < count) notify(call.c, event::configurationChanged);
    call.output(left);
    return left.count ? u32{CT_RES_BAD_ARGUMENT} : call.good;
}

// Drives without entries are gone; legs, which have the higher numbers, take their entry in the top drive along.
void dropEmptyDrives(Controller& c) {
    c.changed = 1;
    for (u32 n = logDevCount; n-- > 0;)
        if (c.ld[n].use && !c.ld[n].original && membersOf(c, n).empty()) {
            endJobs(c, logical, n);
            destroy(c, n);
            for (auto& s : c.seg)
                if (s.leg && s.source == n) s = {};
        }
}

u32 zeroEntry(Call& call) {
    u32 entry = call.p(0);
    if (entry < 1 || entry > segmentCount || !call.c.seg[entry - 1].inUse) return CT_RES_BAD_ARGUMENT;
    call.c.seg[entry - 1] = {};
    dropEmptyDrives(call.c);
    return call.good;
}

u32 deleteSegments(Call& call) {
    if (call.p(0) > 20) return CT_RES_BAD_ARGUMENT;
    u32 found = 0;
    for (u32 i = 0; i < call.p(0); ++i) {
        auto asked = call.input<QORIO_SEGMENT64_S>(32 + i * sizeof(QORIO_SEGMENT64_S));
        const auto isMeant = [&](const Segment& s) {
            return s.inUse && !s.leg && call.c.drive[s.source].info.handle == asked.device && s.start == asked.startBlock &&
                   s.blocks == asked.numBlocks;
        };
        const auto segment = std::ranges::find_if(call.c.seg, isMeant);
        if (segment == std::end(call.c.seg)) continue;
        *segment = {};
        ++found;
    }
    dropEmptyDrives(call.c);
    return found == call.p(0) ? call.good : u32{CT_RES_BAD_ARGUMENT};
}

// Whether there are numbers and entries left, and each member's place is free on a drive that may be used.
bool isPossible(Controller& c, const Plan& plan) {
    const auto entries = std::ranges::count(c.seg, 0, &Segment::inUse);
    u32 legs = 0;
    for (u32 n = hostVisible + 1; n < logDevCount; ++n) legs += !c.ld[n].use && n != plan.number;
    if (plan.number >= logDevCount || c.ld[plan.number].use || !plan.dataBlocks || legs < plan.legs ||
        u64(entries) < plan.members.size() + plan.legs || (c.noRaid6 && levelOf(plan.type).redundancy == Redundancy::raid6))
        return false;
    const bool simpleVolume = plan.type == level::volume && plan.members.size() == 1;
    const auto* first = driveOfSlice(c, plan.members.front().slice);
    for (auto m = plan.members.begin(); m != plan.members.end(); ++m) {
        const auto* d = driveOfSlice(c, m->slice);
        const auto overlaps = [&](const Place& o) {
            return o.slice == m->slice && o.start < m->start + m->blocks && m->start < o.start + o.blocks;
        };
        if (!d || !takesMembers(c, *d) || d->info.blockSize != first->info.blockSize || (d->jbod() && !simpleVolume) ||
            !isFree(c, m->slice, m->start, m->blocks) || std::any_of(plan.members.begin(), m, overlaps))
            return false;
    }
    return true;
}

const Rows rows{
    ct(14, "ZERO_PAR_ENTRY", changes, nothing, CT_RES_OK, zeroEntry),
    ct(17, "DESTROY_CONTAINER", changes, logicalDriveOrUid, CT_RES_DESTROYED, destroyContainer),
    ct(237, "CREATE_LOGICAL_DRIVE", changes, nothing, CT_RES_CREATED, createLogicalDrive),
    ct(250, "DELETE_SEGMENTS", changes, nothing, CT_RES_OK, deleteSegments),
    ct(264, "DELETE_CONTAINERS", changes, nothing, CT_RES_DESTROYED, deleteSeveral),
};

} // namespace

void tellCreation(Controller& c, u32 number) {
    configurationChanged(c);
    notify(c, event::logicalAdded, {number});
    notify(c, event::configurationChanged);
}

LogDev* build(Controller& c, const Plan& plan) {
    const u32 inLeg = u32(plan.members.size()) / std::max(plan.legs, 1U);
    if (!inLeg || !isPossible(c, plan)) return nullptr;
    const u32 blockSize = c.drive[plan.members.front().slice].info.blockSize;
    c.drive[plan.members.front().slice].info.bits &= ~QORIO_PHYDEV_INFO_S::exposed; // no JBOD any more

    auto& top = newLogDev(c, plan.number, plan.type, blockSize, plan.stripe, plan.dataBlocks);
    top.legs = plan.legs;
    u32 number = plan.number;
    for (u32 i = 0; i < plan.members.size(); ++i) {
        if (plan.legs && i % inLeg == 0) {
            number = freeLeg(c);
            newLogDev(c, number, levelOf(plan.type).legs, blockSize, plan.stripe, plan.dataBlocks / plan.legs).top = plan.number;
            *freeSegment(c) = {.inUse = 1, .leg = 1, .source = number, .number = plan.number, .member = i / inLeg};
        }
        const auto& m = plan.members[i];
        dropEntries(c, m.slice);
        *freeSegment(c) = {.inUse = 1, .source = m.slice, .number = number, .member = i % inLeg, .start = m.start, .blocks = m.blocks};
    }
    return &top;
}

void destroy(Controller& c, u32 number) {
    const auto isPart = [&](const Segment& s) { return s.inUse && (s.number == number || c.ld[s.number].top == number); };
    for (const auto& s : c.seg)
        if (isPart(s)) leaveEntry(c, s);
    for (auto& s : c.seg)
        if (isPart(s)) s = {};
    for (auto* ld : withLegs(c, number)) *ld = {.open = ld->open, .deleted = ld->deleted};
    if (number == hostVisible)
        for (auto& ld : c.ld) ld.dirty = 0; // what the SSD cache held is gone with it
}

} // namespace uvosim
