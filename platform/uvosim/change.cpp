// Changes of the configuration: creating and deleting logical drives, members that fail, go, come back and are rebuilt.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 globalSpares = 0x80000000;

enum Redundancy : u8 { noRedundancy, mirror, raid5, raid6 };

Redundancy redundancyOf(u32 type) {
    switch (type) {
        case 3:
        case 4:
        case 5:
        case 6:
            return mirror;
        case 7:
        case 8:
        case 9:
        case 10:
            return raid5;
        case 11:
        case 12:
        case 13:
        case 14:
            return raid6;
        default:
            return noRedundancy;
    }
}

// What belongs to each kind of redundancy: jobs and notifications, members that may be dead at once.
struct Kind {
    u32 buildJob, rebuildJob, failedCode, rebuildCode, rebuiltNotification, spareMembers;
};
constexpr Kind kinds[] = {{0, 0, 0, 0, 0, 0}, {105, 110, 12, 7, 12, 1}, {107, 106, 18, 16, 12, 1}, {116, 115, 45, 43, 24, 2}};

const Kind& kindOf(const Controller& c, u32 number) { return kinds[redundancyOf(c.ld[number].info.raidType)]; }

// The drive that the host knows: a leg's top drive.
u32 visible(const Controller& c, u32 number) { return c.ld[number].top == none ? number : c.ld[number].top; }

template <class Each>
void eachMember(Controller& c, u32 number, Each each) {
    for (auto& s : c.seg)
        if (s.inUse && s.number == number) each(s);
}

// Members of a drive and, where it has legs, of these.
template <class Each>
void eachDriveMember(Controller& c, u32 number, Each each) {
    for (auto& s : c.seg)
        if (s.inUse && !s.leg && visible(c, s.number) == number) each(s);
}

LogDev& newLogDev(Controller& c, u32 number, u32 type, u32 blockSize, u32 stripe, u64 blocks) {
    auto& ld = c.ld[number];
    ld = {};
    ld.use = LogDev::used;
    ld.top = none;
    ld.age = c.age;
    ld.info.uid = c.nextUid++;
    ld.info.raidType = type;
    ld.info.numBlocks = blocks;
    ld.info.blockSize = blockSize;
    ld.info.stripeSize = stripe ? stripe : 256 * 1024 / blockSize;
    return ld;
}

void setFailed(LogDev& ld) {
    ld.info.onlineState = 1;
    ld.info.faultState = 3;
}

// What a member's drive held is still on it, even when the controller has given the drive up.
bool holdsItsData(const Controller& c, const Segment& s) {
    return c.drive[s.source].here() && c.drive[s.source].kind == PhyDev::initialised;
}

// Where a dead member can live again: on its own drive, a dedicated or a global spare.
bool revive(Controller& c, Segment& segment) {
    auto& ld = c.ld[visible(c, segment.number)];
    const auto spend = [&](u32 slice) { // a member is no spare any more
        auto& d = c.drive[slice];
        const bool dedicated = ld.spare[slice];
        if (!dedicated && !d.spare()) return;
        ld.spare[slice] = 0;
        d.info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::globalSpare);
        notify(c, 55, {d.info.handle, 0, dedicated ? u32(&ld - c.ld) : globalSpares});
    };
    if (c.drive[segment.source].sound() && c.drive[segment.source].kind == PhyDev::initialised) {
        spend(segment.source);
        return true;
    }
    for (bool dedicated : {true, false})
        for (u32 slice = 0; slice < driveCount; ++slice) {
            auto& d = c.drive[slice];
            if (!d.sound() || d.info.blockSize != ld.info.blockSize || !(dedicated ? ld.spare[slice] : d.spare())) continue;
            u64 start = firstFit(c, slice, segment.blocks);
            if (!start) continue;
            segment.source = slice;
            segment.start = start;
            spend(slice);
            return true;
        }
    return false;
}

// A drive that was cleared is ready for use, an erased one is as new.
void finishDriveJob(Controller& c, const Job& job) {
    constexpr u32 clear = 2, erase = 7, ataErase = 9;
    auto* d = driveAt(c, job.object);
    if (!d || job.status != 1 || (job.type != clear && job.type != erase && job.type != ataErase)) return;
    wipe(c, *d, job.type == clear);
    if (job.type == ataErase) std::ranges::fill(d->password, '\0');
    configurationChanged(c);
}

// ---- Commands ----

void createLogicalDrive(Call& call) {
    auto& c = call.c;
    auto h = call.input<QORIO_CREATE_HEADER_S>();
    bool sized = h.type == 1, cacheDrive = h.flags & 4;
    u32 entry = sized ? sizeof(CreateSizedSegment) : sizeof(CreateSegment), room = call.sent - 64 - u32{sizeof h};
    call.result = CT_RES_BAD_ARGUMENT;
    if (!h.segments || h.segments * entry > room) return;
    u32 legs = h.legs ? h.legs : 1;
    if (h.type == 4 || h.type == 6) legs = h.legs > 1 ? h.legs : h.segments / 2;
    if (!legs || h.segments % legs) return;

    Plan plan{.number = cacheDrive ? hostVisible : h.number,
              .type = h.type,
              .legs = legType(h.type) ? legs : 0,
              .dataBlocks = h.dataBlocks,
              .stripe = h.stripe};
    for (u32 i = 0; i < h.segments; ++i) {
        auto member = call.input<CreateSizedSegment>(32 + sizeof h + i * entry);
        const auto* d = driveAt(c, member.device);
        if (!d || d->enclosure()) return;
        auto wide = [](const u32(&word)[2]) { return u64{word[1]} << 32 | word[0]; };
        plan.members.push_back(
            {sliceOf(c, *d), wide(member.start), sized ? wide(member.blocks) : memberBlocks(h.type, h.dataBlocks, h.segments, legs)});
    }
    auto* ld = build(c, plan);
    if (!ld) return;
    call.result = CT_RES_CREATED;

    auto& info = ld->info;
    std::memcpy(info.name, h.name, sizeof info.name);
    info.readCacheSetting = h.readCache != 0;
    info.writeCacheSetting = h.writeCache;
    setTessel(*ld, h.readCache == 2 || h.tesselReadCache, h.tesselWriteCache, h.tesselPolicy);
    info.taskPriority = h.priority == 0 ? 100 : h.priority == 1 ? 50 : 0;
    info.creationDate = h.creationDate;
    info.creationYear = h.creationYear;
    info.performanceFlags = h.method == 3 ? 4 : 0;
    info.flags1 |= (h.method == 4 ? 1U << 7 : 0) | (cacheDrive ? 1U << 22 : 0);
    for (auto& leg : c.ld)
        if (leg.use == LogDev::used && leg.top == plan.number) {
            leg.info.creationDate = h.creationDate;
            leg.info.creationYear = h.creationYear;
            leg.info.readCacheSetting = info.readCacheSetting;
            leg.info.writeCacheSetting = info.writeCacheSetting;
        }

    tellCreation(c, plan.number);
    u32 job = h.method == 1 ? 101 : h.method == 2 ? kinds[redundancyOf(h.type)].buildJob : 0;
    if (job) {
        if (job != 101) eachDriveMember(c, plan.number, [](Segment& s) { s.building = 1; });
        startJob(c, job, plan.number);
    }
}

// Deletes one drive and tells so; the result of command 17.
u32 deleteLogicalDrive(Controller& c, const LogDev* ld, bool force) {
    if (!ld || ld->top != none || ld->original) return CT_RES_BAD_ARGUMENT;
    if (ld->info.flags1 & 2 && !force) return CT_RES_LOCKED;
    u32 number = numberOf(c, *ld);
    endJobs(c, logical, number);
    destroy(c, number);
    configurationChanged(c);
    notify(c, 16, {number});
    return CT_RES_DESTROYED;
}

void destroyContainer(Call& call) {
    const bool byUid = call.p(2) == 2;
    const auto* ld = logDev(call.c, call.p(0));
    call.result = deleteLogicalDrive(call.c, (call.p(0) >= firstUid) == byUid ? ld : nullptr, call.p(1));
    if (call.result == CT_RES_DESTROYED) notify(call.c, 3);
}

void deleteSeveral(Call& call) {
    auto asked = call.input<MultipleDelete>(), left = MultipleDelete{};
    u32 count = std::min<u32>(asked.count, std::size(asked.uid));
    for (u32 i = 0; i < count; ++i)
        if (deleteLogicalDrive(call.c, logDev(call.c, asked.uid[i]), false) != 59) {
            left.uid[left.count] = asked.uid[i];
            left.status[left.count++] = 2;
        }
    if (left.count < count) notify(call.c, 3);
    call.result = left.count ? CT_RES_BAD_ARGUMENT : CT_RES_DESTROYED;
    call.output(left);
}

const Rows rows{
    ct(17, "DESTROY_CONTAINER", changes, destroyContainer),
    ct(237, "CREATE_LOGICAL_DRIVE", changes, createLogicalDrive),
    ct(264, "DELETE_CONTAINERS", changes, deleteSeveral),
};

} // namespace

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

u64 memberBlocks(u32 type, u64 data, u32 n, u32 legs) {
    u64 inLeg = legs ? n / legs : n;
    switch (type) {
        case 3:
        case 4:
        case 5:
        case 6:
            return 2 * data / n;
        case 7:
        case 8:
            return n > legs ? data / (n - legs) : 0;
        case 9:
        case 10:
            return n > 2 ? data / (n - 2) : 0;
        case 11:
        case 12:
        case 13:
        case 14: {
            const auto cycle = raid6Geometry(type >= 13, u32(inLeg));
            return cycle.data ? data * (cycle.parity + cycle.data) / (u64{n} * cycle.data) : 0;
        }
        default:
            return data / n;
    }
}

void tellCreation(Controller& c, u32 number) {
    configurationChanged(c);
    notify(c, 15, {number});
    notify(c, 3);
}

LogDev* build(Controller& c, const Plan& plan) {
    u32 inLeg = plan.legs ? u32(plan.members.size()) / plan.legs : 0;
    u32 segments = u32(plan.members.size()) + plan.legs, legs = 0;
    if (plan.number >= logDevCount || c.ld[plan.number].use || !plan.dataBlocks || plan.members.empty() || (plan.legs && !inLeg))
        return nullptr;
    for (const auto& s : c.seg) segments -= segments && !s.inUse;
    for (u32 n = hostVisible + 1; n < logDevCount; ++n) legs += !c.ld[n].use && n != plan.number;
    if (segments || legs < plan.legs) return nullptr;
    if (c.noRaid6 && redundancyOf(plan.type) == raid6) return nullptr;
    const u32 blockSize = c.drive[std::min(plan.members.front().slice, driveCount - 1)].info.blockSize;
    for (auto m = plan.members.begin(); m != plan.members.end(); ++m) {
        const auto* d = driveOfSlice(c, m->slice);
        bool twice = std::any_of(plan.members.begin(), m, [&](const Place& o) {
            return o.slice == m->slice && o.start < m->start + m->blocks && m->start < o.start + o.blocks;
        });
        if (!d || d->failed() || d->spare() || d->kind != PhyDev::initialised || d->info.blockSize != blockSize || twice ||
            !isFree(c, m->slice, m->start, m->blocks))
            return nullptr;
        const auto reshapesOntoIt = [&](const Morph& to) { return std::count(to.slice, to.slice + to.count, m->slice) != 0; };
        const bool simpleVolume = plan.type == 1 && plan.members.size() == 1;
        if (std::ranges::any_of(c.morph, reshapesOntoIt) || (d->jbod() && !simpleVolume)) return nullptr;
    }
    c.drive[plan.members.front().slice].info.bits &= ~QORIO_PHYDEV_INFO_S::exposed; // no JBOD any more

    auto& top = newLogDev(c, plan.number, plan.type, blockSize, plan.stripe, plan.dataBlocks);
    top.legs = plan.legs;
    u32 number = plan.number;
    for (u32 i = 0; i < plan.members.size(); ++i) {
        u32 member = i;
        if (plan.legs) {
            member = i % inLeg;
            if (member == 0) {
                number = freeLeg(c);
                newLogDev(c, number, legType(plan.type), blockSize, plan.stripe, plan.dataBlocks / plan.legs).top = plan.number;
                *freeSegment(c) = {.inUse = 1,
                                   .leg = 1,
                                   .dead = 0,
                                   .building = 0,
                                   .diskOnly = 0,
                                   .source = number,
                                   .number = plan.number,
                                   .member = i / inLeg,
                                   .start = 0,
                                   .blocks = 0};
            }
        }
        const auto& m = plan.members[i];
        *freeSegment(c) = {.inUse = 1,
                           .leg = 0,
                           .dead = 0,
                           .building = 0,
                           .diskOnly = 0,
                           .source = m.slice,
                           .number = number,
                           .member = member,
                           .start = m.start,
                           .blocks = m.blocks};
    }
    return &top;
}

void destroy(Controller& c, u32 number) {
    for (auto& s : c.seg)
        if (s.inUse && (s.number == number || c.ld[s.number].top == number)) s = {};
    for (auto& ld : c.ld)
        if (ld.use && (&ld == &c.ld[number] || ld.top == number))
            ld = {.info = {},
                  .use = LogDev::unused,
                  .open = ld.open,
                  .deleted = ld.deleted,
                  .spare = {},
                  .age = 0,
                  .top = none,
                  .legs = 0,
                  .userFlags = 0,
                  .original = 0};
}

u32 scrubJob(u32 raidType) { return kinds[redundancyOf(raidType)].buildJob; }

void breakMember(Controller& c, Segment& segment) {
    if (segment.dead && !segment.building) return;
    segment.dead = 1;
    segment.building = 0;
    auto& ld = c.ld[segment.number];
    const auto& kind = kindOf(c, segment.number);
    u32 dead = 0, shown = visible(c, segment.number);
    eachMember(c, segment.number, [&](const Segment& s) { dead += s.dead; });
    if (dead > kind.spareMembers) {
        setFailed(ld);
        setFailed(c.ld[shown]);
        endJobs(c, logical, shown);
    }
    notify(c, 4, {shown});
    if (kind.failedCode) notify(c, 7, {shown, kind.failedCode});
}

u32 forceOnlineFlags(Controller& c, u32 number) {
    constexpr u32 possible = 0x3, someMissing = 0x08000002, tooFew = 0x20000000, noneLeft = 0x40000000;
    u32 there = 0, missing[logDevCount] = {}, most = 0; // by leg
    eachDriveMember(c, number, [&](const Segment& s) {
        if (holdsItsData(c, s))
            ++there;
        else
            most = std::max(most, ++missing[s.number]);
    });
    return !most ? possible : !there ? noneLeft : most > kindOf(c, number).spareMembers ? tooFew : someMissing;
}

bool forceOnline(Controller& c, u32 number) {
    constexpr u32 enoughMembers = 0x2, forced = 1U << 8;
    if (!(forceOnlineFlags(c, number) & enoughMembers)) return false;
    eachDriveMember(c, number, [&](Segment& s) {
        if (!holdsItsData(c, s)) return;
        s.dead = 0;
        c.drive[s.source].info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::failed);
    });
    for (auto& ld : c.ld)
        if (ld.use && (&ld == &c.ld[number] || ld.top == number)) {
            ld.info.onlineState = ld.info.faultState = 0;
            ld.info.flags1 |= forced;
        }
    configurationChanged(c);
    notify(c, 4, {number});
    return true;
}

void breakMembersOn(Controller& c, u32 slice) {
    for (auto& s : c.seg)
        if (s.inUse && !s.leg && !s.diskOnly && s.source == slice) breakMember(c, s);
}

void failDrive(Controller& c, PhyDev& drive) {
    drive.info.flags[0] |= QORIO_PHYDEV_INFO_S::failed;
    if (c.deadDrives < std::size(c.deadDriveLog)) {
        auto& entry = c.deadDriveLog[c.deadDrives++] = {drive.info.handle, u32(now(c) / 1000), {}};
        std::ranges::copy(drive.info.serial, entry.serial);
    }
    notify(c, 5, {drive.info.handle});
    breakMembersOn(c, sliceOf(c, drive));
    configurationChanged(c);
    failover(c);
}

void pullDrive(Controller& c, PhyDev& drive) {
    drive.presence = PhyDev::gone;
    notify(c, 59, {drive.info.handle});
    breakMembersOn(c, sliceOf(c, drive));
    configurationChanged(c);
    failover(c);
}

void insertDrive(Controller& c, PhyDev& drive) {
    drive.presence = PhyDev::present;
    drive.info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::failed);
    configurationChanged(c);
    notify(c, 59, {drive.info.handle});
    failover(c);
}

u32 rebuild(Controller& c, u32 number, i64 seconds) {
    const auto& kind = kindOf(c, number);
    bool any = false;
    if (!kind.rebuildJob || c.ld[number].offline()) return 0;
    eachDriveMember(c, number, [&](Segment& s) {
        if (s.dead && !s.building && revive(c, s)) {
            s.building = 1;
            any = true;
        }
    });
    if (!any) return 0;
    notify(c, 7, {number, kind.rebuildCode});
    return startJob(c, kind.rebuildJob, number, seconds);
}

void failover(Controller& c) {
    for (u32 n = 0; c.autoFailover && n < logDevCount; ++n)
        if (c.ld[n].use == LogDev::used && c.ld[n].top == none && !jobOn(c, logical, n)) rebuild(c, n);
}

void jobEnded(Controller& c, const Job& job) {
    if (job.type == 108) return finishMorph(c, job);
    if (job.onDevice()) return finishDriveJob(c, job);
    if (job.object >= logDevCount || c.ld[job.object].use != LogDev::used) return;
    const auto& kind = kindOf(c, job.object);
    bool rebuilt = job.type == kind.rebuildJob;
    if (!rebuilt && job.type != kind.buildJob) return;
    eachDriveMember(c, job.object, [&](Segment& s) {
        if (s.building && rebuilt && job.status == 1) s.dead = 0;
        s.building = 0;
    });
    if (job.status == 1) c.ld[job.object].info.performanceFlags = 0; // no longer only quickly initialised
    if (rebuilt && job.status == 1) {
        notify(c, kind.rebuiltNotification, {job.object});
        notify(c, 4, {job.object});
        failover(c);
    }
}

} // namespace uvosim
