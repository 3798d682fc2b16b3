// The SSD cache: its drives, and which logical drives it serves.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

void pool(Call& call) {
    auto& c = call.c;
    auto list = call.input<PoolDriveList>();
    bool add = call.p(0) == 1;
    if (c.supported & 0x20000) return call.refuse(CT_RES_REFUSED);
    for (auto& d : c.drive) {
        auto end = list.slice + std::min<u32>(list.count, std::size(list.slice));
        if (d.here() && ((!add && !list.count) || std::find(list.slice, end, sliceOf(c, d)) != end))
            d.info.bits = add ? d.info.bits | QORIO_PHYDEV_INFO_S::inPool : d.info.bits & ~QORIO_PHYDEV_INFO_S::inPool;
    }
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
        case 11:
            call.result = CT_RES_CLEAN; // nothing is ever left unwritten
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
            if (cacheDrive) startJob(c, job::ssdCacheCheck, hostVisible);
            return;
        default:
            call.result = CT_RES_BAD_ARGUMENT;
    }
}

const Rows rows{
    ct(254, "ITP_SUPPORT_RRC_POOL", changes, ssdCache),
};

} // namespace

// Read caching is bits 13 and 14 of flags1, write caching 15 and 16; a policy above 4 leaves the present one.
void setTessel(LogDev& ld, bool read, bool write, u32 policy) {
    constexpr u32 policyBit[] = {0, 1 << 17, 1 << 19, 1 << 18, 1 << 20}, policyBits = 0xF << 17;
    u32 flags = ld.info.flags1 & ~(0xFU << 13);
    if (policy < std::size(policyBit)) flags = (flags & ~policyBits) | policyBit[policy];
    ld.info.flags1 = flags | (read ? 3U << 13 : 0) | (write ? 3U << 15 : 0);
}

} // namespace uvosim
