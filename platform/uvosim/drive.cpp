// Physical drives: wiped, handed to the host as they are, or kept by the controller.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

template <class Act>
void onDevice(Call& call, Act act) {
    if (auto* d = driveAt(call.c, call.p(0)))
        act(*d);
    else
        call.result = CT_RES_BAD_ARGUMENT;
}

// Dead members keep their place and their address when their drive starts a new life or gives its bay to another one.
void keepLostMembers(Controller& c, const PhyDev& drive) {
    const u32 slice = sliceOf(c, drive);
    auto* lost = hasMembers(c, slice) ? unusedSlice(c) : nullptr;
    if (!lost) return;
    *lost = {};
    lost->presence = PhyDev::lost;
    lost->info.handle = drive.info.handle;
    for (auto& s : c.seg)
        if (s.inUse && !s.leg && s.source == slice) s.source = sliceOf(c, *lost);
}

bool inUse(const Controller& c, u32 slice) {
    return std::ranges::any_of(c.seg, [&](const Segment& s) { return s.inUse && !s.leg && !s.diskOnly && !s.dead && s.source == slice; });
}

void phyDevOperation(Call& call) {
    struct {
        u8 version, operation, zero[2];
        u32 count, slice[256];
    } asked = call.input<decltype(asked)>(), failed{1, asked.operation, {}, 0, {}};
    bool all = asked.count == none;
    if (!all && asked.count > std::size(asked.slice)) return call.refuse(CT_RES_BAD_ARGUMENT);
    bool anyDone = false;
    for (u32 i = 0; i < (all ? driveCount : asked.count); ++i) {
        u32 slice = all ? i : asked.slice[i];
        auto* d = driveOfSlice(call.c, slice);
        bool wipes = asked.operation == 0 || asked.operation == 3, quiesces = asked.operation == 1;
        if (!d && all) continue;
        if (!d || asked.operation > 3 || (wipes && d->failed())) {
            call.result = d ? CT_RES_REFUSED : CT_RES_BAD_ARGUMENT;
            failed.slice[failed.count++] = slice;
            continue;
        }
        if (wipes)
            wipe(call.c, *d, asked.operation == 0);
        else
            d->quiesced = quiesces;
        anyDone = true;
    }
    if (anyDone) {
        configurationChanged(call.c);
        notify(call.c, event::configurationChanged);
    }
    call.output(failed);
}

void writeMbr(Call& call) {
    if (auto* d = driveOfSlice(call.c, call.p(0)))
        wipe(call.c, *d, true);
    else
        call.result = CT_RES_BAD_ARGUMENT;
}

void changeJbod(Call& call, bool make) {
    auto& c = call.c;
    auto* d = driveOfSlice(c, call.p(0));
    const bool allowed = d && d->jbod() != make && !d->failed() && !d->spare() && !inUse(c, call.p(0));
    call.result = !allowed ? CT_RES_BAD_ARGUMENT : make ? CT_RES_JBOD_CREATED : CT_RES_JBOD_DELETED;
    if (!allowed) return;
    wipe(c, *d, make);
    if (make) d->info.bits |= QORIO_PHYDEV_INFO_S::exposed;
    configurationChanged(c);
    notify(c, make ? event::jbodAdded : event::jbodDeleted, {d->info.handle});
}

void readSector(Call& call) {
    onDevice(call, [&](PhyDev& d) { call.output(d.metadata); });
}

void writeSector(Call& call) {
    onDevice(call, [&](PhyDev& d) { std::memcpy(d.metadata, call.fib.payload.data() + 32, sizeof d.metadata); });
}

void setDeviceCache(Call& call) {
    onDevice(call, [&](PhyDev& d) {
        d.info.cacheSetting = call.p(1) ? 3 : 4;
        notify(call.c, event::driveCacheChanged, {d.info.handle});
    });
}

// clang-format off
const Rows rows{
    ct(6,   "WRITE_MBR", changes, writeMbr),
    ct(203, "SET_DEVICE_CACHE_POLICY", changes, setDeviceCache),
    ct(204, "GET_DEVICE_CACHE_POLICY", reads, [](Call& call) { onDevice(call, [&](PhyDev& d) { call.w3 = d.info.cacheSetting == 3; }); }),
    ct(208, "READ_SW_SECTOR", reads, readSector),
    ct(209, "WRITE_SW_SECTOR", changes, writeSector),
    ct(242, "MAKE_JBOD", changes, [](Call& call) { changeJbod(call, true); }),
    ct(243, "REMOVE_JBOD", changes, [](Call& call) { changeJbod(call, false); }),
    ct(251, "PHYDEV_OPERATION", changes, phyDevOperation),
};
// clang-format on

} // namespace

void wipe(Controller& c, PhyDev& d, bool initialise) {
    u32 slice = sliceOf(c, d);
    breakMembersOn(c, slice);
    for (auto& s : c.seg)
        if (s.inUse && !s.leg && s.diskOnly && s.source == slice) s = {};
    dropEntries(c, slice);
    keepLostMembers(c, d);
    for (auto& ld : c.ld) ld.spare[slice] = 0;
    std::ranges::fill(d.metadata, u8{0});
    d.kind = initialise ? PhyDev::initialised : PhyDev::raw;
    d.info.flags[0] = u8((d.info.flags[0] & QORIO_PHYDEV_INFO_S::failed) | (initialise ? QORIO_PHYDEV_INFO_S::initialised : 0));
    d.info.bits &= ~(QORIO_PHYDEV_INFO_S::exposed | QORIO_PHYDEV_INFO_S::inPool);
    c.changed = 1;
}

} // namespace uvosim
