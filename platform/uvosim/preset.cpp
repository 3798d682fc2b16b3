// What a new controller is made of.
#include <cstdio>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Builds a new simulated controller in memory from one of a fixed table of named kinds. fillPreset
// looks the name up, sets identity, capabilities and adapter data, and then runs the fill function
// of the table entry. That function makes physical drives and enclosures first and lays logical
// drives over them afterwards, because a plan names its members by slice index. fillDrive also
// works by itself: it turns one device entry into a drive of a given model and size.
constexpr u32 firmwareRevision = 0x07020000, firmwareBuild = 25000;
constexpr u32 created = 1 | 1 << 4, createdYear = 120; // 1 January 2020

// Writes no terminator and leaves the bytes behind the text as they were, so a shorter text ends
// properly in a field that was zero before. Text longer than the field is cut at N.
template <std::size_t N>
void copyText(char (&field)[N], const char* text) {
    std::memcpy(field, text, std::min(N, std::strlen(text)));
}

// Sizes of a model in 512-byte units even for drives with larger blocks; fillDrive converts them,
// so 1953525168 becomes 244190646 blocks of 4096 bytes.
struct DriveModel {
    const char* product;
    u64 blocks, slice; // of 512 bytes
    u32 speed;
};
constexpr DriveModel sas{"SAS disk", 1953525168, 1953000448, 1200};
constexpr DriveModel ssd{"SATA SSD", 937703088, 937500032, 600};

// Gives a device its address and an identity derived from it. d.predecessors has to be set before,
// as it enters serial number, port address and fingerprint, which tells a drive from those that
// had its bay earlier. Handle 8 gives SN08, after one predecessor SN08-1.
void setPlace(PhyDev& d, u32 handle) {
    auto& info = d.info;
    info.handle = handle;
    info.bus = handle >> 24;
    info.target = handle & 0xFFFF;
    const u32 name = info.bus << 7 | info.target;
    char serial[sizeof info.serial];
    std::snprintf(serial, sizeof serial, d.predecessors ? "SN%02u-%u" : "SN%02u", name, d.predecessors);
    copyText(info.vendor, "SIMULATE");
    copyText(info.revision, "0102");
    copyText(info.serial, serial);
    const u8 address[8] = {0x50, 0x00, 0xC0, 0xFF, 0xEE, d.predecessors, 0x03, u8(name)}; // of its port
    std::ranges::copy(address, info.sasAddress[0]);
    info.fingerprint = 0x5000C0FFEE000200 + (d.predecessors << 16) + name;
    d.presence = PhyDev::present;
}

void fillEnclosure(PhyDev& d, u32 target, u32 number, u8 connector, u8 lane) {
    setPlace(d, target);
    copyText(d.info.product, "Enclosure");
    d.info.kind = PhyDev::sasKind;
    d.info.deviceType = 13;
    d.info.enclosure = u8(number);
    d.info.slot = 0xFF;
    d.info.connector = connector;
    d.info.speed = d.info.programmedSpeed = sas.speed;
    d.lane = lane;
}

// Fills the record by byte offset, words in the byte order of the host. setProperty reads bytes
// 214, 215, 232 and 248 by fixed offsets too, so a value moved here has to move there.
void makeProperties(State& s) {
    auto& b = s.property.bytes;
    auto put = [&](u32 offset, std::initializer_list<u8> bytes) { std::ranges::copy(bytes, b + offset); };
    auto put16 = [&](u32 offset, std::initializer_list<u16> words) { std::memcpy(b + offset, words.begin(), 2 * words.size()); };
    auto put32 = [&](u32 offset, std::initializer_list<u32> words) { std::memcpy(b + offset, words.begin(), 4 * words.size()); };
    auto text = [&](u32 offset, const char* words) { std::memcpy(b + offset, words, std::strlen(words)); };
    put(7, {0x06, 0x40, 0x3C});
    put(20, {0xFF, 0xFF, 0xFF, 0x0F});
    b[49] = 0xE0;
    b[82] = 1;
    std::memset(b + 124, 0xFF, 8);
    put(200, {1, 0, 1, 0, 2, 0, 4, 2, 10, 10, 5, 5, 12, 0, 0, 0}); // properties 128 to 140
    put16(216, {50});
    put(218, {50, 5, 5});
    put(228, {4, 4, 0x02, 0x20});
    put32(232, {0xFFFF, 0xFFFF, 0xFFFF, 0}); // lanes: in RAID mode, can do RAID, can do HBA, in transit
    // Equal to the first word at 232, so nothing is in transit yet: the word at 244 is the
    // difference of the two.
    s.lanesWanted = 0xFFFF;
    put32(248, {0x20000809});                // performance modes 0, 3, 11, 29
    put(252, {7, 0, 8, 0, 0, 12, 13, 3, 3}); // severity, rescan, pool, warning, unit, CPLD, SEEPROM
    put16(262, {8000});
    text(264, "A01");
    text(280, "SIM-FRU-0001");
    put(292, {2, 2, 6, 100}); // backup unit
    put16(296, {25, 55, 41, 12, 5200, 5400, 5410, 10, 1500, 0, 98, 1825});
    text(320, "BU0000000001");
}

// Puts equally large members at dataStart of the given slices. `blocks` is the room on one member,
// `capacity` the data of the whole drive, and the caller has to make the two agree with the level.
// The slices must be filled and have the room.
void addLogicalDrive(Controller& c, u32 number, const char* name, u32 type, u32 legs, std::initializer_list<u32> slices, u64 blocks,
                     u64 capacity, u32 stripe = 0) {
    Plan plan{.number = number, .type = type, .legs = legs, .dataBlocks = capacity, .stripe = stripe};
    for (u32 slice : slices) plan.members.push_back({slice, dataStart, blocks});
    auto* ld = build(c, plan);
    copyText(ld->info.name, name);
    for (auto* made : withLegs(c, number)) {
        made->info.readCacheSetting = made->info.writeCacheSetting = 1;
        made->info.creationDate = created;
        made->info.creationYear = createdYear;
    }
}

// Drives in two enclosures of eight slots.
void fillDrives(Controller& c, u32 count) {
    // Drive 9 is an SSD with target 17 in slot 1 of enclosure 1, on lane 1 of connector 2. The
    // place is set after fillDrive, which writes 0xFF to the connector.
    for (u32 i = 0; i < count; ++i) {
        bool first = i < 8;
        fillDrive(c.drive[i], 8 + i, first ? "sas" : "ssd", 0);
        c.drive[i].info.enclosure = !first;
        c.drive[i].info.slot = u8(first ? i : i - 8);
        c.drive[i].info.connector = u8(i / 4);
        c.drive[i].lane = i % 4;
    }
}

constexpr u64 hundredGiB = 209715200; // in blocks of 512 bytes

void addBootDrive(Controller& c) { addLogicalDrive(c, 0, "BOOT", level::raid1, 0, {0, 1}, hundredGiB, hundredGiB, 128); }

void fillSmall(Controller& c) {
    fillDrives(c, 2);
    addBootDrive(c);
}

void fillEmpty(Controller& c) {
    fillDrives(c, 12);
    // Enclosures take the highest indexes, here 78 and 79, and targets 30 and 31, clear of the
    // drives' 8 to 19.
    for (u32 i = 0; i < 2; ++i) fillEnclosure(c.drive[driveCount - 2 + i], 30 + i, i, 3, u8(i));
}

void fillModern(Controller& c) {
    fillEmpty(c);
    addBootDrive(c);
    addLogicalDrive(c, 1, "DATA", level::raid5, 0, {2, 3, 4}, 524288000, 1048576000);
    addLogicalDrive(c, 2, "FAST", level::raid10, 2, {8, 9, 10, 11}, hundredGiB, 2 * hundredGiB);
    c.drive[5].info.flags[0] |= QORIO_PHYDEV_INFO_S::globalSpare;
}

// As modern, but no number passes for another: the devices count from 0 on each of two channels, against the order of the slices, and a UID
// has its top bit set.
void fillRenumbered(Controller& c) {
    c.nextUid = 0xF0000001;
    fillModern(c);
    u32 devices[2] = {}; // on each channel
    // Goes down from the top, so enclosure 79 becomes target 0 on channel 1 and slice 0 ends as
    // target 6 on channel 0. Serial numbers and addresses keep the values from the old handles.
    for (u32 slice = driveCount; slice-- > 0;) {
        auto& info = c.drive[slice].info;
        if (!c.drive[slice].here()) continue;
        info.bus = slice % 2;
        info.target = devices[info.bus]++;
        info.handle = info.bus << 24 | info.target;
    }
}

void fillLarge(Controller& c) {
    constexpr u32 enclosures = 4, drives = 64, each = 16;
    constexpr struct { u32 type, legs, data; } levels[] = {{7, 0, 3}, {7, 0, 3}, {4, 2, 2}, {11, 0, 2}};
    for (u32 n = 0; n < drives / 4; ++n) {
        u8 enclosure = u8(4 * n / each);
        // Without the enclosure in the sum, n % 4 would fix the block size of a level: n = 0 gets
        // 512 bytes, n = 4 in enclosure 1 gets 4096.
        u32 blockSize = (n + enclosure) % 2 ? largeBlock : smallBlock; // both in each enclosure and for each level
        for (u32 i = 4 * n; i < 4 * n + 4; ++i) {
            fillDrive(c.drive[i], 8 + i, enclosure < 3 ? "sas" : "ssd", 0, blockSize);
            c.drive[i].info.enclosure = c.drive[i].info.connector = enclosure;
            c.drive[i].info.slot = u8(i % each);
            c.drive[i].lane = i % 4;
        }
        char name[8];
        std::snprintf(name, sizeof name, "LD%02u", n);
        const auto& level = levels[n % 4];
        u64 blocks = hundredGiB * smallBlock / blockSize;
        addLogicalDrive(c, n, name, level.type, level.legs, {4 * n, 4 * n + 1, 4 * n + 2, 4 * n + 3}, blocks, level.data * blocks);
    }
    for (u32 i = 0; i < enclosures; ++i) fillEnclosure(c.drive[driveCount - enclosures + i], 8 + drives + i, i, u8(i), 0);
}

// clang-format off
constexpr u32 modernOptions = 0x000D8A00, modernFeatures = 0x0423A79D, modernSupported = 0x2102817C;
// Entries that leave out the later members get those of the modern controller. `announced` also
// decides whether the property record is filled.
struct Preset {
    const char *name, *about;
    void (*fill)(Controller&);
    u32 options = modernOptions, features = modernFeatures, supported = modernSupported;
    bool announced = true, raid6 = true;
};
constexpr Preset presets[] = {
    {"modern",  "12 drives, 3 logical drives", fillModern},
    {"small",   "an older entry model: 2 drives, 1 logical drive, short requests", fillSmall, 0x000D0A00, 0x00202200, 0x18, false},
    {"empty",   "12 drives, no logical drive", fillEmpty},
    {"large",   "64 drives with 512-byte and with 4096-byte blocks, 16 logical drives", fillLarge},
    {"foreign", "of another family: as modern, but without the family's own interface", fillModern, modernOptions, modernFeatures, modernSupported, false},
    {"classic", "an older controller: as modern, but without the newer configuration commands", fillModern, modernOptions, modernFeatures, 0x21028064},
    {"noraid6", "without RAID 6; else as modern, but with devices from 0 on two channels", fillRenumbered, modernOptions, modernFeatures, modernSupported, true, false},
};
// clang-format on

} // namespace

// Returns false for an unknown model before anything is written. `blocks` counts in blockSize, and
// 0 stands for the model's own size.
bool fillDrive(PhyDev& d, u32 target, const std::string& model, u64 blocks, u32 blockSize) {
    if (model != "sas" && model != "sata" && model != "ssd") return false;
    const auto& m = model == "ssd" ? ssd : sas;
    bool sata = model != "sas";
    setPlace(d, target);
    auto& info = d.info;
    copyText(info.product, model == "sata" ? "SATA disk" : m.product);
    info.kind = sata ? PhyDev::sataKind : PhyDev::sasKind;
    info.nonSpinning = model == "ssd";
    info.blockSize = blockSize;
    const u64 reserve = megabytesToBlocks(256, blockSize); // behind the slice
    info.blocks = blocks ? blocks : m.blocks * smallBlock / blockSize;
    // Places are multiples of dataStart, so the size is rounded down: the SSD's 937500032 small
    // blocks are 117187504 large ones, of which 117187456 remain. A drive no bigger than the
    // reserve gets an empty slice instead of an unsigned wrap.
    info.sliceSize = (!blocks ? m.slice * smallBlock / blockSize : blocks > reserve ? blocks - reserve : 0) / dataStart * dataStart;
    info.cacheSetting = 3;
    info.flags[0] = QORIO_PHYDEV_INFO_S::initialised;
    info.speed = info.programmedSpeed = sata ? ssd.speed : sas.speed;
    info.temperatureKnown = 1;
    info.temperature = 30;
    info.powerState = 1;
    info.reservedBlocks = dataStart;
    info.connector = 0xFF;
    if (model == "sata") { // such disks fill their serial numbers from the right
        // Rotating brings the zero bytes to the front and the text to the end; it has to precede
        // the replacement, which removes the zero that marks where the text stops.
        std::ranges::rotate(info.serial, std::ranges::find(info.serial, '\0'));
        std::ranges::replace(info.serial, '\0', ' ');
    }
    if (sata) {
        info.bits = QORIO_PHYDEV_INFO_S::ncq | QORIO_PHYDEV_INFO_S::ataSecurity;
        if (info.nonSpinning) info.bits |= QORIO_PHYDEV_INFO_S::poolCapable;
        fillSmart(d);
    }
    d.kind = PhyDev::initialised;
    return true;
}

std::string presetNames() {
    std::string names;
    for (const auto& preset : presets) names += std::string(names.empty() ? "" : "|") + preset.name;
    return names;
}

std::string aboutPresets() {
    std::string text;
    for (const auto& preset : presets) text += std::string("  ") + preset.name + ": " + preset.about + "\n";
    return text;
}

bool isPreset(const std::string& name) { return std::ranges::find(presets, name, &Preset::name) != std::end(presets); }

// `name` must be one that isPreset accepts. Fields not named here keep what they held.
void fillPreset(Controller& c, const std::string& name, u32 index) {
    const auto preset = std::ranges::find(presets, name, &Preset::name);
    c.serial[0] = 0x00C0FFEE + index;
    c.serial[1] = 1;
    c.host = index;
    c.options = preset->options;
    c.features = preset->features;
    c.supported = preset->supported;
    c.announced = preset->announced;
    c.noRaid6 = !preset->raid6;
    c.age = 1;
    c.runningBuild = firmwareBuild;
    c.nextUid = firstUid;
    c.nextJob = 1;
    c.alarm[0] = 2; // enabled, silent
    c.verifyDelay = 10;
    c.cachePolicy = 3; // write caches of all drives on
    c.activeProfile = 2;
    auto& a = c.adapter;
    a.processor = 10;
    a.clock = 1200;
    a.memory = 0x40000000;
    a.cacheMemory = 0x38000000;
    for (auto* revision : {a.firmware, a.monitor, a.bios}) {
        revision[0] = firmwareRevision;
        revision[1] = firmwareBuild;
    }
    a.oemId = 1;
    if (preset->announced) makeProperties(c);
    // Comes last, because fillRenumbered replaces the nextUid set above.
    preset->fill(c);
}

} // namespace uvosim
