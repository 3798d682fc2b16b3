// Commands on a logical drive as it is: its number, name, flags, caches and tasks.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// The logical drive that parameter 0 names by number or UID: `act` changes it, then the result is `good`.
template <class Act>
void onDrive(Call& call, u32 good, u32 missing, Act act) {
    if (auto* ld = logDev(call.c, call.p(0))) {
        call.result = good;
        act(*ld);
    } else {
        call.result = missing;
    }
}

void setFlag(Call& call, u32 good, u32 flag, bool on) {
    onDrive(call, good, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) {
        ld.info.flags1 = on ? ld.info.flags1 | flag : ld.info.flags1 & ~flag;
        tellChange(call.c, numberOf(call.c, ld));
    });
}

constexpr u32 readOnly = 1 << 0, locked = 1 << 1;

void mirrorDelay(Call& call) {
    if (call.p(1) > 100)
        call.result = CT_RES_BAD_ARGUMENT;
    else
        onDrive(call, 0, 1, [&](LogDev& ld) { ld.info.taskPriority = call.p(1); });
}

void zeroSpace(Call& call) {
    bool whole = call.p(1) == none;
    onDrive(call, whole ? CT_RES_CLEAR_STARTED : CT_RES_FILE_SYSTEM_ERASED, whole ? CT_RES_CLEAR_NO_MEMORY : CT_RES_ERASE_INVALID,
            [&](LogDev& ld) {
                if (whole && !startJob(call.c, job::zeroing, numberOf(call.c, ld))) call.result = CT_RES_CLEAR_NO_MEMORY;
            });
}

void writeName(Call& call) {
    onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) {
        std::memcpy(ld.info.name, call.fib.payload.data() + 32, sizeof ld.info.name);
        tellChange(call.c, numberOf(call.c, ld));
    });
}

void readName(Call& call) {
    onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) { call.output(ld.info.name); });
}

void moveContainer(Call& call) {
    auto& c = call.c;
    u32 from = call.p(0), to = call.p(1);
    auto* ld = logDevOfNumber(c, from);
    call.result = !ld || ld->top != none              ? CT_RES_MOVE_NO_SOURCE
                  : to >= logDevCount || c.ld[to].use ? CT_RES_MOVE_INVALID
                  : ld->info.flags1 & locked          ? CT_RES_LOCKED
                                                      : CT_RES_MOVED;
    if (call.result != CT_RES_MOVED) return;
    c.ld[to] = *ld;
    c.ld[to].open = c.ld[to].deleted = 0;
    *ld = {};
    for (auto& leg : c.ld)
        if (leg.use && leg.top == from) leg.top = to;
    for (auto& s : c.seg)
        if (s.inUse && s.number == from) s.number = to;
    for (auto& job : c.job)
        if (!job.onDevice() && job.object == from) job.object = to;
    tellChange(c, to);
}

void scrub(Call& call) {
    auto& c = call.c;
    onDrive(call, CT_RES_SCRUB_STARTED, CT_RES_SCRUB_INVALID, [&](LogDev& ld) {
        u32 number = numberOf(c, ld), job = buildJob(ld.info.raidType);
        if (!job)
            call.result = CT_RES_SCRUB_INVALID;
        else if (jobOn(c, logical, number) || ld.offline())
            call.result = CT_RES_SCRUB_WRONG_STATE;
        else if (!startJob(c, job, number))
            call.result = CT_RES_SCRUB_NO_MEMORY;
    });
}

void cacheSet(Call& call) {
    auto& c = call.c;
    auto asked = call.input<std::array<u32, 3>>();
    call.result = logDevOfNumber(c, asked[0]) ? CT_RES_CACHE_SET : CT_RES_BAD_ARGUMENT;
    if (call.result != CT_RES_CACHE_SET) return;
    for (auto* ld : withLegs(c, asked[0])) {
        ld->info.readCacheSetting = asked[1];
        ld->info.writeCacheSetting = asked[2];
    }
    tellChange(c, asked[0]);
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
    auto* ld = logDevOfNumber(call.c, call.p(1));
    if (!ld) return call.refuse(CT_RES_NO_CONTAINER);
    constexpr u32 known = 2, spinning = 1;
    const u32 words[] = {asked[1] | known, asked[2], asked[3], asked[4], spinning};
    ld->info.power = std::bit_cast<QORIO_POWER_MANAGEMENT_S>(words);
    notify(call.c, event::powerChanged, {call.p(1)});
}

// Commands that change nothing: Good for a logical drive that exists, else Missing.
template <u32 Good, u32 Missing>
void answerOnly(Call& call) {
    onDrive(call, Good, Missing, [](LogDev&) {});
}

template <u32 Result, u32 Length = 0>
void constant(Call& call) {
    call.result = Result;
    call.data.resize(Length);
}

// clang-format off
const Rows rows{
    ct(21,  "MOVE_CONTAINER", changes, moveContainer),
    ct(25,  "MIRROR_DELAY", changes, mirrorDelay),
    ct(48,  "COPY", reads, answerOnly<CT_RES_COPY_STARTED, 16>),
    ct(49,  "UNLOCK_CONTAINER", changes, [](Call& call) { setFlag(call, 13, locked, false); }),
    ct(50,  "LOCK_CONTAINER", changes, [](Call& call) { setFlag(call, 11, locked, true); }),
    ct(51,  "MAKE_READ_ONLY", changes, [](Call& call) { setFlag(call, 141, readOnly, true); }),
    ct(52,  "MAKE_READ_WRITE", changes, [](Call& call) { setFlag(call, 141, readOnly, false); }),
    ct(58,  "GET_DELAY", reads, [](Call& call) { onDrive(call, CT_RES_OK, CT_RES_BAD_ARGUMENT, [&](LogDev& ld) { call.w3 = ld.info.taskPriority; }); }),
    ct(59,  "ZERO_CONTAINER_SPACE", changes, zeroSpace),
    ct(61,  "SCRUB", changes, scrub),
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
    ct(220, "GET_SS_MAP_INFO", reads, constant<CT_RES_OK, 384>),
    ct(227, "GET_BST_INFO", reads, constant<CT_RES_OK, 8>),
    ct(246, "PM_CONFIGURATION", changes, powerManagement),
};
// clang-format on

} // namespace
} // namespace uvosim
