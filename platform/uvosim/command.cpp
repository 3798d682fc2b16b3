// Commands on logical drives, drives and spares, and the controller's settings.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Parameter 0 with either value means the global spares instead of a logical drive; events report
// them under the first value.
constexpr u32 globalSpares = 0x80000000, olderGlobalSpares = 99;

// The logical drive that parameter 0 names by number or UID: `act` changes it, then the result is `good`.
template <class Act>
void onDrive(Call& call, u32 good, u32 missing, Act act) {
    // The result is set before `act` runs, so that `act` can replace it, as scrub does.
    if (auto* ld = logDev(call.c, call.p(0))) {
        call.result = good;
        act(*ld);
    } else {
        call.result = missing;
    }
}

void tellChange(Call& call, const LogDev& ld) {
    configurationChanged(call.c);
    notify(call.c, 4, {numberOf(call.c, ld)});
}

// Only the bits of `flag` change. The change is announced even when the drive already had that
// setting.
void setFlag(Call& call, u32 good, u32 flag, bool on) {
    onDrive(call, good, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) {
        ld.info.flags1 = on ? ld.info.flags1 | flag : ld.info.flags1 & ~flag;
        tellChange(call, ld);
    });
}

// Masks for flags1. A locked drive is one that moveContainer refuses to renumber.
constexpr u32 readOnly = 1 << 0, locked = 1 << 1;

// ---- Logical drives ----

void mirrorDelay(Call& call) {
    if (call.p(1) > 100)
        call.result = CT_RES_BAD_ARGUMENT;
    else
        onDrive(call, 0, 1, [&](LogDev& ld) { ld.info.taskPriority = call.p(1); });
}

void zeroSpace(Call& call) {
    // Only a length of `none` starts a job. With any other length the request is answered as done
    // and the drive stays as it is.
    bool whole = call.p(1) == none;
    onDrive(call, whole ? CT_RES_CLEAR_STARTED : CT_RES_FILE_SYSTEM_ERASED, whole ? CT_RES_CLEAR_NO_MEMORY : CT_RES_ERASE_INVALID,
            [&](LogDev& ld) {
                if (whole) startJob(call.c, 101, numberOf(call.c, ld));
            });
}

void writeName(Call& call) {
    onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) {
        // The name begins 32 bytes into the payload. The whole field is copied, so whatever
        // follows a shorter name comes along.
        std::memcpy(ld.info.name, call.fib.payload.data() + 32, sizeof ld.info.name);
        tellChange(call, ld);
    });
}

void readName(Call& call) {
    onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) { call.output(ld.info.name); });
}

void moveContainer(Call& call) {
    auto& c = call.c;
    u32 from = call.p(0), to = call.p(1);
    // The bound keeps UIDs out, because `from` is compared with stored drive numbers further down.
    auto* ld = from < logDevCount ? logDev(c, from) : nullptr;
    // The first condition that holds decides: a missing source or a leg, then a bad or occupied
    // target, then the lock. Moving a drive onto itself therefore reports an invalid target.
    call.result = !ld || ld->top != none              ? CT_RES_MOVE_NO_SOURCE
                  : to >= logDevCount || c.ld[to].use ? CT_RES_MOVE_INVALID
                  : ld->info.flags1 & locked          ? CT_RES_LOCKED
                                                      : CT_RES_MOVED;
    if (call.result != CT_RES_MOVED) return;
    // Copying the record isn't enough, since legs, segments and jobs refer to the drive by number.
    // The three loops below turn those references to the new one.
    c.ld[to] = *ld;
    c.ld[to].open = c.ld[to].deleted = 0;
    *ld = {};
    // Has to be `none`, as zero would name logical drive 0 as the parent.
    ld->top = none;
    for (auto& leg : c.ld)
        if (leg.use && leg.top == from) leg.top = to;
    // Only `number` needs the change: the moved drive is no leg, as checked above, so no segment
    // has it as its source.
    for (auto& s : c.seg)
        if (s.inUse && s.number == from) s.number = to;
    // Jobs on devices are left out because their `object` doesn't name a logical drive.
    for (auto& job : c.job)
        if (!job.onDevice() && job.object == from) job.object = to;
    tellChange(call, c.ld[to]);
}

void scrub(Call& call) {
    auto& c = call.c;
    onDrive(call, CT_RES_SCRUB_STARTED, CT_RES_SCRUB_INVALID, [&](LogDev& ld) {
        // A zero from scrubJob means that this level has nothing to scrub. The job starts only on
        // a drive that is not offline and has no other job; the failing cases replace the result
        // that onDrive has set.
        u32 number = numberOf(c, ld), job = scrubJob(ld.info.raidType);
        if (!job)
            call.result = CT_RES_SCRUB_INVALID;
        else if (jobOn(c, logical, number) || ld.offline())
            call.result = CT_RES_SCRUB_WRONG_STATE;
        else
            startJob(c, job, number);
    });
}

void cacheSet(Call& call) {
    auto& c = call.c;
    // The three words are the drive number, the read setting and the write setting.
    auto asked = call.input<std::array<u32, 3>>();
    auto* ld = asked[0] < logDevCount ? logDev(c, asked[0]) : nullptr;
    call.result = ld ? CT_RES_CACHE_SET : CT_RES_BAD_ARGUMENT;
    if (!ld) return;
    // The legs get the settings as well, so a nested drive and its parts agree. Testing `use`
    // keeps empty slots out.
    for (auto& each : c.ld)
        if (&each == ld || (each.use && each.top == asked[0])) {
            each.info.readCacheSetting = asked[1];
            each.info.writeCacheSetting = asked[2];
        }
    tellChange(call, *ld);
}

// ---- SSD cache ----

void pool(Call& call) {
    auto& c = call.c;
    auto list = call.input<PoolDriveList>();
    // Operation 1 adds drives to the pool; operation 2, the other one that leads here, removes
    // them.
    bool add = call.p(0) == 1;
    if (c.supported & 0x20000) {
        call.result = CT_RES_REFUSED;
        return;
    }
    for (auto& d : c.drive) {
        // The count comes from the request, so it is held to the length of the array before it
        // serves as the end of the search.
        auto end = list.slice + std::min<u32>(list.count, std::size(list.slice));
        // An empty list means every present drive when removing, but none when adding.
        if (d.here() && ((!add && !list.count) || std::find(list.slice, end, sliceOf(c, d)) != end))
            d.info.bits = add ? d.info.bits | QORIO_PHYDEV_INFO_S::inPool : d.info.bits & ~QORIO_PHYDEV_INFO_S::inPool;
    }
}

void writeCaching(Call& call) {
    auto& c = call.c;
    u32 operation = call.p(0), number = call.p(1);
    // `none` addresses all logical drives. Any other number must exist, and the error code depends
    // on the operation asked for.
    if (number != none && !(number < logDevCount && logDev(c, number))) {
        call.result = operation == 8   ? CT_RES_WRITE_CACHE_NOT_ENABLED
                      : operation == 9 ? CT_RES_WRITE_CACHE_NOT_DISABLED
                                       : CT_RES_POLICY_NOT_SET;
        return;
    }
    for (auto& ld : c.ld)
        if (ld.use == LogDev::used && (number == none || &ld == &c.ld[number])) {
            // Operation 8 switches write caching on and 9 off, while 10 keeps the state found in
            // bit 15 and so changes just the policy.
            bool on = operation == 8 || (operation == 10 && ld.info.flags1 & 1U << 15);
            // setTessel rewrites the read bits too, so the present read state is passed back in;
            // otherwise this call would switch read caching off.
            setTessel(ld, ld.info.flags1 & 1U << 13, on, call.p(2));
            notify(c, 4, {numberOf(c, ld)});
        }
    if (number == none) c.property.bytes[214] = 0;
}

void ssdCache(Call& call) {
    auto& c = call.c;
    u32 operation = call.p(0), number = call.p(1);
    auto* ld = number < logDevCount ? logDev(c, number) : nullptr;
    bool cacheDrive = c.ld[hostVisible].use == LogDev::used;
    switch (operation) {
        case 1:
        case 2:
            return pool(call);
        case 3:
        case 4:
            if (!ld) {
                call.result = operation == 3 ? CT_RES_READ_CACHE_NOT_ENABLED : CT_RES_READ_CACHE_NOT_DISABLED;
                return;
            }
            // Mirrors writeCaching: the write state is handed back unchanged, and `none` lies
            // beyond the policy table, which leaves the policy alone.
            setTessel(*ld, operation == 3, ld->info.flags1 & 1U << 15, none);
            notify(c, 4, {number});
            return;
        case 8:
        case 9:
        case 10:
            return writeCaching(call);
        case 11:
            call.result = CT_RES_CLEAN; // nothing is ever left unwritten
            return;
        case 12:
            call.output(std::array<u64, 2>{0, 0x80000000});
            return;
        case 13:
            // Operation 13 answers with a list closed by a zero word: the cache drive if there is
            // one, then the drives without a parent that have bit 14 or 16 set, which setTessel
            // does for read and write caching.
            if (cacheDrive) call.output(hostVisible);
            for (u32 n = 0; n < logDevCount; ++n)
                if (c.ld[n].use == LogDev::used && c.ld[n].top == none && c.ld[n].info.flags1 & (1U << 14 | 1U << 16)) call.output(n);
            call.output(u32{0});
            return;
        case 14:
            call.result = cacheDrive ? CT_RES_SCRUB_STARTED : CT_RES_NO_TESSEL;
            if (cacheDrive) startJob(c, 119, hostVisible);
            return;
        default:
            call.result = CT_RES_BAD_ARGUMENT;
    }
}

// ---- Drives and spares ----

template <class Act>
void onDevice(Call& call, Act act) {
    // Unlike onDrive, this leaves the result alone when the drive is found, so `act` may set its
    // own.
    if (auto* d = driveAt(call.c, call.p(0)))
        act(*d);
    else
        call.result = CT_RES_BAD_ARGUMENT;
}

// A slice without a drive, for a dead member whose own drive starts a new life; that drive's slice when none is left.
u32 lostSlice(Controller& c, u32 slice) {
    // Takes a slot that never held a drive and marks it gone, so each call uses up one slot and
    // the next finds another.
    auto lost = std::ranges::find(c.drive, PhyDev::never, &PhyDev::presence);
    if (lost == std::end(c.drive)) return slice;
    lost->presence = PhyDev::gone;
    // Handle and target are made from the slice: slice 7 gets 0x107.
    lost->info.handle = lost->info.target = 0x100 + sliceOf(c, *lost);
    lost->info.enclosure = 0xFF;
    return sliceOf(c, *lost);
}

bool inUse(const Controller& c, u32 slice) {
    // Counts only live members. A leg's source is a logical drive number that could equal the
    // slice by chance, so legs must be left out.
    return std::ranges::any_of(c.seg, [&](const Segment& s) { return s.inUse && !s.leg && !s.diskOnly && !s.dead && s.source == slice; });
}

void phyDevOperation(Call& call) {
    // Request and answer share one layout. The answer repeats the operation and starts with an
    // empty list, to which the loop adds the slices that failed.
    struct {
        u8 version, operation, zero[2];
        u32 count, slice[256];
    } asked = call.input<decltype(asked)>(), failed{1, asked.operation, {}, 0, {}};
    // A count of `none` means all slices and is exempt from the limit of the array.
    bool all = asked.count == none;
    if (!all && asked.count > std::size(asked.slice)) {
        call.result = CT_RES_BAD_ARGUMENT;
        return;
    }
    bool anyDone = false;
    for (u32 i = 0; i < (all ? driveCount : asked.count); ++i) {
        u32 slice = all ? i : asked.slice[i];
        auto* d = driveOfSlice(call.c, slice);
        // Operations 0 and 3 wipe the drive; 0 leaves it initialised and 3 raw. Operations 1 and 2
        // count as done without changing the drive.
        bool wipes = asked.operation == 0 || asked.operation == 3;
        // When all slices are meant, an empty one is passed over; one that was named in the list
        // counts as a failure.
        if (!d && all) continue;
        // A failure doesn't stop the loop. The result keeps the code of the last one, while the
        // list names each slice that failed.
        if (!d || asked.operation > 3 || (wipes && d->failed())) {
            call.result = d ? CT_RES_REFUSED : CT_RES_BAD_ARGUMENT;
            failed.slice[failed.count++] = slice;
            continue;
        }
        if (wipes) wipe(call.c, *d, asked.operation == 0);
        anyDone = true;
    }
    // One announcement covers the whole request, and there is none when every slice failed.
    if (anyDone) {
        configurationChanged(call.c);
        notify(call.c, 3);
    }
    call.output(failed);
}

void writeMbr(Call& call) {
    // Nothing is announced here: wipe sets `changed`, and the reconfigure command announces it
    // later.
    if (auto* d = driveOfSlice(call.c, call.p(0)))
        wipe(call.c, *d, true);
    else
        call.result = CT_RES_BAD_ARGUMENT;
}

void changeJbod(Call& call, bool make) {
    auto& c = call.c;
    auto* d = driveOfSlice(c, call.p(0));
    // Refuses a drive that already is what is asked for, has failed, is a global spare or holds a
    // live member of a logical drive.
    const bool allowed = d && d->jbod() != make && !d->failed() && !d->spare() && !inUse(c, call.p(0));
    call.result = !allowed ? CT_RES_BAD_ARGUMENT : make ? CT_RES_JBOD_CREATED : CT_RES_JBOD_DELETED;
    if (!allowed) return;
    wipe(c, *d, make);
    // Must come after wipe, which clears this bit.
    if (make) d->info.bits |= QORIO_PHYDEV_INFO_S::exposed;
    configurationChanged(c);
    notify(c, make ? 30 : 31, {d->info.handle});
}

void reconfigure(Call& call) {
    // `changed` is set by wipe. Clearing it makes a second request without a wipe in between do
    // nothing.
    if (!call.c.changed) return;
    call.c.changed = 0;
    configurationChanged(call.c);
    notify(call.c, 3);
}

// Whose spares a request means: those of a logical drive, or null for the global ones; false when there is no such drive.
bool spareOwner(Call& call, LogDev*& owner) {
    // A null owner is also what a missing drive gives, so callers must look at the returned value
    // before they take null to mean the global spares.
    owner = nullptr;
    if (call.p(0) == globalSpares || call.p(0) == olderGlobalSpares) return true;
    owner = logDev(call.c, call.p(0));
    return owner != nullptr;
}

void changeSpare(Call& call, bool assign) {
    auto& c = call.c;
    LogDev* owner;
    auto* d = driveOfSlice(c, call.p(1));
    // Set first, so that each early return below reports the refusal.
    call.result = CT_RES_BAD_ARGUMENT;
    // Only assigning asks for a good, initialised drive; a failed one can still be cleared as a
    // spare.
    if (!spareOwner(call, owner) || !d || (assign && (d->failed() || d->jbod() || d->kind != PhyDev::initialised))) return;
    constexpr auto mark = QORIO_PHYDEV_INFO_S::globalSpare;
    u32 object = owner ? numberOf(c, *owner) : globalSpares;
    if (owner) {
        // Clearing a spare that this drive doesn't have is refused and not silently accepted.
        if (!assign && !owner->spare[call.p(1)]) return;
        owner->spare[call.p(1)] = assign;
    } else {
        if (!assign && !d->spare()) return;
        d->info.flags[0] = u8(assign ? d->info.flags[0] | mark : d->info.flags[0] & ~mark);
    }
    call.result = CT_RES_FAILOVER_CHANGED;
    configurationChanged(c);
    // The second value tells what happened: 2 for a spare of one logical drive, 1 for a global
    // one, 0 for a removal.
    notify(c, 55, {d->info.handle, assign ? (owner ? 2U : 1U) : 0U, object});
    // Runs last so that it works with the new assignment.
    failover(c);
}

void failoverData(Call& call) {
    LogDev* owner;
    call.result = spareOwner(call, owner) ? CT_RES_FAILOVER_READ : CT_RES_BAD_ARGUMENT;
    FailoverData list{};
    // Testing the result in the loop leaves the list empty for an unknown drive. Global spares are
    // listed only while present, those of one logical drive even when absent.
    for (u32 slice = 0; call.result == CT_RES_FAILOVER_READ && slice < driveCount && list.count < std::size(list.slice); ++slice)
        if (owner ? owner->spare[slice] : call.c.drive[slice].spare() && call.c.drive[slice].here()) list.slice[list.count++] = i32(slice);
    call.output(list);
}

// Each logical drive with its members, leg by leg; then the global spares, whose id is their slice.
void ppiEntries(Call& call) {
    const auto& c = call.c;
    std::vector<RIR_PPI_ENTRY> table;
    // A drive that is gone keeps its entry, with the missing bit added to its type.
    const auto addDrive = [&](u32 id, const PhyDev& d, u8 type) {
        table.push_back({0, id, d.info.handle, 1, u8(d.here() ? type : type | RIR_PPI_ENTRY::missing), 0});
    };
    // A std::function because the lambda calls itself by name to go down into legs.
    const std::function<void(u32)> addMembers = [&](u32 number) {
        std::vector<Segment> members;
        std::ranges::copy_if(c.seg, std::back_inserter(members), [&](const Segment& s) { return s.inUse && s.number == number; });
        // Segments can lie in the table in any order, so the copies are sorted by their place in
        // the drive.
        std::ranges::sort(members, {}, &Segment::member);
        // `source` is a logical drive number for a leg and a slice for a drive, hence the two ways
        // to follow it.
        for (const Segment& s : members) s.leg ? addMembers(s.source) : addDrive(none, c.drive[s.source], RIR_PPI_ENTRY::member);
    };
    for (u32 n = 0; n < logDevCount; ++n) {
        // Drives with a parent are skipped here, as they show up inside it.
        if (!c.ld[n].use || c.ld[n].top != none) continue;
        // An index and not a reference, because adding members can move the vector's contents.
        const std::size_t head = table.size();
        table.push_back({0, c.ld[n].info.uid, RIR_PPI_ENTRY::noDevice, 0, RIR_PPI_ENTRY::array, 0});
        addMembers(n);
        // The size includes the head entry: an array of 3 drives gets 4.
        table[head].groupSize = u8(table.size() - head);
    }
    for (const auto& d : c.drive)
        if (d.spare()) addDrive(sliceOf(c, d), d, RIR_PPI_ENTRY::hotSpare);
    call.output(u32(table.size()));
    for (const auto& entry : table) call.output(entry);
}

void deletePpiBundle(Call& call) {
    // Works only for a global spare whose drive is gone; for one still present, clearing goes
    // through changeSpare.
    auto* d = call.p(0) < driveCount ? &call.c.drive[call.p(0)] : nullptr;
    if (d && d->spare() && !d->here())
        d->info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::globalSpare);
    else
        call.result = CT_RES_BAD_ARGUMENT;
}

void clearPpiTable(Call& call) {
    for (auto& d : call.c.drive)
        if (!d.here()) d.info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::globalSpare);
}

void readSector(Call& call) {
    onDevice(call, [&](PhyDev& d) { call.output(d.metadata); });
}

void writeSector(Call& call) {
    // The sector lies 32 bytes into the payload, as the name does in writeName.
    onDevice(call, [&](PhyDev& d) { std::memcpy(d.metadata, call.fib.payload.data() + 32, sizeof d.metadata); });
}

void setDeviceCache(Call& call) {
    onDevice(call, [&](PhyDev& d) {
        // 3 stands for on and 4 for off; the command that reads the policy back compares with 3.
        d.info.cacheSetting = call.p(1) ? 3 : 4;
        notify(call.c, 47, {d.info.handle});
    });
}

// ---- Controller ----

void alarmState(Call& call) {
    call.result = 1;
    call.output(call.c.alarm);
}

// 191 sets the enable bit, 192 the sounding; both send the whole record.
void setAlarm(Call& call, u8 bits) {
    auto asked = call.input<std::array<u8, 8>>();
    auto& alarm = call.c.alarm;
    // Only the bits that belong to the command are taken from the request, so 191 and 192 can't
    // disturb each other's.
    alarm[0] = u8((alarm[0] & ~bits) | (asked[0] & bits));
    // Bit 2 is derived and set only while bits 0 and 1 both are. From 1, command 191 asking for 2
    // gives 3 and then 7; from 7, command 192 asking for 0 leaves 2.
    bool sounds = alarm[0] & 1 && alarm[0] & 2;
    alarm[0] = u8((alarm[0] & ~4) | (sounds ? 4 : 0));
    std::copy_n(asked.begin() + 4, 4, alarm + 4);
    call.result = 1;
}

void pauseIo(Call& call) {
    auto& c = call.c;
    // A running rescan is reported ahead of a pause that is already in force, and neither case
    // changes anything.
    call.result = c.rescanUntil ? CT_RES_RESCAN_RUNNING : c.pausedUntil ? CT_RES_BAD_ARGUMENT : CT_RES_PAUSED;
    if (call.result != CT_RES_PAUSED) return;
    // Parameter 0 is scaled by 1000 to the clock's unit: 30 ends the pause 30000 after now. The
    // cast to i64 keeps large values from overflowing.
    c.pausedUntil = now(c) + i64{call.p(0)} * 1000;
    c.rescanWanted = !call.p(2);
    // Starts afresh, so that releaseIo reports only changes made during this pause.
    c.changedSincePause = 0;
    notify(c, 9);
}

void releaseIo(Call& call) {
    auto& c = call.c;
    // Worked out before pausedUntil is cleared, since the result depends on it.
    call.result = !c.pausedUntil ? CT_RES_BAD_ARGUMENT : c.changedSincePause ? CT_RES_RELEASED_AND_CHANGED : CT_RES_RELEASED;
    if (!c.pausedUntil) return;
    c.pausedUntil = 0;
    notify(c, 10);
    // Until this time is cleared again, pauseIo answers that a rescan is running.
    if (c.rescanWanted) c.rescanUntil = now(c) + 5000;
}

void verify(Call& call) {
    auto& c = call.c;
    // There is one such job for the controller, under object 0. Looking it up first keeps a
    // repeated request from starting a second one, or from stopping one that doesn't exist.
    auto* job = jobOfType(c, 400, 0);
    c.verify = call.p(0) != 0;
    if (c.verify && !job)
        startJob(c, 400, 0);
    else if (!c.verify && job)
        breakOff(c, *job);
}

void setVerifyDelay(Call& call) {
    u32 delay = call.p(0);
    // Accepts 1 to 3 and 10 to 365. A value between them, such as 7, is refused and the former
    // delay stays.
    bool good = (delay >= 1 && delay <= 3) || (delay >= 10 && delay <= 365);
    call.result = good ? CT_RES_ZERO : CT_RES_BAD_ARGUMENT;
    if (good) call.c.verifyDelay = delay;
}

void copyback(Call& call) {
    // Values above 1 change nothing, so they serve to read the setting, which is returned in
    // either case.
    if (call.p(0) < 2) call.c.copyback = u8(call.p(0));
    call.w3 = call.c.copyback;
}

void setControllerCache(Call& call) {
    call.c.cachePolicy = call.p(1) & 3;
    call.c.property.bytes[213] = 0;
    // Each kind of drive has its own bit in the parameter: 2 turns the cache on for drives of kind
    // 2 and off for the others. Enclosures are skipped.
    for (auto& d : call.c.drive)
        if (d.here() && !d.enclosure()) d.info.cacheSetting = call.p(1) & (d.info.kind == 2 ? 2 : 1) ? 3 : 4; // SATA, SAS
}

// ---- Rarely asked ----

void cacheStatistics(Call& call) {
    // The record of drive n begins at 88 + 92 * n, so drive 2 has its own at 272. Only its first
    // 16 bytes are written here.
    constexpr u32 head = 88, each = 92;
    call.data.resize(172 + each * (logDevCount + 1));
    for (u32 n = 0; n < logDevCount; ++n) {
        const auto& info = call.c.ld[n].info;
        const u32 words[] = {0, 0, info.readCacheSetting, info.writeCacheSetting};
        std::memcpy(call.data.data() + head + each * n, words, sizeof words);
    }
}

void powerManagement(Call& call) {
    const auto asked = call.input<std::array<u32, 5>>();
    // The drive is named by parameter 1 here, not 0, and only by number.
    auto* ld = call.p(1) < logDevCount ? logDev(call.c, call.p(1)) : nullptr;
    if (!ld) {
        call.result = CT_RES_NO_CONTAINER;
        return;
    }
    constexpr u32 known = 2, spinning = 1;
    // Word 0 of the request is not taken over. The five words must match the size of the structure
    // exactly, or bit_cast doesn't compile.
    const u32 words[] = {asked[1] | known, asked[2], asked[3], asked[4], spinning};
    ld->info.power = std::bit_cast<QORIO_POWER_MANAGEMENT_S>(words);
    notify(call.c, 57, {call.p(1)});
}

// Commands that change nothing: `good` for a logical drive that exists, else `missing`.
template <u32 Good, u32 Missing>
void answerOnly(Call& call) {
    onDrive(call, Good, Missing, [](LogDev&) {});
}

// Gives the same answer whatever the parameters are, without looking for a drive.
template <u32 Result, u32 Length = 0>
void constant(Call& call) {
    call.result = Result;
    call.data.resize(Length);
}

// Leaves the call as it was prepared, so the result set beforehand stands.
constexpr void (*nothing)(Call&) = [](Call&) {};

// clang-format off
const Rows rows{
    ct(6,   "WRITE_MBR", changes, writeMbr),
    ct(21,  "MOVE_CONTAINER", changes, moveContainer),
    ct(25,  "MIRROR_DELAY", changes, mirrorDelay),
    ct(34,  "RECONFIG", changes, reconfigure),
    ct(41,  "ASSIGN_FAILOVER", changes, [](Call& call) { changeSpare(call, true); }),
    ct(42,  "CLEAR_FAILOVER", changes, [](Call& call) { changeSpare(call, false); }),
    ct(43,  "GET_FAILOVER_DATA", reads, failoverData),
    ct(48,  "COPY", reads, answerOnly<CT_RES_COPY_STARTED, 16>),
    ct(49,  "UNLOCK_CONTAINER", changes, [](Call& call) { setFlag(call, 13, locked, false); }),
    ct(50,  "LOCK_CONTAINER", changes, [](Call& call) { setFlag(call, 11, locked, true); }),
    ct(51,  "MAKE_READ_ONLY", changes, [](Call& call) { setFlag(call, 141, readOnly, true); }),
    ct(52,  "MAKE_READ_WRITE", changes, [](Call& call) { setFlag(call, 141, readOnly, false); }),
    ct(58,  "GET_DELAY", reads, [](Call& call) { onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) { call.w3 = ld.info.taskPriority; }); }),
    ct(59,  "ZERO_CONTAINER_SPACE", changes, zeroSpace),
    ct(61,  "SCRUB", changes, scrub),
    ct(65,  "PAUSE_IO", changes, pauseIo),
    ct(66,  "RELEASE_IO", changes, releaseIo),
    ct(67,  "SCRUB2", changes, scrub),
    ct(71,  "PROMOTE", reads, answerOnly<CT_RES_PROMOTED, 188>),
    ct(90,  "READ_DATA", reads, constant<CT_RES_DATA_READ, 512>),
    ct(98,  "ADD_LEVEL", reads, answerOnly<CT_RES_LEVEL_ADDED, CT_RES_BAD_ARGUMENT>),
    ct(104, "MAKE_SNAPSHOT", reads, constant<250>),
    ct(105, "REMOVE_SNAPSHOT", reads, constant<250>),
    ct(106, "WRITE_USER_FLAGS", changes, [](Call& call) { onDrive(call, CT_RES_USER_FLAGS_WRITTEN, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) { ld.userFlags = call.p(1); }); }),
    ct(107, "READ_USER_FLAGS", reads, [](Call& call) { onDrive(call, CT_RES_USER_FLAGS_READ, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) { call.w3 = ld.userFlags; }); }),
    ct(110, "GET_SNAPSHOT_INFO", reads, constant<250>),
    ct(111, "CACHE_SET", changes, cacheSet),
    ct(112, "CACHE_STAT", reads, cacheStatistics),
    ct(130, "READ_NAME", reads, readName),
    ct(131, "WRITE_NAME", changes, writeName),
    ct(132, "TOSS_CACHE", reads, [](Call& call) { onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev&) { call.w3 = call.p(1); }); }),
    ct(133, "LOCK_DRAINIO", reads, answerOnly<CT_RES_DRAINED, CT_RES_NOT_FOUND>),
    ct(134, "CONTAINER_OFFLINE", reads, answerOnly<CT_RES_OFFLINE, 310>),
    ct(141, "SCRUB_NOFIX", changes, scrub),
    ct(142, "SCRUB2_NOFIX", changes, scrub),
    ct(143, "FLUSH", reads, answerOnly<CT_RES_FLUSHED, CT_RES_NOT_FOUND>),
    ct(152, "COMMIT_CONFIG", reads, nothing),
    ct(155, "OPEN_READ_WRITE", reads, nothing),
    ct(168, "SET_FAILOVER_OPTION", changes, [](Call& call) { call.c.autoFailover = call.p(0) != 0; failover(call.c); }),
    ct(169, "GET_FAILOVER_OPTION", reads, [](Call& call) { call.w3 = call.c.autoFailover; }),
    ct(173, "VERIFY_CONTAINER", changes, verify),
    ct(175, "GET_CONTAINER_OPTION", reads, [](Call& call) { call.w3 = call.c.verify; }),
    ct(190, "ALARM_GET_STATE", reads, alarmState),
    ct(191, "ALARM_SET_STATE", changes, [](Call& call) { setAlarm(call, 2); }),
    ct(192, "ALARM_ON_OFF", changes, [](Call& call) { setAlarm(call, 1); }),
    ct(196, "GET_PPI_ENTRIES", reads, ppiEntries),
    ct(197, "DELETE_PPI_BUNDLE", changes, deletePpiBundle),
    ct(202, "CLEAR_PPI_TABLE", changes, clearPpiTable),
    ct(203, "SET_DEVICE_CACHE_POLICY", changes, setDeviceCache),
    ct(204, "GET_DEVICE_CACHE_POLICY", reads, [](Call& call) { onDevice(call, [&](PhyDev& d) { call.w3 = d.info.cacheSetting == 3; }); }),
    ct(205, "SET_VERIFY_DELAY", changes, setVerifyDelay),
    ct(206, "GET_VERIFY_DELAY", reads, [](Call& call) { call.result = CT_RES_DELAY_READ; call.w3 = call.c.verifyDelay; }),
    ct(208, "READ_SW_SECTOR", reads, readSector),
    ct(209, "WRITE_SW_SECTOR", changes, writeSector),
    ct(216, "COPYBACK_ENABLE", changes, copyback),
    ct(220, "GET_SS_MAP_INFO", reads, constant<CT_RES_OK, 384>),
    ct(227, "GET_BST_INFO", reads, constant<CT_RES_OK, 8>),
    ct(238, "SET_CONTROLLER_DEVICE_CACHE_POLICY", changes, setControllerCache),
    ct(239, "GET_CONTROLLER_DEVICE_CACHE_POLICY", reads, [](Call& call) { call.w3 = call.c.cachePolicy; }),
    ct(242, "MAKE_JBOD", changes, [](Call& call) { changeJbod(call, true); }),
    ct(243, "REMOVE_JBOD", changes, [](Call& call) { changeJbod(call, false); }),
    ct(246, "PM_CONFIGURATION", changes, powerManagement),
    ct(251, "PHYDEV_OPERATION", changes, phyDevOperation),
    ct(254, "ITP_SUPPORT_RRC_POOL", changes, ssdCache),
    ct(257, "SET_WEAROUT_PARAMS", reads, nothing),
};
// clang-format on

} // namespace

void wipe(Controller& c, PhyDev& d, bool initialise) {
    u32 slice = sliceOf(c, d);
    // Has to run while the segments still name this slice, because the loop below points them
    // elsewhere.
    breakMembersOn(c, slice);
    // Segments that exist only on the disk are dropped. The others remain as members of their
    // logical drives but move to a lost slice, so the wiped drive can take on a new role without
    // being mistaken for the old member.
    for (auto& s : c.seg)
        if (s.inUse && !s.leg && s.source == slice) {
            if (s.diskOnly)
                s = {};
            else
                s.source = lostSlice(c, slice);
        }
    // The drive also stops being a spare of any logical drive.
    for (auto& ld : c.ld) ld.spare[slice] = 0;
    std::ranges::fill(d.metadata, u8{0});
    d.kind = initialise ? PhyDev::initialised : PhyDev::raw;
    // Only the failed mark survives. The global spare mark goes with the rest, so a wiped drive
    // must be assigned again.
    d.info.flags[0] = u8((d.info.flags[0] & QORIO_PHYDEV_INFO_S::failed) | (initialise ? QORIO_PHYDEV_INFO_S::initialised : 0));
    d.info.bits &= ~QORIO_PHYDEV_INFO_S::exposed;
    // Remembered for the reconfigure command; callers that announce the change themselves do so in
    // addition.
    c.changed = 1;
}

// Read caching is bits 13 and 14 of flags1, write caching 15 and 16; a policy above 4 leaves the present one.
void setTessel(LogDev& ld, bool read, bool write, u32 policy) {
    // The table isn't in bit order: policy 2 sets bit 19 and policy 3 bit 18. Policy 0 clears all
    // four bits.
    constexpr u32 policyBit[] = {0, 1 << 17, 1 << 19, 1 << 18, 1 << 20}, policyBits = 0xF << 17;
    // Both pairs of caching bits are cleared and rebuilt, so a caller must pass the state of the
    // one it doesn't want to change. Read on, write off and policy 2 add up to 0x86000.
    u32 flags = ld.info.flags1 & ~(0xFU << 13);
    if (policy < std::size(policyBit)) flags = (flags & ~policyBits) | policyBit[policy];
    ld.info.flags1 = flags | (read ? 3U << 13 : 0) | (write ? 3U << 15 : 0);
}

} // namespace uvosim
