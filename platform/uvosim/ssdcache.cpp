// The SSD cache: its drives, and which logical drives it serves.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Of one logical drive, or of any.
bool isDirty(const Controller& c, u32 number = none) {
    const auto holds = [&](const LogDev& ld) { return ld.dirty && (number == none || number == numberOf(c, ld)); };
    // Without a cache the answer is false, even if a drive still has its dirty mark.
    return hasSsdCache(c) && std::ranges::any_of(c.ld, holds);
}

// Ready, and nothing else: no member, spare or JBOD.
bool fitsPool(Controller& c, const PhyDev& d) {
    // isBusy covers a drive that is already in the cache, so adding it twice is refused. isFree is
    // asked for sliceSize blocks from dataStart on, so one member within them is enough to refuse.
    return takesMembers(c, d) && !isBusy(c, d) && !d.jbod() && !isSpare(c, d) && d.info.bits & QORIO_PHYDEV_INFO_S::poolCapable &&
           isFree(c, sliceOf(c, d), dataStart, d.info.sliceSize);
}

// All drives of a list or none; an empty list removes all.
template <bool Add>
u32 changePool(Call& call) {
    auto& c = call.c;
    const auto list = call.input<PoolDriveList>();
    if (c.supported & State::newerPool) return CT_RES_REFUSED;
    if (isDirty(c)) return Add ? CT_RES_POOL_ADD_DIRTY : CT_RES_POOL_REMOVE_DIRTY;
    // Drives are gathered first and marked after the loop, so a refusal at the third entry leaves
    // the first two as they were.
    std::vector<PhyDev*> drives;
    // The count comes with the request and may exceed the array, hence the limit.
    for (u32 i = 0; i < std::min<u32>(list.count, std::size(list.slice)); ++i) {
        auto* d = driveOfSlice(c, list.slice[i]);
        if (!d || !(Add ? fitsPool(c, *d) : d->pooled())) return Add ? CT_RES_POOL_NOT_ADDED : CT_RES_POOL_NOT_REMOVED;
        drives.push_back(d);
    }
    if (!Add && !list.count)
        for (auto& d : c.drive) drives.push_back(&d);
    constexpr auto mark = QORIO_PHYDEV_INFO_S::inPool;
    for (auto* d : drives) d->info.bits = Add ? d->info.bits | mark : d->info.bits & ~mark;
    return call.good;
}

// What was written stays in the cache until a job has brought it to the logical drive.
void flush(Controller& c, u32 number, i64 seconds = 60) {
    // A flush that still runs or is suspended is not joined by a second one. An offline drive gets
    // none and stays dirty.
    if (!c.ld[number].offline() && !jobOfType(c, job::ssdCacheFlush, number)) startJob(c, job::ssdCacheFlush, number, seconds);
}

template <bool On>
void readCaching(Call& call) {
    // The writing flag is passed on as it stands, and none is no policy from 0 to 4, so reading
    // alone changes.
    setTessel(*call.ld, On, call.ld->info.flags1 & flag::ssdWriting, none);
    notify(call.c, event::logicalChanged, {call.p(1)});
}

enum Caching { on, off, asItWas };

// Of one logical drive or of all.
template <Caching Wanted, u32 Missing>
u32 writeCaching(Call& call) {
    auto& c = call.c;
    const u32 number = call.p(1);
    // The row needs nothing because none stands for all drives here, so the number is looked up
    // now. The loop relies on call.ld from this lookup.
    if (const u32 refusal = number == none ? 0 : call.refusal({logicalDrive, Missing}, number)) return refusal;
    for (auto& ld : c.ld)
        if (ld.use == LogDev::used && (number == none || &ld == call.ld)) {
            const bool writes = Wanted == on || (Wanted == asItWas && ld.info.flags1 & flag::ssdWriting);
            setTessel(ld, ld.info.flags1 & flag::ssdReading, writes, call.p(2));
            // Even when writing is turned off, older data still has to reach the drive, so it
            // stays dirty until the flush completes.
            if (ld.dirty) flush(c, numberOf(c, ld));
            notify(c, event::logicalChanged, {numberOf(c, ld)});
        }
    if (number == none) c.property.bytes[214] = 0;
    return call.good;
}

u32 dirtiness(Call& call) {
    const u32 number = call.c.supported & State::newerPool ? call.p(1) : none; // the older pool answers for all
    if (const u32 refusal = number == none ? 0 : call.refusal(logicalDrive, number)) return refusal;
    return isDirty(call.c, number) ? CT_RES_DIRTY : CT_RES_CLEAN;
}

void cachedDrives(Call& call) {
    const auto& c = call.c;
    if (c.ld[hostVisible].use == LogDev::used) call.output(hostVisible);
    for (u32 n = 0; n < logDevCount; ++n)
        if (c.ld[n].use == LogDev::used && c.ld[n].top == none && c.ld[n].info.flags1 & flag::ssdActive) call.output(n);
    call.output(u32{0});
}

u32 check(Call& call) {
    const auto& cache = call.c.ld[hostVisible];
    if (cache.use != LogDev::used) return CT_RES_NO_TESSEL;
    if (cache.offline() || jobOn(call.c, logical, hostVisible)) return CT_RES_SCRUB_WRONG_STATE;
    return startJob(call.c, job::ssdCacheCheck, hostVisible) ? call.good : u32{CT_RES_SCRUB_NO_MEMORY};
}

// The cache commands share container command 254 and differ in parameter 0, the operation. That is
// why the functions above find the logical drive in parameter 1.
constexpr Row cache(u32 operation, const char* name, Effect effect, Needs needs, u32 good, Answer answer) {
    return ct(254, name, effect, needs, good, answer, operation);
}

// clang-format off
const Rows rows{
    cache(1,  "SSD_POOL_ADD", changes, nothing, CT_RES_OK, changePool<true>),
    cache(2,  "SSD_POOL_REMOVE", changes, nothing, CT_RES_OK, changePool<false>),
    cache(3,  "SSD_READ_CACHE_ON", changes, {logicalDrive, CT_RES_READ_CACHE_NOT_ENABLED}, CT_RES_OK, readCaching<true>),
    cache(4,  "SSD_READ_CACHE_OFF", changes, {logicalDrive, CT_RES_READ_CACHE_NOT_DISABLED}, CT_RES_OK, readCaching<false>),
    cache(8,  "SSD_WRITE_CACHE_ON", changes, nothing, CT_RES_OK, writeCaching<on, CT_RES_WRITE_CACHE_NOT_ENABLED>),
    cache(9,  "SSD_WRITE_CACHE_OFF", changes, nothing, CT_RES_OK, writeCaching<off, CT_RES_WRITE_CACHE_NOT_DISABLED>),
    cache(10, "SSD_WRITE_CACHE_POLICY", changes, nothing, CT_RES_OK, writeCaching<asItWas, CT_RES_POLICY_NOT_SET>),
    cache(11, "SSD_CACHE_DIRTY", reads, nothing, aValue, dirtiness),
    cache(12, "SSD_CACHE_FEATURES", reads, nothing, CT_RES_OK, [](Call& call) { call.output(std::array<u64, 2>{0, 0x80000000}); }),
    cache(13, "SSD_CACHE_LIST", reads, nothing, CT_RES_OK, cachedDrives),
    cache(14, "SSD_CACHE_CHECK", changes, nothing, CT_RES_SCRUB_STARTED, check),
};
// clang-format on

} // namespace

// Drives in the pool count as a cache even while there is no cache drive.
bool hasSsdCache(const Controller& c) { return c.ld[hostVisible].use == LogDev::used || std::ranges::any_of(c.drive, &PhyDev::pooled); }

bool writeToSsdCache(Controller& c, u32 number, i64 seconds) {
    auto& ld = c.ld[number];
    if (!hasSsdCache(c) || c.ld[hostVisible].offline() || ld.offline() || !(ld.info.flags1 & flag::ssdWriting)) return false;
    // Marked before the job is started. If a flush is already under way, no other starts and
    // seconds has no effect.
    ld.dirty = 1;
    flush(c, number, seconds);
    return true;
}

void finishFlush(Controller& c, const Job& job) {
    // An aborted or failed flush, or one that ends with the cache offline, leaves the drive dirty.
    // The job's object is the number that flush gave it.
    if (job.status == job::completed && !c.ld[hostVisible].offline()) c.ld[job.object].dirty = 0;
}

// A policy above 4 leaves the present one.
void setTessel(LogDev& ld, bool read, bool write, u32 policy) {
    // The index is the policy, and 2 and 3 are crossed: policy 2 sets bit 19 and policy 3 sets bit
    // 18. Policy 0 clears bits 17 to 20 and sets none.
    constexpr u32 policyBit[] = {0, 1 << 17, 1 << 19, 1 << 18, 1 << 20}, policyBits = 0xF << 17;
    u32 flags = ld.info.flags1 & ~(flag::ssdReading | flag::ssdWriting);
    if (policy < std::size(policyBit)) flags = (flags & ~policyBits) | policyBit[policy];
    ld.info.flags1 = flags | (read ? flag::ssdReading : 0) | (write ? flag::ssdWriting : 0);
}

} // namespace uvosim
