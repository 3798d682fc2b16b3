// The SSD cache: its drives, and which logical drives it serves.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 newerPool = 0x20000; // supported option: the cache is a logical drive of its own

// Of one logical drive, or of any.
bool isDirty(const Controller& c, u32 number = none) {
    const auto holds = [&](const LogDev& ld) { return ld.dirty && (number == none || number == numberOf(c, ld)); };
    return hasSsdCache(c) && std::ranges::any_of(c.ld, holds);
}

bool inPool(const PhyDev& d) { return d.info.bits & QORIO_PHYDEV_INFO_S::inPool; }

// Ready, and nothing else: no member, spare or JBOD.
bool fitsPool(Controller& c, const PhyDev& d) {
    const u32 slice = sliceOf(c, d);
    return d.sound() && d.kind == PhyDev::initialised && d.info.bits & QORIO_PHYDEV_INFO_S::poolCapable && !inPool(d) && !d.jbod() &&
           !d.spare() && std::ranges::none_of(c.ld, [&](const LogDev& ld) { return ld.spare[slice]; }) &&
           isFree(c, slice, dataStart, d.info.sliceSize) && !jobOn(c, physical, d.info.handle);
}

// All drives of a list or none; an empty list removes all.
void pool(Call& call) {
    auto& c = call.c;
    const auto list = call.input<PoolDriveList>();
    const bool add = call.p(0) == 1;
    if (c.supported & newerPool) return call.refuse(CT_RES_REFUSED);
    if (isDirty(c)) return call.refuse(add ? CT_RES_POOL_ADD_DIRTY : CT_RES_POOL_REMOVE_DIRTY);
    std::vector<PhyDev*> drives;
    for (u32 i = 0; i < std::min<u32>(list.count, std::size(list.slice)); ++i) {
        auto* d = driveOfSlice(c, list.slice[i]);
        if (!d || !(add ? fitsPool(c, *d) : inPool(*d))) return call.refuse(add ? CT_RES_POOL_NOT_ADDED : CT_RES_POOL_NOT_REMOVED);
        drives.push_back(d);
    }
    if (!add && !list.count)
        for (auto& d : c.drive) drives.push_back(&d);
    constexpr auto mark = QORIO_PHYDEV_INFO_S::inPool;
    for (auto* d : drives) d->info.bits = add ? d->info.bits | mark : d->info.bits & ~mark;
}

// What was written stays in the cache until a job has brought it to the logical drive.
void flush(Controller& c, u32 number, i64 seconds = 60) {
    if (!c.ld[number].offline() && !jobOfType(c, job::ssdCacheFlush, number)) startJob(c, job::ssdCacheFlush, number, seconds);
}

void writeCaching(Call& call) {
    auto& c = call.c;
    u32 operation = call.p(0), number = call.p(1);
    if (number != none && !logDevOfNumber(c, number))
        return call.refuse(operation == 8   ? CT_RES_WRITE_CACHE_NOT_ENABLED
                           : operation == 9 ? CT_RES_WRITE_CACHE_NOT_DISABLED
                                            : CT_RES_POLICY_NOT_SET);
    for (auto& ld : c.ld)
        if (ld.use == LogDev::used && (number == none || &ld == &c.ld[number])) {
            bool on = operation == 8 || (operation == 10 && ld.info.flags1 & 1U << 15);
            setTessel(ld, ld.info.flags1 & 1U << 13, on, call.p(2));
            if (ld.dirty) flush(c, numberOf(c, ld));
            notify(c, event::logicalChanged, {numberOf(c, ld)});
        }
    if (number == none) c.property.bytes[214] = 0;
}

void ssdCache(Call& call) {
    auto& c = call.c;
    u32 operation = call.p(0), number = call.p(1);
    auto* ld = logDevOfNumber(c, number);
    bool cacheDrive = c.ld[hostVisible].use == LogDev::used;
    switch (operation) {
        case 1:
        case 2:
            return pool(call);
        case 3:
        case 4:
            if (!ld) return call.refuse(operation == 3 ? CT_RES_READ_CACHE_NOT_ENABLED : CT_RES_READ_CACHE_NOT_DISABLED);
            setTessel(*ld, operation == 3, ld->info.flags1 & 1U << 15, none);
            notify(c, event::logicalChanged, {number});
            return;
        case 8:
        case 9:
        case 10:
            return writeCaching(call);
        case 11: // the older pool answers for all
            if (!(c.supported & newerPool)) number = none;
            call.result = number != none && !ld ? CT_RES_BAD_ARGUMENT : isDirty(c, number) ? CT_RES_DIRTY : CT_RES_CLEAN;
            return;
        case 12:
            call.output(std::array<u64, 2>{0, 0x80000000});
            return;
        case 13:
            if (cacheDrive) call.output(hostVisible);
            for (u32 n = 0; n < logDevCount; ++n)
                if (c.ld[n].use == LogDev::used && c.ld[n].top == none && c.ld[n].info.flags1 & (1U << 14 | 1U << 16)) call.output(n);
            call.output(u32{0});
            return;
        case 14:
            call.result = cacheDrive ? CT_RES_SCRUB_STARTED : CT_RES_NO_TESSEL;
            if (cacheDrive && !startJob(c, job::ssdCacheCheck, hostVisible)) call.result = CT_RES_SCRUB_NO_MEMORY;
            return;
        default:
            call.result = CT_RES_BAD_ARGUMENT;
    }
}

const Rows rows{
    ct(254, "ITP_SUPPORT_RRC_POOL", changes, ssdCache),
};

} // namespace

bool hasSsdCache(const Controller& c) { return c.ld[hostVisible].use == LogDev::used || std::ranges::any_of(c.drive, inPool); }

bool writeToSsdCache(Controller& c, u32 number, i64 seconds) {
    auto& ld = c.ld[number];
    if (!hasSsdCache(c) || c.ld[hostVisible].offline() || ld.offline() || !(ld.info.flags1 & 1U << 16)) return false;
    ld.dirty = 1;
    flush(c, number, seconds);
    return true;
}

void finishFlush(Controller& c, const Job& job) {
    if (job.status == job::completed && !c.ld[hostVisible].offline()) c.ld[job.object].dirty = 0;
}

// Read caching is bits 13 and 14 of flags1, write caching 15 and 16; a policy above 4 leaves the present one.
void setTessel(LogDev& ld, bool read, bool write, u32 policy) {
    constexpr u32 policyBit[] = {0, 1 << 17, 1 << 19, 1 << 18, 1 << 20}, policyBits = 0xF << 17;
    u32 flags = ld.info.flags1 & ~(0xFU << 13);
    if (policy < std::size(policyBit)) flags = (flags & ~policyBits) | policyBit[policy];
    ld.info.flags1 = flags | (read ? 3U << 13 : 0) | (write ? 3U << 15 : 0);
}

} // namespace uvosim
