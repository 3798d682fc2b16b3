// The device layer (battery, flash, resets) and the enclosures with their SES pages.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 refusedCommand = 5, unknownCommand = 10004;

// ---- Device layer: data from payload byte 20 on ----

constexpr u32 deviceData = 20;

// Bytes that no program interprets: byte k is k.
void filler(Call& call, u32 length) {
    for (u32 k = 0; k < length; ++k) call.data.push_back(u8(k));
}

template <u32 Length>
void batteryRecord(Call& call) {
    if (!call.c.battery)
        call.status = unknownCommand;
    else
        filler(call, Length);
}

void batteryStatus(Call& call) {
    if (!call.c.battery) {
        call.status = unknownCommand;
        return;
    }
    call.output(std::array<u8, 8>{1});
    call.output(std::array<u16, 8>{2981, 4100, 0, 2000, 1900, 1800, 0, 0x07FF});
}

void deviceCapacity(Call& call) {
    const auto* d = driveAt(call.c, call.word(3));
    if (d)
        call.output(std::array<u32, 6>{u32(std::min<u64>(u64{d->info.blocks}, none))});
    else
        call.status = refusedCommand;
}

void resetAdapter(Call& call) {
    auto& c = call.c;
    c.runningBuild = c.adapter.firmware[1];
    for (auto& job : c.job)
        if (job.alive()) breakOff(c, job);
    u32 inRaid = 0;
    std::memcpy(&inRaid, c.property.bytes + 232, sizeof inRaid);
    for (u32 connector = 0; connector < 8; ++connector) {
        u32 was = inRaid >> 4 * connector & 0xF, will = c.lanesWanted >> 4 * connector & 0xF;
        if (was != will) notify(c, 60, {connector | was << 8 | will << 16});
    }
    std::memcpy(c.property.bytes + 232, &c.lanesWanted, 4);
    std::memset(c.property.bytes + 244, 0, 4); // nothing is in transit any more
}

// The block of a flash command: {first, second, operation, 224 bytes}; it goes back with the data changed.
struct FlashBlock {
    u32 first, second, operation;
    u8 bytes[224];
};

void flash(Call& call) {
    auto& c = call.c;
    auto block = call.input<FlashBlock>(deviceData);
    u32 count = std::min<u32>(block.second, sizeof block.bytes);
    auto fits = [&](u32 length) { return block.first <= length && count <= length - block.first; };
    switch (block.operation) {
        case 17:
            block.first = 0xF0F0 | 0x0012 << 16; // vendor and device
            block.second = 0xF0F0 | 0x0001 << 16;
            break;
        case 0x1205A:
        case 0x1206D:
        case 0x12: {
            auto& area = c.flash[c.flashArea = block.operation == 0x1206D];
            if (block.second > sizeof area.data)
                call.status = refusedCommand;
            else
                area.length = block.second;
            break;
        }
        case 0x12033:
            if (fits(c.flash[c.flashArea].length))
                std::memcpy(c.flash[c.flashArea].data + block.first, block.bytes, count);
            else
                call.status = refusedCommand;
            break;
        case 0x12066:
            c.adapter.firmware[1] = c.runningBuild + 1;
            break;
        case 0x12078:
        case 0x120C8: {
            const auto& area = c.flash[block.operation == 0x120C8];
            if (fits(sizeof area.data)) std::memcpy(block.bytes, area.data + block.first, count);
            break;
        }
        default:
            call.status = refusedCommand;
    }
    if (call.status) block.first = 9;
    call.output(block);
}

constexpr Row device(u32 control, const char* name, Effect effect, void (*answer)(Call&)) {
    return {500, 3, control, name, effect, answer};
}

// ---- Enclosures ----

enum EnclosureStatus : u32 { noEnclosure = 16, badParameter = 20 };

PhyDev* enclosureOf(Controller& c, u32 number) {
    for (auto* d : enclosures(c))
        if (d->info.enclosure == number) return d;
    return nullptr;
}

// The enclosure that parameter 1 names.
PhyDev* asked(Call& call) {
    auto* enclosure = enclosureOf(call.c, call.word(2));
    if (!enclosure) call.status = noEnclosure;
    return enclosure;
}

void enclosureCount(Call& call) { call.output(u32(enclosures(call.c).size())); }

// Parameter 1 counts the enclosures that are here, whatever their numbers.
void enclosurePlace(Call& call) {
    const auto here = enclosures(call.c);
    if (call.word(2) >= here.size()) {
        call.status = noEnclosure;
        return;
    }
    const auto& info = here[call.word(2)]->info;
    call.result = info.enclosure;
    call.w3 = info.bus;
    call.w4 = info.target;
    call.w5 = 0;
    call.w6 = info.deviceType;
}

void slotOfDevice(Call& call) {
    if (const auto* d = driveAt(call.c, call.word(2))) {
        call.result = d->info.enclosure;
        call.w3 = d->info.slot;
    } else {
        call.status = badParameter;
    }
}

constexpr u32 fans = 2, supplies = 2;

// The record of an enclosure, of which configuration and status are the two halves.
std::array<u8, 1076> enclosureRecord(Call& call, const PhyDev& enclosure) {
    std::array<u8, 1076> bytes{};
    auto put32 = [&](u32 offset, u32 value) {
        if (offset + 4 <= bytes.size()) std::memcpy(bytes.data() + offset, &value, 4);
    };
    u32 slots = slotsOf(call.c, enclosure.info.enclosure);
    put32(4, enclosure.info.enclosure);
    put32(12, fans);
    put32(16, supplies);
    put32(20, slots);
    put32(28, 1); // temperature sensors
    for (u32 i = 0; i < fans; ++i) bytes[204 + i] = bytes[220 + i] = 1;
    bytes[252] = 30;
    for (u32 slot = 0; slot < slots; ++slot) {
        const auto* d = driveInSlot(call.c, enclosure.info.enclosure, slot);
        put32(288 + 44 * slot, d ? u32{d->info.target} : none);
        put32(1020 + 4 * slot, (d ? 1U : 0U) << 24);
    }
    return bytes;
}

void enclosureHalf(Call& call, u32 start, u32 length) {
    if (const auto* enclosure = asked(call)) {
        auto record = enclosureRecord(call, *enclosure);
        call.data.assign(record.begin() + start, record.begin() + start + length);
    }
}

// SES pages. The elements stand in this order, the array device slots first.
struct ElementType {
    u8 type;
    const char* text;
};
constexpr ElementType elementTypes[] = {{0x17, "Slot"}, {0x03, "Fan"}, {0x02, "Power supply"}, {0x04, "Temperature"}, {0x0E, "Enclosure"}};

u32 elementCount(Call& call, const PhyDev& enclosure, const ElementType& type) {
    return type.type == 0x17 ? slotsOf(call.c, enclosure.info.enclosure) : type.type == 0x03 ? fans : type.type == 0x02 ? supplies : 1;
}

struct Page {
    std::vector<u8> bytes;

    void add(std::initializer_list<u32> values) {
        for (u32 value : values) bytes.push_back(u8(value));
    }
    void text(const char* words, u32 width) {
        for (u32 i = 0; i < width; ++i) bytes.push_back(u8(*words ? *words++ : ' '));
    }
    void address(const u8 (&sas)[8]) { bytes.insert(bytes.end(), sas, sas + 8); }
};

void configurationPage(Call& call, const PhyDev& e, Page& page) {
    page.add({0x11, 0, std::size(elementTypes), 36});
    page.address(e.info.sasAddress[0]);
    page.text("SIMULATE", 8);
    page.text("Enclosure", 16);
    page.text("0102", 4);
    for (const auto& type : elementTypes) page.add({type.type, elementCount(call, e, type), 0, u32(std::strlen(type.text))});
    for (const auto& type : elementTypes) page.text(type.text, u32(std::strlen(type.text)));
}

void statusPage(Call& call, const PhyDev& e, Page& page) {
    constexpr u32 good = 1, notInstalled = 5;
    for (const auto& type : elementTypes) {
        page.add({0, 0, 0, 0});
        for (u32 i = 0; i < elementCount(call, e, type); ++i) {
            const auto* d = type.type == 0x17 ? driveInSlot(call.c, e.info.enclosure, i) : &e;
            bool blinks = d && d->blinks && (type.type == 0x17 || type.type == 0x0E);
            if (type.type == 0x0E)
                page.add({good, blinks ? 0x80U : 0, 0, 0});
            else if (type.type == 0x04)
                page.add({good, 0, 30 + 20, 0});
            else
                page.add({d ? good : notInstalled, 0, blinks ? 2U : 0, 0});
        }
    }
}

void descriptorPage(Call& call, const PhyDev& e, Page& page) {
    for (const auto& type : elementTypes) {
        page.add({0, 0, 0, 0});
        for (u32 i = 0; i < elementCount(call, e, type); ++i) {
            auto text = type.text + (" " + std::to_string(i));
            page.add({0, 0, 0, u32(text.size())});
            page.text(text.c_str(), u32(text.size()));
        }
    }
}

void additionalPage(Call& call, const PhyDev& e, Page& page) {
    for (u32 slot = 0; slot < slotsOf(call.c, e.info.enclosure); ++slot) {
        const auto* d = driveInSlot(call.c, e.info.enclosure, slot);
        u32 phys = d != nullptr;
        page.add({0x16U | (d ? 0 : 0x80U), 6 + 28 * phys, 0, slot, phys, 0, 0, slot});
        if (d) {
            page.add({0x10, 0, 0, 8});
            page.address(e.info.sasAddress[0]);
            page.address(d->info.sasAddress[0]);
            page.add({0, 0, 0, 0, 0, 0, 0, 0});
        }
    }
}

void readSesPage(Call& call) {
    const auto* e = asked(call);
    if (!e) return;
    Page page;
    u32 code = call.word(3);
    page.add({code, 0, 0, 0});
    if (code) page.add({0, 0, 0, 1}); // generation
    switch (code) {
        case 0:
            page.add({0, 1, 2, 7, 10});
            break;
        case 1:
            configurationPage(call, *e, page);
            break;
        case 2:
            statusPage(call, *e, page);
            break;
        case 7:
            descriptorPage(call, *e, page);
            break;
        case 10:
            additionalPage(call, *e, page);
            break;
        default:
            call.status = badParameter;
            return;
    }
    u32 length = u32(page.bytes.size()) - 4;
    page.bytes[2] = u8(length >> 8);
    page.bytes[3] = u8(length);
    call.data = std::move(page.bytes);
}

// Of an enclosure control page only the requests to identify a slot or the enclosure mean anything.
void writeSesPage(Call& call) {
    auto* e = asked(call);
    if (!e) return;
    auto page = std::span(call.fib.payload).subspan(32, call.sent - 64);
    if (call.word(3) != 2 || page[0] != 2) {
        call.status = badParameter;
        return;
    }
    std::size_t at = 8;
    for (const auto& type : elementTypes) {
        at += 4;
        for (u32 i = 0; i < elementCount(call, *e, type) && at + 4 <= page.size(); ++i, at += 4) {
            auto* d = type.type == 0x17 ? driveInSlot(call.c, e->info.enclosure, i) : type.type == 0x0E ? e : nullptr;
            if (d && page[at] & 0x80) d->blinks = type.type == 0x17 ? (page[at + 2] & 2) != 0 : (page[at + 1] & 0x80) != 0;
        }
    }
}

void blinkEnclosure(Call& call, bool on) {
    if (auto* e = asked(call)) e->blinks = on;
}

void blinkSlot(Call& call, bool on) {
    if (!asked(call)) return;
    if (auto* d = driveInSlot(call.c, call.word(2), call.word(3)))
        d->blinks = on;
    else
        call.status = badParameter;
}

constexpr Row enclosure(u32 command, u32 sub, const char* name, Effect effect, void (*answer)(Call&)) {
    return {500, 12, command << 16 | sub, name, effect, answer};
}

// clang-format off
const Rows rows{
    device(6, "GetDeviceCapacity", reads, deviceCapacity),
    device(9, "GetBusInfo", reads, [](Call& call) { call.output(std::array<u32, 8>{0, 2, 255}); }),
    device(21, "ResetAdapter", changes, resetAdapter),
    device(22, "ResetBus", reads, [](Call&) {}),
    device(82, "Flash", changes, flash),
    device(0x30000, "BatteryStatus", reads, batteryStatus),
    device(0xA0000, "BatteryNextRecondition", reads, batteryRecord<4>),
    device(0x700000, "BatteryExtended", reads, batteryRecord<56>),
    device(0x500000, "BatteryRecord", reads, batteryRecord<24>),
    device(0x80000, "BatteryWord", reads, batteryRecord<2>),
    device(0x100, "BatteryFlags", reads, batteryRecord<2>),
    device(0xF0000, "NewBattery", reads, batteryRecord<0>),
    enclosure(1, 0, "GetEmpCount", reads, enclosureCount),
    enclosure(7, 0, "GetEmpInfo", reads, enclosurePlace),
    enclosure(9, 0, "GetDeviceLocation", reads, slotOfDevice),
    enclosure(2, 0x240, "EnclosureConfiguration", reads, [](Call& call) { enclosureHalf(call, 0, 168); }),
    enclosure(2, 0x280, "EnclosureStatus", reads, [](Call& call) { enclosureHalf(call, 168, 908); }),
    enclosure(2, 0x285, "IdentifyOn", changes, [](Call& call) { blinkEnclosure(call, true); }),
    enclosure(2, 0x286, "IdentifyOff", changes, [](Call& call) { blinkEnclosure(call, false); }),
    enclosure(2, 0x100, "AlarmSound", reads, [](Call& call) { asked(call); }),
    enclosure(2, 0x101, "AlarmSilence", reads, [](Call& call) { asked(call); }),
    enclosure(3, 0x402, "SlotBlinkOn", changes, [](Call& call) { blinkSlot(call, true); }),
    enclosure(3, 0x403, "SlotBlinkOff", changes, [](Call& call) { blinkSlot(call, false); }),
    enclosure(100, 0x2002, "ReadSesPage", reads, readSesPage),
    enclosure(100, 0x2000, "WriteSesPage", changes, writeSesPage),
};
// clang-format on

} // namespace

std::vector<PhyDev*> enclosures(Controller& c) {
    std::vector<PhyDev*> list;
    for (auto& d : c.drive)
        if (d.here() && d.enclosure()) list.push_back(&d);
    return list;
}

PhyDev* driveInSlot(Controller& c, u32 enclosure, u32 slot) {
    for (auto& d : c.drive)
        if (d.here() && !d.enclosure() && d.info.enclosure == enclosure && d.info.slot == slot) return &d;
    return nullptr;
}

u32 slotsOf(const Controller& c, u32 enclosure) {
    u32 last = 0;
    for (const auto& d : c.drive)
        if (d.presence != PhyDev::never && !d.enclosure() && d.info.enclosure == enclosure) last = std::max<u32>(last, d.info.slot);
    return (last / 8 + 1) * 8;
}

} // namespace uvosim
