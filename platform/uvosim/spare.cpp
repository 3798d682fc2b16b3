// Spares, and the table in which the controller remembers where members and spares were.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Answers the commands that assign, clear and list spares, and those that read or prune the table
// of members and spares. A spare is marked in one of two places: by slice in the logical drive
// that owns it, or as a bit in the drive's own flags when it is global. spareOwner picks the place
// from the first parameter, and assigning, clearing and listing go on from there. The global bit
// can outlast the drive's presence, which is how the table shows a spare as missing.
constexpr u32 olderGlobalSpares = 99;

// Whose spares a request means: those of a logical drive, or null for the global ones; false when there is no such drive.
bool spareOwner(Call& call, LogDev*& owner) {
    owner = nullptr;
    if (call.p(0) == globalSpares || call.p(0) == olderGlobalSpares) return true;
    owner = logDev(call.c, call.p(0));
    return owner != nullptr;
}

u32 assignSpare(Call& call) {
    auto& c = call.c;
    LogDev* owner;
    auto* d = driveOfSlice(c, call.p(1));
    // spareOwner comes first because it sets owner, which is read further down. Being a spare
    // already is no obstacle, so one drive can be marked for several logical drives.
    if (!spareOwner(call, owner) || !d || d->jbod() || d->kind != PhyDev::initialised || !d->sound() || isBusy(c, *d) || isMember(c, *d))
        return CT_RES_BAD_ARGUMENT;
    if (owner)
        owner->spare[call.p(1)] = 1;
    else
        d->info.flags[0] |= QORIO_PHYDEV_INFO_S::globalSpare;
    configurationChanged(c);
    // The second word tells the kind: 2 for a spare of one logical drive, 1 for a global one, and
    // 0 in clearSpare.
    notify(c, event::spareChanged, {d->info.handle, owner ? 2U : 1U, owner ? numberOf(c, *owner) : globalSpares});
    return call.good;
}

u32 clearSpare(Call& call) {
    auto& c = call.c;
    LogDev* owner;
    auto* d = driveOfSlice(c, call.p(1));
    if (!spareOwner(call, owner) || !d || !(owner ? owner->spare[call.p(1)] : d->spare())) return CT_RES_BAD_ARGUMENT;
    if (owner)
        owner->spare[call.p(1)] = 0;
    else
        d->info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::globalSpare);
    configurationChanged(c);
    notify(c, event::spareChanged, {d->info.handle, 0, owner ? numberOf(c, *owner) : globalSpares});
    return call.good;
}

u32 failoverData(Call& call) {
    LogDev* owner;
    if (!spareOwner(call, owner)) return CT_RES_BAD_ARGUMENT;
    FailoverData list{};
    // The check for presence belongs to the global branch alone, since && binds closer than the
    // conditional. A logical drive's spare is listed even when its drive is away.
    for (u32 slice = 0; slice < driveCount && list.count < std::size(list.slice); ++slice)
        if (owner ? owner->spare[slice] : call.c.drive[slice].spare() && call.c.drive[slice].here()) list.slice[list.count++] = i32(slice);
    call.output(list);
    return call.good;
}

// Each logical drive with its members, leg by leg; then the global spares, whose id is their slice.
void ppiEntries(Call& call) {
    auto& c = call.c;
    std::vector<RIR_PPI_ENTRY> table;
    const auto addDrive = [&](u32 id, const PhyDev& d, u8 type) {
        table.push_back({0, id, d.info.handle, 1, u8(d.here() ? type : type | RIR_PPI_ENTRY::missing), 0});
    };
    for (u32 n = 0; n < logDevCount; ++n) {
        if (!c.ld[n].use || c.ld[n].top != none) continue;
        // An index, not a reference, because push_back can move the rows. The size counts the head
        // row too: with head 0 and four members the table has 5 rows, so groupSize is 5 - 0 = 5.
        const std::size_t head = table.size();
        table.push_back({0, c.ld[n].info.uid, RIR_PPI_ENTRY::noDevice, 0, RIR_PPI_ENTRY::array, 0});
        for (const auto* s : membersOnDrives(c, n)) addDrive(none, c.drive[s->source], RIR_PPI_ENTRY::member);
        table[head].groupSize = u8(table.size() - head);
    }
    for (const auto& d : c.drive)
        if (d.spare()) addDrive(sliceOf(c, d), d, RIR_PPI_ENTRY::hotSpare);
    call.output(u32(table.size()));
    for (const auto& entry : table) call.output(entry);
}

u32 deletePpiBundle(Call& call) {
    // Looked up by index because driveOfSlice finds present drives, and this command is for spares
    // that are away.
    auto* d = call.p(0) < driveCount ? &call.c.drive[call.p(0)] : nullptr;
    if (!d || !d->spare() || d->here()) return CT_RES_BAD_ARGUMENT;
    d->info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::globalSpare);
    return call.good;
}

void clearPpiTable(Call& call) {
    for (auto& d : call.c.drive)
        if (!d.here()) d.info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::globalSpare);
}

const Rows rows{
    ct(41, "ASSIGN_FAILOVER", changes, nothing, CT_RES_FAILOVER_CHANGED, assignSpare),
    ct(42, "CLEAR_FAILOVER", changes, nothing, CT_RES_FAILOVER_CHANGED, clearSpare),
    ct(43, "GET_FAILOVER_DATA", reads, nothing, CT_RES_FAILOVER_READ, failoverData),
    ct(168, "SET_FAILOVER_OPTION", changes, nothing, CT_RES_OK, [](Call& call) { call.c.autoFailover = call.p(0) != 0; }),
    ct(169, "GET_FAILOVER_OPTION", reads, nothing, CT_RES_OK, [](Call& call) { call.w3 = call.c.autoFailover; }),
    ct(196, "GET_PPI_ENTRIES", reads, nothing, CT_RES_OK, ppiEntries),
    ct(197, "DELETE_PPI_BUNDLE", changes, nothing, CT_RES_OK, deletePpiBundle),
    ct(202, "CLEAR_PPI_TABLE", changes, nothing, CT_RES_OK, clearPpiTable),
};

} // namespace
} // namespace uvosim
