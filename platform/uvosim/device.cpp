// The device layer: battery, flash memory and resets.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 refusedCommand = 5, unknownCommand = 10004;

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
    if (!call.c.battery) return call.fail(unknownCommand);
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
    c.flashArea = 0;
    for (auto& d : c.drive) d.quiesced = 0;
    for (auto& job : c.job)
        if (job.alive()) breakOff(c, job);
    u32 inRaid = 0;
    std::memcpy(&inRaid, c.property.bytes + 232, sizeof inRaid);
    for (u32 connector = 0; connector < 8; ++connector) {
        u32 was = inRaid >> 4 * connector & 0xF, will = c.lanesWanted >> 4 * connector & 0xF;
        if (was != will) notify(c, event::connectorChanged, {connector | was << 8 | will << 16});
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
    auto* filled = c.flashArea ? &c.flash[c.flashArea - 1] : nullptr;
    auto fits = [&](u32 length) { return block.second <= sizeof block.bytes && u64{block.first} + block.second <= length; };
    bool good = true;
    switch (block.operation) {
        case 17:
            block.first = 0xF0F0 | 0x0012 << 16; // vendor and device
            block.second = 0xF0F0 | 0x0001 << 16;
            break;
        case 0x1205A:
        case 0x1206D:
        case 0x12: {
            const u32 area = block.operation == 0x1206D;
            good = block.second <= sizeof c.flash[area].data;
            if (!good) break;
            c.flash[area].length = block.second;
            c.flash[area].update = {};
            c.flashArea = area + 1;
            break;
        }
        case 0x12033:
            good = filled && fits(filled->length) && filled->update.takes(block.first, block.second);
            if (good) std::memcpy(filled->data + block.first, block.bytes, block.second);
            break;
        case 0x12066:
            good = filled && filled->update.arrived == filled->length;
            if (good) c.adapter.firmware[1] = c.runningBuild + 1;
            c.flashArea = 0;
            break;
        case 0x12078:
        case 0x120C8: {
            const auto& area = c.flash[block.operation == 0x120C8];
            good = fits(sizeof area.data);
            if (good) std::memcpy(block.bytes, area.data + block.first, block.second);
            break;
        }
        default:
            good = false;
    }
    if (!good) {
        call.status = refusedCommand;
        block.first = 9;
    }
    call.output(block);
}

constexpr Row device(u32 control, const char* name, Effect effect, void (*answer)(Call&)) {
    return {500, 3, control, name, effect, answer};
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
};
// clang-format on

} // namespace
} // namespace uvosim
