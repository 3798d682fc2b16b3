// The enclosures, with their SES pages.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

enum EnclosureStatus : u32 { noEnclosure = 16, badParameter = 20 };

// Parameter 1 counts the enclosures that are here, whatever their numbers.
u32 enclosurePlace(Call& call) {
    const auto here = enclosures(call.c);
    if (call.word(2) >= here.size()) return noEnclosure;
    const auto& info = here[call.word(2)]->info;
    call.w2 = info.enclosure;
    call.w3 = info.bus;
    call.w4 = info.target;
    call.w5 = 0;
    call.w6 = info.deviceType;
    return call.good;
}

void slotOfDevice(Call& call) {
    call.w2 = call.drive->info.enclosure;
    call.w3 = call.drive->info.slot;
}

constexpr u32 fans = 2, supplies = 2;

// The record of an enclosure. Configuration and status are its two parts, each after a word that the reader keeps for itself.
std::array<u8, 1084> enclosureRecord(Call& call, const PhyDev& enclosure) {
    std::array<u8, 1084> bytes{};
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

template <u32 Start, u32 Length>
void enclosureHalf(Call& call) {
    const auto record = enclosureRecord(call, *call.drive);
    call.data.assign(record.begin() + Start, record.begin() + Start + Length);
}

// SES pages. The elements stand in this order, the array device slots first.
struct ElementType {
    u8 type;
    const char* text;

    bool operator==(const ElementType& other) const { return type == other.type; }
};
constexpr ElementType slot{0x17, "Slot"}, fan{0x03, "Fan"}, supply{0x02, "Power supply"}, sensor{0x04, "Temperature"},
    whole{0x0E, "Enclosure"};
constexpr ElementType elementTypes[] = {slot, fan, supply, sensor, whole};

u32 elementCount(Controller& c, const PhyDev& enclosure, const ElementType& type) {
    return type == slot ? slotsOf(c, enclosure.info.enclosure) : type == fan ? fans : type == supply ? supplies : 1;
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

void configurationPage(Controller& c, const PhyDev& e, Page& page) {
    page.add({0x11, 0, std::size(elementTypes), 36});
    page.address(e.info.sasAddress[0]);
    page.text("SIMULATE", 8);
    page.text("Enclosure", 16);
    page.text("0102", 4);
    for (const auto& type : elementTypes) page.add({type.type, elementCount(c, e, type), 0, u32(std::strlen(type.text))});
    for (const auto& type : elementTypes) page.text(type.text, u32(std::strlen(type.text)));
}

void statusPage(Controller& c, const PhyDev& e, Page& page) {
    constexpr u32 good = 1, critical = 2, notInstalled = 5;
    for (const auto& type : elementTypes) {
        page.add({0, 0, 0, 0});
        for (u32 i = 0; i < elementCount(c, e, type); ++i) {
            const auto* d = type == slot ? driveInSlot(c, e.info.enclosure, i) : &e;
            bool blinks = d && d->blinks && (type == slot || type == whole);
            if (type == whole)
                page.add({good, blinks ? 0x80U : 0, 0, 0});
            else if (type == sensor)
                page.add({good, 0, 30 + 20, 0});
            else if (type == fan && i == 0 && c.brokenFan && e.info.enclosure == 0)
                page.add({critical, 0, 0, 0});
            else
                page.add({d ? good : notInstalled, 0, blinks ? 2U : 0, 0});
        }
    }
}

void descriptorPage(Controller& c, const PhyDev& e, Page& page) {
    for (const auto& type : elementTypes) {
        page.add({0, 0, 0, 0});
        for (u32 i = 0; i < elementCount(c, e, type); ++i) {
            auto text = type.text + (" " + std::to_string(i));
            page.add({0, 0, 0, u32(text.size())});
            page.text(text.c_str(), u32(text.size()));
        }
    }
}

void additionalPage(Controller& c, const PhyDev& e, Page& page) {
    for (u32 slot = 0; slot < slotsOf(c, e.info.enclosure); ++slot) {
        const auto* d = driveInSlot(c, e.info.enclosure, slot);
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

void updateStatusPage(Controller&, const PhyDev& e, Page& page) {
    const u32 next = e.update.arrived;
    page.add({0, 0, 0, 0});
    page.add({0, 0xFF, 0xFF, 0xFF}); // the longest image
    page.add({0, 0, 0, firmwareBuffer});
    page.add({next >> 24, next >> 16, next >> 8, next});
}

u32 readSesPage(Call& call) {
    call.data = sesPage(call.c, *call.drive, call.word(3));
    return call.data.empty() ? u32{badParameter} : call.good;
}

// A piece of an image for the enclosure's programmable logic: 5, offset, length, data. The last one has an offset of its own.
bool takesLogic(PhyDev& e, std::span<const u8> packet) {
    constexpr u32 head = 7, lastOffset = 0xFFFF, lastLength = 6;
    const auto field = [&](u32 at, u32 width) {
        u32 value = 0;
        for (u8 byte : packet.subspan(at, width)) value = value << 8 | byte;
        return value;
    };
    if (packet.size() < head || packet[0] != 5 || field(5, 2) != packet.size() - head) return false;
    if (field(1, 4) != lastOffset || field(5, 2) != lastLength || !e.update.arrived) return e.update.takes(field(1, 4), field(5, 2));
    e.update = {};
    return true;
}

// Of an enclosure control page only the requests to identify a slot or the enclosure mean anything.
u32 writeSesPage(Call& call) {
    auto& e = *call.drive;
    auto page = std::span(call.fib.payload).subspan(32, call.sent - 64);
    if (call.word(3) == 4) return takesLogic(e, page.first(std::min<std::size_t>(call.wanted, page.size()))) ? call.good : badParameter;
    if (call.word(3) != 2 || page[0] != 2) return badParameter;
    std::size_t at = 8;
    for (const auto& type : elementTypes) {
        at += 4;
        for (u32 i = 0; i < elementCount(call.c, e, type) && at + 4 <= page.size(); ++i, at += 4) {
            auto* d = type == slot ? driveInSlot(call.c, e.info.enclosure, i) : type == whole ? &e : nullptr;
            if (d && page[at] & 0x80) d->blinks = type == slot ? (page[at + 2] & 2) != 0 : (page[at + 1] & 0x80) != 0;
        }
    }
    return call.good;
}

u32 blinkSlot(Call& call, bool on) {
    auto* d = driveInSlot(call.c, call.word(2), call.word(3));
    if (!d) return badParameter;
    d->blinks = on;
    return call.good;
}

constexpr Row enclosure(u32 command, u32 sub, const char* name, Effect effect, Needs needs, Answer answer) {
    return {500, 12, command << 16 | sub, name, effect, needs, 0, answer};
}
constexpr Needs present{enclosureNumber, noEnclosure};

// clang-format off
const Rows rows{
    enclosure(1, 0, "GetEmpCount", reads, nothing, [](Call& call) { call.output(u32(enclosures(call.c).size())); }),
    enclosure(7, 0, "GetEmpInfo", reads, nothing, enclosurePlace),
    enclosure(9, 0, "GetDeviceLocation", reads, {physicalDevice, badParameter}, slotOfDevice),
    enclosure(2, 0x240, "EnclosureConfiguration", reads, present, enclosureHalf<4, 168>),
    enclosure(2, 0x280, "EnclosureStatus", reads, present, enclosureHalf<176, 908>),
    enclosure(2, 0x285, "IdentifyOn", changes, present, [](Call& call) { call.drive->blinks = 1; }),
    enclosure(2, 0x286, "IdentifyOff", changes, present, [](Call& call) { call.drive->blinks = 0; }),
    enclosure(2, 0x100, "AlarmSound", reads, present, done),
    enclosure(2, 0x101, "AlarmSilence", reads, present, done),
    enclosure(3, 0x402, "SlotBlinkOn", changes, present, [](Call& call) { return blinkSlot(call, true); }),
    enclosure(3, 0x403, "SlotBlinkOff", changes, present, [](Call& call) { return blinkSlot(call, false); }),
    enclosure(100, 0x2002, "ReadSesPage", reads, present, readSesPage),
    enclosure(100, 0x2000, "WriteSesPage", changes, present, writeSesPage),
};
// clang-format on

} // namespace

std::vector<u8> sesPage(Controller& c, const PhyDev& enclosure, u32 code) {
    static constexpr struct {
        u32 code;
        void (*write)(Controller&, const PhyDev&, Page&);
    } pages[] = {{0,
                  [](Controller&, const PhyDev&, Page& page) {
                      page.add({0, 1, 2, 4, 7, 10, 14});
                  }},
                 {1, configurationPage},
                 {2, statusPage},
                 {4, [](Controller&, const PhyDev&, Page&) {}}, // the enclosure has nothing to say
                 {7, descriptorPage},
                 {10, additionalPage},
                 {14, updateStatusPage}};
    const auto* known = std::ranges::find(pages, code, [](const auto& row) { return row.code; });
    if (known == std::end(pages)) return {};
    Page page;
    page.add({code, 0, 0, 0});
    if (code && code != 4) page.add({0, 0, 0, 1}); // generation
    known->write(c, enclosure, page);
    u32 length = u32(page.bytes.size()) - 4;
    page.bytes[2] = u8(length >> 8);
    page.bytes[3] = u8(length);
    return page.bytes;
}

} // namespace uvosim
