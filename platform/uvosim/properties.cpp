// The controller's properties: read whole, written one at a time.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Serves the controller's property record: reading hands out a copy with two bytes replaced,
// writing changes one property. setProperty first checks each row of the property for its range
// and against the controller's state, and writes after the last check, so a refused value changes
// nothing. The outcome travels back in the record that came in.
enum PropertyResult : u32 {
    accepted = 0,
    badMode = 285,
    cachePreserved = 433,
    cacheDriveExists = 434,
    unknownProperty = 440,
    outOfRange = 441
};

u32 refusal(const Controller& c, u32 property, u32 value) {
    switch (property) {
        case 25:
            return 0x4014B >> value & 1 ? accepted : badMode; // 0, 1, 3, 6, 8, 18
        case 129:
            return anyPreserved(c) ? cachePreserved : c.ld[hostVisible].use == LogDev::used ? cacheDriveExists : accepted;
        case 133:
            // The record itself lists the allowed modes as bits: with 0x20000809 value 3 passes
            // and 4 does not.
            return anyPreserved(c) ? cachePreserved : c.property.value(248, 4) >> value & 1 ? accepted : outOfRange;
        case 137:
            return value == 6 || value == 12 ? accepted : outOfRange;
        default:
            return accepted;
    }
}

u32 setProperty(Controller& c, const QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record) {
    u32 property = record.property();
    auto rows = rowsOf(property);
    if (rows.empty() || !c.property.valid(property)) return unknownProperty;
    for (const auto& row : rows) {
        u32 value = record.value(row.offset, row.width);
        // A masked row is compared as a plain number: 0x20 under mask 0x30 gives 2.
        if (row.mask != 0xFF) value = (value & row.mask) >> std::countr_zero(row.mask);
        if (value < row.least || value > row.most) return outOfRange;
        if (u32 no = refusal(c, property, value)) return no;
    }
    // An action rather than a value: nothing is stored in the record.
    if (property == 131) {
        c.countersCleared = 1;
        notify(c, event::countersCleared);
        return accepted;
    }
    if (property == 147) {
        u32 present = c.property.value(232, 4);
        c.lanesWanted = record.value(232, 4);
        // Marks the lanes that differ: wanted 0xFF0F against present 0xFFFF gives 0x00F0.
        u32 transit = c.lanesWanted ^ present;
        std::memcpy(c.property.bytes + 244, &transit, sizeof transit);
        return accepted;
    }
    for (const auto& row : rows)
        for (u32 i = row.offset; i < u32{row.offset} + row.width; ++i)
            c.property.bytes[i] = u8((c.property.bytes[i] & ~row.mask) | (record.bytes[i] & row.mask));
    // Both follow-ups test the byte just stored, so they must stay behind the loop.
    if (property == 139 && !c.property.bytes[214])
        for (auto& ld : c.ld) setTessel(ld, ld.info.flags1 & flag::ssdReading, false, none);
    if (property == 140 && c.property.bytes[215] && logDev(c, hostVisible) && !jobOn(c, logical, hostVisible))
        startJob(c, job::ssdCacheCheck, hostVisible);
    return accepted;
}

void setDynamicProperties(Call& call) {
    auto record = call.input<QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE>(0);
    // Word 0 is 0 even for a refusal; the property's own result goes to byte 40.
    u32 words[] = {0, setProperty(call.c, record)};
    std::memcpy(record.bytes, &words[0], 4);
    std::memcpy(record.bytes + 40, &words[1], 4);
    call.output(record);
}

void dynamicProperties(Call& call) {
    auto record = call.c.property;
    record.bytes[253] = call.c.rescanUntil != 0;
    record.bytes[0] = 0;
    call.output(record);
}

const Rows rows{
    {500, 25, anyCommand, "GetDynAdapProps", reads, nothing, 0, dynamicProperties},
    {500, 26, anyCommand, "SetDynAdapProps", changes, nothing, 0, setDynamicProperties},
};

} // namespace
} // namespace uvosim
