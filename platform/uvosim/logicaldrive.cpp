// Commands on a logical drive as it is: its number, name, flags, caches and tasks.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

template <u32 Flag, bool On>
void setFlag(Call& call) {
    auto& info = call.ld->info;
    info.flags1 = On ? info.flags1 | Flag : info.flags1 & ~Flag;
    tellChange(call.c, call.p(0));
}

u32 setMirrorDelay(Call& call) {
    if (call.p(1) > 100) return CT_RES_BAD_ARGUMENT;
    call.ld->info.taskPriority = call.p(1);
    return call.good;
}

// The file system, or all of a drive.
u32 zeroSpace(Call& call) {
    if (call.p(1) != none) return call.good;
    if (call.ld->offline() || jobOn(call.c, logical, call.p(0))) return CT_RES_BAD_ARGUMENT;
    return startJob(call.c, job::zeroing, call.p(0)) ? CT_RES_CLEAR_STARTED : CT_RES_CLEAR_NO_MEMORY;
}

void writeName(Call& call) {
    std::memcpy(call.ld->info.name, call.fib.payload.data() + 32, sizeof call.ld->info.name);
    tellChange(call.c, call.p(0));
}

u32 moveContainer(Call& call) {
    auto& c = call.c;
    const u32 from = call.p(0), to = call.p(1);
    if (call.ld->top != none) return CT_RES_MOVE_NO_SOURCE;
    if (to >= logDevCount || c.ld[to].use) return CT_RES_MOVE_INVALID;
    if (call.ld->locked()) return CT_RES_LOCKED;
    c.ld[to] = *call.ld;
    c.ld[to].open = c.ld[to].deleted = 0;
    *call.ld = {};
    for (auto& leg : c.ld)
        if (leg.use && leg.top == from) leg.top = to;
    for (auto& s : c.seg)
        if (s.inUse && s.number == from) s.number = to;
    for (auto& job : c.job)
        if (!job.onDevice() && job.object == from) job.object = to;
    tellChange(c, to);
    return call.good;
}

u32 scrub(Call& call) {
    const u32 job = buildJob(call.ld->info.raidType);
    if (!job) return CT_RES_SCRUB_INVALID;
    if (jobOn(call.c, logical, call.p(0)) || call.ld->offline()) return CT_RES_SCRUB_WRONG_STATE;
    return startJob(call.c, job, call.p(0)) ? call.good : u32{CT_RES_SCRUB_NO_MEMORY};
}

u32 cacheSet(Call& call) {
    auto& c = call.c;
    const auto asked = call.input<std::array<u32, 3>>();
    if (const u32 refusal = call.refusal(logicalDrive, asked[0])) return refusal;
    for (auto* ld : withLegs(c, asked[0])) {
        ld->info.readCacheSetting = asked[1];
        ld->info.writeCacheSetting = asked[2];
    }
    tellChange(c, asked[0]);
    return call.good;
}

void cacheStatistics(Call& call) {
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
    constexpr u32 known = 2, spinning = 1;
    const u32 words[] = {asked[1] | known, asked[2], asked[3], asked[4], spinning};
    call.ld->info.power = std::bit_cast<QORIO_POWER_MANAGEMENT_S>(words);
    notify(call.c, event::powerChanged, {call.p(1)});
}

u32 noMemory(Call&) { return 250; } // for snapshots

// clang-format off
const Rows rows{
    ct(21,  "MOVE_CONTAINER", changes, {logicalDrive, CT_RES_MOVE_NO_SOURCE}, CT_RES_MOVED, moveContainer),
    ct(25,  "MIRROR_DELAY", changes, {logicalDrive, 1}, CT_RES_ZERO, setMirrorDelay),
    ct(48,  "COPY", reads, {logicalDrive, 16}, CT_RES_COPY_STARTED, done),
    ct(49,  "UNLOCK_CONTAINER", changes, logicalDrive, CT_RES_LOCK_RELEASED, setFlag<flag::locked, false>),
    ct(50,  "LOCK_CONTAINER", changes, logicalDrive, CT_RES_LOCK_TAKEN, setFlag<flag::locked, true>),
    ct(51,  "MAKE_READ_ONLY", changes, logicalDrive, CT_RES_ACCESS_CHANGED, setFlag<flag::readOnly, true>),
    ct(52,  "MAKE_READ_WRITE", changes, logicalDrive, CT_RES_ACCESS_CHANGED, setFlag<flag::readOnly, false>),
    ct(58,  "GET_DELAY", reads, logicalDrive, CT_RES_OK, [](Call& call) { call.w3 = call.ld->info.taskPriority; }),
    ct(59,  "ZERO_CONTAINER_SPACE", changes, {logicalDrive, CT_RES_ERASE_INVALID}, CT_RES_FILE_SYSTEM_ERASED, zeroSpace),
    ct(61,  "SCRUB", changes, {logicalDrive, CT_RES_SCRUB_INVALID}, CT_RES_SCRUB_STARTED, scrub),
    ct(67,  "SCRUB2", changes, {logicalDrive, CT_RES_SCRUB_INVALID}, CT_RES_SCRUB_STARTED, scrub),
    ct(71,  "PROMOTE", reads, {logicalDrive, 188}, CT_RES_PROMOTED, done),
    ct(90,  "READ_DATA", reads, driveSlice, CT_RES_DATA_READ, [](Call& call) { call.data.resize(512); }),
    ct(98,  "ADD_LEVEL", reads, logicalDrive, CT_RES_LEVEL_ADDED, done),
    ct(104, "MAKE_SNAPSHOT", reads, nothing, CT_RES_SNAPSHOT_MADE, noMemory),
    ct(105, "REMOVE_SNAPSHOT", reads, nothing, CT_RES_SNAPSHOT_REMOVED, noMemory),
    ct(106, "WRITE_USER_FLAGS", changes, logicalDrive, CT_RES_USER_FLAGS_WRITTEN, [](Call& call) { call.ld->userFlags = call.p(1); }),
    ct(107, "READ_USER_FLAGS", reads, logicalDrive, CT_RES_USER_FLAGS_READ, [](Call& call) { call.w3 = call.ld->userFlags; }),
    ct(110, "GET_SNAPSHOT_INFO", reads, nothing, CT_RES_SNAPSHOT_INFO_READ, noMemory),
    ct(111, "CACHE_SET", changes, nothing, CT_RES_CACHE_SET, cacheSet),
    ct(112, "CACHE_STAT", reads, nothing, CT_RES_OK, cacheStatistics),
    ct(130, "READ_NAME", reads, logicalDrive, CT_RES_OK, [](Call& call) { call.output(call.ld->info.name); }),
    ct(131, "WRITE_NAME", changes, logicalDrive, CT_RES_OK, writeName),
    ct(132, "TOSS_CACHE", reads, logicalDrive, CT_RES_OK, [](Call& call) { call.w3 = call.p(1); }),
    ct(133, "LOCK_DRAINIO", reads, {logicalDrive, CT_RES_NOT_FOUND}, CT_RES_DRAINED, done),
    ct(134, "CONTAINER_OFFLINE", reads, {logicalDrive, 310}, CT_RES_OFFLINE, done),
    ct(141, "SCRUB_NOFIX", changes, {logicalDrive, CT_RES_SCRUB_INVALID}, CT_RES_SCRUB_STARTED, scrub),
    ct(142, "SCRUB2_NOFIX", changes, {logicalDrive, CT_RES_SCRUB_INVALID}, CT_RES_SCRUB_STARTED, scrub),
    ct(143, "FLUSH", reads, {logicalDrive, CT_RES_NOT_FOUND}, CT_RES_FLUSHED, done),
    ct(220, "GET_SS_MAP_INFO", reads, {logicalDrive, 379}, CT_RES_OK, done),
    ct(227, "GET_BST_INFO", reads, {logicalDrive, 387}, CT_RES_OK, done),
    ct(246, "PM_CONFIGURATION", changes, {logicalDrive, CT_RES_NO_CONTAINER}, CT_RES_OK, powerManagement, 2),
};
// clang-format on

} // namespace
} // namespace uvosim
