// Members that fail, go, come back and are rebuilt, and logical drives that fail with them.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// What belongs to each kind of redundancy: jobs and notifications, members that may be dead at once.
struct Kind {
    u32 buildJob, rebuildJob, failedCode, rebuildCode, rebuiltNotification, spareMembers;
};
constexpr Kind kinds[] = {{0, 0, 0, 0, 0, 0},
                          {job::mirrorBuild, job::mirrorRebuild, 12, 7, event::rebuilt, 1},
                          {job::raid5Build, job::raid5Rebuild, 18, 16, event::rebuilt, 1},
                          {job::raid6Build, job::raid6Rebuild, 45, 43, event::raid6Rebuilt, 2}};

const Kind& kindOf(u32 raidType) { return kinds[u32(levelOf(raidType).redundancy)]; }

const Kind& kindOf(const Controller& c, u32 number) { return kindOf(c.ld[number].info.raidType); }

// The drive that the host knows: a leg's top drive.
u32 visible(const Controller& c, u32 number) { return c.ld[number].top == none ? number : c.ld[number].top; }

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
        notify(c, event::spareChanged, {d.info.handle, 0, dedicated ? numberOf(c, ld) : globalSpares});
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
            leaveEntry(c, segment);
            dropEntries(c, slice);
            segment.source = slice;
            segment.start = start;
            spend(slice);
            return true;
        }
    return false;
}

// The drive that this job wipes; null when it does something else.
PhyDev* wipedBy(Controller& c, const Job& job) {
    const bool wipes = job.type == job::driveClear || job.type == job::driveErase || job.type == job::driveAtaErase;
    return wipes ? driveAt(c, job.object) : nullptr;
}

// A drive that was cleared is ready for use, an erased one is as new.
void finishDriveJob(Controller& c, const Job& job) {
    auto* d = wipedBy(c, job);
    if (!d || job.status != job::completed) return;
    wipe(c, *d, job.type == job::driveClear);
    if (job.type == job::driveAtaErase) std::ranges::fill(d->password, '\0');
    configurationChanged(c);
}

// False when too few of its members are there.
bool forceOnline(Controller& c, u32 number) {
    constexpr u32 enoughMembers = 0x2;
    if (!(forceOnlineFlags(c, number) & enoughMembers)) return false;
    for (auto* s : membersOnDrives(c, number)) {
        if (!holdsItsData(c, *s) || s->partly) continue;
        s->dead = 0;
        c.drive[s->source].info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::failed);
    }
    auto drives = withLegs(c, number);
    const u32 top = visible(c, number); // which serves again with the last of its legs
    const auto isDownLeg = [&](const LogDev* ld) { return ld->offline() && ld != &c.ld[top] && ld != &c.ld[number]; };
    if (std::ranges::none_of(withLegs(c, top), isDownLeg)) drives.push_back(&c.ld[top]);
    for (auto* ld : drives) {
        ld->use = LogDev::used; // from now on it is this controller's, wherever it came from
        for (auto* s : membersOf(c, numberOf(c, *ld))) s->diskOnly = 0;
        ld->info.onlineState = ld->info.faultState = 0;
        ld->info.flags1 |= flag::forcedOnline;
    }
    tellChange(c, top);
    return true;
}

u32 enableEnhanced(Call& call) {
    auto& c = call.c;
    const auto* ld = logDev(c, call.word(3));
    if (call.word(6) != c.age) return CT_RES_AGE_CHANGED;
    if (!ld) return CT_RES_FORCE_NOT_FOUND;
    if (!ld->offline()) return CT_RES_ALREADY_ONLINE;
    return forceOnline(c, numberOf(c, *ld)) ? call.good : 392;
}

u32 enableDeadMembers(Call& call) {
    const auto* ld = logDev(call.c, call.p(1)); // by its UID, as it may be offline
    return ld && forceOnline(call.c, numberOf(call.c, *ld)) ? call.good : u32{CT_RES_BAD_ARGUMENT};
}

u32 setDead(Call& call) {
    auto members = membersOf(call.c, call.p(0));
    if (call.p(1) >= members.size() || members[call.p(1)]->leg) return CT_RES_BAD_ARGUMENT;
    breakMember(call.c, *members[call.p(1)]);
    return call.good;
}

const Rows rows{
    ct(72, "SET_DEAD", changes, logicalDrive, CT_RES_SET_DEAD, setDead),
    ct(120, "ENABLE_RAID5", changes, nothing, CT_RES_ENABLED, enableDeadMembers),
    ct(224, "ENABLE_RAID_ENHANCED", changes, nothing, CT_RES_ENABLED, enableEnhanced),
};

} // namespace

u32 buildJob(u32 raidType) { return kindOf(raidType).buildJob; }

void breakMember(Controller& c, Segment& segment) {
    if (segment.dead && !segment.building) return;
    const bool wasRebuilt = segment.dead;
    segment.dead = 1;
    segment.building = 0;
    auto& ld = c.ld[segment.number];
    const auto& kind = kindOf(c, segment.number);
    const u32 shown = visible(c, segment.number);
    if (std::ranges::count(membersOf(c, segment.number), 1, &Segment::dead) > kind.spareMembers) {
        setFailed(ld);
        setFailed(c.ld[shown]);
        endJobs(c, logical, shown, job::failed);
    }
    notify(c, event::logicalChanged, {shown});
    if (kind.failedCode) notify(c, event::logicalEvent, {shown, kind.failedCode});
    auto* rebuild = wasRebuilt ? jobOfType(c, kind.rebuildJob, shown) : nullptr;
    if (rebuild && std::ranges::none_of(membersOnDrives(c, shown), [](const Segment* s) { return s->dead && s->building; }))
        breakOff(c, *rebuild, job::failed);
}

u32 forceOnlineFlags(Controller& c, u32 number) {
    constexpr u32 possible = 0x3, someMissing = 0x08000002, tooFew = 0x20000000, noneLeft = 0x40000000;
    u32 there = 0, missing[logDevCount] = {}, most = 0; // by leg
    for (const auto* s : membersOnDrives(c, number))
        if (holdsItsData(c, *s))
            ++there;
        else
            most = std::max(most, ++missing[s->number]);
    return !most ? possible : !there ? noneLeft : most > kindOf(c, number).spareMembers ? tooFew : someMissing;
}

void breakMembersOn(Controller& c, u32 slice) {
    for (auto& s : c.seg)
        if (s.inUse && !s.leg && !s.diskOnly && s.source == slice) breakMember(c, s);
}

// The drive is lost to its logical drives and to its tasks.
static void loseMembersOn(Controller& c, const PhyDev& drive) {
    breakMembersOn(c, sliceOf(c, drive));
    endJobs(c, physical, drive.info.handle, job::failed);
    configurationChanged(c);
}

void failDrive(Controller& c, PhyDev& drive) {
    drive.info.flags[0] |= QORIO_PHYDEV_INFO_S::failed;
    if (c.deadDrives < std::size(c.deadDriveLog)) {
        auto& entry = c.deadDriveLog[c.deadDrives++] = {drive.info.handle, u32(now(c) / 1000), {}};
        std::ranges::copy(drive.info.serial, entry.serial);
    }
    notify(c, event::driveFailed, {drive.info.handle});
    loseMembersOn(c, drive);
}

void pullDrive(Controller& c, PhyDev& drive) {
    drive.presence = PhyDev::gone;
    notify(c, event::driveChanged, {drive.info.handle});
    loseMembersOn(c, drive);
}

void insertDrive(Controller& c, PhyDev& drive) {
    drive.presence = PhyDev::present;
    drive.quiesced = 0;
    drive.isNew = 1;
    drive.info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::failed);
    configurationChanged(c);
    notify(c, event::driveChanged, {drive.info.handle});
}

u32 rebuild(Controller& c, u32 number, i64 seconds) {
    const auto& kind = kindOf(c, number);
    bool any = false;
    if (!kind.rebuildJob || c.ld[number].offline() || !freeJob(c)) return 0;
    for (auto* s : membersOnDrives(c, number))
        if (s->dead && !s->building && revive(c, *s)) s->building = s->partly = any = true;
    if (!any) return 0;
    notify(c, event::logicalEvent, {number, kind.rebuildCode});
    return startJob(c, kind.rebuildJob, number, seconds);
}

void failover(Controller& c) {
    for (u32 n = 0; c.autoFailover && n < logDevCount; ++n)
        if (c.ld[n].use == LogDev::used && c.ld[n].top == none && !jobOn(c, logical, n)) rebuild(c, n);
}

void jobStarted(Controller& c, const Job& job) {
    auto* d = wipedBy(c, job);
    if (!d) return;
    wipe(c, *d, false);
    configurationChanged(c);
}

void jobEnded(Controller& c, const Job& job) {
    if (job.type == job::ssdCacheFlush) return finishFlush(c, job);
    if (job.onDevice()) return finishDriveJob(c, job);
    if (job.object >= logDevCount || c.ld[job.object].use != LogDev::used) return;
    if (job.type == job::zeroing) c.ld[job.object].deleted = 0; // the host sees it again
    const auto& kind = kindOf(c, job.object);
    const bool mirrored = job.type == job::mirroring, rebuilt = job.type == kind.rebuildJob;
    if (!rebuilt && !mirrored && job.type != kind.buildJob) return;
    for (auto* s : membersOnDrives(c, job.object)) {
        if (s->building && (rebuilt || mirrored) && job.status == job::completed) s->dead = s->partly = 0;
        s->building = 0;
    }
    if (job.status == job::completed) c.ld[job.object].info.performanceFlags = 0; // no longer only quickly initialised
    if (rebuilt && job.status == job::completed) {
        notify(c, kind.rebuiltNotification, {job.object});
        notify(c, event::logicalChanged, {job.object});
    }
}

} // namespace uvosim
