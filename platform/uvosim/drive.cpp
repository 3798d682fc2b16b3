// Physical drives: wiped, handed to the host as they are, or kept by the controller.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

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

u32 phyDevOperation(Call& call) {
    enum Operation : u8 { initialise, protect, unprotect, uninitialise };
    struct {
        u8 version, operation, zero[2];
        u32 count, slice[256];
    } asked = call.input<decltype(asked)>(), failed{1, asked.operation, {}, 0, {}};
    auto& c = call.c;
    const bool all = asked.count == none, wipes = asked.operation == initialise || asked.operation == uninitialise;
    if (asked.operation > uninitialise || (!all && asked.count > std::size(asked.slice))) return CT_RES_BAD_ARGUMENT;
    const u32 count = all ? driveCount : asked.count;
    u32 result = call.good;
    for (u32 i = 0; i < count; ++i) {
        const u32 slice = all ? i : asked.slice[i];
        auto* d = driveOfSlice(c, slice);
        if (!d && all) continue;
        if (!d || (wipes && (d->failed() || isBusy(c, *d)))) {
            result = d ? CT_RES_REFUSED : CT_RES_BAD_ARGUMENT;
            failed.slice[failed.count++] = slice;
        } else if (wipes) {
            wipe(c, *d, asked.operation == initialise);
        } else {
            d->quiesced = asked.operation == protect;
        }
    }
    if (failed.count < count) {
        configurationChanged(c);
        notify(c, event::configurationChanged);
    }
    call.output(failed);
    return result;
}

u32 writeMbr(Call& call) {
    if (call.drive->failed() || isBusy(call.c, *call.drive)) return CT_RES_REFUSED;
    wipe(call.c, *call.drive, true);
    return call.good;
}

u32 changeJbod(Call& call, bool make) {
    auto& c = call.c;
    auto& d = *call.drive;
    if (d.jbod() == make || d.failed() || isBusy(c, d) || isMember(c, d) || isSpare(c, d)) return CT_RES_BAD_ARGUMENT;
    wipe(c, d, make);
    if (make) d.info.bits |= QORIO_PHYDEV_INFO_S::exposed;
    configurationChanged(c);
    notify(c, make ? event::jbodAdded : event::jbodDeleted, {d.info.handle});
    return call.good;
}

void writeSector(Call& call) { std::memcpy(call.drive->metadata, call.fib.payload.data() + 32, sizeof call.drive->metadata); }

void setDeviceCache(Call& call) {
    call.drive->info.cacheSetting = call.p(1) ? 3 : 4;
    notify(call.c, event::driveCacheChanged, {call.drive->info.handle});
}

// clang-format off
const Rows rows{
    ct(6,   "WRITE_MBR", changes, driveSlice, CT_RES_OK, writeMbr),
    ct(203, "SET_DEVICE_CACHE_POLICY", changes, soundDrive, CT_RES_OK, setDeviceCache),
    ct(204, "GET_DEVICE_CACHE_POLICY", reads, physicalDrive, CT_RES_OK, [](Call& call) { call.w3 = call.drive->info.cacheSetting == 3; }),
    ct(208, "READ_SW_SECTOR", reads, soundDrive, CT_RES_OK, [](Call& call) { call.output(call.drive->metadata); }),
    ct(209, "WRITE_SW_SECTOR", changes, soundDrive, CT_RES_OK, writeSector),
    ct(242, "MAKE_JBOD", changes, driveSlice, CT_RES_JBOD_CREATED, [](Call& call) { return changeJbod(call, true); }),
    ct(243, "REMOVE_JBOD", changes, driveSlice, CT_RES_JBOD_DELETED, [](Call& call) { return changeJbod(call, false); }),
    ct(251, "PHYDEV_OPERATION", changes, nothing, CT_RES_OK, phyDevOperation),
};
// clang-format on

} // namespace

bool isBusy(Controller& c, const PhyDev& d) { return d.pooled() || jobOn(c, physical, d.info.handle); }

bool isMember(const Controller& c, const PhyDev& d) {
    return std::ranges::any_of(c.seg,
                               [&](const Segment& s) { return s.inUse && !s.leg && !s.diskOnly && !s.dead && s.source == sliceOf(c, d); });
}

bool isSpare(const Controller& c, const PhyDev& d) {
    return d.spare() || std::ranges::any_of(c.ld, [&](const LogDev& ld) { return ld.spare[sliceOf(c, d)] != 0; });
}

bool takesMembers(Controller& c, const PhyDev& d) {
    const auto reshapesOntoIt = [&](const Morph& to) { return std::count(to.slice, to.slice + to.count, sliceOf(c, d)) != 0; };
    return d.sound() && d.kind == PhyDev::initialised && !d.spare() && !d.pooled() && std::ranges::none_of(c.morph, reshapesOntoIt);
}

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
